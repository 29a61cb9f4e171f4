// Talks to the box of its patcher that has a certain name, and passes on what that sends.
#include "kernel/checks.h"
#include "kernel/object/patcheraround.h"
#include "objects/builtin.h"
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/commonsyms.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/registry.h"
#include "zub/sysmem.h"

#include <algorithm>

// Joins the outlets of a named object in the same patcher to its own, so that what the object
// sends comes out here. Messages go the other way without a cord: pvar_anything looks the name up
// each time and hands them to the object. The connection is made in pvar_new or, if the object
// isn't there yet, by pvar_loadbang, pvar_setname or pvar_connectsym. While it lasts, the pvar is
// attached to the object, and pvar_notify follows its end and changes to its outlets.
struct pvar {
    object ob;
    symbol* name; // the empty symbol when there is none
    long count;
    outlet** theirs;  // the outlet that feeds ours, or null
    void* connected;  // the named object, or null; it tells when it is freed
    outlet** outlets; // from the left
    int8_t waiting;   // for a box of that name
    void* patcher;
};

static zubclass* s_pvar_class;

// A box has its name before its object is made.
static void* named_object(pvar* x) {
    _jbox* const box = x->name == ps_ ? nullptr : jpatcher_getnamedbox(x->patcher, x->name);
    return box && box->state & jboxstate_ready ? jbox_get_object(box) : nullptr;
}

// A subpatcher's outlets go and come while it stays.
static bool has_outlet(void* owner, outlet* wanted) {
    // The outlet that is wanted may be gone already, so its address is only compared and never
    // followed.
    outlet* each = ((object*)owner)->outlets;
    while (each && each != wanted)
        each = each->next;
    return each != nullptr;
}

static void unwire(pvar* x) {
    // Each slot is emptied whether or not its outlet still exists; outlet_rm is called only for
    // one that the object still has.
    for (long i = 0; i < x->count; ++i)
        if (outlet* from = std::exchange(x->theirs[i], nullptr);
            from && has_outlet(x->connected, from))
            outlet_rm(from, x->outlets[i]);
}

static void wire(pvar* x) {
    outlet* from = ((object*)x->connected)->outlets;
    // Pairs the outlets in order and stops at the shorter row: with three of ours and two of
    // theirs, theirs[2] stays null. A slot is also left null when outlet_add reports an error, so
    // unwire won't try to remove that cord. The slots must be empty beforehand.
    for (long i = 0; i < x->count && from; ++i, from = from->next)
        if (!outlet_add(from, x->outlets[i]))
            x->theirs[i] = from;
}

static void pvar_disconnect(pvar* x) {
    if (!x->connected)
        return;
    if (g_zub_debug)
        post("disconnect %s", x->name->name);
    // Must come before connected is cleared, because unwire looks through that object's outlets.
    unwire(x);
    // connected is already null when the detaching begins, so pvar_notify ignores whatever might
    // arrive from the object meanwhile.
    object_detach_byptr(x, std::exchange(x->connected, nullptr));
}

static void pvar_connect(pvar* x, void* named) {
    pvar_disconnect(x);
    if (g_zub_debug)
        post("pvar_connect %s", x->name->name);
    x->waiting = 0;
    // A pvar that bears the name it looks for would feed its outlets into themselves. A result
    // other than zero from attaching means failure; in both cases the pvar stays unconnected.
    if (named == x || object_attach_byptr_register(x, named, "nobox"_sym))
        return;
    x->connected = named;
    wire(x);
}

// Its cords go with it.
static void pvar_notify(pvar* x, symbol*, symbol* message, void* sender, void*) {
    if (sender != x->connected)
        return;
    // The outlets vanish with their owner, so the pointers are just forgotten. Calling unwire here
    // would search an object that is being freed.
    if (message == "free"_sym) {
        x->connected = nullptr;
        std::fill_n(x->theirs, x->count, nullptr);
    } else if (message == "inletoutlet"_sym) {
        // Unwiring first empties all slots and removes the cords that still exist; wire then pairs
        // the present outlets from the start.
        unwire(x);
        wire(x);
    }
}

static void pvar_free(pvar* x) {
    // Comes first because it still needs both arrays, which are freed at the end.
    pvar_disconnect(x);
    object_method(x->patcher, "deletepvar"_sym, x);
    sysmem_freeptr(x->theirs);
    sysmem_freeptr(x->outlets);
}

