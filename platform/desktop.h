// What only a display can answer. The lower layers run without one and go through this table, which
// the application fills when it starts. No entry is ever null.
#pragma once

#include "zub/sysmem.h"

extern "C" {
struct desktop_calls {
    // Asks the user, on the window of a view when it isn't null, and waits. The first, second and
    // third button answer 1, 3 and 2; the last two may be missing. Without a display the question
    // goes to the system log and counts as cancelled.
    long (*advise)(void* view, const char* message, const char* explanation, const char* button1,
                   const char* button2, const char* button3, long enable1, long enable2,
                   long enable3);

    // File dialogs, which start in a folder (0: the usual one). 0 when something was chosen. Names
    // are buffers of FILE_NAME_SIZE bytes; no types at all (a count of -1) stand for every file.
    long (*getfile)(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                    short start, const char* message, const char* prompt);
    long (*savefile)(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* proposed, const char* prompt, const char* message,
                     long autosuffix);
    long (*choosefolder)(short* path, short start);

    // The keys held now: a set of HELD_ bits. Any thread.
    long (*heldmodifiers)();
    long (*keydown)(long code); // 1 or 0, by virtual key code
    // The virtual key code of a key, from JUCE's code for it; -1: it has none.
    long (*keycode)(long pressed);
    long (*cmdperioddown)(); // only while the application is in front

    // The clipboard: UTF-8, and the file of a picture. 0, or -1 when it holds none; a null handle
    // only asks. Without a display the text stays in the program.
    long (*getclipboardtext)(sysmem_handle text);
    long (*getclipboardimage)(sysmem_handle file);
    long (*putclipboardtext)(const char* text, long length);
    long (*clipboardchanges)();  // another number after each change
    void (*handoverclipboard)(); // before the program ends: somebody else may keep the text

    long (*activateprocess)(long pid); // brings its front window forward; -1: it has none
    long (*isfront)();                 // whether this program's windows are in front
};
extern desktop_calls g_desktop;

enum {
    HELD_SHIFT = 1,
    HELD_CAPSLOCK = 2,
    HELD_CTRL = 4, // the Command key of the program
    HELD_ALT = 8,  // its Option key
    HELD_LEFTBUTTON = 16,
};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
