// The one function that every plug-in has.
#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// The program calls it once, when it loads the plug-in: make and register your classes here.
// `bundle` leads to the plug-in's own files, as for jgraphics_image_surface_create_from_resource.
__attribute__((visibility("default"))) void ext_main(void* bundle);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
