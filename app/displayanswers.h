// Answers to what the lower layers ask of the display.
#pragma once

void desktop_init();
void desktopkeys_init();
void desktopclipboard_init();
void desktopdialogs_init();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
