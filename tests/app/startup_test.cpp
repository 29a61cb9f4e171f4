// Start-up happens once in a process, so these tests run in processes of their own.
#include "app/settings/preferences.h"
#include "app/startup.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/windowcalls.h"
#include "platform/desktop.h"
#include "platform/launch.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "zub/dictionary.h"
#include "zub/preferences.h"
#include "zub/quit.h"
#include "zub/timerthread.h"

#include <gtest/gtest.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <clocale>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <regex>
#include <sys/resource.h>
#include <sys/wait.h>

namespace {

// Lives at file scope because the callback that fills it is a lambda without captures. Each step
// adds its name and a space, so the expected lists below end in a space too.
std::string s_steps;

// Gives each test a home folder that holds nothing yet. The "threadsafe" style makes a death test
// start the program anew and run the test from its beginning, so SetUp runs again in the child,
// which gets a home of its own.
class StartUp : public testing::Test {
protected:
    void SetUp() override {
        GTEST_FLAG_SET(death_test_style, "threadsafe");
        char name[] = "/tmp/zub_startup.XXXXXX";
        home = mkdtemp(name);
        // Has to happen before any start-up code looks for the home folder. The last argument
        // replaces the value that is there, so the preferences of whoever runs the tests stay
        // untouched.
        setenv("HOME", home.c_str(), 1);
    }
    void TearDown() override { std::filesystem::remove_all(home); }

