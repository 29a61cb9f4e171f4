// Edits of patch cords: making and removing them, their corners, and "Straighten Cords", which
// moves boxes so that their cords run straight down.

#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/routing.h"
#include "patcher/editing/corners.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jpatchline.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

static jpatchercontroller* self(void* controller) {
    return (jpatchercontroller*)controller;
}

// Null for an atom that isn't an object, for an object that can't be found and for one of another
// class. Callers pass over null, so mixed selections may be handed in.
static _jpatchline* line_from(const jpatchercontroller* x, const atom* a) {
    void* const object = a->type == ATYPE_OBJ ? object_from_atom(x, a) : nullptr;
    return object && object_classname(object) == "jpatchline"_sym ? (_jpatchline*)object : nullptr;
}

// The object at the start may react to its connections.
static void tell_outlet(const _jpatchline* line) {
    // A loose cord may have no box at its start, and then there is no outlet to tell.
    if (line->box1)
        outlet_notify(jbox_getoutlet(line->box1, line->outletnum));
}

// Turns cords into records from which "newlines" can make them again, with the names of their
// ports added where the record has a "patchline". If they can't be converted, the result is empty.
Arguments describe_lines(const jpatchercontroller* x, long count, const atom* lines) {
    Arguments records;
    atom* dictionaries = nullptr;
    if (count > 0 && !jpatcher_linestodictionaries(x->patcher, count, lines, &dictionaries)) {
        for (long i = 0; i < count; ++i) {
            const _jpatchline* const line = line_from(x, lines + i);
            _dictionary* const record = dictionary_in(dictionaries + i, "patchline"_sym);
            if (line && record)
                jpatchline_nameports(line, record);
            // Each dictionary passes to the arguments here, which is why only the array is freed
            // below.
            records.add_owned(atom_getobj(dictionaries + i));
        }
        sysmem_freeptr(dictionaries);
    }
    return records;
}

// --- Making and removing

// Undo or redo may find a cord that it would make: a script has drawn it since, or undo inside a
// box has brought it back. The other direction leaves it there.

static symbol* there_already() {
    return "##there##"_sym;
}

// Does anything only while undo or redo runs. It notes its finding in the record itself, which
// stays in the undo step, so that found_cords can read it when the step is played the other way.
static bool finds_cord(const jpatchercontroller* x, const atom* record) {
    if (!undomanager_currentcommand(x->undo) || !atomisdictionary(record) ||
        invocation_running()->withbefore) // new boxes have none
        return false;
    auto* const d = (_dictionary*)record->value.as_obj;
    const _jpatchline* const line = present_cord(x, record);
    // A disabled cord doesn't count as found, nor does a record that asks for a disabled one:
    // there the cord has to be made as recorded.
    const bool found = line && line->connected && !line->disabled &&
                       !dictionary_hasentry(dictionary_in(record, "patchline"_sym), "disabled"_sym);
    // Undo and redo may pass here many times with the same record, so a mark from an earlier round
    // is taken off when the cord isn't there this time.
    if (found)
        dictionary_appendlong(d, there_already(), 1);
    else if (dictionary_hasentry(d, there_already()))
        dictionary_deleteentry(d, there_already());
    return found;
}

static std::unordered_set<_jpatchline*> found_cords(const jpatchercontroller* x) {
    std::unordered_set<_jpatchline*> all;
    const undoable_command* const step = undomanager_currentcommand(x->undo);
    if (!step)
        return all;
    // Looks at the opposite list: what undo is about to remove was made by the do list, and what
    // redo removes was made by the undo list.
    const _linklist* const made = undomanager_insideundo(x->undo) ? step->do_list : step->undo_list;
    for (const linklistelem* e = made->head; e; e = e->next)
        if (const auto* const each = (const invocation*)e->thing; each->message == "newlines"_sym)
            for (long i = 0; i < each->count; ++i)
                if (atomisdictionary(each->atoms + i) &&
                    dictionary_hasentry((_dictionary*)each->atoms[i].value.as_obj, there_already()))
                    all.insert(present_cord(x, each->atoms + i));
    // May contain null for a marked record whose cord is gone. That does no harm, because
    // removelines tests its line before it asks the set.
    return all;
}

