/*
 * Makes, edits, shows and frees real patchers and checks what they leave behind in the program:
 * symbol bindings, the current scheduler and event context, windows, queues and the kernel's table
 * of functions. Helpers of the fixture make patchers, subpatchers and boxes from JSON, and banged,
 * posted, heard and notified hand over what was noted since they were last asked. Tests that
 * replace something global keep the old value and put it back, because later tests run in the same
 * process. Deferred work happens only when a test runs the queue or lets time pass.
 */
#include "kernel/object/class.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/snapshots/snapshotlist.h"
#include "patcher/startup.h"
#include "patcher/startupclasses.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/atoms.h"
#include "tests/support/receiver.h"
#include "zub/attr.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/hashtab.h"
#include "zub/loadbang.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"
#include "zub/window.h"

using Patcher = PatcherTest;

// What making a patcher may change for its own time only.
struct Surroundings {
    // The initialisers read the global state, so making a Surroundings takes a picture of the
    // present moment. A test keeps one from before and compares it with a fresh one.
    void* patcher = common_sym(hash_P)->thing;
    void* box = common_sym(hash_B)->thing;
    void* prototype = jpatcher_getnextobexprototype();
    scheduler* s = scheduler_get();
    eventcontext* context = eventcontext_get();

    bool operator==(const Surroundings&) const = default;
};

TEST_F(Patcher, LeavesItsSurroundingsAsTheyWere) {
    void *outside = new_receiver(), *box = new_receiver();
    common_sym(hash_B)->thing = box;
    _hashtab* prototype = hashtab_new(0);
    hashtab_storeflags(prototype, "handed"_sym, outside, KFLAG_DATA);
    // With the additional flag 0x200 an entry also reaches the patchers inside. "handed", which
    // lacks it, must be found in the patcher itself but not in its subpatcher.
    hashtab_storeflags(prototype, "deep"_sym, outside, KFLAG_DATA | 0x200);
    jpatcher_setnextobexprototype(prototype);
    // Taken after the bindings were set to real objects, so the test would notice if making a
    // patcher just cleared them instead of putting them back.
    const Surroundings before;
    _jpatcher* p = new_patcher();
    EXPECT_EQ(Surroundings(), before);
    EXPECT_EQ(p->constructing, 0);
    EXPECT_FALSE(p->savedpatcherbinding || p->savedboxbinding);
    // Making a patcher leaves the prototype in place. It has to go before the subpatcher is made,
    // which would otherwise get both entries directly and not by way of its parent.
    jpatcher_setnextobexprototype(nullptr);
    common_sym(hash_B)->thing = nullptr;
    object_free(prototype);

    void* value = nullptr;
    object_obex_lookup(p, "handed"_sym, &value);
    EXPECT_EQ(value, outside);
    _jpatcher* inner = new_subpatcher(p);
    EXPECT_NE(object_obex_lookup(inner, "handed"_sym, &value), 0);
    object_obex_lookup(inner, "deep"_sym, &value);
    EXPECT_EQ(value, outside);
    object_free(p);
    object_free(outside);
    object_free(box);
}

TEST_F(Patcher, MadeOfNothingHoldsNoLaterOne) {
    const Surroundings before;
    void* const empty = jpatcher_load_frombuffer(nullptr, 0, nullptr, 0, 0, nullptr);
    ASSERT_NE(empty, nullptr);
    EXPECT_EQ(Surroundings(), before);
    EXPECT_EQ(jpatcher_getparentpatcher(new_patcher()), nullptr);
    object_free(empty);
}

TEST_F(Patcher, ThatCannotBeMadeLeavesItsSurroundingsAsTheyWere) {
    new_patcher();
    const Surroundings before;
    // Without a controller there is no patcher.
    zubclass* c = class_getifloaded("nobox"_sym, "jpatchercontroller"_sym);
    // The class is shared by the whole program, so its real constructor is kept and put back as
    // soon as the one attempt has failed.
    const method constructor = c->constructor->function;
    c->constructor->function = (method) + []() -> void* { return nullptr; };
    EXPECT_EQ(new_patcher(), nullptr);
    c->constructor->function = constructor;
    EXPECT_EQ(Surroundings(), before);
}

