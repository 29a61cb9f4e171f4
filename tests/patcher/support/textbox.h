// Boxes of the class "textbox": text in a textfield, two inlets and two outlets. They write down
// what arrives.
//
//     connect(a, 0, b, 1);
//     outlet_int(jbox_getoutlet(a, 0), 5);
//     EXPECT_EQ(arrived(), "obj-2 in1 5");
#pragma once

#include "patcher/cords/jpatchline.h"
#include "tests/patcher/support/patcher.h"
#include "tests/withoutwindows.h"
#include "zub/jgraphics.h"

class CordTest : public PatcherTest {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    static _jbox* new_textbox(_jpatcher* patcher, const char* id, double x = 0, double y = 0,
                              const char* more = ""); // further entries: `"text": "a", `
    // A null box leaves that end loose.
    static _jpatchline* connect(_jbox* from, long outlet, _jbox* to, long inlet);
    static _jpatchline* new_cord(_jpatcher* patcher, const char* json);
    static std::string arrived(); // since the last call, one message a line
    static std::string sent_order(_jbox* from, long outlet = 0); // "obj-3 obj-2"
    static std::string json(_jpatchline* line);
    static std::string ids(long count, atom* lines); // "1>2 2>3", and frees the atoms

    inline static t_jgraphics*& canvas = g_viewcanvas;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
