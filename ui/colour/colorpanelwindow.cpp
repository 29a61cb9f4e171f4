/*
 * Shows the colour selector in one floating window and passes what the user picks to a single
 * receiver. The three functions at the end are the way in: the receiver is set first, showing then
 * creates the window if needed, and later colours go to its selector. A change in the selector
 * comes back through the change listener as a message to the receiver.
 */
#include "ui/colour/colorpanelwindow.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/colour/JColourSelector.h"
#include "ui/menus/ZubMenuModel.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <memory>
#include <utility>

static void* s_receiver;
static bool s_telling; // what the receiver makes of a colour is no news

namespace {

class ColorPanelWindow : public juce::DocumentWindow,
                         public juce::DragAndDropContainer,
                         private juce::ChangeListener {
public:
    ColorPanelWindow()
        : DocumentWindow(juce::String::fromUTF8(str_tr("Colors")), juce::Colours::white,
                         closeButton, false),
          selector(JColourSelector::showAlpha | JColourSelector::showColourAtTop |
                       JColourSelector::showSliders | JColourSelector::showColourspace |
                       JColourSelector::showButtons,
                   4, 7) {
        setUsingNativeTitleBar(true);
        selector.setEmbedded(true);
        selector.addChangeListener(this);
        // The selector is a member, so the window must not own and delete it.
        setContentNonOwned(&selector, true);
        setResizable(true, false);
        setResizeLimits(260, 380, 1000, 1200);
        addKeyListener(&jm_shortcuts()); // undo reaches the patcher in front
        centreWithSize(getWidth(), getHeight());
        addToDesktop();
    }
    ~ColorPanelWindow() override { selector.removeChangeListener(this); }

    void setColor(const _jrgba& color) {
        selector.setCurrentColour(juce_color_from_jrgba(color), true);
    }

    int getDesktopWindowStyleFlags() const override {
        return DocumentWindow::getDesktopWindowStyleFlags() | juce::ComponentPeer::windowIsFloating;
    }

    void closeButtonPressed() override {
        // Closing only hides the window, which is kept for the next show.
        setVisible(false);
        if (s_receiver)
            object_method(s_receiver, "panelclosing"_sym);
    }

private:
    void changeListenerCallback(juce::ChangeBroadcaster*) override {
        const _jrgba color = jrgba_from_juce_color(selector.getCurrentColour());
        if (!s_receiver || s_telling)
            return;
        // The call is synchronous, so a receiver that answers with cocoa_utils_colorpanel_setcolor
        // finds the flag set, and the selector keeps the colour the user picked.
        s_telling = true;
        object_method(s_receiver, "colorchanged"_sym, &color);
        s_telling = false;
    }

    ColourSelectorWithSwatches selector;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(ColorPanelWindow)
};

// Made when it is first shown, and gone before the framework is.
struct Panel : juce::DeletedAtShutdown {
    // The pointer is cleared before the window member is destroyed, so nothing can reach a
    // half-destroyed window through it.
    ~Panel() override { s_panel = nullptr; }
    ColorPanelWindow window;
    static inline Panel* s_panel;
};

} // namespace

void cocoa_utils_colorpanel_init(void* receiver) {
    s_receiver = receiver;
}

void cocoa_utils_colorpanel_show(const _jrgba* color, long) {
    if (!s_receiver)
        return;
    if (!Panel::s_panel)
        Panel::s_panel = new Panel;
    ColorPanelWindow& window = Panel::s_panel->window;
    // The colour is set before the window becomes visible, so that the previous one does not flash
    // up.
    window.setColor(*color);
    window.setVisible(true);
    window.toFront(true);
}

void cocoa_utils_colorpanel_setcolor(const _jrgba* color) {
    // Before the first show there is no window to colour, and the call does nothing.
    if (Panel::s_panel && !s_telling)
        Panel::s_panel->window.setColor(*color);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
