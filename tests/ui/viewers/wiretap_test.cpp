// Watchpoints: what they record, and what becomes of them.
#include "app/tracing.h"
#include "graphics/context.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/probes.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "patcher/saving/changedfiles.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"
#include "tests/support/stored.h"
#include "tests/ui/console/support/console.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/shown.h"
#include "tests/ui/tables/support/described.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/editors/JedCodeEditorComponent.h"
#include "ui/tables/DataViewComponent.h"
#include "ui/viewers/tapwindow.h"
#include "ui/viewers/wiretap.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/eventcontext.h"
#include "zub/jpatchercontroller.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <chrono>
#include <functional>
#include <thread>
#include <utility>

namespace {

// Does nothing with what arrives. It only has to exist, so that the receiving viewbox has a method
// for bang, int and set and a test can look at the cord alone.
static void hear(void*) {
}

// Gives each test two viewboxes and a cord from the first outlet of one to the first inlet of the
// other, with tracing on. Tests reach the watchpoint through the cord: watch() sets, changes or
// removes it, tap() and last() read it, and send() puts a message through the cord's outlet.
class Watchpoint : public ConsoleTest {
protected:
    void SetUp() override {
        ConsoleTest::SetUp();
        // The class outlives a single test, while SetUp runs before every one. The static
        // initializer adds the methods once per process.
        static const bool added [[maybe_unused]] = [] {
            zubclass* const c = class_findbyname("box"_sym, "viewbox"_sym);
            class_addmethod(c, (method)hear, "bang", 0);
            class_addmethod(c, (method)hear, "int", ATYPE_LONG, 0);
            class_addmethod(c, (method)hear, "set", ATYPE_GIMME, 0);
            return true;
        }();
        patcher = new_patcher();
        from = new_box(patcher, "viewbox", R"({"id": "from", "patching_rect": [10, 10, 50, 20]})");
        to = new_box(patcher, "viewbox", R"({"id": "to", "patching_rect": [10, 90, 50, 20]})");
        line = connect(from, 0, to, 0);
        // A watchpoint records nothing while this is 0, so it is on before a test sends its first
        // message.
        g_msg_debug_tracing = 1;
    }
    // The base class cleans up first. Many tests leave their watchpoints on the cord, so the count
    // can be zero only after the patchers are gone. Tracing is reset last, so that it doesn't leak
    // into the next test.
    void TearDown() override {
        ConsoleTest::TearDown();
        EXPECT_EQ(wiretap_count(), 0);
        g_msg_debug_tracing = 0;
    }
    // Sets number and flags together, as one attribute of two atoms. An id of 0 lets the program
    // pick the number, as does one that is taken already; flags of 0 remove the watchpoint. This
    // goes past the patcher's controller, so it leaves no undo step.
    static void watch(_jpatchline* cord, long id, long flags) {
        atom values[2];
        atom_setlong(values, id);
        atom_setlong(values + 1, flags);
        object_attr_setvalueof(cord, "wiretap_info"_sym, 2, values);
    }
    static wiretap* tap(_jpatchline* cord) { return (wiretap*)cord->wiretap; }
    // Needs a watchpoint on the cord: tap() gives null once it is removed, and nothing here checks
    // for that.
    static std::string last(_jpatchline* cord) {
        return wiretap_text(tap(cord)->record->lastmessage, 0);
    }
    // Passes the selector on as it is, even for "list" and "int", so a test can see how the
    // watchpoint words it.
    void send(const char* selector, std::vector<atom> atoms) const {
        outlet_anything(line->outlet, gensym(selector), (short)atoms.size(), atoms.data());
    }

    _jpatcher* patcher;
    _jbox *from, *to;
    _jpatchline* line;
};

} // namespace

