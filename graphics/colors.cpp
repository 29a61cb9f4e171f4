// Colours as atoms and as attributes, and the old palette of box colours.

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/jcolor.h"
#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <vector>

// Turns colours between three forms: atoms for attributes, `_jrgba` with doubles, and
// `juce::Colour`. Functions that leave the arithmetic to JUCE go there and back, so their results
// are rounded to its 8 bits per channel. The attribute functions build on the two atom converters
// at the top. The palette stands apart, with 16 bits per channel: `boxcolor_init` fills the user's
// copy from the preferences, `boxcolor_setcolor` changes and may store it, and the lookups by
// index or value read it, except for `set_jrgba_from_boxcolor_index`, which reads the fixed first
// palette.
void atoms_to_jrgba(long count, const atom* atoms, _jrgba* color) {
    if (!color)
        return;
    // What the atoms leave out keeps these values: two atoms 0.2 and 0.4 give {0.2, 0.4, 0, 1},
    // and none at all give opaque black.
    double parts[4] = {0, 0, 0, 1};
    for (long i = 0; atoms && i < std::min(count, 4L); ++i)
        parts[i] = atom_getfloat(atoms + i);
    *color = {parts[0], parts[1], parts[2], parts[3]};
}

// Writes four atoms whatever the colour, so the caller needs room for four. Values go over as they
// are, not limited to 0 to 1.
void jrgba_to_atoms(const _jrgba* color, atom* atoms) {
    if (!color || !atoms)
        return;
    atom_setfloat(atoms, color->red);
    atom_setfloat(atoms + 1, color->green);
    atom_setfloat(atoms + 2, color->blue);
    atom_setfloat(atoms + 3, color->alpha);
}

// Returns 1 for equal colours, not 0 as `strcmp` would. The match is exact, without tolerance, and
// a null on either side counts as unequal.
long jrgba_compare(const _jrgba* a, const _jrgba* b) {
    return a && b && a->red == b->red && a->green == b->green && a->blue == b->blue &&
           a->alpha == b->alpha;
}

void jrgba_set(_jrgba* color, double red, double green, double blue, double alpha) {
    if (color)
        *color = {red, green, blue, alpha};
}

void jrgba_copy(_jrgba* to, const _jrgba* from) {
    if (to && from)
        *to = *from;
}

// `result` and `color` may be the same record, since the new colour is complete before it is
// assigned. `jgraphics_jrgba_set_brightness` relies on that here and in the darker variant.
void jgraphics_jrgba_brighter(_jrgba* result, const _jrgba* color, double amount) {
    if (result && color)
        *result = jrgba_from_juce_color(juce_color_from_jrgba(*color).brighter((float)amount));
}

void jgraphics_jrgba_darker(_jrgba* result, const _jrgba* color, double amount) {
    if (result && color)
        *result = jrgba_from_juce_color(juce_color_from_jrgba(*color).darker((float)amount));
}

// JUCE lays black over a bright colour or white over a dark one and takes the amount as the
// opacity of that layer, hence the limit to 0 to 1.
void jgraphics_jrgba_contrasting(_jrgba* result, const _jrgba* color, double amount) {
    if (result && color)
        *result = jrgba_from_juce_color(
            juce_color_from_jrgba(*color).contrasting((float)std::clamp(amount, 0.0, 1.0)));
}

void jgraphics_jrgba_contrastwith(_jrgba* result, const _jrgba* color, const _jrgba* other) {
    if (result && color && other)
        *result = jrgba_from_juce_color(juce::Colour::contrasting(juce_color_from_jrgba(*color),
                                                                  juce_color_from_jrgba(*other)));
}

// The sign picks the direction, because JUCE expects amounts of 0 or more in both functions. With
// -1, `darker` gets 1 and halves red, green and blue.
void jgraphics_jrgba_set_brightness(_jrgba* color, double amount) {
    if (amount < 0)
        jgraphics_jrgba_darker(color, color, -amount);
    else
        jgraphics_jrgba_brighter(color, color, amount);
}

void jgraphics_jrgba_interpolate(_jrgba* result, const _jrgba* from, const _jrgba* to,
                                 double proportion) {
    if (!result || !from || !to)
        return;
    // Limiting the proportion keeps the result between the two colours. From 0.2 to 0.6 at 0.25
    // gives 0.2 + 0.4 * 0.25 = 0.3, in doubles without JUCE's rounding.
    const double p = std::clamp(proportion, 0.0, 1.0);
    const auto mix = [p](double a, double b) { return a + (b - a) * p; };
    *result = {mix(from->red, to->red), mix(from->green, to->green), mix(from->blue, to->blue),
               mix(from->alpha, to->alpha)};
}

