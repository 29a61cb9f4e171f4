// The clipboard of the desktop. Main thread. Without a display, what is put there stays in the
// program.
#pragma once

#include "zub/sysmem.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct t_jsurface t_jsurface;

// UTF-8. 0, with the text and a zero byte in the handle; -1 without a text or a handle. Either may
// be null.
long systemclip_gettext(long* length, sysmem_handle text);
long systemclip_puttext(const char* text, long length);
long systemclip_puttext_open(const char* text, long length); // null: an empty text

// 0 when there is an image. The surface is the caller's; null only asks.
long systemclip_getimage(t_jsurface** surface);

long systemclip_changenumber(void);        // another one after each change, also by other programs
long systemclip_privatechangenumber(void); // always 0
long systemclip_clear(void);               // always -1: the clipboard stays as it is
void systemclip_beginpatchercontext(void); // around what patchers copy and paste
void systemclip_endpatchercontext(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
