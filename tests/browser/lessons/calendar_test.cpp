/*
 * Drives the calendar of lessons from its JSON file in the preferences folder up to the window
 * that shows it. Most tests share one fixture, which clears the stored files and reopens the
 * single global calendar, so that a restart shows what really went through the file. Events go in
 * by calendar_addevent or as hand-written JSON, and come out by day, by age, by search or as saved
 * text. The later tests work the month grid, the list and the panel around them with simulated
 * clicks, and put small model objects in place of the calendar to record what the boxes ask and
 * tell. Those records are file-wide variables, because the handlers are plain functions that can't
 * capture anything.
 */
#include "browser/lessons/calendar.h"
#include "browser/lessons/calendarevents.h"
#include "browser/windows/calendar/CalendarStreamComponent.h"
#include "browser/windows/calendar/calendargrid.h"
#include "browser/windows/calendar/calendarwindow.h"
#include "browser/windows/saveastemplate/saveastemplatewindow.h"
#include "files/paths/writingthread.h"
#include "files/userfolders/preferencefolder.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/defaults/templates.h"
#include "patcher/dragging/jdrag.h"
#include "patcher/functions.h"
#include "patcher/startupclasses.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/fixedday.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jcolor.h"
#include "zub/jpatcher.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/popupmenu.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <sys/wait.h>
#include <tuple>
#include <unistd.h>

namespace {

namespace fs = std::filesystem;

// Works on the real settings folder that preferences_path names, not on the test folder, which
// holds only the lesson files. Hence everything beginning with "zubcalendar" is removed there both
// before and after each test.
class Calendar : public ViewTest, public TestFolder {
protected:
    // The folder must be known before clean() can run, and clean() must run before restart(), or
    // the new calendar would start with the events of an earlier test. recent_init() is needed
    // too: until it has run, added events are ignored, as NotesNothingYet shows.
    void SetUp() override {
        ViewTest::SetUp();
        recent_init();
        calendar_init();
        t_pathid folder = 0;
        ASSERT_EQ(preferences_path(nullptr, 1, &folder), 0);
        char path[PATH_NAME_SIZE];
        ASSERT_EQ(path_toabsolutesystempath(folder, "", path), 0);
        settings = path;
        clean();
        restart();
    }
    void TearDown() override {
        // The files go first, so that the calendar left open for the next test has been started
        // without them.
        clean();
        restart();
        ViewTest::TearDown();
    }

    void clean() const {
        // The prefix also catches the copies of unreadable files. It takes remove_all, because one
        // test puts a folder with content where the JSON file belongs.
        for (const auto& each : fs::directory_iterator(settings))
            if (each.path().filename().string().starts_with("zubcalendar"))
                fs::remove_all(each.path());
    }
    // Frees the open calendar first, since calendar_open() keeps one that is already there. What a
    // test sees afterwards has therefore been read back from the file.
    static void restart() {
        if (calendar* const x = calendar_get())
            object_free(x);
        calendar_open();
        ASSERT_NE(calendar_get(), nullptr);
    }
    void restart_with(const std::string& json) const {
        // The stream is a temporary that ends with this statement, so the text is written out and
        // the file closed before the calendar reads it.
        std::ofstream(settings / "zubcalendar.json") << json;
        restart();
    }
    // Gives the whole file as text. A file that isn't there gives an empty string as well, so
    // tests that care about its absence ask fs::exists.
    std::string saved(const char* name = "zubcalendar.json") const {
        std::stringstream text;
        text << std::ifstream(settings / name).rdbuf();
        return text.str();
    }

    // Creates the file if need be, because events whose file can't be found are not shown. Events
    // and JSON entries both take their path from here, which makes them agree on the same file.
    std::string pathname(const char* name) const { // of a file that is there
        if (!fs::exists(folder / name))
            write(name, "{}");
        char path[PATH_NAME_SIZE] = "";
        path_topathname(id(), name, path);
        return path;
    }
    // The type is "lesson" for every event added this way, and the file name doubles as the
    // event's name. Two calls for one file can thus differ only in their kind.
    void add(const char* file, const char* kind = "lesson") const {
        calendar_addevent(pathname(file).c_str(), file, "lesson"_sym, gensym(kind));
    }

    // Steps back in units of 86'400 seconds, so the result keeps the present time of day.
    static datetime daysago(int days) {
        datetime date;
        systime_secondstodate(systime_seconds() - (uint64_t)days * 86'400, &date);
        return date;
    }
    // Joins name and kind of today's events in the order the calendar gives them, so one
    // comparison covers their number, their order and their kinds.
    static std::string today() {
        std::string names;
        for (const auto& each : calendar_getday(daysago(0)))
            names += each->name + ":" + each->kind->name + " ";
        return names;
    }
    // The patcher of the open calendar.
    static void* panel() {
        // Recognises the panel by the calendargrid box in it and gives null if no patcher has one.
        // With several, the last one visited would win, so tests keep one panel open at a time.
        void* found = nullptr;
        jpatcher_each([&](_jpatcher* each) {
            for (_jbox* box = jpatcher_get_firstobject(each); box; box = jbox_get_nextobject(box))
                if (object_classname(box) == "calendargrid"_sym)
                    found = each;
        });
        return found;
    }

    // An entry of the file, for the day's list.
    std::string entry(const char* file, const char* kind, int64_t time) const {
        // Gives a bare object without brackets: callers put it in an array or directly behind the
        // date, and the calendar takes both. The time is written as a string of digits. A time of
        // 0 counts as none, and the event is then placed at 12 o'clock.
        return R"({"timestring": ")" + std::to_string(time) + R"(", "pathname": ")" +
               pathname(file) + R"(", "name": ")" + file + R"(", "kind": ")" + kind +
               R"(", "type": "lesson"})";
    }

    // Set in SetUp() before anything else uses it; clean(), saved() and restart_with() all build
    // their paths on it.
    fs::path settings;
};

TEST_F(Calendar, KnowsYesterdayWhenThatWasShort) {
    if (!runs_on_fixedday())
        return;
    // Noon in Greenwich is half past midnight here, and summer began yesterday.
    setenv("TZ", "WIN12:30SUM11:30,13/2,200/2", 1);
    // Makes the C library take up the new TZ value.
    tzset();
    long count = 0;
    datetime* dates = nullptr;
    calendar_rangetodatetimes("yesterday"_sym, &count, &dates);
    ASSERT_EQ(count, 1);
    EXPECT_EQ(calendar_getdatekey(dates), "2026-01-14"_sym);
    // The array of dates is allocated by the call and belongs to the caller.
    sysmem_freeptr(dates);
}

