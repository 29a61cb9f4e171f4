// What a table asks its client, and what holds where nobody answers.
#include "files/types/filetype.h"
#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/ui/tables/support/table.h"
#include "zub/atom.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <functional>
#include <utility>

namespace {

// Has no data of its own: the answers are worked out from the column and row in the question, so
// one client can be swapped for another at any time.
struct client {
    object header;
};

// Filled by the painting and clicking handlers below. Reading it with std::exchange also empties
// it for the next check.
std::string s_told;

// A row is a bare number carried in a pointer, so it is converted and never followed: row 2 of
// column name gives "name 2".
std::string place(const symbol* column, void* row) {
    return std::string(column->name) + " " + std::to_string((long)row);
}

// Answers everything, from the column and the row that it is asked about.
void* talkative() {
    // The class is built on the first call and then kept, while each call allocates a new client
    // that the caller has to free.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("talkativeclient", nullptr, nullptr, sizeof(client), nullptr, 0);
        // The plus sign turns a lambda into a plain function pointer, which works only without
        // captures and is what the casts to method below need. Those casts hide the parameters
        // from the compiler, so a signature that doesn't fit its message goes unnoticed.
        const auto text = +[](client*, symbol* column, void* row, char* into, long size) {
            snprintf(into, size, "%s", place(column, row).c_str());
        };
        const auto length = +[](client*, symbol* column, void* row, long* size) {
            *size = (long)place(column, row).size();
        };
        // Blue is a fifth of the row number, so colours tell rows apart: row 2 gives 0.4, which is
        // 66 in hexadecimal.
        const auto colour = +[](client*, symbol*, void* row, _jrgba* color) {
            *color = {0, 0, (double)(long)row / 5, 1};
        };
        const auto style = +[](client*, symbol*, void* row, long* flags, long* alignment) {
            *flags = (long)row;
            *alignment = 1;
        };
        // Counts levels, not pixels: with the column's spacing of 7, row 2 is indented by 14.
        const auto level = +[](client*, symbol*, void* row) { return (long)row; };
        // The half tells the two ways of reading apart: row 2 is 2.5 as a number and 2 as a whole
        // one.
        const auto value = +[](client*, symbol*, void* row, long* count, atom* atoms) {
            atom_setfloat(atoms, (double)(long)row + 0.5);
            *count = 1;
        };
        // The array is allocated here and passes to whoever asked, who frees it with
        // sysmem_freeptr().
        const auto units = +[](client*, symbol* column, void*, long* count, atom** atoms) {
            *atoms = (atom*)sysmem_newptr(sizeof(atom));
            atom_setsym(*atoms, column);
            *count = 1;
        };
        // The items go into the caller's array, but the flags are allocated here for the caller to
        // free. They start cleared, so item 0 is off; item 1 is switched on and is the ticked one
        // too.
        const auto menu = +[](client*, symbol* column, void* row, long* count, atom* items,
                              char** enabled, long* ticked) {
            atom_setsym(items, column);
            atom_setlong(items + 1, (long)row);
            *count = 2;
            *enabled = (char*)sysmem_newptrclear(2);
            (*enabled)[1] = 1;
            *ticked = 1;
        };
        // The number of the row poses as a surface, so the result may be compared but never drawn.
        const auto icon = +[](client*, symbol*, void* row, t_jsurface** found) {
            *found = (t_jsurface*)row;
            return 0L;
        };
        // No size is passed along, so the limit is a fixed 2048 and the caller's buffer has to
        // hold that much.
        const auto description = +[](client*, symbol* column, void* row, char* into) {
            snprintf(into, 2048, "about %s", place(column, row).c_str());
        };
        // The array is static, so owned becomes 0: the caller must not free it.
        const auto types = +[](client*, symbol*, void*, long* count, uint32_t** all, char* owned) {
            static uint32_t sounds[] = {filetype("AIFF"), filetype("WAVE")};
            *count = 2;
            *all = sounds;
            *owned = 0;
        };
        const auto filter = +[](client*, symbol*, void*) { return "0123"_sym; };
        const auto editable = +[](client*, symbol*, void*) { return 0L; };
        // Red tells a cell's colour from a row's, green carries odd, and blue the row. For row 1
        // blue is 0.2, or 33, so with odd at 0 the cell is ffff0033 and the row ff000033.
        const auto cellcolour = +[](client*, symbol*, void* row, long odd, _jrgba* color) {
            *color = {1, (double)odd, (double)(long)row / 5, 1};
        };
        const auto rowcolour = +[](client*, void* row, long odd, _jrgba* color) {
            *color = {0, (double)odd, (double)(long)row / 5, 1};
        };
        const auto yes = +[](client*) { return 1L; };
        const auto self = +[](client* x) { return x; };
        const auto paint = +[](client*, void*) { s_told += "paint over "; };
        const auto clicked = +[](client*, symbol* column, void* row, double x, double y) {
            s_told += "click " + place(column, row) + " " + std::to_string((long)x) + " " +
                      std::to_string((long)y);
        };
        // The names have to match what the table sends. Those for text colour, text style and
        // clicks are chosen here, and the tests set them on the columns.
        const messagerow messages[] = {
            {"getcelltext", (method)text},
            {"getcelltextlength", (method)length},
            {"textcolour", (method)colour},
            {"textstyle", (method)style},
            {"getcellindentlevel", (method)level},
            {"getcellvalue", (method)value},
            {"getcellunitsyms", (method)units},
            {"getcellmenu", (method)menu},
            {"getcellicon", (method)icon},
            {"getcelldescription", (method)description},
            {"getcellfiletypes", (method)types},
            {"getcellfilterval", (method)filter},
            {"getcelleditable", (method)editable},
            {"getcellcolor", (method)cellcolour},
            {"getrowcolor", (method)rowcolour},
            {"haspaintoverchildren", (method)yes},
            {"performpaintoverchildren", (method)paint},
            {"dragreceiver", (method)self},
            {"clicked", (method)clicked},
        };
        class_addmessages(made, messages);
        return made;
    }();
    return object_alloc(c);
}

