/*
 * Follows a parameter's value between the dial that owns it, the parameter itself and what a host
 * reads. In these tests set works from the parameter's side and hands the value to the dial, while
 * turn works from the dial's side and the parameter takes the value up; x->value, liveval and the
 * automation value are then compared. A speed limit can hold a value back, so tests either call
 * pass_time before they look or set parameter_speedlim to 0. Some tests bring in a second thread,
 * to see that the sides still agree afterwards.
 */
#include "kernel/object/messagerow.h"
#include "tests/parameters/support/dial.h"
#include "tests/support/atoms.h"
#include "tests/support/listener.h"
#include "zub/timerthread.h"

#include <cmath>
#include <random>
#include <thread>

using Values = DialTest;

// Continues a list of JSON settings, hence the leading comma. std::to_string writes six decimals,
// so 1. / 3 arrives as 0.333333; the case that uses it stands at the top of its range, where a
// positive exponent changes nothing.
static std::string json_range(double exponent, long steps) {
    return ", \"parameter_exponent\": " + std::to_string(exponent) +
           ", \"parameter_steps\": " + std::to_string(steps);
}

// Real is the value as the owner has it, normalised its place from 0 to 1, and linear that same
// place laid straight on the range. The curve is real = min + (max - min) * normalised ^ exponent.
// From -100 to 100 with exponent 2, real -50 is a quarter of the way up, whose root is 0.5, so
// linear is 0.
TEST_F(Values, GoFromRealToLinearToNormalisedAndBack) {
    const struct {
        long type;
        double min, max, exponent;
        // Counts the allowed values, both ends included: 5 steps from 0 to 10 lie 2.5 apart, so
        // 7.5 is one of them. With 0 there are no steps.
        long steps;
        double real, linear, normalised;
    } cases[] = {
        {PARAMETER_TYPE_FLOAT, 0, 100, 1, 0, 40, 40, 0.4},
        {PARAMETER_TYPE_FLOAT, 0, 100, 2, 0, 25, 50, 0.5},
        {PARAMETER_TYPE_FLOAT, -100, 100, 2, 0, -50, 0, 0.5},
        {PARAMETER_TYPE_FLOAT, 20, 20000, 1. / 3, 0, 20000, 20000, 1},
        {PARAMETER_TYPE_FLOAT, 0, 100, 0, 0, 40, 40, 0.4},  // bends nothing
        {PARAMETER_TYPE_FLOAT, 0, 100, -3, 0, 40, 40, 0.4}, // the same
        {PARAMETER_TYPE_FLOAT, 7, 7, 2, 5, 7, 7, 0},        // has one value
        {PARAMETER_TYPE_FLOAT, 0, 10, 1, 2, 10, 10, 1},
        {PARAMETER_TYPE_FLOAT, 0, 10, 1, 5, 7.5, 7.5, 0.75},
        {PARAMETER_TYPE_INT, 0, 10, 1, 0, 5, 5, 0.5},
        {PARAMETER_TYPE_INT, -5, 5, 1, 0, -5, -5, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.type << ": " << c.min << " to " << c.max
                                        << ", exponent " << c.exponent << ", steps " << c.steps);
        const std::string more = json_range(c.exponent, c.steps);
        dial* const x = new_dial(
            new_patcher(), {.type = c.type, .min = c.min, .max = c.max, .more = more.c_str()});
        const param_object* const p = parameter(x);
        EXPECT_NEAR(param_object_real2linear(p, c.real), c.linear, 1e-9);
        EXPECT_NEAR(param_object_linear2real(p, c.linear), c.real, 1e-9);
        EXPECT_NEAR(param_object_real2distance(p, c.real), c.normalised, 1e-12);
        EXPECT_NEAR(param_object_distance2real(p, c.normalised), c.real, 1e-9);
        EXPECT_NEAR(param_object_clip_and_step(p, c.linear), c.linear, 1e-9);
        // Whatever goes in, the result has to be finite, also for the range from 7 to 7, where
        // dividing by the width would be dividing by 0.
        for (const double odd :
             {-1e300, 1e300, (double)INFINITY, -(double)INFINITY, (double)NAN, 0.})
            for (auto* convert :
                 {param_object_real2linear, param_object_linear2real, param_object_real2distance,
                  param_object_distance2real, param_object_clip_and_step})
                EXPECT_TRUE(std::isfinite(convert(p, odd))) << odd;
    }
}

