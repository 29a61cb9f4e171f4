// The engine with devices that come and go.
#include "kernel/object/symbol_literal.h"
#include "tests/audio/engine.h"
#include "tests/objects/audio/fakedevices.h"
#include "tests/support/stored.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/itm.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/signal.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <thread>
#include <utility>

namespace {

// fake_devices() is one state that the tests and the "Fake" driver share. A test changes it to
// plug devices in or pull them out, and reads from it what plays and how loud.
class EngineDevices : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        // The state is put in order before the driver is chosen, since the engine may look for
        // devices at once.
        fake_devices().names = {"Speakers", "Headphones"};
        fake_devices().pulled = false;
        fake_devices().peak = 0;
        fake_devices().playing = "";
        object_attr_setsym(dsp(), "driver"_sym, "Fake"_sym);
    }
    void TearDown() override {
        object_attr_setsym(dsp(), "output"_sym, ""_sym);
        EngineTest::TearDown();
    }
    // Lets the main thread work meanwhile.
    template <class Ready> static bool wait(Ready ready) {
        // This gives up after about five seconds. The condition is asked once more after the loop,
        // so it must still hold the second time: one that collects messages has to keep the text,
        // and one that counts goes one further.
        for (int i = 0; i < 2500 && !ready(); ++i) {
            sched_dequeue();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return ready();
    }
};

// Both test objects, hanging~ and busy~, use this struct. The signal is made in their constructors
// and freed with the object.
struct hanging {
    object ob;
    signalnode* signal;
};
zubclass* s_hanging;
// The test sets s_hangs. The audio thread answers in s_waits, so the test can tell that a block is
// really stuck.
std::atomic<bool> s_hangs, s_waits;
std::atomic<long> s_asked; // how often

void* hanging_new(symbol*, long, atom*) {
    auto* const x = (hanging*)object_alloc(s_hanging);
    x->signal = signal_new(x, 0, 1);
    signal_run(
        x->signal,
        [](void*, const signal_block* b) {
            ++s_asked;
            // Each turn copies s_hangs into s_waits. While it is true the block can't end. When
            // the test clears it, the same assignment clears s_waits and the silence below is
            // written.
            while ((s_waits = s_hangs.load()))
                std::this_thread::yield();
            std::fill_n(b->out[0], b->frames, 0.0);
        },
        nullptr, nullptr);
    return x;
}

void define_hanging() {
    // The class stays registered after a test, so a second test in the same process must not
    // register it again.
    if (s_hanging)
        return;
    s_hanging = class_new(
        "hanging~", (method)hanging_new, (method) + [](hanging* x) { signal_free(x->signal); },
        sizeof(hanging), nullptr, ATYPE_GIMME, 0);
    class_addsignal(s_hanging);
    class_register("box"_sym, s_hanging);
}

zubclass* s_busy;

void* busy_new(symbol*, long, atom*) {
    auto* const x = (hanging*)object_alloc(s_busy);
    x->signal = signal_new(x, 0, 1);
    signal_run(
        x->signal,
        [](void*, const signal_block* b) {
            using namespace std::chrono;
            // Half the time that the block lasts: 512 frames at 48000 are 10.7 ms, so this takes
            // about 5.3 ms. It spins and does not sleep, which keeps the processor busy.
            const auto end =
                steady_clock::now() + duration<double>(0.5 * (double)b->frames / b->rate);
            while (steady_clock::now() < end) {
            }
            std::fill_n(b->out[0], b->frames, 0.0);
        },
        nullptr, nullptr);
    return x;
}

} // namespace

TEST_F(EngineDevices, PlayEditsAndSwitchesAsTheyCome) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    send("out", "1");
    FakeDevices& devices = fake_devices();
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    EXPECT_STREQ(devices.playing, "Speakers");
    double rate = 0; // the device has no 44100 Hz
    object_method(dsp(), "getsr"_sym, &rate);
    EXPECT_EQ(rate, 48000);
    // The graph is rebuilt while the sound runs: the tone is cut off and connected again, and an
    // object comes and goes, a hundred times. The tone has to be there afterwards.
    for (int i = 0; i < 100; ++i) {
        disconnect("osc", 0, "out", 0);
        add("more" + std::to_string(i), "cycle~ 300");
        connect("osc", 0, "out", 0);
        sched_dequeue();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        remove("more" + std::to_string(i));
    }
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    send("out", "0");
    // The tone never gets as high as 2, so this value marks that nothing has been stored since. If
    // it is still there after 20 ms, the device has played no block.
    devices.peak = 2;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_TRUE(wait([&] { // it falls, then the device stops
        const float before = devices.peak.exchange(2);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return before == 2 || devices.peak == 2;
    }));
}

