// Turns the box of a patcher into one of another kind: they describe the new box, in which the
// patcher goes on, also with edits that its file doesn't hold.

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/jbox.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <string>

// Without a box, a text field or a text this is an empty string, so that callers can parse it or
// append it without a check.
static const char* text_of(const _jpatcher* x) {
    const char* text = nullptr;
    long capacity = 0;
    if (x->box && x->box->textfield)
        object_method(x->box->textfield, "gettextptr"_sym, &text, &capacity);
    return text ? text : "";
}

extern "C" {

// Fails with a null result if the patcher has no box. Otherwise the dictionary that describes the
// new box passes to the caller.
long jpatcher_transform_tobpatcher(_jpatcher* x, symbol*, _dictionary** result) {
    _dictionary* const d = *result = x->box ? new_record() : nullptr;
    if (!d)
        return KERR_GENERIC;
    // It has a name so that it lives until the return and spans both the writing of the patcher
    // and passage_take.
    const Passage passage(Road::across);
    dictionary_appendsym(d, "zubclass"_sym, "bpatcher"_sym);
    // A patcher with a path is referred to by name; one without is embedded whole.
    if (x->path) {
        dictionary_appendsym(d, "name"_sym, x->name);
    } else {
        dictionary_appendlong(d, "embed"_sym, 1);
        jpatcher_appendtodictionary(x, d);
    }
    passage_take(x->box, d);
    // The first atom is the name of the object, and the rest are its arguments: "foo 1 2" gives 1
    // and 2, and "foo" alone adds no entry.
    long count = 0;
    atom* atoms = nullptr;
    if (!atom_setparse(&count, &atoms, text_of(x)) && count > 1)
        dictionary_appendatoms(d, "args"_sym, count - 1, atoms + 1);
    sysmem_freeptr(atoms);
    return KERR_NONE;
}

// The content goes in even if the patcher has a path. The old text follows the new object's name,
// so "foo 1" becomes "patcher foo 1".
long jpatcher_transform_tosubpatcher(_jpatcher* x, symbol*, _dictionary** result) {
    _dictionary* const d = *result = new_record();
    if (!d)
        return KERR_GENERIC;
    const Passage passage(Road::across);
    dictionary_appendsym(d, "zubclass"_sym, "newobj"_sym);
    dictionary_appendstring(d, "text"_sym, (std::string("patcher ") + text_of(x)).c_str());
    jpatcher_appendtodictionary(x, d);
    return KERR_NONE;
}

void jpatcher_transform_tosubpatcher_enable(_jpatcher* x, symbol*, long* enabled) {
    *enabled = x->path != 0;
}

// Everything that lies in another patcher.
long jpatcher_pastefrompatcher(_jpatcher* x, _jpatcher* other) {
    // A dictionary carries the boxes and cords over. It is only needed for the paste, so it is
    // freed here.
    _dictionary* const d = other ? new_record() : nullptr;
    if (!d)
        return 0;
    jpatcher_doappendboxestodictionary(other, d, 0);
    jpatcher_doappendlinestodictionary(other, d, 0);
    jpatcher_appendappversiontodictionary(d);
    jpatcher_pastefromdictionary(x, d);
    object_free(d);
    return 0;
}
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
