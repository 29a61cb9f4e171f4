// The window in which the user says which of two files of one name stays.
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collectives/merging.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/functions.h"
#include "patcher/saving/patcherproject.h"
#include "platform/launch.h"
#include "tests/painted/components.h"
#include "tests/support/fakeopener.h"
#include "tests/support/objects.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/viewstories.h"
#include "ui/tables/tablebox.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <regex>

namespace {

// Sets files frozen into a device's collective against files of the same names on disk, and checks
// the window in which the user picks one of each pair. Both fixtures write the two sides, open the
// finished collective a.zbf, hang it on the device and then give the project the path of the
// files. Conflicts asks the window's table for its cells and sets choices directly, while
// ConflictStories plays steps from a text file and adds the state of files and entries to what is
// compared. Choices take effect when the window closes, so tests look at the device after that.
class Conflicts : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        project_init();
        xpcoll_init();
        device = new_patcher();
        object_obex_storelong(device, "##kdev##"_sym, 1);
        auto* const project = project_newfromdevicepatcher("swell.kdev", device);
        object_attr_setsym(device, "filename"_sym, "swell.kdev"_sym);
        project_set_devpathtype(project, 2); // its files lie in the test's folder
        char pathname[PATH_NAME_SIZE];
        path_topathname(id("files"), "", pathname);

        // hit.txt differs from its namesake in the collective and same.txt doesn't, so there is
        // one conflict and the table has one row.
        write("files/hit.txt", "on disk");
        write("files/same.txt", "same");
        xpcoll* made = nullptr;
        ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &made), 0);
        for (const auto& [name, text] :
             {std::pair("hit.txt", std::string(1024, 'x')), {"same.txt", "same"}}) {
            // Starts empty and grows by the text that is appended. The handle stays with the
            // caller, who frees it once the entry is added.
            const sysmem_handle data = sysmem_newhandle(0);
            sysmem_ptrandhand(text.data(), data, text.size());
            // The last number is the entry's date. 7 is far older than the file written just now,
            // which is why the menu calls the device's version the older one.
            xpcoll_addhandle(made, data, name, 0x54455854, 0, 0, 0, 7);
            sysmem_freehandle(data);
        }
        // The collective has to be finished before it can be opened again for reading below.
        ASSERT_EQ(xpcoll_endwrite(made), 0);
        object_free(made);
        jpatcher_setcoll(device, xpcoll_open("a.zbf", id(), 0x7a624063, 0, 0, nullptr));
        project_set_devpath(project, pathname, 1);
        posted();
    }

    // Can be called while the window is open, and then finds the same one. The device keeps the
    // window's controller under a name of its own, and the table is found as the first object of
    // some open patcher.
    void open() {
        object_method(device, "resolveconflicts"_sym);
        void* controller = nullptr;
        object_obex_lookup(device, "resolveconflicts_editor"_sym, &controller);
        ASSERT_TRUE(controller);
        window = controller;
        jpatcher_each([this](_jpatcher* each) {
            void* const first = jpatcher_get_firstobject(each);
            if (first && object_classname(first) == "rcviewer"_sym)
                table = (tablebox*)first;
        });
        ASSERT_TRUE(table);
    }
    // Rows count from 1. The text starts out empty, so a row that doesn't exist gives "".
    std::string cell(const char* column, long row = 1) const {
        char text[256] = "";
        object_method(table, "getcelltext"_sym, gensym(column), row, text, (long)sizeof text);
        return text;
    }
    // The item is the place in the menu: 0 for no action, 1 for the device's version, 2 for the
    // one on disk. It goes to row 1, the only conflict there is.
    void choose(long item) const {
        atom value;
        atom_setlong(&value, item);
        object_method(table, "action_setvalue"_sym, "action"_sym, 1L, 1L, &value);
    }
    // Frees the patcher around the table, then gives the scheduler twenty rounds, so that work put
    // off by closing is done before the test goes on.
    void close() {
        object_free(jbox_get_patcher(&table->box));
        for (int i = 0; i < 20; ++i)
            sched_dequeue();
    }

    _jpatcher* device = nullptr;
    void* window = nullptr;
    // Part of the open window: after close it must not be used until open has found the new one.
    tablebox* table = nullptr;
};

} // namespace

