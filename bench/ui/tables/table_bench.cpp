// Tables that ask their client for every cell, against tables that have it all at hand.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/jdataview.h"
#include "zub/class.h"
#include "zub/object.h"

#include <algorithm>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr int columns = 10, rows = 50, width = 90, height = 18, header = 22;

// Holds nothing but the object header: the texts are found by row number in s_texts, so one set of
// texts serves whichever client asks.
struct benchclient {
    object header;
};

std::vector<std::string> s_texts; // of the rows

// Rows are numbers from 1 passed as pointers, so that no row is null: row 1 is s_texts[0]. The
// index isn't checked, so fill_texts() must have made at least as many texts as the table has
// rows.
void getcelltext(benchclient*, symbol*, void* row, char* text, long size) {
    const std::string& known = s_texts[(long)row - 1];
    // Writes at most size bytes. The longest text, "Row " with ten digits, takes 15 of them with
    // its ending zero.
    memcpy(text, known.c_str(), std::min<size_t>(known.size() + 1, size));
}

void start() {
    start_patchers();
    [[maybe_unused]] static const bool started = [] {
        // JUCE doesn't take ownership of a default look and feel, so this one stays for the whole
        // run. It is set once, after the framework has started.
        juce::LookAndFeel::setDefaultLookAndFeel(new ZubLookAndFeel);
        return true;
    }();
}

_jdataview* new_table(long count, int columnCount) {
    start();
    // The class is made once and shared by all tables, while each table gets a client object of
    // its own.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("benchclient", nullptr, nullptr, sizeof(benchclient), nullptr, 0);
        class_addmethod(made, (method)getcelltext, "getcelltext", ATYPE_CANT, 0);
        return made;
    }();
    _jdataview* const table = jdataview_new();
    jdataview_setclient(table, object_alloc(c));
    // The columns are named "c0", "c1" and so on; sort_table() sorts by the first of these names.
    for (int i = 0; i < columnCount; ++i) {
        _jcolumn* const column =
            jdataview_addcolumn(table, gensym(("c" + std::to_string(i)).c_str()), nullptr);
        jcolumn_setwidth(column, width);
    }
    std::vector<void*> all(count);
    for (long i = 0; i < count; ++i)
        all[i] = (void*)(i + 1);
    jdataview_addrows(table, count, all.data());
    return table;
}

// --- Painting

void fill_texts(long count) {
    // The fixed seed gives the same texts in each run, and to both sides of a comparison.
    std::mt19937 random(1);
    s_texts.resize(count);
    for (std::string& text : s_texts)
        text = "Row " + std::to_string(random());
}

void paint(benchmark::State& state, juce::Component& table) {
    // 10 * 90 wide and 22 + 50 * 18 = 922 high: room for the header and all rows, so no cell is
    // left out for lack of space.
    table.setSize(columns * width, header + rows * height);
    const juce::Image image(juce::Image::ARGB, table.getWidth(), table.getHeight(), true);
    for (auto _ : state) {
        juce::Graphics g(image);
        table.paintEntireComponent(g, true);
    }
}

void paint_table(benchmark::State& state) {
    fill_texts(rows);
    _jdataview* const data = new_table(rows, columns);
    jdataview_patchervis(data, nullptr, nullptr);
    paint(state, *jdataview_firstview(data));
    object_free(data);
}

struct FlatModel : juce::TableListBoxModel {
    int getNumRows() override { return rows; }
    void paintRowBackground(juce::Graphics& g, int row, int w, int h, bool) override {
        g.setColour(row & 1 ? juce::Colours::white : juce::Colours::whitesmoke);
        g.fillRect(0, 0, w, h);
    }
    void paintCell(juce::Graphics& g, int row, int, int w, int h, bool) override {
        g.setColour(juce::Colours::black);
        g.setFont(font);
        g.drawText(s_texts[row], 4, 0, w - 4, h, juce::Justification::centredLeft, true);
    }
    // Made once with the model, so that painting a cell doesn't look for a font. The model in turn
    // is made after start().
    const juce::Font font = interface_font(14);
};

void paint_flat(benchmark::State& state) {
    start();
    fill_texts(rows);
    FlatModel model;
    juce::TableListBox table("", &model);
    table.setRowHeight(height);
    table.setHeaderHeight(header);
    // Counts from 1, since JUCE doesn't allow 0 as the id of a column.
    for (int i = 1; i <= columns; ++i)
        table.getHeader().addColumn("c" + juce::String(i), i, width);
    paint(state, table);
}

// --- Sorting

constexpr long many = 100000;

void sort_table(benchmark::State& state) {
    fill_texts(many);
    _jdataview* const data = new_table(many, 1);
    std::vector<void*> all(many);
    for (long i = 0; i < many; ++i)
        all[i] = (void*)(i + 1);
    for (auto _ : state) {
        // Sorting leaves the rows in order, so each pass puts them back as they were; otherwise,
        // all but the first would sort what is sorted already. The refill isn't timed.
        state.PauseTiming();
        jdataview_clear(data);
        jdataview_addrows(data, many, all.data());
        state.ResumeTiming();
        jdataview_sort(data, "c0"_sym, 1);
    }
    object_free(data);
}

void sort_texts(benchmark::State& state) {
    fill_texts(many);
    for (auto _ : state) {
        state.PauseTiming();
        // Copied for the same reason: s_texts stays unsorted, and each pass sorts a fresh copy
        // made while the clock stands still.
        std::vector<std::string> texts = s_texts;
        state.ResumeTiming();
        std::stable_sort(texts.begin(), texts.end());
        benchmark::DoNotOptimize(texts.data());
    }
}

} // namespace

YARDSTICK("painting a table of 50 by 10 texts", paint_table, "juce::TableListBox, flat model",
          paint_flat, 1.5);
YARDSTICK("sorting a table of 100,000 texts", sort_table, "std::stable_sort of the texts",
          sort_texts, 2.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
