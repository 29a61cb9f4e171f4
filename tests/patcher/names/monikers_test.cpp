/*
 * Checks monikers, the dictionaries that name a box, a cord, a held object or a patcher so that it
 * can be found again, and with them the log of new boxes and the temporary marks. A moniker is
 * made for an object, belongs to the caller, and is later resolved against a patcher. Marks work
 * in levels: pushtemp opens one, marking and clearing act on the innermost, and poptemp returns to
 * the one outside it, so each push needs its pop.
 */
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
#include "zub/typedmess.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

using Moniker = PatcherTest;
using Names = std::unique_ptr<void, long (*)(void*)>;

TEST_F(Moniker, NamesABoxThatWasMadeAgain) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p, R"({"id": "x"})");
    // The moniker keeps the id and no pointer. It finds nothing while the box is gone, and then
    // finds the new box that has the same id.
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
    // The patcher can't name an object that no box of its own holds. The two links below change
    // that: "#B" leads from the object to its box, firstin from the box to the object.
    EXPECT_EQ(jpatcher_monikerforobject(p, held), nullptr);
    object_obex_storeflags(held, "#B"_sym, box, KFLAG_REF);
    box->firstin = (object*)held;
    // An "id" of the object's own must not be mistaken for that of its box, by which the moniker
    // has to find it.
    atom own = symbol_atom("its own");
    object_addattr_atoms(held, "id", "symbol"_sym, 0, 1, &own);
    Names moniker(jpatcher_monikerforobject(p, held), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(p, moniker.get()), held);
    atom a;
    // Resolved as an object the moniker gives what is held, but asked for a box it gives the one
    // around it.
    atom_setobj(&a, moniker.get());
    EXPECT_EQ(jpatcher_boxfromatom(p, &a), box);
    // The box must point to itself again before the held object is freed, or it would keep a
    // pointer to freed memory.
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
    // Two monikers made one after the other for the same patcher don't compare as equal, while one
    // compared with itself does.
    Names b(jpatcher_monikerforobject(p, other), object_free);
    EXPECT_EQ(jpatcher_objectformoniker(p, a.get()), other);
    EXPECT_EQ(jpatcher_comparemonikers(p, a.get(), a.get()), 1);
    EXPECT_EQ(jpatcher_comparemonikers(p, a.get(), b.get()), 0);
}

TEST_F(Moniker, IsComparedByWhatItNames) {
    const char* line =
        R"({"type": "jpatchline", "box1": "a", "outletnum": 0, "box2": "b", "inletnum": 1})";
    // Every part of a cord has to agree, and a missing "outletnum" isn't taken for 0. For boxes
    // "isfirstin" makes no difference, but the id is needed: two without one aren't the same.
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
        // The order of the two must not matter.
        EXPECT_EQ(jpatcher_comparemonikers(nullptr, b.get(), a.get()), c.same);
    }
}

using NewObjectLog = PatcherTest;

TEST_F(NewObjectLog, ListsNewBoxesUntilItEnds) {
    _jpatcher* p = new_patcher();
    // Starts at 5 to show that a failing call also resets it. With nothing logged yet the answer
    // is -1, a count of 0 and no array.
    long count = 5;
    atom* atoms = nullptr;
    jpatcher_beginlognewobjects(p);
    EXPECT_EQ(jpatcher_getnewobjects(p, &count, &atoms), -1);
    EXPECT_TRUE(count == 0 && !atoms);
    _jbox *a = new_box(p), *b = new_box(p);
    // A box that is reported twice is listed once.
    for (_jbox* box : {a, a, b})
        jpatcher_appendnewobject(p, box);
    // Beginning again while the log runs doesn't empty it: both boxes are still there.
    jpatcher_beginlognewobjects(p);
    EXPECT_EQ(jpatcher_getnewobjectssize(p), 2);
    // A freed box drops out of the log by itself, so the list never hands out a pointer to it.
    object_free(a);
    ASSERT_EQ(jpatcher_getnewobjects(p, &count, &atoms), 0);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(atom_getobj(atoms), b);
    sysmem_freeptr(atoms);
    EXPECT_EQ(jpatcher_endlognewobjects(p), 0);
    EXPECT_EQ(jpatcher_getnewobjectssize(p), 0);
    // Ending a log that has ended already is no error.
    EXPECT_EQ(jpatcher_endlognewobjects(p), 0);
}

