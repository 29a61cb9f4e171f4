// The files that dict boxes read, write and watch.
#include "files/types/filetype.h"
#include "kernel/codecs/yaml.h"
#include "kernel/containers/dictionary_files.h"
#include "objects/dict.h"
#include "objects/object_class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary_files.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/objectfiles.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <cstring>
#include <strings.h>
#include <utility>

// Ties a dict box to a file: finds the file, reads or writes it as JSON or YAML, and notes in the
// box which file that is. The calls for reading, importing, exporting and writing again only defer
// a static function that does the work. A read or write that succeeds goes through
// dictobj_remember, which sets path, name, folder and watcher together. Where no dialog chose the
// file, a write first asks is_changed whether the disk holds something the box never took in. That
// answer rests on replaced, typed, found, foundin and foundsum, so these must be kept in step with
// the file.
static constexpr uint32_t type_json = filetype("JSON"), type_yaml = filetype("YAML"),
                          type_dict = filetype("DICT");

// In any letter case, as files are found.
static bool ends_with(const char* name, const char* suffix) {
    const size_t length = strlen(name), ending = strlen(suffix);
    // The length is compared first, or the pointer would start before the name. For "a.yml" and
    // ".yml" the comparison starts at 5 - 4 = 1.
    return length >= ending && !strcasecmp(name + length - ending, suffix);
}

bool dictobj_isyaml(const char* file) {
    return ends_with(file, ".yaml") || ends_with(file, ".yml");
}

// Gives the name the suffix of its type, or finds out the type. A name that would become too long
// stays.
static void enforce_suffix(char* name, size_t size, uint32_t* type) {
    const bool json = ends_with(name, ".json");
    const bool yaml = dictobj_isyaml(name);
    const char* suffix = nullptr;
    // Type 0 means not known yet, and whatever lacks a YAML suffix then counts as JSON: "song"
    // becomes "song.json", while "song.yml" is YAML and keeps its name. A name that comes with
    // type_dict gets no suffix at all.
    if (!*type)
        *type = yaml ? type_yaml : type_json;
    if (*type == type_json && !json)
        suffix = ".json";
    else if (*type == type_yaml && !yaml)
        suffix = ".yaml";
    // The strict comparison leaves a byte for the closing zero: "song" and ".json" make 9
    // characters and need a size of at least 10.
    if (suffix && strlen(name) + strlen(suffix) < size)
        strcat(name, suffix);
}

// A null name makes the box forget its file. Without an absolute path there is no filename either,
// but packed still keeps the name if the folder is above 0.
void dictobj_remember(dictobj* x, const char* name, t_pathid folder, bool watch) {
    char path[PATH_NAME_SIZE];
    const bool there = name && !path_toabsolutesystempath(folder, name, path);
    x->filepath = there ? gensym(path) : nullptr;
    x->filename = there ? gensym(name) : nullptr;
    x->packed = name && folder > 0 ? gensym(name) : nullptr;
    x->folder = there || x->packed ? folder : (t_pathid)0;
    x->replaced = false;
    // Only a box that has a file can leave its watcher alone. With no file the old watcher goes,
    // even if watch is false.
    if (!watch && there)
        return;
    // The field is cleared before the old watcher is freed, so x->watcher doesn't point to a dying
    // object in the meantime.
    if (auto* const old = std::exchange(x->watcher, nullptr))
        object_free(old);
    if (there && (x->watcher = filewatcher_new(x, folder, name)))
        filewatcher_start(x->watcher);
}

// A type of 0 leaves the choice of format to the suffix. On an error the box keeps its dictionary
// and its file, as nothing is changed before the read has succeeded.
static void read_file(dictobj* x, const char* name, t_pathid folder, uint32_t type, bool watch) {
    const bool yaml = type == type_yaml || dictobj_isyaml(name);
    _dictionary* read = nullptr;
    const long code =
        yaml ? dictionary_read_yaml(name, folder, &read) : dictionary_read(name, folder, &read);
    if (code)
        return object_error(x, "cannot read dictionary: %ld", code);
    if (!read)
        return object_error(x, "cannot read dictionary: \"%s\" holds something else", name);
    dictobj_remember(x, name, folder, watch); // before those who are told may free the box
    // Taken now, because x may be gone when dictobj_isasfile needs the name.
    symbol* const shared = x->name;
    // Boxes of one name share the contents, but each may have its own file. One whose file isn't
    // the file just read is marked, so that is_changed later reports that file as different. For x
    // itself the mark comes out false, since it has just remembered this file.
    for (dictobj* const each : instances_of(shared))
        each->replaced = each->filename != x->filename || each->folder != x->folder;
    dictobj_replace(x, read);
    dictobj_isasfile(shared, name, folder, x);
    object_free(read);
}

