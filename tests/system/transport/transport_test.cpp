// Transports, their clocks and their bars.
#include "kernel/object/symbol_literal.h"
#include "system/clock.h"
#include "system/transport/transport.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "tests/support/scheduler.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/eventcontext.h"
#include "zub/format.h"
#include "zub/itm.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <limits>
#include <random>
#include <thread>
#include <tuple>
#include <vector>

// Exercises transports, here called itm, through their C functions: counting ticks under a tempo,
// turning ticks into bars and beats, running clocks at positions, following outside clock sources,
// and reading and writing times. The fixture holds one named transport; a test starts it, moves
// the scheduler's time on with pass_time or play and then compares ticks, bars or the calls that
// clocks have made. Clocks made through Called write into one shared string, which calls() reads
// and empties. Long tables are gathered as text and compared by expect_stored. The global
// transport, the resolution and the "dsp" symbol outlive a test, so whoever changes them puts them
// back.
static std::string rounded(double value) {
    char text[64];
    // Negative zero compares equal to zero, so it becomes a plain 0 here and never "-0". Six
    // significant digits hide the last bits of a division: 1/6 reads 0.166667.
    snprintf(text, sizeof text, "%.6g", value == 0 ? 0 : value);
    return text;
}

// Holds one reference to the transport "test" from SetUp to TearDown. Tests may move, stop or
// retune it freely but must not give that reference away.
class Transport : public SchedulerTest {
protected:
    void SetUp() override {
        SchedulerTest::SetUp();
        itm_initclass();
        x = make("test");
    }
    void TearDown() override {
        // The reverse of SetUp: the reference goes back before the base fixture is taken down.
        itm_dereference(x);
        SchedulerTest::TearDown();
    }
    static itm* make(const char* name) {
        // The last argument asks for the transport to be made if the name is unknown; with 0 the
        // lookup only finds. Whoever calls this owns the reference taken below and has to give it
        // back with itm_dereference.
        itm* const made = itm_getnamed(gensym(name), nullptr, nullptr, 1);
        itm_reference(made);
        return made;
    }

    // "3.1.240", counted from 1 and the signature's beginning, or from 0.
    std::string bars(double ticks, bool position = true) const {
        long bar, beat;
        double units;
        itm_tickstobarbeatunits(x, ticks, &bar, &beat, &units, position);
        // The units lose their fraction here. In 4/4, with 480 ticks to a beat, 1000 ticks are two
        // beats and 40 units: "1.3.40" as a position, "0.2.40" as an interval.
        return std::to_string(bar) + "." + std::to_string(beat) + "." + std::to_string((long)units);
    }

    // What a late poll finds past is past for permanent clocks.
    void play(int milliseconds) {
        // One millisecond is about one tick at tempo 120, so hardly any position is passed over
        // between two steps. Tests that expect permanent clocks to run move time this way.
        for (int i = 0; i < milliseconds; ++i)
            pass_time(1);
    }
    // Between polls the scheduler's time goes on.
    void expect_ticks(double ticks) const { EXPECT_NEAR(itm_getticks(x), ticks, 2); }

    itm* x = nullptr;
};

TEST_F(Transport, KeepsItsPlaceWhenTheTempoChanges) {
    EXPECT_EQ(itm_getticks(x), 0);
    // Time that passes before the start must not count. These 100 ms would add 96 ticks, far
    // outside the tolerance of 2.
    pass_time(100);
    itm_resume(x);
    pass_time(1000);
    // At tempo 120 and 480 ticks to the quarter, 1000 ms are 120 / 60 * 480 = 960 ticks.
    expect_ticks(960);
    object_attr_setfloat(x, "tempo"_sym, 60);
    // A new tempo holds only from now on. Were the time already passed counted anew at tempo 60,
    // this would read 480. The next second then adds 480 and gives 1440.
    expect_ticks(960);
    pass_time(1000);
    expect_ticks(1440);
    itm_pause(x);
    pass_time(1000);
    expect_ticks(1440);
    for (const double wrong : {0.0, -5.0}) {
        object_attr_setfloat(x, "tempo"_sym, wrong);
        // A refused tempo is reported and leaves the old one in force; the end of the test still
        // finds 60.
        EXPECT_EQ(posted(), "cannot set master clock tempo negative or zero");
    }
    for (const double wrong : {1e300, HUGE_VAL}) {
        object_attr_setfloat(x, "tempo"_sym, wrong);
        EXPECT_EQ(posted(), "cannot set master clock tempo above 1000000");
        // A seek to infinity has to be ignored as well, or the position below would no longer be
        // 1440.
        itm_seek(x, itm_getticks(x), HUGE_VAL);
    }
    expect_ticks(1440);
    EXPECT_EQ(itm_gettempo(x), 60);
}

TEST_F(Transport, IsFoundByNameAndScheduler) {
    EXPECT_EQ(itm_getnamed("<default>"_sym, nullptr, nullptr, 0), itm_getglobal());
    EXPECT_EQ(itm_getnamed(ps_, nullptr, nullptr, 0), itm_getglobal());
    // The third argument supplies the name when the first one gives none; without it the same call
    // ends at the global transport.
    EXPECT_EQ(itm_getnamed(ps_, nullptr, "test"_sym, 0), x);
    EXPECT_EQ(itm_getnamed("nobody"_sym, nullptr, nullptr, 0), nullptr);
    scheduler* const other = scheduler_new();
    // Names count per scheduler: the same name under another scheduler makes a second transport,
    // and each lookup finds its own.
    itm* const second = itm_getnamed("test"_sym, other, nullptr, 1);
    itm_reference(second);
    EXPECT_NE(second, x);
    EXPECT_EQ(itm_getnamed("test"_sym, other, nullptr, 0), second);
    itm_dereference(second);
    EXPECT_EQ(itm_getnamed("test"_sym, nullptr, nullptr, 0), x);
    // The only reference is gone, and with it the transport under this scheduler, while its
    // namesake under the default one stays.
    EXPECT_EQ(itm_getnamed("test"_sym, other, nullptr, 0), nullptr);
    freeobject(other);
}

