#include "app/displayanswers.h"

#include "platform/desktop.h"
#include "ui/windows/windoworder.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Asked at every pass of the main queue, so it may not wait for the server.
static long cmdperiod_down() {
    return juce::Process::isForegroundProcess() &&
           juce::ModifierKeys::currentModifiers.isCommandDown() &&
           juce::KeyPress::isKeyCurrentlyDown('.');
}

void desktop_init() {
    g_desktop.cmdperioddown = cmdperiod_down;
    g_desktop.activateprocess = windoworder_activateprocess;
    g_desktop.isfront = [] { return long(juce::Process::isForegroundProcess()); };
    desktopkeys_init();
    desktopdialogs_init();
    desktopclipboard_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
