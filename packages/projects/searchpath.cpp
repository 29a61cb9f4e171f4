// The folders that a project searches, and how its patchers find their files.
#include "files/searchpath/searchpath.h"

#include "files/paths/diskname.h"
#include "files/paths/pathobject.h"
#include "files/paths/relativepath.h"
#include "files/searchpath/pathcache.h"
#include "files/types/filetype.h"
#include "files/watching/foldernotice.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "packages/collective.h"
#include "packages/projects/messages.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <unordered_set>
#include <utility>

// Yields an empty string both for folder 0 and when path_topathname reports an error, so callers
// test for empty to learn that there is no such folder.
std::string full_pathname(t_pathid folder) {
    char pathname[PATH_NAME_SIZE];
    return folder && !path_topathname(folder, "", pathname) ? pathname : "";
}

// --- Entries

static void free_entry(searchpathentry* entry) {
    // The properties belong to the entry, as doadd stores a clone, so they go with it. The path
    // name and label are symbols and aren't freed here.
    object_free(entry->properties);
    sysmem_freeptr(entry);
}

// Collects the pointers into a vector of its own, so a caller may unlink and free entries while it
// loops, as removeself and project_searchpaths_free do. Without a list the result is empty.
std::vector<searchpathentry*> project_searchpath_entries(_project* x) {
    std::vector<searchpathentry*> all;
    for (const linklistelem* e = x->searchpaths ? x->searchpaths->head : nullptr; e; e = e->next)
        if (e->thing)
            all.push_back((searchpathentry*)e->thing);
    return all;
}

// Unlinks first and frees afterwards, so that the list doesn't hold a freed entry. The pointer is
// dead once this returns.
void project_searchpath_remove(_project* x, searchpathentry* entry) {
    linklist_chuckobject(x->searchpaths, entry);
    free_entry(entry);
}

// Returns KERR_NONE when the path name leads to a folder on disk, whose id is then negative. The
// first attempt needs the whole path name to be used up: a rest left in name would mean that its
// last part is no folder.
long project_searchpath_validate(void*, const char* pathname, short* path, uint32_t* type) {
    char name[PATH_NAME_SIZE] = "";
    *path = 0;
    *type = filetype("fold");
    if (!pathname || !*pathname)
        return KERR_GENERIC;
    if (!path_frompathname(pathname, path, name) && *path < 0 && !*name)
        return KERR_NONE;
    *path = 0;
    // A bare name without separators gets a second chance: nameinpath looks it up, and here too an
    // id of 0 or more counts as a failure.
    return path_namehasseparators(pathname, nullptr) || nameinpath(pathname, path) || *path >= 0
               ? KERR_GENERIC
               : KERR_NONE;
}

// Path 0 matches nothing, so several entries without a folder can stand side by side, while a
// folder with an id is found again and not entered twice.
static searchpathentry* project_searchpath_findbyvol(_project* x, t_pathid path) {
    for (searchpathentry* each : project_searchpath_entries(x))
        if (path && each->path == path)
            return each;
    return nullptr;
}

static bool is_placeholder(const char* pathname) {
    return !pathname || !*pathname || !strcmp(pathname, "none") || !strcmp(pathname, "<none>");
}

// Adds an entry, or moves and overwrites the one that already has this folder. Index counts from
// 0, and a negative one or one past the end appends. The caller keeps its properties, since the
// entry gets a clone.
long project_searchpath_doadd(_project* x, const char* pathname, long recursive, long index,
                              long enabled, long includeincollective, symbol* label,
                              _dictionary* properties) {
    if (!x->searchpaths)
        return KERR_GENERIC;
    const bool placeholder = is_placeholder(pathname);
    t_pathid path = 0;
    uint32_t type = 0;
    // A folder that can't be found is an error, unless there are saved properties: then the entry
    // stays with path 0, and resolve_again can look for its folder at a later rebuild.
    if (!placeholder && project_searchpath_validate(x, pathname, &path, &type) && !properties)
        return KERR_GENERIC;
    searchpathentry* entry = project_searchpath_findbyvol(x, path);
    if (entry) {
        // The entry is taken out so that it can be inserted at its new place. Its old properties
        // must go now, because the assignment below overwrites the pointer to them.
        linklist_chuckobject(x->searchpaths, entry);
        object_free(entry->properties);
    } else if (!(entry = (searchpathentry*)sysmem_newptr(sizeof(searchpathentry)))) {
        return KERR_OUT_OF_MEMORY;
    }
    // The project's own folder is special whatever the arguments say: it is recursive and enabled,
    // isn't marked for the collective, and goes to the front.
    const bool self = path && path == project_getprojectfolder(x);
    *entry = {
        .project = x,
        .pathname = placeholder ? "<none>"_sym : gensym(pathname),
        .path = path,
        .recursive = recursive || self,
        .enabled = enabled || self,
        .self = self,
        .includeincollective = includeincollective && !self,
        .label = label ? label : ps_,
        .properties = !path && properties ? dictionary_clone(properties) : nullptr,
    };
    // Counted after a known entry was unlinked, so index refers to the list without it. With three
    // entries of which one is moved, count is 2, and index 2 appends.
    const long count = linklist_getsize(x->searchpaths);
    if (self)
        index = 0;
    if (index < 0 || index >= count)
        linklist_append(x->searchpaths, entry);
    else
        linklist_insertindex(x->searchpaths, entry, index);
    return KERR_NONE;
}