TEST_F(Patcher, HasASchedulerWhoseClocksFire) {
    _jpatcher* p = new_patcher();
    _jpatcher* inner = new_subpatcher(p);
    scheduler* s = scheduler_fromobject(p);
    EXPECT_NE(s, scheduler_getglobal());
    EXPECT_EQ(scheduler_fromobject(inner), s);
    EXPECT_EQ(scheduler_getowner(s), p);
    // The clock's function captures nothing and needs a static to count in. It is set to 0 here in
    // case the test runs more than once in a process.
    static int fired;
    fired = 0;
    // The word struct is needed because the C library has a function named clock, which hides the
    // type.
    struct clock* c = clock_new_withscheduler(
        p, (method) + [](void*) -> void* { return (void*)(long)++fired; }, s);
    clock_fdelay(c, 5);
    pass_time(60000); // outside a poll, delays count from the time of day
    EXPECT_EQ(fired, 1);
    freeobject(c);
}

TEST_F(Patcher, FromOldArgumentsStaysCurrentUntilItsTextWasRead) {
    atom arguments[] = {long_atom(10), long_atom(20), long_atom(300), long_atom(400)};
    auto* p = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 4, arguments);
    EXPECT_EQ(common_sym(hash_P)->thing, p);
    EXPECT_EQ(p->defrect.width, 300);
    EXPECT_EQ(p->importing, 1);

    // What it remembers of the patcher around it goes with that patcher.
    _jpatcher* around = new_patcher();
    // The inner patcher remembers this one as the binding to put back. Since it is freed first,
    // the inner one has to forget it, and freeing the inner one then leaves the symbol empty
    // instead of pointing to freed memory.
    common_sym(hash_P)->thing = around;
    auto* inner = (_jpatcher*)object_new_typed("nobox"_sym, "jpatcher"_sym, 4, arguments);
    EXPECT_EQ(jpatcher_getparentpatcher(inner), around);
    object_free(around);
    EXPECT_EQ(jpatcher_getparentpatcher(inner), nullptr);
    object_free(inner);
    EXPECT_EQ(common_sym(hash_P)->thing, nullptr);
    object_free(p);
}

// "receive" and "value" make one under any name that somebody types.
TEST_F(Patcher, TakesNoBusForWhatTheProgramKeepsUnderItsName) {
    through_initclass();
    for (const char* name :
         {"#P", "#B", "#PD", "##nextobexprototype##", "##currently_open_projects##",
          "__newobj_old_object__", "defs", "__controller__", "__sxformat__"}) {
        EXPECT_EQ(through_new(gensym(name)), nullptr);
        EXPECT_EQ(posted(), std::string(name) + ": already exists");
    }
    // Names that merely look like the reserved ones stay usable. Each bus is detached again, as
    // through_new would otherwise leave it behind.
    for (const char* name : {"#1", "#", "#verse", "__volume", "definitions"}) {
        through* const bus = through_new(gensym(name));
        EXPECT_TRUE(bus) << name;
        through_detach(bus);
    }
}

TEST_F(Patcher, OpensAWindowWhenItsFileSaysSo) {
    _jpatcher* p = new_patcher(R"({"visible": 1, "locked": 0})");
    void* view = jpatcher_get_firstview(p);
    ASSERT_TRUE(view);
    EXPECT_EQ(object_attr_getlong(view, "locked"_sym), 0);
    // The file's "locked": 0 goes to the view, while the patcher's own state still says locked.
    EXPECT_EQ(jpatcher_get_locked(p), 1);
    // A patcher that is visible already gives its present view and opens no second one.
    EXPECT_EQ(jpatcher_vis_imp(p, 1), view);
    object_free(view);
}

