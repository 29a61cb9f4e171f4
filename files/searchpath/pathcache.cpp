/*
 * Keeps an index in memory of the files in a list of folders, so that a name is found through hash
 * tables and the disk is asked only about the candidates. Adding a folder reads its directory and
 * links an entry for each file into two chains, sorted by the folder's place, so that the earlier
 * folder comes first. A lookup drops entries whose file is gone and notes their folder for a later
 * reread. Watchers report changes through a callback, and whoever set it decides what to reread.
 * The functions at the end share one cache, which path_buildcache has to make first.
 */
#include "files/searchpath/pathcache.h"

#include "files/paths/diskname.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "files/searchpath/singlefiles.h"
#include "files/types/filesuffixes.h"
#include "files/types/filetags.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/filewatcher.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/systime.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <new>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

char g_zub_enablepathcache = 1;

// A file. It stands in two chains, of the files with its name and of those with its base name (the
// name without suffix), both in the order of the search path.
struct file_entry {
    uint32_t type;
    uint32_t firsttype; // before anybody looked into it
    t_pathid id;
    bool link;
    // The type holds as long as the file's status was last changed at this time; 0: ask.
    timespec checked;
    // The files of one folder share its number and so stand side by side in a chain. The loops
    // that look for another spelling of a name stop at the first different id and rely on this.
    uint64_t order;       // of the folder in the search path
    folder_entry* folder; // null for a file that was added by itself
    file_entry *nextinfolder, *nextname, *nextbase;
    // The texts lie in the same block as the entry and go with it. Name and key end in a 0, so
    // their data can be passed as C strings; base is a view into key and may stop before that 0.
    std::string_view name, key, base; // as it stands on disk; for comparing; without suffix
};

// Hears of changes in its folder.
struct folder_entry {
    object ob;
    t_pathid id;
    uint64_t order;
    pathcache_fast* cache;
    filewatcher* watcher;
    file_entry *first, *last;
    // It holds the same names as long as it was last changed at this time; 0: look.
    timespec listed;
    // Compared along with the time, so that another directory put in the same place isn't taken
    // for this one.
    ino_t inode;
};

namespace {
struct chain {
    file_entry *first, *last;
};
using chains = std::unordered_map<std::string_view, chain>; // the key is the first file's
using nextfile = file_entry* file_entry::*;
using keyfield = std::string_view file_entry::*;

struct cachetables {
    std::unordered_map<t_pathid, folder_entry*> folders;
    chains names, bases;
    // Nothing is taken out again, so a name is warned about once in the life of a cache.
    std::unordered_set<std::string> reported; // names of which there are several
    std::unordered_set<t_pathid> missed;      // folders that lacked a file when somebody looked
    // The last number given to a folder or a single file. It only grows, so whatever gets the next
    // number stands last.
    uint64_t order = 0;
    long files = 0;
};
} // namespace

struct pathcache_fast {
    object ob;
    // The object's memory is allocated by size alone, without C++ constructors, so the tables are
    // made with new and deleted when the cache is freed.
    cachetables* tables;
    method changed;
    void* data;
};

static zubclass *s_cache_class, *s_folder_class;
static pathcache_fast* s_pathcache_fast; // of the search path

// ---- Chains

static void chain_insert(chains& table, keyfield key, nextfile next, file_entry* file) {
    file->*next = nullptr;
    const auto [place, fresh] = table.try_emplace(file->*key, chain{file, file});
    if (fresh)
        return;
    chain& files = place->second;
    // The usual case while folders are added one after the other, as their numbers grow. The
    // middle of a chain is needed when an earlier folder is read again.
    if (files.last->order <= file->order) {
        files.last = files.last->*next = file;
        return;
    }
    if (file->order < files.first->order) {
        file->*next = files.first;
        files.first = file;
        return;
    }
    file_entry* before = files.first;
    // Needs no test for the end: the last file's order is known to be greater, so the loop stops
    // before it at the latest.
    while ((before->*next)->order <= file->order)
        before = before->*next;
    file->*next = before->*next;
    before->*next = file;
}

// The file has to be in the chain, since neither the lookup nor the walk tests for a miss. It must
// still be alive, too, because its key is used to find the chain.
static void chain_remove(chains& table, keyfield key, nextfile next, file_entry* file) {
    const auto place = table.find(file->*key);
    chain& files = place->second;
    file_entry* before = nullptr;
    if (files.first != file)
        for (before = files.first; before->*next != file;)
            before = before->*next;
    (before ? before->*next : files.first) = file->*next;
    if (files.last == file)
        files.last = before;
    // The key may be the text of the file that goes.
    auto node = table.extract(place);
    // A chain that has become empty isn't put back. So a chain that find_chain returns has at
    // least one file, and callers use its first without a test.
    if (node.mapped().first) {
        node.key() = node.mapped().first->*key;
        table.insert(std::move(node));
    }
}

