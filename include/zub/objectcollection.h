// Lists of objects that the user works with, such as "recent" and "favorite".
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void objectcollection_addtext(symbol* name_space, symbol* kind, symbol* list, const char* text);

#ifdef __cplusplus
}
#endif
