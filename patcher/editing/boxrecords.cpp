/*
 * Carries what happened to a box since typing put it there into the records that bring another box
 * to its place on undo or redo. follow_changes finds the call in the typing step that makes boxes
 * with the same ids, then compares three states: the record, what the box was made from and what
 * it is now. Differences between the last two go into the record: places and attributes, then
 * contents, and at the end the cords. Records are edited in place through pointers borrowed from
 * the calls that hold them, so those calls must outlive the maps built here.
 */
#include "patcher/editing/boxrecords.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/owned.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <map>
#include <set>
#include <utility>

// Records hold texts as strings and as symbols.
static const char* text_of(const atom& a) {
    // Null for numbers and other objects, which lets callers tell no text from an empty one.
    return atomisstring(&a)      ? string_getptr((_string*)a.value.as_obj)
           : a.type == ATYPE_SYM ? a.value.as_sym->name
                                 : nullptr;
}

// Records hold copies of objects, some of which say whether another one holds the same.
static bool are_equal(const atom& a, const atom& b) {
    if (atom_equal(&a, &b))
        return true;
    if (a.type != ATYPE_OBJ || b.type != ATYPE_OBJ || !a.value.as_obj || !b.value.as_obj ||
        object_class(a.value.as_obj) != object_class(b.value.as_obj))
        return false;
    // Only asked of two objects of one class. Without such a method, separate copies count as
    // different.
    const method compare = zgetfn(a.value.as_obj, "issame"_sym);
    return compare && compare(a.value.as_obj, b.value.as_obj);
}

// Goes down into dictionaries: when both have as many keys, it is enough that each key of x has
// the same value in y, in whatever order. A symbol and a string with the same letters are the
// same.
static bool is_same(const atom& a, const atom& b) {
    if (atomisdictionary(&a) && atomisdictionary(&b)) {
        auto *const x = (_dictionary*)a.value.as_obj, *const y = (_dictionary*)b.value.as_obj;
        const std::vector<symbol*> keys = keys_of(x);
        return keys.size() == (size_t)dictionary_getentrycount(y) &&
               std::all_of(keys.begin(), keys.end(),
                           [=](symbol* key) { return is_sameentry(x, y, key); });
    }
    if (const char* const x = text_of(a), * const y = text_of(b); x && y)
        return !strcmp(x, y);
    return are_equal(a, b);
}

// A key that neither side has counts as the same, since both ranges are then empty. A key that
// only one side has doesn't, even if it holds no atoms.
bool is_sameentry(_dictionary* a, _dictionary* b, symbol* key) {
    long counts[2] = {0, 0};
    atom* atoms[2] = {};
    const bool there[2] = {!dictionary_getatoms_ext(a, key, 0, &counts[0], &atoms[0]),
                           !dictionary_getatoms_ext(b, key, 0, &counts[1], &atoms[1])};
    return there[0] == there[1] &&
           std::equal(atoms[0], atoms[0] + counts[0], atoms[1], atoms[1] + counts[1], is_same);
}

void copy_entry(_dictionary* from, _dictionary* to, symbol* key) {
    symbol* keys[] = {key, nullptr};
    // Forgotten first, so that a key which the source lacks goes from the target too instead of
    // keeping its old value.
    forget_entries(to, {key});
    dictionary_copyentries(from, to, keys);
}

// Merges three ways: an entry follows the present only where the wanted one is still what was
// left. With 5 wanted, 5 left and 7 now, it becomes 7; with 6 wanted, 5 left and 7 now, it stays
// 6.
void follow_entries(_dictionary* wanted, _dictionary* left, _dictionary* now) {
    // Gathered before the copying starts, because copy_entry changes one of the dictionaries
    // walked here.
    std::vector<symbol*> keys;
    for (_dictionary* const each : {wanted, left, now})
        for (symbol* const key : keys_of(each))
            if (std::find(keys.begin(), keys.end(), key) == keys.end())
                keys.push_back(key);
    for (symbol* const key : keys)
        if (is_sameentry(wanted, left, key) && !is_sameentry(wanted, now, key))
            copy_entry(now, wanted, key);
}

