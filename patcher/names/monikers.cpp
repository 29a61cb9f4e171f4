// Names that outlive the boxes and cords they stand for, the log of new boxes, and marks.

#include "patcher/names/monikers.h"

#include "kernel/containers/dictionary.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/records.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

static _dictionary* new_moniker(symbol* type) {
    _dictionary* d = new_record();
    if (d)
        dictionary_appendsym(d, "type"_sym, type);
    return d;
}

static bool has_text(symbol* name) {
    return name && name != ps_;
}

static void append_end(_dictionary* d, bool isoutlet, const CordEnd& end) {
    dictionary_appendsym(d, isoutlet ? "box1"_sym : "box2"_sym, end.box);
    dictionary_appendlong(d, isoutlet ? "outletnum"_sym : "inletnum"_sym, end.port);
    std::vector<atom> ids;
    for (symbol* const id : end.ids)
        atom_setsym(&ids.emplace_back(), id);
    // One id is stored as a symbol, several as an array, and none leaves the key out. port_in
    // reads all these forms back into the same list.
    if (ids.size() == 1)
        dictionary_appendsym(d, isoutlet ? "outletid"_sym : "inletid"_sym, end.ids[0]);
    else if (!ids.empty())
        dictionary_appendatoms(d, isoutlet ? "outletid"_sym : "inletid"_sym, (long)ids.size(),
                               ids.data());
}

PortIds port_in(_dictionary* moniker, bool isoutlet) {
    long count = 0;
    atom* atoms = nullptr;
    PortIds ids;
    if (!dictionary_getatoms(moniker, isoutlet ? "outletid"_sym : "inletid"_sym, &count, &atoms))
        for (long i = 0; i < count; ++i)
            ids.push_back(atom_getsym(atoms + i));
    return ids;
}

_dictionary* moniker_for_cord(const CordEnd& from, const CordEnd& to) {
    _dictionary* const d = new_moniker("jpatchline"_sym);
    if (!d)
        return nullptr;
    append_end(d, true, from);
    append_end(d, false, to);
    return d;
}

static _dictionary* moniker_for_line(const _jpatchline* line) {
    const auto end_at = [](const _jbox* box, bool isoutlet, long port) {
        // An end without a box gets the empty id, which same_text never takes as equal to another.
        return box ? CordEnd{box->id, port, jbox_getportids(box, isoutlet, port)}
                   : CordEnd{ps_, port, {}};
    };
    return moniker_for_cord(end_at(line->box1, true, line->outletnum),
                            end_at(line->box2, false, line->inletnum));
}

// The ids of the boxes that lead to a patcher inside: undo may bring them back with a new one.
static void append_way(_dictionary* d, const _jpatcher* inside, const void* around) {
    std::vector<atom> ids;
    // Climbs from the inner patcher outwards, so the ids come in reverse: with box b inside the
    // patcher of box a, it collects b, a and stores a, b. If it meets a patcher without a box
    // before it gets to the one around, it writes no way at all.
    for (const void* x = inside; x != around; x = ((const _jpatcher*)x)->box->patcher) {
        if (!x || !((const _jpatcher*)x)->box)
            return;
        atom_setsym(&ids.emplace_back(), ((const _jpatcher*)x)->box->id);
    }
    std::reverse(ids.begin(), ids.end());
    dictionary_appendatoms(d, "way"_sym, (long)ids.size(), ids.data());
}

static void* follow_way(void* patcher, _dictionary* d) {
    long count = 0;
    atom* ids = nullptr;
    if (dictionary_getatoms(d, "way"_sym, &count, &ids))
        return nullptr;
    for (long i = 0; i < count && patcher; ++i) {
        // Each id is looked up in the patcher that the step before led to. If a box is gone, the
        // patcher becomes null, which ends the loop and is the result.
        _jbox* const box = jpatcher_getboxfromid(patcher, atom_getsym(ids + i));
        patcher = box ? jpatcher_subpatcherfrombox_withindex(box, 0) : nullptr;
    }
    return patcher;
}

