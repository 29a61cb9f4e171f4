// Reading the texts of a translation. Their files come from anywhere.
#pragma once

struct _hashtab;

// Whether two formats take the same arguments, so that one may stand for the other.
bool same_conversions(const char* a, const char* b);

// Store pairs of symbols. The first kind of file has two quoted texts after each other, with
// anything in between; the second has comma-separated lines.
void translation_processfile(_hashtab* texts, const char* text);
void translation_processcsvfile(_hashtab* texts, const char* text);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
