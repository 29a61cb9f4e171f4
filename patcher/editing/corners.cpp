/*
 * Records the corners of patch cords as "setcorners" and "setoutercorners" messages in an undo
 * step, and applies those messages when they are sent. KeptCorners takes a snapshot of each cord
 * before it changes, and record() compares it with what the boxes hold later, adding an undo and a
 * do message for each difference. OuterCorners wraps the replay of a step: construct it, run the
 * step, then call putBack() and keep(). SameCorners carries corners over while a box's cords are
 * remade. Cords whose corners were set wait in s_putback until corners_followboxes() straightens
 * them.
 */
#include "patcher/editing/corners.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/keptcord.h"
#include "patcher/editing/beforechange.h"
#include "patcher/editing/waitingcords.h"
#include "patcher/functions.h"
#include "patcher/names/monikers.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/jpatcher.h"
#include "zub/linklist.h"

#include <algorithm>
#include <set>
#include <utility>

// The four-iterator std::equal also compares lengths, so a list that merely begins with the other
// one isn't equal. Coordinates must match exactly: 10 and 10.5 differ.
bool KeptCorners::corners::operator==(const corners& other) const {
    return straightstart == other.straightstart && straightend == other.straightend &&
           std::equal(points.begin(), points.end(), other.points.begin(), other.points.end(),
                      [](const _pt& a, const _pt& b) { return a.x == b.x && a.y == b.y; });
}

static KeptCorners::cord name_of(const _jpatchline* line) {
    return {line->box1->id, line->outletnum, line->box2->id, line->inletnum};
}

static KeptCorners::portids ports_of(const _jpatchline* line) {
    return {jbox_getportids(line->box1, true, line->outletnum),
            jbox_getportids(line->box2, false, line->inletnum)};
}

// The flags of a straight cord say nothing.
static KeptCorners::corners corners_of(const _jpatchline* line) {
    // Value-initialized corners have both flags at zero, so any two straight cords compare equal
    // whatever flags they carry.
    if (!line->trail->count)
        return {};
    return {line->straightstart,
            line->straightend,
            {line->trail->points, line->trail->points + line->trail->count}};
}

// Calls `each` for the cords at a box, skipping those without both boxes or a trail, so callers
// may dereference all three. The plus sign turns the captureless lambda into a plain function
// pointer; the caller's own lambda travels as the extra argument, by address.
template <class Function> static void for_lines(_jbox* box, Function each) {
    jbox_applytolines(
        box,
        (method) +
            [](_jpatchline* line, Function* f) {
                if (line->box1 && line->box2 && line->trail)
                    (*f)(line);
            },
        &each);
}

// Looks at the box that holds this patcher, in the patcher around it. A patcher without such a box
// gives an empty map, and straight cords are left out, so a name that isn't found means no
// corners.
static std::map<KeptCorners::cord, KeptCorners::corners> corners_around(const _jpatcher* patcher) {
    std::map<KeptCorners::cord, KeptCorners::corners> found;
    if (patcher->box && patcher->box->patcher)
        for_lines(patcher->box, [&found](const _jpatchline* line) {
            if (line->trail->count)
                found[name_of(line)] = corners_of(line);
        });
    return found;
}

KeptCorners::KeptCorners(const jpatchercontroller* x) : outside(corners_around(x->patcher)) {
}

// The first call for a name stores the state to return to; later ones never overwrite it and only
// note whether the corners have differed since. A straight cord that gets two corners and is then
// about to go is kept twice: the second call sets `changed`, by which record() knows that there
// were corners to bring back.
void KeptCorners::keep(_jpatchline* line) {
    const auto [place, fresh] = kept.try_emplace(name_of(line));
    before& it = place->second;
    if (fresh)
        it = {corners_of(line), line->number, ports_of(line)};
    else if (!it.changed)
        it.changed = it.was != corners_of(line);
}