// Cords are named by their two ends, all else by an id. Null when there is neither an id of its
// own nor a box to lend one.
_dictionary* jpatcher_monikerforobject(void* patcher, void* x) {
    if (!patcher || !x)
        return nullptr;
    symbol* name = object_classname(x);
    if (name == "jpatchline"_sym)
        return moniker_for_line((_jpatchline*)x);
    const bool is_patcher = name == "jpatcher"_sym;
    symbol* id = is_patcher ? ((_jpatcher*)x)->patcherid : nullptr;
    if (class_is_ui(object_class(x))) // what a box holds may have an "id" of its own
        id = ((_jbox*)x)->id;
    long inside = 0;
    // An object without an id of its own is named by the box that holds it. The entry "isfirstin"
    // then tells jpatcher_objectformoniker to give back the object rather than the box.
    if (!has_text(id)) {
        void* box = nullptr;
        object_obex_lookup(x, "#B"_sym, &box);
        id = box ? jbox_get_id(box) : nullptr;
        inside = 1;
    }
    _dictionary* d = has_text(id) ? new_moniker(is_patcher ? name : "jbox"_sym) : nullptr;
    if (!d)
        return nullptr;
    dictionary_appendsym(d, "id"_sym, id);
    if (x == patcher) // its id is another one when the program runs again
        dictionary_appendlong(d, "own"_sym, 1);
    else if (is_patcher)
        append_way(d, (_jpatcher*)x, patcher);
    if (inside)
        dictionary_appendlong(d, "isfirstin"_sym, 1);
    return d;
}

static bool is_dictionary(void* x) {
    return object_classname(x) == "dictionary"_sym;
}

static symbol* text_at(void* moniker, symbol* key) {
    symbol* value = nullptr;
    dictionary_getsym((_dictionary*)moniker, key, &value);
    return value;
}

void* jpatcher_objectformoniker(void* patcher, void* moniker) {
    // What isn't a dictionary is taken for the object itself and handed back, so callers can pass
    // objects and monikers alike.
    if (!moniker || !is_dictionary(moniker))
        return moniker;
    auto* d = (_dictionary*)moniker;
    symbol* type = text_at(d, "type"_sym);
    // Gives the patcher that is asked, without a look at the stored id.
    if (type == "jpatcher"_sym && dictionary_hasentry(d, "own"_sym))
        return patcher;
    if (type == "jpatcher"_sym) {
        // The id is tried first. The way through the boxes helps when the patcher was made anew
        // and has another id.
        void* const known = jpatcher_frompatcherid(text_at(d, "id"_sym));
        return known ? known : follow_way(patcher, d);
    }
    if (type == "jbox"_sym) {
        long inside = 0;
        dictionary_getlong(d, "isfirstin"_sym, &inside);
        _jbox* box = jpatcher_getboxfromid(patcher, text_at(d, "id"_sym));
        return inside ? jbox_get_object(box) : box;
    }
    if (type != "jpatchline"_sym)
        return nullptr;
    _jbox* box1 = jpatcher_getboxfromid(patcher, text_at(d, "box1"_sym));
    _jbox* box2 = jpatcher_getboxfromid(patcher, text_at(d, "box2"_sym));
    if (!box1 || !box2)
        return nullptr;
    long outlet = 0, inlet = 0;
    dictionary_getlong(d, "outletnum"_sym, &outlet);
    dictionary_getlong(d, "inletnum"_sym, &inlet);
    // Ports are found again from both their ids and their numbers, as the box may have changed
    // since the moniker was made.
    return jpatcher_getpatchline(patcher, box1, jbox_findport(box1, true, port_in(d, true), outlet),
                                 box2, jbox_findport(box2, false, port_in(d, false), inlet));
}

static bool same_text(void* a, void* b, symbol* key) {
    symbol* value = text_at(a, key);
    // Two missing or empty entries don't count as the same.
    return has_text(value) && value == text_at(b, key);
}

static bool same_number(void* a, void* b, symbol* key) {
    long first = 0, second = 0;
    // An entry that is missing on either side makes the answer false, instead of passing for a 0.
    return !dictionary_getlong((_dictionary*)a, key, &first) &&
           !dictionary_getlong((_dictionary*)b, key, &second) && first == second;
}