TEST_F(Conflicts, HaveARowEach) {
    if (!runs_on_display())
        return;
    open();
    EXPECT_EQ(jdataview_getnumrows(table->table), 1);
    EXPECT_EQ(cell("name"), "hit.txt");
    // The 1024 bytes in the device are 1 KB, and "on disk" has 7 letters.
    EXPECT_TRUE(cell("device").ends_with(" - 1 KB")) << cell("device");
    EXPECT_TRUE(cell("disk").ends_with(" - 7 bytes")) << cell("disk");
    // The device's version is chosen from the start, before the user does anything.
    EXPECT_EQ(cell("action"), "← Use Device Version");
    EXPECT_EQ(cell("name", 2), "");
    _jrgba color{};
    object_attr_getjrgba(table, "frgba2"_sym, &color);
    EXPECT_EQ(color.blue, 0.75);
    choose(2);
    EXPECT_EQ(cell("action"), "Use Disk Version →");
    choose(0);
    EXPECT_EQ(cell("action"), "Choose...");
    long style = 0, alignment = 0;
    // Style 1 marks a row that still waits for a choice.
    object_method(table, "getcelltextstyle"_sym, "action"_sym, 1L, &style, &alignment);
    EXPECT_EQ(style, 1);
    // Equal contents end the conflict, although the two dates are still far apart.
    write("files/hit.txt", std::string(1024, 'x')); // now they agree
    atom result;
    object_method_typed(window, "refreshconflicts"_sym, 0, nullptr, &result);
    EXPECT_EQ(jdataview_getnumrows(table->table), 0);
    handle_messages();
    juce::Point<int> place;
    EXPECT_TRUE(find_text("Device and disk agree.", place));
    EXPECT_TRUE(find_text("Compare Again", place));
    const tablebox* const shown = table;
    // Asking a second time brings up the window that is there instead of making another.
    open(); // again
    EXPECT_EQ(table, shown);
    close();
}

TEST_F(Conflicts, AreShownAndToldOf) {
    if (!runs_on_display())
        return;
    open();
    // Puts "|" before each entry and "*" after that for the ticked one, so a single comparison
    // covers names, order and tick.
    const auto menu = [this] {
        long count = 0, ticked = -1;
        atom items[8];
        char* enabled = nullptr;
        object_method(table, "getcellmenu"_sym, "action"_sym, 1L, &count, items, &enabled, &ticked);
        std::string all;
        for (long i = 0; i < count; ++i)
            all += (i == ticked ? "|*" : "|") + std::string(atom_getsym(items + i)->name);
        return all;
    };
    // The one in the device is from 1904.
    EXPECT_EQ(menu(), "|No Action|*← Use (Older) Device Version|Use (Newer) Disk Version →");
    choose(2);
    EXPECT_EQ(menu(), "|No Action|← Use (Older) Device Version|*Use (Newer) Disk Version →");
    const auto run = [this](const char* command) {
        atom result;
        object_method_typed(window, gensym(command), 0, nullptr, &result);
    };
    // Empties what was posted so far, so that the next call gives the command's lines alone.
    posted();
    run("listconflicts");
    const std::string told = posted();
    EXPECT_EQ(told.find("conflict 1: hit.txt: device ("), 0u) << told;
    EXPECT_TRUE(told.ends_with(" - 7 bytes)")) << told;

    workspace_initclass();
    const FakeOpener opener(*this, "#!/bin/sh\necho \"$1\" > \"${0%/*}/part\"\n"
                                   "mv \"${0%/*}/part\" \"${0%/*}/opened\"\n");
    // There is nothing to reveal until a row is selected.
    EXPECT_FALSE(object_commandenabled(window, "revealinfinder"_sym));
    void** const rows = jdataview_getallrows(table->table);
    jdataview_selectcell(table->table, "name"_sym, rows[0]);
    sysmem_freeptr(rows);
    EXPECT_TRUE(object_commandenabled(window, "revealinfinder"_sym));
    run("revealinfinder");
    // The opener is a process of its own, so its file turns up some time after the command has
    // returned.
    EXPECT_TRUE(wait_until([this] { return read("bin/opened") != "(none)"; }));
    // The folder is opened, not the file itself. The line end comes from echo.
    EXPECT_EQ(read("bin/opened"), (folder / "files").string() + "\n");
    close();
}

