/*
 * Builds and tends the parts of an inspector's patcher: a tab with a line under it, the table
 * below, or a hint in their place. The functions share an inspectorpatcher record, in which a null
 * field means that the part doesn't exist. The patcher comes first, then the table, then the tab,
 * which needs the table for its drag callback. inspector_layout fits what exists to the view,
 * while inspector_freeboxes and inspector_forget empty the fields again. The rest serves the
 * search text, the state kept with an object, and the commands that set the value of the selected
 * row.
 */
#include "ui/inspector/inspectorpatcher.h"

#include "graphics/themecolor.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/tools.h"
#include "ui/windows/toolwindow.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

object* inspector_makepatcher(void* controller, const _rect& rect, const char* title,
                              symbol* toolbarid) {
    object* const patcher = toolwindow_newpatcher(rect, title, toolbarid->name);
    if (!patcher)
        return nullptr;
    // inspector_makeinspector gives the table this name, so the table is the box that gets the
    // focus by default.
    object_attr_setsym(patcher, "defaultfocusbox"_sym, "insp"_sym);
    jcolor_linkcolor(patcher, "inspector_background"_sym, "locked_bgcolor"_sym);
    for (symbol* const flag : {"nomenu"_sym, "exec"_sym}) {
        atom a;
        atom_setsym(&a, flag);
        object_method_typed(patcher, "window"_sym, 1, &a, nullptr);
    }
    // The caller has to keep the result in the patcher field, because inspectorcontroller_notify
    // knows the patcher by it when it is freed.
    object_attach_byptr_register(controller, patcher, "nobox"_sym);
    return patcher;
}

// The space to fill: that of the view if there is one, else the default rect of the patcher. The
// 300 by 400 serve a record with neither.
static _rect canvas_of(const inspectorpatcher& x) {
    _rect rect{0, 0, 300, 400};
    if (x.view)
        patcherview_get_rect(x.view, &rect);
    else if (x.patcher)
        jpatcher_get_defrect(x.patcher, &rect);
    return rect;
}

static bool is_really(const void* box, symbol* classname) {
    return box && object_classname((void*)box) == classname; // else it stands in for it
}

// --- The table

jinspector* inspector_makeinspector(inspectorpatcher& x, void* controller, objectlist* objects,
                                    bool boxtarget, bool attrvisible) {
    const _rect all = canvas_of(x);
    _dictionary* const d = dictionary_new();
    dictionary_appendlong(d, "autosize"_sym, 1);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendfloat(d, "fontsize"_sym, 14);
    dictionary_appendfloat(d, "rowheight"_sym, 24);
    dictionary_appendlong(d, "boxtarget"_sym, boxtarget);
    dictionary_appendlong(d, "attrvisible"_sym, attrvisible);
    // The table gets a list of its own, made from the count and the pointers of the caller's.
    dictionary_appendobject(d, "inspectees"_sym, objectlist_new(objects->count, objects->objects));
    _jbox* const box = toolwindow_newbox(
        x.patcher, "inspector",
        {0, inspector_tabheight, all.width, std::max(all.height - inspector_tabheight, 1.0)}, d);
    // On failure x.inspector stays as it was, since it is set further down.
    if (!is_really(box, "inspector"_sym)) {
        object_free(box);
        error("could not make inspector");
        return nullptr;
    }
    x.inspector = (jinspector*)box;
    jcolor_linkcolor(box, "inspector_background"_sym, "frgba"_sym);
    jcolor_linkcolor(box, "refbar_stripe2"_sym, "brgba"_sym);
    object_attach_byptr_register(controller, box, "nobox"_sym);
    // The way back to the controller; inspectorcontroller_free nulls it.
    x.inspector->controller = (object*)controller;
    object_attr_setsym(box, "varname"_sym, "insp"_sym);
    return x.inspector;
}

// --- The tabs

