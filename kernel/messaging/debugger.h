// The message-stack debugger: while tracing is on, every message that leaves an outlet on the main
// thread is recorded, and a watchpoint on a cord can pause the sender in the middle of a message.
//
// Each thread has a stack of its own. Outlets ask message_debug_watches first.
#pragma once

#include "zub/outlet.h"

#include <atomic>

struct dll;
struct systhread;
struct systhread_mutex;

// One message in progress.
struct msg_stack_node {
    object header;
    msg_stack_node* below;
    msg_stack_node* above;
    symbol* selector;
    int64_t count;
    atom* arguments; // the node's own
    object* source;
    object* destination;
    int16_t outlet_number;
    int64_t inlet_number;
    int64_t watchpoint; // on the highlighted cord, or 0
};

// The messages in progress on one thread.
struct msg_stack {
    object header;
    systhread* thread;
    int64_t client_count; // while there are some, they are notified and nodes have names
    msg_stack_node* base;
    msg_stack_node* top;
    systhread_mutex* mutex; // guards the links
};

// A message seen at some object, with its first atoms.
struct msg_stack_stats;

extern "C" {
// Switched on the main thread, read on every one that sends.
#define g_msg_debug_tracing std::atomic_ref(g_outlet_switches.on.tracing)
extern int8_t g_msg_debug_intraceloop; // a sender is paused

void msg_stack_init();
msg_stack* msg_stack_current(); // of the calling thread
long msg_stack_addclient(msg_stack* stack);
long msg_stack_removeclient(msg_stack* stack);
msg_stack_node* msg_stack_getstackbase(msg_stack* stack);
msg_stack_node* msg_stack_getstacktop(msg_stack* stack);
msg_stack_node* msg_stack_push(msg_stack* stack, void* destination, symbol* selector, long argc,
                               const atom* argv);
void msg_stack_pop(msg_stack* stack);
msg_stack_node* msg_stack_node_new(void* destination, symbol* selector, long argc,
                                   const atom* argv);
msg_stack_node* msg_stack_node_getindex(msg_stack_node* node, long n); // n places above
long msg_stack_node_getsize(msg_stack_node* node);                     // up to the top
object* msg_stack_node_getsrc(msg_stack_node* node);
object* msg_stack_node_getdst(msg_stack_node* node);
void* msg_stack_node_hilite(msg_stack_node* node); // the cord, or null
msg_stack_stats* msg_stack_stats_new(void* x, symbol* selector, long argc, const atom* argv);

// Of the calling thread's stack.
long msg_stack_contains_object(void* x);
long msg_stack_objectcount();

// Called by the outlets.
long message_debug_watches();                            // this thread
long message_debug_drops(object* owner, long outermost); // paused or aborting: nothing is sent
long message_debug_isaborting();
long message_debug_push_outlet(msg_stack* stack, outlet* x, symbol* selector, long argc,
                               atom* argv);
long message_debug_outlet_target(msg_stack* stack, void* ignored, dll* connection);
long message_debug_pop_outlet(msg_stack* stack, outlet* x);
void message_debug_unwind(msg_stack* stack); // the thread ran out of stack
long outlet_ordinal(outlet* x);              // among its owner's outlets, from 0

// Whether watchpoints that break ever pause the sender: only editions with a debugger's window do.
long msg_debug_pauses();

// The commands of the debugger's window.
void msg_debug_step();
void msg_debug_autocontinue();
long msg_debug_canstep();
long msg_debug_canpause();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
