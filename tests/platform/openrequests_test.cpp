#include "platform/openrequests.h"
#include "tests/support/folder.h"

#include <cstdlib>

using OpenRequests = FolderTest;

TEST_F(OpenRequests, GoToARunningProgramOfTheSameDisplay) {
    setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
    const char* const before = getenv("DISPLAY");
    const std::string display = before ? before : "";
    setenv("DISPLAY", ":71", 1);
    const std::vector<std::string> files{"/music/my verse.zubpat", "/music/ü.zubpat"};
    EXPECT_FALSE(openrequests_send(files)); // nobody is there
    const int program = openrequests_listen();
    ASSERT_GE(program, 0);
    EXPECT_TRUE(openrequests_take(program).empty());
    EXPECT_TRUE(openrequests_send(files));
    EXPECT_EQ(openrequests_take(program), files);
    EXPECT_FALSE(openrequests_send({})); // the program starts as usual

    setenv("DISPLAY", ":72", 1);
    EXPECT_FALSE(openrequests_send(files));
    setenv("DISPLAY", ":71", 1);
    openrequests_close(program);
    EXPECT_FALSE(openrequests_send(files));
    write("zub/:71.1", ""); // what is left of one that was killed
    EXPECT_FALSE(openrequests_send(files));
    setenv("DISPLAY", display.c_str(), 1);
    unsetenv("XDG_RUNTIME_DIR");
}
