/*
 * Finds the files that boxes of a patcher name, and lets boxes try again once such files may have
 * come. One half lists inner patchers with files of their own and keeps them findable from another
 * folder. The other half reads from each box the names it needs, compares what can be found now
 * with what could be found before, and has the box look again when that has changed. Lists of
 * boxes hold pairs of ids instead of pointers, and box_of turns them back just before use.
 * Searches depend on the default folder, so the functions that set it put the former one back at
 * the end.
 */
#include "patcher/saving/parts.h"

#include "files/paths/diskname.h"
#include "files/paths/filestamp.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <utility>

// The name gets its suffix.
static bool find_ondisk(char (&name)[PATH_NAME_SIZE], long kinds, t_pathid* folder) {
    // With `kinds` 0 the list stays empty and `count` 0, so the search isn't limited to certain
    // types.
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    if (kinds)
        typelist_make(types, kinds, &count);
    // The search returns 0 for a hit, hence the negation.
    return !locatefile_extended_flags(name, folder, &type, types, count, LOCATE_NO_COLLECTIVES);
}

// Searches with a copy, as the search writes the suffix into the name it is given. A name that
// doesn't fit into PATH_NAME_SIZE is cut, and a caller without interest in the folder may pass
// null.
bool is_ondisk(const char* filename, long kinds, t_pathid* folder) {
    char name[PATH_NAME_SIZE];
    strncpy_zero(name, filename, sizeof(name));
    t_pathid found = 0;
    return find_ondisk(name, kinds, folder ? folder : &found);
}

// Text that is empty or begins with a number counts as "", which has no slash. The slash is tested
// first, so a plain name never costs a search on disk: "lib/tone" is looked up, "tone" isn't.
bool names_place(const _jbox* box) {
    const atombuf* const text = box->text;
    const char* const word = text && text->count && text->atoms->type == ATYPE_SYM
                                 ? text->atoms->value.as_sym->name
                                 : "";
    return strchr(word, '/') && is_ondisk(word, TYPELIST_PATCHERS);
}

// Called for each patcher on the way down. Under PT_PRUNE a result of 1 keeps the traversal out of
// that patcher, and 0 lets it go on inside.
static long add_part(const _jpatcher* inner, std::vector<Part>* all) {
    // Without a folder or a name it is saved within the patcher around it, so what it contains
    // still belongs to that one.
    if (!inner->path || inner->filename == ps_)
        return 0;
    // Parts whose text gives their place are left out, since they don't depend on a search by bare
    // name. So are those whose folder isn't negative, yet the traversal stops at them as well.
    if (inner->path < 0 && inner->box && !names_place(inner->box))
        all->push_back({(t_pathid)inner->path, inner->filename, inner->box});
    return 1; // it finds its own files
}

// Goes through the boxes one by one instead of starting at `x`: add_part would stop at once at a
// patcher with a file of its own, and that is what `x` usually is. The order is that of the boxes,
// and a file used in two boxes is listed twice.
std::vector<Part> parts_of(_jpatcher* x) {
    std::vector<Part> all;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next) {
        atom box;
        atom_setobj(&box, e->thing);
        const std::vector<Part> inside = parts_of(1, &box);
        all.insert(all.end(), inside.begin(), inside.end());
    }
    return all;
}

std::vector<Part> parts_of(long count, const atom* boxes) {
    std::vector<Part> all;
    for (long i = 0; i < count; ++i) {
        void* const held = jbox_get_object((_jbox*)atom_getobj(boxes + i));
        if (jpatcher_is_patcher(held))
            jpatcher_traverse_flags(held, (method)add_part, &all, nullptr, PT_PRUNE);
    }
    return all;
}

