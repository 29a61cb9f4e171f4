/*
 * Does the work that page boxes share whatever the engine: views, the placeholder, the find bar,
 * addresses, the watch on a page's file and its title. A file name, given or chosen, becomes an
 * address that is set as the "url" attribute, and pagebox_seturl turns an address into a "read"
 * message to the box. follow_pagefile ties a watcher to the file behind an address, and its notice
 * ends in a "reload" message when the contents differ. The watched name, folder and sum count only
 * while there is a watcher.
 */
#include "web/pagebox.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "view/patcherview.h"
#include "web/addresses.h"
#include "web/pagecomponents.h"
#include "zub/attr.h"
#include "zub/eventcontext.h"
#include "zub/filedialog.h"
#include "zub/fileusage.h"
#include "zub/filewatcher.h"
#include "zub/jgraphics.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/objectfiles.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <cstdio>
#include <cstring>

// --- Views

void* outermost_view(void* view) {
    auto* outermost = (_patcherview*)view;
    // A view that lies in no other has no view around it, so it is its own outermost one.
    while (outermost->around)
        outermost = outermost->around;
    return outermost;
}

void follow_view(void* box, void* view) {
    object_attach_byptr_register(box, view, "nobox"_sym);
    // A view that is already the outermost one is registered once, not twice; leave_view makes the
    // same distinction.
    if (void* const outermost = outermost_view(view); outermost != view)
        object_attach_byptr_register(box, outermost, "nobox"_sym);
}

// Looks for the outermost view again instead of remembering it, so this must run while the view
// still lies where it lay in follow_view. Otherwise the box stays attached to the former outermost
// view.
void leave_view(void* box, void* view) {
    object_detach_byptr(box, view);
    if (void* const outermost = outermost_view(view); outermost != view)
        object_detach_byptr(box, outermost);
}

static void pagebox_patcherview_invis(void* x, void* view) {
    if (auto* const component = component_in<juce::Component>(x, view))
        component->setVisible(false);
}

void paint_placeholder(pagebox* x, void* view) {
    t_jgraphics* const g = patcherview_get_jgraphics(view);
    _rect rect;
    if (!g || jbox_get_rect_for_view(x, view, &rect))
        return;
    constexpr double level = 0.8666666746139526;
    const _jrgba grey = {level, level, level, 1};
    jgraphics_set_source_jrgba(g, &grey);
    // One unit stays free on each side: a box of 320 by 240 gets a grey area of 318 by 238.
    jgraphics_rectangle(g, 1, 1, rect.width - 2, rect.height - 2);
    jgraphics_fill(g);
    t_jfont* const font = jfont_create(systemfontsym()->name, 0, 0, 10);
    t_jtextlayout* const layout = jtextlayout_withbgcolor(g, &grey);
    const auto write = [&](symbol* text, const char* otherwise, double y, double height) {
        // A null symbol counts like the empty one. Without an address "rudi" is shown, without a
        // title nothing is drawn.
        const char* const shown = text && text != ps_ ? text->name : otherwise;
        if (!*shown)
            return;
        jtextlayout_set(layout, shown, font, 0, y, rect.width, height, 36, 3);
        jtextlayout_draw(layout, g);
    };
    write(x->url, "rudi", 10, 20);
    write(x->title, "", 20, 30);
    jtextlayout_destroy(layout);
    jfont_destroy(font);
}

// --- The find bar

void take_findbar(pagebox* x, void* view) {
    object_attr_setobj(view, "findmaster"_sym, x);
    x->findview = (object*)view;
}

// Another box whose page the bar of the view searched before, or null.
static object* former_findmaster(const symbol* pageclass, const _patcherview* view) {
    _jbox* each = view->freeing ? nullptr : jpatcher_get_firstobject(view->patcher);
    // The class is compared first, because only a box of the same class is known to begin with a
    // pagebox; the cast after it would misread any other box.
    while (each &&
           (object_classname(each) != pageclass || ((pagebox*)each)->findview != (object*)view))
        each = jbox_get_nextobject(each);
    return (object*)each;
}

