#include "app/tracing.h"

#include "app/overdrive.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "ui/viewers/wiretap.h"
#include "zub/menu.h"

void trace_enable(long on) {
    if ((on != 0) == (g_msg_debug_tracing != 0))
        return;
    if (!on && msg_debug_canstep()) { // it ends when the paused sender goes on
        msg_debug_autocontinue();
        return;
    }
    if (on)
        zub_lockoverdrive(nullptr, 0);
    g_msg_debug_tracing = on != 0;
    jmenu_command_setstate("traceenable"_sym, on != 0);
    wiretap_redraw();
    if (!on)
        zub_unlockoverdrive(nullptr, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
