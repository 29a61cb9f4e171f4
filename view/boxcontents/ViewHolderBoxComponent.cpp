/*
 * Shows a patcher inside a box by lending the canvas of an inner view to the box as its contained
 * component. No pointer to the view is kept: getView finds it through that component, so it is
 * null before setView and after endView. Moving or resizing the box leads to fitView, which passes
 * on the outer zoom and places the view again where needed.
 */
#include "view/boxcontents/ViewHolderBoxComponent.h"

#include "kernel/object/symbol_literal.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"

ViewHolderBoxComponent::ViewHolderBoxComponent(PatcherComponent& patcherComponent, _jbox* shownBox)
    : BoxComponent(patcherComponent, shownBox) {
    shownBox->growboth = 1;
}

ViewHolderBoxComponent::~ViewHolderBoxComponent() {
    endView();
}

_patcherview* ViewHolderBoxComponent::getView() const {
    const auto* const shown = dynamic_cast<PatcherComponent*>(getContainedComponent());
    return shown ? shown->getView() : nullptr;
}

void ViewHolderBoxComponent::setView(_patcherview* view) {
    view->canvas->setVisible(true);
    setContainedComponent(view->canvas, false);
    fitView();
    offsetChanged();
}

// The view is looked up first, since it can't be found once the component is forgotten. Forgetting
// comes before ending because ContainedComponent deletes what it still shows. A second call finds
// no view and ends nothing.
void ViewHolderBoxComponent::endView() {
    _patcherview* const view = getView();
    forgetContainedComponent(); // the view owns its canvas
    if (view)
        patcherview_end(view);
}

void ViewHolderBoxComponent::resized() {
    BoxComponent::resized();
    fitView();
}

void ViewHolderBoxComponent::moved() {
    BoxComponent::moved();
    fitView();
}

void ViewHolderBoxComponent::fitView() {
    _patcherview* const view = getView();
    if (!view)
        return;
    const double zoom = canvas.getZoomFactor();
    const bool zoomed = view->zoomfactor != zoom;
    if (zoomed)
        patcherview_set_zoomfactor(view, zoom);
    // The offset is applied again only if the zoom changed or the visible size differs from the
    // span stored in the view.
    const _rect seen = view->canvas->getVisibleCanvasRect();
    const _rect& span = view->minimumviewspan;
    if (zoomed || seen.width != span.width || seen.height != span.height)
        offsetChanged();
}

// The place of the patcher's origin in the box.
void ViewHolderBoxComponent::offsetChanged() {
    // An offset of 10, -20 reaches the inner canvas as -10, 20.
    double offset[2] = {};
    object_attr_getdouble_array(box, "offset"_sym, 2, offset);
    if (_patcherview* const view = getView())
        view->canvas->updateOffset(-offset[0], -offset[1]);
}

bool ViewHolderBoxComponent::lockedDragScroll() const {
    return object_attr_getlong(box, "lockeddragscroll"_sym);
}

void ViewHolderBoxComponent::paintOverChildren(juce::Graphics& g,
                                               const juce::AffineTransform& transform) {
    // Black needs both attributes. Without them an unlocked canvas still gets a light blue
    // outline, and a locked one none.
    const bool edge =
        object_attr_getlong(box, "viewvisibility"_sym) && object_attr_getlong(box, "border"_sym);
    if (edge || !canvas.getLocked()) {
        g.setColour(edge ? juce::Colours::black : juce::Colours::lightblue);
        g.drawRect(getLocalBounds().reduced(getMarginForScreen()), 1);
    }
    BoxComponent::paintOverChildren(g, transform);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
