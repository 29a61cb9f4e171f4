// Telling an object's clients about a change, and finding objects by name.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"

#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Times two services of the object registry: telling attached clients about a change, and finding
// an object by its name. notify sends from one registered object to its clients and is compared
// with broadcaster, which copies its list under a mutex and then calls each listener.
// find_registered and find_in_map ask for the same 10,000 names in the same order, one through the
// registry and the other through an unordered_map filled from it.
struct plain {
    object ob;
    long heard;
};

// Runs in the client, with the client as x. The cast to method in plain_class hides this signature
// from the compiler, so a wrong parameter here would go unnoticed when compiling.
void* hear(plain* x, symbol* name, symbol* message, void* sender, void* data) {
    ++x->heard;
    return nullptr;
}

zubclass* plain_class() {
    static zubclass* made = [] {
        start_kernel();
        zubclass* c = class_new("bench_plain", (method)object_alloc, nullptr, sizeof(plain),
                                nullptr, ATYPE_CANT, 0);
        class_addmethod(c, (method)hear, "notify", ATYPE_CANT, 0);
        class_register(common_sym(nobox), c);
        return c;
    }();
    return made;
}

template <int clients> void notify(benchmark::State& state) {
    // Each value of clients has a static server of its own. Repeated runs of notify<100> therefore
    // find the same 100 clients and attach no more.
    static void* server = [] {
        void* x = object_alloc(plain_class());
        object_register(common_sym(nobox), nullptr, x);
        for (int i = 0; i < clients; ++i)
            object_attach_byptr(object_alloc(plain_class()), x);
        return x;
    }();
    symbol* message = gensym("changed");
    for (auto _ : state)
        object_notify(server, message, nullptr);
}

struct listener {
    virtual ~listener() = default;
    virtual void changed(symbol* message) = 0;
};

// Two kinds, or the compiler sees through the call.
struct counting : listener {
    long heard = 0;
    // noinline keeps the body out of the caller, so telling a listener costs a real call.
    __attribute__((noinline)) void changed(symbol* message) override { ++heard; }
};

struct remembering : listener {
    symbol* last = nullptr;
    __attribute__((noinline)) void changed(symbol* message) override { last = message; }
};

// Listeners may come and go on any thread, also during a call.
struct broadcaster {
    std::mutex lock;
    std::vector<listener*> all;

    void tell(symbol* message) {
        // The listeners are called from a copy, after the lock is released. A listener that takes
        // the lock during changed therefore does not block itself.
        std::vector<listener*> now;
        {
            std::lock_guard hold(lock);
            now = all;
        }
        for (listener* each : now)
            each->changed(message);
    }
};

template <int clients> void broadcast(benchmark::State& state) {
    static broadcaster server;
    // The server is static, so the list is filled on the first run only; with 0 clients it stays
    // empty. Of 100 listeners, numbers 0 and 50 are remembering and the others counting; a single
    // listener is remembering.
    if (server.all.empty())
        for (int i = 0; i < clients; ++i)
            server.all.push_back(i % 50 ? (listener*)new counting : new remembering);
    for (auto _ : state)
        server.tell(nullptr);
}

std::vector<symbol*>& names() {
    static auto made = [] {
        std::vector<symbol*> all;
        for (int i = 0; i < 10000; ++i) {
            // 7919 and 10000 share no factor, so each number from 0 to 9999 comes up exactly once,
            // in scattered order: 0, 7919, 5838. The largest product, 9999 * 7919 = 79,182,081,
            // still fits an int.
            all.push_back(gensym(("name " + std::to_string(i * 7919 % 10000)).c_str()));
            object_register(common_sym(nobox), all.back(), object_alloc(plain_class()));
        }
        return all;
    }();
    return made;
}

void find_registered(benchmark::State& state) {
    const auto& all = names();
    size_t i = 0;
    // Steps of 31 give 0, 31, 62 and so on. As 31 and 10000 share no factor, all names are asked
    // for before one comes again.
    for (auto _ : state)
        benchmark::DoNotOptimize(object_findregistered(common_sym(nobox), all[i++ * 31 % 10000]));
}

void find_in_map(benchmark::State& state) {
    // names() registers the objects before the first of them is looked up, so the map receives the
    // same pointers that the registry returns. All this happens before the timed loop.
    static const auto map = [] {
        std::unordered_map<symbol*, void*> made;
        for (symbol* name : names())
            made[name] = object_findregistered(common_sym(nobox), name);
        return made;
    }();
    const auto& all = names();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.find(all[i++ * 31 % 10000])->second);
}

} // namespace

YARDSTICK("object_notify, no client", notify<0>, "a locked list of no listener", broadcast<0>, 1.0);
YARDSTICK("object_notify, 1 client", notify<1>, "a locked list of 1 listener", broadcast<1>, 1.5);
YARDSTICK("object_notify, 100 clients", notify<100>, "a locked list of 100 listeners",
          broadcast<100>, 1.5);
YARDSTICK("object_findregistered among 10,000 names", find_registered, "unordered_map", find_in_map,
          3.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