using Marks = PatcherTest;

TEST_F(Marks, OfInnerLevelsLeaveOuterOnesAlone) {
    _jpatcher* p = new_patcher();
    _jbox *a = new_box(p, R"({"id": "a"})"), *b = new_box(p, R"({"id": "b"})");
    const atom names[] = {symbol_atom("a"), symbol_atom("b"), symbol_atom("missing")};
    // Tests the bit of the level that is innermost at the time of the call, so the same box can be
    // marked on one level and not on another.
    const auto marked = [p](_jbox* box) { return (box->marks & (uint64_t)p->tempmark) != 0; };
    // Without an open level there is no bit to mark with, and the log says so.
    jpatcher_box_marktemp(p, 1, names);
    EXPECT_NE(posted().find("not inside jpatcher_box_pushtemp!"), std::string::npos);

    jpatcher_box_pushtemp(p);
    jpatcher_box_cleartemp(p);
    jpatcher_box_marktemp(p, 1, names);
    // The second level starts clean: "a" is marked outside, but not here.
    jpatcher_box_pushtemp(p);
    jpatcher_box_cleartemp(p);
    EXPECT_FALSE(marked(a));
    // Passes "b" and "missing"; a name without a box is skipped.
    jpatcher_box_marktemp(p, 2, names + 1);
    EXPECT_TRUE(marked(b));
    // Clears the inner level alone. The mark of "a" is still there after the pop.
    jpatcher_box_cleartemp(p);
    jpatcher_box_poptemp(p);
    EXPECT_TRUE(marked(a) && !marked(b));
    jpatcher_box_poptemp(p);
    EXPECT_EQ(p->tempmark, 0);
}

