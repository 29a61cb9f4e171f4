// All windows: by index, by native handle, in their order on the desktop, and which one is active.
#include "ui/userinterface.h"
#include "ui/windows/jwind.h"
#include "ui/windows/jwind_record.h"
#include "ui/windows/windoworder.h"
#include "zub/attr.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

// Finds and orders the program's windows by two walks. find_window goes through JUCE's top-level
// windows from the last index down, while the front, back and neighbour lookups follow the
// desktop's native order. jwind_fromsyswind ties the two together by comparing native handles, so
// native windows that have no window object are passed over. The rest hides temporary desktop
// components, or sends a message or callback to the owners of windows.
long jwind_getcount() {
    return juce::TopLevelWindow::getNumTopLevelWindows();
}

// Can be null for an index below jwind_getcount too, as the count includes windows that have no
// window object.
void* jwind_getat(long index) {
    return window_object_of(juce::TopLevelWindow::getTopLevelWindow((int)index));
}

void* jwind_getactive() {
    return window_object_of(juce::TopLevelWindow::getActiveTopLevelWindow());
}

long jwind_canfullscreen() {
    return !find_window([](_jwind* x) { return x->component->isFullScreen(); });
}

// Compares addresses and never reads through the pointer, so a window that may already be freed
// can be asked about.
bool jwind_isopen(const void* window) {
    return find_window([=](const _jwind* x) { return x == window; }) != nullptr;
}

void* jwind_owner(void* window) {
    const method get = window ? zgetfn(window, "getassoc"_sym) : nullptr;
    return get ? get(window) : nullptr;
}

void* native_handle_of(const _jwind* x) {
    const juce::ComponentPeer* const peer = x->component ? x->component->getPeer() : nullptr;
    return peer ? peer->getNativeHandle() : nullptr;
}

void* jwind_fromsyswind(void* native) {
    return native ? find_window([=](_jwind* x) { return native_handle_of(x) == native; }) : nullptr;
}

void* jwind_gettopwindow() {
    return jwind_fromsyswind(cocoa_utils_topwindow());
}

void* jwind_getnext(void* window) {
    void* native = window ? native_handle_of((_jwind*)window) : nullptr;
    while (native && (native = cocoa_utils_nextwindow(native)))
        if (void* const found = jwind_fromsyswind(native))
            return found;
    return nullptr;
}

void* jwind_getprev(void* window) {
    void* const start = window ? native_handle_of((_jwind*)window) : nullptr;
    for (void* native = start; native && (native = cocoa_utils_prevwindow(native));) {
        if (void* const found = jwind_fromsyswind(native))
            return found;
        // The native walk begins anew at the back, so without this it would go round forever if no
        // window were ours. A start that is ours is returned just above instead: a lone window is
        // its own predecessor, and thus also the backmost.
        if (native == start)
            break;
    }
    return nullptr;
}

void* frontmost_window() {
    for (void* native = cocoa_utils_topwindow(); native; native = cocoa_utils_nextwindow(native))
        if (void* const found = jwind_fromsyswind(native))
            return found;
    return nullptr;
}

void* backmost_window() {
    return jwind_getprev(frontmost_window()); // which begins anew at the back
}

void jwind_close_temporaries() {
    juce::Desktop& desktop = juce::Desktop::getInstance();
    // Hiding a component may take others off the desktop. Counting down skips none of those left,
    // and an index past the end gives null.
    for (int i = desktop.getNumComponents(); --i >= 0;) {
        juce::Component* component = desktop.getComponent(i);
        const juce::ComponentPeer* peer = component == nullptr ? nullptr : component->getPeer();
        if (peer != nullptr && peer->getStyleFlags() & juce::ComponentPeer::windowIsTemporary)
            component->setVisible(false);
    }
}

static void tell_owners(symbol* message, long value) {
    find_window([=](_jwind* x) {
        if (x->assoc)
            object_method(x->assoc, message, value);
        return false;
    });
}

void jwind_refreshscrollbarmode() {
    tell_owners("refreshscrollbarmode"_sym, 0);
}

void jwind_notifyprocessactive(long active) {
    tell_owners("processactive"_sym, active);
}

bool jwind_isactivenonfloatingwindow(juce::TopLevelWindow* window) {
    const _jwind* const x = window_object_of(window);
    // Without the test of x, a foreign window would count as active whenever there is no top
    // window, as null equals null.
    return x && interface_gettopnonfloatingwindow() == x;
}

bool jwind_isfloating(juce::TopLevelWindow* window) {
    const _jwind* const x = window_object_of(window);
    return x && x->component->isFloating();
}

long jwind_iterate(void*, method function, void* argument) {
    long result = 0;
    find_window([&](_jwind* x) {
        if (x->assoc)
            result = (long)function(x->assoc, argument, x);
        // The first result that isn't zero ends the walk and is returned.
        return result != 0;
    });
    return result;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
