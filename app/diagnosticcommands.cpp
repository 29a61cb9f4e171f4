// Messages to the application for those who look for faults: what there is, what it was given, and
// how fast the allocator is.
#include "app/commands.h"
#include "app/ignoredcommand.h"
#include "files/paths/pathobject.h"
#include "files/searchpath/searchpath.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "packages/bundleproperties.h"
#include "ui/dialogs/jdialog.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/random.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/timerthread.h"
#include "zub/translation.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <csignal>
#include <cstring>
#include <fstream>
#include <set>
#include <string>
#include <utility>

// --- Debugging

// Without a debugger the signal would end the program.
static void stop_in_debugger(void*) {
    // TracerPid is 0 when no process traces this one, so a digit from 1 to 9 on that line means a
    // debugger: "4210" matches, "0" doesn't. If the file can't be read, the loop doesn't run and
    // no signal is raised.
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("TracerPid:") && line.find_first_of("123456789") != line.npos)
            raise(SIGTRAP);
}

// The stop comes before the flag changes, so a debugger still sees the old value of g_zub_debug.
static void zub_dbug(void* x, long on) {
    stop_in_debugger(x);
    g_zub_debug = on != 0;
    post(on ? "turning on debugging" : "turning off debugging");
}

static void zub_notypeinfo(void*, long on) {
    g_zub_notypeinfo = on != 0;
}

static void zub_mempagealign(void*, long on) {
    sysmem_setmempagealign(on);
}

// --- What there is

static void zub_size(void*) {
    post("%lld symbols in memory", (long long)symtab_total());
}

static void do_paths(void*) {
    post("-- startup paths:");
    path_printnamed("zub-startup");
    // Not static: the pointers are taken as they stand at each call.
    const std::pair<const char*, pathlink*> lists[] = {
        {"-- search paths:", s_pathlist_search},
        {"-- help paths:", s_pathlist_help},
        {"-- action paths:", nullptr}, // nothing asks for them any more
        {"-- current default paths:", s_pathlist_default},
    };
    for (const auto& [title, list] : lists) {
        post("%s", title);
        path_printlist(list);
    }
}

// Lists the classes in the "box" namespace that are loaded and have a place. The sign of the place
// decides the line: negative is a folder whose path can be printed, positive a collective. 0
// stands for both a class that isn't loaded and one without a place, and prints nothing.
static void do_externs(void*) {
    post("%s", str_tr("Installed external objects"));
    long count = 0;
    symbol** names = nullptr;
    class_namespace_getclassnames("box"_sym, &count, &names);
    for (long i = 0; i < count; ++i) {
        zubclass* const c = class_getifloaded("box"_sym, names[i]);
        const short place = c ? class_getpath(c) : 0;
        char pathname[PATH_NAME_SIZE] = "";
        if (place < 0) {
            path_topathname(place, "", pathname);
            // Avoids a doubled slash before the name. The test for an empty path comes first, as
            // strlen - 1 would otherwise index before the array.
            const bool ends = *pathname && pathname[strlen(pathname) - 1] == '/';
            post(" %s%s%s", pathname, ends ? "" : "/", names[i]->name);
        } else if (place > 0) {
            post(" %s (%s)", names[i]->name, str_tr("installed from a collective"));
        }
    }
    // The array of names was allocated for this function, which must free it.
    sysmem_freeptr(names);
}

// Those below a folder that didn't come with the program. A link may lead back up.
static void report_nonfactory(t_pathid folder, std::set<t_pathid>& seen) {
    // A folder that was visited before and one that can't be opened both give null and end this
    // branch. The insertion happens before the descent, so a link to a folder higher up finds it
    // in the set.
    folderstate* const state = seen.insert(folder).second ? path_openfolder(folder) : nullptr;
    if (!state)
        return;
    uint32_t types[TYPELIST_MOST], type = 0;
    short count = 0;
    typelist_make(types, TYPELIST_EXTERNALS, &count);
    char name[PATH_NAME_SIZE];
    while (path_foldernextfile(state, &type, name, 0)) {
        t_pathid inner = 0;
        // Folders are entered while this one is still open, so one folder state stays open for
        // each level of depth.
        if (type == filetype("fold")) {
            if (!path_getpath(folder, name, &inner))
                report_nonfactory(inner, seen);
        } else if (std::find(types, types + count, type) != types + count &&
                   classfilename_getproperty_forfile(gensym(name), folder,
                                                     "vx9factoryexternal"_sym) != "yes"_sym) {
            post("%s: non-factory external\n", name);
        }
    }
    path_closefolder(state);
}

