// What bubbles say, where they lie, how they look and what their windows are to the display, against
// said.txt.
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "tests/support/objects.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "ui/dialogs/popup.h"
#include "view/boxes/BoxComponent.h"
#include "view/bubbles/CordProbe.h"
#include "view/bubbles/PointerHints.h"
#include "view/bubbles/PopupComponent.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/outlet.h"
#include "zub/preferences.h"

#include <functional>

namespace {

// Searches from the end of the list, so of several bubbles the last one is taken. Gives null if
// there is none.
MyBubbleMessageComponent* bubble() {
    juce::Desktop& desktop = juce::Desktop::getInstance();
    for (int i = desktop.getNumComponents(); --i >= 0;)
        if (auto* const each = dynamic_cast<MyBubbleMessageComponent*>(desktop.getComponent(i)))
            return each;
    return nullptr;
}

class SaidInBubbles : public ShownTest {
protected:
    // Adds one entry to the text that is compared at the end. Having no bubble is a result too and
    // is written down, so a bubble that fails to come or to go changes the text instead of
    // crashing the test.
    void look(const std::string& state) {
        if (!bubble())
            return note(state + "\n  nothing");
        bool itself = false, parts = false;
        // Both flags are filled in by reference. Only the first is used, but the call needs a
        // place for the second.
        bubble()->getInterceptsMouseClicks(itself, parts);
        note(state + "\n  window " + std::to_string(bubble()->getPeer()->getStyleFlags()) +
             (itself ? " takes clicks" : ""));
        all += shown(*bubble());
    }
};

} // namespace

// The checks are mostly in the stored text: each look() adds to it, and it is compared once at the
// end. Adding, removing or reordering these calls therefore changes what said.txt has to contain.
TEST_F(SaidInBubbles, LooksAsItDid) {
    if (!runs_on_display())
        return;
    start_objects();
    m_obj_init(); // which makes the preferences
    preferences_setlong("assistance", 1);
    preferences_setlong("helpinlockedpatchers", 1);
    _jpatcher* const p = new_patcher();
    _jbox* const pack =
        new_box(p, "newobj", R"({"text": "pack 0 0", "patching_rect": [10, 10, 90, 22]})");
    _jbox* const hinted = new_box(
        p, "viewbox", R"({"hint": "Größer", "annotation": "x", "patching_rect": [10, 50, 50, 20]})");
    // Has a hint as well as a method for its caption, to record which of the two is shown.
    _jbox* const plain =
        new_box(p, "viewbox", R"({"hint": "not this", "patching_rect": [90, 90, 50, 20]})");
    object_addmethod(
        plain, (method) + [](void*) { return "its own"; }, "getcaption", ATYPE_CANT, 0);
    _jpatchline* const cord = connect(pack, 0, hinted, 0);
    _patcherview* const view = ViewTest::show(p);
    PatcherComponent& canvas = *view->canvas;
    canvas.setTopLeftPosition(200, 150);
    canvas.setVisible(true);
    canvas.addToDesktop(0);
    canvas.toFront(true);
    ASSERT_TRUE(wait_until([&] { return canvas.getPeer()->isFocused(); }));
    const auto component = [&](_jbox* box) -> BoxComponent& {
        return *canvas.boxComponentFromBox(box);
    };
    PointerHints& hints = PointerHints::getInstance();
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"the second inlet", [&] { hints.showPort(component(pack), 1, false); }},
        {"the outlet", [&] { hints.showPort(component(pack), 0, true); }},
        {"a box", [&] { hints.showBox(&component(hinted)); }},
        {"its caption", [&] { hints.showCaption(component(hinted)); }},
        {"a caption of its own", [&] { hints.showCaption(component(plain)); }},
    };
    for (const double zoom : {1.0, 2.0}) {
        patcherview_set_zoomfactor(view, zoom);
        // Scrolls back after each change of zoom, so that the places written down don't depend on
        // where the zoom left the canvas.
        canvas.scrollTo(0, 0, false);
        for (const auto& [what, show] : cases) {
            // Each case starts from nothing. The wait begun by show() is then cut short by calling
            // the timer callback by hand.
            hints.hide();
            show();
            ((juce::Timer&)hints).timerCallback();
            look(what + std::string(zoom > 1 ? ", twice as large" : ""));
        }
    }
    patcherview_set_zoomfactor(view, 1);
    canvas.scrollTo(0, 0, false);
    juce::Component menu;
    // Any modal component will do as a menu. It has to be left again before the explanations,
    // which are recorded without one.
    menu.enterModalState(false);
    hints.showPort(component(pack), 0, false);
    ((juce::Timer&)hints).timerCallback();
    look("a port, behind a menu");
    menu.exitModalState(0);
    hints.explain(component(pack), "Two\nlines");
    look("an explanation");
    hints.explain({300, 200}, "There");
    look("one of a place");
    PointerHints::stopExplaining();
    look("no longer");

    {
        // The braces end the life of this popup before the next part, where bubble() would
        // otherwise find it instead of the new one.
        PopupComponent popup(component(hinted));
        popup.show("spoken");
        look("an object speaks");
    }
    void* const popup = popup_new();
    popup_show(popup, hinted, "Größer");
    // The text sent through popup_show arrives later, unlike that of the component used directly
    // above. The check for null after it keeps a missing bubble from ending the whole run.
    EXPECT_TRUE(wait_until([] { return bubble(); }));
    if (bubble()) {
        // The literal is UTF-8 and has to be converted as such, since a juce::String made straight
        // from a char pointer expects plain ASCII.
        EXPECT_EQ(bubble()->getText(), juce::String::fromUTF8("Größer"));
    }
    popup_free(popup);
    look("and is gone");

    // Has to be on before the number is sent, or the cord would have nothing to show.
    g_outlet_cache = 1;
    outlet_int(cord->outlet, 5);
    // In canvas coordinates this is 60, 40, as the canvas lies at 200, 150. That is in the gap
    // between the boxes, which end at 32 and begin at 50.
    juce::Desktop::setMousePosition({260, 190});
    CordProbe::getInstance().show(canvas.lineComponentFromLine(cord));
    look("a message runs through a cord");
    // The probe isn't told that the canvas was hidden. Its timer callback, called by hand next, is
    // its chance to notice.
    canvas.setVisible(false);
    ((juce::Timer&)CordProbe::getInstance()).timerCallback();
    look("which isn't seen any more");
    // Global, so it is switched off before the comparison and doesn't reach other tests.
    g_outlet_cache = 0;
    expect_stored("tests/view/bubbles/said.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
