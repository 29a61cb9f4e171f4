// The boxes and cords of large patchers, which are read when they are made.
#include "files/loading/waitingrecords.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "zub/dictionary.h"
#include "zub/object.h"

using WaitingRecordsOfPatchers = KernelTest;

TEST_F(WaitingRecordsOfPatchers, AreReadForTheirPatcherAlone) {
    const auto text_of = [](size_t room) {
        return R"({"patcher": {"boxes": [{"box": {"id": "a", "text": ")" + std::string(room, 'x') +
               R"("}}, {"box": {"id": "b"}}], "name": "song", "lines": [{"patchline": {"n": 1}}]}})";
    };
    _dictionary *const own = dictionary_new(), *const other = dictionary_new();
    // Lists the ids first and then the kind of each record. "name" holds a plain text, so it adds
    // nothing.
    const auto listed = [](const _dictionary* d) {
        std::string all;
        for (const std::string& id : WaitingRecords::ids(d))
            all += id + " ";
        for (const char* const key : {"boxes", "lines", "name"})
            WaitingRecords::each(d, key, [&](_dictionary* record) {
                all += dictionary_hasentry(record, "box"_sym)         ? "box "
                       : dictionary_hasentry(record, "patchline"_sym) ? "line "
                                                                      : "something ";
            });
        return all;
    };
    // The first is larger than 1 MiB by its padding alone. The second stays below it, as the text
    // around the padding is shorter than 300 bytes.
    const std::string large = text_of(1 << 20), small = text_of((1 << 20) - 300);
    {
        WaitingRecords waiting;
        const std::string rest = waiting.take(large, "patcher");
        EXPECT_NE(rest.find("song"), rest.npos);
        // The long text went away with the boxes, and only the small remainder is left for the
        // ordinary reader.
        EXPECT_LT(rest.size(), 200u);
        EXPECT_EQ(listed(own), "");
        // Until now the records have no owner and cannot be listed under any dictionary.
        waiting.belongTo(own);
        EXPECT_EQ(listed(own), "a b box box line ");
        EXPECT_EQ(listed(other), "");
        EXPECT_TRUE(WaitingRecords::mayGo(own));
        EXPECT_FALSE(WaitingRecords::mayGo(other));
        {
            WaitingRecords inner; // of a file that one of its boxes loads
            // An empty answer means that nothing was taken, here because the text is too small,
            // below because something follows its end.
            EXPECT_EQ(inner.take(small, "patcher"), "");
            inner.belongTo(other);
            EXPECT_EQ(listed(own), "a b box box line ");
            EXPECT_EQ(listed(other), "");
            EXPECT_EQ(inner.take(large + "damaged", "patcher"), "");
            EXPECT_EQ(listed(other), "");
        }
        // The end of the inner one must leave the outer one's records in place.
        EXPECT_EQ(listed(own), "a b box box line ");
        // Records made for the callback have to be given up again after each pass.
        EXPECT_FALSE(keeps_something([&] { listed(own); }, 10));
    }
    // The records ended with their owner object, though the dictionary lives on.
    EXPECT_EQ(listed(own), "");
    object_free(own);
    object_free(other);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
