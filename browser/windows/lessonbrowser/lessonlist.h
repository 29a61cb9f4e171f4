// "lessonlist": the box in the lesson browser that lists lessons, with their covers. Main thread.
#pragma once

#include "browser/lessons/lesson.h"
#include "zub/jbox.h"

#include <vector>

class LessonListComponent;
template <class> class ShownInViews;

struct lessonlist {
    _jbox box;
    std::vector<lesson*>* lessons; // as they are shown, without being owned
    ShownInViews<LessonListComponent>* components;
};

void lessonlist_initclass();
void lessonlist_show(_jbox* box, std::vector<lesson*> lessons); // in place of the former ones

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