static const chain* find_chain(const chains& table, std::string_view key) {
    const auto found = table.find(key);
    return found == table.end() ? nullptr : &found->second;
}

// ---- Files

static void free_entry(file_entry* file) {
    file->~file_entry();
    free(file);
}

// Leaves the folder's own list and the memory alone; the caller sees to both. It has to come
// before free_entry, as the tables may hold keys that point into the entry.
static void forget_file(cachetables& tables, file_entry* file) {
    chain_remove(tables.names, &file_entry::key, &file_entry::nextname, file);
    chain_remove(tables.bases, &file_entry::base, &file_entry::nextbase, file);
    --tables.files;
}

// Also takes the file out of its folder.
static void remove_file(cachetables& tables, file_entry* file) {
    forget_file(tables, file);
    if (folder_entry* folder = file->folder) {
        file_entry* before = nullptr;
        for (file_entry* each = folder->first; each != file; each = each->nextinfolder)
            before = each;
        (before ? before->nextinfolder : folder->first) = file->nextinfolder;
        if (folder->last == file)
            folder->last = before;
        folder->listed = {}; // the file may come back with its folder, which is as it was then
        // With its time cleared above, the folder fails holds_samenames, so pathcache_rereadmissed
        // reads its directory in full instead of only resetting the types.
        tables.missed.insert(folder->id);
    }
    free_entry(file);
}

// Returns null when there is no memory; read_folder then goes on without that file. Nothing here
// looks for an entry with the same name and folder, so a caller that must not add a file twice has
// to check first.
static file_entry* add_file(pathcache_fast* cache, folder_entry* folder, std::string_view name,
                            t_pathid id, uint32_t type, bool link) {
    cachetables& tables = *cache->tables;
    const std::string key = name_key(name);
    // The texts stand behind the entry.
    auto* memory = (char*)malloc(sizeof(file_entry) + name.size() + 1 + key.size() + 1);
    if (!memory)
        return nullptr;
    char* nametext = memory + sizeof(file_entry);
    char* keytext = nametext + name.size() + 1;
    memcpy(nametext, name.data(), name.size());
    memcpy(keytext, key.c_str(), key.size() + 1);
    nametext[name.size()] = 0;
    auto* file = new (memory) file_entry{};
    file->name = {nametext, name.size()};
    file->key = {keytext, key.size()};
    const size_t dot = suffix_start(file->key);
    const char* suffix = keytext + dot;
    const uint32_t registered = *suffix ? fileformat_suffixtotype(suffix) : 0;
    // If .wav is registered and passes fileformat_subok, the key kick.wav gets the base kick and
    // can be found without its suffix. Otherwise the whole key is the base, so a dot in a plain
    // name cuts nothing off.
    file->base = registered && fileformat_subok(suffix) ? file->key.substr(0, dot) : file->key;
    file->firsttype = type ? type : suffix_isambiguous(suffix) ? 0 : registered; // 0: asked later
    file->type = file->firsttype;
    file->id = id;
    file->link = link;
    file->folder = folder;
    // A single file gets a number of its own and so stands behind everything that was added before
    // it.
    file->order = folder ? folder->order : ++tables.order;
    if (folder) {
        (folder->last ? folder->last->nextinfolder : folder->first) = file;
        folder->last = file;
    }
    chain_insert(tables.names, &file_entry::key, &file_entry::nextname, file);
    chain_insert(tables.bases, &file_entry::base, &file_entry::nextbase, file);
    ++tables.files;
    return file;
}

// Empty when the id has no record. The stat in refresh then fails, and path_extendedfileinfo alone
// decides whether the file is there.
static std::string disk_path(const file_entry* file) {
    const pathobject* folder = path_indexlookup(file->id);
    return folder ? disk_join(place_lastpath(folder->ref.folder), disk_name(file->name)) : "";
}

