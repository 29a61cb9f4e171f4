// Outlets: how they come, go and are connected. What is sent through them goes its way in
// sendalongcords.cpp.
#include "zub/outlet.h"

#include "kernel/checks.h"
#include "kernel/messaging/sends.h"
#include "kernel/messaging/sources.h"
#include "kernel/object/classic.h"
#include "kernel/object/patcheraround.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

// Makes and frees outlets and keeps the list of connections of each. A connection is a record with
// a target, the function looked up for it and, if the target is an inlet, that inlet, which keeps
// a record of its own in return. outlet_add and outlet_break keep both sides in step, and both run
// while the timer region of the owner's scheduler is held. While messages are being sent, broken
// records are set aside instead of freed, so that loops over the connections can go on.
static messlist* s_outlet_table;
zubclass* s_outlet_class;

static critical_region* region_of(void* x) {
    // Without an owner the global scheduler is used. Without any scheduler the result is null and
    // there is nothing to hold.
    scheduler* s = x ? scheduler_fromobject(x) : scheduler_getglobal();
    return s ? scheduler_get_timer_critical(s) : nullptr;
}

// Held while connections change: no clock of the owner's scheduler sends meanwhile.
class TimerRegion {
public:
    // The region is looked up once and kept, so the destructor leaves the same one that was
    // entered.
    explicit TimerRegion(void* x) : region(region_of(x)) {
        if (region)
            critical_enter(region);
    }
    ~TimerRegion() {
        if (region)
            critical_exit(region);
    }
    // A copy would leave the region a second time.
    TimerRegion(const TimerRegion&) = delete;
    TimerRegion& operator=(const TimerRegion&) = delete;

private:
    critical_region* region;
};

// Messages to an outlet may be longer than what it can send: its functions take counts of 16 bits.
static bool fits(outlet* x, long argc) {
    // 32767 atoms pass and 32768 don't; cast to a short, that count would turn negative.
    if (argc >= 0 && argc <= std::numeric_limits<short>::max())
        return true;
    object_error(x->owner, "message too long: %ld atoms", argc);
    return false;
}

static void* outlet_list_method(outlet* x, symbol* selector, long argc, atom* argv) {
    return fits(x, argc) ? (void*)outlet_list(x, selector, (short)argc, argv) : nullptr;
}

static void* outlet_anything_method(outlet* x, symbol* selector, long argc, atom* argv) {
    return fits(x, argc) ? (void*)outlet_anything(x, selector, (short)argc, argv) : nullptr;
}

void c_outlet() {
    c_new(gensym("outlet"), (method)outlet_free, sizeof(outlet), 1, 0);
    c_addmess((method)outlet_bang, ps_bang, 0);
    c_addmess((method)outlet_int, ps_int, ATYPE_LONG, 0);
    c_addmess((method)outlet_float, ps_float, ATYPE_FLOAT, 0);
    // Lists and other messages go through the checking wrappers, because a message brings its
    // count as a long.
    c_addmess((method)outlet_list_method, ps_list, ATYPE_GIMME, 0);
    c_addmess((method)outlet_anything_method, ps_anything, ATYPE_GIMME, 0);
}

static outlet* outlet_make(void* owner, symbol* type) {
    outlet* x = (outlet*)obj_new(&s_outlet_table, c_outlet);
    if (!x)
        return nullptr;
    // Done with the first outlet only: the class isn't known before one exists.
    if (!s_outlet_class) {
        s_outlet_class = header_class(x);
        outlet_error_listener_initclass();
    }
    // The header from obj_new stays; everything after it starts as zero.
    memset((char*)x + sizeof(tinyobject), 0, sizeof(outlet) - sizeof(tinyobject));
    x->owner = (object*)owner;
    x->type = type;
    return x;
}

outlet* c_outlet_new(void* owner, symbol* type) {
    outlet* x = outlet_make(owner, type);
    // An outlet without an owner is valid and simply belongs to no list.
    if (x && owner) {
        x->next = x->owner->outlets;
        x->owner->outlets = x;
    }
    return x;
}

outlet* outlet_new(void* owner, const char* type) {
    return c_outlet_new(owner, type ? gensym(type) : nullptr);
}

outlet* bangout(void* owner) {
    return c_outlet_new(owner, ps_bang);
}

outlet* intout(void* owner) {
    return c_outlet_new(owner, ps_int);
}

outlet* floatout(void* owner) {
    return c_outlet_new(owner, ps_float);
}

outlet* listout(void* owner) {
    return c_outlet_new(owner, ps_list);
}

outlet* outlet_append(void* owner, void* ignored, symbol* type) {
    outlet* x = outlet_make(owner, type);
    if (x && owner) {
        outlet** end = &x->owner->outlets;
        while (*end)
            end = &(*end)->next;
        *end = x;
    }
    return x;
}

