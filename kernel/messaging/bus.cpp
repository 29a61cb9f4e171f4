// A message to all receivers of a name, each on the scheduler that it belongs to.
#include "zub/bus.h"

#include "kernel/messaging/directmessage.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/class.h"
#include "kernel/object/watch.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <limits>
#include <mutex>
#include <string_view>
#include <utility>

// A bus, or one of its peers: the same for the receivers on one scheduler.
struct through {
    object header;
    outlet* out; // receivers are connected to it
    symbol* name;
    // In a bus, one for each user that through_newown served and each send under way. In a peer,
    // one for each connected receiver and each send that is visiting it.
    std::atomic<int32_t> references;
    // Atoms that users of the bus share. The bus owns them, and through_newdata replaces them.
    atom* data;
    int64_t data_count;
    scheduler* sched; // null for the bus itself
    critical_region* pending_region;
    _linklist* pending; // messages waiting for the clock, guarded by pending_region
    // Calls through_sendpending on the peer's scheduler.
    struct clock* timer;
    systhread_rwlock* peers_lock;  // guards the list, and counts that drop to zero
    std::atomic<_linklist*> peers; // null until the first peer; the lock is made before
    qelem* burial;                 // frees a peer on the main thread
};

// A message for receivers on other schedulers. The sender and each list it waits in hold it.
struct through_sendit_data {
    object header;
    symbol* selector;
    int64_t count;
    atom* atoms;
    // Called when the record is freed, so after the last list that held it is done.
    through_completion completion;
    void* argument;
};

// One send on its way to the bus and its peers.
struct through_send {
    scheduler* from; // null on the main thread
    long flags;
    symbol* selector;
    long count;
    atom* atoms;
    through_completion completion;
    void* argument;
    // Made for the first peer that can't be reached at once, then shared by the later ones.
    through_sendit_data* deferred;
};

static void through_sendpending(through* x);

static zubclass* s_through_class;
static zubclass* s_through_sendit_data_class;

// A bus whose last user leaves is unbound from its name while this is held, so nobody finds it
// then.
static std::mutex s_through_names;

static void through_sendit_data_free(through_sendit_data* x) {
    sysmem_freeptr(x->atoms);
    // This is how a sender learns that the last waiting list has let go of its message.
    if (x->completion)
        x->completion(x->argument);
}

static through_sendit_data* through_sendit_data_new(symbol* selector, long count, const atom* atoms,
                                                    through_completion completion, void* argument) {
    // The sender's atoms may be gone when the clock fires, so the record has its own. A message
    // without atoms needs no block.
    atom* copy = count > 0 ? (atom*)sysmem_newptr(count * sizeof(atom)) : nullptr;
    through_sendit_data* x = count > 0 && !copy
                                 ? nullptr
                                 : (through_sendit_data*)object_alloc(s_through_sendit_data_class);
    // The completion isn't called on this path; the send still owes it.
    if (!x) {
        sysmem_freeptr(copy);
        return nullptr;
    }
    if (count > 0)
        atom_copy(count, atoms, copy);
    x->selector = selector;
    x->count = count;
    x->atoms = copy;
    x->completion = completion;
    x->argument = argument;
    return x;
}

// Peers.

static through* through_alloc(scheduler* sched, symbol* name) {
    through* x = (through*)object_alloc(s_through_class);
    if (!x)
        return nullptr;
    // Set before anything can fail, because through_free reads the name even of a half-made
    // record. Fields that are not set here are taken to be zero.
    x->name = name;
    x->sched = sched;
    critical_new(&x->pending_region);
    x->out = outlet_append(x, nullptr, nullptr);
    x->timer = clock_new_withscheduler(x, (method)through_sendpending, sched);
    object_obex_storeflags(x, ps_hash_S, sched, KFLAG_DATA);
    if (x->out && x->timer)
        return x;
    freeobject(x);
    return nullptr;
}

static void through_free(through* x) {
    // The timer goes first, so that it can't start a delivery from a record that is being taken
    // apart.
    if (x->timer)
        freeobject(x->timer);
    qelem_free(x->burial);
    sysmem_freeptr(x->data);
    // A peer has the same name as its bus but isn't bound to it, so freeing a peer must leave the
    // binding alone.
    if (x->name->thing == x)
        x->name->thing = nullptr;
    if (_linklist* peers = x->peers) {
        // Waits for those who are still reading the list.
        systhread_rwlock_wrlock(x->peers_lock);
        freeobject(peers);
        systhread_rwlock_wrunlock(x->peers_lock);
        systhread_rwlock_free(x->peers_lock);
    }
    // Messages that were never delivered are let go with the list, which may set off their
    // completions.
    if (x->pending)
        freeobject(x->pending);
    critical_free(x->pending_region);
}

