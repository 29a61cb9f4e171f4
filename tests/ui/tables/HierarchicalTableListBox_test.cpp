// Tables whose long sections show their first rows only: what they draw, and what their model
// hears.
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/tables/support/table.h"
#include "ui/tables/HierarchicalTableListBox.h"

#include <functional>

namespace {

// One section's state, and its identity too: the address of a Part is the void* by which the table
// and its model speak of the section. By default it is open, shows its first rows only, and has a
// title that can't be selected.
struct Part {
    std::string name;
    int rows;
    bool open = true, all = false, selectable = false;
};

// Keeps the state of the sections in parts and writes down in heard what the table tells it. The
// setters store silently; the notices of opening, selection, clicks and keys are recorded in the
// order in which they come, while mere movement of the mouse is left out.
struct Sections : HierarchicalTableListBoxModel {
    static Part& of(void* section) { return *(Part*)section; }
    // Adds one entry that ends in a comma. A row of -2 stands for no row, which leaves -1 free to
    // be written if the table passes it. A click on the second row of a becomes " click a1,", and
    // "top" without a section becomes " top,".
    void hear(const std::string& what, void* section, int row = -2) {
        heard += " " + what + (section ? " " + of(section).name : "") +
                 (row == -2 ? "" : std::to_string(row)) + ",";
    }
    using Mouse = juce::MouseEvent;
    using Text = juce::String;
    using Colour = juce::Colour;

    int getNumSections() override { return (int)parts.size(); }
    // These addresses stay good only while parts isn't resized, so the sections are changed in
    // place and none are added or removed.
    void* getSectionAtIndex(int i) override { return &parts[(size_t)i]; }
    int getNumRowsForSection(void* s) override { return of(s).rows; }
    bool isSectionOpen(void* s) override { return of(s).open; }
    void sectionSetOpen(void* s, bool open) override { of(s).open = open; }
    void sectionOpeningChanged(void* s) override { hear("opening", s); }
    // The numbers make the sections differ: a has 5 rows and keeps 3 back, b has exactly 2 and so
    // nothing more to show, and whole answers 0 despite its 4 rows.
    int getSectionDefaultShowingItemCount(void* s) override {
        return of(s).name == "whole" ? 0 : 2;
    }
    bool sectionShowsAll(void* s) override { return of(s).all; }
    void sectionSetShowsAll(void* s, bool all) override { of(s).all = all; }
    void sectionShowsAllChanged(void* s) override { hear("more or less", s); }
    void topWasSelected() override { hear("top", nullptr); }

    bool isSectionHeaderVisible(void*) override { return true; }
    bool sectionHeaderIsSelectable(void* s) override { return of(s).selectable; }
    bool sectionHeaderDrawsGradient(void* s) override { return of(s).name == "b"; }
    Text getSectionHeaderName(void* s) override { return of(s).name; }
    juce::Image getSectionHeaderIcon(void* s) override {
        return of(s).name == "a" ? juce::Image(juce::Image::ARGB, 8, 8, true) : juce::Image();
    }
    juce::Font getSectionHeaderFont(void*) override { return interface_font(15); }
    Colour getSectionHeaderBackgroundColour(void*, bool selected) override {
        return selected ? juce::Colours::blue : juce::Colours::grey;
    }
    Colour getSectionHeaderTextColour(void*, bool selected) override {
        return selected ? juce::Colours::yellow : juce::Colours::white;
    }
    void getSectionHeaderOutline(bool& top, bool& bottom) override { top = bottom = true; }
    Colour getSectionHeaderOutlineColour(void*, bool) override { return juce::Colours::red; }

