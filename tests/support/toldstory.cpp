/*
 * Carries out a text of steps and writes below each step what came of it. act_all goes through the
 * lines, starts afresh at a title and hands other lines to act, which calls the verb and then adds
 * the told lines and the difference between the last state and the present one. tell compares all
 * this with the very file that was read, so one file is both the script and what is expected.
 */
#include "tests/support/toldstory.h"

#include "tests/support/stored.h"
#include "tests/support/texts.h"

#include <gtest/gtest.h>

#include <exception>
#include <iomanip>
#include <set>
#include <sstream>
#include <utility>

// The backtick quotes and the escape character stands in for the backslash, so backslashes stay as
// they are: "open `my file`" gives "open" and "my file".
static ToldStory::Words words_of(const std::string& line) {
    ToldStory::Words all;
    std::istringstream text(line);
    for (std::string word; text >> std::quoted(word, '`', '\x1b');)
        all.push_back(word);
    return all;
}

std::vector<std::string> stories_in(const std::filesystem::path& folder,
                                    const std::string& beginning) {
    std::set<std::string> all;
    for (const auto& each : std::filesystem::directory_iterator(folder))
        if (each.path().extension() == ".txt" &&
            each.path().filename().string().starts_with(beginning))
            all.insert(each.path().stem());
    return {all.begin(), all.end()};
}

void ToldStory::act(const std::string& line) {
    Words words = words_of(line);
    const auto verb = verbs.find(words[0]);
    if (verb == verbs.end()) {
        ADD_FAILURE() << "no such word: " << line;
        return;
    }
    words.erase(words.begin());
    // A verb may so read up to eight words more than were written, and finds them empty.
    words.resize(words.size() + 8);
    try {
        verb->second(words);
    } catch (const std::exception& error) {
        ADD_FAILURE() << "can't be done: " << line << "\n" << error.what();
    }
    if (preparing.contains(verb->first)) {
        // merge doesn't replace keys that exist, so the old file entries must go first. As "last"
        // then knows the new files, the next step doesn't tell of them.
        std::erase_if(last, [](const auto& each) { return each.first.starts_with("file"); });
        last.merge(files());
        return;
    }
    for (const std::string& each : lines_of(told()))
        say(each);
    const State before = std::exchange(last, state());
    for (const std::string& each : changed(before, last))
        say(each);
}

void ToldStory::tell(const std::filesystem::path& file) {
    act_all(file);
    expect_stored(file, result);
}

void ToldStory::act_all(const std::filesystem::path& file) {
    result.clear();
    for (const std::string& line : lines_of(read_file(file))) {
        // These are the results of an earlier time. They are left out here and made again by say,
        // so the new text can take the place of the whole file.
        if (line.starts_with(" "))
            continue;
        result += line + "\n";
        if (line.starts_with("#")) {
            begin();
            // Asked just to throw the answer away: what begin itself caused must not appear below
            // the first step.
            told();
            last = state();
        } else if (!line.empty()) {
            act(line);
        }
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
