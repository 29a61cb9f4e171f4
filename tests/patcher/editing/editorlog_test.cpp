/*
 * Puts the log of unsaved edits through simulated crashes. The fixture builds a patcher whose
 * saved state has one box at 30,0 and three steps. A case then edits it, has the log written,
 * reads the saved state anew as a second patcher and applies the log to that, so that the two can
 * be compared. Writing goes on in another thread, so logs are looked at after writing_finish. The
 * cases share p and x, which restore points at the new patcher. Further cases cover the survey
 * that finds changes made without a step, a full disk, and logging that is switched off.
 */
#include "app/settings/preferences.h"
#include "files/paths/writingthread.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "system/diskfile.h"
#include "tests/patcher/support/edits.h"
#include "tests/patcher/support/records.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <chrono>
#include <fstream>
#include <iterator>
#include <memory>
#include <thread>

extern short g_editorlogs_folder;

class EditorLog : public EditingTest, public TestFolder {
protected:
    void SetUp() override {
        EditingTest::SetUp();
        g_editorlogs_folder = id("logs");
        write("song.zubpat", "");
        make_saved();
    }
    // With three steps that the file holds.
    void make_saved() {
        p = new_patcher();
        x = (jpatchercontroller*)p->controller;
        add_box("a", 0, 0);
        // With the default of joins, 10, 20 and 30 become three steps instead of one, so a case
        // can undo past the save: two undos lead from 30 back to 10.
        for (double place : {10, 20, 30})
            move(place);
        p->filename = "song.zubpat"_sym;
        p->path = id();
        jpatcher_marksaved(p);
        editorlog_saved(p);
    }
    void TearDown() override {
        // Both settings are globals that outlive the fixture, so a value left behind would change
        // the cases that run after this one.
        g_editorlogs_folder = 0;
        g_zubapp_disablecrashrecovery = 0;
        EditingTest::TearDown();
        writing_finish(); // logs go, too
    }
    // Whether a move goes on with the last step hangs on x->endtime. 1e18 lies after any moment of
    // the run, so the step still takes more in; -1000 lies before all of them, so a new step
    // begins. Setting it here makes the cases independent of how fast they run.
    void move(double place, bool joins = false) const {
        const atom box = symbol_atom("a");
        const _rect rect{place, 0, 50, 20};
        x->endtime = joins ? 1e18 : -1000;
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &box, "patching_rect"_sym, &rect);
    }
    // The name is empty when there is nothing to keep, which several cases rely on. It is asked
    // for only after writing_finish, when the writing thread is done.
    std::string log() { // its name, once it is written
        editorlog_writeall();
        writing_finish();
        char name[512];
        jpatchercontroller_getlogfilepath(x, nullptr, name);
        return name;
    }
    // Reads the file anew, and its log.
    void restore(const std::string& name) {
        // The record below has the box at 30, where make_saved left it, and savedserial is carried
        // over, so the new patcher stands for the same saved state as the crashed one. The old
        // patcher isn't freed here: a caller that still needs it keeps its pointer before p moves
        // on.
        const long saved = p->savedserial;
        p = new_patcher(R"({"boxes": [{"box": {"zubclass": "testbox", "id": "a",
            "patching_rect": [30, 0, 50, 20]}}]})");
        x = (jpatchercontroller*)p->controller;
        p->savedserial = saved;
        jpatchercontroller_setlogfilename(x, name.c_str());
        jpatchercontroller_restorependingchanges(x);
    }
};

