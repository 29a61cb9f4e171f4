/*
 * Records the messages in progress on a thread as a linked stack, and can hold a sender in
 * mid-message by running the application's event loop from inside the send. An outlet pushes a
 * node with message_debug_push_outlet, fills in a receiver with message_debug_outlet_target, which
 * is where a pause can begin, and ends with message_debug_pop_outlet. During a pause
 * msg_stack_traceloop waits until a command such as msg_debug_step makes the loop quit. The stacks
 * belong to threads, but the flags that steer stepping and aborting are shared by them all and are
 * reset when a stack runs empty.
 */
#include "kernel/messaging/debugger.h"

#include "kernel/attributes/values.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <utility>

int8_t g_msg_debug_intraceloop;

static bool s_stepping;     // every delivery pauses, until the stack is empty
static bool s_ignorebreaks; // the user continued by switching tracing off
static bool s_abort;        // the application quit while paused: nothing more is sent
static bool s_continued;    // the pause ended by a command

// Also tells msg_stack_init whether its work is done: null until then.
static _hashtab* s_stacks; // by thread
static zubclass* s_stack_class;
static zubclass* s_node_class;
static zubclass* s_stats_class;

// Longer lists are cut when recorded: of 300 atoms a node keeps the first 256.
constexpr long most_arguments = 256;

struct msg_stack_stats {
    object header;
    symbol* classname;
    symbol* selector;
    int64_t count;
    atom arguments[4];
};

// Nodes.

msg_stack_node* msg_stack_node_new(void* destination, symbol* selector, long argc,
                                   const atom* argv) {
    // A new node counts on object_alloc for cleared fields: arguments, source and the links are
    // not all set here, yet later code tests them against null.
    msg_stack_node* x = (msg_stack_node*)object_alloc(s_node_class);
    if (!x)
        return nullptr;
    // A push from an outlet passes null here, since the receiver is not known until a connection
    // is followed.
    x->destination = destination ? (object*)receiving_object(destination) : nullptr;
    x->selector = selector;
    long count = std::clamp(argc, 0L, most_arguments);
    // The atoms are copied so that the node doesn't depend on the sender's array. If the
    // allocation fails, count stays 0, so it never promises more atoms than arguments holds.
    if (count && (x->arguments = (atom*)sysmem_newptr(count * sizeof(atom)))) {
        atom_copy(count, argv, x->arguments);
        x->count = count;
    }
    return x;
}

static void msg_stack_node_free(msg_stack_node* x) {
    sysmem_freeptr(x->arguments);
}

long msg_stack_node_getsize(msg_stack_node* node) {
    long size = 0;
    // The node itself counts. With three nodes on the stack, the base gives 3, the middle one 2,
    // and null gives 0.
    for (; node; node = node->above)
        ++size;
    return size;
}

msg_stack_node* msg_stack_node_getindex(msg_stack_node* node, long n) {
    // Zero or a negative n gives the node itself, and going past the top gives null: from the base
    // of three nodes, 2 reaches the top and 3 finds nothing.
    while (node && n-- > 0)
        node = node->above;
    return node;
}

object* msg_stack_node_getsrc(msg_stack_node* node) {
    return node->source;
}

object* msg_stack_node_getdst(msg_stack_node* node) {
    return node->destination;
}

static void* node_patcher(msg_stack_node* node) {
    if (!node->destination)
        return nullptr;
    void* const patcher = patcher_around(node->destination);
    // When nothing is found around the receiver, it is asked for a "patcher" attribute of its own.
    return patcher ? patcher : object_attr_getobj(node->destination, gensym("patcher"));
}

// Attributes.

static long answer(long count, const atom* from, long* argc, atom** argv) {
    // The copy waits for success, because only then can *argv be written; a failure goes back to
    // whoever asked for the attribute.
    const long failed = attr_atoms_out(count, argc, argv);
    if (!failed)
        atom_copy(*argc, from, *argv);
    return failed;
}

static long answer_sym(symbol* value, long* argc, atom** argv) {
    atom a;
    // Null stands for a missing sender, receiver or patcher name, and the reader still gets a
    // symbol to show.
    atom_setsym(&a, value ? value : gensym("<none>"));
    return answer(1, &a, argc, argv);
}

