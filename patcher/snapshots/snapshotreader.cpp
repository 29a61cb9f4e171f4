// Reads snapshots, and checks what comes from files.

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/text/wholechars.h"
#include "patcher/snapshots/borrowedsnapshot.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/filedialog.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/stringutil.h"

#include <algorithm>
#include <string>
#include <utility>

// Turns a snapshot dictionary into a reader whose fields parse fills once, and answers questions
// about type, name, payload and list from them. A reader owns its dictionary when that is a clone
// or was read from a file; BorrowedSnapshot instead lends it one and detaches it again at the end.
// Payloads and lists are handed out as clones that belong to the caller, and when the dictionary
// lacks them, the file its fileref points to is read. snapshotreader_initclass has to run first,
// since readers are allocated from s_class.
static constexpr long newest_version = 2;
static zubclass* s_class;

static bool is_text(_dictionary* d, symbol* key, symbol** text) {
    // The atom's type is looked at first, so a number or a dictionary under the key is refused
    // instead of being turned into text.
    atom value;
    if (dictionary_getatom(d, key, &value) || !(value.type == ATYPE_SYM || atomisstring(&value)))
        return false;
    return !dictionary_getsym(d, key, text);
}

static bool parse(_snapshotreader* x) {
    _dictionary* const d = x->snapshot;
    symbol* filetype;
    atom version;
    // Text is required for the file type, type and name, and the version must be an integer: 2
    // passes, while 3 or 2.0 is refused. The fields read further down are optional and get
    // defaults.
    if (!is_text(d, "filetype"_sym, &filetype) || !is_text(d, "type"_sym, &x->type) ||
        dictionary_getatom(d, "version"_sym, &version) || version.type != ATYPE_LONG ||
        version.value.as_long > newest_version || !is_text(d, "name"_sym, &x->name))
        return false;
    dictionary_getdeflong(d, "minorversion"_sym, &x->minorversion, 0);
    dictionary_getdefsym(d, "origin"_sym, &x->origin, ps_);
    dictionary_getdefsym(d, "subtype"_sym, &x->subtype, ps_);
    dictionary_getdeflong(d, "snapshot_is_zipped"_sym, &x->zipped, 0);
    // Both pointers lead into d and aren't owned separately, so they hold only as long as the
    // dictionary does and must not be freed.
    x->payload = dictionary_in(d, "snapshot"_sym);
    x->list = dictionary_in(d, "snapshotlist"_sym);
    x->filename = x->filepath = ps_;
    // A filepos of -1 means the file as a whole; zero or more is a position in the list that the
    // file holds.
    x->filepos = -1;
    if (_dictionary* const fileref = dictionary_in(d, "fileref"_sym)) {
        dictionary_getdefsym(fileref, "filename"_sym, &x->filename, ps_);
        dictionary_getdefsym(fileref, "filepath"_sym, &x->filepath, ps_);
        dictionary_getdeflong(fileref, "filepos"_sym, &x->filepos, -1);
    }
    return true;
}

// Takes the dictionary over.
static _snapshotreader* new_reader(_dictionary* d) {
    // Null arrives here when the clone or read before it gave nothing, so callers needn't test for
    // it.
    if (!d)
        return nullptr;
    auto* const x = (_snapshotreader*)object_alloc(s_class);
    if (!x) {
        // The dictionary was handed over, so it has to be freed even though no reader came of it.
        object_free(d);
        return nullptr;
    }
    x->snapshot = d;
    if (parse(x))
        return x;
    // Freeing the reader runs snapshotreader_free, which frees the dictionary too; a second
    // object_free(d) here would free it twice.
    object_free(x);
    return nullptr;
}

static void snapshotreader_free(_snapshotreader* x) {
    object_free(x->snapshot);
}

static void return_snapshot(_snapshotreader* x) {
    x->snapshot = nullptr; // its owner frees it
    object_free(x);
}

BorrowedSnapshot::BorrowedSnapshot(_dictionary* d)
    : reader(d ? (_snapshotreader*)object_alloc(s_class) : nullptr) {
    main_thread_only();
    if (!reader)
        return;
    reader->snapshot = d;
    // The exchange leaves reader null, so the destructor has nothing to give back and callers can
    // test the object to see whether the dictionary was readable.
    if (!parse(reader))
        return_snapshot(std::exchange(reader, nullptr));
}

BorrowedSnapshot::~BorrowedSnapshot() {
    if (reader)
        return_snapshot(reader);
}

_snapshotreader* snapshotreader_from_dictionary(_dictionary* d) {
    main_thread_only();
    // The clone keeps the reader independent of what the caller later does to d.
    return new_reader(dictionary_clone(d));
}

_snapshotreader* snapshotreader_from_filename(const char* filename, t_pathid path) {
    main_thread_only();
    _dictionary* d = nullptr;
    return dictionary_read(filename, path, &d) ? nullptr : new_reader(d);
}

_snapshotreader* snapshotreader_from_fileref(_snapshotreader* x) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid path;
    return x->filepath == ps_ || snapshot_getfilenameandvol(x->snapshot, name, &path)
               ? nullptr
               : snapshotreader_from_filename(name, path);
}

static bool locate(char* name, t_pathid* path, const uint32_t* types, short count) {
    uint32_t type = 0;
    // The name is kept aside because the search gets name itself as a writable buffer. If "mix"
    // isn't found, "mix.zubsnap" is tried; a name with a dot in it gets no second try. The buffer
    // must hold PATH_NAME_SIZE characters.
    const std::string wanted = name;
    if (!locatefile_extended(name, path, &type, types, count))
        return true;
    if (wanted.find('.') != std::string::npos)
        return false;
    strncpy_zero(name, (wanted + ".zubsnap").c_str(), PATH_NAME_SIZE);
    return !locatefile_extended(name, path, &type, types, count);
}