// Files that a start opens again are no events.
class CalendarAtStart : public ViewTest, public TestFolder {};

// Needs a fixture of its own, because SetUp() of the other one already calls recent_init(), and
// that call is the very step under test.
TEST_F(CalendarAtStart, NotesNothingYet) {
    if (!runs_on_fixedday())
        return;
    calendar_init();
    write("a.zublesson", "{}");
    const std::string file = folder / "a.zublesson";
    // The order matters: the same event is added first without recent_init(), where it must leave
    // no trace, and then with it, where it must count.
    for (const bool ready : {false, true}) {
        if (ready)
            recent_init();
        calendar_addevent(file.c_str(), "A", "lesson"_sym, "lesson"_sym);
        EXPECT_EQ(calendar_todayisspecial(), ready ? DAYSTATE_ACTIVITY : DAYSTATE_NOTHING);
    }
}

TEST_F(Calendar, KeepsOneEventForEachFileOfADay) {
    EXPECT_EQ(calendar_todayisspecial(), DAYSTATE_NOTHING);
    add("a.zublesson");
    add("b.zublesson");
    // Adding a file again moves its event to the end instead of making a second one, hence b
    // before a below.
    add("a.zublesson");
    EXPECT_EQ(today(), "b.zublesson:lesson a.zublesson:lesson ");
    EXPECT_EQ(calendar_todayisspecial(), DAYSTATE_ACTIVITY);
    // Completing moves b to the end as well. One completed lesson is enough to make the whole day
    // a success, although a is merely opened.
    add("b.zublesson", "completed_lesson");
    add("b.zublesson"); // looked at again: it stays completed
    restart();
    EXPECT_EQ(today(), "a.zublesson:lesson b.zublesson:completed_lesson ");
    EXPECT_EQ(calendar_todayisspecial(), DAYSTATE_SUCCESS);
}

TEST_F(Calendar, RemembersWhenALessonWasCompletedThatIsOpenedAgain) {
    const datetime now = daysago(0);
    // The entry stands under today's date but carries a time far from now. If opening the lesson
    // again stamped it anew, the search below would give the present time instead of 86'400'000.
    restart_with("{\"" + std::string(calendar_getdatekey(&now)->name) + "\": [" +
                 entry("a.zublesson", "completed_lesson", 86'400'000) + "]}");
    add("a.zublesson");
    datetime date{};
    EXPECT_EQ(calendar_search("a.zublesson", "lesson"_sym, 0, &date, nullptr), 1);
    EXPECT_EQ(systime_datetoseconds(&date), 86'400'000u);
}

TEST_F(Calendar, FindsTheLastEventOfAFile) {
    // One file has two events: completed in 2019 and merely opened in 2021. The kind and the year
    // in each answer therefore tell which of the two was found.
    restart_with(R"({"2019-04-07": [)" + entry("a.zublesson", "completed_lesson", 0) +
                 R"(], "2021-01-31": )" + entry("a.zublesson", "lesson", 0) + "}");
    // Without flags the newest event wins, and CALENDAR_OLDEST_FIRST turns that round. With
    // CALENDAR_PREFER_KIND the wanted kind goes before age: asking for "completed_lesson" finds
    // 2019 although 2021 is newer.
    const struct {
        long flags;
        const char *wanted, *kind;
        int year;
    } cases[] = {
        {0, "", "lesson", 2021},
        {CALENDAR_OLDEST_FIRST, "", "completed_lesson", 2019},
        {CALENDAR_PREFER_KIND, "completed_lesson", "completed_lesson", 2019},
        {CALENDAR_PREFER_KIND, "lesson", "lesson", 2021},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.wanted);
        datetime date{};
        // Works in both directions: the wanted kind goes in, and the kind of the event that was
        // found comes out.
        symbol* kind = gensym(c.wanted);
        ASSERT_EQ(calendar_search("a.zublesson", "lesson"_sym, c.flags, &date, &kind), 1);
        EXPECT_STREQ(kind->name, c.kind);
        EXPECT_EQ(date.year, c.year);
        EXPECT_EQ(date.hour, 12); // of an event without a time
    }
    symbol* kind = ps_;
    // File and type must both match: b has no event at all, and a has none of type "project".
    EXPECT_EQ(calendar_search("b.zublesson", "lesson"_sym, 0, nullptr, &kind), 0);
    EXPECT_EQ(calendar_search("a.zublesson", "project"_sym, 0, nullptr, &kind), 0);
}

TEST_F(Calendar, KeepsWhatItCannotRead) {
    // Text that breaks off, valid JSON that isn't an object, and an empty file are all treated
    // alike: the file stays untouched until the first event has to be written, and is then kept
    // under another name.
    for (const char* damaged : {R"({"2019-04-07": [{"timest)", "[1, 2]", ""}) {
        SCOPED_TRACE(damaged);
        // Removes the copy of the round before. Otherwise the next copy would get a number in its
        // name and the check for the plain name would meet the old text.
        clean();
        restart_with(damaged);
        EXPECT_EQ(saved(), damaged); // until there is something to write
        add("a.zublesson");
        EXPECT_EQ(saved("zubcalendar-unreadable.json"), damaged);
        restart();
        EXPECT_EQ(today(), "a.zublesson:lesson ");
    }
    // There is no clean() here on purpose. The copy from the last round still has the plain name,
    // so this one has to become number 2 and the next one number 3, and none may replace another.
    restart_with("{{");
    add("b.zublesson");
    EXPECT_EQ(saved("zubcalendar-unreadable.json"), ""); // the former one
    EXPECT_EQ(saved("zubcalendar-unreadable-2.json"), "{{");
    restart_with("{[");
    add("b.zublesson");
    add("c.zublesson"); // by then it can be read
    EXPECT_EQ(saved("zubcalendar-unreadable-3.json"), "{[");
    EXPECT_FALSE(fs::exists(settings / "zubcalendar-unreadable-4.json"));
}

