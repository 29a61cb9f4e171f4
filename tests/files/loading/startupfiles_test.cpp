/*
 * Runs the loading of startup folders, the file cache, the table of object and help names, and the
 * conversion of dates, and compares the results with fixed texts and numbers. The file cases write
 * into the fixture's folder, call the loader and read back what happened(), heard() or posted()
 * recorded; reading happened() also empties it, so each check covers the steps since the last one.
 * Globals that belong to the whole process, such as entries of g_upcalls, a symbol's thing and the
 * TZ variable, are replaced for a while and put back before the case ends.
 */
#include "files/loading/startupfiles.h"
#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/zubcache.h"
#include "kernel/messaging/olderplugins.h"
#include "kernel/upcalls.h"
#include "platform/bundle.h"
#include "tests/files/support/patchers.h"
#include "tests/support/receiver.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systime.h"

#include <cstdlib>
#include <ctime>
#include <fstream>
#include <tuple>
#include <utility>

namespace fs = std::filesystem;

namespace {
using StartupFiles = PatcherFilesTest;
using NameTable = KernelTest;
using Dates = KernelTest;
} // namespace

TEST_F(StartupFiles, LeaveOutWhatIsDisabled) { // "init" would be the program's own
    for (const char* name : {"b.zubpat", "c/inner.zubpat", "disabled/x.zubpat", "d.zubpat"})
        write_patcher("atstart/" + std::string(name));
    // Holds nothing but comments, and the next file is no patcher. Neither may make the loader
    // complain, which the empty posted() at the end checks.
    write("atstart/lines.txt", "// hello there;\n// more;\n");
    write("atstart/a.wav", "RIFF");
    // Leads from c/up back to atstart, so a walk that follows links without remembering folders
    // would go round in circles.
    fs::create_directory_symlink(folder / "atstart", folder / "atstart/c/up");
    search("atstart");
    startup_load("atstart");
    std::string made;
    // The record is fetched once, before the loop, because reading it empties it. The loop then
    // notes the offset at which each file name first stands.
    for (const std::string& all = happened(); const char* name : {"b", "inner", "d", "x"})
        made +=
            std::string(name) + "@" + std::to_string(all.find(name + std::string(".zubpat"))) + " ";
    // Offset 1 means that b.zubpat is the first one loaded: offset 0 is the plus sign that opens a
    // record.
    EXPECT_EQ(made.find("b@1 inner@"), 0u) << made;
    // The number is npos where size_t has 64 bits, so x.zubpat from the folder "disabled" does not
    // occur in the record.
    EXPECT_NE(made.find("x@18446744073709551615"), std::string::npos) << made;
    EXPECT_EQ(posted(), "");
}

TEST_F(StartupFiles, LoadOnceWhatAPackageBrings) { // whose folders are in the search path as well
    write_patcher("extensions/once.zubpat");
    search("extensions");
    // Static, because the lambda below must turn into a plain function pointer and so cannot
    // capture a local variable.
    static t_pathid brought;
    brought = id("extensions");
    // Takes the place of the package list and names the same folder that the search path holds.
    // The entries are folder numbers widened to pointers, not objects, hence the data flag.
    const auto before = std::exchange(g_upcalls.packages_createsubpathlist, [](const char*, long) {
        _linklist* const folders = linklist_new();
        linklist_flags(folders, KFLAG_DATA);
        linklist_append(folders, (void*)(intptr_t)brought);
        return folders;
    });
    startup_load("extensions");
    EXPECT_NE(happened().find("loadbang once.zubpat"), std::string::npos);
    // The folder was read a moment ago by startup_load, so the package pass has to skip the file.
    // The record stays empty.
    startup_load_from_packages("extensions");
    EXPECT_EQ(happened(), "");
    // A startup_load for another name begins a new round and drops the memory of what was loaded.
    // The package pass after it therefore loads the same file again.
    startup_load("of that name there is none");
    startup_load_from_packages("extensions");
    EXPECT_NE(happened().find("loadbang once.zubpat"), std::string::npos);
    g_upcalls.packages_createsubpathlist = before;
}