TEST_F(Transport, FollowsAnotherClockSource) {
    EXPECT_EQ(object_attr_getlong(x, "externalsync"_sym), 0);
    // Naming a source that nobody has made yet is allowed. It comes into being by this, which is
    // why the lookup below finds it although it passes 0.
    object_attr_setsym(x, "clocksource"_sym, "nobodyyet"_sym);
    EXPECT_EQ(object_attr_getlong(x, "externalsync"_sym), 1);
    EXPECT_EQ(itm_gettempo(x), 127);
    itm_resume(x); // not ours to start
    EXPECT_EQ(itm_getstate(x), 0);

    // Static because the functions given to the source below are plain pointers made from lambdas,
    // which can't capture anything.
    static double ticks;
    itm_clocksource* const source = itm_clocksource_getnamed("nobodyyet"_sym, 0);
    long count = 0;
    symbol** names = nullptr;
    itm_getclocksources(&count, &names);
    // Counting rather than finding shows that the source is listed exactly once. The array belongs
    // to whoever asked, hence the sysmem_freeptr.
    EXPECT_EQ(std::count(names, names + count, "nobodyyet"_sym), 1);
    EXPECT_EQ(std::count(names, names + count, "internal"_sym), 1);
    EXPECT_EQ(std::count(names, names + count, "nobody"_sym), 0);
    sysmem_freeptr(names);
    source->getticks = [](itm_clocksource*, itm*, double* t) { *t = ticks; };
    source->getstate = [](itm_clocksource*, itm*) { return 1l; };
    ticks = 700;
    itm_timesignature signature{6, 8, 0, 1};
    // The flags say which of the fields count: here the tempo, the position and the signature, but
    // not the state.
    itm_notification all{ITM_TEMPO | ITM_SEEK | ITM_TIMESIGNATURE, 90, 0, 700, nullptr, &signature};
    object_notify(source, "notifymult"_sym, &all);
    EXPECT_EQ(itm_getticks(x), 700);
    long numerator, denominator;
    itm_gettimesignature(itm_getglobal(), &numerator, &denominator);
    // The new signature reaches only transports that follow the source; the global one keeps its
    // 4/4.
    EXPECT_EQ(numerator, 4);
    // In 6/8 a beat has 240 ticks and a bar 1440, so 1500 lies 60 units into the second bar.
    EXPECT_EQ(bars(1500), "2.1.60");
    object_attr_setsym(x, "clocksource"_sym, ps_);
    EXPECT_EQ(object_attr_getlong(x, "externalsync"_sym), 0);
}

// Also where a source comes and goes.
TEST_F(Transport, TellsWhoeverFollowsIt) {
    std::string told;
    Listener listener([&](symbol* message, void*, void* data) {
        // Only attr_modified carries an attribute as its data, so only there may the pointer be
        // read as one.
        told +=
            std::string(message->name) +
            (message == "attr_modified"_sym ? " " + std::string(((_attr*)data)->name->name) : "") +
            "|";
    });
    listener.attach(x);
    // Reads and empties at once, so that each check sees just what was told since the one before.
    const auto news = [&] { return std::exchange(told, {}); };
    itm_resume(x);
    EXPECT_EQ(news(), "start|");
    itm_pause(x);
    EXPECT_EQ(news(), "stop|");
    itm_settimesignature(x, 3, 4);
    EXPECT_EQ(news(), "timesigchanged|");
    itm_settimesignature(x, 3, 4);
    // Setting the signature that already holds is no change, and nobody is told.
    EXPECT_EQ(news(), "");
    object_attr_setfloat(x, "tempo"_sym, 90);
    EXPECT_EQ(news(), "attr_modified tempo|");
    object_attr_setsym(x, "clocksource"_sym, "unborn"_sym);
    // With the source the tempo changes too, and followers hear of the tempo first.
    EXPECT_EQ(news(), "attr_modified tempo|attr_modified clocksource|");

    // Until somebody brings it to life, it stands at the beginning.
    long numerator = 7, denominator = 7;
    itm_gettimesignature(x, &numerator, &denominator);
    // Both numbers in one: 4/4 gives 44. They start as 7, so a call that wrote nothing would give
    // 77.
    EXPECT_EQ(numerator * 10 + denominator, 44);
    EXPECT_EQ(itm_getticks(x), 0);
    EXPECT_EQ(object_attr_getsym(x, "clocksource"_sym), "unborn"_sym);
    EXPECT_NE(object_attr_setchar(x, "externalsync"_sym, 0), 0); // that is for it to say
    EXPECT_EQ(object_attr_getlong(x, "externalsync"_sym), 1);
    itm_clocksource* const source = itm_clocksource_getnamed("unborn"_sym, 0);
    double tempo = 77;
    news();
    scheduler* const other = scheduler_new();
    // A source's message reaches the transports of the scheduler that is set at that moment. Under
    // the other scheduler this one hears nothing; under the default one, set again below, it does.
    scheduler_set(other); // whose transports hear for themselves
    object_notify(source, "tempo"_sym, &tempo);
    scheduler_set(nullptr);
    EXPECT_EQ(news(), "");
    object_notify(source, "tempo"_sym, &tempo);
    EXPECT_EQ(news(), "attr_modified tempo|");
    // For the state only the fifth field matters, and only whether it is null: any pointer means
    // running, null means stopped, as the notification further down shows.
    itm_notification all{ITM_STATE, 50, 0, 0, source, nullptr};
    object_notify(source, "notifymult"_sym, &all);
    EXPECT_EQ(news(), "start|");
    all.flags = ITM_TEMPO; // nothing else counts then
    object_notify(source, "notifymult"_sym, &all);
    EXPECT_EQ(news(), "attr_modified tempo|");
    all = {ITM_STATE, 50, 0, 0, nullptr, nullptr};
    object_notify(source, "notifymult"_sym, &all);
    EXPECT_EQ(news(), "stop|");
    object_attr_setsym(x, "clocksource"_sym, ps_);
    // Drops the messages that the way back to the internal clock itself caused; what follows has
    // to stay silent.
    news();
    object_notify(source, "tempo"_sym, &tempo); // it is no longer ours
    object_notify(source, "updatestate"_sym, source);
    EXPECT_EQ(news(), "");
    EXPECT_EQ(itm_getstate(x), 0);
    freeobject(other);
}

// The rate of the engine, once there is one.
TEST_F(Transport, CountsTheSamplesOfTheEngine) {
    // The symbol is shared by the whole process, so its former thing is kept and put back before
    // the test ends.
    void* const before = "dsp"_sym->thing;
    zubclass* const c = class_new("sampler", nullptr, nullptr, sizeof(object), nullptr, 0);
    // All that the transport needs of an engine is an answer to "getsr". The plus turns the lambda
    // into a function pointer, which can then be cast to a method.
    class_addmethod(
        c, (method) + [](void*, double* samples) { *samples = 48000; }, "getsr", ATYPE_CANT, 0);
    void* const engine = object_alloc(c);
    "dsp"_sym->thing = engine;
    EXPECT_EQ(itm_getsr(x), 48000);
    EXPECT_EQ(itm_mstosamps(x, 1000), 48000);
    // 480 ticks are a quarter, at tempo 120 half a second, and so 24000 of 48000 samples.
    EXPECT_EQ(itm_tickstosamps(x, 480), 24000);
    "dsp"_sym->thing = before;
    EXPECT_EQ(itm_getsr(x), 44100);
    // Freed only now that the symbol no longer points to it; the rate asked for above would
    // otherwise go through a dead object.
    object_free(engine);
}

