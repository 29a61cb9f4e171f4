// A box that shows a patcher in itself, through a view of its own. It owns that view, and keeps it
// at the zoom of the canvas around it and at the place that the box's "offset" says.
#pragma once

#include "view/boxes/BoxComponent.h"

struct _patcherview;

class ViewHolderBoxComponent : public BoxComponent {
public:
    ViewHolderBoxComponent(PatcherComponent& patcherComponent, _jbox* shownBox);
    ~ViewHolderBoxComponent() override;

    _patcherview* getView() const; // or null
    void setView(_patcherview* view);
    void endView();
    void offsetChanged();

    using BoxComponent::paint;
    using BoxComponent::paintOverChildren;
    void paint(juce::Graphics&, const juce::AffineTransform&) override {} // the view draws itself
    void paintOverChildren(juce::Graphics& g, const juce::AffineTransform& transform) override;
    bool doesDisplayPatcherView() const override { return true; }
    bool lockedDragScroll() const override;
    void resized() override;
    void moved() override;

private:
    void fitView();
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
