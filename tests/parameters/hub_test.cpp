/*
 * Checks a parameter hub from both sides: from dials that register, change and go away in a
 * patcher, and from a host that numbers, automates, questions and restores them. The fake host
 * answers the hub's calls by adding lines to one shared list, s_told, which tests compare with
 * what they expect. A test makes a patcher, puts dials into it, gathers and swaps where it needs
 * settled numbers, and then calls the hub by message name. Effects may come later than the call
 * that caused them, so tests pass time or run the queue before they look.
 */
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "tests/parameters/support/dial.h"
#include "tests/patcher/support/records.h"
#include "tests/support/kept.h"
#include "tests/support/usednames.h"
#include "zub/jpatchercontroller.h"
#include "zub/registry.h"

#include <functional>
#include <random>
#include <set>
#include <thread>

// A host that writes down what it is told. It stands in for the device and its interface.
struct fakehost {
    // The header has to come first, because the same pointer is used as a plain object by the
    // object calls and as a fakehost by the methods below.
    object ob;
    long plugcontext;
};

// Shared by the whole file, since the host's methods are plain functions without a test to write
// into. It has to be emptied between tests, or the lines of one would show up in the next.
static std::vector<std::string> s_told;

// Takes one number at most. A format without a placeholder ignores it, so "touched" and "value 0
// %g" go the same way; text beyond 63 characters is cut.
static void tell(const char* format, double value = 0) {
    char line[64];
    snprintf(line, sizeof(line), format, value);
    s_told.push_back(line);
}

// The record with index 999999 is no parameter here: it is told as "begin" when its value isn't
// zero and as "end" when it is. Any other index is told with its value, so index 0 with value 3
// becomes "value 0 3".
static long host_write(fakehost*, long, long, const param_output* record) {
    if (record->index == 999999)
        tell(record->value ? "begin" : "end");
    else
        tell(("value " + std::to_string(record->index) + " %g").c_str(), record->value);
    return 1;
}

// Answers a request for the automation output with the host itself, so the one object also gets
// the "write" calls.
static void* itself(fakehost* x) {
    return x;
}

// The class is made and registered once, on the first call, while each call gives a new object.
// The caller owns it; here that is the fixture, which frees it in TearDown.
static fakehost* new_host() {
    static zubclass* const c = [] {
        zubclass* made = class_new("rondoowner", nullptr, nullptr, sizeof(fakehost), nullptr, 0);
        class_addattr(made, attr_offset_new("plugcontext", gensym("long"), 0, nullptr, nullptr,
                                            offsetof(fakehost, plugcontext)));
        class_addmessages(
            made,
            {
                {"automationoutput", (method)itself},
                {"write", (method)host_write},
                {"begingesture", (method) + [](fakehost*) { tell("touched"); }},
                {"blob_changed", (method) + [](fakehost*) { tell("state"); }},
                {"notify", (method) +
                               [](fakehost*, symbol*, symbol* message, void*, void* data) {
                                   // The data is read as a param_object for this message alone.
                                   // Other notifications pass unrecorded, so they can't disturb
                                   // the expected lists.
                                   if (message == "param_add"_sym)
                                       tell(("added " +
                                             std::string(((param_object*)data)->longname->name))
                                                .c_str());
                               }},
            });
        class_register(gensym("nobox"), made);
        return made;
    }();
    auto* const x = (fakehost*)object_alloc(c);
    x->plugcontext = 1;
    return x;
}

class Hub : public DialTest {
protected:
    // The base is torn down while the host still exists, because the patcher and its hub refer to
    // it. The patcher holds it as a mere reference, so it is freed here. The list is emptied last,
    // which also drops whatever was told during the teardown.
    void TearDown() override {
        DialTest::TearDown();
        if (host)
            object_free(host);
        s_told.clear();
    }

    // Makes a patcher that finds the fake host under both names. The host is stored before the hub
    // is asked for, so it is already in place when the hub comes into use.
    _jpatcher* hosted_patcher() {
        _jpatcher* const patcher = new_patcher();
        host = new_host();
        for (const char* key : {"##pluginterface##", "##plugdevice##"})
            object_obex_storeflags(patcher, gensym(key), host, KFLAG_REF);
        // Attaching makes the hub's notifications reach the host's "notify" method, which is where
        // "added cutoff" comes from.
        object_attach_byptr(host, parameter_get_hub_for_patcher(patcher, 1));
        return patcher;
    }