static void do_reportnonfactoryexternals(void*) {
    // One set serves the whole descent and is new for each command, so a second run reports
    // everything again.
    std::set<t_pathid> seen;
    report_nonfactory(path_getsupportpath(), seen);
}

static void zub_printsymvalue(void*, symbol* name) {
    // What the symbol is bound to, as a bare pointer in hexadecimal and in decimal. It isn't
    // followed, so any kind of binding can be printed.
    post("%s value %lx (%ld)", name->name, (long)name->thing, (long)name->thing);
}

// An unknown class and a missing property both print nothing.
static void zub_printproperty(void*, symbol* classname, symbol* property) {
    zubclass* const c = class_findbyname("box"_sym, classname);
    if (const symbol* const value = c ? class_getproperty(c, property) : nullptr)
        post("property %s of %s is %s", property->name, classname->name, value->name);
}

// --- What arrives

static void zub_test2floats(void*, double f1, double f2) {
    post("f1=%f, f2=%f", f1, f2);
}

static void zub_test3floats(void*, double f1, double f2, double f3) {
    post("f1=%f, f2=%f, f3=%f", f1, f2, f3);
}

static void zub_test4floats(void*, double f1, double f2, double f3, double f4) {
    post("f1=%f, f2=%f, f3=%f, f4=%f", f1, f2, f3, f4);
}

// More arguments than a message can declare: they come as a list.
static void zub_test5floats(void*, symbol* selector, long count, atom* atoms) {
    // The count must be checked here, since the list is passed on as it came. Atoms after the
    // fifth are ignored.
    if (count < 5)
        return error("%s: missing arguments", selector->name);
    post("f1=%f, f2=%f, f3=%f, f4=%f, f5=%f", atom_getfloat(atoms), atom_getfloat(atoms + 1),
         atom_getfloat(atoms + 2), atom_getfloat(atoms + 3), atom_getfloat(atoms + 4));
}

// Both atoms are read as symbols without a check, because zub_testdialog is what builds them. The
// second line is posted only if the dialog set the text pointer.
static void do_testdialog(void*, symbol*, long, atom* atoms) {
    const char* typed = nullptr;
    post("result is %d", (int)jdialog_showtext(atoms[0].value.as_sym->name,
                                               atoms[1].value.as_sym->name, 0, &typed));
    if (typed)
        post("and text is %s", typed);
}

// The dialog is deferred, so the sender of the message doesn't wait for the user's answer. The two
// symbols travel as atoms, the form in which a deferred call takes its arguments.
static void zub_testdialog(void* x, symbol* prompt, symbol* text) {
    atom texts[] = {{ATYPE_SYM, {.as_sym = prompt}}, {ATYPE_SYM, {.as_sym = text}}};
    defer(x, (method)do_testdialog, nullptr, 2, texts);
}

// Calls that wait for an object go with it: none of these lines may appear.
static void zub_testschedulepurge(void*) {
    // Two entries share the text "hello", but each turn of the loop makes its own object, so a
    // purge has to go by object and not by content.
    const std::pair<const char*, long> calls[] = {
        {"hello", 1000000}, {"hello again", 1000000}, {"hello", 2000000}, {"again", 3000000}};
    for (const auto& [text, time] : calls) {
        _string* const receiver = string_new(text);
        // The plus turns the lambda into a plain function pointer, which can then be cast to
        // method. This works only while the lambda captures nothing.
        schedule_defer(
            receiver,
            (method) + [](_string* x, symbol*, long, atom*) { cpost("%s\n", string_getptr(x)); },
            time, nullptr, 0, nullptr);
        object_free(receiver);
    }
}

// --- The allocator

static struct clock* s_membench_clock; // while the other thread is to come

namespace {
// Running totals for one kind of operation in one phase. A fresh pair is made for each phase, so a
// slow phase doesn't hide the longest time of the next.
struct Times {
    double longest = 0, sum = 0; // milliseconds
    long size = 0;               // for which it took longest

    // A tie goes to the later block, and since longest starts at 0, the first block sets the size
    // even if it took no measurable time. Times of 0.2, 0.5 and 0.5 ms for sizes 100, 300 and 40
    // leave longest 0.5, size 40 and sum 1.2.
    void add(double time, long of) {
        sum += time;
        if (time < longest)
            return;
        longest = time;
        size = of;
    }
};
} // namespace

