/*
 * Gives each test a new patcher with its controller, sends messages to the controller and reads
 * places and undo steps back as short texts. SetUp replaces a lookup function that the whole
 * process shares, and TearDown puts it back, so a class that overrides either has to call it.
 */
#include "tests/patcher/support/edits.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "patcher/functions.h"
#include "zub/typedmess.h"

#include <sstream>

void EditingTest::SetUp() {
    CordTest::SetUp();
    lookup = g_upcalls.localize_lookupstring;
    // Answers each key with the key itself, so names don't depend on a language. "unknown" reports
    // failure, for tests of that case.
    g_upcalls.localize_lookupstring = [](symbol*, symbol* element, const char** text) {
        *text = element->name;
        return element == "unknown"_sym ? -1L : 0L;
    };
    p = new_patcher();
    x = (jpatchercontroller*)jpatcher_get_controller(p);
}

void EditingTest::TearDown() {
    g_upcalls.localize_lookupstring = lookup;
    CordTest::TearDown();
}

std::vector<atom> EditingTest::boxes(const std::string& ids) const {
    std::vector<atom> atoms;
    std::istringstream words(ids);
    for (std::string id; words >> id;)
        atoms.push_back(object_atom(box(id.c_str())));
    return atoms;
}

_jbox* EditingTest::add_box(const char* id, double x, double y) const {
    _jbox* const made = new_box(p, ("{\"id\": \"" + std::string(id) + "\"}").c_str());
    const _rect rect{x, y, 50, 20};
    jbox_set_patching_rect(made, &rect);
    return made;
}

long EditingTest::send(const char* message, std::vector<atom> atoms) const {
    symbol* const selector = gensym(message);
    // The selector goes twice: once to find the method, once as its first argument.
    return (long)object_method(x, selector, selector, long(atoms.size()), atoms.data());
}

std::string EditingTest::places(const std::string& ids, bool presentation) const {
    std::ostringstream text;
    for (const atom& a : boxes(ids)) {
        const auto* const each = (const _jbox*)a.value.as_obj;
        const _rect& r = presentation ? each->presentation_rect : each->patching_rect;
        text << (text.tellp() ? " " : "") << r.x << ',' << r.y;
    }
    return text.str();
}

std::string EditingTest::steps() const {
    std::string names;
    for (const _linklist* stack : {x->undo->undostack, x->undo->redostack}) {
        // The bar is there even when nothing was undone: "b a|" becomes "a|b" after one undo.
        names += stack == x->undo->redostack ? "|" : "";
        for (const linklistelem* e = stack->head; e; e = e->next)
            names += (e == stack->head ? "" : " ") +
                     std::string(((const undoable_command*)e->thing)->name);
    }
    return names;
}

const undoable_command* EditingTest::top() const {
    // Needs at least one step, as the head of an empty stack is null.
    return (const undoable_command*)x->undo->undostack->head->thing;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
