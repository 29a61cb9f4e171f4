// What the small functions answer that packages, projects and collectives share, whole.
#include "kernel/object/symbol_literal.h"
#include "packages/files.h"
#include "packages/pagefiles.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/atomarray.h"
#include "zub/fileformat.h"
#include "zub/fileusage.h"
#include "zub/object.h"
#include "zub/retiredimages.h"

#include <cstdlib>
#include <ctime>
#include <functional>
#include <set>
#include <tuple>

namespace fs = std::filesystem;

// Each test gathers lines in told and compares them once at its end with a stored text. Both the
// wording and the order of the lines count, so a change to either needs a new stored text.
class PackageAnswers : public FolderTest {
protected:
    void say(const std::string& line) { told += line + "\n"; }
    void say_yes(const char* question, bool yes, const std::string& of) {
        say("  " + std::string(question) + " " + of + ": " + (yes ? "yes" : "no"));
    }
    // Has to come last in a test, since lines said after it are compared with nothing.
    void compare(const char* name) const {
        expect_stored("tests/packages/answers/" + std::string(name) + ".txt", told);
    }

    std::string told;
};

TEST_F(PackageAnswers, AreAsStored) {
    say("names");
    // One less than the size leaves room for the closing null, so this is the longest name that
    // fits, and one more letter is too many.
    const std::string longest(FILE_NAME_SIZE - 1, 'n');
    // The two long names are written as "0 more than most" and "1 more than most", which keeps the
    // stored text independent of FILE_NAME_SIZE.
    for (const std::string& each :
         {std::string("a.txt"), std::string(), std::string("."), std::string(".."),
          std::string("..."), std::string(".a"), std::string("a/b"), std::string("a\\b"),
          std::string("a:b"), std::string("two words"), longest, longest + "n"})
        say_yes("plain", is_plainname(each.c_str()),
                each.size() > 99 ? std::to_string(each.size() - longest.size()) + " more than most"
                                 : "\"" + each + "\"");
    // Null is asked apart from the others, as no std::string can be made from it.
    say_yes("plain", is_plainname(nullptr), "nothing");
    for (const char* const each :
         {"a.txt", "a", "a.", ".txt", "0.5", "-12.25", "v1.2", "song.mp3", "model.3ds", "a.b/c",
          "a/b.txt", "a/.b", "take.2", "3.x", ""})
        say_yes("a file", names_file(each), "\"" + std::string(each) + "\"");
    // "a 2.wav" and "a 4.wav" are taken but "a 3.wav" is not, so the answer tells whether the
    // first gap is used or the number after the highest. The set compares letters exactly, so
    // "A.wav" isn't among the taken names.
    const std::set<std::string> taken{"a.wav",  "a 2.wav", "a 4.wav", "b",       "b 2",
                                      ".hidden", "c.d.e",   "",        "two.txt"};
    for (const char* const each : {"a.wav", "A.wav", "b", ".hidden", "c.d.e", "", "two.txt", "x"})
        say("  free for \"" + std::string(each) + "\": \"" +
            free_name(each, [&](const std::string& name) { return taken.contains(name); }) + "\"");
    // Only "verse.wav" exists, so the first name asked for is in use and the second is free.
    write("here/verse.wav", "");
    say("  free in a folder: " + free_filename(id("here"), "verse.wav") + ", " +
        free_filename(id("here"), "chorus.wav"));

    say("dates");
    // The value is copied, as setenv may overwrite what getenv pointed to. After that the pointer
    // only tells whether there was a value.
    const char* const before = getenv("TZ");
    const std::string zone = before ? before : "";
    // Five hours behind UTC without summer time, so the answers are the same on every machine and
    // in every season.
    setenv("TZ", "EST5", 1);
    tzset();
    constexpr uint64_t date = 3697995900;
    // Both functions get the same number, not one the result of the other, so each shift shows by
    // itself.
    for (const uint64_t each : {uint64_t(0), date})
        say("  " + std::to_string(each) + " is " + std::to_string(date_tolocal(each)) +
            " here, and back " + std::to_string(date_toutc(each)));
    // An unset TZ means the system's zone and an empty one UTC, so a variable that wasn't there is
    // removed rather than emptied. The tzset after it makes the C library take up the change.
    before ? setenv("TZ", zone.c_str(), 1) : unsetenv("TZ");
    tzset();

    say("folders");
    for (const char* const each : {"all/b/deep/x.txt", "all/b/y.txt", "all/a.txt", "all/c/z.txt",
                                   "all/plug.zbo/Contents/code", "all/d.txt", "far/w.txt"})
        write(each, "text");
    // The link leads to a folder beside "all", so the lines tell whether a walk goes through
    // links.
    fs::create_directory_symlink(folder / "far", folder / "all/link");
    // The callback answers with the third value at the item that bears the second as its name, and
    // with walk::on elsewhere. No item has an empty name, so the first walk is never stopped.
    for (const auto& [title, stopped, how] :
         {std::tuple("whole", "", walk::on), {"past b", "b", walk::past}, {"until c", "c", walk::end}}) {
        // Names are added in the order of the calls, so the stored text holds walk_folder to one
        // order. Items that don't lie directly in "all" are marked as inside.
        std::string items;
        const bool whole = walk_folder(id("all"), [&](const folderitem& item) {
            items += std::string(" ") + item.name + (item.inner ? "/" : "") +
                     (item.folder == id("all") ? "" : " (inside)");
            return std::string(stopped) == item.name ? how : walk::on;
        });
        say("  " + std::string(title) + ":" + items + (whole ? "" : ", ended"));
    }
    say_yes("walks", walk_folder(0, [](const folderitem&) { return walk::on; }), "no folder");
    compare("names");
}

