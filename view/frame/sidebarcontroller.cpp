/*
 * Keeps the sidebar pages of one owner view, makes them when they are asked for and hands them to
 * the owner to show. A click goes to the helper of the patcher first, if there is one, and then to
 * the function for its tab, which normally ends in open(). That function records the page as the
 * tab's own and as the active one before the owner hears of it. The controller listens to the
 * owner and its pages, and forgets each when it is freed. After the owner has gone, requests to
 * show a page do nothing.
 */
#include "view/frame/sidebarcontroller.h"

#include "browser/reference/refpages.h"
#include "browser/windows/searchsidebar/sidebarsearch.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping.h"
#include "patcher/fields.h"
#include "patcher/views/helpandlessons.h"
#include "ui/console/zubwindow.h"
#include "ui/inspector/inspectorcontroller.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/stringutil.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <utility>

namespace {

struct drawercontroller {
    object header;
    void* obex;
    _patcherview* owner;         // null once it is gone
    // Indexed by SidebarTab. The same page is usually in activeview as well, so whoever clears one
    // place must think of the other; follow() does.
    object* views[SIDEBAR_TABS]; // made so far
    object* activeview;
    symbol* activeviewname;
};

zubclass* s_class;
int8_t s_helppatcher = 1;
// The width for owners that have none of their own. The preference "drawerwidth" reads and writes
// it.
long s_width = 400;

} // namespace

int8_t g_newpatchershowsdrawer = 1;

symbol* sidebar_tabname(SidebarTab tab) {
    // The order must be that of SidebarTab. The names are translated once, at the first call, and
    // tabs are told apart by comparing these symbols' pointers, so a tab's name should be taken
    // from here and not spelled out elsewhere.
    static symbol* const names[] = {
        gensym_tr("Inspector"), gensym_tr("Reference"), gensym_tr("Zub"),    gensym_tr("Lessons"),
        gensym_tr("Snapshots"), gensym_tr("Mappings"),  gensym_tr("Search"),
    };
    return names[tab];
}

// --- Attributes

// Puts a view into `activeview` or one of `views`, and listens to it. The former one is no longer
// heard once none of these places holds it.
static void follow(drawercontroller* x, object*& place, void* next) {
    if (place == next)
        return;
    // The place changes before the search, or the former view would still be found in it and never
    // be detached. A view held by activeview and views[2] stays attached when activeview is
    // cleared, and is detached when views[2] is cleared too.
    object* const former = std::exchange(place, (object*)next);
    if (former && former != x->activeview &&
        std::find(std::begin(x->views), std::end(x->views), former) == std::end(x->views))
        object_detach_byptr(x, former);
    if (next)
        object_attach_byptr_register(x, next, "nobox"_sym);
}

static long set_activeview(drawercontroller* x, void*, long count, atom* atoms) {
    // Goes through follow() so that a view set from outside is listened to like one set by open().
    // No atoms means no active view.
    follow(x, x->activeview, count > 0 ? atom_getobj(atoms) : nullptr);
    return 0;
}

// Who opened the patcher may know tabs of its own.
static void* helper_of(const drawercontroller* x) {
    return x->owner && x->owner->patcher ? object_method(x->owner->patcher, "getassoc"_sym)
                                         : nullptr;
}

static long get_tabs(drawercontroller* x, void*, long* ac, atom** av) {
    void* const helper = helper_of(x);
    // The helper's list wins only if it has the attribute and reading it succeeds, which is a
    // result of 0. Otherwise the tabs are the built-in ones, in the order of SidebarTab.
    if (helper && object_attr_get(helper, "drawertabs"_sym) &&
        !object_attr_getvalueof(helper, "drawertabs"_sym, ac, av))
        return 0;
    return give_atoms(SIDEBAR_TABS, ac, av, [](atom* a) {
        for (int i = 0; i < SIDEBAR_TABS; ++i)
            atom_setsym(a + i, sidebar_tabname((SidebarTab)i));
    });
}