static long msg_stack_node_getclasssym(msg_stack_node* x, void* attr, long* argc, atom** argv) {
    return answer_sym(x->destination ? object_classname(x->destination) : nullptr, argc, argv);
}

static long msg_stack_node_getsenderclasssym(msg_stack_node* x, void* attr, long* argc,
                                             atom** argv) {
    return answer_sym(x->source ? object_classname(x->source) : nullptr, argc, argv);
}

static long msg_stack_node_getarguments(msg_stack_node* x, void* attr, long* argc, atom** argv) {
    return answer(x->count, x->arguments, argc, argv);
}

static long msg_stack_node_getpatchersym(msg_stack_node* x, void* attr, long* argc, atom** argv) {
    void* patcher = node_patcher(x);
    return answer_sym(patcher ? object_attr_getsym(patcher, gensym("name")) : nullptr, argc, argv);
}

// The attribute is declared as an atom, not a symbol or a long, because the answer may be either:
// the watchpoint's number, or ps_ when there is none.
static long msg_stack_node_getbreakpoint(msg_stack_node* x, void* attr, long* argc, atom** argv) {
    atom a;
    if (x->watchpoint)
        atom_setlong(&a, x->watchpoint);
    else
        atom_setsym(&a, ps_);
    return answer(1, &a, argc, argv);
}

// With a null getter the value is read straight from the node at offset, as for "messagesym"; the
// others compute theirs and pass offset 0. Both flags make the attribute read-only.
static void add_attribute(const char* name, symbol* type, method getter, long offset,
                          const char* label) {
    long flags = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET;
    class_addattr(s_node_class, attr_offset_new(name, type, flags, getter, nullptr, offset));
    atom text;
    atom_setsym(&text, g_upcalls.gensym_tr(label));
    class_attr_addattr_atoms(s_node_class, name, "label", common_sym(symbol), 0, 1, &text);
}

// Stacks.

static msg_stack* msg_stack_new() {
    msg_stack* x = (msg_stack*)object_alloc(s_stack_class);
    if (x)
        systhread_mutex_new(&x->mutex, SYSTHREAD_MUTEX_NORMAL);
    return x;
}

static void msg_stack_free(msg_stack* x) {
    systhread_mutex_free(x->mutex);
}

// A thread's stack is made the first time the thread asks for it and found in the table from then
// on. Null means that it could not be allocated.
msg_stack* msg_stack_current() {
    msg_stack_init();
    systhread* thread = systhread_self();
    void* stack = nullptr;
    hashtab_lookup(s_stacks, (symbol*)thread, &stack);
    if (!stack) {
        msg_stack* made = msg_stack_new();
        if (!made)
            return nullptr;
        made->thread = thread;
        hashtab_store(s_stacks, (symbol*)thread, made);
        // The stack gets its name at once, whether or not it has clients; nodes get one only if
        // there are clients when they are pushed.
        object_register(gensym("stack"), symbol_unique(), made);
        stack = made;
    }
    return (msg_stack*)stack;
}

long msg_stack_addclient(msg_stack* stack) {
    // Must be balanced by msg_stack_removeclient. A node pushed before the first client came stays
    // without a name.
    ++stack->client_count;
    return 0;
}

long msg_stack_removeclient(msg_stack* stack) {
    --stack->client_count;
    return 0;
}

msg_stack_node* msg_stack_getstackbase(msg_stack* stack) {
    return stack->base;
}

msg_stack_node* msg_stack_getstacktop(msg_stack* stack) {
    return stack->top;
}

static void tell_clients(msg_stack* stack) {
    if (stack->client_count > 0)
        object_notify(stack, gensym("modified"), nullptr);
}

