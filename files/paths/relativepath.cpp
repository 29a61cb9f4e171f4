/*
 * Turns a path name into one relative to a base folder, and such a text back into a folder id and
 * a name. The way out brings both names to one form, cuts them behind the last separator they
 * share and writes a step up for each folder of the base that is left over. The way back counts
 * the steps, climbs from parent to parent by id and looks up the rest below the folder it reaches.
 */
#include "files/paths/relativepath.h"

#include "files/paths/pathobject.h"
#include "zub/path.h"
#include "zub/stringutil.h"

#include <algorithm>
#include <cstring>
#include <string>

// "/folder/inner", or an empty text.
static std::string conform(const char* pathname) {
    char text[PATH_NAME_SIZE];
    // The boot form wins if there is one, else the absolute form. Both names come through here, so
    // they can be compared letter by letter.
    for (const long type : {PATH_TYPE_BOOT, PATH_TYPE_ABSOLUTE})
        if (!path_nameconform(pathname, text, PATH_STYLE_SLASH, type) && *text)
            return text;
    return "";
}

// Adds the final '/' when path_frompathname finds the path but leaves `name` empty, as for a
// folder. The text must not be empty, because of back().
static void end_folder(const char* pathname, std::string& conformed) {
    t_pathid id = 0;
    char name[PATH_NAME_SIZE];
    if (conformed.back() != '/' && !path_frompathname(pathname, &id, name) && !*name)
        conformed += '/';
}

long path_torelativepath(short basefolder, const char* pathname, char* relative) {
    char basename[PATH_NAME_SIZE];
    *relative = 0;
    if (!basefolder || !pathname || path_topathname(basefolder, "", basename))
        return KERR_GENERIC;
    std::string base = conform(basename), target = conform(pathname);
    if (base.empty() || target.empty())
        return KERR_GENERIC;
    // Two names with a leading '/' need no further test; otherwise the part before the first '/'
    // must agree. "Disk:/a" and "/b" give "Disk:" and "", so they differ.
    if ((base[0] != '/' || target[0] != '/') &&
        base.substr(0, base.find('/')) != target.substr(0, target.find('/'))) {
        strncpy_zero(relative, pathname, PATH_NAME_SIZE);
        return KERR_GENERIC; // on another volume
    }
    end_folder(basename, base);
    end_folder(pathname, target);

    // Behind the last separator of what both have in common.
    const auto [differs, _] = std::mismatch(base.begin(), base.end(), target.begin(), target.end());
    const size_t length = differs - base.begin();
    // Cuts between whole names: "/a/bc/" and "/a/bd/x" agree in 4 characters, the last '/' among
    // them is at 2, so `shared` is 3. The base has "bc/" left, one step up, and the result is
    // "../bd/x". With a length of 0, length - 1 would wrap around.
    const size_t shared = length ? base.rfind('/', length - 1) + 1 : 0;
    std::string result;
    for (long i = std::count(base.begin() + (long)shared, base.end(), '/'); i > 0; --i)
        result += "../";
    if (result.empty())
        result = "./";
    result += target.substr(shared);
    if (result == "./")
        result = ".";
    else if (result.back() == '/')
        result.pop_back();
    strncpy_zero(relative, result.c_str(), PATH_NAME_SIZE);
    return result.size() < PATH_NAME_SIZE ? KERR_NONE : KERR_GENERIC;
}

// What is left of the text once all its steps up are counted; false for text of no such form.
static bool take_steps(const std::string& text, long& steps, std::string& rest) {
    const size_t at = text.find_first_of("/\\:");
    if (at != std::string::npos && text[at] == ':' && text.substr(at + 1, 1) != "/")
        return false;
    // A ':' gets this far only in front of a '/', so '/' is the separator then.
    const char separator = at == std::string::npos ? 0 : text[at] == ':' ? '/' : text[at];
    steps = text == "..";
    if (text == ".." || text == ".") {
        rest.clear();
        return true;
    }
    rest = text;
    if (!separator)
        return true;
    const std::string here = {'.', separator}, up = {'.', '.', separator};
    if (rest.compare(0, 2, here) == 0)
        rest.erase(0, 2);
    for (size_t found; (found = rest.find(up)) != std::string::npos; ++steps)
        rest.erase(0, found + 3);
    std::replace(rest.begin(), rest.end(), separator, '/');
    return true;
}

// Goes one level deeper with each name, the last one included: "sub/inner" makes two folders.
// Empty names between double separators are skipped, and the first failure ends it.
static void make_folders(t_pathid folder, const std::string& names) {
    for (size_t start = 0; start < names.size();) {
        const size_t end = std::min(names.find('/', start), names.size());
        const std::string name = names.substr(start, end - start);
        if (!name.empty() && (path_createfolder(folder, name.c_str(), &folder) || !folder))
            return;
        start = end + 1;
    }
}

static bool is_top(t_pathid folder) {
    pathobject record;
    return !pathobject_frompath(&record, folder) && pathobject_diskpath(&record) == "/";
}

long path_fromrelativepath(short basefolder, const char* relative, char* name, short* folder,
                           long create) {
    *name = 0;
    *folder = 0;
    long steps = 0;
    std::string rest;
    if (!basefolder || !relative || !*relative || !take_steps(relative, steps, rest))
        return KERR_GENERIC;
    t_pathid reached = basefolder;
    for (; steps && !(steps == 1 && is_top(reached)); --steps) { // the top stands above itself
        char own[PATH_NAME_SIZE];
        t_pathid parent = 0;
        // A parent that is the folder itself would use up steps without climbing.
        if (path_getname(reached, own, &parent) || !parent || parent == reached)
            return KERR_GENERIC; // above the top
        reached = parent;
    }
    char pathname[PATH_NAME_SIZE];
    if (path_topathname(reached, "", pathname))
        return KERR_GENERIC;
    std::string full = pathname;
    // Without it "/a" and "b" would join to "/ab".
    if (full.back() != '/')
        full += '/';
    full += rest;
    const long found = path_frompathname(full.c_str(), folder, name);
    if (!found || !create)
        return found;
    // Only after a failed lookup. make_folders reports nothing; whether it worked shows in the
    // second lookup.
    make_folders(reached, rest);
    return path_frompathname(full.c_str(), folder, name);
}

long path_isrelativepath(const char* text) {
    if (!text || !*text || *text == '/' || *text == '\\')
        return 0;
    return *text == '.' || (!strstr(text, ":/") && !strstr(text, ":\\"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
