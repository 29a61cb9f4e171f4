// What the program's own windows are made of, and who answers for their commands.
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/inspector/support/inspected.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/filepreferences.h"
#include "ui/dialogs/midisetup.h"
#include "ui/inspector/singleinspector.h"
#include "ui/menus/jmenu.h"
#include "ui/userinterface.h"
#include "ui/viewers/tapwindow.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <functional>
#include <set>

using OwnWindows = ShownTest;

// Checks how the program's own windows begin, what they hold once opened, and who decides whether
// a command can be used. Attributes, boxes and titles are written into a text and compared with a
// stored one, so a changed default shows as a changed line. The command tests use two small
// classes whose objects answer with different numbers, which tells a window and its owner apart.
// The last test opens several windows and finds the patcher of each by comparing the patchers
// before and after.
static void do_nothing(object*) {
}

TEST_F(OwnWindows, BeginAsStored) {
    const auto tell = [this](const char* what, void* patcher) {
        note(what);
        for (const char* const name :
             {"title", "toolbarid", "toolbarvisible", "locked", "presentation", "enablehscroll",
              "enablevscroll", "defrect", "locked_bgcolor", "editing_bgcolor", "noedit"})
            note("  " + std::string(name) + " " + describe(patcher, name));
    };
    object* const patcher = toolwindow_newpatcher({10, 20, 310, 220}, "Two Words", "texteditor");
    _jpatcher* const panel = toolwindow_newpanel({30, 40, 100, 80}, "toolbar_active_unique"_sym);
    tell("a window", patcher);
    tell("a panel", panel);
    object* const view = toolwindow_newview(patcher, panel, true);
    ASSERT_NE(view, nullptr);
    EXPECT_EQ(object_attr_getobj(view, "owner"_sym), panel);
    EXPECT_EQ(object_attr_getobj(view, "patcher"_sym), patcher);
    object_free(view);

    _dictionary* const more = dictionary_new();
    dictionary_appendsym(more, "hint"_sym, "a hint"_sym);
    bool gone = false;
    // Attached before the dictionary is handed over, to learn when it is freed. toolwindow_newbox
    // frees it itself, so a caller must not use or free it afterwards.
    Listener listener([&](symbol* message, void*, void*) { gone |= message == "free"_sym; });
    listener.attach(more);
    _jbox* const box = toolwindow_newbox(patcher, "viewbox", {1, 2, 30, 40}, more);
    EXPECT_TRUE(gone);
    ASSERT_NE(box, nullptr);
    note("a box " + describe(box, "patching_rect") + " " + describe(box, "hint") + " " +
         object_classname(box)->name);
    for (const char* const name : {"verse", "two words", "", " "})
        note("'" + toolwindow_titlewithname("Mappings in %s", name) + "'");
    expect_stored("tests/ui/windows/toolwindows.txt", all);

    // Begins as 5, so that the 1 below must have been written by the command.
    atom answer = long_atom(5);
    toolwindow_command<object, do_nothing>(nullptr, nullptr, 0, nullptr, &answer);
    EXPECT_EQ(describe(1, &answer), "l1");
    EXPECT_EQ(toolwindow_always(nullptr, nullptr), 1);
    // With no object, or a patcher without a window, there is nothing to refresh, and the call
    // must simply return.
    toolwindow_refreshcommands(nullptr);
    toolwindow_refreshcommands(patcher); // which no window shows
    object_free(patcher);
    object_free(panel);
}

