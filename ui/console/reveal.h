// Shows the user where an object is.
#pragma once

extern "C" void object_show(long count, void** objects, const char* text); // and flashes them
