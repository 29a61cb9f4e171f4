// For tests of tables: a client that answers from a map, and writes down what it hears.
//
//     Table table({"name", "size"}, 3); // columns, and rows, whose references are their numbers
//     table.texts["name"][1] = "one";
//     DataViewComponent& shown = table.show(view); // the view of a patcher
//     click(shown, 10, 30);
//     EXPECT_EQ(table.heard(), "selectedrow 1\nselected name 1");
#pragma once

#include "graphics/themecolor.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/tables/DataTableComponent.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/tables/jdataview.h"

#include <functional>
#include <map>
#include <string>
#include <vector>

class TableTest : public ViewTest {
protected:
    void SetUp() override;
    void TearDown() override;
    void load_theme(const char* name); // "default" or "light"

    _patcherview* view; // of an empty patcher
    ZubLookAndFeel look;
};

class Table {
public:
    explicit Table(const std::vector<std::string>& columns, long rows = 0);
    ~Table();
    Table(const Table&) = delete;

    // In a window that nobody sees.
    DataViewComponent& show(_patcherview* view, int width = 300, int height = 200);
    void hide(_patcherview* view);
    void close_windows() { std::exchange(windows, {}).clear(); }

    _jcolumn* column(const char* name) const;
    void* row(long number) const { return (void*)number; }
    std::string order() const; // of all rows, "3 1 2"

    std::string heard();                   // the messages since the last call, one a line
    long asked(const char* message) const; // how often, for questions and the keyboard's focus

    // Whatever the client gets, questions included.
    std::function<void(const std::string& message)> during;

    std::map<std::string, std::map<long, std::string>> texts;
    std::map<std::string, std::map<long, std::vector<atom>>> values;
    std::map<std::string, long> components, options; // by column
    std::vector<atom> menu, units;
    long ticked = -1;
    long unexplained = 0;                   // a row without info button
    std::function<long(long, long)> before; // for custom sorts
    std::map<long, void*> objects;          // that drags of rows carry

    _jdataview* data; // may be freed by a test, which then sets null
    void* client;

private:
    struct ShownWindow {
        std::unique_ptr<juce::Component> window;
        std::unique_ptr<DataViewComponent> table; // as if a box owned it
    };
    std::vector<ShownWindow> windows;
};

// In pixels of the component. Through the window, as the framework delivers them.
void mouse_move(DataViewComponent& view, int x, int y);
void mouse_press(DataViewComponent& view, int x, int y,
                 juce::ModifierKeys keys = juce::ModifierKeys::leftButtonModifier);
void mouse_drag(DataViewComponent& view, int x, int y);
void mouse_release(DataViewComponent& view, int x, int y);
void click(DataViewComponent& view, int x, int y,
           juce::ModifierKeys keys = juce::ModifierKeys::leftButtonModifier);
// Released at once, with its keys still held: a long press does less to what is selected already.
void tap(DataViewComponent& view, int x, int y, juce::ModifierKeys keys);
void double_click(DataViewComponent& view, int x, int y);
void type(DataViewComponent& view, const char* text);

DataTableComponent* cell_of(DataViewComponent& view, const char* column, long row);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
