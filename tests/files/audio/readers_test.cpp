// What each reader of sound files says of a file, and where it puts its samples.
#include "files/audio/EncodedAudioReader.h"
#include "files/audio/Mp3AudioReader.h"
#include "files/audio/Vx9RawAudioFormat.h"
#include "tests/support/samples.h"
#include "tests/support/stored.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

// Formats into 200 characters. What is longer is cut off and still ends with a zero, so it can't
// run over.
std::string line_of(const char* format, auto... values) {
    char text[200];
    snprintf(text, sizeof text, format, values...);
    return text;
}

std::string describe(const juce::AudioFormatReader& reader) {
    return line_of("%s: %g Hz, %d channels, %d bits%s, %ld frames\n",
                   reader.getFormatName().toRawUTF8(), reader.sampleRate, (int)reader.numChannels,
                   (int)reader.bitsPerSample, reader.usesFloatingPointData ? " of floats" : "",
                   (long)reader.lengthInSamples);
}

// Into the first, third and fourth of four channels, behind what is there.
std::string read(juce::AudioFormatReader& reader, long start, int count, int offset) {
    // Offset plus count has to stay within this room, as nothing below checks it: 3 frames at 9
    // end at 12 exactly, and so do 12 frames at 0.
    constexpr int room = 12;
    int samples[4][room];
    // The 7 marks places that the reader left alone. As the bits of a float it is a value next to
    // zero, unlike any that three decimals could show, while silence that the reader writes has
    // other bits and shows as 0.
    for (auto& channel : samples)
        std::fill_n(channel, room, 7);
    // The null is a channel that isn't wanted: the reader has to pass over it and still fill the
    // ones behind it.
    int* const places[] = {samples[0], nullptr, samples[2], samples[3]};
    std::string all = line_of("  %d from %ld, at %d: %s\n", count, start, offset,
                              reader.readSamples(places, 4, offset, start, count) ? "read" : "not");
    for (const int c : {0, 2, 3}) {
        all += "    " + std::to_string(c) + ":";
        for (const int each : samples[c]) {
            // Readers of floats put them into the same int buffers, so the bits are copied, not
            // converted.
            float value;
            memcpy(&value, &each, sizeof value);
            // Adding 0. turns a negative zero into a plain one, so the stored text doesn't depend
            // on its sign.
            all += each == 7                      ? " -"
                   : reader.usesFloatingPointData ? line_of(" %.3f", (double)value + 0.)
                                                  : line_of(" %d", each);
        }
        all += "\n";
    }
    return all;
}

std::string read_all(juce::AudioFormatReader& reader) {
    std::string all = describe(reader);
    // Places near the end are counted from this length. With 8 frames, 6 are asked from frame 6,
    // of which 2 exist, and then 4 from frame 11, of which none does.
    const auto length = (long)reader.lengthInSamples;
    all += read(reader, 0, 4, 0);
    all += read(reader, 2, 5, 3);
    all += read(reader, 1, 3, 9);
    all += read(reader, length - 2, 6, 2);
    all += read(reader, length + 3, 4, 1);
    all += read(reader, 1, 0, 1);
    return all;
}

} // namespace

TEST(SoundReaders, PutSamplesWhereTheyBelong) {
    std::string all;
    // Behind three other bytes, each channel in another order.
    constexpr char bytes[] = "xyz\x40\x81\x02\x13\xc4\x75\xf6\x27\x38\xb9\x5a\x0b\x1c\xed\x2e\x9f"
                             "\x3e\x80\x00\x00\xbf\x20\x00\x00\x3f\xd8\x00\x00\x00\x00\x00\x00"
                             "\x00\x00\x00\x00\x00\x00\xe8\xbf\x11\x22\x33\x44\x55\x66\x77\x88";
    const struct {
        const char* name;
        uint32_t format;
        int size, channels, bigendian;
    } encodings[] = {
        {"unsigned", SOUNDFORMAT_UNSIGNED, 1, 1, 0}, {"u-law", SOUNDFORMAT_ULAW, 1, 3, 1},
        {"a-law", SOUNDFORMAT_ALAW, 1, 2, 1},        {"bytes", SOUNDFORMAT_INTEGER, 1, 4, 1},
        {"big words", SOUNDFORMAT_INTEGER, 2, 1, 1}, {"little words", SOUNDFORMAT_INTEGER, 2, 3, 0},
        {"24 bits", SOUNDFORMAT_INTEGER, 3, 2, 1},   {"32 bits", SOUNDFORMAT_INTEGER, 4, 1, 0},
        {"floats", SOUNDFORMAT_FLOAT32, 4, 1, 1},    {"doubles", SOUNDFORMAT_FLOAT64, 8, 1, 0},
    };
    for (const auto& each : encodings) {
        t_soundfileinfo info{};
        info.samplerate = 12345;
        info.format = each.format;
        info.bytespersample = each.size;
        info.bigendian = each.bigendian;
        info.channels = each.channels;
        info.bytesperframe = (int64_t)each.size * each.channels;
        info.dataoffset = each.size < 4 ? 3 : 19;
        // The zero that ends the literal isn't counted, and the division drops a frame that isn't
        // whole. 51 bytes less 3 are 48, or 8 frames of 3 channels with 2 bytes each; 51 less 19
        // are 32, or 4 doubles.
        info.frames = (int64_t)(sizeof bytes - 1 - (size_t)info.dataoffset) / info.bytesperframe;
        // The false keeps the stream from copying, so the bytes have to outlive the reader.
        EncodedAudioReader reader(new juce::MemoryInputStream(bytes, sizeof bytes - 1, false),
                                  each.name, info);
        all += read_all(reader);
    }
    Vx9RawAudioFormat raw;
    const std::unique_ptr<juce::AudioFormatReader> numbers(
        raw.createReaderFor(new juce::MemoryInputStream(bytes + 3, 48, false), true));
    all += read_all(*numbers);
    // The length is a public field that can be changed from outside. read_all now counts from 12,
    // so it asks for frames from 10 and from 15.
    numbers->lengthInSamples = 12;
    all += read_all(*numbers);
    for (const char* const name : {"sine", "stereo"}) {
        const std::string place = std::string("tests/files/audio/") + name + ".mp3";
        const juce::File file = juce::File::getCurrentWorkingDirectory().getChildFile(place);
        const auto reader = Mp3AudioReader::open(file.createInputStream());
        ASSERT_TRUE(reader) << place;
        all += read_all(*reader);
        // The order of these three reads matters: a place far in, then the one right behind it,
        // where decoding can simply go on, then one further back, which needs a way back in the
        // stream.
        all += read(*reader, 1000, 12, 0);
        all += read(*reader, 1012, 12, 0); // on from there
        all += read(*reader, 100, 12, 0);
    }
    // Bytes that hold no MP3 sound have to give no reader at all, not an empty one.
    EXPECT_FALSE(Mp3AudioReader::open(
        std::make_unique<juce::MemoryInputStream>(bytes, sizeof bytes - 1, false)));
    expect_stored("tests/files/audio/readers.txt", all);
}

