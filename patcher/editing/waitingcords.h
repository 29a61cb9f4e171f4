// Cords of a box whose patcher is read again from its file. They stay with their inlets and
// outlets, which may have other numbers then. Those whose inlet or outlet is gone wait, and come
// back once a later version of the file has it again.
#pragma once

#include "kernel/object/watch.h"
#include "zub/symbol.h"

#include <memory>

struct _jbox;
struct jpatchercontroller;

// Around the reading, which may free the box, and even its patcher.
class WaitingCords {
public:
    explicit WaitingCords(_jbox* holder);
    ~WaitingCords();
    WaitingCords(const WaitingCords&) = delete;

private:
    const ObjectWatch patcher;
    symbol* const id;
    struct Before;
    const std::unique_ptr<Before> before;
};

void forget_waitingcords(jpatchercontroller* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