// The node is built and named before the lock is taken, so the mutex is held just for the
// relinking. If allocation fails, the stack is left as it was.
msg_stack_node* msg_stack_push(msg_stack* stack, void* destination, symbol* selector, long argc,
                               const atom* argv) {
    msg_stack_node* node = msg_stack_node_new(destination, selector, argc, argv);
    if (!node)
        return nullptr;
    if (stack->client_count > 0)
        object_register(gensym("stack"), symbol_unique(), node);
    systhread_mutex_lock(stack->mutex);
    // On an empty stack the node becomes both base and top; otherwise the old top points up to it.
    node->below = stack->top;
    (stack->top ? stack->top->above : stack->base) = node;
    stack->top = node;
    systhread_mutex_unlock(stack->mutex);
    return node;
}

void msg_stack_pop(msg_stack* stack) {
    // The node is unlinked under the lock and freed after it. Popping the last node leaves base
    // and top null, and popping an empty stack does nothing.
    systhread_mutex_lock(stack->mutex);
    msg_stack_node* node = stack->top;
    if (node) {
        stack->top = node->below;
        (stack->top ? stack->top->above : stack->base) = nullptr;
    }
    systhread_mutex_unlock(stack->mutex);
    if (node)
        freeobject(node);
}

long msg_stack_contains_object(void* x) {
    msg_stack* stack = msg_stack_current();
    if (!x || !stack || !stack->base)
        return 0;
    // Of the senders, just the first one is compared; above it an object counts when it is a
    // receiver.
    if (stack->base->source == x)
        return 1;
    for (msg_stack_node* node = stack->base; node; node = node->above)
        if (node->destination == x)
            return 1;
    return 0;
}

long msg_stack_objectcount() {
    msg_stack* stack = msg_stack_current();
    return stack ? msg_stack_node_getsize(stack->base) : 0;
}

msg_stack_stats* msg_stack_stats_new(void* x, symbol* selector, long argc, const atom* argv) {
    msg_stack_init();
    msg_stack_stats* stats = (msg_stack_stats*)object_alloc(s_stats_class);
    if (!stats)
        return nullptr;
    stats->classname = object_classname(x);
    stats->selector = selector;
    // The count is the full one although four atoms at most are stored: a message of six gives
    // count 6 and the first four. Readers must not index arguments by count alone.
    stats->count = argc;
    atom_copy(std::clamp(argc, 0L, 4L), argv, stats->arguments);
    return stats;
}

// There is nothing to release, as the atoms lie inside the object itself.
static void msg_stack_stats_free(msg_stack_stats* x) {
}

// Called on each request for the current stack, so after the first time it returns at once.
void msg_stack_init() {
    if (s_stacks)
        return;
    symbol* sym = common_sym(symbol);
    s_stack_class =
        class_new("msg_stack", nullptr, (method)msg_stack_free, sizeof(msg_stack), nullptr, 0);
    class_addmethod(s_stack_class, (method)msg_stack_getstackbase, "getstackbase", ATYPE_CANT, 0);
    class_addmethod(s_stack_class, (method)msg_stack_getstacktop, "getstacktop", ATYPE_CANT, 0);
    class_addmethod(s_stack_class, (method)msg_stack_addclient, "addclient", ATYPE_CANT, 0);
    class_addmethod(s_stack_class, (method)msg_stack_removeclient, "removeclient", ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_stack_class);

    s_node_class = class_new("msg_stack_node", nullptr, (method)msg_stack_node_free,
                             sizeof(msg_stack_node), nullptr, 0);
    class_addmethod(s_node_class, (method)msg_stack_node_getsize, "getsize", ATYPE_CANT, 0);
    class_addmethod(s_node_class, (method)msg_stack_node_getindex, "getindex", ATYPE_CANT, 0);
    class_addmethod(s_node_class, (method)msg_stack_node_getsrc, "getsrc", ATYPE_CANT, 0);
    class_addmethod(s_node_class, (method)msg_stack_node_getdst, "getdst", ATYPE_CANT, 0);
    add_attribute("classsym", sym, (method)msg_stack_node_getclasssym, 0, "Target Class");
    add_attribute("messagesym", sym, nullptr, offsetof(msg_stack_node, selector), "Message Name");
    add_attribute("arguments", common_sym(atom), (method)msg_stack_node_getarguments, 0,
                  "Message Arguments");
    add_attribute("patchersym", sym, (method)msg_stack_node_getpatchersym, 0, "Patcher Name");
    add_attribute("breakpoint", common_sym(atom), (method)msg_stack_node_getbreakpoint, 0,
                  "Watchpoint Number");
    add_attribute("senderclasssym", sym, (method)msg_stack_node_getsenderclasssym, 0,
                  "Sender Class");
    class_register(common_sym(nobox), s_node_class);

    s_stats_class = class_new("msg_stack_stats", nullptr, (method)msg_stack_stats_free,
                              sizeof(msg_stack_stats), nullptr, 0);
    class_register(common_sym(nobox), s_stats_class);

    // Lets code that knows this name fetch the function through the symbol, without linking to it.
    gensym("__MSG_STACK_CURRENT__")->thing = (void*)msg_stack_current;
    // Set after the classes are registered, because a non-null table makes later calls skip the
    // set-up.
    s_stacks = hashtab_new(0);
    hashtab_flags(s_stacks, KFLAG_REF);
}