// A whole value goes along the curve and back, and has to be rounded to itself and not to a
// neighbour. All 128 values from 127 down to 0 are tried on three curves; the first that strays
// ends the test.
TEST_F(Values, StayWholeOnACurve) {
    for (const double exponent : {1., 2., 0.5}) {
        SCOPED_TRACE(exponent);
        const std::string more = json_range(exponent, 0);
        dial* const x = new_dial(new_patcher(), {.type = PARAMETER_TYPE_INT, .more = more.c_str()});
        for (int value = 127; value >= 0; --value) {
            set(x, value);
            pass_time(2);
            ASSERT_EQ(x->value, value);
        }
        // A setting that still allows the value is no reason to hand it over once more.
        set(x, 10);
        pass_time(2);
        // Comparing x->value alone would not show that 10 had been handed over a second time, so
        // the count of arrivals is kept.
        const long arrived = x->arrived;
        object_attr_setlong(parameter(x), "parameter_steps"_sym, 0);
        atom range[] = {{ATYPE_LONG, {.as_long = 0}}, {ATYPE_LONG, {.as_long = 100}}};
        object_attr_setvalueof(parameter(x), "parameter_range"_sym, 2, range);
        pass_time(2);
        EXPECT_EQ(x->value, 10);
        EXPECT_EQ(x->arrived, arrived);
        double automated = 0;
        object_parameter_value_get(x, PARAMETER_AUTOMATION, PARAMETER_FORM_REAL, &automated);
        EXPECT_NEAR(automated, 10, 1e-9);
    }
}

TEST_F(Values, AreSteppedToTheNearestAllowedOne) {
    _jpatcher* const patcher = new_patcher();
    const param_object* const p =
        parameter(new_dial(patcher, {.min = 0, .max = 10, .more = ", \"parameter_steps\": 2"}));
    // Two steps leave just the ends of the range, and the exact middle goes up: 4.9 becomes 0, 5
    // becomes 10.
    EXPECT_EQ(param_object_clip_and_step(p, 4.9), 0);
    EXPECT_EQ(param_object_clip_and_step(p, 5), 10);

    param_object* const e = parameter(
        new_dial(patcher, {.type = PARAMETER_TYPE_ENUM,
                           .more = ", \"parameter_enum\": [\"a\", \"b\", \"c\", \"d\"]"}));
    // An enumeration isn't rounded by clip_and_step but when its value is set: 2.4 passes
    // unchanged and then becomes item 2. Four items end at index 3, so item 2 lies at 2 / 3.
    EXPECT_EQ(param_object_clip_and_step(e, 2.4), 2.4);
    EXPECT_EQ(param_object_parameter_do_liveval_set(e, 2.4), 2);
    EXPECT_DOUBLE_EQ(param_object_real2distance(e, 2), 2. / 3);
}

// The usual limit lets one value through per millisecond. 10 is handed over at once, 11 is
// replaced by 12 during the wait, and 12 follows a millisecond after 10. The owner misses the one
// in between but gets the last.
TEST_F(Values, ReachTheOwnerNoFasterThanItWants) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher);
    x->heard = new std::vector<std::string>;
    const auto at = [](const char* value, double time) {
        char line[64];
        snprintf(line, sizeof(line), "%s at %.1f", value, time);
        return std::string(line);
    };
    // Set at 0, 0.4 and 0.8 ms. A machine that rests meanwhile runs all clocks late and at once.
    std::vector<std::string> expected;
    // Before the first try heard and expected are both empty and so equal, which is why tries == 0
    // has to let it in.
    for (int tries = 0; tries < 100 && (tries == 0 || *x->heard != expected); ++tries) {
        pass_time(5); // the time that making it took, and what an earlier try left
        x->heard->clear();
        // Static, so that the lambda below can use it without a capture. One that captures nothing
        // can be turned into a plain function pointer by the + in front of it, and then be cast to
        // method.
        static double next;
        next = 10;
        struct clock* clocks[3];
        const double start = now() + 1;
        for (int i = 0; i < 3; ++i) {
            clocks[i] = clock_new(
                x, (method) + [](dial* d) { set(d, next++); });
            clock_fset(clocks[i], start + 0.4 * i);
        }
        // The first step stops 0.1 ms short of the start and 29 steps of a tenth follow, 3.8 ms
        // altogether. The second value is due 2 ms from here.
        for (int i = 0; i < 30; ++i)
            pass_time(i ? 0.1 : 0.9);
        expected = {at("10", start), at("12", start + 1)};
        for (struct clock* c : clocks)
            freeobject(c);
    }
    EXPECT_EQ(*x->heard, expected);
}

