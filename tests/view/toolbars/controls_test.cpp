// The controls of toolbars: what they show, whether it is painted anew, and what they tell whoever
// owns the view, as it stands in controlsteps.txt.
//
//     window snapshots           one with these toolbars
//     owner 1                    its view has an owner in this state, who answers all; or "none",
//                                or "exports", who exports patchers
//     look autosavesnapshot      at this one, which is compared from here on
//     state 0                    the owner's, of which it tells
//     can 0                      whether the owner does what the toolbars ask for
//     click 20 10                there on it, "alt", "right" or "double"; also "move", and "away"
//     choose `200%`              from the menu that the next click opens, and tells its entries;
//                                without a name: nothing
//     mixer                      the patcher has one, as the audio engine makes it; "mixer none"
//     set started 1              an attribute of the mixer
//     beats 3                    in a bar of the transport; "at 2": its second one is played
//     pass 600                   milliseconds
//     type `some words`          into its field; also "key return", "key escape"
//     focus canvas               or "nothing"
//     refresh                    the toolbars are made anew
//     title `Two voices`         of the patcher
//     zoom 1.5                   of the view
//     export stage               the owner's target
//     theme light.zubtheme       the colours
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/painted/recorder.h"
#include "tests/support/stored.h"
#include "tests/support/toldstory.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "ui/windows/ownercommands.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/itm.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <cstddef>
#include <tuple>

namespace {

// Collects what the owner, the mixer and the menus report, a line each. It is emptied whenever the
// story asks what was told, so each step has only its own lines.
std::string s_told;
// One answer for the commands of owner and mixer alike; each story starts with 1 again.
long s_can = 1;

// What the view gets as its owner. The class reaches obex and remotetarget by their offsets; state
// is no attribute and is read and set through messages.
struct controlowner {
    object ob;
    void* obex;
    long state;
    symbol* remotetarget;
};

void tell(const std::string& line) {
    s_told += line + "\n";
}

long get_state(controlowner* x) {
    return x->state;
}
// Reached only by the message. The story's own word "state" writes the field directly, so a line
// here means that a toolbar has set it.
void set_state(controlowner* x, long state) {
    x->state = state;
    tell("the owner gets the state " + std::to_string(state));
}
void search(controlowner*, const char* text) {
    tell("the owner searches '" + std::string(text) + "'");
}
// Makes a new list with new strings at each call and keeps no pointer to it. One name has a blank
// in it and is also the target that take_owner sets at first.
void* get_targets(controlowner*) {
    _linklist* const targets = linklist_new();
    for (const char* const name : {"desk", "big stage"})
        linklist_append(targets, string_new(name));
    return targets;
}
void choose_target(controlowner*, symbol* name) {
    tell("the owner exports to '" + std::string(name->name) + "'");
}
// Shared by the commands of the owner's class; the name passed in tells which one it was.
void run_command(controlowner*, symbol* name, long, atom*, atom*) {
    tell("the owner does " + std::string(name->name));
}
long can_run(controlowner*, symbol*) {
    return s_can;
}

// The toolbars look at the class: the one that exports patchers can do so.
zubclass* new_ownerclass(const char* name) {
    // The classes made here differ in nothing but their name, so whatever the toolbars do
    // differently comes from that.
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(controlowner), nullptr, 0);
    class_obexoffset_set(c, offsetof(controlowner, obex));
    class_addattr(c, attr_offset_new("remotetarget", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(controlowner, remotetarget)));
    for (const char* const command :
         {"titleenabler", "autosavesnapshotenabler", "sidebarsearchbarenabler", "closesidebar"})
        class_addcommand(c, (method)run_command, (method)can_run, nullptr, command);
    const messagerow messages[] = {
        {"getautosavesnapshotstate", (method)get_state},
        {"setautosavesnapshotstate", (method)set_state},
        {"performsearch", (method)search},
        {"gettargets", (method)get_targets},
        {"updatecommand", (method)owner_updatecommand},
    };
    class_addmessages(c, messages);
    // Apart from the table, because its argument has to be declared as a symbol; the 0 ends the
    // list of types.
    class_addmethod(c, (method)choose_target, "krevremote", ATYPE_SYM, 0);
    class_register("nobox"_sym, c);
    return c;
}

