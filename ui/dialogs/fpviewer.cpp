/*
 * A box that shows folder slots as rows of a jdataview and writes the user's edits back to them.
 * The rows hold nothing but slot numbers: the table asks for texts, values and cell kinds by
 * message, and the answers come fresh from the pathslot_ functions. fpviewer_build sets whose
 * slots they are and makes the columns, then fpviewer_update fills in the rows, so they must be
 * called in that order. Edits arrive in set_text and set_flag, which refuse read-only slots and
 * end in keep_changes. The message names in the columns must match those registered in
 * fpviewer_initclass.
 */
#include "ui/dialogs/fpviewer.h"

#include "files/searchpath/pathslots.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tableinbox.h"
#include "ui/tables/tabletexts.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>
#include <vector>

static zubclass* s_class;

// The number itself serves as the id, so a row needs no memory of its own, and a cast back to long
// gives the slot.
static void* row_of(long slot) {
    return (void*)slot;
}

// --- Rows

// The application keeps its first places for folders of its own: they show when there is one.
static bool is_shown(void* slots, long slot) {
    return slots || !pathslot_isreadonly(slots, slot) ||
           pathslot_getpath(slots, slot) != "<none>"_sym;
}

void fpviewer_update(fpviewer* x) {
    std::vector<long> shown, before;
    for (long slot = 1, size = pathslot_getprefsize(x->slots); slot <= size; ++slot)
        if (is_shown(x->slots, slot))
            shown.push_back(slot);
    _jdvsection* const section = jdataview_getnthsection(x->table, 0);
    for (long i = 0, rows = jdataview_getnumrows(x->table); i < rows; ++i)
        before.push_back((long)jdataview_id2row(x->table, section, i));
    std::sort(before.begin(), before.end()); // the user may have sorted them otherwise
    // Rows are rebuilt only when slots have come or gone. If the table holds 3, 1, 2 and the slots
    // are 1, 2, 3, both lists are equal after the sorting, and the order that the user chose
    // stays.
    if (shown != before) {
        const size_t old = before.size();
        jdataview_clear(x->table);
        for (const long slot : shown)
            jdataview_addrow(x->table, row_of(slot));
        // The rows went in by slot number, so a sorting that the user had chosen must be applied
        // again.
        if (jdataview_getsortcolumn(x->table))
            jdataview_resort(x->table);
        // More rows than before means that a slot was added, and the one with the highest number
        // is brought into view. shown can't be empty here, so back() is valid.
        if (shown.size() > old)
            jdataview_showrow(x->table, row_of(shown.back()));
    }
    // Names, paths and flags can change while the slots stay the same, so the rows are redrawn in
    // either case.
    jdataview_redrawrow(x->table, nullptr);
}

// --- What the table asks

static void getcelltext(fpviewer* x, symbol* column, void* row, char* text, long size) {
    // What is written stays within size. The columns with checkboxes have no text and get an empty
    // one.
    const long slot = (long)row;
    if (column == "slot"_sym)
        snprintf(text, (size_t)size, "%ld", slot);
    else if (column == "name"_sym)
        strncpy_zero(text, pathslot_getname(x->slots, slot)->name, size);
    else if (column == "path"_sym)
        strncpy_zero(text, pathslot_getpath(x->slots, slot)->name, size);
    else
        *text = 0;
}

// The last branch takes any other column for a checkbox: "recursive" tests PATHSLOT_SUBFOLDERS,
// the rest PATHSLOT_EMBEDDED. The != 0 turns the masked bit into 0 or 1.
static void getcellvalue(fpviewer* x, symbol* column, void* row, long* count, atom* value) {
    const long slot = (long)row;
    *count = 1;
    if (column == "slot"_sym)
        atom_setlong(value, slot);
    else if (column == "name"_sym)
        atom_setsym(value, pathslot_getname(x->slots, slot));
    else if (column == "path"_sym)
        atom_setsym(value, pathslot_getpath(x->slots, slot));
    else
        atom_setlong(value,
                     (pathslot_getflags(x->slots, slot) &
                      (column == "recursive"_sym ? PATHSLOT_SUBFOLDERS : PATHSLOT_EMBEDDED)) != 0);
}

static void getcellfiletypes(fpviewer*, symbol*, void*, long* count, uint32_t** types,
                             char* allocated) {
    // Static, because the table gets a pointer to it that must stay good after the return. For the
    // same reason allocated is 0: there is nothing to free.
    static uint32_t folder = filetype("fold");
    *types = &folder;
    *count = 1;
    *allocated = 0;
}

// The options are a template argument so that names and paths can share this, although only paths
// have a button for choosing.
template <long componentoptions>
static void edited_astext(fpviewer* x, symbol*, void* row, long* kind, long* options, symbol**) {
    if (pathslot_isreadonly(x->slots, (long)row))
        return; // plain text
    *kind = JCOLUMN_COMPONENT_TEXT;
    *options = componentoptions;
}

