// The About window: a locked patcher, made when it is shown. Its button asks the application to
// copy what whoever helps the user wants to know.
#include "ui/dialogs/about.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/newpatcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/preferences.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

// The one instance outlives its windows: closing one only clears these pointers, and the next show
// fills them again.
struct sysabout {
    object ob;
    object *patcher, *view; // null while there is no window
};

// The picture in add_boxes has the same 492 and 444 written in its text, so a change here must be
// made there too.
constexpr double width = 492, height = 444; // of what it shows

static zubclass* s_class;
static sysabout* s_instance;

// The caller's buffer must hold 512 bytes; a longer text would be cut to fit.
void sysabout_getversion(char* text) {
    snprintf(text, 512, "Version " ZUB_VERSION " (64-bit linux)");
}

// A window that can't grow has no scroll bars, but a small screen may cut this one off.
static void scroll_if_needed(const sysabout* x) {
    _rect seen{};
    // A result other than 0 means that there is no rectangle to judge by, and the scroll bars stay
    // as they are.
    if (patcherview_get_rect(x->view, &seen))
        return;
    // One short side turns both bars on: a view of 492 by 400 gets the horizontal one as well.
    // When the view is large enough again, both go.
    const bool cut = seen.width < width || seen.height < height;
    object_attr_setchar(x->view, "enablehscroll"_sym, cut);
    object_attr_setchar(x->view, "enablevscroll"_sym, cut);
}

// Hears from the patcher and the view that x is attached to. A pointer must be cleared as soon as
// its object is freed, since sysabout_show takes one that isn't null for a living window. Of the
// modified attributes only the view's rect matters; others, such as the two scroll settings, are
// passed over.
static void sysabout_notify(sysabout* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == "free"_sym && sender == x->patcher)
        x->patcher = nullptr;
    else if (message == "free"_sym && sender == x->view)
        x->view = nullptr;
    else if (message == "attr_modified"_sym && x->view && sender == x->view && data &&
             (symbol*)object_method(data, "getname"_sym) == "rect"_sym)
        scroll_if_needed(x);
}

static long sysabout_updatecommand(sysabout* x, symbol* command, long* handled) {
    if (handled)
        *handled = 1;
    return object_commandenabled(x, command);
}

static void tell_window(void* patcher, const char* first, const char* second) {
    atom atoms[2];
    atom_setsym(atoms, gensym(first));
    atom_setsym(atoms + 1, gensym(second));
    // An empty second word isn't sent: "exec" goes alone, while "flags" takes "nozoom" along as a
    // second atom.
    object_method_typed(patcher, "window"_sym, *second ? 2 : 1, atoms, nullptr);
}

static void add_boxes(void* patcher) {
    const char* const font = preferences_getsystemfontname()->name;
    char version[512];
    sysabout_getversion(version);
    newobject_sprintf(patcher,
                      "@zubclass comment @patching_rect 17 0 220 12 @fixwidth 1 @text \"%s\" "
                      "@textcolor .8 .8 .8 1. @fontsize 11 @bgcolor 1. 1. 1. 0. @fontname \"%s\"",
                      version, font);
    std::string copy = str_tr("Copy support information to clipboard");
    std::replace(copy.begin(), copy.end(), '"', '\''); // it stands in quotes itself
    _jbox* const button = newobject_sprintf(
        patcher,
        "@zubclass textbutton @varname about_tb @patching_rect 240 0 227 20 "
        "@text \"%s\" "
        "@selectioncolor .55 .55 .55 1. @bgcolor 0. 0. 0. 0. "
        "@textcolor .8 .8 .8 1. @color .96 .82 .15 1. @fontsize 11 @fontname \"%s\"",
        copy.c_str(), font);
    // The button itself copies nothing. Its outlet 0 is connected to inlet 0 of this hidden
    // message box, whose text carries the request to the application.
    _jbox* const copies =
        newobject_sprintf(patcher, "@zubclass message @varname about_mm @hidden 1 "
                                   "@patching_rect 301 239 180 32 "
                                   "@text \";zub copysupportinfotoclipboard\"");
    jpatcher_connectobj((_jpatcher*)patcher, button, 0, copies, 0, nullptr, 0, 1);
    newobject_sprintf(patcher,
                      "@zubclass comment @patching_rect 24 364 464 60 @text \"%s\" "
                      "@fontname \"%s\" @fontsize 11 @textcolor .8 .8 .8 1.",
                      "Zub is free software under the GPL.\nIt stands on JUCE and on many other "
                      "libraries whose makers share their work.",
                      font);
    // Where the class isn't registered, the window opens with its texts and button but without the
    // picture.
    if (class_findbyname("box"_sym, "svgcolor"_sym))
        newobject_sprintf(patcher, "@zubclass svgcolor @patching_rect 0. 0. 492. 444. "
                                   "@filename aboutbox.svg @draggable 0 @freesize 1");
}

static void make_patcher(sysabout* x) {
    _rect area{};
    jmonitor_getdisplayrect(1, 0, &area);
    _dictionary* const d =
        dictionary_sprintf("@defrect %.6f %.6f %.6f %.6f @presentation 0 @noedit 1 @toolbarid \"\"",
                           std::round(area.x + (area.width - width) / 2),
                           std::round(area.y + (area.height - height) / 2), width, height);
    x->patcher = (object*)newpatcher_fromdictionary(d);
    if (!x->patcher)
        return;
    object_attr_setchar(x->patcher, "locked"_sym, 1);
    object_attr_setsym(x->patcher, "title"_sym, gensym(str_tr("About Zub")));
    object_attr_setchar(x->patcher, "noedit"_sym, 1);
    for (const char* const flag : {"nozoom", "nominimize", "nogrow", "nomenu"})
        tell_window(x->patcher, "flags", flag);
    tell_window(x->patcher, "exec", "");
    // This brings the "free" message to sysabout_notify. Without it x->patcher would still point
    // to the patcher after it is gone.
    object_attach_byptr_register(x, x->patcher, "nobox"_sym);
    add_boxes(x->patcher);
}

// May be called again at any time. The class and the instance are made once and the patcher only
// while there is none, so a second call brings "vis" to the window that exists. If no patcher
// could be made, the instance is returned without a window and the next call tries again.
void* sysabout_show(long) {
    if (!s_class) {
        s_class = class_new("sysabout", nullptr, nullptr, sizeof(sysabout), nullptr, 0);
        class_addmethod(s_class, (method)sysabout_notify, "notify", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)sysabout_updatecommand, "updatecommand", ATYPE_CANT, 0);
        class_register("nobox"_sym, s_class);
    }
    if (!s_instance)
        s_instance = (sysabout*)object_alloc(s_class);
    sysabout* const x = s_instance;
    if (!x->patcher)
        make_patcher(x);
    if (!x->patcher)
        return x;
    object_method(x->patcher, "vis"_sym);
    auto* const view = (object*)jpatcher_get_firstview(x->patcher);
    // A view that is already known has been attached before and must not be registered a second
    // time.
    if (!view || view == x->view)
        return x;
    object_attr_setobj(view, "owner"_sym, x);
    // Has to be set before scroll_if_needed, which reads the view from x.
    x->view = view;
    object_attach_byptr_register(x, view, "nobox"_sym);
    scroll_if_needed(x);
    return x;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
