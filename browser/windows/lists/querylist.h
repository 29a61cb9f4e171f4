// What stands in the categories of all "querylist" boxes.
#pragma once

#include "zub/base.h"

// The kind is a file kind, or "object". Lists show it after their next filter. Nothing happens
// without the category.
void querylist_additem(symbol* category, symbol* name, symbol* kind);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
