// The Parameter Banks window: a row for each bank of a device, with its eight places.
#include "graphics/themecolor.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/banks.h"
#include "parameters/windows/windows.h"
#include "ui/following.h"
#include "ui/tables/tablebox.h"
#include "ui/tables/tabletexts.h"
#include "ui/windows/ownercommands.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdio>
#include <functional>
#include <memory>
#include <vector>

namespace {
// Five of these pointers lead to objects that may be freed at any time. window_notify sets a field
// to null when its object sends "free", so null has to be expected in them.
struct param_banks_window {
    object ob;
    void* obex;
    param_hub* hub; // null once it is gone
    object* patcher;
    object* view;
    object* ownerview; // tells when the owner has another name
    // Its owner attribute is this object, which is how cell methods get back here from a tablebox.
    tablebox* table;
    // The table keeps the bare addresses of these banks, so each has its own allocation and the
    // vector may grow without moving one.
    std::vector<std::unique_ptr<parameterbank>>* rows; // copies, each in its place
};
} // namespace

static zubclass* s_class;
static zubclass* s_tableclass;
// freepatcherview writes it and param_banks_window_new reads it. Until a window has closed, these
// numbers place the first one.
static _rect s_rect{50, 100, 1050, 300}; // of the window that was closed last

// --- Cells

// 0 to 7, or -1 for the name.
static long slot_of(const symbol* column) {
    long number = 0;
    // "param3" gives 2. "bankname" does not match, so sscanf returns 0 and the answer is -1.
    return sscanf(column->name, "param%ld", &number) == 1 ? number - 1 : -1;
}

// Text, value, menu tick and sorting all ask this, so they agree on what a cell holds.
static symbol* shown_in(const parameterbank* bank, const symbol* column) {
    if (const long slot = slot_of(column); slot >= 0)
        return bank->slots[slot];
    // A bank without a name is shown by its number, counted from 1: index 1 gives "Bank 2". That
    // name is made up here and not stored in the bank.
    if (*bank->name->name)
        return bank->name;
    char text[64];
    snprintf(text, sizeof(text), format_tr("Bank %ld"), bank->index + 1);
    return gensym(text);
}

static void getcelltext(tablebox*, symbol* column, const parameterbank* bank, char* text,
                        long size) {
    put_text(shown_in(bank, column)->name, text, size);
}

static void getcellvalue(tablebox*, symbol* column, const parameterbank* bank, long* count,
                         atom* value) {
    *count = 1;
    atom_setsym(value, shown_in(bank, column));
}

// Entry 0 is "--" for an empty place and the parameters follow from 1. Without a window or a hub,
// that one entry is all there is.
static void getcellmenu(tablebox* x, symbol* column, const parameterbank* bank, long* count,
                        atom* items, char** enabled, long* ticked) {
    // The limit counts "--" too, so at most 511 parameters fit and any further ones are left out.
    constexpr long most = 512;
    *enabled = nullptr;
    *ticked = 0;
    atom_setsym(items, "--"_sym);
    *count = 1;
    const auto* const window = (param_banks_window*)x->owner;
    if (!window || !window->hub)
        return;
    // Symbols are unique for their text, so comparing pointers below is enough.
    const symbol* const chosen = shown_in(bank, column);
    for (const param_object* p : param_hub_parameters(window->hub)) {
        if (!is_numeric(p) || p->bogus || p->invisible != VISIBLE_AUTOMATED || *count == most)
            continue;
        // *count is still the index that this entry is about to get. If the place holds a name
        // that is not in the list, "--" stays ticked.
        if (p->longname == chosen)
            *ticked = *count;
        atom_setsym(items + (*count)++, p->longname);
    }
}

static long getcelleditable(tablebox*, symbol*, void*) {
    return 1;
}

static void getcelltextcolor(tablebox*, symbol*, const parameterbank* bank, _jrgba* color) {
    if (bank->isgap)
        *color = theme_color("inspector_disabled_text"_sym);
}

static void rowcomponent(tablebox*, symbol* column, void*, long* kind, long* options, symbol**) {
    // setvalue looks at the first atom only, so a typed name with spaces has to come as one
    // symbol. The menu gets no index option, as setvalue wants the parameter's name.
    const bool name = slot_of(column) < 0;
    *kind = name ? JCOLUMN_COMPONENT_TEXT : JCOLUMN_COMPONENT_MENU;
    *options = name ? JCELL_TEXT_ONESYMBOL : 0;
}

// --- Sorting by name, "Bank 2" before "Bank 10"

static jdataview_sortdata s_sort; // while the rows are being sorted

