// Naming boxes as duplicating does: time must grow no faster than their number.
#include "bench/patcher/benchpatcher.h"
#include "bench/support/yardstick.h"
#include "patcher/boxes/box.h"

template <int count, int times> static void name_boxes(benchmark::State& state) {
    for (auto _ : state)
        for (int n = 0; n < times; ++n) {
            state.PauseTiming();
            _jpatcher* const patcher = new_benchpatcher();
            atom argument;
            atom_setobj(&argument, patcher);
            std::vector<_jbox*> boxes;
            for (int i = 0; i < count; ++i)
                boxes.push_back((_jbox*)object_new_typed("box"_sym, "benchbox"_sym, 1, &argument));
            state.ResumeTiming();
            for (int i = 0; i < count; ++i)
                jbox_setname(boxes[(size_t)i], i % 2 ? "osc"_sym : "lfo"_sym);
            state.PauseTiming();
            object_free(patcher);
            state.ResumeTiming();
        }
}

// Near 1 as long as the time grows with the number of boxes, and no faster.
YARDSTICK("naming 8,000 boxes alike", name_boxes<8000, 1>, "1,000 boxes, eight times",
          name_boxes<1000, 8>, 2);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
