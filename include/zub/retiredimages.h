// What image files were once opened with. All of it says so in the console and fails.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

long qtimage_open();
long qtimage_getrect();
void* qti_extra_new();
void qti_extra_free();
long qti_extra_matrix_get();
long qti_extra_matrix_set();
long qti_extra_pixelformat_get();
long qti_extra_pixelformat_set();
long qti_extra_rect_get();
long qti_extra_rect_set();
long qti_extra_scalemode_get();
long qti_extra_scalemode_set();
long qti_extra_time_get();
long qti_extra_time_set();
long qti_extra_flags_get();
long qti_extra_flags_set();
long handle2tempfile();

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
