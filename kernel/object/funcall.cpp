/*
 * Calls a function with arguments from an array of atoms, by casting its pointer to the type that
 * the atoms imply. ob_funcall passes a target in front of them and funcall doesn't; both rely on
 * call_atoms. Up to four atoms it turns their types into the index of a ready-made caller. Five to
 * eight work only without floats, and other combinations are reported and give null.
 */
#include "kernel/object/funcall.h"

#include "zub/post.h"

#include <type_traits>
#include <utility>

namespace {

template <bool is_float> auto value(const atom& a) {
    if constexpr (is_float)
        return a.value.as_float;
    else
        return a.value.as_obj; // the whole word, whatever it holds
}

// Bit i of `floats` makes parameter i a double. This must match the function's own declaration,
// since common calling conventions pass floating-point arguments in other registers than pointers
// and integers.
template <unsigned floats, size_t... i>
void* call(method function, void* target, const atom* a, std::index_sequence<i...>) {
    using exact = void* (*)(void*, std::conditional_t<(floats >> i) & 1, double, void*>...);
    return ((exact)function)(target, value<(floats >> i) & 1>(a[i])...);
}

// Accepts a target and ignores it, so that callers of both kinds share one signature.
template <unsigned floats, size_t... i>
void* call_bare(method function, void*, const atom* a, std::index_sequence<i...>) {
    using exact = void* (*)(std::conditional_t<(floats >> i) & 1, double, void*>...);
    return ((exact)function)(value<(floats >> i) & 1>(a[i])...);
}

// Decodes an index at compile time: the top bit gives the number of atoms, the bits below it the
// floats. Slot 13 is binary 1101: three atoms, and 13 - 8 = 5, binary 101, makes the first and
// third floats. Slot 0 acts like slot 1, without atoms.
template <bool with_target, size_t slot> constexpr funcall_caller caller_for() {
    constexpr size_t count = slot >= 16 ? 4 : slot >= 8 ? 3 : slot >= 4 ? 2 : slot >= 2 ? 1 : 0;
    constexpr unsigned floats = slot ? slot - (size_t(1) << count) : 0;
    return [](method function, void* target, const atom* a) {
        if constexpr (with_target)
            return call<floats>(function, target, a, std::make_index_sequence<count>());
        else
            return call_bare<floats>(function, target, a, std::make_index_sequence<count>());
    };
}

#define CALLERS_4(with_target, slot)                                                               \
    caller_for<with_target, slot>(), caller_for<with_target, slot + 1>(),                          \
        caller_for<with_target, slot + 2>(), caller_for<with_target, slot + 3>()
// The groups must stay in ascending order, because the position in the table is the slot.
#define CALLERS(with_target)                                                                       \
    {                                                                                              \
        CALLERS_4(with_target, 0), CALLERS_4(with_target, 4), CALLERS_4(with_target, 8),           \
            CALLERS_4(with_target, 12), CALLERS_4(with_target, 16), CALLERS_4(with_target, 20),    \
            CALLERS_4(with_target, 24), CALLERS_4(with_target, 28)                                 \
    }

constexpr funcall_caller funcall_callers[32] = CALLERS(false);

} // namespace

const funcall_caller ob_funcall_callers[32] = CALLERS(true);

namespace {

void* refuse(symbol* selector, long signature) {
    error("%s: %ld: unknown argument combination", selector->name, signature);
    return nullptr;
}

template <bool with_target>
void* call_long(method function, void* target, symbol* selector, long count, const atom* a) {
    if (count < 0)
        return refuse(selector, 0);

    // What fits into a word of 4-bit digits: 2 for a float, 1 for anything else.
    uint64_t signature = 0;
    // The first atom is the lowest digit. Five atoms with a float in second place give 0x11121,
    // which matches no case and is reported in decimal, as 69921. The limit of 16 keeps the shift
    // within the word; more than eight atoms match no case either.
    for (long i = 0; i < count && i < 16; ++i)
        signature |= uint64_t(a[i].type == ATYPE_FLOAT ? 2 : 1) << (4 * i);
    switch (signature) {
    case 0x11111:
        return with_target ? call<0>(function, target, a, std::make_index_sequence<5>())
                           : call_bare<0>(function, target, a, std::make_index_sequence<5>());
    case 0x111111:
        return with_target ? call<0>(function, target, a, std::make_index_sequence<6>())
                           : call_bare<0>(function, target, a, std::make_index_sequence<6>());
    case 0x1111111:
        return with_target ? call<0>(function, target, a, std::make_index_sequence<7>())
                           : call_bare<0>(function, target, a, std::make_index_sequence<7>());
    case 0x11111111:
        return with_target ? call<0>(function, target, a, std::make_index_sequence<8>())
                           : call_bare<0>(function, target, a, std::make_index_sequence<8>());
    }
    return refuse(selector, (long)signature);
}

template <bool with_target>
inline void* call_atoms(method function, void* target, symbol* selector, long count,
                        const atom* a) {
    // The cast makes a negative count huge, so that it goes to call_long, which refuses it.
    if ((unsigned long)count > 4)
        return call_long<with_target>(function, target, selector, count, a);
    // Starts with the one that marks the count. Running from the last atom to the first leaves the
    // first in bit 0: for float, long, float the slot goes 1, 3, 6, 13.
    size_t slot = 1;
    for (long i = count; i-- > 0;)
        slot = 2 * slot + (a[i].type == ATYPE_FLOAT);
    return (with_target ? ob_funcall_callers : funcall_callers)[slot](function, target, a);
}

} // namespace

void* ob_funcall(method function, void* target, symbol* selector, long count, atom* atoms) {
    return call_atoms<true>(function, target, selector, count, atoms);
}

void* funcall(method function, symbol* selector, long count, atom* atoms) {
    // Without atoms the function still gets one argument, a null.
    if (count == 0)
        return ((void* (*)(void*))function)(nullptr);
    return call_atoms<false>(function, nullptr, selector, count, atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
