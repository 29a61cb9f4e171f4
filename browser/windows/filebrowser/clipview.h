// A film that plays where nobody sees it, for pictures of it. The player comes with the video
// library. Without that every function fails, and does no harm.
#pragma once

#include "zub/base.h"

typedef struct t_jsurface t_jsurface;

struct _clipview {
    symbol* outputname;   // under which the player publishes its frames
    object* movie;        // the player
    object* engine;       // its inner object; null without the library
    int64_t previewsize;  // of a frame's shorter side
    object* outputmatrix; // or null
    int8_t paused;
};

extern "C" {
_clipview* clipview_new(); // null when memory runs out
void clipview_free(_clipview* x);

// 0 or -1. With `later`, the engine notifies "typedmess" when it has read the file.
long clipview_readfile(_clipview* x, const char* name, bool later);
long clipview_readfileasync(_clipview* x, const char* name);

void clipview_play(_clipview* x, bool on);
void clipview_restart(_clipview* x);
void clipview_pause(_clipview* x);
void clipview_resume(_clipview* x);
void clipview_stop(_clipview* x);            // and closes the file
bool clipview_isplaying(const _clipview* x); // or paused

// Surfaces are the caller's, or null.
long clipview_readframe(_clipview* x, const char* name, t_jsurface** surface); // 0 or -1
void clipview_previewimage(_clipview* x, t_jsurface** surface);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
