// The reference pages of classes.
#pragma once

#include "zub/base.h"

extern "C" {
void object_refpage_init();
void object_refpage_free();
// A dictionary of the pages' own, or null: "digest", "description", "objargs", "attributes".
void* object_refpage_get_class_info_fromclassname_ex(symbol* name_space, symbol* classname);
// Both write nothing when there is none: the buffer is emptied before.
void object_gethelpfilename(void* x, char* name);
void object_getrefpagefilename_ext(void* x, symbol* name_space, char* name);
}
