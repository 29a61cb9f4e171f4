// What an object can be turned into: the Transform menu of a box. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void class_addtransform(zubclass* c, method transform, const char* name, const char* enabler,
                        const char* label, symbol* kind);
void jnewobj_addstandardtransforms(zubclass* c);

#ifdef __cplusplus
}
#endif
