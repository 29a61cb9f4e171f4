// Popup menus for those who build them with the framework.
#pragma once

#include "zub/popupmenu.h"

#include <juce_gui_basics/juce_gui_basics.h>

juce::PopupMenu& jpopupmenu_getjucemenu(t_jpopupmenu* menu);
juce::PopupMenu jpopupmenu_copyjucemenu(t_jpopupmenu* menu); // outlives `menu`

// In the theme's menu colours. A font size of 0 gives 10.5 points.
class DarkStylePopupMenu : public juce::PopupMenu {
public:
    explicit DarkStylePopupMenu(double fontSize = 0, const juce::Colour* headerColor = nullptr);
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
