// What is changed by hand inside a patcher that another document shows belongs to the patcher's own
// file: whoever closes the document is asked about it. What messages change there goes with the
// document. Main thread.
#pragma once

struct _jbox;
struct _jpatcher;

void patcher_editinplace(_jpatcher* x); // somebody edits it now, or has begun to
void jbox_contentsedited(_jbox* box);   // as jbox_contentschanged, by hand

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
