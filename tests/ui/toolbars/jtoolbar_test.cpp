// What an interface file makes of its toolbars, compared whole with records.txt and clicks.txt.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/fromjson.h"
#include "tests/support/kept.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/offered.h"
#include "tests/view/support/view.h"
#include "ui/menus/interfacefile.h"
#include "ui/toolbars/jtoolbar.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <sstream>

namespace {

// Covers the odd cases along with the plain ones: "both" names a command and a menu, "twice" is
// given to two toolbars, "still" has two lists of commands, and some entries lack an id, a class
// or any commands. The bar "all" holds one of each kind of item, separators, a number and a name
// that nothing defines.
constexpr char s_interface[] = R"({
    "commands": [
        {"message": "cut", "label": "Cut", "target": "tooltarget"},
        {"message": "lit", "label": "Lit", "target": "tooltarget", "flags": 16},
        {"message": "mine", "label": "Mine", "target": "owner"},
        {"message": "both", "label": "Both", "target": "tooltarget"},
        {"message": "listed", "label": "Listed", "target": "tooltarget",
         "enumtarget": "owner", "enummsg": "list"}],
    "menus": [
        {"id": "both", "label": "Menu of Both", "commands": ["cut"]},
        {"id": "tools", "label": "Tools", "commands": ["lit", "cut"]},
        {"id": "kept", "label": "Kept", "commands": ["cut", "listed"], "flags": 8},
        {"id": "nothing", "label": "Nothing", "commands": []}],
    "controls": [
        {"id": "dial", "classname": "knob", "label": "Dial", "updatemessage": "changed",
         "target": "tooltarget", "extra": "more", "length": 70, "minlength": 30,
         "enabler": "mine", "color": "red", "flags": 5, "initial": 0.5, "min": -2, "max": 9},
        {"id": "plain", "classname": "knob"},
        {"id": "unnamed"}, {"classname": "nobody"}],
    "commandgroups": [{"id": "some", "commands": ["cut", "lit"]}, {"id": "none"},
                      {"commands": ["mine"]}],
    "toolbars": [
        {"id": "all", "flags": 3,
         "commands": ["cut", "lit", "mine", "both", "tools", "kept", "nothing", "dial", "plain",
                      "-", "--", 7, "unknown"]},
        {"id": "twice", "commands": ["cut"]}, {"id": "twice", "commands": ["lit", "-"]},
        {"id": "still", "commands_runtime": ["lit"], "commands": ["cut"]},
        {"id": "empty", "commands": []}, {"id": "without"}, {"commands": ["cut"]}],
    "toolbargroups": [
        {"id": "window", "toolbar": "all", "toptoolbar": "twice", "lefttoolbar": "l",
         "righttoolbar": "r"},
        {"id": "bare"}, {"toolbar": "all"}]})";

// Names are put in quotes, so an empty one reads '' and can't be mistaken for null.
std::string text(const symbol* s) {
    return s ? "'" + std::string(s->name) + "'" : "null";
}

// Somebody whose commands are enabled by their names.
struct answerer {
    object ob;
    // Points to the string of the fixture, which has to outlive this object. All methods write to
    // it, so it keeps the order of what came in.
    std::string* heard;
};

// Only "mine" is off. The others answer 5 and not 1, so the text shows whether the number is
// passed on as it is.
long updatecommand(answerer* x, symbol* command, long*) {
    *x->heard += "    is asked for " + text(command) + "\n";
    return command == "mine"_sym ? 0 : 5;
}

// Clears the entries before it adds one, so the menu has a single "Entry" however often it is
// asked for.
void list(answerer* x, t_jmenu* menu, _jcommand* command) {
    *x->heard += "    lists\n";
    jmenu_clearenums(menu, command);
    jmenu_addenum(menu, command, "Entry");
}

// Takes the messages that have no method of their own, which is how a command arrives here. Only
// the number of arguments is noted.
void hear_any(answerer* x, symbol* message, long count, atom*) {
    *x->heard += "    gets " + text(message) + " with " + std::to_string(count) + "\n";
}

