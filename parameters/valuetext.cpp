// Values as people read and type them, in the units of the parameter.
#include "kernel/numbers.h"
#include "kernel/text/numbertext.h"
#include "parameters/record.h"
#include "zub/atom.h"
#include "zub/post.h"
#include "zub/stringutil.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>
#include <strings.h>

// Turns parameter values into text and typed text back into values. On the way out,
// param_object_linear2real first brings the linear value into the parameter's units, then the
// enumeration or the unit style decides the text. There are two pairs of conversions: a display
// text with its unit, which stringtovalue reads back, and a bare number for editing, which
// editstringtovalue reads back and converts to linear. The getters at the end use a method of the
// owner if it has one, and the standard conversion otherwise. Without an out pointer they write
// into p->text, so the next such call replaces the text.
constexpr long text_size = 256;

static void put(char* text, long size, const std::string& value) {
    strncpy_zero(text, value.c_str(), size);
}

static std::string fixed(double value, int decimals) {
    // Infinity is spelled out here, so write_float never gets it.
    if (std::isinf(value))
        return value < 0 ? "-inf" : "inf";
    char text[longest_float_text];
    write_float(text, value, decimals);
    return text;
}

// What is infinite, or no number, has a place among the integers, too.
static long whole(double value) {
    // Just below the largest 64-bit integer, about 9.22e18, because casting a double that is out
    // of range is undefined. NaN passes through clamp unchanged, hence its own test.
    constexpr double largest = 9e18;
    return value != value ? 0 : (long)std::clamp(value, -largest, largest);
}

static std::string rounded(double value) {
    return std::to_string(whole(round_away(value)));
}

// Notes.

static const char* const s_notes[] = {"C",  "C#", "D",  "D#", "E",  "F",
                                      "F#", "G",  "G#", "A",  "A#", "B"};

// Notes 24 and up get one octave digit, lower ones a minus and a digit: 60 is octave 5, and 5 + 46
// is the character '3', so "C3"; 13 is octave 1, and 50 - 1 is '1', so "C#-1". A single character
// holds the octave, so n must stay below 144.
void param_object_parameter_num2note(long n, char* text, long size) {
    const long octave = n / 12;
    put(text, size,
        s_notes[std::abs(n - 12 * octave)] +
            (n > 23 ? std::string(1, (char)(octave + 46)) : std::string{'-', (char)(50 - octave)}));
}

// A nonzero offset names the note one octave higher, so 60 becomes "C4" instead of "C3". Numbers
// outside 0 to 127 become a bare sign telling on which side they lie.
void param_object_parameter_cnote2str(long n, char* text, long size, long offset) {
    if (n < 0 || n >= 128)
        put(text, size, n < 0 ? "-" : "+");
    else
        param_object_parameter_num2note(n + (offset ? 12 : 0), text, size);
}

static const char* skip_blanks(const char* text) {
    while (*text == ' ' || *text == '\t')
        ++text;
    return text;
}

// A number or a name, then an octave: "60", "c3", "C#-1".
long param_object_parameter_note2num(const char* text) {
    text = skip_blanks(text);
    const char* const digits = text;
    while (isdigit((unsigned char)*text))
        ++text;
    const bool numbered = text > digits;
    // The cap keeps the cast to long in range however many digits are typed. -1 marks that no note
    // is known yet.
    long note = numbered ? (long)std::min(read_float(digits, text), 1e6) : -1;
    if (const int letter = toupper((unsigned char)*text); letter >= 'A' && letter <= 'G') {
        const std::string name(1, (char)letter);
        const bool sharp = text[1] == '#';
        text += 1 + sharp;
        const auto found =
            std::find(std::begin(s_notes), std::end(s_notes), name + (sharp ? "#" : ""));
        // The names count from octave 0, which starts at 24 as in num2note: "c3" is 24 + 0 + 36 =
        // 60, and "C#-1" is 25 - 12 = 13. A pair not in the table, such as "E#", leaves -1.
        if (!numbered && found != std::end(s_notes))
            note = 24 + (found - std::begin(s_notes));
    }
    if (note < 0)
        return -1;
    text = skip_blanks(text);
    const bool minus = *text == '-';
    text += minus || *text == '+';
    // One octave digit is read; without it the note stays as it is, so "c" gives 24.
    return isdigit((unsigned char)*text) ? note + 12 * (minus ? -(*text - '0') : *text - '0')
                                         : note;
}

// Showing.

static bool no_number(param_object* p) {
    // True means the caller must stop. The callers then return KERR_NONE, and the error posted to
    // the owner is the only sign.
    if (is_numeric(p))
        return false;
    object_error(p->owner, "error in native unit style resolution");
    return true;
}

