/*
 * Holds the web view of a box within a JUCE component and keeps the view's own window in step with
 * it. navigate() puts an address off until the component has a peer, and componentPeerChanged()
 * takes it up then. place() attaches, detaches and clips the window as the component moves in and
 * out of sight.
 */
#include "web/webkit/MyWebComponent.h"

#include "web/pagecomponents.h"
#include "web/webkit/rudi.h"
#include "zub/post.h"

MyWebComponent::MyWebComponent(_rudi* itsBox) : ComponentMovementWatcher(this), box(itsBox) {
}

MyWebComponent::~MyWebComponent() {
    web.reset(); // before its window
}

bool MyWebComponent::createWebViewAndBundle() {
    static constexpr ZubWebCallbacks callbacks = {
        rudi_titlecallback,   rudi_historycallback, rudi_resourcecallback, rudi_errorcallback,
        rudi_failurecallback, rudi_zuburlcallback,  rudi_keycallback};
    // The old view goes before its window here, too.
    web.reset();
    window.reset();
    web = ZubWeb::create(box, callbacks, [this](unsigned long id) {
        window = std::make_unique<juce::XEmbedComponent>(id);
        window->setBounds(getLocalBounds());
        // Forgets what the former window showed, so that place() tells the new view its visible
        // part even if that is the same.
        shown = {};
        place();
    });
    if (!web)
        error("error loading instance of cocoa bundle");
    return web != nullptr;
}

void MyWebComponent::navigate(const std::string& url) {
    isAsked = true;
    if (!getPeer()) {
        pendingUrl = url;
        return;
    }
    pendingUrl.clear();
    // A view that is no longer alive is replaced by a new one, and the address is loaded only if
    // that succeeds.
    if ((web && web->isAlive()) || createWebViewAndBundle())
        web->load(url);
}

void MyWebComponent::componentPeerChanged() {
    // navigate() takes a reference and clears pendingUrl before it loads, so it gets a copy; given
    // the member itself, it would load an empty address.
    if (getPeer() && !pendingUrl.empty())
        navigate(std::string(pendingUrl));
    place();
}

void MyWebComponent::refresh() {
    if (web)
        web->reload();
}

// --- The window

void MyWebComponent::resized() {
    if (window)
        window->setBounds(getLocalBounds());
}

// The framework hides a window only with the component's parent, and no parent clips it.
void MyWebComponent::place() {
    if (!window)
        return;
    // A component that is showing has a peer, which is why the peer isn't tested further down.
    if (!isShowing()) {
        removeChildComponent(window.get());
        return;
    }
    if (!window->getParentComponent())
        addAndMakeVisible(*window);
    window->updateEmbeddedBounds();
    const juce::Component* const top = getTopLevelComponent();
    const juce::Rectangle<int> whole = top->getLocalArea(this, getLocalBounds());
    const juce::ComponentPeer* const peer = getPeer();
    // Relative to the component's corner, in physical pixels. If it lies at 100, 50 with 320 by
    // 240 and a parent cuts it off left of 150, the visible part is 50, 0, 270, 240; at a scale of
    // 2 it is 100, 0, 540, 480.
    const juce::Rectangle<int> visible =
        (visible_part(*this) - whole.getPosition()) *
        (peer->getPlatformScaleFactor() * top->getDesktopScaleFactor());
    // Tests web first, so that shown isn't recorded as long as no view has been told.
    if (web && std::exchange(shown, visible) != visible)
        web->showOnly(visible.getX(), visible.getY(), visible.getWidth(), visible.getHeight());
}

void MyWebComponent::pressKey(long key, long modifiers) {
    constexpr long shift = 1, control = 4, alt = 8; // of the X server
    constexpr long special = 0xff00;
    // Function keys are counted from the first: 0xffbe gives F1Key and 0xffc0 gives F1Key + 2.
    const int code = key >= special ? juce::KeyPress::F1Key + int(key - 0xffbe) : (int)key;
    const int held = (modifiers & shift ? juce::ModifierKeys::shiftModifier : 0) |
                     (modifiers & control ? juce::ModifierKeys::ctrlModifier : 0) |
                     (modifiers & alt ? juce::ModifierKeys::altModifier : 0);
    if (juce::ComponentPeer* const peer = getPeer())
        peer->handleKeyPress(juce::KeyPress(code, juce::ModifierKeys(held), 0));
}

// --- Searches

bool MyWebComponent::isNewSearch(const std::string& text) {
    // The same text again isn't new, which lets the view step on from the last match.
    return std::exchange(searched, text) != text;
}

void MyWebComponent::searchNext(const std::string& text) {
    if (web)
        web->SearchForward(text, isNewSearch(text));
}

void MyWebComponent::searchPrev(const std::string& text) {
    if (web)
        web->SearchBackward(text, isNewSearch(text));
}

void MyWebComponent::endSearch() {
    // The same text counts as a new search after this.
    searched.clear();
    if (web)
        web->EndSearch();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
