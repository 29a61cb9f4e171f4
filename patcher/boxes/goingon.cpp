/*
 * Carries what objects are doing, the values they show and the unsaved edits of patchers through a
 * dictionary, so that boxes made anew can take them up. Writing goes down from save_progress
 * through append_progress and save_part, which call each other and nest one record per box under
 * its id. Reading goes down the same tree through take_progress and take_part, which look each box
 * up by that id. Which of GoingOn, WithEdits and Copying lives decides what is written, so the
 * mode has to stand before the writing starts.
 */
#include "patcher/boxes/goingon.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "patcher/saving/openeditors.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/walkedpatcher.h"
#include "zub/atom.h"
#include "zub/binbuf.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <vector>

bool save_edits(_jpatcher* x, _dictionary* d) {
    _dictionary* const whole = jpatcher_folder(x) && jpatcher_getdirty(x) ? new_record() : nullptr;
    if (!whole)
        return false;
    // Makes WithEdits::isOn() true for whatever the next call writes, so a save_progress reached
    // from there keeps the edits of inner patchers even when no GoingOn lives.
    const WithEdits inner;
    jpatcher_appendtodictionary(x, whole);
    if (x->editedabstraction)
        dictionary_appendlong(whole, "allowmod"_sym, 1);
    return add_record(d, "##edits##"_sym, whole);
}

void take_edits(_jpatcher* x, _dictionary* d) {
    _dictionary* const edits = dictionary_in(d, "##edits##"_sym);
    _dictionary* const whole = edits ? dictionary_clone(edits) : nullptr; // undo may need it again
    if (!whole)
        return;
    // Replacing the contents can make the patcher go away, so each later step asks again whether
    // it is still there. The clone is freed in either case.
    const WalkedPatcher walked(x);
    jpatcher_replacecontents(x, whole);
    if (walked.there() && dictionary_hasentry(whole, "allowmod"_sym))
        object_method(x, "allowmod"_sym);
    // The contents differ from the file again. save_edits passes over a patcher that isn't dirty,
    // so without this the edits would be lost the next time.
    if (walked.there())
        jpatcher_set_dirty(x, 1);
    object_free(whole);
}

