// "tapviewer": the table of watchpoints, a row for each, in which they are switched and removed.
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "ui/editors/jed.h"
#include "ui/tables/jdataview.h"
#include "ui/tables/tableinbox.h"
#include "ui/tables/tabletexts.h"
#include "ui/viewers/tapwindow.h"
#include "ui/viewers/wiretap.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

// Set at the end of tapviewer_initclass(), which must have run before tapviewer_new() makes a
// viewer from it.
static zubclass* s_class;
// Gets the wiretaps that are added without a viewer. Null before the first viewer and once the
// newest is freed.
static _tapviewer* s_viewer; // the newest

// --- Rows

void tapviewer_addwiretap(wiretap* x, _tapviewer* viewer) {
    main_thread_only();
    if (!viewer)
        viewer = s_viewer;
    if (!viewer)
        return;
    // Attached, the viewer hears in tapviewer_notify() of changes to the wiretap and of its end;
    // tapviewer_free() undoes this. The wiretap itself stands for the row, so the functions below
    // get it back as their row.
    object_attach_byptr(viewer, x);
    jdataview_addrow(viewer->table, x);
}

void tapviewer_redraw(_tapviewer* x) {
    main_thread_only();
    jdataview_redrawrow(x->table, nullptr);
}

static void* tapviewer_notify(_tapviewer* x, symbol* name, symbol* message, void* sender,
                              void* data) {
    const auto& all = wiretaps();
    // Only wiretaps are handled here; what other senders say goes to the box. A wiretap must
    // therefore still be in wiretaps() when it sends "free", or its row would not be deleted.
    if (!x->table || std::find(all.begin(), all.end(), sender) == all.end())
        return jbox_notify(&x->box, name, message, sender, data);
    if (message == "free"_sym)
        jdataview_deleterow(x->table, sender);
    else if (message == "attr_modified"_sym)
        jdataview_redrawrow(x->table, sender);
    return nullptr;
}

// --- What the table asks

struct action {
    const char* name;
    int32_t flags;
};

// Where nothing ever pauses, a break is neither offered nor shown. The cord keeps it.
static std::vector<action> actions() {
    // The place in this list is both the number of the menu item and the value of the cell, so
    // tapviewer_getcellmenu(), action_of() and tapviewer_action_setvalue() must all use it. Where
    // nothing pauses, none, watch and print remain, and print moves from 4 to 2.
    std::vector<action> all{{"none", 0},
                            {"watch", WIRETAP_WATCH},
                            {"break", WIRETAP_BREAK},
                            {"break/watch", WIRETAP_WATCH | WIRETAP_BREAK},
                            {"print", WIRETAP_WATCH | WIRETAP_PRINT}};
    if (!msg_debug_pauses())
        std::erase_if(all, [](const action& each) { return each.flags & WIRETAP_BREAK; });
    return all;
}

static int32_t shown_flags(const wiretap* x) {
    // Where nothing pauses, break/watch shows as watch, and break alone as none.
    return msg_debug_pauses() ? x->flags : x->flags & ~WIRETAP_BREAK;
}

static long action_of(const wiretap* x) {
    const std::vector<action> all = actions();
    // Flags that match no action, such as print without watch, show as none.
    const auto found = std::ranges::find(all, shown_flags(x), &action::flags);
    return found == all.end() ? 0 : found - all.begin();
}

static std::string text_of(const wiretap* x, symbol* column) {
    wiretap_record& record = *x->record;
    const symbol* const title = object_attr_getsym(x->patcher, "title"_sym);
    if (column == "classname"_sym)
        return x->classname->name;
    if (column == "patchername"_sym)
        return title && *title->name ? title->name : jpatcher_get_name(x->patcher)->name;
    // Needed from here on, as the rest reads the record. The names above do not come from it.
    std::lock_guard hold(record.lock);
    // Explains a cell that would be empty: the cord has an action, but no message is kept and
    // tracing is off. A message kept from before is shown instead.
    if (column == "value"_sym && record.lastmessage.empty() && x->flags && !g_msg_debug_tracing)
        return str_tr("Trace Messages is off");
    if (column == "value"_sym)
        return wiretap_text(record.lastmessage, 0);
    if (column == "count"_sym)
        return std::to_string(record.count);
    // Columns not named here, such as number and action, get an empty text.
    return column == "history"_sym ? wiretap_text(record.past.recent(3), 1) : "";
}

