// Archives as other programs make them.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>
#include <zip.h>

// One entry to pack. A name that ends with "/" makes a folder and its text is ignored; for a link
// the text is the target.
struct ZipEntry {
    std::string name, text;
    unsigned mode = 0100644;
    int system = ZIP_OPSYS_UNIX;
};

// Returns nothing because the ASSERT macros need a void function. The texts aren't copied, and
// libzip reads them in zip_close, so the entries have to live until then.
inline void make_zip(const std::string& path, const std::vector<ZipEntry>& entries) {
    zip_t* const archive = zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
    ASSERT_TRUE(archive) << path;
    for (const ZipEntry& each : entries) {
        const zip_int64_t index =
            each.name.ends_with('/')
                ? zip_dir_add(archive, each.name.c_str(), 0)
                : zip_file_add(archive, each.name.c_str(),
                               zip_source_buffer(archive, each.text.data(), each.text.size(), 0),
                               0);
        ASSERT_GE(index, 0) << each.name;
        // Unix modes stand in the upper 16 bits of the attributes.
        zip_file_set_external_attributes(archive, (zip_uint64_t)index, 0, (zip_uint8_t)each.system,
                                         each.system == ZIP_OPSYS_UNIX ? each.mode << 16 : 0);
    }
    ASSERT_EQ(zip_close(archive), 0) << path;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
