// Dictionaries by name.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void dictobj_initclass();
_dictionary* dictobj_findregistered_retain(symbol* name); // for dictobj_release, or null
// Takes the dictionary over, under the name or, when that is null, a new one. Null: it is still the
// caller's.
_dictionary* dictobj_register(_dictionary* d, symbol** name);
long dictobj_unregister(_dictionary* d);
long dictobj_release(_dictionary* d);
}