static void tapviewer_getcelltext(_tapviewer*, symbol* column, const wiretap* row, char* text,
                                  long size) {
    strncpy_zero(text, text_of(row, column).c_str(), size);
}

static void tapviewer_getcellvalue(_tapviewer*, symbol* column, const wiretap* row, long* count,
                                   atom* value) {
    *count = 1;
    // The value of an action is its place in actions(), the same number that the menu ticks. The
    // count goes through text_of() because that reads it under the lock.
    if (column == "action"_sym)
        atom_setlong(value, action_of(row));
    else if (column == "number"_sym)
        atom_setlong(value, row->id);
    else if (column == "count"_sym)
        atom_setlong(value, std::stol(text_of(row, column)));
    else
        atom_setsym(value, gensym(text_of(row, column).c_str()));
}

// The order is that of the texts in tapviewer_getcellmenu(), as tapviewer_number_setvalue() gets
// the place of the chosen item. A new item has to go into both at the same place.
enum {
    ITEM_REMOVE,
    ITEM_SHOW,
    ITEM_RESETCOUNT,
    ITEM_SEPARATOR,
    ITEM_HISTORY,
    ITEM_CLEARHISTORY,
    ITEM_OPENHISTORY,
};

// The action column gets the actions with the present one ticked, any other column the commands
// for its row. The array of items needs room for seven atoms, the longer of the two menus.
static void tapviewer_getcellmenu(_tapviewer*, symbol* column, const wiretap* row, long* count,
                                  atom* items, char** enabled, long* ticked) {
    *count = 0;
    const auto add = [&](const char* text) { atom_setsym(items + (*count)++, gensym_tr(text)); };
    if (column == "action"_sym) {
        for (const action& each : actions())
            add(each.name);
        *ticked = action_of(row);
        return;
    }
    std::lock_guard hold(row->record->lock);
    for (const char* const text : {"Remove Watchpoint", "Show in Patcher", "Reset Count", "-",
                                   row->record->keepshistory ? "Disable History" : "Enable History",
                                   "Clear History", "Open History in Text Window"})
        add(text);
    *ticked = -1;
    *enabled = (char*)sysmem_newptr(*count);
    if (!*enabled)
        return;
    // All start enabled, then the exceptions follow. Removing has to wait while
    // g_msg_debug_intraceloop is set, and clearing or opening a history needs one that is not
    // empty.
    memset(*enabled, 1, (size_t)*count);
    (*enabled)[ITEM_REMOVE] = !g_msg_debug_intraceloop;
    (*enabled)[ITEM_SEPARATOR] = 0;
    (*enabled)[ITEM_CLEARHISTORY] = (*enabled)[ITEM_OPENHISTORY] = row->record->past.getCount() > 0;
}

// Each number makes a function of its own, since a row of messages holds a plain function and no
// argument for it. Two columns share the code that way.
template <long options>
static void menu_component(_tapviewer*, symbol*, void*, long* kind, long* wanted, symbol**) {
    *kind = JCOLUMN_COMPONENT_MENU;
    *wanted = options;
}

