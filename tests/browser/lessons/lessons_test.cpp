/*
 * Runs lessons through their whole life: reading the lesson text, listing and sorting lessons,
 * playing a film or paging through HTML, resuming after a crash, and closing. A test writes its
 * lesson into a temporary folder, opens it, acts on the boxes of the player's patcher, and then
 * reads the outcome from the fake film state, the record on the work patcher, or a stored text.
 * Player and list work is deferred, so actions are followed by settle() before the checks that
 * depend on it. The list of lessons, the film state and the package paths are shared by the whole
 * process, so tests reset them before use or put them back. Freeing the work patcher ends a shown
 * lesson together with its player, while a lesson opened without being shown is freed by the test.
 */
#include "app/settings/preferences.h"
#include "browser/lessons/lesson.h"
#include "browser/lessons/registry.h"
#include "browser/windows/lessonplayer/player.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "packages/packagelist.h"
#include "patcher/functions.h"
#include "patcher/outputlevel.h"
#include "patcher/views/helpandlessons.h"
#include "platform/desktop.h"
#include "tests/browser/support/film.h"
#include "tests/browser/support/language.h"
#include "tests/browser/support/windowstory.h"
#include "tests/externals/support/externals.h"
#include "tests/painted/components.h"
#include "tests/support/folder.h"
#include "tests/support/keptdesktop.h"
#include "tests/support/stored.h"
#include "tests/support/texts.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "tests/web/support/fakeengine.h"
#include "view/canvas/PatcherComponent.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/menu.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systime.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <map>
#include <tuple>

namespace {

class Lessons : public ViewTest, public TestFolder {
protected:
    // The base class sets up first. The small patcher written afterwards is the one that most
    // lessons here name as their start_patcher, and it must exist before such a lesson is shown.
    void SetUp() override {
        ViewTest::SetUp();
        write("start.zubpat", R"({"patcher": {"fileversion": 1, "rect": [50, 50, 600, 400]}})");
    }
    // Writes the text anew on each call, then opens it by name within the test's folder. A nonzero
    // show also brings up the player and the work patcher. The result is null when the text can't
    // be read as a lesson.
    lesson* open(const std::string& name, const std::string& text, long show = 0) const {
        write(name, text);
        return (lesson*)lesson_open(name.c_str(), id(), show);
    }
    // The film class has to be registered before the lesson opens, since the player makes a film
    // box. The film state outlives a test, so it is put back to position 0 and paused here.
    lesson* open_film() const {
        make_filmclass();
        s_film = {0, false};
        return open("film.zublesson", film_text, 1);
    }
    // The first step names no start and so begins at 0. The second begins at 301600 ms, which the
    // tests expect at position 0.4, so they take the film to be 301600 / 0.4 = 754000 ms long.
    static constexpr char film_text[] = R"({"metadata": {"title": "Film", "id": "film"},
        "files": {"start_patcher": "start.zubpat", "movie": "bell.mp4"},
        "steps": [{"description": "first"}, {"start": 301600, "description": "second"}]})";
    // Goes from the lesson's window to its view and on to the patcher that holds the buttons. The
    // window must exist: it is null for a lesson that was opened without being shown.
    static object* player_patcher(const lesson* x) {
        return (object*)((_patcherview*)object_attr_getobj(x->window, "view"_sym))->patcher;
    }
    // What was put off is done, and the film goes on for so long.
    void settle(double milliseconds = 0) {
        // One pass isn't enough, because work that is run may put off more work. The time is split
        // over the passes, so settle(500) makes five steps of 100 ms with the queue and the
        // messages served after each. With 0 the queue is still served five times.
        for (int i = 0; i < 5; ++i) {
            pass_time(milliseconds / 5);
            sched_dequeue();
            handle_messages();
        }
    }
    // A player's button, by its drawing.
    static _jbox* button(void* patcher, const symbol* drawing) {
        for (_jbox* box = jpatcher_get_firstobject(patcher); box; box = jbox_get_nextobject(box))
            if (object_classname(box) == "svgcolor"_sym &&
                object_attr_getsym(box, "filename"_sym) == drawing)
                return box;
        // Marks the test as failed but doesn't end it, so the caller still gets a null pointer and
        // has to check for it.
        ADD_FAILURE() << "no button " << drawing->name;
        return nullptr;
    }
    // Gives the first box of that class in the patcher's order, or null when the patcher is empty
    // or has none.
    static _jbox* box_ofclass(void* patcher, const symbol* name) {
        _jbox* box = jpatcher_get_firstobject(patcher);
        while (box && object_classname(box) != name)
            box = jbox_get_nextobject(box);
        return box;
    }
    // The button is looked up anew for each click, by the drawing it shows at that moment. A film
    // that plays shows another drawing than one that is paused, so a click on the wrong one fails
    // in button(). The mouse-up message alone sets the button off.
    void click(const lesson* x, const symbol* drawing) {
        if (_jbox* const found = button(player_patcher(x), drawing))
            object_notify(found, "mouseup"_sym, nullptr);
        settle();
    }
};

} // namespace

TEST_F(Lessons, AreReadWithWhatTheirFileLeavesOut) {
    // Times come in several forms. The text "1:02:50" is 1 minute, 2 seconds and 50 hundredths, or
    // 62500 ms. The text "90" is 90 minutes, or 5400000 ms, and a plain number is already in
    // milliseconds. A list is no time and gives 0.
    lesson* const x = open("first steps.zublesson", R"({"metadata": {"level": "expert"},
        "steps": [{"start": "1:02:50", "name": "a.html"}, {"start": "90"}, {"start": 5400500.5,
                   "stop": "0:1", "number": 7, "comment": "c"}, {"start": [1, 2]}]})");
    ASSERT_NE(x, nullptr);
    // Without a title in the metadata, the file name without its ending serves as one.
    EXPECT_STREQ(x->title->name, "first steps");
    // "expert" isn't a level that is known here, and the lesson falls back to level 0 instead of
    // being refused.
    EXPECT_EQ(x->level, 0);
    EXPECT_STREQ(x->description, "");
    ASSERT_EQ(x->stepcount, 4);
    // A step without a stop ends where the next begins, so step 0 stops at 5400000. The last has
    // no next and gets -1. A missing number is the index plus one, as 4 for the last step. A given
    // stop is kept even when it lies before the start, as 1000 does in step 2.
    const struct {
        double start, stop;
        int64_t number;
    } expected[] = {
        {62'500, 5'400'000, 1}, {5'400'000, 5'400'500.5, 2}, {5'400'500.5, 1'000, 7}, {0, -1, 4}};
    for (int i = 0; i < 4; ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(x->steps[i].start, expected[i].start);
        EXPECT_EQ(x->steps[i].stop, expected[i].stop);
        EXPECT_EQ(x->steps[i].number, expected[i].number);
    }
    EXPECT_STREQ(x->steps[0].name->name, "a.html");
    EXPECT_STREQ(x->steps[2].comment, "c");
    object_free(x);

    // The brace is never closed, so this isn't valid JSON. Opening gives null and posts a message
    // that names the file.
    EXPECT_EQ(open("broken.zublesson", "{"), nullptr);
    EXPECT_NE(posted().find("lesson broken.zublesson: can't open"), std::string::npos);
}