TEST_F(EditorLog, BringsAPatcherBackAsItWasBeforeTheCrash) {
    const struct {
        const char* what;
        int undone;
        std::vector<double> moves;
        int undoneafter;
    } cases[] = {
        {"edited", 0, {40, 50}, 0},
        {"undone past the save", 2, {}, 0},
        {"undone past the save, then edited", 2, {40, 50}, 0},
        {"and that undone again", 2, {40, 50}, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        make_saved();
        const auto undo = [this](int count) {
            while (count--)
                jpatchercontroller_undo(x);
        };
        undo(c.undone);
        for (double place : c.moves)
            move(place);
        undo(c.undoneafter);
        const std::string name = log(), lost = places("a");
        _jpatcher* const crashed = p;
        // Exactly one log may lie there. That holds in later rounds because each round frees both
        // of its patchers, and their logs go with them.
        ASSERT_EQ(listing("logs"), name);
        restore(name);
        EXPECT_EQ(places("a"), lost);
        EXPECT_TRUE(jpatcher_getdirty(p));
        // 99 is more than there are steps, so this goes back as far as the log allows. With 40 and
        // 50 after the save, that is the saved 30. With two steps undone first, the log had to
        // begin at 10, so 10 is the end even if 40 and 50 were added.
        undo(99);
        EXPECT_EQ(places("a"), c.undone ? "10,0" : "30,0"); // where the log begins
        object_free(p);
        object_free(crashed);
    }
}

// It was written before steps had a kind.
TEST_F(EditorLog, OfAnEarlierVersionIsRead) {
    // The path is relative, so the working directory must be the one that holds tests. The text is
    // copied into the test's own folder, and the recorded file stays as it is.
    std::ifstream file("tests/patcher/editing/earlier.log");
    write("logs/earlier.log", {std::istreambuf_iterator<char>(file), {}});
    p = new_patcher(R"({"boxes": [
        {"box": {"zubclass": "testbox", "id": "a", "patching_rect": [30, 30, 60, 20]}},
        {"box": {"zubclass": "newobj", "id": "verse", "text": "p verse",
            "patching_rect": [10, 50, 60, 22], "patcher": {"boxes": []}}}]})");
    x = (jpatchercontroller*)p->controller;
    jpatchercontroller_setlogfilename(x, "earlier.log");
    jpatchercontroller_restorependingchanges(x);
    // The record above has a at 30,30 and no box m at all: the move to 50,50 and the making of m
    // come from the log alone.
    EXPECT_EQ(places("a verse m"), "50,50 10,50 90,90");
    EXPECT_FALSE(box("gone"));
    auto* const verse = (_jpatcher*)jbox_get_object(box("verse"));
    _jbox* const inside = jpatcher_getboxfromid(verse, "i"_sym);
    ASSERT_TRUE(inside);
    EXPECT_EQ(inside->patching_rect.x, 5);
    // The log also holds a step that had been undone inside verse: i lies at 5 until redo takes it
    // to 70.
    jpatchercontroller_redo(verse->controller);
    EXPECT_EQ(inside->patching_rect.x, 70);
    EXPECT_EQ(steps(), "New Object Move Object|New Object");
    posted();
}

TEST_F(EditorLog, ForgetsAStepThatWentOnAndWasCancelled) {
    // The step grows from 40 over 50 to 60, and cancelling takes all of it back to the saved 30.
    // With written set, 40 is on the disk by then, so the log must take back what it has told.
    // Otherwise the restored patcher would count another step besides the one to 70.
    for (const bool written : {false, true}) {
        make_saved();
        move(40);
        if (written)
            log();
        move(50, true);
        x->endtime = 1e18;
        begin_step(x, top()->kind, top()->name);
        move(60);
        jpatchercontroller_canceltransaction(x, 1);
        EXPECT_EQ(places("a"), "30,0");
        move(70);
        _jpatcher* const crashed = p;
        restore(log());
        EXPECT_EQ(places("a"), "70,0");
        EXPECT_EQ(x->undo->undostack->count, 1);
        object_free(p);
        object_free(crashed);
    }
}

// Steps of a part that went and came back by undo.
// Nothing tells that Escape has put a box back which was dragged while its contents changed.
TEST_F(EditorLog, HoldsNoPlaceOfABoxThatIsBeingDragged) {
    const auto put = [this](double place) {
        const _rect rect{place, 0, 50, 20};
        jbox_set_patching_rect(box("a"), &rect);
    };
    // The box counts as edited in the middle of a drag to 77 when waiting logs are written. At
    // that time the log may be missing or leave the place out, but it mustn't say 77, since the
    // drag can still end elsewhere, as it does here at 30.
    jpatchercontroller_begintransaction(x, "move");
    put(77);
    patcher_markedited(p, box("a"));
    editorlog_writewaiting();
    writing_finish();
    const std::string early = listing("logs");
    EXPECT_TRUE(early.empty() || read("logs/" + early).find("77") == std::string::npos);
    put(30);
    jpatchercontroller_endtransaction(x);
    const std::string name = log();
    ASSERT_NE(name, "");
    _jpatcher* const crashed = p;
    restore(name);
    EXPECT_EQ(places("a"), "30,0");
    EXPECT_TRUE(jpatcher_getdirty(p));
    object_free(p);
    object_free(crashed);
}

