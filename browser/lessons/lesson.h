// Lessons: a patcher to work in, with pages or a film beside it that tell what to do. A file
// ".zublesson" names them, and the steps. Main thread.
//
// Lessons of packages belong to the registry (registry.h), others to nobody: they go with the
// patcher that was opened for them. One whose patcher is open is never freed before that.
#pragma once

#include "zub/base.h"
#include "zub/path.h"

#include <cstdint>
#include <vector>

typedef struct _dictionary _dictionary;
struct _jpatcher;
struct _patcherview;
struct datetime;
struct t_jsurface;
struct _jrgba;

struct lessonstep {
    double start, stop; // milliseconds in the film; -1: its end
    const char *description, *comment;
    int64_t number;
    symbol* name; // the page: a file of the lesson, or an address
};

struct lesson {
    object header;
    void* obex;
    _dictionary* file; // holds all texts
    int64_t stepcount;
    int64_t ismovie;
    lessonstep* steps;
    const char* description;
    int64_t minutes; // 0: nobody knows
    int64_t level;   // 0 to 2
    int64_t sequence;
    symbol* filename;
    t_pathid folder;
    symbol* coverimage; // or null
    symbol* id;
    symbol* title;
    symbol *startpatcher, *endpatcher; // or null
    symbol* movie;
    _jpatcher* workpatcher; // while it is open
    _patcherview* workview; // its first one, as long as it lives
    object* window;         // the player, or null
    symbol *html, *htmlintro;
    t_pathid content;           // the folder of the pages; 0 until it was looked for
    int64_t minwidth, maxwidth; // of the sidebar; 0: any
    int8_t completed;           // since its patcher was opened
    int8_t isnew;
    int8_t listed; // the registry owns it
    int8_t silenced; // until somebody comes back to its window
    t_jsurface* cover;
};

enum LessonState { LESSON_TODO, LESSON_STARTED, LESSON_COMPLETED, LESSON_INPROGRESS };

extern "C" {
// The lesson in a file, or null after a line in the console. With `show` its patcher opens, or
// comes to the front: the answer is the lesson that has it, or null when there is none.
void* lesson_open(const char* name, short path, long show);
void lesson_fromdictionary(lesson* x, _dictionary* d); // which it owns from then on
void lesson_show(lesson* x);

// 1 with the date when it was opened or completed.
long lesson_status(lesson* x, datetime* date, long* state);
void lesson_addevent(lesson* x, long completed);
const char* lesson_statetext(long state); // translated
void lesson_colorforstate(long state, _jrgba* color);

long lesson_hastopic(const lesson* x, const symbol* topic);
long lesson_resolvecontenturl(lesson* x); // 0 when there is a folder with pages

// Sends "lesson_status_changed" with a lesson, or null when all may have changed.
void* lesson_getheadmaster();
void lesson_statuschanged(lesson* x);

void zub_openlesson(void* zub, symbol* message, long count, atom* atoms);
// In a patcher that came back after a crash: the lesson's file, the patcher's id and the step.
void zub_resumelesson(void*, symbol*, long count, atom* atoms);
}

std::vector<symbol*> lesson_topics(const lesson* x);
lesson* lesson_inprogress(const lesson* x); // the one, of the same file, whose patcher is open
void lesson_loadcover(lesson* x);

// Opens one of the lesson's patchers, which lies beside the others or anywhere on the search path.
// An open one comes to the front when `reuse` is set.
void* lesson_loadpatcher(lesson* x, const symbol* name, bool reuse);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
