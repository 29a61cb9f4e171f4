// Dialogs that wait for the user. While tests suppress them, they count as cancelled.
//
// Main thread. They run an event loop: what a caller holds may be gone when they return. Texts that
// they hand out are the caller's, who frees them with sysmem_freeptr.
#pragma once

#include "zub/base.h"
#include "zub/path.h"
#include "zub/textdialog.h"

#include <cstdint>

struct _linklist;
struct _jbox;

enum {
    TEXTDIALOG_HIDDEN = 2,  // nobody can read what is typed
    TEXTDIALOG_NOFIELD = 4, // the text only explains
    TEXTDIALOG_NOCANCEL = 8,
    TEXTDIALOG_YESNO = 16,
    TEXTDIALOG_CHECKBOX = 32,
};

// One file that was chosen among others.
struct chosenfile {
    int16_t path;
    char name[514];
    uint32_t type; // 'fold' for a folder
};

extern "C" {
// 1 when confirmed, 2 for "No", 0 when cancelled. Without a typed text `typed` gets null.
long cocoa_utils_textdialog(const char* message, const char* text, const char* checkboxtitle,
                            long flags, const char** typed, long* checkbox);

// A text for a box, in a window over it. 0 when confirmed, else -1. Flag 1: it has several lines.
long jdialog_boxeditorwindow(_jbox* box, void* view, const char* title, const char* text,
                             long flags, char** typed);

// 0 when something was chosen. A count of -1 stands for all types.
long jdialog_getfile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                     short start, const char* message, const char* prompt);
long jdialog_savefile(char* name, short* path, uint32_t* type, const uint32_t* types, long count,
                      short start, const char* proposed, const char* prompt, const char* message,
                      long autosuffix);
long jdialog_choosefolder(short* path, short start);
// Lists of chosenfile, which free them; null when nothing was chosen.
long jdialog_open_dialog_multi(_linklist** list, short start, const uint32_t* types, long count);
long jdialog_choosefilesandfolders(_linklist** list, short start);

// The buffers have room for 512 bytes; what is in them is proposed. Nothing changes unless the user
// confirms.
bool jdialog_getnameandpasswordandremember(char* name, char* password, char* remember);
bool jdialog_getnameandpassword(char* name, char* password);

void jdialog_publish(); // binds the last two to "name+password+remember" and "name+password"
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
