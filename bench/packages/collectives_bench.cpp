// Looking for files in collectives, and opening a large one.
#include "bench/support/yardstick.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collectives/record.h"
#include "tests/support/start_kernel.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/sysmem.h"

#include <cstdlib>
#include <filesystem>
#include <string>
#include <unordered_map>
#include <vector>
#include <zip.h>

namespace fs = std::filesystem;

namespace {

// Times finding names in a collective of 10,000 entries, and with no collective opened, against an
// unordered_map, and opening the collective against unzip listing an archive of the same names.
// The constructor writes both archives once into a temporary folder, and all() keeps the result in
// a static that the benchmarks share until the destructor removes the folder at exit. open_it
// opens the collective by the folder's id, and search keeps it open while it looks names up.
struct files {
    fs::path folder;
    t_pathid id = 0;
    std::vector<std::string> names;

    files() {
        start_kernel();
        char name[] = "/tmp/collectives_bench.XXXXXX", pathname[PATH_NAME_SIZE],
             rest[FILE_NAME_SIZE];
        // mkdtemp replaces the X's in place, which is why name is a writable array. canonical
        // resolves links, in case /tmp is one.
        folder = fs::canonical(mkdtemp(name));
        path_fromabsolutesystempath(folder.c_str(), pathname);
        path_frompathname(pathname, &id, rest);
        xpcoll* x = nullptr;
        // One zeroed byte serves as the contents of every entry, so the names dominate the work.
        // It is freed after xpcoll_endwrite.
        const sysmem_handle text = sysmem_newhandleclear(1);
        xpcoll_beginwrite("many.zbf", id, &x);
        zip_t* const archive = zip_open((folder / "many.zip").c_str(), ZIP_CREATE, nullptr);
        for (int i = 0; i < 10000; ++i) {
            names.push_back("part " + std::to_string(i) + ".txt");
            xpcoll_addhandle(x, text, names.back().c_str(), filetype("TEXT"), 0, 0, 0, 0);
            // libzip only records the addition here; the file is written by zip_close. The last 0
            // of zip_source_buffer tells it not to free the buffer, which is a literal.
            zip_file_add(archive, names.back().c_str(), zip_source_buffer(archive, "", 0, 0), 0);
        }
        zip_close(archive);
        xpcoll_endwrite(x);
        object_free(x);
        sysmem_freehandle(text);
    }
    ~files() { fs::remove_all(folder); }
};

const files& all() {
    static const files made;
    return made;
}

xpcoll* open_it() {
    return xpcoll_open("many.zbf", all().id, filetype("zb@c"), 0, 0, nullptr);
}

void search(benchmark::State& state, bool missing) {
    xpcoll* const x = open_it();
    size_t i = 0;
    t_pathid path = 0;
    uint32_t type = 0;
    long spare = 0;
    for (auto _ : state) {
        // 7919 shares no factor with 10,000, so the steps 0, 7919, 5838, 3757 and so on reach each
        // name once before repeating, in an order that is hard to predict.
        const char* const name = all().names[i++ * 7919 % all().names.size()].c_str();
        // missing is a bool used as an offset. When true it skips the first letter, so "part
        // 7.txt" becomes "art 7.txt", which was never added.
        benchmark::DoNotOptimize(
            xpcoll_filesearch(name + missing, 0, &path, &type, nullptr, 0, &spare));
    }
    object_free(x);
}

void search_present(benchmark::State& state) {
    search(state, false);
}

void search_missing(benchmark::State& state) {
    search(state, true);
}

void search_none(benchmark::State& state) {
    // Opens no collective, which leaves the cost that a search has when there is nothing to look
    // in.
    t_pathid path = 0;
    uint32_t type = 0;
    long spare = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(
            xpcoll_filesearch("part 7.txt", 0, &path, &type, nullptr, 0, &spare));
}

void look_up(benchmark::State& state) {
    // Filled before timing starts, with the same names in the same order of lookup as in search.
    std::unordered_map<std::string, int> map;
    for (const std::string& name : all().names)
        map[name] = 1;
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.find(all().names[i++ * 7919 % all().names.size()]));
}

void open_large(benchmark::State& state) {
    for (auto _ : state)
        object_free(open_it());
}

void run_unzip(benchmark::State& state) {
    const std::string command =
        "unzip -l '" + (all().folder / "many.zip").string() + "' > /dev/null";
    // Each pass also starts a shell and a process. A nonzero exit status marks the benchmark as
    // failed, so that a missing unzip does not pass for a fast one.
    for (auto _ : state)
        if (system(command.c_str()))
            state.SkipWithError("unzip failed");
}

YARDSTICK("file in a collective", search_present, "unordered_map", look_up, 4);
YARDSTICK("file in no collective", search_missing, "unordered_map", look_up, 4);
YARDSTICK("file without collectives", search_none, "unordered_map", look_up, 0.2);
YARDSTICK("open 10,000 entries", open_large, "unzip -l", run_unzip, 1);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
