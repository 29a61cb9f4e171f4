/*
 * Keeps with an object what patchers outside its file told it while they began, so that the
 * messages can be sent again once the file is read anew. BeginningPatcher marks the patcher whose
 * boxes are being told, and only under that mark does patcher_keepopening() store anything.
 * Appending puts the stored atoms into a dictionary, from which sending again sets the mark and
 * the loading context for each message before it goes out.
 */
#include "patcher/boxes/openingmessages.h"

#include "kernel/checks.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/watch.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/passage.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "zub/atom.h"
#include "zub/atomarray.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/holdshared.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>
#include <vector>

static symbol* s_opening; // the id of the patcher; or null

// The marks nest: each remembers the one it replaces and puts it back at its end, so they have to
// end in reverse order.
BeginningPatcher::BeginningPatcher(const _jpatcher* x)
    : outer(std::exchange(s_opening, x->patcherid)) {
    main_thread_only();
}

BeginningPatcher::~BeginningPatcher() {
    s_opening = outer;
}

uint64_t patcher_opensbeside(void* x) {
    if (!systhread_ismainthread() || !eventcontext_isloading())
        return 0;
    void* const around = patcher_around(x);
    const void* const document = around ? jpatcher_get_toppatcher(around) : nullptr;
    uint64_t opening = 0;
    // No break, so that of several matching contexts the outermost one gives the serial.
    for (const eventcontext* c = document ? eventcontext_get() : nullptr; c; c = c->previous)
        if (c->eventclass == EVENTCONTEXT_LOADING && c->object == document)
            opening = c->serial;
    bool others = false;
    if (opening)
        jpatcher_each([&](const _jpatcher* each) {
            others |= each != document && !each->freeing && !jpatcher_getparentpatcher((void*)each);
        });
    return others ? opening : 0;
}

static _atomarray* kept_by(void* x) {
    void* kept = nullptr;
    object_obex_lookup(x, "##opening##"_sym, &kept);
    return (_atomarray*)kept;
}

static bool lies_in(_jpatcher* x, const _jpatcher* around) {
    while (x && x != around)
        x = jpatcher_getparentpatcher(x);
    return x;
}

// Each with who sent it, the message and the number of its arguments before these.
void patcher_keepopening(void* x, const char* message, long argc, const atom* argv) {
    if (!systhread_ismainthread() || !s_opening)
        return;
    _jpatcher* const from = jpatcher_frompatcherid(s_opening);
    auto* const patcher = (_jpatcher*)patcher_around(x);
    const _jpatcher* const file = patcher ? owner_of_file(patcher) : nullptr;
    // Boxes inside the part send by themselves when its file is read again, so theirs aren't kept.
    // A message with an object among its arguments is left out whole.
    if (!from || !file || !file->box || file->constructing || lies_in(from, file) ||
        std::any_of(argv, argv + argc, [](const atom& a) { return a.type == ATYPE_OBJ; }))
        return;
    _atomarray* kept = kept_by(x);
    if (!kept && (kept = atomarray_new(0, nullptr)))
        object_obex_store(x, "##opening##"_sym, kept);
    // Messages lie end to end: "set 3 4" becomes the sender's id, "set", 2, 3, 4, and the count
    // tells where the next one starts.
    atom head[3];
    atom_setsym(head, s_opening);
    atom_setsym(head + 1, gensym(message));
    atom_setlong(head + 2, argc);
    if (kept) {
        atomarray_appendatoms(kept, 3, head);
        atomarray_appendatoms(kept, argc, (atom*)argv);
    }
}

bool openingmessages_any(object* x) {
    _atomarray* const kept = kept_by(x);
    return kept && atomarray_getsize(kept) > 0;
}

void openingmessages_append(object* x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (_atomarray* const kept = kept_by(x); kept && !atomarray_getatoms(kept, &count, &atoms))
        dictionary_appendatoms(d, "##opening##"_sym, count, atoms);
}

// Where boxes are packed or unpacked, nobody begins: the patcher around the part sends what came
// from one that is gone.
static _jpatcher* sender_of(object* x, symbol* id) {
    _jpatcher* const from = jpatcher_frompatcherid(id);
    // Outside such a quiet passage a sender that is gone stays null, and its message is skipped.
    if (!passage_isquiet() || (from && !from->freeing))
        return from;
    const _jbox* const part = owner_of_file((_jpatcher*)patcher_around(x))->box;
    return part ? (_jpatcher*)part->patcher : nullptr;
}

// Not what came from a patcher that is read anew, too.
void openingmessages_sendagain(object* x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (dictionary_getatoms(d, "##opening##"_sym, &count, &atoms))
        return;
    std::vector<atom> all(atoms, atoms + count); // the first message may free the dictionary
    const ObjectWatch there(x);
    for (long i = 0; i + 2 < count && there;) {
        // Never more than what is left: with 5 atoms and i at 0, at most 2. The loop's condition
        // keeps the upper bound from falling below 0.
        const long size = std::clamp(atom_getlong(&all[i + 2]), 0L, count - i - 3);
        if (_jpatcher* const from = sender_of(x, atom_getsym(&all[i]))) {
            const BeginningPatcher opening(from);
            eventcontext_begin(EVENTCONTEXT_LOADING, EVENTVARIANT_LOADBANG, nullptr, from);
            object_method_typed(x, atom_getsym(&all[i + 1]), size, all.data() + i + 3, nullptr);
            eventcontext_end();
        }
        // Also past a message without a sender, so that the next one is read from its start.
        i += 3 + size;
    }
}

void openingmessages_forget(object* x) {
    if (_atomarray* const kept = kept_by(x))
        atomarray_clear(kept);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
