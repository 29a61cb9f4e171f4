// Image files as they come: damaged, cut off, and of impossible sizes.
#include "platform/bundle.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "tests/support/keptdesktop.h"
#include "zub/jgraphics.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"

#include <zlib.h>

#include <memory>
#include <random>
#include <string>

namespace {
using surface_ptr = std::unique_ptr<t_jsurface, decltype(&jgraphics_surface_destroy)>;

// The result is empty when the bytes are refused, so the tests read it as a yes or no. The deleter
// isn't called for a null pointer.
surface_ptr decode(const std::string& bytes) {
    return {jgraphics_image_surface_create_from_filedata(bytes.data(), (long)bytes.size()),
            jgraphics_surface_destroy};
}

// The bytes are copied by their length, as image data holds zeros, and then the buffer that the
// call allocated is freed here.
std::string encode(t_jsurface* s, long format) {
    void* data = nullptr;
    long length = 0;
    EXPECT_EQ(jgraphics_write_image_surface_to_filedata(s, format, &data, &length), 0);
    const std::string bytes((char*)data, (size_t)length);
    sysmem_freeptr(data);
    return bytes;
}

// Most significant byte first, as PNG stores its numbers: 13 becomes 0, 0, 0, 13. The braces make
// a string of exactly four characters, zeros included.
std::string big_endian(uint32_t number) {
    return {(char)(number >> 24), (char)(number >> 16), (char)(number >> 8), (char)number};
}

// One row of eight pixels, four of them drawn by a code that the table doesn't hold yet.
const std::string gif("GIF89a\x08\0\x01\0\x80\0\0\0\0\0\xff\xff\xff,\0\0\0\0\x08\0\x01\0\0"
                      "\x02\x03\x8c\x6f\x05\0;",
                      36);
} // namespace

using Images = FolderTest;

TEST_F(Images, AreRefusedWhenDamaged) {
    const surface_ptr s(jgraphics_image_surface_create(SURFACE_ARGB, 40, 30),
                        jgraphics_surface_destroy);
    for (long x = 0; x < 40; ++x)
        jgraphics_image_surface_set_pixel(s.get(), x, x / 2, {x / 40.0, 0, 1, 1});
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const std::string& whole : {encode(s.get(), 0), encode(s.get(), 1), gif}) {
        ASSERT_TRUE(decode(whole));
        // A start of 24 bytes is too little for a picture: even the GIF, with 36 bytes, loses a
        // third.
        EXPECT_FALSE(decode(whole.substr(0, 24)));
        for (int i = 0; i < 1000; ++i) { // each is read or refused
            std::string damaged = whole;
            for (int k = 0; k < 3; ++k)
                damaged[random() % damaged.size()] = (char)random();
            // The length runs from 24 to 23 more than there is, and substr stops at the end. For
            // the 36 bytes of the GIF, 12 of the 36 possible lengths cut something off and the
            // others leave it whole. The result is dropped, since only a crash or a sanitizer's
            // report counts here.
            decode(damaged.substr(0, 24 + random() % damaged.size()));
        }
    }
}

TEST_F(Images, ComeFromTheClipboard) {
    const KeptDesktop desktop;
    // Static, so that the lambda below reaches it without a capture.
    static std::string s_held;
    // A null handle only asks whether there is an image. Otherwise the handle is resized first and
    // filled only if that succeeded, which 0 tells.
    g_desktop.getclipboardimage = [](sysmem_handle file) -> long {
        if (file && !sysmem_resizehandle(file, s_held.size()))
            s_held.copy(*file, s_held.size());
        return s_held.empty() ? -1 : 0;
    };
    t_jsurface* picture = nullptr;
    // The static string outlives the test, and would still hold its last text if the test were
    // repeated in the same process.
    s_held.clear();
    EXPECT_NE(systemclip_getimage(nullptr), 0);
    EXPECT_NE(systemclip_getimage(&picture), 0);
    const surface_ptr s(jgraphics_image_surface_create(SURFACE_ARGB, 7, 3),
                        jgraphics_surface_destroy);
    s_held = encode(s.get(), 0);
    EXPECT_EQ(systemclip_getimage(nullptr), 0);
    ASSERT_EQ(systemclip_getimage(&picture), 0);
    EXPECT_EQ(jgraphics_image_surface_get_width(picture), 7);
    jgraphics_surface_destroy(picture);
    EXPECT_FALSE(keeps_something([&] {
        systemclip_getimage(&picture);
        jgraphics_surface_destroy(picture);
    }));
    // The clipboard hands these bytes over without complaint, so the refusal has to come from
    // reading them. Until then the pointer still holds the address that was destroyed in the
    // lambda above, so the last check shows that a failed call sets it to null.
    s_held = "no picture";
    EXPECT_NE(systemclip_getimage(&picture), 0);
    EXPECT_FALSE(picture);
}

