// A small index of files behind the file browser, and texts about classes, for as long as it lives:
//
//     FileIndex index;
//     index.add("audiofile", "drum.wav", {{"_path", "~/sounds"}, {"_tags", "beat, loud"}});
//     index.describe("box", "metro", R"({"digest": "Bang at regular intervals"})");
//
// The kernel has to run.
#pragma once

#include <string>
#include <utility>
#include <vector>

class FileIndex {
public:
    FileIndex();
    ~FileIndex(); // the fixed answers stand there again
    FileIndex(const FileIndex&) = delete;

    using Columns = std::vector<std::pair<std::string, std::string>>;
    // _status is empty, _id counts from 1, and the other columns are NULL unless they are given.
    void add(const std::string& kind, const std::string& filename, const Columns& others = {});
    void describe(const std::string& name_space, const std::string& classname,
                  const std::string& json);

    void run(const std::string& sql);         // fails the test when it can't be run
    bool accepts(const std::string& sql);     // whether it can
    std::string rows(const std::string& sql); // see below
    std::vector<std::string> asked;           // the statements that came from the browser
};

// What a query finds in a database: "a|b, c|d" are two rows of two fields.
std::string rows_of(void* database, const std::string& sql);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
