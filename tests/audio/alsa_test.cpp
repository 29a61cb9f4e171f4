// The engine with the drivers of real sound cards, of which ALSA's library has one made for tests.
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "tests/app/support/program.h"
#include "tests/audio/engine.h"
#include "tests/soundcard/cards.h"
#include "tests/support/folder.h"
#include "zub/attr.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

namespace fs = std::filesystem;

namespace {

// The left channel of what a card has played until now.
std::vector<double> played_into(const fs::path& card) {
    // A card that has played nothing yet may have no file. Then the first read fails and the
    // result is empty, which hear() takes as zero frames.
    std::ifstream file(card, std::ios::binary);
    std::vector<double> samples;
    // A frame is two 32-bit integers, and the left one is kept. Only whole frames count, so one
    // that the card has half written waits for the next call. Dividing by 2 to the 31st puts full
    // scale at 1: 0x40000000 becomes 0.5.
    for (int32_t frame[2]; file.read((char*)frame, sizeof frame);)
        samples.push_back(frame[0] / 0x1p31);
    return samples;
}

// Each card writes what it plays into a file in the test's folder, and the tests judge the sound
// by what is added there. Files with a suffix, such as "phones.stumbles", work the other way: a
// test creates them to make a card misbehave.
class SoundCards : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        // This comes before the driver is chosen, because ALSA's library finds its configuration,
        // and so these cards, through the environment.
        setenv("ALSA_CONFIG_PATH", make_cards(files.folder).c_str(), true);
        object_attr_setsym(dsp(), "driver"_sym, "ALSA"_sym);
        object_attr_setlong(dsp(), "samplerate"_sym, 0);
        make("osc: cycle~ 441\n"
             "out: dac~ 1\n"
             "osc 0 -> out 0");
    }
    void TearDown() override {
        // Tests change these two settings of dsp(), so they are set back before the engine is torn
        // down. The environment is cleared last, when nothing needs the cards any more.
        object_attr_setsym(dsp(), "output"_sym, ""_sym);
        object_attr_setlong(dsp(), "vectorsize"_sym, 0);
        EngineTest::TearDown();
        unsetenv("ALSA_CONFIG_PATH");
    }
    std::string card(const char* name) const { return (files.folder / name).string(); }

    std::vector<double> played(const char* name) const { return played_into(card(name)); }
    // The next half a second of it, while the main thread works.
    std::vector<double> hear(const char* name, size_t frames = 22050) {
        // What the file holds already is left out, so the result is only what was played after the
        // call. It may be longer than asked for, as all new frames are returned, or shorter when
        // ten seconds (2000 times 5 ms) pass first.
        const size_t before = played(name).size();
        for (int i = 0; i < 2000 && played(name).size() < before + frames; ++i) {
            sched_dequeue();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        std::vector<double> samples = played(name);
        // The smaller of the two counts keeps the end of the range inside the vector if the file
        // has become shorter than it was.
        samples.erase(samples.begin(), samples.begin() + (long)std::min(before, samples.size()));
        return samples;
    }
    // Turns a second.
    static double frequency(const std::vector<double>& samples, double rate) {
        // A rising passage through zero is placed between two samples by a straight line: from
        // -0.02 at 9 to 0.04 at 10 it lies at 10 - 0.04 / 0.06, about 9.33. Without this a short
        // recording could not be measured to 0.01 Hz.
        std::vector<double> risings;
        for (size_t i = 1; i < samples.size(); ++i)
            if (samples[i - 1] < 0 && samples[i] >= 0)
                risings.push_back((double)i - samples[i] / (samples[i] - samples[i - 1]));
        // Three risings at 100, 200 and 300 are two turns in 200 frames, which at 44100 gives 441.
        // With fewer than two there is no full turn to measure, and 0 fails the comparison with
        // 441.
        return risings.size() < 2
                   ? 0
                   : (double)(risings.size() - 1) * rate / (risings.back() - risings.front());
    }

    TestFolder files;
};

// No edge: a tone of 441 Hz has second differences of 0.004, and what is cut leaves more than 0.01.
constexpr double smooth = 0.006;

} // namespace

// The reader sleeps while nothing plays.
TEST_F(SoundCards, PlayFilesThatAreLongerThanWhatIsReadAhead) {
    void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
    // Six seconds at a constant 0.5, so a gap anywhere shows as a lower sample. The two passes
    // below hear about two and a half seconds of it and stay clear of its end.
    const std::vector<float> level(6 * 44100, 0.5f);
    object_method(file, "open"_sym, (long)files.id(), "level.wav", 0L, 0L);
    object_method(file, "format"_sym, (long)filetype("WAVE"));
    ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, 44100);
    object_method(file, "writefloats"_sym, level.data(), (long)level.size(), 1L, 32L, 1L);
    object_free(file);
    make("play: sfplay~ 1 120000 @audiofile " + (files.folder / "level.wav").string() +
         "\n"
         "out: dac~ 1\n"
         "play 0 -> out 0");
    send("out", "1");
    for (const char* const message : {"1", "resume"}) {
        // Some silence goes by first, so that both "1" and "resume" have to wake a reader that had
        // nothing to do.
        hear("speakers", 5000);
        send("play", message);
        hear("speakers", 11025); // until it is heard
        const std::vector<double> heard = hear("speakers", 44100);
        // The smallest element of an empty vector can't be read, so the test has to end here if
        // nothing came.
        ASSERT_FALSE(heard.empty());
        EXPECT_GT(*std::min_element(heard.begin(), heard.end()), 0.49) << message;
        send("play", "pause");
    }
}

