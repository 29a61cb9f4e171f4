// The files of a project: how each is found and watched.
#include "kernel/object/symbol_literal.h"
#include "packages/projects/records.h"
#include "zub/eventcontext.h"
#include "zub/filekind.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>

// Opens an event context for the project, which the destructor closes. The object must therefore
// live exactly as long as the work that belongs to the project.
InProject::InProject(_project* x) {
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, x);
}

InProject::~InProject() {
    eventcontext_end();
}

// --- Making

dataspec* project_init_dataspec(void*, const char* name, const char* kind, long isexplicit,
                                long local, long toplevel, short path) {
    // The memory comes cleared, so fields not set below start as 0 or null. No constructor runs,
    // and the item must go through sysmem_freeptr.
    auto* const item = (dataspec*)sysmem_newptrclear(sizeof(dataspec));
    if (!item)
        return nullptr;
    item->name = gensym(name);
    // The kind points at a symbol's text, so the item doesn't own or free it. A kind that is given
    // wins over the one worked out from the file.
    item->kind = kind ? gensym(kind)->name : kind_of_file(name, 0)->name;
    item->isexplicit = isexplicit;
    item->local = local;
    item->toplevel = toplevel;
    item->path = path;
    item->lowername = lower_name(name);
    return item;
}

// Both names change together. An item that is in byname must be taken out first, because the old
// lowername is its key there.
static void set_name(dataspec* item, const char* name) {
    item->name = gensym(name);
    item->lowername = lower_name(name);
}

dataspec* project_create_dataspec(_project* x, const char* name, const char* kind, long isexplicit,
                                  long local, long toplevel, short path) {
    dataspec* const item = project_init_dataspec(x, name, kind, isexplicit, local, toplevel, path);
    if (!item)
        return nullptr;
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    long where = item->local;
    // A file that can't be found still gives an item, marked as missing, so the project goes on
    // listing it. Null is returned only when there is no memory or the file is found in a
    // collective.
    if (project_locate_dataspec(x, item, found, &folder, &where)) {
        item->kind = kind ? item->kind : "file"_sym->name;
        item->missing = true;
        return item;
    }
    if (folder > 0 && folder != PROJECT_INPATCHER && !project_is_device(x)) {
        sysmem_freeptr(item); // in a collective that may close
        return nullptr;
    }
    // A fixed path that didn't lead to the file is dropped. The item also takes the spelling, the
    // kind and the local state of what was really found, and localchanged notes that the last one
    // differs from what was asked.
    if (item->path != folder)
        item->path = 0;
    if (strcmp(item->name->name, found))
        set_name(item, found);
    item->kind = kind_of_file(found, folder)->name;
    if (where != item->local) {
        item->local = where;
        item->localchanged = true;
    }
    // Remembered so that project_add_dataspec needn't search for the file a second time.
    item->found = folder;
    return item;
}

// For a file whose folder is known. The folder is stored as a fixed path only if fixedpath is set.
// Otherwise it goes into found, which serves until the item is added. A path of 0 falls back to
// the search by name.
dataspec* project_create_dataspec_forfile(_project* x, const char* name, short path,
                                          long isexplicit, long local, long toplevel,
                                          long fixedpath) {
    if (path > 0)
        return nullptr;
    if (!path)
        return project_create_dataspec(x, name, nullptr, isexplicit, local, toplevel, 0);
    if (!path_exists(path, name))
        return nullptr;
    dataspec* const item =
        project_init_dataspec(x, name, kind_of_file(name, path)->name, isexplicit, local, toplevel,
                              fixedpath ? path : (t_pathid)0);
    if (item)
        item->found = path;
    return item;
}

// The item stands for the open patcher itself and has no file. It starts with an open document, so
// the count of open items rises at once.
dataspec* project_create_dataspec_forjpatcher(_project* x, void* patcher) {
    dataspec* const item =
        project_init_dataspec(x, x->name->name, "patcher", 1, 1, 1, PROJECT_INPATCHER);
    if (!item)
        return nullptr;
    item->patcher = patcher;
    item->document = (object*)patcher;
    ++x->openitemcount;
    return item;
}

long project_spec_ispatcher(dataspec* item) {
    return !strcmp(item->kind, "patcher") || !strcmp(item->kind, "helpfile");
}

// --- Finding by name

