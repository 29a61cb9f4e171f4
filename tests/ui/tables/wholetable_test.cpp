// Tables as they are drawn: with each setting, and with each kind of cell. Stored beside this file.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/painted/recorder.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/ui/tables/support/table.h"
#include "ui/tables/tabletexts.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <functional>

namespace {

using WholeTable = TableTest;

// Red, green, blue and alpha from 0 to 1, all of them opaque. The setters take colours by address,
// so these are named constants and not temporaries.
constexpr _jrgba red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1};

} // namespace

// Changes one table step by step and records what each step alters in its drawing. The steps build
// on each other: a new one put in the middle acts on all that was set before it, and can change
// what is recorded for those after it.
TEST_F(WholeTable, IsDrawnAsItIsSet) {
    Table table({"name", "size"}, 4);
    _jdataview* const x = table.data;
    _jdvsection* const more = jdataview_newsection(x, "More", nullptr, nullptr, 1, 1);
    // Row 5 goes into the section "More" by hand, so the steps that close, open and strip the
    // section have a row to act on. Its text is set before the table is first shown, so the first
    // drawing already has it.
    jdataview_addrowtosection(x, more, table.row(5));
    table.texts["name"][5] = "five";
    DataViewComponent& shown = table.show(view);
    _jcolumn *const name = table.column("name"), *const size = table.column("size");
    // Each pair is a heading in the stored text and the act that belongs to it, so rewording a
    // heading changes what is compared. The lambdas hold references to the locals above and run
    // only in the loop below. The order matters: a colour or a thickness is set in one step and
    // often taken back or covered in a later one.
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"one selected", [&] { jdataview_selectcell(x, "name"_sym, table.row(2)); }},
        {"no grid", [&] { jdataview_setdrawgrid(x, 0); }},
        {"separators", [&] { jdataview_setpaintcellseparator(x, 1); }},
        {"the selection is the client's", [&] { jdataview_setcustomselectcolor(x, 1); }},
        {"it is the table's", [&] { jdataview_setcustomselectcolor(x, 0); }},
        {"gradients", [&] { jdataview_setusegradient(x, 1); }},
        {"no gradients", [&] { jdataview_setusegradient(x, 0); }},
        {"plain headers of sections", [&] { jdataview_setheadersolidcolor(x, 1); }},
        {"no line above them", [&] { jdataview_setdrawheadertopline(x, 0); }},
        {"one below", [&] { jdataview_setdrawheaderbottomline(x, 1); }},
        {"one row colour", [&] { jdataview_setrowcolor1(x, &red); }},
        {"the other", [&] { jdataview_setrowcolor2(x, &green); }},
        {"a selected row", [&] { jdataview_setselectcolor(x, &blue); }},
        {"headers' texts", [&] { jdataview_setheadertextcolor(x, &red); }},
        {"headers", [&] { object_attr_setjrgba(x, "headerbgcolor"_sym, &green); }},
        {"headers' lines", [&] { object_attr_setjrgba(x, "headerlinecolor"_sym, &blue); }},
        {"insets", [&] { jdataview_setrowinset(x, 2, 3); }},
        {"none", [&] { jdataview_setrowinset(x, 0, 0); }},
        {"a border", [&] { jdataview_setborderthickness(x, 3); }},
        {"in a colour", [&] { jdataview_setbordercolor(x, &red); }},
        {"none", [&] { jdataview_setborderthickness(x, 0); }},
        {"high rows", [&] { jdataview_setheight(x, 25); }},
        {"a low header", [&] { jdataview_setcolumnheaderheight(x, 12); }},
        {"a font", [&] { jdataview_setfontname(x, "JetBrains Mono"_sym); }},
        {"its size", [&] { jdataview_setfontsize(x, 18); }},
        {"a label", [&] { jcolumn_setlabel(name, "Name"_sym); }},
        {"a width", [&] { jcolumn_setwidth(name, 130); }},
        {"beyond the widest", [&] { jcolumn_setwidth(name, 1300); }},
        {"the widest", [&] { jcolumn_setmaxwidth(name, 90); }},
        {"the narrowest", [&] { jcolumn_setminwidth(size, 120); }},
        {"a hidden column", [&] { jcolumn_setvisible(size, 0); }},
        {"all columns", [&] { jdataview_show_hidden_columns(x); }},
        {"the other way round", [&] { jdataview_movecolumn(x, size, 0); }},
        {"sorted backwards", [&] { jdataview_sortcolumn(x, "name"_sym, 0); }},
        {"and forwards", [&] { jdataview_sortcolumn(x, "name"_sym, 1); }},
        {"a closed section", [&] { jdataview_section_setopen(x, more, 0); }},
        {"an open one", [&] { jdataview_section_setopen(x, more, 1); }},
        {"without its header",
         [&] {
             // The redraw gets null in place of a row, because what changed is the header of a
             // section and not one row.
             jdataview_section_setheadervisible(x, more, 0);
             jdataview_redrawrow(x, nullptr);
         }},
        {"columns that fill it",
         [&] {
             // The setting is on before the size changes, so the resize to 260 by 220 already
             // happens under it.
             jdataview_setautosizerightcolumn(x, 1);
             shown.setSize(260, 220);
         }},
        {"a row less", [&] { jdataview_deleterow(x, table.row(1)); }},
        {"nothing selected", [&] { shown.deselect(); }},
        {"other texts",
         [&] {
             // The map belongs to the test, and writing to it is no call to the table, so the row
             // is asked to redraw afterwards. Row 3 is still there at this point: only row 1 was
             // deleted.
             table.texts["name"][3] = "changed";
             jdataview_redrawrow(x, table.row(3));
         }},
        {"empty, with a sentence",
         [&] {
             // The sentence is set before the rows go, so one drawing shows both. This has to stay
             // the last step, as the others need rows to act on.
             jdataview_setemptytext(x, "Nothing is here.");
             jdataview_clear(x);
         }},
    };
    // The first drawing is told whole and ends with an empty line. After it only differences are
    // told, which keeps the stored text short and shows what each setting does.
    std::string before = drawing_of(shown), told = before + "\n";
    for (const auto& [what, act] : steps) {
        act();
        // Work that the step put off is done before the drawing is taken. The queue comes first,
        // since what runs from it may send messages in turn. Without this a change could turn up
        // under the heading of a later step.
        sched_dequeue();
        handle_messages();
        const std::string now = drawing_of(shown);
        // The heading is written even when nothing changed, so a step without effect is seen as a
        // heading with no differences under it.
        told += std::string(what) + "\n" + changes(before, now);
        // Each step is compared with the one just before it and not with the first drawing.
        before = now;
    }
    // Everything is compared once at the end, so a difference in an early step doesn't hide the
    // later ones.
    expect_stored("tests/ui/tables/settings.txt", told);
}

