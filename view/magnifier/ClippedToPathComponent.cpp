/*
 * Shows a component through a path. The content is a child of a holder whose peer has no native
 * window and answers for the component really on the screen. A repaint in the content reaches the
 * peer, which invalidates the same area here; painting then renders the holder into a picture that
 * fills the path. Mouse events go the other way, through the peer to the content. Both ways need
 * the holder to be as large as the visible component, so that positions need no conversion.
 */
#include "view/magnifier/ClippedToPathComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

// The mouse itself is busy: it is delivering the event that is passed on. So for the content it is
// another device, of the only kind that hovers as well.
constexpr auto second_mouse = juce::MouseInputSource::InputSourceType::pen;

// Stands for the visible component.
class ClippedToPathComponent::ClippedToPathPeer : public juce::ComponentPeer {
public:
    ClippedToPathPeer(juce::Component& component, ClippedToPathComponent& visibleComponent)
        : ComponentPeer(component, 0), shown(visibleComponent) {}

    void* getNativeHandle() const override { return nullptr; }
    void setVisible(bool) override {}
    void setTitle(const juce::String&) override {}
    void setBounds(const juce::Rectangle<int>&, bool) override {}
    // Positions on the screen that the content asks for are those of the picture the user sees.
    juce::Rectangle<int> getBounds() const override { return shown.getScreenBounds(); }
    juce::Point<float> localToGlobal(juce::Point<float> position) override {
        return shown.localPointToGlobal(position);
    }
    juce::Point<float> globalToLocal(juce::Point<float> position) override {
        return shown.getLocalPoint(nullptr, position);
    }
    using ComponentPeer::globalToLocal;
    using ComponentPeer::localToGlobal;
    void setMinimised(bool) override {}
    bool isMinimised() const override { return false; }
    void setFullScreen(bool) override {}
    bool isFullScreen() const override { return false; }
    void setIcon(const juce::Image&) override {}
    // Off the path nothing is hit, so JUCE finds no content there.
    bool contains(juce::Point<int> position, bool) const override {
        return shown.hitTest(position.x, position.y);
    }
    OptionalBorderSize getFrameSizeIfPresent() const override { return {}; }
    juce::BorderSize<int> getFrameSize() const override { return {}; }
    // If this were false, JUCE would make a new peer for the component.
    bool setAlwaysOnTop(bool) override { return true; }
    void toFront(bool) override {}
    void toBehind(ComponentPeer*) override {}
    bool isFocused() const override { return shown.hasKeyboardFocus(true); }
    void grabFocus() override {
        if (ComponentPeer* const peer = shown.getPeer())
            peer->grabFocus();
    }
    void textInputRequired(juce::Point<int>, juce::TextInputTarget&) override {}
    void repaint(const juce::Rectangle<int>& area) override { shown.repaint(area); }
    void performAnyPendingRepaintsNow() override {}
    void setAlpha(float) override {}
    juce::StringArray getAvailableRenderingEngines() override {
        ComponentPeer* const peer = shown.getPeer();
        return peer ? peer->getAvailableRenderingEngines() : juce::StringArray();
    }

private:
    ClippedToPathComponent& shown;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ClippedToPathPeer)
};

class ClippedToPathComponent::PeerHolderComp : public juce::Component {
public:
    explicit PeerHolderComp(ClippedToPathComponent& visibleComponent) : shown(visibleComponent) {
        setVisible(true);
    }

    // Which the content didn't take.
    void mouseWheelMove(const juce::MouseEvent& event,
                        const juce::MouseWheelDetails& wheel) override {
        // The holder has no parent, so a wheel movement would end here. It goes to the parent of
        // the visible component instead.
        if (juce::Component* const parent = shown.getParentComponent())
            parent->mouseWheelMove(event.getEventRelativeTo(parent), wheel);
    }

    juce::ComponentPeer* createNewPeer(int, void*) override {
        return new ClippedToPathPeer(*this, shown);
    }

private:
    ClippedToPathComponent& shown;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(PeerHolderComp)
};

ClippedToPathComponent::ClippedToPathComponent() : holder(std::make_unique<PeerHolderComp>(*this)) {
    holder->addToDesktop(0);
    resized();
}

ClippedToPathComponent::~ClippedToPathComponent() {
    // The content isn't owned and may live on, so it can't stay a child of the holder.
    setContentComponent(nullptr);
}

