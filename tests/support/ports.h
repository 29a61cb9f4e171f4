// For tests that listen: they run side by side, so each claims its ports.
#pragma once

// A port and the next one. Nobody listens there, and no other test gets them while this lives.
// Outgoing connections don't take them either.
class OwnPorts {
public:
    OwnPorts();
    ~OwnPorts();
    OwnPorts(const OwnPorts&) = delete;

    long first = 0;

private:
    int claim = -1;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