    // The method is fetched and called through its exact type, because doubles can't travel as the
    // pointer-sized arguments of object_method. The value is reached at time + ramp, both in
    // milliseconds; a ramp of 0 is a jump.
    static void automate(param_hub* h, long index, double value, double time, double ramp) {
        using call = long (*)(void*, long, double, double, double, uint64_t);
        ((call)zgetfn(h, "setautomationvalue"_sym))(h, index, value, time, ramp, 0);
    }

    fakehost* host = nullptr;
};

TEST_F(Hub, TellsTheHostInOrder) {
    _jpatcher* const patcher = hosted_patcher();
    dial* const x = new_dial(patcher, {.name = "cutoff"});
    param_hub* const h = hub(patcher);
    // Settles the numbers, on which the 0 in the expected "value 0 3" rests.
    param_hub_gatherandswap(h);
    object_method(h, "begingesture"_sym);
    set(x, 3);
    turn(x, 4);
    object_method(h, "endgesture"_sym);
    // The whole list is compared, so one call too many fails as surely as a missing one. The turn
    // to 4 is told twice, and both lines lie within "begin" and "end".
    EXPECT_EQ(s_told, (std::vector<std::string>{"added cutoff", "begin", "touched", "value 0 3",
                                                "touched", "value 0 4", "value 0 4", "end"}));
}

// Both dials go from 0 to 1, so a ramp of 30 ms to the value 1 stands at passed / 30: after 15 ms
// it is 0.5.
TEST_F(Hub, EndsRampsExactlyOnTheirTargets) {
    _jpatcher* const patcher = hosted_patcher();
    dial *a = new_dial(patcher, {.name = "a", .max = 1}),
         *b = new_dial(patcher, {.name = "b", .max = 1});
    param_hub* const h = hub(patcher);
    param_hub_gatherandswap(h);
    // Static because the clock takes a plain function, and a lambda that captures nothing can
    // reach only statics.
    static param_hub* ticked;
    static double at; // when that was: a machine that rests meanwhile comes later
    ticked = h;
    // Ticks the hub from within the scheduler, the given time from now, and notes in "at" when
    // that really was. The clock is freed only after the time has passed, as freeing it earlier
    // would cancel the tick.
    const auto tick = [this](double milliseconds) { // the scheduler's time stands still meanwhile
        struct clock* const c = clock_new(
            nullptr, (method) + [](void*) {
                scheduler_gettime(nullptr, &at);
                object_method(ticked, "tick"_sym);
            });
        clock_fset(c, now() + milliseconds);
        pass_time(milliseconds);
        freeobject(c);
    };
    pass_time(10);
    const double start = now();
    automate(h, 0, 1, start, 30);
    automate(h, 1, 0.3, start + 20, 10); // lies ahead
    for (const double milliseconds : {0., 15.}) {
        tick(milliseconds);
        const double passed = at - start;
        EXPECT_GE(passed, milliseconds);
        EXPECT_NEAR(a->value, std::min(passed / 30, 1.), 1e-9);
        // The second ramp begins 20 ms after the start, so its dial must rest at 0 in both of
        // these ticks unless the machine was so slow that more time went by.
        EXPECT_TRUE(b->value == 0 || passed > 20);
    }
    // Four times 7 ms on top of the 15 make at least 43 ms, beyond the end of both ramps at 30.
    // The targets are compared for equality, since 0.3 must be reached itself and not by a sum of
    // steps that comes close.
    for (int i = 0; i < 4; ++i)
        tick(7);
    EXPECT_EQ(a->value, 1);
    EXPECT_EQ(b->value, 0.3);
    automate(h, 0, 0.25, start, 0); // in the past: with the next tick
    // Even a change whose time is over waits for a tick, so the old value is still there right
    // after the call.
    EXPECT_EQ(a->value, 1);
    tick(5);
    EXPECT_EQ(a->value, 0.25);
}

