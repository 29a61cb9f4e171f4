/*
 * Registers a small "jpatcher" class whose constructor, methods and attribute setter leave words
 * in one shared log, which tests read with happened(). SetUp makes the class once and points the
 * loadbang upcalls at the same log. While a patcher is made it also makes the objects of its
 * boxes, so what an inner patcher logs stands after the entry of the outer one. TearDown frees the
 * patchers still open and puts the upcalls back.
 */
#include "tests/files/support/patchers.h"

#include "kernel/upcalls.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

#include <set>
#include <utility>

static std::string s_happened;
std::function<void(const std::string&)> PatcherFilesTest::react;

static void log(const std::string& line) {
    s_happened += (s_happened.empty() ? "" : " ") + line;
}

namespace {
struct testpatcher {
    object ob;
    symbol* name;
    char ishelpfile;
};
} // namespace

static zubclass* s_class;
// patcher_new puts each one in and patcher_free takes it out, so TearDown finds just those that
// nobody freed.
static std::set<testpatcher*> s_patchers; // that are open

static void make_object(const char* text) {
    long count = 0;
    atom* atoms = nullptr;
    if (atom_setparse(&count, &atoms, text) || !count)
        return;
    // The first atom names the class and the rest are its arguments: "inner 1 2" parses to three
    // atoms, so newload gets "inner" and two. The object goes at once, as only what it logs while
    // being made matters.
    if (void* x = newload(atom_getsym(atoms), count - 1, atoms + 1))
        object_free(x);
    sysmem_freeptr(atoms);
}

static void* patcher_new(symbol*, long argc, atom* argv) {
    auto* x = (testpatcher*)object_alloc(s_class);
    s_patchers.insert(x);
    auto* d = argc ? (_dictionary*)atom_getobjclass(argv, gensym("dictionary")) : nullptr;
    // Set before the early return, because the loadbang upcall reads the name of patchers without
    // a dictionary too.
    x->name = gensym("");
    if (!d) {
        log("+empty");
        return x;
    }
    long count = 0;
    atom* atoms = nullptr;
    dictionary_getsym(d, gensym("filename"), &x->name);
    // With more than three atoms and a long in front, just the second and third are told: 1007 1 2
    // 0 gives "(1 2)".
    dictionary_getatoms(d, gensym("arguments"), &count, &atoms);
    // The number that stands for "#0" is another one each time.
    log("+" + std::string(x->name->name) + "(" +
        (count > 3 && atoms->type == ATYPE_LONG ? describe(2, atoms + 1) : describe(count, atoms)) +
        ")");
    if (PatcherFilesTest::react)
        PatcherFilesTest::react(x->name->name);
    if (!dictionary_getatoms(d, gensym("boxes"), &count, &atoms))
        for (long i = 0; i < count; ++i)
            make_object(atom_getsym(atoms + i)->name);
    // Has to come after the loop, which still reads the atoms of this entry.
    dictionary_deleteentry(d, gensym("boxes")); // patchers change their dictionary
    return x;
}

static void patcher_free(testpatcher* x) {
    s_patchers.erase(x);
}

// One instance for each message, since a method isn't told which name it was called by: hear<1>
// logs "vis".
template <int number> static void* hear(testpatcher*) {
    static constexpr const char* names[] = {"setclass", "vis", "front"};
    log(names[number]);
    return nullptr;
}

static void* hear_filename(testpatcher*, const char* name, long, long kind) {
    log("filename " + std::string(name) + " " + std::to_string(kind));
    return nullptr;
}

// Takes the place of the plain store at the attribute's offset: the value is logged and not kept.
// No argument counts as 0.
static long set_ishelpfile(testpatcher*, void*, long argc, atom* argv) {
    log(argc && atom_getlong(argv) ? "ishelpfile" : "isnohelpfile");
    return 0;
}

static kernel_upcalls s_before;

void PatcherFilesTest::SetUp() {
    SearchTest::SetUp();
    // The class outlives a single test, so later ones in the same process use it again.
    if (!s_class) {
        s_class = class_new("jpatcher", (method)patcher_new, (method)patcher_free,
                            sizeof(testpatcher), nullptr, ATYPE_GIMME, 0);
        class_addmethod(s_class, (method)hear<0>, "setclass", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)hear<1>, "vis", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)hear<2>, "front", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)hear_filename, "filename", ATYPE_CANT, 0);
        class_addattr(s_class,
                      attr_offset_new("ishelpfile", gensym("char"), 0, nullptr,
                                      (method)set_ishelpfile, offsetof(testpatcher, ishelpfile)));
        class_register(gensym("nobox"), s_class);
    }
    s_before = g_upcalls;
    g_upcalls.loadbang_patcher = [](void* x) {
        log("loadbang " + std::string(((testpatcher*)x)->name->name));
    };
    g_upcalls.loadbang_dequeue = [] { log("dequeue"); };
    // Drops what set-up itself logged, so a test starts with an empty log.
    happened();
}

void PatcherFilesTest::TearDown() {
    react = nullptr;
    // object_free leads to patcher_free, which erases the element; that is what moves begin() on
    // and ends the loop.
    while (!s_patchers.empty())
        object_free(*s_patchers.begin());
    // This one upcall keeps its present value, while all others return to what they were before
    // SetUp.
    const auto poststring = g_upcalls.poststring;
    g_upcalls = s_before;
    g_upcalls.poststring = poststring;
    SearchTest::TearDown();
}

std::string PatcherFilesTest::happened() {
    return std::exchange(s_happened, {});
}

void PatcherFilesTest::write_patcher(const std::string& name,
                                     std::initializer_list<const char*> boxes) {
    std::string text = "{\"patcher\": {\"fileversion\": 1, \"boxes\": [";
    for (const char* box : boxes)
        text += (box == *boxes.begin() ? "\"" : ", \"") + std::string(box) + "\"";
    write(name, text + "]}}");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