TEST_F(Watchpoint, RecordsWhatPasses) {
    watch(line, 0, WIRETAP_WATCH);
    ASSERT_NE(line->wiretap, nullptr);
    EXPECT_EQ(line->wiretap_id, 1);
    ASSERT_NE(tap(line)->changed, nullptr);
    wiretap_record& record = *tap(line)->record;
    // Before the first message the history gives an empty list and not three blank atoms.
    EXPECT_TRUE(record.past.recent(3).empty());
    for (int i = 1; i <= 5; ++i)
        outlet_int(line->outlet, i);
    EXPECT_EQ(last(line), "5");
    EXPECT_EQ(record.count, 5);
    // The newest value is held apart as the last message, so recent() leaves it out: after 1 to 5,
    // the last is 5 and the three before it are 4 3 2, newest first.
    EXPECT_EQ(wiretap_text(record.past.recent(3), 1), "4 3 2");
    outlet_bang(line->outlet);
    EXPECT_EQ(last(line), "bang");
    send("set", {long_atom(1), long_atom(2)});
    EXPECT_EQ(last(line), "set 1 2");
    // The word "list" is dropped from the text, while "set" above is kept.
    send("list", {long_atom(1), long_atom(2)});
    EXPECT_EQ(last(line), "1 2");

    // With tracing off the message still goes out, but the watchpoint neither counts nor keeps it.
    // The count is compared with its value from before, as other messages have raised it already.
    const int64_t before = record.count;
    g_msg_debug_tracing = 0;
    outlet_int(line->outlet, 9);
    g_msg_debug_tracing = 1;
    EXPECT_EQ(record.count, before);
    watch(line, 0, 0);
    EXPECT_EQ(line->wiretap, nullptr);
    // The wiretap is gone at once, but tracing is checked only after the scheduler's queue has
    // been worked off.
    sched_dequeue();
    EXPECT_FALSE(g_msg_debug_tracing); // it was the last one
}

TEST(History, KeepsTheNewestAtoms) {
    // Holds 2048 atoms. After 2050 have been appended, 1 and 2 have dropped out, so all() runs
    // from 3 at the front to 2050 at the back, oldest first.
    history past(2048);
    atom a;
    for (int i = 1; i <= 2050; ++i) {
        atom_setlong(&a, i);
        past.append(a);
    }
    const std::vector<atom> all = past.all();
    ASSERT_EQ(all.size(), 2048u);
    EXPECT_EQ(atom_getlong(&all.front()), 3);
    EXPECT_EQ(atom_getlong(&all.back()), 2050);
    // Here 2050 is the newest and is skipped. The number asked for is kept within bounds: 0 still
    // gives three atoms, and 100 gives sixteen.
    EXPECT_EQ(wiretap_text(past.recent(0), 1), "2049 2048 2047");
    EXPECT_EQ(past.recent(100).size(), 16u);
}

TEST_F(Watchpoint, PrintsForTheSenderUnderItsNumber) {
    watch(line, 7, WIRETAP_WATCH | WIRETAP_PRINT);
    _jpatchline* const other = connect(from, 1, to, 0);
    // Two watchpoints can't share a number. The second asks for 7, which the first one has, and
    // gets 1 instead.
    watch(other, 7, WIRETAP_WATCH); // taken
    EXPECT_EQ(other->wiretap_id, 1);
    outlet_int(line->outlet, 3);
    outlet_bang(line->outlet);
    // The text is selector, space, arguments. A plain number has no selector, which leaves two
    // spaces before the 3; a bang has no arguments, which leaves a space at its end. The second
    // cord adds no lines, as it isn't the one that carries the message.
    EXPECT_EQ(lines(), "viewbox: (to viewbox)  3\nviewbox: (to viewbox) bang \n");
    EXPECT_EQ(store().getRows()[0]->badge, 7);
    // The row refers to the sending box, not to the receiver that its text names.
    EXPECT_EQ(postrow_getreferent(store().getRows()[0]), (object*)from);
}

