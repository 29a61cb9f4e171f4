/*
 * Shows the view that a window's owner supplies, either in a desktop window of its own laid over
 * the host's content, or attached inside a native window of the host. Both variants fetch the
 * owner's component, pass on the zoom factor, size it from the host's rectangles and hand the
 * window over for events. In the first, a holder wraps the device, turns its place in the host's
 * content into one on the screen, and does so again when the host window calls back. Hiding the
 * device deletes that holder.
 */
#include "ui/windows/RondoDeviceComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/windows/HostWindow.h"
#include "ui/windows/childwindows.h"
#include "ui/windows/rondowind.h"
#include "zub/attr.h"
#include "zub/jgraphics.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

// --- The window around a device

// Lives until the component vanishes, and has the component's place in the host's window.
class RondoDeviceCompHolder : public juce::Component, private juce::ComponentListener {
public:
    RondoDeviceCompHolder(juce::Component& wrapped, void* native)
        : device(wrapped), rect(wrapped.getBounds()), host(native, [this] { reposition(); }) {
        setOpaque(true);
        setSize(rect.getWidth(), rect.getHeight());
        addAndMakeVisible(device);
        device.setTopLeftPosition(0, 0);
        device.addComponentListener(this);
        addToDesktop(0);
        host.addChildWindow(*this); // before it appears
        reposition();
    }
    ~RondoDeviceCompHolder() override {
        // Listening ends first, or restoring the bounds would come back as a move.
        device.removeComponentListener(this);
        removeChildComponent(&device);
        device.setBounds(rect);
    }

    void setDeviceRect(juce::Rectangle<int> place) {
        // The device sits at the holder's corner, so without the guard its setBounds() would be
        // taken for a new place at (0, 0).
        const juce::ScopedValueSetter<bool> guard(moving, true);
        rect = place;
        device.setBounds(rect.withZeroOrigin());
        reposition();
    }

private:
    void reposition() {
        const juce::Rectangle<int> around = host.getContentBounds();
        corrections = 0;
        // Content at (500, 300) and a rect at (20, 10) give (520, 310). The target is stored
        // before setBounds() runs, because moved() compares with it.
        if (!around.isEmpty())
            setBounds(wanted = rect + around.getPosition());
        setVisible(!around.isEmpty());
    }

    // The display may tell of an earlier place after the last one was asked for.
    void moved() override {
        // Five corrections at most follow one reposition(), so a display that insists on another
        // place can't keep this going.
        if (getPosition() == wanted.getPosition() || corrections >= 5)
            return;
        ++corrections;
        // The holder may be gone when this runs, hence the SafePointer. It reads the target then,
        // so a newer one wins.
        juce::MessageManager::callAsync([there = SafePointer<RondoDeviceCompHolder>(this)] {
            if (there && there->isVisible())
                there->setBounds(there->wanted);
        });
    }

    void componentMovedOrResized(juce::Component&, bool, bool) override {
        if (!moving)
            setDeviceRect(device.getBounds());
    }
    void componentVisibilityChanged(juce::Component&) override {
        // This is the device's own flag: hiding the holder in reposition() doesn't delete it.
        if (!device.isVisible())
            delete this;
    }

    juce::Component& device;
    juce::Rectangle<int> rect, wanted;
    int corrections = 0;
    bool moving = false;
    // Declared last, so that the members its callback uses exist before it and outlive it.
    const HostWindow host;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(RondoDeviceCompHolder)
};

static RondoDeviceCompHolder* holder_of(const juce::Component& device) {
    return dynamic_cast<RondoDeviceCompHolder*>(device.getParentComponent());
}

static void AddAsChildWindow(juce::Component& device, void* native) {
    if (native)
        new RondoDeviceCompHolder(device, native); // which the device deletes when it vanishes
}

// --- What both have

RondoDeviceComponent::RondoDeviceComponent(rondowind* x) : window(x) {
    setOpaque(true);
    setBroughtToFrontOnMouseClick(true);
}

void RondoDeviceComponent::paint(juce::Graphics& g) {
    _jrgba color{1, 1, 1, 1};
    if (window->assoc)
        object_attr_getjrgba(window->assoc, "bgcolor"_sym, &color);
    // An opaque component must cover its whole area.
    color.alpha = 1;
    g.fillAll(juce_color_from_jrgba(color));
}