    Colour getSectionItemBackgroundColour(void*, int row, bool) override {
        return row % 2 ? juce::Colours::black : juce::Colours::darkgrey;
    }
    void paintSectionRowBackground(juce::Graphics& g, void* s, int row, int, int,
                                   bool selected) override {
        g.fillAll(selected ? juce::Colours::green : getSectionItemBackgroundColour(s, row, false));
    }
    // Writes section, row and column into the cell, such as "b1/2", so that one drawn for the
    // wrong row shows up in the drawing.
    void paintSectionCell(juce::Graphics& g, void* s, int row, int column, int width, int height,
                          bool) override {
        g.setFont(interface_font(14));
        g.setColour(juce::Colours::white);
        g.drawText(of(s).name + std::to_string(row) + "/" + std::to_string(column), 0, 0, width,
                   height, juce::Justification::centredLeft);
    }
    // The model has to dispose of a component that it is handed and doesn't give back; without the
    // delete it would leak.
    juce::Component* refreshComponentForSectionCell(void*, int, int, bool,
                                                    juce::Component* existing) override {
        delete existing;
        return nullptr;
    }
    // Depends on section and column alike, so a width tells what was asked: 51 for column 1 of a,
    // 22 for column 2 of b.
    int getColumnAutoSizeWidthForSection(void* s, int column) override {
        return 10 * of(s).rows + column;
    }
    Text getSectionCellTooltip(void* s, int row, int column) override {
        return of(s).name + std::to_string(row) + " of " + std::to_string(column);
    }

    void sectionCellClicked(void* s, int row, int, const Mouse&) override { hear("click", s, row); }
    void sectionCellDoubleClicked(void* s, int row, int, const Mouse&) override {
        hear("double", s, row);
    }
    void mouseEnteredSectionCell(void*, int, int, const Mouse&) override {}
    void mouseMovedInSectionCell(void*, int, int, const Mouse&) override {}
    void mouseExitedSectionCell(void*, int, int, const Mouse&) override {}
    void backgroundClicked(const Mouse&) override { hear("background", nullptr); }
    void sortOrderChanged(int column, bool forwards) override {
        hear("sort " + std::to_string(column) + (forwards ? " up" : " down"), nullptr);
    }
    void selectedRowsChangedInSection(void* s, int row) override { hear("select", s, row); }
    void allRowsUnselected() override { hear("none", nullptr); }
    Text getSectionDragSourceDescription(void*, const juce::SparseSet<int>&) override { return {}; }

    bool ignoreAllKeyPresses() override { return false; }
    void returnKeyPressedInSection(void* s, int row) override { hear("return", s, row); }
    void deleteKeyPressedInSection(void* s, int row) override { hear("delete", s, row); }
    bool otherKeyPressedInSection(const juce::KeyPress& key, void* s, int row) override {
        hear(key.getTextDescription().toStdString(), s, row);
        return false;
    }
    bool keyPressedWhenNothingSelected(const juce::KeyPress& key) override {
        hear("nobody gets " + key.getTextDescription().toStdString(), nullptr);
        return false;
    }

    std::vector<Part> parts{{"a", 5}, {"b", 2}, {"whole", 4}, {"c", 3, false}};
    std::string heard;
};

} // namespace

using SectionedTable = TableTest;