TEST_F(Watchpoint, SurvivesReconnectingSavingAndUndo) {
    void* const controller = jpatcher_get_controller(patcher);
    atom cord, values[2];
    atom_setobj(&cord, line);
    atom_setlong(values, 0);
    atom_setlong(values + 1, WIRETAP_WATCH);
    // Set through the controller, unlike in watch(), so that there is a step to undo further down.
    jpatchercontroller_setattr(controller, 1, &cord, "wiretap_info"_sym, -1, 2, values);
    outlet_int(line->outlet, 1);
    // The record has to outlast the unplugged state: one message before and one after make a count
    // of 2, where a new record would have 1.
    jpatchline_unplug(line);
    jpatchline_plugin(line);
    outlet_int(line->outlet, 2);
    EXPECT_EQ(tap(line)->record->count, 2);

    _dictionary* const d = dictionary_new();
    // The attribute holds both values in one pair, but the saved cord has a key for each.
    jpatchline_appendtodictionary(line, d);
    long id = 0, flags = 0;
    dictionary_getlong(d, "watchpoint_id"_sym, &id);
    dictionary_getlong(d, "watchpoint_flags"_sym, &flags);
    EXPECT_EQ(id, 1);
    EXPECT_EQ(flags, WIRETAP_WATCH);
    object_free(d);

    jpatchercontroller_undo(controller);
    EXPECT_EQ(line->wiretap, nullptr);
    jpatchercontroller_redo(controller);
    ASSERT_NE(line->wiretap, nullptr);
    // The cord itself goes now and takes its watchpoint along. From here on line is not to be
    // used; the cord that undo brings back is taken from the patcher's list instead.
    jpatchercontroller_removelines(controller, 1, &cord);
    EXPECT_EQ(wiretap_count(), 0);
    jpatchercontroller_undo(controller);
    EXPECT_EQ(wiretap_count(), 1);

    auto* const restored = (_jpatchline*)jpatcher_linelist(patcher)->head->thing;
    // An unplugged cord still has its watchpoint, which still knows the sender. Freeing the sender
    // must remove it, or it would keep a pointer to a box that is gone.
    jpatchline_unplug(restored);
    object_free(from); // which the watchpoint has known
    EXPECT_EQ(wiretap_count(), 0);
}

TEST_F(Watchpoint, RestsWhileItsCordIsDisabled) {
    watch(line, 0, WIRETAP_WATCH);
    object_attr_setlong(line, "disabled"_sym, 1);
    // The same outlet and inlet can be joined once more because the first cord is disabled.
    _jpatchline* const other = connect(from, 0, to, 0);
    ASSERT_NE(other, nullptr);
    // Changing the flags of a resting watchpoint must not wake it. The 1 sent next goes uncounted,
    // so after the cord is enabled again the 2 makes the count 1 and not 2.
    watch(line, 0, WIRETAP_WATCH | WIRETAP_PRINT);
    outlet_int(line->outlet, 1);
    EXPECT_EQ(tap(line)->record->count, 0); // it went through the other cord
    // The second cord goes before the first is enabled, so that the two never join the same outlet
    // and inlet at once.
    object_free(other);
    object_attr_setlong(line, "disabled"_sym, 0);
    outlet_int(line->outlet, 2);
    EXPECT_EQ(tap(line)->record->count, 1);
}

TEST_F(Watchpoint, GoesWithAllOthersInOneStep) {
    watch(line, 0, WIRETAP_WATCH);
    watch(connect(from, 1, to, 0), 0, WIRETAP_BREAK);
    watch(connect(to, 0, from, 0), 0, WIRETAP_WATCH);
    tapviewer_removeall();
    EXPECT_EQ(wiretap_count(), 0);
    void* const controller = jpatcher_get_controller(patcher);
    EXPECT_STREQ(jpatchercontroller_topundoname(controller), "Remove All Watchpoints");
    jpatchercontroller_undo(controller);
    EXPECT_EQ(wiretap_count(), 3);
    // A single undo has brought all three back and nothing is left to undo: the removal was one
    // step, and the calls of watch() made none.
    EXPECT_FALSE(jpatchercontroller_canundo(controller));
}