namespace {
// Stands in for the object that ties a scheduler's owner to a plug-in. The object header has to
// come first, since object_alloc hands out the whole as an object.
struct PluginHost {
    object ob;
    long plugcontext;
};
} // namespace

// In a plug-in the host's time counts, and a patcher may have a source of its own.
TEST_F(Transport, IsThatOfThePlaceWhereAnObjectLives) {
    zubclass* const c =
        class_new("transporthost", nullptr, nullptr, sizeof(PluginHost), nullptr, 0);
    // The context is found by its attribute's name and not by the layout of the struct, so the
    // offset given here has to be that of the field.
    class_addattr(c, attr_offset_new("plugcontext", "long"_sym, 0, nullptr, nullptr,
                                     offsetof(PluginHost, plugcontext)));
    auto* const host = (PluginHost*)object_alloc(c);
    void *const owner = new_receiver(), *const patcher = new_receiver(), *const y = new_receiver();
    scheduler* const own = scheduler_new();
    // The way from an object to its plug-in: its own scheduler, stored under "#S", then that
    // scheduler's owner, then the host stored with the owner. Each link is added in turn below.
    own->owner = owner;
    object_obex_storeflags(y, "#S"_sym, own, KFLAG_REF);
    const auto find = [=](void* object, symbol* name) {
        itm* const found = itm_getfromarg(object, name);
        itm_reference(found);
        // Written down before the reference goes back, since the names and the scheduler are read
        // through the transport, which may end with it.
        const std::string text = std::string(itm_getname(found)->name) + " by " +
                                 object_attr_getsym(found, "clocksource"_sym)->name +
                                 (found->state->sched == own ? " here" : " everywhere");
        itm_dereference(found);
        return text;
    };
    EXPECT_EQ(find(y, "placed"_sym), "placed by internal everywhere");
    object_obex_storeflags(owner, "##pluginterface##"_sym, host, KFLAG_REF);
    EXPECT_EQ(find(y, "placed"_sym), "placed by internal everywhere"); // not in a plug-in
    host->plugcontext = 1;
    // Only a context of 1 ties the transport to the object's own scheduler; 0 before and 2 below
    // both lead to the one that counts everywhere.
    EXPECT_EQ(find(y, "placed"_sym), "placed by internal here");
    // Without an object there is no place to start from, even while the host says 1.
    EXPECT_EQ(find(nullptr, "placed"_sym), "placed by internal everywhere");
    host->plugcontext = 2;
    EXPECT_EQ(find(y, "placed"_sym), "placed by internal everywhere");
    object_obex_storeflags(y, "#P"_sym, patcher, KFLAG_REF);
    EXPECT_EQ(find(y, ps_), "internal by internal everywhere");
    object_obex_storesym(patcher, "##defaultclocksourcename##"_sym, "patchersource"_sym);
    // The patcher's default source gives both the name and the clock when no name is asked for. A
    // transport asked for by name, as below, keeps its name and takes only the clock.
    EXPECT_EQ(find(y, ps_), "patchersource by patchersource everywhere");
    EXPECT_EQ(find(y, "placed"_sym), "placed by patchersource everywhere");
    // They were stored with KFLAG_REF, and the test frees each of them itself, once. The cast
    // gives the list a single type.
    for (void* each : {y, patcher, owner, (void*)host})
        object_free(each);
    freeobject(own);
}

// For whoever only asks it something, until the main thread comes around again.
TEST_F(Transport, StaysForAMoment) {
    itm* const brief = make("brief");
    // Keeps the transport past the loss of its last reference, until sched_dequeue runs. Without
    // this the lookup after itm_dereference would already find nothing.
    itm_keep(brief);
    itm_dereference(brief);
    EXPECT_EQ(itm_getnamed("brief"_sym, nullptr, nullptr, 0), brief);
    sched_dequeue();
    EXPECT_EQ(itm_getnamed("brief"_sym, nullptr, nullptr, 0), nullptr);
    // Keeping the same transport several times before the queue runs must not take away more
    // references than it added; the global one has to survive it.
    for (int i = 0; i < 5; ++i)
        itm_keep(itm_getglobal());
    sched_dequeue();
    EXPECT_EQ(itm_getnamed(nullptr, nullptr, nullptr, 0), itm_getglobal());
}

TEST_F(Transport, TellsHowItRuns) {
    object_attr_setfloat(x, "tempo"_sym, 90);
    EXPECT_EQ(object_attr_getfloat(x, "tempo"_sym), 90);
    EXPECT_EQ(object_attr_getfloat(x, "sr"_sym), 44100); // while nothing plays
    // A result other than 0 is a refusal: the rate can be read but not set.
    EXPECT_NE(object_attr_setfloat(x, "sr"_sym, 8000), 0);
    EXPECT_EQ(object_attr_getsym(x, "clocksource"_sym), "internal"_sym);
    const double resolution = itm_getresolution();
    itm_resume(x);
    pass_time(1000);
    // A resolution below zero is ignored, as the next line shows.
    itm_setresolution(-1);
    EXPECT_EQ(itm_getresolution(), resolution);
    const double before = itm_getticks(x);
    itm_setresolution(resolution * 2); // from the next change on
    // The new resolution takes hold when the transport next settles its position, which this call
    // brings about. With 960 ticks to the quarter, a second at tempo 90 is then 90 * 960 / 60 =
    // 1440 ticks.
    itm_sync(x);
    pass_time(1000);
    EXPECT_NEAR(itm_getticks(x) - before, 90 * resolution * 2 / 60, 2);
    // The resolution belongs to no single transport, so leaving it doubled would change every
    // later count of ticks.
    itm_setresolution(resolution);
}

