/*
 * Drives the parameter mappings end to end: a test makes dials in a patcher, maps keys or MIDI
 * sources onto them by name, sends events and compares the values that arrive. The fixture lends
 * the current patcher p, its controller and the helpers that map, turn and send. Later tests
 * change, rename, remove and undo boxes and look at what becomes of their mappings. Some reactions
 * to a range or an undo are deferred, so run_queue has to come before the result is read. Tables
 * of cases mostly start each case on a new patcher, so that nothing learnt earlier leaks into the
 * next one.
 */
#include "parameters/mapping/parameter_map.h"
#include "tests/parameters/mapping/support/maps.h"
#include "tests/support/atoms.h"
#include "zub/dictionary.h"
#include "zub/keys.h"
#include "zub/object.h"
#include "zub/systhread.h"

#include <cmath>
#include <utility>

// A key belongs to a mapping only if code and modifiers both match: the mapping is made with
// Shift, so the same code without Shift stays free. A subpatcher answers as its parent does.
TEST_F(Maps, KnowWhichKeysAreTheirs) {
    new_dial(p, {.name = "a"});
    map("2.modifiers.-2.code.key", "a");
    _jpatcher* const inner = new_subpatcher(p);
    const struct {
        long code, modifiers, mapped;
    } cases[] = {{-2, MODIFIER_SHIFT, 1}, {-2, 0, 0}, {-3, MODIFIER_SHIFT, 0}, {-4, 0, 0}};
    for (const auto& c : cases) {
        const keyrecord key{0, 0, c.modifiers, c.code};
        for (_jpatcher* const each : {p, inner}) // whichever window has the keys
            EXPECT_EQ(parameter_map_iskeymapped(each, &key), c.mapped)
                << c.code << " " << c.modifiers << (each == inner ? " inside" : "");
    }
    // This is a copy taken while the mapping is on, and it still finds the mapping after it has
    // been switched off.
    const _parameter_mapinfo m = parameter_map_getmaps(table(), "key"_sym)[0];
    const keyrecord key{0, 0, MODIFIER_SHIFT, -2};
    // Off comes first, so the second round also shows that the mapping can be switched on again.
    for (const long on : {0, 1}) { // one that is off leaves the key to the editor
        EXPECT_EQ(parameter_map_doactive(table(), &m, on), 0);
        EXPECT_EQ(parameter_map_iskeymapped(p, &key), on);
    }
}

// The seven bits become a fraction of 127 that is laid over the range of the mapping, which may
// run downwards: with 60..20, value 0 gives 60 and 127 gives 20. With 4 steps, 60 / 127 is about
// 0.47, the nearest quarter is 0.5, and that gives 50. An exponent of -3 would make 1 / 127
// enormous, so the result is held at the end of the range.
TEST_F(Maps, TurnValuesOfControllersIntoThoseOfTheirParameter) {
    dial* const a = new_dial(p, {.name = "level", .min = 0, .max = 100});
    const struct {
        _parameter_mapinfo m;
        int value;
        double result;
    } cases[] = {
        {{.min = 0, .max = 100}, 127, 100},
        {{.min = 0, .max = 100}, 0, 0},
        {{.min = 20, .max = 60}, 127, 60},
        {{.min = 60, .max = 20}, 127, 20},
        {{.min = 60, .max = 20}, 0, 60},
        {{.min = 0, .max = 127, .exponent = 2}, 64, 127 * std::pow(64 / 127., 2)},
        {{.min = 0, .max = 100, .steps = 1}, 1, 100}, // on or off
        {{.min = 0, .max = 100, .steps = 1}, 0, 0},
        {{.min = 0, .max = 100, .steps = 4}, 60, 50},
        {{.min = 0, .max = 100, .exponent = 2, .steps = 4}, 60, 25},
        {{.min = 0, .max = 100, .exponent = -3}, 1, 100}, // never beyond its end
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // No case expects 33, so the value checked below must have come from the controller and
        // not from the case before.
        turn(a, 33);
        map("7.ctrl.0.chan.midi", "level", c.m);
        EXPECT_EQ(send_controller(7, c.value), 1);
        EXPECT_NEAR(a->value, c.result, 1e-9);
    }
    const double before = a->value;
    EXPECT_EQ(send_controller(7, 20, 1), 0); // another channel
    // 16 and 0 have the same low four bits, so a channel cut down to four bits would be mistaken
    // for the mapped one.
    EXPECT_EQ(send_controller(7, 20, 16, 2), 0);
    EXPECT_EQ(a->value, before);
}

