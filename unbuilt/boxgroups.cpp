/*
 * Makes no component for a group of boxes: creation and the question for the patcher view give
 * null, and the other calls ignore their arguments.
 */
#include "view/boxgroupcomponent.h"

extern "C" {
void* boxgroupcomponent_new(void*, _jboxgroup*, long, const atom*) {
    return nullptr;
}
void boxgroupcomponent_free(void*) {
}
void boxgroupcomponent_setboxes(void*, long, const atom*) {
}
void boxgroupcomponent_setselected(void*, long) {
}
void boxgroupcomponent_show(void*) {
}
void boxgroupcomponent_fade(void*) {
}
void* boxgroupcomponent_getpatcherview(void*) {
    return nullptr;
}
}
