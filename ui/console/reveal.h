// Leads the user to objects: opens the patcher in which one lives, and marks its box there.
#pragma once

#include "zub/base.h"

extern "C" {
// The patcher in which a box or an object lives. Null for what has none. Any thread.
void* object_patcher(void* x);
// The view that shows the object's patcher, or null. With `open` it is opened and comes forward.
void* object_reveal(void* x, long open);

// These open the patcher of the first object. The text, a string object or null, goes along.
void object_show(long count, void** objects, const atom* text);           // and flashes all
void object_show_ifvisible(long count, void** objects, const atom* text); // only flashes them
void object_select(void** objects);              // and selects the first one's box, unlocked
void object_inspect(long count, void** objects); // and opens the inspector on all
}
