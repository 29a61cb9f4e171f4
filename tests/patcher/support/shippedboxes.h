// The object classes that ship as plug-ins, for tests that need more than placeholders for them.
#pragma once

void load_shippedboxes();  // once a process, after start_objects
void load_soundingboxes(); // the audio engine and its classes, the same

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
