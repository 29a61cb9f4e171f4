// Numbers that change their type, or come from texts.
#pragma once

#include <cstdint>
#include <locale.h>

#if defined(__x86_64__)
#include <emmintrin.h>
#endif

// Toward zero. What doesn't fit, and what is no number, gives the smallest integer; the bare cast
// is undefined there.
inline int64_t float_to_long(double value) {
#if defined(__x86_64__)
    return _mm_cvttsd_si64(_mm_set_sd(value));
#else
    return value >= -0x1p63 && value < 0x1p63 ? (int64_t)value : INT64_MIN;
#endif
}

// For the C library's functions that read and write numbers: the decimal point is "." here,
// whatever the user's language.
inline locale_t number_locale() {
    static const locale_t c = newlocale(LC_ALL_MASK, "C", nullptr);
    return c;
}

// Holds that locale for the calling thread.
class NumberLocale {
public:
    NumberLocale() : before(uselocale(number_locale())) {}
    ~NumberLocale() { uselocale(before); }
    NumberLocale(const NumberLocale&) = delete;
    NumberLocale& operator=(const NumberLocale&) = delete;

private:
    locale_t before;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
