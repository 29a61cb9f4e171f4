// What the built-in objects do for the loader, for patchers, their windows and the keyboard.
//
// Main thread, but where a comment says otherwise.
#pragma once

#include "zub/outlet.h"

#include <cstdint>

extern "C" {
void objects_init(); // puts functions where the kernel asks for them

// Register the built-in classes. Start-up calls the last one, which calls the others.
void zub_internals_init();
void zub_internals_midi_init();
void internals_initclass();

// Defines the class of the constructor object "#N": its messages are old box names.
void c_qnew();
void* vtable_new(symbol* name, long count, atom* atoms);

void* tabfromhandle(char** numbers, long count); // always null: see table.cpp

// Reports a file that was not opened as a document. 1 when an object took the report, else 0.
long opened_load(const char* name, short path, uint32_t type);

// The left and the right outlet of the object whose message the patcher is handling on this thread,
// or null. Any thread.
outlet* thispatcher_getoutlet1();
outlet* thispatcher_getoutlet2();

void key_initclass();
void keyup_initclass();
void themecolor_initclass(); // with the themes

// A box of the patcher got or lost this name.
void pvar_connectsym(void* pvar, symbol* name);
void pvar_disconnectsym(void* pvar, symbol* name);

// What the keyboard sends to all objects that listen to it; null until there is one. Send into the
// last one first.
extern outlet* g_key_keyout;    // the character
extern outlet* g_key_codeout;   // the platform's code
extern outlet* g_key_modout;    // the modifier keys
extern outlet* g_key_picodeout; // the same code on every platform
extern outlet* g_keyup_keyout;
extern outlet* g_keyup_codeout;
extern outlet* g_keyup_modout;
extern outlet* g_keyup_picodeout;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
