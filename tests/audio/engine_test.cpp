/*
 * Checks the engine by the samples it gives: a small patcher is made, edited or sent messages, and
 * the peak, roughness or meter level of the next frames is compared with a number worked out
 * beforehand. A render whose result is dropped lets a fade or a rise run out before the measure.
 * Two tests go without a patcher and feed delays to BlockTime. A class defined here plays the part
 * of an object written by others, with its own signal function. The comparison in the fixture's
 * TearDown follows each patcher test, so what a test leaves behind matters, too.
 */
#include "app/zubobject.h"
#include "audio/engine/blocktime.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/patcherinbox.h"
#include "patcher/fields.h"
#include "patcher/newpatcher.h"
#include "tests/audio/engine.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/goingon.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "tests/support/searched.h"
#include "tests/ui/support/display.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/inlet.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/signal.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

#include <cmath>
#include <numbers>
#include <random>

using Engine = EngineTest;

// The second difference of a tone, and what fades of 10 ms add to it. A cut leaves a hundred times
// as much.
static double smooth(double hz) {
    // For 441 Hz the step is 0.0628 and the sum 0.00395 + 0.00089 + 0.0002, about 0.005. A tone
    // cut at its peak would leave about 1.
    const double step = 2 * std::numbers::pi * hz / 44100;
    return step * step + 2 * step * 0.00712 + 0.0002;
}

TEST_F(Engine, PlaysATone) {
    make("osc: cycle~ 441\n"
         "out: dac~\n"
         "osc 0 -> out 0");
    // These frames hold the fade at the start. The sound is on since SetUp, so this is short,
    // unlike the slow rise in RisesWhenTheSoundComesOn.
    EXPECT_LT(roughness(render(1000)), smooth(441));
    const std::vector<double> tone = render(4410);
    EXPECT_NEAR(peak(tone), 1, 0.001);
    for (size_t i = 0; i + 100 < tone.size(); i += 7)
        ASSERT_NEAR(tone[i], tone[i + 100], 1e-6) << i; // 441 Hz: 100 frames
    EXPECT_EQ(peak(render(1000, 1)), 0);
    send("out", "0");
    // The fade to silence lies within these 1000 frames and must be smooth; the next 1000 must be
    // exactly 0.
    EXPECT_LT(roughness(render(1000)), smooth(441));
    EXPECT_EQ(peak(render(1000)), 0);
}

TEST_F(Engine, KeepsTheToneOfABoxThatIsMadeAnew) {
    make("before: cycle~ 100\n"
         "after: cycle~ 100\n"
         "out: dac~\n"
         "after 0 -> out 0");
    send("out", "1");
    send("before", "441");
    send("before", "0.25", 1);
    // "after" says 100 Hz in its text, where a turn takes 441 frames. If samples 100 frames apart
    // agree, it has taken over the 441 Hz that a message gave to "before". The check starts at
    // frame 2000, when the fade is over.
    go_on((*this)["before"], (*this)["after"]);
    const std::vector<double> tone = render(4410);
    for (size_t i = 2000; i < 2100; ++i)
        EXPECT_NEAR(tone[i], tone[i + 100], 0.001);

    // A slow one doesn't jump.
    make("slow: cycle~ 1\n"
         "next: cycle~ 3\n"
         "typed: cycle~ 1\n"
         "heard: dac~ 2 3 4\n"
         "slow 0 -> heard 0\n"
         "next 0 -> heard 1\n"
         "typed 0 -> heard 2");
    // A quarter of a second: the tones of 1 Hz stand at their peak, the one of 3 Hz at its lowest
    // point. A jump would be plain to see from here.
    render(11025);
    void* box = nullptr;
    object_obex_lookup((*this)["typed"], "#B"_sym, &box);
    // Typed as a user would. At 0 Hz the new object stands still at the phase it takes over, so
    // channel 3 must stay at 1; from phase 0 it would give 0.
    object_method(((_jbox*)box)->textfield, "settext"_sym, "cycle~ 0.");
    jnewobj_enter((_jnewobj*)box);
    go_on((*this)["slow"], (*this)["next"]);
    render(4410); // in which the new one fades in
    // The two calls are one frame apart, in which 1 Hz moves by at most 0.00014, well within the
    // tolerance.
    EXPECT_NEAR(render(1, 1).back(), render(1, 2).back(), 0.001);
    EXPECT_NEAR(render(1, 3).back(), 1, 0.01);
}

