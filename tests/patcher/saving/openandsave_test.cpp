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
#include "zub/typedmess.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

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

    // Boxes "b1", "b2" and so on, and cords from one to another: {1, 2}.
    static std::string patcher(const std::vector<std::string>& boxes,
                               const std::vector<std::pair<int, int>>& cords) {
        std::string text = R"({"patcher": {"fileversion": 1, "boxes": [)";
        for (size_t i = 0; i < boxes.size(); ++i)
            text += (i ? ", " : "") +
                    (R"({"box": {"id": "b)" + std::to_string(i + 1) + "\", " + boxes[i] + "}}");
        text += R"(], "lines": [)";
        for (size_t i = 0; i < cords.size(); ++i)
            text += (i ? ", " : "") +
                    (R"({"patchline": {"source": ["b)" + std::to_string(cords[i].first) +
                     R"(", 0], "destination": ["b)" + std::to_string(cords[i].second) + "\", 0]}}");
        return text + "]}}";
    }

    static std::string object(const std::string& text) {
        return R"("zubclass": "newobj", "text": ")" + text + "\"";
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

// What is on a control's cords when the patcher opens is what its file says, 0 too.
TEST_F(OpenAndSave, PlayTheValuesInTheFile) {
    const std::string text = patcher(
        {R"("zubclass": "toggle", "value": 0)", object("print toggle"),
         R"("zubclass": "slider", "value": 0)", object("print slider"), R"("zubclass": "number")",
         object("print number"), object("loadmess 5"), R"("zubclass": "slider", "value": 7)",
         object("print set"), R"("zubclass": "rslider", "value": [3, 4])", object("print range"),
         R"("zubclass": "umenu", "items": ["a", ",", "b"], "value": 0)", object("print menu"),
         R"("zubclass": "tab", "activetab": 1)", object("print tab"),
         R"("zubclass": "radiogroup", "value": 0)", object("print radio")},
        {{1, 2}, {3, 4}, {5, 6}, {7, 8}, {8, 9}, {10, 11}, {12, 13}, {14, 15}, {16, 17}});
    auto* const p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    ASSERT_TRUE(p);
    EXPECT_EQ(posted(), "0\n1\n0\n3\n0\n0\n5"); // from the last box on, then "loadmess"
    // Once it is open, what somebody sets is saved.
    send_text(jpatcher_getboxfromid(p, gensym("b5")), 0, "0");
    EXPECT_TRUE(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0) == 0);
    const json_value saved = json_value::parse(read("saved.zubpat"));
    std::map<std::string, json_value> values;
    for (const json_value& each : saved["patcher"]["boxes"])
        if (each["box"].contains("value"))
            values[each["box"]["id"]] = each["box"]["value"];
    EXPECT_EQ(values["b5"], 0);
    EXPECT_EQ(values["b8"], 7); // not what opening set
    object_free(p);
    posted();
}

// Not the value in the file first, and then that of the snapshot.
TEST_F(OpenAndSave, PlayOnceWhatASnapshotBringsBack) {
    const std::string text = patcher(
        {R"("zubclass": "slider", "value": 7, "parameter_enable": 1, "varname": "level")",
         object("print slider"), R"("zubclass": "slider", "value": 8)", object("print other")},
        {{1, 2}, {3, 4}});
    auto* p = (_jpatcher*)lowload_jpatcher_frombuffer(text.c_str(), (long)text.size());
    ASSERT_TRUE(p);
    send_text(jpatcher_getboxfromid(p, gensym("b1")), 0, "50");
    object_method_typed(p, gensym("snapshot"), 0, nullptr, nullptr);
    pass_time(10);
    ASSERT_EQ(jpatcher_saveto(p, nullptr, "saved.zubpat", id(), 0), 0);
    object_free(p);
    posted();
    const std::string file = read("saved.zubpat");
    p = (_jpatcher*)lowload_jpatcher_frombuffer(file.c_str(), (long)file.size());
    pass_time(10);
    EXPECT_EQ(posted(), "8\n50");
    object_free(p);
}

TEST_F(OpenAndSave, ChangeNothingThatOpeningSets) {
    check(patcher({object("loadmess store 1 a"), object("coll words"),
                   R"("zubclass": "toggle", "value": 1)", R"("zubclass": "message", "text": "3 4")",
                   object("table"), object("loadmess clear"), object("text"),
                   object("loadmess set title song"), object("dict @embed 1"), object("loadmess 5"),
                   R"("zubclass": "slider", "value": 7)"},
                  {{1, 2}, {3, 4}, {4, 5}, {6, 7}, {8, 9}, {10, 11}}));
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
