// What a test can set of the missing windows.
#pragma once

struct t_jgraphics;

extern t_jgraphics* g_viewcanvas; // where views paint; null while nothing is painted
