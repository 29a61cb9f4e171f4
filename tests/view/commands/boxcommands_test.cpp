// Commands that the box with the keys has itself, as texts have "copy": which of its functions answers,
// when it can, and what goes to the patcher instead. Against boxcommands.txt.
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/commands/viewcommands.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <string>
#include <utility>

// The functions below write here which of them was called; the test takes the text and empties it
// after each command.
static std::string s_done;
// What the functions below answer, set anew for each state of the test.
static long s_can, s_keeps;

// The name is a template argument, so each instance is a function of its own that knows what it
// was added as: act<"bcut"> notes " bcut", and also "in the view" if it was handed one.
template <symbol_text name> static void act(void*, void* view) {
    s_done += std::string(" ") + name.text + (view ? " in the view" : "");
}

static void can(void*, long* answer) {
    *answer = s_can;
}

// Says yes only if it is also given the view, so a caller that leaves it out shows up in the
// stored text.
static void can_inview(void*, void* view, long* answer) {
    *answer = view && s_can;
}

// Answers by its return value and not through a pointer. It allows copying and undoing and refuses
// the rest, whatever s_can is, so the text shows which commands go by this answer.
static void* enable(void*, const symbol* message) {
    return (void*)(long)(message == "bcopy"_sym || message == "bundo"_sym);
}

static long keeps(void*) {
    return s_keeps;
}

using BoxCommands = ViewTest;

// Five kinds of box, from one with no functions of its own to one that acts for each view, go
// through five states each. For each command the text notes whether it can be used, whether the
// box answers it and which function ran, and the whole is compared with the stored file at the
// end.
TEST_F(BoxCommands, AreTheBoxsOwnWhereItHasThem) {
    start_objects();
    read_interface();
    const messagerow actions[] = {
        {"bcut", (method)act<"bcut">},     {"bcopy", (method)act<"bcopy">},
        {"bpaste", (method)act<"bpaste">}, {"bclear", (method)act<"bclear">},
        {"bundo", (method)act<"bundo">},   {"bredo", (method)act<"bredo">},
        {"selectall", (method)act<"selectall">}};
    const messagerow questions[] = {{"cancut", (method)can},
                                    {"cancopy", (method)can},
                                    {"canpaste", (method)can},
                                    {"canselectall", (method)can}};
    const messagerow inview[] = {{"cut_forview", (method)act<"cut_forview">},
                                 {"copy_forview", (method)act<"copy_forview">},
                                 {"clr_forview", (method)act<"clr_forview">},
                                 {"selectall_forview", (method)act<"selectall_forview">},
                                 {"cancut_forview", (method)can_inview},
                                 {"cancopy_forview", (method)can_inview}};
    const messagerow menu[] = {{"menuitem_enable", (method)enable}};
    const messagerow focus[] = {{"unlockedinteraction_continuousfocus", (method)keeps}};
    std::string all;
    for (const char* const kind : {"nothing", "actions", "actions and answers", "a menu's answers",
                                   "actions for each view"}) {
        _jpatcher* const p = new_patcher();
        _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [50, 40, 60, 20]})");
        const std::string has = kind;
        if (has != "nothing")
            object_addmessages(box, actions);
        if (has == "actions and answers")
            object_addmessages(box, questions);
        if (has == "a menu's answers")
            object_addmessages(box, menu);
        if (has == "actions for each view")
            object_addmessages(box, inview);
        // Added to each kind, even to "nothing", since the answer varies by state and not by kind.
        object_addmessages(box, focus);
        _patcherview* const view = show(p);
        // States 0 and 1 are played, and in 1 the box says it can't. States 2 to 4 are edited:
        // plainly, with a box that keeps the keys, and with no box that has them.
        for (const int state : {0, 1, 2, 3, 4}) {
            const bool locked = state < 2;
            s_can = state != 1;
            s_keeps = state == 3;
            if (state == 4)
                view->canvas->setFocusBox(nullptr);
            patcherview_set_locked(view, locked);
            if (state < 4)
                view->canvas->setFocusBox(box);
            all += "a box with " + has + (locked ? ", played" : ", edited") +
                   (s_can ? "" : ", which can't now") + (s_keeps ? ", which keeps the keys" : "") +
                   (state == 4 ? ", without the keys" : "") + "\n";
            for (const char* const each : {"cut", "copy", "paste", "clr", "undo", "redo", "selectall"}) {
                symbol* const name = gensym(each);
                const bool enabled = object_commandenabled(view, name) != 0;
                const bool own = patcherview_boxanswers(view, name);
                // In a locked view a command that the box doesn't answer is left out of the text.
                // In an unlocked one it is listed, but not run.
                if (own || !locked) {
                    atom result;
                    if (own) // else it might edit the patcher
                        object_method_typed(view, name, 0, nullptr, &result);
                    all += "  " + std::string(each) + (enabled ? " can" : "") + (own ? " own" : "") +
                           std::exchange(s_done, {}) + "\n";
                }
            }
        }
        object_free(p);
        pass_time(0);
    }
    expect_stored("tests/view/commands/boxcommands.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
