// How loud a window's patcher is: two meters, and a knob that sets its gain.
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/following.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "view/toolbars/ToolbarControlComponent.h"
#include "view/toolbars/patcheraudio.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <utility>

namespace {

struct _toolbarmeterslider;
// The component comes before the struct and reaches the mixer, the meter and the gain through
// these alone.
void toolbarmeterslider_setgain(_toolbarmeterslider* x, double gain);
double toolbarmeterslider_getgain(_toolbarmeterslider* x);
void* mixer_of(const _toolbarmeterslider* x);
void* meter_of(const _toolbarmeterslider* x);

class ToolbarMeterSliderComponent : public ToolbarControlComponent, private juce::Timer {
public:
    // A level of 50 is a gain of 0.5 to this power, about 0.035 or -29 dB. The knob and the meters
    // use the same scale, so they can be compared by height.
    static constexpr double kGainMidiPower = 4.816783015053441; // 127 is +10 dB, 100 is 0 dB

    ToolbarMeterSliderComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                                _jcontrol* definition)
        : ToolbarControlComponent(hostingItem, ownerObject, definition) {}

    void mouseMove(const juce::MouseEvent&) override {}
    void mouseDown(const juce::MouseEvent& event) override {
        if (checkEditClick(event) || !isEnabled())
            return;
        // A double click or the alt key goes back to 100, which is a gain of 1.
        int level = 100;
        if (event.getNumberOfClicks() < 2 && !event.mods.isAltDown()) {
            // The knob's centre keeps 8 away from both ends. In a height of 116 the track is 100
            // long: y = 8 gives 127, y = 58 gives 63 and y = 108 gives 0.
            const int track = getHeight() - 16;
            // At a height of 16 the division below would be by zero, and under that the bounds of
            // clamp would be reversed.
            if (track <= 0)
                return;
            const int y = std::clamp(event.y, 8, getHeight() - 8);
            level = (int)((double)(track - (y - 8)) / track * 127);
        }
        setValue(level);
        // From the value as setValue has kept it, so that the gain fits the knob shown.
        toolbarmeterslider_setgain((_toolbarmeterslider*)owner,
                                   std::pow(getValue() / 100.0, kGainMidiPower));
    }
    void mouseDrag(const juce::MouseEvent& event) override {
        if (!event.mods.isPopupMenu())
            mouseDown(event);
    }
    void mouseUp(const juce::MouseEvent& event) override { mouseDrag(event); }

    void enablementChanged() override {
        if (isEnabled())
            mixerChanged();
        ToolbarControlComponent::enablementChanged();
    }

    // The patcher has another mixer, or its sound was switched on or off.
    void mixerChanged() {
        // Must come first: asking for the gain also finds the mixer and makes the meter, and
        // isSwitchedOn looks only at a mixer already found.
        updateGainSliderPosition();
        // About 30 times a second. The timer is only started here; timerCallback stops it, so that
        // the meters can fall after the sound is switched off.
        if (isSwitchedOn())
            startTimer(33);
        repaint();
    }

    void updateGainSliderPosition() {
        const double gain = toolbarmeterslider_getgain((_toolbarmeterslider*)owner);
        setValue(to_level(gain));
    }

    void paint(juce::Graphics& g) override {
        // Whole segments of 4 only: a height of 30 draws 28.
        const int height = getHeight() / 4 * 4;
        const double middle = getWidth() / 2.0;
        juce::Colour disabled, on, off;
        getDisabledColor(disabled);
        getEnabledColors(on, off);
        void* const mixer = mixer_of((_toolbarmeterslider*)owner);
        juce::Colour color = interface_color(
            toolbaritem_islocalaudio(*item, mixer) ? "local_audiocolor"_sym : "audiocolor"_sym);
        juce::Colour loud = color.brighter(0.65f);
        // Grey and darker, so that a disabled item still shows its levels but not as live sound.
        if (!isEnabled())
            for (juce::Colour* const each : {&color, &loud})
                *each = each->withSaturation(0).darker(0.4f);
        // Two tracks 7 wide with 4 between them: a width of 40 puts them at 11 and 22.
        const int places[] = {(int)(middle - 9), (int)(middle + 2)};
        for (int i = 0; i < 2; ++i) {
            const juce::Rectangle<int> track(places[i], 0, 7, height);
            g.setColour(disabled);
            g.fillRect(track);
            paintMeter(g, track, levels[i], color, loud);
        }
        if (!mixer)
            return;
        // The reverse of mouseDown: in a height of 116, 127 is at 8, 100 at 29 and 0 at 108.
        const auto y = (float)((int)((getHeight() - 16) / 127.0 * (127 - getValue())) + 8);
        g.setColour(juce::Colours::black.withAlpha(0.2f));
        // A shadow, 2 to the right of the knob and 2 below it, so it is drawn first.
        g.fillEllipse((float)((int)middle - 3), y - 3, 10, 10);
        g.setColour(off);
        g.fillEllipse((float)((int)middle - 5), y - 5, 10, 10);
    }

private:
    // Within what the picture can show, whatever the engine says.
    static int to_level(double gain) {
        // The small addition keeps a level that went through pow twice from being cut to the
        // number below: 64 comes back as 64, not 63. The limit is applied before the cast, as a
        // huge gain would not fit an int. Callers bring the result down to 127.
        return gain > 0 ? (int)std::min(100 * std::pow(gain, 1 / kGainMidiPower) + 1e-9, 1000.0)
                        : 0;
    }