TEST_F(Lessons, StandInTheirOrderWhateverWayTheyAreFound) {
    // Each lesson gets the topic "T" and its own title as a second topic, which the count of
    // topics below relies on.
    const auto text = [](const char* title, int sequence) {
        return std::string(R"({"metadata": {"title": ")") + title + R"(", "topics": ["T", ")" +
               title + R"("], "sequence": )" + std::to_string(sequence) + "}}";
    };
    write("pack/a.zublesson", text("beta", -1));
    // Lies one folder deeper and has a further ending behind .zublesson. It is expected in the
    // list all the same.
    write("pack/in/b.zublesson.old", text("Alpha", -1));
    write("pack/in/c.zublesson", text("last", 2));
    write("pack/d.zublesson", text("first", 0));
    // The link leads back to the folder that contains it. A search that followed it without
    // noticing would go round in circles or list the same lessons again.
    std::filesystem::create_directory_symlink(folder / "pack", folder / "pack/in/again");
    // Drops what earlier tests left in the shared list. Otherwise their lessons would stand among
    // the four expected here.
    lessonbrowser_freelessons();
    lesson_checkfolder(id("pack"));
    std::string titles;
    for (const lesson* const each : lessons_listed())
        titles += std::string(each->title->name) + " ";
    // The sequence number decides first: the two with -1, then 0, then 2. Among equal numbers the
    // title decides, not the file name, so Alpha from b.zublesson.old stands before beta from
    // a.zublesson.
    EXPECT_EQ(titles, "Alpha beta first last ");
    long count = 0;
    symbol** topics = nullptr;
    lesson_gettopics(&count, &topics);
    // Four lessons with two topics make eight entries, but "T" is counted once, which leaves "T"
    // and four titles. The array belongs to the caller and is freed here.
    EXPECT_EQ(count, 5);
    sysmem_freeptr(topics);
    lessonbrowser_freelessons();
}

// What a package brings is marked until the program has ended once.
TEST_F(Lessons, AreNewUntilTheNextStart) {
    // The known lessons are kept in the preferences, so there must be a dictionary for them. One
    // that exists already is left as it is.
    if (!simpleprefs_dictionary())
        simpleprefs_init();
    const auto write_lesson = [this](const char* name, const char* metadata) {
        write(std::string("program/Two Songs/lessons/") + name,
              std::string(R"({"metadata": {)") + metadata + "}}");
    };
    // Empties the list first, so that the next look at it searches the packages again and works
    // out anew which lessons are new. Without that, a lesson written in between wouldn't appear.
    const auto listed = [] {
        lessonbrowser_freelessons();
        std::string all;
        for (const lesson* const each : lessons_listed())
            all += std::string(each->title->name) + (each->isnew ? " (new), " : ", ");
        return all;
    };
    // For this test the folder "program" is the one place where packages are looked for. The old
    // values are kept for the end, since later tests in the same process use them too.
    const std::vector<t_pathid> before = std::exchange(package_paths, {id("program")});
    const t_pathid shipped = std::exchange(package_path_vx9, id("program")),
                   beside = std::exchange(package_path_app, id("program"));
    write_lesson("b.zublesson", R"("title": "Low notes", "sequence": 1, "id": "low notes")");
    write_lesson("a.zublesson", R"("title": "High notes", "sequence": 2, "id": "high")");
    write_lesson("d.zublesson", R"("title": "Nameless", "sequence": 3)"); // nobody can know it
    // The paths above take effect once the search path is built from them, here and again after
    // they are put back.
    packages_path_build();
    EXPECT_EQ(listed(), "Low notes (new), High notes (new), Nameless (new), ");
    // Listing twice gives the same marks: looking at a lesson doesn't make it known, only saving
    // does.
    EXPECT_EQ(listed(), "Low notes (new), High notes (new), Nameless (new), ");
    lessonbrowser_saveknownlessons();
    // Written after the first save, so its id isn't among the saved ones. It is the only lesson
    // with an id that is new in the next list, and the second save makes it known as well.
    write_lesson("c.zublesson", R"("title": "Rests", "sequence": 0, "id": "rests")");
    EXPECT_EQ(listed(), "Rests (new), Low notes, High notes, Nameless (new), ");
    lessonbrowser_saveknownlessons();
    EXPECT_EQ(listed(), "Rests, Low notes, High notes, Nameless (new), ");
    // The checks above are EXPECTs, which go on after a failure, so these lines are reached. An
    // ASSERT would leave the test before the paths are put back.
    package_paths = before;
    package_path_vx9 = shipped;
    package_path_app = beside;
    packages_path_build();
    lessonbrowser_freelessons();
}

TEST_F(Lessons, PlayTheirFilmStepByStep) {
    if (!runs_on_display())
        return;
    lesson* const x = open_film();
    ASSERT_NE(x, nullptr);
    ASSERT_NE(x->window, nullptr);
    long state = 0;
    lesson_status(x, nullptr, &state);
    EXPECT_EQ(state, LESSON_INPROGRESS);
    EXPECT_EQ(lesson_open("film.zublesson", id(), 1), x); // which comes to the front

    settle();
    // The film starts with a click and not when the lesson opens, because open_film() leaves it
    // paused.
    click(x, "roundplay.svg"_sym);
    EXPECT_TRUE(s_film.plays);
    settle(500);
    EXPECT_TRUE(s_film.plays);
    // The test moves the film itself instead of waiting for it. The player notices the position
    // during the next settle() and stops, because 0.41 lies beyond the end of the first step.
    s_film.position = 0.41; // the first step ends at 0.4
    settle(500);
    EXPECT_FALSE(s_film.plays);
    click(x, "roundplay.svg"_sym); // goes on with the next
    EXPECT_TRUE(s_film.plays);
    // Playing starts at the beginning of the second step and not at 0.41, where the film was
    // stopped.
    EXPECT_EQ(s_film.position, 0.4);
    // The second step runs from 0.4 to 1, so a quarter of it is 0.15 and ends at 0.55. Beyond
    // that, rewind goes back to the start of the same step. The next rewind comes near the start
    // and goes to the step before, at 0.
    s_film.position = 0.6; // more than a quarter of the step
    settle(500);
    click(x, "rewind.svg"_sym);
    EXPECT_EQ(s_film.position, 0.4);
    settle(500);
    click(x, "rewind.svg"_sym);
    EXPECT_EQ(s_film.position, 0);
    lesson_status(x, nullptr, &state);
    EXPECT_EQ(state, LESSON_COMPLETED); // its last step was reached, whatever comes then
    object_free(x->workpatcher);        // the player and the lesson go with it
    settle();
}

// The learner drags the knob, and what plays goes on from there.
TEST_F(Lessons, FollowTheKnobBelowTheirFilm) {
    if (!runs_on_display())
        return;
    const lesson* const x = open_film();
    ASSERT_TRUE(x && x->window);
    settle();
    auto* const view = (_patcherview*)object_attr_getobj(x->window, "view"_sym);
    const _jbox* const knob = box_ofclass(view->patcher, "scrubber"_sym);
    ASSERT_NE(knob, nullptr);
    const _rect place = knob->patching_rect;
    // The knob's middle can't reach the edges of its box: 3.5 are left free on either side. In a
    // box 107 wide, 0.2 of the way is 3.5 + 0.2 * 100 = 23.5 from the left.
    const auto at = [&](double part) { return place.x + 3.5 + part * (place.width - 7); };
    const double y = place.y + place.height / 2;
    // Reads the record on the work patcher at each call, so it tells the step of that moment.
    // Steps count from 0 there.
    const auto step = [=] { return peek_record<patcherlesson>(x->workpatcher).step; };
    click(x, "roundplay.svg"_sym);
    // Holding the knob pauses the film and moves it at once. That it was playing has to be
    // remembered, since letting go makes it play on.
    press(view, at(0.2), y);
    EXPECT_FALSE(s_film.plays);
    EXPECT_NEAR(s_film.position, 0.2, 0.01);
    drag(view, at(0.7), y);
    EXPECT_NEAR(s_film.position, 0.7, 0.01);
    // The step follows the knob while it is still held: 0.7 lies beyond 0.4, where the second step
    // begins. Let go at 0.3, it is the first step again.
    EXPECT_EQ(step(), 1);
    // Time that passes while the knob is held must not start the film again.
    settle(500);
    EXPECT_FALSE(s_film.plays);
    release(view, at(0.3), y);
    EXPECT_NEAR(s_film.position, 0.3, 0.01);
    EXPECT_TRUE(s_film.plays);
    settle();
    EXPECT_EQ(step(), 0);

    // Unless it should stop behind each step, it plays on into the next.
    object_handlecommand(x->window, "autostop"_sym, 0, nullptr, nullptr);
    s_film.position = 0.41;
    settle(500);
    EXPECT_TRUE(s_film.plays);
    EXPECT_EQ(step(), 1);
    object_free(x->workpatcher);
    settle();
}

