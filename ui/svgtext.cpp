/*
 * Lays out the text of a drawing by measuring it. SvgFont holds what an element inherits, and
 * change() lays over it what the element says itself. SvgText keeps a place that moves on with the
 * text: move() sets or shifts it, add() makes a "tspan" there and remembers it, and endLine()
 * gives the remembered parts their "x", as only then the length of the line is known. So endLine()
 * must follow the last add(), while those elements still exist.
 */
#include "ui/svgtext.h"

#include "graphics/fonts.h"

#include <cstring>
#include <string>

using juce::String;
using juce::XmlElement;

// The first family of a list that is there, or one with the same measures.
static String find_family(const String& list) {
    static constexpr struct {
        const char *name, *family;
    } substitutes[] = {
        {"sans-serif", "Liberation Sans"},       {"Helvetica", "Liberation Sans"},
        {"Helvetica Neue", "Liberation Sans"},   {"ArialMT", "Liberation Sans"},
        {"serif", "Liberation Serif"},           {"Times", "Liberation Serif"},
        {"Times New Roman", "Liberation Serif"}, {"monospace", "Liberation Mono"},
        {"Courier New", "Liberation Mono"},
    };
    for (const String& each : juce::StringArray::fromTokens(list, ",", "\"'")) {
        const String name = each.trim().unquoted().trim();
        String family = substitute(name);
        // The table goes before what substitute() gives. A family that isn't installed leads to
        // the next name of the list; when none is, the empty result makes add() take the usual
        // font.
        for (const auto& other : substitutes)
            if (name.equalsIgnoreCase(other.name))
                family = other.family;
        if (!juce::Font::findAllTypefaceStyles(family).isEmpty())
            return family;
    }
    return {};
}

// A number without a known unit counts as pixels, of which 96 make an inch: "12pt" is 12 * 96 / 72
// = 16. "em", "ex" and "%" go by the current size, so in change() a font size is relative to the
// inherited one.
float SvgFont::lengthOf(const String& text) const {
    const float number = text.getFloatValue();
    const struct {
        const char* unit;
        float length;
    } units[] = {{"em", size},       {"ex", size / 2},   {"%", size / 100}, {"pt", 96 / 72.f},
                 {"mm", 96 / 25.4f}, {"cm", 96 / 2.54f}, {"pc", 16},        {"in", 96}};
    for (const auto& each : units)
        if (text.trimEnd().endsWithIgnoreCase(each.unit))
            return number * each.length;
    return number;
}

void SvgFont::change(const XmlElement& element) {
    const auto said = [&](const char* name) { return element.getStringAttribute(name).trim(); };
    if (const String families = said("font-family"); families.isNotEmpty())
        family = find_family(families);
    if (const float wanted = lengthOf(said("font-size")); wanted > 0 && wanted < 10000)
        size = wanted;
    if (const String weight = said("font-weight"); weight.isNotEmpty())
        bold = weight.startsWithIgnoreCase("bold") || weight.getIntValue() >= 600;
    if (const String style = said("font-style"); style.isNotEmpty())
        slanted = style.startsWithIgnoreCase("italic") || style.startsWithIgnoreCase("oblique");
    if (const String way = said("text-anchor"); way.isNotEmpty())
        anchor = way == "middle" ? 0.5f : way == "end" ? 1 : 0;
    if (const String line = said("dominant-baseline"); line.isNotEmpty())
        baseline = line == "middle"    ? 0.25f
                   : line == "central" ? 0.35f
                   : line == "hanging" ? 0.75f
                                       : 0;
    if (const String spaces = said("xml:space") + said("white-space"); spaces.isNotEmpty())
        keepsspaces = spaces.startsWith("pre");
}

void SvgText::move(const XmlElement& element, const SvgFont& font) {
    const String x = element.getStringAttribute("x"), y = element.getStringAttribute("y");
    // A given "x" or "y" begins a line with an alignment of its own; the one that is missing stays
    // where the text had got to. Of numbers with spaces between them the first is used.
    if (x.isNotEmpty() || y.isNotEmpty()) {
        endLine();
        place = {x.isEmpty() ? place.x : font.lengthOf(x.upToFirstOccurrenceOf(" ", false, false)),
                 y.isEmpty() ? place.y : font.lengthOf(y.upToFirstOccurrenceOf(" ", false, false))};
    }
    place += {font.lengthOf(element.getStringAttribute("dx")),
              font.lengthOf(element.getStringAttribute("dy"))};
}

void SvgText::add(const String& text, const SvgFont& font, XmlElement& into) {
    std::string bytes;
    // `spaced` lives on between calls, so "a " followed by " b" shows one space.
    for (const char* at = text.toRawUTF8(); *at; ++at) {
        const bool space = strchr(" \t\n\r", *at);
        if (!space)
            bytes += *at;
        else if (!spaced || font.keepsspaces)
            bytes += ' ';
        spaced = space;
    }
    const String seen = String::fromUTF8(bytes.c_str());
    if (seen.isEmpty())
        return;
    // withPointHeight() because drawings give the em size, while the plain height of a juce::Font
    // spans ascent and descent.
    const juce::Font face =
        juce::Font(font.family.isEmpty() ? juce::Font::getDefaultSansSerifFontName() : font.family,
                   font.size, (font.bold ? 1 : 0) | (font.slanted ? 2 : 0))
            .withPointHeight(font.size);
    const auto width = [&](const String& part) {
        const std::lock_guard hold(text_mutex());
        return part.isEmpty() ? 0 : face.getStringWidthFloat(part);
    };
    const float whole = width(seen);
    if (const String word = seen.trim(); word.isNotEmpty()) {
        // Leading spaces move the word instead of being written: with 50 in all and 45 without
        // them, it begins 5 further on.
        const float left = place.x + whole - width(seen.trimStart());
        XmlElement* const part = into.createNewChildElement("tspan");
        part->setAttribute("y", place.y + font.baseline * font.size);
        part->setAttribute("font-family", face.getTypefaceName());
        part->setAttribute("font-size", font.size);
        part->setAttribute("font-weight", font.bold ? "bold" : "normal");
        part->setAttribute("font-style", font.slanted ? "italic" : "normal");
        part->setAttribute("text-anchor", "start");
        part->addTextElement(word);
        if (parts.empty()) {
            start = place.x;
            anchor = font.anchor;
        }
        parts.emplace_back(part, left);
        // Spaces at the end don't count, or they would push a centred line aside.
        end = place.x + width(seen.trimEnd());
    }
    place.x += whole;
}

void SvgText::endLine() {
    // With an anchor of 0.5, a line from 100 to 180 moves 40 to the left, so a part at 100 gets
    // 60.
    for (const auto& [part, left] : parts)
        part->setAttribute("x", left - anchor * (end - start));
    parts.clear();
    spaced = true;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
