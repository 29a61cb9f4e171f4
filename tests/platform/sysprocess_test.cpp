/*
 * Starts real programs through sysprocess_launch and checks how their arguments are parted, how
 * they are found, ended and watched, and which file a bundle runs. Scripts and bundles are written
 * into the test's own folder, and programs answer by leaving files there. Where a program needs
 * time, the test polls at steps of a millisecond. Children are collected by waitpid, by
 * sysprocess_kill or by asking whether they still run. Watchers call back when a process ends, and
 * a semaphore carries that news to the waiting test.
 */
#include "tests/support/folder.h"
#include "tests/support/nothreads.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/sysprocess.h"

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <semaphore>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {
// Starts at zero, so acquire blocks until a callback releases it. Both tests that use it pair one
// release with one acquire, which leaves it at zero for the next.
std::binary_semaphore s_ended(0);

class SysProcess : public FolderTest {
protected:
    // What a program got, one argument a line.
    std::string arguments(const std::string& text) {
        const std::string script = folder / "list";
        write("list", "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"${0%/*}/got\"\n");
        std::filesystem::permissions(script, std::filesystem::perms::owner_all);
        const long pid = sysprocess_launch(script.c_str(), text.c_str());
        EXPECT_GT(pid, 0);
        // Once the script has ended its output is complete and can be read.
        waitpid(pid_t(pid), nullptr, 0);
        return read("got");
    }
};
} // namespace

TEST_F(SysProcess, PartsArguments) {
    // A backslash outside quotes joins a space to the word. Letters directly before an opening
    // quote are dropped, as "lost" is, and no shell expands $(date). Inside quotes an escaped
    // quote doesn't end the argument, but its backslash stays in the result.
    const struct {
        const char *text, *arguments;
    } cases[] = {
        {"one two", "one\ntwo\n"},
        {"  one   two ", "one\ntwo\n"},
        {R"(My\ Patch "My Patch" end)", "My Patch\nMy Patch\nend\n"},
        {R"(a "" b)", "a\nb\n"}, // empty ones are dropped
        {R"(lost"kept $(date) 'x'" "c \" d")", "kept $(date) 'x'\nc \\\" d\n"},
        {"1 2 3 4 5 6 7 8 9 10 11 12 13 14", "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12\n13\n14\n"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(arguments(c.text), c.arguments) << c.text;
    EXPECT_EQ(posted(), "");
    // Fourteen arguments are the limit. Of these sixteen the program gets 1 to 14, and a message
    // that starts with the given words tells of the rest.
    EXPECT_EQ(arguments("1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16"),
              "1\n2\n3\n4\n5\n6\n7\n8\n9\n10\n11\n12\n13\n14\n");
    EXPECT_EQ(posted().find("sysprocess_launch: too many arguments, skipping 1 2"), 0u);
}

TEST_F(SysProcess, KnowsItsChildren) {
    const long child = sysprocess_launch("/bin/sleep", "60");
    ASSERT_GT(child, 0);
    EXPECT_EQ(sysprocess_isrunning(child), 1);
    EXPECT_EQ(sysprocess_isrunning(getpid()), 1);
    char* path = nullptr;
    EXPECT_EQ(sysprocess_getpath(child, &path), -1); // always
    // Compared with the resolved path, as /bin or the program in it may be a symbolic link. The
    // caller frees the path, which is filled in although the result is -1.
    EXPECT_STREQ(path, std::filesystem::canonical("/bin/sleep").c_str());
    sysmem_freeptr(path);
    for (const long nobody : {0l, -1l}) {
        // A pointer that isn't null at first shows that the call itself clears it.
        path = (char*)this;
        EXPECT_EQ(sysprocess_getpath(nobody, &path), -1);
        EXPECT_EQ(path, nullptr);
    }
    EXPECT_NE(sysprocess_fitsarch(getpid()), 0);
    EXPECT_EQ(sysprocess_kill(child), 0); // and it is no zombie
    // A child that ended but wasn't collected would still have its process id, so this also shows
    // that the kill waited for it.
    EXPECT_EQ(sysprocess_isrunning(child), 0);

    // A copy has a path that no other running program shares, so looking it up by path can find
    // just this one.
    std::filesystem::copy_file("/bin/sleep", folder / "sleeper");
    EXPECT_EQ(sysprocess_getid((folder / "sleeper").c_str()), 0);
    const long sleeper = sysprocess_launch((folder / "sleeper").c_str(), "60");
    long found = 0; // a moment later it is the program
    for (int i = 0; i < 5000 && !(found = sysprocess_getid((folder / "sleeper").c_str())); ++i)
        usleep(1000);
    EXPECT_EQ(found, sleeper);
    EXPECT_EQ(sysprocess_kill(sleeper), 0);

    // The quotes hand "exit 3" to the shell as one argument. The status is in the form that
    // waitpid gives, where exit code 3 is 768, hence WEXITSTATUS below.
    const long ending = sysprocess_launch("/bin/sh", "-c \"exit 3\"");
    int status = 0;
    while (sysprocess_isrunning_with_returnvalue(ending, &status))
        usleep(1000);
    EXPECT_EQ(WEXITSTATUS(status), 3);
}

// A launch that failed gives 0 or -1, which the system takes for groups of processes.
TEST_F(SysProcess, RefusesWhatNamesNoProcess) {
    EXPECT_EQ(sysprocess_launch((folder / "missing").c_str(), ""), 0);
    write("plain", "text");
    EXPECT_EQ(sysprocess_launch((folder / "plain").c_str(), ""), 0);
    std::filesystem::permissions(folder / "plain", std::filesystem::perms::owner_all);
    // The same file with the right to execute, but its content is no program: -1 here, where a
    // missing file or one without that right gives 0.
    EXPECT_EQ(sysprocess_launch((folder / "plain").c_str(), ""), -1); // nothing that runs
    // Passed on to the system's kill, 0 would signal this test's own process group and -1 whatever
    // it may signal. The callback is abort, so a watcher that told of such a number would end the
    // test.
    for (const long pid : {0l, -1l}) {
        EXPECT_EQ(sysprocess_kill(pid), -1);
        EXPECT_EQ(sysprocess_isrunning(pid), 0);
        EXPECT_EQ(sysprocess_activate(pid), -1);
        EXPECT_EQ(sysprocess_fitsarch(pid), 0);
        EXPECT_EQ(sysprocesswatcher_new(pid, (method)abort, nullptr), nullptr);
    }
    EXPECT_EQ(sysprocess_getid((folder / "plain").c_str()), 0);
}

// Others' programs run, too, though they can't be told to end, or nobody hears how they ended.
TEST_F(SysProcess, KnowsProgramsOfOthers) {
    const pid_t stranger = fork();
    if (stranger == 0) {
        // As root the child first becomes an ordinary user, so that process 1 belongs to somebody
        // else. The raw call changes the ids of the calling thread alone, which is enough, as a
        // forked child has one thread.
        if (geteuid() == 0 && syscall(SYS_setresuid, 65534, 65534, 65534))
            _exit(2);
        _exit(sysprocess_isrunning(1) ? 0 : 1);
    }
    int status = -1;
    waitpid(stranger, &status, 0);
    EXPECT_EQ(status, 0);

    // The shell starts a sleep of its own, leaves its process id in a file that is renamed once
    // written, and waits. The sleep is thus no child of this test, which can't collect it.
    const long parent = sysprocess_launch(
        "/bin/sh", ("-c \"sleep 60 & echo $! > '" + (folder / "part").string() + "'; mv '" +
                    (folder / "part").string() + "' '" + (folder / "child").string() + "'; wait\"")
                       .c_str());
    for (int i = 0; i < 5000 && read("child") == "(none)"; ++i)
        usleep(1000);
    const long grandchild = atol(read("child").c_str());
    // Text that holds no number reads as 0, and neither 0 nor 1 may go to the kill below.
    ASSERT_GT(grandchild, 1);
    EXPECT_EQ(sysprocess_isrunning(grandchild), 1);
    EXPECT_EQ(sysprocess_kill(grandchild), -1); // it ends, but that is its parent's to hear
    // The shell ends after it has collected its sleep, so from here on the process id is gone.
    waitpid(pid_t(parent), &status, 0);
    EXPECT_EQ(sysprocess_isrunning(grandchild), 0);
}

// Which may free the watcher.
TEST_F(SysProcess, MayEndItsWatchWhenItTells) {
    // Static, because a lambda that captures nothing can become a plain function pointer. It is
    // stored before the child is killed, so the callback finds the watcher in it.
    static std::atomic<void*> watcher;
    const auto end = [](void*) -> void* {
        object_free(watcher);
        s_ended.release();
        return nullptr;
    };
    const long child = sysprocess_launch("/bin/sleep", "60");
    watcher = sysprocesswatcher_new(child, (method)(void* (*)(void*))end, nullptr);
    ASSERT_NE(watcher.load(), nullptr);
    kill(pid_t(child), SIGKILL);
    s_ended.acquire();
    // While this is in scope no watcher comes about, even for a running process with a proper
    // callback.
    const NoThreads refused;
    EXPECT_EQ(sysprocesswatcher_new(getpid(), (method)(void* (*)(void*))end, nullptr), nullptr);
    EXPECT_EQ(sysprocesswatcher_new(getpid(), nullptr, nullptr), nullptr);
}

TEST_F(SysProcess, TellsOnceThatAProcessHasEnded) {
    static int calls;
    calls = 0;
    const auto tell = [](void* argument) -> void* {
        // Counts before it releases, so the test sees the new count after its acquire.
        ++*(int*)argument;
        s_ended.release();
        return nullptr;
    };
    const long child = sysprocess_launch("/bin/sleep", "60");
    const auto watch = [&](long pid) {
        return sysprocesswatcher_new(pid, (method)(void* (*)(void*))tell, &calls);
    };
    void* const early = watch(child);
    void* const watcher = watch(child);
    EXPECT_EQ(object_attr_getlong(watcher, gensym("pid")), child);
    EXPECT_TRUE(object_attr_usercanset(watcher, gensym("pid")));
    // Freed while the child still runs. Both watchers share one counter, so a call from this one
    // would make it 2.
    object_free(early); // never calls
    kill(pid_t(child), SIGKILL);
    s_ended.acquire();
    object_free(watcher);
    EXPECT_EQ(calls, 1);
}

TEST_F(SysProcess, FindsTheProgramOfABundle) {
    // The bundles differ in where their program lies: under Linux with .so, under MacOS, or under
    // a name that Info.json gives. Some hold several, to show which comes first.
    write("tool", "");
    write("own.zbo/Contents/Linux/own.so", "");
    write("older.zbo/Contents/MacOS/older", "");
    write("named.zbo/Contents/Info.json", R"({"CFBundleExecutable": "code"})");
    write("named.zbo/Contents/Linux/code", "");
    write("outside.zbo/Contents/Info.json", R"({"CFBundleExecutable": "../../tool"})");
    write("empty.zbo/Contents/x", "");
    for (const char* each : {"Linux/all.so", "Linux/all", "MacOS/all"})
        write(std::string("all.zbo/Contents/") + each, "");
    write("two.zbo/Contents/Linux/two", "");
    write("two.zbo/Contents/MacOS/two", "");
    // Linux goes before MacOS, and the name with .so before the one without. A name that climbs
    // out of the bundle gives an empty path, yet the folder still counts as a bundle. A missing
    // plain file keeps its path, and "Root:" is taken off.
    const struct {
        std::string path;
        const char* program; // below the folder
        long isbundle;
    } cases[] = {
        {"", "", 0},
        {folder / "tool", "tool", 0},
        {"Root:" + (folder / "tool").string(), "tool", 0},
        {folder / "missing", "missing", 0},
        {folder / "own.zbo", "own.zbo/Contents/Linux/own.so", 1},
        {folder / "older.zbo", "older.zbo/Contents/MacOS/older", 1},
        {folder / "named.zbo", "named.zbo/Contents/Linux/code", 1},
        {folder / "outside.zbo", "", 1},
        {folder / "all.zbo", "all.zbo/Contents/Linux/all.so", 1},
        {folder / "two.zbo", "two.zbo/Contents/Linux/two", 1},
        {folder / "empty.zbo", "", 1},
        {folder / std::string(PATH_NAME_SIZE, 'x'), "", 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        // Old text in the buffer shows that a failure empties it, too.
        char program[PATH_NAME_SIZE] = "before";
        EXPECT_EQ(sysprocess_execpath(c.path.c_str(), program), c.isbundle);
        EXPECT_EQ(program, *c.program ? (folder / c.program).string() : "");
    }
    char program[PATH_NAME_SIZE] = "before";
    // The slash and PATH_NAME_SIZE - 2 letters make PATH_NAME_SIZE - 1 characters, which with the
    // closing zero just fill the buffer. One more letter gives an empty path.
    const std::string longest = "/" + std::string(PATH_NAME_SIZE - 2, 'x');
    EXPECT_EQ(sysprocess_execpath(longest.c_str(), program), 0);
    EXPECT_EQ(program, longest);
    EXPECT_EQ(sysprocess_execpath((longest + "x").c_str(), program), 0);
    EXPECT_STREQ(program, "");
    EXPECT_EQ(sysprocess_execpath(nullptr, program), 0);
    EXPECT_STREQ(program, "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