TEST_F(Images, AreRefusedWhenTheyPromiseTooMuch) {
    // At four bytes a pixel, 900000 by 900000 would need 3.24 million million bytes.
    const std::string header =
        "IHDR" + big_endian(900000) + big_endian(900000) + std::string("\x08\x06\0\0\0", 5);
    // The sum is right, so the header can't be refused for a wrong one. It covers the four letters
    // of the type and the 13 bytes of data, while the length written before them counts the 13
    // alone.
    const auto sum = (uint32_t)crc32(0, (const Bytef*)header.data(), (uInt)header.size());
    EXPECT_FALSE(decode("\x89PNG\r\n\x1a\n" + big_endian(13) + header + big_endian(sum) +
                        std::string(8, '\0') + "IDAT"));
    // The first size needs 40000000000 bytes, more than 32 bits can count; with the second, the
    // product overflows a long itself.
    for (const long size : {100000L, LONG_MAX})
        EXPECT_FALSE(jgraphics_image_surface_create(SURFACE_ARGB, size, size));
}

// The colours at the corners, as those of a photo that stands upright.
static std::string corners(t_jsurface* s) {
    const long width = jgraphics_image_surface_get_width(s),
               height = jgraphics_image_surface_get_height(s);
    std::string all = std::to_string(width) + "x" + std::to_string(height);
    // Top left, top right and bottom left are enough to tell the eight ways apart, as the fourth
    // corner follows from them.
    for (const auto& [x, y] : {std::pair(0L, 0L), {width - 1, 0L}, {0L, height - 1}}) {
        _jrgba color;
        jgraphics_image_surface_get_pixel(s, x, y, &color);
        // The limit of 0.6 leaves room for what JPEG and the way through CMYK change in a colour.
        all += color.red > 0.6     ? " red"
               : color.green > 0.6 ? " green"
               : color.blue > 0.6  ? " blue"
                                   : " dark";
    }
    return all;
}

// Written by ImageMagick in each way to hold a camera, for screens and for printers.
TEST_F(Images, StandUprightAndKeepTheColorsOfPrinters) {
    const std::string place = (folder / "photo").string();
    // Red and lime stand above blue and black. The square is stretched to 48 by 32, so a picture
    // turned by a quarter also shows in its size.
    const std::string make = "convert -size 16x16 xc:red xc:lime +append "
                             "\\( -size 16x16 xc:blue xc:black +append \\) -append "
                             "-resize 48x32! -sampling-factor 1x1 -quality 95 " +
                             place;
    ASSERT_EQ(system((make + ".jpg").c_str()), 0);
    ASSERT_EQ(system(("convert " + place + ".jpg -colorspace CMYK " + place + "4.jpg").c_str()), 0);
    EXPECT_EQ(corners(decode(read("photo4.jpg")).get()), "48x32 red green blue");
    const std::string photo = read("photo.jpg");
    const char* const expected[] = {
        "48x32 red green blue",  "48x32 green red dark", "48x32 dark blue green",
        "48x32 blue dark red",   "32x48 red blue green", "32x48 blue red dark",
        "32x48 dark green blue", "32x48 green dark red",
    };
    // The ways 1 to 8 have a meaning; 0 and 9 don't, and have to leave the picture as it is. With
    // 6 the stored picture is turned clockwise: its bottom left, blue, comes to the top left and
    // its red to the top right.
    for (char way = 0; way <= 9; ++way)
        for (const bool big : {false, true}) {
            SCOPED_TRACE((int)way);
            // The way is a number of two bytes, so its zero stands before it in the big-endian
            // form and behind it in the little-endian one.
            std::string exif("Exif\0\0", 6);
            exif += big ? std::string("MM\0*\0\0\0\x8\0\1\x1\x12\0\3\0\0\0\1\0", 19) + way
                        : std::string("II*\0\x8\0\0\0\1\0\x12\x1\3\0\1\0\0\0", 18) + way + '\0';
            exif += std::string(6, '\0');
            const std::string others = std::string("\xff\xe1\0\x6more", 8); // programs add theirs
            // Both segments go behind the two bytes that open a JPEG, the foreign one first, so
            // the reader must not stop at the first with this marker. The length counts its own
            // two bytes: 32 of data give 34, which fits in the lower byte.
            const std::string marked = photo.substr(0, 2) + others + "\xff\xe1" + '\0' +
                                       (char)(exif.size() + 2) + exif + photo.substr(2);
            EXPECT_EQ(corners(decode(marked).get()), expected[way < 1 || way > 8 ? 0 : way - 1]);
        }
}

TEST_F(Images, ComeFromAPluginsResources) {
    const surface_ptr s(jgraphics_image_surface_create(SURFACE_ARGB, 3, 2),
                        jgraphics_surface_destroy);
    // The picture has to lie in Contents/Resources of the plug-in's folder, since it is asked for
    // below by its bare name.
    write("a.zbo/Contents/Resources/icon.png", encode(s.get(), 0));
    bundle* plugin = bundle_get(folder / "a.zbo");
    const surface_ptr icon(jgraphics_image_surface_create_from_resource(plugin, "icon.png"),
                           jgraphics_surface_destroy);
    EXPECT_EQ(jgraphics_image_surface_get_width(icon.get()), 3);
    EXPECT_FALSE(jgraphics_image_surface_create_from_resource(plugin, "none.png"));
    EXPECT_FALSE(jgraphics_image_surface_create_from_resource(nullptr, "icon.png"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