// Safe to remove while looping, since the loop runs over a copy of the list.
void project_searchpath_removeself(_project* x) {
    for (searchpathentry* each : project_searchpath_entries(x))
        if (each->self)
            project_searchpath_remove(x, each);
}

// Puts the entry of the project's own folder at the front anew, say after the project got another
// folder. A project without a path keeps what it has.
void project_searchpath_addself(_project* x) {
    if (!project_has_path(x))
        return;
    const std::string pathname = full_pathname(x->path);
    // The old entry may stand for another folder, which doadd wouldn't recognize as the same, so
    // it is removed first. If the folder has no path name now, no new one follows.
    project_searchpath_removeself(x);
    if (!pathname.empty())
        project_searchpath_doadd(x, pathname.c_str(), 1, 0, 1, 0, nullptr, nullptr);
}

// Frees the entries one by one before the list itself. The null pointer left behind is what the
// other functions here test for, so they treat the project as one without search folders.
void project_searchpaths_free(_project* x) {
    for (searchpathentry* each : project_searchpath_entries(x))
        project_searchpath_remove(x, each);
    object_free(x->searchpaths);
    x->searchpaths = nullptr;
}

// The folder that a saved entry names now, as a path name; empty when there is none.
static std::string saved_folder(_project* x, _dictionary* d) {
    // A frozen device takes no folders from saved entries.
    if (project_is_frozendevice(x, nullptr))
        return "";
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    // The relative path comes first, so a folder that moved together with the project is found at
    // its new place and not where it once was. It needs a project folder to start from.
    const std::string relative = conformed_at(d, "projectrelativepath"_sym);
    if (!relative.empty() && x->path && x->path != PROJECT_INPATCHER &&
        !path_fromrelativepath(x->path, relative.c_str(), name, &folder, 0) && !*name)
        return full_pathname(folder);
    // "bootpath" is read only when there is no "path" key at all. A "path" that leads nowhere
    // doesn't fall back to it.
    const std::string absolute =
        conformed_at(d, dictionary_hasentry(d, "path"_sym) ? "path"_sym : "bootpath"_sym);
    if (!absolute.empty() && !path_frompathname(absolute.c_str(), &folder, name) && !*name)
        return full_pathname(folder);
    return "";
}

// What was saved of an entry. Its path name is empty while there is no such folder.
static void project_searchpath_getproperties(_project* x, _dictionary* d, searchpathentry* entry) {
    // Flags that weren't saved count as off.
    const auto flag = [&](symbol* key) {
        long value = 0;
        dictionary_getdeflong(d, key, &value, 0);
        return value != 0;
    };
    entry->pathname = gensym(saved_folder(x, d).c_str());
    entry->recursive = flag("recursive"_sym);
    entry->enabled = flag("enabled"_sym);
    entry->includeincollective = flag("includeincollective"_sym);
    dictionary_getdefsym(d, "label"_sym, &entry->label, ps_);
    // Borrowed, not cloned: this entry is a temporary one of the caller and must not be passed to
    // free_entry.
    entry->properties = d;
}

void project_deserialize_searchpath_impl(_project* x, _dictionary* d) {
    searchpathentry saved{};
    project_searchpath_getproperties(x, d, &saved);
    project_searchpath_doadd(x, saved.pathname->name, saved.recursive, -1, saved.enabled,
                             saved.includeincollective, saved.label, d);
}

// --- The index of their files

// Inner folders first.
static void project_searchpath_zubdb_remove(_project* x) {
    // The list has just the folders that a rebuild of this project added, and it is empty
    // afterwards, ready for the next rebuild.
    std::vector<t_pathid>& listed = x->parts->listedfolders;
    for (; !listed.empty(); listed.pop_back())
        g_upcalls.zubdb_removefolder(listed.back());
}

constexpr long settling = 1000; // ms without a change, as for other folders

// The notices are stopped before the clock is freed, because their callback gets that clock as its
// argument. The other way round a late notice would start a freed clock.
static void forget_emptyfolders(_project* x) {
    for (const auto& [path, notice] : std::exchange(x->parts->emptyfolders, {}))
        foldernotice_stop(notice);
    if (x->parts->emptychanged)
        freeobject(std::exchange(x->parts->emptychanged, nullptr));
}

// Watches a folder without files by its disk path, as it isn't in the index. All such folders of a
// project share one clock, made for the first of them, so many changes lead to one rebuild.
static void watch_emptyfolder(_project* x, const std::string& path) {
    struct clock*& changed = x->parts->emptychanged;
    if (!changed) {
        changed = clock_new(x, (method)project_emptyfolder_changed);
        if (!changed)
            return;
        clock_set_mainthread(changed, 1);
    }
    // Entries may overlap, so the same folder can come by twice. It gets one notice.
    const auto [known, fresh] = x->parts->emptyfolders.try_emplace(path, nullptr);
    if (!fresh)
        return;
    int code = 0;
    // A change doesn't rebuild at once but sets the clock to 1000 ms again, so copying many files
    // into the folder causes one rebuild after the last of them.
    known->second = foldernotice_start(
        path, "", +[](void* clock) { clock_delay((struct clock*)clock, settling); }, changed,
        &code);
    // A file that arrived between the walk and the start of the notice would go unreported, so the
    // folder is looked at once more.
    if (listedfolder(path).holdsfiles()) // before anybody listened
        clock_delay(changed, settling);
}

