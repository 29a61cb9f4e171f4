/*
 * Makes changes that the user makes to a slot undoable. A SlotEdit describes the slot when it is
 * built and again when it is destroyed, and if the two differ it gives the patcher's controller
 * one message to undo the change and one to do it again. Both come back to setpresetslot, so the
 * change itself has to happen while the SlotEdit lives.
 */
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

static Arguments slot_message(const jpatchercontroller* controller, jpreset* x, long slot,
                              Owned<_dictionary>& content) {
    // setpresetslot reads these by position: box, slot, content. Releasing the content hands it to
    // the message and leaves the caller's holder empty.
    return Arguments()
        .add_moniker(controller, x)
        .add(slot)
        .add_owned(content.release()); // none: it is empty
}

SlotEdit::SlotEdit(jpreset* preset, long changedSlot)
    : there(preset), x(preset), slot(changedSlot), before(jpreset_describeslot(preset, slot)) {
}

SlotEdit::~SlotEdit() {
    // The edit may have ended the box; then x is not touched and nothing is recorded.
    jpatchercontroller* const controller = there.x ? controller_of(x) : nullptr;
    Owned<_dictionary> now(controller ? jpreset_describeslot(x, slot) : nullptr);
    // A storage that keeps the slots has its own ways: there is neither.
    if (!controller || is_sameentry(now.get(), before.get(), "preset_data"_sym))
        return;
    const Transaction step(controller, jpatchercontroller_begintransaction_localized,
                           "setpresetslot"_sym);
    if (!step)
        return;
    append_undo(controller, "setpresetslot"_sym, slot_message(controller, x, slot, before));
    append_do(controller, "setpresetslot"_sym, slot_message(controller, x, slot, now));
}

static long setpresetslot(jpatchercontroller* controller, symbol*, long count, atom* atoms) {
    // Two atoms are the least, as the slot number is read from the second without another check.
    void* const box = count > 1 ? object_from_atom(controller, atoms) : nullptr;
    if (!box || object_classname(box) != "preset"_sym)
        return 0;
    auto* const x = (jpreset*)box;
    const long slot = atom_getlong(atoms + 1);
    // While a storage keeps the slots, nobody knows what this one holds.
    if (invocation* const back = message_back(controller, {"setpresetslot"});
        back && object_from_atom(controller, back->atoms) == x && !jpreset_getstorage(x) &&
        atom_getlong(back->atoms + 1) == slot) {
        // The opposite message gets what the slot holds just before it is overwritten. Going back
        // and forth thus also restores content that a message stored after the click.
        Owned<_dictionary> now(jpreset_describeslot(x, slot)); // messages store, too
        fill(back, slot_message(controller, x, slot, now));
    }
    jpreset_setslot(x, slot, dictionary_in(count, atoms, 2));
    return 0;
}

const editmessage preset_edits[] = {{"setpresetslot", setpresetslot}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
