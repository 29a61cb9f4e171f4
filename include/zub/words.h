// Completes a list of up to eight pointer-size arguments with zeros. Functions that hand on "up to
// eight arguments" always read all eight, and a literal 0 alone is only half a word wide.
#pragma once

#include <stdint.h>

#define ZUB_WORD(x) ((void*)(uintptr_t)(x))

// ZUB_WORDS(a, b) is a, b, 0, 0, 0, 0, 0, 0 with every word cast to void*.
#define ZUB_WORDS(...) ZUB_WORDS_TAKE(0 __VA_OPT__(, ) __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0, 0)
#define ZUB_WORDS_TAKE(none, a, b, c, d, e, f, g, h, ...)                                          \
    ZUB_WORD(a), ZUB_WORD(b), ZUB_WORD(c), ZUB_WORD(d), ZUB_WORD(e), ZUB_WORD(f), ZUB_WORD(g),     \
        ZUB_WORD(h)

#define ZUB_WORDS7(...) ZUB_WORDS7_TAKE(0 __VA_OPT__(, ) __VA_ARGS__, 0, 0, 0, 0, 0, 0, 0)
#define ZUB_WORDS7_TAKE(none, a, b, c, d, e, f, g, ...)                                            \
    ZUB_WORD(a), ZUB_WORD(b), ZUB_WORD(c), ZUB_WORD(d), ZUB_WORD(e), ZUB_WORD(f), ZUB_WORD(g)
