/*
 * Gives the plug-in wrapper a format whose plug-ins are objects of the test. Scanning a file
 * describes "Alto" and "Bass", and a description is turned into a FakePlugin, which halves the
 * sound at first. Its switches, its stored state and its log are in the one FakePlugins that
 * fake_plugins() returns, so tests set them before they act and read them afterwards.
 */
#include "tests/objects/audio/fakeplugins.h"

#include "objects/audio/jpluginwrapper.h"

#include <utility>

namespace {

// 0 to 1, from one half on.
class Volume : public juce::AudioPluginInstance::HostedParameter {
public:
    explicit Volume(juce::String called) : name(std::move(called)) {}
    juce::String getParameterID() const override { return name; }
    float getValue() const override { return value; }
    void setValue(float next) override { value = next; }
    float getDefaultValue() const override { return 0.5f; }
    // Cuts the name to the length that the host has room for; getText() doesn't mind its limit.
    juce::String getName(int most) const override { return name.substring(0, most); }
    juce::String getLabel() const override { return "dB"; }
    // Two decimals, so one half reads "0.50", and getValueForText() turns that back into 0.5.
    juce::String getText(float given, int) const override { return juce::String(given, 2); }
    float getValueForText(const juce::String& text) const override { return text.getFloatValue(); }

private:
    const juce::String name;
    // Atomic, as the thread that renders reads it in process() while another may set it.
    std::atomic<float> value{0.5f};
};

class FakeFormat : public juce::AudioPluginFormat {
public:
    juce::String getName() const override { return "Fake"; }
    void findAllTypesForFile(juce::OwnedArray<juce::PluginDescription>& found,
                             const juce::String& file) override {
        // Counted before the name of the file is looked at, so a scan that finds nothing counts as
        // well.
        ++fake_plugins().scans;
        // The ending is part of the condition: a file gives both plug-ins or none.
        for (int id = 1; id <= 2 && file.endsWith(".fake"); ++id) {
            auto* const each = found.add(new juce::PluginDescription);
            each->name = id == 1 ? "Alto" : "Bass";
            each->pluginFormatName = getName();
            each->fileOrIdentifier = file;
            // Both plug-ins share the name of their file, so the number is what tells them apart:
            // 1 is Alto, the instrument, and 2 is Bass.
            each->uniqueId = each->deprecatedUid = id;
            each->isInstrument = id == 1;
        }
    }
    bool fileMightContainThisPluginType(const juce::String& file) override {
        return file.endsWith(".fake");
    }
    juce::String getNameOfPluginFromIdentifier(const juce::String& file) override { return file; }
    bool pluginNeedsRescanning(const juce::PluginDescription& known) override {
        return known.name.toStdString() == fake_plugins().updated;
    }
    bool doesPluginStillExist(const juce::PluginDescription&) override { return true; }
    bool canScanForPlugins() const override { return false; }
    bool isTrivialToScan() const override { return true; }
    juce::StringArray searchPathsForPlugins(const juce::FileSearchPath&, bool, bool) override {
        return {};
    }
    juce::FileSearchPath getDefaultLocationsToSearch() override { return {}; }
    bool
    requiresUnblockedMessageThreadDuringCreation(const juce::PluginDescription&) const override {
        return false;
    }
    // Calls done before it returns, with either a plug-in or an error, so a test needn't wait.
    // Rate and block size are ignored here.
    void createPluginInstance(const juce::PluginDescription& description, double, int,
                              PluginCreationCallback done) override {
        if (fake_plugins().broken)
            done(nullptr, "out of tune");
        else
            done(std::make_unique<FakePlugin>(description), {});
    }
};

} // namespace

FakePlugins& fake_plugins() {
    // The format is added once, by whichever call comes first, and the object is never freed, so
    // plug-ins may log until the very end. While this runs the static isn't ready yet: nothing
    // that adding the format calls may come back to fake_plugins().
    static FakePlugins* const plugins = [] {
        jpluginwrapper_addformat(std::make_unique<FakeFormat>());
        return new FakePlugins;
    }();
    return *plugins;
}

