// The File Preferences window: which folders are searched.
#pragma once

extern "C" {
void filepreferences_initclass();
}
