// What is saved by its name alone: sets of object defaults, and templates.
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/defaults/skins.h"
#include "patcher/defaults/templates.h"
#include "patcher/windowcalls.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/quit.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstring>
#include <string>
#include <utility>

namespace {

// One line for each question asked or menu refreshed, in the order it happened, so that a test can
// compare the whole course of a save with one string.
std::string s_said;
const char* s_typed; // null: cancelled
long s_answer;

// Puts recording lambdas in place of the text dialog, the menu refresh and the two-button
// question, so that a test answers them through s_typed and s_answer. The lambdas are stored as
// plain function pointers and can't capture anything, which is why the answers and the record are
// statics and not members.
class Replacing : public CordTest, public TestFolder {
protected:
    void SetUp() override {
        CordTest::SetUp();
        g_windows.jdialog_showtext = [](const char* question, const char* text, long,
                                        const char** typed) -> long {
            s_said += std::string(question) + " [" + text + "]\n";
            // Null returns before strlen could read it and leaves the caller's pointer as it was.
            // Otherwise the caller gets a copy of its own, with one byte more than strlen counts
            // for the closing zero.
            if (!s_typed)
                return 0;
            *typed = strcpy((char*)sysmem_newptr((long)strlen(s_typed) + 1), s_typed);
            return 1;
        };
        g_windows.jmenu_command_invalidate = [](symbol* command, t_jmenu*, void*) {
            s_said += "menu " + std::string(command->name) + "\n";
        };
        g_desktop.advise = [](void*, const char* question, const char*, const char* first,
                              const char* second, const char*, long, long, long) -> long {
            s_said += std::string(question) + " [" + first + "] [" + second + "]\n";
            return s_answer;
        };
    }
    void TearDown() override {
        // Put back before the base class cleans up, so that nothing done there ends up in s_said.
        g_windows = windows;
        CordTest::TearDown();
    }

    const KeptDesktop desktop;
    // Copied while the fixture is constructed, which is before SetUp changes g_windows.
    const window_calls windows = g_windows;
};

} // namespace

TEST_F(Replacing, ASetOfDefaultsNeedsAYes) {
    void* const defaults = defaults_getinstance();
    const atom three = long_atom(3);
    // The value given for attribute "size" of class "torch" is then read and set on the defaults
    // object as "torch_size".
    defaults_class_addattr(defaults, "torch"_sym,
                           defaults_define("torch"_sym, "size"_sym, nullptr, nullptr, nullptr, 0,
                                           nullptr, (atom*)&three));
    const t_pathid folder = id("default-settings");
    path_build(&s_pathlist_search, folder, 1);
    // Neither this file, which has nothing before its ending, nor the folder below, whose name has
    // the right ending, may be listed as a set: defaults_skins has to give "dawn light" alone.
    write("default-settings/.zubdefaults", "{}");
    write("default-settings/inner.zubdefaults/notes.txt", "a folder");
    const auto send = [defaults](const char* message, const char* name) {
        atom argument = symbol_atom(name), answer;
        object_method_typed(defaults, gensym(message), 1, &argument, &answer);
    };
    const std::string dialog = "Settings Filename [untitled]\n",
                      question = "\"dawn light\" is there already. Replace it? [Cancel] [Replace]\n",
                      menu = "menu loadskin\n";
    // The rounds build on each other's file. Round one saves 10 without a question, as nothing is
    // there yet. Round two has 11 but is cancelled, so 10 is kept. Round three replaces it with
    // 12. The last two, with 13 and 14, end at the dialog: no question, no menu refresh, and 12
    // stays.
    const struct {
        const char* typed;
        long answer, kept;
        std::string said;
    } cases[] = {
        {"dawn light", ADVISE_FIRST, 10, dialog + menu},
        {"dawn light", ADVISE_FIRST, 10, dialog + question},
        {"dawn light", ADVISE_SECOND, 12, dialog + question + menu},
        {nullptr, ADVISE_SECOND, 12, dialog},
        {"", ADVISE_SECOND, 12, dialog},
    };
    long size = 10;
    for (const auto& c : cases) {
        SCOPED_TRACE(size);
        s_typed = c.typed;
        s_answer = c.answer;
        s_said.clear();
        object_attr_setlong(defaults, "torch_size"_sym, size);
        send("saveskin", "");
        EXPECT_EQ(s_said, c.said);
        EXPECT_EQ(defaults_skins(), std::vector<std::string>{"dawn light"});
        // A value that no round saves. Without it, a loadskin that did nothing would go unnoticed
        // after a successful save, since the size would still be the one just set.
        object_attr_setlong(defaults, "torch_size"_sym, 5);
        send("loadskin", "dawn light");
        EXPECT_EQ(object_attr_getlong(defaults, "torch_size"_sym), c.kept);
        ++size;
    }
    // The search path is shared by the whole program, so the folder has to be taken out again.
    path_removepath(folder);
}

TEST_F(Replacing, ASetOfDefaultsCanHaveAnyName) {
    const t_pathid folder = id("default-settings");
    path_build(&s_pathlist_search, folder, 1);
    s_typed = "day / night";
    atom answer;
    object_method_typed(defaults_getinstance(), "saveskin"_sym, 0, nullptr, &answer);
    // The slash can't be part of a file name. It is saved as a hyphen, and the set is listed under
    // that changed name.
    EXPECT_EQ(defaults_skins(), std::vector<std::string>{"day - night"});
    EXPECT_EQ(posted(), "");
    path_removepath(folder);
}

TEST_F(Replacing, ATemplateNeedsAYes) {
    symbol* const name = "Replaced / twice"_sym;
    s_said.clear();
    // With Cancel as the prepared answer, a yes from templates_mayreplace proves that it didn't
    // ask at all.
    s_answer = ADVISE_FIRST;
    EXPECT_TRUE(templates_mayreplace(name));
    EXPECT_EQ(s_said, "");
    templates_savepatcher(new_patcher(), name, 0);
    EXPECT_EQ(std::exchange(s_said, ""), "menu template\n");
    EXPECT_FALSE(templates_mayreplace(name));
    // The question shows the name as it was given, slash included, though the file found on disk
    // is "Replaced - twice.zubpat".
    EXPECT_EQ(std::exchange(s_said, ""),
              "\"Replaced / twice\" is there already. Replace it? [Cancel] [Replace]\n");
    s_answer = ADVISE_SECOND;
    EXPECT_TRUE(templates_mayreplace(name));
    // Templates are saved in the library and not in the test's folder. If this one stayed, the
    // first check of the next run would find it and ask.
    path_deletefile("Replaced - twice.zubpat", templates_getlibrarypath());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
