// What generated patchers hold goes through any number of loads and saves.

#include "kernel/containers/dictionary_files.h"
#include "patcher/check.h"
#include "tests/patcher/support/generator.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/shippedboxes.h"
#include "tests/support/objects.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/sysmem.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <iostream>

// Holds the way from a seed to a file and from a file to its saved form, which both tests below
// share.
class Generated : public PatcherTest {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        load_shippedboxes();
        posted();
    }

    // How many patchers, and from which seed on. ZUB_FUZZ_RUNS and ZUB_FUZZ_SEED ask for others.
    static long asked(const char* variable, long usual) {
        const char* const value = getenv(variable);
        // A value that is no number counts as 0, as atol has it.
        return value ? atol(value) : usual;
    }

    // Works in two passes: the boxes are loaded and saved once without cords, and add_cords then
    // reads that saved form beside the generated one. The cords go into the generated file, which
    // is the one returned.
    static json_value generate(uint32_t seed) {
        PatcherGenerator generator(seed);
        json_value file{{"patcher", generator.patcher()}};
        const json_value saved = json_value::parse(saved_again(file.dump()));
        generator.add_cords(file["patcher"], saved["patcher"]);
        return file;
    }

    // Loads the text as a patcher, checks it and gives the text of its save. Text that doesn't
    // load gives an empty string and no failure, which the test of damaged files relies on. The
    // length is passed along, so a zero byte within the text doesn't shorten it.
    static std::string saved_again(const std::string& text) {
        void* const p = jpatcher_load_frombuffer("generated.zubpat", 0, text.c_str(),
                                                 (long)text.size(), 0, nullptr);
        if (!p)
            return "";
        EXPECT_EQ(patcher_check((_jpatcher*)p), "");
        _dictionary* const d = dictionary_new();
        char** text_again = nullptr;
        EXPECT_EQ(jpatcher_appendtodictionary(p, d), 0);
        EXPECT_EQ(dictionary_serializeblob(d, &text_again), 0);
        // Copied before the handle is freed.
        const std::string result = *text_again;
        sysmem_freehandle(text_again);
        object_free(d);
        object_free(p);
        return result;
    }
};

// Files hold the first decimals of a number.
static bool same_number(const json_value& a, const json_value& b) {
    // Only two floats get this tolerance; whole numbers have to match exactly.
    return a.is_number_float() && b.is_number_float() &&
           std::abs(a.get<double>() - b.get<double>()) < 1e-14;
}

// Cords change places in their list; each tells its order itself. The version is that of the
// program that saves.
static json_value in_order(json_value file) {
    // Goes through the whole file, so patchers within boxes are put in order as well. It works on
    // a copy, and the text that gets loaded again is left untouched.
    if (file.is_array())
        for (json_value& each : file)
            each = in_order(each);
    if (!file.is_object())
        return file;
    file.erase("appversion");
    for (auto& [key, value] : file.items())
        value = in_order(value);
    if (!file.contains("boxes") || !file["lines"].is_array())
        return file;
    // Turns the list into an object keyed by both ends, so a cord from ["a",0] to ["b",1] is found
    // under ["a",0]["b",1] wherever it stood. Compare then matches cords by their ends and not by
    // their index.
    json_value cords = json_value::object();
    for (const json_value& each : file["lines"]) {
        const json_value& cord = each["patchline"];
        cords[cord["source"].dump() + cord["destination"].dump()] = cord;
    }
    file["lines"] = cords;
    return file;
}

// Looks one way only: a key that before has and after lacks is reported, while one that only after
// has goes unnoticed. To see both, call it a second time with the two swapped.
static void compare(const json_value& before, const json_value& after, const std::string& place,
                    std::string& lost) {
    if (before.is_object() && after.is_object()) {
        // Names the class beside the place, so that a report can be read without the file: the key
        // text of a comment at /a is shown as /a("comment")/text.
        const std::string here =
            place + (before.contains("zubclass") ? "(" + before["zubclass"].dump() + ")" : "") +
            "/";
        for (const auto& [key, value] : before.items())
            if (after.contains(key))
                compare(value, after[key], here + key, lost);
            else
                lost += here + key + ": " + value.dump() + " is gone\n";
    } else if (before.is_array() && after.is_array() && before.size() == after.size()) {
        // Only lists of one length are compared item by item. Others fall through to the last
        // branch and are reported whole.
        for (size_t i = 0; i < before.size(); ++i)
            compare(before[i], after[i], place + "/" + std::to_string(i), lost);
    } else if (!same_number(before, after) &&
               (before != after || before.is_number_float() != after.is_number_float())) {
        // 1 and 1.0 compare as equal, so the kinds are compared too, and a whole number that comes
        // back as a float is reported.
        lost += place + ": " + before.dump() + " became " + after.dump() + "\n";
    }
}

