/*
 * Ends notes and pedals whose sender an edit takes away, or hands them to the object that takes
 * its place. Both ways pack them as a flat list of atoms: one leading number, then status, number
 * and value for each. For a lost cord the leading number is the inlet, and end_notes sends the
 * list there from the low-priority queue. For a replaced object it is the edit's number, and
 * take_held accepts the list only while that number still holds.
 */
#include "objects/midi/cutnotes.h"

#include "kernel/messaging/sources.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "objects/object_class.h"
#include "patcher/cords/jpatchline.h"
#include "zub/dictionary.h"
#include "zub/inlet.h"
#include "zub/jbox.h"
#include "zub/jpatchline.h"
#include "zub/obex.h"
#include "zub/outlet.h"
#include "zub/qelem.h"

#include <utility>
#include <vector>

// Whether something that sends to the inlet, also from outside of the patcher, fits.
template <class Fits> static bool is_reached(_jbox* box, long inlet, const Fits& fits) {
    struct Search {
        const _jbox* box;
        long inlet;
        const Fits& fits;
        bool found;
    } search{box, inlet, fits, false};
    jbox_applytolines(
        box,
        (method) +
            [](_jpatchline* line, Search* cords) {
                cords->found |= line->box2 == cords->box && line->inletnum == cords->inlet &&
                                any_source(line->outlet, cords->fits);
            },
        &search);
    return search.found;
}

bool has_source(void* x) {
    void* box = nullptr;
    object_obex_lookup(x, "#B"_sym, &box);
    return box && is_reached((_jbox*)box, 0, [](const outlet*) { return true; });
}

// --- Behind a cord

// The edit may have made the sender anew, and another one may play the same note.
static bool is_held(_jbox* box, long inlet, long status, long number) {
    return is_reached(box, inlet, [=](const outlet* from) {
        const method holds = from->owner ? zgetfn(from->owner, "holdsnote"_sym) : nullptr;
        return holds && holds(from->owner, status, number);
    });
}

static void end_notes(_jbox* box, symbol* selector, long count, atom* atoms) {
    const long number = long_of(atoms[0]);
    void* const inlet = jbox_getinlet(box, number);
    // The old cord is gone, so a temporary outlet without an owner takes its place for these
    // messages.
    outlet* const cord = inlet ? outlet_new(nullptr, nullptr) : nullptr;
    // Each message can set off anything, even the end of the box, so the loops look at this before
    // they go on.
    const ObjectWatch there(box);
    if (cord && !outlet_add(cord, inlet))
        for (long i = 1; i + 2 < count && there; i += 3) {
            if (is_held(box, number, long_of(atoms[i]), long_of(atoms[i + 1])))
                continue;
            if (selector)
                outlet_anything(cord, selector, 3, atoms + i);
            for (long byte = 0; !selector && byte < 3 && there; ++byte)
                outlet_int(cord, long_of(atoms[i + byte]));
        }
    freeobject(cord);
}

// With inlet 0 and key 60 down on the first channel this gives {0, 128, 60, 64}; with nothing held
// it is the first number alone, which is why callers test for a size above 1.
static std::vector<atom> as_atoms(long first, const heldkeys& held) {
    std::vector<atom> atoms{long_value(first)};
    held.letGo([&](int status, int number, int value) {
        for (const int byte : {status, number, value})
            atoms.push_back(long_value(byte));
    });
    return atoms;
}

void end_notes_behind(void* line, const heldkeys& held, symbol* selector) {
    std::vector<atom> atoms = as_atoms(jpatchline_get_inletnum(line), held);
    if (atoms.size() > 1)
        defer_low(jpatchline_get_box2(line), (method)end_notes, selector, (long)atoms.size(),
                  atoms.data());
}

// --- In the next object

long this_edit() {
    static long edit = 1;
    static bool ends;
    // The first call of an edit queues the step to the next number; further calls before it runs
    // get the same one. Two calls in the first edit return 1 and 1, one in the next returns 2.
    if (!std::exchange(ends, true))
        defer_low(
            nullptr,
            (method) +
                [](void*, symbol*, long, atom*) {
                    ends = false;
                    ++edit;
                },
            nullptr, 0, nullptr);
    return edit;
}

void append_held(_dictionary* d, const heldkeys& held) {
    std::vector<atom> atoms = as_atoms(this_edit(), held);
    if (atoms.size() > 1)
        dictionary_appendatoms(d, "held"_sym, (long)atoms.size(), atoms.data());
}

// The value in each triple is left out, since `hold` tells pedals from notes by the status: 128
// sets a note, 176 a pedal.
heldkeys take_held(_dictionary* d) {
    heldkeys held{};
    long count = 0;
    atom* atoms = nullptr;
    if (!dictionary_getatoms(d, "held"_sym, &count, &atoms) && long_of(atoms[0]) == this_edit())
        for (long i = 1; i + 2 < count; i += 3)
            held.hold((int)long_of(atoms[i]), (int)long_of(atoms[i + 1]));
    return held;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
