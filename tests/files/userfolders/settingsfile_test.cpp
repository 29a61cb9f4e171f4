#include "files/paths/writingthread.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "zub/object.h"
#include "zub/sysmem.h"

namespace {

using SettingsFile = FolderTest;

} // namespace

TEST_F(SettingsFile, TakesOnlyWhatWasChangedHere) {
    const char* const begin = R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 1}, "d": "old"})";
    const struct {
        const char *other, *now,
            *then; // what another program left, our values, and the file after that
    } cases[] = {
        {begin, begin, begin},
        {R"({"a": 2, "d": "new"})", begin, R"({"a": 2, "d": "new"})"},
        {R"({"a": 2, "b": [1, 2]})", R"({"a": 1, "b": [1, 3], "c": {"x": 1, "y": 1}, "d": "old"})",
         R"({"a": 2, "b": [1, 3]})"},
        {R"({"a": 1, "c": {"x": 2, "y": 1}})", R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 2}})",
         R"({"a": 1, "c": {"x": 2, "y": 2}})"},
        {begin, R"({"e": 5})", R"({"e": 5})"},
        {"damaged", R"({"a": 3})", R"({"a": 3})"},
        {nullptr, R"({"a": 3})", R"({"a": 3})"},
    };
    const auto text = [](_dictionary* d) {
        sysmem_handle blob = nullptr;
        dictionary_serializeblob(d, &blob);
        const std::string found = blob ? *blob : "";
        sysmem_freehandle(blob);
        object_free(d);
        return found;
    };
    for (const bool keyed : {false, true})
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(keyed ? "under a key, " : "") + (c.other ? c.other : "none"));
            const std::string name = "settings" + std::to_string(&c - cases) + (keyed ? "k" : "");
            const auto whole = [=](std::string values) {
                return keyed && values[0] == '{' ? "{\"values\": " + values + "}" : values;
            };
            if (c.other)
                write(name, whole(c.other));
            settings_begin(name.c_str(), id(), dictionary_fromjson(begin));
            settings_save_later(name.c_str(), id(), keyed ? "values"_sym : nullptr,
                                dictionary_fromjson(c.now));
            writing_finish();
            _dictionary* found = nullptr;
            ASSERT_EQ(dictionary_read(name.c_str(), id(), &found), 0);
            EXPECT_EQ(text(found), text(dictionary_fromjson(whole(c.then).c_str())));
        }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