// Draws one cell for each row of a list of cases. Every case gets a table of its own with one
// column and one row, so no option, text or value is carried over to the next.
TEST_F(WholeTable, DrawsEachKindOfCell) {
    // Values as lists of atoms: no atom at all, one number, a number followed by its unit, and two
    // symbols. "two words" is one atom although it has a space in it.
    const std::vector<atom> none, number = {float_atom(2.5)},
                                  time = {long_atom(4), symbol_atom("ms")},
                                  words = {symbol_atom("one"), symbol_atom("two words")};
    // The fill runs from red to blue. The atom made of it below refers to this object, so the
    // dictionary has to live until the last case is drawn.
    _dictionary* const fill = parse(R"({"type": "gradient", "color1": [1, 0, 0, 1],
        "color2": [0, 0, 1, 1], "angle": 270.0, "proportion": 0.5})");
    const std::vector<atom> gradient = {object_atom(fill)};
    // A path with several folders, long enough to show what becomes of it in a narrow cell. It is
    // drawn 200 wide for "choose" and "view" and 400 wide for "clear".
    const char* const path = "Root:/home/somebody/music/verses/refrain.wav";
    const struct {
        const char* what;
        long kind, options;
        const char* text;
        std::vector<atom> value;
        // Holds for each case that names no width of its own: "text" is drawn 200 wide, "long
        // text" 60.
        int width = 200;
    } cases[] = {
        {"off", JCOLUMN_COMPONENT_CHECKBOX, 0, "", {long_atom(0)}},
        {"on", JCOLUMN_COMPONENT_CHECKBOX, 0, "", {long_atom(1)}},
        {"on, disabled", JCOLUMN_COMPONENT_CHECKBOX, JCELL_DISABLED, "", {long_atom(1)}},
        {"text", JCOLUMN_COMPONENT_TEXT, 0, "some words", none},
        {"long text", JCOLUMN_COMPONENT_TEXT, 0, "many words that are too long for this", none, 60},
        {"disabled text", JCOLUMN_COMPONENT_TEXT, JCELL_DISABLED, "some words", none},
        {"edit", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON, "text", none},
        {"choose", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_CHOOSE, path,
         none},
        {"clear", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_SET, path, none,
         400},
        {"set", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_SET, "", none},
        {"view", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_VIEW, path, none},
        {"scan", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_SCAN, "", none},
        {"disabled button", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_BUTTON | JCELL_DISABLED, "text",
         none},
        {"unit", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_UNIT, "", time},
        {"unit that is dragged", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_UNIT_DRAG, "", time, 80},
        {"disabled unit", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_UNIT | JCELL_DISABLED, "", time},
        {"menu of values", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_MENU, "value", none},
        {"icon", JCOLUMN_COMPONENT_TEXT, JCELL_TEXT_ICON, "beside an icon", none},
        {"slider", JCOLUMN_COMPONENT_SLIDER, 0, "", number},
        {"slider without its field", JCOLUMN_COMPONENT_SLIDER, JCELL_SLIDER_NOBOX, "", number},
        {"slider to 1", JCOLUMN_COMPONENT_SLIDER, JCELL_SLIDER_UNITY, "", {float_atom(0.25)}},
        {"colour", JCOLUMN_COMPONENT_COLOR, 0, "", {float_atom(1), float_atom(0.5), float_atom(0)}},
        {"transparent colour",
         JCOLUMN_COMPONENT_COLOR,
         0,
         "",
         {float_atom(1), float_atom(0.5), float_atom(0), float_atom(0.5)},
         60},
        {"gradient", JCOLUMN_COMPONENT_COLOR, 0, "", gradient},
        {"menu", JCOLUMN_COMPONENT_MENU, 0, "", words},
        {"menu by index", JCOLUMN_COMPONENT_MENU, JCELL_MENU_INDEX, "", {long_atom(1)}},
        {"beyond the last", JCOLUMN_COMPONENT_MENU, JCELL_MENU_INDEX, "", {long_atom(3)}},
        {"disabled menu",
         JCOLUMN_COMPONENT_MENU,
         JCELL_MENU_INDEX | JCELL_DISABLED,
         "",
         {long_atom(0)}},
        {"plain menu", JCOLUMN_COMPONENT_MENU, JCELL_MENU_PLAIN, "as a text", {long_atom(0)}},
        {"fonts", JCOLUMN_COMPONENT_MENU, JCELL_MENU_FONTS, "", {symbol_atom("Lato")}},
        {"styles", JCOLUMN_COMPONENT_MENU, JCELL_MENU_STYLES, "", {symbol_atom("")}},
        {"a style", JCOLUMN_COMPONENT_MENU, JCELL_MENU_STYLES, "", {symbol_atom("mine")}},
        {"no value", JCOLUMN_COMPONENT_MENU, 0, "", none},
    };
    // Set once before the loop, so the digits are drawn in a named font and not in whatever the
    // machine has as its default.
    look.setDefaultSansSerifTypefaceName("Lato"); // of the numbers in sliders
    std::string told;
    for (const auto& c : cases) {
        Table table({"a"}, 1);
        // The cell is described by the name of its column and the number of its row, here "a" and
        // 1. All of it is in place before the table is shown.
        table.components["a"] = c.kind;
        table.options["a"] = c.options;
        table.texts["a"][1] = c.text;
        table.values["a"][1] = c.value;
        // Every case gets the same three entries, but only menus have a use for them. Counted from
        // 0 they have the indexes 0 to 2, so the case with the value 3 lies past the end.
        table.menu = {symbol_atom("first"), symbol_atom("second"), symbol_atom("third")};
        // The limit is raised before the width is set. Cases ask for up to 400, and a width set
        // first could be held to a smaller limit.
        jcolumn_setmaxwidth(table.column("a"), 500);
        jcolumn_setwidth(table.column("a"), c.width);
        // 450 leaves room for the widest cell, which is 400.
        DataViewComponent& shown = table.show(view, 450, 60);
        DataTableComponent* const cell = cell_of(shown, "a", 1);
        // The cell is dereferenced right below, so a missing one ends the test here, with the name
        // of the case.
        ASSERT_NE(cell, nullptr) << c.what;
        told += std::string(c.what) + "\n" + drawing_of(*cell);
        // Whether a click on a button moves the keyboard focus can't be seen in a drawing, so it
        // is told in words. Other children of the cell are passed over.
        for (juce::Component* const part : cell->getChildren())
            if (dynamic_cast<juce::Button*>(part) && part->getMouseClickGrabsKeyboardFocus())
                told += "    its button takes the keys\n";
    }
    // No table of the loop is left by now, so nothing shown still refers to the fill.
    object_free(fill);
    expect_stored("tests/ui/tables/cells.txt", told);
}

