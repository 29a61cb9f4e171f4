// Inlets, and lists that arrive at several of them at once.
#include "zub/inlet.h"

#include "kernel/messaging/sends.h"
#include "kernel/numbers.h"
#include "kernel/object/classic.h"
#include "kernel/object/obex.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/post.h"

#include <cstdio>
#include <cstring>

// Carries messages that arrive at an object's extra inlets on to a receiver. Each inlet hangs in a
// chain on its owner. If it names an accepted selector, a matching message goes to the function
// looked up when the inlet was made, and if it names none, the message goes to the receiver under
// its own selector. The first element of the chain also holds the owner's extension, so making or
// deleting an inlet there has to pass that on. Lists sent to an object without a list method are
// dealt out over the chain, and inlet_free keeps such a walk valid when inlets vanish on the way.
static messlist* s_inlet_table;
zubclass* s_inlet_class;

typedef void* (*float_method)(void*, double);

// A list on its way to the inlets of an object, one atom each. Any of them may free the others.
struct shared_list {
    // The inlet that gets the next atom. inlet_free moves this on when it frees that very inlet.
    inlet* next;
    // The list that was being shared out on this thread when this one began, or null.
    shared_list* outer;
};

// Innermost list first. The records live on the stack of share_list, so each thread has a chain of
// its own.
static thread_local constinit shared_list* s_shared_lists;

// An inlet chain may begin with an element that only holds the owner's extension.
static bool is_container(const inlet* x) {
    // An empty chain gives false, so callers must still handle null themselves.
    return x && !is_inlet(x);
}

// Messages to an inlet. One that accepts anything and has no receiver drops them.

static void* inlet_bang(inlet* x) {
    if (x->accepted == ps_bang)
        return x->function(x->receiver);
    if (x->accepted)
        object_error(x->owner, "inlet: bang: wrong message %s", x->accepted->name);
    else if (x->receiver)
        return getfn(x->receiver, ps_bang)(x->receiver);
    return nullptr;
}

static void* inlet_int(inlet* x, long value) {
    if (x->accepted == ps_int)
        return x->function(x->receiver, value);
    // The function was written to take a double, and a double is passed differently from a long.
    // The cast makes the call fit, so 3 arrives as 3.0.
    if (x->accepted == ps_float)
        return ((float_method)x->function)(x->receiver, (double)value);
    if (!x->accepted)
        return x->receiver ? getfn(x->receiver, ps_int)(x->receiver, value) : nullptr;
    object_error(x->owner, "inlet: int: wrong message or type %s", x->accepted->name);
    return nullptr;
}

static void* inlet_float(inlet* x, double value) {
    if (x->accepted == ps_float)
        return ((float_method)x->function)(x->receiver, value);
    // The opposite case of inlet_int: a function that takes a long gets the converted number.
    if (x->accepted == ps_int)
        return x->function(x->receiver, float_to_long(value));
    if (!x->accepted)
        return x->receiver ? ((float_method)getfn(x->receiver, ps_float))(x->receiver, value)
                           : nullptr;
    object_error(x->owner, "inlet: float: wrong message or type %s", x->accepted->name);
    return nullptr;
}

static void* inlet_fixfix(inlet* x, long a, long b) {
    symbol* fixfix = gensym("fixfix");
    if (x->accepted == fixfix)
        return x->function(x->receiver, a, b);
    if (!x->accepted)
        return x->receiver ? getfn(x->receiver, fixfix)(x->receiver, a, b) : nullptr;
    object_error(x->owner, "inlet: fixfix: wrong message or type %s", x->accepted->name);
    return nullptr;
}

static void* inlet_forward(inlet* x, symbol* selector, long argc, atom* argv) {
    void* receiver = x->receiver;
    // A receiver without a method for the selector drops the message without an error.
    messlist* entry = receiver ? typedmess_lookup(receiver, selector, 0) : nullptr;
    return entry ? typedmess_fun(receiver, entry, selector, argc, argv) : nullptr;
}

static void* inlet_list(inlet* x, symbol* selector, long argc, atom* argv) {
    // The selector handed on is ps_list, whatever selector came in.
    if (x->accepted == ps_list)
        return x->function(x->receiver, ps_list, argc, argv);
    if (!x->accepted)
        return inlet_forward(x, ps_list, argc, argv);
    object_error(x->owner, "inlet: list: wrong message or type");
    return nullptr;
}

