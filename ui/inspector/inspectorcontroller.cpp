/*
 * Keeps inspectors in step with patcher views: one shared window, and for sidebars a controller
 * per holding window. Notices from the tracked view, the controller's own view, the tab and the
 * table arrive in inspectorcontroller_notify, which sorts them by sender. Most of those about the
 * selection don't act at once but set the checker; run_check later compares the selection with
 * what is shown and makes new contents if they differ. Drags and edits in the tracked view hold
 * that check back. inspectorcontroller_initclass has to run first, since controllers are allocated
 * from s_class.
 */
#include "ui/inspector/inspectorcontroller.h"

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/views/helpandlessons.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "ui/inspector/recentattributes.h"
#include "ui/windows/ownercommands.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"

#include <map>
#include <utility>
#include <vector>

namespace {

zubclass* s_class;
// Null until a window is first asked for. It outlives its patcher: patcher_gone just empties it,
// and the next inspectorcontroller_setup fills it again.
inspectorcontroller* s_window;
std::map<void*, inspectorcontroller*> s_sidebars; // by window

} // namespace

// Reads the selection afresh and passes over atoms without an object. The list borrows the boxes,
// so it is for use at once, not for keeping.
static inspectedobjects selection_of(_patcherview* view) {
    const AttributeValue boxes(view, "selectedboxes"_sym);
    inspectedobjects all;
    for (long i = 0; i < boxes.count; ++i)
        if (void* const box = atom_getobj(boxes.atoms + i))
            all.push_back(box);
    return all;
}

// --- Following a view

static void track(inspectorcontroller* x, _patcherview* view) {
    if (x->tracked == view)
        return;
    if (x->tracked)
        object_detach_byptr(x, x->tracked);
    x->tracked = view;
    // These belong to the old view. Once detached, its enddrag or endtransaction doesn't arrive
    // here, and a flag left at 1 would hold back the checks for the new view.
    x->dragging = x->editing = x->pending = 0;
    if (view)
        object_attach_byptr_register(x, view, "nobox"_sym);
}

static bool is_visible(const inspectorcontroller* x) {
    return x->window.view && patcherview_get_visible(x->window.view);
}

static void check_selection(inspectorcontroller* x, bool forced) {
    // A hidden sidebar isn't kept up to date; hear_view sets the checker again when it shows.
    if (x->sidebar && !is_visible(x))
        return;
    inspectedobjects wanted = x->tracked ? selection_of(x->tracked) : inspectedobjects();
    object* patcher = nullptr;
    // The patcher stands in for an empty selection: in the window by default, in a sidebar if
    // showpatcher is set. Otherwise the list stays empty, and inspector_show makes a hint of it.
    if (wanted.empty() && x->tracked && x->tracked->patcher && (!x->sidebar || x->showpatcher)) {
        patcher = (object*)x->tracked->patcher;
        wanted.push_back(patcher);
    }
    // A forced check goes on even if the same objects are shown, and so does one without a
    // patcher, which has nothing to keep.
    if (!forced && x->window.patcher && inspector_shows(x, wanted))
        return;
    // What is being changed ends first, while the old objects are there.
    if (inspector_of(x))
        jinspector_endchange(inspector_of(x));
    // Null while boxes are inspected, so a new title of the patcher leads to inspector_settitle
    // just when the patcher itself is shown.
    x->patchermode = patcher;
    if (forced)
        inspector_showanew(x, wanted);
    else
        inspector_show(x, wanted);
}

static void run_check(inspectorcontroller* x) {
    // The flag is cleared before the check runs, so a forced request made during it counts for the
    // next one.
    check_selection(x, std::exchange(x->forced, 0) != 0);
}

// An edit leaves a note in pending, which endtransaction picks up. A drag needs no note, since
// enddrag calls this itself. If a transaction ends in the middle of a drag, pending is 1 and this
// is called, but dragging is still 1 and nothing happens; enddrag then sets the checker.
static void check_later(inspectorcontroller* x) {
    if (x->editing)
        x->pending = 1;
    else if (!x->dragging)
        qelem_set(x->checker);
}

static void inspectorcontroller_checkselection(inspectorcontroller* x, long forced) {
    // Requests add up until the check runs: 1 followed by 0 stays forced. This goes straight to
    // the checker, past the hold of a drag or an edit.
    x->forced |= forced != 0;
    qelem_set(x->checker);
}

// --- Windows

