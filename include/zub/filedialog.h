// Asks the user for files and folders. Each purpose has a key, four characters, under which the
// last folder is remembered, also for the next run of the program.
//
// Main thread. Dialogs run an event loop: what a caller holds may be gone when they return.
#pragma once

#include "zub/path.h"

#ifdef __cplusplus
extern "C" {
#endif

// 0 when the user chose something. Names are buffers of FILE_NAME_SIZE bytes.
short open_dialog(char* name, t_pathid* path, uint32_t* type, const uint32_t* types, short count);
// `binary`, when not null, gets 2 for a chosen binary file, else 0.
short saveas_dialog(char* name, t_pathid* path, short* binary);
// The name is proposed, and replaced by the chosen one.
short saveasdialog_extended(char* name, t_pathid* path, uint32_t* type, const uint32_t* types,
                            short count);
short getfolder(t_pathid* path);

void dialog_setkey(uint32_t key); // for the next open or save dialog

// The next save dialog starts in this folder. Without `force`, only if the user wants that.
void saveasdialog_pathset(t_pathid path, short force);
void saveas_setselectedtype(uint32_t type);
void saveas_autoextension(char on);

// Copied, and used until replaced. Null takes the text away.
void open_promptset(const char* text);
void open_messageset(const char* text);
void saveas_promptset(const char* text);
void saveas_messageset(const char* text);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
