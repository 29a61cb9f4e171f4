// Times as people write them, and their conversions.

#include "kernel/object/symbol_literal.h"
#include "system/transport/transport.h"
#include "zub/atom.h"
#include "zub/atomlist.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>

// Conversions. Ticks and milliseconds go by 480 ticks in a quarter note, whatever the resolution.

constexpr double quarter = 480;

// A tempo of 120 makes 500 ms one quarter, so 480 ticks; itm_tickstoms goes back the same way.
double itm_mstoticks(itm* x, double ms) {
    if (!x)
        return 0;
    return ms * itm_gettempo(x) / 60000 * quarter;
}

double itm_tickstoms(itm* x, double ticks) {
    if (!x)
        return 0;
    return ticks / quarter * 60000 / itm_gettempo(x);
}

double itm_mstosamps(itm* x, double ms) {
    if (!x)
        return 0;
    return itm_getsr(x) * ms * 0.001;
}

double itm_sampstoms(itm* x, double samples) {
    if (!x)
        return 0;
    return samples / (itm_getsr(x) * 0.001);
}

double itm_tickstosamps(itm* x, double ticks) {
    if (!x)
        return 0;
    // At tempo 0 the division below would turn 0 ticks into NaN.
    if (ticks == 0)
        return 0;
    // Goes by g_itm_resolution, not by quarter: at 480, tempo 120 passes 0.96 ticks a ms, so 480
    // ticks last 500 ms, or 24000 samples at 48000 a second.
    return std::trunc(itm_getsr(x)) * ticks / (itm_gettempo(x) * g_itm_resolution / 60000) / 1000;
}

// Units.

static bool is_barbeatunits(const symbol* unit) {
    return unit == "bars.beats.units"_sym || unit == "bbu"_sym;
}

long itm_isunitfixed(symbol* unit) {
    // A fixed unit lasts the same at whatever tempo, and its value is kept in ms; the values of
    // other units are kept in ticks.
    return unit == "ms"_sym || unit == "hh:mm:ss"_sym || unit == "hz"_sym || unit == "samples"_sym;
}

static bool is_unit(symbol* name) {
    return itm_isunitfixed(name) || is_barbeatunits(name) || name == "ticks"_sym ||
           name == "notevalues"_sym;
}

// Note values, from short to long.

static const struct {
    // note_from relies on the order. Ticks are for 480 to a quarter, with a dotted note at 3/2 and
    // a triplet at 2/3 of the plain one, cut to a whole number: 128nd is 22.5 cut to 22.
    long ticks;
    const char* name;
} s_notes[] = {
    {15, "128n"},  {22, "128nd"}, {30, "64n"},  {40, "32nt"},  {45, "64nd"},  {60, "32n"},
    {80, "16nt"},  {90, "32nd"},  {120, "16n"}, {160, "8nt"},  {180, "16nd"}, {240, "8n"},
    {320, "4nt"},  {360, "8nd"},  {480, "4n"},  {640, "2nt"},  {720, "4nd"},  {960, "2n"},
    {1280, "1nt"}, {1440, "2nd"}, {1920, "1n"}, {2880, "1nd"},
};

// 0: there is none of that name.
static double note_ticks(const char* name) {
    for (const auto& note : s_notes)
        if (!strcmp(note.name, name))
            return (double)note.ticks * g_itm_resolution / quarter;
    return 0;
}

// The shortest that lasts as long, or null.
static const auto* note_from(double ticks) {
    // Rounds up to the next entry: 200 gives 8n at 240, and 0 or less gives 128n. From 2881 on
    // there is none.
    const auto* const found = std::find_if(std::begin(s_notes), std::end(s_notes), [=](auto& note) {
        return (double)note.ticks >= std::trunc(ticks);
    });
    return found == std::end(s_notes) ? nullptr : found;
}

// Reading.

namespace {
// One call of itm_parse: its input and the places its results go. A reading sets either ticks or
// ms, and the other stays 0 as itm_parse left it. The functions return 0 or an error code, so that
// they can hand each other's on.
struct Reading {
    itm* x;
    long flags;
    double *ticks, *ms;
    symbol** unit;
    itm_barbeatunits* record;
    char* filled;

    bool ticksonly() const { return flags & TIME_TICKSONLY; }
    bool fixedonly() const { return flags & TIME_FIXEDONLY; }
    long position() const { return flags & TIME_POSITION; }

