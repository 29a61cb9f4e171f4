/*
 * Reads patcher text given as literals and compares the boxes, cords, settings and loadbangs that
 * come of it with fixed expectations. Tests call new_patcher for a bare patcher object, or
 * jpatcher_load_frombuffer where the outer "patcher" key, the length of the text or a failed load
 * matters. boxes_of and cords_of turn the result into one string, so a single comparison covers
 * ids, ports and order. posted() and banged() hand over what has gathered since their last call,
 * so where such a call stands decides which messages belong to which step.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/loadbangs.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/views/patchertoolbars.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/json.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>

using Loading = PatcherTest;
using OldFiles = CordTest;

// A box whose class isn't there must not be lost, nor the cords at its ports. The literal has two
// such boxes, one with a full rectangle and one with a position alone.
TEST_F(Loading, MakesAPlaceholderForAMissingClass) {
    _jpatcher* const p = new_patcher(R"({"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [1, 2, 30, 40]}},
        {"box": {"zubclass": "warpslider", "id": "obj-2", "patching_rect": [5, 6, 70, 80]}},
        {"box": {"zubclass": "warpslider", "id": "obj-3", "patching_position": [30, 40]}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 3]}},
                  {"patchline": {"source": ["obj-2", 2], "destination": ["obj-1", 0]}}]})");
    // One message for each of the two boxes, though both lack the same class.
    EXPECT_EQ(posted(), "warpslider: no such object\n"
                        "warpslider: no such object");
    // The list runs from the last box of the file to the first, while the cords below keep the
    // order of the file.
    EXPECT_EQ(boxes_of(p), "obj-3 obj-2 obj-1");
    EXPECT_EQ(cords_of(p), "obj-1:0-obj-2:3, obj-2:2-obj-1:0");
    const _rect& place = jpatcher_getboxfromid(p, "obj-3"_sym)->patching_rect;
    // "patching_position" gives x and y alone, here 30 and 40, so the height of 20 is what the
    // loader fills in.
    EXPECT_EQ(place.x, 30);
    EXPECT_EQ(place.height, 20);
}

// Loads the same 300 boxes with short and with long hints, and expects the same patcher from both.
// Then it cuts off the end of the text and expects no patcher at all.
TEST_F(Loading, MakesTheSameOfLargeFiles) {
    constexpr int count = 300;
    // Builds the text up to the last cord. The caller passes the rest as "last", beginning with
    // the "]" that closes the lines, and so decides whether the text is complete.
    const auto file = [](size_t hint, const char* last) {
        std::string boxes, lines;
        // Box i gets the id "obj-i" and a cord from outlet 0 of obj-1 to its inlet 0. The first
        // cord therefore joins obj-1 to itself, and there are as many cords as boxes.
        for (int i = 1; i <= count; ++i) {
            const std::string comma = i > 1 ? ", " : "", id = "\"obj-" + std::to_string(i) + "\"";
            boxes += comma + R"({"box": {"zubclass": "testbox", "id": )" + id + R"(, "hint": ")" +
                     std::string(hint, 'x') + "\"}}";
            lines += comma + R"({"patchline": {"source": ["obj-1", 0], "destination": [)" + id +
                     ", 0]}}";
        }
        return R"({"patcher": {"boxes": [)" + boxes + R"(], "lines": [)" + lines + last;
    };
    std::string small;
    // With hints of 4000 characters the boxes alone take more than 1.2 million characters, against
    // some tens of thousands with hints of 10.
    for (const size_t hint : {10, 4000}) {
        const std::string text = file(hint, R"(], "fileversion": 1, "default_fontsize": 31.0}})");
        auto* const p = (_jpatcher*)jpatcher_load_frombuffer(nullptr, 0, text.data(),
                                                             (long)text.size(), 0, nullptr);
        ASSERT_NE(p, nullptr);
        EXPECT_EQ(linklist_getsize(p->boxes), count);
        EXPECT_EQ(linklist_getsize(p->lines), count);
        // The last box is the one to look at: had a long text been cut short or its pieces mixed
        // up, it would show here.
        EXPECT_EQ(strlen(jpatcher_getboxfromid(p, "obj-300"_sym)->hint), hint);
        // "default_fontsize" stands behind the boxes in the text, yet a box without a size of its
        // own must have it. The order of the keys makes no difference.
        EXPECT_EQ(jpatcher_getboxfromid(p, "obj-300"_sym)->fontsize, 31);
        const std::string now = boxes_of(p) + cords_of(p);
        // In the first round "small" is still empty, so the result is compared with itself. The
        // second round compares the long file with the short one.
        EXPECT_EQ(now, small.empty() ? now : small);
        small = now;
        object_free(p);
        // None of it when the end is missing.
        const std::string damaged = file(hint, "]");
        // This text stops after the "]" of the lines, so the two closing braces are missing. All
        // 300 boxes could be read from it, but a patcher made of part of a file might be saved
        // over the whole one.
        EXPECT_EQ(
            jpatcher_load_frombuffer(nullptr, 0, damaged.data(), (long)damaged.size(), 0, nullptr),
            nullptr);
        EXPECT_NE(posted().find("error parsing patcher file"), std::string::npos);
    }
}

// Pastes a patcher's own contents into it, so that both pasted ids are taken already. New ids must
// go into the boxes and into the ends of the cords alike.
TEST_F(Loading, RenamesPastedBoxesAndJoinsTheirCords) {
    const char* const text = R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [10, 10, 30, 40]}},
        {"box": {"zubclass": "testbox", "id": "obj-2", "patching_rect": [10, 90, 30, 40]}}],
        "lines": [{"patchline": {"source": ["obj-1", 1], "destination": ["obj-2", 0]}}]})";
    _jpatcher* const p = new_patcher(text);
    _dictionary* const d = parse(text);
    // The offset is added to the place of a pasted box: x becomes 10 + 5 = 15 for the first one,
    // and y becomes 90 + 7 = 97 for the second.
    jpatcher_setoffset(p, 5, 7);
    jpatcher_pastefromdictionary(p, d);
    // Freed before the checks, so the pasted boxes can't lean on the dictionary they came from.
    object_free(d);
    EXPECT_EQ(boxes_of(p), "obj-4 obj-3 obj-2 obj-1");
    // The pasted cord keeps its outlet 1 but joins obj-3 to obj-4. With the old ids it would have
    // doubled the cord between the first two boxes.
    EXPECT_EQ(cords_of(p), "obj-1:1-obj-2:0, obj-3:1-obj-4:0");
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-3"_sym)->patching_rect.x, 15);
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-4"_sym)->patching_rect.y, 97);
}

// While a file is read, boxes at the top have to wait for their loadbang, but those of a patcher
// inside get theirs as soon as that patcher is complete.
TEST_F(Loading, BangsNothingBeforeItsTime) {
    g_loader_inlowload = 1; // as while a file is read
    _jpatcher* const p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "p a", "patcher": {"boxes": [
            {"box": {"zubclass": "testbox", "id": "obj-3"}}]}}}]})");
    // The flag is global. It has to be 0 again before jpatcher_loadbang, and other tests would
    // find it set.
    g_loader_inlowload = 0;
    EXPECT_EQ(banged(), "imbed obj-3");
    jpatcher_loadbang(p);
    // obj-3 isn't told again: it had its turn with "imbed", and the bang of the outer patcher
    // reaches obj-1 alone.
    EXPECT_EQ(banged(), "loadbang obj-1");
}

// The old format is a row of messages to whatever is bound to "#P". Pasting it makes one box here,
// since "#N vpatcher" and "#P pop" open and close a patcher and don't describe boxes.
TEST_F(Loading, PastesOldTextIntoAPatcher) {
    _jpatcher* const p = new_patcher();
    static const char text[] = "#N vpatcher 1 1 9 9; #P newex 10 20 50 196617 missing #1; #P pop;";
    // binbuf_text takes the address of the pointer, so it needs a variable of its own. The length
    // leaves out the zero at the end of the array.
    char* from = (char*)text;
    binbuf* const messages = binbuf_new();
    binbuf_text(messages, &from, sizeof(text) - 1);
    // Kept to compare with later: pasting must leave "#P" bound to what it was bound to before, or
    // later messages to it would go to the wrong patcher.
    void* const before = "#P"_sym->thing;
    jpatcher_pastefrombinbuf(p, messages, 1);
    object_free(messages);
    EXPECT_EQ("#P"_sym->thing, before);
    ASSERT_EQ(boxes_of(p), "obj-1");
    // "#1" stays as it is written. No argument takes its place, since the text is pasted into a
    // patcher for editing.
    EXPECT_EQ(saved_box(jpatcher_getnthobject(p, 0), "text"), R"("missing #1")");
    posted();
}

TEST_F(Loading, TakesNoBusForThePatcherOfAnOldText) {
    // Puts something that is no patcher under "#PO" before the vpatcher is made. Whoever looks for
    // a patcher there has to check what is bound to the name, both on creation and on "pop".
    through* const bus = through_newown("#PO"_sym);
    atom edges[4];
    for (atom& edge : edges)
        atom_setlong(&edge, 100);
    void* const p = newinstance("vpatcher"_sym, 4, edges);
    ASSERT_TRUE(ispatcher(p));
    typedmess(p, "pop"_sym, 0, nullptr);
    object_free(p);
    through_detach(bus);
}

// The texts of inlets and outlets.
TEST_F(Loading, TellsWhatPortsAreFor) {
    _jpatcher* const p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "inlet", "id": "obj-1", "comment": "pitch"}},
        {"box": {"zubclass": "outlet", "id": "obj-2"}},
        {"box": {"zubclass": "warp", "id": "obj-3", "varname": "w"}},
        {"box": {"zubclass": "newobj", "id": "obj-4", "text": "p", "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "obj-1", "comment": "speed"}},
            {"box": {"zubclass": "outlet", "id": "obj-2", "comment": "beats"}}]}}}]})");
    // An inlet box inside a patcher hands its messages on through an outlet, so its text is asked
    // for there, and that of an outlet box at its inlet. Indexes count from 0 but texts from 1:
    // index 2 reads "inlet 3". For obj-4 the comments of the boxes inside answer, though their ids
    // are the same as those of boxes outside.
    const struct {
        const char* id;
        long kind, index;
        const char* text;
    } cases[] = {
        {"obj-1", ASSIST_OUTLET, 0, "\"pitch\""},
        {"obj-2", ASSIST_INLET, 0, "Sends Messages Out Patcher's Outlet"},
        {"obj-3", ASSIST_INLET, 0, "warp (w) inlet 1"},
        {"obj-3", ASSIST_INLET, 2, "(w) inlet 3 "},
        {"obj-4", ASSIST_INLET, 0, "speed"},
        {"obj-4", ASSIST_OUTLET, 0, "beats"},
    };
    for (const auto& c : cases) {
        char text[512], cold = 7;
        assist_getstring(jpatcher_getboxfromid(p, gensym(c.id)), c.kind, c.index, text, &cold);
        // Looks for a part of the text, as some of the expected strings are only pieces of what is
        // shown.
        EXPECT_NE(std::string(text).find(c.text), std::string::npos) << text;
    }
    posted();
}

// Nobody would find the window.
TEST_F(Loading, TakesTheUsualSizeForOneThatNoWindowCanHave) {
    // No area, too little of it, one negative side, and one side far too long.
    for (const char* const size : {"0, 0", "3, 2", "-5, 300", "300, 1e9"}) {
        SCOPED_TRACE(size);
        const _jpatcher* const p =
            new_patcher((std::string(R"({"rect": [10, 20, )") + size + "]}").c_str());
        EXPECT_EQ(p->defrect.x, 10);
        // Both sides are replaced even when one of them was usable: "-5, 300" doesn't keep its 300
        // as the height. The position stays.
        EXPECT_EQ(p->defrect.width, 640);
        EXPECT_EQ(p->defrect.height, 480);
    }
}

TEST_F(Loading, ReadsThePatchersSettings) {
    _jpatcher* p = new_patcher(R"({"fileversion": 1, "default_fontsize": 14.0, "gridonopen": 2,
        "gridsnaponopen": 1, "gridsize": [8.0, 9.0], "openrect": [100, 50, 0, 0],
        "defrect": [1, 2, 300, 400], "title": "Verse", "toolbaradditions": ["a", "b"],
        "dependencies": [{"name": "verse.wav", "type": "WAVE"}]})");
    EXPECT_EQ(p->fontsize, 14);
    // These two aren't taken over as they stand: the file's 2 is held as 1, and the 1 for snapping
    // as 0.
    EXPECT_EQ(p->gridonopen, 1);
    EXPECT_EQ(p->gridsnaponopen, 0);
    EXPECT_EQ(p->gridsize[1], 9);
    // "openrect" wins over "defrect" for the position, so x is 100 and not 1. Its size is 0 by 0,
    // so the width still comes from "defrect".
    EXPECT_EQ(p->defrect.x, 100);
    EXPECT_EQ(p->defrect.width, 300);
    EXPECT_STREQ(p->title->name, "Verse");
    // "b" is among the additions already. Including it once more must leave the list at two.
    object_method(p, "includetoolbaritem"_sym, "b"_sym);
    EXPECT_EQ(linklist_getsize(peek_record<patchertoolbars>(p).additions), 2);
    EXPECT_EQ(jpatcher_getnumdependencies(p), 1);

    // Without "fileversion" the text counts as old, and its font sizes are converted: 9 ends up
    // somewhere between 9 and 12. A grid with one number instead of two is dropped for the usual
    // 15.
    p = new_patcher(R"({"default_fontsize": 9.0, "gridsize": [8.0]})"); // of an old version
    EXPECT_LT(p->fontsize, 12);
    EXPECT_GT(p->fontsize, 9);
    EXPECT_EQ(p->gridsize[0], 15);
    EXPECT_EQ(p->fileversion, 1);
}

// Some keys stand for objects in memory. If a file has a dictionary under such a key, using that
// as the object would go wrong at the first access to it.
TEST_F(Loading, TakesNoObjectsFromFiles) {
    _jpatcher* const p = new_patcher(R"({"###box###": {"a": 1}, "project": {"a": 1}, "boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "#P": {"a": 1}, "patcher": {"a": 1}}},
        {"box": {"zubclass": "jbogus", "id": "obj-2"}},
        {"box": {"id": "obj-3"}}, {"box": {"zubclass": 5}}, 7, "x", [], {}]})");
    EXPECT_EQ(jpatcher_get_box_loadsafe(p), nullptr);
    // obj-2 has an unknown class and becomes a placeholder. The entries without a class name, and
    // those that are no box at all, are passed over without ending the load.
    EXPECT_EQ(boxes_of(p), "obj-2 obj-1");
    EXPECT_EQ(jpatcher_getboxfromid(p, "obj-1"_sym)->patcher, &p->header);
}

// Types for every value that a file can have.
TEST_F(Loading, StandsValuesOfWrongTypes) {
    // "good" and "box" hold a usable value for each of their keys. A key that the loader learns to
    // read belongs in one of them, or it isn't tried with the wrong types.
    const char* const good = R"({"fileversion": 1, "classnamespace": "box", "rect": [0, 0, 9, 9],
        "openrect": [1, 1, 9, 9], "bglocked": 0, "default_fontsize": 12, "default_fontname": "Arial",
        "gridonopen": 1, "gridsize": [15, 15], "title": "a", "description": "b", "tags": "c",
        "style": "", "subpatcher_template": "", "dependencies": [{"name": "a", "type": "JSON"}],
        "showontab": 1, "globalpatchername": "g", "arguments": [1, "a"], "undo": {"a": 1},
        "snippetinfo": {"a": 1}, "styles": [{"name": "s"}], "toolbaradditions": ["a"],
        "filename": "a", "vol": 0, "bgcolor": [1, 1, 1, 1], "parameters": {"a": 1},
        "boxgroups": [{"boxes": ["obj-1"]}], "appversion": {"major": 8, "modernui": 1}})";
    const char* const box = R"({"zubclass": "newobj", "id": "obj-1", "text": "p a", "varname": "n",
        "patching_rect": [1, 2, 30, 40], "presentation": 1, "presentation_rect": [1, 2, 30, 40],
        "hint": "h", "annotation": "a", "fontsize": 12, "fontname": "Arial", "hidden": 0,
        "textcolor": [0, 0, 0, 1], "numinlets": 1, "outlettype": [""], "linecount": 2,
        "saved_object_attributes": {"a": 1}, "frozen_object_attributes": {"a": 1},
        "saved_attribute_attributes": {"valueof": {"a": 1}}, "frozen_box_attributes": ["hidden"],
        "instance_attributes": {"a": 1}, "save": ["#N", "nothing", ";"], "save2": [";"],
        "patcher": {"boxes": []}, "orderbefore": "obj-1", "orderfront": 1, "donewobj": 1,
        "noeval": 1, "replaced_args": {"id": 1}, "jspainterfile": "a", "legacyarguments": [1]})";
    const char* const others[] = {"0",
                                  "-1",
                                  "1e300",
                                  "\"\"",
                                  "\"#1\"",
                                  "[]",
                                  "[[1], {}]",
                                  "{}",
                                  "null",
                                  "99999999999",
                                  "[\"a\", 2, 3, 4, 5, 6, 7, 8]"};
    // Takes each key of both records in turn and gives it each of the other values, so a failure
    // names one key and one value.
    for (const char* record : {good, box}) {
        _dictionary* const keys = parse(record);
        long count = 0;
        symbol** names = nullptr;
        dictionary_getkeys_ordered(keys, &count, &names);
        for (long i = 0; i < count; ++i)
            for (const char* other : others) {
                SCOPED_TRACE(std::string(names[i]->name) + ": " + other);
                // Cuts off the closing brace and adds the key once more with the other value, as
                // in {"vol": 0, ..., "vol": -1}. The rest of the record stays good, so loading
                // gets as far as that value.
                const std::string text = std::string(record, strlen(record) - 1) + ", \"" +
                                         names[i]->name + "\": " + other + "}";
                const std::string whole =
                    record == good ? text : R"({"boxes": [{"box": )" + text + "}]}";
                _jpatcher* const p = new_patcher(whole.c_str());
                ASSERT_TRUE(p);
                _dictionary* const saved = dictionary_new();
                // Saving belongs to the test, as a value that was merely stored on loading may
                // first be used when it is written.
                jpatcher_appendtodictionary(p, saved);
                object_free(saved);
                object_free(p);
            }
        dictionary_freekeys(keys, count, names);
        object_free(keys);
    }
    posted();
}

// The size of obj-1 comes from the patcher, obj-2 has the same 9.0 of its own, and obj-3 is of
// another class. All three must equal the patcher's converted size. One that inherited the
// converted size and was converted again would be larger.
TEST_F(OldFiles, HaveTheirFontSizesConvertedOnce) {
    _jpatcher* const p = new_patcher(R"({"default_fontsize": 9.0, "boxes": [
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "p a"}},
        {"box": {"zubclass": "newobj", "id": "obj-2", "text": "p a", "fontsize": 9.0}},
        {"box": {"zubclass": "textbox", "id": "obj-3", "text": "a"}}]})");
    for (const char* id : {"obj-1", "obj-2", "obj-3"})
        EXPECT_NEAR(jpatcher_getboxfromid(p, gensym(id))->fontsize, p->fontsize, 1e-5) << id;
}

// The cords end at inlet 1, which a placeholder has only after it has read "numinlets". One box
// names a missing class, the other a missing object in its text.
TEST_F(Loading, GivesPlaceholdersTheirPortsBeforeTheirCords) {
    // Each target box is 300 wide from x = 100, so inlet 1 of 3 is in its middle, at 250. That is
    // where the last midpoint lies, and the cord has to keep its bends as they are.
    const char* const text = R"({"fileversion": 1, "boxes": [
        {"box": {"zubclass": "testbox", "id": "obj-1", "patching_rect": [0, 0, 50, 20]}},
        {"box": {"zubclass": "warpslider", "id": "obj-2", "patching_rect": [100, 90, 300, 20],
                 "numinlets": 3, "numoutlets": 4}},
        {"box": {"zubclass": "newobj", "text": "warp", "id": "obj-3", "numinlets": 3,
                 "numoutlets": 4, "patching_rect": [100, 90, 300, 20]}}],
        "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 1],
                                 "midpoints": [9.5, 50.0, 250.0, 50.0]}},
                  {"patchline": {"source": ["obj-1", 0], "destination": ["obj-3", 1],
                                 "midpoints": [9.5, 50.0, 250.0, 50.0]}}]})";
    _jpatcher* const p = new_patcher(text);
    for (const char* id : {"obj-2", "obj-3"}) {
        _jbox* const box = jpatcher_getboxfromid(p, gensym(id));
        EXPECT_EQ(jbox_numinlets(box), 3);
        EXPECT_EQ(jbox_numoutlets(box), 4);
    }
    // Each search begins one character behind the last find, so the second cord needs an entry of
    // its own and the first can't count twice.
    for (size_t at = 0, found = 0; found < 2; ++found) {
        at = saved(p).find(R"("midpoints":[9.5,50.0,250.0,50.0])", at + 1);
        EXPECT_NE(at, std::string::npos) << saved(p);
    }
    posted();
}

// The inner patcher is made while loadbangs are held back. It has to wait in the queue with the
// outer one, and its box must get one bang, not one from its own patcher and another from the one
// around.
TEST_F(Loading, BangsAPatcherInAnotherOnce) {
    loadbang_suspend();
    _jpatcher* const p =
        new_patcher(R"({"boxes": [{"box": {"zubclass": "testbox", "id": "obj-1"}}]})");
    _dictionary* const d = parse(R"({"zubclass": "newobj", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "testbox", "id": "inner"}}]}})");
    atom box;
    atom_setobj(&box, d);
    jpatcher_newobject(p, "newobject"_sym, 1, &box, nullptr);
    object_free(d);
    // Throws away what was told so far, so that the check sees just what comes out of the queue.
    banged();
    loadbang_resume();
    loadbang_dequeue();
    EXPECT_EQ(banged(), "loadbang inner\nloadbang obj-1");
}

// A text from memory belongs to no file. If its own "filename" and "vol" were believed, the
// patcher would pass for a file that it wasn't read from.
TEST_F(Loading, LetsNoTextSayWhichFileItIs) {
    const std::string text = R"({"patcher": {"filename": "verse.zubpat", "vol": -1, "boxes": []}})";
    auto* const p = (_jpatcher*)jpatcher_load_frombuffer(nullptr, 0, text.c_str(),
                                                         (long)text.size(), 0, nullptr);
    ASSERT_TRUE(p);
    EXPECT_EQ(p->filename, ps_);
    EXPECT_EQ(p->path, 0);
    object_free(p);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
