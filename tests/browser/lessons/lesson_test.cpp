// All that lessons read from their files, and what their patchers, and those who watch them, get
// when they open: told whole, and compared with stored texts.
#include "browser/lessons/lesson.h"
#include "browser/lessons/registry.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/views/helpandlessons.h"
#include "patcher/views/patchertoolbars.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/listener.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/systime.h"

#include <cmath>
#include <cstring>
#include <tuple>
#include <utility>

namespace {

// Fixture for lessons written as small files into a test folder. The tests add lines to one text
// as they go and at the end compare the whole of it with a stored one, so the order of the calls
// is part of what is checked, and a new line anywhere changes the stored text.
class LessonFiles : public ViewTest, public TestFolder {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        load_theme("default.zubtheme");
        // Called for its effect alone: what loading the theme posts isn't to show up in the first
        // lines a test tells.
        posted();
    }
    void say(const std::string& line) { all += line + "\n"; }
    void say_posted() {
        for (const std::string& line : lines_of(posted()))
            say("  posts " + line);
    }
    // Writes the file, then opens it by its bare name and the id of its folder. For
    // "pack/files.zublesson" the last slash is at 4, so the name starts at 5 and the folder is
    // "pack". The result is null when the lesson can't be read; otherwise the caller frees it.
    lesson* read_lesson(const std::string& name, const std::string& text) const {
        write(name, text);
        const size_t slash = name.rfind('/') + 1; // 0 without one
        return (lesson*)lesson_open(name.c_str() + slash, id(name.substr(0, slash ? slash - 1 : 0)),
                                    0);
    }
    // Ten significant digits without trailing zeros: 7 gives "7" and 100.5 gives "100.5", so whole
    // numbers and fractions can share one way of printing.
    static std::string number(double value) {
        char text[32];
        snprintf(text, sizeof text, "%.10g", value);
        return text;
    }
    // Keeps a missing symbol apart from an empty one: the first reads none, the second a pair of
    // quotes with nothing between them.
    static std::string quoted(const symbol* s) {
        return s ? "'" + std::string(s->name) + "'" : "none";
    }
    // Reads one lesson, tells its fields and frees it again. A lesson that can't be read gives a
    // single line, followed by whatever was posted about it.
    void tell(const std::string& name, const std::string& text) {
        lesson* const x = read_lesson(name, text);
        say(name + (x ? "" : " isn't read"));
        if (x) {
            say("  " + quoted(x->title) + " " + quoted(x->id) + " '" + x->description + "'");
            say("  minutes " + number((double)x->minutes) + ", level " + number((double)x->level) +
                ", sequence " + number((double)x->sequence) + ", wide " +
                number((double)x->minwidth) + " to " + number((double)x->maxwidth));
            say("  patchers " + quoted(x->startpatcher) + " " + quoted(x->endpatcher) + ", cover " +
                quoted(x->coverimage));
            say("  pages " + quoted(x->html) + " " + quoted(x->htmlintro) + ", film " +
                quoted(x->movie) + (x->ismovie ? " is shown" : ""));
            std::string topics;
            for (const symbol* const each : lesson_topics(x))
                topics += " " + quoted(each);
            say("  topics" + topics + (lesson_hastopic(x, "Sound"_sym) ? ", sound" : "") +
                (lesson_hastopic(x, "Time"_sym) ? ", time" : ""));
            for (int64_t i = 0; i < x->stepcount; ++i) {
                const lessonstep& step = x->steps[i];
                say("  step " + number((double)step.number) + " from " + number(step.start) +
                    " to " + number(step.stop) + " '" + step.description + "' '" + step.comment +
                    "' " + quoted(step.name));
            }
            object_free(x);
        }
        // Comes after the lesson is freed and outside the condition, so that posts from a failed
        // reading and from the freeing are told under the same name.
        say_posted();
    }
    // Work that is put off may put off more work in turn, so timers, queue and messages get
    // several rounds. A longer chain than five rounds can carry would show up in a later step.
    void settle() {
        for (int i = 0; i < 5; ++i) {
            pass_time(0);
            sched_dequeue();
            handle_messages();
        }
    }

