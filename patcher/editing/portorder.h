// The order of the ports that the patcher's inlet and outlet boxes make on the box around it, when a
// transaction began. It follows their places, but among those at the same x it depends on the way
// there.
#pragma once

#include "patcher/editing/controller.h"

class KeptPorts {
public:
    explicit KeptPorts(const jpatchercontroller* x);
    void record(jpatchercontroller* x) const; // in the open transaction

private:
    std::vector<symbol*> before[2]; // of inlets, of outlets
};