// Drops a count that isn't the last one.
static bool release_early(through* x) {
    // A count of 3 becomes 2 here, but 1 stays 1 and the answer is false. The last count may only
    // be dropped under the lock that guards finding the record: peers_lock for a peer,
    // s_through_names for a bus. A failed exchange reloads the count, so the loop notices when
    // others have left.
    int32_t count = x->references;
    while (count > 1)
        if (x->references.compare_exchange_weak(count, count - 1))
            return true;
    return false;
}

// No clock of the peer's scheduler may be about to call it.
static void through_bury(through* peer) {
    critical_region* region = scheduler_get_timer_critical(peer->sched);
    critical_enter(region);
    freeobject(peer);
    critical_exit(region);
}

// A thread that runs clocks must not wait for those of another scheduler, which may wait for it.
static void release_peer(through* bus, through* peer) {
    if (release_early(peer))
        return;
    // Between the early try and this lock another receiver may have joined, so the count decides
    // again here. At zero the peer leaves the list under the same lock, and nobody can find it any
    // more.
    systhread_rwlock_wrlock(bus->peers_lock);
    bool last = --peer->references == 0;
    if (last)
        linklist_chuckobject(bus->peers, peer);
    systhread_rwlock_wrunlock(bus->peers_lock);
    if (!last)
        return;
    // On these threads the peer can be freed at once. From elsewhere the qelem hands it to the
    // main thread.
    if (systhread_ismainthread() || scheduler_get() == peer->sched)
        through_bury(peer);
    else if ((peer->burial = qelem_new(peer, (method)through_bury)))
        qelem_set(peer->burial);
}

static long through_findschedfun(through* peer, scheduler* sched) {
    return peer->sched == sched;
}

static through* find_peer(_linklist* peers, scheduler* sched) {
    // Stays null when no peer matches. The caller must hold peers_lock.
    void* peer = nullptr;
    linklist_findfirst(peers, &peer, (method)through_findschedfun, sched);
    return (through*)peer;
}

// The peer comes back without a count of its own, so the pointer is good only while something
// else, such as a connected receiver, keeps the peer.
through* through_findpeer(through* bus, void* sched) {
    _linklist* peers = bus ? bus->peers.load() : nullptr;
    if (!peers)
        return nullptr;
    systhread_rwlock_rdlock(bus->peers_lock);
    through* peer = find_peer(peers, (scheduler*)sched);
    systhread_rwlock_rdunlock(bus->peers_lock);
    return peer;
}

static void send_only(through* x, symbol* selector) {
    x->out->type = selector;
    outlet_setflag(x->out, OUTLET_DIRECTMESSAGE, true);
}

// Peers that are made later copy this setting in retain_peer. Those that exist already keep
// theirs, so it belongs before the first receivers on other schedulers.
void through_setdirectmessage(through* bus, symbol* selector) {
    send_only(bus, selector);
}

// The peer with one more count, made when it is missing. False when the list is busy.
static bool retain_peer(through* bus, scheduler* sched, through** peer) {
    // The lock comes first and the list is published last, because other threads take a list that
    // isn't null as the sign that the lock exists. True with a null peer means that something
    // couldn't be made.
    if (!bus->peers) {
        systhread_rwlock_new(&bus->peers_lock, SYSTHREAD_RWLOCK_LITE);
        _linklist* peers = linklist_new();
        if (!peers)
            return true;
        linklist_flags(peers, KFLAG_REF);
        linklist_readonly(peers, 1);
        bus->peers = peers;
    }
    // Doesn't wait for the lock: through_add passes the refusal on as -1, and its caller can try
    // again.
    if (systhread_rwlock_trywrlock(bus->peers_lock))
        return false;
    *peer = find_peer(bus->peers, sched);
    // Looking and making happen under one write lock, so a scheduler can't get two peers.
    if (!*peer && (*peer = through_alloc(sched, bus->name))) {
        if (bus->out->flags & OUTLET_DIRECTMESSAGE)
            send_only(*peer, bus->out->type);
        linklist_append(bus->peers, *peer);
    }
    // Counted before the lock is released. Otherwise the last receiver could leave in between and
    // take the peer along.
    if (*peer)
        ++(*peer)->references;
    systhread_rwlock_wrunlock(bus->peers_lock);
    return true;
}

// Buses and their receivers.