TEST_F(Engine, AddsCordsAndTakesSignalsAsParameters) {
    make("slow: cycle~ 0\n"
         "osc: cycle~ 100\n"
         "a: cycle~ 441\n"
         "out: dac~ 2 4\n"
         "a 0 -> out 0\n"
         "a 0 -> out 1\n"
         "slow 0 -> osc 0\n"
         "osc 0 -> out 1");
    send("slow", "0.25", 1); // stays at 1: a frequency of 1 Hz
    send("a", "0.25", 1);    // begins at its peak
    send("out", "1");
    render(2000);
    // The order counts: "second" is frames 2000 to 2399, "fourth" is 2400 to 2799. 400 frames are
    // four whole turns of 441 Hz, so the tone from "a" drops out of their mean.
    const std::vector<double> second = render(400, 1), fourth = render(400, 3);
    EXPECT_NEAR(peak(second), 1, 0.001);
    // The next 400 frames of 1 Hz, without the four turns of the tone.
    double sum = 0;
    for (const double each : fourth)
        sum += each / 400;
    // What is left is the sine of 1 Hz at the middle of those frames, 2400 + 200, about 0.362. The
    // 100 Hz in the text of "osc" must not count while a signal sets the frequency.
    EXPECT_NEAR(sum, std::sin(2 * std::numbers::pi * 2600 / 44100), 0.001);
}

TEST_F(Engine, EditsWithoutAClick) {
    make("osc: cycle~ 200\n"
         "second: cycle~ 300\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    send("out", "1");
    render(3000);
    // The second difference of a sum is at most the sum of both, so two tones with their fades
    // stay below this.
    const double limit = smooth(200) + smooth(300);
    // The rows build on each other and can't be reordered: both tones sound after the first,
    // "second" alone after the next, nothing after the third. Later rows use "third", and "osc"
    // still exists without a cord until the last one joins it again.
    const struct {
        const char* what;
        std::function<void()> edit;
        double peak; // afterwards
    } edits[] = {
        {"a cord made", [&] { connect("second", 0, "out", 0); }, 2},
        {"a cord cut", [&] { disconnect("osc", 0, "out", 0); }, 1},
        {"a box deleted", [&] { remove("second"); }, 0},
        {"another in its place",
         [&] {
             add("third", "cycle~ 250");
             connect("third", 0, "out", 0);
         },
         1},
        {"the output replaced",
         [&] {
             remove("out");
             add("out", "dac~ 1");
             connect("third", 0, "out", 0);
         },
         1},
        {"many edits at once",
         [&] {
             // The queue isn't emptied between these edits, so all 41 wait together for the next
             // render.
             for (int i = 0; i < 20; ++i) {
                 disconnect("third", 0, "out", 0);
                 connect("third", 0, "out", 0);
             }
             connect("osc", 0, "out", 0);
         },
         2},
    };
    std::vector<double> all;
    for (const auto& each : edits) {
        SCOPED_TRACE(each.what);
        each.edit();
        std::vector<double> samples;
        // 97 frames reach the engine as 64 and 33, so the fades cross uneven block edges. The
        // blocks are joined before the measure, or a click between two of them would go unseen.
        for (int i = 0; i < 40; ++i) { // in blocks, as a device asks for them
            const std::vector<double> block = render(97);
            samples.insert(samples.end(), block.begin(), block.end());
        }
        EXPECT_LT(roughness(samples), limit);
        // Tones of two pitches needn't reach their peaks at the same frame, so their sum may stay
        // somewhat below 2.
        EXPECT_NEAR(peak(render(22050)), each.peak, each.peak == 2 ? 0.2 : 0.01); // two pitches
    }
}

TEST_F(Engine, GoesThroughSubpatchers) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1");
    add_record("sub", R"({"zubclass": "newobj", "text": "p", "patcher": {"boxes": [
        {"box": {"zubclass": "inlet", "id": "in"}}, {"box": {"zubclass": "outlet", "id": "out"}}],
        "lines": [{"patchline": {"source": ["in", 0], "destination": ["out", 0]}}]}})");
    auto* const patcher = (_jpatcher*)(*this)["sub"];
    ASSERT_TRUE(jpatcher_is_patcher(patcher));
    connect("osc", 0, "sub", 0);
    connect("sub", 0, "out", 0);
    send("out", "1");
    render(2000);
    EXPECT_NEAR(peak(render(1000)), 1, 0.001);
    // A cord between two ports inside tells the one whose sound it carries.
    object_free(jpatcher_get_firstline(patcher));
    // That was the only cord inside. Both cords outside still stand, yet nothing may pass.
    render(2000);
    EXPECT_EQ(peak(render(1000)), 0);
}