TEST_F(Lessons, AskAtTheirEndWhatBecomesOfTheWork) {
    if (!runs_on_display())
        return;
    load_external("textbutton");
    const KeptDesktop desktop;
    // The function put into g_desktop is a plain pointer, so its lambda can't capture a local
    // variable. A static one can be reached without capture, but it keeps its value between runs
    // and is therefore cleared.
    static std::string s_proposed;
    s_proposed.clear();
    g_desktop.savefile = [](char*, short*, uint32_t*, const uint32_t*, long, short,
                            const char* proposed, const char*, const char*, long) -> long {
        s_proposed = proposed ? proposed : "";
        return 1; // cancelled
    };
    const lesson* const x = open_film();
    ASSERT_TRUE(x && x->window);
    settle();
    // Kept apart from x, because the lesson goes together with its patcher and x can't be read at
    // the end of the test.
    void* const patcher = x->workpatcher;
    // A second description card for the same view, made by hand with step 7. It shows that a new
    // card takes the place of the old one instead of being laid over it.
    void* const another =
        object_new("nobox"_sym, "lessondesc"_sym, x->workview, nullptr, 7L, "do this", 0L);
    ASSERT_NE(another, nullptr);
    EXPECT_EQ(object_attr_getlong(another, "step"_sym), 7);
    EXPECT_NE(object_method(another, "isvisible"_sym), nullptr);
    // Counts the views of all open patchers. Replacing a card leaves the sum as it was, while a
    // card that was added without removing the other would raise it by one.
    const auto views = [&] {
        long count = 0;
        jpatcher_each([&](_jpatcher* each) {
            for (void* view = jpatcher_get_firstview(each); view;
                 view = patcherview_get_nextview(view))
                ++count;
        });
        return count;
    };
    const long before = views();
    object_method(another, "vis"_sym); // in place of the one that shows it
    EXPECT_EQ(views(), before);
    object_free(another);
    // On the card over the patcher.
    const auto press_button = [this](const char* label) {
        _jbox* found = nullptr;
        jpatcher_each([&](_jpatcher* each) {
            for (_jbox* box = jpatcher_get_firstobject(each); box; box = jbox_get_nextobject(box))
                if (object_classname(box) == "textbutton"_sym &&
                    object_attr_getsym(box, "text"_sym) == gensym(label))
                    found = box;
        });
        // An ASSERT in a lambda leaves just the lambda. When no button is found, the press is
        // skipped and the test goes on as failed.
        ASSERT_NE(found, nullptr) << label;
        object_notify(found, "mousedown"_sym, nullptr);
        settle();
    };
    // Goes to the last step and makes sure that the film plays, since the end has to be reached by
    // playing. The play button is clicked only when the film is paused, because a playing one
    // doesn't show that drawing.
    const auto reach_end = [&] {
        click(x, "ffwd.svg"_sym);
        if (!s_film.plays)
            click(x, "roundplay.svg"_sym);
        s_film.position = 0.9999;
        settle(500);
        EXPECT_FALSE(s_film.plays);
    };
    reach_end();
    press_button("Save");
    // The save dialog was opened with a name to propose. It answers as cancelled, and the card
    // must still be there for the next button.
    EXPECT_NE(s_proposed, "");
    press_button("Replay");
    EXPECT_EQ(s_film.position, 0);
    EXPECT_TRUE(s_film.plays);
    reach_end();
    press_button("Close");
    symbol *space = nullptr, *name = nullptr;
    // A nonzero result means that no registered object has this address any more.
    EXPECT_NE(object_findregisteredbyptr(&space, &name, patcher), 0); // it has gone
}

TEST_F(Lessons, ShrinkTheirFilmWhereThereIsNoRoomBelow) {
    if (!runs_on_display())
        return;
    make_filmclass();
    // The lesson has no start patcher and isn't shown. Its player is made by hand instead, so that
    // the test can set the size of the window.
    lesson* const x = open("film.zublesson", R"({"metadata": {"title": "Film"},
        "files": {"movie": "bell.mp4"}, "steps": [{"description": "first"}]})");
    ASSERT_NE(x, nullptr);
    auto* const player = (object*)object_new("nobox"_sym, "lessonwindow"_sym, x, nullptr);
    ASSERT_NE(player, nullptr);
    auto* const view = (_patcherview*)object_attr_getobj(player, "view"_sym);
    ASSERT_NE(view, nullptr);
    // With 36 above it, the film gets 224 by 126, which is 16 to 9. It is narrower than the
    // window's 300 so that the buttons fit below: they start at 36 + 126 + 24 = 186 and end at
    // 228, within the height of 260.
    const _rect place{100, 100, 300, 260};
    patcherview_set_rect(view, &place);
    settle();
    _jbox *const shown = box_ofclass(view->patcher, "imovie"_sym), *const play =
                                                                       button(view->patcher,
                                                                              "roundplay.svg"_sym);
    ASSERT_TRUE(shown && play);
    const auto place_of = [](const _jbox* box) {
        const _rect& r = box->patching_rect;
        return std::array{r.x, r.y, r.width, r.height};
    };
    EXPECT_EQ(place_of(shown), (std::array<double, 4>{0, 36, 224, 126}));
    EXPECT_EQ(place_of(play), (std::array<double, 4>{50, 186, 42, 42}));
    // The film now tells a size of 640 by 0. A height of 0 gives no proportion to scale by, and
    // the box is expected to be 100 wide with its height kept.
    atom size[2]; // which it doesn't know yet
    atom_setlong(size, 640);
    atom_setlong(size + 1, 0);
    object_attr_setvalueof(shown, "moviedim"_sym, 2, size);
    // One wider than before, so that the view really changes its size and the boxes are laid out
    // again with the new film size.
    const _rect wider{100, 100, 301, 260};
    patcherview_set_rect(view, &wider);
    settle();
    EXPECT_EQ(place_of(shown), (std::array<double, 4>{0, 36, 100, 126}));
    // The player is made from the lesson and is closed first. The lesson was never shown, so it
    // doesn't go with a patcher and is freed by the test.
    object_free(view->patcher);
    settle();
    object_free(x);
}

TEST_F(Lessons, GetTheWidthThatTheirPagesNeed) {
    if (!runs_on_display())
        return;
    const lesson* const x = open("wide.zublesson", R"({"metadata": {"title": "Wide",
        "minwidth": 650}, "files": {"start_patcher": "start.zubpat"}})",
                                 1);
    ASSERT_TRUE(x && x->workview);
    settle();
    // The page in the sidebar beside the work patcher is the player. The minwidth of 650 is a
    // lower bound, so the page may be wider but not narrower.
    const _patcherview* const page = x->workview->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    EXPECT_GE(page->canvas->getWidth(), 650);
    object_free(x->workpatcher);
    settle();
}