// As when a metro switches the sound off: nobody may wait for a thread that asks what time it is.
TEST_F(EngineDevices, StopWhileTheSchedulerIsHeld) {
    itm_initclass();
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    send("out", "1");
    ASSERT_TRUE(wait([&] { return fake_devices().peak > 0.9f; }));
    critical_region* const region = scheduler_get_timer_critical(scheduler_getglobal());
    critical_enter(region);
    // Time for the other threads to run into the region that is held here.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // Switching off must return while this thread holds the region. If it waited for a thread that
    // wants to enter, both would wait forever.
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    critical_exit(region);
    send("out", "1");
    fake_devices().peak = 0;
    EXPECT_TRUE(wait([&] { return fake_devices().peak > 0.9f; }));
}

// The thread beside the sound may be waiting for the transport while the device is changed.
TEST_F(EngineDevices, LeaveNoThreadBehind) {
    // The refresh function is a plain function pointer, so its lambda can't capture anything and
    // has to use statics.
    static std::atomic<bool> asked;
    static std::mutex busy;
    static itm_syncrecord transport{};
    transport.refresh = [](itm_syncrecord*) {
        // This is set before the lock is tried, so the test knows that the thread is about to
        // wait.
        asked = true;
        const std::lock_guard wait(busy);
    };
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    // The symbol leads the engine to this transport. What was there before is put back at the end,
    // as other tests share the symbol.
    void* const before = std::exchange("##plugsync_host##"_sym->thing, (object*)&transport);
    {
        // The lock is held through both changes of device, so each has to succeed while an earlier
        // thread is still stuck. It is released at the end of the block, and then the threads can
        // finish.
        const std::lock_guard hold(busy);
        send("out", "1");
        ASSERT_TRUE(wait([] { return asked.load(); }));
        for (const char* const each : {"Headphones", "Speakers"}) { // with a thread for each
            object_attr_setsym(dsp(), "output"_sym, gensym(each));
            ASSERT_TRUE(wait([&] { return std::string(fake_devices().playing) == each; }));
        }
    }
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    // Linux lists the threads of a process in this folder, with the name of each and a line break
    // in "comm". Threads need a moment to end, so the list is read again until none has the name.
    EXPECT_TRUE(wait([] {
        bool found = false;
        for (const auto& each : std::filesystem::directory_iterator("/proc/self/task"))
            found |= read_file(each.path() / "comm") == "zub pulse\n";
        return !found;
    }));
    "##plugsync_host##"_sym->thing = (object*)before;
}

TEST_F(EngineDevices, GoOnWithTheNextWhenOneIsPulledOut) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    FakeDevices& devices = fake_devices();
    object_attr_setsym(dsp(), "output"_sym, "Headphones"_sym);
    object_attr_setlong(dsp(), "audioclock"_sym, 1);
    send("out", "1");
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    EXPECT_STREQ(devices.playing, "Headphones");
    // Taking the messages here leaves only those of the pulled device for the comparison below.
    posted();
    // The list changes before the device stops. The other way round, the engine could look in
    // between and still find "Headphones".
    devices.names = {"Speakers"};
    devices.pulled = true;
    ASSERT_TRUE(wait([&] { return std::string(devices.playing) == "Speakers"; }));
    EXPECT_EQ(posted(), "audio device \"Headphones\" stopped\n"
                        "audio device \"Headphones\" can't be used now: \"Speakers\" plays");
    devices.peak = 0;
    devices.pulled = false;
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    EXPECT_EQ(object_attr_getlong(dsp(), "attr_dspstate"_sym), 1);
    // And back as soon as it is there again.
    wait([&] { return false; }); // it has been looked for
    // The wait above always lasts its full five seconds, so the engine had time to look for
    // "Headphones" in vain. It has to be found by a later look.
    devices.names = {"Speakers", "Headphones"};
    EXPECT_TRUE(wait([&] { return std::string(devices.playing) == "Headphones"; }));
    // Nothing is left: time goes on all the same.
    devices.names.clear();
    devices.pulled = true;
    posted();
    std::string told;
    // posted() hands out only what is new, so the text is gathered until the message is in it,
    // whatever comes before.
    EXPECT_TRUE(wait([&] {
        told += posted();
        return told.find("no audio device: nothing is heard") != std::string::npos;
    }));
    object_attr_setlong(dsp(), "audioclock"_sym, 0);
}

