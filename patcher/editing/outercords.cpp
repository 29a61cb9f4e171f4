// The cords at a patcher's own inlets and outlets, which lie in the patcher around it. They go with
// the inlet's or outlet's box; when undo makes that box again, or it is pasted where it was cut,
// they come back too.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchline.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <utility>

namespace {
// A box "inlet" or "outlet", as the box that holds its patcher shows it.
struct outerport {
    _jbox* holder;
    bool isinlet;
    long index; // from 0; -1: it has none
};
} // namespace

// Index -1 stands for a box that is neither inlet nor outlet, or a patcher that no box in another
// patcher holds. Callers test the index alone before they use the holder.
static outerport port_of(const jpatchercontroller* x, _jbox* box) {
    const symbol* const name = object_classname(box);
    const bool isinlet = name == "inlet"_sym;
    _jbox* const holder = x->patcher->box;
    if (!holder || !holder->patcher || (!isinlet && name != "outlet"_sym))
        return {nullptr, false, -1};
    // "getindex" counts from 1, so the first port becomes 0, and an answer of 0 becomes -1, which
    // means none.
    return {holder, isinlet, (long)object_method(box, "getindex"_sym) - 1};
}

std::vector<Arguments> describe_outer_cords(const jpatchercontroller* x, long count,
                                            const atom* boxes) {
    // Each element is a whole argument list for "newoutercords": the box's id, then the records of
    // its cords. Boxes without outer cords add no element.
    std::vector<Arguments> all;
    for (long i = 0; i < count; ++i) {
        _jbox* const box = jpatcher_boxfromatom(x->patcher, boxes + i);
        const outerport port = box ? port_of(x, box) : outerport{nullptr, false, -1};
        if (port.index < 0)
            continue;
        // The callback has to be a plain function and can't capture anything, so the port and the
        // result travel through this struct.
        struct {
            const outerport& port;
            std::vector<atom> lines;
        } search{port, {}};
        const auto collect = [](_jpatchline* line, decltype(search)* s) {
            const outerport& p = s->port;
            // The holder's cords include those at its other ports. An inlet is where a cord ends,
            // so box2 and inletnum must match; an outlet is where it starts, so box1 and outletnum
            // must. For the second inlet, index 1, only cords into the holder with inletnum 1
            // stay.
            if (line->box1 && line->box2 &&
                (p.isinlet ? line->box2 == p.holder && line->inletnum == p.index
                           : line->box1 == p.holder && line->outletnum == p.index))
                atom_setobj(&s->lines.emplace_back(), line);
        };
        jbox_applytolines(port.holder, (method) + collect, &search);
        if (search.lines.empty())
            continue;
        // The cords lie in the patcher around this one, so they are described with that patcher's
        // controller.
        const auto* const outer =
            (const jpatchercontroller*)((_jpatcher*)port.holder->patcher)->controller;
        all.push_back(Arguments().add(box->id).add_all(
            describe_lines(outer, (long)search.lines.size(), search.lines.data())));
    }
    return all;
}

// "newoutercords" box, cord... The port may have another number by now.
static long newoutercords(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    _jbox* const box = count < 2 ? nullptr : jpatcher_boxfromatom(x->patcher, atoms);
    const outerport port = box ? port_of(x, box) : outerport{nullptr, false, -1};
    if (port.index < 0)
        return KERR_GENERIC;
    auto* const outer = (_jpatcher*)port.holder->patcher;
    auto* const editor = (jpatchercontroller*)outer->controller;
    const bool returns = undomanager_currentcommand(x->undo);
    // The near end of every cord, made from the port as it is now: the holder's id, the present
    // index and the id of the inner box. It replaces the end that a record brings along.
    atom end[3];
    atom_setsym(end, port.holder->id);
    atom_setlong(end + 1, port.index);
    atom_setsym(end + 2, box->id);
    for (long i = 1; i < count; ++i) {
        long size = 0;
        atom* other = nullptr;
        // A record that was left waiting takes the place of the one in the message. It is owned
        // here until the end of this round, so the atom that points to it stays valid.
        const Owned<_dictionary> later = take_waitingcord(editor, atoms + i);
        atom cord = atoms[i];
        if (later)
            atom_setobj(&cord, later.get());
        _dictionary* const d = dictionary_in(&cord, "patchline"_sym);
        if (!d)
            continue;
        // For an inlet the cord arrives here and its source is the far end; for an outlet it is
        // the other way round.
        symbol *const here = port.isinlet ? "destination"_sym : "source"_sym,
                      *const there = port.isinlet ? "source"_sym : "destination"_sym;
        if (dictionary_getatoms(d, there, &size, &other) || size < 1)
            continue;
        _jbox* const far = jpatcher_boxfromatom(outer, other);
        // The far box may have been deleted or have lost that port. The number is only checked
        // when the end has exactly two atoms, id and index; a longer one, such as the three
        // written here, just needs its box.
        const bool gone =
            !far ||
            (size == 2 && !has_numberedport(far, port.isinlet, atom_getlong(other + 1))); // since
        // Must come before the cord is made, since the record then already names the present port.
        // A record that has to wait keeps this end too.
        dictionary_appendatoms(d, here, 3, end);
        // Starts out empty, so that a cord that wasn't tried counts below as one that wasn't made.
        atom line = {};
        if (!gone)
            jpatcher_newpatchline(outer, "newpatchline"_sym, 1, &cord, &line);
        // The new cord belongs to the outer patcher, so that one is marked, and only if the inner
        // patcher has a path.
        if (atom_getobj(&line) && x->patcher->path)
            mark_edited(outer);
        if (returns && !atom_getobj(&line)) // as long as it isn't there
            let_wait(editor, &cord);
    }
    return KERR_NONE;
}

void outercords_keep(_jbox* box, _dictionary* d) {
    auto* const patcher = (_jpatcher*)box->patcher;
    atom a;
    atom_setobj(&a, box);
    for (const Arguments& cords :
         describe_outer_cords((const jpatchercontroller*)patcher->controller, 1, &a)) {
        std::vector<atom> records;
        // Atom 0 is the box's id, so the records begin at 1.
        for (long i = 1; i < cords.count(); ++i)
            atom_setobj(&records.emplace_back(),
                        dictionary_clone((_dictionary*)cords.data()[i].value.as_obj));
        add_records(d, "##outside##"_sym, (long)records.size(), records.data());
        // Written only along with cords; outercords_bringback compares it with the patcher that
        // the box is in then.
        dictionary_appendsym(d, "##wasin##"_sym, jpatcher_patcherid(patcher));
    }
}

void outercords_bringback(_jbox* box, _dictionary* d) {
    auto* const patcher = (_jpatcher*)box->patcher;
    if (text_at(d, "##wasin##"_sym) != jpatcher_patcherid(patcher))
        return;
    std::vector<atom> atoms(1);
    // The message is built with the id that the box has now, not one from the record. If no cords
    // were kept, this stays the only atom and newoutercords returns without doing anything.
    atom_setsym(atoms.data(), box->id);
    for (_dictionary* const cord : dictionaries_in(d, "##outside##"_sym))
        atom_setobj(&atoms.emplace_back(), cord);
    newoutercords((jpatchercontroller*)patcher->controller, nullptr, (long)atoms.size(),
                  atoms.data());
}

const editmessage outercord_edits[] = {{"newoutercords", newoutercords}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
