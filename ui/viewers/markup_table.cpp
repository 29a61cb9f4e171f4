/*
 * Keeps the runs of a table by row and cell until all are known, then appends them line by line.
 * Columns exist only as widths: appendTo() measures every cell first, then fills the gap behind
 * each cell but the last of its row with blanks.
 */
#include "ui/viewers/markup_table.h"

#include <algorithm>

void markup_run::appendTo(HypertextComponent& component) const {
    if (islink)
        component.appendLink(text, target, tooltip, font, colour);
    else
        component.appendText(text, font, colour);
}

void MarkupTable::beginCell() {
    if (rows.empty())
        beginRow();
    rows.back().emplace_back();
}

void MarkupTable::add(const markup_run& run) {
    if (rows.empty() || rows.back().empty()) {
        if (run.text.trim().isEmpty())
            return;
        beginCell();
    }
    rows.back().back().push_back(run);
    // A break arrives as a run of its own, since Piece turns the line ends within a text into
    // blanks, so no other text is lost here.
    if (juce::String& text = rows.back().back().back().text; text.containsChar('\r'))
        text = " "; // a line has one height
}

static float width_of(const std::vector<markup_run>& cell) {
    float width = 0;
    for (const markup_run& run : cell)
        width += run.font.getStringWidthFloat(run.text);
    return width;
}

void MarkupTable::appendTo(HypertextComponent& component, const juce::Font& font) const {
    const juce::String fixed = juce::String::charToString(0xa0); // no line ends there
    const float blank = font.getStringWidthFloat(fixed);
    std::vector<float> columns;
    for (const std::vector<Cell>& row : rows)
        for (size_t i = 0; i < row.size(); ++i) {
            columns.resize(std::max(columns.size(), i + 1));
            columns[i] = std::max(columns[i], width_of(row[i]));
        }
    const juce::String before = component.getText();
    if (before.isNotEmpty() && before.getLastCharacter() != '\r')
        component.appendText("\r", font, juce::Colours::black);
    for (const std::vector<Cell>& row : rows) {
        float wanted = 0, reached = 0; // of what the columns so far take
        for (size_t i = 0; i < row.size(); ++i) {
            for (const markup_run& run : row[i])
                run.appendTo(component);
            wanted += columns[i] + 4 * blank;
            reached += width_of(row[i]);
            if (i + 1 == row.size())
                break;
            // Measured against the sum of all columns so far, so that rounding does not add up.
            // With blanks of 5, a column of 40 and a cell of 23, wanted is 60 and reached 23: 37 /
            // 5 gives 7 blanks, reached becomes 58, and the missing 2 go into the next gap. At
            // least 2 keeps count - 2 from being negative.
            const int count = std::max(2, juce::roundToInt((wanted - reached) / blank));
            component.appendText(" " + juce::String::repeatedString(fixed, count - 2) + " ", font,
                                 juce::Colours::black);
            reached += (float)count * blank;
        }
        component.appendText("\r", font, juce::Colours::black);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
