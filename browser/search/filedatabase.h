// The index of files, objects and their tags, which the file browser's queries read. This system
// keeps none: what runs a statement and what its state is stands in browser/search/sources.h, and
// what would keep an index up to date does nothing.
//
// Its rows are in the table _things, one for each file or object, with the columns _filename,
// _path, _name, _desc, _tags, _filtertext, _kind, _type, _typedesc, _added, _created, _modified,
// _package, _icon, _status, _id, _meta, _refs, _text and _aliasof. _environment has _key and
// _value.
#pragma once

#include "zub/hashtab.h"

struct t_jmenu;
struct _jcommand;
typedef struct _dictionary _dictionary;

extern "C" {
// The result (zub/database.h) is the caller's. -1 when there is none. Text from outside needs its
// quotes doubled.
long zubdb_query_direct(void** result, const char* sql);
long zubdb_query(void** result, const char* format, ...);
// Put what they find into the result under "results": dictionaries with "_name" and "_kind". -1
// when there is nothing to search.
long zubdb_search(_dictionary* result, _dictionary* query);
long zubdb_search_or(_dictionary* result, _dictionary** queries, long count);
long zubdb_search_sprintf(const char* format, ...);

long zubdb_getstate(); // -1: there is no index, and nothing that needs one should be offered
long zubdb_getprogress();
void* zubdb_getlistener(); // notifies "update"; null without an index
symbol* zubdb_getpath();
const char* zubdb_vx9repos(); // the folder of the program's sources, or null

void zubdb_startup();
void zubdb_new();
void zubdb_config();
void zubdb_filter();
long zubdb_reset();
void zubdb_setdroponquit(long drop);
void zubdb_update_setready(long ready);
void zubdb_enablenotifications(long on);
void zubdb_transaction_start();
void zubdb_transaction_end();

long zubdb_addfolder(short folder);
void zubdb_removefolder(short folder);
long zubdb_addfolder_kind_package(short folder, symbol* kind, symbol* package);
long zubdb_addfile(const char* pathname, long reserved); // -1 when it isn't taken
long zubdb_removefile(const char* pathname);             // -1 when it isn't there
void zubdb_user_singleton_add(const char* pathname);
void zubdb_user_singleton_remove(const char* pathname);
long zubdb_user_singleton_exists(const char* pathname);
void zubdb_user_singleton_drop();
void zubdb_user_singleton_purge();
void zubdb_tag(const char* name, const char* kind, symbol* tag);
long zubdb_object_typed(void* reserved, symbol* message, long count, atom* atoms);
void zubdb_enumerate_path(t_jmenu* menu, _jcommand* command, short folder, long options,
                          void* filter, long types, _hashtab* files);

// The form of a path name that stays right when the user's or the program's folder moves. The
// result has room for PATH_NAME_SIZE bytes.
long zubdb_pathname_conform(const char* pathname, char* conformed);

// 1 with a new text (sysmem_freeptr), or 0 with the text itself when it has no single quotes.
long zubdb_escape_singlequotes(const char* text, char** escaped);
void zubdb_escape_doublequotes(const char* text, char* escaped); // room for twice the text
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