TEST_F(Transport, CountsBarsAndBeats) {
    // The cases lie on, just before and just after borders. In 7/8 a bar has 7 * 240 = 1680 ticks,
    // so 1679 is the last unit of beat 7 and 1680 begins bar 2.
    const struct {
        long numerator, denominator;
        double ticks;
        const char *position, *interval;
    } cases[] = {
        {4, 4, 0, "1.1.0", "0.0.0"},        {4, 4, 1000, "1.3.40", "0.2.40"},
        {4, 4, 1920, "2.1.0", "1.0.0"},     {6, 8, 1500, "2.1.60", "1.0.60"},
        {7, 8, 1679, "1.7.239", "0.6.239"}, {7, 8, 1680, "2.1.0", "1.0.0"},
        {4, 4, -100, "1.4.380", "0.3.380"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.ticks);
        itm_settimesignature(x, c.numerator, c.denominator);
        EXPECT_EQ(bars(c.ticks), c.position);
        EXPECT_EQ(bars(c.ticks, false), c.interval);
        // There is no way back from here: -100 reads "1.4.380", and so does 1820.
        if (c.ticks < 0)
            continue;
        for (const bool position : {false, true}) {
            long bar, beat;
            double units, ticks;
            itm_tickstobarbeatunits(x, c.ticks, &bar, &beat, &units, position);
            itm_barbeatunitstoticks(x, bar, beat, units, &ticks, position);
            EXPECT_EQ(ticks, c.ticks);
        }
    }
    long bar, beat;
    double units, ticks;
    // With the signature passed in, times before the beginning keep their sign. The bar before the
    // first is -1, as there is no bar 0, and 380 units into its last beat leave 100 to go: -100.
    itm_tickstobarbeatunits_timesig(4, 4, -100, &bar, &beat, &units, 1);
    EXPECT_TRUE(bar == -1 && beat == 4 && units == 380);
    itm_barbeatunitstoticks_timesig(4, 4, -1, 4, 380, &ticks, 1);
    EXPECT_EQ(ticks, -100);

    // What has no bars, or no end.
    itm_settimesignature(x, 4, 4);
    // Signatures that can't be used leave the one before in force, so 1920 still begins the second
    // bar of 4/4.
    itm_settimesignature(x, 4, 100000);
    itm_settimesignature(x, 0, 0);
    EXPECT_EQ(bars(1920), "2.1.0");
    // The results don't matter here, only that a signature without beats is answered at all and
    // divides by nothing.
    itm_tickstobarbeatunits_timesig(0, 1 << 20, 1000, &bar, &beat, &units, 1);

    // Counts near the largest integers lie far away on their own side.
    constexpr long last = std::numeric_limits<long>::max(),
                   first = std::numeric_limits<long>::min();
    for (const bool position : {false, true}) {
        // Summed as integers, such counts would overflow and could come out with the wrong sign.
        // The bounds leave much room and test the side and the rough size only.
        itm_barbeatunitstoticks(x, last, last, 0, &ticks, position);
        EXPECT_GT(ticks, 1e15);
        itm_barbeatunitstoticks(x, -1, first, 0, &ticks, position);
        EXPECT_LT(ticks, -1e15);
    }
}

TEST_F(Transport, GoesOnCountingWhenTheSignatureChanges) {
    itm_seek(x, 0, 3840);
    itm_settimesignature(x, 3, 4);
    // Two bars of 4/4, 1920 ticks each, lie before the change, so 3/4 begins with bar 3. Its bars
    // have 1440 ticks, which puts bar 4 at 5280.
    EXPECT_EQ(bars(3840), "3.1.0");
    EXPECT_EQ(bars(3840 + 1440), "4.1.0");
    // After a jump to before the change, 3/4 holds from the beginning: 1440 begins bar 2, where
    // under 4/4 it would be the fourth beat of bar 1.
    itm_seek(x, 3840, 100); // before the change
    EXPECT_EQ(bars(1440), "2.1.0");

    // The change to 5/4 falls inside the third bar. Counting goes on there by default; with
    // resetbarcount a bar begins at the change itself. 200 ticks in, that bar is still number 3, a
    // full beat in it is number 4.
    const struct {
        double at;
        const char *plain, *anew;
    } cases[] = {{3840 + 200, "3.1.200", "3.1.0"}, {3840 + 480, "3.2.0", "4.1.0"}};
    for (const auto& c : cases)
        for (const char anew : {0, 1}) {
            SCOPED_TRACE(c.at + anew);
            // Back at 0 with 4/4 before each case, since a change made by the last one would
            // otherwise still count.
            itm_seek(x, 0, 0);
            itm_settimesignature(x, 4, 4);
            itm_seek(x, 0, 0);
            object_attr_setchar(x, "resetbarcount"_sym, anew);
            itm_seek(x, 0, c.at);
            itm_settimesignature(x, 5, 4);
            EXPECT_EQ(bars(c.at), anew ? c.anew : c.plain);
        }
}

// Backwards, too, where the signature already held.
TEST_F(Transport, GoesOnCountingWhereItJumpsTo) {
    std::string result;
    for (const char anew : {0, 1}) {
        x->resetbarcount = anew;
        result += anew ? "new bars with each signature\n" : "bars that go on\n";
        // Each holds where the first signature begins, where the jump starts and where it ends.
        // The first and the last two jumps differ in kind: forwards over a short way, far back,
        // and before zero.
        const std::tuple<double, double, double> jumps[] = {
            {0, 480, 900}, {0, 5000, 2500}, {0, 5000, 2740}, {0, 3000, 100}, {-100, 5, -50}};
        for (const auto& [begin, from, to] : jumps) {
            itm_settimesignature(x, 4, 4);
            itm_seek(x, 0, 0);
            itm_settimesignature_base(x, 4, 4, begin, 1);
            // Puts the change to 3/4 one beat into the first bar, or at the very beginning where
            // that lies before zero.
            itm_seek(x, 0, begin < 0 ? begin : 480);
            itm_settimesignature(x, 3, 4);
            itm_seek(x, from, to);
            result += "  from " + rounded(from) + " to " + rounded(to) + ":";
            // Positions before the target are left out, as the count is only asked for from there
            // on.
            for (const double ticks : {0., 480., 900., 2500., 2740., 5000.})
                if (ticks >= to)
                    result += " " + bars(ticks);
            result += "\n";
            // A second seek of one tick must not disturb what the first one settled. 5000 lies
            // after every target, so its bars are always the last entry and can be compared again.
            itm_seek(x, to, to + 1); // only the first one counts
            EXPECT_TRUE(result.ends_with(" " + bars(5000) + "\n"));
        }
    }
    itm_settimesignature_base(x, 4, 4, 0, 1);
    expect_stored("tests/system/transport/jumps.txt", result);
}