// Blocks of sizes at random, each allocated and freed at once, in four ranges.
static void run_membench() {
    const char* const thread = systhread_ismainthread()    ? "main"
                               : systhread_istimerthread() ? "timer"
                                                           : "unknown";
    // The poll is asked about only on the main thread; elsewhere the mark stays empty.
    const char* const mark = systhread_ismainthread() && sched_isinpoll() ? " (isinpoll)" : "";
    constexpr long small = 32752, megabyte = 1 << 20;
    constexpr int times = 10240;
    // A size is least plus a remainder below range, so least + range - 1 is the upper bound. That
    // is 32750 bytes for the first row, 65502 for the second, one byte short of 2 megabytes for
    // the third and exactly 21 megabytes for the last. The first row starts at 0, so a block of no
    // bytes can be asked for.
    const struct {
        const char* title;
        long least, range;
    } phases[] = {{"", 0, small - 1},
                  {"1. > ", small, small - 1},
                  {"2. > ", megabyte, megabyte},
                  {"3. > ", 20 * megabyte + 1, megabyte}};
    for (const auto& [title, least, range] : phases) {
        cpost("entering %sgetbytes iteration in %s thread%s\n", title, thread, mark);
        Times allocating, freeing;
        double sizes = 0;
        for (int i = 0; i < times; ++i) {
            const long size = least + rerand() % range;
            const double start = systimer_gettime();
            void* const block = sysmem_newptr((uint64_t)size);
            const double made = systimer_gettime();
            sysmem_freeptr(block);
            allocating.add(made - start, size);
            freeing.add(systimer_gettime() - made, size);
            sizes += (double)size;
        }
        // The first phase reports sizes in whole bytes, the others in megabytes with four
        // decimals: 49152 bytes print as 0.0469.
        const int decimals = least ? 4 : 0;
        const double unit = least ? megabyte : 1;
        cpost("in %s thread%s; SYSMEM_ONLY_MALLOC_POOL enabled; size %s%ld: longest allocation "
              "%.3f ms (%.*f), mean size %.*f, longest release %.3f ms (%.*f), mean release %.3f "
              "ms\n",
              thread, mark, least ? ">" : "<", small, allocating.longest, decimals,
              (double)allocating.size / unit, decimals, sizes / times / unit, freeing.longest,
              decimals, (double)freeing.size / unit, freeing.sum / times);
    }
}

static void membench_tick(void*) {
    run_membench();
    // The pointer is cleared only after the run, so a "membench" that arrives during it is still
    // turned away. The exchange empties the variable before the object is freed, so it never holds
    // a freed clock.
    freeobject(std::exchange(s_membench_clock, nullptr));
}

// Here, and on the scheduler's thread.
static void do_membench(void* x) {
    // A clock that is still set means that the scheduler's run has yet to finish. Starting again
    // would overwrite the pointer and lose that clock.
    if (s_membench_clock)
        return;
    rand_setseed(0);
    rerand();
    cpost("membench: overdrive is %s\n", g_zub_preempt ? "on" : "off");
    s_membench_clock = clock_new(x, (method)membench_tick);
    // The clock is started before the run here, so with a scheduler on its own thread the two runs
    // can overlap and compete for the allocator. The thread name in each line tells their output
    // apart.
    clock_delay(s_membench_clock, 0);
    run_membench();
}

std::span<const command> diagnostic_commands() {
    constexpr int8_t f = ATYPE_FLOAT;
    // The table is static because the span that is returned only points at it. Each row's types
    // must match the parameters of its function, since the cast to method hides a mismatch from
    // the compiler.
    static const command rows[] = {
        {"debug", (method)zub_dbug, {ATYPE_DEFLONG}},
        {"debugbreak", (method)stop_in_debugger, {}},
        {"size", (method)zub_size, {}},
        {"paths", (method)on_mainthread<do_paths>, {}},
        {"externs", (method)on_mainthread<do_externs>, {}},
        {"reportnonfactoryexternals", (method)on_mainthread<do_reportnonfactoryexternals>, {}},
        {"formats", (method)fileformat_printlist, {}},
        {"printsymvalue", (method)zub_printsymvalue, {ATYPE_SYM}},
        {"printproperty", (method)on_mainthread<zub_printproperty>, {ATYPE_SYM, ATYPE_SYM}},
        {"notypeinfo", (method)zub_notypeinfo, {ATYPE_LONG}},
        {"test2floats", (method)zub_test2floats, {f, f}},
        {"test3floats", (method)zub_test3floats, {f, f, f}},
        {"test4floats", (method)zub_test4floats, {f, f, f, f}},
        {"test5floats", (method)zub_test5floats, {ATYPE_GIMME}},
        {"testdialog", (method)zub_testdialog, {ATYPE_SYM, ATYPE_SYM}},
        {"testschedulepurge", (method)zub_testschedulepurge, {}},
        {"mempagealign", (method)zub_mempagealign, {ATYPE_DEFLONG}},
        {"membench", (method)on_mainthread<do_membench>, {}},
        {"mempagetest", (method)ignore_command, {}},
        {"crash", (method)ignore_command, {}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
