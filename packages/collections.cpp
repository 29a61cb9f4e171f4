/*
 * Turns named collections of files or searches into dictionaries and back, and keeps them on disk,
 * either one to a file or many in a single list file. Reading goes from file to dictionary to
 * objects that hold copies of everything, so the dictionary can be freed at once; writing goes the
 * other way. The calls for all sources turn their flags into an ordered row of folders and ask
 * each through the calls for one folder. Changes to single collection files are announced through
 * one shared manager object, which exists only after collection_initclass has run.
 */
#include "packages/collections.h"

#include "files/userfolders/productfolder.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "packages/packages.h"
#include "packages/projects/records.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <strings.h>
#include <vector>

// One named collection. `kind` is one of those in KINDS, or 0 when it was read from a dictionary
// whose type is missing or not known.
struct collection {
    object header;
    symbol* name;
    _atomarray* contents; // its own; nested collections stand in it as objects. Null without any
    long kind;
};

struct collectionlist {
    object header;
    _linklist* collections; // its own
};

namespace {

constexpr char SUFFIX[] = ".zubcoll", FACTORY_FILE[] = "factory_content.json",
               USER_FOLDER[] = "collections";

// Set once by collection_initclass. Objects here are allocated from these classes, so that call
// has to come first.
zubclass *s_class, *s_listclass, *s_managerclass;
void* s_manager;

struct kindname {
    long kind;
    const char* name;
};
constexpr kindname KINDS[] = {
    {COLLECTION_CONTAINER, "container"},
    {COLLECTION_FILELIST, "filelist"},
    {COLLECTION_QUERY, "query"},
};

// The text that stands for a kind in dictionaries. "unknown" is not in KINDS, so kind_of_name
// turns it back into 0.
symbol* name_of_kind(long kind) {
    for (const kindname& each : KINDS)
        if (each.kind == kind)
            return gensym(each.name);
    return "unknown"_sym;
}

// Takes null as well, since the type may be missing in a dictionary.
long kind_of_name(const symbol* name) {
    for (const kindname& each : KINDS)
        if (name && !strcmp(each.name, name->name))
            return each.kind;
    return 0;
}

// An array that frees the objects in it along with itself. Whatever is put in must therefore
// belong to it alone: an object that also has another owner would be freed twice.
_atomarray* new_array() {
    _atomarray* const array = atomarray_new(0, nullptr);
    atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
    return array;
}

// Hands `x` over to the array. Null is left out, so callers can pass the result of a call that may
// fail without a check of their own.
void append_object(_atomarray* array, void* x) {
    atom a;
    atom_setobj(&a, x);
    if (x)
        atomarray_appendatom(array, &a);
}

std::string file_of(const symbol* name) {
    return std::string(name->name) + SUFFIX;
}

// Tells those who listen to the manager; before collection_initclass there is none, and nothing
// happens.
void tell(symbol* what, symbol* name) {
    if (s_manager)
        object_notify(s_manager, what, name);
}

// --- A collection

void collection_free(collection* x) {
    object_free(x->contents);
}

symbol* collection_getname(collection* x) {
    return x->name;
}

symbol* collection_gettype(collection* x) {
    return name_of_kind(x->kind);
}

// A deep copy that the caller owns, empty when there are no contents. Nested collections become
// dictionaries through collection_todictionary, which calls this again for the next level down. A
// container "a" with a file list "b" gives an array of one dictionary, whose name is "b" and whose
// type is "filelist".
_atomarray* collection_getcontents(collection* x) {
    _atomarray* const copy = new_array();
    for (long i = 0; x->contents && i < x->contents->ac; ++i) {
        atom a = x->contents->av[i];
        if (a.type == ATYPE_OBJ) {
            void* const inner = atom_getobj(&a);
            const bool nested = object_classname(inner) == "collection"_sym;
            append_object(copy, nested ? (void*)collection_todictionary((collection*)inner)
                                       : object_clone(inner));
        } else {
            atomarray_appendatom(copy, &a);
        }
    }
    return copy;
}

// Null for containers and unknown kinds. The copy shares no objects with `x`, because
// collection_new makes its own strings, so it may outlive the list that `x` came from.
collection* collection_clone(collection* x) {
    if (x->kind != COLLECTION_FILELIST && x->kind != COLLECTION_QUERY)
        return nullptr;
    return collection_new(x->name, x->kind, x->contents ? x->contents->ac : 0,
                          x->contents ? x->contents->av : nullptr);
}

// --- Lists

void collectionlist_free(collectionlist* x) {
    object_free(x->collections);
}

// The members in their order, still owned by the list. Null gives none, which
// collectionlist_todictionary then treats like an empty list.
std::vector<collection*> members_of(collectionlist* x) {
    std::vector<collection*> members;
    for (const linklistelem* e = x ? x->collections->head : nullptr; e; e = e->next)
        if (e->thing)
            members.push_back((collection*)e->thing);
    return members;
}

// Calls found(collection, whole name) for all but containers, until it answers true.
template <class Found>
bool each_leaf(const std::vector<collection*>& members, const std::string& prefix, Found& found) {
    for (collection* const each : members) {
        // Whole names are built on the way down: a file list "b" in a container "a" is reported as
        // "a/b", while "a" alone is never reported.
        const std::string name = prefix + each->name->name;
        if (each->kind != COLLECTION_CONTAINER) {
            if (found(each, name))
                return true;
            continue;
        }
        // Only nested collections are followed; plain atoms and strings in a container are passed
        // over.
        std::vector<collection*> inner;
        for (long i = 0; each->contents && i < each->contents->ac; ++i)
            if (each->contents->av[i].type == ATYPE_OBJ &&
                object_classname(atom_getobj(each->contents->av + i)) == "collection"_sym)
                inner.push_back((collection*)atom_getobj(each->contents->av + i));
        // A true answer from below has to be passed on, or the search would go on with the next
        // member up here.
        if (each_leaf(inner, name + "/", found))
            return true;
    }
    return false;
}

// Copies the names into new memory, which the caller frees with sysmem_freeptr. No names, and
// memory that can't be had, both end as null with a count of 0, so the count never promises more
// than there is.
void hand_out(const std::vector<symbol*>& found, long* count, symbol*** names) {
    *count = (long)found.size();
    *names = found.empty() ? nullptr : (symbol**)sysmem_newptr(found.size() * sizeof(symbol*));
    if (*names)
        std::copy(found.begin(), found.end(), *names);
    else
        *count = 0;
}

long collectionlist_getsize(collectionlist* x) {
    return linklist_getsize(x->collections);
}

collection* collectionlist_getindex(collectionlist* x, long index) {
    return (collection*)linklist_getindex(x->collections, index);
}

// The result still belongs to the list and must not be used after it. Names inside containers are
// whole ones, such as "a/b".
collection* collectionlist_getnamed(collectionlist* x, symbol* name) {
    collection* found = nullptr;
    collectionlist_findbyname(x, &found, name);
    return found;
}

long collectionlist_writemessage(collectionlist* x, const char* file, long path) {
    return collectionlist_write(x, file, (t_pathid)path);
}

// --- Folders of collections

t_pathid factory_folder() {
    // 0 when the folder isn't found, which sources_of then removes.
    t_pathid folder = 0;
    return path_sysnameinpath("interfaces", &folder) ? (t_pathid)0 : folder;
}

// Calls found(name of the file, that of the collection).
template <class Found> void each_collectionfile(t_pathid folder, Found found) {
    // A folder that can't be opened counts as one without collections: `found` is not called.
    folderstate* const state = path_openfolder(folder);
    char file[FILE_NAME_SIZE];
    while (state && path_foldernextfile(state, nullptr, file, 0))
        if (const std::string_view name = file; name.ends_with(SUFFIX)) // "x.zubcoll~" is none
            found((const char*)file, std::string(name.substr(0, name.size() - strlen(SUFFIX))));
    if (state)
        path_closefolder(state);
}

// One place to look in. With a null `file`, each collection has its own file in the folder.
struct Source {
    const char* file; // that holds them all, or null
    t_pathid folder;
};

// The order matters: collection_findnamed takes the first match, so the user's collections hide
// those of the factory, and these hide those of packages.
std::vector<Source> sources_of(long flags) {
    std::vector<Source> sources;
    if (flags & COLLECTIONS_USER)
        sources.push_back({nullptr, product_findsubfolder(USER_FOLDER)});
    if (flags & COLLECTIONS_FACTORY)
        sources.push_back({FACTORY_FILE, factory_folder()});
    if (flags & COLLECTIONS_PACKAGES) {
        // The list holds path numbers in place of pointers, hence the cast below.
        _linklist* const folders = packages_createsubpathlist(USER_FOLDER, 0);
        for (const linklistelem* e = folders->head; e; e = e->next)
            sources.push_back({nullptr, (t_pathid)(intptr_t)e->thing});
        object_free(folders);
    }
    // 0 would be the default folder.
    std::erase_if(sources, [](const Source& each) { return !each.folder; });
    return sources;
}

// A source that can't be read gives no names instead of an error, so that one missing file doesn't
// spoil the answer for the others.
std::vector<symbol*> names_in(const Source& source) {
    long count = 0;
    symbol** names = nullptr;
    if (collection_getnamesinvol(source.file, source.folder, &count, &names))
        return {};
    std::vector<symbol*> result(names, names + count);
    sysmem_freeptr(names);
    return result;
}

// --- Who tells of changes

struct collectionmanager {
    object header;
};

void* collectionmanager_new() {
    return object_alloc(s_managerclass);
}

} // namespace

