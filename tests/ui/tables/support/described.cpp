/*
 * Writes a whole table out as plain text, so that its settings and its client's answers can be
 * read and compared. The text starts with the table's settings, goes on with the columns and their
 * header clues, and ends with the sections, where each row gets one answer per column. Settings
 * are read from the structures directly, while the contents come from calling the client's methods
 * by name. A method that the client lacks adds nothing to the text. These calls are unchecked, so
 * their arguments must match the client's functions in number, order and type.
 */
#include "tests/ui/tables/support/described.h"

#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tabletexts.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <initializer_list>
#include <utility>

// "name 5 ", or nothing for 0.
static std::string setting(const char* name, int64_t value) {
    // A value of 1 gives the name alone, so a flag that is set reads "grid ", while 2 would read
    // "grid 2 ".
    return value ? std::string(name) + (value == 1 ? "" : " " + std::to_string(value)) + " " : "";
}

// A null symbol and one with an empty name both count as not set and give nothing.
static std::string message(const char* what, const symbol* name) {
    return name && *name->name ? std::string(what) + " " + name->name + " " : "";
}

static std::string settings_of(const _jdataview& x) {
    std::string all = "table height " + std::to_string((int)x.height) + " header " +
                      std::to_string((int)x.columnheaderheight) + " " +
                      message("clue", x.columnheadercluemsg);
    // The order of these pairs is the order in the text, so moving one changes every description
    // in which it is set beside others.
    for (const auto& [name, value] : std::initializer_list<std::pair<const char*, int64_t>>{
             {"selects several", x.canselectmultiple},
             {"copies", x.cancopy},
             {"pastes", x.canpaste},
             {"drags", x.dragenabled},
             {"grows right", x.autosizeright},
             {"grows down", x.autosizebottom},
             {"last column grows", x.autosizerightcolumn},
             {"grid", x.drawgrid},
             {"flat header", x.headersolidcolor},
             {"keys", x.keyfocusable}})
        all += setting(name, value);
    // Null means that the table has no such text, and then the line ends without it.
    if (const char* const text = jdataview_getemptytext(&x))
        all += "empty '" + std::string(text) + "'";
    return all + "\n";
}

// The label may be null and is then written as '', but the column must have a name.
static std::string settings_of(const _jcolumn& c) {
    std::string all = "column " + std::string(c.name->name) + " '" +
                      (c.label ? c.label->name : "") + "' width " + std::to_string(c.width) +
                      " from " + std::to_string(c.minwidth) + " to " + std::to_string(c.maxwidth) +
                      " ";
    for (const auto& [name, value] : std::initializer_list<std::pair<const char*, int64_t>>{
             {"component", c.component},
             {"sorted", c.initiallysorted},
             {"sortable", c.sortable},
             {"hideable", c.hideable},
             {"hidden", c.hidden},
             {"numeric", c.numeric},
             {"draggable", c.draggable},
             {"indent", (int64_t)c.indentspacing}})
        all += setting(name, value);
    for (const auto& [name, value] :
         std::initializer_list<std::pair<const char*, symbol*>>{{"sorts by", c.customsort},
                                                                {"paints by", c.custompaint},
                                                                {"sets by", c.value},
                                                                {"edited by", c.rowcomponent},
                                                                {"clue by", c.cellclue},
                                                                {"style by", c.celltextstyle},
                                                                {"color by", c.celltextcolor},
                                                                {"clicked by", c.cellclick}})
        all += message(name, value);
    return all + "\n";
}