// A disc says what the watchpoint does.
static void tapviewer_number_paint(_tapviewer*, void* view, symbol*, const wiretap* row, long, long,
                                   double width, double) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    if (!g)
        return;
    constexpr _jrgba watch{235 / 255., 161 / 255., 88 / 255., 1},
        print{95 / 255., 173 / 255., 210 / 255., 1}, off{204 / 255., 219 / 255., 204 / 255., 1};
    _jrgba stop{221 / 255., 70 / 255., 82 / 255., 1};
    const int32_t flags = row->flags;
    // watch is tested first: with print it takes the colour of print, otherwise its own, even when
    // break is set too. The colour of break fills the large disc only without watch, and neither
    // of the two means off.
    const _jrgba& color = flags & WIRETAP_WATCH   ? flags & WIRETAP_PRINT ? print : watch
                          : flags & WIRETAP_BREAK ? stop
                                                  : off;
    // Serves for both directions: with a width of 22 it is 11, and the disc spans 3 to 19 across
    // and down.
    const double middle = width / 2;
    jgraphics_set_source_jrgba(g, &color);
    jgraphics_ellipse(g, middle - 8, middle - 8, 16, 16);
    jgraphics_fill(g);
    if (flags == (WIRETAP_WATCH | WIRETAP_BREAK)) {
        // Paler while tracing is off. Changing stop does not touch the large disc: that is filled
        // already, and with these flags color refers to watch.
        stop.alpha = g_msg_debug_tracing ? 1 : 0.68;
        jgraphics_set_source_jrgba(g, &stop);
        jgraphics_ellipse(g, middle - 5, middle - 5, 9, 9);
        jgraphics_fill(g);
    }
    const std::string number = std::to_string(row->id);
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 1, 11.5);
    double textwidth = 0, height = 0;
    jfont_text_measure(font, number.c_str(), &textwidth, &height);
    const _jrgba text = flags ? _jrgba{1, 1, 1, 1} : _jrgba{0, 0, 0, 1};
    t_jtextlayout* const layout = jtextlayout_create();
    jtextlayout_settextcolor(layout, &text);
    jtextlayout_set(layout, number.c_str(), font, middle - textwidth / 2, middle - height / 2,
                    textwidth + 2, height, 9, 1);
    jtextlayout_draw(layout, g);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// --- What the user chooses

static void set_info(_jpatcher* patcher, const std::vector<atom>& cords, const char* name, long id,
                     long flags) {
    // The attribute holds the id and then the flags; two zeros take the watchpoint away. Only the
    // cords are written here. The row follows when the wiretap tells tapviewer_notify() of its
    // change or its end.
    atom values[2];
    atom_setlong(values, id);
    atom_setlong(values + 1, flags);
    void* const controller = jpatcher_get_controller(patcher);
    // Opens a step that jpatchercontroller_endtransaction() must close, so nothing in between may
    // return early. All cords of one call share it.
    begin_step(controller, gensym(name), str_tr(name));
    jpatchercontroller_setattr(controller, (long)cords.size(), cords.data(), "wiretap_info"_sym, -1,
                               2, values);
    jpatchercontroller_endtransaction(controller);
}

static atom cord_of(const wiretap* x) {
    atom cord;
    atom_setobj(&cord, x->line);
    return cord;
}

// After the menu, which belongs to the row.
static void remove_later(wiretap* x, symbol*, long, atom*) {
    set_info(x->patcher, {cord_of(x)}, "Remove Watchpoint", 0, 0);
}

void tapviewer_removeall() {
    main_thread_only();
    // Collected first, so the walk through wiretaps() is over before any cord changes. Each
    // patcher gets one step: three cords in one and two in another make two steps.
    std::map<_jpatcher*, std::vector<atom>> cords;
    for (const wiretap* const x : wiretaps())
        cords[x->patcher].push_back(cord_of(x));
    for (const auto& [patcher, watched] : cords)
        set_info(patcher, watched, "Remove All Watchpoints", 0, 0);
}

static void history_open(const wiretap* x) {
    std::string text;
    {
        // The text is copied under the lock, which is released before an editor opens. An empty
        // history opens none.
        std::lock_guard hold(x->record->lock);
        text = wiretap_text(x->record->past.all(), 1);
    }
    void* const editor = text.empty() ? nullptr : jed_new(nullptr, 0);
    if (!editor)
        return;
    object_method(editor, "settext"_sym, text.c_str(), "utf-8"_sym);
    const std::string title =
        std::string(str_tr("Wiretap History")) + " (" + x->classname->name + ")";
    object_attr_setsym(editor, "title"_sym, gensym(title.c_str()));
}

