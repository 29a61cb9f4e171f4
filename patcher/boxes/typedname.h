// Names that were typed with "#1" and so on.
#pragma once

struct _jbox;
struct symbol;

// For files: that of the box's parameter as it was typed, unless somebody has changed it since the
// patcher's arguments gave it. Else `name`, which it has now.
symbol* jbox_typedname(const _jbox* box, symbol* name);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
