// The folders of a project on disk: which ones are left alone, and which files in the others.
#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "kernel/object/symbol_literal.h"
#include "packages/pagefiles.h"
#include "packages/projects/records.h"
#include "zub/object.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>

// --- What stays where it is

static bool begins_with(const char* text, const char* start) {
    return !strncmp(text, start, strlen(start));
}

// Both a name and a version must be in package.json. A file of that name without them doesn't make
// the folder a package.
static bool is_nodepackage(const listedfolder& folder) {
    _dictionary* d = nullptr;
    if (!folder.holds("package.json") || dictionary_read("package.json", folder.id(), &d) || !d)
        return false;
    const bool is = dictionary_hasentry(d, "name"_sym) && dictionary_hasentry(d, "version"_sym);
    object_free(d);
    return is;
}

// The last two are compared by their beginning, so "discarded 2" counts as well. "_DeletedItems"
// must match in full.
bool project_setaside(const char* name) {
    return !strcmp(name, "_DeletedItems") || begins_with(name, "discarded") ||
           begins_with(name, "duplicates");
}

static bool is_leftbyname(const char* name) {
    return *name == '.' || !strcmp(name, "CVS") || !strcmp(name, "node_modules") ||
           project_setaside(name);
}

// Collects the folders on the search path, except the project's own. With that one in the list,
// has() would leave the whole project folder alone, since it lies within itself.
leftfolders::leftfolders(_project* x) {
    for (const searchpathentry* each : project_searchpath_entries(x))
        if (!each->self && each->path)
            if (std::string path = diskfolder(each->path).path; !path.empty())
                searched.push_back(std::move(path));
}

// The files of another project belong there, and not to the one around it.
bool leftfolders::has(const char* name, const listedfolder& folder) const {
    // The cheap tests by name come first, and package.json is read only when they fail. The last
    // test leaves a folder alone if a searched folder is the same or lies inside it.
    return is_leftbyname(name) || !folder.there || folder.holds(".zubignore") ||
           folder.holds(std::string(name) + PROJECT_SUFFIX) || is_nodepackage(folder) ||
           std::any_of(searched.begin(), searched.end(),
                       [&](const std::string& path) { return disk_isinside(path, folder.path); });
}

// --- Going through them

using Visit = std::function<bool(const listedfolder&)>;

static void walk(const listedfolder& folder, const Visit& visit,
                 std::unordered_set<std::string>& seen) {
    // A visit that answers false keeps the walk out of everything below this folder, but its
    // neighbours are still visited.
    if (!visit(folder))
        return;
    for (const folderentry& each : folder.entries) {
        if ((!each.folder && !each.link) || is_leftbyname(each.name.c_str()) ||
            (each.link && package_suffix(each.name)))
            continue;
        std::string path = folder.pathof(each);
        // A link is followed by its real path. One that leads back to a folder already seen ends
        // there, which keeps a circle of links from running on. A link to a file drops out below,
        // as it can't be listed as a folder.
        if (each.link && (path = disk_realpath(path)).empty())
            continue;
        if (seen.contains(path))
            continue;
        const listedfolder inner(path);
        // .zubignore is looked for in the folders below. The top folder is visited even if it
        // holds one.
        if (!inner.there || inner.holds(".zubignore"))
            continue;
        seen.insert(std::move(path));
        walk(inner, visit, seen);
    }
}

void project_each_folder(const diskfolder& folder, const Visit& visit) {
    const listedfolder top(folder);
    std::unordered_set<std::string> seen{top.path};
    if (top.there)
        walk(top, visit, seen);
}

// Hidden files don't count, and neither does a link that leads to a folder.
bool project_isfile(const folderentry& entry, t_pathid folder) {
    return !entry.folder && entry.name[0] != '.' &&
           !(entry.link && path_namesfolder(folder, entry.name.c_str(), 1));
}

// --- Links and namesakes

void linkedfiles::add(const listedfolder& folder, bool counts) {
    // Goes into every folder, even those left by name, because a link there may point at a project
    // file. Names are counted only where counts is set: from the first level of subfolders down,
    // outside those left by name.
    for (const folderentry& each : folder.entries) {
        const std::string path = folder.pathof(each);
        if (each.folder)
            add(listedfolder(path),
                !is_leftbyname(each.name.c_str()) && (counts || folder.path == around.path));
        else if (const std::string target = each.link ? disk_realpath(path) : "";
                 !target.empty() && disk_isinside(target, around.path))
            targets.insert(target);
        else if (!each.link && counts)
            ++names[each.name];
    }
}

// The pages, too. What one shows is known with the page that leads to it.
static std::set<std::string> shown_inpages(const diskfolder& around) {
    std::set<std::string> shown;
    project_each_folder(around, [&](const listedfolder& folder) {
        if (!disk_isinside(folder.path, around.path))
            return false; // a link leads there
        // Records each page together with the files it shows. A page already recorded through
        // another one isn't read again. Paths from files_ofpage are relative to the page's folder
        // and are joined to it here.
        for (const folderentry& each : folder.entries)
            if (const std::string page = folder.pathof(each);
                !each.folder && is_webpage(each.name) && !shown.contains(page))
                for (const std::string& below : files_ofpage(page))
                    shown.insert({page, disk_join(folder.path, below)});
        return true;
    });
    return shown;
}

// The disk is read on the first question and then no more, so the answers describe the folders as
// they were at that moment.
void linkedfiles::look() {
    if (std::exchange(looked, true))
        return;
    add(listedfolder(around), false); // what lies beside the folders has a rule of its own
    targets.merge(shown_inpages(around));
}

bool linkedfiles::has(const diskfolder& folder, const char* name) {
    look();
    return targets.contains(disk_join(folder.path, disk_name(name)));
}

// True when the name was counted at least twice: "kick.wav" in two subfolders is shared, but one
// in a subfolder and one beside the folders is not.
bool linkedfiles::share(const std::string& name) {
    look();
    const auto known = names.find(name);
    return known != names.end() && known->second > 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