TEST_F(StartupFiles, MayBeginWithComments) {
    // The messages go to the receiver bound to "zub". Comments stand before, between and after
    // them, one is bare and one goes on with a number, and none may be sent as a message to "//".
    write("init/lines.txt", "// zub says nothing;\n//;\n// 5 apples;\nzub counts;\n"
                            "// counts;\nzub counts;\n");
    // A file without a suffix is read as messages too. Its line comes last in the expected text,
    // after those of lines.txt.
    write("init/no suffix", "// zub says nothing;\nzub looks inside;\n");
    receiver* const zub = receiver_new("zub");
    // Binds the receiver to the symbol, so that messages to "zub" end up in heard(). The former
    // binding is kept for later.
    void* const before = std::exchange(gensym("zub")->thing, (void*)zub);
    // The answer is dropped, so that only what is sent from here on gets compared.
    heard();
    startup_doload(id("init"));
    // Done before the receiver is freed, as the symbol would otherwise point to a dead object.
    gensym("zub")->thing = before;
    EXPECT_EQ(gensym("//")->thing, nullptr);
    EXPECT_EQ(heard(), "zub: counts\nzub: counts\nzub: looks inside");
    EXPECT_EQ(posted(), "");
    object_free(zub);
}

TEST_F(StartupFiles, TellTheVersion) {
    const long before = zubversion();
    // A version is packed as major * 256 + minor * 16 + patch: "8.2.3" gives 2048 + 32 + 3 = 2083,
    // and "10.1.0" gives 2560 + 16 = 2576. An empty text falls back to 8.0.0, which is 2048.
    for (const auto& [text, number] :
         {std::pair("8.2.3", 8 * 256 + 2 * 16 + 3), {"10.1.0", 10 * 256 + 16}, {"", 8 * 256}}) {
        const std::string name = "version " + std::string(text);
        write(name + "/Contents/Info.json", "{\"CFBundleVersion\": \"" + std::string(text) + "\"}");
        // Must come before get_zubversion(), which reads the text from the main bundle and stores
        // the number that zubversion() then answers.
        g_mainbundle = bundle_get(folder / name);
        get_zubversion();
        EXPECT_EQ(zubversion(), number) << text;
    }
    g_mainbundle = nullptr;
    zubversion_set(before);
}

TEST_F(StartupFiles, LoadOnceHoweverFoldersAreLinked) {
    link_crosswise("init");
    write_patcher("init/c/x.zubpat");
    startup_doload(id("init"));
    // The whole record is compared, not just searched, so a second load by way of one of the links
    // would show as a further entry.
    EXPECT_EQ(happened(), "+x.zubpat(s#0 s#1 s#2 s#3 s#4 s#5 s#6 s#7 s#8 s#9) filename x.zubpat 0 "
                          "loadbang x.zubpat front");
}

TEST_F(StartupFiles, TheCacheForgetsFilesThatChanged) {
    write("x.txt", "1");
    symbol* key = gensym("thumbnail");
    t_pathid settings = 0, cache = 0; // somebody changed the index
    preferences_path(nullptr, 1, &settings);
    preferences_subpath("Cache", settings, 1, &cache);
    char index[PATH_NAME_SIZE];
    path_toabsolutesystempath(cache, "cacheinfo.json", index);
    // Arrays of the wrong content stand under both keys, and zubcache_usefile() has to get along
    // with that. The temporary stream closes at the end of the statement, so the index is on disk
    // before the cache is asked.
    std::ofstream(index) << R"({"thumbnail": [], "other": [1]})";
    zubcache_usefile(key, id(), "x.txt");
    EXPECT_EQ(zubcache_checkfile(key, id(), "x.txt"), 1);
    // The folder is part of the comparison: the same file name in another folder is no match.
    EXPECT_EQ(zubcache_checkfile(key, id("other"), "x.txt"), 0);
    // The new date is older than the one recorded. The entry must still lapse, so any difference
    // of dates counts, not just a later one.
    fs::last_write_time(folder / "x.txt", fs::file_time_type::clock::now() - std::chrono::hours(1));
    EXPECT_EQ(zubcache_checkfile(key, id(), "x.txt"), 0);
    // Without a file, the question is just whether the key has a usable entry. "thumbnail" got one
    // from zubcache_usefile(), while "other" still has the damaged one from the index.
    EXPECT_EQ(zubcache_checkfile(key, 0, nullptr), 1);
    EXPECT_EQ(zubcache_checkfile(gensym("other"), 0, nullptr), 0);
    EXPECT_EQ(path_exists(zubcache_getpath(), "cacheinfo.json"), 1);
    settle();
}