// Below 1000 the small unit is used, with fewer decimals as the value grows; from there on it is
// divided: 1500 Hz gives "1.50 kHz", 12000 Hz gives "12.0 kHz". Negative values take the first
// branch.
static std::string small_first(double e, const char* unit, const char* largeunit) {
    if (e < 10)
        return fixed(e, 2) + unit;
    if (e < 100)
        return fixed(e, 1) + unit;
    if (e < 1000)
        return fixed(e, 0) + unit;
    return fixed(e / 1000, e < 10000 ? 2 : 1) + largeunit;
}

static std::string by_size(double e) {
    return fixed(e, std::fabs(e) < 10 ? 2 : std::fabs(e) < 100 ? 1 : 0);
}

static std::string pan_text(double e) {
    // Rounds the distance from the centre, so -0.4 is still "C" and -29.5 becomes "30L".
    const long n = whole(std::fabs(e) + 0.5);
    return !n ? "C" : std::to_string(n) + (e < 0 ? "L" : "R");
}

static std::string semitone_text(double e) {
    if (e == 0)
        return "0 st";
    // The cast in whole cuts toward zero, so half is added away from zero first: 2.5 gives "+3
    // st", -2.5 gives "-3 st". to_string supplies the minus but no plus.
    return (e < 0 ? "" : "+") + std::to_string(whole(e < 0 ? e - 0.5 : e + 0.5)) + " st";
}

static std::string note_text(double e) {
    char text[16];
    param_object_parameter_cnote2str(whole(round_away(e)), text, sizeof(text), 0);
    return text;
}

static std::string unit_text(const param_object* p, long style, double e) {
    switch (style) {
    case UNITS_INT:
        return rounded(e);
    case UNITS_TIME:
        return small_first(e, " ms", " s");
    case UNITS_FREQUENCY:
        return small_first(e, " Hz", " kHz");
    case UNITS_LOUDNESS:
        // One decimal within 10 dB of zero, none beyond; -70 and below count as silence.
        return std::fabs(e) < 10 ? fixed(e, 1) + " dB" : e > -70 ? fixed(e, 0) + " dB" : "-inf dB";
    case UNITS_PERCENT:
        return (p->type == PARAMETER_TYPE_INT ? std::to_string(whole(e)) : by_size(e)) + " %";
    case UNITS_PAN:
        return pan_text(e);
    case UNITS_SEMITONE:
        return semitone_text(e);
    case UNITS_NOTE:
        return note_text(e);
    case UNITS_NATIVE:
        return p->type == PARAMETER_TYPE_INT ? rounded(e) : fixed(e, 2);
    }
    // Styles without a case of their own, such as UNITS_FLOAT, end here.
    return fixed(e, 2);
}

// The user's units may say where the value stands, as in "%d of 8". An object that reads such texts
// puts it there; the text itself never is a format of ours.
static std::string with_units(param_object* p, const std::string& text, double e) {
    atom units;
    atom_setsym(&units, p->units);
    void* const format = object_new_typed("box"_sym, "sprintf"_sym, 1, &units);
    long count = 0;
    atom* places = nullptr;
    if (format)
        object_method(format, "getargs"_sym, &count, &places);
    // Stays the result if no format object can be made or the units hold no places: the text, a
    // blank and the units.
    std::string result = text + " " + p->units->name;
    if (count > 0 && places) {
        // Each place is filled according to its type: a float takes the value itself, an integer
        // the rounded value, and anything else the finished text as a symbol. With "%d of 8", 2.6
        // goes in as 3.
        for (long i = 0; i < count; ++i)
            if (places[i].type == ATYPE_FLOAT)
                atom_setfloat(places + i, e);
            else if (places[i].type == ATYPE_LONG)
                atom_setlong(places + i, whole(round_away(e)));
            else
                atom_setsym(places + i, gensym(text.c_str()));
        char buffer[4096] = "";
        object_method(format, "eval"_sym, buffer, count, places);
        result = buffer;
    }
    // The array from getargs is released here whatever the count was.
    if (places)
        sysmem_freeptr(places);
    if (format)
        object_free(format);
    return result;
}

