// What somebody hears who opens one of the patchers that come with the program, with headphones on.
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/newpatcher.h"
#include "tests/audio/engine.h"
#include "tests/externals/support/externals.h"
#include "tests/support/objects.h"
#include "tests/support/searched.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/itm.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cmath>
#include <filesystem>
#include <fstream>
#include <list>
#include <thread>

namespace fs = std::filesystem;

namespace {

// Opens the patchers that come with the program one at a time and measures how loud they get.
// SetUp() loads the box classes and makes the package's folders searchable; open() then puts a
// patcher into p, on which press(), isOn() and switchOn() work, and close() frees it. play()
// renders from the engine that the tests share, so its state and the patcher's mute have to be set
// before something is measured.
class ShippedPatchers : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        itm_initclass();
        for (const char* const name : {"button", "coll", "comment", "delay", "flonum", "fpic",
                                       "loadmess", "message", "metro", "number", "panel", "slider",
                                       "sprintf", "table", "textbutton", "toggle", "umenu"})
            load_external(name);
        // The paths hang on the current directory, so the tests have to run where
        // "resources/packages/Zub" lies.
        for (const char* const folder : {"patchers", "media", "lessons/own"})
            searched.emplace_back(id_of(fs::current_path() / "resources/packages/Zub" / folder));
    }
    static t_pathid id_of(const fs::path& folder) {
        char pathname[PATH_NAME_SIZE], rest[FILE_NAME_SIZE];
        t_pathid id = 0;
        path_fromabsolutesystempath(folder.c_str(), pathname);
        EXPECT_EQ(path_frompathname(pathname, &id, rest), 0) << folder;
        return id;
    }

    void open(const fs::path& file) {
        std::ifstream in(file);
        const std::string text{std::istreambuf_iterator<char>(in), {}};
        _dictionary* const whole = parse(text.c_str());
        // The part under "patcher" goes with the whole dictionary, which is freed next, so the
        // patcher gets a copy.
        p = newpatcher_fromdictionary(dictionary_clone(dictionary_in(whole, "patcher"_sym)));
        object_free(whole);
        ASSERT_NE(p, nullptr);
        object_method(p, "loadbang"_sym);
        // What the loadbang has put off happens here, before a test looks at the patcher.
        sched_dequeue();
    }
    void close() {
        // p is null before the patcher goes, and the queue is emptied so that nothing of it is
        // left for the next one.
        object_free(std::exchange(p, nullptr));
        sched_dequeue();
    }
    // What a hand does that tries everything once a second.
    void press(const char* classname, const char* message) {
        // Visits the boxes of p itself, not those inside its subpatchers.
        for (_jbox* each = jpatcher_get_firstobject(p); each; each = jbox_get_nextobject(each))
            if (void* const x = jbox_get_object(each);
                x && object_classname(x) == gensym(classname))
                send_text(x, 0, message);
    }
    bool isOn() {
        void* owner = nullptr;
        object_obex_lookup(p, "##mixerpatcherowner##"_sym, &owner);
        return owner && object_attr_getlong(owner, "started"_sym);
    }
    void switchOn() {
        void* owner = nullptr;
        object_obex_lookup(p, "##mixerpatcherowner##"_sym, &owner);
        atom on, result;
        atom_setlong(&on, 1);
        if (owner)
            object_handlecommand(owner, "audiopower"_sym, 1, &on, &result);
    }
    // The loudest sample of all channels, in decibels.
    double play(double seconds) {
        // Silence has no logarithm, so the search starts from a floor: 1e-10 comes out as -200 dB.
        double highest = 1e-10;
        // 441 frames are 10 ms at 44100 Hz. The queue and the clock move on with each block, so
        // play(2) makes 200 rounds in which metros and delays keep up with the sound.
        constexpr long block = 441;
        double samples[2][block], *channels[] = {samples[0], samples[1]};
        for (int i = 0; i < (int)(seconds * 100); ++i) {
            sched_dequeue();
            object_method(dsp(), "render"_sym, channels, 2L, block);
            for (const auto& each : samples)
                for (const double sample : each)
                    highest = std::max(highest, std::fabs(sample));
            pass_time(10);
        }
        return 20 * std::log10(highest);
    }

    std::list<Searched> searched;
};