static void* inlet_anything(inlet* x, symbol* selector, long argc, atom* argv) {
    if (!x->accepted)
        return inlet_forward(x, selector, argc, argv);
    if (x->accepted == selector)
        return x->function(x->receiver, selector, argc, argv);
    object_error(x->owner, "inlet: wrong message or type");
    return nullptr;
}

// Zero when an outlet of that type may be connected.
static long inlet_checkin(inlet* x, symbol* type) {
    // An inlet that accepts anything leaves the answer to its receiver. Without a receiver, or
    // when that has no checkin method, the result is 0 and the connection is allowed.
    if (!x->accepted) {
        method checkin = x->receiver ? zgetfn(x->receiver, gensym("checkin")) : nullptr;
        return checkin && checkin(x->receiver, type);
    }
    // Number inlets also take the other number type and lists. With ps_int accepted, type ps_list
    // gives 0 and may connect, while ps_bang gives 1 and may not.
    bool number = x->accepted == ps_int || x->accepted == ps_float;
    return !(type == x->accepted ||
             (number && (type == ps_int || type == ps_float || type == ps_list)));
}

void c_inlet() {
    c_new(gensym("inlet"), (method)inlet_free, sizeof(inlet), 1, 0);
    c_addmess((method)inlet_bang, ps_bang, 0);
    c_addmess((method)inlet_int, ps_int, ATYPE_LONG, 0);
    c_addmess((method)inlet_float, ps_float, ATYPE_FLOAT, 0);
    c_addmess((method)inlet_fixfix, gensym("fixfix"), ATYPE_LONG, ATYPE_LONG, 0);
    c_addmess((method)inlet_list, ps_list, ATYPE_GIMME, 0);
    c_addmess((method)inlet_anything, ps_anything, ATYPE_GIMME, 0);
    // outlet_docheck looks this method up and calls it directly before it makes a connection.
    c_addmess((method)inlet_checkin, gensym("checkin"), ATYPE_CANT, 0);
}

// Making and deleting inlets.

static inlet* inlet_make(void* owner, void* receiver, symbol* accepted, symbol* function) {
    inlet* x = (inlet*)obj_new(&s_inlet_table, c_inlet);
    if (!x)
        return nullptr;
    s_inlet_class = header_class(x);
    // Clears all that follows the header, which obj_new has filled in and which must survive.
    // Links, extension and back connections thus start as null.
    memset((char*)x + sizeof(tinyobject), 0, sizeof(inlet) - sizeof(tinyobject));
    x->receiver = receiver;
    x->owner = (object*)owner;
    x->accepted = accepted;
    // The method is looked up once, here. Without a name nullfn stands in, so that a matching
    // message still has something to call.
    x->function = function ? getfn(receiver, function) : nullfn;
    return x;
}

// Puts the new inlet at the front of the chain, so the inlet made last comes first.
inlet* c_inlet_new(void* owner, void* receiver, symbol* accepted, symbol* function) {
    inlet* x = inlet_make(owner, receiver, accepted, function);
    if (!x)
        return nullptr;
    if (inlet* first = x->owner->inlets) {
        // The extension belongs to the first element, which is now x. It must leave the old holder
        // before that is freed, since inlet_free would free the extension along with it.
        x->extensions = first->extensions;
        first->extensions = nullptr;
        if (is_container(first))
            freeobject(first);
    }
    // The head is read again because the container may just have been freed.
    x->next = x->owner->inlets;
    x->owner->inlets = x;
    return x;
}

inlet* inlet_append(void* owner, void* receiver, symbol* accepted, symbol* function) {
    inlet* x = inlet_make(owner, receiver, accepted, function);
    if (!x)
        return nullptr;
    inlet* first = x->owner->inlets;
    // A container stands in only while there are no inlets. The new inlet takes over its extension
    // and replaces it.
    if (is_container(first)) {
        x->extensions = first->extensions;
        first->extensions = nullptr;
        if (first->next)
            object_error(owner, "%s: inlet obex_container should be only inlet, but is not",
                         object_classname(owner)->name);
        freeobject(first);
    }
    // Walking over the links rather than the inlets lets an empty chain need no case of its own.
    inlet** end = &x->owner->inlets;
    while (*end)
        end = &(*end)->next;
    *end = x;
    return x;
}