// Opening it anew would be one more gap. Nobody hears of what is over.
TEST_F(EngineDevices, GoOnWhenTheyRecoveredWhileTheMainThreadWasBusy) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    FakeDevices& devices = fake_devices();
    send("out", "1");
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    const int opened = devices.opened;
    posted();
    static std::atomic<bool> asked; // for the main thread
    // What is waiting already is done first, so that asked can only come from work that is queued
    // later.
    sched_dequeue();
    sched_set_triggerscheddequeuemethod([] { asked = true; });
    // Like wait(), but without sched_dequeue(): the main thread does none of its work, as if it
    // were busy.
    const auto busy = [](auto ready) {
        for (int i = 0; i < 2500 && !ready(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return ready();
    };
    devices.pulled = true;
    EXPECT_TRUE(busy([] { return asked.load(); })); // it was missed
    sched_set_triggerscheddequeuemethod(nullptr);
    // The device plays again before the main thread gets to the queued work. When it does, in the
    // sched_dequeue() below, it has to see that nothing is left to do.
    devices.peak = 0;
    devices.pulled = false;
    ASSERT_TRUE(busy([&] { return devices.peak > 0.9f; }));
    sched_dequeue();
    // The same count means that the device was not opened a second time.
    EXPECT_EQ(devices.opened, opened);
    EXPECT_EQ(posted(), "");

    // The next time is noticed, too.
    devices.pulled = true;
    EXPECT_TRUE(wait([&] { return devices.opened > opened; }));
    devices.pulled = false;
}

// Drivers go on listing the default one, whatever happens to the card behind it.
TEST_F(EngineDevices, PlayAgainWhenTheOnlyCardComesBack) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    FakeDevices& devices = fake_devices();
    send("out", "1");
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    posted();
    // The names stay in the list, so the engine can't tell from it that the card is gone or when
    // it returns.
    devices.gone = devices.pulled = true;
    std::string told;
    const auto silent = [&] {
        told += posted();
        return told.find("no audio device: nothing is heard") != std::string::npos;
    };
    ASSERT_TRUE(wait(silent));
    devices.peak = 0;
    devices.gone = devices.pulled = false;
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));

    // One that goes on to be there is tried when it is chosen once more.
    devices.pulled = true;
    // silent() searches all the text so far. Without clearing it, the message from the first time
    // would be found at once.
    told.clear();
    ASSERT_TRUE(wait(silent));
    devices.peak = 0;
    devices.pulled = false;
    object_attr_setsym(dsp(), "output"_sym, ""_sym);
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; }));
}

// The last driver is the only one that has a device, and that comes late: a sound server, say.
TEST_F(EngineDevices, AreLookedForInEachDriver) {
    make("out: dac~ 1");
    FakeDevices& devices = fake_devices();
    // The fake driver starts without devices, so unless the machine has a real card, every driver
    // fails.
    devices.names.clear();
    object_attr_setsym(dsp(), "driver"_sym, "Automatic"_sym);
    posted();
    send("out", "1");
    // There is no waiting before this: the engine tells at once if it found nothing. Silence here
    // means that some real device was opened.
    const std::string told = posted();
    if (told.empty())
        GTEST_SKIP() << "this machine has a sound card, which plays";
    EXPECT_EQ(told, "no audio device: nothing is heard");
    // The order is turned round, and "Headphones" plays: without a choice, the first in the list
    // is taken.
    devices.names = {"Headphones", "Speakers"};
    EXPECT_TRUE(wait([&] { return std::string(devices.playing) == "Headphones"; }));
    EXPECT_EQ(posted(), "audio device \"Headphones\" is back");
    object_attr_setsym(dsp(), "output"_sym, "Speakers"_sym);
    EXPECT_TRUE(wait([&] { return std::string(devices.playing) == "Speakers"; }));
    EXPECT_EQ(posted(), "");
}