// Half notes are longer than the resolution, and eighths shorter.
TEST_F(Transport, CountsBeatsOfAnyLengthOneAfterTheOther) {
    // The beats range from 120 ticks for sixteenths to 1920 for whole notes.
    for (const auto& [numerator, denominator] : {std::pair(3, 2), {4, 4}, {7, 8}, {5, 16}, {2, 1}})
        for (const double start : {0., 1440., 1540., 2870.}) {
            SCOPED_TRACE(std::to_string(numerator) + "/" + std::to_string(denominator) + " at " +
                         std::to_string(start));
            itm_seek(x, itm_getticks(x), 0);
            itm_settimesignature_base(x, 4, 4, 0, 1);
            itm_seek(x, 0, start);
            itm_settimesignature(x, numerator, denominator);
            std::tuple<long, long, double> before;
            // Steps of 70 are shorter than the shortest beat, so no beat is passed over.
            for (double ticks = start; ticks < start + 8000; ticks += 70) {
                long bar, beat;
                double units, back = 0;
                itm_tickstobarbeatunits(x, ticks, &bar, &beat, &units, 1);
                // Tuples compare by bar, then beat, then units, so every step has to move on in
                // that order. The first comparison is with three zeros, which 1.1.0 exceeds.
                EXPECT_LT(before, std::tuple(bar, beat, units)) << ticks;
                EXPECT_LE(beat, numerator) << ticks;
                // A whole note has 1920 ticks, so a beat has 1920 / denominator: 240 for eighths.
                // Units that reach it belong to the next beat.
                EXPECT_LT(units, 1920. / denominator) << ticks;
                before = {bar, beat, units};
                itm_barbeatunitstoticks(x, bar, beat, units, &back, 1);
                EXPECT_EQ(back, ticks);
            }
        }
    itm_settimesignature_base(x, 4, 4, 0, 1);
}

TEST_F(Transport, TellsWhatComesNext) {
    itm_seek(x, 0, 1000);
    // 1000 is 40 ticks past the beat at 960, and the next lies at 1440.
    EXPECT_EQ(itm_nextbeat(x), 440);
    // A position that lies on the step already has nothing left to wait: 1000 is four times 250.
    EXPECT_EQ(itm_nextunit(x, 250), 0);
    itm_settimesignature(x, 6, 8);
    // Beats have 240 ticks now and the count goes on from 960, so the next is at 1200.
    EXPECT_EQ(itm_nextbeat(x), 200);
    itm* const global = itm_getglobal();
    itm_seek(global, itm_getticks(global), 960);
    auto* const record = (itm_syncrecord*)"##plugsync_host##"_sym->thing;
    record->refresh(record);
    // 960 ticks are two quarters and so the third beat of bar 1. A quarter at tempo 120 lasts half
    // a second, 22050 samples at 44100.
    EXPECT_TRUE(record->quarters == 2 && record->beatsamples == 22050 && record->flags == 0x1e &&
                record->bar == 1 && record->beat == 3);
    // The global transport is shared by all tests and goes back to the beginning.
    itm_seek(global, 960, 0);
}

// What engines read of it, before and after they have asked.
TEST_F(Transport, FillsTheRecordOfTheEngine) {
    itm_syncrecord* const r = x->state->sync;
    const auto tell = [&] {
        std::string text;
        for (const double each :
             {(double)r->running, (double)r->numerator, (double)r->denominator,
              (double)r->beatquarters, (double)r->bar, (double)r->beat, (double)r->units,
              (double)r->quarters, (double)r->flags, (double)r->tempo, (double)r->beatsamples})
            text += rounded(each) + " ";
        return text;
    };
    EXPECT_EQ(r->transport, x);
    // Until somebody asks for a refresh, only the signature and the length of its beat are filled
    // in.
    EXPECT_EQ(tell(), "0 4 4 1 0 0 0 0 0 0 0 ");
    object_attr_setfloat(x, "tempo"_sym, 90);
    itm_settimesignature(x, 6, 8);
    itm_seek(x, 0, 2000);
    r->refresh(r);
    // In 6/8, 2000 ticks are a bar of 1440, two beats of 240 and 80 more: bar 2, beat 3, and 80 /
    // 480 = 0.166667 quarters. The samples are those of a quarter, 44100 * 60 / 90 = 29400,
    // although the beat is an eighth.
    EXPECT_EQ(tell(), "0 6 8 0.5 2 3 0.166667 4.16667 30 90 29400 ");
}

// Clocks.

namespace {
// One log for all clocks, in the order in which they ran. A test that leaves something here hands
// it on to the next one.
std::string s_calls;

// A clock that logs its name and position whenever it runs. The clock keeps the address of this
// object and the destructor frees it, so a Called must neither be copied nor moved.
struct Called {
    itm* x;
    std::string name;
    itmclock* clock;
    // What to do after the call is logged, such as setting the clock again. It may stay empty.
    std::function<void()> then;

    Called(itm* on, const char* text, bool permanent = false) : x(on), name(text) {
        clock = itmclock_new(this, nullptr, (method)call, nullptr, permanent);
    }
    ~Called() { object_free(clock); }
    static void call(Called* c) {
        // Rounded to the nearest tick, halves upwards, so 481.5 is logged as 482.
        s_calls += c->name + std::to_string((long)std::round(itm_getticks(c->x))) + " ";
        if (c->then)
            c->then();
    }
};

std::string calls() {
    return std::exchange(s_calls, {});
}
} // namespace

TEST_F(Transport, RunsClocksAtTheirPositions) {
    Called a(x, "a"), b(x, "b"), c(x, "c");
    // Set before the other clock at 480, and so expected to run before it.
    itmclock_set(b.clock, x, nullptr, 480);
    itmclock_set(a.clock, x, nullptr, 480);
    itmclock_set(c.clock, x, nullptr, 481.5);
    // Whoever asks meanwhile, also on another thread, gets its position.
    double seen = 0;
    c.then = [&] {
        // Inside a clock's function the event context tells where it is. Taking it away for a
        // moment asks as an outsider would; it has to be put back before the function returns.
        eventcontext* const inside = eventcontext_set(nullptr);
        seen = itm_getticks(x);
        eventcontext_set(inside);
    };
    pass_time(1000);
    EXPECT_EQ(calls(), "");
    itm_resume(x);
    // 480 ticks take 500 ms at tempo 120, so one millisecond short of that nothing may run.
    pass_time(499);
    EXPECT_EQ(calls(), "");
    pass_time(2);
    EXPECT_EQ(calls(), "b480 a480 c482 "); // c is nearly due
    EXPECT_EQ(seen, 481.5);
    // Sets itself again from its own function, each time 240 ticks after the position for which it
    // was called.
    a.then = [&] { itmclock_delay(a.clock, x, nullptr, 0, 240); };
    itmclock_delay(a.clock, x, nullptr, 0, 720 - itm_getticks(x));
    pass_time(1000);
    EXPECT_EQ(calls(), "a720 a960 a1200 a1440 ");
    itmclock_unset(a.clock);
    pass_time(1000);
    EXPECT_EQ(calls(), "");
}

