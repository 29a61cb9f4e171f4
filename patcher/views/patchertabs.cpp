/*
 * Lets patchers appear as tabs of a patcher around them, the host. jpatcher_set_showontab gives a
 * patcher its entry, patchertabimpl_findhost picks the host, and patchertabimpl_addtab moves the
 * entry from the old host's list to the new one, sorted by place. A host has a list only while it
 * has tabs, and can't be a tab itself meanwhile: its own entry then stands for the root tab in its
 * own list. Entries listen to their boxes, so that moving a box sorts the tabs again.
 */
#include "patcher/views/patchertabs.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <string>
#include <utility>
#include <vector>

// Set by patchertabimpl_initclass, which has to run before the first entry is made.
static zubclass* s_class;

// The root entry first, then by the places of the boxes: to the left, then to the top.
static long jpatcher_addtab_cmpfun(patchertabimpl* a, patchertabimpl* b) {
    // Answers whether a goes before b; two entries without a box count as equal. A box at x 10, y
    // 50 goes before one at x 20, y 0, because y matters only when x is the same.
    if (!a->tabbox || !b->tabbox)
        return !a->tabbox && b->tabbox;
    const _rect &first = a->tabbox->patching_rect, &second = b->tabbox->patching_rect;
    return first.x < second.x || (first.x == second.x && first.y < second.y);
}

static patchertabs& tabs_of(_jpatcher* x) {
    return record_of<patchertabs>(x);
}

// The patcher's own entry, either a tab elsewhere or the root tab of its own list. Null until one
// is made.
static patchertabimpl* own_entry(_jpatcher* x) {
    return (patchertabimpl*)tabs_of(x).entry;
}

static void tell_views(_jpatcher* host) {
    if (!host->freeing)
        jpatcher_patchernotify(host, "tabschanged"_sym);
}

// --- The list of a host

static void jpatcher_removetab(_jpatcher* host, patchertabimpl* entry) {
    // Cleared first, so that the root entry isn't counted below when it is the one that leaves.
    entry->host = nullptr;
    if (!tabs_of(host).list)
        return;
    const long index = linklist_objptr2index(tabs_of(host).list, entry);
    if (index >= 0)
        linklist_chuckindex(tabs_of(host).list, index);
    patchertabimpl* const root = own_entry(host);
    // Counts the tabs besides the root. With the root entry and one tab, taking the tab out leaves
    // 1, less 1 for the root: none, so the list goes. The root entry leaving by itself never ends
    // the list.
    const long others = linklist_getsize(tabs_of(host).list) - (root && root->host == host);
    if (entry != root && others <= 0 && !host->freeing) { // nothing but the window's own patcher
        // The entries stay alive, as root is used below. The field must be null before
        // patchertabimpl_findhost, which does nothing for a patcher with a list.
        linklist_chuck(tabs_of(host).list);
        tabs_of(host).list = nullptr;
        object_attr_setdisabled(host, "showontab"_sym, 0);
        if (root && root->host == host)
            root->host = nullptr;
        if (root && root->ownmode) { // it can be a tab itself again
            root->showontab = std::exchange(root->ownmode, SHOWONTAB_NOT);
            patchertabimpl_findhost(root);
        } else if (root) {
            // The entry has no host by now, so freeing it doesn't lead back here.
            tabs_of(host).entry = nullptr;
            object_free(root);
        }
    }
    tell_views(host);
}

static void jpatcher_addtab(_jpatcher* host, patchertabimpl* entry) {
    // The list must exist before jpatcher_set_showrootpatcherontab is called, which returns at
    // once without it. That call may add the root entry through this same method, and then finds
    // the list and only inserts. It also overwrites the mode of the host's own entry, so that is
    // saved in ownmode before.
    if (!tabs_of(host).list) {
        tabs_of(host).list = linklist_new();
        if (patchertabimpl* const own = own_entry(host))
            own->ownmode = own->showontab;
        jpatcher_set_showrootpatcherontab(host, tabs_of(host).showroot);
        object_attr_setdisabled(host, "showontab"_sym, 1); // it can't be a tab itself
    }
    linklist_insert_sorted(tabs_of(host).list, entry, (method)jpatcher_addtab_cmpfun);
    tell_views(host);
}