// The watches are dropped even if there is no index. The pointer is cleared along with the index,
// so calling this again does nothing more.
void project_pathcache_free(_project* x) {
    forget_emptyfolders(x);
    if (!x->pathcache)
        return;
    project_searchpath_zubdb_remove(x);
    object_free(std::exchange(x->pathcache, nullptr));
}

// Its folder may have come back.
static void resolve_again(_project* x, searchpathentry* entry) {
    // Concerns just the entries that were kept without a folder. The others either have one or
    // were placeholders from the start and have nothing saved to look up.
    if (entry->path || !entry->properties)
        return;
    t_pathid path = 0;
    uint32_t type = 0;
    // While the folder is still missing this is empty, validation fails, and the properties stay
    // for the next rebuild.
    const std::string pathname = saved_folder(x, entry->properties);
    if (project_searchpath_validate(x, pathname.c_str(), &path, &type))
        return;
    // With its folder found the entry is an ordinary one, and the saved properties have served
    // their purpose.
    object_free(std::exchange(entry->properties, nullptr));
    entry->pathname = gensym(pathname.c_str());
    entry->path = path;
}

// `walked` are the folders whose inner ones are there, too.
static void project_pathcache_do_rebuild(_project* x, searchpathentry* entry,
                                         std::unordered_set<t_pathid>& walked) {
    // The result of the callback decides whether the walk goes on into the folder's inner ones, so
    // an entry that isn't recursive stops after its own folder.
    project_each_folder(entry->path, [&](const listedfolder& folder) {
        if (!folder.holdsfiles()) {
            watch_emptyfolder(x, folder.path);
            return entry->hassubfolders();
        }
        const t_pathid id = folder.id();
        // With "samples" walked recursively, a later entry for "samples/kicks" ends here, because
        // its files and those of its inner folders are indexed already.
        if (!id || walked.contains(id))
            return false;
        // A folder that an earlier entry without inner folders put in isn't added twice, but the
        // walk still goes on below it if this entry is recursive.
        if (!pathcache_fast_containsfolder(x->pathcache, id)) {
            if (pathcache_fast_addfolder(x->pathcache, id))
                return false;
            if (!x->nodatabase) {
                g_upcalls.zubdb_addfolder(id);
                // Kept in the order of the walk, which project_searchpath_zubdb_remove undoes from
                // the back.
                x->parts->listedfolders.push_back(id);
            }
        }
        if (entry->hassubfolders())
            walked.insert(id);
        return entry->hassubfolders();
    });
}

// Tells whether a change brought a folder that the index or the watches don't know. It matters
// only below an enabled recursive entry; elsewhere inner folders aren't searched, and rereading
// the folder itself is enough.
static bool has_newfolder(_project* x, t_pathid folder) {
    bool found = false, inside = false;
    for (const searchpathentry* entry : project_searchpath_entries(x))
        inside |= entry->enabled && entry->hassubfolders() && entry->path &&
                  (entry->path == folder || path_inpath(folder, entry->path));
    if (inside)
        project_each_folder(folder, [&](const listedfolder& each) {
            // The id is 0 for a folder without files, which is looked for among the watched ones
            // instead, by its path.
            const t_pathid id = each.holdsfiles() ? each.id() : (t_pathid)0;
            found |= id ? !pathcache_fast_containsfolder(x->pathcache, id)
                        : !each.holdsfiles() && !x->parts->emptyfolders.contains(each.path);
            // Goes down from the changed folder and through folders without files, but not below
            // an inner folder with files: that one is either new, and so already found, or indexed
            // itself.
            return !id || id == folder;
        });
    return found;
}

// Called by the index when a folder in it changed. A new inner folder calls for a full rebuild;
// otherwise rereading the one folder is enough, and the database follows if that succeeded.
static void searchedfolder_changed(_project* x, long folder) {
    if (x->freeing || x->busy || !listedfolder(diskfolder((t_pathid)folder)).there)
        return; // one that is gone, as on a drive, may come back
    if (has_newfolder(x, (t_pathid)folder)) {
        project_pathcache_rebuild(x);
    } else if (!pathcache_rereadfolder(x->pathcache, (t_pathid)folder) && !x->nodatabase) {
        const InProject context(x);
        g_upcalls.zubdb_addfolder((t_pathid)folder);
    }
    // Runs last, so that missing files are looked up in the updated index.
    project_check_missing(x);
}

// What the shared clock calls once the empty folders have settled. The rebuild drops all watches
// and sets new ones for the folders that are still empty.
void project_emptyfolder_changed(_project* x) {
    if (x->freeing || x->busy)
        return;
    project_pathcache_rebuild(x);
    project_check_missing(x);
}

