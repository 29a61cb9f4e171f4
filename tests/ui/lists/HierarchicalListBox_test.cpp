#include "kernel/object/symbol_literal.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/tables/support/table.h"
#include "ui/lists/HierarchicalListBox.h"

#include <string>
#include <vector>

namespace {

struct Section {
    std::string name;
    int rows;
    bool open = true, header = true, all = false, selectable = false;
};

// Colours of the theme, as lists in the program have them.
struct Model : HierarchicalListBoxModel {
    int getNumSections() override { return (int)sections.size(); }
    void* getSectionAtIndex(int i) override { return &sections[i]; }
    static Section& of(void* section) { return *(Section*)section; }
    bool isSectionOpen(void* s) override { return of(s).open; }
    void sectionSetOpen(void* s, bool open) override { of(s).open = open; }
    bool sectionShowsAll(void* s) override { return of(s).all; }
    void sectionSetShowsAll(void* s, bool all) override { of(s).all = all; }
    bool isSectionHeaderVisible(void* s) override { return of(s).header; }
    bool sectionHeaderIsSelectable(void* s) override { return of(s).selectable; }
    int getNumRowsForSection(void* s) override { return of(s).rows; }
    juce::String getSectionHeaderName(void* s) override { return of(s).name; }
    void getSectionItem(void* s, int row, juce::Image&, juce::Image*, juce::String& text,
                        juce::String& detail) override {
        text = of(s).name + std::to_string(row);
        detail = "detail";
    }
    bool getSelectionIsCircular() override { return circular; }
    bool getTopIsSelectable() override { return top; }
    void topWasSelected() override { heard += "top "; }
    void sectionItemClicked(void* s, int row, const juce::MouseEvent&) override {
        heard += "click " + of(s).name + std::to_string(row) + " ";
    }
    void sectionItemDoubleClicked(void* s, int row, const juce::MouseEvent&) override {
        heard += "double " + of(s).name + std::to_string(row) + " ";
    }
    void selectedRowsChangedInSection(void* s, int row) override {
        heard += "select " + of(s).name + std::to_string(row) + " ";
    }
    void sectionOpeningChanged(void*) override {
        if (closes)
            closes();
    }
    juce::String getSectionDragSourceDescription(void* s, juce::SparseSet<int> rows) override {
        return of(s).name + std::to_string(rows[0]) + "+" + std::to_string(rows.size());
    }
    juce::Colour getSectionHeaderBackgroundColour(void*, bool) override {
        return interface_color("inspector_header_background"_sym);
    }
    juce::Colour getSectionHeaderTextColour(void*, bool) override {
        return interface_color("zubwindow_posttext"_sym);
    }
    juce::Colour getSectionItemTextColour(void*, int, bool) override {
        return interface_color("zubwindow_posttext"_sym);
    }
    juce::Colour getSectionItemBackgroundColour(void*, int row, bool selected) override {
        return interface_color(selected  ? "inspector_selectedrow"_sym
                               : row % 2 ? "inspector_background"_sym
                                         : "refbar_stripe2"_sym);
    }

    std::vector<Section> sections;
    bool circular = true, top = false;
    std::string heard;
    std::function<void()> closes;
};

class SectionedList : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        list = std::make_unique<HierarchicalListBox>("", &model);
    }
    void TearDown() override {
        list = nullptr;
        TableTest::TearDown();
    }
    void fill(std::vector<Section> sections) {
        model.sections = std::move(sections);
        list->updateContent();
    }
    // The rows that the arrow key stops at, beginning behind `row`.
    std::string stops(int row, int key, int times) {
        list->selectRow(row);
        std::string rows;
        while (times--) {
            list->otherKeyPressed(juce::KeyPress(key), list->getSelectedRow());
            rows += std::to_string(list->getSelectedRow()) + " ";
        }
        return rows;
    }

    Model model;
    std::unique_ptr<HierarchicalListBox> list;
};

TEST_F(SectionedList, OpensClosesAndShowsMore) {
    fill({{"a", 25}, {"b", 20}, {"c", 3, true, false}});
    ListWindow window(*list, 300, 200);
    EXPECT_EQ(list->getNumRows(), 21 + 21 + 3);
    window.click(100, 10); // behind the triangle: all rows
    EXPECT_EQ(list->getNumRows(), 26 + 21 + 3);
    window.click(100, 10);
    EXPECT_EQ(list->getNumRows(), 21 + 21 + 3);
    window.click(17, 10);
    EXPECT_EQ(list->getNumRows(), 1 + 21 + 3);
    window.click(100, 30); // twenty rows are shown anyhow
    EXPECT_EQ(list->getNumRows(), 1 + 21 + 3);
    window.double_click(100, 30);
    EXPECT_EQ(list->getNumRows(), 1 + 1 + 3);
    window.double_click(100, 50);
    EXPECT_EQ(model.heard, "select c0 click c0 click c0 double c0 ");
    list->setHeaderOpen(&model.sections[2], false); // nothing is left of it
    EXPECT_EQ(list->getNumRows(), 2);
}

TEST_F(SectionedList, KeepsItemsSelectedThatMove) {
    fill({{"a", 25}, {"b", 3}});
    list->selectRow(23); // behind a's header and twenty rows, and b's header
    EXPECT_EQ(std::exchange(model.heard, ""), "select b1 ");
    list->toggleMoreOrLess(&model.sections[0]);
    EXPECT_EQ(list->getSelectedRow(), 28);
    list->setHeaderOpen(&model.sections[0], false);
    EXPECT_EQ(list->getSelectedRow(), 3);
    list->setHeaderOpen(&model.sections[0], true);
    EXPECT_EQ(list->getSelectedRow(), 28);
    list->setHeaderOpen(&model.sections[1], false);
    EXPECT_EQ(list->getNumSelectedRows(), 0);
    EXPECT_EQ(model.heard, "");
}

