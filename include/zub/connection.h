// Connection records, which stand for one patch cord each, and named connections, by which one
// server object and any number of client objects find each other.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct inlet;

// Flags of a connection record.
enum {
    DLL_MONITOR = 1, // the object under "monitor" is told of every message
    DLL_BREAK = 2,   // the message debugger pauses here
};

// One connection in an outlet's list, or one back connection in an inlet's list.
typedef struct dll {
    object header;
    struct dll* next;
    struct dll* previous;
    void* target;    // outlet's list: the receiving object or inlet, null once the connection is
                     // broken; inlet's list: the outlet's record for this inlet
    method function; // outlet's list: what a typed outlet calls; inlet's list: the outlet
    uint64_t flags;
    struct inlet* through; // outlet's list: the target when it is an inlet. Other targets may be
                           // freed before the connection
} dll;

void dll_initclass(void);
dll* dll_new(dll* next); // in front of `next`, which may be null
void dll_free(dll* record);

// Makes `monitor` the only object under the key and replaces the flags. The record never owns it.
long dll_addentry(dll* record, long flags, symbol* key, void* monitor);
long dll_removeentry(dll* record, long flags, symbol* key);

// Sends the object under the key the message of the same name with (selector, count, atoms).
void dll_notify(dll* record, symbol* key, symbol* selector, long argc, atom* argv);

// Named connections. Clients are chained through a field of their own: the accessor returns the
// client's successor and stores the address of that field.
typedef void* (*connection_next)(void* client, void*** successor);

void connection_server(void* server, symbol* name);

// Returns the server, null while there is none, or -1 (and attaches nothing) when the server is of
// another class.
void* connection_client(void* client, symbol* name, symbol* server_class, method next);

// Sends every client (server, argument) when the object is the server of that name.
void connection_send(void* server, symbol* name, symbol* selector, void* argument);
void connection_delete(void* client_or_server, symbol* name);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