// Starts from nothing: the old index, its database folders and the watches go first, then all
// entries are walked in their order. If no index can be made, x->pathcache stays null, which
// project_resolvefile allows for.
void project_pathcache_rebuild(_project* x) {
    project_pathcache_free(x);
    x->pathcache = pathcache_fast_new(101);
    if (!x->pathcache)
        return;
    pathcache_fast_setfolderchangedcallback(x->pathcache, (method)searchedfolder_changed, x);
    const InProject context(x);
    // Ids of disk folders are negative, so own is 0 for a project that doesn't lie on disk, and
    // then no entry is left out on its account.
    const t_pathid own = x->path < 0 ? x->path : (t_pathid)0;
    std::unordered_set<t_pathid> walked;
    for (searchpathentry* entry : project_searchpath_entries(x)) {
        resolve_again(x, entry);
        // Entries inside the project's own folder are skipped, as the recursive entry of that
        // folder covers them. Disabled ones and those without a folder are skipped as well.
        if (entry->enabled && entry->path &&
            (entry->self || !own || !path_inpath(entry->path, own)))
            project_pathcache_do_rebuild(x, entry, walked);
    }
}

// --- Finding

long project_resolvefile(_project* x, char* name, short* path, long collectives) {
    // Looks in the collective of a frozen device, then in the index, then in the folder of the
    // device's patcher. The lookups work on this copy, so the caller's name changes only when a
    // file is found.
    char found[PATH_NAME_SIZE];
    uint32_t type = 0;
    void* collective = nullptr;
    const auto take = [&] {
        strncpy_zero(name, found, PATH_NAME_SIZE);
        return (long)KERR_NONE;
    };
    *path = 0;
    strncpy_zero(found, name, sizeof found);
    if (collectives && project_is_frozendevice(x, &collective)) {
        // Volumes of collectives have positive ids, unlike folders on disk.
        const t_pathid volume = xpcoll_getvol((xpcoll*)collective);
        if (volume > 0 && !path_findfile(found, volume, path, &type, nullptr, 0, 0, 1) && *path)
            return take();
        *path = 0;
    }
    if (x->pathcache && !pathcache_fast_locatefile(x->pathcache, found, path, &type, nullptr, 0) &&
        *path)
        return take();
    *path = 0;
    if (!project_is_device(x))
        return KERR_GENERIC;
    const auto folder = (t_pathid)object_attr_getlong(x->devicepatcher, "vol"_sym);
    // The lookups before may have altered the copy, so this one starts again from the name that
    // was asked for.
    strncpy_zero(found, name, sizeof found);
    return folder < 0 && !path_resolvefile(found, folder, path) && *path ? take()
                                                                         : (long)KERR_GENERIC;
}

// For callers that need just the folder: the name as it was found is dropped with the copy.
long project_doresolvefile(_project* x, const char* name, short* path, long collectives) {
    char found[PATH_NAME_SIZE];
    strncpy_zero(found, name, sizeof found);
    return project_resolvefile(x, found, path, collectives);
}

// Calls try_name with the name and each suffix that files of these types may have.
template <class Try>
static bool with_suffixes(const char* name, const uint32_t* types, short count, Try try_name) {
    // The order of the types, and of the suffixes within a type, decides which file wins, since
    // the first one that try_name accepts ends the search.
    for (short i = 0; i < count; ++i) {
        symbol* suffixes[64];
        // Goes in as the room in the array and comes out as the number of suffixes.
        long n = std::size(suffixes);
        fileformat_typetosuffix(types[i], suffixes, &n);
        for (long k = 0; k < n; ++k)
            if (fileformat_subok(suffixes[k]->name) &&
                try_name((std::string(name) + suffixes[k]->name).c_str()))
                return true;
    }
    return false;
}

// With a suffix of one of the types, or ".xml" of any.
static bool is_complete(const char* name, const uint32_t* types, short count) {
    char suffix[64];
    fileformat_typesuffix(name, suffix, types, count);
    // An ending that is no known suffix counts as part of the name, and callers then go on to
    // append suffixes.
    return *suffix && fileformat_suffixtotype(suffix);
}

// Finds the project's item of that name and where its file is. A name is "unique" when no item has
// it, so failing that test is the success here, and it also sets *item.
long project_docontainsfile(_project* x, char* name, short* path, const uint32_t* types,
                            short count, dataspec** item, long collectives) {
    *path = 0;
    // Fails only if neither the bare name nor, for an incomplete one, the name with a suffix
    // belongs to an item. Past this point *item is set.
    if (project_itemname_is_unique(x, name, item) &&
        (!types || count <= 0 || is_complete(name, types, count) ||
         !with_suffixes(name, types, count, [&](const char* full) {
             return !project_itemname_is_unique(x, full, item);
         })))
        return KERR_GENERIC;
    dataspec* const found = *item;
    if (found->folder) {
        *path = found->folder->path;
        // One that was just written beside it is no item yet.
        if (!project_item_istwin(found, name) || !exists_exactly(*path, name))
            strncpy_zero(name, found->name->name, PATH_NAME_SIZE);
        return KERR_NONE;
    }
    // Name is rewritten here even if the lookup below fails. find() then goes on searching with
    // the item's name.
    strncpy_zero(name, found->name->name, PATH_NAME_SIZE);
    if (!found->local) {
        uint32_t type = 0;
        return locatefile_extended_flags_internal(name, path, &type, nullptr, 0,
                                                  LOCATE_NO_DEFAULT |
                                                      (collectives ? 0 : LOCATE_NO_COLLECTIVES));
    }
    // An item without a folder of its own is searched for as any file; one with a folder must be
    // right there, and no other place is tried.
    if (!found->path)
        return project_resolvefile(x, name, path, collectives);
    if (!path_exists(found->path, name))
        return KERR_GENERIC;
    *path = found->path;
    return KERR_NONE;
}

