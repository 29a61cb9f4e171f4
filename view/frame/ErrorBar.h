// Shows the errors of a patcher above its canvas, the oldest first. A click on the text leads to
// the object that raised it, the round button dismisses it.
#pragma once

#include "ui/widgets/MessageBarComponent.h"

struct _patcherview;

class ErrorBar : public MessageBarComponent, private MessageBarComponentListener {
public:
    // Shows, changes or removes the bar of the view's frame, as the patcher has errors.
    static void update(_patcherview* view);

private:
    explicit ErrorBar(_patcherview* patcherview);

    void messageBarClicked(MessageBarComponent*) override;
    void messageBarClearButtonClicked(MessageBarComponent*) override;
    void messageBarLinkButtonClicked(MessageBarComponent*, juce::Button* button) override;

    _patcherview* const view; // owns the frame, which owns this
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
