// Window objects, for the windows on the desktop.
#pragma once

#include "zub/window.h"

struct _jwind;
class ZubTopLevelWindow;
namespace juce {
class TopLevelWindow;
}

// An owner's answer to "saveto" when the user has cancelled: nobody asks for another place then.
constexpr long save_cancelled = -128;

ZubTopLevelWindow* jwind_component(const void* window); // never null
bool jwind_isopen(const void* window);                  // also asked for windows that may be gone
bool jwind_agreedtoclose(const void* window);           // and waits for the others to be asked
void* jwind_owner(void* window); // of any object that shows a window; null when it has none
bool jwind_userwantsmenu(const void* window);     // a menu bar
extern "C" void cocoa_utils_showmenubar(long on); // in all windows that have one

// For whatever is drawn differently in the active window.
bool jwind_isactivenonfloatingwindow(juce::TopLevelWindow* window);
bool jwind_isfloating(juce::TopLevelWindow* window);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
