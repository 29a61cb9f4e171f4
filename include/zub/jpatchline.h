// Patch cords: what joins an outlet of one box to an inlet of another. Cords are objects of the
// class "jpatchline", made with jpatcher_newpatchline or from atoms (patcher, box, outlet, box,
// inlet) and freed with object_free. Main thread only.
#pragma once

#include "zub/geometry.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _jbox _jbox;
typedef struct _jpatchline _jpatchline;

// In patcher coordinates. 0, or -1 when the cord has no such point.
long jpatchline_get_startpoint(void* line, double* x, double* y);
long jpatchline_get_endpoint(void* line, double* x, double* y);
long jpatchline_get_nummidpoints(void* line);

char jpatchline_get_pending(void* line); // its end is loose
char jpatchline_get_hidden(void* line);
long jpatchline_set_hidden(void* line, char hidden);
long jpatchline_get_color(void* line, _jrgba* color);
long jpatchline_set_color(void* line, const _jrgba* color);

_jbox* jpatchline_get_box1(void* line); // null while that end is loose
long jpatchline_get_outletnum(void* line);
_jbox* jpatchline_get_box2(void* line);
long jpatchline_get_inletnum(void* line);

double jpatchline_get_straightthresh(void* line);
long jpatchline_set_straightthresh(void* line, double pixels);
char jpatchline_get_straightstart(void* line);
long jpatchline_set_straightstart(void* line, char on);
char jpatchline_get_straightend(void* line);
long jpatchline_set_straightend(void* line, char on);

_jpatchline* jpatchline_get_nextline(void* line); // the next older one of the patcher
object* jpatchline_get_wiretap(void* line);       // its watchpoint, or null
long wiretap_get_id(void* wiretap);
long wiretap_get_flags(void* wiretap);
long wiretap_set_flags(void* wiretap, long flags);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
