// Sound cards. An object of the class "jaudiowrapper" (name space "nobox") is made from its owner
// and the type of its driver, a symbol; the empty one stands for the first type. "jaw_typelist"
// tells which types there are.
//
// Main thread, but for the block callback. All messages are calls with C arguments (object_method).
// Arrays belong to the caller (sysmem_freeptr).
//
// | message | arguments |
// |---|---|
// | "gettypes", to "jaw_typelist" | `symbol***`, `long*`: not to be freed |
// | "getdevicenames" | `long` outputs?, `symbol***`, `long*`: "None" comes first |
// | "getdefaultdeviceindex" | `long` outputs?, `long*`: in that list |
// | "createdevice" | `symbol*` input or null, `symbol*` output |
// | "getsamplerates", "getvectorsizes" | `double**` or `long**`, `long*`: of the device |
// | "getdefaultsamplerate", "getdefaultvectorsize" | `double*` or `long*` |
// | "getnuminputchannels", "getnumoutputchannels" | `long*` |
// | "setsamplerate", "setvectorsize" | `long`: before "start" |
// | "setiocallback", "sethardwarecallback" | one of the functions below |
// | "start", "stop" | |
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// A block of sound, on the device's own thread. Some outputs may be null; the others hold anything.
typedef void (*audiodevice_io)(void* owner, const float* const* in, int ins, float* const* out,
                               int outs, int frames);
// Devices came or went.
typedef void (*audiodevice_changed)(void* owner);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