// Each setting alone, and nothing but it.
TEST_F(WholeTable, TellsHowItIsSet) {
    Table table({"a"}, 1);
    _jdataview* const x = table.data;
    // The setters and getters of the flags share one signature each, so a flag is tested by adding
    // a row here. The name is only what the text calls it.
    const struct {
        const char* name;
        void (*set)(_jdataview*, long);
        long (*get)(_jdataview*);
    } flags[] = {
        {"canselectmultiple", jdataview_setcanselectmultiple, jdataview_getcanselectmultiple},
        {"cancopy", jdataview_setcancopy, jdataview_getcancopy},
        {"canpaste", jdataview_setcanpaste, jdataview_getcanpaste},
        {"keyfocusable", jdataview_setkeyfocusable, jdataview_getkeyfocusable},
        {"dragenabled", jdataview_setdragenabled, jdataview_getdragenabled},
        {"autosizerightcolumn", jdataview_setautosizerightcolumn, jdataview_getautosizerightcolumn},
        {"drawgrid", jdataview_setdrawgrid, jdataview_getdrawgrid},
        {"paintcellseparator", jdataview_setpaintcellseparator, jdataview_getpaintcellseparator},
        {"usegradient", jdataview_setusegradient, jdataview_getusegradient},
        {"customselectcolor", jdataview_setcustomselectcolor, jdataview_getcustomselectcolor},
        {"headersolidcolor", jdataview_setheadersolidcolor, jdataview_getheadersolidcolor},
        {"drawheadertopline", jdataview_setdrawheadertopline, jdataview_getdrawheadertopline},
        {"drawheaderbottomline", jdataview_setdrawheaderbottomline,
         jdataview_getdrawheaderbottomline},
        {"usesystemfont", jdataview_setusesystemfont, jdataview_getusesystemfont},
        {"showcolumnheadercaptions", jdataview_setshowcolumnheadercaptions,
         jdataview_getshowcolumnheadercaptions},
    };
    std::string all;
    // Lists the flags that aren't 0. A value of 1 gives the bare name, any other is written out:
    // if "cancopy" is set to 5 and kept so, the line has " cancopy=5", and if it is turned into 1,
    // " cancopy".
    const auto tell = [&](const std::string& what) {
        all += what + ":";
        for (const auto& each : flags)
            if (const long on = each.get(x))
                all += std::string(" ") + each.name + (on == 1 ? "" : "=" + std::to_string(on));
        all += "\n";
    };
    // Asked before anything is set, so this line records what a new table starts with.
    tell("at first");
    for (const auto& each : flags)
        each.set(x, 0);
    tell("all off");
    for (const auto& each : flags) {
        // 5 and not 1, to tell a setter that keeps the number from one that makes it 1. As the
        // line lists all flags, a setter that touched another one would show as well.
        each.set(x, 5);
        tell(each.name);
        // Back to 0 before the next flag, so each line is about one flag alone.
        each.set(x, 0);
    }
    const auto color = [](const _jrgba& c) {
        std::string text;
        for (const double part : {c.red, c.green, c.blue, c.alpha})
            text += " " + written((float)part).toStdString();
        return text + "\n";
    };
    _jrgba found{0.25, 0.5, 0.75, 1};
    all += "border " + std::to_string(jdataview_getbordercolor(x, &found)) + color(found);
    jdataview_setbordercolor(x, &green);
    all += "border " + std::to_string(jdataview_getbordercolor(x, &found)) + color(found);
    // The selection's colour comes through its getter, the two of the rows straight from the
    // fields of the table.
    const auto rows = [&](const char* what) {
        jdataview_getselectcolor(x, &found);
        all += std::string(what) + "\n  selected" + color(found) + "  first" + color(x->rowcolor1) +
               "  second" + color(x->rowcolor2);
    };
    for (const char* const theme : {"default", "light"}) { // until somebody sets one
        // Loading a theme is followed by a call that makes this table take it up. No row colour
        // was set on it so far, so both can come from the theme.
        load_theme(theme);
        jdataview_followtheme(x);
        rows(theme);
    }
    // From here the second row colour is the table's own. Going back from "light" to "default"
    // then shows which of the three colours still follow the theme.
    jdataview_setrowcolor2(x, &red);
    load_theme("default");
    jdataview_followtheme(x);
    rows("with one of its own");
    jdataview_setheadertextcolor(x, &blue);
    jdataview_getheadertextcolor(x, &found);
    all += "header" + color(found);
    long top = 0, bottom = 0;
    // Two different numbers, so top and bottom can't be swapped unnoticed.
    jdataview_setrowinset(x, 2, 3);
    jdataview_getrowinset(x, &top, &bottom);
    all += "inset " + std::to_string(top) + " " + std::to_string(bottom) + "\n";
    // Tries the lower edge and an ordinary value. With 0 the header is set to -1, with 17 to 16,
    // while the rows and the border get the number itself.
    for (const long height : {0, 17}) {
        jdataview_setheight(x, height);
        jdataview_setcolumnheaderheight(x, (double)height - 1);
        jdataview_setborderthickness(x, height);
        all += "height " + std::to_string(jdataview_getheight(x)) + ", header " +
               std::to_string((int)jdataview_getcolumnheaderheight(x)) + ", border " +
               std::to_string(jdataview_getborderthickness(x)) + "\n";
    }
    expect_stored("tests/ui/tables/functions.txt", all);
}

