// Messages between programs, as bytes: one line, "remote message SELECTOR ATOMS", then as many
// bytes of content as the line says.
#pragma once

#include "zub/base.h"

#include <string>
#include <vector>

struct remotemessage {
    symbol* selector = nullptr;
    std::vector<atom> atoms;
    long flags = 0;         // REMOTE_ flags
    long contentlength = 0; // as the line says
    std::string content;
};

std::string zubremote_writemessage(symbol* selector, long argc, const atom* argv, long flags,
                                   long contentlength, const void* content);
// 0, or -1 when the connection didn't take all of it.
long zubremote_sendbytes(void* connection, const std::string& bytes);
// Waits for one message. -1 for anything else.
long zubremote_doreadmessage(void* connection, remotemessage& message);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
