// Reading and writing a patcher of 5 MB.
#include "bench/support/yardstick.h"
#include "kernel/containers/dictionary_files.h"
#include "tests/support/start_kernel.h"
#include "zub/json.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <nlohmann/json.hpp>
#include <rapidjson/document.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>

#include <string>

namespace {

// An object box with settings of its own, as patchers are saved.
std::string box(int i) {
    // The number sets the boxes apart in text, id and position: box 1400 lies at 400.5 and 200.0.
    const std::string n = std::to_string(i);
    // In a raw string the backslashes before the quotes remain, so the JSON holds escapes that a
    // reader has to undo and a writer has to put back.
    return R"({"box":{"zubclass":"newobj","text":"pack )" + n +
           R"( $1 \"quoted\"","bgcolor":[0.2,0.333333333333333,0.1,1.0],"fontname":"Arial",)" +
           R"("fontsize":13.0,"id":"obj-)" + n +
           R"(","numinlets":3,"numoutlets":1,"outlettype":[""],"patching_rect":[)" +
           std::to_string(i % 1000) + ".5," + std::to_string(i / 7) + R"(.0,150.25,23.0]}})";
}

// The cord to the next one.
std::string line(int i) {
    // Cord 1 leads from obj-1 to obj-2, so the box after the last cord's source must exist too.
    return R"({"patchline":{"source":["obj-)" + std::to_string(i) + R"(",0],"destination":["obj-)" +
           std::to_string(i + 1) + R"(",2]}})";
}

// Laid out as the system itself writes it.
const std::string& patcher_text() {
    static const std::string text = [] {
        start_kernel();
        // The first box goes in before the loop. After round i there are boxes 1 to i + 1 and
        // cords 1 to i, so each cord finds both its ends.
        std::string boxes = box(1), lines;
        // The limit applies to the compact text; the serialiser adds its white space afterwards.
        for (int i = 1; boxes.size() + lines.size() < 2800000; ++i) {
            boxes += "," + box(i + 1);
            // Only the first cord goes without a comma. The boxes need no such test, because box 1
            // is already there.
            lines += (i > 1 ? "," : "") + line(i);
        }
        const std::string compact =
            R"({"patcher":{"fileversion":1,"appversion":{"major":8,"minor":0,"revision":0,)"
            R"("architecture":"x64","modernui":1},"classnamespace":"box",)"
            R"("rect":[100.0,100.0,640.0,480.0],"boxes":[)" +
            boxes + R"(],"lines":[)" + lines + "]}}";
        // The way through a dictionary and back gives the final layout. All the readers then get
        // the same text, and the writers start from it.
        _dictionary* d = dictionary_fromjson(compact.c_str());
        char** made;
        dictionary_serializeblob(d, &made);
        object_free(d);
        return std::string(*made);
    }();
    return text;
}

void read_dictionary(benchmark::State& state) {
    const char* text = patcher_text().c_str();
    for (auto _ : state)
        object_free(dictionary_fromjson(text));
}

void read_nlohmann(benchmark::State& state) {
    const std::string& text = patcher_text();
    // ordered_json keeps the keys in the order of the text, where the plain json type would sort
    // them.
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::ordered_json::parse(text));
}

void read_rapidjson(benchmark::State& state) {
    const std::string& text = patcher_text();
    for (auto _ : state) {
        // The document lives for one round, so freeing it is timed, as object_free is in
        // read_dictionary.
        rapidjson::Document document;
        document.Parse(text.data(), text.size());
        benchmark::DoNotOptimize(document.HasParseError());
    }
}

void write_dictionary(benchmark::State& state) {
    // Parsing is done once before the loop, so the rounds time the writing alone.
    _dictionary* d = dictionary_fromjson(patcher_text().c_str());
    for (auto _ : state) {
        char** blob;
        dictionary_serializeblob(d, &blob);
        // Each call hands over a new handle, which has to be freed here; otherwise every round
        // would leave megabytes behind.
        sysmem_freehandle(blob);
    }
    object_free(d);
}

void write_nlohmann(benchmark::State& state) {
    // Parsed outside the loop as well. dump then indents by one tab per level, while the
    // PrettyWriter below keeps its default of four spaces, so the outputs differ in length.
    const auto document = nlohmann::ordered_json::parse(patcher_text());
    for (auto _ : state)
        benchmark::DoNotOptimize(document.dump(1, '\t'));
}

void write_rapidjson(benchmark::State& state) {
    rapidjson::Document document;
    document.Parse(patcher_text().data(), patcher_text().size());
    for (auto _ : state) {
        // A new buffer starts small in each round, so the time includes its growth.
        rapidjson::StringBuffer buffer;
        rapidjson::PrettyWriter<rapidjson::StringBuffer> writer(buffer);
        document.Accept(writer);
        benchmark::DoNotOptimize(buffer.GetString());
    }
}

} // namespace

YARDSTICK("read 5 MB of JSON", read_dictionary, "nlohmann", read_nlohmann, 2.0);
YARDSTICK("read 5 MB of JSON", read_dictionary, "rapidjson, the limit to approach", read_rapidjson,
          1000);
YARDSTICK("write 5 MB of JSON", write_dictionary, "nlohmann", write_nlohmann, 2.0);
YARDSTICK("write 5 MB of JSON", write_dictionary, "rapidjson, the limit to approach",
          write_rapidjson, 1000);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
