#pragma once

#include <string>

// What all classes understand: their messages, attributes and commands, each on a line below its
// class. Of one with a face, what it has more (+) or less (-) than a panel.
std::string all_classes();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
