// Units of time, time values and settable clocks.
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/missing.h"
#include "tests/support/scheduler.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/setclock.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/timevalue.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <regex>
#include <string>
#include <thread>

// Gives each test the global transport at 120 beats a minute and at place 0. A quarter note then
// lasts 500 ms or 480 ticks, and a bar of 4/4 has 1920 ticks, which the numbers in the tests rest
// on. The transport is shared between tests, so its tempo and place are set anew each time and it
// is paused afterwards.
class Times : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        itm_initclass();
        x = itm_getglobal();
        object_attr_setfloat(x, "tempo"_sym, 120);
        // The tempo and place may be left over from an earlier test, so the seek starts from
        // wherever the transport stands.
        itm_seek(x, itm_getticks(x), 0);
    }
    void TearDown() override {
        // A test that resumed the transport would otherwise leave it running for the next one.
        itm_pause(x);
        SchedulerTest::TearDown();
    }
    // Turns text into atoms through a binbuf, so that 500 becomes a number and 4n a symbol. The
    // atoms are copied into the vector before the binbuf is freed.
    static std::vector<atom> read(const char* text) {
        binbuf* const b = binbuf_new();
        char* from = (char*)text;
        binbuf_text(b, &from, (long)strlen(text));
        std::vector<atom> atoms = atoms_of(b);
        object_free(b);
        return atoms;
    }
    itm* x = nullptr;
};

TEST_F(Times, ReadEveryUnit) {
    // A bar and a beat as a length are 1920 + 480 = 2400 ticks, but as a position 1.1.0 is the
    // very beginning, 0. 250 hz is 1000 / 250 = 4 ms, and 441 samples are 10 ms at 44100 a second.
    // 500 ticks as a note value go up to the next one, a half note triplet of 640, though 480 is
    // nearer; 3000 lies beyond the longest and gives 0.
    const struct {
        const char* text;
        long flags;
        const char* result; // "ticks ms unit [record]"
    } cases[] = {
        {"500", 0, "0 500 ms"},
        {"500", TIME_TICKSONLY, "500 0 ticks"},
        {"-5", TIME_POSITIVE, "0 0 ms"},
        {"4n", 0, "480 0 notevalues"},
        {"4n", TIME_FIXEDONLY, "0 500 ms"},
        {"4n ms", 0, "0 500 ms"},
        {"1.1.0", 0, "2400 0 bbu 1.1.0"},
        {"1.1.0", TIME_POSITION, "0 0 bbu 1.1.0"},
        {"2 240", 0, "1200 0 bars.beats.units 0.2.240"},
        {"1 30 ms", 0, "0 90000 ms"},
        {"1:30", 0, "0 5400000 hh:mm:ss"}, // hours and minutes
        {"1:02:03.4", 0, "0 3723004 hh:mm:ss"},
        {"0:01:00 ms", 0, "0 60000 ms"},
        {"0:00:01 ticks", 0, "960 0 ticks"},
        {"4n hh:mm:ss", 0, "0 500 hh:mm:ss"},
        {"250 hz", 0, "0 4 hz"},
        {"0 hz", 0, "0 0 hz"},
        {"441 samples", 0, "0 10 samples"},
        {"500 notevalues", 0, "640 0 notevalues"},
        {"3000 notevalues", 0, "0 0 notevalues"},
        {"960 bbu", TIME_TICKSONLY, "960 0 bbu 0.2.0"},
        {"480 ticks", TIME_FIXEDONLY, "0 500 ms"},
        {"500 ms", TIME_TICKSONLY, "480 0 ticks"},
        {"foo", 0, "no"},
        {"7n", 0, "no"},
        {"10min", 0, "no"},
        {"4.7s", 0, "no"},
        {"1:3o", 0, "no"},
        {"a:b", 0, "no"},
        {"foo ms", 0, "no"},
        {"1 foo 2", 0, "no"},
        {"", 0, "no"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.text) + " " + std::to_string(c.flags));
        const std::vector<atom> atoms = read(c.text);
        // These have no value until itm_parse succeeds, and the record below has none unless
        // filled is set, so they are read under those conditions alone.
        double ticks, ms;
        symbol* unit = nullptr;
        itm_barbeatunits r;
        char filled;
        // Stays as it is when itm_parse refuses the atoms, which it tells by an answer other than
        // 0.
        char text[100] = "no";
        if (!itm_parse(x, (long)atoms.size(), atoms.data(), c.flags, &ticks, &ms, &unit, &r,
                       &filled)) {
            // Milliseconds need the ten digits: with a plain %g, 5400000 would be written as
            // 5.4e+06.
            int length = snprintf(text, sizeof text, "%g %.10g %s", ticks, ms, unit->name);
            // The record is added behind what is already there, with the room that remains.
            if (filled)
                snprintf(text + length, sizeof text - length, " %ld.%ld.%ld", (long)r.bars,
                         (long)r.beats, (long)r.units);
        }
        EXPECT_STREQ(text, c.result);
    }
}

