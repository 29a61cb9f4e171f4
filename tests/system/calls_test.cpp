// What clocks, queues, files in memory, graphs and dates answer, call by call.
#include "system/clock.h"
#include "system/diskfile.h"
#include "system/qelem.h"
#include "tests/support/folder.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/asyncfile.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/eventcontext.h"
#include "zub/linklist.h"
#include "zub/multigraph.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/sysfile.h"
#include "zub/sysmem.h"
#include "zub/sysparallel.h"
#include "zub/systhread.h"
#include "zub/systime.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <limits>
#include <map>

namespace {

using SystemCalls = ToldCalls<SchedulerTest>;

// As long as an object: clocks look whether they belong to one.
void* named(const char* name) {
    // A map doesn't move its entries, so a name keeps its address through the whole run and in
    // each telling of a story. New arrays begin as zeros, and a name with its closing zero must be
    // shorter than an object.
    static std::map<std::string, std::array<char, sizeof(object)>> names;
    return strcpy(names[name].data(), name);
}

std::string s_ran;
// For clocks and queue elements made with named(). Leaves "a, " for the name "a", and puts " in "
// and the class of the event in between if there is a context.
void ran(const char* name) {
    const eventcontext* const context = eventcontext_get();
    s_ran +=
        std::string(name) + (context ? " in " + std::to_string(context->eventclass) : "") + ", ";
}
// For calls with arguments. Tells the message, the atoms and whether the context names the same
// receiver. Answers the first argument, or -1 if there is none, so that an answer handed back by
// the caller can be recognized.
long ran_with(void* receiver, symbol* s, long argc, atom* argv) {
    const eventcontext* const context = eventcontext_get();
    s_ran += std::string(s ? s->name : "-") + " [" + describe(argc, argv) + "]" +
             (context && context->object == receiver ? " of it" : "") + ", ";
    return argc ? atom_getlong(argv) : -1;
}

} // namespace

