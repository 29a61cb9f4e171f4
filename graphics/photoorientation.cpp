/*
 * Finds from a JPEG's Exif data how the camera was held, and turns a decoded photo upright. One
 * function walks the file's segments to the Exif one and has its TIFF part searched for the
 * orientation, through a reader that checks bounds. A missing or out-of-range value comes out as
 * 1. The other function takes such a number and copies the pixels to where they belong.
 */
#include "graphics/photoorientation.h"

#include <cstring>
#include <string_view>

namespace {

// Numbers in the order of a TIFF header; 0 behind the end.
class Numbers {
public:
    explicit Numbers(std::string_view all) : bytes(all), big(all.starts_with("MM")) {}
    size_t at(size_t place, size_t count) const {
        size_t value = 0;
        // A little-endian number is read from its last byte backwards: 12 01 gives 0x01, then
        // 0x0112. Past the end the loop doesn't run, and the search below passes over the 0.
        for (size_t i = 0; place + count <= bytes.size() && i < count; ++i)
            value = value << 8 | (uint8_t)bytes[place + (big ? i : count - 1 - i)];
        return value;
    }

private:
    const std::string_view bytes;
    const bool big;
};

} // namespace

static int orientation_in(std::string_view tiff) {
    constexpr size_t orientation = 0x0112, entry = 12;
    const Numbers numbers(tiff);
    const size_t directory = numbers.at(4, 4), count = numbers.at(directory, 2);
    for (size_t i = 0; i < count; ++i)
        if (const size_t place = directory + 2 + i * entry; numbers.at(place, 2) == orientation) {
            const size_t value = numbers.at(place + 8, 2);
            return value >= 1 && value <= 8 ? (int)value : 1;
        }
    return 1;
}

int photo_orientation(const void* data, size_t size) {
    using namespace std::string_view_literals;
    constexpr auto exif = "Exif\0\0"sv;
    constexpr uint8_t application = 0xe1, picture = 0xda;
    const std::string_view bytes((const char*)data, size);
    if (!bytes.starts_with("\xff\xd8"))
        return 1;
    for (size_t at = 2; at + 4 <= size && bytes[at] == '\xff';) {
        const auto kind = (uint8_t)bytes[at + 1];
        const size_t length = (size_t)(uint8_t)bytes[at + 2] << 8 | (uint8_t)bytes[at + 3];
        // The length counts its own two bytes: 16 means 14 bytes of content, with the next marker
        // 18 past this one.
        const std::string_view segment = bytes.substr(at + 4, length < 2 ? 0 : length - 2);
        if (kind == application && segment.starts_with(exif))
            return orientation_in(segment.substr(exif.size()));
        if (kind == picture || length < 2)
            break;
        at += 2 + length;
    }
    return 1;
}

juce::Image photo_upright(const juce::Image& photo, int orientation) {
    if (orientation <= 1)
        return photo;
    // From 5 on, rows and columns change places: a 40 by 30 photo gives 30 by 40.
    const bool lies = orientation >= 5;
    const int width = photo.getWidth(), height = photo.getHeight();
    juce::Image result(photo.getFormat(), lies ? height : width, lies ? width : height, false,
                       juce::SoftwareImageType());
    const juce::Image::BitmapData from(photo, juce::Image::BitmapData::readOnly),
        to(result, juce::Image::BitmapData::writeOnly);
    const bool mirrored =
        orientation == 2 || orientation == 3 || orientation >= 7; // left and right
    const bool upended =
        orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x) {
            // Asks for each pixel of the result where it comes from. For 6, (0, 0) comes from
            // column 0 of the bottom row, a quarter turn clockwise.
            const int column = lies ? y : x, row = lies ? x : y;
            memcpy(to.getPixelPointer(x, y),
                   from.getPixelPointer(mirrored ? width - 1 - column : column,
                                        upended ? height - 1 - row : row),
                   (size_t)from.pixelStride);
        }
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
