/*
 * Keeps the ordered lists of folders in which files are looked for, and keeps the search list in
 * step with the disk. path_build adds a folder and walks what lies below it, and pathlink_append
 * puts each one in unless it is there already. For the search list, that also feeds the file
 * index, the database and the mirror. s_searched and s_search_end describe the same links as the
 * search list, so whatever changes its links must keep them up to date. s_roots remembers the
 * folders that were asked for, even while they are away. When a folder changes,
 * path_pathcache_notifyfolderchanged compares it with its links and adds or removes the
 * difference.
 */
#include "files/searchpath/searchpath.h"

#include "files/paths/diskname.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathname.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/pathcache.h"
#include "files/watching/awaitedfolders.h"
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <dirent.h>
#include <set>
#include <unordered_map>
#include <unordered_set>
#include <utility>

// Each list owns its links: pathlink_append makes them with new and remove_links deletes them. A
// pointer to a link mustn't be kept across a removal.
pathlink* s_pathlist_search;
pathlink* s_pathlist_startup;
pathlink* s_pathlist_help;
pathlink* s_pathlist_support;

// The search list is long: it is looked through by folder, and added to at its end.
static std::unordered_map<t_pathid, pathlink*> s_searched;
// The last link of the search list, or null while it is empty. Appending, removing and move_last
// all have to set it.
static pathlink* s_search_end;

static std::set<std::string> s_skipped; // folder names that walks leave out while skipping is on
static bool s_skipping;

// ---- Folders that stay out

long path_folder_filtered_by_name(const char* name) {
    // The dot covers hidden folders, and also the entries "." and "..", through which a walk would
    // come back to the same folder or climb out of it.
    return *name == '.' || !strcmp(name, "node_modules");
}

// A folder whose name can't be found out counts as not filtered.
long path_folder_filtered(t_pathid id) {
    char name[FILE_NAME_SIZE];
    pathobject record;
    return !pathobject_frompath(&record, id) && !pathobject_getname(&record, name) &&
           path_folder_filtered_by_name(name);
}

void path_addtoskiplist(const char* name) {
    s_skipped.insert(name);
}

long path_checkskiplist(const char* name) {
    return s_skipping && s_skipped.count(name);
}

// Switching it off forgets the names as well, so they have to be added again before the next walk
// that should leave them out.
void path_setskipping(long on) {
    s_skipping = on != 0;
    if (!on)
        s_skipped.clear();
}

// There is an end to identifiers, and whoever opens or saves files elsewhere needs some, too.
static bool has_room(const std::string& path) {
    // That is 28672, and a table of just this size still has room.
    constexpr long most = 28 * 1024;
    static bool told;
    const bool room = path_tablesize() <= most;
    // The flag is only set when there is no room, so the message comes once, for the first folder
    // that is turned away.
    if (!room && !std::exchange(told, true))
        error("%s isn't searched, nor are others: there are too many folders", path.c_str());
    return room;
}

// The folders in a folder that may join a list, in the order of their names.
static std::vector<t_pathid> searched_subfolders(t_pathid id) {
    pathobject record;
    const std::string path = pathobject_frompath(&record, id) ? "" : pathobject_diskpath(&record);
    DIR* directory = path.empty() ? nullptr : opendir(path.c_str());
    if (!directory)
        return {};
    std::vector<std::pair<std::string, bool>> names; // and whether it is a link
    while (const dirent* found = readdir(directory)) {
        const char* name = found->d_name;
        // Plain files are dropped by their type alone. Links, and entries whose type the file
        // system doesn't tell, go on to entry_isfolder.
        if (found->d_type == DT_REG || path_folder_filtered_by_name(name) || package_suffix(name) ||
            path_checkskiplist(system_name(name).c_str()))
            continue;
        if (entry_isfolder(dirfd(directory), found, true))
            names.emplace_back(name, found->d_type != DT_DIR);
    }
    closedir(directory);
    // readdir promises no order, and the order here decides which of two files with the same name
    // is found first.
    std::sort(names.begin(), names.end(), [](const auto& a, const auto& b) {
        return entry_isbefore(a.first.c_str(), b.first.c_str());
    });
    std::vector<t_pathid> folders;
    for (const auto& [name, link] : names) {
        const std::string below = disk_join(path, name);
        folderplace* const place = link ? place_offolder(below) : place_ofrealpath(below);
        // Only a folder without an identifier needs room in the table. One that has its identifier
        // may still join when the table is full.
        if (!place || (!place->id && !has_room(below)))
            continue;
        pathobject subfolder{place->id, {place, nullptr}};
        if (const t_pathid found = pathobject_genpath(&subfolder))
            folders.push_back(found);
    }
    return folders;
}

