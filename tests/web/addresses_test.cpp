// Addresses of pages, as patchers hold them and as engines get them: addresses.txt. A patcher is
// open from the folder "song", with another one inside; "found" lies along the search path.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/view/support/view.h"
#include "web/addresses.h"
#include "web/schemes.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"

#include <string>

namespace {

class PageAddresses : public ViewTest, public TestFolder {};

// Tries each byte from 1 to 255 by itself and gathers those that escaping leaves alone; an escaped
// one must come back through cwebRemoveEscapeChars. Zero is left out, since a C string ends there.
std::string bytes_that_stay(bool isQuery) {
    std::string stay;
    for (int c = 1; c < 256; ++c) {
        const std::string one(1, (char)c), escaped = escape_for_url(one, isQuery);
        if (escaped == one)
            stay += one;
        else
            EXPECT_EQ(cwebRemoveEscapeChars(escaped.c_str()), one);
    }
    return stay;
}

} // namespace

// Gathers one long text, first of bytes, then of addresses by themselves, last of addresses seen
// from a box, and compares it at the end with the stored one, so a changed answer shows as a
// changed line.
TEST_F(PageAddresses, AreReadAndWrittenAsStored) {
    std::string all = "stay in paths\n  " + bytes_that_stay(false) + "\nstay in queries\n  " +
                      bytes_that_stay(true) + "\nwho wrote it, and who may lead there\n";
    // Many are near misses: localhost as the start or the end of a longer name, after a colon
    // where the port stands, or behind two "@"; 127 with too few parts or a letter among them.
    for (const char* const url : {"zub:",
                                  "zub:a",
                                  "Zub:a",
                                  "zubs:a",
                                  "zubmessage:",
                                  "file:",
                                  "file:/a",
                                  "files:a",
                                  "about:",
                                  "http:",
                                  "http://",
                                  "http:///a",
                                  "http://localhost",
                                  "https://localhost#a",
                                  "http://localhost.a/",
                                  "http://alocalhost/",
                                  "http://127.0.0.1#a",
                                  "http://127.1/",
                                  "http://127.0.0.x/",
                                  "http://128.0.0.1/",
                                  "http://127./",
                                  "http://[::1]",
                                  "http://[::1]?a",
                                  "http://[::1]a/",
                                  "http://[::2]/",
                                  "http://a@b@localhost:1/",
                                  "http://a@[::1]:80/",
                                  "http://a:localhost/",
                                  "https:localhost",
                                  "chromes://a",
                                  "resource:a",
                                  "webkit:a",
                                  "view-source:a",
                                  "devtools:a"}) {
        // A line gives the address, " link" and " here" where these hold, the number of its
        // author, and after "from" the numbers of those authors whose pages may lead there; with
        // none of them the line ends at "from".
        all += std::string("  ") + url + (is_page_link(url) ? " link" : "") +
               (is_local_address(url) ? " here" : "") + " by " +
               std::to_string((int)author_of(url)) + ", from";
        for (const Author page : {Author::web, Author::machine, Author::file})
            all += may_lead(page, url) ? " " + std::to_string((int)page) : "";
        all += "\n";
    }

    // The box stands in the inner patcher, which is stored within song.zubpat and so has no file
    // of its own.
    write("song/song.zubpat", R"({"patcher": {"fileversion": 1, "boxes": [
        {"box": {"zubclass": "newobj", "id": "inner", "text": "p inner", "patcher": {"boxes": [
            {"box": {"zubclass": "viewbox", "id": "page"}}]}}}]}})");
    // Empty files do, since only names and places matter. both.html lies beside the patcher and in
    // "found", onpath.html in "found" and in "away", which is not added to the search path; so the
    // results show which of two files a name leads to.
    for (const char* const name :
         {"song/page.html", "song/two words.html", "song/both.html", "found/both.html",
          "found/onpath.html", "away/onpath.html", "away/far 100%.html"})
        write(name, "");
    if (!path_getcache())
        path_buildcache();
    // Taken off again at the end, or later tests in this process would search a folder of this
    // one.
    path_addpath(id("found"), 1, 0);
    void* const song = fileload("song.zubpat", id("song"));
    ASSERT_NE(song, nullptr);
    void* const inner = jbox_get_object(jpatcher_getboxfromid(song, "inner"_sym));
    _jbox* const box = jpatcher_getboxfromid(inner, "page"_sym);
    ASSERT_NE(box, nullptr);
    all += "as the patcher holds it, and as the engine gets it\n";
    for (const char* const written : {"page.html",
                                      "two words.html",
                                      "both.html",
                                      "onpath.html",
                                      "none.html",
                                      "page.html#a",
                                      "FOLDER/song/page.html",
                                      "FOLDER/song/two words.html",
                                      "FOLDER/found/onpath.html",
                                      "FOLDER/away/far 100%.html",
                                      "FOLDER/none.html",
                                      "file://FOLDER/song/page.html?a=1#b",
                                      "file://FOLDER/song/two%20words.html#b",
                                      "file://FOLDER/song/both.html",
                                      "file://FOLDER/found/both.html",
                                      "file://FOLDER/away/onpath.html",
                                      "file://FOLDER/away/far%20100%25.html?a",
                                      "file://FOLDER/none.html",
                                      "file://page.html",
                                      "file://onpath.html?a=/b",
                                      "file://two%20words.html",
                                      "file://none.html",
                                      "file://",
                                      "http://localhost/page.html",
                                      "song:page.html",
                                      ""}) {
        const std::string url = replaced(written, "FOLDER", folder.string());
        // The engine's address is made from the held name, not from the written one, so the two
        // lines together show whether a shortened name still leads to its file.
        const symbol* const held = cweb_fileurl_removepath_insearchpath(box, gensym(url.c_str()));
        all += "  " + std::string(written) + "\n    " + held->name + "\n    " +
               complete_fileurl(box, held->name) + "\n";
    }
    EXPECT_EQ(cweb_fileurl_removepath_insearchpath(box, nullptr), nullptr);
    object_free(song);
    path_removepath(id("found"));
    // The path of the test folder is turned back into FOLDER, so the stored text holds wherever
    // that folder lies.
    expect_stored("tests/web/addresses.txt", replaced(all, folder.string(), "FOLDER"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