TEST_F(Values, IgnoreWhatTheOwnerSetsWhileItGetsOne) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher);
    std::vector<long> answers;
    // Runs inside the handing over of 5. Were its set let through, the dial would be called again
    // from within its own call; it is refused with KERR_GENERIC instead. A single answer shows
    // that the dial was called once.
    x->react = new std::function<void(double)>([&](double) { answers.push_back(set(x, 99)); });
    set(x, 5);
    EXPECT_EQ(answers, std::vector<long>{KERR_GENERIC});
    EXPECT_EQ(x->value, 5);
    EXPECT_EQ(parameter(x)->liveval, 5);
}

TEST_F(Values, FollowTheOwnerWithoutTellingIt) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.max = 100, .more = ", \"parameter_exponent\": 2."});
    x->heard = new std::vector<std::string>;
    turn(x, 25);
    EXPECT_EQ(x->heard->size(), 0u);
    double value;
    // The value is returned as well as written through the pointer. 25 of 100 is a quarter, and
    // with exponent 2 its root is 0.5, thus linear 50.
    EXPECT_EQ(object_parameter_value_get(x, PARAMETER_CURRENT, PARAMETER_FORM_LINEAR, &value), 50);
    EXPECT_EQ(object_parameter_value_get(x, PARAMETER_CURRENT, PARAMETER_FORM_REAL, &value), 25);
    EXPECT_EQ(object_parameter_value_get(x, PARAMETER_CURRENT, PARAMETER_FORM_NORMALISED, &value),
              0.5);
    EXPECT_EQ(object_parameter_value_get(x, PARAMETER_AUTOMATION, PARAMETER_FORM_REAL, &value), 25);
}

TEST_F(Values, OfAWholeRangeAreRounded) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.type = PARAMETER_TYPE_INT, .max = 10});
    double normalised = 0.5, real = 0;
    EXPECT_EQ(object_parameter_value_set(x, PARAMETER_SET_NORMALISED, &normalised, &real, 0), 0);
    EXPECT_EQ(x->value, 5);
    EXPECT_EQ(real, 5);
    // Cleared first, so that the 0.5 below has to come from the call: with PARAMETER_READ
    // normalised is filled in rather than used, and the dial keeps its 5.
    normalised = real = 0;
    EXPECT_EQ(object_parameter_value_set(x, PARAMETER_READ, &normalised, &real, 0), 0);
    EXPECT_EQ(normalised, 0.5);
    EXPECT_EQ(x->value, 5);
}

