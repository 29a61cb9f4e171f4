// Saving a text over an older file.
#pragma once

#include "zub/sysmem.h"

// Writes a new file beside the old one, then puts it in its place: when the disk is full, the old
// text is still there. `linebreaks` is that of sysfile_writetextfile. 0 or an error code; *created
// tells whether there was a file to write to.
long replace_textfile(const char* name, short path, uint32_t type, sysmem_handle text,
                      long linebreaks, bool* created);

// Posts that a file could not be saved, and why.
void post_writeerror(const char* name, long code);

// The same as replace_textfile, on the writing thread (writingthread.h), for those who must not
// wait for the disk. Takes the text, which also replaces an older one that still waits for this
// file. Posts an error when it fails. Any thread.
void replace_textfile_later(const char* name, short path, uint32_t type, sysmem_handle text,
                            long linebreaks);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
