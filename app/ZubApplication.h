// The application object, which JUCE creates when the program starts: it brings the kernel up and
// down and hears what the desktop has to say.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <functional>

class ZubApplication : public juce::JUCEApplication, private juce::FocusChangeListener {
public:
    ZubApplication() = default;

    const juce::String getApplicationName() override;
    const juce::String getApplicationVersion() override;
    bool moreThanOneInstanceAllowed() override; // JUCE's first question: the kernel starts here
    void initialise(const juce::String& commandLine) override;
    void shutdown() override;
    void anotherInstanceStarted(const juce::String& commandLine) override;
    void systemRequestedQuit() override;

    // Opens the files that the arguments name.
    static void processCommandLine(const juce::StringArray& arguments);
    // The file names among the arguments, relative ones taken from the working directory.
    static juce::StringArray filesOfCommandLine(const juce::StringArray& arguments);

    // The deepest visible component under a point of the screen that the predicate accepts, or
    // null.
    static juce::Component*
    findAcceptableComponentAt(juce::Point<int> screenPoint,
                              const std::function<bool(juce::Component*)>& predicate);

    static juce::File getJuceFileFromZubPath(short path, const char* name);

    // Makes the fonts of the support folder and of all packages known.
    static void addPrivateFonts();

private:
    void globalFocusChanged(juce::Component* focused) override;

    bool inBackground = false;
    bool startupBegun = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ZubApplication)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
