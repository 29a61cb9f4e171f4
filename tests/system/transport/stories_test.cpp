// What transports, their clocks and time values do while the music runs, stops and jumps.
#include "system/transport/timevalue.h"
#include "system/transport/transport.h"
#include "tests/support/callstory.h"
#include "zub/attr.h"
#include "zub/commonsyms.h"
#include "zub/itm.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/timevalue.h"

#include <cstddef>

namespace {

// Plays stories against a transport named story whose source of time is these static variables, so
// musical time stands still until a story moves it. The source's functions answer from ticks,
// tempo and running. Callbacks add their names to ran, and happened hands that text over and
// empties it. prepare puts the variables back to their start and takes a reference to the
// transport, which ended gives back. A step forward goes through go, which looks for due clocks,
// while a jump tells the transport where it came from.
class TransportStories : public CallStory {
protected:
    static inline std::string ran;
    static inline double ticks, tempo; // where the source of time stands
    static inline long running;
    static inline itm* transport;

    // The object header comes first, so that a pointer to an owner can be passed wherever an
    // object is expected.
    struct owner {
        object ob;
        const char* name;
        double listened;
    };
    static void run(owner* o) { ran += std::string(o->name) + ", "; }
    // The class is made and registered on the first call and kept in a static, so later calls only
    // allocate.
    static owner* owner_new(const char* name) {
        static zubclass* const type = [] {
            zubclass* const c =
                class_new("storyowner", nullptr, nullptr, sizeof(owner), nullptr, ATYPE_NOTHING);
            class_addattr(c, attr_offset_new("listened", gensym("float64"), 0, nullptr, nullptr,
                                             offsetof(owner, listened)));
            class_time_addattr(c, "interval", "Interval",
                               TIME_TRANSPORT | TIME_LOOKAHEAD | TIME_EVENTLIST);
            class_addmethod(
                c, (method) + [](owner* o, timevalue*) { ran += std::string(o->name) + " anew, "; },
                "reschedule", ATYPE_CANT, 0);
            class_addmethod(
                c, (method) + [](owner* o, timevalue*) { ran += std::string(o->name) + " unit, "; },
                "unitchanged", ATYPE_CANT, 0);
            class_register(common_sym(nobox), c);
            return c;
        }();
        auto* const o = (owner*)object_alloc(type);
        // The text of the symbol is kept and not the argument, because a symbol lasts while the
        // argument belongs to the caller.
        o->name = gensym(name)->name;
        // Without this the owner's values would not follow the transport that go and jump drive.
        object_attr_setsym(o, gensym("transport"), gensym("story"));
        return o;
    }

    void SetUp() override {
        CallStory::SetUp();
        itm_initclass();
        itm_clocksource* const source = itm_clocksource_getnamed(gensym("storysource"), 1);
        // Lambdas without a capture turn into plain function pointers, which is why the state they
        // answer from is static.
        source->getticks = [](itm_clocksource*, itm*, double* now) { *now = ticks; };
        source->getstate = [](itm_clocksource*, itm*) { return running; };
        source->gettempo = [](itm_clocksource*, itm*, double* now) { *now = tempo; };
        prepare = [] {
            ticks = 0;
            tempo = 120;
            running = 0;
            transport = itm_getnamed(gensym("story"), nullptr, gensym("storysource"), 1);
            // This reference is matched by the one given back in ended, so the transport outlasts
            // owners that come and go within a story.
            itm_reference(transport);
            itm_settimesignature(transport, 4, 4);
        };
        ended = [] { itm_dereference(std::exchange(transport, nullptr)); };
        happened = [] { return ran.empty() ? "" : "runs " + std::exchange(ran, {}) + "\n"; };
    }
    // The source moves on, and the scheduler looks for due clocks.
    static void go(double to) {
        // The place is stored first, because the source answers from ticks as soon as the calls
        // below ask for the time.
        ticks = to;
        itm_tick(transport);
        itm_permtick(transport);
    }
};

} // namespace

#define ADD(function) add(#function, function)

