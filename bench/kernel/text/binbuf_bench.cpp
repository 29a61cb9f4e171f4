// Messages as text: reading, writing and sending them.
#include "bench/support/yardstick.h"
#include "kernel/text/evaluate.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// 100,000 numbers, about 1 MB.
const std::string& numbers() {
    // Built on the first call and kept, so the pointers that callers take from c_str() stay valid.
    static const std::string made = [] {
        std::string text;
        // Even i give whole numbers and odd i fractions: 0 becomes "000", 1 becomes "7.25", 2
        // becomes "1400".
        for (int i = 0; i < 100000; ++i)
            text += std::to_string(i * 7) + (i % 2 ? ".25 " : "00 ");
        return text;
    }();
    return made;
}

binbuf* filled() {
    binbuf* x = binbuf_new();
    char* text = const_cast<char*>(numbers().c_str());
    binbuf_text(x, &text, long(numbers().size()));
    return x;
}

void read_text(benchmark::State& state) {
    binbuf* x = binbuf_new();
    char* text = const_cast<char*>(numbers().c_str());
    for (auto _ : state)
        binbuf_text(x, &text, long(numbers().size()));
    object_free(x);
}

void read_with_strtod(benchmark::State& state) {
    for (auto _ : state) {
        char* at = const_cast<char*>(numbers().c_str());
        double sum = 0;
        // strtod skips the space before a number and moves end past the number. At the end of the
        // text it finds none and sets end to at, which stops the loop.
        for (char* end = at;; at = end) {
            sum += strtod(at, &end);
            if (end == at)
                break;
        }
        benchmark::DoNotOptimize(sum);
    }
}

void write_text(benchmark::State& state) {
    binbuf* x = filled();
    // Starts at one byte for a text of about 1 MB, so the room has to come from binbuf_totext,
    // which gets the handle itself.
    sysmem_handle text = sysmem_newhandle(1);
    long size = 0;
    for (auto _ : state)
        binbuf_totext(x, text, &size);
    sysmem_freehandle(text);
    object_free(x);
}

void write_with_snprintf(benchmark::State& state) {
    // Room for 100,000 numbers of 40 bytes each, the bound given to snprintf, so at can't run past
    // the end.
    std::string text(4000000, 0);
    for (auto _ : state) {
        char* at = text.data();
        // Makes the values of numbers() again: i = 2 gives 1400, and i = 1 gives 7.25, which %f
        // writes as 7.250000.
        for (int i = 0; i < 100000; ++i)
            at += i % 2 ? snprintf(at, 40, "%f ", i * 7 + 0.25) : snprintf(at, 40, "%d ", i * 700);
        benchmark::DoNotOptimize(at);
    }
}

struct counter {
    object ob;
    long count;
};

void counter_set(counter* x, symbol*, long argc, atom*) {
    x->count += argc;
}

counter* new_counter() {
    // evaluate_message and send_message both come through here, so only the first call makes the
    // class.
    static zubclass* const counters = [] {
        zubclass* c = class_new("bench_counter", nullptr, nullptr, sizeof(counter), nullptr, 0);
        class_addmethod(c, reinterpret_cast<method>(counter_set), "set", ATYPE_GIMME, 0);
        class_register(gensym("nobox"), c);
        return c;
    }();
    return static_cast<counter*>(object_alloc(counters));
}

void evaluate_message(benchmark::State& state) {
    counter* x = new_counter();
    binbuf* message = binbuf_new();
    char text[] = "set 1 2";
    char* characters = text;
    // The text is parsed once, before the loop, so only the evaluation is timed. It holds a name
    // and two arguments, the message that send_message hands to typedmess ready made.
    binbuf_text(message, &characters, long(strlen(text)));
    for (auto _ : state)
        binbuf_eval(message, 0, nullptr, x);
    object_free(message);
    object_free(x);
}

void send_message(benchmark::State& state) {
    counter* x = new_counter();
    atom atoms[2] = {{ATYPE_LONG, {1}}, {ATYPE_LONG, {2}}};
    for (auto _ : state)
        typedmess(x, ps_set, 2, atoms);
    object_free(x);
}

} // namespace

YARDSTICK("binbuf_text, 100,000 numbers", read_text, "strtod", read_with_strtod, 1.0);
YARDSTICK("binbuf_totext, 100,000 numbers", write_text, "snprintf", write_with_snprintf, 1.0);
YARDSTICK("binbuf_eval, 3 atoms", evaluate_message, "typedmess", send_message, 4.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
