// What the patchers of a project need. Their files are read for it, a few at a time: they list what
// they found when they were saved, and their boxes name files.
#include "files/loading/damagedfiles.h"
#include "files/paths/diskname.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "packages/bundleproperties.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/readpatcher.h"
#include "patcher/snapshots/snapshotlist.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <chrono>
#include <compare>
#include <cstring>
#include <map>
#include <set>
#include <string>

namespace {

// The place of one file that a patcher names. It is half of each entry in the set of files, so one
// name may appear with several places, while the same name at the same place is kept once.
struct Needed {
    t_pathid folder; // 0: found by its name
    bool searched;   // on the search path, outside of the project

    auto operator<=>(const Needed&) const = default;
};

// Sounds and pictures, whose names stand in objects for what these show and play.
bool is_media(const std::string& name) {
    // kick%d.wav is refused although it may end like a sound: as a pattern it stands for many
    // names, and listing it as a missing file would mislead.
    symbol* kind = ps_;
    filekind_getname_fromfilename(name.c_str(), 0, &kind);
    return name.find_first_of("%#$*") == name.npos && // a pattern for names
           (kind == "audiofile"_sym || kind == "moviefile"_sym || kind == "imagefile"_sym ||
            kind == "vectorimagefile"_sym);
}

// Others have names for their data and their messages, which may look like files.
bool uses_files(const std::string& classname, bool hasfile) {
    // A loaded class answers by whether it has a fileusage method. One that isn't loaded can't be
    // asked, so it counts as using files if its own name was found as a file.
    zubclass* const c = class_getifloaded("box"_sym, gensym(classname.c_str()));
    return c ? class_method(c, "fileusage"_sym) != method_false : hasfile;
}

// Files that texts name. What is neither in the project nor anywhere else is just a word, unless an
// object would play or show it.
class Needs {
public:
    Needs(_project* x, t_pathid around) : x(x), around(around) {}

    void read(_dictionary* d) {
        symbol* boxclass = ps_;
        dictionary_getdefsym(d, "zubclass"_sym, &boxclass, ps_);
        const bool isobject = boxclass == "newobj"_sym;
        for (symbol* key : keys_of(d)) {
            long count = 0;
            atom* atoms = nullptr;
            if (dictionary_getatoms(d, key, &count, &atoms))
                continue;
            const bool listed = key == "dependency_cache"_sym, text = key == "text"_sym;
            // A string that isn't a box text is first tried whole, since a file name may hold
            // spaces: "my kick.wav" would fall into two words. It is split if that finds nothing.
            // A box text is split at once, and its first word may be a class name.
            for (long i = 0; i < count; ++i)
                if (auto* const inner = (_dictionary*)atom_getobjclass(atoms + i, "dictionary"_sym))
                    listed ? take_listed(inner) : read(inner);
                else if (const symbol* const word =
                             atoms[i].type == ATYPE_SYM ? atom_getsym(atoms + i) : nullptr;
                         word && (text || !take_word(word->name, false)))
                    take_text(word->name, text, text && isobject);
        }
    }

    void add(const std::string& name, Needed place = {0, false}) { files.insert({name, place}); }

    std::set<std::pair<std::string, Needed>> files; // of one name there may be several

private:
    void take_listed(_dictionary* entry) {
        // take_word adds what it finds by itself. If it returns false, the name is added without a
        // place, so what the last save listed stays visible though it is gone.
        symbol* name = ps_;
        if (!dictionary_getsym(entry, "name"_sym, &name) && name != ps_ &&
            !take_word(name->name, false))
            add(name->name); // it is missing
    }

