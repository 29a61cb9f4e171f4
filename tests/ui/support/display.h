// For tests that need real windows: they run on a virtual display, which nobody sees.
//
//     TEST(Window, Appears) {
//         if (!runs_on_display())
//             return; // it ran in a process of its own, and any failure is reported
//         ...
//     }
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

bool runs_on_display();

void start_juce(); // for all tests of this process: what it keeps in statics is gone before its end

// One of the displays that ./test has started for all tests, which this one has to itself.
class SharedDisplay {
public:
    SharedDisplay();
    ~SharedDisplay();

    std::string name; // empty: all are taken, or there are none

private:
    int lock = -1;

    JUCE_DECLARE_NON_COPYABLE(SharedDisplay)
};

// Presses and releases the left button there, as another program, with the server's modifier bits.
// The events are on their way when it returns.
void click_window(void* nativehandle, int x, int y, unsigned int modifiers = 0);

// The server answers nobody until then.
void stop_server(const char* seconds);

// Without one of these, windows appear at once and where they want to.
class WindowManager {
public:
    WindowManager(); // returns when it is at work
    ~WindowManager();

private:
    int process = 0;

    JUCE_DECLARE_NON_COPYABLE(WindowManager)
};

// While there is one of these, windows may be transparent.
class Compositing {
public:
    Compositing();
    ~Compositing();

private:
    void* const server;

    JUCE_DECLARE_NON_COPYABLE(Compositing)
};

// By native handle, as the server has them.
bool has_shadow(void* window); // right behind it, on all sides, and clicks pass through
bool lets_clicks_through(void* window);
bool lies_in_front(void* window, void* other);
bool is_on_screen(void* window);

// Handles events for so long, and at least all that are waiting now, however slow the machine is.
void handle_messages(int milliseconds = 10);

// Handles events until the condition holds. False when it doesn't within ten seconds.
template <class Condition> bool wait_until(Condition condition) {
    for (int i = 0; i < 1000 && !condition(); ++i)
        juce::MessageManager::getInstance()->runDispatchLoopUntil(10);
    return condition();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
