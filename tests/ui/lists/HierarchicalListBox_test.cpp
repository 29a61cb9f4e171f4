/*
 * Tests a list whose rows are grouped in sections that open, close and show more or fewer items. A
 * plain vector of Section serves as data: the list asks the model about it through untyped
 * handles, and what the list reports back is gathered as words in `heard`. The first tests compare
 * row numbers worked out by hand, with rows 20 pixels high and 20 items shown until a section
 * shows all. The later ones run long series of steps or drawings and compare the whole text with a
 * stored result. After the sections are changed, updateContent() has to run before the list is
 * used again.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/tables/support/table.h"
#include "ui/lists/HierarchicalListBox.h"

#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace {

// Filled by position in the tests: {"c", 3, true, false} is an open section of three rows without
// a header, and {"a", 25} is open, has a header and shows only the first of its rows.
struct Section {
    std::string name;
    int rows;
    bool open = true, header = true, all = false, selectable = false;
};

// Colours of the theme, as lists in the program have them.
struct Model : HierarchicalListBoxModel {
    int getNumSections() override { return (int)sections.size(); }
    // The handle is an address within the vector, so it goes stale as soon as the vector is
    // replaced, erased from or reallocated. Tests that hold such a pointer leave the vector alone
    // meanwhile.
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
    // Says nothing in `heard`; it only runs `closes`, in place, while the list is still inside the
    // call that opened or closed the section.
    void sectionOpeningChanged(void*) override {
        if (closes)
            closes();
    }
    // The rows are those of the section, not of the list: the first one and their count, so items
    // 1 and 2 of d give "d1+2".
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
    // Stripes follow the row within its section, so the first item under a header has the even
    // colour wherever the section begins. Selection goes before both stripes.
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
    // The list goes first, while its model and all that TableTest has set up still exist.
    void TearDown() override {
        list = nullptr;
        TableTest::TearDown();
    }
    // Replacing the vector makes the old handles invalid, so the list is told at once. What the
    // model has heard so far is kept.
    void fill(std::vector<Section> sections) {
        model.sections = std::move(sections);
        list->updateContent();
    }
    // The rows that the arrow key stops at, beginning behind `row`.
    std::string stops(int row, int key, int times) {
        // The starting row is selected like any other, so it adds to `heard` too; each key then
        // starts from whatever row the one before it has reached. With nothing selected the row is
        // -1.
        list->selectRow(row);
        std::string rows;
        while (times--) {
            list->otherKeyPressed(juce::KeyPress(key), list->getSelectedRow());
            rows += std::to_string(list->getSelectedRow()) + " ";
        }
        return rows;
    }

    // Declared before the list that points to it, so it is destroyed after it.
    Model model;
    std::unique_ptr<HierarchicalListBox> list;
};

// An open section takes its header and at most twenty items until it shows all: a has 1 + 20, b
// has 1 + 20, and c, which has no header, just its 3. Each later sum changes only the part of the
// section that was clicked.
TEST_F(SectionedList, OpensClosesAndShowsMore) {
    fill({{"a", 25}, {"b", 20}, {"c", 3, true, false}});
    ListWindow window(*list, 300, 200);
    EXPECT_EQ(list->getNumRows(), 21 + 21 + 3);
    window.click(100, 10); // behind the triangle: all rows
    EXPECT_EQ(list->getNumRows(), 26 + 21 + 3);
    window.click(100, 10);
    EXPECT_EQ(list->getNumRows(), 21 + 21 + 3);
    // The triangle is further left than the title and closes the section, even though the same row
    // was clicked before to show more.
    window.click(17, 10);
    EXPECT_EQ(list->getNumRows(), 1 + 21 + 3);
    window.click(100, 30); // twenty rows are shown anyhow
    EXPECT_EQ(list->getNumRows(), 1 + 21 + 3);
    // With a closed, b's header is row 1, from 20 to 39, and both clicks above and here meet it.
    // Closing it leaves one row of its 21.
    window.double_click(100, 30);
    EXPECT_EQ(list->getNumRows(), 1 + 1 + 3);
    // Row 2 is now c's first item. A double click is heard as two clicks and then the double one,
    // while the selection is told once, as it doesn't change again.
    window.double_click(100, 50);
    EXPECT_EQ(model.heard, "select c0 click c0 click c0 double c0 ");
    // Without a header a closed section has no row at all, so the two headers of a and b remain.
    list->setHeaderOpen(&model.sections[2], false); // nothing is left of it
    EXPECT_EQ(list->getNumRows(), 2);
}

// A selected item keeps its place in its section while its row number moves. The model isn't told
// of that, since from its side the same item is still selected.
TEST_F(SectionedList, KeepsItemsSelectedThatMove) {
    fill({{"a", 25}, {"b", 3}});
    list->selectRow(23); // behind a's header and twenty rows, and b's header
    EXPECT_EQ(std::exchange(model.heard, ""), "select b1 ");
    // All 25 items of a are shown now: b's header moves from 21 to 26 and b1 from 23 to 28.
    list->toggleMoreOrLess(&model.sections[0]);
    EXPECT_EQ(list->getSelectedRow(), 28);
    // Closed, a is just row 0, so b's header is 1 and b1 is 3. Opened again it still shows all,
    // which brings b1 back to 28.
    list->setHeaderOpen(&model.sections[0], false);
    EXPECT_EQ(list->getSelectedRow(), 3);
    list->setHeaderOpen(&model.sections[0], true);
    EXPECT_EQ(list->getSelectedRow(), 28);
    // The selected item itself disappears here, so nothing is selected, and this isn't reported
    // either.
    list->setHeaderOpen(&model.sections[1], false);
    EXPECT_EQ(list->getNumSelectedRows(), 0);
    EXPECT_EQ(model.heard, "");
}

// a takes rows 0 to 2, b none as it has neither items nor header, c only its header at 3 as it is
// closed, and d rows 4 to 7 without a header. Row -1 within a section stands for its header.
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
        // Each result begins with a value that it must not end with by accident. For a row outside
        // the list the section becomes null and header false, but the row keeps its 99.
        void* section = this;
        int row = 99, back = -1;
        bool header = true;
        list->rowToSectionAndRow(c.listRow, &section, row, header);
        EXPECT_EQ(section ? Model::of(section).name : "", c.section);
        EXPECT_EQ(row, c.row);
        EXPECT_EQ(header, c.header);
        // The way back has to give the same list row; without a section it gives 0.
        list->sectionAndRowToRow(section, row, back);
        EXPECT_EQ(back, section ? c.listRow : 0);
    }
    juce::SparseSet<int> rows;
    // The end isn't included: list rows 5 and 6 are the items 1 and 2 of d.
    rows.addRange({5, 7});
    EXPECT_EQ(list->getDragSourceDescription(rows).toString(), "d1+2");
}

// Arrow keys stop at items and at headers that the model calls selectable. At either end they wrap
// around, stay, or go to the top, which is row -1, depending on `circular` and `top`.
TEST_F(SectionedList, StepsOverHeaders) {
    using juce::KeyPress;
    fill({{"a", 1}, {"b", 9, false}, {"c", 2}}); // 0 a, 1, 2 b, 3 c, 4, 5
    // Down from a0 passes the headers 2 and 3 and stops at 4 and 5, then wraps past header 0 to 1.
    EXPECT_EQ(stops(1, KeyPress::downKey, 4), "4 5 1 4 ");
    EXPECT_EQ(stops(4, KeyPress::upKey, 3), "1 5 4 ");
    // Only b's header can be selected now, so 2 becomes a stop while 3 is still passed over.
    model.sections[1].selectable = true;
    EXPECT_EQ(stops(1, KeyPress::downKey, 2), "2 4 ");
    model.circular = false;
    EXPECT_EQ(stops(4, KeyPress::downKey, 3), "5 5 5 ");
    EXPECT_EQ(stops(2, KeyPress::upKey, 2), "1 1 ");
    // The top lies before the first row. Without wrapping only the up key reaches it; with
    // wrapping, down from the last row does so as well.
    model.top = true;
    model.heard.clear();
    EXPECT_EQ(stops(4, KeyPress::downKey, 2), "5 5 ");
    EXPECT_EQ(stops(1, KeyPress::upKey, 1), "-1 ");
    model.circular = true;
    EXPECT_EQ(stops(5, KeyPress::downKey, 1), "-1 ");
    // Pressing down at row 5 without wrapping changes nothing and so isn't heard. Each of the two
    // ways to the top adds its own word.
    EXPECT_EQ(model.heard, "select c0 select c1 select a0 top select c1 top ");
    model.top = false;
    // With headers alone, none of them selectable, a key must end its search and leave the
    // selection where it was. In an empty list there isn't even a row to begin at.
    fill({{"a", 1, false}, {"b", 9, false}}); // nothing to stop at
    EXPECT_EQ(stops(0, KeyPress::downKey, 1) + stops(1, KeyPress::upKey, 1), "0 1 ");
    fill({});
    EXPECT_EQ(stops(0, KeyPress::downKey, 1) + stops(0, KeyPress::upKey, 1), "-1 -1 ");
}

// Each section takes 19 rows, so b's header is row 19. Ten rows fit into the window, and enough
// follow behind b for its header to reach the very top.
TEST_F(SectionedList, ScrollsToASection) {
    fill({{"a", 18}, {"b", 18}, {"c", 18}});
    ListWindow window(*list, 300, 200);
    list->scrollToSectionHeader(&model.sections[1]);
    EXPECT_EQ(list->getRowContainingPosition(5, 0), 19);
    list->scrollToSectionHeader(&model.sections[0]);
    EXPECT_EQ(list->getRowContainingPosition(5, 0), 0);
}

// The model destroys the list from within the list's own call. After the notification
// toggleHeaderOpen() must not touch the list's members again.
TEST_F(SectionedList, SurvivesAModelThatClosesIt) {
    fill({{"a", 3}});
    model.closes = [&] { list = nullptr; };
    list->toggleHeaderOpen(&model.sections[0]);
    EXPECT_EQ(list, nullptr);
}

// Samples pixels of the drawn list rather than asking it for colours, and does so for two themes,
// so a colour that was kept from the first would show in the second.
TEST_F(SectionedList, FollowsTheTheme) {
    fill({{"a", 25}, {"b", 1, false}});
    for (const char* theme : {"default", "light"}) {
        SCOPED_TRACE(theme);
        load_theme(theme);
        // Made anew for each theme and gone at the end of the round, with the theme already
        // loaded.
        ListWindow window(*list, 300, 200);
        list->selectRow(3);
        const juce::Image image = window.picture();
        save(image, ("sections-" + std::string(theme) + ".png").c_str());
        // Two pixels below the top of a row, and at 200, where neither the title nor "Show More"
        // is drawn.
        const auto ground = [&](int row) { return image.getPixelAt(200, 20 * row + 2); };
        EXPECT_EQ(ground(0), interface_color("inspector_header_background"_sym));
        EXPECT_EQ(ground(1), interface_color("refbar_stripe2"_sym));
        EXPECT_EQ(ground(2), interface_color("inspector_background"_sym));
        EXPECT_EQ(ground(3), interface_color("inspector_selectedrow"_sym));
        // Counts the pixels that differ from the top left one of the area. The ground has one
        // colour, so 0 means that nothing is drawn there.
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
    // The click showed all of a: 1 + 25 rows, and the header of b, which is closed.
    EXPECT_EQ(list->getNumRows(), 27);
}

// --- Whole results

// Of everything that a model may be asked or told.
struct Teller : Model {
    // The section may be null, as for a row beyond the list, and is then written as "nowhere".
    static std::string place(void* s, int row) {
        return s ? of(s).name + std::to_string(row) + " " : "nowhere " + std::to_string(row) + " ";
    }
    // Three instead of twenty, so a section of five can show more and everything still fits into a
    // small window.
    int getSectionDefaultShowingItemCount(void*) override { return 3; }
    void sectionOpeningChanged(void* s) override { heard += "opening " + of(s).name + " "; }
    void sectionShowingAllChanged(void* s) override { heard += "showing " + of(s).name + " "; }
    bool sectionHeaderClicked(void* s, const juce::MouseEvent&) override {
        heard += "header " + of(s).name + " ";
        return takesclicks;
    }
    void deleteKeyPressed(void* s, int row) override { heard += "delete " + place(s, row); }
    void returnKeyPressed(void* s, int row) override { heard += "return " + place(s, row); }
    // Takes only x, so the test can see the answer of the model come back through the list for x
    // and for y.
    bool otherKeyPressed(const juce::KeyPress& key, int row) override {
        heard += key.getTextDescription().toStdString() + " at " + std::to_string(row) + " ";
        return key.getTextCharacter() == 'x';
    }
    // Item 1 of each section has an icon but no detail, the others have a detail but no icon.
    void getSectionItem(void* s, int row, juce::Image& icon, juce::Image* second,
                        juce::String& text, juce::String& detail) override {
        Model::getSectionItem(s, row, icon, second, text, detail);
        if (row == 1)
            detail.clear();
        icon = row == 1 ? juce::Image(juce::Image::ARGB, 8, 6, true) : juce::Image();
    }
    // True means that the item is painted; false leaves it to the list. Only the first item of
    // "painted" is filled in red, so its second one shows the usual drawing beside it.
    bool paintSectionRowItem(void* s, int row, juce::Graphics& g, int, int, bool) override {
        if (of(s).name != "painted" || row != 0)
            return false;
        g.fillAll(juce::Colours::red);
        return true;
    }
    bool paintSectionHeader(void* s, juce::Graphics& g, int, int, bool) override {
        if (of(s).name != "painted")
            return false;
        g.fillAll(juce::Colours::green);
        return true;
    }
    // Nothing is drawn for d, which shows that the triangle is the model's to leave out.
    void drawDisclosureTriangle(void* s, juce::Graphics& g, int width, int height, bool open,
                                bool selected, bool over) override {
        if (of(s).name != "d")
            Model::drawDisclosureTriangle(s, g, width, height, open, selected, over);
    }
    juce::Colour getSectionHeaderBackgroundColour(void* s, bool selected) override {
        return selected ? juce::Colours::blue : Model::getSectionHeaderBackgroundColour(s, false);
    }
    juce::Colour getSectionHeaderTextColour(void* s, bool selected) override {
        return selected ? juce::Colours::yellow : Model::getSectionHeaderTextColour(s, false);
    }
    bool takesclicks = false;
};

class ToldList : public TableTest {
protected:
    void SetUp() override {
        TableTest::SetUp();
        // At first these are 12 rows: 4 for a with three of its five items, 1 for the closed b, 2
        // for c without a header, 3 for "painted" and 2 for d, whose header can be selected.
        model.sections = {{"a", 5},
                          {"b", 2, false},
                          {"c", 2, true, false},
                          {"painted", 2},
                          {"d", 1, true, true, false, true}};
    }
    // Taking the words out of the model as they are written leaves each step with only what it
    // caused itself.
    static std::string state(HierarchicalListBox& list, Model& model) {
        std::string text = "    rows " + std::to_string(list.getNumRows()) + ", selected";
        for (int i = 0; i < list.getNumSelectedRows(); ++i)
            text += " " + std::to_string(list.getSelectedRow(i));
        return text + ", top " + std::to_string(list.getRowContainingPosition(5, 0)) +
               "\n    heard " + std::exchange(model.heard, "") + "\n" + repainted(list);
    }

    Teller model;
};

// The steps build on each other: selection, scroll position and open sections carry over, so
// adding, removing or moving one changes the stored text of those after it.
TEST_F(ToldList, HearsOfEverythingThatIsDone) {
    HierarchicalListBox list("", &model);
    list.setMultipleSelectionEnabled(true);
    ListWindow window(list, 300, 100); // five rows
    // Points into the vector; the steps change fields of the sections but not their number.
    Section* const all = model.sections.data();
    const int down = juce::KeyPress::downKey, up = juce::KeyPress::upKey;
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"as it begins", [] {}},
        {"the title of a is clicked", [&] { window.click(18, 10); }},
        {"and again", [&] { window.click(18, 10); }},
        {"the triangle of a", [&] { window.click(17, 10); }},
        {"that of b", [&] { window.click(17, 30); }},
        {"the title of b, which has few", [&] { window.click(100, 30); }},
        {"the title of a, which is closed", [&] { window.click(100, 10); }},
        {"the title of a twice", [&] { window.double_click(100, 10); }},
        {"an item", [&] { window.click(100, 30); }},
        {"another one, too", [&] { window.click(100, 70, juce::ModifierKeys::ctrlModifier); }},
        {"an item twice", [&] { window.double_click(100, 50); }},
        {"a is closed", [&] { list.setHeaderOpen(all, false); }},
        {"an item of b is selected", [&] { list.selectRow(2); }},
        {"a is opened", [&] { list.toggleHeaderOpen(all); }},
        {"a shows less", [&] { list.toggleMoreOrLess(all); }},
        {"b is closed", [&] { list.toggleHeaderOpen(all + 1); }},
        {"the model takes clicks on titles",
         [&] {
             model.takesclicks = true;
             window.click(100, 10);
             window.click(10, 10);
         }},
        {"to the last title", [&] { list.scrollToSectionHeader(all + 4); }},
        {"to that of b", [&] { list.scrollToSectionHeader(all + 1); }},
        {"to the first", [&] { list.scrollToSectionHeader(all); }},
        {"down", [&] { EXPECT_TRUE(list.otherKeyPressed(juce::KeyPress(down), 0)); }},
        {"down", [&] { list.selectNext(); }},
        {"up", [&] { EXPECT_TRUE(list.otherKeyPressed(juce::KeyPress(up), 0)); }},
        {"up", [&] { list.selectPrevious(); }},
        {"x", [&] { EXPECT_TRUE(list.otherKeyPressed(juce::KeyPress('x', {}, 'x'), 2)); }},
        {"y", [&] { EXPECT_FALSE(list.otherKeyPressed(juce::KeyPress('y', {}, 'y'), 2)); }},
        {"delete", [&] { list.keyPressed(juce::KeyPress(juce::KeyPress::deleteKey)); }},
        {"return", [&] { list.keyPressed(juce::KeyPress(juce::KeyPress::returnKey)); }},
        {"a title is selected, and deleted",
         [&] {
             list.selectRow(0);
             list.keyPressed(juce::KeyPress(juce::KeyPress::deleteKey));
         }},
        {"keys beyond the rows",
         [&] {
             // Far behind the last row, so the row has no section; neither key may fail on that.
             list.deleteKeyPressed(99);
             list.returnKeyPressed(99);
         }},
    };
    std::string told;
    for (const auto& [name, act] : steps) {
        act();
        told += std::string(name) + "\n" + state(list, model);
    }
    for (Section& each : model.sections) {
        // Item 0 is asked for, not the header, so an open section with a header gives the row
        // behind it.
        int row = -1;
        list.sectionAndRowToRow(&each, 0, row);
        told += each.name + " has " + std::to_string(list.sectionRowCount(&each)) +
                " rows, its first item at " + std::to_string(row) + "\n";
    }
    expect_stored("tests/ui/lists/sections.txt", told);
}

// The window has room for 14 rows: the 12 there are at first, and the two more once a shows all
// five items.
TEST_F(ToldList, DrawsItsRows) {
    std::string drawn;
    const auto draw = [&](const char* what, juce::Component& list) {
        drawn += std::string(what) + "\n" + drawing_of(list);
    };
    HierarchicalListBox list("", &model);
    ListWindow window(list, 300, 280);
    draw("three of five, and a closed section", list);
    // Row 2 is the second item of a, the one with an icon and no detail.
    list.selectRow(2);
    list.toggleMoreOrLess(model.sections.data());
    draw("five, and one selected", list);
    // Takes out a, and then c and "painted", which leaves b and d. The handles of those two
    // change, hence the update before the next selection: row 0 is b's title and row 1 is d's.
    model.sections.erase(model.sections.begin(), model.sections.begin() + 1);
    model.sections.erase(model.sections.begin() + 1, model.sections.begin() + 3);
    list.updateContent();
    list.selectRow(1);
    draw("a title that can be selected", list);
    list.selectRow(0);
    draw("and one that can't", list);

    struct : HierarchicalListBoxModel { // which answers only what it must
        int getNumSections() override { return 1; }
        // One section is enough, so the model itself serves as its handle.
        void* getSectionAtIndex(int) override { return this; }
        bool isSectionOpen(void*) override { return true; }
        bool isSectionHeaderVisible(void*) override { return true; }
        int getNumRowsForSection(void*) override { return 30; }
        juce::String getSectionHeaderName(void*) override { return "Section"; }
    } silent;
    HierarchicalListBox plain("", &silent);
    ListWindow other(plain, 300, 80);
    plain.selectRow(2);
    draw("without colours", plain);
    // The header and twenty of the thirty items, since this model doesn't give a count of its own.
    EXPECT_EQ(plain.getNumRows(), 21);
    // The defaults have to clear what they are handed, so all three start with something in them.
    juce::Image icon(juce::Image::ARGB, 8, 6, true);
    juce::String text = "before", detail = "before";
    silent.getSectionItem(&silent, 0, icon, nullptr, text, detail);
    EXPECT_TRUE(icon.isNull() && text.isEmpty() && detail.isEmpty());
    expect_stored("tests/ui/lists/sectionrows.txt", drawn);
}

// Every question gets an empty answer when there is no model. `this` serves as a handle that isn't
// null but is no section either, so the list mustn't read from it.
TEST_F(ToldList, IsEmptyWithoutAModel) {
    HierarchicalListBox list("", nullptr);
    ListWindow window(list, 300, 80);
    window.click(10, 10);
    void* section = this;
    int row = 7;
    bool header = true;
    list.rowToSectionAndRow(0, &section, row, header);
    EXPECT_EQ(section, nullptr);
    EXPECT_EQ(row, 7);
    EXPECT_FALSE(header);
    list.sectionAndRowToRow(this, 3, row);
    EXPECT_EQ(row, 0);
    juce::SparseSet<int> rows;
    rows.addRange({0, 2});
    EXPECT_TRUE(list.transformRows(rows, &section).isEmpty());
    EXPECT_EQ(list.getDragSourceDescription(rows).toString(), "");
    list.toggleHeaderOpen(this);
    list.toggleMoreOrLess(this);
    list.scrollToSectionHeader(this);
    list.deleteKeyPressed(0);
    list.returnKeyPressed(0);
    list.selectedRowsChanged(0);
    // The arrow keys count as used even with nowhere to go; other keys are left for somebody else.
    EXPECT_TRUE(list.otherKeyPressed(juce::KeyPress(juce::KeyPress::upKey), 0));
    EXPECT_TRUE(list.otherKeyPressed(juce::KeyPress(juce::KeyPress::downKey), 0));
    EXPECT_FALSE(list.otherKeyPressed(juce::KeyPress('x'), 0));
    EXPECT_EQ(list.getNumRows() + list.sectionRowCount(this), 0);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
