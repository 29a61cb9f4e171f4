// Every file that a patcher needs: what its author named, the plug-ins of its boxes, the patchers
// in them, what objects report, and all that these need in turn.

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/bundleproperties.h"
#include "packages/dependencies.h"
#include "packages/files.h"
#include "packages/pagefiles.h"
#include "packages/projects/records.h"
#include "patcher/patcher.h"
#include "patcher/readpatcher.h"
#include "patcher/saving/dependencies.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/startupclasses.h"
#include "patcher/walkedpatcher.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/evaluate.h"
#include "zub/eventcontext.h"
#include "zub/fileformat.h"
#include "zub/filekind.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/snapshot.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

// Walks a patcher and gathers an entry for each file it needs, going on into files that need
// others. dependencylist_refresh sets the former entries aside and walks from
// dependencylist_appendpatcher down to boxes and inner patchers. Files and folders go through
// dependencylist_adddependency, which merges them into the list and may look inside new ones. Who
// asks, and which file is being read, is kept in the list's own fields, set for a time with Now.
// Patcher files with an unchanged date aren't read again: reuse repeats what the former entries
// noted. At the end dependencylist_consolidate removes what comes along with a folder.
constexpr uint32_t FOLDER = filetype("fold"), EXTERNAL = filetype("iLaX"),
                   PACKAGE = filetype("pkg@");

// Reading this patcher file brought the entry, on behalf of this source.
struct FoundIn {
    // For a package, source holds its subfolders instead of a file that needs it; reuse hands them
    // back to dependencylist_addpackage.
    const symbol *file, *source;
    long path; // where it was found then, or 0
};

// An entry owns its three vectors, which dependency_new makes and dependency_free deletes. The
// symbols in them aren't owned.
struct dependency {
    object header;
    symbol* name;
    long type; // four characters; 0: not found
    long flags;
    long path;                     // of its folder; 0: not found
    uint64_t date;                 // when it was changed; 0 for folders
    std::vector<symbol*>* sources; // the files that need it
    std::vector<FoundIn>* foundin;
    std::vector<long>* otherpaths; // where other files of the name are needed, too
};

// The fields source, file and infolder describe the moment of the walk. They are changed through
// Now, so that they return to their former values when a nested step ends.
struct dependencylist {
    object header;
    _jpatcher* patcher;
    _linklist* entries;
    // Also the sign that a refresh is running: while it is set, another refresh does nothing.
    _linklist* previous; // while the list is made anew: what it held
    symbol* source;      // on whose behalf entries come
    symbol* file;        // the patcher file that is being read for what it needs, or null
    bool infolder;       // while those of a folder come
    std::set<std::string>* missing; // the names of objects that there aren't
};

// Set by the two initclass functions, which have to run before a list or an entry can be made.
zubclass *s_listclass, *s_entryclass;

class Types {
public:
    // Types{type} takes this constructor, with one type in the list, while Types(flags) in round
    // brackets takes the one below. Types{} gives an empty list.
    Types(std::initializer_list<uint32_t> list) {
        for (uint32_t each : list)
            types[count++] = each;
    }
    explicit Types(long flags) { typelist_make(types, flags, &count); }

    bool has(uint32_t type) const { return std::find(types, types + count, type) != types + count; }

    uint32_t types[TYPELIST_MOST];
    short count = 0;
};

// Sets a variable until the end of the block.
template <class T> class Now {
public:
    // Values return in reverse order when several of these end together, as destructors run that
    // way.
    Now(T& variable, T value) : variable(variable), before(std::exchange(variable, value)) {}
    ~Now() { variable = before; }
    // A copy would put the old value back a second time.
    Now(const Now&) = delete;

private:
    T& variable;
    T before;
};

// Remembers the default path when it is made and puts it back at the end of the block.
// dependencylist_appendpatcher needs that because it changes the path for a patcher and calls
// itself for inner ones.
class SameDefaultPath {
public:
    ~SameDefaultPath() { path_setdefault(before, 0); }

private:
    t_pathid before = path_getdefault();
};

// Null and the empty symbol both count as not given.
bool given(const symbol* name) {
    return name && *name->name;
}

// Stays 0 when the date can't be had. reuse and dependencylist_investigatepatcher take 0 as
// changed, so such a file is looked into again.
uint64_t date_of(const symbol* name, long path) {
    uint64_t changed = 0;
    path_getfiledatesandsize(name->name, (t_pathid)path, nullptr, &changed, nullptr, nullptr);
    return changed;
}

// --- Entries

dependency* dependency_new(symbol* name, uint32_t type) {
    auto* const x = (dependency*)object_alloc(s_entryclass);
    if (!x)
        return nullptr;
    x->name = name;
    x->type = type;
    x->sources = new std::vector<symbol*>;
    x->foundin = new std::vector<FoundIn>;
    x->otherpaths = new std::vector<long>;
    return x;
}