// A file that can't be opened gives an empty string.
static std::string content_of(const char* systempath) {
    std::ifstream file(systempath, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Compares sizes first, so that whole files are read into memory only when the sizes are equal. A
// size that can't be read comes back as the largest number: two unreadable files count as equal,
// one unreadable file differs from a readable one.
static bool differ(const char* a, const char* b) {
    std::error_code unreadable; // sounds and films are large
    return std::filesystem::file_size(a, unreadable) != std::filesystem::file_size(b, unreadable) ||
           content_of(a) != content_of(b);
}

// Makes the new folder the default one and then asks for each part what a patcher there would
// find. Folder 0 stands for a patcher without a file, and the application's folder takes its
// place.
void parts_stayfindable(const std::vector<Part>& parts, t_pathid folder, long kinds) {
    const t_pathid before = path_getdefault();
    path_setdefault(folder ? folder : path_getapppath(), 0); // which is searched, too
    std::set<symbol*> names;
    for (const Part& part : parts) {
        // Symbols are unique for their text, so comparing pointers compares names. Of several
        // parts with one name the first decides.
        if (!names.insert(part.name).second)
            continue;
        char own[PATH_NAME_SIZE], other[PATH_NAME_SIZE];
        t_pathid found = 0;
        if (!is_ondisk(part.name->name, kinds, &found)) {
            // path_topathname gives 0 when it could make the path, and only then is the file
            // added.
            if (!path_topathname(part.folder, part.name->name, own))
                path_addfile(own);
        } else if (found != part.folder &&
                   !path_toabsolutesystempath(part.folder, part.name->name, own) &&
                   !path_toabsolutesystempath(found, part.name->name, other) &&
                   differ(own, other)) {
            // Reached only when the file found lies in another folder and has other contents. An
            // identical copy there does no harm and causes no warning.
            object_warn((object*)part.box, format_tr("%s: another file of that name is found: %s"),
                        part.name->name, other);
        }
    }
    path_restoredefault(before);
}

// Looks into this one folder without the search path. Names with a leading slash are kept out
// because joining an absolute path to a folder drops the folder, and the file would then seem to
// lie in any of them.
static bool holds(t_pathid folder, const char* name) {
    char path[PATH_NAME_SIZE];
    std::error_code missing;
    return folder < 0 && *name != '/' && !path_toabsolutesystempath(folder, "", path) &&
           std::filesystem::is_regular_file(std::filesystem::path(path) / name, missing);
}

namespace {

// What a box needs from disk, as its author wrote it.
class NamedFiles {
public:
    // Chooses where the name stands. A bpatcher counts only while it is bogus; one that is filled
    // ends up with no names, so nothing is looked up for it. Other objects count with the
    // attribute that their class has registered, if any.
    explicit NamedFiles(_jbox* x) : box(x), held(jbox_get_object(x)) {
        if (is_bpatcher())
            attribute = x->bogus ? common_sym(name) : nullptr;
        else if (held && !x->bogus)
            attribute = (symbol*)class_extra_lookup(object_class(held), common_sym(file));
        const atombuf* const text = x->text;
        symbol* const set = attribute ? object_attr_getsym(held, attribute) : nullptr;
        // A name in the attribute goes before the text. Otherwise only "newobj" boxes are read: a
        // bogus one needs its first word, and an object with a "fileusage" method its arguments up
        // to the first attribute. "player a.wav b.wav @loop 1" gives a.wav and b.wav. Entries may
        // be empty, which came and missing pass over.
        if (set && set != ps_)
            names.push_back(set);
        else if (object_classname(x) != "newobj"_sym || !text || !text->count)
            return;
        else if (x->bogus)
            names.push_back(atom_getsym(text->atoms));
        else if (held && zgetfn(held, "fileusage"_sym))
            for (long i = 1; i < text->count && *atom_getsym(text->atoms + i)->name != '@'; ++i)
                names.push_back(atom_getsym(text->atoms + i));
    }

    // Whether one is found from this folder that wasn't from the one before.
    bool came(t_pathid folder, t_pathid before) const {
        return std::any_of(names.begin(), names.end(), [&](const symbol* name) {
            return *name->name && is_new(name->name, folder, before);
        });
    }

    // How many aren't found.
    long missing() const {
        // Counts from the default folder of the moment, so callers set that first. A bogus box
        // needs a patcher or an external on disk; other boxes are asked for through the search
        // made for objects, which returns 0 for a hit.
        long count = 0;
        for (symbol* const name : names) {
            char found[PATH_NAME_SIZE];
            t_pathid path = 0;
            uint32_t type = 0;
            copy_pathname(found, name->name);
            if (*name->name &&
                (box->bogus ? !is_ondisk(name->name, TYPELIST_PATCHERS | TYPELIST_EXTERNALS)
                            : locatefile_forobject(box, found, &path, &type, nullptr, 0) != 0))
                ++count;
        }
        return count;
    }

    // Of the file that could fill a box without an object.
    FileStamp version() const {
        // Needs at least one name. boxes_lookagain asks only after came was true, which can't be
        // without one. When nothing is found the stamp is an empty one.
        char name[PATH_NAME_SIZE];
        t_pathid folder = 0;
        copy_pathname(name, names.front()->name);
        return find_ondisk(name, TYPELIST_PATCHERS | TYPELIST_EXTERNALS, &folder)
                   ? filestamp(name, (short)folder)
                   : FileStamp();
    }

    // Tries the ways from the most special to the most general. An object that embeds its contents
    // but has no "updatepath" method falls through to the next test. Setting the attribute to the
    // value it already has looks pointless, but it runs the setter again.
    void look_again() const {
        if (is_bpatcher())
            object_method(box, "replace"_sym, names.front());
        else if (const method update = keeps_contents() ? zgetfn(held, "updatepath"_sym) : nullptr)
            update(held); // which are no other file's of that name
        else if (attribute && object_attr_getsym(held, attribute) == names.front())
            object_attr_setsym(held, attribute, names.front());
        else
            object_method(box, "pupdate"_sym, nullptr);
    }

private:
    bool keeps_contents() const { return attribute && object_attr_getlong(held, "embed"_sym); }
    bool is_bpatcher() const { return object_classname(box) == "bpatcher"_sym; }
    // For a bogus box any hit will do, even one that was there before, and s_refused keeps it from
    // being tried over and over. For other boxes a folder on the search path brings nothing new;
    // elsewhere the file has to lie in the new folder and not in the former one.
    bool is_new(const char* name, t_pathid folder, t_pathid before) const {
        if (box->bogus)
            return is_ondisk(name, TYPELIST_PATCHERS | TYPELIST_EXTERNALS);
        return !path_insearchpath(folder) && holds(folder, name) && !holds(before, name);
    }

    _jbox* const box;
    void* const held;
    symbol* attribute = nullptr; // that holds the name. Null: the text of the box does
    std::vector<symbol*> names;
};

} // namespace

using BoxIds = std::vector<std::pair<symbol*, symbol*>>; // with that of the patcher first

// Null when the patcher or the box has gone since the ids were taken.
static _jbox* box_of(const BoxIds::value_type& ids) {
    void* const patcher = jpatcher_frompatcherid(ids.first);
    return patcher ? (_jbox*)jpatcher_getboxfromid(patcher, ids.second) : nullptr;
}

static BoxIds boxes_in(_jpatcher* x) {
    BoxIds all;
    const auto collect = +[](const _jpatcher* inner, decltype(all)* ids) -> long {
        // A patcher without a box around it is the top one and is read even though it has a
        // folder.
        if (inner->path && inner->box)
            return 1; // it finds its own files
        for (const linklistelem* e = inner->boxes ? inner->boxes->head : nullptr; e; e = e->next)
            ids->emplace_back(inner->patcherid, ((const _jbox*)e->thing)->id);
        return 0;
    };
    jpatcher_traverse_flags(x, (method)collect, &all, nullptr, PT_PRUNE);
    return all;
}

// Boxes that their file couldn't fill, though it was there, until it changes. By their ids, which
// no other box gets.
static auto& s_refused = *new std::map<BoxIds::value_type, FileStamp>;

// Making a box anew may free any other.
void boxes_lookagain(_jpatcher* x, t_pathid before) {
    const BoxIds all = boxes_in(x);
    const auto folder = (t_pathid)jpatcher_get_toppatcher(x)->path;
    const t_pathid around = path_getdefault();
    path_setdefault(folder, 0);
    // An untitled patcher finds what lies in these two, and has brought it along.
    const t_pathid own = before ? (t_pathid)0 : untitled_ownfolder(jpatcher_get_toppatcher(x), 0);
    // From here on 0 is replaced by the folder that was the default on entry. `own` had to be
    // worked out first, as it depends on that 0.
    if (!before)
        before = around;
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x); // no edits
    for (const auto& ids : all)
        if (_jbox* const box = box_of(ids))
            if (const NamedFiles files(box);
                files.came(folder, before) && (!own || files.came(folder, own))) {
                // Taken before the attempt, so that a refusal is remembered for the file that was
                // really tried. If the file is written again its stamp differs, and the box gets
                // another chance.
                const FileStamp version = box->bogus ? files.version() : FileStamp();
                if (const auto refused = s_refused.find(ids);
                    refused != s_refused.end() && refused->second == version)
                    continue;
                files.look_again();
                // Looked up again by id, because the attempt may have put a new box in place of
                // `box`.
                if (const _jbox* const now = box_of(ids); now && now->bogus)
                    s_refused[ids] = version;
            }
    eventcontext_end();
    path_restoredefault(around);
}

void boxes_lookforfiles(_jpatcher* x) {
    const auto misses = +[](const _jpatcher* inner, bool* any) -> long {
        for (const linklistelem* e = inner->boxes ? inner->boxes->head : nullptr; e; e = e->next)
            *any |= ((const _jbox*)e->thing)->bogus != 0;
        return *any;
    };
    // Passing the patcher's own folder as the former one means that, in a top patcher, only bogus
    // boxes can gain something: for the others nothing lies in the one folder and not in the
    // other. So the search is skipped unless there is a bogus box, and also while somebody types.
    bool any = false;
    jpatcher_traverse(x, (method)misses, &any, nullptr);
    if (any && !parts_areheld())
        boxes_lookagain(x, (t_pathid)x->path);
}

// Three atoms a box: its patcher, itself, and how many files it missed.
static void take_found(_jpatcher* x, symbol*, long count, atom* atoms) {
    const t_pathid around = path_getdefault();
    path_restoredefault((t_pathid)x->path);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, x); // no edits
    // An incomplete group at the end is ignored. A box that missed 2 files looks again when it now
    // misses 1 or 0, and is left alone when it still misses 2.
    for (long i = 0; i + 2 < count; i += 3)
        if (_jbox* const box = box_of({atom_getsym(atoms + i), atom_getsym(atoms + i + 1)}))
            if (const NamedFiles files(box); files.missing() < atom_getlong(atoms + i + 2))
                files.look_again();
    eventcontext_end();
    path_restoredefault(around);
}

// Counts what each box misses, runs `change`, and leaves the comparison to take_found, which runs
// later. Ids and counts are handed over because boxes may be deleted in between; box_of then gives
// null for them.
void boxes_lookagainafter(_jpatcher* x, const std::function<void()>& change) {
    const t_pathid around = path_getdefault();
    path_restoredefault((t_pathid)x->path);
    std::vector<atom> lacking;
    eventcontext* const work = eventcontext_set(nullptr); // whose files nobody found before
    for (const auto& ids : boxes_in(x))
        if (_jbox* const box = box_of(ids))
            if (const long count = NamedFiles(box).missing()) {
                atom_setsym(&lacking.emplace_back(), ids.first);
                atom_setsym(&lacking.emplace_back(), ids.second);
                atom_setlong(&lacking.emplace_back(), count);
            }
    eventcontext_set(work);
    path_restoredefault(around);
    change();
    // When no box missed anything before, no later call is made.
    if (!lacking.empty())
        defer_low(x, (method)take_found, nullptr, (long)lacking.size(), lacking.data());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
