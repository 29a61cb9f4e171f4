// The transport, the power button and the meters of a window's toolbars, with the real engine.
#include "app/menustate.h"
#include "kernel/object/symbol_literal.h"
#include "tests/audio/engine.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/jmenu.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "zub/attr.h"
#include "zub/itm.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <cmath>

namespace {

// Hears when a component is to be painted anew.
class Repaints : public juce::CachedComponentImage {
public:
    // The flag belongs to the caller and is only referred to here, so it has to outlive this
    // image.
    Repaints(juce::Component& component, bool& isHeard) : shown(component), heard(isHeard) {}
    void paint(juce::Graphics& g) override { shown.paintEntireComponent(g, false); }
    // Returning true lets the component go on and repaint as usual, so listening changes nothing;
    // the assignment notes the request on the way.
    bool invalidateAll() override { return heard = true; }
    bool invalidate(const juce::Rectangle<int>&) override { return heard = true; }
    void releaseResources() override {}

private:
    juce::Component& shown;
    bool& heard;
};

// SetUp leaves a patcher whose oscillator runs into the first output, with the sound off. The
// tests then open its window, take controls out of the toolbars and call their mouse methods
// directly. What came of it is read from the mixer's owner, the transport or a snapshot of the
// control.
class AudioItems : public EngineTest {
protected:
    void SetUp() override {
        EngineTest::SetUp();
        // Static, so that the class is set up once however many tests run; the comma only gives
        // the call a value to store.
        [[maybe_unused]] static const bool transports = (itm_initclass(), true);
        read_interface();
        load_theme("default.zubtheme");
        make("osc: cycle~ 441\n"
             "out: dac~ 1\n"
             "osc 0 -> out 0",
             R"({"rect": [100, 100, 700, 450]})");
        // SwitchAudio counts on this: it expects an unlit button before the first click.
        send("out", "0");
    }
    // The window has to be there before its view can be asked, hence the settling in between. The
    // control is the first child of the toolbar's item; when that is of another class the cast
    // gives null, which the tests assert against.
    ToolbarControlComponent* open(const char* name) {
        object_method(p, "vis"_sym);
        settle();
        auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        return dynamic_cast<ToolbarControlComponent*>(
            view->frame->getToolbarItemForCommand(gensym(name))->getChildComponent(0));
    }
    // Several rounds, because work taken from the scheduler may leave messages behind, and
    // handling these may schedule more.
    static void settle() {
        for (int i = 0; i < 3; ++i) {
            sched_dequeue();
            handle_messages(30);
        }
    }
    // An event in the middle across, at the height y. The left button is always among the
    // modifiers and "more" is added to it. Place and time of the press are those of the event
    // itself, so even a drag made with it seems to have begun where it is.
    static juce::MouseEvent mouse(juce::Component& c, int y, int clicks = 1, int more = 0) {
        const juce::Point<float> place((float)c.getWidth() / 2, (float)y);
        const juce::Time now = juce::Time::getCurrentTime();
        return {juce::Desktop::getInstance().getMainMouseSource(),
                place,
                juce::ModifierKeys(juce::ModifierKeys::leftButtonModifier | more),
                1,
                0,
                0,
                0,
                0,
                &c,
                &c,
                now,
                place,
                now,
                clicks,
                false};
    }
    // Only the press is sent, with no release after it, so what a control does here it does on the
    // way down.
    static void click(juce::Component& c, int y, int clicks = 1, int more = 0) {
        c.mouseDown(mouse(c, y, clicks, more));
        settle();
    }
    // Drawn afresh at one pixel per unit, so places in the image are those of the component.
    static juce::Image paint(juce::Component& c) {
        return c.createComponentSnapshot(c.getLocalBounds());
    }
    // Stays null when the patcher has nothing stored under this name, so that the tests can assert
    // it.
    void* owner() {
        void* found = nullptr;
        object_obex_lookup(p, "##mixerpatcherowner##"_sym, &found);
        return found;
    }
};

} // namespace

