// The box "rudi", also called "jweb", with WebKit: shows a web page, which reaches the patcher by
// links.
//
// Each view has a page of its own. Any message of a page may free the box, so nothing is touched
// after one.
#include "web/webkit/rudi.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "web/addresses.h"
#include "web/pagebox.h"
#include "web/pagecomponents.h"
#include "web/pagelinks.h"
#include "web/webkit/MyWebComponent.h"
#include "web/webkit/rudi_history.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jdrag.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <cstddef>

namespace {

// The members with constructors and destructors. rudi_new makes them with new, and the handlers
// use them without asking for null.
struct shownpages {
    PageComponents<MyWebComponent> components;
    rudi_history history;
    std::string findtext;
    // Set by the first refused link and not cleared again, so a box posts that error once, however
    // many links the page tries.
    bool refusalWasTold = false;
};

} // namespace

struct _rudi {
    // Has to stay the first member: the row of the "url" attribute takes its offset within pagebox
    // and uses it within the box, which fits only while both begin at the same place.
    pagebox page;
    shownpages* shown;
    symbol* previousurl; // the one before, while a new one is read; else null
    // This and `previousplace` mean something only while `previousurl` isn't null; read_address()
    // sets the three together.
    symbol* previoustitle;
    size_t previousplace; // in the history
    symbol* pendingurl;   // read before there was a view
    _pt margins;          // to the right and below, while the size follows the view
    int8_t enablefind;
    int8_t scrollbars;
    int8_t res_report;
    int8_t autosize;
};