TEST_F(Engine, KeepsLoopsSilent) {
    make("a: cycle~ 100\n"
         "b: cycle~ 100\n"
         "out: dac~ 1\n"
         "a 0 -> b 0\n"
         "b 0 -> out 0");
    send("out", "1");
    render(1000);
    // Takes away what was posted so far, so that the next look finds only what the new cord
    // causes.
    posted();
    connect("b", 0, "a", 0);
    render(1000);
    EXPECT_NE(posted().find("signal loop: cord ignored"), std::string::npos);
    // Another edit while the loop still stands: the program changes, but the warning must not come
    // again.
    connect("a", 0, "out", 0);
    render(3000);
    EXPECT_EQ(posted().find("signal loop"), std::string::npos); // once
    disconnect("b", 0, "a", 0);
    render(3000);
    connect("b", 0, "a", 0);
    render(3000);
    EXPECT_NE(posted().find("signal loop"), std::string::npos); // for each that is made
    EXPECT_GT(peak(render(1000)), 0.5);
    // And the two turned round: first the old cord falls.
    disconnect("a", 0, "b", 0);
    // Without the cord from "a" to "b", the one from "b" to "a" closes no loop any more and must
    // carry sound.
    render(3000);
    EXPECT_GT(peak(render(1000)), 0.5);
    // Asks for an answer without making a cord. The one from "b" to "a" stands, so a cord from "a"
    // to "b" would close a loop and is refused, while the direction that exists already is
    // accepted.
    const method accept = zgetfn((*this)["a"], "connectionaccept"_sym);
    void *const a = (*this)["a"], *const b = (*this)["b"];
    EXPECT_FALSE(accept(a, b, 0L, 0L, outlet_nth(a, 0), b));
    EXPECT_TRUE(accept(b, a, 0L, 0L, outlet_nth(b, 0), a));
}

TEST_F(Engine, MixesAndMetersEachPatcher) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    void* owner = nullptr;
    object_obex_lookup(p, "##mixerpatcherowner##"_sym, &owner);
    ASSERT_TRUE(owner);
    send("out", "0");
    EXPECT_EQ(object_attr_getlong(owner, "started"_sym), 0);
    atom on, result;
    atom_setlong(&on, 1);
    // The owner's command must do what a 1 to "out" does; "started" shows it. Half a second then
    // lets the sound rise to its full level.
    object_handlecommand(owner, "audiopower"_sym, 1, &on, &result);
    EXPECT_EQ(object_attr_getlong(owner, "started"_sym), 1);
    render(22050);

    const std::string name = object_attr_getsym(owner, "uniquename"_sym)->name;
    // Gain and meter find their place by the owner's unique name, the gain in one symbol, the
    // meter in three.
    void* const gain =
        object_new("nobox"_sym, "mixer_gaincontrol"_sym, gensym((name + ".OutputGain").c_str()));
    void* const meter = object_new("nobox"_sym, "mixer_audiometer"_sym);
    atom places[3];
    atom_setsym(places, gensym(name.c_str()));
    atom_setsym(places + 1, "audiooutput"_sym);
    atom_setsym(places + 2, "Output"_sym);
    object_method_typed(meter, "patcher"_sym, 3, places, nullptr);
    // With no atoms and a count of 0 the getter supplies the memory itself, so it is freed here.
    // AnswersAsMuchAsIsAskedFor covers the other way, with atoms of the caller.
    const auto level = [&] {
        long count = 0;
        atom* peaks = nullptr;
        object_attr_getvalueof(meter, "peakvalue"_sym, &count, &peaks);
        EXPECT_GE(count, 1);
        const double first = count ? atom_getfloat(peaks) : 0;
        sysmem_freeptr(peaks);
        return first;
    };
    EXPECT_EQ(object_attr_getfloat(gain, "gain"_sym), 1);
    EXPECT_NEAR(level(), 0, 0.01);
    EXPECT_NEAR(level(), 0, 0.01); // looking changes nothing
    object_attr_setfloat(gain, "gain"_sym, 0.1);
    EXPECT_LT(roughness(render(1000)), smooth(441));
    EXPECT_NEAR(peak(render(4410)), 0.1, 0.001);
    // The meter speaks in decibels: a gain of 0.1 is 20 * log10(0.1) = -20, full level is 0, and
    // silence reads as -200.
    EXPECT_NEAR(level(), -20, 0.1);
    object_handlecommand(owner, "audiomute"_sym, 1, &on, &result);
    render(5000);
    EXPECT_EQ(peak(render(1000)), 0);
    EXPECT_EQ(level(), -200);
    object_free(gain);
    object_free(meter);
}