// Name changes only on success, while *path may have been reset by failed attempts.
static long resolve_of_types(_project* x, char* name, short* path, const uint32_t* types,
                             short count, long collectives) {
    if (!types || count <= 0)
        return KERR_GENERIC;
    const auto try_name = [&](const char* candidate) {
        char found[PATH_NAME_SIZE];
        strncpy_zero(found, candidate, sizeof found);
        if (project_resolvefile(x, found, path, collectives))
            return false;
        strncpy_zero(name, found, PATH_NAME_SIZE);
        return true;
    };
    if (!is_complete(name, types, count))
        return with_suffixes(name, types, count, try_name) ? KERR_NONE : KERR_GENERIC;
    // "lead.pat" becomes "lead" and ".pat". Since that suffix has a newer form, "lead.zubpat" is
    // tried first and "lead.pat" after it.
    const std::string base(name, strrchr(name, '.') ? strrchr(name, '.') : name + strlen(name));
    const std::string suffix = name + base.size();
    for (const auto& [older, newer] : {std::pair(".pat", ".zubpat"), {".help", ".zubhelp"}})
        if (suffix == older)
            return try_name((base + newer).c_str()) || try_name((base + older).c_str())
                       ? KERR_NONE
                       : KERR_GENERIC;
    return try_name(name) ? KERR_NONE : KERR_GENERIC;
}

long project_resolvefile_extended(_project* x, char* name, short* path, const uint32_t* types,
                                  short count) {
    return resolve_of_types(x, name, path, types, count, 1);
}

long project_path_contains_project(short folder) {
    return path_inprojectfolder_test(folder);
}

// The default folder is the last resort, and it is refused when it lies among the projects, or
// when it or its parent is in a project. Otherwise a project could pick up files of another one.
long project_locatefile_defaultsearchpath(char* name, short* path, uint32_t* type,
                                          const uint32_t* types, short count) {
    const t_pathid folder = path_getdefault();
    if (!folder)
        return KERR_GENERIC;
    for (const long devices : {0, 1})
        if (const t_pathid projects = project_getdefaultpotentialvol(devices);
            projects && path_inpath(folder, projects))
            return KERR_GENERIC;
    char own[PATH_NAME_SIZE];
    t_pathid parent = 0;
    if (project_path_contains_project(folder) || path_getname(folder, own, &parent) ||
        project_path_contains_project(parent))
        return KERR_GENERIC;
    return path_locatefile_defaultsearchpath(name, path, type, types, count);
}

static void take_type(const char* name, t_pathid path, uint32_t* type, const uint32_t* types,
                      short count) {
    *type = 0;
    // Something kept in the patcher has no folder on disk to test, so its type stays 0.
    if (path != PROJECT_INPATCHER)
        fileformat_filetype_foldertest(name, path, type, types, count, 1, 0);
}

// One that its patcher has just written, which the index of the project's files doesn't know yet,
// or what a patcher that lies elsewhere has beside it.
static bool find_beside_patcher(const _project* x, char* name, short* path, uint32_t* type,
                                const uint32_t* types, short count) {
    // The patcher comes from the current event. If it belongs to another project, or there is
    // none, nothing beside it is considered.
    void* patcher = nullptr;
    return event_getproject(&patcher) == x && patcher &&
           !path_locatefile_besidepatcher(name, path, type, types, count);
}

// The folders that a path name goes through, the last one first.
static std::vector<std::string> folders_in(std::string pathname) {
    // For "takes/2/kick.wav" the result is "2", "takes". At the last folder rfind gives npos, and
    // npos + 1 wraps to 0, so the whole rest is taken. Keys ignore differences such as upper and
    // lower case.
    std::vector<std::string> all;
    for (size_t slash; (slash = pathname.rfind('/')) != pathname.npos;) {
        pathname.resize(slash);
        all.push_back(name_key(pathname.substr(pathname.rfind('/') + 1)));
    }
    return all;
}

// Of several files of that name the one whose folders are those that were asked for:
// "takes/2/kick.wav" isn't the one in "takes/1".
static void prefer_itsfolder(_project* x, const std::string& asked, const char* name, short* path) {
    const std::vector<t_pathid> all = pathcache_foldersof(x->pathcache, name);
    // With one candidate there is no choice, and a file that isn't on disk has no folders to
    // compare.
    if (all.size() < 2 || *path >= 0)
        return;
    const std::vector<std::string> wanted = folders_in(asked);
    // Counts how many folders agree from the innermost outwards. Asked for "takes/2/kick.wav", a
    // file in "takes/1" scores 0, as "1" differs from "2" at once, and one in "takes/2" scores 2.
    const auto agreeing = [&](t_pathid folder) {
        const std::vector<std::string> there = folders_in(full_pathname(folder) + "/" + name);
        return std::mismatch(wanted.begin(), wanted.end(), there.begin(), there.end()).first -
               wanted.begin();
    };
    auto most = agreeing(*path);
    for (const t_pathid each : all)
        if (const auto own = agreeing(each); own > most && path_exists(each, name)) {
            most = own;
            *path = each;
        }
}

