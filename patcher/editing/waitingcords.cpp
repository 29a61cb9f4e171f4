#include "patcher/editing/waitingcords.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/outlet.h"

#include <algorithm>
#include <utility>
#include <vector>

struct waitinglist {
    std::vector<Arguments> cords; // each in one of these
};

namespace {

struct end {
    symbol* box = nullptr;
    symbol* port = nullptr; // the box inside that makes it, if that is known
    long index = 0;
};

end end_of(_dictionary* line, symbol* key) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(line, key, &count, &atoms) || count < 2)
        return {};
    return {atom_getsym(atoms), count > 2 ? atom_getsym(atoms + 2) : nullptr,
            atom_getlong(atoms + 1)};
}

_dictionary* line_in(const Arguments& cord) {
    void* line = nullptr;
    if (_dictionary* const d = dictionary_in(cord.count(), cord.data(), 0))
        dictionary_getdictionary(d, "patchline"_sym, &line);
    return (_dictionary*)line;
}

bool has_port(const _jbox* box, bool outlets, const end& x) {
    if (!x.port)
        return true;
    if (!jpatcher_is_patcher(box->firstin))
        return false;
    const std::vector<symbol*> ids = jbox_getportorder(box, outlets);
    return std::find(ids.begin(), ids.end(), x.port) != ids.end();
}

// True when nothing is left to do: the cord is there, or one of its boxes has gone.
bool come_back(_jpatcher* patcher, const Arguments& cord) {
    _dictionary* const line = line_in(cord);
    if (!line)
        return true;
    const end from = end_of(line, "source"_sym), to = end_of(line, "destination"_sym);
    _jbox* const source = jpatcher_getboxfromid(patcher, from.box);
    _jbox* const destination = jpatcher_getboxfromid(patcher, to.box);
    if (!source || !destination)
        return true;
    if (!has_port(source, true, from) || !has_port(destination, false, to))
        return false;
    const long outlet = jbox_findport(source, true, from.port, from.index);
    if (jpatcher_getpatchline(patcher, source, outlet, destination,
                              jbox_findport(destination, false, to.port, to.index)))
        return true;
    atom made;
    jpatcher_newpatchline(patcher, "newpatchline"_sym, 1, (atom*)cord.data(), &made);
    if (atom_getobj(&made)) {
        outlet_notify(jbox_getoutlet(source, outlet));
        jpatcher_set_dirty(patcher, 1); // it may have been saved without
    }
    return true;
}

} // namespace

WaitingCords::WaitingCords(_jbox* holder)
    : patcher(holder ? (void*)holder->patcher : nullptr), id(holder ? holder->id : nullptr) {
    if (!patcher)
        return;
    auto* const x = (jpatchercontroller*)((_jpatcher*)patcher.x)->controller;
    if (!x->waiting)
        x->waiting = new waitinglist;
    std::vector<atom> lines;
    jbox_applytolines(
        holder,
        (method) +
            [](_jpatchline* line, std::vector<atom>* all) {
                if (line->box1 && line->box2)
                    atom_setobj(&all->emplace_back(), line);
            },
        &lines);
    for (const atom& line : lines)
        x->waiting->cords.push_back(describe_lines(x, 1, &line));
}

WaitingCords::~WaitingCords() {
    if (!patcher)
        return;
    auto* const around = (_jpatcher*)patcher.x;
    auto* const x = (jpatchercontroller*)around->controller;
    std::vector<Arguments> all = std::exchange(x->waiting->cords, {}), left;
    for (Arguments& cord : all) {
        _dictionary* const line = line_in(cord);
        const bool here = line && (end_of(line, "source"_sym).box == id ||
                                   end_of(line, "destination"_sym).box == id);
        if (!here || !come_back(around, cord))
            left.push_back(std::move(cord));
    }
    for (Arguments& cord : x->waiting->cords) // of boxes that were read meanwhile
        left.push_back(std::move(cord));
    x->waiting->cords = std::move(left);
}

void forget_waitingcords(jpatchercontroller* x) {
    delete x->waiting;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