void collection_initclass() {
    main_thread_only();
    // A second call must not make the classes and the manager again, as those who listen are
    // attached to the first one.
    if (s_class)
        return;
    s_class = class_new("collection", (method)collection_new, (method)collection_free,
                        sizeof(collection), nullptr, ATYPE_CANT, 0);
    class_addmethod(s_class, (method)collection_getname, "getname", ATYPE_CANT, 0);
    class_addmethod(s_class, (method)collection_getcontents, "getcontents", ATYPE_CANT, 0);
    class_addmethod(s_class, (method)collection_gettype, "gettype", ATYPE_CANT, 0);
    class_addmethod(s_class, (method)collection_clone, "object_clone", ATYPE_CANT, 0);
    class_register("nobox"_sym, s_class);

    s_listclass = class_new("collectionlist", (method)collectionlist_new,
                            (method)collectionlist_free, sizeof(collectionlist), nullptr, 0);
    const struct {
        const char* name;
        method function;
    } messages[] = {
        {"getsize", (method)collectionlist_getsize},
        {"getindex", (method)collectionlist_getindex},
        {"getnamed", (method)collectionlist_getnamed},
        {"write", (method)collectionlist_writemessage},
        {"todictionary", (method)collectionlist_todictionary},
        {"getnames", (method)collectionlist_getnames},
    };
    for (const auto& each : messages)
        class_addmethod(s_listclass, each.function, each.name, ATYPE_CANT, 0);
    class_register("nobox"_sym, s_listclass);

    s_managerclass = class_new("collectionmanager", (method)collectionmanager_new, nullptr,
                               sizeof(collectionmanager), nullptr, 0);
    class_register("nobox"_sym, s_managerclass);
    // Registered under a unique name so that it can send notifications, and also put into the
    // symbol below, where it can be reached by a fixed name.
    s_manager = object_register("nobox"_sym, symbol_unique(), collectionmanager_new());
    "##collectionmanager##"_sym->thing = s_manager;
}