inlet* inlet_insert_after(void* owner, void* receiver, symbol* accepted, symbol* function,
                          inlet* previous) {
    if (!previous)
        return c_inlet_new(owner, receiver, accepted, function);
    inlet* x = inlet_make(owner, receiver, accepted, function);
    if (x) {
        // The new inlet never becomes the first here, so the extension can stay where it is.
        x->next = previous->next;
        previous->next = x;
    }
    return x;
}

inlet* inlet4(void* owner, void* receiver, const char* accepted, const char* function) {
    return c_inlet_new(owner, receiver, accepted ? gensym(accepted) : nullptr,
                       function ? gensym(function) : nullptr);
}

// The selector serves both as the accepted message and as the name of the owner's method. With
// null the inlet accepts anything and forwards it to the owner.
inlet* inlet_new(void* owner, const char* selector) {
    return inlet4(owner, owner, selector, selector);
}

static inlet* numbered_inlet(void* owner, symbol* accepted, const char* prefix, long n) {
    // One digit is all that the method names allow. For prefix "in" and n = 3, the owner's method
    // "in3" gets the number; 0 or 10 is reported and gives null.
    if (n < 1 || n > 9) {
        post("- external object error:");
        post("inlet %ld out of range", n);
        return nullptr;
    }
    char name[8];
    snprintf(name, sizeof(name), "%s%ld", prefix, n);
    return c_inlet_new(owner, owner, accepted, gensym(name));
}

inlet* intin(void* owner, long n) {
    return numbered_inlet(owner, ps_int, "in", n);
}

inlet* floatin(void* owner, long n) {
    return numbered_inlet(owner, ps_float, "ft", n);
}

// Hands the owner's extension on before its holder goes. False when there is no memory for a new
// one.
static bool move_extensions(inlet* x) {
    // The last inlet has no successor, so a container is made and linked behind it. When
    // inlet_free then takes x out, the container becomes the head of the owner's chain.
    if (!x->next) {
        x->next = obex_container_new(x->owner);
        if (!x->next)
            return false;
    }
    x->next->extensions = x->extensions;
    x->extensions = nullptr;
    return true;
}

// The patcher has to remove its lines to this inlet first, while the inlet still exists.
// Connections that remain are undone by inlet_free.
void inlet_delete(void* p) {
    inlet* x = (inlet*)p;
    if (!x)
        return;
    if (x->owner) {
        void* const patcher = patcher_around(x->owner);
        void* box = nullptr;
        object_obex_lookup(x->owner, common_sym(hash_B), &box);
        if (patcher && box)
            object_method(patcher, gensym("freelinesconnectedto"), box, 0, x);
    }
    // If this fails, the extension stays with x and inlet_free frees it.
    if (x->extensions)
        move_extensions(x);
    freeobject(x);
}

void inlet_free(inlet* x) {
    // Lists under way may be nested, and more than one can be waiting for this inlet, so all of
    // them are moved on to its successor.
    for (shared_list* list = s_shared_lists; list; list = list->outer)
        if (list->next == x)
            list->next = x->next;
    if (x->extensions)
        obex_free(x->extensions);
    // The back record keeps the outlet in its function field. outlet_rm breaks the connection and
    // calls inlet_notify, which takes the record off this list; that is what ends the loop.
    while (x->back_connections)
        outlet_rm((void*)x->back_connections->function, x);
    if (x->chained)
        x->chained->chained = nullptr;
    if (!x->owner)
        return;
    inlet** link = &x->owner->inlets;
    while (*link && *link != x)
        link = &(*link)->next;
    if (*link)
        *link = x->next;
    else
        bug("inlet: %s: didn't find it", object_classname(x->owner)->name);
}

// Only the receiver changes. The function found when the inlet was made stays in use.
void inlet_to(inlet* x, void* receiver) {
    x->receiver = receiver;
}

// Both ends know each other, so that either may be freed first.
void inlet_chain(inlet* x) {
    // The receiver must already be an outlet, as it is used here without a check.
    outlet* end = (outlet*)x->receiver;
    // Former partners of either end are released first, so that no third party keeps pointing at
    // one of the new pair.
    if (x->chained)
        x->chained->chained = nullptr;
    if (end->chained)
        end->chained->chained = nullptr;
    x->chained = end;
    end->chained = x;
}

