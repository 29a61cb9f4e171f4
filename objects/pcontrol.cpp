// Opens, closes and loads other patchers. Everything happens on a later turn of the main thread.
#include "files/loading/openers.h"
#include "files/loading/openingloops.h"
#include "kernel/object/patcheraround.h"
#include "objects/object_class.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "zub/commonsyms.h"
#include "zub/fileformat.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <cstring>
#include <vector>

// Splits each control message in two: the handler only queues a second function with defer_low,
// and that one does the work. The functions for enable, open and close send a message out of the
// outlet through tell. Those for load, shroud, loadunique and help leave the outlet alone and open
// files themselves.
struct pcontrol {
    object ob;
    outlet* out;
    void* patcher;
};

static zubclass* s_pcontrol_class;

static void* pcontrol_new() {
    auto* x = (pcontrol*)object_alloc(s_pcontrol_class);
    if (!x)
        return nullptr;
    x->patcher = patcher_around(x);
    x->out = outlet_new(x, nullptr);
    return x;
}

// To the patchers in the connected boxes.
static void tell(pcontrol* x, symbol* selector, long a = 0, long b = 0) {
    // The class name of the surrounding patcher heads the message, with the selector as its first
    // argument. Without a patcher there is no such name, and nothing is sent.
    if (x->patcher)
        outlet_msg(x->out, object_classname(x->patcher)->name, selector, (void*)a, (void*)b);
}

static void pcontrol_doenable(pcontrol* x, symbol*, long, atom* argv) {
    // Reads two atoms without looking at the count: pcontrol_enable passes exactly two.
    tell(x, "setrock"_sym, argv[0].value.as_long, argv[1].value.as_long);
}

static void pcontrol_enable(pcontrol* x, long on, long deep) {
    const atom argv[] = {long_value(on), long_value(deep)};
    defer_low(x, (method)pcontrol_doenable, nullptr, 2, argv);
}

static void pcontrol_doopen(pcontrol* x) {
    tell(x, ps_dblclick);
}

static void pcontrol_open(pcontrol* x, symbol*, long, atom*) {
    defer_low(x, (method)pcontrol_doopen, nullptr, 0, nullptr);
}

static void pcontrol_doclose(pcontrol* x) {
    tell(x, "wclose"_sym);
}

static void pcontrol_close(pcontrol* x, symbol*, long, atom*) {
    defer_low(x, (method)pcontrol_doclose, nullptr, 0, nullptr);
}

// One that was opened without a window; those in windows are found by these.
static _jpatcher* find_shrouded(const char* name) {
    char found[PATH_NAME_SIZE];
    t_pathid folder = 0;
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_PATCHERS, &count);
    if (!locate_document(name, types, count, found, &folder, &type))
        return nullptr;
    _jpatcher* patcher = nullptr;
    jpatcher_each([&](_jpatcher* x) {
        // Only a patcher that sits in no box, has no owner and has no view qualifies. Folder and
        // file name are compared as locate_document returned them, not as the message spelled
        // them. If several match, the one visited last is returned.
        if (!x->box && !x->owner && !jpatcher_get_firstview(x) && x->path == folder &&
            !strcmp(x->filename->name, found))
            patcher = x;
    });
    return patcher;
}

static void pcontrol_doload(pcontrol*, symbol* selector, long argc, atom* argv) {
    // The last atom is the one pcontrol_load appended. Taking it off first leaves argc at the
    // number of atoms the sender gave. The object lives to the end of the function, so it spans
    // whichever way of opening is taken below.
    const Opening opening(atom_getsym(argv + --argc));
    _jpatcher* const shrouded = argc && argv->type == ATYPE_SYM && selector == "loadunique"_sym
                                    ? find_shrouded(argv->value.as_sym->name)
                                    : nullptr;
    // A patcher found without a window is only brought to the front. Otherwise the atoms after the
    // name become arguments: "load foo 1 2" passes 1 and 2. The two flags are true and false for
    // load, false and false for shroud, true and true for loadunique. A message that doesn't begin
    // with a symbol opens nothing.
    if (shrouded)
        object_method(shrouded, "front"_sym);
    else if (argc && argv->type == ATYPE_SYM)
        nameload_unique(argv->value.as_sym->name, argc - 1, argv + 1, selector != "shroud"_sym,
                        selector == "loadunique"_sym);
}

static void pcontrol_load(pcontrol* x, symbol* selector, long argc, atom* argv) {
    // The sender's array has no room for another atom, so a copy is extended. Opening::files() is
    // asked now, while the message is being handled, and its answer travels to the later turn as
    // the last atom.
    std::vector<atom> atoms(argv, argv + argc);
    atom_setsym(&atoms.emplace_back(), Opening::files());
    defer_low(x, (method)pcontrol_doload, selector, argc + 1, atoms.data());
}

static void pcontrol_dohelp(pcontrol*, symbol* name) {
    classname_openhelp(name->name);
}

static void pcontrol_help(pcontrol* x, symbol* name) {
    // The name travels in the selector's place, which is where pcontrol_dohelp takes it from.
    defer_low(x, (method)pcontrol_dohelp, name, 0, nullptr);
}

static void pcontrol_assist(pcontrol*, void*, long kind, long, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " Control Message to Send to Patcher Window"
                                            : " Connect to Inlet of Patcher to be Controlled");
}

extern "C" void pcontrol_initclass() {
    zubclass* c =
        class_new("pcontrol", (method)pcontrol_new, nullptr, sizeof(pcontrol), nullptr, 0);
    class_addmethod(c, (method)pcontrol_enable, "enable", ATYPE_LONG, ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)pcontrol_open, "open", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pcontrol_close, "close", ATYPE_GIMME, 0);
    // The three messages share a handler; the selector that is passed along tells them apart in
    // pcontrol_doload.
    class_addmethod(c, (method)pcontrol_load, "load", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pcontrol_load, "shroud", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pcontrol_load, "loadunique", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pcontrol_help, "help", ATYPE_SYM, 0);
    class_addmethod(c, (method)pcontrol_assist, "assist", ATYPE_CANT, 0);
    s_pcontrol_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
