#include "view/boxcontents/ContainedComponent.h"

#include "kernel/object/symbol_literal.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/canvas/modifiers.h"
#include "view/patcherview.h"
#include "zub/jbox.h"
#include "zub/typedmess.h"

#include <cmath>

void BoxComponentMouseListener::mouseEnter(const juce::MouseEvent& event) {
    canvas.moveMouseTo(box, event);
}

void BoxComponentMouseListener::mouseMove(const juce::MouseEvent& event) {
    canvas.moveMouseTo(box, event);
}

// Not when it only goes from one part of the component to another.
void BoxComponentMouseListener::mouseExit(const juce::MouseEvent& event) {
    auto* const all = event.eventComponent->findParentComponentOfClass<ContainedComponent>();
    if (!all || !all->contains(all->getLocalPoint(event.eventComponent, event.position)))
        canvas.moveMouseTo(nullptr, event);
}

// The component hears of the press itself; the patcher learns which box has it.
void BoxComponentMouseListener::mouseDown(const juce::MouseEvent&) {
    canvas.focusPressed(box);
}

ContainedComponent::ContainedComponent(PatcherComponent& patcherComponent, _jbox* shownBox,
                                       juce::Component* c, bool isScaled)
    : canvas(patcherComponent), box(shownBox), scaled(isScaled), shown(c),
      listener(patcherComponent, shownBox) {
    setInterceptsMouseClicks(false, true);
    addChildComponent(c); // its maker says whether it is seen
    c->addMouseListener(&listener, true);
}

ContainedComponent::~ContainedComponent() {
    delete release();
}

juce::Component* ContainedComponent::release() {
    juce::Component* const c = shown;
    shown = nullptr;
    if (c)
        c->removeMouseListener(&listener);
    return c;
}

void ContainedComponent::resized() {
    if (!shown)
        return;
    if (!scaled) {
        shown->setBounds(getLocalBounds());
        return;
    }
    const double zoom = canvas.getZoomFactor();
    const auto unscaled = [zoom](int pixels) { return (int)std::ceil(pixels / zoom - 0.001); };
    shown->setTransform(canvas.getZoomController().getTransform());
    shown->setBounds(0, 0, unscaled(getWidth()), unscaled(getHeight()));
}

// A box above this one, or a canvas that is being edited, gets the mouse itself.
bool ContainedComponent::hitTest(int x, int y) {
    if (!shown || !juce::Component::hitTest(x, y))
        return false;
    const juce::ModifierKeys keys = juce::ModifierKeys::currentModifiers;
    const BoxComponent* const holder = canvas.boxComponentFromBox(box);
    if (!holder || (keys.isCommandDown() && keys.isShiftDown() && holder->lockedDragScroll()))
        return false;
    double cx, cy;
    canvas.componentPositionToCanvas(*this, x, y, cx, cy);
    int32_t kind = HIT_NOTHING;
    _jbox* hit = nullptr;
    jpatcher_hittest(canvas.getPatcher(), canvas.getView(), &kind, &hit, nullptr, cx, cy);
    return hit == box &&
           (kind == HIT_CONTENTS || (kind == HIT_BOX && wantsMouseWhileEdited({x, y}, {cx, cy})));
}

// Some boxes are used while the patcher is edited. What is around their contents moves them.
bool ContainedComponent::wantsMouseWhileEdited(juce::Point<int> position, _pt onCanvas) const {
    typedef long (*wantsmethod)(void*, void*, _pt, long);
    const auto wants = (wantsmethod)zgetfn(box, "wantsunlockedinteraction"_sym);
    if (!wants)
        return false;
    _rect rect;
    jbox_get_rect_for_view(box, canvas.getView(), &rect);
    const juce::Point<int> inside = shown->getLocalPoint(this, position);
    return wants(box, canvas.getView(), {onCanvas.x - rect.x, onCanvas.y - rect.y},
                 zub_modifiers_from_juce_modifier_keys(juce::ModifierKeys::currentModifiers, 0)) ||
           shown->getComponentAt(inside) != shown; // a button, say
}

void ContainedComponent::paintPicture(juce::Graphics& target, float scale) {
    if (!shown || !shown->isVisible())
        return;
    const juce::Graphics::ScopedSaveState saved(target);
    target.addTransform(
        juce::AffineTransform::scale(scaled ? scale : scale / (float)canvas.getZoomFactor()));
    shown->paintEntireComponent(target, false);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