TEST_F(SystemCalls, ClocksAndQueues) {
    tell_calls("tests/system/calls/clocks.txt", [&] {
        // Static, and the story is told many times: what an earlier telling left must not get into
        // the first line of this one.
        s_ran.clear();
        // Takes the text and leaves an empty one, so below a call stands just what ran since the
        // call before.
        happened = [] { return std::exchange(s_ran, {}); };
        void* const x = new_receiver();
        scheduler* const own = scheduler_new();
        title("clocks");
        struct clock* const a = clock_new(named("a"), (method)ran);
        struct clock* const b = clock_new(named("b"), (method)ran);
        struct clock* const c = clock_new_withscheduler(named("own"), (method)ran, own);
        CALL(clock_isset_nolock(a), clock_isset_nolock(b));
        CALL(clock_delay(a, 1000), clock_isset_nolock(a));
        CALL(clock_fdelay(b, 1000));
        // 950 stays short of the 1000 both clocks were given, and the next 200 go past it to 1150.
        // A clock that ran too early would so stand below the wrong line.
        CALL(pass_time(950));
        CALL(pass_time(200), clock_isset_nolock(a));
        CALL(clock_delay(a, -500));
        CALL(pass_time(50));
        // The times are chosen so that the steps tell them apart: 650 lies beyond the 600 of b but
        // short of 500 + 300 for a, and the 250 after it make 900, beyond both.
        CALL(clock_fdelay2(a, 500, 300));
        CALL(clock_fdelay2(b, 600, 0));
        CALL(pass_time(650));
        CALL(pass_time(250));
        CALL(clock_set(a, (long)now() + 500));
        // b is set later than a but for an earlier time, and both fall into the same step. The
        // order below it shows whether time or the order of setting decides.
        CALL(clock_fset(b, now() + 400));
        CALL(pass_time(550));
        CALL(clock_insert(a, now() + 500));
        // 500 - 200 is 300, so the step of 350 reaches b by that sum but not a, which is then
        // taken out before its 500 are over.
        CALL(clock_fset2(b, now() + 500, -200));
        CALL(pass_time(350));
        CALL(clock_unset(a), clock_isset_nolock(a));
        CALL(pass_time(550));
        // A time that isn't a number compares false with everything and could upset a sorted list.
        // A short and a long step follow, to show when it runs, if at all.
        CALL(clock_fdelay(a, NAN));
        CALL(pass_time(50));
        CALL(pass_time(3000));
        struct clock* list = nullptr;
        // From here on a hangs in a list of the test's own, not in that of a scheduler. b is added
        // second with the smaller value, so the comparisons tell whether the list is sorted.
        CALL(clock_insertinto(&list, a, 7));
        CALL(clock_insertinto(&list, b, 5), list == b, b->next == a);
        CALL(clock_unset(b), list == a, clock_isset_nolock(b));
        // Setting a clock that is still in another list: "list" is told to see whether a has left
        // it, as "null" or "something".
        CALL(clock_delay(a, 100), list);
        CALL(pass_time(3000));
        // Passing time and emptying the main queue are separate calls here, so that the text shows
        // in which of the two the clock ran.
        CALL(clock_set_mainthread(a, 1));
        CALL(clock_delay(a, 100));
        CALL(pass_time(3000));
        CALL(sched_dequeue());
        CALL(clock_execute(a));
        CALL(sched_dequeue());
        CALL(clock_set_mainthread(a, 0));
        CALL(clock_execute(a));
        title("a scheduler of its own");
        double time = 0;
        // This scheduler has its own time. The 5050 that pass below are meant for the global one,
        // so c, due at 105, should be looked for under the runs: 104 is one short of it and 105 is
        // the time itself.
        CALL(scheduler_settime(own, 100));
        CALL(clock_fset(c, 105));
        CALL(pass_time(5050));
        CALL(scheduler_run(own, 104));
        CALL(scheduler_run(own, 105));
        CALL(clock_fset(c, 110));
        // A clock due at 110 and a shift by 10 make 120. The runs to 119 and 120 stand on both
        // sides of it.
        CALL(scheduler_shift(own, 10));
        CALL(scheduler_run(own, 119));
        CALL(scheduler_run(own, 120));
        CALL(scheduler_run(nullptr, 120));
        // The exchange is told as a comparison, since schedulers have no entry among the names of
        // pointers. The next line sets the global one again, on which the rest of the story
        // depends.
        CALL(scheduler_set(own) == scheduler_getglobal(), scheduler_get() == own);
        CALL(scheduler_set(nullptr) == own, scheduler_get() == scheduler_getglobal());
        CALL(scheduler_getowner(own), scheduler_getclkset(own) == scheduler_getclkset(nullptr));
        CALL(scheduler_setaudioschedulertime(own, 42));
        CALL(scheduler_getaudioschedulertime(own, &time), time);
        CALL(scheduler_chaintoglobal(own, 1),
             scheduler_getclkset(own) == scheduler_getclkset(nullptr));
        // 300 of delay and 350 of time, twice: first with own chained throughout, then with the
        // chain undone while c still waits. What happens to c on the way back shows in the last
        // step.
        CALL(clock_delay(c, 300));
        CALL(pass_time(350));
        CALL(clock_delay(c, 300));
        CALL(scheduler_chaintoglobal(own, 0),
             scheduler_getclkset(own) == scheduler_getclkset(nullptr));
        CALL(pass_time(350));
        CALL(clock_unset(c));
        // The reading, the setting and the second reading come about in the order in which they
        // stand, so the line tells the value before and after.
        CALL(object_attr_getlong(own, gensym("chaintoglobal")),
             object_attr_setlong(own, gensym("chaintoglobal"), 1),
             object_attr_getlong(own, gensym("chaintoglobal")));
        // Gives b an owner, by which the purge of x can find it.
        clock_setowner(b, x);
        CALL(clock_delay(b, 100));
        CALL(scheduler_purgeclocks(nullptr, x), clock_isset_nolock(b));
        long old = 0;
        double oldslop = 0;
        // What stands behind the call is evaluated after it, so "old" already holds the former
        // limit. With a limit of 1 and two clocks due, the two steps that follow show how the rest
        // is handled.
        CALL(sched_setpollthrottle(1, &old), old, sched_getpollthrottle());
        clock_delay(a, 100);
        clock_delay(b, 100);
        CALL(pass_time(3000));
        CALL(pass_time(0));
        // The second setting is more than an answer to be told: it puts the old limit back, which
        // would otherwise stay for the rest of the program.
        CALL(sched_setpollthrottle(-1, nullptr), sched_setpollthrottle(old, nullptr));
        // The pointer for the old value comes first here, unlike with the throttles. The value is
        // put back below, after -1 was tried too.
        CALL(sched_setslop(&oldslop, 10), oldslop, sched_getslop());
        CALL(sched_setslop(nullptr, -1), sched_getslop());
        sched_setslop(nullptr, oldslop);
        for (struct clock* each : {a, b, c})
            freeobject(each);

        title("many clocks");
        std::vector<struct clock*> many;
        // Static, because the function of the clocks has no captures. Cleared below for the next
        // telling.
        static std::string s_order;
        static std::vector<std::string> s_names;
        s_order.clear();
        s_names.clear();
        // All names are stored before the first address is taken, as a growing vector would move
        // them.
        for (int i = 0; i < 300; ++i)
            s_names.push_back(std::to_string(i));
        for (int i = 0; i < 300; ++i) {
            many.push_back(clock_new((void*)&s_names[i],
                                     (method) + [](std::string* name) { s_order += *name + " "; }));
            // 7 and 40 have no common divisor, so the times run through 1 to 40 out of order: 1,
            // 8, 15 and so on, and at i = 40 again 1. Seven or eight clocks share a time, which
            // shows how ties are ordered.
            clock_fset(many.back(), now() + i * 7 % 40 + 1);
        }
        // 100 of the 300 are taken out, and then each third of those, 34 in all, comes back at a
        // time between 20 and 24. So 234 should run, the returned ones beside others that were set
        // long before.
        for (int i = 0; i < 300; i += 3)
            clock_unset(many[i]);
        for (int i = 0; i < 300; i += 9)
            clock_fset(many[i], now() + i % 5 + 20);
        // More than there are clocks, so that the limit doesn't spread those of one moment over
        // several steps.
        sched_setpollthrottle(1000, &old);
        // The latest clock is due at 40. Steps of 1 go just past it.
        for (int i = 0; i < 42; ++i)
            pass_time(1);
        const std::string whole = s_order;
        sched_setpollthrottle(old, nullptr);
        // In pieces of 150, since shown() cuts a text to its beginning once it is longer than
        // about 200 characters, and most of the order would not be compared.
        for (size_t at = 0; at < whole.size(); at += 150)
            CALL((long)at, whole.substr(at, 150));
        for (struct clock* each : many)
            freeobject(each);

        title("elements of the main queue");
        qelem* const q = qelem_new(named("q"), (method)ran);
        qelem* const r = qelem_new(named("r"), (method)ran);
        qelem* const s = qelem_new(named("s"), (method)ran);
        const auto set = [](std::initializer_list<qelem*> all) {
            for (qelem* each : all)
                qelem_set(each);
        };
        // q stands in it twice, to show whether an element that already waits runs once or twice.
        CALL(set({q, r, q, s}));
        CALL(sched_dequeue());
        CALL(set({q, r, s}));
        CALL(qelem_front(s));
        // Taken out twice: the second time it is no longer there.
        CALL(qelem_unset(r));
        CALL(qelem_unset(r));
        CALL(sched_idledequeue());
        CALL(sched_dequeue());
        // Three elements and a limit of 2, so there are two dequeues: what the first leaves should
        // appear below the second.
        CALL(sched_setqueuethrottle(2, &old), old);
        CALL(set({q, r, s}));
        CALL(sched_dequeue());
        CALL(sched_dequeue());
        CALL(sched_setqueuethrottle(-1, nullptr), sched_setqueuethrottle(old, nullptr));
        CALL(qelem_idleset(q));
        CALL(qelem_idlefront(r));
        CALL(qelem_idleunset(q));
        // The same dequeue comes before and after the call with nullptr, so the text shows whether
        // the elements were held back meanwhile. The 5 is a mere mark, told as a number when it
        // comes back.
        CALL(sched_disablequeue((void*)5));
        CALL(sched_dequeue());
        CALL((long)sched_disablequeue(nullptr));
        CALL(sched_dequeue());
        static long s_woken;
        // The counter is static for the sake of the function that counts, so it has to start anew
        // in each telling.
        s_woken = 0;
        sched_set_triggerscheddequeuemethod([] { ++s_woken; });
        CALL(set({q, r}), s_woken);
        CALL(qelem_front(s), s_woken);
        CALL(sched_dequeue(), s_woken);
        // s is freed while it waits. The dequeue further below must not find it any more.
        CALL(qelem_front(s), s_woken);
        CALL(qelem_free(s), s_woken);
        // Taken out again, so that the sections after this one don't call it.
        sched_set_triggerscheddequeuemethod(nullptr);
        // q now belongs to x and r to nobody. After the purge the dequeue shows which of the two
        // is left.
        qelem_setowner(q, x);
        CALL(set({q, r}));
        CALL(sched_purgeqelems(x));
        CALL(sched_dequeue());
        CALL(qelem_free(nullptr));
        CALL(sched_isinqueue(), sched_isinpoll(), isr());
        qelem_free(q);
        qelem_idlefree(r);

        title("calls that are put off");
        const auto fn = (method)ran_with;
        symbol* const word = gensym("word");
        const atom atoms[] = {long_atom(-1), symbol_atom("x")};
        CALL(defer(x, fn, word, 2, atoms));
        CALL(defer_medium(x, fn, word, 2, atoms));
        // These answers are pointers, of which just their presence is told. The atoms of a call
        // that waits are looked at later, when the dequeue shows how they arrived.
        CALL(defer_low(x, fn, word, 2, atoms) != nullptr);
        CALL(defer_front(x, fn, gensym("front"), 0, nullptr) != nullptr);
        // No receiver, and two arguments announced where there are none: the dequeue below shows
        // what is made of it.
        CALL(defer_low(nullptr, fn, word, 2, nullptr) != nullptr);
        CALL(sched_dequeue());
        CALL(defer_low(x, nullptr, word, 2, atoms) != nullptr);
        CALL(sched_dequeue());
        CALL(defer_sys_low(x, fn, word, 2, atoms) != nullptr);
        CALL(sched_dequeue());
        CALL(sysqelem_dequeue());
        // Far more arguments are announced than the two in "atoms". The test relies on these calls
        // turning down the number before they read any of them.
        CALL(defer(x, fn, word, 32768, atoms), defer_low(x, fn, word, 32768, atoms),
             defer_front(x, fn, nullptr, 32768, atoms), defer_sys_low(x, fn, word, 32768, atoms),
             schedule_delay(x, fn, 1, word, 32768, atoms));
        // The messages are named after the order in which they are due, not that in which they are
        // given: 4000, 6000, 8000, 10000 and 12000, with one time that is already past.
        CALL(schedule(x, fn, (long)now() + 6000, gensym("3"), 1, atoms) != nullptr);
        CALL(schedulef(x, fn, now() - 6000, gensym("past"), 1, atoms) != nullptr);
        CALL(schedule_delay(x, fn, 4000, gensym("2"), 1, atoms) != nullptr);
        CALL(schedule_fdelay(x, fn, 8000, gensym("4"), 1, atoms) != nullptr);
        CALL(schedule_defer(x, fn, 10000, gensym("5"), 1, atoms) != nullptr);
        CALL(schedule_fdefer(x, fn, 12000, gensym("6"), 1, atoms) != nullptr);
        // The sums are 1000, 3000, 5000 and so on up to 13000, which lie between the due times. So
        // a step covers at most one of them: "2" falls into the third step and "6" into the last.
        for (int i = 0; i < 7; ++i)
            CALL(pass_time(i ? 2000 : 1000), i);
        CALL(defer_low(x, fn, word, 2, atoms) != nullptr);
        CALL(defer_sys_low(x, fn, word, 2, atoms) != nullptr);
        // Two kinds of queue hold a call for x. Both are emptied afterwards, to show what the
        // purge took from each.
        CALL(sched_purgeqelems(x));
        CALL(sched_dequeue());
        CALL(sysqelem_dequeue());

        title("values for a scheduler");
        schedulequeue* const queue = schedule_queue_new(
            x, (method) + [](void*, long value) { s_ran += std::to_string(value) + ", "; });
        CALL(schedule_queue(queue, (void*)1), schedule_queue(queue, (void*)2));
        CALL(pass_time(50));
        // No time passes between the 34 values, so the queue can't be emptied meanwhile. The
        // answers are added up and told as one number instead of 34 lines.
        long refused = 0;
        for (long i = 0; i < 34; ++i)
            refused += schedule_queue(queue, (void*)i);
        CALL(refused);
        CALL(pass_time(50));
        // This value still waits when the queue is freed. Whether it is delivered shows below that
        // line.
        CALL(schedule_queue(queue, (void*)3));
        CALL(freeobject(queue));

        title("tasks that go on");
        atom turns = long_atom(0);
        // Counts in the argument it is given and steers the task by its answer: 0 after the first
        // turn, 10000 after the second, -1 from the third on. The text so shows what follows an
        // immediate turn, a delay and an end.
        const auto count_turns = [](void*, symbol* s, long, atom* argv) -> long {
            s_ran += std::string(s->name) + std::to_string(++argv->value.as_long) + ", ";
            return argv->value.as_long == 1 ? 0 : argv->value.as_long == 2 ? 10000 : -1;
        };
        const auto end = [](void*, symbol* s, long argc, atom* argv) {
            s_ran += "end [" + describe(argc, argv) + "], ";
        };
        // Both places in the queue are tried. The plain call put in first serves as a mark: the
        // text shows whether the task comes before or after it.
        for (const long front : {0, 1}) {
            defer_low(x, fn, word, 0, nullptr);
            CALL(spawn_new(x, (method)(long (*)(void*, symbol*, long, atom*))count_turns,
                           (method)(void (*)(void*, symbol*, long, atom*))end, gensym("turn"), 1,
                           &turns, front) != nullptr);
            for (int i = 0; i < 3; ++i)
                CALL(sched_dequeue());
            // 8000 stay short of the 10000 that the second turn asked for, and 3000 more go past
            // them.
            CALL(pass_time(8000));
            CALL(pass_time(3000));
            CALL(sched_dequeue());
        }
        spawntask* const killed = spawn_new(
            x, (method)(long (*)(void*, symbol*, long, atom*))count_turns,
            (method)(void (*)(void*, symbol*, long, atom*))end, gensym("turn"), 1, &turns, 0);
        // A task without a first function, put in behind one that is about to be killed. The
        // dequeue after the kill shows what becomes of each.
        CALL(spawn_new(x, nullptr, (method)(void (*)(void*, symbol*, long, atom*))end,
                       gensym("turn"), 1, &turns, 0) != nullptr);
        CALL(spawn_kill(killed));
        CALL(sched_dequeue());
        // Without a function for the end, and purged before its first turn.
        spawn_new(x, (method)(long (*)(void*, symbol*, long, atom*))count_turns, nullptr,
                  gensym("turn"), 1, &turns, 0);
        CALL(sched_purgeqelems(x));
        CALL(sched_dequeue());

        title("the queue of low priority");
        // Made by the name of its class, so it comes as a plain pointer and is cast where it is
        // used.
        void* const low =
            object_new(common_sym(nobox), gensym("sysqelem"), named("low"), (method)ran);
        CALL(sysqelem_set((sysqelem*)low));
        CALL(sysqelem_set((sysqelem*)low));
        CALL(sysqelem_dequeue());
        CALL(sysqelem_set((sysqelem*)low));
        CALL(sysqelem_unset((sysqelem*)low), sysqelem_unset((sysqelem*)low));
        CALL(sysqelem_dequeue());
        // A limit of 0 is tried with an element waiting. After the old limit is back, one more
        // dequeue shows whether the element was kept.
        CALL(sysqelem_setthrottle(0, &old), old);
        CALL(sysqelem_set((sysqelem*)low));
        CALL(sysqelem_dequeue());
        CALL(sysqelem_setthrottle(-1, nullptr), sysqelem_setthrottle(old, nullptr));
        CALL(sysqelem_dequeue());
        CALL(sched_getflushrate());
        object_free(low);
        state = nullptr;
        // Freed last of the things that use it: c, which was made for this scheduler, went long
        // before.
        object_free(own);
        object_free(x);
    });
}

