/*
 * Treats no box as a view of a patcher: the view is null, both questions about a containing view
 * give 0, and nothing is cached or restored.
 */
#include "view/jboxview.h"

extern "C" {
void jboxview_init() {
}
void jboxview_addmessages(zubclass*) {
}
void* jbox_get_jboxview(_jbox*) {
    return nullptr;
}
long jboxview_can_display_containingview(_jbox*) {
    return 0;
}
long jboxview_display_containingview(_jbox*) {
    return 0;
}
void jboxview_cachejboxviewattributes(_jbox*, _dictionary*) {
}
void jboxview_restorejboxviewattributes(_jbox*) {
}
void jboxview_notifybgcolor(_jbox*) {
}
void jboxview_updatescrollbars(_jbox*) {
}
// Writes none of its outputs, so what the caller put there beforehand stands as the result.
void jboxview_hittest(_jbox*, void*, int32_t*, _jbox**, int64_t*, double, double) {
}
}
