#include "kernel/object/symbol_literal.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/tables/support/table.h"
#include "ui/lists/IrregularListBox.h"

#include <functional>
#include <random>
#include <string>
#include <vector>

namespace {

using juce::KeyPress;

struct Model : juce::IrregularListBoxModel {
    int getNumRows() override { return (int)lines.size(); }
    int getLinesForRow(int row) override {
        ++asked;
        return row >= 0 && row < (int)lines.size() ? lines[row] : 1;
    }
    void paintListBoxItem(int row, juce::Graphics& g, int, int, bool selected) override {
        if (row >= 0 && row < (int)lines.size())
            g.fillAll(
                interface_color(selected ? "inspector_selectedrow"_sym : "refbar_stripe2"_sym));
    }
    juce::Component* refreshComponentForRow(int row, bool, juce::Component* existing) override {
        unknown += row >= (int)lines.size();
        if (changes)
            std::exchange(changes, nullptr)();
        return existing;
    }
    juce::String getTooltipForRow(int row) override { return juce::String(row); }
    void listBoxItemClicked(int row, const juce::MouseEvent&) override {
        heard += "click " + std::to_string(row) + " ";
    }
    void listBoxItemMouseMoved(int row, const juce::MouseEvent&) override {
        heard += "over " + std::to_string(row) + " ";
    }
    void backgroundClicked(const juce::MouseEvent&) override { heard += "background "; }
    void selectedRowsChanged(int row) override { heard += "select " + std::to_string(row) + " "; }
    void returnKeyPressed(int row) override { heard += "return " + std::to_string(row) + " "; }
    void deleteKeyPressed(int row) override { heard += "delete " + std::to_string(row) + " "; }
    juce::var getDragSourceDescription(const juce::SparseSet<int>&) override {
        heard += "drag ";
        return juce::String(description);
    }

    std::vector<int> lines;
    std::string heard, description;
    int asked = 0, unknown = 0; // questions for heights, and about rows that aren't there
    std::function<void()> changes;
};

class UnevenList : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        list = std::make_unique<juce::IrregularListBox>("", &model);
    }
    void TearDown() override {
        list = nullptr;
        TableTest::TearDown();
    }
    void fill(std::vector<int> lines) {
        model.lines = std::move(lines);
        list->updateContent();
    }
    std::string heard() { return std::exchange(model.heard, ""); }
    int top() const { return list->getViewport()->getViewPositionY(); }

    Model model;
    std::unique_ptr<juce::IrregularListBox> list;
};

TEST_F(UnevenList, FindsRowsByTheirHeights) {
    ListWindow window(*list, 200, 200);
    fill({1, 3, 2});
    const int starts[] = {0, 22, 88};
    for (int row = 0; row < 3; ++row)
        EXPECT_EQ(list->getRowPosition(row, true).getY(), starts[row]);
    const std::pair<int, int> rows[] = {{-1, -1}, {0, 0},  {21, 0},  {22, 1},
                                        {50, 1},  {87, 1}, {131, 2}, {132, -1}};
    for (const auto& [y, row] : rows)
        EXPECT_EQ(list->getRowContainingPosition(5, y), row) << y;
    EXPECT_EQ(list->getRowContainingPosition(200, 5), -1);

    window.click(50, 50);
    window.click(50, 150);
    EXPECT_EQ(heard(), "over 1 select 1 click 1 over -1 over -1 background ");
    fill({});
    EXPECT_EQ(heard(), "select -1 ");
    EXPECT_EQ(list->getRowContainingPosition(5, 0), -1);
}

// Every row that is seen lies where the heights above it put it, wherever the list is scrolled to.
TEST_F(UnevenList, ScrollsThroughManyRowsWithoutAJump) {
    std::mt19937 random(7);
    std::vector<int> lines(100000);
    for (int& count : lines)
        count = 1 + (int)(random() % 6);
    std::vector<int> starts{0};
    for (const int count : lines)
        starts.push_back(starts.back() + 22 * count);
    ListWindow window(*list, 200, 150);
    fill(lines);

    const auto check = [&] {
        const int from = top();
        int row = int(std::upper_bound(starts.begin(), starts.end(), from) - starts.begin()) - 1;
        for (; row < (int)lines.size() && starts[row] < from + 150; ++row) {
            const int y = std::max(0, starts[row] - from);
            juce::Component* const shown = window.window.getComponentAt(5, y);
            auto* const tip = dynamic_cast<juce::TooltipClient*>(shown);
            ASSERT_TRUE(tip);
            ASSERT_EQ(tip->getTooltip(), juce::String(row)) << "scrolled to " << from;
            ASSERT_EQ(window.window.getLocalPoint(shown, juce::Point<int>()).y, starts[row] - from);
            ASSERT_EQ(shown->getHeight(), 22 * lines[row]);
        }
    };
    for (const int begin : {0, 3000000, starts.back() - 400}) {
        for (int i = 0; i < 250; i += 1 + i % 3) {
            list->getViewport()->setViewPosition(0, begin + i);
            ASSERT_EQ(top(), begin + i);
            ASSERT_NO_FATAL_FAILURE(check());
        }
    }

    const int before = top();
    model.asked = 0;
    model.lines.push_back(4);
    list->updateContent(100000);
    EXPECT_LT(model.asked, 10); // not of the rows that were there
    EXPECT_EQ(top(), before);
    ASSERT_NO_FATAL_FAILURE(check());
    list->scrollToEnsureRowIsOnscreen(100001);
    EXPECT_EQ(top(), starts.back() + 4 * 22 - 150);
}

