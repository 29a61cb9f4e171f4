// What toolbars ask of the audio engine about the patcher in front.
#pragma once

#include "zub/base.h"

class PatcherToolbarItemComponent;

// The engine's object for the window's patcher; null without an engine.
void* toolbaritem_getmixerpatcherowner(const PatcherToolbarItemComponent& item);
// The name of what sets how loud that patcher plays, for a "mixer_gaincontrol"; null without
// engine.
symbol* patcheraudio_gainname(void* owner);
// Whether its sound is switched alone, apart from all other patchers.
bool toolbaritem_islocalaudio(const PatcherToolbarItemComponent& item, void* owner);
bool patcheraudio_islocal(void* view, void* owner); // the view may be null, as may its engine's

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