// Each entry of the table ends in the state in which it began, so it can be repeated as often as
// wished without piling anything up by itself. What is still held afterwards was left behind by
// the hub or the parameter.
TEST_F(Hub, GivesBackWhatItTakes) {
    use_up_names();
    _jpatcher* const patcher = new_patcher();
    dial* const a = new_dial(patcher, {.name = "a", .max = 100, .id = "a"});
    param_hub* const h = hub(patcher);
    // Fills a dictionary from the hub and hands it straight back. The dictionary belongs to this
    // function and is freed at the end, so the hub can't go on using it.
    const auto read_and_write = [&](const char* get, const char* set) {
        _dictionary* const d = dictionary_new();
        object_method(h, gensym(get), d);
        object_method(h, gensym(set), d);
        object_free(d);
    };
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"their names",
         [&] {
             // Ends with "a", the name that the dial was made with, so each round makes the same
             // two changes.
             for (const char* const each : {"other", "a"})
                 object_attr_setsym(a, "_parameter_longname"_sym, gensym(each));
         }},
        {"their kinds",
         [&] {
             // Ends with the float type, which is what a dial has when none is asked for.
             for (const long type : {PARAMETER_TYPE_ENUM, PARAMETER_TYPE_INT, PARAMETER_TYPE_FLOAT})
                 object_attr_setlong(a, "_parameter_type"_sym, type);
         }},
        {"their values", [&] { read_and_write("getvaluedictionary", "setvaluedictionary"); }},
        {"their texts",
         [&] {
             for (const char* const each :
                  {"parameter_longname", "parameter_range", "parameter_info"})
                 setting(a, each);
         }},
        {"values that are set",
         [&] {
             for (const double value : {5, 6})
                 set(a, value);
         }},
    };
    for (const auto& [what, call] : calls) {
        EXPECT_FALSE(keeps_something(
            [&] {
                call();
                // Deferred work has to be done inside the measured call, otherwise what still
                // waits in the queue would count as kept.
                run_queue();
            },
            20))
            << what;
    }
}

TEST_F(Hub, NumbersWhatCanBeAutomated) {
    _jpatcher* const patcher = new_patcher();
    dial* const b = new_dial(patcher, {.name = "b"});
    dial* const a = new_dial(patcher, {.name = "a"});
    dial* const hidden = new_dial(patcher, {.name = "0", .more = ", \"parameter_invisible\": 2"});
    dial* const last = new_dial(patcher, {.name = "!", .more = ", \"parameter_order\": 1"});
    param_hub* const h = hub(patcher);
    EXPECT_EQ((long)object_method(h, "has_gathered"_sym), 0);
    // Gathering and swapping are called apart here, so that the set of dials can change between
    // them: the swap must take in "late" and leave out the freed "b".
    param_hub_gather(h, 0);
    dial* const late = new_dial(patcher, {.name = "late"}); // between gathering and the swap
    object_free(b);
    param_hub_swap_data(h);
    EXPECT_EQ(parameter(late)->index, 0); // new ones come before others of their order
    EXPECT_EQ(parameter(a)->index, 1);
    // The hidden one has no number at all, so the others are counted as if it weren't there.
    EXPECT_EQ(parameter(hidden)->index, -1);
    EXPECT_EQ(parameter(last)->index, 2);
    param_hub_gatherandswap(h);
    // A full gathering sorts by order first and by name second. "!" sorts before "0" as a
    // character, yet its order of 1 puts it at the end. "0" is listed but has no number, so the
    // last one is 2 and not 3.
    EXPECT_EQ(names(patcher), "0 a late !");
    EXPECT_EQ(parameter(last)->index, 2);
}

// Two names stand for something else in the dictionary of all values.
TEST_F(Hub, RestoresValuesOfAnyName) {
    // "blob" and "parameter_values" are also keys that the snapshot itself uses, and "fileref" is
    // one in the saved state. The second, invisible dial makes sure that the "blob" part is really
    // there when a parameter of that name has to go beside it.
    for (const char* const name : {"blob", "fileref", "parameter_values"}) {
        SCOPED_TRACE(name);
        _jpatcher* const patcher = new_patcher();
        dial* const x = new_dial(patcher, {.name = name, .max = 100});
        dial* const stored =
            new_dial(patcher, {.name = "b", .more = ", \"parameter_invisible\": 1"});
        set(x, 25);
        set(stored, 3);
        param_hub* const h = hub(patcher);
        _dictionary* const d = dictionary_new();
        object_method(h, "getvaluedictionary"_sym, d);
        set(x, 81);
        set(stored, 9);
        pass_time(5);
        object_method(h, "setvaluedictionary"_sym, d);
        pass_time(5);
        EXPECT_EQ(x->value, 25);
        EXPECT_EQ(stored->value, 3);
        object_free(d);
    }
}

