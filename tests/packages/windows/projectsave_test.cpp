// Who asks for the name of a copy: a project and a window of the test's own tell what they hear.
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/project.h"
#include "tests/support/counted.h"
#include "tests/support/folder.h"
#include "tests/ui/support/interface.h"
#include "zub/menu.h"
#include "zub/registry.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

// The window and the project are both this one type, since each only has to carry a name and
// answer the few messages registered below.
struct listed {
    object header;
    symbol* name;
};

// Both objects write here, in the order they are called, and a test empties it with std::exchange
// between its steps.
std::string s_told;
// What every listed answers as its default path. At 0 it says that it has no folder.
t_pathid s_folder;
bool s_copies;

// The static lambda registers the class on the first call and later calls reuse it, so this works
// for any number of objects in one process.
listed* new_listed(const std::string& name) {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("listedproject", nullptr, nullptr, sizeof(listed), nullptr, 0);
        class_addrow(made, {.name = "name", .type = "symbol", .offset = offsetof(listed, name)});
        class_addmessages(
            made,
            {{"getdefaultpath", (method) + [](listed*) { return (long)s_folder; }},
             {"clone", (method) + [](listed*, const char* name, long folder) -> void* {
                  // Records whether the folder passed in is the one that getdefaultpath gave, as
                  // in "copies to tune there, ".
                  s_told += std::string("copies to ") + name +
                            (folder == s_folder ? " there, " : " elsewhere, ");
                  // Hands over a counted object, so that a test can see by counted::alive whether
                  // the caller let go of it. Null stands for a copy that failed.
                  return s_copies ? counted::make() : nullptr;
              }},
             {"commandupdate", (method) + [](listed*) { s_told += "looks at its commands, "; }}});
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const x = (listed*)object_alloc(c);
    x->name = gensym(name.c_str());
    return x;
}

class ProjectSaving : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        read_interface();
        // SetUp runs for each test, but a registered class outlasts the test, hence the lookup
        // first.
        if (!class_findbyname("nobox"_sym, "projectsave"_sym))
            projectsave_initclass();
        s_folder = id("projects");
        s_copies = true;
        s_told.clear();
        owner = new_listed("window");
        project = new_listed("song");
    }
    void TearDown() override {
        // A test may have freed one of these already and left null in its place through
        // std::exchange.
        for (listed* const each : {owner, project})
            if (each)
                object_free(each);
        FolderTest::TearDown();
    }

    void* ask() const {
        return object_new("nobox"_sym, "projectsave"_sym, owner, nullptr, "dupeproject"_sym,
                          project);
    }
    static std::string proposed(void* x) {
        const char* text = nullptr;
        object_method(x, "gettext"_sym, &text);
        return text ? text : "(none)";
    }
    static std::string says(void* x, const char* message) {
        return (const char*)object_method(x, gensym(message));
    }

    listed *owner = nullptr, *project = nullptr;
};

} // namespace

TEST_F(ProjectSaving, ProposesANameThatIsFree) {
    // The base is 199 bytes and the accent takes two in UTF-8, to probe a limit of 200 bytes
    // before " Copy". With "b" it is 200 and stays whole, with "bc" it is 201 and loses the c.
    // With the accent it is 201 too, but a cut at 200 would split the letter, so 199 remain.
    const std::string a(199, 'a'), accent = "\u00e9";
    const std::pair<std::string, std::string> cases[] = {
        {"song", "song Copy 2"},
        {"tune", "tune Copy"},
        {"", " Copy"},
        {a + "b", a + "b Copy"},
        {a + "bc", a + "b Copy"},
        {a + accent, a + " Copy"}, // a letter is never cut in two
        {a.substr(1) + accent + "c", a.substr(1) + accent + " Copy"},
    };
    // This makes a folder named "song Copy" and the next line a plain file named "song Copy 1".
    // Both count as taken, so "song Copy 2" is the first free name.
    write("projects/song Copy/taken", "");
    write("projects/song Copy 1", "");
    void* const x = ask();
    ASSERT_TRUE(x);
    for (const auto& [name, expected] : cases) {
        // The window was made before this name was set, so the proposal has to be worked out at
        // each gettext and not once at creation.
        project->name = gensym(name.c_str());
        EXPECT_EQ(proposed(x), expected);
    }
    s_folder = 0; // there is none for projects
    project->name = "song"_sym;
    EXPECT_EQ(proposed(x), "song Copy");
    symbol* command = nullptr;
    long count = 0;
    object_method(x, "getcmd"_sym, &command);
    object_method(x, "getcount"_sym, &count);
    EXPECT_EQ(command, "dupeproject"_sym);
    EXPECT_EQ(count, 1);
    object_free(x);
}

