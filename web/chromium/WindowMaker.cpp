#include "web/chromium/WindowMaker.h"

namespace chromium {

void WindowMaker::begin() {
    startTimer(silence);
    engine.call({}, "Target.createTarget", parameters("url", "about:blank", "newWindow", true),
                [this](const Value& result) {
                    launcher = result["targetId"].string();
                    rest();
                    next();
                });
}

// Counts the seconds in which the engine answers: on a busy machine all takes longer.
void WindowMaker::timerCallback() {
    stopTimer();
    constexpr int patience = 5;
    if (!std::exchange(isResting, false) || ++answered > patience)
        return failed(); // which may delete this
    startTimer(silence);
    engine.call(launcherSession, "Runtime.evaluate", parameters("expression", ""),
                [this](const Value&) { rest(); });
}

void WindowMaker::rest() {
    isResting = true;
    if (!ready)
        startTimer(second);
}

void WindowMaker::make(Made made) {
    awaiting.push_back(std::move(made));
    next();
}

void WindowMaker::next() {
    if (!ready || launcher.empty() || making || awaiting.empty())
        return;
    making = true;
    address = "about:blank?" + juce::Uuid().toString().toStdString();
    const std::string script =
        "window.open('" + address + "', '_blank', 'popup,noopener,width=320,height=240')";
    engine.call(launcherSession, "Runtime.evaluate",
                parameters("expression", script, "userGesture", true, "returnByValue", true));
}

void WindowMaker::targetAttached(const std::string& newTarget, const std::string& newSession) {
    engine.call(newSession, "Runtime.runIfWaitingForDebugger");
    if (launcherSession.empty()) {
        launcherSession = newSession;
        return;
    }
    target = newTarget;
    session = newSession;
    engine.makeBare(target);
    finish();
}

void WindowMaker::windowTitled(int titled, const std::string& title) {
    if (!ready) {
        stopTimer();
        ready = true;
        return next();
    }
    if (!making || title.find(address) == std::string::npos)
        return; // a page opened it, and it will close, or it shows another page
    window = titled;
    finish();
}

// Without its process the launcher opens nothing any more: another one takes its place. The first
// one is looked after by the timer.
void WindowMaker::targetEnded(const std::string& ended) {
    if (!ready || (ended != launcher && ended != target))
        return;
    for (const std::string& each : {std::exchange(launcher, {}), std::exchange(target, {})})
        if (!each.empty())
            engine.call({}, "Target.closeTarget", parameters("targetId", each));
    launcherSession.clear();
    session.clear();
    window = answered = 0;
    ready = making = false;
    begin();
}

void WindowMaker::finish() {
    if (target.empty() || !window || awaiting.empty())
        return;
    const Made made = std::move(awaiting.front());
    awaiting.pop_front();
    making = false;
    made(std::exchange(target, {}), std::exchange(session, {}), std::exchange(window, 0));
    next();
}

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