// Copies of a file have them, too. Whoever removes them there has edited nothing.
TEST_F(Watchpoint, KeepsNoCopyFromANewerFile) {
    const TestFolder folder;
    // Writes the file anew with further boxes spliced in behind "b". The saved cord has a
    // watchpoint, so a loaded copy brings one with it.
    const auto write = [&](const char* more) {
        folder.write("voice.zubpat", std::string(R"({"patcher": {"fileversion": 1, "boxes": [
            {"box": {"zubclass": "viewbox", "id": "a"}},
            {"box": {"zubclass": "viewbox", "id": "b"}})") +
                                         more + R"(], "lines": [{"patchline": {"source": ["a", 0],
            "destination": ["b", 0], "watchpoint_id": 5, "watchpoint_flags": 1}}]}})");
    };
    write("");
    // Declared after the folder and therefore destroyed before it.
    const Searched searched(folder.id());
    _jbox* const box = new_box(patcher, "bpatcher", R"({"name": "voice.zubpat"})");
    // Asked for anew each time and not kept, since a reload may change which patcher the box
    // holds.
    const auto copy = [=] { return (_jpatcher*)jbox_get_object(box); };
    // Saves a version with one more box and reports the change to the copy. If the box turns up,
    // the copy was reloaded; if not, the copy was kept as it was. The extra id must differ from
    // call to call, or a box from an earlier reload would pass for a new one.
    const auto has_newer = [&](const char* id) {
        write(
            (std::string(R"(, {"box": {"zubclass": "viewbox", "id": ")") + id + R"("}})").c_str());
        jpatcher_filechanged(copy());
        return jpatcher_getboxfromid(copy(), gensym(id)) != nullptr;
    };
    _patcherview* const view = show(patcher);
    ASSERT_EQ(wiretap_count(), 1);
    tapviewer_removeall();
    ASSERT_EQ(wiretap_count(), 0);
    // The box's name is disabled while its copy has edits that aren't saved. Removing the
    // watchpoints must not count as one, so the newer file with "c" still comes in.
    EXPECT_FALSE(object_attr_getdisabled(box, "name"_sym)); // as with unsaved edits
    EXPECT_TRUE(has_newer("c"));

    // The inspector shows the patcher itself where nothing is selected.
    const double red[] = {1, 0, 0, 1};
    std::vector<atom> color;
    for (const double each : red)
        color.push_back(float_atom(each));
    // A colour is a real edit. Now the name is disabled and the file with "d" is not loaded over
    // it.
    jpatchercontroller_setpatcherattr(jpatcher_get_controller(copy()), "bgcolor"_sym, 4,
                                      color.data());
    EXPECT_TRUE(object_attr_getdisabled(box, "name"_sym));
    EXPECT_FALSE(has_newer("d"));
    object_free(view);
    object_free(box);
}

TEST_F(Watchpoint, StopsTheSenderWhereMessagesMayWait) {
    // Static because the method that calls it is a plain function pointer and can't capture. What
    // is assigned below refers to locals of this test, so it may run only until the test ends.
    static std::function<void()> loop;
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("stoppedapplication", nullptr, nullptr, sizeof(object), nullptr, 0);
        class_addmethod(
            made, (method) + [](void*) { loop(); }, "run", ATYPE_CANT, 0);
        class_addmethod(
            made, (method) + [](void*, short) {}, "quit", ATYPE_CANT, 0);
        return made;
    }();
    void* const application = object_alloc(c);
    // The object bound to this symbol is told to run when a message is stopped. This one returns
    // at once, after calling loop, so the test doesn't hang. The former object is put back at the
    // end, before this one is freed.
    void* const before = std::exchange("zubapplication"_sym->thing, application);
    const kernel_upcalls upcalls = g_upcalls;
    g_upcalls.object_reveal = [](void*, long) -> void* { return nullptr; };
    const uint32_t edition = g_zub_target_flags;
    int stops = 0;
    // Runs inside outlet_int, while the message is held: the cord pulsates, and the top of the
    // message stack carries the watchpoint's number.
    loop = [&] {
        ++stops;
        EXPECT_TRUE(line->pulsating);
        EXPECT_EQ(msg_stack_getstacktop(msg_stack_current())->watchpoint, 4);
        msg_debug_step();
    };
    watch(line, 4, WIRETAP_BREAK);
    outlet_int(line->outlet, 1);
    EXPECT_EQ(stops, 0);
    // The same watchpoint let the 1 pass without stopping. With this flag set, the 2 stops.
    g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
    outlet_int(line->outlet, 2);
    EXPECT_EQ(stops, 1);
    EXPECT_FALSE(line->pulsating);
    EXPECT_EQ(tap(line)->record->count, 0); // it doesn't watch
    // Stopping and recording are independent flags. With both set, the 3 stops the sender and is
    // recorded as well.
    watch(line, 4, WIRETAP_BREAK | WIRETAP_WATCH);
    outlet_int(line->outlet, 3);
    EXPECT_EQ(stops, 2);
    EXPECT_EQ(last(line), "3");
    g_zub_target_flags = edition;
    g_upcalls = upcalls;
    "zubapplication"_sym->thing = before;
    object_free(application);
}

