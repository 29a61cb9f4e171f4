// Snapshots in files: how they get into a list and out of it, and which of them belong to the
// client because the file database says so.

#include "browser/search/filedatabase.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/stateedits.h"
#include "patcher/snapshots/snapshotlist.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/clock.h"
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
#include <utility>

// Reading and writing one.

long snapshotlist_positionoffile(const _snapshotlist* x, symbol* id) {
    // An empty id ends the search at once: snapshots without a file all have that one, and the
    // first of them would match.
    main_thread_only();
    for (long i = 0; id != ps_ && i < snapshotlist_count(x); ++i)
        if (snapshot_getfileid(snapshotlist_at(x, i)) == id)
            return i;
    return -1;
}

// Null when the user chooses none, when it isn't for the list, and when the list is gone: the user
// may close the patcher while the dialog is open.
static _snapshotreader* open_file(_snapshotlist* x, symbol* name) {
    // The watch has to exist before the dialog opens, as it tells afterwards whether x may still
    // be touched. A reader that is turned down is freed here; one that is returned belongs to the
    // caller.
    const ObjectWatch lives(x);
    _snapshotreader* const reader = snapshotreader_from_userpath(name, 0);
    if (!reader || (lives && snapshotlist_accepts(x, reader)))
        return reader;
    object_free(reader);
    return nullptr;
}

// Frees the reader whatever the outcome. A target of -1 means that none was asked for: then the
// snapshot that refers to the same file becomes the target, and without such a one it stays -1.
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
    // The imported state is fetched first, then the list goes back to what it was, and the
    // controller sets the new state, so that its step leads from `before` to `now`. Meanwhile
    // `busy` makes update() return at once. Its former value is put back, not plain false, since
    // it may have been set already.
    _dictionary* const now = snapshotlist_getall(x);
    const bool busy = std::exchange(x->data->busy, true);
    snapshotlist_setall(x, before);
    x->data->busy = busy;
    jpatchercontroller_setsnapshots(x->client, now);
    object_free(now);
}

// Takes an optional position, then an optional path: "2 lead" has target 2, while "lead" alone
// leaves it at -1. `named` is also the index of the path argument, 1 after a position and 0
// without one.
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
    // Noted now, because read_and_free() destroys the reader.
    const bool islist = reader && reader->list;
    long position = -1;
    if (reader && read_and_free(x, reader, target, &position)) {
        if (islist && lives) {
            x->current = position;
            snapshotlist_changed(x);
        }
        if (before && lives)
            record_import(x, before);
        if (lives)
            snapshotlist_edited(x);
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
    // An empty file name gives the path name of the folder alone, since the writer keeps folder
    // and file apart.
    if (!result && !(result = path_topotentialname(path, "", folder, 0))) {
        snapshotwriter_addfileref(writer, gensym(filename), gensym(folder), -1);
        result = snapshotwriter_writefilesnapshot(writer);
    } else if (!pathname) {
        result = KERR_NONE; // who wanted none
    }
    // Without a path name, an error that gets this far comes from the writing itself. By then the
    // writer has its file name, so the message has one to show.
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
    // Without a reference the snapshot has no file id, and clean_up() passes over it instead of
    // removing it for a file that is gone.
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
        // The state is found through the reference, so it has to be fetched first. In the other
        // order, a snapshot with its state only in a file would lose it.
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
    // An id in `written` marks a file that may go without further checks. Afterwards the disk is
    // asked again, because the deletion reports nothing: only a file that is really gone enters
    // `deleted`, where snapshotlist_restorefile() looks.
    snapshot_deletefile(snapshot, (long)x->data->written.count(id));
    if (!snapshot_fileisinplace(snapshot))
        x->data->deleted.insert(id);
}

// Writes only files that this list has deleted and whose place is still empty, so that nothing
// there is overwritten. The id stays in `deleted`; it is the look at the disk that prevents a
// second writing.
void snapshotlist_restorefile(_snapshotlist* x, _dictionary* snapshot) {
    main_thread_only();
    symbol* const id = snapshot_getfileid(snapshot);
    if (!x->data->deleted.count(id) || snapshot_fileisinplace(snapshot))
        return;
    _snapshotwriter* const writer = snapshotwriter_fromsnapshot(snapshot);
    if (!writer)
        return;
    if (const long result = snapshotwriter_writefilesnapshot(writer)) {
        object_error(x->client, "could not write snapshot: %s%s", writer->filename->name,
                     disk_reason(result));
        let_go_of_file(snapshot); // or it would be missed there, and go
    }
    object_free(writer);
}

// The search.