    // Words of box texts, also in quotes.
    void take_text(const char* text, bool ofbox, bool ofobject) {
        // An empty pair of quotes leaves first set, so it doesn't use up the place of the class
        // name. That name then settles uses, before the words behind it are judged.
        bool first = ofbox, uses = ofobject;
        while (*text) {
            text += strspn(text, " \t\r\n,;");
            const char end = *text == '"' ? *text++ : (char)0;
            const size_t length = end ? strcspn(text, "\"") : strcspn(text, " \t\r\n,;");
            const std::string word(text, length);
            const bool isname = std::exchange(first, first && !length);
            const bool found = length && take_word(word, isname);
            // In the object "player sounds/kick.wav" the first word tells whether player uses
            // files. If it does and the sound is found nowhere, kick.wav is listed without its
            // folder. Outside of objects uses stays false, and names that aren't found are passed
            // over.
            if (isname && ofobject)
                uses = uses_files(word, found);
            else if (length && !found && uses && is_media(word))
                add(word.substr(word.find_last_of('/') + 1)); // it is missing
            // Steps over the closing quote. With an unclosed one the word runs up to the final
            // zero, nothing more is added, and the loop ends there instead of reading past the
            // text.
            text += length + (end && text[length]);
        }
    }

    // False when it is no file.
    bool take_word(const std::string& word, bool classname) {
        const size_t slash = word.find_last_of('/');
        const std::string name = slash == std::string::npos ? word : word.substr(slash + 1);
        const bool complete = names_file(name);
        // A name that isn't complete gets through just as a class name, since "thing" may mean
        // thing.zubpat. A word that ends in a slash leaves an empty name and is refused.
        if (name.empty() || name.size() >= FILE_NAME_SIZE || word.size() >= PATH_NAME_SIZE ||
            (!complete && !classname))
            return false;
        // Hits and misses are both kept for the rest of this patcher. The word is enough as a key:
        // incomplete ones get here only as class names, and for complete ones that flag changes
        // nothing.
        if (const auto [known, fresh] = words.try_emplace(word); !fresh)
            return known->second;
        if (complete && slash != std::string::npos)
            x->parts->words.insert(word);
        // The first hit ends the search. sounds/kick.wav is tried as a path, then as kick.wav in
        // the project, then on the search path. A bare kick.wav is tried in the project before the
        // patcher's own folder, so the project's file wins over a neighbour. The class name thing
        // is tried as thing.zubpat in the project and then searched as it stands.
        return words[word] = (complete && slash != std::string::npos && take_pathname(word)) ||
                             take_own(complete ? name : name + ".zubpat") ||
                             (complete && slash == std::string::npos && take_pathname(word)) ||
                             take_searched(name, complete);
    }

    bool take_pathname(const std::string& word) {
        t_pathid folder = 0;
        char name[PATH_NAME_SIZE] = "";
        if (project_find_copy(x, word, name, &folder))
            return take_own(name);
        if (project_find_namedcopy(x, word, name, &folder))
            take_own(name); // beside what its own name finds
        const bool isplain = word.find('/') == word.npos;
        // The word is read from the patcher's folder first and then as it stands. A plain name
        // gets just the first try, a word with a leading slash just the second. Valid folders are
        // negative, so an around of 0 skips the first.
        if ((around >= 0 || word[0] == '/' ||
             path_frompathname((full_pathname(around) + "/" + word).c_str(), &folder, name)) &&
            (isplain || path_frompathname(word.c_str(), &folder, name)))
            return false;
        if (folder >= 0 || !*name || path_namesfolder(folder, name, 1))
            return false;
        // A file inside the project is listed by its name alone, so it is still found after
        // organising has moved it. keep_placed goes first, to note the cases where the name would
        // lead to a different file.
        if (path_inpath(folder, x->path)) {
            keep_placed(name, folder);
            return take_own(name);
        }
        if (!project_brings(gensym(name), folder))
            return false;
        add(name, {folder, false});
        return true;
    }

    // Elsewhere nobody could tell it from the one that its name alone finds.
    void keep_placed(const char* name, t_pathid folder) {
        char found[PATH_NAME_SIZE];
        t_pathid first = 0;
        strncpy_zero(found, name, sizeof found);
        // If the name leads to this very folder or to the same content, nothing can be mixed up.
        // Otherwise both files are noted by their full paths, and organize_file then leaves both
        // where they are.
        if (project_resolvefile(x, found, &first, 0) || first == folder ||
            same_content(first, found, folder, name))
            return;
        for (const auto& [place, file] : {std::pair(first, (const char*)found), {folder, name}})
            x->parts->placed.insert(disk_join(diskfolder(place).path, disk_name(file)));
    }