TEST_F(Calendar, KeepsWhatAnotherRunningProgramNotes) {
    add("a.zublesson");
    add("b.zublesson");
    const datetime now = daysago(0);
    const std::string day = "{\"" + std::string(calendar_getdatekey(&now)->name) + "\": [";
    // Stands for a second program that wrote the file after this calendar had read it: it
    // completed b and added c, and knows nothing of a.
    std::ofstream(settings / "zubcalendar.json")
        << day + entry("b.zublesson", "completed_lesson", 86'400'000) + ", " +
               entry("c.zublesson", "completed_lesson", 86'400'000) + "]}";
    // Adding d has to merge both sides before writing. a survives from memory, b keeps its place
    // but takes over the completion from the file, and c, known only to the file, comes last.
    add("d.zublesson");
    // The first round looks at the merged events in memory, the second at what a restart reads
    // from the file; both must agree.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(today(), "a.zublesson:lesson b.zublesson:completed_lesson d.zublesson:lesson "
                           "c.zublesson:completed_lesson ");
        restart();
    }
}

TEST_F(Calendar, KeepsEventsOnADiskThatIsAway) {
    // The path leads nowhere, as on a disk that isn't connected. Such an event doesn't count for
    // its day, but it must still be in the file after the next write.
    restart_with(R"({"2019-04-07": [{"timestring": "5", "pathname": "/nowhere/at/all/a.zublesson",
        "name": "A", "kind": "lesson", "type": "lesson"}]})");
    datetime date{.year = 2019, .month = 4, .day = 7};
    EXPECT_EQ(calendar_getdaystate(&date), DAYSTATE_NOTHING);
    add("b.zublesson");
    EXPECT_NE(saved().find("/nowhere/at/all/a.zublesson"), std::string::npos);
}

TEST_F(Calendar, WritesLaterWhatItCannotWriteNow) {
    // A folder with content under the file's own name makes the write fail. The event of a must
    // then wait in memory.
    fs::create_directories(settings / "zubcalendar.json/in the way");
    add("a.zublesson");
    // Clears the way, so the next event can be written, and a must go into the file together with
    // it.
    clean();
    add("b.zublesson");
    restart();
    EXPECT_EQ(today(), "a.zublesson:lesson b.zublesson:lesson ");
}

// Whoever looks at any moment finds a whole file, and so does the next start.
TEST_F(Calendar, SurvivesAKillWhileItWrites) {
    add("a.zublesson");
    const std::string path = pathname("a.zublesson");
    for (int round = 0; round < 5; ++round) {
        const size_t before = calendar_getday(daysago(0)).size();
        // The child inherits the open calendar and writes without pause, while this process only
        // reads the file.
        const pid_t writer = fork();
        if (!writer) {
            // Ends the child after 20 seconds if this process dies before it can kill it, since
            // the loop below has no end.
            alarm(20);
            for (int i = 0;; ++i)
                calendar_addevent(path.c_str(), "A",
                                  gensym((std::to_string(round) + "-" + std::to_string(i)).c_str()),
                                  "lesson"_sym);
        }
        // The number of looks grows by 37 each round, from 200 to 348, so that the kill falls at
        // different points of the child's writing.
        for (int looks = 0; looks < 200 + 37 * round; ++looks) {
            const std::string text = saved();
            // The last brace may have at most one character after it, such as a line end. In a
            // text of 10 characters it may stand at index 8, as 8 + 3 > 10, but not at 7.
            EXPECT_TRUE(text.starts_with("{") && text.find_last_of('}') + 3 > text.size());
        }
        // SIGKILL can't be caught, so the child has no chance to finish a file it has begun.
        // Waiting for its end then makes sure that nothing changes the file while restart() reads
        // it.
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        restart();
        EXPECT_GE(calendar_getday(daysago(0)).size(), before);
    }
    // Had a start met a broken file, the child's next write would have put it aside under this
    // name.
    EXPECT_FALSE(fs::exists(settings / "zubcalendar-unreadable.json"));
}

TEST_F(Calendar, GroupsEventsByAge) {
    // Builds the JSON of one day. The day 20 days ago gets two events with the same time, to show
    // that both are listed, in the order of the file.
    const auto day = [this](int days) {
        const datetime date = daysago(days);
        const std::string name = std::to_string(days) + ".zublesson";
        const auto time = (int64_t)systime_datetoseconds(&date);
        return "\"" + std::string(calendar_getdatekey(&date)->name) + "\": [" +
               entry(name.c_str(), "lesson", time) +
               (days == 20 ? ", " + entry("same.zublesson", "lesson", time) : "") + "]";
    };
    restart_with("{" + day(0) + ", " + day(7) + ", " + day(20) + ", " + day(30) + "}");
    EXPECT_EQ(calendar_numitemsinrange(calendar_get(), "7daysago"_sym), 1);
    EXPECT_EQ(calendar_numitemsinrange(calendar_get(), "last2weeks"_sym), 1);
    // The event of exactly 30 days ago is not yet older than 30 days, and the list below doesn't
    // show it under last30days either.
    EXPECT_EQ(calendar_numitemsinrange(calendar_get(), "morethan30days"_sym), 0);

    "##calhack##"_sym->thing = (object*)calendar_get();
    auto* const model = (object*)object_new("nobox"_sym, "calendarstream_datamodel"_sym, nullptr);
    // Walks through the model the way a list would, category by category, and puts everything into
    // one text. Equal texts mean equal groups, rows and order.
    const auto shown = [model] {
        std::string lists;
        for (long i = 0; i < (long)object_method(model, "getnumcategories"_sym); ++i) {
            auto* const category = (symbol*)object_method(model, "getcategoryreference"_sym, i);
            const auto items = (long)object_method(model, "getnumitemsforcategory"_sym, category);
            for (long k = 0; k < items; ++k) {
                const char* text = "";
                symbol* kind = nullptr;
                object_method(model, "getitemincategory"_sym, category, k, &text, &kind);
                lists += std::string(category->name) + " " + text + "; ";
            }
        }
        return lists;
    };
    EXPECT_EQ(shown(), "today 0.zublesson; 7daysago 7.zublesson; last30days 20.zublesson; "
                       "last30days same.zublesson; ");
    add("0.zublesson"); // which frees the event that the list had
    EXPECT_EQ(shown(), "today 0.zublesson; 7daysago 7.zublesson; last30days 20.zublesson; "
                       "last30days same.zublesson; ");
    object_free(model);
}

