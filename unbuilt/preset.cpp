/*
 * Makes no preset: the constructor gives null for any number.
 */
#include "patcher/preset.h"

#include "patcher/startupclasses.h"

extern "C" {
void jpreset_initclass() {
}
void* vpreset_new(long) {
    return nullptr;
}
}
