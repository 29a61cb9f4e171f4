/*
 * Wraps one transaction of the patcher's controller around a gesture. open() may be called before
 * each change, as it begins a transaction only if none is open. close() names and ends it,
 * takeBack() cancels it, and whichever comes first clears `isOpen`, so the other then does
 * nothing.
 */
#include "view/gestures/UndoStep.h"

#include "patcher/editing/controller.h"
#include "patcher/functions.h"
#include "zub/menu.h"

#include <utility>

UndoStep::UndoStep(PatcherComponent& canvas, symbol* stepName)
    : patcher(canvas.getPatcher()), id(jpatcher_patcherid(patcher)), name(stepName) {
}

void* UndoStep::getController() const {
    // The pointer alone can't tell whether the patcher still exists, so it is compared with what
    // its id finds before it is used.
    return jpatcher_frompatcherid(id) == patcher ? jpatcher_get_controller(patcher) : nullptr;
}

// Without a name: it must not continue the step before, which a cancelled gesture would take along.
void* UndoStep::open() {
    void* const controller = getController();
    if (controller && !isOpen)
        isOpen = !jpatchercontroller_begintransaction(controller, nullptr);
    return controller;
}

void UndoStep::close() {
    auto* const controller = (jpatchercontroller*)getController();
    if (!std::exchange(isOpen, false) || !controller)
        return;
    // Inside an outer transaction the depth is greater, and the name is left alone.
    if (controller->command && controller->depth == 1) {
        jpatchercontroller_renametransaction_localized(controller, name);
        if (const symbol* const label = jcommand_getlabel(name))
            undoable_command_setname(controller->command, label->name);
    }
    jpatchercontroller_endtransaction(controller);
}

void UndoStep::takeBack() {
    void* const controller = getController();
    if (std::exchange(isOpen, false) && controller)
        jpatchercontroller_canceltransaction(controller, !jpatcher_isfreeing(patcher));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
