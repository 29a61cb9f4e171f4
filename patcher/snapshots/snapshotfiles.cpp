// Snapshots in files: how they get into a list and out of it, and which of them belong to the
// client.

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/stateedits.h"
#include "patcher/snapshots/snapshotlist.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <string>
#include <unordered_set>
#include <utility>

// Reading and writing one.

long snapshotlist_positionoffile(const _snapshotlist* x, symbol* id) {
    main_thread_only();
    for (long i = 0; id != ps_ && i < snapshotlist_count(x); ++i)
        if (snapshot_getfileid(snapshotlist_at(x, i)) == id)
            return i;
    return -1;
}

// Null when the user chooses none, when it isn't for the list, and when the list is gone: the user
// may close the patcher while the dialog is open.
static _snapshotreader* open_file(_snapshotlist* x, symbol* name) {
    const ObjectWatch lives(x);
    _snapshotreader* const reader = snapshotreader_from_userpath(name, 0);
    if (!reader || (lives && snapshotlist_accepts(x, reader)))
        return reader;
    object_free(reader);
    return nullptr;
}

static bool read_and_free(_snapshotlist* x, _snapshotreader* reader, long target, long* position) {
    if (target == -1)
        target = snapshotlist_positionoffile(x, snapshotreader_getfileid(reader));
    const bool done = snapshotlist_read(x, reader, target, position, nullptr);
    object_free(reader);
    return done;
}

bool snapshotlist_readfile(_snapshotlist* x, symbol* name, long target, long* position) {
    main_thread_only();
    _snapshotreader* const reader = open_file(x, name);
    return reader && read_and_free(x, reader, target, position);
}

// A file may have replaced all that was there: by hand that is a step, too.
static void record_import(_snapshotlist* x, _dictionary* before) {
    _dictionary* const now = snapshotlist_getall(x);
    const bool busy = std::exchange(x->data->busy, true);
    snapshotlist_setall(x, before);
    x->data->busy = busy;
    jpatchercontroller_setsnapshots(x->client, now);
    object_free(now);
}

void snapshotlist_import(void* client, symbol*, long argc, atom* argv) {
    main_thread_only();
    _snapshotlist* const x = snapshotlist_of(client);
    if (!x)
        return;
    const long named = argc > 0 && argv->type == ATYPE_LONG;
    const long target = named ? argv->value.as_long : -1;
    symbol* const name =
        named < argc && argv[named].type == ATYPE_SYM ? argv[named].value.as_sym : nullptr;
    const ObjectWatch lives(x);
    _snapshotreader* const reader = open_file(x, name);
    // Others may have been taken while the dialog was open.
    _dictionary* const before =
        reader && snapshotlist_isrecorded(x) ? snapshotlist_getall(x) : nullptr;
    const bool islist = reader && reader->list;
    long position = -1;
    if (reader && read_and_free(x, reader, target, &position)) {
        if (islist && lives) {
            x->current = position;
            snapshotlist_changed(x);
        }
        if (before && lives)
            record_import(x, before);
    } else if (lives && name) {
        object_error(client, "could not read snapshot: %s", name->name);
    } else if (lives) {
        object_error(client, "could not read snapshot");
    }
    object_free(before);
}

void snapshotlist_importany(void* client) {
    main_thread_only();
    snapshotlist_import(client, nullptr, 0, nullptr);
}