// Whether it is the file of that name, with the folders that were asked for: "takes/2.txt" isn't
// the one in another folder.
static bool has_folders(const std::string& asked, const char* name, t_pathid path) {
    // A name without folders asks for none and so fits any place.
    const std::vector<std::string> wanted = folders_in(asked),
                                   there = folders_in(full_pathname(path) + "/" + name);
    return wanted.size() <= there.size() && std::equal(wanted.begin(), wanted.end(), there.begin());
}

// Runs through the places in order and stops at the first hit. *local works both ways: 0 on entry
// asks for a file outside the project, and on success it tells where the file was found.
static bool find(_project* x, char* name, short* path, uint32_t* type, const uint32_t* types,
                 short count, long* local, long flags) {
    const bool outside = local && !*local, collectives = !(flags & LOCATE_NO_COLLECTIVES);
    const auto globally = [&] {
        // The default folder is left out here because it has a step of its own at the end, with
        // checks of its own.
        return !locatefile_extended_flags_internal(name, path, type, types, count,
                                                   flags | LOCATE_NO_DEFAULT);
    };
    const auto tell = [&](long where) {
        if (local)
            *local = where;
        return true;
    };
    const bool infolder = path_namehasseparators(name, nullptr);
    // A name with folders may be a full path name, which settles it before the project's items are
    // asked.
    if ((infolder || outside) && globally())
        return true;
    char asked[PATH_NAME_SIZE];
    // Name is cut down to its last part below, but the folders are needed again to choose among
    // several hits and to look beside the patcher.
    strncpy_zero(asked, name, sizeof asked);
    dataspec* item = nullptr;
    const auto take = [&](long where) {
        if (infolder && where)
            prefer_itsfolder(x, asked, name, path);
        // Another patcher may need a file of that name from elsewhere.
        const bool another = infolder ? !has_folders(asked, name, *path)
                                      : item && !item->isexplicit && project_has_path(x) &&
                                            !path_inpath(*path, x->path);
        t_pathid beside = 0;
        // A hit with the wrong folders, or an item found outside the project's folder that wasn't
        // added explicitly, gives way to a file beside the patcher. The result goes to a separate
        // variable, so the first hit survives if there is none.
        if (another && !outside && find_beside_patcher(x, asked, &beside, type, types, count)) {
            strncpy_zero(name, asked, PATH_NAME_SIZE);
            *path = beside;
            return tell(1);
        }
        take_type(name, *path, type, types, count);
        return tell(where);
    };
    // Items and the index are looked up by file name alone, so the folders come off.
    if (infolder) {
        char last[PATH_NAME_SIZE];
        path_lastname(name, last);
        strncpy_zero(name, last, PATH_NAME_SIZE);
    }

    // If the caller said which kind it wants, an item of the other kind is passed over and the
    // search goes on.
    if (!project_docontainsfile(x, name, path, types, count, &item, collectives) && *path &&
        (!local || !collectives || item->local == !outside))
        return take(item->local);
    if (types && count > 0 ? !resolve_of_types(x, name, path, types, count, collectives)
                           : !project_resolvefile(x, name, path, collectives))
        return take(1);
    // The name with its folders comes before the bare one, as it says more exactly which file is
    // meant.
    if (infolder && find_beside_patcher(x, asked, path, type, types, count)) {
        strncpy_zero(name, asked, PATH_NAME_SIZE);
        return tell(1);
    }
    if (find_beside_patcher(x, name, path, type, types, count))
        return tell(1);
    if (!outside && globally())
        return tell(0);
    // Without collectives, a result counts only if it is a folder on disk, hence the negative id.
    if (!project_locatefile_defaultsearchpath(name, path, type, types, count) &&
        (collectives || *path < 0))
        return tell(1);
    return false;
}

// Others may use those outside.
static bool is_inproject(_project* x, const std::string& asked, const char* name, t_pathid path) {
    return path < 0 && path_inpath(path, project_getprojectfolder(x)) &&
           has_folders(asked, name, path);
}

// "a.txt" and "A.txt" are two files: one that isn't there yet will lie beside the other.
static void keep_letters(const std::string& asked, char* name) {
    char last[PATH_NAME_SIZE], found[PATH_NAME_SIZE];
    path_lastname(asked.c_str(), last);
    strncpy_zero(found, name, sizeof found);
    // Both names must be in the same form before strcmp, or an accent composed differently would
    // pass for a difference in letters.
    locatefile_conformname(found); // on disk it may be composed otherwise
    if (strcmp(last, found) && name_key(last) == name_key(found))
        strncpy_zero(name, last, PATH_NAME_SIZE);
}