// The document that closes asks about its edits, in a window of their own.
TEST_F(Engine, LeavesAnEditedFileSilentThatABoxHasLeft) {
    if (!runs_on_display())
        return;
    const TestFolder files;
    files.write("one.zubpat", R"({"patcher": {"boxes": [
        {"box": {"zubclass": "newobj", "id": "osc", "text": "cycle~ 441"}},
        {"box": {"zubclass": "newobj", "id": "out", "text": "dac~ 1"}}], "lines": [
        {"patchline": {"source": ["osc", 0], "destination": ["out", 0]}}]}})");
    files.write("two.zubpat", R"({"patcher": {"boxes": []}})");
    const Searched searched(files.id());
    make("");
    _jbox* const box = new_box(p, "bpatcher", R"({"id": "pages", "name": "one.zubpat"})");
    void* const page = jbox_get_object(box);
    object_method(page, "allowmod"_sym);
    // The page now counts as edited, so when the box takes another file this one must be kept. It
    // goes on without a box, and must not go on sounding.
    jpatcher_set_dirty(page, 1);
    render(4410);
    EXPECT_GT(peak(render(1000)), 0.1);
    atom other = symbol_atom("two.zubpat"), on = long_atom(1), result;
    object_method_typed(box, "replace"_sym, 1, &other, nullptr);
    render(4410);
    EXPECT_EQ(peak(render(1000)), 0);
    const std::vector<symbol*> opened = bpatcher_openpages(p);
    ASSERT_EQ(opened.size(), 1);
    // Opening the page in a document of its own isn't enough to make it sound; the command to its
    // owner below is.
    EXPECT_EQ(peak(render(10000)), 0);
    void *const document = jpatcher_frompatcherid(opened[0]), *owner = nullptr;
    object_obex_lookup(document, "##mixerpatcherowner##"_sym, &owner);
    ASSERT_TRUE(owner);
    object_handlecommand(owner, "audiopower"_sym, 1, &on, &result);
    render(4410);
    EXPECT_GT(peak(render(1000)), 0.1);
    // This document no longer belongs to a box in p, so TearDown wouldn't free it.
    object_free(document);
}

// A message has set it, and no text says it.
TEST_F(Engine, KeepsThePhaseOfASineThatGetsAnotherText) {
    make("osc: cycle~ 0\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    // At 0 Hz the phase stands still, and a quarter turn gives a steady 1. An object that began
    // anew at phase 0 would give 0, so the last sample tells whether the phase was kept.
    send("osc", "0.25", 1);
    EXPECT_NEAR(render(4410).back(), 1, 0.001);
    void* box = nullptr;
    object_obex_lookup((*this)["osc"], "#B"_sym, &box);
    object_method(((_jbox*)box)->textfield, "settext"_sym, "cycle~ 0.");
    jnewobj_enter((_jnewobj*)box);
    EXPECT_NEAR(render(4410).back(), 1, 0.001);
}

// All other patchers would sound, too.
TEST_F(Engine, ComesOnWithAPatcherOnlyIfALoadbangSaysSo) {
    for (const char* const name : {"toggle", "loadmess"})
        load_external(name);
    // Starts with the sound off and sends the loadbang inside a loading context, which must be
    // ended again before anything else is sent. The single frame empties the queue, so that the
    // state is read after the message has taken effect.
    const auto open = [&] {
        object_attr_setlong(dsp(), "attr_dspstate"_sym, 0);
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, p);
        object_method(p, "loadbang"_sym);
        eventcontext_end();
        render(1);
        return object_attr_getlong(dsp(), "attr_dspstate"_sym);
    };
    make("out: dac~ 1");
    add_record("switch", R"({"zubclass": "toggle", "value": 1})");
    connect("switch", 0, "out", 0);
    EXPECT_EQ(open(), 0);
    // The same 1 from the same toggle, now outside of loading, does switch the sound on.
    send("switch", "1");
    render(1);
    EXPECT_EQ(object_attr_getlong(dsp(), "attr_dspstate"_sym), 1);
    make("start: loadmess 1\n"
         "out: dac~ 1\n"
         "start 0 -> out 0");
    EXPECT_EQ(open(), 1);
    make("stop: loadmess 0\n"
         "out: dac~ 1\n"
         "stop 0 -> out 0");
    // open() can't serve here, as it switches the sound off first. The sound has to be on for the
    // 0 from the loadmess to be ignored.
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
    eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, p);
    object_method(p, "loadbang"_sym);
    eventcontext_end();
    render(1);
    EXPECT_EQ(object_attr_getlong(dsp(), "attr_dspstate"_sym), 1); // others play
}