TEST_F(Times, WriteEveryUnit) {
    // In the expected text the first letter tells the type of an atom: f for a float, l for a long
    // and s for a symbol. 3723004 ms are 1 hour, 2 minutes, 3 seconds and 4 ms. 2400 ticks are 1 1
    // 0 as a length but 2 2 0 as a position, which counts from one.
    const struct {
        const char* unit;
        double ms, ticks;
        long flags;
        const char* text;
    } cases[] = {
        {"ms", 500, 0, 0, "f500 sms"},
        {"ms", 500, 0, TIME_NOUNIT, "f500"},
        {"hh:mm:ss", 3723004, 0, 0, "l1 l2 l3 l4 shh:mm:ss"},
        {"bbu", 0, 2400, 0, "l1 l1 l0 sbbu"},
        {"bars.beats.units", 0, 2400, TIME_POSITION, "l2 l2 l0 sbars.beats.units"},
        {"ticks", 0, 77, 0, "f77 sticks"},
        {"notevalues", 0, 500, 0, "s2nt snotevalues"},
        {"notevalues", 0, 3000, 0, "f0 snotevalues"},
        {"hz", 4, 0, 0, "f250 shz"},
        {"hz", 0, 0, 0, "f0 shz"},
        {"samples", 10, 0, 0, "f441 ssamples"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.unit);
        long count = 0;
        atom* atoms = nullptr;
        // A failure ends the test here, since there would be no atoms to describe or free.
        ASSERT_EQ(itm_format(x, c.flags, gensym(c.unit), &count, &atoms, c.ms, c.ticks), 0);
        EXPECT_EQ(describe(count, atoms), c.text);
        // itm_format allocated the atoms, and they belong to the caller.
        sysmem_freeptr(atoms);
    }
}

// Owners of time values.

namespace {
// Counts what its time values do to it. The object header must come first, as the object functions
// are given a pointer to the whole.
struct owner {
    object ob;
    // Written through the attribute of the same name, where time_listen puts the length of the
    // value in milliseconds.
    double listened;
    long calls;
    // Goes up when the reschedule message arrives, as after a change of transport.
    long rescheduled;
    timevalue* interval;
};

// Makes the class once and an object on each call. The tests read the counts without setting them
// first, so they rely on object_alloc giving zeroed memory.
owner* make_owner() {
    static zubclass* const type = [] {
        zubclass* c = class_new("timeowner", nullptr, nullptr, sizeof(owner), nullptr, 0);
        class_addattr(c, attr_offset_new("listened", "float64"_sym, 0, nullptr, nullptr,
                                         offsetof(owner, listened)));
        // The flags add further attributes beside the interval, among them transport and
        // lookahead, which the tests set on the owner.
        class_time_addattr(c, "interval", "Interval",
                           TIME_TRANSPORT | TIME_LOOKAHEAD | TIME_EVENTLIST);
        class_addmethod(
            c, (method) + [](owner* o, timevalue*) { ++o->rescheduled; }, "reschedule", ATYPE_CANT,
            0);
        class_register("nobox"_sym, c);
        return c;
    }();
    return (owner*)object_alloc(type);
}

void call(owner* o) {
    ++o->calls;
}
} // namespace

TEST_F(Times, FollowTheTempo) {
    owner* const o = make_owner();
    // The name ties the value to the owner's interval attribute, so that setting the owner's
    // transport attribute moves this value too.
    timevalue* const t = time_new(o, "interval"_sym, (method)call, TIME_CLOCKS);
    time_listen(t, "listened"_sym);
    time_setvalue(t, "4n"_sym, 0, nullptr);
    EXPECT_EQ(time_getms(t), 500);
    EXPECT_EQ(o->listened, 500);
    // The value is kept as a quarter note and not as a time, so at 60 beats it lasts 60000 / 60 =
    // 1000 ms. The listener hears of it without being asked to.
    object_attr_setfloat(x, "tempo"_sym, 60);
    EXPECT_EQ(time_getms(t), 1000);
    EXPECT_EQ(o->listened, 1000);

    itm* const slow = itm_getnamed("slow"_sym, nullptr, nullptr, 1);
    // Holds the transport while the owner comes and goes. It is given back once the owner has
    // left.
    itm_reference(slow);
    object_attr_setfloat(slow, "tempo"_sym, 30);
    object_attr_setsym(o, "transport"_sym, "slow"_sym);
    EXPECT_EQ(o->listened, 2000);
    // The empty name leads back to the global transport, which is still at 60, so 1000 ms and not
    // the 2000 of the slow one.
    object_attr_setsym(o, "transport"_sym, ps_);
    EXPECT_EQ(o->listened, 1000);
    itm_dereference(slow);

    // A note value waits in ticks, and these stand still while the transport is paused, however
    // much real time passes.
    time_schedule(t, nullptr);
    pass_time(3000);
    EXPECT_EQ(o->calls, 0); // it rests while the transport does
    itm_resume(x);
    // The quarter note lasts 1000 ms at this tempo, so 999 are too few and two more are enough.
    pass_time(999);
    EXPECT_EQ(o->calls, 0);
    pass_time(2);
    EXPECT_EQ(o->calls, 1);

    atom ms;
    atom_setlong(&ms, 20);
    // A plain number is in milliseconds, so from here on the value runs on real time.
    time_setvalue(t, nullptr, 1, &ms);
    time_schedule(t, nullptr);
    // Scheduling again moves the call that is waiting and does not add one, so the count goes up
    // by one.
    time_schedule(t, nullptr);
    pass_time(21);
    EXPECT_EQ(o->calls, 2);
    time_schedule(t, nullptr);
    time_stop(t);
    pass_time(100);
    EXPECT_EQ(o->calls, 2);
    // The value refers to its owner, so it goes first.
    object_free(t);
    object_free(o);
}

TEST_F(Times, FallOnAGrid) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS);
    // The grid is just read for its length, so it needs neither a method nor clocks.
    timevalue* const grid = time_new(o, nullptr, nullptr, 0);
    time_setvalue(grid, "4n"_sym, 0, nullptr);
    itm_seek(x, 0, 100);
    // The transport stands at 100 and the grid has a line at each 480 ticks. With no interval, the
    // line at 0 is already past and the next one is 480 - 100 = 380 away. With 960, the place 1060
    // falls back to the line at 960, which is 860 away.
    const struct {
        long ticks;
        double delay;
    } cases[] = {{0, 380}, {960, 860}};
    for (const auto& c : cases) {
        atom value[] = {long_atom(c.ticks), symbol_atom("ticks")};
        time_setvalue(t, nullptr, 2, value);
        EXPECT_EQ(time_calcquantize(t, x, grid), c.delay);
    }
    object_free(t);
    object_free(grid);
    object_free(o);
}