static long width_of(drawercontroller* x) {
    // A width of 0 in the owner means that it has none of its own.
    return x->owner && x->owner->drawerwidth ? x->owner->drawerwidth : s_width;
}

static long set_width(drawercontroller* x, void*, long count, atom* atoms) {
    if (count < 1)
        return KERR_GENERIC;
    const long width = atom_getlong(atoms);
    // An owner with a width of its own isn't changed: if that is 500, setting 300 returns 0 and
    // width_of() still gives 500. Otherwise the new width becomes the common one for later
    // sidebars too.
    if (x->owner && !x->owner->drawerwidth && preferences_setlong("drawerwidth", width))
        s_width = width; // there are no preferences to keep it
    return 0;
}

static long get_preferredwidth(void*, void*, long* ac, atom** av) {
    return give_atoms(1, ac, av, [](atom* a) { atom_setlong(a, s_width); });
}

static long set_preferredwidth(void*, void*, long count, atom* atoms) {
    // Zero and negative widths are ignored, so the last good one stays.
    if (count > 0 && atom_getlong(atoms) > 0)
        s_width = atom_getlong(atoms);
    return 0;
}

// --- Pages

static void open(drawercontroller* x, SidebarTab tab, object* view) {
    // Callers pass on whatever they got from making a page. If that failed, the name, the pages
    // and the owner stay as they were.
    if (!view)
        return;
    x->activeviewname = sidebar_tabname(tab);
    // The tab's place comes first. When a new page replaces the active one of the same tab, the
    // old page is still held by activeview after this line, and the next one detaches it.
    follow(x, x->views[tab], view);
    follow(x, x->activeview, view);
    object_method(x->owner, "opendrawerwithpatcherview"_sym, view);
}

static _patcherview* current_view(const drawercontroller* x) {
    void* view = nullptr;
    object_method(x->owner, "currenttabpatcherview"_sym, &view);
    return (_patcherview*)view;
}

static object* selected_object(_patcherview* view) {
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(view, "selectedboxes"_sym, &count, &atoms);
    // Only the first selected box counts. The atoms belong to this function, so the box is read
    // out before they are freed.
    object* const box = count > 0 ? (object*)atom_getobj(atoms) : nullptr;
    sysmem_freeptr(atoms);
    return box ? (object*)jbox_get_object(box) : nullptr;
}

void drawercontroller_reference(void* controller) {
    auto* const x = (drawercontroller*)controller;
    if (!x->owner)
        return;
    // Set before there is a page, so the tab is remembered even if none can be made.
    x->activeviewname = sidebar_tabname(REFERENCE_TAB);
    _patcherview* const view = current_view(x);
    object* const subject = selected_object(view);
    char name[2048] = "";
    symbol* page = ""_sym;
    // A selected object decides the page. Without one it is the patcher's file name without its
    // suffix, and a patcher without a file leaves the page name empty.
    if (subject) {
        object_gethelpfilename(subject, name);
        page = gensym(name);
    } else if (const symbol* const file = jpatcher_get_filename(view->patcher)) {
        strncpy_zero(name, file->name, sizeof(name));
        fileformat_stripsuffixnosub(name, nullptr, 0, 1);
        page = gensym(name);
    }
    object*& cached = x->views[REFERENCE_TAB];
    // A name to look up means that the page held may be about something else, so it is dropped and
    // a new one made. With nothing to look up, the old page is simply opened again.
    if (cached && *page->name) {
        // The slot is about to be cleared through the reference, so the page is kept here for
        // closing. If activeview still holds it, the "free" message clears that as well.
        object* const former = cached;
        follow(x, cached, nullptr);
        object_method(former, "close"_sym);
    } else if (cached) {
        open(x, REFERENCE_TAB, cached);
        return;
    }
    symbol* refpage = ""_sym;
    // Only a selected object has this second page name. The buffer can be used again because the
    // first name is already a symbol. A patcher without a class namespace counts as "box".
    if (subject) {
        symbol* const space = object_attr_getsym(view->patcher, "classnamespace"_sym);
        object_getrefpagefilename_ext(subject, space ? space : "box"_sym, name);
        refpage = gensym(name);
    }
    void* const window = object_new("nobox"_sym, "refbarwindow"_sym, page, refpage, 0L, x->owner);
    auto* const made = window ? (object*)object_method(window, "makepatcherview"_sym, 1L) : nullptr;
    // Without a page the owner is told to deactivate the drawer's view, so it doesn't go on as if
    // one had come.
    if (made)
        open(x, REFERENCE_TAB, made);
    else
        object_method(x->owner, "deactivatedrawerview"_sym, x->owner);
}