TEST_F(SoundCards, PlayAtEveryRateAndSizeThatTheyHave) {
    send("out", "1");
    hear("speakers"); // the default one converts for it
    // The half second before this one is thrown away, as it holds the start of the sound, which
    // would count as an edge.
    std::vector<double> tone = hear("speakers");
    EXPECT_NEAR(frequency(tone, 44100), 441, 0.01);
    EXPECT_NEAR(peak(tone), 1, 0.001);
    EXPECT_LT(roughness(tone), smooth);

    const struct {
        const char* output;
        long rate, frames;
        double heard; // the rate
    } cases[] = {
        {"Speakers", 48000, 64, 48000}, {"Speakers", 22050, 4096, 22050},
        {"Phones", 0, 0, 48000}, // its only one
        {"Phones", 44100, 256, 48000},  {"Speakers", 44100, 480, 44100},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::Message() << each.output << " " << each.rate << " " << each.frames);
        // The three settings are changed one after the other while the sound is on, so the device
        // may change more than once. The 5000 frames heard next are dropped for that reason.
        object_attr_setsym(dsp(), "output"_sym, gensym(each.output));
        object_attr_setlong(dsp(), "samplerate"_sym, each.rate);
        object_attr_setlong(dsp(), "vectorsize"_sym, each.frames);
        const char* const name = *each.output == 'S' ? "speakers" : "phones";
        hear(name, 5000);
        tone = hear(name);
        double rate = 0;
        object_method(dsp(), "getsr"_sym, &rate);
        EXPECT_EQ(rate, each.heard);
        EXPECT_NEAR(frequency(tone, each.heard), 441, 0.01);
        // Second differences grow with the square of the step between samples. At 22050 the step
        // is twice that at 44100, so the tone itself reaches about 0.016, which four times the
        // limit, 0.024, still lets through.
        EXPECT_LT(roughness(tone), smooth * 4);
    }
    // Only the case that asks "Phones" for 44100 is told of. The one that asks for 0 leaves the
    // rate to the device, and "Speakers" takes each rate it is given.
    EXPECT_EQ(posted(), "audio device \"Phones\" decides that itself: it stays at 48000");
}

TEST_F(SoundCards, GoOnAfterAnUnderrunAndWithoutOneThatIsPulledOut) {
    object_attr_setsym(dsp(), "output"_sym, "Phones"_sym);
    send("out", "1");
    hear("phones");
    // The file asks the card for an underrun. The card takes it away when that has happened, so
    // the check below proves that the test did not pass without one.
    std::ofstream(card("phones.stumbles")) << "";
    hear("phones");
    EXPECT_FALSE(fs::exists(card("phones.stumbles")));
    EXPECT_NEAR(frequency(hear("phones"), 48000), 441, 0.01);
    EXPECT_EQ(posted(), "");

    std::ofstream(card("phones.pulled")) << "";
    // No start is thrown away here: the other card is measured from its first frame on, so the
    // margin is 1 Hz and not 0.01.
    EXPECT_NEAR(frequency(hear("speakers"), 44100), 441, 1);
    EXPECT_EQ(posted(), "audio device \"Phones\" stopped\n"
                        "audio device \"Phones\" can't be used now: \"default\" plays");
}

