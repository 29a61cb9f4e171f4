// Objects of one name share a message, which they keep in the bus of that name.
#include "objects/keepvalues.h"
#include "objects/object_class.h"
#include "zub/bus.h"
#include "zub/commonsyms.h"
#include "zub/holdshared.h"
#include "zub/jpatcher.h"
#include "zub/outlet.h"
#include "zub/qelem.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>

struct value {
    object ob;
    through* bus;
    std::vector<atom>* typed; // the message in its text, or null
    bool held;                // an edit makes it: its patcher, which begins, sets nothing
};

static zubclass* s_value_class;

static std::mutex s_messages; // guards what all buses hold: their objects may run on any thread

// What buses held when boxes came that store a message of their own, by their names. Until another
// one is stored, or the edit that made the boxes is over. Guarded by the same lock.
static auto& s_before = *new std::unordered_map<symbol*, std::vector<atom>>;

// All objects, by their names. Guarded by the same lock.
static auto& s_all = *new std::unordered_multimap<symbol*, value*>;

static std::vector<atom> stored_in(through* bus) {
    long count = 0;
    const atom* const stored = through_getdata(bus, &count);
    return stored ? std::vector<atom>(stored, stored + count) : std::vector<atom>();
}

static void store(value* x, symbol* selector, long argc, const atom* argv) {
    const long count = argc + (selector ? 1 : 0);
    if (count > INT16_MAX)
        return object_error(x, "message too long: %ld atoms", count);
    if (shared_isheld(&x->held))
        return;
    std::lock_guard hold(s_messages);
    s_before.erase(through_getname(x->bus));
    atom* stored = through_newdata(x->bus, (short)count);
    if (!stored)
        return;
    if (selector)
        *stored++ = symbol_value(selector);
    std::copy_n(argv, argc, stored);
}

static void forget_before(void*, symbol* name) {
    std::lock_guard hold(s_messages);
    s_before.erase(name);
}

static void store_typed(value* x, long argc, const atom* argv) {
    symbol* const name = through_getname(x->bus);
    std::vector<atom> before;
    {
        std::lock_guard hold(s_messages);
        const auto known = s_before.find(name); // several may come in one edit
        before = known == s_before.end() ? stored_in(x->bus) : known->second;
    }
    store(x, nullptr, argc, argv);
    std::lock_guard hold(s_messages);
    s_before[name] = std::move(before);
    defer_low(nullptr, (method)forget_before, name, 0, nullptr);
}

// What another document keeps stays when a file is opened whose text holds a message, too.
static bool is_keptbyothers(const value* x) {
    if (!eventcontext_isloading())
        return false;
    void* const around = common_sym(hash_P)->thing;
    const void* const document = around ? jpatcher_get_toppatcher(around) : nullptr;
    std::lock_guard hold(s_messages);
    const auto [from, to] = s_all.equal_range(through_getname(x->bus));
    return !stored_in(x->bus).empty() && std::any_of(from, to, [=](const auto& each) {
        return object_top_patcher(each.second) != document;
    });
}

// An edit brings it back. What others have kept, or set meanwhile, stays.
static void go_on_with(value* x, long count, const atom* message) {
    std::vector<atom> others;
    {
        std::lock_guard hold(s_messages);
        const auto before = s_before.find(through_getname(x->bus));
        if (before != s_before.end())
            others = before->second;
        else if (!stored_in(x->bus).empty())
            return;
    }
    if (others.empty())
        store(x, nullptr, count, message);
    else
        store(x, nullptr, (long)others.size(), others.data());
}

// What nobody has set since it was typed goes with the box: undo of typing brings back what was
// there before.
static void take_typedback(const value* x) {
    symbol* const name = through_getname(x->bus);
    {
        std::lock_guard hold(s_messages);
        const std::vector<atom> now = stored_in(x->bus);
        if (!std::ranges::equal(now, *x->typed, [](const atom& a, const atom& b) {
                return a.type == b.type && a.value.as_long == b.value.as_long;
            }))
            return;
        s_before[name].clear();
    }
    defer_low(nullptr, (method)forget_before, name, 0, nullptr);
}