TEST_F(Lessons, BeginWithTheirFirstPageWhenNoneLeadsIn) {
    if (!runs_on_display())
        return;
    // The first round has no intro page and starts at step 0. The second adds one, and the record
    // then says -1, which stands before the first step.
    for (const char* const intro : {"", R"(, "htmlintro": "in.html")"}) {
        lesson* const x =
            open("pages.zublesson",
                 std::string(R"({"metadata": {"title": "Pages"},
            "files": {"start_patcher": "start.zubpat", "html": ".")") +
                     intro + R"(}, "steps": [{"name": "a.html"}, {"name": "b.html"}]})",
                 1);
        ASSERT_TRUE(x && x->workpatcher);
        settle();
        const patcherlesson known = peek_record<patcherlesson>(x->workpatcher);
        EXPECT_NE(known.file, nullptr);
        EXPECT_EQ(known.step, *intro ? -1 : 0);
        // Both rounds use the same file name. Opening a lesson that is still open gives back the
        // same lesson, so it has to be closed before the changed text is read.
        object_free(x->workpatcher);
        settle();
    }
}

TEST_F(Lessons, TellWhatStandsInTheirList) {
    if (!runs_on_display())
        return;
    // Alpha names an estimated time, which the list is expected to add to the description as "(5
    // minutes)".
    write("pack/a.zublesson", R"({"metadata": {"title": "Alpha", "description": "All of it",
        "estimated_time": 5}})");
    write("pack/b.zublesson", R"({"metadata": {"title": "Beta", "sequence": 1}})");
    lessonbrowser_freelessons();
    lesson_checkfolder(id("pack"));
    // The list is made without a patcher view to stand beside, and its own view is requested
    // afterwards. The boxes can be looked up once that view exists.
    auto* const browser = (object*)object_new("nobox"_sym, "lessonbrowser"_sym, nullptr);
    auto* const view = (_patcherview*)object_method(browser, "makepatcherview"_sym, 1L);
    ASSERT_NE(view, nullptr);
    object_method(browser, "refresh"_sym);
    _jbox* const list = box_ofclass(view->patcher, "lessonlist"_sym);
    ASSERT_NE(list, nullptr);
    long count = 0, state = -1;
    object_method(list, "getitemcount"_sym, &count);
    EXPECT_EQ(count, 2);
    t_jsurface* cover = nullptr;
    const char *title = "", *description = "", *status = "", *date = "";
    char isnew = 0;
    // Passes the addresses of the variables above, which keep their values between calls. That is
    // how the check for rows that don't exist works.
    const auto ask = [&](long row) {
        object_method(list, "getitem"_sym, row, &cover, &title, &description, &status, &date,
                      &state, &isnew);
    };
    ask(0);
    EXPECT_STREQ(title, "Alpha");
    EXPECT_STREQ(description, "All of it (5 minutes)");
    EXPECT_STREQ(status, "Not Started");
    EXPECT_STREQ(date, "");
    EXPECT_EQ(state, LESSON_TODO);
    // One below the first row and one behind the last. Such a row must leave the variables
    // untouched, so the title is still the one from row 0.
    for (const long none : {-1L, 2L}) {
        ask(none);
        EXPECT_STREQ(title, "Alpha");
    }
    const _rect place{0, 0, 400, 600};
    patcherview_set_rect(view, &place);
    {
        // Gives the canvas a window for as long as this block lasts. It ends before the browser
        // and its view are freed.
        ListWindow around(*view->canvas, 400, 600);
        const int top = (int)list->patching_rect.y;
        for (const long row : {0L, 1L}) {
            // Reads what was painted so far and drops it, so that the next reading contains
            // nothing but the row.
            repainted(*view->canvas);
            object_method(list, "repaintrow"_sym, row);
            // A row is 100 high and as wide as the view. Row 1 is expected at the top of the list
            // plus 100, and nothing else may be painted anew.
            EXPECT_EQ(repainted(*view->canvas),
                      "    painted anew at 0 " + std::to_string(top + row * 100) + " 400 100\n");
        }
    }
    object_free(browser);
    settle();
    lessonbrowser_freelessons();
}

// A square for each stands above, by level. A list of one topic or of all lies below.
TEST_F(Lessons, OpenWhereTheyAreClicked) {
    if (!runs_on_display())
        return;
    load_theme("default.zubtheme");
    load_external("umenu");
    const auto text = [](const char* title, const char* level, const char* topic) {
        return std::string(R"({"metadata": {"title": ")") + title + R"(", "level": ")" + level +
               R"(", "topics": [")" + topic +
               R"("], "sequence": -1, "estimated_time": 7}, "files": {"start_patcher": "start.zubpat"}, "steps": []})";
    };
    // A lesson's files are looked for beside the lesson, so those in pack need their own copy of
    // the start patcher.
    write("pack/start.zubpat", read("start.zubpat"));
    write("pack/a.zublesson", text("Alpha", "intro", "Sound"));
    write("pack/b.zublesson", text("Beta", "advanced", "Video"));
    write("pack/c.zublesson", text("Gamma", "advanced", "Sound"));
    lessonbrowser_freelessons();
    lesson_checkfolder(id("pack"));
    auto* const browser = (object*)object_new("nobox"_sym, "lessonbrowser"_sym, nullptr);
    auto* const view = (_patcherview*)object_method(browser, "makepatcherview"_sym, 1L);
    ASSERT_NE(view, nullptr);
    const _rect place{0, 0, 400, 600};
    patcherview_set_rect(view, &place);
    object_method(browser, "refresh"_sym);
    _jbox *const list = box_ofclass(view->patcher, "lessonlist"_sym), *const topics =
                                                                          box_ofclass(view->patcher,
                                                                                      "umenu"_sym);
    ASSERT_TRUE(list && topics);
    // Asks the list for its count and then for each row, so the result tells both which lessons
    // are shown and in what order.
    const auto rows = [=] {
        std::string titles;
        long count = 0;
        object_method(list, "getitemcount"_sym, &count);
        for (long row = 0; row < count; ++row) {
            t_jsurface* cover = nullptr;
            const char *title = "", *description = "", *status = "", *date = "";
            long state = 0;
            char isnew = 0;
            object_method(list, "getitem"_sym, row, &cover, &title, &description, &status, &date,
                          &state, &isnew);
            titles += std::string(title) + " ";
        }
        return titles;
    };
    const auto choose = [=](long item) {
        atom a;
        atom_setlong(&a, item);
        object_method_typed(topics, "int"_sym, 1, &a, nullptr);
    };
    EXPECT_EQ(rows(), "Alpha Beta Gamma ");
    // Item 0 of the menu stands for all lessons, 1 is Sound and 2 is Video. Choosing 0 at the end
    // matters, because the row clicked further below counts within the full list.
    choose(1);
    EXPECT_EQ(rows(), "Alpha Gamma ");
    choose(2);
    EXPECT_EQ(rows(), "Beta ");
    choose(0);
    EXPECT_EQ(rows(), "Alpha Beta Gamma ");

    // A lesson has a work patcher only while it is open. The title is copied before the patcher is
    // freed, and the loop ends at once, so that nothing is read from the lesson afterwards.
    const auto opened = [] { // and closes it again
        std::string titles;
        for (const lesson* const each : lessons_listed())
            if (each->workpatcher) {
                titles += each->title->name;
                object_free(each->workpatcher);
                break;
            }
        return titles;
    };
    std::vector<_jbox*> bars; // of the levels that have lessons, from the top
    for (_jbox* box = jpatcher_get_firstobject(view->patcher); box; box = jbox_get_nextobject(box))
        if (object_classname(box) == "rectbar"_sym && !jbox_get_hidden(box))
            bars.push_back(box);
    ASSERT_EQ(bars.size(), 2u);
    // The order of boxes in a patcher says nothing about where they stand, so they are sorted by
    // height. The first is then the bar for "intro" and the second the bar for "advanced".
    std::sort(bars.begin(), bars.end(), [](const _jbox* a, const _jbox* b) {
        return a->patching_rect.y < b->patching_rect.y;
    });
    const _rect second = bars[1]->patching_rect;
    const int before = juce::Desktop::getInstance().getNumComponents();
    // The squares follow each other at a distance of 21, and 8 leads into the square. 21 + 8 = 29
    // therefore points at the second lesson of the level, which is Gamma after Beta.
    move(view, second.x + 21 + 8, second.y + 8);
    EXPECT_EQ(juce::Desktop::getInstance().getNumComponents(), before + 1); // says which it is
    std::string bubble;
    // There is one component more than before, so the last index is before itself and the loop
    // includes it. The bubble is known by the time it names.
    for (int i = 0; i <= before; ++i)
        if (const std::string text = shown(*juce::Desktop::getInstance().getComponent(i));
            text.find("7 minutes") != text.npos)
            bubble = drawing_of(*juce::Desktop::getInstance().getComponent(i));
    // Looks at the components afresh on each try, and goes by whether a bubble can still be seen,
    // since the component itself may outlive its hiding.
    EXPECT_TRUE(wait_until([=] { // it goes by itself
        const juce::Desktop& desktop = juce::Desktop::getInstance();
        int seen = 0;
        for (int i = desktop.getNumComponents(); --i >= 0;)
            seen += dynamic_cast<juce::BubbleComponent*>(desktop.getComponent(i)) &&
                    desktop.getComponent(i)->isVisible();
        return !seen;
    }));
    expect_stored("tests/browser/lessons/bubble.txt", bubble);
    press(view, second.x + 21 + 8, second.y + 8);
    release(view, second.x + 21 + 8, second.y + 8);
    settle();
    EXPECT_EQ(juce::Desktop::getInstance().getNumComponents() > before, true);
    EXPECT_EQ(opened(), "Gamma");
    settle();
    // Row 1 of the full list is Beta. The message is sent directly here, and the clicks with the
    // mouse follow below.
    object_method(list, "itemclicked"_sym, 1L);
    settle();
    EXPECT_EQ(opened(), "Beta");
    // From here on this variable hides the function shown() that was used above.
    juce::Component* shown = nullptr;
    object_method(view, "getcontainedcomponent"_sym, list, &shown);
    ASSERT_NE(shown, nullptr);
    // The component needs a window of its own before it can be clicked. The canvas is taken off
    // the desktop again before the browser is freed.
    view->canvas->addToDesktop(0);
    view->canvas->setVisible(true);
    // The point at 30, 30 lies in the first row, which is Alpha. A click with the right button
    // must open nothing. The click function is the global one, since the fixture has its own
    // click() for buttons.
    for (const bool right : {true, false}) {
        ::click(*shown, {30, 30},
                right ? juce::ModifierKeys::rightButtonModifier
                      : juce::ModifierKeys::leftButtonModifier);
        settle();
        EXPECT_EQ(opened(), right ? "" : "Alpha");
        settle();
    }
    view->canvas->removeFromDesktop();
    settle();
    object_free(browser);
    settle();
    lessonbrowser_freelessons();
}

