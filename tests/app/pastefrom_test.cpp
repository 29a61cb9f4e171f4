/*
 * Checks the command that lists snippet files in a menu, and the message that puts one of them
 * into a patcher. The fixture replaces the upcall that names the package folders, so that the list
 * function finds the temporary folder whose id is in s_clippings; a test sets that id before it
 * runs the function. The function fills the items of a command. Their ids lead back to files
 * through pastefrom_getfile, and the view takes the same ids with its "pastefrom" message.
 */
#include "app/commands.h"
#include "app/pastefrom.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/fields.h"
#include "tests/support/folder.h"
#include "tests/view/support/view.h"
#include "ui/menus/enumeration.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/fileformat.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <set>
#include <utility>

// Read anew whenever the replaced upcall runs, so a change shows from the next call of the list
// function on. It stands outside the fixture because the upcall is a plain function pointer, whose
// lambda can't capture anything.
static t_pathid s_clippings;

class PasteFrom : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        jmenu_init();
        // Other names than "clippings" get an empty list, not null. The entries are folder ids
        // cast to pointers, hence KFLAG_DATA: the list must not handle them as objects.
        g_upcalls.packages_createsubpathlist = [](const char* name, long) {
            _linklist* const folders = linklist_new();
            linklist_flags(folders, KFLAG_DATA);
            if (!strcmp(name, "clippings"))
                linklist_append(folders, (void*)(intptr_t)s_clippings);
            return folders;
        };
    }
    void TearDown() override {
        g_upcalls.packages_createsubpathlist = before;
        ViewTest::TearDown();
    }

    // The files of a command's entries.
    static std::string files_of(const _jcommand* command) {
        // The set sorts the names and drops doubles, so the answer doesn't depend on the order in
        // the menu. A name that pastefrom_getfile leaves untouched shows as "none".
        std::set<std::string> names;
        for (const t_jmenuitem* const item : *command->items) {
            uint32_t type = 0;
            char name[FILE_NAME_SIZE] = "none";
            short folder = 0;
            if (item->kind == ITEM_COMMAND) {
                pastefrom_getfile(item->id, &type, name, &folder);
                names.insert(name);
            }
        }
        std::string all;
        for (const std::string& name : names)
            all += name + " ";
        return all;
    }

    // The folders go now, and that is no news for anybody.
    static void unwatch(const _jcommand* command) {
        // The list is emptied before the first watcher is freed, so that nothing set off by the
        // freeing can find a dead watcher in it.
        if (command->watchers)
            for (object* const watcher : std::exchange(*command->watchers, {}))
                object_free(watcher);
    }

private:
    // Initialised when the fixture is constructed, thus before SetUp puts the replacement there.
    // TearDown relies on it to give the real function back.
    const decltype(g_upcalls.packages_createsubpathlist) before =
        g_upcalls.packages_createsubpathlist;
};

TEST_F(PasteFrom, KeepsTheListsOfTwoCommandsApart) {
    for (const char* const name :
         {"x/sub/one.zubpat", "x/two.zubpat", "y/sub/three.zubpat", "y/four.zubpat"})
        write(name, "{}");
    const command& list = pastefrom_commands().front();
    ASSERT_STREQ(list.name, "listclippings_box");
    _jcommand* commands[2];
    t_jmenu* menus[2];
    for (int i = 0; i < 2; ++i) {
        symbol* const name = i ? "pastetest2"_sym : "pastetest1"_sym;
        commands[i] =
            jcommand_new(name, name, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0,
                         nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
        menus[i] = jmenu_new(name, name, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0,
                             0, nullptr);
        s_clippings = id("x");
        list.function(nullptr, menus[i], commands[i]);
    }
    EXPECT_EQ(files_of(commands[0]), "one.zubpat two.zubpat ");
    EXPECT_EQ(files_of(commands[1]), "one.zubpat two.zubpat ");

    // Each takes over the ids of the other's entries.
    for (const int i : {0, 1, 0}) {
        // Clearing the other command first releases its ids, and the list function then runs for
        // this one. With i = 0 it lists "y", whose names come sorted as four, three; with i = 1 it
        // lists "x" again.
        jmenu_clearcommands(menus[!i], commands[!i]);
        s_clippings = id(i ? "x" : "y");
        list.function(nullptr, menus[i], commands[i]);
        EXPECT_EQ(files_of(commands[i]),
                  i ? "one.zubpat two.zubpat " : "four.zubpat three.zubpat ");
    }
    for (t_jmenu* const menu : menus)
        jmenu_free(menu);
    for (const _jcommand* const command : commands)
        unwatch(command);
}

TEST_F(PasteFrom, PutsTheChosenSnippetIntoThePatcher) {
    write("x/pair.zubpat", R"({"patcher": {"boxes": [
        {"box": {"id": "obj-1", "zubclass": "viewbox", "patching_rect": [10, 10, 50, 20]}},
        {"box": {"id": "obj-2", "zubclass": "viewbox", "patching_rect": [10, 90, 50, 20]}}]}})");
    s_clippings = id("x");
    fileformat_init();
    symbol* const name = "pastetest3"_sym;
    _jcommand* const command =
        jcommand_new(name, name, "owner"_sym, nullptr, nullptr, nullptr, nullptr, nullptr, 0, 0,
                     nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    t_jmenu* const menu = jmenu_new("pastetest"_sym, name, nullptr, nullptr, nullptr, nullptr,
                                    nullptr, nullptr, 0, 0, 0, nullptr);
    pastefrom_commands().front().function(nullptr, menu, command);
    _jpatcher* const patcher = new_patcher();
    _patcherview* const view = show(patcher);
    atom chosen[2], done;
    atom_setsym(chosen, name);
    for (const t_jmenuitem* const item : *command->items)
        if (item->kind == ITEM_COMMAND)
            atom_setlong(chosen + 1, item->id);
    // Locked comes first, while the patcher is still empty: 0 boxes then show that the message was
    // refused. Unlocked, the same message brings both boxes of the file.
    for (const bool locked : {true, false}) {
        object_attr_setchar(view, "locked"_sym, locked);
        object_method_typed(view, "pastefrom"_sym, 2, chosen, &done);
        EXPECT_EQ(linklist_getsize(jpatcher_boxlist(patcher)), locked ? 0 : 2);
    }
    // A single undo has to remove both boxes, so the paste must be one step in the history.
    jpatchercontroller_undo(jpatcher_get_controller(patcher));
    EXPECT_EQ(linklist_getsize(jpatcher_boxlist(patcher)), 0);
    jmenu_free(menu);
    unwatch(command);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
