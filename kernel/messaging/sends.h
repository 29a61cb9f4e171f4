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

struct outlet_send {
    outlet* from; // null once it was freed
    outlet_send* outer;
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
};

#define OUTLET_STACK_UNKNOWN ((char*)UINTPTR_MAX)

extern thread_local constinit outlet_thread s_outlet_thread
    __attribute__((tls_model("initial-exec"), visibility("hidden")));

// One for each thread that unwinds after an overflow, and one for each patcher whose outlets are
// disabled since. While it is 0, nobody looks further.
extern std::atomic<int32_t> s_outlet_insideoverflow __attribute__((visibility("hidden")));

extern zubclass* s_inlet_class __attribute__((visibility("hidden")));
extern zubclass* s_outlet_class __attribute__((visibility("hidden")));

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

// While something overflowed: whether this send has to stop.
bool outlet_isstopped(outlet* x);

// An outlet leaves memory.
void outlet_forget(outlet* x);

// The outlet's own list and type, also while they are replaced.
dll** outlet_connections(outlet* x);
symbol* outlet_owntype(outlet* x);
}

// Marks a send for as long as it lasts.
class SendFrame {
public:
    explicit SendFrame(outlet* x)
        : thread(s_outlet_thread), send{x, thread.sends}, owner(x->owner), inlet(0) {
        thread.sends = &send;
        // What comes back to the owner from here comes to its leftmost inlet, not to the inlet
        // whose message it is handling.
        if (owner && RARELY(header_class(owner)->flags & CLASS_FLAG_PROXIES))
            inlet = proxy_enteroutlet_formaster(owner);
    }
    ~SendFrame() {
        if (RARELY(inlet))
            proxy_exitoutlet_formaster(owner, inlet);
        thread.sends = send.outer;
        if (RARELY(thread.unfinished) && !send.outer)
            outlet_thread_finish();
    }
    SendFrame(const SendFrame&) = delete;
    SendFrame& operator=(const SendFrame&) = delete;

    outlet* from() const { return send.from; }
    bool outermost() const { return !send.outer; }

private:
    outlet_thread& thread;
    outlet_send send;
    object* owner; // may be freed meanwhile
    long inlet;
};

// Tells those who watch a connection that a message is about to cross it. False when it must not.
template <class Message> bool outlet_announce(dll* c, bool watched, Message& message) {
    if (c->flags & DLL_MONITOR) {
        atom room;
        dll_notify(c, ps_monitor, message.selector(), message.count(), message.atoms(&room));
    }
    if (watched && c->target) {
        message_debug_outlet_target(msg_stack_current(), nullptr, c);
        if (message_debug_isaborting())
            return false;
    }
    return c->target; // the watcher may have unplugged it
}

// Delivers a message to every connection of an outlet. A Message has selector(), count() and
// atoms(room for one) for those who watch, traced() as the debugger names it, and
// deliver(connection, watched), which announces the message and calls the target.
template <bool cached, class Message> inline long outlet_send_message(outlet* x, Message message) {
    if (RARELY(!x || x->flags & OUTLET_DISABLED))
        return 0;
    if (cached && RARELY(g_outlet_cache)) {
        atom room;
        outlet_cache(x, message.selector(), message.count(), message.atoms(&room));
    }
    if (RARELY(s_outlet_insideoverflow.load(std::memory_order_relaxed)) && outlet_isstopped(x))
        return 0;

    SendFrame frame(x);
    bool watched = false;
    if (RARELY(g_msg_debug_tracing) && message_debug_watches()) {
        if (message_debug_drops(x->owner, frame.outermost()))
            return 0;
        watched = true;
        atom room;
        message_debug_push_outlet(msg_stack_current(), x, message.traced(), message.count(),
                                  message.atoms(&room));
    }
    char* position = (char*)__builtin_frame_address(0);
    if (RARELY(position <= s_outlet_thread.stack_limit) && outlet_outofstack(position)) {
        if (watched)
            message_debug_unwind(msg_stack_current());
        outlet_overflow(x);
        return 0;
    }
    for (dll* c = x->connections; c; c = c->next) {
        if (RARELY(!c->target))
            continue;
        message.deliver(c, watched);
        if (RARELY(watched) && message_debug_isaborting())
            break;
        if (RARELY(s_outlet_insideoverflow.load(std::memory_order_relaxed)) &&
            outlet_isstopped(frame.from()))
            break;
    }
    if (RARELY(watched))
        message_debug_pop_outlet(msg_stack_current(), x);
    return 1;
}