TEST_F(Moniker, ComparesWhatListsNameBoxesBy) {
    _jpatcher* const p = new_patcher();
    _jbox *const a = new_box(p), *const b = new_box(p);
    Names one(parse(R"({"id": "a"})"), object_free), same(parse(R"({"id": "a"})"), object_free),
        other(parse(R"({"id": "b"})"), object_free), none(parse("{}"), object_free);
    // Symbols are compared by name, objects by identity and dictionaries by their "id". Numbers
    // name no box, so even equal ones don't match. Two nulls do, and so does the dictionary
    // without an id when it is compared with itself. A symbol or a dictionary is never matched
    // with a box object.
    const struct {
        atom a, b;
        long same;
    } cases[] = {
        {symbol_atom("a"), symbol_atom("a"), 1},
        {symbol_atom("a"), symbol_atom("b"), 0},
        {symbol_atom("a"), object_atom(a), 0},
        {long_atom(1), long_atom(1), 0},
        {object_atom(a), object_atom(a), 1},
        {object_atom(a), object_atom(b), 0},
        {object_atom(nullptr), object_atom(nullptr), 1},
        {object_atom(nullptr), object_atom(a), 0},
        {object_atom(one.get()), object_atom(same.get()), 1},
        {object_atom(one.get()), object_atom(other.get()), 0},
        {object_atom(none.get()), object_atom(none.get()), 1},
        {object_atom(one.get()), object_atom(none.get()), 0},
        {object_atom(one.get()), object_atom(a), 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(jpatcher_compareboxatoms(p, &c.a, &c.b), c.same);
        EXPECT_EQ(jpatcher_compareboxatoms(p, &c.b, &c.a), c.same);
    }
    EXPECT_EQ(jpatcher_compareboxatoms(p, &cases[0].a, nullptr), 0);
    EXPECT_EQ(jpatcher_compareboxatoms(p, nullptr, &cases[0].a), 0);
}

// As copying does: the boxes that are marked on this level, and the cords that are.
TEST_F(Marks, SayWhichRecordsAListGets) {
    _jpatcher* const p = new_patcher();
    _jbox *const a = new_box(p, R"({"id": "a"})"), *const b = new_box(p, R"({"id": "b"})"),
                 *const c = new_box(p, R"({"id": "c"})");
    // Makes a cord from the first outlet of one box to the first inlet of the other. The
    // constructor takes its patcher first, then each box with its number.
    const auto join = [p](_jbox* from, _jbox* to) {
        atom ends[] = {object_atom(p), object_atom(from), long_atom(0), object_atom(to),
                       long_atom(0)};
        return (_jpatchline*)object_new_typed("nobox"_sym, "jpatchline"_sym, 5, ends);
    };
    _jpatchline *const first = join(a, b), *const second = join(b, c);
    jpatcher_box_pushtemp(p);
    // Marked on the outer level, "a" must stay out of the lists below until the inner level is
    // popped.
    jpatcher_box_settemp(p, a, 1);
    jpatcher_box_pushtemp(p);
    jpatcher_box_settemp(p, b, 1);
    jpatcher_box_settemp(p, c, 1);
    Names moniker(jpatcher_monikerforobject(p, second), object_free),
        box(jpatcher_monikerforobject(p, a), object_free);
    // One entry names a cord, the other three name the box "a" in different ways. Marking cords
    // has to pass over those, so "second" alone is marked.
    const atom lines[] = {object_atom(moniker.get()), symbol_atom("a"), object_atom(box.get()),
                          object_atom(a)};
    jpatcher_patchline_marktemp(p, 4, lines);
    // A count without a list must do no harm.
    jpatcher_patchline_marktemp(p, 4, nullptr);
    // Offers all boxes or all cords to the function that appends the marked ones, and returns
    // which of the known parts turned up in the records. The capacity may be smaller than the four
    // atoms there really are, to bring about an overflow.
    const auto appended = [&](symbol* key, long capacity) {
        std::vector<atom> atoms(4);
        appendcontext context{p, key, 0, capacity, atoms.data()};
        if (key == "box"_sym)
            for (_jbox* const each : {a, b, c})
                jpatcher_maybeappendboxtoatomarray(each, &context);
        else
            for (_jpatchline* const each : {first, second})
                jpatcher_maybeappendlinetoatomarray(each, &context);
        std::string all;
        for (long i = 0; i < context.count; ++i) {
            // Each record is wrapped in a dictionary under the key, as in {"box": ...}, so the
            // start of the text is checked as well.
            const std::string record = json((_dictionary*)atom_getobj(&atoms[(size_t)i]));
            for (const char* const part : {R"("id":"a")", R"("id":"b")", R"("id":"c")",
                                           R"("source":["a",0])", R"("source":["b",0])"})
                if (record.starts_with("{\"" + std::string(key->name) + "\":") &&
                    record.find(part) != std::string::npos)
                    all += std::string(part) + " ";
            // The records are new ones that belong to whoever asked for the list.
            object_free(atom_getobj(&atoms[(size_t)i]));
        }
        return all;
    };
    const auto counted = [&] {
        // The counting functions add to what is there. Starting at 5 and taking it off again would
        // reveal one that sets the number instead.
        long boxes = 5, cords = 5;
        for (_jbox* const each : {a, b, c})
            jbox_counttemp(each, &boxes);
        for (_jpatchline* const each : {first, second})
            jpatchline_counttemp(each, &cords);
        return std::pair(boxes - 5, cords - 5);
    };
    EXPECT_EQ(appended("box"_sym, 4), R"("id":"b" "id":"c" )");
    EXPECT_EQ(appended("patchline"_sym, 4), R"("source":["b",0] )");
    EXPECT_EQ(counted(), std::pair(2L, 1L));
    EXPECT_EQ(posted(), "");
    // With room for one, "b" is kept, "c" is left out, and the overflow is logged.
    EXPECT_EQ(appended("box"_sym, 1), R"("id":"b" )");
    EXPECT_EQ(posted(), "jpatcher_appendobjtoatomarray: overflow");
    // Marks can be taken off one at a time: "c" is left of the boxes, and no cord.
    jpatcher_box_settemp(p, b, 0);
    jpatchline_cleartemp(second);
    EXPECT_EQ(counted(), std::pair(1L, 0L));
    // Back on the outer level its own mark counts again, and those of "b" and "c" are out of
    // sight.
    jpatcher_box_poptemp(p);
    EXPECT_EQ(appended("box"_sym, 4), R"("id":"a" )");
    jpatcher_box_poptemp(p);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