// Null for a missing or empty name. The atoms stay the caller's: numbers and symbols are copied,
// strings are made anew, and dictionaries become nested collections, but only in a container.
// Other objects are dropped, as is a dictionary that makes no collection, so there may be fewer
// contents than `count`.
collection* collection_new(symbol* name, long kind, long count, atom* atoms) {
    if (!name || !*name->name)
        return nullptr;
    auto* const x = (collection*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->name = name;
    x->kind = kind;
    x->contents = count > 0 ? new_array() : nullptr;
    for (long i = 0; i < count; ++i) {
        if (atoms[i].type != ATYPE_OBJ)
            atomarray_appendatom(x->contents, atoms + i);
        else if (atomisstring(atoms + i))
            append_object(x->contents, string_new(string_getptr((_string*)atom_getobj(atoms + i))));
        else if (kind == COLLECTION_CONTAINER && atomisdictionary(atoms + i))
            append_object(x->contents,
                          collection_fromdictionary((_dictionary*)atom_getobj(atoms + i)));
    }
    return x;
}

// The reverse of collection_fromdictionary. The caller frees the result, and with it the array of
// contents, which the dictionary takes over.
_dictionary* collection_todictionary(collection* x) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "name"_sym, x->name);
    dictionary_appendsym(d, "type"_sym, name_of_kind(x->kind));
    dictionary_appendatomarray(d, "contents"_sym, collection_getcontents(x));
    return d;
}

