// A page on the screen: one for each view that shows a box. The page is a window of another program
// within the patcher's. It has its real size on the screen, whatever the zoom.
//
// Main thread.
#pragma once

#include "web/webkit/ZubWeb.h"

#include <juce_gui_extra/juce_gui_extra.h>

class MyWebComponent : public juce::Component, private juce::ComponentMovementWatcher {
public:
    explicit MyWebComponent(_rudi* itsBox);
    ~MyWebComponent() override;

    // Hidden or not. Until it is in a window, it keeps the address.
    void navigate(const std::string& url);
    bool hasAddress() const { return isAsked; } // was told where to navigate
    void refresh();
    void searchNext(const std::string& text);
    void searchPrev(const std::string& text);
    void endSearch();                            // what was found is no longer marked
    ZubWeb* getWeb() const { return web.get(); } // null before the first page
    void pressKey(long key, long modifiers);     // that the page has left to the program

    void resized() override;

private:
    using ComponentMovementWatcher::componentVisibilityChanged;
    // Also when only what is around it got smaller or larger: that cuts it off.
    void componentMovedOrResized(juce::Component&, bool, bool) override { place(); }
    void componentMovedOrResized(bool, bool) override {}
    void componentPeerChanged() override;
    void componentVisibilityChanged() override { place(); }
    bool createWebViewAndBundle();
    void place();
    bool isNewSearch(const std::string& text);

    _rudi* const box;
    std::unique_ptr<juce::XEmbedComponent> window; // a child while it is on the screen
    std::unique_ptr<ZubWeb> web;
    std::string pendingUrl;
    bool isAsked = false;
    std::string searched;
    juce::Rectangle<int> shown; // of the window, in its pixels

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MyWebComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
