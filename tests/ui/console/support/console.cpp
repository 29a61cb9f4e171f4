/*
 * Keeps tests of the console apart: what waits is listed and cleared before and after each, with
 * mirroring off in between. Posted lines wait until list() has run both queues often enough to
 * empty the store's; lines() does that before it reads.
 */
#include "tests/ui/console/support/console.h"

#include "ui/console/zubwindow.h"
#include "zub/qelem.h"

void ConsoleTest::SetUp() {
    ViewTest::SetUp();
    g_zub_mirrortoconsole = 0;
    list();
    store().clear();
}

void ConsoleTest::TearDown() {
    list();
    store().clear();
    g_zub_mirrortoconsole = 1;
    ViewTest::TearDown();
}

void ConsoleTest::post(void* x, const char* text, long kind, long flags) {
    object_poststring(x, kind, flags, const_cast<char*>(text));
}

void ConsoleTest::list() {
    do {
        sched_dequeue();
        sysqelem_dequeue(); // while messages are traced
    } while (!store().queue.isEmpty());
}

std::string ConsoleTest::lines() {
    list();
    return zubwindow_gettext(store().getRows());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