static void hear_view_of(inspectorcontroller* x, void* view) {
    // Being attached, the controller hears when the view is shown or resized, in hear_view, and
    // when it is freed, through inspector_forget.
    x->window.view = (object*)view;
    if (view)
        object_attach_byptr_register(x, view, "nobox"_sym);
}

static void show_window(inspectorcontroller* x) {
    object_method(x->window.patcher, "ownervis"_sym, x);
    // Once the view is known the window has its limits, too, and showing it again takes no more
    // than the message above.
    if (!x->window.patcher || x->window.view)
        return;
    hear_view_of(x, jpatcher_get_firstview(x->window.patcher));
    atom limits[5];
    atom_setsym(limits, "constraincontent"_sym);
    const long sizes[] = {310, 280, 3000, 3000};
    // The name takes the first of the five atoms, so the sizes go to places 1 to 4.
    for (int i = 0; i < 4; ++i)
        atom_setlong(limits + 1 + i, sizes[i]);
    object_method_typed(x->window.patcher, "window"_sym, 5, limits, nullptr);
}

static void show_page(inspectorcontroller* x) {
    if (!x->window.view) {
        atom arguments[2];
        atom_setobj(arguments, x->window.patcher);
        atom_setsym(arguments + 1, ps_); // the sidebar has a place for it
        hear_view_of(x, object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments));
        if (x->window.view)
            object_attr_setobj(x->window.view, "owner"_sym, x);
    }
    // The tracked view may be a tab within another view; the drawer is opened on the root.
    if (x->window.view && x->tracked)
        object_method(patcherview_getrootview(x->tracked), "opendrawerwithpatcherview"_sym,
                      x->window.view);
}

static void edit_name(inspectorcontroller* x, symbol*, long, const atom*) {
    inspector_endsearch(x->window, x); // it would hide the name
    // This runs late, by defer_low, so the table may be gone by now.
    if (!inspector_of(x))
        return;
    inspectorcontroller_showtab(x, VIEW_ALL);
    // Asked again, as the table may have gone while the tab changed.
    if (inspector_of(x))
        jinspector_editattr(inspector_of(x), "varname"_sym);
}

static void inspectorcontroller_vis(inspectorcontroller* x, long edit) {
    if (!x->window.patcher)
        return;
    if (x->sidebar)
        show_page(x);
    else
        show_window(x);
    // Comes after showing, because the view that it measures may have been made just now. Without
    // a view the default rect of the patcher would count.
    inspector_layout(x->window);
    // Put off until the present event is done, so that contents which inspectorcontroller_open
    // makes after this call are there when the name is edited.
    if (edit)
        defer_low(x, (method)edit_name, nullptr, 0, nullptr);
}

