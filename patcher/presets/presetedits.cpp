#include "patcher/presets/presetedits.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"

static jpatchercontroller* controller_of(const jpreset* x) {
    auto* const patcher = (_jpatcher*)x->box.patcher;
    return patcher ? (jpatchercontroller*)patcher->controller : nullptr;
}

SlotEdit::SlotEdit(jpreset* preset, long changedSlot)
    : there(preset), x(preset), slot(changedSlot), before(jpreset_describeslot(preset, slot)) {
}

SlotEdit::~SlotEdit() {
    jpatchercontroller* const controller = there.x ? controller_of(x) : nullptr;
    Owned<_dictionary> now(controller ? jpreset_describeslot(x, slot) : nullptr);
    // A storage that keeps the slots has its own ways: there is neither.
    if (!controller || is_sameentry(now.get(), before.get(), "preset_data"_sym))
        return;
    const Transaction step(controller, jpatchercontroller_begintransaction_localized,
                           "setpresetslot"_sym);
    if (!step)
        return;
    const auto record = [&](auto append, Owned<_dictionary>& content) {
        append(controller, "setpresetslot"_sym,
               Arguments()
                   .add_moniker(controller, x)
                   .add(slot)
                   .add_owned(content.release())); // none: it is empty
    };
    record(append_undo, before);
    record(append_do, now);
}

static long setpresetslot(jpatchercontroller* controller, symbol*, long count, atom* atoms) {
    void* const box = count > 1 ? object_from_atom(controller, atoms) : nullptr;
    if (box && object_classname(box) == "preset"_sym)
        jpreset_setslot((jpreset*)box, atom_getlong(atoms + 1), dictionary_in(count, atoms, 2));
    return 0;
}

const editmessage preset_edits[] = {{"setpresetslot", setpresetslot}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