// What a box shows, if it can be told so without sending it on.
static void append_value(object* x, _dictionary* d) {
    const method get = zgetfn(x, "getvalueof"_sym);
    long count = 0;
    atom* atoms = nullptr;
    if (!class_is_ui(object_class(x)) || !get || !zgetfn(x, "set"_sym) || get(x, &count, &atoms))
        return;
    // A value that holds an object is left out, as the record can outlive that object. The atoms
    // are freed whether or not they were entered.
    if (std::none_of(atoms, atoms + count, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        dictionary_appendatoms(d, "value"_sym, count, atoms);
    sysmem_freeptr(atoms);
}

// The patcher that an object shows or is, or null.
static _jpatcher* patcher_in(object* x) {
    long index = 0;
    return (_jpatcher*)object_subpatcher(x, &index, nullptr);
}

// A file that is read anew may have another object, or another text, in the box of that id.
static std::vector<atom> made_from(_jbox* box) {
    // The class name comes first, then the typed atoms if the box is a newex: a text of two atoms
    // gives a list of three. is_sameclass relies on the name being first.
    std::vector<atom> all(1);
    atom_setsym(all.data(), object_classname(jbox_get_object(box)));
    if (box->text && isnewex(box))
        all.insert(all.end(), box->text->atoms, box->text->atoms + box->text->count);
    return all;
}

static bool is_made_from(_jbox* box, _dictionary* d, symbol* id) {
    _dictionary* const record = dictionary_in(d, id);
    long count = 0;
    atom* before = nullptr;
    if (!record || dictionary_getatoms(record, "##madefrom##"_sym, &count, &before))
        return false;
    const std::vector<atom> now = made_from(box);
    // Lengths may differ, which counts as unequal. Values are compared as raw bits after their
    // types, so symbols match by pointer, and an int 500 doesn't match a float 500.
    return std::equal(now.begin(), now.end(), before, before + count,
                      [](const atom& a, const atom& b) {
                          return a.type == b.type && a.value.as_long == b.value.as_long;
                      });
}

static void append_progress(object* x, _dictionary* d);

// Takes the record over: it ends up in the dictionary or is freed, so the caller must not use it
// afterwards.
static void append_unlessempty(_dictionary* d, symbol* name, _dictionary* record) {
    if (dictionary_getentrycount(record))
        dictionary_appenddictionary(d, name, record);
    else
        object_free(record);
}

static void save_part(object* x, _dictionary* d, symbol* name) {
    if (_dictionary* const record = new_record()) {
        append_progress(x, record);
        append_unlessempty(d, name, record);
    }
}

static void append_progress(object* x, _dictionary* d) {
    // An object's own "appendprogress" goes before a walk through its patcher; take_progress
    // chooses in the same order, so both sides agree on the layout.
    const method append = zgetfn(x, "appendprogress"_sym);
    _jpatcher* const patcher = append ? nullptr : patcher_in(x);
    if (!patcher) {
        // With only WithEdits alive, single objects write nothing; the walk is then just a search
        // for patchers with edits.
        if (!GoingOn::isOn())
            return;
        append ? (void)append(x, d) : append_value(x, d);
        openeditors_keep(x, d);
        return;
    }
    if ((object*)patcher == x && save_edits(patcher, d))
        return; // in which the boxes say how they go on
    for (const linklistelem* e = jpatcher_boxlist(patcher)->head; e; e = e->next) {
        auto* const box = (_jbox*)e->thing;
        object* const held = box ? (object*)jbox_get_object(box) : nullptr;
        if (!held)
            continue;
        save_part(held, d, jbox_get_id(box));
        // Looked up again because save_part drops empty records. The mark is added only now: put
        // in earlier, it would make every record count as filled.
        if (_dictionary* const record = dictionary_in(d, jbox_get_id(box))) {
            std::vector<atom> from = made_from(box);
            dictionary_appendatoms(record, "##madefrom##"_sym, (long)from.size(), from.data());
        }
    }
}

// With Copying alone, append_progress is skipped and only the parameter hub may write. It is told
// through the last argument which of the two cases it is.
void save_progress(object* x, _dictionary* d, symbol* name) {
    const bool goes = GoingOn::isOn() || WithEdits::isOn();
    _dictionary* const record = goes || Copying::isOn() ? new_record() : nullptr;
    if (!record)
        return;
    if (goes)
        append_progress(x, record);
    if (jpatcher_is_patcher(x) && jpatcher_folder((_jpatcher*)x))
        if (void* const hub = parameter_get_hub_for_patcher(jpatcher_get_hubholder(x), 0))
            object_method(hub, "appendkept"_sym, x, record, (long)goes);
    append_unlessempty(d, name, record);
}

// Null means that the object can't go on under a new text; an empty record means that it can but
// has nothing to tell. go_on depends on this difference.
Owned<_dictionary> progress_of(_jbox* box) {
    object* const held = box ? (object*)jbox_get_object(box) : nullptr;
    const method append = held && object_class(held)->flags & CLASS_FLAG_RETYPEABLE
                              ? zgetfn(held, "appendprogress"_sym)
                              : nullptr;
    Owned<_dictionary> progress(append ? new_record() : nullptr);
    if (progress)
        append(held, progress.get());
    return progress;
}

void go_on(_jbox* box, _dictionary* progress) {
    const Owned<_dictionary> present(progress_of(box));
    if (!present)
        return;
    auto* const held = (object*)jbox_get_object(box);
    // Settings of the new object win over the old ones. If the progress says 500 for an attribute
    // and the new object has 250, the 250 is entered before the object takes the record. Keys that
    // aren't attributes keep their old values.
    for (symbol* const key : keys_of(present.get())) {
        long size = 0;
        atom* value = nullptr;
        if (object_attr_get(held, key) && !dictionary_getatoms(present.get(), key, &size, &value))
            dictionary_appendatoms(progress, key, size, value);
    }
    if (const method take = zgetfn(held, "takeprogress"_sym))
        take(held, progress);
}

// The text may be another one.
static bool is_sameclass(_jbox* box, _dictionary* before) {
    long count = 0;
    atom* from = nullptr;
    // The count is checked before the first atom is read, as an empty list has none.
    return !dictionary_getatoms(before, "##madefrom##"_sym, &count, &from) && count > 0 &&
           atom_getsym(from) == object_classname(jbox_get_object(box));
}

// Same class and text: the whole record is taken up. Same class with another text, such as 250
// typed where 500 was: go_on merges the settings. Another class: the box begins anew.
static void take_part(_jbox* box, _dictionary* d, symbol* id) {
    if (is_made_from(box, d, id)) {
        take_progress((object*)jbox_get_object(box), d, id);
        return;
    }
    _dictionary* const before = dictionary_in(d, id);
    if (before && is_sameclass(box, before))
        go_on(box, Owned<_dictionary>(dictionary_clone(before)).get()); // undo may need it again
}

void take_progress(object* x, _dictionary* d, symbol* name) {
    _dictionary* const record = dictionary_in(d, name);
    if (!x || !record)
        return;
    // Kept parameters are handed to the hub before the object or its boxes take up anything.
    if (jpatcher_is_patcher(x) && dictionary_hasentry(record, "##parameters##"_sym))
        object_method(parameter_get_hub_for_patcher(jpatcher_get_hubholder(x), 1), "takekept"_sym,
                      x, record);
    const method take = zgetfn(x, "takeprogress"_sym);
    _jpatcher* const patcher = take ? nullptr : patcher_in(x);
    long count = 0;
    if (!patcher) {
        atom* atoms = nullptr;
        if (take)
            take(x, record);
        else if (!dictionary_getatoms(record, "value"_sym, &count, &atoms))
            object_method_typed(x, "set"_sym, count, atoms, nullptr);
        openeditors_bringback(x, record);
        return;
    }
    const WalkedPatcher walked(patcher);
    // Edits come first because they replace the contents; the ids below then find the boxes that
    // are there to stay.
    if ((object*)patcher == x)
        take_edits(patcher, record);
    for (symbol* const id : keys_of(record))
        if (_jbox* const box = walked.there() ? jpatcher_getboxfromid(patcher, id) : nullptr)
            take_part(box, record, id);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
