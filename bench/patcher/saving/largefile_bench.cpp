// Opening a large patcher file.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "zub/json.h"
#include "zub/loader.h"

#include <nlohmann/json.hpp>

#include <string>

namespace {

// A patcher file of 10,000 boxes.
const std::string& text() {
    // Built at the first call and kept. The benchmarks fetch it before their loops, so building it
    // is not timed.
    static const std::string made = [] {
        object_free(new_benchpatcher()); // defines the class
        std::string json = "{\"patcher\": {\"fileversion\": 1, \"boxes\": [";
        // Boxes lie in rows of 100. Box 250 gets x = 250 % 100 * 60 = 3000 and y = 250 / 100 * 22
        // = 44. A comma goes before every box but the first.
        for (int i = 0; i < 10000; ++i)
            json += std::string(i ? "," : "") + R"({"box": {"id": "obj-)" + std::to_string(i) +
                    R"(", "zubclass": "benchbox", "numinlets": 1, "numoutlets": 2, )" +
                    R"("outlettype": ["", ""], "patching_rect": [)" + std::to_string(i % 100 * 60) +
                    ".0, " + std::to_string(i / 100 * 22) + ".0, 60.0, 22.0]}}";
        return json + "], \"lines\": []}}";
    }();
    return made;
}

void load(benchmark::State& state) {
    const std::string& json = text();
    for (auto _ : state) {
        void* patcher =
            jpatcher_load_frombuffer(nullptr, 0, json.data(), (long)json.size(), 0, nullptr);
        // Freeing is left out here, so the time is that of opening alone.
        state.PauseTiming();
        object_free(patcher);
        state.ResumeTiming();
    }
}

void parse(benchmark::State& state) {
    const std::string& json = text();
    // One reader serves all iterations; each result is freed before the next parse.
    jsonreader* reader = jsonreader_new();
    for (auto _ : state) {
        atom result{};
        jsonreader_parse_len(reader, json.data(), (long)json.size(), &result);
        // Freed within the time, because the other side also destroys its temporary result in each
        // iteration.
        object_free(atom_getobj(&result));
    }
    object_free(reader);
}

void parse_nlohmann(benchmark::State& state) {
    const std::string& json = text();
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::ordered_json::parse(json));
}

YARDSTICK("parse a patcher of 10,000 boxes", parse, "nlohmann::json", parse_nlohmann, 1.0);
YARDSTICK("load a patcher of 10,000 boxes", load, "nlohmann::json parses it", parse_nlohmann, 4.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