// What a press does depends on the trigger and on where the parameter stands. Without a trigger it
// goes to the far end: 4 of 0..10 goes to 10, while 5, already half way, goes to 0, and releases
// change nothing. Momentary follows press and release. Cycle moves an integer by one towards max
// and wraps, so 1..3 goes from 2 to 3 to 1, and 3..1 goes from 2 to 1 to 3. A float has no next
// value and goes to the end. Retrigger sends the present value once more.
TEST_F(Maps, LetPressesSwitchStepAndRepeat) {
    struct step {
        bool down;
        double result;
    };
    const struct {
        long type;
        _parameter_mapinfo m;
        double from;
        std::vector<step> steps;
    } cases[] = {
        {PARAMETER_TYPE_FLOAT, {.min = 0, .max = 10}, 4, {{true, 10}, {false, 10}, {true, 0}}},
        {PARAMETER_TYPE_FLOAT, {.min = 0, .max = 10}, 5, {{true, 0}}}, // half way
        {PARAMETER_TYPE_FLOAT,
         {.min = 2, .max = 8, .trigger = TRIGGER_MOMENTARY},
         5,
         {{true, 8}, {false, 2}}},
        {PARAMETER_TYPE_INT,
         {.min = 1, .max = 3, .trigger = TRIGGER_CYCLE},
         2,
         {{true, 3}, {false, 3}, {true, 1}, {true, 2}}},
        {PARAMETER_TYPE_INT,
         {.min = 3, .max = 1, .trigger = TRIGGER_CYCLE},
         2,
         {{true, 1}, {true, 3}}},
        {PARAMETER_TYPE_FLOAT, {.min = 0, .max = 10, .trigger = TRIGGER_CYCLE}, 1, {{true, 10}}},
        {PARAMETER_TYPE_FLOAT, {.max = 10, .trigger = TRIGGER_RETRIGGER}, 6, {{true, 6}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        // p already holds the new patcher when the old one is freed, so it doesn't point at a dead
        // one in between.
        object_free(std::exchange(p, new_patcher()));
        dial* const a = new_dial(p, {.name = "pad", .type = c.type, .min = 0, .max = 10});
        turn(a, c.from);
        map("0.modifiers.-2.code.key", "pad", c.m);
        map("60.note.3.chan.midi", "pad", c.m);
        // Keys go first and notes second, with a saving in between, so each case runs both before
        // and after the parameter has its number.
        for (const bool keys : {true, false}) {
            if (!keys) // parameters have numbers from the first saving on
                param_hub_gatherandswap(hub(p));
            // The key round has left the dial at its last result; the notes have to start from the
            // same place.
            turn(a, c.from);
            for (const step& each : c.steps) {
                // For a retrigger the value stays the same, so only the count of arrivals can show
                // that something was sent.
                const long arrived = a->arrived;
                keys ? send_key(-2, each.down) : send_midi(each.down, 60, 100, 3);
                EXPECT_EQ(a->value, each.result);
                if (c.m.trigger == TRIGGER_RETRIGGER) {
                    EXPECT_EQ(a->arrived, arrived + 1); // once more
                }
            }
        }
    }
}

// They are up again at once, and so are switches that a patch turns back.
TEST_F(Maps, PressButtonsEachTime) {
    dial* const button = new_dial(p, {.name = "start", .type = PARAMETER_TYPE_ENUM});
    // The patch puts the dial back to 0 as soon as a value arrives. The next press has to start
    // from this 0 and not from the value that was last sent, or it would switch off and the button
    // would seem dead every other time.
    button->react = new std::function<void(double)>([=](double) { button->value = 0; });
    map("0.modifiers.-2.code.key", "start");
    map("64.ctrl.0.chan.midi", "start");
    for (const bool saved : {false, true}) {
        SCOPED_TRACE(saved);
        if (saved)
            param_hub_gatherandswap(hub(p));
        // Each kind comes twice in a row. The second 127 of the controller follows the first with
        // no 0 between them and must still count as a press.
        for (const bool keys : {true, true, false, false}) { // a pedal that tells no release
            const long before = button->arrived;
            if (keys) {
                send_key(-2, true);
                send_key(-2, false);
            } else {
                send_controller(64, 127);
            }
            // One arrival for press and release together: the release of a key must not send
            // anything by itself.
            EXPECT_EQ(button->arrived, before + 1);
            EXPECT_EQ(parameter(button)->automation.value, 0); // as snapshots keep it
        }
    }
}

// The keyboard sends it again and again.
TEST_F(Maps, SwitchOnceWhileAKeyIsHeld) {
    const dial* const a = new_dial(p, {.name = "beat", .min = 0, .max = 1});
    map("0.modifiers.-2.code.key", "beat", {.max = 1});
    keyrecord key{' ', -1, 0, -2};
    // Talks to the key source directly, to be able to repeat "key" without a "keyup" in between.
    const auto hear = [&](symbol* message) {
        object_method(parameter_map_global_getsource("key"_sym)->source, "notify"_sym, nullptr,
                      message, nullptr, &key);
        return a->value.load();
    };
    // The first "key" of a row switches and the two repeats must not, or the values would run 1,
    // 0, 1. The "keyup" leaves the value alone but ends the hold, so the next row switches back to
    // 0.
    for (const double value : {1, 0}) {
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(hear("key"_sym), value);
        EXPECT_EQ(hear("keyup"_sym), value);
    }
}

// On some keyboards "#" needs no Shift and "7" does.
TEST_F(Maps, TellKeysApartOnEveryKeyboard) {
    const std::pair<const char*, long> keys[] = {
        {"#", 0}, {"3", 0}, {"/", MODIFIER_SHIFT}, {"&", 0}, {"7", MODIFIER_SHIFT}};
    const _parameter_map_source* const source = parameter_map_global_getsource("key"_sym);
    std::vector<dial*> dials;
    for (const auto& [name, modifiers] : keys) {
        dials.push_back(new_dial(p, {.name = name, .min = 0, .max = 1}));
        // The mapping is made from the typed name, so "#" is stored as Shift with the key of "3",
        // although the event below brings "#" without Shift.
        map(source->setreadablename(source->source, gensym(name))->name, name,
            {.max = 1, .trigger = TRIGGER_MOMENTARY});
    }
    for (const auto& [name, modifiers] : keys) {
        SCOPED_TRACE(name);
        // The character is given as such together with the modifiers this keyboard needed for it,
        // and the character has to decide.
        keyrecord key{*name, -1, modifiers, *name};
        EXPECT_TRUE(parameter_map_iskeymapped(p, &key));
        for (symbol* const message : {"key"_sym, "keyup"_sym}) {
            object_method(source->source, "notify"_sym, nullptr, message, nullptr, &key);
            // Each dial is checked, so a key that also reaches a neighbour, such as "#" reaching
            // "3", is noticed. The names are compared as pointers, which works because both come
            // from the same table.
            for (size_t i = 0; i < dials.size(); ++i)
                EXPECT_EQ(dials[i]->value, message == "key"_sym && name == keys[i].first ? 1. : 0.);
        }
    }
}

// The value tells a number of notches, coded by mode: 65 is one up and 63 one down around 64, 15
// is one down around 16, and 127 is one down in two's complement. Quick turns count for more: 1,
// 2, 3 and 6 notches move by 1, 4, 8 and 20 units, and 7 are ignored. The unit depends on the
// width of the range: 0.01 for 1, 0.1 for 10 and 20, 1 for 21 and 127. So 3 notches on 0..1 lead
// from 0.5 to 0.58.
TEST_F(Maps, FollowKnobsThatSayHowFarTheyWereTurned) {
    const struct {
        int mode;
        long type;
        _parameter_mapinfo m;
        double from;
        int value;
        double result;
    } cases[] = {
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 65, 11},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 67, 18},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 64, 10}, // not turned
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 10}, 5, 65, 5.1},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 20}, 5, 65, 5.1},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 21}, 5, 65, 6},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 1}, 0.5, 67, 0.58},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 70, 30}, // as far as they go
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 71, 10},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.min = 7, .max = 7}, 10, 65, 7},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 127}, 2, 58, 0}, // at its end
        {RELATIVE_TWOSCOMPLEMENT, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 127, 9},
        {RELATIVE_TWOSCOMPLEMENT, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 2, 14},
        {RELATIVE_TWOSCOMPLEMENT, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 60, 10},
        {RELATIVE_OFFSET16, PARAMETER_TYPE_FLOAT, {.max = 127}, 10, 15, 9},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.min = 127, .max = 0}, 10, 65, 9},
        // Each turn leads to another value, where values are few or crowded at one end.
        {RELATIVE_OFFSET64, PARAMETER_TYPE_INT, {.max = 10}, 5, 65, 6},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_INT, {.max = 10}, 5, 63, 4},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_INT, {.max = 127, .exponent = 3}, 0, 65, 1},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 100, .steps = 4}, 50, 65, 75},
        {RELATIVE_OFFSET64, PARAMETER_TYPE_FLOAT, {.max = 100, .steps = 1}, 100, 63, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        object_free(std::exchange(p, new_patcher()));
        dial* const a = new_dial(p, {.name = "knob", .type = c.type, .min = 0, .max = 127});
        // The cases are constant, so the mode goes into a copy.
        _parameter_mapinfo m = c.m;
        m.relative = c.mode;
        map("1.ctrl.0.chan.midi", "knob", m);
        turn(a, c.from);
        send_controller(1, c.value);
        EXPECT_NEAR(a->value, c.result, 1e-6);
    }
}