dataspec* project_spec_from_cat_item_impl(_project* x, catref* category, const char* name,
                                          long caseinsensitive) {
    // The exact spelling is tried first. Only then are the items of the same lower case name gone
    // through, and one counts if this category really holds it.
    _dictionary* const items = category && name ? project_category_to_dict(x, category) : nullptr;
    if (dataspec* const exact = item_at(items, gensym(name ? name : "")))
        return exact;
    if (!items || !caseinsensitive)
        return nullptr;
    const auto [first, end] = x->parts->byname.equal_range(lower_name(name));
    for (auto each = first; each != end; ++each)
        if (item_at(items, each->second->name) == each->second)
            return each->second;
    return nullptr;
}

// Returns true when no item has this name, and otherwise leaves the best match in item. The
// earliest category wins, and within it the exact spelling: with "Kick.wav" and "kick.wav" in one
// category, asking for "kick.wav" gives the second. An empty or null name finds nothing.
long project_itemname_is_unique(_project* x, const char* name, dataspec** item) {
    *item = nullptr;
    const auto [first, end] =
        x->parts->byname.equal_range(name && *name ? lower_name(name) : nullptr);
    for (auto each = first; each != end; ++each) {
        const dataspec *const other = *item, *const found = each->second;
        if (!other || found->category < other->category ||
            (found->category == other->category && !strcmp(found->name->name, name)))
            *item = each->second;
    }
    return !*item;
}

// Tells two files that differ only in case from one file whose case was changed. They are twins if
// the item's own file is still in its folder under its exact spelling.
bool project_item_istwin(const dataspec* item, const char* name) {
    return strcmp(item->name->name, name) && item->lowername == lower_name(name) && item->folder &&
           exists_exactly(item->folder->path, item->name->name);
}

// --- Where its file is

long project_locate_dataspec(_project* x, dataspec* item, char* name, short* path, long* local) {
    // The places are tried from the surest to the widest: the patcher, the watched folder, the
    // fixed path, the project and then a full search. name must hold PATH_NAME_SIZE characters and
    // has the item's name even if nothing is found.
    strncpy_zero(name, item->name->name, PATH_NAME_SIZE);
    *path = 0;
    if (item->path == PROJECT_INPATCHER) {
        *path = item->patcher ? PROJECT_INPATCHER : (t_pathid)0;
        return item->patcher ? KERR_NONE : KERR_GENERIC;
    }
    // A watched folder is taken at its word, without a look at the disk. Whoever wants a fresh
    // search must make the item leave its folder first, as project_watch_dataspec does.
    if (item->folder) {
        *path = item->folder->path;
        return KERR_NONE;
    }
    if (item->path && path_exists(item->path, name)) {
        *path = item->path;
        return KERR_NONE;
    }
    // Found inside the project, so a fixed path is no longer needed and is cleared.
    if (item->local && !project_resolvefile(x, name, path, 1)) {
        item->path = 0;
        return KERR_NONE;
    }
    long count = 0;
    uint32_t* types = nullptr;
    char hassuffixes = 0;
    // The general kind "file" asks for no types, so types stays null and count 0 for the search
    // below.
    if (strcmp(item->kind, "file"))
        filekind_getfiletypes(gensym(item->kind), &count, &types, &hassuffixes);
    uint32_t type = 0;
    if (!item->local)
        *local = 0; // wanted outside the project
    const long missing = project_locatefile_flags(x, name, path, &type, types,
                                                  (short)std::min(count, 64L), local, 0);
    sysmem_freeptr(types);
    if (missing) {
        *path = 0;
        return 1;
    }
    // A local item remembers the folder if the search still calls it local, and forgets its path
    // if the file lies elsewhere. Items that aren't local keep their path untouched.
    if (item->local)
        item->path = *local ? *path : (t_pathid)0;
    return KERR_NONE;
}

// The record points into the caller's buffer, so it is good only as long as that buffer. On
// failure the path is 0 and the name is the item's own.
itemrecord project_dataspec_topath(_project* x, dataspec* item, char* name) {
    itemrecord record{name, 0};
    long local = item->local;
    if (project_locate_dataspec(x, item, name, &record.path, &local)) {
        strncpy_zero(name, item->name->name, PATH_NAME_SIZE);
        record.path = 0;
    }
    return record;
}

// --- Adding and removing