    bool take_own(const std::string& name) {
        char found[PATH_NAME_SIZE];
        t_pathid folder = 0;
        strncpy_zero(found, name.c_str(), sizeof found);
        if (project_resolvefile(x, found, &folder, 0))
            return false;
        add(found);
        return true;
    }

    bool take_searched(const std::string& name, bool complete) {
        char found[PATH_NAME_SIZE];
        t_pathid folder = 0;
        uint32_t types[TYPELIST_MOST], type = 0;
        short count = 0;
        // A word that isn't a complete file name could match too much, so the search is limited to
        // patchers and externals. For complete names count stays 0.
        if (!complete)
            typelist_make(types, TYPELIST_PATCHERS | TYPELIST_EXTERNALS, &count);
        strncpy_zero(found, name.c_str(), sizeof found);
        if (locatefile_extended_flags_internal(found, &folder, &type, types, count,
                                               LOCATE_NO_COLLECTIVES | LOCATE_NO_DEFAULT) ||
            folder >= 0)
            return false;
        // True is returned even for a file that the project doesn't bring, such as one from the
        // application's folder. It exists, so the callers must not list it as missing.
        if (project_brings(gensym(found), folder))
            add(found, {0, true});
        return true;
    }

    _project* const x;
    const t_pathid around; // where the patcher is, which may name files from there; or 0
    std::unordered_map<std::string, bool> words;
};

} // namespace

bool project_brings(symbol* file, t_pathid folder) {
    const auto is = [=](symbol* property) {
        return classfilename_getproperty_forfile(file, folder, property) == "yes"_sym;
    };
    return !path_inpath(folder, path_getapppath()) &&
           (!std::string_view(file->name).ends_with(".zbo") ||
            (!is("vx9factoryexternal"_sym) && !is("vx9excludefromcollectives"_sym)));
}

static void add_dependent(dataspec* item, symbol* name) {
    // The table serves as a set of patcher names, and the stored 0 means nothing. It is made for
    // the first dependent and dropped with the last, because a null table marks an item that
    // nobody needs.
    if (!item->dependents && (item->dependents = hashtab_new(7)))
        hashtab_flags(item->dependents, KFLAG_DATA);
    if (item->dependents)
        hashtab_storelong(item->dependents, name, 0);
}

void project_add_needed(_project* x, const char* name, t_pathid folder, symbol* dependent) {
    dataspec* const item = project_create_dataspec_forfile(x, name, folder, 0, 1, 0, 0);
    if (item && project_add_dataspec(x, item))
        project_free_dataspec(x, item);
    else if (item)
        add_dependent(item, dependent);
}

static void add_need(_project* x, const char* file, const Needed& place, symbol* dependent) {
    dataspec* needed = nullptr;
    char name[PATH_NAME_SIZE];
    if (project_itemname_is_unique(x, file, &needed)) {
        needed = project_create_dataspec(x, file, nullptr, 0, !place.searched, 0, place.folder);
        if (needed && project_add_dataspec(x, needed)) {
            project_free_dataspec(x, needed);
            needed = nullptr;
        }
    } else if (place.folder) {
        // The name is taken, so the item's place is compared with the wanted one. If it has none
        // and isn't explicit, it gets this one. If it lies elsewhere with other content, the
        // wanted file is noted in apart and the patcher doesn't become a dependent. With equal
        // content, same records that the item stands for the original.
        const t_pathid known = project_dataspec_topath(x, needed, name).path;
        const std::string original = full_pathname(place.folder) + "/" + file;
        if (!known && !needed->isexplicit) { // its name alone wasn't found
            needed->path = place.folder;
            needed->missing = false;
            project_watch_dataspec_forfile(x, needed, place.folder);
        } else if (known < 0 && known != place.folder) {
            if (!same_content(known, name, place.folder, file)) {
                x->parts->apart.emplace(original, dependent);
                return;
            }
            x->parts->same[original] = name;
        }
    }
    if (needed)
        add_dependent(needed, dependent);
}

static void add_needs(_project* x, _dictionary* d, symbol* dependent, t_pathid folder) {
    Needs needs(x, folder);
    needs.read(d);
    // A patcher that names itself is passed over. As its own dependent it would stay listed after
    // the last other patcher had let go of it.
    for (const auto& [each, place] : needs.files)
        if (each != dependent->name)
            add_need(x, each.c_str(), place, dependent);
}

