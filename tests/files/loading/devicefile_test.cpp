// The bytes of device files, both ways, and what damaged ones do.
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "zub/devicefile.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"

using namespace std::string_literals;

class DeviceFile : public FolderTest {
protected:
    long save(const char* kind, const char* annotation, const std::string& patcher) const {
        return devicefile_write("synth.kdev", id(), devicefile_kind(gensym(kind)), annotation,
                                patcher.data(), patcher.size());
    }
    std::string patcher_in(const std::string& file) const {
        write("synth.kdev", file);
        sysmem_handle data = nullptr;
        if (loader_loadkdev_tohandle("synth.kdev", id(), &data))
            return "(none)";
        const std::string text(*data, sysmem_handlesize(data));
        sysmem_freehandle(data);
        return text;
    }
};

TEST_F(DeviceFile, HasTheseBytes) {
    const struct {
        const char *kind, *annotation;
        std::string head;
    } cases[] = {
        {"i", "x", "ampf\4\0\0\0iiiianno\2\0\0\0x\0"s},
        {"midi", "", "ampf\4\0\0\0mmmm"s},
        {"a", nullptr, "ampf\4\0\0\0aaaa"s},
        {"Midi", nullptr, "ampf\4\0\0\0aaaa"s},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(save(each.kind, each.annotation, "{patcher}"), 0);
        const std::string file = read("synth.kdev");
        EXPECT_EQ(file, each.head + "ptch\x9\0\0\0{patcher}"s);
        EXPECT_EQ(patcher_in(file), "{patcher}");
    }
    EXPECT_NE(save("a", nullptr, ""), 0); // there is nothing to run
    EXPECT_NE(devicefile_write("synth.kdev", id(), 0, nullptr, "{", UINT32_MAX + 1ul), 0);
    EXPECT_EQ(posted(), "");
}

TEST_F(DeviceFile, StaysWhenTheDiskIsFull) {
    save("a", nullptr, "old");
    const std::string old = read("synth.kdev");
    bool written = false;
    for_each_full_disk([&](const FullDisk& full) {
        written = !save("i", "new", "new");
        EXPECT_NE(written, full.happened());
        EXPECT_EQ(read("synth.kdev") == old, !written);
    });
    EXPECT_TRUE(written);
    EXPECT_EQ(listing(), "synth.kdev");
}

TEST_F(DeviceFile, GivesItsPatcherOnlyWhenItIsWhole) {
    const std::string kind = "ampf\4\0\0\0aaaa"s, patcher = "ptch\2\0\0\0{}"s;
    const struct {
        std::string file;
        const char* patcher;
    } cases[] = {
        {kind + "more\1\0\0\0!"s + patcher, "{}"},
        {"ampf\4\0\0\0zzzz"s + patcher, "{}"},
        {"ampf\0\0\0\0"s + patcher, "{}"},
        {patcher + kind, "(none)"},
        {patcher, "(none)"},
        {kind, "(none)"},
        {"", "(none)"},
        {kind + patcher.substr(0, 9), "(none)"}, // cut
        {kind + "ptch\xff\xff\xff\xff{}"s, "(none)"},
        {"ampf\xff\xff\xff\xff"s + kind + patcher, "(none)"},
        {kind + "ptch\0\0\0\0"s, "(none)"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.file));
        EXPECT_EQ(patcher_in(each.file), each.patcher);
        EXPECT_EQ(posted(), strcmp(each.patcher, "(none)")
                                ? ""
                                : "can't read \"synth.kdev\": it is damaged, or no device");
    }
    sysmem_handle data = nullptr;
    EXPECT_EQ(loader_loadkdev_tohandle("gone.kdev", id(), &data), -1);
    EXPECT_EQ(posted(), "can't open the device \"gone.kdev\"");
    EXPECT_FALSE(keeps_something([&] { patcher_in(kind + patcher); }));
}

TEST_F(DeviceFile, TellsItsKindToWhoeverLoadsIt) {
    for (const auto& [head, kind] : {std::pair("ampf\4\0\0\0iiii"s, 0x69696969l),
                                     {"ampf\4\0\0\0mmmm"s, 0x6d6d6d6dl},
                                     {"ampf\4\0\0\0aaaa"s, 0x61616161l},
                                     {"ampf\4\0\0\0zzzz"s, -1l},
                                     {"ampf\3\0\0\0iii"s, -1l}}) {
        _dictionary* const info = dictionary_new();
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_KDEV, info, nullptr);
        EXPECT_EQ(patcher_in(head + "ptch\2\0\0\0{}"s), "{}");
        eventcontext_end();
        long found = -1;
        dictionary_getlong(info, gensym("kdevtype"), &found);
        EXPECT_EQ(found, kind);
        object_free(info);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