void drawercontroller_mappings(void* controller) {
    auto* const x = (drawercontroller*)controller;
    if (!x->owner)
        return;
    object* view = x->views[MAPPINGS_TAB];
    if (!view) {
        void* const mappings = parameter_map_showmappings(current_view(x)->patcher);
        view = mappings ? (object*)object_method(mappings, "makepatcherview"_sym, 1L) : nullptr;
        // Ties the mappings object to its view, where it can be looked up under this name. It is
        // done only for a new view; one already held was given it when it was made.
        if (view)
            object_obex_storeflags(view, "##mappingswindow##"_sym, mappings, KFLAG_REF);
    }
    open(x, MAPPINGS_TAB, view);
}

static void show_snapshots(drawercontroller* x) {
    object* view = x->views[SNAPSHOTS_TAB];
    if (!view)
        if (void* const window = object_new("nobox"_sym, "snapshotwindow"_sym, nullptr, x->owner))
            view = (object*)object_attr_getobj(window, "patcherview"_sym);
    open(x, SNAPSHOTS_TAB, view);
}

static void open_lessonlist(drawercontroller* x) {
    // Makes a new list even if a page is held. show_lessons() therefore comes here only when it
    // has neither a lesson's page nor a former one.
    if (void* const made = object_new("nobox"_sym, "lessonbrowser"_sym, x->owner))
        open(x, LESSONS_TAB, (object*)object_method(made, "makepatcherview"_sym, 1L));
}

// Beside a patcher in which one works at a lesson, that lesson's page.
static void show_lessons(drawercontroller* x) {
    object* const former = x->views[LESSONS_TAB];
    void* page = nullptr;
    object_obex_lookup(x->owner->patcher, "##lessonview##"_sym, &page);
    // The lesson's page in the patcher's obex goes before the page held so far, and with neither
    // of them the list is made.
    if (page || former)
        open(x, LESSONS_TAB, page ? (object*)page : former);
    else
        open_lessonlist(x);
    // Closed last, when open() has put the lesson's page in both places and shown it. Closing it
    // earlier would take away the page that is still in front. If the lesson's page was already
    // the one held, nothing is closed.
    if (page && former && former != page) // the list
        object_method(former, "close"_sym);
}

void drawercontroller_lessonlist(void* controller) {
    auto* const x = (drawercontroller*)controller;
    if (x->owner)
        open_lessonlist(x);
}

void drawercontroller_inspector(void* controller, long editname) {
    auto* const x = (drawercontroller*)controller;
    // The inspector is asked for anew each time and not taken from views, since what it should
    // show depends on the view now in front.
    if (x->owner)
        open(x, INSPECTOR_TAB, (object*)inspectorcontroller_open(current_view(x), editname, 1));
}

void drawercontroller_search(void* controller) {
    auto* const x = (drawercontroller*)controller;
    if (!x->owner)
        return;
    object* const view = x->views[SEARCH_TAB];
    open(x, SEARCH_TAB, view ? view : (object*)sidebarsearch_create_and_make_view());
}

