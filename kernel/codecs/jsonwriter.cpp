// Writes dictionaries as JSON.
#include "kernel/codecs/json.h"
#include "kernel/containers/dictionary.h"
#include "kernel/object/class.h"
#include "zub/atomarray.h"
#include "zub/commonsyms.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

// A list holds its elements as finished text, not as atoms. jsonlist_add appends to the inner
// writer, and jsonwriter_writeobject later copies that text between brackets without visiting the
// elements again. The list owns the writer, which is freed with it.
struct jsonlist {
    object header;
    jsonwriter* writer; // which has written the elements
};

// Both stay null until jsonwriter_initclass has run, which jsonwriter_new sees to.
zubclass *s_writer_class, *s_list_class;

// Always a line feed, whatever the platform's files have.
const char s_jswonwriter_newline[] = "\n";

// Caps the tabs of a line, not the nesting: levels deeper than 511 are written with 511 tabs.
constexpr int64_t max_indent = 511;

// What follows the backslash for bytes that are escaped; 0 for the others.
constexpr std::array<char, 256> escapes = [] {
    std::array<char, 256> table{};
    table['\b'] = 'b';
    table['\t'] = 't';
    table['\n'] = 'n';
    table['\r'] = 'r';
    table['"'] = '"';
    table['\\'] = '\\';
    return table;
}();

// Room for `count` more bytes and the terminating zero: where they go, or null.
char* jsonwriter_room(jsonwriter* writer, int64_t count) {
    const int64_t needed = writer->length + count + 1;
    // With length 10 and count 5, needed is 16; a capacity of 15 grows to 32. Doubling keeps the
    // number of resizes low when a long text is built from small pieces.
    if (writer->capacity < needed) {
        if (writer->incomplete || !writer->output)
            return nullptr;
        if (sysmem_resizehandle(writer->output, 2 * needed)) {
            // The flag is sticky: later calls no longer try to grow, and the public functions
            // return -1 from here on.
            writer->incomplete = 1;
            return nullptr;
        }
        writer->capacity = 2 * needed;
    }
    return *writer->output + writer->length;
}

void jsonwriter_write_bytes(jsonwriter* writer, const char* text, int64_t count) {
    if (char* to = jsonwriter_room(writer, count)) {
        memcpy(to, text, count);
        to[count] = 0;
        writer->length += count;
    }
}

void jsonwriter_write(jsonwriter* writer, const char* text) {
    jsonwriter_write_bytes(writer, text, (int64_t)strlen(text));
}

void jsonwriter_writeindent(jsonwriter* writer) {
    const int64_t count = std::clamp<int64_t>(writer->depth, 0, max_indent);
    if (char* to = jsonwriter_room(writer, count)) {
        memset(to, '\t', count);
        to[count] = 0;
        writer->length += count;
    }
}

void jsonwriter_writeline(jsonwriter* writer, const char* text) {
    jsonwriter_writeindent(writer);
    jsonwriter_write(writer, text);
    jsonwriter_write(writer, s_jswonwriter_newline);
}

// Whether any of eight bytes is a control byte, a quote or a backslash.
bool wants_escape(uint64_t bytes) {
    constexpr uint64_t ones = 0x0101010101010101, tops = 0x8080808080808080;
    const uint64_t quotes = bytes ^ '"' * ones, backslashes = bytes ^ '\\' * ones;
    return (((bytes - 0x20 * ones) & ~bytes) | ((quotes - ones) & ~quotes) |
            ((backslashes - ones) & ~backslashes)) &
           tops;
}

// Room for a quoted text whatever has to be escaped in it.
int64_t quoted_size(int64_t length) {
    // Each byte may become two, plus the two quotes. For the three bytes a"b this gives 8, of
    // which "a\"b" uses 6.
    return 2 * length + 2;
}

// Returns the end of the quoted text.
char* quote(char* to, const char* text, int64_t length) {
    *to++ = '"';
    const char* const end = text + length;
    // Copies blocks of eight while they need no escape. The first block that does ends this loop,
    // and everything from there on goes byte by byte, as does a tail shorter than eight. memcpy
    // lets the text start at any address.
    for (uint64_t bytes; end - text >= 8; text += 8, to += 8) {
        memcpy(&bytes, text, 8);
        if (wants_escape(bytes))
            break;
        memcpy(to, &bytes, 8);
    }
    for (; text != end; ++text) {
        const char escape = escapes[(unsigned char)*text];
        if (escape)
            *to++ = '\\';
        *to++ = escape ? escape : *text;
    }
    *to++ = '"';
    return to;
}