long name_isprograms(const symbol* name) {
    const std::string_view text = name->name;
    // "#SM" and "##x" are the program's, "#1" and "#a" are not. A lone "#" goes on to the list
    // below and isn't found there.
    if (text.starts_with('#') && text.size() > 1)
        return text[1] == '#' || (text[1] >= 'A' && text[1] <= 'Z');
    constexpr std::string_view others[] = {"__JS_INIT_GLOBAL_VARS__",
                                           "__controller__",
                                           "__newobj_old_object__",
                                           "__patcherbrowser__",
                                           "__pfft~__",
                                           "__poly~__",
                                           "__sxformat__",
                                           "__zubwindow__",
                                           "_presetobj",
                                           "defs",
                                           "inhibit_subpatcher_vis"};
    return std::find(std::begin(others), std::end(others), text) != std::end(others);
}

through* through_new(symbol* name) {
    // Only this entry refuses the program's own names; through_newown accepts them.
    if (!name_isprograms(name))
        return through_newown(name);
    error("%s: already exists", name->name);
    return nullptr;
}

through* through_newown(symbol* name) {
    // Held from the look at the name until it is bound, so two threads can't make two buses for
    // one name.
    std::unique_lock hold(s_through_names);
    if (!name->thing) {
        through* x = through_alloc(nullptr, name);
        if (x) {
            x->references = 1;
            name->thing = x;
        }
        return x;
    }
    // A name may be bound to something other than a bus, so the class is checked before the cast.
    if (looks_like_object(name->thing) && header_class(name->thing) == s_through_class) {
        through* x = (through*)name->thing;
        // Safe from a bus that is just going: through_detach drops the last count under the same
        // lock and unbinds the name there.
        ++x->references;
        return x;
    }
    // Reporting runs other code, which shouldn't find the names locked: this mutex can't be taken
    // twice by one thread.
    hold.unlock();
    error("%s: already exists", name->name);
    return nullptr;
}

void through_detach(through* x) {
    if (!x || release_early(x))
        return;
    std::unique_lock hold(s_through_names);
    // through_newown may have handed the bus out again since release_early gave up; then this is
    // an ordinary count after all.
    if (--x->references)
        return;
    if (x->name->thing == x)
        x->name->thing = nullptr;
    // The name no longer leads to the bus, so freeing it needs no lock, and other names aren't
    // held up meanwhile.
    hold.unlock();
    freeobject(x);
}

outlet* through_getoutlet(through* x) {
    return x->out;
}

symbol* through_getname(through* x) {
    return x->name;
}

// Old atoms are dropped, not copied, and the new ones are not filled in. A count of 0 or less just
// removes them.
atom* through_newdata(through* x, short count) {
    sysmem_freeptr(x->data);
    x->data = count > 0 ? (atom*)sysmem_newptr(count * sizeof(atom)) : nullptr;
    // Follows the block and not the request, so a failed allocation leaves a count of 0 beside the
    // null pointer.
    x->data_count = x->data ? count : 0;
    return x->data;
}

// The atoms still belong to the bus and last until the next through_newdata.
atom* through_getdata(through* x, long* count) {
    *count = x->data_count;
    return x->data;
}

// Without a scheduler the receiver is connected to the bus itself. A result of -1 means that the
// list of peers was busy and nothing was connected.
long through_add(through* bus, void* sched, void* receiver) {
    through* peer = bus;
    if (bus && sched) {
        peer = nullptr;
        if (!retain_peer(bus, (scheduler*)sched, &peer))
            return -1;
    }
    // When outlet_add returns nonzero, the count that retain_peer took is given back, and a peer
    // made just for this receiver goes again.
    if (!peer)
        bug("through_add: peer is NULL!");
    else if (outlet_add(peer->out, receiver) && sched)
        release_peer(bus, peer);
    return 0;
}

void through_rm(through* bus, void* sched, void* receiver) {
    through* peer = sched ? through_findpeer(bus, sched) : bus;
    if (!peer)
        return;
    // Asked before the connection is cut. Only a connected receiver has a count in the peer, and
    // removing a stranger must not use up the count of another.
    bool connected = outlet_getorder(peer->out, receiver) >= 0;
    outlet_rm(peer->out, receiver);
    if (connected && sched)
        release_peer(bus, peer);
}

// Sending.

static void through_sendit(through* x, symbol* selector, long argc, atom* argv) {
    if (!x->out->connections)
        return;
    // The common selectors have outlet calls of their own. An int or float without atoms is sent
    // as 0.
    if (selector == ps_bang)
        outlet_bang(x->out);
    else if (selector == ps_int)
        outlet_int(x->out, argc > 0 ? atom_getlong(argv) : 0);
    else if (selector == ps_float)
        outlet_float(x->out, argc > 0 ? atom_getfloat(argv) : 0);
    else if (selector == ps_list)
        outlet_list(x->out, selector, argc, argv);
    else
        outlet_anything(x->out, selector, argc, argv);
}

