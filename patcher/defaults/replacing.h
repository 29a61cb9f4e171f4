// What is saved by its name alone asks before it takes the place of another file. Main thread.
#pragma once

#include "zub/path.h"
#include "zub/quit.h"
#include "zub/translation.h"

#include <cstdio>

// True also when there is none.
inline bool may_replace(t_pathid folder, const char* file, const char* name) {
    if (!path_exists(folder, file))
        return true;
    char question[512];
    snprintf(question, sizeof(question), format_tr("\"%s\" is there already. Replace it?"), name);
    return advise_explain(question, nullptr, str_tr("Cancel"), str_tr("Replace"), nullptr) ==
           ADVISE_SECOND;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
