#include "view/frame/ClickScreen.h"

#include "kernel/object/symbol_literal.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "zub/typedmess.h"

#include <algorithm>

ClickScreen::ClickScreen(juce::Component& windowContent) {
    windowContent.addChildComponent(cover);
    cover.setAlwaysOnTop(true);
    juce::Desktop::getInstance().addGlobalMouseListener(this);
}

ClickScreen::~ClickScreen() {
    juce::Desktop::getInstance().removeGlobalMouseListener(this);
}

void ClickScreen::add(object* receiver) {
    remove(receiver);
    receivers.push_back({receiver, juce::Desktop::getInstance().getMouseButtonClickCounter()});
    cover.setVisible(true);
}

void ClickScreen::remove(object* receiver) {
    std::erase_if(receivers, [=](const Receiver& each) { return each.x == receiver; });
    cover.setVisible(!receivers.empty());
}

void ClickScreen::setBounds(juce::Rectangle<int> area) {
    cover.setBounds(area);
}

void ClickScreen::mouseDown(const juce::MouseEvent& event) {
    if (event.originalComponent == &cover)
        tellThoseBefore(juce::Desktop::getInstance().getMouseButtonClickCounter());
}

// Menus, popovers and panels that float over all windows are no such place. A button that has
// closed its panel, or opened another one, is done by now.
void ClickScreen::mouseUp(const juce::MouseEvent& event) {
    const auto* const window =
        dynamic_cast<ZubTopLevelWindow*>(event.originalComponent->getTopLevelComponent());
    if (receivers.empty() || event.originalComponent == &cover || !window || window->isFloating())
        return;
    juce::MessageManager::callAsync(
        [this, alive = juce::WeakReference<juce::Component>(&cover),
         click = juce::Desktop::getInstance().getMouseButtonClickCounter()] {
            if (alive)
                tellThoseBefore(click);
        });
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