// Gathers what the client says of one cell, in a fixed order. The client learns the size of the
// text buffer but not that of atoms, so it may give at most 512 of them. The text starts out
// empty, so a client that writes nothing yields ''.
static std::string answer_of(void* client, const _jcolumn& c, void* row) {
    std::string all;
    atom atoms[512];
    long count = 0;
    char text[2048] = "";
    if (const method ask = zgetfn(client, "getcelltext"_sym)) {
        ask(client, c.name, row, text, (long)sizeof text);
        all += "'" + std::string(text) + "'";
    }
    if (const method ask = zgetfn(client, "getcellvalue"_sym)) {
        ask(client, c.name, row, &count, atoms);
        all += " value " + describe(count, atoms);
    }
    // The column holds the name of the method to ask, so without a name there is no lookup.
    if (const method ask = c.rowcomponent ? zgetfn(client, c.rowcomponent) : nullptr) {
        long kind = 0, options = 0;
        symbol* argument = nullptr;
        ask(client, c.name, row, &kind, &options, &argument);
        all += " edited as " + std::to_string(kind) + " " + std::to_string(options);
        if (const method menu =
                kind == JCOLUMN_COMPONENT_MENU ? zgetfn(client, "getcellmenu"_sym) : nullptr) {
            // Null stands for every item being enabled, and -1 for none being ticked. An array
            // that the client hands over is released below with sysmem_freeptr.
            char* enabled = nullptr;
            long ticked = -1;
            // The count and the atoms still hold the cell's value, which is already in the text,
            // so both can be used again.
            count = 0;
            menu(client, c.name, row, &count, atoms, &enabled, &ticked);
            all += " menu";
            // A disabled item gets "-" in front and the ticked one "*" behind, as in " menu left,
            // -right*". The substr drops the first character of what describe gives, the type
            // letter.
            for (long i = 0; i < count; ++i)
                all += (i ? ", " : " ") + std::string(enabled && !enabled[i] ? "-" : "") +
                       describe(1, atoms + i).substr(1) + (i == ticked ? "*" : "");
            sysmem_freeptr(enabled);
        }
    }
    if (const method ask = c.celltextstyle ? zgetfn(client, c.celltextstyle) : nullptr) {
        long style = 0, place = 0;
        ask(client, c.name, row, &style, &place);
        // The names bring a leading space and setting adds a trailing one, so style 2 with place 1
        // reads " style 2  placed ", with two spaces in the middle.
        all += setting(" style", style) + setting(" placed", place);
    }
    if (const method ask = c.cellclue ? zgetfn(client, c.cellclue) : nullptr) {
        const char *title = "", *clue = "";
        long stored = 0, kind = 0;
        ask(client, c.name, row, &title, &clue, &stored, &kind);
        // A clue for which the client leaves stored at 0 is marked "as it is". The kind is
        // received only because the call passes it.
        all += " clue " + std::string(title) + " " + clue + (stored ? "" : " as it is");
    }
    return all;
}

// Unlike a cell's clue, this call passes the column itself instead of its name, a null row, and no
// kind. The result is a full line with its own newline, or empty when there is no method to ask.
static std::string header_clue(const _jdataview& x, void* client, _jcolumn* c) {
    const method ask = x.columnheadercluemsg ? zgetfn(client, x.columnheadercluemsg) : nullptr;
    if (!ask)
        return "";
    const char *title = "", *clue = "";
    long stored = 0;
    ask(client, c, nullptr, &title, &clue, &stored);
    return "    its header's clue " + std::string(title) + " " + clue +
           (stored ? "\n" : " as it is\n");
}

std::string described(_jdataview* x) {
    void* const client = jdataview_getclient(x);
    std::string all = settings_of(*x);
    for (_jcolumn* const c : x->parts->columns)
        all += "  " + settings_of(*c) + header_clue(*x, client, c);
    for (const auto& section : x->parts->sections) {
        all += "  section " + std::string(section->name->name) + (section->open ? "" : " closed") +
               (section->headervisible ? " with a header" : "") + "\n";
        // The ids count from 0 and the loop ends at the first one without a row. The text counts
        // from 1, so id 0 is "row 1".
        for (long i = 0; void* const row = jdataview_id2row(x, section.get(), i); ++i) {
            all += "    row " + std::to_string(i + 1) + "\n";
            for (const _jcolumn* const c : x->parts->columns)
                all +=
                    "      " + std::string(c->name->name) + " " + answer_of(client, *c, row) + "\n";
        }
    }
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
