// Two orders that follow the places of boxes, when a transaction began: that of the ports which the
// patcher's inlet and outlet boxes make on the box around it, and that in which outlets send. Among
// boxes at one place they depend on the way there. Only outlets whose order may change are looked
// at: see beforechange.h.
#pragma once

#include "patcher/boxes/box.h"
#include "patcher/editing/controller.h"

#include <map>
#include <utility>
#include <vector>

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

// Where no step does: both are as before when this goes.
class SamePorts {
public:
    explicit SamePorts(jpatchercontroller* x)
        : controller(x), ports(x), outer(std::exchange(x->ports, &ports)) {}
    ~SamePorts() {
        controller->ports = outer;
        ports.putBack(controller);
    }
    SamePorts(const SamePorts&) = delete;

private:
    jpatchercontroller* const controller;
    KeptPorts ports;
    KeptPorts* const outer;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
