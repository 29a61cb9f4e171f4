// Collectives: one file that holds patchers and all they need. An open one is a volume: its number,
// from 10 on, is a path identifier, and a name there names one of its entries. Main thread.
//
// Results are 0 or an error code, and null when there is no such thing, unless a comment says
// otherwise. Names are compared without regard to the case of ASCII letters. Parts of the file may
// be missing or damaged: an entry may have no name at all.
#pragma once

#include "zub/collective.h"

struct _linklist;

enum {
    XPCENTRY_FLAG_LOAD = 0x1, // a patcher that opens with the collective
    XPCENTRY_FLAG_HIDDEN = 0x2,
    XPCENTRY_FLAG_EXTRACT = 0x8, // is wanted as a file of its own
    XPCENTRY_FLAG_TOPLEVEL = 0x10,
    XPCENTRY_FLAG_LOWPRIORITY = 0x20, // a file of that name on the search path wins
};

// When entries go into the folder of a project: which of two files stays.
enum {
    XPCENTRY_MERGE_UNKNOWN = 0, // the user has to say
    XPCENTRY_MERGE_NONE = 1,
    XPCENTRY_MERGE_USECOLLECTIVE = 2,
    XPCENTRY_MERGE_USEDISK = 3,
};

struct xpcentry {
    object header;
    xpcoll* owner;
    symbol* lookupname; // in lower case; null without a name
    uint32_t offset;    // from the start of the collective
    uint32_t type;      // four characters
    uint32_t size;
    uint32_t restype; // of a resource
    symbol* resname;
    int32_t flags;
    int32_t resid;
    int32_t version;
    symbol* author;
    uint32_t creator;
    int32_t creatorversion;
    int32_t compression;
    int32_t checksum;
    symbol* name;  // as stored; null without one
    uint32_t date; // changed then, in local seconds since 1904; 0: unknown
    // Of the file on disk that it meets when it is merged.
    t_pathid diskpath;
    uint64_t diskdate;
    uint64_t disksize;
    int32_t mergeaction;
};

extern "C" {

// --- Opening. A collective stays as long as somebody holds it: a document, an open entry, a
// caller.

void xpcoll_init();
void xpcoll_close();
void xpcoll_setdebug(long on); // writes directories that are read to the log

// --- Open collectives

xpcoll* xpcoll_fromvolid(t_pathid volume);
xpcoll* xpcoll_fromname(symbol* name); // the first that holds it
long xpcoll_voltoname(t_pathid volume, char* name);
long xpcoll_sourcetype(const char* name, t_pathid volume); // 1 when made of resources
t_pathid xpcoll_getpath(xpcoll* x); // of its file's folder; 32767 when it has no file
t_pathid xpcoll_gettemppath_forinstance(xpcoll* x); // what it has put on disk; 0: no such folder

// --- Entries

_linklist* xpcoll_getentries(xpcoll* x);                 // stays its own
xpcentry* xpcoll_getnamedentry(xpcoll* x, symbol* name); // null: the patcher that it was built from
xpcentry* xpcoll_gettypenamedentry(xpcoll* x, symbol* name, uint32_t type);
// A new array (sysmem_freeptr) of those whose names hold the text, hidden ones, too; none: no
// array.
void xpcoll_getmatchingentries(xpcoll* x, symbol* text, xpcentry*** entries, long* count);
void xpcoll_renameentry(xpcoll* x, symbol* name, symbol* newname);
long xpcoll_getentryflags(xpcoll* x, symbol* name);
void xpcoll_setentryflags(xpcoll* x, symbol* name, long flags);
long xpcoll_haslowpriority(xpcoll* x);
long xpcoll_openentry(xpcoll* x, xpcentry* entry, sysfile** file);

// --- For whoever looks for files. Volume 0 is any.

long xpcoll_filesearch(const char* name, t_pathid volume, t_pathid* path, uint32_t* type,
                       const uint32_t* types, short count, long* lowpriority);
long xpcoll_gettype(const char* name, t_pathid volume, const uint32_t* types, short count,
                    fileinfo* info);
// While a patcher loads from a collective. 0 when found, else 1.
long event_locatefile_collectiveload(char* name, t_pathid* path, uint32_t* type,
                                     const uint32_t* types, short count);
long xpcoll_extload(const char* name, symbol* classname, t_pathid volume);

// --- Writing. Begin, add, end; then free the collective.

// The old file stays until xpcoll_endwrite, and when that fails.
long xpcoll_beginwrite(const char* name, t_pathid path, xpcoll** collective);
long xpcoll_beginwritetofilehandle(const char* name, t_pathid path, sysfile* file,
                                   xpcoll** collective);
// Null when it couldn't be written.
xpcentry* xpcoll_addhandle(xpcoll* x, sysmem_handle data, const char* name, uint32_t type,
                           uint32_t restype, long resid, long flags, uint32_t date);
xpcentry* xpcoll_addfilehandle(xpcoll* x, const char* name, sysfile* file, uint32_t type,
                               uint32_t date, long flags);
long xpcoll_endwrite(xpcoll* x);    // whether all was written
void xpcoll_cancelwrite(xpcoll* x); // then xpcoll_endwrite fails, and the old file stays
// Shows the user what ended it, unless that was the user. Null: it couldn't even begin.
void xpcoll_tellfailure(const xpcoll* x);

// --- Into folders

// The folder that holds an entry as a file of its own, for who can only read such; 0: it can't be
// written. It goes with the collective.
t_pathid xpcoll_ondisk(const char* name, t_pathid volume);
// Unpacks the folder that is stored under a name. 1 when that went well.
long xpcoll_unzipfolder(xpcoll* x, const char* folder, t_pathid destination);
long xpcoll_writemachoextern(xpcoll* x, xpcentry* entry, const char* name, const char* bundle,
                             t_pathid destination, long setdate);
long xpcoll_copymachoextern(xpcoll* x, xpcentry* entry, t_pathid destination);
long xpcentry_ismachosubfile(xpcentry* entry); // a part of a stored plug-in

// Puts a frozen device's files into the folder of its project.
long xpcoll_unfreezedevice(xpcoll* x, void* patcher, void* project);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
