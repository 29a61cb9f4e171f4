// Undo and redo of packing and unpacking. The boxes inside a subpatcher and those outside of it are
// the same ones: they cross as they are now, with all that came since they were packed or unpacked.
// What was built inside meanwhile comes out, too, and is a part of the step from then on.

#include "patcher/editing/repacking.h"

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/defaults/defaults.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/presets/preset.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <memory>
#include <set>
#include <utility>

// --- What the step knows
//
// "takeout" {} holder x y inside outside inside outside..., before the boxes come out of the
// holder; "putin" with the same arguments before they go into it; "endcrossing" once all are made.
// The record was used by earlier versions, whose logs are read.

static Arguments describe(symbol* holder, const _pt& by, const BoxIds& ids) {
    Arguments arguments = Arguments().add_owned(new_record()).add(holder).add(by.x).add(by.y);
    for (const auto& [inside, outside] : ids)
        arguments.add(inside).add(outside);
    return arguments;
}

RecordedCrossing::RecordedCrossing(jpatchercontroller* x, bool out, symbol* holder,
                                   const BoxIds& ids, _pt by)
    : x(x), out(out), holder(holder), ids(ids), by(by) {
    append_do(x, out ? "takeout"_sym : "putin"_sym, describe(holder, by, ids));
    append_undo(x, "endcrossing"_sym, {});
    if (!out)
        presets_pack(x->patcher, holder, ids);
}

RecordedCrossing::~RecordedCrossing() {
    append_do(x, "endcrossing"_sym, {});
    append_undo(x, out ? "putin"_sym : "takeout"_sym, describe(holder, by, ids));
}

namespace {

// From "takeout" or "putin" to "endcrossing".
struct Crossing {
    jpatchercontroller* x = nullptr;
    symbol* holder = nullptr;
    bool out = false;
    _pt by{};
    BoxIds ids;
    std::set<symbol*> present; // those that came, by their new ids
    std::vector<Record> cords; // as they lie now, with the new ids
    StyleConflicts styles;
    Passage quiet{Road::across};
};

} // namespace

static std::unique_ptr<Crossing> s_crossing;

void crossing_ends() {
    s_crossing.reset();
}

static void begin(jpatchercontroller* x, bool out, long count, const atom* atoms) {
    s_crossing.reset();
    s_crossing = std::make_unique<Crossing>();
    s_crossing->x = x;
    s_crossing->holder = atom_getsym(atoms + 1);
    s_crossing->out = out;
    s_crossing->by = {atom_getfloat(atoms + 2), atom_getfloat(atoms + 3)};
    for (long i = 4; i + 1 < count; i += 2)
        s_crossing->ids[atom_getsym(atoms + i)] = atom_getsym(atoms + i + 1);
}

// --- The running step

static undoable_command* running(const jpatchercontroller* x) {
    return editorlog_tellsboxes() ? nullptr : undomanager_currentcommand(x->undo);
}

static _linklist* list_of(const jpatchercontroller* x, undoable_command* step, bool other) {
    return (undomanager_insideundo(x->undo) != 0) != other ? step->undo_list : step->do_list;
}

invocation* find_behind(const _linklist* list, symbol* crossing, const symbol* holder,
                        symbol* message) {
    bool found = false;
    for (const linklistelem* e = list->head; e; e = e->next) {
        auto* const each = (invocation*)e->thing;
        if (found && each->message == message)
            return each;
        if (each->message == crossing && each->count > 3 &&
            atom_getsym(each->atoms + 1) == holder) {
            if (!message)
                return each;
            found = true;
        }
    }
    return nullptr;
}

// --- Records of boxes

Record present_record(_jbox* box) {
    Record record(new_record());
    if (record)
        object_method(box, "appendtodictionary"_sym, record.get());
    return record;
}

static symbol* id_in(_dictionary* box) {
    symbol* id = nullptr;
    return box && !dictionary_getsym(box, "id"_sym, &id) ? id : nullptr;
}

bool is_setting(_jbox* box, _dictionary* made, symbol* key) {
    if (key == "saved_attribute_attributes"_sym) // of its parameters
        return true;
    if (key == "patcher"_sym || key == "zubclass"_sym || !object_attr_get(box, key))
        return false; // what is in it, and around it
    symbol* before = nullptr;
    dictionary_getsym(made, "zubclass"_sym, &before);
    zubclass* const c = before ? class_findbyname("box"_sym, before) : nullptr;
    return !c || c == object_class(&box->header) || class_attr_get(c, key);
}

// Messages that give a box another text give it room for that, too.
static void take_size(_dictionary* record, _dictionary* now) {
    for (symbol* const key : {"patching_rect"_sym, "presentation_rect"_sym}) {
        _rect there, here;
        if (dictionary_gettrect(record, key, &there) || dictionary_gettrect(now, key, &here))
            continue;
        const _rect rect{there.x, there.y, here.width, here.height};
        dictionary_appendtrect(record, key, &rect);
    }
}

