// For what the user keeps in the documents: patchers, packages, templates.
#pragma once

#include "zub/path.h"

// The product folder there, made when it is missing. 0 when it can't be made.
t_pathid product_folder();
// A folder in it; 0 when it can't be made.
t_pathid product_subfolder(const char* name);
t_pathid product_findsubfolder(const char* name); // 0 when there is none

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