// Name and contents are required. Without a type the kind is 0: such a collection can be held in a
// list, but collection_write refuses it.
collection* collection_fromdictionary(_dictionary* d) {
    symbol *name = nullptr, *kind = nullptr;
    void* contents = nullptr;
    if (!d || dictionary_getsym(d, "name"_sym, &name) ||
        dictionary_getatomarray(d, "contents"_sym, &contents))
        return nullptr;
    dictionary_getsym(d, "type"_sym, &kind);
    long count = 0;
    atom* atoms = nullptr;
    // These atoms still belong to `d`; collection_new copies them, so `d` may be freed right after
    // this call.
    atomarray_getatoms((_atomarray*)contents, &count, &atoms);
    return collection_new(name, kind_of_name(kind), count, atoms);
}

// Writes one collection into a file of its own, named after it. Containers are refused, as only
// file lists and queries can stand alone, and so is path 0. Listeners hear of it only once the
// file is written.
long collection_write(collection* x, t_pathid path) {
    main_thread_only();
    const std::string file = file_of(x->name);
    if ((x->kind != COLLECTION_FILELIST && x->kind != COLLECTION_QUERY) || !path ||
        !is_plainname(file.c_str()))
        return KERR_GENERIC;
    _dictionary* const d = collection_todictionary(x);
    const long code = dictionary_write(d, file.c_str(), path);
    object_free(d);
    if (!code)
        tell("modified"_sym, x->name);
    return code;
}

// Makes a set of file names for quick lookup: each name is a key with the value 1. A file list
// with "kick.wav" and "snare.wav" gives these two keys. A query is run now, so its answer can
// differ from call to call. Other kinds give an empty dictionary. The caller frees it.
void collection_maketestdictionary(collection* x, _dictionary** names) {
    main_thread_only();
    *names = dictionary_new();
    _atomarray* const contents = collection_getcontents(x);
    if (x->kind == COLLECTION_FILELIST) {
        for (long i = 0; i < contents->ac; ++i)
            if (const symbol* const name = atom_getsym(contents->av + i); *name->name)
                dictionary_appendlong(*names, (symbol*)name, 1);
    } else if (x->kind == COLLECTION_QUERY) {
        // The contents are joined into one search text. If that or the search itself fails, no
        // names are added, which looks the same as a search without results.
        long size = 0;
        char* text = nullptr;
        _dictionary* const result = dictionary_new();
        if (!atom_gettext(contents->ac, contents->av, &size, &text, 2) && text &&
            !g_windows.unibrowser_search_dosearch(text, result))
            for (_dictionary* const row : dictionaries_in(result, "sqlresult"_sym))
                if (const char* name = nullptr; !dictionary_getstring(row, "_filename"_sym, &name))
                    dictionary_appendlong(*names, gensym(name), 1);
        sysmem_freeptr(text);
        object_free(result);
    }
    object_free(contents);
}

// --- Lists

collectionlist* collectionlist_new() {
    auto* const x = (collectionlist*)object_alloc(s_listclass);
    if (x)
        x->collections = linklist_new();
    return x;
}

// Null when there is no array of collections or it is empty. Members that can't be read are left
// out: of three where one has no name, two remain. When none can be read, the result is an empty
// list, not null.
collectionlist* collectionlist_fromdictionary(_dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    void* members = nullptr;
    if (!d || dictionary_getatomarray(d, "collections"_sym, &members) ||
        atomarray_getatoms((_atomarray*)members, &count, &atoms) || !count)
        return nullptr;
    collectionlist* const x = collectionlist_new();
    for (long i = 0; i < count; ++i)
        if (atomisdictionary(atoms + i))
            if (collection* const each =
                    collection_fromdictionary((_dictionary*)atom_getobj(atoms + i)))
                linklist_append(x->collections, each);
    return x;
}

// Null for an empty list. That makes collectionlist_write fail before it touches the disk, so an
// older file of that name stays as it is.
_dictionary* collectionlist_todictionary(collectionlist* x) {
    const std::vector<collection*> members = members_of(x);
    if (members.empty())
        return nullptr;
    _dictionary* const d = dictionary_new();
    _atomarray* const dictionaries = new_array();
    for (collection* const each : members)
        append_object(dictionaries, collection_todictionary(each));
    dictionary_appendatomarray(d, "collections"_sym, dictionaries);
    return d;
}

// On success the caller frees the list; on failure `list` holds null. The dictionary can go at
// once, since the collections have copied what they need.
long collectionlist_read(const char* file, t_pathid path, collectionlist** list) {
    main_thread_only();
    *list = nullptr;
    _dictionary* d = nullptr;
    if (!file || dictionary_read(file, path, &d) || !d)
        return KERR_GENERIC;
    *list = collectionlist_fromdictionary(d);
    object_free(d);
    return *list ? KERR_NONE : KERR_GENERIC;
}