// The attributes of the audio engine's mixer that a story can set or a toolbar may read, without
// any engine behind them.
struct controlmixer {
    object ob;
    void* obex;
    long started, exclusivepatcher;
    symbol *missing, *uniquename;
};

// Without an argument -1 is told, so the story shows whether the toolbar said which state it wants
// or left it open. The value goes in through the attribute, just as "set started 1" does, and not
// straight into the field.
void switch_power(controlmixer* x, symbol*, long count, atom* atoms, atom*) {
    const long on = count > 0 ? atom_getlong(atoms) : -1;
    tell("the mixer is switched to " + std::to_string(on));
    object_attr_setlong(x, "started"_sym, on);
}

controlmixer* new_mixer() {
    // The class is made at the first call and shared by the mixers after it, as it may be
    // registered only once.
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("controlmixer", nullptr, nullptr, sizeof(controlmixer), nullptr, 0);
        class_obexoffset_set(c, offsetof(controlmixer, obex));
        const std::tuple<const char*, symbol*, size_t> attributes[] = {
            {"started", "long"_sym, offsetof(controlmixer, started)},
            {"exclusivepatcher", "long"_sym, offsetof(controlmixer, exclusivepatcher)},
            {"missing", "symbol"_sym, offsetof(controlmixer, missing)},
            {"uniquename", "symbol"_sym, offsetof(controlmixer, uniquename)},
        };
        for (const auto& [name, type, offset] : attributes)
            class_addattr(c, attr_offset_new(name, type, 0, nullptr, nullptr, (long)offset));
        class_addcommand(c, (method)switch_power, (method)can_run, nullptr, "audiopower");
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const x = (controlmixer*)object_alloc(made);
    x->missing = ps_;
    x->uniquename = "song"_sym;
    object_register("nobox"_sym, nullptr, x);
    return x;
}

// Goes through the components depth first and takes those that present themselves as menu entries,
// such as "200%, ticked". One without a handler is passed over, but its children are still looked
// at, since entries may lie several levels down.
std::vector<std::string> entries_of(const juce::Component& menu) {
    std::vector<std::string> all;
    for (juce::Component* const child : menu.getChildren()) {
        juce::AccessibilityHandler* const handler = child->getAccessibilityHandler();
        if (handler && handler->getRole() == juce::AccessibilityRole::menuItem)
            all.push_back(handler->getTitle().toStdString() +
                          (handler->getCurrentState().isChecked() ? ", ticked" : "") +
                          (child->isEnabled() ? "" : ", disabled"));
        const std::vector<std::string> inner = entries_of(*child);
        all.insert(all.end(), inner.begin(), inner.end());
    }
    return all;
}

// All that the next menu offers, with its place beside the component that opens it.
void choose_from(juce::Component& opener, const std::string& text) {
    juce::Desktop::setMousePosition({5000, 5000}); // it would close the menu
    do_in_turn({[&opener, text] {
        juce::Component* const open = juce::Component::getCurrentlyModalComponent();
        // No menu yet: false says that this is still to be done.
        if (!open)
            return false;
        // Measured from the opener, so that the place does not depend on where the window stands
        // on the display.
        tell("a menu at " +
             (open->getScreenPosition() - opener.getScreenPosition()).toString().toStdString());
        for (const std::string& line : entries_of(*open))
            tell("  " + line);
        juce::AccessibilityHandler* const entry = find_entry(*open, text);
        // Pressed through its accessibility action, without the mouse. When nothing fits, the menu
        // is dismissed, as it would otherwise stay open and modal for the steps that follow.
        if (entry)
            entry->getActions().invoke(juce::AccessibilityActionType::press);
        else
            juce::PopupMenu::dismissAllActiveMenus();
        return true;
    }});
}

// Holds what the steps of a story share: the window's view, its owner and mixer, and the name of
// the item looked at. The steps come from a file and are carried out by the verbs of the test
// below.
class ToolbarControls : public ViewTest {
protected:
    using Words = ToldStory::Words;