void ClippedToPathComponent::setContentComponent(juce::Component* component) {
    // The old content is taken out, not deleted. Each resize uses the pointer, so content has to
    // live until it is replaced or set to null.
    if (content)
        holder->removeChildComponent(content);
    content = component;
    if (content) {
        holder->addAndMakeVisible(content);
        resized();
    }
}

void ClippedToPathComponent::setClippingPath(const juce::Path& path) {
    clippingPath = path;
    border.clear();
    juce::PathStrokeType(5).createStrokedPath(border, path);
    repaint();
}

void ClippedToPathComponent::resized() {
    holder->setBounds(getLocalBounds());
    if (content)
        content->setBounds(holder->getLocalBounds());
}

bool ClippedToPathComponent::hitTest(int x, int y) {
    return Component::hitTest(x, y) && clippingPath.contains((float)x, (float)y);
}

void ClippedToPathComponent::paint(juce::Graphics& g) {
    if (holder->getLocalBounds().isEmpty())
        return;
    const juce::Rectangle<int> area = g.getClipBounds();
    const int width = std::max(holder->getWidth(), area.getRight());
    const int height = std::max(holder->getHeight(), area.getBottom());
    // The picture is kept between paints, and just the clip area is drawn again. That area is
    // cleared first, as translucent content would otherwise build up on its earlier painting.
    if (picture.getWidth() != width || picture.getHeight() != height)
        picture = {juce::Image::ARGB, width, height, true};
    else
        picture.clear(area);
    {
        // This Graphics has to end before the picture serves as a fill, so that its drawing is
        // complete.
        juce::Graphics inside(picture);
        inside.reduceClipRegion(area);
        holder->paintEntireComponent(inside, false);
    }
    g.setFillType(juce::FillType(picture, {}));
    g.fillPath(clippingPath);
    g.setColour(interface_color("formatpalette_background"_sym));
    g.fillPath(border);
}

// --- The mouse

void ClippedToPathComponent::passOnMouseEventToPeer(const juce::MouseEvent& event,
                                                    juce::ModifierKeys held) {
    if (juce::ComponentPeer* const peer = holder->getPeer())
        peer->handleMouseEvent(second_mouse, event.position, held, event.pressure,
                               event.orientation, event.eventTime.toMilliseconds());
}

juce::MouseCursor ClippedToPathComponent::getMouseCursor() {
    // JUCE asks the component under the real mouse, which is this one, so the content's cursor is
    // looked up by position.
    juce::Component* const under = holder->getComponentAt(getMouseXYRelative());
    return under && under != holder.get() ? under->getMouseCursor() : juce::MouseCursor();
}

void ClippedToPathComponent::mouseMove(const juce::MouseEvent& event) {
    passOnMouseEventToPeer(event, event.mods.withoutMouseButtons());
}

void ClippedToPathComponent::mouseEnter(const juce::MouseEvent& event) {
    passOnMouseEventToPeer(event, event.mods.withoutMouseButtons());
}

void ClippedToPathComponent::mouseExit(const juce::MouseEvent& event) {
    // Once the position is off the path the peer finds nothing under it, and the content gets its
    // own mouse exit.
    passOnMouseEventToPeer(event, event.mods.withoutMouseButtons());
}

void ClippedToPathComponent::mouseDown(const juce::MouseEvent& event) {
    // JUCE tells a press, a drag and a release apart by comparing the buttons with those of the
    // event before, so they have to be passed on as held.
    passOnMouseEventToPeer(event, event.mods);
}

void ClippedToPathComponent::mouseDrag(const juce::MouseEvent& event) {
    passOnMouseEventToPeer(event, event.mods);
}

// The event still names the button that was released.
void ClippedToPathComponent::mouseUp(const juce::MouseEvent& event) {
    // Left in, it would count as still down, and the content would get no mouse up.
    passOnMouseEventToPeer(event, event.mods.withoutMouseButtons());
}

void ClippedToPathComponent::mouseWheelMove(const juce::MouseEvent& event,
                                            const juce::MouseWheelDetails& wheel) {
    // What the content doesn't use comes back through the holder's mouseWheelMove().
    if (juce::ComponentPeer* const peer = holder->getPeer())
        peer->handleMouseWheel(second_mouse, event.position, event.eventTime.toMilliseconds(),
                               wheel);
    else
        Component::mouseWheelMove(event, wheel);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
