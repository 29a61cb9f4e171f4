#include "ui/inspector/inspectorcontroller.h"

#include "graphics/windowrect.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "patcher/views/helpandlessons.h"
#include "ui/inspector/inspectorcontroller_record.h"
#include "ui/inspector/inspectorpatcher.h"
#include "ui/inspector/inspectorqueries.h"
#include "ui/inspector/recentattributes.h"
#include "ui/inspector/tools.h"
#include "ui/windows/jclue.h"
#include "ui/windows/ownercommands.h"
#include "view/patcherview.h"
#include "view/tellboxes.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <utility>
#include <vector>

int8_t g_inspector_showcolumnheader, g_inspector_showattrs, g_inspector_showpatcher;

namespace {

using objects = std::vector<void*>;

zubclass* s_class;
inspectorcontroller* s_window;
std::map<void*, inspectorcontroller*> s_sidebars; // by window
_rect s_rect;                                     // of the window
long s_lasttab = -1;

} // namespace

static objects selection_of(_patcherview* view) {
    const AttributeValue boxes(view, "selectedboxes"_sym);
    objects all;
    for (long i = 0; i < boxes.count; ++i)
        if (void* const box = atom_getobj(boxes.atoms + i))
            all.push_back(box);
    return all;
}

// --- What is remembered of the last objects

static void keep_state(inspectorcontroller* x) {
    if (objectlist_count(inspected(x)) != 1)
        return;
    _dictionary* const state = jinspector_getcachestate(inspector_of(x));
    if (!state)
        return;
    dictionary_appendlong(state, "tabview"_sym, x->viewindex);
    inspector_keepstate(objectlist_getfirst(inspected(x)), state);
}

static long tab_named(const inspectorcontroller* x, const symbol* name) {
    for (long i = 0; const symbol* const known = inspector_tabname(x->window, i); ++i)
        if (known == name)
            return i;
    return -1;
}

// The tab that somebody chose last: for the object, for its class, or at all.
static long first_tab(const inspectorcontroller* x, _dictionary* state) {
    long tab = -1;
    if (state && !dictionary_getlong(state, "tabview"_sym, &tab))
        return tab;
    objectlist* const list = inspected(x);
    void* const first = objectlist_getfirst(list);
    if (objectlist_count(list) == 1)
        tab = tab_named(x, object_obex_lookup_symbol(first, "inspector_tab"_sym));
    if (tab < 0 && objectlist_sameclass(list))
        tab = tab_named(x, recentattributes_gettab(object_classname(first)));
    if (tab < 0)
        tab = s_lasttab;
    return tab >= 0 ? tab : inspector_of(x)->parts->inner != nullptr;
}

// Once, in a field that is empty.
static void show_searchtext(inspectorcontroller* x) {
    const jinspector* const shown = inspector_of(x);
    if (!--x->searchwaits && x->window.view && shown && !shown->parts->search.empty())
        patcherview_setsearchbartext(x->window.view, std::string(shown->parts->search).c_str());
}

// --- Showing other objects