    std::filesystem::path home;
};

// Gives an empty string when the file can't be opened, because the stream then yields nothing.
std::string read(const std::filesystem::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// As the tests begin. A row of the table that still holds this has no function.
const kernel_upcalls s_default_upcalls = g_upcalls;
// A copy by value, so what start-up later writes to g_windows doesn't change it.
const window_calls s_default_windows = g_windows;

// Ends the process: 0 when nothing failed.
[[noreturn]] void finish() {
    // Expectations that fail in the child are recorded only there; the exit status carries them to
    // the parent, as 1. _exit also skips static destructors and exit handlers, which would
    // otherwise run after a start-up that may be only half undone.
    _exit(testing::Test::HasFailure());
}

} // namespace

TEST_F(StartUp, BringsThePartsUpAndDownInTheirOrder) {
    const auto test = [] {
        juce::ScopedJuceInitialiser_GUI juce;
        g_startup_step = [](const char* name) { s_steps += std::string(name) + " "; };
        // Takes the names and leaves the string empty, so each of the three phases is compared on
        // its own.
        const auto steps = [] { return std::exchange(s_steps, {}); };
        zub_early_startup();
        EXPECT_EQ(steps(),
                  "install_wakeups() set_locale() desktop_init() detect_safemode() "
                  "path_getappfileref() machoglue_init() plug_setoptions(1, 1, nullptr) "
                  "sysinfo_acquire() systhread_init() mess_init() utils_init() defer_init() "
                  "obex_init() sketch_image_init() object_refpage_init() xmltree_init() "
                  "xmlfile_init() parameter_init() dictobj_initclass() project_init() "
                  "charset_init() "
                  "filepreferences_initclass() jsonreader_initclass() jsonwriter_initclass() "
                  "msg_stack_init() sysinfo_getappname() fileformat_init() "
                  "remotezubpathsync_initclass() path_init() get_zubversion() translation_init() "
                  "objects_init() m_obj_init() global_eventnotifier_init() preferences_preload() "
                  "eventcontext_startup() begin_startup() path_initprefs() "
                  "keep_composed_characters() translation_initpaths() "
                  "simpleprefs_init() ");
        EXPECT_EQ(zub_startup(), 0);
        EXPECT_EQ(steps(),
                  "path_copyexamples() path_tempfolder() xpcoll_init() fontinfo_init() "
                  "fontmap_init() zubpcre_init() sched_init() sched_ui_init() fileutils_init() "
                  "boxcolor_init() jpatcher_api_init() preferences_startup() syscrypto_init() "
                  "onecopy_init() key_initclass() keyup_initclass() itm_initclass() "
                  "startup_load(\"init\") startup_load_from_packages(\"init\") "
                  "sysmidi_initclass() sysmidi_ui_initclass() sysmidi_createinstance() "
                  "sysmidi_initdrivers() ad_load() path_buildcache() proxy_initclass() "
                  "packages_startup() startup_load(\"extensions\") db_init() interface_init() "
                  "startup_load_from_packages(\"extensions\") defaults_startup() sched_start() "
                  "prototype_init5() internals_initclass() globalsymbol_initclass() show_clue() "
                  "avauthchecker_init() log_language() eventreporter_init() eventcontext_end() "
                  "path_setdefault(path_getapppath(), 0) ");
        // Shows why quittask_exec() must come before simpleprefs_shutdown(): a task may still
        // change the simple preferences as the program quits. The plus turns the lambda into a
        // function pointer, which can then be cast to method.
        quittask_install(
            (method) + [] { dictionary_appendlong(simpleprefs_dictionary(), gensym("last"), 7); },
            nullptr);
        zub_shutdown();
        _dictionary* stored = nullptr;
        long last = 0;
        // Reads the file back after the shutdown, so the 7 is found only if it was stored, not
        // merely set in memory.
        preferences_readdictionary("zubsimplepreferences.json", &stored);
        dictionary_getlong(stored, gensym("last"), &last);
        EXPECT_EQ(last, 7);
        EXPECT_EQ(steps(),
                  "obex_shutdown() object_refpage_free() project_shutdown() "
                  "unibrowser_communicator_shutdown() preferences_shutdown() "
                  "defaults_shutdown() swatches_shutdown() fontpanel_shutdown() "
                  "fileutils_saveprefs() path_saveprefpaths() recent_save() userhistory_save() "
                  "sched_close() jwind_close_temporaries() path_deletetempfiles() "
                  "quittask_exec() simpleprefs_shutdown() systhread_shutdown() "
                  "zubwindow_shutdown() patcherview_uninitjuce() fileformat_shutdown() "
                  "ad_release() ");
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

// Reads the names of the functions out of the header itself, in the order of its rows, so names[i]
// belongs to pointer i of the table.
TEST_F(StartUp, GivesTheLowerLayersTheFunctionsThatExist) {
    std::string table = read("kernel/upcalls.h");
    // When the struct isn't found, find gives npos and all of the text is erased. No names are
    // left then, and the comparison of sizes below fails.
    table.erase(0, table.find("struct kernel_upcalls {"));
    std::vector<std::string> names;
    // Matches a row that begins with four spaces and a word character, and takes the name out of
    // its "(*name)(". A row such as "    void (*post)(long);" gives "post"; a comment doesn't
    // match, as it begins with a slash.
    const std::regex row("\\n    \\w[^/(\\n]*\\(\\*(\\w+)\\)\\(");
    for (std::sregex_iterator i(table.begin(), table.end(), row), end; i != end; ++i)
        names.push_back((*i)[1]);
    // One missed row would shift all names after it. With pointers of 8 bytes, 3 names must make
    // up a table of 24 bytes.
    ASSERT_EQ(names.size() * sizeof(method), sizeof(kernel_upcalls));

    const auto test = [&] {
        juce::ScopedJuceInitialiser_GUI juce;
        zub_early_startup();
        zub_startup();
        const auto* const before = (const method*)&s_default_upcalls;
        const auto* const now = (const method*)&g_upcalls;
        // A row fails only when both are true: start-up left it as it was, and the running program
        // has a symbol of that name. A row without a function behind it may keep its default.
        for (size_t i = 0; i < names.size(); ++i)
            EXPECT_FALSE(now[i] == before[i] && dlsym(RTLD_DEFAULT, names[i].c_str()))
                << names[i] << " exists, but kernel, system and files don't reach it";
        const auto* const windows = (const method*)&g_windows;
        // Stricter than the loop above: each pointer must have changed, whether or not a function
        // of that name exists.
        for (size_t i = 0; i < sizeof g_windows / sizeof(method); ++i)
            EXPECT_NE(windows[i], ((const method*)&s_default_windows)[i])
                << "patchers don't reach number " << i << " of patcher/windowcalls.h";
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST_F(StartUp, LeavesNumbersAndProgramsWithOneLocale) {
    const auto test = [] {
        setenv("LANG", "de_DE.UTF-8", 1);
        // LC_ALL goes before LANG, so it has to be gone for the German setting to count.
        unsetenv("LC_ALL");
        zub_early_startup();
        EXPECT_EQ(getenv("LANG"), nullptr);
        EXPECT_STREQ(setlocale(LC_ALL, nullptr), getenv("LC_ALL"));
        EXPECT_STREQ(localeconv()->decimal_point, ".");
        // Programs that we start speak with the user.
        pid_t child = 0;
        // Begins as a failure, so a waitpid that doesn't write it can't pass for success.
        int status = -1;
        // The shell joins both variables: LANG=de_DE.UTF-8 with an empty LC_ALL matches, while a
        // leftover LC_ALL would lengthen the text and fail. When the assertion fails it leaves the
        // lambda without finish(), which the parent reports as a failure to exit.
        ASSERT_EQ(spawn_program({"sh", "-c", "test \"$LANG$LC_ALL\" = de_DE.UTF-8"}, &child), 0);
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        finish();
    };
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "");
}

TEST_F(StartUp, SurvivesAFileThatMayNotGrow) {
    const auto test = [] {
        zub_early_startup();
        const rlimit most{10000, 10000};
        // Set after the early start-up, so only the write below meets the limit. A write past it
        // raises SIGXFSZ, which by default ends the process, so reaching finish() also shows that
        // the signal doesn't do so.
        setrlimit(RLIMIT_FSIZE, &most);
        _dictionary* const d = dictionary_new();
        // 20000 characters can't fit into a file of at most 10000 bytes.
        dictionary_appendstring(d, "verse"_sym, std::string(20000, 'v').c_str());
        EXPECT_NE(preferences_writedictionary(d, "verse.json"), 0);
        finish();
    };
    // The pattern is looked for in what the child writes to its standard error.
    EXPECT_EXIT(test(), testing::ExitedWithCode(0), "writing verse.json: the disk is full");
}

TEST_F(StartUp, IsSafeWithThreeKeysHeld) {
    // Static, as the function below has no captures to reach a local variable.
    static long held;
    const KeptDesktop desktop;
    g_desktop.heldmodifiers = [] { return held; };
    // Only the last set has Shift, Alt and Ctrl together. The second has three keys as well, but
    // Caps Lock doesn't stand in for Alt, so it must give 0.
    for (long keys : {HELD_SHIFT | HELD_ALT, HELD_SHIFT | HELD_CTRL | HELD_CAPSLOCK,
                      HELD_ALT | HELD_CTRL, HELD_SHIFT | HELD_ALT | HELD_CTRL}) {
        held = keys;
        // Cleared in each round, or a 1 from an earlier round could hide that nothing was
        // detected.
        g_zub_safemode = 0;
        detect_safemode();
        EXPECT_EQ(g_zub_safemode, keys == (HELD_SHIFT | HELD_ALT | HELD_CTRL)) << keys;
    }
    // This test runs in the test process itself, so the flag would otherwise stay set for what
    // follows.
    g_zub_safemode = 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