TEST_F(Patcher, NewFromTheMenuIsShownUnlockedAndPlaysSoftly) {
    _jpatcher* p = jpatcher_newdefault();
    ASSERT_TRUE(p);
    void* view = jpatcher_get_firstview(p);
    EXPECT_EQ(object_attr_getlong(view, "locked"_sym), 0);
    EXPECT_EQ(std::string(p->name->name).rfind(jwind_getuntitledprefix(), 0), 0u);
    EXPECT_EQ(jpatcher_getdirty(p), 0);
    EXPECT_EQ(object_attr_getfloat(p, "outputlevel"_sym), -12);
    EXPECT_EQ(p->fileversion, jpatcher_get_currentfileversion()) << "or its sizes would be old";
    object_free(view);
    object_free(p);
    EXPECT_EQ(object_attr_getfloat(new_patcher(), "outputlevel"_sym), 0); // as files without one
}

TEST_F(Patcher, RunsFreebangOncePerPatcher) {
    _jpatcher* p = new_patcher();
    new_box(p, R"({"id": "a"})");
    _jpatcher* inner = new_subpatcher(p, "{}", R"({"id": "b"})");
    new_subpatcher(inner, "{}", R"({"id": "c"})");
    _jbox* last = new_box(inner, R"({"id": "d"})");
    banged();
    // Deleting a single box sends no freebang. Freeing the patcher does, from the inside out: c,
    // then b around it, then a.
    object_free(last);
    EXPECT_EQ(banged(), "");
    object_free(p);
    EXPECT_EQ(banged(), "freebang c\nfreebang b\nfreebang a");
}

TEST_F(Patcher, IsDirtyWhenAnEditIsNotSaved) {
    _jpatcher* p = new_patcher();
    _jpatcher* inner = new_subpatcher(p);
    EXPECT_EQ(jpatcher_getdirty(p), 0);
    // An edit inside makes the patcher around it dirty, as both are saved in one file, and setting
    // the flag to 0 can't hide that. With a path of its own the inner patcher answers for itself,
    // and once its saved serial is that of this one edit it is clean.
    edit(inner);
    EXPECT_EQ(jpatcher_getdirty(p), 1);
    jpatcher_set_dirty(p, 0);
    EXPECT_EQ(jpatcher_get_dirty(p), 1);
    inner->path = -5; // a file of its own
    EXPECT_EQ(jpatcher_getdirty(p), 0);
    EXPECT_EQ(jpatcher_getdirty(inner), 1);
    inner->savedserial = 1;
    EXPECT_EQ(jpatcher_getdirty(inner), 0);
    inner->path = 0;
}

TEST_F(Patcher, GoesLaterWhenItIsDisposedOf) {
    _jpatcher* p = new_patcher();
    // Kept because the patcher is gone by the time the test looks for it.
    symbol* id = p->patcherid;
    _jpatcher* inner = new_subpatcher(p);
    jpatcher_dispose(inner);
    EXPECT_EQ(jpatcher_get_count(p), 1);
    sched_dequeue();
    EXPECT_EQ(jpatcher_get_count(p), 0);
    jpatcher_dispose(p);
    sched_dequeue();
    EXPECT_EQ(jpatcher_frompatcherid(id), nullptr);
}

namespace {
struct testproject {
    object ob;
    // Static, as the functions of the class below capture nothing and the objects are freed before
    // the counts are checked.
    static inline long type, freed;
};
} // namespace

