// What the menus ask of the application.
#pragma once

extern "C" {
void zub_relaunchzub();
void zub_refreshall();    // sends "refresh" to every window
void zub_cancelwelcome(); // does nothing: nobody is welcomed
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
