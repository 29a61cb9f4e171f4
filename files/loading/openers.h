// Opening documents, and what the layers above do for that. Main thread.
#pragma once

#include <cstdint>

struct atom;

// A document that somebody chose: a warning tells when it can't be opened. With `reuse`, an open
// window of the file gives its patcher.
void* open_chosen(const char* name, short path, uint32_t type, long reuse);
void warn_unopened(const char* name, bool damaged); // this warning

// Finds a file of the types by a name that somebody typed: a text or data without a patcher only
// where there is nothing else of that name. `found` has PATH_NAME_SIZE bytes.
bool locate_document(const char* name, const uint32_t* types, short count, char* found, short* path,
                     uint32_t* type);

// Whether a file of that type holds a patcher. Damaged ones do, as far as their suffix says so.
bool loader_holdspatcher(const char* name, short path, uint32_t type);
// Whether it looks like one by its first bytes, whatever its name and type say.
bool loader_looksaspatcher(const char* name, short path);
// Whether a file in JSON has a patcher's suffix. Others hold presets, colours or other data.
bool named_aspatcher(const char* name);

// argpad, for the next patcher in a box. One that is made anew has the number again that "#0" stood
// for: `g_loader_numberofnext`, once, unless that is 0.
void loader_padarguments(long argc, const atom* argv, long* count, atom* list);
extern int64_t g_loader_numberofnext;

// Whether a box says at once that there is no object of its name.
extern bool g_loader_tellsmissing;

// Whether patchers that are made now wait for their loadbangs.
bool loader_holdsloadbangs();

// The patcher of a device file, or null after a line in the console. Without collectives, null.
extern void* (*g_open_device)(const char* name, short path);

// The patcher of a file that belongs to an open project, opened there: it needs what the project
// has. Null: it belongs to none.
extern void* (*g_open_inproject)(const char* name, short path);
// Brings the patchers of a collective that is open to the front: 1, or 0 when it isn't.
extern long (*g_show_collective)(const char* name, short path);

// Installs the package in an archive. Does nothing until packages start.
extern long (*g_open_package)(const char* name, short path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