long param_object_parameter_valuetostring(param_object* p, char* text, long size, double linear) {
    const double e = param_object_linear2real(p, linear);
    if (p->unitstyle < UNITS_INT || p->unitstyle > UNITS_NATIVE)
        return KERR_GENERIC;
    // Custom units format the number as native does; the units are added afterwards.
    const long style = p->unitstyle == UNITS_CUSTOM ? (long)UNITS_NATIVE : p->unitstyle;
    std::string result;
    if (p->type == PARAMETER_TYPE_ENUM) {
        const long i = whole(round_away(e));
        // An index outside the enumeration leaves the result empty.
        if (i >= 0 && i < p->enumcount)
            result = atom_getsym(p->enumeration + i)->name;
    } else {
        if (style == UNITS_NATIVE && no_number(p))
            return KERR_NONE;
        result = unit_text(p, style, e);
    }
    if (p->unitstyle == UNITS_CUSTOM && p->units != ps_)
        result = with_units(p, result, e);
    put(text, size, result);
    return KERR_NONE;
}

// The text carries no unit and is not scaled, because editstringtovalue reads a plain number: 1500
// Hz stays "1500". An enumeration shows its index, not its name, for the same reason.
long param_object_parameter_valuetoeditstring(param_object* p, char* text, long size,
                                              double linear) {
    const double e = param_object_linear2real(p, linear);
    if (p->unitstyle < UNITS_INT || p->unitstyle > UNITS_NATIVE)
        return KERR_GENERIC;
    const auto decimals_first = [](double e, double magnitude) {
        return magnitude < 100 ? fixed(e, magnitude < 10 ? 2 : 1) : rounded(e);
    };
    std::string result;
    if (p->type == PARAMETER_TYPE_ENUM) {
        result = rounded(e);
    } else {
        switch (p->unitstyle) {
        case UNITS_FLOAT:
            result = fixed(e, 2);
            break;
        case UNITS_TIME:
        case UNITS_FREQUENCY:
            result = decimals_first(e, e);
            break;
        case UNITS_LOUDNESS:
            // Silence needs a number here, so -70 and below are written as "-140" in place of
            // "-inf".
            result = std::fabs(e) < 10 ? fixed(e, 1) : e > -70 ? rounded(e) : "-140";
            break;
        case UNITS_PERCENT:
            result = p->type == PARAMETER_TYPE_INT ? std::to_string(whole(e))
                                                   : decimals_first(e, std::fabs(e));
            break;
        case UNITS_CUSTOM:
        case UNITS_NATIVE:
            if (no_number(p))
                return KERR_NONE;
            result = p->type == PARAMETER_TYPE_INT ? rounded(e) : fixed(e, 2);
            break;
        default:
            result = rounded(e);
        }
    }
    put(text, size, result);
    return KERR_NONE;
}

// Reading.

void param_object_get_value_and_unit(const char* text, double* value, char* unit) {
    text = skip_blanks(text);
    const char* const start = text;
    const char* end = text + (*text == '-' || *text == '+');
    if (!strncasecmp(text, "-inf", 4)) {
        *value = -std::numeric_limits<double>::infinity();
        text += 4;
    } else {
        while (isdigit((unsigned char)*end))
            ++end;
        // A point counts only with a digit after it, so ".5" is a number, while "12." is read as
        // 12 and the point is left over.
        if (*end == '.' && isdigit((unsigned char)end[1]))
            for (++end; isdigit((unsigned char)*end);)
                ++end;
        // Guards against a lone sign and against looking before the start. On failure text does
        // not move, so a unit without a number, such as "L", is still found below.
        if (end > start && isdigit((unsigned char)end[-1])) {
            *value = read_float(start + (*start == '+'), end);
            text = end;
        } else {
            *value = 0;
        }
    }
    text = skip_blanks(text);
    *unit = 0;
    // Units match as prefixes in any case, and the first match wins. "ST" must therefore stand
    // before "S", or "3 st" would be read as seconds.
    for (const char* known : {"ST", "HZ", "KHZ", "DB", "S", "MS", "%", "L", "R"})
        if (!strncasecmp(text, known, strlen(known))) {
            strcpy(unit, known);
            return;
        }
}

static long item_named(const param_object* p, const char* text) {
    // An exact match anywhere in the list goes before one that ignores case: with items "a" and
    // "A", typing "A" finds index 1. Without a match the result is -1.
    for (auto* same : {strcmp, strcasecmp})
        for (long i = 0; i < p->enumcount; ++i)
            if (!same(atom_getsym(p->enumeration + i)->name, text))
                return i;
    return -1;
}

// Both "0.5" and "0,5" are typed.
static std::string with_point(std::string text) {
    const size_t comma = text.find(',');
    // Changes the first comma alone, and only before a digit. At the end of the text, the
    // character after the comma is the string's zero, so the look ahead stays in bounds.
    if (comma != text.npos && isdigit((unsigned char)text[comma + 1]))
        text[comma] = '.';
    return text;
}

