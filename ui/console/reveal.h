// Shows the user where an object is.
#pragma once

extern "C" {
void object_show(long count, void** objects, const char* text);           // and flashes them
void object_show_ifvisible(long count, void** objects, const char* text); // only flashes them
}
