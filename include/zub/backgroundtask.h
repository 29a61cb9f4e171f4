// Single jobs for four threads in the background, each with a step for when it is done.
//
// Any thread. Both functions run on a background thread and are called with (object, argument,
// request). Whoever frees an object that a request concerns purges it first.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

// After its completion has returned, a request is only a name, for the calls below.
typedef struct backgroundtask {
    void* value; // the caller's
    int32_t state;
    void* object;
    void* argument;
    method task;
    method completion; // may be null
} backgroundtask;

// `request` may be null. -1 when memory runs out or the program is about to end.
long backgroundtask_execute(void* object, void* argument, method task, method completion,
                            backgroundtask** request, void* value);
// Sends the object a message, then another one to the completion object, which may be null.
long backgroundtask_execute_method(void* object, symbol* selector, long argc, const atom* argv,
                                   void* completionobject, symbol* completionselector,
                                   long completionargc, const atom* completionargv,
                                   backgroundtask** request, void* value);

// 0: it won't run. 1: it has run. A running one is waited for.
long backgroundtask_cancel(backgroundtask* request);
// Waits until the request has run. -1 when it was over already.
long backgroundtask_join(backgroundtask* request);
// The same for all that concern the object: as the object, or as either receiver of a message.
void backgroundtask_purge_object(void* object);
void backgroundtask_join_object(void* object);

void backgroundtask_init(void);      // the first request does it, too
void backgroundtask_terminate(void); // requests that wait are dropped

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