// Who answers for a command: the object itself, its owner or its patcher.
namespace {

using CommandsOfOwners = ViewTest;

// One layout for both classes of make(). The object header comes first, and obex is found by the
// offset that make() gives to the classes.
struct answering {
    object ob;
    void* obex;
    long can; // its command "play"
};

// Decides for the window's commands "play" and "stop" alike, whichever is asked for.
long can_play(answering* x, symbol*) {
    return x->can;
}

// The owner's side of the question. It sets handled to 1 for the command it knows and otherwise
// leaves it alone; the caller must go by handled, so the 7 must not turn up as an answer.
long updatecommand(answering* x, symbol* command, long* handled) {
    if (command != "play"_sym)
        return 7; // which counts for nothing
    *handled = 1;
    return x->can;
}

// The first argument picks the class: the window's has the two commands, the owner's has
// "updatecommand". Both classes are made once, on the first call, and get their methods before
// they are registered.
answering* make(bool owns, long can) {
    static zubclass* const classes[] = {
        class_new("answeringwindow", nullptr, nullptr, sizeof(answering), nullptr, 0),
        class_new("answeringowner", nullptr, nullptr, sizeof(answering), nullptr, 0)};
    static const bool made = [] {
        for (zubclass* const c : classes)
            class_obexoffset_set(c, offsetof(answering, obex));
        for (const char* const name : {"play", "stop"})
            class_addcommand(
                classes[0], (method) + [](void*) {}, (method)can_play, nullptr, name);
        class_addmethod(classes[1], (method)updatecommand, "updatecommand", ATYPE_CANT, 0);
        for (zubclass* const c : classes)
            class_register("nobox"_sym, c);
        return true;
    }();
    (void)made;
    auto* const x = (answering*)object_alloc(classes[owns]);
    x->can = can;
    return x;
}

} // namespace

TEST_F(CommandsOfOwners, AreAnsweredByWhoeverKnowsThem) {
    answering *const window = make(false, 3), *const owner = make(true, 2);
    // handled starts at -1, so the mark appears when somebody has set it to 1 and not from a
    // leftover value.
    const auto asked = [](auto... arguments) { // "3!" when somebody has answered
        long handled = -1;
        const long answer = commandenabled_withowner(arguments..., &handled);
        return std::to_string(answer) + (handled == 1 ? "!" : "");
    };
    // The window says 3 and the owner 2. Without an owner the window decides; for "play" the owner
    // does, with the mark; for "stop" the owner gives 7 unhandled, so the window's 3 stands.
    EXPECT_EQ(asked(window, nullptr, "play"_sym), "3");
    EXPECT_EQ(asked(window, &owner->ob, "play"_sym), "2!");
    EXPECT_EQ(asked(window, &owner->ob, "stop"_sym), "3");
    EXPECT_EQ(asked(window, &window->ob, "play"_sym), "3") << "it answers nothing as an owner";
    EXPECT_EQ(commandenabled_withowner(window, &owner->ob, "play"_sym, nullptr), 2);

    long handled = -1;
    // The window is asked by its own commands here. It doesn't know "rewind", so the result is 0
    // and handled stays at -1; for "stop" the result is 3 and handled becomes 1, unless the
    // pointer is null.
    EXPECT_EQ(owner_updatecommand(window, "rewind"_sym, &handled), 0);
    EXPECT_EQ(handled, -1);
    EXPECT_EQ(owner_updatecommand(window, "stop"_sym, &handled), 3);
    EXPECT_EQ(handled, 1);
    EXPECT_EQ(owner_updatecommand(window, "stop"_sym, nullptr), 3);
    object_free(window);
    object_free(owner);
}

TEST_F(CommandsOfOwners, SayWhichStepOfAPatcherTheyUndo) {
    read_interface();
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "viewbox", "{}");
    void* const controller = patcher->controller;
    // Lists for undo and redo whether the step is possible and, if so, the text of its menu item,
    // which must name the transaction.
    const auto offered = [&] {
        std::string all;
        for (symbol* const each : {"undo"_sym, "redo"_sym}) {
            const long can = patcherstep_isenabled(controller, each);
            all += std::string(each->name) + " " + std::to_string(can);
            if (can)
                all +=
                    " '" + std::string(jmenuitem_text(jcommand_lookup(each)->items->front())) + "'";
            all += ", ";
        }
        return all;
    };
    EXPECT_EQ(patcherstep_isenabled(nullptr, "undo"_sym), 0);
    patcherstep_run(nullptr, "undo"_sym);
    EXPECT_EQ(offered(), "undo 0, redo 0, ");
    atom object = object_atom(box), hint = symbol_atom("new");
    // What happens between begin and end becomes a single step, and its name turns up in the menu
    // text.
    jpatchercontroller_begintransaction(controller, "Write a Hint");
    jpatchercontroller_setattr(controller, 1, &object, "hint"_sym, -1, 1, &hint);
    jpatchercontroller_endtransaction(controller);
    EXPECT_EQ(offered(), "undo 1 'Undo Write a Hint', redo 0, ");
    patcherstep_run(controller, "undo"_sym);
    EXPECT_EQ(describe(box, "hint"), "s");
    EXPECT_EQ(offered(), "undo 0, redo 1 'Redo Write a Hint', ");
    patcherstep_run(controller, "redo"_sym);
    EXPECT_EQ(describe(box, "hint"), "snew");
}