// What is embedded comes with its subfolders.
static void ticked(fpviewer* x, symbol* column, void* row, long* kind, long* options, symbol**) {
    const long slot = (long)row;
    *kind = JCOLUMN_COMPONENT_CHECKBOX;
    // The second condition concerns an owner's slots alone. For the application's, just a
    // read-only slot disables the checkbox.
    if (pathslot_isreadonly(x->slots, slot) ||
        (x->slots && column == "recursive"_sym &&
         pathslot_getflags(x->slots, slot) & PATHSLOT_EMBEDDED))
        *options = JCELL_DISABLED;
}

// Gives names and not finished text, which is what ismessage tells the table. They are names of
// symbols, so the pointers stay good after the return.
static void cellclue(fpviewer*, symbol* column, void*, const char** title, const char** text,
                     long* ismessage, long*) {
    *title = "filepreferenceswindow"_sym->name;
    *text = column->name;
    *ismessage = 1;
}

static void columnclue(fpviewer* x, _jcolumn* column, void*, const char** title, const char** text,
                       long* ismessage) {
    // cellclue ignores its last argument, so this only fills the place and is never read.
    long kind;
    cellclue(x, jcolumn_getname(column), nullptr, title, text, ismessage, &kind);
}

// --- What the user changes

// As one text, also when a blank has parted it.
static symbol* text_of(long count, atom* atoms) {
    // A single symbol is used as it is. Anything else is turned into text first: the two atoms My
    // and Sounds become the one symbol "My Sounds", and the number 12 becomes "12". With no atoms,
    // or when the conversion fails, the result is ps_.
    if (count == 1 && atoms->type == ATYPE_SYM)
        return atom_getsym(atoms);
    long size = 0;
    char* text = nullptr;
    symbol* whole = ps_;
    if (count > 0 && !atom_gettext(count, atoms, &size, &text, 0) && text) {
        whole = gensym(text);
        // atom_gettext has allocated this, as text was null. The symbol keeps its own copy.
        sysmem_freeptr(text);
    }
    return whole;
}

// The folders that the user has chosen must not be lost when the program ends badly.
static void keep_changes(fpviewer* x) {
    if (!x->slots)
        path_saveprefpaths();
    fpviewer_update(x);
}

template <void (*set)(void*, long, symbol*)>
static void set_text(fpviewer* x, symbol*, void* row, long count, atom* atoms) {
    // edited_astext offers no editor for such a slot, but the message could be sent in another
    // way, so the setter tests it too.
    if (pathslot_isreadonly(x->slots, (long)row))
        return;
    symbol* const text = text_of(count, atoms);
    set(x->slots, (long)row, set == pathslot_setpath && !*text->name ? "<none>"_sym : text);
    keep_changes(x);
}

template <long flag>
static void set_flag(fpviewer* x, symbol*, void* row, long count, atom* atoms) {
    const long slot = (long)row;
    if (count < 1 || pathslot_isreadonly(x->slots, slot))
        return;
    const long flags = pathslot_getflags(x->slots, slot);
    // Only the one flag changes. Unticking Embedded on a slot that has both flags leaves
    // PATHSLOT_SUBFOLDERS set.
    pathslot_setflags(x->slots, slot, atom_getlong(atoms) ? flags | flag : flags & ~flag);
    keep_changes(x);
}

// The commands depend on the selection, so the owner is told to renew their states. There may be
// no owner yet, as it is set only after the box was made.
static void selection_changed(fpviewer* x) {
    if (x->owner)
        object_method(x->owner, "refreshcommands"_sym);
}

// --- Columns and views

void fpviewer_build(fpviewer* x, void* slots, bool embedded) {
    x->slots = slots;
    const struct {
        symbol* name;
        const char* label;
        long width, narrowest, widest;
        symbol *component, *value;
        bool numeric;
    } columns[] = {
        {"slot"_sym, "#", 35, 20, 100, nullptr, nullptr, true},
        {"name"_sym, "Name", 120, 35, 250, "name_rowcomponent"_sym, "name_setvalue"_sym, false},
        {"path"_sym, "Path", 320, 35, 1000, "path_rowcomponent"_sym, "path_setvalue"_sym, false},
        {"recursive"_sym, "Subfolders", 90, 20, 100, "recursive_rowcomponent"_sym,
         "recursive_setvalue"_sym, true},
        {"includeincollective"_sym, "Embedded", 90, 20, 100, "includeincollective_rowcomponent"_sym,
         "includeincollective_setvalue"_sym, true},
    };
    for (const auto& each : columns) {
        // Left out unless the caller wants it, as not every list of folders offers embedding.
        if (each.name == "includeincollective"_sym && !embedded)
            continue;
        _jcolumn* const c = jdataview_addcolumn(x->table, each.name, nullptr);
        jcolumn_setlabel(c, gensym(str_tr(each.label)));
        jcolumn_setmaxwidth(c, each.widest);
        jcolumn_setwidth(c, each.width);
        jcolumn_setminwidth(c, each.narrowest);
        jcolumn_setnumeric(c, each.numeric);
        jcolumn_sethideable(c, each.name == "name"_sym);
        jcolumn_setcellcluemsg(c, "cellclue"_sym);
        // The column "#" has no component and so no message for setting a value: slot numbers
        // can't be edited.
        if (each.component) {
            jcolumn_setrowcomponentmsg(c, each.component);
            jcolumn_setvaluemsg(c, each.value, nullptr, nullptr);
        }
    }
    jdataview_setcolumnheadercluemsg(x->table, "columnclue"_sym);
    jdataview_setcanselectmultiple(x->table, 1);
    jdataview_setdragenabled(x->table, 0);
    jdataview_setautosizeright(x->table, 1);
    jdataview_setautosizebottom(x->table, 1);
    jdataview_setautosizerightcolumn(x->table, 1);
    // Row height and font are copied to the table here and not again, so these attributes must be
    // set before. make_patcher gives them when it makes the box.
    jdataview_setheight(x->table, (long)x->rowheight);
    jdataview_setfontname(x->table, x->box.fontname);
    jdataview_setfontsize(x->table, x->box.fontsize);
}

