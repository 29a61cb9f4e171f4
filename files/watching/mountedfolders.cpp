/*
 * Finds out which mount points came, went or were replaced since the last look at a table of
 * mounts. The constructor opens the table and remembers a first reading; takeChanges reads it
 * again, keeps the new reading for next time and returns the folders that differ. A table that
 * can't be opened reads as empty.
 */
#include "files/watching/mountedfolders.h"

#include <algorithm>
#include <fcntl.h>
#include <iterator>
#include <sstream>
#include <unistd.h>
#include <utility>

// The system writes spaces and the like as "\040".
static std::string unescaped(const std::string& text) {
    // Gives -1 past the end, so a sequence that is cut short, such as "\04", stays as it is.
    const auto digit = [&](size_t at) { return at < text.size() ? text[at] - '0' : -1; };
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        const int digits[] = {digit(i + 1), digit(i + 2), digit(i + 3)};
        const bool escaped = text[i] == '\\' && std::all_of(std::begin(digits), std::end(digits),
                                                            [](int d) { return d >= 0 && d < 8; });
        // For "\040" this is 0 * 64 + 4 * 8 + 0 = 32, a space.
        result += escaped ? (char)(digits[0] * 64 + digits[1] * 8 + digits[2]) : text[i];
        i += escaped ? 3 : 0;
    }
    return result;
}

MountedFolders::MountedFolders(const char* table) : file(open(table, O_RDONLY | O_CLOEXEC)) {
    // Mounts that are there from the start are thus no changes to the first takeChanges.
    known = read();
}

MountedFolders::~MountedFolders() {
    if (file >= 0)
        close(file);
}

MountedFolders::Mounts MountedFolders::read() const {
    std::string text;
    char bytes[16384];
    // The same open file is read each time, so it has to go back to the start.
    if (file >= 0)
        lseek(file, 0, SEEK_SET);
    for (ssize_t length; file >= 0 && (length = ::read(file, bytes, sizeof bytes)) > 0;)
        text.append(bytes, (size_t)length);
    Mounts result;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string number, around, device, root, folder;
        // Lines with fewer than five words are skipped.
        if (words >> number >> around >> device >> root >> folder)
            result.emplace(unescaped(folder), number);
    }
    return result;
}

std::vector<std::string> MountedFolders::takeChanges() {
    const Mounts before = std::exchange(known, read());
    Mounts changes;
    // The number is compared too: /media/d with 40 before and 52 now counts as changed, though the
    // folder is the same.
    std::set_symmetric_difference(before.begin(), before.end(), known.begin(), known.end(),
                                  std::inserter(changes, changes.end()));
    std::vector<std::string> folders;
    // Changes are sorted by folder, so comparing with the last one is enough to name each folder
    // once.
    for (const auto& [folder, number] : changes)
        if (folders.empty() || folders.back() != folder)
            folders.push_back(folder);
    return folders;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