// A new cord counts as straight before the step. If its name is known already, as when a cord was
// replaced between the same ports, the older entry stays, since undo has to return to that one.
void KeptCorners::keepNew(const _jpatchline* line) {
    const auto [place, fresh] = kept.try_emplace(name_of(line));
    if (fresh)
        place->second = {{}, line->number, ports_of(line)};
}

std::map<KeptCorners::cord, KeptCorners::before> KeptCorners::typed;

void KeptCorners::beginTyping(_jbox* box) {
    typed.clear();
    if (!box)
        return;
    for_lines(box, [](const _jpatchline* line) {
        // Straight cords aren't remembered here, so keepTyped() leaves their entries in `kept`
        // alone.
        if (line->trail->count)
            typed[name_of(line)] = {corners_of(line), line->number, ports_of(line)};
    });
}

void KeptCorners::keepTyped() {
    // The exchange empties the static map, so the snapshot is used for one step only. It replaces
    // what keep() may have stored in the meantime, because it is older.
    for (auto& [which, before] : std::exchange(typed, {})) {
        kept[which] = before;
        kept[which].typed = true;
    }
}

// Null unless the cord is complete and its patcher's controller has a KeptCorners at the moment;
// then the edits_ functions do nothing.
static KeptCorners* kept_in(const _jpatchline* line) {
    const auto* const x = (const jpatchercontroller*)line->patcher->controller;
    return x && line->box1 && line->box2 && line->trail ? x->corners : nullptr;
}

void edits_keepcorners(_jpatchline* line) {
    if (KeptCorners* const kept = kept_in(line))
        kept->keep(line);
}

void edits_keepnewcord(_jpatchline* line) {
    if (KeptCorners* const kept = kept_in(line))
        kept->keepNew(line);
}

// "setcorners" cord, whether each end follows its box, x, y, x, y...
static invocation* put_back(jpatchercontroller* x, symbol* message, _dictionary* moniker,
                            const KeptCorners::corners& corners) {
    if (!moniker)
        return nullptr;
    // The moniker passes to the arguments, so callers hand over one they own. Two corners make 7
    // atoms: the moniker, two flags and two pairs. corners_in() and set_recorded() rely on the
    // points starting at atom 3.
    Arguments arguments = Arguments()
                              .add_owned(moniker)
                              .add(long(corners.straightstart))
                              .add(long(corners.straightend));
    for (const _pt& point : corners.points)
        arguments.add(point.x).add(point.y);
    return arguments.send_to(x, message);
}

static invocation* put_back(jpatchercontroller* x, symbol* message, const KeptCorners::cord& cord,
                            const KeptCorners::portids& ports,
                            const KeptCorners::corners& corners) {
    const auto& [from, outlet, to, inlet] = cord;
    return put_back(x, message,
                    moniker_for_cord({from, outlet, ports.outlet}, {to, inlet, ports.inlet}),
                    corners);
}

// Edited corners end as they would be read from a file: nearly below a port means below it.
void KeptCorners::settle(const jpatchercontroller* x) const {
    std::vector<_jpatchline*> lines;
    symbol* last = nullptr; // the cords of one box follow each other
    // The map sorts by the id of the first box, so comparing with the previous id is enough to
    // visit each box once.
    for (const auto& each : kept)
        if (symbol* const id = std::get<0>(each.first); id != std::exchange(last, id))
            if (_jbox* const box = jpatcher_getboxfromid(x->patcher, id))
                for_lines(box, [&](_jpatchline* line) {
                    // Cords are collected first and altered only after the walk over the box's
                    // lines. The test of box1 leaves out those that merely end at this box.
                    if (line->box1 == box && line->trail->count > 1 && kept.count(name_of(line)))
                        lines.push_back(line);
                });
    for (_jpatchline* const line : lines)
        if (const corners before = corners_of(line);
            jpatchline_straightenends(line), corners_of(line) != before)
            jpatchline_notifychanged(line);
}