// What was written from the writer's end on now belongs to the text.
void jsonwriter_advance(jsonwriter* writer, char* end) {
    *end = 0;
    // The length comes from the pointer, so a caller may reserve for the worst case and use less.
    // The end must lie in the block that jsonwriter_room last returned.
    writer->length = end - *writer->output;
}

void jsonwriter_writestring(jsonwriter* writer, const char* text) {
    if (!text)
        text = "";
    const auto length = (int64_t)strlen(text);
    if (char* to = jsonwriter_room(writer, quoted_size(length)))
        jsonwriter_advance(writer, quote(to, text, length));
}

void jsonwriter_writelong(jsonwriter* writer, int64_t value) {
    // The smallest value, -9223372036854775808, takes 20 characters with its sign.
    constexpr int longest = 20;
    if (char* to = jsonwriter_room(writer, longest))
        jsonwriter_advance(writer, std::to_chars(to, to + longest, value).ptr);
}

// The text of "%0.15f" without the zeros at its end, but for one behind the point. Numbers below
// 0.1 of which this would drop digits have all of theirs.
char* float_text(char* to, double value) {
    // signbit also catches negative zero, which a comparison with 0 would miss; it comes out as
    // "-0.0".
    if (std::signbit(value)) {
        *to++ = '-';
        value = -value;
    }
    constexpr int64_t unit = 1000000000000000; // fifteen digits
    constexpr double exact = int64_t(1) << 53;
    // From 2^53 on a double has no fraction, so its integer digits are the whole value. This also
    // keeps the cast to int64_t below within range.
    if (value >= exact) {
        to = std::to_chars(to, to + 310, value, std::chars_format::fixed, 0).ptr;
        *to++ = '.';
        *to++ = '0';
        return to;
    }
    auto whole = (int64_t)value;
    int64_t digits = 0;
    if (const double part = value - (double)whole; part > 0) {
        // part is mantissa / 2^shift exactly. A tie goes to the even digit, as in the C library.
        int exponent;
        // frexp gives a fraction from 0.5 up to 1, so scaling by 2^53 yields an integer without
        // loss. For 0.5 the mantissa is 2^52 and the shift 53.
        const auto mantissa = (uint64_t)std::ldexp(std::frexp(part, &exponent), 53);
        const int shift = 53 - exponent;
        // The product stays below 2^103, so with a shift of 127 or more it is far less than half a
        // digit and digits stays 0. The test also keeps the shifts within 128 bits.
        if (shift < 127) {
            const auto scaled = (unsigned __int128)mantissa * unit;
            const auto half = (unsigned __int128)1 << (shift - 1);
            const auto rest = scaled & (2 * half - 1);
            digits = (int64_t)(scaled >> shift);
            // Adds one when the remainder is above half, or exactly half with an odd last digit.
            digits += rest > half || (rest == half && (digits & 1));
            // Rounding can carry into the integer part: 0.9999999999999999 rounds to 10^15 units
            // and becomes "1.0".
            if (digits == unit) {
                digits = 0;
                ++whole;
            }
        }
    }
    // 0.05 survives the division and stays "0.05", but 1e-20 has rounded to 0 and is written in
    // its shortest exact form, "1e-20". Zero itself compares equal and goes on to "0.0".
    if (value < 0.1 && (double)digits / (double)unit != value)
        return std::to_chars(to, to + 30, value).ptr;
    to = std::to_chars(to, to + 20, whole).ptr;
    *to++ = '.';
    int count = 15;
    // Strips zeros in steps of 8, 4, 2 and 1. For 0.5, digits goes from 500000000000000 to
    // 5000000, 500 and 5 while count goes 15, 7, 3, 1. Requiring count > zeros leaves at least one
    // digit, so 3 becomes "3.0".
    for (const auto& [power, zeros] : {std::pair(100000000, 8), {10000, 4}, {100, 2}, {10, 1}})
        if (digits % power == 0 && count > zeros) {
            digits /= power;
            count -= zeros;
        }
    // Fills from the right, so zeros directly behind the point, as in 0.05, are written as well.
    for (int i = count; i-- > 0; digits /= 10)
        to[i] = char('0' + digits % 10);
    return to + count;
}

