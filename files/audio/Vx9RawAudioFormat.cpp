/*
 * Reads and writes sound files that are nothing but big-endian samples. The reader fixes rate,
 * size and channel count itself, since the data tells nothing, and gives silence until its opener
 * sets a length. The writer interleaves the channels and keeps as many top bytes of each sample as
 * the size asks for. Both ways to make a writer end in createWriterForFloat(), which refuses sizes
 * other than 8, 16, 24 and 32 bits.
 */
#include "files/audio/Vx9RawAudioFormat.h"

#include <algorithm>
#include <vector>

namespace {

class Vx9RawAudioFormatReader : public juce::AudioFormatReader {
public:
    explicit Vx9RawAudioFormatReader(juce::InputStream* stream)
        : AudioFormatReader(stream, Vx9RawAudioFormat::name) {
        sampleRate = 44100;
        bitsPerSample = 32;
        numChannels = 1;
        usesFloatingPointData = false;
    }

    bool readSamples(int* const* destination, int channels, int offset, juce::int64 start,
                     int count) override {
        clearSamplesBeyondAvailableLength(destination, channels, offset, start, count,
                                          lengthInSamples);
        if (count <= 0 || !channels || !destination[0])
            return true;
        // Four bytes a frame: frame 100 stands at byte 400.
        input->setPosition(4 * start);
        for (int i = 0; i < count; ++i)
            destination[0][offset + i] = input->readIntBigEndian();
        return true;
    }
};

class Vx9RawAudioFormatWriter : public juce::AudioFormatWriter {
public:
    Vx9RawAudioFormatWriter(juce::OutputStream* stream, double rate, unsigned int channels,
                            int bits, bool floats)
        : AudioFormatWriter(stream, Vx9RawAudioFormat::name, rate, channels, (unsigned int)bits) {
        // Floats need all 32 bits; with fewer, the caller must hand over integers.
        usesFloatingPointData = floats && bits == 32;
    }

    // The highest bits of each sample; floats come as their bits.
    bool write(const int** samples, int count) override {
        const int bytes = (int)bitsPerSample / 8;
        std::vector<char> block;
        block.reserve((size_t)count * numChannels * (size_t)bytes);
        // Samples sit at the top of their 32 bits, so the shifts are 24, 16, 8, 0: at 16 bits,
        // 0x12345678 gives the bytes 12 34. A channel without data gives zeros.
        for (int i = 0; i < count; ++i)
            for (unsigned int c = 0; c < numChannels; ++c)
                for (int b = 0; b < bytes; ++b)
                    block.push_back((char)((samples[c] ? samples[c][i] : 0) >> (24 - 8 * b)));
        return output->write(block.data(), block.size());
    }
};

} // namespace

Vx9RawAudioFormat::Vx9RawAudioFormat() : AudioFormat(name, ".data .raw") {
}

juce::Array<int> Vx9RawAudioFormat::getPossibleSampleRates() {
    return {22050, 32000, 44100, 48000, 88200, 96000, 176400, 192000, 0};
}

juce::Array<int> Vx9RawAudioFormat::getPossibleBitDepths() {
    return {32, 0};
}

juce::AudioFormatReader* Vx9RawAudioFormat::createReaderFor(juce::InputStream* stream, bool) {
    // The reader owns the stream and is the caller's to delete. Nothing is checked, so other data
    // gets a reader as well.
    return new Vx9RawAudioFormatReader(stream);
}

juce::AudioFormatWriter* Vx9RawAudioFormat::createWriterFor(juce::OutputStream* stream, double rate,
                                                            unsigned int channels, int bits,
                                                            const juce::StringPairArray&, int) {
    return createWriterForFloat(stream, rate, channels, bits, false);
}

juce::AudioFormatWriter* Vx9RawAudioFormat::createWriterForFloat(juce::OutputStream* stream,
                                                                 double rate, unsigned int channels,
                                                                 int bits, bool floats) {
    const bool possible = bits == 8 || bits == 16 || bits == 24 || bits == 32;
    // With null, the stream still belongs to the caller, who must delete it.
    return possible ? new Vx9RawAudioFormatWriter(stream, rate, channels, bits, floats) : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