TEST_F(TransportStories, OfClocksAndValues) {
    // A clock counts as waiting while it has a transport. The name of its event list is added if
    // it is in one.
    shows<itmclock>([](itmclock* c) {
        return c->transport ? "waits for " + shown(c->ticks) +
                                  (c->eventlist ? std::string(" in ") + c->eventlist->name : "")
                            : "rests";
    });
    shows<timevalue>([](timevalue* t) {
        return shown(time_getms(t)) + " ms, " + shown(time_getticks(t)) + " ticks" +
               (time_isfixedunit(t) ? ", fixed" : "") +
               (t->clock && clock_isset_nolock(t->clock) ? ", set" : "") +
               (t->positioned && t->positioned->transport
                    ? ", waits for " + shown(t->positioned->ticks)
                    : "");
    });
    shows<owner>([](owner* o) {
        return describe(o, "interval") + " " + describe(o, "transport") + " " + shown(o->listened);
    });
    make(
        "owner", +[](const char* name) { return owner_new(name); });
    make(
        "clock", +[](owner* o, long permanent) {
            // Just the lowest bit counts, so 2 makes an ordinary clock and 3 a permanent one.
            return itmclock_new(o, nullptr, (method)run, nullptr, permanent & 1);
        });
    make(
        "value", +[](owner* o, long flags) {
            // Bit 0 stands for permanent and bit 1 for positive, so 3 asks for both and 4 for
            // neither.
            return time_new(o, gensym("interval"), (method)run,
                            TIME_CLOCKS | TIME_TRANSPORT | (flags & 1 ? TIME_PERMANENT : 0) |
                                (flags & 2 ? TIME_POSITIVE : 0));
        });
    make(
        "grid", +[](owner* o) {
            return time_new(o, gensym("grid"), nullptr, TIME_TICKSONLY | TIME_TRANSPORT);
        });
    add(
        "go", +[](double by) { go(ticks + by); });
    // Any number will do here, as it is cut down to 0 or 1.
    add(
        "run", +[](long on) { running = on & 1; });
    add(
        "tempo", +[](double beats) {
            // Zero and negative tempos are passed over. The assignment inside the call stores the
            // new tempo before the transport hears of it, so the source already answers with it
            // during the notification.
            if (beats > 0)
                object_notify(itm_clocksource_getnamed(gensym("storysource"), 0), gensym("tempo"),
                              &(tempo = beats));
        });
    add(
        "jump", +[](double to) {
            // The source stands at the new place before the transport is told, and the old place
            // is saved for itm_seek. Unlike go, this does not call itm_tick.
            const double from = std::exchange(ticks, to);
            itm_seek(transport, from, to);
        });
    add(
        "signature", +[](long beats, long unit) { itm_settimesignature(transport, beats, unit); });
    add(
        "bars", +[](double at, long position) {
            // Goes from ticks to bars, beats and units and back again. The same flag must go both
            // ways, since positions count bars and beats from one and lengths from zero: in 4/4,
            // 2400 ticks are 1 1 0 as a length and 2 2 0 as a position.
            long bars = 0, beats = 0;
            double units = 0, back = 0;
            itm_tickstobarbeatunits(transport, at, &bars, &beats, &units, position & 1);
            itm_barbeatunitstoticks(transport, bars, beats, units, &back, position & 1);
            return gensym((std::to_string(bars) + " " + std::to_string(beats) + " " + shown(units) +
                           ", back " + shown(back) + ", next beat " +
                           shown(itm_nextbeat(transport)))
                              .c_str());
        });
    add(
        "set", +[](itmclock* c, symbol* list, double at) {
            itmclock_set(c, transport, list == gensym("none") ? nullptr : list, at);
        });
    add(
        "delay", +[](itmclock* c, long quantum, double by) {
            itmclock_delay(c, transport, nullptr, quantum, by);
        });
    ADD(itmclock_unset);
    add(
        "list", +[](symbol* list) {
            // The answer is reduced to 0 or 1, which reads the same on each run.
            return (long)!!itm_switcheventlist(transport, list == gensym("none") ? nullptr : list);
        });
    add(
        "nolist", +[](symbol* list) { itm_deleteeventlist(transport, list); });
    add(
        "follow",
        +[](owner* o, symbol* name) { return object_attr_setsym(o, gensym("transport"), name); });
    add(
        "setvalue",
        +[](timevalue* t, long count, atom* atoms) { time_setvalue(t, nullptr, count, atoms); });
    add(
        "interval", +[](owner* o, long count, atom* atoms) {
            object_attr_setvalueof(o, gensym("interval"), count, atoms);
        });
    ADD(time_schedule);
    ADD(time_now);
    ADD(time_stop);
    ADD(time_tick);
    add(
        "listen", +[](timevalue* t) { time_listen(t, gensym("listened")); });
    add(
        "phase", +[](timevalue* t) {
            double phase = 0, slope = 0, position = 0;
            time_getphase(t, &phase, &slope, &position);
            return gensym((shown(phase) + " " + shown(position)).c_str());
        });
    // This comes last, as the story can use just the names and descriptions registered above it.
    tell("tests/system/transport/stories/transport.txt");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
