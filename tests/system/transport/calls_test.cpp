// What settable clocks, transports and time values answer, call by call.
#include "kernel/object/symbol_literal.h"
#include "system/transport/timevalue.h"
#include "system/transport/transport.h"
#include "tests/support/scheduler.h"
#include "tests/support/toldcalls.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/setclock.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>

namespace {

// Shared by the callbacks below, which append to it. Each test takes its text out through happened
// with std::exchange, so an entry is told once and the log is empty for whatever runs next.
std::string s_ran;

// Real time goes on a little between two polls, and more when the machine is busy.
long thousands(double number) {
    // Rounds to the nearest thousand, so 100230 becomes 100 and a few hundred units of jitter fall
    // away. That holds as long as the expected figure isn't near a half: 1499 gives 1, but 1500
    // gives 2.
    return std::lround(number / 1000);
}

// The object header has to stay first, because object_alloc's result is cast to this type and used
// as an object. The attributes find their field by offsetof.
struct owner {
    object ob;
    const char* name;
    // Where a time value is told to put its number, through time_listen. Two attributes of the
    // class read and write this one field.
    double listened;
    // Nonzero makes the canschedule method below answer null.
    char refuses;
};

// The callback handed to plain clocks, transport clocks and time values alike. It gets the owner
// given at their making, so the name in the log tells which one ran.
void ran(owner* o) {
    s_ran += std::string(o->name) + ", ";
}

// Of a time value that may call only so often.
void ran_limited(owner* o, long defer, timevalue* t, double period) {
    // The period goes into the log after the name and the two marks, so a deferred call that is
    // still pending reads as the name, "deferred", "pending" and the period.
    s_ran += std::string(o->name) + (defer ? " deferred" : "") + (t->pending ? " pending" : "") +
             " " + shown(period) + ", ";
}

// The parser hands back its own array through atoms. It is copied into the vector and released
// here, so callers have nothing to free. Count and pointer start as zero and null, which makes an
// empty vector if the parser leaves them alone.
std::vector<atom> read(const char* text) {
    long count = 0;
    atom* atoms = nullptr;
    atom_setparse(&count, &atoms, text);
    std::vector<atom> all(atoms, atoms + count);
    sysmem_freeptr(atoms);
    return all;
}

// Keeps the pointer to the name without copying it, so the text must live as long as the owner;
// the tests pass literals. The class is built on the first call by the static's initializer, and
// later calls reuse it.
owner* make_owner(const char* name) {
    static zubclass* const type = [] {
        zubclass* const c =
            class_new("calledowner", nullptr, nullptr, sizeof(owner), nullptr, ATYPE_NOTHING);
        class_addattr(c, attr_offset_new("listened", "float64"_sym, 0, nullptr, nullptr,
                                         offsetof(owner, listened)));
        // Lies at the same offset as "listened", so setting one changes both. It is here for its
        // name: the test of time values asks whether time_enable_attributes has disabled
        // "quantize".
        class_addattr(c, attr_offset_new("quantize", "float64"_sym, 0, nullptr, nullptr,
                                         offsetof(owner, listened)));
        // The tests also read and set transport, eventlist, lookahead and defer on the owner. None
        // of these is added by hand here, so they depend on this call and its flags.
        class_time_addattr(c, "interval", "Interval",
                           TIME_TRANSPORT | TIME_LOOKAHEAD | TIME_EVENTLIST | TIME_LIMITED);
        // The plus sign turns the lambda into a plain function pointer, which can then be cast to
        // method. That works only while the lambda captures nothing.
        class_addmethod(
            c,
            (method) +
                [](owner* o, timevalue*) { s_ran += std::string(o->name) + " reschedule, "; },
            "reschedule", ATYPE_CANT, 0);
        class_addmethod(
            c, (method) + [](owner* o, timevalue*) { s_ran += std::string(o->name) + " unit, "; },
            "unitchanged", ATYPE_CANT, 0);
        // Turns the flag round: refuses 0 answers 1, and anything else answers null. The number
        // travels in the pointer-sized result of a method.
        class_addmethod(
            c, (method) + [](owner* o, symbol*) { return (void*)(long)!o->refuses; }, "canschedule",
            ATYPE_CANT, 0);
        class_register("nobox"_sym, c);
        return c;
    }();
    auto* const o = (owner*)object_alloc(type);
    o->name = name;
    return o;
}

// Goes through the object that makes boxes from text, so the words are taken as if typed: the name
// first, then the mode and its numbers. The result is handed on unchecked, and the caller frees
// it.
object* make_setclock(const char* text) {
    std::vector<atom> atoms = read(text);
    return (object*)typedmess("#N"_sym->thing, "setclock"_sym, (short)atoms.size(), atoms.data());
}

// Sends by selector with typed atoms, as a patch cord would, instead of calling the method
// directly. Without arguments the message carries no atoms.
void send(void* x, const char* selector, const char* arguments = "") {
    std::vector<atom> atoms = read(arguments);
    typedmess(x, gensym(selector), (long)atoms.size(), atoms.data());
}

// A clock source that stands where the test puts it.
double s_ticks, s_tempo;
// These stand outside the test because the source's functions are plain pointers and can't capture
// anything. A test assigns to them, and the next question to the source gets the new answer.
long s_running;
// Puts the three functions in place and sets position 0, tempo 120 and not running, so a test
// doesn't start with what another left behind. It has to run before a transport is made that names
// "told" as its source.
itm_clocksource* told_source() {
    itm_clocksource* const source = itm_clocksource_getnamed("told"_sym, 1);
    source->getticks = [](itm_clocksource*, itm*, double* ticks) { *ticks = s_ticks; };
    source->getstate = [](itm_clocksource*, itm*) { return s_running; };
    source->gettempo = [](itm_clocksource*, itm*, double* tempo) { *tempo = s_tempo; };
    s_ticks = 0;
    s_tempo = 120;
    s_running = 0;
    return source;
}

} // namespace

