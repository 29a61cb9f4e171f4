// Files that are read at once. They may lie in a collective.
#pragma once

#include "zub/path.h"
#include "zub/sysmem.h"

// The bytes, to be freed by the caller, or null when there is no such file or it can't be read.
sysmem_handle wholefile_read(const char* name, t_pathid folder);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
