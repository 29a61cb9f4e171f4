// The colours of the interface. Each has a name, such as "toolbar_background_active", and a theme
// gives all of them at once. Ask for a colour whenever you paint: then a change of the theme shows.
//
// Main thread.
#pragma once

#include "zub/geometry.h"
#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;

enum { JCOLOR_SINGLE = 1 }; // the colour has no second state

// Kept for good, under its name.
typedef struct jcolor {
    object ob;
    symbol* name;
    _jrgba on;
    _jrgba off;
    int64_t flags;
    symbol* label;    // for people, or null
    symbol* category; // or null
} jcolor;

// An unknown name answers -1 and leaves the outputs as they were, so put in what shall stand then.
// Either may be null; `off` is only written for colours of two states.
long jcolor_getcolor(symbol* name, _jrgba* on, _jrgba* off);
jcolor* jcolor_lookup(symbol* name);                // null when there is none
void jcolor_getnames(long* count, symbol*** names); // the caller frees the array

// Each change is a notification "color_modified" with the name, sent by the object that is bound to
// the symbol "jcolor_id2color".
long jcolor_setcolor(symbol* name, const _jrgba* on, const _jrgba* off); // null: stays. Always 0
// A colour of that name gets new values. Texts may be null. Tells nobody.
jcolor* jcolor_new(symbol* name, const _jrgba* on, const _jrgba* off, long flags, const char* label,
                   const char* category);
// {"id": name, "oncolor": [red, green, blue, alpha]}, and "offcolor", "flags", "label", "category".
void jcolor_fromdictionary(struct _dictionary* d);
// Integers run from 0 to 255 and floats from 0 to 1. Fewer than three atoms are black.
void jcolor_atoms2color(long count, const atom* atoms, _jrgba* color);

// The object's colour attribute follows the colour from now on, and no other one. Null: none.
void jcolor_linkcolor(void* x, symbol* name, symbol* attribute);

// Theme files hold all colours, with JCOLOR_STYLEDEFAULTS also those of new patchers and boxes.
enum { JCOLOR_STYLEDEFAULTS = 2 };
long jcolor_loadtheme(const char* filename, t_pathid folder, long flags); // 0, or an error code
long jcolor_savetheme(const char* filename, t_pathid folder, long flags); // 0, or an error code
struct _dictionary* jcolor_create_current_theme_dictionary(long flags);   // null without colours

// Finds the themes, loads the one that the user chose, and lets the user choose.
void jcolor_initthemes(t_pathid interfaces);

void jcolor_initclass(void);
void jcolorlistener_initclass(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
