/*
 * Turns JSON text into trees of Value, and those into script text or readable text for the
 * console. In parsing, RapidJSON reports token after token to Builder, which keeps the open
 * containers on a stack and puts each finished value into the innermost one; both entry points
 * share this and differ only in whether marked texts are decoded. Writing goes down the tree
 * recursively. The accessors give an empty default for a wrong kind, key or index, so lookups can
 * be chained.
 */
#include "web/chromium/value.h"

#include "zub/charset.h"

#include <rapidjson/error/en.h>
#include <rapidjson/reader.h>

#include <charconv>
#include <cmath>
#include <cstdio>
#include <limits>

namespace chromium {

Value Value::of_kind(Kind kind) {
    Value value;
    if (kind == Kind::invalid)
        value.data = Invalid();
    if (kind == Kind::binary)
        value.data = Binary();
    return value;
}

bool Value::boolean() const {
    const bool* const held = std::get_if<bool>(&data);
    return held && *held;
}

// Doubles aren't converted: 7.5 reads as 0 here, while number() reads an integer 7 as 7.0.
int Value::integer() const {
    const int* const held = std::get_if<int>(&data);
    return held ? *held : 0;
}

double Value::number() const {
    const double* const held = std::get_if<double>(&data);
    return held ? *held : integer();
}

const std::string& Value::string() const {
    static const std::string none;
    const std::string* const held = std::get_if<std::string>(&data);
    return held ? *held : none;
}

const List& Value::list() const {
    static const List none;
    const List* const held = std::get_if<List>(&data);
    return held ? *held : none;
}

const Dictionary& Value::dictionary() const {
    static const Dictionary none;
    const Dictionary* const held = std::get_if<Dictionary>(&data);
    return held ? *held : none;
}

static const Value s_null;

const Value& Value::operator[](std::string_view key) const {
    for (const Entry& each : dictionary())
        if (each.key == key)
            return each.value;
    return s_null;
}

const Value& Value::operator[](size_t index) const {
    return index < list().size() ? list()[index] : s_null;
}

// Discards what a value of another kind held. The entry goes to the end without a search for the
// key; of two entries with one key, operator[] finds the first.
void Value::set(std::string_view key, Value value) {
    if (kind() != Kind::dictionary)
        data = Dictionary();
    std::get<Dictionary>(data).push_back({std::string(key), std::move(value)});
}

// Kind and content both count: 1 and 1.0 differ, as do dictionaries with the same entries in
// another order, and NaN differs from itself.
bool Value::operator==(const Value& other) const {
    return data == other.data;
}

// --- From JSON

namespace {

constexpr size_t deepest = 101; // what a page sends, and the list around it

// The page's half puts it before the name of a number that JSON lacks, such as NaN. It doubles the
// mark in other texts that begin with it.
constexpr char mark = 1;

class Builder : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, Builder> {
public:
    explicit Builder(bool fromPage) : marked(fromPage) {}

    bool Null() { return add(Value()); }
    bool Bool(bool value) { return add(value); }
    bool Int(int value) { return add(value); }
    bool Uint(unsigned value) {
        // 2147483647 stays an integer, 2147483648 becomes a double, so nothing wraps.
        return value <= (unsigned)std::numeric_limits<int>::max() ? add((int)value)
                                                                  : add((double)value);
    }
    bool Int64(int64_t value) { return add((double)value); }
    bool Uint64(uint64_t value) { return add((double)value); }
    bool Double(double value) { return add(value); }
    bool String(const char* text, rapidjson::SizeType length, bool) {
        std::string_view view(text, length);
        if (!marked || view.empty() || view[0] != mark)
            return add(view);
        // One mark goes. If a second follows, the rest is plain text that begins with the mark;
        // otherwise it names a number.
        view.remove_prefix(1);
        if (!view.empty() && view[0] == mark)
            return add(view);
        // Any rest but the three names, even an empty one, reads as minus zero. JSON.stringify
        // writes that number as 0, which would lose the sign.
        return add(view == "NaN"         ? std::numeric_limits<double>::quiet_NaN()
                   : view == "Infinity"  ? std::numeric_limits<double>::infinity()
                   : view == "-Infinity" ? -std::numeric_limits<double>::infinity()
                                         : -0.0);
    }
    bool StartObject() { return open(Dictionary()); }
    bool Key(const char* text, rapidjson::SizeType length, bool) {
        keys.back().assign(text, length);
        return true;
    }
    bool EndObject(rapidjson::SizeType) { return close(); }
    bool StartArray() { return open(List()); }
    bool EndArray(rapidjson::SizeType) { return close(); }

    Value result;

private:
    bool open(Value container) {
        // Returning false makes the reader stop with an error, so a 102nd level makes the whole
        // text invalid.
        if (containers.size() == deepest)
            return false;
        containers.push_back(std::move(container));
        // Lists get a key they don't use, so that both stacks have the same height and their last
        // items belong together.
        keys.emplace_back();
        return true;
    }
    bool close() {
        // Both stacks are popped before add runs, so the finished container lands in its parent,
        // under the parent's latest key, or in result when it was the outermost.
        Value done = std::move(containers.back());
        containers.pop_back();
        keys.pop_back();
        return add(std::move(done));
    }
    bool add(Value value) {
        // With nothing open the value is the whole text. For a list the kind is checked first,
        // since list() otherwise returns the shared empty list, which must not change.
        if (containers.empty())
            result = std::move(value);
        else if (containers.back().kind() == Kind::list)
            const_cast<List&>(containers.back().list()).push_back(std::move(value));
        else
            containers.back().set(keys.back(), std::move(value));
        return true;
    }