TEST_F(EditorLog, KnowsTheStepsOfPartsThatCameBack) {
    // Looked up anew at each call, since undo and restore can put another patcher into the box.
    const auto inside = [this] { return (_jpatcher*)jbox_get_object(box("s")); };
    const auto add = [](_jpatcher* to, const char* text) {
        _dictionary* const d = parse(text);
        ((jpatchercontroller*)to->controller)->endtime = -1000;
        jpatchercontroller_createobject(to->controller, d, 0);
        object_free(d);
    };
    // The bits say when a log goes to disk: 1 before the part is removed, 2 after it. So 3 writes
    // at both times, and 0 leaves everything to the log after the undo.
    for (const int written : {0, 1, 2, 3}) {
        SCOPED_TRACE(written);
        make_saved();
        add(p, R"({"zubclass": "newobj", "id": "s", "text": "p verse"})");
        add(inside(), R"({"zubclass": "textbox", "id": "b"})");
        add(inside(), R"({"zubclass": "textbox", "id": "c"})");
        if (written & 1)
            log();
        const atom part = symbol_atom("s");
        jpatchercontroller_removeobjects(x, 1, &part);
        if (written & 2)
            log();
        jpatchercontroller_undo(x);
        jpatchercontroller_undo(inside()->controller);
        _jpatcher* const crashed = p;
        EXPECT_EQ(boxes_of(inside()), "b");
        restore(log());
        EXPECT_EQ(boxes_of(inside()), "b");
        void* const controller = inside()->controller;
        EXPECT_FALSE(jpatchercontroller_canundo(controller)); // the log goes back to its return
        jpatchercontroller_redo(controller);
        EXPECT_EQ(boxes_of(inside()), "c b");
        EXPECT_FALSE(jpatchercontroller_canredo(controller));
        jpatchercontroller_undo(controller);
        EXPECT_EQ(boxes_of(inside()), "b");
        object_free(p);
        object_free(crashed);
    }
}

// All of a step is done again, so the file mustn't hold a part of it.
TEST_F(EditorLog, BeginsANewStepOnceTheLastOneIsSaved) {
    const atom box = symbol_atom("a");
    const auto nudge = [&](double place) {
        const _rect rect{place, 0, 50, 20};
        jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &box, "patching_rect"_sym, &rect);
    };
    const auto steps = [this] { return x->undo->undostack->count; };
    move(40);
    const long before = steps();
    // Unlike move, nudge leaves endtime as the last step set it, so 41 joins 40. The save lies
    // between 41 and 42, and only then may the count rise.
    nudge(41);
    EXPECT_EQ(steps(), before);
    jpatcher_marksaved(p);
    editorlog_saved(p);
    nudge(42);
    EXPECT_EQ(steps(), before + 1);
}

// The log tells what happened in its order, in all patchers of the document.
TEST_F(EditorLog, BeginsANewStepOnceAPatcherInsideWasEdited) {
    new_box(p, R"({"id": "v", "text": "p verse", "patcher": {"boxes": [
        {"box": {"zubclass": "testbox", "id": "i"}}]}})",
            "newobj");
    auto* const inner = (_jpatcher*)jbox_get_object(box("v"));
    ASSERT_TRUE(jpatcher_is_patcher(inner));
    const atom outside = symbol_atom("a"), inside = symbol_atom("i");
    const auto nudge = [](void* controller, const atom& moved, double place) {
        const _rect rect{place, 0, 50, 20};
        jpatchercontroller_setboxrect(controller, SETBOXRECT_RECORD, &moved, "patching_rect"_sym,
                                      &rect);
    };
    move(40);
    const long before = x->undo->undostack->count;
    nudge(x, outside, 41);
    EXPECT_EQ(x->undo->undostack->count, before);
    // This edit of i stands between 41 and 42. If 42 joined the step of 41, the log would tell it
    // before the move of i.
    nudge(inner->controller, inside, 10);
    nudge(x, outside, 42);
    EXPECT_EQ(x->undo->undostack->count, before + 1);
}

// A step that goes on takes the place of the last one, which made the box as it was at first.
TEST_F(EditorLog, KeepsWhatABoxTookInBeforeItsStepWentOn) {
    const auto add = [this](const char* text) {
        x->endtime = 1e18;
        _dictionary* const d = parse(text);
        jpatchercontroller_createobject(x, d, 0);
        object_free(d);
    };
    move(40);
    add(R"({"zubclass": "textbox", "id": "b"})");
    log();
    jbox_set_annotation(box("b"), "later");
    jbox_contentschanged(box("b"));
    log();
    // With endtime at 1e18, c joins the step that made b, so the log states that step again, after
    // the changed annotation of b was already written. The restored b must say "later" all the
    // same.
    add(R"({"zubclass": "textbox", "id": "c"})");
    restore(log());
    ASSERT_TRUE(box("b") && box("c"));
    EXPECT_STREQ(jbox_get_annotation(box("b")), "later");
}