static void value_free(value* x) {
    if (x->typed)
        take_typedback(x);
    delete x->typed;
    if (x->bus) {
        std::lock_guard hold(s_messages);
        const auto [from, to] = s_all.equal_range(through_getname(x->bus));
        s_all.erase(std::find_if(from, to, [=](const auto& each) { return each.second == x; }));
    }
    if (x->bus)
        through_detach(x->bus);
}

static void* value_new(symbol*, long argc, atom* argv) {
    if (!argc || argv[0].type != ATYPE_SYM) {
        object_error(box_being_made(), "value: new: missing or bad arguments");
        return nullptr;
    }
    auto* x = (value*)object_alloc(s_value_class);
    if (!x)
        return nullptr;
    x->bus = through_new(argv[0].value.as_sym);
    if (!x->bus) {
        freeobject(x);
        return nullptr;
    }
    outlet_new(x, nullptr);
    const bool sets = argc > 1 && !is_keptbyothers(x);
    {
        std::lock_guard hold(s_messages);
        s_all.emplace(through_getname(x->bus), x);
    }
    if (sets) {
        x->typed = new std::vector<atom>(argv + 1, argv + argc);
        store_typed(x, argc - 1, argv + 1);
    }
    return x;
}

static void value_bang(value* x) {
    atom room[32];
    atom* copy;
    long count;
    {
        std::lock_guard hold(s_messages);
        const atom* stored = through_getdata(x->bus, &count);
        copy = atom_dynamic_start(room, std::size(room), count);
        if (copy)
            std::copy_n(stored, count, copy);
    }
    if (!copy)
        return object_error(x, "out of memory");
    outlet_atoms(x->ob.outlets, (short)count, copy);
    atom_dynamic_end(room, copy);
}

static void value_int(value* x, long n) {
    atom a = long_value(n);
    store(x, nullptr, 1, &a);
}

static void value_float(value* x, double number) {
    atom a = float_value(number);
    store(x, nullptr, 1, &a);
}

static void value_symbol(value* x, symbol* name) {
    atom a = symbol_value(name);
    store(x, ps_symbol, 1, &a);
}

static void value_list(value* x, symbol*, long argc, atom* argv) {
    store(x, nullptr, argc, argv);
}

static void value_anything(value* x, symbol* selector, long argc, atom* argv) {
    store(x, selector, argc, argv);
}

static bool had_message(const value* x) { // before boxes came that store one of their own
    std::lock_guard hold(s_messages);
    const auto before = s_before.find(through_getname(x->bus));
    return !(before == s_before.end() ? stored_in(x->bus) : before->second).empty();
}

static void value_holdshared(value* x, long held) {
    x->held = held == 4 ? had_message(x) : held != 0;
}

static void value_dblclick(value* x) {
    through_dblclick(x->bus);
}

static void value_assist(value* x, void*, long kind, long, char* text) {
    if (kind == ASSIST_INLET)
        write_answer(text, "int or float Sets Value, bang Causes Output");
    else
        write_answer(text, "Value Shared by All value %s Objects", through_getname(x->bus)->name);
}

extern "C" void value_initclass() {
    zubclass* c = class_new("value", (method)value_new, (method)value_free, sizeof(value), nullptr,
                            ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_bang, "bang", 0);
    class_addmethod(c, (method)value_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)value_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)value_symbol, "symbol", ATYPE_SYM, 0);
    class_addmethod(c, (method)value_list, "list", ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_anything, "anything", ATYPE_GIMME, 0);
    class_addmethod(c, (method)value_dblclick, "dblclick", ATYPE_CANT, 0);
    class_addmethod(c, (method)value_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)value_holdshared, "holdshared", ATYPE_CANT, 0);
    class_keeplist<value>(
        c,
        [](auto* x) {
            std::lock_guard hold(s_messages);
            return stored_in(x->bus);
        },
        [](auto* x, long count, const atom* message) { go_on_with(x, count, message); });
    s_value_class = c;
    class_register("box"_sym, c);
    class_alias(c, "v"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
