/*
 * Turns kinds of system folder into disk paths and path identifiers, and deletes or replaces whole
 * folders on disk. The calls that are given identifiers first resolve them through a pathobject
 * record and then work on plain path strings, which is what the disk_ functions take. Nothing is
 * kept between calls, so each one looks at the disk afresh. Refusals and failures come back as
 * nonzero codes.
 */
#include "files/userfolders/supportfolders.h"

#include "files/paths/diskname.h"
#include "files/paths/disktree.h"
#include "files/paths/pathobject.h"
#include "platform/bundle.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/typedmess.h"

#include <juce_core/juce_core.h>

#include <sys/stat.h>
#include <vector>

std::string system_folder(systemfolder which) {
    using place = juce::File::SpecialLocationType;
    // Home is the starting value, so its case only breaks. The cases that return at once skip
    // createDirectory at the end, so the desktop, /opt and /usr/local/share aren't made here.
    place location = place::userHomeDirectory;
    switch (which) {
    case systemfolder::shared:
        return "/usr/local/share";
    case systemfolder::applications:
        return "/opt";
    case systemfolder::home:
        break;
    case systemfolder::desktop:
        return juce::File::getSpecialLocation(place::userDesktopDirectory)
            .getFullPathName()
            .toStdString();
    case systemfolder::documents:
        location = place::userDocumentsDirectory;
        break;
    case systemfolder::application_support:
        // Only an absolute path counts. When the variable is unset, empty or relative, such as
        // "config", JUCE's application data folder is used instead.
        if (const char* const chosen = getenv("XDG_CONFIG_HOME"); chosen && *chosen == '/') {
            juce::File(juce::String::fromUTF8(chosen)).createDirectory();
            return chosen;
        }
        location = place::userApplicationDataDirectory;
        break;
    }
    const juce::File folder = juce::File::getSpecialLocation(location);
    folder.createDirectory();
    return folder.getFullPathName().toStdString();
}

long zub_debug_is_debugger_attached() {
    return 0;
}

void cocoa_utils_appsupportfolderpath(t_pathid* path) {
    cocoa_utils_do_appsupportfolderpath(path, 1);
}

// Only the lowest bit of domains matters: 1 and 3 give the user's folder, 0 and 2 the shared one.
void cocoa_utils_do_appsupportfolderpath(t_pathid* path, long domains) {
    *path = pathid_fromdiskpath(
        system_folder(domains & 1 ? systemfolder::application_support : systemfolder::shared));
}

void cocoa_utils_usersharedfolderpath(t_pathid* path) {
    if (const t_pathid id = pathid_fromdiskpath(system_folder(systemfolder::shared)))
        *path = id;
}

long cocoa_utils_path_deletefolder(t_pathid path, const char* name) {
    pathobject record;
    const bool itself = !name || !*name;
    if ((itself && !path) || pathobject_frompath(&record, path))
        return 1;
    const std::string item = pathobject_itempath(&record, name);
    // lstat looks at a link itself, so a link whose target is gone still counts as an item. The
    // root is refused before anything is touched.
    struct stat status;
    if (item.empty() || item == "/" || lstat(item.c_str(), &status))
        return 1;
    return disk_delete(item);
}

// Entries that are neither symbols nor strings are skipped. Without an array the list is empty,
// and then nothing is excluded.
static std::vector<std::string> texts_of(_atomarray* names) {
    std::vector<std::string> texts;
    long count = 0;
    atom* atoms = nullptr;
    if (names)
        atomarray_getatoms(names, &count, &atoms);
    for (long i = 0; i < count; ++i)
        if (atoms[i].type == ATYPE_SYM || atomisstring(&atoms[i]))
            texts.push_back(atom_getsym(&atoms[i])->name);
    return texts;
}

long cocoa_utils_path_copyfolder(t_pathid source, t_pathid destination, const char* name,
                                 t_pathid* newpath, _atomarray* excluded) {
    // Cleared before the first check, so that every early return leaves 0 there.
    if (newpath)
        *newpath = 0;
    pathobject from, to;
    if (!name || !*name || pathobject_frompath(&from, source) ||
        pathobject_frompath(&to, destination))
        return 1;
    const std::string original = pathobject_diskpath(&from);
    const std::string copy = pathobject_itempath(&to, name);
    if (original.empty() || copy.empty())
        return 1;
    pathobject old;
    const std::string replaced =
        pathobject_fromdiskpath(&old, copy) ? pathobject_diskpath(&old) : copy;
    // Both directions matter. With /a as the original, a copy at /a/b would land in the tree that
    // is being read; with /a/b as the original, a copy at /a would replace the folder that holds
    // it.
    if (disk_isinside(replaced, original) || disk_isinside(original, replaced))
        return KERR_GENERIC;

    const std::vector<std::string> names = texts_of(excluded);
    // Matches against the whole destination path, not just the item's own name. For a copy at
    // /opt/kit, the excluded text "docs" leaves out docs/a.txt, while "kit" would match
    // everything. An empty text is found in any path and so rules out the whole copy.
    const auto wanted = [&](const std::string& below, bool) {
        const std::string place = system_name(below.empty() ? copy : disk_join(copy, below));
        for (const std::string& each : names)
            if (place.find(each) != std::string::npos)
                return false;
        return true;
    };
    // Asked before disk_replacefolder, so a text that matches the destination's own path ends the
    // call while the old folder is still untouched.
    if (!wanted("", true))
        return KERR_GENERIC; // nothing would be left of what is there
    // The mode is set after the contents are in: taken over earlier from a source without write
    // permission, it could keep the new folder from being filled. A failing chmod doesn't change
    // the result.
    const long code = disk_replacefolder(copy, [&](const std::string& made) {
        struct stat status;
        const long copied = disk_copycontents(original, made, wanted);
        if (!copied && !stat(original.c_str(), &status))
            chmod(made.c_str(), status.st_mode & 07777);
        return copied;
    });
    if (!code && newpath)
        *newpath = pathid_fromdiskpath(copy);
    return code;
}

bundle* cocoa_utils_get_zub_bundle(short* release) {
    *release = 0;
    return bundle_main();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
