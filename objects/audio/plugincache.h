// What is known of audio plug-ins without loading them: a file of descriptions for each format, in
// the folder of the preferences. It is read anew each time, as the scan of plug-ins, a program of
// its own, adds to it.
#pragma once

#include <juce_audio_processors/juce_audio_processors.h>

#include <functional>
#include <memory>

// Plug-ins that are bad are in the list until their files change.
//
// Changes the list in a file, which may be missing or damaged, while no other program does.
void plugincache_change(const juce::File& file,
                        const std::function<void(juce::KnownPluginList&)>& change);
void plugincache_read(const juce::File& file, juce::KnownPluginList& list);
// Whether a plug-in crashed or hung when it was looked into, or is being looked into now. Main
// thread.
bool plugincache_isbad(const juce::AudioPluginFormat& format, const juce::File& plugin);
juce::String plugincache_filename(const juce::String& format);

// The end of a description's identifier, by which one of several in a file is found.
juce::String jpluginwrapper_createidentifierstring(const juce::String& fileOrIdentifier,
                                                   int64_t uniqueid);

// Null when there is none. Main thread.
std::unique_ptr<juce::PluginDescription>
jpluginwrapper_getdescriptionfromxmlfile(juce::AudioPluginFormat* format, const char* identifier,
                                         const char* name, int64_t uniqueid);
void jpluginwrapper_adddescriptiontoxmlfile(juce::AudioPluginFormat* format,
                                            const juce::PluginDescription& description);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
