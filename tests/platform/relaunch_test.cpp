// The program opens again when it has ended, once, and not when it stays.
#include "platform/bundle.h"
#include "platform/launch.h"
#include "platform/relaunch.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// Each test gets a bundle folder to act as the running program and a receiver bound to the symbol
// zub, which hears the messages sent there.
class Relaunching : public FolderTest {
protected:
    void SetUp() override {
        FolderTest::SetUp();
        gensym("zub")->thing = zub = receiver_new("zub");
        std::filesystem::create_directories(folder / "A Program/Contents");
        g_mainbundle = bundle_get(folder / "A Program");
        // Takes away what was heard during set-up, so that the first comparison starts from
        // nothing.
        heard();
    }
    void TearDown() override {
        g_mainbundle = nullptr;
        // The symbol lets go first, so it doesn't point at a freed receiver.
        gensym("zub")->thing = nullptr;
        freeobject(zub);
        FolderTest::TearDown();
    }
    // What the helper was told, once it runs.
    std::string told() {
        for (int i = 0; i < 5000 && read("told") == "(none)"; ++i)
            usleep(1000);
        const std::string text = read("told");
        std::filesystem::remove(folder / "told");
        return text;
    }
    // Gives the signal that ended the program, -1 if it exited by itself, or 0 if it still ran
    // after about five seconds.
    static int end_of(pid_t program) {
        for (int i = 0; i < 5000; ++i, usleep(1000))
            if (const std::optional<int> status = launch_result(program))
                return WIFSIGNALED(*status) ? WTERMSIG(*status) : -1;
        return 0;
    }

private:
    receiver* zub = nullptr;
};

} // namespace

TEST_F(Relaunching, LeavesOneHelperThatWaits) {
    EXPECT_EQ(cocoa_utils_relaunchzub(), -1); // there is none
    EXPECT_EQ(heard(), "");
    const std::string helper = "A Program/Contents/Resources/relaunch";
    // The script writes to one name and renames it, so told() can't read half a line. With exec
    // the sleep keeps the process id, and a signal to the helper ends the sleep itself.
    write(helper, "#!/bin/sh\necho \"$1|$2\" > '" + (folder / "part").string() + "'\nmv '" +
                      (folder / "part").string() + "' '" + (folder / "told").string() +
                      "'\nexec sleep 60\n");
    std::filesystem::permissions(folder / helper, std::filesystem::perms::owner_all);
    const std::string expected =
        (folder / "A Program").string() + "|" + std::to_string(getpid()) + "\n";
    pid_t helpers[2];
    for (pid_t& each : helpers) {
        EXPECT_EQ(cocoa_utils_relaunchzub(), 0);
        EXPECT_EQ(heard(), "zub: quit");
        EXPECT_EQ(told(), expected);
        each = launch_latest();
    }
    // The second call must have ended the first helper, while the second helper still waits.
    EXPECT_EQ(end_of(helpers[0]), SIGTERM);
    EXPECT_FALSE(launch_result(helpers[1]));
    relaunch_calloff(); // the program stays
    EXPECT_EQ(end_of(helpers[1]), SIGTERM);
    relaunch_calloff();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