void dependency_free(dependency* x) {
    delete x->sources;
    delete x->foundin;
    delete x->otherpaths;
}

bool has_source(const dependency* x, const symbol* source) {
    return std::find(x->sources->begin(), x->sources->end(), source) != x->sources->end();
}

// Sources are kept once each, in the order in which they came. A null source is left out.
void dependency_addsource(dependency* x, symbol* source) {
    if (source && !has_source(x, source))
        x->sources->push_back(source);
}

// give_atoms gets the number of atoms first, and the function given here then fills them in.
long dependency_attrgetsources(dependency* x, void*, long* count, atom** atoms) {
    return give_atoms((long)x->sources->size(), count, atoms, [x](atom* a) {
        for (symbol* source : *x->sources)
            atom_setsym(a++, source);
    });
}

long dependency_attrgetotherpaths(dependency* x, void*, long* count, atom** atoms) {
    return give_atoms((long)x->otherpaths->size(), count, atoms, [x](atom* a) {
        for (const long path : *x->otherpaths)
            atom_setlong(a++, path);
    });
}

// The same name, also where only the list's has the suffix of a type.
bool dependencylist_findname(const dependency* x, const symbol* name, const uint32_t* types,
                             long count) {
    // Symbols are unique for their text, so comparing pointers compares names.
    if (x->name == name)
        return true;
    const size_t length = strlen(name->name);
    // For the name "tune" an entry "tune.txt" passes: the first 4 characters agree and a dot
    // follows. It doesn't work the other way: "tune.txt" doesn't find an entry "tune".
    if (strncmp(x->name->name, name->name, length) || x->name->name[length] != '.')
        return false;
    bool found = false;
    for (long i = 0; i < count && !found; ++i) {
        symbol* suffixes[64];
        long n = std::size(suffixes);
        fileformat_typetosuffix(types[i], suffixes, &n);
        found = std::any_of(suffixes, suffixes + n, [&](const symbol* suffix) {
            // Compares "txt" with the suffix, whose own dot is skipped if it has one.
            const char* const text = suffix->name;
            return !strcmp(text + (*text == '.'), x->name->name + length + 1);
        });
    }
    return found;
}

// The first match in the order of the list wins. A null list gives null, so that callers needn't
// ask whether there is a previous one.
dependency* find_in(_linklist* entries, const symbol* name, const uint32_t* types, long count) {
    for (const linklistelem* e = entries ? entries->head : nullptr; e; e = e->next)
        if (dependencylist_findname((dependency*)e->thing, name, types, count))
            return (dependency*)e->thing;
    return nullptr;
}

// --- Adding

void dependencylist_investigatedependency(dependencylist* x, dependency* entry);

// 0: another one.
uint32_t type_in(long path, const symbol* name, const Types& types) {
    fileinfo info{};
    return path_extendedfileinfo(name->name, (t_pathid)path, &info, types.types, types.count, 1)
               ? 0
               : info.type;
}

