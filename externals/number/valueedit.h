// How a value is edited inside a box. Numbers are dragged up and down, each digit behind the point
// by steps of its own place, or typed after a click, as texts are: Return takes what was typed,
// Escape forgets it. A number may have a decimal comma and an exponent. What can't become a number
// stays to be mended, in the colour of errors, and Return refuses it. Main thread.
#pragma once

#include "zub.h"

#include <stdbool.h>
#include <string.h>

typedef struct valueedit {
    bool decimals;   // numbers with a fraction
    bool words;      // no number, but any text
    char typed[256]; // so far; empty while nobody types
    bool refused;    // it is no number, nor the beginning of one
    atom dragged;    // the number where the drag began
    double from;
    double scale; // steps in 1
} valueedit;

// What stands in the box.
static inline void valueedit_text(const valueedit* e, const atom* value, char* text, long size) {
    if (e->typed[0])
        strncpy_zero(text, e->typed, (size_t)size);
    else
        atom_gettext(1, value, &size, &text, 0);
}

// Whole numbers have a scale of 1, and stay at the last one.
static inline void valueedit_step(const valueedit* e, atom* value, long steps, double scale) {
    if (e->decimals)
        value->value.as_float = (value->value.as_float * scale + (double)steps) / scale;
    else if (__builtin_add_overflow(value->value.as_long, steps, &value->value.as_long))
        value->value.as_long = steps < 0 ? INT64_MIN : INT64_MAX;
}

// Steps in 1: ten for the first digit behind the point, a hundred for the second. Behind the last
// digit the steps are as fine as the number shows, at least hundredths.
static inline double valueedit_scale_at(const valueedit* e, void* box, const atom* value,
                                        double at) {
    char text[sizeof e->typed];
    valueedit_text(e, value, text, sizeof text);
    char* point = strchr(text, '.');
    if (!point)
        return 1;
    t_jfont* font = jbox_createfont(box);
    double scale = 1;
    for (char* end = point + 1;; ++end, scale *= 10) {
        char next = *end;
        double width, height;
        *end = 0;
        jfont_text_measure(font, text, &width, &height);
        *end = next;
        if (at < width)
            break;
        if (!next) {
            scale = scale < 100 ? 100 : scale;
            break;
        }
    }
    jfont_destroy(font);
    return scale;
}

// `at` is how far from the left of the text the mouse is.
static inline void valueedit_begindrag(valueedit* e, void* box, const atom* value, double at,
                                       double y) {
    e->scale = valueedit_scale_at(e, box, value, at);
    e->from = y;
    e->dragged = *value;
}

static inline atom valueedit_drag(valueedit* e, double y) {
    atom value = e->dragged;
    valueedit_step(e, &value, (long)(e->from - y), e->scale);
    e->typed[0] = 0;
    return value;
}

// For painting: of the text, which has this colour otherwise.
static inline _jrgba valueedit_color(const valueedit* e, const _jrgba* color) {
    _jrgba wrong = *color, off;
    if (e->typed[0] && e->refused)
        jcolor_getcolor(gensym("zubwindow_errortext"), &wrong, &off);
    return wrong;
}

static inline void valueedit_forget(valueedit* e) {
    e->typed[0] = 0;
    e->refused = false;
}

// Return: ends the typing. True when a number came out of it.
static inline bool valueedit_enter(valueedit* e, atom* value) {
    long count = 0;
    atom* atoms = NULL;
    if (!e->typed[0])
        return false;
    e->refused = atom_settypednumbers(&count, &atoms, e->typed) || count != 1;
    if (!e->refused) {
        *value = atoms[0];
        valueedit_forget(e);
    }
    if (atoms)
        sysmem_freeptr(atoms);
    return !e->refused;
}

enum {
    VALUEEDIT_IGNORED = 0,
    VALUEEDIT_TYPED,   // what stands in the box has changed
    VALUEEDIT_STEPPED, // the arrow keys changed the number
    VALUEEDIT_ENTER,   // call valueedit_enter, or take the typed text
};

// Whether a number can begin like that.
static inline bool valueedit_beginsnumber(const char* text) {
    bool digits = false, point = false;
    for (text += *text == '-'; *text; ++text)
        if (*text >= '0' && *text <= '9')
            digits = true;
        else if ((*text == '.' || *text == ',') && !point)
            point = true;
        else
            break;
    if (digits && (*text == 'e' || *text == 'E')) {
        ++text;
        text += *text == '-' || *text == '+';
        text += strspn(text, "0123456789");
    }
    return !*text;
}

static inline int valueedit_key(valueedit* e, atom* value, long modifiers, long character) {
    if (modifiers & MODIFIER_COMMAND)
        return VALUEEDIT_IGNORED; // a shortcut
    size_t length = strlen(e->typed);
    switch (character) {
    case 3:
    case 13:
        return VALUEEDIT_ENTER;
    case 27:
        e->typed[0] = 0;
        return VALUEEDIT_TYPED;
    case 8:
    case 127:
        while (length > 0 && ((unsigned char)e->typed[length - 1] & 0xc0) == 0x80)
            --length; // the rest of a character
        e->typed[length > 0 ? length - 1 : 0] = 0;
        e->refused = !e->words && !valueedit_beginsnumber(e->typed);
        return VALUEEDIT_TYPED;
    case 30: // up and down
    case 31:
        if (e->words)
            return VALUEEDIT_IGNORED;
        e->typed[0] = 0;
        valueedit_step(e, value, character == 30 ? 1 : -1, 1);
        return VALUEEDIT_STEPPED;
    }
    const char first[] = {character < 0x80 ? (char)character : '?', 0};
    if (character < 32 || (!e->words && length == 0 && !valueedit_beginsnumber(first)))
        return VALUEEDIT_IGNORED; // for others
    if (length + 5 > sizeof e->typed)
        return VALUEEDIT_TYPED;
    char* to = e->typed + length; // as UTF-8
    if (character < 0x80) {
        *to++ = (char)character;
    } else if (character < 0x800) {
        *to++ = (char)(0xc0 | character >> 6);
        *to++ = (char)(0x80 | (character & 0x3f));
    } else if (character < 0x10000) {
        *to++ = (char)(0xe0 | character >> 12);
        *to++ = (char)(0x80 | (character >> 6 & 0x3f));
        *to++ = (char)(0x80 | (character & 0x3f));
    } else {
        *to++ = (char)(0xf0 | (character >> 18 & 7));
        *to++ = (char)(0x80 | (character >> 12 & 0x3f));
        *to++ = (char)(0x80 | (character >> 6 & 0x3f));
        *to++ = (char)(0x80 | (character & 0x3f));
    }
    *to = 0;
    e->refused = !e->words && !valueedit_beginsnumber(e->typed);
    return VALUEEDIT_TYPED;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