static void* pvar_new(symbol*, long argc, atom* argv) {
    auto* x = (pvar*)object_alloc(s_pvar_class);
    if (!x)
        return nullptr;
    x->name = ps_;
    x->patcher = patcher_around(x);
    if (x->patcher)
        object_method(x->patcher, "addpvar"_sym, x);
    if (argc && argv->type == ATYPE_SYM) {
        x->name = argv->value.as_sym;
        --argc;
        ++argv;
    }
    // The name is optional and comes first: "pvar foo 3" has three outlets, "pvar foo" has one,
    // and "pvar 2" has two and no name yet.
    long count = argc ? long_of(*argv) : 1;
    if (count < 0) {
        object_error(x, "pvar: bad outlet count argument");
        count = 0;
    }
    count = std::min(count, most_outlets);
    // At least one slot is requested even for no outlets, so a null pointer can only mean that
    // memory ran out.
    x->theirs = (outlet**)sysmem_newptrclear(std::max(count, 1L) * sizeof(outlet*));
    x->outlets = (outlet**)sysmem_newptrclear(std::max(count, 1L) * sizeof(outlet*));
    if (!x->theirs || !x->outlets) {
        freeobject(x);
        return nullptr;
    }
    x->count = count;
    // A new outlet is placed to the left of the earlier ones, so they are made from the right.
    // With a count of 3 the order is 2, 1, 0, and outlets[0] ends up leftmost.
    for (long i = count; i-- > 0;)
        x->outlets[i] = outlet_new(x, nullptr);
    if (x->name == ps_)
        return x;
    // While a patcher loads, the named box may come after this one. waiting then leaves the search
    // to pvar_loadbang.
    if (void* named = named_object(x))
        pvar_connect(x, named);
    else
        x->waiting = 1;
    return x;
}

static bool is_pvar(void* x) {
    return object_class(x) == s_pvar_class;
}

// The pvar to which x passes messages on, or null.
static pvar* next_pvar(pvar* x) {
    void* named = named_object(x);
    return named && is_pvar(named) ? (pvar*)named : nullptr;
}

// Whether the names lead from pvar to pvar for ever: there is nobody to receive the message then.
static bool runs_in_circles(pvar* x) {
    // x takes two steps for each one of behind, so in a circle they meet, and on an open chain x
    // reaches null first. With A naming B and B naming A, the first round ends with x at A and
    // behind at B, the second with both at A.
    for (pvar* behind = x; (x = next_pvar(x)) && (x = next_pvar(x));)
        if (x == (behind = next_pvar(behind)))
            return true;
    return false;
}

static void pvar_anything(pvar* x, symbol* selector, long argc, atom* argv) {
    void* named = named_object(x);
    if (named && !(is_pvar(named) && runs_in_circles(x)))
        typedmess(named, selector, (short)argc, argv);
}

static void pvar_int(pvar* x, long n) {
    atom value = long_value(n);
    pvar_anything(x, ps_int, 1, &value);
}

static void pvar_float(pvar* x, double number) {
    atom value = float_value(number);
    pvar_anything(x, ps_float, 1, &value);
}

static void pvar_bang(pvar* x) {
    pvar_anything(x, ps_bang, 0, nullptr);
}

static void pvar_preset(pvar* x) {
    pvar_anything(x, "preset"_sym, 0, nullptr);
}

static void pvar_loadbang(pvar* x) {
    if (g_zub_debug)
        post("pvar_loadbang %s", x->name->name);
    if (!x->waiting)
        return;
    if (void* named = named_object(x))
        pvar_connect(x, named);
}

static void pvar_setname(pvar* x, symbol* name) {
    if (name == x->name)
        return;
    // The old connection ends even if nothing bears the new name.
    pvar_disconnect(x);
    x->name = name;
    if (void* named = named_object(x))
        pvar_connect(x, named);
}

void pvar_connectsym(void* p, symbol* name) {
    main_thread_only();
    auto* x = (pvar*)p;
    // Another name gives null here, so only the pvar's own name can lead to a connection. An
    // object that is already connected is left as it is.
    void* named = name == x->name ? named_object(x) : nullptr;
    if (named && named != x->connected)
        pvar_connect(x, named);
}

void pvar_disconnectsym(void* p, symbol* name) {
    main_thread_only();
    auto* x = (pvar*)p;
    if (name == x->name)
        pvar_disconnect(x);
}

static void pvar_assist(pvar* x, void*, long kind, long index, char* text) {
    const char* state = named_object(x) ? "Connected" : "Disconnected";
    // Outlets are counted from 0 but shown from 1. One is in use when wire found a partner for it;
    // for an index out of range the text is left untouched.
    if (kind == ASSIST_INLET)
        write_answer(text, "Messages for Object %s (%s)", x->name->name, state);
    else if (index >= 0 && index < x->count)
        write_answer(text, "Object %s (%s) output %ld (%s)", x->name->name, state, index + 1,
                     x->theirs[index] ? "In Use" : "Not In Use");
}

extern "C" void pvar_initclass() {
    zubclass* c = class_new("pvar", (method)pvar_new, (method)pvar_free, sizeof(pvar), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)pvar_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)pvar_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)pvar_bang, "bang", 0);
    class_addmethod(c, (method)pvar_anything, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pvar_preset, "preset", 0);
    class_addmethod(c, (method)pvar_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)pvar_loadbang, "loadbang", 0);
    class_addmethod(c, (method)pvar_setname, "setname", ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)pvar_notify, "notify", ATYPE_CANT, 0);
    class_addmethod(c, (method)pvar_assist, "assist", ATYPE_CANT, 0);
    // The first function lists the value to keep, and the second brings it back by way of
    // pvar_setname, so the connection follows the name.
    class_keepvalues<pvar>(
        c, [](auto* x) { return std::vector{symbol_value(x->name)}; },
        [](auto* x, const atom* name) { pvar_setname(x, atom_getsym(name)); });
    s_pvar_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
