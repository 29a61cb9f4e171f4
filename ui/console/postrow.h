// One line of the console, and who posted it.
//
// Whoever posts makes the row, on any thread. On its way through the queue it belongs to nobody
// else; the store that lists it owns it from then on.
#pragma once

#include "zub/base.h"

#include <string>

struct Postrow {
    object* referent;  // who posted, or null. It may be gone: ask postrow_getreferent
    uint64_t serial;   // tells it from others that had or will have its address
    symbol* refname;   // never null
    symbol* classname; // null without a referent
    object* device;    // in which its patcher runs, or null; only to be compared
    symbol* devicename;
    std::string text;
    object* loop;
    int64_t badge; // a number beside the row; 0: none
    double time;   // of the scheduler, in milliseconds
    int8_t kind;
    uint8_t flags;
    bool listed; // the store shows it
    bool again;  // posted while edits were done again after a crash: counts while its poster stays
};

// How rows make lines: flags of object_poststring.
enum {
    POSTFLAG_LINE = 1,      // a whole line, or the end of one that others began
    POSTFLAG_PART = 2,      // goes on with the line, or begins one
    POSTFLAG_SHOW = 4,      // shows the line, though it may still grow
    POSTFLAG_OTHERENDS = 8, // ends the line when somebody else began it
};

constexpr long POST_KIND_WATCHPOINT = 4; // posted for the object that the watchpoint names

Postrow* postrow_new(void* x, long kind, long flags, const std::string& text, int64_t badge);
object* postrow_getreferent(const Postrow* row); // null once it has been freed
void postrow_reveal(const Postrow* row);
void postrow_select(const Postrow* row);

// Who posted and is still there. Any thread.
extern "C" {
// `x` when it is among them; with `add` it is entered. Null for null, and for what isn't an object
// or has no room for an extension.
void* zubwindow_getlivereference(void* x, long add);
void zubwindow_clearlivereference(void* x);
void object_consolepurge(void* x); // it is being freed
}
uint64_t livereference_serial(void* x); // 0 when it isn't among them

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