TEST_F(Conflicts, SayHowTheTwoFilesDiffer) {
    if (!runs_on_display())
        return;
    open();
    xpcentry* entry = nullptr;
    // The collective holds same.txt as well, so the entry is picked by whether it conflicts and
    // not by its place.
    for (const linklistelem* e = xpcoll_getentries((xpcoll*)patcher_collective(device))->head; e;
         e = e->next)
        if (xpcentry_isconflict((xpcentry*)e->thing))
            entry = (xpcentry*)e->thing;
    ASSERT_TRUE(entry);
    // Gives what follows the last " - " in the cell, or "" where no size is told.
    const auto size_in = [this](const char* column) {
        const std::string text = cell(column);
        const size_t size = text.rfind(" - ");
        return size == text.npos ? "" : text.substr(size + 3);
    };
    // Sizes are cut, not rounded: 1048575 bytes are one short of 1 MB and read 1023 KB, and
    // 5242879 bytes read 4 MB. Up to 1023 they are told in bytes. For the first type no size is
    // told at all.
    const struct {
        uint32_t type;
        uint64_t size, disksize;
        std::string told, disktold;
    } sizes[] = {
        {0x694c6158, 1024, 5, "", ""}, // folders to the system
        {0x54455854, 0, 1023, "0 bytes", "1023 bytes"},
        {0x54455854, 1024, 1048575, "1 KB", "1023 KB"},
        {0x54455854, 1048576, 5 * 1048576 - 1, "1 MB", "4 MB"},
    };
    for (const auto& each : sizes) {
        // The entry is changed under the open window without a refresh, which works because cells
        // are worked out when they are asked for.
        entry->type = each.type;
        entry->size = each.size;
        entry->disksize = each.disksize;
        EXPECT_EQ(size_in("device"), each.told);
        EXPECT_EQ(size_in("disk"), each.disktold);
    }
    // Newer means later by at least one, so with equal dates both are called older.
    const struct {
        uint64_t date, diskdate;
        const char *device, *disk;
    } dates[] = {{5000, 4000, "← Use (Newer) Device Version", "Use (Older) Disk Version →"},
                 {4000, 5000, "← Use (Older) Device Version", "Use (Newer) Disk Version →"},
                 {5000, 5000, "← Use (Older) Device Version", "Use (Older) Disk Version →"}};
    for (const auto& each : dates) {
        entry->date = each.date;
        entry->diskdate = each.diskdate;
        long count = 0, ticked = -1;
        atom items[8];
        char* enabled = nullptr;
        object_method(table, "getcellmenu"_sym, "action"_sym, 1L, &count, items, &enabled, &ticked);
        ASSERT_EQ(count, 3);
        EXPECT_STREQ(atom_getsym(items + 1)->name, each.device);
        EXPECT_STREQ(atom_getsym(items + 2)->name, each.disk);
    }
    // Only what waits for the user stands out.
    for (const long item : {0L, 1L, 2L}) {
        choose(item);
        for (const char* const column : {"name", "device", "disk", "action"}) {
            long style = 0, alignment = 0;
            // Handed in as the color a cell has by default, and left as it is for a cell that
            // doesn't stand out. Comparing green is enough to notice a change.
            const _jrgba usual{0.25, 0.5, 0.75, 1};
            _jrgba color = usual;
            object_method(table, "getcelltextstyle"_sym, gensym(column), 1L, &style, &alignment);
            object_method(table, "getcelltextcolor"_sym, gensym(column), 1L, &color);
            const bool waits = !item && !strcmp(column, "action");
            EXPECT_EQ(style, waits) << column << item;
            EXPECT_EQ(color.green != usual.green, waits) << column << item;
        }
    }
    close();
}