TEST_F(Times, StayAtTheirPlaceWhateverTheGrid) {
    owner* const o = make_owner();
    // With TIME_POSITION the value names a place and not a distance: 2.1.0 is the start of the
    // second bar, 1920 ticks from the beginning.
    timevalue* const t =
        time_new(o, nullptr, (method)call, TIME_CLOCKS | TIME_PERMANENT | TIME_POSITION);
    timevalue* const grid = time_new(o, nullptr, nullptr, 0);
    time_setvalue(grid, "4n"_sym, 0, nullptr);
    time_setvalue(t, "2.1.0"_sym, 0, nullptr);
    // time_schedule must call at the place of the value and time_now at 0, although both are given
    // a grid and start from 100.
    const struct {
        void (*schedule)(timevalue*, timevalue*);
        double place;
    } cases[] = {{time_schedule, 1920}, {time_now, 0}};
    itm_resume(x);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.place);
        itm_seek(x, itm_getticks(x), 100);
        c.schedule(t, grid);
        itm_seek(x, itm_getticks(x), c.place);
        // Set back after the jump, so that a call made during the jump itself does not count.
        o->calls = 0;
        // 50 ms are 48 ticks at this tempo. That passes the place itself but comes nowhere near
        // the next line of the grid, 480 ticks on.
        for (int i = 0; i < 50; ++i)
            pass_time(1);
        EXPECT_EQ(o->calls, 1);
    }
    object_free(t);
    object_free(grid);
    object_free(o);
}

// The first request calls at once, and those that follow within the period are gathered into a
// single call at its end. This holds for real time and for note values alike.
TEST_F(Times, CallAtMostOncePerPeriod) {
    for (const char* const unit : {"100", "8n"}) {
        SCOPED_TRACE(unit);
        owner* const o = make_owner();
        timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS | TIME_LIMITED);
        const std::vector<atom> value = read(unit);
        time_setvalue(t, nullptr, 1, value.data());
        itm_resume(x);
        pass_time(1000);
        // Three requests give one call now and one later, not three.
        for (int i = 0; i < 3; ++i)
            time_schedule_limit(t, nullptr);
        EXPECT_EQ(o->calls, 1);
        // Long enough for both cases, as an eighth note lasts 250 ms at 120 beats. The 1000 ms
        // after it show that nothing is left waiting.
        pass_time(260);
        EXPECT_EQ(o->calls, 2);
        pass_time(1000);
        EXPECT_EQ(o->calls, 2);
        object_free(t);
        object_free(o);
    }
}

TEST_F(Times, CallOnceWhenTheSchedulerPausesMeanwhile) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS | TIME_LIMITED);
    const std::vector<atom> value = read("100");
    time_setvalue(t, nullptr, 1, value.data());
    // The first request calls at once and the second leaves a call waiting for the end of the 100
    // ms.
    for (int i = 0; i < 2; ++i)
        time_schedule_limit(t, nullptr);
    sched_stop();
    // The system's time and the scheduler's are moved on by the same 1000 ms while nothing can
    // run, so the waiting call is long overdue when the scheduler starts again.
    systimer_settime(systimer_gettime() + 1000);
    scheduler_settime(nullptr, now() + 1000);
    sched_restart();
    // The period is over by now, but a call is still waiting. This request joins it and does not
    // make a call of its own, or the count would be 2 here and 3 later.
    time_schedule_limit(t, nullptr);
    EXPECT_EQ(o->calls, 1);
    pass_time(200);
    EXPECT_EQ(o->calls, 2);
    pass_time(1000);
    EXPECT_EQ(o->calls, 2);
    object_free(t);
    object_free(o);
}

// What waits for a transport that stands, or for a time far ahead in the other unit, comes at once.
TEST_F(Times, KeepNobodyWaitingInAnotherUnit) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS | TIME_LIMITED);
    const std::vector<atom> notes = read("8n"), milliseconds = read("100");
    time_setvalue(t, nullptr, 1, notes.data());
    // The transport is paused, and its place is a huge number of ticks. Taken for milliseconds, it
    // would lie more than eleven days ahead and hold back calls for as long.
    itm_seek(x, itm_getticks(x), 1e9);
    for (int i = 0; i < 2; ++i)
        time_schedule_limit(t, nullptr);
    EXPECT_EQ(o->calls, 1);
    // The second request waits for ticks that do not come. The change to milliseconds has to
    // release it, which the next 10 ms show.
    time_setvalue(t, nullptr, 1, milliseconds.data());
    pass_time(10);
    EXPECT_EQ(o->calls, 2);
    pass_time(200);
    // More than the period of 100 ms has gone by since the last call, so this one is made at once.
    time_schedule_limit(t, nullptr);
    EXPECT_EQ(o->calls, 3);
    object_free(t);
    object_free(o);
}

TEST_F(Times, KeepNobodyWaitingForAnotherTransport) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, "interval"_sym, (method)call, TIME_CLOCKS | TIME_LIMITED);
    const std::vector<atom> notes = read("8n");
    time_setvalue(t, nullptr, 1, notes.data());
    itm_resume(x);
    // One call is made now, and the other waits on the global transport for the eighth note to
    // end.
    for (int i = 0; i < 2; ++i)
        time_schedule_limit(t, nullptr);
    EXPECT_EQ(o->calls, 1);
    itm* const other = itm_getnamed("other"_sym, nullptr, nullptr, 1);
    itm_reference(other);
    itm_resume(other);
    // The waiting call must not stay behind on the old transport, nor be held to the old one's
    // place when measured on the new one.
    object_attr_setsym(o, "transport"_sym, "other"_sym);
    pass_time(2000);
    EXPECT_EQ(o->calls, 2);
    // After the move, a request has to work on the new transport as well, and not just the one
    // that was carried over.
    time_schedule_limit(t, nullptr);
    pass_time(2000);
    EXPECT_EQ(o->calls, 3);
    object_free(t);
    object_free(o);
    // Given back last, when the owner that follows it is gone.
    itm_dereference(other);
}