static _dictionary* parameter_in(_dictionary* box) {
    return dictionary_in(dictionary_in(box, "saved_attribute_attributes"_sym), "valueof"_sym);
}

// Mappings and snapshots know a parameter by its name.
static void take_parametername(_dictionary* record, _dictionary* now) {
    symbol* const name = text_at(parameter_in(now), "parameter_longname"_sym);
    if (_dictionary* const there = parameter_in(record); there && *name->name)
        dictionary_appendsym(there, "parameter_longname"_sym, name);
}

// Settings choose what a "bpatcher" shows: a file, or what it holds itself. Its contents, ports and
// edits belong to that choice. Records may leave out what is as usual.
static bool shows_another(_jbox* box, _dictionary* record, _dictionary* now) {
    if (object_classname(box) != "bpatcher"_sym)
        return false;
    const Record usual(new_record());
    dictionary_copyunique_defaults(usual.get(), object_class(&box->header));
    const auto holder = [&](_dictionary* d, symbol* key) {
        return dictionary_hasentry(d, key) ? d : usual.get();
    };
    return !is_sameentry(holder(record, "embed"_sym), holder(now, "embed"_sym), "embed"_sym) ||
           !is_sameentry(holder(record, "name"_sym), holder(now, "name"_sym), "name"_sym);
}

bool is_sameobject(_dictionary* a, _dictionary* b) {
    return a && b && is_sameentry(a, b, "zubclass"_sym) && is_sameentry(a, b, "text"_sym);
}

// What the boxes in a subpatcher keep, and those in theirs.
static void take_innerprogress(_dictionary* record, _dictionary* now) {
    BoxRecords present;
    for (_dictionary* const each :
         records_in(dictionary_in(now, "patcher"_sym), "boxes"_sym, "box"_sym))
        present[id_in(each)] = each;
    for (_dictionary* const each :
         records_in(dictionary_in(record, "patcher"_sym), "boxes"_sym, "box"_sym))
        if (_dictionary* const known = present[id_in(each)]; is_sameobject(each, known)) {
            copy_entry(known, each, "progress"_sym);
            take_innerprogress(each, known);
        }
}

void renew(_dictionary* record, _jbox* box, _dictionary* made, const BoxIds& ids) {
    const Restoring restoring;
    const Record now = present_record(box);
    if (!now || !made || shows_another(box, record, now.get()))
        return;
    std::set<symbol*> keys;
    for (_dictionary* const each : {now.get(), made})
        for (symbol* const key : keys_of(each))
            if (!is_setting(box, made, key) && !is_sameentry(now.get(), made, key))
                keys.insert(key);
    for (symbol* const key : {"id"_sym, "orderbefore"_sym, "orderfront"_sym, "unfitted"_sym,
                              "linecount"_sym, "presentation_linecount"_sym})
        keys.erase(key);
    if (keys.contains("text"_sym))
        take_size(record, now.get());
    keys.insert("progress"_sym);
    preset_rename(now.get(), ids);
    for (symbol* const key : keys)
        copy_entry(now.get(), record, key);
    if (!keys.contains("patcher"_sym))
        take_innerprogress(record, now.get());
    take_parametername(record, now.get());
}

_dictionary* content_of(const invocation* made, symbol* holder) {
    return dictionary_in(records_of(made)[holder], "patcher"_sym);
}

static BoxRecords records_inside(const invocation* made, symbol* holder) {
    BoxRecords all;
    for (_dictionary* const each : records_in(content_of(made, holder), "boxes"_sym, "box"_sym))
        all[id_in(each)] = each;
    return all;
}

// --- Out of the subpatcher

