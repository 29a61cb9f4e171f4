/*
 * Checks that asking for a control of an inlet makes a suitable box above it, joined by a cord, in
 * a single undoable step. The test gives the class of one box a set of messages with different
 * argument types, then goes through a table of selectors and the box that each should bring. Each
 * round ends with an undo, so the next one starts from the same patcher.
 */
#include "patcher/boxes/boxpath.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/patcher/support/steps.h"
#include "tests/support/objects.h"
#include "zub/class.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"

using QuickReference = Edits;

TEST_F(QuickReference, MakesWhatControlsAnInlet) {
    const struct {
        const char *selector, *classname;
        const char *key, *value; // of its record
    } cases[] = {
        {"bang", "button", "hidden", ""},
        {"int", "number", "hidden", ""},
        {"float", "flonum", "hidden", ""},
        {"takeall", "message", "text", R"("takeall $1")"},
        {"takenothing", "message", "text", R"("takenothing")"},
        {"taketwo", "message", "text", R"("taketwo $1 $2")"},
        {"say \"it\"", "message", "text", R"("say \"it\" $1")"}, // unknown, and in quotes
        {"varname", "attrui", "attr", R"("varname")"},
    };
    start_objects();
    load_shippedboxes();
    make({"c"});
    zubclass* const c = object_class(box("c"));
    // The handlers do nothing; what counts is the argument types they are registered with. These
    // decide the text: a list gives "$1", no arguments give the bare name, a long and a symbol
    // give "$1 $2".
    const auto nothing = [] {};
    class_replacemethod(c, (method) + nothing, "bang", 0);
    class_replacemethod(c, (method) + nothing, "float", ATYPE_FLOAT, 0);
    class_replacemethod(c, (method) + nothing, "takeall", ATYPE_GIMME, 0);
    class_replacemethod(c, (method) + nothing, "takenothing", 0);
    class_replacemethod(c, (method) + nothing, "taketwo", ATYPE_LONG, ATYPE_SYM, 0);
    const _rect& place = box("c")->patching_rect;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.selector);
        const long before = linklist_getsize(p->boxes);
        const long done = steps();
        jbox_quickref_makeobject(box("c"), view, 0, gensym(each.selector));
        // Box and cord have to be one step, or the single undo below would leave one of them
        // behind.
        EXPECT_EQ(steps(), done + 1);
        ASSERT_EQ(linklist_getsize(p->boxes), before + 1);
        ASSERT_TRUE(p->newestline);
        _jbox* const made = jpatchline_get_box1(p->newestline);
        EXPECT_EQ(jpatchline_get_box2(p->newestline), box("c"));
        EXPECT_EQ(jpatchline_get_inletnum(p->newestline), 0);
        EXPECT_EQ(saved_box(made, "zubclass"), '"' + std::string(each.classname) + '"');
        EXPECT_EQ(saved_box(made, each.key), each.value);
        // The new box sits 30 above the one it controls.
        EXPECT_EQ(made->patching_rect.y, place.y - 30);
        jpatchercontroller_undo(x);
        EXPECT_EQ(linklist_getsize(p->boxes), before);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
