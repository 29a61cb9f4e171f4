/*
 * Turns a tree of components into lines of text that can be compared. shown_in walks down from a
 * window, has each visible component paint into a DrawingRecorder, keeps a record of those that
 * draw or say something, and then unites long runs of equal neighbours. drawing_of builds on it
 * and prints the recorded steps where the line had their sum, while layout_of gathers bounds alone
 * and paints nothing. The finders search visible components by class, by drawn text, or by hint
 * and name.
 */
#include "tests/painted/components.h"

#include "tests/painted/recorder.h"

#include <algorithm>
#include <cxxabi.h>
#include <memory>
#include <typeinfo>

// The template arguments go first, as they may hold colons of their own: "a::List<b::Item>"
// becomes "a::List" and then "List". The other way round, "Item>" would be left.
juce::String kind_of(const juce::Component& c) {
    int status = 0;
    // The demangler allocates its result with malloc, so free has to release it, not delete.
    const std::unique_ptr<char, decltype(&free)> name(
        abi::__cxa_demangle(typeid(c).name(), nullptr, nullptr, &status), free);
    const juce::String whole(name.get());
    const int arguments = whole.indexOfChar('<');
    return (arguments < 0 ? whole : whole.substring(0, arguments))
        .fromLastOccurrenceOf(":", false, false);
}

// What blinks, and what only lies behind a window.
static bool is_left_out(const juce::Component& c) {
    return dynamic_cast<const juce::CaretComponent*>(&c) || kind_of(c).contains("Shadow");
}

// The folder of this run has another name each time.
static void leave_out_folder(juce::String& text) {
    // Read once, at the first call. Unset, it is an empty string, and the text stays as it is.
    static const juce::String folder = getenv("PAINTED");
    if (folder.isNotEmpty())
        text = text.replace(folder, "...");
}

// Paints this component alone: its children aren't asked here, as add_shown and find_within come
// to each of them in turn. Places are counted from the component's own corner, since the recorder
// begins without a transform.
static DrawingRecorder drawn_by(juce::Component& c) {
    DrawingRecorder recorder(c.getLocalBounds());
    juce::Graphics g(recorder);
    // Origin, clip, fill and font that paint() leaves behind mustn't reach paintOverChildren().
    g.saveState();
    c.paint(g);
    g.restoreState();
    c.paintOverChildren(g);
    // Steps go into sums, and texts are compared word for word: a folder that differs from run to
    // run would change both.
    for (juce::String& step : recorder.steps)
        leave_out_folder(step);
    for (DrawingRecorder::Text& text : recorder.texts)
        leave_out_folder(text.words);
    return recorder;
}

static juce::String hint_of(juce::Component& c) {
    auto* const client = dynamic_cast<juce::TooltipClient*>(&c);
    juce::String hint = client ? client->getTooltip() : juce::String();
    leave_out_folder(hint);
    return hint;
}

static juce::String quoted(const juce::String& text) {
    constexpr int longest = 60;
    // Each component has to stay on one line, so line breaks and tabs become spaces. Of 61
    // characters, 60 are kept and "..." follows.
    const juce::String line = text.replaceCharacters("\n\t", "  ");
    return " '" + (line.length() > longest ? line.substring(0, longest) + "..." : line) + "'";
}

static juce::String name_of(const juce::Component& c) {
    return c.isOnDesktop() ? c.getName() : c.getTitle();
}

static juce::String pair(int x, int y) {
    return juce::String(x) + " " + juce::String(y);
}

namespace {
// One line in the making. The place is kept apart so that unite() can ignore it, and kind begins
// with the indentation, so that equal kinds also stand equally deep.
struct Shown {
    juce::String kind, place, looks;
    juce::StringArray steps;
    juce::Rectangle<int> area; // on the screen
};

struct Place {
    juce::Point<int> corner;   // of the parent, from what has a line
    juce::Rectangle<int> seen; // of the parent
    int depth = 0;
};
} // namespace

// What neither draws nor says anything has no line: what stands in it counts from its parent.
static void add_shown(juce::Component& c, const Place& place, std::vector<Shown>& all) {
    // The part that can be seen, in the component's own coordinates. If 0 0 100 100 of the parent
    // is seen, a child at 80 10 of size 50 20 is cut to 80 10 20 20, and less its position that is
    // 0 0 20 20. Bounds don't include a transform, so a transformed component counts as wholly
    // seen.
    const juce::Rectangle<int> seen =
        c.isTransformed() ? c.getLocalBounds()
                          : place.seen.getIntersection(c.getBounds()) - c.getPosition();
    if (!c.isVisible() || seen.isEmpty() || is_left_out(c))
        return;
    const DrawingRecorder drawing = drawn_by(c);
    juce::String said;
    for (const DrawingRecorder::Text& each : drawing.texts)
        said << quoted(each.words);
    // A name stands in only where no text is drawn, and only for what draws or is a window.
    // Otherwise a mere container with a title would get a line.
    if (const juce::String name = name_of(c);
        said.isEmpty() && name.isNotEmpty() && (drawing.steps.size() || c.isOnDesktop()))
        said << " named" << quoted(name);
    if (const juce::String hint = hint_of(c); hint.isNotEmpty())
        said << " hint" << quoted(hint);
    if (c.getAlpha() < 1)
        said << " alpha " << written(c.getAlpha());
    if (!c.isEnabled())
        said << " disabled";
    if (const auto* const button = dynamic_cast<const juce::Button*>(&c);
        button && button->getToggleState())
        said << " on";
    if (c.isTransformed()) {
        const juce::AffineTransform t = c.getTransform();
        said << " moved " << written(t.mat02) << " " << written(t.mat12) << " scaled "
             << written(t.mat00) << " " << written(t.mat11);
    }
    // Without a line, a component adds its position to the corner and leaves the depth alone, so
    // its children are placed from the nearest ancestor that has one.
    Place inside{place.corner + c.getPosition(), seen, place.depth};
    if (said.isNotEmpty() || drawing.steps.size()) {
        all.push_back(
            {juce::String::repeatedString("  ", place.depth) + kind_of(c),
             pair(inside.corner.x, inside.corner.y),
             pair(c.getWidth(), c.getHeight()) + said +
                 (drawing.steps.isEmpty() ? "" : " " + sum_of(drawing.steps.joinIntoString("\n"))),
             drawing.steps, c.getScreenBounds()});
        // With a line, it is itself what its children count from, one level deeper.
        inside.corner = {};
        ++inside.depth;
    }
    for (juce::Component* const child : c.getChildren())
        add_shown(*child, inside, all);
}

