/*
 * Connects a data table to a client that answers from the maps of its `Table`, and drives the
 * table's view with made-up mouse and key events. Handlers that leave a trace end either in
 * `hear`, which adds a line to a log, or in `ask`, which only counts; both then run the test's
 * `during`. The log, the counts and the client used for sorting are static, so all tables share
 * them, and making or showing one empties the first two. Mouse events go through the peer of a
 * window, so `Table::show` must come before them.
 */
#include "tests/ui/tables/support/table.h"

#include "files/paths/pathobject.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <cstring>
#include <filesystem>

struct Window : Offscreen<juce::Component>, juce::DragAndDropContainer {};

namespace {

// `table` is filled in by the constructor of `Table` and set to null by its destructor, so a
// handler that can run while the windows close has to check it.
struct tableclient {
    object header;
    Table* table;
};

// Newlines stand only between messages, so a single message reads as "unselected" with nothing
// after it.
std::string s_heard;
std::map<std::string, long> s_asked;

// Does nothing once the table is gone or while the test has set no `during`.
void let_act(tableclient* x, const std::string& message) {
    if (const auto act = x->table ? x->table->during : nullptr) // a copy: it may replace itself
        act(message);
}

// The line is written before `during` runs, so messages that `during` itself causes come after the
// one that started them.
void hear(tableclient* x, const std::string& message, const std::string& details) {
    s_heard += (s_heard.empty() ? "" : "\n") + message + details;
    let_act(x, message);
}

// Questions are counted apart from the log, so `heard` stays free of them however often the table
// paints.
void ask(tableclient* x, const char* message) {
    ++s_asked[message];
    let_act(x, message);
}

// Starts with a space so that it can follow the name of a message: column "name" and row 1 give "
// name 1". The row's pointer is really its number.
std::string place(const symbol* column, void* row) {
    return std::string(" ") + column->name + " " + std::to_string((long)row);
}

// A cell without an entry gets an empty one from the map and shows as blank. Text longer than the
// caller's buffer is cut by `snprintf`.
void getcelltext(tableclient* x, symbol* column, void* row, char* text, long size) {
    if (x->table)
        snprintf(text, size, "%s", x->table->texts[column->name][(long)row].c_str());
    ask(x, "getcelltext");
}

// A cell without values answers with a count of 0.
void getcellvalue(tableclient* x, symbol* column, void* row, long* count, atom* value) {
    if (x->table) {
        const std::vector<atom>& known = x->table->values[column->name][(long)row];
        std::copy(known.begin(), known.end(), value);
        *count = (long)known.size();
    }
    ask(x, "getcellvalue");
}

void getcellmenu(tableclient* x, symbol*, void*, long* count, atom* items, char**, long* ticked) {
    std::copy(x->table->menu.begin(), x->table->menu.end(), items);
    *count = (long)x->table->menu.size();
    *ticked = x->table->ticked;
    ask(x, "getcellmenu");
}

// The caller gets a newly allocated array, not a pointer into the test's vector, which may change
// or go away.
void getcellunitsyms(tableclient* x, symbol*, void*, long* count, atom** units) {
    *count = (long)x->table->units.size();
    *units = (atom*)sysmem_newptr(*count * sizeof(atom));
    std::copy(x->table->units.begin(), x->table->units.end(), *units);
    ask(x, "getcellunitsyms");
}

// Tells the width of the cell it was asked about, so a test can check the rectangle as well: "name
// 1, 100 wide". It is neither logged nor counted.
void getcelltooltip(tableclient*, symbol* column, void* row, _rect cell, char* text, long size) {
    snprintf(text, size, "%s %ld, %g wide", column->name, (long)row, cell.width);
}

// The text goes through `gensym` because only a pointer is handed back: the joined string dies at
// the end of the line, while the name of a symbol stays.
void clue(tableclient*, symbol* column, void* row, const char** title, const char** text, long*,
          long*) {
    *title = column->name;
    *text = gensym(("what stands in" + place(column, row)).c_str())->name;
}

// True for each row but `unexplained`. That is 0 at first, which is no row made by the
// constructor, as those count from 1.
void* iscellexplained(tableclient* x, symbol*, void* row) {
    return (void*)(long)(x->table->unexplained != (long)row);
}

// A column without an entry answers 0 for both, since the map makes a zero when asked.
void component(tableclient* x, symbol* column, void*, long* kind, long* options, symbol**) {
    if (x->table) {
        *kind = x->table->components[column->name];
        *options = x->table->options[column->name];
    }
    ask(x, "component");
}

void* getrowobject(tableclient* x, void* row) {
    return x->table->objects[(long)row];
}

// The new value is stored before it is logged, so `during` and later calls of `getcellvalue`
// already see it.
void value(tableclient* x, symbol* column, void* row, long count, atom* atoms) {
    if (x->table)
        x->table->values[column->name][(long)row].assign(atoms, atoms + count);
    hear(x, "value", place(column, row) + ": " + describe(count, atoms));
}

// A handler isn't told by which message it was called, so the name is a template argument and each
// message gets a function of its own.
template <symbol_text name> void cell_message(tableclient* x, symbol* column, void* row) {
    hear(x, name.text, place(column, row));
}
template <symbol_text name> void row_message(tableclient* x, void* row) {
    hear(x, name.text, " " + std::to_string((long)row));
}
// Counted, not logged: a test reads these with `asked`.
template <symbol_text name> void view_message(tableclient* x, void*) {
    ask(x, name.text);
}
void unselected(tableclient* x) {
    hear(x, "unselected", "");
}
// Without data the sort is over: the log gets "sortdata name done", otherwise "up" for a direction
// other than 0 and "down" for 0.
void sortdata(tableclient* x, symbol* column, const jdataview_sortdata* data) {
    hear(x, "sortdata",
         std::string(" ") + column->name + (data ? data->direction ? " up" : " down" : " done"));
}

// `before` receives two rows and no client, so the client has to be found here. It is that of the
// `Table` made last, which means that custom sorts work for that one only.
tableclient* s_sorting;
long before(void* a, void* b) {
    return s_sorting->table->before((long)a, (long)b);
}

// The class is made and registered once, at the first call. The caller must set `table` in the new
// object.
tableclient* client_new() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("tableclient", nullptr, nullptr, sizeof(tableclient), nullptr, 0);
        const messagerow messages[] = {
            {"getcelltext", (method)getcelltext},
            {"getcellvalue", (method)getcellvalue},
            {"getcellmenu", (method)getcellmenu},
            {"getcellunitsyms", (method)getcellunitsyms},
            {"getcelltooltip", (method)getcelltooltip},
            {"clue", (method)clue},
            {"iscellexplained", (method)iscellexplained},
            {"component", (method)component},
            {"getrowobject", (method)getrowobject},
            {"value", (method)value},
            {"begin", (method)cell_message<"begin">},
            {"end", (method)cell_message<"end">},
            {"selected", (method)cell_message<"selected">},
            {"doubleclick", (method)cell_message<"doubleclick">},
            {"contextualclick", (method)cell_message<"contextualclick">},
            {"selectedrow", (method)row_message<"selectedrow">},
            {"unselected", (method)unselected},
            {"focusgained", (method)view_message<"focusgained">},
            {"focuslost", (method)view_message<"focuslost">},
            {"sortdata", (method)sortdata},
            {"before", (method)before},
        };
        class_addmessages(made, messages);
        class_register("nobox"_sym, made);
        return made;
    }();
    return (tableclient*)object_alloc(c);
}

} // namespace