static void set_title(inspectorcontroller* x) {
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
static bool offers_patcher(const inspectorcontroller* x) {
    void* const first = objectlist_getfirst(inspected(x));
    return !first || jpatcher_is_patcher(first);
}

static void show_nothing(inspectorcontroller* x) {
    object_attr_setsym(x->window.patcher, "title"_sym, gensym_tr("inspector"));
    inspector_makehint(x->window);
    jclue_clear();
}

static bool make_patcher(inspectorcontroller* x) {
    if (x->window.patcher)
        return true;
    const _rect rect = s_rect.width > 0 ? s_rect : _rect{200, 200, 500, 400};
    x->window.patcher =
        inspector_makepatcher(x, rect, str_tr("inspector"),
                              x->sidebar ? "inspector"_sym : "inspectorwindow_standalone"_sym);
    return x->window.patcher != nullptr;
}

void inspectorcontroller_showtab(inspectorcontroller* x, long tab) {
    jinspector* const shown = inspector_of(x);
    const ObjectWatch there(shown);
    shown->savelasttab = 0;
    inspector_choosetab(x->window, tab);
    if (there)
        shown->savelasttab = 1;
}

// The tab that was chosen last may have nothing of these objects.
static void leave_emptytab(inspectorcontroller* x, jinspector* shown) {
    const ObjectWatch there(shown);
    const auto is_empty = [&] {
        return there && shown->parts->search.empty() &&
               std::ranges::none_of(shown->parts->rows,
                                    [](const auto& row) { return row.second->shown != 0; });
    };
    for (const long tab : {VIEW_BASIC, VIEW_ALL})
        if (is_empty())
            inspectorcontroller_showtab(x, tab);
}

static void make_contents(inspectorcontroller* x, const objects& shown) {
    objectlist* const list = objectlist_new((long)shown.size(), (void**)shown.data());
    jinspector* const made =
        inspector_makeinspector(x->window, x, list, !x->patchermode, g_inspector_showattrs != 0);
    object_free(list);
    if (!made)
        return;
    made->objtype = made->showsaveable = made->savelasttab = 1;
    inspector_maketab(x->window, x, gensym_tr("Layout"));
    void* const first = objectlist_getfirst(inspected(x));
    _dictionary* const kept = shown.size() == 1 ? inspector_keptstate(first) : nullptr;
    _dictionary* const state = kept ? dictionary_clone(kept) : nullptr;
    symbol* search = nullptr;
    if (state && !dictionary_getsym(state, "filtertext"_sym, &search))
        jinspector_setsearch(made, search->name);
    const ObjectWatch there(made);
    if (x->window.tab)
        inspectorcontroller_showtab(x, first_tab(x, state));
    else
        jinspector_selectview(made, VIEW_ALL);
    if (there && x->window.tab)
        leave_emptytab(x, made);
    if (there && x->columnwidths)
        jdataview_restorecolumnwidths(made->table, x->columnwidths);
    if (there) {
        set_title(x);
        inspector_layout(x->window);
    }
    if (there && state)
        jinspector_restorecachestate(made, state);
    if (state)
        object_free(state);
}

static void show(inspectorcontroller* x, const objects& shown) {
    if (!make_patcher(x))
        return;
    keep_state(x);
    const bool offered = offers_patcher(x);
    const bool searched = inspector_of(x) && !inspector_of(x)->parts->search.empty();
    inspector_freeboxes(x->window, x);
    if (shown.empty())
        show_nothing(x);
    else
        make_contents(x, shown);
    const bool refreshes = offered != offers_patcher(x) || searched; // and empties the search field
    if (!refreshes && x->window.view)
        patcherview_invalidatetoolbar(x->window.view);
    ++x->searchwaits;
    defer_low(x, refreshes ? (method)refresh_toolbars : (method)show_searchtext, nullptr, 0,
              nullptr);
}

static bool shows(const inspectorcontroller* x, const objects& wanted) {
    objectlist* const list = inspected(x);
    if (wanted.empty())
        return !list; // one whose objects are gone shows no hint
    if (!list || (size_t)list->count != wanted.size())
        return false;
    // In any order: undo selects the same boxes in another one.
    objects now(list->objects, list->objects + list->count), others = wanted;
    std::ranges::sort(now);
    std::ranges::sort(others);
    return now == others;
}

// --- Following a view

static void track(inspectorcontroller* x, _patcherview* view) {
    if (x->tracked == view)
        return;
    if (x->tracked)
        object_detach_byptr(x, x->tracked);
    x->tracked = view;
    x->dragging = x->editing = x->pending = 0;
    if (view)
        object_attach_byptr_register(x, view, "nobox"_sym);
}

static bool is_visible(const inspectorcontroller* x) {
    return x->window.view && patcherview_get_visible(x->window.view);
}

// Sections stay open or closed, and the place stays, also for several objects.
static void make_anew(inspectorcontroller* x, const objects& shown) {
    jinspector* const former = inspector_of(x);
    if (!former) {
        show(x, shown);
        return;
    }
    const long position = jinspector_getscrollposition(former);
    jinspector_updatedisclosurestates(former);
    _dictionary* disclosure = dictionary_clone(former->parts->disclosure);
    show(x, shown);
    if (jinspector* const now = inspector_of(x)) {
        std::swap(now->parts->disclosure, disclosure);
        jinspector_restoredisclosurestates(now);
        jinspector_setscrollposition(now, position);
    }
    object_free(disclosure);
}

static void check_selection(inspectorcontroller* x, bool forced) {
    if (x->sidebar && !is_visible(x))
        return;
    objects wanted = x->tracked ? selection_of(x->tracked) : objects();
    object* patcher = nullptr;
    if (wanted.empty() && x->tracked && x->tracked->patcher && (!x->sidebar || x->showpatcher)) {
        patcher = (object*)x->tracked->patcher;
        wanted.push_back(patcher);
    }
    if (!forced && x->window.patcher && shows(x, wanted))
        return;
    // What is being changed ends first, while the old objects are there.
    if (inspector_of(x))
        jinspector_endchange(inspector_of(x));
    x->patchermode = patcher;
    if (forced)
        make_anew(x, wanted);
    else
        show(x, wanted);
}

static void run_check(inspectorcontroller* x) {
    check_selection(x, std::exchange(x->forced, 0) != 0);
}

static void check_later(inspectorcontroller* x) {
    if (x->editing)
        x->pending = 1;
    else if (!x->dragging)
        qelem_set(x->checker);
}

static void inspectorcontroller_checkselection(inspectorcontroller* x, long forced) {
    x->forced |= forced != 0;
    qelem_set(x->checker);
}

// --- Windows

static void hear_view_of(inspectorcontroller* x, void* view) {
    x->window.view = (object*)view;
    if (view)
        object_attach_byptr_register(x, view, "nobox"_sym);
}

static void show_window(inspectorcontroller* x) {
    object_method(x->window.patcher, "ownervis"_sym, x);
    if (!x->window.patcher || x->window.view)
        return;
    hear_view_of(x, jpatcher_get_firstview(x->window.patcher));
    atom limits[5];
    atom_setsym(limits, "constraincontent"_sym);
    const long sizes[] = {310, 280, 3000, 3000};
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
    if (x->window.view && x->tracked)
        object_method(patcherview_getrootview(x->tracked), "opendrawerwithpatcherview"_sym,
                      x->window.view);
}

static void edit_name(inspectorcontroller* x, symbol*, long, const atom*) {
    if (!inspector_of(x))
        return;
    inspectorcontroller_showtab(x, VIEW_ALL);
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
    inspector_layout(x->window);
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
    if (void* const zub = "zub"_sym->thing)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    if (holder)
        s_sidebars[holder] = x;
    return x;
}

static inspectorcontroller* inspectorcontroller_setup(_patcherview* view, const objects& shown,
                                                      bool sidebar) {
    jinspector_initclass();
    void* const holder = view ? object_method(view, "getholder"_sym) : nullptr;
    if (sidebar && !holder)
        return nullptr;
    inspectorcontroller*& x = sidebar ? s_sidebars[holder] : s_window;
    if (!x)
        x = new_controller(sidebar ? (object*)holder : nullptr);
    if (!x)
        return nullptr;
    track(x, view);
    if (!x->window.patcher || (!shown.empty() && !shows(x, shown))) {
        x->patchermode = nullptr;
        show(x, shown);
    }
    return x;
}

// In a locked view nothing can be selected.
void inspectorcontroller_inspect(void* view, long count, const atom* boxes) {
    object_attr_setvalueof(view, "selectedboxes"_sym, count, (atom*)boxes);
    objects shown;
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
    const objects shown = selection_of((_patcherview*)view);
    inspectorcontroller* const x =
        inspectorcontroller_setup((_patcherview*)view, shown, sidebar != 0);
    if (!x)
        return nullptr;
    inspectorcontroller_vis(x, edit);
    if (shown.empty())
        check_selection(x, false);
    return x->window.view;
}

// --- What others tell

static symbol* attribute_of(void* data) {
    return data ? (symbol*)object_method(data, "getname"_sym) : nullptr;
}

// What the window shows once a tab of it is gone. Null: the window goes, too.
static _patcherview* next_tab(_patcherview* gone) {
    _patcherview* const root = patcherview_getrootview(gone);
    if (!root || root == gone || root->freeing || !root->patcher)
        return nullptr;
    void* front = nullptr;
    object_method(root, "currenttabpatcherview"_sym, &front);
    return front && front != gone ? (_patcherview*)front : root;
}

static void hear_tracked(inspectorcontroller* x, symbol* message, void* data) {
    if (message == "free"_sym) {
        _patcherview* const next = x->sidebar ? next_tab(x->tracked) : nullptr;
        x->tracked = nullptr;
        x->patchermode = nullptr;
        track(x, next);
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
    }
}

static void hear_tab(inspectorcontroller* x, symbol* message, void* data) {
    if (message != "attr_modified"_sym || attribute_of(data) != "activetab"_sym || !inspector_of(x))
        return;
    jinspector* const shown = inspector_of(x);
    const ObjectWatch there(shown);
    x->viewindex = inspector_activetab(x->window);
    jinspector_updatedisclosurestates(shown);
    jinspector_selectview(shown, x->viewindex);
    if (!there)
        return;
    jinspector_restoredisclosurestates(shown);
    if (!there || !shown->savelasttab)
        return;
    jinspector_remembertab(shown);
    if (s_lasttab != x->viewindex) {
        s_lasttab = x->viewindex;
        preferences_setlong("inspector_tab", s_lasttab);
    }
}

static void hear_inspector(inspectorcontroller* x, symbol* message) {
    if (message == "redraw"_sym)
        jinspector_selectview(inspector_of(x), x->viewindex);
    else if ((message == "selectedrow"_sym || message == "unselected"_sym) && x->window.view)
        object_method(x->window.view, "commandupdate"_sym);
}

static void hear_view(inspectorcontroller* x, symbol* message, void* data) {
    const symbol* const name = message == "attr_modified"_sym ? attribute_of(data) : nullptr;
    if (name == "visible"_sym && is_visible(x)) {
        qelem_set(x->checker);
        inspector_layout(x->window);
    } else if (name == "rect"_sym) {
        inspector_layout(x->window);
    }
}

static void set_rect(const _rect& rect) {
    s_rect = rect;
    atom atoms[4];
    const double values[] = {rect.x, rect.y, rect.width, rect.height};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(atoms + i, values[i]);
    preferences_setatoms("inspectorwindow_rect", 4, atoms);
}

static void patcher_gone(inspectorcontroller* x) {
    if (x->window.view)
        object_detach_byptr(x, x->window.view);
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
    if (shown && shown->parts->ischanging) {
        jinspector_endchange(shown);
        return;
    }
    if (!x->window.patcher || front == x->window.view || front == x->tracked ||
        (shown && shown->modal))
        return;
    if (front && object_classname(front) == "patcherview"_sym) {
        if (!is_users((_patcherview*)front))
            return;
        track(x, (_patcherview*)front);
    } else if (!x->sidebar) {
        track(x, nullptr);
    }
    qelem_set(x->checker);
}

static void* inspectorcontroller_notify(inspectorcontroller* x, symbol*, symbol* message,
                                        void* sender, void* data) {
    const bool gone = message == "free"_sym;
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
        set_rect(rect);
    if (!inspector_of(x))
        return;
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
    return (void*)(long)(name != "sidebarpatcherinspector"_sym || offers_patcher(x));
}

static void* viewnameforindex(inspectorcontroller* x, long index) {
    symbol* const name = inspector_tabname(x->window, index);
    return name ? name : x->window.tab ? gensym_tr("Layout") : ps_;
}

// --- Life

static void inspectorcontroller_free(inspectorcontroller* x) {
    if (s_window == x)
        s_window = nullptr;
    std::erase_if(s_sidebars, [=](const auto& each) { return each.second == x; });
    if (x->checker)
        qelem_free(x->checker);
    track(x, nullptr);
    const inspectorpatcher window = std::exchange(x->window, {});
    for (void* const part : {(void*)window.inspector, (void*)window.tab, (void*)window.view,
                             (void*)window.patcher, "zub"_sym->thing})
        if (part)
            object_detach_byptr(x, part);
    if (window.inspector)
        window.inspector->controller = nullptr;
    if (window.patcher)
        jpatcher_dispose(window.patcher); // one of its boxes may be what called
    if (x->columnwidths)
        object_free(x->columnwidths);
}

static long get_rect(void*, void*, long* count, atom** atoms) {
    return give_rect(s_rect, count, atoms);
}

static long set_rect_preference(void*, void*, long count, atom* atoms) {
    return take_rect(count, atoms, &s_rect) ? KERR_NONE : KERR_GENERIC;
}

template <auto* value> static long get_number(void*, void*, long* count, atom** atoms) {
    char allocated;
    return atom_alloc(count, atoms, &allocated) ? (long)KERR_OUT_OF_MEMORY
                                                : atom_setlong(*atoms, *value);
}

template <auto* value> static long set_number(void*, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    *value = (std::remove_pointer_t<decltype(value)>)atom_getlong(atoms);
    return KERR_NONE;
}

static void define_preferences() {
    if (!preferences_class())
        return;
    preferences_define("inspectorwindow_rect", "atom", "Inspector Location", "rect", "Inspector", 0,
                       (method)get_rect, (method)set_rect_preference, PREFERENCE_INVISIBLE);
    const struct {
        const char *name, *label;
        method get, set;
    } numbers[] = {
        {"inspector_tab", "Inspector Tab", (method)get_number<&s_lasttab>,
         (method)set_number<&s_lasttab>},
        {"inspector_showattrs", "Inspector Show Attribute Names",
         (method)get_number<&g_inspector_showattrs>, (method)set_number<&g_inspector_showattrs>},
        {"inspector_showcolumnheader", "Inspector Show Column Header",
         (method)get_number<&g_inspector_showcolumnheader>,
         (method)set_number<&g_inspector_showcolumnheader>},
    };
    for (const auto& each : numbers)
        preferences_define(each.name, "long", each.label, nullptr, "Inspector", 0, each.get,
                           each.set, PREFERENCE_INVISIBLE);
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
    define_preferences();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
