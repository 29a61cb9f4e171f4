// Printed numbers as people wrote them: without zeros at the end, and without the slips of numbers
// that were rounded to fewer bits.
#include "kernel/text/numbertext.h"

#include "zub/stringutil.h"

#include <cerrno>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>

// Read by eatzeros on each call, so a change takes effect with the next number.
int8_t g_zub_floatcorrect = 1;

void truncate_zeros(char* text) {
    size_t length = strlen(text);
    while (length > 1 && text[length - 1] == '0')
        text[--length] = 0;
}

// Trims from the last point on, so 2.500000 becomes 2.5 and 2.000000 becomes "2." with its point
// kept. Integer parts from -1 to 1 get no correction after that.
void eatzeros(char* text, int64_t integerpart) {
    char* point = strrchr(text, '.');
    if (!point)
        return;
    truncate_zeros(point);
    if (!g_zub_floatcorrect || (integerpart >= -1 && integerpart <= 1))
        return;
    if (correctfloat(point + 1) && point > text)
        incrementintegerpart(text, integerpart > 0 ? 1 : -1);
}

// Judges the decimals by their first four digits and edits them in place: 39999 becomes 4, 12998
// becomes 13, 25001 becomes 25. Leading 999 can't be rounded up here, so 1 asks the caller to
// carry.
long correctfloat(char* d) {
    if (strlen(d) < 5)
        return 0;
    if (d[1] == '9' && d[2] == '9') {
        if (d[0] == '9')
            return 1;
        ++d[0];
        d[1] = 0;
    } else if (d[1] != '9' && d[2] == '9' && d[3] >= '8') {
        ++d[1];
        d[2] = 0;
    } else if (d[1] == '0' && d[2] == '0') {
        d[d[0] == '0' ? 0 : 1] = 0;
    } else if (d[1] != '0' && d[2] == '0' && d[3] == '0') {
        d[2] = 0;
    }
    return 0;
}

// Drops the decimals with the carry: 2.99999 becomes "3.". The text stays as it is when it isn't
// an integer up to the point, or when the sum overflows.
void incrementintegerpart(char* text, long delta) {
    const char* point = strchr(text, '.');
    if (!point)
        return;
    char* end;
    errno = 0;
    int64_t value = strtoll(text, &end, 10);
    if (end != point || errno || __builtin_add_overflow(value, delta, &value))
        return;
    sprintf(text, "%" PRId64 ".", value);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
