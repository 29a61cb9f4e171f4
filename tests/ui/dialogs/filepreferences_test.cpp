// The File Preferences window, for the search path and for an owner of folders.
#include "files/searchpath/pathslots.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "platform/launch.h"
#include "tests/support/fakeopener.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/tables/support/described.h"
#include "tests/ui/tables/support/table.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/dialogs/fpviewer.h"
#include "ui/editors/JedCodeEditorComponent.h"
#include "ui/userinterface.h"
#include "ui/windows/jwind.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/textpreferences.h"
#include "zub/typedmess.h"

#include <cstring>
#include <fstream>
#include <iterator>
#include <map>

namespace {

// Folders that an owner keeps, the first of which nobody may change.
struct folderowner {
    // The object header comes first, so that a pointer to this struct can be passed wherever an
    // object is wanted.
    object ob;
    // Borrowed from the test, which reads the same vector afterwards to see what the window did.
    // Slots count from 1, so slot n is names[n - 1].
    std::vector<std::string>* names;
    // Keyed by slot, not by index. It may stay null in a test that is not about flags: getflags
    // then answers 0, but setflags needs a map.
    std::map<long, long>* flags;
};

// Depends on the slot alone, so whatever stands first is protected, whatever its name.
long isreadonly(folderowner*, long slot) {
    return slot == 1;
}
// The number of folders is also the highest slot, because the slots have no gaps.
long getprefsize(folderowner* x) {
    return (long)x->names->size();
}
// The slot has to be from 1 to the size: slot 0 would turn into a huge index once it is cast.
void getname(folderowner* x, long slot, symbol** name) {
    *name = gensym((*x->names)[(size_t)slot - 1].c_str());
}
void setname(folderowner* x, long slot, symbol* name) {
    (*x->names)[(size_t)slot - 1] = name->name;
}
void getpath(folderowner* x, long slot, symbol** path) {
    const std::string& name = (*x->names)[(size_t)slot - 1];
    *path = gensym(name == "new" ? "<none>" : ("/sounds/" + name).c_str());
}
// Reading can add to the map: operator[] enters a 0 for a slot that has no flags yet, and a
// listing of the map then shows that entry as well.
void getflags(folderowner* x, long slot, long* flags) {
    *flags = x->flags ? (*x->flags)[slot] : 0;
}
void setflags(folderowner* x, long slot, long flags) {
    (*x->flags)[slot] = flags;
}
// The name and path that are passed are ignored. With three names, slot 4 appends one "new"; a
// slot below the present size would cut off the names after it instead.
void addslot(folderowner* x, long slot, symbol*, long, symbol*, long) {
    x->names->resize((size_t)slot, "new");
}
// The slots after the removed one move down by one. The flags do not move with them.
void removeslot(folderowner* x, long slot) {
    x->names->erase(x->names->begin() + slot - 1);
}

// The class is made and registered on the first call, and later calls reuse it. The owner keeps a
// pointer to the vector, so the vector has to outlive it.
folderowner* new_owner(std::vector<std::string>* names) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("folderowner", nullptr, nullptr, sizeof(folderowner), nullptr, 0);
        // The casts hide the signatures from the compiler. Each function has to take just the
        // arguments that are sent with its message.
        const messagerow messages[] = {
            {"pathslot_isreadonly", (method)isreadonly},
            {"pathslot_getprefsize", (method)getprefsize},
            {"pathslot_getname", (method)getname},
            {"pathslot_setname", (method)setname},
            {"pathslot_getpath", (method)getpath},
            {"pathslot_getflags", (method)getflags},
            {"pathslot_setflags", (method)setflags},
            {"pathslot_addslot", (method)addslot},
            {"pathslot_removeslot", (method)removeslot},
        };
        class_addmessages(made, messages);
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (folderowner*)object_alloc(c);
    x->names = names;
    return x;
}