TEST_F(ProjectSaving, TellsWhatBecameOfIt) {
    const long alive = counted::alive;
    void* x = ask();
    EXPECT_EQ(says(x, "savebynamedescriptionstring"), "Duplicate Project");
    EXPECT_EQ(says(x, "savebynamesuccessstring"), "Project not duplicated");
    // Null means that the copy was made. Any other result means that it failed, as in the round
    // with s_copies off.
    EXPECT_EQ(object_method(x, "savebynamereturnkey"_sym, "tune"), nullptr);
    EXPECT_EQ(says(x, "savebynamesuccessstring"), "Project Duplicated!");
    EXPECT_EQ(counted::alive, alive); // the copy is on disk, and stays closed
    s_copies = false;
    EXPECT_NE(object_method(x, "savebynamereturnkey"_sym, "b"), nullptr);
    EXPECT_EQ(says(x, "savebynamesuccessstring"), "Project not duplicated");
    EXPECT_EQ(std::exchange(s_told, {}), "copies to tune there, copies to b there, ");
    s_folder = 0;
    // With no folder the project must not be asked for a copy at all, which the empty record below
    // confirms.
    EXPECT_NE(object_method(x, "savebynamereturnkey"_sym, "c"), nullptr);
    object_method(x, "savebynamefocuslost"_sym);
    object_method(x, "editclicked"_sym);
    EXPECT_EQ(s_told, "");

    // Ticks the command by hand first, so that the 0 read after cleanup can only come from
    // cleanup.
    jmenu_command_setstate("dupeproject"_sym, 1);
    object_method(x, "cleanup"_sym);
    long ticked = -1;
    jmenu_command_getstate("dupeproject"_sym, &ticked);
    EXPECT_EQ(ticked, 0);
    EXPECT_EQ(std::exchange(s_told, {}), "looks at its commands, ");

    // Either may go while the name is typed.
    s_folder = id("projects");
    x = ask();
    // The window must notice that its project is gone: the name falls back to an empty one and
    // saving fails instead of reaching a freed object.
    object_free(std::exchange(project, nullptr));
    EXPECT_EQ(proposed(x), " Copy");
    EXPECT_NE(object_method(x, "savebynamereturnkey"_sym, "d"), nullptr);
    object_free(std::exchange(owner, nullptr));
    object_method(x, "cleanup"_sym);
    EXPECT_EQ(s_told, "");
}

// The same key press may ask twice.
TEST_F(ProjectSaving, WaitsASecondBeforeItAsksAgain) {
    void* x = ask();
    // Pretends that the last window went away this many milliseconds ago. At 300 a new one is
    // refused, at 1001 it is given. The time is sent to x but decides about the next object, so it
    // is shared between them.
    const auto left = [&](long milliseconds) {
        object_method(x, "disappeartime"_sym, (long)systime_ms() - milliseconds);
    };
    left(300);
    EXPECT_FALSE(ask());
    left(1001);
    void* const again = ask();
    EXPECT_TRUE(again);
    if (again)
        object_free(again);
    object_method(x, "disappeartime"_sym, 0L);
    object_free(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
