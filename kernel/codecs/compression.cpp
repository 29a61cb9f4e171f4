// JSON as compressed text, which survives mails and web pages.
#include "zub/compression.h"

#include <juce_core/juce_core.h>
#include <zlib.h>

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

static constexpr std::string_view begin_marker = "----------begin_zub5_patcher----------",
                                  end_marker = "-----------end_zub5_patcher-----------";
constexpr size_t line_length = 60;

// Writing.

static std::string to_payload(const char* text, long length) {
    uLongf size = compressBound((uLong)length);
    juce::MemoryBlock bytes(size);
    if (compress2((Bytef*)bytes.getData(), &size, (const Bytef*)text, (uLong)length, 9) != Z_OK)
        return {};
    // compressBound gives the worst case. The block is cut to the bytes really written, or the
    // unused rest would be encoded too.
    bytes.setSize(size);
    return bytes.toBase64Encoding().toStdString();
}

static long put(const std::string& text, sysmem_handle result) {
    // The handle's size includes the final zero.
    if (sysmem_resizehandle(result, text.size() + 1))
        return KERR_GENERIC;
    memcpy(*result, text.c_str(), text.size() + 1);
    return KERR_NONE;
}

long compression_compressjson(const char* text, long length, sysmem_handle result) {
    const std::string payload = to_payload(text, length);
    std::string framed = "<pre><code>\r";
    framed.append(begin_marker) += '\r';
    // `append` stops at the payload's end, so the last line may be shorter: 130 characters give
    // lines of 60, 60 and 10.
    for (size_t i = 0; i < payload.size(); i += line_length)
        framed.append(payload, i, line_length) += '\r';
    framed.append(end_marker) += "\r</code></pre>\r";
    return put(framed, result);
}

long compression_compressjson_headless(const char* text, long length, sysmem_handle result) {
    return put(to_payload(text, length), result);
}

// Reading.

static std::string_view as_text(const char* text, long length) {
    // The text ends at its first zero or at `length`, whichever comes first. Null or a length
    // below 1 gives an empty view, in which no marker is found.
    return text && length > 0 ? std::string_view(text, strnlen(text, (size_t)length))
                              : std::string_view();
}

// Behind the marker, where something follows it.
static size_t after_marker(const char* text, long length) {
    const size_t place = as_text(text, length).find(begin_marker);
    // A marker that ends exactly at `length` does not count, as no payload could follow it.
    return place != std::string_view::npos && place + begin_marker.size() < (size_t)length
               ? place + begin_marker.size()
               : std::string_view::npos;
}

long compression_istextcompressedjson(const char* text, long length) {
    return after_marker(text, length) != std::string_view::npos;
}

// The number of bytes, a period, and six bits in each character.
static juce::MemoryBlock to_bytes(std::string_view text) {
    std::string payload;
    // Drops line breaks, spaces and whatever else a mail put between the letters, so the payload
    // may be wrapped in any way. The test for 128 keeps letters of other locales out.
    std::copy_if(text.begin(), text.end(), std::back_inserter(payload),
                 [](unsigned char c) { return c < 128 && (isalnum(c) || c == '.' || c == '+'); });
    juce::MemoryBlock bytes;
    const size_t period = payload.find('.');
    if (period == payload.npos || period > 10)
        return bytes;
    const size_t count = strtoul(payload.c_str(), nullptr, 10);
    // The stated count is checked against what the letters can hold before any memory is taken for
    // it: 8 letters hold 6 bytes, so "6." passes with them and "7." does not. Otherwise a few
    // characters could ask for gigabytes.
    if (count <= (payload.size() - period - 1) * 6 / 8)
        bytes.fromBase64Encoding(payload);
    return bytes;
}

static long unpack(std::string_view payload, sysmem_handle result) {
    // Stays alive through the loop, since the stream reads straight from it. A refused payload
    // arrives empty and needs no test of its own: inflate cannot reach the stream's end without
    // input.
    juce::MemoryBlock bytes = to_bytes(payload);
    z_stream stream{};
    stream.next_in = (Bytef*)bytes.getData();
    stream.avail_in = (uInt)bytes.getSize();
    if (inflateInit(&stream) != Z_OK)
        return KERR_GENERIC;
    bool fits = !sysmem_resizehandle(result, 32768);
    int state = Z_OK;
    while (fits && state == Z_OK) {
        uint64_t room = sysmem_handlesize(result);
        // Doubles the handle once less than 1024 bytes are free, from 32768 to 65536 and on, so
        // that inflate has room in each round.
        if (room - stream.total_out < 1024) {
            fits = room < INT_MAX && !sysmem_resizehandle(result, room * 2);
            room *= 2;
        }
        if (!fits)
            break;
        // Worked out anew in each round, because a resize may move the block; total_out tells how
        // much is already in it.
        stream.next_out = (Bytef*)*result + stream.total_out;
        stream.avail_out = (uInt)(room - stream.total_out);
        state = inflate(&stream, Z_NO_FLUSH);
    }
    const uint64_t size = stream.total_out;
    inflateEnd(&stream);
    // Only a stream that reached its end counts. A payload cut short leaves the loop with another
    // state, and the handle is then emptied so that no partial text remains.
    if (fits && state == Z_STREAM_END && size <= INT_MAX && !sysmem_resizehandle(result, size))
        return sysmem_nullterminatehandle(result);
    sysmem_resizehandle(result, 0);
    return KERR_GENERIC;
}

long compression_decompressjson(const char* text, long length, sysmem_handle result) {
    const size_t start = after_marker(text, length);
    if (start == std::string_view::npos)
        return KERR_GENERIC;
    const std::string_view rest = as_text(text, length).substr(start);
    // When the end marker is missing, `find` gives npos and the whole rest is taken as the
    // payload.
    return unpack(rest.substr(0, rest.find(end_marker)), result);
}

long compression_decompressjson_headless(const char* text, long length, sysmem_handle result) {
    // Without markers to look for, the whole text is the payload, and to_bytes does all the
    // checking.
    return unpack(as_text(text, length), result);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
