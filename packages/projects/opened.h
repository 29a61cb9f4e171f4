// What is open beside a project, or with it.
#pragma once

#include "packages/project.h"
#include "zub/path.h"

// Also that of a project which hides it, when nothing else would be seen.
bool project_showswindow(const _project* x);
// Its file was copied into the project: a patcher that is open is saved there from now on.
void project_bring_opened(_project* x, const char* name, t_pathid from, const char* newname,
                          t_pathid to);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
