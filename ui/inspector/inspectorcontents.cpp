// What an inspector shows of the objects that it gets: their table, on the tab and in the state in
// which they were left.
#include "kernel/attributes/attributes.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/boxpath.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/recentattributes.h"
#include "ui/windows/jclue.h"
#include "view/patcherview.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <utility>

// State is kept for a single object only, as there is none that a mixed selection could be filed
// under. The tab is added to what the inspector gathers, and first_tab reads it back under the
// same key.
static void keep_state(inspectorcontroller* x) {
    if (objectlist_count(inspected(x)) != 1)
        return;
    _dictionary* const state = jinspector_getcachestate(inspector_of(x));
    if (!state)
        return;
    dictionary_appendlong(state, "tabview"_sym, x->viewindex);
    inspector_keepstate(objectlist_getfirst(inspected(x)), state);
}

// Symbols are unique, so comparing pointers is enough. The loop ends at the first index without a
// name. A null name matches nothing and gives -1, which lets first_tab pass on lookups that found
// nothing.
static long tab_named(const inspectorcontroller* x, const symbol* name) {
    for (long i = 0; const symbol* const known = inspector_tabname(x->window, i); ++i)
        if (known == name)
            return i;
    return -1;
}

// The tab that somebody chose last: for the object, for its class, or at all.
static long first_tab(const inspectorcontroller* x, _dictionary* state) {
    long tab = -1;
    // dictionary_getlong returns 0 on success, so the kept tab wins over everything below.
    if (state && !dictionary_getlong(state, "tabview"_sym, &tab))
        return tab;
    objectlist* const list = inspected(x);
    void* const first = objectlist_getfirst(list);
    if (objectlist_count(list) == 1)
        tab = tab_named(x, object_obex_lookup_symbol(first, "inspector_tab"_sym));
    if (tab < 0 && objectlist_sameclass(list))
        tab = tab_named(x, recentattributes_gettab(object_classname(first)));
    if (tab < 0)
        tab = g_inspector_lasttab;
    // If no choice was ever made this gives tab 1 for an inspector with inner and tab 0 for one
    // without.
    return tab >= 0 ? tab : inspector_of(x)->parts->inner != nullptr;
}

// Each inspector_show adds one to searchwaits and queues one call that ends here. After two shows
// in a row the count goes from 2 to 1, which does nothing, and then to 0, which shows the text
// once, for the latest contents.
static void show_searchtext(inspectorcontroller* x) {
    if (!--x->searchwaits)
        inspector_showsearch(x->window);
}

// --- Showing other objects

void inspector_settitle(inspectorcontroller* x) {
    symbol* const name = objectlist_objectname(inspected(x), !x->patchermode, x->sidebar);
    char title[2048];
    if (*name->name)
        snprintf(title, sizeof title, format_tr("%s inspector"), name->name);
    else
        snprintf(title, sizeof title, "%s", str_tr("inspector"));
    object_attr_setsym(x->window.patcher, "title"_sym, gensym(title));
}

static void refresh_toolbars(inspectorcontroller* x) {
    if (x->window.view)
        object_method(x->window.view, "refreshtoolbars"_sym);
    defer_low(x, (method)show_searchtext, nullptr, 0, nullptr); // when the toolbars are new
}

// The button for patchers is of use only while there is no object.
bool inspector_offerspatcher(const inspectorcontroller* x) {
    void* const first = objectlist_getfirst(inspected(x));
    return !first || jpatcher_is_patcher(first);
}

static void show_nothing(inspectorcontroller* x) {
    object_attr_setsym(x->window.patcher, "title"_sym, gensym_tr("inspector"));
    inspector_makehint(x->window, x->tracked && x->tracked->locked);
    jclue_clear();
}

static bool make_patcher(inspectorcontroller* x) {
    // The patcher is made once and then reused for all later objects. A remembered rectangle
    // counts only if it has a width; before that the default applies.
    if (x->window.patcher)
        return true;
    const _rect rect = g_inspector_rect.width > 0 ? g_inspector_rect : _rect{200, 200, 500, 400};
    x->window.patcher =
        inspector_makepatcher(x, rect, str_tr("inspector"),
                              x->sidebar ? "inspector"_sym : "inspectorwindow_standalone"_sym);
    return x->window.patcher != nullptr;
}

// For tabs that the program picks. savelasttab is off meanwhile, so that the pick isn't remembered
// as somebody's choice. There has to be an inspector, and since choosing a tab may free it, the
// flag is set again only if it is still there.
void inspectorcontroller_showtab(inspectorcontroller* x, long tab) {
    jinspector* const shown = inspector_of(x);
    const ObjectWatch there(shown);
    shown->savelasttab = 0;
    inspector_choosetab(x->window, tab);
    if (there)
        shown->savelasttab = 1;
}

// The next objects get them, too.
static void keep_columns(inspectorcontroller* x) {
    _dictionary* widths = nullptr;
    if (inspector_of(x))
        jdataview_savecolumnwidths(inspector_of(x)->table, &widths);
    // After the swap widths holds the former dictionary, so the one call below frees whichever of
    // the two is no longer needed.
    if (widths && dictionary_getentrycount(widths)) // else nobody sees them
        std::swap(x->columnwidths, widths);
    if (widths)
        object_free(widths);
}

