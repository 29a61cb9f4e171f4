// Stories that a file tells: each line is done, and below it stands all that came of it.
//
//     # Sounds come and go
//     add kick.wav loops
//       answers 1
//       told add kick.wav
//       media/kick.wav: audiofile explicit
//
// The lines without a blank in front are read, those below them compared. With ZUB_STORE_ANEW in
// the environment these are written anew: read them before they are committed. Words that hold
// blanks stand in `...`.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

// The names of those in a folder, without ".txt".
std::vector<std::string> stories_in(const std::filesystem::path& folder,
                                    const std::string& beginning = "");

class ToldStory {
public:
    using Words = std::vector<std::string>;
    using State = std::map<std::string, std::string>;

    void tell(const std::filesystem::path& file);
    void act_all(const std::filesystem::path& file); // without comparing what comes of it
    void say(const std::string& line) { result += "  " + line + "\n"; } // of the present line

    // By the first word of a line. Gets the others, with empty ones behind them.
    std::map<std::string, std::function<void(const Words&)>> verbs;
    // These only prepare files, whose keys begin with "file": nothing is said of them.
    std::set<std::string> preparing;
    std::function<State()> files;
    std::function<void()> begin; // at each title: everything as at first
    std::function<State()> state;
    std::function<std::string()> told; // lines, since it was asked last

private:
    void act(const std::string& line);

    State last;
    std::string result;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