TEST_F(SystemCalls, Contexts) {
    tell_calls("tests/system/calls/contexts.txt", [&] {
        s_ran.clear();
        void* const x = new_receiver();
        // Has to be done inside the story, since tell_calls empties the names before each telling.
        names_of_pointers() = {{x, "x"}};
        // Walks from the innermost context outwards. For each it gives the class, the variant, the
        // data as a number and the object, as in "c v 7 x; " for the first one below.
        const auto now = [] {
            std::string text;
            for (const eventcontext* c = eventcontext_get(); c; c = c->previous)
                text += std::to_string(c->eventclass) + " " + std::to_string(c->variant) + " " +
                        std::to_string((long)c->data) + " " + shown(c->object) + "; ";
            return text;
        };
        state = now;
        // The serial itself goes up from one telling to the next. Just the distance of the second
        // context from this one is told, which stays the same.
        const uint64_t serial =
            eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_MOUSE, (void*)7, x)->serial;
        CALL(eventcontext_begin(EVENTCONTEXT_QUEUE, 0, nullptr, x)->serial - serial);
        CALL(eventcontext_isloading());
        CALL(eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, nullptr) !=
                 nullptr,
             eventcontext_isloading());
        CALL(eventcontext_watch(x), eventcontext_isloading());
        // Lies on top of the loading context, so the line shows whether loading is still seen from
        // within another event. The end below takes it away again.
        CALL(eventcontext_begin(EVENTCONTEXT_UI, 0, nullptr, nullptr) != nullptr,
             eventcontext_isloading());
        CALL(eventcontext_end());
        CALL(eventcontext_unwatch());
        CALL(eventcontext_watch(x));
        // x is purged between the watch and its end, so the unwatch comes when its object is
        // already gone.
        CALL(eventcontext_purge(x));
        CALL(eventcontext_unwatch());
        // Kept so that the whole chain can be put back. In between, the same calls are made with
        // no context at all, where an end or an unwatch has nothing to take away.
        eventcontext* const all = eventcontext_get();
        CALL(eventcontext_set(nullptr) == all);
        CALL(eventcontext_isloading());
        CALL(eventcontext_end());
        CALL(eventcontext_watch(x));
        CALL(eventcontext_unwatch());
        CALL(eventcontext_set(all));
        // Four contexts were begun and one was ended, the end on the empty chain not counted. So
        // three are left to close.
        for (int i = 0; i < 3; ++i)
            CALL(eventcontext_end());

        title("the box that tells them");
        eventreporter_init();
        void* const reporter =
            object_new_typed(common_sym(box), gensym("eventreporter"), 0, nullptr);
        receiver* const ear = receiver_new("ear");
        // Connects the first outlet to a receiver, so that what the box sends stands under
        // "heard".
        outlet_add(outlet_nth(reporter, 0), ear);
        // The contexts are now begun outside of CALL. With the state still told, the chain would
        // stand below the lines again whenever it differs, beside what the box says of it.
        state = nullptr;
        CALL(object_method_typed(reporter, gensym("hello"), 0, nullptr, nullptr));
        // The number of the class is also the data, and odd ones get x as their object, so the
        // lines show both fields filled in different ways. Each context ends before the next
        // begins.
        for (uint64_t kind = 0; kind < 11; ++kind) {
            eventcontext_begin(kind, 0, (void*)kind, kind % 2 ? x : nullptr);
            CALL(object_method_typed(reporter, gensym("hello"), 0, nullptr, nullptr));
            eventcontext_end();
        }
        // The class stays 0 here, so that differences between the lines come from the variant.
        for (const uint64_t variant : {256, 512, 768, 769, 770, 771, 1024, 1025, 1026, 1027, 1}) {
            eventcontext_begin(0, variant, nullptr, nullptr);
            CALL(object_method_typed(reporter, gensym("hello"), 0, nullptr, nullptr));
            eventcontext_end();
        }
        object_free(reporter);
        object_free(ear);

        title("gestures");
        static std::string s_called;
        s_called.clear();
        // Does what is awkward while subscribers are being called: it ends the gesture once more
        // and adds a further subscriber. If that one were called as well, " late" would stand in
        // the text.
        const auto subscriber = [](void* data) {
            s_called += (const char*)data;
            usergesture_end();
            usergesture_add_rondo_undo_subscriber([](void*) { s_called += " late"; }, nullptr);
        };
        // They share a function and differ in their data, so the second "one" tests what counts as
        // the same and "two" what does not.
        const usergesture_subscriber one = {subscriber, (void*)"one"},
                                     two = {subscriber, (void*)"two"};
        // Asked before any gesture is open, as a base for the answers below.
        CALL(usergesture_get(), usergesture_isopen(1),
             usergesture_add_rondo_undo_subscriber(subscriber, nullptr));
        CALL(usergesture_end());
        usergesture* const gesture = usergesture_begin(USERGESTURE_MOUSE);
        CALL(usergesture_get() == gesture, usergesture_isopen(1), usergesture_isopen(2));
        CALL(usergesture_add_subscriber_unique(gesture, &one),
             usergesture_add_subscriber_unique(gesture, &one),
             usergesture_add_subscriber_unique(gesture, &two));
        CALL(usergesture_set(nullptr) == gesture, usergesture_isopen(1));
        // The gesture was set aside just for the line before. It must be back for the end below to
        // close it and call its subscribers.
        CALL(usergesture_set(gesture));
        // s_called is read after the call, when the subscribers have already written into it.
        CALL(usergesture_end(), s_called, usergesture_get());
        object_free(x);
    });
}

