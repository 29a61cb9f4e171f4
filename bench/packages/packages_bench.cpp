// Reading 200 packages, and asking a collection for a file.
#include "bench/support/yardstick.h"
#include "files/searchpath/searchpath.h"
#include "kernel/object/symbol_literal.h"
#include "packages/collections.h"
#include "packages/packagelist.h"
#include "tests/support/start_kernel.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <unordered_set>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Each with ten folders of five files. Removed when the program ends.
struct library {
    // The temporary folder itself. The packages lie in "packages" below it, and the destructor
    // removes everything from here down.
    fs::path folder;

    library() {
        start_kernel();
        char name[] = "/tmp/packages_bench.XXXXXX";
        folder = fs::canonical(mkdtemp(name));
        // Set before anything is read, so that code which looks at either variable stays out of
        // the user's own folders.
        setenv("HOME", folder.c_str(), 1);
        unsetenv("XDG_CONFIG_HOME");
        // Makes 200 * 10 * 5 = 10,000 small files, and one information file for each package.
        for (int i = 0; i < 200; ++i) {
            const fs::path package = folder / "packages" / ("package " + std::to_string(i));
            for (int n = 0; n < 10; ++n) {
                // Takes every second search path, entries 0 to 18, so the list must have at least
                // 19.
                const fs::path below = package / packages_getsearchpaths()[n * 2];
                fs::create_directories(below);
                for (int file = 0; file < 5; ++file)
                    std::ofstream(below / ("file " + std::to_string(file))) << "la";
            }
            // For i = 7 this writes {"name": "package 7", "version": "1.2.3", "author": "me"},
            // with the name of the package's folder.
            std::ofstream(package / PACKAGE_INFO)
                << R"({"name": "package )" << i << R"(", "version": "1.2.3", "author": "me"})";
        }
        char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
        path_fromabsolutesystempath((folder / "packages").c_str(), pathname);
        t_pathid id = 0;
        path_frompathname(pathname, &id, rest);
        package_path_vx9 = id;
        // Replaces the whole list, so the temporary folder is the only one that packages are read
        // from. The cache is built after this, when all files exist.
        package_paths = {id};
        path_buildcache();
    }
    ~library() { fs::remove_all(folder); }
};

const fs::path& packages() {
    static const library made;
    return made.folder;
}

void read_first(benchmark::State& state) {
    // Called for its effect: the files and the paths must exist before timing starts.
    packages();
    for (auto _ : state) {
        state.PauseTiming();
        // Undoes the previous pass outside the timing. For each kind of folder it lists those of
        // the packages and takes them off the search path, so that the build below has to add them
        // all again.
        for (const char* const* name = packages_getsearchpaths(); *name; ++name) {
            _linklist* const folders = packages_createsubpathlist(*name, 0);
            // The list holds path ids in place of pointers, hence the cast through intptr_t.
            for (const linklistelem* e = folders->head; e; e = e->next)
                path_remove(&s_pathlist_search, (t_pathid)(intptr_t)e->thing, 1);
            object_free(folders);
        }
        state.ResumeTiming();
        packages_path_build();
    }
}

void read_again(benchmark::State& state) {
    packages();
    // One untimed build, so that each timed one meets folders that are already known.
    packages_path_build();
    for (auto _ : state)
        packages_path_build();
}

void run_find(benchmark::State& state) {
    // Printing the size and the time makes find ask for the status of each file instead of listing
    // names alone. The double backslash leaves the line break for find to interpret.
    const std::string command =
        "find '" + (packages() / "packages").string() + "' -printf '%f %s %T@\\n' > /dev/null";
    for (auto _ : state)
        if (system(command.c_str()))
            state.SkipWithError("find failed");
}

// Shared by the collection and the set, so both hold the same 1,000 names.
const std::vector<std::string>& names() {
    static const std::vector<std::string> made = [] {
        std::vector<std::string> all;
        for (int i = 0; i < 1000; ++i)
            all.push_back("sound " + std::to_string(i) + ".wav");
        return all;
    }();
    return made;
}

void ask_collection(benchmark::State& state) {
    packages();
    collection_initclass();
    std::vector<atom> atoms(names().size());
    for (size_t i = 0; i < atoms.size(); ++i)
        atom_setsym(&atoms[i], gensym(names()[i].c_str()));
    collection* const sounds =
        collection_new("sounds"_sym, COLLECTION_FILELIST, (long)atoms.size(), atoms.data());
    _dictionary* files = nullptr;
    // The loop asks the dictionary that this fills, not the collection. Both are freed at the end.
    collection_maketestdictionary(sounds, &files);
    size_t i = 0;
    // gensym is inside the timing on purpose of a fair start: both sides begin with a C string,
    // and ask_set builds a std::string from its own. The indices go 0, 919, 838 and so on, through
    // all 1,000.
    for (auto _ : state)
        benchmark::DoNotOptimize(
            dictionary_hasentry(files, gensym(names()[i++ * 7919 % names().size()].c_str())));
    object_free(files);
    object_free(sounds);
}

void ask_set(benchmark::State& state) {
    const std::unordered_set<std::string> files(names().begin(), names().end());
    size_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(files.count(names()[i++ * 7919 % names().size()].c_str()));
}

YARDSTICK("200 packages, first time", read_first, "find over them", run_find, 5);
YARDSTICK("200 packages, again", read_again, "find over them", run_find, 3);
YARDSTICK("is a file in a collection", ask_collection, "unordered_set of names", ask_set, 3);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