TEST_F(Values, OfAnEnumerationAreSetByTheNamesOfItsItems) {
    _jpatcher* const patcher = new_patcher();
    // The third item is named with a digit. As a symbol, 7 is looked up as a name and means item
    // 2; a number is taken as an index, so 1 means "Low pass".
    dial* const x = new_dial(patcher, {.type = PARAMETER_TYPE_ENUM,
                                       .more = R"(, "parameter_enum": ["off", "Low pass", "7"])"});
    const struct {
        std::vector<atom> typed;
        double value;
    } cases[] = {
        {{symbol_atom("Low"), symbol_atom("pass")}, 1}, // as it comes from a text field
        {{symbol_atom("OFF")}, 0},
        {{symbol_atom("7")}, 2},
        {{long_atom(1)}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(describe(c.typed));
        std::vector<atom> typed = c.typed;
        object_attr_setvalueof(x, "_parameter_initial"_sym, (long)typed.size(), typed.data());
        // The dial is first moved to an item other than the expected one, 0 where 2 is expected
        // and 2 otherwise, or a restore that did nothing would pass.
        for (const char* const restore : {"backtodefault", "quicksetup"}) {
            set(x, c.value == 2 ? 0 : 2);
            pass_time(5);
            object_method(hub(patcher), gensym(restore));
            pass_time(5);
            EXPECT_EQ(x->value, c.value) << restore;
        }
        set(x, c.value == 2 ? 0 : 2);
        pass_time(5);
        object_attr_setvalueof(x, "valueof"_sym, (long)typed.size(), typed.data());
        pass_time(5);
        EXPECT_EQ(x->value, c.value);
    }
    atom none = symbol_atom("high"); // which is no item
    void* const value = object_attr_get(x, "valueof"_sym);
    // parameter_maxval is the value itself. Both it and the initial value keep item 1 when given a
    // name that no item has, rather than going to 0 or to some index outside the list.
    for (const char* const setting : {"parameter_initial", "parameter_maxval"}) {
        object_attr_setlong(value, gensym(setting), 1);
        pass_time(5);
        object_attr_setvalueof(value, gensym(setting), 1, &none);
        pass_time(5);
        EXPECT_EQ(object_attr_getlong(value, gensym(setting)), 1) << setting;
    }
}

// Two dials that set each other, one from each thread. PARAMETERS_SECONDS lets it run longer.
TEST_F(Values, SetEachOtherFromTwoThreads) {
    _jpatcher* const patcher = new_patcher();
    dial *a = new_dial(patcher, {.name = "a"}), *b = new_dial(patcher, {.name = "b"});
    for (dial* x : {a, b})
        object_attr_setfloat(parameter(x), "parameter_speedlim"_sym, 0);
    // Each dial passes its value on to the other. This comes to an end because a dial refuses to
    // be set while it is being handed a value.
    a->react = new std::function<void(double)>([b](double value) { set(b, value); });
    b->react = new std::function<void(double)>([a](double value) { set(a, value); });
    const char* const asked = getenv("PARAMETERS_SECONDS");
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::milliseconds(asked ? atol(asked) * 1000 : 500);
    std::atomic<long> rounds{0};
    const auto work = [&](dial* x, double first) {
        while (std::chrono::steady_clock::now() < end)
            for (int i = 0; i < 100; ++i, ++rounds)
                set(x, first + i % 50);
    };
    std::thread other(work, b, 60);
    work(a, 0);
    // The other thread has to be through before the queue is run, or it could add to it afterwards
    // and disturb the last comparison.
    other.join();
    run_queue();
    EXPECT_GT(rounds, 100);
    set(a, 17); // and in the end they agree
    EXPECT_EQ(a->value, 17);
    EXPECT_EQ(b->value, 17);
    EXPECT_EQ(parameter(a)->liveval, 17);
    EXPECT_EQ(parameter(b)->liveval, 17);
}

TEST_F(Values, ReachAnOwnerThatJustReportsItsOwn) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher);
    object_attr_setfloat(parameter(x), "parameter_speedlim"_sym, 0);
    std::function<void()> react; // once, when the dial tells that it has changed
    Listener listener([&](symbol* message, void*, void*) {
        // std::exchange empties react before running it, so that a further attr_modified caused by
        // the set inside doesn't start it again.
        if (message == "attr_modified"_sym && react)
            std::exchange(react, {})();
    });
    listener.attach(x);
    for (double value : {40., 10.}) { // also the one that it reports
        SCOPED_TRACE(value);
        // The set comes from another thread while turn is still under way here, and join waits for
        // it. So turn must not hold a lock that set needs while it notifies, or both would wait
        // for good.
        react = [&] { std::thread([&] { set(x, value); }).join(); };
        const long before = x->arrived;
        turn(x, 10);
        EXPECT_FALSE(react);
        // The other thread's value came later than the 10 being reported, so it stands. It has to
        // arrive exactly once, even when it is 10 as well.
        EXPECT_EQ(x->value, value);
        EXPECT_EQ(parameter(x)->liveval, value);
        EXPECT_EQ(x->arrived, before + 1);
        set(x, 20);
    }
}