TEST_F(EditorLog, BringsBackTheCordsOutsideOfAnInletThatWasReplaced) {
    _dictionary* const part = parse(R"({"id": "v", "zubclass": "newobj", "text": "p verse",
        "patcher": {"boxes": [{"box": {"zubclass": "inlet", "id": "i"}}]}})");
    jpatchercontroller_createobject(x, part, 0);
    object_free(part);
    jpatchercontroller_connectobjects(x, box("a"), 0, box("v"), 0, nullptr);
    _dictionary* const other = parse(R"({"boxes": [{"box": {"zubclass": "inlet"}}]})");
    const atom inlet = symbol_atom("i");
    void* const inside = ((_jpatcher*)jbox_get_object(box("v")))->controller;
    // The cord belongs to the outer patcher, the replacement is a step of the inner one, and the
    // saved file knows only a. So the log has to bring back v, its new inlet, and the cord that
    // had ended at the old one.
    jpatchercontroller_replaceboxes(inside, other, 1, &inlet, 0);
    object_free(other);
    restore(log());
    EXPECT_TRUE(jpatcher_getpatchline(p, box("a"), 0, box("v"), 0));
}

// Boxes at one place hear an outlet in the order in which they were connected.
TEST_F(EditorLog, KeepsTheOrderOfSendingToABoxWhoseContentsChange) {
    for (const char* id : {"b", "c"}) {
        const std::string record = std::string(R"({"zubclass": "testbox", "id": ")") + id +
                                   R"(", "patching_rect": [10, 90, 50, 20]})";
        _dictionary* const d = parse(record.c_str());
        jpatchercontroller_createobject(x, d, 0);
        object_free(d);
        jpatchercontroller_connectobjects(x, box("a"), 0, box(id), 0, nullptr);
    }
    const auto order = [this] {
        return jbox_getsendorder(box("a"), (outlet*)jbox_getoutlet(box("a"), 0));
    };
    const sendorder before = order();
    ASSERT_EQ(before.size(), 2u);
    // Both boxes lie at 10,90, so their places can't tell the order. The second round goes on with
    // the patcher that the first one restored, so the order has to survive two logs in a row.
    for (const char* id : {"b", "c"}) {
        jbox_set_annotation(box(id), "later");
        jbox_contentschanged(box(id));
        restore(log());
        ASSERT_STREQ(jbox_get_annotation(box(id)), "later");
        EXPECT_EQ(order(), before) << id;
    }
}

// Scripts make and delete boxes, messages change them.
TEST_F(EditorLog, HoldsWhatHappensWithoutAStep) {
    show(p);
    const auto put = [this](const char* id, double place) {
        const _rect rect{place, 0, 50, 20};
        jbox_set_patching_rect(box(id), &rect);
        jbox_redraw(box(id));
    };
    EXPECT_EQ(log(), "");
    // 35 differs from the file, so a log appears. Back at 30 nothing is unsaved, and it goes
    // again.
    put("a", 35);
    EXPECT_NE(log(), "");
    put("a", 30); // as the file has it
    EXPECT_EQ(log(), "");
    new_box(p, R"({"id": "made"})");
    new_box(p, R"({"id": "gone"})");
    jpatchercontroller_connectobjects(x, box("a"), 0, box("made"), 0, nullptr);
    log();
    // A log that names this box was written just before, so the next one has to tell that it went.
    object_free(box("gone"));
    put("made", 70);
    put("a", 45);
    object_attr_setsym(p, "description"_sym, "by a message"_sym);
    log();
    const auto hide_cord = [this] {
        object_attr_setchar(jpatcher_getpatchline(p, box("a"), 0, box("made"), 0), "hidden"_sym, 1);
    };
    hide_cord();
    object_method(box("made"), "sendtoback"_sym);
    // The second round restores from a log that a restored patcher wrote, so nothing may get lost
    // on the way through one.
    for (int crashes = 0; crashes < 2; ++crashes) {
        _jpatcher* const crashed = p;
        const std::string name = log(), text = read("logs/" + name);
        restore(name);
        ASSERT_EQ(boxes_of(p), boxes_of(crashed)) << text;
        EXPECT_EQ(places("a made"), "45,0 70,0");
        const auto* const line = jpatcher_getpatchline(p, box("a"), 0, box("made"), 0);
        ASSERT_TRUE(line);
        EXPECT_TRUE(line->hidden);
        EXPECT_EQ(((_jbox*)p->boxes->head->thing)->id, "made"_sym);
        EXPECT_EQ(object_attr_getsym(p, "description"_sym), "by a message"_sym);
        EXPECT_TRUE(jpatcher_getdirty(p));
        // Making the cord is the one step here, so undo takes the cord away while the boxes made
        // without a step stay.
        EXPECT_EQ(jpatchercontroller_undo(x), 0);
        EXPECT_FALSE(jpatcher_getpatchline(p, box("a"), 0, box("made"), 0));
        jpatchercontroller_redo(x);
        show(p);
        hide_cord();                                               // which the step didn't
        ((jpatchercontroller*)crashed->controller)->logfolder = 0; // it is another one's now
        // Freeing a patcher deletes its log. With logfolder at 0 the file stays for the restored
        // patcher, which goes on with it.
        object_free(crashed);
    }
}

