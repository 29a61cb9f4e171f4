// Outlets that send one message only, whose methods take atoms. The method is looked up when a
// receiver is connected, not for each message.
#pragma once

#include "zub/bus.h"
#include "zub/outlet.h"

constexpr uint8_t OUTLET_DIRECTMESSAGE = 0x40; // its type is that message

// For a new bus: all its receivers declare the message ATYPE_GIMME.
void through_setdirectmessage(through* bus, symbol* selector);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