TEST_F(Lessons, OfAnotherTopicAreShownFromTheFirst) {
    if (!runs_on_display())
        return;
    load_external("umenu");
    // Four lessons are about Sound and two about Video. The four rows of Sound need 400, which is
    // more than the list can show at once. A position of 0 after the choice therefore comes from
    // scrolling back and not from a list that has become too short to scroll.
    for (const char name : {'a', 'b', 'c', 'd', 'e', 'f'})
        write(std::string("pack/") + name + ".zublesson",
              std::string(R"({"metadata": {"topics": [")") + (name < 'e' ? "Sound" : "Video") +
                  "\"]}}");
    lessonbrowser_freelessons();
    lesson_checkfolder(id("pack"));
    auto* const browser = (object*)object_new("nobox"_sym, "lessonbrowser"_sym, nullptr);
    auto* const view = (_patcherview*)object_method(browser, "makepatcherview"_sym, 1L);
    ASSERT_NE(view, nullptr);
    object_method(browser, "refresh"_sym);
    _jbox* const topics = box_ofclass(view->patcher, "umenu"_sym);
    ASSERT_NE(topics, nullptr);
    const _rect place{0, 0, 400, 350}; // two rows and a half
    patcherview_set_rect(view, &place);
    {
        const ListWindow around(*view->canvas, 400, 350);
        auto* const list = find_within<juce::ListBox>(*view->canvas);
        ASSERT_NE(list, nullptr);
        // The position is a share from 0 to 1, so this goes to the very end. The check after it
        // makes sure that there was something to scroll, as the test would prove nothing
        // otherwise.
        list->setVerticalPosition(1);
        ASSERT_GT(list->getVerticalPosition(), 0);
        atom sound;
        atom_setlong(&sound, 1);
        object_method_typed(topics, "int"_sym, 1, &sound, nullptr);
        EXPECT_EQ(list->getVerticalPosition(), 0);
    }
    object_free(browser);
    settle();
    lessonbrowser_freelessons();
}

// As when a package is installed, enabled or removed.
TEST_F(Lessons, GoOnWhileAllAreLookedForAgain) {
    if (!runs_on_display())
        return;
    make_filmclass();
    s_film = {0, false};
    write("pack/start.zubpat", read("start.zubpat"));
    write("pack/film.zublesson", film_text);
    lessonbrowser_freelessons();
    lesson_checkfolder(id("pack"));
    ASSERT_EQ(lessons_listed().size(), 1u);
    lesson* const x = lessons_listed()[0];
    lesson_show(x);
    settle();
    ASSERT_NE(x->workpatcher, nullptr);
    // Serves only to ask for a lesson: it is known by its file name and folder, and the other
    // fields stay zero.
    lesson sought{};
    sought.filename = x->filename;
    sought.folder = x->folder;
    // Searches for all lessons again while one is open. The open one must survive with its address
    // unchanged, since the player and the work patcher still belong to it.
    lessonbrowser_harvestlessons();
    settle();
    ASSERT_EQ(lesson_inprogress(&sought), x);
    for (int i = 0; i < 2; ++i)
        click(x, "ffwd.svg"_sym); // its player is still there
    EXPECT_EQ(peek_record<patcherlesson>(x->workpatcher).step, 1);

    lesson_checkfolder(id("pack")); // where it is found as what it is
    // The search comes upon the file of the open lesson. It has to take the existing lesson into
    // the list rather than read a second one, so the count stays at one.
    ASSERT_EQ(lessons_listed().size(), 1u);
    EXPECT_EQ(lessons_listed()[0], x);
    object_free(x->workpatcher);
    settle();
    // With its patcher gone the lesson is no longer in progress, so asking by name and folder
    // finds nothing.
    EXPECT_EQ(lesson_inprogress(&sought), nullptr);
    lessonbrowser_freelessons();
}

// What a crash leaves of a lesson is its patcher, and where one was.
TEST_F(Lessons, GoOnBesideAPatcherThatCameBack) {
    if (!runs_on_display())
        return;
    const lesson* const x = open_film();
    ASSERT_NE(x, nullptr);
    settle();
    for (int i = 0; i < 2; ++i)
        click(x, "ffwd.svg"_sym);
    // A copy taken before the patcher is freed. File and step are what the program needs to find
    // the way back.
    const patcherlesson known = peek_record<patcherlesson>(x->workpatcher);
    EXPECT_EQ(known.step, 1);
    ASSERT_NE(known.file, nullptr);
    object_free(x->workpatcher);
    settle();

    _jpatcher* const back = new_patcher(R"({"rect": [50, 50, 600, 400]})");
    // The three arguments are the lesson's file, the id of the patcher that came back, and the
    // step to go on from, in this order.
    atom arguments[3];
    atom_setsym(arguments, known.file);
    atom_setsym(arguments + 1, jpatcher_patcherid(back));
    atom_setlong(arguments + 2, known.step);
    zub_resumelesson(nullptr, nullptr, 3, arguments);
    settle();
    // Step 1 begins at 0.4, and the film is moved there though it was never played since. The
    // record is written to the new patcher too, so that a second crash could be followed by the
    // same.
    EXPECT_EQ(s_film.position, 0.4); // where that step begins
    EXPECT_EQ(peek_record<patcherlesson>(back).step, 1);
    void* page = nullptr;
    object_obex_lookup(back, "##lessonview##"_sym, &page);
    EXPECT_NE(page, nullptr);
    object_free(back);
    settle();
}

// It was yesterday, perhaps: the calendar knows.
TEST_F(Lessons, AreNotCompletedAgainWhenTheyComeBack) {
    if (!runs_on_display())
        return;
    make_filmclass();
    // Opened without being shown, so that the lesson exists apart from the patcher and its status
    // can still be asked for after the patcher has been closed.
    lesson* const x = open("yesterday.zublesson", film_text);
    ASSERT_NE(x, nullptr);
    _jpatcher* const back = new_patcher(R"({"rect": [50, 50, 600, 400]})");
    atom arguments[3];
    atom_setsym(arguments, gensym((folder / "yesterday.zublesson").c_str()));
    atom_setsym(arguments + 1, jpatcher_patcherid(back));
    atom_setlong(arguments + 2, 1); // the last step
    zub_resumelesson(nullptr, nullptr, 3, arguments);
    settle();
    datetime date;
    long state = 0;
    lesson_status(x, &date, &state);
    // Standing at the last step counts as completed while the lesson is open. Coming back there
    // must not be stored as a new completion, though: after closing, the status is 0, so no date
    // was kept.
    EXPECT_EQ(state, LESSON_COMPLETED);
    object_free(back);
    settle();
    EXPECT_EQ(lesson_status(x, &date, &state), 0);
    object_free(x);
}