void KeptCorners::record(jpatchercontroller* x) {
    if (edited)
        settle(x);
    std::map<cord, before> now;
    symbol* last = nullptr; // the cords of one box follow each other
    for (const auto& each : kept)
        if (symbol* const id = std::get<0>(each.first); id != last) {
            last = id;
            _jbox* const box = jpatcher_getboxfromid(x->patcher, id);
            if (!box)
                continue;
            for_lines(box, [&](const _jpatchline* line) {
                const auto known = line->box1 == box ? kept.find(name_of(line)) : kept.end();
                if (known == kept.end())
                    return;
                // A new entry has number 0. Several cords may share a name, and the one with the
                // kept number wins: if number 7 was kept and 9, 7 and 12 are met, 9 is stored, 7
                // replaces it and 12 is ignored.
                auto& found = now[known->first];
                if (found.number != known->second.number)
                    found = {corners_of(line), line->number, ports_of(line)};
            });
        }
    undoable_command* const command = x->command;
    symbol* const message = "setcorners"_sym;
    for (const auto& [which, before] : kept) {
        const auto found = now.find(which);
        const bool gone = found == now.end();
        // A cord that is gone counts as unchanged if it was straight before, since undo then has
        // no corners to restore.
        const bool same = gone ? before.was.points.empty() : before.was == found->second.was;
        // One that went may have got corners before that, though another one may be in its place.
        const bool went = gone || before.number != found->second.number;
        if (same && !before.typed && !(went && before.changed))
            continue;
        // The position counts from the end, leaving x->recorded entries behind the new one. With 5
        // in the list and 2 recorded it goes in at 3; the list then holds 6 and the next goes in
        // at 4, so the messages keep their order.
        undoable_command_insert_undo_invocation(
            command, command->undo_list->count - x->recorded,
            put_back(x, message, which, before.ports, before.was));
        // For a cord that is gone, the do message carries no points, with the ports it had before.
        const auto& after = gone ? KeptCorners::before{{}, 0, before.ports} : found->second;
        undoable_command_add_do_invocation(
            command, put_back(x, message, which, after.ports, after.was), nullptr, nullptr);
    }
}

void KeptCorners::recordOutside(jpatchercontroller* x) const {
    // The ends must follow their ports before corners_around() reads them below, or the do
    // messages would hold the earlier places. The undo messages use `outside`, read when this
    // object was made.
    if (x->patcher->box && x->patcher->box->patcher)
        for_lines(x->patcher->box, [](_jpatchline* line) { jpatchline_dostraighten(line, 1); });
    undoable_command* const command = x->command;
    symbol* const message = "setoutercorners"_sym;
    // They are at the ports that the step makes or moves: its records go by their order.
    const portids any;
    for (const auto& [cord, corners] : outside)
        undoable_command_insert_undo_invocation(command, command->undo_list->count - x->recorded,
                                                put_back(x, message, cord, any, corners));
    for (const auto& [cord, corners] : corners_around(x->patcher))
        undoable_command_add_do_invocation(command, put_back(x, message, cord, any, corners),
                                           nullptr, nullptr);
}

// What the messages in a list set outside, by the names of the cords.

static std::map<KeptCorners::cord, invocation*> set_outside(const _linklist* list) {
    // The map borrows the messages from the list, so it mustn't outlive them. Messages with fewer
    // than three atoms or without both port numbers are skipped; of two for the same cord, the
    // later one counts.
    std::map<KeptCorners::cord, invocation*> all;
    for (const linklistelem* e = list->head; e; e = e->next) {
        auto* const each = (invocation*)e->thing;
        _dictionary* const d = each->message == "setoutercorners"_sym && each->count > 2 &&
                                       atomisdictionary(each->atoms)
                                   ? (_dictionary*)each->atoms->value.as_obj
                                   : nullptr;
        long outlet = 0, inlet = 0;
        if (d && !dictionary_getlong(d, "outletnum"_sym, &outlet) &&
            !dictionary_getlong(d, "inletnum"_sym, &inlet))
            all[{text_at(d, "box1"_sym), outlet, text_at(d, "box2"_sym), inlet}] = each;
    }
    return all;
}

