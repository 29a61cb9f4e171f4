// The documents and projects used last, the newest first. They are kept in a file, which is read
// again before it changes: another running program may have written to it. Those on a disk that is
// not connected stay there, too, and are shown again with it.

#include "files/loading/openers.h"
#include "files/types/filetype.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/nametab.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

namespace {
struct recentitem {
    symbol* name;
    uint32_t type;
    long time;        // when it was used, in seconds
    long menuitem;    // its id where a menu shows it
    symbol* pathname; // never null
};
using recentlist = std::vector<recentitem>;
} // namespace

constexpr const char* file_name = "recentitems.txt";
constexpr size_t most_items = 20;

static recentlist s_documents, s_projects;
static recentlist s_showndocuments, s_shownprojects; // by the menu that was filled last
static bool s_initialised;
static bool s_changed; // since the file was written

// 0 when the item isn't there now.
static t_pathid folder_of(const recentitem& item) {
    char name[FILE_NAME_SIZE] = "";
    t_pathid folder = 0;
    return path_frompathname(item.pathname->name, &folder, name) || !*name ? (t_pathid)0 : folder;
}

static recentlist& list_of(uint32_t type) {
    return type == filetype("mPrj") || type == filetype("mZip") ? s_projects : s_documents;
}

void recent_init() {
    s_documents.clear();
    s_projects.clear();
    textpreferences_read(file_name, 0, 0);
    s_initialised = true;
}

long recent_initializing() {
    return !s_initialised;
}

void recent_recentfile(void*, symbol* type, symbol* pathname, long time) {
    char name[PATH_NAME_SIZE];
    path_namefrompathname(pathname->name, name);
    if (!*name)
        return;
    recentitem item{gensym(name), 0, time, 0, pathname};
    fileformat_symtofiletype(type, &item.type);
    if (recentlist& list = list_of(item.type); list.size() < most_items)
        list.push_back(item);
}

void recent_add(const char* name, short path, uint32_t type, long) {
    if (!name || !*name || path > 0) // files in collectives aren't found again
        return;
    recent_init();
    char pathname[PATH_NAME_SIZE] = "";
    if (path_topotentialname(path, name, pathname, 0)) // it may be about to be written
        return;
    if (!type) // nobody would know how to open it
        return;
    symbol* const place = gensym(pathname);
    recentlist& list = list_of(type);
    std::erase_if(list, [=](const recentitem& each) { return each.pathname == place; });
    list.insert(list.begin(), {gensym(name), type, (long)systime_seconds(), 0, place});
    list.resize(std::min(list.size(), most_items));
    s_changed = true;
    recent_save();
}

// As when its project sorts it in.
void recent_filemoved(const char* name, short from, short to) {
    char before[PATH_NAME_SIZE] = "", now[PATH_NAME_SIZE] = "";
    if (path_topotentialname(from, name, before, 0) || path_topotentialname(to, name, now, 0))
        return;
    const auto find = [place = gensym(before)] {
        return std::ranges::find(s_documents, place, &recentitem::pathname);
    };
    if (!s_initialised)
        recent_init();
    if (find() == s_documents.end())
        return;
    recent_init();
    std::erase_if(s_documents, [place = gensym(now)](const recentitem& each) {
        return each.pathname == place; // the same file lay there, too
    });
    if (const auto item = find(); item != s_documents.end()) {
        item->pathname = gensym(now);
        s_changed = true;
        recent_save();
    }
}

// How many of their last parts are the same.
static size_t shared_parts(const std::string& a, const std::string& b) {
    size_t count = 0;
    for (size_t i = 1; i <= std::min(a.size(), b.size()) && a[a.size() - i] == b[b.size() - i]; ++i)
        count += a[a.size() - i] == '/';
    return count;
}

// Files of one name are told apart by as many of their folders as it takes.
static std::string title_of(const recentlist& list, const recentitem& item) {
    const std::string path = item.pathname->name;
    size_t folders = 0;
    for (const recentitem& each : list)
        if (each.name == item.name && &each != &item)
            folders = std::max(folders, shared_parts(path, each.pathname->name));
    const size_t end = path.rfind('/');
    size_t begin = end;
    for (; folders > 0 && begin != path.npos && begin > 0; --folders)
        begin = path.rfind('/', begin - 1);
    std::string title = item.name->name;
    if (begin != end)
        title += " (" + path.substr(begin + 1, end - begin - 1) + ")"; // npos + 1 is 0
    return title;
}