static long deliver_pending(through_sendit_data* message, through* x) {
    through_sendit(x, message->selector, message->count, message->atoms);
    return 0;
}

// Runs on the record's scheduler. A receiver may be the last one to leave.
static void through_sendpending(through* x) {
    critical_enter(x->pending_region);
    // Taking the whole list at once means that the region isn't held while receivers run. What
    // they send back here goes into a new list and sets the clock again.
    _linklist* pending = std::exchange(x->pending, nullptr);
    critical_exit(x->pending_region);
    if (!pending)
        return;
    // Keeps the record until the list is done, even if a receiver's leaving frees the peer.
    object_retain(x);
    linklist_funall(pending, (method)deliver_pending, x);
    freeobject(pending);
    object_release(x);
}

static bool through_isreached(const through* x, scheduler* from) {
    // The main thread reaches all receivers directly, and receivers on the bus itself are reached
    // from any thread.
    if (!from || !x->sched || x->sched == from)
        return true;
    // Schedulers that are chained to the global one share its clocks, and so its thread.
    return scheduler_getclkset(x->sched) == scheduler_getclkset(from);
}

static void through_scheduler_senditfun(through* x, through_send* send) {
    if (through_isreached(x, send->from))
        return through_sendit(x, send->selector, send->count, send->atoms);
    // With this flag, receivers on schedulers that can't be reached now miss the message.
    if (send->flags & THROUGH_NODEFER)
        return;
    // One copy serves all peers that have to wait, so the completion runs once however many there
    // are.
    if (!send->deferred)
        send->deferred = through_sendit_data_new(send->selector, send->count, send->atoms,
                                                 send->completion, send->argument);
    if (send->deferred) {
        critical_enter(x->pending_region);
        if (!x->pending)
            x->pending = linklist_new();
        if (x->pending) {
            // This hold belongs to the list and is let go when the list is freed after delivery.
            object_retain(send->deferred);
            linklist_append(x->pending, send->deferred);
        }
        critical_exit(x->pending_region);
    }
    // The clock is to fire when the peer's scheduler reaches the sender's time: a sender at 1000
    // and a peer at 990 give a delay of 10. One firing delivers the whole list, whichever send set
    // the clock.
    double from = 0, to = 0;
    scheduler_gettime(send->from, &from);
    scheduler_gettime(x->sched, &to);
    clock_fdelay(x->timer, from - to);
}

template <class Visit> static void each_peer(through* bus, Visit visit) {
    _linklist* peers = bus->peers;
    if (!peers)
        return;
    // Up to 16 peers need no allocation. If there are more and no memory for them, the visit is
    // limited to 16.
    through* few[16];
    through** all = few;
    systhread_rwlock_rdlock(bus->peers_lock);
    long count = linklist_getsize(peers);
    if (count > std::ssize(few)) {
        all = (through**)sysmem_newptr(count * sizeof(through*));
        if (!all) {
            all = few;
            count = std::ssize(few);
        }
    }
    // A negative result counts as an empty list.
    count = std::max(0L, linklist_makearray(peers, (void**)all, count));
    // The counts keep the peers alive after the lock is released. A read lock is enough: the
    // counts are atomic, and they reach zero only under the write lock.
    for (long i = 0; i < count; ++i)
        ++all[i]->references;
    systhread_rwlock_rdunlock(bus->peers_lock);

    // Not while the lock is held: receivers may leave, and the last one removes its peer.
    for (long i = 0; i < count; ++i) {
        visit(all[i]);
        release_peer(bus, all[i]);
    }
    if (all != few)
        sysmem_freeptr(all);
}

