/*
 * Compares what the sysinfo calls report with what the system itself says, through gethostname,
 * uname, sysconf and /proc. The second test puts variables into the environment, asks for the
 * environment as a dictionary and looks at the atoms their values were split into. The caller owns
 * the arguments and the dictionary it is given and frees them with object_free. Version numbers
 * are fixed at 14.0.0 and don't follow the Linux release.
 */
#include "platform/systemqueries.h"
#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysinfo.h"
#include "zub/zubstring.h"

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <sys/utsname.h>
#include <thread>
#include <unistd.h>

using SystemInfo = SchedulerTest;

TEST_F(SystemInfo, TellsOfMachineAndProcess) {
    long major = 0, minor = -1, patch = -1;
    sysinfo_getosversion(&major, &minor, &patch);
    // Packs three numbers into one: 14 * 10000 + 0 * 100 + 0 is 140000. Minor and patch start at
    // -1, so a call that left them alone would give 139899 and fail.
    EXPECT_EQ(major * 10000 + minor * 100 + patch, 140000);
    major = minor = patch = -1;
    sysinfo_gestalt_get_sysvers(&major, &minor, &patch);
    EXPECT_EQ(major * 10000 + minor * 100 + patch, 140000);
    EXPECT_STREQ(sysinfo_gestalt_get_systemversion()->name, "14.0.0");
    EXPECT_STREQ(sysinfo_gestalt_get_processname()->name, program_invocation_short_name);
    char host[256] = "";
    // One byte less than the buffer has, because a name that is cut short may come without its
    // closing zero.
    gethostname(host, sizeof host - 1);
    EXPECT_STREQ(sysinfo_gestalt_get_hostname()->name, host);
    sysinfo_acquire();
    sysinfo_getappname();
    EXPECT_STREQ((const char*)gensym("__#appname#__")->thing, program_invocation_short_name);
    // The digits look like the decimal number above but are hexadecimal; the value is 1310720.
    EXPECT_EQ(sysinfo_gestalt_get_sysv(), 0x140000);
    utsname machine{};
    uname(&machine);
    EXPECT_EQ(sysinfo_getosversionstring(),
              std::string("Linux ") + machine.release + " " + machine.machine);
    EXPECT_EQ(sysinfo_gestalt_get_pid(), getpid());
    EXPECT_EQ(sysinfo_gestalt_get_processorcount(), sysconf(_SC_NPROCESSORS_ONLN));
    EXPECT_EQ(sysinfo_gestalt_get_physicalmemory(),
              sysconf(_SC_PHYS_PAGES) * sysconf(_SC_PAGESIZE));
    EXPECT_EQ(cocoa_utils_getscrollbarpreference(), 1);
    avauthchecker_init();
    EXPECT_NE(class_findbyname(gensym("nobox"), gensym("avauthchecker")), nullptr);
    // The kernel lists the arguments with a zero byte after each one. The words are joined in the
    // same way, with a string of length 1, as a plain "\0" literal would add nothing.
    _atomarray* const arguments = sysinfo_gestalt_get_arguments();
    std::string words;
    for (long i = 0; i < atomarray_getsize(arguments); ++i) {
        atom word;
        atomarray_getindex(arguments, i, &word);
        words += string_getptr((_string*)atom_getobj(&word)) + std::string(1, '\0');
    }
    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    EXPECT_EQ(words, std::string(std::istreambuf_iterator<char>(file), {}));
    object_free(arguments);
    EXPECT_FALSE(keeps_something([] {
        object_free(sysinfo_gestalt_get_arguments());
        object_free(sysinfo_gestalt_get_environment());
    }));
}

TEST_F(SystemInfo, SplitsVariablesIntoWords) {
    setenv("ZUB_TEST_WORDS", "two words", 1);
    setenv("ZUB_TEST_EMPTY", "", 1);
    setenv("ZUB_TEST_SIGNS", "a=b,c;d 3 1.5 $1 #2", 1);
    std::string many;
    for (int i = 0; i < 300; ++i)
        many += std::to_string(i) + " ";
    setenv("ZUB_TEST_MANY", many.c_str(), 1);
    _dictionary* const all = sysinfo_gestalt_get_environment();
    long count = 0;
    atom* atoms = nullptr;
    ASSERT_EQ(dictionary_getatoms(all, gensym("ZUB_TEST_WORDS"), &count, &atoms), 0);
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(atom_getsym(atoms)->name, "two");
    EXPECT_STREQ(atom_getsym(atoms + 1)->name, "words");
    EXPECT_TRUE(dictionary_hasentry(all, gensym("ZUB_TEST_EMPTY")));
    ASSERT_EQ(dictionary_getatoms(all, gensym("ZUB_TEST_SIGNS"), &count, &atoms), 0);
    // The text shows how words are typed: 3 becomes an integer, 1.5 a float, and a=b,c;d stays one
    // symbol, as its signs don't part words.
    EXPECT_EQ(describe(count, atoms), "sa=b,c;d l3 f1.5 $1 s#2");
    ASSERT_EQ(dictionary_getatoms(all, gensym("ZUB_TEST_MANY"), &count, &atoms), 0);
    // Of the 300 numbers from 0 to 299 the first 256 are kept, so the last atom, at index 255,
    // holds 255.
    ASSERT_EQ(count, 256); // as many as a message holds
    EXPECT_EQ(atom_getlong(atoms + 255), 255);
    // The environment belongs to the whole process, so the variables are removed before other
    // tests run.
    unsetenv("ZUB_TEST_MANY");
    unsetenv("ZUB_TEST_SIGNS");
    object_free(all);
    unsetenv("ZUB_TEST_WORDS");
    unsetenv("ZUB_TEST_EMPTY");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