// Without a path name the user chooses the file.
static void write_copy(_snapshotlist* x, _snapshotwriter* writer, symbol* pathname, symbol* name) {
    char filename[PATH_NAME_SIZE] = "", folder[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    const ObjectWatch lives(x);
    long result = snapshot_userpathtofilename(pathname, name, filename, &path);
    if (!result && !(result = path_topotentialname(path, "", folder, 0))) {
        snapshotwriter_addfileref(writer, gensym(filename), gensym(folder), -1);
        result = snapshotwriter_writefilesnapshot(writer);
    } else if (!pathname) {
        result = KERR_NONE; // who wanted none
    }
    if (result && lives)
        object_error(x->client, "could not write snapshot: %s%s",
                     pathname ? pathname->name : writer->filename->name, disk_reason(result));
}

void snapshotlist_export(void* client, symbol*, long argc, atom* argv) {
    main_thread_only();
    _snapshotlist* const x = snapshotlist_of(client);
    if (!x)
        return;
    _dictionary* const snapshot =
        argc > 0 && argv->type == ATYPE_LONG ? snapshotlist_at(x, argv->value.as_long) : nullptr;
    if (!snapshot) {
        object_error(client, "No valid snapshot position given.");
        return;
    }
    if (_snapshotwriter* const writer = snapshotwriter_fromsnapshot(snapshot)) {
        write_copy(x, writer,
                   argc > 1 && argv[1].type == ATYPE_SYM ? argv[1].value.as_sym : nullptr,
                   writer->name);
        object_free(writer);
    }
}

// The list has the state, and needs the file no more.
static void let_go_of_file(_dictionary* snapshot) {
    dictionary_deleteentry(snapshot, "fileref"_sym);
    dictionary_appendlong(snapshot, "embed"_sym, 1);
}

// Whoever reads the list elsewhere doesn't have the files that its snapshots lie in.
static void hold_states(_dictionary* list) {
    long count = 0;
    atom* entries = nullptr;
    if (dictionary_getatoms(list, "entries"_sym, &count, &entries))
        return;
    for (long i = 0; i < count; ++i) {
        auto* const snapshot = (_dictionary*)atom_getobj(entries + i);
        snapshot_holdpayload(snapshot);
        let_go_of_file(snapshot);
    }
}

void snapshotlist_exportall(void* client) {
    main_thread_only();
    _snapshotlist* const x = snapshotlist_of(client);
    if (_snapshotwriter* const writer = x ? snapshotlist_newwriter(x) : nullptr) {
        hold_states(writer->list);
        write_copy(x, writer, nullptr, snapshotlist_clientname(x));
        object_free(writer);
    }
}

// Files that go and come back.

void snapshotlist_deletefile(_snapshotlist* x, _dictionary* snapshot) {
    main_thread_only();
    symbol* const id = snapshot_getfileid(snapshot);
    if (id == ps_ || !snapshot_fileisinplace(snapshot))
        return;
    snapshot_deletefile(snapshot, (long)x->data->written.count(id));
    if (!snapshot_fileisinplace(snapshot))
        x->data->deleted.insert(id);
}

void snapshotlist_restorefile(_snapshotlist* x, _dictionary* snapshot) {
    main_thread_only();
    symbol* const id = snapshot_getfileid(snapshot);
    if (!x->data->deleted.count(id) || snapshot_fileisinplace(snapshot))
        return;
    _snapshotwriter* const writer = snapshotwriter_fromsnapshot(snapshot);
    if (!writer)
        return;
    if (const long result = snapshotwriter_writefilesnapshot(writer))
        object_error(x->client, "could not write snapshot: %s%s", writer->filename->name,
                     disk_reason(result));
    object_free(writer);
}

// Which of them belong to the client.

struct searchdata {
    symbol *name = nullptr, *origin = nullptr, *type = nullptr, *subtype = nullptr;

    explicit searchdata(void* client) {
        object_method(client, "getsearchdata"_sym, &name, &origin, &type, &subtype);
    }

    bool fits(_dictionary* snapshot) const {
        const auto same = [](symbol* wanted, symbol* value) { return !wanted || wanted == value; };
        return same(name, snapshot_getname(snapshot)) &&
               same(origin, snapshot_getorigin(snapshot)) &&
               same(type, snapshot_gettype(snapshot)) &&
               same(subtype, snapshot_getsubtype(snapshot));
    }
};

// Takes out what the files no longer have, and what stands there twice.
static void clean_up(_snapshotlist* x, const searchdata& wanted) {
    std::unordered_set<symbol*> seen;
    for (long i = 0; i < snapshotlist_count(x);) {
        _dictionary* const snapshot = snapshotlist_at(x, i);
        symbol* const id = snapshot_getfileid(snapshot);
        if (id == ps_) {
            ++i;
            continue;
        }
        const bool twice = seen.contains(id);
        const bool stays = snapshot_getembed(snapshot) ||
                           (!twice && snapshot_fileexists(snapshot) && wanted.fits(snapshot));
        // The client's file was renamed or comes from another machine, or the state was taken
        // since.
        const bool only = x->data->saved ||
                          dictionary_hasentry(snapshotlist_container(x, i), "newerthanfile"_sym);
        if (!stays && !twice && only && dictionary_hasentry(snapshot, "snapshot"_sym)) {
            let_go_of_file(snapshot);
            ++i;
            continue;
        }
        if (stays) {
            seen.insert(id);
            ++i;
        } else {
            snapshotlist_remove(x, i);
        }
    }
}

static void update(_snapshotlist* x, symbol*, long, atom*) {
    snapshotlistdata& data = *x->data;
    if (data.searched || data.busy)
        return;
    data.busy = true;
    clean_up(x, searchdata(x->client));
    data.saved = false;
    data.busy = false;
    data.searched = true;
    x->momentaryvalid = 0;
}

void snapshotlist_updatefiles(_snapshotlist* x) {
    main_thread_only();
    if (!x->data->searched)
        defer(x, (method)update, nullptr, 0, nullptr);
}

void snapshotlist_forceupdatefilesnapshots(_snapshotlist* x) {
    main_thread_only();
    if (!x)
        return;
    x->data->searched = false;
    snapshotlist_updatefiles(x);
    snapshotlist_changed(x);
}

void snapshotlist_fileusage(_snapshotlist* x, void* collector) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid path;
    for (long i = 0; x && i < snapshotlist_count(x); ++i)
        if (!snapshot_getfilenameandvol(snapshotlist_at(x, i), name, &path))
            fileusage_addfile(collector, 0, name, path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
