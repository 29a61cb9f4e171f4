// The frame that every send through an outlet runs in, and what each thread knows of its sends.
//
// While a thread sends, receivers may break connections and free outlets, the sending one included.
// So broken connections stay in memory, without a target, until the thread's outermost send
// returns; and a send learns from its frame whether its outlet is still there.
#pragma once

#include "kernel/messaging/debugger.h"
#include "kernel/object/header.h"
#include "zub/connection.h"
#include "zub/inlet.h"
#include "zub/outlet.h"
#include "zub/symbol.h"

#include <atomic>

#define RARELY(condition) __builtin_expect(!!(condition), 0)

// An object that was noted for later; cleared when its last outlet is freed.
struct overflow_owner {
    object* owner;
    overflow_owner* next;
    overflow_owner* previous;
};

// One outlet whose connections are replaced by those of another for the length of a message.
struct outlet_redirection {
    outlet* from; // null once it was freed
    dll* connections;
    symbol* type;
};

struct outlet_redirections {
    outlet_redirection* saved;
    long count;
    outlet_redirections* outer;
    outlet_redirections* older; // of any thread
};

struct outlet_thread {
    outlet_send* sends; // innermost first
    // No send starts below. Unknown, and above every stack, until the first send looks it up.
    char* stack_limit;
    bool unfinished; // the outermost send has to call outlet_thread_finish
    bool overflowed; // nothing is sent until the outermost send has returned
    overflow_owner overflow;
    dll* broken; // connections to free, chained by `previous`
    outlet_redirections* redirections;
    struct proxy_delivery* proxy; // the message that passes through a proxy, or null
};

#define OUTLET_STACK_UNKNOWN ((char*)UINTPTR_MAX)

// Stands for outermost sends without a frame of their own.
extern outlet_send g_outlet_frameless __attribute__((visibility("hidden")));

extern thread_local constinit outlet_thread s_outlet_thread
    __attribute__((tls_model("initial-exec"), visibility("hidden")));

// One for each thread that unwinds after an overflow, and one for each patcher whose outlets are
// disabled since. While it is 0, nobody looks further.
#define s_outlet_insideoverflow std::atomic_ref(g_outlet_switches.on.insideoverflow)

extern zubclass* s_inlet_class __attribute__((visibility("hidden")));
extern zubclass* s_outlet_class __attribute__((visibility("hidden")));

// One thread may disable an outlet while another one's message is cached.
inline void outlet_setflag(outlet* x, uint8_t flag, bool on) {
    if (on)
        __atomic_fetch_or(&x->flags, flag, __ATOMIC_RELAXED);
    else
        __atomic_fetch_and(&x->flags, (uint8_t)~flag, __ATOMIC_RELAXED);
}

inline bool is_inlet(const void* x) {
    return header_class(x) == s_inlet_class;
}

inline bool is_outlet(const void* x) {
    return header_class(x) == s_outlet_class;
}

// Of a connection: the object itself, or the one whose inlet it is.
inline void* receiving_object(void* target) {
    return is_inlet(target) ? ((inlet*)target)->owner : target;
}

extern "C" {
// True when the stack is used up. Finds out where it ends first.
bool outlet_outofstack(char* position);
void outlet_overflow(outlet* x);
void outlet_thread_finish();

void outlet_error_listener_initclass(); // once, with the first outlet

// While something overflowed: whether this send has to stop.
bool outlet_isstopped(outlet* x);

// An outlet leaves memory.
void outlet_forget(outlet* x);
void outlet_forgetredirections(outlet* x);

// The outlet's own list and type, also while they are replaced.
dll** outlet_connections(outlet* x);
// Gives the outlet's connections, all of them, the order of an array.
void outlet_reorder(outlet* x, long count, dll* const* connections);
symbol* outlet_owntype(outlet* x);
}

// A send begins: the thread knows it from now on. Returns the one around it, for outlet_endsend.
inline outlet_send* outlet_beginsend(outlet_send* send, outlet* x) {
    outlet_send* outer = s_outlet_thread.sends;
    send->from = x;
    asm(""
        :
        :
        : "memory"); // two plain stores are faster than the packed one that they would become
    send->outer = outer;
    s_outlet_thread.sends = send;
    return outer;
}

inline void outlet_endsend(outlet_send* outer) {
    s_outlet_thread.sends = outer;
    if (RARELY(s_outlet_thread.unfinished) && !outer)
        outlet_thread_finish();
}

// Marks a send for as long as it lasts.
class SendMark {
public:
    explicit SendMark(outlet* x) { outlet_beginsend(&send, x); }
    ~SendMark() { outlet_endsend(send.outer); }
    SendMark(const SendMark&) = delete;
    SendMark& operator=(const SendMark&) = delete;

    outlet_send send;
};

// What comes back to the owner while it sends comes to its leftmost inlet, not to the inlet whose
// message it is handling.
class OwnerSends {
public:
    explicit OwnerSends(object* x)
        : owner(x), inlet(may_be_in_proxy(x) ? proxy_enteroutlet_formaster(x) : 0) {}
    ~OwnerSends() {
        if (inlet)
            proxy_exitoutlet_formaster(owner, inlet);
    }
    OwnerSends(const OwnerSends&) = delete;
    OwnerSends& operator=(const OwnerSends&) = delete;