    void SetUp() override {
        ViewTest::SetUp();
        [[maybe_unused]] static const bool transports = (itm_initclass(), true);
        read_interface();
        load_theme("default.zubtheme");
    }
    static void settle() {
        for (int i = 0; i < 3; ++i) {
            sched_dequeue();
            handle_messages(30);
        }
    }
    // Looked up at each use and not kept, because the items are replaced when the toolbars are
    // made anew. Null before a window is open or an item has been named.
    juce::Component* item() const {
        return view && !name.empty() ? view->frame->getToolbarItemForCommand(gensym(name.c_str()))
                                     : nullptr;
    }
    // Accepts a number for the state, "exports" or "none". The view gets its new owner, or null,
    // before the old one is freed, so that it does not hold a pointer to an object that is gone.
    void take_owner(const std::string& which) {
        static zubclass *const plain = new_ownerclass("controlowner"), *const exporting =
                                                                           new_ownerclass(
                                                                               "krevpatcher");
        controlowner* const before = std::exchange(owner, nullptr);
        if (which != "none") {
            owner = (controlowner*)object_alloc(which == "exports" ? exporting : plain);
            // The word "exports" is no number and gives 0 here; "1" gives 1.
            owner->state = std::atol(which.c_str());
            owner->remotetarget = "big stage"_sym;
            object_register("nobox"_sym, nullptr, owner);
        }
        // The patcher itself knows only an owner that exports; in the other cases this has to be
        // cleared, or it would point to the one freed below.
        view->patcher->owner = which == "exports" ? &owner->ob : nullptr;
        object_attr_setobj(view, "owner"_sym, owner);
        if (before)
            object_free(before);
        // For one that exports, the toolbars are built again; for others it is enough that the
        // existing items look again.
        object_method(view, which == "exports" ? "refreshtoolbars"_sym : "invalidatetoolbar"_sym);
    }
    // May be called with no window open, as at the start of the first story. The owner goes first,
    // while there is still a view to take it from; the view's pointer is cleared before its
    // patcher is freed.
    void close() {
        if (!view)
            return;
        take_owner("none");
        object_free(std::exchange(view, nullptr)->patcher);
    }

    controlowner* owner = nullptr;
    _patcherview* view = nullptr;
    controlmixer* mixer = nullptr; // the patcher's
    std::string name;
};

} // namespace

