// Completes a list of up to eight pointer-size arguments with zeros. Functions that hand on "up to
// eight arguments" always read all eight, and a literal 0 alone is only half a word wide.
//
// Integers, enumerators and pointers are widened to whole words. Numbers with a fraction don't
// compile: pass their address, or call the function through a pointer of its exact type.
#pragma once

#include <stdint.h>

#ifdef __cplusplus

#include <type_traits>

extern "C++" {
template <class T> inline void* zub_word(T value) {
    static_assert(!std::is_floating_point_v<T>, "a word can't carry a floating-point value");
    if constexpr (std::is_null_pointer_v<T>)
        return nullptr;
    else if constexpr (std::is_pointer_v<T>)
        return (void*)value;
    else
        return (void*)(intptr_t)value;
}
}
#define ZUB_WORD(x) zub_word(x)

#else

struct zub_word_cannot_carry_floating_point {
    int unused;
};
#define ZUB_WORD(x)                                                                                \
    ((void*)(intptr_t) _Generic((x), float                                                         \
                                : (struct zub_word_cannot_carry_floating_point){0}, double         \
                                : (struct zub_word_cannot_carry_floating_point){0}, long double    \
                                : (struct zub_word_cannot_carry_floating_point){0}, default        \
                                : (x)))

#endif

// ZUB_WORDS(a, b) is a, b, 0, 0, 0, 0, 0, 0 with every word cast to void*.
#define ZUB_WORDS(...) ZUB_WORDS_TAKE(0 __VA_OPT__(, ) __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0, 0)
#define ZUB_WORDS_TAKE(none, a, b, c, d, e, f, g, h, ...)                                          \
    ZUB_WORD(a), ZUB_WORD(b), ZUB_WORD(c), ZUB_WORD(d), ZUB_WORD(e), ZUB_WORD(f), ZUB_WORD(g),     \
        ZUB_WORD(h)

#define ZUB_WORDS7(...) ZUB_WORDS7_TAKE(0 __VA_OPT__(, ) __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0)
#define ZUB_WORDS7_TAKE(none, a, b, c, d, e, f, g, ...)                                            \
    ZUB_WORD(a), ZUB_WORD(b), ZUB_WORD(c), ZUB_WORD(d), ZUB_WORD(e), ZUB_WORD(f), ZUB_WORD(g)

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
