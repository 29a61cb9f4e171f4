// Sends messages to its own patcher, which answers through this object's outlets.
#include "kernel/object/patcheraround.h"
#include "objects/builtin.h"
#include "objects/object_class.h"
#include "zub/attr.h"
#include "zub/binbuf.h"
#include "zub/commonsyms.h"
#include "zub/jpatcher.h"
#include "zub/qelem.h"

#include <iterator>

// Passes what the box receives on to the patcher around it, and lends its two outlets for the
// answers. thispatcher_anything queues the message, and thispatcher_forward sends it with an entry
// on t_running, where the two getoutlet functions find the object to answer through. Separately, a
// new object binds itself to #Q, so that lines in a patcher's text can reach it; the binding lasts
// until "end", until the object is freed or until a newer one takes it.
struct thispatcher {
    object ob;
    void* patcher;
    outlet* left;  // information on the window
    outlet* right; // the path
    int16_t savewindow;
};

static zubclass* s_thispatcher_class;

// The objects whose message is under way on this thread, the innermost first.
struct running_thispatcher {
    thispatcher* x; // null once it was freed
    running_thispatcher* outer;
};

// The entries lie on the stack of thispatcher_forward, one for each nested message, so each must
// be taken off before its call returns.
static thread_local running_thispatcher* t_running;

// Null while no message is under way on this thread, or when the object was freed during it;
// callers must expect that.
outlet* thispatcher_getoutlet1() {
    return t_running && t_running->x ? t_running->x->left : nullptr;
}

outlet* thispatcher_getoutlet2() {
    return t_running && t_running->x ? t_running->x->right : nullptr;
}

// A newer object may hold #Q by now, and its binding must stay.
static void thispatcher_end(thispatcher* x) {
    if ("#Q"_sym->thing == x)
        "#Q"_sym->thing = nullptr;
}

static void thispatcher_free(thispatcher* x) {
    thispatcher_end(x);
    // The same object may be in several nested entries. They stay linked, since their calls are
    // still running and take them off themselves.
    for (running_thispatcher* r = t_running; r; r = r->outer)
        if (r->x == x)
            r->x = nullptr;
}

static void* thispatcher_new() {
    auto* x = (thispatcher*)object_alloc(s_thispatcher_class);
    if (!x)
        return nullptr;
    x->patcher = patcher_around(x);
    x->right = outlet_new(x, nullptr);
    x->left = outlet_new(x, nullptr);
    "#Q"_sym->thing = x;
    return x;
}

static void thispatcher_forward(thispatcher* x, symbol* selector, long argc, atom* argv) {
    if (!x->patcher)
        return;
    running_thispatcher running = {x, t_running};
    t_running = &running;
    typedmess(x->patcher, selector == "bgcolor"_sym ? "locked_bgcolor"_sym : selector, (short)argc,
              argv);
    // Reads the entry and not x, which the message may have freed.
    t_running = running.outer;
}

// What frees the patcher or its window waits until the sender is done. The patcher's own lines
// about its window come while it is loaded.
static void thispatcher_anything(thispatcher* x, symbol* selector, long argc, atom* argv) {
    const bool window = selector == "window"_sym && "#Q"_sym->thing != x;
    const bool later = window || selector == "wclose"_sym || selector == "replace"_sym ||
                       selector == "patcher"_sym;
    (later ? defer_low : defer_medium)(x, (method)thispatcher_forward, selector, argc, argv);
}

static void thispatcher_savewindow(thispatcher* x, long on) {
    // Brought to 0 or 1 first, as 65536 would become 0 in 16 bits.
    x->savewindow = on != 0;
}

static void thispatcher_save(thispatcher* x, binbuf* messages) {
    atom made[] = {symbol_value(common_sym(hash_N)), symbol_value("thispatcher"_sym)};
    binbuf_insert(messages, nullptr, std::size(made), made);
    if (x->savewindow) {
        object_method(x->patcher, "savewindow"_sym, messages, "#Q"_sym);
        atom flag[] = {symbol_value("#Q"_sym), symbol_value("savewindow"_sym), long_value(1)};
        binbuf_insert(messages, nullptr, std::size(flag), flag);
    }
    // Must be the last line: "end" unbinds #Q, and a savewindow line after it would not reach the
    // object.
    atom end[] = {symbol_value("#Q"_sym), symbol_value("end"_sym)};
    binbuf_insert(messages, nullptr, std::size(end), end);
}

static void thispatcher_dosetactivetab(thispatcher* x, symbol*, long argc, atom* argv) {
    if (!x->patcher || !argc || (argv->type != ATYPE_LONG && argv->type != ATYPE_SYM))
        return;
    // The host is the patcher asked for the tab: the topmost one when showontab is 2, else the
    // parent. A patcher without one is its own host.
    void* host = object_attr_getlong(x->patcher, "showontab"_sym) == 2
                     ? jpatcher_get_toppatcher(x->patcher)
                     : jpatcher_get_parentpatcher(x->patcher);
    if (!host)
        host = x->patcher;
    void* tab = argv->type == ATYPE_LONG
                    ? object_method(host, "gettabpatcherbyindex"_sym, argv->value.as_long)
                    : object_method(host, "gettabpatcherbyname"_sym, argv->value.as_sym);
    // An unknown index or name, or a tab without a view, changes nothing.
    if (void* view = tab ? jpatcher_get_firstview(tab) : nullptr)
        object_method(view, "showtab"_sym);
}

static void thispatcher_setactivetab(thispatcher* x, symbol* selector, long argc, atom* argv) {
    defer(x, (method)thispatcher_dosetactivetab, selector, argc, argv);
}

static void thispatcher_assist(thispatcher*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " Messages (write,dispose,etc.) to Send to Patcher"
                       : index              ? " Pathname If patcher Is a File"
                                            : " Output From window info Messages");
}

extern "C" void thispatcher_initclass() {
    zubclass* c = class_new("thispatcher", (method)thispatcher_new, (method)thispatcher_free,
                            sizeof(thispatcher), nullptr, 0);
    class_addmethod(c, (method)thispatcher_end, "end", 0);
    class_addmethod(c, (method)thispatcher_savewindow, "savewindow", ATYPE_LONG, 0);
    class_addmethod(c, (method)thispatcher_save, "save", ATYPE_CANT, 0);
    class_addmethod(c, (method)thispatcher_setactivetab, "setactivetab", ATYPE_GIMME, 0);
    class_addmethod(c, (method)thispatcher_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)thispatcher_assist, "assist", ATYPE_CANT, 0);
    s_thispatcher_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
