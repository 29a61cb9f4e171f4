// The style sheets inside a vector drawing: selectors by element, class, id and by what they lie
// in.
#pragma once

#include <juce_core/juce_core.h>

#include <map>
#include <vector>

class SvgStyles {
public:
    explicit SvgStyles(const juce::XmlElement& root);

    // Writes what the sheets and its "style" say about an element into the attributes of `result`.
    void apply(const juce::XmlElement& element, juce::XmlElement& result) const;

    const juce::XmlElement* parentOf(const juce::XmlElement& element) const;

private:
    struct Step { // one element on the way that a selector describes
        juce::String tag, id;
        juce::StringArray classes;
        bool directly = false; // the next step is a child, not just somewhere inside
    };
    struct Value {
        juce::String name, value;
        bool important;
    };
    struct Rule {
        std::vector<Step> steps;
        int weight;
        std::vector<Value> values;
    };

    std::map<const juce::XmlElement*, const juce::XmlElement*> parents;
    std::vector<Rule> rules; // the weaker ones first

    void findSheets(const juce::XmlElement& element, juce::String& sheets);
    void addRule(const juce::String& selector, const std::vector<Value>& values);
    static std::vector<Value> valuesOf(const juce::String& declarations);
    static bool fits(const Step& step, const juce::XmlElement& element);
    bool fits(const Rule& rule, const juce::XmlElement& element) const;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
