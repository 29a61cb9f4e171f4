// A patcher that is shown inside a box. The box's object answers "candisplayview" when it has one,
// and the attributes that such a box gets say how it is shown. Each view of the patcher around the
// box then holds a view of its own, whose canvas lies on the box. Main thread.
#pragma once

#include "zub/geometry.h"
#include "zub/jbox.h"

struct _dictionary;

extern "C" {
void jboxview_init();
void jboxview_addmessages(zubclass* c);

void* jbox_get_jboxview(_jbox* box);                  // its record, or null
long jboxview_can_display_containingview(_jbox* box); // makes the record when it can
long jboxview_display_containingview(_jbox* box);     // whether it does now
void jboxview_enable_containedviewattrs(_jbox* box, long on);
void jboxview_cachejboxviewattributes(_jbox* box, _dictionary* d); // until the box has its object
void jboxview_restorejboxviewattributes(_jbox* box);
void jboxview_dictionary_appendattributes(_jbox* box, _dictionary* d);
void jboxview_notifybgcolor(_jbox* box);
void jboxview_updatescrollbars(_jbox* box);

// --- What needs the canvas

void* jboxview_find_containedview(_jbox* box, void* view); // within that view, or null
// In box coordinates. All null without a contained view.
void jboxview_hittest(_jbox* box, void* view, int32_t* result, _jbox** subbox, int64_t* index,
                      double x, double y);
void jboxview_internal_newpatcherview(_jbox* box, void* view);
void jboxview_freepatcherview(_jbox* box, void* view);
void jboxview_clearsizecache(_jbox* box);

// Drags the contents, where "lockeddragscroll" lets the box have the mouse.
void jboxview_mousedown(_jbox* box, void* view, _pt point, long modifiers);
void jboxview_mousedrag(_jbox* box, void* view, _pt point, long modifiers);
void jboxview_mouseup(_jbox* box, void* view, _pt point, long modifiers);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