    long give_ticks(double value, symbol* in) const {
        *ticks = value;
        *unit = in;
        return 0;
    }
    long give_ms(double value, symbol* in) const {
        *ms = value;
        *unit = in;
        return 0;
    }
    // In a fixed unit, unless only ticks will do.
    long give_fixed(double value, symbol* in) const {
        return ticksonly() ? give_ticks(itm_mstoticks(x, value), "ticks"_sym) : give_ms(value, in);
    }
    // From ticks to a record; the fraction of a unit is dropped in the cast.
    void fill_record(double value) const {
        long bars, beats;
        double units;
        itm_tickstobarbeatunits(x, value, &bars, &beats, &units, position());
        *record = {bars, beats, (int64_t)units};
        *filled = 1;
    }
    // The other way: keeps what was written and gives its ticks. The record is marked as filled,
    // so that the caller can work the ticks out again under another signature.
    double from_record(long bars, long beats, long units) const {
        double value;
        *record = {bars, beats, units};
        *filled = 1;
        itm_barbeatunitstoticks(x, bars, beats, (double)units, &value, position());
        return value;
    }

    long number(double v, symbol* in) const;
    long name(const char* text, symbol* in) const;
    long list(long argc, const atom* argv, symbol* in) const;
    long all(long argc, const atom* argv) const;
};
} // namespace

long Reading::number(double v, symbol* in) const {
    if (in == "ms"_sym || in == "hh:mm:ss"_sym)
        return give_fixed(v, in);
    // 2 hz is a period of 500 ms, and 0 stays 0 rather than dividing.
    if (in == "hz"_sym)
        return give_fixed(v == 0 ? 0 : 1000 / v, in);
    if (in == "samples"_sym)
        return give_fixed(itm_sampstoms(x, v), in);
    if (in == "ticks"_sym)
        return fixedonly() ? give_ms(itm_tickstoms(x, v), "ms"_sym) : give_ticks(v, in);
    if (fixedonly())
        return give_ms(v, "ms"_sym);
    if (in == "notevalues"_sym) {
        // Moves to the next note length up, as 200 to 240; a number beyond the longest note gives
        // 0.
        const auto* const note = note_from(v);
        return give_ticks(note ? (double)note->ticks : 0, in);
    }
    fill_record(v);
    return give_ticks(v, in);
}

// Numbers and what parts them, as in "1:30". False when there is anything else.
static bool read_numbers(const char* text, std::string_view separators, long* numbers) {
    // Numbers not reached keep the caller's zeros, so "1:30" leaves two of four at 0. Where strtol
    // stops at its start there is no number, as after the colon in "1:", and the answer is false.
    // The array needs one place more than there are separators.
    for (size_t i = 0;; ++i) {
        char* end = nullptr;
        numbers[i] = strtol(text, &end, 10);
        if (end == text || !*end)
            return end != text;
        if (i == separators.size() || *end != separators[i])
            return false;
        text = end + 1;
    }
}

// "4n", "1:30" (hours and minutes) and "1.2.0".
long Reading::name(const char* text, symbol* in) const {
    double value;
    symbol* found;
    long v[4] = {};
    // The colon is looked for before the point, since a time of day can hold both, as in
    // 0:0:1.250.
    if (strchr(text, 'n')) {
        value = note_ticks(text);
        if (value == 0)
            return KERR_GENERIC;
        found = "notevalues"_sym;
    } else if (strchr(text, ':')) {
        if (!read_numbers(text, "::.", v))
            return KERR_GENERIC;
        value = (double)v[0] * 3600000 + (double)v[1] * 60000 + (double)v[2] * 1000 + (double)v[3];
        found = "hh:mm:ss"_sym;
    } else if (strchr(text, '.')) {
        if (!read_numbers(text, "..", v))
            return KERR_GENERIC;
        value = from_record(v[0], v[1], v[2]);
        found = "bbu"_sym;
    } else {
        return KERR_GENERIC;
    }
    symbol* const now = in ? in : found;
    const bool fixed = now == "hh:mm:ss"_sym, clock = found == "hh:mm:ss"_sym;
    // value is in ms after a colon, else in ticks. It is brought here to the side of now, where
    // just hh:mm:ss counts as ms; the other fixed units go through ticks and are converted when
    // they are given out.
    if (clock != fixed)
        value = clock ? itm_mstoticks(x, value) : itm_tickstoms(x, value);
    if (fixedonly())
        return fixed ? give_ms(value, now) : give_ms(itm_tickstoms(x, value), "ms"_sym);
    if (ticksonly() && fixed)
        return give_ticks(itm_mstoticks(x, value), "ticks"_sym);
    if (!ticksonly() && itm_isunitfixed(now))
        return give_ms(fixed ? value : itm_tickstoms(x, value), now);
    // Counts the record from the ticks, which also serves texts such as 4n that came without one.
    if (is_barbeatunits(now))
        fill_record(value);
    return give_ticks(value, now);
}