// With `any` the name is looked up as it stands, otherwise with the suffix of its type. The name
// buffer must hold PATH_NAME_SIZE bytes.
static bool locate(dictobj* x, const symbol* given, bool any, char* name, t_pathid* folder,
                   uint32_t* type) {
    strncpy_zero(name, given->name, PATH_NAME_SIZE);
    if (!any)
        enforce_suffix(name, PATH_NAME_SIZE, type);
    return !locatefile_forobject(x, name, folder, type, nullptr, 0);
}

// There are three answers: nothing if the given name leads to no file, true if it leads to this
// very file in this folder, false if it leads elsewhere.
std::optional<bool> dictobj_finds(dictobj* x, const symbol* given, const char* file,
                                  t_pathid folder) {
    char name[PATH_NAME_SIZE];
    t_pathid found = 0;
    uint32_t type = 0;
    if (!locate(x, given, false, name, &found, &type))
        return std::nullopt;
    return found == folder && !strcmp(name, file);
}

// Or never held what the dictionary does.
static bool is_changed(dictobj* x, const char* name, t_pathid folder) {
    const symbol* const file = gensym(name);
    const bool found = x->found == file && x->foundin == folder;
    // A file whose contents the box never took in counts as changed as soon as it exists. Either
    // another box's read replaced the dictionary, or the typed name leads to this file but
    // dictobj_goonwith hasn't noted it as found.
    if ((x->replaced && x->filename == file && x->folder == folder) ||
        (!found && x->typed && dictobj_finds(x, x->typed, name, folder).value_or(false)))
        return path_exists(folder, name);
    // A sum of 0 means there is none to compare. With a foundsum of 7, a sum of 9 now means
    // changed, while 7 or 0 doesn't.
    const uint32_t now = found && x->foundsum ? objectfiles_sum(name, folder) : 0;
    return now && now != x->foundsum;
}

// Compares the dictionaries as serialized text, not the bytes of the file, so another layout or a
// change from JSON to YAML doesn't count as a difference.
static bool holds_same(dictobj* x, const char* name, t_pathid folder) {
    _dictionary* read = nullptr;
    dictobj_isyaml(name) ? dictionary_read_yaml(name, folder, &read)
                         : dictionary_read(name, folder, &read);
    char **own = nullptr, **theirs = nullptr;
    // The dictionary stays in use while it is serialized. If nothing was read, own stays null and
    // the answer is false.
    if (DictInUse dict(x); read)
        dictionary_serializeblob(dict.root, &own);
    const bool same =
        own && !dictionary_serializeblob(read, &theirs) && theirs && !strcmp(*own, *theirs);
    for (char** const each : {own, theirs})
        if (each)
            sysmem_freehandle(each);
    object_free(read);
    return same;
}

static void tell_newer(dictobj* x, symbol* file, long, atom*) {
    objectfiles_tellnewer(x, file->name);
}

void dictobj_goonwith(dictobj* x, const symbol* file, uint32_t sum) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    if (!locate(x, file, false, name, &folder, &type))
        return;
    // This also resets replaced, and the file is noted as found below, so is_changed can only go
    // by the sum here.
    dictobj_remember(x, name, folder, true);
    x->found = gensym(name);
    x->foundin = folder;
    x->foundsum = sum;
    if (!is_changed(x, name, folder))
        return;
    // Another sum with the same contents needs no question to the user.
    if (holds_same(x, name, folder))
        dictobj_isasfile(x->name, name, folder, x);
    else
        defer_low(x, (method)tell_newer, x->found, 0, nullptr); // its box is there then
}

void dictobj_appendfile(const dictobj* x, _dictionary* d) {
    if (x->filepath)
        dictionary_appendsym(d, "file"_sym, x->filepath);
}

void dictobj_takefile(dictobj* x, _dictionary* d) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    symbol* file = nullptr;
    dictionary_getsym(d, "file"_sym, &file);
    // Without a "file" entry the symbol stays null. That changes nothing for a box without a file,
    // and makes one that has a file forget it.
    if (file == x->filepath)
        return;
    const bool there = file && !path_frompotentialpathname(file->name, &folder, name); // or was
    dictobj_remember(x, there ? name : nullptr, folder, true);
}

static void import(dictobj* x, symbol* selector, long argc, atom* argv) {
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (argc > 0) {
        if (!locate(x, atom_getsym(argv), selector == "readany"_sym, name, &folder, &type))
            return object_error(x, "file not found: %s", name);
    } else {
        eventcontext_watch(x);
        const short cancelled = open_dialog(name, &folder, &type, nullptr, 0);
        // The unwatch comes first in the condition, so that it also runs after a cancelled dialog
        // and each watch is ended. If it answers false, x isn't touched again.
        if (!eventcontext_unwatch() || cancelled)
            return;
    }
    read_file(x, name, folder, type, true);
}