TEST_F(SoundCards, KeepTheTimeThoughTheyTakeLongToStart) {
    start_system_time();
    std::ofstream(card("speakers.slow")) << "";
    send("out", "1");
    hear("speakers", 5000);
    double nearest = 1000; // of many looks: the machine may be busy
    for (int i = 0; i < 100; ++i) {
        double heard = 0;
        scheduler_getaudioschedulertime(scheduler_getglobal(), &heard);
        // A busy machine can make a single look come out too far off, so the smallest distance
        // counts. Starting at 1000 makes the test fail if no look comes near.
        nearest = std::min(nearest, std::fabs(systimer_gettime() - heard));
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    EXPECT_LT(nearest, 250);
}

// The device of a server may idle, and does so again when somebody connects anew.
TEST_F(SoundCards, PlayAsSoonAsAServerDoesAndStayConnected) {
    std::ofstream(card("server.idles")) << "";
    object_attr_setsym(dsp(), "output"_sym, "Server"_sym);
    send("out", "1");
    hear("server");
    // The card stumbles while it is in use. That no message follows shows that the device was
    // neither given up nor replaced.
    std::ofstream(card("server.stumbles")) << "";
    hear("server");
    EXPECT_FALSE(fs::exists(card("server.stumbles")));
    EXPECT_NEAR(frequency(hear("server"), 44100), 441, 0.01);
    EXPECT_EQ(posted(), "");
}

TEST_F(SoundCards, GoOnWithoutADriverThatHangs) {
    object_attr_setsym(dsp(), "output"_sym, "Phones"_sym);
    send("out", "1");
    hear("phones");
    std::ofstream(card("phones.hangs")) << "";
    EXPECT_NEAR(frequency(hear("speakers"), 44100), 441, 1);
    // Two parts of the text are looked for, not the whole, so other messages may stand around
    // them.
    const std::string told = posted();
    EXPECT_NE(told.find("\"Phones\" stopped"), std::string::npos) << told;
    EXPECT_NE(told.find("\"Phones\" hangs: it is left alone"), std::string::npos) << told;

    // The driver hangs as long as this file exists, so it goes before "Phones" is chosen again.
    // "Speakers" is chosen and heard in between, which makes the return a real change of device.
    fs::remove(card("phones.hangs"));
    object_attr_setsym(dsp(), "output"_sym, "Speakers"_sym);
    hear("speakers");
    object_attr_setsym(dsp(), "output"_sym, "Phones"_sym);
    hear("phones");
    EXPECT_NEAR(frequency(hear("phones"), 48000), 441, 0.01);
}

// As somebody left them who saved, and whose program was killed.
TEST(ProgramWithSoundCard, PlaysFilesAsLoudAsTheyWere) {
    if (!Program::isBuilt())
        GTEST_SKIP() << "the program is not built";
    const TestFolder files;
    // The loadmess turns the sound on when the patch is opened, so both runs of the program play
    // without a click.
    files.write("tone.zubpat", R"({"patcher": {"fileversion": 1, "rect": [100, 100, 700, 450],
        "boxes": [
            {"box": {"zubclass": "newobj", "id": "tone", "text": "cycle~ 441"}},
            {"box": {"zubclass": "newobj", "id": "on", "text": "loadmess 1"}},
            {"box": {"zubclass": "newobj", "id": "out", "text": "dac~"}}],
        "lines": [{"patchline": {"source": ["tone", 0], "destination": ["out", 0]}},
                  {"patchline": {"source": ["on", 0], "destination": ["out", 0]}}]}})");
    const std::string cards = "ALSA_CONFIG_PATH=" + make_cards(files.folder);
    const std::string file = files.folder / "tone.zubpat";
    // These are positions on the screen, so they hold only for the present layout and the window's
    // rect in the patch above.
    const char *const fader = "mousemove 716 380 click 1 ", *const mute =
                                                                "mousemove 229 466 click 1 ";
    // Of a second that has yet to come, and begins when nothing rises any more.
    const auto hear = [&] {
        const fs::path card = files.folder / "speakers";
        const size_t before = played_into(card).size();
        std::vector<double> all;
        for (int i = 0; i < 1000 && all.size() < before + 66150; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            all = played_into(card);
        }
        // Of at least 66150 new frames the first 22050 are skipped, half a second in which a click
        // may still take effect. One second is left, and the minimum keeps the start in range if
        // too little came.
        const size_t from = std::min(before + 22050, all.size());
        return EngineTest::peak({all.begin() + (long)from, all.end()});
    };
    double level = 0;
    {
        Program zub({file}, {cards});
        ASSERT_TRUE(zub.shows("tone"));
        EXPECT_NEAR(hear(), 1, 0.01);
        ASSERT_TRUE(zub.play("tone", fader));
        // The fader's exact loudness does not matter. It is kept outside the block to be compared
        // with what the second program plays.
        level = hear();
        EXPECT_GT(level, 0.05);
        EXPECT_LT(level, 0.5);
        ASSERT_TRUE(zub.play("tone", mute));
        EXPECT_EQ(hear(), 0);
        ASSERT_TRUE(zub.play("tone", "key ctrl+s"));
        // The program is killed next and can't finish anything, so the test waits, up to ten
        // seconds, until the mute is seen in the file.
        for (int i = 0; i < 500 && files.read("tone.zubpat").find("muted") == std::string::npos;
             ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
        zub.end(SIGKILL);
    }
    // What the first program played goes away, so that only the second one's sound is counted.
    fs::remove(files.folder / "speakers");
    Program zub({file}, {cards});
    ASSERT_TRUE(zub.shows("tone"));
    EXPECT_EQ(hear(), 0);
    // The same click takes the mute off again, and the level from before shows that the fader was
    // saved as well.
    ASSERT_TRUE(zub.play("tone", mute));
    EXPECT_NEAR(hear(), level, 0.01);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