void jsonwriter_writefloat(jsonwriter* writer, double value) {
    // JSON has no NaN, so the value is replaced and a warning is the only trace; the result of the
    // write is not affected.
    if (std::isnan(value)) {
        object_warn(nullptr, "detected out-of-range float value (inf or nan) when writing JSON "
                             "file, replacing with 0");
        jsonwriter_write(writer, "0.0");
        return;
    }
    if (std::isinf(value)) { // a number that is too large
        // The literal overflows a double, so a parser that rounds overflow to infinity gets the
        // infinity back.
        jsonwriter_write(writer, value < 0 ? "-1e999" : "1e999");
        return;
    }
    if (char* to = jsonwriter_room(writer, 327)) // as long as the largest double gets
        jsonwriter_advance(writer, float_text(to, value));
}

// Called by dictionary_funall for each entry, with the writer as its argument. The separator goes
// before an entry rather than after it, since an entry can't tell whether it is the last.
void jsonwriter_writeentry(_dictionary_entry* entry, jsonwriter* writer) {
    const char* key = entry->key ? entry->key->name : "";
    const auto length = (int64_t)strlen(key);
    const int64_t indent = std::clamp<int64_t>(writer->depth, 0, max_indent);
    // Reserves the comma and line feed, the tabs, the quoted key and " : " in one go, so an
    // entry's start is written whole or not at all.
    if (char* to = jsonwriter_room(writer, 2 + indent + quoted_size(length) + 3)) {
        if (writer->entry_written) {
            *to++ = ',';
            *to++ = *s_jswonwriter_newline;
        }
        memset(to, '\t', indent);
        to = quote(to + indent, key, length);
        memcpy(to, " : ", 3);
        jsonwriter_advance(writer, to + 3);
    }
    writer->entry_written = 1;
    jsonwriter_writeatom(writer, &entry->value);
}

// The reader takes a bare "$1" or "$1x" for a placeholder, and no text with an escape.
bool looks_like_placeholder(const char* text) {
    const auto is_1_to_9 = [](char c) { return c >= '1' && c <= '9'; };
    // "$1x" and "$10" match, "$12" does not, as 0 is outside the range tested. The tests stop at
    // the terminating zero, so short texts are not read past their end.
    return text[0] == '$' && is_1_to_9(text[1]) && !is_1_to_9(text[2]);
}

void jsonwriter_writeescapeddollar(jsonwriter* writer, const char* text) {
    constexpr std::string_view start = "\"\\u0024";
    const auto length = (int64_t)strlen(text + 1);
    if (char* to = jsonwriter_room(writer, (int64_t)start.size() + quoted_size(length))) {
        char* const end = quote(to + start.size() - 1, text + 1, length);
        memcpy(to, start.data(), start.size()); // in place of the quote that starts later
        jsonwriter_advance(writer, end);
    }
}

void jsonwriter_writedollsym(jsonwriter* writer, const symbol* name) {
    if (!name)
        return jsonwriter_writestring(writer, "");
    const auto length = (int64_t)strlen(name->name);
    if (char* to = jsonwriter_room(writer, 1 + quoted_size(length))) {
        // The same overlap as for the escaped dollar: the name foo comes out as "$foo", with its
        // own quote replaced by the dollar.
        char* const end = quote(to + 1, name->name, length);
        memcpy(to, "\"$", 2); // in place of the quote that starts one byte later
        jsonwriter_advance(writer, end);
    }
}

// One level further in. False when the text could not be read back, as of a dictionary that refers
// to itself: nothing more is written then.
bool jsonwriter_enter(jsonwriter* writer) {
    if (writer->incomplete)
        return false;
    if (writer->depth < json_max_nesting) {
        ++writer->depth;
        return true;
    }
    writer->incomplete = 1;
    object_error(nullptr, "can't write JSON text: nested too deep");
    return false;
}

// Objects of other classes have no JSON form.
long jsonwriter_writeobject(jsonwriter* writer, void* x) {
    // A pointer without a live header is not asked for its class; it gets the name of ps_ instead.
    symbol* name = header_alive(x) ? object_classname(x) : ps_;
    if (name == common_sym(dictionary)) {
        jsonwriter_writedictionary(writer, (_dictionary*)x);
    } else if (name == common_sym(atomarray)) {
        jsonwriter_writeatomarray(writer, x);
    } else if (name == common_sym(string)) {
        jsonwriter_writestring(writer, string_getptr((_string*)x));
    } else if (s_list_class && name == s_list_class->name) {
        const jsonwriter* const written = ((jsonlist*)x)->writer;
        jsonwriter_write_bytes(writer, "[ ", 2);
        jsonwriter_write_bytes(writer, *written->output, written->length);
        jsonwriter_write_bytes(writer, " ]", 2);
        // A list whose own text was cut short makes this text incomplete too.
        writer->incomplete |= written->incomplete;
    } else {
        // The class name stands in as a string, so the surrounding text stays well formed while -1
        // reports the substitution.
        jsonwriter_writestring(writer, name->name);
        return -1;
    }
    return 0;
}

