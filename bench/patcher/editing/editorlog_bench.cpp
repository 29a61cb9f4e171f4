// What logging edits costs the main thread, in a patcher with 10,000 boxes.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "files/paths/writingthread.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/editorlog.h"
#include "patcher/patcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/linklist.h"
#include "zub/path.h"

#include <nlohmann/json.hpp>

#include <cstdlib>
#include <filesystem>
#include <string>

extern short g_editorlogs_folder;

static constexpr int box_count = 10000;

static _jpatcher* document() {
    static _jpatcher* const patcher = [] {
        _jpatcher* const x = new_benchpatcher();
        atom argument;
        atom_setobj(&argument, x);
        for (int i = 0; i < box_count; ++i)
            object_new_typed("box"_sym, "benchbox"_sym, 1, &argument);
        static char place[] = "/tmp/zub_bench.XXXXXX";
        char pathname[PATH_NAME_SIZE] = "", rest[FILE_NAME_SIZE];
        t_pathid folder = 0;
        if (!mkdtemp(place) || path_fromabsolutesystempath(place, pathname) ||
            path_frompathname(pathname, &folder, rest))
            abort();
        g_editorlogs_folder = folder;
        x->filename = "song.zubpat"_sym;
        x->path = folder;
        atexit([] {
            writing_finish();
            std::filesystem::remove_all(place);
        });
        return x;
    }();
    return patcher;
}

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
        editorlog_writewaiting();
    }
    writing_finish();
}

// What the log says of them, as a text: the step, and its undoing.
static void dump(benchmark::State& state) {
    for (auto _ : state) {
        nlohmann::json list = nlohmann::json::array();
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

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