    // Grows through say alone. Each test has a fixture of its own, so it starts out empty.
    std::string all;
};

// Whether an object is there still.
class Watch {
public:
    // The object has to be alive here; from then on only the message it sends when freed is noted,
    // and the pointer itself is never followed again.
    explicit Watch(void* x) { listener.attach(x); }
    explicit operator bool() const { return !gone; }

private:
    bool gone = false;
    // Declared after the flag it sets, so it is made later and destroyed earlier, and can't write
    // to a flag that is gone. Once set, the flag stays set whatever other messages follow.
    Listener listener{[this](symbol* message, void*, void*) { gone |= message == "free"_sym; }};
};

} // namespace

TEST_F(LessonFiles, SayWhatIsStored) {
    // Without a display the test ends here and passes with nothing compared.
    if (!runs_on_display())
        return;
    // Left open on purpose: neither "files" nor the outermost object is closed. The callers add a
    // film or just the brace that closes "files", and the steps then close the rest.
    const std::string metadata = R"({"metadata": {"title": "Full", "id": "full id",
        "estimated_time": 7, "description": "All é of it", "level": "intermediate",
        "sequence": 3, "minwidth": 310, "maxwidth": 420, "topics": ["Sound", 5, "Time and Beats"]},
        "files": {"start_patcher": "a.zubpat", "end_patcher": "b.zubpat", "coverimage": "c.png",
        "html": "pages", "htmlintro": "in.html")";
    // Times come as text with colons, as whole numbers and as a fraction, and most fields are
    // missing somewhere. The 5 and the "word" are no objects, so the stored text also shows what
    // becomes of the steps around them.
    const std::string steps = R"(, "steps": [
        {"start": "1:02:50", "description": "d1", "comment": "c1", "name": "a.html"}, 5,
        {"start": 90000, "stop": "3:00", "number": 9}, {"start": 100.5}, "word"]})";
    tell("film.zublesson", metadata + R"(, "movie": "m.mp4"})" + steps);
    tell("pages.zublesson", metadata + "}" + steps);
    // A second dot in the file's name, an empty title, and a number where the list of steps
    // belongs.
    tell("two.parts.zublesson", R"({"metadata": {"title": "", "level": "advanced"}, "steps": 7})");
    tell("plain.zublesson.old",
         R"({"metadata": {"level": "intro", "topics": "Time"}, "steps": []})");
    // The first is valid JSON without a single field, the second isn't valid JSON at all.
    tell("nothing.zublesson", "{}");
    tell("broken.zublesson", "{");

    say("\nstates");
    for (const long state : {-1, 0, 1, 2, 3, 4}) {
        // Zeroed for each state, so that one which sets no colour would still print fixed numbers.
        _jrgba color{};
        lesson_colorforstate(state, &color);
        // Parts of a colour run from 0 to 1 and are told on a scale to 255, rounded: 0.5 gives
        // 127.5 and so 128.
        say("  " + std::to_string(state) + " " + lesson_statetext(state) + " " +
            number(std::round(color.red * 255)) + " " + number(std::round(color.green * 255)) +
            " " + number(std::round(color.blue * 255)));
    }

    // Those beside its pages go before those beside itself.
    const auto write_patcher = [this](const char* name, const char* text) {
        // The words end up in the text of the patcher's only box, after "pack ". They are read
        // back from the opened patcher below and so reveal which of two files with the same name
        // was taken.
        write(name, R"({"patcher": {"fileversion": 1, "rect": [0, 0, 200, 100], "boxes": [
            {"box": {"zubclass": "newobj", "text": "pack )" +
                        std::string(text) + "\"}}]}}");
    };
    write_patcher("pack/pages/both.zubpat", "beside the pages #1 #9");
    write_patcher("pack/both.zubpat", "beside the lesson");
    write_patcher("pack/one.zubpat", "beside the lesson #1 #9");
    // The two covers differ only in width, 4 or 5, which is how the loaded one is recognised
    // later.
    for (const auto& [name, width] : {std::pair("pack/c.png", 4), {"pack/pages/c.png", 5}}) {
        t_jsurface* const picture = jgraphics_image_surface_create(0, width, 3);
        // The folder is all before the last slash: "pack/pages" for the second picture.
        jgraphics_image_surface_writepng(picture, "c.png",
                                         id(std::string(name, strrchr(name, '/') - name)));
        jgraphics_surface_destroy(picture);
    }
    // Only "pages" has files in it; no folder "gone" is ever written. The same lesson file is
    // written anew in each round.
    for (const char* const html : {"pages", "gone", ""}) {
        lesson* const x =
            read_lesson("pack/files.zublesson", R"({"files": {"coverimage": "c.png", "html": ")" +
                                                    std::string(html) + "\"}}");
        ASSERT_NE(x, nullptr);
        say(std::string("\nfiles, with pages in '") + html + "'");
        // A result other than zero counts as a failure to find any pages.
        say("  there are " + std::string(lesson_resolvecontenturl(x) ? "none" : "some"));
        for (const char* const name : {"both.zubpat", "one.zubpat", "none.zubpat", ""})
            for (const bool reuse : {false, true}) {
                void* const found = lesson_loadpatcher(x, gensym(name), reuse);
                // Asked for a second time while the first patcher is still open, since only then
                // can it show whether the open one is handed out again.
                void* const again = lesson_loadpatcher(x, gensym(name), reuse);
                std::string line = std::string("  ") + name + (reuse ? " or the open one:" : ":");
                if (found) {
                    // The box writes itself into a dictionary to get at its text. The question
                    // mark stays if there is none, and the text is copied into the line before the
                    // dictionary is freed.
                    _dictionary* const d = dictionary_new();
                    jbox_appendtodictionary(jpatcher_get_firstobject(found), d);
                    const char* text = "?";
                    dictionary_getstring(d, "text"_sym, &text);
                    line += std::string(" ") + text + (again == found ? ", the same again" : "");
                    object_free(d);
                }
                say(line);
                say_posted();
                // When both calls gave the same patcher it is freed just once.
                for (void* const each : {found, again == found ? nullptr : again})
                    if (each)
                        object_free(each);
            }
        EXPECT_EQ(lesson_loadpatcher(x, nullptr, false), nullptr);
        lesson_loadcover(x);
        say("  cover " +
            (x->cover ? number((double)jgraphics_image_surface_get_width(x->cover)) : "none"));
        object_free(x);
    }
    expect_stored("tests/browser/lessons/lesson.txt", all);
}

