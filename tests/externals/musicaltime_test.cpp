// The plug-ins that follow the music: transport, metro and delay.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <iterator>
#include <sstream>
#include <utility>

using MusicalTime = ObjectTest;

// What was heard since the last call: "m500" for a bang of m after about 500 ms, "t960" for the
// position in ticks.
static std::string events(long elapsed) {
    // Whatever is not from t counts as a bang of the box whose letter begins the line. Times go to
    // the nearest 50: 524 gives (524 + 25) / 50 * 50 = 500, but 525 gives 550, so a bang may come
    // up to 24 ms late. Of t only outlet 4 counts, by the last word of its line.
    std::istringstream lines(heard());
    std::string all;
    for (std::string line; std::getline(lines, line);)
        if (line[0] != 't')
            all += line[0] + std::to_string((elapsed + 25) / 50 * 50) + " ";
        else if (line.starts_with("t 4: "))
            all += "t" + line.substr(line.rfind(' ') + 1) + " ";
    return all;
}

TEST_F(MusicalTime, DrivesBoxes) {
    for (const char* name : {"transport", "metro", "delay", "countdown"})
        load_external(name);
    itm_initclass();
    itm* const x = itm_getglobal();
    // A step is a letter, perhaps ":1" for the second inlet, and a message. At tempo 120 a 4n
    // lasts 500 ms. In the third case m bangs at 500, the transport stops at 700 with 300 ms of
    // the beat left and starts again at 1600, hence m1900. Boxes timed in milliseconds go on
    // without a transport, those in note values wait for it.
    const struct {
        const char* steps; // a number lets so many milliseconds pass
        const char* events;
        const char* posted = "";
    } cases[] = {
        {"t 1; m 1; 1100", "m0 m500 m1000 "},
        {"t tempo 60; t 1; m 1; 1100", "m0 m1000 "},
        {"t 1; m 1; 700; t 0; 900; t 1; 400", "m0 m500 m1900 "},
        {"m 1; 600; m:1 500; 1100", "m1100 m1600 "},
        {"m 1; 600; m interval 500; 1100", "m1100 m1600 "},
        {"m 1; 600; m metro 500; 1100", "m1100 m1600 "}, // its box was retyped
        {"m:1 500; m 1; 200; m:1 4n; 900", "m0 "},
        {"t 1; d bang; 1100", "d500 "},
        {"t 1; d 500; 100; d 4n; 1000", "d600 "},
        {"t 1; d 4n; 100; d 300; 1000", "d400 "},
        {"t 1; o 1; d 4n; 100; d transport other; 1000", "d600 "},
        {"t 1; o 1; d 500; 100; d transport other; 1000", "d500 "},
        {"t 1; o 1; d transport other; 1000", ""},
        {"t 1; d what; 1000", "", "that is no time"},
        {"t 1; d 1 what 2; 1000", "", "that is no time"},
        // Edits make them anew, n in place of m and e in place of d: they go on in time.
        {"m:1 500; m 1; 200; >mn; 900", "m0 n500 n1000 "},
        {"m:1 500; m 1; 200; >m; 1000; >n; 600", "m0 n1500 "}, // undo brought it back
        {"t 1; m 1; 700; >mn; 400", "m0 m500 n1000 "},
        {"m:1 500; m 1; 200; m 0; >mn; 900", "m0 "},
        {"d 300; 100; >de; 400", "e300 "},
        {"t 1; d bang; 100; >de; 500", "e500 "},
        {"d:1 300; >de; e bang; 400", "e300 "},
        {"c 2; 500; >ci; 1600", "c0 i1000 i2000 "},
        {"t position 3.1.0; t bang", "t3840 "},
        {"t position 250 ms; t bang", "t240 "},
        {"t position 0 1 30 0 hh:mm:ss; t bang", "t86400 "},
    };
    // The machine may rest between two polls: the time goes on then, and what was due meanwhile
    // comes late. Such a case is played again.
    int repeats = 50;
    // Cases share the global transport but nothing else: the boxes and the dictionary are made
    // anew for each.
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& c = cases[i];
        SCOPED_TRACE(c.steps);
        // The case before may have left it running, with another tempo and at another place.
        itm_pause(x);
        object_attr_setfloat(x, "tempo"_sym, 120);
        itm_seek(x, itm_getticks(x), 0);
        Network net("t: transport\no: transport other\nm: metro 4n\nn: metro 4n\nd: delay 4n\n"
                    "e: delay 4n\nc: countdown\ni: countdown");
        for (const char* name : {"t", "m", "n", "d", "e", "c", "i"})
            net.listen(name);
        // Lives as long as the case and not the step, so that ">m; 1000; >n" can hand over with
        // time between.
        _dictionary* const progress = dictionary_new();
        std::istringstream steps(c.steps);
        std::string all;
        const double start = now();
        long elapsed = 0;
        bool rested = false;
        for (std::string step; std::getline(steps >> std::ws, step, ';');) {
            if (isdigit(step[0])) {
                // The end is reckoned from the time really reached, so being late in one step
                // moves the next ones instead of shortening them.
                for (const long end = elapsed + std::stol(step); elapsed < end;) {
                    pass_time(1);
                    const long before = std::exchange(elapsed, std::lround(now() - start));
                    // After a longer gap a bang may be read so late that it is rounded to the
                    // wrong 50.
                    rested = rested || elapsed - before > 15;
                    all += events(elapsed);
                }
                continue;
            }
            if (step[0] == '>') { // ">m" goes, ">n" comes, ">mn" both
                // Letters are taken from left to right, so the giver must stand before the taker:
                // in ">mn" m writes its progress and is gone before n reads it.
                for (const char each : step.substr(1))
                    if (strchr("mdc", each)) {
                        object_method(net[{each}], "appendprogress"_sym, progress);
                        net.free({each});
                    } else {
                        object_method(net[{each}], "takeprogress"_sym, progress);
                    }
                continue;
            }
            const size_t space = step.find(' ');
            // "m:1 500" sends "500" to inlet 1 of m, "t tempo 60" sends "tempo 60" to inlet 0 of
            // t. What comes out at once gets the time reached so far, as in "m0".
            net.send(step.substr(0, 1), step.substr(space + 1), step[1] == ':' ? 1 : 0);
            all += events(elapsed);
        }
        object_free(progress);
        // A wrong result without a rest fails at once, and a right one counts in spite of a rest.
        // The number of repeats is for all cases together, so a slow machine can't keep the test
        // going forever.
        if (rested && all != c.events && --repeats > 0) {
            // Drops what this run posted, or the repeated one would be compared with both.
            posted();
            // Takes back the ++i of the loop. For the first case it wraps around and ++i brings it
            // back to 0, which is well defined for size_t.
            --i;
            continue;
        }
        EXPECT_EQ(all, c.events);
        EXPECT_EQ(posted(), c.posted);
    }
    // The transport outlives this test, so it must not be left running for the next one.
    itm_pause(x);
}

