// The corners of the patcher's cords when a transaction began. Boxes that move or grow take some of
// them along, and where these end depends on the way there: undo and redo put them where they were.
// Only cords that are about to change are looked at: see beforechange.h.
#pragma once

#include "patcher/boxes/box.h"
#include "patcher/editing/controller.h"

#include <map>
#include <tuple>

class KeptCorners {
public:
    explicit KeptCorners(const jpatchercontroller* x);
    // Before corners are edited: then they are recorded even when nothing else is.
    void want() { edited = true; }
    bool wanted() const { return edited; }
    void keep(_jpatchline* line);
    void keepNew(const _jpatchline* line);
    // A box grows while it is typed into, long before the step: its cords count from the beginning.
    // Null: a step is open already, and knows them.
    static void beginTyping(_jbox* box);
    void keepTyped();
    void record(jpatchercontroller* x); // what changed since, in the open transaction
    // Those of the cords at the box around the patcher, which follow its ports: once these are
    // recorded.
    void recordOutside(jpatchercontroller* x) const;

    struct corners {
        int8_t straightstart, straightend;
        std::vector<_pt> points;
        bool operator==(const corners& other) const;
    };
    // The ids of both boxes with the numbers of their ports: cords go and come back.
    using cord = std::tuple<symbol*, long, symbol*, long>;
    struct portids {
        PortIds outlet, inlet;
    };

private:
    void settle(const jpatchercontroller* x) const;
    struct before {
        corners was;
        int64_t number;       // of the cord: a disabled one may lie between the same ports
        portids ports;        // another patcher may be in the box when the step ends
        bool changed = false; // when it was last about to change, or to go
        bool typed = false;   // ... or since somebody began to type: its record has later corners
    };
    static std::map<cord, before> typed;
    std::map<cord, before> kept;
    std::map<cord, corners> outside;
    bool edited = false;
};

// While a step is undone or redone. The patcher around may have edited corners of the cords at its
// box since: these stay as they are, in both directions.
class OuterCorners {
public:
    OuterCorners(const _jpatcher* patcher, const undoable_command* step, bool undo);
    void putBack() const; // once the step has run
    void keep() const;    // as they are then, for the other direction

    // The ids of both boxes, with those of the ports that the step may move, else with numbers.
    using cord = std::tuple<symbol*, symbol*, long, symbol*, symbol*, long>;

private:
    const _jpatcher* const patcher;
    const std::map<KeptCorners::cord, invocation*> running; // what sets them
    std::map<cord, KeptCorners::corners> edited;
};

// Those of all cords at a box, which are made anew with the patcher in it.
class SameCorners {
public:
    explicit SameCorners(_jbox* box);
    void putBack(_jbox* box) const;

private:
    std::map<KeptCorners::cord, KeptCorners::corners> before;
};

// Undo or redo moves an end of the cord. The step may not know its corners, as when undo in another
// patcher has brought the cord back since.
void corners_followlater(const _jpatchline* line);
// Ends a step of undo or redo. Since its corners were recorded, boxes around the patcher or ports
// of those in it may have moved, which belongs to other patchers' steps.
void corners_followboxes();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