// Many in a row that differ only in their places have one line, with the sum of these.
static void unite(std::vector<Shown>& all) {
    for (auto first = all.begin(); first != all.end(); ++first) {
        // The run ends at the first that differs in kind or looks. It holds at least the first
        // itself, so end lies beyond it. Children with lines of their own stand between their
        // parents and so break a run.
        const auto end = std::find_if(first, all.end(), [=](const Shown& each) {
            return each.kind != first->kind || each.looks != first->looks;
        });
        if (end - first < 4)
            continue;
        juce::String places;
        for (auto each = first; each != end; ++each) {
            places << each->place << ' ';
            first->area = first->area.getUnion(each->area);
        }
        first->place = juce::String((int)(end - first)) + " at " + sum_of(places);
        // Erasing leaves the iterator to the first valid, and the loop goes on with what came
        // after the run.
        all.erase(first + 1, end);
    }
}

std::vector<ShownComponent> shown_in(juce::Component& window) {
    std::vector<Shown> all;
    // Passing the window's own bounds as the seen part makes the intersection in add_shown come
    // out as the whole window.
    add_shown(window, {{}, window.getBounds(), 0}, all);
    unite(all);
    std::vector<ShownComponent> lines;
    for (const Shown& each : all)
        lines.push_back({each.kind + " " + each.place + " " + each.looks, each.area, each.steps});
    return lines;
}

std::string drawing_of(juce::Component& component) {
    juce::String all;
    for (const ShownComponent& each : shown_in(component)) {
        // Only a line with steps ends in a sum, which is its last word and is cut off here.
        // Without steps the last word belongs to the text and has to stay.
        const bool draws = !each.steps.isEmpty();
        const int indent = each.line.length() - each.line.trimStart().length();
        all << (draws ? each.line.upToLastOccurrenceOf(" ", false, false) : each.line) << "\n";
        for (const juce::String& step : each.steps)
            all << juce::String::repeatedString(" ", indent + 4) << step << "\n";
    }
    return all.toStdString();
}

juce::String layout_of(const juce::Component& window) {
    juce::String all = window.getBounds().toString();
    for (const juce::Component* const child : window.getChildren())
        if (child->isVisible() && !is_left_out(*child))
            all << ";" << layout_of(*child);
    return all;
}

// Looks at the component itself, then depth first through its children. Nothing below an invisible
// one is found.
juce::Component* find_kind(juce::Component& in, const juce::String& kind) {
    if (!in.isVisible())
        return nullptr;
    if (kind_of(in) == kind)
        return &in;
    for (juce::Component* const child : in.getChildren())
        if (juce::Component* const found = find_kind(*child, kind))
            return found;
    return nullptr;
}

std::vector<juce::Component*> shown_windows() {
    std::vector<juce::Component*> all;
    const juce::Desktop& desktop = juce::Desktop::getInstance();
    // The desktop keeps its front window last, so counting down puts it first.
    for (int i = desktop.getNumComponents(); --i >= 0;)
        if (juce::Component* const each = desktop.getComponent(i);
            each->isVisible() && !each->getBounds().isEmpty() && !is_left_out(*each))
            all.push_back(each);
    return all;
}

// Children are asked before their parent, and the front one first, as they lie on top of it. The
// place is written only when something is found.
static bool find_within(juce::Component& c, const juce::String& text, bool drawn,
                        juce::Point<int>& place) {
    for (int i = c.getNumChildComponents(); --i >= 0;)
        if (juce::Component* const child = c.getChildComponent(i);
            child->isVisible() && find_within(*child, text, drawn, place))
            return true;
    if (!drawn) {
        if (hint_of(c) != text && name_of(c) != text)
            return false;
        place = c.localPointToGlobal(c.getLocalBounds().getCentre());
        return true;
    }
    for (const DrawingRecorder::Text& each : drawn_by(c).texts)
        if (each.words == text) {
            place = c.localPointToGlobal(each.place.getCentre().roundToInt());
            return true;
        }
    return false;
}

juce::Component* find_text(const juce::String& text, juce::Point<int>& place) {
    // Text that is drawn in any window goes before a hint or name, even one in a window further to
    // the front.
    for (const bool drawn : {true, false})
        for (juce::Component* const window : shown_windows())
            if (find_within(*window, text, drawn, place))
                return window;
    return nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
