// How objects tell a preset their state. A preset box that is being stored sends "preset" to the
// objects around it. Each answers by describing the messages that bring its state back:
//
//     static void knob_preset(knob* x) {
//         preset_int(x, x->value); // later the knob gets "int" and its value
//     }
//     class_addmethod(c, (method)knob_preset, "preset", 0);
//
// Main thread. Nothing happens while no preset is being stored.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

void preset_int(void* x, long value);
void preset_set(void* x, long value); // as "set": the object gets it, and sends nothing
// One message from values: the object, the name of its class, the message, then its arguments. The
// letters are those of binbuf_vinsert: preset_store("ossf", x, object_classname(x), ps_float, 0.5).
void preset_store(const char* letters, ...);

const char* zub_getpattr_separator(void); // between the parts of a stored parameter's name

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