// Looks at the disk and brings the type up to date. False when the file is gone.
static bool refresh(file_entry* file, const uint32_t* types, short count) {
    struct stat status;
    const bool there = !stat(disk_path(file).c_str(), &status);
    // The short way out: a status time that was kept and still matches means that the type holds,
    // and the file needn't be examined again.
    if (there && file->checked.tv_sec && status.st_ctim.tv_sec == file->checked.tv_sec &&
        status.st_ctim.tv_nsec == file->checked.tv_nsec)
        return true;
    fileinfo info;
    if (path_extendedfileinfo(file->name.data(), file->id, &info, types, count, 1))
        return false;
    file->type = info.type;
    // What has a known suffix has the same type whoever asks. A change in the same moment would
    // carry the same time.
    const char* suffix = file->key.data() + suffix_start(file->key);
    // The status must be well over a second old. Changed at second 100, it isn't kept at 101,
    // since 101 > 101 is false, but it is at 102. Until then each call examines the file anew.
    const bool sure = there && fileformat_suffixtotype(suffix) == info.type &&
                      time(nullptr) > status.st_ctim.tv_sec + 1;
    file->checked = sure ? status.st_ctim : timespec{};
    return true;
}

// ---- Classes

void pathcache_folderchanged(pathcache_fast* cache, t_pathid id) {
    if (cache->changed)
        cache->changed(cache->data, (long)id);
}

static void* folder_filechanged(folder_entry* folder, const char*, long id) {
    pathcache_folderchanged(folder->cache, (t_pathid)id); // which may free the folder
    return nullptr;
}

// Each file is unlinked from the list before it is freed, so the list never starts with a dead
// entry. Unlike remove_file, this doesn't note the folder as missed, because the folder is about
// to be read again or freed.
static void forget_files(folder_entry* folder) {
    while (file_entry* file = folder->first) {
        folder->first = file->nextinfolder;
        forget_file(*folder->cache->tables, file);
        free_entry(file);
    }
    folder->last = nullptr;
}

// Runs through object_free. It still uses the cache's tables to unlink the files, so they must
// outlive every folder.
static void folder_free(folder_entry* folder) {
    forget_files(folder);
    object_free(folder->watcher);
}

// The folders go first and take their files along, which leaves only single files in the names.
// The tables are deleted last because both steps work on them.
static void pathcache_fast_free(pathcache_fast* cache) {
    while (!cache->tables->folders.empty())
        pathcache_fast_removefolder(cache, cache->tables->folders.begin()->first);
    while (!cache->tables->names.empty()) // files that were added by themselves
        remove_file(*cache->tables, cache->tables->names.begin()->second.first);
    delete cache->tables;
}

// The items are ids cast to pointers, not objects. They come in the order of the hash table, which
// says nothing about the search order. The cache doesn't keep the list, so it belongs to the
// caller.
static void* pathcache_fast_getpaths(pathcache_fast* cache) {
    _linklist* paths = linklist_new();
    if (!paths)
        return nullptr;
    linklist_flags(paths, KFLAG_DATA);
    for (const auto& [id, folder] : cache->tables->folders)
        linklist_append(paths, (void*)(intptr_t)id);
    return paths;
}

static void pathcache_fast_init() {
    s_cache_class =
        class_new("pathcache_fast", (method)pathcache_fast_new, (method)pathcache_fast_free,
                  sizeof(pathcache_fast), nullptr, ATYPE_LONG, 0);
    class_addmethod(s_cache_class, (method)pathcache_fast_getpaths, "getpaths", ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_cache_class);
    s_folder_class = class_new("folder_entry", nullptr, (method)folder_free, sizeof(folder_entry),
                               nullptr, ATYPE_CANT, 0);
    // The folder is the owner that is handed to filewatcher_new, so it needs this method to hear
    // of changes.
    class_addmethod(s_folder_class, (method)folder_filechanged, "filechanged", ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_folder_class);
}

// The classes are registered when the first cache is made. The size only reserves room for names,
// 101 if it isn't positive, and sets no limit.
pathcache_fast* pathcache_fast_new(long size) {
    if (!s_cache_class)
        pathcache_fast_init();
    auto* cache = (pathcache_fast*)object_alloc(s_cache_class);
    if (!cache)
        return nullptr;
    cache->tables = new cachetables;
    cache->tables->names.reserve(size > 0 ? size : 101);
    return cache;
}

void pathcache_fast_setfolderchangedcallback(pathcache_fast* cache, method changed, void* data) {
    cache->changed = changed;
    cache->data = data;
}

// ---- Folders

