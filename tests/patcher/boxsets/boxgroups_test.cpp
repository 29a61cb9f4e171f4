/*
 * Tests groups of boxes from three sides: the outline drawn around them in a window, what becomes
 * of them when a script erases or replaces a box, and the search for groups by their boxes. Groups
 * are made from a list of atoms that hold boxes, and boxes are found again by id. Windows and
 * outlines are judged by the notes that notified() hands over, so older notes are dropped before a
 * step.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/boxsets/boxgroups.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/notedwindows.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/boxpath.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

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
        // The outline shrinks to the boxes that are left. After the last one there is nothing to
        // draw around, so the outline of c fades instead.
        const char *erased, *told;
    } cases[] = {
        {"a", "outline of b c drawn"}, {"b", "outline of c drawn"}, {"c", "outline of c faded"}};
    for (const auto& c : cases) {
        notified();
        jpatcher_deleteobj(p, jpatcher_getboxfromid(p, gensym(c.erased)));
        // The outline is redrawn later and not within the deletion, so time has to pass and the
        // queue has to run before the notes are read.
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
    // The record has no id. The new box is still found as "a" below, so it takes over the id of
    // the one that it replaces.
    _dictionary* const other =
        parse(R"({"boxes": [{"box": {"zubclass": "testbox", "patching_rect": [0, 0, 50, 20]}}]})");
    atom arguments[2];
    atom_setobj(arguments, other);
    atom_setsym(arguments + 1, "a"_sym);
    EXPECT_EQ(jpatcher_replace(p, "replace"_sym, 2, arguments), 0);
    // Replacing leaves the dictionary with the caller.
    object_free(other);
    long count = 0;
    atom* members = nullptr;
    jboxgroup_boxes_forbox(jpatcher_getboxfromid(p, "a"_sym), &count, &members);
    // A group that had merely lost the old box would have 1 member here.
    EXPECT_EQ(count, 2);
    sysmem_freeptr(members);
}

// The boxes of each, and the list goes.
static std::string boxes_in(_linklist* groups) {
    std::string text;
    for (const linklistelem* e = groups ? groups->head : nullptr; e; e = e->next) {
        long count = 0;
        atom* boxes = nullptr;
        jboxgroup_getboxes((_jboxgroup*)e->thing, &count, &boxes);
        text += text.empty() ? "" : ", ";
        for (long i = 0; i < count; ++i)
            text += ((const _jbox*)atom_getobj(boxes + i))->id->name;
        sysmem_freeptr(boxes);
    }
    object_free(groups);
    return text;
}

// Collects what visit sees; the test clears it before each round.
static std::string s_visited;

// Notes the group's number and the box, such as "4a ". Returning nonzero at the box named last
// ends the round through that group's boxes, but not the walk through the groups.
static long visit(const _jboxgroup* x, const _jbox* box, void*, void* last) {
    s_visited += std::to_string(x->number) + box->id->name + " ";
    return box->id == last;
}

TEST_F(BoxGroups, AreFoundByTheirBoxesTheNewestFirst) {
    _jpatcher* const p = new_patcher();
    void* const view = show(p);
    for (const char* const id : {"a", "b", "c", "d", "e", "f"})
        new_box(p, (R"({"id": ")" + std::string(id) + "\"}").c_str());
    const auto boxes = [p](const std::string& ids) {
        std::vector<atom> all;
        for (const char id : ids)
            atom_setobj(&all.emplace_back(),
                        jpatcher_getboxfromid(p, gensym(std::string(1, id).c_str())));
        return all;
    };
    // Numbered 1 to 4 in this order, so "bf" is the newest and comes first in the results.
    for (const char* const ids : {"ab", "bcd", "ef", "bf"}) {
        std::vector<atom> members = boxes(ids);
        jboxgroup_newforpatcherview(view, p, (long)members.size(), members.data());
    }
    // A group ends when fewer than two boxes would remain. Without b, "bf" and "ab" are down to
    // one box each and end, while "bcd" keeps c and d.
    const struct {
        const char *boxes, *groups, *ended; // were they to leave
    } cases[] = {
        {"a", "ab", "ab"},
        {"b", "bf, bcd, ab", "bf, ab"},
        {"c", "bcd", ""},
        {"cd", "bcd", "bcd"},
        {"ae", "ef, ab", "ef, ab"},
        {"ab", "bf, bcd, ab", "bf, ab"},
        {"bcd", "bf, bcd, ab", "bf, bcd, ab"},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.boxes);
        const std::vector<atom> these = boxes(c.boxes);
        const long count = (long)these.size();
        EXPECT_EQ(boxes_in(patcherview_getgroupsforboxes(view, count, these.data())), c.groups);
        _linklist* ended = nullptr;
        const std::string names = c.ended;
        // Names are parted by commas, so "bf, ab" has one comma and stands for 2 groups.
        EXPECT_EQ(patcherview_removalwoulddeletegroup(view, count, these.data(), &ended),
                  names.empty() ? 0 : 1 + std::count(names.begin(), names.end(), ','));
        EXPECT_EQ(boxes_in(ended), names);
    }
    const std::vector<atom> one = boxes("a"), other = boxes("f"), both = boxes("ab");
    _linklist* list = patcherview_getgroupsforboxes(view, 1, one.data());
    // Without f, both "bf" and "ef" would be down to one box. The result counts these two and not
    // "ab", which was in the list before.
    EXPECT_EQ(patcherview_removalwoulddeletegroup(view, 1, other.data(), &list), 2);
    EXPECT_EQ(boxes_in(list), "ab, bf, ef"); // behind those that it had
    // Every group is offered each of the given boxes, even "ef", number 3, which holds neither a
    // nor b. Stopping at a leaves b out in each group, but all four are still visited.
    for (const auto& [last, visited] :
         {std::pair("a", "4a 3a 2a 1a "), {"b", "4a 4b 3a 3b 2a 2b 1a 1b "}}) {
        s_visited.clear();
        patcherview_iterategroupsforboxes(view, (method)visit, gensym(last), 2, both.data());
        EXPECT_EQ(s_visited, visited);
    }

    // One that no patcher has yet is nobody's.
    std::vector<atom> members = boxes("ac");
    // Made without a patcher, so neither of the searches below may find it, though it holds a and
    // is the newest. It is freed by hand at the end.
    _jboxgroup* const loose = jboxgroup_new(nullptr, 2, members.data());
    EXPECT_NE(jboxgroup_newestforbox((_jbox*)atom_getobj(one.data())), loose);
    EXPECT_EQ(boxes_in(patcherview_getgroupsforboxes(view, 2, members.data())), "bcd, ab");
    object_free(loose);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