// A snapshot that is taken after the change brings back what was there.
TEST_F(Hub, KeepsValuesWhenTheirCurveChanges) {
    _jpatcher* const patcher = new_patcher();
    void* const controller = jpatcher_get_controller(patcher);
    dial* const x = new_dial(patcher, {.name = "a", .max = 100});
    set(x, 25);
    // Takes a snapshot, moves the dial away to 1 and restores. A snapshot holds the place on the
    // curve and not the real value, so 25 comes back only if the place was worked out anew when
    // the curve changed.
    const auto recalled = [&] {
        _dictionary* const d = dictionary_new();
        pass_time(5);
        object_method(hub(patcher), "getvaluedictionary"_sym, d);
        set(x, 1);
        pass_time(5);
        object_method(hub(patcher), "setvaluedictionary"_sym, d);
        pass_time(5);
        object_free(d);
        return x->value.load();
    };
    // Goes through the controller, so each call is a step that can be undone.
    const auto change = [&](const char* setting, std::vector<atom> values) {
        jpatchercontroller_setparameterattr(controller, "a"_sym, gensym(setting),
                                            (long)values.size(), values.data());
    };
    change("parameter_exponent", {{ATYPE_FLOAT, {.as_float = 2}}});
    EXPECT_NEAR(recalled(), 25, 1e-9);
    change("parameter_range", {{ATYPE_FLOAT, {.as_float = 0}}, {ATYPE_FLOAT, {.as_float = 400}}});
    EXPECT_NEAR(recalled(), 25, 1e-9);
    // Takes back the range first and then the exponent. The restores between them add no steps of
    // their own, or the exponent wouldn't be 1 again after two.
    for (int i = 0; i < 2; ++i) {
        jpatchercontroller_undo(controller);
        EXPECT_NEAR(recalled(), 25, 1e-9);
    }
    EXPECT_EQ(setting(x, "parameter_exponent"), "1.");
    change("parameter_exponent", {{ATYPE_FLOAT, {.as_float = 0.5}}});
    // The range now ends at 20, below the current 25, so the value is cut to the new maximum.
    change("parameter_range", {{ATYPE_FLOAT, {.as_float = 0}}, {ATYPE_FLOAT, {.as_float = 20}}});
    pass_time(5);
    EXPECT_EQ(x->value, 20); // cut

    change("parameter_range", {{ATYPE_FLOAT, {.as_float = 0}}, {ATYPE_FLOAT, {.as_float = 400}}});
    set(x, 300);
    pass_time(5);
    // The undo brings back the maximum of 20 while the dial stands at 300, so it has to cut the
    // value just as the change itself did.
    jpatchercontroller_undo(controller);
    pass_time(5);
    EXPECT_EQ(x->value, 20); // again

    // Written straight into the dial, past the hub, to get a value above the maximum of 20. The
    // following change of the exponent must not send the dial anything, which the unchanged count
    // of arrivals shows.
    x->value = 30; // outside, as objects may be that are just being loaded
    const long arrived = x->arrived;
    change("parameter_exponent", {{ATYPE_FLOAT, {.as_float = 2}}});
    pass_time(5);
    EXPECT_EQ(x->arrived, arrived);
}

TEST_F(Hub, RestoresSnapshotsOfAllValues) {
    _jpatcher* const patcher = new_patcher();
    dial* const a =
        new_dial(patcher, {.name = "a", .max = 100, .more = ", \"parameter_exponent\": 2."});
    dial* const stored = new_dial(
        patcher, {.name = "b", .type = PARAMETER_TYPE_INT, .more = ", \"parameter_invisible\": 1"});
    set(a, 25);
    set(stored, 3);
    param_hub* const h = hub(patcher);
    _dictionary* const d = dictionary_new();
    EXPECT_EQ((long)object_method(h, "getvaluedictionary"_sym, d), 0);
    // With the exponent 2 and a range of 0 to 100, the value 25 lies at 50, as (50 / 100)² * 100 =
    // 25. The invisible "b" is kept apart under "blob", as a list with its real value.
    EXPECT_EQ(json(d), R"({"parameter_values":{"a":50.0,"blob":{"b":[3.0]}}})");
    pass_time(5);
    set(a, 81);
    set(stored, 9);
    pass_time(5);
    EXPECT_EQ((long)object_method(h, "setvaluedictionary"_sym, d), 0);
    pass_time(5);
    EXPECT_EQ(a->value, 25);
    EXPECT_EQ(stored->value, 3);
    object_free(d);

    // What restores with an initial value keeps it through the exponent.
    object_attr_setlong(a, "_parameter_initial_enable"_sym, 1);
    set(a, 64);
    // Nothing is kept between the two calls, so the dial falls back from 64 to its initial value,
    // the 25 it had when that was enabled. Repeating shows that the curve isn't applied again each
    // time: taking 25 for a place would give 6.25.
    for (int i = 0; i < 3; ++i) {
        object_method(h, "beginrestore"_sym);
        object_method(h, "endrestore"_sym);
        pass_time(5);
        EXPECT_EQ(a->value, 25);
    }
}

