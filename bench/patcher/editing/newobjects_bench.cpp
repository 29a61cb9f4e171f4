// Removing boxes with their cords and undoing it: time must grow no faster than their number.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/patcher.h"
#include "zub/jpatchercontroller.h"
#include "zub/jpatchline.h"

// Boxes in a chain of cords, with as many others around them that stay.
struct chain {
    explicit chain(int count) : patcher(new_benchpatcher()) {
        patcher->visibleviews = 1;
        atom argument, atoms[5];
        atom_setobj(&argument, patcher);
        atom_setobj(atoms, patcher);
        void* last = nullptr;
        for (int i = 0; i < 2 * count; ++i) {
            auto* const box = (_jbox*)object_new_typed("box"_sym, "benchbox"_sym, 1, &argument);
            jbox_setrect(box, "patching_rect"_sym, i % 100 * 60, i / 100 * 22, 60, 22);
            if (i % 2) {
                atom_setobj(atoms + 1, last);
                atom_setlong(atoms + 2, 0);
                atom_setobj(atoms + 3, box);
                atom_setlong(atoms + 4, 0);
                if (last)
                    object_new_typed("nobox"_sym, "jpatchline"_sym, 5, atoms);
                last = box;
                atom_setsym(&ids.emplace_back(), box->id);
            }
        }
    }
    void remove_and_undo() {
        void* const controller = jpatcher_get_controller(patcher);
        jpatchercontroller_removeobjects(controller, long(ids.size()), ids.data());
        jpatchercontroller_undo(controller);
    }

    _jpatcher* patcher;
    std::vector<atom> ids;
};

template <int count, int times> static void remove_boxes(benchmark::State& state) {
    static chain boxes(count);
    for (auto _ : state)
        for (int i = 0; i < times; ++i)
            boxes.remove_and_undo();
}

// Near 1 as long as the time grows with the number of boxes, and no faster.
YARDSTICK("removing 2,000 boxes and undoing it", remove_boxes<2000, 1>, "1,000 boxes, twice",
          remove_boxes<1000, 2>, 1.5);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
