// The files that define commands, menus and toolbars: whether they fit together, and whether the
// program can do what they offer.
#include "app/menustate.h"
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/jmenu.h"
#include "ui/userinterface.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <filesystem>
#include <map>
#include <set>

namespace fs = std::filesystem;

// This is relative, so the tests have to be started in the folder that contains resources.
static const fs::path folder = "resources/interfaces";

static juce::var parse(const fs::path& file) {
    // The framework's File wants a full path and asserts on a relative one, so the path is
    // completed first.
    return juce::JSON::parse(juce::File(fs::absolute(file).string()));
}

namespace {

struct Interface {
    // Members are initialised in the order in which they are declared. This one has to stay first,
    // because table() reads it for the maps below.
    juce::var all = parse(folder / "zubinterface.json")["interface"];
    std::map<std::string, juce::var> commands = table("commands", "message");
    std::map<std::string, juce::var> menus = table("menus", "id");
    std::map<std::string, juce::var> controls = table("controls", "id");
    std::map<std::string, juce::var> toolbars = table("toolbars", "id");

    // Turns one section into a map by the given key: commands go by their message, the others by
    // their id. emplace() doesn't overwrite, so when a key comes twice the first entry stays and
    // the test that built the Interface fails.
    std::map<std::string, juce::var> table(const char* section, const char* key) {
        std::map<std::string, juce::var> entries;
        for (const juce::var& each : *all[section].getArray())
            EXPECT_TRUE(entries.emplace(each[key].toString().toStdString(), each).second)
                << section << ": " << each[key].toString() << " is there twice";
        return entries;
    }
    // Dashes may stand in a list without being defined anywhere. Toolbars aren't looked at, so one
    // toolbar can't be named inside another.
    bool has(const std::string& name) const {
        return name == "-" || name == "--" || commands.count(name) || menus.count(name) ||
               controls.count(name);
    }
};

// A property that is absent isn't an array, so it gives an empty list and the loops over it check
// nothing.
std::vector<std::string> names_in(const juce::var& list) {
    std::vector<std::string> names;
    if (const auto* const array = list.getArray())
        for (const juce::var& each : *array)
            names.push_back(each.toString().toStdString());
    return names;
}

} // namespace

TEST(InterfaceFile, NamesOnlyWhatItDefines) {
    Interface x;
    // The ids of the menus already passed. As a menu may only name one of these, no menu can
    // contain itself, not even by way of others.
    std::set<std::string> earlier;
    // This walks the array of the file and not x.menus, because the map is sorted by id and has
    // lost the order that is checked here.
    for (const juce::var& menu : *x.all["menus"].getArray()) {
        const std::string id = menu["id"].toString().toStdString();
        for (const std::string& name : names_in(menu["commands"]))
            EXPECT_TRUE(name == "-" || x.commands.count(name) || earlier.count(name))
                << "menu " << id << ": " << name << " isn't defined above it";
        for (const char* key : {"enabler", "defaultcommand"})
            EXPECT_TRUE(!menu.hasProperty(key) ||
                        x.commands.count(menu[key].toString().toStdString()))
                << id;
        // The id is added only after the menu's own entries were checked, so a menu that names
        // itself fails.
        earlier.insert(id);
    }
    for (const auto& [id, control] : x.controls)
        EXPECT_TRUE(!control.hasProperty("enabler") ||
                    x.commands.count(control["enabler"].toString().toStdString()))
            << id;
    // Here the order in the file doesn't matter, and controls are allowed too, so has() is enough.
    for (const char* section : {"toolbars", "commandgroups"})
        for (const juce::var& each : *x.all[section].getArray())
            for (const std::string& name : names_in(each["commands"]))
                EXPECT_TRUE(x.has(name)) << section << ": " << name;
    for (const juce::var& group : *x.all["toolbargroups"].getArray())
        for (const char* side : {"toolbar", "toptoolbar", "lefttoolbar", "righttoolbar"})
            EXPECT_TRUE(!group.hasProperty(side) ||
                        x.toolbars.count(group[side].toString().toStdString()))
                << group["id"].toString();
    for (const char* bar : {"menus_runtime", "menus_menubar"})
        for (const std::string& name : names_in(x.all["menubar"][bar]))
            EXPECT_TRUE(x.menus.count(name)) << name;
}