void jpatcher_set_showrootpatcherontab(void* patcher, long on) {
    main_thread_only();
    auto* const host = (_jpatcher*)patcher;
    // Remembered without tabs, too: the first tab applies it.
    tabs_of(host).showroot = on != 0;
    if (!tabs_of(host).list)
        return;
    if (tabs_of(host).entry)
        patchertabimpl_setshowontab(tabs_of(host).entry, on != 0);
    else
        tabs_of(host).entry = (object*)patchertabimpl_new(host, on != 0);
    // The entry may still be a tab of an outer patcher. This takes it out there and, if the root
    // is to be shown, puts it into the list of its own patcher.
    if (tabs_of(host).entry && own_entry(host)->host != host)
        patchertabimpl_addtab(tabs_of(host).entry, host);
}

void jpatcher_set_showontab(void* patcher, long mode) {
    main_thread_only();
    auto* const x = (_jpatcher*)patcher;
    // While it has tabs of its own, the mode is only noted, and comes into force when the last of
    // them leaves.
    if (tabs_of(x).list) {
        if (patchertabimpl* const root = own_entry(x))
            root->ownmode = mode;
        return;
    }
    if (tabs_of(x).entry)
        patchertabimpl_setshowontab(tabs_of(x).entry, mode);
    else
        tabs_of(x).entry = (object*)patchertabimpl_new(x, mode);
    // The new mode may ask for another host than the one the entry is in, so the host is looked
    // for again.
    if (tabs_of(x).entry && (x->box || x->owner))
        patchertabimpl_findhost(tabs_of(x).entry);
}

// What it listed as the outermost patcher moves out to the one that is outermost now.
void jpatcher_imbedtabs(void* patcher) {
    main_thread_only();
    auto* const x = (_jpatcher*)patcher;
    // Gathered first, since moving an entry changes the list that the loop walks.
    std::vector<patchertabimpl*> outwards;
    for (const linklistelem* e = tabs_of(x).list ? tabs_of(x).list->head : nullptr; e; e = e->next)
        if (auto* const entry = (patchertabimpl*)e->thing;
            entry != own_entry(x) && entry->showontab == SHOWONTAB_TOP)
            outwards.push_back(entry);
    for (patchertabimpl* const entry : outwards)
        patchertabimpl_findhost(entry);
    // Read anew, because moving the last tab out may have freed this entry.
    if (tabs_of(x).entry)
        patchertabimpl_findhost(tabs_of(x).entry);
}

void jpatcher_resorttabs(void* patcher) {
    main_thread_only();
    auto* const host = (_jpatcher*)patcher;
    // Runs at each attribute change of a tab's box, so the views hear of it only when two
    // neighbours are out of order. Equal places count as in order.
    bool inorder = true;
    for (const linklistelem* e = tabs_of(host).list ? tabs_of(host).list->head : nullptr;
         e && e->next; e = e->next)
        inorder = inorder && !jpatcher_addtab_cmpfun((patchertabimpl*)e->next->thing,
                                                     (patchertabimpl*)e->thing);
    if (inorder)
        return;
    linklist_sort(tabs_of(host).list, (method)jpatcher_addtab_cmpfun);
    tell_views(host);
}

// A patcher with a title answers to that alone; its name counts only when the title is missing or
// empty.
static bool jpatcher_matchtabname(const patchertabimpl* entry, symbol* name) {
    const symbol* const title = object_attr_getsym(entry->tabpatcher, "title"_sym);
    return title && *title->name ? title == name
                                 : object_attr_getsym(entry->tabpatcher, "name"_sym) == name;
}

void* jpatcher_gettabpatcherbyname(void* host, symbol* name) {
    main_thread_only();
    const _linklist* const tabs = tabs_of((_jpatcher*)host).list;
    for (const linklistelem* e = tabs ? tabs->head : nullptr; e; e = e->next)
        if (jpatcher_matchtabname((patchertabimpl*)e->thing, name))
            return ((patchertabimpl*)e->thing)->tabpatcher;
    return nullptr;
}

// When the root entry is listed it has index 0, and the tabs follow it.
void* jpatcher_gettabpatcherbyindex(void* host, long index) {
    main_thread_only();
    _linklist* const tabs = tabs_of((_jpatcher*)host).list;
    auto* const entry = tabs ? (patchertabimpl*)linklist_getindex(tabs, index) : nullptr;
    return entry ? entry->tabpatcher : nullptr;
}

// --- Entries

void* patchertabimpl_new(void* patcher, long mode) {
    main_thread_only();
    auto* const x = (patchertabimpl*)object_alloc(s_class);
    if (x) {
        x->tabpatcher = (_jpatcher*)patcher;
        x->showontab = mode;
    }
    return x;
}