TEST_F(PackageAnswers, TellWhatAPageShows) {
    for (const char* const each : {"a.html", "a.HTM", "a.htmlx", "html", "a.b.htm", "a.js", ""})
        say_yes("a page", is_webpage(each), "\"" + std::string(each) + "\"");
    // The page refers to files in double and single quotes, without quotes and in brackets, with a
    // query, with an escaped space, on another server, by an absolute name, above its own folder,
    // missing, without an extension, with a broken escape, and to itself.
    write("page/in/index.html",
          R"(<link href="look/style.css"><script src='run.js?v=2#x'></script>
             <img src=plain.png><img src="two%20words.png"><img src="two words.jpg"> (bare.gif)
             <a href="other.html">there</a><a href="http://far.away/x.png">far</a>
             <img src="/etc/hosts.txt"><img src="../above.png"><img src="..%2fabove.png">
             <img src="missing.png"><img src="noname"><img src="odd%zz.png"><img src="index.html">)");
    // Names in a style sheet count from its own folder: "../back.png" is in/back.png and
    // "inside.png" is in/look/inside.png. There is an in/inside.png too, which would turn up if
    // they were taken from the page's folder.
    write("page/in/look/style.css", "a{b:url(../back.png);c:url(inside.png)}");
    write("page/in/run.js", "load('data/words.txt')");
    write("page/in/other.html", "<img src='second.png'><a href='index.html'>");
    // The named picture exists, so it would be listed if plain text files were searched for names
    // as well.
    write("page/in/data/words.txt", "'unread.png'");
    // Each file holds its own name below "page", so a copy tells which file it was made from.
    for (const char* const each :
         {"in/plain.png", "in/two words.png", "in/two words.jpg", "in/bare.gif", "in/back.png",
          "in/look/inside.png", "in/second.png", "above.png", "in/unread.png", "in/noname",
          "in/odd%zz.png", "in/inside.png"})
        write(std::string("page/") + each, each);
    // What the callback hears is kept apart and added after the list, so that the two don't mix.
    std::string named;
    say("of the page");
    for (const std::string& each :
         files_ofpage((folder / "page/in/index.html").string(),
                      [&](const std::string& below) { named += "  " + below + "\n"; }))
        say("  " + each);
    told += "named there\n" + named;
    // This file stands at the destination before the page's files are brought, and has to keep its
    // contents.
    write("copy/in/plain.png", "mine");
    bring_pagefiles((folder / "page/in/index.html").string(),
                    (folder / "copy/in/new.html").string());
    say("brought along: " + listing("copy"));
    EXPECT_EQ(read("copy/in/plain.png"), "mine");
    EXPECT_EQ(read("copy/in/two words.png"), "in/two words.png");
    compare("pages");
}