// Boxes start at the second atom. Null gives an empty map, and of two records with one id the
// later stays. The dictionaries still belong to the call: whoever writes to one changes what the
// call makes.
BoxRecords records_of(const invocation* made) {
    BoxRecords all;
    for (long i = 1; made && i < made->count; ++i)
        if (_dictionary* const box = dictionary_in(made->atoms + i, "box"_sym))
            all[text_at(box, "id"_sym)] = box;
    return all;
}

static std::vector<symbol*> ids_in(const invocation* made) {
    std::vector<symbol*> all;
    for (long i = 1; i < made->count; ++i)
        all.push_back(text_at(dictionary_in(made->atoms + i, "box"_sym), "id"_sym));
    // Sorted by the addresses of the symbols, not by name. That is enough for comparing two lists,
    // and std::ranges::includes needs both in one order.
    std::sort(all.begin(), all.end());
    return all;
}

// The order of the boxes doesn't matter, and neither does what their records hold besides the ids.
bool make_the_same(const invocation* a, const invocation* b) {
    return a->message == "newobjects"_sym && a->count == b->count && ids_in(a) == ids_in(b);
}

// The call may make more than these boxes: one for ids 1, 2 and 3 covers boxes 1 and 3. The counts
// come first, as they spare the sorting when there are too few.
bool makes_all(const invocation* made, const invocation* boxes) {
    return made->message == "newobjects"_sym && made->count >= boxes->count &&
           std::ranges::includes(ids_in(made), ids_in(boxes));
}

// A source of box a, outlet 0 and a destination of box b, inlet 1 give {a, 0, b, 1}. An end that
// is missing or has fewer than two atoms becomes a null symbol and 0.
CordKey key_of_cord(_dictionary* record) {
    _dictionary* const d = dictionary_in(record, "patchline"_sym);
    const auto end = [d](symbol* name) {
        long count = 0;
        atom* atoms = nullptr;
        return !dictionary_getatoms(d, name, &count, &atoms) && count > 1
                   ? std::pair(atom_getsym(atoms), (long)atom_getlong(atoms + 1))
                   : std::pair<symbol*, long>();
    };
    const auto [from, outlet] = end("source"_sym);
    const auto [to, inlet] = end("destination"_sym);
    return {from, outlet, to, inlet};
}

// --- Typing puts one box in the place of another

// Typing makes a box wider without a script. The size of a text is none for a slider, and a text
// that comes back may get another height.
static void follow_place(_dictionary* record, _dictionary* was, _dictionary* now, symbol* key) {
    // All three places are needed, so a box without a presentation place in one of them keeps the
    // record as it is.
    _rect before, present, place;
    if (dictionary_gettrect(was, key, &before) || dictionary_gettrect(now, key, &present) ||
        dictionary_gettrect(record, key, &place))
        return;
    // Sizes only carry over between boxes of one class. If a box moved from x 100 to 140 and
    // widened from 60 to 90, a record of another class at x 100 with width 20 gets x 140 and keeps
    // 20.
    const bool resized = text_at(record, "zubclass"_sym) == text_at(now, "zubclass"_sym);
    for (double _rect::*const side : {&_rect::x, &_rect::y, &_rect::width, &_rect::height})
        if (present.*side != before.*side && (resized || side == &_rect::x || side == &_rect::y))
            place.*side = present.*side;
    dictionary_appendtrect(record, key, &place);
}

// A record from which a box was made also says what is as usual.
static Owned<_dictionary> with_usual(_dictionary* record) {
    // A clone, so that the defaults filled in for comparing don't end up in the record itself.
    // They keep a value that one record leaves out as usual and the other spells out from looking
    // like a change.
    Owned<_dictionary> all(record ? dictionary_clone(record) : nullptr);
    if (zubclass* const c = class_findbyname("box"_sym, text_at(record, "zubclass"_sym)))
        dictionary_copyunique_defaults(all.get(), c);
    return all;
}

