#include "platform/openrequests.h"
#include "tests/support/folder.h"

#include <cstdlib>
#include <sys/wait.h>
#include <unistd.h>

class OpenRequests : public FolderTest {
protected:
    OpenRequests() {
        setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
        const char* const screen = getenv("DISPLAY");
        before = screen ? screen : "";
        setenv("DISPLAY", ":71", 1);
    }
    ~OpenRequests() override {
        setenv("DISPLAY", before.c_str(), 1);
        unsetenv("XDG_RUNTIME_DIR");
    }

private:
    std::string before;
};

// Two quick double clicks start two programs: one of them opens both files.
TEST_F(OpenRequests, WaitForAProgramThatIsStarting) {
    ASSERT_FALSE(openrequests_handover({"/first"})); // we are the one that starts
    const pid_t second = fork();
    if (second == 0) {
        for (int i = 3; i < 100; ++i) // as a program of its own, it holds nothing of ours
            close(i);
        _exit(openrequests_handover({"/second"}) ? 0 : 1);
    }
    usleep(300'000);
    int status = -1;
    EXPECT_EQ(waitpid(second, &status, WNOHANG), 0);
    const int program = openrequests_listen();
    waitpid(second, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/second"});
    openrequests_close(program);
}

TEST_F(OpenRequests, GoNowhereThroughAFolderThatOthersPrepared) {
    id("theirs");
    std::filesystem::create_directory_symlink("theirs", folder / "zub");
    EXPECT_EQ(openrequests_listen(), -1);
    EXPECT_FALSE(openrequests_handover({"/first"}));
    EXPECT_EQ(listing("theirs"), "");
}

TEST_F(OpenRequests, GoToARunningProgramOfTheSameDisplay) {
    const std::vector<std::string> files{"/music/my verse.zubpat", "/music/ü.zubpat"};
    EXPECT_FALSE(openrequests_send(files)); // nobody is there
    const int program = openrequests_listen();
    ASSERT_GE(program, 0);
    EXPECT_TRUE(openrequests_take(program).empty());
    EXPECT_TRUE(openrequests_send(files));
    EXPECT_EQ(openrequests_take(program), files);
    EXPECT_TRUE(openrequests_send({})); // only comes to the front
    EXPECT_TRUE(openrequests_take(program).empty());

    setenv("DISPLAY", ":72", 1);
    EXPECT_FALSE(openrequests_send(files));
    setenv("DISPLAY", ":71", 1);
    openrequests_close(program);
    EXPECT_FALSE(openrequests_send(files));
    write("zub/:71.1", ""); // what is left of one that was killed
    EXPECT_FALSE(openrequests_send(files));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