TEST_F(Lessons, LeadToTheListAndBack) {
    if (!runs_on_display())
        return;
    lesson* const x = open_film();
    ASSERT_NE(x, nullptr);
    settle();
    const PatcherFrameComponent* const frame = x->workview->frame;
    const auto* const page = frame->getSidebarPage();
    EXPECT_EQ(page->patcher, (void*)player_patcher(x));
    // Goes to the list and back twice. The player must be the same page each time, because a new
    // one would have lost its place in the lesson.
    for (int i = 0; i < 2; ++i) {
        object_handlecommand(x->window, "lessonlist"_sym, 0, nullptr, nullptr);
        settle();
        ASSERT_NE(frame->getSidebarPage(), nullptr);
        EXPECT_NE(box_ofclass(frame->getSidebarPage()->patcher, "lessonlist"_sym), nullptr);
        lesson_show(x);
        settle();
        EXPECT_EQ(frame->getSidebarPage(), page);
    }
    object_free(x->workpatcher);
    settle();
}

// Its package may have been removed since.
TEST_F(Lessons, StayAwayWithoutAWordWhenTheirFileIsGone) {
    _jpatcher* const back = new_patcher(R"({"rect": [50, 50, 600, 400]})");
    atom arguments[3];
    atom_setsym(arguments + 1, jpatcher_patcherid(back));
    atom_setlong(arguments + 2, 0);
    // Reads and drops what was posted before, so that the check in the loop sees only messages
    // from resuming.
    posted();
    // In the first case the file is missing, in the second its folder as well. Both must pass in
    // silence and leave no record on the patcher.
    for (const char* const name : {"gone.zublesson", "gone/film.zublesson"}) {
        atom_setsym(arguments, gensym((folder / name).c_str()));
        zub_resumelesson(nullptr, nullptr, 3, arguments);
        EXPECT_EQ(posted(), "") << name;
    }
    EXPECT_EQ(peek_record<patcherlesson>(back).file, nullptr);
    object_free(back);
}

TEST_F(Lessons, CloseWithoutAQuestionWhenTheLearnerSaysSo) {
    if (!runs_on_display())
        return;
    const KeptDesktop desktop;
    // Static for the same reason as the proposed name above: the function that replaces the
    // question can't capture. It is set to 0 because it keeps its value between runs.
    static int s_questions;
    s_questions = 0;
    // Answers any question with cancel. If one were asked, it would be counted and the patcher
    // would be likely to stay open.
    g_desktop.advise = [](void*, const char*, const char*, const char*, const char*, const char*,
                          long, long, long) -> long {
        ++s_questions;
        return 0; // cancelled
    };
    const lesson* const x = open_film();
    ASSERT_NE(x, nullptr);
    settle();
    void* const patcher = x->workpatcher;
    symbol *space = nullptr, *name = nullptr;
    ASSERT_EQ(object_findregisteredbyptr(&space, &name, patcher), 0);
    // An unchanged patcher could close without a question anyway, so it is marked as changed
    // first.
    object_method_typed(x->workpatcher, "dirty"_sym, 0, nullptr, nullptr);
    lessonwindow_closeworkpatcher(x->window);
    settle();
    EXPECT_EQ(s_questions, 0);
    EXPECT_NE(object_findregisteredbyptr(&space, &name, patcher), 0); // it has gone
}

// Stands in for the sound of a patcher.
struct testmixer {
    // Has to come first, so that a pointer to the whole is also a pointer to its object header.
    object ob;
    long muted;
    symbol* name;
};

// Offers what a lesson uses of a mixer: a muted state and a name as attributes, and the command
// audiomute that sets the state. The second function of the command reports it as enabled. The
// plus sign turns a lambda without captures into a function pointer, which can then be cast.
static zubclass* make_mixerclass() {
    zubclass* const c = class_new("testmixer", nullptr, nullptr, sizeof(testmixer), nullptr, 0);
    class_addattr(
        c, attr_offset_new("muted", "long"_sym, 0, nullptr, nullptr, offsetof(testmixer, muted)));
    class_addattr(c, attr_offset_new("uniquename", "symbol"_sym, 0, nullptr, nullptr,
                                     offsetof(testmixer, name)));
    class_addcommand(
        c, (method) + [](testmixer* x, symbol*, long, atom* on) { x->muted = atom_getlong(on); },
        (method) + [](testmixer*, symbol*) { return 1L; }, nullptr, "audiomute");
    class_register("nobox"_sym, c);
    return c;
}

// A link leads from one to the next.
TEST_F(Lessons, SoundAgainWhenSomebodyComesBack) {
    if (!runs_on_display())
        return;
    read_interface(); // with the program, which knows the window in front
    static zubclass* const mixerclass = make_mixerclass();
    const auto follow = [&](const std::string& name) {
        const lesson* const x = open(name,
                                     R"({"metadata": {"title": ")" + name +
                                         R"("}, "files": {"start_patcher": "start.zubpat"}})",
                                     1);
        settle();
        return x;
    };
    // Opens by the full path, as a link would. The lesson is already open from follow(), so this
    // tests the way of a link to a lesson that exists.
    const auto link_to = [&](const char* name) {
        atom a;
        atom_setsym(&a, gensym((folder / name).c_str()));
        zub_openlesson(nullptr, nullptr, 1, &a);
        settle();
    };
    const lesson* const first = follow("one.zublesson");
    ASSERT_TRUE(first && first->workpatcher);
    auto* const sound = (testmixer*)object_alloc(mixerclass);
    object_obex_store(first->workpatcher, "##mixerpatcherowner##"_sym, sound);
    void* const window = first->workview->holder;

    // With 0 the sound goes from 0 to 1 and back to 0 when the window is in front again. With 1 it
    // was silent before and has to stay so, which means that the earlier state must be remembered
    // and not just cleared.
    for (const long own : {0, 1}) { // muted by its user: that stays
        sound->muted = own;
        const lesson* const second = follow("two.zublesson");
        link_to("two.zublesson");
        EXPECT_EQ(sound->muted, 1);
        // The silence made by the lesson is temporary and must not get into the record of the
        // patcher's output level.
        EXPECT_FALSE(peek_record<outputlevel>(first->workpatcher).muted); // nor after a crash
        // Puts the first window in front by setting the attribute on the program's object, without
        // a real change of windows.
        object_attr_setobj("zub"_sym->thing, "activewindow"_sym, window);
        EXPECT_EQ(sound->muted, own);
        object_free(second->workpatcher);
        settle();
    }
    object_free(first->workpatcher);
    settle();
}

// How loud patchers play, by the names that their mixers give out.
static std::map<std::string, double> s_gains;

struct testgain {
    object ob;
    symbol* name;
    double gain;
};

static void make_gainclass() {
    // Static, so that the constructor below can use it without capturing it.
    static zubclass* c;
    // A control takes its gain from the map when it is made and writes it back when it is freed.
    // The map thus holds the level between controls, and a change is seen there once the control
    // is gone. A name that isn't in the map yet starts at 0.
    c = class_new(
        "mixer_gaincontrol",
        (method) + [](symbol* name) -> void* {
            auto* const x = (testgain*)object_alloc(c);
            x->name = name;
            x->gain = s_gains[name->name];
            return x;
        },
        (method) + [](testgain* x) { s_gains[x->name->name] = x->gain; }, sizeof(testgain), nullptr,
        ATYPE_SYM, 0);
    class_addattr(
        c, attr_offset_new("gain", "float64"_sym, 0, nullptr, nullptr, offsetof(testgain, gain)));
    class_register("nobox"_sym, c);
}