// Each of them as it opens.
using OpenedWindows = InspectorTest;

TEST_F(OpenedWindows, HoldWhatIsStored) {
    if (!runs_on_display())
        return;
    jwind_initclass();
    // An earlier test in the same process may have registered these classes; they are looked up by
    // name so as not to register them twice.
    if (!class_findbyname("nobox"_sym, "filepreferences"_sym))
        filepreferences_initclass();
    if (!class_findbyname("nobox"_sym, "sysmidi"_sym))
        sysmidi_initclass();
    sysmidi_ui_initclass();
    sysmidi_createinstance();
    const auto patchers = [] {
        std::set<_jpatcher*> all;
        jpatcher_each([&all](_jpatcher* each) { all.insert(each); });
        return all;
    };
    _jbox* const slider = new_box(view->patcher, "slider", "{}");
    void* const dictionary = object_new("box"_sym, "dvwindow"_sym);
    const std::pair<const char*, std::function<void()>> windows[] = {
        {"of folders", filepreferences_showsearchpath},
        {"of MIDI", midisetup_show},
        {"of watchpoints", tapcontroller_show},
        {"of a dictionary", [=] { object_method(dictionary, "dblclick"_sym); }},
        {"of one object", [=] { singleinspector_new(slider); }},
    };
    std::string all;
    for (const auto& [name, open] : windows) {
        SCOPED_TRACE(name);
        // Taken right before opening, so that the difference is what the window has brought; the
        // test insists on exactly one new patcher.
        const std::set<_jpatcher*> before = patchers();
        open();
        handle_messages(30);
        settle();
        std::set<_jpatcher*> made = patchers();
        for (_jpatcher* const each : before)
            made.erase(each);
        ASSERT_EQ(made.size(), 1u);
        _jpatcher* const patcher = *made.begin();
        auto* const shown = (_patcherview*)jpatcher_get_firstview(patcher);
        ASSERT_NE(shown, nullptr);
        all += std::string(name) + "\n";
        for (const char* const each : {"title", "toolbarid", "locked_bgcolor", "defaultfocusbox"})
            all += std::string("  ") + each + " " + describe(patcher, each) + "\n";
        all += "  at " + describe(shown, "rect") + "\n";
        // Flags and commands are written down just when they are on, so one that is missing from
        // the stored text is off.
        for (const char* const each :
             {"hasgrow", "haszoom", "hasminimize", "hasclose", "hasmenu", "floating"})
            if (object_attr_getchar(shown->holder, gensym(each)))
                all += std::string("  ") + each + "\n";
        all += "  can";
        for (const char* const each :
             {"windsave", "windsaveas", "savecoll", "saveastemplate", "exportimage", "lock",
              "presentation", "grid", "zoomin", "fullscreen", "selectall", "paste", "add_slider",
              "find", "sidebar", "mapmidi", "showparameters"})
            if (object_commandenabled(shown, gensym(each)))
                all += std::string(" ") + each;
        all += "\n";
        for (void* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box)) {
            all += "  " + saved_box((_jbox*)box) + "\n";
            // Boxes without this attribute get no such line.
            if (object_attr_get(box, "rowheight"_sym))
                all += "    rowheight " + describe(box, "rowheight") + "\n";
        }
        // Frees the patcher before the next round, so one window's patcher isn't there when the
        // next is opened.
        object_free(patcher);
        settle();
    }
    object_free(dictionary);
    object_free(sysmidi_getinstance());
    expect_stored("tests/ui/windows/opened.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