void leave_findbar(pagebox* x) {
    // Cleared before the search for a successor, or former_findmaster would come upon this very
    // box and hand the bar back to it. A bar that another box has taken meanwhile stays with that
    // box.
    auto* const view = (_patcherview*)std::exchange(x->findview, nullptr);
    // Null: the view has heard already that the box goes.
    if (view && (!view->findmaster || view->findmaster == (object*)x))
        object_attr_setobj(view, "findmaster"_sym, former_findmaster(object_classname(x), view));
}

// Leaves *text untouched when it returns false. An empty search text is still a text, and gives
// true.
bool read_findbar(const pagebox* x, std::string* text) {
    char* typed = nullptr;
    if (x->findview)
        object_method(x->findview, "getfindtext"_sym, &typed);
    if (!typed)
        return false;
    *text = typed;
    // The view hands over memory that belongs to the caller, so it is freed here once the string
    // has its copy.
    sysmem_freeptr(typed);
    return true;
}

// --- Addresses

long pagebox_seturl(void* x, void*, long count, atom* atoms) {
    // Anything but a symbol with text is ignored without an error. x->url stays as it is here:
    // change_address writes it.
    if (count > 0 && atoms->type == ATYPE_SYM && atom_getsym(atoms) != ps_)
        object_method_typed(x, "read"_sym, 1, atoms, nullptr);
    return KERR_NONE;
}

void change_address(pagebox* x, symbol* url) {
    // Symbols are compared by pointer, so setting the same address again touches nothing.
    if (std::exchange(x->url, url) != url)
        object_attr_touch(x, "url"_sym);
}

// The address of a file, which the user chooses when there is no name. Null when there is none, or
// when the box went meanwhile.
static symbol* address_of_file(void* box, symbol* name) {
    char pathname[PATH_NAME_SIZE] = "", url[PATH_NAME_SIZE];
    if (name && name != ps_) {
        snprintf(pathname, sizeof pathname, "%s", name->name);
    } else {
        char chosen[FILE_NAME_SIZE] = "";
        t_pathid folder = 0;
        uint32_t type = 0;
        // The box may be freed while the dialog is open. eventcontext_unwatch tells whether it is
        // still there, and stands first in the condition so that the watch also ends when the user
        // cancels.
        eventcontext_watch(box);
        const bool cancelled = open_dialog(chosen, &folder, &type, nullptr, 0);
        if (!eventcontext_unwatch() || cancelled || path_topathname(folder, chosen, pathname))
            return nullptr;
    }
    eventcontext_begin(EVENTCONTEXT_UNKNOWN, EVENTVARIANT_NONE, nullptr, box);
    // path_tourl gives 0 when it succeeds; url holds nothing until then, and is read only when
    // found is true.
    const bool found = *pathname && !path_tourl(pathname, url);
    eventcontext_end();
    return found ? gensym(url) : nullptr;
}

static void do_readfile(void* x, symbol* name) {
    if (symbol* const url = address_of_file(x, name))
        object_attr_setsym(x, "url"_sym, url);
}

void pagebox_readfile(void* x, symbol* name) {
    // Deferred, since address_of_file may open a dialog and wait for the user.
    defer(x, (method)do_readfile, name, 0, nullptr);
}

void watch_pagefile(pagebox* x, const char* url) {
    // With the old watcher gone, follow_pagefile can't return early for the same file: it starts a
    // new watcher and takes a new sum of what is about to load.
    leave_pagefile(x);
    follow_pagefile(x, url);
}

void follow_pagefile(pagebox* x, const char* url) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    const symbol* const file = find_page(x, url, name, &folder) ? gensym(name) : nullptr;
    // Another place in the same page: a change of its file may be about to be told.
    if (x->watcher && file == x->watchedname && folder == x->watchedfolder)
        return;
    if (!file && !strncmp(url, "file:", 5))
        return; // it may come back: some programs remove a file before they write it
    // Reached with another file, or with an address that has none and isn't a "file:" one, such as
    // that of a server. The old watcher goes in both cases; in the second nothing replaces it.
    leave_pagefile(x);
    if (!file || !(x->watcher = filewatcher_new(x, folder, name)))
        return;
    x->watchedname = file;
    x->watchedfolder = folder;
    // Taken before the watcher starts, so that its first notice already has a sum to be compared
    // with.
    x->watchedsum = objectfiles_sum(name, folder);
    filewatcher_start(x->watcher);
}