TEST_F(Times, AreAttributes) {
    owner* const o = make_owner();
    // The name makes this value the one behind the owner's attribute, so the settings below reach
    // it and its limits hold for them.
    timevalue* const t = time_new(o, "interval"_sym, (method)call, TIME_CLOCKS | TIME_POSITIVE);
    const auto value = [=] { return describe(o, "interval"); };
    EXPECT_EQ(value(), "f0 sms");
    const auto set = [=](const char* text) {
        std::vector<atom> atoms = read(text);
        object_attr_setvalueof(o, "interval"_sym, (long)atoms.size(), atoms.data());
    };
    set("2 hz");
    EXPECT_EQ(value(), "f2 shz");
    set("what?");
    EXPECT_EQ(value(), "f2 shz");
    // A minimum of 100 ms refuses what is shorter and does not raise it to the minimum. 50 ms and
    // the 128th note are turned down, and the quarter note of 500 ms is taken.
    std::vector<atom> least = read("100");
    object_attr_setvalueof(t, "positiveminimum"_sym, 1, least.data());
    set("50");
    set("128n"); // 15.6 ms
    EXPECT_EQ(value(), "f2 shz");
    set("4n");
    EXPECT_EQ(value(), "s4n snotevalues");
    object_attr_setfloat(o, "lookahead"_sym, 20);
    EXPECT_EQ(object_attr_getfloat(o, "lookahead"_sym), 20);

    EXPECT_EQ(object_attr_getsym(o, "transport"_sym), "internal"_sym);
    // No transport of this name exists yet, and setting the attribute brings it into being. The
    // owner is told once that its value must be scheduled anew.
    object_attr_setsym(o, "transport"_sym, "elsewhere"_sym);
    EXPECT_EQ(o->rescheduled, 1);
    itm* const other = time_getitm(t);
    EXPECT_EQ(itm_getname(other), "elsewhere"_sym);
    time_schedule(t, nullptr);
    itm_resume(other);
    pass_time(600);
    EXPECT_EQ(o->calls, 1);
    object_free(t);
    object_free(o);
    // The last argument of 0 asks without making one. The value and its owner held the transport,
    // so it is gone with them.
    EXPECT_EQ(itm_getnamed("elsewhere"_sym, nullptr, nullptr, 0), nullptr);
}

TEST_F(Times, AttributesTellTheInspectorAboutThemselves) {
    zubclass* const c =
        class_new("everytimeattribute", nullptr, nullptr, sizeof(object), nullptr, 0);
    // One call adds several attributes: the interval itself and its companions, which name it
    // under timeobj so that the inspector can tell what they belong to.
    class_time_addattr(c, "interval", "Interval",
                       TIME_LOOKAHEAD | TIME_LIMITED | TIME_TRANSPORT | TIME_EVENTLIST);
    class_time_addattr(c, "ticks", nullptr, TIME_TICKSONLY);
    class_time_addattr(c, "fixed", nullptr, TIME_FIXEDONLY);
    // The units on offer follow the flags. A value in ticks lists the units that depend on the
    // tempo, a fixed one those that do not, and the interval lists both kinds.
    const struct {
        const char *name, *label, *category, *style, *timeobj;
        long save, invisible;
        const char* units;
    } cases[] = {
        {"interval", "Interval", "Timing", "time", "", 0, 0,
         "sms shh:mm:ss sticks sbars.beats.units snotevalues shz ssamples"},
        {"lookahead", "Lookahead", "", "", "interval", 0, 1, ""},
        {"defer", "Defer", "Timing", "onoff", "interval", 0, 0, ""},
        {"transport", "Transport", "Timing", "", "interval", 2, 0, ""},
        {"eventlist", "Event List", "Timing", "", "interval", 0, 0, ""},
        {"ticks", "", "Timing", "time", "", 0, 0, "sticks sbars.beats.units snotevalues"},
        {"fixed", "", "Timing", "time", "", 0, 0, "sms shh:mm:ss shz ssamples"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        void* const attribute = class_attr_get(c, gensym(each.name));
        // The lines below ask the attribute itself, so the test cannot go on without it.
        ASSERT_TRUE(attribute);
        const auto text = [=](const char* key) {
            // Asks first whether the property is there. An absent one reads as an empty text, and
            // in number below as 0, so the table does not tell absent from empty.
            symbol* const found = object_attr_get(attribute, gensym(key))
                                      ? object_attr_getsym(attribute, gensym(key))
                                      : nullptr;
            return found ? found->name : "";
        };
        EXPECT_STREQ(text("label"), each.label);
        EXPECT_STREQ(text("category"), each.category);
        EXPECT_STREQ(text("style"), each.style);
        EXPECT_STREQ(text("timeobj"), each.timeobj);
        const auto number = [=](const char* key) {
            return object_attr_get(attribute, gensym(key))
                       ? object_attr_getlong(attribute, gensym(key))
                       : 0;
        };
        EXPECT_EQ(number("save"), each.save);
        EXPECT_EQ(number("invisible"), each.invisible);
        EXPECT_EQ(object_attr_get(attribute, "units"_sym) ? describe(attribute, "units") : "",
                  each.units);
    }
    // The class was not registered, so the test frees it itself.
    class_free(c);
}

// Settable clocks.

namespace {
// Asks #N for a new object, with the text as the name of the clock and its mode, the way a patcher
// makes its boxes. The caller owns the result.
object* make_setclock(const char* text) {
    binbuf* const b = binbuf_new();
    char* from = (char*)text;
    binbuf_text(b, &from, (long)strlen(text));
    std::vector<atom> atoms = atoms_of(b);
    object_free(b);
    return (object*)typedmess("#N"_sym->thing, "setclock"_sym, (short)atoms.size(), atoms.data());
}

// Passes the number as a float atom, so NAN arrives as it is and can be tried too.
void send(void* x, const char* selector, double value) {
    atom a;
    atom_setfloat(&a, value);
    typedmess(x, gensym(selector), 1, &a);
}
} // namespace

TEST_F(Times, RunOnSettableClocks) {
    object* const c = make_setclock("base");
    ASSERT_TRUE(c);
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS);
    atom ms = long_atom(500);
    time_setvalue(t, nullptr, 1, &ms);
    // Something that is not a number must leave the 500 ms as they were.
    atom none = float_atom(NAN);
    time_setvalue(t, nullptr, 1, &none);
    EXPECT_EQ(time_getms(t), 500);
    time_setclock(t, "base"_sym);
    send(c, "float", 1000);
    // Neither message may move the clock from 1000. The call that is due at 1500 and not before
    // shows this.
    send(c, "float", NAN);
    send(c, "set", NAN);
    time_schedule(t, nullptr);
    // Real time means nothing to a value on a settable clock, however much of it passes.
    pass_time(5000);
    send(c, "float", 1499);
    EXPECT_EQ(o->calls, 0);
    send(c, "float", 1500);
    EXPECT_EQ(o->calls, 1);
    // Back to the beginning, and on.
    time_schedule(t, nullptr); // at 2000
    send(c, "float", 0);
    // Replaces the appointment at 2000 with one counted from the new time, 0 + 500. If the old one
    // still held, 600 would call nobody.
    time_schedule(t, nullptr); // at 500
    send(c, "float", 400);
    EXPECT_EQ(o->calls, 1);
    send(c, "float", 600);
    EXPECT_EQ(o->calls, 2);

    // On another clock, the rest of the time goes on there.
    time_schedule(t, nullptr);
    // The appointment was made at 600 for 1100, so at 900 there are 200 ms left to carry over to
    // real time.
    send(c, "float", 900);
    time_setclock(t, ps_);
    pass_time(100); // of 200, as the machine may be slow
    EXPECT_EQ(o->calls, 2);
    pass_time(101);
    EXPECT_EQ(o->calls, 3);
    object_free(t);
    object_free(o);
    object_free(c);
    // The name is free again once its last clock is gone.
    EXPECT_EQ("base"_sym->thing, nullptr);
}