// The days around today, by age and one by one, and what becomes of them in the file.
TEST_F(Calendar, SaysWhatIsStored) {
    // The outcome is compared with a stored text full of dates, which can match only on the fixed
    // day.
    if (!runs_on_fixedday())
        return;
    read_interface(); // which kinds of files there are
    // Collects all that the test finds out, to be compared with the stored text at the very end.
    // Whatever differs between runs, such as folders and the present time, has to be replaced
    // before that.
    std::string all;
    const auto say = [&all](const std::string& line) { all += line + "\n"; };
    // Writes times within an hour of the present as "now", because they depend on when the test
    // runs. Other times appear as hour and minute without leading zeros, so five past twelve is
    // "12:5".
    const auto at = [](int64_t time) {
        datetime date;
        systime_secondstodate((uint64_t)time, &date);
        const bool now = std::abs(time - (int64_t)systime_seconds()) < 3600;
        return std::string(calendar_getdatekey(&date)->name) +
               (now ? " now" : " " + std::to_string(date.hour) + ":" + std::to_string(date.minute));
    };
    const auto tell_day = [&](const datetime& date) {
        say(std::string("  ") + calendar_getdatekey(&date)->name + ", state " +
            std::to_string(calendar_getdaystate(&date)));
        for (const auto& each : calendar_getday(date))
            say("    " + at(each->time) + " '" + each->name + "' " + each->kind->name + " " +
                each->type->name + ", a " + calendar_getfilekind(each.get())->name);
    };
    // Puts the saved file into the record with the paths of a and b replaced. Where the digits of
    // a timestring begin with 38513, the line is cut there and ends in "now".
    const auto tell_file = [&] {
        std::string text = replaced(saved(), pathname("a.zublesson"), "(a)");
        text = replaced(text, pathname("b.zublesson"), "(b)");
        for (const std::string& line : lines_of(text)) {
            const size_t time = line.find("\"timestring\" : \"38513");
            say("  " + (time == line.npos ? line : line.substr(0, time) + "now"));
        }
    };

    // The whole division drops the time of day, and 43'200 seconds lead to noon. For example,
    // 100'000 becomes 86'400 and then 129'600.
    const int64_t noon = (int64_t)systime_seconds() / 86'400 * 86'400 + 43'200;
    std::string days = "{";
    // Each day back is also one minute earlier, and the number of its events runs through 1, 2 and
    // 3. Age 5 gets three events at 11:55, named 5-0 to 5-2, so a shifted range shows in the
    // counts and names.
    for (int age = 0; age <= 31; ++age) {
        const int64_t time = noon - age * 86'400 - age * 60;
        datetime date;
        systime_secondstodate((uint64_t)time, &date);
        days += (age ? ", \"" : "\"") + std::string(calendar_getdatekey(&date)->name) + "\": [";
        for (int i = 0; i <= age % 3; ++i)
            days += (i ? ", " : "") +
                    entry((std::to_string(age) + "-" + std::to_string(i)).c_str(), "lesson", time);
        days += "]";
    }
    restart_with(days + "}");
    say("# by age");
    object* const x = (object*)calendar_get();
    // Runs from -1 up to and including calendar_ages, so that the indexes beside the range are
    // recorded too.
    for (long index = -1; index <= calendar_ages; ++index) {
        symbol* const age = calendar_getage(index);
        if (!age) {
            say("  no age " + std::to_string(index));
            continue;
        }
        // Begins with 7 and not 0, so that a call which leaves the count alone would be noticed.
        long count = 7;
        datetime* dates = nullptr;
        calendar_rangetodatetimes(age, &count, &dates);
        std::string line = std::string("  ") + age->name + ", days " + std::to_string(count);
        for (long i = 0; i < count; ++i)
            line += std::string(" ") + calendar_getdatekey(dates + i)->name;
        sysmem_freeptr(dates);
        const auto items = (long)object_method(x, "numitemsinrange"_sym, age);
        line += ", events " + std::to_string(items);
        // Asks for one event before the first and one after the last as well; an index without an
        // event leaves the pointer null and is written as "none".
        for (long i = -1; i <= items; ++i) {
            datedevent* event = nullptr;
            object_method(x, "getnthiteminrange"_sym, age, i, &event);
            line += " " + (event ? event->name : "none");
        }
        say(line);
    }

    say("# what a file may hold");
    const std::string a = pathname("a.zublesson"), b = pathname("b.zublesson");
    // c gets its path while its folder is there, and then the folder is renamed. To the calendar
    // started next, the file of c is as good as on a disk that was taken away.
    write("disk/c.zublesson", "{}");
    char c[PATH_NAME_SIZE] = "";
    path_topathname(id("disk"), "c.zublesson", c);
    fs::rename(folder / "disk", folder / "away");
    // Mixes the forms an entry can take: time as a number, as a string, both at once or negative,
    // missing names and kinds, a number among the entries, a single object in place of an array,
    // and a key that is no date. The record shows what becomes of each.
    restart_with(R"({"2019-04-07": [
        {"time": 1554640200, "pathname": ")" +
                 a + R"(", "name": "A", "kind": "document", "type": "patcher"},
        {"timestring": "1554643800", "time": 5, "pathname": ")" +
                 b + R"("},
        {"timestring": "-3", "pathname": ")" +
                 a + R"(", "name": "At noon", "kind": "lesson"},
        {"name": "nowhere"}, 7], "2019-11-30": {"pathname": ")" +
                 b + R"(", "name": "B",
        "kind": "completed_lesson", "type": "lesson"}, "some day": [{"pathname": ")" +
                 b + R"("}], "2026-01-15": [{"timestring": "5", "pathname": ")" + c +
                 R"(", "name": "C", "kind": "lesson", "type": "lesson"}], "empty": []})");
    for (const datetime& date : {datetime{.year = 2019, .month = 4, .day = 7},
                                 datetime{.year = 2019, .month = 11, .day = 30},
                                 datetime{.year = 2026, .month = 1, .day = 15}})
        tell_day(date);

    say("# what happens today");
    // The listener adds the name of each message the calendar sends. Every report below empties
    // the text by std::exchange, so each step shows only its own messages.
    std::string told;
    Listener listener(
        [&](symbol* message, void*, void*) { told += std::string(" ") + message->name; });
    calendar* const open = calendar_get();
    listener.attach(open);
    fs::rename(folder / "away", folder / "disk"); // it is connected again
    calendar_open();                              // which is open
    EXPECT_EQ(calendar_get(), open);
    // The cases build on each other: a comes under two types and is then completed, c is completed
    // and then only opened. The last two paths are a file that doesn't exist and a folder.
    for (const auto& [path, name, type, kind] :
         {std::tuple(a, "A", "lesson", "lesson"),
          {a, "A too", "patcher", "document"},
          {std::string(c), "C", "lesson", "completed_lesson"},
          {a, "A again", "lesson", "completed_lesson"},
          {std::string(c), "C again", "lesson", "lesson"},
          {std::string("/none/at/all"), "None", "lesson", "lesson"},
          {folder.string() + "/", "A folder", "lesson", "lesson"}}) {
        calendar_addevent(path.c_str(), name, gensym(type), gensym(kind));
        say(std::string("  ") + name + " is told" + std::exchange(told, {}));
    }
    tell_day(daysago(0));
    calendar_autosave(); // nothing has changed
    say("  told" + std::exchange(told, {}));
    all = replaced(all, c, "(c)");
    tell_file();
    // tell_file() has just added the saved text and replaces only the paths of a and b in it, so c
    // is left to do here.
    all = replaced(all, c, "(c)");

    say("# opened");
    // The upcall is global, so the former one is kept and put back after the loop; other tests
    // would otherwise call the recorder.
    const auto before = g_upcalls.lesson_open;
    // Static, because a lambda that serves as a plain function pointer can't capture a local
    // variable.
    static std::string s_opened;
    g_upcalls.lesson_open = [](const char* name, short, long show) -> void* {
        s_opened += std::string(" ") + name + (show ? "" : " unseen");
        return nullptr;
    };
    // One file exists, one is missing from an existing folder, and one lies in a folder that is
    // missing itself. Each is tried as both types, and what is posted is recorded too, with the
    // test folder shortened to dots.
    for (const char* const file : {"a.zublesson", "gone.zublesson", "gone/a.zublesson"})
        for (const char* const type : {"lesson", "patcher"}) {
            calendar_openfile((folder / file).string(), gensym(type));
            say("  " + std::string(file) + " as " + type + ":" + std::exchange(s_opened, {}));
            for (const std::string& line : lines_of(posted()))
                say("    posts " + replaced(line, folder.string(), "..."));
        }
    g_upcalls.lesson_open = before;
    expect_stored("tests/browser/lessons/calendar.txt", all);
}

