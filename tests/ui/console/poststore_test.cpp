// How posted lines become rows, from any thread and whatever happens to their posters.
#include "kernel/messaging/debugger.h"
#include "kernel/messaging/systemlog.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/support/listener.h"
#include "tests/support/receiver.h"
#include "tests/ui/console/support/console.h"
#include "ui/console/postrow.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <thread>

namespace {

using Poststores = ConsoleTest;

// Posts while it is made and while it is freed.
struct talker {
    // Must stay first: the object functions take a talker's address for that of its header.
    object header;

    // Posts before the caller has the pointer, so a line can come from an object that is still
    // being made.
    static void* make() {
        void* const x = object_alloc(type());
        object_poststring(x, 0, 7, const_cast<char*>("hello"));
        return x;
    }
    static void release(talker* x) { object_poststring(x, 1, 7, const_cast<char*>("goodbye")); }
    static zubclass* type() {
        static zubclass* const c = class_new("talker", (method)make, (method)release,
                                             sizeof(talker), nullptr, ATYPE_CANT, 0);
        return c;
    }
};

} // namespace

// After a crash, boxes that were gone by then come and go once more.
TEST_F(Poststores, LeaveOutWhatIsSaidAgainByBoxesThatGo) {
    void* const posters[] = {new_receiver(), new_receiver()};
    const int64_t errors = store().getErrorCount();
    for (void* const x : posters) {
        // Made by hand, as post() can't set the mark. It is set before the row goes into the
        // queue, which owns the row from then on.
        Postrow* const row = postrow_new(x, 1, POSTFLAG_LINE, "no such object", 0);
        row->again = true;
        store().queue.add(row);
    }
    // Its row is queued but not yet listed, and is left out when list() comes to it. The other
    // poster lives, so its row stays and counts as the one new error.
    object_free(posters[0]);
    list();
    EXPECT_EQ(store().getRows().size(), 1);
    EXPECT_EQ(store().getErrorCount(), errors + 1);
    object_free(posters[1]);
}

// Parts are joined with a space until a flag ends the line: 2, 2 and 1 give "1 2 3". With 2 alone
// nothing is listed yet, 6 lists the line and still lets a later 2 join it, and 4 without 2 loses
// its own text but shows what was there.
TEST_F(Poststores, AssembleLinesFromParts) {
    void* const a = new_receiver();
    void* const b = new_receiver();
    struct part {
        char who;
        long flags;
        const char* text;
    };
    // In the first case "one|" means two rows: the line breaks after "one" are cut, and a text
    // that is a mere line break makes an empty row. In the last, an empty part adds no space.
    const struct {
        std::vector<part> parts;
        const char* rows;
    } cases[] = {
        {{{'a', 7, "one\r\n\n"}, {'a', 7, "\n"}}, "one|"},
        {{{'a', 2, "1"}, {'a', 2, "2"}, {'a', 1, "3"}}, "1 2 3"},
        {{{'a', 2, "1"}, {'a', 2, "2"}}, ""}, // not shown yet
        {{{'a', 2, "1"}, {'a', 6, "2"}, {'a', 2, "3"}}, "1 2 3"},
        {{{'a', 2, "1"}, {'a', 4, "dropped"}}, "1"},
        {{{'a', 4, "dropped"}}, ""},
        {{{'a', 2, "1"}, {'a', 10, "2"}, {'b', 10, "3"}}, "1 2 3"},
        {{{'a', 2, "1"}, {'a', 10, "2"}}, ""},
        {{{'a', 2, "1"}, {'b', 7, "2"}, {'b', 7, "3"}}, "1 2|3"},
        {{{'a', 2, ""}, {'a', 1, "2"}}, "2"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.rows);
        for (const part& p : each.parts)
            post(p.who == 'a' ? a : b, p.text, 0, p.flags);
        list();
        std::string rows;
        for (const Postrow* const row : store().getRows())
            rows += (row == store().getRows().front() ? "" : "|") + row->text;
        EXPECT_EQ(rows, each.rows);
        store().clear(); // the line in the making, too
    }
    object_free(a);
    object_free(b);
}

