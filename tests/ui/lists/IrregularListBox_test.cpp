/*
 * Tests a list whose rows have different heights, each a number of lines of 22 pixels unless a
 * test sets another height. The model keeps the lines of each row in a vector, counts how often it
 * is asked, and writes what it hears into `heard`; fill() replaces the vector and updates the
 * list. The tooltip of a row is its number, so the tests can tell which row a component on the
 * screen stands for. The first tests compare positions worked out by hand, the later ones the text
 * of whole series of steps with a stored result.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/tables/support/table.h"
#include "ui/lists/IrregularListBox.h"

#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace {

using juce::KeyPress;

struct Model : juce::IrregularListBoxModel {
    int getNumRows() override { return (int)lines.size(); }
    // Counts questions for rows outside the vector too, and answers them with one line rather than
    // reading past the end.
    int getLinesForRow(int row) override {
        ++asked;
        return row >= 0 && row < (int)lines.size() ? lines[row] : 1;
    }
    void paintListBoxItem(int row, juce::Graphics& g, int, int, bool selected) override {
        if (row >= 0 && row < (int)lines.size())
            g.fillAll(
                interface_color(selected ? "inspector_selectedrow"_sym : "refbar_stripe2"_sym));
    }
    // The hook for trouble: it counts rows beyond the present end and can change the rows while
    // the list is in the middle of asking about them.
    juce::Component* refreshComponentForRow(int row, bool, juce::Component* existing) override {
        unknown += row >= (int)lines.size();
        // Emptied before it is called, because the change updates the list, which comes back here;
        // otherwise it would start itself again without end.
        if (changes)
            std::exchange(changes, nullptr)();
        return existing;
    }
    // Makes a row component recognisable from outside, by a cast to TooltipClient.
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
    // A test sets the description, empty or not, to compare what a drag does in either case.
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
    // Before TableTest takes down what the list may still need.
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

    // Declared before the list, which points to it, so it outlives the list.
    Model model;
    std::unique_ptr<juce::IrregularListBox> list;
};

// Rows of 1, 3 and 2 lines begin at 0, 22 and 88 and end at 132. The pairs below probe both sides
// of these edges: 21 and 22 are different rows, 87 is still in row 1, and 132 is behind the last.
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
    // The width counts too: 200 is the first column outside the list.
    EXPECT_EQ(list->getRowContainingPosition(200, 5), -1);

    window.click(50, 50);
    window.click(50, 150);
    // The first click falls on row 1, which reaches from 22 to 88. The second is below 132: the
    // mouse is over no row there, which is told as -1, and the selection stays.
    EXPECT_EQ(heard(), "over 1 select 1 click 1 over -1 over -1 background ");
    fill({});
    // The selected row went away with the others, and the model is told that none is left.
    EXPECT_EQ(heard(), "select -1 ");
    EXPECT_EQ(list->getRowContainingPosition(5, 0), -1);
}

// Every row that is seen lies where the heights above it put it, wherever the list is scrolled to.
TEST_F(UnevenList, ScrollsThroughManyRowsWithoutAJump) {
    // The fixed seed gives the same heights each run. The remainder is used because the results of
    // the standard distributions may differ between libraries.
    std::mt19937 random(7);
    std::vector<int> lines(100000);
    for (int& count : lines)
        count = 1 + (int)(random() % 6);
    // Top of each row, and at the end one more entry for the height of all of them together.
    std::vector<int> starts{0};
    for (const int count : lines)
        starts.push_back(starts.back() + 22 * count);
    ListWindow window(*list, 200, 150);
    fill(lines);

    // Walks over the rows that should be seen and compares number, top and height of the component
    // found at each place with the sums in `starts`.
    const auto check = [&] {
        const int from = top();
        // The last row that starts at or above the edge. With starts 0, 22, 88 and the edge at 22,
        // upper_bound finds 88 at index 2, and one less is row 1.
        int row = int(std::upper_bound(starts.begin(), starts.end(), from) - starts.begin()) - 1;
        for (; row < (int)lines.size() && starts[row] < from + 150; ++row) {
            // The first row may begin above the window, so it is looked for at the edge, while its
            // true top is compared below and may be negative.
            const int y = std::max(0, starts[row] - from);
            juce::Component* const shown = window.window.getComponentAt(5, y);
            auto* const tip = dynamic_cast<juce::TooltipClient*>(shown);
            ASSERT_TRUE(tip);
            ASSERT_EQ(tip->getTooltip(), juce::String(row)) << "scrolled to " << from;
            ASSERT_EQ(window.window.getLocalPoint(shown, juce::Point<int>()).y, starts[row] - from);
            ASSERT_EQ(shown->getHeight(), 22 * lines[row]);
        }
    };
    // The beginning, the middle, and near the end. The last round reaches 249 further, to 151
    // above the end, which a window of 150 can still be scrolled to.
    for (const int begin : {0, 3000000, starts.back() - 400}) {
        // Steps of one and two pixels by turns, small enough for rows to come in and go out one at
        // a time.
        for (int i = 0; i < 250; i += 1 + i % 3) {
            list->getViewport()->setViewPosition(0, begin + i);
            ASSERT_EQ(top(), begin + i);
            // A failed ASSERT leaves only the lambda, so this is needed to leave the test as well.
            ASSERT_NO_FATAL_FAILURE(check());
        }
    }

    const int before = top();
    model.asked = 0;
    model.lines.push_back(4);
    // Tells the list that only rows from the new one on have changed. Without that limit it would
    // have to ask for a hundred thousand heights again.
    list->updateContent(100000);
    EXPECT_LT(model.asked, 10); // not of the rows that were there
    EXPECT_EQ(top(), before);
    // The new row is below what is seen, so the old sums still hold for this check.
    ASSERT_NO_FATAL_FAILURE(check());
    // The last row is 100000; one more than that scrolls to the very end.
    list->scrollToEnsureRowIsOnscreen(100001);
    EXPECT_EQ(top(), starts.back() + 4 * 22 - 150);
}

// Once the list grows shorter and once longer, both within its own update. The outer update must
// go on with the new rows, not with the numbers it had begun with.
TEST_F(UnevenList, MayChangeWhileItAsksForRows) {
    ListWindow window(*list, 200, 200);
    fill({1, 1, 1, 1, 1, 1, 1, 1, 1});
    // {2, 3} ends at 110, so both places below, 50 and 100, still have a row.
    for (const std::vector<int>& next : {std::vector<int>{2, 3}, std::vector<int>(30, 1)}) {
        model.changes = [&] { fill(next); };
        list->updateContent();
        // Not set back between the rounds, so it covers both of them.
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
    // Gives the first selected row, which is the only one until several may be selected.
    const auto press = [&](int key, int keys = 0) {
        list->keyPressed(KeyPress(key, juce::ModifierKeys(keys), 0));
        return list->getSelectedRow(0);
    };
    EXPECT_EQ(press(KeyPress::pageDownKey), 6); // five reach the height, and one more
    EXPECT_EQ(press(KeyPress::upKey), 5);
    EXPECT_EQ(press(KeyPress::endKey), 29);
    // Thirty rows are 660 high, and the last 100 of them are seen.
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
    // From row 0, two steps with Shift select rows 0, 1 and 2. The click after that takes row 0
    // out again, so the first one is 1.
    press(KeyPress::downKey, shift);
    press(KeyPress::downKey, shift);
    EXPECT_EQ(list->getSelectedRows().size(), 3);
    window.click(50, 10, juce::ModifierKeys::commandModifier);
    EXPECT_EQ(list->getSelectedRow(0), 1);
    press('a', juce::ModifierKeys::commandModifier);
    EXPECT_EQ(list->getSelectedRows().size(), 30);
    heard();
    // The two rows that are left stay selected, and the model is told just once.
    fill({1, 1}); // the others are gone
    EXPECT_EQ(list->getSelectedRows().size(), 2);
    EXPECT_EQ(heard(), "select 0 ");
}

// Row 2 is partly below the window. A click on it must not move it from under the mouse, while
// reaching it by a key has to scroll.
TEST_F(UnevenList, KeepsATallRowInPlaceUnderAClick) {
    ListWindow window(*list, 200, 100);
    fill({1, 2, 4, 1, 1});
    window.click(50, 90); // row 2, from 66 to 154
    EXPECT_EQ(list->getSelectedRow(0), 2);
    EXPECT_EQ(top(), 0);
    // Row 1 is selected first, so that the down key arrives at row 2 anew.
    window.click(50, 30);
    list->keyPressed(KeyPress(KeyPress::downKey));
    EXPECT_EQ(list->getSelectedRow(0), 2);
    EXPECT_GE(top(), 154 - 100); // its end is seen
}

// Dragging works only on a real display, so elsewhere the test ends before it starts. The rows
// begin at 0, 22, 66 and 88 and end at 154.
TEST_F(UnevenList, DragsAPictureOfWhatTheModelDescribes) {
    if (!runs_on_display())
        return;
    load_theme("default");
    ListWindow window(*list, 200, 100);
    fill({1, 2, 1, 3});
    list->setMultipleSelectionEnabled(true);
    list->selectRangeOfRows(1, 2);
    std::string all;
    for (const int scrolled : {0, 30}) {
        list->getViewport()->setViewPosition(0, scrolled);
        juce::SparseSet<int> rows;
        // Ranges leave out their end: these are row 0 and rows 2 and 3, with row 1 missing between
        // them.
        rows.addRange({0, 1});
        rows.addRange({2, 4});
        int x = -1, y = -1;
        const juce::Image image = list->createSnapshotOfRows(rows, x, y);
        all += "rows 0, 2 and 3, " + std::to_string(scrolled) + " further down, at " +
               std::to_string(x) + " " + std::to_string(y) + ", " +
               std::to_string(image.getWidth()) + " by " + std::to_string(image.getHeight()) + ":";
        // One pixel for every ten lines, enough to see in the text which parts of the picture
        // belong to a row.
        for (int line = 4; line < image.getHeight(); line += 10)
            all += " " + image.getPixelAt(5, line).toString().toStdString();
        all += "\n";
    }
    list->getViewport()->setViewPosition(0, 0);
    heard();
    for (const char* description : {"", "rows"}) {
        model.description = description;
        // Selects rows 1 and 2 again, because the drags of the round before may have changed that;
        // the words this causes are thrown away.
        list->selectRangeOfRows(1, 2);
        heard();
        all += "described as '" + std::string(description) + "'\n";
        // 30 lies in row 1, which is selected, and 10 in row 0, which isn't. The second press
        // moves the mouse by 40 and 30 pixels, which makes it a drag.
        for (const int y : {30, 10}) { // a selected row, and another one
            window.press(20, y);
            window.press(60, y + 30);
            const bool active = window.window.isDragAndDropActive();
            all += "  from " + std::to_string(y) + ": " + heard() + (active ? "dragged" : "stays");
            // The picture that follows the mouse is a window of its own, so it is looked for among
            // all components on the desktop.
            for (int i = 0; i < juce::Desktop::getInstance().getNumComponents(); ++i)
                if (juce::Component* const image = juce::Desktop::getInstance().getComponent(i);
                    active && kind_of(*image) == "DragImageComponent")
                    all += " at " + image->getBounds().toString().toStdString();
            window.release(60, y + 30);
            all += "; " + heard() + "\n";
        }
    }
    expect_stored("tests/ui/lists/dragged.txt", all);
}

// Row 0 ends at 21, row 1 goes from 22 to 65, and 66 is the first line of the background, so a gap
// or an overlap of one pixel would be seen.
TEST_F(UnevenList, FollowsTheTheme) {
    ListWindow window(*list, 200, 100);
    model.lines = {1, 2};
    window.picture(); // asks for the rows
    list->selectRow(1);
    for (const char* theme : {"default", "light"}) {
        load_theme(theme);
        // The theme changes while the list is shown; this tells its components to take up the new
        // colours.
        window.window.sendLookAndFeelChange();
        const juce::Image image = window.picture();
        save(image, ("uneven-" + std::string(theme) + ".png").c_str());
        EXPECT_EQ(image.getPixelAt(50, 21), interface_color("refbar_stripe2"_sym));
        EXPECT_EQ(image.getPixelAt(50, 22), interface_color("inspector_selectedrow"_sym));
        EXPECT_EQ(image.getPixelAt(50, 65), interface_color("inspector_selectedrow"_sym));
        EXPECT_EQ(image.getPixelAt(50, 66), look.findColour(juce::ListBox::backgroundColourId));
    }
}

// --- Whole results

struct Teller : Model {
    // Sixteen lines, 352 pixels in all. Row 5 has no height, so it begins where row 6 does, at
    // 176.
    Teller() { lines = {1, 2, 3, 1, 1, 0, 4, 1, 1, 2}; }
    void paintListBoxItem(int row, juce::Graphics& g, int width, int height,
                          bool selected) override {
        g.setColour(juce::Colours::black);
        g.setFont(interface_font(14));
        g.drawText((selected ? "selected " : "row ") + juce::String(row), 0, 0, width, height,
                   juce::Justification::topLeft);
    }
    juce::Component* refreshComponentForRow(int row, bool selected,
                                            juce::Component* existing) override {
        // Only row 1 shows a component; the others are left to the default of the base model.
        if (row != 1)
            return IrregularListBoxModel::refreshComponentForRow(row, selected, existing);
        // Made once and then handed back in `existing`, so it is only adjusted after that.
        if (!existing) {
            auto* const label = new juce::Label("", "mine");
            label->setFont(interface_font(14));
            // Clicks pass through to the row beneath, but the label can have the keyboard focus,
            // which the steps with keys inside a row depend on.
            label->setInterceptsMouseClicks(false, false);
            label->setWantsKeyboardFocus(true);
            existing = label;
        }
        existing->setAlpha(selected ? 1 : 0.5f);
        return existing;
    }
    void listBoxItemDoubleClicked(int row, const juce::MouseEvent&) override {
        heard += "double " + std::to_string(row) + " ";
    }
    void listWasScrolled() override { heard += "scrolled "; }
    // Odd rows have a cross, which state() finds again at the component of the row, so a row that
    // was reused for another number shows whether its cursor followed.
    juce::MouseCursor getMouseCursorForRow(int row) override {
        return row % 2 ? juce::MouseCursor::CrosshairCursor : juce::MouseCursor::NormalCursor;
    }
    void paintBackground(juce::Graphics& g, int x, int y, int width, int height) override {
        g.setColour(juce::Colours::yellow);
        g.drawRect(x, y, width, height);
    }
};

class ToldUnevenList : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        list = std::make_unique<juce::IrregularListBox>("", &model);
    }
    void TearDown() override {
        list = nullptr;
        TableTest::TearDown();
    }
    // What is selected, where the list is, which rows lie where, and what its model heard.
    std::string state() {
        std::string text = "    selected";
        for (int i = 0; i < list->getSelectedRows().size(); ++i)
            text += " " + std::to_string(list->getSelectedRow(i));
        text += ", top " + std::to_string(list->getViewport()->getViewPositionY()) + "\n    shown";
        // Sorted by row, because the order of the children needn't be that of the rows.
        std::map<int, std::string> rows;
        for (juce::Component* const each : list->getViewport()->getViewedComponent()->getChildren())
            if (auto* const tip = dynamic_cast<juce::TooltipClient*>(each); each->isVisible())
                rows[tip->getTooltip().getIntValue()] =
                    std::to_string(each->getY()) + "+" + std::to_string(each->getHeight()) +
                    (each->getNumChildComponents()
                         ? " filled to " + std::to_string(each->getChildComponent(0)->getHeight())
                         : "") +
                    (each->getMouseCursor() == juce::MouseCursor::CrosshairCursor ? " cross" : "");
        // Row 1 at the top of an unscrolled list reads "1:22+44", its place and its height,
        // followed by the height of the label that fills it.
        for (const auto& [row, place] : rows)
            text += " " + std::to_string(row) + ":" + place + ",";
        return text + "\n    heard " + std::exchange(model.heard, "") + "\n" + repainted(*list);
    }

    Teller model;
    std::unique_ptr<juce::IrregularListBox> list;
};

// Measures first where each row scrolls to, then runs the steps, and writes both into one text.
// The steps build on each other, down to line height, window size and number of rows, so their
// order is part of the stored result.
TEST_F(ToldUnevenList, HearsOfEverythingThatIsDone) {
    ListWindow window(*list, 200, 100);
    list->updateContent();
    const int ctrl = juce::ModifierKeys::ctrlModifier, shift = juce::ModifierKeys::shiftModifier,
              right = juce::ModifierKeys::rightButtonModifier;
    const auto hover = [&](int x, int y) { window.send(x, y, 0, 1000); };
    // Sent through the window's peer, so it takes the way of a real wheel from the component under
    // the mouse up to the list.
    const auto wheel = [&](float across, float down) {
        juce::MouseWheelDetails details{};
        details.deltaX = across;
        details.deltaY = down;
        window.window.peer().handleMouseWheel(juce::MouseInputSource::mouse, {50, 50},
                                              juce::Time::currentTimeMillis(), details);
    };
    const auto key = [&](int code, int keys = 0) {
        EXPECT_TRUE(list->keyPressed(KeyPress(code, juce::ModifierKeys(keys), 0))) << code;
    };
    // Presses a key while the label inside a row has the focus. The list is scrolled to the start
    // first, since only a visible row 1 has a label to give the focus to; the key then has to find
    // its way up to the list.
    const auto key_within = [&](const KeyPress& pressed) {
        list->getViewport()->setViewPosition(0, 0);
        for (juce::Component* const row : list->getViewport()->getViewedComponent()->getChildren())
            if (row->isVisible() && row->getNumChildComponents())
                row->getChildComponent(0)->grabKeyboardFocus();
        EXPECT_NE(juce::Component::getCurrentlyFocusedComponent(), nullptr);
        window.window.peer().handleKeyPress(pressed);
    };
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"the mouse over the first row, and beyond all",
         [&] {
             hover(50, 5);
             hover(50, 30);
             hover(300, 30);
         }},
        {"a click", [&] { window.click(50, 30); }},
        {"with Ctrl, while one can be selected", [&] { window.click(50, 5, ctrl); }},
        {"many can be: a click with Ctrl",
         [&] {
             list->setMultipleSelectionEnabled(true);
             // 70 lies in row 2, which goes from 66 to 132, while 30 in the other steps lies in
             // row 1.
             window.click(50, 70, ctrl);
         }},
        {"and again", [&] { window.click(50, 70, ctrl); }},
        {"with Shift", [&] { window.click(50, 90, shift); }},
        {"the right button on one of them",
         [&] {
             // The button goes down and up in two events, as the right one is sent by hand here.
             window.send(50, 30, right, 1000);
             window.send(50, 30, 0, 10);
         }},
        {"the left", [&] { window.click(50, 30); }},
        {"twice", [&] { window.double_click(50, 30); }},
        {"the wheel", [&] { wheel(0, -0.5f); }},
        {"the wheel to the side, where there is nothing", [&] { wheel(0.5f, 0); }},
        {"the wheel back", [&] { wheel(0, 5); }},
        {"row 4", [&] { list->selectRow(4); }},
        {"row 2 as well", [&] { list->selectRow(2, false, false); }},
        {"row 9, without a scroll", [&] { list->selectRow(9, true); }},
        {"a row that isn't there", [&] { list->selectRow(10); }},
        {"from 2 to 5", [&] { list->selectRangeOfRows(2, 5); }},
        {"from 7 to 6", [&] { list->selectRangeOfRows(7, 6, true); }},
        {"from 4 to 4", [&] { list->selectRangeOfRows(4, 4); }},
        {"not 3", [&] { list->deselectRow(3); }},
        {"not 6, the last one", [&] { list->deselectRow(6); }},
        {"not 0, which wasn't", [&] { list->deselectRow(0); }},
        {"the other way for 2", [&] { list->flipRowSelection(2); }},
        {"and again", [&] { list->flipRowSelection(2); }},
        {"none", [&] { list->deselectAllRows(); }},
        {"still none", [&] { list->deselectAllRows(); }},
        {"a click by its keys",
         [&] { list->selectRowsBasedOnModifierKeys(3, juce::ModifierKeys(), false); }},
        {"with Shift",
         [&] { list->selectRowsBasedOnModifierKeys(6, juce::ModifierKeys(shift), false); }},
        {"down on one of them",
         [&] { list->selectRowsBasedOnModifierKeys(4, juce::ModifierKeys(), false); }},
        {"up on one of them",
         [&] { list->selectRowsBasedOnModifierKeys(4, juce::ModifierKeys(), true); }},
        {"End", [&] { key(KeyPress::endKey); }},
        {"Page Up", [&] { key(KeyPress::pageUpKey); }},
        {"Up with Shift", [&] { key(KeyPress::upKey, shift); }},
        {"Home", [&] { key(KeyPress::homeKey); }},
        {"Down", [&] { key(KeyPress::downKey); }},
        {"Page Down with Shift", [&] { key(KeyPress::pageDownKey, shift); }},
        {"Return", [&] { key(KeyPress::returnKey); }},
        {"Delete", [&] { key(KeyPress::deleteKey); }},
        {"Backspace", [&] { key(KeyPress::backspaceKey); }},
        {"all", [&] { key('a', ctrl); }},
        {"keys for nobody",
         [&] {
             // With nothing selected Return and Delete have no row to act on, and a plain a is no
             // command, so none of the three is taken.
             list->deselectAllRows();
             for (const int code : {(int)'a', KeyPress::returnKey, KeyPress::deleteKey})
                 EXPECT_FALSE(list->keyPressed(KeyPress(code)));
         }},
        {"to row 6", [&] { list->scrollToEnsureRowIsOnscreen(6); }},
        {"to row 1", [&] { list->scrollToEnsureRowIsOnscreen(1); }},
        {"to the end", [&] { list->scrollToEnsureRowIsOnscreen(10); }},
        {"lines of 10", [&] { list->setLineHeight(10); }},
        {"lines of nothing", [&] { list->setLineHeight(0); }},
        {"a click below the rows",
         [&] {
             model.heard.clear();
             window.click(50, 60);
         }},
        {"lines of 30, and a larger window",
         [&] {
             list->setLineHeight(30);
             list->setSize(150, 160);
         }},
        {"lines of 20, and the wheel",
         [&] {
             list->setLineHeight(20);
             wheel(0, -0.2f);
         }},
        {"the right button on a row that isn't selected",
         [&] {
             window.send(50, 30, right, 1000);
             window.send(50, 30, 0, 10);
         }},
        {"Down in what a row shows", [&] { key_within(KeyPress(KeyPress::downKey)); }},
        {"with Shift",
         [&] {
             key_within({KeyPress::downKey, shift, 0});
         }},
        {"with Ctrl, which scrolls",
         [&] {
             key_within({KeyPress::downKey, ctrl, 0});
         }},
        {"with Shift, while one can be selected",
         [&] {
             list->setMultipleSelectionEnabled(false);
             key_within({KeyPress::downKey, shift, 0});
             // While one can be selected, a range comes down to a single row.
             list->selectRangeOfRows(1, 3); // only the last one
             list->setMultipleSelectionEnabled(true);
         }},
        {"pressed where drags scroll",
         [&] {
             // In this mode the viewport follows a drag. The button stays down until the next
             // step, so the state written between them is that of a press whose outcome is still
             // open.
             list->getViewport()->setViewPosition(0, 0);
             list->getViewport()->setScrollOnDragMode(juce::Viewport::ScrollOnDragMode::all);
             window.press(20, 70);
         }},
        {"and let go", [&] { window.release(20, 70); }},
        {"dragged there",
         [&] {
             window.press(20, 90);
             window.send(20, 60, juce::ModifierKeys::leftButtonModifier, 10);
             window.send(20, 30, juce::ModifierKeys::leftButtonModifier, 10);
             window.release(20, 30);
             // Set back, so that the steps behind this one aren't affected.
             list->getViewport()->setScrollOnDragMode(juce::Viewport::ScrollOnDragMode::never);
             list->getViewport()->setViewPosition(0, 0);
         }},
        {"the list's own keys", [&] { EXPECT_FALSE(list->keyStateChanged(true)); }},
        {"hidden, with fewer rows",
         [&] {
             // The row selected here is among those that go, and the list is hidden while it
             // learns of it; the next step shows what it makes up for when it is seen again.
             list->selectRow(9);
             list->setVisible(false);
             model.lines.resize(3);
             list->updateContent();
         }},
        {"shown again", [&] { list->setVisible(true); }},
        {"clicks and the mouse while it is disabled",
         [&] {
             list->setEnabled(false);
             hover(20, 20);
             window.click(20, 20);
         }},
    };
    std::string told;
    // From each place, to each row.
    for (const int from : {0, 1, 21, 22, 23, 87, 88, 132, 153, 154, 252})
        for (const bool selects : {false, true}) {
            told += (selects ? "a row selected at " : "a row looked for at ") +
                    std::to_string(from) + ":";
            for (int row = 0; row < 10; ++row) {
                // Every measurement starts with nothing selected and from the same place, so none
                // depends on the row before it.
                list->deselectAllRows();
                list->getViewport()->setViewPosition(0, from);
                if (selects)
                    list->selectRow(row);
                else
                    list->scrollToEnsureRowIsOnscreen(row);
                told += " " + std::to_string(list->getViewport()->getViewPositionY());
            }
            told += "\n";
        }
    // Undoes what the measurements have left behind, so the first step really shows the beginning.
    list->deselectAllRows();
    list->getViewport()->setViewPosition(0, 0);
    model.heard.clear();
    for (const auto& [name, act] : steps) {
        act();
        told += std::string(name) + "\n" + state();
    }
    // Three rows are left after the steps, so -1 and 3 are just outside on either side.
    for (const int row : {-1, 0, 1, 2, 3})
        told += "row " + std::to_string(row) + " is " + std::to_string(list->getRowHeight(row)) +
                " high and lies at " + list->getRowPosition(row, false).toString().toStdString() +
                ", seen at " + list->getRowPosition(row, true).toString().toStdString() + "\n";
    told += "rows are " + std::to_string(list->getVisibleRowWidth()) + " wide\n";
    expect_stored("tests/ui/lists/uneven.txt", told);
}

// Rows 1 and 2 are selected together: one filled with a label, the other drawn by the model.
TEST_F(ToldUnevenList, DrawsItsRows) {
    ListWindow window(*list, 200, 100);
    list->setMultipleSelectionEnabled(true);
    window.picture(); // asks for the rows
    list->selectRow(1);
    list->selectRow(2, false, false);
    std::string drawn = "two selected\n" + drawing_of(*list);
    for (const int scrolled : {0, 30}) {
        list->getViewport()->setViewPosition(0, scrolled);
        juce::SparseSet<int> rows;
        rows.addRange({1, 2});
        // Rows 3 to 8, among them row 5 without a height and some that are below the window.
        rows.addRange({3, 9});
        int x = -1, y = -1;
        const juce::Image image = list->createSnapshotOfRows(rows, x, y);
        drawn += "their picture, " + std::to_string(scrolled) +
                 " further down: " + std::to_string(x) + " " + std::to_string(y) + ", " +
                 std::to_string(image.getWidth()) + " by " + std::to_string(image.getHeight()) +
                 "\n";
    }
    // With a clear colour, what remains in the drawing behind the rows is what the model paints
    // there.
    list->setColour(juce::ListBox::backgroundColourId, juce::Colours::transparentBlack);
    drawn += "without a background\n" + drawing_of(*list);
    expect_stored("tests/ui/lists/unevenrows.txt", drawn);
}

// Clicks, drawing, selecting and keys must all do nothing without a model, and the answers are
// those of an empty list: no row is -1, no height is 0.
TEST_F(ToldUnevenList, IsEmptyWithoutAModel) {
    juce::IrregularListBox empty("", nullptr);
    ListWindow window(empty, 200, 100);
    window.click(50, 50);
    window.picture();
    empty.selectRow(0);
    empty.keyPressed(KeyPress(KeyPress::downKey));
    EXPECT_EQ(empty.getSelectedRow(), -1);
    EXPECT_EQ(empty.getRowHeight(0), 0);
    EXPECT_EQ(empty.getRowContainingPosition(5, 5), -1);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
