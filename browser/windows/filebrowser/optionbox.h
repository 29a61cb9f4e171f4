// A tick box with a text, which an owner of a category puts into the panel. The panel's patcher
// owns the two boxes.
#pragma once

#include "zub/geometry.h"

typedef struct _dictionary _dictionary;
typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;

class OptionBox {
public:
    // Makes them at the first call, and shows the value at each.
    void layOut(void* owner, object* panel, _jpatcher* patcher, const _rect& tick,
                const _rect& label, const char* text, long value);
    // For "notify" of the owner. True when the user has changed the value.
    bool hear(const void* sender, const symbol* message, int8_t& value);
    void remove(void* owner);
    object* getClient() const { return client; }

private:
    object* client = nullptr; // the panel
    _jbox *tickBox = nullptr, *comment = nullptr;
};

// A text of 11 points in a colour of the interface.
_jbox* make_panellabel(_jpatcher* patcher, const _rect& place, const char* text, symbol* color);
void remove_panelbox(_jbox* box); // leaves it to a patcher that goes itself

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