// Static, because the constructor needs it for its base before any member exists. The switch for
// the side input is read at that moment, so it has to be set before the plug-in is made. That
// input is there but starts out inactive.
juce::AudioProcessor::BusesProperties FakePlugin::getBuses() {
    const auto stereo = juce::AudioChannelSet::stereo();
    const auto usual = BusesProperties().withInput("In", stereo).withOutput("Out", stereo);
    return fake_plugins().sidechain ? usual.withInput("Side", stereo, false) : usual;
}

FakePlugin::FakePlugin(const juce::PluginDescription& made)
    : AudioPluginInstance(getBuses()), description(made) {
    // The order counts: process() takes the parameter at index 0 as its gain.
    addHostedParameter(std::make_unique<Volume>("Volume"));
    addHostedParameter(std::make_unique<Volume>("Tone"));
    fake_plugins().last = this;
}

void FakePlugin::grow() {
    // The switch is cleared as it is read, so one request adds one parameter, whether
    // prepareToPlay() or refreshParameterList() gets there first.
    if (std::exchange(fake_plugins().grows, false))
        addHostedParameter(std::make_unique<Volume>("More"));
}

void FakePlugin::prepareToPlay(double, int) {
    log("prepare");
    grow();
}

FakePlugin::~FakePlugin() {
    log("gone");
    fake_plugins().last = nullptr;
}

void FakePlugin::log(const juce::String& what) {
    // Each entry ends in a semicolon, so preparing and releasing read "prepare;release;".
    fake_plugins().log += (what + ";").toStdString();
}

bool FakePlugin::isBusesLayoutSupported(const BusesLayout& layout) const {
    const int ins = layout.getMainInputChannels();
    // The main input may have 1, 2, 4 or 40 channels and the main output must have 2, so mono to
    // stereo is fine but a layout without input is refused. The side input isn't looked at.
    return (ins == 1 || ins == 2 || ins == 4 || ins == 40) && layout.getMainOutputChannels() == 2;
}

bool FakePlugin::supportsDoublePrecisionProcessing() const {
    return fake_plugins().doubles;
}

bool FakePlugin::canSaveUserPresets() {
    return fake_plugins().keepspresets;
}

template <class Sample>
void FakePlugin::process(juce::AudioBuffer<Sample>& buffer, juce::MidiBuffer& midi) {
    // With the parameter at its default of 0.5 a sample of 1 comes out as 0.5, so a test can tell
    // that the sound has passed through here.
    buffer.applyGain((Sample)getParameters()[0]->getValue());
    // Without a play head the time noted before stays as it was; with one that knows no position
    // an empty one is noted.
    if (juce::AudioPlayHead* const clock = getPlayHead())
        fake_plugins().time = clock->getPosition().orFallback(juce::AudioPlayHead::PositionInfo());
    // Gets the buffer itself, so a test can both read the MIDI that came in and put in what the
    // plug-in is to send.
    if (fake_plugins().block)
        fake_plugins().block(midi);
}
void FakePlugin::processBlock(juce::AudioBuffer<float>& buffer, juce::MidiBuffer& midi) {
    process(buffer, midi);
}
void FakePlugin::processBlock(juce::AudioBuffer<double>& buffer, juce::MidiBuffer& midi) {
    process(buffer, midi);
}

static void fill(juce::MemoryBlock& block, const std::string& text) {
    // Replaces whatever the block held, and adds no zero at the end.
    block.replaceAll(text.data(), text.size());
}

void FakePlugin::getStateInformation(juce::MemoryBlock& state) {
    fill(state, fake_plugins().state);
}
void FakePlugin::setStateInformation(const void* state, int size) {
    // Taken by size, so zeros among the bytes survive. There is one state for all fake plug-ins:
    // what one is given, another will hand out.
    fake_plugins().state.assign((const char*)state, (size_t)size);
}
void FakePlugin::getCurrentProgramStateInformation(juce::MemoryBlock& state) {
    fill(state, fake_plugins().programstate);
}
void FakePlugin::setCurrentProgramStateInformation(const void* state, int size) {
    fake_plugins().programstate.assign((const char*)state, (size_t)size);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
