/*
 * Speaks to the audio wrapper by messages, as its users do, with the fake driver beneath it. One
 * test asks for names, indices and defaults; the other starts a device and follows its blocks
 * through the wrapper to a callback. The state of the driver outlives each test, so counts are
 * compared with earlier ones.
 */
#include "kernel/object/symbol_literal.h"
#include "tests/objects/audio/fakedevices.h"
#include "tests/view/support/view.h"
#include "zub/audiodevice.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <thread>

namespace {

class AudioDevices : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // Asking for the state also adds the driver, so this has to come before an object of type
        // "Fake" is made.
        fake_devices().names = {"Speakers", "Headphones"};
        fake_devices().pulled = false;
        x = object_new("nobox"_sym, "jaudiowrapper"_sym, this, "Fake"_sym);
        ASSERT_TRUE(x);
    }
    void TearDown() override {
        // TearDown runs even if the assertion in SetUp has failed, and then there is nothing to
        // free.
        if (x)
            object_free(x);
        ViewTest::TearDown();
    }
    // Puts a space after each name, the last one too. The wrapper allocates the array and the
    // caller frees it.
    std::string names(long output) {
        symbol** all = nullptr;
        long count = 0;
        object_method(x, "getdevicenames"_sym, output, &all, &count);
        std::string text;
        for (long i = 0; i < count; ++i)
            text += std::string(all[i]->name) + " ";
        sysmem_freeptr(all);
        return text;
    }
    long get(const char* message) {
        // No answer that is expected here, so a message that writes nothing can't pass for a 0.
        long value = -7;
        object_method(x, gensym(message), &value);
        return value;
    }

    void* x = nullptr;
};

} // namespace

TEST_F(AudioDevices, TellWhatThereIs) {
    symbol* other = nullptr;
    // The wrapper puts "None" first, so its indices are one above the driver's: the preferred
    // output 0 is 1 here, and "Headphones" is 2.
    EXPECT_EQ(names(1), "None Speakers Headphones ");
    EXPECT_EQ(names(0), "None ");
    long index = -1;
    object_method(x, "getdefaultdeviceindex"_sym, 1L, &index);
    EXPECT_EQ(index, 1);
    object_method(x, "getdefaultdeviceindex"_sym, 0L, &index);
    EXPECT_EQ(index, 0);
    EXPECT_EQ(get("getcurrentoutputdeviceindex"), 0); // none was asked for
    object_method(x, "createdevice"_sym, nullptr, "Headphones"_sym);
    EXPECT_EQ(get("getcurrentoutputdeviceindex"), 2);
    EXPECT_EQ(get("getnumoutputchannels"), 2);
    EXPECT_EQ(get("getdefaultvectorsize"), 256);
    double rate = 0;
    object_method(x, "getdefaultsamplerate"_sym, &rate);
    EXPECT_EQ(rate, 48000);
    // The driver makes no device of this name, so the wrapper falls back to no channels and a
    // vector of 512.
    object_method(x, "createdevice"_sym, nullptr, "Unknown"_sym);
    EXPECT_EQ(get("getnumoutputchannels"), 0);
    EXPECT_EQ(get("getdefaultvectorsize"), 512);
    symbol** kept = &other;
    long count = -1;
    object_method(x, "getoutputchannelnames"_sym, &kept, &count);
    EXPECT_EQ(count, 0);
    // Clears what was posted so far, so that the next comparison sees the complaint about "Tape"
    // alone.
    posted();
    EXPECT_EQ(object_new("nobox"_sym, "jaudiowrapper"_sym, this, "Tape"_sym), nullptr);
    EXPECT_EQ(posted(), "unknown audio device type Tape");
    void* const first = object_new("nobox"_sym, "jaudiowrapper"_sym, this, ""_sym); // any
    EXPECT_TRUE(first);
    object_free(first);
}

TEST_F(AudioDevices, CallForBlocksAndStaySilentWithoutAnybody) {
    // Static, since functions without captures are needed to get plain function pointers. The
    // first two are atomic because the device's thread writes them; changes is written on the
    // test's own thread.
    static std::atomic<int> blocks;
    static std::atomic<void*> owner;
    static int changes;
    FakeDevices& devices = fake_devices();
    object_method(x, "setsamplerate"_sym, 48000L);
    object_method(x, "setvectorsize"_sym, 64L);
    const int opened = devices.opened;
    // Looks again every 2 milliseconds, up to 1000 times, so it gives up after some two seconds.
    const auto wait = [](auto ready) {
        for (int i = 0; i < 1000 && !ready(); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        return ready();
    };
    // Neither silence nor the 1e9 that the device fills in, so a peak of 0 must have been measured
    // anew: the wrapper has cleared the buffer though nobody plays.
    devices.peak = 5;
    object_method(x, "start"_sym);
    EXPECT_TRUE(wait([&] { return devices.peak == 0; })); // not what the buffer held
    object_method(x, "stop"_sym);
    const audiodevice_io play = [](void* x, const float* const*, int, float* const* out, int outs,
                                   int frames) {
        owner = x;
        // Plays one half only if all arguments are as the device gave them: two outputs, the right
        // one null, and 64 frames. Anything else plays silence, and the wait for a peak of 0.5
        // fails.
        std::fill_n(out[0], frames, outs == 2 && !out[1] && frames == 64 ? 0.5f : 0.0f);
        ++blocks;
    };
    const audiodevice_changed changed = [](void*) { ++changes; };
    object_method(x, "setiocallback"_sym, (void*)play);
    object_method(x, "sethardwarecallback"_sym, (void*)changed);
    object_method(x, "start"_sym);
    EXPECT_TRUE(wait([&] { return devices.peak == 0.5f; }));
    EXPECT_EQ(owner, this);
    // Two starts with a stop between them have opened the device once.
    EXPECT_EQ(devices.opened, opened + 1);
    object_method(x, "setsamplerate"_sym, 48000L); // as it is
    EXPECT_EQ(devices.opened, opened + 1);
    object_method(x, "setsamplerate"_sym, 96000L);
    EXPECT_EQ(devices.opened, opened + 2);
    // Reset after the device was opened anew, so that blocks counted from here on show that it
    // still plays at the new rate.
    blocks = 0;
    EXPECT_TRUE(wait([] { return blocks > 0; })); // it goes on
    devices.changed();
    EXPECT_EQ(changes, 1);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