// The global transport outlives a single test, so it is brought to a known tempo and place before
// each one and paused after it. The tests put their own functions into state and happened to have
// more told with each call.
class TransportCalls : public ToldCalls<SchedulerTest> {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        itm_initclass();
        object_attr_setfloat(itm_getglobal(), "tempo"_sym, 120);
        // The seek goes from wherever the global transport stands now to 0. The first number is
        // the old place and the second the new one.
        itm_seek(itm_getglobal(), itm_getticks(itm_getglobal()), 0);
    }
    void TearDown() override {
        // Has to come before the base class takes the scheduler down, since a running transport
        // still depends on it.
        itm_pause(itm_getglobal());
        SchedulerTest::TearDown();
    }
    // Passes the time in steps of one millisecond, so pass(20) is twenty short waits and not a
    // single long one. A clock source that is polled gets a chance to move in between.
    void pass(int milliseconds) {
        for (int i = 0; i < milliseconds; ++i)
            pass_time(1);
    }
};

TEST_F(TransportCalls, SettableClocks) {
    tell_calls("tests/system/transport/calls/setclocks.txt", [&] {
        s_ran.clear();
        owner* const o = make_owner("o");
        owner* const p = make_owner("p");
        // The two clocks differ in their owner, so the log shows "o" for a and "p" for b.
        struct clock* const a = clock_new(o, (method)ran);
        struct clock* const b = clock_new(p, (method)ran);
        receiver* const out = receiver_new("out");
        object* x = nullptr;
        setclock* s = nullptr;
        // Both x and s are captured by reference and point to the newest setclock afterwards. It
        // is looked up as "tc", so the text has to begin with that name.
        const auto open = [&](const char* text) {
            title(text);
            x = make_setclock(text);
            outlet_add(outlet_nth(x, 0), out);
            s = setclock_find("tc"_sym);
        };
        // Works off the queue after the freeing, so nothing left over is told under the next
        // title. Until the next open, x and s point to something that is gone; a and b live on.
        const auto close = [&] {
            object_free(x);
            sched_dequeue();
        };
        // Takes the log and leaves an empty one in a single step.
        happened = [] { return std::exchange(s_ran, {}); };

        // The same calls for three modes, so their answers can be laid side by side. The numbers 9
        // and 1 add up to exactly 10, the delay of both clocks; taken as places, they step back
        // from 9 to 1.
        for (const char* const text : {"tc", "tc pass", "tc add"}) {
            open(text);
            CALL(setclock_fdelay(s, a, 10));
            CALL(setclock_delay(s, b, 10));
            CALL(send(x, "int", "9"));
            CALL(setclock_fgettime(s));
            CALL(send(x, "int", "1"));
            CALL(send(x, "float", "10.5"));
            CALL(setclock_fgettime(s));
            CALL(setclock_gettime(s));
            // Not a number compares false with everything, so a delay like this can't be put in
            // order among the others.
            CALL(setclock_fdelay(s, a, NAN));
            CALL(setclock_fdelay(s, b, 100));
            // Taken back before the clock is set to 200, well past the 100 that b was waiting for.
            CALL(setclock_unset(s, b));
            CALL(send(x, "set", "200"));
            CALL(send(x, "reset", "5"));
            CALL(send(x, "ft1", "50"));
            CALL(send(x, "bang"));
            CALL(send(x, "clock", "nobody"));
            close();
        }
        // Real time passes between the numbers here, which tells apart a clock that runs because
        // time has gone by and one that runs because a number has come in.
        for (const char* const text : {"tc ext", "tc smpte"}) {
            open(text);
            CALL(setclock_fgettime(s));
            CALL(setclock_fdelay(s, a, 0));
            CALL(setclock_fdelay(s, b, 10));
            CALL(pass(20));
            CALL(send(x, "float", "20"));
            CALL(send(x, "set", "20"));
            CALL(send(x, "bang"));
            CALL(pass(20));
            CALL(send(x, "set", "600"));
            CALL(pass(20));
            CALL(send(x, "bang"));
            close();
        }
        open("tc mul 4");
        // Sets the progress of the setclock against that of real time over half a second. Four
        // times as fast is log2(4) = 2, equally fast is 0 and a quarter is -2. Rounding to whole
        // powers takes up the jitter of the wait.
        const auto speed = [&] { // in powers of two
            const double begin = setclock_fgettime(s), since = now();
            pass(500);
            return std::lround(std::log2((setclock_fgettime(s) - begin) / (now() - since)));
        };
        CALL(setclock_fdelay(s, a, 200));
        CALL(pass(400));
        CALL(pass(900));
        CALL(speed());
        CALL(send(x, "float", "0.25"), speed());
        CALL(send(x, "float", "0"), speed());
        CALL(send(x, "ft1", "20"), speed());
        CALL(send(x, "ft1", "0"));
        CALL(send(x, "ft1", "0.5"), speed());
        const double before = setclock_fgettime(s);
        // The jump is measured against the reading before it. The few milliseconds between the two
        // readings vanish in the rounding, so 100003 is told as 100.
        CALL(send(x, "set", "100000"), thousands(setclock_fgettime(s) - before));
        CALL(send(x, "clock", "nobody"));
        // This is its own name, so the setclock is asked to follow itself.
        CALL(send(x, "clock", "tc"));
        CALL(send(x, "clock"));
        close();

        open("tc interp");
        CALL(send(x, "ft1", "1"));
        CALL(send(x, "reset", "100"));
        CALL(send(x, "bang"));
        CALL(setclock_fdelay(s, a, 300));
        CALL(pass(500));
        CALL(send(x, "float", "500"));
        CALL(pass(100));
        CALL(pass(900));
        CALL(send(x, "bang"));
        // A number below the 500 given before, so the clock is asked to go back.
        CALL(send(x, "float", "50"));
        CALL(send(x, "bang"));
        // Told as the distance from the scheduler's time, since either reading alone would differ
        // from run to run.
        CALL(thousands(setclock_fgettime(s) - now()));
        close();

        title("no mode");
        // The second word is none of the modes tried above. Made without open, so nothing is
        // connected to the outlet.
        x = make_setclock("tc odd");
        s = setclock_find("tc"_sym);
        CALL(thousands(setclock_fgettime(s) - now()));
        CALL(send(x, "float", "5"));
        CALL(send(x, "bang"));
        CALL(send(x, "clock", "nobody"));
        CALL(setclock_fdelay(s, a, 1));
        // Freed while a has been given a delay on it. The next call tells whether a still counts
        // as set; s must not be used from here on.
        CALL(object_free(x));
        CALL(clock_isset_nolock(a));

        title("real time");
        // Null in place of a setclock stands for the scheduler's own time, which is why the answer
        // is compared with now().
        double time = 0;
        CALL(setclock_getftime(nullptr, &time), thousands(time - now()));
        // Both are due after 500. At 300 b is taken back, and at 600 the time is over, so a is the
        // one left to run.
        CALL(setclock_fdelay(nullptr, a, 500));
        CALL(setclock_delay(nullptr, b, 500));
        CALL(pass_time(300));
        CALL(setclock_unset(nullptr, b));
        CALL(pass_time(300));

        title("names");
        // A number where the name belongs; whatever comes back is told as it is.
        CALL(make_setclock("5"));
        // The pointer isn't kept, so this one is freed further down by looking its name up again.
        CALL(make_setclock("tc") != nullptr);
        CALL(setclock_find("tc"_sym) != nullptr);
        CALL(setclock_find("other"_sym));
        CALL(setclock_find(nullptr));
        object_free(setclock_find("tc"_sym));
        "taken"_sym->thing = o;
        // The symbol already points to o. Making and freeing a setclock of that name is checked to
        // leave this binding alone, and the test then clears it itself.
        CALL(object_free(make_setclock("taken")));
        CALL("taken"_sym->thing == o);
        "taken"_sym->thing = nullptr;

        title("what an edit takes along");
        x = make_setclock("tc mul 2");
        // The clock that x is told to follow. It is freed after x, so x doesn't lose it while
        // still alive.
        object* const host = make_setclock("host");
        send(x, "clock", "host");
        send(x, "ft1", "7");
        send(x, "float", "3");
        _dictionary* const d = dictionary_new();
        // Writes what x would hand on into the dictionary. The keys read next match the three
        // messages above: 7 for the interval, 3 for the multiplier and the name of the host.
        object_method(x, "appendprogress"_sym, d);
        double interval = 0, multiplier = 0;
        symbol* named = nullptr;
        CALL(dictionary_getfloat(d, "interval"_sym, &interval), interval);
        CALL(dictionary_getfloat(d, "multiplier"_sym, &multiplier), multiplier);
        CALL(dictionary_getsym(d, "host"_sym, &named), named);
        object_free(x);
        object_free(host);
        object_free(d);
        CALL(sched_dequeue());
        // Makes and frees a dictionary of its own for each question. The three numbers start at 0,
        // so none is used unset if its key isn't there.
        const auto progress = [](void* of) {
            _dictionary* const d = dictionary_new();
            object_method(of, "appendprogress"_sym, d);
            double at = 0, every = 0, speed = 0;
            dictionary_getfloat(d, "time"_sym, &at);
            dictionary_getfloat(d, "interval"_sym, &every);
            dictionary_getfloat(d, "multiplier"_sym, &speed);
            object_free(d);
            return "at " + shown(at) + ", every " + shown(every) + ", by " + shown(speed);
        };
        x = make_setclock("tc interp");
        send(x, "ft1", "1");
        send(x, "reset", "100");
        send(x, "float", "500");
        CALL(progress(x)); // where the next number finds it
        close();
        x = make_setclock("tc add 0");
        send(x, "set", "70");
        CALL(progress(x));
        close();
        // The next one of a name goes on as fast as the first, unless its text has just been typed.
        for (const char* const text : {"tc add 2", "tc pass 2"})
            for (const bool typed : {false, true}) {
                // The old one has multiplier 8 and interval 20, the next one is made with 2. Which
                // numbers progress tells shows what was taken over and what came from the new
                // text. Each of the two texts is tried with and without the mark for typing.
                x = make_setclock("tc add 8");
                send(x, "ft1", "20");
                "__newobj_old_object__"_sym->thing = typed ? x : nullptr;
                // Made while the old one of the same name is still there, since that is what it
                // takes over from. The mark on the symbol is cleared right after, so later objects
                // don't see it.
                object* const next = make_setclock(text);
                "__newobj_old_object__"_sym->thing = nullptr;
                object_free(x);
                CALL(progress(next), typed, text);
                // Handed to x so that close frees it. Here s isn't renewed and must not be used.
                x = next;
                close();
            }

        char text[512] = "";
        x = make_setclock("tc");
        title("assistance");
        // The "&& false" hides the method's own result, which says nothing here. What counts is
        // the text written into the buffer, and it is told as the second value.
        CALL(object_method(x, "assist"_sym, nullptr, ASSIST_INLET, 0, text) && false, text);
        CALL(object_method(x, "assist"_sym, nullptr, ASSIST_INLET, 1, text) && false, text);
        CALL(object_method(x, "assist"_sym, nullptr, ASSIST_OUTLET, 0, text) && false, text);
        object_free(x);
        // Clocks go before the owners they would call.
        freeobject(a);
        freeobject(b);
        object_free(out);
        object_free(o);
        object_free(p);
    });
}

