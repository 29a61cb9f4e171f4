// The picture on the clipboard.
#include "kernel/checks.h"
#include "platform/desktop.h"
#include "zub/jgraphics.h"
#include "zub/systemclip.h"

// Reads the encoded bytes of the clipboard's picture into a temporary handle and decodes them into
// a new surface. With a null `surface` it returns the desktop's answer without fetching; on
// failure `*surface` stays null.
long systemclip_getimage(t_jsurface** surface) {
    main_thread_only();
    if (!surface)
        return g_desktop.getclipboardimage(nullptr);
    *surface = nullptr;
    const sysmem_handle file = sysmem_newhandle(0);
    if (!g_desktop.getclipboardimage(file))
        *surface =
            jgraphics_image_surface_create_from_filedata(*file, (long)sysmem_handlesize(file));
    sysmem_freehandle(file);
    return *surface ? KERR_NONE : KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
