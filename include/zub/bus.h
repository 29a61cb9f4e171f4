// Named buses: messages from senders to receivers that share a name, without patch cords. Receivers
// connect to the bus's outlet; those on another scheduler get their messages through its clock.
//
// Any thread may send.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct outlet;

typedef struct through through;

typedef void (*through_completion)(void* argument);

void through_initclass(void);

// Whether parts of the program find each other by this name. Some of these are free at times, and
// whatever was bound there would be taken for what they expect.
long name_isprograms(const symbol* name);

// The bus of that name, made when the name is free; null when it is bound to something else or is
// the program's. Every bus that this returns needs its through_detach.
through* through_new(symbol* name);
through* through_newown(symbol* name); // also under those of the program
void through_detach(through* bus);

// The bus's outlet and the atoms stored on it.
struct outlet* through_getoutlet(through* bus);
atom* through_newdata(through* bus, short count);
atom* through_getdata(through* bus, long* count);
symbol* through_getname(through* bus);

// Connects a receiver that lives on the scheduler (null: one that is called on any thread). Returns
// -1 when the bus is busy: try again later.
long through_add(through* bus, void* scheduler, void* receiver);
void through_rm(through* bus, void* scheduler, void* receiver);
through* through_findpeer(through* bus, void* scheduler);

enum { THROUGH_NODEFER = 1 }; // skip receivers that could not be called at once

// Sends to all receivers. The handler, when given, is sent "handlesend" with the name and the
// message. The completion function runs exactly once, after the last delivery.
void through_scheduler_sendit_extended(through* bus, void* scheduler, void* handler, long flags,
                                       symbol* selector, long argc, atom* argv,
                                       through_completion completion, void* argument);
void through_scheduler_sendit(through* bus, void* scheduler, void* handler, long flags,
                              symbol* selector, long argc, atom* argv);
void through_scheduler_bang(through* bus, void* scheduler, void* handler, long flags);
void through_scheduler_int(through* bus, void* scheduler, void* handler, long flags, long value);
void through_scheduler_float(through* bus, void* scheduler, void* handler, long flags,
                             double value);
void through_scheduler_list(through* bus, void* scheduler, void* handler, long flags,
                            symbol* selector, long argc, atom* argv);
void through_scheduler_anything(through* bus, void* scheduler, void* handler, long flags,
                                symbol* selector, long argc, atom* argv);

// Sends to what is connected to the receivers, and has it answer through the cords of the outlet
// `grab` and those behind it. Leaves out receivers that could not be called at once.
void through_fanmess(through* bus, void* scheduler, struct outlet* grab, symbol* selector,
                     short argc, atom* argv);

// The same from the calling thread's scheduler.
void through_bang(through* bus);
void through_int(through* bus, long value);
void through_float(through* bus, double value);
void through_list(through* bus, symbol* selector, long argc, atom* argv);
void through_anything(through* bus, symbol* selector, long argc, atom* argv);
void through_dblclick(through* bus);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