class FilePreferences : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        jwind_initclass();
        // Classes stay registered from one test to the next within a process, so these two are set
        // up only if nobody has done so before.
        if (!class_findbyname("nobox"_sym, "filepreferences"_sym))
            filepreferences_initclass();
        if (!class_findbyname("nobox"_sym, "workspace"_sym))
            workspace_initclass();
    }

    // The table in the window of an object.
    static fpviewer* viewer_of(void* preferences) {
        // The tables are gathered first, from each window on the desktop down through its
        // children. Their clients are then taken to be viewers without a check, so no other kind
        // of table may be open meanwhile.
        const auto windows = [] {
            std::vector<DataViewComponent*> found;
            for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
                collect(juce::Desktop::getInstance().getComponent(i), found);
            return found;
        }();
        for (DataViewComponent* const each : windows) {
            auto* const viewer = (fpviewer*)jdataview_getclient(each->getModel());
            // The argument is compared and not dereferenced, so a test may also ask with the
            // address of an object that it has freed, to see that the window has gone.
            if (viewer->owner == preferences)
                return viewer;
        }
        return nullptr;
    }

    // Gives the row that stands topmost in the first section. Rows are identified by their slot
    // numbers cast to pointers, so the result can be compared with a slot.
    static long first_row(fpviewer* viewer) {
        return (long)jdataview_id2row(viewer->table, jdataview_getnthsection(viewer->table, 0), 0);
    }

    // Runs the command only if it is enabled, as a menu would, and returns whether it was. A false
    // result therefore also means that nothing was changed.
    static bool run(void* preferences, const char* command) {
        atom result;
        const bool enabled = object_commandenabled(preferences, gensym(command));
        if (enabled)
            object_handlecommand(preferences, gensym(command), 0, nullptr, &result);
        return enabled;
    }

private:
    // Walks depth first and adds a component before its children, so a table is found however deep
    // it lies in its window.
    static void collect(juce::Component* component, std::vector<DataViewComponent*>& found) {
        if (auto* const table = dynamic_cast<DataViewComponent*>(component))
            found.push_back(table);
        for (juce::Component* const child : component->getChildren())
            collect(child, found);
    }
};

} // namespace

TEST_F(FilePreferences, RemoveTheSelectedFoldersOfAnOwner) {
    if (!runs_on_display())
        return;
    std::vector<std::string> names{"own", "a", "b", "c", "d"};
    folderowner* const owner = new_owner(&names);
    void* const x = object_new("nobox"_sym, "filepreferences"_sym, owner);
    filepreferences_doshow(x);
    handle_messages();
    fpviewer* const viewer = viewer_of(x);
    ASSERT_NE(viewer, nullptr);
    EXPECT_EQ(jdataview_getnumrows(viewer->table), 5);
    EXPECT_FALSE(run(x, "removepath")); // nothing is selected

    DataViewComponent* const table = jdataview_firstview(viewer->table);
    // Places count from 0, so places 1 and 2 are slots 2 and 3, "a" and "b".
    table->getListBox()->selectRangeOfRows(1, 2); // they are numbered by place
    ASSERT_EQ(jdataview_selectedrowcount(viewer->table), 2);
    EXPECT_TRUE(run(x, "removepath"));
    // The order of removal matters, as slots move up. Removing slot 2 and then slot 3 by their old
    // numbers would take "a" and "c" and leave "b".
    EXPECT_EQ(names, (std::vector<std::string>{"own", "c", "d"}));
    EXPECT_EQ(jdataview_getnumrows(viewer->table), 3);

    jdataview_selectcell(viewer->table, "name"_sym, (void*)1);
    EXPECT_FALSE(run(x, "removepath")) << "the first folder stays";
    // Adding does not depend on the selection, which is still on the read-only slot. The new
    // folder becomes slot 4.
    EXPECT_TRUE(run(x, "addpath"));
    EXPECT_EQ(names.size(), 4u);
    EXPECT_EQ(jdataview_getnumrows(viewer->table), 4);

    atom text;
    // One atom carries the whole name, so the space must not split it. Slot 4 takes the name; slot
    // 1 is read-only and has to stay "own".
    atom_setsym(&text, "two words"_sym);
    jdataview_setcellvalue(viewer->table, "name"_sym, (void*)4, 1, &text);
    jdataview_setcellvalue(viewer->table, "name"_sym, (void*)1, 1, &text);
    EXPECT_EQ(names, (std::vector<std::string>{"own", "c", "d", "two words"}));

    // The user's order stays when something is edited.
    jdataview_sortcolumn(viewer->table, "slot"_sym, 0);
    handle_messages();
    // Sorted downwards by slot, four folders put slot 4 on top. Renaming it must not bring back
    // the first order.
    EXPECT_EQ(first_row(viewer), 4);
    atom_setsym(&text, "e"_sym);
    jdataview_setcellvalue(viewer->table, "name"_sym, (void*)4, 1, &text);
    EXPECT_EQ(first_row(viewer), 4);
    EXPECT_TRUE(run(x, "addpath"));
    handle_messages();
    // The added slot 5 goes on top, so the order also holds for rows that come later.
    EXPECT_EQ(first_row(viewer), 5);
    object_free(x); // with its window
    handle_messages();
    EXPECT_EQ(viewer_of(x), nullptr);
    // The owner goes after the window, which asks it for its folders while it is open.
    object_free(owner);
}