static bool read_folder(pathcache_fast* cache, folder_entry* folder) {
    const pathobject* record = path_indexlookup(folder->id);
    const std::string path = record ? pathobject_diskpath(record) : "";
    DIR* directory = path.empty() ? nullptr : opendir(path.c_str());
    if (!directory)
        return false;
    struct stat status;
    // A change in the same moment would carry the same time.
    const bool settled =
        !fstat(dirfd(directory), &status) && time(nullptr) > status.st_mtim.tv_sec + 1;
    // The status is taken before the names are read. A change during the reading therefore leaves
    // a later time on the disk than the one kept here, and holds_samenames notices it.
    folder->listed = settled ? status.st_mtim : timespec{};
    folder->inode = settled ? status.st_ino : 0;
    std::vector<std::pair<std::string, bool>> names; // and whether it is a link
    while (const dirent* found = readdir(directory)) {
        const char* name = found->d_name;
        if (path_folder_filtered_by_name(name))
            continue;
        // Folders are left out, except those with a package suffix, which are listed like files.
        if (!entry_isfolder(dirfd(directory), found, true) || package_suffix(name))
            names.emplace_back(strpbrk(name, ":\\") ? system_name(name) : name,
                               found->d_type == DT_LNK);
    }
    closedir(directory);
    // readdir promises no order. Files of one folder have equal numbers and stay in the chains as
    // they were inserted, so this sort decides which of two spellings comes first.
    std::sort(names.begin(), names.end(), [](const auto& a, const auto& b) {
        return entry_isbefore(a.first.c_str(), b.first.c_str());
    });
    for (const auto& [name, link] : names)
        add_file(cache, folder, name, folder->id, 0, link);
    return true;
}

long pathcache_fast_addfolder(pathcache_fast* cache, t_pathid id) {
    if (path_folder_filtered(id))
        return KERR_GENERIC;
    // A folder that is already there is dropped and added anew, which puts it last. Use
    // pathcache_rereadfolder to keep its place.
    pathcache_fast_removefolder(cache, id);
    auto* folder = (folder_entry*)object_alloc(s_folder_class);
    if (!folder)
        return KERR_GENERIC;
    folder->id = id;
    folder->order = ++cache->tables->order;
    folder->cache = cache;
    // Watched first: a change while it is read is told later.
    folder->watcher = filewatcher_new(folder, id, nullptr);
    if (folder->watcher)
        filewatcher_start(folder->watcher);
    // The folder isn't in the table yet, so freeing it undoes everything, the watcher included.
    if (!read_folder(cache, folder)) {
        object_free(folder);
        return KERR_GENERIC;
    }
    cache->tables->folders[id] = folder;
    return KERR_NONE;
}

// A directory's modification time moves when a name in it is added, removed or renamed, but not
// when the contents of a file change. An unchanged time on the same inode thus means the same
// names. A cleared time always fails.
static bool holds_samenames(const folder_entry* folder) {
    const pathobject* record = path_indexlookup(folder->id);
    struct stat status;
    return folder->listed.tv_sec && record && !stat(pathobject_diskpath(record).c_str(), &status) &&
           status.st_ino == folder->inode && status.st_mtim.tv_sec == folder->listed.tv_sec &&
           status.st_mtim.tv_nsec == folder->listed.tv_nsec;
}

// Keeps the folder's number and its watcher, so its files return to their old place among the
// others. An unknown id is added as a new folder, and one that can't be read any more is removed.
long pathcache_rereadfolder(pathcache_fast* cache, t_pathid id) {
    const auto found = cache->tables->folders.find(id);
    if (found == cache->tables->folders.end())
        return pathcache_fast_addfolder(cache, id);
    if (holds_samenames(found->second)) { // a file was written
        for (file_entry* file = found->second->first; file; file = file->nextinfolder) {
            // What was learned from the file's contents may no longer hold, so the type goes back
            // to what was known when the entry was made, and the next lookup asks the disk.
            file->type = file->firsttype;
            file->checked = {};
        }
        return KERR_NONE;
    }
    forget_files(found->second);
    if (read_folder(cache, found->second))
        return KERR_NONE;
    pathcache_fast_removefolder(cache, id);
    return KERR_GENERIC;
}

void pathcache_rereadmissed(pathcache_fast* cache) {
    // The set is swapped for an empty one first, so the loop can put ids back without disturbing
    // its own walk. Ids of folders that have left the cache are dropped here.
    for (const t_pathid id : std::exchange(cache->tables->missed, {})) {
        const pathobject* const record =
            pathcache_fast_containsfolder(cache, id) ? path_indexlookup(id) : nullptr;
        if (record && pathobject_diskpath(record).empty())
            cache->tables->missed.insert(id); // still away
        else if (record)
            pathcache_rereadfolder(cache, id);
    }
}