// Makes what it can.
static long newlines(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    // The same code serves new edits, undo and redo. In the last two, cords that exist already are
    // left alone and those whose ports are missing are put aside to wait.
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           count > 1 ? "insertlines"_sym : "insertline"_sym);
    std::vector<atom> made;
    // Brackets the whole loop, so that many new cords are sorted together at the end.
    jpatchline_beginsort();
    for (long i = 0; i < count; ++i) {
        if (finds_cord(x, atoms + i) || keeps_waiting(atoms + i))
            continue;
        atom line;
        jpatcher_newpatchline(x->patcher, "newpatchline"_sym, 1, atoms + i, &line);
        // No object means that the cord couldn't be made. A replayed one that merely lacks a port
        // is kept for later, and any other is dropped without an error.
        if (atom_getobj(&line))
            made.push_back(line);
        else if (undomanager_currentcommand(x->undo) && lacks_port(x, atoms + i))
            let_wait(x, atoms + i);
    }
    jpatchline_endsort();
    // The outlets hear of their cords only after all of them exist, so an object that reacts sees
    // the finished state.
    for (const atom& line : made) {
        tell_outlet((_jpatchline*)line.value.as_obj);
        select_touched(x, line.value.as_obj);
    }
    const long size = long(made.size());
    if (step && size) {
        // Undo needs only to find the cords, so monikers do. Redo has to build them again after
        // they are gone, so it gets full records.
        append_undo(x, "removelines"_sym, Arguments().add_monikers(x, size, made.data()));
        append_do(x, message, describe_lines(x, size, made.data()));
    }
    return KERR_NONE;
}

namespace {
// Names a cord without pointing to it: two box ids and two port numbers are enough for
// jpatcher_getpatchline to find it again.
struct cordends {
    symbol* from; // null where the cord is loose, as is `to`
    long outlet;
    symbol* to;
    long inlet;
};
} // namespace

static long removelines(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           count > 1 ? "removelines"_sym : "removeline"_sym);
    std::vector<atom> lines;
    // Starting with the found cords does two jobs with one test: insert() fails for a cord that
    // undo or redo should leave there, and also for one that is listed twice.
    std::unordered_set<_jpatchline*> known = found_cords(x);
    for (long i = 0; i < count; ++i)
        if (_jpatchline* const line = line_from(x, atoms + i); line && known.insert(line).second)
            lines.push_back(object_value(line));
        else if (!line && undomanager_currentcommand(x->undo))
            forget_waitingcord(x, atoms + i);
    const long size = long(lines.size());
    // Recorded before the removal, since describe_lines reads the living cords. It is the mirror
    // image of what newlines records.
    if (step && size) {
        append_do(x, message, Arguments().add_monikers(x, size, lines.data()));
        append_undo(x, "newlines"_sym, describe_lines(x, size, lines.data()));
    }
    // By their ends: an object that hears of its outlet may take others along.
    const auto id_of = [](const _jbox* box) { return box ? box->id : nullptr; };
    std::vector<cordends> all;
    for (const atom& each : lines) {
        const auto* const line = (const _jpatchline*)each.value.as_obj;
        all.push_back({id_of(line->box1), line->outletnum, id_of(line->box2), line->inletnum});
    }
    for (const cordends& each : all) {
        _jbox* const from = each.from ? jpatcher_getboxfromid(x->patcher, each.from) : nullptr;
        _jbox* const to = each.to ? jpatcher_getboxfromid(x->patcher, each.to) : nullptr;
        // With both boxes gone there is nothing left to search by, and the cord has gone with
        // them.
        if (!from && !to)
            continue;
        _jpatchline* const line =
            jpatcher_getpatchline(x->patcher, from, each.outlet, to, each.inlet);
        if (!line)
            continue;
        forget_cord(x, line);
        object_free(line);
        // Told after the cord is freed, so that the object finds its outlet without it. It may
        // remove further cords in response, which is why the loop looks each one up afresh.
        if (from)
            outlet_notify(jbox_getoutlet(from, each.outlet));
    }
    return KERR_NONE;
}