long collectionlist_write(collectionlist* x, const char* file, t_pathid path) {
    main_thread_only();
    _dictionary* const d = collectionlist_todictionary(x);
    if (!d)
        return KERR_GENERIC;
    const long code = dictionary_write(d, file, path);
    object_free(d);
    return code;
}

// Path 0 stands for the user's own folder. A failure doesn't stop the rest: when the second of
// three can't be written, the first and third still are, and the code of the second is returned.
// With several failures it is that of the last.
long collectionlist_writeindividual(collectionlist* x, t_pathid path) {
    main_thread_only();
    const t_pathid folder = path ? path : product_subfolder(USER_FOLDER);
    long code = folder ? KERR_NONE : KERR_GENERIC;
    for (collection* const each : folder ? members_of(x) : std::vector<collection*>{})
        if (const long failed = collection_write(each, folder))
            code = failed;
    return code;
}

// Gives the whole names of all but containers. The caller frees the array; the symbols are not its
// own.
long collectionlist_getnames(collectionlist* x, long* count, symbol*** names) {
    main_thread_only();
    std::vector<symbol*> found;
    const auto add = [&found](collection*, const std::string& name) {
        found.push_back(gensym(name.c_str()));
        // False, so that the walk goes through all of them.
        return false;
    };
    each_leaf(members_of(x), "", add);
    hand_out(found, count, names);
    return KERR_NONE;
}

// Unlike its neighbours it answers 1 when something is found and 0 when not. `found` stays the
// property of the list, and the first match wins.
long collectionlist_findbyname(collectionlist* x, collection** found, symbol* name) {
    main_thread_only();
    *found = nullptr;
    const auto is_it = [&](collection* each, const std::string& whole) {
        if (whole == name->name)
            *found = each;
        return *found != nullptr;
    };
    return each_leaf(members_of(x), "", is_it);
}

// --- One folder

long collection_getnamesinvol(const char* file, t_pathid path, long* count, symbol*** names) {
    main_thread_only();
    *count = 0;
    *names = nullptr;
    const t_pathid folder = path ? path : product_findsubfolder(USER_FOLDER);
    if (!folder)
        return KERR_GENERIC;
    if (file) {
        collectionlist* list = nullptr;
        if (collectionlist_read(file, folder, &list))
            return KERR_GENERIC;
        collectionlist_getnames(list, count, names);
        object_free(list);
        return KERR_NONE;
    }
    std::vector<symbol*> found;
    each_collectionfile(folder, [&found](const char*, const std::string& name) {
        found.push_back(gensym(name.c_str()));
    });
    hand_out(found, count, names);
    return KERR_NONE;
}

// The caller owns the result, whichever way it was found; null stands for not found as well as for
// not readable.
collection* collection_getnamedinvol(const char* file, t_pathid path, symbol* name) {
    main_thread_only();
    const t_pathid folder = path ? path : product_findsubfolder(USER_FOLDER);
    if (!folder || !name)
        return nullptr;
    collection* found = nullptr;
    if (file) {
        collectionlist* list = nullptr;
        if (collectionlist_read(file, folder, &list))
            return nullptr;
        // What was found belongs to the list and goes with it, so it has to be cloned before the
        // list is freed.
        if (collectionlist_findbyname(list, &found, name))
            found = collection_clone(found);
        object_free(list);
        return found;
    }
    const std::string own = file_of(name);
    _dictionary* d = nullptr;
    if (is_plainname(own.c_str()) && !dictionary_read(own.c_str(), folder, &d) && d) {
        found = collection_fromdictionary(d);
        object_free(d);
    }
    return found;
}

// A new array of dictionaries, owned by the caller. Containers are kept whole here, with their
// contents nested, whereas collection_getnamesinvol lists only what is inside them.
_atomarray* collection_getatomarrayforvol(const char* file, t_pathid path) {
    main_thread_only();
    const t_pathid folder = path ? path : product_findsubfolder(USER_FOLDER);
    if (!folder)
        return nullptr;
    _dictionary* d = nullptr;
    if (file) {
        collectionlist* list = nullptr;
        if (collectionlist_read(file, folder, &list))
            return nullptr;
        _atomarray* const all = new_array();
        for (collection* const each : members_of(list))
            append_object(all, collection_todictionary(each));
        object_free(list);
        return all;
    }
    _atomarray* const all = new_array();
    each_collectionfile(folder, [&](const char* each, const std::string&) {
        // Each dictionary that was read passes to the array, so it is not freed here. Files that
        // can't be read are skipped.
        if (!dictionary_read(each, folder, &d))
            append_object(all, d);
    });
    return all;
}

