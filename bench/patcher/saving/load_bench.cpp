// Whole documents: text to patcher and back.

#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "packages/dependencies.h"
#include "zub/dictionary.h"
#include "zub/jpatcher.h"
#include "zub/json.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"

#include <nlohmann/json.hpp>

#include <cstdlib>
#include <string>

// Times the ways of a document between text and patcher, and the path of a message through a
// subpatcher. load() parses a text of 5,000 object boxes and makes a patcher from it; saving and
// listing needs each load one such patcher and work on it in every iteration. make_object_class()
// has to run first, because the boxes in the text name its class. Saving is measured against a
// parse of the text, and is itself the yardstick for listing. The message benchmarks use small
// texts of their own, which send() wires up.
constexpr int box_count = 5000;

// Object boxes with an object each, joined in a chain.
static const std::string& document_text() {
    static const std::string text = [] {
        std::string boxes, lines;
        for (int i = 0; i < box_count; ++i) {
            // Ids count from 1, so i = 0 makes obj-1 and its line leads to obj-2. The last box, i
            // = 4999, is obj-5000 at x = 99 * 80 = 7920 and y = 49 * 30 = 1470. It starts no line,
            // since obj-5001 does not exist.
            const std::string id = std::to_string(i + 1), x = std::to_string(i % 100 * 80),
                              y = std::to_string(i / 100 * 30), next = std::to_string(i + 2);
            boxes +=
                std::string(i ? ",\n" : "") +
                R"({ "box" : { "zubclass" : "newobj", "text" : "benchobject )" + id +
                R"( @a 0.5", "fontface" : 0, "fontname" : "Arial", "fontsize" : 12.0, "id" : "obj-)" +
                id +
                R"(", "numinlets" : 2, "numoutlets" : 1, "outlettype" : [ "" ], "patching_rect" : [ )" +
                x + ".0, " + y + R"(.0, 70.0, 22.0 ] } })";
            if (i + 1 < box_count)
                lines += std::string(i ? ",\n" : "") + R"({ "patchline" : { "source" : [ "obj-)" +
                         id + R"(", 0 ], "destination" : [ "obj-)" + next + R"(", 0 ] } })";
        }
        return R"({ "patcher" : { "fileversion" : 1, "appversion" : { "major" : 8, "modernui" : 1 },
            "classnamespace" : "box", "boxes" : [ )" +
               boxes + " ], \"lines\" : [ " + lines + " ] } }";
    }();
    return text;
}

struct benchobject {
    object ob;
    void* obex;
};

static void make_object_class() {
    // Null until the first call has made the class; later calls return at once, so load() and
    // send() can both call this freely.
    static zubclass* c;
    if (c)
        return;
    object_free(new_benchpatcher()); // starts everything
    // A static local needs no capture, so this lambda can become a plain function pointer. It
    // reads c when an object is made, by which time c is set.
    const auto make = +[]() -> void* {
        void* const x = object_alloc(c);
        inlet_new(x, nullptr);
        outlet_new(x, nullptr);
        return x;
    };
    c = class_new("benchobject", (method)make, nullptr, sizeof(benchobject), nullptr, ATYPE_GIMME,
                  0);
    // Tells the class where in each record its obex pointer lies.
    class_obexoffset_set(c, offsetof(benchobject, obex));
    class_register("box"_sym, c);
}

static _jpatcher* load() {
    make_object_class();
    jsonreader* const reader = jsonreader_new();
    atom result{}, argument;
    jsonreader_parse(reader, document_text().c_str(), &result);
    object_free(reader);
    void* inner = nullptr;
    // inner still belongs to the parsed result, so the result is freed only after the patcher has
    // been made from it, and inner is not freed by itself.
    dictionary_getdictionary((_dictionary*)atom_getobj(&result), "patcher"_sym, &inner);
    atom_setobj(&argument, inner);
    auto* const p = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    object_free(atom_getobj(&result));
    if (jpatcher_getnthobject(p, 0)->bogus)
        abort(); // placeholders are no measure
    return p;
}

static void load_patcher(benchmark::State& state) {
    for (auto _ : state) {
        _jpatcher* const p = load();
        // Parsing and making the patcher are timed, freeing it is not.
        state.PauseTiming();
        object_free(p);
        state.ResumeTiming();
    }
}