static inspectorcontroller* new_controller(object* holder) {
    auto* const x = (inspectorcontroller*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->holder = holder;
    x->sidebar = holder != nullptr;
    x->showpatcher = g_inspector_showpatcher;
    x->checker = qelem_new(x, (method)run_check);
    // Its activewindow attribute tells which window is in front; the function activewindow answers
    // the change.
    if (void* const zub = "zub"_sym->thing)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    if (holder)
        s_sidebars[holder] = x;
    return x;
}

static inspectorcontroller* inspectorcontroller_setup(_patcherview* view,
                                                      const inspectedobjects& shown, bool sidebar) {
    jinspector_initclass();
    void* const holder = view ? object_method(view, "getholder"_sym) : nullptr;
    if (sidebar && !holder)
        return nullptr;
    // A reference to the slot, so assigning x enters the new controller. For a sidebar
    // new_controller writes the same slot; a std::map doesn't move its elements on insertion, so
    // the reference holds.
    inspectorcontroller*& x = sidebar ? s_sidebars[holder] : s_window;
    if (!x)
        x = new_controller(sidebar ? (object*)holder : nullptr);
    if (!x)
        return nullptr;
    track(x, view);
    // An empty list changes nothing if there is a patcher already; inspectorcontroller_open then
    // leaves the matter to check_selection. Boxes that are shown already keep their rows.
    if (!x->window.patcher || (!shown.empty() && !inspector_shows(x, shown))) {
        x->patchermode = nullptr;
        inspector_show(x, shown);
    }
    return x;
}

// In a locked view nothing can be selected.
void inspectorcontroller_inspect(void* view, long count, const atom* boxes) {
    // The view is asked to select the boxes, but what is shown comes from the arguments, so it
    // doesn't depend on the selection taking effect. If no atom holds an object, no window opens.
    object_attr_setvalueof(view, "selectedboxes"_sym, count, (atom*)boxes);
    inspectedobjects shown;
    for (long i = 0; i < count; ++i)
        if (void* const box = atom_getobj(boxes + i))
            shown.push_back(box);
    if (inspectorcontroller* const x =
            shown.empty() ? nullptr : inspectorcontroller_setup((_patcherview*)view, shown, false))
        inspectorcontroller_vis(x, 0);
}

void* inspectorcontroller_open(void* view, long edit, long sidebar) {
    if (!view)
        return nullptr;
    const inspectedobjects shown = selection_of((_patcherview*)view);
    inspectorcontroller* const x =
        inspectorcontroller_setup((_patcherview*)view, shown, sidebar != 0);
    if (!x)
        return nullptr;
    inspectorcontroller_vis(x, edit);
    // Has to follow the showing, since check_selection passes over a hidden sidebar. It runs at
    // once here, not through the checker, and may put the patcher in place of the empty selection.
    if (shown.empty())
        check_selection(x, false);
    return x->window.view;
}

// --- What others tell

static symbol* attribute_of(void* data) {
    // Null equals none of the names that callers compare it with, so a notice without data falls
    // through.
    return data ? (symbol*)object_method(data, "getname"_sym) : nullptr;
}

// What the window shows once a tab of it is gone. Null: the window goes, too.
static _patcherview* next_tab(_patcherview* gone) {
    _patcherview* const root = patcherview_getrootview(gone);
    // If the root is itself the closing view, or is being freed, the window goes with its tabs.
    if (!root || root == gone || root->freeing || !root->patcher)
        return nullptr;
    void* front = nullptr;
    object_method(root, "currenttabpatcherview"_sym, &front);
    return front && front != gone ? (_patcherview*)front : root;
}

static void hear_tracked(inspectorcontroller* x, symbol* message, void* data) {
    if (message == "free"_sym) {
        _patcherview* const next = x->sidebar ? next_tab(x->tracked) : nullptr;
        // Nulled first, so that track doesn't detach from a view that is being freed.
        x->tracked = nullptr;
        x->patchermode = nullptr;
        track(x, next);
        // A sidebar without a next tab ends here, and x must not be touched afterwards. The window
        // stays, and the check finds that nothing is tracked.
        if (x->sidebar && !next)
            object_free(x);
        else
            qelem_set(x->checker);
    } else if (message == "startdrag"_sym) {
        x->dragging = 1;
    } else if (message == "enddrag"_sym) {
        x->dragging = 0;
        check_later(x);
    } else if (message == "begintransaction"_sym) {
        x->editing = 1;
    } else if (message == "endtransaction"_sym) {
        x->editing = 0;
        if (std::exchange(x->pending, 0))
            check_later(x);
    } else if (message == "attr_modified"_sym && attribute_of(data) == "selectedboxes"_sym) {
        check_later(x);
    } else if (message == "attr_modified"_sym && attribute_of(data) == "locked"_sym &&
               x->window.hint) {
        // Forced, because the selection is still the same and an ordinary check would leave the
        // old hint.
        inspectorcontroller_checkselection(x, 1); // the hint says what has to be unlocked
    } else if (message == "attr_modified"_sym && attribute_of(data) == "title"_sym &&
               x->patchermode && inspector_of(x)) {
        inspector_settitle(x);
    }
}

static void hear_tab(inspectorcontroller* x, symbol* message, void* data) {
    if (message != "attr_modified"_sym || attribute_of(data) != "activetab"_sym || !inspector_of(x))
        return;
    jinspector* const shown = inspector_of(x);
    // The table may go while its rows change. The watch tells so, and it is asked before shown is
    // used again. Open sections are noted before the change and put back after it.
    const ObjectWatch there(shown);
    x->viewindex = inspector_activetab(x->window);
    jinspector_updatedisclosurestates(shown);
    jinspector_selectview(shown, x->viewindex);
    if (!there)
        return;
    jinspector_restoredisclosurestates(shown);
    // Without savelasttab the chosen tab isn't remembered for later.
    if (!there || !shown->savelasttab)
        return;
    jinspector_remembertab(shown);
    if (g_inspector_lasttab != x->viewindex) {
        g_inspector_lasttab = x->viewindex;
        preferences_setlong("inspector_tab", g_inspector_lasttab);
    }
}

static void hear_inspector(inspectorcontroller* x, symbol* message) {
    // A redraw chooses the present view again, with the index that hear_tab kept. When another row
    // is selected, the view updates its commands, as inspector_offersvalue depends on that row.
    if (message == "redraw"_sym)
        jinspector_selectview(inspector_of(x), x->viewindex);
    else if ((message == "selectedrow"_sym || message == "unselected"_sym) && x->window.view)
        object_method(x->window.view, "commandupdate"_sym);
}

static void hear_view(inspectorcontroller* x, symbol* message, void* data) {
    const symbol* const name = message == "attr_modified"_sym ? attribute_of(data) : nullptr;
    if (name == "visible"_sym && is_visible(x)) {
        // Makes up for the checks that were passed over while a sidebar was hidden.
        qelem_set(x->checker);
        inspector_layout(x->window);
    } else if (name == "rect"_sym) {
        inspector_layout(x->window);
    }
}

static void patcher_gone(inspectorcontroller* x) {
    if (x->window.view)
        object_detach_byptr(x, x->window.view);
    // The empty record tells inspectorcontroller_free that there is no patcher left to dispose of,
    // and inspectorcontroller_setup that a new one is needed.
    x->window = {};
    x->patchermode = nullptr;
    if (x->sidebar)
        object_free(x);
    else
        track(x, nullptr);
}

// --- Another window is in front

// One that the user edits; not one of the program's own.
static bool is_users(const _patcherview* view) {
    // An unlocked view counts if its patcher has no colorpanel, even with isfile set. A locked one
    // needs isfile unset as well, and either no owner or one of the class rondoowner.
    const _jpatcher* const patcher = view->patcher;
    void* colorpanel = nullptr;
    if (!patcher || (view->locked && peek_record<patcherhelp>(patcher).isfile))
        return false;
    object_obex_lookup((void*)patcher, "colorpanel"_sym, &colorpanel);
    return !colorpanel &&
           (!view->locked || !view->owner || object_classname(view->owner) == "rondoowner"_sym);
}

static void activewindow(inspectorcontroller* x) {
    void* const window = object_attr_getobj("zub"_sym->thing, "activewindow"_sym);
    if (!window || (x->sidebar && window != x->holder))
        return;
    const method ask = zgetfn(window, "getassoc"_sym);
    void* const front = ask ? ask(window) : nullptr;
    jinspector* const shown = inspector_of(x);
    // A change in progress is ended first, and the tracked view stays as it is for this notice.
    if (shown && shown->parts->ischanging) {
        jinspector_endchange(shown);
        return;
    }
    // With its own view in front the inspector goes on following the old one; otherwise a click
    // into it could change what it inspects.
    if (!x->window.patcher || front == x->window.view || front == x->tracked ||
        (shown && shown->modal))
        return;
    if (front && object_classname(front) == "patcherview"_sym) {
        if (!is_users((_patcherview*)front))
            return;
        track(x, (_patcherview*)front);
    } else if (!x->sidebar) {
        // With something other than a patcher view in front, or nothing, the window has no view to
        // follow. A sidebar keeps its view.
        track(x, nullptr);
    }
    qelem_set(x->checker);
}

static void* inspectorcontroller_notify(inspectorcontroller* x, symbol*, symbol* message,
                                        void* sender, void* data) {
    const bool gone = message == "free"_sym;
    // The order counts: the end of the tracked view, of the patcher or of a part is dealt with
    // before the ordinary notices of the parts. hear_tracked and patcher_gone may free x, so
    // nothing uses x after them.
    if (sender == x->tracked) {
        hear_tracked(x, message, data);
    } else if (gone && sender == x->window.patcher) {
        patcher_gone(x);
    } else if (gone && sender != "zub"_sym->thing) {
        inspector_forget(x->window, sender);
    } else if (sender == x->window.tab) {
        hear_tab(x, message, data);
    } else if (sender == x->window.inspector) {
        hear_inspector(x, message);
    } else if (sender == x->window.view) {
        hear_view(x, message, data);
    } else if (sender == "zub"_sym->thing && message == "attr_modified"_sym &&
               attribute_of(data) == "activewindow"_sym) {
        activewindow(x);
    }
    return nullptr;
}

// --- Answers

static void patcherview_hidden(inspectorcontroller* x, void* view) {
    _rect rect{};
    if (!x->sidebar && !patcherview_get_rect(view, &rect))
        inspector_keeprect(rect);
    if (!inspector_of(x))
        return;
    // The field is nulled as the old dictionary is freed, so neither the saving below nor
    // inspectorcontroller_free meets a freed one.
    if (x->columnwidths)
        object_free(std::exchange(x->columnwidths, nullptr));
    jdataview_savecolumnwidths(inspector_of(x)->table, &x->columnwidths);
    jdataview_obscuring(inspector_of(x)->table, view);
}

static void performsearch(inspectorcontroller* x, const char* text) {
    jinspector* const shown = inspector_of(x);
    if (!shown || shown->parts->search == text)
        return;
    const ObjectWatch there(shown);
    jinspector_updatedisclosurestates(shown);
    jinspector_setsearch(shown, text);
    jinspector_selectview(shown, x->viewindex);
    // If "color" matches no row on the open tab, the search moves to the tab with all attributes;
    // an empty text stays where it is. The watch is asked once more below, as the table may go
    // while the tab changes.
    if (there && *text && !inspector_showsrows(shown))
        inspectorcontroller_showtab(x, VIEW_ALL); // what the open tab hasn't got
    if (there)
        jinspector_restoredisclosurestates(shown);
}

static void* getcommontabname(inspectorcontroller*) {
    return gensym_tr("Layout");
}

static void* getcommontabfiltermethod(inspectorcontroller*) {
    return (void*)jinspector_common_filter;
}

static void* matchinspectees(inspectorcontroller* x, long count, void** wanted) {
    return (void*)objectlist_matchlist(inspected(x), count, wanted);
}

static void* getfontview(inspectorcontroller* x) {
    return x->tracked;
}

static void updatelookandfeel(inspectorcontroller* x) {
    if (x->window.tab)
        object_attr_setsym(x->window.tab, "fontname"_sym, systemfontsym());
}

static void* toolbarcommandvisible(inspectorcontroller* x, symbol* name) {
    // Other commands are answered with 1, and this one by inspector_offerspatcher. The number
    // travels as a pointer, the form in which methods return results.
    return (void*)(long)(name != "sidebarpatcherinspector"_sym || inspector_offerspatcher(x));
}

static void* viewnameforindex(inspectorcontroller* x, long index) {
    // An index beyond the names gives "Layout" if there is a tab, and ps_ if there is none.
    symbol* const name = inspector_tabname(x->window, index);
    return name ? name : x->window.tab ? gensym_tr("Layout") : ps_;
}

// --- Life

static void inspectorcontroller_free(inspectorcontroller* x) {
    if (s_window == x)
        s_window = nullptr;
    std::erase_if(s_sidebars, [=](const auto& each) { return each.second == x; });
    // Goes before the parts do, so that no check runs on a controller that is half gone.
    if (x->checker)
        qelem_free(x->checker);
    track(x, nullptr);
    // Emptied before the parts are detached and disposed of, so whatever is called on the way
    // finds no parts in the record.
    const inspectorpatcher window = std::exchange(x->window, {});
    for (void* const part : {(void*)window.inspector, (void*)window.tab, (void*)window.view,
                             (void*)window.patcher, "zub"_sym->thing})
        if (part)
            object_detach_byptr(x, part);
    // The table can live on until its patcher is disposed of and must not reach back to this
    // controller.
    if (window.inspector)
        window.inspector->controller = nullptr;
    if (window.patcher)
        jpatcher_dispose(window.patcher); // one of its boxes may be what called
    if (x->columnwidths)
        object_free(x->columnwidths);
}

void inspectorcontroller_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("inspectorcontroller", nullptr, (method)inspectorcontroller_free,
                                  sizeof(inspectorcontroller), nullptr, 0);
    class_obexoffset_set(c, offsetof(inspectorcontroller, obex));
    const messagerow messages[] = {
        {"notify", (method)inspectorcontroller_notify},
        {"updatecommand", (method)owner_updatecommand},
        {"patcherview_invis", (method)patcherview_hidden},
        {"performsearch", (method)performsearch},
        {"checkselection", (method)inspectorcontroller_checkselection},
        {"getcommontabname", (method)getcommontabname},
        {"getcommontabfiltermethod", (method)getcommontabfiltermethod},
        {"matchinspectees", (method)matchinspectees},
        {"getfontview", (method)getfontview},
        {"updatelookandfeel", (method)updatelookandfeel},
        {"toolbarcommandvisible", (method)toolbarcommandvisible},
        {"viewnameforindex", (method)viewnameforindex},
    };
    class_addmessages(c, messages);
    inspectorcontroller_addcommands(c);
    class_register("nobox"_sym, c);
    s_class = c;
    inspector_definepreferences();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
