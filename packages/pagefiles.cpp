#include "packages/pagefiles.h"

#include "files/paths/disktree.h"

#include <cctype>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <set>

namespace fs = std::filesystem;

static std::string lower_suffix(std::string_view name) {
    std::string suffix(name.substr(std::min(name.rfind('.'), name.size())));
    for (char& c : suffix)
        c = (char)tolower((unsigned char)c);
    return suffix;
}

bool is_webpage(std::string_view name) {
    const std::string suffix = lower_suffix(name);
    return suffix == ".html" || suffix == ".htm";
}

// --- Names in texts

std::string name_inaddress(std::string_view address) {
    address = address.substr(0, address.find_first_of("?#"));
    std::string name;
    for (size_t i = 0; i < address.size(); ++i) {
        unsigned char code = 0;
        const char* const digits = address.data() + i + 1;
        if (address[i] == '%' && i + 2 < address.size() &&
            std::from_chars(digits, digits + 2, code, 16).ptr == digits + 2) {
            name += (char)code;
            i += 2;
        } else {
            name += address[i];
        }
    }
    return name;
}

// As the name stands on disk; empty when it leads elsewhere.
static std::string file_named(std::string_view address) {
    std::string name = name_inaddress(address);
    const bool isfile = name.size() < 512 && name.find('.') != name.npos && name[0] != '/' &&
                        name.find_first_of(std::string_view(":\n\0", 3)) == name.npos;
    return isfile ? name : "";
}

// What a text may name, from its own folder. Words that look like files are among it.
static std::vector<std::string> names_inpage(std::string_view text) {
    std::set<std::string> names;
    // Blanks are part of a name only between quotes.
    for (const std::string_view ends : {"\"'", "\"' \t\r\n=(),;<>"})
        for (size_t begin = 0, end; begin < text.size(); begin = end + 1) {
            end = std::min(text.find_first_of(ends, begin), text.size());
            if (end - begin < 1024)
                names.insert(file_named(text.substr(begin, end - begin)));
        }
    names.erase("");
    return {names.begin(), names.end()};
}

// --- Files on disk

static bool names_others(const std::string& name) {
    const std::string suffix = lower_suffix(name);
    return is_webpage(name) || suffix == ".css" || suffix == ".js";
}

static std::string text_of(const fs::path& file) {
    constexpr uintmax_t most = 4 << 20; // what is longer was written by no one
    std::error_code unreadable;
    std::ifstream in(file, std::ios::binary);
    std::string text(std::min(fs::file_size(file, unreadable), most), 0);
    in.read(text.data(), (std::streamsize)text.size());
    text.resize((size_t)in.gcount());
    return text;
}

std::vector<std::string> files_ofpage(const std::string& page,
                                      const std::function<void(const std::string& below)>& bring) {
    const fs::path folder = fs::path(page).parent_path(), own = fs::path(page).filename();
    std::set<std::string> known{own};
    std::vector<std::string> found{own};
    for (size_t i = 0; i < found.size(); ++i) {
        if (!names_others(found[i]))
            continue;
        const fs::path around = fs::path(found[i]).parent_path();
        for (const std::string& each : names_inpage(text_of(folder / found[i]))) {
            const std::string below = (around / each).lexically_normal();
            std::error_code missing;
            if (below.starts_with("..") || !known.insert(below).second)
                continue;
            if (bring)
                bring(below);
            if (fs::is_regular_file(folder / below, missing))
                found.push_back(below);
        }
    }
    found.erase(found.begin());
    return found;
}

void bring_pagefiles(const std::string& page, const std::string& copy) {
    const fs::path from = fs::path(page).parent_path(), to = fs::path(copy).parent_path();
    for (const std::string& each : files_ofpage(page)) {
        std::error_code failed; // told by the page, which lacks it
        if (fs::exists(to / each, failed))
            continue;
        fs::create_directories((to / each).parent_path(), failed);
        disk_copyitem(from / each, to / each);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
