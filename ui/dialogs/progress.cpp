/*
 * Lets a long task on the main thread show how far it is and be cancelled. The task makes a
 * record, reports to it as it goes and frees it at the end. The modal window is only built by a
 * report that comes late enough, and its events are handled inside the reports.
 */
#include "ui/dialogs/progress.h"

#include "app/settings/translation.h"
#include "ui/dialogs/QuestionWindow.h"

#include <memory>

namespace {

constexpr juce::uint32 MOMENT = 400, BETWEEN = 40; // milliseconds

struct progress {
    juce::String title;
    juce::uint32 started = juce::Time::getMillisecondCounter(), updated = 0;
    std::unique_ptr<juce::AlertWindow> window;
    double done = 0; // the bar reads it
    bool cancelled = false;
};

} // namespace

void* progress_new(const char* title) {
    return new progress{juce::String::fromUTF8(title)};
}

long progress_update(void* data, double done, const char* what) {
    auto* const x = (progress*)data;
    const juce::uint32 now = juce::Time::getMillisecondCounter();
    x->done = done;
    // Unsigned differences stay right when the millisecond counter wraps round. A report 399 ms
    // after the start, or 39 ms after the last one shown, only stores the value for the bar.
    if (x->cancelled || now - x->started < MOMENT || now - x->updated < BETWEEN)
        return !x->cancelled;
    x->updated = now;
    if (!x->window) {
        x->window = std::make_unique<juce::AlertWindow>(x->title, juce::String(),
                                                        juce::MessageBoxIconType::NoIcon);
        x->window->addProgressBarComponent(x->done);
        x->window->addButton(String_tr("Cancel"), 0, juce::KeyPress(juce::KeyPress::escapeKey));
        x->window->enterModalState(true);
    }
    x->window->setMessage(juce::String::fromUTF8(what));
    juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    // The button and the escape key end the modal state, which is how a cancel is noticed. It is
    // final, as later reports return before this line.
    x->cancelled = !x->window->isCurrentlyModal(false);
    return !x->cancelled;
}

void progress_free(void* data) {
    delete (progress*)data;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
