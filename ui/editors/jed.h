// Text editor windows.
#pragma once

extern "C" {
void* jed_new(void* owner, long flags); // without an owner it stands alone, and is shown
void* jed_open();                       // asks for the file
}
