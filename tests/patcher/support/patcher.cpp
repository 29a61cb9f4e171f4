/*
 * Gives tests a patcher environment without windows: a view class and a box class that write down
 * what they hear, and helpers that create patchers, boxes and views from JSON. SetUp registers the
 * classes once in a process and empties the two logs. Messages from patchers reach the views'
 * methods and gather in s_notified, while bangs to boxes gather in s_banged; notified and banged
 * return a log and empty it. TearDown frees what a test has left, by the patcher ids that
 * new_patcher collects and by the set of living views.
 */
#include "tests/patcher/support/patcher.h"

#include "files/paths/writingthread.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/patcher.h"
#include "tests/support/fromjson.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/inlet.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"

#include <cstddef>
#include <set>
#include <utility>

// A view without a window. Its attributes are fields that anybody may set.
struct testview {
    // First, because a view is used as an object; the place of obex is told to the class in
    // make_view_class.
    object ob;
    void* obex;
    _jpatcher* patcher;
    _rect rect;
    double zoomfactor;
    char visible, locked, presentation, viewownswindow;
};

static zubclass* s_view_class;
static zubclass* s_box_class;
static std::string s_notified;

void PatcherTest::note(const std::string& line) {
    // Line breaks stand only between lines, so a single note compares equal to its plain text.
    s_notified += (s_notified.empty() ? "" : "\n") + line;
}

static void write_down(const char* kind, atom* atoms, const char* id) {
    PatcherTest::note(std::string(kind) + atom_getsym(atoms)->name + id);
}

static std::set<testview*> s_views; // that live

static void hear_patcher(testview* view, symbol*, long, atom* atoms) {
    // Once the patcher is going away, view_free must not touch it; the null tells it so. The
    // notice itself is still written down.
    if (atom_getsym(atoms) == "free"_sym)
        view->patcher = nullptr;
    write_down("patcher ", atoms, "");
}

// The first atom is the name of the notice, the second the box that it is about.
static void hear_box(testview*, symbol*, long, atom* atoms) {
    write_down("box ", atoms,
               (" " + std::string(((_jbox*)atom_getobj(atoms + 1))->id->name)).c_str());
}

static void hear_line(testview*, symbol*, long, atom* atoms) {
    write_down("line ", atoms, "");
}

static long set_visible(testview* view, void*, long count, atom* atoms) {
    const char visible = count > 0 && atom_getlong(atoms);
    // Adds the difference, so repeating a value changes nothing: 0 to 1 adds one, 1 to 1 adds
    // zero, 1 to 0 takes one away. Needs a view that still has its patcher.
    view->patcher->visibleviews += visible - view->visible;
    view->visible = visible;
    return 0;
}

static void* view_new(symbol*, long count, atom* atoms) {
    auto* view = (testview*)object_alloc(s_view_class);
    // The first atom has to be the patcher; the lines below and the setter of "visible" rely on
    // it.
    view->patcher = (_jpatcher*)atom_getobj(atoms);
    s_views.insert(view);
    view->locked = view->patcher->askedlocked;
    view->zoomfactor = 1;
    // With the patcher as sole argument, as in show, the view has its own window; a second
    // argument makes this 0.
    view->viewownswindow = count < 2;
    jpatcher_linkview(view->patcher, view);
    // Goes through the attribute and not the field, so that set_visible counts the view in its
    // patcher.
    object_attr_setchar(view, "visible"_sym, 1);
    return view;
}

static void view_free(testview* view) {
    // Comes before the early return: the last loop of TearDown ends only because each freed view
    // leaves the set.
    s_views.erase(view);
    if (!view->patcher)
        return;
    // Undoes view_new in reverse: first out of the count of visible views, then out of the
    // patcher's list.
    object_attr_setchar(view, "visible"_sym, 0);
    jpatcher_unlinkview(view->patcher, view);
}

// The view answers as its own holder and its own root, as nothing is around it.
static void* get_holder(testview* view, void** holder) {
    return *holder = view;
}

