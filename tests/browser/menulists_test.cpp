// The menus of examples and of patchers that set something up, and what their entries open.
#include "browser/menulists.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenu.h"
#include "zub/attr.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/path.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>

namespace fs = std::filesystem;

namespace {

// Builds two menus from a small interface, fills them from files in a folder made for the test,
// and compares what they list and open with stored text. The fixture points the program's support
// and default paths at that folder and puts the old ones back afterwards. A listing yields both
// text and the ids of its entries; the ids are then passed to the functions that open entries, and
// opened() reports and closes the patchers that result. Since opened() reports whatever is open,
// it has to follow each step that is to be told apart.
class MenuLists : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        jmenu_init();
        _dictionary* const interface = parse(R"({"commands": [
            {"message": "example", "label": "Examples", "enummsg": "list", "flags": 8},
            {"message": "editor", "label": "Setup Patchers", "enummsg": "list"}],
            "menus": [{"id": "lists", "label": "Lists", "commands": ["example"]},
                      {"id": "others", "label": "Others", "commands": ["editor"]}]})");
        jmenu_interface_fromdictionary(interface);
        object_free(interface);
        support = path_getsupportpath();
        path_setsupportpath(id("support"));
        // Asked after the support path is changed, so the answer belongs to the test's paths. If
        // there is such a folder, the examples are put there; otherwise they go into Examples in
        // the test's own folder.
        t_pathid examples = path_examplesfolder();
        if (examples) {
            char path[PATH_NAME_SIZE] = "";
            path_toabsolutesystempath(examples, "", path);
            place = path;
        } else {
            place = folder / "Examples"; // beside what the program reads
        }
        // Kept so that TearDown can put it back; otherwise later tests would go on looking in this
        // test's folder.
        before = path_getdefault();
        path_setdefault(id(), 0);
    }
    void TearDown() override {
        path_setdefault(before, 0);
        path_setsupportpath(support);
        ViewTest::TearDown();
    }
    // Makes the folders first, because a stream does not create them. The content is the same
    // patcher whatever the file is called, so notes.txt and picture.png differ from the others by
    // name alone.
    void put(const fs::path& file) const {
        fs::create_directories(file.parent_path());
        std::ofstream(file) << R"({"patcher": {"fileversion": 1, "rect": [0, 0, 200, 100],
            "boxes": []}})";
    }
    // Goes down into submenus, two spaces further in at each level, and adds the ids by name to
    // what the map already holds. If a name comes twice, the later id wins.
    static std::string list(const t_jmenu* menu, const _jcommand* command,
                            std::map<std::string, long>& ids, const std::string& indent = "  ") {
        std::string all;
        for (const t_jmenuitem* const item : *menu->items) {
            // Drops entries of other commands that share the menu. Entries of other kinds go on to
            // the next check.
            if (item->command != command && item->kind == ITEM_COMMAND)
                continue;
            const std::string name =
                item->submenu ? item->submenu->label->name : jmenuitem_text((t_jmenuitem*)item);
            // A submenu counts if its entry is a holder or its menu is a folder; without a
            // submenu, just commands count. Separators and unrelated submenus are left out this
            // way.
            if (item->submenu
                    ? !(item->flags & ITEM_HOLDER) && !(item->submenu->flags & MENU_FOLDER)
                    : item->kind != ITEM_COMMAND)
                continue;
            all += indent + name + "\n";
            ids[name] = item->id;
            if (item->submenu)
                all += list(item->submenu, command, ids, indent + "  ");
        }
        return all;
    }
    // What became open since the last call, which closes.
    static std::string opened() {
        std::string all;
        std::vector<_jpatcher*> found;
        // Patchers inside a box are passed over. The rest are gathered first and freed in a second
        // loop, so that none goes away while jpatcher_each is still walking through them.
        jpatcher_each([&](_jpatcher* each) {
            if (!each->box)
                found.push_back(each);
        });
        for (_jpatcher* const each : found) {
            const symbol* const name = jpatcher_get_filename(each);
            auto* const view = (object*)jpatcher_get_firstview(each);
            all += std::string(name ? name->name : "") +
                   (!view                                         ? " without a window"
                    : object_attr_getchar(view, "listwindow"_sym) ? " listed"
                                                                  : " not listed") +
                   " ";
            object_free(each);
        }
        return all;
    }

    t_pathid support = 0, before = 0;
    fs::path place;
};

} // namespace