    const bool marked;
    std::vector<Value> containers; // that are open, the innermost last
    std::vector<std::string> keys; // the latest of each
};

Value parse(std::string_view text, bool fromPage) {
    Builder builder(fromPage);
    // Bounded by the size, as a string_view needn't end in a zero. The encoded stream around it
    // skips a byte order mark.
    rapidjson::MemoryStream bytes(text.data(), text.size());
    rapidjson::EncodedInputStream<rapidjson::UTF8<>, rapidjson::MemoryStream> stream(bytes);
    // Without recursion: the depth is the builder's business.
    const bool read =
        !rapidjson::Reader().Parse<rapidjson::kParseIterativeFlag>(stream, builder).IsError();
    // What was built before an error is dropped. The text null gives a null value, so callers can
    // tell it from a failure.
    return read ? std::move(builder.result) : Value::of_kind(Kind::invalid);
}

} // namespace

Value parse_json(std::string_view text) {
    return parse(text, false);
}

Value parse_page_value(std::string_view text) {
    return parse(text, true);
}

// --- To a script

static std::string from_latin1(std::string_view bytes) {
    std::string text;
    for (const char c : bytes) {
        const auto byte = (unsigned char)c;
        if (byte < 0x80) {
            text += c;
        } else {
            // A Latin-1 byte is its own Unicode code, and from 0x80 on takes two bytes: 0xe9
            // becomes 0xc3 0xa9.
            text += (char)(0xc0 | byte >> 6);
            text += (char)(0x80 | (byte & 0x3f));
        }
    }
    return text;
}

static void append_text(std::string& text, std::string_view value) {
    // The engine drops a message whole, and never answers it, when a text isn't UTF-8.
    std::string repaired;
    // One bad byte has the whole text read as Latin-1, valid sequences included. The view then
    // points into repaired, which therefore lives outside the condition.
    if (!value.empty() && !charset_isvalidutf8(value.data(), (long)value.size(), nullptr))
        value = repaired = from_latin1(value);
    text += '"';
    size_t written = 0;
    for (size_t i = 0; i < value.size(); ++i) {
        const auto c = (unsigned char)value[i];
        // Unescaped runs are copied in one piece: for a"b the quote at 1 appends a, sets written
        // to 2 and adds the escape, and b follows after the loop.
        if (c >= ' ' && c != '"' && c != '\\')
            continue;
        text.append(value, written, i - written);
        written = i + 1;
        char escaped[8];
        snprintf(escaped, sizeof escaped, c < ' ' ? "\\u%04x" : "\\%c", c);
        text += escaped;
    }
    text.append(value, written);
    text += '"';
}

template <class Number> static void append_number(std::string& text, Number value) {
    char digits[32];
    // to_chars ignores the locale and writes the shortest digits that read back as the same
    // number: 0.1 stays 0.1, and 1.0 becomes 1, which parses as an integer.
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

void append_script(std::string& text, const Value& value) {
    switch (value.kind()) {
    case Kind::boolean:
        text += value.boolean() ? "true" : "false";
        break;
    case Kind::integer:
        append_number(text, value.integer());
        break;
    case Kind::floating:
        if (std::isfinite(value.number()))
            append_number(text, value.number());
        else
            text += std::isnan(value.number()) ? "NaN"
                    : value.number() < 0       ? "-Infinity"
                                               : "Infinity";
        break;
    case Kind::string:
        append_text(text, value.string());
        break;
    case Kind::dictionary:
        text += '{';
        for (const Entry& each : value.dictionary()) {
            // No written value ends in an opening brace, so only the first entry finds one here,
            // whatever text held before.
            if (text.back() != '{')
                text += ',';
            // In a script this name alone would set what the object inherits from.
            const bool computed = each.key == "__proto__";
            text += computed ? "[" : "";
            append_text(text, each.key);
            text += computed ? "]:" : ":";
            append_script(text, each.value);
        }
        text += '}';
        break;
    case Kind::list:
        text += '[';
        for (const Value& each : value.list()) {
            if (&each != &value.list().front())
                text += ',';
            append_script(text, each);
        }
        text += ']';
        break;
    default:
        text += "null";
    }
}

std::string to_script(const Value& value) {
    std::string text;
    append_script(text, value);
    return text;
}

// --- For the console

std::string CefValueToString(const Value& value) {
    // For reading only: texts aren't escaped, and std::to_string gives six decimals, so 0.5 shows
    // as 0.500000.
    switch (value.kind()) {
    case Kind::invalid:
        return "(invalid)";
    case Kind::null:
        return "null";
    case Kind::boolean:
        return value.boolean() ? "true" : "false";
    case Kind::integer:
        return std::to_string(value.integer());
    case Kind::floating:
        return std::to_string(value.number());
    case Kind::string:
        return '"' + value.string() + '"';
    case Kind::binary:
        return "(binary)";
    case Kind::dictionary:
        return CefDictionaryValueToString(value.dictionary());
    case Kind::list:
        return CefListValueToString(value.list());
    }
    return "(unknown type)";
}

std::string CefDictionaryValueToString(const Dictionary& dictionary) {
    std::string text = "{";
    for (const Entry& each : dictionary) {
        if (text.size() > 1)
            text += ", ";
        text += '"' + each.key + "\" : " + CefValueToString(each.value);
    }
    return text + "}";
}

std::string CefListValueToString(const List& list) {
    std::string text = "[";
    for (const Value& each : list) {
        if (text.size() > 1)
            text += ", ";
        text += CefValueToString(each);
    }
    return text + "]";
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
