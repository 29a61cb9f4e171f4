// For tests of mappings: a patcher with dials, and what a controller or the keyboard sends.
//
//     TEST_F(Maps, ...) {
//         dial* a = new_dial(p, {.name = "level"});
//         map("7.ctrl.0.chan.midi", "level", {.max = 10});
//         send_controller(7, 64);
//         EXPECT_EQ(a->value, ...)
#pragma once

#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"
#include "patcher/editing/controller.h"
#include "tests/parameters/support/dial.h"
#include "zub/jpatcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/json.h"

#include <set>
#include <string>

class Maps : public DialTest {
protected:
    void SetUp() override {
        DialTest::SetUp();
        p = new_patcher();
        view = show(p);
        controller = jpatcher_get_controller(p);
        send_midi(1, 60, 0); // the last test's controller would wait for its lower half
    }

public:
    _parameter_map* table() const { return parameter_map_frompatcher(p, 1); }

    // Without undo. The source's name says its type.
    void map(const char* source, const char* parameter, _parameter_mapinfo m = {}) const {
        const std::string name = source;
        m.srctype = name.ends_with("key") ? "key"_sym : "midi"_sym;
        m.srcname = gensym(source);
        m.dstname = gensym(parameter);
        if (!m.flags)
            m.flags = m.srctype == "key"_sym                   ? MAP_PRESS
                      : name.find("note") != std::string::npos ? MAP_PRESS | MAP_VALUE
                                                               : MAP_VALUE;
        ASSERT_EQ(parameter_map_docreate_direct_imp(table(), &m), 0);
    }

    static long send_midi(int type, int data1, int data2, long channel = 0, int port = 0) {
        const _midi_eventnotification event = {(uint8_t)type, (uint8_t)data1, (uint8_t)data2,
                                               channel,       nullptr,        (int16_t)port};
        return parameter_map_global_midievent(&event);
    }
    static long send_controller(int number, int value, long channel = 0, int port = 0) {
        return send_midi(3, number, value, channel, port);
    }
    static long send_key(long code, bool down, long modifiers = 0) {
        return parameter_map_source_key_newevent_keycode(code, modifiers, down);
    }

    // "7.ctrl.0.chan.midi -> level 0..10", a line for each, sorted.
    std::string maps() const {
        std::set<std::string> lines;
        for (const _parameter_mapinfo& m : parameter_map_getmaps(table(), "all"_sym)) {
            char line[256];
            snprintf(line, sizeof(line), "%s -> %s %g..%g", m.srcname->name, m.dstname->name, m.min,
                     m.max);
            lines.insert(line);
        }
        std::string all;
        for (const std::string& line : lines)
            all += (all.empty() ? "" : "\n") + line;
        return all;
    }

    _jpatcher* p;
    void* view;
    void* controller;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
