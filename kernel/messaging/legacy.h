/*
 * Adds two functions with C linkage to those of zub/legacy.h.
 */
#pragma once

#include "zub/legacy.h"

extern "C" {
void zubversion_set(long number);
void* vpatcher_new(long x1, long y1, long x2, long y2);
}
