// Fills of boxes: a colour or a gradient, as attributes and as dictionaries.
#include "graphics/context.h"
#include "kernel/attributes/attributevalue.h"
#include "kernel/object/symbol_literal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/fill.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/symbol.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <string>

// --- Dictionaries

static bool get_point(_dictionary* d, symbol* key, _pt* point) {
    // Two numbers are needed and further ones are ignored. On failure the point keeps its old
    // value.
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, key, &count, &atoms) || count < 2)
        return false;
    *point = {atom_getfloat(atoms), atom_getfloat(atoms + 1)};
    return true;
}

static void get_color(_dictionary* d, symbol* key, _jrgba* color) {
    long count = 0;
    atom* atoms = nullptr;
    // Three numbers do, without an alpha. With fewer, the colour stays as it was.
    if (!dictionary_getatoms(d, key, &count, &atoms) && count >= 3)
        atoms_to_jrgba(count, atoms, color);
}

// Changes only what the dictionary holds, so the fill must have its defaults before, as read_fill
// sees to.
void fillspec_fromdictionary(_fillspec* fill, _dictionary* d) {
    if (!fill || !d)
        return;
    symbol* type = nullptr;
    if (!dictionary_getsym(d, "type"_sym, &type))
        fill->gradient = type == "gradient"_sym;
    get_color(d, "color"_sym, &fill->color);
    get_color(d, "color1"_sym, &fill->color1);
    get_color(d, "color2"_sym, &fill->color2);
    dictionary_getfloat(d, "angle"_sym, &fill->angle);
    dictionary_getfloat(d, "proportion"_sym, &fill->proportion);
    // Both points are read even if one is missing, but they count only as a pair. Otherwise the
    // angle and the proportion place the gradient.
    const bool begins = get_point(d, "pt1"_sym, &fill->pt1);
    fill->explicitpoints = get_point(d, "pt2"_sym, &fill->pt2) && begins;
}

// Under each key with that prefix, but for the colour.
static void append(const _fillspec& fill, const std::string& prefix, _dictionary* d) {
    const auto key = [&prefix](const char* name) { return gensym((prefix + name).c_str()); };
    dictionary_appendsym(d, key("type"), fill.gradient ? "gradient"_sym : "color"_sym);
    // For a plain colour the type is all there is to add here, and append_color writes the colour
    // itself.
    if (!fill.gradient)
        return;
    atom atoms[4];
    jrgba_to_atoms(&fill.color1, atoms);
    dictionary_appendatoms(d, key("color1"), 4, atoms);
    jrgba_to_atoms(&fill.color2, atoms);
    dictionary_appendatoms(d, key("color2"), 4, atoms);
    dictionary_appendfloat(d, key("angle"), fill.angle);
    dictionary_appendfloat(d, key("proportion"), fill.proportion);
    // Without these keys, a reader of the dictionary goes by the angle again.
    if (!fill.explicitpoints)
        return;
    for (const auto& [name, point] : {std::pair("pt1", fill.pt1), {"pt2", fill.pt2}}) {
        atom_setfloat(atoms, point.x);
        atom_setfloat(atoms + 1, point.y);
        dictionary_appendatoms(d, key(name), 2, atoms);
    }
}

// Apart from append() because the key follows another pattern: "color" in a dictionary of its own,
// but the bare name of the attribute among other entries.
static void append_color(const _fillspec& fill, symbol* key, _dictionary* d) {
    atom atoms[4];
    jrgba_to_atoms(&fill.color, atoms);
    dictionary_appendatoms(d, key, 4, atoms);
}

void fillspec_setdictionary(const _fillspec* fill, _dictionary* d) {
    if (!fill || !d)
        return;
    append(*fill, "", d);
    append_color(*fill, "color"_sym, d);
}

void fill_appendtodictionary(const _fillspec* fill, symbol* name, _dictionary* d) {
    if (!fill || !name || !d)
        return;
    // For the name "bgfill" the colour goes under "bgfill" and the rest under "bgfill_type",
    // "bgfill_color1" and so on, the names that object_style_setfillattribute takes apart.
    append_color(*fill, name, d);
    append(*fill, std::string(name->name) + "_", d);
}

// --- Drawing

void jgraphics_filltype_from_fillspec(const _fillspec* fill, double x, double y, double width,
                                      double height, juce::FillType* result) {
    if (!fill || !result)
        return;
    if (!fill->gradient) {
        *result = juce::FillType(juce_color_from_jrgba(fill->color));
        return;
    }
    // Points are fractions of the box: 0, 0 is its top left corner and 1, 1 its bottom right one.
    _pt from = fill->pt1, to = fill->pt2;
    // The steps below divide by both sides, so a box without an area keeps pt1 and pt2.
    if (!fill->explicitpoints && width > 0 && height > 0) {
        const double angle = fill->angle * juce::MathConstants<double>::pi / 180;
        // Angles turn counter-clockwise from "left to right". The sine is negated because y grows
        // downwards.
        const double dx = std::cos(angle), dy = -std::sin(angle);
        // How far the box reaches in the direction of the gradient. For 100 by 50 at 90 degrees
        // this is 50. With a proportion of 1, half is 25, from becomes 0.5, 1 and to becomes 0.5,
        // 0: color1 is at the bottom edge and color2 at the top.
        const double all = std::fabs(width * dx) + std::fabs(height * dy);
        const double half = std::max(all * fill->proportion / 2, 1.0); // else there is one colour
        from = {0.5 - dx * half / width, 0.5 - dy * half / height};
        to = {0.5 + dx * half / width, 0.5 + dy * half / height};
    }
    *result = juce::FillType(
        juce::ColourGradient(juce_color_from_jrgba(fill->color1), (float)(x + from.x * width),
                             (float)(y + from.y * height), juce_color_from_jrgba(fill->color2),
                             (float)(x + to.x * width), (float)(y + to.y * height), false));
}

