// Object boxes, and the inlets and outlets of the subpatchers that they hold.
#pragma once

#include "zub/atom.h"
#include "zub/jbox.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

struct _dictionary;

typedef struct _jnewobj {
    _jbox box;
    _jrgba bgcolor;
} _jnewobj;

// What a text names.
symbol* first_word(const _jnewobj* x);
bool names_subpatcher(symbol* name);
zubclass* ui_class(_jpatcher* patcher, symbol* name); // that has a box of its own; or null

// Scripts and drops say what is in a message, but not how wide it is: it will fit its text. To be
// called before the record gets its defaults.
void fit_message(const zubclass* c, _dictionary* record);

// Whether the object that is there takes the text itself: else the box gives way to a new one.
bool jnewobj_stays(_jnewobj* x, const std::string& text);
// The words of a text as object boxes read it: commas and semicolons are letters.
std::vector<atom> words_in(const std::string& text);

// What the object writes down as messages to itself, by "save" or "save2", as files have it: with
// the placeholders from which it was read.
std::vector<atom> messages_to_itself(const _jnewobj* x, symbol* selector);

// To be called once the text of its box has made an object: files needn't hold the settings that
// the text gives.
void jbox_remembertyped(void* held, const atombuf* text);

// Also saved is what an edit sets: call these before and after that.
void jbox_beforeedit(void* held, symbol* name);
void jbox_rememberedited(void* held, symbol* name, bool undoes);
void jbox_rememberrestored(void* held, symbol* name, long count, const atom* atoms); // as saved
// Whether that still has the value that the last edit gave it, or the file. Nothing: neither did.
std::optional<bool> jbox_isasedited(void* held, symbol* name);
// `retype` gives the object other arguments, which may stand for such settings.
void jbox_retypesettings(void* held, const std::function<void()>& retype);

extern "C" {
extern zubclass* s_jnewobj_class;
extern char g_zub_newobj_return_enters; // Return ends the editing of a text

void jnewobj_initclass();
void jnewobj_pupdate(_jnewobj* x, void* unused);
void jnewobj_enter(_jnewobj* x); // makes the object anew from the typed text; may free the box
void jnewobj_filerenamed(_jnewobj* x, symbol* filename); // the patcher in it has that file now
long jnewobj_containspatcher(_jnewobj* x);
symbol* jnewobj_classnamespace(_jnewobj* x);
// Whoever types `name` gets this text instead.
void substitute_set(symbol* name, long argc, atom* argv);

// Stand for objects and boxes whose class is missing.
void jbogus_initclass();
void* jbogus_makeinlet(_jbox* box, long n); // makes the missing ones, as the next one
struct outlet* jbogus_makeoutlet(_jbox* box, long n);
void jbogus_makeports(_jbox* box);               // as many as its file says
long jbogus_usedports(_jbox* box, bool outlets); // up to the last one with a cord
// Saving gives back what the missing class had in its file, but for what the box itself owns.
void jbogus_keepdictionary(_jbox* box, _dictionary* d); // copies it
void jbogus_appendkept(_jbox* box, _dictionary* d);
// Of those that a record of such a box holds, what the box itself doesn't own.
void jbogus_appendentries(_jbox* box, _dictionary* from, _dictionary* d);
// A copy of what typedobject.cpp knows of the object that was there before the text named nothing;
// or null.
_dictionary* jbogus_predecessor(_jbox* box);
bool jbogus_keepslist(_jbox* box, symbol* key); // not a single value

void jinlet_initclass();
void joutlet_initclass();
void* comlet_new(void* ignored, long argc, atom* argv);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
