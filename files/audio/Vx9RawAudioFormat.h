// Sound files without a header: one channel of big-endian numbers of 32 bits. Any data counts as
// one, so this format is asked last.
#pragma once

#include <juce_audio_formats/juce_audio_formats.h>

class Vx9RawAudioFormat : public juce::AudioFormat {
public:
    static constexpr const char* name = "Vx9 Raw file";

    Vx9RawAudioFormat();

    juce::Array<int> getPossibleSampleRates() override;
    juce::Array<int> getPossibleBitDepths() override;
    bool canDoStereo() override { return false; }
    bool canDoMono() override { return true; }

    // Its length is 0 until whoever opens the file sets it.
    juce::AudioFormatReader* createReaderFor(juce::InputStream* stream, bool) override;
    juce::AudioFormatWriter* createWriterFor(juce::OutputStream* stream, double rate,
                                             unsigned int channels, int bits,
                                             const juce::StringPairArray& metadata,
                                             int quality) override;
    // With `floats`, samples of 32 bits are floats.
    static juce::AudioFormatWriter* createWriterForFloat(juce::OutputStream* stream, double rate,
                                                         unsigned int channels, int bits,
                                                         bool floats);
    using AudioFormat::createWriterFor;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
