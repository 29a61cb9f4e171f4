#pragma once

#include <string>
#include <vector>

// A few samples, and the root of their mean square. None is so exact that the processor counts.
std::string sound_of(const std::vector<double>& samples);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