// The patcher is silent while the film speaks, and the answer is never louder than it.
TEST_F(Lessons, KeepTheirPatchersQuiet) {
    if (!runs_on_display())
        return;
    zubclass* const mixerclass = make_mixerclass();
    make_gainclass();
    make_filmclass();
    s_film = {0, false};
    // The same content under another name, by which the answer's patcher can be told from the work
    // patcher.
    write("end.zubpat", read("start.zubpat"));
    const lesson* const x = open("answered.zublesson", R"({"metadata": {"title": "Answered"},
        "files": {"start_patcher": "start.zubpat", "end_patcher": "end.zubpat",
                  "movie": "bell.mp4"}, "steps": [{"description": "first"}]})",
                                 1);
    ASSERT_TRUE(x && x->window);
    settle();
    const auto give_sound = [&](void* patcher, const char* name) {
        auto* const sound = (testmixer*)object_alloc(mixerclass);
        sound->name = gensym(name);
        object_obex_store(patcher, "##mixerpatcherowner##"_sym, sound);
        return sound;
    };
    const testmixer* const sound = give_sound(x->workpatcher, "own");
    click(x, "roundplay.svg"_sym);
    // Playing silences the work patcher and pausing lets it sound again, so its own sound doesn't
    // mix with the speech in the film.
    EXPECT_EQ(sound->muted, 1);
    click(x, "roundpause.svg"_sym);
    EXPECT_EQ(sound->muted, 0);

    const auto show_answer = [&] {
        object_handlecommand(x->window, "showanswer"_sym, 0, nullptr, nullptr);
        settle();
    };
    // The first time opens the answer, which has no mixer yet. After it has been given one,
    // showing it again is what adjusts the level.
    show_answer();
    _jpatcher* answer = nullptr;
    jpatcher_each([&](_jpatcher* each) {
        if (jpatcher_get_filename(each) == "end.zubpat"_sym)
            answer = each;
    });
    ASSERT_NE(answer, nullptr);
    give_sound(answer, "answer");
    // The answer gets the smaller of the two gains. With 0.25 and 0.75 it is lowered to 0.25,
    // while with 0.75 and 0.5 it stays at 0.5. The learner's own gain doesn't change in either
    // case.
    for (const auto& [own, before, after] : {std::array{0.25, 0.75, 0.25}, {0.75, 0.5, 0.5}}) {
        s_gains = {{"own.OutputGain", own}, {"answer.OutputGain", before}};
        show_answer();
        EXPECT_EQ(s_gains["answer.OutputGain"], after);
        EXPECT_EQ(s_gains["own.OutputGain"], own);
    }
    object_free(answer);
    object_free(x->workpatcher);
    settle();
}

TEST_F(Lessons, TellWhereTheyAre) {
    if (!runs_on_display())
        return;
    const lesson* const x = open("pages.zublesson", R"({"metadata": {"title": "Pages"},
        "files": {"start_patcher": "start.zubpat", "html": ".", "htmlintro": "in.html"},
        "steps": [{"name": "a.html"}, {"name": "b.html"}]})",
                                 1);
    ASSERT_TRUE(x && x->window);
    settle();
    static int s_noted;
    // Adds a method to this one patcher that counts the notices of a changed workspace. The count
    // is static since the function can't capture, and it is cleared just before the click so that
    // only the step to the next page counts.
    object_addmethod(
        x->workpatcher, (method) + [](void*) { ++s_noted; }, "notifyzubworkspacechange", ATYPE_CANT,
        0);
    s_noted = 0;
    click(x, "fwdarrow.svg"_sym);
    EXPECT_EQ(s_noted, 1); // should the program end, it goes on there
    // The caption depends on whether the sidebar shows the lesson. A command that has nothing to
    // do with lessons gets no caption of its own.
    for (const auto& [command, on, caption] : {std::tuple("lessonbrowser", 1L, "Hide Lesson"),
                                               {"lessonbrowser", 0L, "Show Lesson"},
                                               {"lock", 1L, ""}}) {
        symbol* text = ps_;
        object_method(x->workview->captionowner, "caption"_sym, gensym(command), on, &text);
        EXPECT_STREQ(text->name, caption);
    }
    object_free(x->workpatcher);
    settle();
}

// What their toolbars ask the pages of the sidebar.
TEST_F(Lessons, AnswerForTheirCommands) {
    if (!runs_on_display())
        return;
    read_interface();
    const lesson* const film = open_film();
    ASSERT_TRUE(film && film->window);
    settle();
    // Opened without being shown, so it has no work patcher. Its player is made below without a
    // view to stand beside, which covers a player in a window of its own.
    lesson* const pages = open("pages.zublesson", R"({"metadata": {"title": "Pages", "sequence": 1},
        "files": {"html": ".", "end_patcher": "start.zubpat"}, "steps": [{"name": "a.html"}]})");
    ASSERT_NE(pages, nullptr);
    auto* const alone = (object*)object_new("nobox"_sym, "lessonwindow"_sym, pages, nullptr);
    auto* const list = (object*)object_new("nobox"_sym, "lessonbrowser"_sym, film->workview);
    auto* const view = (object*)object_method(list, "makepatcherview"_sym, 1L);
    ASSERT_TRUE(alone && view);
    std::string all;
    // The three cases are a player beside its patcher, a player alone and the list beside a
    // patcher. Their answers are gathered in one text, so a change in any of them shows up as a
    // difference from the stored one.
    for (const auto& [name, x] :
         {std::pair("film", film->window), {"pages in a window", alone}, {"list", list}}) {
        auto* const own = (object*)object_attr_getobj(x, "view"_sym);
        auto* const beside = object_attr_getobj(x, "ownerpatcherview"_sym);
        all += std::string(name) + (own ? ", seen" : "") + (own == view ? " in its own view" : "") +
               (beside == film->workview ? ", beside the patcher"
                : beside                 ? ", beside another view"
                                         : ", alone") +
               "\n";
        for (const char* const each :
             {"autostop", "lesson_related", "lessonlist", "showanswer", "copy", "closesidebar",
              "searchlessons", "sidebarsearchbarenabler", "titleenabler", "undo"}) {
            long answers = 0, ticked = 0;
            // The tick belongs to the command and not to the page, so one set by the page before
            // would still be there. It is cleared before each question.
            jmenu_command_setstate(gensym(each), 0);
            const bool can = object_method(x, "updatecommand"_sym, gensym(each), &answers);
            jmenu_command_getstate(gensym(each), &ticked);
            // Not each page has this method. Where it is missing, the command isn't reported as
            // hidden.
            const method visible = zgetfn(x, "toolbarcommandvisible"_sym);
            all += std::string("  ") + each + (can ? " can be done" : "") +
                   (answers ? ", answered" : "") + (ticked ? ", ticked" : "") +
                   (visible && !visible(x, gensym(each)) ? ", hidden" : "") + "\n";
        }
    }
    lessonbrowser_freelessons();
    lesson_checkfolder(id());
    object_method(list, "refresh"_sym);
    // Covers levels and places that don't exist, such as -1, beside those that do, since a square
    // may be asked for where no lesson is.
    for (const long level : {-1L, 0L, 1L, 3L})
        for (const long index : {-1L, 0L, 1L, 2L})
            all += "square " + std::to_string(level) + " " + std::to_string(index) + " in colour " +
                   std::to_string((long)object_method(list, "getstate"_sym, level, index)) + "\n";
    object_free(list);
    // The player was made from the lesson in pages and is closed before it. That lesson was opened
    // by the test and is freed last.
    object_free(patcherview_get_patcher(object_attr_getobj(alone, "view"_sym)));
    object_free(film->workpatcher);
    settle();
    lessonbrowser_freelessons();
    object_free(pages);
    expect_stored("tests/browser/lessons/commands.txt", all);
}