TEST(InterfaceFile, HasLabelsAndIconsForAll) {
    constexpr int longest_label = 30;
    Interface x;
    // A missing label reads as an empty text, so its length of 0 fails just like one of 31
    // characters. Icons are optional here, but one that is named must be a file in the folder.
    for (const auto* table : {&x.commands, &x.menus, &x.controls})
        for (const auto& [name, entry] : *table) {
            const int length = entry["label"].toString().length();
            EXPECT_TRUE(length > 0 && length <= longest_label) << name;
            for (const char* key : {"icon", "downicon"})
                EXPECT_TRUE(!entry.hasProperty(key) ||
                            fs::exists(folder / entry[key].toString().toStdString()))
                    << name;
        }
    // On a toolbar the icon isn't optional. A name that is neither a command nor a menu, such as a
    // dash or a control, passes, as both searches come back empty.
    for (const auto& [id, toolbar] : x.toolbars)
        for (const std::string& name : names_in(toolbar["commands"])) {
            const auto command = x.commands.find(name);
            const auto menu = x.menus.find(name);
            EXPECT_TRUE((command == x.commands.end() || command->second.hasProperty("icon")) &&
                        (menu == x.menus.end() || menu->second.hasProperty("icon")))
                << id << ": " << name << " has no icon";
        }
    // insert() tells whether the key is new, so the second command with the same one fails.
    // Commands without a key don't take part.
    std::set<juce::String> letters;
    for (const auto& [name, command] : x.commands)
        EXPECT_TRUE(!command.hasProperty("navkey") ||
                    letters.insert(command["navkey"].toString()).second)
            << name;
}

// Steps that plug-ins name after a command are known by these texts.
TEST(InterfaceFile, NamesStepsOfUndoAsTheirCommands) {
    Interface x;
    std::map<juce::String, juce::String> texts;
    const juce::var elements = parse(folder / "zubelements.json")["zubelements"];
    for (const juce::var& group : *elements.getArray())
        for (const juce::var& each : *group["elements"].getArray())
            texts[each["id"].toString()] = each["label"].toString();
    // Each pair is the message of a command and the id of the element whose text has to occur in
    // the command's label.
    const char* const pairs[][2] = {{"pastereplace", "replace"},
                                    {"encapsulate", "Encapsulate"},
                                    {"deencapsulate", "De-encapsulate"}};
    for (const auto& [command, step] : pairs) {
        // A missing id gives an empty text, and every label contains that. Without this check the
        // next one would pass for an element that isn't there.
        EXPECT_FALSE(texts[step].isEmpty()) << step;
        EXPECT_TRUE(x.commands[command]["label"].toString().contains(texts[step])) << command;
    }
}

// --- With the program

namespace {

// Enough of a window's menus to see what they offer.
class OfferedMenus : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // The commands and menus come from the interface files, so they have to be read before a
        // test looks one up by name.
        read_interface();
    }

    // Walks a menu and all menus inside it, depth first. The two conditions are separate, so an
    // item that holds a list and also opens a submenu is both visited and entered.
    template <class Visit> static void each_item(const t_jmenu* menu, Visit visit) {
        for (const t_jmenuitem* const item : *menu->items) {
            if (item->command && (item->kind == ITEM_COMMAND || item->flags & ITEM_HOLDER))
                visit(item); // also lists, full or empty
            if (item->kind == ITEM_SUBMENU)
                each_item(item->submenu, visit);
        }
    }
};

const char* const s_bar[] = {"filemenu",    "editmenu",   "viewmenu",   "objectmenu", "arrangemenu",
                             "optionsmenu", "extrasmenu", "windowmenu", "helpmenu"};

} // namespace