// Every box that holds one.
TEST_F(WholeTable, GoesWithItsBox) {
    long count = 0;
    symbol** names = nullptr;
    // Fills in the count and an array of names, which is given back with sysmem_freeptr after the
    // loop. If it fails there is nothing to go through, so the test ends.
    ASSERT_EQ(class_namespace_getclassnames("box"_sym, &count, &names), 0);
    int tables = 0;
    for (long i = 0; i < count; ++i) {
        // Only classes that are loaded already are looked at, and of these only the ones with the
        // attribute "dv".
        zubclass* const c = class_getifloaded("box"_sym, names[i]);
        if (!c || !class_attr_get(c, "dv"_sym))
            continue;
        // The expectation below is the same for every class, so a failure has to say which one it
        // was about.
        SCOPED_TRACE(names[i]->name);
        _jbox* const box = new_box(view->patcher, names[i]->name, "{}");
        // Having the attribute doesn't mean that a new box holds a table, so a null is passed over
        // and not counted.
        void* const table = box ? object_attr_getobj(box, "dv"_sym) : nullptr;
        if (!table)
            continue;
        bool gone = false;
        // Counts only a "free" that the table itself sends. Once seen it stays true, whatever is
        // heard later.
        Listener listener([&](symbol* message, void* sender, void*) {
            gone |= sender == table && message == "free"_sym;
        });
        // Attached before the box is freed, as the message is sent while that happens. Afterwards
        // the pointer to the table is only compared and never followed.
        listener.attach(table);
        object_free(box);
        EXPECT_TRUE(gone);
        ++tables;
    }
    sysmem_freeptr(names);
    // Without this the test would pass if no class matched at all. At least three have to.
    EXPECT_GT(tables, 2);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