// Keys go back to the patcher after a click on a page, unless that was on a text.
TEST_F(Lessons, LeaveTheKeysToTheirPatcher) {
    if (!runs_on_display())
        return;
    for (const char* const page : {"pages/in.html", "pages/a.html"})
        write(page, "<p>");
    // Takes the place of the browser engine and notes what it is asked to do, so no real page is
    // loaded. It has to be in place before the lesson opens its first page.
    FakeEngine& engine = use_fake_engine();
    engine.numbers = true;
    const lesson* const x = open("pages.zublesson", R"({"metadata": {"title": "Pages"},
        "files": {"start_patcher": "start.zubpat", "html": "pages", "htmlintro": "in.html"},
        "steps": [{"name": "a.html"}, {"name": "http://127.0.0.1:1/b.html"}]})",
                                 1);
    ASSERT_TRUE(x && x->window);
    settle();
    std::string all;
    // The path of the test's folder differs from run to run and is replaced before the text is
    // compared. When nothing has the focus, the keys are counted as going to the page.
    const auto tell = [&](const std::string& step) {
        all += step + "\n";
        for (const std::string& each : lines_of(replaced(engine.heard(), folder.string(), "...")))
            all += "  " + each + "\n";
        const juce::Component* const focused = juce::Component::getCurrentlyFocusedComponent();
        all += std::string("  keys go to the ") +
               (focused && x->workview->canvas->isParentOf(focused) ? "patcher" : "page") + "\n";
    };
    tell("it opens");
    // The lesson starts at its intro page and has two steps, so the third click goes beyond the
    // last page.
    for (int i = 0; i < 3; ++i) {
        click(x, "fwdarrow.svg"_sym);
        tell("the next page");
    }
    auto* const view = (_patcherview*)object_attr_getobj(x->window, "view"_sym);
    juce::Component* page = nullptr;
    object_method(view, "getcontainedcomponent"_sym, box_ofclass(view->patcher, "rudi"_sym), &page);
    ASSERT_NE(page, nullptr);
    // The shape of the cursor, as the engine reports it, is how a click on a text is told from one
    // beside it.
    const auto show_cursor = [&](bool text) {
        engine.page().events()->OnCursorChange(text ? juce::MouseCursor::IBeamCursor
                                                    : juce::MouseCursor::NormalCursor);
    };
    // Ends with a click beside the text, so that the keys are also seen to go back after a text
    // has had them.
    for (const bool text : {false, true, false}) {
        show_cursor(text);
        ::click(*page, {50, 60});
        // The focus may change a little later than the click, so this waits for it. Children of
        // the page count as the page.
        EXPECT_TRUE(wait_until([&] { return page->hasKeyboardFocus(true) == text; }));
        tell(text ? "a click on a text" : "a click beside it");
    }
    ::click(*page, {50, 60});
    settle();
    // The new cursor is reported after the click here, as the engine answers late. The stored text
    // tells where the keys go in that case.
    show_cursor(true);
    settle();
    tell("a click on a text to which the mouse has just come");
    object_handlecommand(x->window, "copy"_sym, 0, nullptr, nullptr);
    tell("copy");
    object_free(x->workpatcher);
    settle();
    // Takes the fake engine out once the page that used it is closed, so that later tests don't
    // get it.
    chromium::set_engine(nullptr);
    expect_stored("tests/browser/lessons/keys.txt", all);
}

TEST_F(Lessons, SpeakTheLanguageOfTheProgram) {
    if (!runs_on_display())
        return;
    load_externals();
    const MarkedLanguage language(
        {"Lesson", "Click the %s Buton to Start the Lesson", "Step %ld / %ld", "Scrub Video",
         "Previous Step", "Next Step", "Play / Pause", "Replay", "Save", "Close",
         "your work in a new file", "without saving your patcher", "the lesson video"});
    const lesson* const x = open_film();
    ASSERT_TRUE(x && x->window);
    settle();
    WindowStory story;
    story.tell("a film");
    for (int i = 0; i < 2; ++i)
        click(x, "ffwd.svg"_sym);
    // Near enough to the end that playing on for half a second reaches it and brings up the card
    // with its buttons.
    s_film.position = 0.9999;
    settle(500);
    click(x, "roundplay.svg"_sym);
    settle(500);
    story.tell("its end");
    object_free(x->workview); // but not its patcher
    settle();
    // The patcher lives on without a window, and the story shows what is left of the player at
    // that point. Its patcher is then freed on its own.
    story.tell("its window goes");
    object_free(x->workpatcher);
    settle();
    expect_stored("tests/browser/lessons/language.txt", story.text);
}

// Each may be what the user closes first.
TEST_F(Lessons, EndInAnyOrder) {
    if (!runs_on_display())
        return;
    // Sorted at the start, because next_permutation goes through the remaining orders from there
    // and returns false after the last. That makes six rounds, each with a new lesson.
    std::array<int, 3> order{0, 1, 2};
    do {
        lesson* const x = open_film();
        ASSERT_NE(x, nullptr);
        settle(); // the card is there
        lessonbrowser_freelessons();
        object* const parts[] = {(object*)x->workpatcher, player_patcher(x),
                                 (object*)object_new("nobox"_sym, "lessonbrowser"_sym, nullptr)};
        ASSERT_NE(object_method(parts[2], "makepatcherview"_sym, 1L), nullptr);
        for (const int i : order) {
            if (i != 1 || x->workpatcher) // which takes the player along
                object_free(parts[i]);
            // The lesson goes with its work patcher, so x can't be read after this and the round
            // has to end.
            if (i == 0)
                break;
            settle();
        }
        settle();
    } while (std::next_permutation(order.begin(), order.end()));
}

// The player and the card over the patcher, at each step of a film and of pages.
TEST_F(Lessons, LookAsStored) {
    if (!runs_on_display())
        return;
    load_externals();
    // Not const, because it is pointed at the lesson with pages later. The lambdas below capture
    // it by reference and so follow it to the second lesson.
    lesson* x = open_film();
    ASSERT_TRUE(x && x->window);
    WindowStory story;
    const auto tell = [&](const std::string& step) {
        story.tell(step);
        const patcherlesson known = peek_record<patcherlesson>(x->workpatcher);
        story.text += "    step " + std::to_string(known.step);
        // A lesson made of pages has no position to tell. The share is rounded before it is cut to
        // a whole number, as a product like 0.29 * 100 may come out just below 29. A position of
        // 0.9999 reads as 100.
        if (x->ismovie)
            story.text += " at " + std::to_string((long)std::round(s_film.position * 100)) +
                          (s_film.plays ? " plays" : "");
        // Adds the commands that can be used at this point, so the stored text also shows when
        // they become enabled and disabled.
        for (symbol* const command :
             {"autostop"_sym, "lessonlist"_sym, "showanswer"_sym, "copy"_sym})
            story.text +=
                object_commandenabled(x->window, command) ? std::string(" ") + command->name : "";
        story.text += "\n";
    };
    const auto play_to = [&](double part) {
        s_film.position = part;
        settle(500);
        tell("it plays to " + std::to_string((long)std::round(part * 100)));
    };
    const auto press_button = [&](symbol* drawing) {
        click(x, drawing);
        settle(500); // until it shows the time
        tell(std::string("click ") + drawing->name);
    };
    settle();
    tell("a film");
    press_button("roundplay.svg"_sym);
    play_to(0.2);
    press_button("roundpause.svg"_sym);
    press_button("replay.svg"_sym);
    // Beyond the end of the first step, so the film stops there and the next click on play goes on
    // with the second step.
    play_to(0.41);
    press_button("roundplay.svg"_sym);
    play_to(0.45);
    press_button("rewind.svg"_sym);
    press_button("ffwd.svg"_sym);
    play_to(0.9999);
    // Turns off the stopping behind a step before rewinding, so that the story also shows the
    // command in its other state.
    object_handlecommand(x->window, "autostop"_sym, 0, nullptr, nullptr);
    press_button("rewind.svg"_sym);
    object_free(x->workpatcher);
    settle();
    // Uses the story directly, since tell() would read the lesson that has just gone.
    story.tell("it closes");

    x = open("pages.zublesson", R"({"metadata": {"title": "Pages", "description": "Three of them"},
        "files": {"start_patcher": "start.zubpat", "html": ".", "htmlintro": "in.html",
                  "end_patcher": "start.zubpat"},
        "steps": [{"name": "a.html", "comment": "the first"}, {"name": "b.html"},
                  {"name": "http://127.0.0.1:1/c.html", "comment": "the last"}]})",
             1);
    ASSERT_TRUE(x && x->window);
    settle();
    tell("pages");
    // There are three pages behind the intro, so four clicks forward are one more than there are
    // pages. The three clicks back then lead towards the beginning.
    for (symbol* const each :
         {"fwdarrow.svg"_sym, "fwdarrow.svg"_sym, "fwdarrow.svg"_sym, "fwdarrow.svg"_sym,
          "backarrow.svg"_sym, "backarrow.svg"_sym, "backarrow.svg"_sym})
        press_button(each);
    object_free(x->workpatcher);
    settle();
    expect_stored("tests/browser/lessons/player.txt", story.text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