TEST_F(Poststores, TellWhatHappensInOrder) {
    std::string told;
    // Asks for the size within the notice, so the number after the slash shows whether the rows
    // had changed by the time the listener heard of it.
    Listener listener([&](symbol* message, void*, void* data) {
        told += message->name;
        if (message == "zubwindow_updated"_sym)
            told += std::to_string((long)data);
        long rows = 0;
        object_method(zubwindow_instance(), "getsize"_sym, &rows);
        told += "/" + std::to_string(rows) + " ";
    });
    listener.attach(zubwindow_instance());
    post(nullptr, "one");
    list();
    EXPECT_EQ(std::exchange(told, {}), "add/1 zubwindow_updated1/1 ");
    post(nullptr, "begins", 0, POSTFLAG_PART); // which nobody sees yet
    list();
    EXPECT_EQ(std::exchange(told, {}), "");
    post(nullptr, "two", 1);
    list();
    // The part posted before is finished here, so one row comes, not two. The number told is 1
    // after a plain line and -1 after one of kind 1.
    EXPECT_EQ(std::exchange(told, {}), "add/2 zubwindow_updated-1/2 ");
    store().remove({store().getRows().front(), nullptr});
    EXPECT_EQ(std::exchange(told, {}), "clear/1 ");
    post(nullptr, "three", 1); // as many as before
    list();
    EXPECT_EQ(std::exchange(told, {}), "add/2 zubwindow_updated-1/2 ");
    zubwindowcontroller_clearall();
    EXPECT_EQ(std::exchange(told, {}), "zubwindow_updated0/0 clear/0 ");
    EXPECT_EQ(store().getErrorCount(), 0);
}

// A pause holds the queue that was told of the first line.
TEST_F(Poststores, ListWhatComesWhileAMessageIsTraced) {
    post(nullptr, "before");
    const auto tracing = g_msg_debug_tracing.exchange(1);
    post(nullptr, "while");
    // The system queue alone is run, without the scheduler that list() runs too. It brings both
    // rows, the one from before the tracing as well.
    sysqelem_dequeue();
    EXPECT_EQ(store().getRows().size(), 2u);
    g_msg_debug_tracing = tracing;
}

TEST_F(Poststores, AnswerTheirMessages) {
    void* const x = new_receiver();
    post(x, "t", 2);
    post(nullptr, "t");
    list();
    const sysmem_handle text = sysmem_newhandle(0);
    object_method(zubwindow_instance(), "getalltext"_sym, text);
    EXPECT_STREQ(*text, "testreceiver: t\nt\n");
    sysmem_freehandle(text);

    const auto get = (void (*)(void*, long, Postrow**, object**, object**, const char**,
                               const char**, long*))zgetfn(zubwindow_instance(), "getdata"_sym);
    Postrow* row = nullptr;
    // The loop starts as x and the kind as -1, so that the null and the 2 below must have been
    // written by the call.
    object *referent = nullptr, *loop = (object*)x;
    const char *name = nullptr, *line = nullptr;
    long kind = -1;
    get(zubwindow_instance(), 0, &row, &referent, &loop, &name, &line, &kind);
    EXPECT_EQ(referent, x);
    EXPECT_EQ(loop, nullptr);
    EXPECT_STREQ(name, "testreceiver");
    EXPECT_EQ(kind, 2);
    get(zubwindow_instance(), 2, &row, &referent, &loop, &name, &line, &kind);
    // Two rows are listed, so index 2 lies past the last: the referent is set to null, while kind
    // keeps the 2 of the call before.
    EXPECT_EQ(referent, nullptr);
    EXPECT_EQ(kind, 2); // as it was
    // Lines know the loop in which they were posted.
    object_attr_setobj(zubwindow_instance(), "loop"_sym, x);
    EXPECT_EQ(object_attr_getobj(zubwindow_instance(), "loop"_sym), x);
    post(nullptr, "in the loop");
    list();
    get(zubwindow_instance(), 2, &row, &referent, &loop, &name, &line, &kind);
    EXPECT_EQ(loop, x);
    EXPECT_STREQ(line, "in the loop");
    // Taken away before x is freed, as the window is shared and would pass the loop on to later
    // lines.
    object_attr_setobj(zubwindow_instance(), "loop"_sym, nullptr);
    object_free(x);
}

TEST_F(Poststores, KnowWhoseLinesTheyAreAfterTheirPosterIsGone) {
    void* const x = talker::make();
    list();
    EXPECT_EQ(postrow_getreferent(store().getRows()[0]), x);
    object_free(x);
    EXPECT_EQ(lines(), "talker: hello\ntalker: goodbye\n");
    // Others get its address: that doesn't make the lines theirs.
    std::vector<void*> others;
    // Makes talkers until one gets the address of x again. The limit ends the loop if the
    // allocator doesn't give it back; the checks below hold then, too.
    do
        others.push_back(talker::make());
    while (others.back() != x && others.size() < 1000);
    list();
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(postrow_getreferent(store().getRows()[i]), nullptr);
    EXPECT_EQ(postrow_getreferent(store().getRows().back()), others.back());
    for (void* const other : others)
        object_free(other);
}