static void forget_name(_project* x, dataspec* item) {
    // Several items can share a lower case name, so the entry is picked by address. The function
    // returns right after erasing, as the iterator is no longer valid.
    const auto [first, end] = x->parts->byname.equal_range(item->lowername);
    for (auto each = first; each != end; ++each)
        if (each->second == item) {
            x->parts->byname.erase(each);
            return;
        }
}

static void leave_folder(_project* x, dataspec* item) {
    // The item lets go first, then the count falls. The last item to leave takes the folder out of
    // the map and frees it, and with it the watch.
    itemfolder* const folder = std::exchange(item->folder, nullptr);
    if (!folder || --folder->items)
        return;
    x->parts->folders.erase(folder->path);
    object_free(folder);
}

// On success the project holds the item. With KERR_GENERIC, when the kind has no category here, it
// still belongs to the caller, who must free it as project_add_item does.
long project_add_dataspec(_project* x, dataspec* item) {
    catref* const category = project_find_cat(gensym(item->kind));
    _dictionary* const items = category ? project_category_to_dict(x, category) : nullptr;
    if (!items)
        return KERR_GENERIC;
    // An older item of the same name in this category gives way. Its entry is deleted first,
    // because project_free_dataspec doesn't touch the category.
    if (dataspec* const old = item_at(items, item->name); old && old != item) {
        dictionary_deleteentry(items, item->name);
        project_free_dataspec(x, old);
    }
    // The dictionary holds the item's address as a number. The index in category is what
    // project_itemname_is_unique compares when items share a name.
    dictionary_appendlong(items, item->name, (long)item);
    x->parts->byname.emplace(item->lowername, item);
    item->category = (int16_t)linklist_objptr2index(project_catrefs, category);
    char name[PATH_NAME_SIZE];
    // found is used up here. A search is made only if it was 0 and the item isn't known to be
    // missing.
    itemrecord record{item->name->name, std::exchange(item->found, 0)};
    if (!record.path && !item->missing)
        record = project_dataspec_topath(x, item, name);
    if (record.path)
        project_watch_dataspec_forfile(x, item, record.path);
    project_take_opened(x, item);
    if (project_spec_ispatcher(item))
        project_find_dependencies(x, item->name);
    object_notify(x, "add"_sym, &record);
    return KERR_NONE;
}

dataspec* project_add_item(_project* x, const char* name, t_pathid folder) {
    // A file inside the project folder becomes local and can be found by name. One from outside
    // keeps its folder as a fixed path.
    const bool inside = project_has_path(x) && path_inpath(folder, x->path);
    dataspec* const item = project_create_dataspec_forfile(x, name, folder, 1, inside, 0, !inside);
    if (item && project_add_dataspec(x, item)) {
        project_free_dataspec(x, item);
        return nullptr;
    }
    return item;
}

void project_take_kind(_project* x, dataspec* item, t_pathid folder) {
    symbol* const kind = kind_of_file(item->name->name, folder);
    catref* const category = project_find_cat(kind);
    _dictionary *const before = project_category_to_dict(x, project_find_cat(gensym(item->kind))),
                       *const now = project_category_to_dict(x, category);
    // Without a category on both sides nothing changes, so the item isn't lost between them. Two
    // kinds can share a category, and then only the kind is new.
    if (!before || !now)
        return;
    item->kind = kind->name;
    if (before == now)
        return;
    dictionary_deleteentry(before, item->name);
    dictionary_appendlong(now, item->name, (long)item);
    item->category = (int16_t)linklist_objptr2index(project_catrefs, category);
}

// It keeps its place.
void project_rename_dataspec(_project* x, dataspec* item, const char* name) {
    symbol *const before = item->name, *const now = gensym(name);
    if (before == now)
        return;
    _dictionary* const items = project_category_to_dict(x, project_find_cat(gensym(item->kind)));
    // The order is noted before the entry goes, since a new entry lands at the end. Renaming b in
    // a, b, c gives a, c, b at first, and the reordering to place 1 puts it back before c.
    const std::vector<symbol*> names = keys_of(items);
    const long place = std::find(names.begin(), names.end(), before) - names.begin();
    // Must come before set_name, because the entry is searched for by the old lower case name.
    forget_name(x, item);
    dictionary_deleteentry(items, before);
    set_name(item, name);
    dictionary_appendlong(items, now, (long)item);
    x->parts->byname.emplace(item->lowername, item);
    // An item that was last is already in the right place after appending.
    if (place + 1 < (long)names.size())
        project_reorderitem(x, items, now, place);
    for (auto& [original, copy] : x->parts->copied)
        if (copy == before->name)
            copy = name;
    project_forget_dependent(x, before);
    project_changed(x);
}

