// Bytes as text in a dictionary, and back.
#include "bench/support/yardstick.h"
#include "tests/support/start_kernel.h"
#include "zub/atomarray.h"
#include "zub/binarydata.h"
#include "zub/dictionary.h"

#include <juce_core/juce_core.h>

#include <vector>

// Times the storing of 100,000 bytes as text in a dictionary and the way back, against the base64
// methods of juce::MemoryBlock. encode and decode share the dictionary of holder and the key b.
// decode stores the bytes itself first, so it does not depend on encode having run.
static const std::vector<char> bytes(100000, 'x');

static _dictionary* holder() {
    // Has to come before dictionary_new. It runs on every call, while the dictionary is made on
    // the first one and then kept.
    start_kernel();
    static _dictionary* const d = dictionary_new();
    return d;
}

static void encode(benchmark::State& state) {
    _dictionary* const d = holder();
    // The two calls of gensym are repeated in each round and count in the time.
    for (auto _ : state)
        binarydata_appendtodictionary(bytes.data(), bytes.size(), gensym("b"), gensym("t"), d);
}

static void encode_with_juce(benchmark::State& state) {
    const juce::MemoryBlock block(bytes.data(), bytes.size());
    for (auto _ : state)
        benchmark::DoNotOptimize(block.toBase64Encoding());
}

static void decode(benchmark::State& state) {
    _dictionary* const d = holder();
    binarydata_appendtodictionary(bytes.data(), bytes.size(), gensym("b"), gensym("t"), d);
    void* list = nullptr;
    // The list is fetched before the loop, so that only the decoding is timed.
    dictionary_getatomarray(d, gensym("b"), &list);
    for (auto _ : state) {
        void* back;
        uint64_t count;
        symbol* type;
        atomarray_decodebinarydata((_atomarray*)list, &back, &count, &type);
        // Each round receives a buffer of its own and has to free it, which is timed as well.
        sysmem_freeptr(back);
    }
}

static void decode_with_juce(benchmark::State& state) {
    // JUCE's text begins with the size and a dot and uses its own alphabet, so it has to come from
    // JUCE's encoder and not from the dictionary.
    const juce::String text = juce::MemoryBlock(bytes.data(), bytes.size()).toBase64Encoding();
    for (auto _ : state) {
        juce::MemoryBlock back;
        back.fromBase64Encoding(text);
        benchmark::DoNotOptimize(back.getData());
    }
}

YARDSTICK("bytes into a dictionary", encode, "JUCE's encoder", encode_with_juce, 1.0);
YARDSTICK("bytes from a dictionary", decode, "JUCE's decoder", decode_with_juce, 1.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