// Finds or makes the entry for a name and merges in flags, source and path. A path of 0 means that
// the name is searched for. With look_inside a new entry is searched for its own needs at once.
// The result is null only without memory, and its name may have gained a suffix.
dependency* dependencylist_adddependency(dependencylist* x, symbol* name, long path,
                                         const Types& types, long flags, symbol* source,
                                         bool look_inside) {
    dependency* entry = find_in(x->entries, name, types.types, types.count);
    // DEPENDENCY_FLAG_FROMONLYPAGE lasts only while nothing but pages needs the file. Another need
    // clears it from the entry. A page's need for an entry without it loses the bit: flags 0x20000
    // on an entry with 0 becomes 0.
    if (entry && !(flags & DEPENDENCY_FLAG_FROMONLYPAGE))
        entry->flags &= ~DEPENDENCY_FLAG_FROMONLYPAGE;
    else if (entry)
        flags &= entry->flags | ~DEPENDENCY_FLAG_FROMONLYPAGE;
    // Its needs couldn't be looked for while it had no path, so that is made up for here.
    if (entry && !entry->path && !entry->type && path) { // its name alone wasn't found
        entry->type = type_in(path, name, types);
        entry->path = path;
        entry->date = date_of(name, path);
        if (look_inside)
            dependencylist_investigatedependency(x, entry);
    }
    if (!entry) {
        // Folders keep their type without a search, as path_getname has named them already or a
        // reuse repeats that.
        uint32_t type = types.has(FOLDER) ? FOLDER : 0;
        char found[PATH_NAME_SIZE];
        t_pathid folder = 0;
        strncpy_zero(found, name->name, sizeof(found));
        if (path && !type) {
            type = type_in(path, name, types);
        } else if (!path && !type &&
                   !locatefile_extended(found, &folder, &type, types.types, types.count)) {
            // The search may complete "tune" to "tune.txt". It then starts over with the full name
            // and the folder, so that an entry under that name is used instead of a second one.
            if (symbol* const own = gensym(found); own != name) // which may be there already
                return dependencylist_adddependency(x, own, folder, types, flags, source,
                                                    look_inside);
            path = folder;
        } else if (!path) {
            // A failed search may have left something in type, so it is set again.
            type = types.has(FOLDER) ? FOLDER : 0;
        }
        entry = dependency_new(name, type);
        if (!entry)
            return nullptr;
        entry->path = path;
        entry->date = path && type != FOLDER ? date_of(name, path) : 0;
        // Set when the entry comes from a folder's contents, and cleared below as soon as
        // something outside of a folder needs it.
        entry->flags = x->infolder ? DEPENDENCY_FLAG_FROMONLYFOLDER : 0;
        // The entry is in the list before its file is looked into. Two patchers that need each
        // other would otherwise be read without end; so the second visit finds the entry and
        // stops.
        linklist_append(x->entries, entry);
        if (look_inside)
            dependencylist_investigatedependency(x, entry);
    } else if (path && entry->path && path != entry->path) {
        // The same name in another folder: the entry keeps its first path, and the other is noted
        // once for dependencylist_problems to compare.
        entry->flags |= DEPENDENCY_FLAG_NAMESAKE;
        if (std::find(entry->otherpaths->begin(), entry->otherpaths->end(), path) ==
            entry->otherpaths->end())
            entry->otherpaths->push_back(path);
    }
    entry->flags |= flags;
    if (!x->infolder)
        entry->flags &= ~DEPENDENCY_FLAG_FROMONLYFOLDER;
    dependency_addsource(entry, source);
    // Notes which patcher file led here, for the next refresh. It happens at each need, also for
    // entries that were there, because any of those files may be the one that is reused.
    if (x->file)
        entry->foundin->push_back({x->file, source, path});
    return entry;
}

// Lets objects report the files that they use, in the name of `source`.
template <class Ask> void add_reports(dependencylist* x, symbol* source, Ask ask) {
    binbuf* const reports = binbuf_new();
    if (!reports)
        return;
    // The reports are gathered first and run afterwards, so objects needn't know the list.
    ask(reports);
    {
        const Now now(x->source, source);
        // While the reports run, messages to #CX reach this list, as addfile or addfolder. Now
        // puts back what was bound before, which matters when a report leads to another patcher
        // with reports.
        const Now bound("#CX"_sym->thing, (void*)x);
        binbuf_eval(reports, 0, nullptr, nullptr);
    }
    object_free(reports);
}

void dependencylist_appendpatcher(dependencylist* x, _jpatcher* patcher, symbol* source,
                                  long flags);

void add_inner(dependencylist* x, _jpatcher* inner, symbol* source) {
    symbol* const folder = object_attr_getsym(inner, "pathname"_sym);
    symbol* file = object_attr_getsym(inner, "filename"_sym);
    if (inner->path > 0 && given(file)) // out of a collective, which has no path name
        dependencylist_adddependency(x, file, inner->path,
                                     Types(TYPELIST_PATCHERS | TYPELIST_DEVICES | TYPELIST_CODE), 0,
                                     source, false);
    // A patcher with a path name is added by its file, or by its own name if it has none. Nothing
    // is looked into here, as the patcher is open already and is walked below.
    if (given(folder)) {
        if (!given(file))
            file = inner->name;
        if (given(file)) {
            char name[PATH_NAME_SIZE];
            t_pathid path = 0;
            const std::string pathname = std::string(folder->name) + "/" + file->name;
            // If the path name leads nowhere, only the file name is kept, and path 0 lets
            // dependencylist_adddependency search for it.
            if (path_frompathname(pathname.c_str(), &path, name)) {
                path = 0;
                strncpy_zero(name, file->name, sizeof(name));
            }
            dependencylist_adddependency(
                x, gensym(name), path, Types(TYPELIST_PATCHERS | TYPELIST_DEVICES | TYPELIST_CODE),
                0, source, false);
        }
    }
    // What the inner patcher needs is needed by its own file, or by the outer source when it has
    // no file.
    dependencylist_appendpatcher(x, inner, given(file) ? file : source, 0);
}