    // Counts y from 0, so the area must begin at the top of the component, as the tracks in paint
    // do.
    void paintMeter(juce::Graphics& g, juce::Rectangle<int> area, int level, juce::Colour color,
                    juce::Colour loud) const {
        const int height = area.getHeight();
        if (height < 4)
            return;
        juce::Colour background;
        getBackgroundColor(background);
        // Where 0 dB lies. In a height of 100 that is 21.26, so the segments at 0 to 20 are loud
        // and those from 24 on are not.
        const double zero = area.getBottom() - height * 100.0 / 127;
        // Segments from here down are lit. In a height of 100 a level of 64 gives 50, so the first
        // lit one is at 52; level 0 gives 100 and lights none.
        const int top = height - level * height / 127;
        for (int y = 0; y < height; y += 4) {
            const bool below = y > zero;
            // Below 0 dB a line of background parts the segments, lit or not. Above it they join
            // into one block.
            if (below) {
                g.setColour(background);
                g.fillRect(area.getX(), y, area.getWidth(), 1);
            }
            if (y < top)
                continue;
            g.setColour(below ? color : loud);
            // The bool counts as 0 or 1: a segment below 0 dB leaves out the line just drawn and
            // is 3 high, a loud one is 4 high.
            g.fillRect(area.getX(), y + below, area.getWidth(), 4 - below);
        }
    }

    bool isSwitchedOn() const {
        void* const mixer = mixer_of((_toolbarmeterslider*)owner);
        return mixer && object_attr_getlong(mixer, "started"_sym);
    }

    // Until what was switched off has faded.
    void timerCallback() override {
        readLevels();
        // Also ends the timer when the mixer is gone: without a meter both levels are 0, and
        // without a mixer nothing is switched on.
        if (!levels[0] && !levels[1] && !isSwitchedOn())
            stopTimer();
    }

    void readLevels() {
        void* const meter = meter_of((_toolbarmeterslider*)owner);
        long count = 0;
        atom* peaks = nullptr;
        if (meter)
            object_attr_getvalueof(meter, "peakvalue"_sym, &count, &peaks);
        for (int i = 0; i < 2; ++i) {
            // A channel that the meter does not give counts as -200 dB, which comes out as level
            // 0.
            const double peak = i < count && peaks ? atom_getfloat(peaks + i) : -200;
            // The peak is in dB: -20 gives 62 and 0 gives 100. Anything over 0 gets 4 more, about
            // one segment, so that the slightest excess lights a loud one: +0.1 dB gives 104.
            const int level =
                std::clamp(to_level(std::pow(10, peak / 20)) + (peak > 0 ? 4 : 0), 0, 127);
            if (std::exchange(levels[i], level) != level)
                repaint();
        }
        // The array came with the answer and is ours to free.
        if (peaks)
            sysmem_freeptr(peaks);
    }

    // Left and right as last read, 0 to 127.
    int levels[2] = {};
};

struct _toolbarmeterslider {
    object header;
    void* obex;
    PatcherToolbarItemComponent* item;
    _jcontrol* control;
    ToolbarMeterSliderComponent* component;
    object* mixer; // the audio engine's for the patcher, followed to hear of its end
    object* global;
    object* gain; // followed to hear of other windows' changes
    object* meter;
};

zubclass* s_class;

void* mixer_of(const _toolbarmeterslider* x) {
    return x->mixer;
}

void* meter_of(const _toolbarmeterslider* x) {
    return x->meter;
}

// May be called with some or all of them missing. The gain is detached before it is freed, and
// each field is emptied before its object goes, so nothing finds a pointer to a freed one.
void free_controls(_toolbarmeterslider* x) {
    if (object* const gain = std::exchange(x->gain, nullptr)) {
        object_detach_byptr(x, gain);
        object_free(gain);
    }
    for (object** const each : {&x->meter, &x->global})
        if (*each)
            object_free(std::exchange(*each, nullptr));
}