// ---- Lists

static pathlink* find_link(pathlink** list, t_pathid id) {
    if (list == &s_pathlist_search) {
        const auto found = s_searched.find(id);
        return found == s_searched.end() ? nullptr : found->second;
    }
    pathlink* link = *list;
    while (link && link->id != id)
        link = link->next;
    return link;
}

static void* path_mirror() {
    return gensym("##remotezubpathsync_instance##")->thing;
}

// False when it can't be read, or needn't be.
static bool index_files(t_pathid id) {
    // The index answers 0 when it has read the folder, and only then does the database hear of it.
    if (!path_getcache() || pathcache_fast_addfolder(path_getcache(), id))
        return false;
    g_upcalls.zubdb_addfolder(id);
    return true;
}

// Adds a copy of the node at the end and answers 1, or 0 if the folder is in the list already.
// Walks rely on this answer to decide whether to go deeper. Through existing the caller gets the
// link that was there, or null.
long pathlink_append(pathlink** list, pathlink* node, pathlink** existing) {
    pathlink* known = find_link(list, node->id);
    if (existing)
        *existing = known;
    // A folder stands in a list once, and its first place counts, whatever root it is added under
    // later.
    if (known)
        return 0;
    const bool search = list == &s_pathlist_search;
    if (search) {
        // The link is made even if this fails. update_subfolders tries again when the folder
        // around it changes.
        index_files(node->id);
        // Only folders added by themselves are told; the other program walks below them on its
        // own.
        if (void* mirror = node->id == node->root ? path_mirror() : nullptr)
            object_method(mirror, gensym("notifypathadded"), (long)node->id,
                          (long)node->subfolders);
    }
    auto* link = new pathlink(*node);
    link->next = nullptr;
    // The end is looked up only now, since telling the mirror may have changed the list meanwhile.
    pathlink** end = list;
    if (search && s_search_end)
        end = &s_search_end->next;
    // From s_search_end this stops at once. The other lists are walked from their start.
    while (*end)
        end = &(*end)->next;
    *end = link;
    if (search) {
        s_search_end = link;
        s_searched[link->id] = link;
    }
    return 1;
}

// ---- Folders that were added by themselves, with those below them or not

namespace {
// Kept apart from the links because a folder that is away has no link, yet must not lose its place
// among the others.
struct rootfolder {
    std::string path; // on disk
    bool subfolders;
    t_pathid id; // 0 while it is away, as one on a drive may be
};
} // namespace

// Never deleted, so it is still there for code that runs while the program ends.
static auto& s_roots = *new std::vector<rootfolder>; // of the search path, in its order

static std::string last_path(t_pathid id) {
    const pathobject* const record = path_indexlookup(id);
    return record ? place_lastpath(record->ref.folder) : "";
}

// A folder that is present is matched by its identifier, one that is away by its path. Callers
// pass an identifier with an empty path, or 0 with a path, depending on which kind they look for.
static auto find_root(t_pathid id, const std::string& path) {
    return std::find_if(s_roots.begin(), s_roots.end(), [&](const rootfolder& each) {
        return each.id ? each.id == id : each.path == path;
    });
}

// A known one keeps its place. When root_isback builds a folder again, this is why its entry isn't
// added a second time at the end.
static void add_root(t_pathid id, const std::string& path, bool subfolders) {
    const auto known = find_root(id, path);
    if (known == s_roots.end())
        s_roots.push_back({path, subfolders, id});
    else
        known->id = id;
}

static void remove_root(t_pathid id, const std::string& path) {
    if (const auto known = find_root(id, path); known != s_roots.end())
        s_roots.erase(known);
}

// The search list and the index find files in the order in which their folders came.
static void move_last(const std::unordered_set<t_pathid>& roots) {
    // Unhooks the links under these roots, collects them in their old order and hangs them on at
    // the end. With A, B, C and the root B, A is joined to C, B is collected, and the result is A,
    // C, B.
    pathlink *moved = nullptr, **end = &moved, **at = &s_pathlist_search;
    while (pathlink* const link = *at) {
        // The root is compared, not the folder, so what was found below a root moves along with
        // it.
        if (!roots.count(link->root)) {
            at = &link->next;
            continue;
        }
        *at = std::exchange(link->next, nullptr);
        *end = s_search_end = link;
        end = &link->next;
        // The index has to move each folder in the same order, or the two would disagree on which
        // file comes first.
        if (path_getcache())
            pathcache_movelast(path_getcache(), link->id);
    }
    *at = moved;
}

