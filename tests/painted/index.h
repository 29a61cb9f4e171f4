// Puts a small index of files behind the file browser, and a text about one class, until the
// program ends: it has none of its own (browser/search/sources.h).
#pragma once

void make_index();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