TEST_F(SystemCalls, FilesInMemoryAndOnDisk) {
    const TestFolder folder;
    // With or without further rounds, tell_calls tells the story twice and compares the texts.
    // Files are therefore written anew inside it, while the folder is made once outside.
    tell_calls(
        "tests/system/calls/files.txt",
        [&] {
            // count goes both ways: it says how many bytes are wanted and then holds how many
            // came. It is set anew before each call for that reason.
            uint64_t count = 0, position = 0, length = 0;
            char bytes[64] = "";
            sysfile* file = nullptr;
            // Position and length, told as the state below a call whenever they became different.
            // So a call that fails but moves the position is noticed too.
            const auto whole = [&](sysfile* f) {
                uint64_t at = 0, size = 0;
                sysfile_getpos(f, &at);
                const long result = sysfile_geteof(f, &size);
                return std::to_string(at) + " of " + std::to_string(size) +
                       (result ? ", error" : "");
            };
            // The kinds that live in memory never write this file, but the line that closes them
            // reads it. So it must exist from the start.
            folder.write("ten", "");
            // The same calls are made for all seven kinds, so their sections in the text can be
            // laid side by side.
            for (const char* kind : {"handle", "growing handle", "handle to read", "block",
                                     "growing block", "file", "window"}) {
                title(kind);
                const std::string name = kind;
                sysmem_handle const memory = sysmem_newhandle(10);
                memcpy(*memory, "0123456789", 10);
                // The eleventh byte is the closing zero. The file is told of 10, and the zero lets
                // the block be read as a string at the end.
                char block[11] = "0123456789";
                // CALL is a single expression, so it can stand in these branches without braces.
                if (name == "handle")
                    CALL(sysfile_openhandle(memory, SYSFILE_MEMORY_WRITABLE, &file));
                else if (name == "growing handle")
                    CALL(sysfile_openhandle(memory, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS,
                                            &file));
                else if (name == "handle to read")
                    CALL(sysfile_openhandle(memory, 0, &file));
                else if (name == "block")
                    CALL(sysfile_openptrsize(block, 10, SYSFILE_MEMORY_WRITABLE, &file));
                else if (name == "growing block")
                    CALL(sysfile_openptrsize(
                        block, 10, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS, &file));
                else {
                    folder.write("ten", "0123456789");
                    CALL(path_opensysfile("ten", folder.id(), &file, SYSFILE_READWRITE));
                    // Goes on with the file just opened and narrows it to six bytes from offset 2,
                    // which are "234567".
                    if (name == "window")
                        CALL(sysfile_subfile(file, 2, 6));
                }
                sysfile* const f = file;
                // f is captured by value, as it belongs to this turn of the loop and "file" is
                // used again later. "whole" lives as long as the story, so a reference to it will
                // do.
                state = [&, f] { return whole(f); };
                count = 4;
                CALL(sysfile_read(f, &count, bytes), (long)count, std::string(bytes, count));
                // Besides the three named modes, 0 and 4 are given as bare numbers, to see what
                // becomes of them.
                for (const long mode : std::initializer_list<long>{
                         0, SYSFILE_FROMSTART, SYSFILE_FROMEND, SYSFILE_FROMHERE, 4})
                    for (const int64_t offset :
                         {(int64_t)-20, (int64_t)-1, (int64_t)3, (int64_t)20, INT64_MAX}) {
                        // Outside of CALL, so that it gets no line. Each attempt starts at 2: from
                        // here -1 leads to 1, 3 to 5, 20 past the end of ten bytes, -20 before the
                        // start, and INT64_MAX can't be added without overflow.
                        sysfile_setpos(f, SYSFILE_FROMSTART, 2);
                        CALL(sysfile_setpos(f, mode, offset), mode, (long)offset);
                    }
                // Two of ten bytes are left for a read of four. The read after it starts at the
                // end, and the last asks for nothing, which has to be told apart from an end. In
                // the window, 8 already lies behind the six bytes.
                CALL(sysfile_setpos(f, SYSFILE_FROMSTART, 8));
                count = 4;
                // The limit keeps the text within the buffer, whatever count comes back.
                CALL(sysfile_read(f, &count, bytes), (long)count,
                     std::string(bytes, std::min(count, (uint64_t)10)));
                count = 4;
                CALL(sysfile_read(f, &count, bytes), (long)count);
                count = 0;
                CALL(sysfile_read(f, &count, bytes), (long)count);
                // Five bytes from 8 reach to 13, across the end of ten. This is where the kinds
                // that grow and those that don't part.
                CALL(sysfile_setpos(f, SYSFILE_FROMSTART, 8));
                count = 5;
                CALL(sysfile_write(f, &count, "abcde"), (long)count);
                // "AB" goes over positions 1 and 2. The read after it isn't preceded by a setpos,
                // so it shows where the write left the position.
                CALL(sysfile_setpos(f, SYSFILE_FROMSTART, 1));
                count = 2;
                CALL(sysfile_writenocache(f, &count, "AB"), (long)count);
                count = 2;
                CALL(sysfile_readnocache(f, &count, bytes), (long)count, std::string(bytes, count));
                // Shorter, longer again, and then well beyond the first length. The state below
                // tells the length that was really reached and what happened to the position.
                for (const uint64_t size : {7, 9, 13, 100})
                    CALL(sysfile_seteof(f, size), (long)size);
                // Brings the file to a small size, where that is possible, so that reading from 2
                // has just a few bytes to bring.
                CALL(sysfile_seteof(f, 6));
                CALL(sysfile_setpos(f, SYSFILE_FROMSTART, 2));
                // Null from the start: if the call makes no handle, "none" is told and there is
                // nothing to free.
                sysmem_handle copy = nullptr;
                CALL(sysfile_readtohandle(f, &copy),
                     copy ? std::string(*copy, sysmem_handlesize(copy)) : "none");
                if (copy)
                    sysmem_freehandle(copy);
                // The reading above may have moved the position. From 2 again, both ways of
                // reading the rest can be compared.
                CALL(sysfile_setpos(f, SYSFILE_FROMSTART, 2));
                char* pointer = nullptr;
                // The text is taken up to its closing zero, so the call has to put one behind the
                // bytes.
                CALL(sysfile_readtoptr(f, &pointer), pointer ? std::string(pointer) : "none");
                sysmem_freeptr(pointer);
                // Set one after the other on the same file, without going back to the whole in
                // between. The last two reach or begin beyond what is there.
                for (const auto& [start, size] :
                     {std::pair(0ul, 3ul), {2ul, 2ul}, {4ul, 100ul}, {100ul, 1ul}}) {
                    CALL(sysfile_subfile(f, start, size), (long)start, (long)size);
                    count = 9;
                    CALL(sysfile_read(f, &count, bytes), (long)count,
                         std::string(bytes, std::min(count, (uint64_t)10)));
                }
                // Must come before the close: after a call the state is asked for, and it would
                // ask a closed file for its position.
                state = nullptr;
                // What stands behind the close is read after it, so buffered bytes have arrived as
                // well. The handle and the block belong to the test and must still be there.
                CALL(sysfile_close(f), std::string(*memory, sysmem_handlesize(memory)),
                     std::string(block), folder.read("ten"));
                sysmem_freehandle(memory);
            }

            title("copies");
            // 8 bytes are left in "from" behind position 2, so 4 is a part of them and 100 more
            // than there is. With 4, the places concerned are "2345" in one file and "defg" in the
            // other.
            for (const uint64_t copied : {0, 4, 100}) {
                folder.write("from", "0123456789");
                folder.write("to", "abcdefghijklmnop");
                sysfile *from = nullptr, *to = nullptr;
                path_opensysfile("from", folder.id(), &from, SYSFILE_READ);
                path_opensysfile("to", folder.id(), &to, SYSFILE_READWRITE);
                sysfile_setpos(from, SYSFILE_FROMSTART, 2);
                sysfile_setpos(to, SYSFILE_FROMSTART, 3);
                CALL(sysfile_spoolcopy(from, to, copied), (long)copied);
                // The other way round, into a file that was opened for reading: the answer to a
                // failing copy, with "from" looked at below to see that it is whole.
                CALL(sysfile_spoolcopy(to, from, 1));
                // Closed before the contents are compared, so that nothing is still on its way to
                // the disk.
                sysfile_close(from);
                sysfile_close(to);
                CALL(folder.read("to"), folder.read("from"));
                // Room for three bytes, which can't grow. The length is given when it is told,
                // since a full block has no closing zero.
                char small[3] = "";
                path_opensysfile("from", folder.id(), &from, SYSFILE_READ);
                sysfile_openptrsize(small, 3, SYSFILE_MEMORY_WRITABLE, &to);
                CALL(sysfile_spoolcopy(from, to, copied), std::string(small, 3));
                sysfile_close(from);
                sysfile_close(to);
            }

            title("texts");
            sysmem_handle const text = sysmem_newhandle(0);
            // Lengths are given where zeros stand inside, as the text would end at the first of
            // them. One literal is split behind \xfe, because the "a" after it would be taken as a
            // further hex digit. With nine texts, nine flags and three limits, 243 readings are
            // told.
            for (const std::string& written :
                 {std::string("a\nb\r\nc\rd"), std::string("\xEF\xBB\xBFplain"),
                  std::string("\x8a\n"),
                  std::string("\xff\xfe"
                              "a\0\n\0",
                              6),
                  std::string("a\0b\0\0c", 6), std::string(),
                  std::string("\xc3\xa4\xc3\xa4\xe2\x82\xac"), std::string("\n"),
                  std::string("\r\n\r\n")})
                for (const long flags : std::initializer_list<long>{
                         0, TEXT_LF, TEXT_CR, TEXT_CRLF, TEXT_NATIVE, TEXT_CR | TEXT_CRLF,
                         TEXT_UNCONVERTED, TEXT_ZERO, TEXT_ZERO | TEXT_CRLF})
                    for (const uint64_t most : {0, 3, 5}) {
                        // The cast takes away const, which does no harm as the file is opened
                        // without the flag for writing. The same text is used for the other flags
                        // too.
                        sysfile_openptrsize((char*)written.data(), written.size(), 0, &file);
                        CALL(sysfile_readtextfile(file, text, most, flags), written, flags,
                             (long)most, std::string(*text, sysmem_handlesize(text)),
                             (long)sysmem_handlesize(text));
                        sysfile_close(file);
                        // The limit has to do with reading. Writing is told once for each text and
                        // flag, when the limit is 0.
                        if (most)
                            continue;
                        // The reading above left its converted text in the handle. For writing it
                        // must hold the original bytes again.
                        sysmem_resizehandle(text, written.size());
                        memcpy(*text, written.data(), written.size());
                        sysmem_handle const into = sysmem_newhandle(0);
                        sysfile_openhandle(into, SYSFILE_MEMORY_WRITABLE | SYSFILE_MEMORY_GROWS,
                                           &file);
                        CALL(sysfile_writetextfile(file, text, flags & 0xff));
                        sysfile_close(file);
                        // Told after the close and as a line of its own, so it shows the finished
                        // bytes. The length comes from the handle, since there may be zeros among
                        // them.
                        CALL(std::string(*into, sysmem_handlesize(into)));
                        sysmem_freehandle(into);
                    }
            // Three bytes for a text of five, and no way to grow. The second write goes on with
            // the same file, which the first has already filled as far as it could.
            sysfile_openptrsize(bytes, 3, SYSFILE_MEMORY_WRITABLE, &file);
            sysmem_resizehandle(text, 5);
            memcpy(*text, "12345", 5);
            CALL(sysfile_writetextfile(file, text, 0), sysfile_writetextfile(file, text, TEXT_LF));
            sysfile_close(file);
            sysmem_handle read = nullptr;
            // Some other number than the result, so that it shows whether size was set. The file
            // "ten" holds what the last kind, the window, has left in it.
            long size = 7;
            CALL(readtohandle("ten", folder.id(), &read, &size), size, std::string(*read, size));
            sysmem_freehandle(read);
            CALL(readtohandle("missing", folder.id(), &read, &size));
            sysmem_freehandle(text);
            // Errors of the system, told by name as well as by the number and the words that the
            // program makes of them. strerrorname_np comes from glibc and gives "ENOSPC" and the
            // like.
            for (const int number :
                 {ENOSPC, EDQUOT, EFBIG, EIO, ENAMETOOLONG, EMFILE, ENFILE, ENOENT, ENOTDIR,
                  ENOTEMPTY, EBUSY, ETXTBSY, EEXIST, EBADF, EACCES, EPERM, EROFS, EINVAL})
                CALL(disk_error(number), std::string(strerrorname_np(number)),
                     disk_reason(disk_error(number)));

            title("on the file thread");
            asyncfile_init();
            asyncfile* async = nullptr;
            CALL(asyncfile_create("async", folder.id(), SYSFILE_READWRITE, 0, &async, 5),
                 async->word, async->permission);
            asyncfile_params* const params = asyncfile_params_new();
            asyncfile_params_default(params);
            // The defaults are told before a field is changed below.
            CALL(params->kind, params->flags, (long)params->count, (long)params->position,
                 params->result);
            params->file = async;
            // With this flag the call returns when the work is done, so result and done can be
            // read in the same line, and bytes can be cleared and used again afterwards.
            params->flags = ASYNCFILE_WAIT;
            params->count = 5;
            // Five bytes from 2 make a file of 7. The read below asks for ten from 3 and can get
            // four, "ello". bytes is cleared before it, so that they end in a zero and nothing of
            // "hello" is left behind them.
            params->position = 2;
            params->buffer = bytes;
            strcpy(bytes, "hello");
            CALL(asyncfile_write(params), params->result, (long)params->done,
                 folder.read("async").size());
            memset(bytes, 0, sizeof bytes);
            params->position = 3;
            params->count = 10;
            CALL(asyncfile_read(params), params->result, (long)params->done, (long)params->count,
                 bytes);
            CALL(asyncfile_geteof(async, &length), (long)length);
            CALL(asyncfile_seteof(async, 4));
            CALL(asyncfile_geteof(async, &length), (long)length);
            CALL(asyncfile_close(async));
            CALL(asyncfile_create("no/such", folder.id(), SYSFILE_READ, 0, &async, 5));
            asyncfile_params_free(params);
            CALL((long)asyncfile_callback_new((void*)5));
            (void)position;
        },
        0);
}