// name_sort is handed two rows and nothing else, so the direction is left for it in s_sort. Null
// puts the defaults back.
static void sortdata(tablebox*, symbol*, const jdataview_sortdata* sort) {
    s_sort = sort ? *sort : jdataview_sortdata{};
}

// The table calls it as a plain comparison.
static long name_sort(const parameterbank* a, const parameterbank* b) {
    const auto text = [](const parameterbank* bank) {
        return juce::String::fromUTF8(shown_in(bank, "bankname"_sym)->name);
    };
    const int order = text(a).compareNatural(text(b));
    // Equal names give 0 in either direction: neither goes before the other, which a sort relies
    // on.
    return s_sort.direction ? order < 0 : order > 0;
}

// --- Edits, each a step of undo in the patcher

static void* controller_of(const param_banks_window* x) {
    return x->hub && x->hub->data->owner ? jpatcher_get_controller(x->hub->data->owner) : nullptr;
}

// Sends one message about a bank to the controller of the owner's patcher. The rows are not
// changed here; they follow when addsomerows reads the banks again.
static void edit(param_banks_window* x, symbol* message, long index, symbol* name = nullptr,
                 const parameterbank* bank = nullptr) {
    void* const controller = controller_of(x);
    // Three leading atoms and eight places make 11, the same layout for a new, a changed and a
    // deleted bank.
    atom atoms[3 + PARAMETERBANK_SIZE];
    atom_setsym(atoms, ps_); // no box asks
    atom_setlong(atoms + 1, index);
    atom_setsym(atoms + 2, name ? name : ps_);
    for (long i = 0; i < PARAMETERBANK_SIZE; ++i)
        atom_setsym(atoms + 3 + i, bank ? bank->slots[i] : "-"_sym);
    // With the hub or its owner gone there is no controller, and the edit is dropped.
    if (controller)
        object_method_typed(controller, message, 3 + PARAMETERBANK_SIZE, atoms, nullptr);
}

// Sends the whole bank though one cell changed: a choice in "param3" sets slots[2], and the name
// and the other seven places go along as they were.
static void setvalue(tablebox* box, symbol* column, const parameterbank* shown, long count,
                     atom* atoms) {
    auto* const x = (param_banks_window*)box->owner;
    if (!x)
        return;
    parameterbank bank = *shown;
    symbol* const text = count > 0 ? atom_getsym(atoms) : ps_;
    // A cleared cell and the menu's "--" both become "-", the mark that edit uses for an empty
    // place.
    if (const long slot = slot_of(column); slot >= 0)
        bank.slots[slot] = text == ps_ || text == "--"_sym ? "-"_sym : text;
    else
        bank.name = text;
    edit(x, "parameterbanks_editbank"_sym, bank.index, bank.name, &bank);
}

// Gives the indexes from high to low: banks 1, 4 and 2 come back as 4, 2, 1. addbank and
// removebank both build on this order.
static std::vector<long> selected_banks(const param_banks_window* x) {
    std::vector<long> banks;
    // The array ends with a null pointer and has to be freed here.
    void** const rows = x->table ? jdataview_getselectedrows(x->table->table) : nullptr;
    for (void** row = rows; row && *row; ++row)
        banks.push_back(((const parameterbank*)*row)->index);
    if (rows)
        sysmem_freeptr(rows);
    std::sort(banks.begin(), banks.end(), std::greater<>());
    return banks;
}

static void addbank(param_banks_window* x) {
    const std::vector<long> banks = selected_banks(x);
    // The order is descending, so back() is the lowest one selected: with 4 and 2, index 3 is
    // sent. Without a selection it is -1.
    edit(x, "parameterbanks_newbank"_sym, banks.empty() ? -1 : banks.back() + 1);
}

// Each removal renumbers those behind it, so the last goes first.
static void removebank(param_banks_window* x) {
    // Tested before the wrapper begins, so that no begin is left without its end.
    void* const controller = controller_of(x);
    if (!controller)
        return;
    jpatchercontroller_wrapper_begin(controller, "parameterbanks_deletebank"_sym);
    // The indexes are collected once, before the first removal, so it does not matter if rows
    // change meanwhile. With 1 and 4 selected, taking 1 first would turn 4 into 3.
    for (const long bank : selected_banks(x))
        edit(x, "parameterbanks_deletebank"_sym, bank);
    jpatchercontroller_wrapper_end(controller, 0);
}

static long has_selection(param_banks_window* x, symbol*) {
    return x->table && jdataview_has_selection(x->table->table);
}

