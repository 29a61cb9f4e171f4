// Makes the windows that the engine draws pages into.
//
// The engine says which targets there are, and the display which windows, but nobody which of them
// belong together. So one window is made at a time, for an address that no page knows: the window's
// title names it. All are opened by a launcher, a page that nobody sees: only such windows come
// without a frame of their own.
//
// Main thread.
#pragma once

#include "web/chromium/ChromiumEngine.h"

#include <deque>

namespace chromium {

class WindowMaker : private juce::Timer {
public:
    using Made =
        std::function<void(const std::string& target, const std::string& session, int window)>;

    // `failed` is called when the first window doesn't come, though the engine answers, or when it
    // never does.
    WindowMaker(ChromiumEngine& itsEngine, std::function<void()> itFailed)
        : engine(itsEngine), failed(std::move(itFailed)) {
        startTimer(silence);
    }

    void begin(); // once the engine answers
    void make(Made made);

    // All others are opened by pages. The launcher is there before there is any page.
    bool isExpected(const std::string& opener) const {
        return opener.empty() ? launcherSession.empty() : opener == launcher;
    }
    void targetAttached(const std::string& target, const std::string& session);
    void windowTitled(int window, const std::string& title);
    void targetEnded(const std::string& target);

private:
    static constexpr int second = 1000;
    static constexpr int silence = 30000; // milliseconds after which the engine never answers

    void next();
    void finish();
    void rest();
    void timerCallback() override;

    ChromiumEngine& engine;
    const std::function<void()> failed;
    std::string launcher, launcherSession;
    bool ready = false;        // the launcher has its window
    bool isResting = false;    // until that is looked at again: nothing was asked
    int answered = 0;          // times, while there was none
    std::deque<Made> awaiting; // the first one's window is being made
    bool making = false;
    std::string address;         // of the last window
    std::string target, session; // of the window that is being made; empty, or 0, until it is there
    int window = 0;

    JUCE_DECLARE_NON_COPYABLE(WindowMaker)
};

} // namespace chromium

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