static KeptCorners::corners corners_in(long count, const atom* atoms) {
    KeptCorners::corners found{
        int8_t(atom_getlong(atoms + 1)), int8_t(atom_getlong(atoms + 2)), {}};
    // Points are read in pairs: 7 atoms give two, 3 give none, which means a straight cord, and a
    // single atom left over is ignored.
    for (long i = 3; i + 1 < count; i += 2)
        found.points.push_back({atom_getfloat(atoms + i), atom_getfloat(atoms + i + 1)});
    return found;
}

static void set_corners(invocation* x, const KeptCorners::corners& corners) {
    // Only the atoms and their count are exchanged, so the message stays at its address and in its
    // list, and the null receiver and name given here don't matter. The moniker is cloned because
    // the old atoms go away with `renewed`.
    invocation* const renewed =
        put_back(nullptr, nullptr, dictionary_clone((_dictionary*)x->atoms->value.as_obj), corners);
    if (!renewed)
        return;
    std::swap(x->count, renewed->count);
    std::swap(x->atoms, renewed->atoms);
    object_free(renewed);
}

// The numbers of cords whose ends a step of undo moves, or whose corners it puts back, by their
// patchers' ids.
static std::map<symbol*, std::set<int64_t>> s_putback;

void corners_followlater(const _jpatchline* line) {
    s_putback[jpatcher_patcherid(line->patcher)].insert(line->number);
}

