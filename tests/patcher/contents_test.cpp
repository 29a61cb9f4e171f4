/*
 * Checks how a patcher numbers and lists its boxes, gets its own id, and is walked box by box or
 * patcher by patcher, even while what it holds is being freed. The walks run over a small tree of
 * nested patchers. A visitor writes down the name of what it meets and can answer that the walk
 * should stop at a chosen name, so one string shows both order and extent. The tests of loadbang
 * and closebang compare a log of messages in the same way.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "zub/atom.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <string>

using PatcherContents = PatcherTest;

TEST_F(PatcherContents, NumberBoxesWithoutGaps) {
    _jpatcher* p = new_patcher();
    new_box(p, R"({"id": "obj-2"})");
    // 2 is taken from the start, so the free numbers come out as 1 and then 3. An id already in
    // use is not granted: the second obj-2 becomes obj-4.
    EXPECT_STREQ(new_box(p)->id->name, "obj-1");
    EXPECT_STREQ(new_box(p)->id->name, "obj-3");
    EXPECT_STREQ(new_box(p, R"({"id": "obj-2"})")->id->name, "obj-4");
    p->boxidprefix = "abc"_sym;
    p->nextboxnumber = 1;
    _jbox* box = new_box(p);
    EXPECT_STREQ(box->id->name, "obj-abc-1");
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-abc-1"_sym), box);
    object_free(box);
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-abc-1"_sym), nullptr);
}

TEST_F(PatcherContents, NumberBoxesWithoutGapsAmongThousands) {
    _jpatcher* p = new_patcher();
    const auto add = [p](const std::string& id) {
        new_box(p, (R"({"id": "obj-)" + id + R"("})").c_str());
    };
    // Leaves gaps at 700 and 900. The ids added next, such as obj-0700 or obj-abc-900, only
    // resemble them and must not fill them.
    for (int i = 1500; i > 0; --i)
        if (i != 700 && i != 900)
            add(std::to_string(i));
    for (const char* const other : {"0700", "700a", "-900", "abc-900", ""})
        add(other);
    for (const char* const expected : {"obj-700", "obj-900", "obj-1501", "obj-1502"})
        EXPECT_STREQ(new_box(p)->id->name, expected);
}

TEST_F(PatcherContents, NeverUseAPatcherIdTwice) {
    _jpatcher* p = new_patcher();
    symbol* before = p->patcherid;
    EXPECT_EQ(jpatcher_frompatcherid(before), p);
    // Gives p a new id, after which the old one leads nowhere.
    jpatcher_initdefaults(p);
    EXPECT_EQ(jpatcher_frompatcherid(before), nullptr);
    EXPECT_EQ(jpatcher_frompatcherid(p->patcherid), p);
    EXPECT_NE(new_patcher()->patcherid, before);
}

TEST_F(PatcherContents, ListBoxesFromTheBottom) {
    _jpatcher* p = new_patcher();
    long count = 7;
    atom* atoms = nullptr;
    EXPECT_EQ(jpatcher_getboxes(p, &count, &atoms), 0);
    EXPECT_TRUE(count == 0 && !atoms);
    _jbox *first = new_box(p), *second = new_box(p);
    ASSERT_EQ(jpatcher_getboxes(p, &count, &atoms), 0);
    ASSERT_EQ(count, 2);
    // The newest box lies lowest and so comes first, here as in jpatcher_getnthobject.
    EXPECT_EQ(atom_getobj(atoms), second);
    EXPECT_EQ(atom_getobj(atoms + 1), first);
    EXPECT_EQ(jpatcher_get_firstobject(p), second);
    EXPECT_EQ(jpatcher_get_lastobject(p), first);
    EXPECT_EQ(jpatcher_getnthobject(p, 1), first);
    EXPECT_EQ(jpatcher_getboxes(p, nullptr, &atoms), -1);
    sysmem_freeptr(atoms);
}

// Writes down what a walk visits, and stops it at a name.
struct Visits {
    std::string text;
    symbol* stop = nullptr;
    bool boxes = false;

    // Gets its data first, then the thing met, which can be a patcher with PI_WANTPATCHER. Names
    // are compared by address, as gensym gives one symbol for each name; with stop null nothing
    // matches.
    static long visit_box(Visits* v, void* x) {
        symbol* name = jpatcher_is_patcher(x) ? ((_jpatcher*)x)->title : ((_jbox*)x)->id;
        v->text += name->name;
        return name == v->stop;
    }
    // Takes the patcher first and the data second, the reverse of visit_box.
    static long visit_patcher(_jpatcher* x, Visits* v) {
        v->text += x->title->name;
        return x->title == v->stop;
    }
};

// As the newest box lies lowest, walks meet the boxes in the reverse of the order they are made
// in: a, l, r in T and d, e in L.
class Tree : public PatcherTest {
protected:
    _jpatcher *top, *left, *right, *deep;

    // top T holds box a, patchers L (in l) and R (in r); L holds patcher D (in d) and box e.
    void SetUp() override {
        PatcherTest::SetUp();
        top = named(new_patcher(), "T");
        right = named(new_subpatcher(top, "{}", R"({"id": "r"})"), "R");
        left = named(new_subpatcher(top, "{}", R"({"id": "l"})"), "L");
        new_box(top, R"({"id": "a"})");
        new_box(left, R"({"id": "e"})");
        deep = named(new_subpatcher(left, "{}", R"({"id": "d"})"), "D");
    }

    static _jpatcher* named(_jpatcher* p, const char* title) {
        p->title = gensym(title);
        return p;
    }
};

TEST_F(Tree, IsWalkedBoxByBox) {
    // A box comes before what is in it: l, then d and e, then r and v. The namespace set here
    // keeps v out with PI_BOXNAMESPACE. Stopped at d, PI_WANTBOX gives l, the box in top that
    // holds d.
    right->classnamespace = "video"_sym;
    new_box(right, R"({"id": "v"})");
    const struct {
        long flags;
        const char* stop;
        const char* visited;
        const char* result;
    } cases[] = {
        {0, "", "alr", ""},
        {PI_DEEP, "", "alderv", ""},
        {PI_DEEP | PI_BOXNAMESPACE, "", "alder", ""},
        {PI_DEEP | PI_WANTBOX, "d", "ald", "l"},
        {PI_WANTPATCHER, "", "Talr", ""},
        {PI_WANTPATCHER, "T", "T", "T"},
        {PI_REQUIREFIRSTIN, "l", "al", "l"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.flags) + c.stop);
        Visits v{{}, *c.stop ? gensym(c.stop) : nullptr};
        void* result = nullptr;
        EXPECT_EQ(jpatcher_iterate(top, (method)Visits::visit_box, &v, c.flags, &result),
                  *c.stop != 0);
        EXPECT_EQ(v.text, c.visited);
        // A fresh visitor without a stop turns the result, box or patcher, into its name.
        Visits name;
        if (result)
            Visits::visit_box(&name, result);
        EXPECT_EQ(name.text, c.result);
    }
}

TEST_F(Tree, IsWalkedPatcherByPatcher) {
    // With this path L counts as a file, so PT_SKIPFILES passes over it and D inside it. With
    // PT_PRUNE a stop at L only leaves out what is below L: the walk goes on to R and has no
    // result.
    left->path = -3;
    const struct {
        long flags;
        const char* stop;
        const char* visited;
        _jpatcher* result;
    } cases[] = {
        {0, "", "TLDR", nullptr},          {0, "L", "TL", left},
        {PT_SKIPFILES, "", "TR", nullptr}, {PT_POSTORDER, "", "DLRT", nullptr},
        {PT_POSTORDER, "L", "DL", left},   {PT_PRUNE, "L", "TLR", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.flags) + c.stop);
        Visits v{{}, *c.stop ? gensym(c.stop) : nullptr};
        void* result = nullptr;
        jpatcher_traverse_flags(top, (method)Visits::visit_patcher, &v, &result, c.flags);
        EXPECT_EQ(v.text, c.visited);
        EXPECT_EQ(result, c.result);
    }
    left->path = 0;
    Visits v;
    _hashtab* visited = hashtab_new(0);
    // D is entered beforehand, so the walk from T passes over it; the walk from L then finds L
    // already seen and adds nothing.
    hashtab_storeflags(visited, (symbol*)deep, deep, KFLAG_REF);
    jpatcher_traverseunique(top, (method)Visits::visit_patcher, &v, visited, nullptr);
    jpatcher_traverseunique(left, (method)Visits::visit_patcher, &v, visited, nullptr);
    EXPECT_EQ(v.text, "TLR");
    object_free(visited);
}

TEST_F(Tree, MayLoseBoxesDuringAWalk) {
    jpatcher_iterate(
        top,
        (method) + [](void*, void* box) -> long {
            // l is freed before the walk comes to d and e inside it, so the walk can't count on a
            // box after its visit.
            object_free(box);
            return 0;
        },
        nullptr, PI_DEEP | PI_WANTBOX, nullptr);
    EXPECT_EQ(jpatcher_get_count(top), 0);
}

TEST_F(Tree, MayLoseWhatHoldsALoadbang) {
    // Static, because a lambda that captures can't become a plain function pointer.
    static void* unwanted;
    const auto free_unwanted = (method) + [](void*) { object_free(unwanted); };
    _jbox* e = jpatcher_getnthobject(left, 1);
    object_addmethod(e, free_unwanted, "loadbang", ATYPE_CANT, 0);
    unwanted = left->box;
    banged();
    // The patcher inside goes first: d gets its loadbang, then e frees l, which holds them both.
    // The walk has to notice and go on with a and r.
    loadbang_patcher(top);
    EXPECT_EQ(banged(), "loadbang d\nfreebang d\nfreebang e\nloadbang a\nloadbang r");

    object_addmethod(jpatcher_getnthobject(top, 0), free_unwanted, "loadbang", ATYPE_CANT, 0);
    // Now a frees the walked patcher itself, so r gets no loadbang any more.
    unwanted = top;
    loadbang_patcher(top);
    EXPECT_EQ(banged(), "freebang a\nfreebang r");
}

TEST_F(Tree, KnowsWhatIsAround) {
    EXPECT_EQ(jpatcher_getparentpatcher(deep), left);
    EXPECT_EQ(jpatcher_get_toppatcher(deep), top);
    EXPECT_EQ(jpatcher_getparentpatcher(top), nullptr);
    EXPECT_EQ(jpatcher_containedwithin(deep, "testbox"_sym, 1), 1);
    EXPECT_EQ(jpatcher_containedwithin(deep, "bpatcher"_sym, 0), 0);
    EXPECT_EQ(jpatcher_get_hubholder(deep), top);
}

TEST_F(Tree, GetsLoadbangsInPhases) {
    banged();
    // Reaches the boxes of top alone and not d and e, unlike loadbang_patcher.
    jpatcher_loadbang(top);
    EXPECT_EQ(banged(), "loadbang a\nloadbang l\nloadbang r");
    jpatcher_closebang(left);
    EXPECT_EQ(banged(), "closebang d\nclosebang e");
    new_box(right, R"({"text": "p inner", "patcher": {"boxes": [
        {"box": {"zubclass": "testbox", "id": "i"}}]}})",
            "newobj");
    new_box(right, R"({"id": "f"})");
    banged();
    jpatcher_closebang(right); // the patcher in there has a window of its own
    EXPECT_EQ(banged(), "closebang f");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
