#include "view/frame/ClickScreen.h"

#include "kernel/object/symbol_literal.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "view/frame/PatcherFrameComponent.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <unordered_map>

// Never freed: a window that is left when the program ends needs no more clicks.
static auto& screens() {
    static auto& all = *new std::unordered_map<juce::Component*, std::unique_ptr<ClickScreen>>;
    return all;
}

ClickScreen& ClickScreen::of(PatcherFrameComponent& frame) {
    std::unique_ptr<ClickScreen>& screen = screens()[&frame];
    if (!screen)
        screen = std::make_unique<ClickScreen>(frame);
    return *screen;
}

ClickScreen::ClickScreen(PatcherFrameComponent& aroundWindow) : frame(aroundWindow) {
    frame.addChildComponent(cover);
    frame.addComponentListener(this);
    cover.setAlwaysOnTop(true);
}

void ClickScreen::componentBeingDeleted(juce::Component& component) {
    screens().erase(&component);
}

ClickScreen::~ClickScreen() {
    juce::Desktop::getInstance().removeGlobalMouseListener(this);
}

void ClickScreen::add(object* receiver) {
    remove(receiver);
    juce::Desktop& desktop = juce::Desktop::getInstance();
    if (receivers.empty())
        desktop.addGlobalMouseListener(this);
    receivers.push_back({receiver, desktop.getMouseButtonClickCounter()});
    layOut();
    cover.setVisible(true);
}

void ClickScreen::remove(object* receiver) {
    std::erase_if(receivers, [=](const Receiver& each) { return each.x == receiver; });
    cover.setVisible(!receivers.empty());
    if (receivers.empty())
        juce::Desktop::getInstance().removeGlobalMouseListener(this);
}

// Toolbars stay usable.
void ClickScreen::layOut() {
    const auto room = [this](int side) {
        return frame.getToolbar(side) && frame.isInPlace(side) ? PatcherToolbarComponent::thickness
                                                               : 0;
    };
    using Bar = PatcherToolbarComponent;
    cover.setBounds(
        juce::BorderSize<int>(room(Bar::top), room(Bar::left), room(Bar::bottom), room(Bar::right))
            .subtractedFrom(frame.getLocalBounds()));
}

// A double click is one: what its first half has opened stays.
static int click_of(const juce::MouseEvent& event) {
    return juce::Desktop::getInstance().getMouseButtonClickCounter() -
           (event.getNumberOfClicks() - 1);
}

void ClickScreen::mouseDown(const juce::MouseEvent& event) {
    if (event.originalComponent == &cover)
        tellThoseBefore(click_of(event));
}

// Menus, popovers and panels that float over all windows are no such place. A button that has
// closed its panel, or opened another one, is done by now.
void ClickScreen::mouseUp(const juce::MouseEvent& event) {
    const auto* const window =
        dynamic_cast<ZubTopLevelWindow*>(event.originalComponent->getTopLevelComponent());
    if (receivers.empty() || event.originalComponent == &cover || !window || window->isFloating())
        return;
    juce::MessageManager::callAsync(
        [this, alive = juce::WeakReference<juce::Component>(&cover), click = click_of(event)] {
            if (alive)
                tellThoseBefore(click);
        });
}

bool ClickScreen::dismiss() {
    const bool floats = !receivers.empty();
    tellThoseBefore(std::numeric_limits<int>::max());
    return floats;
}

// Those that this very click has opened don't hear of it.
void ClickScreen::tellThoseBefore(int click) {
    const juce::WeakReference<juce::Component> alive(&cover);
    const std::vector<Receiver> told = receivers;
    for (const Receiver& each : told) {
        if (!alive)
            return;
        const auto isIt = [&](const Receiver& other) { return other.x == each.x; };
        if (each.click < click && std::any_of(receivers.begin(), receivers.end(), isIt))
            object_method(each.x, "clickinscreen"_sym);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