long jpatchercontroller_removelines(void* controller, long count, const atom* lines) {
    return removelines(self(controller), "removelines"_sym, count, (atom*)lines);
}

// Recorded as "newlines", whatever message made the cord, so that redo builds it from its record
// and needs no loose cord to complete.
static void record_new_line(jpatchercontroller* x, _jpatchline* line) {
    const atom a = object_value(line);
    append_do(x, "newlines"_sym, describe_lines(x, 1, &a));
    append_undo(x, "removelines"_sym, Arguments().add_moniker(x, line));
}

static long completeconnection(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    // Expects a cord, a box and a port number, and refuses anything else before a transaction is
    // opened.
    if (count < 3 || atoms[0].type != ATYPE_OBJ || atoms[1].type != ATYPE_OBJ ||
        atoms[2].type != ATYPE_LONG)
        return KERR_GENERIC;
    _jpatchline* const line = line_from(x, atoms);
    _jbox* const box = jpatcher_boxfromatom(x->patcher, atoms + 1);
    if (!line || !box)
        return KERR_GENERIC;
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "connect"_sym);
    // The cord connects itself: the message is passed on to it with the box and the port. Zero
    // means success, and only then is the step recorded and the outlet told.
    const long result = (long)object_method(line, message, box, atoms[2].value.as_long);
    if (!result && step)
        record_new_line(x, line);
    if (!result)
        tell_outlet(line);
    return result;
}

long jpatchercontroller_completeconnection(void* controller, void* line, void* box, long port) {
    atom atoms[3];
    atom_setobj(atoms, line);
    atom_setobj(atoms + 1, box);
    atom_setlong(atoms + 2, port);
    return completeconnection(self(controller), "completeconnection"_sym, 3, atoms);
}

long jpatchercontroller_connectobjects(void* controller, void* from, long outlet, void* to,
                                       long inlet, symbol* name) {
    jpatchercontroller* const x = self(controller);
    // What stands in for a missing object would make the port, and keep it.
    if (outlet >= jbox_numoutlets((_jbox*)from) || inlet >= jbox_numinlets((_jbox*)to))
        return KERR_NONE;
    const Transaction step(x, jpatchercontroller_begintransaction_localized,
                           name ? name : "insertobject"_sym);
    _jpatchline* const line =
        jpatcher_doconnectobj(x->patcher, (_jbox*)from, outlet, (_jbox*)to, inlet);
    if (line && step)
        record_new_line(x, line);
    if (line)
        tell_outlet(line);
    return KERR_NONE;
}

// Carries a watchpoint over to another cord. Where both id and flags are zero there is none, and
// nothing is set.
void pass_watchpoint(void* controller, _jpatchline* to, long id, long flags) {
    if (!to || !(id || flags))
        return;
    atom line, values[2];
    atom_setobj(&line, to);
    atom_setlong(values, id);
    atom_setlong(values + 1, flags);
    jpatchercontroller_setattr(controller, 1, &line, "wiretap_info"_sym, -1, 2, values);
}

// --- Corners

// A transaction records all corners that changed in it, so there is nothing to do but to ask for
// it.
long jpatchercontroller_savelinemidpoints(void* controller, long, long, const atom*) {
    jpatchercontroller* const x = self(controller);
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "movelines"_sym);
    if (step && x->corners)
        x->corners->want();
    return KERR_NONE;
}

// Records the corners of cords before and after a change, in one step.
class RecordedCorners {
public:
    // Without `record` the controller stays null, which turns both constructor and destructor into
    // nothing. So callers can declare one in any case and pass their flag on.
    RecordedCorners(jpatchercontroller* x, bool record) : controller(record ? x : nullptr) {
        if (controller) {
            // The wrapper has to be open before the corners are asked for, so that the request
            // falls inside it and lasts until the destructor closes it.
            jpatchercontroller_wrapper_begin(x, "movelines"_sym);
            jpatchercontroller_savelinemidpoints(x, 0, 0, nullptr);
        }
    }
    ~RecordedCorners() {
        if (controller)
            jpatchercontroller_wrapper_end(controller, 0);
    }
    RecordedCorners(const RecordedCorners&) = delete;

private:
    jpatchercontroller* controller;
};