// Answers none of these messages, so what comes back is what the table falls back on.
void* silent() {
    static zubclass* const c =
        class_new("silentclient", nullptr, nullptr, sizeof(client), nullptr, 0);
    return object_alloc(c);
}

// Gives the theme's colour a name, so that the expected answers don't depend on its value. Others
// are written in hexadecimal, alpha first.
std::string colour(juce::Colour c) {
    return c == juce_color_from_jrgba(theme_color("zubwindow_posttext"_sym))
               ? "the theme's"
               : c.toString().toStdString();
}

using ClientOfATable = TableTest;

TEST_F(ClientOfATable, SaysAllOfItsCells) {
    using View = DataViewComponent;
    using Cell = DataViewCell;
    // Three answers are expected to each question: with the talkative client, with the silent one,
    // and for a row that isn't in the table.
    const struct {
        const char* what;
        std::function<std::string(View&, const Cell&)> ask;
        const char* answered;
        const char* silent;
        const char* gone; // the row
    } cases[] = {
        {"text",
         [](View& v, const Cell& c) {
             // What is filled in beforehand, here and as 77 in later cases, is no expected answer,
             // so it would show up if the table left it untouched.
             char text[100] = "before";
             const long result = v.getSectionCellText(c, text, sizeof text);
             return std::to_string(result) + " " + text;
         },
         "0 name 2", "0 ", "-1 "},
        {"length of the text",
         [](View& v, const Cell& c) {
             long length = 77;
             const long result = v.getSectionCellTextLength(c, &length);
             return std::to_string(result) + " " + std::to_string(length);
         },
         "0 6", "-1 0", "-1 0"},
        {"text colour",
         [](View& v, const Cell& c) { return colour(v.getSectionCellTextColour(c)); }, "ff000066",
         "the theme's", "ff000000"},
        {"text style",
         [](View& v, const Cell& c) { return std::to_string(v.getSectionCellTextStyle(c)); }, "2",
         "0", "0"},
        {"indent",
         [](View& v, const Cell& c) { return std::to_string((int)v.getSectionCellIndent(c)); },
         "14", "0", "0"},
        {"values",
         [](View& v, const Cell& c) {
             atom atoms[512];
             long count = 3;
             const long result = v.getSectionCellValues(c, &count, atoms);
             return std::to_string(result) + " " + describe(count, atoms);
         },
         "0 f2.5", "0 ", "-1 "},
        {"whole number",
         [](View& v, const Cell& c) { return std::to_string(v.getSectionCellIntegerValue(c)); },
         "2", "0", "0"},
        {"number",
         [](View& v, const Cell& c) { return std::to_string(v.getSectionCellDoubleValue(c)); },
         "2.500000", "0.000000", "0.000000"},
        {"units",
         [](View& v, const Cell& c) {
             long count = 77;
             atom* units = nullptr;
             const long result = v.getSectionCellUnitSyms(c, &count, &units);
             const std::string text = std::to_string(result) + " " + describe(count, units);
             sysmem_freeptr(units);
             return text;
         },
         "0 sname", "0 ", "-1 "},
        {"menu",
         [](View& v, const Cell& c) {
             long count = 77, ticked = -1;
             atom items[512];
             char* enabled = nullptr;
             const long result = v.getSectionCellMenu(c, &count, items, &enabled, &ticked);
             std::string text = std::to_string(result) + " " + describe(count, items) + " " +
                                std::to_string(ticked);
             // Without an answer there are no flags, so the pointer is tested before the items are
             // gone through.
             for (long i = 0; enabled && i < count; ++i)
                 text += enabled[i] ? " on" : " off";
             sysmem_freeptr(enabled);
             return text;
         },
         "0 sname l2 1 off on", "0  -1", "-1  -1"},
        {"icon",
         [](View& v, const Cell& c) { return std::to_string((long)v.getSectionCellIcon(c)); }, "2",
         "0", "0"},
        {"types of files",
         [](View& v, const Cell& c) {
             long count = 77;
             uint32_t* types = nullptr;
             char owned = 1;
             v.getSectionCellFileTypes(c, &count, &types, &owned);
             return std::to_string(count) + " " + std::to_string(owned) +
                    (types && types[1] == filetype("WAVE") ? " sounds" : "");
         },
         "2 0 sounds", "0 0", "0 0"},
        {"characters to type",
         [](View& v, const Cell& c) { return v.getSectionCellFilterVal(c).toStdString(); }, "0123",
         "", ""},
        {"description",
         [](View& v, const Cell& c) { return v.getSectionCellDescription(c).toStdString(); },
         "about name 2", "", ""},
        {"may be edited",
         [](View& v, const Cell& c) { return std::string(v.canEditSectionCell(c) ? "yes" : "no"); },
         "no", "yes", "no"},
    };
    Table table({"name"}, 3);
    _jcolumn* const column = table.column("name");
    jcolumn_setcelltextcolormsg(column, "textcolour"_sym);
    jcolumn_setcelltextstylemsg(column, "textstyle"_sym);
    jcolumn_setindentspacing(column, 7);
    View& shown = table.show(view);
    const int id = (int)jcolumn_getid(column);
    // Places count from 0, so 1 is row 2, as the answers show. The other cell has the same place
    // but names row 9, which a table of three rows doesn't hold.
    const Cell there{jdataview_getnthsection(table.data, 0), 1, id};
    const Cell gone{there.section, 1, id, table.row(9)};
    void* const clients[] = {talkative(), silent()};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        jdataview_setclient(table.data, clients[0]);
        EXPECT_EQ(each.ask(shown, there), each.answered);
        // Asked while the talkative client is set, so an empty answer is the table's own doing and
        // not the client's silence.
        EXPECT_EQ(each.ask(shown, gone), each.gone);
        jdataview_setclient(table.data, clients[1]);
        EXPECT_EQ(each.ask(shown, there), each.silent);
    }
    // The table gets its usual client back before the others are freed, so it never points to a
    // freed one.
    jdataview_setclient(table.data, table.client);
    for (void* const each : clients)
        object_free(each);
}

