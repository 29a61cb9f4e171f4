// The engine with a sound card, while patchers are edited, another thread sends messages and files
// are read.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "tests/audio/withoutwindows/engine.h"
#include "tests/soundcard/cards.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/audioplugin.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/itm.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <cstddef>
#include <cstring>
#include <pthread.h>
#include <semaphore>
#include <thread>
#include <utility>

namespace {

// Gives the engine a sound card made in the test's folder, whose output can be read back from the
// file "speakers". Tests connect their objects to out, a dac~ with two channels, and start it
// themselves by sending it "1".
class EngineOnThreads : public EngineWithoutWindows {
protected:
    void SetUp() override {
        EngineWithoutWindows::SetUp();
        // Has to be set before the driver is chosen, as ALSA finds its cards through this
        // variable.
        setenv("ALSA_CONFIG_PATH", make_cards(folder).c_str(), true);
        object_attr_setsym(dsp(), "driver"_sym, "ALSA"_sym);
        out = add("dac~ 1 2");
    }
    void TearDown() override {
        EngineWithoutWindows::TearDown();
        unsetenv("ALSA_CONFIG_PATH");
    }

    // Both at once, until the other thread is through.
    static void while_elsewhere(const std::function<void()>& work,
                                const std::function<void(int)>& here) {
        // Runs here() on the test's thread, with a turn after each round, while work() runs on
        // another. The number of rounds depends on timing and can be zero if work() is quick, so
        // here() must not be relied on to have happened. The last turn handles what the thread
        // queued just before it ended.
        std::atomic<bool> done = false;
        std::thread other([&] {
            work();
            done = true;
        });
        for (int i = 0; !done; ++i) {
            here(i);
            turn();
        }
        other.join();
        turn();
    }
    std::string save(const char* name, long frames) const {
        // A constant level other than zero, so that sounds() can tell the file from silence
        // wherever it is in it.
        const std::vector<float> level((size_t)frames, 0.5f);
        void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
        object_method(file, "open"_sym, (long)id(), name, 0L, 0L);
        object_method(file, "format"_sym, (long)filetype("WAVE"));
        ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, 44100);
        EXPECT_FALSE(object_method(file, "writefloats"_sym, level.data(), frames, 1L, 32L, 1L));
        object_free(file);
        return (folder / name).string();
    }
    // Whether something is heard from now on.
    bool sounds() const {
        // Looks at the last 8 bytes of what was played, since earlier sound would prove nothing
        // about now. If they are all zero it takes another turn and reads the file again, which
        // has grown if audio still runs.
        for (int i = 0; i < 5000; ++i) {
            turn();
            const std::string played = read("speakers");
            if (played.size() > 8 && played.substr(played.size() - 8) != std::string(8, '\0'))
                return true;
        }
        return false;
    }

    _jbox* out = nullptr;
};

} // namespace