// Out of its category, whichever that is by now.
static void take_out(_project* x, dataspec* item) {
    // Goes by the item's address as well as its name, so a namesake in another category stays.
    for (long i = 0; catref* each = project_getcategoryreference(x, i); ++i)
        if (_dictionary* const items = project_category_to_dict(x, each);
            item_at(items, item->name) == item)
            dictionary_deleteentry(items, item->name);
}

long project_delete_dataspec(_project* x, dataspec* item, long force) {
    // An item that others still depend on isn't removed unless forced. It only stops being there
    // in its own right.
    if (!force && item->dependents && hashtab_getsize(item->dependents)) {
        item->isexplicit = item->toplevel = false;
        return KERR_NONE;
    }
    const bool wasopen = !force && item->document && item->path != PROJECT_INPATCHER;
    // If the document stays open, the item stays too, and the caller gets KERR_GENERIC.
    if (wasopen && !project_close_dataspec(x, item))
        return KERR_GENERIC;
    // Kept because the item is freed before the dependents are told to forget the name.
    symbol* const name = item->name;
    take_out(x, item);
    project_free_dataspec(x, item);
    project_forget_dependent(x, name);
    if (wasopen)
        project_document_closed(x);
    return KERR_NONE;
}

// Releases all that the item holds, but not its entry in the category, which the caller must
// delete first for an item that was added.
void project_free_dataspec(_project* x, dataspec* item) {
    char name[PATH_NAME_SIZE];
    // Folder and name are copied before anything is let go, because the notification at the end
    // comes after the item's memory is freed.
    itemrecord record = {name, item->folder ? item->folder->path : (t_pathid)0};
    strncpy_zero(name, item->name->name, sizeof name);
    forget_name(x, item);
    leave_folder(x, item);
    object_free(item->dependents);
    item->dependents = nullptr;
    object_free(item->place);
    item->place = nullptr;
    const bool wasopen = item->document;
    project_close_document(x, item);
    sysmem_freeptr(item);
    // While the whole project is being freed, nobody is told about single items.
    if (x->freeing)
        return;
    if (wasopen)
        project_document_closed(x);
    object_notify(x, "delete"_sym, &record);
}

// Calls fn for each item. The answer 0 goes on, 1 removes the item and 2 ends the round with
// KERR_GENERIC.
long project_iterate_specs(_project* x, project_itemfunction fn, void* data) {
    if (!x || !fn)
        return 0;
    for (long i = 0; catref* category = project_getcategoryreference(x, i); ++i) {
        // The names are copied and gone through from last to first, and each item is looked up
        // again before its call. An item removed by an earlier call is then simply skipped.
        const std::vector<symbol*> names = keys_of(project_category_to_dict(x, category));
        for (auto name = names.rbegin(); name != names.rend(); ++name) {
            // Any call may have removed others.
            _dictionary* const items = project_category_to_dict(x, category);
            dataspec* const item = item_at(items, *name);
            const long answer = item ? fn(x, item, category, data) : 0;
            if (answer == 2)
                return KERR_GENERIC;
            // fn may have removed or replaced the item itself, so it is freed here only if the
            // same one is still in its place.
            if (answer == 1 && item_at(items, *name) == item) {
                dictionary_deleteentry(items, *name);
                project_free_dataspec(x, item);
            }
        }
    }
    return 0;
}

// Gives the entry as the order list knows it, which is what the moves below need. It is null when
// the key isn't there.
static void* entry_of(_dictionary* items, symbol* key) {
    void* found = nullptr;
    hashtab_lookup(items->table, key, &found);
    return found;
}

// The dictionary must not be empty and must hold the name, since neither is checked here.
void project_moveitem_last(_dictionary* items, symbol* name) {
    linklist_moveafterobjptr(items->order, entry_of(items, name), items->order->tail->thing);
}

