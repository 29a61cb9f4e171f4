// The "tab" box: choosing a tab, and its names while other threads change them.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/listener.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <atomic>
#include <thread>

namespace {

// The drag callback is a plain function and can capture nothing, so it leaves its findings here: a
// name, or "-" for null, and the left edge of the rectangle, each followed by a blank.
std::string s_dragged;

void drag_tab(void*, void*, symbol* name, _rect* rect, double) {
    s_dragged += (name ? std::string(name->name) : "-") + " " + std::to_string((int)rect->x) + " ";
}

} // namespace

using Tab = ViewTest;

TEST_F(Tab, TellsOfEachChoiceAlsoOfTheSameTab) {
    load_external("tab");
    _jpatcher* const patcher = new_patcher();
    // Three tabs share a width of 90 from 100 on, so each is 30 wide: 135 falls into the second
    // (130 to 160) and 105 into the first.
    _jbox* const box = new_box(patcher, "tab", R"({"tabs": ["All", "Two Words", 3], "activetab": 0,
                                    "patching_rect": [100, 10, 90, 30]})");
    for (long i = 0; i < 2; ++i)
        outlet_add(jbox_getoutlet(box, i), receiver_new(std::to_string(i)));
    int changes = 0;
    Listener listener([&](symbol* message, void*, void* data) {
        changes +=
            message == "attr_modified"_sym && object_method(data, "getname"_sym) == "activetab"_sym;
    });
    listener.attach(box);
    object_method(box, "setdragcallback"_sym, (void*)drag_tab, nullptr);
    ::heard();

    _patcherview* const view = show(patcher);
    for (const double x : {135., 135., 105.}) {
        press(view, x, 20);
        release(view, x, 20);
    }
    // The name leaves outlet 1 before the index leaves outlet 0. The second click at 135 changes
    // nothing and is still told in full.
    EXPECT_EQ(::heard(), "1: Two Words\n0: int 1\n1: Two Words\n0: int 1\n1: All\n0: int 0");
    // A name arrives only with the second click, which hit the tab that was already chosen. The
    // first and the third click moved the choice and give null.
    EXPECT_EQ(s_dragged, "- 130 Two Words 130 - 100 ");
    EXPECT_EQ(changes, 3);

    atom name;
    atom_setsym(&name, "3"_sym);
    // The third entry is the number 3, yet it is found by the text "3" at index 2. "None" is no
    // tab, so the choice stays at 2.
    object_method_typed(box, "symbol"_sym, 1, &name, nullptr);
    EXPECT_EQ(object_attr_getlong(box, "activetab"_sym), 2);
    EXPECT_STREQ(object_attr_getsym(box, "activetabname"_sym)->name, "3");
    atom_setsym(&name, "None"_sym);
    object_method_typed(box, "symbol"_sym, 1, &name, nullptr);
    EXPECT_EQ(object_attr_getlong(box, "activetab"_sym), 2);
}

TEST_F(Tab, TakesNumbersAndNames) {
    load_external("tab");
    _jbox* const box = new_box(new_patcher(), "tab", R"({"tabs": ["All", "Two Words", 3]})");
    outlet_add(jbox_getoutlet(box, 0), receiver_new("0"));
    ::heard();
    for (const char* message : {"Two Words", "2", "All", "None", "7", "-1", "set Two Words"})
        send_text(box, 0, message);
    // "Two Words", "2" and "All" give 1, 2 and 0. "None", "7" and "-1" fit no tab and give
    // nothing, and "set" moves the choice to 1 silently.
    EXPECT_EQ(::heard(), "0: int 1\n0: int 2\n0: int 0");
    EXPECT_EQ(object_attr_getlong(box, "activetab"_sym), 1);
}

// It may lead a beat to another part.
TEST_F(Tab, ChoosesWhileTheMainThreadIsBusy) {
    load_external("tab");
    _jbox* const box = new_box(new_patcher(), "tab", R"({"tabs": ["All", "Two Words", 3]})");
    outlet_add(jbox_getoutlet(box, 0), receiver_new("0"));
    ::heard();
    // The main thread stands in join while the messages are sent, so an answer that waited for it
    // would come too late for the check below.
    std::thread([&] {
        for (const char* message : {"2", "Two Words", "set All"})
            send_text(box, 0, message);
    }).join();
    EXPECT_EQ(::heard(), "0: int 2\n0: int 1");
    EXPECT_EQ(object_attr_getlong(box, "activetab"_sym), 0);
}

TEST_F(Tab, TakesNamesFromOtherThreadsWhileOthersAreRead) {
    load_external("tab");
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "tab", R"({"patching_rect": [10, 10, 90, 30]})");
    _patcherview* const view = show(patcher);
    std::atomic<bool> done = false;
    int strange = 0;
    std::thread thread([&] {
        std::vector<atom> names(4000);
        for (atom& a : names)
            atom_setsym(&a, "Name"_sym);
        // Lists of 1 and 4000 names take turns, so a reader that kept a pointer into the old list
        // would soon meet foreign memory.
        for (long i = 0; i < 3000; ++i)
            object_attr_setvalueof(box, "tabs"_sym, i % 2 ? 4000 : 1, names.data());
        done = true;
    });
    while (!done) {
        for (int i = 0; i < 100; ++i) {
            long count = 0;
            atom* atoms = nullptr;
            object_attr_getvalueof(box, "tabs"_sym, &count, &atoms);
            for (long j = 0; j < count; ++j) {
                const symbol* const name = atom_getsym(atoms + j);
                // Symbols are compared by address. "one", "two" and "three" may still show up
                // before the thread has set its first list.
                strange += name != "Name"_sym && name != "one"_sym && name != "two"_sym &&
                           name != "three"_sym;
            }
            sysmem_freeptr(atoms);
        }
        press(view, 95, 20);
        release(view, 95, 20);
    }
    thread.join();
    EXPECT_EQ(strange, 0);
    // The clicks may have left another tab chosen. The last pass has i = 2999 and sets 4000 names,
    // so index 0 must give "Name".
    object_attr_setlong(box, "activetab"_sym, 0);
    EXPECT_EQ(object_attr_getsym(box, "activetabname"_sym), "Name"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
