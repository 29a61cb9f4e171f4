// What is dragged over a canvas. The box under the mouse gets it when it has a use for it, else the
// patcher.
#include "kernel/object/symbol_literal.h"
#include "patcher/dragging/jdrag.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/typedmess.h"

#include <utility>

void* PatcherComponent::getDragReceiver(_jdrag* drag, juce::Point<int> point) {
    _jbox* const box = targetAt(*this, point.toFloat()).box;
    const method accepts = box ? zgetfn(box, "acceptsdrag"_sym) : nullptr;
    if (!accepts)
        return view->patcher;
    std::vector<dropaction> actions = std::exchange(*drag->actions, {});
    const char forcemenu = drag->forcemenu;
    const bool taken = accepts(box, drag, view) != nullptr;
    *drag->actions = std::move(actions);
    drag->forcemenu = forcemenu;
    return taken ? (void*)box : view->patcher;
}

void* PatcherComponent::getDragReference() {
    return view;
}

juce::Point<int> PatcherComponent::getDragPoint(juce::Point<int> point) {
    double x, y;
    componentPositionToCanvas(*this, point.x, point.y, x, y);
    return juce::Point<double>(x, y).roundToInt();
}

// The framework asks only once, though another box may take the files. Inside a box, those around
// the canvas may want them.
bool PatcherComponent::isInterestedInFileDrag(const juce::StringArray& files) {
    return DragRecipient::isInterestedInFileDrag(files) || view->holder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
