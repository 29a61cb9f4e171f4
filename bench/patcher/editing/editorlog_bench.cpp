// What logging edits costs the main thread, in a patcher with 10,000 boxes, and how long they take
// to come back after a crash.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "files/paths/writingthread.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/path.h"

#include <nlohmann/json.hpp>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Times both ends of the log of edits: writing down 10,000 recorded moves, with nlohmann::json
// making a similar text as the yardstick, and restoring patchers from a log, at two sizes. The
// patchers come from new_document(), which on first use points this variable at a temporary folder
// and gives each patcher a file name there. log_of_changes() makes a log and returns its text, and
// recover() writes that text out again for each pass. Writes may still be waiting after a call
// returns, so writing_finish() has to come before a log is read or the folder removed.
extern short g_editorlogs_folder;

static constexpr int box_count = 10000;

// An array that can be written to, because mkdtemp() replaces the six X with the name it has
// chosen. That works only once, so make_folder() mustn't run twice.
static char s_place[] = "/tmp/zub_bench.XXXXXX"; // of the logs

static void make_folder() {
    char pathname[PATH_NAME_SIZE] = "", rest[FILE_NAME_SIZE];
    t_pathid folder = 0;
    if (!mkdtemp(s_place) || path_fromabsolutesystempath(s_place, pathname) ||
        path_frompathname(pathname, &folder, rest))
        abort();
    g_editorlogs_folder = folder;
    std::ofstream(std::filesystem::path(s_place) / "song.zubpat"); // else logs hold all of it
    // Waiting writes are finished first, as they still need the folder.
    atexit([] {
        writing_finish();
        std::filesystem::remove_all(s_place);
    });
}

static _jpatcher* new_document(int boxes) {
    _jpatcher* const x = new_benchpatcher();
    atom argument;
    atom_setobj(&argument, x);
    for (int i = 0; i < boxes; ++i)
        object_new_typed("box"_sym, "benchbox"_sym, 1, &argument);
    // 0 means that the folder hasn't been made yet.
    if (!g_editorlogs_folder)
        make_folder();
    x->filename = "song.zubpat"_sym;
    x->path = g_editorlogs_folder;
    return x;
}

static _jpatcher* document() {
    // Lives as long as the process, so the nudges add up: each pass finds the boxes one unit
    // further right.
    static _jpatcher* const patcher = new_document(box_count);
    return patcher;
}

// Moves every box one unit to the right as a single recorded transaction, which gives the log
// 10,000 moves to write.
static void nudge(_jpatcher* x) {
    jpatchercontroller_begintransaction(x->controller, "nudge");
    for (const linklistelem* e = x->boxes->head; e; e = e->next) {
        atom which;
        atom_setobj(&which, e->thing);
        _rect to = ((_jbox*)e->thing)->patching_rect;
        ++to.x;
        jpatchercontroller_setboxrect(x->controller, SETBOXRECT_RECORD, &which, "patching_rect"_sym,
                                      &to);
    }
    jpatchercontroller_endtransaction(x->controller);
}

static void log_nudge(benchmark::State& state) {
    _jpatcher* const x = document();
    for (auto _ : state) {
        state.PauseTiming();
        nudge(x);
        state.ResumeTiming();
        // The only timed call: the edits were made while the clock stood still, and the wait for
        // the files comes after the loop.
        editorlog_writewaiting();
    }
    writing_finish();
}

// What the log says of them, as a text: the step, and its undoing.
static void dump(benchmark::State& state) {
    for (auto _ : state) {
        nlohmann::json list = nlohmann::json::array();
        // 20,000 entries, as each of the 10,000 boxes has one for the step and one for its
        // undoing. Building the list is timed along with turning it into text.
        for (long i = 0; i < 2 * box_count; ++i)
            list.push_back({{"message", "setboxrect"},
                            {"arguments",
                             {"patching_rect",
                              1,
                              {{"type", "jbox"}, {"id", "obj-" + std::to_string(i)}},
                              double(i),
                              20.,
                              60.,
                              22.}}});
        benchmark::DoNotOptimize(list.dump(1));
    }
}

YARDSTICK("logging 10,000 moved boxes", log_nudge, "nlohmann::json", dump, 1.0);

// What each box holds has changed without a step.
static std::string log_of_changes(int boxes) {
    _jpatcher* const x = new_document(boxes);
    for (const linklistelem* e = x->boxes->head; e; e = e->next) {
        // Sets the text directly, without a transaction, so the next call has to report that the
        // box has changed.
        jbox_set_annotation((_jbox*)e->thing, "changed");
        jbox_contentschanged((_jbox*)e->thing);
    }
    // The order matters: first all changes are handed over, then the writes are waited for, and
    // only then is the file complete enough to read. Its name must be asked for while x still
    // exists.
    editorlog_writeall();
    writing_finish();
    char name[FILE_NAME_SIZE] = "";
    jpatchercontroller_getlogfilepath(x->controller, nullptr, name);
    std::ifstream file(std::filesystem::path(s_place) / name);
    std::string text{std::istreambuf_iterator<char>(file), {}};
    object_free(x);
    return text;
}

template <int boxes> static void recover(benchmark::State& state) {
    static const std::string log = log_of_changes(boxes);
    for (auto _ : state) {
        state.PauseTiming();
        _jpatcher* const x = new_document(boxes);
        // The stream is a temporary that closes at the end of this statement, so the whole log is
        // in the file before the restore begins.
        std::ofstream(std::filesystem::path(s_place) / "crashed") << log;
        jpatchercontroller_setlogfilename(x->controller, "crashed");
        state.ResumeTiming();
        jpatchercontroller_restorependingchanges(x->controller);
        state.PauseTiming();
        // Looks at every box with the clock stopped, since a restore that skipped some would seem
        // fast.
        for (const linklistelem* e = x->boxes->head; e; e = e->next)
            if (const char* const text = ((const _jbox*)e->thing)->annotation;
                !text || strcmp(text, "changed") != 0)
                abort();
        object_free(x);
        // Waits here so that writes left over from this pass don't run during the next one's
        // timing.
        writing_finish();
        state.ResumeTiming();
    }
}

// With four times the boxes, time that grows with their number gives a ratio near 4, while a
// search through all boxes for each box would bring it towards 16.
YARDSTICK("recovery of 4,000 changed boxes", recover<4000>, "of 1,000", recover<1000>, 6.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