TEST_F(Poststores, NameThePosterOnce) {
    void* const x = talker::make();
    // Just the first begins with the name and a colon, so it gets no second one. "talkers: two"
    // shares the letters, "talker" lacks the colon, and both get the name put before them.
    for (const char* const text : {"talker: no such object", "talkers: two", "talker"})
        post(x, text, 0, POSTFLAG_LINE);
    post(nullptr, ": nobody", 0, POSTFLAG_LINE);
    EXPECT_TRUE(lines().ends_with(
        "talker: no such object\ntalker: talkers: two\ntalker: talker\n: nobody\n"))
        << lines();
    object_free(x);
}

TEST_F(Poststores, ForgetALineInTheMakingThatIsDeleted) {
    post(nullptr, "begin", 0, POSTFLAG_PART | POSTFLAG_SHOW);
    list();
    // Takes away the row of a line that is still open. What follows must start a new line, not go
    // on with the deleted row: hence "goes on end" without "begin".
    store().remove(store().getRows());
    post(nullptr, "goes on", 0, POSTFLAG_PART);
    EXPECT_EQ(lines(), "");
    post(nullptr, "end", 0, POSTFLAG_LINE);
    EXPECT_EQ(lines(), "goes on end\n");
}

// Plug-ins post constants. The subscribers and the log get the line as the console has it.
TEST_F(Poststores, LeaveTheCallersTextAlone) {
    static std::string logged;
    const auto before = std::exchange(g_system_log, [](const char* text) { logged += text; });
    g_zub_mirrortoconsole = 1;
    // May lie in memory that can't be written, so cutting the line breaks in place could crash.
    static const char constant[] = "read only\n\n";
    object_poststring(nullptr, 0, 7, const_cast<char*>(constant));
    void* const x = new_receiver();
    object_poststring(x, 2, 7, const_cast<char*>("careful"));
    object_poststring(x, 0, 7, const_cast<char*>("testreceiver: named"));
    g_system_log = before;
    EXPECT_STREQ(constant, "read only\n\n");
    // Nothing separates the three texts: the first has lost its line breaks, the second has got
    // its poster's name, and the third, which had it, got no other.
    EXPECT_EQ(logged, "read onlytestreceiver: carefultestreceiver: named");
    object_free(x);
}

TEST_F(Poststores, TellSubscribersOfErrors) {
    receiver* const subscriber = receiver_new("subscriber");
    error_subscribe(subscriber);
    void* const x = new_receiver();
    for (const long kind : {0, 1, 2, 3})
        post(x, ("kind " + std::to_string(kind)).c_str(), kind);
    post(nullptr, "of nobody", 1);
    error_unsubscribe(subscriber);
    post(x, "later", 1);
    EXPECT_EQ(::heard(), "subscriber: error testreceiver: kind 1\nsubscriber: error of nobody");
    object_free(x);
    object_free(subscriber);
}

TEST_F(Poststores, ListOnlyWhatTheQueueHolds) {
    void* const x = new_receiver();
    // The queue's size of 10000 leaves room for 9999 lines, 0 to 9998. The other 5001 are dropped.
    for (int i = 0; i < 15000; ++i)
        post(x, std::to_string(i).c_str());
    posted();
    list();
    ASSERT_EQ(store().getRows().size(), 9999u);
    EXPECT_EQ(store().getRows().back()->text, "9998");
    // As the object has no window, it is a line of its own.
    EXPECT_EQ(posted(), "Too many lines (more than 10000) were posted to the Zub Console at once; "
                        "output truncated.");
    post(x, "again");
    list();
    EXPECT_EQ(posted(), "");
    const auto flood = [](void* by) {
        // Two more than the 9999 that fit, so that each flood drops lines.
        for (int i = 0; i < 10001; ++i)
            post(by, "");
    };
    flood(x);
    posted();
    list();
    EXPECT_TRUE(posted().starts_with("Too many lines ")); // once for each flood
    void* const gone = new_receiver();
    flood(gone);
    // The poster is gone before the rows are listed, and the warning stays away with it.
    object_free(gone);
    posted();
    list();
    EXPECT_EQ(posted(), "");

    for (const long rows : {9999L, 1L << 50})
        EXPECT_EQ(zubwindow_setqueuesize(rows), -1);
    EXPECT_EQ(zubwindow_setdequeuechunksize(127), -1);
    post(x, "waits while the queue grows");
    // Resizing keeps what waits. At 20000 the next 15000 lines all fit, where before 5001 would
    // have been lost.
    EXPECT_EQ(zubwindow_setqueuesize(20000), 0);
    list();
    EXPECT_EQ(store().getRows().back()->text, "waits while the queue grows");
    store().clear();
    for (int i = 0; i < 15000; ++i)
        post(x, "");
    list();
    EXPECT_EQ(store().getRows().size(), 15000u);
    _zubwindow* const own = zubwindow_new(false); // as much room has that of a box
    for (int i = 0; i < 15000; ++i)
        zubwindow_poststring(own, nullptr, 0, POSTFLAG_LINE, "");
    // list() serves the global store, so this one is emptied by hand, call by call.
    while (!own->store->queue.isEmpty())
        own->store->takeRows();
    EXPECT_EQ(own->store->getRows().size(), 15000u);
    object_free(own);
    // Put back, as the size is shared with later tests.
    EXPECT_EQ(zubwindow_setqueuesize(10000), 0);
    object_free(x);
}

