/*
 * Shows short hints in a bubble after a delay, and longer explanations at once. showPort, showBox
 * and showCaption each drop the earlier hint and pass their text to `wait`, which starts a timer;
 * its callback builds the bubble. `box` and `port` remember what the hint is about: they let
 * showPort and showBox ignore repeated calls and tell the callback where to point. Explanations
 * have a bubble of their own, which `hide` leaves open.
 */
#include "view/bubbles/PointerHints.h"

#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/names/description.h"
#include "patcher/saving/patcherproject.h"
#include "ui/windows/jclue.h"
#include "view/boxes/BoxComponent.h"
#include "view/canvas/PatcherComponent.h"
#include "zub/class.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/preferences.h"
#include "zub/typedmess.h"

#include <utility>

PointerHints& PointerHints::getInstance() {
    if (!instance)
        instance = new PointerHints;
    return *instance;
}

PointerHints::~PointerHints() {
    hide();
    delete explanation.getComponent();
    instance = nullptr;
}

void PointerHints::hide() {
    stopTimer();
    box = nullptr;
    // -1 stands for the box as a whole.
    port = -1;
    delete bubble.getComponent();
}

// The callback uses `box` without owning it, so a box must be forgotten before it is gone.
void PointerHints::forget(const BoxComponent* gone) {
    if (instance && instance->box == gone)
        instance->hide();
}

void PointerHints::wait(BoxComponent& forBox, const juce::String& text, int milliseconds) {
    box = &forBox;
    // The box is remembered even if there is no text, so the same target isn't looked up again;
    // only the timer is left out.
    waiting = text;
    if (waiting.isNotEmpty())
        startTimer(milliseconds);
}

// What is said of ports whose class says nothing.
static const char* usual_clue(_jbox* box, int index, bool isOutlet, bool isCold) {
    // The order of the tests decides: a cold inlet is called cold even if the object takes
    // signals, and the signal test asks the object as a whole, not the single inlet.
    if (isOutlet)
        return outlet_gets2(jbox_getoutlet(box, index), nullptr, nullptr) == "signal"_sym
                   ? "outlet_signal"
                   : "outlet";
    if (isCold)
        return "inlet_cold";
    if (zgetfn(jbox_get_object(box), "signal"_sym))
        return "inlet_signal";
    const bool isPatcher = jpatcher_is_patcher(jbox_get_object(box)); // none of its inlets is main
    // An object with two inlets gets "inlet_hot" for one that isn't cold, an object with a single
    // inlet just "inlet".
    return jbox_numinlets(box) > 1 && !isPatcher ? "inlet_hot" : "inlet";
}

void PointerHints::showPort(BoxComponent& forBox, int index, bool outlet) {
    // Moving within one port neither restarts the delay nor closes the bubble.
    if (box == &forBox && port == index && isOutlet == outlet)
        return;
    hide();
    auto* const x = (_jbox*)forBox.getObject();
    // Both are filled by assist_getstring; they start out empty and hot in case it has nothing to
    // say.
    char text[512] = "", cold = 0;
    assist_getstring(x, outlet ? ASSIST_OUTLET : ASSIST_INLET, index, text, &cold);
    void* const object = jbox_get_object(x);
    const juce::String shown = readable_text(jbox_getshownname(x));
    // Patchers go by the name they show, less a trailing " - " of three characters. Others go by
    // the name of their class, or of the box's own class if there is no object; a bogus box has
    // only its shown name.
    const juce::String name =
        jpatcher_is_patcher(object)
            ? shown.endsWith(" - ") ? shown.dropLastCharacters(3) : shown // it has no name
            : readable_text(x->bogus ? jbox_getshownname(x)
                                     : object_classname(object ? object : x)->name);
    const juce::String told = readable_text(text); // it may begin with a name
    juce::String clue = told;
    // For a class "metro" the text "metro: On/Off" becomes "On/Off". The clue window gets the name
    // separately, so it would appear twice there; the bubble keeps the full text.
    for (const juce::String& prefix : {name + ": ", shown + ": "})
        if (clue.startsWith(prefix))
            clue = clue.substring(prefix.length());
    if (clue.isNotEmpty())
        jclue_writetext(0, name.toRawUTF8(), clue.toRawUTF8());
    else
        jclue_writemessage("jpatcher", usual_clue(x, index, outlet, cold != 0));
    // Set only now, because `hide` above resets it.
    port = index;
    isOutlet = outlet;
    const bool caught = forBox.getPatcherComponent().getOfferedPorts(); // by a cord being pulled
    // The preference governs the bubble alone; the clue is written either way. While ports are
    // offered to a cord the bubble comes after 1 millisecond in place of 300, and a port without
    // text of its own gets none.
    if (preferences_getlong("assistance"))
        wait(forBox, clue.isEmpty() ? juce::String() : told, caught ? 1 : 300);
}

// Windows of the program are made of patchers, too. Their buttons have no names.
static bool is_programs(const _jpatcher* patcher) {
    const symbol* const file = jpatcher_get_filepath((void*)patcher);
    // All four must hold: not editable, the topmost patcher, without a file and not part of a
    // collective.
    return jpatcher_get_noedit((void*)patcher) &&
           jpatcher_get_toppatcher((void*)patcher) == patcher && (!file || !*file->name) &&
           !patcher_collective(patcher);
}