// Minutes and seconds, hours before and milliseconds behind; or beats and units, with bars before.
long Reading::list(long argc, const atom* argv, symbol* in) const {
    long v[4] = {};
    const long count = std::min(argc, 4l);
    for (long i = 0; i < count; ++i) {
        if (argv[i].type != ATYPE_LONG && argv[i].type != ATYPE_FLOAT)
            return KERR_GENERIC;
        v[i] = atom_getlong(argv + i);
    }
    // Two numbers leave out the first: 1 30 is one minute and 30 seconds, 90000 ms, while the text
    // 1:30 is hours and minutes.
    if (count == 2) {
        v[2] = v[1];
        v[1] = v[0];
        v[0] = 0;
    }
    if (fixedonly() || (in && itm_isunitfixed(in)))
        return give_ms((double)v[0] * 3600000 + (double)v[1] * 60000 + (double)v[2] * 1000 +
                           (double)v[3],
                       in && itm_isunitfixed(in) ? in : "hh:mm:ss"_sym);
    return give_ticks(from_record(v[0], v[1], v[2]), in ? in : "bars.beats.units"_sym);
}

long Reading::all(long argc, const atom* argv) const {
    if (argc < 1)
        return KERR_GENERIC;
    if (argc == 1) {
        if (argv->type == ATYPE_SYM)
            return name(argv->value.as_sym->name, nullptr);
        const double v = atom_getfloat(argv);
        return ticksonly() ? give_ticks(v, "ticks"_sym) : give_ms(v, "ms"_sym);
    }
    const atom& last = argv[argc - 1];
    // A last symbol that is no unit stays in the list, which refuses symbols.
    symbol* const in =
        last.type == ATYPE_SYM && is_unit(last.value.as_sym) ? last.value.as_sym : nullptr;
    if (!in)
        return list(argc, argv, nullptr);
    if (argv->type != ATYPE_SYM)
        return argc == 2 ? number(atom_getfloat(argv), in) : list(argc - 1, argv, in);
    if (const long code = name(argv->value.as_sym->name, in))
        return code;
    // name has given the value in ticks when no other kind will do, so the unit must say so.
    if (itm_isunitfixed(in)) {
        *unit = ticksonly() ? "ticks"_sym : in;
    } else if (*unit != in) {
        *unit = in;
        if (is_barbeatunits(in))
            fill_record(*ticks);
    }
    return 0;
}

long itm_parse(itm* x, long argc, const atom* argv, long flags, double* ticks, double* ms,
               symbol** unit, itm_barbeatunits* record, char* filled) {
    if (!x)
        return KERR_GENERIC;
    *ticks = *ms = 0;
    *filled = 0;
    const long code = Reading{x, flags, ticks, ms, unit, record, filled}.all(argc, argv);
    // A negative value is raised to 0, not refused; NaN passes through std::max and is left to the
    // caller.
    if (flags & TIME_POSITIVE) {
        *ticks = std::max(*ticks, 0.0);
        *ms = std::max(*ms, 0.0);
    }
    return code;
}

// Writing.

long itm_format(itm* x, long flags, symbol* unit, long* argc, atom** argv, double ms,
                double ticks) {
    if (!x)
        return KERR_GENERIC;
    // Room for the longest case: four numbers of hh:mm:ss and the unit.
    atom values[5];
    long count = 1;
    if (unit == "hh:mm:ss"_sym) {
        // 5400000 is written as 1 30 0 0; a fraction of a millisecond is dropped.
        const long all = (long)ms;
        count = 4;
        atom_setlong(values, all / 3600000);
        atom_setlong(values + 1, all % 3600000 / 60000);
        atom_setlong(values + 2, all % 60000 / 1000);
        atom_setlong(values + 3, all % 1000);
    } else if (is_barbeatunits(unit)) {
        long bars, beats;
        double units;
        itm_tickstobarbeatunits(x, ticks, &bars, &beats, &units, flags & TIME_POSITION);
        count = 3;
        atom_setlong(values, bars);
        atom_setlong(values + 1, beats);
        atom_setlong(values + 2, (long)units);
    } else if (unit == "notevalues"_sym) {
        // Stays 0 for ticks longer than the longest note.
        atom_setfloat(values, 0);
        if (const auto* const note = note_from(ticks))
            atom_setsym(values, gensym(note->name));
    } else {
        // A unit not named here is written in ms.
        atom_setfloat(values, unit == "ticks"_sym     ? ticks
                              : unit == "hz"_sym      ? (ms == 0 ? 0 : 1000 / ms)
                              : unit == "samples"_sym ? itm_mstosamps(x, ms)
                                                      : ms);
    }
    if (!(flags & TIME_NOUNIT))
        atom_setsym(values + count++, unit);
    char made;
    if (const long code = atom_alloc_array(count, argc, argv, &made))
        return code;
    std::copy_n(values, count, *argv);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
