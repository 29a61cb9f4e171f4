/*
 * Builds a text out of runs, remembers which characters belong to links, and finds the link under
 * the mouse from the glyphs of the finished layout. appendText, appendLink and clear change only
 * the text and the links; relayout must follow before the layout matches them again. A press
 * remembers a link, and the release tells the listeners only if it falls on the same one. Painting
 * and the search for links share getTextArea, so that links are found where they are drawn.
 */
#include "ui/widgets/HypertextComponent.h"

#include <algorithm>
#include <utility>

HypertextComponent::HypertextComponent(juce::Viewport* viewportAround) : viewport(viewportAround) {
    setName("hypertext");
    text.setWordWrap(juce::AttributedString::byWord);
}

void HypertextComponent::addLinkListener(Listener* l) {
    // Null and repeated listeners are ignored, so each is told once of a click.
    if (l && std::find(listeners.begin(), listeners.end(), l) == listeners.end())
        listeners.push_back(l);
}

void HypertextComponent::removeLinkListener(Listener* l) {
    std::erase(listeners, l);
}

juce::String HypertextComponent::appendText(const juce::String& run, const juce::Font& font,
                                            const juce::Colour& colour) {
    const auto closes = [](juce::juce_wchar c) {
        return juce::String(":;\"'.,)!?/><&=").containsChar(c);
    };
    // After "See", the run "here" gets a blank before it, " here" keeps its own, and " ," loses
    // it, which makes "See,". At the start of the text or after whitespace, leading blanks are
    // dropped.
    const juce::String trimmed = run.trimCharactersAtStart(" ");
    juce::String added = trimmed;
    if (last && !juce::CharacterFunctions::isWhitespace(last) &&
        !(trimmed.isNotEmpty() && closes(trimmed[0]))) {
        added = run;
        if (added.isNotEmpty() && !juce::CharacterFunctions::isWhitespace(added[0]) &&
            !closes(added[0]))
            text.append(" ", font, colour);
    }
    text.append(added, font, colour);
    if (added.isNotEmpty())
        last = added.getLastCharacter();
    return added;
}

void HypertextComponent::appendLink(const juce::String& run, const juce::String& target,
                                    const juce::String& tooltip, const juce::Font& font,
                                    const juce::Colour& colour) {
    auto link = std::make_unique<Link>();
    const int length = appendText(run, font, colour).length();
    link->text = run;
    link->target = target;
    link->tooltip = tooltip;
    link->end = text.getText().length();
    // Counting back from the end leaves out the blank that appendText may have put before the run:
    // "See" and the link "here" give 8 - 4 = 4 as start and 8 as end, which is excluded.
    link->start = link->end - length;
    links.push_back(std::move(link));
}

void HypertextComponent::clear() {
    text.clear();
    links.clear();
    // It points to one of the links just destroyed.
    pressed = nullptr;
    last = 0;
}

void HypertextComponent::setBorder(int horizontal, int vertical) {
    borderX = horizontal;
    borderY = vertical;
    relayout();
}

void HypertextComponent::setJustification(const juce::Justification& newJustification) {
    if (newJustification == justification)
        return;
    justification = newJustification;
    relayout();
}

void HypertextComponent::relayout() {
    if (std::exchange(layingOut, true)) // it is being sized below
        return;
    // This aligns the lines with each other; getTextArea places the block as a whole.
    text.setJustification(justification);
    const int width = viewport ? viewport->getWidth() : getWidth();
    const auto lay_out = [this](int available) {
        layout.createLayout(text, (float)(available - 2 * borderX));
        return (int)(2 * (float)borderY + layout.getHeight());
    };
    const int height = lay_out(width);
    // Text too high for the viewport needs a scroll bar, which takes width, so the lines are
    // broken again. With a width of 300, a bar of 12 and a borderX of 10, they first wrap at 280
    // and then at 268.
    if (viewport && height > viewport->getHeight()) {
        const int narrower = width - viewport->getScrollBarThickness();
        setSize(narrower, lay_out(narrower));
    } else if (viewport) {
        setSize(width, height);
    }
    layingOut = false;
    repaint();
}