TEST_F(SystemCalls, GraphsAndShares) {
    tell_calls(
        "tests/system/calls/graphs.txt",
        [&] {
            multigraph* const graph = multigraph_new(this, 5);
            // Static, so that the functions handed to the graph, which have no captures, can write
            // into it.
            static std::string s_given;
            std::map<const void*, std::string>& names = names_of_pointers();
            std::array<multinode*, 5> n;
            for (size_t i = 0; i < n.size(); ++i) {
                // The data are the numbers 1 to 5 in the place of pointers, which are compared and
                // named but not followed. They begin at 1, as 0 would be told as "null".
                n[i] = multinode_new(2, 2, (void*)(i + 1), KFLAG_DATA);
                names[n[i]] = std::string(1, char('a' + i));
                names[(void*)(i + 1)] = "data " + std::to_string(i + 1);
                CALL(multigraph_add(graph, n[i]));
            }
            const auto list = [&](_linklist* l) {
                std::string text;
                for (long i = 0; i < linklist_getsize(l); ++i)
                    text += names[linklist_getindex(l, i)];
                return text;
            };
            // An edge reads as source, outlet, destination, inlet: "a0b0" is the first one below.
            // Behind the edges stand the used inputs and outputs of the nodes, so that counters
            // which don't fit the edges are noticed.
            state = [&] {
                std::string text =
                    "sources " + list(graph->sources) + ", sinks " + list(graph->sinks) + ", edges";
                for (long i = 0; i < linklist_getsize(graph->edges); ++i) {
                    const auto* const e = (multiedge*)linklist_getindex(graph->edges, i);
                    text += " " + names[e->source] + std::to_string(e->outlet) +
                            names[e->destination] + std::to_string(e->inlet);
                }
                for (multinode* each : n)
                    if (each)
                        text += " " + std::to_string(each->connectedinputs) + "/" +
                                std::to_string(each->connectedoutputs);
                return text;
            };
            // The five edges lead from a to b and c and from both to d, from c by two outlets into
            // the same inlet. e stays alone.
            CALL(multigraph_connect(graph, n[0], 0, n[1], 0, nullptr, 0));
            CALL(multigraph_connect(graph, n[0], 1, n[2], 0, nullptr, 0));
            CALL(multigraph_connect(graph, n[1], 0, n[3], 0, nullptr, 0));
            CALL(multigraph_connect(graph, n[2], 0, n[3], 1, nullptr, 0));
            CALL(multigraph_connect(graph, n[2], 1, n[3], 1, nullptr, 0));
            // Cases that a graph without cycles may turn down: back from d to a, d to itself,
            // outlets and inlets on both sides of the valid 0 and 1, and missing nodes. The state
            // below shows whether any of them left a trace.
            CALL(multigraph_connect(graph, n[3], 0, n[0], 0, nullptr, 0),
                 multigraph_connect(graph, n[3], 0, n[3], 0, nullptr, 0),
                 multigraph_connect(graph, n[3], 2, n[4], 0, nullptr, 0),
                 multigraph_connect(graph, n[3], -1, n[4], 0, nullptr, 0),
                 multigraph_connect(graph, n[3], 0, n[4], 2, nullptr, 0),
                 multigraph_connect(graph, n[3], 0, n[4], -1, nullptr, 0),
                 multigraph_connect(graph, nullptr, 0, n[4], 0, nullptr, 0),
                 multigraph_connect(graph, n[3], 0, nullptr, 0, nullptr, 0));
            // d and e were never joined, so this also asks for the removal of an edge that isn't
            // there, apart from missing graphs and nodes and impossible outlets.
            CALL(multigraph_connect_relaxed(nullptr, n[3], 0, n[4], 0, nullptr, 0),
                 multigraph_connect_relaxed(graph, nullptr, 0, n[4], 0, nullptr, 0),
                 multigraph_disconnect(nullptr, n[3], 0, n[4], 0),
                 multigraph_disconnect(graph, n[3], 0, n[4], 0),
                 multigraph_disconnect(graph, nullptr, 0, n[4], 0),
                 multigraph_disconnect(graph, n[3], 99, n[4], 0),
                 multigraph_disconnect(graph, n[3], -1, n[4], 0));
            // Each combination of the lowest seven flags, 128 in all. a has just edges that leave
            // it and d just edges that arrive, so both directions are covered.
            for (long flags = 0; flags < 0x80; ++flags)
                for (multinode* const from : {n[0], n[3]}) {
                    s_given.clear();
                    // The function notes what it is given, with "edge" for what has no name, and
                    // answers 1 at node b or its data. The text so shows how the walk goes on
                    // after such an answer.
                    multinode_iterfun(
                        from, flags,
                        (method) + [](void* item, long) -> long {
                            const auto found = names_of_pointers().find(item);
                            s_given +=
                                (found == names_of_pointers().end() ? "edge" : found->second) + " ";
                            return found != names_of_pointers().end() &&
                                   (found->second == "b" || found->second == "data 2");
                        },
                        nullptr);
                    CALL(flags, names[from], s_given);
                }
            // d can be reached from a by two ways, a can't be reached from d, and e has no edges
            // at all.
            CALL(multinode_hasdescendant(n[0], n[3]), multinode_hasdescendant(n[3], n[0]),
                 multinode_hasdescendant(n[0], n[4]));
            // Starts with a node instead of null, so that the line shows whether the call has
            // cleared it.
            multinode* cycle = n[0];
            _linklist* chain = multigraph_dependency_chain(graph, &cycle);
            CALL(list(chain), cycle);
            // The list was made for the caller, who frees it. The nodes in it belong to the graph
            // and are still needed.
            object_free(chain);
            chain = multinode_dependency_chain(n[2], nullptr);
            CALL(list(chain));
            object_free(chain);

            title("a pass");
            multigraph_scheduler* const pass = multigraph_scheduler_new(graph);
            // As many turns as there are nodes. Each one is released in the same line before the
            // next is fetched, so nodes that depend on it may follow.
            for (int i = 0; i < 5; ++i) {
                multinode* const next = multigraph_scheduler_acquire(pass);
                CALL(names[next], multigraph_scheduler_release(pass, next));
            }
            // One more than there are nodes: what is answered when none is left.
            CALL(multigraph_scheduler_acquire(pass));
            CALL(multigraph_scheduler_complete(pass));
            s_given.clear();
            multigraph_parallel_iterator* const iterator = multigraph_parallel_iterator_new(
                pass, nullptr,
                (method) +
                    [](void*, multinode* node, void*) { s_given += names_of_pointers()[node]; },
                1, 0);
            CALL(multigraph_parallel_iterator_execute(iterator), s_given);
            // Run a second time without clearing s_given. If both runs visit all five nodes, ten
            // letters stand here.
            CALL(multigraph_parallel_iterator_execute(iterator), s_given);
            multigraph_parallel_iterator_free(iterator);
            multigraph_parallel_iterator_free(nullptr);
            object_free(pass);

            title("a cycle");
            // Closes the cycle from a over b or c to d and back, which the stricter call above was
            // also asked for. Now the chain has no valid order, and "cycle" tells whether a node
            // of it was named.
            CALL(multigraph_connect_relaxed(graph, n[3], 0, n[0], 0, nullptr, 0));
            CALL(multigraph_connect_relaxed(graph, n[3], 1, n[4], 0, nullptr, 0));
            CALL(multigraph_dependency_chain(graph, &cycle), cycle != nullptr);
            // Opens the cycle again before the nodes are resized and removed.
            CALL(multigraph_disconnect(graph, n[3], 0, n[0], 0));
            // c still uses its outlet 1, which this takes away. The state shows what became of
            // that edge, and the line after it whether more room changes anything.
            CALL(multinode_resizeio(n[2], 1, 1), n[2]->inputcount, n[2]->outputcount);
            CALL(multinode_resizeio(n[2], 3, 3), n[2]->inputcount, n[2]->outputcount);
            CALL(multigraph_remove(graph, n[2]));
            // Once removed, the node is freed by the test itself. The exchange also sets the entry
            // to null, so that the state passes over it.
            object_free(std::exchange(n[2], nullptr));
            CALL(multigraph_disconnectnode(graph, n[3]));
            // The state reads the graph, which is freed next, while further calls are told below.
            state = nullptr;
            object_free(graph);
            // Nodes without a graph: here the edge isn't kept in a list, and the test has to hold
            // it itself.
            multinode *const one = multinode_new(1, 1, nullptr, 0), *const two = multinode_new(
                                                                        1, 1, nullptr, 0);
            multiedge* const edge =
                multinode_connect(one, 0, two, 0, sysmem_newptr(8), KFLAG_MEMORY);
            CALL(one->connectedoutputs, two->connectedinputs);
            // The first call is compared with the edge it should hand back. The second finds
            // nothing to undo, and the counters behind it must not have gone down twice. The test
            // then frees the edge.
            CALL(multinode_disconnect(one, 0, two, 0) == edge, multinode_disconnect(one, 0, two, 0),
                 multinode_disconnect(nullptr, 0, two, 0), one->connectedoutputs,
                 two->connectedinputs);
            object_free(edge);
            object_free(one);
            object_free(two);

            title("shares");
            // Atomic, since several workers may add to it at the same time.
            static std::atomic<long> s_sum;
            s_sum = 0;
            // Packs three things into one sum. With three workers numbered 0, 1 and 2, the data of
            // 100000 give 3 + 300 + 300000 = 300303: how many ran, which numbers they had and
            // whether all got the data.
            const auto work =
                (method) + [](sysparallel_worker* w) { s_sum += 1 + 100 * w->id + (long)w->data; };
            for (const long workers : {1, 3, 40, 64, 100}) {
                sysparallel_task* const task = sysparallel_task_new((void*)100000, work, workers);
                CALL(task->active, workers, task->created);
                // exchange reads the sum and sets it to 0, so the next run doesn't begin with this
                // one.
                CALL(sysparallel_task_execute(task), s_sum.exchange(0));
                // Fewer, none, a negative number and many. "active" tells what was made of the
                // wish, and the sum after it how many really worked.
                for (const long count : {2, 0, -1, 100}) {
                    CALL(sysparallel_task_workercount(task, count), count, task->active);
                    CALL(sysparallel_task_execute(task), s_sum.exchange(0));
                }
                // The data are exchanged in the call, the task runs while the rest of the line is
                // told, and then the sum is read. The order of the three matters. The share of
                // 100000 should be missing now.
                CALL(sysparallel_task_data(task, nullptr), sysparallel_task_execute(task),
                     s_sum.exchange(0));
                CALL(sysparallel_task_cancel(task), task->cancelled);
                object_free(task);
            }
            CALL(sysparallel_task_new(nullptr, nullptr, 1),
                 sysparallel_worker_new(nullptr, nullptr, nullptr));
        },
        4);
}

