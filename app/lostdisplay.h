// What happens when the connection to the display breaks: its server ends, or a network between.
#pragma once

// After this call the program then keeps unsaved edits, and ends as when it is told to. Without it
// the library of the display ends the process on the spot. Call it when windows can be opened.
void lostdisplay_watch();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