// The steps run one after the other on the same table, so each begins where the last one left off,
// and moving or dropping one changes what those after it record. After each, the text gains what
// the model heard, the selected rows, the row counts and the changes in the drawing. A single
// comparison at the end judges it all.
TEST_F(SectionedTable, IsAsStoredAfterEachStep) {
    Sections model;
    HierarchicalTableListBox table("", &model);
    table.setLookAndFeel(&look);
    // Header and rows are 20 high, so y 30 falls on the first row, the title of a. While a shows
    // two rows, y 70 is the second of them and y 90 the title of b. x 290 lies to the right of the
    // columns, which end at 220.
    table.setRowHeight(20);
    table.getHeader().addColumn("One", 1, 120);
    table.getHeader().addColumn("Two", 2, 100);
    table.setHeaderHeight(20);
    ListWindow window(table, 300, 400);
    table.updateRows();
    Part* const all = model.parts.data();
    const auto key = [&](int code) { table.keyPressed(juce::KeyPress(code)); };
    const int down = juce::KeyPress::downKey, up = juce::KeyPress::upKey;
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"more of a", [&] { window.click(290, 30); }},
        {"less of it", [&] { window.click(290, 30); }},
        {"its title", [&] { window.click(60, 30); }},
        {"its triangle", [&] { window.click(17, 30); }},
        {"again", [&] { window.click(17, 30); }},
        {"more of b, which has no more", [&] { window.click(290, 90); }},
        {"a row", [&] { window.click(60, 70); }},
        {"twice", [&] { window.double_click(60, 70); }},
        {"down", [&] { key(down); }},
        {"down, over a title", [&] { key(down); }},
        {"up", [&] { key(up); }},
        {"next", [&] { table.selectNext(); }},
        {"previous", [&] { table.selectPrevious(); }},
        {"return", [&] { key(juce::KeyPress::returnKey); }},
        {"delete", [&] { key(juce::KeyPress::deleteKey); }},
        {"nothing selected, and less of a",
         [&] {
             table.deselectAllRows();
             table.toggleMoreOrLess(all);
         }},
        {"all of it", [&] { table.toggleMoreOrLess(all); }},
        {"the last of them", [&] { table.selectRowInSection(all, 4, false, true); }},
        {"the other way round", [&] { table.flipRowSelectionInSection(all, 4); }},
        {"delete for nobody", [&] { key(juce::KeyPress::deleteKey); }},
        {"c opens", [&] { table.toggleHeaderOpen(all + 3); }},
        {"to its title", [&] { table.scrollToSectionHeader(all + 3); }},
        {"to the first of a", [&] { table.scrollToEnsureSectionRowIsOnscreen(all, 0); }},
        {"a title that can be selected",
         [&] {
             // Has to be set before the row is selected, since until now the model has denied that
             // any title can be.
             all->selectable = true;
             table.selectRow(0);
         }},
        {"a section that isn't there",
         [&] {
             // The model never gave out this Part, and it ends with the step. The table mustn't
             // hold on to it: the selection is read right afterwards, and a name would then come
             // from a dead object.
             Part other{"other", 3};
             table.toggleMoreOrLess(&other);
             table.toggleHeaderOpen(&other);
             table.selectRowInSection(&other, 1, false, true);
             table.flipRowSelectionInSection(&other, 1);
         }},
    };
    std::string told, before;
    for (const auto& [name, act] : steps) {
        act();
        handle_messages();
        void* section = nullptr;
        const juce::SparseSet<int> rows = table.getSelectedRowsAndSection(&section);
        // Emptying heard as it is read gives each step its own entries. Whatever came while the
        // table was set up lands in the first step.
        told +=
            std::string(name) + "\n    heard" + std::exchange(model.heard, "") + "\n    selected";
        // The section is looked at only if there are rows, as it may still be null when nothing is
        // selected.
        for (int i = 0; i < rows.size(); ++i)
            told += " " + Sections::of(section).name + std::to_string(rows[i]);
        told += ", rows";
        for (Part& each : model.parts)
            told += " " + std::to_string(table.sectionRowCount(&each));
        const std::string now = drawing_of(table);
        told += "\n" + changes(before, now);
        before = now;
    }
    // Takes every third row, beginning before the first, and goes back from section and place to
    // the row. The 77 shows in the text where the call leaves place alone, and a row without a
    // section gives -1 back.
    for (int row = -1; row < 18; row += 3) {
        void* section = nullptr;
        int place = 77;
        bool header = false;
        const bool found = table.rowToSectionAndRow(row, &section, place, header);
        told += "row " + std::to_string(row) + (found ? " is " : " isn't ") +
                (section ? Sections::of(section).name : "nowhere") + std::to_string(place) +
                (header ? ", a title" : "") + ", back " +
                std::to_string(section ? table.sectionAndRowToRow(section, place) : -1) + "\n";
    }
    for (Part& each : model.parts) { // what it would offer
        for (const bool whole : {false, true}) {
            // Written straight into the model without telling the table, and left at true in the
            // end, so this has to come after everything that asks the table.
            each.all = whole;
            told += each.name + ": " + model.getSectionHeaderShowMoreText(&each).toStdString() +
                    (model.sectionShowsMoreOrLess(&each) ? ", offered\n" : "\n");
        }
    }
    table.setLookAndFeel(nullptr);
    // The names of the steps and the wording of the entries are part of this text, so changing
    // either changes what is compared.
    expect_stored("tests/ui/tables/sections.txt", told);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