// As when the patcher of the first one is closed.
TEST_F(Times, GoOnOnTheNextSettableClockOfThatName) {
    object* const first = make_setclock("base");
    // Both have the same name, and the first speaks for it while it lives.
    object* const second = make_setclock("base");
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS);
    atom ms = long_atom(500);
    time_setvalue(t, nullptr, 1, &ms);
    time_setclock(t, "base"_sym);
    send(first, "float", 1000);
    time_schedule(t, nullptr);
    // The second one takes over the time and whoever waits. The appointment stays at 1500 and is
    // not counted anew from zero.
    object_free(first);
    EXPECT_EQ(setclock_gettime(setclock_find("base"_sym)), 1000);
    send(second, "float", 1499);
    EXPECT_EQ(o->calls, 0);
    send(second, "float", 1500);
    EXPECT_EQ(o->calls, 1);
    object_free(t);
    object_free(o);
    object_free(second);
}

// Before the old one is gone, as when its box is packed, or later, as when undo brings it back.
TEST_F(Times, GoOnOnASettableClockThatAnEditMakesAnew) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS);
    atom ms = long_atom(500);
    time_setvalue(t, nullptr, 1, &ms);
    time_setclock(t, "base"_sym);
    object* c = make_setclock("base");
    long calls = 0;
    // When packed, the new clock takes the record while the old one still lives. Otherwise the old
    // one goes first, and the value has no clock for a moment. The outcome must be the same.
    for (const bool packed : {true, false}) {
        SCOPED_TRACE(packed);
        send(c, "float", 1000);
        time_schedule(t, nullptr);
        _dictionary* const d = dictionary_new();
        // The record holds the time and those who wait, and takeprogress gives both to the next
        // clock.
        object_method(c, "appendprogress"_sym, d);
        object* next = packed ? make_setclock("base") : nullptr;
        if (packed)
            object_method(next, "takeprogress"_sym, d);
        object_free(c);
        if (!packed) {
            next = make_setclock("base");
            object_method(next, "takeprogress"_sym, d);
        }
        object_free(d);
        c = next;
        EXPECT_EQ(setclock_gettime(setclock_find("base"_sym)), 1000);
        send(c, "float", 1499);
        EXPECT_EQ(o->calls, calls);
        // 1000 + 500: the appointment has survived the change with its time intact.
        send(c, "float", 1500);
        EXPECT_EQ(o->calls, ++calls);
    }
    // Undo brings it back later. Until then another one of that name begins on its own.
    send(c, "float", 1000);
    time_schedule(t, nullptr);
    _dictionary* d = dictionary_new();
    object_method(c, "appendprogress"_sym, d);
    object_free(c);
    // Runs what the end of the clock left in the queue, as happens when undo comes a while later.
    // The loop above does without this step.
    sched_dequeue();
    c = make_setclock("base");
    EXPECT_EQ(setclock_gettime(setclock_find("base"_sym)), 0);
    // Far past 1500, yet nobody is called, because the appointment belongs to the record and not
    // to the name.
    send(c, "float", 5000);
    EXPECT_EQ(o->calls, calls);
    _dictionary* const other = dictionary_new(); // undo takes that one away first
    object_method(c, "appendprogress"_sym, other);
    object_free(other);
    object_free(c);
    sched_dequeue();
    c = make_setclock("base");
    // Brings back the clock as it was at 1000, together with the value waiting for 1500.
    object_method(c, "takeprogress"_sym, d);
    object_free(d);
    EXPECT_EQ(setclock_gettime(setclock_find("base"_sym)), 1000);
    send(c, "float", 1500);
    EXPECT_EQ(o->calls, ++calls);

    // The record was made in case of an undo. Later, the clock goes with its patcher.
    d = dictionary_new();
    object_method(c, "appendprogress"_sym, d);
    // The record is freed without being taken, so nothing can bring the clock back and the next of
    // that name starts at 0.
    object_free(d);
    sched_dequeue();
    object_free(c);
    c = make_setclock("base");
    EXPECT_EQ(setclock_gettime(setclock_find("base"_sym)), 0);
    object_free(t);
    object_free(o);
    object_free(c);
}

