/*
 * Shows the MIDI input and output ports in a table and writes the user's edits back to them. The
 * table sends its questions to the viewer, its client, as messages that name a column and a
 * DeviceRow. An edit goes through store, which changes the port and then has the objects updated;
 * changes from elsewhere arrive as port messages that redraw or remove rows. The table and
 * rows->all hold the same row pointers, so a row must leave the table before it is deleted.
 */
#include "ui/dialogs/deviceviewer.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tableinbox.h"
#include "ui/tables/tabletexts.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <utility>
#include <vector>

constexpr long letters = 26;
constexpr long port_channels = 16;
constexpr long offsets = 20;
constexpr long italic_flag = 4; // of a port's display flags
constexpr long italic = 2;

// What the table knows a port by.
struct DeviceRow {
    _midiportinfo* port;
    bool isinput;
};

// The table keeps plain pointers to the rows. Each row has its own allocation, so its address
// stays the same while the vector grows or other rows are erased. The sections are indexed by
// isinput.
struct DeviceRows {
    _jdvsection* sections[2]; // outputs, inputs
    std::vector<std::unique_ptr<DeviceRow>> all;
};

static zubclass* s_class;
static deviceviewer* s_current;

deviceviewer* deviceviewer_current() {
    return s_current;
}

// --- Rows

static void add_rows(deviceviewer* x, bool isinput) {
    _midiportinfo** ports = nullptr;
    const long count = sysmidi_getindexedports(isinput, &ports);
    for (long i = 0; i < count; ++i) {
        x->rows->all.push_back(std::make_unique<DeviceRow>(DeviceRow{ports[i], isinput}));
        jdataview_addrowtosection(x->table, x->rows->sections[isinput], x->rows->all.back().get());
    }
    // Only the array is freed; the rows go on pointing to the ports that were listed in it.
    if (ports)
        sysmem_freeptr(ports);
}

// Builds all rows anew from the current ports. The section is found by the row's own isinput, so
// no old port is read here. The rows are cleared after the loop, since the table holds their
// pointers until then.
void deviceviewer_refill(deviceviewer* x) {
    for (const auto& row : x->rows->all)
        jdataview_deleterowfromsection(x->table, x->rows->sections[row->isinput], row.get());
    x->rows->all.clear();
    add_rows(x, true);
    add_rows(x, false);
}

// Ports are compared by id and name, not by address, so a port that comes in another record still
// finds its row. The names are compared as symbol pointers.
template <bool isinput> static void port_changed(deviceviewer* x, _midiportinfo* port) {
    for (const auto& row : x->rows->all)
        if (row->isinput == isinput && row->port->id == port->id && row->port->name == port->name)
            jdataview_redrawrow(x->table, row.get());
}

// Here the address of the port decides, unlike in port_changed. A port without a row is passed
// over.
template <bool isinput> static void port_deleted(deviceviewer* x, _midiportinfo* port) {
    const auto gone = std::find_if(x->rows->all.begin(), x->rows->all.end(), [=](const auto& row) {
        return row->isinput == isinput && row->port == port;
    });
    if (gone == x->rows->all.end())
        return;
    jdataview_deleterowfromsection(x->table, x->rows->sections[isinput], gone->get());
    x->rows->all.erase(gone);
}

// --- What the table asks

// There are no more letters for the 27th port.
static void letter_text(long letter, char* text, long size, const char* none) {
    // Letters count from 1, so 3 gives "c". 0 and numbers above 26 give the text for none.
    if (letter > 0 && letter <= letters)
        snprintf(text, (size_t)size, "%c", (char)('a' + letter - 1));
    else
        strncpy_zero(text, none, size);
}

static void getcelltext(deviceviewer*, symbol* column, DeviceRow* row, char* text, long size) {
    const _midiportinfo* const port = row->port;
    *text = 0;
    if (column == "name"_sym)
        strncpy_zero(text, port->name->name, size);
    else if (column == "abbrev"_sym)
        letter_text(port->abbrev, text, size, "-");
    else if (column == "offset"_sym)
        snprintf(text, (size_t)size, "%d", port->offset);
}

