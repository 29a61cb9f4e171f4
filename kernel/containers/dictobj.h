// Dictionaries by name.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void dictobj_initclass();
_dictionary* dictobj_findregistered_retain(symbol* name); // for dictobj_release, or null
long dictobj_release(_dictionary* d);
}