_jbox* inspector_maketab(inspectorpatcher& x, void* controller, symbol* commonname) {
    const double width = canvas_of(x).width, height = inspector_tabheight;
    // The line begins one above the lower edge of the tab and is 2 high, so it covers the seam
    // between tab and table.
    x.line =
        toolwindow_newbox(x.patcher, "rondo.line", {0, height - 1, width, 2}, dictionary_new());
    if (x.line)
        jcolor_linkcolor(x.line, "toolbar_disabled_active"_sym, "linecolor"_sym);
    _dictionary* const d = dictionary_new();
    // The place of a name is also the number of its view: choosing the third tab makes activetab
    // 2, which hear_tab keeps as viewindex and hands to jinspector_selectview. So this order has
    // to agree with the numbers of the views.
    atom names[4];
    atom_setsym(names, gensym_tr("Basic"));
    atom_setsym(names + 1, commonname ? commonname : ps_);
    atom_setsym(names + 2, gensym_tr("Recent"));
    atom_setsym(names + 3, jinspector_allname());
    dictionary_appendatoms(d, "tabs"_sym, 4, names);
    dictionary_appendfloat(d, "fontsize"_sym, 11.6);
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendlong(d, "fontface"_sym, 1);
    for (symbol* const on : {"mode"_sym, "valign"_sym, "segmented"_sym, "colorselectedtext"_sym})
        dictionary_appendlong(d, on, 1);
    dictionary_appendsym(d, "annotation_name"_sym, gensym_tr("View Selector"));
    dictionary_appendsym(d, "annotation"_sym,
                         gensym_tr("Use this tab to filter the attributes you are viewing"));
    _jbox* const tab = toolwindow_newbox(x.patcher, "tab", {0, 0, width, height}, d);
    // The line has been made by now; it stays in x.line until inspector_freeboxes.
    if (!is_really(tab, "tab"_sym)) {
        object_free(tab);
        return nullptr;
    }
    x.tab = tab;
    jbox_bringtofront(tab); // its own line lies over the long one
    jcolor_linkcolor(tab, "toolbar_enabled_off"_sym, "tabcolor"_sym);
    jcolor_linkcolor(tab, "inspector_tab"_sym, "htabcolor"_sym);
    // The callback is handed the table, so inspector_makeinspector has to come before this, and
    // inspector_freeboxes takes the callback away before it frees the table.
    object_method(tab, "setdragcallback"_sym, jinspector_tabdrag, x.inspector);
    object_attach_byptr_register(controller, tab, "nobox"_sym);
    return tab;
}

void inspector_makehint(inspectorpatcher& x, bool locked) {
    _dictionary* const d = dictionary_new();
    dictionary_appendsym(d, "fontname"_sym, systemfontsym());
    dictionary_appendfloat(d, "fontsize"_sym, 12);
    dictionary_appendlong(d, "textjustification"_sym, 1);
    dictionary_appendstring(d, "text"_sym,
                            str_tr(locked ? "Unlock, and select an object to see its settings"
                                          : "Select an object to see its settings"));
    // This rect doesn't last: the layout below gives the hint the whole width and centres it.
    x.hint = toolwindow_newbox(x.patcher, "comment", {0, 0, 100, 24}, d);
    if (x.hint)
        jcolor_linkcolor(x.hint, "toolbar_enabled_off"_sym, "textcolor"_sym);
    inspector_layout(x);
}

symbol* inspector_tabname(const inspectorpatcher& x, long index) {
    const AttributeValue names(x.tab, "tabs"_sym);
    // Null for a negative index or one past the last name, which also ends the loop in
    // inspector_choosetab.
    return index >= 0 && index < names.count ? atom_getsym(names.atoms + index) : nullptr;
}

long inspector_activetab(const inspectorpatcher& x) {
    // Without a tab the answer is 0, the same as for the first tab.
    return x.tab ? object_attr_getlong(x.tab, "activetab"_sym) : 0;
}

// Choosing a tab tells the controller, also when it was chosen already.
void inspector_choosetab(const inspectorpatcher& x, long index) {
    if (x.tab && inspector_tabname(x, index))
        object_attr_setlong(x.tab, "activetab"_sym, index);
}

void inspector_choosetab(const inspectorpatcher& x, symbol* name) {
    // The first tab of that name is chosen; an unknown name leaves the tab as it is. Symbols are
    // unique, so comparing pointers is enough.
    for (long i = 0; symbol* const known = inspector_tabname(x, i); ++i)
        if (known == name)
            return inspector_choosetab(x, i);
}

// --- All of it

void inspector_layout(const inspectorpatcher& x) {
    // The hint is 24 high and centred: in a height of 400 it begins at 400 / 2 - 12 = 188 and ends
    // at 212. In a height of 10 it would begin at -7 and is kept at 0. The table stays at least 1
    // high, however low the view.
    const _rect all = canvas_of(x);
    const double top = inspector_tabheight;
    const std::pair<void*, _rect> places[] = {
        {x.tab, {0, 0, all.width, top}},
        {x.line, {0, top - 1, all.width, 2}},
        {x.inspector, {0, top, all.width, std::max(all.height - top, 1.0)}},
        {x.hint, {0, std::max(all.height / 2 - 12, 0.0), all.width, 24}},
    };
    for (const auto& [box, rect] : places)
        if (box)
            jbox_set_patching_rect(box, &rect);
}

void inspector_freeboxes(inspectorpatcher& x, void* controller) {
    // The fields are emptied before a box is freed, so notices on the way find none that is about
    // to go.
    object* const inspector = (object*)std::exchange(x.inspector, nullptr);
    object* const tab = (object*)std::exchange(x.tab, nullptr);
    object* const others[] = {(object*)std::exchange(x.line, nullptr),
                              (object*)std::exchange(x.hint, nullptr)};
    if (tab)
        object_method(tab, "setdragcallback"_sym, nullptr, nullptr);
    // Detached first, or the controller would be told of their end. The line and the hint aren't
    // attached to it, so they are just freed.
    for (object* const box : {tab, inspector})
        if (box) {
            object_detach_byptr(controller, box);
            object_free(box);
        }
    for (object* const box : others)
        object_free(box);
}

