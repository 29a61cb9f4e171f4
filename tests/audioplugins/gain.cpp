// An audio plug-in for tests: multiplies by its parameter, passes MIDI on, and has two programs, an
// editor and a latency.
#include <juce_audio_processors/juce_audio_processors.h>

namespace {

class Gain : public juce::AudioProcessor {
public:
    Gain()
        : AudioProcessor(BusesProperties()
                             .withInput("In", juce::AudioChannelSet::stereo())
                             .withOutput("Out", juce::AudioChannelSet::stereo())) {
        addParameter(gain = new juce::AudioParameterFloat({"gain", 1}, "Gain", 0, 1, 1));
        setLatencySamples(64);
    }

    const juce::String getName() const override { return "Smooth Gain"; }
    void prepareToPlay(double, int) override {}
    void releaseResources() override {}
    bool isBusesLayoutSupported(const BusesLayout& layout) const override {
        return layout.getMainInputChannels() == layout.getMainOutputChannels() &&
               (layout.getMainInputChannels() == 1 || layout.getMainInputChannels() == 2);
    }
    bool supportsDoublePrecisionProcessing() const override { return true; }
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
    juce::AudioProcessorEditor* createEditor() override {
        auto* const editor = new juce::GenericAudioProcessorEditor(*this);
        editor->setSize(260, 120);
        return editor;
    }

    int getNumPrograms() override { return 2; }
    int getCurrentProgram() override { return program; }
    void setCurrentProgram(int index) override {
        program = index;
        *gain = index ? 0.25f : 1.0f;
    }
    const juce::String getProgramName(int index) override { return index ? "Soft" : "Loud"; }
    void changeProgramName(int, const juce::String&) override {}

    void getStateInformation(juce::MemoryBlock& state) override {
        const float value = *gain;
        state.replaceAll(&value, sizeof value);
    }
    void setStateInformation(const void* state, int size) override {
        if (size == sizeof(float))
            *gain = *(const float*)state;
    }

private:
    juce::AudioParameterFloat* gain;
    int program = 0;
};

} // namespace

juce::AudioProcessor* JUCE_CALLTYPE createPluginFilter() {
    return new Gain;
}
