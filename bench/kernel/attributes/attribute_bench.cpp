// Reading and setting attributes by name.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

// Times getting and setting an integer attribute by its symbol, against a hash map that leads from
// the same symbols to accessors with virtual methods. Both ways work on the one mixer that
// made_mixer builds, whose class has an attribute for each element of channels. names() starts the
// kernel and makes the symbols, so it has to run before the class is made. The loops go through
// the names in order and start again after the last.
constexpr int attribute_count = 32; // as many as a small box has

struct mixer {
    // The object header has to stay the first member, so that a pointer to a mixer can be passed
    // as a pointer to an object.
    object ob;
    int64_t channels[attribute_count];
};

const std::vector<symbol*>& names() {
    static const auto made = [] {
        start_kernel();
        std::vector<symbol*> all;
        for (int i = 0; i < attribute_count; ++i)
            all.push_back(gensym(("channel" + std::to_string(i)).c_str()));
        return all;
    }();
    return made;
}

mixer* made_mixer() {
    static mixer* made = [] {
        const auto& all = names();
        zubclass* c = class_new("bench_mixer", (method)object_alloc, nullptr, sizeof(mixer),
                                nullptr, ATYPE_CANT, 0);
        // Each attribute is tied to a fixed place in the struct: channel3 lies 3 * 8 = 24 bytes
        // after the start of channels.
        for (int i = 0; i < attribute_count; ++i)
            class_addattr(c, attr_offset_new(all[i]->name, common_sym(long), 0, nullptr, nullptr,
                                             offsetof(mixer, channels) + i * sizeof(int64_t)));
        class_register(common_sym(nobox), c);
        return (mixer*)object_alloc(c);
    }();
    return made;
}

void get_long(benchmark::State& state) {
    mixer* x = made_mixer();
    const auto& all = names();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(object_attr_getlong(x, all[i++ % attribute_count]));
}

void set_long(benchmark::State& state) {
    mixer* x = made_mixer();
    const auto& all = names();
    size_t i = 0;
    for (auto _ : state) {
        // The running count is the value stored, so it differs from round to round: round 33 puts
        // 33 into channel1.
        object_attr_setlong(x, all[i % attribute_count], i);
        ++i;
    }
}

// The same with a table of accessors.

struct accessor {
    virtual ~accessor() = default;
    virtual long get(const mixer& x) const = 0;
    virtual void set(mixer& x, long value) const = 0;
};

// Holds just the index; the mixer comes with each call.
struct channel : accessor {
    int number;
    explicit channel(int n) : number(n) {}
    long get(const mixer& x) const override { return x.channels[number]; }
    void set(mixer& x, long value) const override { x.channels[number] = value; }
};

// The map owns its accessors and is filled once. Its keys are the pointers from names(), so a
// lookup compares pointers and not texts.
const std::unordered_map<symbol*, std::unique_ptr<accessor>>& accessors() {
    static const auto made = [] {
        std::unordered_map<symbol*, std::unique_ptr<accessor>> all;
        for (int i = 0; i < attribute_count; ++i)
            all[names()[i]] = std::make_unique<channel>(i);
        return all;
    }();
    return made;
}

void get_virtual(benchmark::State& state) {
    mixer* x = made_mixer();
    const auto& table = accessors();
    const auto& all = names();
    size_t i = 0;
    // The table has an entry for each name, so the result of find is used without a test for
    // end().
    for (auto _ : state)
        benchmark::DoNotOptimize(table.find(all[i++ % attribute_count])->second->get(*x));
}

void set_virtual(benchmark::State& state) {
    mixer* x = made_mixer();
    const auto& table = accessors();
    const auto& all = names();
    size_t i = 0;
    for (auto _ : state) {
        table.find(all[i % attribute_count])->second->set(*x, i);
        ++i;
        // Nothing in the loop reads the channels again. This makes the compiler treat memory as if
        // it were read, so it has to carry out each store.
        benchmark::ClobberMemory();
    }
}

} // namespace

YARDSTICK("object_attr_getlong", get_long, "virtual getter in an unordered_map", get_virtual, 3.0);
YARDSTICK("object_attr_setlong", set_long, "virtual setter in an unordered_map", set_virtual, 3.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
