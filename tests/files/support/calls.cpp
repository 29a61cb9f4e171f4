/*
 * Gives told stories their verbs and their means of seeing what happened, so that calls on files
 * can be checked as lines of text. SetUp fills story with functions: begin empties the folder and
 * the search path, the verbs act, and told and state report. Given turns words into arguments for
 * a call, and some kinds then tell what the call left in them. Paths are masked in the reports, so
 * the text doesn't depend on where the folder lies.
 */
#include "tests/files/support/calls.h"

#include "files/paths/diskname.h"
#include "files/paths/folderplace.h"
#include "files/paths/writingthread.h"
#include "files/searchpath/searchpath.h"
#include "files/watching/foldernotice.h"
#include "platform/bundle.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/object.h"
#include "zub/textpreferences.h"

#include <gtest/gtest-spi.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <ctime>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

static std::string s_log;

void CallStories::log(const std::string& line) {
    s_log += line + "\n";
}

void CallStories::SetUp() {
    PatcherFilesTest::SetUp();
    types = -1;
    // The child process of tell then starts the program anew and runs this SetUp itself, instead
    // of being forked from one that may have other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    story.preparing = {"write", "folder", "link", "erase", "date", "rename", "bytes", "mode"};
    story.verbs["write"] = [this](const ToldStory::Words& w) { write(w[0], w[1]); };
    story.verbs["bytes"] = [this](const ToldStory::Words& w) { // NAME HEXADECIMAL
        std::string text;
        for (size_t i = 0; i + 1 < w[1].size(); i += 2)
            text += (char)std::stoi(w[1].substr(i, 2), nullptr, 16);
        write(w[0], text);
    };
    story.verbs["folder"] = [this](const ToldStory::Words& w) {
        fs::create_directories(folder / w[0]);
    };
    story.verbs["link"] = [this](const ToldStory::Words& w) {
        fs::create_symlink(w[1], folder / w[0]);
    };
    story.verbs["erase"] = [this](const ToldStory::Words& w) {
        // The id is remembered while the folder still exists, so later words can go on naming it.
        folder_of(w[0]);
        fs::remove_all(folder / w[0]);
    };
    story.verbs["date"] = [this](const ToldStory::Words& w) { // years after 2000
        // The 10957 days lead from 1970 to 2000, and leap days after that aren't counted. With 0
        // the date is the first of January 2000, which files shows as 1999.9 after its division by
        // 365.2425.
        const std::chrono::sys_seconds then(std::chrono::days(10957 + 365 * std::stoi(w[1])));
        fs::last_write_time(folder / w[0], fs::file_time_type::clock::from_sys(then));
    };
    story.verbs["search"] = [this](const ToldStory::Words& w) { search(w[0]); };
    story.verbs["mode"] = [this](const ToldStory::Words& w) { // NAME OCTAL
        fs::permissions(folder / w[0], (fs::perms)std::stoi(w[1], nullptr, 8));
    };
    story.verbs["rename"] = [this](const ToldStory::Words& w) {
        fs::rename(folder / w[0], folder / w[1]);
    };
    story.verbs["hear"] = [this](const ToldStory::Words&) {
        wait_for_notices();
        settle();
    };
    story.begin = [this] {
        while (s_pathlist_search)
            path_removefromlist(&s_pathlist_search, s_pathlist_search->root);
        for (const auto& each : fs::directory_iterator(folder))
            fs::remove_all(each);
        path_restoredefault(id("default"));
        wait_for_notices(); // which opens a file once
        const fs::directory_iterator open("/proc/self/fd");
        // Both this count and the one in state include the descriptor of their own iterator, so it
        // cancels out in the difference.
        opened = std::distance(fs::begin(open), fs::end(open));
    };
    story.files = [this] { return files(); };
    story.state = [this] {
        writing_finish(); // what is saved without waiting for the disk
        ToldStory::State all = files();
        for (const pathlink* each = s_pathlist_search; each; each = each->next)
            all["searched"] += named(each->id) + (each->subfolders ? "/.. " : " ");
        all["default"] = named(path_getdefault());
        const fs::directory_iterator open("/proc/self/fd");
        all["open files"] = std::to_string(std::distance(fs::begin(open), fs::end(open)) - opened);
        t_pathid place = 0;
        if (!settings.empty() && !preferences_path(nullptr, 0, &place))
            for (const std::string& each : settings)
                all["settings " + each] = in_line(read(
                    fs::path(disk_join(place_lastpath(path_indexlookup(place)->ref.folder), each))
                        .lexically_relative(folder)));
        return all;
    };
    story.told = [this] {
        std::string all = masked(std::exchange(s_log, {}));
        if (const std::string made = happened(); !made.empty())
            all += made + "\n";
        const std::string lines = posted();
        return lines.empty() ? all : all + "posted " + masked(lines);
    };
}

