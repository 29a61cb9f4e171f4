// The clipboard's text, and how often it has changed.
#include "zub/systemclip.h"

#include "kernel/checks.h"
#include "platform/desktop.h"

// Without a handle from the caller the text goes into a temporary one, so that the length can
// still be told; the result is then KERR_GENERIC even when the reading worked.
long systemclip_gettext(long* length, sysmem_handle text) {
    main_thread_only();
    const sysmem_handle read = text ? text : sysmem_newhandle(0);
    sysmem_resizehandle(read, 0);
    long result = g_desktop.getclipboardtext(read);
    if (length)
        *length = result ? 0 : (long)sysmem_handlesize(read);
    // The length was taken before this step, so it leaves out the closing zero: 3 bytes read give
    // a length of 3 and a handle of 4 bytes.
    if (!result && text)
        result = sysmem_resizehandle(text, sysmem_handlesize(text) + 1);
    if (!result && text)
        (*text)[sysmem_handlesize(text) - 1] = 0;
    if (!text)
        sysmem_freehandle(read);
    return text ? result : (long)KERR_GENERIC;
}

long systemclip_puttext(const char* text, long length) {
    main_thread_only();
    return g_desktop.putclipboardtext(text, length);
}

long systemclip_puttext_open(const char* text, long length) {
    main_thread_only();
    // A null text is put as an empty one of length 0, whatever length came with it.
    return text ? systemclip_puttext(text, length) : systemclip_puttext("", 0);
}

long systemclip_changenumber() {
    main_thread_only();
    return g_desktop.clipboardchanges();
}

long systemclip_privatechangenumber() {
    main_thread_only();
    return 0;
}

long systemclip_clear() {
    main_thread_only();
    return KERR_GENERIC;
}

void systemclip_beginpatchercontext() {
    main_thread_only();
}

void systemclip_endpatchercontext() {
    main_thread_only();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
