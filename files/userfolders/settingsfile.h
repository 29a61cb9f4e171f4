// Files of settings that several running programs keep: each writes only what was changed in it,
// into the file as it then stands.
//
// Main thread. A file holds the values themselves or, with a key, {"key": {values}}. All these take
// the dictionary. A file that settings_begin doesn't know is written whole.
//
// A list of records that have a "text", or of texts under the key "recent", tells what was used,
// the newest first: what each program has added stays. Other lists of records keep as many places,
// each of which counts for itself. A file of messages (".txt") has its lines as keys.
#pragma once

#include "zub/binbuf.h"
#include "zub/dictionary.h"
#include "zub/path.h"

#include <string_view>

// Before anything is changed: the values as this program begins with them.
void settings_begin(const char* name, t_pathid folder, _dictionary* values);
_dictionary* settings_read(const char* name, t_pathid folder); // as it stands; empty without one
_dictionary* settings_lines(std::string_view messages);
_dictionary* settings_lines(binbuf* messages); // frees them; null without memory

void settings_save(const char* name, t_pathid folder, symbol* key, _dictionary* values);
void settings_save_later(const char* name, t_pathid folder,
                         symbol* key, // doesn't wait for the disk
                         _dictionary* values);
// Tells that a file can't be read, and copies it to "NAME.damaged": the next save replaces it, but
// somebody may still mend it.
void settings_keepdamaged(const char* name, t_pathid folder);
bool settings_failed(const char* name, t_pathid folder); // the file lacks what was saved last

// Brings what differs between two states into a third one, which stays the caller's, as the others.
// False when nothing does.
bool settings_takechanges(_dictionary* before, _dictionary* now, _dictionary* into);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
