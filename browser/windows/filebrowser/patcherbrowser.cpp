/*
 * Runs the life of a panel that shows search results for a patcher view, from allocation through
 * queries to closing. panel_new ties it to its target, to the owner of its category and to a model
 * that all panels share. Queries go to the model as dictionaries, and results come back as notices
 * to patcherbrowser_notify, which also closes the panel when its view goes or another window comes
 * to the front. Freeing first sets a flag that silences further notices, then undoes the ties.
 * patcherbrowser_initclass must run before a panel can be made.
 */
#include "browser/windows/filebrowser/patcherbrowser.h"

#include "browser/search/filedatabase.h"
#include "browser/windows/filebrowser/categoryowner.h"
#include "browser/windows/filebrowser/owner.h"
#include "browser/windows/filebrowser/panelparts.h"
#include "browser/windows/filebrowser/searchfield.h"
#include "kernel/object/watch.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "view/frame/besidepanel.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/charset.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/menu.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <cstddef>
#include <cstring>
#include <unordered_map>
#include <utility>

static zubclass* s_class;
// Made by the first panel_new and kept when that panel closes; a panel only detaches from it.
static object* s_model;                                    // all panels share it
static std::unordered_map<void*, _patcherbrowser*> s_open; // by the view that they serve

object* patcherbrowser_visiblefortarget(void* view) {
    const auto found = s_open.find(view);
    return found == s_open.end() ? nullptr : &found->second->header;
}

// --- Queries

void patcherbrowser_sendquery(_patcherbrowser* x) {
    // Without a model or a category there is nothing to ask, so the call does nothing.
    if (!s_model || !x->category)
        return;
    if (!x->extra)
        cpost("SENDQUERY NOGOOD\n");
    _dictionary* const query = dictionary_new();
    dictionary_appendsym(query, "text"_sym, x->text);
    dictionary_appendsym(query, "category"_sym, x->category);
    dictionary_appendsym(query, "classnamespace"_sym, x->classnamespace);
    // The query owns what is appended to it and is freed below, so it gets a clone. The panel
    // needs its own dictionary again for the next query.
    if (x->extra)
        dictionary_appenddictionary(query, "extra"_sym, dictionary_clone(x->extra));
    object_method(s_model, "query"_sym, query);
    object_free(query);
}

static void search_for(_patcherbrowser* x, symbol* text) {
    // Null becomes the empty symbol, so x->text can be read without a test, here and in
    // open_in_browser.
    x->text = text ? text : ps_;
    panel_remembertab(x);
    patcherbrowser_sendquery(x);
}

static void show_results(_patcherbrowser* x, _dictionary* found) {
    // Retained before the old one is released: if both are the same dictionary, releasing first
    // could free it.
    object_retain(found);
    if (_dictionary* const before = std::exchange(x->found, found))
        object_release(before);
    // Refreshing the list may end in the panel being freed, so the empty message is updated only
    // if it is still there.
    const ObjectWatch watch(x);
    if (x->results)
        object_method(x->results, "refresh"_sym);
    if (watch)
        panel_showempty(x);
}

// In the file browser's own window, which searches all categories.
static void open_in_browser(_patcherbrowser* x, symbol*, long, atom*) {
    const symbol* const words = x->owner ? object_attr_getsym(x->owner, "omnistring"_sym) : ps_;
    const std::string text = std::string(words->name) + " " + x->text->name;
    // In the encoding a byte may grow to three characters, such as %20, so 10 bytes of text need
    // room for 30 and a closing zero.
    std::string encoded(3 * text.size() + 1, 0);
    charset_urlencode(text.c_str(), encoded.data());
    atom arguments[2];
    // Read through c_str() so that it stops at the first zero; the string itself still has its
    // full length, unused zeros included.
    atom_setsym(arguments, gensym((std::string("#browse/") + encoded.c_str()).c_str()));
    atom_setsym(arguments + 1, "file"_sym);
    object_new_typed("nobox"_sym, "unibrowser"_sym, 2, arguments);
}

// --- Closing

// One that was typed into a box goes with that.
static void patcherbrowser_clickinscreen(_patcherbrowser* x) {
    // While a popup menu is open, a click in the screen leaves the panel alone.
    if (x->target && !x->popupopen)
        object_free(x);
}

static void patcherbrowser_shrink(_patcherbrowser* x) {
    // The flag is set even without a view, and a second call does nothing. The panel is made
    // narrow, not freed, because a drag still depends on it; patcherbrowser_mouseup frees it when
    // the drag ends.
    if (std::exchange(x->shrunk, 1) || !x->view)
        return;
    _rect rect{};
    patcherview_get_rect(x->view, &rect);
    rect.width = 1;
    patcherview_set_rect(x->view, &rect);
}

static void patcherbrowser_mouseup(_patcherbrowser* x) {
    if (x->target && x->shrunk)
        object_free(x);
}