long jpatcher_comparemonikers(void*, void* a, void* b) {
    if (!a || !b)
        return 0;
    if (a == b)
        return 1;
    if (!is_dictionary(a) || !is_dictionary(b) || !same_text(a, b, "type"_sym))
        return 0;
    symbol* type = text_at(a, "type"_sym);
    // "isfirstin" isn't compared, so a box and the object in it count as the same. Monikers of
    // patchers match only when they are one and the same dictionary.
    if (type == "jbox"_sym)
        return same_text(a, b, "id"_sym);
    return type == "jpatchline"_sym && same_text(a, b, "box1"_sym) && same_text(a, b, "box2"_sym) &&
           same_number(a, b, "outletnum"_sym) && same_number(a, b, "inletnum"_sym);
}

long jpatcher_compareboxatoms(void*, const atom* a, const atom* b) {
    // Atoms that hold numbers never match, even when they are equal.
    if (!a || !b || a->type != b->type)
        return 0;
    if (a->type == ATYPE_SYM)
        return a->value.as_sym == b->value.as_sym;
    if (a->type != ATYPE_OBJ)
        return 0;
    void *first = a->value.as_obj, *second = b->value.as_obj;
    // Two nulls are equal, one null and an object aren't.
    if (first == second || !first || !second)
        return first == second;
    return is_dictionary(first) && is_dictionary(second) && same_text(first, second, "id"_sym);
}

// New boxes.

namespace {
struct loggedboxes { // so that nobody looks through the log for a box that isn't in it
    std::unordered_set<const _jbox*> all;
};
} // namespace

long jpatcher_beginlognewobjects(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    // A second call while a log runs keeps that log and what is in it.
    if (x && !x->newobjectslog && (x->newobjectslog = linklist_new())) {
        linklist_flags(x->newobjectslog, KFLAG_REF);
        linklist_readonly(x->newobjectslog, 1);
    }
    return 0;
}

void jpatcher_appendnewobject(_jpatcher* x, _jbox* box) {
    // The insertion tells whether the box is new, so the list holds each box once, in the order
    // they came. Without a log the set isn't touched.
    if (x->newobjectslog && record_of<loggedboxes>(x).all.insert(box).second)
        linklist_append(x->newobjectslog, box);
}

void patcher_forgetnewobject(_jpatcher* x, _jbox* box) {
    // The log holds plain pointers, so a box has to be taken out before it goes. Otherwise
    // jpatcher_getnewobjects would hand out a dead one.
    if (x->newobjectslog && record_of<loggedboxes>(x).all.erase(box))
        linklist_chuckobject(x->newobjectslog, box);
}

long jpatcher_getnewobjects(void* patcher, long* count, atom** atoms) {
    // Cleared before the checks, so that a failed call leaves 0 and null as well.
    if (count)
        *count = 0;
    if (atoms)
        *atoms = nullptr;
    const long size = jpatcher_getnewobjectssize(patcher);
    // An empty log is answered like a missing one, with KERR_GENERIC.
    if (!count || !atoms || !size)
        return KERR_GENERIC;
    // The array is new with each call and passes to the caller.
    auto* list = (atom*)sysmem_newptr(size * sizeof(atom));
    if (!list)
        return KERR_GENERIC;
    atom* next = list;
    for (const linklistelem* e = ((_jpatcher*)patcher)->newobjectslog->head; e; e = e->next)
        atom_setobj(next++, e->thing);
    *count = size;
    *atoms = list;
    return KERR_NONE;
}

long jpatcher_getnewobjectssize(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    return x && x->newobjectslog ? linklist_getsize(x->newobjectslog) : 0;
}

long jpatcher_endlognewobjects(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    if (x && x->newobjectslog) {
        linklist_chuck(x->newobjectslog);
        x->newobjectslog = nullptr;
        // The set must go with the list. A box left in it would count as known and be missing from
        // the next log.
        record_of<loggedboxes>(x).all.clear();
    }
    return 0;
}

// Marks: one bit for each level.

void jpatcher_box_pushtemp(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    // The levels get the bits 1, 2, 4 and so on, and 0 means that none is open. The marks of the
    // boxes stay as they are, so a level may find old ones under its bit until
    // jpatcher_box_cleartemp removes them.
    x->tempmark = x->tempmark ? (long)((unsigned long)x->tempmark << 1) : 1;
}

