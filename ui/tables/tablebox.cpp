/*
 * Makes classes of boxes that each own one table, and makes such boxes. A class has to be
 * registered by tablebox_newclass before toolwindow_addtable can name it. The attributes written
 * there reach tablebox_new as arguments, are read into the box and from there, like the row
 * height, passed on to the table. The box is the table's client, so the messages that
 * tablebox_addcolumn sets for a column are answered by the class of the box.
 */
#include "ui/tables/tablebox.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/facebox.h"
#include "ui/tables/tableinbox.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/stringutil.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <utility>

// --- The box

static void* getrowobject(tablebox*, void* row) {
    // The pointer that the table keeps for a row is already the object. A class whose rows are
    // something else brings its own "getrowobject".
    return row;
}

static void tablebox_free(tablebox* x) {
    jbox_free(&x->box);
    // The table goes after the box. The field is emptied before the table is freed, so whatever
    // looks at it meanwhile finds null and not a table half gone.
    if (x->table)
        object_free(std::exchange(x->table, nullptr));
}

// size must cover the whole struct, which begins with a tablebox: jbox_free and the offsets below
// count on that.
zubclass* tablebox_newclass(const char* name, method create,
                            std::initializer_list<messagerow> messages,
                            std::span<const attributerow> attributes, long size) {
    zubclass* const c =
        class_new(name, create, (method)tablebox_free, size, nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, boxflag_fontattr);
    class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, "0. 0. 200. 200.");
    const attributerow rows[] = {
        {.name = "dv",
         .type = "object",
         .flags = ATTR_FLAG_NOSET,
         .offset = offsetof(tablebox, table),
         .marks = "invisible"},
        {.name = "rowheight",
         .type = "float64",
         .offset = offsetof(tablebox, rowheight),
         .marks = "invisible",
         .standard = "18"},
        {.name = "owner",
         .type = "object",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(tablebox, owner),
         .marks = "invisible"},
    };
    class_addrows(c, rows);
    class_addrows(c, attributes);
    // These go in before the common ones, because the loop below skips each name that the class
    // already has.
    class_addmessages(c, messages);
    const messagerow common[] = {
        {"newpatcherview", (method)show_table<tablebox>},
        {"freepatcherview", (method)hide_table<tablebox>},
        {"containersizechange", (method)jdataview_containersizechange},
        {"getrowobject", (method)getrowobject},
    };
    // A class that passes its own "newpatcherview" keeps it, and gets the other three from here.
    for (const messagerow& row : common)
        if (!class_mess(c, gensym(row.name)))
            class_addmessages(c, {row});
    class_register("box"_sym, c);
    return c;
}

tablebox* tablebox_new(zubclass* c, long count, atom* atoms) {
    auto* const x = facebox_new<tablebox>(c, count, atoms);
    if (!x)
        return nullptr;
    // The table is there before the attributes are read, so a setter that reaches for x->table
    // finds it.
    x->table = jdataview_new();
    jdataview_setclient(x->table, x);
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    // Only now does rowheight hold what the arguments say: 22 with "@rowheight 22.", otherwise the
    // standard 18. Fractions are dropped, so 22.5 also gives 22.
    jdataview_setheight(x->table, (long)x->rowheight);
    jdataview_setautosizeright(x->table, 1);
    jdataview_setautosizebottom(x->table, 1);
    jdataview_setdragenabled(x->table, 0);
    jbox_ready(&x->box);
    return x;
}

_jcolumn* tablebox_addcolumn(tablebox* x, const tablecolumn& column, const char* component,
                             const char* value) {
    // The name stays as it is, since columns are looked up by it. Only the label is translated.
    _jcolumn* const c = jdataview_addcolumn(x->table, gensym(column.name), nullptr);
    jcolumn_setlabel(c, gensym(str_tr(column.label)));
    jcolumn_setwidth(c, column.width);
    jcolumn_setnumeric(c, column.numeric);
    // The same for each column, whatever the description says. A caller who wants it otherwise can
    // change the column that is returned.
    jcolumn_setsortable(c, 1);
    jcolumn_setdraggable(c, 0);
    jcolumn_sethideable(c, column.hideable);
    jcolumn_setvisible(c, column.visible);
    jcolumn_setrowcomponentmsg(c, gensym(component));
    jcolumn_setvaluemsg(c, gensym(value), nullptr, nullptr);
    jcolumn_setcelltextcolormsg(c, "getcelltextcolor"_sym);
    return c;
}

// size is that of the whole buffer with its closing zero; longer text is cut.
void put_text(const std::string& from, char* text, long size) {
    strncpy_zero(text, from.c_str(), size);
}

// --- The window

tablebox* toolwindow_addtable(object* patcher, const char* boxclass, const _rect& place) {
    // The font's name stands in quotes because it may contain spaces. The cast holds only if
    // boxclass was made by tablebox_newclass.
    return (tablebox*)newobject_sprintf(
        patcher,
        "@zubclass %s @patching_rect %.6f %.6f %.6f %.6f @fontname \"%s\" @fontsize 14. "
        "@rowheight 22.",
        boxclass, place.x, place.y, place.width, place.height,
        preferences_getsystemfontname()->name);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
