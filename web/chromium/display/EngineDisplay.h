// A display that only the engine sees: it draws its windows here, and the pictures come in shared
// memory, with their changed rectangles. The user's display has no part in it.
//
// The display has a thread of its own, on which it calls what it was given. All else may be called
// on any thread and returns at once.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

class EngineDisplay {
public:
    struct Rect {
        int x, y, width, height;
    };
    struct Frame {
        const uint8_t* pixels; // four bytes each, blue first; until the call returns
        int stride;            // bytes from row to row
        int width, height;
        bool hasAlpha;
        std::vector<Rect> changed; // since the last frame, in pixels and within the picture
    };
    using Drawn = std::function<void(const Frame& frame)>;

    // Each window gets a title when it opens, and with each page that it shows.
    using Titled = std::function<void(int window, const std::string& title)>;

    // Its socket goes into the folder, which must be this user's alone. Null when that fails.
    static std::unique_ptr<EngineDisplay> open(const std::string& folder, Titled windowTitled);
    virtual ~EngineDisplay() = default;

    virtual const std::string& getSocket() const = 0; // what clients take as WAYLAND_DISPLAY

    // Each frame goes there from now on, the first one whole. Empty: nobody looks for a while.
    virtual void watch(int window, Drawn drawn) = 0;
    virtual void activate(int window, bool active) = 0; // it has the keys
    // In units of the page, each of which has `scale` pixels.
    virtual void resize(int window, int width, int height, double scale) = 0;
    // It draws the next frame only after this, and no more than 60 a second.
    virtual void frameShown(int window) = 0;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
