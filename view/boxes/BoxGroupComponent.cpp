// The outline of a group of boxes in one view. The group owns it, and the canvas ends it first.
#include "view/boxes/BoxGroupComponent.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "view/boxes/BoxComponent.h"
#include "view/boxes/BoxScalingComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>

// The last argument to the base is false, so an outline is built without a parent and nothing is
// seen until show() puts it into a layer. A select() before that only records the state, from
// which show() then picks the layer.
class BoxGroupComponent : public BoxScalingComponent {
public:
    BoxGroupComponent(PatcherComponent& patcherComponent, _jboxgroup* shownGroup,
                      const std::vector<_jbox*>& members)
        : BoxScalingComponent(patcherComponent, SCALE_SPACING, members, {}, false),
          group(shownGroup) {
        setWantsRectangles(false);
        setAllowMoveSizingMode(false);
        canvas.addGroupOutline(this);
        // Comes after the outline is registered, so that the canvas already knows of it when it
        // goes over its selected boxes.
        canvas.updateSelectedBoxesForView();
    }
    ~BoxGroupComponent() override {
        canvas.removeGroupOutline(this);
        // The pointer tells the group which outline goes. The object is already being destroyed
        // here, so the receiver can only forget it and must not delete it again.
        object_method(group, "componentnotify"_sym, "free"_sym, this);
        canvas.updateSelectedBoxesForView();
    }

    _patcherview* getPatcherView() const { return canvas.getView(); }

    void show() {
        if (selected && getParentComponent())
            return;
        getLayer().addAndMakeVisible(this);
        // A fade() may still be running. `false` stops it where it stands instead of jumping to
        // its end, and the alpha is then set back by hand.
        juce::Desktop::getInstance().getAnimator().cancelAnimation(this, false);
        setAlpha(1);
        updateComponentBounds();
    }

    // A box that has come has no handles of its own any more, and one that has left gets them.
    void setBoxes(const std::vector<_jbox*>& members) {
        const bool areSame = getBoxes() == members;
        // The base takes the new list even if it is the same, because it also measures the frame
        // again. Only the canvas's update is spared.
        updateBoxes(members);
        if (!areSame)
            canvas.updateSelectedBoxesForView();
    }

    void fade() {
        juce::Component* const parent = getParentComponent();
        if (!parent)
            return;
        // This must happen while the outline still has its parent, since the fading picture is
        // shown there. The outline itself can leave at once.
        juce::Desktop::getInstance().getAnimator().fadeOut(this, PatcherComponent::s_boxfadetime);
        parent->removeChildComponent(this);
    }

    void select(bool isSelected) {
        // Set first, since getLayer() and the handles below depend on it.
        selected = isSelected;
        setWantsRectangles(selected && !boxgroup_isopen(canvas));
        if (!getParentComponent())
            return;
        getLayer().addAndMakeVisible(this);
        updateComponentBounds();
        repaint();
    }

    using BoxScalingComponent::paint;
    void paint(juce::Graphics& g, const juce::AffineTransform& transform) override {
        if (getFrame().width <= 0) // the last of the boxes has left the presentation
            return;
        setColour(juce_color_from_jrgba(canvas.getPatcher()->editingbgcolor)
                      .contrasting(0.75f)
                      .withAlpha(selected ? 0.75f : 0.25f));
        BoxScalingComponent::paint(g, transform);
    }

private:
    // A selected outline lies in the layer that is hidden during a drag, any other one among the
    // patching tools.
    juce::Component& getLayer() const {
        return selected ? canvas.getHideWhenDraggingLayer() : canvas.getPatchingToolsLayer();
    }

    _jboxgroup* const group;
    bool selected = false;
};

bool boxgroup_isopen(const PatcherComponent& canvas) {
    BoxComponent* const alone = canvas.getGroupIndividualSelection();
    long count = 0;
    atom* atoms = nullptr;
    // A result other than zero means that no list came back, and nothing is freed then.
    if (!alone || !alone->isSelected() ||
        jboxgroup_boxes_forbox((_jbox*)alone->getObject(), &count, &atoms))
        return false;
    // Members without a component on this canvas don't count. With three boxes in a group and only
    // `alone` selected the group is open; as soon as a second one is selected it is not.
    const bool others = std::any_of(atoms, atoms + count, [&](const atom& a) {
        const BoxComponent* const member = canvas.boxComponentFromBox(atom_getobj(&a));
        return member && member != alone && member->isSelected();
    });
    // The array is ours to free, but only after the search has read it.
    sysmem_freeptr(atoms);
    return !others;
}

static std::vector<_jbox*> boxes_of(long count, const atom* atoms) {
    std::vector<_jbox*> boxes;
    for (long i = 0; i < count; ++i)
        boxes.push_back((_jbox*)atom_getobj(atoms + i));
    return boxes;
}

void* boxgroupcomponent_new(void* view, _jboxgroup* group, long count, const atom* boxes) {
    PatcherComponent* const canvas = view ? ((_patcherview*)view)->canvas : nullptr;
    // Without a view, or with a view that has no canvas, there is no outline and the caller gets
    // null.
    return canvas ? new BoxGroupComponent(*canvas, group, boxes_of(count, boxes)) : nullptr;
}

void boxgroupcomponent_free(void* component) {
    delete (BoxGroupComponent*)component;
}

void boxgroupcomponent_setboxes(void* component, long count, const atom* boxes) {
    ((BoxGroupComponent*)component)->setBoxes(boxes_of(count, boxes));
}

void boxgroupcomponent_setselected(void* component, long selected) {
    ((BoxGroupComponent*)component)->select(selected != 0);
}

void boxgroupcomponent_show(void* component) {
    ((BoxGroupComponent*)component)->show();
}

void boxgroupcomponent_fade(void* component) {
    ((BoxGroupComponent*)component)->fade();
}

void* boxgroupcomponent_getpatcherview(void* component) {
    return ((BoxGroupComponent*)component)->getPatcherView();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
