// Inlets that tell their object through which of them a message came.
#include "kernel/messaging/sends.h"
#include "kernel/object/typedmess.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/inlet.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/typedmess.h"

#include <atomic>

static zubclass* s_proxy_class;

// A message on its way through a proxy. Handling it may free the proxy, or its owner.
struct proxy_delivery {
    proxy* active; // null once it was freed
    object* owner;
    // Null if the proxy had no inlet, or once that owner was freed; delivery_to then finds
    // nothing.
    object* inlet_owner;
    long number;         // of the inlet; 0 while the owner sends
    long* current_inlet; // the owner's variable, null once the owner was freed
    // What the variable held before, so that nested deliveries to one owner unwind to the outer
    // number.
    long saved;
    proxy_delivery* outer;
};

#define s_proxy_active s_outlet_thread.proxy

// Keeps a delivery on the stack while the owner's method runs. The entries form a chain per
// thread, innermost first, which proxy_free and proxy_forgetowner search to clear pointers to what
// is gone.
class ProxyDelivery {
    // Two threads may deliver to one owner; the last one wins.
    static std::atomic_ref<long> shared(long* variable) { return std::atomic_ref(*variable); }
    static constexpr auto relaxed = std::memory_order_relaxed;

public:
    explicit ProxyDelivery(proxy* x)
        : delivery{x,
                   x->owner,
                   x->through ? x->through->owner : nullptr,
                   x->number,
                   x->current_inlet,
                   0,
                   s_proxy_active} {
        if (x->current_inlet) {
            delivery.saved = shared(x->current_inlet).load(relaxed);
            shared(x->current_inlet).store(x->number, relaxed);
        }
        s_proxy_active = &delivery;
    }
    // Works from the copies in delivery and doesn't touch the proxy, which the owner's method may
    // have freed.
    ~ProxyDelivery() {
        s_proxy_active = delivery.outer;
        if (delivery.current_inlet)
            shared(delivery.current_inlet).store(delivery.saved, relaxed);
    }
    ProxyDelivery(const ProxyDelivery&) = delete;
    ProxyDelivery& operator=(const ProxyDelivery&) = delete;

private:
    proxy_delivery delivery;
};

// Walks the whole chain because one owner can have several deliveries under way. The two tests are
// separate, as the proxy's owner and the owner of its inlet needn't be the same object.
void proxy_forgetowner(void* owner) {
    for (proxy_delivery* d = s_proxy_active; d; d = d->outer) {
        if (d->inlet_owner == owner)
            d->inlet_owner = nullptr;
        if (d->owner == owner)
            d->current_inlet = nullptr;
    }
}

// The owner's variable isn't forgotten here, so it still gets its old value back when the delivery
// ends.
void proxy_free(proxy* x) {
    for (proxy_delivery* d = s_proxy_active; d; d = d->outer)
        if (d->active == x)
            d->active = nullptr;
}

// Lets fn through. A null one is reported in the owner's name, and the callers then return null.
static method proxy_method(method fn, proxy* x, symbol* selector) {
    if (!fn)
        object_error(x->owner, "%s doesn't understand \"%s\"", object_classname(x->owner)->name,
                     selector->name);
    return fn;
}

static void* proxy_bang(proxy* x) {
    ProxyDelivery delivery(x);
    method fn = proxy_method(x->bang_method, x, ps_bang);
    return fn ? fn(x->owner) : nullptr;
}

static void* proxy_int(proxy* x, long value) {
    ProxyDelivery delivery(x);
    method fn = proxy_method(x->int_method, x, ps_int);
    return fn ? fn(x->owner, value) : nullptr;
}

static void* proxy_float(proxy* x, double value) {
    ProxyDelivery delivery(x);
    method fn = proxy_method(x->float_method, x, ps_float);
    // The cast gives the exact signature, so the double is passed the way a method with a double
    // parameter takes it.
    return fn ? ((void* (*)(void*, double))fn)(x->owner, value) : nullptr;
}

static void* proxy_forward(proxy* x, symbol* selector, long argc, atom* argv) {
    messlist* entry = typedmess_lookup(x->owner, selector, 0);
    return entry ? typedmess_fun(x->owner, entry, selector, argc, argv) : nullptr;
}

static void* proxy_list(proxy* x, symbol* selector, long argc, atom* argv) {
    ProxyDelivery delivery(x);
    if (x->list_method)
        return x->list_method(x->owner, ps_list, argc, argv);
    return proxy_forward(x, ps_list, argc, argv);
}

static void* proxy_anything(proxy* x, symbol* selector, long argc, atom* argv) {
    ProxyDelivery delivery(x);
    // With bar as map_selector, the message "foo 1 2" calls the owner's bar with foo, 2 and the
    // two atoms.
    if (x->map_selector)
        return object_method(x->owner, x->map_selector, selector, argc, argv);
    return proxy_forward(x, selector, argc, argv);
}

static void proxy_anythingmap(proxy* x, symbol* selector) {
    x->map_selector = selector;
}

// 0 means that the owner takes this type, 1 that it doesn't. Numbers stand in for each other: an
// owner with only a float method gives 0 for list, but 1 for bang.
static long proxy_checkin(proxy* x, symbol* type) {
    if (zgetfn(x->owner, type) || zgetfn(x->owner, ps_anything))
        return 0;
    bool number = type == ps_list || type == ps_float || type == ps_int;
    return !(number && (zgetfn(x->owner, ps_int) || zgetfn(x->owner, ps_float)));
}

