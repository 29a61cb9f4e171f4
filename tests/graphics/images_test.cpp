// Image files as they come: damaged, cut off, and of impossible sizes.
#include "platform/bundle.h"
#include "tests/support/folder.h"
#include "zub/jgraphics.h"
#include "zub/sysmem.h"

#include <zlib.h>

#include <memory>
#include <random>
#include <string>

namespace {
using surface_ptr = std::unique_ptr<t_jsurface, decltype(&jgraphics_surface_destroy)>;

surface_ptr decode(const std::string& bytes) {
    return {jgraphics_image_surface_create_from_filedata(bytes.data(), (long)bytes.size()),
            jgraphics_surface_destroy};
}

std::string encode(t_jsurface* s, long format) {
    void* data = nullptr;
    long length = 0;
    EXPECT_EQ(jgraphics_write_image_surface_to_filedata(s, format, &data, &length), 0);
    const std::string bytes((char*)data, (size_t)length);
    sysmem_freeptr(data);
    return bytes;
}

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
    std::mt19937 random(1);
    for (const std::string& whole : {encode(s.get(), 0), encode(s.get(), 1), gif}) {
        ASSERT_TRUE(decode(whole));
        EXPECT_FALSE(decode(whole.substr(0, 24)));
        for (int i = 0; i < 1000; ++i) { // each is read or refused
            std::string damaged = whole;
            for (int k = 0; k < 3; ++k)
                damaged[random() % damaged.size()] = (char)random();
            decode(damaged.substr(0, 24 + random() % damaged.size()));
        }
    }
}

TEST_F(Images, AreRefusedWhenTheyPromiseTooMuch) {
    const std::string header =
        "IHDR" + big_endian(900000) + big_endian(900000) + std::string("\x08\x06\0\0\0", 5);
    const auto sum = (uint32_t)crc32(0, (const Bytef*)header.data(), (uInt)header.size());
    EXPECT_FALSE(decode("\x89PNG\r\n\x1a\n" + big_endian(13) + header + big_endian(sum) +
                        std::string(8, '\0') + "IDAT"));
    for (const long size : {100000L, LONG_MAX})
        EXPECT_FALSE(jgraphics_image_surface_create(SURFACE_ARGB, size, size));
}

TEST_F(Images, ComeFromAPluginsResources) {
    const surface_ptr s(jgraphics_image_surface_create(SURFACE_ARGB, 3, 2),
                        jgraphics_surface_destroy);
    write("a.zbo/Contents/Resources/icon.png", encode(s.get(), 0));
    bundle* plugin = bundle_get(folder / "a.zbo");
    const surface_ptr icon(jgraphics_image_surface_create_from_resource(plugin, "icon.png"),
                           jgraphics_surface_destroy);
    EXPECT_EQ(jgraphics_image_surface_get_width(icon.get()), 3);
    EXPECT_FALSE(jgraphics_image_surface_create_from_resource(plugin, "none.png"));
    EXPECT_FALSE(jgraphics_image_surface_create_from_resource(nullptr, "icon.png"));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