TEST_F(Watchpoint, StandsInATable) {
    std::string all;
    // Describes the table's rows and then draws the number cell of each into a picture of its own,
    // 22 by 22. Each look makes a new table and frees it again, so nothing carries over but the
    // watchpoints.
    const auto look = [&](const char* when) {
        _jbox* const table =
            new_box(patcher, "tapviewer", R"({"patching_rect": [0, 120, 400, 100]})");
        _jdataview* const rows = ((_tapviewer*)table)->table;
        all += when + ("\n" + described(rows));
        _patcherview* const view = show(patcher);
        // Ends at the first index for which the section has no row.
        for (long i = 0;
             void* const row = jdataview_id2row(rows, jdataview_getnthsection(rows, 0), i); ++i)
            all += "    number " + std::to_string(i + 1) + "\n" +
                   drawn(22, 22, [&](juce::Graphics& g) {
                       // The paint method draws into the view's graphics, so these are lent to the
                       // view for one cell. They are taken out again as they are destroyed, which
                       // leaves no dangling pointer. The method takes doubles and must be called
                       // through a pointer of its exact type.
                       view->graphics = jgraphics_create_internal(g, {}, 22, 22);
                       using Paint =
                           void (*)(void*, void*, symbol*, void*, long, long, double, double);
                       ((Paint)zgetfn(table, "number_paint"_sym))(table, view, "number"_sym, row, 0,
                                                                  i, 22, 22);
                       jgraphics_destroy(std::exchange(view->graphics, nullptr));
                   });
        object_free(view);
        object_free(table);
    };
    object_attr_setsym(patcher, "title"_sym, "My Patch"_sym);
    const long kinds[] = {0,
                          WIRETAP_WATCH,
                          WIRETAP_BREAK,
                          WIRETAP_WATCH | WIRETAP_BREAK,
                          WIRETAP_WATCH | WIRETAP_PRINT,
                          WIRETAP_PRINT};
    std::vector<_jpatchline*> cords;
    for (const long flags : kinds) {
        _jbox* const receiver =
            new_box(patcher, "viewbox", R"({"patching_rect": [10, 90, 50, 20]})");
        cords.push_back(connect(from, 0, receiver, 0));
        // Flags of 0 would remove the watchpoint. For that case it is set up as watching first,
        // and its own flags attribute is cleared afterwards.
        watch(cords.back(), 0, flags ? flags : (long)WIRETAP_WATCH);
        if (!flags)
            object_attr_setlong(cords.back()->wiretap, "flags"_sym, 0);
    }
    const uint32_t edition = g_zub_target_flags;
    g_zub_target_flags |= EDITION_PRODUCT_FOLDERS;
    look("before");
    g_msg_debug_tracing = 0;
    look("without tracing");
    g_msg_debug_tracing = 1;
    for (const atom& value : {long_atom(3), float_atom(2.5), symbol_atom("two words")}) {
        const symbol* const kind = value.type == ATYPE_LONG ? "int"_sym : "set"_sym;
        // Cords that break are passed over, which leaves four of the six. They get the value
        // straight from here, not through an outlet.
        for (_jpatchline* const cord : cords)
            if (tap(cord)->flags != WIRETAP_BREAK &&
                tap(cord)->flags != (WIRETAP_WATCH | WIRETAP_BREAK))
                object_method(tap(cord), "monitor"_sym, kind, 1L, &value);
    }
    // Lets the table show a row whose history is switched off next to others that keep theirs.
    tap(cords[1])->record->keepshistory = false;
    look("after some messages");
    all += "posted\n" + lines();
    g_msg_debug_tracing = 1;
    g_zub_target_flags = edition;
    look("where nothing pauses");
    expect_stored("tests/ui/viewers/watchpoints.txt", all);
    tapviewer_removeall();
}

TEST_F(Watchpoint, IsListedUnderTheNewNameOfItsPatcher) {
    watch(line, 0, WIRETAP_WATCH);
    _jpatcher* const around = new_patcher();
    ASSERT_TRUE(new_box(around, "tapviewer", R"({"patching_rect": [0, 0, 400, 100]})"));
    _patcherview* const view = show(around);
    {
        OffscreenWindow window(view);
        // Lets timers and messages run once and tells whether that led to a repaint.
        const auto repainted = [&] {
            pass_time(0);
            handle_messages();
            return window.take_repaints();
        };
        // Opening the window causes repaints of its own. They are drained first, at most 20
        // rounds, so that the one after the renaming comes from the new title.
        for (int i = 0; i < 20 && repainted(); ++i) {
        }
        object_attr_setsym(patcher, "title"_sym, "Renamed"_sym);
        EXPECT_TRUE(repainted());
    }
    object_free(view);
}