TEST_F(TransportCalls, Transports) {
    tell_calls(
        "tests/system/transport/calls/transports.txt",
        [&] {
            s_ran.clear();
            told_source();
            owner *const o = make_owner("o"), *const p = make_owner("p"),
                         *const q = make_owner("q"), *const r = make_owner("r");
            itm* const x = itm_getnamed("calls"_sym, nullptr, "told"_sym, 1);
            // Holds the transport until itm_dereference near the end, where giving this reference
            // back is itself part of the test.
            itm_reference(x);
            itmclock* const a = itmclock_new(o, nullptr, (method)ran, nullptr, 0);
            itmclock* const b = itmclock_new(p, nullptr, (method)ran, nullptr, 0);
            // The last argument sets c and d apart from a and b. That is why go below asks for
            // both kinds of tick.
            itmclock* const c = itmclock_new(q, nullptr, (method)ran, nullptr, 1);
            itmclock* const d = itmclock_new(r, nullptr, (method)ran, nullptr, 1);
            // A clock that isn't waiting has no transport and is shown as "-"; the others show the
            // ticks they wait for, in the order a, b, c, d.
            const auto places = [&] {
                std::string line;
                for (const itmclock* each : {a, b, c, d})
                    line += (each->transport ? shown(each->ticks) : "-") + " ";
                return line;
            };
            // Reads x, so state has to be taken away before x is freed.
            const auto told_state = [&] {
                return places() + (itm_getstate(x) ? "runs" : "rests") + " at " +
                       shown(itm_getticks(x));
            };
            state = told_state;
            happened = [] { return std::exchange(s_ran, {}); };
            // The source moves on, and the scheduler looks for due clocks.
            const auto go = [&](double ticks) {
                // The new place has to be set first, because both ticks ask the source where the
                // music is.
                s_ticks = ticks;
                itm_tick(x);
                itm_permtick(x);
            };

            title("names and numbers");
            CALL(itm_getname(x));
            // Compared with x instead of told directly, since a pointer would be different in each
            // run.
            CALL(itm_getnamed("calls"_sym, nullptr, nullptr, 0) == x);
            CALL(itm_getnamed("calls"_sym, scheduler_getglobal(), nullptr, 1) == x);
            CALL(itm_getnamed(nullptr, nullptr, "calls"_sym, 1) == x);
            CALL(itm_getnamed(ps_, nullptr, nullptr, 0) == itm_getglobal());
            CALL(itm_getnamed("<default>"_sym, nullptr, ps_, 0) == itm_getglobal());
            CALL(itm_getnamed("nobody"_sym, nullptr, nullptr, 0));
            CALL(itm_getfromarg(nullptr, "calls"_sym) == x);
            CALL(object_attr_getsym(x, "clocksource"_sym));
            CALL(object_attr_getlong(x, "externalsync"_sym));
            CALL(object_attr_getlong(itm_getglobal(), "externalsync"_sym));
            CALL(object_attr_getfloat(x, "tempo"_sym));
            CALL(object_attr_getfloat(x, "sr"_sym));
            // Told as refused or not, without the error's number.
            CALL(object_attr_setfloat(x, "sr"_sym, 5) != 0);
            // One tempo below zero and one far too high, to show what is kept at either end.
            CALL(object_attr_setfloat(x, "tempo"_sym, -1));
            CALL(object_attr_setfloat(x, "tempo"_sym, 2e6));
            // The source itself answers 0 here, which would make a beat endless in any conversion.
            s_tempo = 0;
            CALL(itm_gettempo(x));
            s_tempo = 60;
            // At tempo 60 a beat lasts 1000 ms. With 480 ticks to a beat, 480 ticks are 1000 ms
            // and 500 ms are 240 ticks; with 960 to a beat, the same 480 ticks last 500 ms.
            CALL(itm_tickstoms(x, 480));
            CALL(itm_mstoticks(x, 500));
            CALL(itm_mstosamps(x, 500));
            CALL(itm_sampstoms(x, 44100));
            CALL(itm_tickstosamps(x, 480));
            CALL(itm_getresolution());
            CALL(itm_setresolution(0));
            CALL(itm_setresolution(1), itm_getresolution(), itm_tickstoms(x, 480));
            CALL(itm_setresolution(960), itm_getresolution(), itm_tickstoms(x, 480));
            // The resolution takes no transport and so holds for all of them. Left at another
            // value, it would shift the ticks in everything that follows.
            CALL(itm_setresolution(480));
            s_tempo = 120;

            title("clocks wait while the transport rests");
            CALL(itmclock_set(a, x, nullptr, 100));
            CALL(itmclock_delay(b, x, nullptr, 0, 50));
            CALL(itmclock_set(c, x, nullptr, 40));
            CALL(itmclock_delay(d, x, ps_, 0, 200));
            // One clock without an owner and one whose owner is a buffer of zeros and no object,
            // to see what the dump writes for them. Both are freed before the music moves, and the
            // buffer outlives its clock.
            itmclock* const alone = itmclock_new(nullptr, nullptr, nullptr, nullptr, 0);
            char rubbish[sizeof(object)] = "";
            itmclock* const bad = itmclock_new(rubbish, nullptr, nullptr, nullptr, 1);
            // Three decimals, so the dump shows how it rounds a place.
            itmclock_set(alone, x, nullptr, 1000.126);
            itmclock_set(bad, x, nullptr, 1000);
            CALL(itm_dump(x));
            object_free(alone);
            object_free(bad);
            // Beyond the 100 that a waits for, but the source still says it isn't running.
            CALL(go(120));
            s_running = 1;
            CALL(go(40));
            CALL(go(47));
            CALL(go(60));
            CALL(go(97));
            CALL(go(200));
            // The same place again, to show whether a clock that has just run would run twice.
            CALL(go(200));

            title("seeking");
            CALL(itmclock_delay(a, x, nullptr, 0, 30));
            CALL(itmclock_delay(b, x, nullptr, 480, 30));
            CALL(itm_seek(x, 200, 1000));
            CALL(itm_seek(x, 1000, 100));
            // A place that can't be reached by going on.
            CALL(itm_seek(x, 100, INFINITY));
            s_running = 0;
            // Set for 150 while the music rests at 200, so the place is already behind when the
            // seek from 200 to 500 begins.
            CALL(itmclock_set(a, x, nullptr, 150));
            s_running = 1;
            CALL(itm_seek(x, 200, 500));
            CALL(itmclock_unset(a));
            // Unsetting a clock that no longer waits, and null after it, are part of what is asked
            // here.
            CALL(itmclock_unset(a));
            CALL(itmclock_unset(nullptr));
            CALL(itmclock_unset(b));
            // The source has to agree with the seek to 0, or the next question would still be
            // answered with 200.
            s_ticks = 0;
            CALL(itm_seek(x, 500, 0));
            // Just short of the 40 that c was first set for; 41 is just past it and 42 shows
            // whether it runs once more. The same is done further on with 199 after a return to 0.
            CALL(go(39));
            CALL(go(41));
            CALL(go(42));
            CALL(go(210));
            CALL(itm_seek(x, 210, 0));
            CALL(go(199));
            CALL(itmclock_set(a, x, nullptr, NAN));
            // Another transport for the same clock, so it moves from one to the other without
            // being unset in between.
            CALL(itmclock_set(a, itm_getglobal(), nullptr, 10));
            CALL(itmclock_delay(a, x, nullptr, 0, NAN));
            CALL(itmclock_unset(a));

            title("event lists");
            long count = 0;
            symbol** names = nullptr;
            // Sorted, because the order in which the transport keeps its lists isn't part of the
            // answer. The array of names is freed here, while the symbols in it are not.
            const auto lists = [&] {
                std::vector<std::string> all;
                itm_geteventlistnames(x, &count, &names);
                for (long i = 0; i < count; ++i)
                    all.push_back(names[i]->name);
                std::sort(all.begin(), all.end());
                std::string line;
                for (const std::string& each : all)
                    line += each + " ";
                sysmem_freeptr(names);
                return line;
            };
            CALL(lists());
            CALL(itmclock_set(c, x, "verse"_sym, 300), lists());
            CALL(itmclock_set(d, x, "chorus"_sym, 400), lists());
            CALL(itm_switcheventlist(x, "nobody"_sym));
            CALL(itm_switcheventlist(x, "verse"_sym) != nullptr);
            CALL(itm_dump(x));
            CALL(itm_eventlistseek(x));
            CALL(itm_deleteeventlist(x, "nobody"_sym));
            // The list being deleted is the one switched to above, and c still waits in it.
            CALL(itm_deleteeventlist(x, "verse"_sym), lists());
            CALL(itm_dump(x));
            CALL(itm_switcheventlist(x, nullptr) != nullptr);
            CALL(itmclock_unset(d));

            title("bars");
            long numerator = 0, denominator = 0, bars = 0, beats = 0;
            double units = 0;
            symbol* const told = "told"_sym;
            CALL(itm_gettimesignature(x, &numerator, &denominator), numerator, denominator);
            // The told source has functions for ticks, state and tempo but none for the time
            // signature, so the transport goes over to its own clock before signatures are set.
            CALL(object_attr_setsym(x, "clocksource"_sym, "internal"_sym));
            // An eighth is 240 ticks, so a bar of 7/8 is 1680, which is also one of the places
            // tried. For 5000.5, two bars take 3360, six eighths 1440, and 200.5 units are left.
            // The last signature has no beats in it, and reading it back shows what is in force.
            for (const auto& signature : {std::pair(7, 8), std::pair(3, 2), std::pair(0, 4)}) {
                CALL(itm_settimesignature(x, signature.first, signature.second));
                CALL(itm_gettimesignature(x, &numerator, &denominator), numerator, denominator);
                for (const double ticks : {0., 100., 1680., 5000.5, -10.})
                    for (const long position : {0, 1}) {
                        // Fills bars, beats and units for the way back below, which has to use the
                        // same position flag. Then back can be compared with the ticks it started
                        // from.
                        CALL(itm_tickstobarbeatunits(x, ticks, &bars, &beats, &units, position),
                             ticks, bars, beats, units);
                        double back = 0;
                        CALL(itm_barbeatunitstoticks(x, bars, beats, units, &back, position), back);
                    }
                double bar = 0; // where one begins, said without a beat
                CALL(itm_barbeatunitstoticks(x, 3, 0, 5, &bar, 1), bar);
                CALL(itm_nextbeat(x));
                CALL(itm_nextunit(x, 70));
            }
            double shortest = 0;
            // A whole note has 4 * 480 = 1920 ticks, so a beat of a 1920th is a single tick. With
            // 3840 it would be half a tick.
            CALL(itm_barbeatunitstoticks_timesig(3, 1920, 2, 1, 0, &shortest, 0), shortest);
            CALL(itm_barbeatunitstoticks_timesig(3, 3840, 2, 1, 0, &shortest, 0), shortest);
            CALL(itm_settimesignature(x, 4, 4));

            title("its own time");
            CALL(itm_seek(x, itm_getticks(x), 0));
            // From here the transport goes by real time, and its exact place would differ in each
            // run. It is told in thousands instead, until the told source is back.
            state = nullptr;
            CALL(itm_resume(x), itm_getstate(x));
            CALL(pass_time(100000), thousands(itm_getticks(x)));
            CALL(object_attr_setfloat(x, "tempo"_sym, 240));
            // At 240 a beat lasts 250 ms, so 50000 ms are 200 beats or 96000 ticks. The figure
            // grows by about 96.
            CALL(pass_time(50000), thousands(itm_getticks(x)));
            CALL(itm_sync(x), thousands(itm_getticks(x)));
            CALL(itm_pause(x), itm_getstate(x));
            // As long a wait as the first, but paused, to show whether the place stays as it was.
            CALL(pass_time(100000), thousands(itm_getticks(x)));
            CALL(object_attr_setsym(x, "clocksource"_sym, ps_),
                 object_attr_getsym(x, "clocksource"_sym));
            CALL(object_attr_setsym(x, "clocksource"_sym, "default"_sym),
                 object_attr_getsym(x, "clocksource"_sym));

            title("what a source tells");
            // Set before the source is changed, so the place x answers right afterwards can only
            // come from the source.
            s_ticks = 30;
            CALL(object_attr_setsym(x, "clocksource"_sym, told), itm_getticks(x));
            state = told_state;
            itm_clocksource* const source = itm_clocksource_getnamed(told, 0);
            double tempo = 90;
            // What the source would answer and what it announces are kept equal, so it doesn't
            // matter which of the two the transport uses.
            s_tempo = 90;
            CALL(object_notify(source, "tempo"_sym, &tempo), object_attr_getfloat(x, "tempo"_sym));
            CALL(object_notify(source, "updatestate"_sym, source));
            CALL(object_notify(source, "updatestate"_sym, nullptr));
            // The old place and then the new one, in the same order as for itm_seek.
            double places_[] = {30, 960};
            CALL(itmclock_delay(a, x, nullptr, 0, 10), a->ticks);
            CALL(object_notify(source, "seek"_sym, places_), a->ticks);
            itm_timesignature signature{5, 4, 0, 1};
            CALL(object_notify(source, "timesigchanged"_sym, &signature));
            // One notification for everything: tempo 100, a way back from 960 to 30, the source as
            // a sign that it runs, and the signature. The flags say which of these are meant.
            itm_notification all{ITM_TEMPO | ITM_SEEK | ITM_STATE | ITM_TIMESIGNATURE,
                                 100,
                                 960,
                                 30,
                                 source,
                                 &signature};
            CALL(object_notify(source, "notifymult"_sym, &all), a->ticks);
            // All the other fields stay filled in, so this shows whether they are taken up without
            // their flags.
            all.flags = 0;
            CALL(object_notify(source, "notifymult"_sym, &all), a->ticks);
            CALL(object_notify(source, "odd"_sym, &all), a->ticks);
            // Told only as more than one, since the exact count depends on which sources have been
            // registered.
            CALL(itm_getclocksources(&count, &names), count > 1);
            sysmem_freeptr(names);
            CALL(itm_clocksource_getnamed("nobody"_sym, 0));

            title("it goes before its clocks");
            // With c in the main list and d in another, clocks wait in both kinds of list when the
            // transport goes.
            CALL(itmclock_set(c, x, nullptr, 10));
            CALL(itmclock_set(d, x, "verse"_sym, 10));
            state = nullptr;
            // Gives back the reference taken at the start. The clocks are still there, and their
            // transport fields show whether they were let go; state is off by now because it would
            // read x.
            CALL(itm_dereference(x), a->transport, c->transport, d->transport);
            CALL(itm_getnamed("calls"_sym, nullptr, nullptr, 0));
            CALL(itm_dereference(nullptr));
            // The clocks go before the owners they were made with.
            for (itmclock* each : {a, b, c, d})
                object_free(each);
            for (owner* each : {o, p, q, r})
                object_free(each);
        },
        0);
}