static void make_view_class() {
    zubclass* c = class_new("patcherview", (method)view_new, (method)view_free, sizeof(testview),
                            nullptr, ATYPE_GIMME, 0);
    class_obexoffset_set(c, offsetof(testview, obex));
    const struct {
        const char* name;
        const char* type;
        long offset;
        method set;
    } fields[] = {
        {"patcher", "object", offsetof(testview, patcher), nullptr},
        {"zoomfactor", "float64", offsetof(testview, zoomfactor), nullptr},
        {"visible", "char", offsetof(testview, visible), (method)set_visible},
        {"locked", "char", offsetof(testview, locked), nullptr},
        {"presentation", "char", offsetof(testview, presentation), nullptr},
        {"viewownswindow", "char", offsetof(testview, viewownswindow), nullptr},
    };
    // Fields without a setter are written directly; only "visible" has one, because the patcher's
    // count has to follow.
    for (const auto& f : fields)
        class_addattr(c, attr_offset_new(f.name, gensym(f.type), 0, nullptr, f.set, f.offset));
    class_addattr(c, attr_offset_array_new("rect", "float64"_sym, 4, 0, nullptr, nullptr, 0,
                                           offsetof(testview, rect)));
    class_addmethod(c, (method)hear_patcher, "patchernotify", ATYPE_GIMME, 0);
    class_addmethod(c, (method)hear_box, "boxnotify", ATYPE_GIMME, 0);
    class_addmethod(c, (method)hear_line, "linenotify", ATYPE_GIMME, 0);
    class_addmethod(c, (method)get_holder, "getholder", ATYPE_CANT, 0);
    class_addmethod(c, (method)get_holder, "rootpatcherview", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_view_class = c;
}

struct testbox {
    _jbox box;
    // Owned by the box and null until new_subpatcher fills it; box_free frees it before the box
    // itself.
    _jpatcher* inner;
};

static void* box_new(symbol*, long count, atom* atoms) {
    auto* x = (testbox*)object_alloc(s_box_class);
    if (!x)
        return nullptr;
    if (jbox_new(&x->box, boxflag_drawfirstin | boxflag_growboth, count, atoms)) {
        object_free(x);
        return nullptr;
    }
    x->box.firstin = &x->box.header;
    outlet_new(x, nullptr);
    outlet_new(x, nullptr);
    jbox_ready(&x->box);
    return x;
}

static void box_free(testbox* x) {
    if (x->inner)
        object_free(x->inner);
    jbox_free(&x->box);
}

// There is one subpatcher at most, so any index but 0 gives null, which ends a caller's count.
static void* box_subpatcher(testbox* x, long index, void*) {
    return index == 0 ? x->inner : nullptr;
}

static std::string s_banged;

static void hear(const char* what, _jbox* box) {
    s_banged += (s_banged.empty() ? "" : "\n") + std::string(what) + " " + box->id->name;
}

static void make_box_class() {
    zubclass* c = class_new("testbox", (method)box_new, (method)box_free, sizeof(testbox), nullptr,
                            ATYPE_GIMME, 0);
    // Lets box_new receive its dictionary among the atoms, from which jbox_new reads the box.
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addmethod(c, (method)box_subpatcher, "subpatcher", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](_jbox* x) { hear("loadbang", x); }, "loadbang", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](_jbox* x) { hear("freebang", x); }, "freebang", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](_jbox* x) { hear("closebang", x); }, "closebang", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](_jbox* x) { hear("savebang", x); }, "savebang", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](_jbox* x) { hear("imbed", x); }, "imbed", ATYPE_CANT, 0);
    class_register("box"_sym, c);
    s_box_class = c;
}

void PatcherTest::SetUp() {
    SchedulerTest::SetUp();
    // The static makes this block run for the first test only, since the classes stay registered
    // for the whole process. The view class comes before jpatcher_api_init, the box class after
    // it.
    static const bool started = [] {
        make_view_class();
        parameter_init();
        jpatcher_api_init();
        make_box_class();
        for (int i = 0; i < 10; ++i) // each new class leaves a call in the queue
            sched_dequeue();
        return true;
    }();
    (void)started;
    // The results are dropped on purpose: both calls empty the logs, so a test doesn't see lines
    // from setup or from the test before.
    notified();
    banged();
}

void PatcherTest::TearDown() {
    writing_finish(); // preferences may still be on their way to the disk
    // Ids instead of pointers, as a test may have freed its patcher already; the lookup then gives
    // null and the id is skipped.
    for (symbol* id : ids)
        if (_jpatcher* x = jpatcher_frompatcherid(id)) {
            // Views go before their patcher. Each one unlinks itself in view_free, so the next
            // call returns another view until none is left.
            while (void* view = jpatcher_get_firstview(x))
                object_free(view);
            object_free(x);
        }
    // What remains are views whose patcher isn't in ids or was freed earlier.
    while (!s_views.empty())
        object_free(*s_views.begin());
    pass_time(0); // what they deferred
    SchedulerTest::TearDown();
}

_dictionary* PatcherTest::parse(const char* json) {
    return parse_record(json);
}

_jpatcher* PatcherTest::new_patcher(const char* json) {
    auto* const x = (_jpatcher*)new_from_record("nobox", "jpatcher", parse(json));
    // Remembered for TearDown; a test may still free the patcher itself.
    if (x)
        ids.push_back(x->patcherid);
    return x;
}

_jbox* PatcherTest::new_box(_jpatcher* patcher, const char* json, const char* name) {
    _dictionary* const d = parse(json);
    // Goes in as a reference, because the box's dictionary doesn't own the patcher.
    dictionary_appendobject_flags(d, common_sym(hash_P), patcher, KFLAG_REF);
    // As the program does, or subpatchers have clocks of their own.
    void* const before = std::exchange(common_sym(hash_P)->thing, (void*)patcher);
    auto* const box = (_jbox*)new_from_record("box", name, d);
    // The old value comes back even if no box was made, so the next creation isn't taken to be
    // inside this patcher.
    common_sym(hash_P)->thing = before;
    return box;
}

void* PatcherTest::show(_jpatcher* patcher) {
    atom argument;
    atom_setobj(&argument, patcher);
    // One argument, so the view counts as having its own window.
    return object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
}

std::string PatcherTest::notified() {
    return std::exchange(s_notified, {});
}

// The box has to be a testbox, as the cast relies on it. The inner patcher isn't put into ids: it
// belongs to the holder and is freed with it.
_jpatcher* PatcherTest::new_subpatcher(_jpatcher* around, const char* json, const char* box) {
    auto* holder = (testbox*)new_box(around, box);
    // While the inner patcher is created, the two symbols point to the patcher and the box around
    // it; afterwards both get their former values back.
    void* const patcher = std::exchange(common_sym(hash_P)->thing, (void*)around);
    void* const outside = std::exchange(common_sym(hash_B)->thing, (void*)holder);
    holder->inner = (_jpatcher*)new_from_record("nobox", "jpatcher", parse(json));
    common_sym(hash_P)->thing = patcher;
    common_sym(hash_B)->thing = outside;
    jpatcher_imbed(holder->inner, holder);
    return holder->inner;
}

std::string PatcherTest::banged() {
    return std::exchange(s_banged, {});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