// The window repaints while another thread sends.
TEST_F(Watchpoint, IsReadWhileMessagesPass) {
    watch(line, 0, WIRETAP_WATCH);
    _jbox* const table = new_box(patcher, "tapviewer", R"({"patching_rect": [0, 120, 400, 100]})");
    ASSERT_NE(table, nullptr);
    _patcherview* const view = show(patcher);
    constexpr int messages = 1'000'000;
    std::atomic<bool> running = true;
    std::thread sender([&] {
        for (int i = 0; i < messages; ++i)
            outlet_int(line->outlet, i);
        running = false;
    });
    // Nothing else works off the queues here, so this thread does, painting in between while the
    // other one writes to the record.
    while (running) {
        sysqelem_dequeue();
        sched_dequeue();
        paint(view);
    }
    // Once the sender has ended, the count can be read without the lock. It must match exactly: no
    // message may be lost to the painting.
    sender.join();
    EXPECT_EQ(tap(line)->record->count, messages);
}

TEST_F(Watchpoint, ChangesAndGoesWhileAnotherThreadSends) {
    std::atomic<bool> running = true;
    std::atomic<int> sent = 0;
    std::thread sender([&] {
        critical_region* const clocks = scheduler_get_timer_critical(scheduler_getglobal());
        while (running) {
            critical_enter(clocks); // as the timer thread does
            for (int i = 0; i < 20; ++i)
                outlet_int(line->outlet, i);
            critical_exit(clocks);
            ++sent;
            std::this_thread::sleep_for(std::chrono::microseconds(10)); // others get in
        }
    });
    for (int i = 0; i < 200; ++i) {
        watch(line, 0, WIRETAP_WATCH);
        // The burst under way when the count of bursts is read may have begun before the
        // watchpoint was there. If 7 are done, the 8th may be partly missed, but the 9th is whole,
        // so at least 20 messages must have been recorded.
        for (const int before = sent; sent < before + 2;)
            std::this_thread::yield();
        {
            // The sender is still running, so the count is read under the record's lock. The block
            // gives it up before the watchpoint is changed and removed.
            std::lock_guard hold(tap(line)->record->lock);
            EXPECT_GE(tap(line)->record->count, 20);
        }
        sysqelem_dequeue();
        watch(line, 1, WIRETAP_WATCH | WIRETAP_PRINT);
        watch(line, 0, 0);
    }
    running = false;
    sender.join();
}

// Who had tracing switched off, or opens a patcher with others, isn't surprised by it.
TEST_F(Watchpoint, IsTracedAgainWhenItComesBack) {
    void* const controller = jpatcher_get_controller(patcher);
    watch(line, 0, WIRETAP_WATCH);
    atom both[] = {object_atom(from), object_atom(to)};
    // Cutting both boxes takes the cord and its watchpoint along, and being the last one it
    // switches tracing off.
    object_method_typed(controller, "cut"_sym, 2, both, nullptr);
    sched_dequeue();
    EXPECT_EQ(wiretap_count(), 0);
    EXPECT_FALSE(g_msg_debug_tracing);
    // A watchpoint that arrives while a patcher is loading must leave tracing off, unlike one that
    // comes back by paste or undo.
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_NONE, nullptr, nullptr);
    _jpatcher* const other = new_patcher();
    _jpatchline* const another =
        connect(new_box(other, "viewbox", "{}"), 0, new_box(other, "viewbox", "{}"), 0);
    watch(another, 0, WIRETAP_WATCH);
    eventcontext_end();
    sched_dequeue();
    EXPECT_FALSE(g_msg_debug_tracing);
    // Removed again, so that the counts below are those of the first patcher.
    watch(another, 0, 0);
    sched_dequeue();
    // Paste brings the watchpoint back and undo takes that paste away again, so both the count and
    // tracing are 1 after the first and 0 after the second.
    for (const auto back : {jpatchercontroller_paste, jpatchercontroller_undo}) {
        back(controller);
        sched_dequeue();
        EXPECT_EQ(wiretap_count(), back == jpatchercontroller_paste);
        EXPECT_EQ(g_msg_debug_tracing, back == jpatchercontroller_paste);
    }
    jpatchercontroller_undo(controller); // of the cut
    sched_dequeue();
    EXPECT_TRUE(g_msg_debug_tracing);
    // Now tracing is switched off on request, not because the last watchpoint went. Cutting again
    // and undoing it brings the watchpoint back but must leave tracing off.
    trace_enable(0);
    jpatchercontroller_redo(controller);
    sched_dequeue();
    jpatchercontroller_undo(controller);
    sched_dequeue();
    EXPECT_EQ(wiretap_count(), 1);
    EXPECT_FALSE(g_msg_debug_tracing);
}

