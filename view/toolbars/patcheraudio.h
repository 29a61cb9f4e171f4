// What toolbars ask of the audio engine about the patcher in front.
#pragma once

class PatcherToolbarItemComponent;

// The engine's object for the window's patcher; null without an engine.
void* toolbaritem_getmixerpatcherowner(const PatcherToolbarItemComponent& item);
// Whether its sound is switched alone, apart from all other patchers.
bool toolbaritem_islocalaudio(const PatcherToolbarItemComponent& item, void* owner);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
