/*
 * Fills the table of desktop calls with answers for a program that has no display. Questions are
 * logged and answered without the user, copied text stays in a string of the program, and dialogs,
 * pictures and keys report that there is nothing. Callers go through g_desktop in the same way
 * whether or not an application has put its own entries there.
 */
#include "platform/desktop.h"

#include "kernel/upcalls.h"
#include "zub/post.h"

#include <cstring>
#include <string>

// A button may carry the plain word or its translation, so both are compared.
static bool cancels(const char* button) {
    return button && (!strcmp(button, "Cancel") || !strcmp(button, g_upcalls.str_tr("Cancel")));
}

static long advise_log(void*, const char* message, const char* explanation, const char* button1,
                       const char* button2, const char* button3, long, long, long) {
    const bool more = explanation && *explanation;
    cpost("%s%s%s\n", message, more ? ": " : "", more ? explanation : "");
    // Save, Cancel, Don't Save gives 3, the second button; Yes, No, Cancel gives 2, the third; a
    // lone OK gives 3.
    if (cancels(button1))
        return 1;
    // A closed alert answers with the third button, else the second. Never with one that acts.
    return cancels(button2) || !button3 || !*button3 ? 3 : 2;
}

// The clipboard of a program without a display.
static std::string s_copied;
// Stays 0 until something is copied. An empty s_copied couldn't tell that, since an empty text can
// be copied too.
static long s_changes;

static long get_copied(sysmem_handle text) {
    if (!s_changes)
        return -1;
    return text && !s_copied.empty() ? sysmem_ptrandhand(s_copied.data(), text, s_copied.size())
                                     : 0;
}

static long put_copied(const char* text, long length) {
    s_copied.assign(text, (size_t)length);
    return ++s_changes, 0;
}

desktop_calls g_desktop = {
    .advise = advise_log,
    .getfile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*,
                  const char*) { return -1L; },
    .savefile = [](char*, short*, uint32_t*, const uint32_t*, long, short, const char*, const char*,
                   const char*, long) { return -1L; },
    .choosefolder = [](short*, short) { return -1L; },
    .heldmodifiers = [] { return 0L; },
    .keydown = [](long) { return 0L; },
    .keycode = [](long) { return -1L; },
    .cmdperioddown = [] { return 0L; },
    .getclipboardtext = get_copied,
    .getclipboardimage = [](sysmem_handle) { return -1L; },
    .putclipboardtext = put_copied,
    .clipboardchanges = [] { return s_changes; },
    .handoverclipboard = [] {},
    .activateprocess = [](long) { return -1L; },
    .isfront = [] { return 0L; },
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
