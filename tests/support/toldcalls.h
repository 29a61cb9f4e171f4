// Functions called one after the other, with all that came of each call.
//
//     using LinkedListCalls = ToldCalls<KernelTest>;
//     TEST_F(LinkedListCalls, ...) {
//         tell_calls("tests/kernel/containers/calls/linklist.txt", [&] {
//             state = [&] { return text_of(list); };
//             CALL(linklist_append(list, a));               linklist_append(list, a): 2
//                                                             state: ab
//             CALL(linklist_next(list, a, &next), next);    linklist_next(list, a, &next): 0, b
//
// Below a call stands what it posted, what receivers heard, what else happened, and the state when
// it became another.
// The calls are made many times: they must come to the same each time, and give back what they
// take. With ZUB_STORE_ANEW in the environment the text is written anew.
#pragma once

#include "tests/support/atoms.h"
#include "tests/support/kept.h"
#include "tests/support/kernel.h"
#include "tests/support/receiver.h"
#include "tests/support/stored.h"
#include "zub/charset.h"
#include "zub/symbol.h"

#include <charconv>
#include <concepts>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <map>
#include <regex>
#include <string>
#include <type_traits>

inline std::string shown(const std::string& text) {
    std::string line = "\"";
    for (const char c : text)
        line += c == '\n' ? std::string("\\n") : c == '\r' ? std::string("\\r") : std::string(1, c);
    if (line.size() > 200)
        line = line.substr(0, 60) + "... " + std::to_string(text.size());
    return line + '"';
}
inline std::string shown(const char* text) {
    return text ? shown(std::string(text)) : "null";
}
inline std::string shown(char* text) {
    return shown((const char*)text);
}
inline std::string shown(std::integral auto value) {
    return std::to_string(value);
}
inline std::string shown(std::floating_point auto value) {
    char text[64];
    return std::string(text, std::to_chars(text, text + sizeof text, value).ptr);
}
inline std::string shown(symbol* s) {
    return s ? "'" + std::string(s->name) : "null";
}
inline std::string shown(const atom& value) {
    return describe(1, &value);
}
inline std::string shown(const std::vector<atom>& atoms) {
    return "[" + describe(atoms) + "]";
}

// What other pointers are called.
inline std::map<const void*, std::string>& names_of_pointers() {
    static std::map<const void*, std::string> names;
    return names;
}
template <class T>
requires(!std::same_as<std::remove_const_t<T>, char> && !std::same_as<T, symbol>) std::string
    shown(T* pointer) {
    if (!pointer)
        return "null";
    const auto found = names_of_pointers().find((const void*)pointer);
    return found == names_of_pointers().end() ? "something" : found->second;
}

// In braces, so that the values come about in the order in which they stand.
struct Listed {
    template <class... Values>
    Listed(const Values&... values) : text(("" + ... + (", " + shown(values)))) {}
    std::string text;
};

// Without the serial numbers of names that the program makes up, and without bytes that no editor
// shows.
inline std::string readable(const std::string& line) {
    static const std::regex made_up("u[0-9]{9,}");
    const bool letters = charset_isvalidutf8(line.data(), (long)line.size(), nullptr);
    std::string shown;
    for (const char c : line)
        if ((c >= 0 && c < ' ' && c != '\t') || (c < 0 && !letters)) {
            char code[5];
            snprintf(code, sizeof code, "\\x%02x", (unsigned char)c);
            shown += code;
        } else {
            shown += c;
        }
    return shown.find('u') == shown.npos ? shown : std::regex_replace(shown, made_up, "(made up)");
}

template <class Fixture> class ToldCalls : public Fixture {
protected:
    // Long stories are told fewer times.
    void tell_calls(const std::filesystem::path& file, const std::function<void()>& story,
                    int rounds = 40) {
        const auto tell = [&] {
            text.clear();
            before.clear();
            state = happened = nullptr;
            names_of_pointers().clear();
            this->posted();
            heard();
            story();
            state = happened = nullptr;
        };
        tell();
        const std::string first = text;
        expect_stored(file, first);
        tell();
        EXPECT_EQ(changes(first, text), "") << "the calls came to something else the second time";
        EXPECT_FALSE(keeps_something(tell, rounds)) << "the calls keep memory or files";
    }

    void title(const std::string& line) { text += "# " + line + "\n"; }

    template <class Call, class Outputs>
    void tell(const char* code, const Call& call, const Outputs& outputs) {
        std::string line = code;
        if constexpr (std::is_void_v<decltype(call())>)
            call();
        else
            line += ": " + shown(call());
        text += readable(line + outputs()) + "\n";
        below("posted", this->posted());
        below("heard", heard());
        if (happened)
            below("happened", happened());
        if (state)
            if (const std::string now = state(); now != before) {
                below("state", now.empty() ? "nothing" : now);
                before = now;
            }
    }

    std::function<std::string()> state;    // lines, or one
    std::function<std::string()> happened; // since it was asked last

private:
    void below(const std::string& what, const std::string& lines) {
        for (const std::string& line : lines_of(lines))
            text += "  " + what + ": " + readable(line) + "\n";
    }

    std::string text, before;
};

// The call, then what else is told once it was made.
#define CALL(call, ...)                                                                            \
    tell(                                                                                          \
        #call, [&] { return call; }, [&] { return Listed{__VA_ARGS__}.text; })

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
