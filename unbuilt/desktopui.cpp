// Drawings over the whole desktop.
#include "zub/desktopui.h"

extern "C" {
// Makes no surface; the caller gets null, which the functions below accept because they ignore it.
void* jdesktopui_new(void*, _rect) {
    return nullptr;
}
void jdesktopui_destroy(void*) {
}
void jdesktopui_setvisible(void*, long) {
}
void jdesktopui_setalwaysontop(void*, long) {
}
void jdesktopui_setrect(void*, _rect) {
}
// Leaves the rectangle unwritten, so a caller that reads it must fill it first.
void jdesktopui_getrect(void*, _rect*) {
}
void jdesktopui_setposition(void*, _pt) {
}
void jdesktopui_setfadetimes(void*, long, long) {
}
// Null, so callers must check before they draw.
t_jgraphics* jdesktopui_get_jgraphics(void*) {
    return nullptr;
}
void jdesktopui_redraw(void*) {
}
void jdesktopui_redrawrect(void*, _rect) {
}
}
