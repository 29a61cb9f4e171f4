// An audio plug-in for tests: multiplies by its parameter, passes MIDI on, and has two programs, a
// latency and an editor, which the user may resize and which grows by itself to show more.
#include <juce_audio_processors/juce_audio_processors.h>

namespace {

// The slider and the button are tied to the parameters by attachments, in both directions. The
// size is not: the timer looks at the parameter and follows it, whether the button or the host has
// moved it.
class Editor : public juce::AudioProcessorEditor, private juce::Timer {
public:
    Editor(juce::AudioProcessor& shown, juce::AudioParameterFloat& gain,
           juce::AudioParameterBool& wide)
        : AudioProcessorEditor(shown), level(gain, slider), more(wide), details(wide, button) {
        slider.setSliderStyle(juce::Slider::LinearHorizontal);
        addAndMakeVisible(slider);
        addAndMakeVisible(button);
        setResizable(true, true);
        setResizeLimits(200, 100, 800, 600);
        // This calls resized, which lays out the slider and the button.
        setSize(260, 120);
        startTimerHz(30);
    }
    void paint(juce::Graphics& g) override {
        g.fillAll(juce::Colour(0xff284050));
        g.setColour(juce::Colours::white);
        g.drawRect(getLocalBounds(), 2); // shows what is cut off
        g.drawText("Smooth Gain", getLocalBounds().removeFromTop(30), juce::Justification::centred);
    }
    void resized() override {
        // At 260 by 120 the border leaves 240 by 100 and the title takes 20 more; the button gets
        // the lower 28 and the slider the 52 above it. Border and trim together are the 30 in
        // which paint writes the title.
        auto area = getLocalBounds().reduced(10).withTrimmedTop(20);
        button.setBounds(area.removeFromBottom(28));
        slider.setBounds(area);
    }

private:
    void timerCallback() override {
        // The step is relative, so a size the user has chosen is kept: 260 by 120 becomes 400 by
        // 200 and goes back again. As shown starts false, an editor opened while the parameter is
        // on grows at the first tick.
        if (shown != more)
            setSize(getWidth() + (more ? 140 : -140), getHeight() + (more ? 80 : -80));
        shown = more;
    }

    // The order of the members matters: the attachments refer to the slider and the button, so
    // they have to be made after them and destroyed before them.
    juce::Slider slider;
    juce::ToggleButton button{"More"};
    juce::SliderParameterAttachment level;
    juce::AudioParameterBool& more;
    juce::ButtonParameterAttachment details;
    bool shown = false;
};

class Gain : public juce::AudioProcessor {
public:
    Gain()
        : AudioProcessor(BusesProperties()
                             .withInput("In", juce::AudioChannelSet::stereo())
                             .withOutput("Out", juce::AudioChannelSet::stereo())) {
        // The processor owns what addParameter gets; gain and more just point to it and stay valid
        // as long as the processor lives.
        addParameter(gain = new juce::AudioParameterFloat({"gain", 1}, "Gain", 0, 1, 1));
        addParameter(more = new juce::AudioParameterBool({"more", 1}, "More", false));
        setLatencySamples(64);
    }

    const juce::String getName() const override { return "Smooth Gain"; }
    void prepareToPlay(double, int) override {}
    void releaseResources() override {}
    // Mono to mono or stereo to stereo. Equal counts let processBlock work in place, in one buffer
    // for both sides.
    bool isBusesLayoutSupported(const BusesLayout& layout) const override {
        return layout.getMainInputChannels() == layout.getMainOutputChannels() &&
               (layout.getMainInputChannels() == 1 || layout.getMainInputChannels() == 2);
    }
    bool supportsDoublePrecisionProcessing() const override { return true; }
    // The MIDI buffer is left as it came, and that is how the notes pass: JUCE takes the same
    // buffer for the output.
    void processBlock(juce::AudioBuffer<float>& buffer, juce::MidiBuffer&) override {
        buffer.applyGain(*gain);
    }
    void processBlock(juce::AudioBuffer<double>& buffer, juce::MidiBuffer&) override {
        buffer.applyGain(*gain);
    }
    double getTailLengthSeconds() const override { return 0; }
    bool acceptsMidi() const override { return true; }
    bool producesMidi() const override { return true; }

    bool hasEditor() const override { return true; }
    juce::AudioProcessorEditor* createEditor() override { return new Editor(*this, *gain, *more); }

    int getNumPrograms() override { return 2; }
    int getCurrentProgram() override { return program; }
    // Any index but 0 is the soft program. The gain is set through the parameter, so the host and
    // an open editor learn of it.
    void setCurrentProgram(int index) override {
        program = index;
        *gain = index ? 0.25f : 1.0f;
    }
    const juce::String getProgramName(int index) override { return index ? "Soft" : "Loud"; }
    void changeProgramName(int, const juce::String&) override {}

    // The state is the four bytes of the gain and nothing else.
    void getStateInformation(juce::MemoryBlock& state) override {
        const float value = *gain;
        state.replaceAll(&value, sizeof value);
    }
    void setStateInformation(const void* state, int size) override {
        // Data of another size is not ours to read, and the gain stays as it is.
        if (size == sizeof(float))
            *gain = *(const float*)state;
    }

private:
    juce::AudioParameterFloat* gain;
    juce::AudioParameterBool* more;
    int program = 0;
};

} // namespace

// JUCE's wrappers call this for each instance and own what it returns.
juce::AudioProcessor* JUCE_CALLTYPE createPluginFilter() {
    return new Gain;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