// The value that it has just got is still to be kept.
TEST_F(Hub, RestoresAValueWhosePatchBeginsAnotherRestore) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.name = "a", .more = R"(, "parameter_invisible": 1)"});
    param_hub* const h = hub(patcher);
    param_hub_gatherandswap(h);
    std::vector<kept_atoms> others; // where the value lay, if it has gone
    // Runs while the outer restore is handing out its value and does a whole restore of its own in
    // the middle of it. Once the list is filled, further values do nothing.
    x->react = new std::function<void(double)>([&](double) {
        if (!others.empty())
            return;
        param_hub_beginrestore(h);
        param_hub_endrestore(h);
        // Twenty values of the same size are likely to land in memory that was just released. If
        // the value 5 had been freed too early, a later read would then find 99.
        for (int i = 0; i < 20; ++i)
            others.push_back(one_value(99));
    });
    param_hub_beginrestore(h);
    param_hub_keep_for_restore(h, parameter(x)->longname, one_value(5));
    param_hub_endrestore(h);
    EXPECT_EQ(x->value, 5);
    // The dial having got 5 isn't enough: the parameter's own record must still hold one atom with
    // it after both restores.
    ASSERT_TRUE(parameter(x)->value && parameter(x)->value->ac == 1);
    EXPECT_EQ(atom_getfloat(parameter(x)->value->av), 5);
}

TEST_F(Hub, ModulatesInEachMode) {
    _jpatcher* const patcher = new_patcher();
    dial* const x = new_dial(patcher, {.name = "a", .min = 20, .max = 120});
    param_hub* const h = hub(patcher);
    param_hub_gatherandswap(h);
    // The range is 20 to 120. Unipolar scales the distance from the minimum by (1 + m) / 2: 40
    // with 0.5 gives 20 + 20 * 0.75 = 35. Bipolar swings by the distance to the nearer end: 100
    // has 20 left above it, so 0.5 gives 110 and -1 gives 80. Additive adds half the range times
    // m: 40 + 25 = 65, while 100 + 25 is cut to 120. Absolute adds m as it is: 40 + 7 = 47, while
    // 40 - 30 is cut to 20.
    const struct {
        long mode;
        double value, modulation, expected;
    } cases[] = {
        {MODULATION_NONE, 40, 0.5, 40},       {MODULATION_UNIPOLAR, 40, 1, 40},
        {MODULATION_UNIPOLAR, 40, 0.5, 35},   {MODULATION_UNIPOLAR, 40, -1, 20},
        {MODULATION_BIPOLAR, 40, 0.5, 50},    {MODULATION_BIPOLAR, 100, 0.5, 110},
        {MODULATION_BIPOLAR, 100, -1, 80},    {MODULATION_ADDITIVE, 40, 0.5, 65},
        {MODULATION_ADDITIVE, 100, 0.5, 120}, {MODULATION_ABSOLUTE, 40, 7, 47},
        {MODULATION_ABSOLUTE, 40, -30, 20},
    };
    using call = long (*)(void*, long, double, double, double, uint64_t);
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.mode << " " << c.value << " " << c.modulation);
        object_attr_setlong(parameter(x), "parameter_modmode"_sym, c.mode);
        set(x, c.value);
        ((call)zgetfn(h, "setmodulationvalue"_sym))(h, 0, c.modulation, now(), 0, 0);
        // Several ticks with time between them, so that the modulation has been worked out and has
        // reached the dial.
        for (int i = 0; i < 3; ++i) {
            pass_time(5);
            object_method(h, "tick"_sym);
        }
        EXPECT_NEAR(x->value, c.expected, 1e-9);
        // Modulation is laid over the set value and never written into it; otherwise each case
        // would start from the result of the one before.
        EXPECT_EQ(parameter(x)->automation.value, c.value); // stays as it was set
    }
}

