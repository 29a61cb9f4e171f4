// Messages sent on behalf of the grab object: the receiver answers through the grab object's cords.
#include "kernel/messaging/sends.h"
#include "zub/post.h"
#include "zub/typedmess.h"

constexpr long redirections_capacity = 60;

// Where the outlet's own connections are kept while a message runs that replaced them. Messages
// nest: the oldest entry holds them.
static outlet_redirection* find_saved(outlet* x) {
    outlet_redirection* found = nullptr;
    for (outlet_redirections* r = s_outlet_thread.redirections; r; r = r->outer)
        for (long i = 0; i < r->count; ++i)
            if (r->saved[i].from == x)
                found = &r->saved[i];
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

void substmess(void* receiver, outlet* stop, outlet* grab, symbol* selector, short argc,
               atom* argv) {
    if (!receiver || !grab)
        return;
    SendMark mark(grab); // keeps broken connections in memory until the lists are restored
    outlet_redirection saved[redirections_capacity];
    outlet_redirections all = {saved, 0, s_outlet_thread.redirections};
    outlet* x = header_class(receiver)->tiny ? nullptr : ((object*)receiver)->outlets;
    for (outlet* g = grab; x && g && g != stop && all.count < redirections_capacity;
         x = x->next, g = g->next) {
        saved[all.count++] = {x, x->connections, x->type};
        x->connections = g->connections;
        x->type = g->type;
    }
    s_outlet_thread.redirections = &all;

    typedmess(receiver, selector, argc, argv);

    s_outlet_thread.redirections = all.outer;
    for (long i = 0; i < all.count; ++i) {
        if (outlet* from = saved[i].from) {
            from->connections = saved[i].connections;
            from->type = saved[i].type;
        }
    }
}

namespace {

struct GrabMessage {
    outlet* through; // the outlet after whose receivers `grab` is wired
    outlet* grab;
    symbol* name;
    short argc;
    atom* argv;

    symbol* selector() const { return name; }
    symbol* traced() const { return name; }
    long count() const { return argc; }
    atom* atoms(atom*) const { return argv; }

    // Nobody but the debugger watches.
    bool announce(dll* c, uint64_t watched) const {
        if (!(watched & OUTLET_TRACED))
            return true;
        message_debug_outlet_target(msg_stack_current(), nullptr, c);
        return !message_debug_isaborting() && c->target;
    }

    void deliver(dll* c, uint64_t watched) const {
        void* receiver = receiving_object(c->target);
        if (!header_alive(receiver))
            error("grab: can only connect to leftmost inlet");
        else if (announce(c, watched))
            substmess(receiver, through, grab, name, argc, argv);
    }
};

struct FanMessage : GrabMessage {
    // Whoever listens without an outlet has no cords to answer through.
    void deliver(dll* c, uint64_t watched) const {
        if (is_outlet(c->target) && announce(c, watched))
            outlet_substmess((outlet*)c->target, grab, name, argc, argv);
    }
};
} // namespace

long outlet_substmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv) {
    return outlet_send_message<false>(x, GrabMessage{x, grab, selector, argc, argv});
}

long outlet_fanmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv) {
    return outlet_send_message<false>(x, FanMessage{{x, grab, selector, argc, argv}});
}
