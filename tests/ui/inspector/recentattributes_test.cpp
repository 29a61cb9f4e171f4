/*
 * Checks how the inspector remembers recently used attributes, from the bounded list that holds
 * them to the preference file that carries them between runs. Names are added per box, either
 * under the box's own class or under the shared "jboxattr" list, then saved, loaded and compared
 * as text. Changes made to an inspected box must reach the same record without an explicit add.
 * Writing may still be pending after a save, so the tests finish it before they read the file
 * back.
 */
#include "files/paths/writingthread.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/ui/inspector/support/inspected.h"
#include "ui/inspector/fifo.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/recentattributes.h"
#include "ui/inspector/tools.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/textpreferences.h"

#include <functional>
#include <utility>

namespace {

class RecentAttributes : public InspectorTest, public TestFolder {
protected:
    std::string saved() const {
        writing_finish();
        std::string text = read("inspector_recent.zubpref");
        // Whitespace goes even from inside quoted strings, so a search must use "byanotherprogram"
        // for "by another program". The unsigned char parameter matters because isspace is
        // undefined for negative values.
        std::erase_if(text, [](unsigned char c) { return isspace(c); });
        return text;
    }
};

} // namespace

TEST_F(RecentAttributes, KeepTheNewestAndComeBackFromTheirFile) {
    _jbox* const slider = new_box(new_patcher(), "slider", "{}");
    // The list keeps four names. The fifth distinct one, "background", pushes out "hidden"; the
    // repeats then only move to the front, giving background, varname, annotation, hint.
    for (const char* const name :
         {"hidden", "varname", "hint", "annotation", "background", "varname", "background"})
        jinspector_addrecent(slider, gensym(name), 1);
    jinspector_addrecent(slider, "knobcolor"_sym, 0);
    jinspector_addrecent(slider, "no such attribute"_sym, 0);
    const auto check = [&] {
        EXPECT_TRUE(jinspector_isrecent(slider, "varname"_sym, 1));
        EXPECT_FALSE(jinspector_isrecent(slider, "hidden"_sym, 1)) << "the oldest of five";
        EXPECT_TRUE(jinspector_isrecent(slider, "knobcolor"_sym, 0));
        EXPECT_FALSE(jinspector_isrecent(slider, "no such attribute"_sym, 0));
    };
    check();
    jinspector_saverecent(id());
    const std::string first = saved();
    EXPECT_NE(first.find(R"("jboxattr":["background","varname","annotation","hint"])"),
              std::string::npos)
        << first;
    // Four other names are enough to displace the whole shared list, so the check after loading
    // passes only if the file's contents replace what is in memory.
    for (const char* const name : {"hidden", "ignoreclick", "presentation", "fontsize"})
        jinspector_addrecent(slider, gensym(name), 1);
    jinspector_loadrecent(id());
    check();
    jinspector_saverecent(id());
    EXPECT_EQ(saved(), first);

    const std::string other = R"("other class":["by another program"])";
    // The closing brace is cut off, which works because saved() left no trailing newline, and a
    // foreign entry is appended. The next save must merge with the file, not overwrite it.
    write("inspector_recent.zubpref", first.substr(0, first.size() - 1) + "," + other + "}");
    jinspector_addrecent(slider, "thickness"_sym, 0);
    jinspector_saverecent(id());
    EXPECT_NE(saved().find("thickness"), std::string::npos) << saved();
    EXPECT_NE(saved().find("byanotherprogram"), std::string::npos) << saved();

    // The text breaks off inside an array, after a valid empty "slider" list. Applying entries as
    // they are parsed would already have lost "knobcolor".
    write("inspector_recent.zubpref", R"({"slider": [], "button": ["blink")");
    jinspector_loadrecent(id());
    check(); // a damaged file changes nothing
    posted();
}

// Also by the one that finds no file yet.
TEST_F(RecentAttributes, AreSavedSoonBesideThoseOfOtherPrograms) {
    constexpr char file[] = "inspector_recent.zubpref";
    _jbox* const slider = new_box(new_patcher(), "slider", "{}");
    t_pathid folder = 0;
    preferences_path(nullptr, 1, &folder);
    path_deletefile(file, folder);
    jinspector_loadrecent(folder);
    _dictionary* const theirs = dictionary_fromjson(R"({"other class": ["theirs"]})");
    // Written after the load, so the entry survives only if saving reads the file again.
    preferences_writedictionary(theirs, file);
    object_free(theirs);
    jinspector_addrecent(slider, "bgcolor"_sym, 0);
    // No save is called here: adding an attribute schedules one. The queues have to run before
    // writing_finish(), or there would be no write to wait for.
    sched_dequeue();
    sysqelem_dequeue();
    writing_finish();
    _dictionary* all = nullptr;
    preferences_readdictionary(file, &all);
    EXPECT_TRUE(dictionary_hasentry(all, "other class"_sym));
    EXPECT_TRUE(dictionary_hasentry(all, "slider"_sym));
    object_free(all);
    path_deletefile(file, folder);
}

