// A patcher shown inside a box. Main thread.
#pragma once

#include "zub/base.h"

struct _jbox;
struct _dictionary;

extern "C" {
void jboxview_init();
void jboxview_addmessages(zubclass* c);
void* jbox_get_jboxview(_jbox* box);
long jboxview_can_display_containingview(_jbox* box);
long jboxview_display_containingview(_jbox* box);                  // whether it does now
void jboxview_cachejboxviewattributes(_jbox* box, _dictionary* d); // until the box has its object
void jboxview_restorejboxviewattributes(_jbox* box);
void jboxview_notifybgcolor(_jbox* box);
void jboxview_updatescrollbars(_jbox* box);
void jboxview_hittest(_jbox* box, void* view, int32_t* result, _jbox** subbox, int64_t* index,
                      double x, double y);
}
