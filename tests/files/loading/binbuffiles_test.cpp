// Messages in files, written and read while memory or the disk runs out.
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "zub/binbuf.h"
#include "zub/object.h"
#include "zub/symbol.h"

#include <filesystem>

using MessageFiles = FolderTest;

// The old file or the new one, all messages or none; and whoever asked hears of it.
TEST_F(MessageFiles, AreWholeOrNotThere) {
    binbuf* const all = binbuf_new();
    std::vector<atom> atoms;
    for (long i = 0; i < 700; ++i)
        atoms.insert(atoms.end(),
                     {long_atom(i * 1000), symbol_atom("two words"), float_atom(i + 0.5)});
    binbuf_append(all, nullptr, (long)atoms.size(), atoms.data());
    const std::string held = describe(atoms_of(all));
    for (const long binary : {0, 1}) {
        SCOPED_TRACE(binary ? "binary" : "text");
        ASSERT_EQ(binbuf_write(all, "whole", id(), binary), 0);
        const std::string whole = read("whole");
        const auto replace = [&](const auto& failing) {
            write("file", "old");
            posted();
            const long failed = binbuf_write(all, "file", id(), binary);
            EXPECT_EQ(read("file"), failed ? "old" : whole);
            if (failed) {
                EXPECT_TRUE(failing.happened());
                EXPECT_NE(posted().find("file: "), std::string::npos);
            }
            // What can't replace the old file stays beside it: it may be all there is.
            for (const auto& each : std::filesystem::directory_iterator(folder))
                if (const std::string name = each.path().filename();
                    name != "file" && name != "whole") {
                    EXPECT_TRUE(failed && read(name) == whole) << name;
                    std::filesystem::remove(each.path());
                }
        };
        for (long n = 1, more = 1; more; ++n) {
            FailingAllocation failing(n);
            replace(failing);
            more = failing.happened();
        }
        for_each_full_disk(replace);
        for (long n = 1, more = 1; more; ++n) {
            binbuf* const x = binbuf_new();
            binbuf_append(x, nullptr, 2, atoms.data());
            posted();
            {
                FailingAllocation failing(n);
                const long failed = binbuf_read(x, "whole", id(), binary);
                more = failing.happened();
                EXPECT_TRUE(more || !failed) << n;
                EXPECT_EQ(describe(atoms_of(x)), failed ? "" : held) << n;
            }
            object_free(x);
        }
    }
    object_free(all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
