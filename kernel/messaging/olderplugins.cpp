// Functions of older plug-ins that ask who is what.
#include "kernel/messaging/olderplugins.h"

#include "kernel/object/classic.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/symbol.h"
#include "zub/symobject.h"
#include "zub/typedmess.h"

#include <iterator>

// Answers what older plug-ins ask: the class of an object, the patchers inside it, the time, the
// version, the name of a box. Much of it hands the question on and gives 0 or null when there is
// no answer. patcher_eachdo does more: it goes over the windows, and patcher_doeachdo collects the
// patchers of each through object_subpatcher, with one table of those already visited. The version
// number is the only state kept here and is 0 until zubversion_set stores one.
static short s_zubversion;

static long has_classname(void* x, const char* name) {
    // Symbols are unique for their text, so comparing pointers is enough. A null object belongs to
    // no class.
    return x && object_classname(x) == gensym(name);
}

long ispatcher(void* x) {
    return has_classname(x, "jpatcher");
}

long isnewex(void* x) {
    return has_classname(x, "newobj");
}

long isbpatcher(void* x) {
    return has_classname(x, "bpatcher");
}

long newex_knows(void* box, symbol* selector) {
    if (!isnewex(box))
        return 0;
    atom argument, answer = {};
    atom_setsym(&argument, selector);
    // A nonzero result is an error, for instance when the box doesn't know the message, and counts
    // as no.
    if (object_method_typed(box, gensym("understands"), 1, &argument, &answer))
        return 0;
    // Yes is -1 here, not 1, so callers should test for nonzero.
    return atom_getlong(&answer) ? -1 : 0;
}

// Gives one subpatcher per call and moves the index on, so a caller repeats the call until it gets
// null.
void* object_subpatcher(void* x, long* index, void* argument) {
    symbol* const selector = "subpatcher"_sym;
    messlist* entry = getml(x, selector);
    if (!entry)
        return nullptr;
    void* found;
    // A method of this type is called with atoms and answers in one. Others are called directly
    // with the index and the caller's argument.
    if (entry->types[0] == ATYPE_GIMMEBACK) {
        atom position, answer = {};
        atom_setlong(&position, *index);
        object_method_typed(x, selector, 1, &position, &answer);
        found = answer.type == ATYPE_OBJ ? answer.value.as_obj : nullptr;
    } else {
        found = entry->function(x, *index, argument);
    }
    // Also moves on after a null answer. patcher_doeachdo has to reset the index for that reason.
    ++*index;
    return found;
}

namespace {

struct walk {
    method function;
    void* argument;
    _hashtab* visited; // a patcher may be shown in two windows
};

bool is_top_level(void* patcher) {
    void *box = nullptr, *parent = nullptr;
    // A patcher that doesn't answer leaves these null and so counts as top level.
    object_method(patcher, gensym("getvnewobj"), &box);
    object_method(patcher, gensym("getparent"), &parent);
    return !box && !parent;
}

void* patcher_doeachdo(void* window, walk* context) {
    const ObjectWatch own(object_attr_getobj(window, gensym("patcher"))); // may be freed on the way
    void* asked = window;
    long index = 0, stop = 0;
    // Asks the window first and its patcher from then on. The walk ends when the patcher has no
    // more to give, when a traversal sets stop, or when the patcher was freed and own.x is null.
    while (!stop && asked) {
        void* const patcher = object_subpatcher(asked, &index, context->argument);
        // The window's own patcher is taken only at top level; other patchers are always
        // traversed.
        if (patcher && (patcher != own.x || is_top_level(patcher)))
            object_method(patcher, gensym("traverseunique"), context->function, context->argument,
                          context->visited, &stop);
        if (!patcher && asked == own.x)
            break;
        if (!patcher) // the window leaves the answers to its patcher
            index = 0;
        asked = own.x;
    }
    return nullptr;
}

} // namespace

long patcher_eachdo(method function, void* argument) {
    zubclass* windows = class_findbyname(gensym("nobox"), gensym("jwind"));
    if (!windows)
        return 0;
    method iterate = class_method(windows, gensym("iterate"));
    // Both null and method_false mean that the class has no such method.
    if (!iterate || iterate == method_false)
        return 0;
    walk context = {function, argument, hashtab_new(0)};
    if (!context.visited)
        return 0;
    // The table only refers to the patchers, so freeing it leaves them alive.
    hashtab_flags(context.visited, KFLAG_REF);
    // No single window is meant, so the method gets null for its object and calls patcher_doeachdo
    // for the windows.
    iterate(nullptr, patcher_doeachdo, &context);
    object_free(context.visited);
    return 0;
}

void* vpatcher_new(long x1, long y1, long x2, long y2) {
    symbol* const ready = gensym("#PO");
    if (void* patcher = bound_object(ready, gensym("jpatcher"))) {
        // A patcher left ready under this symbol is handed out once; the next call makes a new
        // one.
        ready->thing = nullptr;
        return patcher;
    }
    atom atoms[6];
    // Corners become a position and a size: 10, 20, 110, 70 gives 10, 20, 100, 50.
    atom_setfloat(&atoms[0], float(x1));
    atom_setfloat(&atoms[1], float(y1));
    atom_setfloat(&atoms[2], float(x2 - x1));
    atom_setfloat(&atoms[3], float(y2 - y1));
    atom_setlong(&atoms[4], 1);
    atom_setlong(&atoms[5], 0);
    return object_new_typed(gensym("nobox"), gensym("jpatcher"), std::size(atoms), atoms);
}

void* newobject(messlist* table) {
    return c_newobject(table);
}

void* newinstance(symbol* classname, short argc, atom* argv) {
    // Whatever is bound to this symbol builds the object, with the class name as the message.
    // Without it the result is null.
    void* constructor = gensym("#N")->thing;
    return constructor ? typedmess(constructor, classname, argc, argv) : nullptr;
}

long getschedtime() {
    double now = 0;
    scheduler_gettime(scheduler_get(), &now);
    // The fraction is cut off, so 12.9 becomes 12.
    return long(now);
}

long gettime() {
    return getschedtime();
}

long getexttime() {
    return 0;
}

double gettime_forobject(void* x) {
    double now = 0;
    object_getftime(x, &now);
    return now;
}

short defvolume() {
    return path_getdefault();
}

short zubversion() {
    return s_zubversion;
}

void zubversion_set(long number) {
    // Only 16 bits are kept, so the number has to fit a short.
    s_zubversion = short(number);
}

long evnum_get() {
    const eventcontext* now = eventcontext_get();
    return now ? now->serial : 0;
}

// Has nothing to count: evnum_get reads the serial number of the current event.
void evnum_incr() {
}

long patcher_boxname(void*, void* box, symbol** name) {
    if (!box || !name)
        return -1;
    *name = g_upcalls.jbox_get_varname(box);
    return 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