// Others have to be served, too.
TEST_F(Transport, RunsSoManyClocksAtOnceAndNoMore) {
    static long count;
    count = 0;
    std::vector<itmclock*> clocks(303);
    for (itmclock*& each : clocks) {
        each = itmclock_new(
            this, nullptr, (method) + [](void*) { ++count; }, nullptr, 0);
        // All at the same position, three more than one pass will run.
        itmclock_set(each, x, nullptr, 10);
    }
    itm_resume(x);
    pass_time(100);
    EXPECT_EQ(count, 300);
    // Settling the position doesn't bring the rest to run, nor does more time. It takes itm_poke,
    // below, to go on with the last three.
    itm_sync(x);
    pass_time(100);
    EXPECT_EQ(count, 300);
    itm_poke(x, 10);
    pass_time(1);
    EXPECT_EQ(count, 303);
    for (itmclock* each : clocks)
        object_free(each);
}

// Positions move on meanwhile. A beat comes when its turn is next, not once for each that was
// missed.
TEST_F(Transport, KeepsTheBeatAfterAPauseOfTheScheduler) {
    Called a(x, "a"), later(x, "l"), cue(x, "c", true);
    object_attr_setfloat(x, "tempo"_sym, 6); // a poll that comes late passes over no position
    a.then = [&] { itmclock_delay(a.clock, x, nullptr, 0, 480); };
    itm_resume(x);
    // A delay counts from the current position, so taking that away gives an absolute one: 240,
    // and from there every 480.
    itmclock_delay(a.clock, x, nullptr, 0, 240 - itm_getticks(x));
    itmclock_delay(later.clock, x, nullptr, 0, 21300 - itm_getticks(x));
    itmclock_set(cue.clock, x, nullptr, 20900);
    pass_time(6000);
    EXPECT_EQ(calls(), "a240 ");
    sched_stop();
    const double pause = 420000;
    // The timer's clock and the scheduler's time have to jump by the same amount, or the two would
    // disagree about how long the pause was.
    systimer_settime(systimer_gettime() + pause);
    scheduler_settime(nullptr, now() + pause);
    // Tempo 6 makes 48 ticks a second. The 6 seconds before gave 288, and the 420 of the pause add
    // 20160.
    expect_ticks(20448);
    sched_restart();
    play(30000);
    // 720 is the second beat of a bar, and so is 21840.
    EXPECT_EQ(calls(), "c20900 l21300 a21840 ");
}