TEST_F(EngineDevices, TellWhatIsMissing) {
    make("out: dac~ 1 3 4\n"
         "osc: cycle~ 441\n"
         "osc 0 -> out 0");
    ASSERT_TRUE(wait([&] { return fake_devices().peak > 0.9f; }));
    EXPECT_EQ(posted(), "audio device \"Speakers\" has no channels 3, 4: only 2");
    add("late", "dac~ 1 9");
    sched_dequeue();
    // Only the new object's channel is named. Channels 3 and 4, told before, are not repeated.
    EXPECT_EQ(posted(), "audio device \"Speakers\" has no channel 9: only 2");

    // All of them.
    void* owner = nullptr;
    object_obex_lookup(p, "##mixerpatcherowner##"_sym, &owner);
    const auto missing = [&] {
        return std::string(object_attr_getsym(owner, "missing"_sym)->name);
    };
    EXPECT_EQ(missing(), "");
    fake_devices().names.clear();
    fake_devices().pulled = true;
    EXPECT_TRUE(wait([&] { return missing() == "No audio device: nothing is heard"; }));
    send("out", "0");
    EXPECT_EQ(missing(), "");
}

// Opening a server's device anew would drop connections that were made by hand.
TEST_F(EngineDevices, StayOpenWhereNothingCanChange) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    FakeDevices& devices = fake_devices();
    // The device gets a single rate and a single size, so no setting can change what it does. The
    // old lists are kept for the end, as this state outlives the test.
    const auto rates = std::exchange(devices.rates, {48000});
    const auto sizes = std::exchange(devices.sizes, {512});
    // A size is set before the device is opened, so this one is not among the messages compared
    // below.
    object_attr_setlong(dsp(), "vectorsize"_sym, 64);
    send("out", "1");
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    posted();
    const int opened = devices.opened;
    int looks = 0;
    for (const auto& [name, value] : {std::pair("vectorsize", 128), {"samplerate", 44100}}) {
        object_attr_setlong(dsp(), gensym(name), value);
        // About fifty looks of 2 ms, time enough to open the device anew if the engine wanted to.
        // The count goes on from 51 after the first setting, so the second wait ends at 100.
        wait([&] { return ++looks % 50 == 0; });
        EXPECT_EQ(object_attr_getlong(dsp(), gensym(name)), value); // the preferences keep it
    }
    EXPECT_EQ(devices.opened, opened);
    EXPECT_EQ(posted(), "audio device \"Speakers\" decides that itself: it stays at 512\n"
                        "audio device \"Speakers\" decides that itself: it stays at 48000");
    object_attr_setlong(dsp(), "vectorsize"_sym, 0);
    send("out", "0");
    // The lists may be read while the device plays, so they are put back only when nothing plays
    // or no new peak has come since the last look.
    ASSERT_TRUE(wait([&] { return !*devices.playing || devices.peak.exchange(2) == 2; }));
    devices.rates = rates;
    devices.sizes = sizes;
}