// The first word of an object's text names its class.
static bool hold_sameclass(_dictionary* a, _dictionary* b) {
    const char *one = text_at(a, "text"_sym)->name, *other = text_at(b, "text"_sym)->name;
    const size_t length = strcspn(one, " ");
    // Comparing the lengths too keeps a word from matching a longer one that begins with it.
    // Arguments don't count: "cycle~ 440" and "cycle~ 220" are the same class.
    return *one && text_at(a, "zubclass"_sym) == text_at(b, "zubclass"_sym) &&
           length == strcspn(other, " ") && !strncmp(one, other, length);
}

// An object whose text names a missing file leaves out that it holds no text.
static bool have_notext(_dictionary* a, _dictionary* b, symbol* key) {
    // Each side may lack the key or hold one empty text. A number or several atoms count as
    // contents.
    return std::ranges::all_of(std::array{a, b}, [=](_dictionary* each) {
        long count = 0;
        atom* atoms = nullptr;
        if (dictionary_getatoms_ext(each, key, 0, &count, &atoms))
            return true;
        const char* const text = count == 1 ? text_of(*atoms) : nullptr;
        return text && !*text;
    });
}

// What the object has got since it took the old one's place with the same.
static void follow_contents(_dictionary* record, _dictionary* was, _dictionary* now,
                            const std::set<symbol*>& others) {
    std::set<symbol*> keys;
    for (_dictionary* const each : {was, now})
        for (symbol* const key : keys_of(each))
            if (!others.contains(key) && !is_sameentry(was, now, key))
                keys.insert(key);
    // What the record holds differently from the old box is its own and stays. The inner
    // dictionary is merged entry by entry instead, so that one difference in it doesn't hold back
    // the rest.
    for (symbol* const key : keys)
        if (_dictionary* const inner = dictionary_in(record, key); inner && key == "progress"_sym)
            follow_contents(inner, dictionary_in(was, key), dictionary_in(now, key), {});
        else if (is_sameentry(record, was, key) || have_notext(record, was, key))
            copy_entry(now, record, key);
}

// Attributes that changed overwrite the record whatever it says, while contents only follow where
// the record still agrees with the old box.
static void follow(_dictionary* record, _dictionary* wasmade, _dictionary* present) {
    const Owned<_dictionary> before = with_usual(wasmade), after = with_usual(present);
    _dictionary *const was = before.get(), *const now = after.get();
    std::set<symbol*> keys;
    zubclass* const c = class_findbyname("box"_sym, text_at(record, "zubclass"_sym));
    for (_dictionary* const each : {was, now})
        for (symbol* const key : keys_of(each))
            if (c && class_attr_get(c, key)) // what is the object's own belongs to its text
                keys.insert(key);
    for (symbol* const key : {"patching_rect"_sym, "presentation_rect"_sym})
        if (keys.erase(key))
            follow_place(record, was, now, key);
    // Copied before the names below are erased, so that follow_contents passes over the attributes
    // already dealt with here.
    std::set<symbol*> others = keys; // than the contents
    for (symbol* const key :
         {"id"_sym, "text"_sym, "patcher"_sym, "numinlets"_sym, "numoutlets"_sym, "outlettype"_sym})
        keys.erase(key);
    for (symbol* const key : keys)
        if (!is_sameentry(was, now, key))
            copy_entry(now, record, key);
    // Contents of one class mean nothing to another, so after typing a different object name only
    // places and attributes follow.
    if (!hold_sameclass(record, now))
        return;
    // Named again because the set so far has only attributes of the class that turned up in a
    // record. Identity, text, ports and places have to stay the record's own in any case.
    others.insert({"id"_sym, "text"_sym, "patcher"_sym, "numinlets"_sym, "numoutlets"_sym,
                   "outlettype"_sym, "patching_rect"_sym, "presentation_rect"_sym,
                   "orderbefore"_sym, "orderfront"_sym, "unfitted"_sym, "linecount"_sym,
                   "presentation_linecount"_sym});
    follow_contents(record, was, now, others);
}

using Cords = std::map<CordKey, const atom*>;