TEST_F(Transport, MovesClocksWhenItSeeks) {
    // Without a quantum a clock keeps its distance: set for 1960 at 1000 it is 960 ahead, and
    // after a jump to 1200 it runs at 2160. One set for 960 at 1000 has no distance left and runs
    // where the jump ends, at 1200.
    const struct {
        bool running;
        long quantum;
        double at, from, to;
        const char* moved;
    } cases[] = {
        {true, 480, 1000, 900, 1200, "a1440 "}, {true, 480, 1198, 900, 1200, "a1198 "},
        {true, 0, 1960, 1000, 1200, "a2160 "},  {false, 0, 960, 1000, 1200, "a1200 "},
        {false, 0, 1100, 1000, 1200, "a1300 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.at) + " from " + std::to_string(c.from));
        itm_pause(x);
        itm_seek(x, itm_getticks(x), c.from);
        if (c.running)
            itm_resume(x);
        Called a(x, "a");
        itmclock_delay(a.clock, x, nullptr, c.quantum, c.at - itm_getticks(x));
        itm_seek(x, c.from, c.to);
        itm_resume(x);
        pass_time(2000);
        EXPECT_EQ(calls(), c.moved);
    }
}

// To the next step of the grid, which is where it went if that lies on one.
TEST_F(Transport, KeepsClocksOnTheirGridWhereverItSeeks) {
    // A fixed seed, so that a failure comes back with the same numbers.
    std::mt19937 random(1);
    for (int i = 0; i < 100; ++i) {
        // The quantum is 120, 240, 480 or 960, since % binds more tightly than the shift.
        const long quantum = 120 << random() % 4, step = long(1 + random() % 20);
        const bool exact = random() % 2;
        // Lands on the step or at most quantum - 1 before it, so the next step is the one
        // expected. With 480 and step 3 that is 961 to 1440, and the clock runs at 1440.
        const double from = 20000 + random() % 5000,
                     to = double(step * quantum - (exact ? 0 : 1 + long(random()) % (quantum - 1)));
        SCOPED_TRACE(testing::Message() << quantum << " " << to);
        itm_pause(x);
        itm_seek(x, itm_getticks(x), from);
        Called a(x, "a");
        itmclock_delay(a.clock, x, nullptr, quantum, double(random() % 2000));
        itm_seek(x, from, to);
        itm_resume(x);
        // 1100 ms are 1056 ticks, enough for the longest wait of 959.
        pass_time(1100);
        EXPECT_EQ(calls(), "a" + std::to_string(step * quantum) + " ");
    }
}

// Each millisecond adds what the tempo says then. A machine that rests between two polls adds more.
TEST_F(Transport, CallsInTimeWhateverTheTempoDoes) {
    std::mt19937 random(1);
    Called a(x, "a");
    double due = 300, sum = 0;
    long called = 0;
    a.then = [&] { ++called; };
    itmclock_set(a.clock, x, nullptr, due);
    itm_resume(x);
    for (int i = 0; i < 20000; ++i) {
        if (random() % 200 == 0)
            object_attr_setfloat(x, "tempo"_sym, 20 + random() % 600);
        // Ticks in one millisecond: 120 / 60000 * 480 = 0.96 to begin with.
        const double step = itm_gettempo(x) / 60000 * itm_getresolution();
        const double before = itm_getticks(x);
        play(1);
        const double after = itm_getticks(x);
        sum += step;
        if (!called) {
            // Not called yet, so the position before this poll must not already lie two steps past
            // the due one.
            ASSERT_LT(before, due + 2 * step) << i; // it was due before this poll
            continue;
        }
        // Called, and so the position must have come within two steps of the due one; anything
        // less would be too early.
        ASSERT_GT(after, due - 2 * step) << i;
        called = 0;
        // From 1 to 960 ticks beyond both the old position and the current one, so the clock is
        // never set into the past.
        due = std::max(due, after) + 1 + random() % 960;
        itmclock_set(a.clock, x, nullptr, due);
    }
    EXPECT_GT(itm_getticks(x), 0.99 * sum);
    itm_pause(x);
    // Empties the log, which holds a call for each time the clock ran and would otherwise turn up
    // in the next test.
    calls();
}

TEST_F(Transport, RunsPermanentClocksAtEachPass) {
    Called a(x, "a", true), b(x, "b", true), gone(x, "gone", true);
    itmclock_set(a.clock, x, nullptr, 480);
    itmclock_set(b.clock, x, nullptr, 490);
    itmclock_set(gone.clock, x, nullptr, 495);
    // The first clock takes the third away at 480, before its turn at 495, so "gone" may never be
    // logged.
    a.then = [&] { itmclock_unset(gone.clock); };
    itm_resume(x);
    for (const char* expected : {"a480 b490 ", "a480 b490 "}) {
        play(900);
        EXPECT_EQ(calls(), expected);
        // Back to the beginning without setting anything again: permanent clocks stay where they
        // are and run on the next pass as well.
        itm_seek(x, itm_getticks(x), 0);
    }
    // The jump lands behind all of them, and what was jumped over doesn't run.
    itm_seek(x, 0, 600);
    pass_time(2000);
    EXPECT_EQ(calls(), "");
    // Moves on to 485 while the clock at 480 is still in its function. That clock must not run
    // twice, and the one at 490 still has to.
    a.then = [&] { itm_seek(x, 480, 485); }; // out of its own function
    itm_seek(x, 0, 470);
    play(100);
    EXPECT_EQ(calls(), "a480 b490 ");

    Called listed(x, "l", true);
    itmclock_set(listed.clock, x, "song"_sym, 10);
    // Tells whether there is a list of that name. Setting the clock above made "song".
    EXPECT_TRUE(itm_switcheventlist(x, "song"_sym));
    EXPECT_FALSE(itm_switcheventlist(x, "none"_sym));
    itm_switcheventlist(x, "song"_sym);
    itm_seek(x, 0, 0);
    pass_time(100);
    EXPECT_EQ(calls(), "");
    itm_deleteeventlist(x, "song"_sym);
}

TEST_F(Transport, RunsAPermanentClockOnceWhereItIsSetAgain) {
    for (const bool unset : {false, true}) {
        SCOPED_TRACE(unset);
        Called a(x, "a", true);
        // A clock that ran again each time it is set at its own position would never let go of the
        // poll; after this many it stops setting itself, and the comparison fails instead.
        int most = 50; // it would go on for ever
        a.then = [&] {
            if (unset)
                itmclock_unset(a.clock);
            // Sets itself where it is just running. That counts for the next pass, whether it was
            // taken away first or not.
            if (--most > 0)
                itmclock_set(a.clock, x, nullptr, 480);
        };
        itmclock_set(a.clock, x, nullptr, 480);
        itm_resume(x);
        for (int pass = 0; pass < 2; ++pass) {
            itm_seek(x, itm_getticks(x), 0);
            play(900);
            EXPECT_EQ(calls(), "a480 ");
        }
    }
}

TEST_F(Transport, GathersNoDriftInAnHour) {
    struct Beat {
        itm* x;
        itmclock* clock;
        long count = 0;
        double time = 0;
        static void call(Beat* b) {
            // 21600 triplets of 160 ticks are 3456000 ticks, at 960 a second exactly one hour.
            if (++b->count == 21600)
                b->time = itm_gettime();
            // The delay has to count from the position for which the clock was due. Counted from
            // the late poll that ran it, each call would add its own lateness.
            itmclock_delay(b->clock, b->x, nullptr, 0, 160); // a triplet: 166.66... ms
        }
    } beat{x, nullptr};
    beat.clock = itmclock_new(&beat, nullptr, (method)Beat::call, nullptr, 0);
    const double start = itm_gettime();
    itm_resume(x);
    itmclock_delay(beat.clock, x, nullptr, 0, 160);
    // Steps of 250 ms are longer than a triplet, so polls come late throughout. The last second
    // goes by in single milliseconds, to time the final call closely.
    while (itm_gettime() < start + 3599000)
        pass_time(250);
    play(1100);
    EXPECT_GE(beat.count, 21600);
    EXPECT_NEAR(beat.time - start, 3600000, 1000); // late polls don't add up
    object_free(beat.clock);
}

// For a minute, with ZUB_SECONDS=60.
TEST_F(Transport, LosesNoClockWhileTheTempoIsChangedElsewhere) {
    const char* const seconds = getenv("ZUB_SECONDS");
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::milliseconds((long)(1000 * (seconds ? atof(seconds) : 0.2)));
    itm* const all[] = {x, make("second"), make("third")};
    // Calls itself every so many ticks. Call number n has to come at n times that, exactly,
    // whatever the tempo does meanwhile; each that doesn't is counted as wrong.
    struct Voice {
        itm* x;
        itmclock* clock;
        long every, count = 0, wrong = 0;
        static void call(Voice* v) {
            ++v->count;
            v->wrong += itm_getticks(v->x) != (double)(v->count * v->every);
            itmclock_delay(v->clock, v->x, nullptr, 0, (double)v->every);
        }
    };
    // At its full size from the start, since the clocks keep pointers to the elements and a vector
    // that grows would move them.
    std::vector<Voice> voices(200);
    for (size_t i = 0; i < voices.size(); ++i) {
        voices[i].x = all[i % 3];
        voices[i].every = 10 + (long)i;
        voices[i].clock = itmclock_new(&voices[i], nullptr, (method)Voice::call, nullptr, 0);
        itmclock_delay(voices[i].clock, voices[i].x, nullptr, 0, (double)voices[i].every);
    }
    for (itm* each : all)
        itm_resume(each);
    std::atomic<bool> done{false};
    std::thread ramp([&] {
        // Climbs by 1.5 from 60 until it is past 300 and then falls back at once, over and over.
        for (double tempo = 60; !done; tempo = tempo > 300 ? 60 : tempo + 1.5)
            for (itm* each : all) {
                object_attr_setfloat(each, "tempo"_sym, tempo);
                systhread_sleep(-20); // a poll finds the region free now and then
            }
    });
    while (std::chrono::steady_clock::now() < end)
        pass_time(1);
    done = true;
    // The thread still uses the transports, so it has to end before they are paused and given
    // back.
    ramp.join();
    play(100); // polls that found the region taken left something
    for (itm* each : all)
        itm_pause(each);
    for (Voice& v : voices) {
        const double ticks = itm_getticks(v.x);
        EXPECT_EQ(v.wrong, 0);
        // One call may be missing and, below, 12 ticks may be run ahead. For a voice of 10 ticks
        // at 1000 that allows 99 to 101 calls.
        EXPECT_GE(v.count, (long)(ticks / (double)v.every) - 1);
        EXPECT_LE((double)(v.count * v.every), ticks + 12); // a tempo that falls finds some ahead
        object_free(v.clock);
    }
    itm_dereference(all[1]);
    itm_dereference(all[2]);
}

// Every time under several signatures, as bars and beats and back.
TEST_F(Transport, CountsUnderEverySignature) {
    std::string result;
    // The last one has no beats at all and still has to give some answer.
    const std::pair<long, long> signatures[] = {{4, 4}, {3, 4}, {6, 8}, {1, 1}, {5, 16}, {0, 0}};
    for (const auto& [numerator, denominator] : signatures)
        for (const long position : {0, 1}) {
            result += std::to_string(numerator) + "/" + std::to_string(denominator) +
                      (position ? " from 1\n" : " from 0\n");
            for (const double ticks : {0.0, 1.0, 119.0, 240.0, 480.5, 1439.0, 1440.0, 5000.0, -1.0,
                                       -240.0, -480.0, -1920.0, -5000.0}) {
                long bars, beats;
                double units, back;
                itm_tickstobarbeatunits_timesig(numerator, denominator, ticks, &bars, &beats,
                                                &units, position);
                itm_barbeatunitstoticks_timesig(numerator, denominator, bars, beats, units, &back,
                                                position);
                result += "  " + rounded(ticks) + " is " + std::to_string(bars) + "." +
                          std::to_string(beats) + "." + rounded(units) + " is " + rounded(back) +
                          "\n";
            }
        }
    // Signatures that begin somewhere.
    for (const char reset : {0, 1}) {
        x->resetbarcount = reset;
        itm_settimesignature(x, 4, 4);
        itm_settimesignature_base(x, 4, 4, 0, 1);
        result += reset ? "new bars with each signature\n" : "bars that go on\n";
        // 1440 is exactly one bar of 3/4, so 6/8 begins on a bar line. 3200 lies 320 ticks into
        // the second bar of 6/8, so 5/4 begins in the middle of a beat.
        const std::tuple<double, long, long> changes[] = {{0, 3, 4}, {1440, 6, 8}, {3200, 5, 4}};
        for (const auto& [at, numerator, denominator] : changes) {
            itm_seek(x, at, at);
            itm_settimesignature(x, numerator, denominator);
            result += "  " + std::to_string(numerator) + "/" + std::to_string(denominator) +
                      " at " + rounded(at) + ":";
            // Includes positions before the latest change, so the table also shows how times from
            // before it are counted.
            for (const double ticks : {0.0, 700.0, 1440.0, 3000.0, 3200.0, 9000.0}) {
                double back = 0;
                long bar, beat;
                double units;
                itm_tickstobarbeatunits(x, ticks, &bar, &beat, &units, 1);
                itm_barbeatunitstoticks(x, bar, beat, units, &back, 1);
                result += " " + bars(ticks) + "=" + rounded(back);
            }
            // Both count from where the transport stands, which is where the signature changed,
            // and not from the positions listed before.
            result += ", next beat in " + rounded(itm_nextbeat(x)) + ", next 1000 in " +
                      rounded(itm_nextunit(x, 1000)) + "\n";
        }
    }
    itm_settimesignature_base(x, 4, 4, 0, 1);
    expect_stored("tests/system/transport/signatures.txt", result);
}

// Everything that people write for a time, in every way in which it is asked for.
TEST_F(Transport, ReadsAndWritesTimesInAllUnits) {
    std::string result;
    object_attr_setfloat(x, "tempo"_sym, 90);
    const std::pair<const char*, long> ways[] = {
        {"any", 0},
        {"ticks only", TIME_TICKSONLY},
        {"fixed only", TIME_FIXEDONLY},
        {"positive position", TIME_POSITION | TIME_POSITIVE}};
    for (const char* text : {"500",
                             "-500",
                             "4n",
                             "8nt",
                             "1nd",
                             "9n",
                             "1:30",
                             "1:02:03.004",
                             "x:3",
                             "2.1.240",
                             "1.x",
                             "word",
                             "1 2",
                             "1 2 240",
                             "1 2 3 4",
                             "1 two",
                             "500 ms",
                             "480 ticks",
                             "-480 ticks",
                             "2 hz",
                             "0 hz",
                             "44100 samples",
                             "700 notevalues",
                             "9999 notevalues",
                             "960 bbu",
                             "1 2 bars.beats.units",
                             "1 2 3 hh:mm:ss",
                             "4n ms",
                             "4n ticks",
                             "4n bbu",
                             "1:30 ticks",
                             "1:30 bbu",
                             "2.1.0 ms",
                             "2.1.0 hh:mm:ss",
                             "word ms",
                             "3 word",
                             ""}) {
        result += std::string(text) + "\n";
        // Begun anew for each text with no atoms, so that atom_setparse allocates them; they are
        // freed once all ways have been tried.
        long count = 0;
        atom* atoms = nullptr;
        atom_setparse(&count, &atoms, text);
        for (const auto& [name, flags] : ways) {
            double ticks, ms;
            // Stays in the text where the parser finds no unit to report.
            symbol* unit = "none"_sym;
            itm_barbeatunits record{};
            char filled;
            const long code =
                itm_parse(x, count, atoms, flags, &ticks, &ms, &unit, &record, &filled);
            result += std::string("  ") + name + ": " + std::to_string(code) + " " +
                      rounded(ticks) + " ticks " + rounded(ms) + " ms, " + unit->name;
            // Only then does the record hold bars and beats that were read from the text.
            if (filled)
                result += ", " + std::to_string(record.bars) + "." + std::to_string(record.beats) +
                          "." + std::to_string(record.units);
            result += "\n";
        }
        sysmem_freeptr(atoms);
    }
    for (const char* unit :
         {"ms", "hh:mm:ss", "hz", "samples", "ticks", "notevalues", "bbu", "bars.beats.units"})
        for (const long flags : {0l, (long)(TIME_NOUNIT | TIME_POSITION)}) {
            result += std::string(unit) + (flags ? " alone:" : ":");
            // The two values don't belong together, so the text shows from which of them a unit is
            // written. 3723004 ms are 1 hour, 2 minutes, 3 seconds and 4 ms.
            const std::pair<double, double> times[] = {{0, 0}, {3723004, 700}, {10, 99999}};
            for (const auto& [ms, ticks] : times) {
                long count = 0;
                atom* atoms = nullptr;
                itm_format(x, flags, gensym(unit), &count, &atoms, ms, ticks);
                result += " (" + describe(count, atoms) + ")";
                sysmem_freeptr(atoms);
            }
            result += "\n";
        }
    // At tempo 90 there are 720 ticks in a second, so 1000 gives 720 as milliseconds into ticks
    // and 1388.89 as ticks into milliseconds.
    for (const double value : {0.0, 1000.0, -250.0})
        result += rounded(value) + ": " + rounded(itm_mstoticks(x, value)) + " " +
                  rounded(itm_tickstoms(x, value)) + " " + rounded(itm_mstosamps(x, value)) + " " +
                  rounded(itm_sampstoms(x, value)) + " " + rounded(itm_tickstosamps(x, value)) +
                  "\n";
    expect_stored("tests/system/transport/times.txt", result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