std::vector<fs::path> shipped() {
    std::vector<fs::path> all;
    for (const char* const folder : {"examples", "resources/packages/Zub"})
        for (const auto& each : fs::recursive_directory_iterator(folder))
            if (each.path().extension() == ".zubpat")
                all.push_back(each.path());
    // Directories are listed in no fixed order; sorted, the patchers are played in the same one in
    // each run.
    std::sort(all.begin(), all.end());
    return all;
}

} // namespace

TEST_F(ShippedPatchers, AskForTheSoundThatTheyMiss) {
    make("drum: hit~ kick");
    EXPECT_EQ(posted(), "");
    make("drum: hit~");
    EXPECT_EQ(posted(), "which sound? Type its name behind that of the object, as \"hit~ kick\"");
    make("drum: hit~ 08_snare"); // only its file is missing
    EXPECT_NE(posted().find("08_snare.wav"), std::string::npos);
}

// As in Overdrive, while the main thread saves a patcher or waits for the screen.
TEST_F(ShippedPatchers, KeepTimeWhileTheMainThreadIsBusy) {
    keep_rate(); // at another one the beginnings would be read anew, while nobody waits for them
    for (const char* const instrument : {"hit~ kick", "thumb~"}) {
        SCOPED_TRACE(instrument);
        make(std::string("in: t i\n"
                         "it: ") +
             instrument +
             "\nout: dac~ 1\n"
             "in 0 -> it 0\n"
             "it 0 -> out 0");
        send("out", "1");
        for (const char* const note : {"60", "62"}) {
            send("in", note);
            EXPECT_GT(peak(render(4410)), 0.01);
            // Another second lets the note die away. The exact silence asserted below shows that
            // the last peak comes from the other thread's note.
            render(44100);
        }
        ASSERT_EQ(peak(render(100)), 0);
        // The object is looked up here, before the thread starts, and join() makes sure that the
        // note is sent before the engine renders.
        std::thread([x = (*this)["in"]] { send_text(x, 0, "60"); }).join();
        double samples[2][4410], *channels[] = {samples[0], samples[1]};
        object_method(dsp(), "render"_sym, channels, 2L, 4410L); // without the main thread's queue
        EXPECT_GT(peak({samples[0], samples[0] + 4410}), 0.01);
    }
}

TEST_F(ShippedPatchers, NeverStartle) {
    // In decibels: a peak of 0.25 is about -12.04 and passes, 0.26 is about -11.7 and fails.
    constexpr double loudest = -12;
    int sounding = 0;
    for (const fs::path& file : shipped()) {
        SCOPED_TRACE(file);
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
        open(file);
        EXPECT_FALSE(isOn()) << "it switches the sound on for everybody";
        close();

        object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
        open(file);
        EXPECT_EQ(object_attr_getlong(dsp(), "attr_dspstate"_sym), 1);
        EXPECT_LE(play(2), loudest) << "when it opens";
        const bool answer = file.stem().string().ends_with("-answer");
        // This holds both ways: answers have to open muted, and the others must not.
        EXPECT_EQ(object_attr_getlong(p, "outputmuted"_sym) != 0, answer);
        object_attr_setlong(p, "outputmuted"_sym, 0);
        if (!isOn())
            switchOn();
        press("toggle", "1");
        // The same floor as in play(), so the first second replaces it if it is any louder.
        double highest = -200;
        for (int i = 0; i < 10; ++i) {
            press("button", "bang");
            highest = std::max(highest, play(1));
        }
        EXPECT_LE(highest, loudest) << "when it is played";
        sounding += highest > -60;
        close();
    }
    // Silent patchers would pass the limits above, so at least 21 of them have to get beyond -60
    // dB, an amplitude of 0.001.
    EXPECT_GT(sounding, 20);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