// Wraps find() with the project's copies of files from elsewhere. With LOCATE_PROJECTFOLDER a file
// outside the project's folder counts as not found, unless it has a copy.
long project_locatefile_flags(_project* x, char* name, short* path, uint32_t* type,
                              const uint32_t* types, short count, long* local, long flags) {
    if (!name || !*name)
        return KERR_GENERIC;
    // find() may shorten or respell name even when it fails, so the original is kept for the later
    // lookups and for restoring it.
    const std::string before = name;
    const bool intofolder = flags & LOCATE_PROJECTFOLDER,
               infolder = path_namehasseparators(name, nullptr);
    const auto take = [&](bool copied) {
        if (!copied)
            return false;
        take_type(name, *path, type, types, count);
        if (local)
            *local = 1;
        return true;
    };
    const auto take_copy = [&](const std::string& original) {
        return infolder && take(project_find_copy(x, original, name, path));
    };
    if (take_copy(before))
        return KERR_NONE;
    const bool found = find(x, name, path, type, types, count, local, flags);
    // Even a file that was found yields to a named copy if it lies in other folders than those
    // asked for.
    if (infolder && (!found || !has_folders(before, name, *path)) &&
        take(project_find_namedcopy(x, before, name, path)))
        return KERR_NONE;
    // The order matters: take_copy may replace name and path by those of the copy, and
    // is_inproject judges the original only when there is no copy.
    if (found && (take_copy(full_pathname(*path) + "/" + name) || !intofolder ||
                  is_inproject(x, before, name, *path))) {
        if (intofolder)
            keep_letters(before, name);
        return KERR_NONE;
    }
    strncpy_zero(name, before.c_str(), PATH_NAME_SIZE);
    if (local)
        *local = 0;
    return KERR_GENERIC;
}

long project_object_locatefile(void* x, char* name, short* path, uint32_t* type,
                               const uint32_t* types, short count, long flags) {
    return project_locatefile_flags((_project*)x, name, path, type, types, count, nullptr, flags);
}

// Looks through the folder and its inner ones on disk, without the index, and returns the folder
// of the first hit.
long project_path_resolvefile_recursive(const char* name, short folder, short* path) {
    if (!name || !path || !folder)
        return KERR_GENERIC;
    *path = 0;
    project_each_folder(folder, [&](const listedfolder& each) {
        // A fresh copy for each folder, so a spelling adapted to one folder doesn't carry over to
        // the next.
        std::string written = disk_name(name);
        // Returning false keeps the walk out of inner folders but need not end it, so this check
        // protects the first hit from later ones.
        if (*path)
            return false;
        if (!disk_findname(each.path, written))
            return true;
        const std::string real =
            disk_realpath(disk_join(each.path, written)); // of a link, its file
        if (!real.empty())
            *path = pathid_fromdiskpath(disk_foldername(real));
        return !*path;
    });
    return *path ? KERR_NONE : KERR_GENERIC;
}

// --- The editor of search folders, which counts them from 1

static searchpathentry* entry_of_slot(_project* x, long slot) {
    // Slot 1 is the list's element 0. Slots of 0 or less have no entry.
    return x->searchpaths && slot > 0
               ? (searchpathentry*)linklist_getindex(x->searchpaths, slot - 1)
               : nullptr;
}

// The check for missing files comes after the rebuild because it depends on the new index.
static void searchpath_edited(_project* x) {
    project_changed(x);
    project_pathcache_rebuild(x);
    project_check_missing(x);
}

void project_pathslot_getname(_project* x, long slot, symbol** name) {
    if (!x->searchpaths)
        return;
    const searchpathentry* const entry = entry_of_slot(x, slot);
    if (slot == 1)
        *name = "project default"_sym;
    else if (entry && *entry->label->name)
        *name = entry->label;
    else
        *name = gensym(("project_searchpath_" + std::to_string(slot - 1)).c_str());
}

void project_pathslot_setname(_project* x, long slot, symbol* name) {
    // A label has no influence on the search, so the index isn't rebuilt.
    if (searchpathentry* const entry = entry_of_slot(x, slot)) {
        entry->label = name ? name : ps_;
        project_changed(x);
    }
}

void project_pathslot_getpath(_project* x, long slot, symbol** path) {
    const searchpathentry* const entry = entry_of_slot(x, slot);
    *path = entry ? entry->pathname : ps_;
}

void project_pathslot_setpath(_project* x, long slot, symbol* name) {
    const char* const pathname = name ? name->name : nullptr;
    searchpathentry* const old = entry_of_slot(x, slot);
    t_pathid path = 0;
    uint32_t type = 0;
    if (!is_placeholder(pathname) && project_searchpath_validate(x, pathname, &path, &type))
        return; // the old folder stays
    // The project's own folder can't be exchanged, and choosing the same folder again changes
    // nothing.
    if (old && (old->self || (path && old->path == path)))
        return;
    searchpathentry before{};
    before.enabled = true;
    before.label = ps_;
    // Copied before the entry is freed, to carry its flags and label over. The copy's properties
    // pointer is dead after the removal and must not be used.
    if (old)
        before = *old;
    if (old)
        project_searchpath_remove(x, old);
    // Slot - 1 is the old position, as the old entry is out of the list. For slot 4 of 4 the index
    // is 3 with three entries left, so the new one is appended.
    project_searchpath_doadd(x, pathname, before.recursive, slot - 1, before.enabled,
                             before.includeincollective, before.label, nullptr);
    searchpath_edited(x);
}

