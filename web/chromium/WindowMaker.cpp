#include "web/chromium/WindowMaker.h"

namespace chromium {

void WindowMaker::begin() {
    constexpr int patience = 5000; // milliseconds
    startTimer(patience);
    engine.call({}, "Target.createTarget", parameters("url", "about:blank", "newWindow", true),
                [this](const Value& result) {
                    launcher = result["targetId"].string();
                    next();
                });
}

void WindowMaker::timerCallback() {
    stopTimer();
    failed(); // which may delete this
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
    // Without title bar and shadow.
    engine.call({}, "Browser.getWindowForTarget", parameters("targetId", target),
                [this](const Value& result) {
                    engine.call({}, "Browser.setWindowBounds",
                                parameters("windowId", result["windowId"], "bounds",
                                           parameters("windowState", "fullscreen")));
                });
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