// With folders numbered 1, 2 and 3, moving the first gives it 4, and its files then stand behind
// those of 2 and 3.
void pathcache_movelast(pathcache_fast* cache, t_pathid id) {
    cachetables& tables = *cache->tables;
    const auto found = tables.folders.find(id);
    if (found == tables.folders.end())
        return;
    found->second->order = ++tables.order;
    for (file_entry* file = found->second->first; file; file = file->nextinfolder) {
        // Each file goes out, gets its new number and goes back before the next one is touched.
        // Renumbering them all at once would leave the chains unsorted while chain_insert relies
        // on their order.
        chain_remove(tables.names, &file_entry::key, &file_entry::nextname, file);
        chain_remove(tables.bases, &file_entry::base, &file_entry::nextbase, file);
        file->order = found->second->order;
        chain_insert(tables.names, &file_entry::key, &file_entry::nextname, file);
        chain_insert(tables.bases, &file_entry::base, &file_entry::nextbase, file);
    }
}

// An unknown id is quietly ignored, which pathcache_fast_addfolder relies on. The table lets go of
// the folder before it is freed, so that it holds only live folders.
void pathcache_fast_removefolder(pathcache_fast* cache, t_pathid id) {
    const auto found = cache->tables->folders.find(id);
    if (found == cache->tables->folders.end())
        return;
    folder_entry* folder = found->second;
    cache->tables->folders.erase(found);
    object_free(folder);
}

long pathcache_fast_containsfolder(pathcache_fast* cache, t_pathid id) {
    return cache->tables->folders.count(id) != 0;
}

// ---- Single files

file_entry* pathcache_fast_addfileinfolder(pathcache_fast* cache, folder_entry* folder,
                                           const char* name, t_pathid id, uint32_t type, fileref*) {
    return path_folder_filtered_by_name(name) ? nullptr
                                              : add_file(cache, folder, name, id, type, false);
}

// The null folder marks the entry as a single file. With type 0 the suffix decides the type, or
// the first lookup if the suffix is ambiguous.
long pathcache_fast_addfile(pathcache_fast* cache, const char* name, t_pathid id, uint32_t type) {
    return pathcache_fast_addfileinfolder(cache, nullptr, name, id, type, nullptr) ? KERR_NONE
                                                                                   : KERR_GENERIC;
}

// Compares keys and doesn't look at the disk, so the file that it returns may be gone by now.
static file_entry* find_infolder(pathcache_fast* cache, const char* name, t_pathid id) {
    const chain* files = find_chain(cache->tables->names, name_key(name));
    file_entry* file = files ? files->first : nullptr;
    while (file && file->id != id)
        file = file->nextname;
    return file;
}

long pathcache_fast_removefileinfolder(pathcache_fast* cache, const char* name, t_pathid id) {
    if (!id)
        return pathcache_fast_removefile(cache, name);
    file_entry* file = find_infolder(cache, name, id);
    // If only other folders have the name, nothing is removed and the result is still KERR_NONE.
    // KERR_GENERIC says that no entry has that name at all.
    if (!file)
        return find_chain(cache->tables->names, name_key(name)) ? KERR_NONE : KERR_GENERIC;
    remove_file(*cache->tables, file);
    return KERR_NONE;
}

// Removes only the file that a lookup finds first; one with the same name in a later folder comes
// to light then. The name is copied because the lookup writes into its buffer.
long pathcache_fast_removefile(pathcache_fast* cache, const char* name) {
    char found[PATH_NAME_SIZE];
    copy_pathname(found, name);
    t_pathid id = 0;
    uint32_t type = 0;
    file_entry* file = nullptr;
    if (pathcache_fast_locate_entry(cache, found, &id, &type, nullptr, 0, &file))
        return KERR_GENERIC;
    remove_file(*cache->tables, file);
    return KERR_NONE;
}

// ---- Finding

static file_entry* find_byname(cachetables& tables, std::string_view name, const std::string& key,
                               const uint32_t* types, short count) {
    // Each round that fails removes one entry, so the loop ends, and the file of the next folder
    // moves up. The chain has to be looked up again because the removal may have taken it out of
    // the table.
    while (const chain* files = find_chain(tables.names, key)) {
        file_entry* file = files->first;
        // Of two in one folder that differ only in their letters, the one that was asked for.
        for (file_entry* each = file; each && each->id == file->id; each = each->nextname)
            if (each->name == name)
                file = each;
        if (refresh(file, types, count))
            return file;
        remove_file(tables, file);
    }
    return nullptr;
}

