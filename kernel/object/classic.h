// Classes of the kernel itself that are defined the classic way and installed with their first
// instance, and the install record behind that.
//
// Any thread: each has install records of its own, and a class is installed once.
#pragma once

#include "zub/classic.h"

struct installalias {
    symbol* name;
    installalias* next;
};

// A class being installed. The record on top of the stack is the current one.
struct installrecord {
    messlist* entries;
    zubclass type;
    int64_t capacity;
    int64_t count;
    installalias* aliases; // newest first
    messlist* constructor; // from the loader, whose memory it stays
    void* result;
    int16_t path;
    messlist** table;
    installrecord* next;
    int8_t refused;
};

extern "C" {
extern thread_local constinit installrecord* s_util_zub_install;

// Opens an install record; c_install always closes it.
void c_setup(messlist* constructor, symbol* name, short path, symbol* filename);
void c_new(symbol* name, method free_function, long size, short tiny, short noinlet);
void c_addmess(method function, symbol* selector, int type, ...); // types end with 0
void* c_install(messlist** table);
void check_alias(const char* filename, const char* name);
void class_setnoinlet(zubclass* c);

messlist* install_add(installrecord* record); // null when memory runs out
void install_free(installrecord* record);
short install_loadingpath();

// Instances of classic classes. `define` fills the class (c_new, c_addmess) when *table is null.
void* obj_new(messlist** table, void (*define)());
void* box_obj_new(messlist** table, void (*define)());
void* c_newobject(messlist* table);

// Registers a class made with class_new in "box", under the file it is being loaded from.
int box_class_register(zubclass* c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