// Into the caller's atoms, as many as have room there.
TEST_F(Engine, AnswersAsMuchAsIsAskedFor) {
    make("list: playlist~ a b c");
    const struct {
        long room;
        const char* answer;
    } cases[] = {{1, "sa"}, {2, "sa sb"}, {3, "sa sb sc"}, {5, "sa sb sc"}};
    for (const auto& each : cases) {
        atom atoms[5] = {};
        // place and count tell the getter where to write and how much fits. Afterwards place must
        // be unchanged, and count says how many were written: room for 5 still gives 3.
        atom* place = atoms;
        long count = each.room;
        object_attr_getvalueof((*this)["list"], "sources"_sym, &count, &place);
        EXPECT_EQ(place, atoms);
        EXPECT_EQ(describe(count, place), each.answer);
    }
    render(100);
    posted();
}

TEST_F(Engine, FadesAsLongAsThePreferencesSay) {
    m_obj_init(); // which makes "zub"
    void* const zub = "zub"_sym->thing;
    // The preference belongs to the whole process, so it is kept here and put back at the end for
    // the tests that follow.
    const double before = object_attr_getfloat(zub, "mixerramptime"_sym);
    // Wishes are held between 0 and 1000 ms: 5000 fades for 1000, and -1 doesn't fade at all.
    for (const auto& [wanted, heard] : {std::pair(50., 50.), {5000., 1000.}, {-1., 0.}}) {
        SCOPED_TRACE(wanted);
        object_attr_setfloat(zub, "mixerramptime"_sym, wanted);
        make("osc: cycle~ 0\n"
             "out: dac~ 1");
        // A steady 1 instead of a tone: the samples after the cord is made are then the curve of
        // the fade itself.
        send("osc", "0.25", 1);
        send("out", "1");
        render(44100);
        connect("osc", 0, "out", 0);
        const std::vector<double> all = render(44100);
        // The first sample of at least 0.5 marks the middle of the fade. For 50 ms that is about
        // frame 1102, or 25 ms. If none is found, half is 44100, which reads as 1000 ms and fails
        // in each case.
        const long half =
            std::find_if(all.begin(), all.end(), [](double x) { return x >= 0.5; }) - all.begin();
        EXPECT_NEAR(half / 44.1, heard / 2, 2);
    }
    object_attr_setfloat(zub, "mixerramptime"_sym, before);
}

TEST_F(Engine, SwitchesIsolatedPatchersAlone) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0",
         R"({"isolateaudio": 1})");
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1); // all others
    render(1000);
    EXPECT_EQ(peak(render(1000)), 0);
    // The switch for all has left this patcher silent; its own output starts it.
    send("out", "1");
    render(22050);
    EXPECT_NEAR(peak(render(1000)), 1, 0.001);
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 0); // really all
    render(1000);
    EXPECT_EQ(peak(render(1000)), 0);

    // Isolated while it plays, it goes on, and hears no more of the others.
    object_attr_setlong(p, "isolateaudio"_sym, 0);
    send("out", "1");
    render(22050);
    // Measured at once, with no frames to rise in, so a restart by the change would show as a
    // lower peak.
    object_attr_setlong(p, "isolateaudio"_sym, 1);
    EXPECT_NEAR(peak(render(1000)), 1, 0.001);
    send("out", "0");
    render(1000);
    EXPECT_EQ(peak(render(1000)), 0);
    EXPECT_EQ(object_attr_getlong(dsp(), "attr_dspstate"_sym), 1);
    // Back among the others, whose sound is still on, it plays again although its own output was
    // last sent a 0.
    object_attr_setlong(p, "isolateaudio"_sym, 0);
    render(22050);
    EXPECT_NEAR(peak(render(1000)), 1, 0.001);
}

