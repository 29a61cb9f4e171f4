// The record of a collective, for the sources that read, write and open them.
#pragma once

#include "files/paths/filestamp.h"
#include "packages/archive.h"
#include "packages/collective.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

struct clock;

constexpr t_pathid NO_FILE = 0x7fff; // the folder of a collective that has no file of its own
constexpr t_pathid FIRST_VOLUME = 10;

// The resources of a file, in which old collectives keep their entries. This system has none, so
// opening them always fails; tests bring their own.
struct resourcefile {
    virtual ~resourcefile() = default;
    virtual long count(uint32_t type) = 0;
    // Index from 1. An empty name for resources that are no files.
    virtual void info(uint32_t type, long index, long* id, const char** name) = 0;
    virtual sysmem_handle load(uint32_t type, long id) = 0; // new memory, or null
};
extern resourcefile* (*g_open_resources)(const char* name,
                                         t_pathid path); // null when there are none

struct collectivetables {
    struct namesakes {
        xpcentry* first;
        std::vector<xpcentry*> others;
    };
    // The entries that aren't hidden, by lookup name, in their order.
    std::unordered_map<std::string_view, namesakes> names;
    bool indexed = false;
    uint64_t identity = 0; // that it is written with; 0: none
    std::string problem;   // that ended its building; empty when the user did
};

struct xpcoll {
    object header;
    symbol* filename;
    _linklist* entries;
    t_pathid volume; // 0 while it is written
    t_pathid path;
    sysfile* file;
    resourcefile* resources;
    long argc;
    atom* argv;
    int8_t loading;
    int8_t held;     // somebody has referenced it: the last one to let go frees it
    long references; // of documents and others who want it to stay
    long uses;       // by open entries, and by the steps of opening
    void* client;
    method callback;
    long hidden;                // bit 0: searches by name pass it over
    long conflicts, unresolved; // valid unless they are stale
    int8_t stale;
    struct clock* latefree; // of named data only
    t_pathid extraction;    // 0: no such folder
    pathcache_fast* cache;  // of what is in it; null while there is nothing
    collectivetables* tables;
    long failure;    // the first one while it is written
    symbol* target;  // the file that it replaces when all is written
    FileStamp stamp; // of the file from which it is read
};

// Keeps a collective while it is worked on. When it was let go meanwhile, it goes at the end.
class CollectiveInUse {
public:
    explicit CollectiveInUse(xpcoll* x) : x(x) { ++x->uses; }
    ~CollectiveInUse() {
        if (x)
            release();
    }
    CollectiveInUse(const CollectiveInUse&) = delete;
    bool release(); // false when it went

private:
    xpcoll* x;
};

xpcoll* xpcoll_new(symbol* name, t_pathid path, sysfile* file, t_pathid volume);
xpcentry* xpcentry_new(xpcoll* owner); // appended
void xpcentry_setname(xpcentry* entry, symbol* name);
long xpcoll_loaddirectory(xpcoll* x);
void xpcoll_closefile(xpcoll* x);
extern bool g_collective_debug;

// xpcoll_addfilehandle that tells how far it is, and fails when the answer is false.
xpcentry* xpcoll_addlargefile(xpcoll* x, const char* name, sysfile* file, uint32_t type,
                              uint32_t date, long flags, const PackingProgress& going);

// Files and bundles by name and folder, but none whose name is in there already. False after an
// error of the client, or when the user has cancelled.
bool xpcoll_addfiles(xpcoll* x, void* client,
                     const std::vector<std::pair<symbol*, t_pathid>>& files);

constexpr char collective_unwritten[] = "The file can't be written.";
constexpr char collective_patcherless[] = "The patcher was closed meanwhile.";
void collective_tellproblem(const std::string& problem); // nothing when it is empty

// Files on disk.
std::string xpcentry_storedfolder(const xpcentry* entry); // that it holds; empty when it holds none
void xpcoll_createtempfolder();
t_pathid xpcoll_temppath_forinstance(xpcoll* x);
void xpcoll_copyassets(xpcoll* x);
// 0 when what was put on disk holds the name.
long xpcoll_filesearch_tempfolder(xpcoll* x, const char* name, t_pathid* path, uint32_t* type);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