// A fader that stands elsewhere doesn't make the parameter jump.
TEST_F(Maps, PickUpTheParameterWhereItIs) {
    const struct {
        long type;
        _parameter_mapinfo m;
    } cases[] = {
        {PARAMETER_TYPE_FLOAT, {.max = 127}},
        {PARAMETER_TYPE_FLOAT, {.min = 127, .max = 0}},
        {PARAMETER_TYPE_FLOAT, {.max = 127, .exponent = 2.5}},
        {PARAMETER_TYPE_INT, {.max = 10}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        object_free(std::exchange(p, new_patcher()));
        dial* const a = new_dial(p, {.name = "fader", .type = c.type, .min = 0, .max = 127});
        _parameter_mapinfo m = c.m;
        // The value that the mapping gives for a place of the fader, rounded for integers as the
        // parameter does it: with 0..10, place 60 is 4.72 and becomes 5.
        const auto given = [&](int value) {
            const double x = parameter_map_default_mapping(&m, value / 127.);
            return c.type == PARAMETER_TYPE_INT ? std::round(x) : x;
        };
        const double start = given(60);
        // The dial stands where the fader would put it at 60, so 60 is the place the fader has to
        // pass before it is followed.
        turn(a, start);
        m.pickup = PICKUP_ON;
        map("2.ctrl.0.chan.midi", "fader", m);
        for (const int value :
             {100, 120, 90}) { // also the first one, before which nothing is known
            send_controller(2, value);
            EXPECT_EQ(a->value, start);
        }
        // From 90 to 40 the fader passes 60 and picks the parameter up. From then on each value is
        // followed, also the leap from 41 to 80.
        for (const int value : {40, 41, 80, 30, 31}) {
            send_controller(2, value);
            EXPECT_NEAR(a->value, given(value), 1e-6) << value;
        }
        turn(a, start); // somebody moves it away
        // The fader goes from 31 to 20 and doesn't pass 60, where the parameter stands again, so
        // it has to wait anew.
        send_controller(2, 20);
        EXPECT_EQ(a->value, start);
    }
}

// A fader may be moved while nothing follows it: then the parameter waits for it once more.
TEST_F(Maps, KnowWhereTheFaderStandsWhenTheyComeBack) {
    // The second number is what one step of the controller adds to a parameter of 0..127. The
    // 14-bit source counts to 16383 and a step of its upper half is 128 of these, about 0.992 in
    // the end.
    const std::pair<const char*, double> sources[] = {{"2.ctrl.0.chan.midi", 1},
                                                      {"2.ctrl14.0.chan.midi", 127 * 128 / 16383.}};
    for (const auto& [source, unit] : sources)
        for (const bool removed : {false, true})
            for (const bool moved : {false, true}) {
                SCOPED_TRACE(std::string(source) + (removed ? " removed" : " off") +
                             (moved ? " moved" : ""));
                object_free(std::exchange(p, new_patcher()));
                // The controller belongs to a patcher, so it has to be fetched again for the new
                // one.
                controller = jpatcher_get_controller(p);
                const dial* a = new_dial(p, {.name = "a", .id = "a"});
                map(source, "a", {.max = 127, .pickup = PICKUP_ON});
                const auto move_to = [](int value) {
                    send_controller(2, value);
                    // For the plain controller nothing is mapped to this number; the 14-bit one is
                    // complete only with it.
                    send_controller(2 + 32, 0); // the lower half
                };
                // This way the fader has picked up the parameter before the mapping goes away, as
                // the next line makes sure.
                for (const int value : {1, 0, 61})
                    move_to(value);
                ASSERT_NEAR(a->value, 61 * unit, 1e-6);
                const atom box = object_atom((void*)a);
                const _parameter_mapinfo m = parameter_map_getmaps(table(), "midi"_sym)[0];
                removed ? jpatchercontroller_removeobjects(controller, 1, &box)
                        : parameter_map_doactive(table(), &m, 0);
                if (moved)
                    move_to(120);
                removed ? jpatchercontroller_undo(controller)
                        : parameter_map_doactive(table(), &m, 1);
                run_queue();
                // After an undo the box may be another object, so the old pointer is not used any
                // longer.
                a = (const dial*)jpatcher_getboxfromid(p, "a"_sym);
                ASSERT_NEAR(a->value, 61 * unit, 1e-6);
                // If the fader went to 120 meanwhile, the step to 119 doesn't pass 61 and the
                // parameter stays. A mapping that still believed in 61 would make it jump to 119.
                // If the fader wasn't moved, 62 is simply the next value and is followed at once.
                move_to(moved ? 119 : 62);
                EXPECT_NEAR(a->value, (moved ? 61 : 62) * unit, 1e-6);
            }
}

// One fader, three parameters: c follows from the first value on, b once the fader passes 64 on
// its way from 40 to 65, and a once it passes 100 from 90 to 101. At 50 all of them follow, so
// those picked up stay so.
TEST_F(Maps, LetEachParameterWaitForItself) {
    const dial* dials[3];
    const struct {
        const char* name;
        double start;
        int32_t pickup;
    } all[] = {{"a", 100, PICKUP_ON}, {"b", 64, PICKUP_ON}, {"c", 10, PICKUP_OFF}};
    for (const auto& each : all) {
        dial* const made = new_dial(p, {.name = each.name});
        dials[&each - all] = made;
        turn(made, each.start);
        map("2.ctrl.0.chan.midi", each.name, {.max = 127, .pickup = each.pickup});
    }
    const struct {
        int fader;
        double values[3];
    } steps[] = {{20, {100, 64, 20}}, {40, {100, 64, 40}},    {65, {100, 65, 65}},
                 {90, {100, 90, 90}}, {101, {101, 101, 101}}, {50, {50, 50, 50}}};
    for (const auto& step : steps) {
        send_controller(2, step.fader);
        // The loop takes references to the elements, as their addresses give the index into the
        // expected values.
        for (const dial* const& each : dials)
            EXPECT_EQ(each->value, step.values[&each - dials]) << step.fader;
    }
}

// Scaled pickup neither jumps nor waits: the parameter moves in the direction of the fader, and
// the two come closer until they meet. Here the parameter starts at 1 and the fader at 25 / 127,
// about 0.2.
TEST_F(Maps, LeadTheParameterToTheFaderWhenScaled) {
    dial* const a = new_dial(p, {.name = "fader", .min = 0, .max = 1});
    turn(a, 1);
    map("2.ctrl.0.chan.midi", "fader", {.pickup = PICKUP_SCALE});
    send_controller(2, 25);
    EXPECT_EQ(a->value, 1); // it only tells where it stands
    double before = 1;
    for (int value = 24; value > 0; --value) { // down, from far below
        send_controller(2, value);
        EXPECT_LE(a->value, before);
        // The parameter may come down as far as the fader but not fall below it.
        EXPECT_GE(a->value, value / 127.);
        before = a->value;
    }
    EXPECT_LT(before, 0.5);
    turn(a, 0);
    send_controller(2, 60);
    send_controller(2, 50); // down again, but it can't go lower
    EXPECT_GE(a->value, 0);
    // Away from the parameter they lead it on, a little at a time.
    const struct {
        double place;
        int first, second;
        double least, most;
    } cases[] = {{0.2, 100, 90, 0.19, 0.1999}, {0.8, 20, 30, 0.8001, 0.81}};
    for (const auto& each : cases) {
        // The fader is placed first and the parameter second, because the fader's way there could
        // move the parameter. Then 100 to 90, about 0.08 of the range, lowers it from 0.2 by less
        // than 0.01.
        send_controller(2, each.first);
        turn(a, each.place);
        send_controller(2, each.second);
        EXPECT_GT(a->value, each.least);
        EXPECT_LT(a->value, each.most);
    }
}

TEST_F(Maps, SetAllParametersOfASource) {
    dial *const a = new_dial(p, {.name = "a"}), *const b = new_dial(p, {.name = "b"}),
                *const off = new_dial(p, {.name = "off"});
    for (const char* name : {"a", "b"})
        map("bend.0.chan.2.port.midi", name, {.max = 16383});
    map("bend.0.chan.2.port.midi", "off", {.active = 0});
    // The two data bytes make 2 * 128 + 5 = 261 of 16383. The answer is 1 although two parameters
    // took the value.
    EXPECT_EQ(send_midi(6, 5, 2, 0, 2), 1);
    EXPECT_EQ(a->value, 127); // its own limit
    object_attr_setfloat(parameter(a), "parameter_mmax"_sym, 20000);
    EXPECT_EQ(send_midi(6, 5, 2, 0, 2), 1);
    // The mapping still runs to 16383, so 261 arrives unchanged now that the parameter allows it.
    // b keeps its limit of 127.
    EXPECT_EQ(a->value, 2 * 128 + 5);
    EXPECT_EQ(b->value, 127);
    EXPECT_EQ(off->arrived, 0);
}

// What a patch does when it gets a value may concern the mapping that brought it.
TEST_F(Maps, BearPatchesThatChangeThem) {
    dial *const a = new_dial(p, {.name = "a"}), *const b = new_dial(p, {.name = "b"});
    for (const char* name : {"a", "b"})
        map("7.ctrl.0.chan.midi", name, {.max = 127});
    _jpatcher* made = nullptr;
    // While the value is being handed out, this changes the range, deletes the very mapping that
    // is at work and makes another patcher. The mapping of b, from the same source, must still get
    // its 100.
    a->react = new std::function<void(double)>([&](double) {
        atom range[] = {{ATYPE_FLOAT, {.as_float = 0}}, {ATYPE_FLOAT, {.as_float = 50}}};
        object_attr_setvalueof(parameter(a), "parameter_range"_sym, 2, range);
        parameter_map_dodeletemap_forsource(table(), "midi"_sym, "a"_sym);
        made = new_patcher();
        new_dial(made, {.name = "c"});
        map("7.ctrl.0.chan.midi", "c");
    });
    EXPECT_EQ(send_controller(7, 100), 1);
    EXPECT_EQ(b->value, 100);
    ASSERT_NE(made, nullptr);
    EXPECT_EQ(parameter_map_ismapped(p, "midi"_sym, "a"_sym), 0);

    // This time the whole patcher goes away during the delivery, and last, in the other patcher,
    // must still be reached.
    b->react = new std::function<void(double)>([&](double) { object_free(p); });
    dial* const last = new_dial(made, {.name = "last"});
    _jpatcher* const first = std::exchange(p, made);
    map("7.ctrl.0.chan.midi", "last", {.max = 127});
    // p is captured by reference, so it has to point at the first patcher again before the
    // controller is sent.
    p = first;
    send_controller(7, 10);
    EXPECT_EQ(last->value, 10);
}

TEST_F(Maps, FollowTheirParameters) {
    dial* const a = new_dial(p, {.name = "a", .min = 0, .max = 100});
    new_dial(p, {.name = "b", .min = 0, .max = 100});
    map("1.ctrl.0.chan.midi", "a", {.min = 80, .max = 20});
    map("0.modifiers.-2.code.key", "a", {.min = 10, .max = 20});
    map("2.ctrl.0.chan.midi", "b", {.max = 100});

    // A copy takes another name, and no mapping.
    EXPECT_EQ(name(new_dial(p, {.name = "a"})), "a[1]");
    // Both mappings of the dial go by its name and have to take the new one.
    object_attr_setsym(parameter(a), "parameter_longname"_sym, "c"_sym);
    EXPECT_EQ(maps(), "0.modifiers.-2.code.key -> c 10..20\n"
                      "1.ctrl.0.chan.midi -> c 80..20\n"
                      "2.ctrl.0.chan.midi -> b 0..100");

    // What doesn't fit takes the whole new range, upside down if it was.
    object_attr_setfloat(parameter(a), "parameter_mmin"_sym, 5);
    // With 5..50 as the new range, 80..20 no longer fits and becomes 50..5, while 10..20 fits and
    // stays.
    object_attr_setfloat(parameter(a), "parameter_mmax"_sym, 50);
    run_queue();
    EXPECT_EQ(maps(), "0.modifiers.-2.code.key -> c 10..20\n"
                      "1.ctrl.0.chan.midi -> c 50..5\n"
                      "2.ctrl.0.chan.midi -> b 0..100");
    const atom box = object_atom(a);
    // The dial takes both of its mappings along; that of b stays.
    jpatchercontroller_removeobjects(controller, 1, &box);
    EXPECT_EQ(maps(), "2.ctrl.0.chan.midi -> b 0..100");
}

// Also when nobody has had the time to look.
TEST_F(Maps, AreSavedWithinTheRangeOfNow) {
    dial* const a = new_dial(p, {.name = "a", .min = 0, .max = 100});
    map("1.ctrl.0.chan.midi", "a", {.min = 80, .max = 20});
    object_attr_setfloat(parameter(a), "parameter_mmax"_sym, 50);
    _dictionary* const d = dictionary_new();
    // The queue hasn't run yet, so saving has to fit 80..20 into 0..50 by itself, which gives
    // 50..0.
    parameter_map_appendtodictionary(p, d);
    EXPECT_NE(json(d).find(R"("min":50.0,"max":0.0)"), std::string::npos) << json(d);
    object_free(d);
    run_queue();
}

// Neither another source nor another name moves a mapping to the end of the list. Changes that are
// refused leave the list and the undo history alone.
TEST_F(Maps, StayInTheirPlace) {
    dial* const a = new_dial(p, {.name = "a"});
    for (const char* const each : {"b", "c"})
        new_dial(p, {.name = each});
    map("7.ctrl.0.chan.midi", "a");
    map("8.ctrl.0.chan.midi", "b");
    map("9.ctrl.0.chan.midi", "c");
    const auto order = [this] {
        std::string all;
        for (const _parameter_mapinfo& m : parameter_map_getmaps(table(), "all"_sym))
            all += std::string(m.dstname->name) + " ";
        return all;
    };
    map("17.ctrl.0.chan.midi", "a"); // another controller
    EXPECT_EQ(order(), "a b c ");
    object_attr_setsym(a, "_parameter_longname"_sym, "z"_sym);
    EXPECT_EQ(order(), "z b c ");
    const _parameter_mapinfo first = parameter_map_getmaps(table(), "all"_sym).front();
    _parameter_mapinfo other = first, made{};
    other.srcname = "20.ctrl.0.chan.midi"_sym;
    EXPECT_NE(parameter_map_setoptions(table(), &other), 0); // that is no option
    const long steps = jpatchercontroller_topserialnumber(controller);
    // "CC#17/1" is how the present source reads, so there is nothing to change and no undo step
    // may be added.
    EXPECT_NE(parameter_map_updatesrcdst(table(), &first, "CC#17/1"_sym, 0, &made), 0); // as it is
    EXPECT_EQ(jpatchercontroller_topserialnumber(controller), steps);
    EXPECT_EQ(order(), "z b c ");
}

// Removing a box takes its mapping away, also when the parameter sits inside a removed subpatcher,
// and undo brings both back.
TEST_F(Maps, ComeBackWithTheirBox) {
    auto* const edits = (jpatchercontroller*)controller;
    new_dial(p, {.name = "a", .id = "obj-1"});
    new_dial(new_subpatcher(p, "{}", R"({"id": "inner"})"), {.name = "b"});
    map("1.ctrl.0.chan.midi", "a", {.max = 20});
    map("2.ctrl.0.chan.midi", "b", {.max = 30});
    const std::string before = maps();
    for (const char* id : {"obj-1", "inner"}) {
        atom box;
        atom_setsym(&box, gensym(id));
        jpatchercontroller_removeobjects(controller, 1, &box);
        EXPECT_NE(maps(), before);
        // The loss of the mapping must not be an undo step of its own, or the single undo below
        // would bring back the mapping without its box.
        EXPECT_NE(jpatchercontroller_topundocategory(controller), "parameter_map"_sym);
        jpatchercontroller_undo(edits);
        run_queue();
        EXPECT_EQ(parameter_map_getmaps(table(), "midi"_sym).size(), 2u) << maps();
    }
}

// The earlier patchers stay open and the value grows each round, so a dial that was left out would
// still show the number of an earlier round.
TEST_F(Maps, ReachAllPatchersHoweverMany) {
    std::vector<dial*> dials;
    for (int value = 1; value <= 20; ++value) {
        p = new_patcher();
        dials.push_back(new_dial(p, {.name = "a"}));
        map("7.ctrl.0.chan.midi", "a", {.max = 127});
        EXPECT_EQ(send_controller(7, value), 1);
        for (const dial* const each : dials)
            ASSERT_EQ(each->value, value) << "of " << dials.size();
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