// Nobody asked how loud it would be.
TEST_F(Engine, RisesWhenTheSoundComesOn) {
    const char* const tone = "osc: cycle~ 441\n"
                             "out: dac~ 1\n"
                             "osc 0 -> out 0";
    make(tone);
    send("out", "0");
    render(1000);
    // Twice, because the rise has to begin from silence each time and not only the first time.
    for (int i = 0; i < 2; ++i) {
        send("out", "1");
        // After 50 ms the tone is still below 0.1. With the next 19845 frames half a second is
        // full, and the level must be reached.
        EXPECT_LT(peak(render(2205)), 0.1);
        const std::vector<double> rise = render(19845);
        EXPECT_LT(roughness(rise), smooth(441));
        EXPECT_GT(peak(render(441)), 0.999);
        send("out", "0");
        render(1000);
        EXPECT_EQ(peak(render(441)), 0);
    }
    // But whoever opens a patcher meanwhile loses no beat.
    send("out", "1");
    // The sound is on already, so the new patcher has its full level after 10 ms instead of half a
    // second.
    make(tone);
    render(441);
    EXPECT_GT(peak(render(441)), 0.999);
}

TEST_F(Engine, KeepsLevelAndMuteInTheFile) {
    const TestFolder files;
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
    // Looked up at each call, since each round puts another patcher in p and the owner goes with
    // the old one.
    const auto owner = [&] {
        void* found = nullptr;
        object_obex_lookup(p, "##mixerpatcherowner##"_sym, &found);
        return found;
    };
    const auto set = [&](double level, long muted) {
        const std::string name = object_attr_getsym(owner(), "uniquename"_sym)->name;
        void* const gain = object_new("nobox"_sym, "mixer_gaincontrol"_sym,
                                      gensym((name + ".OutputGain").c_str()));
        object_attr_setfloat(gain, "gain"_sym, level);
        EXPECT_EQ(object_attr_getfloat(gain, "gain"_sym), level);
        object_free(gain);
        atom value, result;
        atom_setlong(&value, muted);
        object_handlecommand(owner(), "audiomute"_sym, 1, &value, &result);
    };
    // Levels are saved in decibels: 20 * log10(0.95) is about -0.45, which begins with -0.4, and 0
    // is written as -200. Full level without mute leaves no entry at all.
    const struct {
        double level;
        long muted;
        const char* saved;
    } cases[] = {{0.1, 0, "\"outputlevel\" : -20.0"},
                 {0.1, 1, "\"outputmuted\" : 1"},
                 {0.95, 0, "\"outputlevel\" : -0.4"}, // less than one is something, too
                 {0, 0, "\"outputlevel\" : -200.0"},
                 {1, 0, nullptr}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.level);
        set(each.level, each.muted);
        EXPECT_FALSE(jpatcher_getdirty(p)); // no star
        ASSERT_EQ(jpatcher_saveto(p, nullptr, "tone.zubpat", files.id(), 0), 0);
        const std::string text = files.read("tone.zubpat");
        // Where nothing should be saved, "boxes" is looked for instead, to show that the file has
        // been written.
        EXPECT_NE(text.find(each.saved ? each.saved : "boxes"), std::string::npos) << text;
        EXPECT_EQ(text.find("output") != std::string::npos, each.saved != nullptr);
        // The names in boxes lead to freed boxes from here on, so the rest goes through p and
        // owner() alone.
        object_free(std::exchange(p, nullptr));
        _dictionary* const file = parse(text.c_str());
        // The patcher gets a clone, because the dictionary inside goes when the whole file is
        // freed in the next line.
        p = newpatcher_fromdictionary(dictionary_clone(dictionary_in(file, "patcher"_sym)));
        object_free(file);
        render(1000);
        EXPECT_NEAR(peak(render(441)), each.muted ? 0 : each.level, 0.001);
        EXPECT_EQ(object_attr_getlong(owner(), "muted"_sym), each.muted);
    }
}

