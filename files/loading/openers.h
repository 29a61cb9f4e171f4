// What opens files that documents come in, and belongs to the layers above. Main thread.
#pragma once

// The patcher of a device file, or null after a line in the console. Without collectives, null.
extern void* (*g_open_device)(const char* name, short path);

// Installs the package in an archive. Does nothing until packages start.
extern long (*g_open_package)(const char* name, short path);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
