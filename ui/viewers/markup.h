// markup: a box with rich text and links, written in a few tags: b, i, u, a, font, br, link, table
// with tr and td, and elements that the patcher defines.
#pragma once

#include "zub/jbox.h"
#include "zub/zubstring.h"

class MarkupComponent;
struct markup_elements;
struct markup_shown;

struct _markup {
    _jbox box;
    markup_shown* shown; // its components, one in each view
    void* outlet;
    char* text;     // null until it is set
    _string* given; // to those who read it as an attribute; null until somebody does
    markup_elements* elements;
    object* listener;
    symbol* listenermessage;
    _jrgba textcolor, linkcolor, bgcolor;
    int32_t border;
    int32_t justification; // 0 left, 1 centred, 2 right
    int8_t linkunderline, linkbold, preservehref, noviewport, evaluatehref;
};

extern "C" {
// A copy for sysmem_freeptr, in which no letter means a tag.
void markup_escapedtext_util(const char* text, char** escaped);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