// One file after the other in one: the second has another rate, and two channels.
TEST(SoundReaders, GoOnAsAJoinedFileBegan) {
    const std::string both = read_file("tests/files/audio/sine.mp3") +
                             read_file("tests/files/audio/stereo.mp3"),
                      reversed = read_file("tests/files/audio/stereo.mp3") +
                                 read_file("tests/files/audio/sine.mp3");
    std::string all;
    // Both orders are tried, so the rate and the number of channels change once in each direction
    // at the join.
    for (const std::string& each : {both, reversed}) {
        const auto reader = Mp3AudioReader::open(
            std::make_unique<juce::MemoryInputStream>(each.data(), each.size(), false));
        ASSERT_TRUE(reader);
        all += describe(*reader);
        for (long start = 0; start < 8000; start += 1000) {
            // New vectors hold zeros, so frames that the reader doesn't fill count as silence. Two
            // places are offered even if the reader says that it has one channel.
            std::vector<int> samples[2] = {std::vector<int>(1000), std::vector<int>(1000)};
            int* const places[] = {samples[0].data(), samples[1].data()};
            reader->readSamples(places, 2, 0, start, 1000);
            for (const auto& channel : samples) {
                std::vector<double> values;
                for (const int sample : channel) {
                    float value;
                    memcpy(&value, &sample, sizeof value);
                    values.push_back(value);
                }
                all += "  " + std::to_string(start) + ": " + sound_of(values) + "\n";
            }
        }
    }
    expect_stored("tests/files/audio/joined.txt", all);
}

TEST(RawSounds, AreWrittenInEverySize) {
    Vx9RawAudioFormat format;
    std::string all = format.getFormatName().toStdString() + " " +
                      format.getFileExtensions().joinIntoString(" ").toStdString() +
                      (format.canDoStereo() ? " stereo" : "") + (format.canDoMono() ? " mono" : "");
    for (const int each : format.getPossibleSampleRates())
        all += " " + std::to_string(each);
    all += " Hz,";
    for (const int each : format.getPossibleBitDepths())
        all += " " + std::to_string(each);
    all += " bits\n";
    // The four bytes of the first value differ, so the written bytes show which of them a smaller
    // size keeps, and in what order.
    const int left[] = {0x12345678, -2, 0x7fffffff}, right[] = {-0x12345678, 1, 0};
    // A null ends a list of channels in juce, so the second list offers one channel to a writer of
    // two.
    const int* const both[] = {left, right, nullptr};
    const int* const one[] = {left, nullptr, nullptr};
    for (const int bits : {0, 8, 12, 16, 24, 32, 64})
        for (const bool floats : {false, true}) {
            auto* const stream = new juce::MemoryOutputStream;
            const std::unique_ptr<juce::AudioFormatWriter> writer(
                Vx9RawAudioFormat::createWriterForFloat(stream, 22050, 2, bits, floats));
            if (!writer) // which would own it
                delete stream;
            all += line_of("%d bits%s: %s", bits, floats ? " of floats" : "",
                           !writer                     ? "none"
                           : writer->isFloatingPoint() ? "writes floats"
                                                       : "writes numbers");
            if (writer)
                all += line_of(", %g Hz, %d channels", writer->getSampleRate(),
                               writer->getNumChannels());
            all += "\n";
        }
    for (const int bits : {8, 16, 24, 32})
        for (const auto* const channels : {both, one}) {
            juce::MemoryBlock written;
            // The stream writes into a block that lies outside of it, so the bytes are still there
            // when the writer and its stream are gone.
            std::unique_ptr<juce::AudioFormatWriter> writer(format.createWriterFor(
                new juce::MemoryOutputStream(written, false), 44100, 2, bits, {}, 0));
            ASSERT_TRUE(writer);
            EXPECT_FALSE(writer->isFloatingPoint());
            EXPECT_TRUE(writer->write((const int**)channels, 3));
            writer = nullptr; // its stream is whole now
            all += std::to_string(bits) + ":";
            for (size_t i = 0; i < written.getSize(); ++i)
                all += line_of(" %02x", (uint8_t)written[(int)i]);
            all += "\n";
        }
    expect_stored("tests/files/audio/raw.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