// Messages and arguments name files, too, of which no object reports anything.
void add_named(dependencylist* x, const _jbox* box) {
    const atombuf* const text = box->text;
    for (long i = 0; text && i < text->count; ++i) {
        // Numbers become an empty word, which is skipped like other words that don't name a file.
        const char* const word =
            text->atoms[i].type == ATYPE_SYM ? atom_getsym(text->atoms + i)->name : "";
        char found[PATH_NAME_SIZE];
        t_pathid folder = 0;
        uint32_t type = 0;
        // A word that doesn't fit is skipped, since a shortened one could name another file.
        if (!names_file(word) || strlen(word) >= sizeof found)
            continue;
        strncpy_zero(found, word, sizeof found);
        // Words that lead to no file aren't reported as missing: they may just be words. Folders
        // are left out, too.
        if (!locatefile_extended(found, &folder, &type, nullptr, 0) && type != FOLDER &&
            project_brings(gensym(found), folder))
            dependencylist_adddependency(x, gensym(found), folder, type ? Types{type} : Types{}, 0,
                                         x->source, true);
    }
}

// The first word in the box is what somebody typed; without one the class named by the box has to
// do.
std::string missing_name(_jbox* box) {
    const atombuf* const text = box->text;
    if (text && text->count && text->atoms->type == ATYPE_SYM)
        return atom_getsym(text->atoms)->name;
    const symbol* const name = object_attr_getsym(box, "realclass"_sym);
    return name ? name->name : "";
}

std::string place_name(t_pathid folder) {
    char pathname[PATH_NAME_SIZE] = "";
    return path_topathname(folder, "", pathname) ? "" : pathname;
}

void dependencylist_appendbox(dependencylist* x, _jbox* box) {
    // Kept as a set, so a name that many boxes share is reported once.
    if (box->bogus)
        x->missing->insert(missing_name(box));
    object* const shown = jbox_getobject(box);
    if (!shown)
        return;
    symbol* source = object_classname(shown);
    if (classname_isexternal(source)) {
        char file[FILE_NAME_SIZE];
        nametab_filename(file, source);
        // The entry may carry a suffix that the file name lacks, so its name, not the one asked
        // for, becomes the source of what the object reports.
        const dependency* const external =
            dependencylist_adddependency(x, gensym(file), 0, {EXTERNAL}, 0, x->source, true);
        source = external ? external->name : gensym(file);
    }
    // An object that can report is asked; the text of others is searched for file names. Comments
    // are prose and are left out.
    if (const method report = zgetfn(shown, "fileusage"_sym))
        add_reports(x, source, [=](binbuf* reports) { report(shown, reports); });
    else if (source != "comment"_sym)
        add_named(x, box);
    long index = 0;
    // object_subpatcher moves index on by itself and ends with null. The inner patchers count for
    // the patcher around the box, not for the object.
    while (auto* const inner = (_jpatcher*)object_subpatcher(shown, &index, nullptr))
        add_inner(x, inner, x->source);
}

void dependencylist_appendpatcher(dependencylist* x, _jpatcher* patcher, symbol* source,
                                  long flags) {
    if (!jpatcher_is_box_namespace(patcher))
        return;
    const SameDefaultPath kept;
    // A patcher with a path of its own becomes the source, and names in it are searched from its
    // folder first. One without keeps the source that came with the call and the default path of
    // the patcher around it.
    if (patcher->path) {
        symbol* const file = object_attr_getsym(patcher, "filename"_sym);
        source = given(file) ? file : given(source) ? source : x->source;
        path_setdefault(patcher->path, 0);
    }
    const Now now(x->source, source);
    for (long i = 0; i < jpatcher_getnumdependencies(patcher); ++i) {
        symbol* name = nullptr;
        uint32_t type = 0;
        if (jpatcher_getdependencyat(patcher, i, &name, &type))
            continue;
        // Without a stored type the suffix of the name decides. If that gives none either, the
        // list of types stays empty.
        if (!type)
            fileformat_type(name->name, &type);
        // Only names in the list's own patcher are explicit; those in patchers further in aren't.
        dependencylist_adddependency(x, name, 0, type ? Types{type} : Types{},
                                     flags | (patcher == x->patcher ? DEPENDENCY_FLAG_EXPLICIT : 0),
                                     source, true);
    }
    if (auto* const snapshots = (_snapshotlist*)object_method(patcher, "getsnapshotlist"_sym))
        add_reports(x, source,
                    [=](binbuf* reports) { snapshotlist_fileusage(snapshots, reports); });
    const WalkedPatcher walked(patcher); // objects run while they report
    std::vector<_jbox*> boxes;
    // The boxes are copied first, because a report can add or delete some while the loop runs.
    for (const linklistelem* e = patcher->boxes->head; e; e = e->next)
        boxes.push_back((_jbox*)e->thing);
    for (_jbox* box : boxes)
        if (walked.unchanged() ||
            (walked.there() && linklist_objptr2index(patcher->boxes, box) >= 0))
            dependencylist_appendbox(x, box);
}

// --- What entries need

