// What the scheduler hands on of MIDI, and what it says of itself.
#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "system/timerthread.h"
#include "tests/support/listener.h"
#include "tests/support/scheduler.h"
#include "tests/support/stored.h"
#include "zub/clock.h"
#include "zub/itm.h"
#include "zub/midiport.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

namespace {

using PolledScheduler = SchedulerTest;

// The functions handed to the scheduler capture nothing, so they write here. A test that compares
// the text clears it first, as it outlasts the test.
std::string s_told;

// Writes from the given place up to the end of what the parser holds, so bytes has to point into
// parse->bytes. With 90 3c 64 held and bytes at the second one, the text ends in " 3c 64".
void add_bytes(const midiparse* parse, const uint8_t* bytes) {
    s_told += " kind " + std::to_string(parse->kind) + " channel " +
              std::to_string(parse->channel) + (parse->insysex ? " in sysex" : "") + ":";
    for (const uint8_t* at = bytes; at < parse->bytes + parse->length; ++at) {
        // Room for a space, two hexadecimal digits and the closing zero.
        char text[4];
        snprintf(text, sizeof text, " %02x", *at);
        s_told += text;
    }
    s_told += "\n";
}

} // namespace

TEST_F(PolledScheduler, HandsOnEveryKindOfMidiMessage) {
    s_told.clear();
    sched_set_midiin_sendinput_method([](long kind, scheduler*, midiparse* parse, _midiportinfo*,
                                         const uint8_t* bytes, long length) {
        s_told += "  raw " + std::to_string(kind) + " of " + std::to_string(length);
        add_bytes(parse, bytes);
    });
    sched_set_stdin_sendinput_method(
        [](scheduler*, midiparse* parse, _midiportinfo*, const uint8_t* bytes) {
            s_told += "  data";
            add_bytes(parse, bytes);
        });
    sched_set_stdin_handlemapping_method(
        [](midiparse* parse, _midiportinfo*, const uint8_t* bytes) {
            s_told += "  mapped";
            add_bytes(parse, bytes);
        });
    _midiportinfo port{};
    port.offset = 32;
    // The order matters, as the parser may carry its state from one message to the next. {61, 100}
    // has no status byte and relies on the 0x90 before it; {0xf0, 1, 2} opens a system exclusive
    // message that 0xfe interrupts and {3, 0xf7} ends. Then come data and an end that belong to
    // nothing, and a message without bytes.
    const std::vector<std::vector<uint8_t>> messages{
        {0x90, 60, 100},
        {61, 100},
        {0x8f, 60, 0},
        {0xe3, 1, 2},
        {0xf0, 1, 2},
        {0xfe},
        {3, 0xf7},
        {4, 5},
        {0xf0, 1, 0xf7},
        {0xc1, 7},
        {0xf7, 1},
        {0xf8},
        {},
        {0xb0, 7, 1},
    };
    for (const auto& message : messages) {
        s_told += "message of " + std::to_string(message.size()) + "\n";
        sched_midipacket_scheduler(&port, message.data(), (long)message.size(), nullptr, now() + 5);
    }
    // Packets that wait are polled, and may be mapped.
    static std::vector<std::pair<double, std::vector<uint8_t>>> s_waiting;
    // Static like the list, because the upcalls below are plain functions without captures.
    static _midiportinfo* s_port;
    s_port = &port;
    // One packet is dated a millisecond ahead and one five seconds ago, so both early and late
    // arrival are recorded.
    s_waiting = {{now() + 1, {0x90, 1, 2}}, {now() - 5000, {0x80, 1, 2}}};
    // The whole table is kept and put back after polling; otherwise later tests would go on asking
    // these two functions, whose port is a local variable here.
    const auto upcalls = g_upcalls;
    g_upcalls.sysmidi_usingdriver = [] { return 1l; };
    // Hands out the first waiting packet and returns 0, or returns -1 when none is left, which
    // ends the supply. The packet is erased only after its time, length and bytes have been
    // copied.
    g_upcalls.sysmidi_rcvpacket = [](midipacketheader* header, midipacketbuffer* buffer) {
        if (s_waiting.empty())
            return -1l;
        header->port = s_port;
        header->time = s_waiting.front().first;
        header->length = (int64_t)s_waiting.front().second.size();
        std::copy(s_waiting.front().second.begin(), s_waiting.front().second.end(), buffer->bytes);
        s_waiting.erase(s_waiting.begin());
        return 0l;
    };
    s_told += "polled\n";
    pass_time(10);
    g_upcalls = upcalls;
    sched_set_midiin_sendinput_method(nullptr);
    sched_set_stdin_sendinput_method(nullptr);
    sched_set_stdin_handlemapping_method(nullptr);
    expect_stored("tests/system/midimessages.txt", s_told);
}

