/*
 * Checks how settings that several programs keep in one file are merged when they are written.
 * settings_begin hands over the values a program started with; a save compares its own values with
 * those and puts only the differences into what the file holds by then. What was written becomes
 * the base for the next save. settings_save_later leaves the writing to a queue that
 * writing_finish waits for, while settings_save is done when it returns.
 */
#include "files/paths/writingthread.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/atoms.h"
#include "tests/support/failing.h"
#include "tests/support/folder.h"
#include "tests/support/kept.h"
#include "zub/atom.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

namespace {

class SettingsFile : public FolderTest {
protected:
    // Frees the dictionary it is given, so a caller must not use it again. Expected and stored
    // values both pass through here, so the layout of a file plays no part.
    static std::string in_line(_dictionary* d) {
        const std::string text = json(d);
        if (d)
            object_free(d);
        return text;
    }
    static std::string in_line(const char* text) { return in_line(dictionary_fromjson(text)); }
    std::string stored() const {
        _dictionary* d = nullptr;
        dictionary_read("settings", id(), &d);
        return in_line(d);
    }
    void save(const char* values) const {
        settings_save("settings", id(), nullptr, dictionary_fromjson(values));
    }
};

} // namespace

TEST_F(SettingsFile, TakesOnlyWhatWasChangedHere) {
    const char* const begin = R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 1}, "d": "old"})";
    // In the third case a is 1 in begin and in now, so it wasn't changed here and the other's 2
    // stays. b went from [1, 2] to [1, 3] here and is written. c and d are unchanged here and gone
    // from the file, so they stay gone. Dictionaries are merged key by key: in the fourth case x
    // is 2 from there and y is 2 from here. A damaged or absent file gets our values whole.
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
        {begin, R"({"a": 5, "b": [1, 2], "c": {"x": 1, "y": 1}, "d": "old"})",
         R"({"a": 5, "b": [1, 2], "c": {"x": 1, "y": 1}, "d": "old"})"},
        {begin, R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 1}})",
         R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 1}})"}, // one has gone
        {R"({"a": 1, "n": {"x": 1}})",
         R"({"a": 1, "b": [1, 2], "c": {"x": 1, "y": 1}, "d": "old", "n": {"y": 2}})",
         R"({"a": 1, "n": {"x": 1, "y": 2}})"}, // both are new
        {R"({"a": 1, "c": {"x": 1, "y": 1, "z": 3}})", R"({"a": 1, "b": [1, 2], "d": "old"})",
         R"({"a": 1, "c": {"z": 3}})"}, // gone here, where another one has added something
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
            // Each case has a file of its own, such as settings3k for the fourth one under a key,
            // so what is remembered for one can't serve the next.
            const std::string name = "settings" + std::to_string(&c - cases) + (keyed ? "k" : "");
            const auto whole = [=](std::string values) {
                return keyed && values[0] == '{' ? "{\"values\": " + values + "}" : values;
            };
            if (c.other)
                write(name, whole(c.other));
            // The values are given bare in both rounds; only the save says under which key they
            // lie in the file.
            settings_begin(name.c_str(), id(), dictionary_fromjson(begin));
            settings_save_later(name.c_str(), id(), keyed ? "values"_sym : nullptr,
                                dictionary_fromjson(c.now));
            // Without this wait the file could be read before the queue has written it.
            writing_finish();
            _dictionary* found = nullptr;
            ASSERT_EQ(dictionary_read(name.c_str(), id(), &found), 0);
            EXPECT_EQ(text(found), text(dictionary_fromjson(whole(c.then).c_str())));
        }
}

// The newest first. Other lists belong to whoever changed them last.
TEST_F(SettingsFile, KeepsWhatOthersHaveUsed) {
    // Begun with a b, the file then has c a b and we save d a. For recent, d comes first, the
    // other's c is kept, and b goes because it was dropped here. For order, our changed list
    // replaces the other's whole.
    const std::pair<const char*, const char*> cases[] = {{"recent", "d c a"}, {"order", "d a"}};
    for (const auto& [key, expected] : cases) {
        const auto list = [key](const std::string& texts) {
            return "{\"" + std::string(key) + "\": [" + texts + "]}";
        };
        const std::string begin = list(R"("a", "b")");
        settings_begin("settings", id(), dictionary_fromjson(begin.c_str()));
        write("settings", list(R"("c", "a", "b")")); // by another program
        save(list(R"("d", "a")").c_str());           // "b" was too old
        _dictionary* d = nullptr;
        dictionary_read("settings", id(), &d);
        std::string all;
        long count = 0;
        atom* texts = nullptr;
        dictionary_getatoms(d, gensym(key), &count, &texts);
        for (long i = 0; i < count; ++i)
            all += (i ? " " : "") + std::string(atom_getsym(texts + i)->name);
        object_free(d);
        EXPECT_EQ(all, expected);
    }
}

