// The colour panel: one window with all ways to pick a colour. Objects link themselves to it by a
// proxy. Without one it colours what is selected in the patcher in front.
//
// Main thread.
#pragma once

#include "zub/geometry.h"

class PatcherComponent;

extern "C" {
enum {               // what a proxy reports
    COLOR_BEGIN = 1, // the first change, with a colour
    COLOR_CHANGE,    // with a colour
    COLOR_END,
    COLOR_STOP, // the panel let go of the proxy
};
typedef void (*colorproxy_callback)(void* data, long event, const _jrgba* color);

void* colorproxy_new(colorproxy_callback callback, void* data);
// Links the proxy and shows the colour in the panel, which it also opens when `show` is set.
// Without a colour the panel lets go of it.
void colorproxy_enable(void* proxy, const _jrgba* color, long show);
void colorproxy_setcolor(void* proxy, const _jrgba* color); // while it is linked

void colorpanel_notify_selection_changed(PatcherComponent* canvas);
void colorpanel_notify_edited(PatcherComponent* canvas); // what is selected may look different
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
