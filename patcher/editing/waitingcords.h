// Cords whose inlet or outlet is made by a box inside a patcher. That has edits and undo of its
// own, or a file that changes: cords whose port is gone wait until it is there again.
#pragma once

#include "kernel/object/watch.h"
#include "zub/symbol.h"

#include <memory>

struct _jbox;
struct _jpatcher;
struct atom;
struct jpatchercontroller;

// Around the reading of a patcher from its file, which may free its box, and even the patcher
// around that. Cords stay with their ports, which may have other numbers then.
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

// Undo and redo run in one patcher at a time. A cord, {"patchline": ...}, may need a port that only
// those inside can bring back, or a box that only those around can.
bool lacks_port(const jpatchercontroller* x, const atom* cord);
void let_wait(jpatchercontroller* x, const atom* cord);
// They have run: what came may be what cords wait for, in this patcher and around it.
void make_waitingcords(const jpatchercontroller* x);
// One has come back: the document around may have been saved without. Parts that nobody edits in
// place follow their file.
void mark_edited(_jpatcher* around);
// They remove a cord, by its moniker, that isn't there: it doesn't come back with its port.
void forget_waitingcord(const jpatchercontroller* x, const atom* moniker);

void forget_waitingcords(jpatchercontroller* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
