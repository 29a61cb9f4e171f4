// One snapshot: a dictionary that says what it is, with the state under "snapshot" and, while it is
// in memory, a reference to the file that holds it under "fileref". Files (".zubsnap") hold the
// same as JSON text, but no reference.
//
// A snapshot may come with somebody else's patcher, and name any file: reading one is harmless,
// whoever deletes or writes checks first.
//
// Main thread. Texts that are missing read as the empty symbol.
#pragma once

#include "files/types/filetype.h"
#include "zub/path.h"
#include "zub/snapshot.h"

#include <string>

struct _dictionary;

enum : uint32_t { TYPE_SNAPSHOT = filetype("zb@s") };

// Both are made for one reading or writing.
struct _snapshotreader {
    object ob;
    _dictionary* snapshot; // what it reads
    _dictionary* payload;  // in that one, or null; the same for the next
    _dictionary* list;
    symbol* name;
    symbol* origin;
    symbol* type;
    symbol* subtype;
    symbol* filename;
    symbol* filepath;
    long filepos;
    long minorversion;
    long zipped;
};

struct _snapshotwriter {
    object ob;
    symbol* name;
    symbol* origin;
    symbol* type;
    symbol* subtype;
    _dictionary* payload; // null: none, as the next one
    _dictionary* list;
    symbol* filename; // empty: no file reference is written
    symbol* filepath;
    long filepos; // in the file's list; -1: the file holds this one alone
    char embed;
};

extern "C" {
void snapshot_initclass(); // readers, writers and lists
void snapshotreader_initclass();
void snapshotwriter_initclass();

// --- What a snapshot says of itself

symbol* snapshot_getname(_dictionary* d);
void snapshot_setname(_dictionary* d, symbol* name);
symbol* snapshot_getorigin(_dictionary* d);
symbol* snapshot_gettype(_dictionary* d);
symbol* snapshot_getsubtype(_dictionary* d);
char snapshot_getembed(_dictionary* d); // 0: taken into a file

// --- The file that it refers to

symbol* snapshot_getfileid(_dictionary* d); // one place in one file, seen from one origin
void snapshot_getfilepathandname(_dictionary* d, symbol** path, symbol** name);
// `name` has room for FILE_NAME_SIZE bytes. An error code when there is no such file.
long snapshot_getfilenameandvol(_dictionary* d, char* name, t_pathid* path);
long snapshot_fileexists(_dictionary* d);    // 1 or 0
long snapshot_fileisinplace(_dictionary* d); // ... on the disk, not only in a collective
// Without `own` only when it lies among the user's snapshots and is one.
void snapshot_deletefile(_dictionary* d, long own);
// Takes the state over from that file: a snapshot may have it only there.
void snapshot_holdpayload(_dictionary* d);
void snapshot_append_fileref(_dictionary* d, symbol* name, symbol* filename, symbol* filepath,
                             symbol* origin, long filepos);
symbol* snapshot_createfileid(const char* filename, t_pathid path, symbol* origin, long filepos);

// --- Where files go

symbol* snapshot_snapshotfolder(); // made when it is missing
symbol* snapshot_newname(_snapshotwriter* x);
// From the path, or the user chooses. Not 0 when the user doesn't.
long snapshot_userpathtofilename(symbol* pathname, symbol* name, char* filename, t_pathid* path);

// --- Readers

_snapshotreader* snapshotreader_from_filename(const char* filename, t_pathid path);
_snapshotreader* snapshotreader_from_fileref(_snapshotreader* x);
long snapshotreader_getsnapshot(_snapshotreader* x, _dictionary** snapshot);
symbol* snapshotreader_getfileid(_snapshotreader* x);

// --- Writers. The texts of the first are null when the object gave none: then there is no writer.

_snapshotwriter* snapshotwriter_new(symbol* name, symbol* origin, const char* type,
                                    const char* subtype, long embed);
_snapshotwriter* snapshotwriter_fromsnapshot(_dictionary* snapshot);
void snapshotwriter_addfileref(_snapshotwriter* x, symbol* filename, symbol* filepath,
                               long filepos);
void snapshotwriter_copyfileref(_snapshotwriter* x, _dictionary* snapshot);
void snapshotwriter_setembed(_snapshotwriter* x, long embed);
void snapshotwriter_setorigin(_snapshotwriter* x, symbol* origin);
void snapshotwriter_resetfilename(_snapshotwriter* x);
long snapshotwriter_buildtodictionary(_snapshotwriter* x, _dictionary** snapshot);
long snapshotwriter_buildtohandle(_snapshotwriter* x, char*** text); // without the file reference
long snapshotwriter_saveto(_snapshotwriter* x, const char* filename, t_pathid path);
// Chooses what is missing of file name and folder, which the writer then has.
long snapshotwriter_writefilesnapshot(_snapshotwriter* x);
}

// The path name of a folder with its file.
std::string snapshot_joined(symbol* folder, symbol* filename);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