void leave_pagefile(pagebox* x) {
    // Only the pointer is cleared; the name, folder and sum stay behind until the next watcher
    // overwrites them.
    object_free(std::exchange(x->watcher, nullptr));
}

// Some programs write the same again, or remove a file before they write it. What is typed into the
// page stays then.
static void pagebox_filechanged(pagebox* x) {
    // 0 stands for nothing to compare, and leaves the remembered sum alone. If that is 7 and the
    // file goes, then returns with a sum of 7, nothing happens; if it returns with 9, the page
    // reloads and 9 is remembered.
    const uint32_t sum = x->watcher ? objectfiles_sum(x->watchedname->name, x->watchedfolder) : 0;
    if (sum && std::exchange(x->watchedsum, sum) != sum)
        object_method(x, "reload"_sym);
}

// --- What the page tells

void send_text(const pagebox* x, symbol* selector, const char* text) {
    atom value;
    atom_setsym(&value, gensym(text));
    outlet_anything(x->outlet, selector, 1, &value);
}

static void name_patcher(pagebox* x) {
    void* const patcher = jbox_get_patcher(x);
    void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
    // Without a view the patcher's own title isn't changed either.
    if (!view)
        return;
    std::string name = x->title->name;
    // The prefix "Help" and the title "Filters" give "Help: Filters"; a null or empty prefix gives
    // "Filters" alone.
    if (const symbol* const prefix = x->patcher_title_prefix; prefix && prefix != ps_)
        name = std::string(prefix->name) + ": " + name;
    jpatcher_set_title(patcher, gensym(name.c_str()));
    object_attr_setsym(view, "title"_sym, gensym(name.c_str()));
}

void pagebox_titled(pagebox* x, symbol* title) {
    x->title = title;
    jbox_redraw(&x->box);
    outlet_send sends;
    outlet_sends_begin(&sends, x->outlet);
    send_text(x, "title"_sym, title->name);
    // What the outlet sets off may free the box, so sends.from has to be tested before x is read
    // again. For the same reason the redraw comes before the sending.
    if (sends.from && x->patcher_title)
        name_patcher(x);
    outlet_sends_end(&sends);
}

// --- Life

bool pagebox_begin(pagebox* x, long count, atom* atoms) {
    // Empty symbols rather than null, because name_patcher reads the title's name without a test.
    x->url = x->title = x->patcher_title_prefix = ps_;
    constexpr long flags =
        boxflag_drawfirstin | boxflag_noborder | boxflag_growboth | boxflag_highlight;
    if (jbox_new(&x->box, flags, count, atoms)) {
        object_free(x);
        return false;
    }
    x->box.firstin = &x->box.header;
    x->outlet = outlet_new(x, nullptr);
    return true;
}

// Whoever gathers the files looks for what the page shows.
static void pagebox_fileusage(pagebox* x, void* collector) {
    char name[PATH_NAME_SIZE];
    t_pathid folder = 0;
    if (x->url && find_page(x, x->url->name, name, &folder))
        fileusage_addfile(collector, 0, name, folder);
}

// The class must answer "reload" as well, which pagebox_filechanged sends to the box.
void pagebox_register(zubclass* c) {
    const attributerow rows[] = {
        {.name = "patcher_title",
         .type = "char",
         .offset = offsetof(pagebox, patcher_title),
         .category = "Appearance",
         .marks = "invisible"},
        {.name = "patcher_title_prefix",
         .type = "symbol",
         .offset = offsetof(pagebox, patcher_title_prefix),
         .category = "Appearance",
         .marks = "invisible"},
    };
    class_addrows(c, rows);
    class_attr_addattr_parse(c, "ignoreclick", "invisible", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "patching_rect", "default", "float64"_sym, 0, "0. 0. 320. 240.");
    class_addmessages(c, {{"patcherview_invis", (method)pagebox_patcherview_invis},
                          {"readfile", (method)pagebox_readfile, {ATYPE_DEFSYM}},
                          {"filechanged", (method)pagebox_filechanged},
                          {"fileusage", (method)pagebox_fileusage},
                          {"find_enableselectall", method_false}});
    class_register("box"_sym, c);
    class_alias(c, "jweb"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
