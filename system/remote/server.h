// The object through which other programs use objects of this one. Main thread, but where it says
// otherwise.
#pragma once

#include "system/remote/protocol.h"
#include "zub/remote.h"

typedef struct zubserver zubserver;

extern "C" {
void zubremote_init(); // the classes; later calls do nothing

// There is one for the whole program; a quit task frees it.
zubserver* zubserver_new();
zubserver* zubserver_instance(); // null without one
// Listens on a port of this machine, or on the usual local socket without a number.
void zubserver_start(zubserver* x, symbol* selector, long argc, const atom* argv);
long zubserver_stop(zubserver* x);
// With "... /sms PORT", the first call of zubserver_getremoteurl starts a server.
void zubserver_setcommandline(const char* text);
}

// Milliseconds that the main thread waits for a program that neither answers nor asks for anything.
extern long g_zubremote_patience;

// Reads an answer. The main thread does meanwhile what other programs ask for.
long zubremote_readmessage(void* connection, remotemessage& message);

void remoteobject_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