void jsonlist_free(jsonlist* x) {
    if (x->writer)
        freeobject(x->writer);
}

} // namespace

void jsonwriter_initclass() {
    // The static's initializer runs once, however often writers are made, so the classes are
    // registered a single time.
    static const bool made = [] {
        s_writer_class = class_new("jsonwriter", (method)jsonwriter_new, (method)jsonwriter_free,
                                   sizeof(jsonwriter), nullptr, 0);
        class_addmethod(s_writer_class, (method)jsonwriter_writedictionary, "writedictionary",
                        ATYPE_CANT, 0);
        class_addmethod(s_writer_class, (method)jsonwriter_writeatomarray, "writeatomarray",
                        ATYPE_CANT, 0);
        class_addmethod(s_writer_class, (method)jsonwriter_writeatom, "writeatom", ATYPE_CANT, 0);
        class_addmethod(s_writer_class, (method)jsonwriter_getoutput, "getoutput", ATYPE_CANT, 0);
        class_addmethod(s_writer_class, (method)jsonwriter_detachoutput, "detachoutput", ATYPE_CANT,
                        0);
        class_register(common_sym(nobox), s_writer_class);
        s_list_class = class_new("jsonlist", nullptr, (method)jsonlist_free, sizeof(jsonlist),
                                 nullptr, ATYPE_CANT, 0);
        class_register(common_sym(nobox), s_list_class);
        return true;
    }();
    (void)made;
}

jsonwriter* jsonwriter_new() {
    jsonwriter_initclass();
    auto writer = (jsonwriter*)object_alloc(s_writer_class);
    if (!writer)
        return nullptr;
    // One zeroed byte is an empty, terminated text, so the output can be read before anything is
    // written.
    writer->output = sysmem_newhandleclear(1);
    if (!writer->output) {
        // Freeing runs jsonwriter_free, which has to cope with the null output left here.
        freeobject(writer);
        return nullptr;
    }
    writer->capacity = 1;
    return writer;
}

void jsonwriter_free(jsonwriter* writer) {
    if (writer->output && !writer->detached)
        sysmem_freehandle(writer->output);
}

// At depth 0 a single entry a with value 1 gives "{", a line with one tab and "a" : 1, then "}"
// and a line feed. A result of -1 means that the text is incomplete; substituted values don't show
// in it.
long jsonwriter_writedictionary(jsonwriter* writer, _dictionary* dictionary) {
    if (!writer || !dictionary)
        return -1;
    jsonwriter_writeline(writer, "{");
    if (!jsonwriter_enter(writer))
        return -1;
    // Entries of this dictionary start without a comma, while the enclosing one must still know
    // that it has written some. Hence the flag is saved here and restored after the entries.
    const int64_t outer = writer->entry_written;
    writer->entry_written = 0;
    dictionary_funall(dictionary, (method)jsonwriter_writeentry, writer);
    --writer->depth;
    writer->entry_written = outer;
    jsonwriter_write(writer, s_jswonwriter_newline);
    jsonwriter_writeline(writer, "}");
    return writer->incomplete ? -1 : 0;
}

// Writes on one line: 1 and 2 give "[ 1, 2 ]", and no elements give "[  ]" with two spaces. As
// with dictionaries, the results of single elements are dropped and only an incomplete text
// returns -1.
long jsonwriter_writeatomarray(jsonwriter* writer, void* atoms) {
    if (!writer || !atoms)
        return -1;
    // Other objects may answer for a list, too.
    const bool plain = header_alive(atoms) && object_classname(atoms) == common_sym(atomarray);
    const long count =
        plain ? ((_atomarray*)atoms)->ac : (long)object_method(atoms, common_sym(getsize));
    jsonwriter_write_bytes(writer, "[ ", 2);
    if (!jsonwriter_enter(writer))
        return -1;
    for (long i = 0; i < count; ++i) {
        if (i)
            jsonwriter_write_bytes(writer, ", ", 2);
        // Preset so that an element which getindex leaves unset is written as null.
        atom value = {ATYPE_NOTHING, {0}};
        if (plain)
            value = ((_atomarray*)atoms)->av[i];
        else
            object_method(atoms, common_sym(getindex), i, &value);
        jsonwriter_writeatom(writer, &value);
    }
    --writer->depth;
    jsonwriter_write_bytes(writer, " ]", 2);
    return writer->incomplete ? -1 : 0;
}