// Whoever comes last: the owner, its parameter and what a host reads agree once all is quiet.
TEST_F(Values, AgreeAfterTwoThreadsHaveSetThem) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.max = 1e9});
    object_attr_setfloat(parameter(x), "parameter_speedlim"_sym, 0);
    // These keep the threads in step: round lets the other one start, done says that it has
    // finished. Within a round both set at the same time; between rounds neither does, and the
    // values can be compared.
    std::atomic<long> round{0}, done{0};
    const char* const asked = getenv("PARAMETERS_SECONDS");
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::milliseconds(asked ? atol(asked) * 1000 : 300);
    std::thread other([&] {
        for (long i = 1;; ++i) {
            while (round < i)
                std::this_thread::yield();
            if (round > i) // the end
                return;
            // One to three values; the counts of the two threads go through all nine pairs in nine
            // rounds. In round 5 this thread sets 20, 21 and 22 while the main one turns the dial
            // to 5e8 + 20 and 5e8 + 21.
            for (int k = 0; k < i % 3 + 1; ++k)
                set(x, (double)(4 * i + k));
            done = i;
        }
    });
    long disagreed = 0, i = 0;
    while (std::chrono::steady_clock::now() < end && !disagreed) {
        round = ++i;
        for (int k = 0; k < i / 3 % 3 + 1; ++k)
            i % 2 ? turn(x, 5e8 + (double)(4 * i + k)) : (void)set(x, 5e8 + (double)(4 * i + k));
        while (done < i)
            std::this_thread::yield();
        const param_object* const p = parameter(x);
        if (x->value != p->liveval || p->automation.value != p->liveval)
            run_queue(); // more went to and fro than one thread may push in a row
        disagreed += x->value != p->liveval || p->automation.value != p->liveval;
    }
    EXPECT_EQ(disagreed, 0) << "in round " << i << ": " << x->value << ", "
                            << (double)parameter(x)->liveval << " and "
                            << (double)parameter(x)->automation.value;
    // The other thread has done round i and waits for i + 1. A jump past that is its sign to end;
    // i + 1 would make it set values once more and then wait on.
    round = i + 2;
    other.join();
}

// As plug-ins do that show and keep the value themselves.
TEST_F(Values, AreAskedForAndSetByTheirObjects) {
    _jpatcher* const patcher = new_patcher();
    dial* const x =
        new_dial(patcher, {.name = "a", .max = 100, .more = ", \"parameter_exponent\": 2."});
    set(x, 25);
    // The atoms are allocated by the call and are the caller's to free. In the text a letter gives
    // the type: f for a float, l for a whole number, s for a symbol, thus "sa" for the name a.
    const auto info = [=](long code) {
        long count = 0;
        atom* atoms = nullptr;
        object_parameter_getinfo(x, code, &count, &atoms);
        const std::string text = describe(count, atoms);
        sysmem_freeptr(atoms);
        return text;
    };
    EXPECT_EQ(info(PARAMETER_INFO_REAL), "f25");
    EXPECT_EQ(info(PARAMETER_INFO_LINEAR), "f50");
    EXPECT_EQ(info(PARAMETER_INFO_NORMALISED), "f0.5");
    EXPECT_EQ(info(PARAMETER_INFO_LONGNAME), "sa");
    EXPECT_EQ(info(PARAMETER_INFO_RANGE), "f0 f100");
    atom value = long_atom(UNITS_PERCENT);
    EXPECT_EQ(object_parameter_setinfo(x, PARAMETER_INFO_UNITSTYLE, 1, &value), 0);
    EXPECT_EQ(info(PARAMETER_INFO_UNITSTYLE), "l" + std::to_string(UNITS_PERCENT));
    EXPECT_NE(object_parameter_setinfo(x, 99, 1, &value), 0);
    double read = 0;
    EXPECT_EQ(object_parameter_stringtovalue(x, &read, "36 %"), 0);
    EXPECT_EQ(read, 36);

    // With and without telling the object.
    const long arrived = x->arrived;
    value = float_atom(36);
    object_parameter_value_setvalueof(x, 1, &value, 0);
    EXPECT_EQ(x->value, 36);
    EXPECT_EQ(x->arrived, arrived + 1);
    // Now the two differ: the parameter goes to 49 while the dial stays at 36, until the dial's
    // own value is fetched again below.
    value = float_atom(49);
    object_parameter_value_setvalueof_nonotify(x, 1, &value, 0);
    EXPECT_EQ(x->value, 36);
    EXPECT_EQ(info(PARAMETER_INFO_REAL), "f49");
    x->value = 81; // a hand has moved it
    object_parameter_value_changed(x, 1);
    EXPECT_EQ(info(PARAMETER_INFO_REAL), "f81");
    x->value = 64;
    object_parameter_value_changed_nonotify(x, 1);
    EXPECT_EQ(info(PARAMETER_INFO_REAL), "f64");

    // What an object learns from a notification of its parameter.
    param_object* const p = parameter(x);
    // Filled in when the notification concerns the dial's parameter, which the answer 1 says; its
    // atoms then have to be freed here. With the dial as sender, at the end, the answer is 0.
    parameter_notification changed;
    EXPECT_EQ(object_parameter_notify(x, nullptr, "attr_modified"_sym, p,
                                      object_attr_get(p, "parameter_range"_sym), &changed),
              1);
    EXPECT_EQ(changed.code, PARAMETER_INFO_RANGE);
    EXPECT_EQ(describe(changed.count, changed.atoms), "f0 f100");
    sysmem_freeptr(changed.atoms);
    EXPECT_EQ(object_parameter_notify(x, nullptr, "devicestatechanged"_sym, p, (void*)3, &changed),
              1);
    EXPECT_EQ(changed.code, PARAMETER_INFO_DEVICESTATE);
    EXPECT_EQ(describe(changed.count, changed.atoms), "l3");
    sysmem_freeptr(changed.atoms);
    EXPECT_EQ(object_parameter_notify(x, nullptr, "attr_modified"_sym, x, p, &changed), 0);
}