void dictobj_import(dictobj* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)import, selector, argc, argv);
}

static void read_again(dictobj* x, symbol*, long, atom*) {
    if (x->filename)
        read_file(x, x->filename->name, x->folder, 0, true);
    else
        import(x, "read"_sym, 0, nullptr);
}

void dictobj_readagain(dictobj* x) {
    defer(x, (method)read_again, nullptr, 0, nullptr);
}

// The watcher goes on as it is.
static void read_changed(dictobj* x, symbol*, long, atom*) {
    // Asked again when the deferred call runs, since a failed write may have cleared the name in
    // the meantime.
    if (x->filename)
        read_file(x, x->filename->name, x->folder, 0, false);
}

void dictobj_updatepath(dictobj* x) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t type = 0;
    // Looks for the file elsewhere only if it is gone from its folder. If the search fails too,
    // the box keeps what it knew.
    if (x->filename && !path_exists(x->folder, x->filename->name) &&
        locate(x, x->filename, true, name, &folder, &type))
        dictobj_remember(x, name, folder, true);
}

void dictobj_filechanged(dictobj* x, const char* name, short folder) {
    if (x->filename && folder != x->folder)
        return; // where it was before
    // After a failed write the name is null but the watcher goes on. Its next report gives the box
    // its file back, and the watcher stays.
    if (!x->filename)
        dictobj_remember(x, name, folder, false);
    defer(x, (method)read_changed, nullptr, 0, nullptr);
}

static bool write_file(dictobj* x, const char* name, t_pathid folder, uint32_t type) {
    // From a copy, as a disk may be slow.
    _dictionary* copy;
    {
        // This guard ends with the block, so the dictionary isn't held during the write.
        DictInUse dict(x);
        copy = dictionary_clone(dict.root);
    }
    if (!copy) {
        object_error(x, "out of memory");
        return false;
    }
    const long code = type == type_yaml ? dictionary_write_yaml(copy, name, folder)
                                        : dictionary_write(copy, name, folder);
    object_free(copy);
    if (code && type == type_yaml)
        object_error(x, "cannot write dictionary: %ld", code);
    if (code) { // "writeagain" asks for another place. The old file is read when it changes.
        x->filepath = x->filename = nullptr;
        return false;
    }
    objectfiles_waswritten(name, folder);
    dictobj_remember(x, name, folder, true);
    dictobj_isasfile(x->name, name, folder, x);
    return true;
}

static void export_to(dictobj* x, symbol* given, long, atom*) {
    char name[PATH_NAME_SIZE] = "";
    t_pathid folder = 0;
    uint32_t type = 0;
    if (given && *given->name) {
        // A buffer of its own, because newfile_forobject reads this name while it fills the other.
        char whole[PATH_NAME_SIZE];
        strncpy_zero(whole, given->name, sizeof whole);
        enforce_suffix(whole, sizeof whole, &type);
        newfile_forobject(x, whole, name, &folder);
    } else {
        const uint32_t types[] = {type_dict, type_json, type_yaml};
        saveas_promptset("Export as file...");
        eventcontext_watch(x);
        const short cancelled = saveasdialog_extended(name, &folder, &type, types, 3);
        saveas_promptset(nullptr); // it isn't for the next dialog
        if (!eventcontext_unwatch() || cancelled)
            return;
    }
    enforce_suffix(name, sizeof name, &type);
    const bool chosen = !given || !*given->name;
    // A file chosen in the dialog is written without a further question. Otherwise
    // objectfiles_keepnewer is asked only if the file has changed, and the write needs a nonzero
    // answer. A failed write is told through objectfiles_tellunsaved only after a dialog.
    if ((chosen || !is_changed(x, name, folder) || objectfiles_keepnewer(x, name, folder)) &&
        !write_file(x, name, folder, type) && chosen)
        objectfiles_tellunsaved(x, name);
}

void dictobj_export(dictobj* x, symbol* name) {
    defer(x, (method)export_to, name, 0, nullptr);
}

static void write_again(dictobj* x, symbol*, long, atom*) {
    // The typed name serves only until a file has been found. After that, as when a write has
    // failed, null goes to export_to, which opens the dialog.
    if (!x->filename) // no dialog in the middle of a song, as long as its text names a file
        return export_to(x, x->found ? nullptr : x->typed, 0, nullptr);
    uint32_t type = 0;
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, x->filename->name, sizeof name);
    // The type starts at 0, so the suffix decides: "song.yml" is written as YAML under its name,
    // and "song.txt" goes to "song.txt.json".
    enforce_suffix(name, sizeof name, &type);
    if (!is_changed(x, name, x->folder) || objectfiles_keepnewer(x, name, x->folder))
        write_file(x, name, x->folder, type);
}

void dictobj_writeagain(dictobj* x) {
    defer(x, (method)write_again, nullptr, 0, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
