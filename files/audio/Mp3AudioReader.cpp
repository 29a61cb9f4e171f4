/*
 * Decodes MP3 data from a JUCE stream with mpg123. open() gives the decoder callbacks that read
 * and seek the stream, holds its output to interleaved 32-bit floats and scans for the true length
 * before it returns a reader. readSamples() then takes requests from anywhere in the file, but
 * seeks only when one doesn't start where the last ended. Stream, decoder and position are one
 * shared state, so calls must not overlap.
 */
#include "files/audio/Mp3AudioReader.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mpg123.h>
#include <vector>

// A request is cut to 1 MiB, so that the count fits the int that read() takes.
static ssize_t read_stream(void* stream, void* bytes, size_t count) {
    return ((juce::InputStream*)stream)->read(bytes, (int)std::min<size_t>(count, 1 << 20));
}

static off_t seek_stream(void* opened, off_t offset, int whence) {
    auto* const stream = (juce::InputStream*)opened;
    const off_t from = whence == SEEK_SET   ? 0
                       : whence == SEEK_CUR ? stream->getPosition()
                                            : stream->getTotalLength();
    // From the end of 1000 bytes, an offset of -128 gives 872; a target before 0 gives -1, the
    // sign of failure.
    return from + offset >= 0 && stream->setPosition(from + offset) ? stream->getPosition() : -1;
}

Mp3AudioReader::Mp3AudioReader(juce::InputStream* stream)
    : AudioFormatReader(stream, name), decoder(mpg123_new(nullptr, nullptr)) {
}

Mp3AudioReader::~Mp3AudioReader() {
    // Goes before the base class deletes the stream, which the decoder's callbacks still point to.
    mpg123_delete(decoder);
}

std::unique_ptr<Mp3AudioReader> Mp3AudioReader::open(std::unique_ptr<juce::InputStream> stream) {
    std::unique_ptr<Mp3AudioReader> reader(new Mp3AudioReader(stream.release()));
    mpg123_handle* const decoder = reader->decoder;
    long rate = 0;
    int channels = 0, encoding = 0;
    if (!decoder || mpg123_param(decoder, MPG123_ADD_FLAGS, MPG123_QUIET | MPG123_FORCE_FLOAT, 0) ||
        mpg123_replace_reader_handle(decoder, read_stream, seek_stream, nullptr) ||
        mpg123_open_handle(decoder, reader->input) ||
        mpg123_getformat(decoder, &rate, &channels, &encoding) || encoding != MPG123_ENC_FLOAT_32)
        return nullptr;
    // Joined files may change on the way: all goes on as it began.
    mpg123_format_none(decoder);
    mpg123_format(decoder, rate, channels, encoding);
    // Headers may promise any length.
    const off_t length = mpg123_scan(decoder) ? -1 : mpg123_length(decoder);
    if (length <= 0)
        return nullptr;
    reader->sampleRate = (double)rate;
    reader->numChannels = (unsigned int)channels;
    reader->bitsPerSample = 32;
    reader->usesFloatingPointData = true;
    reader->lengthInSamples = length;
    return reader;
}

bool Mp3AudioReader::readSamples(int* const* destination, int channels, int offset,
                                 juce::int64 start, int count) {
    clearSamplesBeyondAvailableLength(destination, channels, offset, start, count, lengthInSamples);
    if (count <= 0)
        return true;
    // After a failed seek, position is -1: this block stays silent, and the next request seeks
    // anew.
    if (start != position && mpg123_seek(decoder, start, SEEK_SET) != start)
        position = -1;
    else
        position = start;
    std::vector<float> samples((size_t)count * numChannels); // what can't be read is silent
    const size_t wanted = samples.size() * sizeof(float);
    for (size_t done = 0; position >= 0 && done < wanted;) {
        size_t more = 0;
        const int result =
            mpg123_read(decoder, (unsigned char*)samples.data() + done, wanted - done, &more);
        done += more;
        // Bytes to frames: 9216 bytes of stereo are 9216 / 4 / 2 = 1152.
        position += (juce::int64)(more / sizeof(float) / numChannels);
        if (result != MPG123_OK && result != MPG123_NEW_FORMAT)
            break;
    }
    for (int c = 0; c < channels; ++c)
        for (int i = 0; destination[c] && i < count; ++i) {
            const float value =
                c < (int)numChannels ? samples[(size_t)i * numChannels + (size_t)c] : 0;
            // The int buffers carry the bits of floats, as usesFloatingPointData tells the caller.
            memcpy(destination[c] + offset + i, &value, sizeof value);
        }
    return true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
