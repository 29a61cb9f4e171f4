// A folder, with every operation on the files in it. Records are plain values: keep them on the
// stack and copy them.
//
// Any thread. Names are file names, never path names; an empty or null name stands for the folder
// itself. Results are 0 or an error code, which is mostly -1, unless a comment says otherwise.
#pragma once

#include "zub/path.h"

#include <string>

struct pathobject {
    t_pathid id; // 0 until it is known
    fsref ref;   // without a name
};

// Paths of the operating system.
std::string pathobject_diskpath(const pathobject* record); // empty when the folder is gone
// Of an item in the folder as it is written, whether it exists or not; empty for an impossible
// name.
std::string pathobject_itempath(const pathobject* record, const char* name);
// Of an existing item, found by any writing of its name; empty when there is none.
std::string pathobject_finditem(const pathobject* record, const char* name);
bool pathobject_fromdiskpath(pathobject* record, const std::string& path);
t_pathid pathid_fromdiskpath(const std::string& path); // 0 when there is no such folder
std::string fsref_diskpath(const fsref& ref);
// The item itself, also when it is a link.
bool fsref_fromdiskpath(fsref* ref, const std::string& path);

// What is known about an item at a path. `name` and `folder` are its own. With types, it is one of
// these where its suffix leaves the choice.
long item_getinfo(const std::string& path, const char* name, t_pathid folder, fileinfo* info,
                  const uint32_t* types, short count, long sniff);

// "Root:/..." of a path of the operating system.
std::string absolute_name(const std::string& diskpath);

extern "C" {
long pathobject_frompath(pathobject* record, t_pathid id);
long pathobject_fromstring(pathobject* record, const char* pathname);
long pathobject_fromfsref(pathobject* record, const fsref* ref);
void pathobject_tofsref(const pathobject* record, fsref* ref);
long pathobject_tostring(pathobject* record, char* pathname);
long pathobject_equal(const pathobject* a, const pathobject* b); // 1 or 0
long pathobject_isroot(const pathobject* record); // -1 for "/" and unreadable folders
long pathobject_getname(pathobject* record, char* name);
long pathobject_getparent(const pathobject* record, pathobject* parent);
long pathobject_getparent_inplace(pathobject* record);
long pathobject_subfolder(const pathobject* record, const char* name, pathobject* folder);
long pathobject_subfolder_inplace(pathobject* record, const char* name);

// The folder's identifier, given on first use; 0 when there are no more.
t_pathid pathobject_genpath(pathobject* record);
t_pathid pathobject_genpath_pack(pathobject* record, long ignored);
t_pathid pathobject_genpath_dir(pathobject* record);
t_pathid pathobject_lookup(pathobject* record); // 0 when it has none
t_pathid path_newfrompathobject(pathobject* record);
long path_tablesize();
bool path_tableisfull(); // no folder gets an identifier any more until the program starts again

long pathobject_getfileref_name(pathobject* record, fileref* ref, const char* name);
long pathobject_getfileinfo(pathobject* record, const char* name, fileinfo* info,
                            const uint32_t* types, short count, long sniff);
long pathobject_setfileinfo(const pathobject* record, const char* name, const fileinfo* info);
long pathobject_parse(const char* pathname, pathobject* record, char* name, long noalias);

long pathobject_getmoddate(const pathobject* record, uint64_t* seconds);
long pathobject_getfilemoddate(const pathobject* record, const char* name, uint64_t* seconds);
long pathobject_getfilecreationdate(const pathobject* record, const char* name, uint64_t* seconds);
long pathobject_getfilesize(const pathobject* record, const char* name, uint64_t* size);
long pathobject_getfiledatesandsize(const pathobject* record, const char* name, uint64_t* created,
                                    uint64_t* modified, uint64_t* accessed, uint64_t* size);
long pathobject_setfilemoddate(const pathobject* record, const char* name, uint64_t seconds);

long pathobject_openfile(const pathobject* record, const char* name, sysfile** file,
                         long permission);
long pathobject_createfile(const pathobject* record, const char* name, sysfile** file,
                           uint32_t type);
long pathobject_renamefile(const pathobject* record, const char* name, const char* newname);
long pathobject_deletefile(const pathobject* record, const char* name);
long pathobject_copyfile(const pathobject* record, const char* name, const pathobject* destination,
                         const char* newname);
long pathobject_movefile(const pathobject* record, const char* name, const pathobject* destination,
                         const char* newname);
long pathobject_createfolder(const pathobject* record, const char* name, pathobject* folder,
                             long replace);
long pathobject_topotentialname(const pathobject* record, const char* name, char* pathname,
                                long mustexist);

long pathobject_tempfolder(pathobject* record); // of this process; it starts empty
long pathobject_userfolder(pathobject* record);
long pathobject_desktopfolder(pathobject* record);
}

extern short g_zub_notypeinfo; // new files get no type

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