// Makes only what is still missing, so each read or change of the gain may call it. If the engine
// is not ready it stops early, and a later call goes on from there.
void toolbarmeterslider_setupmixerobjects(_toolbarmeterslider* x) {
    if (!x->mixer)
        object_follow(x, x->mixer, toolbaritem_getmixerpatcherowner(*x->item));
    symbol* const name = x->mixer ? object_attr_getsym(x->mixer, "uniquename"_sym) : nullptr;
    if (name && !x->global)
        x->global = (object*)object_new("nobox"_sym, "mixer_global"_sym);
    if (!name || !x->global)
        return;
    atom places[5];
    symbol* const gain = patcheraudio_gainname(x->mixer);
    // The way to the gain control, from the mixer's name down. A mixer "p1" ends in
    // "p1.OutputGain". The meter takes the first three only and so measures the output itself.
    symbol* const names[] = {name, "audiooutput"_sym, "Output"_sym, "gaincontrol"_sym, gain};
    for (int i = 0; i < 5; ++i)
        atom_setsym(places + i, names[i]);
    if (!x->gain) {
        x->gain = (object*)object_new("nobox"_sym, "mixer_gaincontrol"_sym, gain);
        if (x->gain) {
            object_method_typed(x->global, "patcher"_sym, 5, places, nullptr);
            object_attach_byptr_register(x, x->gain, "nobox"_sym);
        }
    }
    if (!x->meter) {
        x->meter = (object*)object_new("nobox"_sym, "mixer_audiometer"_sym);
        if (x->meter)
            object_method_typed(x->meter, "patcher"_sym, 3, places, nullptr);
    }
}

double toolbarmeterslider_getgain(_toolbarmeterslider* x) {
    toolbarmeterslider_setupmixerobjects(x);
    // Without a gain control the answer is 0, which puts the value at 0; with no mixer either,
    // paint shows no knob.
    return x->gain ? object_attr_getfloat(x->gain, "gain"_sym) : 0;
}

void toolbarmeterslider_setgain(_toolbarmeterslider* x, double gain) {
    toolbarmeterslider_setupmixerobjects(x);
    if (x->gain)
        object_attr_setfloat(x->gain, "gain"_sym, gain);
}

void* toolbarmeterslider_new(PatcherToolbarItemComponent* item, _jcontrol* control) {
    auto* const x = (_toolbarmeterslider*)object_alloc(s_class);
    if (x) {
        x->item = item;
        x->control = control;
    }
    return x;
}

void toolbarmeterslider_free(_toolbarmeterslider* x) {
    // The component is already deleted, so a late notification must not find it.
    x->component = nullptr;
    object_follow(x, x->mixer, nullptr);
    free_controls(x);
}

void toolbarmeterslider_createcomponent(_toolbarmeterslider* x, juce::Component** component) {
    *component = x->component = new ToolbarMeterSliderComponent(x->item, x, x->control);
    // After the field is set, as this makes and follows objects whose notifications use it. It
    // also starts the timer if the sound is already on.
    x->component->mixerChanged();
}

// The engine makes the patcher's mixer a little after the window, and refreshes the commands then.
void toolbarmeterslider_updatestatus(_toolbarmeterslider* x) {
    // Does nothing once a mixer is followed, so it may be called often.
    if (!x->mixer && toolbaritem_getmixerpatcherowner(*x->item) && x->component)
        x->component->mixerChanged();
}

void toolbarmeterslider_notify(_toolbarmeterslider* x, symbol*, symbol* message, void* sender,
                               void* data) {
    if (sender == x->mixer && message == "free"_sym) {
        x->mixer = nullptr; // the controls belong to its name
        free_controls(x);
        if (x->component)
            x->component->repaint(); // without a knob
    } else if (sender == x->mixer && x->component &&
               (toolbarcontrol_ischange(message, data, "started"_sym) ||
                toolbarcontrol_ischange(message, data, "exclusivepatcher"_sym))) {
        // Switching on starts the timer; a change of either attribute can change the colours.
        x->component->mixerChanged();
    } else if (sender == x->gain && x->component &&
               toolbarcontrol_ischange(message, data, "gain"_sym)) {
        // Our own changes come back here too, and to_level turns them into the level that was set.
        x->component->updateGainSliderPosition();
    }
}

} // namespace

void toolbarmeterslider_initclass() {
    zubclass* const c = class_new("toolbarmeterslider", (method)toolbarmeterslider_new,
                                  (method)toolbarmeterslider_free, sizeof(_toolbarmeterslider),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_toolbarmeterslider, obex));
    class_addmethod(c, (method)toolbarmeterslider_createcomponent, "createcomponent", ATYPE_CANT,
                    0);
    class_addmethod(c, (method)toolbarmeterslider_updatestatus, "updatestatus", ATYPE_CANT, 0);
    class_addmethod(c, (method)toolbarmeterslider_notify, "notify", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