static void* ownerview_of(const param_banks_window* x) {
    return x->hub && x->hub->data->owner ? jpatcher_get_firstview(x->hub->data->owner) : nullptr;
}

// The edits are steps in the owner's patcher, so undo and redo are handed to its view. owner_can
// lets the same view decide whether they are enabled.
static void pass_on(param_banks_window* x, symbol* command, long count, atom* atoms, atom* result) {
    if (void* const view = ownerview_of(x))
        object_method_typed(view, command, count, atoms, result);
}

static long owner_can(param_banks_window* x, symbol* command) {
    void* const view = ownerview_of(x);
    return view && object_commandenabled(view, command);
}

// removebank is enabled by the selection, so the commands are refreshed when that changes.
static void selection_changed(tablebox* box) {
    if (const auto* const x = (param_banks_window*)box->owner)
        toolwindow_refreshcommands(x->patcher);
}

// --- Rows

static void addsomerows(param_banks_window* x) {
    if (!x->table || !x->hub)
        return;
    // rows[i] stands for banks[i], in whatever order the table shows them. When the first of three
    // banks is deleted, the last row goes and the other two are overwritten with the banks that
    // moved up.
    const std::vector<parameterbank>& banks = param_banks_getbanks(x->hub);
    auto& rows = *x->rows;
    // The body runs before pop_back, so the table lets go of a row while it still exists.
    for (; rows.size() > banks.size(); rows.pop_back())
        jdataview_deleterow(x->table->table, rows.back().get());
    for (size_t i = 0; i < banks.size(); ++i)
        if (i < rows.size()) {
            *rows[i] = banks[i];
        } else {
            rows.push_back(std::make_unique<parameterbank>(banks[i]));
            jdataview_addrow(x->table->table, rows.back().get());
        }
    // Rows were overwritten under the table, so an earlier sorting may no longer hold.
    if (jdataview_getsortcolumn(x->table->table))
        jdataview_resort(x->table->table);
    jdataview_redrawrow(x->table->table, nullptr);
}

// --- The window

static std::string name_shown(const param_hub* hub) {
    // The first one with a name wins. A missing object and an empty name are both passed over.
    for (void* named : {(void*)hub->data->owner, hub->data->plugdevice})
        if (const symbol* const name = named ? object_attr_getsym(named, "name"_sym) : nullptr;
            name && *name->name)
            return name->name;
    return "[unknown]";
}

static void set_title(const param_banks_window* x) {
    const std::string title =
        toolwindow_titlewithname(format_tr("Parameter Banks in %s"), name_shown(x->hub));
    object_attr_setsym(x->patcher, "title"_sym, gensym(title.c_str()));
}

static void window_notify(param_banks_window* x, symbol*, symbol* message, void* sender,
                          void* data) {
    // Only a new title of the owner's view counts, and data is tested before it is asked for its
    // name.
    if (message == "attr_modified"_sym && sender == x->ownerview && x->hub && x->patcher && data &&
        (symbol*)object_method(data, "getname"_sym) == "title"_sym)
        set_title(x);
    if (message != "free"_sym)
        return;
    object_detach_byptr(x, sender);
    // Taken before the loop, which sets x->patcher to null.
    const bool ends = sender == x->patcher;
    for (object** kept :
         {&x->patcher, &x->view, &x->ownerview, (object**)&x->table, (object**)&x->hub})
        if (*kept == sender)
            *kept = nullptr;
    // The patcher is still being freed at this point, so this object goes later, from the queue.
    if (ends)
        defer_low(x, (method)object_free, nullptr, 0, nullptr);
}

static void* table_new(symbol*, long count, atom* atoms) {
    tablebox* const x = tablebox_new(s_tableclass, count, atoms);
    if (!x)
        return nullptr;
    tablebox_addcolumn(x, {"bankname", "Name", 140, true, false, false}, "banks_rowcomponent",
                       "banks_setvalue");
    // slot_of reads the number back from the column's name, so "param" with a count from 1 has to
    // stay; the title is the bare number.
    for (long i = 1; i <= PARAMETERBANK_SIZE; ++i)
        tablebox_addcolumn(x,
                           {("param" + std::to_string(i)).c_str(), std::to_string(i).c_str(), 110,
                            true, false, false},
                           "banks_rowcomponent", "banks_setvalue");
    jcolumn_setcustomsort(jdataview_getnamedcolumn(x->table, "bankname"_sym), "name_sort"_sym);
    jdataview_setcanselectmultiple(x->table, 1);
    jdataview_setautosizerightcolumn(x->table, 1);
    jdataview_setcluegroup(x->table, "parameterbankswindow");
    return x;
}