TEST_F(Patcher, OwnsTheProjectThatIsEmbedded) {
    zubclass* const c = class_new(
        "testproject", nullptr, (method) + [](testproject*) { ++testproject::freed; },
        sizeof(testproject), nullptr, 0);
    class_addmethod(
        c, (method) + [](testproject*, long type) { testproject::type = type; }, "setkdevtype",
        ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    void *const first = object_alloc(c), *const second = object_alloc(c);
    _jpatcher* const p = new_patcher();
    object_obex_storelong(p, "###kdevtype###"_sym, 0x64636261);
    // The second project replaces the first, which is freed. Embedding the second once more must
    // not free it, so the count stays 1 until the patcher goes and takes it along. The stored type
    // 0x64636261 arrives with its bytes reversed, as 0x61626364.
    for (void* const project : {first, second, second})
        object_method(p, "embedproject"_sym, project);
    EXPECT_EQ(testproject::type, 0x61626364);
    EXPECT_EQ(patcher_project(p), second);
    EXPECT_EQ(testproject::freed, 1); // nobody else has the first
    object_free(p);
    EXPECT_EQ(testproject::freed, 2);
}

// The kernel asks patchers and boxes by these.
TEST_F(Patcher, AnswersTheKernel) {
    _jpatcher* const p = new_patcher();
    _jpatcher* const inner = new_subpatcher(p, "{}", R"({"id": "around"})");
    _jbox* const named = new_box(p, R"({"id": "a", "varname": "lamp"})");
    _jbox* const unnamed = new_box(inner, R"({"id": "b"})");
    void* const view = show(p);
    const kernel_upcalls before = g_upcalls;
    patcher_fillupcalls();
    // Takes the table that was just filled and puts the former one back in one step, so other
    // tests keep theirs.
    const kernel_upcalls now = std::exchange(g_upcalls, before);
    EXPECT_EQ(now.jbox_get_object(named), named);
    EXPECT_STREQ(now.jbox_get_varname(named)->name, "lamp");
    EXPECT_EQ(now.jbox_get_varname(unnamed), ps_);
    EXPECT_EQ(now.jpatcher_get_toppatcher(inner), p);
    EXPECT_EQ(now.jpatcher_get_firstview(p), view);
    EXPECT_EQ(now.jpatcher_get_firstview(inner), nullptr);
    EXPECT_EQ(now.jpatcher_set_outletsdisabled(p, 1), 0);
    EXPECT_EQ(now.jpatcher_get_outletsdisabled(p), 1);
    EXPECT_EQ(now.jpatcher_get_outletsdisabled(inner), 0);

    const auto banged_by = [](auto bang) {
        banged();
        bang();
        return banged();
    };
    const std::string all = banged_by([&] { now.loadbang_patcher(p); });
    EXPECT_EQ(all.substr(0, all.find('\n')), "loadbang b") << "those inside come first";
    // The inner patcher lies in the outer one, so its boxes are reached through both entries of
    // the queue. The result must still equal a single loadbang of the outer patcher.
    loadbang_queueobject(inner);
    loadbang_queueobject(p);
    EXPECT_EQ(banged_by([&] { now.loadbang_dequeue(); }), all) << "each once";
    EXPECT_EQ(banged_by([&] { now.loadbang_dequeue(); }), "");
    for (_jpatcher* const each : {p, inner})
        loadbang_queueobject(each);
    now.loadbang_clearqueue();
    EXPECT_EQ(banged_by([&] { now.loadbang_dequeue(); }), "");
}

// Not a part of the one whose loadbang opens it.
TEST_F(Patcher, HasSnapshotsOfItsOwnWhoeverOpensIt) {
    for (const long variant : {EVENTVARIANT_LOADBANG, EVENTVARIANT_CONSTRUCTION}) {
        eventcontext_begin(EVENTCONTEXT_LOADING, variant, nullptr, new_patcher());
        _jpatcher* const x = new_patcher();
        eventcontext_end();
        // A patcher opened by a loadbang is on its own and gets a list. One that is made while the
        // other is under construction counts as a part of it and gets none.
        EXPECT_EQ(jpatcher_get_snapshotlist(x) != nullptr, variant == EVENTVARIANT_LOADBANG);
    }
}

TEST_F(Patcher, TellsTheApplicationAboutItsFiles) {
    receiver* const application = receiver_new("app");
    // The application is found through this symbol. The second call below, with nothing bound
    // there, must pass quietly, so exactly one message is heard.
    void* const before = std::exchange("zub"_sym->thing, application);
    jpatcher_registerfileformats();
    "zub"_sym->thing = nullptr;
    jpatcher_registerfileformats();
    "zub"_sym->thing = before;
    EXPECT_EQ(heard(), "app: fileformat .json JSON");
    object_free(application);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