TEST_F(TransportCalls, TimeValues) {
    tell_calls(
        "tests/system/transport/calls/timevalues.txt",
        [&] {
            s_ran.clear();
            told_source();
            itm* const x = itm_getnamed("calls"_sym, nullptr, "told"_sym, 1);
            itm_reference(x);
            owner* const o = make_owner("o");
            // Not const, because t is replaced several times below. The functions in state and
            // waits capture it by reference and so follow the newest one.
            timevalue* t = time_new(o, "interval"_sym, (method)ran, TIME_CLOCKS);
            // Has no attribute and no callback. It never runs by itself and only serves as the
            // grid that other calls are rounded to.
            timevalue* const grid = time_new(o, nullptr, nullptr, TIME_TICKSONLY);
            const auto set = [](timevalue* value, const char* text) {
                const std::vector<atom> atoms = read(text);
                time_setvalue(value, nullptr, (long)atoms.size(), atoms.data());
            };
            // A time value can wait on a plain clock, for milliseconds, or on a transport clock,
            // for ticks. This tells which of them is set, and nothing if t is null, as it is for a
            // moment near the end.
            const auto waits = [&] {
                if (!t)
                    return std::string();
                return std::string(t->clock && clock_isset_nolock(t->clock) ? "clock" : "") +
                       (t->positioned && t->positioned->transport
                            ? "at " + shown(t->positioned->ticks)
                            : "");
            };
            state = [&] {
                return describe(o, "interval") + ", " + shown(o->listened) + ", waits " + waits();
            };
            happened = [] { return std::exchange(s_ran, {}); };

            title("attributes");
            CALL(time_getnamed(o, "interval"_sym) == t);
            CALL(time_getnamed(o, "other"_sym));
            CALL(time_getitm(t) == itm_getglobal());
            CALL(object_attr_getsym(o, "transport"_sym));
            CALL(object_attr_setsym(o, "transport"_sym, "calls"_sym));
            // The same name once more, to show whether setting what is already there has any
            // effect.
            CALL(object_attr_setsym(o, "transport"_sym, "calls"_sym));
            CALL(time_getitm(t) == x);
            CALL(time_listen(t, nullptr));
            CALL(time_listen(t, "listened"_sym));
            for (const char* const name : {"lookahead", "defer"}) {
                CALL(object_attr_getfloat(o, gensym(name)));
                CALL(object_attr_setfloat(o, gensym(name), 1));
                CALL(object_attr_getfloat(o, gensym(name)));
                // Put back to 0, so lookahead and defer don't change the sections that follow.
                CALL(object_attr_setfloat(o, gensym(name), 0));
            }
            CALL(object_attr_getsym(o, "eventlist"_sym));
            CALL(object_attr_setsym(o, "eventlist"_sym, "verse"_sym));
            CALL(object_attr_getsym(o, "eventlist"_sym));
            CALL(object_attr_setsym(o, "transport"_sym, "__masterclock__"_sym));
            CALL(object_attr_getsym(o, "transport"_sym));
            CALL(object_attr_setsym(o, "transport"_sym, "calls"_sym));
            // A mark that can be recognized. It stays at -1 unless the tempo of the global
            // transport, which t doesn't follow any more, reaches the listener after all.
            o->listened = -1;
            CALL(object_attr_setfloat(itm_getglobal(), "tempo"_sym, 100)); // another one
            CALL(object_attr_setfloat(itm_getglobal(), "tempo"_sym, 120));
            timevalue* const later = time_new(o, "interval"_sym, (method)ran, 0);
            // The new one is put into t before the old one is freed, since state reads t with each
            // call.
            timevalue* const earlier = std::exchange(t, later);
            object_free(earlier);
            CALL(time_getnamed(o, "interval"_sym) == later); // the old one doesn't take it along
            t = time_new(o, "interval"_sym, (method)ran, TIME_CLOCKS);
            object_free(later);
            CALL(time_getnamed(o, "interval"_sym) == t);
            CALL(time_listen(t, "listened"_sym));

            title("values");
            for (const char* const text :
                 {"500", "4n", "1 1 0 bars.beats.units", "2. 1. 30. bars.beats.units",
                  "441 samples", "0.5 hz", "480 ticks", "-5", "0 0 1 500 hh:mm:ss", "odd"}) {
                // At tempo 120 a beat lasts 500 ms, so "500", "4n" and "480 ticks" all come to 500
                // ms and 480 ticks, and "0.5 hz" is a period of 2000 ms. The list also has a
                // negative value and a word that is no time.
                CALL(set(t, text), text, time_getms(t), time_getticks(t), time_isfixedunit(t) != 0);
                double phase = 0, slope = 0, position = 0;
                s_ticks = 120;
                s_running = 1;
                // With the music at 120, a quarter note of 480 ticks is a quarter of the way
                // through. The next two calls leave out some of the results by passing null.
                CALL(time_getphase(t, &phase, &slope, &position), phase, slope, position);
                CALL(time_getphase(t, &phase, nullptr, &position), phase, position);
                s_running = 0;
                CALL(time_getphase(t, nullptr, &slope, nullptr), slope);
                // Back to the start, so the next text finds the same place as the first.
                s_ticks = 0;
                CALL(time_enable_attributes(t), object_attr_getdisabled(o, "quantize"_sym),
                     object_attr_getdisabled(o, "transport"_sym));
            }
            // With twice as many ticks to a beat, a quarter note has 960 of them but still lasts
            // 500 ms.
            CALL(itm_setresolution(960));
            for (const char* const text : {"4n", "1 1 0 bars.beats.units", "500"})
                CALL(set(t, text), text, time_getms(t), time_getticks(t));
            CALL(itm_setresolution(480));
            CALL(time_setvalue(t, "8n"_sym, 0, nullptr));
            const atom ten_seconds = long_atom(10000);
            CALL(time_setvalue(t, ps_list, 1, &ten_seconds));
            CALL(time_setvalue(t, "odd"_sym, 1, &ten_seconds));

            title("calls");
            CALL(time_schedule(t, grid));
            // The value is 10000 ms. The wait stops 500 short of it and then goes 500 beyond,
            // which leaves room for a busy machine on both sides.
            CALL(pass_time(9500));
            CALL(pass_time(1000));
            CALL(time_now(t, nullptr));
            CALL(pass_time(1000));
            CALL(time_schedule(t, nullptr));
            // Changed from milliseconds to note values while a call is waiting, so the wait has to
            // move from the plain clock to the transport's.
            CALL(set(t, "4n"));
            CALL(time_schedule(t, nullptr));
            CALL(set(grid, "100"));
            s_ticks = 30;
            CALL(time_schedule(t, grid));
            CALL(time_calcquantize(t, x, grid));
            CALL(time_calcquantize(t, x, nullptr));
            // From 30 these come to -470, 50, 179 and 510 on a grid of 100: one before the
            // beginning, one exactly between two lines, one nearer the upper line and one nearer
            // the lower.
            for (const char* const text : {"-500 ticks", "20 ticks", "149 ticks", "4n"})
                CALL(set(t, text), text, time_calcquantize(t, x, grid));
            CALL(time_now(t, grid));
            CALL(object_attr_setsym(o, "transport"_sym, ps_)); // where nothing was set
            CALL(object_attr_setsym(o, "transport"_sym, "calls"_sym));
            CALL(time_now(t, nullptr));
            s_running = 1;
            CALL(itm_tick(x));
            CALL(time_now(t, grid));
            CALL(time_stop(t));

            title("from one edit to the next");
            // Plays an edit through: the old time value writes down where it is and goes, time and
            // music move on while there is none, and a new one takes up the notes. The dictionary
            // has to live until takeprogress is done.
            const auto carry = [&](double milliseconds, double ticks) {
                _dictionary* const d = dictionary_new();
                object_method(t, "appendprogress"_sym, d);
                std::string line;
                for (const char* key : {"interval", "transport", "setclock"}) {
                    long count = 0;
                    atom* atoms = nullptr;
                    if (!dictionary_getatoms(d, gensym(key), &count, &atoms))
                        line += std::string(key) + " [" + describe(count, atoms) + "] ";
                }
                // These depend on when the test runs, so only their presence is told and not their
                // values.
                for (const char* key : {"nexttime", "nextticks"})
                    if (dictionary_hasentry(d, gensym(key)))
                        line += std::string(key) + " ";
                object_free(t);
                pass_time(milliseconds);
                s_ticks += ticks;
                t = time_new(o, "interval"_sym, (method)ran, TIME_CLOCKS);
                object_method(t, "takeprogress"_sym, d);
                object_free(d);
                return line;
            };
            CALL(time_schedule(t, nullptr));
            // The call waits for 30 + 480 = 510. The music is moved to 130, which is before it,
            // then to 530, which is past it, and then back to 130.
            CALL(carry(0, 100));
            CALL(carry(0, 400));
            CALL(carry(0, -400));
            CALL(set(t, "10000"));
            CALL(time_schedule(t, nullptr));
            // Half of the 10000 goes by during the edit. Another 4500 makes 9500, still too early,
            // and 1000 more goes past the end.
            CALL(carry(5000, 0));
            CALL(pass_time(4500));
            CALL(pass_time(1000));
            // Nothing is waiting now, so there is no next time to hand over.
            CALL(carry(0, 0));
            CALL(time_schedule(t, nullptr));
            CALL(carry(15000, 0)); // whole periods later
            // The call was due at 10000, in the middle of the edit, and the next whole period ends
            // at 20000. This wait reaches 19500 and the following one 20500.
            CALL(pass_time(4500));
            CALL(pass_time(1000));
            object* const base = make_setclock("tc");
            CALL(time_setclock(t, "tc"_sym));
            CALL(time_schedule(t, nullptr));
            CALL(carry(10, 0));
            // One below the 10000 that t waits for on this clock, and then exactly there.
            CALL(send(base, "float", "9999"));
            CALL(send(base, "float", "10000"));
            // Lets go of the setclock before it is freed.
            CALL(time_setclock(t, nullptr));
            object_free(base);
            CALL(sched_dequeue());
            object_free(t);

            title("at most once in a while");
            t = time_new(o, "interval"_sym, (method)ran_limited, TIME_CLOCKS | TIME_LIMITED);
            CALL(set(t, "10000"));
            // Two whole periods pass first, so no earlier call can hold back the first one below.
            pass_time(20000);
            CALL(time_schedule_limit(t, nullptr));
            CALL(time_schedule_limit(t, nullptr));
            CALL(time_schedule_limit(t, nullptr));
            CALL(pass_time(9500));
            CALL(pass_time(1000));
            CALL(time_schedule_limit(t, nullptr));
            CALL(object_attr_setlong(o, "defer"_sym, 1));
            CALL(set(t, "8n"));
            // An eighth is 240 ticks, so after a call at 1000 the next one may come at 1240. The
            // 1239 below is one tick short of that.
            s_ticks = 1000;
            CALL(time_schedule_limit(t, grid));
            CALL(time_schedule_limit(t, grid));
            s_ticks = 1239;
            CALL(itm_tick(x));
            CALL(time_schedule_limit(t, nullptr));
            s_ticks = 100;
            CALL(itm_tick(x));
            s_ticks = 5000;
            CALL(time_schedule_limit(t, nullptr));
            s_ticks = 50; // the music has gone back: nobody waits until it is there again
            CALL(time_schedule_limit(t, nullptr));
            CALL(time_schedule_limit(t, nullptr));
            object_free(t);

            title("permanent");
            t = time_new(o, "interval"_sym, (method)ran,
                         TIME_CLOCKS | TIME_PERMANENT | TIME_POSITION | TIME_ASKOWNER);
            CALL(set(t, "2 1 0 bars.beats.units"));
            // With TIME_ASKOWNER the owner is asked through canschedule, and for this one change
            // of value it says no.
            o->refuses = 1;
            CALL(set(t, "3 1 0 bars.beats.units"));
            o->refuses = 0;
            CALL(time_now(t, grid));
            CALL(time_schedule(t, grid));
            // In 4/4 the second bar begins at 1920 ticks and in 3/4 at 1440, so a change of
            // signature moves the place this value stands for. It is tried under the told source
            // and again after the source is changed.
            CALL(itm_settimesignature(x, 3, 4));
            CALL(object_attr_setsym(x, "clocksource"_sym, ps_));
            CALL(itm_settimesignature(x, 3, 4));
            CALL(time_getticks(t));
            CALL(itm_settimesignature(x, 4, 4));
            object_free(t);

            title("the least value");
            t = time_new(o, "interval"_sym, nullptr, TIME_POSITIVE);
            // The least value is an attribute of the time value itself, not of its owner.
            const auto least = [&](const char* text) {
                std::vector<atom> atoms = read(text);
                return object_attr_setvalueof(t, "positiveminimum"_sym, (long)atoms.size(),
                                              atoms.data());
            };
            CALL(describe(t, "positiveminimum"));
            CALL(set(t, "-1"));
            CALL(set(t, "20"));
            // The value is 20 at this point, so the new least value lies above what is already
            // set.
            CALL(least("100") != 0, describe(t, "positiveminimum"));
            CALL(set(t, "150"));
            CALL(set(t, "99"));
            // A note value against a least value in milliseconds: at tempo 120 this is 15 ticks or
            // 15.625 ms, far below 100. Next the least value is a note, 16n or 120 ticks, with 32n
            // only half as long.
            CALL(set(t, "128n"));
            CALL(set(t, "4n"));
            CALL(least("16n") != 0, describe(t, "positiveminimum"));
            CALL(set(t, "32n"));
            CALL(set(t, "20"));
            CALL(set(t, "200"));
            CALL(least("odd") != 0);
            CALL(least("") != 0);
            CALL(least("0") != 0, describe(t, "positiveminimum"));
            CALL(set(t, "1"));
            CALL(object_method(t, "getowner"_sym) == o);
            // t becomes null before the old one is freed, so waits finds null there and not
            // something that is gone.
            object_free(std::exchange(t, nullptr));
            CALL(time_getnamed(o, "interval"_sym));
            t = time_new_custom(o, nullptr, nullptr, 0, x);
            // The answer is compared with the last argument, x, and not with the o given first.
            CALL(object_method(t, "getowner"_sym) == (void*)x);
            object_free(t);

            // Both t and o are read by state, and t is already gone.
            state = nullptr;
            object_free(grid);
            object_free(o);
            itm_dereference(x);
        },
        0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
