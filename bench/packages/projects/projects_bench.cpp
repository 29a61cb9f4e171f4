// Opening a large project, and finding files for its patchers.
#include "bench/support/yardstick.h"
#include "packages/projects/records.h"
#include "tests/support/start_kernel.h"
#include "zub/fileformat.h"
#include "zub/object.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>
#include <unordered_map>
#include <vector>

namespace fs = std::filesystem;

namespace {

// A project of 5,000 sounds and texts in their folders. Removed when the program ends.
struct largeproject {
    // Also the number of parts that open expects to find after loading.
    static constexpr int items = 5000;
    fs::path folder;
    t_pathid id = 0;
    // names and paths run in parallel, and map gives the index back: map[names[i]] is i.
    std::vector<std::string> names;
    std::vector<fs::path> paths;
    std::unordered_map<std::string, int> map;

    largeproject() {
        start_kernel();
        project_init();
        path_buildcache();
        // Half of the items are .json files of the kind "json", so the extension is registered
        // before any project is loaded.
        fileformat_add(gensym(".json"), gensym("JSON"), 1, ps_, gensym("json"));
        char made[] = "/tmp/projects_bench.XXXXXX";
        // The project lies one level below the folder that mkdtemp makes, and the destructor
        // therefore removes the parent.
        folder = fs::canonical(mkdtemp(made)) / "large";
        std::string contents;
        for (int i = 0; i < items; ++i) {
            // Odd items become "part 1.json", even ones "part 0.txt".
            const bool sound = i % 2;
            const std::string name = "part " + std::to_string(i) + (sound ? ".json" : ".txt");
            const fs::path path = folder / "data" / name;
            // Makes the folders on the first pass and finds them there on the others.
            fs::create_directories(path.parent_path());
            std::ofstream(path) << "{}";
            names.push_back(name);
            paths.push_back(path);
            map[name] = i;
            // Adds one entry, such as "part 0.txt": {"kind": "textfile", "local": 1}, with a comma
            // before all but the first. The parentheses around the quote and name make a
            // std::string first, since two literals cannot be added.
            contents += (i ? ", " : "") + ("\"" + name) + R"(": {"kind": ")" +
                        (sound ? "json" : "textfile") + R"(", "local": 1})";
        }
        // The three closing braces end "data", "contents" and the project itself.
        std::ofstream(folder / "large.zubproj")
            << R"({"name": "large", "readonly": 0, "contents": {"data": {)" << contents << "}}}";
        char pathname[PATH_NAME_SIZE], rest[PATH_NAME_SIZE];
        path_fromabsolutesystempath(folder.c_str(), pathname);
        path_frompathname(pathname, &id, rest);
    }
    ~largeproject() { fs::remove_all(folder.parent_path()); }
};

largeproject& files() {
    static largeproject made;
    return made;
}

void open(benchmark::State& state) {
    largeproject& all = files();
    for (auto _ : state) {
        _project* const x = project_load("large.zubproj", all.id);
        // Counting the parts makes sure that a project which is read only in part does not count
        // as a fast one.
        if (!x || x->parts->byname.size() != largeproject::items)
            return state.SkipWithError("not read");
        // Freeing is kept out of the time, which covers loading alone.
        state.PauseTiming();
        object_free(x);
        state.ResumeTiming();
    }
}

void stat_each(benchmark::State& state) {
    struct stat status;
    // One pass covers all 5,000 files, as one pass of open loads the project that lists them all.
    for (auto _ : state)
        for (const fs::path& path : files().paths)
            benchmark::DoNotOptimize(stat(path.c_str(), &status));
}

void locate(benchmark::State& state) {
    largeproject& all = files();
    // Loaded once before the loop, so only the search is timed.
    _project* const x = project_load("large.zubproj", all.id);
    size_t i = 0;
    for (auto _ : state) {
        char name[PATH_NAME_SIZE];
        // Steps of 7919 modulo 5,000 give 0, 2919, 838 and so on, and reach every name before one
        // repeats.
        snprintf(name, sizeof name, "%s", all.names[i++ * 7919 % all.names.size()].c_str());
        t_pathid path = 0;
        uint32_t type = 0;
        // A result other than 0 means that the file was not found.
        if (project_object_locatefile(x, name, &path, &type, nullptr, 0, 0))
            state.SkipWithError("not found");
    }
    object_free(x);
}

void look_up(benchmark::State& state) {
    largeproject& all = files();
    size_t i = 0;
    for (auto _ : state) {
        char name[PATH_NAME_SIZE];
        // Copies the name into a buffer just as locate does, so that this cost is on both sides.
        snprintf(name, sizeof name, "%s", all.names[i++ * 7919 % all.names.size()].c_str());
        benchmark::DoNotOptimize(all.map.find(name));
    }
}

YARDSTICK("open a project of 5,000 files", open, "stat of each", stat_each, 10.0);
YARDSTICK("find a file for a project's patcher", locate, "unordered_map", look_up, 10.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
