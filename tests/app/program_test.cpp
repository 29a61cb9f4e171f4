// The program as a whole, on a display that nobody sees.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

TEST(Program, OpensItsArgumentsAndQuits) {
    const auto zub = std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                     "program/Zub 8.app/Contents/Linux/zub";
    if (!std::filesystem::exists(zub))
        GTEST_SKIP() << "the program is not built";
    setenv("ZUB_PROGRAM", zub.c_str(), 1);
    FILE* run = popen(R"sh(xvfb-run -a sh -c '
        cd "$(mktemp -d)"
        "$ZUB_PROGRAM" missing.zubpat -x /sms 8080 late.zubpat 2> log &
        while kill -0 $! && ! grep -q "unable to open" log; do sleep 0.1; done
        kill -INT $!
        wait $!
        echo "exit $?"
        echo "from $PWD"
        cat log
        rm -r "$PWD"
    ')sh",
                      "r");
    ASSERT_NE(run, nullptr);
    std::string output;
    for (int c; (c = fgetc(run)) != EOF;)
        output += static_cast<char>(c);
    pclose(run);
    const size_t from = output.find("from ") + 5;
    const std::string folder = output.substr(from, output.find('\n', from) - from);
    EXPECT_NE(output.find("exit 0\n"), std::string::npos) << output;
    EXPECT_NE(output.find("Zub: unable to open " + folder + "/missing.zubpat\n"), std::string::npos)
        << output;
    EXPECT_EQ(output.find("late.zubpat"), std::string::npos) << output;
}

TEST(Program, IsOpenedAgainOnlyWhenItHasEnded) {
    const auto relaunch = std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                          "program/Zub 8.app/Contents/Resources/relaunch";
    if (!std::filesystem::exists(relaunch))
        GTEST_SKIP() << "the program is not built";
    setenv("RELAUNCH", relaunch.c_str(), 1);
    FILE* run = popen(R"sh(
        cd "$(mktemp -d)"
        mkdir -p "a b.app/Contents/Linux"
        printf '#!/bin/sh\necho opened\n' > "a b.app/Contents/Linux/zub"
        chmod +x "a b.app/Contents/Linux/zub"
        (sleep 0.3; echo ended) &
        "$RELAUNCH" "$PWD/a b.app" $!
        rm -r "$PWD"
    )sh",
                      "r");
    ASSERT_NE(run, nullptr);
    std::string output;
    for (int c; (c = fgetc(run)) != EOF;)
        output += static_cast<char>(c);
    pclose(run);
    EXPECT_EQ(output, "ended\nopened\n");
}