TEST_F(Watchpoint, HasABadgeOnItsCord) {
    _patcherview* const view = show(patcher);
    patcherview_set_locked(view, 0);
    // The sender ends at y 30 and the receiver begins at 90, so 60 is halfway down the cord. The
    // picture has twice the size, which makes this pixel 40, 120.
    const juce::Colour before = paint(view, 2).getPixelAt(2 * 20, 2 * 60);
    watch(line, 0, WIRETAP_WATCH);
    const juce::Image image = paint(view, 2);
    save(image, "watchpoint.png");
    EXPECT_NE(image.getPixelAt(2 * 20, 2 * 60), before);
    // A view opened after the watchpoint was set must draw the badge too, not just the one that
    // was open at the time.
    _patcherview* const later = show(patcher);
    patcherview_set_locked(later, 0);
    EXPECT_EQ(paint(later, 2).getPixelAt(2 * 20, 2 * 60), image.getPixelAt(2 * 20, 2 * 60));
    jpatchline_pulsate(line, 1);
    jpatchline_pulsate(line, 0);
}

// At its cord and in the console as a person would say it, in the table as one would type it.
TEST_F(Watchpoint, TellsAMessageWhereverItIsWatched) {
    if (!runs_on_display())
        return;
    // The three texts differ in small ways: the console puts a space before a message without
    // selector, and the table quotes a symbol with spaces and escapes a comma, so that the text
    // could be typed in again.
    const struct {
        const char* selector;
        std::vector<atom> atoms;
        const char *atcord, *printed, *typed;
    } cases[] = {
        {"set",
         {symbol_atom("two words"), long_atom(3)},
         "set two words 3",
         "set two words 3",
         "set \"two words\" 3"},
        {"set", {symbol_atom("a,b")}, "set a,b", "set a,b", "set a\\,b"},
        {"list",
         {long_atom(1), symbol_atom("no quotes")},
         "1 no quotes",
         " 1 no quotes",
         "1 \"no quotes\""},
        {"int", {long_atom(5)}, "5", " 5", "5"},
    };
    _patcherview* const view = show(patcher);
    patcherview_set_locked(view, 0);
    view->canvas->setTopLeftPosition(200, 200);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    watch(line, 3, WIRETAP_WATCH | WIRETAP_PRINT);
    _jbox* const table = new_box(patcher, "tapviewer", R"({"patching_rect": [0, 120, 400, 100]})");
    const auto atcord = [] {
        const juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (const auto* const bubble =
                    dynamic_cast<MyBubbleMessageComponent*>(desktop.getComponent(i)))
                return bubble->getText().toStdString();
        return std::string("no bubble");
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.typed);
        send(c.selector, c.atoms);
        // The console isn't cleared between the cases, so only the end of its text is compared.
        const std::string printed = lines(),
                          line_end = std::string("(to viewbox) ") + c.printed + "\n";
        EXPECT_TRUE(printed.ends_with(line_end)) << printed;
        EXPECT_TRUE(wait_until([&] { return atcord() == c.atcord; })) << atcord();
        char text[100] = "";
        object_method(table, "getcelltext"_sym, "value"_sym, line->wiretap, text,
                      (long)sizeof text);
        EXPECT_STREQ(text, c.typed);
    }
}