// Nobody offers another name for the file, so it makes no difference whether one may be chosen.
_snapshotreader* snapshotreader_from_userpath(symbol* name, long) {
    main_thread_only();
    char filename[PATH_NAME_SIZE] = "";
    t_pathid path = 0;
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_SNAPSHOTS, &count);
    // A given name is searched for, and without one the user is asked; a dialog that ends without
    // a file gives null.
    if (name && name != ps_) {
        strncpy_zero(filename, name->name, sizeof(filename));
        if (!locate(filename, &path, types, count))
            return nullptr;
    } else {
        dialog_setkey(TYPE_SNAPSHOT);
        if (open_dialog(filename, &path, &type, types, count))
            return nullptr;
    }
    _snapshotreader* const x = snapshotreader_from_filename(filename, path);
    char folder[PATH_NAME_SIZE];
    // Notes in the dictionary where it was found, so that clones from snapshotreader_getsnapshot
    // carry the reference. The reader's own filename and filepath keep what parse read.
    if (x && !path_topotentialname(path, "", folder, 0))
        snapshot_append_fileref(x->snapshot, x->name, gensym(filename), gensym(folder), x->origin,
                                -1);
    return x;
}

static bool is_among(symbol* type, long count, symbol** types) {
    return count > 0 && std::find(types, types + count, type) != types + count;
}

// Calls visit(dictionary) for the snapshots in a list, until it answers false.
template <class Visit> static bool each_entry(_dictionary* list, Visit visit) {
    long count = 0;
    atom* entries = nullptr;
    if (list && !dictionary_getatoms(list, "entries"_sym, &count, &entries))
        for (long i = 0; i < count; ++i)
            if (atomisdictionary(entries + i) && !visit((_dictionary*)atom_getobj(entries + i), i))
                return false;
    return true;
}

long snapshotreader_fitstype(_snapshotreader* x, long count, symbol** types, long examine) {
    main_thread_only();
    // Without examine, a list is judged by its own type like other snapshots. With it, the entries
    // are judged instead: one readable entry of a foreign type makes the answer 0, unreadable
    // entries are passed over, and an empty list fits.
    if (!examine || x->type != "list"_sym)
        return is_among(x->type, count, types);
    return each_entry(x->list, [=](_dictionary* entry, long) {
        const BorrowedSnapshot reader(entry);
        return !reader || is_among(reader->type, count, types);
    });
}

static long give(_dictionary* found, _dictionary** copy) {
    *copy = found ? dictionary_clone(found) : nullptr;
    return *copy ? KERR_NONE : KERR_GENERIC;
}

// The state that a file holds of one of the snapshots in its list.
static long payload_in_list(_snapshotreader* file, long position, _dictionary** payload) {
    _dictionary* found = nullptr;
    each_entry(file->list, [&](_dictionary* entry, long i) {
        // The position counts all atoms of the list, including those that aren't dictionaries.
        // Past the end nothing is found and give reports an error.
        if (i == position)
            found = dictionary_in(entry, "snapshot"_sym);
        return i != position;
    });
    return give(found, payload);
}

long snapshotreader_getpayload(_snapshotreader* x, _dictionary** payload) {
    main_thread_only();
    // An embedded payload wins, and the file isn't opened then.
    if (x->payload)
        return give(x->payload, payload);
    *payload = nullptr;
    _snapshotreader* const file = snapshotreader_from_fileref(x);
    if (!file)
        return KERR_GENERIC;
    // The result is cloned out of the file's reader, which is why that reader can be freed right
    // after.
    const long result = x->filepos >= 0 && file->list ? payload_in_list(file, x->filepos, payload)
                                                      : give(file->payload, payload);
    object_free(file);
    return result;
}

long snapshotreader_getlist(_snapshotreader* x, _dictionary** list) {
    main_thread_only();
    if (x->list)
        return give(x->list, list);
    *list = nullptr;
    _snapshotreader* const file = snapshotreader_from_fileref(x);
    if (!file)
        return KERR_GENERIC;
    const long result = give(file->list, list);
    object_free(file);
    return result;
}

symbol* snapshotreader_getname(_snapshotreader* x) {
    main_thread_only();
    return x->name;
}

symbol* snapshotreader_getorigin(_snapshotreader* x) {
    main_thread_only();
    return x->origin;
}

long snapshotreader_haspayload(_snapshotreader* x) {
    main_thread_only();
    return x->payload != nullptr;
}

long snapshotreader_haslist(_snapshotreader* x) {
    main_thread_only();
    return x->list != nullptr;
}

long snapshotreader_getsnapshot(_snapshotreader* x, _dictionary** snapshot) {
    main_thread_only();
    return give(x->snapshot, snapshot);
}

symbol* snapshotreader_getfileid(_snapshotreader* x) {
    main_thread_only();
    return snapshot_getfileid(x->snapshot);
}

void snapshotreader_initclass() {
    // BorrowedSnapshot and new_reader allocate from this class, so it has to exist before the
    // first snapshot is read.
    s_class =
        class_new("snapshotreader", (method)snapshotreader_from_dictionary,
                  (method)snapshotreader_free, sizeof(_snapshotreader), nullptr, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
