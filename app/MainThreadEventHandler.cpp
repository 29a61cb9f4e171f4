#include "app/MainThreadEventHandler.h"

#include "kernel/messaging/debugger.h"
#include "ui/dialogs/fontpanel.h"
#include "ui/menus/jmenu.h"
#include "zub/eventcontext.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"

#include <algorithm>
#include <limits>

// What is due within so many milliseconds counts as due: a timer wouldn't be more exact.
static constexpr double tolerance = 1;

// System time may have been set back: a run that is still to come says nothing about the next.
static double dueIn(double period, double lastRun, double now) {
    return now < lastRun ? 0 : std::max(0.0, period - (now - lastRun));
}

MainThreadEventHandler::~MainThreadEventHandler() {
    stopTimer();
}

// Somebody may type any number in the Preferences, and has to get at them again.
void MainThreadEventHandler::setInterval(double milliseconds) {
    constexpr double longest = 1000;
    const juce::ScopedLock hold(lock);
    mainQueue.period = poll.period = std::min(milliseconds, longest);
}

// The debugger's trace loop holds up all but redraws. In overdrive the timer thread polls.
bool MainThreadEventHandler::isAllowed(const Work& work) const {
    return &work == &lowPriority ||
           (!g_msg_debug_intraceloop && !(&work == &poll && g_zub_preempt));
}

double MainThreadEventHandler::millisecondsUntilNextMessageisAllowed(double now) const {
    double wait = std::numeric_limits<double>::infinity();
    for (const Work* work : {&mainQueue, &lowPriority, &poll})
        if (work->pending && isAllowed(*work))
            wait = std::min(wait, dueIn(work->period, work->lastRun, now));
    return wait;
}

void MainThreadEventHandler::trigger(Work& work) {
    const juce::ScopedLock hold(lock);
    work.pending = true;
    wakeUp(hold);
}

// Moves an armed timer forward when something is due earlier.
void MainThreadEventHandler::wakeUp(const juce::ScopedLock&) {
    if (posted)
        return;
    const double now = systimer_gettime();
    const double wait = millisecondsUntilNextMessageisAllowed(now);
    if (wait == std::numeric_limits<double>::infinity())
        return;
    if (wait <= tolerance) {
        posted = true;
        postMessage(new juce::Message);
    } else if (timerDue == 0 || now + wait < timerDue - tolerance) {
        timerDue = now + wait;
        startTimer(static_cast<int>(wait));
    }
}

void MainThreadEventHandler::run(Work& work, void (*dequeue)()) {
    {
        const juce::ScopedLock hold(lock);
        if (!work.pending || !isAllowed(work) ||
            dueIn(work.period, work.lastRun, systimer_gettime()) > tolerance)
            return;
        work.pending = false;
    }
    dequeue();
    const juce::ScopedLock hold(lock);
    work.lastRun = systimer_gettime();
}

void MainThreadEventHandler::invoke() {
    const juce::MessageManager::ScopedEventContext event(juce::EventContextListener::asyncEvent);
    eventcontext_begin(EVENTCONTEXT_SYSQUEUE, EVENTVARIANT_NONE, nullptr, nullptr);
    bool first;
    {
        const juce::ScopedLock hold(lock);
        posted = false;
        first = !std::exchange(started, true);
    }
    if (first) {
        jmenu_startup();
        fontpanel_refresh();
    }
    run(mainQueue, sched_dequeue);
    run(lowPriority, sysqelem_dequeue);
    run(poll, [] { sched_poll(1); });
    {
        const juce::ScopedLock hold(lock);
        wakeUp(hold);
    }
    eventcontext_end();
}

// JUCE's other timers stand still as long as this doesn't return, and the work may run an event
// loop.
void MainThreadEventHandler::timerCallback() {
    const juce::ScopedLock hold(lock);
    stopTimer();
    timerDue = 0;
    if (!std::exchange(posted, true))
        postMessage(new juce::Message);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
