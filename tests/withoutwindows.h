// What a test can set of the missing windows.
#pragma once

struct _dictionary;
struct t_jgraphics;

extern _dictionary* g_simplepreferences; // null, unless a test makes one
extern t_jgraphics* g_viewcanvas; // where views paint; null while nothing is painted