// The pause.

static void* application() {
    return common_sym(zubapplication)->thing;
}

// Finds the cord from the node's sender, outlet number and receiver, so these must be filled in
// first. It also reveals the sender and starts the cord pulsating; the caller has to stop that.
void* msg_stack_node_hilite(msg_stack_node* node) {
    void* patcher = node ? node_patcher(node) : nullptr;
    if (!patcher)
        return nullptr;
    void* cord = object_method(patcher, gensym("linefromobjects"), node->source, node->destination,
                               (long)node->outlet_number, node->inlet_number);
    if (!cord)
        return nullptr;
    g_upcalls.object_reveal(node->source, 1);
    atom on;
    atom_setlong(&on, 1);
    object_method_typed(cord, gensym("pulsate"), 1, &on, nullptr);
    // A cord without a wiretap leaves the node's watchpoint as it was.
    if (void* wiretap = object_attr_getobj(cord, gensym("wiretap")))
        node->watchpoint = object_attr_getlong(wiretap, gensym("id"));
    return cord;
}

// Keeps low-priority work running during a pause.
static void msg_stack_poll(msg_stack* stack, sysqelem* element) {
    // Each run queues the element again, so it keeps coming round until msg_stack_traceloop clears
    // the flag.
    if (g_msg_debug_intraceloop)
        sysqelem_set(element);
}

long msg_debug_pauses() {
    return (g_zub_target_flags & EDITION_PRODUCT_FOLDERS) != 0;
}

// Returns when the event loop ends, and only then does the interrupted message go on. Where
// pausing isn't supported or there is no application, it returns at once and the message isn't
// held up.
static void msg_stack_traceloop(msg_stack* stack) {
    void* app = application();
    if (!msg_debug_pauses() || !app)
        return;
    void* poll = object_new(common_sym(nobox), gensym("sysqelem"), stack, (void*)msg_stack_poll);
    if (poll)
        sysqelem_set((sysqelem*)poll);
    if (void* zub = gensym("zub")->thing) {
        atom arguments[2];
        atom_setlong(&arguments[0], 0);
        atom_setlong(&arguments[1], 1);
        object_method_typed(zub, gensym("showdebugger"), 2, arguments, nullptr);
    }
    // One break turns stepping on, so the deliveries that follow pause too, even on cords without
    // a watchpoint.
    s_stepping = true;
    g_msg_debug_intraceloop = 1;
    s_continued = false;
    // Clients hear of the pause after the flags are set, so msg_debug_canstep already answers yes
    // if they ask.
    tell_clients(stack);
    sysqelem_dequeue();
    const ObjectWatch cord(msg_stack_node_hilite(stack->top)); // the user may delete it
    object_method(app, gensym("run"));
    // The loop ended without msg_debug_step, so the application itself is quitting: the rest of
    // the message is to be dropped, not delivered.
    if (!s_continued) {
        s_stepping = false;
        s_abort = true;
    } else if (cord.x) {
        object_method_typed(cord.x, gensym("pulsate"), 0, nullptr, nullptr);
    }
    // Cleared before the poll element is freed, so that the element no longer queues itself.
    g_msg_debug_intraceloop = 0;
    if (poll)
        freeobject(poll);
    sched_triggerscheddequeue();
}

