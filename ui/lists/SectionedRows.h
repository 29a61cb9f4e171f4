// How the rows of lists and tables with sections are counted: for each section its header, when it
// shows one, then its items, while it is open. A long section may show only its first items.
//
// Sections are pointers of the model's, compared by identity.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <optional>

template <class Model> class SectionedRows {
public:
    struct Place {
        void* section = nullptr; // null: no section has that row
        int row = 0;             // of its items; -1 for the header
        bool header = false;
    };

    explicit SectionedRows(Model& sectionModel) : model(sectionModel) {}

    int count(void* section) const {
        const int header = model.isSectionHeaderVisible(section) ? 1 : 0;
        if (!model.isSectionOpen(section))
            return header;
        const int items = model.getNumRowsForSection(section);
        const int few = model.getSectionDefaultShowingItemCount(section);
        return header +
               (few != 0 && !model.sectionShowsAll(section) ? std::min(items, few) : items);
    }

    int count() const {
        int all = 0;
        for (int i = 0; i < model.getNumSections(); ++i)
            all += count(model.getSectionAtIndex(i));
        return all;
    }

    Place find(int listRow) const {
        int start = 0;
        for (int i = 0; i < model.getNumSections() && listRow >= start; ++i) {
            void* const section = model.getSectionAtIndex(i);
            const int end = start + count(section);
            if (listRow < end) {
                const bool hasHeader = model.isSectionHeaderVisible(section);
                return {section, listRow - start - (hasHeader ? 1 : 0),
                        hasHeader && listRow == start};
            }
            start = end;
        }
        return {};
    }

    // Nothing for an unknown section.
    std::optional<int> listRow(void* section, int row) const {
        int start = 0;
        for (int i = 0; i < model.getNumSections(); ++i) {
            void* const one = model.getSectionAtIndex(i);
            if (one == section)
                return start + row + (model.isSectionHeaderVisible(section) ? 1 : 0);
            start += count(one);
        }
        return {};
    }

    // Counted within their section. All of them should lie in one: the last one's is told.
    juce::SparseSet<int> convert(const juce::SparseSet<int>& listRows, void** section) const {
        juce::SparseSet<int> rows;
        *section = nullptr;
        for (int i = 0; i < listRows.getNumRanges(); ++i) {
            const juce::Range<int> range = listRows.getRange(i);
            const Place place = find(range.getStart());
            *section = place.section;
            rows.addRange({place.row, place.row + range.getLength()});
        }
        return rows;
    }

    // The next row that can be selected, up (-1) or down (1) from the first selected one. Past the
    // ends the selection goes on at the other one, or leaves the list for what is above it.
    void step(juce::ListBox& list, int direction, bool circular, bool topIsSelectable) const {
        const int rows = count(), current = list.getSelectedRow(0);
        if (current < 0 && direction < 0 && !circular)
            return;
        int row = current < 0 && direction < 0 ? rows - 1 : current + direction;
        for (int steps = 0; rows > 0 && steps <= rows; ++steps, row += direction) {
            if (row < 0 || row >= rows) {
                if (topIsSelectable && (row < 0 || circular)) {
                    list.deselectAllRows();
                    model.topWasSelected();
                    return;
                }
                if (!circular)
                    return;
                row = row < 0 ? rows - 1 : 0;
            }
            if (row == current)
                return;
            const Place place = find(row);
            if (!place.header || model.sectionHeaderIsSelectable(place.section)) {
                list.selectRow(row, false, true);
                return;
            }
        }
    }

    void scrollToHeader(juce::ListBox& list, void* section) const {
        const int beyond = count() - list.getNumRowsOnScreen();
        const int header = model.isSectionHeaderVisible(section) ? 1 : 0;
        list.setVerticalPosition(beyond > 0 ? listRow(section, -header).value_or(0) / (double)beyond
                                            : 0);
    }

private:
    Model& model;
};

// Shows in a header of this height whether the section is open.
inline void paint_disclosure_triangle(juce::Graphics& g, int height, bool open,
                                      juce::Colour colour) {
    const float middle = (float)height / 2;
    juce::Path triangle;
    if (open)
        triangle.addTriangle(9, middle - 4, 13.5f, middle + 4, 18, middle - 4);
    else
        triangle.addTriangle(10, middle - 4.5f, 17, middle, 10, middle + 4.5f);
    g.setColour(colour);
    g.fillPath(triangle);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
