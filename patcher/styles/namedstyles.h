// Styles: named sets of values that boxes and patchers choose by their attribute "style". Patchers
// bring theirs along, and lend them to the patchers inside.
//
// In a file a style is a record with its "name": "default" holds the values by entry, and
// "parentstyle" names the style that has what it lacks itself. Main thread.
#pragma once

#include "kernel/attributes/attributetable.h"

#include <functional>
#include <vector>

struct _dictionary;
struct _jbox;
struct _jpatcher;

// Each finds what a style gives an entry, itself or through those that it follows. False when none
// of them says anything: then the patcher's own values count.
bool style_find(_jpatcher* x, symbol* name, symbol* entry, std::vector<atom>& value);
bool style_findinrecord(_jpatcher* x, _dictionary* record, symbol* entry, std::vector<atom>& value);
bool style_findinobject(void* style, symbol* entry, std::vector<atom>& value);

// Makes four floats of a colour, as attributes have them; a gradient stays a dictionary. False when
// the value is none for that entry.
bool style_checkvalue(symbol* entry, std::vector<atom>& value);

bool style_samevalue(long count, const atom* atoms, long othercount, const atom* others);

// Those that something in the patcher may choose, by name.
std::vector<symbol*> style_choices(_jpatcher* x);
// Those that a box needs: its own, and what that follows.
void style_addused(std::vector<symbol*>& names, _jpatcher* x, void* box);

// Of the records, as in a patcher's file, those whose names it doesn't hold yet; and takes them
// away again, but not what somebody has changed since, or uses.
std::vector<_dictionary*> style_newto(_jpatcher* x, const std::vector<_dictionary*>& records);
void style_takefrom(_jpatcher* x, _dictionary* record);

// Runs the change. What follows a style that it concerns has the new values afterwards.
void style_change(const std::function<void()>& change);

// The box will be made from its record in another patcher. What it follows its own in, and would
// have otherwise there, is added to the record.
void style_keeplook(_jbox* box, _jpatcher* there, _dictionary* record);

// After another style was chosen for a patcher: its colours and font, but for its own.
void jpatcher_followstyle(_jpatcher* x);
// Files hold the whole font: what is as in the patcher's style follows it again.
void jpatcher_comparefont(_jpatcher* x);

// The setter of a patcher's "fontname", "fontsize", "fontface" and "textjustification".
long jpatcher_attrsetfont(_jpatcher* x, void* attribute, long count, atom* atoms);

// Of the style "global".
bool style_getdefaultvalue(symbol* entry, std::vector<atom>& value);

// Whether a style has no value of its own for the entry.
bool is_style(void* x);
long style_entryisinherited(void* style, symbol* entry);
void style_setentryinherited(void* style, symbol* entry, bool inherited);

// Adds an attribute for each entry.
void style_addentries(zubclass* c, attributemethod get, attributemethod set);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
