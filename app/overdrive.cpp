#include "app/overdrive.h"

#include "app/settings/preferences.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "zub/menu.h"
#include "zub/timerthread.h"

#include <utility>

static int8_t g_zub_lockpreempt; // locks that are out
static bool s_locking;           // else it is the user who changes it

void zub_overdrive(void*, long on) {
    main_thread_only();
    if (g_zub_lockpreempt && !s_locking)
        g_zub_savepreempt = on != 0; // stays when the last lock goes
    sched_preempt(g_zub_preempt != 0, on != 0);
    g_zub_wantpreempt = g_zub_preempt = on != 0;
    jmenu_command_setstate("overdrive"_sym, on);
    jmenu_command_enable("overdrive"_sym, g_zub_lockpreempt == 0);
}

void zub_setoverdrive(long on) {
    preferences_setlong("overdrive", on != 0);
}

void zub_lockoverdrive(void*, long on) {
    main_thread_only();
    if (g_zub_lockpreempt++ == 0)
        g_zub_savepreempt = g_zub_preempt;
    else if (g_zub_preempt)
        on = 1;
    s_locking = true;
    zub_setoverdrive(on);
    s_locking = false;
}

void zub_unlockoverdrive(void*, long) {
    main_thread_only();
    if (g_zub_lockpreempt > 0 && --g_zub_lockpreempt == 0)
        zub_setoverdrive(std::exchange(g_zub_savepreempt, (int8_t)-1));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
