// What the user has typed into boxes, for each class of boxes: the completion of names offers the
// newest first. Read from the preferences folder at the first use, and written soon after each new
// one, beside those of other running programs. Main thread.
#pragma once

#include "zub/base.h"

struct historyentry {
    object ob;
    symbol* text;
    symbol* kind;
    symbol* othertext; // or the empty symbol
    int64_t date;      // counts the entries of a class: higher is newer
};

extern "C" {
void userhistory_init();
void userhistory_add(symbol* boxclass, symbol* text, symbol* kind, symbol* othertext);
// Copies the entries whose text contains the other, the newest first. The caller frees them with
// sysmem_freeptr; there are none when the count is 0.
void userhistory_search(symbol* boxclass, const char* searchtext, long* count,
                        historyentry** entries);
void userhistory_save(); // at the end: what still waits, or found no room
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
