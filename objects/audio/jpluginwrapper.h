// The class "jpluginwrapper" holds an audio plug-in for the audio engine (`zub/audioplugin.h` tells
// how the two talk). This header is for its sources: the object itself in jpluginwrapper.cpp, its
// window and views in plugineditor.cpp, states and preset files in pluginpresets.cpp.
#pragma once

#include "objects/audio/userpresets.h"
#include "zub/audioplugin.h"
#include "zub/hashtab.h"

#include <juce_audio_processors/juce_audio_processors.h>

#include <atomic>
#include <memory>
#include <vector>

class WrapperInterface;
class PluginWindow;
struct _editorview;

// The preset files of a format.
struct _presetformatinfo {
    bool hasbank;
    symbol* bankextension; // without the full stop
    symbol* programextension;
    uint32_t banktype;
    uint32_t programtype;
};

// For plug-ins with many channels, which can't work in the caller's memory.
struct _widebuffers {
    juce::AudioBuffer<float> floats;
    juce::AudioBuffer<double> doubles;

    template <class Sample> juce::AudioBuffer<Sample>& of() {
        if constexpr (sizeof(Sample) == sizeof(float))
            return floats;
        else
            return doubles;
    }
};

struct _jpluginwrapper {
    object header;
    symbol* formatname; // as the caller spelled it
    void* owner;
    juce::AudioPluginFormat* format;
    std::atomic<juce::AudioPluginInstance*> instance; // owned; null once freeing begins
    WrapperInterface* callbacks;                      // owned
    symbol* title;
    PluginWindow* window;    // null while none is open
    juce::Component* editor; // in that window
    int8_t dirty;
    int8_t acceptsmidi;
    int8_t producesmidi;
    int8_t listwindow;
    int8_t haseditor;
    int8_t issynth;
    int32_t parametercount;
    int32_t programcount;
    int64_t uniqueid; // stays 0
    int32_t initialdelay;
    _hashtab* ids; // of the plug-ins in the file by their names, when there are several
    const _presetformatinfo* presetformat;
    std::atomic<bool> busy; // a block is being computed
    int8_t savesuserpresets;
    std::atomic<bool> prepared; // blocks may be computed
    std::atomic<bool> unheard;  // a parameter was set since the last one began

    juce::MidiBuffer* midi;           // owned; of the audio thread
    _widebuffers* wide;               // the same
    std::vector<_editorview*>* views; // owned; each is somebody else's
};

// Null answers the format manager's types; formats are told by name, whatever their case.
juce::AudioPluginFormatManager* jpluginwrapper_formats();
// One more, for tests. Main thread, after start-up.
void jpluginwrapper_addformat(std::unique_ptr<juce::AudioPluginFormat> format);

UserPresets& userpresets_of(juce::AudioPluginInstance& plugin); // the defaults, when it has none

// --- For the class: messages of the other two sources

void pluginpresets_initformats(); // once the format manager is there
const _presetformatinfo* pluginpresets_format(symbol* name);
void pluginpresets_addmessages(zubclass* c);

void plugineditor_initclass();
void plugineditor_addmessages(zubclass* c);
void jpluginwrapper_closeeditor(_jpluginwrapper* x);
void plugineditor_clearviews(_jpluginwrapper* x); // before the plug-in goes

// The same text, which stays.
const char* lasting_text(const juce::String& text);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
