/*
 * Feeds rondo_major_version different host texts through the symbol ##RondoVersionString## and
 * checks both its result and the number it stores.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/support/kernel.h"
#include "ui/rondoversion.h"

using HostVersion = KernelTest;

TEST_F(HostVersion, IsTheFirstNumberOfItsText) {
    void* const before = "##RondoVersionString##"_sym->thing;
    const struct {
        const char* text; // null: there is no host
        // Two digits at most are read, so "123" gives 12; a result of -1 must leave major at the
        // -5 it started with.
        long result, major;
    } cases[] = {
        {"11.3.2", 0, 11}, {"9", 0, 9},  {"123", 0, 12},    {" 7b4", 0, 7},
        {"beta", -1, -5},  {"", -1, -5}, {nullptr, -1, -5},
    };
    for (const auto& each : cases) {
        long major = -5;
        "##RondoVersionString##"_sym->thing = each.text ? gensym(each.text) : nullptr;
        EXPECT_EQ(rondo_major_version(&major), each.result) << each.text;
        EXPECT_EQ(major, each.major) << each.text;
    }
    "##RondoVersionString##"_sym->thing = before;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
