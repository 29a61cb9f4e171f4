// The settings that the engine of pages is started with.
#include "files/userfolders/preferencefolder.h"
#include "tests/view/support/view.h"
#include "web/cweb.h"
#include "zub/path.h"

#include <filesystem>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

namespace {

// Finds the folder of preferences once the base class is set up, so that the test can look at the
// file behind the calls.
class EngineSettingsFiles : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        t_pathid folder = 0;
        char path[PATH_NAME_SIZE];
        // Both calls return 0 when they succeed, and the second runs only if the first has found
        // the folder.
        ASSERT_FALSE(preferences_path(nullptr, 1, &folder) ||
                     path_toabsolutesystempath(folder, "", path));
        preferences = path;
    }
    fs::path preferences;
};

} // namespace

TEST_F(EngineSettingsFiles, KeepsTheProxyInAFile) {
    char url[100] = "as before";
    // Without the file the call must fail and also empty the text, not leave "as before" in it.
    fs::remove(preferences / "proxyurl.pref");
    EXPECT_NE(cweb_getproxyurlfromfile(url, sizeof url), 0);
    EXPECT_STREQ(url, "");
    cweb_setproxyurltofile("http://höst:8080");
    EXPECT_EQ(cweb_getproxyurlfromfile(url, sizeof url), 0);
    EXPECT_STREQ(url, "http://höst:8080");
    std::ifstream file(preferences / "proxyurl.pref");
    std::string line;
    std::getline(file, line);
    EXPECT_EQ(line, "http://höst:8080");
    // Six bytes hold five characters and the closing zero, so the address is cut without an error.
    char little[6];
    EXPECT_EQ(cweb_getproxyurlfromfile(little, sizeof little), 0);
    EXPECT_STREQ(little, "http:");
    // An empty address removes the file instead of leaving an empty one.
    cweb_setproxyurltofile("");
    EXPECT_FALSE(fs::exists(preferences / "proxyurl.pref"));
    EXPECT_EQ(posted(), "");
    cweb_setremotedebuggingport(9222);
    EXPECT_EQ(cweb_getremotedebuggingport(), 9222);
    // The port outlasts the test unless it is set back.
    cweb_setremotedebuggingport(0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
