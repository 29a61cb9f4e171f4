// Messages sent on behalf of the grab object: the receiver answers through the grab object's cords.
#include "kernel/messaging/sends.h"
#include "kernel/object/watch.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <atomic>
#include <mutex>

constexpr long redirections_capacity = 60;

// Two threads may grab from one object, and end in any order.
static std::mutex s_redirecting; // guards the list, and connections that are replaced
static std::atomic<outlet_redirections*> s_newest;

static outlet_redirection* find(outlet_redirections* all, const outlet* x) {
    for (long i = 0; i < all->count; ++i)
        if (all->saved[i].from == x)
            return &all->saved[i];
    return nullptr;
}

// Where the outlet's own connections are kept while a message runs that replaced them. Messages
// nest: the oldest entry holds them.
static outlet_redirection* find_saved(outlet* x) {
    outlet_redirection* found = nullptr;
    for (outlet_redirections* r = s_outlet_thread.redirections; r; r = r->outer)
        if (outlet_redirection* saved = find(r, x))
            found = saved;
    return found;
}

dll** outlet_connections(outlet* x) {
    outlet_redirection* saved = RARELY(s_outlet_thread.redirections) ? find_saved(x) : nullptr;
    return saved ? &saved->connections : &x->connections;
}

symbol* outlet_owntype(outlet* x) {
    outlet_redirection* saved = RARELY(s_outlet_thread.redirections) ? find_saved(x) : nullptr;
    return saved ? saved->type : x->type;
}

// Replaces the connections of the receiver's outlets by those of `grab` and the outlets behind it.
static void redirect(outlet_redirections* all, outlet* x, outlet* grab, const outlet* stop) {
    std::lock_guard hold(s_redirecting);
    for (; x && grab && grab != stop && all->count < redirections_capacity;
         x = x->next, grab = grab->next) {
        all->saved[all->count++] = {x, x->connections, x->type};
        x->connections = grab->connections;
        x->type = grab->type;
    }
    all->older = s_newest;
    s_newest = all;
}

// Gives each outlet its own connections back. If another message has replaced them once more since,
// that one keeps them, and gives them back when it ends.
static void restore(outlet_redirections* all) {
    std::lock_guard hold(s_redirecting);
    for (long i = 0; i < all->count; ++i) {
        const outlet_redirection& own = all->saved[i];
        if (!own.from)
            continue;
        outlet_redirection* since = nullptr;
        for (outlet_redirections* r = s_newest; r != all; r = r->older)
            if (outlet_redirection* found = find(r, own.from))
                since = found;
        (since ? since->connections : own.from->connections) = own.connections;
        (since ? since->type : own.from->type) = own.type;
    }
    if (s_newest == all) {
        s_newest = all->older;
        return;
    }
    outlet_redirections* newer = s_newest;
    while (newer->older != all)
        newer = newer->older;
    newer->older = all->older;
}

void outlet_forgetredirections(outlet* x) {
    if (!s_newest)
        return;
    std::lock_guard hold(s_redirecting);
    for (outlet_redirections* r = s_newest; r; r = r->older)
        if (outlet_redirection* found = find(r, x))
            found->from = nullptr;
}

void substmess(void* receiver, outlet* stop, outlet* grab, symbol* selector, short argc,
               atom* argv) {
    if (!receiver || !grab)
        return;
    SendMark mark(grab); // keeps broken connections in memory until the lists are restored
    outlet_redirection saved[redirections_capacity];
    outlet_redirections all = {saved, 0, s_outlet_thread.redirections, nullptr};
    redirect(&all, header_class(receiver)->tiny ? nullptr : ((object*)receiver)->outlets, grab,
             stop);
    s_outlet_thread.redirections = &all;

    typedmess(receiver, selector, argc, argv);

    s_outlet_thread.redirections = all.outer;
    restore(&all);
}

namespace {

struct GrabMessage {
    outlet* through; // the outlet after whose receivers `grab` is wired
    outlet* grab;
    const ObjectWatch* owner; // of `grab`, or null: an answer may free both
    symbol* name;
    short argc;
    atom* argv;

    symbol* selector() const { return name; }
    symbol* traced() const { return name; }
    long count() const { return argc; }
    atom* atoms(atom*) const { return argv; }

    bool is_gone() const { return owner && !owner->x; }

    // Nobody but the debugger watches.
    bool announce(dll* c, uint64_t watched) const {
        if (!(watched & OUTLET_TRACED))
            return true;
        message_debug_outlet_target(msg_stack_current(), nullptr, c);
        return !message_debug_isaborting() && c->target;
    }

    void deliver(dll* c, uint64_t watched) const {
        void* receiver = receiving_object(c->target);
        if (is_gone())
            return;
        if (!header_alive(receiver))
            error("grab: can only connect to leftmost inlet");
        else if (announce(c, watched))
            substmess(receiver, through, grab, name, argc, argv);
    }
};

struct FanMessage : GrabMessage {
    // Whoever listens without an outlet has no cords to answer through.
    void deliver(dll* c, uint64_t watched) const {
        if (!is_gone() && is_outlet(c->target) && announce(c, watched))
            outlet_substmess((outlet*)c->target, grab, name, argc, argv);
    }
};
} // namespace

long outlet_substmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv) {
    const ObjectWatch owner(grab ? grab->owner : nullptr);
    return outlet_send_message<false>(
        x, GrabMessage{x, grab, owner ? &owner : nullptr, selector, argc, argv});
}

long outlet_fanmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv) {
    const ObjectWatch owner(grab ? grab->owner : nullptr);
    return outlet_send_message<false>(
        x, FanMessage{{x, grab, owner ? &owner : nullptr, selector, argc, argv}});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