// Back in its place, unless the user has taken it out meanwhile.
static void root_isback(const std::string& path) {
    const auto back = find_root(0, path);
    // If the folder still gets no identifier, the entry stays with 0 and keeps counting as away.
    if (back == s_roots.end() || !(back->id = pathid_fromdiskpath(path)))
        return;
    // path_build can only append. With roots A, B and C, of which B was away, the list holds A, C
    // and becomes A, C, B. Moving C to the end then gives A, B, C again. Roots that are still away
    // have no links to move.
    std::unordered_set<t_pathid> later;
    for (auto each = back + 1; each != s_roots.end(); ++each)
        if (each->id)
            later.insert(each->id);
    path_build(&s_pathlist_search, back->id, back->subfolders);
    move_last(later);
}

void path_awaitmissing() {
    if (path_getcache()) // else start-up has yet to come that far
        for (const rootfolder& each : s_roots)
            if (!each.id)
                await_folder(each.path, root_isback);
}

// Removes the links that pass a test.
template <class Test> static void remove_links(pathlink** list, Test test) {
    const bool search = list == &s_pathlist_search;
    // The last link that was kept. If the end of the search list is removed, this becomes the new
    // end, or null if nothing was kept: taking B and C out of A, B, C leaves A.
    pathlink* before = nullptr;
    for (pathlink** at = list; *at;) {
        pathlink* link = *at;
        if (!test(link)) {
            before = link;
            at = &link->next;
            continue;
        }
        *at = link->next;
        if (search) {
            s_searched.erase(link->id);
            if (s_search_end == link)
                s_search_end = before;
            if (path_getcache())
                pathcache_fast_removefolder(path_getcache(), link->id);
            g_upcalls.zubdb_removefolder(link->id);
        }
        delete link;
    }
}

using folderset = std::unordered_set<t_pathid>;

// Adds those that were found below them.
static void add_descendants(const pathlink* list, folderset& folders) {
    // A folder may stand before its parent, so one pass isn't enough. If the list holds C below B
    // and then B below A, starting from A the first pass adds B, the second adds C, and the third
    // adds nothing and ends the loop.
    for (size_t before = 0; before != folders.size();) {
        before = folders.size();
        for (const pathlink* link = list; link; link = link->next)
            if (folders.count(link->parent))
                folders.insert(link->id);
    }
}

static folderset folders_from(const pathlink* list, t_pathid id, bool children) {
    if (!id) // no folder; those that were added by themselves have it as their parent
        return {};
    folderset folders{id};
    if (children)
        add_descendants(list, folders);
    return folders;
}

// Takes out everything listed under this root, even folders that another root would also reach.
// Whoever wants those to stay has to build that other root again, as pathslot_left does.
void path_removefromlist(pathlink** list, t_pathid root) {
    void* mirror = list == &s_pathlist_search ? path_mirror() : nullptr;
    // The mirror hears of it while the links are still there, and only if the folder was added by
    // itself.
    if (mirror && find_link(list, root) && find_link(list, root)->root == root)
        object_method(mirror, gensym("notifypathwillberemoved"), (long)root);
    if (list == &s_pathlist_search)
        remove_root(root, "");
    remove_links(list, [root](const pathlink* link) { return link->root == root; });
}

// The set is complete before the first link goes, since the links are what tells which folder lies
// below which. s_roots is left alone: path_pathcache_notifyfolderchanged still needs the entry
// afterwards.
void path_remove(pathlink** list, t_pathid id, long children) {
    const folderset folders = folders_from(*list, id, children);
    remove_links(list, [&](const pathlink* link) { return folders.count(link->id) > 0; });
}

// In the search list such a mark lasts only until update_subfolders runs, which uses the same
// field for all links.
void path_settemp(pathlink** list, t_pathid id, long children, long mark) {
    const folderset folders = folders_from(*list, id, children);
    for (pathlink* link = *list; link; link = link->next)
        if (folders.count(link->id))
            link->temp = (int16_t)mark;
}