// "alignlines" and "route": what comes out is recorded.
static long alignlines(jpatchercontroller* x, symbol*, long count, atom* atoms) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, "lineup"_sym);
    // Declared after the transaction and therefore destroyed before it, so the recorded corners
    // end up inside the step.
    const RecordedCorners corners(x, true);
    for (long i = 0; i < count; ++i)
        if (_jpatchline* const line = line_from(x, atoms + i))
            jpatchline_lineup(line);
    return KERR_NONE;
}

static long route(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    const Transaction step(x, jpatchercontroller_begintransaction_command, message);
    const RecordedCorners corners(x, true);
    // Gathered first because the cords are routed together in one call, not one after the other.
    std::vector<_jpatchline*> lines;
    for (long i = 0; i < count; ++i)
        if (_jpatchline* const line = line_from(x, atoms + i))
            lines.push_back(line);
    jpatchline_routeall((long)lines.size(), lines.data());
    return KERR_NONE;
}

// With `record` at zero the corners move but no step is made.
long jpatchercontroller_movelines(void* controller, long record, long count, const atom* lines,
                                  double dx, double dy) {
    jpatchercontroller* const x = self(controller);
    const RecordedCorners corners(x, record);
    for (long i = 0; i < count; ++i)
        if (_jpatchline* const line = line_from(x, lines + i))
            jpatchline_offsetmidpoints(line, dx, dy);
    return KERR_NONE;
}

long jpatchercontroller_movesegment(void* controller, void* line, long record, long segment,
                                    double x, double y) {
    const RecordedCorners corners(self(controller), record);
    // The result starts out empty, so the value returned is defined even if the cord doesn't fill
    // it in.
    atom atoms[3], result{};
    atom_setlong(atoms, segment);
    atom_setfloat(atoms + 1, x);
    atom_setfloat(atoms + 2, y);
    object_method_typed(line, "movesegment"_sym, 3, atoms, &result);
    return atom_getlong(&result);
}

long jpatchercontroller_removesegment(void* controller, void* line, long segment) {
    jpatchercontroller* const x = self(controller);
    if (!x || !line)
        return KERR_GENERIC;
    // Opens the transaction first, so that the change of corners becomes part of the step named
    // "removesegment".
    const Transaction step(x, jpatchercontroller_begintransaction_localized, "removesegment"_sym);
    const RecordedCorners corners(x, true);
    jpatchline_removesegment((_jpatchline*)line, segment);
    return KERR_NONE;
}

// --- Straight down

// Where a port's middle lies in the patcher.
static double middle_of(_jbox* box, long port, bool isoutlet) {
    // The port's place is relative to its box. For a box at 100 and a port at 10 that is 8 wide,
    // the middle is 100 + 10 + 4 = 114.
    _rect place{};
    jbox_ioplacement(box, nullptr, port, &place, nullptr, isoutlet);
    return box->patching_rect.x + place.x + place.width / 2;
}

static void shift(jpatchercontroller* x, _jbox* box, double dx) {
    atom a;
    atom_setobj(&a, box);
    // Works on a copy, so that the box itself changes through the controller, which records the
    // old and new place for undo.
    _rect rect = box->patching_rect;
    rect.x += dx;
    jpatchercontroller_setboxrect(x, SETBOXRECT_RECORD, &a, "patching_rect"_sym, &rect);
}

