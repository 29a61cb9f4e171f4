// Reads MP3 files, to the sample: without the silence that encoders put before and after.
#pragma once

#include <juce_audio_formats/juce_audio_formats.h>

#include <memory>

struct mpg123_handle_struct;

class Mp3AudioReader : public juce::AudioFormatReader {
public:
    static constexpr const char* name = "MP3 file";

    // Null when nothing in it can be played.
    static std::unique_ptr<Mp3AudioReader> open(std::unique_ptr<juce::InputStream> stream);
    ~Mp3AudioReader() override;

    bool readSamples(int* const* destination, int channels, int offset, juce::int64 start,
                     int count) override;

private:
    explicit Mp3AudioReader(juce::InputStream* stream);

    mpg123_handle_struct* const decoder;
    juce::int64 position = 0; // of the frame that the decoder gives next
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