// --- The month

TEST(CalendarGrid, ShowsEveryMonthDayByDay) {
    using namespace std::chrono;
    // Bit n is set when the first of a month stands in cell n. The final 0x7f means that cells 0
    // to 6 all occur and no later one does: a month that began in the second row would set bit 7
    // and fail.
    int firstcolumns = 0;
    // Goes through 360 months, January 1999 to December 2028, each with weeks from Sunday and from
    // Monday.
    for (long month = 0; month < 12 * 30; ++month)
        for (const bool mondayfirst : {false, true}) {
            const long year = 1999 + month / 12, number = month % 12 + 1;
            SCOPED_TRACE(std::to_string(year) + "-" + std::to_string(number));
            long indays = 0;
            sys_days before{};
            for (long cell = 0; cell < 42; ++cell) {
                const griddate date = calendargrid_dateofcell(year, number, mondayfirst, cell);
                const year_month_day day{std::chrono::year((int)date.year),
                                         std::chrono::month((unsigned)date.month),
                                         std::chrono::day((unsigned)date.day)};
                ASSERT_TRUE(day.ok());
                // Every cell must be the day after the one before it, also across the ends of
                // months and years. Cell 0 has no predecessor and is left out.
                ASSERT_TRUE(!cell || sys_days(day) == before + days(1));
                before = day;
                ASSERT_EQ(date.inmonth, date.year == year && date.month == number);
                indays += date.inmonth;
                // Sunday is 0 in c_encoding(). Cell 0 is thus 0 for weeks from Sunday and 1 for
                // weeks from Monday, where cell 6 gives 7 % 7 = 0, a Sunday again.
                ASSERT_EQ(weekday(before).c_encoding(), (unsigned)(cell + mondayfirst) % 7);
                if (date.inmonth && date.day == 1)
                    firstcolumns |= 1 << cell;
            }
            ASSERT_GE(indays, 28);
        }
    EXPECT_EQ(firstcolumns, 0x7f); // months that begin on any weekday
}

// --- The window

TEST_F(Calendar, OpensOnceForAViewAndClosesWithIt) {
    if (!runs_on_display())
        return;
    add("a.zublesson");
    _jpatcher* const patcher = new_patcher();
    _patcherview* const view = show(patcher);
    // The call works as a switch: it gives 1 when it has opened the window and 0 when it has
    // closed it. Each part below opens it anew and closes it in a different way.
    EXPECT_EQ(calendarwindow_show(view), 1);
    EXPECT_TRUE(calendarwindow_isshowing(view));
    EXPECT_EQ(calendarwindow_show(view), 0);
    EXPECT_FALSE(calendarwindow_isshowing(view));

    EXPECT_EQ(calendarwindow_show(view), 1);
    // Flips the lock whichever way it stood; the change itself closes the window.
    object_attr_setchar(view, "locked"_sym, !object_attr_getchar(view, "locked"_sym));
    EXPECT_FALSE(calendarwindow_isshowing(view));

    EXPECT_EQ(calendarwindow_show(view), 1);
    // Frees the panel's patcher directly, so the view has to notice that its window is gone.
    object_free(panel());
    EXPECT_FALSE(calendarwindow_isshowing(view));

    EXPECT_EQ(calendarwindow_show(view), 1);
    object_free(view);
    EXPECT_FALSE(calendarwindow_isshowing(view));
}

TEST_F(Calendar, OffersTheEventsOfADay) {
    add("a.zublesson", "completed_lesson");
    auto* const window = (object*)object_new("box"_sym, "calendarwindow"_sym);
    const auto has_menu = [window](int days) {
        datetime date = daysago(days);
        t_jpopupmenu* menu = nullptr;
        object_method(window, "calendarmenu"_sym, &date, &menu);
        jpopupmenu_destroy(menu);
        return menu != nullptr;
    };
    // The day without events is asked first, so that the menu of today is the last one the window
    // made. The results sent below refer to that one.
    EXPECT_FALSE(has_menu(1));
    EXPECT_TRUE(has_menu(0));
    add("a.zublesson"); // frees the event behind the open menu
    // Nothing is checked after these calls except that they return: item 1 stood for an event that
    // has been replaced since.
    object_method(window, "menuresult"_sym, 1L);
    object_method(window, "menuresult"_sym, 2L); // there is none
    object_free(window);
}

// Writes down which month it was asked for, and has something on every 10th, or on all days: then
// without a menu.
struct {
    // The grid asks for states while it is painted, which sets year and month. A request for a
    // menu sets day, and the item picked in it sets chosen.
    long year, month, day, chosen;
    bool alldays;
} s_asked;