TEST_F(EngineOnThreads, PlaysFilesWhileEverybodyIsAtWork) {
    // At 44100 frames a second the first lasts about 1.4 seconds and the second about 70
    // milliseconds, so the short one can also reach its end by itself amid the messages.
    const std::string a = save("a.wav", 60000), b = save("b.wav", 3000);
    _jbox *const play = add("sfplay~ 1 0 1 @audiofile " + a), *const tone = add("cycle~ 441"),
                 *const meter = add("snapshot~ 5");
    connect(play, 0, out, 0);
    connect(tone, 0, meter, 0);
    send_text(object_of(out), 0, "1");
    while_elsewhere(
        [&] {
            const char* const messages[] = {"1",      "loop 1",     "pause", "resume",
                                            "loop 0", "toggleplay", "0",     "1"};
            // The 400 rounds go through these eight messages 50 times, with pauses that add up to
            // at least 0.8 seconds.
            for (int i = 0; i < 400; ++i) {
                send_text(object_of(play), 0, messages[i % std::size(messages)]);
                send_text(object_of(tone), 0, std::to_string(100 + i));
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
        },
        [&](int i) {
            // connect returns the new line, which is freed at once, so the graph is edited twice
            // in each round while it plays.
            object_free(connect(tone, 0, out, 1));
            // Opens b at rounds 0, 40 and 80, and a at 20, 60 and 100.
            if (i % 20 == 0)
                send_text(object_of(play), 0, "open " + (i % 40 ? a : b));
            // Round 25 sets 48000, round 75 sets 44100, round 125 sets 48000 again, so the value
            // differs each time. The offset of 25 keeps it apart from the rounds that open a file.
            if (i % 50 == 25)
                object_attr_setlong(dsp(), "samplerate"_sym, i % 100 == 25 ? 48000 : 44100);
            long plays = 0, loops = 0;
            double place = 0;
            object_method(object_of(play), "getplaystate"_sym, &plays, &place, &loops);
        });
    // Where the messages left the player depends on timing, so it is brought to a known state.
    // Looping keeps it audible for longer than the file lasts.
    send_text(object_of(play), 0, "open " + a);
    send_text(object_of(play), 0, "loop 1");
    send_text(object_of(play), 0, "1");
    EXPECT_TRUE(sounds());
}

// In overdrive its thread runs them while it leads, else the timer thread. None is forgotten, and
// whoever ends its lead waits for the one that runs.
TEST_F(EngineOnThreads, LeadsClocksThatAreSetWhileItBeginsAndEnds) {
    // Released at the end of a run and taken by runs(), which sets the clock just once before it
    // waits. One permit is therefore enough.
    static std::binary_semaphore ran(0);
    static std::atomic<bool> led, running, leads, late;
    leads = true;
    const method run = (method) + [](void*) {
        char name[16] = "";
        pthread_getname_np(pthread_self(), name, sizeof name);
        // The thread's name tells who ran the clock: this one belongs to the engine, any other
        // counts as the timer thread.
        led = !strcmp(name, "zub pulse");
        running = led.load();
        // A run led by the engine is stretched over up to 500 yields, to give the end of the lead
        // a chance to fall into it. If leads turns false meanwhile, the engine gave up its lead
        // without waiting for this run.
        for (int i = 0; led && i < 500; ++i) {
            if (!leads)
                late = true;
            std::this_thread::yield();
        }
        running = false;
        ran.release();
    };
    struct clock* const timer = clock_new_withscheduler(nullptr, run, nullptr);
    const auto runs = [&] {
        // Due after half a millisecond. The 30 seconds are far more than it needs, so running out
        // of them means that the clock was forgotten.
        clock_fdelay(timer, 0.5);
        return ran.try_acquire_for(std::chrono::seconds(30));
    };
    connect(add("cycle~ 441"), 0, out, 0);
    start_system_time();
    g_zub_preempt = 1;
    systimer_start();
    object_attr_setlong(dsp(), "audioclock"_sym, 1);
    send_text(object_of(out), 0, "1");
    EXPECT_TRUE(wait([&] { return !runs() || led; }));
    while_elsewhere(
        [&] {
            int count = 0;
            // Stops at the first run that is missing, so a count below 200 shows how many came
            // before it.
            while (count < 200 && runs())
                ++count;
            EXPECT_EQ(count, 200);
        },
        [&](int) {
            // Set before the lead begins, and cleared below once the call that ends it has
            // returned. With any other order a proper run could be taken for a late one.
            leads = true;
            object_attr_setlong(dsp(), "audioclock"_sym, 1);
            // Waits for a run led by the engine to be under way, so that the lead ends in the
            // middle of it. The number of yields is limited because no such run may come, for
            // instance when the other thread has finished its 200.
            for (int i = 0; i < 10000 && !running; ++i)
                std::this_thread::yield();
            object_attr_setlong(dsp(), "audioclock"_sym, 0);
            leads = false;
        });
    EXPECT_FALSE(late);
    leads = true;
    object_attr_setlong(dsp(), "audioclock"_sym, 1);
    // The wait also ends when a run is missing, so led is checked separately afterwards.
    EXPECT_TRUE(wait([&] { return !runs() || led; }));
    EXPECT_TRUE(led);
    object_attr_setlong(dsp(), "audioclock"_sym, 0);
    // With the lead ended, this run has to come from the timer thread, which clears led.
    EXPECT_TRUE(runs());
    EXPECT_FALSE(led);
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
    systimer_stop();
    // This is a global, so it is put back for the tests that follow.
    g_zub_preempt = 0;
    freeobject(timer);
    pass_time(systimer_gettime() - now() + 1);
}

// --- A plug-in that only listens

namespace {

// Takes the place of a loaded plug-in and records what the engine tells it. The audio thread
// writes the counters in plugin_perform while the test reads them, hence the atomics; keys is
// touched by plugin_perform alone. ob must stay first, because the pointer from object_alloc is
// used as a plugin.
struct plugin {
    object ob;
    void* owner;
    int64_t ins, outs, parameters;
    std::atomic<long> held;  // notes that sound
    std::atomic<bool> ended; // it got a controller: the last event
    std::atomic<long> times; // that it was told,
    std::atomic<long> mixed; // and those of them that nobody gave
    bool keys[128];
};
zubclass* s_plugin_class;
plugin* s_plugin; // the last one

void* plugin_new(symbol*, const char*, long, void* owner) {
    // Kept so that a test can look at the plug-in that vst~ has made for itself.
    auto* const x = s_plugin = (plugin*)object_alloc(s_plugin_class);
    x->owner = owner;
    x->ins = x->outs = 2;
    x->parameters = 3;
    return x;
}

// Tells a parameter and asks for the time in each block.
void plugin_perform(plugin* x, double**, long, long, lockfreequeue* in, lockfreequeue*) {
    uint8_t event[4];
    // The pop returns zero as long as it delivers an event, so this empties the queue in the order
    // it was filled. Bytes 1 and 2 are read as key and velocity, and velocity 0 ends a note.
    while (!lockfreequeue_pop(in, event)) {
        // The mask keeps the index within the 128 entries, whatever the byte holds.
        bool& key = x->keys[event[1] & 127];
        const bool sounds = event[2];
        // Only a change of the key's state counts. If key 60 is struck twice and released once,
        // held goes up by one and down by one, and ends at 0.
        if (event[0] == 176)
            x->ended = true;
        else if (std::exchange(key, sounds) != sounds)
            x->held += sounds ? 1 : -1;
    }
    // Stays null if the owner has no time to give; such a block is not counted in times.
    itm_syncrecord* time = nullptr;
    ((audioplugin_timeupdate)zgetfn(x->owner, "timeupdate"_sym))(x->owner, &time);
    if (time) {
        // answer() writes one number into all four fields. A tempo of 7 beside units of 8 would
        // thus come from two different answers, and adds one here however many fields differ.
        x->mixed += time->quarters != time->tempo || time->units != time->tempo ||
                    (double)time->numerator != time->tempo;
        // Counted after mixed, so a time that the test sees in times has already been judged.
        ++x->times;
    }
    ((audioplugin_parameterchanged)zgetfn(x->owner, "parameterchanged"_sym))(x->owner, 1, 0.5f);
}

// Both tests with a plug-in call this. The class is registered for the whole process, so a second
// call in the same process leaves it as it is.
void make_plugin_class() {
    if (s_plugin_class)
        return;
    zubclass* const c = s_plugin_class = class_new("jpluginwrapper", (method)plugin_new, nullptr,
                                                   sizeof(plugin), nullptr, ATYPE_CANT, 0);
    // Says yes to processing in 64 bits, which is what plugin_perform does under the name
    // perform64.
    class_addmethod(
        c, (method) + [](void*) { return 1L; }, "canperform64", ATYPE_CANT, 0);
    class_addmethod(c, (method)plugin_perform, "perform64", ATYPE_CANT, 0);
    for (const char* const name : {"prepare", "closeeditor"})
        class_addmethod(
            c, (method) + [](void*) {}, name, ATYPE_CANT, 0);
    // The attributes read straight from the struct by offset, so the fields must be as wide as the
    // attribute type says, and plugin_new has to fill them.
    for (const auto& [name, place] : {std::pair("numinputs", offsetof(plugin, ins)),
                                      {"numoutputs", offsetof(plugin, outs)},
                                      {"parametercount", offsetof(plugin, parameters)}})
        class_addattr(c, attr_offset_new(name, "long"_sym, 0, nullptr, nullptr, (long)place));
    class_register("nobox"_sym, c);
}

} // namespace

TEST_F(EngineOnThreads, EndsEachNoteOfAPluginThatIsSwitchedOffAndOn) {
    make_plugin_class();
    // An empty file will do, since plugin_new reads nothing and just the path matters.
    write("a.vst3", "");
    _jbox* const box = add("vst~ " + (folder / "a.vst3").string());
    connect(box, 0, out, 0);
    send_text(object_of(out), 0, "1");
    while_elsewhere(
        [&] {
            for (int i = 0; i < 2000; ++i) {
                // Two messages in a row share a key: 10 strikes key 5 with velocity 100 and 11
                // ends it with 0. The last index, 1999, is odd, so every note that was started has
                // also been ended when the thread is through.
                const std::string key = std::to_string(i / 2 % 128);
                send_text(object_of(box), 0, "midievent 144 " + key + (i % 2 ? " 0" : " 100"));
                if (i % 10 == 0)
                    std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
        },
        [&](int i) {
            // On for seven rounds and off for three, so that strikes and releases also fall into
            // times when no block is played.
            send_text(object_of(out), 0, i % 10 < 7 ? "1" : "0");
            object_free(connect(box, 1, out, 1));
        });
    ASSERT_TRUE(s_plugin);
    send_text(object_of(out), 0, "1");
    // Sent after all the notes. As the plug-in takes its events in order, it has seen everything
    // before this one once ended is set, and held can be judged.
    send_text(object_of(box), 0, "midievent 176 7 100");
    for (int i = 0; i < 5000 && !s_plugin->ended; ++i)
        turn();
    EXPECT_TRUE(s_plugin->ended);
    // A note whose end was lost while audio was off would leave this above zero.
    EXPECT_EQ(s_plugin->held, 0);
}

namespace {

// A transport that may be busy. Each of its answers is made of one number.
std::atomic<bool> s_free;
// How many threads are inside answer() and have not been let go.
std::atomic<long> s_waiting;

// Fills the record with the next number, but first holds the calling thread while s_free is false.
// The threads that were held then wait for one another, so that they write as nearly at once as
// possible. The spin also ends if s_free turns false again, so nobody is stuck here because of
// newcomers.
void answer(itm_syncrecord* record) {
    static std::atomic<long> answers;
    ++s_waiting;
    s_free.wait(false);
    --s_waiting;
    while (s_waiting && s_free) // all go on at the same time
        std::this_thread::yield();
    record->numerator = ++answers;
    record->quarters = record->units = record->tempo = (double)record->numerator;
}

} // namespace

#ifdef __SANITIZE_THREAD__
constexpr int rounds = 1, most = 2; // each library that is opened takes it long
#else
constexpr int rounds = 10, most = 6;
#endif

// Each time the device changes, a thread stays behind that still waits for the transport.
TEST_F(EngineOnThreads, TellsPluginsOneTimeOfTheTransportWhenManyThreadsAskedForIt) {
    // It stays, as does the last thread for a moment.
    static itm_syncrecord transport = [] {
        itm_syncrecord made{};
        made.beat = 1;
        made.denominator = 4;
        made.refresh = answer;
        return made;
    }();
    "##plugsync_host##"_sym->thing = (object*)&transport;
    // Open at first, so that the plug-in gets its first times without anybody being held.
    s_free = true;
    make_plugin_class();
    write("a.vst3", "");
    connect(add("vst~ " + (folder / "a.vst3").string()), 0, out, 0);
    send_text(object_of(out), 0, "1");
    ASSERT_TRUE(wait([] { return s_plugin && s_plugin->times; }));
    for (int round = 0; round < rounds; ++round) {
        // From here on, whoever asks the transport is held in answer().
        s_free = false;
        const long before = s_plugin->times;
        // The plug-in must go on being told a time although the transport is silent. One more
        // could stem from a block that was already under way when before was read, so two are
        // asked for.
        EXPECT_TRUE(wait([&] { return s_plugin->times > before + 1; }));
        for (int threads = 1; threads <= most; ++threads) {
            // Odd numbers set 48000 and even ones 44100. As most is even, a round ends on 44100
            // and the next begins with 48000, so each step really changes the device and leaves
            // one more thread waiting.
            object_attr_setlong(dsp(), "samplerate"_sym, threads % 2 ? 48000 : 44100);
            EXPECT_TRUE(wait([&] { return s_waiting >= threads; }));
        }
        // The value must change before the threads are woken, since a woken thread that still
        // reads false goes back to waiting.
        s_free = true;
        s_free.notify_all();
        // All have to be out before the next round closes the transport again, or they would be
        // held once more and counted among its threads.
        while (s_waiting)
            std::this_thread::yield();
    }
    EXPECT_EQ(s_plugin->mixed, 0);
}

// The script lists the paths 1 to 30 and is then run for single plug-ins. It fails for 7 and kills
// itself for 8, while the others succeed; the slash in the patterns keeps 17 and 28 from matching.
// The test's own turns drive the scan, and between them it asks for the progress.
TEST_F(EngineOnThreads, LooksForPluginsWhileSomebodyAsksHowFarItIs) {
    // Thirty of them.
    write_scanner(R"([ $1 = list ] && seq -f /plugins/%g.vst3 30
                     case $3 in
                     */7.vst3) exit 1 ;;
                     */8.vst3) kill -9 $$ ;;
                     esac)");
    // These functions are reached through the thing of a symbol, so each result has to be cast to
    // its exact signature before it is called.
    const auto call = [](const char* name) { return gensym(name)->thing; };
    const auto percent = (long (*)(long))call("##setplugpath_vstscan_percent##");
    const auto progress = (const char* (*)(long))call("##setplugpath_vstscan_progressmsg##");
    // Drops what was posted earlier, so that the comparison at the end sees the messages of this
    // scan alone.
    posted();
    ((void (*)(void*, symbol*, long, atom*))call("##setplugpath_fullscan##"))(nullptr, nullptr, 0,
                                                                              nullptr);
    long before = 0;
    // A negative percentage means that no scan is running and ends the loop. Until then it may
    // stand still but not fall, and before keeps the last value that was not negative.
    for (long now; (now = percent(0)) >= 0; before = now) {
        EXPECT_GE(now, before);
        EXPECT_EQ(strncmp(progress(0), "Scanning ", 9), 0);
        turn();
    }
    // Fails if the scan was over at once or did not get beyond 0.
    EXPECT_GT(before, 0);
    // The whole text is compared, so the 28 plug-ins that went well must not have posted anything.
    // An exit with an error and a death by signal are told apart.
    EXPECT_EQ(posted(), "/plugins/7.vst3: there is no plug-in in it\n"
                        "/plugins/8.vst3: the plug-in crashed or hung while it was looked into");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