// The list may change while the menu is open.
static void enumerate(const recentlist& list, recentlist& shown, void* menu, void* command) {
    if (!s_initialised)
        recent_init();
    g_upcalls.jmenu_clearenums(menu, command);
    shown = list;
    for (recentitem& each : shown)
        each.menuitem =
            folder_of(each)
                ? g_upcalls.jmenu_addenum2(menu, command, title_of(shown, each).c_str(), nullptr)
                : 0;
}

void recent_enumerate(void* menu, void* command) {
    enumerate(s_documents, s_showndocuments, menu, command);
}

void recent_project_enumerate(void* menu, void* command) {
    enumerate(s_projects, s_shownprojects, menu, command);
}

template <class Fits> static void open_item(const recentlist& list, Fits fits) {
    const auto found = std::find_if(list.begin(), list.end(), fits);
    if (found == list.end())
        return;
    const recentitem item = *found; // the list changes
    const t_pathid folder = folder_of(item);
    if (!folder)
        return error("%s can't be found", item.pathname->name);
    recent_openfile(item.name->name, folder, item.type);
    recent_add(item.name->name, folder, item.type, 0);
}

void recent_fromcmd(long menuitem) {
    open_item(s_showndocuments, [=](const recentitem& each) { return each.menuitem == menuitem; });
}

void recent_project_fromcmd(long menuitem) {
    open_item(s_shownprojects, [=](const recentitem& each) { return each.menuitem == menuitem; });
}

void recent_fromname(symbol* pathname) {
    open_item(s_documents, [=](const recentitem& each) { return each.pathname == pathname; });
}

void recent_project_fromname(symbol* pathname) {
    open_item(s_projects, [=](const recentitem& each) { return each.pathname == pathname; });
}

static void get_list(const recentlist& list, long* count, atom** pathnames) {
    if (!s_initialised)
        recent_init();
    *count = 0;
    if (list.empty() || !(*pathnames = (atom*)sysmem_newptr(list.size() * sizeof(atom))))
        return;
    for (const recentitem& each : list)
        if (folder_of(each))
            atom_setsym(*pathnames + (*count)++, each.pathname);
}

void recent_getlist(long* count, atom** pathnames) {
    get_list(s_documents, count, pathnames);
}

void recent_project_getlist(long* count, atom** pathnames) {
    get_list(s_projects, count, pathnames);
}

void recent_save() {
    t_pathid folder = 0;
    if (!s_changed || preferences_savefolder(file_name, &folder))
        return;
    s_changed = false;
    binbuf* const buffer = textpreferences_open();
    for (const recentlist* list : {&s_documents, &s_projects})
        for (const recentitem& each : *list) {
            symbol* type = nullptr;
            fileformat_filetypetosym(each.type, &type);
            textpreferences_add(buffer, "sssl", "recentfile"_sym, type, each.pathname, each.time);
        }
    textpreferences_close(buffer, file_name, folder);
}

uint64_t recent_openfile(const char* name, short path, uint32_t type) {
    switch (type) {
    case 0:
        break;
    case filetype("mPrj"):
        g_upcalls.project_load(name, path);
        break;
    case filetype("mZip"):
        g_upcalls.project_unpack(name, path);
        break;
    case filetype("zubc"):
    case filetype("zb@c"):
        if (!g_show_collective(name, path))
            g_upcalls.xpcoll_open(name, path, type, 1, 0, nullptr);
        break;
    case filetype("mPak"):
        g_open_package(name, path);
        break;
    default: // a second window of a file would overwrite what is saved from the first
        if (type == filetype("mLsn") || strstr(name, ".zublesson"))
            g_upcalls.lesson_open(name, path, 1);
        else if (void* patcher = open_chosen(name, path, 0, 1))
            object_method(patcher, "vis"_sym);
    }
    return systime_seconds();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