// What other programs do while a box is read is no reason to read it seldom.
TEST_F(EditorLog, LooksAgainSoonAtABoxThatHadToWait) {
    show(p);
    // Reading this box now takes at least 400 ms, most of them asleep, and then gives the usual
    // record.
    object_addmethod(
        box("a"),
        (method) +
            [](_jbox* x, _dictionary* d) {
                std::this_thread::sleep_for(std::chrono::milliseconds(400));
                jbox_appendtodictionary(x, d);
            },
        "appendtodictionary", ATYPE_CANT, 0);
    // Until somebody has seen it, but not as long as a box rests whose reading takes that long.
    const auto look = [this](bool differs) {
        using namespace std::chrono;
        // At least three surveys are made. Then they go on until the answer is the wanted one or
        // six seconds have passed, so that a failure comes to an end, too.
        const auto end = steady_clock::now() + seconds(6);
        for (int rounds = 0;
             rounds < 3 || (editorlog_valuesdiffer(p) != differs && steady_clock::now() < end);
             ++rounds) {
            g_boxes_redrawn = true;
            editorlog_survey(false);
        }
        return editorlog_valuesdiffer(p);
    };
    editorlog_surveyanew(p);
    EXPECT_FALSE(look(false));
    const _rect rect{35, 0, 50, 20};
    jbox_set_patching_rect(box("a"), &rect);
    EXPECT_TRUE(look(true));
}

// As soon as in a small patcher: a look at all boxes takes longer than a crash may take away.
TEST_F(EditorLog, FindsWhatMovedInALargePatcher) {
    for (int i = 0; i < 4000; ++i)
        add_box(("many" + std::to_string(i)).c_str(), 0, 0);
    show(p);
    const auto look = [] {
        g_boxes_redrawn = true;
        editorlog_survey(false);
    };
    editorlog_surveyanew(p);
    // The flag stays set while a survey has boxes left, so this loop makes one whole round. After
    // it a single look has to find many2000 among more than 4000 boxes, so what was redrawn must
    // come before the rest.
    do
        look();
    while (g_boxes_redrawn); // the round goes on
    EXPECT_FALSE(editorlog_valuesdiffer(p));
    const _rect rect{35, 0, 50, 20};
    jbox_set_patching_rect(box("many2000"), &rect);
    jbox_redraw(box("many2000"));
    jpatcher_redrawpendingnow(p);
    look();
    EXPECT_TRUE(editorlog_valuesdiffer(p));
}

// Else all patchers would be looked through without end.
TEST_F(EditorLog, WaitsForNoBoxWhoseWindowHasClosed) {
    void* const view = show(p);
    const auto look = [] {
        g_boxes_redrawn = true;
        editorlog_survey(false);
        return g_boxes_redrawn.load();
    };
    editorlog_surveyanew(p);
    while (look()) {
    }
    // The box is reported as redrawn, and then its window goes before a survey has read it. The
    // survey must drop it: if it left the flag set, each look would ask for another.
    jbox_redraw(box("a"));
    jpatcher_redrawpendingnow(p);
    object_free(view);
    EXPECT_FALSE(look());
}