// The layout is only as wide as its widest line.
juce::Rectangle<float> HypertextComponent::getTextArea() const {
    const juce::Rectangle<float> text(layout.getWidth(), layout.getHeight());
    // With a width of 300, a borderX of 10 and text 100 wide, centred text starts at 10 + (280 -
    // 100) / 2 = 100.
    return justification.appliedToRectangle(
        text,
        {(float)borderX, (float)borderY, (float)(getWidth() - 2 * borderX), layout.getHeight()});
}

void HypertextComponent::paint(juce::Graphics& g) {
    layout.draw(g, getTextArea());
}

// Which character of the text each glyph of a run shows. Blanks have none.
static std::vector<int> characters_of(const juce::TextLayout::Run& run, const juce::String& text) {
    std::vector<int> characters;
    auto next = text.getCharPointer() + run.stringRange.getStart();
    for (int i = run.stringRange.getStart(); i < run.stringRange.getEnd() && !next.isEmpty(); ++i)
        if (!juce::CharacterFunctions::isWhitespace(next.getAndAdvance()))
            characters.push_back(i);
    const int glyphs = run.glyphs.size();
    if ((int)characters.size() != glyphs) { // one for several letters, or several for one
        characters.clear();
        // Spreads the characters evenly: 3 glyphs for the characters 10 to 15 get 10, 12 and 14.
        // Either way the result has one entry for each glyph, which linkAt relies on when it
        // indexes by glyph.
        for (int i = 0; i < glyphs; ++i)
            characters.push_back(run.stringRange.getStart() +
                                 i * run.stringRange.getLength() / glyphs);
    }
    return characters;
}

const HypertextComponent::Link* HypertextComponent::linkAt(juce::Point<float> position) const {
    const juce::Point<float> origin = getTextArea().getPosition();
    for (const juce::TextLayout::Line& line : layout) {
        const juce::Rectangle<float> bounds = line.getLineBounds() + origin;
        if (!bounds.contains(position))
            continue;
        // Of each link from its first letter in the line to its last one, with what is between.
        std::vector<juce::Range<float>> spans(links.size());
        for (const juce::TextLayout::Run* const run : line.runs) {
            const std::vector<int> characters = characters_of(*run, text.getText());
            for (int i = 0; i < run->glyphs.size(); ++i)
                for (size_t k = 0; k < links.size(); ++k) {
                    if (characters[(size_t)i] < links[k]->start ||
                        characters[(size_t)i] >= links[k]->end)
                        continue;
                    const juce::TextLayout::Glyph& glyph = run->glyphs.getReference(i);
                    const float left = bounds.getX() + glyph.anchor.x;
                    const juce::Range<float> own(left, left + glyph.width);
                    // An empty span means that no glyph of this link has been met in the line yet.
                    spans[k] = spans[k].isEmpty() ? own : spans[k].getUnionWith(own);
                }
        }
        for (size_t k = 0; k < links.size(); ++k)
            if (spans[k].contains(position.x))
                return links[k].get();
        // The line under the mouse decides alone; a link broken over two lines has a span of its
        // own in each.
        return nullptr;
    }
    return nullptr;
}

void HypertextComponent::mouseMove(const juce::MouseEvent& event) {
    const Link* const link = linkAt(event.position);
    setMouseCursor(link ? juce::MouseCursor::PointingHandCursor : juce::MouseCursor::NormalCursor);
    setTooltip(link ? link->tooltip : juce::String());
}

void HypertextComponent::mouseDown(const juce::MouseEvent& event) {
    if (const Link* const link = linkAt(event.position)) {
        pressed = link;
        setMouseCursor(juce::MouseCursor::PointingHandCursor);
    }
    setTooltip({});
}

void HypertextComponent::mouseUp(const juce::MouseEvent& event) {
    const Link* const link = std::exchange(pressed, nullptr);
    if (!link || linkAt(event.position) != link)
        return;
    // A listener may clear the text, change the list or delete the component, so the target and
    // the list are copied and alive is asked before each call. The last one added is told first,
    // and each gets the target as the one before left it.
    juce::String target = link->target;
    const SafePointer<HypertextComponent> alive(this);
    const auto all = listeners;
    for (auto l = all.rbegin(); l != all.rend() && alive; ++l)
        (*l)->linkClicked(this, target);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