static void tapviewer_number_setvalue(_tapviewer* x, symbol*, wiretap* row, long count,
                                      atom* atoms) {
    // Without an atom the item is -1, which matches nothing below and ends in a plain redraw.
    const long item = count > 0 ? atom_getlong(atoms) : -1;
    if (item == ITEM_REMOVE) {
        defer_sys_low(row, (method)remove_later, nullptr, 0, nullptr);
        return;
    }
    if (item == ITEM_SHOW) {
        object_method(row->patcher, "vis"_sym);
        return;
    }
    if (item == ITEM_OPENHISTORY) {
        history_open(row);
        return;
    }
    {
        // The block releases the lock before the redraw, as drawing the row may ask for its texts
        // again and text_of() takes the same lock.
        std::lock_guard hold(row->record->lock);
        if (item == ITEM_RESETCOUNT)
            row->record->count = 0;
        else if (item == ITEM_HISTORY)
            row->record->keepshistory = !row->record->keepshistory;
        else if (item == ITEM_CLEARHISTORY)
            row->record->past.clear();
    }
    jdataview_redrawrow(x->table, row);
}

static void tapviewer_action_setvalue(_tapviewer* x, symbol*, wiretap* row, long count,
                                      atom* atoms) {
    const std::vector<action> all = actions();
    const long item = count > 0 ? atom_getlong(atoms) : 0;
    // No atom, or an item outside the list, counts as none.
    const int32_t flags = item > 0 && item < (long)all.size() ? all[(size_t)item].flags : 0;
    // Compared with what is shown, not with what is set: where nothing pauses, a cord with
    // break/watch shows watch, and choosing watch again writes nothing, so its break is kept.
    if (flags != shown_flags(row))
        set_info(row->patcher, {cord_of(row)}, "Modify Watchpoint", row->id, flags);
    jdataview_redrawrow(x->table, row);
}

static void tapviewer_columnclue(_tapviewer*, _jcolumn* column, void*, const char** title,
                                 const char** text, long* ismessage) {
    *title = "tapwindow";
    *text = jcolumn_getname(column)->name;
    *ismessage = 1;
}

// --- The table

static void tapviewer_makedataview(_tapviewer* x) {
    x->table = jdataview_new();
    // The messages named in the columns below go to this client, so each name under component and
    // value must also stand among the messages in tapviewer_initclass().
    jdataview_setclient(x->table, x);
    jdataview_setemptytext(x->table, str_tr("Cords that you watch are listed here."));
    const struct {
        symbol* name;
        const char* label;
        long width, narrowest, widest;
        symbol *component, *value;
        bool hideable;
    } columns[] = {
        {"number"_sym, "", 22, 22, 22, "number_rowcomponent"_sym, "number_setvalue"_sym, false},
        {"action"_sym, "Action", 90, 40, 100, "action_rowcomponent"_sym, "action_setvalue"_sym,
         true},
        {"classname"_sym, "Sender", 75, 50, 150, nullptr, nullptr, true},
        {"patchername"_sym, "Patcher", 75, 50, 150, nullptr, nullptr, true},
        {"value"_sym, "Value", 140, 50, 250, nullptr, nullptr, false},
        {"count"_sym, "Count", 60, 30, 100, nullptr, nullptr, true},
        {"history"_sym, "History", 100, 30, 350, nullptr, nullptr, true},
    };
    for (const auto& each : columns) {
        _jcolumn* const c = jdataview_addcolumn(x->table, each.name, nullptr);
        jcolumn_setlabel(c, gensym(*each.label ? str_tr(each.label) : ""));
        jcolumn_setmaxwidth(c, each.widest);
        jcolumn_setwidth(c, each.width);
        jcolumn_setminwidth(c, each.narrowest);
        jcolumn_sethideable(c, each.hideable);
        jcolumn_setnumeric(c, each.name == "number"_sym || each.name == "count"_sym);
        // What follows is only for number and action, the two columns with a menu.
        if (!each.component)
            continue;
        jcolumn_setrowcomponentmsg(c, each.component);
        jcolumn_setvaluemsg(c, each.value, nullptr, nullptr);
        if (each.name == "number"_sym)
            jcolumn_setcustompaint(c, "number_paint"_sym);
    }
    jdataview_setcolumnheadercluemsg(x->table, "columnclue"_sym);
    jdataview_setdragenabled(x->table, 0);
    jdataview_setautosizeright(x->table, 1);
    jdataview_setautosizebottom(x->table, 1);
    jdataview_setheight(x->table, (long)x->rowheight);
    jdataview_setfontname(x->table, x->box.fontname);
    jdataview_setfontsize(x->table, x->box.fontsize);
    const std::pair<const char*, const char*> colors[] = {
        {"inspector_selectedrow", "selectcolor"},
        {"inspector_background", "rowcolor1"},
        {"refbar_stripe2", "rowcolor2"},
        {"zubwindow_posttext", "headertextcolor"},
        {"inspector_header_background", "headerbgcolor"},
        {"inspector_headerline", "headerlinecolor"},
    };
    for (const auto& [theme, attribute] : colors)
        jcolor_linkcolor(x->table, gensym(theme), gensym(attribute));
}