// What goes first: negative ones by name, then by number.
TEST_F(LessonFiles, HaveAnOrder) {
    // The last two "beta" titles and the first ones differ in case, and "alpha" has to precede
    // "Beta", which plain byte order would turn around.
    const std::tuple<const char*, int64_t> lessons[] = {{"Beta", -1}, {"alpha", -1}, {"Beta", -1},
                                                        {"Alpha", 0}, {"beta", 0},   {"Gamma", 7}};
    std::string order;
    for (const auto& [title, sequence] : lessons) {
        // Only the title and the sequence are filled in; these lessons live on the stack and are
        // never opened or freed as objects.
        lesson a{};
        a.title = gensym(title);
        a.sequence = sequence;
        for (const auto& [othertitle, othersequence] : lessons) {
            lesson b{};
            b.title = gensym(othertitle);
            b.sequence = othersequence;
            order += std::to_string(lessonbrowser_sort(&a, &b));
        }
        order += " ";
    }
    // One group for each first lesson, one digit for each second. "Beta" at -1 gives 101111: it
    // yields only to "alpha", and an equal name still gives 1. "Alpha" at 0 gives 000001: it
    // precedes only the 7, and equal numbers give 0 whatever the names.
    EXPECT_EQ(order, "101111 111111 101111 000001 000001 000000 ");
}