TEST_F(AudioItems, SwitchAudio) {
    if (!runs_on_display())
        return;
    ToolbarControlComponent* const button = open("audiobutton");
    ASSERT_TRUE(button && owner());
    EXPECT_TRUE(button->isEnabled());
    // A single pixel of exactly this colour is enough; blended ones at the edges do not count.
    const auto lit = [&] {
        const juce::Colour wanted = interface_color("audiocolor"_sym);
        const juce::Image image = paint(*button);
        for (int y = 0; y < image.getHeight(); ++y)
            for (int x = 0; x < image.getWidth(); ++x)
                if (image.getPixelAt(x, y) == wanted)
                    return true;
        return false;
    };
    EXPECT_FALSE(lit());
    // With alt the click must leave the audio alone, or the plain click after it would switch off
    // instead of on.
    click(*button, 10, 1, juce::ModifierKeys::altModifier);
    EXPECT_EQ(object_attr_getlong(owner(), "started"_sym), 0);
    click(*button, 10);
    EXPECT_EQ(object_attr_getlong(owner(), "started"_sym), 1);
    EXPECT_TRUE(lit());
    send("out", "0"); // from elsewhere
    settle();
    EXPECT_FALSE(lit());
    // And with the keys.
    void* const window = object_method(jpatcher_get_firstview(p), "getwind"_sym);
    // The audio is off by now, so the first press must start it and the second stop it. The
    // numbers are the states expected afterwards; the command itself is given none.
    for (const long on : {1, 0}) {
        interface_processkey(jcommand_lookup("audiopower"_sym)->id, window);
        settle();
        EXPECT_EQ(object_attr_getlong(owner(), "started"_sym), on);
    }
}

// Its colour says whether the sound is the patcher's own.
TEST_F(AudioItems, ArePaintedAnewWhenThePatcherIsIsolated) {
    if (!runs_on_display())
        return;
    ToolbarControlComponent* const button = open("audiobutton");
    ASSERT_TRUE(button && owner());
    // Switched on first, so that the loop can also show that isolating the patcher does not stop
    // the sound.
    click(*button, 10);
    bool heard = false;
    // The component takes ownership of the image.
    button->setCachedComponentImage(new Repaints(*button, heard));
    for (const long own : {1, 0}) {
        // Cleared in each round, or the request of the first would pass for that of the second.
        // Nothing settles before the check, so the request has to come while the attribute is
        // being set.
        heard = false;
        object_attr_setlong(p, "isolateaudio"_sym, own);
        EXPECT_TRUE(heard);
        EXPECT_EQ(object_attr_getlong(owner(), "started"_sym), 1);
    }
    // Deletes the listener while its flag still exists; the button lives longer than this test's
    // variables.
    button->setCachedComponentImage(nullptr);
}