void jgraphics_jrgba_overlay(_jrgba* result, const _jrgba* below, const _jrgba* above) {
    if (result && below && above)
        *result = jrgba_from_juce_color(
            juce_color_from_jrgba(*below).overlaidWith(juce_color_from_jrgba(*above)));
}

void jgraphics_jrgba_fromhsb(_jrgba* result, double hue, double saturation, double brightness,
                             double alpha) {
    if (result)
        *result = jrgba_from_juce_color(
            juce::Colour::fromHSV((float)hue, (float)saturation, (float)brightness, (float)alpha));
}

void jgraphics_jrgba_gethsb(const _jrgba* color, double* hue, double* saturation,
                            double* brightness) {
    // These zeros are the answer when there is no colour. Each of the three outputs may be left
    // out.
    float h = 0, s = 0, b = 0;
    if (color)
        juce_color_from_jrgba(*color).getHSB(h, s, b);
    if (hue)
        *hue = h;
    if (saturation)
        *saturation = s;
    if (brightness)
        *brightness = b;
}

// `std::clamp` would pass NaN through, so the test is written such that NaN fails it and becomes
// 0. Infinity becomes 1.
void jgraphics_clip_rgba(_jrgba* color) {
    if (color)
        for (double* part : {&color->red, &color->green, &color->blue, &color->alpha})
            *part = *part > 0 ? std::min(*part, 1.0) : 0; // also for what is no number
}

const char* jgraphics_jrgba_tohexstring(_jrgba color, long flags) {
    // Room for eight digits and the end mark. The text belongs to the thread and is overwritten by
    // its next call, so copy it to keep it.
    static thread_local char text[9];
    const uint32_t argb = juce_color_from_jrgba(color).getARGB();
    // Bit 0 of the flags puts alpha in front: opaque red is "FFFF0000" with it and "FF0000"
    // without.
    if (flags & 1)
        std::snprintf(text, sizeof text, "%08X", argb);
    else
        std::snprintf(text, sizeof text, "%06X", argb & 0xffffff);
    return text;
}

void jcolor_getjucecolor(symbol* name, juce::Colour* color) {
    _jrgba found;
    if (name && color && !jcolor_getcolor(name, &found, nullptr))
        *color = juce_color_from_jrgba(found);
}

long jgraphics_attr_setrgba(void* x, void* attribute, long count, atom* atoms) {
    // The attribute answers this message with a function, which is then called with the object,
    // the attribute and the atoms.
    auto store = attribute ? (method)object_method(attribute, "set_default"_sym) : nullptr;
    if (!x || !store)
        return KERR_INVALID_PTR;
    _jrgba color;
    atoms_to_jrgba(count, atoms, &color);
    // Four atoms are handed on even if fewer came in, with the gaps filled by `atoms_to_jrgba`.
    atom all[4];
    jrgba_to_atoms(&color, all);
    return (long)store(x, attribute, 4L, all);
}

// For an attribute that stands in for another: the colour goes to the one named by its "alias".
// Parts come as 0 to 255, so 255 0 51 is stored as 1, 0, 0.2, with alpha 1.
long jgraphics_attr_setrgb_alias(void* x, void* attribute, long count, atom* atoms) {
    symbol* const name = x && attribute ? object_attr_getsym(attribute, "alias"_sym) : ps_;
    if (!name || name == ps_)
        return KERR_GENERIC;
    double parts[3]{};
    for (long i = 0; i < std::min(count, 3L); ++i)
        parts[i] = std::clamp(atom_getfloat(atoms + i) / 255.0, 0.0, 1.0);
    const _jrgba color{parts[0], parts[1], parts[2], 1};
    return object_attr_setjrgba(x, name, &color);
}

long object_attr_getjrgba(void* x, symbol* name, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    if (!x || !name || !color)
        return KERR_GENERIC;
    if (long result = object_attr_getvalueof(x, name, &count, &atoms))
        return result;
    if (count > 0)
        atoms_to_jrgba(count, atoms, color);
    // The atoms were made for this call and are released here, after the conversion has read them.
    // An empty value leaves `color` untouched and is reported as an error.
    sysmem_freeptr(atoms);
    return count > 0 ? KERR_NONE : KERR_GENERIC;
}

