#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/notedwindows.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/boxpath.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <iterator>
#include <string>

using BoxGroups = PatcherTest;

TEST_F(BoxGroups, AreOutlinedWithoutWhatAScriptHasErased) {
    const NotedWindows windows;
    _jpatcher* const p = new_patcher();
    const char* const ids[] = {"a", "b", "c"};
    atom boxes[std::size(ids)];
    for (size_t i = 0; i < std::size(ids); ++i)
        atom_setobj(boxes + i, new_box(p, (R"({"patching_rect": [10, 10, 50, 20], "id": ")" +
                                           std::string(ids[i]) + "\"}")
                                              .c_str()));
    void* const view = show(p);
    patcherview_set_locked(view, 0);
    jboxgroup_newforpatcherview(view, p, std::size(boxes), boxes);
    const struct {
        const char *erased, *told;
    } cases[] = {
        {"a", "outline of b c drawn"}, {"b", "outline of c drawn"}, {"c", "outline of c faded"}};
    for (const auto& c : cases) {
        notified();
        jpatcher_deleteobj(p, jpatcher_getboxfromid(p, gensym(c.erased)));
        pass_time(1);
        sched_dequeue();
        const std::string told = notified();
        EXPECT_NE(told.find(c.told), std::string::npos) << told;
    }
    object_free(p); // the outlines go with these windows
}

TEST_F(BoxGroups, KeepABoxThatAScriptReplaces) {
    _jpatcher* const p = new_patcher();
    atom boxes[2];
    atom_setobj(boxes, new_box(p, R"({"patching_rect": [10, 10, 50, 20], "id": "a"})"));
    atom_setobj(boxes + 1, new_box(p, R"({"patching_rect": [10, 50, 50, 20], "id": "b"})"));
    jboxgroup_newforpatcherview(nullptr, p, 2, boxes);
    _dictionary* const other =
        parse(R"({"boxes": [{"box": {"zubclass": "testbox", "patching_rect": [0, 0, 50, 20]}}]})");
    atom arguments[2];
    atom_setobj(arguments, other);
    atom_setsym(arguments + 1, "a"_sym);
    EXPECT_EQ(jpatcher_replace(p, "replace"_sym, 2, arguments), 0);
    object_free(other);
    long count = 0;
    atom* members = nullptr;
    jboxgroup_boxes_forbox(jpatcher_getboxfromid(p, "a"_sym), &count, &members);
    EXPECT_EQ(count, 2);
    sysmem_freeptr(members);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