TEST_F(Calendar, TurnsItsPagesAndOpensTheMenuOfADay) {
    if (!runs_on_display())
        return;
    // Made and registered once, however often the test body runs. The plus before each lambda
    // turns it into a plain function pointer, which can be cast to method.
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("monthmodel", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        const messagerow messages[] = {
            {"getdaystate", (method) +
                                [](object*, long year, long month, long day, long* state) {
                                    s_asked.year = year;
                                    s_asked.month = month;
                                    *state = s_asked.alldays || day == 10;
                                }},
            {"calendarmenu", (method) +
                                 [](object*, const datetime* date, t_jpopupmenu** menu) {
                                     // Noted before the early return, so a click on a day is
                                     // recorded even when no menu is handed over.
                                     s_asked.day = date->day;
                                     if (s_asked.alldays)
                                         return;
                                     *menu = jpopupmenu_create();
                                     // The items have the ids 3 and 4 and not 1 and 2, so that an
                                     // id can't be mistaken for a position in the menu.
                                     jpopupmenu_additem(*menu, 3, "first", nullptr, 0, 0, nullptr);
                                     jpopupmenu_additem(*menu, 4, "second", nullptr, 0, 0, nullptr);
                                 }},
            {"menuresult", (method) + [](object*, long id) { s_asked.chosen = id; }},
        };
        class_addmessages(c, messages);
        class_register("nobox"_sym, c);
        return c;
    }();
    s_asked = {};
    _jpatcher* const patcher = new_patcher();
    _jbox* const grid =
        new_box(patcher, "calendargrid", R"({"patching_rect": [10, 20, 240, 240]})");
    ASSERT_NE(grid, nullptr);
    auto* const model = (object*)object_alloc(made);
    object_attr_setobj(grid, "model"_sym, model);
    _patcherview* const view = show(patcher, 300, 300);
    // Painting makes the grid ask for the states of its days, and so reveals which month it shows.
    // Counting in months makes one page a step of 1 across the end of a year too.
    const auto month = [=] { // months since the year 0
        paint(view);
        return s_asked.year * 12 + s_asked.month - 1;
    };
    // Takes places relative to the box, which begins at 10, 20 in the patcher, and gives the month
    // shown afterwards.
    const auto click = [=](double x, double y) {
        press(view, 10 + x, 20 + y);
        release(view, 10 + x, 20 + y);
        return month();
    };
    const long now = month();
    constexpr double back = 48, on = 189, title = 17; // the arrows beside the title
    EXPECT_EQ(click(on, title), now);                 // nothing comes behind this month
    // 13 steps are sure to cross the beginning of a year, whatever month it is now.
    for (long i = 1; i <= 13; ++i)
        EXPECT_EQ(click(back, title), now - i);
    EXPECT_EQ(click(on, title), now - 12);
    EXPECT_EQ(click(120, title), now - 12);
    long shown = now - 12;
    // Probes the edges of both arrows: 42 and 55 still turn a page back while 40 and 57 do
    // nothing, and on the other side 183 and 196 count while 181 and 198 don't. shown carries the
    // expected month from one click to the next.
    for (const auto& [x, y, step] : {std::tuple(42., title, -1L), // a little beside an arrow
                                     {55., 10., -1L},
                                     {40., title, 0L},
                                     {57., title, 0L},
                                     {183., title, 1L},
                                     {196., 24., 1L},
                                     {181., title, 0L},
                                     {198., title, 0L}})
        EXPECT_EQ(click(x, y), shown += step) << x;

    long first = 0, length = 0;
    const auto measure = [&] {
        long previous = 0;
        calendargrid_firstdayofmonth(s_asked.year, s_asked.month, &first, &previous, &length);
        // With weeks from Monday the columns move by one: Sunday goes from 0 to (0 + 6) % 7 = 6,
        // and Monday from 1 to 0.
        if (sysdateformat_getfirstweekday() == 2)
            first = (first + 6) % 7;
    };
    measure();
    // The box has seven columns and seven rows of 240 / 7 each, and the cells begin in the second
    // row. Cell 9 is column 2 of week 1, so its middle is at 2.5 * 240 / 7, about 86, in both
    // directions.
    const auto click_cell = [&](long cell) {
        click(((double)(cell % 7) + 0.5) * 240 / 7, ((double)(cell / 7) + 1.5) * 240 / 7);
    };
    const auto click_day = [&](long day) { click_cell(first + day - 1); };
    click_day(11); // nothing was done
    EXPECT_EQ(s_asked.day, 0);
    // The keys are queued before the click, because the choice is already made when the click
    // returns. Two steps down and return pick the second item, whose id is 4.
    type({juce::KeyPress::downKey, juce::KeyPress::downKey, juce::KeyPress::returnKey});
    click_day(10);
    EXPECT_EQ(s_asked.day, 10);
    EXPECT_EQ(s_asked.chosen, 4);

    s_asked.alldays = true;
    // Six rows are needed when the first column plus the length exceeds 35, for example 31 days
    // from column 5. Smaller months would leave the last row untested.
    for (int i = 0; i < 24 && first + length <= 35; ++i) { // to a month that needs all six rows
        click(back, title);
        measure();
    }
    ASSERT_GT(first + length, 35);
    for (long cell = 0; cell < 42; ++cell) {
        // Cleared before each cell, so that a cell outside the month leaves 0. With the first in
        // column 5, cell 4 must give 0, cell 5 day 1 and cell 35 day 31.
        s_asked.day = 0;
        click_cell(cell);
        const long day = cell - first + 1;
        EXPECT_EQ(s_asked.day, day >= 1 && day <= length ? day : 0) << "cell " << cell;
    }
    // January 2009 is the oldest month the grid shows. The limit of 400 clicks only keeps a grid
    // that never gets there from looping for ever.
    for (int i = 0; i < 400 && month() > 2009 * 12; ++i)
        click(back, title);
    EXPECT_EQ(month(), 2009 * 12); // nothing is older
    EXPECT_EQ(click(back, title), 2009 * 12);
    EXPECT_EQ(click(on, title), 2009 * 12 + 1);
    // The page has turned since the last measurement, and click_day() relies on the first column
    // of the month now shown.
    measure();

    auto* const other = (object*)object_alloc(made);
    object_attr_setobj(grid, "model"_sym, other);
    // The old model goes only after the grid has the new one. The click below must reach the new
    // one alone.
    object_free(model); // which was asked before
    s_asked.day = 0;
    click_day(10);
    EXPECT_EQ(s_asked.day, 10);
    // Freed while the grid still has it as its model; the grid must then ask nobody.
    object_free(other);
    s_asked.day = 0;
    click_day(10); // nobody answers
    EXPECT_EQ(s_asked.day, 0);
    object_free(grid);
}

