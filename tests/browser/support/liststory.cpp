/*
 * Tells as text what a step changed in a patcher's window. It waits until the drawing stays the
 * same, cuts the listing into components, and compares them with those of the step before, which
 * `before` keeps. The window has to be opened after the story is made, as the looks are set there.
 */
#include "tests/browser/support/liststory.h"

#include "tests/painted/repaints.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/shown.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"

#include <algorithm>

ListStory::ListStory() {
    read_interface(); // where the icons are
    load_theme("default.zubtheme");
    // Made only now, after icons and theme are read; until then the optional is empty.
    look.emplace();
    juce::LookAndFeel::setDefaultLookAndFeel(&*look);
}

ListStory::~ListStory() {
    // The member `look` goes after this body, so the default must not point to it any longer.
    juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
}

// Each component with the steps of its drawing, which stand four places further to the right.
static std::vector<std::string> components(const std::string& shown) {
    std::vector<std::string> all;
    size_t indent = 0;
    for (size_t from = 0, to; (to = shown.find('\n', from)) != std::string::npos; from = to + 1) {
        const std::string line = shown.substr(from, to + 1 - from);
        const size_t start = line.find_first_not_of(' ');
        // `indent` stays that of the component: after one at 2, all lines at 6 are added to it,
        // and a line at any other depth begins the next.
        if (!all.empty() && start == indent + 4) {
            all.back() += line;
            continue;
        }
        all.push_back(line);
        indent = start;
    }
    return all;
}

void ListStory::tell(const std::string& step, _patcherview* view) {
    // Some pictures come from the background, others fade in.
    std::string now = shown(*view->canvas);
    for (int still = 0; still < patience; still += 10) {
        handle_messages(10);
        if (const std::string next = shown(*view->canvas); next != now) {
            now = next;
            still = 0;
        }
    }
    text += step + "\n";
    std::vector<std::string> parts = components(now);
    const auto holds = [](const std::vector<std::string>& all, const std::string& part) {
        return std::find(all.begin(), all.end(), part) != all.end();
    };
    // Only the first line of what went is told, and the "-" takes the place of its first blank.
    for (const std::string& each : before)
        if (!holds(parts, each))
            text += "-" + each.substr(1, each.find('\n'));
    for (const std::string& each : parts)
        if (!holds(before, each))
            text += each;
    before = std::move(parts);
    std::vector<ShownComponent> seen = shown_in(*view->canvas);
    mark_stale(*view->canvas, seen);
    for (const ShownComponent& each : seen)
        if (each.isStale)
            text += "not painted anew: " + each.line.trimStart().toStdString() + "\n";
    have_seen(*view->canvas, seen);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
