// Two orders that follow the places of boxes, when a transaction began: that of the ports which the
// patcher's inlet and outlet boxes make on the box around it, and that in which outlets send. Among
// boxes at one place they depend on the way there. Only outlets whose order may change are looked
// at: see beforechange.h.
#pragma once

#include "patcher/boxes/box.h"
#include "patcher/editing/controller.h"

#include <map>

class KeptPorts {
public:
    explicit KeptPorts(const jpatchercontroller* x);
    void keep(_jbox* from, long outlet);
    void record(jpatchercontroller* x) const; // in the open transaction
    // When it leaves no step, as boxes that are dragged away and back.
    void putBack(const jpatchercontroller* x) const;

    using sender = std::pair<symbol*, long>; // the id of a box, and one of its outlets

private:
    std::vector<symbol*> before[2]; // of inlets, of outlets
    bool shared[2]; // whether some of their boxes lie at one x: moving these may exchange them
    std::map<sender, sendorder> sending;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