static void getcellvalue(deviceviewer*, symbol* column, DeviceRow* row, long* count, atom* value) {
    const _midiportinfo* const port = row->port;
    *count = 1;
    // For the menu columns the value is the index of an entry: an offset of 32 is entry 2, as the
    // entries are 16 apart. A letter is its own index, because entry 0 stands for no letter.
    if (column == "name"_sym)
        atom_setsym(value, port->name);
    else
        atom_setlong(value, column == "enable"_sym          ? port->enabled
                            : column == "mappingenable"_sym ? port->mapping
                            : column == "abbrev"_sym        ? port->abbrev
                                                            : port->offset / port_channels);
}

// A letter that another port has can't be chosen.
static void getcellmenu(deviceviewer*, symbol* column, DeviceRow* row, long* count, atom* items,
                        char** enabled, long* ticked) {
    char text[16];
    if (column == "offset"_sym) {
        *count = offsets;
        *ticked = row->port->offset / port_channels;
        for (long i = 0; i < offsets; ++i) {
            snprintf(text, sizeof text, "%ld", i * port_channels);
            atom_setsym(items + i, gensym(text));
        }
        return;
    }
    *count = letters + 1;
    *ticked = row->port->abbrev;
    *enabled = (char*)sysmem_newptrclear(letters + 1);
    // Entry 0 takes the letter away and is enabled for every port. If the flags couldn't be
    // allocated, the entries are still filled in.
    for (long i = 0; i <= letters; ++i) {
        letter_text(i, text, sizeof text, "_");
        atom_setsym(items + i, gensym(text));
        if (*enabled)
            (*enabled)[i] = !i || !sysmidi_abbrevtoport(i, row->isinput);
    }
}

// The template arguments fix the kind of editor, so one body serves both messages. Menus are set
// to JCELL_MENU_INDEX, which fits the setters: they take the number of an entry, not its text.
template <long component, long componentoptions>
static void edited_as(deviceviewer*, symbol*, DeviceRow*, long* kind, long* options, symbol**) {
    *kind = component;
    *options = componentoptions;
}

static void textstyle(deviceviewer*, symbol*, DeviceRow* row, long* style, long*) {
    if (row->port->displayflags & italic_flag)
        *style = italic;
}

static long getcellindentlevel(deviceviewer*, symbol*, DeviceRow*) {
    return 1;
}

// --- What the user changes. The objects hear of it, and the row draws again with them.

static void set_enabled(_midiportinfo* port, long on, long) {
    sysmidi_doportenable(port, on);
}

static void set_abbrev(_midiportinfo* port, long letter, long isinput) {
    // The letter is tested again, whatever the menu allowed when it was filled. 0 may be shared by
    // many ports; a letter in use, or a number outside 0 to 26, changes nothing.
    if (letter >= 0 && letter <= letters && (!letter || !sysmidi_abbrevtoport(letter, isinput)))
        port->abbrev = (int16_t)letter;
}

static void set_offset(_midiportinfo* port, long index, long) {
    // Index 2 is stored as 32 and the last one, 19, as 304, which fits into int16_t. Other indices
    // are ignored.
    if (index >= 0 && index < offsets)
        port->offset = (int16_t)(index * port_channels);
}

template <void (*set)(_midiportinfo*, long, long)>
static void store(deviceviewer*, symbol*, DeviceRow* row, long count, atom* atoms) {
    if (count < 1)
        return;
    _midiportinfo* const port = row->port;
    const bool isinput = row->isinput;
    set(port, atom_getlong(atoms), isinput);
    sysmidi_updateobjects(port, isinput); // may delete the row
}

// --- Columns and views