// By others, which link to none of these functions.
TEST_F(PolledScheduler, OffersItsServicesByName) {
    qelem_free(qelem_new(nullptr, nullptr));
    // What counts is the address stored in the symbol, as it is called without linking.
    // systimer_start goes by the name sched_start, and the last entry is a plain 1 instead of an
    // address.
    const std::pair<const char*, void*> services[] = {
        {"clock_setowner", (void*)clock_setowner},
        {"qelem_setowner", (void*)qelem_setowner},
        {"sched_start", (void*)systimer_start},
        {"sched_midipacket_scheduler", (void*)sched_midipacket_scheduler},
        {"sched_disablequeue", (void*)sched_disablequeue},
        {"__takeover", &g_takeover},
        {"##_initialenable_##", (void*)1},
    };
    for (const auto& [name, thing] : services)
        EXPECT_EQ(gensym(name)->thing, thing) << name;
    systimer_start();
    EXPECT_EQ(gensym("systimer_notifystartiovector")->thing, (void*)systimer_notifystartiovector);
    systimer_stop();
    std::string rates; // samples in a millisecond, and the other way round
    for (const double each : g_takeover.reserved)
        rates += std::to_string(each) + " ";
    // At 44100 samples a second there are 44.1 in a millisecond, and 1 / 44.1 is 0.022676
    // milliseconds for a sample. The pair is there twice.
    EXPECT_EQ(rates, "44.100000 0.022676 44.100000 0.022676 ");
}

// A plug-in's host drives the time of what runs inside it.
TEST_F(PolledScheduler, TellsObjectsTheTimeWhereTheyLive) {
    scheduler* const own = scheduler_new();
    void* const x = new_receiver();
    // Storing the scheduler under this name ties the object to it: object_getftime(x) then gives
    // 777 and not the global time.
    object_obex_storeflags(x, "#S"_sym, own, KFLAG_REF);
    scheduler_is_run_by_pluginterface(own);
    scheduler_settime(own, 777);
    double time = 0, global = 0;
    object_getftime(x, &time);
    EXPECT_EQ(time, 777);
    object_getftime(nullptr, &global);
    EXPECT_GE(global, now());
    // scheduler_set returns the scheduler that was current before. From here until it is set back,
    // the clock functions without a scheduler argument read 777.
    EXPECT_EQ(scheduler_set(own), scheduler_getglobal());
    EXPECT_EQ(clock_returntime(), 777);
    // Cleared so that the 777 read next can only come from the call.
    time = 0;
    clock_getftime_nocache(&time);
    EXPECT_EQ(time, 777);
    // The global scheduler has to be current again before own is freed, or a freed one would stay
    // current.
    EXPECT_EQ(scheduler_set(scheduler_getglobal()), own);
    EXPECT_TRUE(scheduler_any_threads_possible()); // its host may call on any
    object_free(x);
    freeobject(own);
    EXPECT_FALSE(scheduler_any_threads_possible());
    const double before = now();
    // No scheduler means the global time, which is kept in g_takeover.
    scheduler_settime(nullptr, before + 5);
    EXPECT_EQ(g_takeover.time, before + 5);
}

