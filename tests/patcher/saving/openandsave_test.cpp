// Who opens a patcher and saves it, without an edit in between, gets the same file.
#include "tests/patcher/support/generator.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "zub/itm.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"

#include <filesystem>
#include <fstream>
#include <iterator>

class OpenAndSave : public PatcherTest, public TestFolder {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        load_shippedboxes();
        itm_initclass();
        posted();
    }

    // With all that happens when a document opens, and the star in its title.
    std::string saved(const std::string& text, bool* dirty = nullptr) {
        auto* const p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
        if (!p)
            return "";
        pass_time(10);
        if (dirty)
            *dirty = jpatcher_getdirty(p) != 0;
        EXPECT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
        object_free(p);
        return read("saved.zubpat");
    }

    void check(const std::string& text) {
        bool dirty = false;
        const std::string once = saved(text);
        const std::string twice = saved(once, &dirty);
        EXPECT_FALSE(dirty);
        if (once == twice)
            return;
        const size_t at =
            std::mismatch(once.begin(), once.end(), twice.begin(), twice.end()).first -
            once.begin();
        const size_t from = at < 300 ? 0 : at - 300;
        ADD_FAILURE() << once.substr(from, 500) << "\n--- became\n" << twice.substr(from, 500);
    }
};

TEST_F(OpenAndSave, ChangeNothingInWhatShips) {
    long count = 0;
    for (const char* const root : {"resources/packages", "examples"})
        for (const auto& each : std::filesystem::recursive_directory_iterator(root)) {
            if (each.path().extension() != ".zubpat")
                continue;
            SCOPED_TRACE(each.path());
            std::ifstream file(each.path());
            check({std::istreambuf_iterator<char>(file), {}});
            ++count;
        }
    EXPECT_GT(count, 40);
    posted();
}

TEST_F(OpenAndSave, ChangeNothingInGeneratedPatchers) {
    for (uint32_t seed = 1; seed <= 200 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        PatcherGenerator generator(seed);
        json_value file{{"patcher", generator.patcher()}};
        const json_value boxes = json_value::parse(saved(file.dump()));
        generator.add_cords(file["patcher"], boxes["patcher"]);
        check(file.dump());
    }
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
