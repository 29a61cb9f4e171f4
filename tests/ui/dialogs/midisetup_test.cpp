/*
 * Drives the MIDI setup window by the messages that its table answers and compares what the cells
 * say with the ports that sysmidi keeps. SetUp makes the sysmidi instance and three ports before a
 * test opens the window, and the helpers reach cells through deviceviewer_current(), so
 * midisetup_show() has to come before them. Changes go both ways: a message to a cell alters a
 * port, and a change of the ports shows in the cells, for a new row only once the queues are
 * served.
 */
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/tables/support/described.h"
#include "tests/ui/tables/support/table.h"
#include "ui/dialogs/deviceviewer.h"
#include "ui/dialogs/midisetup.h"
#include "ui/userinterface.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

namespace {

class MidiSetup : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        jwind_initclass();
        sysmidi_initclass();
        sysmidi_ui_initclass();
        sysmidi_createinstance();
        for (const char* name : {"Piano", "Pads"})
            add_port(name, 1);
        add_port("Synth", 0);
        // Sent when the ports exist, since it gives them their letters in order: Piano gets a and
        // Pads b, which the tests count on.
        object_method(sysmidi_getinstance(), "autosetup"_sym);
    }
    void TearDown() override {
        // Tests that return early for want of a display never open the window, so there may be no
        // viewer. The window goes before the sysmidi instance whose ports it shows.
        if (viewer())
            object_free(patcher());
        object_free(sysmidi_getinstance());
        TableTest::TearDown();
    }

    static _midiportinfo* add_port(const char* name, long isinput) {
        return sysmidi_createport(sysmidi_uniqueid(), 0, gensym(name), nullptr, isinput,
                                  MIDIPORT_ENABLED);
    }

    static deviceviewer* viewer() { return deviceviewer_current(); }
    static void* patcher() { return viewer()->box.patcher; }

    // Section 1 holds the inputs and section 2 the outputs, with rows counted from 0. The result
    // is null where there is no such row.
    static void* row(long section, long index) {
        _jdataview* const table = viewer()->table;
        return jdataview_id2row(table, jdataview_getnthsection(table, section), index);
    }

    static std::string text(void* row, const char* column) {
        // Starts empty, so a column that writes nothing reads as "".
        char text[256] = "";
        object_method(viewer(), "getcelltext"_sym, gensym(column), row, text, 256L);
        return text;
    }

    static void set(void* row, const char* message, long value) {
        atom a;
        atom_setlong(&a, value);
        object_method(viewer(), gensym(message), nullptr, row, 1L, &a);
    }
    static void synth_in_italics(int flags) {
        sysmidi_nametoport("Synth"_sym, 0)->displayflags = flags;
    }
};

} // namespace

TEST_F(MidiSetup, ChangesPortsAndFollowsThem) {
    if (!runs_on_display())
        return;
    midisetup_show();
    handle_messages();
    void *const piano = row(1, 0), *const pads = row(1, 1), *const synth = row(2, 0);
    std::string all = described(viewer()->table);
    EXPECT_EQ(text(piano, "name") + text(piano, "abbrev") + text(pads, "offset"), "Pianoa16");
    EXPECT_EQ(text(synth, "name"), "Synth");

    atom items[512];
    long count = 0, ticked = -1;
    char* enabled = nullptr;
    object_method(viewer(), "getcellmenu"_sym, "abbrev"_sym, pads, &count, items, &enabled,
                  &ticked);
    // "_" and 26 letters. The tick is at 2, the b of Pads; a belongs to Piano and can't be chosen.
    EXPECT_EQ(count, 27);
    EXPECT_EQ(ticked, 2);
    EXPECT_EQ(std::string(enabled, enabled + 4), std::string("\1\0\0\1", 4)); // "_", a, b, c
    sysmem_freeptr(enabled);

    set(pads, "offset_setvalue", 3);
    set(pads, "abbrev_setvalue", 1); // taken
    set(pads, "enable_setvalue", 0);
    set(synth, "mapping_setvalue", 1);
    // An offset is 16 times the number chosen: Pads began at 1 * 16 and is now at 3 * 16. The
    // letter is still b, because Piano has a.
    EXPECT_EQ(text(pads, "offset") + text(pads, "abbrev"), "48b");
    EXPECT_FALSE(sysmidi_nametoport("Pads"_sym, 1)->enabled);
    EXPECT_TRUE(sysmidi_has_outgoing_mapping());
    synth_in_italics(4);
    all += described(viewer()->table);
    expect_stored("tests/ui/dialogs/midisetup.txt", all);
    synth_in_italics(0);
    set(pads, "abbrev_setvalue", 0);
    EXPECT_EQ(text(pads, "abbrev"), "-");
    // Letters count from 1, so z is 26 and 27 has none; it reads like 0.
    sysmidi_nametoport("Pads"_sym, 1)->abbrev = 27; // of so many ports, the last one
    EXPECT_EQ(text(pads, "abbrev"), "-");

    sysmidi_nametoport("Piano"_sym, 1)->deleted = 1;
    // Deleting takes two steps, a mark and then this sweep. Pads moves up from index 1 to 0 but
    // keeps its row id.
    sysmidi_deletemarked(1);
    EXPECT_EQ(row(1, 0), pads); // without a new table
    add_port("Knobs", 1);
    object_notify(sysmidi_getinstance(), "sysmidi_changed"_sym, nullptr);
    EXPECT_EQ(row(1, 1), nullptr);                // not while a row may be in use
    // The limit lets the test fail instead of hanging when the row never comes.
    for (int i = 0; i < 100 && !row(1, 1); ++i) { // others may wait before it
        sysqelem_dequeue();
        sched_dequeue();
    }
    ASSERT_NE(row(1, 1), nullptr);
    EXPECT_EQ(text(row(1, 1), "name"), "Knobs");
}

TEST_F(MidiSetup, TellsBoxesOfTheNewLetters) {
    if (!runs_on_display())
        return;
    midisetup_show();
    // Swaps the letters, so "notein b" finds Piano. "autosetup" deals them out in order again, b
    // goes to Pads, and the box has to follow without being made anew.
    sysmidi_nametoport("Piano"_sym, 1)->abbrev = 2;
    sysmidi_nametoport("Pads"_sym, 1)->abbrev = 1;
    _jbox* const box = newobject_sprintf(
        patcher(), "@zubclass newobj @text \"notein b\" @patching_rect 0. 0. 60. 22.");
    const auto port = [=] { return object_attr_getsym(jbox_get_object(box), "name"_sym)->name; };
    EXPECT_STREQ(port(), "Piano");
    object_method(sysmidi_getinstance(), "autosetup"_sym);
    EXPECT_STREQ(port(), "Pads"); // as when the patcher is opened the next time
}

TEST_F(MidiSetup, OpensWhereItWasLast) {
    if (!runs_on_display())
        return;
    midisetup_show();
    handle_messages();
    jpatcher_setrect(patcher(), 420, 210, 500, 300);
    handle_messages();
    // Closing has to leave no current viewer, or the next midisetup_show() would prove nothing
    // about a remembered place.
    object_free(patcher());
    EXPECT_EQ(viewer(), nullptr);
    midisetup_show();
    handle_messages();
    _rect rect = {};
    jpatcher_getrect_imp(patcher(), &rect, 0);
    EXPECT_EQ(rect.width, 500);
    EXPECT_EQ(rect.height, 300);
    EXPECT_EQ(rect.x, 420);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
