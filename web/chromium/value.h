// Values as pages and the engine exchange them: what JSON can say, with 32-bit integers apart from
// doubles.
//
// Any thread, each value by one at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

namespace chromium {

enum class Kind { invalid, null, boolean, integer, floating, string, binary, dictionary, list };

class Value;
struct Entry;
using List = std::vector<Value>;
using Dictionary = std::vector<Entry>; // in the order in which the page lists the keys

class Value {
public:
    Value() = default; // null
    Value(bool value) : data(value) {}
    Value(int value) : data(value) {}
    Value(double value) : data(value) {}
    Value(const char* value) : data(std::string(value)) {}
    Value(std::string_view value) : data(std::string(value)) {}
    Value(std::string value) : data(std::move(value)) {}
    Value(List value) : data(std::move(value)) {}
    Value(Dictionary value) : data(std::move(value)) {}
    template <class T>
    requires(!std::is_same_v<std::remove_const_t<T>, char>) Value(T*)
    = delete; // which would be a boolean

    static Value of_kind(Kind kind); // invalid, null or binary: they hold nothing

    Kind kind() const { return static_cast<Kind>(data.index()); }

    // What the value doesn't hold reads as false, 0 or nothing.
    bool boolean() const;
    int integer() const;
    double number() const; // of integers, too
    const std::string& string() const;
    const List& list() const;
    const Dictionary& dictionary() const;

    const Value& operator[](std::string_view key) const; // null without it
    const Value& operator[](size_t index) const;         // null past the end
    void set(std::string_view key, Value value);         // turns into a dictionary

    bool operator==(const Value& other) const;

private:
    struct Invalid {
        bool operator==(const Invalid&) const = default;
    };
    struct Null {
        bool operator==(const Null&) const = default;
    };
    struct Binary {
        bool operator==(const Binary&) const = default;
    };
    // In the order of Kind.
    std::variant<Invalid, Null, bool, int, double, std::string, Binary, Dictionary, List> data =
        Null();
};

struct Entry {
    std::string key;
    Value value;

    bool operator==(const Entry&) const = default;
};

// Of a JSON text. Invalid when it is none, or nested deeper than 100 levels.
Value parse_json(std::string_view text);
// The same of what the page's half wrote, which has a form of its own for what JSON lacks.
Value parse_page_value(std::string_view text);

// A text that is JSON as well as script, but for numbers that only scripts know, such as NaN.
void append_script(std::string& text, const Value& value);
std::string to_script(const Value& value);

// What the console shows.
std::string CefValueToString(const Value& value);
std::string CefDictionaryValueToString(const Dictionary& dictionary);
std::string CefListValueToString(const List& list);

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
