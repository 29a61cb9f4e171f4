// How the panel and the wells of colours lay themselves out and are drawn.
#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/offscreenwindow.h"
#include "ui/colour/ColorWellComponent.h"
#include "ui/colour/JColourSelector.h"
#include "ui/colour/colorwell.h"
#include "zub/object.h"
#include "zub/typedmess.h"

namespace {
using Colours = ShownTest;

// With some swatches of its own.
class Selector : public JColourSelector {
public:
    using JColourSelector::JColourSelector;
    // The panel asks here how many swatches to show. The list starts empty, so there are none
    // until a test fills it; the two methods below need an index within it.
    int getNumSwatches() const override { return (int)colours.size(); }
    juce::Colour getSwatchColour(int index) const override { return colours[(size_t)index]; }
    void setSwatchColour(int index, const juce::Colour& c) override { colours[(size_t)index] = c; }
    std::vector<juce::Colour> colours;
};
} // namespace

TEST_F(Colours, ArePickedInAPanel) {
    Offscreen<juce::Component> window;
    window.setSize(400, 500);
    window.addToDesktop(0);
    window.setVisible(true);
    // The sections are bits: each of the five is tried alone, then none with 0, and all together
    // with 31, which is 1 + 2 + 4 + 8 + 16.
    for (const int sections : {0, 1, 2, 4, 8, 16, 31}) {
        Selector selector(sections, 4, 7);
        selector.setDisplayMode(JColourSelector::bytes);
        // Only the panel with all sections gets swatches, nine of them, half transparent.
        selector.colours.assign(sections == 31 ? 9 : 0, juce::Colours::orange.withAlpha(0.5f));
        window.addAndMakeVisible(selector);
        // The digits are alpha, red, green and blue, so this is a dark blue at about half alpha.
        selector.setCurrentColour(juce::Colour(0x80204060));
        // The lower height shows what the layout does when there is little room.
        for (const int height : {420, 100}) {
            selector.setSize(300, height);
            show("sections " + std::to_string(sections), selector);
        }
        selector.setSize(300, 420);
        // The first three sets lie within 0 to 1, ends included. The last lies outside with all
        // its values, and the noted colour records what the panel makes of that.
        for (const auto& [hue, saturation, brightness] :
             {std::tuple(0.f, 1.f, 1.f), {0.5f, 0.f, 0.5f}, {1.f, 0.5f, 0.f}, {2.f, -1.f, 3.f}}) {
            selector.setHue(hue);
            selector.setSV(saturation, brightness);
            note("  " + selector.getCurrentColour().toString().toStdString());
        }
        selector.setEmbedded(true);
        if (sections != 31)
            continue;
        show("embedded", selector);
        // Each event comes a second after the one before, so that two presses are not taken for a
        // double-click.
        juce::int64 now = juce::Time::currentTimeMillis();
        const auto send = [&](juce::Point<float> at, int buttons) {
            window.peer().handleMouseEvent(juce::MouseInputSource::InputSourceType::mouse, at,
                                           juce::ModifierKeys(buttons), 0, 0, now += 1000);
        };
        // Each round moves the mouse to a point, presses there, drags by 3, 20 and lets go back at
        // the point, so the colour is noted when the button is up again.
        for (const juce::Point<float> at : {juce::Point<float>(30, 80), {100, 150}, {290, 100}}) {
            send(at, 0);
            send(at, juce::ModifierKeys::leftButtonModifier);
            send(at + juce::Point<float>(3, 20), juce::ModifierKeys::leftButtonModifier);
            send(at, 0);
            note("  dragged " + selector.getCurrentColour().toString().toStdString());
        }
        // Relies on the swatches being the last children that the panel adds.
        juce::Component* const swatch =
            selector.getChildComponent(selector.getNumChildComponents() - 1);
        // The panel was never moved from 0, 0 in the window, so the bounds of its child serve as
        // window coordinates.
        send(swatch->getBounds().getCentre().toFloat(), 0);
        show("a swatch below the mouse", *swatch);
        // The button is found by its text. The synchronous notification lets the panel react
        // before the swatch is drawn again.
        for (juce::Component* const each : selector.getChildren())
            if (auto* const button = dynamic_cast<juce::TextButton*>(each);
                button && button->getButtonText() == "store")
                button->setToggleState(true, juce::sendNotificationSync);
        show("about to store", *swatch);
        // Takes the mouse off the swatch before the panel goes at the end of the round.
        send({1, 1}, 0);
    }
    expect_stored("tests/ui/colour/panel.txt", all);
}

// Draws 16 wells, four previews with four sets of attributes each, one of the previews with a name
// that is not known. Every well is drawn plain, active and pressed at two places.
TEST_F(Colours, AreShownInWells) {
    _jpatcher* const patcher = new_patcher();
    for (const char* const preview : {"", "rect_fill", "text_letter", "no such one"})
        for (
            const char* const more :
            {R"("color": [1, 0.5, 0, 1])", R"("color": [1, 0.5, 0, 0.25])",
             R"("color": [1, 0.5, 0, 1], "enable": 0)",
             R"("color": [1, 0.5, 0, 1], "isfillattr": 1, "filltype": 1, "color2": [0, 0, 1, 1])"}) {
            const std::string json =
                std::string(R"({"patching_rect": [0, 0, 30, 20], "bgcolor": )") +
                R"([0.8, 0.8, 0.8, 1], "preview": ")" + preview + "\", " + more + "}";
            auto* const well = (colorwell*)new_box(patcher, "colorwell", json.c_str());
            _patcherview* const view = ViewTest::show(patcher, 100, 50);
            OffscreenWindow window(view);
            juce::Component* contained = nullptr;
            object_method(view, "getcontainedcomponent"_sym, well, &contained);
            auto* const component = dynamic_cast<ColorWellComponent*>(contained);
            ASSERT_TRUE(component);
            show(std::string(preview) + " " + more, *component);
            // The well stays active for the drawings that follow, so those show it both active and
            // pressed.
            component->setActive(true);
            show("  active", *component);
            window.press({5, 10});
            show("  pressed", *component);
            // The button is still down from the press at 5, 10. Moving on and letting go at 90,
            // 40, outside the box of 30 by 20, ends that press away from the well, so that the
            // next one at 28 is a new press.
            window.press({28, 10});
            window.release({90, 40});
            window.press({28, 10});
            show("  pressed at the right", *component);
            // Again the mouse is dragged off the well before the button is let go.
            window.press({60, 40});
            window.release({90, 40});
            // The patcher serves for all rounds, so view and well are freed here and the next view
            // shows a single well.
            object_free(view);
            object_free(well);
        }
    expect_stored("tests/ui/colour/wells.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