static long takeout(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (!is_replaying(x) || count < 4 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    begin(x, true, count, atoms);
    Crossing& c = *s_crossing;
    undoable_command* const step = running(x);
    _jbox* const box = jpatcher_getboxfromid(x->patcher, c.holder);
    _jpatcher* const inner = packed_patcher(box);
    invocation* const made =
        step ? find_behind(list_of(x, step, false), message, c.holder, "newobjects"_sym) : nullptr;
    if (!step || !inner || (!made && !c.ids.empty()))
        return KERR_NONE;
    x->contentschanged |= jpatcher_getdirty(inner) != 0; // whose edits are its own from now on
    BoxRecords before = records_inside(
        find_behind(list_of(x, step, true), "putin"_sym, c.holder, "newobjects"_sym), c.holder);
    BoxRecords records = records_of(made);
    for (const auto& [inside, id] : c.ids)
        if (_jbox* const each = jpatcher_getboxfromid(inner, inside)) {
            c.present.insert(id);
            if (_dictionary* const record = records[id])
                renew(record, each, before[inside], c.ids);
        }
    c.cords = cords_among(inner, c.ids, c.by);
    for (Record& each : cords_through(x, box, c.ids))
        c.cords.push_back(std::move(each));
    return KERR_NONE;
}

// --- Into the subpatcher

static BoxIds turned(const BoxIds& ids) {
    BoxIds result;
    for (const auto& [inside, outside] : ids)
        result[outside] = inside;
    return result;
}

static long putin(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (!is_replaying(x) || count < 4 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    begin(x, false, count, atoms);
    Crossing& c = *s_crossing;
    presets_pack(x->patcher, c.holder, c.ids);
    undoable_command* const step = running(x);
    const invocation* const made =
        step ? find_behind(list_of(x, step, false), message, c.holder, "newobjects"_sym) : nullptr;
    BoxRecords before = records_of(
        step ? find_behind(list_of(x, step, true), "takeout"_sym, c.holder, "newobjects"_sym)
             : nullptr);
    const BoxIds outside = turned(c.ids);
    for (const auto& [inside, record] : records_inside(made, c.holder)) {
        const auto known = c.ids.find(inside);
        _jbox* const box =
            known == c.ids.end() ? nullptr : jpatcher_getboxfromid(x->patcher, known->second);
        if (!box)
            continue;
        renew(record, box, before[box->id], outside);
        c.present.insert(inside);
    }
    if (made)
        c.cords = cords_among(x->patcher, outside, {-c.by.x, -c.by.y});
    return KERR_NONE;
}

// --- Once all is made

// The recorded cords are there. Some came since, and among the boxes that crossed some went. A way
// out of the subpatcher that was closed inside is open again.
static void renew_cords(const Crossing& c, _jpatcher* patcher) {
    std::set<CordKey> wanted;
    for (const Record& each : c.cords)
        wanted.insert(key_of_cord(each.get()));
    for (_jpatchline* const line : lines_of(patcher))
        if (!wanted.erase({line->box1->id, line->outletnum, line->box2->id, line->inletnum}) &&
            c.present.contains(line->box1->id) && c.present.contains(line->box2->id))
            object_free(line);
    for (const Record& each : c.cords)
        if (wanted.contains(key_of_cord(each.get()))) {
            atom argument, made;
            atom_setobj(&argument, each.get());
            jpatcher_newpatchline(patcher, "newpatchline"_sym, 1, &argument, &made);
        }
}

// Undo inside the boxes may have taken a port away and may bring it back, before they went in or
// after that.
static void renew_waitingcords(_jpatcher* inner, _dictionary* content) {
    auto* const x = (jpatchercontroller*)inner->controller;
    for (_dictionary* const each : dictionaries_in(content, "lines"_sym)) {
        atom cord;
        atom_setobj(&cord, each);
        if (lacks_port(x, &cord) && !was_awaited(&cord)) // those wait since the content was read
            let_wait(x, &cord);
    }
    make_waitingcords(x);
}

static long endcrossing(jpatchercontroller* x, symbol*, long, atom*) {
    const std::unique_ptr<Crossing> ended = std::move(s_crossing);
    undoable_command* const step = running(x);
    if (!ended || ended->x != x)
        return KERR_NONE;
    _jpatcher* const patcher =
        ended->out ? x->patcher : packed_patcher(jpatcher_getboxfromid(x->patcher, ended->holder));
    if (patcher && !ended->out)
        reserve_idsaround(x, patcher);
    if (patcher && step && !ended->present.empty())
        renew_cords(*ended, patcher);
    if (patcher && step && !ended->out)
        renew_waitingcords(patcher, content_of(find_behind(list_of(x, step, false), "putin"_sym,
                                                           ended->holder, "newobjects"_sym),
                                               ended->holder));
    return KERR_NONE;
}

// --- With the edits that were made inside, and without

// Boxes take the place of the same ones as they were before, or as they are after that: what they
// keep stays.
static long exchange(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (!is_replaying(x) || count < 4)
        return KERR_GENERIC;
    begin(x, true, count, atoms);
    undoable_command* const step = running(x);
    if (!step)
        return KERR_NONE;
    symbol* const holder = s_crossing->holder;
    BoxRecords made =
        records_of(find_behind(list_of(x, step, true), message, holder, "newobjects"_sym));
    for (const auto& [id, record] :
         records_of(find_behind(list_of(x, step, false), message, holder, "newobjects"_sym))) {
        _jbox* const box = jpatcher_getboxfromid(x->patcher, id);
        _dictionary* const before = made[id];
        if (box && is_sameobject(record, before))
            renew(record, box, before, {});
    }
    return KERR_NONE;
}

const editmessage repacking_edits[] = {{"takeout", takeout},
                                       {"putin", putin},
                                       {"exchange", exchange},
                                       {"endcrossing", endcrossing},
                                       {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