TEST_F(NameTable, KnowsWhichFileDefinesAnObject) {
    // An empty help name means that the name of the file serves as the help name, as the lookup of
    // "one~" shows below.
    nametab_add(gensym("one~"), gensym("several"), gensym(""), nullptr);
    nametab_add(gensym("two~"), gensym("several"), gensym("two-help"), gensym("tab"));
    char text[FILE_NAME_SIZE];
    EXPECT_EQ(nametab_filename(text, gensym("two~")), 1);
    EXPECT_STREQ(text, "several");
    // The answer 0 still fills the text, with the name that was asked for. nametab_helpname()
    // differs: for an unknown object it leaves an empty text.
    EXPECT_EQ(nametab_filename(text, gensym("unknown~")), 0);
    EXPECT_STREQ(text, "unknown~");
    EXPECT_EQ(nametab_helpname(text, gensym("one~")), 1);
    EXPECT_STREQ(text, "several");
    EXPECT_EQ(nametab_helpname(text, gensym("two~")), 1);
    EXPECT_STREQ(text, "two-help");
    EXPECT_EQ(nametab_helpname(text, gensym("unknown~")), 0);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(nametab_filename_for_helpname(gensym("two-help")), gensym("several"));
    // The way back from help to file knows only help names that were given outright. "several"
    // helps "one~" merely as a fallback, so it is not found.
    EXPECT_EQ(nametab_filename_for_helpname(gensym("several")), nullptr);
    // The suffix is cut off before the lookup. The count is one more than the number of objects
    // added: 3 for the two in "several", 1 for a file that is unknown.
    for (const char* const suffix : {".zbo", ".zbe", ".zbe64", ".txt", ".pat", ""})
        EXPECT_EQ(nametab_objectcount((std::string("several") + suffix).c_str()), 3) << suffix;
    EXPECT_EQ(nametab_objectcount("none"), 1);
    symbol* name;
    EXPECT_EQ(nametab_objectname("several.zbo", &name), 1);
    EXPECT_STREQ(name->name, "one~");
    // For an unknown file the name is the file's own without its suffix, and the answer 0 tells
    // the two cases apart.
    EXPECT_EQ(nametab_objectname("none.zbo", &name), 0);
    EXPECT_STREQ(name->name, "none");

    // A count of -1 shows whether the call wrote anything. A search for a single letter returns
    // without touching it.
    long count = -1;
    symbol** matches = nullptr;
    nametab_getmatches("o", &count, &matches, 0);
    EXPECT_EQ(count, -1);
    // With 1 as the last argument a name must begin with the text, with 0 the text may stand
    // anywhere in it. "wo~" begins no name but is found inside "two~".
    nametab_getmatches("wo~", &count, &matches, 1);
    EXPECT_EQ(count, 0);
    nametab_getmatches("wo~", &count, &matches, 0);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(matches[0]->name, "two~");
    // The array belongs to the caller, the symbols in it do not.
    sysmem_freeptr(matches);
    nametab_getmatches("o~", &count, &matches, 0);
    ASSERT_EQ(count, 1);
    sysmem_freeptr(matches);
    for (const char* const again : {"other~", "two~"}) // the newest file counts
        nametab_add(gensym(again), gensym("later"), gensym(""), nullptr);
    // The single letter leaves count and matches alone here too, so the result below comes from
    // "ot" by itself.
    nametab_getmatches("o", &count, &matches, 1);
    nametab_getmatches("ot", &count, &matches, 1);
    ASSERT_EQ(count, 1);
    EXPECT_STREQ(matches[0]->name, "other~");
    sysmem_freeptr(matches);
    EXPECT_EQ(nametab_filename(text, gensym("two~")), 1);
    EXPECT_STREQ(text, "later");
}

