// "rondowind": the window object of a patcher view that a device shows in its host.
#pragma once

#include "ui/windows/RondoDeviceComponent.h"
#include "zub/base.h"

struct rondowind {
    object header;
    void* obex;
    RondoDeviceComponent* component;
    object* assoc; // the patcher view; null once it is gone
    // The device's left, top, width and height in the host's window, then those of the part that is
    // seen, from the device's corner.
    int64_t devicerects[8];
    int8_t hasrects;
    double scalefactor; // how large the host wants the device
    object* nativehandle;
    int8_t viewmode;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