// An enabled item whose receiver doesn't know the command would do nothing.
TEST_F(OfferedMenus, ActOrAreDisabled) {
    _patcherview* const view = show(new_patcher());
    // A set, because a command may be in several menus but should be listed once, and because the
    // text compared at the end relies on the alphabetical order.
    std::set<std::string> waiting;
    std::map<std::string, std::string> keys;
    for (const char* name : s_bar) {
        t_jmenu* const menu = jmenu_lookup(gensym(name));
        ASSERT_NE(menu, nullptr) << name;
        // What an item offers depends on the view, so the menu is updated for this one before its
        // items are read.
        jmenu_update(menu, view);
        each_item(menu, [&](const t_jmenuitem* item) {
            const _jcommand* const command = item->command;
            if (command->name == "patchline_curved"_sym)
                return; // a setting that only the whole program has
            SCOPED_TRACE(std::string(name) + " " + command->name->name);
            EXPECT_TRUE(item->flags & ITEM_HOLDER || *jmenuitem_text(item));
            const MenuShortcut& s = item->shortcut;
            if (s.kind) {
                // The blanks keep the numbers apart: without them 1 and 12 would give the same key
                // as 11 and 2.
                const std::string key = std::to_string(s.kind) + " " + std::to_string(s.key) + " " +
                                        std::to_string(s.function) + " " +
                                        std::to_string(s.modifiers);
                // emplace() returns the earlier entry if the key is taken. The same command may
                // thus appear twice with its key, but a different command with that key fails.
                const auto before = keys.emplace(key, command->name->name).first;
                EXPECT_EQ(before->second, command->name->name) << "the same key";
            }
            // The target decides whose class is asked: the view's for "owner", the window's for
            // "window", and otherwise that of the object bound to the target's name.
            zubclass* const receiver = command->target == "owner"_sym ? object_class(view)
                                       : command->target == "window"_sym
                                           ? class_findbyname("nobox"_sym, "jwind"_sym)
                                           : object_class(command->target->thing);
            // A command counts as known if the class has a method or an attribute of that name, as
            // a setting may be switched through its attribute alone.
            const bool known = class_mess(receiver, command->name) != nullptr ||
                               class_attr_get(receiver, command->name) != nullptr;
            EXPECT_TRUE(known || !item->enabled);
            if (!known)
                waiting.insert(command->name->name);
        });
    }
    // What is still to come. Whoever builds one of these takes it out.
    std::string names;
    // Each name is followed by a blank, the last one too, so the expected text also ends with one.
    for (const std::string& each : waiting)
        names += each + " ";
    EXPECT_EQ(names, "addexistingfile addnewfile consolidate deconsolidate "
                     "dupeproject exportkdev "
                     "projectsearchpaths "
                     "reloadproject "
                     "showopenactions showprojectfolder "
                     "showprojectinspector snapshot ");
}

TEST_F(OfferedMenus, HaveSomebodyWhoFillsTheirLists) {
    _patcherview* const view = show(new_patcher());
    // The loop runs over a member of a temporary, which the language keeps alive until the loop
    // ends. Commands whose list is filled by somebody other than the owner pass unchecked.
    for (const auto& [name, command] : Interface().commands)
        EXPECT_TRUE(command["enumtarget"] != "owner" ||
                    zgetfn(view, gensym(command["enummsg"].toString().toRawUTF8())))
            << name;
}

TEST_F(OfferedMenus, UngroupOnlyWhatIsGrouped) {
    _jpatcher* const patcher = new_patcher();
    atom boxes[2];
    for (int i = 0; i < 2; ++i)
        atom_setobj(&boxes[i],
                    new_box(patcher, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})"));
    _patcherview* const view = show(patcher);
    // The patcher is unlocked before the boxes are selected, as grouping is a matter of editing.
    object_attr_setchar(view, "locked"_sym, 0);
    view->canvas->setSelectedBoxes(2, boxes);
    // The answer is for the view as it is at that moment, so it has to be asked again after each
    // change.
    const auto offers = [view](const char* name) {
        return jcommand_getenable(jcommand_lookup(gensym(name)), view);
    };
    EXPECT_EQ(offers("boxgroup_create"), 1);
    EXPECT_EQ(offers("boxgroup_delete"), 0);
    atom done;
    object_method_typed(view, "boxgroup_create"_sym, 0, nullptr, &done);
    // The test leaves the selection alone after grouping, so it is the new group that makes the
    // difference between 0 and 1.
    EXPECT_EQ(offers("boxgroup_delete"), 1);
}

TEST_F(OfferedMenus, OnlyEditTextsWhileAFileDialogIsOpen) {
    // Reads the flag of the command's first item, so the command must be in some menu, and the
    // menus must have been set since the last change.
    const auto enabled = [](const char* name) {
        return jcommand_lookup(gensym(name))->items->front()->enabled != 0;
    };
    // The order matters: the pass with false comes last and leaves the override switched off for
    // the tests that follow.
    for (const bool open : {true, false}) {
        interface_editmenuoverride_enable(open);
        interface_setmenus_forwindow(nullptr, nullptr);
        EXPECT_EQ(enabled("newjpatcher"), !open);
        EXPECT_EQ(enabled("copy"), open);                       // there is no window
        const long id = jcommand_lookup("probeenable"_sym)->id; // it has no effect here
        // Disabled items aren't enough, since a command can also arrive by its id. While the
        // dialog is open it has to be refused with an error, and afterwards it has to go through
        // again.
        EXPECT_EQ(interface_process(id, nullptr) == KERR_GENERIC, open);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