long inlet_count(void* x) {
    inlet* in = ((object*)x)->inlets;
    if (is_container(in))
        in = nullptr;
    // The object itself counts as its leftmost inlet unless the class has noinlet set. Two inlets
    // in the chain give 3 without that flag and 2 with it.
    long count = !header_class(x)->noinlet;
    for (; in; in = in->next)
        ++count;
    return count;
}

void* inlet_nth(void* x, long n) {
    // Number 0 is the object itself, so the chain starts at 1.
    if (n == 0)
        return x;
    inlet* in = ((object*)x)->inlets;
    if (n < 0 || is_container(in))
        return nullptr;
    // For n = 2 the first test leaves 1 and steps on, the second leaves 0 and stops at the second
    // inlet. A number past the end gives null.
    while (in && --n)
        in = in->next;
    return in;
}

void inlet_print(inlet* x) {
    post("inlet:");
    for (dll* back = x->back_connections; back; back = back->next) {
        post(" ");
        post("%s", object_classname((void*)back->function)->name);
    }
}

// A connection record means that the outlet was connected, null that it was disconnected.
void inlet_notify(inlet* x, outlet* from, dll* connection) {
    if (connection) {
        if (!header_alive(from) || !is_outlet(from)) {
            object_error(x->owner, "inlet: can only be connected to outlets");
            return;
        }
        if (dll* back = dll_new(x->back_connections)) {
            back->target = connection;
            // The outlet is stored as a method, only to be compared and cast back later.
            back->function = (method)from;
            x->back_connections = back;
        }
        return;
    }
    dll* back = x->back_connections;
    while (back && back->function != (method)from)
        back = back->next;
    if (!back) {
        bug("disconnect: not in inlet");
        inlet_print(x);
        return;
    }
    if (x->back_connections == back)
        x->back_connections = back->next;
    freeobject(back);
}

// Default methods.

// False when the object was freed meanwhile.
static bool share_list(void* x, long argc, const atom* argv) {
    const ObjectWatch owner(x);
    // Starts with the chain of inlets, whose first element gets the second atom of the list.
    shared_list list = {((object*)x)->inlets, s_shared_lists};
    s_shared_lists = &list;
    // Ends when atoms or inlets run out, so surplus atoms are dropped.
    for (; argc > 0 && list.next && !is_container(list.next); --argc, ++argv) {
        inlet* in = list.next;
        // Moved on before the message goes out, since the inlet may be freed by what it sets off.
        // If the next one is freed instead, inlet_free corrects this field.
        list.next = in->next;
        // An atom that is neither an int nor a float sends nothing but still uses up its inlet.
        if (argv->type == ATYPE_LONG)
            inlet_int(in, argv->value.as_long);
        else if (argv->type == ATYPE_FLOAT)
            inlet_float(in, argv->value.as_float);
    }
    // The record is about to leave the stack and must not stay in the chain.
    s_shared_lists = list.outer;
    return owner.x;
}

// Deals a list out when the class has no list method of its own. With 10 20 30 and two inlets, 20
// and 30 go to the inlets first and 10 reaches the object last, so it acts with the others in
// place.
void* stdlist(void* x, symbol* selector, short argc, atom* argv) {
    if (argc <= 0)
        return nullptr;
    if (header_class(x)->tiny)
        return getfn(x, ps_list)(x, selector, (long)argc, argv);
    if (method list = zgetfn(x, ps_list))
        return list(x, selector, (long)argc, argv);

    // If an inlet's message freed the object, there is nobody left to take the first atom.
    if (argc > 1 && !share_list(x, argc - 1, argv + 1))
        return nullptr;
    if (argv->type == ATYPE_LONG)
        return getfn(x, ps_int)(x, argv->value.as_long);
    if (argv->type == ATYPE_FLOAT)
        return ((float_method)getfn(x, ps_float))(x, argv->value.as_float);
    return nullptr;
}

void* stdfloat(void* x, double value) {
    return getfn(x, ps_int)(x, float_to_long(value));
}

// The leftmost inlet, index 0, keeps whatever the caller put into cold; the others are marked as
// cold.
void stdinletinfo(void* x, void* box, long index, char* cold) {
    if (index)
        *cold = 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