TEST_F(Watchpoint, IsSwitchedInItsWindow) {
    if (!runs_on_display())
        return;
    const WindowManager manager; // a window is clicked after another one came to the front
    watch(line, 0, WIRETAP_WATCH);
    for (int i = 1; i <= 5; ++i)
        outlet_int(line->outlet, i);
    tapcontroller_show();
    const auto settle = [] {
        handle_messages(30);
        list();
        handle_messages(30);
    };
    settle();
    juce::TopLevelWindow* window = window_named("Watchpoints");
    ASSERT_NE(window, nullptr);
    auto* const table = find_within<DataViewComponent>(*window);
    ASSERT_NE(table, nullptr);
    // The entry is chosen before the click that opens the menu. The click lands 10 below the
    // header, in the first row, and x decides the column.
    const auto choose_in = [&](int x, const char* entry) {
        window->toFront(true);
        EXPECT_TRUE(wait_until([&] { return window->isActiveWindow(); }));
        choose(entry);
        click(*table, {x, (int)jdataview_getcolumnheaderheight(table->getModel()) + 10});
        settle();
    };
    const int on_number = 11, on_action = 60;
    choose_in(on_action, "print");
    EXPECT_EQ(tap(line)->flags, WIRETAP_WATCH | WIRETAP_PRINT);
    choose_in(on_action, "watch");
    EXPECT_EQ(tap(line)->flags, WIRETAP_WATCH);

    // Belongs to the present watchpoint and is not used after "Remove Watchpoint" below.
    wiretap_record& record = *tap(line)->record;
    choose_in(on_number, "Open History in Text Window");
    juce::TopLevelWindow* const text = window_named("Wiretap History (viewbox)");
    ASSERT_NE(text, nullptr);
    auto* const editor = find_within<juce::CodeEditorComponent>(*text);
    ASSERT_NE(editor, nullptr);
    EXPECT_EQ(editor->getDocument().getAllContent().trim().toStdString(),
              wiretap_text(record.past.all(), 1));
    text->userTriedToCloseWindow();
    settle();
    choose_in(on_number, "Reset Count");
    // Count and history are reset separately: the count is 0 while the history still holds its
    // atoms.
    EXPECT_EQ(record.count, 0);
    EXPECT_GT(record.past.getCount(), 0);
    choose_in(on_number, "Clear History");
    EXPECT_EQ(record.past.getCount(), 0);
    choose_in(on_number, "Disable History");
    // Without history the messages are still counted: 6 and 7 bring the count from 0 to 2.
    outlet_int(line->outlet, 6);
    outlet_int(line->outlet, 7);
    EXPECT_EQ(record.past.getCount(), 0);
    EXPECT_EQ(record.count, 2);
    choose_in(on_number, "Enable History");
    outlet_int(line->outlet, 8);
    EXPECT_GT(record.past.getCount(), 0);

    choose_in(on_number, "Remove Watchpoint");
    EXPECT_TRUE(wait_until([&] { return line->wiretap == nullptr; }));
    jpatchercontroller_undo(jpatcher_get_controller(patcher));
    EXPECT_NE(line->wiretap, nullptr);
    settle();

    EXPECT_EQ(jpatcher_get_firstview(patcher), nullptr);
    choose_in(on_number, "Show in Patcher"); // last: it comes to the front, which closes menus
    EXPECT_NE(jpatcher_get_firstview(patcher), nullptr);

    // It opens where it was.
    const juce::Rectangle<int> place(200, 150, 500, 300);
    window->setBounds(place);
    settle();
    window->userTriedToCloseWindow();
    settle();
    ASSERT_EQ(window_named("Watchpoints"), nullptr);
    tapcontroller_show();
    settle();
    // The old window is gone, so the pointer is fetched again before the new one's bounds are
    // compared.
    window = window_named("Watchpoints");
    ASSERT_NE(window, nullptr);
    EXPECT_TRUE(wait_until([&] { return window->getBounds() == place; }));
    window->userTriedToCloseWindow();
    settle();
}

// A dictionary is printed with what it holds; it may be gone when somebody looks at the table.
TEST_F(Watchpoint, PrintsWhatADictionaryHolds) {
    watch(line, 0, WIRETAP_WATCH | WIRETAP_PRINT);
    symbol* name = "watched"_sym;
    _dictionary* const d = dictobj_register(parse(R"({"a": 1, "b": [2, 3]})"), &name);
    std::string all;
    // Covers a name with a dictionary behind it, a name without one, the same name under other
    // selectors, and a plain number.
    for (const auto& [selector, value] : {std::pair("dictionary", symbol_atom("watched")),
                                          {"dictionary", symbol_atom("gone")},
                                          {"set", symbol_atom("watched")},
                                          {"", symbol_atom("watched")},
                                          {"", long_atom(3)}}) {
        // Handed to the watchpoint directly, so the receiving box needs no method for these
        // selectors.
        object_method(tap(line), "monitor"_sym, gensym(selector), 1L, &value);
        all += "'" + last(line) + "' prints\n" + lines();
        // Emptied after each message, so that the next entry holds its own lines and not the
        // earlier ones too.
        store().clear();
    }
    object_free(d);
    expect_stored("tests/ui/viewers/printed.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