void msg_debug_step() {
    if (!g_msg_debug_intraceloop || !application())
        return;
    // Set before the loop is told to quit, or the end of the pause would be taken for the
    // application quitting. Stepping stays on, so the next delivery pauses again.
    s_continued = true;
    object_method(application(), gensym("quit"), 0);
}

void msg_debug_autocontinue() {
    if (!msg_debug_canstep())
        return;
    // With stepping off and breaks ignored, the messages under way finish without another pause.
    // Tracing itself is switched off later, in message_debug_pop_outlet, once the stack is empty.
    s_stepping = false;
    s_ignorebreaks = true;
    msg_debug_step();
}

long msg_debug_canstep() {
    return g_msg_debug_intraceloop && s_stepping;
}

long msg_debug_canpause() {
    return g_msg_debug_tracing && msg_stack_objectcount() > 0;
}

// What outlets call.

long message_debug_watches() {
    return systhread_ismainthread() || !scheduler_any_threads_possible();
}

long message_debug_isaborting() {
    return s_abort;
}

// Nonzero tells the outlet not to send. During a pause this drops what objects try to send from
// within the event loop, and leaves the stack alone.
long message_debug_drops(object* owner, long outermost) {
    if (s_abort) {
        // The outermost send ends the abort: it is still dropped itself, but the next message goes
        // out again.
        if (outermost)
            s_abort = false;
        msg_stack* stack = msg_stack_current();
        // Takes away the owner's node if it is on top; a node of another sender stays.
        if (stack && stack->top && stack->top->source == owner)
            msg_stack_pop(stack);
        return 1;
    }
    return g_msg_debug_intraceloop;
}

long outlet_ordinal(outlet* x) {
    long n = 0;
    // The third outlet of an object gives 2. An outlet without an owner starts the walk at itself
    // and gives 0.
    for (outlet* o = x->owner ? x->owner->outlets : x; o && o != x; o = o->next)
        ++n;
    return n;
}

long message_debug_push_outlet(msg_stack* stack, outlet* x, symbol* selector, long argc,
                               atom* argv) {
    msg_stack_node* node = stack ? msg_stack_push(stack, nullptr, selector, argc, argv) : nullptr;
    if (node) {
        node->source = x->owner;
        node->outlet_number = outlet_ordinal(x);
    }
    return 0;
}

long message_debug_outlet_target(msg_stack* stack, void* ignored, dll* connection) {
    if (!stack)
        return 0;
    systhread_mutex_lock(stack->mutex);
    msg_stack_node* top = stack->top;
    systhread_mutex_unlock(stack->mutex);
    if (!top)
        return 0;
    // One node serves all the receivers of an outlet: with three cords, its destination is
    // overwritten three times between push and pop.
    top->destination = (object*)receiving_object(connection->target);
    tell_clients(stack);
    // After msg_debug_autocontinue a cord marked to break no longer pauses, as breaks are ignored
    // and stepping is off.
    if ((connection->flags & DLL_BREAK && !s_ignorebreaks) || s_stepping)
        msg_stack_traceloop(stack);
    tell_clients(stack);
    return 0;
}

long message_debug_pop_outlet(msg_stack* stack, outlet* x) {
    if (!stack)
        return 0;
    msg_stack_pop(stack);
    tell_clients(stack);
    // Messages further down are still in progress, so the stepping state has to last until they
    // are done.
    if (stack->top)
        return 0;
    s_stepping = s_abort = false;
    // Reads and clears the request in one go, so that tracing is switched off once and breaks
    // count again when it is next turned on.
    if (std::exchange(s_ignorebreaks, false) && g_msg_debug_tracing) {
        g_msg_debug_tracing = false;
        g_upcalls.wiretap_redraw();
        g_upcalls.zub_unlockoverdrive(nullptr, 0);
    }
    return 0;
}

void message_debug_unwind(msg_stack* stack) {
    // Empties the whole stack without telling the clients; a null stack is accepted.
    while (stack && stack->top)
        msg_stack_pop(stack);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
