/*
 * Shows a short text beside a rectangle of the screen, one at a time for each object of the class.
 * caption_show replaces what the container holds with a new component and starts its timer. From
 * the first tick on, the component asks where the mouse is, puts itself on the desktop if that is
 * within the area, and otherwise has the container delete it. The container owns the component,
 * which only keeps a reference back. caption_initclass has to run before the first object is made,
 * as caption_new allocates from s_class.
 */
#include "ui/toolbars/caption.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/startupclasses.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/geometry.h"
#include "zub/jgraphics.h"
#include "zub/object.h"

#include <memory>

// --- The component

constexpr int delay = 500, distance = 4;

static juce::Font caption_font() {
    return interface_font(14);
}

// The box is centred on the item and then moved along one axis, so it stays centred on the other.
// With an item from y 100 to 120 and the caption above, the top is at 100 - 4 - 24 = 72. A
// placement that isn't one of the first three goes to the left.
ToolbarCaptionComponent::ToolbarCaptionComponent(ToolbarCaptionContainer& container,
                                                 const juce::String& captionText,
                                                 juce::Rectangle<int> item, int placement,
                                                 juce::Rectangle<int> window, juce::Colour onText,
                                                 juce::Colour below, bool whiteEdges)
    : holder(container), text(captionText), area(item), textColour(onText), backgroundColour(below),
      edges(whiteEdges) {
    setInterceptsMouseClicks(false, false);
    setAlwaysOnTop(true);
    setOpaque(!juce::Desktop::canUseSemiTransparentWindows()); // corners would show anything
    juce::Rectangle<int> bounds(caption_font().getStringWidth(text) + 16, 24);
    bounds.setCentre(item.getCentre());
    if (placement == CAPTION_ABOVE)
        bounds.setY(item.getY() - distance - bounds.getHeight());
    else if (placement == CAPTION_BELOW)
        bounds.setY(item.getBottom() + distance);
    else if (placement == CAPTION_RIGHT)
        bounds.setX(item.getRight() + distance);
    else
        bounds.setX(item.getX() - distance - bounds.getWidth());
    // constrainedWithin also shrinks a box that doesn't fit, so an empty window would leave
    // nothing of it.
    setBounds(window.isEmpty() ? bounds : bounds.constrainedWithin(window));
}

// With `now` the tick runs within this call and may delete the component, so nothing may touch it
// afterwards.
void ToolbarCaptionComponent::show(bool now) {
    if (now)
        timerCallback();
    else
        startTimer(delay);
}

void ToolbarCaptionComponent::timerCallback() {
    if (!area.contains(juce::Desktop::getMousePosition())) {
        holder.hideCaption(); // deletes this
        return;
    }
    if (!isOnDesktop()) {
        using Peer = juce::ComponentPeer;
        addToDesktop(Peer::windowIsTemporary | Peer::windowIgnoresMouseClicks |
                     Peer::windowIgnoresKeyPresses);
        setVisible(true);
    }
    // Shortens the interval from 500 to 100 ms, so that the text goes soon after the mouse leaves.
    startTimer(100);
}

void ToolbarCaptionComponent::paint(juce::Graphics& g) {
    // As bubbles have it.
    const auto shape = getLocalBounds().toFloat().reduced(0.67f);
    // An opaque window has to fill its corners itself, and gets a square frame to match.
    const bool round = !isOpaque();
    if (!round)
        g.fillAll(backgroundColour);
    g.setColour(backgroundColour);
    g.fillRoundedRectangle(shape, 3);
    g.setColour(findColour(juce::TooltipWindow::textColourId).withAlpha(0.4f));
    if (round)
        g.drawRoundedRectangle(shape, 3, 1.33f);
    else
        g.drawRect(getLocalBounds());
    if (edges) {
        g.setColour(juce::Colours::white);
        g.fillRect(0, 0, 1, getHeight());
        g.fillRect(getWidth() - 1, 0, 1, getHeight());
    }
    g.setColour(textColour);
    g.setFont(caption_font());
    g.drawText(text, getLocalBounds(), juce::Justification::centred, true);
}

// --- The object

namespace {

class Container : public ToolbarCaptionContainer {
public:
    void hideCaption() override { caption.reset(); }
    std::unique_ptr<ToolbarCaptionComponent> caption;
};

struct _caption {
    object header;
    Container* container;
};

zubclass* s_class;

void* caption_new() {
    auto* const x = (_caption*)object_alloc(s_class);
    if (x)
        x->container = new Container;
    return x;
}

// Takes a caption that still waits or shows along with its container, so no tick can reach a
// deleted one.
void caption_free(_caption* x) {
    delete x->container;
}

void caption_hide(_caption* x) {
    x->container->hideCaption();
}

void caption_show(_caption* x, void* window, const _rect* area, const char* text,
                  const _jrgba* textcolor, const _jrgba* background, long placement, long edges) {
    x->container->hideCaption();
    // Stays zero if the object gives no rectangle; the constructor then skips the constraint.
    double r[4] = {};
    object_attr_getdouble_array(window, "windowrect"_sym, 4, r);
    const auto color = [](const _jrgba* given, symbol* usual) {
        return given ? juce_color_from_jrgba(*given) : interface_color(usual);
    };
    const auto whole = [](double left, double top, double width, double height) {
        return juce::Rectangle<double>(left, top, width, height).toNearestInt();
    };
    x->container->caption = std::make_unique<ToolbarCaptionComponent>(
        *x->container, juce::String::fromUTF8(text),
        whole(area->x, area->y, area->width, area->height), (int)placement,
        whole(r[0], r[1], r[2], r[3]), color(textcolor, "toolbar_enabled_off"_sym),
        color(background, "toolbar_background_active"_sym), edges != 0);
    x->container->caption->show(false);
}

} // namespace

void caption_initclass() {
    zubclass* const c = class_new("caption", (method)caption_new, (method)caption_free,
                                  sizeof(_caption), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)caption_show, "show", ATYPE_CANT, 0);
    class_addmethod(c, (method)caption_hide, "hide", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