TEST_F(Generated, PatchersComeBackFromEverySave) {
    const long first = asked("ZUB_FUZZ_SEED", 1), runs = asked("ZUB_FUZZ_RUNS", 300);
    // Ends the run after twenty seeds that failed, to keep the report readable.
    int shown = 0;
    for (long seed = first; seed < first + runs && shown < 20; ++seed) {
        SCOPED_TRACE("ZUB_FUZZ_RUNS=1 ZUB_FUZZ_SEED=" + std::to_string(seed));
        std::string text = generate((uint32_t)seed).dump();
        for (const char* time : {"first", "second", "third"}) {
            // saved_again runs on the old text before the exchange, so before holds what was
            // loaded and text what was saved from it. Each round thus starts from the save of the
            // last.
            const std::string before = std::exchange(text, saved_again(text));
            const json_value old = in_order(json_value::parse(before)),
                             now = in_order(json_value::parse(text));
            std::string lost;
            compare(old, now, "", lost);
            // Only "first" begins with an f. From the second save on, nothing may be added either,
            // so the comparison is made the other way round too.
            if (*time != 'f') // the first save adds what the classes say of themselves
                compare(now, old, "new: ", lost);
            if (lost.empty())
                continue;
            ADD_FAILURE() << "at the " << time << " save\n" << lost;
            ++shown;
            // Goes on with the next seed, as further saves would start from a text that has
            // already lost something.
            break;
        }
    }
    posted();
}

// Puts one value of a file in the place of another, or takes it out.
static void mix_up(json_value& file, std::mt19937& random) {
    // Pointers to every value of the file, the file itself among them, so the whole file can also
    // be replaced by one of its parts. They hold only until the change below and are gathered anew
    // on each call.
    std::vector<json_value*> all;
    const std::function<void(json_value&)> collect = [&](json_value& value) {
        all.push_back(&value);
        if (value.is_structured())
            for (json_value& each : value)
                collect(each);
    };
    collect(file);
    // A copy, as the place may contain the moved value or lie within it.
    const json_value moved = *all[random() % all.size()];
    json_value& place = *all[random() % all.size()];
    // Three times out of four the value is replaced. The fourth time an item is taken out, unless
    // the place has none to give.
    if (random() % 4 || !place.is_structured() || place.empty())
        place = moved;
    else if (place.is_array())
        place.erase(random() % place.size());
    else
        place.erase(std::next(place.begin(), (long)(random() % place.size())).key());
}

// Expects nothing of the content: each text has to load or be refused without a crash, and what
// loads has to pass the check in saved_again.
TEST_F(Generated, DamagedPatchersGiveAPatcherOrAnError) {
    const long first = asked("ZUB_FUZZ_SEED", 1), runs = asked("ZUB_FUZZ_RUNS", 300);
    for (long seed = first; seed < first + runs; ++seed) {
        // Flushed before the work starts, so that the seed is on the screen if the process ends
        // there.
        std::cout << "\rZUB_FUZZ_RUNS=1 ZUB_FUZZ_SEED=" << seed << std::flush; // as it may crash
        std::mt19937 random((uint32_t)seed);
        json_value file = generate((uint32_t)seed);
        // The damage adds up, so the fourth round works on a file changed four times.
        for (int i = 0; i < 4; ++i) {
            mix_up(file, random);
            const std::string text = file.dump();
            saved_again(saved_again(text));
            // The byte is changed in a copy, which keeps the file itself well formed for the next
            // round. A dump has at least one character, so the remainders here never divide by 0.
            std::string bytes = text;
            bytes[random() % bytes.size()] = (char)(random() % 256);
            saved_again(bytes);
            // Cuts the text anywhere from nothing at all to all but its last byte.
            saved_again(text.substr(0, random() % text.size()));
        }
    }
    std::cout << "\n";
    posted();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
