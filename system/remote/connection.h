// The classes "tcpconnection", "namedpipeconnection" and "namedpipewrapper": bytes from and to
// other programs, behind the same messages.
//
// One thread at a time uses a connection. Accepted ones come to the owner of the listening one as
// the message "handleconnection", on a thread of their own, and belong to the owner from then on.
#pragma once

#include "zub/base.h"

void connection_initclasses();

// Ends whatever a thread is doing with the connection. The only call that others may make.
void connection_interrupt(void* x);

// Writing fails when the other side takes nothing for so long. Sockets only.
void connection_limitwriting(void* x, long milliseconds);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