// Gives the value in the parameter's units, not a linear one. An unknown item or an unreadable
// note becomes -1, still with KERR_NONE.
long param_object_parameter_stringtovalue(param_object* p, double* value, const char* text) {
    if (p->type == PARAMETER_TYPE_ENUM) {
        *value = (double)item_named(p, text);
        return KERR_NONE;
    }
    if (p->unitstyle == UNITS_NOTE) {
        *value = (double)param_object_parameter_note2num(text);
        return KERR_NONE;
    }
    char unit[4];
    param_object_get_value_and_unit(with_point(text).c_str(), value, unit);
    const bool native = p->unitstyle >= UNITS_CUSTOM;
    if (native && no_number(p))
        return KERR_NONE;
    // Clamped to the 32-bit range before the fraction is cut: "2.7" gives 2, and "-inf" gives
    // -2147483648. The scaling below works toward milliseconds and hertz, so "1.5 s" gives 1500.
    // For pan, the letter decides the sign and a typed one is dropped: "30L" gives -30.
    if ((native && p->type == PARAMETER_TYPE_INT) || p->unitstyle == UNITS_INT)
        *value = std::trunc(std::clamp(*value, -0x1p31, 0x1p31 - 1));
    else if ((p->unitstyle == UNITS_TIME && !strcmp(unit, "S")) ||
             (p->unitstyle == UNITS_FREQUENCY && !strcmp(unit, "KHZ")))
        *value *= 1000;
    else if (p->unitstyle == UNITS_PAN && !strcmp(unit, "L"))
        *value = -std::trunc(std::fabs(*value) + 0.5);
    else if (p->unitstyle == UNITS_PAN && !strcmp(unit, "R"))
        *value = std::fabs(*value);
    return KERR_NONE;
}

// Reads the leading number and ignores what follows, so "1.5 s" is 1.5. Without a number, or with
// NaN, it fails and leaves the value untouched. Whole parameters are rounded before the conversion
// to linear, not after.
long param_object_parameter_editstringtovalue(param_object* p, double* value, const char* text) {
    char* end = nullptr;
    const std::string typed = with_point(text);
    const double real = strtod_l(typed.c_str(), &end, number_locale());
    if (end == typed.c_str() || real != real)
        return KERR_GENERIC;
    *value = param_object_real2linear(p, is_whole(p) ? round_away(real) : real);
    return KERR_NONE;
}

// An owner may have ideas of its own.

using show_own = void (*)(void* owner, char* text, long size, double value);
using read_own = void (*)(void* owner, double* value, const char* text);

static const char* show(param_object* p, char** out, double linear, symbol* selector,
                        long (*standard)(param_object*, char*, long, double)) {
    // With out, the caller gets a new buffer and has to free it; without, the text lives in the
    // parameter, whose buffer must hold text_size characters.
    char* const text = out ? (char*)sysmem_newptrclear(text_size) : p ? p->text : nullptr;
    if (out)
        *out = text;
    if (!text)
        return "";
    *text = 0;
    // The text is already empty by now, so a missing owner, or a standard conversion that stops
    // early, yields "" rather than the previous text.
    if (!p || !p->owner)
        return text;
    if (const method own = zgetfn(p->owner, selector)) {
        ((show_own)own)(p->owner, text, text_size, linear);
        // Ends the text even if the owner's method filled the whole buffer.
        text[text_size - 1] = 0;
    } else {
        standard(p, text, text_size, linear);
    }
    return text;
}

const char* param_object_parameter_string_get(param_object* p, char** out, double linear) {
    return show(p, out, linear, "valuetostring"_sym, param_object_parameter_valuetostring);
}

const char* param_object_parameter_editstring_get(param_object* p, char** out, double linear) {
    return show(p, out, linear, "valuetoeditstring"_sym, param_object_parameter_valuetoeditstring);
}

static double read(param_object* p, const char* text, symbol* selector,
                   long (*standard)(param_object*, double*, const char*)) {
    // The result code of the standard conversion is dropped, so an edit text that can't be read
    // comes back as 0.
    double value = 0;
    if (!p || !p->owner || !text)
        return 0;
    if (const method own = zgetfn(p->owner, selector))
        ((read_own)own)(p->owner, &value, text);
    else
        standard(p, &value, text);
    return value;
}

double param_object_parameter_value_get(param_object* p, const char* text) {
    return read(p, text, "stringtovalue"_sym, param_object_parameter_stringtovalue);
}

double param_object_parameter_value_get_editstring(param_object* p, const char* text) {
    return read(p, text, "editstringtovalue"_sym, param_object_parameter_editstringtovalue);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