void dependencylist_investigatefolder(dependencylist* x, const dependency* entry) {
    t_pathid folder = 0;
    // The name of the folder is resolved as a path; one that can't be found brings no files.
    if (nameinpath(entry->name->name, &folder))
        return;
    symbol* const source = entry->name;
    // Holds for all that the files need in turn, so these are marked as needed by a folder only,
    // too.
    const Now now(x->infolder, true);
    folderstate* const state = path_openfolder(folder);
    char name[PATH_NAME_SIZE];
    uint32_t type = 0;
    // The names are gathered before the first is added, so the folder is closed again when that
    // leads to other files and folders.
    std::vector<std::pair<symbol*, uint32_t>> files;
    while (state && path_foldernextfile(state, &type, name, 0))
        if (type != filetype("APPL") && type != FOLDER && name[0] != '.')
            files.emplace_back(gensym(name), type);
    if (state)
        path_closefolder(state);
    for (const auto& [file, filetype] : files)
        dependencylist_adddependency(x, file, folder, filetype ? Types{filetype} : Types{}, 0,
                                     source, true);
}

void dependencylist_addpackage(dependencylist* x, symbol* name, symbol* subfolders);

// What an unchanged patcher needed the last time. Files that have changed since are read again.
void reuse(dependencylist* x, symbol* file) {
    // The entries made here note this file again, so that the next refresh can reuse it as well.
    const Now now(x->file, file);
    for (const linklistelem* e = x->previous->head; e; e = e->next) {
        const auto* const each = (const dependency*)e->thing;
        const auto type = (uint32_t)each->type;
        const Types types = type ? Types{type} : Types{};
        // Only what came from reports is carried over. The other flags follow from the present
        // walk and are worked out anew.
        const long flags = each->flags & (DEPENDENCY_FLAG_USAGEFLAG1 | DEPENDENCY_FLAG_USAGEFLAG4 |
                                          DEPENDENCY_FLAG_FOLDER | DEPENDENCY_FLAG_FOLDEROPTION);
        for (const FoundIn& found : *each->foundin) {
            if (found.file != file)
                continue;
            // Packages have no path or date; the noted source holds their subfolders.
            if (type == PACKAGE) {
                dependencylist_addpackage(x, each->name, (symbol*)found.source);
                continue;
            }
            // Pages don't count as the same, because the files they show can change while the page
            // keeps its date.
            const bool same = each->date && each->date == date_of(each->name, each->path) &&
                              !is_webpage(each->name->name);
            // Asked before the entry is added. If A and B need each other, A brings B and B finds
            // A there, which ends the recursion.
            const bool there = find_in(x->entries, each->name, types.types, types.count);
            // A changed file is looked into again. For an unchanged one the next step repeats its
            // notes instead.
            dependencylist_adddependency(x, each->name, found.path ? found.path : each->path, types,
                                         flags, (symbol*)found.source, !same);
            if (same && !there)
                reuse(x, each->name);
        }
    }
}

void dependencylist_investigatepatcher(dependencylist* x, const dependency* entry) {
    const auto type = (uint32_t)entry->type;
    symbol* const source = entry->name;
    // During the first fill there are no former entries, so each patcher is read.
    const dependency* const before = find_in(x->previous, source, &type, 1);
    if (before && before->date && before->date == entry->date)
        return reuse(x, source);
    // Set before the walk, so that all that is added from this file can be noted under its name.
    const Now now(x->file, source);
    if (const ReadPatcher read(source->name, (t_pathid)entry->path); read.get())
        dependencylist_appendpatcher(x, read.get(), source, 0);
}

void dependencylist_investigatepage(dependencylist* x, const dependency* entry) {
    char page[PATH_NAME_SIZE];
    // Only folders on disk have negative paths. Pages that weren't found or lie in a collective
    // are left alone.
    if (entry->path >= 0 ||
        path_toabsolutesystempath((t_pathid)entry->path, entry->name->name, page))
        return;
    symbol* const source = entry->name;
    const std::string around = disk_foldername(page);
    // Nothing is noted for what a page shows: it is looked into again at each refresh, so reuse
    // needn't know.
    const Now now(x->file, (symbol*)nullptr);
    for (const std::string& each : files_ofpage(page))
        if (const t_pathid folder = pathid_fromdiskpath(disk_foldername(disk_join(around, each))))
            dependencylist_adddependency(x, gensym(system_name(disk_lastname(each)).c_str()),
                                         folder, {}, DEPENDENCY_FLAG_FROMONLYPAGE, source, false);
}

// Sends folders, pages and patchers to their own functions. Other files need nothing that can be
// seen from here.
void dependencylist_investigatedependency(dependencylist* x, dependency* entry) {
    const auto type = (uint32_t)entry->type;
    if (type == FOLDER)
        return dependencylist_investigatefolder(x, entry);
    if (is_webpage(entry->name->name))
        return dependencylist_investigatepage(x, entry);
    symbol* kind = nullptr;
    // The type alone doesn't tell a patcher from other text, so the kind has to say so, too.
    if ((type == filetype("JSON") || type == filetype("TEXT") || type == filetype("zubb")) &&
        entry->path && !filekind_getname(entry->name->name, (short)entry->path, &kind) &&
        kind == "patcher"_sym)
        dependencylist_investigatepatcher(x, entry);
}

