/*
 * Shows what passes through a cord, in three ways. A signal probe puts its questions to methods of
 * the source, found by jpatchline_getsourcemethod, and moves the cord's dashes while values
 * arrive. An event probe reads the latest message from the cache of the cord's outlet. A wiretap
 * is a separate object that the cord holds and frees, with its id and flags kept on the cord as
 * well. News of messages and wiretaps goes to the patcher through tell.
 */
#include "patcher/cords/probes.h"

#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/windowcalls.h"
#include "ui/viewers/wiretap.h"
#include "zub/atom.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <utility>

static void tell(_jpatchline* line, symbol* what) {
    jpatcher_linenotify(line->patcher, line, what);
}

// --- Signals

void jpatchline_startprobe(_jpatchline* line, long* result) {
    main_thread_only();
    // An earlier probe is ended first, so the cord is attached to one probed source at a time.
    jpatchline_endprobe(line);
    line->probing = 1;
    object* source = nullptr;
    long out = 0, answer = 0;
    if (const method ask = jpatchline_getsourcemethod(line, "startprobe", &source, &out))
        answer = (long)ask(source, (void*)out);
    if (result)
        *result = answer;
    // The method that ends the probe is looked up now and kept with its source and outlet number.
    // probed is set only when there is such a method, so jpatchline_endprobe can call it without a
    // test.
    line->endprobe = jpatchline_getsourcemethod(line, "endprobe", &source, &out);
    if (!line->endprobe)
        return;
    line->probed = source;
    line->probedoutlet = out;
    object_attach_byptr_register(line, source, "box"_sym); // it may go before the cord
}

// Edits may have given the cord another source since.
void jpatchline_endprobe(_jpatchline* line) {
    main_thread_only();
    line->probing = 0;
    // The exchange empties probed first, so a further call finds nothing to end.
    if (object* const source = std::exchange(line->probed, nullptr)) {
        object_detach_byptr(line, source);
        line->endprobe(source, (void*)line->probedoutlet);
    }
}

void jpatchline_getprobevalue(_jpatchline* line, void*, long* count, atom** atoms) {
    main_thread_only();
    object* source = nullptr;
    // The status starts as a failure, so a source without the method gives a count of 0, like one
    // that reports a status other than 0.
    long status = -1, out = 0;
    if (const method ask = jpatchline_getsourcemethod(line, "probevalue", &source, &out))
        ask(source, (void*)-1L, (void*)out, &status, count, *atoms);
    if (status)
        *count = 0;
}

static bool has_dashes(const _jpatchline* line) {
    const auto* const kind = line->paintmethod;
    return kind && (kind->paint == jpatchline_paint_signal ||
                    kind->paint == jpatchline_paint_multichannelsignal);
}

void jpatchline_showprobe(_jpatchline* line, long value, char* redraw) {
    main_thread_only();
    if (!has_dashes(line))
        return;
    // A nonzero value moves the dashes one step, and 31 goes back to 0. A value of 0 leaves the
    // phase alone, so at phase 5 there is nothing new to draw. redraw is set but not cleared here;
    // that is up to the caller.
    if (value)
        line->probephase = (line->probephase + 1) % 32;
    if (value || !line->probephase)
        *redraw = 1;
}

void jpatchline_exitprobe(_jpatchline* line, char* redraw) {
    main_thread_only();
    if (!has_dashes(line))
        return;
    line->probephase = 0;
    *redraw = 1;
}

// --- Messages

void jpatchline_eventprobe_start(_jpatchline* line) {
    main_thread_only();
    if (line->outlet)
        outlet_cache_setprobe(line->outlet, line);
}

void jpatchline_eventprobe_stop(_jpatchline* line) {
    main_thread_only();
    if (line->outlet)
        outlet_cache_clearprobe(line->outlet, line);
}

void jpatchline_eventprobe_setdata(_jpatchline* line, symbol*, long, atom*) {
    // Says only that a message came; jpatchline_eventprobe_getdata fetches it.
    tell(line, "watchpoint_gotmessage"_sym);
}

long jpatchline_eventprobe_getdata(_jpatchline* line, symbol** selector, long* count,
                                   atom** atoms) {
    main_thread_only();
    uint64_t serial = 0;
    long cut = 0;
    if (line->outlet)
        cut = outlet_cache_getdata(line->outlet, selector, count, atoms, &serial);
    // The outlet may have sent its message before this cord was connected. With a connectserial of
    // 50, a message with serial 50 is left out and one with 51 is given.
    if (line->outlet && (int64_t)serial > line->connectserial)
        return cut;
    *selector = nullptr;
    *count = 0;
    return 0;
}

void jpatchline_eventprobe_cleardata(_jpatchline* line) {
    main_thread_only();
    // The cache is the outlet's, so this also affects other cords from the same outlet.
    if (line->outlet)
        outlet_cache_clear(line->outlet);
}

// --- Watchpoints

// A disabled cord has no connection: what lies between its ports is another cord's.
static struct outlet* watched_outlet(const _jpatchline* line) {
    return line->disabled ? nullptr : line->outlet;
}

void jpatchline_addwiretap(_jpatchline* line, long id, long flags) {
    main_thread_only();
    // A wiretap that exists keeps its id, and the one passed in is ignored.
    line->wiretap_id = line->wiretap ? wiretap_get_id(line->wiretap) : id;
    line->wiretap_flags = flags;
    if (line->wiretap) { // perhaps from a connection before this one
        if (line->outlet && line->box1 && line->box2)
            g_windows.wiretap_connect(line->wiretap, watched_outlet(line),
                                      jbox_get_object(line->box1), jbox_get_object(line->box2),
                                      line->inlet);
        wiretap_set_flags(line->wiretap, flags);
        tell(line, "linechanged"_sym);
        return;
    }
    // A cord with a loose end gets no wiretap but keeps the id and flags stored above.
    if (!line->outlet || !line->box1 || !line->box2)
        return;
    line->wiretap = (object*)g_windows.wiretap_new(
        watched_outlet(line), jbox_get_object(line->box1), jbox_get_object(line->box2), line->inlet,
        line->patcher, line, id, flags);
    if (!line->wiretap)
        return;
    // Read back from the wiretap, so the cord holds the id that it really has.
    line->wiretap_id = wiretap_get_id(line->wiretap);
    object_attach_byptr_register(line, line->wiretap, "nobox"_sym);
    tell(line, "addwiretap"_sym);
}

void jpatchline_removewiretap(_jpatchline* line) {
    main_thread_only();
    line->wiretap_id = line->wiretap_flags = 0;
    // The wiretap is taken off the cord and detached before it is freed, so no pointer to it is
    // left and the cord is not notified of its end.
    if (object* const wiretap = std::exchange(line->wiretap, nullptr)) {
        object_detach_byptr(line, wiretap);
        object_free(wiretap);
    }
    tell(line, "removewiretap"_sym);
}

void jpatchline_disablewiretap(_jpatchline* line) {
    main_thread_only();
    // The wiretap and its id stay, so jpatchline_addwiretap can set its flags again without making
    // a new one.
    line->wiretap_flags = 0;
    if (line->wiretap)
        wiretap_set_flags(line->wiretap, 0);
    tell(line, "linechanged"_sym);
}

void jpatchline_pulsate(_jpatchline* line, long on) {
    main_thread_only();
    line->pulsating = on != 0;
    tell(line, "pulsate"_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
