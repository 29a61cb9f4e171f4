// What a test can set of the missing windows.
#pragma once

struct t_jgraphics;

extern int g_chosenitem;          // the answer of popup menus; 0 when nothing is chosen
extern t_jgraphics* g_viewcanvas; // where views paint; null while nothing is painted