// The story runs in a child process, of which only the exit status counts here: 0 if nothing was
// collected, 1 otherwise. Failures are intercepted on all threads, and _exit leaves without
// running exit handlers or static destructors.
void CallStories::tell(const std::string& file) {
    const auto told = [&] {
        testing::TestPartResultArray failures; // which nobody would see otherwise
        {
            const testing::ScopedFakeTestPartResultReporter collect(
                testing::ScopedFakeTestPartResultReporter::INTERCEPT_ALL_THREADS, &failures);
            story.tell(file);
        }
        for (int i = 0; i < failures.size(); ++i)
            fprintf(stderr, "%s\n", failures.GetTestPartResult(i).message());
        _exit(failures.size() != 0);
    };
    EXPECT_EXIT(told(), testing::ExitedWithCode(0), "");
}

ToldStory::State CallStories::files() const {
    ToldStory::State all;
    for (const auto& each : fs::recursive_directory_iterator(folder)) {
        const std::string name = "file " + each.path().lexically_relative(folder).string();
        const fs::perms mode = each.symlink_status().permissions();
        // Links are sorted out first, because is_directory follows them and would call a link to a
        // folder a folder.
        if (each.is_symlink()) {
            all[name] = "leads to " + masked(fs::read_symlink(each.path()));
        } else if (each.is_directory()) {
            all[name] =
                (mode & fs::perms::sticky_bit) == fs::perms::none ? "folder" : "sticky folder";
        } else {
            const std::string text = read_file(each.path());
            all[name] = text.size() > 100 ? std::to_string(text.size()) + " bytes"
                                          : "\"" + in_line(text) + "\"";
            uint64_t seconds = (uint64_t)fs::file_time_type::clock::to_sys(each.last_write_time())
                                   .time_since_epoch()
                                   .count() /
                               1000000000;
            // dated expects its number on a scale 2082844800 ahead of Unix time, hence the
            // addition. Six characters keep the year and one decimal place.
            if (dated(seconds + 2082844800) != "now")
                all[name] +=
                    " of " + std::to_string(seconds / 86400 / 365.2425 + 1970).substr(0, 6);
        }
    }
    return all;
}

std::string CallStories::masked(std::string text) const {
    // The folder goes first, since it may lie under HOME and would no longer match once its
    // beginning was replaced. HOME has to be set, as a string can't be made from null.
    for (const auto& [from, to] : {std::pair<std::string, std::string>{folder.string(), "~"},
                                   {getenv("HOME"), "HOME"},
                                   {fs::current_path(), "PROGRAM"}})
        text = replaced(text, from, to);
    std::string own = disk_lastname(bundle_folder(bundle_main())); // folders are named after it
    for (const char* const place : {"/.config/Velloc/", "/Documents/"})
        if (const size_t at = text.find(place + own); at != text.npos)
            text.replace(at + strlen(place), own.size(), "PROGRAM");
    // The first slash is left out: for /tmp/x this looks for tmp:x and tmp\x.
    for (const char separator : {':', '\\'}) { // of other forms
        std::string from = folder.string().substr(1);
        std::replace(from.begin(), from.end(), '/', separator);
        text = replaced(text, from, "~");
    }
    return text;
}

std::string CallStories::in_line(const std::string& text) const {
    // A zero byte marks the text as binary, and then bytes from 80 hexadecimal up are written as
    // codes too. Otherwise they stay, which keeps UTF-8 readable, while a tab becomes a code in
    // either case.
    const bool binary = text.find('\0') != text.npos;
    std::string all;
    for (const char c : masked(text)) {
        char code[8];
        snprintf(code, sizeof code, "<%02x>", (uint8_t)c);
        all += c == '\n' ? " | " : (binary || c >= 0) && c < ' ' ? code : std::string(1, c);
    }
    return all;
}

std::string CallStories::named(t_pathid id) const {
    pathobject record;
    // Ids from 0 up are shown as numbers, and only negative ones are looked up as folders.
    if (id >= 0)
        return std::to_string(id);
    const std::string path = pathobject_frompath(&record, id) ? "" : pathobject_diskpath(&record);
    return path.empty() ? "gone" : masked(path);
}