// --- Life

static void tapviewer_free(_tapviewer* x) {
    if (s_viewer == x)
        s_viewer = nullptr;
    jbox_free(&x->box);
    // Takes back what tapviewer_addwiretap() attached. The wiretaps live on without this viewer
    // and must not go on sending to it.
    for (wiretap* const each : wiretaps())
        object_detach_byptr(x, each);
    // std::exchange() clears the field before the table is freed, so a notification that comes
    // meanwhile finds no table and goes to jbox_notify().
    object_free(std::exchange(x->table, nullptr));
}

static void* tapviewer_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<_tapviewer>(s_class, count, atoms);
    if (!x)
        return nullptr;
    // The order counts: tapviewer_makedataview() reads the row height and the font, so the
    // attributes come first, and adding the wiretaps needs the table.
    attr_dictionary_process(x, object_dictionaryarg(count, atoms));
    tapviewer_makedataview(x);
    // Passes x because s_viewer still holds the viewer before this one, or null.
    for (wiretap* const each : wiretaps())
        tapviewer_addwiretap(each, x);
    s_viewer = x;
    jbox_ready(&x->box);
    return x;
}

void tapviewer_initclass() {
    main_thread_only();
    zubclass* const c =
        boxclass_new<_tapviewer>("tapviewer", tapviewer_new, tapviewer_free, "0. 0. 200. 200.",
                                 boxflag_fontattr | boxflag_colorattr);
    const struct {
        const char *name, *standard;
        size_t offset;
    } colors[] = {
        {"brgba", "1. 1. 1. 1.", offsetof(_tapviewer, brgba)},
        {"frgba", "0.95 0.95 0.95 1.", offsetof(_tapviewer, frgba)},
        {"frgba2", "0.65 0.67 0.75 1.", offsetof(_tapviewer, frgba2)},
    };
    // Each colour is four doubles in a row from its offset, hence the size of 4 with the type
    // float64.
    for (const auto& each : colors)
        class_addrow(c, {.name = each.name,
                         .type = "float64",
                         .offset = (long)each.offset,
                         .set = jgraphics_attr_setrgba,
                         .size = 4,
                         .category = "Color",
                         .label = each.name,
                         .style = "rgba",
                         .marks = "paint",
                         .standard = each.standard});
    class_addrow(c, {.name = "rowheight",
                     .type = "float64",
                     .offset = offsetof(_tapviewer, rowheight),
                     .category = "Appearance",
                     .label = "Row Height",
                     .standard = "18"});
    // Lets others read the table as an attribute. The flags keep them from setting it, as the
    // viewer frees what this field holds.
    class_addrow(c, {.name = "dv",
                     .type = "object",
                     .flags = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET,
                     .offset = offsetof(_tapviewer, table),
                     .marks = "invisible"});
    // The casts hide the parameters from the compiler, so each function has to keep exactly those
    // that the sender of its message passes.
    const messagerow messages[] = {
        {"notify", (method)tapviewer_notify},
        {"newpatcherview", (method)show_table<_tapviewer>},
        {"freepatcherview", (method)hide_table<_tapviewer>},
        {"containersizechange", (method)jdataview_containersizechange},
        {"getcelltext", (method)tapviewer_getcelltext},
        {"getcellvalue", (method)tapviewer_getcellvalue},
        {"getcellmenu", (method)tapviewer_getcellmenu},
        {"number_paint", (method)tapviewer_number_paint},
        {"number_rowcomponent", (method)menu_component<13>},
        {"number_setvalue", (method)tapviewer_number_setvalue},
        {"action_rowcomponent", (method)menu_component<9>},
        {"action_setvalue", (method)tapviewer_action_setvalue},
        {"columnclue", (method)tapviewer_columnclue},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