// Cords start at the first atom, unlike boxes. The map points into the atoms of the call and is of
// no use once these are replaced or freed.
static Cords cords_in(const invocation* made) {
    Cords all;
    for (long i = 0; made && i < made->count; ++i)
        all[key_of_cord(dictionary_in(made->count, made->atoms, i))] = made->atoms + i;
    return all;
}

// Those whose port is gone from the old box don't come to the other one, until it is back. Two may
// have had the same number.
static void follow_ports(const jpatchercontroller* x, const Cords& cords, const invocation* now) {
    std::map<CordKey, bool> there;
    // One record that isn't held up by a missing port is enough for the cord to count as there,
    // even if another with the same key is.
    for (long i = 0; now && i < now->count; ++i)
        there[key_of_cord(dictionary_in(now->count, now->atoms, i))] |=
            !is_waiting(x, now->atoms + i) || !lacks_port(x, now->atoms + i);
    for (const auto& [each, record] : cords)
        if (const auto known = there.find(each); known != there.end())
            keep_waiting(record, !known->second);
}

// Without those that a script has removed, and with those that it has drawn.
static void follow_cords(jpatchercontroller* x, _linklist* records, const linklistelem* boxes,
                         const Cords& was, const invocation* present) {
    // The cords of a step, if it has any, come right after its boxes; a call there without the
    // mark is something else and stays untouched.
    auto* cords = boxes->next ? (invocation*)boxes->next->thing : nullptr;
    if (cords && !cords->withbefore)
        cords = nullptr;
    Arguments all;
    bool changed = false;
    const Cords old = cords_in(cords), now = cords_in(present);
    if (!undomanager_insideundo(x->undo)) // what was there before the typing comes back anyway
        follow_ports(x, old, present);
    // With A and B before, A, B and C in the record and A and D now, the result is A, C and D: B
    // was removed since, C belongs to the record alone, and D was drawn since.
    for (const auto& [each, record] : old)
        if (was.contains(each) && !now.contains(each))
            changed = true;
        else
            all.add_copies(1, record);
    // A cord that was there before but isn't in the record is left out, since the record lacked it
    // already.
    for (const auto& [each, record] : now)
        if (!was.contains(each) && !old.contains(each)) {
            all.add_copies(1, record);
            changed = true;
        }
    invocation* const renewed = changed ? all.send_to(x, "newlines"_sym) : nullptr;
    if (!renewed)
        return;
    renewed->withbefore = true;
    if (cords) {
        // Swapping keeps the existing call at its place in the list and lets the new one take the
        // old atoms with it when freed. The map of old cords must not be read after this.
        std::swap(cords->count, renewed->count);
        std::swap(cords->atoms, renewed->atoms);
        object_free(renewed);
    } else {
        // Right behind the boxes, because cords can only be made once their boxes are there, and
        // because the next search looks for them at this place.
        linklist_insertindex(records, renewed, linklist_objptr2index(records, boxes->thing) + 1);
    }
}

void follow_changes(jpatchercontroller* x, const BoxesWithCords& was, const BoxesWithCords& now) {
    const undoable_command* const step = undomanager_currentcommand(x->undo);
    if (step->kind != "typing"_sym) // what others have changed is known to their steps
        return;
    // The list being run: the undo list while undoing, otherwise the do list.
    _linklist* const records = undomanager_insideundo(x->undo) ? step->undo_list : step->do_list;
    const linklistelem* e = records->head;
    // Calls before the running one are passed over, so a match there isn't taken. If the running
    // call isn't in this list, nothing is changed.
    while (e && e->thing != invocation_running())
        e = e->next;
    while (e && !make_the_same((const invocation*)e->thing, now.boxes))
        e = e->next;
    if (!e)
        return;
    const Making making(x->patcher); // whose prototypes say what is usual
    BoxRecords before = records_of(was.boxes), present = records_of(now.boxes);
    for (const auto& [id, record] : records_of((const invocation*)e->thing))
        follow(record, before[id], present[id]);
    follow_cords(x, records, e, cords_in(was.cords), now.cords);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