void patcherbrowser_enableclickscreen(_patcherbrowser* x, long on) {
    // Only a panel with a target has a click screen.
    if (!x->target)
        return;
    void* root = nullptr;
    object_method(x->target, "rootpatcherview"_sym, &root);
    if (root && !on)
        object_method(root, "removeclickscreen"_sym, x);
    else if (root && !x->shrunk)
        object_method(root, "addclickscreen"_sym, x);
}

// --- Notices

static const symbol* changed_attribute(symbol* message, void* data) {
    // Null for any other message or when no data came, so the comparisons in patcherbrowser_notify
    // simply fail.
    return message == "attr_modified"_sym && data
               ? (const symbol*)object_method(data, "getname"_sym)
               : nullptr;
}

static bool is_in_front(const _patcherbrowser* x, void* zub) {
    // Reads x->target without a test, so the caller must check it first.
    return patcherview_getrootview(x->target)->holder ==
           object_attr_getobj(zub, "activewindow"_sym);
}

static void forget_box(_patcherbrowser* x, const void* gone) {
    // The other functions test these pointers before they use a box, which works only if a freed
    // box is cleared here.
    for (_jbox** const box :
         {&x->title, &x->results, &x->filtertabs, &x->search, &x->details, &x->divider})
        if (*box == gone)
            *box = nullptr;
}

static void* patcherbrowser_notify(_patcherbrowser* x, symbol*, symbol* message, void* sender,
                                   void* data) {
    // Closing the panel hides its view and lets go of other objects, which may send notices.
    // Without this test they would reach a half freed panel and could free it again.
    if (x->closing)
        return nullptr;
    const symbol* const changed = changed_attribute(message, data);
    if (message == "free"_sym) {
        if (sender == x->target || sender == x->view || sender == x->patcher) {
            // Done here because x->target is cleared below, and leave_target then returns before
            // it gets to the click screen or to s_open.
            if (sender == x->target) // the window of a tab stays
                patcherbrowser_enableclickscreen(x, 0);
            // Cleared before object_free, so that patcherbrowser_free neither detaches from nor
            // disposes of an object that is already going.
            for (void** const gone : {(void**)&x->target, (void**)&x->view, (void**)&x->patcher})
                if (*gone == sender) {
                    if (*gone == x->target)
                        s_open.erase(sender);
                    *gone = nullptr;
                }
            object_free(x);
        } else if (sender == x->listener) {
            x->listener = nullptr;
        } else {
            forget_box(x, sender);
        }
    } else if (sender == x->view && changed == "visible"_sym) {
        // Hiding counts as closing only after open_panel has shown the view once.
        if (!patcherview_get_visible(x->view) && x->parts->shown)
            object_free(x);
    } else if (changed == "activewindow"_sym) {
        if (x->target && !is_in_front(x, sender))
            object_free(x);
    } else if (message == "searchtext"_sym) {
        search_for(x, (symbol*)data);
    } else if (message == "searchescape"_sym) {
        object_free(x);
    } else if (message == "results"_sym && data) {
        show_results(x, (_dictionary*)data);
    } else if (message == "results_refreshed"_sym) {
        x->parts->restoreSelection(x->results);
    } else if (message == "openquery"_sym) {
        // Put off until later, so that the other window is not made in the middle of a notice.
        defer_low(x, (method)open_in_browser, nullptr, 0, nullptr);
    } else if (message == "update"_sym && sender == x->listener && !data) {
        // The database has changed, so the same query is sent again.
        patcherbrowser_sendquery(x);
    }
    return nullptr;
}

static void patcherbrowser_detailsaction(_patcherbrowser* x, long count, atom* atoms) {
    // The first atom names the message and the rest are its arguments: three atoms send the first
    // to the owner with a count of 2.
    if (x->owner && count > 0)
        object_method_typed(x->owner, atom_getsym(atoms), count - 1, atoms + 1, nullptr);
}

// Of the areas in which one chooses between the views.
static void patcherbrowser_clickscreen_mousedown(_patcherbrowser* x, void* area) {
    panel_chooseview(x, area == x->choices[VIEW_LIST].area ? VIEW_LIST : VIEW_GRID);
}

// --- Life

