// Dates as seconds and back, wherever the machine stands.
#include "kernel/upcalls.h"
#include "tests/support/kernel.h"
#include "tests/support/stored.h"
#include "zub/symbol.h"
#include "zub/systime.h"

#include <cstdlib>
#include <ctime>
#include <utility>

namespace {

// The tests here change the time zone of the whole process, so it is put back after each of them,
// whether TZ was set before or not.
class SystemTime : public KernelTest {
protected:
    void TearDown() override {
        zone ? setenv("TZ", before.c_str(), 1) : unsetenv("TZ");
        tzset();
        KernelTest::TearDown();
    }

private:
    // Must be declared before `before`, which is made from it. Later it only tells whether TZ was
    // set at all: setenv may make the text behind it invalid, so the value is kept as a copy.
    const char* const zone = getenv("TZ");
    const std::string before = zone ? zone : "";
};

std::string text_of(const datetime& d) {
    char text[64];
    snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d.%03d", d.year, d.month, d.day, d.hour,
             d.minute, d.second, d.millisecond);
    return text;
}

} // namespace

TEST_F(SystemTime, IsToldInEveryZone) {
    std::string result;
    // In these rules the number counts hours behind UTC, so -5:45 lies ahead of it. The two in the
    // middle have summer time.
    for (const char* zone :
         {"UTC0", "CET-1CEST,M3.5.0,M10.5.0/3", "EST5EDT,M3.2.0,M11.1.0", "NPT-5:45"}) {
        setenv("TZ", zone, 1);
        // Makes the C library read TZ again.
        tzset();
        result +=
            std::string(zone) + ", " + std::to_string(systime_seconds_behind_utc()) + " behind\n";
        // The way there and back is written down and not compared here, because it needn't end
        // where it began: in the CET zone clocks jump from 2:00 to 3:00 on 28 March 2021, so 2:30
        // doesn't exist.
        for (const datetime& date : {datetime{2021, 1, 15, 12, 30, 5, 0},
                                     {2021, 7, 15, 23, 30, 5, 0},
                                     {1950, 12, 31, 1, 0, 0, 0},
                                     {2021, 3, 28, 2, 30, 0, 0}}) { // which some clocks skip
            const uint64_t seconds = systime_datetoseconds(&date);
            datetime back{};
            systime_secondstodate(seconds, &back);
            result += "  " + text_of(date) + " is " + std::to_string(seconds) + " is " +
                      text_of(back) + "\n";
        }
        // These are 24107 days, the span from 1904 to 1970, where time() begins to count.
        const int64_t utc = time(nullptr) + 2082844800l;
        // systime_seconds counts in local time; adding the seconds behind UTC makes the sum the
        // same in every zone. The 100 seconds of play below are for slow machines.
        const int64_t now = (int64_t)systime_seconds() + systime_seconds_behind_utc();
        EXPECT_GE(now, utc);
        EXPECT_LT(now, utc + 100);
    }
    expect_stored("tests/system/calls/zones.txt", result);
}

TEST_F(SystemTime, SaysTodayAndYesterday) {
    datetime now{};
    systime_datetime(&now);
    // Around noon, steps of 86400 seconds land on the intended day even if the clocks change by an
    // hour in between.
    const datetime noon{now.year, now.month, now.day, 12, 4, 0, 0};
    const auto text = [&](long day, long flags) {
        datetime date{};
        // A negative day wraps around as an unsigned number, and the sum wraps back to the right
        // second.
        systime_secondstodate(systime_datetoseconds(&noon) + uint64_t(day * 86400), &date);
        char all[64] = "";
        sysdateformat_formatdatetime(&date, flags, 0, all, sizeof all);
        return std::string(all);
    };
    EXPECT_EQ(text(0, SYSDATEFORMAT_RELATIVE).substr(0, 6), "Today ");
    EXPECT_EQ(text(-1, SYSDATEFORMAT_RELATIVE).substr(0, 10), "Yesterday ");
    // Days other than today and yesterday look the same with and without the flag. -365 and -31
    // often share the day of the month with today, which alone must not count as today.
    for (const long other : {-2, 1, -365, -31})
        EXPECT_EQ(text(other, SYSDATEFORMAT_RELATIVE), text(other, 0)) << other;
    EXPECT_NE(text(0, 0).find(std::to_string(now.year)), std::string::npos);
    EXPECT_EQ(sysdateformat_getfirstweekday(), 1); // where the language is English
    // Adds a star to each text it is given, so the results show which words were translated. The
    // text must outlive this call, so it is the name of a symbol and not the temporary string.
    const auto translate = std::exchange(g_upcalls.str_tr, [](const char* given) -> const char* {
        return gensym((std::string(given) + "*").c_str())->name;
    });
    EXPECT_EQ(text(0, SYSDATEFORMAT_RELATIVE), "Today* 12:04 PM*");
    EXPECT_EQ(text(-1, SYSDATEFORMAT_RELATIVE).substr(0, 11), "Yesterday* ");
    // The hour 0 is shown as 12 AM.
    const datetime morning{2021, 5, 3, 0, 9, 0, 0};
    char all[64] = "";
    sysdateformat_formatdatetime(&morning, 0, 0, all, sizeof all);
    EXPECT_STREQ(all, "May* 3, 2021, 12:09 AM*");
    g_upcalls.str_tr = translate;
    char untouched[] = "x";
    // With a size of 0 not even the closing zero may be written.
    sysdateformat_formatdatetime(&noon, 0, 0, untouched, 0);
    EXPECT_STREQ(untouched, "x");
    sysdateformat_formatdatetime(&noon, 0, 0, untouched, 1); // room for the end alone
    EXPECT_STREQ(untouched, "");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