long object_attr_setjrgba(void* x, symbol* name, const _jrgba* color) {
    if (!x || !name || !color)
        return KERR_GENERIC;
    atom atoms[4];
    jrgba_to_atoms(color, atoms);
    return object_attr_setvalueof(x, name, 4, atoms);
}

// The palette.

using rgb16 = std::array<uint16_t, 3>;

// Multiplying by 257 repeats the byte in both halves, so 255 becomes exactly 65535 and 204 (0xCC)
// becomes 52428 (0xCCCC).
static constexpr rgb16 color(int red, int green, int blue) {
    return {uint16_t(red * 257), uint16_t(green * 257), uint16_t(blue * 257)};
}

static constexpr std::array<rgb16, 16> s_first_palette = {
    color(255, 255, 255), color(204, 156, 97),  color(255, 189, 156), color(204, 140, 140),
    color(255, 156, 156), color(255, 227, 23),  color(40, 204, 140),  color(74, 156, 97),
    color(97, 156, 156),  color(156, 179, 255), color(194, 181, 207), color(153, 153, 255),
    color(102, 102, 204), color(153, 102, 153), color(255, 92, 174),  color(255, 138, 215),
};
static std::array<rgb16, 16> s_palette = s_first_palette; // as the user changed it

// Here the index counts from 1, while the functions on the user's palette count from 0. Anything
// outside 1 to 16 gives the first entry, white. 52428 / 65535 comes out as 0.8.
void set_jrgba_from_boxcolor_index(long index, _jrgba* out) {
    const rgb16& rgb = s_first_palette[index >= 1 && index <= 16 ? index - 1 : 0];
    *out = {rgb[0] / 65535.0, rgb[1] / 65535.0, rgb[2] / 65535.0, 1};
}

void boxcolor_init() {
    // Reset first, so that missing preferences or a list of the wrong length leave the first
    // palette in force.
    s_palette = s_first_palette;
    _dictionary* const preferences = simpleprefs_dictionary();
    long count = 0;
    atom* atoms = nullptr;
    if (!preferences || dictionary_getatoms(preferences, "boxcolors"_sym, &count, &atoms) ||
        count != 3 * (long)s_palette.size())
        return;
    // The 48 numbers lie colour by colour, red, green, blue, as `boxcolor_setcolor` writes them.
    // Limiting them before the cast keeps 70000 from wrapping round to 4464.
    for (rgb16& color : s_palette)
        for (uint16_t& part : color)
            part = (uint16_t)std::clamp(atom_getlong(atoms++), 0L, 65535L);
}

// Entry 0 can't be changed. Without `save`, or without preferences, the change lasts only in
// memory.
void boxcolor_setcolor(long index, const uint16_t* rgb, long save) {
    if (!rgb || index < 1 || index > 15)
        return;
    std::copy_n(rgb, 3, s_palette[index].begin());
    _dictionary* const preferences = save ? simpleprefs_dictionary() : nullptr;
    if (!preferences)
        return;
    // The whole palette is written, not just the changed colour, because `boxcolor_init` accepts
    // nothing but a full list.
    std::vector<atom> atoms;
    for (const rgb16& color : s_palette)
        for (const uint16_t part : color)
            atom_setlong(&atoms.emplace_back(), part);
    dictionary_appendatoms(preferences, "boxcolors"_sym, (long)atoms.size(), atoms.data());
}

// Needs an exact match in all three parts. Where two entries hold the same colour the lower index
// wins; -1 means none.
long boxcolor_rgb2index(const uint16_t* rgb) {
    for (long i = 0; rgb && i < 16; ++i)
        if (std::equal(rgb, rgb + 3, s_palette[i].begin()))
            return i;
    return -1;
}

// An index out of range goes to the nearest end: -3 reads entry 0 and 20 reads entry 15.
void palette_getcolor(t_jgraphics*, long index, uint16_t* rgb) {
    if (rgb)
        std::copy_n(s_palette[std::clamp(index, 0L, 15L)].begin(), 3, rgb);
}

void box_getcolor(void*, long index, uint16_t* rgb) {
    post("box_getcolor: we need a simple way to do this.");
    palette_getcolor(nullptr, index, rgb);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
