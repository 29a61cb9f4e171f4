// Functions that plug-ins may still call, and that do nothing any more.
#include "zub/jgraphics.h"
#include "zub/post.h"

void jgraphics_setdebugrepaints(long) {
    post("debugrepaints message is no longer supported!");
}

void jgraphics_setcoalescerepaintrectangles(long) {
    post("coalescerepaintrectangles message is no longer supported!");
}

void jgraphics_settriggerrepaintsfrommainthread(long) {
    post("triggerrepaintsfrommainthread message is no longer supported!");
}

void jgraphics_setscrollmultiplier(double) {
}

void jgraphics_setwindowrefreshperiod(long) {
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
