// Patchers that the program makes, such as those in its windows.
#pragma once

typedef struct _dictionary _dictionary;
typedef struct _jpatcher _jpatcher;

// A patcher with these attributes, as files hold them. The dictionary is freed. Null when it can't
// be made.
_jpatcher* newpatcher_fromdictionary(_dictionary* d);
// One for the user to begin with: the template that is chosen for those, or an empty patcher.
_jpatcher* newpatcher_fromtemplate();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
