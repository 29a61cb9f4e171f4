// Boxes that are moved, sized or scaled together. Each change counts from where they were at first,
// and their cords go along.
//
// With thousands of boxes, only those that somebody sees follow at once. The others wait for the
// end, or until they come into sight.
#pragma once

#include "view/gestures/UndoStep.h"
#include "zub/jgraphics.h"

#include <functional>
#include <unordered_map>
#include <vector>

typedef struct _jbox _jbox;

class MovedBoxes {
public:
    MovedBoxes(PatcherComponent& patcherComponent, const std::vector<_jbox*>& boxes,
               UndoStep& undoStep);
    ~MovedBoxes(); // finishes

    void moveBy(double dx, double dy);
    // The rectangle that each box gets for its first one. Sets them all. With `fonts`, those of
    // boxes whose text decides the height grow along.
    void place(const std::function<_rect(_jbox* box, const _rect& first)>& wanted,
               bool fonts = false);

    const _rect* getFirst(const _jbox* box) const; // null for others
    size_t size() const { return boxes.size(); }

    void finish();   // records what changed
    void takeBack(); // all are where they were
    void forget(const void* boxOrCord);

private:
    struct Box {
        _jbox* box; // null once it has gone
        _rect first;
        double fontsize;
        bool wanted; // by a cord that is seen
    };
    struct Cord {
        _jpatchline* line;
        int start, end; // in `boxes`; -1: that box stays
        _rect first;    // its bounds; of its fixed end alone, if it has one
        _pt done;       // by which its corners have moved
    };

    void collectCords();
    void begin();
    void apply(double dx, double dy, bool all);
    void update(Box& moved, _rect rect);
    void scale(Box& moved, const _rect& rect);
    std::vector<_rect> getSeen() const; // by all views of this layout

    const juce::Component::SafePointer<PatcherComponent> canvas;
    UndoStep& step;
    symbol* const layout; // "patching_rect" or "presentation_rect"
    std::vector<Box> boxes;
    std::vector<Cord> cords;
    std::unordered_map<const void*, size_t> places; // of both, by object
    _pt distance{};
    bool begun = false, over = false, behind = false;

    JUCE_DECLARE_NON_COPYABLE(MovedBoxes)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