    static bool may_be_in_proxy(const object* x) {
        return RARELY(s_outlet_thread.proxy) && x && header_class(x)->flags & CLASS_FLAG_PROXIES;
    }

private:
    object* owner; // may be freed meanwhile
    long inlet;
};

// Beside the flags of a connection: the message debugger records this send.
constexpr uint64_t OUTLET_TRACED = 1ull << 63;

// Tells those who watch a connection that a message is about to cross it. False when it must not.
template <class Message>
__attribute__((noinline)) bool outlet_announce(dll* c, uint64_t watched, Message message) {
    if (watched & DLL_MONITOR) {
        atom room;
        dll_notify(c, ps_monitor, message.selector(), message.count(), message.atoms(&room));
    }
    if (watched & OUTLET_TRACED && c->target) {
        message_debug_outlet_target(msg_stack_current(), nullptr, c);
        if (message_debug_isaborting())
            return false;
    }
    return c->target; // the watcher may have unplugged it
}

// Delivers to a connection and those behind it.
template <class Message>
__attribute__((noinline)) void outlet_deliver(dll* c, bool traced, Message message) {
    for (; c; c = c->next) {
        if ((traced && message_debug_isaborting()) ||
            (s_outlet_insideoverflow.load(std::memory_order_relaxed) &&
             outlet_isstopped(s_outlet_thread.sends->from)))
            return;
        if (c->target)
            message.deliver(c, c->flags | (traced ? OUTLET_TRACED : 0));
    }
}

// The whole way of a message, with everything that is rare.
template <bool cached, class Message>
__attribute__((noinline)) long outlet_send_watched(outlet* x, Message message) {
    if (__atomic_load_n(&x->flags, __ATOMIC_RELAXED) & OUTLET_DISABLED)
        return 0;
    if (cached && __atomic_load_n(&g_outlet_cache, __ATOMIC_RELAXED)) {
        atom room;
        outlet_cache(x, message.selector(), message.count(), message.atoms(&room));
    }
    if (s_outlet_insideoverflow && outlet_isstopped(x))
        return 0;

    SendMark mark(x);
    OwnerSends sends(x->owner);
    bool traced = g_msg_debug_tracing.load(std::memory_order_relaxed) && message_debug_watches();
    if (traced) {
        if (message_debug_drops(x->owner, !mark.send.outer))
            return 0;
        atom room;
        message_debug_push_outlet(msg_stack_current(), x, message.traced(), message.count(),
                                  message.atoms(&room));
    }
    if (outlet_outofstack((char*)__builtin_frame_address(0))) {
        if (traced)
            message_debug_unwind(msg_stack_current());
        outlet_overflow(x);
        return 0;
    }
    outlet_deliver(x->connections, traced, message);
    if (traced)
        message_debug_pop_outlet(msg_stack_current(), x);
    return 1;
}

template <class Message>
__attribute__((noinline)) long outlet_send_to_all(outlet* x, Message message) {
    outlet_send send; // not a SendMark: the outer send stays in a register
    outlet_send* outer = outlet_beginsend(&send, x);
    // Jumps take most of the time here. So the loop stands in one line of the cache, and what is
    // rare leaves it for good: the jump back is then the only one that the processor has to
    // predict.
    dll* c = x->connections;
    asm(".p2align 6");
    while (c) {
        if (RARELY(s_outlet_insideoverflow.load(std::memory_order_relaxed)) || RARELY(!c->target) ||
            RARELY(c->flags)) {
            outlet_deliver(c, false, message);
            break;
        }
        message.deliver(c, 0);
        c = c->next;
    }
    outlet_endsend(outer);
    return 1;
}

// Delivers a message to every connection of an outlet. A Message has selector(), count() and
// atoms(room for one) for those who watch, traced() as the debugger names it, and
// deliver(connection, watched), which announces the message when `watched` isn't 0 and calls the
// target.
template <bool cached, class Message> inline long outlet_send_message(outlet* x, Message message) {
    if (RARELY(!x))
        return 0;
    char here;
    outlet_thread& thread = s_outlet_thread;
    if (RARELY(__atomic_load_n(&g_outlet_switches.any, __ATOMIC_RELAXED)) ||
        RARELY(__atomic_load_n(&x->flags, __ATOMIC_RELAXED) & OUTLET_DISABLED) ||
        RARELY(OwnerSends::may_be_in_proxy(x->owner)) || RARELY(&here <= thread.stack_limit))
        return outlet_send_watched<cached>(x, message);

    // Most outlets have one connection. Nothing is read after its delivery, so the send needs no
    // frame: others only have to know that one is on its way.
    dll* only = x->connections;
    if (!only || only->next || RARELY(only->flags) || RARELY(!only->target))
        return outlet_send_to_all(x, message);
    if (thread.sends) {
        message.deliver(only, 0);
    } else {
        thread.sends = &g_outlet_frameless;
        message.deliver(only, 0);
        outlet_endsend(nullptr);
    }
    return 1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
