// A format of audio plug-ins that live in the test: any file ending in ".fake" holds two of them.
#pragma once

#include "objects/audio/userpresets.h"

#include <juce_audio_processors/juce_audio_processors.h>

#include <atomic>
#include <functional>
#include <string>

class FakePlugin : public juce::AudioPluginInstance, public UserPresets {
public:
    explicit FakePlugin(const juce::PluginDescription& made);
    ~FakePlugin() override;

    void fillInPluginDescription(juce::PluginDescription& filled) const override {
        filled = description;
    }
    const juce::String getName() const override { return description.name; }
    void prepareToPlay(double, int) override;
    void refreshParameterList() override { grow(); }
    void releaseResources() override { log("release"); }
    bool isBusesLayoutSupported(const BusesLayout& layout) const override;
    void processBlock(juce::AudioBuffer<float>& buffer, juce::MidiBuffer& midi) override;
    void processBlock(juce::AudioBuffer<double>& buffer, juce::MidiBuffer& midi) override;
    bool supportsDoublePrecisionProcessing() const override;
    double getTailLengthSeconds() const override { return 0; }
    bool acceptsMidi() const override { return true; }
    bool producesMidi() const override { return true; }
    bool hasEditor() const override { return false; }
    juce::AudioProcessorEditor* createEditor() override { return nullptr; }
    int getNumPrograms() override { return 2; }
    int getCurrentProgram() override { return program; }
    void setCurrentProgram(int index) override { program = index; }
    const juce::String getProgramName(int index) override { return names[index]; }
    void changeProgramName(int index, const juce::String& name) override { names[index] = name; }
    void getStateInformation(juce::MemoryBlock& state) override;
    void setStateInformation(const void* state, int size) override;
    void getCurrentProgramStateInformation(juce::MemoryBlock& state) override;
    void setCurrentProgramStateInformation(const void* state, int size) override;

    int getNumUserPresets() override { return presets.size(); }
    juce::String getUserPresetName(int index) override { return presets[index]; }
    void loadUserPreset(const juce::String& name) override { log("load " + name); }
    void saveUserPreset(const juce::String& name, bool replaces) override {
        log("save " + name + (replaces ? " in its place" : ""));
        presets.add(name);
    }
    bool canSaveUserPresets() override;

    static void log(const juce::String& what);

private:
    static BusesProperties getBuses();
    void grow();
    template <class Sample> void process(juce::AudioBuffer<Sample>& buffer, juce::MidiBuffer& midi);

    const juce::PluginDescription description;
    int program = 0;
    juce::String names[2]{"First", "Second"};
    juce::StringArray presets;
};

struct FakePlugins {
    int scans = 0;
    bool doubles = true, broken = false, keepspresets = false;
    bool sidechain = false; // a second input, switched off at first
    bool grows = false;     // gets one more parameter, the next time it may
    std::string updated;    // the plug-in of this name has to be looked into again
    std::string state = "bank", programstate = "one";
    std::string log; // what the last plug-ins did
    juce::AudioPlayHead::PositionInfo time;
    std::function<void(juce::MidiBuffer&)> block; // called for each
    FakePlugin* last = nullptr;
};

FakePlugins& fake_plugins(); // of the format "Fake", which the first call adds

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
