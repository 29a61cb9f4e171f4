// A step of undo that changes nothing, for tests of what happens to unsaved edits by hand.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "patcher/editedmark.h"
#include "patcher/editing/controller.h"

inline void edit(_jpatcher* patcher) {
    patcher_editedbyhand(patcher);
    auto* const controller = (jpatchercontroller*)jpatcher_get_controller(patcher);
    jpatchercontroller_begintransaction(controller, nullptr);
    append_do(controller, "setboxrect"_sym, {});
    jpatchercontroller_endtransaction(controller);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
