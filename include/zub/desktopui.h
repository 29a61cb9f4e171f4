// Windows without a border that their owner draws: it gets "paint" with the window.
#pragma once

#include "zub/jgraphics.h"

#ifdef __cplusplus
extern "C" {
#endif

void* jdesktopui_new(void* owner, _rect screen);
void jdesktopui_destroy(void* window);
void jdesktopui_setvisible(void* window, long visible);
void jdesktopui_setalwaysontop(void* window, long on);
void jdesktopui_setrect(void* window, _rect screen);
void jdesktopui_getrect(void* window, _rect* screen);
void jdesktopui_setposition(void* window, _pt screen);
void jdesktopui_setfadetimes(void* window, long in, long out); // milliseconds
t_jgraphics* jdesktopui_get_jgraphics(void* window);
void jdesktopui_redraw(void* window);
void jdesktopui_redrawrect(void* window, _rect rect);

#ifdef __cplusplus
}
#endif