void through_scheduler_sendit_extended(through* bus, void* sched, void* handler, long flags,
                                       symbol* selector, long argc, atom* argv,
                                       through_completion completion, void* argument) {
    if (argc < 0 || argc > std::numeric_limits<short>::max()) {
        error("%s: message too long: %ld atoms", bus->name->name, argc);
        // A completion is owed for a refused message too.
        if (completion)
            completion(argument);
        return;
    }
    through_send send = {systhread_ismainthread() ? nullptr : (scheduler*)sched,
                         flags,
                         selector,
                         argc,
                         argv,
                         completion,
                         argument,
                         nullptr};
    ++bus->references; // a receiver may be its last user
    // Read now, because the bus may be gone after through_detach and the handler still wants the
    // name.
    symbol* name = bus->name;
    // The bus's own receivers come first, then the peers, in the order of their list.
    through_scheduler_senditfun(bus, &send);
    each_peer(bus, [&](through* peer) { through_scheduler_senditfun(peer, &send); });
    through_detach(bus);
    if (handler)
        object_method(handler, gensym("handlesend"), name, selector, argc, argv);
    // Gives up the sender's hold. If the lists are already done with the record, this runs the
    // completion now; otherwise the last of them does. Without a record nothing is waiting, and
    // the completion is called directly.
    if (send.deferred)
        freeobject(send.deferred);
    else if (completion)
        completion(argument);
}

void through_scheduler_sendit(through* bus, void* sched, void* handler, long flags,
                              symbol* selector, long argc, atom* argv) {
    through_scheduler_sendit_extended(bus, sched, handler, flags, selector, argc, argv, nullptr,
                                      nullptr);
}

void through_scheduler_bang(through* bus, void* sched, void* handler, long flags) {
    through_scheduler_sendit(bus, sched, handler, flags, ps_bang, 0, nullptr);
}

void through_scheduler_int(through* bus, void* sched, void* handler, long flags, long value) {
    // Can live on the stack, since a message that has to wait is copied.
    atom a;
    atom_setlong(&a, value);
    through_scheduler_sendit(bus, sched, handler, flags, ps_int, 1, &a);
}

void through_scheduler_float(through* bus, void* sched, void* handler, long flags, double value) {
    atom a;
    atom_setfloat(&a, value);
    through_scheduler_sendit(bus, sched, handler, flags, ps_float, 1, &a);
}

void through_scheduler_list(through* bus, void* sched, void* handler, long flags, symbol* selector,
                            long argc, atom* argv) {
    // Always sent as a list, whatever selector was passed.
    through_scheduler_sendit(bus, sched, handler, flags, ps_list, argc, argv);
}

void through_scheduler_anything(through* bus, void* sched, void* handler, long flags,
                                symbol* selector, long argc, atom* argv) {
    through_scheduler_sendit(bus, sched, handler, flags, selector, argc, argv);
}

void through_fanmess(through* bus, void* sched, outlet* grab, symbol* selector, short argc,
                     atom* argv) {
    const ObjectWatch owner(grab->owner); // a receiver may free it
    auto* const from = systhread_ismainthread() ? nullptr : (scheduler*)sched;
    const auto ask = [&](through* x) {
        // A peer on a scheduler that can't be reached now is skipped, and nothing is queued for
        // it. Once the owner of `grab` is gone, the remaining peers aren't asked either.
        if (owner.x && through_isreached(x, from))
            outlet_fanmess(x->out, grab, selector, argc, argv);
    };
    ++bus->references; // as in a send
    ask(bus);
    each_peer(bus, ask);
    through_detach(bus);
}

void through_bang(through* bus) {
    // The short forms send from the calling thread's scheduler, without a handler and without
    // flags, so receivers elsewhere get the message later.
    through_scheduler_bang(bus, scheduler_get(), nullptr, 0);
}

void through_int(through* bus, long value) {
    through_scheduler_int(bus, scheduler_get(), nullptr, 0, value);
}

void through_float(through* bus, double value) {
    through_scheduler_float(bus, scheduler_get(), nullptr, 0, value);
}

void through_list(through* bus, symbol* selector, long argc, atom* argv) {
    through_scheduler_list(bus, scheduler_get(), nullptr, 0, selector, argc, argv);
}

void through_anything(through* bus, symbol* selector, long argc, atom* argv) {
    through_scheduler_anything(bus, scheduler_get(), nullptr, 0, selector, argc, argv);
}

void through_dblclick(through* bus) {
    object_method(bus, common_sym(dblclick));
}

void through_initclass() {
    if (s_through_class)
        return;
    // Neither class has a constructor: the records come from object_alloc in through_alloc and
    // through_sendit_data_new.
    s_through_sendit_data_class =
        class_new("through_sendit_data", nullptr, (method)through_sendit_data_free,
                  sizeof(through_sendit_data), nullptr, 0);
    zubclass* c = class_new("through", nullptr, (method)through_free, sizeof(through), nullptr, 0);
    class_addmethod(c, (method)through_bang, "bang", 0);
    class_addmethod(c, (method)through_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)through_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)through_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)through_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, method_false, "dblclick", ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
    // Set last, so the check at the top holds back later calls only when both classes have been
    // set up.
    s_through_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