static void build(deviceviewer* x) {
    constexpr double spacing = 5;
    const struct {
        const char *name, *label;
        long width, narrowest, widest;
        bool hideable;
        const char* value; // message
    } columns[] = {
        {"enable", "On", 40, 21, 50, false, "enable_setvalue"},
        {"mappingenable", "Map", 40, 21, 50, false, "mapping_setvalue"},
        {"name", "Name", 180, 50, 280, true, nullptr},
        {"abbrev", "Abbrev", 60, 30, 140, true, "abbrev_setvalue"},
        {"offset", "Offset", 60, 30, 100, false, "offset_setvalue"},
    };
    for (const auto& each : columns) {
        _jcolumn* const c = jdataview_addcolumn(x->table, gensym(each.name), nullptr);
        jcolumn_setlabel(c, gensym(str_tr(each.label)));
        jcolumn_setmaxwidth(c, each.widest);
        jcolumn_setwidth(c, each.width);
        jcolumn_setminwidth(c, each.narrowest);
        jcolumn_sethideable(c, each.hideable);
        // The widest width also tells the kind of column: those limited to 50 are the checkboxes.
        // Giving another column that limit would turn it into a checkbox, too, and take away its
        // text style and indent.
        const bool isbox = each.widest == 50;
        if (!isbox) {
            jcolumn_setcelltextstylemsg(c, "textstyle"_sym);
            jcolumn_setindentspacing(c, spacing);
        }
        // A column without a value message, here the name, gets no editor and is only read.
        if (each.value) {
            jcolumn_setvaluemsg(c, gensym(each.value), nullptr, nullptr);
            jcolumn_setrowcomponentmsg(c, isbox ? "checkbox_rowcomponent"_sym
                                                : "menu_rowcomponent"_sym);
        }
    }
    jdataview_setdragenabled(x->table, 0);
    jdataview_setheadersolidcolor(x->table, 1);
    jdataview_setautosizeright(x->table, 1);
    jdataview_setautosizebottom(x->table, 1);
    jdataview_setautosizerightcolumn(x->table, 1);
    jdataview_setheight(x->table, (long)x->rowheight);
    jdataview_setfontname(x->table, x->box.fontname);
    jdataview_setfontsize(x->table, x->box.fontsize);
    // Both sections must exist before deviceviewer_refill, which adds the rows to them.
    x->rows->sections[1] = jdataview_newsection(x->table, str_tr("Inputs"), nullptr, nullptr, 1, 1);
    x->rows->sections[0] =
        jdataview_newsection(x->table, str_tr("Outputs"), nullptr, nullptr, 1, 1);
    deviceviewer_refill(x);
}

// --- Life

static void deviceviewer_free(deviceviewer* x) {
    if (s_current == x)
        s_current = nullptr;
    jbox_free(&x->box);
    // The member is null before the table is freed, so code that runs meanwhile doesn't find a
    // dying table through it.
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
    // The rows go last, because the table points to them until it is freed.
    delete x->rows;
}

static void* deviceviewer_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<deviceviewer>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->rows = new DeviceRows{};
    x->table = jdataview_new();
    jdataview_setclient(x->table, x);
    jdataview_setcluegroup(x->table, "midisetup");
    jdataview_setemptytext(x->table, str_tr("No MIDI device is connected."));
    // The attributes must be read before build, which hands rowheight to the table; afterwards the
    // table would get the height from before.
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    build(x);
    jbox_ready(&x->box);
    // Set at the end, so that deviceviewer_current gives out a viewer only once its table and rows
    // exist.
    s_current = x;
    return x;
}

void deviceviewer_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<deviceviewer>(
        "deviceviewer", deviceviewer_new, deviceviewer_free, "0. 0. 200. 200.", boxflag_fontattr);
    const attributerow rows[] = {
        {.name = "rowheight",
         .type = "float64",
         .offset = offsetof(deviceviewer, rowheight),
         .standard = "18"},
        {.name = "dv",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(deviceviewer, table)},
    };
    class_addrows(c, rows);
    // The names must match those that build gives to the columns, such as "abbrev_setvalue"; if
    // only one side is renamed, the column loses its editor or its edits.
    const messagerow messages[] = {
        {"getcelltext", (method)getcelltext},
        {"getcellvalue", (method)getcellvalue},
        {"getcellmenu", (method)getcellmenu},
        {"getcellindentlevel", (method)getcellindentlevel},
        {"textstyle", (method)textstyle},
        {"checkbox_rowcomponent", (method)edited_as<JCOLUMN_COMPONENT_CHECKBOX, 0>},
        {"menu_rowcomponent", (method)edited_as<JCOLUMN_COMPONENT_MENU, JCELL_MENU_INDEX>},
        {"enable_setvalue", (method)store<set_enabled>},
        {"mapping_setvalue", (method)store<sysmidi_domappingenable>},
        {"abbrev_setvalue", (method)store<set_abbrev>},
        {"offset_setvalue", (method)store<set_offset>},
        {"inportupdate", (method)port_changed<true>},
        {"outportupdate", (method)port_changed<false>},
        {"inportdeleted", (method)port_deleted<true>},
        {"outportdeleted", (method)port_deleted<false>},
        {"newpatcherview", (method)show_table<deviceviewer>},
        {"freepatcherview", (method)hide_table<deviceviewer>},
        {"containersizechange", (method)jdataview_containersizechange},
        {"notify", (method)jbox_notify},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