void TableTest::SetUp() {
    ViewTest::SetUp();
    load_theme("default");
    juce::LookAndFeel::setDefaultLookAndFeel(&look);
    view = show(new_patcher());
}

// The look is a member of the test, so the framework has to let go of it before it is destroyed.
void TableTest::TearDown() {
    juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
    ViewTest::TearDown();
}

// The folder is relative to the working directory, so tests must start where `resources` lies. A
// failed assertion leaves only this function: the look then keeps its colours and the test goes
// on.
void TableTest::load_theme(const char* name) {
    const auto folder = std::filesystem::absolute("resources/interfaces/themes").string();
    const std::string file = std::string(name) + ".zubtheme";
    ASSERT_EQ(jcolor_loadtheme(file.c_str(), pathid_fromdiskpath(folder), 0), 0);
    look.updateColours();
}

// Rows get the references 1 to `rows` and texts such as "size2". Each column is 100 pixels wide,
// so the second one begins at 100, which tests rely on when they click.
Table::Table(const std::vector<std::string>& columns, long rows) : data(jdataview_new()) {
    auto* const x = client_new();
    x->table = this;
    client = s_sorting = x;
    jdataview_setclient(data, x);
    for (const std::string& name : columns) {
        _jcolumn* const c = jdataview_addcolumn(data, gensym(name.c_str()), nullptr);
        jcolumn_setlabel(c, gensym(name.c_str()));
        jcolumn_setmaxwidth(c, 200);
        jcolumn_setwidth(c, 100);
        jcolumn_setrowcomponentmsg(c, "component"_sym);
        jcolumn_setvaluemsg(c, "value"_sym, "begin"_sym, "end"_sym);
    }
    // The texts are there before the rows are added, so a question asked during the adding finds
    // its answer.
    std::vector<void*> all(rows);
    for (long i = 0; i < rows; ++i) {
        all[i] = row(i + 1);
        for (const std::string& name : columns)
            texts[name][i + 1] = name + std::to_string(i + 1);
    }
    jdataview_addrows(data, rows, all.data());
    // What building the table caused is forgotten, so tests hear only their own steps.
    s_heard.clear();
    s_asked.clear();
}