// A word such as #-3 is the id itself. Any other is looked up on disk, and when that gives 0, the
// id last found for the word is used, or 0 if there never was one.
t_pathid CallStories::folder_of(const std::string& word) {
    if (word.starts_with("#"))
        return (t_pathid)std::stoi(word.substr(1));
    const t_pathid id = pathid_fromdiskpath(word == "." ? folder : folder / word);
    return id ? folders[word] = id : folders[word];
}

void CallStories::wait_for_notices() {
    std::atomic<bool> heard = false;
    int code = 0;
    foldernotice* const last = foldernotice_start(
        beside.folder, "", [](void* flag) { *(std::atomic<bool>*)flag = true; }, &heard, &code);
    ASSERT_NE(last, nullptr) << code;
    // Writing goes on until a notice comes, for 10000 rounds of at least a millisecond, so it
    // gives up after ten seconds or more.
    for (int i = 0; !heard; ++i) {
        ASSERT_LT(i, 10000) << "no notice came";
        beside.write("last", "");
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    foldernotice_stop(last);
}

// Takes the highest byte first: 0x54455854 becomes 'TEXT'. A byte that can't be printed becomes a
// question mark, and 0 has no quotes.
std::string CallStories::typed(uint32_t type) {
    std::string text = "'";
    for (int i = 24; i >= 0; i -= 8)
        text += isprint(type >> i & 255) ? std::string(1, (char)(type >> i & 255)) : "?";
    return type ? text + "'" : "0";
}

// Times less than a day from the present, on either side, all read "now", so a story can expect
// the same text on each run.
std::string CallStories::dated(uint64_t number) {
    const int64_t ago = (int64_t)time(nullptr) + 2082844800 - (int64_t)number;
    return ago > -86400 && ago < 86400 ? "now" : std::to_string(number);
}

std::string CallStories::take_text() {
    std::string text = take();
    // Going on behind the inserted folder keeps a ~ in its own path from being expanded again,
    // without end.
    for (size_t at = 0; (at = text.find('~', at)) != text.npos; at += folder.string().size())
        text.replace(at, 1, folder);
    return text;
}

void CallStories::Given<sysfile**>::tell(CallStories& c) {
    if (!file)
        return;
    // Reads the whole file, then writes over its beginning, and reports just what succeeded, which
    // shows what the open file allows. An empty file reports no read.
    uint64_t length = 0, count = 3;
    sysfile_geteof(file, &length);
    std::string bytes(length, 0);
    uint64_t wanted = length;
    if (length && !sysfile_read(file, &wanted, bytes.data()))
        c.story.say("reads \"" + bytes + "\"");
    sysfile_setpos(file, SYSFILE_FROMSTART, 0);
    if (!sysfile_write(file, &count, "new"))
        c.story.say("writes");
    sysfile_close(file);
}

CallStories::Given<sysmem_handle>::Given(CallStories& c) {
    const std::string word = c.take();
    text = sysmem_newhandle((long)word.size());
    memcpy(*text, word.data(), word.size());
}

static pathlink** list_named(const std::string& word) {
    return word == "startup" ? &s_pathlist_startup
           : word == "help"  ? &s_pathlist_help
                             : &s_pathlist_search;
}

CallStories::Given<pathlink*>::Given(CallStories& c) : list(*list_named(c.take())) {
}

// Passes the address of the global list and not its present head, so a call can replace the head.
CallStories::Given<pathlink**>::Given(CallStories& c) : list(list_named(c.take())) {
}

CallStories::Given<_atomarray*>::Given(CallStories& c) : list(atomarray_new(0, nullptr)) {
    std::string word = c.take_text();
    // For a,b this adds two symbols, and a comma at the end adds nothing. Raising npos by 1 would
    // make it 0 and erase nothing, so the loop would never end.
    for (size_t at; !word.empty(); word.erase(0, at == word.npos ? at : at + 1)) {
        atom each;
        atom_setsym(&each, gensym(word.substr(0, at = word.find(',')).c_str()));
        atomarray_appendatom(list, &each);
    }
}

void CallStories::Given<_atomarray*>::tell(CallStories&) {
    object_free(list);
}

void CallStories::Given<fileref*>::tell(CallStories& c) {
    char name[FILE_NAME_SIZE] = "";
    // The questions go to a copy, so ref stays as the call left it.
    fileref copy = ref;
    if (copy.ref.folder && !fileref_getname(&copy, name))
        c.story.say("item \"" + c.masked(name) + "\" in " + c.named(fileref_getparentpath(&copy)) +
                    ", type " + typed(copy.type) + ", flags " + std::to_string(copy.flags) +
                    ", package " + std::to_string(copy.package));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
