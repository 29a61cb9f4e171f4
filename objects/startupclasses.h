// The object classes that start-up registers, in this order.
#pragma once

// Holds three lists of class set-up functions and declares each function that they name. A list is
// a macro that takes another macro, X, and applies it to its names in turn, so one list does two
// jobs: below, X makes declarations, and in objects/startup.cpp it makes calls. A name added to a
// list is therefore declared and called with no other edit, and its place in the list is its place
// at start-up. When internals_initclass starts them, this list runs first, then the MIDI one, then
// the patcher one.
#define BUILTIN_CLASSES(X)                                                                         \
    X(absval_initclass)                                                                            \
    X(accum_initclass)                                                                             \
    X(active_initclass)                                                                            \
    X(bag_initclass)                                                                               \
    X(bangbang_initclass)                                                                          \
    X(change_initclass)                                                                            \
    X(closebang_initclass)                                                                         \
    X(error_initclass)                                                                             \
    X(freebang_initclass)                                                                          \
    X(gate_initclass)                                                                              \
    X(grab_initclass)                                                                              \
    X(integer_initclass)                                                                           \
    X(messfilt_initclass)                                                                          \
    X(obj2_init)                                                                                   \
    X(pack_initclass)                                                                              \
    X(print_initclass)                                                                             \
    X(random_initclass)                                                                            \
    X(receive_initclass)                                                                           \
    X(route_initclass)                                                                             \
    X(send_initclass)                                                                              \
    X(savebang_initclass)                                                                          \
    X(select_initclass)                                                                            \
    X(stripnote_initclass)                                                                         \
    X(switch_initclass)                                                                            \
    X(through_initclass)                                                                           \
    X(trigger_initclass)                                                                           \
    X(unpack_initclass)                                                                            \
    X(value_initclass)
// Entries stand side by side with no comma or semicolon, because X supplies the semicolon: in
// objects/startup.cpp the first two become bendin_initclass(); bendout_initclass(); and so on.
// Every line but the last must end in a backslash with nothing after it. A // comment before a
// backslash would swallow the rest of the list, as lines are joined before comments are removed.
// To add a name at the end, first give the present last line its backslash.
#define BUILTIN_MIDI_CLASSES(X)                                                                    \
    X(bendin_initclass)                                                                            \
    X(bendout_initclass)                                                                           \
    X(ctlin_initclass)                                                                             \
    X(ctlout_initclass)                                                                            \
    X(midiformat_initclass)                                                                        \
    X(midiin_initclass)                                                                            \
    X(notein_initclass)                                                                            \
    X(noteout_initclass)                                                                           \
    X(midiout_initclass)                                                                           \
    X(midiparse_initclass)                                                                         \
    X(pgmin_initclass)                                                                             \
    X(pgmout_initclass)                                                                            \
    X(polyin_initclass)                                                                            \
    X(polyout_initclass)                                                                           \
    X(rtin_initclass)                                                                              \
    X(sysexin_initclass)                                                                           \
    X(touchin_initclass)                                                                           \
    X(touchout_initclass)

// Those that show something or work with patchers. They start when the patchers have.
#define BUILTIN_PATCHER_CLASSES(X)                                                                 \
    X(loadbang_initclass)                                                                          \
    X(expr_initclass)                                                                              \
    X(follow_initclass)                                                                            \
    X(ifthen_initclass)                                                                            \
    X(midicommon_ui_initclasses)                                                                   \
    X(pcontrol_initclass)                                                                          \
    X(pvar_initclass)                                                                              \
    X(thispatcher_initclass)                                                                       \
    X(toolfile_initclass)                                                                          \
    X(midiseq_initclass)                                                                           \
    X(send_ui_initclass)                                                                           \
    X(receive_ui_initclass)                                                                        \
    X(through_ui_initclass)

// Here X makes a prototype: X(bag_initclass) gives void bag_initclass(); so a listed function must
// take no arguments and return nothing. The name is used whole, with no ending pasted on, which is
// why obj2_init can stand among the others. X has to be undefined again after the lists, because
// objects/startup.cpp defines an X of its own with another body, and a macro can't be redefined
// differently while the first is in force.
#define X(initclass) void initclass();
extern "C" {
// C linkage applies to the definitions too: stripnote_initclass, for one, is written with extern
// "C" in its own file. A definition that neither says so nor sees this declaration would still
// compile, but the linker wouldn't find the function that start-up calls. A name put in two lists
// does no harm here, since a declaration may be repeated, but start-up would then call the
// function twice.
BUILTIN_CLASSES(X)
BUILTIN_MIDI_CLASSES(X)
BUILTIN_PATCHER_CLASSES(X)
}
#undef X

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
