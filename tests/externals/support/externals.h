// Loads plug-ins as the program does, for tests.
#pragma once

#include <string>

// The plug-in of that class, once. Fails the test when it can't be loaded.
void load_external(const std::string& name);
void load_externals(); // all that come with the program

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
