/*
 * Keeps one colour window and passes the user's choices to a receiver as messages. The init
 * function must come before show, which builds the window on demand; setcolor reaches only a
 * window that exists. A change in the selector arrives in changeListenerCallback, which drops a
 * colour it already knows and hands others to tell. While tell is calling the receiver, s_changing
 * makes setcolor do nothing.
 */
#include "ui/dialogs/desktopcolorpanel.h"

#include "app/settings/translation.h"
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "ui/ZubLookAndFeel.h"
#include "zub/quit.h"
#include "zub/typedmess.h"

#include <juce_gui_extra/juce_gui_extra.h>

#include <memory>
#include <utility>

namespace {

bool s_initialised;
void* s_receiver;
bool s_changing; // the receiver is told, or sets the colour itself

// A receiver without a method for the message is skipped. color is null for "panelclosing";
// otherwise it points to a local of the caller and is valid only during the call.
void tell(symbol* message, const _jrgba* color) {
    const method receive = s_receiver ? zgetfn(s_receiver, message) : nullptr;
    if (!receive || s_changing)
        return;
    s_changing = true;
    receive(s_receiver, color);
    s_changing = false;
}

class ColorWindow : public juce::DocumentWindow, private juce::ChangeListener {
public:
    explicit ColorWindow(bool withAlpha)
        : DocumentWindow(String_tr("Colors"), interface_color("menu_background"_sym), closeButton),
          showsAlpha(withAlpha),
          selector((withAlpha ? juce::ColourSelector::showAlphaChannel : 0) |
                   juce::ColourSelector::showColourAtTop | juce::ColourSelector::editableColour |
                   juce::ColourSelector::showSliders | juce::ColourSelector::showColourspace) {
        selector.setColour(juce::ColourSelector::backgroundColourId,
                           interface_color("menu_background"_sym));
        selector.setSize(300, 340);
        selector.addChangeListener(this);
        setUsingNativeTitleBar(true);
        setContentNonOwned(&selector, true);
        centreWithSize(getWidth(), getHeight());
    }

    // shown is stored too, so that a change message still to come finds the colour known and
    // doesn't report it to the receiver.
    void setColor(juce::Colour color) {
        shown = color;
        selector.setCurrentColour(color, juce::dontSendNotification);
    }
    void closeButtonPressed() override {
        setVisible(false);
        tell("panelclosing"_sym, nullptr);
    }

    const bool showsAlpha;

private:
    // Comes by message, also after the colour was set from outside.
    void changeListenerCallback(juce::ChangeBroadcaster*) override {
        const juce::Colour now = selector.getCurrentColour();
        if (now == std::exchange(shown, now))
            return;
        const _jrgba color = jrgba_from_juce_color(now);
        tell("colorchanged"_sym, &color);
    }

    juce::ColourSelector selector;
    juce::Colour shown;
};

// The pointer is never destroyed at exit; the quit task empties it and so deletes the window.
std::unique_ptr<ColorWindow>& window() {
    static auto& made = *new std::unique_ptr<ColorWindow>;
    return made;
}

} // namespace

void cocoa_utils_colorpanel_init(void* receiver) {
    if (!std::exchange(s_initialised, true))
        quittask_install((method) + [](void*) { window() = nullptr; }, nullptr);
    s_receiver = receiver;
}

void cocoa_utils_colorpanel_show(const _jrgba* color, long showsalpha) {
    if (!s_initialised)
        return;
    // The alpha slider is fixed when the selector is built, so a different wish needs a new
    // window. Otherwise the old one is used again, even if it was closed.
    if (!window() || window()->showsAlpha != (showsalpha != 0))
        window() = std::make_unique<ColorWindow>(showsalpha != 0);
    window()->setColor(juce_color_from_jrgba(*color));
    window()->setVisible(true);
    window()->toFront(true);
}

void cocoa_utils_colorpanel_setcolor(const _jrgba* color) {
    if (window() && !s_changing)
        window()->setColor(juce_color_from_jrgba(*color));
}