void RondoDeviceComponent::focusOfChildComponentChanged(FocusChangeType) {
    if (window->assoc)
        object_method(window->assoc, "activate"_sym, hasKeyboardFocus(true) ? -1L : 0L);
}

bool RondoDeviceComponent::takeContent() {
    juce::Component* component = nullptr;
    object_method(window->assoc, "getcomponent"_sym, &component);
    content = component;
    if (!component)
        return false;
    component->setSize(getWidth(), getHeight());
    addChildComponent(component);
    return true;
}

// Zooming keeps the middle of the view in its place, but a device has to show its corner.
void RondoDeviceComponent::takeScale() {
    // Compared before the factor is set, so that an update with the same zoom leaves the scroll
    // position alone.
    const bool changes =
        object_attr_getfloat(window->assoc, "zoomfactor"_sym) != window->scalefactor;
    object_attr_setfloat(window->assoc, "zoomfactor"_sym, window->scalefactor);
    if (changes)
        object_method(window->assoc, "scrollto"_sym, 0L, 0L);
}

void RondoDeviceComponent::tellEventsOfWindow() {
    if (window->assoc)
        object_method(window->assoc, "seteventcontextparam"_sym, window);
}

// --- Over the host's window

RondoDeviceWindowComponent::RondoDeviceWindowComponent(rondowind* x) : RondoDeviceComponent(x) {
    double r[4] = {};
    if (object_attr_getdouble_array(x->assoc, "windowrect"_sym, 4, r) != 4)
        return;
    const auto place = juce::Rectangle<double>(r[0], r[1], r[2], r[3]).toNearestInt();
    setBounds(r[0] != 0 || r[1] != 0 ? place : place.withZeroOrigin());
}

RondoDeviceWindowComponent::~RondoDeviceWindowComponent() {
    // Hiding deletes the holder, which would otherwise keep a reference to a destroyed device.
    makeInvisible();
}

void RondoDeviceWindowComponent::makeVisible(void* native) {
    if (!window->assoc)
        return;
    if (isVisible())
        makeInvisible();
    if (takeContent()) {
        // No holder exists yet, so this sets the device's own bounds, from which the new holder
        // takes its place.
        updateDeviceRects();
        content->setVisible(true);
    }
    setVisible(true);
    AddAsChildWindow(*this, native);
    tellEventsOfWindow();
}

void RondoDeviceWindowComponent::makeInvisible() {
    setVisible(false);
    if (isOnDesktop())
        removeFromDesktop();
    if (content)
        removeChildComponent(content);
    content = nullptr;
}

void RondoDeviceWindowComponent::updateDeviceRects() {
    if (!window->assoc)
        return;
    takeScale();
    if (!window->hasrects)
        return;
    const int64_t* const r = window->devicerects;
    // The last four values are the visible part within the first four. With 100, 50, 400, 300 and
    // 20, 10, 200, 150, the device lies at (120, 60), sized 200 by 150, and the content at (-20,
    // -10) keeps its full 400 by 300.
    const juce::Rectangle<int> place((int)(r[0] + r[4]), (int)(r[1] + r[5]), (int)r[6], (int)r[7]);
    if (RondoDeviceCompHolder* const holder = holder_of(*this))
        holder->setDeviceRect(place);
    else
        setBounds(place);
    if (content)
        content->setBounds((int)-r[4], (int)-r[5], (int)r[2], (int)r[3]);
}

void RondoDeviceWindowComponent::UnselectDevice() {
    if (hasKeyboardFocus(true))
        MakeParentKeyWindow(this);
}

// --- Inside the host's window

void RondoDeviceViewComponent::makeVisible(void* native) {
    if (isOnDesktop())
        removeFromDesktop();
    if (!native || !window->assoc)
        return;
    addToDesktop(0, native);
    setVisible(true);
    // Content from an earlier call is kept, since makeInvisible() here doesn't release it.
    if (!content) {
        if (!takeContent())
            return;
        content->setVisible(true);
    }
    updateDeviceRects();
    tellEventsOfWindow();
}

void RondoDeviceViewComponent::makeInvisible() {
    if (isOnDesktop())
        removeFromDesktop();
}

void RondoDeviceViewComponent::updateDeviceRects() {
    if (!window->assoc)
        return;
    takeScale();
    if (!window->hasrects)
        return;
    // The native window supplies the position, so the size alone is used.
    const int width = (int)window->devicerects[2], height = (int)window->devicerects[3];
    setSize(width, height);
    if (content)
        content->setBounds(0, 0, width, height);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
