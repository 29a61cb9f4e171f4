// XML documents read and write files: the messages "read" and "write", which ask for a file when
// they name none.
#pragma once

extern "C" void xmlfile_init(); // after xmltree_init

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
