// The boxes of a patcher that wait for a redraw, as long as they are few: a box that changes in a
// large patcher costs no look at all others.
#pragma once

#include <array>
#include <atomic>

struct _jbox;

class MarkedBoxes {
public:
    // Any thread, once the box has its mark. The box mustn't go meanwhile.
    void add(_jbox* box) {
        for (std::atomic<_jbox*>& each : boxes)
            if (_jbox* none = nullptr; !each && each.compare_exchange_strong(none, box))
                return;
        toomany = true;
    }

    // Main thread, as all that follows.

    void forget(const _jbox* box) {
        for (std::atomic<_jbox*>& each : boxes)
            if (each == box)
                each = nullptr;
    }

    // Calls it with each, and forgets them. False when only the patcher's list knows them all. The
    // function may free boxes and mark others; it answers false when the patcher is gone.
    template <class Function> bool take(const Function& function) {
        const bool all = !toomany.exchange(false);
        for (std::atomic<_jbox*>& each : boxes)
            if (_jbox* const box = each ? each.exchange(nullptr) : nullptr; box && all)
                if (!function(box))
                    return true;
        return all;
    }

private:
    std::array<std::atomic<_jbox*>, 64> boxes{};
    std::atomic<bool> toomany = false;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
