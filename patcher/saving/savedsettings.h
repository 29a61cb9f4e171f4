// The settings of a patcher that its file holds. Each stands in the row of its attribute in
// patcher_attributes.cpp: saving, loading, templates and what is kept for later versions follow.
#pragma once

#include "zub/jpatcher.h"

#include <vector>

struct savedsetting {
    enum When : uint8_t {
        ALWAYS,
        WHEN_ON, // a number that isn't 0, a text that isn't empty
        WHEN_OFF,
        ON_TAB, // while the patcher is a tab
    };
    enum Form : uint8_t {
        PLAIN,
        TWO_FOR_ON,   // 2 on, 1 off
        TWO_NUMBERS,  // and no fewer
        FONT_SIZE,    // what it means depends on the file's version: see load.cpp
        DEPENDENCIES, // no attribute, but a list that stands between the others
    };

    // What the row says.
    struct Entry {
        int place = 0;             // among those in a file, from 1 on; 0: files don't hold it
        const char* key = nullptr; // if it isn't the attribute's name
        When when = ALWAYS;
        Form form = PLAIN;
        bool oftemplates = true; // a template always sets it
    };

    symbol* key;
    symbol* attribute;
    Entry entry;
};

const std::vector<savedsetting>& saved_settings(); // in the order of files
const savedsetting* saved_setting(symbol* key);    // or null

void jpatcher_appendsettings(_jpatcher* x, _dictionary* d);
void jpatcher_takesettings(_jpatcher* x, _dictionary* d); // all but the font size
// What a record leaves out, as it is the usual.
void jpatcher_clearsettings(_jpatcher* x, _dictionary* d);
void jpatcher_takesetting(_jpatcher* x, _dictionary* d, const savedsetting& setting);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