// --- All sources

std::vector<symbol*> collection_names(long flags) {
    // Names are in the order of the sources, and one that stands in several of them is listed as
    // often.
    main_thread_only();
    std::vector<symbol*> all;
    for (const Source& source : sources_of(flags))
        for (symbol* const name : names_in(source))
            all.push_back(name);
    return all;
}

// The array is made with the first name, so no names at all means null and an error, unlike
// collection_getall, which succeeds with an empty array.
long collection_getallnames(_atomarray** names, long flags) {
    *names = nullptr;
    for (symbol* const name : collection_names(flags)) {
        atom a;
        atom_setsym(&a, name);
        if (!*names)
            *names = atomarray_new(0, nullptr);
        atomarray_appendatom(*names, &a);
    }
    return *names ? KERR_NONE : KERR_GENERIC;
}

long collection_getall(_atomarray** dictionaries, long flags) {
    main_thread_only();
    *dictionaries = new_array();
    for (const Source& source : sources_of(flags))
        if (_atomarray* const found = collection_getatomarrayforvol(source.file, source.folder)) {
            // Only the atoms are copied: the dictionaries they point to are now in both arrays
            // until the flags of the old one are cleared. Freeing it without that would free them
            // too.
            atomarray_appendatoms(*dictionaries, found->ac, found->av);
            atomarray_flags(found, 0); // they have moved
            object_free(found);
        }
    return KERR_NONE;
}

// The caller frees the result. Symbols are unique for their text, so comparing pointers is enough.
collection* collection_findnamed(symbol* name, long flags) {
    main_thread_only();
    for (const Source& source : sources_of(flags)) {
        const std::vector<symbol*> names = names_in(source);
        // The first source with the name decides. If "drums" is both the user's and the factory's,
        // the user's is read, and when that fails the answer is null, without a look at the
        // factory's.
        if (std::find(names.begin(), names.end(), name) != names.end())
            return collection_getnamedinvol(source.file, source.folder, name);
    }
    return nullptr;
}

// --- The user's own

long collection_deletenamed(symbol* name) {
    // Reaches only the user's folder, so collections of the factory and of packages can't be
    // deleted here. Listeners are told after the file is gone.
    main_thread_only();
    const t_pathid folder = product_findsubfolder(USER_FOLDER);
    const std::string file = name ? file_of(name) : "";
    if (!folder || !is_plainname(file.c_str()) || !path_exists(folder, file.c_str()) ||
        path_deletefile(file.c_str(), folder))
        return KERR_GENERIC;
    tell("delete"_sym, name);
    return KERR_NONE;
}

// Renames by writing a new file and deleting the old one. An unchanged name succeeds if the file
// is there, and a new name that is taken fails before anything is written.
long collection_renamenamed(symbol* name, symbol* newname) {
    main_thread_only();
    const t_pathid folder = product_findsubfolder(USER_FOLDER);
    if (!folder || !name || !newname || !*newname->name)
        return KERR_GENERIC;
    if (name == newname)
        return path_exists(folder, file_of(name).c_str()) ? KERR_NONE : KERR_GENERIC;
    const std::string file = file_of(newname);
    const bool taken = strcasecmp(name->name, newname->name) ? path_exists(folder, file.c_str())
                                                             : exists_exactly(folder, file.c_str());
    collection* const x = taken ? nullptr : collection_getnamedinvol(nullptr, folder, name);
    if (!x)
        return KERR_GENERIC;
    // The name is also stored inside the file, so the collection is read and written anew. Writing
    // comes first: if it fails, the old file is still there. From "a" to "b", listeners get
    // "modified" for "b" and then "delete" for "a".
    x->name = newname;
    const long code = collection_write(x, folder);
    object_free(x);
    return code ? code : collection_deletenamed(name);
}

// Writes each collection in `d` to its own file in the user's folder; those that `d` doesn't name
// are left alone. `d` stays the caller's.
long collection_updatefromdictionary(_dictionary* d) {
    main_thread_only();
    collectionlist* const list = collectionlist_fromdictionary(d);
    if (!list)
        return KERR_GENERIC;
    const long code = collectionlist_writeindividual(list, 0);
    object_free(list);
    return code;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