// The theme's colours, until somebody sets others.
template <void (*show)(_jdataview*, const _jrgba*)>
static long set_color(fpviewer* x, void* attribute, long count, atom* atoms) {
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    // The setter can run while there is no table, before fpviewer_new has made one or after
    // fpviewer_free has let it go. The colour is then stored in the box alone.
    if (x->table)
        show(x->table, &color);
    return jgraphics_attr_setrgba(x, attribute, count, atoms);
}

// --- Life

static void fpviewer_free(fpviewer* x) {
    // The table is still there during jbox_free, for messages that need it. Its field is null
    // before it is freed itself, so that nothing sent at its end leads back to it.
    jbox_free(&x->box);
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
}

static void* fpviewer_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<fpviewer>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->table = jdataview_new();
    jdataview_setclient(x->table, x);
    // The theme's colours go in before facebox_ready gets the arguments, so they can't overwrite
    // colours that are given there.
    jcolor_getcolor("inspector_background"_sym, &x->brgba, nullptr);
    jcolor_getcolor("refbar_stripe2"_sym, &x->frgba, nullptr);
    jcolor_getcolor("zubwindow_posttext"_sym, &x->frgba2, nullptr);
    jdataview_setemptytext(x->table, str_tr("Add folders in which Zub looks for files."));
    facebox_ready(x, count, atoms);
    return x;
}

void fpviewer_initclass() {
    if (s_class)
        return;
    zubclass* const c = boxclass_new<fpviewer>("fpviewer", fpviewer_new, fpviewer_free,
                                               "0. 0. 200. 200.", boxflag_fontattr);
    const attributerow rows[] = {
        {.name = "rowheight",
         .type = "float64",
         .offset = offsetof(fpviewer, rowheight),
         .standard = "14"},
        {.name = "dv",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(fpviewer, table)},
        {.name = "owner",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(fpviewer, owner)},
        {.name = "brgba",
         .type = "float64",
         .offset = offsetof(fpviewer, brgba),
         .set = set_color<jdataview_setrowcolor1>,
         .size = 4,
         .marks = "paint"},
        {.name = "frgba",
         .type = "float64",
         .offset = offsetof(fpviewer, frgba),
         .set = set_color<jdataview_setrowcolor2>,
         .size = 4,
         .marks = "paint"},
        {.name = "frgba2",
         .type = "float64",
         .offset = offsetof(fpviewer, frgba2),
         .set = set_color<jdataview_setheadertextcolor>,
         .size = 4,
         .marks = "paint"},
    };
    class_addrows(c, rows);
    // A path is kept as one symbol even with blanks in it, and its cell has a button for choosing.
    // getcellfiletypes limits that choice to folders.
    constexpr long choosing = JCELL_TEXT_ONESYMBOL | JCELL_TEXT_BUTTON | JCELL_TEXT_BUTTON_CHOOSE;
    // The casts hide the signatures from the compiler, so a handler's parameters must be kept in
    // line with what the table sends.
    const messagerow messages[] = {
        {"getcelltext", (method)getcelltext},
        {"getcellvalue", (method)getcellvalue},
        {"getcellfiletypes", (method)getcellfiletypes},
        {"name_rowcomponent", (method)edited_astext<JCELL_TEXT_ONESYMBOL>},
        {"path_rowcomponent", (method)edited_astext<choosing>},
        {"recursive_rowcomponent", (method)ticked},
        {"includeincollective_rowcomponent", (method)ticked},
        {"name_setvalue", (method)set_text<pathslot_setname>},
        {"path_setvalue", (method)set_text<pathslot_setpath>},
        {"recursive_setvalue", (method)set_flag<PATHSLOT_SUBFOLDERS>},
        {"includeincollective_setvalue", (method)set_flag<PATHSLOT_EMBEDDED>},
        {"cellclue", (method)cellclue},
        {"columnclue", (method)columnclue},
        {"selected", (method)selection_changed},
        {"unselected", (method)selection_changed},
        {"newpatcherview", (method)show_table<fpviewer>},
        {"freepatcherview", (method)hide_table<fpviewer>},
        {"containersizechange", (method)jdataview_containersizechange},
        {"notify", (method)jbox_notify},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
