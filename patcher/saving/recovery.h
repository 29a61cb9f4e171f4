// What brings unsaved work back after a crash, a kill or the loss of the display: in a folder of
// the settings, each running program keeps a list of its open patchers, beside the logs of their
// edits (see editorlog.h). A list that nobody's program holds any more is offered at the next
// start. What was open when the user quit comes back unasked. Main thread, but for rescue_soon.
#pragma once

extern "C" {
// Keeps such a list from now on, and brings back what an earlier program left: after a question, or
// as the preference says.
void rescue_begin();
// Whether that is under way: edits are done again, and with them all that was undone since. Any
// thread.
bool rescue_bringsback();
// Whether files that were open come back, after a crash or after somebody has quit: they have to
// lie where they were until then.
bool rescue_opensfiles();
// Opens the patchers and projects that were open when the user last quit, if the preference says so
// and nothing had to be brought back.
void rescue_reopen();
// What has changed is written after a while.
void rescue_soon();
// The program has to end without asking. Writes everything, for the next start, and answers how
// many documents had unsaved edits. Only once, and not at all when the user wants nothing
// recovered.
long rescue_edits();
// Notes the files that rescue_reopen opens, before documents close as Zub quits; or it stays.
void rescue_quitting(long quits);
// All documents are closed.
void rescue_end();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