void drawercontroller_clicked(void* controller, symbol* tab) {
    auto* const x = (drawercontroller*)controller;
    if (!x->owner)
        return;
    if (void* const helper = helper_of(x)) {
        void* handled = nullptr;
        // Set before the helper is called, because a click that it handles never reaches open().
        // If handled stays null, the built-in tabs below get their turn.
        x->activeviewname = tab;
        object_method(helper, "drawertabclicked"_sym, x->owner, tab, &handled);
        if (handled)
            return;
    }
    if (tab == sidebar_tabname(INSPECTOR_TAB))
        drawercontroller_inspector(x, 0);
    else if (tab == sidebar_tabname(REFERENCE_TAB))
        drawercontroller_reference(x);
    else if (tab == sidebar_tabname(SNAPSHOTS_TAB))
        show_snapshots(x);
    else if (tab == sidebar_tabname(LESSONS_TAB))
        show_lessons(x);
    else if (tab == sidebar_tabname(CONSOLE_TAB))
        open(x, CONSOLE_TAB,
             x->views[CONSOLE_TAB] ? x->views[CONSOLE_TAB] : (object*)zubwindowcontroller_drawer());
}

// The inspector shows what can be inspected; else the console says more.
symbol* drawercontroller_defaulttab(void* controller) {
    auto* const x = (drawercontroller*)controller;
    // The owner's "dialog" command is the test: if it is enabled there is something to inspect.
    // Without an owner it is the console.
    return sidebar_tabname(x->owner && object_commandenabled(x->owner, "dialog"_sym) ? INSPECTOR_TAB
                                                                                     : CONSOLE_TAB);
}

void drawercontroller_openatstart(void* controller) {
    auto* const x = (drawercontroller*)controller;
    _jpatcher* const patcher = x->owner ? x->owner->patcher : nullptr;
    if (!patcher)
        return;
    const symbol* const file = jpatcher_get_filepath(x->owner->patcher);
    // New means all of this at once: it can be edited, isn't inside a box, belongs to no tool, has
    // no folder and has no file name. A patcher opened from a file fails the last test.
    const bool isnew = !jpatcher_get_noedit(patcher) && !jpatcher_get_box(patcher) &&
                       !x->owner->owner && // no tool's
                       !jpatcher_folder(patcher) && (!file || !*file->name);
    const patcherhelp& help = peek_record<patcherhelp>(patcher);
    // Help files and other patchers follow different preferences. A help file stays without a
    // sidebar if its preference is off or its record says that the sidebar was closed; any other
    // patcher must be new and have its preference on.
    if (help.isfile ? !s_helppatcher || help.sidebarclosed : !isnew || !g_newpatchershowsdrawer)
        return;
    symbol* const tab =
        help.isfile ? sidebar_tabname(REFERENCE_TAB) : drawercontroller_defaulttab(x);
    // The default tab is not forced: if it can't be shown, the sidebar stays closed and no other
    // tab is tried.
    if (drawercontroller_canshow(x, tab))
        drawercontroller_clicked(x, tab);
}

long drawercontroller_canshow(void* controller, symbol* tab) {
    // The class behind each tab, in the order of SidebarTab, as in sidebar_tabname().
    static constexpr const char* classes[SIDEBAR_TABS] = {
        "inspectorcontroller", "refbarwindow",         "zubwindowcontroller", "lessonbrowser",
        "snapshotwindow",      "parameter_map_window", "sidebarsearch",
    };
    auto* const x = (drawercontroller*)controller;
    void* const helper = helper_of(x);
    if (helper && zgetfn(helper, "drawertabclicked"_sym)) {
        long count = 0;
        atom* tabs = nullptr;
        // Asks its own attribute, so get_tabs() chooses between the helper's list and the built-in
        // one. A tab found there can be shown without the tests below, as the helper is asked
        // first when it is clicked.
        object_attr_getvalueof(x, "tabs"_sym, &count, &tabs);
        const bool known = std::any_of(tabs, tabs + count,
                                       [=](const atom& each) { return atom_getsym(&each) == tab; });
        sysmem_freeptr(tabs);
        if (known)
            return 1;
    }
    if (const _patcherview* const shown = x->owner ? current_view(x) : nullptr;
        shown && shown->owner && jpatcher_get_noedit(shown->patcher))
        return 0; // one of the program's own windows: its boxes interest nobody
    if (tab == sidebar_tabname(REFERENCE_TAB) &&
        !object_refpage_isavailable(x->owner ? jpatcher_classnamespace(current_view(x)->patcher)
                                             : nullptr))
        return 0; // nobody wants an empty page
    // A built-in tab can be shown only if its class is loaded. A name that is neither the helper's
    // nor built in gives 0.
    for (int i = 0; i < SIDEBAR_TABS; ++i)
        if (tab == sidebar_tabname((SidebarTab)i))
            return classes[i] && class_getifloaded("nobox"_sym, gensym(classes[i]));
    return 0;
}