// Nobody else follows that transport: it goes with them when their boxes are packed, or deleted.
TEST_F(MusicalTime, GoesOnWithItsTransport) {
    for (const char* name : {"transport", "metro"})
        load_external(name);
    itm_initclass();
    for (const bool packed : {true, false}) {
        SCOPED_TRACE(packed);
        // The metro and its transport each have a dictionary, since both are boxes that are
        // replaced.
        _dictionary *const time = dictionary_new(), *const beat = dictionary_new();
        {
            Network net("t: transport other\nm: metro 4n @transport other");
            net.send("t", "tempo 60.");
            net.send("t", "timesig 3 4");
            net.send("t", "1");
            net.send("m", "1");
            // At tempo 60 a beat lasts 1000 ms, so about 700 ms of it are left when the boxes go.
            for (int i = 0; i < 300; ++i)
                pass_time(1);
            object_method(net["m"], "appendprogress"_sym, beat);
            object_method(net["t"], "appendprogress"_sym, time);
        }
        // Running the scheduler ends the edit. Without it the transport is still there for the new
        // boxes; with it, it is gone and has to come back from `time`.
        if (!packed)
            sched_dequeue();
        // The last argument 0 asks without making one; otherwise the question itself would bring
        // the transport into being.
        EXPECT_EQ(itm_getnamed("other"_sym, nullptr, nullptr, 0) != nullptr, packed);
        Network net("m: metro 4n\nt: transport other");
        // The new metro isn't told of "other" in its text, so it has to learn that from `beat`. It
        // takes its progress before the transport box has, and must cope with that order.
        object_method(net["m"], "takeprogress"_sym, beat);
        object_method(net["t"], "takeprogress"_sym, time);
        net.listen("m");
        const double start = now();
        std::string all;
        while (now() < start + 1500) {
            pass_time(1);
            all += events(std::lround(now() - start));
        }
        // The rest of the beat is some 700 ms, or a little less if the 300 polls took longer than
        // 300 ms. The bang after it would come at about 1700, beyond the 1500 waited for, hence
        // exactly one.
        EXPECT_TRUE(all.starts_with("m7") || all.starts_with("m6")) << all;
        EXPECT_EQ(std::count(all.begin(), all.end(), 'm'), 1) << all;
        // Listened to only now, so that `state` holds the answer to the bang: tempo and time
        // signature as set before the boxes went.
        net.listen("t");
        net.send("t", "bang");
        const std::string state = heard();
        EXPECT_NE(state.find("t 1: float 60"), std::string::npos) << state;
        EXPECT_NE(state.find("t 2: list 3 4"), std::string::npos) << state;
        object_free(time);
        object_free(beat);
    }
}

// Only its box was gone: what others have set since stays.
TEST_F(MusicalTime, LeavesTheTransportOfAllAsItIs) {
    load_external("transport");
    itm_initclass();
    itm* const x = itm_getglobal();
    itm_pause(x);
    itm_seek(x, itm_getticks(x), 0);
    object_attr_setfloat(x, "tempo"_sym, 120);
    // Holds the state at tempo 120, which is out of date once the tempo is set to 90 below.
    _dictionary* const progress = dictionary_new();
    {
        Network net("t: transport");
        object_method(net["t"], "appendprogress"_sym, progress);
    }
    object_attr_setfloat(x, "tempo"_sym, 90);
    Network net("t: transport");
    object_method(net["t"], "takeprogress"_sym, progress);
    // 120 here would mean that the new box had written its old state over the newer one.
    EXPECT_EQ(itm_gettempo(x), 90);
    object_attr_setfloat(x, "tempo"_sym, 120);
    object_free(progress);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