// --- Files in folders of the list come with them

t_pathid folder_of(const dependency* entry) {
    t_pathid folder = 0;
    // An entry without a path may hold a whole path name instead of a name. The others are looked
    // up as a name in their parent folder.
    if (!entry->path && !nameinpath(entry->name->name, &folder))
        return folder;
    return path_getpath((t_pathid)entry->path, entry->name->name, &folder) ? 0 : folder;
}

void dependencylist_consolidate(dependencylist* x) {
    constexpr long reported = DEPENDENCY_FLAG_FOLDER | DEPENDENCY_FLAG_USAGEFLAG4;
    // Goes over all pairs after the walk, because a folder may come later in the list than files
    // that lie in it. Only reported files and folders are taken out.
    for (const linklistelem* f = x->entries->head; f; f = f->next) {
        const auto* const folder = (const dependency*)f->thing;
        const t_pathid outer = (uint32_t)folder->type == FOLDER ? folder_of(folder) : 0;
        for (const linklistelem* e = outer ? x->entries->head : nullptr; e; e = e->next) {
            auto* const entry = (dependency*)e->thing;
            if (entry == folder || !(entry->flags & reported) ||
                entry->flags & DEPENDENCY_FLAG_CONSOLIDATED)
                continue;
            // For a file this is the folder it lies in, for a folder the folder itself.
            const auto inner =
                (uint32_t)entry->type == FOLDER ? folder_of(entry) : (t_pathid)entry->path;
            if (inner && path_inpath(inner, outer))
                entry->flags |= DEPENDENCY_FLAG_CONSOLIDATED;
        }
    }
    // Entries are removed afterwards, so the loops above don't lose their place. Going from the
    // end keeps the remaining indexes valid.
    for (long i = linklist_getsize(x->entries); i-- > 0;)
        if (((dependency*)linklist_getindex(x->entries, i))->flags & DEPENDENCY_FLAG_CONSOLIDATED)
            linklist_deleteindex(x->entries, i);
}

// --- What objects report

long usage_flags(long flags) {
    // Reports count their bits differently: 5 has bits 0 and 2 and becomes 0x4 and 0x40, together
    // 0x44. Other bits are dropped.
    return (flags & 1 ? DEPENDENCY_FLAG_USAGEFLAG1 : 0) |
           (flags & 4 ? DEPENDENCY_FLAG_USAGEFLAG4 : 0);
}

// Reached through messages from add_reports, which has set x->source to the name of the reporting
// object.
void dependencylist_addfile(dependencylist* x, long flags, symbol* name, long path) {
    dependencylist_adddependency(
        x, name, path,
        Types(TYPELIST_PATCHERS | TYPELIST_EXTERNALS | TYPELIST_DEVICES | TYPELIST_CODE),
        usage_flags(flags), x->source, true);
}

void dependencylist_addfiletype(dependencylist* x, long flags, symbol* name, long path,
                                symbol* typesymbol) {
    uint32_t type = 0;
    // A type symbol that isn't known leaves 0, and the list of types stays empty.
    fileformat_symtofiletype(typesymbol, &type);
    dependencylist_adddependency(x, name, path, type ? Types{type} : Types{}, usage_flags(flags),
                                 x->source, true);
}

// Path 0 makes dependencylist_adddependency search for the name.
void dependencylist_addfilename(dependencylist* x, long flags, symbol* name) {
    dependencylist_addfile(x, flags, name, 0);
}

void dependencylist_addfolder(dependencylist* x, long path, long option) {
    char name[PATH_NAME_SIZE];
    t_pathid parent = 0;
    // The path is that of the folder itself, so it is split into its name and its parent, as
    // entries hold them. What lies in it isn't listed.
    if (!path_getname((t_pathid)path, name, &parent))
        dependencylist_adddependency(
            x, gensym(name), parent, {FOLDER},
            DEPENDENCY_FLAG_FOLDER | (option ? DEPENDENCY_FLAG_FOLDEROPTION : 0), x->source, false);
}

void dependencylist_addpackage(dependencylist* x, symbol* name, symbol* subfolders) {
    // A package has one entry, however often it is reported. Its sources hold the subfolders, not
    // files that need it.
    dependency* entry = find_in(x->entries, name, &PACKAGE, 1);
    if (!entry && (entry = dependency_new(name, PACKAGE))) {
        entry->flags = DEPENDENCY_FLAG_PACKAGE;
        dependency_addsource(entry, subfolders);
        linklist_append(x->entries, entry);
    }
    if (entry && x->file)
        entry->foundin->push_back({x->file, subfolders, 0});
}