TEST_F(PackageAnswers, ReportWhatObjectsUse) {
    fileformat_add(".txt"_sym, "TEXT"_sym, 0, ps_, "textfile"_sym);
    write("here/notes.txt", "la");
    const t_pathid here = id("here");
    // Makes this the default folder, so that the reports below with path 0 can find notes.txt by
    // its name alone.
    path_setdefault(here, 0);
    // Runs one report into a new binbuf, then says its atoms and, indented, what was posted
    // meanwhile. Reading posted() each time keeps the lines of one report out of the next.
    const auto reports = [&](const char* what, const std::function<void(binbuf*)>& report) {
        binbuf* const x = binbuf_new();
        report(x);
        // The number of the folder may differ between runs, so it is replaced by a word. The space
        // behind it keeps a longer number intact: with folder 1, "l1 " is replaced but "l12 " is
        // not.
        say(std::string(what) + ": " +
            replaced(describe(atoms_of(x)), "l" + std::to_string(here) + " ", "l(here) "));
        object_free(x);
        for (const std::string& line : lines_of(posted()))
            say("  " + line);
    };
    reports("a file", [=](binbuf* x) { fileusage_addfile(x, 5, "some/notes.txt", here); });
    reports("found by its name", [](binbuf* x) { fileusage_addfile(x, 0, "notes.txt", 0); });
    reports("not found", [](binbuf* x) { fileusage_addfile(x, 1, "lost/notes.txt", 0); });
    reports("of a type",
            [=](binbuf* x) { fileusage_addfiletype(x, 2, "notes.txt", here, 0x54455854); });
    reports("of no type", [](binbuf* x) { fileusage_addfiletype(x, 0, "notes.txt", 0, 0); });
    reports("a name", [](binbuf* x) { fileusage_addfilename(x, 3, "a/b.txt"); });
    reports("a path name", [](binbuf* x) { fileusage_addpathname(x, 4, "/a/b.txt"); });
    reports("a folder", [=](binbuf* x) { fileusage_addfolder(x, here, 6); });
    reports("a copied folder", [](binbuf* x) { fileusage_copyfolder(x, "samples", 7); });
    reports("a new folder", [](binbuf* x) { fileusage_makefolder(x, "recorded"); });
    path_restoredefault(path_getapppath());

    // The lambdas bring the calls to one type: a pointer is cast to long, and qti_extra_free is
    // given the answer 0.
    const std::pair<const char*, std::function<long()>> images[] = {
        {"qtimage_open", [] { return qtimage_open(); }},
        {"qtimage_getrect", [] { return qtimage_getrect(); }},
        {"qti_extra_new", [] { return (long)qti_extra_new(); }},
        {"qti_extra_free", [] { return qti_extra_free(), 0L; }},
        {"qti_extra_matrix_get", [] { return qti_extra_matrix_get(); }},
        {"qti_extra_matrix_set", [] { return qti_extra_matrix_set(); }},
        {"qti_extra_pixelformat_get", [] { return qti_extra_pixelformat_get(); }},
        {"qti_extra_pixelformat_set", [] { return qti_extra_pixelformat_set(); }},
        {"qti_extra_rect_get", [] { return qti_extra_rect_get(); }},
        {"qti_extra_rect_set", [] { return qti_extra_rect_set(); }},
        {"qti_extra_scalemode_get", [] { return qti_extra_scalemode_get(); }},
        {"qti_extra_scalemode_set", [] { return qti_extra_scalemode_set(); }},
        {"qti_extra_time_get", [] { return qti_extra_time_get(); }},
        {"qti_extra_time_set", [] { return qti_extra_time_set(); }},
        {"qti_extra_flags_get", [] { return qti_extra_flags_get(); }},
        {"qti_extra_flags_set", [] { return qti_extra_flags_set(); }},
        {"handle2tempfile", [] { return handle2tempfile(); }},
    };
    for (const auto& [name, call] : images) {
        // The call stands in a statement of its own because the operands of "+" may be evaluated
        // in any order, and posted() has to be read after it.
        const long answer = call();
        say(std::string(name) + " " + std::to_string(answer) + " " + posted());
    }
    compare("reports");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