TEST_F(Engine, SendsWhatItObserves) {
    make("osc: cycle~ 0\n"
         "look: snapshot~ 10\n"
         "osc 0 -> look 0");
    listen("look");
    send("osc", "0.25", 1);
    object_attr_setlong(dsp(), "attr_dspstate"_sym, 1);
    render(1000);
    ::heard();
    // 15 ms hold one tick of the 10 ms interval, and it sends what the sound left behind. The
    // second 15 ms bring none, since nothing was rendered in between.
    pass_time(15);
    EXPECT_EQ(::heard(), "look 0: float 1");
    pass_time(15);
    EXPECT_EQ(::heard(), ""); // no time has passed for the sound
    send("look", "bang");
    EXPECT_EQ(::heard(), "look 0: float 1");
    add("next", "snapshot~ 10");
    listen("next");
    // "next" has no cord, so the 1 it sends for a bang can only have come over from "look".
    go_on((*this)["look"], (*this)["next"]);
    send("next", "bang");
    EXPECT_EQ(::heard(), "next 0: float 1");

    const method value = zgetfn((*this)["osc"], "signal_probevalue"_sym);
    object_method((*this)["osc"], "signal_startprobe"_sym, 0L);
    render(1000);
    render(3000);
    // The status starts at -1, so a 0 shows that the call has written it.
    long status = -1, count = 0;
    atom a{};
    value((*this)["osc"], -1L, 0L, &status, &count, &a);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(atom_getfloat(&a), 1);
}

TEST_F(Engine, LeadsTheClocks) {
    make("osc: cycle~ 441\n"
         "out: dac~ 1\n"
         "osc 0 -> out 0");
    object_attr_setlong(dsp(), "audioclock"_sym, 1);
    send("out", "1");
    const double begin = systimer_gettime();
    render(441000); // ten seconds of sound take less
    // 441000 frames at 44100 are 10000 ms, and the system time must have moved along with them; 2
    // ms are left for rounding to blocks.
    EXPECT_GE(systimer_gettime() - begin, 9998);
    double rate = 0;
    object_method(dsp(), "getsr"_sym, &rate);
    EXPECT_EQ(rate, 44100);
    // The engine outlives the test, and later ones need their clocks back.
    object_attr_setlong(dsp(), "audioclock"_sym, 0);
}

// --- What authors write

namespace {
// ob comes first, so that a pointer to the struct is also one to its object.
struct doubling {
    object ob;
    signalnode* signal;
    long rate;
};
zubclass* s_doubling;
int s_ended;

void* doubling_new(symbol*, long, atom*) {
    auto* const x = (doubling*)object_alloc(s_doubling);
    // One inlet and one outlet for signals. The function that fills the blocks uses nothing of x:
    // the node may still be heard, and so be called, after the object is gone.
    x->signal = signal_new(x, 1, 1);
    signal_run(
        x->signal,
        [](void*, const signal_block* b) {
            // Without a cord it gives NAN on purpose; RunsObjectsOfOthers expects silence from
            // that.
            for (long i = 0; i < b->frames; ++i)
                b->out[0][i] = b->connected ? 2 * b->in[0][i] : NAN;
        },
        nullptr, [](void*) { ++s_ended; });
    return x;
}
void doubling_free(doubling* x) {
    signal_free(x->signal);
}
void doubling_dsp64(doubling* x, long rate) {
    x->rate = rate;
}
} // namespace

// Blocks of 40 ms, of which most come late, and one is dropped.
TEST(BlocksOfDevices, KeepTheBeat) {
    BlockTime following;
    double now = 0, time = 0;
    // now is the true beat and time is what BlockTime makes of it. It is told how far a block's
    // arrival lies from time, but the error is taken against now, so lateness of up to 6 ms
    // mustn't pull the beat along.
    const auto play = [&](int count) {
        constexpr double late[] = {0, 1.5, 0.2, 6, 3, 0.1, 0.7};
        double worst = 0;
        for (int i = 0; i < count; ++i) {
            time += following.correct(now + late[i % 7] - time);
            worst = std::max(worst, std::abs(time - now));
            now += 40;
            time += 40;
        }
        return worst;
    };
    EXPECT_LT(play(1000), 2.5);
    // The dropped block shows as a lasting gap of 100 ms. Eight blocks are allowed for catching up
    // before the old limit holds again.
    now += 100;
    play(8);
    EXPECT_LT(play(1000), 2.5);
}