TEST_F(AudioItems, SetTheGainAndShowLevels) {
    if (!runs_on_display())
        return;
    ToolbarControlComponent* const slider = open("outputgain");
    ASSERT_TRUE(slider && owner());
    for (int i = 0; i < 100 && !slider->getValue(); ++i) // the engine's objects come a little later
        settle();
    EXPECT_EQ(slider->getValue(), 100);
    // Bound by name to the same gain as the slider: a mixer called "song" would give
    // "song.OutputGain". Through it the test reads what the slider sets, and later sets what the
    // slider has to follow.
    void* const gain = object_new(
        "nobox"_sym, "mixer_gaincontrol"_sym,
        gensym((std::string(object_attr_getsym(owner(), "uniquename"_sym)->name) + ".OutputGain")
                   .c_str()));
    const int height = slider->getHeight();
    // The top is 127 and 10 dB, a factor of 10^(10/20), about 3.16; the bottom is silence. A
    // double click gives 100, a gain of 1, wherever it falls: a third of the way down would be
    // about 85 by its place. It comes after the 0, so that going back is a real change.
    const struct {
        int y, clicks, value;
        double gain;
    } clicks[] = {
        {0, 1, 127, std::pow(10, 0.5)}, // +10 dB
        {height, 1, 0, 0},
        {height / 3, 2, 100, 1},
    };
    for (const auto& each : clicks) {
        click(*slider, each.y, each.clicks);
        EXPECT_EQ(slider->getValue(), each.value);
        EXPECT_NEAR(object_attr_getfloat(gain, "gain"_sym), each.gain, 1e-6);
    }
    slider->mouseDrag(mouse(*slider, 0));
    EXPECT_EQ(slider->getValue(), 127);
    // By its place alone this would give 0, so a value still at 127 shows that the drag was
    // ignored.
    slider->mouseDrag(
        mouse(*slider, height, 1, juce::ModifierKeys::rightButtonModifier)); // a menu's
    EXPECT_EQ(slider->getValue(), 127);
    click(*slider, height / 3, 2);
    EXPECT_EQ(slider->getValue(), 100);
    object_attr_setfloat(gain, "gain"_sym, std::pow(10, 0.5)); // another window's slider
    settle();
    EXPECT_EQ(slider->getValue(), 127);
    // Back to a gain of 1, on which the number of lit rows below depends.
    object_attr_setfloat(gain, "gain"_sym, 1);
    // Counts the rows lit in one column, 8 pixels left of the middle, so the result is a height
    // and not an area.
    const auto lit = [&] {
        const juce::Colour wanted = interface_color("audiocolor"_sym);
        const juce::Image image = paint(*slider);
        int rows = 0;
        for (int y = 0; y < height; ++y)
            rows += image.getPixelAt(image.getWidth() / 2 - 8, y) == wanted;
        return rows;
    };
    EXPECT_EQ(lit(), 0);
    send("out", "1");
    render(22050);
    // The meter follows the rendered sound only after a while, so this waits for the first lit
    // row, but not for ever.
    for (int i = 0; i < 100 && !lit(); ++i)
        settle();
    // The level reaches the mark of 100 out of 127, less the dark rows. With a height of 127 that
    // is 100 rows, of which 75 are lit; 5 more or fewer are allowed.
    EXPECT_NEAR(lit(), height * 100 / 127 * 3 / 4, 5); // each fourth row is a line
    send("out", "0");
    render(3000);
    for (int i = 0; i < 100 && lit(); ++i)
        settle();
    EXPECT_EQ(lit(), 0);
    send("out", "1"); // and again
    render(3000);
    for (int i = 0; i < 100 && !lit(); ++i)
        settle();
    EXPECT_GT(lit(), 0);
    object_free(gain);
}

TEST_F(AudioItems, StartTheTransport) {
    if (!runs_on_display())
        return;
    ToolbarControlComponent* const button = open("transport");
    ASSERT_TRUE(button);
    itm* const time = itm_getfromarg(p, ""_sym);
    // Three beats make each a third of the circle, which the places looked at below depend on.
    itm_settimesignature(time, 3, 4);
    const juce::Image stopped = paint(*button);
    click(*button, 10, 1, juce::ModifierKeys::altModifier);
    EXPECT_FALSE(itm_getstate(time));
    click(*button, 10);
    EXPECT_TRUE(itm_getstate(time));
    // A beat has 480 ticks, so the third begins at 960.
    itm_seek(time, itm_getticks(time), 2 * 480); // the third beat: from eight o'clock to twelve
    const juce::Image running = paint(*button);
    const int x = button->getWidth() / 2, y = button->getHeight() / 2;
    // Left of the middle and above it lies in the third beat's part and must have changed; the
    // same place on the right lies in the first beat's and must look as it did at rest.
    EXPECT_NE(running.getPixelAt(x - 8, y - 5), stopped.getPixelAt(x - 8, y - 5));
    EXPECT_EQ(running.getPixelAt(x + 8, y - 5), stopped.getPixelAt(x + 8, y - 5));
    // Changed while it runs: the next click must stop it all the same.
    itm_settimesignature(time, 4, 4);
    click(*button, 10);
    EXPECT_FALSE(itm_getstate(time));
}