TEST_F(FilePreferences, ShowWhatAnOwnerSaysOfItsFolders) {
    if (!runs_on_display())
        return;
    std::vector<std::string> names{"own", "a", "b", "new"};
    // Slots 1 to 3 have the one bit, the other bit and both of them. Slot 4, the one called "new",
    // has no entry.
    std::map<long, long> flags{{1, 1}, {2, 0x100}, {3, 0x101}};
    folderowner* const owner = new_owner(&names);
    owner->flags = &flags;
    // Collects what both rounds show, to be compared with the stored text in one go at the end.
    std::string all;
    for (const bool embedded : {false, true}) {
        void* const x = object_new("nobox"_sym, "filepreferences"_sym, owner);
        // Set before the window is shown, so that the table is built with the attribute in place.
        object_attr_setchar(x, "showincludeincollective"_sym, embedded);
        filepreferences_doshow(x);
        handle_messages();
        fpviewer* const viewer = viewer_of(x);
        ASSERT_NE(viewer, nullptr);
        all += described(viewer->table);
        // Calls the viewer's method for a row directly and then writes down the flags of every
        // slot in the map, so that a change to the wrong slot shows too. A line starts like
        // "recursive_setvalue 2 1:" and goes on with decimal flags, 0x100 as 256.
        const auto set = [&](const char* message, long row, long value) {
            atom a;
            atom_setlong(&a, value);
            object_method(viewer, gensym(message), nullptr, row, 1L, &a);
            all += message + (" " + std::to_string(row)) + " " + std::to_string(value) + ":";
            for (const auto& [slot, each] : flags)
                all += " " + std::to_string(each);
            all += "\n";
        };
        // Both ticks are set before both are cleared, so each call meets the flags that the one
        // before it left. The order of these loops is part of the stored text.
        for (const long row : {1, 2, 3})
            for (const long on : {1, 0}) {
                set("recursive_setvalue", row, on);
                set("includeincollective_setvalue", row, on);
            }
        // The second round has to start from the same flags as the first. This also drops entries
        // that were added by reading.
        flags = {{1, 1}, {2, 0x100}, {3, 0x101}};
        for (const char* const each : {"addpath", "removepath", "listpaths", "revealinfinder"})
            all += each + std::string(object_commandenabled(x, gensym(each)) ? " can be chosen\n"
                                                                             : " is disabled\n");
        // The first window has to be gone before the next round opens its own for the same owner.
        object_free(x);
        handle_messages();
    }
    expect_stored("tests/ui/dialogs/filepreferences.txt", all);
    object_free(owner);
}

