// The circles beside sound files, which play them.
#include "browser/windows/filebrowser/categoryowner.h"
#include "browser/windows/filebrowser/owners.h"
#include "browser/windows/lists/PlayCircleComponent.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "tests/audio/engine.h"
#include "tests/browser/support/fileindex.h"
#include "tests/externals/support/externals.h"
#include "tests/support/folder.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <memory>

namespace {

// Plays sound files through the owner of the browser's audio category and watches the circles that
// show how far they are. The fixture starts the test engine, writes short WAVE files into a
// temporary folder and asks the owner for preview components. A circle carries its file's path as
// component ID, and resume hands both path and circle to the owner. Nothing sounds by itself: play
// renders audio and moves the scheduler on in step, and progress is read after that.
class PreviewedSounds : public EngineTest, public TestFolder {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        load_external("flonum");
        index = std::make_unique<FileIndex>();
        void* found = nullptr;
        // A unique symbol as the key makes the lookup give an owner of this test's own, which
        // TearDown therefore frees.
        categoryowner_lookup("browser_audio"_sym, symbol_unique(), &found);
        owner = (object*)found;
    }
    void TearDown() override {
        object_free(owner); // nobody else knows this one
        index = nullptr;
        EngineTest::TearDown();
    }

    // Writes that many frames of a constant 0.5 at 44100 Hz, so 44100 frames last one second. A
    // constant level makes any stretch that plays clearly louder than silence. The file object is
    // freed before the path is returned.
    std::string save(const char* name, long frames) {
        const std::vector<float> values((size_t)frames, 0.5f);
        void* const file = object_new("nobox"_sym, "jsoundfile"_sym);
        object_method(file, "open"_sym, (long)id(), name, 0L, 0L);
        object_method(file, "format"_sym, (long)filetype("WAVE"));
        ((void (*)(void*, double))zgetfn(file, "sr"_sym))(file, 44100);
        object_method(file, "writefloats"_sym, values.data(), frames, 1L, 32L, 1L);
        object_free(file);
        return (folder / name).string();
    }
    // The caller owns the component that the owner makes, and may delete it while the sound goes
    // on.
    std::unique_ptr<PlayCircleComponent> circle(const std::string& file) {
        juce::Component* made = nullptr;
        object_method(owner, "createpreviewcomponent"_sym, nullptr, &made);
        made->setComponentID(juce::String::fromUTF8(file.c_str()));
        return std::unique_ptr<PlayCircleComponent>(dynamic_cast<PlayCircleComponent*>(made));
    }
    void resume(const std::string& file, const std::unique_ptr<PlayCircleComponent>& from) {
        object_method(owner, "resume"_sym, gensym(file.c_str()), from.get());
    }
    // Plays on for so long, and shows how far it is.
    double play(long milliseconds) {
        double loudest = 0;
        // Each round renders 2205 frames, which is 50 ms at 44100 Hz, and then lets the same time
        // pass for the scheduler. Sound and clock stay together this way, and play(500) takes ten
        // rounds.
        for (long t = 0; t < milliseconds; t += 50) {
            loudest = std::max(loudest, peak(render(2205)));
            pass_time(50);
            sched_dequeue();
        }
        return loudest;
    }

    std::unique_ptr<FileIndex> index;
    object* owner = nullptr;
};

} // namespace

TEST_F(PreviewedSounds, ShowHowFarTheyAreAndEndOnce) {
    const std::string one = save("one.wav", 44100), two = save("two.wav", 44100);
    const auto first = circle(one), second = circle(two);
    resume(one, first);
    EXPECT_GT(play(500), 0.1);
    // Half of a one-second file has played, so the progress should be near 0.5. The wide bounds
    // leave room for delays at the start.
    EXPECT_GT(first->getProgress(), 0.1);
    EXPECT_LT(first->getProgress(), 0.8);
    resume(two, second); // takes its place
    EXPECT_GT(play(500), 0.1);
    EXPECT_EQ(first->getProgress(), 0);
    EXPECT_GT(second->getProgress(), 0.1);
    object_method(owner, "pause"_sym);
    // Lets what still sounds after the pause run out before silence is demanded.
    play(100);
    EXPECT_EQ(play(200), 0);
    resume(two, second);
    EXPECT_GT(play(200), 0.1);
    // With the 500 and 200 ms before, this goes well past the file's one second. At the end the
    // circle returns to 0, and the file can be started again.
    play(1000); // to its end
    EXPECT_EQ(second->getProgress(), 0);
    resume(two, second);
    EXPECT_GT(play(200), 0.1);
}

// As one types on, the list gives circles to other rows, or deletes them.
TEST_F(PreviewedSounds, PlayOnWithoutTheirCircle) {
    // Two seconds long. The four stretches of 300 ms add up to 1200, so the file doesn't end
    // during the test and the progress of 0 at the end has another cause.
    const std::string one = save("one.wav", 88200);
    auto gone = circle(one);
    resume(one, gone);
    play(300);
    gone = nullptr;
    EXPECT_GT(play(300), 0.1);
    const auto other = circle(one);
    resume(one, other);
    play(300);
    EXPECT_GT(other->getProgress(), 0.1);
    // A list reuses a circle by giving it another ID and initializing it again. It must then stop
    // following the file it was resumed with.
    other->setComponentID("another row");
    other->initializePreview();
    play(300);
    EXPECT_EQ(other->getProgress(), 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