enum { SLOT_RECURSIVE = 1, SLOT_INCLUDE = 256 };

void project_pathslot_getflags(_project* x, long slot, long* flags) {
    const searchpathentry* const entry = entry_of_slot(x, slot);
    *flags = !entry ? 0
                    : (entry->hassubfolders() ? SLOT_RECURSIVE : 0) |
                          (entry->includeincollective && slot != 1 ? SLOT_INCLUDE : 0);
}

void project_pathslot_setflags(_project* x, long slot, long flags) {
    searchpathentry* const entry = entry_of_slot(x, slot);
    if (!entry)
        return;
    // The own folder keeps its inner folders whatever the flags say, and slot 1 isn't marked for
    // the collective, the same rules that doadd applies.
    entry->recursive = flags & SLOT_RECURSIVE || entry->self;
    entry->includeincollective = flags & SLOT_INCLUDE && slot != 1;
    searchpath_edited(x);
}

long project_pathslot_isfirst(_project*, long slot) {
    return slot == 1;
}

long project_pathslot_getprefsize(_project* x) {
    return x->searchpaths ? linklist_getsize(x->searchpaths) : 0;
}

void project_pathslot_addslot(_project* x, long slot, symbol* path, long flags, symbol* label) {
    if (!x->searchpaths)
        return;
    project_searchpath_doadd(x, path ? path->name : nullptr, flags & SLOT_RECURSIVE, slot - 1, 1,
                             slot != 1 && flags & SLOT_INCLUDE, label, nullptr);
    searchpath_edited(x);
}

void project_pathslot_removeslot(_project* x, long slot) {
    searchpathentry* const entry = entry_of_slot(x, slot);
    if (!entry || entry->self)
        return;
    project_searchpath_remove(x, entry);
    searchpath_edited(x);
}

// All folders that are searched, each once, in the order of the entries.
template <class Wanted>
static void project_searchpath_gather(_project* x, std::vector<t_pathid>& folders, Wanted wanted) {
    // One flag for each possible 16-bit id. Ids of disk folders are negative, and the cast maps
    // them into range: -1 becomes 65535. Folders that the caller already gathered are marked
    // first.
    std::vector<bool> known(0x10000);
    for (const t_pathid each : folders)
        known[(uint16_t)each] = true;
    for (const searchpathentry* entry : project_searchpath_entries(x))
        if (entry->path && wanted(entry))
            project_each_folder(entry->path, [&](const listedfolder& folder) {
                const t_pathid id = folder.id();
                if (id && !known[(uint16_t)id]) {
                    known[(uint16_t)id] = true;
                    folders.push_back(id);
                }
                // Goes down even from a known folder, since an earlier entry may have listed it
                // without its inner ones.
                return entry->hassubfolders();
            });
}

// One path name per line, with those of disabled entries, too, and a terminating zero that the
// extra byte is for. Null means no entries or no memory.
sysmem_handle project_pathslot_listpaths(_project* x) {
    if (!project_pathslot_getprefsize(x))
        return nullptr;
    std::vector<t_pathid> folders;
    project_searchpath_gather(x, folders, [](const searchpathentry*) { return true; });
    std::string text;
    for (const t_pathid folder : folders)
        text += full_pathname(folder) + "\n";
    const sysmem_handle handle = sysmem_newhandle((long)text.size() + 1);
    if (handle)
        memcpy(*handle, text.c_str(), text.size() + 1);
    return handle;
}

// Gives the folders of the project's own files first, then those of the enabled entries, each id
// once. The array is newly allocated for the caller; *ids is null and the count 0 if there are no
// folders or no memory.
long project_getsearchpath(_project* x, long* count, t_pathid** ids) {
    if (!count || !ids)
        return 0;
    *count = 0;
    *ids = nullptr;
    std::vector<t_pathid> folders;
    std::vector<bool> known(0x10000);
    for (long i = 0; catref* category = project_getcategoryreference(x, i); ++i)
        for (symbol* name : keys_of(project_category_to_dict(x, category))) {
            dataspec* const item = item_at(project_category_to_dict(x, category), name);
            char found[PATH_NAME_SIZE];
            t_pathid path = 0;
            long local = item ? item->local : 0;
            // Items that are missing or kept in the patcher have no folder to offer.
            if (item && !item->missing && item->path != PROJECT_INPATCHER &&
                !project_locate_dataspec(x, item, found, &path, &local) && path &&
                !known[(uint16_t)path]) {
                known[(uint16_t)path] = true;
                folders.push_back(path);
            }
        }
    project_searchpath_gather(x, folders,
                              [](const searchpathentry* entry) { return entry->enabled; });
    *ids = folders.empty() ? nullptr
                           : (t_pathid*)sysmem_newptr((long)(folders.size() * sizeof(t_pathid)));
    // The count is set only along with a filled array, so a failed allocation reports 0 folders.
    if (*ids) {
        std::copy(folders.begin(), folders.end(), *ids);
        *count = (long)folders.size();
    }
    return *count;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