// Reads the interface above before each test and puts a listening object behind the name
// "tooltarget". What that object hears is collected in a string, which a test can empty between
// two acts.
class ToolbarRecords : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        jmenu_init();
        _dictionary* const interface = parse(s_interface);
        jmenu_interface_fromdictionary(interface);
        // The dictionary is freed before any test looks at the records, so they can't lean on it.
        object_free(interface);
        // Fetches what was posted while reading and drops it, so it isn't taken for the result of
        // a first click.
        posted();
        // Static, as the class is registered once and then serves all tests of this fixture.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("toolanswerer", nullptr, nullptr, sizeof(answerer), nullptr, 0);
            class_addmethod(made, (method)updatecommand, "updatecommand", ATYPE_CANT, 0);
            class_addmethod(made, (method)list, "list", ATYPE_CANT, 0);
            class_addmethod(made, (method)hear_any, "anything", ATYPE_GIMME, 0);
            class_register("nobox"_sym, made);
            return made;
        }();
        // The string is set before the name is bound, so nobody can reach the object while it has
        // nowhere to write.
        target = (answerer*)object_alloc(c);
        target->heard = &heard;
        "tooltarget"_sym->thing = &target->ob;
    }
    // The name is unbound before the object is freed, so it never refers to one that is gone.
    void TearDown() override {
        "tooltarget"_sym->thing = nullptr;
        object_free(target);
        ViewTest::TearDown();
    }

    // Name and label are asked for through the functions, the rest is read from the item. An item
    // may lack a command, a menu or a control, and each of these is then written as null.
    static std::string describe_item(_jtoolbaritem* item) {
        symbol *name = nullptr, *label = nullptr;
        jtoolbaritem_getname(item, &name);
        jtoolbaritem_getlabel(item, &label);
        return text(item->name) + ": name " + text(name) + " label " + text(label) + " command " +
               text(item->command ? item->command->name : nullptr) + " menu " +
               text(item->menu ? item->menu->id : nullptr) + " control " +
               text(item->control ? item->control->id : nullptr) + " drags " + text(item->dragrole);
    }

    answerer* target = nullptr;
    std::string heard;
};

} // namespace

// Writes down every record by name, among them names that don't exist, and compares the whole.
// Then come rules that concern single objects: two bars of one name, what is left after freeing,
// and the messages of an item.
TEST_F(ToolbarRecords, AreWhatTheInterfaceFileSays) {
    std::ostringstream all;
    for (const char* const name : {"all", "twice", "still", "empty", "without", ""}) {
        const jtoolbar* const bar = jtoolbar_lookup(gensym(name));
        // No toolbar in the file has the flags 77, so this number in the text means that they were
        // left untouched.
        long flags = 77;
        const long known = jtoolbar_lookup_flags(gensym(name), &flags);
        all << "toolbar '" << name << "'" << (bar ? "" : " isn't there") << ", " << known
            << ", flags " << flags << "\n";
        if (bar)
            all << "  id " << text(bar->id) << "\n";
        // Captures nothing, so it can be turned into a plain function pointer and passed as a
        // method. The stream comes in as the argument instead.
        const auto tell = [](_jtoolbaritem* item, std::ostringstream* to) {
            *to << "  " << describe_item(item) << "\n";
        };
        // Called for a name without a toolbar as well, with null for the bar.
        jtoolbar_funall((jtoolbar*)bar, (method)(void (*)(_jtoolbaritem*, std::ostringstream*))tell,
                        &all);
    }
    // "bare" has an id and nothing else, and "other" isn't in the file at all, so the text tells
    // an empty group from a missing one.
    for (const char* const name : {"window", "bare", "other"}) {
        const jtoolbargroup* const group = jtoolbargroup_lookup(gensym(name));
        all << "group '" << name << "'" << (group ? "" : " isn't there") << "\n";
        if (group)
            all << "  id " << text(group->id) << "\n  bottom " << text(group->bottom) << "\n  top "
                << text(group->top) << "\n  left " << text(group->left) << "\n  right "
                << text(group->right) << "\n";
    }
    // "plain" has a class but no further settings, so its lines record the defaults. "unnamed" has
    // an id but no class.
    for (const char* const name : {"dial", "plain", "unnamed"}) {
        const _jcontrol* const control = jcontrol_lookup(gensym(name));
        all << "control '" << name << "'" << (control ? "" : " isn't there") << "\n";
        if (control)
            all << "  id " << text(control->id) << "\n  label " << text(control->label)
                << "\n  class " << text(control->classname) << "\n  update "
                << text(control->updatemessage) << "\n  target " << text(control->target)
                << "\n  extra " << text(control->extra) << "\n  length " << control->length
                << ", at least " << control->minlength << "\n  from " << control->min << " to "
                << control->max << ", first " << control->initial << "\n  enabler "
                << text(control->enabler) << "\n  color " << text(control->color) << "\n  flags "
                << control->flags << "\n";
    }
    // Each command is tried in each group: one that has two of the three, one without a list and
    // one that doesn't exist.
    for (const char* const group : {"some", "none", "other"})
        for (const char* const command : {"cut", "lit", "mine"})
            all << "commands of '" << group << "': " << command << " "
                << jcommandgroup_contains(gensym(group), gensym(command)) << "\n";
    expect_stored("tests/ui/toolbars/records.txt", all.str());

    // A freed bar makes room, but only for itself.
    jtoolbar* const older = jtoolbar_new("freed"_sym, 0, nullptr);
    // Takes over the name while the older bar is still alive. Freeing the older one then mustn't
    // remove the newer from the lookup, and only freeing the newer leaves the name without a bar.
    jtoolbar* const newer = jtoolbar_new("freed"_sym, 0, nullptr);
    object_free(older);
    EXPECT_EQ(jtoolbar_lookup("freed"_sym), newer);
    object_free(newer);
    EXPECT_EQ(jtoolbar_lookup("freed"_sym), nullptr);
    // Makes and frees a bar with a command, a separator and a menu, and expects nothing to stay
    // behind.
    EXPECT_FALSE(keeps_something([] {
        std::vector<atom> names{symbol_atom("cut"), symbol_atom("-"), symbol_atom("tools")};
        object_free(jtoolbar_new("freed"_sym, (long)names.size(), names.data()));
    }));

    // Others ask by messages.
    _jtoolbaritem* const item = jtoolbaritem_new("tools"_sym);
    symbol *name = nullptr, *label = nullptr;
    object_method(item, "getname"_sym, &name);
    object_method(item, "getlabel"_sym, &label);
    EXPECT_EQ(name, "lit"_sym);
    EXPECT_EQ(label, "Tools"_sym);
    // Set as an attribute and read as a field, to see that both are the same.
    object_attr_setsym(item, "dragrole"_sym, "command"_sym);
    EXPECT_EQ(item->dragrole, "command"_sym);
    object_free(item);
}

