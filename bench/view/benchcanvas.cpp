/*
 * Builds patchers of any size from JSON text and puts views on them for other benchmarks to paint
 * and to handle. The text describes a regular grid of boxes and a rule for the cords, so the same
 * counts give the same picture each time. A patcher then goes to a new patcherview, either through
 * a window or as a bare canvas, and both get the same place and size. Mouse events are made by
 * hand, so gestures can be played without a real mouse.
 */
#include "bench/view/benchcanvas.h"

#include "bench/ui/support/framework.h"
#include "kernel/object/symbol_literal.h"
#include "ui/userinterface.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/loader.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <X11/Xlib.h> // last: its macros have common names
#include <juce_gui_basics/juce_gui_basics.h>

#include <string>

_jpatcher* new_crowd(int boxes, int cords, bool near, bool across) {
    start_patchers();
    // Boxes are 75 apart and 74 wide, so neighbours don't touch. Box 30 is in column 5 of row 1,
    // at x = 5 * 75 + 5 = 380 and y = 28 + 5 = 33, with the text "pack 1030 0". The number always
    // has four digits.
    std::string json = R"({"patcher": {"boxes": [)";
    const auto id = [](int i) { return "\"obj-" + std::to_string(i) + "\""; };
    // All are as wide as their texts, as in files that the program wrote: such boxes grow with what
    // is typed, and others don't.
    for (int i = 0; i < boxes; ++i)
        json += (i ? ", " : "") + std::string(R"({"box": {"zubclass": "newobj", "id": )") + id(i) +
                R"(, "text": "pack )" + std::to_string(1000 + i % 9000) +
                R"( 0", "patching_rect": [)" + std::to_string(i % 25 * 75 + 5) + ", " +
                std::to_string(i / 25 * 28 + 5) + ", 74, 22]}}";
    json += R"(], "lines": [)";
    // With `across`, cord 3 leads to 3 + 49 - 6 = 46, which is column 21 of the next row, mirrored
    // from column 3. With `near` alone it leads to 28, right below. Otherwise i / boxes shifts
    // each new round: among 1,000 boxes, cord 0 leads to box 60 and cord 1000, from the same
    // source, to 61. The remainder wraps the last rows to the first.
    for (int i = 0; i < cords; ++i)
        json += (i ? ", " : "") + std::string(R"({"patchline": {"source": [)") + id(i % boxes) +
                R"(, 0], "destination": [)" +
                id((across ? i + 49 - 2 * (i % 25)
                    : near ? i + 25
                           : i * 7 + 60 + i / boxes) %
                   boxes) +
                ", 1]}}";
    json += "]}}";
    return (_jpatcher*)jpatcher_load_frombuffer(nullptr, 0, json.data(), (long)json.size(), 0,
                                                nullptr);
}

static const _rect place{0, 0, 1900, 1130};

_patcherview* open_window(_jpatcher* patcher) {
    // As in the program: without a window manager, the framework's windows cause some.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    jwind_initclass();
    atom argument;
    atom_setobj(&argument, patcher);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 1, &argument);
    patcherview_set_rect(view, &place);
    object_method(view, "vis"_sym);
    return view;
}

_patcherview* new_canvas(int boxes, int cords, bool near) {
    return new_canvas(new_crowd(boxes, cords, near));
}

_patcherview* new_canvas(_jpatcher* patcher) {
    atom arguments[2];
    atom_setobj(arguments, patcher);
    // This second argument is what sets the view apart from that of open_window(), which also
    // sends "vis".
    atom_setsym(arguments + 1, ps_);
    auto* const view =
        (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 2, arguments);
    patcherview_set_rect(view, &place);
    patcherview_set_visible(view, 1);
    return view;
}

// The place and time of the press are those of the event itself, also when it stands for a drag.
// So the event reports no distance from its start, and a receiver has to remember where its
// mouseDown() was.
juce::MouseEvent event_at(juce::Component& content, float x, float y) {
    const juce::Time now = juce::Time::getCurrentTime();
    return {juce::Desktop::getInstance().getMainMouseSource(),
            {x, y},
            juce::ModifierKeys(juce::ModifierKeys::leftButtonModifier),
            1,
            0,
            0,
            0,
            0,
            &content,
            &content,
            now,
            {x, y},
            now,
            1,
            true};
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