// As it is now, with edits that no file holds yet. Null for others.
static _dictionary* read_edited(const dataspec* item) {
    void* const open = item->document;
    if (!open || !jpatcher_is_patcher(open) || !jpatcher_getdirty(open))
        return nullptr;
    _dictionary* const d = dictionary_new();
    if (!d)
        return nullptr;
    eventcontext_begin(EVENTCONTEXT_SAVING, EVENTVARIANT_LOG, nullptr, nullptr);
    jpatcher_appendtodictionary(open, d);
    eventcontext_end();
    return d;
}

static void read_needs(_project* x, symbol* name) {
    dataspec* item = nullptr;
    char file[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (project_itemname_is_unique(x, name->name, &item) || item->missing ||
        item->path == PROJECT_INPATCHER)
        return;
    long local = item->local;
    const bool missing = project_locate_dataspec(x, item, file, &folder, &local);
    // An open patcher with edits comes before its file, so a name typed just now counts before it
    // is saved, even if the file can't be located. Only without such edits must the file be found
    // and readable.
    _dictionary* d = read_edited(item);
    if (!d && (missing || folder >= 0 || dictionary_read(file, folder, &d) || !d))
        return;
    add_needs(x, d, name, folder);
    object_free(d);
}

void project_read_ownneeds(_project* x) {
    const sysmem_handle text = sysmem_newhandle(0);
    if (!text)
        return;
    // The project's own patcher has no folder, so add_needs gets 0 and nothing is looked up beside
    // it. The handle is dereferenced after the save, which may move its block as it grows.
    object_method(x->devicepatcher, "savetohandle"_sym, text);
    if (_dictionary* const d = parse_patcherfile(x->name->name, *text, sysmem_handlesize(text))) {
        add_needs(x, d, x->name, 0);
        object_free(d);
    }
    sysmem_freehandle(text);
}

// Until the time is up; 0: all.
void project_read_needs(_project* x, long milliseconds) {
    using clock = std::chrono::steady_clock;
    const auto end = clock::now() + std::chrono::milliseconds(milliseconds);
    auto& unread = x->parts->unread;
    bool any = false;
    // The time is checked between patchers, so a large one may overrun it. A name leaves the list
    // before it is read: should it be queued again meanwhile, that entry stays.
    while (!unread.empty() && (!milliseconds || clock::now() < end)) {
        symbol* const name = unread.back();
        unread.pop_back();
        read_needs(x, name);
        any = true;
    }
    if (any)
        project_view_update(x);
    if (!unread.empty())
        qelem_set(x->needsqelem);
}

// The files that objects name when they are asked, with those of the patchers inside.
static void ask_objects(_project* x, void* patcher, symbol* name, std::set<std::string>& asked) {
    const ObjectWatch there(x); // objects that are asked may do anything
    void* const list = dependencylist_new(patcher);
    for (long i = 0; there && i < dependencylist_getsize(list); ++i) {
        void* const entry = dependencylist_getindex(list, i);
        const std::string file = object_attr_getsym(entry, "name"_sym)->name;
        const auto type = (uint32_t)object_attr_getlong(entry, "type"_sym);
        const auto folder = (t_pathid)object_attr_getlong(entry, "path"_sym);
        long count = 0;
        atom* others = nullptr;
        object_attr_getvalueof(entry, "otherpaths"_sym, &count, &others);
        // The values are copied and their memory is released at once, ahead of the continue below,
        // which would otherwise leak it.
        const std::vector<atom> elsewhere(others, others + count);
        sysmem_freeptr(others);
        // Noted before the flags are checked. project_ask_objects skips patchers in this set,
        // since their objects were already asked as part of the one that holds them.
        asked.insert(file);
        if (object_attr_getlong(entry, "flags"_sym) & DEPENDENCY_FLAG_FROMONLYPAGE)
            continue; // it comes with the page
        if (type == filetype("fold") || type == filetype("pkg@"))
            x->parts->namesakes.insert(file); // folders aren't searched for by name in projects
        else if (!folder || (folder < 0 && project_brings(gensym(file.c_str()), folder)))
            add_need(x, file.c_str(), {path_inpath(folder, x->path) ? (t_pathid)0 : folder, false},
                     name);
        for (const atom& each : elsewhere)
            if (const auto other = (t_pathid)atom_getlong(&each);
                other < 0 && !path_inpath(other, x->path) &&
                project_brings(gensym(file.c_str()), other))
                add_need(x, file.c_str(), {other, false}, name);
    }
    object_free(list);
}

void project_ask_objects(_project* x) {
    const ObjectWatch there(x);
    const InProject context(x); // objects look for their files as soon as they are made
    // Names are gathered first, because asking objects can add items, which would change byname in
    // the middle of the walk.
    std::vector<symbol*> patchers;
    for (const auto& [lower, item] : x->parts->byname)
        if (project_spec_ispatcher(item))
            patchers.push_back(item->name);
    std::set<std::string> asked;
    for (symbol* name : patchers) {
        if (!there)
            return;
        dataspec* item = nullptr;
        char file[PATH_NAME_SIZE];
        if (asked.contains(name->name) || project_itemname_is_unique(x, name->name, &item))
            continue;
        const t_pathid folder = project_dataspec_topath(x, item, file).path;
        if (folder >= 0)
            continue;
        // Loading a patcher runs code of its objects, which may even close the project. So it is
        // checked again between the loading and the asking.
        if (const ReadPatcher read(file, folder); there && read.get())
            ask_objects(x, read.get(), name, asked);
    }
}

void project_find_dependencies(_project* x, symbol* name) {
    if (!x->showdependencies && name)
        return;
    auto& unread = x->parts->unread;
    const auto add = [&](symbol* each) {
        if (std::find(unread.begin(), unread.end(), each) == unread.end())
            unread.push_back(each);
    };
    // With a name, that patcher joins the list unless it is waiting already. With null the list is
    // built anew, even while dependencies are hidden. Either way the reading itself comes later,
    // through needsqelem.
    if (name) {
        dataspec* item = nullptr;
        if (!project_itemname_is_unique(x, name->name, &item) && project_spec_ispatcher(item))
            add(name);
    } else {
        unread.clear();
        for (const auto& [lower, item] : x->parts->byname)
            if (project_spec_ispatcher(item))
                unread.push_back(item->name);
    }
    if (!unread.empty())
        qelem_set(x->needsqelem);
}

static long project_itfn_update_deps1(_project*, dataspec* item, catref*, void* name) {
    if (!item->dependents)
        return 0;
    if (name)
        hashtab_chuckkey(item->dependents, (symbol*)name);
    if (!name || !hashtab_getsize(item->dependents)) {
        object_free(item->dependents);
        item->dependents = nullptr;
    }
    return 0;
}

static long project_itfn_update_deps2(_project*, dataspec* item, catref*, void* orphans) {
    // Names are gathered here and deleted by the caller afterwards, since deleting an item would
    // disturb the iteration.
    if (!item->isexplicit && !item->dependents && !item->document) // else when that closes
        ((std::vector<symbol*>*)orphans)->push_back(item->name);
    return 0;
}

void project_forget_dependent(_project* x, symbol* name) {
    std::vector<symbol*> orphans;
    project_iterate_specs(x, project_itfn_update_deps1, name);
    project_iterate_specs(x, project_itfn_update_deps2, &orphans);
    for (symbol* each : orphans) {
        // Each orphan is looked up and tested again, because deleting an earlier one may have
        // removed or changed it.
        dataspec* item = nullptr;
        if (!project_itemname_is_unique(x, each->name, &item) && !item->isexplicit &&
            !item->dependents && !item->document)
            project_delete_dataspec(x, item, 1); // what only this one needed goes with it
    }
}

void project_set_showdependencies(_project* x, long on) {
    if (x->showdependencies == (on != 0))
        return;
    x->showdependencies = on != 0;
    // Null clears the dependents of all items, so those listed only for them go. Switching on then
    // fills the list from a fresh reading.
    project_forget_dependent(x, nullptr);
    if (on)
        project_find_dependencies(x, nullptr);
    project_changed(x);
    project_view_update(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
