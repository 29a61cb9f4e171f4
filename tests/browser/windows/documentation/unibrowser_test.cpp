// Where pages of the documentation are found, and what is remembered of their windows.
#include "app/zubobject.h"
#include "browser/windows/documentation/unibrowser.h"
#include "files/searchpath/searchpath.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "tests/support/start_kernel.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <fstream>

namespace {

// Each test works in a folder of its own, in which the support path lies while the test runs.
// Pages come from two places: install() writes them below the test's folder, update() below the
// Updates folder of the preferences. Neither tells the browser anything: unibrowser_getbasepaths()
// has to look again before unibrowser_basepath() gives the new answer.
class Unibrowser : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        start_kernel();
        m_obj_init(); // whose attributes are the preferences: before they are defined
        ViewTest::SetUp();
        // The support path belongs to the whole process, so the old one is kept here and put back
        // in TearDown().
        before = path_getsupportpath();
        path_setsupportpath(id("support"));
    }
    void TearDown() override {
        path_setsupportpath(before);
        ViewTest::TearDown();
    }
    void install(const std::string& place, const std::string& version) const {
        write(place + "/unibrowser/docs/index.html", "<p>");
        write(place + "/unibrowser/docs/info.json", "{\"version\": \"" + version + "\"}");
    }
    // An ASSERT that fails in here leaves only this helper, not the test that called it. A second
    // call writes over the files of the first, so one version at a time is there.
    static void update(const std::string& version) {
        t_pathid settings = 0, folder = 0;
        char path[PATH_NAME_SIZE];
        ASSERT_EQ(preferences_path(nullptr, 1, &settings), 0);
        ASSERT_EQ(preferences_subpath("Updates", settings, 1, &folder), 0);
        ASSERT_EQ(path_toabsolutesystempath(folder, "", path), 0);
        const std::filesystem::path pages = std::filesystem::path(path) / "unibrowser/docs";
        std::filesystem::create_directories(pages);
        // The stream is a temporary: it closes at the end of the statement, so the page is on disk
        // before anyone looks for it.
        std::ofstream(pages / "index.html") << "<p>";
        std::ofstream(pages / "info.json") << "{\"version\": \"" << version << "\"}";
    }
    static bool is_updated() {
        unibrowser_getbasepaths();
        return unibrowser_basepath("docs"_sym).find("/Updates/") != std::string::npos;
    }
    t_pathid before = 0;
};

} // namespace

TEST_F(Unibrowser, PrefersPagesThatAreNewer) {
    install("support/docs", "2.1.0");
    const struct {
        const char* version;
        bool taken;
    } cases[] = {{"2.1.1", true}, {"2.1.0", true}, {"2.0.9", false}, {"", false}, {"x", false}};
    // Version 2.1.0 is installed throughout. An update of the same version is taken too; an older
    // one, an empty one and one that isn't a number leave the installed pages in use.
    for (const auto& c : cases) {
        update(c.version);
        EXPECT_EQ(is_updated(), c.taken) << c.version;
        EXPECT_TRUE(unibrowser_basepath("docs"_sym).starts_with("file:///")) << c.version;
    }
    // No pages were written for this kind, and its address is empty rather than missing.
    EXPECT_EQ(unibrowser_basepath("pman"_sym), "");
}

TEST_F(Unibrowser, LeavesOutPagesWhoseAddressIsTooLong) {
    constexpr size_t most = 2047;
    std::string deep = "support";
    // Each folder's name is 100 letters of two bytes, 200 bytes on disk, but 600 characters once
    // escaped in an address. Three of them bring the address near the limit while each name stays
    // short enough for a file system.
    for (int i = 0; i < 3; ++i) {
        deep += "/";
        for (int letters = 0; letters < 100; ++letters)
            deep += "\u00e9"; // six letters of an address
    }
    const auto address = [&](const std::string& last) {
        install(deep + last + "/docs", "1.0.0");
        path_setsupportpath(id(deep + last));
        unibrowser_getbasepaths();
        return unibrowser_basepath("docs"_sym);
    };
    const size_t length = address("").size();
    // With at least 1848 characters used, the rest is at most 198 letters, which still fits into
    // the name of one folder.
    ASSERT_GT(length, most - 200);
    // One is taken off for the slash before the new folder.
    const std::string rest(most - length - 1, 'a');
    EXPECT_EQ(address("/" + rest).size(), most);
    EXPECT_EQ(address("/" + rest + "a"), "");
}

// What its buttons and the search server say to the box with the page.
TEST_F(Unibrowser, LeadsItsPage) {
    install("support/docs", "2.1.0");
    unibrowser_initclass();
    // Allocated without object_new, which gives nothing for this class in the test below.
    auto* const x = (unibrowser*)object_alloc(class_findbyname("nobox"_sym, "unibrowser"_sym));
    ASSERT_NE(x, nullptr);
    receiver* const page = receiver_new("page");
    object_addmethod(
        page, (method) + [](object*, char* answer) { *answer = 1; }, "canback", ATYPE_CANT, 0);
    // Both handlers send the page the same word, so that heard() can show that a click arrived.
    for (const char* const find : {"findnextclicked", "findprevclicked"})
        object_addmethod(
            page, (method) + [](object* it) { typedmess(it, "found"_sym, 0, nullptr); }, find,
            ATYPE_CANT, 0);
    x->kind = "docs"_sym;
    const auto run = [x](const char* command) {
        object_handlecommand(x, gensym(command), 0, nullptr, nullptr);
        return ::heard();
    };
    ::heard();
    EXPECT_EQ(run("browser_back"), ""); // nothing is there yet
    EXPECT_EQ(object_commandenabled(x, "browser_home"_sym), 0);
    x->webbox = &page->ob;
    EXPECT_EQ(run("browser_back"), "page: back");
    EXPECT_EQ(run("browser_fwd"), "page: forward");
    EXPECT_EQ(run("findnext"), "page: found");
    const std::string home = run("browser_home"); // which looks for the pages again
    EXPECT_EQ(home, "page: read " + unibrowser_basepath("docs"_sym));
    EXPECT_EQ(object_commandenabled(x, "browser_back"_sym), 1);
    EXPECT_EQ(object_commandenabled(x, "browser_home"_sym), 1);
    EXPECT_EQ(object_commandenabled(x, "findnext"_sym), 0); // no bar is open
    // The page belongs to the test, so the browser lets go of it before either is freed.
    x->webbox = nullptr;
    object_free(x);
    object_free(page);
}

TEST_F(Unibrowser, RemembersWindowsButOpensNone) {
    if (!runs_on_display()) // a process in which nobody has defined preferences
        return;
    // The four numbers are 10, 20, 30 and 40, and the last is the height. Nothing is stored for
    // "docs", which keeps its usual 600.
    atom place[4];
    for (int i = 0; i < 4; ++i)
        atom_setfloat(place + i, 10 * (i + 1));
    EXPECT_EQ(preferences_setatoms("unibrowser_filerect", 4, place), 0);
    EXPECT_EQ(unibrowser_style("file"_sym)->rect.height, 40);
    EXPECT_EQ(unibrowser_style("docs"_sym)->rect.height, 600);
    posted();
    // The preference says that a window was open. Three turns of the queue give whatever was put
    // off time to run, and nothing may be posted.
    EXPECT_EQ(preferences_setlong("unibrowser_docsopen", 1), 0);
    for (int i = 0; i < 3; ++i)
        sched_dequeue();
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(object_new("nobox"_sym, "unibrowser"_sym, ps_, "docs"_sym), nullptr);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
