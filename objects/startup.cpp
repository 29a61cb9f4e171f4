// Registers the built-in object classes.
#include "kernel/checks.h"
#include "kernel/upcalls.h"
#include "objects/builtin.h"
#include "objects/midi/standardinput.h"
#include "objects/midi/sysmidi.h"
#include "objects/startupclasses.h"
#include "zub/timerthread.h"

// Fills the g_upcalls table with functions of the objects and, in separate steps, registers the
// classes in list order. internals_initclass is the outermost step: it runs zub_internals_init,
// which ends with the MIDI classes, and then adds the patcher classes. All four functions are for
// the main thread.
void objects_init() {
    main_thread_only();
    g_upcalls.tabfromhandle = tabfromhandle;
    g_upcalls.opened_load = opened_load;
    g_upcalls.sysmidi_haspacket = sysmidi_haspacket;
    g_upcalls.sysmidi_usingdriver = sysmidi_usingdriver;
    g_upcalls.sysmidi_rcvpacket = sysmidi_rcvpacket;
    g_upcalls.sysmidi_stop = sysmidi_stop;
}

// Turns each list entry into a call: X(bag_initclass) becomes bag_initclass();
#define X(initclass) initclass();
void zub_internals_init() {
    main_thread_only();
    BUILTIN_CLASSES(X)
    zub_internals_midi_init();
}

void zub_internals_midi_init() {
    main_thread_only();
    BUILTIN_MIDI_CLASSES(X)
    sched_set_stdin_sendinput_method(stdin_sendinput);
    sched_set_stdin_handlemapping_method(stdin_handlemapping);
}

void internals_initclass() {
    main_thread_only();
    zub_internals_init();
    BUILTIN_PATCHER_CLASSES(X)
}
#undef X

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