// By number, as hosts ask, and in their types.
TEST_F(Hub, TellsAHostOfEachParameter) {
    _jpatcher* const patcher = new_patcher();
    dial* const a = new_dial(
        patcher,
        {.name = "a cutoff", .min = 20, .max = 100, .more = R"(, "parameter_shortname": "cut",
                                           "parameter_unitstyle": 5, "parameter_modmode": 2,
                                           "parameter_modmin": 30, "parameter_modmax": 40)"});
    new_dial(patcher, {.name = "b steps", .type = PARAMETER_TYPE_INT, .min = -3, .max = 9});
    dial* const c = new_dial(patcher, {.name = "c mode",
                                       .type = PARAMETER_TYPE_ENUM,
                                       .more = R"(, "parameter_enum": ["off", "on", "auto"])"});
    set(a, 60);
    set(c, 2);
    param_hub* const h = hub(patcher);
    long count = 0;
    // No gathering is asked for beforehand, and the hub must count all three nevertheless.
    object_method(h, "getparamcount"_sym, &count);
    ASSERT_EQ(count, 3);
    // The hub answers null for success and something else for a failure, which is turned round
    // here into true and false.
    const auto ask = [=](const char* question, long index, void* answer, void* more = nullptr) {
        return object_method(h, gensym(question), index, answer, more) == nullptr;
    };
    const auto text = [=](const char* question, long index, double value) {
        const char* answer = nullptr;
        using call = long (*)(void*, long, const char**, double);
        ((call)zgetfn(h, gensym(question)))(h, index, &answer, value);
        // A std::string can't be made from a null pointer, so a missing answer gets a text that
        // fails the comparison readably.
        return std::string(answer ? answer : "(null)");
    };
    const auto number = [=](const char* typed, long index) {
        float value = -1;
        object_method(h, "getstringparamvalue"_sym, index, &value, typed);
        return value;
    };
    // Without a short name the long one is given. An enum ranges from 0 to the number of its last
    // entry, 2 for three names, and typing "on" means its place, 1.
    const struct {
        const char *name, *shortname;
        int32_t type;
        float min, max;
        double value;
        const char *shown, *typed;
        float means;
    } cases[] = {
        {"a cutoff", "cut", PARAMETER_TYPE_FLOAT, 20, 100, 60, "60.0 %", "35", 35},
        {"b steps", "b steps", PARAMETER_TYPE_INT, -3, 9, 0, "0", "4", 4},
        {"c mode", "c mode", PARAMETER_TYPE_ENUM, 0, 2, 2, "auto", "on", 1},
    };
    for (long i = 0; i < count; ++i) {
        const auto& e = cases[i];
        SCOPED_TRACE(e.name);
        const char *name = nullptr, *shortname = nullptr;
        int32_t type = -1;
        float min = -1, max = -1;
        double value = -1;
        // The first question that fails stops the rest, whose variables then keep their null or -1
        // and show in the checks below.
        EXPECT_TRUE(ask("getparamname", i, &name) && ask("getparamshortname", i, &shortname) &&
                    ask("getparamtype", i, &type) && ask("getparamvaluerange", i, &min, &max) &&
                    ask("getparamcurrentvalue", i, &value));
        EXPECT_STREQ(name, e.name);
        EXPECT_STREQ(shortname, e.shortname);
        EXPECT_EQ(type, e.type);
        EXPECT_EQ(min, e.min);
        EXPECT_EQ(max, e.max);
        EXPECT_EQ(value, e.value);
        EXPECT_EQ(text("getparamvaluestring", i, value), e.shown);
        EXPECT_EQ(number(e.typed, i), e.means);
    }
    float low = 0, high = 0;
    int32_t mode = 0;
    EXPECT_TRUE(ask("getparammodmode", 0, &mode) && ask("getparammodrange", 0, &low, &high));
    EXPECT_EQ(mode, 2);
    EXPECT_EQ(low, 30);
    EXPECT_EQ(high, 40);
    const char** names = nullptr;
    EXPECT_TRUE(ask("getparamenumnames", 2, &names, &count));
    ASSERT_EQ(count, 3);
    EXPECT_STREQ(names[2], "auto");
    // The first parameter is a float and has no names to list, so the question must fail.
    EXPECT_FALSE(ask("getparamenumnames", 0, &names, &count));
    const char* none = nullptr;
    // One past the last index. The call fails, yet the pointer is set to an empty text and isn't
    // left null.
    EXPECT_FALSE(ask("getparamname", 3, &none));
    EXPECT_STREQ(none, "");
}

// In each of the forms in which hosts and files ask for it.
TEST_F(Hub, HandsOutItsStateAndTakesItBack) {
    _jpatcher* const patcher = hosted_patcher();
    dial* const a = new_dial(patcher, {.name = "a", .max = 100});
    dial* const stored = new_dial(patcher, {.name = "b", .more = ", \"parameter_invisible\": 1"});
    new_dial(
        patcher,
        {.name = "sample", .type = PARAMETER_TYPE_FILE, .more = ", \"parameter_invisible\": 2"});
    param_hub* const h = hub(patcher);
    param_hub_gatherandswap(h);
    const auto change = [&](double first, double second) {
        set(a, first);
        set(stored, second);
        pass_time(5);
    };
    const auto values = [&] {
        pass_time(5);
        return std::to_string((int)a->value) + " " + std::to_string((int)stored->value);
    };
    change(25, 3);
    char* block = nullptr;
    long length = 0;
    EXPECT_EQ(object_method(h, "getblob"_sym, &block, &length), nullptr);
    // Copied by its length, as a block of bytes may contain zeros that would end a plain string.
    const std::string blob(block, (size_t)length);
    char** text = nullptr;
    EXPECT_EQ(object_method(h, "saveparamstojson"_sym, &text), nullptr);
    const std::string all = *text;
    // The text comes as a handle that belongs to the caller from then on.
    sysmem_freehandle(text);
    change(81, 9);
    object_method(h, "setblob"_sym, blob.data(), length);
    EXPECT_EQ(values(), "81 3"); // only what no host automates
    // Empties the list first, so that only this one change counts, and runs the queue before
    // looking. The host must be told of changed state exactly once.
    const auto tells_state = [&] {
        s_told.clear();
        double normalised = 0, real = 9;
        object_parameter_value_set(stored, PARAMETER_SET_REAL, &normalised, &real, 1);
        run_queue();
        return std::count(s_told.begin(), s_told.end(), "state") == 1;
    };
    EXPECT_TRUE(tells_state()); // when a hand has changed it
    change(81, 9);
    EXPECT_EQ(object_method(h, "restoreparamsfromjson"_sym, all.c_str()), nullptr);
    EXPECT_EQ(values(), "25 3");
    // Broken text must be refused as a whole: it gives an error and leaves both values alone.
    EXPECT_NE(object_method(h, "restoreparamsfromjson"_sym, "{"), nullptr);
    EXPECT_EQ(values(), "25 3");

    // Files that parameters name.
    long count = 0;
    const char* name = nullptr;
    object_method(h, "getfilerefcount"_sym, &count);
    object_method(h, "getfilerefname"_sym, 0L, &name);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(name, "sample");
    const auto files = [&] {
        _dictionary* const d = dictionary_new();
        object_method(h, "saveparamstodictionary"_sym, d);
        const std::string now = json(d);
        object_free(d);
        // Cuts off everything before the key. If the key is missing, find gives npos, and the
        // smaller of that and the size makes substr return an empty text where it would otherwise
        // throw.
        return now.substr(std::min(now.find("\"fileref"), now.size()));
    };
    // Of the four texts, the parameter's name and the path at the end are what the saved
    // dictionary shows.
    object_method(h, "openfileref"_sym, "sample", "Kick", "Sounds/Kick", "/s/kick.wav");
    EXPECT_EQ(files(), R"("fileref":{"sample":"/s/kick.wav"}})");
    object_method(h, "clearfileref"_sym, "sample");
    EXPECT_EQ(files(), R"("fileref":{"sample":""}})");
}

// A host automates from its own thread while the main thread restores.
TEST_F(Hub, TakesValuesFromAHostWhileItRestores) {
    _jpatcher* const patcher = new_patcher();
    constexpr int count = 16;
    dial* dials[count];
    for (int i = 0; i < count; ++i)
        dials[i] = new_dial(patcher, {.name = ("p" + std::to_string(i)).c_str()});
    param_hub* const h = hub(patcher);
    param_hub_gatherandswap(h);
    std::atomic<bool> done{false};
    // Counts the thread's full rounds, so that the main thread can wait until the two have really
    // run side by side.
    std::atomic<long> rounds{0};
    std::thread thread([&] {
        for (; !done; ++rounds)
            for (int i = 0; i < count; ++i)
                automate(h, i, (double)(rounds % 100), 0, 0);
    });
    // At least 200 restores, and more until the thread has done 20 rounds, since on a busy machine
    // it may start late.
    for (int i = 0; i < 200 || rounds < 20; ++i) {
        param_hub_beginrestore(h);
        for (dial* x : dials)
            param_hub_keep_for_restore(h, parameter(x)->longname, one_value(i % 100));
        param_hub_endrestore(h);
    }
    // The host's last word before the end of a restore holds.
    param_hub_beginrestore(h);
    done = true;
    // The thread must be finished before the last values are sent, or one of its own could still
    // come after them.
    thread.join();
    // Sent while the restore is still open. The values 101 to 116 lie above the 0 to 99 used
    // before, so no leftover can pass for them. The numbers are asked for, as they follow the
    // names and "p10" sorts before "p2".
    for (int i = 0; i < count; ++i)
        automate(h, parameter(dials[i])->index, 101 + i, 0, 0);
    param_hub_endrestore(h);
    pass_time(5);
    for (int i = 0; i < count; ++i)
        EXPECT_EQ(dials[i]->value, 101 + i);
}

// As that of a plug-in's voice, which is made where no patcher is around it.
TEST_F(Hub, OutlivesThePatcherAndItsScheduler) {
    _jpatcher* const patcher = new_patcher();
    _jbox* const holder = new_box(patcher);
    _jpatcher* const voice = new_patcher();
    // The point of the test rests on this: with a shared scheduler, the later move from one to the
    // other couldn't be seen.
    ASSERT_NE(scheduler_fromobject(voice), scheduler_fromobject(patcher));
    jpatcher_imbed(voice, holder);
    dial* const x = new_dial(voice, {.name = "cutoff"});
    ASSERT_EQ(names(patcher), "cutoff");
    // Held beyond the life of the voice in which its dial sits. The outer patcher's hub lists the
    // parameter, so it stays when the voice is freed.
    param_object* const p = parameter(x);
    ASSERT_EQ(scheduler_fromobject(p), scheduler_fromobject(voice));
    object_free(voice);
    // The voice's scheduler is no longer there to be used, so the parameter must have moved to
    // that of the patcher which remains.
    EXPECT_EQ(scheduler_fromobject(p), scheduler_fromobject(patcher));
    object_free(patcher); // the parameter, too
}

// PARAMETERS_STEPS asks for more.
TEST_F(Hub, SurvivesWhateverHappensInAnyOrder) {
    const char* const asked = getenv("PARAMETERS_STEPS");
    const long steps = asked ? atol(asked) : 2000;
    // New on each run, and shown with any failure, so that a failing order of steps can be had
    // again by putting the number in here.
    const unsigned seed = std::random_device{}();
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    std::mt19937 random(seed);
    _jpatcher* const patcher = new_patcher();
    show(patcher);
    std::vector<dial*> dials;
    parameter_get_hub_for_patcher(patcher, 1);
    // Needs at least one dial, as it divides by their number. It gives a reference, so that the
    // removal below can swap the chosen one to the end.
    const auto any = [&]() -> dial*& { return dials[random() % dials.size()]; };
    for (long i = 0; i < steps; ++i) {
        param_hub* const h = hub(patcher);
        // Twelve names for a growing number of dials, so names that are already taken come up
        // often.
        const std::string chosen = "p" + std::to_string(random() % 12);
        // Three cases in twelve make a dial and two remove one, so their number grows slowly, by
        // about one in twelve steps.
        switch (random() % 12) {
        case 0:
        case 1:
        case 2: // also in the place of one that is gone
            dials.push_back(
                new_dial(patcher, {.name = chosen.c_str(), .type = (long)random() % 5}));
            break;
        case 3:
        case 4:
            if (!dials.empty()) {
                std::swap(any(), dials.back());
                object_free(dials.back());
                dials.pop_back();
            }
            break;
        case 5:
            // Gathers without swapping. The swap may follow many steps later, when some of what
            // was gathered has been freed or renamed.
            param_hub_gather(h, random() % 2);
            break;
        case 6:
            param_hub_swap_data(h);
            break;
        case 7:
            if (!dials.empty())
                object_attr_setlong(any(), "parameter_enable"_sym, random() % 2);
            break;
        case 8:
            if (!dials.empty())
                object_attr_setsym(any(), "_parameter_longname"_sym, gensym(chosen.c_str()));
            break;
        case 9:
            if (!dials.empty())
                set(any(), random() % 100);
            // Numbers up to 19 are tried whether or not there are that many parameters, so some
            // calls meet none.
            automate(h, random() % 20, random() % 100, now(), random() % 3);
            object_method(h, "tick"_sym);
            break;
        case 10:
            if (!dials.empty())
                object_attr_setlong(any(), "_parameter_type"_sym, random() % 5);
            break;
        default:
            object_method(h, random() % 2 ? "quicksetup"_sym : "backtodefault"_sym);
        }
        // Lets deferred work run now and then only, so that much of it meets objects that have
        // changed since.
        if (i % 50 == 0)
            pass_time(3);
        // Each has one name, and the number under which the host finds it.
        std::set<symbol*> known;
        for (dial* x : dials)
            if (param_object* const p = parameter(x)) {
                // Dials may have asked for the same name, but the hub must have given each
                // parameter one of its own.
                ASSERT_TRUE(known.insert(p->longname).second) << p->longname->name;
                ASSERT_EQ(object_parameter_get_param_object(patcher, p->longname), p);
                // A parameter without a number has -1 here and can't be looked up by one.
                if (p->index >= 0) {
                    ASSERT_EQ(param_hub_atindex(h, p->index), p);
                }
            }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
