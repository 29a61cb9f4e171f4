// A whole table as text for `expect_stored`: its settings, its columns, and of each cell what the
// client answers: text, value, how it is edited, menu, style and clue.
#pragma once

#include "zub/jdataview.h"

#include <string>

std::string described(_jdataview* table);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