// By its tabs, for all views alike.
TEST_F(Calendar, ShowsAMonthOrAList) {
    if (!runs_on_display())
        return;
    const datetime now = daysago(0);
    restart_with("{\"" + std::string(calendar_getdatekey(&now)->name) + "\": [" +
                 entry("a.zublesson", "lesson", 86'400'000) + "]}");
    _patcherview* const view = show(new_patcher());
    ASSERT_EQ(calendarwindow_show(view), 1);
    void* const found = panel();
    ASSERT_NE(found, nullptr);
    auto* const page = (_patcherview*)jpatcher_get_firstview(found);
    ASSERT_NE(page, nullptr);
    // Joins the names of all visible calendar boxes. If both pages were visible, or neither, the
    // text would match no single name.
    const auto shown = [=] {
        std::string names;
        for (_jbox* box = jpatcher_get_firstobject(found); box; box = jbox_get_nextobject(box))
            if (const std::string name = object_classname(box)->name;
                name.starts_with("calendar") && !jbox_get_hidden(box))
                names += name;
        return names;
    };
    // The second round shows that the way back from the list to the month works as well.
    for (int i = 0; i < 2; ++i) {
        for (const auto& [x, name] : {std::pair(60, "calendargrid"), {180, "calendarstream"}}) {
            press(page, x, 15);
            release(page, x, 15);
            EXPECT_EQ(shown(), name);
        }
    }

    // What happens meanwhile is added to the list.
    const auto rows = [&] {
        // Counts the rows below the headers, not the headers themselves, and gives 0 when no tree
        // is shown.
        int count = 0;
        const juce::TreeView* const tree = find_within<juce::TreeView>(*page->canvas);
        for (int i = 0; tree && i < tree->getRootItem()->getNumSubItems(); ++i)
            count += tree->getRootItem()->getSubItem(i)->getNumSubItems();
        return count;
    };
    EXPECT_EQ(rows(), 1);
    juce::TreeViewItem& root = *find_within<juce::TreeView>(*page->canvas)->getRootItem();
    // Closed by hand before an event arrives, to show that the update adds the row without opening
    // the group again.
    root.getSubItem(0)->setOpen(false);
    add("b.zublesson");
    EXPECT_EQ(rows(), 2);
    EXPECT_FALSE(root.getSubItem(0)->isOpen()); // as it was left
    root.getSubItem(0)->setOpen(true);
    _jbox* stream = jpatcher_get_firstobject(found);
    while (object_classname(stream) != "calendarstream"_sym)
        stream = jbox_get_nextobject(stream);
    // Sizes are rounded to whole pixels, 30.6 to 31, and never fall below 1, as 0.2 shows. The
    // messages must be handled before the height is measured.
    for (const auto& [size, height] : {std::pair(30.6, 31), {0.2, 1}, {24., 24}}) {
        atom a;
        atom_setfloat(&a, size);
        object_method_typed(stream, "size"_sym, 1, &a, nullptr);
        handle_messages();
        EXPECT_EQ(root.getSubItem(0)->getSubItem(1)->getItemPosition(true).getHeight(), height);
    }
    // The chosen page holds for all views, so the month is chosen again before the view goes.
    press(page, 60, 15);
    release(page, 60, 15);
    object_free(view);
}

TEST_F(Calendar, LightsTheNameOfItsPageAlsoInAnotherTheme) {
    if (!runs_on_display())
        return;
    load_external("comment");
    load_theme("default.zubtheme");
    symbol* const name = "toolbar_active_unique"_sym;
    _jrgba before{};
    ASSERT_EQ(jcolor_getcolor(name, &before, nullptr), 0);
    _patcherview* const view = show(new_patcher());
    ASSERT_EQ(calendarwindow_show(view), 1);
    void* const found = panel();
    ASSERT_NE(found, nullptr);
    // Counts the comment boxes whose text has the given colour, without looking at alpha. Exactly
    // one may match: the name of the page that is open.
    const auto names_in = [=](const _jrgba& color) {
        int count = 0;
        for (_jbox* box = jpatcher_get_firstobject(found); box; box = jbox_get_nextobject(box)) {
            _jrgba own{};
            if (object_classname(box) == "comment"_sym &&
                !object_attr_getjrgba(box, "textcolor"_sym, &own))
                count += own.red == color.red && own.green == color.green && own.blue == color.blue;
        }
        return count;
    };
    EXPECT_EQ(names_in(before), 1);
    // Eighths, quarters and halves are exact in binary, so comparing them with == is reliable.
    constexpr _jrgba after{0.125, 0.25, 0.5, 1};
    jcolor_setcolor(name, &after, nullptr);
    EXPECT_EQ(names_in(after), 1);
    // The colour belongs to the whole program, so it is put back for whatever runs next.
    jcolor_setcolor(name, &before, nullptr);
    object_free(view);
}

TEST_F(Calendar, SavesATemplateByTheButtonOfItsPanel) {
    const fs::path documents = fs::path(getenv("HOME")) / "Documents";
    fs::create_directories(documents);
    _jpatcher* const patcher = new_patcher();
    _patcherview* const view = show(patcher);
    int button = 0, elsewhere = 0; // only compared
    // The click elsewhere comes first, while no template of this name exists yet. In the other
    // order it would find the one the button had saved.
    for (void* const clicked : {(void*)&elsewhere, (void*)&button}) {
        auto* const x = (saveastemplatewindow*)object_new("box"_sym, "saveastemplatewindow"_sym);
        // The window only compares the clicked object with this pointer, so the address of a local
        // int can stand in for a button.
        x->savebutton = (object*)&button;
        saveastemplatewindow_open(x, (object*)view);
        object_method(x, "notify"_sym, nullptr, "searchtext"_sym, nullptr, "from the panel"_sym);
        object_method(x, "clickscreen_mouseup"_sym, clicked); // and closes it
        // Waits until files under way are written; templates_find() could otherwise look too
        // early.
        writing_finish();
        symbol* name = "from the panel"_sym;
        char file[FILE_NAME_SIZE];
        t_pathid folder = 0;
        // templates_find() gives 0 when it finds something, so the negation is true just for the
        // click on the button.
        EXPECT_EQ(!templates_find(&name, file, &folder), clicked == &button);
    }
    fs::remove_all(documents);
}

