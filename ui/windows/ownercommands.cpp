/*
 * Settles who says whether a command can run: the owner of a window, through its "updatecommand"
 * message, or else the view. `handled` is needed because a 0 from the owner could mean "not now"
 * as well as "not mine". For undo and redo, asking whether the step can be done also renames the
 * menu item.
 */
#include "ui/windows/ownercommands.h"

#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <string>

long owner_updatecommand(void* x, symbol* command, long* handled) {
    method enabler;
    // A result other than 0 means no enabler. `handled` isn't touched then, so the caller has to
    // set it to 0 beforehand.
    if (object_getenabler(x, command, &enabler))
        return 0;
    if (handled)
        *handled = 1;
    return object_commandenabled(x, command);
}

long commandenabled_withowner(void* x, object* owner, symbol* name, long* handled) {
    if (const method update = owner ? zgetfn(owner, "updatecommand"_sym) : nullptr) {
        long answered = 0;
        const long enabled = (long)update(owner, name, &answered);
        if (answered) {
            if (handled)
                *handled = 1;
            return enabled;
        }
    }
    return object_commandenabled(x, name);
}

static void name_step(symbol* command, const char* step) {
    const symbol* const label = jcommand_getlabel(command);
    if (!label || !*step)
        return;
    const char* text = step; // some steps have the key of their text as name
    localize_lookupstring("transactions"_sym, gensym(step), &text);
    // The label "Undo" and the step "Move" make "Undo Move".
    jmenu_command_settext(command, gensym((std::string(label->name) + " " + text).c_str()));
}

long patcherstep_isenabled(void* controller, symbol* command) {
    const bool back = command == "undo"_sym;
    if (!controller ||
        !(back ? jpatchercontroller_canundo : jpatchercontroller_canredo)(controller))
        return 0;
    name_step(command,
              (back ? jpatchercontroller_topundoname : jpatchercontroller_topredoname)(controller));
    return 1;
}

void patcherstep_run(void* controller, symbol* command) {
    if (controller)
        (command == "undo"_sym ? jpatchercontroller_undo : jpatchercontroller_redo)(controller);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