static void parse_nlohmann(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::ordered_json::parse(document_text()));
}

YARDSTICK("load 5000 object boxes", load_patcher, "nlohmann parses the text", parse_nlohmann, 10.0);

static void save_patcher(benchmark::State& state) {
    // Loaded once, before the loop, and kept, so the time covers saving only.
    static _jpatcher* const p = load();
    for (auto _ : state) {
        // Each save gets a new dictionary and a new writer, so nothing of the one before is left
        // in the output. Freeing both counts as part of the save.
        _dictionary* const d = dictionary_new();
        jsonwriter* const writer = jsonwriter_new();
        char** text = nullptr;
        jpatcher_appendtodictionary(p, d);
        jsonwriter_writedictionary(writer, d);
        jsonwriter_getoutput(writer, &text);
        benchmark::DoNotOptimize(text);
        object_free(writer);
        object_free(d);
    }
}

YARDSTICK("save 5000 object boxes", save_patcher, "nlohmann parses the text", parse_nlohmann, 10.0);

// Each save lists what the patcher needs; this part of it is in the time above, too.
static void list_needs(benchmark::State& state) {
    // Made once for one loaded patcher; the loop times only the refresh.
    static void* const list = dependencylist_new(load());
    for (auto _ : state)
        dependencylist_refresh(list);
}

YARDSTICK("list what 5000 boxes need", list_needs, "write their text", save_patcher, 1.0);

// A message through a subpatcher passes three outlets instead of one.

static void send(benchmark::State& state, const char* file) {
    make_object_class();
    jsonreader* const reader = jsonreader_new();
    atom result{}, argument;
    jsonreader_parse(reader, file, &result);
    object_free(reader);
    // These texts have no outer "patcher" key as document_text() does: the parsed dictionary is
    // itself the patcher's, and goes in directly.
    atom_setobj(&argument, atom_getobj(&result));
    auto* const p = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 1, &argument);
    object_free(atom_getobj(&result));
    // Static, so that the method below can add to it without a capture. The class is static as
    // well, because the benchmark library may call this function many times and for both texts.
    static long received;
    static zubclass* const c = [] {
        zubclass* const made = class_new("benchend", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made, (method) + [](void*, long value) { received += value; }, "int", ATYPE_LONG, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    void* const end = object_alloc(c);
    // Only the text with the subpatcher has an obj-1 at its top level. A null result therefore
    // picks the direct wiring below.
    _jbox* const box = jpatcher_getboxfromid(p, "obj-1"_sym);
    outlet* const from = outlet_new(jpatcher_getboxfromid(p, "obj-2"_sym), nullptr);
    if (box) {
        // The message goes from the new outlet into the subpatcher's inlet, along the line inside,
        // and out of outlet 0 to end.
        outlet_add(jbox_getoutlet(box, 0), end);
        outlet_add(from, jbox_getinlet(box, 0));
    } else {
        outlet_add(from, end);
    }
    for (auto _ : state)
        outlet_int(from, 1);
    benchmark::DoNotOptimize(received);
    // The outlet goes before the patcher that holds its box, and the receiver goes last, after
    // everything that sends to it.
    object_free(from);
    object_free(p);
    object_free(end);
}

static void send_through(benchmark::State& state) {
    // The ids obj-1 and obj-2 appear again inside the subpatcher. They name other boxes there, and
    // send() asks only the outer patcher.
    send(state, R"({"fileversion": 1, "boxes": [{"box": {"zubclass": "benchbox", "id": "obj-2"}},
        {"box": {"zubclass": "newobj", "id": "obj-1", "text": "p through", "patcher": {"boxes": [
            {"box": {"zubclass": "inlet", "id": "obj-1"}}, {"box": {"zubclass": "outlet", "id": "obj-2"}}],
            "lines": [{"patchline": {"source": ["obj-1", 0], "destination": ["obj-2", 0]}}]}}}]})");
}

static void send_directly(benchmark::State& state) {
    send(state,
         R"({"fileversion": 1, "boxes": [{"box": {"zubclass": "benchbox", "id": "obj-2"}}]})");
}

YARDSTICK("a message in and out of a subpatcher", send_through, "straight to the receiver",
          send_directly, 6.0);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