// Goes through the cords between the given boxes one by one. A cord into the first inlet moves the
// lower box under the upper one. A cord into another inlet moves the upper box, provided it leaves
// from the first outlet. The order of the cords matters, as a box that served as a fixed point is
// not moved later.
long jpatchercontroller_alignconnections_imp(void* controller, long boxcount, const atom* boxes) {
    jpatchercontroller* const x = self(controller);
    _jpatcher* const patcher = x->patcher;
    long count = 0;
    atom* lines = nullptr;
    const long result = jpatcher_getfullyconnectedlines(patcher, boxcount, boxes, &count, &lines);
    // Begun at the first cord that qualifies, so that without one no transaction is opened at all.
    std::optional<Transaction> step;
    // Borrows a mark on the boxes for this run. It has to be cleared before use and given back
    // with the pop below.
    jpatcher_box_pushtemp(patcher);
    jpatcher_box_cleartemp(patcher);
    // A box at which another was lined up stays where it is.
    const auto stays = [patcher](const _jbox* box) {
        return (box->marks & uint64_t(patcher->tempmark)) != 0;
    };
    // Nor does one go onto another with a cord to the same box.
    std::unordered_map<const _jbox*, std::vector<const _jbox*>> connected;
    // Entered in both directions, so that connected[box] lists the neighbours above and below.
    for (long i = 0; i < count; ++i) {
        const auto* const line = (const _jpatchline*)atom_getobj(lines + i);
        connected[line->box1].push_back(line->box2);
        connected[line->box2].push_back(line->box1);
    }
    const auto line_up = [&](_jbox* box, const _jbox* at, double dx) {
        if (std::abs(dx) < 0.001)
            return; // its cord is straight: there would be nothing to undo
        const _rect r = box->patching_rect;
        const std::vector<const _jbox*>& others = connected[at];
        // Refuses a move that would newly cover a neighbour at the same height. Say a box at 100,
        // 50 wide, should move by 30, and a neighbour spans 160 to 200: at 130 it would reach to
        // 180 and overlap, at 100 it ends at 150 and doesn't, so it stays. An overlap that exists
        // already is no obstacle.
        if (std::none_of(others.begin(), others.end(), [&](const _jbox* other) {
                const _rect& o = other->patching_rect;
                const auto covers = [&](double x) {
                    return x < o.x + o.width && o.x < x + r.width;
                };
                return other != box && r.y < o.y + o.height && o.y < r.y + r.height &&
                       covers(r.x + dx) && !covers(r.x);
            }))
            shift(x, box, dx);
    };
    for (long i = 0; i < count; ++i) {
        const auto* const line = (const _jpatchline*)atom_getobj(lines + i);
        // Both ports lie beyond the first, so neither rule below says which box should follow the
        // other.
        if (line->outletnum && line->inletnum)
            continue;
        _jbox *const above = line->box1, *const below = line->box2;
        const _rect &a = above->patching_rect, &b = below->patching_rect;
        // Tests whether the heights overlap. A box from 100 to 120 and one starting at 110 are
        // skipped, but one starting at exactly 120 counts as below.
        if (a.y < b.y + b.height && b.y < a.y + a.height)
            continue; // side by side: one would cover the other
        // How far the lower box has to go to the right. With the outlet at 114 and the inlet at
        // 104 it is 10: the lower box moves by 10, or the upper one by -10.
        const double delta =
            middle_of(above, line->outletnum, true) - middle_of(below, line->inletnum, false);
        if (!step)
            step.emplace(x, jpatchercontroller_begintransaction_command, "lineupconnections"_sym);
        // The fixed end is marked even if line_up then decides against moving, so later cords
        // can't pull it away. A box that was only moved has no mark and may move again.
        if (line->inletnum && !stays(above)) {
            jpatcher_box_settemp(patcher, below, 1);
            line_up(above, below, -delta);
        } else if (!line->inletnum && !stays(below)) {
            jpatcher_box_settemp(patcher, above, 1);
            line_up(below, above, delta);
        }
    }
    jpatcher_box_poptemp(patcher);
    sysmem_freeptr(lines);
    return result;
}

// Undo and redo replay these same names: newlines and removelines record each other, and
// found_cords searches the steps for "newlines". A name changed here has to change there too.
const editmessage line_edits[] = {
    {"newlines", newlines},
    {"removelines", removelines},
    {"completeconnection", completeconnection},
    {"alignlines", alignlines},
    {"route", route},
    {},
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
