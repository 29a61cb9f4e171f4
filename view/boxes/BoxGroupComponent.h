// The outline of a group of boxes on a canvas.
#pragma once

#include "patcher/boxsets/boxgroups.h"

class PatcherComponent;

// Whether one of its boxes is selected there without the others of its group.
bool boxgroup_isopen(const PatcherComponent& canvas);

extern "C" {
void* boxgroupcomponent_new(void* view, _jboxgroup* group, long count,
                            const atom* boxes); // or null
void boxgroupcomponent_free(void* component);   // sends the group "componentnotify"
void boxgroupcomponent_setboxes(void* component, long count, const atom* boxes);
void boxgroupcomponent_setselected(void* component, long selected);
void boxgroupcomponent_show(void* component);
void boxgroupcomponent_fade(void* component);
void* boxgroupcomponent_getpatcherview(void* component);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