TEST_F(Dates, FollowTheLocalZone) {
    // Copied at once into a string, as setenv() may invalidate the pointer from getenv(). Later
    // the pointer is used only to tell whether the variable was set.
    const char* before = getenv("TZ");
    const std::string kept = before ? before : "";
    const struct {
        const char* zone;
        // Seconds to add to standard time to reach UTC, so west is positive: five hours are 18000.
        // Two of the zones have summer time, yet the expected numbers hold all year, so the
        // function must leave it out.
        int32_t behind;
    } cases[] = {{"UTC0", 0}, {"EST5EDT", 18000}, {"CET-1CEST", -3600}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.zone);
        setenv("TZ", c.zone, 1);
        // The C library goes on using the former zone until it is told to read TZ again.
        tzset();
        EXPECT_EQ(systime_seconds_behind_utc(), c.behind);
        datetime now, back;
        systime_datetime(&now);
        systime_secondstodate(systime_datetoseconds(&now), &back);
        // Whole seconds cannot carry milliseconds, so they are cleared before the two dates are
        // compared byte by byte.
        now.millisecond = 0;
        EXPECT_EQ(memcmp(&now, &back, sizeof now), 0);
        // This morning is today, wherever that is; a day before it is yesterday.
        datetime morning = now;
        morning.hour = 0;
        morning.minute = 5;
        char text[64];
        sysdateformat_formatdatetime(&morning, SYSDATEFORMAT_RELATIVE, 0, text, sizeof text);
        EXPECT_STREQ(text, "Today 12:05 AM");
        // Four hours before 00:05 is 20:05 on the day before. Days are thus told apart by the
        // calendar, not by whether 24 hours have passed.
        systime_secondstodate(systime_datetoseconds(&morning) - 4 * 3600, &morning);
        sysdateformat_formatdatetime(&morning, SYSDATEFORMAT_RELATIVE, 0, text, sizeof text);
        EXPECT_EQ(std::string(text).find("Yesterday "), 0u) << text;
    }
    datetime date;
    sysdateformat_strftimetodatetime("2021-03-07 21:05:00", &date);
    char text[64];
    sysdateformat_formatdatetime(&date, 0, 0, text, sizeof text);
    EXPECT_STREQ(text, "Mar 7, 2021, 9:05 PM");
    // Room for four bytes holds three letters and the closing zero, so the text is cut and still
    // ends properly.
    sysdateformat_formatdatetime(&date, 0, 0, text, 4);
    EXPECT_STREQ(text, "Mar");
    // Month and PM are translated as separate words, and the rest of the pattern stays. Words that
    // are not known here come back unchanged.
    const auto english = std::exchange(g_upcalls.str_tr, [](const char* word) {
        return !strcmp(word, "Mar") ? "Mrz" : !strcmp(word, "PM") ? "nachmittags" : word;
    });
    sysdateformat_formatdatetime(&date, 0, 0, text, sizeof text);
    EXPECT_STREQ(text, "Mrz 7, 2021, 9:05 nachmittags");
    g_upcalls.str_tr = english;
    // An empty TZ is not the same as none at all, so a variable that was not set before is removed
    // again.
    if (before)
        setenv("TZ", kept.c_str(), 1);
    else
        unsetenv("TZ");
    tzset();
}

