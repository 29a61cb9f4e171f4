/*
 * Keeps the list of patchers that wait for their "loadbang" and serves them. The head and the mark
 * of a running pass are shared by the functions here, while the links live in the patchers
 * themselves. loadbang_dequeue repeatedly picks a waiting patcher, has its parameters served first
 * and then walks it and those nested in it, taking each off the list as it goes. loadbang_patcher
 * does the same for one patcher at once.
 */
#include "patcher/loadbangs.h"

#include "files/loading/openers.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/walkedpatcher.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

static void* s_patcher_loadhead;
static bool s_patcher_inloadbang; // a pass is running

static void* next_of(void* patcher) {
    return object_method(patcher, "getnextloadbang"_sym);
}

static void set_next(void* patcher, void* next) {
    object_method(patcher, "setnextloadbang"_sym, next);
}

void loadbang_queueobject(void* patcher) {
    main_thread_only();
    loadbang_deleteobject(patcher); // it may wait already
    set_next(patcher, s_patcher_loadhead);
    s_patcher_loadhead = patcher;
}

void loadbang_deleteobject(void* patcher) {
    main_thread_only();
    if (s_patcher_loadhead == patcher) {
        s_patcher_loadhead = patcher ? next_of(patcher) : nullptr;
        return;
    }
    for (void* x = s_patcher_loadhead; x;) {
        void* next = next_of(x);
        if (next == patcher && next) {
            // The link is passed on to the one before: with A, B, C waiting, removing B makes A
            // point to C.
            set_next(x, next_of(patcher));
            return;
        }
        x = next;
    }
}

void loadbang_clearqueue() {
    main_thread_only();
    if (g_zub_debug)
        post("loadbang_clearqueue");
    if (!s_patcher_inloadbang)
        s_patcher_loadhead = nullptr;
}

static long jpatcher_doloadbang(void* patcher, void*) {
    object_method(patcher, "loadbang"_sym);
    return 0;
}

static long jpatcher_doloadbang_dequeue(void* patcher, void*) {
    // It leaves the list before its boxes hear anything, so if they queue it again, that new entry
    // survives and is served later.
    loadbang_deleteobject(patcher);
    return jpatcher_doloadbang(patcher, nullptr);
}

static bool waits(void* patcher) {
    for (void* x = s_patcher_loadhead; x; x = next_of(x))
        if (x == patcher)
            return true;
    return false;
}

bool loadbang_awaits(void* patcher) {
    // Those that nobody serves stay in the list, too.
    return (s_patcher_inloadbang || loader_holdsloadbangs()) && waits(patcher);
}

// The outermost of the patchers around the first one that waits, too: its pass serves those inside.
static void* next_to_serve() {
    // If C lies in B and B in A, and only C and A wait, the climb goes on past B and returns A. An
    // empty list gives null, which ends the pass.
    void* outermost = s_patcher_loadhead;
    for (void* x = outermost; x; x = jpatcher_getparentpatcher(x))
        if (waits(x))
            outermost = x;
    return outermost;
}

void loadbang_dequeue() {
    main_thread_only();
    // A call from within a pass has nothing to do: the loop below looks at the list anew each time
    // and finds what was added.
    if (s_patcher_inloadbang)
        return;
    s_patcher_inloadbang = true;
    while (void* patcher = next_to_serve()) {
        const WalkedPatcher walked((_jpatcher*)patcher);
        eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, patcher);
        jpatcher_loadbang_parameter(patcher);
        if (walked.there())
            jpatcher_traverse_flags(patcher, (method)jpatcher_doloadbang_dequeue, nullptr, nullptr,
                                    PT_POSTORDER);
        eventcontext_end();
    }
    // Cleared before the last call, so that a loadbang_dequeue from in there runs its own pass.
    s_patcher_inloadbang = false;
    passage_arrive();
}

void loadbang_patcher(void* patcher) {
    main_thread_only();
    if (!patcher)
        return;
    const WalkedPatcher walked((_jpatcher*)patcher);
    jpatcher_loadbang_parameter(patcher);
    if (walked.there()) // a pass that goes on doesn't serve them again
        jpatcher_traverse_flags(
            patcher,
            (method)(s_patcher_inloadbang ? jpatcher_doloadbang_dequeue : jpatcher_doloadbang),
            nullptr, nullptr, PT_POSTORDER);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
