// Path names relative to a folder: "." for itself, "./" inside it, "../" above it. They still lead
// there after both were moved together.
#pragma once

extern "C" {
long path_torelativepath(short basefolder, const char* pathname, char* relative);
long path_fromrelativepath(short basefolder, const char* relative, char* name, short* folder,
                           long create);
long path_isrelativepath(const char* pathname);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
