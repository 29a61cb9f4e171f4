// One more line in a long list, as the console adds them.
#include "bench/support/yardstick.h"
#include "bench/ui/support/framework.h"
#include "ui/lists/IrregularListBox.h"

namespace {

// Painting does nothing, so what is measured is the list's own bookkeeping for a new row.
struct UnevenModel : juce::IrregularListBoxModel {
    int getNumRows() override { return rows; }
    // Rows have 1, 2, 3 or 4 lines in turn: row 6 has 1 + 6 % 4 = 3. A row's place therefore can't
    // be had by multiplying its number by one height.
    int getLinesForRow(int row) override { return 1 + row % 4; }
    void paintListBoxItem(int, juce::Graphics&, int, int, bool) override {}
    int rows = 0;
};

struct FlatModel : juce::ListBoxModel {
    int getNumRows() override { return rows; }
    void paintListBoxItem(int, juce::Graphics&, int, int, bool) override {}
    int rows = 0;
};

void add_uneven(benchmark::State& state, int rows) {
    start_framework();
    UnevenModel model;
    juce::IrregularListBox list("", &model);
    list.setVisible(true);
    list.setSize(400, 600);
    model.rows = rows;
    list.updateContent();
    // The list is told the old count, which is the index of the new row, while getNumRows()
    // already returns one more: from 100 rows, the first pass hands over 100 and the model then
    // has 101.
    for (auto _ : state)
        list.updateContent(model.rows++);
}

void add_to_many(benchmark::State& state) {
    add_uneven(state, 100000);
}
void add_to_few(benchmark::State& state) {
    add_uneven(state, 100);
}

void add_flat(benchmark::State& state) {
    start_framework();
    FlatModel model;
    juce::ListBox list("", &model);
    list.setVisible(true);
    list.setSize(400, 600);
    model.rows = 100000;
    list.updateContent();
    for (auto _ : state) {
        // Here the list gets no hint about which row is new.
        ++model.rows;
        list.updateContent();
    }
}

} // namespace

YARDSTICK("adding a row to 100,000 of different heights", add_to_many, "to 100 of them", add_to_few,
          1.5);
YARDSTICK("adding a row to 100,000 of different heights", add_to_many,
          "juce::ListBox, equal heights", add_flat, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
