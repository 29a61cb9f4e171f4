#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <memory>

using Moniker = PatcherTest;
using Names = std::unique_ptr<void, long (*)(void*)>;

TEST_F(Moniker, NamesABoxThatWasMadeAgain) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p, R"({"id": "x"})");
    Names moniker(jpatcher_monikerforobject(p, box), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(p, moniker.get()), box);
    EXPECT_EQ(jpatcher_objectformoniker(p, box), box);
    object_free(box);
    EXPECT_EQ(jpatcher_objectformoniker(p, moniker.get()), nullptr);
    box = new_box(p, R"({"id": "x"})");
    EXPECT_EQ(jpatcher_objectformoniker(p, moniker.get()), box);
}

TEST_F(Moniker, NamesWhatABoxHolds) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p);
    void* held = new_receiver();
    EXPECT_EQ(jpatcher_monikerforobject(p, held), nullptr);
    object_obex_storeflags(held, "#B"_sym, box, KFLAG_REF);
    box->firstin = (object*)held;
    atom own = symbol_atom("its own");
    object_addattr_atoms(held, "id", "symbol"_sym, 0, 1, &own);
    Names moniker(jpatcher_monikerforobject(p, held), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(p, moniker.get()), held);
    atom a;
    atom_setobj(&a, moniker.get());
    EXPECT_EQ(jpatcher_boxfromatom(p, &a), box);
    box->firstin = &box->header;
    object_free(held);
}

// As a log does that is read when the program runs again, where patchers have other ids.
TEST_F(Moniker, NamesThePatcherItselfForAnyRun) {
    _jpatcher *const p = new_patcher(), *const later = new_patcher();
    Names moniker(jpatcher_monikerforobject(p, p), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(later, moniker.get()), later);
}

TEST_F(Moniker, NamesPatchersEverywhere) {
    _jpatcher *p = new_patcher(), *other = new_patcher();
    Names a(jpatcher_monikerforobject(p, other), object_free);
    Names b(jpatcher_monikerforobject(p, other), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(p, a.get()), other);
    EXPECT_EQ(jpatcher_comparemonikers(p, a.get(), a.get()), 1);
    EXPECT_EQ(jpatcher_comparemonikers(p, a.get(), b.get()), 0);
}

TEST_F(Moniker, IsComparedByWhatItNames) {
    const char* line =
        R"({"type": "jpatchline", "box1": "a", "outletnum": 0, "box2": "b", "inletnum": 1})";
    const struct {
        const char *a, *b;
        long same;
    } cases[] = {
        {line, line, 1},
        {line, R"({"type": "jpatchline", "box1": "a", "outletnum": 0, "box2": "b", "inletnum": 2})",
         0},
        {line, R"({"type": "jpatchline", "box1": "a", "box2": "b", "inletnum": 1})", 0},
        {R"({"type": "jbox", "id": "a"})", R"({"type": "jbox", "id": "a", "isfirstin": 1})", 1},
        {R"({"type": "jbox"})", R"({"type": "jbox"})", 0},
        {R"({"type": "jbox", "id": "a"})", line, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.b);
        Names a(parse(c.a), object_free), b(parse(c.b), object_free);
        EXPECT_EQ(jpatcher_comparemonikers(nullptr, a.get(), b.get()), c.same);
        EXPECT_EQ(jpatcher_comparemonikers(nullptr, b.get(), a.get()), c.same);
    }
}

using NewObjectLog = PatcherTest;

TEST_F(NewObjectLog, ListsNewBoxesUntilItEnds) {
    _jpatcher* p = new_patcher();
    long count = 5;
    atom* atoms = nullptr;
    jpatcher_beginlognewobjects(p);
    EXPECT_EQ(jpatcher_getnewobjects(p, &count, &atoms), -1);
    EXPECT_TRUE(count == 0 && !atoms);
    _jbox *a = new_box(p), *b = new_box(p);
    for (_jbox* box : {a, a, b})
        jpatcher_appendnewobject(p, box);
    jpatcher_beginlognewobjects(p);
    EXPECT_EQ(jpatcher_getnewobjectssize(p), 2);
    object_free(a);
    ASSERT_EQ(jpatcher_getnewobjects(p, &count, &atoms), 0);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(atom_getobj(atoms), b);
    sysmem_freeptr(atoms);
    EXPECT_EQ(jpatcher_endlognewobjects(p), 0);
    EXPECT_EQ(jpatcher_getnewobjectssize(p), 0);
    EXPECT_EQ(jpatcher_endlognewobjects(p), 0);
}

using Marks = PatcherTest;

TEST_F(Marks, OfInnerLevelsLeaveOuterOnesAlone) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_box(p, R"({"id": "a"})"), *b = new_box(p, R"({"id": "b"})");
    const atom names[] = {symbol_atom("a"), symbol_atom("b"), symbol_atom("missing")};
    const auto marked = [p](_jbox* box) { return (box->marks & (uint64_t)p->tempmark) != 0; };
    jpatcher_box_marktemp(p, 1, names);
    EXPECT_NE(posted().find("not inside jpatcher_box_pushtemp!"), std::string::npos);

    jpatcher_box_pushtemp(p);
    jpatcher_box_cleartemp(p);
    jpatcher_box_marktemp(p, 1, names);
    jpatcher_box_pushtemp(p);
    jpatcher_box_cleartemp(p);
    EXPECT_FALSE(marked(a));
    jpatcher_box_marktemp(p, 2, names + 1);
    EXPECT_TRUE(marked(b));
    jpatcher_box_cleartemp(p);
    jpatcher_box_poptemp(p);
    EXPECT_TRUE(marked(a) && !marked(b));
    jpatcher_box_poptemp(p);
    EXPECT_EQ(p->tempmark, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