TEST_F(ToolbarControls, DoWhatIsStored) {
    if (!runs_on_display())
        return;
    ToldStory story;
    // Runs at the start of a story, so that no window, item or answer is left over from the one
    // before.
    story.begin = [&] {
        close();
        name.clear();
        s_can = 1;
    };
    // Settles first, so that messages still on their way count for the step that caused them. What
    // the objects posted comes after what they told.
    story.told = [&] {
        settle();
        return std::exchange(s_told, {}) + posted();
    };
    // What is compared after a step: the zoom, and the drawing and caption of the item looked at.
    // The lines of the drawing are joined with " | " into one entry under the item's name. Before
    // a window is open the state is empty.
    story.state = [&] {
        ToldStory::State state;
        if (view)
            state["zoom"] = written((float)view->zoomfactor).toStdString();
        if (juce::Component* const shown = item())
            for (const std::string& line : lines_of(shown_again(*shown)))
                state[name] += (state[name].empty() ? "" : " | ") +
                               juce::String::fromUTF8(line.c_str()).trim().toStdString();
        if (item())
            state["caption"] =
                ((PatcherToolbarItemComponent*)item())->getCaption().toStdString();
        return state;
    };
    // The word goes into the JSON as it is, so it must not contain quotation marks: "window
    // snapshots" gives a toolbarid of "snapshots".
    story.verbs["window"] = [&](const Words& w) {
        const std::string json = R"({"rect": [100, 100, 700, 450], "toolbarid": ")" + w[0] + "\"}";
        _jpatcher* const p = new_patcher(json.c_str());
        object_method(p, "vis"_sym);
        view = (_patcherview*)jpatcher_get_firstview(p);
    };
    story.verbs["owner"] = [&](const Words& w) { take_owner(w[0]); };
    story.verbs["look"] = [&](const Words& w) { name = w[0]; };
    // Needs an owner. The field is written first and the notice sent afterwards, so that a toolbar
    // which asks at once gets the new state.
    story.verbs["state"] = [&](const Words& w) {
        owner->state = std::stol(w[0]);
        object_notify(owner, "updateautosavesnapshotstate"_sym, nullptr);
    };
    story.verbs["can"] = [&](const Words& w) {
        s_can = std::stol(w[0]);
        // The answer changes without anyone being told, so the toolbar has to be made to ask
        // again.
        object_method(view, "invalidatetoolbar"_sym);
    };
    const auto place = [](const Words& w) { return juce::Point(std::stoi(w[0]), std::stoi(w[1])); };
    story.verbs["click"] = [&](const Words& w) {
        using Keys = juce::ModifierKeys;
        // "right" takes the place of the left button, while "alt" is added to it; "double" is the
        // left one with a count of two. Only one of these words can be given.
        click(*item(), place(w),
              w[2] == "right" ? Keys::rightButtonModifier
                              : Keys::leftButtonModifier | (w[2] == "alt" ? Keys::altModifier : 0),
              w[2] == "double" ? 2 : 1);
    };
    story.verbs["move"] = [&](const Words& w) { hover(*item(), place(w)); };
    // Onto the canvas with no button down, which lies outside the toolbars.
    story.verbs["away"] = [&](const Words&) { send_mouse(*view->canvas, {200, 200}, 0); };
    story.verbs["choose"] = [&](const Words& w) { choose_from(*item(), w[0]); };
    story.verbs["mixer"] = [&](const Words& w) {
        mixer = w[0] == "none" ? nullptr : new_mixer();
        // Under the same name by which the tests with the real engine find the mixer's owner;
        // "none" stores null there.
        object_obex_store(view->patcher, "##mixerpatcherowner##"_sym, mixer);
        object_method(view, "invalidatetoolbar"_sym);
    };
    story.verbs["set"] = [&](const Words& w) {
        // The only symbol that can be set this way; other names are taken as whole numbers.
        if (w[0] == "missing")
            object_attr_setsym(mixer, "missing"_sym, gensym(w[1].c_str()));
        else
            object_attr_setlong(mixer, gensym(w[0].c_str()), std::stol(w[1]));
    };
    // Asked for each time, since the patcher is a different one after the next "window".
    const auto transport = [&] { return itm_getfromarg(view->patcher, ""_sym); };
    story.verbs["beats"] = [&](const Words& w) {
        itm_settimesignature(transport(), std::stol(w[0]), 4);
    };
    story.verbs["at"] = [&](const Words& w) {
        // Beats count from 1 and have 480 ticks: "at 2" goes to 480, and "at 2.5" to 720.
        itm_seek(transport(), itm_getticks(transport()), 480 * (std::stod(w[0]) - 1));
    };
    story.verbs["pass"] = [&](const Words& w) { pass_time(std::stol(w[0])); };
    // Only for items with a text field somewhere inside, as the result of the search is used
    // unchecked.
    const auto field = [&]() -> juce::TextEditor& {
        return *find_within<juce::TextEditor>(*item());
    };
    story.verbs["type"] = [&](const Words& w) {
        field().insertTextAtCaret(juce::String::fromUTF8(w[0].c_str()));
    };
    story.verbs["key"] = [&](const Words& w) {
        // Given to the field directly, so it need not have the focus. Any word but "return" counts
        // as escape.
        field().keyPressed(juce::KeyPress(w[0] == "return" ? juce::KeyPress::returnKey
                                                           : juce::KeyPress::escapeKey));
    };
    // Both ways take the focus from a field in the toolbar, the first by giving it to the canvas.
    story.verbs["focus"] = [&](const Words& w) {
        if (w[0] == "canvas")
            view->canvas->grabKeyboardFocus();
        else
            juce::Component::unfocusAllComponents();
    };
    story.verbs["refresh"] = [&](const Words&) { object_method(view, "refreshtoolbars"_sym); };
    story.verbs["title"] = [&](const Words& w) {
        object_attr_setsym(view->patcher, "title"_sym, gensym(w[0].c_str()));
    };
    story.verbs["zoom"] = [&](const Words& w) {
        patcherview_set_zoomfactor(view, std::stod(w[0]));
    };
    story.verbs["export"] = [&](const Words& w) {
        // Set as an attribute, unlike the first target, which take_owner writes into the field
        // before the view knows the owner.
        object_attr_setsym(owner, "remotetarget"_sym, gensym(w[0].c_str()));
    };
    story.verbs["theme"] = [&](const Words& w) { load_theme(w[0].c_str()); };
    story.tell("tests/view/toolbars/controlsteps.txt");
    // The last story has no successor whose beginning would close its window.
    close();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
