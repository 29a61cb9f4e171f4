/*
 * Decodes uncompressed or G.711 audio, laid out as a t_soundfileinfo describes it, into floats for
 * JUCE. The constructor passes the header on to JUCE's fields; readSamples then fetches whole
 * frames from the stream and has decode turn the bytes of each sample into a value, with full
 * scale at 1.
 */
#include "files/audio/EncodedAudioReader.h"

#include <algorithm>
#include <cstring>
#include <vector>

// The two curves of telephony (ITU-T G.711).

static int from_ulaw(uint8_t code) {
    // The bits are stored inverted. 0xff becomes 0 and gives 0; 0x00 becomes 0xff and gives 132 -
    // (252 << 7) = -32124.
    code = ~code;
    const int value = (((code & 0x0f) << 3) + 0x84) << (code >> 4 & 7);
    return code & 0x80 ? 0x84 - value : value - 0x84;
}

static int from_alaw(uint8_t code) {
    code ^= 0x55;
    const int part = code >> 4 & 7;
    const int value = (code & 0x0f) << 4;
    const int level = part ? (value + 0x108) << (part - 1) : value + 8;
    // Here a set bit means positive. 0xd5 becomes 0x80 and gives 8, 0x55 becomes 0 and gives -8.
    return code & 0x80 ? level : -level;
}

static float decode(const t_soundfileinfo& info, const uint8_t* bytes) {
    const auto size = (int)info.bytespersample;
    uint64_t bits = 0;
    // Puts the most significant byte first: 34 12 in little endian becomes 0x1234.
    for (int i = 0; i < size; ++i)
        bits = bits << 8 | bytes[info.bigendian ? i : size - 1 - i];
    switch (info.format) {
    case SOUNDFORMAT_UNSIGNED:
        return (float)(*bytes - 128) / 128;
    case SOUNDFORMAT_ULAW:
        return (float)from_ulaw(*bytes) / 32768;
    case SOUNDFORMAT_ALAW:
        return (float)from_alaw(*bytes) / 32768;
    case SOUNDFORMAT_FLOAT32: {
        const auto low = (uint32_t)bits;
        float value;
        memcpy(&value, &low, sizeof value);
        return value;
    }
    case SOUNDFORMAT_FLOAT64: {
        double value;
        memcpy(&value, &bits, sizeof value);
        return (float)value;
    }
    default:
        // Moves the sign to the top bit, so one factor fits all sizes from 1 to 8 bytes: 0xC000 in
        // 16 bits becomes -2^62, which is -0.5.
        return (float)((double)(int64_t)(bits << (64 - 8 * size)) * 0x1p-63);
    }
}

EncodedAudioReader::EncodedAudioReader(juce::InputStream* stream, const juce::String& name,
                                       const t_soundfileinfo& header)
    : AudioFormatReader(stream, name), info(header) {
    sampleRate = info.samplerate;
    numChannels = (unsigned int)info.channels;
    bitsPerSample = (unsigned int)info.bytespersample * 8;
    lengthInSamples = info.frames;
    // Tells JUCE that the int buffers in readSamples hold floats, whatever the file has.
    usesFloatingPointData = true;
}

bool EncodedAudioReader::readSamples(int* const* destination, int channels, int offset,
                                     juce::int64 start, int count) {
    // Clears what lies past the end and lowers count to match, so count may be 0 or less
    // afterwards.
    clearSamplesBeyondAvailableLength(destination, channels, offset, start, count, lengthInSamples);
    if (count <= 0)
        return true;
    std::vector<uint8_t> bytes((size_t)(count * info.bytesperframe));
    input->setPosition(info.dataoffset + start * info.bytesperframe);
    input->read(bytes.data(), bytes.size());
    // JUCE passes null for channels it doesn't want. Channels that the file lacks are filled with
    // silence.
    for (int c = 0; c < channels; ++c)
        for (int i = 0; destination[c] && i < count; ++i) {
            const float value =
                c < info.channels
                    ? decode(info, bytes.data() + i * info.bytesperframe + c * info.bytespersample)
                    : 0;
            memcpy(destination[c] + offset + i, &value, sizeof value);
        }
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