// It says where it stands before it closes.
static void freepatcherview(tablebox* x, void* view) {
    // The view can still be asked for its place here, and the next window opens there.
    patcherview_get_rect(view, &s_rect);
    jdataview_patcherinvis(x->table, view);
}

static void hear(param_banks_window* x, void* other) {
    // What is heard this way has to be let go again, in window_notify when it is freed or else in
    // window_free.
    object_attach_byptr_register(x, other, "nobox"_sym);
}

static void* param_banks_window_new(param_hub* hub) {
    auto* const x = (param_banks_window*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->hub = hub;
    x->rows = new std::vector<std::unique_ptr<parameterbank>>;
    hear(x, hub);
    x->patcher = toolwindow_newpatcher(s_rect, "", "parameterbankswindow");
    x->table = x->patcher ? toolwindow_addtable(x->patcher, "param_banks_windata",
                                                {0, 0, s_rect.width, s_rect.height})
                          : nullptr;
    if (!x->table) {
        // This runs window_free, which detaches from the hub and deletes the rows.
        object_free(x);
        return nullptr;
    }
    set_title(x);
    // Fills x->ownerview and listens to it, so that a new title reaches window_notify.
    object_follow(x, x->ownerview, jpatcher_get_firstview(hub->data->owner));
    hear(x, x->patcher);
    hear(x, x->table);
    // Until this is set, setvalue does nothing and getcellmenu offers only "--".
    object_attr_setobj(x->table, "owner"_sym, x);
    object_method(x->patcher, "vis"_sym);
    // The view is fetched after "vis". The patcher is tested again, as window_notify may have set
    // it to null meanwhile.
    x->view = x->patcher ? (object*)jpatcher_get_firstview(x->patcher) : nullptr;
    if (x->view) {
        hear(x, x->view);
        object_attr_setobj(x->view, "owner"_sym, x);
    }
    return x;
}

static void window_free(param_banks_window* x) {
    // The list is built first, so all four fields are null before the first detach. The patcher is
    // not among them because it is freed below.
    for (object* heard :
         {(object*)std::exchange(x->hub, nullptr), std::exchange(x->view, nullptr),
          std::exchange(x->ownerview, nullptr), (object*)std::exchange(x->table, nullptr)})
        if (heard)
            object_detach_byptr(x, heard);
    object_freefollowed(x, x->patcher);
    // The rows go last, as the table in the patcher holds their addresses.
    delete x->rows;
}

void param_banks_window_initclass() {
    if (s_class)
        return;
    // The table calls its methods by these names. The two that start with "banks_" and "name_sort"
    // have to match the strings in table_new.
    s_tableclass = tablebox_newclass("param_banks_windata", (method)table_new,
                                     {
                                         {"getcelltext", (method)getcelltext},
                                         {"getcellvalue", (method)getcellvalue},
                                         {"getcellmenu", (method)getcellmenu},
                                         {"getcelleditable", (method)getcelleditable},
                                         {"getcelltextcolor", (method)getcelltextcolor},
                                         {"banks_rowcomponent", (method)rowcomponent},
                                         {"banks_setvalue", (method)setvalue},
                                         {"sortdata", (method)sortdata},
                                         {"name_sort", (method)name_sort},
                                         {"selectedrow", (method)selection_changed},
                                         {"unselected", (method)selection_changed},
                                         {"notify", (method)jbox_notify},
                                         {"freepatcherview", (method)freepatcherview},
                                     });
    zubclass* const c =
        class_new("param_banks_window", (method)param_banks_window_new, (method)window_free,
                  sizeof(param_banks_window), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(param_banks_window, obex));
    const messagerow messages[] = {
        {"addsomerows", (method)addsomerows},
        {"notify", (method)window_notify},
        {"getviewer", (method)table_of<param_banks_window>},
        {"getpatcherview", (method)view_of<param_banks_window>},
        {"updatecommand", (method)owner_updatecommand},
    };
    class_addmessages(c, messages);
    using window = param_banks_window;
    class_addcommand(c, (method)toolwindow_command<window, addbank>, (method)toolwindow_always,
                     nullptr, "addbank");
    class_addcommand(c, (method)toolwindow_command<window, removebank>, (method)has_selection,
                     nullptr, "removebank");
    // These two are added without toolwindow_command, since pass_on needs the command's name and
    // its atoms to hand them on.
    for (const char* step : {"undo", "redo"})
        class_addcommand(c, (method)pass_on, (method)owner_can, nullptr, step);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