// Answers for one day with two events, and writes down what it is told.
std::string s_told;

// The message is a template argument, so each use becomes a plain function of its own that knows
// its name without capturing it. A null category, written as "none", is how the list tells that a
// selection has ended.
template <const char* message> void hear_row(object*, symbol* category, long index) {
    s_told += std::string(message) + " " + (category ? category->name : "none") + " " +
              std::to_string(index) + "\n";
}
// Named arrays, because a string literal can't be a template argument.
constexpr char clicked[] = "clicked", opened[] = "opened", selected[] = "selected";

object* new_rowsmodel() {
    static zubclass* const made = [] {
        zubclass* const c =
            class_new("rowsmodel", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        const messagerow messages[] = {
            {"getnumcategories", (method) + [](object*) -> long { return 1; }},
            {"getcategoryreference", (method) + [](object*, long) { return "today"_sym; }},
            {"getnumitemsforcategory", (method) + [](object*, symbol*) -> long { return 2; }},
            {"getitempathname", (method) +
                                    [](object*, symbol*, long index, const char** text) {
                                        *text = index == 1 ? "/lessons/second" : "/lessons/first";
                                    }},
            {"getdragdescription",
             (method) + [](object*, symbol*, long index, symbol** name, symbol** role) -> long {
                 *name = "second"_sym;
                 *role = "lessonfile"_sym;
                 // Only the second row may be dragged, although name and role are filled in for
                 // both.
                 return index == 1; // the first stays where it is
             }},
            {"categoryitemclicked", (method)hear_row<clicked>},
            {"categoryitemdoubleclicked", (method)hear_row<opened>},
            {"categoryitemselected", (method)hear_row<selected>},
            {"headeritemselected", (method) +
                                       [](object*, symbol* category) {
                                           s_told += std::string("header ") + category->name + "\n";
                                       }},
        };
        class_addmessages(c, messages);
        return c;
    }();
    return (object*)object_alloc(made);
}

TEST_F(Calendar, TellsWhichRowOfItsListTheMouseMeets) {
    "##calhack##"_sym->thing = (object*)calendar_get();
    _jpatcher* const patcher = new_patcher();
    _jbox* const box = new_box(patcher, "calendarstream", "{}");
    ASSERT_NE(box, nullptr);
    const auto dragged = [box] {
        return std::string(((symbol*)object_method(box, "getname"_sym))->name) + " as " +
               object_attr_getsym(box, "dragrole"_sym)->name;
    };
    EXPECT_EQ(dragged(), " as ");
    object* const model = new_rowsmodel();
    {
        // The block ends the list and its window before the model they ask is freed.
        CalendarStreamComponent list(box, show(patcher), model);
        Offscreen<juce::Component> window;
        window.setSize(200, 200);
        list.setSize(200, 200);
        window.addAndMakeVisible(list);
        window.addToDesktop(0);
        window.setVisible(true);
        handle_messages();
        auto* const tree = dynamic_cast<juce::TreeView*>(list.getChildComponent(1));
        ASSERT_NE(tree, nullptr);
        juce::TreeViewItem* const rows[] = {tree->getRootItem()->getSubItem(0)->getSubItem(0),
                                            tree->getRootItem()->getSubItem(0)->getSubItem(1)};
        juce::int64 now = juce::Time::currentTimeMillis();
        // Moves a clock of its own: 5 seconds before each call, so that it never joins with the
        // one before into a double click, and 20 milliseconds between presses and releases, so
        // that two times do make one. It gives what the model was told and clears it.
        const auto click_at = [&](juce::Point<int> place, int times, int keys) {
            now += 5000;
            for (int i = 0; i < times; ++i)
                for (const int buttons : {(int)juce::ModifierKeys::leftButtonModifier, 0})
                    window.peer().handleMouseEvent(
                        juce::MouseInputSource::InputSourceType::mouse, place.toFloat(),
                        juce::ModifierKeys(buttons | keys), 0, 0, now += 20);
            return std::exchange(s_told, {});
        };
        const auto click = [&](int row, int times, int keys = 0) {
            return click_at(window.getLocalArea(tree, rows[row]->getItemPosition(true)).getCentre(),
                            times, keys);
        };
        // With 0 times no event is sent; the call only throws away what was told while the list
        // was set up.
        click(0, 0);
        EXPECT_EQ(click(1, 1), "selected today 1\nclicked today 1\n");
        // Moving the selection is told in two steps, first its end and then the new row, and the
        // click comes last. On a row already selected only the clicks are told.
        EXPECT_EQ(click(0, 1), "selected none 0\nselected today 0\nclicked today 0\n");
        EXPECT_EQ(click(0, 2), "clicked today 0\nclicked today 0\nopened today 0\n");

        EXPECT_EQ(click(1, 1, juce::ModifierKeys::ctrlModifier), // one at a time
                  "selected none 0\nselected today 1\nclicked today 1\n");
        juce::TreeViewItem* const header = tree->getRootItem()->getSubItem(0);
        // The first 25 pixels of a header open and close it and tell nothing: 24 closes it and 0
        // opens it again. From 25 on, a click selects the header and leaves it open.
        for (const auto& [x, open] : {std::pair(25, true), {24, false}, {0, true}}) {
            // Worked out anew for each click, from where the header is at that moment.
            const juce::Point<int> corner =
                window.getLocalArea(tree, header->getItemPosition(true)).getTopLeft();
            EXPECT_EQ(click_at(corner + juce::Point<int>(x, 12), 1, 0),
                      x == 25 ? "selected none 0\nheader today\n" : "");
            EXPECT_EQ(header->isOpen(), open) << x;
        }
        handle_messages();

        EXPECT_EQ(rows[1]->getTooltip(), "/lessons/second");
        EXPECT_TRUE(rows[0]->getDragSourceDescription().isVoid());
        // The description is text that must parse back into a drag, with the name as its item and
        // the role the model gave.
        _jdrag* const drag =
            jdrag_fromstring(rows[1]->getDragSourceDescription().toString().toRawUTF8());
        ASSERT_NE(drag, nullptr);
        EXPECT_STREQ(jdrag_getitemstring(drag, 0, 0, 0), "second");
        EXPECT_TRUE(jdrag_matchdragrole(drag, "lessonfile"_sym, 0));
        // Asking the row for its description has also set name and role on the box, which were
        // both empty at the start.
        EXPECT_EQ(dragged(), "second as lessonfile");
    }
    object_free(model);
}

} // namespace

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
