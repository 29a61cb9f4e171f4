// The objects at both ends of a named bus.
#pragma once

#include "zub/bus.h"
#include "zub/clock.h"
#include "zub/outlet.h"

struct send_object {
    object ob;
    through* bus;
    scheduler* sched;
    void* device; // of the host that the patcher runs in, or null
};

struct receive_object {
    object ob;
    through* bus; // null while it has no name
    scheduler* sched;
    outlet* out;
    int8_t noname; // made without a name: it has an inlet
    int8_t connected;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
