/*
 * Turns interfaces written as JSON into commands, menus, toolbars and a menu bar, and checks what
 * these show and send. Most tests pass a description to read(), look up the result by symbol and
 * trigger it by id, key or click. Messages go to a receiver bound to "menutest"; heard() gives
 * back their text, and items_of() writes a menu as one line. The menu bar belongs to the whole
 * process, so tests that replace it put the old one back.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/colour/themefiles.h"
#include "ui/menus/WindowMenuBar.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/enumeration.h"
#include "ui/menus/interfacefile.h"
#include "ui/toolbars/jtoolbar.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/hashtab.h"
#include "zub/json.h"
#include "zub/object.h"

#include <functional>
#include <utility>

class Menus : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        jmenu_init();
        // The binding outlives a test in the same process, so a receiver is made only while the
        // symbol is free. Calling heard() then empties what earlier tests have left, which would
        // otherwise turn up in the first comparison.
        if (!"menutest"_sym->thing)
            "menutest"_sym->thing = receiver_new("target");
        ::heard();
    }

    // The dictionary stays with the caller, so it is freed here once the interface has been built
    // from it. ASSERT_EQ leaves only this function: after a text that doesn't parse, the calling
    // test still goes on, without the new menus.
    static void read(const char* json) {
        jsonreader* const reader = jsonreader_new();
        atom result;
        ASSERT_EQ(jsonreader_parse(reader, json, &result), 0) << json;
        jmenu_interface_fromdictionary((_dictionary*)atom_getobj(&result));
        object_free(atom_getobj(&result));
        object_free(reader);
    }

    // Titles have blanks between them, a separator is "-", and the entries of a submenu follow its
    // title in brackets, as in "One Inner(Two)". It opens one level only: a submenu inside a
    // submenu appears by its title. The menu has to exist.
    static std::string items_of(const char* menu) {
        std::string items;
        for (const _jm* entry : *jmenu_lookup(gensym(menu))->native->items) {
            items += items.empty() ? "" : " ";
            items += entry->separator ? "-" : entry->title->name;
            if (entry->submenu) {
                items += "(";
                for (const _jm* inner : *entry->submenu->items)
                    items += std::string(inner == entry->submenu->items->front() ? "" : " ") +
                             inner->title->name;
                items += ")";
            }
        }
        return items;
    }

    // A command lists the items made from it, and index picks one of them. Filling a list again
    // replaces its items, so ask anew after that instead of keeping the pointer. An index past the
    // end makes at() throw, which fails the test.
    static t_jmenuitem* item(const char* command, size_t index = 0) {
        return jcommand_lookup(gensym(command))->items->at(index);
    }
};

TEST_F(Menus, ReadShortcutsFromTheirText) {
    // Kind 1 is a character key and 2 a function key, whose number goes into function; 0 is no
    // shortcut. Modifiers add up as bits: shift is 1, alt and opt share 2, and ctrl is 4, so
    // "shift+ctrl+F12" has 1 + 4 = 5. An F without a number is the letter.
    const struct {
        const char* text;
        int kind, key, function, modifiers;
    } cases[] = {
        {"N", 1, 'N', 0, 0}, {"shift+N", 1, 'N', 0, 1}, {"alt+opt+K", 1, 'K', 0, 2},
        {"F5", 2, 16, 5, 0}, {"shift+F5", 2, 16, 5, 1}, {"shift+ctrl+F12", 2, 16, 12, 5},
        {"F0", 0, 0, 0, 0},  {"shift+F", 1, 'F', 0, 1}, {"del", 1, 9, 0, 0},
        {"", 0, 0, 0, 0},
    };
    _jcommand* const command = jcommand_new(
        "shortcuttest"_sym, "Test"_sym, "menutest"_sym, nullptr, nullptr, nullptr, nullptr, nullptr,
        0, 0, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
    // One command takes the texts in turn, so each must replace the whole shortcut: "F0" comes
    // after "shift+ctrl+F12" and has to leave zeros instead of its 2, 16, 12 and 5.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        jcommand_setshortcut(command, c.text);
        const MenuShortcut& s = command->shortcut;
        EXPECT_EQ(s.kind, c.kind);
        EXPECT_EQ(s.key, c.key);
        EXPECT_EQ(s.function, c.function);
        EXPECT_EQ(s.modifiers, c.modifiers);
    }
    object_free(command);
}

TEST_F(Menus, AreReadWithTheirKeysInOrder) {
    // Menus are read in order: outer1 names inner1 before it is there, so that entry is left out
    // and reported, while outer2 comes later and gets it. "label" wins over "label_mac", and
    // "commands_runtime" wins over "commands", hence Two inside Inner.
    read(R"({"commands": [
            {"message": "one", "label": "One", "label_mac": "Uno", "target": "menutest"},
            {"message": "two", "label_mac": "Two", "target": "menutest"},
            {"label": "nothing"}],
        "menus": [
            {"id": "outer1", "label": "Outer", "commands": ["one", "inner1", "-", "two"]},
            {"id": "inner1", "label": "Inner", "commands_runtime": ["two"], "commands": ["one"]},
            {"id": "outer2", "label": "Outer", "commands": ["one", "inner1"]}]})");
    EXPECT_EQ(items_of("outer1"), "One - Two");
    EXPECT_EQ(items_of("outer2"), "One Inner(Two)");
    EXPECT_EQ(posted(), "a command without a message in the interface file\n"
                        "jmenu: inner1: reference to undefined command or submenu");
}

TEST_F(Menus, SendTheirCommands) {
    // With flags 3 a command sends the state to change to instead of its id: first 1, then 0 once
    // its state has been set to 1. "turned" has a second message for its inverted form, and
    // nothing is bound to the target of "lost".
    read(R"({"commands": [
            {"message": "plain", "label": "Plain", "target": "menutest"},
            {"message": "silent", "label": "Silent", "target": "menutest", "flags": 3},
            {"message": "turned", "label": "On", "target": "menutest", "invmsg": "back",
             "invlabel": "Off"},
            {"message": "lost", "label": "Lost", "target": "nobodyhere"}],
        "menus": [{"id": "sending", "label": "M",
                   "commands": ["plain", "silent", "turned", "lost"]}]})");
    const long plain = item("plain")->id;
    EXPECT_EQ(jmenu_process(plain, nullptr), 0);
    EXPECT_EQ(::heard(), "target: plain " + std::to_string(plain));

    const long silent = item("silent")->id;
    jmenu_process(silent, nullptr);
    jmenu_command_setstate("silent"_sym, 1);
    jmenu_process(silent, nullptr);
    EXPECT_EQ(::heard(), "target: silent 1\ntarget: silent 0");

    const long turned = item("turned")->id;
    // Inverted, the command sends "back" with the same id. jmenu_update ends the inversion, so the
    // next call sends "turned" without anyone having turned it back.
    jmenu_command_invert("turned"_sym, 1);
    jmenu_process(turned, nullptr);
    jmenu_update(jmenu_lookup("sending"_sym), nullptr);
    jmenu_process(turned, nullptr);
    EXPECT_EQ(::heard(), "target: back " + std::to_string(turned) + "\ntarget: turned " +
                             std::to_string(turned));

    EXPECT_EQ(jmenu_process(item("lost")->id, nullptr), -1);
    EXPECT_EQ(jmenu_process(99999, nullptr), -1);
    EXPECT_EQ(jmenu_command_setstate("unknown"_sym, 1), -1);
    EXPECT_EQ(::heard(), "");
}

TEST_F(Menus, GiveEditCommandsTheFrameworksIds) {
    read(R"({"commands": [{"message": "undo", "label": "Undo", "target": "menutest"},
                          {"message": "selectall", "label": "All", "target": "menutest"}],
        "menus": [{"id": "fixed1", "label": "A", "commands": ["undo", "selectall"]},
                  {"id": "fixed2", "label": "B", "commands": ["undo"]}]})");
    // These are JUCE's own numbers for standard commands: undo is 0x1008 = 4104 and selectAll is
    // 0x1006 = 4102. Both entries of undo share the one id.
    EXPECT_EQ(item("undo")->id, 4104);
    EXPECT_EQ(item("undo", 1)->id, 4104);
    EXPECT_EQ(item("selectall")->id, 4102);
}

// --- Lists

namespace {
// What the lister adds when it is next asked. The value stays from test to test, so each one that
// binds the lister sets it before read(), which already fills the lists.
std::vector<std::string> s_entries;

struct lister {
    object ob;
    static void fill(lister*, t_jmenu* menu, _jcommand* command) {
        // Filling happens again after an invalidation, so the earlier entries have to go first or
        // they would pile up. The 7 in data comes back at the end of the message that an entry
        // sends when it is chosen.
        jmenu_clearenums(menu, command);
        for (const std::string& each : s_entries) {
            t_jmenuitem* item = nullptr;
            jmenu_addenum2(menu, command, each.c_str(), &item);
            item->data = 7;
        }
    }
};
} // namespace

static void bind_lister() {
    static zubclass* const c = [] {
        zubclass* made = class_new("menulister", nullptr, nullptr, sizeof(lister), nullptr, 0);
        class_addmethod(made, (method)lister::fill, "fill", ATYPE_CANT, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    "menulister"_sym->thing = object_alloc(c);
}

TEST_F(Menus, KeepListsInTheirPlace) {
    bind_lister();
    s_entries = {"a", "b"};
    // Entries of a list take the place of their command in the menu; with flags 8 they go into a
    // submenu under its label. "before" stands at both ends, which shows entries that land outside
    // their place.
    read(R"({"commands": [
            {"message": "before", "label": "Before", "target": "menutest"},
            {"message": "listed", "label": "Listed", "target": "menutest",
             "enumtarget": "menulister", "enummsg": "fill"},
            {"message": "inside", "label": "Inside", "target": "menutest", "flags": 8,
             "enumtarget": "menulister", "enummsg": "fill"}],
        "menus": [{"id": "lists", "label": "M",
                   "commands": ["before", "listed", "-", "inside", "before"]}]})");
    EXPECT_EQ(items_of("lists"), "Before a b - Inside(a b) Before");
    const long id = item("listed")->id;
    jmenu_process(id, nullptr);
    EXPECT_EQ(::heard(), "target: listed a " + std::to_string(id) + " 7");

    // After the empty round no entry is left to mark where the list belongs, yet c has to turn up
    // behind Before again. With none the line is "Before - Inside() Before", with c it is "Before
    // c - Inside(c) Before".
    for (const std::vector<std::string>& entries :
         {std::vector<std::string>{}, {"c"}, {"d", "e", "f"}}) {
        s_entries = entries;
        jmenu_invalidate(jmenu_lookup("lists"_sym), nullptr);
        std::string all;
        for (const std::string& each : entries)
            all += (all.empty() ? "" : " ") + each;
        EXPECT_EQ(items_of("lists"),
                  "Before " + all + (all.empty() ? "" : " ") + "- Inside(" + all + ") Before");
    }
    long highest = 0;
    for (int i = 0; i < 1000; ++i) { // or ids would grow into those that boxes count from
        jmenu_invalidate(jmenu_lookup("lists"_sym), nullptr);
        highest = std::max(highest, item("listed")->id);
    }
    // Two lists of three entries each replace at least six items a round. Without reuse, 1000
    // rounds would take some 6000 ids and go far past this limit.
    EXPECT_LT(highest, 4352 + 1000);
    // An invalidation is dropped while updates are inhibited, and allowing them again doesn't
    // catch up on it, so "late" doesn't appear.
    jmenu_inhibitupdates(1);
    s_entries = {"late"};
    jmenu_invalidate(jmenu_lookup("lists"_sym), nullptr);
    jmenu_inhibitupdates(0);
    EXPECT_EQ(items_of("lists"), "Before d e f - Inside(d e f) Before");
}

TEST_F(Menus, ListFoldersWithoutGoingRoundInThem) {
    TestFolder files;
    files.write("a.txt", "");
    files.write(".hidden", "");
    files.write("sub/b.txt", "");
    // The link leads from sub back to the top folder, so a walk that followed it would never end.
    // Neither it nor the hidden file is listed, and the second listing below replaces the first
    // instead of adding to it.
    std::filesystem::create_directory_symlink(files.folder, files.folder / "sub/round");
    read(R"({"commands": [{"message": "files", "label": "Files", "target": "menutest"}],
             "menus": [{"id": "folder", "label": "M", "commands": []}]})");
    t_jmenu* const menu = jmenu_lookup("folder"_sym);
    _hashtab* const table = hashtab_new(0);
    for (int i = 0; i < 2; ++i)
        jmenu_enumerate_path(menu, jcommand_lookup("files"_sym), files.id(),
                             ENUMERATE_SUBFOLDERS | ENUMERATE_NOSUFFIX, nullptr, 0, table, nullptr);
    EXPECT_EQ(items_of("folder"), "a sub(b)");
    uint32_t type;
    short folder = 0;
    char name[FILE_NAME_SIZE] = "";
    // The menu shows names without suffix, and the table leads back from them to the file: "b"
    // gives "b.txt" and the id of its folder. A name that wasn't listed gives -1.
    EXPECT_EQ(jmenu_enumerate_getfilebyname(table, "b", &type, name, &folder, nullptr), 0);
    EXPECT_STREQ(name, "b.txt");
    EXPECT_EQ(folder, files.id("sub"));
    EXPECT_EQ(jmenu_enumerate_getfilebyname(table, "c", &type, name, &folder, nullptr), -1);
    object_free(table);

    jmenu_clearenums(menu, jcommand_lookup("files"_sym));
    // The 1 comes first, on the menu just cleared, so the empty text shows that nothing was added.
    // With 0 the names keep their suffix, as ENUMERATE_NOSUFFIX is missing.
    for (const long database : {1, 0}) { // which lists the files itself
        jmenu_enumerate_path_ext(menu, jcommand_lookup("files"_sym), files.id(),
                                 ENUMERATE_SUBFOLDERS, nullptr, nullptr, 0, nullptr, database,
                                 nullptr);
        EXPECT_EQ(items_of("folder"), database ? "" : "a.txt sub(b.txt)");
    }
}

// What is added in one of them is listed, too.
TEST_F(Menus, FollowTheFoldersInsideOneThatTheyFollow) {
    TestFolder files;
    files.write("sub/deep/a.txt", "");
    read(R"({"commands": [{"message": "followed", "label": "Files", "target": "menutest"}],
             "menus": [{"id": "following", "label": "M", "commands": []}]})");
    _jcommand* const command = jcommand_lookup("followed"_sym);
    const auto list = [&](long options) {
        jmenu_enumerate_path(jmenu_lookup("following"_sym), command, files.id(), options, nullptr,
                             0, nullptr, nullptr);
    };
    list(ENUMERATE_SUBFOLDERS);
    EXPECT_FALSE(command->watchers);
    jcommand_watchpath(command, files.id(), 0);
    list(0);
    EXPECT_EQ(command->watchers->size(), 1u);
    // Once the folder is watched, listing its subfolders watches them too: the folder, sub and
    // sub/deep make 3. The second round must not add them again.
    for (int i = 0; i < 2; ++i)
        list(ENUMERATE_SUBFOLDERS);
    EXPECT_EQ(command->watchers->size(), 3u);
    EXPECT_TRUE(jcommand_iswatchingpath(command, files.id("sub/deep")));
    // The command stays registered after the test, so the list is emptied once its watchers are
    // freed; otherwise it would keep pointers to freed objects.
    for (object* const watcher : *command->watchers)
        object_free(watcher);
    command->watchers->clear();
}

TEST_F(Menus, ListTheFilesOfColours) {
    TestFolder files;
    for (const char* name : {"a/interfaces/old.zubtheme", "a/interfaces/picture.svg",
                             "a/interfaces/themes/dusk.zubtheme", "a/interfaces/themes/notes.txt"})
        files.write(name, "{}");
    // Of the four files only the two with this suffix are to be listed: old, straight in
    // interfaces, and dusk, in the folder themes below it.
    fileformat_add(".zubtheme"_sym, "zbCT"_sym, 0, ps_, ps_);
    path_addpath(files.id("a"), 1, 0);
    // Those of the program come first, once another test has started it.
    const bool started = coloreditor_savefolder() != files.id("a/interfaces/themes");
    read(R"({"commands": [{"message": "loadcolors", "label": "C", "target": "menutest"}],
             "menus": [{"id": "colors", "label": "M", "commands": []}]})");
    for (int i = 0; i < 2; ++i)
        coloreditor_listcolorfiles(jmenu_lookup("colors"_sym), jcommand_lookup("loadcolors"_sym));
    EXPECT_EQ(items_of("colors"), started ? "default light" : "old dusk");
    path_removepath(files.id("a"));
}

TEST_F(Menus, StandInOnceForAListThatNobodyFills) {
    read(R"({"commands": [{"message": "unfilled", "label": "L", "enumtarget": "nobodyhere",
                           "enummsg": "fill"}],
             "menus": [{"id": "unfilled1", "label": "M", "commands": ["unfilled"]},
                       {"id": "unfilled2", "label": "M", "commands": ["unfilled"]}]})");
    // Nothing is bound to "nobodyhere", so each menu shows "standin" for the list, and filling
    // again must not add another. A lister that is there but adds nothing leaves no such entry, as
    // in KeepListsInTheirPlace.
    jmenu_command_invalidate("unfilled"_sym, nullptr, nullptr);
    EXPECT_EQ(items_of("unfilled1"), "standin");
    EXPECT_EQ(items_of("unfilled2"), "standin");
}

TEST_F(Menus, MoveTheCheckMarkInLists) {
    bind_lister();
    s_entries = {"a", "b"};
    read(R"({"commands": [
            {"message": "flat", "label": "L", "enumtarget": "menulister", "enummsg": "fill",
             "attributes": [{"name": "picked", "type": "index"}]},
            {"message": "deep", "label": "L", "enumtarget": "menulister", "enummsg": "fill",
             "flags": 8, "attributes": [{"name": "picked", "type": "index"}]}],
        "menus": [{"id": "flatlist", "label": "M", "commands": ["flat"]},
                  {"id": "deeplist", "label": "M", "commands": ["deep"]}]})");
    for (const char* const name : {"flat", "deep"})
        for (const long picked : {1, 0}) {
            // The index counts from 0, so 1 checks b and 0 checks a. Setting the attribute is
            // enough to move the mark; the menu isn't invalidated.
            object_attr_setlong(jcommand_lookup(gensym(name)), "picked"_sym, picked);
            std::string checked;
            // The texts of checked entries are joined, so an old mark that stayed would give "ab".
            for (const t_jmenuitem* const each : *jcommand_lookup(gensym(name))->items)
                if (jm_entry(each->parent->native, each->index)->checked)
                    checked += jmenuitem_text(each);
            EXPECT_EQ(checked, picked ? "b" : "a") << name;
        }
}

TEST_F(Menus, EnableTheEntryOfASubmenu) {
    read(R"({"commands": [{"message": "gate", "label": "Gate", "target": "menutest"},
                          {"message": "behind", "label": "Behind", "target": "menutest"}],
             "menus": [{"id": "gated", "label": "Gated", "enabler": "gate",
                        "commands": ["behind"]},
                       {"id": "gates", "label": "M", "commands": ["gated"]}]})");
    // "gate" is in no menu itself. As the enabler of "gated" it decides whether the entry that
    // opens this submenu is enabled. jm_entry counts from 1.
    for (const long on : {0, 1}) {
        jmenu_command_enable("gate"_sym, on);
        EXPECT_EQ(jm_entry(jmenu_lookup("gates"_sym)->native, 1)->enabled, on);
    }
}

// --- Ids that are used again

TEST_F(Menus, KeepTheIdsThatAnOpenMenuShows) {
    bind_lister();
    s_entries = {"a", "b"};
    read(R"({"commands": [{"message": "shown", "label": "L", "target": "menutest",
                           "enumtarget": "menulister", "enummsg": "fill"}],
             "menus": [{"id": "showing", "label": "M", "commands": ["shown"]}]})");
    t_jmenu* const menu = jmenu_lookup("showing"_sym);
    // The first round replaces the item that had the id, so from then on jmenuitem_fromid finds it
    // only if it was given to a new item. Unless something holds the id back, that happens within
    // 100 rounds.
    const auto is_reused = [menu](long id) {
        for (int i = 0; i < 100; ++i) {
            jmenu_invalidate(menu, nullptr);
            if (jmenuitem_fromid(id))
                return true;
        }
        return false;
    };
    WindowMenuBar bar;
    const long inbar = item("shown")->id;
    // An open menu still shows entries with their old ids and reports the chosen one later. If
    // that id had gone to a new item, the wrong one would run, so ids are held back until the menu
    // closes.
    bar.getModel()->handleMenuBarActivate(true);
    EXPECT_FALSE(is_reused(inbar));
    bar.getModel()->handleMenuBarActivate(false);
    EXPECT_TRUE(is_reused(inbar));

    if (!runs_on_display())
        return;
    const long inpopup = item("shown")->id;
    // True at first, so that the test fails if the callback never runs.
    bool wasreused = true;
    // Queued before jmenu_popup, which returns only when the menu has closed: the callback runs
    // while it is open and closes it with escape.
    juce::MessageManager::callAsync([&] {
        wasreused = is_reused(inpopup);
        if (auto* const popup = juce::Component::getCurrentlyModalComponent())
            popup->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
    });
    jmenu_popup(menu, nullptr, 100, 100, nullptr);
    EXPECT_FALSE(wasreused);
    EXPECT_TRUE(is_reused(inpopup));
}

TEST_F(Menus, RunNoItemOfAnotherCommand) {
    bind_lister();
    s_entries = {"a"};
    read(R"({"commands": [{"message": "mine", "label": "L", "target": "menutest",
                           "enumtarget": "menulister", "enummsg": "fill"},
                          {"message": "others", "label": "Others", "target": "menutest"}],
             "menus": [{"id": "mine1", "label": "M", "commands": ["mine", "others"]},
                       {"id": "mine2", "label": "M", "commands": ["mine"]}]})");
    _jcommand* const mine = jcommand_lookup("mine"_sym);
    const long others = item("others")->id;
    // The id is that of an item of "others", so "mine" sends an empty text, hence the two blanks,
    // and 0 for data instead of what belongs to another command.
    jmenu_command_process(mine, others, nullptr);
    EXPECT_EQ(::heard(), "target: mine  " + std::to_string(others) + " 0");

    jmenu_clearcommands(jmenu_lookup("mine2"_sym), mine);
    EXPECT_EQ(mine->id, item("mine")->id); // of the one that is left
    jmenu_clearcommands(jmenu_lookup("mine1"_sym), mine);
    EXPECT_EQ(mine->id, 0);
}

// --- The menu bar

// As plug-ins make them.
TEST_F(Menus, ChangeEntryByEntry) {
    _jm* const menu = sysmenu_new(0, "Menu");
    _jm* more = sysmenu_new(0, "More");
    // The sysmenu functions count entries from 1 and the vector from 0, hence i - 1. checked
    // starts at -1, so a sysmenu_getcheck that wrote nothing would show as a check mark.
    const auto entries = [menu] {
        std::string all;
        for (long i = 1; i <= sysmenu_itemcount(menu); ++i) {
            char text[2048];
            long checked = -1;
            sysmenu_gettext(menu, i, text);
            sysmenu_getcheck(menu, i, &checked);
            const _jm* const entry = (*menu->items)[(size_t)i - 1];
            all += (i > 1 ? ", " : "") + std::string(entry->separator ? "-" : text) +
                   (checked ? " checked" : "") + (entry->enabled ? "" : " grey") +
                   (entry->header ? " header" : "") +
                   (entry->id ? " " + std::to_string(entry->id) : "") +
                   (entry->submenu ? " >" + std::string(entry->submenu->title->name) : "");
        }
        return all;
    };
    // Each step works on what the ones before have left. A text with a minus in front gets a blank
    // and doesn't become a separator, 5 checks an entry just as 1 does, and deleting the fourth of
    // three does nothing. Disposing of the submenu also takes it off its entry, which would
    // otherwise point to freed memory.
    const std::pair<std::function<void()>, const char*> steps[] = {
        {[=] { sysmenu_appenditem(menu, "one"); }, "one"},
        {[=] { sysmenu_appendseparator(menu); }, "one, -"},
        {[=] { sysmenu_appendrawitem(menu, "two"); }, "one, -, two"},
        {[=] { sysmenu_appenditem(menu, "-3"); }, "one, -, two,  -3"},
        {[=] { sysmenu_setitem(menu, 1, 0); }, "one grey, -, two,  -3"},
        {[=] { sysmenu_checkitem(menu, 3, 5); }, "one grey, -, two checked,  -3"},
        {[=] { sysmenu_setheader(menu, 4, 1); }, "one grey, -, two checked,  -3 header"},
        {[=] { sysmenu_settext(menu, 4, "four"); }, "one grey, -, two checked, four header"},
        {[=] { sysmenu_deleteitem(menu, 2); }, "one grey, two checked, four header"},
        {[=] { sysmenu_deleteitem(menu, 4); }, "one grey, two checked, four header"}, // none
        {[=] { sysmenu_cmdid_set(menu, 2, 77); }, "one grey, two checked 77, four header"},
        {[=] { sysmenu_deleteitem(menu, 3); }, "one grey, two checked 77"},
        {[=] { sysmenu_assignsubmenu(menu, 1, more); }, "one grey >More, two checked 77"},
        {[&] { sysmenu_dispose(std::exchange(more, nullptr)); }, "one grey, two checked 77"},
        {[=] { sysmenu_deleteallitems(menu); }, ""},
    };
    for (const auto& [change, expected] : steps) {
        change();
        EXPECT_EQ(entries(), expected);
    }
    char title[2048];
    sysmenu_gettitle(menu, title);
    EXPECT_STREQ(title, "Menu");
    sysmenu_dispose(menu);
}

TEST_F(Menus, BecomeTheFrameworksOwn) {
    _jm* const menu = jm_new(0, "Test");
    _jm* const empty = jm_new(0, "Empty");
    for (const char* text : {"first", "second"})
        sysmenu_appenditem(menu, text);
    sysmenu_appendseparator(menu);
    sysmenu_appenditem(menu, "-minus");
    sysmenu_appenditem(menu, "gone");
    // An entry with an empty submenu is left out of the JUCE menu, so "gone" is missing from the
    // text below.
    sysmenu_assignsubmenu(menu, 5, empty);
    sysmenu_cmdid_set(menu, 2, 5000);
    sysmenu_checkitem(menu, 1, 1);
    sysmenu_setitem(menu, 2, 0);
    sysmenu_setitem(menu, 9, 0); // there is none
    // JUCE wants ids other than 0, so entries without one get a number from 3000 to 4096, while
    // the 5000 set by hand is kept. In the text "|" is a separator, "*" a tick and "!" a disabled
    // entry.
    const auto describe_menu = [&] {
        std::string text;
        const juce::PopupMenu popup = jm_jucemenu(menu, nullptr, true);
        for (juce::PopupMenu::MenuItemIterator i(popup); i.next();) {
            const juce::PopupMenu::Item& item = i.getItem();
            text += item.isSeparator
                        ? "|"
                        : (item.text + (item.isTicked ? "*" : "") + (item.isEnabled ? "" : "!") +
                           (item.itemID == 5000 ? "=5000" : "") + ";")
                              .toStdString();
            EXPECT_TRUE(item.isSeparator || item.itemID == 5000 ||
                        (item.itemID >= 3000 && item.itemID <= 4096));
        }
        return text;
    };
    // The range has 4096 - 3000 + 1 = 1097 ids. "first" and "-minus" take two each time, 1200 in
    // 600 rounds, so the numbers have to start over within the range.
    for (int i = 0; i < 600; ++i) // more often than there are ids between
        ASSERT_EQ(describe_menu(), "first*;second!=5000;| -minus;");
    jm_delete(menu);
    jm_delete(empty);
}

TEST_F(Menus, RunACommandOnceForItsKey) {
    // Put aside until the end, so that jmenu_startup builds a bar from the JSON below.
    ZubMenuModel* const others = jm_getbar();
    jm_setbar(nullptr);
    read(R"({"commands": [
            {"message": "keyed", "label": "Keyed", "target": "menutest", "shortcut": "shift+K"},
            {"message": "bigger", "label": "Bigger", "target": "menutest", "shortcut": "="},
            {"message": "again", "label": "Again", "target": "menutest", "shortcut": "shift+Z"},
            {"message": "hidden", "label": "Hidden", "target": "menutest", "shortcut": "F7"}],
        "menus": [{"id": "keys", "label": "Keys", "commands": ["keyed", "bigger", "again"]},
                  {"id": "unseen", "label": "Keys", "commands": ["hidden"]}],
        "menubar": {"id": "bar", "menus_runtime": ["keys"]}})");
    jmenu_startup();
    const int ctrl = juce::ModifierKeys::ctrlModifier, shift = juce::ModifierKeys::shiftModifier;
    // For characters ctrl is implied: "shift+K" is ctrl+shift+K, and ctrl+K is nobody's. "="
    // answers to plus as well, also on the number pad, and ctrl+Y runs the command of shift+Z.
    const struct {
        juce::KeyPress key;
        const char* command; // null: nobody's
    } cases[] = {
        {{'K', ctrl | shift, 0}, "keyed"},
        {{'k', ctrl, 0}, nullptr},
        {{'=', ctrl, 0}, "bigger"},
        {{'+', ctrl | shift, 0}, "bigger"},
        {{juce::KeyPress::numberPadAdd, ctrl, 0}, "bigger"},
        {{'y', ctrl, 0}, "again"},                // what others call Redo
        {{juce::KeyPress::F7Key, 0, 0}, nullptr}, // its menu isn't in the bar
    };
    juce::Component* const nowhere = nullptr;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.key.getTextDescription());
        // keyPressed tells whether the key was used. The text must hold a single message: a
        // command that ran twice for one key would give two lines.
        EXPECT_EQ(jm_shortcuts().keyPressed(c.key, nowhere), c.command != nullptr);
        EXPECT_EQ(::heard(), c.command ? std::string("target: ") + c.command + " " +
                                             std::to_string(item(c.command)->id)
                                       : "");
    }
    jmenu_command_enable("keyed"_sym, 0);
    jm_shortcuts().keyPressed(cases[0].key, nowhere);
    EXPECT_EQ(::heard(), "");
    jm_destroybar(jm_getbar());
    jm_setbar(others);
}

// As when a dialog is open that the key's command asked for.
TEST_F(Menus, StayWhileACommandRunsForItsKey) {
    // Static, as a local class can't use the automatic variables around it, and so that perform()
    // can write after without touching the model, which might be deleted by then.
    static int models, after;
    struct Model : ZubMenuModel {
        Model() { ++models; }
        ~Model() override { --models; }
        bool perform(const InvocationInfo&) override {
            // Destroys its own bar and then handles messages for 50 ms, as an open dialog would.
            // Deletion has to wait for the end of the command: one model must still live here, and
            // none after keyPressed has returned.
            jm_destroybar(this);
            juce::MessageManager::getInstance()->runDispatchLoopUntil(50);
            after = models;
            return true;
        }
    };
    models = after = 0;
    ZubMenuModel* const others = jm_getbar();
    jm_setbar(new Model);
    read(R"({"commands": [
            {"message": "asks", "label": "Asks", "target": "menutest", "shortcut": "shift+J"}],
        "menus": [{"id": "asking", "label": "Asking", "commands": ["asks"]}],
        "menubar": {"id": "bar", "menus_runtime": ["asking"]}})");
    jmenu_startup();
    juce::Component* const nowhere = nullptr;
    const int held = juce::ModifierKeys::ctrlModifier | juce::ModifierKeys::shiftModifier;
    EXPECT_TRUE(jm_shortcuts().keyPressed(juce::KeyPress('J', held, 0), nowhere));
    EXPECT_EQ(after, 1);
    EXPECT_EQ(models, 0);
    jm_setbar(others);
}

// --- Toolbars

TEST_F(Menus, StandInToolbars) {
    // A toolbar without commands and a control without a class name aren't registered, so their
    // lookups give null. "both" names a command and a menu at once.
    read(R"({"commands": [
            {"message": "tool", "label": "Tool", "target": "menutest", "flags": 16},
            {"message": "both", "label": "Both", "target": "menutest"}],
        "menus": [{"id": "both", "label": "Menu", "commands": ["tool"]},
                  {"id": "toolmenu", "label": "Tools", "commands": ["tool"]}],
        "controls": [{"id": "dial", "classname": "knob", "enabler": "tool"}, {"id": "nothing"}],
        "commandgroups": [{"id": "kind", "commands": ["tool"]}],
        "toolbars": [{"id": "bar", "commands": ["both", "toolmenu", "dial", "--"], "flags": 1},
                     {"id": "emptybar", "commands": []}],
        "toolbargroups": [{"id": "window", "toolbar": "bar", "toptoolbar": "bar"}]})");
    const jtoolbar* const bar = jtoolbar_lookup("bar"_sym);
    ASSERT_NE(bar, nullptr);
    EXPECT_EQ(jtoolbar_lookup("emptybar"_sym), nullptr);
    EXPECT_EQ(jcontrol_lookup("nothing"_sym), nullptr);
    EXPECT_EQ(jtoolbargroup_lookup("window"_sym)->top, "bar"_sym);
    EXPECT_EQ(jtoolbargroup_lookup("window"_sym)->left, nullptr);
    EXPECT_EQ(jcommandgroup_contains("kind"_sym, "tool"_sym), 1);
    EXPECT_EQ(jcommandgroup_contains("kind"_sym, "both"_sym), 0);
    EXPECT_EQ(jcommandgroup_contains("other"_sym, "tool"_sym), 0);

    const std::vector<_jtoolbaritem*>& items = *bar->items;
    ASSERT_EQ(items.size(), 4u);
    EXPECT_EQ(items[0]->menu, nullptr); // commands come first
    // The item of a menu with a single command has that command as its own, so a click on it sends
    // "tool".
    EXPECT_EQ(items[1]->command, jcommand_lookup("tool"_sym));
    long state = 0, enabled = 1;
    jtoolbaritem_getstatus(items[2], nullptr, &state, &enabled);
    EXPECT_EQ(state, 1);
    EXPECT_EQ(jcontrol_lookup("dial"_sym)->minlength, 100);
    jtoolbaritem_processclick(items[1], nullptr, nullptr, 0, 0, 0);
    EXPECT_EQ(::heard(), "target: tool " + std::to_string(items[1]->command->id));
    jtoolbaritem_processclick(items[3], nullptr, nullptr, 0, 0, 0);
    EXPECT_EQ(posted(), "click, but no command object!");
}

// --- Popup menus

TEST_F(Menus, LetTheUserChooseAName) {
    if (!runs_on_display())
        return;
    _patcherview* const view = show(new_patcher());
    // "-" is a separator and the bracket disables a name, so the keys pass over both. The result
    // is an index into this array that counts them too: down twice goes from One to the first
    // Three, which is 3.
    symbol* names[] = {"One"_sym, "-"_sym, "(Two"_sym, "Three"_sym, "Three"_sym};
    EXPECT_EQ(jmenu_proxy_popup(5, names, view, 100, 100), -1); // it has no window
    atom argument;
    atom_setobj(&argument, new_patcher());
    void* const shown = object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
    const int down = juce::KeyPress::downKey;
    const struct {
        std::vector<int> keys;
        long chosen;
    } cases[] = {{{down, juce::KeyPress::returnKey}, 0},
                 {{down, down, juce::KeyPress::returnKey}, 3},
                 {{down, down, down, juce::KeyPress::returnKey}, 3}, // the first of that name
                 {{juce::KeyPress::escapeKey}, -1}};
    for (const auto& c : cases) {
        // Queued first, since jmenu_proxy_popup returns only after a choice. The menu is looked up
        // for each key, because an earlier one may have closed it.
        juce::MessageManager::callAsync([keys = c.keys] {
            for (const int key : keys)
                if (auto* const menu = juce::Component::getCurrentlyModalComponent())
                    menu->keyPressed(juce::KeyPress(key));
        });
        EXPECT_EQ(jmenu_proxy_popup(5, names, shown, 100, 100), c.chosen);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
