// bag: a collection of numbers, such as the notes that are held.
#include "objects/keepvalues.h"
#include "objects/object_class.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <new>
#include <vector>

// Collects numbers in order of arrival and gives them out again: all of them newest first on bang
// or send, or the oldest alone on cut, which also removes it. The right inlet sets whether a
// number at the left is added or taken out. The lock guards the deque, and each method that
// outputs lets go of it first, because what is connected may send straight back into the same bag
// and would otherwise wait for itself.
struct bag_values {
    std::mutex lock;      // guards the values
    std::deque<long> all; // the newest last
};

struct bag {
    object ob;
    outlet* out;
    long adds; // 0: a number at the left is taken out
    // Held by pointer because a mutex and a deque need constructors and destructors run, which new
    // in bag_new and delete in bag_free see to.
    bag_values* values;
    int16_t duplicates;
};

static zubclass* s_bag_class;

static void bag_free(bag* x) {
    delete x->values;
}

static void* bag_new(symbol* duplicates) {
    auto* x = (bag*)object_alloc(s_bag_class);
    if (!x)
        return nullptr;
    x->values = new (std::nothrow) bag_values;
    // The pointer is null here, so bag_free has nothing to delete when freeobject gets to it.
    if (!x->values) {
        freeobject(x);
        return nullptr;
    }
    // Whatever symbol is given, other than the empty one, allows duplicates.
    x->duplicates = duplicates != ps_;
    inlet4(x, x, "int", "in1");
    x->out = intout(x);
    return x;
}

static void bag_in1(bag* x, long n) {
    x->adds = n;
}

static void bag_int(bag* x, long n) {
    std::lock_guard hold(x->values->lock);
    auto& all = x->values->all;
    // Searched from the back, so one removal takes the latest copy: 60 64 60 less 60 leaves 60 64.
    const auto newest = std::find(all.rbegin(), all.rend(), n);
    if (!x->adds) {
        // The base of a reverse iterator lies one past its element, hence the step before it is
        // taken.
        if (newest != all.rend())
            all.erase(std::next(newest).base());
    } else if (x->duplicates || newest == all.rend()) {
        // Without duplicates, a number already held is not moved and keeps its old place in the
        // order.
        all.push_back(n);
    }
}

static void bag_float(bag* x, double value) {
    bag_int(x, float_to_long(value));
}

static void bag_clear(bag* x) {
    std::lock_guard hold(x->values->lock);
    x->values->all.clear();
}

// The newest first. What comes out may change the bag.
static std::vector<long> copy_of(bag* x) {
    std::lock_guard hold(x->values->lock);
    return {x->values->all.rbegin(), x->values->all.rend()};
}

static long size_of(bag* x) {
    std::lock_guard hold(x->values->lock);
    return (long)x->values->all.size();
}

static void bag_bang(bag* x) {
    // An output may free the bag, so this is asked after each number, before x is used again.
    Sender x_lives(x);
    for (const long n : copy_of(x)) {
        outlet_int(x->out, n);
        if (!x_lives)
            return;
    }
}

static void bag_cut(bag* x) {
    std::unique_lock hold(x->values->lock);
    auto& all = x->values->all;
    if (all.empty())
        return;
    const long oldest = all.front();
    all.pop_front();
    // The number is already out of the bag and the lock released, so a cut that comes back from
    // the outlet takes the next oldest.
    hold.unlock();
    outlet_int(x->out, oldest);
}

static void bag_length(bag* x) {
    outlet_int(x->out, size_of(x));
}

static void bag_send(bag* x, symbol*, long argc, atom* argv) {
    if (!named_receiver(x, argc, argv))
        return;
    symbol* name = argv[0].value.as_sym;
    // Holds the name and not the bag. With the copied numbers, the loop below can finish even if a
    // receiver frees x.
    const auto send = [name](long n) {
        atom value = long_value(n);
        if (void* receiver = bound_object(name)) // it may be gone by now
            typedmess(receiver, ps_int, 1, &value);
    };
    // A name alone gets the numbers, one int message each; a name and "length" gets the count;
    // other second arguments send nothing.
    if (argc == 1)
        for (const long n : copy_of(x))
            send(n);
    else if (argv[1].type == ATYPE_SYM && argv[1].value.as_sym == "length"_sym)
        send(size_of(x));
}

static void bag_assist(bag*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_OUTLET ? " Output for Items When bang is Received"
                       : index               ? " Item Value in List"
                                             : " list Adds Items, bang Dumps Items");
}

extern "C" void bag_initclass() {
    zubclass* c =
        class_new("bag", (method)bag_new, (method)bag_free, sizeof(bag), nullptr, ATYPE_DEFSYM, 0);
    class_addmethod(c, (method)bag_int, "int", ATYPE_LONG, 0);
    class_addmethod(c, (method)bag_float, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)bag_clear, "clear", 0);
    class_addmethod(c, (method)bag_bang, "bang", 0);
    class_addmethod(c, (method)bag_cut, "cut", 0);
    class_addmethod(c, (method)bag_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)bag_length, "length", 0);
    class_addmethod(c, (method)bag_send, "send", ATYPE_GIMME, 0);
    class_addmethod(c, (method)bag_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);
    class_keeplist<bag>(
        c,
        [](auto* x) {
            std::lock_guard hold(x->values->lock);
            // The mode comes first, then the numbers from oldest to newest: adding, with 60 and 64
            // held, gives 1 60 64. Restoring appends in the same order, so the newest stays last.
            std::vector all{long_value(x->adds)};
            for (const long n : x->values->all)
                all.push_back(long_value(n));
            return all;
        },
        [](auto* x, long count, const atom* all) {
            std::lock_guard hold(x->values->lock);
            // An empty list restores to an empty bag that takes numbers out.
            x->adds = count > 0 ? long_of(all[0]) : 0;
            x->values->all.clear();
            for (long i = 1; i < count; ++i)
                x->values->all.push_back(long_of(all[i]));
        });
    s_bag_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