// --- Attributes

void class_attr_setfill(zubclass* c, const char* name) {
    // Marks the attribute as a fill by giving it an attribute "fill" of 1, which
    // object_attr_getfill reads.
    class_attr_addattr_parse(c, name, "fill", "long"_sym, 0, "1");
}

long object_attr_getfill(void* x, symbol* name) {
    void* const attribute = object_attr_get(x, name);
    return attribute && object_attr_getlong(attribute, "fill"_sym);
}

static long read_fill(void* x, symbol* name, _fillspec* fill) {
    const AttributeValue value(x, name);
    if (value.count == 0)
        return KERR_GENERIC;
    *fill = {};
    // Set before the dictionary is read, so that one without a "proportion" spreads its gradient
    // over the whole box.
    fill->proportion = 1;
    // Anything but a dictionary is taken as the numbers of a colour, and gradient stays 0 from the
    // reset above.
    if (void* const d = atom_getobjclass(value.atoms, "dictionary"_sym))
        fillspec_fromdictionary(fill, (_dictionary*)d);
    else
        atoms_to_jrgba(value.count, value.atoms, &fill->color);
    return KERR_NONE;
}

// A part has the attribute's name, "_" and its key, as in files.
long object_style_setfillattribute(void* x, symbol* name, long count, atom* atoms) {
    if (!x || !name || count < 1 || !atoms)
        return KERR_GENERIC;
    // An attribute that has the full name goes first, even if its name ends like a part.
    if (object_attr_get(x, name))
        return object_attr_setvalueof(x, name, count, atoms);
    static const std::set<std::string> parts{"type",       "color1", "color2", "angle",
                                             "proportion", "pt1",    "pt2"};
    const std::string text = name->name;
    // The last "_" counts: "my_fill_color1" gives the attribute "my_fill" and the key "color1".
    // Without any "_" the key is empty, which is no part, and the call fails below.
    const size_t end = text.rfind('_');
    const std::string key = end == text.npos ? "" : text.substr(end + 1);
    symbol* const attribute = gensym(text.substr(0, end).c_str());
    _fillspec fill;
    // read_fill comes last, so it only sees attributes that are marked as fills.
    if (!parts.count(key) || !object_attr_getfill(x, attribute) || read_fill(x, attribute, &fill))
        return KERR_GENERIC;
    const AttributeValue before(x, attribute);
    auto* const held = (_dictionary*)atom_getobjclass(before.atoms, "dictionary"_sym);
    // Works on a copy, so the held value stays whole if the new one is refused. The copy also
    // keeps a pt1 that waits for its pt2, which fillspec_setdictionary would not write.
    _dictionary* const d = held ? dictionary_clone(held) : dictionary_new(); // with a single point
    fill.gradient = 1; // whoever sets its parts wants to see them
    fillspec_setdictionary(&fill, d);
    // Comes after the whole fill is written, so the new part has the last word: setting the type
    // to "color" wins over the gradient chosen above.
    if (count == 1)
        dictionary_appendatom(d, gensym(key.c_str()), atoms);
    else
        dictionary_appendatoms(d, gensym(key.c_str()), count, atoms);
    atom value;
    atom_setobj(&value, d);
    const long result = object_attr_setvalueof(x, attribute, 1, &value);
    // The dictionary is still ours after the call, whether the attribute took the value or not.
    object_free(d);
    return result;
}

long jgraphics_attr_setfill_transformed(void* x, symbol* name, t_jgraphics* g, const _rect* rect,
                                        const jgraphics_matrix* m) {
    _fillspec fill;
    if (!g || !rect || read_fill(x, name, &fill))
        return KERR_GENERIC;
    juce::FillType type;
    jgraphics_filltype_from_fillspec(&fill, rect->x, rect->y, rect->width, rect->height, &type);
    if (m)
        type.transform = affine(*m);
    // The matrix m works first, in the coordinates of the rectangle, and then the transform that
    // the context has at this moment.
    g->now.source = type.transformed(g->now.transform);
    return KERR_NONE;
}

long jgraphics_attr_setfill(void* x, symbol* name, t_jgraphics* g, const _rect* rect) {
    return jgraphics_attr_setfill_transformed(x, name, g, rect, nullptr);
}

long jgraphics_attr_fillrect(void* x, symbol* name, t_jgraphics* g, const _rect* rect) {
    if (!g || !rect)
        return KERR_GENERIC;
    // The source is put back on failure, too, so a caller's own colour outlasts this call.
    const juce::FillType before = g->now.source;
    const long result = jgraphics_attr_setfill(x, name, g, rect);
    if (!result)
        jgraphics_rectangle_fill_fast(g, rect->x, rect->y, rect->width, rect->height);
    g->now.source = before;
    return result;
}

long object_attr_getfillcolor_atposition(void* x, symbol* name, double position, _jrgba* color) {
    _fillspec fill;
    if (!color || read_fill(x, name, &fill))
        return KERR_GENERIC;
    // The position matters for gradients only; a plain fill has the same colour everywhere.
    if (fill.gradient)
        jgraphics_jrgba_interpolate(color, &fill.color1, &fill.color2, position);
    else
        *color = fill.color;
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