void proxy_initclass() {
    if (s_proxy_class)
        return;
    zubclass* c = class_new("proxy", nullptr, (method)proxy_free, sizeof(proxy), nullptr, 0);
    class_addmethod(c, (method)proxy_bang, "bang", 0);
    class_addmethod(c, (method)proxy_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)proxy_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)proxy_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)proxy_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)proxy_anythingmap, "anythingmap", ATYPE_CANT, 0);
    class_addmethod(c, (method)proxy_checkin, "checkin", ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
    s_proxy_class = c;
}

static proxy* proxy_construct(void* owner, long number, long* current_inlet) {
    proxy_initclass();
    proxy* x = (proxy*)object_alloc(s_proxy_class);
    if (!x)
        return nullptr;
    x->owner = (object*)owner;
    x->number = number;
    x->current_inlet = current_inlet;
    // A null method is no error yet: bang, int and float report it on arrival, and proxy_list
    // falls back to a lookup.
    x->int_method = zgetfn(owner, ps_int);
    x->bang_method = zgetfn(owner, ps_bang);
    x->float_method = zgetfn(owner, ps_float);
    x->list_method = zgetfn(owner, ps_list);
    if (current_inlet)
        *current_inlet = 0;
    // The flag is on the class, so it covers all its objects. OwnerSends tests it before it asks
    // for a running delivery.
    int64_t& flags = header_class(owner)->flags;
    if (!(flags & CLASS_FLAG_PROXIES)) // other threads may be reading them
        __atomic_fetch_or(&flags, CLASS_FLAG_PROXIES, __ATOMIC_RELAXED);
    return x;
}

// Takes the inlet just made for the proxy.
static void* proxy_bind(proxy* x, inlet* through) {
    if (through) {
        x->through = through;
        return x;
    }
    // Without an inlet the creators return null and leave no proxy behind.
    freeobject(x);
    return nullptr;
}

void* proxy_new(void* owner, long number, long* current_inlet) {
    proxy* x = proxy_construct(owner, number, current_inlet);
    return x ? proxy_bind(x, inlet4(owner, x, nullptr, nullptr)) : nullptr;
}

void* proxy_append(void* owner, long number, long* current_inlet) {
    proxy* x = proxy_construct(owner, number, current_inlet);
    return x ? proxy_bind(x, inlet_append(owner, x, nullptr, nullptr)) : nullptr;
}

void* proxy_insert(void* owner, long number, long* current_inlet, void* previous) {
    proxy* x = proxy_construct(owner, number, current_inlet);
    inlet* before = previous ? ((proxy*)previous)->through : nullptr;
    return x ? proxy_bind(x, inlet_insert_after(owner, x, nullptr, nullptr, before)) : nullptr;
}

// Here a null inlet is no failure: the proxy can get one later from proxy_setinletptr.
void* proxy_new_forinlet(void* owner, long number, long* current_inlet, void* through) {
    proxy* x = proxy_construct(owner, number, current_inlet);
    if (x) {
        x->through = (inlet*)through;
        if (through)
            inlet_to(x->through, x);
    }
    return x;
}

void* proxy_setinletptr(void* p, void* through) {
    proxy* x = (proxy*)p;
    inlet* old = x->through;
    // The old inlet leads straight to the owner again. This comes first because old and new may be
    // the same inlet, which must end up leading to the proxy.
    if (old)
        inlet_to(old, x->owner);
    x->through = (inlet*)through;
    if (through)
        inlet_to(x->through, x);
    return old;
}

void* proxy_getinletptr(void* x) {
    return ((proxy*)x)->through;
}

void proxy_delete(void* x) {
    if (!x)
        return;
    // The inlet goes first, while the proxy that it leads to still exists.
    inlet_delete(((proxy*)x)->through);
    freeobject(x);
}

// The running delivery, when its proxy serves an inlet of the owner.
static proxy_delivery* delivery_to(void* owner) {
    // Only the innermost delivery counts. If A, while handling a message from its proxy, causes
    // one through a proxy of B, proxy_getinlet(A) is 0 until that one is done.
    proxy_delivery* d = s_proxy_active;
    return d && d->active && d->inlet_owner == owner ? d : nullptr;
}

long proxy_getinlet(void* owner) {
    proxy_delivery* d = delivery_to(owner);
    return d ? d->number : 0;
}

// Hides the inlet number while the owner sends: for inlet 2 this returns 2, and proxy_getinlet
// gives 0 until proxy_exitoutlet_formaster puts the 2 back. The variable behind current_inlet
// keeps its value.
long proxy_enteroutlet_formaster(void* owner) {
    proxy_delivery* d = delivery_to(owner);
    if (!d)
        return 0;
    long number = d->number;
    d->number = 0;
    return number;
}

void proxy_exitoutlet_formaster(void* owner, long saved) {
    // Looked up again, as the send may have freed the proxy or the owner; the owner's address is
    // only compared. A saved 0 needs no restoring.
    proxy_delivery* d = saved ? delivery_to(owner) : nullptr;
    if (d)
        d->number = saved;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
