/*
 * Reads the style sheets of a drawing once, then answers for single elements. The constructor
 * walks the tree, noting parents and joining the text of the sheets, cuts that text into rules and
 * sorts them by weight. apply() tests the rules against an element, climbing through the noted
 * parents, and writes what fits as attributes, so later writes win. Parents are known by address:
 * the tree must outlive this object, and apply() needs elements of that very tree, not copies.
 */
#include "ui/svgstyles.h"

#include <algorithm>

using juce::String;
using juce::StringArray;
using juce::XmlElement;

// What follows a block whose "{" is gone.
static String behind_block(const String& text) {
    // The brace that is gone already counts as one, so inner blocks are passed whole: of "a { } }
    // b" the text " b" is left. Without a closing brace nothing is left.
    int depth = 1;
    auto at = text.getCharPointer();
    while (depth && !at.isEmpty()) {
        const juce::juce_wchar next = at.getAndAdvance();
        depth += next == '{' ? 1 : next == '}' ? -1 : 0;
    }
    return at;
}

SvgStyles::SvgStyles(const XmlElement& root) {
    String sheets;
    findSheets(root, sheets);
    for (int start; (start = sheets.indexOf("/*")) >= 0;) {
        const int end = sheets.indexOf(start + 2, "*/");
        sheets =
            sheets.substring(0, start) + " " + (end < 0 ? String() : sheets.substring(end + 2));
    }
    while (sheets.containsChar('{')) {
        // "@import" and the like end before the next rule.
        const String selectors = sheets.upToFirstOccurrenceOf("{", false, false)
                                     .fromLastOccurrenceOf(";", false, false)
                                     .trim();
        sheets = sheets.fromFirstOccurrenceOf("{", false, false);
        if (selectors.startsWithChar('@')) { // fonts, and rules for printers or dark windows
            sheets = behind_block(sheets);
            continue;
        }
        const std::vector<Value> values = valuesOf(sheets.upToFirstOccurrenceOf("}", false, false));
        sheets = sheets.fromFirstOccurrenceOf("}", false, false);
        for (const String& selector : StringArray::fromTokens(selectors, ",", ""))
            addRule(selector.trim(), values);
    }
    // Rules of equal weight keep the order of the document, so the later one is written last by
    // apply() and wins.
    std::stable_sort(rules.begin(), rules.end(),
                     [](const Rule& a, const Rule& b) { return a.weight < b.weight; });
}

const XmlElement* SvgStyles::parentOf(const XmlElement& element) const {
    const auto found = parents.find(&element);
    return found == parents.end() ? nullptr : found->second;
}

void SvgStyles::findSheets(const XmlElement& element, String& sheets) {
    for (const XmlElement* child : element.getChildIterator()) {
        parents[child] = &element;
        if (child->hasTagNameIgnoringNamespace("style"))
            sheets += child->getAllSubText() + "\n";
        else
            findSheets(*child, sheets);
    }
}

std::vector<SvgStyles::Value> SvgStyles::valuesOf(const String& declarations) {
    std::vector<Value> values;
    // Quotes keep a ";" inside a string from splitting it; a piece without ":" has no value and is
    // dropped. "fill: red !important" becomes fill, red and true.
    for (const String& each : StringArray::fromTokens(declarations, ";", "\"'")) {
        const String name = each.upToFirstOccurrenceOf(":", false, false).trim().toLowerCase();
        const String value = each.fromFirstOccurrenceOf(":", false, false).trim();
        const bool important = value.endsWithIgnoreCase("!important");
        if (name.isNotEmpty() && value.isNotEmpty() && !name.startsWithChar('-') &&
            name.containsOnly("abcdefghijklmnopqrstuvwxyz-"))
            values.push_back(
                {name, important ? value.dropLastCharacters(10).trim() : value, important});
    }
    return values;
}

void SvgStyles::addRule(const String& selector, const std::vector<Value>& values) {
    // Others, as ":hover", are about what doesn't happen in a picture.
    if (selector.isEmpty() || selector.containsAnyOf("[]:+~@&()"))
        return;
    Rule rule{{}, 0, values};
    for (const String& word :
         StringArray::fromTokens(selector.replace(">", " > "), " \t\r\n", "")) {
        // The mark belongs to the step before it. "g.a > path" gives g with class a, marked, then
        // path, and weighs 1 + 100 + 1 = 102.
        if (word == ">" && !rule.steps.empty())
            rule.steps.back().directly = true;
        if (word.isEmpty() || word == ">")
            continue;
        Step step;
        for (int at = 0; at < word.length();) {
            const int next = word.substring(at + 1).indexOfAnyOf(".#");
            const int end = next < 0 ? word.length() : at + 1 + next;
            const String name = word.substring(at, end);
            if (name.startsWithChar('.')) {
                step.classes.add(name.substring(1));
                rule.weight += 100;
            } else if (name.startsWithChar('#')) {
                step.id = name.substring(1);
                rule.weight += 10000;
            } else if (name != "*") {
                step.tag = name;
                ++rule.weight;
            }
            at = end;
        }
        rule.steps.push_back(step);
    }
    // fits() reads the last step without asking, so a rule without steps must not get in.
    if (!rule.steps.empty())
        rules.push_back(rule);
}

bool SvgStyles::fits(const Step& step, const XmlElement& element) {
    if (step.tag.isNotEmpty() && element.getTagNameWithoutNamespace() != step.tag)
        return false;
    if (step.id.isNotEmpty() && element.getStringAttribute("id") != step.id)
        return false;
    if (step.classes.isEmpty())
        return true;
    const auto own = StringArray::fromTokens(element.getStringAttribute("class"), " \t\r\n", "");
    return std::all_of(step.classes.begin(), step.classes.end(),
                       [&](const String& name) { return own.contains(name); });
}

bool SvgStyles::fits(const Rule& rule, const XmlElement& element) const {
    // Goes from the last step, which is for the element itself, outwards. A step marked as direct
    // has to fit the next parent at once; otherwise parents that don't fit are passed over.
    // Running out of parents means no.
    auto step = rule.steps.rbegin();
    if (!fits(*step, element))
        return false;
    const XmlElement* outer = parentOf(element);
    for (++step; step != rule.steps.rend(); ++step) {
        while (outer && !step->directly && !fits(*step, *outer))
            outer = parentOf(*outer);
        if (!outer || !fits(*step, *outer))
            return false;
        outer = parentOf(*outer);
    }
    return true;
}

void SvgStyles::apply(const XmlElement& element, XmlElement& result) const {
    const std::vector<Value> own = valuesOf(element.getStringAttribute("style"));
    // Two rounds of overwriting give the order of strength: sheets, own style, important in
    // sheets, important in own style. Attributes that none of them mentions stay in `result` as
    // they were.
    for (const bool important : {false, true}) {
        const auto set = [&](const std::vector<Value>& values) {
            for (const Value& each : values)
                if (each.important == important)
                    result.setAttribute(each.name, each.value);
        };
        for (const Rule& rule : rules)
            if (fits(rule, element))
                set(rule.values);
        set(own);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