TEST_F(NameTable, HelpsByCategory) {
    // Each entry joins a category to a help file and an item in it. The last has an empty item,
    // which still counts as an entry.
    for (const auto& [category, file, item] : {std::tuple("lists", "listhelp", "join"),
                                               {"lists", "listhelp", "slice"},
                                               {"time", "timehelp", "delay"},
                                               {"zubs", "zubhelp", ""}})
        nametab_definehelpnameforcategory(nullptr, gensym(category), gensym(file), gensym(item));
    static zubclass* const c = class_new("helped", nullptr, nullptr, sizeof(object), nullptr, 0);
    void* const box = object_alloc(c);
    // Gives the count and then the pairs of file and item. Both arrays run in parallel and are
    // freed by the caller.
    const auto help = [box] {
        long count = 0;
        symbol **files = nullptr, **items = nullptr;
        nametab_generalhelpforbox(box, &count, &files, &items);
        std::string text = std::to_string(count);
        for (long i = 0; i < count; ++i)
            text += std::string(" ") + files[i]->name + "/" + items[i]->name;
        sysmem_freeptr(files);
        sysmem_freeptr(items);
        return text;
    };
    EXPECT_EQ(help(), "0");
    nametab_defineclassnamehelpcategory(nullptr, gensym("helped"), gensym("time"));
    nametab_defineclassnamehelpcategory(nullptr, gensym("helped"), gensym("lists"));
    nametab_defineclassnamehelpcategory(nullptr, gensym("others"), gensym("zubs"));
    // Categories come in the order in which they were given to the class, and entries in the order
    // of their definition. What was said about "others" has no effect on this class.
    EXPECT_EQ(help(), "3 timehelp/delay listhelp/join listhelp/slice");
    // By what the object in the box says of itself, by the text of an object box, and by the words
    // that a patcher carries.
    struct field {
        // Must stay first, since a pointer to the struct is passed wherever an object is expected.
        object ob;
        void* textfield;
        symbol* tags;
    };
    static void* s_inside;
    // Makes an object that can play each part below: its text is "join\t3 4", of which only the
    // word before the tab counts, and it names "joining" as its general help.
    const auto make = [](const char* name) {
        zubclass* const made = class_new(name, nullptr, nullptr, sizeof(field), nullptr, 0);
        class_addattr(made, attr_offset_new("textfield", gensym("object"), 0, nullptr, nullptr,
                                            offsetof(field, textfield)));
        class_addattr(made, attr_offset_new("tags", gensym("symbol"), 0, nullptr, nullptr,
                                            offsetof(field, tags)));
        class_addmethod(
            made, (method) + [](void*) { return "join\t3 4"; }, "getptr", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*, symbol** given) { *given = gensym("joining"); },
            "generalhelpname", ATYPE_CANT, 0);
        auto* const x = (field*)object_alloc(made);
        x->tags = gensym("");
        return x;
    };
    nametab_definegeneralhelpcategory(nullptr, gensym("joining"), gensym("time"));
    nametab_definetexthelpcategory(nullptr, gensym("join"), gensym("lists"));
    nametab_definetaghelpcategory(nullptr, gensym("tagged"), gensym("zubs"));
    // An empty word must not lead to a category. If it did, the patcher with empty tags would
    // answer listhelp as well.
    nametab_definetaghelpcategory(nullptr, gensym(""), gensym("lists"));
    const auto inside = std::exchange(g_upcalls.jbox_get_object, [](void*) { return s_inside; });
    const auto ask = [&](void* box, void* object) {
        s_inside = object;
        long count = 0;
        symbol** found = nullptr;
        // The items are not wanted here, and a null pointer in their place is allowed.
        nametab_generalhelpforbox(box, &count, &found, nullptr);
        std::string text = std::to_string(count);
        for (long i = 0; i < count; ++i)
            text += std::string(" ") + found[i]->name;
        sysmem_freeptr(found);
        return text;
    };
    field *const newobj = make("newobj"), *const plain = make("plain"),
                 *const patcher = make("jpatcher");
    EXPECT_EQ(ask(plain, plain), "0"); // an object that is its own box has its class alone
    EXPECT_EQ(ask(plain, nullptr), "0");
    EXPECT_EQ(ask(newobj, newobj), "0"); // without a text
    newobj->textfield = plain;
    // timehelp comes from "joining", which the inner object names. The two listhelp come from
    // "join" in the text of the box, one for each item of that category.
    EXPECT_EQ(ask(newobj, plain), "3 timehelp listhelp listhelp");
    EXPECT_EQ(ask(plain, patcher), "1 timehelp");
    patcher->tags = gensym("tagged");
    EXPECT_EQ(ask(plain, patcher), "2 timehelp zubhelp");
    g_upcalls.jbox_get_object = inside;
    // The text is only borrowed from plain, which the loop frees by itself.
    newobj->textfield = nullptr;
    for (field* const each : {newobj, plain, patcher})
        object_free(each);
    _linklist *const files = linklist_new(), *const items = linklist_new();
    // The lists will hold symbols, which are shared and must not be freed along with them.
    for (_linklist* each : {files, items})
        linklist_flags(each, KFLAG_DATA);
    nametab_entriesforcategory(gensym("lists"), files, items);
    // An unknown category adds nothing, so both lists keep the two entries of the call before.
    nametab_entriesforcategory(gensym("no such"), files, items);
    ASSERT_EQ(linklist_getsize(files), 2);
    ASSERT_EQ(linklist_getsize(items), 2);
    EXPECT_EQ(linklist_getindex(files, 1), gensym("listhelp"));
    EXPECT_EQ(linklist_getindex(items, 1), gensym("slice"));
    object_free(files);
    object_free(items);
    object_free(box);
}