// Whatever there is to see of them, against audioitems.txt.
TEST_F(AudioItems, LookLikeWhatTheyControl) {
    if (!runs_on_display())
        return;
    std::string all;
    // Settles first, so that the drawing is the one after the last change. The order of the calls
    // is the order in the stored file.
    const auto look = [&](const std::string& state, juce::Component& c) {
        settle();
        all += state + "\n" + shown(c);
    };
    ToolbarControlComponent& transport = *open("transport");
    itm* const time = itm_getfromarg(p, ""_sym);
    for (const long beats : {1, 3, 4}) {
        itm_settimesignature(time, beats, 4);
        look(std::to_string(beats) + " beats", transport);
        click(transport, 10);
        for (long beat = 1; beat <= beats; ++beat) {
            // Beats count from 1 and ticks from 0: the third is at 960.
            itm_seek(time, itm_getticks(time), 480. * (double)(beat - 1));
            look("at beat " + std::to_string(beat), transport);
        }
        click(transport, 10);
        // Stopping leaves the transport where it was, so it is put back before the next bar is
        // shown at rest.
        itm_seek(time, itm_getticks(time), 0);
    }

    ToolbarControlComponent &power = *open("audiobutton"), &slider = *open("outputgain");
    // A value of 0 means that the engine's gain has not arrived yet; the slider's drawings would
    // depend on the moment.
    EXPECT_TRUE(wait_until([&] {
        settle();
        return slider.getValue() != 0;
    }));
    for (const long own : {0, 1}) {
        object_attr_setlong(p, "isolateaudio"_sym, own);
        const std::string whose = own ? " own sound" : " sound";
        look("without" + whose, power);
        click(power, 10);
        look("with" + whose, power);
        // Off again, so that the slider is drawn in silence and the next round starts like the
        // first.
        click(power, 10);
        for (const int part : {0, 1, 2, 4}) {
            click(slider, slider.getHeight() * part / 4);
            look(std::to_string(slider.getValue()) + whose, slider);
        }
    }
    for (juce::Component* const each : {(juce::Component*)&power, (juce::Component*)&slider}) {
        each->setEnabled(false);
        look("disabled", *each);
    }
    expect_stored("tests/view/toolbars/audioitems.txt", all);
}

// Both channels, at each gain, until nothing sounds any more: against levels.txt.
TEST_F(AudioItems, ShowHowLoudEachChannelIs) {
    if (!runs_on_display())
        return;
    // The second channel gets a fifth of the first, about 14 dB less, so that the two meters can
    // be told apart.
    add("less", "*~ 0.2");
    add("right", "dac~ 2");
    connect("osc", 0, "less", 0);
    connect("less", 0, "right", 0);
    ToolbarControlComponent& slider = *open("outputgain");
    EXPECT_TRUE(wait_until([&] {
        settle();
        return slider.getValue() != 0;
    }));
    std::string all, last = shown(slider);
    // The meters are read from time to time, both at once.
    const auto look = [&](const std::string& state) {
        render(8820);
        EXPECT_TRUE(wait_until([&] {
            settle();
            return shown(slider) != last;
        }));
        last = shown(slider);
        all += state + "\n" + last;
    };
    send("out", "1");
    look("as it begins");
    const int height = slider.getHeight();
    for (const int y : {0, height / 3, height * 2 / 3}) {
        click(slider, y);
        // The click has moved the knob, which alone changes the drawing. Without taking it anew,
        // the next look would be content with that and not wait for the meters.
        last = shown(slider); // with the knob there
        look("the knob at " + std::to_string(slider.getValue()));
    }
    object_attr_setlong(p, "isolateaudio"_sym, 1);
    look("its own");
    // Drawn at once and not through look, which would render more sound and wait.
    slider.setEnabled(false);
    all += "disabled\n" + shown(slider);
    slider.setEnabled(true);
    // Enabling changes the drawing as well; taken here, it is not mistaken for the meters falling.
    last = shown(slider);
    send("out", "0");
    look("off");
    expect_stored("tests/view/toolbars/levels.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
