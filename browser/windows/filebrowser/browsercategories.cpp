// Makes the classes of all owners.
#include "browser/windows/filebrowser/owners.h"
#include "patcher/startupclasses.h"

void browsercategories_initclass() {
    objects_categoryowner_initclass();
    audio_categoryowner_initclass();
    video_categoryowner_initclass();
    image_categoryowner_initclass();
    snippet_categoryowner_initclass();
    modules_categoryowner_initclass();
    collections_categoryowner_initclass();
    plugin_categoryowner_initclass();
    codefiles_categoryowner_initclass();
    operators_categoryowner_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