TEST_F(ClientOfATable, ColoursRowsAndHearsOfClicks) {
    Table table({"a", "b"}, 3);
    DataViewComponent& shown = table.show(view);
    // In hexadecimal 0.2 is 33 and 0.4 is 66. As the checks show, odd 0 takes the second colour
    // and odd 1 the first, until a client has its own.
    const _jrgba own[] = {{0.2, 0.2, 0.2, 1}, {0.4, 0.4, 0.4, 1}};
    jdataview_setrowcolor1(table.data, &own[0]);
    jdataview_setrowcolor2(table.data, &own[1]);
    jcolumn_setcellclickmsg(table.column("b"), "clicked"_sym);
    // Both colours start as zeros, so one that nobody sets stays transparent and reads "0".
    const auto colours = [&](long odd) {
        _jrgba row{}, cell{};
        jdataview_getrowcolor(table.data, table.row(1), odd, &row);
        jdataview_getcellcolor(table.data, "a"_sym, table.row(1), odd, &cell);
        return juce_color_from_jrgba(row).toString() + " " + juce_color_from_jrgba(cell).toString();
    };
    void* const quiet = silent();
    jdataview_setclient(table.data, quiet);
    EXPECT_EQ(colours(0), "ff666666 0");
    EXPECT_EQ(colours(1), "ff333333 0");
    EXPECT_FALSE(jdataview_colorbycell(table.data));
    EXPECT_FALSE(jdataview_getpaintoverchildren(table.data));
    EXPECT_EQ(jdataview_getdragreceiver(table.data), nullptr);
    // Hits row 2 of column b. The column has a message for clicks, but this client has no method
    // for it.
    click(shown, 150, 22 + 18 + 5);
    // Nothing empties the text before this, so the check also relies on no earlier test having
    // left words in it.
    EXPECT_EQ(s_told, "");

    void* const speaks = talkative();
    jdataview_setclient(table.data, speaks);
    EXPECT_EQ(colours(0), "ff000033 ffff0033");
    EXPECT_EQ(colours(1), "ff00ff33 ffffff33");
    EXPECT_TRUE(jdataview_colorbycell(table.data));
    EXPECT_TRUE(jdataview_getpaintoverchildren(table.data));
    EXPECT_EQ(jdataview_getdragreceiver(table.data), speaks);
    click(shown, 50, 22 + 5); // a column that tells nobody
    EXPECT_EQ(std::exchange(s_told, {}), "");
    // 22 for the header and 36 for two rows lead 5 pixels into row 3. The client hears y from the
    // top of that row, but x from the left of the table: 150, though column b begins at 100.
    click(shown, 150, 22 + 2 * 18 + 5);
    EXPECT_EQ(std::exchange(s_told, {}), "click b 3 150 5");
    // Calls it directly instead of waiting for a repaint, so exactly one entry is expected.
    jdataview_paintoverchildren(table.data, view);
    EXPECT_EQ(std::exchange(s_told, {}), "paint over ");

    jdataview_setclient(table.data, table.client);
    object_free(quiet);
    object_free(speaks);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