// Asks every item of the bar "all" for its state, clicks it and holds it, and records what the
// target hears and what is posted.
TEST_F(ToolbarRecords, ActOnTheirTarget) {
    if (!runs_on_display())
        return;
    std::string all;
    // A copy of the list, so the loop doesn't depend on what a click might do to the bar.
    const std::vector<_jtoolbaritem*> items = *jtoolbar_lookup("all"_sym)->items;
    // Empties what was heard as it writes it down, so each act is followed only by its own lines.
    // What was posted comes after what was heard, whichever happened first.
    const auto take = [&] {
        all += std::exchange(heard, "");
        if (const std::string lines = posted(); !lines.empty())
            all += "    posts " + lines + "\n";
    };
    for (_jtoolbaritem* const item : items) {
        all += text(item->name) + "\n";
        // Once with the target as the owner and once with none, which matters for commands that
        // are addressed to "owner".
        for (void* const owner : {(void*)target, (void*)nullptr}) {
            // Both start at 7, so a 7 in the text shows that the item left them alone.
            long state = 7, enabled = 7;
            const long result = jtoolbaritem_getstatus(item, owner, &state, &enabled);
            // Asked again without room for the answers, which has to work too. If the target is
            // asked this time as well, it is noted twice.
            jtoolbaritem_getstatus(item, owner, nullptr, nullptr);
            all += std::string("  ") + (owner ? "with" : "without") + " an owner: state " +
                   std::to_string(state) + " enabled " + std::to_string(enabled) + ", " +
                   std::to_string(result) + "\n";
            take();
        }
        all += "  clicked\n";
        jtoolbaritem_processclick(item, nullptr, target, 0, 300, 200);
        take();
        all += "  held\n";
        // A menu opens on holding only if its flags allow it and it has entries. "nothing" has no
        // commands, so it is handled like an item without a menu.
        const bool opens =
            item->menu && !(item->menu->flags & MENU_NO_HOLD) && !item->menu->items->empty();
        if (opens) {
            // The first time the menu is only read: the click runs inside, and what the menu would
            // offer is written down.
            all += "    offers " +
                   offered([&] {
                       jtoolbaritem_processclick(item, nullptr, target, 1, 300, 200);
                   }) +
                   "\n";
            // What the target heard while the menu was read is dropped, so the lines that follow
            // belong to the choice alone.
            heard.clear();
            // Settles the answer before the menu is opened by the click below.
            choose("Cut");
        }
        // Items that open no menu are held as well, without a choice made ready for them.
        jtoolbaritem_processclick(item, nullptr, target, 1, 300, 200);
        take();
    }
    expect_stored("tests/ui/toolbars/clicks.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