// By how much each block is moved, in ms, for so many behind.
TEST(BlocksOfDevices, MakeUpForWhatIsLostForGood) {
    const struct {
        double behind, moved;
    } blocks[] = {
        {1, 0.02},   {1, 0.02},    {1, 0.02},   {1, 0.02},                // a little, always
        {50, 1},     {40, 0.8},    {30, 0.6},   {10, 10},                 // the least of four
        {50, 1},     {40, 0.8},    {1.5, 0.03}, {20, 0.4},                // one came in time
        {199, 3.98}, {200, 200},   {-10, -0.2}, {-199, -3.98},            // at once
        {3, 0.06},   {3, 0.06},    {5, 0.1},    {-250, -250},             // also ahead
        {7, 0.14},   {2.1, 0.042}, {9, 0.18},   {8, 2.1},      {2, 0.04}, // more than is heard
        {2, 0.04},   {2, 0.04},    {2, 0.04},
    };
    // One BlockTime takes all blocks, so the order of the table matters. A block is moved by 2% of
    // what it is behind: 50 gives 1. The fourth in a row is moved by the least of the four if that
    // is above 2: 50, 40, 30, 10 gives 10, but with 1.5 among them the last, 20, moves 0.4. From
    // 200 either way, the whole distance is moved.
    BlockTime time;
    for (const auto& each : blocks)
        EXPECT_NEAR(time.correct(each.behind), each.moved, 1e-9)
            << "block " << &each - blocks << ", " << each.behind;
}

TEST_F(Engine, RunsObjectsOfOthers) {
    // Registered once in a process, even if the test is repeated.
    if (!s_doubling) {
        s_doubling = class_new("doubling~", (method)doubling_new, (method)doubling_free,
                               sizeof(doubling), nullptr, ATYPE_GIMME, 0);
        class_addmethod(s_doubling, (method)doubling_dsp64, "dsp64", ATYPE_CANT, 0);
        class_addsignal(s_doubling);
        class_register("box"_sym, s_doubling);
    }
    s_ended = 0;
    make("osc: cycle~ 441\n"
         "twice: doubling~\n"
         "out: dac~ 1\n"
         "twice 0 -> out 0");
    send("out", "1");
    render(1000);
    EXPECT_EQ(((doubling*)(*this)["twice"])->rate, 44100);
    EXPECT_EQ(peak(render(1000)), 0); // no numbers are silence
    connect("osc", 0, "twice", 0);
    render(1000);
    EXPECT_NEAR(peak(render(1000)), 2, 0.001);
    remove("twice");
    // 97 frames are about 2 ms, less than the fade of the removed box, so its node must not have
    // ended yet. After 3000 more it must have ended exactly once.
    render(97);
    EXPECT_EQ(s_ended, 0); // it is still heard
    for (int i = 0; i < 3; ++i)
        render(1000);
    EXPECT_EQ(s_ended, 1);
}

TEST_F(Engine, SurvivesAnyEdit) {
    // Each run takes another path; the trace names the seed, and putting that number here repeats
    // a failure.
    const unsigned seed = std::random_device{}();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    make("out: dac~ 1 2");
    send("out", "1");
    std::vector<std::string> names{"out"};
    int made = 0;
    for (int i = 0; i < 600; ++i) {
        const auto any = [&] { return names[random() % names.size()]; };
        const std::string a = any(), b = any();
        switch (random() % 6) {
        case 0:
            names.push_back("o" + std::to_string(made++));
            // made has been counted up already, so the fifth new box, "o4", is the first extra
            // output, and so on with each fifth.
            add(names.back(), made % 5 ? "cycle~ 100" : "dac~ 1");
            break;
        case 1:
            // Boxes go only while there are more than 12, so names is never empty and the
            // remainder in any() never divides by 0. "out" may go, too.
            if (names.size() > 12) {
                remove(a);
                std::erase(names, a);
            }
            break;
        case 2:
            render((long)(random() % 700));
            break;
        // Three of six numbers lead here, so about half the steps concern cords. A pair that is
        // joined gets cut, another one gets joined, and loops may arise on the way.
        default: {
            void *const from = (*this)[a], *const to = (*this)[b];
            const long inlet = (long)(random() % 2);
            outlet* const port = outlet_nth(from, 0);
            // An output has no outlet to start from, and a box isn't joined to itself; such draws
            // pass without an edit.
            if (!port || a == b || !inlet_nth(to, inlet))
                break;
            if (outlet_connected(port, inlet_nth(to, inlet)))
                disconnect(a, 0, b, inlet);
            else
                connect(a, 0, b, inlet);
        }
        }
    }
    render(3000);
    EXPECT_LE(peak(render(1000)), (double)names.size());
    make(
        "out: dac~ 1 2"); // waves that began at different times don't sound the same when made anew
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