// Calls found(subfolder, parent) for every folder below `id`, and goes on into those for which it
// answers true. Links may lead back up: no folder is entered twice.
template <class Found> static void walk(t_pathid id, folderset& entered, Found& found) {
    if (!entered.insert(id).second)
        return;
    // Goes deep first: with a and b in the folder and a1 in a, the order is a, a1, b.
    for (const t_pathid subfolder : searched_subfolders(id))
        if (found(subfolder, id))
            walk(subfolder, entered, found);
}

void path_addsubfolders(pathlink** list, t_pathid id, t_pathid root) {
    folderset entered;
    auto add = [&](t_pathid subfolder, t_pathid parent) {
        // The final 1 lets link_withsubfolders accept this folder later, so that new folders
        // inside it are noticed as well.
        pathlink node{subfolder, root, 0, nullptr, parent, 1};
        return pathlink_append(list, &node, nullptr) != 0;
    };
    walk(id, entered, add);
}

// Refuses only the root of the disk. A folder that can't be looked up passes, as there is nothing
// to hold against it here.
bool path_maysearchbelow(t_pathid id) {
    pathobject record;
    if (!id || pathobject_frompath(&record, id) || !pathobject_isroot(&record))
        return true;
    error("cannot build search path from root directory %s: these are all folders",
          pathobject_diskpath(&record).c_str());
    return false;
}

// A folder added this way is its own root and has no parent. The walk runs even if the folder was
// listed before: new folders right inside it join, but those already listed aren't entered.
void path_build(pathlink** list, t_pathid id, long subfolders) {
    if (!id || (subfolders && !path_maysearchbelow(id)))
        return;
    if (list == &s_pathlist_search)
        add_root(id, last_path(id), subfolders);
    pathlink node{id, id, 0, nullptr, 0, (int16_t)(subfolders != 0)};
    pathlink_append(list, &node, nullptr);
    if (subfolders)
        path_addsubfolders(list, id, id);
}

long path_addsearchpath(t_pathid id, t_pathid parent) {
    // It belongs to the root at the head of the list and is removed along with it. Only in an
    // empty list is it its own root.
    const t_pathid root = s_pathlist_search ? s_pathlist_search->id : id;
    pathlink node{id, root, 0, nullptr, parent, 0};
    return pathlink_append(&s_pathlist_search, &node, nullptr);
}

void path_addnamed(long type, const char* pathname, long subfolders, long) {
    // The type is the index: 0 for start-up, 1 for the search path, 3 for help. 2 has no list and
    // is ignored, like anything out of range.
    pathlink** const lists[] = {&s_pathlist_startup, &s_pathlist_search, nullptr, &s_pathlist_help};
    if (type < 0 || type >= (long)std::size(lists) || !lists[type])
        return;
    const t_pathid id = folder_ofpathname(pathname);
    path_build(lists[type], id, subfolders);
    // A folder that isn't there now is remembered by its path, at its place among the roots, and
    // awaited. This is done for the search path only, and only for names with a slash.
    if (std::string path; !id && lists[type] == &s_pathlist_search && strchr(pathname, '/') &&
                          pathname_todisk(pathname, path)) {
        add_root(0, path, subfolders);
        path_awaitmissing();
    }
}

void path_removenamed(long, const char* pathname) {
    const t_pathid id = folder_ofpathname(pathname);
    path_removepath(id);
    // A folder that is away has no links to remove, but its entry must go, or it would join again
    // when it came back.
    if (std::string path; !id && pathname_todisk(pathname, path))
        remove_root(0, path);
}

void path_removepath(t_pathid id) {
    if (id)
        path_removefromlist(&s_pathlist_search, id);
}

void path_addpath(t_pathid id, long subfolders, long slot) {
    path_build(&s_pathlist_search, id, subfolders);
    char pathname[PATH_NAME_SIZE];
    // Slot 0 means that the folder is searched but not written to the preferences.
    if (slot && !path_topathname(id, nullptr, pathname))
        path_setprefstring(1, slot, pathname, subfolders != 0, "<none>", 1);
}

// An identifier of 0 asks for the first folder, any other for the one after it. At the end, or if
// that folder has left the list, the answer is an error and the identifier stays as it was. No
// position is kept between calls, so the list may change, but each call searches from the start.
long path_getnext(pathlink* list, t_pathid* id) {
    if (*id) {
        while (list && list->id != *id)
            list = list->next;
        list = list ? list->next : nullptr;
    }
    if (!list)
        return KERR_GENERIC;
    *id = list->id;
    return KERR_NONE;
}