// The main thread would wait for the end of such a block.
TEST_F(EngineDevices, PlayNoEndlessBlocksToNobody) {
    object_attr_setsym(dsp(), "driver"_sym, "None"_sym);
    // Both settings are brought into range when they are set, and reading them shows the result.
    // At the limits, 8192 frames at 8000 Hz, a block lasts just over a second, which the main
    // thread can wait for.
    object_attr_setlong(dsp(), "samplerate"_sym, 5); // too few to hear anything
    EXPECT_EQ(object_attr_getlong(dsp(), "samplerate"_sym), 8000);
    object_attr_setlong(dsp(), "vectorsize"_sym, 9'999'999'999);
    EXPECT_EQ(object_attr_getlong(dsp(), "vectorsize"_sym), 8192);
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    send("out", "1");
    std::string told;
    int looks = 0;
    // About a second of work, with all messages gathered, in which the engine must not take the
    // slow blocks for a device that stopped.
    wait([&] {
        told += posted();
        return ++looks > 500;
    });
    EXPECT_EQ(told.find("stopped"), std::string::npos) << told;
    for (const char* const each : {"samplerate", "vectorsize"})
        object_attr_setlong(dsp(), gensym(each), 0);
}

// An object that takes half the time there is.
TEST_F(EngineDevices, TellHowBusyTheyAre) {
    if (!s_busy) {
        s_busy = class_new(
            "busy~", (method)busy_new, (method) + [](hanging* x) { signal_free(x->signal); },
            sizeof(hanging), nullptr, ATYPE_GIMME, 0);
        class_addsignal(s_busy);
        class_register("box"_sym, s_busy);
    }
    // This takes the place of the application and only remembers which category of the preferences
    // it was asked to show.
    struct application {
        object ob;
        symbol* shown;
    };
    // A local static runs its initializer once, so the class is registered a single time even if
    // the test is repeated.
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("settingsshower", nullptr, nullptr, sizeof(application), nullptr, 0);
        class_addmethod(
            made, (method) + [](application* x, symbol* category) { x->shown = category; },
            "preferences", ATYPE_SYM, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    auto* const shower = (application*)object_alloc(c);
    void* const before = std::exchange("zub"_sym->thing, (object*)shower);
    make("busy: busy~\n"
         "out: dac~ 1\n"
         "busy 0 -> out 0");
    // The sound is still off: the same message that reports the load later shows the settings now
    // and posts nothing.
    object_method(dsp(), "status"_sym);
    EXPECT_EQ(shower->shown, "Audio"_sym); // where the settings are
    EXPECT_EQ(posted(), "");
    send("out", "1");
    double rate = 0, load = 0;
    long late = -1;
    char name[20] = "";
    EXPECT_TRUE(wait([&] {
        // Older messages are thrown away, so the scan below sees only the answer to "status".
        posted();
        object_method(dsp(), "status"_sym);
        // At most 19 characters fit into name beside the closing zero. If the text has another
        // form, the values from before stay and the wait goes on.
        sscanf(posted().c_str(), "audio device \"%19[^\"]\": %lf Hz, load %lf %%, %ld late", name,
               &rate, &load, &late);
        // The object alone takes about 50 percent. 20 leaves room for a load that is still rising.
        return load > 20;
    })) << load;
    EXPECT_STREQ(name, "Speakers");
    EXPECT_EQ(rate, 48000);
    EXPECT_GE(late, 0);
    // The sound stops before the old application is put back and this one is freed.
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    "zub"_sym->thing = (object*)before;
    object_free(shower);
}

// Whoever performs can still save, at least.
TEST_F(EngineDevices, WaitForNoObjectThatHangs) {
    define_hanging();
    make("osc: cycle~ 441\n"
         "bad: hanging~\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0\n"
         "bad 0 -> out 0");
    send("out", "1");
    FakeDevices& devices = fake_devices();
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    posted();
    s_hangs = true;
    // From here on the audio thread is inside the object, so the change of device meets a block
    // that does not end.
    ASSERT_TRUE(wait([] { return s_waits.load(); }));
    object_attr_setsym(dsp(), "output"_sym, "Headphones"_sym);
    std::string told;
    // The main thread comes back and tells of it, although the block is still stuck.
    EXPECT_TRUE(wait([&] { return !(told += posted()).empty(); }));
    send("out", "0");
    // The object is removed while its function is still running, and the sound is switched on
    // again before the block is let go.
    remove("bad");
    send("out", "1");
    s_hangs = false;
    devices.peak = 0;
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f && *devices.playing == 'H'; }));
    // What was told during the hang and after it is compared together, so the message has to come
    // exactly once.
    EXPECT_EQ(told + posted(), "the sound stands still: an object or a plug-in hangs");
}

// The main thread waits for the end of a block that begins while the device is told to stop.
TEST_F(EngineDevices, AskNoObjectWhileTheyClose) {
    define_hanging();
    make("one: hanging~\n"
         "osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "one 0 -> out 0\n"
         "osc 0 -> out 0");
    send("out", "1");
    FakeDevices& devices = fake_devices();
    ASSERT_TRUE(wait([&] { return devices.peak > 0.9f; }));
    // -1 stands for a last block that has not come, so the test can't pass without one.
    std::atomic<long> asked{-1};
    // The device hands over the playing of its last block. Counting before and after it shows how
    // often hanging~ was asked in that block alone.
    devices.last = [&](const std::function<void()>& play) {
        const long before = s_asked;
        play();
        asked = s_asked - before;
    };
    object_attr_setsym(dsp(), "output"_sym, "Headphones"_sym);
    EXPECT_TRUE(wait([&] { return *devices.playing == 'H'; }));
    // The block was played, but the object was left out of it. One that hangs there would hold up
    // the main thread.
    EXPECT_EQ(asked, 0);
    devices.peak = 0;
    EXPECT_TRUE(wait([&] { return devices.peak > 0.9f; })); // the next one plays
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
