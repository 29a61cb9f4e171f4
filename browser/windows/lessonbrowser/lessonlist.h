// "lessonlist": the box in the lesson browser that lists lessons, with their covers. Main thread.
#pragma once

#include "browser/lessons/lesson.h"
#include "zub/jbox.h"

#include <vector>

class LessonListComponent;
template <class> class ShownInViews;

struct lessonlist {
    _jbox box;
    object* browser; // whose lessons it lists; or null
    ShownInViews<LessonListComponent>* components;
};

void lessonlist_initclass();
const std::vector<lesson*>& lessonlist_lessons(const lessonlist* x);

// What stands in a row, or false when there is none. The texts hold until the next call.
struct lessonrow {
    t_jsurface* cover; // or null
    const char *title, *description, *status, *date;
    long state;
    bool isnew;
};
bool lessonlist_row(const lessonlist* x, long row, lessonrow* found);
void lessonlist_itemclicked(lessonlist* x, long row); // opens its lesson
void lessonlist_gototop(lessonlist* x);

// As they are shown, without being owned.
const std::vector<lesson*>& lessonbrowser_lessons(const object* browser);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