bool inspector_forget(inspectorpatcher& x, const void* part) {
    // For a part that is already being freed: its pointer is dropped and nothing more. The end of
    // the patcher is left to patcher_gone, and an unknown part gives false.
    if (part == x.inspector)
        x.inspector = nullptr;
    else if (part == x.tab)
        x.tab = nullptr;
    else if (part == x.view)
        x.view = nullptr;
    else
        return false;
    return true;
}

// --- How it was left

bool inspector_showsrows(const jinspector* x) {
    // Without rows the answer is false, too. performsearch takes that as the sign to look on the
    // tab of all attributes.
    return std::ranges::any_of(x->parts->rows,
                               [](const auto& row) { return row.second->shown != 0; });
}

void inspector_showsearch(const inspectorpatcher& x) {
    if (!x.view)
        return;
    // A copy, so the text outlasts whatever clearing the field does to the table's own search.
    // Without a table the field is left empty.
    const std::string text = x.inspector ? x.inspector->parts->search : "";
    patcherview_setsearchbartext(x.view, "");
    if (!text.empty())
        patcherview_setsearchbartext(x.view, text.c_str());
}

void inspector_endsearch(const inspectorpatcher& x, void* controller) {
    if (!x.inspector || x.inspector->parts->search.empty())
        return;
    if (x.view)
        patcherview_setsearchbartext(x.view, "");
    // Tells the controller directly, so it works without a view, too. If the controller has heard
    // of the empty text already, performsearch ignores the repetition.
    object_method(controller, "performsearch"_sym, "");
}

void inspector_keepstate(void* object, _dictionary* state) {
    // Takes over the state: the object keeps it, or it is freed here when storing fails, which a
    // result other than zero means. Callers must not free it themselves.
    if (state && object_obex_store(object, "inspectorstate"_sym, state))
        object_free(state);
}

_dictionary* inspector_keptstate(void* object) {
    void* state = nullptr;
    object_obex_lookup(object, "inspectorstate"_sym, &state);
    // The dictionary still belongs to the object, so callers must not free it. Something of
    // another class under this name counts as no state.
    return state && object_classname(state) == "dictionary"_sym ? (_dictionary*)state : nullptr;
}

// --- Commands

static bool can_revert(const attreditor* row) {
    return attreditor_changed(row);
}

static bool can_setdefault(const attreditor* row) {
    return row->hasprototype || objectlist_anyhasstyle(row->list);
}

static bool can_setnameddefault(const attreditor* row) {
    return objectlist_attr_hasnameddefault_deviating(row->list, row->name);
}

// Runs parallel to inspector_valuecommands: an entry belongs to the name at the same place there.
// The assertion below compares the lengths but not the order, so both have to be changed together.
static constexpr struct {
    void (*take)(jinspector* x, attreditor* row);
    bool (*isoffered)(const attreditor* row);
} s_values[] = {
    {jinspector_tool_revert, can_revert},
    {jinspector_tool_default, can_setdefault},
    {jinspector_tool_settonamedvalue, can_setnameddefault},
};
static_assert(std::size(s_values) == std::size(inspector_valuecommands));

static const auto& value_of(const symbol* command) {
    // The place of the name is the place in s_values: the second name gives 1 and thus
    // jinspector_tool_default. The command has to be one of these names.
    return s_values[std::ranges::find_if(
                        inspector_valuecommands,
                        [=](const char* each) { return !strcmp(each, command->name); }) -
                    inspector_valuecommands];
}

bool inspector_offersvalue(const inspectorpatcher& x, const symbol* command) {
    const attreditor* const row = x.inspector ? jinspector_getselected(x.inspector) : nullptr;
    // The tests build on one another: a selected row, one that can be set, and then the command's
    // own condition, which reads the row without looking for null.
    return row && attreditor_canset(row) && value_of(command).isoffered(row);
}

void inspector_takevalue(const inspectorpatcher& x, const symbol* command) {
    // Asked again when the command is carried out, since another row may be selected than when it
    // was offered. It also makes sure that the table and the row exist for the next line.
    if (inspector_offersvalue(x, command))
        value_of(command).take(x.inspector, jinspector_getselected(x.inspector));
}

static _jcolumn* attrname_column(const jinspector* x) {
    return x ? jdataview_getnamedcolumn(x->table, "attrname"_sym) : nullptr;
}

bool inspector_showsattrs(jinspector* x) {
    _jcolumn* const column = attrname_column(x);
    // False without a table or without such a column, too.
    return column && jcolumn_getvisible(column);
}

void inspector_toggleattrs(jinspector* x) {
    if (_jcolumn* const column = attrname_column(x)) {
        // The global takes the new state, so the choice lasts beyond this table.
        g_inspector_showattrs = !jcolumn_getvisible(column);
        jcolumn_setvisible(column, g_inspector_showattrs);
        // A column that comes back gets the width kept in attrname; hiding it leaves the width
        // alone.
        if (g_inspector_showattrs)
            jcolumn_setwidth(column, (long)x->attrname.now);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
