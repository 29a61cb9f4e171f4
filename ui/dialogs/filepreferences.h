// The File Preferences window: a table of numbered folders (files/searchpath/pathslots.h).
//
// An object of class "filepreferences" ("nobox") shows it for its owner, the one argument. It has
// the attributes "title" and "showincludeincollective", and tells its listeners "wclose".
#pragma once

extern "C" {
void filepreferences_initclass();
void filepreferences_doshow(void* x); // builds the window when there is none

void filepreferences_showsearchpath(); // the application's own folders
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