void jpatcher_box_poptemp(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    // The shift is unsigned because the highest bit makes a long negative, and a signed shift
    // would fill up with ones.
    x->tempmark = (long)((unsigned long)x->tempmark >> 1);
}

void jbox_cleartemp(_jbox* box, _jpatcher* x) {
    // Clears the current level alone: with a tempmark of 4, marks of 7 become 3.
    box->marks &= ~(uint64_t)x->tempmark;
}

void jpatcher_box_cleartemp(void* patcher) {
    auto* x = (_jpatcher*)patcher;
    for (const linklistelem* e = x->boxes ? x->boxes->head : nullptr; e; e = e->next)
        if (auto* const box = (_jbox*)e->thing)
            jbox_cleartemp(box, x);
}

void jpatcher_box_settemp(void* patcher, void* box, long marked) {
    const auto bit = (uint64_t)((_jpatcher*)patcher)->tempmark;
    // A null box is ignored, which jpatcher_box_marktemp relies on for atoms that name no box.
    if (!box)
        return;
    uint64_t& marks = ((_jbox*)box)->marks;
    marks = marked ? marks | bit : marks & ~bit;
}

void jpatcher_box_marktemp(void* patcher, long count, const atom* atoms) {
    // With no level open the bit is 0 and marking would change nothing, without a sign of it.
    if (!((_jpatcher*)patcher)->tempmark) {
        bug("jpatcher_box_marktemp: not inside jpatcher_box_pushtemp!");
        return;
    }
    for (long i = 0; atoms && i < count; ++i)
        jpatcher_box_settemp(patcher, jpatcher_boxfromatom(patcher, atoms + i), 1);
}

void jbox_counttemp(_jbox* box, long* counter) {
    // Counts by the level of the patcher that the box lies in, so boxes of an inner patcher follow
    // that one's level.
    const auto* x = (const _jpatcher*)box->patcher;
    *counter += (box->marks & (uint64_t)x->tempmark) != 0;
}

void jpatchline_cleartemp(_jpatchline* line) {
    // Cords have one flag instead of a bit for each level, so nested levels share it.
    line->tempmark = 0;
}

void jpatchline_counttemp(_jpatchline* line, long* counter) {
    *counter += line->tempmark != 0;
}

void jpatcher_patchline_marktemp(void* patcher, long count, const atom* atoms) {
    for (long i = 0; atoms && i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ) {
            void* line = jpatcher_objectformoniker(patcher, atoms[i].value.as_obj);
            // A moniker may also lead to a box or a patcher, whose memory has no such field at
            // that place.
            if (line && object_classname(line) == "jpatchline"_sym)
                ((_jpatchline*)line)->tempmark = 1;
        }
}

// Arrays of records.

void jpatcher_appendobjtoatomarray(void* x, appendcontext* context) {
    _dictionary* wrapper = new_record();
    _dictionary* entry = new_record();
    if (!wrapper || !entry) {
        object_free(wrapper);
        object_free(entry);
        return;
    }
    // Each record lies in a wrapper of its own, under the key of the context. Once it is in there,
    // only the wrapper is freed.
    if (!add_record(wrapper, context->key, entry)) {
        object_free(wrapper);
        return;
    }
    object_method(x, "appendtodictionary"_sym, entry);
    // Nothing is written past the end: with a capacity of 2 and a count of 2, the record is
    // dropped and the count stays 2.
    if (context->count >= context->capacity) {
        error("jpatcher_appendobjtoatomarray: overflow");
        object_free(wrapper);
        return;
    }
    atom_setobj(context->atoms + context->count++, wrapper);
}

void jpatcher_maybeappendboxtoatomarray(_jbox* box, appendcontext* context) {
    // The level is that of the patcher in the context, which is the one whose boxes were marked.
    if (box->marks & (uint64_t)context->patcher->tempmark)
        jpatcher_appendobjtoatomarray(box, context);
}

void jpatcher_maybeappendlinetoatomarray(_jpatchline* line, appendcontext* context) {
    if (line->tempmark)
        jpatcher_appendobjtoatomarray(line, context);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
