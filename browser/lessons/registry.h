// The lessons of all enabled packages, in the order in which they are listed. Main thread.
#pragma once

#include "browser/lessons.h"
#include "browser/lessons/lesson.h"

#include <span>
#include <vector>

extern "C" {
void lessonbrowser_findlessons(); // adds those of every package
void lesson_checkfolder(t_pathid folder);
void lesson_add(lesson* x);
// Whether a goes first. For equal titles it says so both ways: `linklist_sort` bears that, but
// std::sort doesn't.
long lessonbrowser_sort(const lesson* a, const lesson* b);
void lessonbrowser_getknownlessons();
void lessonbrowser_saveknownlessons(); // from the next start on they aren't new
void lessonbrowser_freelessons();      // at the end
// All topics, by name. The caller frees the array.
void lesson_gettopics(long* count, symbol*** topics);
}

std::span<lesson* const> lessons_listed(); // until the next rescan; looks for them at first

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