Table::~Table() {
    // Dropped first, as it may refer to things of the test and would otherwise still run for
    // messages sent during the closing.
    during = nullptr;
    ((tableclient*)client)->table = nullptr;
    // The views show `data`, so they go before it, and the client goes last because the table
    // refers to it until then.
    close_windows();
    if (data)
        object_free(data);
    object_free(client);
}

DataViewComponent& Table::show(_patcherview* view, int width, int height) {
    jdataview_patchervis(data, view, nullptr);
    DataViewComponent* const made = jdataview_getview(data, view);
    auto window = std::make_unique<Window>();
    // Gives the window the peer through which `send` delivers events.
    window->addToDesktop(0);
    window->setVisible(true);
    window->setBounds(0, 0, width, height);
    window->addAndMakeVisible(made);
    made->setBounds(window->getLocalBounds());
    // Adding a component to a window doesn't hand it over, so both are owned here. Members are
    // destroyed in reverse order: the view goes before its window.
    windows.push_back({std::move(window), std::unique_ptr<DataViewComponent>(made)});
    // Work that showing put off is done now, and its messages are thrown away with the rest.
    handle_messages();
    s_heard.clear();
    s_asked.clear();
    return *made;
}

// The window and its component stay until `close_windows`.
void Table::hide(_patcherview* view) {
    jdataview_patcherinvis(data, view);
}

_jcolumn* Table::column(const char* name) const {
    return jdataview_getnamedcolumn(data, gensym(name));
}

// Sections follow one another without a mark: "3 1" and "2" become "3 1 2".
std::string Table::order() const {
    std::string text;
    for (long s = 0; s < jdataview_numsections(data); ++s) {
        _jdvsection* const section = jdataview_getnthsection(data, s);
        for (long i = 0; i < jdataview_section_getnumrows(data, section); ++i)
            text += (text.empty() ? "" : " ") +
                    std::to_string((long)jdataview_id2row(data, section, i));
    }
    return text;
}