// The place of a type among the wanted ones; the number of them when it isn't there.
static long rank_of(uint32_t type, const uint32_t* types, short count) {
    return std::find(types, types + count, type) - types;
}

// Of two in one folder whose names differ only in their letters, the one that was asked for.
static file_entry* as_written(file_entry* file, std::string_view name, const uint32_t* types,
                              short count) {
    // The name may lack its suffix, so only its beginning is compared. The replacement must have
    // the same type, or the choice made by rank would be lost.
    if (!file->name.starts_with(name))
        for (file_entry* each = file->nextname; each && each->id == file->id; each = each->nextname)
            if (each->name.starts_with(name) && (each->type || refresh(each, types, count)) &&
                each->type == file->type)
                return each;
    return file;
}

// Of files with the same base name, the one whose type stands first among the wanted ones. A file
// without suffix wins over them.
static file_entry* find_bybase(cachetables& tables, std::string_view name, const std::string& key,
                               const uint32_t* types, short count) {
    for (;;) {
        const chain* files = find_chain(tables.bases, key);
        file_entry *best = nullptr, *next;
        long rank = count;
        for (file_entry* file = files ? files->first : nullptr; file; file = next) {
            // Fetched ahead, because remove_file may free the file that the loop stands on.
            next = file->nextbase;
            if (!file->type && !refresh(file, types, count)) {
                remove_file(tables, file);
                continue;
            }
            const long own = rank_of(file->type, types, count);
            // The whole key is what was asked for, so no suffix was cut off. Such a file ends the
            // search at once, whatever its rank.
            if (own < count && file->key == key) {
                best = file;
                break;
            }
            if (own < rank) {
                best = file;
                rank = own;
            }
        }
        if (!best)
            return nullptr;
        best = as_written(best, name, types, count);
        // The choice was made by the type in the cache. If the disk now gives another one, the
        // ranking no longer holds and the search starts over with the new type.
        const uint32_t type = best->type;
        if (!refresh(best, types, count))
            remove_file(tables, best);
        else if (best->type == type)
            return best;
        else if (!best->type) // nobody knows: don't ask again and again
            return nullptr;
    }
}

static std::string path_name(const file_entry* file) {
    char pathname[PATH_NAME_SIZE];
    return path_topathname(file->id, file->name.data(), pathname) ? std::string(file->name)
                                                                  : pathname;
}

// A second spelling in the same folder doesn't count as a duplicate. The name is marked only once
// another folder has it, so a duplicate that turns up later is still reported.
static void report_duplicates(cachetables& tables, const file_entry* file) {
    if (tables.reported.count(std::string(file->key)))
        return;
    const chain* files = find_chain(tables.names, file->key);
    std::vector<const file_entry*> others;
    for (const file_entry* each = files->first; each; each = each->nextname)
        if (each->id != file->id)
            others.push_back(each);
    if (others.empty())
        return;
    tables.reported.emplace(file->key);
    warn("you have multiple files in your search path with the name %s", file->name.data());
    warn("  using this file: %s", path_name(file).c_str());
    warn("here are the other files with this name:");
    for (const file_entry* each : others)
        warn("  %s", path_name(each).c_str());
}

long pathcache_fast_locatefile(pathcache_fast* cache, char* name, t_pathid* id, uint32_t* type,
                               const uint32_t* types, short count) {
    file_entry* file;
    return pathcache_fast_locate_entry(cache, name, id, type, types, count, &file);
}

// The name is both input and output: kick may come back as kick.wav, so the buffer needs room for
// a longer name than was asked for. On a miss, nothing is written.
long pathcache_fast_locate_entry(pathcache_fast* cache, char* name, t_pathid* id, uint32_t* type,
                                 const uint32_t* types, short count, file_entry** entry) {
    cachetables& tables = *cache->tables;
    const std::string key = name_key(name);
    file_entry* file;
    if (!types || count <= 0) {
        file = find_byname(tables, name, key, types, count);
    } else {
        const std::string_view suffix = std::string_view(key).substr(suffix_start(key));
        // With the type of .wav wanted, kick.wav is looked up as it stands and kick by its base
        // name. So is kick.2, unless .2 is a suffix of a wanted type: the dot alone doesn't make a
        // name complete.
        const bool complete =
            has_suffix_of(key, types, count) && fileformat_subok(std::string(suffix).c_str());
        file = complete ? find_byname(tables, name, key, types, count)
                        : find_bybase(tables, name, key, types, count);
    }
    if (!file)
        return KERR_GENERIC;
    if (cache == s_pathcache_fast)
        if (const chain* files = find_chain(tables.names, file->key); files->first != files->last)
            report_duplicates(tables, file);
    *entry = file;
    *id = file->id;
    *type = file->type;
    copy_pathname(name, file->name);
    // For a link, the id may be replaced by that of the target's folder, and the result is that of
    // the resolving. The entry and the type stay those of the link.
    return file->link ? path_resolvefile(name, file->id, id) : (long)KERR_NONE;
}