outlet* outlet_insert_after(void* owner, void* ignored, symbol* type, void* previous) {
    outlet* x = outlet_make(owner, type);
    if (x && owner) {
        // Pointing at the link itself treats the front, taken when previous is null, like any
        // other place.
        outlet** place = previous ? &((outlet*)previous)->next : &x->owner->outlets;
        x->next = *place;
        *place = x;
    }
    return x;
}

void outlet_delete(void* x) {
    if (!x)
        return;
    object* owner = ((outlet*)x)->owner;
    void* const patcher = patcher_around(owner);
    void* box = nullptr;
    object_obex_lookup(owner, common_sym(hash_B), &box);
    // The patcher removes its lines while the outlet still exists. Only then is it freed.
    if (patcher && box)
        object_method(patcher, gensym("freelinesconnectedto"), box, 0, x);
    freeobject(x);
}

// Takes a connection out of its list.
static void outlet_break(outlet* x, dll* c) {
    // When checks are on, reports callers that change connections without holding the region.
    if (critical_region* const region = g_checks ? region_of(x->owner) : nullptr)
        needs_region(region);
    // The inlet drops its back record first, which it finds by this outlet.
    if (c->through)
        inlet_notify(c->through, x, nullptr);
    dll** connections = outlet_connections(x);
    if (*connections == c)
        *connections = c->next;
    // Outlets that were given this list for the length of a message begin with this record, too.
    // They find it without a target and go on from there.
    if (s_outlet_thread.sends) {
        // Only the neighbours are relinked. The record keeps its own next, so a loop that stands
        // on it still finds its way.
        if (c->next)
            c->next->previous = c->previous;
        if (c->previous)
            c->previous->next = c->next;
        // Without a target the record is passed over by those who still come across it.
        c->target = nullptr;
        // The previous field is free now and links the records that wait to be freed.
        c->previous = s_outlet_thread.broken;
        s_outlet_thread.broken = c;
        // Notes that a broken record is waiting, as it can't be freed under a message in progress.
        s_outlet_thread.unfinished = true;
    } else {
        freeobject(c);
    }
}

void outlet_free(outlet* x) {
    dll** connections = outlet_connections(x);
    if (*connections) {
        TimerRegion hold(x->owner);
        // outlet_break moves the head on, so it is read anew each time.
        while (*connections)
            outlet_break(x, *connections);
    }
    // Waits for probe calls on other threads, and has to come before the cached atoms are freed
    // below.
    outlet_cache_clearprobe(x, x->probe);
    if (inlet* in = x->chained) {
        in->chained = nullptr;
        // The inlet would otherwise send to a freed outlet. With no receiver it drops what it
        // can't deliver.
        if (in->receiver == x)
            in->receiver = nullptr;
    }
    if (x->owner) {
        outlet** link = &x->owner->outlets;
        while (*link && *link != x)
            link = &(*link)->next;
        if (*link)
            *link = x->next;
        else
            bug("outlet: %s: didn't find it", object_classname(x->owner)->name);
    }
    outlet_forget(x);
    sysmem_freeptr(x->cached_atoms);
}

// The target must not be null, since that marks a broken record. Callers check this first.
static dll* outlet_find(outlet* x, void* target) {
    dll* c = *outlet_connections(x);
    while (c && c->target != target)
        c = c->next;
    return c;
}

static bool check_outlet(void* x) {
    if (header_alive(x) && is_outlet(x))
        return true;
    bug("chainapply");
    return false;
}

// True when the connection can be made.
static bool outlet_docheck(outlet* x, void* target, bool warnings) {
    if (!target)
        return false;
    if (outlet_find(x, target)) {
        if (warnings)
            object_warn(target, "outlet_add: already in table");
        return false;
    }
    symbol* type = outlet_owntype(x);
    // An outlet without a type may send anything, so it can be connected to any target.
    if (!type)
        return true;
    method checkin = zgetfn(target, gensym("checkin"));
    // Without checkin the methods decide. A target that only knows int also takes float and list
    // outlets, but not a bang outlet.
    if (!checkin) {
        if (zgetfn(target, type) || zgetfn(target, ps_anything))
            return true;
        return (type == ps_list || type == ps_float || type == ps_int) &&
               (zgetfn(target, ps_int) || zgetfn(target, ps_float));
    }
    // Zero means yes, as in inlet_checkin.
    if (!checkin(target, type))
        return true;
    if (warnings) {
        object_error(x->owner, "can't connect (%s) to (%s)", object_classname(x->owner)->name,
                     object_classname(receiving_object(target))->name);
        post("(doesn't match \"%s\")", type->name);
    }
    return false;
}

// Returns 0 on success and 1 on failure, the reverse of outlet_canadd.
long outlet_add(void* from, void* target) {
    if (!check_outlet(from))
        return 1;
    outlet* x = (outlet*)from;
    TimerRegion hold(x->owner);
    // Tested inside the region, so that the list can't change between the test and the new entry.
    if (!outlet_docheck(x, target, true))
        return 1;
    dll** connections = outlet_connections(x);
    // The new record goes before the old head, so the latest connection comes first.
    dll* c = dll_new(*connections);
    if (!c)
        return 1;
    symbol* type = outlet_owntype(x);
    c->target = target;
    // Looked up once for a typed outlet. An untyped one has no fixed selector to look up, so this
    // stays null.
    c->function = type ? egetfn(target, type) : nullptr;
    *connections = c;
    if (is_inlet(target)) {
        // outlet_break relies on this field to tell the inlet about the end of the connection.
        c->through = (inlet*)target;
        inlet_notify(c->through, x, c);
    }
    return 0;
}

