// Inlets beyond the leftmost one, which is the object itself, and proxies, which tell their owner
// through which inlet a message came.
//
// Inlets are made and deleted by the thread that edits their owner (the main thread). Messages pass
// on any thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct dll;
struct outlet;
struct _hashtab;

typedef struct inlet {
    tinyobject header;
    void* receiver; // the owner, a proxy or an outlet
    object* owner;
    symbol* accepted; // the only selector it takes; null: any
    method function;  // the receiver's method, found when the inlet was made
    struct inlet* next;
    struct dll* back_connections; // one for each outlet connected to this inlet, newest first
    struct _hashtab* extensions;  // the owner's, held by the first inlet of its chain
    struct outlet* chained;       // whose chained inlet this is
    int16_t position;             // x of the inlet on the box that shows it
} inlet;

typedef struct proxy {
    object header;
    long* current_inlet; // a variable of the owner, or null
    object* owner;
    long number;
    method int_method; // the owner's, null when it has none
    method bang_method;
    method float_method;
    method list_method;
    symbol* map_selector; // the owner's method for all other messages, or null
    struct inlet* through;
} proxy;

// New inlets go to the front of the owner's chain: make them from right to left.
inlet* inlet_new(void* owner, const char* selector); // null: accepts anything
inlet* inlet4(void* owner, void* receiver, const char* accepted, const char* function);
inlet* intin(void* owner, long n);   // calls "in1" to "in9"
inlet* floatin(void* owner, long n); // calls "ft1" to "ft9"
inlet* c_inlet_new(void* owner, void* receiver, symbol* accepted, symbol* function);
inlet* inlet_append(void* owner, void* receiver, symbol* accepted, symbol* function);
inlet* inlet_insert_after(void* owner, void* receiver, symbol* accepted, symbol* function,
                          inlet* previous);
void inlet_delete(void* x);
void inlet_free(inlet* x);
void inlet_to(inlet* x, void* receiver);
void inlet_chain(inlet* x); // its receiver is an outlet
long inlet_count(void* x);
void* inlet_nth(void* x, long n); // 0: the object itself

// Called by outlets: the outlet connected to the inlet with this record, or left it (null).
void inlet_notify(inlet* x, struct outlet* from, struct dll* connection);
void inlet_print(inlet* x);
void c_inlet(void); // installs the class

void proxy_initclass(void);
void* proxy_new(void* owner, long number, long* current_inlet);
void* proxy_append(void* owner, long number, long* current_inlet);
void* proxy_insert(void* owner, long number, long* current_inlet, void* previous);
void* proxy_new_forinlet(void* owner, long number, long* current_inlet, void* through);
void* proxy_setinletptr(void* x, void* through); // returns the inlet it had
void* proxy_getinletptr(void* x);
void proxy_delete(void* x);
void proxy_free(proxy* x);

// The number of the inlet through which the message being handled on this thread came.
long proxy_getinlet(void* owner);

// An outlet of the owner is about to send, or has sent: what comes back to the owner meanwhile
// comes to its leftmost inlet.
long proxy_enteroutlet_formaster(void* owner);
void proxy_exitoutlet_formaster(void* owner, long saved);

// The owner is gone: running deliveries leave its current-inlet variable alone.
void proxy_forgetowner(void* owner);

// Default methods of classic objects.
void* stdlist(void* x, symbol* selector, short argc, atom* argv);
void* stdfloat(void* x, double value);
void stdinletinfo(void* x, void* box, long index, char* cold);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