// Gives the ids in search order without asking the disk, and an empty list for a null cache. A
// folder that has the name in two spellings is in it twice.
std::vector<t_pathid> pathcache_foldersof(pathcache_fast* cache, const char* name) {
    std::vector<t_pathid> all;
    const chain* const files = cache ? find_chain(cache->tables->names, name_key(name)) : nullptr;
    for (const file_entry* each = files ? files->first : nullptr; each; each = each->nextname)
        all.push_back(each->id);
    return all;
}

// ---- For people

static std::string date_text(uint64_t seconds) {
    const time_t since1970 = (time_t)(seconds - SECONDS_TO_1970);
    tm date{};
    localtime_r(&since1970, &date);
    char text[64];
    strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &date);
    return text;
}

// Calls once for each name, with the first file of its chain; later ones of the same name are
// passed over. The function must not add or remove files, as that would upset the table during the
// walk.
void pathcache_eachfile(pathcache_fast* cache,
                        void (*function)(void* data, const char* name, t_pathid folder),
                        void* data) {
    if (!cache)
        return;
    for (const auto& [key, files] : cache->tables->names)
        function(data, files.first->name.data(), files.first->id);
}

void pathcache_fast_dump(pathcache_fast* cache) {
    const cachetables& tables = *cache->tables;
    post("pathcache_fast_dump: %d folders, %d files, and %d basenames\n",
         (int)tables.folders.size(), (int)tables.files, (int)tables.bases.size());
    for (const auto& [id, folder] : tables.folders) {
        std::string content, lines;
        uint64_t newest = 0;
        for (const file_entry* file = folder->first; file; file = file->nextinfolder) {
            uint64_t modified = 0, size = 0;
            path_getfiledatesandsize(file->name.data(), id, nullptr, &modified, nullptr, &size);
            newest = std::max(newest, modified);
            char text[1024], type[5];
            snprintf(text, sizeof text, "%s%lu%lu", file->name.data(), modified, size);
            // The ending 0 is part of what is digested, which keeps one file's text apart from the
            // next. Equal names, dates and sizes in the same order give the same signature.
            content.append(text, strlen(text) + 1);
            fileformat_typetostring(file->type, type);
            snprintf(text, sizeof text, "%10lu    '%.4s'    %s    ", size, type,
                     date_text(modified).c_str());
            // The name is added outside the buffer, so a long one isn't cut off in the listing.
            lines += text + std::string(file->name) + "\n";
        }
        unsigned char digest[EVP_MAX_MD_SIZE];
        unsigned length = 0;
        std::string signature;
        EVP_Digest(content.data(), content.size(), digest, &length, EVP_md5(), nullptr);
        for (unsigned i = 0; i < length; ++i) {
            char hex[3];
            snprintf(hex, sizeof hex, "%02x", digest[i]);
            signature += hex;
        }
        char pathname[PATH_NAME_SIZE] = "";
        path_topathname(id, nullptr, pathname);
        post("folder: %s    %s    %s\n", signature.c_str(), date_text(newest).c_str(), pathname);
        for (size_t at = 0, end; at < lines.size(); at = end + 1) {
            end = lines.find('\n', at);
            post("%s\n", lines.substr(at, end - at).c_str());
        }
        post("%s\n", std::string(76, '-').c_str());
    }
}

// ---- The search path's own

void path_buildcache() {
    if (!g_zub_enablepathcache)
        return;
    if (s_pathcache_fast) {
        error("error: s_pathcache_fast is already allocated!");
        object_free(s_pathcache_fast);
    }
    s_pathcache_fast = pathcache_fast_new(997);
    if (!s_pathcache_fast)
        return;
    // Set before the folders are added, because each one starts its watcher right away and a
    // change could otherwise find no callback.
    pathcache_fast_setfolderchangedcallback(s_pathcache_fast,
                                            (method)path_pathcache_notifyfolderchanged, nullptr);
    // The order of these calls becomes the search order. A folder that can't be read is left out
    // and doesn't stop the rest.
    for (const pathlink* link = s_pathlist_search; link; link = link->next)
        pathcache_fast_addfolder(s_pathcache_fast, link->id);
    // Whether a single file may be added depends on which folders are in the cache already, so
    // these come after the folders.
    singlefiles_read();
    path_awaitmissing();
}