// The settings that the inspector shows stand on the value itself.
TEST_F(Values, CarryTheirSettings) {
    _jpatcher* const patcher = new_patcher();
    _jbox* const holder = new_box(patcher, R"({"id": "part"})");
    _jpatcher* const inner = new_patcher();
    jpatcher_imbed(inner, holder);
    dial* const x = new_dial(
        inner, {.name = "a", .max = 100, .more = ", \"parameter_exponent\": 2.", .id = "knob"});
    void* const value = object_attr_get(x, "valueof"_sym);
    ASSERT_TRUE(value);
    const auto shown = [=](const char* name) { return describe(value, name); };
    EXPECT_EQ(shown("parameter_path"), "spart::knob");
    // Despite its name parameter_maxval is the value in real form, not the upper end of the range,
    // which stays at 100. parameter_liveval is the linear form: 36 of 100 has the root 0.6, thus
    // 60, and setting 50 gives 0.5 squared, thus 25.
    object_attr_setfloat(value, "parameter_maxval"_sym, 36);
    EXPECT_EQ(x->value, 36);
    EXPECT_EQ(shown("parameter_maxval"), "f36");
    EXPECT_EQ(shown("parameter_liveval"), "f60");
    object_attr_setfloat(value, "parameter_liveval"_sym, 50);
    EXPECT_EQ(x->value, 25);

    // Some objects leave the type to nobody, and show no initial value.
    const auto type_after = [=](long enabled, long wanted) {
        // Says how far the type may be changed: 0 keeps it, 1 lets a float become an int but
        // refuses a blob, 2 takes the blob too. It is set before the type, or the old permission
        // would decide.
        object_attr_setlong(value, "parameter_type_enable"_sym, enabled);
        EXPECT_EQ(shown("parameter_type_enable"), "l" + std::to_string(enabled));
        object_attr_setlong(value, "parameter_type"_sym, wanted);
        return parameter(x)->type;
    };
    EXPECT_EQ(type_after(0, PARAMETER_TYPE_INT), PARAMETER_TYPE_FLOAT);
    EXPECT_EQ(type_after(1, PARAMETER_TYPE_INT), PARAMETER_TYPE_INT);
    EXPECT_EQ(type_after(1, PARAMETER_TYPE_BLOB), PARAMETER_TYPE_INT);
    EXPECT_EQ(type_after(2, PARAMETER_TYPE_BLOB), PARAMETER_TYPE_BLOB);
    for (const char* const on : {"l1", "l0", "l1"}) {
        object_attr_setlong(value, "parameter_initial_editable"_sym, on[1] - '0');
        EXPECT_EQ(shown("parameter_initial_editable"), on);
    }
    object_free(inner); // which the holder doesn't
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
