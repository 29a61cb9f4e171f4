// A file or folder found on disk, with what was read about it.
//
// Any thread, but one reference belongs to one thread at a time. Results are 0 or -1, unless a
// comment says otherwise.
#pragma once

#include "zub/fileformat.h"
#include "zub/path.h"

#include <string>

enum {
    FILEREF_FOLDER = 1,
    FILEREF_PACKAGE = 2,
    FILEREF_TYPE_KNOWN = 4,
    FILEREF_DATES_KNOWN = 8, // and the size
    FILEREF_CREATION_KNOWN = 16,
};

enum { PACKAGE_UNKNOWN, PACKAGE_YES, PACKAGE_NO };

struct fileref {
    uint32_t flags;
    t_pathid parent; // 0 until known
    fsref ref;
    symbol* name; // null until known
    uint32_t type;
    uint32_t creator;
    int32_t package;
    uint64_t created, modified, accessed;
    uint64_t size;
};

// Fills a reference from what a folder says about an entry, without asking the disk again.
void fileref_fromentry(fileref* ref, folderplace* folder, t_pathid parent, const char* diskname,
                       bool isfolder);

// Lets an entry that is a link stand for its target, under its own name and folder. One that leads
// nowhere stays as it is.
void fileref_followlink(fileref* ref);

// By a path of the operating system. A link leads to its target.
long fileref_fromdiskpath(fileref* ref, const std::string& path);

extern "C" {
// Links lead to their targets, but in the "no alias resolution" forms.
long fileref_fromstring(fileref* ref, const char* pathname);
long fileref_fromstring_no_alias_resolution(fileref* ref, const char* pathname);
long fileref_fromfsref(fileref* ref, const fsref* from);
long fileref_fromfsref_no_alias_resolution(fileref* ref, const fsref* from);
long fileref_frompath(fileref* ref, t_pathid id, const char* name); // 0: a path name
long fileref_resolvealias(fileref* ref, long chains, long* isfolder, long* wasalias);
void fileref_tofsref(const fileref* ref, fsref* to);

long fileref_getname(fileref* ref, char* name);
long fileref_isfolder(const fileref* ref); // 1 or 0
long fileref_ispackage(fileref* ref);      // 1 or 0
void fileref_forcepackage(fileref* ref, long on);
uint32_t fileref_getfiletype(fileref* ref, long sniff);
t_pathid fileref_getparentpath(fileref* ref);
long fileref_getparent(fileref* ref, pathobject* record);
// Any result may be null.
long fileref_getdatesandsize(fileref* ref, uint64_t* modified, uint64_t* accessed,
                             uint64_t* created, uint64_t* size);
long fileref_getdates(fileref* ref, uint64_t* modified, uint64_t* accessed, uint64_t* created);
long fileref_getsize(fileref* ref, uint64_t* size);
long fileref_setdates(fileref* ref, const uint64_t* modified, const uint64_t* accessed,
                      const uint64_t* created);

// The program's own bundle, and its Resources folder. Set by path_init.
fileref* path_getappfileref();
pathobject* path_getresourcespathobject();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
