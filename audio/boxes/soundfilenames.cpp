/*
 * Turns a name into the complete path that it leads to for an object, and such a path back into
 * what can be saved: a bare name, a path from the patcher's folder, or the complete one when
 * neither fits.
 */
#include "soundfilenames.h"

#include "zub/objectfiles.h"
#include "zub/path.h"
#include "zub/saving.h"

#include <cstdio>
#include <string>
#include <string_view>

symbol* soundfile_place(void* x, const char* name) {
    char found[PATH_NAME_SIZE], pathname[PATH_NAME_SIZE];
    snprintf(found, sizeof found, "%s", name);
    t_pathid folder = 0;
    uint32_t type = 0;
    return locatefile_forobject(x, found, &folder, &type, nullptr, 0) ||
                   path_toabsolutesystempath(folder, found, pathname)
               ? nullptr
               : gensym(pathname);
}

symbol* soundfile_movablename(void* x, symbol* chosen, symbol* place) {
    char name[PATH_NAME_SIZE], beside[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (place)
        place = path_followed(place);
    if (!place || path_frompathname(place->name, &folder, name) || !*name)
        return chosen;
    const t_pathid own = jpatcher_getsavefolder();
    if (!own) // the clipboard may take it to another patcher
        return place;
    if (folder == own)
        return gensym(name);
    // What lies beside the patcher's file is found first.
    if ((path_inprojectfolder(folder) || path_insearchpath(folder)) && !path_exists(own, name) &&
        soundfile_place(x, name) == place)
        return gensym(name);
    if (path_toabsolutesystempath(own, "", beside))
        return place;
    // The slash at the end keeps a folder from matching another that merely begins alike:
    // "/a/song" must not match "/a/songs/hit.wav". From "/a/song/takes/hit.wav" the 8 characters
    // of "/a/song/" are cut, which leaves "takes/hit.wav".
    std::string start = beside;
    if (!start.ends_with('/'))
        start += '/';
    return std::string_view(place->name).starts_with(start) ? gensym(place->name + start.size())
                                                            : place;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