struct searchdata {
    // What stays null here matches any value. Symbols are unique for their text, so comparing
    // pointers is enough.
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

// Files are found by pieces of their JSON text. The database wants double quotes doubled.
static std::string pattern(const char* key, symbol* value) {
    // Quotes and backslashes get the backslash that they have in JSON, and a quote is then doubled
    // as well: for the key name, the value a"b gives %""name"" : ""a\""b""%. The spaces around the
    // colon are matched too, so the pattern depends on how the JSON text is laid out.
    const auto quoted = [](const char* text) {
        std::string result = "\"\"";
        for (; *text; ++text) {
            if (*text == '"' || *text == '\\')
                result += '\\';
            result += *text;
            if (*text == '"')
                result += '"';
        }
        return result + "\"\"";
    };
    return "%" + quoted(key) + " : " + quoted(value->name) + "%";
}

// For an id that is known already, only the name is noted, which tells clean_up() that the file
// was found. A new id gets a snapshot with the descriptive texts and a file reference; no state is
// read from the file here.
static void add_file(_snapshotlist* x, symbol* filename, symbol* folder, long position,
                     _dictionary* found) {
    symbol *id, *name, *origin, *type, *subtype;
    dictionary_getdefsym(found, "snapshotfileid"_sym, &id, ps_);
    if (id == ps_)
        return;
    dictionary_getdefsym(found, "name"_sym, &name, ps_);
    if (const auto known = x->data->fileids.find(id); known != x->data->fileids.end()) {
        known->second = name;
        return;
    }
    dictionary_getdefsym(found, "origin"_sym, &origin, ps_);
    dictionary_getdefsym(found, "type"_sym, &type, ps_);
    dictionary_getdefsym(found, "subtype"_sym, &subtype, ps_);
    _snapshotwriter* const writer = snapshotwriter_new(name, origin, type->name, subtype->name, 0);
    if (!writer)
        return;
    snapshotwriter_addfileref(writer, filename, folder, position);
    _dictionary* snapshot;
    if (!snapshotwriter_buildtodictionary(writer, &snapshot))
        snapshotlist_append(x, new_container(snapshot), false);
    object_free(writer);
    x->data->fileids[id] = name;
}

// Rows with a status or without readable metadata are passed over. A "snapshotlist" means a file
// with several snapshots, where the index is the position; entries that aren't dictionaries are
// skipped but still counted. Since the entries lie inside `meta`, it is freed last.
static void add_result(_snapshotlist* x, _dictionary* result) {
    symbol *status, *filename, *folder;
    const char* text = nullptr;
    dictionary_getdefsym(result, "_status"_sym, &status, ps_);
    dictionary_getdefsym(result, "_filename"_sym, &filename, ps_);
    dictionary_getdefsym(result, "_path"_sym, &folder, ps_);
    _dictionary* const meta = status == ps_ && !dictionary_getstring(result, "_meta"_sym, &text)
                                  ? dictionary_fromjson(text)
                                  : nullptr;
    if (!meta)
        return;
    long count = 0;
    atom* entries = nullptr;
    if (dictionary_getatoms(meta, "snapshotlist"_sym, &count, &entries))
        add_file(x, filename, folder, -1, meta);
    else
        for (long i = 0; i < count; ++i)
            if (atomisdictionary(entries + i))
                add_file(x, filename, folder, i, (_dictionary*)atom_getobj(entries + i));
    object_free(meta);
}

static void search(_snapshotlist* x, const searchdata& wanted) {
    const std::pair<const char*, symbol*> parts[] = {{"name", wanted.name},
                                                     {"origin", wanted.origin},
                                                     {"type", wanted.type},
                                                     {"subtype", wanted.subtype}};
    atom patterns[4];
    long count = 0;
    for (const auto& [key, value] : parts)
        if (value)
            atom_setsym(patterns + count++, gensym(pattern(key, value).c_str()));
    // A client that names nothing gets no search, as the query would have nothing to go by.
    if (!count)
        return;
    _dictionary *const query = dictionary_new(), *const result = dictionary_new();
    dictionary_appendatoms(query, "_meta"_sym, count, patterns);
    if (!zubdb_search(result, query))
        for (_dictionary* const file : dictionaries_in(result, "results"_sym))
            add_result(x, file);
    object_free(query);
    object_free(result);
}

// Takes out what the files no longer have, and what stands there twice.
static void clean_up(_snapshotlist* x, const searchdata& wanted) {
    // During this pass a value in `fileids` is a name when the search found the file, null when it
    // didn't, and this marker when an earlier snapshot already stands for the file. Take two that
    // aren't embedded, for one file found as "lead": the first takes that name and sets the
    // marker, the second meets the marker and is removed.
    symbol* const twice = "##DUPLICATEXXDETECTOR##"_sym;
    auto& ids = x->data->fileids;
    for (long i = 0; i < snapshotlist_count(x);) {
        _dictionary* const snapshot = snapshotlist_at(x, i);
        symbol* const id = snapshot_getfileid(snapshot);
        if (id == ps_) {
            ++i;
            continue;
        }
        const auto known = ids.find(id);
        // Copied out, because removing the snapshot forgets the id, and `known` must not be used
        // after that.
        symbol* const name = known == ids.end() ? nullptr : known->second;
        // After the marker only an embedded snapshot stays. One whose file was found stays in any
        // case, and one whose file wasn't stays when it is embedded or when the file exists and
        // the texts still fit.
        const bool stays = name == twice ? snapshot_getembed(snapshot)
                           : name        ? true
                                         : snapshot_getembed(snapshot) ||
                                        (snapshot_fileexists(snapshot) && wanted.fits(snapshot));
        if (stays && name && name != twice)
            snapshot_setname(snapshot, name);
        // The client's file was renamed or comes from another machine, or the state was taken
        // since.
        const bool only = x->data->saved ||
                          dictionary_hasentry(snapshotlist_container(x, i), "newerthanfile"_sym);
        // Instead of being removed, a snapshot that has its state drops the reference and goes on
        // as an embedded one. Duplicates don't come here, as their name is the marker and not
        // null.
        if (!stays && !name && only && dictionary_hasentry(snapshot, "snapshot"_sym)) {
            let_go_of_file(snapshot);
            ids.erase(id);
            ++i;
            continue;
        }
        if (stays)
            ++i;
        else
            snapshotlist_remove(x, i); // which forgets the id: one that came before is found again
        // The marker is set again even after a removal, or a third snapshot of the same file would
        // look like one that wasn't found.
        if (stays || name == twice)
            ids[id] = twice;
    }
    // Ids stay known but count as not found, so the next search starts without leftovers.
    for (auto& [id, name] : ids)
        name = nullptr;
}

static void update(_snapshotlist* x, symbol*, long, atom*) {
    // Several deferred calls may be waiting: the first does the work, and the others find
    // `searched` set. `saved` is cleared only after clean_up(), which still reads it.
    snapshotlistdata& data = *x->data;
    if (data.searched || data.busy)
        return;
    data.busy = true;
    const searchdata wanted(x->client);
    search(x, wanted);
    clean_up(x, wanted);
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

// The database tells of many files at once: one search follows.

static void start_revalidation(_snapshotlist* x, symbol*, long, atom*) {
    // A clock that is running isn't set back, so a steady stream of messages can't put the search
    // off for good: with messages at 0, 300 and 900 ms it fires about 1000 ms after the first.
    constexpr long pause = 1000; // milliseconds
    if (!clock_isset_nolock(x->data->revalidation))
        clock_delay(x->data->revalidation, pause);
}

// Only marks the last search as outdated. The next one starts through snapshotlist_updatefiles(),
// which does nothing while `searched` is set.
static void revalidate(_snapshotlist* x) {
    x->data->searched = false;
    snapshotlist_changed(x);
}

void snapshotlist_notify(_snapshotlist* x, symbol*, symbol* message, void* sender, void*) {
    main_thread_only();
    if (!sender || sender != x->data->database)
        return;
    // The pointer is cleared when the database goes, so that no later sender is taken for it.
    if (message == "free"_sym) {
        x->data->database = nullptr;
        object_detach_byptr(x, sender);
    } else if (message == "update"_sym) {
        defer(x, (method)start_revalidation, nullptr, 0, nullptr);
    }
}

// Clock and pointer are set before attaching, so that the first message finds both. Without a
// listener neither is set, and the list gets no notices.
void snapshotlist_watchfiles(_snapshotlist* x) {
    main_thread_only();
    void* const database = zubdb_getlistener();
    if (!database)
        return;
    x->data->revalidation = clock_new(x, (method)revalidate);
    clock_set_mainthread(x->data->revalidation, 1);
    x->data->database = database;
    object_attach_byptr_register(x, database, "nobox"_sym);
}

// A file that is found only in a collective counts too, while snapshots whose file can't be found
// are left out. A null list adds nothing.
void snapshotlist_fileusage(_snapshotlist* x, void* collector) {
    main_thread_only();
    char name[FILE_NAME_SIZE];
    t_pathid path;
    for (long i = 0; x && i < snapshotlist_count(x); ++i)
        if (!snapshot_getfilenameandvol(snapshotlist_at(x, i), name, &path))
            fileusage_addfile(collector, 0, name, path);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