// --- Life

static void drawercontroller_notify(drawercontroller* x, symbol*, symbol* message, void* sender,
                                    void*) {
    if (message != "free"_sym)
        return;
    // One sender can be in several places, so every test is made. The pointers are just cleared,
    // without detaching, as the sender is already going.
    if (sender == x->owner)
        x->owner = nullptr;
    if (sender == x->activeview)
        x->activeview = nullptr;
    std::replace(std::begin(x->views), std::end(x->views), (object*)sender, (object*)nullptr);
}

void* drawercontroller_new(void* view) {
    drawercontroller_initclass();
    auto* const x = (drawercontroller*)object_alloc(s_class);
    if (!x)
        return nullptr;
    // The views and activeview aren't set here, so they rely on object_alloc() giving cleared
    // memory; follow() would take anything else for a former page.
    x->owner = (_patcherview*)view;
    x->activeviewname = ps_;
    object_attach_byptr_register(x, view, "nobox"_sym);
    return x;
}

// The inspector closes its own view.
static void drawercontroller_free(drawercontroller* x) {
    if (x->owner)
        object_detach_byptr(x, x->owner);
    x->owner = nullptr;
    // activeview is cleared before the views, so that clearing a page's own slot below finds it
    // held nowhere and detaches it.
    follow(x, x->activeview, nullptr);
    for (int i = 0; i < SIDEBAR_TABS; ++i) {
        object* const view = x->views[i];
        follow(x, x->views[i], nullptr);
        // Closed after it was detached, so that its "free" message doesn't come back to a
        // controller that is being freed.
        if (view && i != INSPECTOR_TAB)
            object_method(view, "close"_sym);
    }
}

void drawercontroller_initclass() {
    // drawercontroller_new() calls this each time, so only the first call may register the class
    // and its preferences.
    if (s_class)
        return;
    zubclass* const c =
        class_new("drawercontroller", (method)drawercontroller_new, (method)drawercontroller_free,
                  sizeof(drawercontroller), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(drawercontroller, obex));
    class_addmethod(c, (method)drawercontroller_notify, "notify", ATYPE_CANT, 0);
    const attributerow rows[] = {
        {.name = "activeview",
         .type = "object",
         .offset = offsetof(drawercontroller, activeview),
         .set = set_activeview},
        {.name = "activeviewname",
         .type = "symbol",
         .offset = offsetof(drawercontroller, activeviewname)},
        {.name = "tabs", .type = "symbol", .flags = ATTR_FLAG_NOSET, .get = get_tabs},
        {.name = "drawerwidth", .type = "long", .get = get_value<width_of>, .set = set_width},
    };
    class_addrows(c, rows);
    class_register("nobox"_sym, c);
    s_class = c;
    preferences_defineoption("newpatchershowsdrawer", "New Patcher Shows Sidebar", "Interface",
                             &g_newpatchershowsdrawer, nullptr, 0);
    preferences_defineoption("helppatchershowsdrawer", "Help Patcher Shows Sidebar", "Interface",
                             &s_helppatcher, nullptr, 0);
    // This one has functions where the two options above have an address, because
    // set_preferredwidth() has to turn away widths that aren't positive.
    preferences_define("drawerwidth", "long", "Patcher Drawer Width", nullptr, "Drawer", 0,
                       (method)get_preferredwidth, (method)set_preferredwidth,
                       PREFERENCE_INVISIBLE);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