TEST_F(MenuLists, ShowAndOpenTheirFiles) {
    if (!runs_on_display())
        return;
    for (const char* const each :
         {"first.zubpat", "second.zubhelp", "notes.txt", "picture.png", "sounds/third.zubpat",
          "sounds/lib/part.zubpat", "lib/hidden.zubpat", "sounds/deep/fourth.zubpat"})
        put(place / each);
    std::string all;
    std::map<std::string, long> ids;
    _jcommand* const command = jcommand_lookup("example"_sym);
    ASSERT_NE(command, nullptr);
    ASSERT_TRUE(command->enummenus && !command->enummenus->empty());
    t_jmenu* const menu = command->enummenus->front();
    // Nothing calls opened() until the entries are tried, so a patcher opened by these two early
    // calls would show up in the first of those lines.
    examples_fromcmd(1); // nobody has listed them yet
    examples_fromname("first");
    for (int i = 0; i < 2; ++i) { // once more, and nothing is there twice
        examples_enumerate(menu, command);
        all += "examples\n" + list(menu, command, ids);
    }
    // A map goes by name, so the stored text depends neither on the order in the menu nor on the
    // numbers that the ids happen to have.
    for (const auto& [name, id] : ids) {
        examples_fromcmd(id);
        all += name + " opens " + opened() + "\n";
    }
    for (const char* const name : {"first", "third", "nothing", ""}) {
        examples_fromname(name);
        all += std::string("by the name '") + name + "' opens " + opened() + "\n";
    }
    examples_fromcmd(-1);
    all += "no entry opens " + opened() + "\nleft out\n";
    constexpr uint32_t folder_type = filetype("fold"), file_type = filetype("JSON");
    // Asks about each name as a file and as a folder, so a name can show one word, both or
    // neither.
    for (const char* const name : {"lib", "library", "a.zubpat", "a.zubhelp", "a.kdev", "a.txt"})
        all += std::string("  ") + name + ": " + (examples_filter(file_type, name) ? "file" : "") +
               (examples_filter(folder_type, name) ? " folder" : "") + "\n";

    // Without this the names of the examples would stay in the map, and their ids would be passed
    // to prefeditors_fromcmd further down.
    ids.clear();
    _jcommand* const editor = jcommand_lookup("editor"_sym);
    ASSERT_TRUE(editor && editor->enummenus && !editor->enummenus->empty());
    t_jmenu* const editors = editor->enummenus->front();
    prefeditors_fromcmd(1);
    // Listed once before the folder of editors is written, then twice with it, so the text shows
    // the empty case, the filled one and whether repeating adds doubles.
    prefeditors_enumerate(editors, editor);
    all += "editors, without their folder\n" + list(editors, editor, ids);
    for (const char* const each : {"Keys.zubpat", "Audio Status.zubpat", "read me.txt"})
        put(folder / "preference-editors" / each);
    const Searched searched(id("preference-editors"));
    for (int i = 0; i < 2; ++i) {
        prefeditors_enumerate(editors, editor);
        all += "editors\n" + list(editors, editor, ids);
    }
    // The result is dropped on purpose: what was posted up to here must not mix with the lines
    // that opening the editors causes.
    posted();
    for (const auto& [name, id] : ids) {
        prefeditors_fromcmd(id);
        all += name + " opens " + opened() + "\n";
    }
    // The id in this line may change, so just its beginning is compared. Lines that begin
    // otherwise go into the text whole, where the comparison shows them.
    const std::string lines = posted(); // with the entry's id
    all += lines.starts_with("prefeditors_fromcmd cmd ") ? "and says so\n" : lines + "\n";
    expect_stored("tests/browser/menulists.txt", all);
}

// Each time that one looks into the menu.
TEST_F(MenuLists, LeaveNothingBehind) {
    put(place / "one.zubpat");
    put(folder / "preference-editors/Keys.zubpat");
    _jcommand *const command = jcommand_lookup("example"_sym), *const editor =
                                                                   jcommand_lookup("editor"_sym);
    ASSERT_TRUE(command && editor);
    t_jmenu *const menu = command->enummenus->front(), *const editors = editor->enummenus->front();
    // The examples are enumerated again and again with no clearing between, while the editors'
    // entries are cleared before each round.
    EXPECT_FALSE(keeps_something([=] { examples_enumerate(menu, command); }, 20));
    EXPECT_FALSE(keeps_something(
        [=] {
            jmenu_clearenums(editors, editor);
            prefeditors_enumerate(editors, editor);
        },
        20));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