TEST_F(Poststores, KeepTheNewestRows) {
    constexpr int count = 115000, batch = 5000;
    for (int i = 0; i < count; ++i) {
        post(nullptr, std::to_string(i).c_str());
        // Lists after each 5000 lines, at i = 4999, 9999 and so on, because more than 9999 waiting
        // would be dropped and the numbers would have gaps.
        if (i % batch == batch - 1)
            list();
    }
    const auto& rows = store().getRows();
    EXPECT_GE(rows.size(), 100000u);
    EXPECT_LE(rows.size(), 110000u);
    EXPECT_EQ(rows.back()->text, std::to_string(count - 1));
    // The rows must be consecutive: if 105000 are left of 115000, the first is "10000".
    EXPECT_EQ(rows.front()->text, std::to_string(count - (int)rows.size()));
    store().clear();
}

// What rows can be chosen by.
TEST_F(Poststores, KnowWhoPostedAndIsStillThere) {
    _jpatcher* const named = new_patcher(R"({"name": "verse"})");
    _jpatcher* const nameless = new_patcher(R"({"name": ""})");
    void* const plain = new_receiver();
    for (void* const each : {(void*)new_box(named, "viewbox", "{}"),
                             (void*)new_box(nameless, "viewbox", "{}"), plain})
        post(each, "line");
    list();
    const auto known = [] {
        return std::vector{store().getPosters().size(), store().getPatchers().size()};
    };
    EXPECT_EQ(known(), (std::vector<size_t>{3, 1}));
    object_free(plain);
    EXPECT_EQ(known(), (std::vector<size_t>{2, 1}));
    object_free(named);
    EXPECT_EQ(known(), (std::vector<size_t>{1, 0}));

    void* const x = new_receiver();
    // With 0 a reference is looked up, with 1 it is made if there is none; after that 0 finds it
    // and a second 1 leaves the serial as it was.
    EXPECT_EQ(zubwindow_getlivereference(x, 0), nullptr);
    EXPECT_EQ(zubwindow_getlivereference(x, 1), x);
    EXPECT_EQ(zubwindow_getlivereference(x, 0), x);
    const uint64_t serial = livereference_serial(x);
    EXPECT_EQ(zubwindow_getlivereference(x, 1), x);
    EXPECT_EQ(livereference_serial(x), serial);
    object_free(x);
    EXPECT_EQ(zubwindow_getlivereference(x, 0), nullptr);
    EXPECT_EQ(zubwindow_getlivereference(nullptr, 1), nullptr);
    static long nothing[32];
    EXPECT_EQ(zubwindow_getlivereference(nothing, 1), nullptr);
}

TEST_F(Poststores, ListWatchpointsUnderWhatTheyWatch) {
    static void* watched;
    watched = new_receiver();
    _jbox* const point = new_box(new_patcher(), "viewbox", "{}");
    object_addmethod(
        point, (method) + [](void*, void** object, long* number) {
            *object = watched;
            *number = 7;
        },
        "info", ATYPE_CANT, 0);
    // The line goes to the watched object that the point's "info" gives: name and referent are its
    // own, the number 7 becomes the badge, and the kind turns into 0.
    post(point, "int 5", POST_KIND_WATCHPOINT);
    EXPECT_EQ(lines(), "testreceiver: int 5\n");
    const Postrow& row = *store().getRows()[0];
    EXPECT_EQ(row.badge, 7);
    EXPECT_EQ(row.kind, 0);
    EXPECT_EQ(postrow_getreferent(&row), watched);
    object_free(watched);
}

namespace {
// Hears of news as views do.
struct newsreader {
    object header;
    inline static std::string heard;