TEST_F(EditorLog, LeavesTheLooksOfABoxWhoseContentsChange) {
    show(p);
    log();
    _dictionary* const d = parse(R"({"id": "b", "zubclass": "newobj", "text": "p verse",
        "textcolor": [1, 0, 0, 1], "patching_rect": [0, 0, 90, 22]})");
    jpatchercontroller_createobject(x, d, 0);
    object_free(d);
    log();
    jbox_set_annotation(box("b"), "changed");
    jbox_contentschanged(box("b"));
    const auto record = [this] {
        const Owned<_dictionary> d(dictionary_new());
        object_method(box("b"), "appendtodictionary"_sym, d.get());
        return ::json(d.get());
    };
    // The whole record is compared, so the colour and the size from the making of b must come
    // back, although the last log was written for the annotation.
    const std::string before = record();
    restore(log());
    ASSERT_TRUE(box("b"));
    EXPECT_EQ(record(), before);
}

static void fill_disk(bool full) {
    static std::unique_ptr<FullDisk> disk; // of the thread that writes
    // The disk is filled and emptied by a job of the writing thread, and writing_finish waits for
    // it, so the next write finds the new state.
    writing_add([full] { disk = full ? std::make_unique<FullDisk>(1) : nullptr; });
    writing_finish();
}

// Whoever edits sees that a crash would take the edits, until the disk has room again.
TEST_F(EditorLog, SaysWhileEditsCannotBeKept) {
    show(p);
    long code = 0;
    // The disk fills either before there is a log or when one has been begun, so both the first
    // write and a later one must report the failure.
    for (const bool begun : {false, true}) {
        SCOPED_TRACE(begun);
        make_saved();
        show(p);
        if (begun) {
            move(35);
            log();
        }
        fill_disk(true);
        move(40);
        log();
        EXPECT_EQ(editorlog_failures(&code), 1);
        EXPECT_EQ(code, DISK_FULL);
        log();
        const std::string told = posted(); // as the test's windows have no bar
        EXPECT_TRUE(told.ends_with("the disk is full")) << told;
        // 40 couldn't be written, and 50 comes while the disk is still full. Once there is room,
        // the log must be whole and hold the box at 50, not just go on with the next edit.
        move(50);
        fill_disk(false);
        log();
        EXPECT_EQ(editorlog_failures(&code), 0);
        _dictionary* const whole = editorlog_whole(log().c_str());
        ASSERT_TRUE(whole);
        object_free(whole);
        EXPECT_NE(read("logs/" + log()).find("[ 50.0, 0.0, 50.0, 20.0 ]"), std::string::npos)
            << read("logs/" + log());
        object_free(p);
    }
    make_saved();
}

TEST_F(EditorLog, GoesWhenNothingIsUnsaved) {
    // The move from the saved 30 to 40 makes a log, and undo back to 30 removes it. One more undo
    // leads to 20, which differs from the file again.
    EXPECT_EQ(log(), "");
    move(40);
    EXPECT_NE(log(), "");
    jpatchercontroller_undo(x);
    EXPECT_EQ(log(), "");
    EXPECT_EQ(listing("logs"), "");
    jpatchercontroller_undo(x);
    EXPECT_NE(log(), "");
    object_free(p);
    writing_finish();
    EXPECT_EQ(listing("logs"), "");
}

TEST_F(EditorLog, IsNotWrittenWhenNobodyWantsIt) {
    g_zubapp_disablecrashrecovery = 1;
    move(40);
    EXPECT_EQ(log(), "");
    // A log name that is given from outside doesn't switch logging on, either.
    jpatchercontroller_setlogfilename(x, "none.log");
    EXPECT_EQ(log(), "");
}

TEST_F(EditorLog, HoldsWhatWasDoneWhileNobodyWantedIt) {
    move(40);
    EXPECT_NE(log(), "");
    g_zubapp_disablecrashrecovery = 1;
    add_box("b", 0, 0);
    move(50);
    EXPECT_EQ(log(), "");
    EXPECT_EQ(listing("logs"), "");
    g_zubapp_disablecrashrecovery = 0;
    // b and the move to 50 happened while logging was off, and the old log is gone. The step to 60
    // alone couldn't lead there from the saved file, so the new log has to hold b as well.
    move(60);
    const std::string name = log();
    _dictionary* const whole = editorlog_whole(name.c_str());
    ASSERT_TRUE(whole) << read("logs/" + name);
    object_free(whole);
    EXPECT_NE(read("logs/" + name).find("\"b\""), std::string::npos);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