// Lets copyfolder and makefolder be accepted in reports without any effect on the list.
void do_nothing() {
}

long dependencylist_buildtofile() {
    return KERR_GENERIC;
}

// The entries go with the list, but the patcher isn't the list's to free.
void dependencylist_free(dependencylist* x) {
    object_free(x->entries);
    delete x->missing;
}

} // namespace

void* dependencylist_new(void* patcher) {
    main_thread_only();
    auto* const x = (dependencylist*)object_alloc(s_listclass);
    if (!x)
        return nullptr;
    x->patcher = (_jpatcher*)patcher;
    x->source = ps_;
    x->entries = linklist_new();
    // Has to exist before the refresh, which clears it and fills it again.
    x->missing = new std::set<std::string>;
    dependencylist_refresh(x);
    return x;
}

void dependencylist_refresh(void* list) {
    main_thread_only();
    auto* const x = (dependencylist*)list;
    // Objects run during a refresh and could ask for another. That one finds previous set and
    // returns, as does one without a patcher.
    _linklist* const next = x && x->patcher && !x->previous ? linklist_new() : nullptr;
    if (!next)
        return;
    // The former entries stay alive during the walk, because reuse reads its notes from them.
    x->previous = std::exchange(x->entries, next);
    x->missing->clear();
    // Its names mean what they mean to the patcher, whatever else is open.
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, x->patcher);
    dependencylist_appendpatcher(x, x->patcher, ps_, 0);
    eventcontext_end();
    // Freed after the walk. Emptying the field also allows the next refresh.
    if (_linklist* const previous = std::exchange(x->previous, nullptr))
        object_free(previous);
    // Needs the complete list, as a folder takes in files from before and after it.
    dependencylist_consolidate(x);
}

long dependencylist_getsize(void* list) {
    return list ? linklist_getsize(((dependencylist*)list)->entries) : 0;
}

void* dependencylist_getindex(void* list, long index) {
    return list ? linklist_getindex(((dependencylist*)list)->entries, index) : nullptr;
}

void* dependencylist_getnamed(void* list, symbol* name, const uint32_t* types, long count) {
    return list ? find_in(((dependencylist*)list)->entries, name, types, count) : nullptr;
}

void dependencylist_funall(void* list, method fn, void* argument) {
    if (list)
        linklist_funall(((dependencylist*)list)->entries, fn, argument);
}

long dependencylist_isexcludedfromcollective(void* entry, long flags) {
    const auto* const x = (const dependency*)entry;
    if ((uint32_t)x->type != EXTERNAL)
        return 0;
    const auto is = [x](symbol* property) {
        return classfilename_getproperty_forfile(x->name, (t_pathid)x->path, property) == "yes"_sym;
    };
    // Flag 1 matters only for plug-ins of the program. One that asks to be left out is excluded
    // with any flags.
    return (flags & 1 && is("vx9factoryexternal"_sym)) || is("vx9excludefromcollectives"_sym);
}

_jpatcher* dependencylist_getpatcher(void* list) {
    return list ? ((dependencylist*)list)->patcher : nullptr;
}

long dependencylist_getfilteredsize(void* list, long flags) {
    long size = 0;
    for (const linklistelem* e = list ? ((dependencylist*)list)->entries->head : nullptr; e;
         e = e->next) {
        const auto* const entry = (const dependency*)e->thing;
        // A folder that was found isn't counted itself; one that wasn't still is, like other
        // missing files.
        size += !dependencylist_isexcludedfromcollective(e->thing, flags) &&
                !((uint32_t)entry->type == FOLDER && entry->path);
    }
    return size;
}

// The files that a collective would hold under one name: it knows no capital letters.
class NamesInCollective {
public:
    struct File {
        symbol* name;
        t_pathid folder;
    };

    // The one that goes in instead, which holds something else, or null.
    const File* taken(const File& file) {
        // insert keeps the file that came first. "Tune.txt" and later "tune.txt" from another
        // folder share a key, and the second call returns "Tune.txt" unless both hold the same.
        const auto [place, isfirst] = files.insert({lower_name(file.name->name), file});
        const File& first = place->second;
        // The cheap tests come first, so contents are compared only for two different files that
        // exist. The pointer stays valid, since a map doesn't move its elements.
        return isfirst || (first.name == file.name && first.folder == file.folder) ||
                       !exists_exactly(file.folder, file.name->name) ||
                       same_content(first.folder, first.name->name, file.folder, file.name->name)
                   ? nullptr
                   : &first;
    }

private:
    std::map<const symbol*, File> files;
};