TEST_F(FilePreferences, OfferTheSameTicksWhereverTheirRowsStand) {
    if (!runs_on_display())
        return;
    std::vector<std::string> names{"own", "a", "b"};
    std::map<long, long> flags{{1, 1}, {2, 0x101}, {3, 1}};
    folderowner* const owner = new_owner(&names);
    owner->flags = &flags;
    void* const x = object_new("nobox"_sym, "filepreferences"_sym, owner);
    object_attr_setchar(x, "showincludeincollective"_sym, 1);
    filepreferences_doshow(x);
    handle_messages();
    fpviewer* const viewer = viewer_of(x);
    ASSERT_NE(viewer, nullptr);
    // Asks the cells themselves whether they are enabled. The rows are named by slot and not by
    // place, so the text has to be the same in whatever order they stand.
    const auto offered = [viewer] {
        std::string all;
        for (const long row : {1, 2, 3})
            for (const char* const column : {"recursive", "includeincollective"})
                if (cell_of(*jdataview_firstview(viewer->table), column, row)->isEnabled())
                    all += column + (" " + std::to_string(row)) + "\n";
        return all;
    };
    // Slot 1 is read-only and offers nothing. Slots 2 and 3 differ by 0x100 alone, and the one
    // that has it does not offer "recursive".
    const std::string expected = "includeincollective 2\nrecursive 3\nincludeincollective 3\n";
    EXPECT_EQ(offered(), expected);
    jdataview_sortcolumn(viewer->table, "slot"_sym, 0);
    handle_messages();
    EXPECT_EQ(offered(), expected);

    atom on;
    atom_setlong(&on, 1);
    jdataview_setcellvalue(viewer->table, "includeincollective"_sym, (void*)3, 1, &on);
    // What the edit has queued has to run before the cells are asked again.
    sched_dequeue();
    handle_messages();
    // Slot 3 now offers the same as slot 2, which had both bits from the start.
    EXPECT_EQ(offered(), "includeincollective 2\nincludeincollective 3\n");
    object_free(x);
    object_free(owner);
}