TEST_F(RecentAttributes, AreWhatChangesWhileItIsInspected) {
    _jbox* const slider = new_box(new_patcher(), "slider", "{}");
    Inspected shown(view, {slider});
    shown.x->controller = (object*)slider; // any
    // One attribute is recorded for the slider's class and the other for boxes in general, so the
    // view must show both lists.
    object_attr_setlong(slider, "thickness"_sym, 31);
    object_attr_setlong(slider, "ignoreclick"_sym, 1);
    settle();
    jinspector_selectview(shown.x, VIEW_RECENT);
    for (const char* const name : {" thickness", " ignoreclick"})
        EXPECT_NE(shown.rows().find(name), std::string::npos) << name;
    shown.x->controller = nullptr;
}

// The list behind them: what it holds after each step, the newest first.
TEST_F(RecentAttributes, AreKeptInAShortList) {
    fifo* const x = fifo_new(3);
    const auto held = [x] {
        // The 7 is a marker: an empty list leaves the count untouched, hence "0 7:" below.
        long count = 7, all = 0;
        atom* atoms = nullptr;
        void** items = nullptr;
        fifo_symbols_toatoms_newestfirst(x, &count, &atoms);
        fifo_getall_newestfirst(x, &all, &items);
        std::string text = std::to_string(fifo_getitemcount(x)) + " " + std::to_string(count) + ":";
        // A "!" after a name shows that the atoms and the raw items disagree at that position.
        for (long i = 0; i < all; ++i)
            text += " " + std::string(((symbol*)items[i])->name) +
                    (atom_getsym(atoms + i) == items[i] ? "" : "!");
        sysmem_freeptr(atoms);
        sysmem_freeptr(items);
        return text;
    };
    const atom more[] = {symbol_atom("x"), symbol_atom("y"), symbol_atom("x"), symbol_atom("z")};
    // Each step starts from what the previous one left, so their order matters. Adding "c" to a b
    // a returns the oldest "a" and leaves c a b, while a unique add moves an existing entry
    // forward without growing the list.
    const std::pair<std::function<void()>, const char*> steps[] = {
        {[] {}, "0 7:"},
        {[=] { EXPECT_EQ(fifo_add(x, "a"_sym), nullptr); }, "1 1: a"},
        {[=] { fifo_add_unique(x, "a"_sym); }, "1 1: a"},
        {[=] { fifo_add(x, "a"_sym); }, "2 2: a a"},
        {[=] { fifo_add(x, "b"_sym); }, "3 3: b a a"},
        {[=] { fifo_add_unique(x, "a"_sym); }, "3 3: a b a"},
        {[=] { EXPECT_EQ(fifo_add(x, "c"_sym), "a"_sym); }, "3 3: c a b"},
        {[=] { fifo_add_unique(x, "b"_sym); }, "3 3: b c a"},
        {[=] { fifo_deleteindex(x, 1); }, "2 2: b a"},
        {[=] { fifo_clear(x); }, "0 7:"},
        {[&] { fifo_symbols_fromatoms(x, 4, more, 0); }, "3 3: x y x"},
        {[&] {
             fifo_clear(x);
             fifo_symbols_fromatoms(x, 4, more, FIFO_UNIQUE);
         },
         "3 3: x y z"},
        {[&] {
             // With the newest last, x y x z is read from its end: z, x and y fill the three
             // places, and the first x is left out.
             fifo_clear(x);
             fifo_symbols_fromatoms(x, 4, more, FIFO_NEWESTLAST);
         },
         "3 3: z x y"},
        {[&] {
             fifo_clear(x);
             fifo_symbols_fromatoms(x, 3, more, FIFO_UNIQUE | FIFO_NEWESTLAST);
         },
         "2 2: x y"},
    };
    for (const auto& [act, expected] : steps) {
        act();
        EXPECT_EQ(held(), expected);
    }
    EXPECT_EQ(fifo_contains(x, "x"_sym), 1);
    EXPECT_EQ(fifo_contains(x, "z"_sym), 0);
    object_free(x);

    fifo* const owner = fifo_new(1); // of objects, which go with it
    fifo_clear(owner);
    owner->chuck = 0;
    fifo_clear(owner);
    // From the second round on the list is full, yet adding returns null: with chuck at 0 the
    // displaced item is not handed back to the caller.
    for (int i = 0; i < 3; ++i) {
        void* const item = new_receiver();
        EXPECT_EQ(fifo_add(owner, item), nullptr);
        EXPECT_EQ(fifo_getitemcount(owner), 1);
    }
    object_free(owner);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