// As many as there are, but those that go on without a delay leave the rest for later.
TEST_F(Times, OfSettableClocksAllHaveTheirTurn) {
    object* const c = make_setclock("base");
    // Member functions of a local struct cannot reach the variables of the test unless these are
    // static.
    static struct clock* again;
    static double delay;
    struct Turns {
        object header{}; // clocks look whether their owner is an object
        long count = 0;
        // Sets the same clock again from within its own call, so the list of those who wait
        // changes while it is being worked through.
        static void call(Turns* x) {
            ++x->count;
            setclock_fdelay(setclock_find("base"_sym), again, delay);
        }
    } turns;
    again = clock_new(&turns, (method)Turns::call);
    delay = 1;
    setclock_fdelay(setclock_find("base"_sym), again, 1);
    // One message spans 15000 ms, and the clock falls due at each of them: 1, 2, 3 and so on up to
    // 15000, not just once.
    send(c, "float", 15000);
    EXPECT_EQ(turns.count, 15000);
    // With no delay the clock is due again at the very same time, so a loop until nobody is due
    // would never end. The message returns after 10000 turns.
    delay = 0;
    turns.count = 0;
    send(c, "float", 15001);
    EXPECT_EQ(turns.count, 10000);
    freeobject(again);
    object_free(c);
}

// The first one that is called ends the time of all.
TEST_F(Times, MayEndTheSettableClockThatCallsThem) {
    static object* base;
    static std::string called;
    // A static keeps its text when the test is repeated within one run.
    called.clear();
    base = make_setclock("base");
    struct Ender {
        object header{};
        // Frees the clock in the middle of its own round of calls. That round must then stop
        // without touching the freed clock or the second one.
        static void call(Ender*) {
            called += "first";
            object_free(base);
        }
        static void late(Ender*) { called += "late"; }
    } ender;
    struct clock *const first = clock_new(&ender, (method)Ender::call), *const second = clock_new(
                                                                            &ender,
                                                                            (method)Ender::late);
    setclock* const s = setclock_find("base"_sym);
    setclock_fdelay(s, first, 1);
    setclock_fdelay(s, second, 2);
    // Posts the time of the clock and those who wait for it, in the order in which they are due.
    object_method(base, "dblclick"_sym);
    // The addresses of functions differ from run to run, so they are cut out before the
    // comparison.
    static const std::regex address("fun [0-9a-f]+");
    EXPECT_EQ(std::regex_replace(posted(), address, "fun"),
              "setclock base at 0.0000:\n 0 time 1.0000 fun owner \n 1 time 2.0000 fun owner ");
    // 5 lies beyond both appointments, at 1 and 2, so the second would have been called too had
    // the clock lived on.
    send(base, "float", 5);
    EXPECT_EQ(called, "first");
    // The end of the clock takes those who wait off it, which leaves the second one unset and free
    // to be deleted.
    EXPECT_FALSE(clock_isset_nolock(second));
    EXPECT_EQ(setclock_find("base"_sym), nullptr);
    freeobject(first);
    freeobject(second);
}

// Samples last as long as the engine takes for them.
TEST_F(Times, FollowTheRateOfTheEngine) {
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, nullptr, 0);
    const std::vector<atom> second = read("44100 samples");
    time_setvalue(t, nullptr, 2, second.data());
    EXPECT_EQ(time_getms(t), 1000);
    zubclass* const c = class_new("sampler", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmethod(
        c, (method) + [](void*, double* samples) { *samples = 88200; }, "getsr", ATYPE_CANT, 0);
    // The rate is asked of whatever object stands behind the dsp symbol. The old one is
    // remembered, as it has to be put back before the engine is freed.
    void *const engine = object_alloc(c), *const before = "dsp"_sym->thing;
    "dsp"_sym->thing = engine;
    // The number of samples is kept and turned into time on reading: 44100 / 88200 of a second is
    // 500 ms, without setting the value again.
    EXPECT_EQ(time_getms(t), 500);
    "dsp"_sym->thing = before;
    object_free(engine);
    object_free(t);
    object_free(o);
}