// A box that was freed earlier has left null here through patchertabimpl_notify, so there is
// nothing to detach from.
static void patchertabimpl_free(patchertabimpl* x) {
    if (x->host)
        jpatcher_removetab(x->host, x);
    if (x->tabbox)
        object_detach_byptr(x, x->tabbox);
}

// A patcher without a box may belong to another object, which is then asked for the box it sits
// in.
static _jbox* patchertabimpl_getbox(const patchertabimpl* x) {
    if (x->tabpatcher->box || !x->tabpatcher->owner)
        return x->tabpatcher->box;
    return (_jbox*)object_method(x->tabpatcher->owner, "parentbox"_sym);
}

void patchertabimpl_addtab(void* tab, void* host) {
    main_thread_only();
    auto* const x = (patchertabimpl*)tab;
    // Also when the host stays the same: this is how a changed mode takes an entry out or sorts it
    // in again.
    if (x->host)
        jpatcher_removetab(x->host, x);
    if (x->showontab == SHOWONTAB_NOT)
        return;
    if (x->tabpatcher == host) { // the root entry has no place among the others
        if (x->tabbox)
            object_detach_byptr(x, std::exchange(x->tabbox, nullptr));
    } else if (!x->tabbox && (x->tabbox = patchertabimpl_getbox(x))) {
        object_attach_byptr_register(x, x->tabbox, "nobox"_sym);
    }
    x->host = (_jpatcher*)host;
    jpatcher_addtab(x->host, x);
}

// With C inside B inside A, C goes to A in the mode SHOWONTAB_TOP and to B otherwise. A patcher
// that has tabs itself is left alone.
void patchertabimpl_findhost(void* tab) {
    main_thread_only();
    auto* const x = (patchertabimpl*)tab;
    if (tabs_of(x->tabpatcher).list)
        return;
    _jpatcher* host = jpatcher_getparentpatcher(x->tabpatcher);
    while (_jpatcher* const around =
               x->showontab == SHOWONTAB_TOP ? jpatcher_getparentpatcher(host) : nullptr)
        host = around;
    if (host && host != x->host)
        patchertabimpl_addtab(x, host);
}

void patchertabimpl_setshowontab(void* tab, long mode) {
    main_thread_only();
    auto* const x = (patchertabimpl*)tab;
    if (x->showontab == mode)
        return;
    _jpatcher* const host = x->host;
    x->showontab = mode;
    // Without a host the mode is only stored, for patchertabimpl_findhost to go by.
    if (host)
        patchertabimpl_addtab(x, host);
}

long patchertabimpl_getshowontab(void* tab) {
    main_thread_only();
    return ((patchertabimpl*)tab)->showontab;
}

void patchertabimpl_updatename(void* tab) {
    main_thread_only();
    if (_jpatcher* const host = ((patchertabimpl*)tab)->host)
        tell_views(host);
}

// Several attributes move a box.
static void patchertabimpl_notify(patchertabimpl* x, symbol*, symbol* message, void* sender,
                                  void*) {
    if (sender != x->tabbox)
        return;
    // Forgotten here, so that nothing detaches from a freed box or compares its place.
    if (message == "free"_sym)
        x->tabbox = nullptr;
    else if (message == "attr_modified"_sym && x->host)
        jpatcher_resorttabs(x->host);
}

static symbol* tab_name(patchertabimpl* x) {
    symbol* const title = jpatcher_get_windowtitle(x->tabpatcher, nullptr);
    symbol* const name = title && *title->name ? title : "unnamed"_sym;
    // An entry that is its own host is the root tab: the title "Mixer" becomes "Mixer (root)".
    return x->tabpatcher == x->host ? gensym((std::string(name->name) + " (root)").c_str()) : name;
}

void patchertabimpl_initclass() {
    main_thread_only();
    // Later calls do nothing, so the class is registered once.
    if (s_class)
        return;
    zubclass* const c =
        class_new("patchertabimpl", (method)patchertabimpl_new, (method)patchertabimpl_free,
                  sizeof(patchertabimpl), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(patchertabimpl, obex));
    class_addmethod(c, (method)patchertabimpl_notify, "notify", ATYPE_CANT, 0);
    class_addrow(c, {.name = "tabname",
                     .type = "symbol",
                     .flags = ATTR_FLAG_NOSET,
                     .get = get_value<tab_name>});
    class_addrow(c, {.name = "tabpatcher",
                     .type = "object",
                     .flags = ATTR_FLAG_NOSET,
                     .offset = offsetof(patchertabimpl, tabpatcher)});
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
