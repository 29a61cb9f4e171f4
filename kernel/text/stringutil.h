// String helpers for the system itself. Any thread.
#pragma once

#include "zub/stringutil.h"

extern "C" {
extern int8_t g_zub_floatcorrect; // 0: eatzeros only removes zeros

// The length to which `length` bytes of a longer text have to be cut, so that the last character is
// whole: half of one makes a saved text invalid.
size_t whole_characters(const char* text, size_t length);
}