// One thread schedules while the other changes the delay and moves the value between clocks.
// However these fall together, neither clock may be lost or stand in the list twice.
TEST_F(Times, AreSetOnTwoThreads) {
    object* const c = make_setclock("base");
    owner* const o = make_owner();
    timevalue* const t = time_new(o, nullptr, (method)call, TIME_CLOCKS);
    struct clock* const plain = clock_new(o, (method)call);
    setclock* const base = setclock_find("base"_sym);
    atom ms = long_atom(500);
    time_setvalue(t, nullptr, 1, &ms);
    constexpr int times = 100000;
    std::atomic<bool> started{false};
    std::thread other([&] {
        started = true;
        for (int i = 0; i < times; ++i) {
            setclock_fdelay(base, plain, 500);
            time_schedule(t, nullptr);
        }
    });
    // Waits until the other thread runs, so that the two loops overlap and do not simply follow
    // each other.
    while (!started)
        std::this_thread::yield();
    for (int i = 0; i < times; ++i) {
        setclock_fdelay(base, plain, 400);
        // The last round has an odd number, 99999, so the value ends up on the settable clock, as
        // the count below needs.
        time_setclock(t, i & 1 ? "base"_sym : ps_);
    }
    other.join();
    // Scheduled once more after the threads are done, so it is certain to wait whatever came last
    // in the race.
    time_schedule(t, nullptr);
    object_method(c, "dblclick"_sym);
    const std::string lines = posted();
    // A heading and two clocks make three lines, with two line breaks between them.
    EXPECT_EQ(std::count(lines.begin(), lines.end(), '\n'), 2) << lines; // each stands there once
    // Beyond both delays: the plain clock waits for 400 or 500, whichever thread set it last, and
    // the value for 500.
    send(c, "float", 1000);
    EXPECT_EQ(o->calls, 2);
    freeobject(plain);
    object_free(t);
    object_free(o);
    object_free(c);
}

// They wait beside clocks of other schedulers, which another thread takes out meanwhile.
TEST_F(Times, OfAnotherSchedulerRunOnSettableClocks) {
    object* const c = make_setclock("base");
    setclock* const base = setclock_find("base"_sym);
    scheduler* const own = scheduler_new();
    struct Counter {
        object header{};
        std::atomic<long> count = 0;
        static void call(Counter* x) { ++x->count; }
    } counter;
    // Belongs to its own scheduler, while the other clock has the usual one. Both wait in the list
    // of the same settable clock.
    struct clock* const set = clock_new_withscheduler(&counter, (method)Counter::call, own);
    struct clock* const other = clock_new(&counter, (method)Counter::call);
    std::atomic<bool> done{false};
    std::thread thread([&] {
        for (int i = 0; i < 50000; ++i) {
            // Delays of 0, 1 and 2 put the clock before, beside and behind the other one, which
            // waits for 1.
            setclock_fdelay(base, set, i % 3);
            if (i % 5 == 0)
                setclock_unset(base, set);
        }
        done = true;
    });
    // Moves the time on by one each round, so clocks are called while the thread above sets and
    // removes one of them.
    for (double t = 0; !done; t += 1) {
        setclock_fdelay(base, other, 1);
        send(c, "float", t);
    }
    thread.join();
    // The last round may have left either clock set or unset. Setting both anew makes sure that
    // each waits exactly once.
    setclock_fdelay(base, set, 0);
    setclock_fdelay(base, other, 0);
    counter.count = 0;
    // Later than any time the loop can have reached, so both are due.
    send(c, "float", 1e9);
    EXPECT_EQ(counter.count, 2);
    freeobject(set);
    freeobject(other);
    object_free(own);
    object_free(c);
}

// The patcher that had the first one of a name is closed, or its box is made anew.
TEST_F(Times, GoOnAtTheSpeedOfASettableClockThatGoes) {
    for (const bool anew : {false, true}) {
        SCOPED_TRACE(anew);
        object* const first = make_setclock("speed mul 2");
        object* second = anew ? nullptr : make_setclock("speed mul 2");
        object* const other = make_setclock("other mul 1");
        // The other clock takes its time from the one named speed and no longer from real time.
        object_method(other, "clock"_sym, "speed"_sym);
        // Changes the factor from 2 to 4, so the clock goes at a quarter of real time. Whoever
        // takes over must go on with this 4 and not with the 2 it was made with.
        send(anew ? first : second, "float", 4);
        _dictionary* const d = dictionary_new();
        if (anew) {
            object_method(first, "appendprogress"_sym, d);
            second = make_setclock("speed mul 2");
            object_method(second, "takeprogress"_sym, d);
        }
        object_free(first);
        // Looks the clock up by name on each reading, because the object behind the name changes
        // during the test.
        const auto read = [](const char* name) {
            return setclock_fgettime(setclock_find(gensym(name)));
        };
        const double speed = read("speed"), hosted = read("other");
        for (int i = 0; i < 400; ++i)
            pass_time(1);
        // 400 ms at a quarter of the speed make 100, where a factor of 2 would give 200. The other
        // clock, with a factor of 1, keeps step with its host. The 6 allows for a machine that is
        // slow.
        EXPECT_NEAR(read("speed") - speed, 100, 6);
        EXPECT_NEAR(read("other") - hosted, 100, 6);
        if (anew) // undo may bring it back
            object_method(second, "appendprogress"_sym, d);
        object_free(d);
        object_free(second);
        // The clock has left a record for undo, so what its end put into the queue has to run
        // before the name is truly given up.
        sched_dequeue();
        pass_time(10); // real time goes on for what ran on it
        const double alone = read("other");
        for (int i = 0; i < 100; ++i)
            pass_time(1);
        // With its host gone, the other clock goes at full speed: 100 ms make 100 and not 25.
        EXPECT_NEAR(read("other") - alone, 100, 6);
        object_free(other);
        sched_dequeue();
    }
}

