#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"

#include <string>
#include <unordered_map>
#include <vector>

namespace {

struct plain {
    object ob;
    long heard;
};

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

struct counting : listener {
    long heard = 0;
    void changed(symbol* message) override { ++heard; }
};

template <int clients> void call_listeners(benchmark::State& state) {
    static std::vector<listener*> all = [] {
        std::vector<listener*> made;
        for (int i = 0; i < clients; ++i)
            made.push_back(new counting);
        return made;
    }();
    for (auto _ : state) {
        benchmark::DoNotOptimize(all.data());
        for (size_t i = 0; i < all.size(); ++i)
            all[i]->changed(nullptr);
        benchmark::ClobberMemory();
    }
}

std::vector<symbol*>& names() {
    static auto made = [] {
        std::vector<symbol*> all;
        for (int i = 0; i < 10000; ++i) {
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
    for (auto _ : state)
        benchmark::DoNotOptimize(object_findregistered(common_sym(nobox), all[i++ * 31 % 10000]));
}

void find_in_map(benchmark::State& state) {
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

YARDSTICK("object_notify, no client", notify<0>, "an empty vector of listeners", call_listeners<0>,
          10.0);
YARDSTICK("object_notify, 1 client", notify<1>, "a vector of 1 listener", call_listeners<1>, 20.0);
YARDSTICK("object_notify, 100 clients", notify<100>, "a vector of 100 listeners",
          call_listeners<100>, 10.0);
YARDSTICK("object_findregistered among 10,000 names", find_registered, "unordered_map", find_in_map,
          2.0);
