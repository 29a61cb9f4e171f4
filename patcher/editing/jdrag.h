// What is being dragged. There is one drag at a time, and one record of it.
//
//     void* drag = jdrag_new();
//     jdrag_addsource(drag, box, 0);
#pragma once

#include "zub/base.h"

extern "C" {
void* jdrag_new();                                         // emptied, for a drag that begins
void jdrag_addsource(void* drag, void* object, long word); // stays the caller's

long jdrag_itemcount(void* drag);
void* jdrag_getobject(void* drag, long index); // null past the end
// What the item's object answers to "getname", or nothing. Valid until the next call.
const char* jdrag_getitemstring(void* drag, long index, long quote, long escape);
}