static long set_corners(_jpatchline* line, const KeptCorners::corners& corners) {
    const auto count = (long)corners.points.size();
    // Room for the points has to be there before the count is raised and they are copied. On
    // failure the cord is neither queued nor announced.
    if (jpatchline_alloctrail(line, count))
        return KERR_OUT_OF_MEMORY;
    line->trail->count = count;
    std::copy(corners.points.begin(), corners.points.end(), line->trail->points);
    line->straightstart = corners.straightstart;
    line->straightend = corners.straightend;
    corners_followlater(line);
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

// Ports are named by their ids where they have one, so the name survives renumbering. Outlet 2
// with an id gives that id and 0; without one it gives null and 2.
static OuterCorners::cord lasting_name(const _jpatchline* line) {
    symbol *const outlet = jbox_getportid(line->box1, true, line->outletnum),
                  *const inlet = jbox_getportid(line->box2, false, line->inletnum);
    return {line->box1->id, outlet, outlet ? 0 : line->outletnum,
            line->box2->id, inlet,  inlet ? 0 : line->inletnum};
}

OuterCorners::OuterCorners(const _jpatcher* patcher, const undoable_command* step, bool undo)
    : patcher(patcher), running(set_outside(undo ? step->undo_list : step->do_list)) {
    // The opposite list tells what the cords looked like when the step last ran. Before an undo, a
    // cord whose do message says (10, 20) but which now has (10, 40) was edited since; one without
    // a message was edited if it has any corners.
    const auto before = set_outside(undo ? step->do_list : step->undo_list);
    if ((running.empty() && before.empty()) || !patcher->box || !patcher->box->patcher)
        return;
    for_lines(patcher->box, [&](const _jpatchline* line) {
        const auto left = before.find(name_of(line));
        const KeptCorners::corners now = corners_of(line);
        if (now == (left == before.end() ? KeptCorners::corners{}
                                         : corners_in(left->second->count, left->second->atoms)))
            return;
        edited[lasting_name(line)] = now;
        // The opposite message gets the edited corners as well, so that running the step the other
        // way sets these and not the recorded ones.
        if (left != before.end())
            set_corners(left->second, now);
    });
}

void OuterCorners::putBack() const {
    if (!edited.empty() && patcher->box && patcher->box->patcher)
        for_lines(patcher->box, [this](_jpatchline* line) {
            // The step may have renumbered ports, hence the lasting name, not the one with numbers
            // that the messages use.
            if (const auto found = edited.find(lasting_name(line)); found != edited.end())
                set_corners(line, found->second);
        });
}

void OuterCorners::keep() const {
    if (running.empty())
        return;
    if (patcher->box && patcher->box->patcher) // a cord that isn't there may come back
        for_lines(patcher->box, [this](const _jpatchline* line) {
            // Writes the present corners into the messages that just ran. They are the opposite
            // list next time, so the constructor then sees only edits made after this.
            if (const auto message = running.find(name_of(line)); message != running.end())
                set_corners(message->second, corners_of(line));
        });
}

SameCorners::SameCorners(_jbox* box) {
    for_lines(box, [this](const _jpatchline* line) {
        if (line->trail->count)
            before[name_of(line)] = corners_of(line);
    });
}

void SameCorners::putBack(_jbox* box) const {
    if (before.empty())
        return;
    for_lines(box, [this](_jpatchline* line) {
        // Cords that were straight aren't in the map and stay as they are; those that match
        // already are neither set nor announced again.
        if (const auto known = before.find(name_of(line));
            known != before.end() && !(corners_of(line) == known->second))
            set_corners(line, known->second);
    });
    // set_corners() has queued the cords it touched. Outside a replay nothing else here would
    // straighten them, so the queue is emptied at once.
    if (!is_replaying((jpatchercontroller*)patcher_of(box)->controller)) // which ends with it
        corners_followboxes();
}

void corners_followboxes() {
    // The queue is taken as a whole, so a second call finds nothing. It holds ids and numbers
    // instead of pointers: a patcher that is no longer found is skipped, and so is a cord that has
    // gone.
    for (const auto& [patcher, numbers] : std::exchange(s_putback, {})) {
        const _jpatcher* const x = jpatcher_frompatcherid(patcher);
        for (const linklistelem* e = x && x->lines ? x->lines->head : nullptr; e; e = e->next)
            if (auto* const line = (_jpatchline*)e->thing; numbers.contains(line->number))
                jpatchline_dostraighten(line, 1);
    }
}

// Those of a cord that comes back when these messages run, which then set the corners of all cords
// around. `atoms` are those of "setcorners".
static void set_recorded(_dictionary* line, const _linklist* messages, long count,
                         const atom* atoms) {
    set_recordedattr(line, "midpoints"_sym, count - 3, atoms + 3);
    long size = 0;
    atom *from = nullptr, *to = nullptr;
    if (!messages || dictionary_getatoms(line, "source"_sym, &size, &from) || size < 2 ||
        dictionary_getatoms(line, "destination"_sym, &size, &to) || size < 2)
        return;
    const auto all = set_outside(messages);
    // A "setoutercorners" message for the same cord, found by its box ids and port numbers, would
    // run later and overwrite these corners, so it is given the same ones.
    if (const auto found = all.find(
            {atom_getsym(from), atom_getlong(from + 1), atom_getsym(to), atom_getlong(to + 1)});
        found != all.end())
        set_corners(found->second, corners_in(count, atoms));
}

static long setcorners(jpatchercontroller* x, symbol* message, long count, atom* atoms) {
    // The outer message is sent to the controller of the inner patcher, but its cord lies in the
    // patcher around it. Without one, nothing is looked up.
    void* const patcher =
        message == "setoutercorners"_sym ? jpatcher_getparentpatcher(x->patcher) : x->patcher;
    void* const object = count < 3 || !patcher || !atomisdictionary(atoms)
                             ? nullptr
                             : jpatcher_objectformoniker(patcher, atoms->value.as_obj);
    // The cord may not exist yet, in which case the corners go into the description it will be
    // made from. The result is still KERR_GENERIC, as no cord was set.
    if (!object && count > 2 && message == "setcorners"_sym)
        change_waitingcord(x, atoms, [=](_dictionary* line, const _linklist* messages) {
            set_recorded(line, messages, count, atoms);
        });
    // A moniker can lead to something other than a cord, so the class is checked before the cast.
    if (!object || object_classname(object) != "jpatchline"_sym)
        return KERR_GENERIC;
    return set_corners((_jpatchline*)object, corners_in(count, atoms));
}

// Both names share one handler, which tells them apart by the message it receives.
const editmessage corner_edits[] = {
    {"setcorners", setcorners}, {"setoutercorners", setcorners}, {}};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
