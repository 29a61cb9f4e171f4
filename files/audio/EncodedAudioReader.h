// Reads the samples of AIFF, AU and WAVE files in those encodings that the framework doesn't know,
// as floats.
#pragma once

#include "zub/soundfile.h"

#include <juce_audio_formats/juce_audio_formats.h>

class EncodedAudioReader : public juce::AudioFormatReader {
public:
    // Owns the stream. The header was checked when it was read.
    EncodedAudioReader(juce::InputStream* stream, const juce::String& name,
                       const t_soundfileinfo& header);

    bool readSamples(int* const* destination, int channels, int offset, juce::int64 start,
                     int count) override;

private:
    const t_soundfileinfo info;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
