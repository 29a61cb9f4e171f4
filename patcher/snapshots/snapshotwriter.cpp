// Builds snapshots, and writes them to files.

#include "files/paths/replacetext.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/snapshots/borrowedsnapshot.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <cstring>
#include <string>

// Collects the parts of a snapshot in a writer object and turns them into a dictionary, a text
// handle or a file. A writer starts from names and types or from an existing snapshot, may then be
// given payload, list and file reference, and is built at the end, which can be done repeatedly
// because build copies the parts. The writer owns its payload and list. The text for files is
// built without a fileref, while the dictionary form includes one once a filename is set.
// snapshotwriter_initclass has to come before the first writer.
static zubclass* s_class;

static void replace(_dictionary*& old, _dictionary* added) {
    object_free(old);
    old = added;
}

_snapshotwriter* snapshotwriter_new(symbol* name, symbol* origin, const char* type,
                                    const char* subtype, long embed) {
    main_thread_only();
    // Type and subtype are required, and without them no writer is made; a null name or origin is
    // replaced by ps_, so later code can use both without a test.
    auto* const x = type && subtype ? (_snapshotwriter*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    x->name = name ? name : ps_;
    x->origin = origin ? origin : ps_;
    x->type = gensym(type);
    x->subtype = gensym(subtype);
    x->filename = x->filepath = ps_;
    x->filepos = -1;
    x->embed = (char)embed;
    return x;
}

static void snapshotwriter_free(_snapshotwriter* x) {
    replace(x->payload, nullptr);
    replace(x->list, nullptr);
}

_snapshotwriter* snapshotwriter_fromsnapshot(_dictionary* d) {
    main_thread_only();
    _snapshotwriter* const x =
        snapshotwriter_new(snapshot_getname(d), snapshot_getorigin(d), snapshot_gettype(d)->name,
                           snapshot_getsubtype(d)->name, snapshot_getembed(d));
    if (!x)
        return nullptr;
    // The reference is copied apart from the contents, so it is kept even if the reader below
    // refuses the dictionary.
    snapshotwriter_copyfileref(x, d);
    if (const BorrowedSnapshot reader(d); reader) {
        // The reader fetches the payload from the referenced file if the snapshot doesn't hold it,
        // so the writer ends up with the state itself. The clones are written straight into the
        // fields, which is right only while the writer has no parts yet.
        snapshotreader_getpayload(reader, &x->payload);
        snapshotreader_getlist(reader, &x->list);
    }
    return x;
}

void snapshotwriter_addpayload(_snapshotwriter* x, _dictionary* payload) {
    main_thread_only();
    // The clone is made before replace frees the old part, so even the writer's own payload may be
    // passed in.
    replace(x->payload, dictionary_clone(payload));
}

void snapshotwriter_addlist(_snapshotwriter* x, _dictionary* list) {
    main_thread_only();
    replace(x->list, dictionary_clone(list));
}

static symbol* with_suffix(symbol* filename) {
    // A dot anywhere in the name counts as a suffix: "mix" becomes "mix.zubsnap", while "mix.old"
    // stays. ps_ passes through, since it marks a writer without a file.
    return filename == ps_ || strchr(filename->name, '.')
               ? filename
               : gensym((std::string(filename->name) + ".zubsnap").c_str());
}

void snapshotwriter_addfileref(_snapshotwriter* x, symbol* filename, symbol* filepath,
                               long filepos) {
    main_thread_only();
    x->filename = with_suffix(filename);
    x->filepath = filepath;
    x->filepos = filepos;
}

void snapshotwriter_copyfileref(_snapshotwriter* x, _dictionary* d) {
    main_thread_only();
    // Without a fileref the writer keeps the filename, path and position it had.
    _dictionary* const fileref = dictionary_in(d, "fileref"_sym);
    if (!fileref)
        return;
    snapshot_getfilepathandname(d, &x->filepath, &x->filename);
    dictionary_getdeflong(fileref, "filepos"_sym, &x->filepos, -1);
}

void snapshotwriter_setembed(_snapshotwriter* x, long embed) {
    main_thread_only();
    x->embed = (char)embed;
}

void snapshotwriter_setorigin(_snapshotwriter* x, symbol* origin) {
    main_thread_only();
    x->origin = origin;
}

void snapshotwriter_resetfilename(_snapshotwriter* x) {
    main_thread_only();
    x->filename = ps_;
}

static void append_copy(_dictionary* d, symbol* key, _dictionary* source) {
    _dictionary* const copy = source ? dictionary_clone(source) : nullptr;
    // Once appended, the copy belongs to d; after a failure it is still ours and has to be freed.
    if (copy && dictionary_appenddictionary(d, key, copy))
        object_free(copy);
}

static _dictionary* build(_snapshotwriter* x, bool fileref) {
    _dictionary* const d = dictionary_new();
    if (!d)
        return nullptr;
    dictionary_appendsym(d, "filetype"_sym, "Vx9Snapshot"_sym);
    // The reader refuses versions above its newest_version, so the two numbers have to be raised
    // together.
    dictionary_appendlong(d, "version"_sym, 2);
    dictionary_appendlong(d, "minorversion"_sym, 0);
    dictionary_appendsym(d, "name"_sym, x->name);
    dictionary_appendsym(d, "origin"_sym, x->origin);
    dictionary_appendsym(d, "type"_sym, x->type);
    dictionary_appendsym(d, "subtype"_sym, x->subtype);
    dictionary_appendlong(d, "embed"_sym, x->embed);
    append_copy(d, "snapshot"_sym, x->payload);
    append_copy(d, "snapshotlist"_sym, x->list);
    if (fileref && x->filename != ps_)
        snapshot_append_fileref(d, x->name, x->filename, x->filepath, x->origin, x->filepos);
    return d;
}

long snapshotwriter_buildtodictionary(_snapshotwriter* x, _dictionary** snapshot) {
    main_thread_only();
    *snapshot = build(x, true);
    return *snapshot ? KERR_NONE : KERR_OUT_OF_MEMORY;
}

long snapshotwriter_buildtohandle(_snapshotwriter* x, char*** text) {
    main_thread_only();
    *text = nullptr;
    // The fileref is left out, so the text doesn't name the place it is written to.
    _dictionary* const d = build(x, false);
    if (!d)
        return KERR_OUT_OF_MEMORY;
    const long result = dictionary_serializeblob(d, text);
    object_free(d);
    return result;
}

long snapshotwriter_saveto(_snapshotwriter* x, const char* filename, t_pathid path) {
    main_thread_only();
    char** text;
    // The handle is freed here only after it was built; on an error the function leaves before any
    // file is touched.
    if (const long result = snapshotwriter_buildtohandle(x, &text))
        return result;
    bool created = false;
    const long result = replace_textfile(filename, path, TYPE_SNAPSHOT, text, 0, &created);
    sysmem_freehandle(text);
    return result;
}

long snapshotwriter_writefilesnapshot(_snapshotwriter* x) {
    main_thread_only();
    // A new file holds this one snapshot, so a position in some earlier list no longer applies.
    if (x->filename == ps_) {
        x->filename = snapshot_newname(x);
        x->filepos = -1;
    }
    if (x->filepath == ps_)
        x->filepath = snapshot_snapshotfolder();
    // The suffix is added after a new name may have been chosen, so both kinds of name get it.
    x->filename = with_suffix(x->filename);
    char filename[FILE_NAME_SIZE];
    t_pathid path = 0;
    if (x->filename == ps_ ||
        path_frompotentialpathname(snapshot_joined(x->filepath, x->filename).c_str(), &path,
                                   filename))
        return KERR_GENERIC;
    char folder[PATH_NAME_SIZE];
    // Path and name are stored back as resolved, so a dictionary built afterwards refers to the
    // file that was written.
    if (!path_topotentialname(path, "", folder, 0)) { // it may have been given from another folder
        x->filepath = gensym(folder);
        x->filename = gensym(filename);
    }
    return snapshotwriter_saveto(x, filename, path);
}

void snapshotwriter_initclass() {
    s_class = class_new("snapshotwriter", (method)snapshotwriter_new, (method)snapshotwriter_free,
                        sizeof(_snapshotwriter), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