    static void notify(newsreader*, symbol*, symbol* message, void*, void*) {
        heard += message->name + std::string(" ");
    }
    static zubclass* type() {
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("newsreader", nullptr, nullptr, sizeof(newsreader), nullptr, 0);
            class_addmethod(made, (method)notify, "notify", ATYPE_CANT, 0);
            return made;
        }();
        return c;
    }
};
} // namespace

TEST_F(Poststores, TellOnlyWhoeverIsAttached) {
    void* const x = object_alloc(newsreader::type());
    const auto hear = [] {
        newsreader::heard.clear();
        post(nullptr, "line");
        list();
        return newsreader::heard;
    };
    EXPECT_EQ(hear(), "");
    zubwindow_attach(x);
    EXPECT_EQ(hear(), "add zubwindow_updated ");
    zubwindow_detach(x);
    EXPECT_EQ(hear(), "");
    object_free(x);
}

// Eight threads post while lists show, filter and clear. Each thread's lines stay whole and in
// order.
TEST_F(Poststores, BearAFloodFromManyThreads) {
    constexpr int threads = 8, each = 20000;
    _jpatcher* const p = new_patcher();
    _patcherview* const view = show(p);
    _jbox* const box = new_box(p, "zubviewerbox", R"({"globalzubwindow": 1, "autoscroll": 1,
        "patching_rect": [0, 0, 300, 200]})");
    std::atomic<int> running = threads;
    std::vector<std::thread> posters;
    for (int t = 0; t < threads; ++t)
        posters.emplace_back([t, &running] {
            void* const x = new_receiver();
            for (int i = 0; i < each; ++i) {
                const std::string line = std::to_string(t) + " " + std::to_string(i) + " end";
                post(x, line.c_str(), i % 7 ? 0 : 1);
            }
            object_free(x);
            // Comes after the last post, so once running is 0 no line can still come and an empty
            // queue means the end. The loop below must therefore read running before the queue.
            --running;
        });
    int last[threads];
    std::fill_n(last, threads, -1);
    size_t most = 0;
    for (int round = 0; running || !store().queue.isEmpty(); ++round) {
        sched_dequeue();
        most = std::max(most, store().getRows().size());
        if (round % 64)
            continue;
        // At round 64 the filter is "7" for rows of both kinds, at 128 there is none, and at 256
        // errors alone are shown.
        object_method(box, "textfilter"_sym, round % 128 ? "7" : "");
        object_method(box, "showonlyerrors"_sym, (long)(round % 256 == 0));
        paint(view);
        for (const Postrow* const row : store().getRows()) {
            int t = 0, i = 0, end = 0;
            // %n doesn't count in the result, so 2 stands for both numbers. It is written only if
            // " end" matched: a line cut short leaves end at 0 and fails the next check.
            ASSERT_EQ(sscanf(row->text.c_str(), "%d %d end%n", &t, &i, &end), 2) << row->text;
            ASSERT_EQ((size_t)end, row->text.size());
            // Greater, not one more: a full queue may drop lines, but a thread's own must not swap
            // places.
            ASSERT_GT(i, last[t]);
            last[t] = i;
        }
        // Rows left here would be read again and fail the check for order.
        store().clear();
    }
    for (std::thread& poster : posters)
        poster.join();
    // Rows are cleared every 64 rounds, so with at most 128 taken in a round there can't be more
    // than 8192.
    EXPECT_LE(most, 64u * 128u);
}

TEST_F(Poststores, RevealOnlyWhatHasAPatcher) {
    _jpatcher* const p = new_patcher();
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
    EXPECT_EQ(object_patcher(box), p);
    EXPECT_EQ(object_reveal(box, 0), nullptr);
    EXPECT_EQ(jpatcher_viewlist(p) ? linklist_getsize(jpatcher_viewlist(p)) : 0, 0);
    _patcherview* const view = show(p);
    EXPECT_EQ(object_reveal(box, 0), view);
    void* const x = new_receiver();
    // x is in no patcher, so even 1, which may open a view, finds nothing to show.
    EXPECT_EQ(object_reveal(x, 1), nullptr);
    EXPECT_EQ(object_reveal(nullptr, 1), nullptr);
    object_free(x);

    void* one = box;
    object_select(&one);
    EXPECT_FALSE(view->locked);
    long count = 0;
    atom* atoms = nullptr;
    object_attr_getvalueof(view, "selectedboxes"_sym, &count, &atoms);
    // Stops the test here if the count is wrong, since the next line reads the first atom.
    ASSERT_EQ(count, 1);
    EXPECT_EQ(atom_getobj(atoms), box);
    sysmem_freeptr(atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
