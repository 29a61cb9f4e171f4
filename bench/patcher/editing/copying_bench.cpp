// Pasting many boxes, and asking what the clipboard holds.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/editing/clipboard.h"
#include "patcher/editing/controller.h"
#include "patcher/fields.h"
#include "zub/jpatchercontroller.h"
#include "zub/jpatchline.h"
#include "zub/json.h"
#include "zub/linklist.h"
#include "zub/loader.h"

#include <string>

// The boxes, connected in a row, as they are copied.
static std::string row_of_boxes(int count) {
    // Both the paste and the file reader make boxes by class name, so the class must be registered
    // before the text is used. The patcher itself isn't needed.
    object_free(new_benchpatcher()); // defines the class
    std::string boxes, lines;
    for (int i = 0; i < count; ++i) {
        const std::string id = "obj-" + std::to_string(i + 1);
        const char* const comma = i ? "," : "";
        // The parentheses make a std::string first, as two character pointers can't be added.
        boxes += comma + (R"({"box": {"id": ")" + id) +
                 R"(", "zubclass": "benchbox", "numinlets": 1, "numoutlets": 2, )"
                 R"("outlettype": ["", ""], "patching_rect": [)" +
                 std::to_string(i % 100 * 60) + ".0, " + std::to_string(i / 100 * 22) +
                 ".0, 60.0, 22.0]}}";
        // Cord i joins obj-i to obj-(i + 1), so the first box brings none and 1,000 boxes have 999
        // cords. The comma is left out before the first cord, at i = 1.
        if (i)
            lines += (i > 1 ? "," : "") +
                     (R"({"patchline": {"source": ["obj-)" + std::to_string(i)) +
                     R"(", 0], "destination": [")" + id + R"(", 0]}})";
    }
    return "{\"boxes\": [" + boxes + "], \"lines\": [" + lines + "]}";
}

static void paste(benchmark::State& state) {
    const std::string text = row_of_boxes(1000);
    // Set once, since each pass pastes the same text into a patcher of its own.
    clipboard_setdata(nullptr, (long)text.size(), CLIPBOARD_TEXT, text.data());
    for (auto _ : state) {
        state.PauseTiming();
        _jpatcher* const patcher = new_benchpatcher();
        state.ResumeTiming();
        jpatchercontroller_paste(jpatcher_get_controller(patcher));
        state.PauseTiming();
        // Checked with the clock stopped: a paste that lost boxes would otherwise just look fast.
        if (linklist_getsize(jpatcher_boxlist(patcher)) != 1000)
            state.SkipWithError("boxes are missing");
        object_free(patcher);
        state.ResumeTiming();
    }
}

static void read_file(benchmark::State& state) {
    // The same boxes and cords as paste() uses, wrapped as a patcher file holds them, so that the
    // two differ only in the way they come in.
    const std::string text = "{\"patcher\": " + row_of_boxes(1000) + "}";
    for (auto _ : state) {
        void* const patcher =
            jpatcher_load_frombuffer(nullptr, 0, text.data(), (long)text.size(), 0, nullptr);
        // Freeing isn't timed here, nor is it in paste().
        state.PauseTiming();
        object_free(patcher);
        state.ResumeTiming();
    }
}

YARDSTICK("paste 1,000 boxes", paste, "reading them from a file", read_file, 1.3);

// What menus ask when they open.
static void ask_clipboard(benchmark::State& state) {
    const std::string text = row_of_boxes(1000);
    clipboard_setdata(nullptr, (long)text.size(), CLIPBOARD_TEXT, text.data());
    // The two answers are added so that the value kept depends on both calls.
    for (auto _ : state)
        benchmark::DoNotOptimize(clipboard_hasdatatype(nullptr, CLIPBOARD_DICTIONARY) +
                                 clipboard_objectcount(nullptr));
}

// The text on the clipboard is over 100,000 bytes long, so if each question read it through again,
// it would take far longer than this copy of 1,000.
static void copy_short_text(benchmark::State& state) {
    const std::string text(1000, 'x');
    for (auto _ : state)
        benchmark::DoNotOptimize(std::string(text));
}

YARDSTICK("what does the clipboard hold?", ask_clipboard, "copying 1,000 bytes", copy_short_text,
          1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
