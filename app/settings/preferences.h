// What only the application itself uses of the preferences: when they are read and saved.
#pragma once

#include "zub/preferences.h"

extern "C" {
void preferences_zubclass(zubclass* c); // declares the application's own preferences
void preferences_defaults();
void preferences_preload(); // early: what has to be known before other parts start
// A number as the last run left it, before the preferences themselves are read.
bool preferences_getstored(symbol* name, atom* value);
void preferences_startup();
bool preferences_arerestored(); // until they are, values that are set come from the last run
void preferences_shutdown();
void preferences_checkvideoengineqt(); // does nothing

// As preferences_savefile, but the disk is written a little later, by another thread.
void preferences_savesoon(void* x, symbol* key, const char* name, t_pathid path, long flags);

void simpleprefs_init();
void simpleprefs_shutdown(); // writes what is still pending

// Where some preferences are kept.
extern int8_t g_zub_wantpreempt;
extern int8_t g_zub_savepreempt; // what the file keeps of it while overdrive is locked; else -1
extern int8_t g_zub_layoutbubbles;
extern int8_t g_zubapp_disablecrashrecovery;         // read by the log of edits
extern char g_zubapp_externaleditor[PATH_NAME_SIZE]; // the name of the program, or empty

extern int8_t g_zub_safemode; // packages stay out
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
