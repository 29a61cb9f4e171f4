// Some commands are for patchers of one kind only, as the interface file groups them.
#pragma once

#include "zub/base.h"

typedef struct _jpatcher _jpatcher;

bool is_for_patcher(_jpatcher* patcher, symbol* command);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