// As the colours of a palette, which keep their places.
TEST_F(SettingsFile, KeepsRecordsThatOthersHaveChanged) {
    // Records in lists of equal length are merged by place: begun with 1 2 3, the other's 9 2 3
    // and our 1 5 3 give 9 5 3. With only two records here the places no longer match, so our list
    // replaces the other's and the 9 is lost.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"all": [{"c": 1}, {"c": 5}, {"c": 3}]})",
         R"({"all": [{"c": 9}, {"c": 5}, {"c": 3}]})"},
        {R"({"all": [{"c": 1, "d": 4}, {"c": 2}, {"c": 3}]})",
         R"({"all": [{"c": 9, "d": 4}, {"c": 2}, {"c": 3}]})"}, // both have changed the first
        {R"({"all": [{"c": 1}, {"c": 5}]})", R"({"all": [{"c": 1}, {"c": 5}]})"}, // one is gone
    };
    for (const auto& [now, then] : cases) {
        settings_begin("settings", id(),
                       dictionary_fromjson(R"({"all": [{"c": 1}, {"c": 2}, {"c": 3}]})"));
        write("settings", R"({"all": [{"c": 9}, {"c": 2}, {"c": 3}]})"); // by another program
        save(now);
        EXPECT_EQ(stored(), in_line(then));
    }
}

// What was written last is what later changes are told by.
TEST_F(SettingsFile, KnowsWhatItWrote) {
    write("settings", R"({"a": 7, "theirs": 1})");
    save(R"({"a": 1, "b": 1})"); // nobody has begun with it: it is written whole
    EXPECT_EQ(stored(), in_line(R"({"a": 1, "b": 1})"));
    write("settings", R"({"a": 7, "theirs": 1})");
    save(R"({"a": 1, "b": 1})");
    EXPECT_EQ(stored(), in_line(R"({"a": 1, "b": 1})"));
    settings_begin("settings", id(), dictionary_fromjson(R"({"a": 1, "b": 1})"));
    // This save becomes the base for the next: a is 2 in both, so the other's 7 stays, while b
    // went from 1 to 3 and is written. Measured against the begin above, a would count as changed.
    save(R"({"a": 2, "b": 1})");
    write("settings", R"({"a": 7, "b": 8})"); // by another program
    save(R"({"a": 2, "b": 3})");
    EXPECT_EQ(stored(), in_line(R"({"a": 7, "b": 3})"));
    int value = 0;
    EXPECT_FALSE(keeps_something([&] { save((++value & 1) ? R"({"a": 1})" : R"({"b": 1})"); }));
}

TEST_F(SettingsFile, StaysWholeWithoutMemory) {
    const char *const old = R"({"a": 1})", *const now = R"({"a": 2, "b": {"c": [3, "d"]}})";
    // The nth allocation fails, with n growing until a save gets through without a failure. Then
    // the new values must be there; before that the old file is right too, but never a mixture.
    for (const bool known : {false, true})
        for (long n = 1, more = 1; more; ++n) {
            write("settings", old);
            settings_begin("settings", id(), known ? dictionary_fromjson(old) : nullptr);
            _dictionary* const values = dictionary_fromjson(now);
            {
                // Lives only around the save, so that making the values and reading the file back
                // aren't struck.
                const FailingAllocation failing(n);
                settings_save("settings", id(), nullptr, values);
                more = failing.happened();
            }
            const std::string found = stored();
            EXPECT_TRUE(found == in_line(now) || (more && found == in_line(old))) << n << found;
        }
    posted();
}

// Newer values come after those that wait, and after another program that is at it.
TEST_F(SettingsFile, TakesTurns) {
    std::atomic<bool> saved = false;
    // save may wait for this job, and saved is set only after save, so the loop gives up after 100
    // rounds or both would wait for ever. Were save to overtake the queue, old would be written
    // last.
    writing_add([&] { // the disk is slow
        for (int i = 0; i < 100 && !saved; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    settings_save_later("settings", id(), nullptr, dictionary_fromjson(R"({"a": "old"})"));
    save(R"({"a": "new"})");
    saved = true;
    writing_finish();
    EXPECT_EQ(stored(), in_line(R"({"a": "new"})"));

    saved = false;
    // A flock belongs to the open file and not to the process, so this one holds off the save as
    // that of another program would.
    const int turn = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    ASSERT_EQ(flock(turn, LOCK_EX), 0);
    bool early = true;
    std::thread other([&] {
        for (int i = 0; i < 100 && !saved; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        // Read before close gives up the lock, since the save may finish at any moment after that.
        // If it is true already, the save didn't wait.
        early = saved;
        close(turn);
    });
    save(R"({"a": "ours"})");
    saved = true;
    other.join();
    EXPECT_FALSE(early);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
