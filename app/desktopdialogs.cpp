// Questions and warnings, which wait for the user in an event loop of their own, in which the
// program goes on.
#include "app/displayanswers.h"
#include "app/settings/translation.h"
#include "graphics/readabletext.h"
#include "platform/desktop.h"
#include "ui/dialogs/QuestionWindow.h"
#include "ui/dialogs/filedialogs.h"
#include "ui/frameclue.h"

#include <utility>

namespace {

// The function that was there before; it answers when there is no display.
decltype(g_desktop.advise) s_advise_log;

juce::Component* component_of(const void* view) {
    // A null view ends the loop at once, and the question then belongs to no window.
    for (int i = juce::ComponentPeer::getNumPeers(); view && --i >= 0;)
        if (juce::ComponentPeer* peer = juce::ComponentPeer::getPeer(i);
            peer->getNativeHandle() == view)
            return &peer->getComponent();
    return nullptr;
}

// Whether everything stays as it is.
bool cancels(const char* button) {
    const juce::String title = readable_text(button);
    for (const char* const each : {"Cancel", "Later", "Stop and Fix Problem"})
        if (title == each || title == String_tr(each))
            return true;
    return false;
}

long advise_window(void* view, const char* message, const char* explanation, const char* button1,
                   const char* button2, const char* button3, long enable1, long enable2,
                   long enable3) {
    if (!has_display())
        return s_advise_log(view, message, explanation, button1, button2, button3, enable1, enable2,
                            enable3);
    QuestionWindow window(readable_title(message), readable_title(explanation), component_of(view));
    // The answers don't follow the order of the buttons: the first gives 1, the second 3 and the
    // third 2. Without a third button, closing the window starts out as the second one's answer.
    const long third = button3 && *button3 ? 2 : 3;
    const struct {
        const char* title;
        long enabled, answer;
    } buttons[] = {{button1, enable1, 1}, {button2, enable2, 3}, {button3, enable3, third}};
    long escape = third;
    bool first = true;
    for (const auto& button : buttons) {
        if (!button.title)
            continue;
        // Closing the window must never do what nobody chose.
        const bool goesback = cancels(button.title);
        // With "Save", "Cancel" and "Don't Save", it begins as 2, which is "Don't Save", and
        // "Cancel" turns it into 3. If several buttons cancel, the last one counts.
        if (goesback)
            escape = button.answer;
        juce::KeyPress key;
        // The first button gets Return even if it cancels, and then has no Escape key.
        if (std::exchange(first, false))
            key = juce::KeyPress(juce::KeyPress::returnKey);
        else if (goesback && button.enabled)
            key = juce::KeyPress(juce::KeyPress::escapeKey);
        window.addButton(readable_text(button.title), (int)button.answer, key);
        // The window's last child is the button that was just added.
        juce::Component& added = *window.getChildComponent(window.getNumChildComponents() - 1);
        added.setEnabled(button.enabled != 0);
        if (readable_text(button.title) == String_tr("Don't Save"))
            set_frameclue(added, "dialog_dontsave");
    }
    window.layOut();
    const int answer = window.runModalLoop();
    // The loop gives 0 when the window was closed without a button, which is why no button has 0
    // as its answer.
    return answer ? answer : escape;
}

} // namespace

void desktopdialogs_init() {
    // A second call would otherwise store advise_window as its own substitute, and without a
    // display it would call itself without end.
    if (g_desktop.advise != advise_window)
        s_advise_log = std::exchange(g_desktop.advise, advise_window);
    g_desktop.getfile = filedialog_open;
    g_desktop.savefile = filedialog_save;
    g_desktop.choosefolder = filedialog_folder;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