TEST_F(SystemCalls, DatesAndThreads) {
    tell_calls("tests/system/calls/dates.txt", [&] {
        datetime date{};
        // An evening, midnight, noon, half past midnight on a leap day, and a thirteenth month. So
        // both ends of a twelve-hour clock are touched, and a date that needs to be put right.
        for (const datetime& each : {datetime{2021, 3, 7, 21, 5, 0, 0},
                                     {1904, 1, 2, 0, 0, 0, 0},
                                     {2000, 12, 31, 12, 0, 59, 0},
                                     {2024, 2, 29, 0, 30, 1, 0},
                                     {2021, 13, 1, 11, 59, 0, 0}}) {
            char text[64] = "";
            CALL(sysdateformat_formatdatetime(&each, 0, 0, text, sizeof text), text);
            // The buffer has 64 bytes but is announced with 8, to show how a text is cut.
            CALL(sysdateformat_formatdatetime(&each, SYSDATEFORMAT_RELATIVE, 0, text, 8), text);
            // To seconds and back again: the fields below should be those of the date above, or,
            // for the thirteenth month, those of the date it was taken for.
            const uint64_t seconds = systime_datetoseconds(&each);
            systime_secondstodate(seconds, &date);
            CALL(date.year, date.month, date.day, date.hour, date.minute, date.second,
                 date.millisecond);
        }
        char text[64] = "";
        datetime today{};
        systime_datetime(&today);
        // The day is today's, as the relative form depends on it. Hour and minute are fixed, so
        // that the stored text holds on any day and at any time.
        today.hour = 15;
        today.minute = 4;
        CALL(sysdateformat_formatdatetime(&today, SYSDATEFORMAT_RELATIVE, 0, text, sizeof text),
             text);
        // date isn't cleared between the turns. For a text that can't be read, the line may
        // therefore show what an earlier one has left, so the order of these texts matters.
        for (const char* written : {"2021-03-07 21:05:09", "2021-03-07", "", "x"}) {
            sysdateformat_strftimetodatetime(written, &date);
            CALL(date.year, written, date.month, date.day, date.hour, date.minute, date.second,
                 date.millisecond);
        }
        // Times differ in each run, so just their agreement is told. The factor 0.06 makes
        // sixtieths of a second from milliseconds, and less than 60 of them, one second, may lie
        // between the two readings.
        CALL(std::abs((long)systime_ticks() - (long)(systime_ms() * 0.06)) < 60,
             std::abs((long)(systime_datetime_milliseconds() / 1000) -
                      (long)(systime_seconds() + systime_seconds_behind_utc() - 2082844800)) < 2);

        title("threads and locks");
        // 7 is neither of the results expected below, so it shows whether a join has written
        // anything.
        unsigned int result = 7;
        systhread* thread = nullptr;
        // The thread hands back its argument, so 42 should arrive as its result. The next one ends
        // through systhread_exit instead, with 9.
        CALL(systhread_create((method) + [](void* x) { return x; }, (void*)42, 0, 0, 0, &thread));
        CALL(systhread_join(thread, &result), result);
        CALL(systhread_create((method) + [](void*) { systhread_exit(9); }, nullptr, 0, 5, 0,
                              &thread));
        CALL(systhread_join(thread, &result), result);
        CALL(systhread_ismainthread(), systhread_isaudiothread(),
             systhread_equal(systhread_self(), systhread_self()));
        // Marked twice and then unmarked one at a time, with a question after each end. This tells
        // whether the marks are counted or the first end takes them all away.
        systhread_markasaudiothread_begin();
        systhread_markasaudiothread_begin();
        CALL(systhread_isaudiothread());
        systhread_markasaudiothread_end();
        CALL(systhread_isaudiothread());
        systhread_markasaudiothread_end();
        CALL(systhread_isaudiothread());
        systhread_key key = 0;
        // Works because the line is evaluated from left to right: the value is read before it is
        // set and after, and then the key is deleted.
        CALL(systhread_key_create(&key, nullptr), systhread_getspecific(key),
             systhread_setspecific(key, this), systhread_getspecific(key) == this,
             systhread_key_delete(key));
        CALL(systhread_key_create(&key, [](void*) {}) != 0);
        // Each is locked and then tried again from the same thread, which the three kinds treat
        // differently.
        for (const long kind :
             {SYSTHREAD_MUTEX_NORMAL, SYSTHREAD_MUTEX_ERRORCHECK, SYSTHREAD_MUTEX_RECURSIVE}) {
            systhread_mutex* mutex = nullptr;
            CALL(systhread_mutex_new(&mutex, kind), kind, systhread_mutex_lock(mutex),
                 systhread_mutex_trylock(mutex) != 0);
            // Just the recursive kind lets its owner in a second time. That lock has to be undone
            // as well, or the mutex would be freed while held.
            if (kind == SYSTHREAD_MUTEX_RECURSIVE)
                systhread_mutex_unlock(mutex);
            CALL(systhread_mutex_unlock(mutex), systhread_mutex_free(mutex));
        }
        systhread_mutex* mutex = nullptr;
        // Comes into being already locked, as the wait below needs it and no call to lock stands
        // in between.
        CALL(systhread_mutex_newlock(&mutex, 0), mutex != nullptr);
        systhread_cond* cond = nullptr;
        // Nobody signals, so the wait ends after its millisecond and answers something other than
        // 0. Signal and broadcast then find nobody waiting.
        CALL(systhread_cond_new(&cond, 0), systhread_cond_timedwait(cond, mutex, 0.001) != 0,
             systhread_cond_signal(cond), systhread_cond_broadcast(cond),
             systhread_cond_free(cond));
        systhread_mutex_unlock(mutex);
        systhread_mutex_free(mutex);
        CALL(systhread_cond_free(nullptr), systhread_mutex_free(nullptr));
        for (const long kind : {SYSTHREAD_RWLOCK_POSIX, SYSTHREAD_RWLOCK_LITE}) {
            systhread_rwlock* lock = nullptr;
            double spin = 7;
            // Two readers at once, while a writer is turned away. The two unlocks at the end match
            // them, otherwise the wrlock below would wait forever.
            CALL(systhread_rwlock_new(&lock, kind), kind, systhread_rwlock_rdlock(lock),
                 systhread_rwlock_tryrdlock(lock), systhread_rwlock_trywrlock(lock) != 0,
                 systhread_rwlock_rdunlock(lock), systhread_rwlock_rdunlock(lock));
            // While it is held for writing, both a reader and a second writer are refused. After
            // the unlock the same attempt should succeed, and it is undone again.
            CALL(systhread_rwlock_wrlock(lock), systhread_rwlock_tryrdlock(lock) != 0,
                 systhread_rwlock_trywrlock(lock) != 0, systhread_rwlock_wrunlock(lock),
                 systhread_rwlock_trywrlock(lock), systhread_rwlock_wrunlock(lock));
            // spin is 7 before and 5 is set, so the value told shows whether it was really read
            // back.
            CALL(systhread_rwlock_setspintime(lock, 5), systhread_rwlock_getspintime(lock, &spin),
                 spin);
            CALL(systhread_rwlock_free(lock));
        }
        // Each function is also asked with no lock at all. The answers are told, and none of the
        // calls may wait or crash.
        systhread_rwlock* const none = nullptr;
        double spin = 7;
        CALL(systhread_rwlock_free(none), systhread_rwlock_rdlock(none),
             systhread_rwlock_tryrdlock(none), systhread_rwlock_rdunlock(none),
             systhread_rwlock_wrlock(none), systhread_rwlock_trywrlock(none),
             systhread_rwlock_wrunlock(none), systhread_rwlock_setspintime(none, 5),
             systhread_rwlock_getspintime(none, &spin));
        critical_region* region = nullptr;
        critical_new(&region);
        // The same thread enters twice, so the region has to let its owner in again. Two exits
        // match the two entries.
        CALL(critical_enter(region), critical_tryenter(region), critical_exit(region),
             critical_exit(region));
        critical_free(region);
        // Entered once through nullptr and once through -1, but left twice through nullptr. This
        // comes out even if both stand for the same region.
        CALL(critical_enter(nullptr), critical_tryenter((critical_region*)-1),
             critical_exit(nullptr), critical_exit(nullptr));
    });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
