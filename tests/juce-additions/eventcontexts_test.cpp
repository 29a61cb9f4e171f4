// What the framework tells of the work that it starts.
#include "tests/ui/support/OffscreenPeer.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using Manager = juce::MessageManager;

// Writes what it hears into seen, one line a call, from its construction to its destruction or, if
// leaves is set, to its first begin.
class Recorder : public juce::EventContextListener {
public:
    Recorder() { Manager::getInstance()->addEventContextListener(this); }
    ~Recorder() override { Manager::getInstance()->removeEventContextListener(this); }

    void eventContextBegin(EventContextType type, void* context, int depth) override {
        seen += "begin " + std::to_string(type) + " at " + std::to_string(depth) +
                (context ? " with a parameter\n" : "\n");
        if (leaves)
            Manager::getInstance()->removeEventContextListener(this);
    }
    void eventContextEnd(int depth) override { seen += "end " + std::to_string(depth) + "\n"; }

    std::string seen;
    bool leaves = false;
};

// Paints at once when clicked.
class Painter : public juce::Component {
public:
    void mouseDown(const juce::MouseEvent&) override {
        repaint();
        getPeer()->performAnyPendingRepaintsNow();
    }
};

// As a member of the fixture, gui outlives the recorders in the test bodies, whose destructors
// still need the message manager.
class EventContexts : public testing::Test {
    juce::ScopedJuceInitialiser_GUI gui;
};

} // namespace

TEST_F(EventContexts, NestAroundPaintsInsideMouseEvents) {
    Offscreen<Painter> painter;
    painter.setBounds(10, 10, 100, 50);
    painter.setVisible(true);
    painter.addToDesktop(0);
    painter.peer().bounds = painter.getBounds();
    painter.peer().eventContextParam = &painter;

    Recorder recorder;
    // The press is inside the component, which paints at once, so a paint context opens inside the
    // mouse context. Begin tells the depth with the new context counted, end what is left without
    // it: 1, 2, then 1, 0.
    painter.peer().handleMouseEvent(juce::MouseInputSource::mouse, {5, 5},
                                    juce::ModifierKeys::leftButtonModifier, 0, 0, 1000);
    EXPECT_EQ(recorder.seen, "begin 0 at 1 with a parameter\n"
                             "begin 3 at 2 with a parameter\n"
                             "end 1\n"
                             "end 0\n");
    // Releases the button, so that the mouse isn't left pressed.
    painter.peer().handleMouseEvent(juce::MouseInputSource::mouse, {5, 5}, {}, 0, 0, 1001);
}

TEST_F(EventContexts, ListenersMayLeaveWhileTheyAreCalled) {
    Recorder stays, leaves, last;
    leaves.leaves = true;
    // Its constructor has added it already; a second entry would double the lines in last.seen.
    Manager::getInstance()->addEventContextListener(&last); // once is enough
    Manager::getInstance()->addEventContextListener(nullptr);
    { const Manager::ScopedEventContext outer(juce::EventContextListener::timerEvent); }
    EXPECT_EQ(stays.seen, "begin 6 at 1\nend 0\n");
    // It removes itself at its begin and so hears no end, while last, which was added after it,
    // still gets both calls.
    EXPECT_EQ(leaves.seen, "begin 6 at 1\n");
    EXPECT_EQ(last.seen, stays.seen);
}

TEST_F(EventContexts, LoopsInsideAnEventStartAnew) {
    Manager::getInstance()->runDispatchLoopUntil(50); // the framework's own first messages
    Recorder recorder;
    {
        const Manager::ScopedEventContext key(juce::EventContextListener::keyEvent);
        Manager::callAsync([&] { recorder.seen += "called\n"; });
        Manager::getInstance()->runDispatchLoopUntil(20);
    }
    // The framework sends itself messages for timers that other tests have left behind.
    const std::string empty = "begin 5 at 1\nend 0\n";
    // Pairs with nothing in between are dropped. The wanted pair has called between its lines, so
    // it doesn't match. It begins at 1, not 2, although the key event is still open, since the
    // inner loop counts from the start.
    for (size_t at; (at = recorder.seen.find(empty)) != std::string::npos;)
        recorder.seen.erase(at, empty.size());
    EXPECT_EQ(recorder.seen, "begin 1 at 1\n"
                             "begin 5 at 1\n"
                             "called\n"
                             "end 0\n"
                             "end 0\n");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
