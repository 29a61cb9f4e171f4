// Calls of an older image interface, for plug-ins that still have them.
#include "zub/retiredimages.h"

#include "zub/post.h"

// Each entry below only reports its own name and returns a fixed value, if it returns one. The
// name comes from __func__, so a renamed function reports its new name.
static void retired(const char* name) {
    bug("%s: unsupported in this version", name);
}

long qtimage_open() {
    retired(__func__);
    return -1;
}
long qtimage_getrect() {
    retired(__func__);
    return -1;
}
// Null, so a plug-in that asks for this object has nothing to hand back to qti_extra_free.
void* qti_extra_new() {
    retired(__func__);
    return nullptr;
}
void qti_extra_free() {
    retired(__func__);
}
long qti_extra_matrix_get() {
    retired(__func__);
    return -1;
}
long qti_extra_matrix_set() {
    retired(__func__);
    return -1;
}
long qti_extra_pixelformat_get() {
    retired(__func__);
    return -1;
}
long qti_extra_pixelformat_set() {
    retired(__func__);
    return -1;
}
long qti_extra_rect_get() {
    retired(__func__);
    return -1;
}
long qti_extra_rect_set() {
    retired(__func__);
    return -1;
}
long qti_extra_scalemode_get() {
    retired(__func__);
    return -1;
}
long qti_extra_scalemode_set() {
    retired(__func__);
    return -1;
}
long qti_extra_time_get() {
    retired(__func__);
    return -1;
}
long qti_extra_time_set() {
    retired(__func__);
    return -1;
}
// The two calls for flags return 0 and not -1: where a caller takes the result as flags, none is
// set.
long qti_extra_flags_get() {
    retired(__func__);
    return 0;
}
long qti_extra_flags_set() {
    retired(__func__);
    return 0;
}
long handle2tempfile() {
    retired(__func__);
    return -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
