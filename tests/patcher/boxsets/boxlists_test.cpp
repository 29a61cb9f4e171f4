/*
 * Checks the functions that filter, sort and copy lists of boxes held as atoms, and the one that
 * puts a patcher dictionary into a fixed order. A fixture lays out five boxes at known places.
 * Tests write a list as a string of ids, hand the atoms to a function and turn what is left back
 * into a string to compare. Filters and sorts work in the caller's own array, so each case starts
 * from a fresh list.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/boxlists.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <functional>
#include <utility>

// Boxes a to e, each 10 wide and high; a lies lowest in the stack.
class BoxLists : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        p = new_patcher();
        const double places[][2] = {{30, 0}, {10, 20}, {30, 40}, {0, 60}, {10, 80}};
        // The newest box lies lowest, so e is made first and a last.
        for (int i = 4; i >= 0; --i) {
            const std::string id(1, char('a' + i));
            _jbox* const box = new_box(p, ("{\"id\": \"" + id + "\"}").c_str());
            const _rect rect{places[i][0], places[i][1], 10, 10};
            jbox_set_patching_rect(box, &rect);
        }
    }
    // Turns each letter into an atom with the box of that id, and 0 into one with a null object;
    // names turns them back the same way, so a gap that is kept would show.
    std::vector<atom> list(const char* ids) const {
        std::vector<atom> atoms;
        for (; *ids; ++ids)
            atom_setobj(&atoms.emplace_back(),
                        *ids == '0'
                            ? nullptr
                            : jpatcher_getboxfromid(p, gensym(std::string(1, *ids).c_str())));
        return atoms;
    }
    static std::string names(const std::vector<atom>& atoms) {
        std::string ids;
        for (const atom& a : atoms)
            ids += a.value.as_obj ? ((_jbox*)a.value.as_obj)->id->name : "0";
        return ids;
    }

    _jpatcher* p = nullptr;
};

TEST_F(BoxLists, AreFilteredInPlace) {
    jbox_set_hidden(list("b")[0].value.as_obj, 1);
    // Spans x 0 to 25 and y 0 to 65: b lies inside, d sticks out below from y 60 and still counts,
    // while a and c start at x 30.
    const _rect rect{0, 0, 25, 65};
    const _pt point{35, 45};
    const std::vector<atom> excluded = list("ac");
    const atom one = long_atom(1);
    const atom place[] = {float_atom(30), float_atom(0)};
    symbol* const patching = "patching_rect"_sym;
    using filter = std::function<long(long* count, atom* boxes)>;
    // For the two cases about height: with 40, b and a stay, which end at 30 and 10, while c
    // starts at 40 and goes. With 50, c spans 40 to 50 and is among those not above.
    const struct {
        const char* what;
        filter run;
        const char* kept;
    } cases[] = {
        {"excluded",
         [&](long* n, atom* b) { return jpatcher_excludeboxes(p, 2, excluded.data(), n, b); },
         "edb"},
        {"in a rectangle",
         [&](long* n, atom* b) { return jpatcher_rectintersectsboxrect(p, &rect, patching, n, b); },
         "db"},
        {"around a point",
         [&](long* n, atom* b) { return jpatcher_ptintersectsboxrect(p, &point, patching, n, b); },
         "c"},
        {"above", [&](long* n, atom* b) { return jpatcher_boxverticalposition(p, 1, 1, n, b, 40); },
         "ba"},
        {"not above",
         [&](long* n, atom* b) { return jpatcher_boxverticalposition(p, 0, 0, n, b, 50); }, "edc"},
        {"loadbang",
         [&](long* n, atom* b) { return jpatcher_understands(p, "loadbang"_sym, n, b); }, "edcba"},
        {"no such message",
         [&](long* n, atom* b) { return jpatcher_understands(p, "warp"_sym, n, b); }, ""},
        {"hidden",
         [&](long* n, atom* b) { return jpatcher_queryattr(p, "hidden"_sym, 0, 0, 1, &one, n, b); },
         "b"},
        {"shown",
         [&](long* n, atom* b) { return jpatcher_queryattr(p, "hidden"_sym, 0, 1, 1, &one, n, b); },
         "edca"},
        {"less",
         [&](long* n, atom* b) {
             // The third argument picks the comparison: 0 tests for equal, -1 for less, 1 for not
             // less. Only b has hidden at 1, so less than 1 keeps the others. A 1 in the fourth
             // argument turns equal into unequal.
             return jpatcher_queryattr(p, "hidden"_sym, -1, 0, 1, &one, n, b);
         },
         "edca"},
        {"not less",
         [&](long* n, atom* b) { return jpatcher_queryattr(p, "hidden"_sym, 1, 0, 1, &one, n, b); },
         "b"},
        {"a place",
         [&](long* n, atom* b) {
             // Both values have to match: c shares the 30 with a, but its y is 40.
             return jpatcher_queryattr(p, "patching_position"_sym, 0, 0, 2, place, n, b);
         },
         "a"},
        {"no such attribute",
         [&](long* n, atom* b) { return jpatcher_queryattr(p, "warp"_sym, 0, 1, 1, &one, n, b); },
         ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::vector<atom> boxes = list("ed0cba");
        long count = long(boxes.size());
        EXPECT_EQ(c.run(&count, boxes.data()), 0);
        // The filter has moved the kept atoms to the front and lowered count; what lies behind
        // count no longer means anything.
        boxes.resize(count);
        EXPECT_EQ(names(boxes), c.kept);
        EXPECT_EQ(c.run(nullptr, boxes.data()), -1);
    }
    // Takes away what the cases above may have posted, so the check below sees one message alone.
    posted();
    std::vector<atom> boxes = list("a");
    long count = 1;
    // An attribute of two values can't be less than something; the call posts a message and
    // empties the list.
    jpatcher_queryattr(p, "patching_position"_sym, -1, 0, 1, &one, &count, boxes.data());
    EXPECT_EQ(posted(), "jpatcher_queryattr: can't test array attr in this way");
    EXPECT_EQ(count, 0);
}

TEST_F(BoxLists, AreSorted) {
    symbol* const patching = "patching_rect"_sym;
    const struct {
        const char* what;
        std::function<long(long count, atom* boxes)> run;
        const char* sorted;
    } cases[] = {
        {"from the bottom",
         [&](long n, atom* b) { return jpatcher_sortboxes_byzorder(p, 0, n, b); }, "abcde"},
        {"from the top", [&](long n, atom* b) { return jpatcher_sortboxes_byzorder(p, 1, n, b); },
         "edcba"},
        {"to the right",
         [&](long n, atom* b) { return jpatcher_sortboxes_byxpos_sym(p, patching, 1, n, b); },
         "dbeca"},
        // Those at the same place change their order.
        {"to the left",
         [&](long n, atom* b) { return jpatcher_sortboxes_byxpos_sym(p, patching, 0, n, b); },
         "acebd"},
        {"down",
         [&](long n, atom* b) { return jpatcher_sortboxes_byypos_sym(p, patching, 1, n, b); },
         "abcde"},
        {"up", [&](long n, atom* b) { return jpatcher_sortboxes_byypos_sym(p, patching, 0, n, b); },
         "edcba"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Here c comes before a and b before e, and each pair shares an x. To the right gives d
        // (0), b e (10), c a (30), with the pairs as they came; to the left is the exact reverse.
        std::vector<atom> boxes = list("cbdea");
        EXPECT_EQ(c.run(5, boxes.data()), 0);
        EXPECT_EQ(names(boxes), c.sorted);
    }
    // A null has no place and goes to the end, behind a at 0 and c at 40.
    std::vector<atom> boxes = list("c0a");
    jpatcher_sortboxes_byypos_sym(p, patching, 1, 3, boxes.data());
    EXPECT_EQ(names(boxes), "ac0");
}

TEST_F(BoxLists, HaveDictionariesWithAFixedOrder) {
    // Keys have to come out in alphabetical order at each depth, while the boxes keep theirs, z
    // before a. Cords are sorted, also those inside box a, and by text: obj-10 comes before obj-9.
    _dictionary* const d = parse(R"({"patcher": {"boxes": [
        {"box": {"zubclass": "b", "id": "z"}}, {"box": {"id": "a", "patcher": {"lines": [
            {"patchline": {"source": ["b", 0], "destination": ["c", 0]}},
            {"patchline": {"source": ["a", 0], "destination": ["c", 0]}}]}}}],
        "lines": [
        {"patchline": {"source": ["obj-9", 0], "destination": ["a", 0]}},
        {"patchline": {"source": ["obj-10", 0], "destination": ["a", 0], "color": 1}},
        {"patchline": {"source": ["obj-10", 1], "destination": ["a", 0]}}]}})");
    EXPECT_EQ(jpatcher_sortdictionary(d), 0);
    EXPECT_EQ(json(d),
              R"({"patcher":{"boxes":[{"box":{"id":"z","zubclass":"b"}},{"box":{"id":"a",)"
              R"("patcher":{"lines":[{"patchline":{"destination":["c",0],"source":["a",0]}},)"
              R"({"patchline":{"destination":["c",0],"source":["b",0]}}]}}}],"lines":[)"
              R"({"patchline":{"destination":["a",0],"source":["obj-10",1]}},)"
              R"({"patchline":{"color":1,"destination":["a",0],"source":["obj-10",0]}},)"
              R"({"patchline":{"destination":["a",0],"source":["obj-9",0]}}]}})");
    object_free(d);
    // Answers 1 when the first string may stand before the second, which includes equal ones. In
    // the last check 0xc3 is -61 as a signed byte, below the 97 of a.
    EXPECT_EQ(jpatcher_string_cmpfn("ab", "abc"), 1);
    EXPECT_EQ(jpatcher_string_cmpfn("abc", "ab"), 0);
    EXPECT_EQ(jpatcher_string_cmpfn("ab", "ab"), 1);
    EXPECT_EQ(jpatcher_string_cmpfn("\xc3\xa4", "a"), 1); // signed bytes
}

TEST_F(BoxLists, AreCopiedWhereThereIsRoomElseIntoNewOnes) {
    const std::vector<atom> from = list("abc");
    atom* to = nullptr;
    EXPECT_EQ(atom_copyargv(3, from.data(), &to), 0);
    ASSERT_TRUE(to);
    EXPECT_EQ(names({to, to + 3}), "abc");
    atom* const first = to;
    // Two atoms fit in the block for three, so the address stays; b and c go over the first two,
    // and the third is still the c of the first copy.
    EXPECT_EQ(atom_copyargv(2, from.data() + 1, &to), 0);
    EXPECT_EQ(to, first);
    EXPECT_EQ(names({to, to + 3}), "bcc");
    EXPECT_EQ(atom_copyargv(0, nullptr, nullptr), 0);
    EXPECT_EQ(atom_copyargv(1, nullptr, &to), -1);
    EXPECT_EQ(atom_copyargv(1, from.data(), nullptr), -1);

    long count = 3;
    EXPECT_EQ(jpatcher_atomrealloc(2, &count, &to), 0);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(jpatcher_atomrealloc(5000, &count, &to), 0);
    EXPECT_EQ(count, 5000);
    EXPECT_EQ(names({to, to + 2}), "bc");
    to[4999] = from[0];
    EXPECT_EQ(jpatcher_atomrealloc(0, &count, &to), 0);
    EXPECT_EQ(count, 0);
    sysmem_freeptr(std::exchange(to, nullptr));
    // With to empty, 7 is a stale count that must not pass for room: four atoms have to be
    // allocated anew.
    count = 7;
    EXPECT_EQ(jpatcher_atomrealloc(4, &count, &to), 0);
    EXPECT_EQ(count, 4);
    ASSERT_TRUE(to);
    to[3] = from[0];
    sysmem_freeptr(to);
    // to still holds the address just freed, so the missing count has to be turned down before the
    // block is touched.
    EXPECT_EQ(jpatcher_atomrealloc(1, nullptr, &to), -1);
    EXPECT_EQ(jpatcher_atomrealloc(1, &count, nullptr), -1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
