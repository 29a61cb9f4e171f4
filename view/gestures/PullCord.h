// Pulls a cord from a port, or an end of a cord from its port to another. Ports that fit are lit,
// and the nearest one catches the end.
//
// After a click on an outlet the cord stays in hand: it follows the mouse until a port is clicked.
#pragma once

#include "view/gestures/Drag.h"
#include "view/gestures/UndoStep.h"

#include <unordered_map>
#include <vector>

// The ports to which a cord that is being pulled can be connected.
class OfferedPorts {
public:
    struct Port {
        _jbox* box;
        long index;
        _pt middle;
        bool joined = false; // by another cord: it catches the end, so that no port beside it does
    };

    // For a cord that comes from this port. `own` is the port of the cord that gets a new end.
    void collect(PatcherComponent& canvas, _jbox* from, long port, bool fromOutlet,
                 const Port* own);
    bool areOutlets() const { return outlets; }
    bool fits(const _jbox* box, long index) const;
    const std::vector<Port>& getPorts() const { return ports; }
    void forget(const void* box);

private:
    bool outlets = false;
    std::vector<Port> ports;
    std::unordered_map<const void*, std::vector<bool>> fitting;
};

class PullCord : public Drag {
public:
    PullCord(PatcherComponent& patcherComponent, const juce::MouseEvent& press, _jbox* box,
             long port, bool isOutlet, bool inHandAfterClick);
    // An end of this cord: its start or its end.
    PullCord(PatcherComponent& patcherComponent, const juce::MouseEvent& press, _jpatchline* old,
             bool itsEnd);
    ~PullCord() override;

    void press(const juce::MouseEvent& event) override;
    void cancel() override;
    void forget(const void* boxOrCord) override;
    void viewMoved() override;
    bool goesOn() const override { return inHand; }

private:
    void begin(const juce::MouseEvent& event) override;
    void moveTo(juce::Point<double> place, const juce::MouseEvent& event) override;
    void drop(const juce::MouseEvent& event) override;
    void click(const juce::MouseEvent& event) override;

    void pull(_pt end);
    void lookForPort(_pt end);
    void catchEnd(const OfferedPorts::Port* port);
    void connect();
    void dropLine();
    void offerPorts();

    _jbox* from; // the end that stays; null once it has gone
    const long fromPort;
    const bool fromOutlet;
    const bool mayStayInHand;
    bool inHand = false;
    _jpatchline* replaced = nullptr; // unseen, but connected until the release
    OfferedPorts::Port own{};        // where its end was
    _jpatchline* line = nullptr;
    OfferedPorts offered;
    OfferedPorts::Port caught{}; // without a box: none
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