long outlet_canadd(void* x, void* target) {
    return check_outlet(x) && outlet_docheck((outlet*)x, target, false);
}

// Also called by inlet_free for each of its back connections, which relies on the record being
// removed here.
void outlet_rm(void* from, void* target) {
    if (!check_outlet(from))
        return;
    outlet* x = (outlet*)from;
    TimerRegion hold(x->owner);
    dll* c = target ? outlet_find(x, target) : nullptr;
    if (c)
        outlet_break(x, c);
    else
        bug("outlet_rm: wasn't in table");
}

// The array must hold each connection of the outlet exactly once: the list is rebuilt from it
// alone, and a record left out would be lost from the chain.
void outlet_reorder(outlet* x, long count, dll* const* connections) {
    TimerRegion hold(x->owner);
    for (long i = 0; i < count; ++i) {
        connections[i]->previous = i ? connections[i - 1] : nullptr;
        connections[i]->next = i + 1 < count ? connections[i + 1] : nullptr;
    }
    *outlet_connections(x) = count ? connections[0] : nullptr;
}

void outlet_notify(void* x) {
    if (!x)
        return;
    std::vector<outlet*> ends;
    // The outlets are collected before any method is called, because userconnect may change the
    // very connections being searched. Returning false keeps the search going.
    any_source((outlet*)x, [&](outlet* end) { return ends.push_back(end), false; });
    for (outlet* end : ends) {
        method fn = end->owner ? zgetfn(end->owner, gensym("userconnect")) : nullptr;
        if (fn)
            fn(end->owner, end);
    }
}

void outlet_msg(void* from, const char* class_name, symbol* selector, void* a, void* b) {
    outlet* x = (outlet*)from;
    if (!x)
        return;
    symbol* name = gensym(class_name);
    // Marks a send in progress, so that connections broken by the methods called below keep their
    // records and the loop stays valid.
    SendMark mark(x);
    for (dll* c = x->connections; c; c = c->next) {
        // Skips records broken meanwhile and targets that are no inlets.
        if (!c->target || !is_inlet(c->target))
            continue;
        object* owner = ((inlet*)c->target)->owner;
        if (owner && object_classname_compare(owner, name))
            object_method(owner, selector, a, b);
    }
}

void outlet_sends_begin(outlet_send* sends, outlet* x) {
    outlet_beginsend(sends, x);
}

// Goes back to the enclosing send, so begin and end must be paired and nested.
void outlet_sends_end(outlet_send* sends) {
    outlet_endsend(sends->outer);
}

long outlet_count(void* x) {
    long count = 0;
    for (outlet* o = ((object*)x)->outlets; o; o = o->next)
        ++count;
    return count;
}

outlet* outlet_nth(void* x, long n) {
    outlet* o = n < 0 ? nullptr : ((object*)x)->outlets;
    // Counts from 0, unlike the chain in inlet_nth: n = 2 steps twice and gives the third outlet.
    while (o && n--)
        o = o->next;
    return o;
}

void* outlet_get(outlet* x) {
    return x && x->connections ? x->connections->target : nullptr;
}

// The position counts from 0, and -1 means not connected.
long outlet_getorder(outlet* x, void* target) {
    long order = 0;
    for (dll* c = x ? x->connections : nullptr; c; c = c->next, ++order)
        if (c->target == target)
            return order;
    return -1;
}

long outlet_connected(outlet* x, void* target) {
    if (!target)
        return 0;
    // The target may be given as the inlet itself or as the object that receives through it.
    for (dll* c = x ? x->connections : nullptr; c; c = c->next)
        if (c->target && (c->target == target || receiving_object(c->target) == target))
            return 1;
    return 0;
}

long outlet_hasmultipleconnections(outlet* x) {
    return x && x->connections && x->connections->next;
}

void outlet_enable(outlet* x, short enable) {
    // The flag says disabled, hence the negation.
    if (x)
        outlet_setflag(x, OUTLET_DISABLED, !enable);
}

// The monitor is attached to the connection record, so the two must be connected already.
long outlet_addmonitor(void* x, void* monitor, void* target, symbol* key, long flags) {
    dll* c = x && target ? outlet_find((outlet*)x, target) : nullptr;
    return c ? dll_addentry(c, flags, key, monitor) : (long)KERR_GENERIC;
}

void outlet_removemonitor(void* x, void* target, symbol* key, long flags) {
    dll* c = x && target ? outlet_find((outlet*)x, target) : nullptr;
    if (c)
        dll_removeentry(c, flags, key);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
