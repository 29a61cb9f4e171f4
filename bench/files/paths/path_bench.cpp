// Folders and their numbers: finding one, registering many, reading a large one.
#include "bench/support/yardstick.h"
#include "files/paths/fileref.h"
#include "files/paths/folderplace.h"
#include "files/paths/pathobject.h"
#include "tests/support/start_kernel.h"
#include "zub/path.h"

#include <cstdlib>
#include <deque>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>
#include <unordered_map>

namespace fs = std::filesystem;

namespace {

// Folders of one parent, and as many files. Removed when the program ends.
struct many {
    static constexpr int count = 10000;
    fs::path folder;
    t_pathid id = 0;

    many() {
        start_kernel();
        char name[] = "/tmp/path_bench.XXXXXX";
        // mkdtemp fills in the name in place, which is why it is an array. canonical then resolves
        // links, in case /tmp is one.
        folder = fs::canonical(mkdtemp(name));
        // Because 7919 and 10000 share no factor, each number from 0 to 9999 comes up once, but
        // out of order: 0, 7919, 5838. Each stream is a temporary that creates an empty file and
        // closes it at once.
        for (int i = 0; i < count; ++i)
            std::ofstream(folder / ("Sample number " + std::to_string(i * 7919 % count) + ".wav"));
        // Registers the folder and keeps its number, which is what path_openfolder takes. The
        // kernel has been started above.
        pathobject record;
        pathobject_fromdiskpath(&record, folder);
        id = pathobject_genpath(&record);
    }
    ~many() { fs::remove_all(folder); }
};

many& files() {
    static many made;
    return made;
}

void read_folder(benchmark::State& state) {
    for (auto _ : state) {
        // Opening and closing are part of each round, as they are for the directory_iterator on
        // the other side.
        folderstate* folder = path_openfolder(files().id);
        char name[FILE_NAME_SIZE];
        uint32_t type;
        long count = 0;
        // The call returns 0 when no file is left, which ends the loop.
        while (path_foldernextfile(folder, &type, name, 0))
            ++count;
        path_closefolder(folder);
        benchmark::DoNotOptimize(count);
    }
}

void read_dates(benchmark::State& state) {
    for (auto _ : state) {
        folderstate* folder = path_openfolder(files().id);
        fileref* file;
        uint64_t modified, size, sum = 0;
        while (path_foldernextfileref(folder, &file)) {
            // The null pointers stand for values that are not wanted here. Modification date and
            // size are summed up, so that reading them cannot be left out.
            fileref_getdatesandsize(file, &modified, nullptr, nullptr, &size);
            sum += modified + size;
        }
        path_closefolder(folder);
        benchmark::DoNotOptimize(sum);
    }
}

void iterate_directory(benchmark::State& state) {
    for (auto _ : state) {
        long count = 0;
        for (const auto& each : fs::directory_iterator(files().folder)) {
            struct stat status;
            // stat returns 0 on success, so its negation adds 1 for each file that could be read.
            count += !stat(each.path().c_str(), &status);
        }
        benchmark::DoNotOptimize(count);
    }
}

// Places without a disk, so that only the table is measured.
struct registered {
    // The records keep pointers to these places. A deque does not move its elements when it grows
    // at the end, whereas a vector would leave those pointers dangling.
    std::deque<folderplace> places;
    std::unordered_map<int, pathobject*> map;
    std::vector<t_pathid> ids;

    registered() {
        start_kernel();
        for (int i = 0; i < 1000; ++i) {
            pathobject record{0, {&places.emplace_back(), nullptr}};
            ids.push_back(pathobject_genpath(&record));
            // The map holds the very pointers that path_indexlookup returns, so both sides end at
            // the same objects.
            map[ids.back()] = path_indexlookup(ids.back());
        }
    }
};

registered& table() {
    static registered made;
    return made;
}

void look_up(benchmark::State& state) {
    const auto& ids = table().ids;
    // Walks through the identifiers in the order of registration and starts over after 1,000. The
    // loop in look_up_in_map does the same.
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(path_indexlookup(ids[i++ % 1000]));
}

void look_up_in_map(benchmark::State& state) {
    // The names bind to the members in the order of their declaration, so reordering those of
    // registered would change what they mean here.
    auto& [places, map, ids] = table();
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(map.find(ids[i++ % 1000])->second);
}

// Asks for the identifiers of folders, of which each is registered on the first round: the same
// time for each folder among few and among many.
template <int count> void register_folders(benchmark::State& state) {
    // Each count has its own copy of this variable, so the runs with 500 and 20,000 folders work
    // in separate parents.
    static const fs::path* folder = [] {
        start_kernel();
        char name[] = "/tmp/path_bench.XXXXXX";
        // Static, since the returned pointer refers to its path. Its destructor removes the
        // folders at exit.
        static struct removed {
            fs::path path;
            ~removed() { fs::remove_all(path); }
        } made{fs::canonical(mkdtemp(name))};
        for (int i = 0; i < count; ++i)
            fs::create_directory(made.path / std::to_string(i));
        return &made.path;
    }();
    int i = 0;
    for (auto _ : state) {
        pathobject record;
        // The counter wraps at count: with 500 folders, round 500 asks for folder 0 again.
        pathobject_fromdiskpath(&record, *folder / std::to_string(i++ % count));
        benchmark::DoNotOptimize(pathobject_genpath(&record));
    }
}

YARDSTICK("path_indexlookup", look_up, "unordered_map", look_up_in_map, 1.0);
YARDSTICK("read a folder of 10,000 files", read_folder, "directory_iterator, stat",
          iterate_directory, 1.0);
YARDSTICK("the same with dates and sizes", read_dates, "directory_iterator, stat",
          iterate_directory, 1.25);
YARDSTICK("register one of 20,000 folders", register_folders<20000>, "one of 500",
          register_folders<500>, 1.5);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
