// What the kernel answers itself where nothing stands above it, and the tasks of its end.
#include "kernel/messaging/post.h"
#include "kernel/quittasks.h"
#include "kernel/upcalls.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "zub/bus.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

namespace {

// Collects what listeners hear, one line for each error message; the test clears it before it
// starts to post.
std::string s_told;

void hear_error(void*, symbol*, long argc, atom* argv) {
    s_told += describe(argc, argv) + "\n";
}

// The answer of tell_postname, changed by the test between calls. Null and the empty symbol both
// make postrow_refname fall back to the class name.
symbol* s_postname;
void tell_postname(void*, symbol** name) {
    *name = s_postname;
}

// The "error" method is what lets an object of such a class listen after error_subscribe. The
// objects have no fields of their own, so the plain object size is enough.
zubclass* class_named(const char* name) {
    zubclass* const c = class_new(name, nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(c, (method)hear_error, "error", ATYPE_GIMME, 0);
    return c;
}

} // namespace

using Upcalls = KernelTest;

TEST_F(Upcalls, TellLinesToThoseWhoListen) {
    // Static, so that each class is made just once even if the test is repeated in the same
    // process.
    static zubclass* const plain = class_named("plain");
    static zubclass* const patchers = class_named("jpatcher");
    static zubclass* const named = [] {
        zubclass* const c = class_named("named");
        class_addmethod(c, (method)tell_postname, "postname", ATYPE_CANT, 0);
        return c;
    }();
    void* const listener = object_alloc(plain);
    void* const patcher = object_alloc(patchers);
    void* const x = object_alloc(named);
    EXPECT_EQ(postrow_refname(nullptr), gensym(""));
    EXPECT_EQ(postrow_refname(listener), gensym("plain"));
    // The class name jpatcher is shown as patcher. The same replacement applies to a name that
    // comes from the postname method, as the second pair below shows.
    EXPECT_EQ(postrow_refname(patcher), gensym("patcher"));
    for (const auto& [given, name] :
         {std::pair("other", "other"), {"jpatcher", "patcher"}, {"", "named"}}) {
        s_postname = gensym(given);
        EXPECT_EQ(postrow_refname(x), gensym(name)) << given;
    }
    s_postname = nullptr;
    EXPECT_EQ(postrow_refname(x), gensym("named"));

    error_subscribe(listener);
    s_told.clear();
    // 24 calls in all, four kinds by two owners by three texts, yet the expected text holds each
    // pair of owner and text once: a single kind reaches the listeners.
    for (const long kind : {POST_KIND_POST, POST_KIND_ERROR, POST_KIND_WARNING, POST_KIND_BUG})
        for (void* const owner : {(void*)nullptr, patcher})
            for (const char* text : {"one two", "ends\r\n\n", "\n"}) {
                // A writable copy, because poststring cuts the line in the caller's memory at the
                // first line end: "ends\r\n\n" is left as "ends", and "\n" as an empty string.
                std::string line = text;
                g_upcalls.poststring(owner, kind, 0, line.data());
                EXPECT_EQ(line.c_str(), std::string(text, strcspn(text, "\r\n")));
            }
    // A percent sign in the message must come through as text and not be read as a format.
    g_upcalls.jpatcher_error_obtrusive_owner(nullptr, x, "100%", nullptr);
    error_unsubscribe(listener);
    // The s before each word is how describe marks a symbol, so the text arrives split into words,
    // with the owner's name and a colon in front if there is an owner. The bare line end gives an
    // empty line without an owner and "patcher:" with one.
    EXPECT_EQ(s_told, "sone stwo\nsends\n\n"
                      "spatcher: sone stwo\nspatcher: sends\nspatcher:\nsnamed: s100%\n");
    // Empties what was posted so far. With no listener left, the same error goes to the posted
    // lines instead, and there without the name of its owner.
    posted();
    g_upcalls.jpatcher_error_obtrusive_owner(nullptr, x, "100%", nullptr);
    EXPECT_EQ(posted(), "100%");
    for (void* each : {listener, patcher, x})
        object_free(each);
}

TEST_F(Upcalls, AnswerThatNothingIsThere) {
    int thing = 0;
    // An address with no object behind it: the calls below that give their argument back have to
    // do so without looking into it.
    void* const x = &thing;
    EXPECT_EQ(g_upcalls.gensym_tr("Cancel"), gensym("Cancel"));
    EXPECT_STREQ(g_upcalls.str_tr("Cancel"), "Cancel");
    const char* text = nullptr;
    EXPECT_EQ(g_upcalls.localize_lookupstring(gensym("metro"), gensym("tempo"), &text), -1);
    // Although the lookup reports failure, the key itself is handed out, so the caller still has a
    // text to show.
    EXPECT_STREQ(text, "tempo");
    EXPECT_EQ(g_upcalls.jbox_get_object(x), x);
    EXPECT_EQ(g_upcalls.jbox_get_varname(x), gensym(""));
    EXPECT_EQ(g_upcalls.jpatcher_get_toppatcher(x), x);
    EXPECT_EQ(g_upcalls.jpatcher_get_obtrusiveerror(x, 0, nullptr, nullptr, nullptr, nullptr,
                                                    nullptr, nullptr, nullptr),
              -1);
    EXPECT_EQ(g_upcalls.sysmidi_rcvpacket(nullptr, nullptr), -1);
    EXPECT_EQ(g_upcalls.event_locatefile_collectiveload(nullptr, nullptr, nullptr, nullptr, 0), 1);
    EXPECT_EQ(g_upcalls.xpcoll_filesearch("a", 0, nullptr, nullptr, nullptr, 0, nullptr), -1);
    EXPECT_EQ(g_upcalls.xpcoll_gettype("a", 0, nullptr, 0, nullptr), -1);
    EXPECT_EQ(g_upcalls.xpcoll_extload("a", nullptr, 0), -1);
    EXPECT_EQ(g_upcalls.packages_suspend_startup(), -1);
    EXPECT_EQ(g_upcalls.itm_getglobal(), nullptr); // as all others
    EXPECT_EQ(g_upcalls.preferences_getlong("a"), 0);
}

// What nobody above has taken over does nothing, and is there.
TEST_F(Upcalls, DoNothingAtFirst) {
    // Takes the argument types from the function pointer and passes a zero or null for each. A
    // result must be zero or null too; a function without one passes by returning. The two need
    // separate branches, since a void result cannot be negated.
    const auto silent = []<class Result, class... Arguments>(Result (*call)(Arguments...)) {
        if constexpr (std::is_void_v<Result>)
            return call(Arguments()...), true;
        else
            return !call(Arguments()...);
    };
    // A fresh table, so that it holds the defaults whatever has been put into g_upcalls.
    const kernel_upcalls at_first{};
    EXPECT_TRUE(silent(at_first.zub_unlockoverdrive));
    EXPECT_TRUE(silent(at_first.zub_askrelaunch));
    EXPECT_TRUE(silent(at_first.ouchstring));
    EXPECT_TRUE(silent(at_first.CmdPeriodDown));
    EXPECT_TRUE(silent(at_first.preferences_getlong));
    EXPECT_TRUE(silent(at_first.itm_getglobal));
    EXPECT_TRUE(silent(at_first.filepreferences_update));
    EXPECT_TRUE(silent(at_first.object_consolepurge));
    EXPECT_TRUE(silent(at_first.object_reveal));
    EXPECT_TRUE(silent(at_first.wiretap_redraw));
    EXPECT_TRUE(silent(at_first.class_buildprototype));
    EXPECT_TRUE(silent(at_first.class_cloneprototype));
    EXPECT_TRUE(silent(at_first.dictionary_copyunique_defaults));
    EXPECT_TRUE(silent(at_first.jpatcher_get_firstview));
    EXPECT_TRUE(silent(at_first.jpatcher_get_outletsdisabled));
    EXPECT_TRUE(silent(at_first.jpatcher_set_outletsdisabled));
    EXPECT_TRUE(silent(at_first.sysmidi_haspacket));
    EXPECT_TRUE(silent(at_first.sysmidi_usingdriver));
    EXPECT_TRUE(silent(at_first.sysmidi_stop));
    EXPECT_TRUE(silent(at_first.attribute_isstyleattr));
    EXPECT_TRUE(silent(at_first.jmenu_enumerate_path));
    EXPECT_TRUE(silent(at_first.jmenu_enumerate_getfile));
    EXPECT_TRUE(silent(at_first.jmenu_enumerate_getfilebyname));
    EXPECT_TRUE(silent(at_first.jmenu_clearenums));
    EXPECT_TRUE(silent(at_first.jmenu_addenum2));
    EXPECT_TRUE(silent(at_first.opened_load));
    EXPECT_TRUE(silent(at_first.lesson_open));
    EXPECT_TRUE(silent(at_first.jed_openfile));
    EXPECT_TRUE(silent(at_first.jed_binbuf));
    EXPECT_TRUE(silent(at_first.loadbang_clearqueue));
    EXPECT_TRUE(silent(at_first.loadbang_dequeue));
    EXPECT_TRUE(silent(at_first.loadbang_patcher));
    EXPECT_TRUE(silent(at_first.packages_path_build));
    EXPECT_TRUE(silent(at_first.event_getproject));
    EXPECT_TRUE(silent(at_first.project_object_locatefile));
    EXPECT_TRUE(silent(at_first.project_filechosen));
    EXPECT_TRUE(silent(at_first.project_load));
    EXPECT_TRUE(silent(at_first.project_unpack));
    EXPECT_TRUE(silent(at_first.xpcoll_open));
    EXPECT_TRUE(silent(at_first.xpcoll_gettemppath_forinstance));
    EXPECT_TRUE(silent(at_first.classfilename_getproperty_forfile));
    EXPECT_TRUE(silent(at_first.classfilename_verify_version));
    EXPECT_TRUE(silent(at_first.packages_getpackagepath_caseinsensitive));
    EXPECT_TRUE(silent(at_first.packages_createsubpathlist));
    EXPECT_TRUE(silent(at_first.packages_resume_startup));
    EXPECT_TRUE(silent(at_first.project_getdefaultpotentialvol));
    EXPECT_TRUE(silent(at_first.xpcoll_openfile));
    EXPECT_TRUE(silent(at_first.xpcoll_fromvolid));
    EXPECT_TRUE(silent(at_first.xpcoll_getpath));
    EXPECT_TRUE(silent(at_first.xpcoll_voltoname));
    EXPECT_TRUE(silent(at_first.xpcoll_sourcetype));
    EXPECT_TRUE(silent(at_first.zubdb_update_setready));
    EXPECT_TRUE(silent(at_first.zubdb_addfolder));
    EXPECT_TRUE(silent(at_first.zubdb_removefolder));
    EXPECT_TRUE(silent(at_first.zubdb_enablenotifications));
    EXPECT_TRUE(silent(at_first.zubdb_pathname_conform));
    EXPECT_TRUE(silent(at_first.class_parameter_init));
    EXPECT_TRUE(silent(at_first.object_parameter_alloc));
    EXPECT_TRUE(silent(at_first.parameter_free));
    EXPECT_TRUE(silent(at_first.object_refpage_get_class_info_fromclassname));
    EXPECT_TRUE(silent(at_first.tabfromhandle));
    // Reads the table in use as a row of pointers, which works as long as it has nothing but
    // function pointers as members. An entry left null is found even if it is not named above.
    std::array<void*, sizeof g_upcalls / sizeof(void*)> all;
    memcpy(all.data(), &g_upcalls, sizeof g_upcalls);
    EXPECT_EQ(std::find(all.begin(), all.end(), nullptr), all.end());
}

// Written by the tasks as they run, so its text shows which ran and in what order.
static std::string s_ran;

static void first(const char* name) {
    s_ran += std::string("first ") + name + ", ";
}
static void second(const char* name) {
    s_ran += std::string("second ") + name + ", ";
}

TEST_F(Upcalls, TasksOfTheEndRunOnceUnlessTheyAreRemoved) {
    quittask_exec(); // what other tests left
    const auto install = [] {
        s_ran.clear();
        for (const char* name : {"a", "b", "c"}) {
            quittask_install((method)first, (void*)name);
            quittask_install((method)second, (void*)name);
        }
    };
    // Tasks are told apart by the address of their argument. Equal literals need not share one, so
    // the same variables serve for installing and removing.
    const char *const a = "a", *const b = "b";
    install();
    quittask_exec();
    // The newest task runs first, the exact reverse of how install added them.
    EXPECT_EQ(s_ran, "second c, first c, second b, first b, second a, first a, ");
    s_ran.clear();
    quittask_exec();
    EXPECT_EQ(s_ran, "");
    s_ran.clear();
    // Leaves six tasks in this order: first a, second a, first b, second b, first a, second a. The
    // removals below take the fifth, the first and the fourth, and the rest run backwards: second
    // a, first b, second a.
    for (const char* name : {a, b, a}) {
        quittask_install((method)first, (void*)name);
        quittask_install((method)second, (void*)name);
    }
    quittask_remove((method)first);            // the newest
    quittask_remove2((method)first, (void*)a); // the oldest: the newest is gone
    quittask_remove2((method)second, (void*)b);
    // An argument that no task has removes nothing.
    quittask_remove2((method)second, (void*)"no such");
    {
        // Within this block the allocation fails, so the task is not installed and its name is
        // missing from what runs below.
        FailingAllocation fails(1);
        quittask_install((method)first, (void*)"without memory");
    }
    quittask_exec();
    EXPECT_EQ(s_ran, "second a, first b, second a, ");

    // What runs may install others, and remove those that wait.
    s_ran.clear();
    quittask_install((method)first, (void*)"late");
    quittask_install((method)second, (void*)"never");
    // As the newest, this runs first. It removes "never" before its turn and installs a task that
    // is then the newest itself, so "early" comes before the waiting "late".
    quittask_install((method) +
                         [](const char* name) {
                             quittask_remove((method)second);
                             quittask_install((method)first, (void*)name);
                         },
                     (void*)"early");
    quittask_exec();
    EXPECT_EQ(s_ran, "first early, first late, ");
    // A removed task must give its memory back just like one that has run, which the next check
    // covers.
    EXPECT_FALSE(keeps_something([] {
        quittask_install((method)first, nullptr);
        quittask_remove((method)first);
    }));
    EXPECT_FALSE(keeps_something([] {
        quittask_install((method) + [](void*) {}, nullptr);
        quittask_exec();
    }));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
