/*
 * Starts real programs and checks the arguments they get, what they inherit and how their end is
 * reported. Small scripts in the test's folder stand in for the desktop's opener, an editor and
 * dbus-send; they leave files behind that the tests wait for. The later tests send messages to a
 * workspace object, which reaches the same programs.
 */
#include "platform/launch.h"
#include "tests/support/fakeopener.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <optional>
#include <sys/wait.h>
#include <unistd.h>

namespace {

class Launching : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        unsetenv("DBUS_SESSION_BUS_ADDRESS"); // it would ask the user's file manager
        // Writes each argument on a line of its own into a file beside the script. The file gets
        // its final name only when it is complete, so opened() can't read half of it.
        opener.emplace(*this, "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"${0%/*}/part\"\n"
                              "mv \"${0%/*}/part\" \"${0%/*}/opened\"\n");
        // The copy writes to the same place, so opened() works for the editor too. It needs the
        // opener's script to exist already.
        std::filesystem::copy(folder / "bin/xdg-open", folder / "bin/editor");
    }
    void TearDown() override {
        // The opener was built on this fixture, so it goes before the folder does.
        opener.reset();
        FolderTest::TearDown();
    }
    // Programs run on their own, so this waits for the file, 5000 times a millisecond, and returns
    // "(none)" if it doesn't come. Removing it makes the next call wait for the next program.
    std::string opened() {
        for (int i = 0; i < 5000 && read("bin/opened") == "(none)"; ++i)
            usleep(1000);
        const std::string arguments = read("bin/opened");
        std::filesystem::remove(folder / "bin/opened");
        return arguments;
    }

private:
    std::optional<FakeOpener> opener;
};

} // namespace

TEST_F(Launching, HandsNamesToNoShell) {
    // A shell would run the command in the parentheses and end the line at the ampersand. Here the
    // whole text arrives as one argument.
    EXPECT_EQ(launch_default("https://x.org/$(touch made)?a b&c"), 0);
    EXPECT_EQ(opened(), "https://x.org/$(touch made)?a b&c\n");
    // A name that looks like an option is refused before anything is opened, and a program that
    // doesn't exist is reported by the launch itself.
    EXPECT_EQ(launch_default("--help"), EINVAL);
    EXPECT_EQ(launch_program({"no such program"}), ENOENT);
}

// Neither open files nor the signals that this program ignores: a pipe's end ends others.
TEST_F(Launching, LeavesNothingOfOursToOthers) {
    const auto pipes = signal(SIGPIPE, SIG_IGN), sizes = signal(SIGXFSZ, SIG_IGN);
    // A descriptor made by dup stays open across exec unless somebody closes it, so it would show
    // up in the list below.
    const int ours = dup(0);
    // Inside the parentheses $$ is still the outer shell, so the files that the inner commands
    // open for themselves aren't listed.
    const std::string script =
        "cd '" + folder.string() +
        "/bin' && (cat /proc/$$/status | grep SigIgn; ls /proc/$$/fd) > part;"
        "mv part opened";
    EXPECT_EQ(launch_program({"sh", "-c", script}), 0);
    const std::string told = opened();
    // Everything is put back before the first assertion, which would leave the function when it
    // fails.
    close(ours);
    signal(SIGPIPE, pipes);
    signal(SIGXFSZ, sizes);
    unsigned long ignored = ~0ul;
    ASSERT_EQ(sscanf(told.c_str(), "SigIgn: %lx", &ignored), 1) << told;
    // In this mask signal n is bit n - 1: SIGPIPE, which is 13 on most machines, has the bit
    // 0x1000.
    EXPECT_EQ(ignored & (1ul << (SIGPIPE - 1) | 1ul << (SIGXFSZ - 1)), 0u);
    EXPECT_EQ(told.substr(told.find('\n')), "\n0\n1\n2\n");
}

TEST_F(Launching, TellsOfEachProgramWhetherItFailed) {
    const char* const names[] = {"false", "true", "false"};
    std::vector<pid_t> programs;
    for (const char* name : names) {
        ASSERT_EQ(launch_program({name}), 0);
        // This must be read before the next launch replaces it.
        programs.push_back(launch_latest());
    }
    for (size_t i = 0; i < programs.size(); ++i) {
        std::optional<int> result;
        // The result is empty while the program still runs, so it is asked for again until there
        // is one.
        for (int k = 0; k < 5000 && !(result = launch_result(programs[i])); ++k)
            usleep(1000);
        ASSERT_TRUE(result);
        EXPECT_EQ(*result == 0, std::string(names[i]) == "true");
    }
    // Asking doesn't use up a result: the same answers must come a second time.
    for (size_t i = 0; i < programs.size(); ++i) // and again
        EXPECT_EQ(launch_result(programs[i]) == 0, std::string(names[i]) == "true");
}

TEST_F(Launching, FindsProgramsWhereTheSystemLooks) {
    write("first/plain", "no program");
    write("second/my tool", "");
    std::filesystem::permissions(folder / "second/my tool", std::filesystem::perms::owner_all);
    // Copied, because setenv may invalidate what getenv returned.
    const std::string before = getenv("PATH");
    setenv("PATH", ((folder / "first").string() + ":" + (folder / "second").string()).c_str(), 1);
    std::string found;
    // Of these, just "my tool" is found: "plain" can't be executed, "sh" isn't in the two folders,
    // and an empty name or a part of one doesn't count.
    for (const char* const name : {"my tool", "plain", "sh", "", "tool"})
        found += launch_finds(name) ? std::string(name) + "|" : "";
    EXPECT_EQ(found, "my tool|");
    unsetenv("PATH"); // then in the usual folders
    EXPECT_TRUE(launch_finds("sh"));
    EXPECT_FALSE(launch_finds("my tool"));
    setenv("PATH", before.c_str(), 1);
}

// Each launch asks for those that have ended since: nobody else may.
TEST_F(Launching, LeavesNoEndedProgramsBehind) {
    pid_t ended = 0;
    ASSERT_EQ(launch_program({"true"}, &ended), 0);
    EXPECT_EQ(ended, launch_latest());
    siginfo_t information{};
    // Waits until the program has ended but leaves it to be collected, so its number still exists
    // and kill with signal 0 succeeds.
    waitid(P_PID, (id_t)ended, &information, WEXITED | WNOWAIT);
    EXPECT_EQ(kill(ended, 0), 0);
    // This launch collects the one before. Its number is gone afterwards, but its result is still
    // known.
    ASSERT_EQ(launch_program({"true"}), 0);
    EXPECT_EQ(kill(ended, 0), -1);
    EXPECT_EQ(launch_result(ended), 0);
    // A process that wasn't launched here has no result, even if it runs.
    EXPECT_FALSE(launch_result(getpid()));
}

TEST_F(Launching, OpensFilesAndTheirFolders) {
    workspace_initclass();
    write("music/my song", "");
    void* const workspace = object_new(gensym("nobox"), gensym("workspace"));
    ASSERT_NE(workspace, nullptr);
    // Without a session bus there is no file manager to ask, so the folder is opened instead of
    // the file being selected.
    object_method(workspace, gensym("revealinfinder"), id("music"), "my song");
    EXPECT_EQ(opened(), (folder / "music").string() + "\n");
    object_method(workspace, gensym("open"), id("music"), "my song", "editor");
    EXPECT_EQ(opened(), (folder / "music/my song").string() + "\n");
    object_method(workspace, gensym("open"), id("music"), "my song", "no such editor");
    EXPECT_EQ(posted(), "can't open \"my song\": No such file or directory");
    // Without an editor the file goes to the default opener, and without a name the folder itself
    // does.
    object_method(workspace, gensym("open"), id("music"), "my song", nullptr);
    EXPECT_EQ(opened(), (folder / "music/my song").string() + "\n");
    object_method(workspace, gensym("open"), id("music"), nullptr, nullptr);
    EXPECT_EQ(opened(), (folder / "music").string() + "\n");
    // A folder number that leads nowhere is reported like a missing file.
    object_method(workspace, gensym("open"), -30000L, "my song", "editor");
    EXPECT_EQ(posted(), "can't open \"my song\": No such file or directory");
    object_free(workspace);
}

// Where the desktop has no file manager that can, at least its folder opens. Each one that is asked
// for, in whatever order they are answered.
TEST_F(Launching, SelectsFilesInTheFileManager) {
    workspace_initclass();
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
    // Notes the last argument that isn't an empty string, which is the file's address, and then
    // answers by folder: "there" succeeds, "second" fails at once and "first" fails when the file
    // "goon" appears. So the answers come in another order than the requests.
    write("bin/dbus-send", R"(#!/bin/sh
for last; do [ "$last" = string: ] || file=$last; done
echo answer
echo failure >&2
printf '%s' "$file" > "${0%/*}/asked"
case $file in */first/*) until [ -e "${0%/*}/goon" ]; do sleep 0.01; done; esac
case $file in */there/*) exit 0; esac
exit 1
)");
    std::filesystem::permissions(folder / "bin/dbus-send", std::filesystem::perms::owner_all);
    void* const workspace = object_new(gensym("nobox"), gensym("workspace"));
    // Both outputs go to a file for a while, to show that what dbus-send prints doesn't reach
    // ours.
    const int output = dup(1), errors = dup(2);
    const std::string said = (folder / "said").string();
    const int log = creat(said.c_str(), 0600);
    dup2(log, 1);
    dup2(log, 2);
    // Returns once the script has noted the address, so the requests can't overtake each other.
    // Commas separate the items of an array for dbus-send, so the one in the name must arrive as
    // %2C.
    const auto reveal = [&](const char* name) {
        write(std::string(name) + "/my, $(x) song", "");
        std::filesystem::remove(folder / "bin/asked");
        object_method(workspace, gensym("revealinfinder"), id(name), "my, $(x) song");
        const std::string wanted =
            "array:string:file://" + folder.string() + "/" + name + "/my%2C%20%24%28x%29%20song";
        for (int i = 0; i < 5000 && read("bin/asked") != wanted; ++i)
            usleep(1000);
        EXPECT_EQ(read("bin/asked"), wanted);
        return launch_latest();
    };
    const pid_t there = reveal("there");
    reveal("first");
    reveal("second");
    // The second request fails while the first still waits, and its folder opens without waiting
    // for the other.
    EXPECT_EQ(opened(), (folder / "second").string() + "\n");
    write("bin/goon", "");
    EXPECT_EQ(opened(), (folder / "first").string() + "\n");
    EXPECT_EQ(launch_result(there), 0);
    // Restored before the check, so that a failure is printed where it can be seen.
    dup2(output, 1);
    dup2(errors, 2);
    for (const int each : {output, errors, log})
        close(each);
    EXPECT_EQ(read("said"), "");
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
    object_free(workspace);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
