// Reading and writing a patcher-like file of 5 MB, as every file of the system is.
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

std::string box(int i) {
    const std::string n = std::to_string(i);
    return R"({"box":{"id":"obj-)" + n + R"(","maxclass":"newobj","text":"pack )" + n +
           R"( $1 \"quoted\"","numinlets":2,"numoutlets":1,"outlettype":["",null,"bang"],)" +
           R"("patching_rect":[)" + std::to_string(i % 1000) + ".5," + std::to_string(i / 7) +
           R"(.0,50.25,22.0],"fontname":"Arial","fontsize":12.0,"presentation":1,)" +
           R"("bgcolor":[0.2,0.333333333333333,0.1,1.0],"hint":"","parameter_enable":0}})";
}

// Laid out as the system itself writes it.
const std::string& patcher_text() {
    static const std::string text = [] {
        start_kernel();
        std::string compact = R"({"patcher":{"fileversion":1,"boxes":[)";
        for (int i = 0; compact.size() < 3300000; ++i)
            compact += (i ? "," : "") + box(i);
        _dictionary* d = dictionary_fromjson((compact + R"(],"lines":[]}})").c_str());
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
    for (auto _ : state)
        benchmark::DoNotOptimize(nlohmann::ordered_json::parse(text));
}

void read_rapidjson(benchmark::State& state) {
    const std::string& text = patcher_text();
    for (auto _ : state) {
        rapidjson::Document document;
        document.Parse(text.data(), text.size());
        benchmark::DoNotOptimize(document.HasParseError());
    }
}

void write_dictionary(benchmark::State& state) {
    _dictionary* d = dictionary_fromjson(patcher_text().c_str());
    for (auto _ : state) {
        char** blob;
        dictionary_serializeblob(d, &blob);
        sysmem_freehandle(blob);
    }
    object_free(d);
}

void write_nlohmann(benchmark::State& state) {
    const auto document = nlohmann::ordered_json::parse(patcher_text());
    for (auto _ : state)
        benchmark::DoNotOptimize(document.dump(1, '\t'));
}

void write_rapidjson(benchmark::State& state) {
    rapidjson::Document document;
    document.Parse(patcher_text().data(), patcher_text().size());
    for (auto _ : state) {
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
