/*
 * Asks fontconfig for the installed scalable faces, drops those whose file ending is not on a
 * short list, and folds the rest by family name into a sorted list.
 */
#include "platform/installedfonts.h"

#include <fontconfig/fontconfig.h>

#include <map>
#include <string_view>

static bool is_readable(const std::string_view file) {
    for (const char* const suffix : {".ttf", ".otf", ".pfb", ".pcf", ".TTF", ".OTF"})
        if (file.ends_with(suffix))
            return true;
    return false;
}

std::vector<installedfamily> installed_families() {
    FcPattern* const outlines = FcPatternCreate();
    FcPatternAddBool(outlines, FC_SCALABLE, FcTrue);
    FcObjectSet* const wanted = FcObjectSetBuild(FC_FAMILY, FC_SPACING, FC_FILE, nullptr);
    // Without a configuration of our own: windows have loaded the process's one before, and it
    // notices by itself when fonts were installed since.
    FcFontSet* const faces = FcFontList(nullptr, outlines, wanted);

    std::map<std::string, bool> families;
    for (int i = 0; faces && i < faces->nfont; ++i) {
        FcChar8 *family = nullptr, *file = nullptr;
        // Stays as it is when the pattern has no spacing, so such a face counts as proportional.
        int spacing = FC_PROPORTIONAL;
        if (FcPatternGetString(faces->fonts[i], FC_FAMILY, 0, &family) ||
            FcPatternGetString(faces->fonts[i], FC_FILE, 0, &file) || !is_readable((char*)file))
            continue;
        FcPatternGetInteger(faces->fonts[i], FC_SPACING, 0, &spacing);
        // FC_MONO is 100 and FC_CHARCELL 110, so both count as fixed; FC_DUAL, at 90, doesn't.
        const bool fixed = spacing >= FC_MONO;
        const auto [place, isnew] = families.try_emplace((char*)family, fixed);
        // One proportional face settles it for the family: true, then false, then true leaves
        // false.
        place->second = place->second && fixed;
    }
    // The map holds copies of the names by now; the strings from fontconfig belong to the faces
    // and go with them.
    if (faces)
        FcFontSetDestroy(faces);
    FcObjectSetDestroy(wanted);
    FcPatternDestroy(outlines);

    std::vector<installedfamily> result;
    for (const auto& [name, fixed] : families)
        result.push_back({name, fixed});
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