TEST_F(SectionedList, FindsRowsBothWays) {
    fill({{"a", 2}, {"b", 0, true, false}, {"c", 5, false}, {"d", 4, true, false}});
    const struct {
        int listRow;
        const char* section; // "" for none
        int row;
        bool header;
    } cases[] = {{0, "a", -1, true}, {2, "a", 1, false}, {3, "c", -1, true}, {4, "d", 0, false},
                 {7, "d", 3, false}, {8, "", 99, false}, {-1, "", 99, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.listRow);
        void* section = this;
        int row = 99, back = -1;
        bool header = true;
        list->rowToSectionAndRow(c.listRow, &section, row, header);
        EXPECT_EQ(section ? Model::of(section).name : "", c.section);
        EXPECT_EQ(row, c.row);
        EXPECT_EQ(header, c.header);
        list->sectionAndRowToRow(section, row, back);
        EXPECT_EQ(back, section ? c.listRow : 0);
    }
    juce::SparseSet<int> rows;
    rows.addRange({5, 7});
    EXPECT_EQ(list->getDragSourceDescription(rows).toString(), "d1+2");
}

TEST_F(SectionedList, StepsOverHeaders) {
    using juce::KeyPress;
    fill({{"a", 1}, {"b", 9, false}, {"c", 2}}); // 0 a, 1, 2 b, 3 c, 4, 5
    EXPECT_EQ(stops(1, KeyPress::downKey, 4), "4 5 1 4 ");
    EXPECT_EQ(stops(4, KeyPress::upKey, 3), "1 5 4 ");
    model.sections[1].selectable = true;
    EXPECT_EQ(stops(1, KeyPress::downKey, 2), "2 4 ");
    model.circular = false;
    EXPECT_EQ(stops(4, KeyPress::downKey, 3), "5 5 5 ");
    EXPECT_EQ(stops(2, KeyPress::upKey, 2), "1 1 ");
    model.top = true;
    model.heard.clear();
    EXPECT_EQ(stops(4, KeyPress::downKey, 2), "5 5 ");
    EXPECT_EQ(stops(1, KeyPress::upKey, 1), "-1 ");
    model.circular = true;
    EXPECT_EQ(stops(5, KeyPress::downKey, 1), "-1 ");
    EXPECT_EQ(model.heard, "select c0 select c1 select a0 top select c1 top ");
    model.top = false;
    fill({{"a", 1, false}, {"b", 9, false}}); // nothing to stop at
    EXPECT_EQ(stops(0, KeyPress::downKey, 1) + stops(1, KeyPress::upKey, 1), "0 1 ");
    fill({});
    EXPECT_EQ(stops(0, KeyPress::downKey, 1) + stops(0, KeyPress::upKey, 1), "-1 -1 ");
}

TEST_F(SectionedList, ScrollsToASection) {
    fill({{"a", 18}, {"b", 18}, {"c", 18}});
    ListWindow window(*list, 300, 200);
    list->scrollToSectionHeader(&model.sections[1]);
    EXPECT_EQ(list->getRowContainingPosition(5, 0), 19);
    list->scrollToSectionHeader(&model.sections[0]);
    EXPECT_EQ(list->getRowContainingPosition(5, 0), 0);
}

TEST_F(SectionedList, SurvivesAModelThatClosesIt) {
    fill({{"a", 3}});
    model.closes = [&] { list = nullptr; };
    list->toggleHeaderOpen(&model.sections[0]);
    EXPECT_EQ(list, nullptr);
}

TEST_F(SectionedList, FollowsTheTheme) {
    fill({{"a", 25}, {"b", 1, false}});
    for (const char* theme : {"default", "light"}) {
        SCOPED_TRACE(theme);
        load_theme(theme);
        ListWindow window(*list, 300, 200);
        list->selectRow(3);
        const juce::Image image = window.picture();
        save(image, ("sections-" + std::string(theme) + ".png").c_str());
        const auto ground = [&](int row) { return image.getPixelAt(200, 20 * row + 2); };
        EXPECT_EQ(ground(0), interface_color("inspector_header_background"_sym));
        EXPECT_EQ(ground(1), interface_color("refbar_stripe2"_sym));
        EXPECT_EQ(ground(2), interface_color("inspector_background"_sym));
        EXPECT_EQ(ground(3), interface_color("inspector_selectedrow"_sym));
        const auto marks = [&](juce::Rectangle<int> area) {
            int count = 0;
            for (int y = area.getY(); y < area.getBottom(); ++y)
                for (int x = area.getX(); x < area.getRight(); ++x)
                    count += image.getPixelAt(x, y) != image.getPixelAt(area.getX(), area.getY());
            return count;
        };
        EXPECT_GT(marks({2, 2, 18, 16}), 20);    // the triangle
        EXPECT_GT(marks({26, 2, 40, 16}), 20);   // the title
        EXPECT_GT(marks({220, 2, 60, 16}), 20);  // "Show More"
        EXPECT_GT(marks({36, 22, 100, 16}), 20); // an item
        EXPECT_EQ(marks({2, 22, 30, 16}), 0);    // without an icon
        EXPECT_EQ(marks({220, 22, 60, 16}), 0);
    }
    ListWindow narrow(*list, 90, 200); // no room for "Show More", which a click still does
    const juce::Image image = narrow.picture();
    EXPECT_EQ(image.getPixelAt(88, 10), image.getPixelAt(88, 2));
    narrow.click(70, 10);
    EXPECT_EQ(list->getNumRows(), 27);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
