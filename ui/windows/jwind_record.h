// The record of window objects and the walk over all of them, for the files of their class.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jwind.h"
#include "zub/attr.h"
#include "zub/base.h"
#include "zub/qelem.h"

struct LegacyWindow; // what "window" messages asked for and "exec" hasn't applied yet

// What a window does with its edits when it closes.
enum class Verdict : int8_t {
    unasked,
    stay,
    close,
    close_alone, // without asking for the patchers inside, or it is gone already
    discard,
    discard_alone
};

// When several windows open together, or one closes, the window manager may give the keyboard to
// the wrong one a little later. This gives it back to the window in front, unless somebody has
// clicked meanwhile.
void keep_keyboard(ZubTopLevelWindow& front);
bool keeps_keyboard(); // a window waits for that

struct _jwind {
    object header;
    void* obex;
    ZubTopLevelWindow* component; // null only while the object is made and freed
    object* assoc;                // the owner, whose content is shown; null once it is gone
    object* commandtarget;
    int64_t refcount; // while positive, closing only hides
    qelem* repaint;
    qelem* markedits;
    LegacyWindow* legacy; // null until there is one
    int8_t userwantsmenu;
    int8_t active;
    Verdict agreed; // while all windows are asked before they close
};

// Null for other windows.
inline _jwind* window_object_of(juce::TopLevelWindow* window) {
    auto* const ours = dynamic_cast<ZubTopLevelWindow*>(window);
    return ours ? ours->getWindowObject() : nullptr;
}

// The one for which the function is true. The last comes first, and each is taken anew: the
// function may close some.
template <class Function> _jwind* find_window(Function function) {
    for (int i = juce::TopLevelWindow::getNumTopLevelWindows(); --i >= 0;)
        if (_jwind* const x = window_object_of(juce::TopLevelWindow::getTopLevelWindow(i)))
            if (function(x))
                return x;
    return nullptr;
}

void* native_handle_of(const _jwind* x); // null without a window on the desktop
void* backmost_window();
void* frontmost_window();

void jwind_bringtofront(_jwind* x);
void jwind_addattributes(zubclass* c);
void jwind_addlegacymessages(zubclass* c);
void jwind_freelegacy(_jwind* x);

// Saving and closing ask this after each alert and dialog: whether the window is still there for
// the same owner.
inline bool jwind_shows(const _jwind* x, const object* owner) {
    return jwind_isopen(x) && x->assoc == owner;
}

inline const char* jwind_textof(object* owner, symbol* attribute) { // never null
    const symbol* const text = object_attr_getsym(owner, attribute);
    return text ? text->name : "";
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