// With all that the list of lessons hears of it.
TEST_F(LessonFiles, OpenAsStored) {
    if (!runs_on_display())
        return;
    read_interface();
    std::string told;
    // Keeps a reference to the text above, which therefore has to be declared first. A message
    // without a lesson is told as "all".
    Listener listener([&](symbol* message, void*, void* data) {
        told +=
            std::string(message->name) + " " + (data ? ((lesson*)data)->title->name : "all") + "\n";
    });
    listener.attach(lesson_getheadmaster());
    // Takes the place of the fixture's function of the same name in this test. It lets put-off
    // work finish before telling anything. Steps that may have freed their lesson pass null, so
    // that only messages and posts are told.
    const auto tell = [&](const std::string& step, const lesson* x) {
        settle();
        say(step);
        // Taking the text and leaving it empty at once gives each step only the messages that came
        // since the one before.
        for (const std::string& line : lines_of(std::exchange(told, {})))
            say("  told " + line);
        say_posted();
        if (!x)
            return;
        long state = 0;
        datetime date{};
        lesson_status((lesson*)x, &date, &state);
        say("  " + std::string(lesson_statetext(state)));
        _jpatcher* const p = x->workpatcher;
        if (!p)
            return say("  without a patcher");
        for (const char* const name : {"name", "filename", "lesson"})
            say(std::string("  ") + name + " " + describe(p, name));
        const patcherlesson& known = peek_record<patcherlesson>(p);
        say("  saved as " + quoted(known.title));
        std::string additions;
        const _linklist* const added = peek_record<patchertoolbars>(p).additions;
        for (const linklistelem* e = added ? added->head : nullptr; e; e = e->next)
            additions += std::string(" ") + ((symbol*)e->thing)->name;
        say("  toolbar with" + additions);
        if (!x->workview)
            return say("  without a window");
        for (const char* const name : {"drawerwidth", "dirty", "locked"})
            say(std::string("  window's ") + name + " " + describe(x->workview, name));
        say(x->window ? "  with a player" : "  without a player");
    };
    // The second part is put right after the title's closing quote, so it must be empty or begin
    // with a comma.
    const auto text = [](const char* title, const char* more) {
        return std::string(R"({"metadata": {"title": ")") + title + "\"" + more +
               R"(}, "files": {"start_patcher": "start.zubpat"}})";
    };
    // One start patcher for each folder that holds a lesson, as the lessons name it without a
    // path.
    for (const char* const place : {"", "one/", "two/"})
        write(std::string(place) + "start.zubpat",
              R"({"patcher": {"fileversion": 1, "rect": [50, 50, 600, 400], "boxes": []}})");
    for (const char* const width :
         {"", R"(, "minwidth": 650)", R"(, "maxwidth": 300)", R"(, "maxwidth": 30)",
          R"(, "minwidth": 20, "maxwidth": 50)", R"(, "minwidth": 1200)"}) {
        write("wide.zublesson", text("Wide", width));
        auto* const x = (lesson*)lesson_open("wide.zublesson", id(), 1);
        ASSERT_TRUE(x && x->workpatcher) << width;
        const Watch there(x);
        tell(std::string("a lesson") + width, x);
        // The lesson may go along with its patcher, perhaps only once put-off work has run. Hence
        // it isn't touched from here on, and the watch is asked after the step is told.
        object_free(x->workpatcher);
        tell("closes", nullptr);
        EXPECT_FALSE(there) << width; // nobody lists it
    }

    // Two files of one name are two lessons.
    write("one/same.zublesson", text("One", ""));
    write("two/same.zublesson", text("Two", ""));
    auto* const one = (lesson*)lesson_open("same.zublesson", id("one"), 1);
    auto* const two = (lesson*)lesson_open("same.zublesson", id("two"), 1);
    ASSERT_TRUE(one && two && one != two);
    tell("one of two", one);
    tell("the other", two);
    // Name and folder together find the lesson that is already open, so no second one is made.
    EXPECT_EQ(lesson_open("same.zublesson", id("one"), 1), one);
    tell("the first one again", nullptr);
    lesson_addevent(two, 1);
    tell("the other is completed", two);
    // Told right after the other one, so a state kept by file name alone would show up here.
    tell("but not the first", one);
    object_free(two->workview); // its patcher may go on without it
    tell("without its window", two);
    lesson_show(two);
    tell("shown again", nullptr);
    object_free(two->workpatcher);
    tell("the other closes", nullptr);

    EXPECT_FALSE(keeps_something([&] { lesson_open("same.zublesson", id("one"), 1); }, 10));
    // The openings just repeated may have sent messages; these are dropped so that they don't land
    // in the next step.
    settle();
    told.clear();

    // One that is listed no more goes with its patcher.
    lessonbrowser_freelessons();
    // Fills the emptied list from one folder, which holds a single lesson file. The lesson opened
    // from the other folder stays open meanwhile, and its pointer is used again at the end.
    lesson_checkfolder(id("two"));
    ASSERT_EQ(lessons_listed().size(), 1u);
    {
        lesson* const listed = lessons_listed()[0];
        lesson_show(listed);
        settle();
        const Watch there(listed);
        // Forgetting the list must not free a lesson whose patcher is open; that patcher now is
        // what keeps it.
        lessonbrowser_freelessons();
        ASSERT_TRUE(there && listed->workpatcher);
        object_free(listed->workpatcher);
        tell("one of a list that is forgotten closes", nullptr);
        EXPECT_FALSE(there);
    }

    // Links and what comes back after a crash may name anything.
    _jpatcher* const back = new_patcher(R"({"rect": [50, 50, 600, 400]})");
    atom words[3];
    const auto open = [&](const std::string& step, long count, const atom& first) {
        words[0] = first;
        zub_openlesson(nullptr, nullptr, count, words);
        tell("open " + step, nullptr);
    };
    // The word is a proper file name, but the count of 0 says there are no words, so the count has
    // to be heeded first.
    open("nothing", 0, symbol_atom("same.zublesson"));
    open("a number", 1, long_atom(5));
    open("what isn't there", 1, symbol_atom("gone.zublesson"));
    const auto resume = [&](const std::string& step, long count, const char* file,
                            symbol* patcher) {
        // Unlike opening, resuming gets the file with its whole path, then the id of the patcher
        // to go on in, then a step. With a count of 2 the step is there but not counted.
        words[0] = symbol_atom((folder / file).c_str());
        atom_setsym(words + 1, patcher);
        atom_setlong(words + 2, 0);
        zub_resumelesson(nullptr, nullptr, count, words);
        tell("resume " + step, nullptr);
        say("  lesson " + quoted(peek_record<patcherlesson>(back).title));
    };
    resume("without a step", 2, "two/same.zublesson", jpatcher_patcherid(back));
    resume("in no patcher", 3, "two/same.zublesson", "none"_sym);
    resume("one that is open", 3, "one/same.zublesson", jpatcher_patcherid(back));
    resume("the other", 3, "two/same.zublesson", jpatcher_patcherid(back));
    // Serves only as a key: file name and folder are set, the rest is zero. If nothing is found,
    // the null is told like any step without a lesson.
    lesson sought{};
    sought.filename = "same.zublesson"_sym;
    sought.folder = id("two");
    tell("it", lesson_inprogress(&sought));
    object_free(back);
    object_free(one->workpatcher);
    tell("all close", nullptr);
    // The test folder's path is replaced, so that the stored text doesn't depend on where the test
    // runs.
    expect_stored("tests/browser/lessons/opened.txt", replaced(all, folder.string(), "..."));
}

// All are read again when a package comes or goes.
TEST_F(LessonFiles, LeaveNothingBehind) {
    // Text under a picture's name, so loading the cover is tried on a file that can't be decoded,
    // and that path too must leave nothing behind.
    write("c.png", "no picture");
    write("film.zublesson", R"({"metadata": {"title": "Film", "topics": ["Sound", "Time"]},
        "files": {"movie": "bell.mp4", "coverimage": "c.png"},
        "steps": [{"description": "first"}, {"start": 301600}]})");
    // The files are written once beforehand; what is repeated is a lesson's whole life, from
    // opening through cover and topics to freeing.
    EXPECT_FALSE(keeps_something(
        [this] {
            auto* const x = (lesson*)lesson_open("film.zublesson", id(), 0);
            lesson_loadcover(x);
            lesson_topics(x);
            object_free(x);
        },
        20));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