// As they were when the inspector was hidden. Since then names may have been switched on or off.
static void restore_columns(const inspectorcontroller* x, jinspector* shown) {
    const ObjectWatch there(shown);
    jdataview_restorecolumnwidths(shown->table, x->columnwidths);
    if (there)
        jcolumn_setvisible(jdataview_getnamedcolumn(shown->table, "attrname"_sym),
                           g_inspector_showattrs);
}

// The tab that was chosen last may have nothing of these objects.
static void leave_emptytab(inspectorcontroller* x, jinspector* shown) {
    const ObjectWatch there(shown);
    const auto is_empty = [&] {
        return there && shown->parts->search.empty() && !inspector_showsrows(shown);
    };
    // VIEW_BASIC is tried first, and VIEW_ALL only if that is empty as well. With a search text
    // nothing is switched, since the search may be what hides the rows.
    for (const long tab : {VIEW_BASIC, VIEW_ALL})
        if (is_empty())
            inspectorcontroller_showtab(x, tab);
}

static void make_contents(inspectorcontroller* x, const inspectedobjects& shown) {
    objectlist* const list = objectlist_new((long)shown.size(), (void**)shown.data());
    jinspector* const made =
        inspector_makeinspector(x->window, x, list, !x->patchermode, g_inspector_showattrs != 0);
    // The list is freed whether or not an inspector was made; from here on the objects are reached
    // through inspected(x).
    object_free(list);
    if (!made)
        return;
    made->objtype = made->showsaveable = made->savelasttab = 1;
    inspector_maketab(x->window, x, gensym_tr("Layout"));
    void* const first = objectlist_getfirst(inspected(x));
    _dictionary* const kept = shown.size() == 1 ? inspector_keptstate(first) : nullptr;
    // The clone belongs to this function and is freed at its end, while the kept state stays with
    // its store.
    _dictionary* const state = kept ? dictionary_clone(kept) : nullptr;
    symbol* search = nullptr;
    // The search goes in before a tab is chosen, because leave_emptytab must know whether one is
    // active.
    if (state && !dictionary_getsym(state, "filtertext"_sym, &search))
        jinspector_setsearch(made, search->name);
    // Each step below can end with the inspector gone, so each asks again. Only the release of
    // state has to happen either way.
    const ObjectWatch there(made);
    if (x->window.tab)
        inspectorcontroller_showtab(x, first_tab(x, state));
    else
        jinspector_selectview(made, VIEW_ALL);
    if (there && x->window.tab)
        leave_emptytab(x, made);
    if (there && x->columnwidths)
        restore_columns(x, made);
    if (there) {
        inspector_settitle(x);
        inspector_layout(x->window);
    }
    if (there && state)
        jinspector_restorecachestate(made, state);
    if (state)
        object_free(state);
}

void inspector_show(inspectorcontroller* x, const inspectedobjects& shown) {
    if (!make_patcher(x))
        return;
    // Both read from the inspector on show, so they must run before inspector_freeboxes removes
    // it.
    keep_state(x);
    keep_columns(x);
    const bool offered = inspector_offerspatcher(x);
    inspector_freeboxes(x->window, x);
    if (shown.empty())
        show_nothing(x);
    else
        make_contents(x, shown);
    // The toolbars are rebuilt only if the button for patchers appears or goes. From one box to
    // another offered stays false and a redraw will do; from a box to nothing it turns true and
    // refresh_toolbars runs, which then queues show_searchtext itself, so searchwaits still comes
    // out even.
    const bool refreshes = offered != inspector_offerspatcher(x);
    if (!refreshes && x->window.view)
        object_method(x->window.view, "invalidatetoolbar"_sym);
    ++x->searchwaits;
    defer_low(x, refreshes ? (method)refresh_toolbars : (method)show_searchtext, nullptr, 0,
              nullptr);
}

bool inspector_shows(const inspectorcontroller* x, const inspectedobjects& wanted) {
    objectlist* const list = inspected(x);
    if (wanted.empty())
        return !list; // one whose objects are gone shows no hint
    if (!list || (size_t)list->count != wanted.size())
        return false;
    // In any order: undo selects the same boxes in another one.
    inspectedobjects now(list->objects, list->objects + list->count), others = wanted;
    // Both are copies, so sorting leaves the list and the caller's objects as they were.
    // Duplicates count: a b a equals a a b, but not a b b.
    std::ranges::sort(now);
    std::ranges::sort(others);
    return now == others;
}

void inspector_showanew(inspectorcontroller* x, const inspectedobjects& shown) {
    jinspector* const former = inspector_of(x);
    if (!former) {
        inspector_show(x, shown);
        return;
    }
    const long position = jinspector_getscrollposition(former);
    // The open sections are written to the dictionary first and then cloned, because
    // inspector_show frees the former inspector along with its parts.
    jinspector_updatedisclosurestates(former);
    _dictionary* disclosure = dictionary_clone(former->parts->disclosure);
    inspector_show(x, shown);
    if (jinspector* const now = inspector_of(x)) {
        // The new inspector takes over the clone, and its own dictionary is what gets freed below.
        // If there is no new one, the clone itself is freed.
        std::swap(now->parts->disclosure, disclosure);
        jinspector_restoredisclosurestates(now);
        // Scrolling comes last, since the position was measured with the same sections open.
        jinspector_setscrollposition(now, position);
    }
    object_free(disclosure);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
