// How others put the user into the text of a box: messages of a view.
#pragma once

#include "zub/base.h"

void patcherview_addeditmessages(zubclass* c);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