// Dates in words, numbers and seconds, at any time of the day and the year.
TEST_F(Dates, AreWrittenAndReadBack) {
    // Chosen for the edges: midnight and noon, both written as 12, a leap day, the last second of
    // a year, and a year before 1970.
    const struct {
        const char *text, *written;
    } cases[] = {
        {"2021-03-07 21:05:00", "Mar 7, 2021, 9:05 PM"},
        {"1999-12-31 23:59:59", "Dec 31, 1999, 11:59 PM"},
        {"2000-01-01 00:00:01", "Jan 1, 2000, 12:00 AM"},
        {"2024-02-29 12:00:00", "Feb 29, 2024, 12:00 PM"},
        {"2024-07-15 11:30:09", "Jul 15, 2024, 11:30 AM"},
        {"1950-11-05 01:02:03", "Nov 5, 1950, 1:02 AM"},
    };
    for (const auto& c : cases) {
        datetime date, back;
        sysdateformat_strftimetodatetime(c.text, &date);
        systime_secondstodate(systime_datetoseconds(&date), &back);
        char numbers[64], text[64];
        snprintf(numbers, sizeof numbers, "%04d-%02d-%02d %02d:%02d:%02d", back.year, back.month,
                 back.day, back.hour, back.minute, back.second);
        EXPECT_STREQ(numbers, c.text);
        for (const long flags : {0l, (long)SYSDATEFORMAT_RELATIVE}) { // none is of these days
            sysdateformat_formatdatetime(&back, flags, 0, text, sizeof text);
            EXPECT_STREQ(text, c.written);
        }
    }
    // Read before time(), so the clock can only have moved on by then. This allows a bound on both
    // sides.
    const uint64_t seconds = systime_seconds();
    const int64_t milliseconds = systime_datetime_milliseconds();
    const time_t now = time(nullptr);
    EXPECT_LE((int64_t)now - milliseconds / 1000, 5);
    EXPECT_LE(milliseconds / 1000, (int64_t)now);
    datetime today;
    systime_secondstodate(seconds, &today);
    // The unsigned difference is read as signed, so a result that comes out smaller is negative
    // and passes. Only one that is too large fails.
    EXPECT_LE((int64_t)(systime_datetoseconds(&today) - seconds), 0);
    // Sixty ticks a second make 0.06 per millisecond, so 1000 ms are 60 ticks. The ticks are read
    // between two readings of the milliseconds, and the 1 allows for rounding.
    const uint32_t start = systime_ms(), ticks = systime_ticks();
    EXPECT_GE(ticks, (uint32_t)(start * 0.06));
    EXPECT_LE(ticks, (uint32_t)(systime_ms() * 0.06) + 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