TEST_F(Conflicts, AreSettledWhenTheWindowCloses) {
    if (!runs_on_display())
        return;
    open();
    close();
    EXPECT_TRUE(patcher_collective(device)); // nothing was chosen
    open();
    // Giving up the choice counts as no decision: the device keeps its collective, and the window
    // shows "Choose..." again when it is next opened.
    choose(0);
    close();
    EXPECT_TRUE(patcher_collective(device));
    open();
    EXPECT_EQ(cell("action"), "Choose...");
    choose(2);
    close();
    // With its one conflict decided for the disk, the device gives up the collective and works
    // from files.
    EXPECT_EQ(patcher_collective(device), nullptr) << posted();
    // The version chosen stays untouched, and the one that lost is kept below discarded rather
    // than thrown away.
    EXPECT_EQ(read("files/hit.txt"), "on disk");
    EXPECT_NE(listing("files/discarded").find("hit.txt"), std::string::npos);
    posted();
}

// --- The whole window: see tests/view/support/viewstories.h, with these words more.
//
//     show                      the window, for the device
//     write hit.txt loud        a file on disk, changed yesterday
//     command refreshconflicts  one of the window's; "command? name" says whether it can
//     rect 90 80 700 300        where the window is now
//     shut                      it closes

namespace {

class ConflictStories : public ViewStoryTest, public TestFolder {
protected:
    void SetUp() override {
        setenv("PAINTED", folder.c_str(), 1); // left out of what is shown
        ViewStoryTest::SetUp();
        // packages_fillupcalls writes into this global table, so it is copied first and put back
        // in TearDown.
        before = g_upcalls;
        packages_fillupcalls(); // files in the device open, too
        project_init();
        xpcoll_init();
        if (!path_getcache())
            path_buildcache();
        device = new_patcher();
        object_obex_storelong(device, "##kdev##"_sym, 1);
        auto* const project = project_newfromdevicepatcher("swell.kdev", device);
        object_attr_setsym(device, "filename"_sym, "swell.kdev"_sym);
        project_set_devpathtype(project, 2); // its files lie in the test's folder
        char pathname[PATH_NAME_SIZE];
        path_topathname(id("files"), "", pathname);

        constexpr uint32_t today = 3851319600, long_ago = 7; // at 11 o'clock
        const char* const empty = R"({"patcher": {"fileversion": 1, "boxes": []}})";
        // One case for each row: a device version newer than the file on disk, one far older, one
        // that is equal in spite of its date, and a patcher that differs by a single blank at its
        // end.
        const struct {
            const char* name;
            std::string indevice, ondisk;
            uint32_t date, type;
        } files[] = {
            {"hit.txt", std::string(2100, 'x'), "on disk", today, 0x54455854},
            {"pad.txt", "soft", std::string(1500000, 'y'), long_ago, 0x54455854},
            {"same.txt", "same", "same", today, 0x54455854},
            {"voice.zubpat", empty, std::string(empty) + " ", today, 0x4a534f4e},
        };
        xpcoll* made = nullptr;
        ASSERT_EQ(xpcoll_beginwrite("a.zbf", id(), &made), 0);
        for (const auto& each : files) {
            // The disk side gets its fixed date here, and the entry's own date goes into the
            // collective a few lines below.
            write_old(each.name, each.ondisk);
            const sysmem_handle data = sysmem_newhandle(0);
            sysmem_ptrandhand(each.indevice.data(), data, each.indevice.size());
            xpcoll_addhandle(made, data, each.name, each.type, 0, 0, 0, each.date);
            sysmem_freehandle(data);
        }
        ASSERT_EQ(xpcoll_endwrite(made), 0);
        object_free(made);
        jpatcher_setcoll(device, xpcoll_open("a.zbf", id(), 0x7a624063, 0, 0, nullptr));
        project_set_devpath(project, pathname, 1);
        posted();
    }

