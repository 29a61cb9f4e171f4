// Functions that only old plug-ins call: what they say, and what they still do.
#include "tests/support/atoms.h"
#include "tests/support/scheduler.h"
#include "tests/support/stored.h"
#include "zub/atom.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/retired.h"

#include <functional>

namespace {
using Retired = SchedulerTest;
// Counts how often the clock below has fired. The callback is a plain function that captures
// nothing, hence a global.
int s_ticks;
} // namespace

TEST_F(Retired, SayAsStoredWhatTheyAre) {
    char text[8] = "kept";
    // Functions without a result are wrapped to give 0, so that one loop can call them all. The
    // entry for 5 packs two numbers into one, the getter's times ten plus the global: 1 and 1
    // would read 11.
    const std::pair<const char*, std::function<long()>> functions[] = {
        {"plug_setloopfun", [] { return plug_setloopfun(nullptr), 0L; }},
        {"CopyFromGWorld", [] { return CopyFromGWorld(), 0L; }},
        {"GWorldFromPict", [] { return (long)GWorldFromPict(nullptr); }},
        {"drawstr", [] { return drawstr("a"), 0L; }},
        {"post_displayrecent", [] { return post_displayrecent(), 0L; }},
        {"ed_new", [] { return (long)ed_new(); }},
        {"ed_settext", [] { return ed_settext(nullptr, nullptr, 0), 0L; }},
        {"ed_vis", [] { return ed_vis(nullptr), 0L; }},
        {"assist_string", [&] { return assist_string(0, 1, 1, 0, 0, text), 0L; }},
        {"inisr_set", [] { return inisr_set(1); }},
        {"isr_set", [] { return isr_set(1); }},
        {"rescopy", [] { return rescopy(0, 0); }},
        {"clock_getextfmt", [] { return clock_getextfmt(); }},
        {"lockout_set", [] { return lockout_set(1); }},
        {"errorcount_get", [] { return errorcount_get(); }},
        {"noloadbangdisable_set 5",
         [] { return noloadbangdisable_set(5), noloadbangdisable_get() * 10 + g_zub_nolbdisable; }},
        {"noloadbangdisable_set 0",
         [] { return noloadbangdisable_set(0), noloadbangdisable_get(); }},
        {"those without a word",
         [] {
             notify_free(nullptr), inspector_open(nullptr);
             sched_suspend(), sched_resume(), plug_init(), plug_free(), errorcount_set(1);
             appbuilder_register(), appbuilder_keyword();
             return 0L;
         }},
    };
    std::string all;
    // Puts down the result and, indented below it, what was posted meanwhile. It has to follow
    // each call directly, or messages would end up under the next name.
    const auto tell = [&](const std::string& name, const std::string& result) {
        all += name + " " + result + "\n";
        for (const std::string& line : lines_of(posted()))
            all += "  " + line + "\n";
    };
    for (const auto& [name, call] : functions)
        tell(name, std::to_string(call()));
    // assist_string was handed this buffer and must leave it as it was.
    EXPECT_STREQ(text, "kept");
    for (short kind = 0; kind <= 11; ++kind) {
        wind_setcursor(kind);
        tell("wind_setcursor", std::to_string(kind));
    }
    // Values other than 0, so that the stored text shows whether the function writes to them.
    short row = 5, column = 6;
    post_getpos(&row, &column);
    tell("post_getpos", std::to_string(row) + " " + std::to_string(column));
    atom ten[10];
    crosshatch(ten);
    tell("crosshatch", describe(10, ten));

    // Their clocks run as the others do.
    void* const owner = new_receiver();
    struct clock* const x = clock_new(
        owner, (method) + [](void*) { ++s_ticks; });
    // The count runs on through the three parts below: a clock that fires adds one, and one that
    // was unset leaves the number as it stood.
    s_ticks = 0;
    // This one takes a delay, whereas clock_xset takes a point in time, hence now() + 10 there.
    // Both are due after 10, within the 11 that pass.
    clock_xdelay(x, 10);
    pass_time(11);
    tell("clock_xdelay", std::to_string(s_ticks));
    clock_xset(x, (long)now() + 10);
    pass_time(11);
    tell("clock_xset", std::to_string(s_ticks));
    clock_xdelay(x, 10);
    clock_xunset(x);
    pass_time(11);
    tell("clock_xunset", std::to_string(s_ticks));
    // The clock goes before the owner it was made for.
    freeobject(x);
    object_free(owner);
    expect_stored("tests/app/retired.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
