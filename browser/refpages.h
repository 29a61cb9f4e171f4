// The reference pages of classes.
#pragma once

#include "zub/base.h"

extern "C" {
void object_refpage_init();
void object_refpage_free();
// Both write nothing when there is none: the buffer is emptied before.
void object_gethelpfilename(void* x, char* name);
void object_getrefpagefilename_ext(void* x, symbol* name_space, char* name);
}