std::vector<std::string> dependencylist_problems(void* list, long flags) {
    std::vector<std::string> problems;
    const auto* const x = (const dependencylist*)list;
    // Longer lines are cut off by snprintf.
    char text[1024];
    NamesInCollective names;
    // The patcher itself takes its name before all others, so a file of the same name is the one
    // that is reported.
    if (given(x->patcher->filename) && x->patcher->path < 0)
        names.taken({x->patcher->filename, (t_pathid)x->patcher->path});
    for (const linklistelem* e = x->entries->head; e; e = e->next) {
        const auto* const entry = (const dependency*)e->thing;
        const char* const name = entry->name->name;
        const auto type = (uint32_t)entry->type;
        if (dependencylist_isexcludedfromcollective(e->thing, flags) || type == PACKAGE)
            continue;
        // Folders are resolved anew; for files a path of 0 says enough.
        if (type == FOLDER ? !folder_of(entry) : !entry->path) {
            snprintf(text, sizeof text, format_tr("\"%s\" can't be found"), name);
            problems.emplace_back(text);
            continue;
        }
        const NamesInCollective::File file{entry->name, (t_pathid)entry->path};
        // Files that only a folder needs lie in that folder, so their names don't meet those of
        // the others.
        const bool isapart = entry->path < 0 && !(entry->flags & DEPENDENCY_FLAG_FROMONLYFOLDER);
        const NamesInCollective::File* first = isapart ? names.taken(file) : nullptr;
        // Other files of this very name aren't entries of their own, so they are compared here.
        // The entry is then the one that goes in.
        if (!first &&
            std::any_of(entry->otherpaths->begin(), entry->otherpaths->end(), [&](long other) {
                return !same_content((t_pathid)entry->path, name, (t_pathid)other, name);
            }))
            first = &file;
        if (first) {
            snprintf(text, sizeof text,
                     format_tr("several files are called \"%s\": that of %s goes in"),
                     first->name->name, place_name(first->folder).c_str());
            problems.emplace_back(text);
        }
    }
    for (const std::string& each : *x->missing) {
        snprintf(text, sizeof text, format_tr("there is no object \"%s\""), each.c_str());
        problems.emplace_back(text);
    }
    return problems;
}

void dependencylist_initclass() {
    zubclass* const c =
        class_new("dependencylist", (method)dependencylist_new, (method)dependencylist_free,
                  sizeof(dependencylist), nullptr, ATYPE_CANT, 0);
    constexpr int8_t number = ATYPE_LONG, name = ATYPE_SYM;
    // From addfile on these are what objects report through #CX. addpathname shares the function
    // of addfilename, so a whole path is searched for like a name.
    const messagerow messages[] = {
        {"refresh", (method)dependencylist_refresh},
        {"getsize", (method)dependencylist_getsize},
        {"getfilteredsize", (method)dependencylist_getfilteredsize},
        {"getindex", (method)dependencylist_getindex},
        {"getnamed", (method)dependencylist_getnamed},
        {"funall", (method)dependencylist_funall},
        {"buildcollective", (method)dependencylist_buildcollective},
        {"buildtofile", (method)dependencylist_buildtofile},
        {"addfile", (method)dependencylist_addfile, {number, name, number}},
        {"addfiletype", (method)dependencylist_addfiletype, {number, name, number, name}},
        {"addfilename", (method)dependencylist_addfilename, {number, name}},
        {"addpathname", (method)dependencylist_addfilename, {number, name}},
        {"copyfolder", (method)do_nothing, {name, number}},
        {"makefolder", (method)do_nothing, {name}},
        {"addpackage", (method)dependencylist_addpackage, {name, name}},
        {"addfolder", (method)dependencylist_addfolder, {number, number}},
    };
    class_addmessages(c, messages);
    class_register("nobox"_sym, c);
    // dependencylist_new allocates from this class.
    s_listclass = c;
}

void dependency_initclass() {
    zubclass* const c = class_new("dependency", (method)dependency_new, (method)dependency_free,
                                  sizeof(dependency), nullptr, ATYPE_CANT, 0);
    class_addrow(c, {.name = "name", .type = "symbol", .offset = offsetof(dependency, name)});
    class_addrow(c, {.name = "type", .type = "long", .offset = offsetof(dependency, type)});
    // Sources have no fixed place in the struct that could be read by offset, so a function gives
    // them, and they can't be set from outside.
    class_addrow(c, {.name = "sources",
                     .type = "symbol",
                     .flags = ATTR_FLAG_NOSET,
                     .get = dependency_attrgetsources});
    class_addrow(c, {.name = "flags", .type = "long", .offset = offsetof(dependency, flags)});
    class_addrow(c, {.name = "path", .type = "long", .offset = offsetof(dependency, path)});
    class_addrow(c, {.name = "otherpaths",
                     .type = "long",
                     .flags = ATTR_FLAG_NOSET,
                     .get = dependency_attrgetotherpaths});
    class_register("nobox"_sym, c);
    s_entryclass = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