// Puts the item in front of the one that now stands at index. Moving c to 0 in a, b, c gives c, a,
// b. A negative index, one past the end or an unknown name is an error and changes nothing.
long project_reorderitem(_project*, _dictionary* items, symbol* name, long index) {
    if (!items || !name || index < 0 || !item_at(items, name))
        return KERR_GENERIC;
    const std::vector<symbol*> names = keys_of(items);
    if (index >= (long)names.size())
        return KERR_GENERIC;
    if (names[index] != name)
        linklist_movebeforeobjptr(items->order, entry_of(items, name),
                                  entry_of(items, names[index]));
    return KERR_NONE;
}

// --- Watching. Items of one folder share its watch.

static zubclass* s_folderclass;

static timespec now() {
    timespec time;
    clock_gettime(CLOCK_REALTIME_COARSE, &time); // what the file system stamps with
    return time;
}

static void itemfolder_filechanged(itemfolder* f, const char*, long) {
    _project* const x = f->project;
    // The new time is taken before the files are looked at, so a change that comes during the look
    // is found the next time.
    const timespec since = std::exchange(f->looked, now());
    std::vector<symbol*> news;
    for (const auto& [name, item] : x->parts->byname)
        if (item->folder == f && project_file_changed_since(f->path, item->name->name, since))
            news.push_back(item->name);
    // Names are gathered first and reported afterwards, because handling a change may add or
    // remove items and so alter byname during the loop.
    for (symbol* name : news)
        project_filechanged(x, name->name, f->path);
}

static void itemfolder_free(itemfolder* f) {
    object_free(f->watcher);
}

// One watch serves all items of a folder. The caller must count itself in items, as leave_folder
// counts down and frees at 0.
static itemfolder* watch_folder(_project* x, t_pathid path) {
    if (const auto known = x->parts->folders.find(path); known != x->parts->folders.end())
        return known->second;
    // The class is made with the first watched folder and then kept for all projects.
    if (!s_folderclass) {
        s_folderclass = class_new("projectitemfolder", nullptr, (method)itemfolder_free,
                                  sizeof(itemfolder), nullptr, ATYPE_CANT, 0);
        class_addmethod(s_folderclass, (method)itemfolder_filechanged, "filechanged", ATYPE_CANT,
                        0);
        class_register("nobox"_sym, s_folderclass);
    }
    auto* const made = (itemfolder*)object_alloc(s_folderclass);
    if (!made)
        return nullptr;
    made->project = x;
    made->path = path;
    made->looked = now();
    // Without a watch the folder works all the same.
    if ((made->watcher = filewatcher_new(made, path, "")))
        filewatcher_start(made->watcher);
    x->parts->folders[path] = made;
    return made;
}

void project_watch_dataspec(_project* x, dataspec* item) {
    // Comes first, because project_locate_dataspec would otherwise answer with the folder that is
    // watched now and not search.
    leave_folder(x, item);
    char name[PATH_NAME_SIZE];
    t_pathid path = 0;
    long local = item->local;
    if (!project_locate_dataspec(x, item, name, &path, &local) && path)
        project_watch_dataspec_forfile(x, item, path);
}

// Moves the item to the watch of this folder. A path of 0 means that the folder must be found
// first, which comes back here with a real one.
void project_watch_dataspec_forfile(_project* x, dataspec* item, short path) {
    if (x->freeing || item->path == PROJECT_INPATCHER)
        return;
    if (!path)
        return project_watch_dataspec(x, item);
    // Leaving and joining again would free and remake the watch if this were its only item.
    if (item->folder && item->folder->path == path)
        return;
    leave_folder(x, item);
    // A missing file has no folder to watch, and positive paths aren't folders on disk that could
    // be watched. The item has left its old folder by then.
    if (item->missing || path > 0)
        return;
    if ((item->folder = watch_folder(x, path)))
        ++item->folder->items;
}

void project_unwatch_dataspec(_project* x, dataspec* item) {
    leave_folder(x, item);
}

// Looks for the item's file afresh and then lets an open patcher renew its own path ids, within
// the project's context. The answer 0 keeps the round going through all items.
static long update_pathids(_project* x, dataspec* item, catref*, void*) {
    project_watch_dataspec(x, item);
    if (item->document && jpatcher_is_patcher(item->document)) {
        const InProject context(x);
        object_method(item->document, "updatepathids"_sym);
    }
    return 0;
}

void project_itfn_updatepathids(_project* x) {
    project_iterate_specs(x, update_pathids, nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
