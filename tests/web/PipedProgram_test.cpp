// What a program gets that is driven through pipes, and what is left of it.
#include "tests/support/folder.h"
#include "tests/ui/support/display.h"
#include "web/PipedProgram.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <mutex>
#include <unistd.h>

namespace {

// Runs shell scripts and gathers what they send in one string: each text followed by "|", then
// "ended". Comparing the whole string thus checks number and order too.
class PipedPrograms : public testing::Test, public TestFolder {
protected:
    void SetUp() override {
        start_juce();
        signal(SIGPIPE, SIG_IGN); // as the program does
    }
    // The script takes texts from descriptor 3 and sends them through 4, each closed by a zero
    // byte; its plain output goes to the log.
    std::unique_ptr<PipedProgram> start(const std::string& script,
                                        std::vector<std::string> environment = {}) {
        return PipedProgram::start(
            {{"/bin/sh", "-c", script}, std::move(environment), (folder / "log").string()},
            [this](PipedProgram&, std::string_view text) {
                const std::lock_guard hold(lock);
                all += std::string(text) + "|";
            },
            [this] {
                const std::lock_guard hold(lock);
                all += "ended";
            });
    }
    std::string heard() {
        const std::lock_guard hold(lock);
        return all;
    }
    bool hears(const std::string& text) {
        return wait_until([&] { return heard() == text; });
    }

    std::mutex lock; // guards the next one
    std::string all;
};

// Gone, or only waiting for somebody to ask how it ended.
bool has_ended(const std::string& process) {
    // The state follows the name in brackets, as in "71 (sleep) Z"; a process that is gone has no
    // such file.
    std::ifstream file("/proc/" + process + "/stat");
    std::string line;
    return !std::getline(file, line) || line.find(") Z") != std::string::npos;
}

} // namespace

TEST_F(PipedPrograms, GetTheirSurroundingsAndLeaveNothing) {
    write("log", "what an earlier one has written, which is longer\n");
    setenv("ZUB_GIVEN", "old", 1);
    setenv("ZUB_GIVEN_TOO", "kept", 1);
    // Takes the first free number from 20 up and stays open across exec; the script must list only
    // 0 to 4 and the 5 on which ls reads the folder.
    const int ours = fcntl(0, F_DUPFD, 20); // which others would inherit
    // ZUB_GIVEN_TOO_LATE begins like ZUB_GIVEN_TOO, which must still be "kept". The empty third
    // text shows standard input at its end, and the missing last one that SIGPIPE ends the script,
    // though it is ignored here.
    const auto program = start(R"sh(printf '%s\0' "$ZUB_GIVEN" "$ZUB_GIVEN_TOO" "$(cat)" >&4
echo out; echo error >&2
ls /proc/self/fd | tr '\n' ' ' >&4; printf '\0' >&4
kill -PIPE $$
printf 'still there\0' >&4)sh",
                               {"ZUB_GIVEN=new", "ZUB_GIVEN_TOO_LATE=other"});
    close(ours);
    ASSERT_TRUE(program);
    EXPECT_TRUE(hears("new|kept||0 1 2 3 4 5 |ended")) << heard();
    EXPECT_EQ(read("log"), "out\nerror\n");
    program->send("too late");
    unsetenv("ZUB_GIVEN");
    unsetenv("ZUB_GIVEN_TOO");
    EXPECT_FALSE(PipedProgram::start(
        {{"/none"}, {}, {}}, [](PipedProgram&, std::string_view) {}, [] {}));
}

// Whatever this program holds up for itself.
TEST_F(PipedPrograms, GetSignalsAndAGroupOfTheirOwn) {
    sigset_t held, before;
    sigemptyset(&held);
    sigaddset(&held, SIGUSR1);
    // A child inherits the mask of the thread that starts it, so SIGUSR1 would show as a bit in
    // SigBlk if start left it held.
    pthread_sigmask(SIG_BLOCK, &held, &before);
    const auto program =
        start(R"sh(read -r _ _ _ _ group _ < /proc/$$/stat; [ $group = $$ ] && printf 'leads\0' >&4
grep SigBlk /proc/$$/status | tr -d '\n\t' >&4; printf '\0' >&4)sh");
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    ASSERT_TRUE(program);
    EXPECT_TRUE(hears("leads|SigBlk:0000000000000000|ended")) << heard();
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(folder / "log").permissions(),
              perms::owner_read | perms::owner_write);
}

TEST_F(PipedPrograms, TakeTextsOfAnyLength) {
    const auto program = start("exec cat <&3 >&4");
    ASSERT_TRUE(program);
    std::string expected;
    // Nothing at all, far more than a pipe holds by default, and one byte on either side of
    // 262144. The letter changes with the length, so texts out of order show: 262143 % 26 is 11,
    // an "l".
    for (const size_t length : {0, 1, 3'000'000, 2, 262'143, 262'144, 262'145}) {
        const std::string text(length, char('a' + length % 26));
        program->send(text);
        expected += text + "|";
    }
    wait_until([&] { return heard().size() == expected.size(); });
    EXPECT_TRUE(heard() == expected) << heard().size() << " of " << expected.size();
}

TEST_F(PipedPrograms, EndWithAllThatTheyStarted) {
    // In the first, $! is the sleep in the background, which would outlive the cat; in the second,
    // $$ is the sleep itself after exec, which never reads its pipe.
    for (const char* const script : {
             "sleep 600 & printf '%s\\0' $! >&4; exec cat <&3", // ends with its pipe
             "printf '%s\\0' $$ >&4; exec sleep 600",           // only by force
         }) {
        auto program = start(script);
        ASSERT_TRUE(program);
        ASSERT_TRUE(wait_until([&] { return heard().ends_with("|"); }));
        std::string process = heard();
        process.pop_back();
        EXPECT_FALSE(has_ended(process));
        program = nullptr;
        EXPECT_TRUE(wait_until([&] { return has_ended(process); })) << script;
        all.clear();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