namespace {

zubclass* s_class;

// The page of the view that has the keys, else of the first.
ZubWeb* edited_page(_rudi* x) {
    const MyWebComponent* edited = x->shown->components.first();
    // With `true`, focus in a child of the component counts too. Should several have it, the last
    // one wins.
    x->shown->components.forEach([&](const MyWebComponent& each) {
        if (each.hasKeyboardFocus(true))
            edited = &each;
    });
    // Null without a view, and also when the component has not made its page yet; callers have to
    // ask.
    return edited ? edited->getWeb() : nullptr;
}

// --- Addresses

void navigate(_rudi* x, MyWebComponent& component) {
    component.navigate(complete_fileurl(x, x->page.url->name));
}

// `place` is that of the page before.
void read_address(_rudi* x, symbol* url, size_t place, bool record) {
    if (url && url != ps_) {
        // Tells push_to_stack() what to do with the address once the page reports it: a read goes
        // on the stack, a step back or forward is there already.
        x->shown->history.record = record;
        // Only the first read keeps the way back. If page a is shown and b and then c are read
        // before a page has answered, an error returns to a, not to b, which was never shown.
        if (!x->previousurl) {
            x->previousurl = x->page.url;
            x->previoustitle = x->page.title;
            x->previousplace = place;
        }
    }
    change_address(&x->page,
                   url && url != ps_ ? cweb_fileurl_removepath_insearchpath(x, url) : ps_);
    x->page.title = ps_;
    // Without a view the address waits here until read_pending() sends it through rudi_read()
    // again. With one it is cleared, which also ends the waiting.
    x->pendingurl = x->shown->components.empty() ? url : nullptr;
    if (url)
        x->shown->components.forEach([x](MyWebComponent& c) { navigate(x, c); });
    watch_pagefile(&x->page, x->page.url->name);
    jbox_redraw(&x->page.box);
}

void rudi_doread(_rudi* x, symbol* url) {
    // The history still stands at the page that is shown, so its position is the place an error
    // has to return to.
    read_address(x, url, x->shown->history.position, true);
}

void rudi_read(_rudi* x, symbol* url) {
    defer(x, (method)rudi_doread, url, 0, nullptr);
}

// --- Where the page is seen

// Pages hide while the patcher is edited. Shown for the first time, they load.
void adjust_visibility(_rudi* x, void* view) {
    auto* const component = component_in<MyWebComponent>(x, view);
    if (!component)
        return;
    const bool visible =
        patcherview_get_locked(outermost_view(view)) && !object_attr_getchar(x, "hidden"_sym);
    component->setVisible(visible);
    // A component that has an address keeps its page when it is hidden and shown again. While an
    // address is pending, read_pending() will navigate; doing it here too would load twice.
    if (visible && !component->hasAddress() && !x->pendingurl && x->page.url != ps_)
        navigate(x, *component);
}

void rudi_autosize(_rudi* x, void* view) {
    _rect visible{}, rect;
    // A result other than zero means that there is no rectangle for this view, and `rect` has not
    // been set.
    if (!x->autosize || jbox_get_rect_for_view(x, view, &rect))
        return;
    object_method(view, "getvisiblecanvasrect"_sym, &visible);
    if (visible.width <= 0 || visible.height <= 0)
        return; // it isn't on the screen yet
    // Puts the right edge at the margin from the visible one. With visible.x 50, visible.width
    // 800, rect.x 100 and a margin of 20 the width is 800 - 50 - 20 = 730: the box ends at 830,
    // the visible part at 850. The height goes the same way, and neither gets below 80 by 60.
    const double width = visible.width - (rect.x - visible.x) - x->margins.x;
    const double height = visible.height - (rect.y - visible.y) - x->margins.y;
    const _rect fitting = {rect.x, rect.y, std::max(80.0, width), std::max(60.0, height)};
    if (fitting.width != rect.width || fitting.height != rect.height)
        jbox_set_rect_for_view(x, view, &fitting);
}

void read_pending(_rudi* x) {
    // Asked again when the time has come: each view that appears may schedule this, and another
    // read may have cleared the address since.
    if (x->pendingurl)
        rudi_read(x, x->pendingurl);
}

void rudi_patcherview_vis(_rudi* x, void* view) {
    adjust_visibility(x, view);
    if (x->pendingurl)
        schedule_defer(x, (method)read_pending, 500, nullptr, 0, nullptr);
    if (x->enablefind)
        take_findbar(&x->page, view);
}

void rudi_newpatcherview(_rudi* x, void* view) {
    // The view takes over the component and gives back a plain pointer, or null when it didn't
    // take it.
    MyWebComponent* const component = give_to_view(view, x, std::make_unique<MyWebComponent>(x));
    if (!component)
        return;
    // Before rudi_patcherview_vis(), which may schedule the pending read: read_address() looks
    // into this list to see whether there is a view to navigate.
    x->shown->components.add(component);
    follow_view(x, view);
    rudi_autosize(x, view);
    rudi_patcherview_vis(x, view);
}

void rudi_freepatcherview(_rudi* x, void* view) {
    auto* const component = component_in<MyWebComponent>(x, view);
    if (!component)
        return;
    x->shown->components.remove(component);
    // The find bar is tied to one view at a time; when another view goes, it stays.
    if (x->page.findview == view)
        leave_findbar(&x->page);
    leave_view(x, view);
}

void* rudi_notify(_rudi* x, symbol* name, symbol* message, void* sender, void* data) {
    if (message == "attr_modified"_sym && data) {
        const auto* const changed = (symbol*)object_method(data, "getname"_sym);
        // The box hears of its own attributes because rudi_new attaches it to itself.
        if (changed == "hidden"_sym && sender == x) {
            for_each_view(x, [=](void* view) { adjust_visibility(x, view); });
        } else if (changed == "locked"_sym && sender != x) {
            // Locking shows the pages and unlocking hides them. The size is fitted here as well,
            // since changes of the visible part are passed over while the patcher is unlocked.
            for_each_view(x, [=](void* view) {
                adjust_visibility(x, view);
                rudi_autosize(x, view);
            });
            jbox_redraw(&x->page.box);
        } else if (changed == "visiblecanvasrect"_sym && patcherview_get_locked(sender)) {
            for_each_view(x, [=](void* view) { rudi_autosize(x, view); });
        }
    }
    // Reached for each message, also for those handled above.
    return jbox_notify(&x->page.box, name, message, sender, data);
}

void rudi_paint(_rudi* x, void* view) {
    const auto* const component = component_in<MyWebComponent>(x, view);
    // A visible page covers the box, so the placeholder is drawn only while the page is hidden or
    // the view has no component.
    if (!component || !component->isVisible())
        paint_placeholder(&x->page, view);
}

long rudi_attr_autosize(_rudi* x, void*, long count, atom* atoms) {
    x->autosize = count > 0 && atom_getlong(atoms);
    // The reverse of rudi_autosize(): switching on keeps the size and takes the margins from it.
    // With a visible part from 50 to 850 and a box from 100 to 830 the margin is 20. With several
    // views the last one decides; with none, the margins stay as they were read from the file.
    if (x->autosize)
        for_each_view(x, [=](void* view) {
            _rect visible{}, rect;
            object_method(view, "getvisiblecanvasrect"_sym, &visible);
            if (!jbox_get_rect_for_view(x, view, &rect))
                x->margins = {visible.x + visible.width - rect.x - rect.width,
                              visible.y + visible.height - rect.y - rect.height};
        });
    return KERR_NONE;
}

// --- Commands

template <symbol* (*step)(rudi_history*)> void do_step(_rudi* x) {
    // Taken before step() moves the position. Going back from 0 to 1 passes 0 along, and
    // rudi_errorcallback() puts it back if the page can't be loaded. At either end of the stack
    // step() gives null and nothing happens.
    const size_t place = x->shown->history.position;
    if (symbol* const url = step(&x->shown->history))
        read_address(x, url, place, false);
}

// One instance for each direction: the table of messages takes a plain function, which has no room
// for a further argument.
template <symbol* (*step)(rudi_history*)> void rudi_step(_rudi* x) {
    defer(x, (method)do_step<step>, nullptr, 0, nullptr);
}

void rudi_doreload(_rudi* x) {
    // A page whose viewer has ended drops what it is told, so it is given the address anew instead
    // of a reload.
    x->shown->components.forEach([x](MyWebComponent& c) {
        if (c.getWeb() && !c.getWeb()->isAlive()) // nothing is left to load again
            navigate(x, c);
        else
            c.refresh();
    });
}

void rudi_reload(_rudi* x) {
    defer(x, (method)rudi_doreload, nullptr, 0, nullptr);
}

template <bool (*ask)(const rudi_history*)> void can_step(_rudi* x, char* answer) {
    *answer = ask(&x->shown->history);
}

// Answers from what the viewer told last about the selection, without asking the page; no page
// means no.
template <bool (ZubWeb::*ask)() const> void question(_rudi* x, char* answer) {
    const ZubWeb* const page = edited_page(x);
    *answer = page && (page->*ask)();
}

template <void (ZubWeb::*act)()> void command(_rudi* x) {
    if (ZubWeb* const page = edited_page(x))
        (page->*act)();
}

void rudi_dogethistory(_rudi* x) {
    rudi_history_get(&x->shown->history, x->page.outlet);
}

void rudi_gethistory(_rudi* x) {
    defer(x, (method)rudi_dogethistory, nullptr, 0, nullptr);
}

void rudi_dowritehistory(_rudi* x, symbol*, long count, atom* atoms) {
    // Without a symbol the name is null, for which choose_file() opens a dialog. The count is
    // looked at first, since `atoms` need not hold anything when it is 0.
    rudi_history_write(&x->shown->history, x,
                       count > 0 && atoms->type == ATYPE_SYM ? atom_getsym(atoms) : nullptr);
}

void rudi_writehistory(_rudi* x, symbol* selector, long count, atom* atoms) {
    defer(x, (method)rudi_dowritehistory, selector, count, atoms);
}

// --- The find bar

void rudi_showfind(_rudi* x, long* shows) {
    *shows = x->enablefind;
    // The old text goes when the bar asks whether to show. Until rudi_findtextchanged() has read a
    // new one, the buttons for next and previous do nothing.
    x->shown->findtext.clear();
}

void rudi_findtextchanged(_rudi* x) {
    read_findbar(&x->page, &x->shown->findtext);
}

template <void (MyWebComponent::*search)(const std::string&)> void rudi_find(_rudi* x) {
    const std::string& text = x->shown->findtext;
    if (!text.empty())
        x->shown->components.forEach([&](MyWebComponent& c) { (c.*search)(text); });
}

void rudi_finddoneclicked(_rudi* x) {
    // The marks go from the pages of all views, whereas the bar is closed only in the view that
    // has it.
    x->shown->components.forEach([](MyWebComponent& c) { c.endSearch(); });
    if (x->page.findview)
        object_method(x->page.findview, "finddoneclicked"_sym);
}

// --- Drops

long rudi_acceptsdrag(_rudi* x, _jdrag* drag, void*) {
    for (const char* role : {"patcher", "helpfile", "object", "prototype", "clipping"})
        if (jdrag_matchdragrole(drag, gensym(role), 0))
            return 0;
    std::string label = str_tr("Load %s in web browser");
    // Replaced by hand and not by a format function, so percent signs in the item's name stay as
    // they are. A translation without "%s" is shown unchanged.
    if (const size_t name = label.find("%s"); name != std::string::npos)
        label.replace(name, 2, jdrag_getitemstring(drag, 0, 0, 0));
    jdrag_add_iterated(drag, x, "drag_drag"_sym, label.c_str(), nullptr);
    return 1;
}

void rudi_drag_drag(_rudi* x, _jdrag* drag, long item) {
    std::string name = jdrag_getitemstring(drag, item, 0, 0);
    // Items with these two roles get an extension here: a tutorial "intro" is read as
    // "intro.zubtut.xml". Other names are used as they come.
    if (jdrag_matchdragrole(drag, "tutorial"_sym, 0))
        name += ".zubtut.xml";
    else if (jdrag_matchdragrole(drag, "vignette"_sym, 0))
        name += ".zubvig.xml";
    pagebox_readfile(x, gensym(name.c_str()));
}

long rudi_dropfiles(_rudi* x, void*, _pt, long count, atom* atoms) {
    // Several files are refused as a whole; the first isn't picked out. Zero tells the caller that
    // nothing was taken.
    if (count != 1 || atoms->type != ATYPE_SYM)
        return 0;
    pagebox_readfile(x, atom_getsym(atoms));
    return 1;
}

// --- Life

void rudi_free(_rudi* x) {
    // Undoes the attachment made in rudi_new before the rest is taken apart, as rudi_notify()
    // relies on `shown` and on the views.
    object_detach_byptr(x, x);
    leave_findbar(&x->page);
    leave_pagefile(&x->page);
    jbox_free(&x->page.box); // the views let their components go
    // Only after jbox_free(): while the views go, rudi_freepatcherview() still takes their
    // components out of `shown->components`.
    delete x->shown;
}

void* rudi_new(symbol*, long count, atom* atoms) {
    _dictionary* const d = object_dictionaryarg(count, atoms);
    auto* const x = d ? (_rudi*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    // Before the attributes are read and before a view can come, as the handlers for both may
    // reach into `shown`.
    x->shown = new shownpages;
    if (!pagebox_begin(&x->page, count, atoms))
        return nullptr;
    object_attach_byptr_register(x, x, "nobox"_sym);
    attr_dictionary_process(x, d);
    jbox_ready(&x->page.box);
    return x;
}

void add_attributes(zubclass* c) {
#define FIELD(name) offsetof(_rudi, name)
    const attributerow rows[] = {
        {.name = "autosize",
         .type = "char",
         .offset = FIELD(autosize),
         .set = rudi_attr_autosize,
         .category = "Appearance",
         .label = "Autosize to Containing View",
         .style = "onoff",
         .marks = "save basic",
         .standard = "0"},
        {.name = "autosize_margins", // as one has left them: opening the file doesn't fill the view
         .type = "float64",
         .offset = FIELD(margins),
         .size = 2,
         .marks = "save invisible",
         .standard = "0. 0."},
        {.name = "scrollbars",
         .type = "char",
         .offset = FIELD(scrollbars),
         .category = "Appearance",
         .label = "Enable Scrollbars",
         .style = "onoff",
         .marks = "save basic",
         .standard = "0"},
        {.name = "res_report",
         .type = "char",
         .offset = FIELD(res_report),
         .label = "Report Resource Loading",
         .style = "onoff",
         .marks = "save",
         .standard = "0"},
        {.name = "enablefind", .type = "char", .offset = FIELD(enablefind), .marks = "invisible"},
        {.name = "url",
         .type = "symbol",
         .offset = offsetof(pagebox, url),
         .set = pagebox_seturl,
         .label = "Current URL",
         .marks = "save basic"},
    };
#undef FIELD
    class_addrows(c, rows);
}

} // namespace

// --- What the page tells

void rudi_titlecallback(_rudi* x, const char* title) {
    pagebox_titled(&x->page, gensym(title));
}

void rudi_historycallback(_rudi* x, const char* url) {
    constexpr size_t longest = 2046; // and room for a slash
    // Such an address is not taken at all, since a shortened one would lead somewhere else.
    if (strlen(url) > longest)
        return;
    // The history may add a slash, so from here on its symbol counts and not `url`.
    const symbol* const address = rudi_history_add(&x->shown->history, url, x->page.title);
    // The page has arrived, so there is nothing left to go back to: an error that comes later
    // leaves the address alone.
    x->previousurl = nullptr;
    // As the patcher holds it: page and patcher can move together.
    symbol* const held = cweb_fileurl_removepath_insearchpath(x, (symbol*)address);
    // Equal after a read, which has stored the address in this same form and watches its file. It
    // differs when the page went elsewhere by itself, such as by a link.
    if (x->page.url != held)
        follow_pagefile(&x->page, held->name);
    change_address(&x->page, held);
    jbox_redraw(&x->page.box);
    // Comes last, because what is connected to the outlet may free the box. It sends the address
    // as the page has it, not the form that the patcher holds.
    send_text(&x->page, "url"_sym, address->name);
}

void rudi_resourcecallback(_rudi* x, long started, long finished, long failed) {
    if (!x->res_report)
        return;
    atom counts[3];
    atom_setlong(counts, started);
    atom_setlong(counts + 1, finished);
    atom_setlong(counts + 2, failed);
    outlet_anything(x->page.outlet, "resource"_sym, 3, counts);
}

void rudi_errorcallback(_rudi* x, const char* text) {
    // Taken and cleared in one go, so a second error for the same read only sends its text.
    if (symbol* const url = std::exchange(x->previousurl, nullptr)) { // null: a link failed
        change_address(&x->page, url);
        x->page.title = x->previoustitle;
        x->shown->history.position = x->previousplace;
        // A step back or forward has set this to false, and push_to_stack(), which would set it
        // again, doesn't run for a page that failed. Left false, the next link would be missing
        // from the stack.
        x->shown->history.record = true;
        watch_pagefile(&x->page, x->page.url->name);
        jbox_redraw(&x->page.box);
    }
    send_text(&x->page, "error"_sym, text);
}

void rudi_failurecallback(_rudi* x, const char* what) {
    object_error(x, "%s", what);
}

void rudi_zuburlcallback(_rudi* x, const char* scheme, const char* path, bool isRefused) {
    if (isRefused) {
        if (!std::exchange(x->shown->refusalWasTold, true))
            object_error(x, "a page of another site may not command the program: %s:%s", scheme,
                         path);
        return;
    }
    follow_page_link(x, x->page.outlet, complete_fileurl(x, x->page.url->name).c_str(), scheme,
                     path);
}

void rudi_keycallback(_rudi* x, long key, long modifiers) {
    bool isTaken = false;
    x->shown->components.forEach([&](MyWebComponent& c) {
        if (!isTaken && c.hasKeyboardFocus(true)) {
            // Set before the key is passed on: pressing it may free the box, and then no other
            // component may be touched. It also keeps two views from getting the same key.
            isTaken = true;
            c.pressKey(key, modifiers);
        }
    });
}

void rudi_initclass() {
    zubclass* const c = boxclass_new<_rudi>("rudi", rudi_new, rudi_free, nullptr,
                                            boxflag_textfield | boxflag_colorattr);
    add_attributes(c);
    // The casts hide the parameters from the compiler, so each handler must be kept in step with
    // what the sender of its message passes.
    const messagerow messages[] = {
        {"notify", (method)rudi_notify},
        {"paint", (method)rudi_paint},
        {"patcherview_vis", (method)rudi_patcherview_vis},
        {"newpatcherview", (method)rudi_newpatcherview},
        {"freepatcherview", (method)rudi_freepatcherview},
        {"read", (method)rudi_read, {ATYPE_DEFSYM}},
        {"candropfiles", method_true},
        {"dropfiles", (method)rudi_dropfiles},
        {"acceptsdrag_locked", (method)rudi_acceptsdrag},
        {"acceptsdrag_unlocked", (method)rudi_acceptsdrag},
        {"drag_drag", (method)rudi_drag_drag},
        {"back", (method)rudi_step<rudi_history_back>, {0}},
        {"forward", (method)rudi_step<rudi_history_forward>, {0}},
        {"reload", (method)rudi_reload, {0}},
        {"gethistory", (method)rudi_gethistory, {0}},
        {"writehistory", (method)rudi_writehistory, {ATYPE_GIMME}},
        {"canback", (method)can_step<rudi_history_canback>},
        {"canforward", (method)can_step<rudi_history_canforward>},
        {"cancut", (method)question<&ZubWeb::CanCut>},
        {"cancopy", (method)question<&ZubWeb::CanCopy>},
        {"canpaste", (method)question<&ZubWeb::CanPaste>},
        {"canselectall", (method)question<&ZubWeb::CanSelectAll>},
        {"bcut", (method)command<&ZubWeb::CutSelected>},
        {"bcopy", (method)command<&ZubWeb::CopySelected>},
        {"bpaste", (method)command<&ZubWeb::PasteSelected>},
        {"selectall", (method)command<&ZubWeb::SelectAll>},
        {"showfind", (method)rudi_showfind},
        {"findnextclicked", (method)rudi_find<&MyWebComponent::searchNext>},
        {"findreturnkeypressed", (method)rudi_find<&MyWebComponent::searchNext>},
        {"findprevclicked", (method)rudi_find<&MyWebComponent::searchPrev>},
        {"findtextchanged", (method)rudi_findtextchanged},
        {"finddoneclicked", (method)rudi_finddoneclicked},
    };
    class_addmessages(c, messages);
    pagebox_register(c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
