// Our additions to JUCE's sockets: local ones, which have a path in place of a port.
#include "tests/support/folder.h"

#include <gtest/gtest.h>
#include <juce_core/juce_core.h>

#include <memory>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {
// Lets StreamingSockets meet at a path inside the test's folder. The fixture's listener starts out
// closed, so a test calls createListener before another socket connects to the same path. The
// tests then follow the socket's file: listening makes it, closing removes it, and a second
// listener may take it over.
struct LocalSocket : FolderTest {
    const juce::String path = (folder / "spoken").string();
    juce::StreamingSocket listener;
};
} // namespace

TEST_F(LocalSocket, CarriesBytesBothWays) {
    ASSERT_TRUE(listener.createListener(path));
    struct stat file;
    ASSERT_EQ(lstat(path.toRawUTF8(), &file), 0);
    // The mask drops the file type. What is left lets the owner read and write, and gives the
    // group and others nothing.
    EXPECT_EQ(file.st_mode & 0777, 0600u);

    juce::StreamingSocket caller;
    ASSERT_TRUE(caller.connect("localhost", path, 100));
    const std::unique_ptr<juce::StreamingSocket> called(listener.waitForNextConnection());
    ASSERT_TRUE(called);
    char heard[3] = {};
    EXPECT_EQ(caller.write("one", 3), 3);
    EXPECT_EQ(called->read(heard, 3, true), 3);
    EXPECT_EQ(std::string(heard, 3), "one");
    EXPECT_EQ(called->write("two", 3), 3);
    EXPECT_EQ(caller.read(heard, 3, true), 3);
    EXPECT_EQ(std::string(heard, 3), "two");
}

TEST_F(LocalSocket, EndsTheWaitForConnectionsAndRemovesItsFile) {
    ASSERT_TRUE(listener.createListener(path));
    std::thread waiting([&] { EXPECT_EQ(listener.waitForNextConnection(), nullptr); });
    juce::Thread::sleep(20); // most often it waits by now
    // Has to wake the thread that is blocked in waitForNextConnection, or join would hang. A
    // thread that comes late must get nullptr all the same.
    listener.close();
    waiting.join();
    EXPECT_NE(access(path.toRawUTF8(), F_OK), 0);
    EXPECT_FALSE(juce::StreamingSocket().connect("localhost", path, 100));
}

TEST_F(LocalSocket, LeavesAPathToWhoeverTookItOver) {
    ASSERT_TRUE(listener.createListener(path));
    juce::StreamingSocket second;
    ASSERT_TRUE(second.createListener(path));
    // The path now leads to second, so closing the older listener mustn't delete the file.
    listener.close();
    EXPECT_TRUE(juce::StreamingSocket().connect("localhost", path, 100));
}

TEST_F(LocalSocket, TakesPathsOf103Bytes) {
    // Fills up with x to 103 characters. One more has to make both listening and connecting fail.
    const juce::String longest = path.paddedRight('x', 103);
    EXPECT_TRUE(listener.createListener(longest));
    EXPECT_TRUE(juce::StreamingSocket().connect("localhost", longest, 100));
    EXPECT_FALSE(juce::StreamingSocket().createListener(longest + "x"));
    EXPECT_FALSE(juce::StreamingSocket().connect("localhost", longest + "x", 100));
    EXPECT_FALSE(juce::StreamingSocket().createListener(path + "/spoken"));
}
