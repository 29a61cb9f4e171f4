/*
 * Takes transforms for a class and drops them, adding none.
 */
#include "zub/transforms.h"

extern "C" {
void class_addtransform(zubclass*, method, const char*, const char*, const char*, symbol*) {
}
void jnewobj_addstandardtransforms(zubclass*) {
}
}
