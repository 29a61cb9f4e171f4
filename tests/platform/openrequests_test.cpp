/*
 * Lets programs hand file names to each other through sockets in a folder "zub", where each socket
 * is named after the display and the process number. One that listens takes the requests one at a
 * time, and closing removes its name; a sender looks for the names of its own display. Each test
 * has its own runtime folder and a display of its own, so that it doesn't reach programs that
 * really run.
 */
#include "platform/openrequests.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

class OpenRequests : public FolderTest {
protected:
    OpenRequests() {
        setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
        const char* const screen = getenv("DISPLAY");
        // Copied before DISPLAY is changed, as the pointer from getenv may not survive that.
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
        // Leaves at once, without the clean-up and buffered output that the child has inherited
        // from the test program.
        _exit(openrequests_handover({"/second"}) ? 0 : 1);
    }
    usleep(300'000);
    int status = -1;
    // A result of 0 means that the child still runs: it waits for us to listen instead of giving
    // up or starting on its own.
    EXPECT_EQ(waitpid(second, &status, WNOHANG), 0);
    // Now the child's request can be delivered, so the wait below ends and its status tells of
    // success.
    const int program = openrequests_listen();
    waitpid(second, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/second"});
    openrequests_close(program);
}

TEST_F(OpenRequests, GoNowhereThroughAFolderThatOthersPrepared) {
    id("theirs");
    // The link leads to an existing folder, so following it would work. Listening must refuse it,
    // and nothing may be created behind it.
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
    // An empty request is delivered too, but taking it looks the same as when nothing has come.
    EXPECT_TRUE(openrequests_send({})); // only comes to the front
    EXPECT_TRUE(openrequests_take(program).empty());

    // The program still listens, but under the other display's name, so it isn't found.
    setenv("DISPLAY", ":72", 1);
    EXPECT_FALSE(openrequests_send(files));
    setenv("DISPLAY", ":71", 1);
    openrequests_close(program);
    EXPECT_FALSE(openrequests_send(files));
    EXPECT_EQ(listing("zub"), "");
    // No socket answers behind this name, so sending fails and removes it on the way.
    write("zub/:71.1", ""); // what is left of one that was killed
    EXPECT_FALSE(openrequests_send(files));
    EXPECT_EQ(listing("zub"), "");
}

// Names of displays may hold dots and slashes; an earlier process may have had our number.
TEST_F(OpenRequests, ListenUnderTheNameOfTheDisplay) {
    const std::string own = "." + std::to_string(getpid());
    openrequests_close(openrequests_listen()); // makes the folder
    for (const auto& [screen, name] :
         {std::pair(":71.0", ":71.0"), {"unix/far:71", "unix_far:71"}, {"", ""}}) {
        // A slash can't be part of a file name and becomes an underscore, while dots stay. With an
        // empty display, the name is just a dot and the process number.
        setenv("DISPLAY", screen, 1);
        // The name is already taken by a plain file, which listening has to replace.
        write("zub/" + (name + own), "");
        const int program = openrequests_listen();
        EXPECT_EQ(listing("zub"), name + own);
        EXPECT_TRUE(openrequests_send({"/a"})) << screen;
        EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/a"});
        openrequests_close(program);
        EXPECT_EQ(listing("zub"), "");
    }
    // The result of a failed listen may be closed as well.
    openrequests_close(-1);
}

// Sessions without one have a folder for each user.
TEST_F(OpenRequests, FindEachOtherWithoutARunTimeFolder) {
    // The folder in /tmp is shared with the user's real programs, so the process number keeps this
    // display apart from theirs.
    const std::string screen = ":test" + std::to_string(getpid());
    setenv("DISPLAY", screen.c_str(), 1);
    const std::filesystem::path file =
        "/tmp/zub-" + std::to_string(getuid()) + "/" + screen + "." + std::to_string(getpid());
    // A relative path is treated as if the variable weren't set: both lead to the folder in /tmp.
    for (const char* const runtime : {"relative", (const char*)nullptr}) {
        runtime ? setenv("XDG_RUNTIME_DIR", runtime, 1) : unsetenv("XDG_RUNTIME_DIR");
        const int program = openrequests_listen();
        EXPECT_TRUE(std::filesystem::exists(file));
        EXPECT_TRUE(openrequests_send({"/a"}));
        EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/a"});
        openrequests_close(program);
        EXPECT_FALSE(std::filesystem::exists(file));
    }
    // Addresses are short.
    const auto far = folder / std::string(100, 'x');
    std::filesystem::create_directory(far);
    setenv("XDG_RUNTIME_DIR", far.c_str(), 1);
    EXPECT_EQ(openrequests_listen(), -1);
    write(std::string(100, 'x') + "/zub/" + screen + ".1", "");
    EXPECT_FALSE(openrequests_send({"/a"}));
}

TEST_F(OpenRequests, GoOnlyToTheProgramThatWasLaunchedLast) {
    const int program = openrequests_listen();
    const auto own = folder / "zub" / (":71." + std::to_string(getpid()));
    // A second socket in this process plays the other program. It is bound by hand so that its
    // name and time can be chosen.
    const int other = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_un address{AF_UNIX, {}};
    strcpy(address.sun_path, (folder / "zub/:71.other").c_str());
    ASSERT_EQ(bind(other, (sockaddr*)&address, sizeof address), 0);
    const auto now = std::filesystem::last_write_time(own);
    // The time of the socket's file decides who was launched last: at -5 seconds the other is
    // older and our program gets the request, at 5 the other one does.
    for (const int later : {-5, 5}) { // seconds
        std::filesystem::last_write_time(folder / "zub/:71.other",
                                         now + std::chrono::seconds(later));
        EXPECT_TRUE(openrequests_send({"/a b"}));
        const std::vector<std::string> taken{"/a b"}, none;
        EXPECT_EQ(openrequests_take(program), later < 0 ? taken : none);
        EXPECT_EQ(openrequests_take(other), later < 0 ? none : taken);
    }
    // One that was killed is left out, and one that hasn't taken its requests yet stays.
    close(other);
    EXPECT_TRUE(openrequests_send({"/b"}));
    EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/b"});
    EXPECT_EQ(listing("zub"), own.filename());
    int waiting = 0;
    // Sends until the queue is full; the limit ends the loop if that doesn't happen. A full queue
    // is no sign of a dead program, so its name must stay.
    while (waiting < 10000 && openrequests_send({"/" + std::to_string(waiting)}))
        ++waiting;
    EXPECT_EQ(listing("zub"), own.filename());
    // Each call takes one request, in the order they were sent.
    for (int i = 0; i < waiting; ++i)
        EXPECT_EQ(openrequests_take(program), std::vector<std::string>{"/" + std::to_string(i)});
    // As much as one request may hold, with the zero at its end.
    const std::string longest(128 * 1024 - 1, 'x');
    EXPECT_TRUE(openrequests_send({longest}));
    EXPECT_EQ(openrequests_take(program), std::vector<std::string>{longest});
    EXPECT_FALSE(openrequests_send({longest + "x"}));
    EXPECT_FALSE(keeps_something([] { openrequests_send({"/a"}); }, 5));
    openrequests_close(program);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
