// Sets of object defaults that the user saved under names. Main thread.
#pragma once

#include <string>
#include <vector>

std::vector<std::string> defaults_skins();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