TEST_F(UnevenList, MayChangeWhileItAsksForRows) {
    ListWindow window(*list, 200, 200);
    fill({1, 1, 1, 1, 1, 1, 1, 1, 1});
    for (const std::vector<int>& next : {std::vector<int>{2, 3}, std::vector<int>(30, 1)}) {
        model.changes = [&] { fill(next); };
        list->updateContent();
        EXPECT_EQ(model.unknown, 0);
        for (const int y : {50, 100}) {
            auto* const tip =
                dynamic_cast<juce::TooltipClient*>(window.window.getComponentAt(5, y));
            ASSERT_TRUE(tip);
            EXPECT_EQ(tip->getTooltip(), juce::String(list->getRowContainingPosition(5, y)));
        }
    }
}

TEST_F(UnevenList, MovesTheSelectionByKeys) {
    ListWindow window(*list, 200, 100);
    fill(std::vector<int>(30, 1));
    list->selectRow(0);
    const auto press = [&](int key, int keys = 0) {
        list->keyPressed(KeyPress(key, juce::ModifierKeys(keys), 0));
        return list->getSelectedRow(0);
    };
    EXPECT_EQ(press(KeyPress::pageDownKey), 6); // five reach the height, and one more
    EXPECT_EQ(press(KeyPress::upKey), 5);
    EXPECT_EQ(press(KeyPress::endKey), 29);
    EXPECT_EQ(top(), 30 * 22 - 100);
    EXPECT_EQ(press(KeyPress::downKey), 29);
    EXPECT_EQ(press(KeyPress::homeKey), 0);
    EXPECT_EQ(top(), 0);
    heard();
    press(KeyPress::returnKey);
    press(KeyPress::backspaceKey);
    EXPECT_EQ(heard(), "return 0 delete 0 ");

    list->setMultipleSelectionEnabled(true);
    const int shift = juce::ModifierKeys::shiftModifier;
    press(KeyPress::downKey, shift);
    press(KeyPress::downKey, shift);
    EXPECT_EQ(list->getSelectedRows().size(), 3);
    window.click(50, 10, juce::ModifierKeys::commandModifier);
    EXPECT_EQ(list->getSelectedRow(0), 1);
    press('a', juce::ModifierKeys::commandModifier);
    EXPECT_EQ(list->getSelectedRows().size(), 30);
    heard();
    fill({1, 1}); // the others are gone
    EXPECT_EQ(list->getSelectedRows().size(), 2);
    EXPECT_EQ(heard(), "select 0 ");
}

TEST_F(UnevenList, KeepsATallRowInPlaceUnderAClick) {
    ListWindow window(*list, 200, 100);
    fill({1, 2, 4, 1, 1});
    window.click(50, 90); // row 2, from 66 to 154
    EXPECT_EQ(list->getSelectedRow(0), 2);
    EXPECT_EQ(top(), 0);
    window.click(50, 30);
    list->keyPressed(KeyPress(KeyPress::downKey));
    EXPECT_EQ(list->getSelectedRow(0), 2);
    EXPECT_GE(top(), 154 - 100); // its end is seen
}

TEST_F(UnevenList, DragsWhatTheModelDescribes) {
    if (!runs_on_display())
        return;
    ListWindow window(*list, 200, 100);
    fill({1, 2});
    for (const char* description : {"", "rows"}) {
        model.description = description;
        window.press(20, 30);
        window.press(60, 60);
        EXPECT_EQ(window.window.isDragAndDropActive(), *description != 0);
        window.release(60, 60);
        EXPECT_NE(heard().find("drag "), std::string::npos);
    }
}

TEST_F(UnevenList, FollowsTheTheme) {
    ListWindow window(*list, 200, 100);
    model.lines = {1, 2};
    window.picture(); // asks for the rows
    list->selectRow(1);
    for (const char* theme : {"default", "light"}) {
        load_theme(theme);
        window.window.sendLookAndFeelChange();
        const juce::Image image = window.picture();
        save(image, ("uneven-" + std::string(theme) + ".png").c_str());
        EXPECT_EQ(image.getPixelAt(50, 21), interface_color("refbar_stripe2"_sym));
        EXPECT_EQ(image.getPixelAt(50, 22), interface_color("inspector_selectedrow"_sym));
        EXPECT_EQ(image.getPixelAt(50, 65), interface_color("inspector_selectedrow"_sym));
        EXPECT_EQ(image.getPixelAt(50, 66), look.findColour(juce::ListBox::backgroundColourId));
    }
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