long path_listcount(pathlink* list) {
    long count = 0;
    for (; list; list = list->next)
        ++count;
    return count;
}

void path_printlist(pathlink* list) {
    char pathname[PATH_NAME_SIZE];
    for (; list; list = list->next)
        if (!path_topathname(list->id, nullptr, pathname))
            post(" %s", pathname);
}

sysmem_handle path_tobuffer(pathlink* list) {
    std::string text;
    char pathname[PATH_NAME_SIZE];
    for (; list; list = list->next)
        if (!path_topathname(list->id, nullptr, pathname))
            text += std::string(pathname) + "\n";
    // One more byte for the closing zero, so even an empty list gives a valid, empty text.
    sysmem_handle handle = sysmem_newhandle((long)text.size() + 1);
    if (handle)
        memcpy(*handle, text.c_str(), text.size() + 1);
    return handle;
}

static const pathlink* link_withsubfolders(t_pathid id) {
    const pathlink* const link = find_link(&s_pathlist_search, id);
    return link && link->subfolders ? link : nullptr;
}

// Only those right in the folder: what lies deeper tells of its own changes.
static void update_subfolders(t_pathid id, t_pathid root) {
    // Marks the folders that were found here before. Those that are found again lose the mark, and
    // whatever still has it afterwards is gone. Folders added by themselves have 0 as their parent
    // and aren't marked, even if they lie here.
    for (pathlink* each = s_pathlist_search; each; each = each->next)
        each->temp = each->parent == id;
    for (const t_pathid subfolder : searched_subfolders(id)) {
        pathlink node{subfolder, root, 0, nullptr, id, 1}, *known;
        bool isnew = pathlink_append(&s_pathlist_search, &node, &known);
        if (known) {
            known->temp = 0;
            isnew = !path_insearchpath(subfolder) && index_files(subfolder); // readable by now
        }
        // Only a new folder is walked; the others keep what is listed below them.
        if (isnew)
            path_addsubfolders(&s_pathlist_search, subfolder, root);
    }
    folderset gone;
    for (const pathlink* each = s_pathlist_search; each; each = each->next)
        if (each->temp)
            gone.insert(each->id);
    if (gone.empty())
        return;
    // Kept before the folders below are added, as only those right in this folder need to be
    // looked for elsewhere.
    const folderset left = gone;
    add_descendants(s_pathlist_search, gone);
    remove_links(&s_pathlist_search,
                 [&](const pathlink* each) { return gone.count(each->id) > 0; });
    // The folder that one was moved to may have told first, when it was still known here.
    const std::string here = last_path(id);
    // Say x moves from /a to /b and /b tells first. x is still listed below /a then, so it isn't
    // added. Now that /a has told and x is out, /b is looked through again and takes it in.
    for (const t_pathid each : left) {
        const std::string around = disk_foldername(last_path(each));
        if (around == here || find_link(&s_pathlist_search, each))
            continue;
        const t_pathid parent = pathid_fromdiskpath(around);
        if (const pathlink* const link = link_withsubfolders(parent))
            update_subfolders(parent, link->root);
    }
}

void path_pathcache_notifyfolderchanged(void*, t_pathid id) {
    main_thread_only();
    pathobject record;
    if (pathobject_frompath(&record, id) || pathobject_diskpath(&record).empty()) {
        path_remove(&s_pathlist_search, id, 1);
        // Others come back with the folder around them.
        if (const auto root = find_root(id, ""); root != s_roots.end()) {
            // The path has to be noted before the identifier is cleared, since from then on
            // find_root matches this entry by its path alone.
            root->path = last_path(id);
            root->id = 0;
            path_awaitmissing();
        }
        return;
    }
    // Folders may join and leave the database one by one in between, so its notifications are off
    // until the list is complete.
    g_upcalls.zubdb_enablenotifications(0);
    if (const pathlink* const link = link_withsubfolders(id))
        update_subfolders(id, link->root);
    g_upcalls.zubdb_enablenotifications(1);
    if (!path_getcache())
        return;
    // An answer of 0 means that the folder was read again, and only then is the database given its
    // files anew.
    if (!pathcache_rereadfolder(path_getcache(), id))
        g_upcalls.zubdb_addfolder(id);
    pathcache_rereadmissed(path_getcache());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
