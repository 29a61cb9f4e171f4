// What comes along when somebody presses a row or a tile of a list and moves on: "one.wav
// soundfile, two.wav soundfile". No display shows the list, but one is needed for the picture of
// the drag.
#pragma once

#include "patcher/dragging/jdrag.h"
#include "tests/ui/lists/support/ListWindow.h"
#include "tests/ui/support/display.h"
#include "view/canvas/PatcherComponent.h"
#include "view/patcherview.h"
#include "zub/attr.h"
#include "zub/jdrag.h"

#include <gtest/gtest.h>

#include <string>

// For a controller that is asked for what lies in a row. The drag only borrows it.
inline object* dragged_file(const std::string& name) {
    static auto& all = *new std::vector<object*>;
    return all.emplace_back((object*)filedrag_new(ps_, gensym(name.c_str()), gensym("soundfile")));
}

inline std::string dragged_from(_patcherview* view, int x, int y) {
    ListWindow around(*view->canvas, view->canvas->getWidth(), view->canvas->getHeight());
    around.press(x, y);
    around.press(x + 15, y + 3);
    std::string all;
    if (around.window.isDragAndDropActive()) {
        _jdrag* const drag =
            jdrag_fromstring(around.window.getCurrentDragDescription().toString().toRawUTF8());
        for (long i = 0; i < jdrag_itemcount(drag); ++i)
            all += (i ? ", " : "") + std::string(jdrag_getitemstring(drag, i, 0, 0)) + " " +
                   object_attr_getsym(jdrag_getobject(drag, i), gensym("dragrole"))->name;
    }
    around.release(x + 15, y + 3);
    EXPECT_TRUE(wait_until([&] { return !around.window.isDragAndDropActive(); }));
    return all;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
