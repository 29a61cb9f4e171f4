// Links by which pages send messages, and addresses in patchers.
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "tests/support/folder.h"
#include "tests/support/receiver.h"
#include "web/addresses.h"
#include "web/pagelinks.h"
#include "web/schemes.h"
#include "zub/object.h"
#include "zub/outlet.h"

#include <regex>
#include <utility>

TEST(Addresses, TellThisMachineFromOthers) {
    const struct {
        const char* url;
        bool link, local;
    } cases[] = {
        {"file:///home/a.html", false, true},
        {"http://localhost:8080/x", false, true},
        {"http://127.0.0.1/x", false, true},
        {"https://[::1]:80/", false, true},
        {"about:srcdoc", false, true},
        {"FILE:///home/a.html", false, true},
        {"http://me:word@localhost?x", false, true},
        {"http:/localhost/x", false, false},
        {"http://[::1].example.com/", false, false},
        {"ftp://localhost/x", false, false},
        {"http://localhost@example.com/", false, false},
        {"http://127.0.0.1.example.com/", false, false},
        {"http://example.com/#@localhost/", false, false},
        {"http://example.com\\@localhost/", false, false},
        {"data:text/html,x", false, false},
        {"zub:quitnow", true, false},
        {"ZubMessage:a/1", true, false},
        {"zubmessages:a", false, false},
        {"zub", false, false},
        {"", false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        EXPECT_EQ(is_page_link(c.url), c.link);
        EXPECT_EQ(is_local_address(c.url), c.local);
    }
}

// Which pages may lead to an address: those of the web, of servers on this machine, and files.
TEST(Addresses, AreOpenToSomePagesOnly) {
    const struct {
        const char *url, *from;
        Author author;
    } cases[] = {
        {"http://example.com/", "web machine file", Author::web},
        {"https://localhost:8080/x", "web machine file", Author::machine},
        {"HTTP://127.0.0.1/", "web machine file", Author::machine},
        {"file:///home/a.html", "file", Author::file},
        {"about:blank", "web machine file", Author::file},
        {"zub:quit", "machine file", Author::web},
        {"zubmessage:a", "web machine file", Author::web},
        {"chrome://settings", "", Author::web},
        {"DevTools://devtools", "", Author::web},
        {"view-source:http://example.com/", "", Author::web},
        {"resource:/a", "", Author::web},
        {"webkit://gpu", "", Author::web},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        EXPECT_EQ(author_of(c.url), c.author);
        std::string from;
        for (const auto& [author, name] :
             {std::pair(Author::web, "web"), std::pair(Author::machine, "machine"),
              std::pair(Author::file, "file")})
            if (may_lead(author, c.url))
                from += (from.empty() ? "" : " ") + std::string(name);
        EXPECT_EQ(from, c.from);
    }
}

TEST(Addresses, AreEscapedAndReadBack) {
    EXPECT_EQ(escape_for_url("a b+ä?%#", true), "a%20b+%C3%A4?%25%23");
    EXPECT_EQ(escape_for_url("a?b", false), "a%3Fb");
    EXPECT_EQ(cwebRemoveEscapeChars("a%20b+c%C3%a4%2"), "a b+cä%2");
    EXPECT_EQ(cwebRemoveEscapeChars("%zz%"), "%zz%");
    EXPECT_EQ(cwebRemoveEscapeChars("%4G%Fg%fF"), "%4G%Fg\xff");
}

using PageLinks = FolderTest;

TEST_F(PageLinks, LoseAFolderOnlyIfTheNameFindsTheSameFile) {
    for (const char* name : {"a/same.html", "b/same.html", "b/other.html"})
        write(name, "");
    if (!path_getcache())
        path_buildcache();
    path_addpath(id("a"), 1, 0);
    path_addpath(id("b"), 1, 0);
    const std::string start = "file://" + folder.string() + "/";
    const auto shortened = [&](const std::string& name) {
        return std::string(
            cweb_fileurl_removepath_insearchpath(nullptr, gensym((start + name).c_str()))->name);
    };
    EXPECT_EQ(shortened("b/other.html?x=1"), "file://other.html?x=1");
    EXPECT_EQ(shortened("b/other.html#place"), "file://other.html#place");
    // What would mean something else in an address stays escaped.
    for (const auto& [written, held] :
         {std::pair("two%20words.html", "two words.html"), std::pair("a%23b%20c.html", ""),
          std::pair("50%25%20off.html", ""), std::pair("who%3F%20me.html", "")}) {
        write("b/" + cwebRemoveEscapeChars(written), "");
        EXPECT_EQ(shortened(std::string("b/") + written),
                  std::string("file://") + (*held ? held : written));
    }
    const auto address = [](const char* name) {
        return std::string(cweb_fileurl_removepath_insearchpath(nullptr, gensym(name))->name);
    };
    EXPECT_EQ(address("other.html"), "file://other.html"); // it was dropped
    EXPECT_EQ(address("other.org"), "other.org");
    const std::string first = shortened("a/same.html"), second = shortened("b/same.html");
    EXPECT_NE(first, second);
    EXPECT_TRUE(first == "file://same.html" || second == "file://same.html");
    path_removepath(id("a"));
    path_removepath(id("b"));
}

// A dropped page comes as a path. Where the patcher was brought to another machine, it is found by
// its name.
TEST_F(PageLinks, FindDroppedPagesWhereverTheyLie) {
    write("away/my 100% page.html", "");
    const auto address = [&](const std::string& path) {
        return std::string(
            cweb_fileurl_removepath_insearchpath(nullptr, gensym(path.c_str()))->name);
    };
    const std::string there = address((folder / "away/my 100% page.html").string());
    EXPECT_EQ(there, "file://" + folder.string() + "/away/my%20100%25%20page.html");
    char name[PATH_NAME_SIZE];
    t_pathid place = 0;
    EXPECT_TRUE(find_page(nullptr, there.c_str(), name, &place) && place == id("away"));
    EXPECT_EQ(complete_fileurl(nullptr, there.c_str()), there);

    write("here/my 100% page.html", "");
    static t_pathid here = 0;
    here = id("here");
    const auto before =
        std::exchange(g_upcalls.event_locatefile_collectiveload, // where it was brought to
                      [](char* file, t_pathid* found, uint32_t*, const uint32_t*, short) {
                          snprintf(file, PATH_NAME_SIZE, "my 100%% page.html");
                          *found = here;
                          return 0L;
                      });
    const std::string copy = "file://" + folder.string() + "/here/my%20100%25%20page.html";
    EXPECT_EQ(complete_fileurl(nullptr, there.c_str()), copy);
    std::filesystem::remove(folder / "away/my 100% page.html");
    EXPECT_EQ(complete_fileurl(nullptr, there.c_str()), copy);
    g_upcalls.event_locatefile_collectiveload = before;
}

TEST_F(PageLinks, BecomeMessages) {
    object* const box = (object*)receiver_new("box");
    receiver* const listener = receiver_new("out");
    outlet* const out = outlet_new(box, nullptr);
    outlet_add(out, listener);
    const struct {
        const char* path;
        const char* heard;
    } cases[] = {
        {"hello/world/1", "hello world 1"},
        {"a%20b/c+d", "a b c d"},
        {"x\\/y", "x\\/y"},
        {"a//b", "a  b"},
        {"a/", "a"},
        {"//x", "/ x"},
        {"/x", "/x"},
        {"-3.5/-/7.", "-3.5 - 7"},
        {"1.2.3/1-2", "1.2.3 1-2"},
        {"010/0x10/1e3", "10 0x10 1e3"},
        {"0/9/90/:/9:", "0 9 90 : 9:"},
        {"", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        rudi_dozubmessage(out, "zubmessage", c.path);
        const std::string expected =
            std::string("out: zubmessage") + (*c.heard ? " " : "") + c.heard;
        EXPECT_EQ(heard(), expected);
    }
    std::string many;
    for (int i = 0; i < 32767; ++i)
        many += "1/";
    rudi_dozubmessage(out, "zubmessage", many.c_str());
    EXPECT_EQ(heard().size(), strlen("out: zubmessage") + 2 * 32767);
    rudi_dozubmessage(out, "zubmessage", (many + "1").c_str());
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(posted(), "message too long: 32768 atoms");
    object_free(listener);

    // The program gets the rest.
    void* const before = "zub"_sym->thing;
    receiver* const program = receiver_new("program");
    "zub"_sym->thing = program;
    rudi_dozubmessage(out, "zub", "preferences/2");
    EXPECT_EQ(heard(), "program: preferences 2");
    rudi_dozubmessage(out, "zub", "quit");
    EXPECT_EQ(heard(), "program: quit");
    rudi_dozubmessage(out, "zub", "");
    EXPECT_EQ(heard(), "");
    "zub"_sym->thing = before;
    object_free(program);
    object_free(box);
}

TEST_F(PageLinks, AskForSearchesInTheReference) {
    write("ref/my page.html", "");
    receiver* const box = receiver_new("box");
    const std::string page = "file://" + folder.string() + "/ref/my%20page.html";
    follow_page_link(box, nullptr, (page + "?search_results=old&query=x").c_str(), "zub",
                     "db.refwindowsearch/osc~ #1");
    const std::string read = heard();
    // The results lie in the folder for such files, named from the page.
    const std::string start = "box: read " + page + "?search_results=";
    ASSERT_EQ(read.find(start), 0u) << read;
    std::smatch results;
    const std::string rest = read.substr(start.size());
    ASSERT_TRUE(std::regex_match(rest, results,
                                 std::regex(R"(((?:\.\./)+.*?)[a-z]+\.json&query=osc~%20%231)")))
        << read;
    char temporary[PATH_NAME_SIZE];
    ASSERT_EQ(path_toabsolutesystempath(path_tempfolder(), "", temporary), 0);
    EXPECT_TRUE(std::filesystem::equivalent(folder / "ref" / results[1].str(), temporary)) << read;
    for (const char* const other : {"http://example.com/", "file:///none/such/page.html"})
        follow_page_link(box, nullptr, other, "zub", "db.refwindowsearch/osc");
    follow_page_link(box, nullptr, page.c_str(), "zub", "db.refwindowsearch");
    EXPECT_EQ(heard(), "");
    EXPECT_EQ(posted(), "could not rewrite URL for search");
    outlet* const out = outlet_new((object*)box, nullptr); // for messages of that name
    receiver* const listener = receiver_new("out");
    outlet_add(out, listener);
    follow_page_link(box, out, page.c_str(), "zubmessage", "db.refwindowsearch/osc");
    EXPECT_EQ(heard(), "out: zubmessage db.refwindowsearch osc");
    object_free(listener);
    object_free(box);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
