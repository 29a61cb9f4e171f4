// The fonts that the application and its packages bring along.
#include "app/ZubApplication.h"
#include "kernel/upcalls.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/path.h"

juce::File ZubApplication::getJuceFileFromZubPath(short path, const char* name) {
    char systempath[PATH_NAME_SIZE];
    // A name that doesn't exist and a path that can't be converted both give an empty File, so
    // callers test the result and get no error.
    if (!path_exists(path, name) || path_toabsolutesystempath(path, name, systempath) != 0)
        return {};
    return juce::File(juce::String::fromUTF8(systempath));
}

void ZubApplication::addPrivateFonts() {
    const juce::File fonts = getJuceFileFromZubPath(path_getsupportpath(), "fonts");
    if (fonts.isDirectory())
        juce::Typeface::scanFolderForFonts(fonts);
    _linklist* folders = g_upcalls.packages_createsubpathlist("fonts", 0);
    if (folders == nullptr)
        return;
    for (long i = 0; i < linklist_getsize(folders); ++i) {
        // The list holds no pointers to objects: each entry is the number of a folder, stored in
        // the pointer itself.
        const auto path =
            static_cast<short>(reinterpret_cast<intptr_t>(linklist_getindex(folders, i)));
        // The empty name stands for the folder itself.
        juce::Typeface::scanFolderForFonts(getJuceFileFromZubPath(path, ""));
    }
    object_free(folders);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
