// What a hand has changed belongs to the file around it. When that shows inside another document,
// it counts as edited there, so that whoever closes the document is asked about it. What messages
// change belongs to the copy, which nobody is asked about. Main thread.
#pragma once

struct _jbox;
struct _jpatcher;

extern "C" {
void patcher_editedbyhand(_jpatcher* x);
void jbox_editedbyhand(_jbox* x); // its contents have changed, too

// The same for what somebody has typed or stored there. An open collective is there to be played:
// whoever closes it is asked about that alone, for which the first one is enough.
void patcher_storedbyhand(_jpatcher* x);
void jbox_storedbyhand(_jbox* x);
void patcher_workissaved(_jpatcher* x); // or given up
}

// Whether it has unsaved edits that its file would get. Watchpoints, the settings of parameters and
// messages change copies in boxes, too, which go on with a newer file all the same.
bool patcher_hasfileedits(_jpatcher* x);

// Messages have changed what is saved, in that box or, null, somewhere. What opening does is no
// edit.
void patcher_changedbymessage(_jpatcher* x, _jbox* box);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