_patcherbrowser* patcherbrowser_new() {
    auto* const x = (_patcherbrowser*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->text = ps_;
    x->extra = dictionary_new();
    x->pendingsubtab = -1;
    // Made before the panel is attached to anything, since notices read x->parts.
    x->parts = new panel_parts;
    x->listener = (object*)zubdb_getlistener();
    if (x->listener)
        object_attach_byptr_register(x, x->listener, "nobox"_sym);
    if (void* const zub = "zub"_sym->thing)
        object_attach_byptr_register(x, zub, "nobox"_sym);
    return x;
}

_patcherbrowser* panel_new(_patcherview* target, symbol* category) {
    _patcherbrowser* const x = patcherbrowser_new();
    if (!x)
        return nullptr;
    // The target's patcher is read just below, so callers must have checked that it is there, as
    // toggle_panel does.
    x->target = target;
    x->category = category;
    x->classnamespace = object_attr_getsym(target->patcher, "classnamespace"_sym);
    if (!x->classnamespace)
        x->classnamespace = ps_;
    void* owner = nullptr;
    // The owner stays null if the category has none for this namespace; open_panel then gives up
    // and frees the panel.
    categoryowner_lookup(category, x->classnamespace, &owner);
    x->owner = (object*)owner;
    if (!s_model)
        s_model = (object*)object_new("nobox"_sym, "browsermodel"_sym);
    // From now on the commands find this panel under its view. leave_target removes the entry, or
    // patcherbrowser_notify does when the view is freed first.
    s_open[target] = x;
    object_attach_byptr_register(x, target, "nobox"_sym);
    if (s_model)
        object_attach_byptr_register(x, s_model, "nobox"_sym);
    return x;
}

void panel_askbase(const _patcherbrowser* x) {
    if (s_model)
        object_method(s_model, "basequery"_sym, x->category, x->classnamespace);
}

static void leave_target(_patcherbrowser* x) {
    // Cleared at once, so a second call, or one that is made while the target is being told, finds
    // nothing to do.
    _patcherview* const target = std::exchange(x->target, nullptr);
    if (!target)
        return;
    // Erased before the target updates its commands, because is_enabled looks here to decide on
    // the check mark.
    s_open.erase(target);
    void* root = nullptr;
    object_method(target, "rootpatcherview"_sym, &root);
    if (root)
        object_method(root, "removeclickscreen"_sym, x);
    object_detach_byptr(x, target);
    object_method(target, "commandupdate"_sym);
    patcherview_unlockunpinnedtoolbar(target, 1);
}

// What closes it may come from one of its boxes, which then goes a little later.
static void patcherbrowser_free(_patcherbrowser* x) {
    // Has to come first, as the steps below can cause notices.
    x->closing = 1;
    if (x->category) {
        ask_owner(x, "close"_sym);
        jmenu_command_setstate(x->category, 0);
    }
    // Cleared only if it points to this panel, as it may belong to another by now.
    if ("__patcherbrowser__"_sym->thing == x)
        "__patcherbrowser__"_sym->thing = nullptr;
    leave_target(x);
    for (void* const heard : {(void*)s_model, (void*)x->listener, (void*)"zub"_sym->thing,
                              (void*)x->view, (void*)x->patcher})
        if (heard)
            object_detach_byptr(x, heard);
    // These two belong to the panel alone and are freed. The results were retained in
    // show_results, so they are released.
    for (_dictionary* const d : {x->extra, x->tabs})
        if (d)
            object_free(d);
    if (x->found)
        object_release(x->found);
    // Also ends a drag that is still being listened for. Hiding the view comes after this, and the
    // closing flag keeps its notice from reading the deleted parts.
    delete std::exchange(x->parts, nullptr);
    if (x->view)
        object_method(x->view, "hidewindow"_sym);
    // The patcher may itself be what set off the closing, and then it must not be disposed of
    // again.
    if (x->patcher && !jpatcher_isfreeing(x->patcher))
        jpatcher_dispose(x->patcher);
}

void patcherbrowser_initclass() {
    // Safe to call more than once: the class is registered the first time only.
    if (s_class)
        return;
    searchfield_initclass();
    browserdragger_initclass();
    zubclass* const c = class_new("patcherbrowser", (method)patcherbrowser_new,
                                  (method)patcherbrowser_free, sizeof(_patcherbrowser), nullptr, 0);
    class_obexoffset_set(c, offsetof(_patcherbrowser, obex));
    const messagerow messages[] = {
        {"notify", (method)patcherbrowser_notify},
        {"clickscreen_mousedown", (method)patcherbrowser_clickscreen_mousedown},
        {"clickinscreen", (method)patcherbrowser_clickinscreen},
        {"detailsaction", (method)patcherbrowser_detailsaction},
        {"initquery", (method)patcherbrowser_initquery},
        {"sendquery", (method)patcherbrowser_sendquery},
        {"updatefiltertabs", (method)patcherbrowser_updatefiltertabs},
        {"shrink", (method)patcherbrowser_shrink},
        {"mouseup", (method)patcherbrowser_mouseup},
        {"enableclickscreen", (method)patcherbrowser_enableclickscreen},
    };
    class_addmessages(c, messages);
    panel_addcontroller(c);
    class_register("box"_sym, c);
    // Set before the commands are added, because patcherbrowser_new allocates from it.
    s_class = c;
    panel_addcommands();
    // Gives the view code a way to find the open panel of a view through a function pointer.
    panel_beside = patcherbrowser_visiblefortarget;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
