// Finding files by name on a large search path, and reading that path.
#include "bench/support/yardstick.h"
#include "files/searchpath/searchpath.h"
#include "tests/support/start_kernel.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/path.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>
#include <unordered_map>
#include <vector>

namespace fs = std::filesystem;

namespace {

// Folders of patchers on the search path, and a default folder with none of them. Removed when the
// program ends.
struct library {
    // 500 folders of 20 files make 10,000 patchers.
    static constexpr int folders = 500, files = 20;
    fs::path folder;
    // Names without a suffix, as they are asked for. The map leads from such a name to the full
    // path of its file.
    std::vector<std::string> names;
    std::unordered_map<std::string, std::string> map;
    // The file types that a search accepts. count says how many of the places are filled, and both
    // sides of the comparison use the same list.
    uint32_t types[TYPELIST_MOST];
    short count = 0;

    library() {
        start_kernel();
        char name[] = "/tmp/locatefile_bench.XXXXXX";
        folder = fs::canonical(mkdtemp(name));
        fs::create_directory(folder / "default");
        // Numbers run on from folder to folder: file 4 of folder 3 is search/3/part 64.zubpat.
        for (int i = 0; i < folders; ++i) {
            const fs::path below = folder / "search" / std::to_string(i);
            fs::create_directories(below);
            for (int n = 0; n < files; ++n) {
                const std::string file = "part " + std::to_string(i * files + n);
                std::ofstream(below / (file + ".zubpat")) << "{}";
                names.push_back(file);
                map[file] = below / (file + ".zubpat");
            }
        }
        // File dates are whole seconds: what changed in this one is looked at again each time.
        for (const char* each : {"default", "search"})
            fs::last_write_time(folder / each,
                                fs::file_time_type::clock::now() - std::chrono::hours(1));
        // Both externals and patchers are asked for, so the suffixes of both kinds have to be
        // considered although the files are all patchers.
        typelist_make(types, TYPELIST_EXTERNALS | TYPELIST_PATCHERS, &count);
        path_restoredefault(id_of("default"));
        path_buildcache();
        // The list starts from the one folder search, whose subfolders hold the patchers.
        path_build(&s_pathlist_search, id_of("search"), 1);
    }
    ~library() { fs::remove_all(folder); }

    // Turns a folder below the temporary one into its number, in two steps: the system path
    // becomes a pathname, and that is split into a number and a rest. The rest is ignored.
    t_pathid id_of(const char* name) const {
        char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
        t_pathid id = 0;
        path_fromabsolutesystempath((folder / name).c_str(), pathname);
        path_frompathname(pathname, &id, rest);
        return id;
    }
};

library& files() {
    static library made;
    return made;
}

void locate(benchmark::State& state) {
    library& all = files();
    size_t i = 0;
    for (auto _ : state) {
        char name[PATH_NAME_SIZE];
        // locatefile_extended takes a buffer that it may write to, so each round gives it a fresh
        // copy. The step of 7919 jumps between folders and reaches all 10,000 names before one
        // repeats.
        snprintf(name, sizeof name, "%s", all.names[i++ * 7919 % all.names.size()].c_str());
        t_pathid id;
        uint32_t type;
        // Anything but 0 means that the name was not found.
        if (locatefile_extended(name, &id, &type, all.types, all.count))
            state.SkipWithError("not found");
    }
}

// The names that are tried: in the default folder as it is and with each suffix, then the file.
void look_up_and_stat(benchmark::State& state) {
    library& all = files();
    std::vector<std::string> suffixes{""};
    // Collects the suffixes of each accepted type, leaving out those that fileformat_subok
    // refuses. The call sets count to the number it put into known.
    for (short i = 0; i < all.count; ++i) {
        symbol* known[64];
        long count;
        fileformat_typetosuffix(all.types[i], known, &count);
        for (long n = 0; n < count; ++n)
            if (fileformat_subok(known[n]->name))
                suffixes.push_back(known[n]->name);
    }
    // Ends with a slash, so that a name can be appended directly.
    const std::string near = all.folder / "default/";
    size_t i = 0;
    for (auto _ : state) {
        const std::string& name = all.names[i++ * 7919 % all.names.size()];
        struct stat status;
        // The default folder is empty, so these calls all fail. They stand for the cost of looking
        // there first.
        for (const std::string& suffix : suffixes)
            benchmark::DoNotOptimize(stat((near + name + suffix).c_str(), &status));
        // The last call finds the file. The result of find needs no check, because names and map
        // are filled together.
        benchmark::DoNotOptimize(stat(all.map.find(name)->second.c_str(), &status));
    }
}

// 5,000 folders and 100,000 files.
const fs::path& tree() {
    static const struct removed {
        fs::path path;
        removed() {
            start_kernel();
            char name[] = "/tmp/pathcache_bench.XXXXXX";
            path = fs::canonical(mkdtemp(name));
            // A hundred folders with 50 in each: number 123 becomes 2/23 and holds the files 2460
            // to 2479.
            for (int i = 0; i < 5000; ++i) {
                const fs::path folder = path / std::to_string(i / 50) / std::to_string(i % 50);
                fs::create_directories(folder);
                for (int n = 0; n < 20; ++n)
                    std::ofstream(folder / ("file " + std::to_string(i * 20 + n) + ".zubpat"));
            }
        }
        ~removed() { fs::remove_all(path); }
    } made;
    return made.path;
}

void build_cache(benchmark::State& state) {
    pathlink* list = nullptr;
    char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
    t_pathid id = 0;
    path_fromabsolutesystempath(tree().c_str(), pathname);
    path_frompathname(pathname, &id, rest);
    // Listing the folders happens before the loop, so the time covers filling the cache and not
    // the search for folders.
    path_build(&list, id, 1);
    for (auto _ : state) {
        // Every round starts with a new cache; one that was already filled would not have to do
        // the same work.
        pathcache_fast* cache = pathcache_fast_new(997);
        for (const pathlink* link = list; link; link = link->next)
            pathcache_fast_addfolder(cache, link->id);
        // The clock stands still while the cache is freed, which leaves just the building in the
        // result.
        state.PauseTiming();
        object_free(cache);
        state.ResumeTiming();
    }
}

void run_find(benchmark::State& state) {
    // Asks for name, size and modification time, so find has to query each file and not just read
    // the folders. The doubled backslash leaves the \n to find, which turns it into a line end.
    const std::string command = "find '" + tree().string() + "' -printf '%f %s %T@\\n' > /dev/null";
    for (auto _ : state)
        if (system(command.c_str()))
            state.SkipWithError("find failed");
}

YARDSTICK("locatefile_extended of a patcher", locate, "unordered_map, stat of each name tried",
          look_up_and_stat, 1.5);
YARDSTICK("index 100,000 files in 5,000 folders", build_cache, "find -printf", run_find, 1.0);

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
