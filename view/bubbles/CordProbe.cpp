/*
 * Reads one cord every 50 milliseconds and shows the result in a bubble. `show` takes up a cord
 * and starts the timer, whose callback reads the message or signal and opens or updates the
 * bubble. `hide` undoes all of it, whether the mouse moves on, the cord goes away or its component
 * is no longer showing. `component` and `line` are set and cleared together, and the timer runs
 * only while they are set.
 */
#include "view/bubbles/CordProbe.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/cords/probes.h"
#include "ui/viewers/wiretap.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "zub/atomtext.h"
#include "zub/outlet.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"

#include <utility>

constexpr int between_looks = 50; // milliseconds

CordProbe& CordProbe::getInstance() {
    if (!instance)
        instance = new CordProbe;
    return *instance;
}

CordProbe::~CordProbe() {
    hide();
    // Lets a cord that goes away later still call `forget`, which then does nothing.
    instance = nullptr;
}

void CordProbe::hide() {
    stopTimer();
    // The probe has to be ended while `line` and `component` are still set, so this comes before
    // they are cleared.
    if (probesSignal) {
        char redraw = 0;
        jpatchline_exitprobe(line, &redraw);
        jpatchline_endprobe(line);
        component->updateTemporaryBadge(false);
        component->repaint();
    }
    component = nullptr;
    line = nullptr;
    probesSignal = false;
    // The safe pointer turns null by itself, so the next reading opens a new bubble.
    delete bubble.getComponent();
}

// Must be called while the component can still be used, because `hide` may change its badge and
// repaint it.
void CordProbe::forget(const PatchlineComponent* cord) {
    if (instance && instance->component == cord)
        instance->hide();
}

bool CordProbe::isOn() {
    return g_outlet_cache || preferences_getlong("probeenable");
}

void CordProbe::show(PatchlineComponent* cord) {
    // Moving along the same cord keeps its probe and bubble.
    if (cord == component)
        return;
    if (component)
        hide();
    if (!cord)
        return;
    auto* const patchline = (_jpatchline*)cord->getObject();
    const bool signal = jpatchline_issignaltype(patchline);
    // Each kind of cord has its own switch, so isOn may be true while this cord isn't probed.
    if (!patchline->connected || !(signal ? preferences_getlong("probeenable") : g_outlet_cache))
        return;
    component = cord;
    line = patchline;
    probesSignal = signal;
    if (signal) {
        jpatchline_startprobe(line, nullptr);
        component->updateTemporaryBadge(true);
    }
    startTimer(between_looks);
    // Looks at once and not only after the first interval. It may call `hide`, so the fields are
    // set before.
    timerCallback();
}

static juce::String text_of(std::vector<atom> atoms) {
    return juce::String::fromUTF8(wiretap_text(atoms, ATOM_GETTEXT_SYM_NO_QUOTE).c_str());
}

// Numbers and lists speak for themselves.
juce::String CordProbe::readMessage() {
    symbol* selector = nullptr;
    atom atoms[OUTLET_CACHE_CAPACITY];
    atom* place = atoms;
    long count = OUTLET_CACHE_CAPACITY;
    const bool cut = jpatchline_eventprobe_getdata(line, &selector, &count, &place);
    // Nothing to report yet; empty text opens no bubble.
    if (!selector)
        return {};
    std::vector<atom> message(atoms, atoms + count);
    // "set" with 3 reads "set 3", while "int" with 5 reads just "5". Without atoms the selector is
    // always shown, or a bang would be blank.
    if (count == 0 ||
        (selector != "int"_sym && selector != "float"_sym && selector != "list"_sym)) {
        atom name;
        atom_setsym(&name, selector);
        message.insert(message.begin(), name);
    }
    return text_of(message) + (cut ? " ..." : "");
}

juce::String CordProbe::readSignal() {
    atom atoms[64];
    atom* place = atoms;
    long count = (long)std::size(atoms);
    jpatchline_getprobevalue(line, nullptr, &count, &place);
    char redraw = 0;
    // Tells the cord whether its first value is other than 0; it is repainted only if the call
    // asks for it.
    jpatchline_showprobe(line, count > 0 && atom_getfloat(place) != 0, &redraw);
    if (redraw)
        component->repaint();
    return count > 0 ? text_of({place, place + count}) : juce::String();
}

void CordProbe::timerCallback() {
    if (!component->isShowing()) {
        hide();
        return;
    }
    const juce::String text = probesSignal ? readSignal() : readMessage();
    // Empty text leaves an open bubble with what it last said.
    if (text.isEmpty() || (bubble && bubble->getText() == text))
        return;
    if (!bubble) {
        // Taken only when a bubble opens, so it stays in place while its text changes.
        place = juce::Desktop::getMousePosition();
        bubble = new MyBubbleMessageComponent;
        bubble->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                             juce::ComponentPeer::windowIgnoresKeyPresses |
                             juce::ComponentPeer::windowIgnoresMouseClicks);
    }
    // The area to point at is 8 by 8 around the mouse: for 100, 50 it runs from 96, 46 to 104, 54.
    bubble->showAt(place.x, place.y, {place.x - 4, place.y - 4, 8, 8}, text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