// A result of -1 need not mean that nothing was written: atoms without a JSON form get a
// substitute text and still return -1.
long jsonwriter_writeatom(jsonwriter* writer, atom* value) {
    if (!writer || !value)
        return -1;
    char text[32];
    long result = 0;
    switch (value->type) {
    case ATYPE_NOTHING:
        jsonwriter_write_bytes(writer, "null", 4);
        break;
    case ATYPE_LONG:
        jsonwriter_writelong(writer, value->value.as_long);
        break;
    case ATYPE_FLOAT:
        jsonwriter_writefloat(writer, value->value.as_float);
        break;
    case ATYPE_SYM: {
        // The bare characters stand for special atoms.
        const char* name = value->value.as_sym ? value->value.as_sym->name : "";
        if ((*name == ';' || *name == ',' || *name == '$') && !name[1]) {
            snprintf(text, sizeof(text), "\"\\u%.4x\"", *name);
            jsonwriter_write(writer, text);
        } else if (looks_like_placeholder(name)) {
            jsonwriter_writeescapeddollar(writer, name);
        } else {
            jsonwriter_writestring(writer, name);
        }
        break;
    }
    case ATYPE_OBJ:
        result = jsonwriter_writeobject(writer, value->value.as_obj);
        break;
    case ATYPE_SEMI:
        jsonwriter_writestring(writer, ";");
        result = -1;
        break;
    case ATYPE_COMMA:
        jsonwriter_writestring(writer, ",");
        result = -1;
        break;
    case ATYPE_DOLLAR:
        // A dollar sign, up to 20 characters of number and the zero fit the 32 bytes.
        snprintf(text, sizeof(text), "$%ld", (long)value->value.as_long);
        jsonwriter_writestring(writer, text);
        result = -1;
        break;
    case ATYPE_DOLLSYM:
        jsonwriter_writedollsym(writer, value->value.as_sym);
        result = -1;
        break;
    default:
        post("jsonwriter_writeatom: unsupported atom type: %d", value->type);
        jsonwriter_write_bytes(writer, "null", 4);
        result = -1;
    }
    return writer->incomplete ? -1 : result;
}

// The caller gets the writer's own handle, not a copy. It is freed with the writer unless
// jsonwriter_detachoutput was called. A partial text is handed out as well, with -1.
long jsonwriter_getoutput(jsonwriter* writer, char*** output) {
    if (!writer || !output)
        return -1;
    // Trims the spare room from doubling. If that fails, the old block and its capacity remain
    // valid.
    if (!sysmem_resizehandle(writer->output, writer->length + 1))
        writer->capacity = writer->length + 1;
    *output = writer->output;
    return writer->incomplete ? -1 : 0;
}

object* jsonlist_new(long depth) {
    // Must come before object_alloc, because making a writer is what registers s_list_class.
    jsonwriter* const writer = jsonwriter_new();
    auto* const x = writer ? (jsonlist*)object_alloc(s_list_class) : nullptr;
    if (!x) {
        if (writer)
            freeobject(writer);
        return nullptr;
    }
    x->writer = writer;
    // Elements sit one level inside the list. Starting there gives nested dictionaries the indent
    // that jsonwriter_writeatomarray would give them at the same depth.
    writer->depth = depth + 1;
    return &x->header;
}

long jsonlist_add(object* list, atom* value) {
    jsonwriter* const writer = ((jsonlist*)list)->writer;
    // Any text already present means an earlier element, so a separator is due.
    if (writer->length)
        jsonwriter_write_bytes(writer, ", ", 2);
    jsonwriter_writeatom(writer, value); // substitutes what JSON has no form for
    return writer->incomplete ? -1 : 0;
}

void jsonwriter_detachoutput(jsonwriter* writer, long detach) {
    // Once set, jsonwriter_free leaves the handle alone and whoever took it from
    // jsonwriter_getoutput must free it. Passing 0 gives it back to the writer.
    writer->detached = detach != 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
