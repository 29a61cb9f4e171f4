// The clue window, which explains what is under the mouse: a headline above a text. It is a small
// patcher with two comments. What is written while it is closed shows when it opens.
//
// The program's own texts stand in tables by class and item ("commands", "lock"), which others use
// as well.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {
void jclue_initclass(); // reads the tables. Called at the first need, too
void jclue_show();
void jclue_shutdown();

// Kinds: 0 the program's own text, 1 a user's, -1 as the last one.
void jclue_writetext(long kind, const char* headline, const char* text);
void jclue_writemessage(const char* classname, const char* itemname); // or nothing, when unknown
void jclue_clear();
bool jclue_isclear();

// 0, and texts that are never freed; -1 when there is no such item, and the outputs stay as they
// are.
long jclue_getmessage(symbol* classname, symbol* itemname, char** headline, char** text);

// Add tables. A class takes the place of an earlier one of its name. 0, or the result of reading.
long jclue_interface_fromfile(const char* filename, short path);
long jclue_interface_fromjsonfile(const char* filename, short path);
void jclue_class_fromdictionary(_dictionary* d);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