// Clocks keep their distance, and music its place.
TEST_F(PolledScheduler, KeepsAllDistancesWhenSomebodySetsTheTime) {
    itm_initclass();
    start_system_time();
    s_told.clear();
    char owner[sizeof(object)] = ""; // clocks look whether it is an object
    struct clock* const timer = clock_new(
        owner, (method) + [](void*) { s_told += "called"; });
    clock_fset(timer, now() + 5000);
    itm* const x = itm_getglobal();
    itm_resume(x);
    const double ticks = itm_getticks(x), steady = steady_time();
    // Ten million milliseconds, nearly three hours, so that a jump cannot be mistaken for time
    // that passed during the test.
    constexpr double far = 1e7;
    const double before = systimer_gettime();
    sched_set_takeover(1); // the audio engine would set it back
    // While the takeover is on, this move must have no effect; half the distance is a generous
    // border between moved and not moved. The same move is repeated below with the takeover off.
    move_time(before + far);
    EXPECT_LT(systimer_gettime(), before + far / 2);
    sched_set_takeover(0);
    move_time(before + far);
    EXPECT_GE(systimer_gettime(), before + far);
    // The steady time and the position of the music must not take part in the jump, though the
    // system time does.
    EXPECT_LT(steady_time(), steady + far / 2);
    EXPECT_GE(steady_time(), steady);
    EXPECT_NEAR(itm_getticks(x), ticks, 2000);
    // The clock was set 5000 ahead before the jump. After 3000 it must still rest, and after 3000
    // + 2100 = 5100 it must have run; had it kept its old date, the jump would have set it off at
    // once.
    pass_time(3000);
    EXPECT_EQ(s_told, "");
    EXPECT_GE(now(), before + far);
    pass_time(2100);
    EXPECT_EQ(s_told, "called");
    itm_pause(x);
    freeobject(timer);
}

// Or clocks of patchers would wait until it is as late again.
TEST_F(PolledScheduler, GoesBackWithTheTimeInAllPatchers) {
    start_system_time();
    scheduler* const patchers = scheduler_new();
    scheduler_chaintoglobal(patchers, 1);
    // Asks the chained scheduler itself, so the test sees whether a step back of the system time
    // reaches it.
    const auto time = [=] {
        double t = 0;
        scheduler_gettime(patchers, &t);
        return t;
    };
    const double before = time();
    move_time(systimer_gettime() - 4900);
    EXPECT_LT(time(), before);
    freeobject(patchers);
}

TEST_F(PolledScheduler, SaysThatItStopsAndGoesOn) {
    itm_initclass();
    s_told.clear();
    const auto upcalls = g_upcalls;
    // Gives the scheduler the same global object that the listener is attached to, so its messages
    // can be heard.
    g_upcalls.itm_getglobal = [] { return (void*)itm_getglobal(); };
    g_upcalls.ouchstring = [](const char* text) { s_told += std::string(text) + "|"; };
    Listener listener([](symbol* message, void*, void*) {
        if (message == "schedsuspended"_sym || message == "schedresumed"_sym)
            s_told += std::string(message->name) + "|";
    });
    listener.attach(itm_getglobal());
    sched_stop();
    EXPECT_TRUE(sched_isstopped());
    // Stopping again while stopped must add nothing: the expected text has the notice and each
    // message once.
    sched_stop();
    sched_restart();
    EXPECT_FALSE(sched_isstopped());
    g_upcalls = upcalls;
    EXPECT_EQ(s_told, "Choose Resume to restart the scheduler.|schedsuspended|schedresumed|");

    void* const owner = new_receiver();
    const auto at = [this, owner](double milliseconds) {
        struct clock* const made = clock_new(
            owner, (method) + [](void*) {});
        clock_fset(made, now() + milliseconds);
        return made;
    };
    // The later clock is made first, so the dump can list them by time only if the scheduler sorts
    // them.
    struct clock *const later = at(50), *const soon = at(20);
    // Drops what was posted so far, so that the next reading holds the dump alone: a line with the
    // time and one for each clock.
    posted();
    sched_takedump();
    const std::vector<std::string> lines = lines_of(posted());
    ASSERT_EQ(lines.size(), 3u);
    EXPECT_TRUE(lines[0].starts_with("time "));
    double key[2], time[2];
    long number[2];
    for (int i = 0; i < 2; ++i)
        ASSERT_EQ(
            sscanf(lines[(size_t)i + 1].c_str(), "%ld: t %lf %lf", &number[i], &key[i], &time[i]),
            3);
    // Lines numbered 1 and 2 give 1 * 10 + 2 = 12.
    EXPECT_EQ(number[0] * 10 + number[1], 12);
    // The clocks were set 20 and 50 ahead of the same moment, so the second line is 50 - 20 = 30
    // later than the first.
    EXPECT_DOUBLE_EQ(time[1] - time[0], 30);
    for (struct clock* each : {later, soon})
        freeobject(each);
    object_free(owner);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
