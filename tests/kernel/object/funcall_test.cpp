/*
 * Calls C functions through ob_funcall and funcall with arrays of long and float atoms and looks
 * at what arrives. The receiving templates write their parameters into s_received, and check
 * compares that with the text it derived from the same atoms. One bit mask picks both the atoms'
 * types and the receiver's signature, so the two agree. The second test covers counts and mixtures
 * that must be refused with a posted message.
 */
#include "tests/support/kernel.h"
#include "zub/funcall.h"
#include "zub/symbol.h"

#include <gtest/gtest.h>

#include <string>
#include <type_traits>
#include <utility>

namespace {

using Funcall = KernelTest;

std::string s_received;
int s_target;

template <class T> void note(T value) {
    if constexpr (std::is_same_v<T, double>)
        s_received += "f" + std::to_string((int)(value * 10)) + " ";
    else
        s_received += "i" + std::to_string((long)value) + " ";
}

// A function whose parameters are doubles where `floats` has a bit.
template <unsigned floats, size_t... i>
void* with_target(void* target, std::conditional_t<(floats >> i) & 1, double, long>... values) {
    s_received = target == &s_target ? "target " : "lost ";
    (note(values), ...);
    // The address comes back as the result, so check sees that return values pass through too.
    return &s_target;
}
template <unsigned floats, size_t... i>
void* without_target(std::conditional_t<(floats >> i) & 1, double, long>... values) {
    s_received.clear();
    (note(values), ...);
    return &s_target;
}

template <size_t count, unsigned floats> void check() {
    // One more than needed, because an array can't have length zero when count is 0.
    atom atoms[count + 1];
    std::string expected;
    for (size_t i = 0; i < count; ++i) {
        if ((floats >> i) & 1) {
            // Halves are exact in binary, so the cast in note loses nothing: for i = 2 the atom is
            // 2.5 and both sides write f25.
            atoms[i] = {ATYPE_FLOAT, {.as_float = (double)i + 0.5}};
            expected += "f" + std::to_string(10 * i + 5) + " ";
        } else {
            atoms[i] = {ATYPE_LONG, {.as_long = (long)i + 100}};
            expected += "i" + std::to_string(100 + i) + " ";
        }
    }
    // The indices 0 to count - 1 become a pack here, which gives the receiver exactly count value
    // parameters.
    [&]<size_t... i>(std::index_sequence<i...>) {
        EXPECT_EQ(ob_funcall((method)with_target<floats, i...>, &s_target, ps_int, count, atoms),
                  &s_target);
        EXPECT_EQ(s_received, "target " + expected);
        if constexpr (count > 0) {
            EXPECT_EQ(funcall((method)without_target<floats, i...>, ps_int, count, atoms),
                      &s_target);
            EXPECT_EQ(s_received, expected);
        }
    }
    (std::make_index_sequence<count>());
}

template <size_t count, size_t... floats> void check_mixtures(std::index_sequence<floats...>) {
    (check<count, floats>(), ...);
}

void* never_called(void*) {
    ADD_FAILURE();
    return nullptr;
}

} // namespace

TEST_F(Funcall, PassesEveryMixtureOfUpToFourAtomsAndUpToEightWithoutFloats) {
    check<0, 0>();
    check_mixtures<1>(std::make_index_sequence<2>());
    // Two atoms have four masks, 0 to 3; mask 2 makes a long followed by a double.
    check_mixtures<2>(std::make_index_sequence<4>());
    check_mixtures<3>(std::make_index_sequence<8>());
    check_mixtures<4>(std::make_index_sequence<16>());
    check<5, 0>();
    check<6, 0>();
    check<7, 0>();
    check<8, 0>();
    EXPECT_EQ(posted(), "");
}

TEST_F(Funcall, RefusesOtherCombinations) {
    atom atoms[9];
    for (atom& a : atoms)
        a = {ATYPE_LONG, {.as_long = 1}};
    EXPECT_EQ(ob_funcall((method)never_called, &s_target, ps_int, 9, atoms), nullptr);
    EXPECT_EQ(posted(), "int: 4581298449: unknown argument combination");
    EXPECT_EQ(funcall((method)never_called, ps_int, -1, atoms), nullptr);
    EXPECT_EQ(posted(), "int: 0: unknown argument combination");
    // Five longs pass in the test above, so it is the float at index 4 that gets this call
    // refused.
    atoms[4].type = ATYPE_FLOAT;
    EXPECT_EQ(funcall((method)never_called, ps_int, 5, atoms), nullptr);
    EXPECT_EQ(posted(), "int: 135441: unknown argument combination");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
