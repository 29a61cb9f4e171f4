// What a table says about itself. The texts go with it.
#pragma once

#include "zub/base.h"

struct _jdataview;

// The group of texts of the clue window that explains the columns, by their names without numbers
// at their end, when the client doesn't.
void jdataview_setcluegroup(_jdataview* x, const char* group);
const char* jdataview_getcluegroup(const _jdataview* x); // or null

// A sentence that says what would fill the table. It stands in the middle while there are no rows.
void jdataview_setemptytext(_jdataview* x, const char* sentence);
const char* jdataview_getemptytext(const _jdataview* x); // or null
// Below it, one thing to do: the client gets the message without arguments.
void jdataview_setemptyaction(_jdataview* x, const char* label, symbol* message);
const char* jdataview_getemptyaction(const _jdataview* x, symbol** message); // or null

void jdataview_forgettexts(const _jdataview* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