std::string Table::heard() {
    return std::exchange(s_heard, "");
}

long Table::asked(const char* message) const {
    return s_asked[message];
}

// --- The mouse and the keyboard

static juce::int64 s_step = 1000; // milliseconds between two events: no double clicks

// The view fills its window from the corner, so its coordinates are also those of the peer. Time
// is made up and only moves forward, by `s_step` for each event, so the speed of the machine can't
// turn two clicks into a double click.
static void send(DataViewComponent& view, int x, int y, juce::ModifierKeys keys) {
    static juce::int64 time = juce::Time::currentTimeMillis();
    time += s_step;
    juce::ComponentPeer* const peer = view.getPeer();
    const juce::Component::SafePointer<juce::Component> window(&peer->getComponent());
    peer->handleMouseEvent(juce::MouseInputSource::mouse, {(float)x, (float)y}, keys, 0, 0, time);
}

void mouse_move(DataViewComponent& view, int x, int y) {
    send(view, x, y, {});
}

// The framework's current modifiers are set as well, for code that asks for these instead of
// looking at the event. `mouse_drag` takes its buttons from there.
void mouse_press(DataViewComponent& view, int x, int y, juce::ModifierKeys keys) {
    juce::ModifierKeys::currentModifiers = keys;
    send(view, x, y, keys);
}

void mouse_drag(DataViewComponent& view, int x, int y) {
    send(view, x, y, juce::ModifierKeys::currentModifiers);
}

void mouse_release(DataViewComponent& view, int x, int y) {
    juce::ModifierKeys::currentModifiers = {};
    send(view, x, y, {});
}

// The press may delete the view, for example through `during`, so the release is sent only if it
// still exists. The modifiers are reset in either case.
void click(DataViewComponent& view, int x, int y, juce::ModifierKeys keys) {
    const juce::Component::SafePointer<DataViewComponent> there(&view);
    mouse_press(view, x, y, keys);
    if (there)
        mouse_release(view, x, y);
    juce::ModifierKeys::currentModifiers = {};
}

void tap(DataViewComponent& view, int x, int y, juce::ModifierKeys keys) {
    const juce::Component::SafePointer<DataViewComponent> there(&view);
    mouse_press(view, x, y, keys);
    // The release follows 10 milliseconds after the press, with command or shift still held but no
    // button. Both the step and the modifiers are put back at the end for the next event.
    s_step = 10;
    juce::ModifierKeys::currentModifiers = keys.withoutMouseButtons();
    if (there)
        send(view, x, y, juce::ModifierKeys::currentModifiers);
    juce::ModifierKeys::currentModifiers = {};
    s_step = 1000;
}

// The first press keeps the long step, so it doesn't join an earlier click. The second press comes
// 20 milliseconds after it. The view is checked before each further event, as any of them may
// delete it.
void double_click(DataViewComponent& view, int x, int y) {
    const juce::Component::SafePointer<DataViewComponent> there(&view);
    mouse_press(view, x, y);
    s_step = 10;
    if (there)
        mouse_release(view, x, y);
    if (there)
        click(view, x, y);
    s_step = 1000;
}

// Goes straight to the list box, so neither the window nor the keyboard's focus matters.
void type(DataViewComponent& view, const char* text) {
    for (const char* c = text; *c; ++c)
        view.getListBox()->keyPressed(juce::KeyPress(*c, {}, *c));
}

// Null if the table doesn't have the row, or if what stands in the cell is no
// `DataTableComponent`.
DataTableComponent* cell_of(DataViewComponent& view, const char* column, long row) {
    long index;
    _jdvsection* section;
    _jdataview* const data = view.getModel();
    if (!jdataview_findrow(data, (void*)row, &index, &section))
        return nullptr;
    return dynamic_cast<DataTableComponent*>(view.getListBox()->getSectionCellComponent(
        section, (int)jdataview_colname2id(data, gensym(column)), (int)index));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
