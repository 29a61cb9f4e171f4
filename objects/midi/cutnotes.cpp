#include "objects/midi/cutnotes.h"

#include "kernel/messaging/sources.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "objects/object_class.h"
#include "patcher/cords/jpatchline.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatchline.h"
#include "zub/obex.h"
#include "zub/outlet.h"
#include "zub/qelem.h"

#include <vector>

bool has_source(void* x) {
    struct Search {
        void* box;
        bool found;
    } search = {};
    object_obex_lookup(x, "#B"_sym, &search.box);
    if (search.box)
        jbox_applytolines((_jbox*)search.box,
                          (method) +
                              [](_jpatchline* line, Search* cords) {
                                  cords->found |=
                                      line->box2 == cords->box && !line->inletnum &&
                                      any_source(line->outlet, [](const outlet*) { return true; });
                              },
                          &search);
    return search.found;
}

static void end_notes(_jbox* box, symbol*, long count, atom* atoms) {
    void* const inlet = jbox_getinlet(box, long_of(atoms[0]));
    outlet* const cord = inlet ? outlet_new(nullptr, nullptr) : nullptr;
    const ObjectWatch there(box);
    if (cord && !outlet_add(cord, inlet))
        for (long i = 1; i < count && there; ++i)
            outlet_int(cord, long_of(atoms[i]));
    freeobject(cord);
}

void end_notes_behind(void* line, const heldkeys& held) {
    std::vector<atom> atoms{long_value(jpatchline_get_inletnum(line))};
    held.letGo([&](int status, int number, int value) {
        for (const int byte : {status, number, value})
            atoms.push_back(long_value(byte));
    });
    if (atoms.size() > 1)
        defer_low(jpatchline_get_box2(line), (method)end_notes, nullptr, (long)atoms.size(),
                  atoms.data());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
