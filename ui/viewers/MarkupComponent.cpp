/*
 * Puts the text of a markup box into one patcher view, inside a viewport if it is to scroll and
 * directly otherwise. The hypertext child holds the laid-out text, and a resize or a new border
 * size lays it out again. A clicked link goes back to the box as an action message.
 */
#include "ui/viewers/MarkupComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/viewers/markup.h"
#include "ui/widgets/EmptyMessage.h"
#include "zub/patcherview.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

MarkupComponent::MarkupComponent(_markup* shownBox, void* inView, bool scrolls)
    : box(shownBox), view(inView), viewport(scrolls ? std::make_unique<juce::Viewport>() : nullptr),
      text(std::make_unique<HypertextComponent>(viewport.get())) {
    text->addLinkListener(this);
    if (viewport) {
        // False leaves the text to its unique_ptr; with true the viewport would delete it as well.
        viewport->setViewedComponent(text.get(), false);
        addAndMakeVisible(*viewport);
    } else {
        addAndMakeVisible(*text);
    }
    text->setBorder(border, border);
}

MarkupComponent::~MarkupComponent() {
    text->removeLinkListener(this);
}

void MarkupComponent::setBorderSize(int size) {
    // An unchanged size lays nothing out, so whoever has put in new text must call resized() too.
    if (size == border)
        return;
    border = size;
    text->setBorder(border, border);
    resized();
    repaint();
}

void MarkupComponent::setBackgroundColor(juce::Colour colour) {
    background = colour;
    repaint();
}

void MarkupComponent::scrollToTop() {
    if (viewport)
        viewport->setViewPosition(0, 0);
}

void MarkupComponent::paint(juce::Graphics& g) {
    g.fillAll(background);
    if ((!box->text || !*box->text) && !patcherview_get_locked(view))
        EmptyMessage::draw(g, getLocalBounds(),
                           juce::String::fromUTF8(str_tr("Set Source Text in the inspector.")));
}

void MarkupComponent::resized() {
    if (viewport)
        viewport->setBounds(getLocalBounds());
    text->setBounds(getLocalBounds());
    text->relayout();
}

// It may free the box.
void MarkupComponent::linkClicked(HypertextComponent*, juce::String& target) {
    object_method(box, "action"_sym, target.toRawUTF8());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