TEST_F(FilePreferences, ChangeWhichFoldersAreSearched) {
    if (!runs_on_display())
        return;
    const TestFolder files;
    // The id is not needed here. This inner folder later tells a slot that is searched with its
    // subfolders from one that is not.
    files.id("sounds/more");
    // Looks for the path together with its line end, so ".../sounds" is not found in a line that
    // reads ".../sounds/more". The list belongs to the caller and is freed after the search.
    const auto searched = [&files](const char* name) {
        char pathname[PATH_NAME_SIZE];
        path_topathname(files.id(name), nullptr, pathname);
        const sysmem_handle list = pathslot_listpaths(nullptr);
        const bool found = strstr(*list, (std::string(pathname) + "\n").c_str()) != nullptr;
        sysmem_freehandle(list);
        return found;
    };
    char pathname[PATH_NAME_SIZE];
    ASSERT_EQ(path_topathname(files.id("sounds"), nullptr, pathname), 0);
    path_initprefs(); // from now on changes are kept
    char settings[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    ASSERT_EQ(preferences_path(nullptr, 1, &folder), 0);
    path_toabsolutesystempath(folder, nullptr, settings);
    const std::string keptfile = std::string(settings) + "/zubsearchpaths.txt";
    // Reads the file anew at each call. A missing file gives an empty text and so false. The path
    // also matches as the beginning of a longer one, so false means that ".../sounds/more" is not
    // in the file either.
    const auto kept = [&] {
        std::ifstream file(keptfile);
        const std::string text(std::istreambuf_iterator<char>(file), {});
        return text.find(pathname) != text.npos;
    };

    // Without an owner the window is about the search path itself, which the pathslot functions
    // reach with a null owner too.
    void* const x = object_new("nobox"_sym, "filepreferences"_sym, nullptr);
    filepreferences_doshow(x);
    handle_messages();
    fpviewer* const viewer = viewer_of(x);
    ASSERT_NE(viewer, nullptr);
    EXPECT_TRUE(run(x, "addpath"));
    // The slot that was just added is the last one, so the size is its number and serves as its
    // row.
    void* const row = (void*)pathslot_getprefsize(nullptr);
    // A read-only slot would ignore the edits below.
    ASSERT_FALSE(pathslot_isreadonly(nullptr, (long)row));
    EXPECT_FALSE(searched("sounds"));

    atom value;
    atom_setsym(&value, gensym(pathname));
    jdataview_setcellvalue(viewer->table, "path"_sym, row, 1, &value);
    EXPECT_STREQ(pathslot_getpath(nullptr, (long)row)->name, pathname);
    EXPECT_TRUE(searched("sounds"));
    EXPECT_TRUE(searched("sounds/more"));
    EXPECT_TRUE(kept()) << "a crash would lose it";
    EXPECT_TRUE(run(x, "listpaths"));
    juce::TopLevelWindow* const listed = window_named("Path List");
    ASSERT_NE(listed, nullptr);
    auto* const editor = find_within<juce::CodeEditorComponent>(*listed);
    ASSERT_NE(editor, nullptr);
    EXPECT_TRUE(editor->getDocument().getAllContent().contains(pathname));
    listed->userTriedToCloseWindow();
    handle_messages();
    jdataview_selectcell(viewer->table, "name"_sym, row);
    // The script stands in for the system's opener. It cuts "/bin/..." off its own path and writes
    // its first argument to "opened" in the folder that is left. It adds no line end, so the text
    // can be compared as it is.
    const FakeOpener opener(files, "#!/bin/sh\nprintf %s \"$1\" > \"${0%/bin/*}/opened\"\n");
    EXPECT_TRUE(run(x, "revealinfinder"));
    // The script runs as a process of its own, so its file may come a little later.
    EXPECT_TRUE(wait_until([&] {
        return files.read("opened") == (files.folder / "sounds").string();
    })) << files.read("opened");
    // Without its subfolders the slot still gives "sounds" itself, but no longer "more".
    atom_setlong(&value, 0);
    jdataview_setcellvalue(viewer->table, "recursive"_sym, row, 1, &value);
    EXPECT_TRUE(searched("sounds"));
    EXPECT_FALSE(searched("sounds/more"));

    // Another slot has one of its folders, too, and keeps it.
    atom_setlong(&value, 1);
    jdataview_setcellvalue(viewer->table, "recursive"_sym, row, 1, &value);
    EXPECT_TRUE(run(x, "addpath"));
    void* const inside = (void*)pathslot_getprefsize(nullptr);
    atom_setsym(&value, gensym((std::string(pathname) + "/more").c_str()));
    jdataview_setcellvalue(viewer->table, "path"_sym, inside, 1, &value);
    jdataview_selectcell(viewer->table, "name"_sym, row);
    EXPECT_TRUE(run(x, "removepath"));
    // "sounds/more" came from both slots. Removing the outer one must take away just what no other
    // slot gives.
    EXPECT_FALSE(searched("sounds"));
    EXPECT_TRUE(searched("sounds/more"));
    jdataview_selectcell(viewer->table, "name"_sym, inside);
    EXPECT_TRUE(run(x, "removepath"));
    EXPECT_FALSE(searched("sounds/more"));
    EXPECT_FALSE(kept());
    // The file lies in the settings folder and not in the test's own, so it is removed here.
    std::filesystem::remove(keptfile);
    object_free(x);
}

TEST_F(FilePreferences, HaveOneWindowForTheSearchPath) {
    if (!runs_on_display())
        return;
    // The second call has to find the window of the first instead of opening another.
    for (int i = 0; i < 2; ++i)
        filepreferences_showsearchpath();
    handle_messages();
    EXPECT_EQ(jwind_getcount(), 1);
    fpviewer* viewer = nullptr;
    ASSERT_NE(window_named("File Preferences"), nullptr);
    if (auto* const table = find_within<DataViewComponent>(*window_named("File Preferences")))
        viewer = (fpviewer*)jdataview_getclient(table->getModel());
    ASSERT_NE(viewer, nullptr);
    // Three different colours, so that two attributes that were mixed up would show.
    const _jrgba colors[] = {{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}};
    const char* const names[] = {"brgba", "frgba", "frgba2"};
    for (int i = 0; i < 3; ++i)
        object_attr_setjrgba(viewer, gensym(names[i]), &colors[i]);
    _jrgba shown[3] = {};
    // The 1 asks for the background of a row and the 0 for its text, as the order of the names
    // above expects.
    jdataview_getrowcolor(viewer->table, nullptr, 1, &shown[0]);
    jdataview_getrowcolor(viewer->table, nullptr, 0, &shown[1]);
    jdataview_getheadertextcolor(viewer->table, &shown[2]);
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(jrgba_compare(&shown[i], &colors[i])) << names[i];
        // The attribute has to read back as well, not only reach the table.
        _jrgba kept{};
        object_attr_getjrgba(viewer, gensym(names[i]), &kept);
        EXPECT_TRUE(jrgba_compare(&kept, &colors[i])) << names[i];
    }
    window_named("File Preferences")->userTriedToCloseWindow();
    handle_messages();
    // Closing by the user must make the program forget the window, or this call would show nothing
    // new.
    filepreferences_showsearchpath();
    EXPECT_EQ(jwind_getcount(), 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
