// Undo and redo of packing and unpacking. The boxes inside a subpatcher and those outside of it are
// the same ones: they cross as they are now, with all that came since they were packed or unpacked.
// What was built inside meanwhile comes out, too, and is a part of the step from then on.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/passage.h"
#include "patcher/boxes/restoring.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/boxrecords.h"
#include "patcher/editing/editorlog.h"
#include "patcher/editing/encapsulation.h"
#include "patcher/editing/newobjects.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/dictionary_files.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/jpatchline.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/style.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <utility>

// --- What the step knows
//
// "takeout" {} holder x y inside outside inside outside..., before the boxes come out of the
// holder; "putin" with the same arguments before they go into it; "endcrossing" once all are made.
//
// The dictionary of "takeout" holds what boxes had outside before something else came out of the
// subpatcher, by their ids. Earlier steps know nothing of that: whoever undoes and redoes them,
// too, has the old values there again, which are no change.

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
    std::vector<atom> more;    // the ids of those that the step didn't know,
    std::vector<Record> made;  // and their records
    std::vector<Record> cords; // as they lie now, with the new ids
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

// The first such message behind the one with which the boxes cross. With null that one itself.
static invocation* find(const _linklist* list, symbol* crossing, const symbol* holder,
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

static void append(invocation* to, Arguments&& more) {
    if (!to)
        return;
    Arguments all;
    all.add_copies(to->count, to->atoms).add_all(std::move(more));
    invocation* const longer = all.send_to(nullptr, nullptr);
    if (!longer)
        return;
    std::swap(to->count, longer->count);
    std::swap(to->atoms, longer->atoms);
    object_free(longer);
}

// --- Records of boxes

static Record present_record(_jbox* box) {
    Record record(new_record());
    if (record)
        object_method(box, "appendtodictionary"_sym, record.get());
    return record;
}

static symbol* id_in(_dictionary* box) {
    symbol* id = nullptr;
    return box && !dictionary_getsym(box, "id"_sym, &id) ? id : nullptr;
}

// Whether the steps on the other side may have set it, whatever took the place of the box since.
static bool is_setting(_jbox* box, _dictionary* made, symbol* key) {
    if (key == "patcher"_sym || key == "zubclass"_sym || !object_attr_get(box, key))
        return false; // what is in it, and around it
    symbol* before = nullptr;
    dictionary_getsym(made, "zubclass"_sym, &before);
    zubclass* const c = before ? class_findbyname("box"_sym, before) : nullptr;
    return !c || c == object_class(&box->header) || class_attr_get(c, key);
}

// The record from which the box is made on the other side takes what has changed since it was
// `made` here. Its place, its size and its looks are those that the steps on that side know.
template <class Changed>
static void renew(_dictionary* record, _jbox* box, _dictionary* made, Changed changed) {
    const Restoring restoring;
    const Record now = present_record(box);
    if (!now)
        return;
    std::set<symbol*> keys;
    for (_dictionary* const each : {now.get(), made, record})
        for (symbol* const key : keys_of(each))
            if (!is_setting(box, made, key))
                keys.insert(key);
    for (symbol* const key : {"id"_sym, "orderbefore"_sym, "orderfront"_sym, "unfitted"_sym,
                              "linecount"_sym, "presentation_linecount"_sym})
        keys.erase(key);
    for (symbol* const key : keys)
        if (key == "progress"_sym || changed(now.get(), key))
            copy_entry(now.get(), record, key);
}

// What a box had outside before something else came out: {"keys": [...], "had": {...}}.
namespace {
class Before {
public:
    Before(_dictionary* all, symbol* id) : all(all), d(dictionary_in(all, id)), id(id) {
        long count = 0;
        atom* atoms = nullptr;
        if (d && !dictionary_getatoms(d, "keys"_sym, &count, &atoms))
            for (long i = 0; i < count; ++i)
                keys.insert(atom_getsym(atoms + i));
    }
    bool has(symbol* key) const { return keys.contains(key); }
    bool had(_dictionary* now, symbol* key) const {
        return has(key) && is_sameentry(now, dictionary_in(d, "had"_sym), key);
    }
    void keep(_dictionary* record, symbol* key) {
        if (!d) {
            add_record(all, id, d = new_record());
            add_record(d, "had"_sym, new_record());
        }
        copy_entry(record, dictionary_in(d, "had"_sym), key);
        keys.insert(key);
        std::vector<atom> atoms;
        for (symbol* const each : keys)
            atom_setsym(&atoms.emplace_back(), each);
        dictionary_appendatoms(d, "keys"_sym, (long)atoms.size(), atoms.data());
    }

private:
    _dictionary *const all, *d;
    symbol* const id;
    std::set<symbol*> keys;
};
} // namespace

// The records of boxes in the patcher of another one, by their ids.
static BoxRecords records_inside(const invocation* made, symbol* holder) {
    BoxRecords all;
    for (_dictionary* const each :
         records_in(dictionary_in(records_of(made)[holder], "patcher"_sym), "boxes"_sym, "box"_sym))
        all[id_in(each)] = each;
    return all;
}

// --- Out of the subpatcher

static Record new_record_for(_jbox* box, symbol* id, const _pt& by) {
    Record record = present_record(box);
    const _rect& r = box->patching_rect;
    const _rect rect{r.x + by.x, r.y + by.y, r.width, r.height};
    dictionary_appendsym(record.get(), "id"_sym, id);
    dictionary_appendtrect(record.get(), "patching_rect"_sym, &rect);
    dictionary_appendlong(record.get(), "orderfront"_sym, 1);
    return wrapped("box"_sym, std::move(record));
}

// Earlier steps may know all other ones.
static symbol* new_id(const symbol* holder, const symbol* inside) {
    return gensym((std::string(holder->name) + "-" + inside->name).c_str());
}

// Boxes follow them by name.
static void take_styles(_jpatcher* to, _jpatcher* from) {
    const Record held(new_record());
    if (!held)
        return;
    jpatcher_boxstyles_appendtodictionary(from, held.get());
    for (_dictionary* const style : dictionaries_in(held.get(), "styles"_sym))
        style_mergetopatcher(to, style, nullptr);
}

static long takeout(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (!is_replaying(x) || count < 4 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    begin(x, true, count, atoms);
    Crossing& c = *s_crossing;
    undoable_command* const step = running(x);
    _jbox* const box = jpatcher_getboxfromid(x->patcher, c.holder);
    _jpatcher* const inner = packed_patcher(box);
    invocation* const made =
        step ? find(list_of(x, step, false), message, c.holder, "newobjects"_sym) : nullptr;
    if (!step || !inner || (!made && !c.ids.empty()))
        return KERR_NONE;
    x->contentschanged |= jpatcher_getdirty(inner) != 0; // whose edits are its own from now on
    BoxRecords before = records_inside(
        find(list_of(x, step, true), "putin"_sym, c.holder, "newobjects"_sym), c.holder);
    BoxRecords records = records_of(made);
    auto* const kept = (_dictionary*)atoms->value.as_obj;
    dictionary_appendlong(kept, "last"_sym, 1);
    const std::vector<_jbox*> boxes = packed_boxes(inner, c.ids);
    BoxIds all = c.ids;
    for (_jbox* const each : boxes) {
        symbol*& id = all[each->id];
        if (!id)
            id = new_id(c.holder, each->id);
        c.present.insert(id);
        if (_dictionary* const record = records[id]) {
            _dictionary* const inside = before[each->id];
            Before outside(kept, id);
            renew(record, each, inside, [&](_dictionary* now, symbol* key) {
                if (outside.has(key))
                    return true;
                if (!inside || is_sameentry(now, inside, key))
                    return false;
                outside.keep(record, key);
                return true;
            });
        } else if (made && !c.ids.contains(each->id)) {
            c.made.push_back(new_record_for(each, id, c.by));
            atom_setsym(&c.more.emplace_back(), each->id);
            atom_setsym(&c.more.emplace_back(), id);
        }
    }
    if (!c.made.empty())
        take_styles(x->patcher, inner);
    c.ids = all;
    c.cords = cords_among(inner, all);
    for (Record& each : cords_through(x, box, all))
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

void crossing_fallsbehind(const undoable_command* step) {
    for (const linklistelem* e = step ? step->undo_list->head : nullptr; e; e = e->next)
        if (const auto* const each = (const invocation*)e->thing;
            each->message == "takeout"_sym && atomisdictionary(each->atoms))
            forget_entries((_dictionary*)each->atoms->value.as_obj, {"last"_sym});
}

static long putin(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    if (!is_replaying(x) || count < 4 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    begin(x, false, count, atoms);
    Crossing& c = *s_crossing;
    undoable_command* const step = running(x);
    const invocation* const made =
        step ? find(list_of(x, step, false), message, c.holder, "newobjects"_sym) : nullptr;
    BoxRecords before = records_of(
        step ? find(list_of(x, step, true), "takeout"_sym, c.holder, "newobjects"_sym) : nullptr);
    const invocation* const out =
        step ? find(list_of(x, step, true), "takeout"_sym, c.holder, nullptr) : nullptr;
    auto* const kept = out ? (_dictionary*)out->atoms->value.as_obj : nullptr;
    const bool last = dictionary_hasentry(kept, "last"_sym); // no earlier step was undone, too
    for (const auto& [inside, record] : records_inside(made, c.holder)) {
        const auto known = c.ids.find(inside);
        _jbox* const box =
            known == c.ids.end() ? nullptr : jpatcher_getboxfromid(x->patcher, known->second);
        if (!box)
            continue;
        _dictionary* const outside = before[box->id];
        const Before earlier(kept, box->id);
        renew(record, box, outside, [&](_dictionary* now, symbol* key) {
            const bool own = key == "patcher"_sym; // no step out here changes what is in there
            return outside && !is_sameentry(now, outside, key) &&
                   (last || own || !earlier.had(now, key));
        });
        c.present.insert(inside);
    }
    if (made)
        c.cords = cords_among(x->patcher, turned(c.ids));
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

static void make_more(const Crossing& c) {
    for (const Record& each : c.made) {
        atom argument;
        atom_setobj(&argument, each.get());
        jpatcher_newobject(c.x->patcher, "newobject"_sym, 1, &argument, nullptr);
    }
}

// Both directions know the new boxes from now on.
static void add_to_step(const Crossing& c, undoable_command* step) {
    const long count = (long)c.more.size();
    _linklist *const here = list_of(c.x, step, false), *const there = list_of(c.x, step, true);
    const auto ids = [&] { return Arguments().add_copies(count, c.more.data()); };
    append(find(here, "takeout"_sym, c.holder, nullptr), ids());
    append(find(there, "putin"_sym, c.holder, nullptr), ids());
    std::vector<atom> boxes;
    for (size_t i = 1; i < c.more.size(); i += 2)
        boxes.push_back(c.more[i]);
    append(find(here, "takeout"_sym, c.holder, "newobjects"_sym),
           describe_records(c.x, (long)boxes.size(), boxes.data()));
    append(find(there, "putin"_sym, c.holder, "removeobjects"_sym),
           Arguments().add_monikers(c.x, (long)boxes.size(), boxes.data()));
}

static long endcrossing(jpatchercontroller* x, symbol*, long, atom*) {
    const std::unique_ptr<Crossing> ended = std::move(s_crossing);
    undoable_command* const step = running(x);
    if (!ended || ended->x != x || !step || ended->present.empty())
        return KERR_NONE;
    _jpatcher* const patcher =
        ended->out ? x->patcher : packed_patcher(jpatcher_getboxfromid(x->patcher, ended->holder));
    make_more(*ended);
    if (patcher)
        renew_cords(*ended, patcher);
    if (!ended->more.empty())
        add_to_step(*ended, step);
    return KERR_NONE;
}

const editmessage repacking_edits[] = {
    {"takeout", takeout}, {"putin", putin}, {"endcrossing", endcrossing}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