TEST_F(Times, RunAtEverySpeedOfSettableClocks) {
    object* const half = make_setclock("speed mul 2");
    object* const shadow = make_setclock("speed");
    struct Rung {
        object header{}; // clocks look whether their owner is an object
        long count = 0;
        static void call(Rung* r) { ++r->count; }
    } rung;
    struct clock* const c = clock_new(&rung, (method)Rung::call);
    setclock* const speed = setclock_find("speed"_sym);
    // The setclock that is found and the object that was made are the same piece of memory, so the
    // addresses can be compared.
    EXPECT_EQ((void*)speed, half);
    atom nobody; // the second one of a name speaks for the first
    atom_setsym(&nobody, "nobody"_sym);
    typedmess(shadow, "clock"_sym, 1, &nobody);
    EXPECT_EQ(posted(), "nobody not a setclock");
    // With a factor of 2, a delay of 100 lasts 200 ms of real time. Nothing may come after 190,
    // and one call by 210.
    setclock_fdelay(speed, c, 100);
    for (int i = 0; i < 190; ++i)
        pass_time(1);
    EXPECT_EQ(rung.count, 0);
    for (int i = 0; i < 20; ++i)
        pass_time(1);
    EXPECT_EQ(rung.count, 1);

    // The second one of a name takes over, in its own mode.
    setclock_fdelay(speed, c, 100);
    // The time is noted before the first clock goes, because the second has to continue from it.
    const double time = setclock_fgettime(speed);
    object_free(half);
    EXPECT_EQ((void*)setclock_find("speed"_sym), shadow);
    EXPECT_EQ(setclock_fgettime(setclock_find("speed"_sym)), time);
    // The second one was made without a mode, so it does not run by itself. The number it is sent
    // is its new time.
    send(shadow, "float", time + 100);
    EXPECT_EQ(rung.count, 2);
    // No settable clock at all means real time, and the clock leaves the one it was on.
    setclock_fdelay(nullptr, c, 10);
    pass_time(11);
    EXPECT_EQ(rung.count, 3);

    object* const added = make_setclock("sum add");
    // In this mode a number is added to the time and does not replace it, so three tens make 30.
    for (int i = 0; i < 3; ++i)
        send(added, "float", 10);
    EXPECT_EQ(setclock_gettime(setclock_find("sum"_sym)), 30);
    object_free(added);
    object_free(shadow);
    freeobject(c);
    make_setclock("");
    EXPECT_EQ(posted(), "setclock: bad arguments");
}

namespace {
// Supplies an ordinary argument for each type of parameter, so that one argument can be left out
// while the rest are in order.
struct OrdinaryTimes {
    timevalue* time;
    double number = 0;
    long count = 0;
    // Numbers become 1, and pointers to a double or long lead to the members here, where a
    // function may write its result. The other pointer types get null, and a type that is neither
    // a number nor a pointer does not compile.
    template <class T> T value() {
        if constexpr (std::is_arithmetic_v<T>)
            return 1;
        else if constexpr (std::is_same_v<T, timevalue*>)
            return time;
        else if constexpr (std::is_same_v<T, itm*>)
            return itm_getglobal();
        else if constexpr (std::is_same_v<T, double*>)
            return &number;
        else if constexpr (std::is_same_v<T, long*>)
            return &count;
        else
            return nullptr;
    }
    // Accepts results of any type and drops them.
    template <class Result> void take(Result) {}
};
} // namespace

// As an object has it whose memory ran out, and one that was never meant to be scheduled.
TEST_F(Times, BearWhatIsMissing) {
    owner* const o = make_owner();
    // The flags decide which parts a value has, so each set leaves different things missing: no
    // clocks at all, clocks, or clocks with a limit.
    for (const long flags :
         std::initializer_list<long>{0, TIME_TICKSONLY, TIME_CLOCKS, TIME_CLOCKS | TIME_LIMITED}) {
        SCOPED_TRACE(flags);
        // There is no method either, so a clock that falls due has nobody to call.
        timevalue* const t = time_new(o, "interval"_sym, nullptr, flags);
        const atom ten = long_atom(10);
        time_setvalue(t, nullptr, 1, &ten);
        OrdinaryTimes ordinary{t};
        const auto each = [&](auto... functions) { (without_each(functions, ordinary), ...); };
        each(time_getitm, time_setvalue, time_getticks, time_getms, time_getphase, time_isfixedunit,
             time_schedule, time_now, time_schedule_limit, time_stop, time_tick, time_calcquantize,
             time_listen, time_setclock, time_enable_attributes);
        // The value serves as its own grid, which must not trip up the scheduling.
        time_schedule(t, t);
        time_schedule_limit(t, nullptr);
        time_tick(t);
        itm_resume(x);
        // Longer than the 10 ms of the value, so whatever was scheduled above falls due before it
        // is freed.
        pass_time(50);
        EXPECT_EQ(time_getms(nullptr), 0);
        object_free(t);
    }
    object_free(o);
}

// itm_getnamed answers null when there is none of that name.
TEST_F(Times, BearAMissingTransport) {
    // The value is null here, and the transport is what the functions are called without.
    OrdinaryTimes ordinary{nullptr};
    const auto each = [&](auto... functions) { (without_object(functions, ordinary), ...); };
    each(itm_reference, itm_dereference, itm_keep, itm_getname, itm_getstate, itm_getticks,
         itm_gettempo, itm_getsr, itm_seek, itm_pause, itm_resume, itm_sync, itm_poke);
    each(itmclock_set, itmclock_delay, itmclock_unset, itm_deleteeventlist, itm_switcheventlist,
         itm_eventlistseek, itm_geteventlistnames, itm_dump);
    each(itm_settimesignature, itm_gettimesignature, itm_tickstobarbeatunits,
         itm_barbeatunitstoticks, itm_nextbeat, itm_nextunit, itm_parse, itm_format, itm_mstoticks,
         itm_tickstoms, itm_mstosamps, itm_sampstoms, itm_tickstosamps);
    itmclock* const c = itmclock_new(nullptr, nullptr, nullptr, nullptr, 0);
    itmclock_set(c, nullptr, nullptr, 5);
    itmclock_set(c, x, nullptr, 5); // calls nobody
    itm_resume(x);
    pass_time(50);
    object_free(c);
    // The empty symbol and not null, so that the answer can be used as a name without a test.
    EXPECT_EQ(itm_getname(nullptr), ps_);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
