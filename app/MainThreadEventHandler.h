// The pump: the only road on which work of other threads reaches the main thread. It adds three
// kinds of work to JUCE's message loop, and runs each no more often than its period.
//
// The triggers may come from any thread, also with a scheduler's clock mutex held: nothing here
// takes that mutex while it holds the lock below.
#pragma once

#include <juce_events/juce_events.h>

class MainThreadEventHandler : public juce::MessageListener, private juce::Timer {
public:
    MainThreadEventHandler() = default;
    ~MainThreadEventHandler() override;

    void triggerSchedDequeue() { trigger(mainQueue); }
    void triggerSysqelemDequeue() { trigger(lowPriority); }
    void triggerSchedPoll() { trigger(poll); }

    // The spacing of main-queue runs and of scheduler polls, in milliseconds.
    void setInterval(double milliseconds);

    // Runs the work that is due. Event loops inside that work run the rest.
    void invoke();

private:
    struct Work {
        bool pending;
        double period;
        double lastRun; // system time
    };

    void trigger(Work& work);
    void wakeUp(const juce::ScopedLock& held);
    double millisecondsUntilNextMessageisAllowed(double now) const;
    bool isAllowed(const Work& work) const;
    void run(Work& work, void (*dequeue)());
    void handleMessage(const juce::Message&) override { invoke(); }
    void timerCallback() override;

    juce::CriticalSection lock; // guards the members below
    Work mainQueue{false, 2, 0};
    Work lowPriority{false, 33.3333, 0};
    Work poll{false, 2, 0};
    bool posted = false; // a message is on its way
    double timerDue = 0; // system time; 0 while the timer is off
    bool started = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MainThreadEventHandler)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