void PointerHints::showBox(BoxComponent* forBox) {
    // Going from a port back to its own box is a change, which is why the port is checked too.
    if (box == forBox && port < 0)
        return;
    hide();
    if (!forBox)
        return;
    void* const x = forBox->getObject();
    const char* const hint = jbox_get_hintstring(x);
    if (preferences_getlong("helpinlockedpatchers") ||
        is_programs(forBox->getPatcherComponent().getPatcher()))
        wait(*forBox, readable_text(hint), 700);
    // Also set when no hint was asked for, so that further calls for this box return early.
    box = forBox;
}

// Has no check for the same box: each call starts the delay again.
void PointerHints::showCaption(BoxComponent& forBox) {
    hide();
    object* const x = forBox.getObject();
    typedef const char* (*captionmethod)(void*);
    // A caption from the object itself waits 700 milliseconds; the hint of the box used in its
    // place comes almost at once.
    if (const auto own = (captionmethod)zgetfn(x, "getcaption"_sym))
        wait(forBox, readable_text(own(x)), 700);
    else
        wait(forBox, readable_text(jbox_get_hintstring(x)), 1);
}

void PointerHints::timerCallback() {
    // Timers repeat until stopped, and one call makes one bubble.
    stopTimer();
    if (!box || !box->isShowing() || box->isCurrentlyBlockedByAnotherModalComponent())
        return; // nor over a menu that was opened meanwhile
    PatcherComponent& canvas = box->getPatcherComponent();
    juce::Rectangle<int> target = box->getScreenBounds().reduced(box->getMarginForScreen());
    juce::Point<int> tip = target.getCentre();
    _rect place;
    // A result of 0 means that `place` was filled. The tip then goes to the middle of the port on
    // the upper or lower edge: a port at 10, 8 wide, at zoom 2 lies (10 + 4) * 2 = 28 pixels from
    // the left. Otherwise the tip stays at the centre of the box.
    if (port >= 0 && !jbox_ioplacement((_jbox*)box->getObject(), canvas.getView(), port, &place,
                                       nullptr, isOutlet))
        tip = {target.getX() +
                   juce::roundToInt((place.x + place.width / 2) * canvas.getZoomFactor()),
               isOutlet ? target.getBottom() : target.getY()};
    bubble = new MyBubbleMessageComponent;
    bubble->setUseCircle(true, 0, 3 * canvas.getZoomFactor(), MyBubbleComponent::circleAnywhere,
                         false);
    bubble->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                         juce::ComponentPeer::windowIgnoresKeyPresses |
                         juce::ComponentPeer::windowIgnoresMouseClicks);
    bubble->showAt(tip.x, tip.y, target, waiting);
}

// --- Help

namespace {
// Stays until a click, or for as long as it takes to read.
class Explanation : public MyBubbleMessageComponent {
public:
    explicit Explanation(const juce::String& shown) : MyBubbleMessageComponent(true) {
        // The window lets clicks through, so it hears of them only as a global listener; the
        // destructor must take it off again.
        juce::Desktop::getInstance().addGlobalMouseListener(this);
        // A text of 50 characters stays for 3000 + 4000 milliseconds, so 7 seconds.
        setDuration(3000 + 80 * shown.length());
    }
    ~Explanation() override { juce::Desktop::getInstance().removeGlobalMouseListener(this); }

private:
    // Others hear it, too. The click that opened the menu from which this was asked comes last.
    void mouseDown(const juce::MouseEvent& event) override {
        if (event.eventTime < begun)
            return;
        // Deleting waits until the listeners have been called, as this object is one of them. It
        // may be gone by then, which the safe pointer turns into a delete of null.
        juce::MessageManager::callAsync(
            [self = SafePointer<juce::Component>(this)] { delete self.getComponent(); });
    }

    const juce::Time begun = juce::Time::getCurrentTime();
};
} // namespace

// Keeps to one explanation at a time and closes a waiting or open hint as well. The bubble comes
// back without a position; the caller shows it.
MyBubbleMessageComponent& PointerHints::explanationFor(const juce::String& text) {
    hide();
    delete explanation.getComponent();
    explanation = new Explanation(text);
    explanation->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                              juce::ComponentPeer::windowIgnoresKeyPresses |
                              juce::ComponentPeer::windowIgnoresMouseClicks);
    return *explanation;
}

void PointerHints::stopExplaining() {
    // Tests the pointer directly, so that stopping doesn't create the instance.
    if (instance)
        delete instance->explanation.getComponent();
}

void PointerHints::explain(BoxComponent& forBox, const juce::String& text) {
    explanationFor(text).showAt(&forBox, text);
}

void PointerHints::explain(juce::Point<int> place, const juce::String& text) {
    // A point has no area, so it is widened by 4 on each side: 100, 50 becomes a square of 8 from
    // 96, 46.
    explanationFor(text).showAt(juce::Rectangle<int>(place, place).expanded(4), text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
