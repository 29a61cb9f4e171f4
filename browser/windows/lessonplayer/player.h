// The lesson's player: its pages or its film, the steps, and what else is to be said. A patcher in
// the sidebar of the patcher in which one works, with which it goes. Main thread.
#pragma once

#include "browser/lessons/lesson.h"

void* lessonplayer_new(lesson* x, _patcherview* workview);

extern "C" {
void lessonwindow_resume(void* window, int64_t step); // -1: nobody has begun yet
// A little later: what called may be the list of lessons, or the card after the last step.
void lessonwindow_showpage(void* window); // in the sidebar, which may show others
void lessonwindow_closeworkpatcher(void* window);
void lessonwindow_saveworkpatcher(void* window);
void lessonwindow_replaylessonvideo(void* window);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