    void TearDown() override {
        g_upcalls = before;
        ViewStoryTest::TearDown();
    }
    // Writing gives a file the present time, so the date is set afterwards. Being fixed, it reads
    // the same whenever the stories are played.
    void write_old(const std::string& name, const std::string& text) const {
        // 88200 seconds, a day and half an hour, before the date called today in SetUp.
        constexpr uint64_t yesterday = 3851231400;
        write("files/" + name, text);
        path_setfilemoddate(name.c_str(), id("files"), yesterday);
    }
    // Null until the window has been asked for, as the device has nothing under that name before.
    object* window() const {
        void* found = nullptr;
        object_obex_lookup(device, "resolveconflicts_editor"_sym, &found);
        return (object*)found;
    }
    // The view is found through the class of a patcher's first object, as in Conflicts. If nothing
    // is found the patchers are gone through a second time, and after that the result is null.
    void* view() const { // of the window
        void* found = nullptr;
        for (int i = 0; i < 2 && !found; ++i)
            jpatcher_each([&found](_jpatcher* each) {
                void* const first = jpatcher_get_firstobject(each);
                if (first && object_classname(first) == "rcviewer"_sym)
                    found = jpatcher_get_firstview(each);
            });
        return found;
    }

    // Handles the words listed above and returns false for others. A word that is known is
    // followed by time for its effects, so the next step sees them.
    bool act_otherwise(const std::string& verb, const std::string& rest) override {
        // The first blank parts a file's name from its text: "hit.txt loud" writes "loud" into
        // hit.txt. A name in a story therefore can't have a blank in it.
        const size_t blank = rest.find(' ');
        if (verb == "show") {
            object_method(device, "resolveconflicts"_sym);
        } else if (verb == "write") {
            write_old(rest.substr(0, blank), rest.substr(blank + 1));
        } else if (verb == "command") {
            atom result{};
            object_method_typed(window(), gensym(rest.c_str()), 0, nullptr, &result);
        } else if (verb == "command?") {
            say(object_commandenabled(window(), gensym(rest.c_str())) ? "can" : "can't");
        } else if (verb == "rect") {
            std::vector<atom> atoms = atoms_from_text(rest);
            object_attr_setvalueof(view(), "rect"_sym, (long)atoms.size(), atoms.data());
        } else if (verb == "shut") {
            object_method(view(), "close"_sym);
        } else {
            return false;
        }
        // Two rounds, since what the scheduler runs in the first may send messages that are
        // handled in the second.
        for (int turn = 0; turn < 2; ++turn) {
            handle_messages(30);
            for (int i = 0; i < 20; ++i)
                sched_dequeue();
        }
        return true;
    }

    // Leaves out lines with the path of the test's folder, which can differ from run to run.
    bool tells(const std::string& line) const override { // where, and when
        return line.find(folder.string()) == line.npos;
    }
    // Adds what the window can't show: the files on disk, the recent files, and whether the device
    // is still frozen, with the action and conflict of its entries.
    void add_state(flatrecord& all) const override {
        // The folder for discarded files has the date in its name. It is replaced by a fixed word
        // so that the record doesn't change from day to day.
        static const std::regex dates(R"(discarded_[-0-9_]+)");
        all["files"] = std::regex_replace(listing("files"), dates, "discarded_today");
        long count = 0;
        atom* names = nullptr;
        recent_getlist(&count, &names);
        // Just the file names, as the folders before them belong to this run.
        for (long i = 0; i < count; ++i)
            all["recent"] +=
                std::filesystem::path(atom_getsym(names + i)->name).filename().string() + " ";
        sysmem_freeptr(names);
        auto* const collective = (xpcoll*)patcher_collective(device);
        all["device"] = collective ? "frozen" : "in files";
        // Without a collective there is nothing to go through, and the record has no entries.
        for (const linklistelem* e = collective ? xpcoll_getentries(collective)->head : nullptr; e;
             e = e->next) {
            const auto* const entry = (xpcentry*)e->thing;
            all["entry:" + std::string(entry->name->name)] =
                "action " + std::to_string(xpcentry_mergeaction(entry)) +
                (xpcentry_isconflict(entry) ? " conflict" : "");
        }
    }

    _jpatcher* device = nullptr;
    // The upcalls as they were before SetUp filled them in.
    kernel_upcalls before;
};

} // namespace

TEST_F(ConflictStories, EndAsTheyDid) {
    // For the process in which it runs: only the fonts that the project installs.
    setenv("FONTCONFIG_FILE",
           (std::filesystem::current_path() / "tests/painted/fonts.conf").c_str(), 1);
    // Sizes, dates and wording are compared with a written record, so the stories are played where
    // the day is fixed and skipped elsewhere.
    if (runs_on_fixedday())
        tell("tests/packages/windows/conflicts.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