pathcache_fast* path_getcache() {
    return s_pathcache_fast;
}

long path_insearchpath(t_pathid id) {
    return s_pathcache_fast && pathcache_fast_containsfolder(s_pathcache_fast, id);
}

void path_dumppathcache() {
    if (s_pathcache_fast)
        pathcache_fast_dump(s_pathcache_fast);
}

// The folders that are searched or managed anyway take no single files.
static bool path_canaddpath(t_pathid id) {
    return !path_insearchpath(id) && !path_inpath(id, path_userzubfolder()) &&
           !path_inpath(id, path_systemzubfolder()) && !path_inprojectfolder(id);
}

long path_addfile(const char* pathname) {
    return path_doaddfile(pathname, 1);
}

long path_doaddfile(const char* pathname, long user) {
    main_thread_only();
    t_pathid id = 0;
    char name[FILE_NAME_SIZE] = "";
    // A path that leads to no file is treated as a request to remove it, so that an entry for a
    // file that has gone doesn't linger.
    if (path_frompathname(pathname, &id, name) || !*name)
        return path_doremovefile(pathname, user);
    if (!path_canaddpath(id) || !s_pathcache_fast)
        return KERR_GENERIC;
    // A file that is already there counts as success and gets no second entry. It is still
    // recorded for the user below.
    if (!find_infolder(s_pathcache_fast, name, id))
        if (const long result = pathcache_fast_addfile(s_pathcache_fast, name, id, 0))
            return result;
    if (user)
        singlefiles_add(pathname);
    return KERR_NONE;
}

long path_removefile(const char* pathname) {
    return path_doremovefile(pathname, 1);
}

long path_doremovefile(const char* pathname, long user) {
    main_thread_only();
    // Done before anything can fail, so the user's record goes even when the cache has no such
    // file.
    if (user)
        singlefiles_remove(pathname);
    char conformed[PATH_NAME_SIZE], name[FILE_NAME_SIZE] = "";
    t_pathid id = 0;
    // Files in a folder of the search path can't be taken out singly here; only those that were
    // added by themselves can.
    if (!s_pathcache_fast ||
        path_nameconform(pathname, conformed, PATH_STYLE_SLASH, PATH_TYPE_ABSOLUTE) ||
        path_frompotentialpathname(conformed, &id, name) || path_insearchpath(id))
        return KERR_GENERIC;
    file_entry* file = find_infolder(s_pathcache_fast, name, id);
    if (!file)
        return KERR_GENERIC;
    remove_file(*s_pathcache_fast->tables, file);
    return KERR_NONE;
}

template <class Work> static long count_done(_atomarray* pathnames, Work work) {
    long count = 0, done = 0;
    atom* atoms = nullptr;
    atomarray_getatoms(pathnames, &count, &atoms);
    for (long i = 0; i < count; ++i)
        done += work(atom_getsym(atoms + i)->name);
    return done;
}

long path_addfiles(_atomarray* pathnames) {
    return count_done(pathnames, [](const char* each) { return path_addfile(each) == KERR_NONE; });
}

// The count is dropped: the result is 0 however many files were removed.
long path_removefiles(_atomarray* pathnames) {
    count_done(pathnames, [](const char* each) { return path_removefile(each) == KERR_NONE; });
    return 0;
}

long path_addfolders(_atomarray* pathnames) {
    if (!s_pathcache_fast)
        return 0;
    return count_done(pathnames, [](const char* each) {
        t_pathid id = 0;
        char name[FILE_NAME_SIZE] = "";
        // A name left over means that the path leads to a file, which is refused here.
        if (path_frompathname(each, &id, name) || *name || !path_canaddpath(id))
            return false;
        atom arguments[2];
        atom_setsym(arguments, gensym(each));
        const char* slash = strrchr(each, '/');
        if (slash)
            atom_setsym(arguments + 1, gensym(slash + 1));
        // For /a/b the arguments are the whole path and b; a path without a slash is passed alone.
        // It counts as done whatever this call does.
        zub_setsearchpath(nullptr, nullptr, slash ? 2 : 1, arguments);
        return true;
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
