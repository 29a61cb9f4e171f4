/*
 * Connects outlets and inlets by cords, and keeps numbers, order, files and listeners in step with
 * them. jpatchline_new finds the boxes from atoms or a dictionary and, if both ends are there,
 * goes through jpatchline_completeconnection to jpatchline_plugin, which makes the connection and
 * tells the objects and the patcher; jpatchline_free takes this back through jpatchline_unplug.
 * jpatchline_setbox sets the ends and keeps a table of the cords at each box, on which
 * jbox_applytolines and KeptCord rely. Between jpatchline_beginsort and jpatchline_endsort the
 * sorting of outlets is put off, then done once for each outlet.
 */
#include "patcher/cords/jpatchline.h"

#include "kernel/checks.h"
#include "kernel/messaging/sends.h"
#include "kernel/object/header.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/boxes/objectbox.h"
#include "patcher/boxes/restoring.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/keptcord.h"
#include "patcher/cords/probes.h"
#include "patcher/cords/routing.h"
#include "patcher/editing/beforechange.h"
#include "patcher/keptpatcher.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "patcher/windowcalls.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstddef>
#include <functional>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

zubclass* s_jpatchline_class;

static object* shown_by(_jbox* box) {
    return box ? (object*)jbox_get_object(box) : nullptr;
}

static void tell(_jpatchline* line, symbol* what) {
    jpatcher_linenotify(line->patcher, line, what);
}

// Both objects get the same arguments, so each can tell from source and destination which end it
// is. An object that is connected to itself hears of it twice.
static void tell_objects(_jpatchline* line, long type) {
    object *source = shown_by(line->box1), *destination = shown_by(line->box2);
    for (object* told : {source, destination})
        if (const method update = zgetfn(told, "patchlineupdate"_sym))
            update(told, line, (void*)type, source, (void*)line->outletnum, destination,
                   (void*)line->inletnum);
}

// Objects whose own cords end at the ports of subpatchers hear of one beyond them that goes:
// "outerlinecut" (the cord, their outlet, inlet or, for the first inlet, themselves). They change
// nothing yet.
static void tell_beyond(_jpatchline* line, void* port, std::vector<void*>& visited) {
    // Who was joined without a cord may have been freed without a word.
    if (!header_alive(port) || std::find(visited.begin(), visited.end(), port) != visited.end())
        return;
    // Noted before going on, so that ports that lead back to each other don't recurse without end.
    // The size tells below whether this is the first port with nothing beyond it.
    visited.push_back(port);
    // From an inlet the walk goes on to the targets of the outlet that is chained to it, from an
    // outlet back to what is connected to its chained inlet. For either kind of port the other
    // pointer stays null.
    const outlet* const inwards = is_inlet(port) ? ((inlet*)port)->chained : nullptr;
    const inlet* const outwards = is_outlet(port) ? ((outlet*)port)->chained : nullptr;
    for (const dll* c = inwards ? inwards->connections : nullptr; c; c = c->next)
        tell_beyond(line, c->target, visited);
    for (const dll* c = outwards ? outwards->back_connections : nullptr; c; c = c->next)
        tell_beyond(line, (void*)c->function, visited);
    if (inwards || outwards || visited.size() == 1) // the cord's own ends know
        return;
    void* const told = is_outlet(port) ? ((outlet*)port)->owner : receiving_object(port);
    if (const method cut = told ? zgetfn(told, "outerlinecut"_sym) : nullptr)
        cut(told, line, port);
}

void jpatchline_notifychanged(_jpatchline* line) {
    main_thread_only();
    // The old path goes before the patcher hears of the change, so that whoever asks for it then
    // doesn't get the former shape.
    jpatchline_freepath(line);
    tell(line, "linechanged"_sym);
}

// --- The cords at each box: a patcher with thousands of them would be slow to edit if every box
// that moves or goes had to ask them all.

using numbered_lines = std::map<int64_t, _jpatchline*, std::greater<>>;
// The cords of a box by their numbers, the newest first. A box without cords has no entry. The
// table is never destroyed, so cords that go while the program ends still find it.
static auto& s_lines_of = *new std::unordered_map<_jbox*, numbered_lines>;
static int64_t s_newest;

void jpatchline_setbox(_jpatchline* line, _jbox*& end, _jbox* box) {
    main_thread_only();
    _jbox* before = std::exchange(end, box);
    // The number is the key, so the cord must have its own before it gets a box.
    if (box)
        s_lines_of[box][line->number] = line;
    // end is box1 or box2 itself and holds the new box by now. If the old box still equals one of
    // them, the cord stays in its list: it runs from the box to itself, or the same box was set
    // again.
    if (!before || before == line->box1 || before == line->box2)
        return;
    const auto found = s_lines_of.find(before);
    if (found == s_lines_of.end())
        return;
    found->second.erase(line->number);
    // Else the pointer of a box that is gone could stay behind as a key.
    if (found->second.empty())
        s_lines_of.erase(found);
}

// Calls fn for the cords from the newest to the oldest. As fn may free cords, and the box's entry
// with the last of them, both are looked up again in each round: in a map that descends,
// upper_bound gives the next smaller number. Cords 9, 5 and 2 are visited in this order, and one
// that is made meanwhile has a greater number and is left out.
void jbox_applytolines(_jbox* box, method fn, void* argument) {
    main_thread_only();
    for (int64_t number = INT64_MAX;;) {
        const auto found = s_lines_of.find(box);
        if (found == s_lines_of.end())
            return;
        const auto next = found->second.upper_bound(number);
        if (next == found->second.end())
            return;
        number = next->first;
        fn(next->second, argument);
    }
}

// Holds an id and a number instead of pointers, so it may outlive both box and cord. The cord
// needs at least one box here.
KeptCord::KeptCord(const _jpatchline* line)
    : box((line->box1 ? line->box1 : line->box2)->id), number(line->number) {
}

// Null when the box is gone or the cord isn't at it any more. An unknown id gives a null box,
// which is never a key in the table.
_jpatchline* KeptCord::get(_jpatcher* patcher) const {
    const auto lines = s_lines_of.find(jpatcher_getboxfromid(patcher, box));
    if (lines == s_lines_of.end())
        return nullptr;
    const auto found = lines->second.find(number);
    return found == lines->second.end() ? nullptr : found->second;
}

// --- Order of sending

static long s_delays;
// What is known of a cord whose outlet waits for jpatchline_endsort.
struct unsorted {
    bool report = false;
    long savedorder = -1; // in its file
};
static auto& s_unsorted = *new std::unordered_map<_jpatchline*, unsorted>;

void jpatchline_sortoutlet(_jpatchline* line, bool report) {
    main_thread_only();
    // While sorting is put off, several calls for a cord become one entry, which reports if one of
    // them wanted it.
    if (s_delays) {
        s_unsorted[line].report |= report;
        return;
    }
    jbox_sort_outlet(line->box1, line->outlet);
    if (report)
        jpatchline_patchlineupdate(line, LINEUPDATE_ORDER);
}

void jpatchline_beginsort() {
    main_thread_only();
    // Pairs may be nested: only the jpatchline_endsort that brings the count back to 0 sorts.
    ++s_delays;
}

// Destinations at nearly the same place are sent to in the order in which they were connected: for
// cords from a file, that was before it was saved.
static void restore_order(outlet* from, const std::vector<_jpatchline*>& lines) {
    if (lines.size() < 2)
        return;
    // Kept by inlet, because a connection knows its target and not the cord.
    std::unordered_map<void*, long> orders;
    for (_jpatchline* line : lines)
        if (const long order = s_unsorted[line].savedorder; order >= 0)
            orders[line->inlet] = order;
    std::vector<dll*> connections;
    for (dll* c = *outlet_connections(from); c; c = c->next)
        connections.push_back(c);
    // Unless each connection has a saved order, nothing is moved: with three connections and two
    // saved orders, the third would have no place among them.
    if (connections.size() != orders.size())
        return;
    std::stable_sort(connections.begin(), connections.end(),
                     [&orders](dll* a, dll* b) { return orders[a->target] < orders[b->target]; });
    outlet_reorder(from, (long)connections.size(), connections.data());
}

void jpatchline_endsort() {
    main_thread_only();
    if (--s_delays)
        return;
    // Cords are gathered by outlet, so that one with hundreds of new cords is sorted once and not
    // hundreds of times.
    std::unordered_map<outlet*, std::vector<_jpatchline*>> lines_of;
    std::vector<std::pair<int64_t, _jpatchline*>> moved;
    // lastorder takes the new place at once, and only a cord that was to report and has changed
    // its place is noted.
    const auto place_at = [&](_jpatchline* line, const unsorted& how, int64_t place) {
        if (how.report && std::exchange(line->lastorder, place) != place)
            moved.push_back({line->number, line});
    };
    for (const auto& [line, how] : s_unsorted) {
        const dll* const first = line->outlet ? *outlet_connections(line->outlet) : nullptr;
        // The place in a list of one is 0 if the connection goes to this cord's inlet, else -1.
        if (first && !first->next) // nothing to sort, as at most outlets
            place_at(line, how, first->target == line->inlet ? 0 : -1);
        else if (line->outlet)
            lines_of[line->outlet].push_back(line);
    }
    for (const auto& [from, lines] : lines_of) {
        // The saved order has to come before the sort by place, which leaves destinations that are
        // nearly level in the order in which it finds them.
        restore_order(from, lines);
        jbox_sort_outlet(lines[0]->box1, from);
        // Places count from 0 in the order of sending, so the third target has 2. One walk serves
        // all cords of the outlet.
        std::unordered_map<void*, int64_t> places;
        for (const dll* c = *outlet_connections(from); c; c = c->next)
            places.insert({c->target, (int64_t)places.size()});
        for (_jpatchline* line : lines) {
            const auto found = places.find(line->inlet);
            place_at(line, s_unsorted[line], found == places.end() ? -1 : found->second);
        }
    }
    // The maps above have no order of their own; by number the newest cord is told first. Nobody
    // is told before all outlets are sorted, so an object that looks at the order finds the final
    // one.
    std::sort(moved.begin(), moved.end(), std::greater<>());
    for (const auto& [number, line] : moved)
        if (s_unsorted.erase(line)) // else an object that heard of another cord freed it
            tell_objects(line, LINEUPDATE_ORDER);
    s_unsorted.clear();
}

// --- Connecting

static void jpatchline_disableoutlet(_jpatchline* line) {
    if (line->outlet && line->patcher->classnamespace == "krev"_sym)
        outlet_enable(line->outlet, 0);
}

// Needs both boxes. A change of order is told only when the place differs from the last one noted,
// while the patcher hears just of connecting and disconnecting.
long jpatchline_patchlineupdate(_jpatchline* line, long type) {
    main_thread_only();
    if (!line->box1 || !line->box2)
        return KERR_GENERIC;
    if (type == LINEUPDATE_ORDER && line->outlet) {
        const long order = outlet_getorder(line->outlet, line->inlet);
        if (std::exchange(line->lastorder, order) == order)
            return KERR_NONE;
    }
    tell_objects(line, type);
    if (type == LINEUPDATE_CONNECTED)
        tell(line, "lineconnected"_sym);
    else if (type == LINEUPDATE_DISCONNECTED)
        tell(line, "linedisconnected"_sym);
    return KERR_NONE;
}

long jpatchline_plugin(_jpatchline* line) {
    main_thread_only();
    if (!line->box1 || !line->box2)
        return KERR_GENERIC;
    // Cleared first, so that a cord that can't be plugged isn't left with the ports of an earlier
    // try.
    line->outlet = nullptr;
    line->inlet = nullptr;
    outlet* from = jbox_getoutlet(line->box1, line->outletnum);
    // A bogus box gets a port made where it has none; with other boxes a missing port makes the
    // call fail.
    if (!from && jbox_get_bogus(line->box1))
        from = jbogus_makeoutlet(line->box1, line->outletnum);
    void* to = jbox_getinlet(line->box2, line->inletnum);
    if (!to && jbox_get_bogus(line->box2))
        to = jbogus_makeinlet(line->box2, line->inletnum);
    if (!from || !to)
        return KERR_GENERIC;
    // Has to come before outlet_add, which changes the order of sending.
    edits_keepsendorder(line->box1, line->outletnum);
    // A disabled cord gets its ports and counts as connected, too, but its outlet doesn't know of
    // it.
    if (!line->disabled && outlet_add(from, to)) {
        object_error(shown_by(line->box1), format_tr("error connecting outlet %d to %s inlet %d"),
                     (int)line->outletnum + 1, object_classname(shown_by(line->box2))->name,
                     (int)line->inletnum + 1);
        return KERR_GENERIC;
    }
    line->connected = 1;
    line->outlet = from;
    line->inlet = (object*)to;
    if (line->wiretap_flags)
        jpatchline_addwiretap(line, line->wiretap_id, line->wiretap_flags);
    jpatchline_initpaintmethod(line);
    jpatchline_disableoutlet(line);
    // No report of the order is needed, as the objects hear of the new connection below.
    jpatchline_sortoutlet(line, false);
    jpatchline_straightenends(line);
    jpatchline_notifychanged(line);
    jpatchline_patchlineupdate(line, LINEUPDATE_CONNECTED);
    // Taken after the objects were told, so what they send through this outlet on hearing of it is
    // counted already.
    line->connectserial = (int64_t)from->message_count;
    outlet_notify(from);
    return KERR_NONE;
}

long jpatchline_unplug(_jpatchline* line) {
    main_thread_only();
    if (line->outlet)
        outlet_cache_clearprobe(line->outlet, line); // returns when no message is on its way here
    if (line->wiretap)
        g_windows.wiretap_connect(line->wiretap, nullptr, nullptr, nullptr, nullptr);
    if (line->outlet && line->inlet) {
        edits_keepsendorder(line->box1, line->outletnum);
        // The cord counts as unconnected when the objects hear of it, but its ports are still set,
        // because tell_beyond sets out from them. The connection itself goes only after everybody
        // has heard.
        line->connected = 0;
        jpatchline_patchlineupdate(line, LINEUPDATE_DISCONNECTED);
        for (void* const port : {(void*)line->outlet, (void*)line->inlet}) {
            // Each end begins with an empty list, since tell_beyond knows its first port by the
            // list's size.
            std::vector<void*> visited;
            tell_beyond(line, port, visited);
        }
        // A disabled cord has no connection of its own; removing one here would cut another cord
        // between the same ports.
        if (!line->disabled)
            outlet_rm(line->outlet, line->inlet);
        // The cord lets go of its ports before the outlet tells of the change.
        outlet* const from = std::exchange(line->outlet, nullptr);
        line->inlet = nullptr;
        outlet_notify(from);
    }
    jpatchline_notifychanged(line);
    return KERR_NONE;
}

long jpatchline_completeconnection_animated(_jpatchline* line, _jbox* box, long index,
                                            long milliseconds) {
    main_thread_only();
    if (line->connected) {
        error("jpatchline_completeconnection: connection already completed.");
        return KERR_GENERIC;
    }
    _pt loose{};
    // The box goes to the end that is still loose: the destination if the cord has a source, else
    // the source. Without a box nothing is moved, and both ends must be there already, as when
    // jpatchline_new calls this.
    const bool movesend = box && line->box1, movesstart = box && !line->box1;
    if (movesend) {
        // Read before the last segment goes and the box is set, because the movement begins at
        // this place.
        jpatchline_getendpoint(line, &loose.x, &loose.y);
        jpatchline_removesegment(line, -1);
        jpatchline_setbox(line, line->box2, box);
        line->inletnum = index;
    } else if (movesstart) {
        jpatchline_getstartpoint(line, &loose.x, &loose.y);
        jpatchline_removesegment(line, 0);
        jpatchline_setbox(line, line->box1, box);
        line->outletnum = index;
    }
    if (movesend || movesstart)
        edits_keepnewcord(line);
    if (!line->box1 || !line->box2) {
        error("jpatchline_completeeconnection: not enough information.");
        return KERR_GENERIC;
    }
    if (!jbox_getinlet(line->box2, line->inletnum) && !jbox_get_bogus(line->box2)) {
        object_error(line->box2, "%s", str_tr("patchcord inlet out of range: deleting patchcord"));
        return KERR_GENERIC;
    }
    const long result = jpatchline_plugin(line);
    if (!milliseconds) {
        jpatchline_cancelanimations(line);
        return result;
    }
    jpatchline_wiggle(line, milliseconds);
    // There is no record if the animator refused the task; then the cord is simply in its place.
    if (_jpatchline_animation* animation = line->animation) {
        animation->from = loose;
        animation->moveend = movesend;
        animation->movestart = movesstart;
        _pt place = loose;
        if (movesend)
            jpatchline_getendpoint(line, &place.x, &place.y);
        else if (movesstart)
            jpatchline_getstartpoint(line, &place.x, &place.y);
        const double dx = place.x - loose.x, dy = place.y - loose.y;
        // Squares are compared, so the limit is a distance of 10: 8 across and 7 down give 64 + 49
        // = 113 and a split of 0.25, while 6 and 8 give just 100 and a split of 0.
        animation->split = dx * dx + dy * dy > 100 ? 0.25 : 0;
        jpatchline_notifychanged(line); // views make room for the curve as which it begins
    }
    return result;
}

long jpatchline_completeconnection(_jpatchline* line, _jbox* box, long index) {
    main_thread_only();
    const eventcontext* context = eventcontext_get();
    // Only a cord that is connected while a user's event is handled moves; one made by a file or a
    // message has 0 milliseconds and is in place at once.
    const bool gesture = context && context->eventclass == EVENTCONTEXT_UI;
    return jpatchline_completeconnection_animated(line, box, index,
                                                  gesture ? preferences_getlong("wiggletime") : 0);
}

// Corners are remembered by the numbers of their ports: those of all cords at a box, before the
// first of them gets another number.
static struct {
    const _jbox* box; // whose cords are being numbered
    // Set once the corners have been kept for this box.
    bool kept;
} s_numbered;

// The port's number among those that begin with `first`, which is number `n`; -1: it isn't there.
template <class Port> static long number_from(long n, const Port* first, const void* port) {
    // In a list that begins with number 1, the second port gets 2. A port that isn't in the list
    // leaves first null at the end.
    while (first && first != port) {
        first = first->next;
        ++n;
    }
    return first ? n : -1;
}

static void set_number(_jpatchline* line, _jbox* box, int64_t* number, long n, long notify) {
    // Corners are kept only if the number changes, and before it does. While
    // jpatchline_updatenumbers works on this box, the first change does it for all its cords and
    // the later ones skip it; otherwise each change asks for it.
    if (*number != n && !(s_numbered.box == box && std::exchange(s_numbered.kept, true)))
        jbox_applytolines(box, (method)edits_keepcorners, nullptr);
    *number = n;
    if (notify)
        jpatchline_notifychanged(line);
}

void jpatchline_updateinletnum(_jpatchline* line, long notify) {
    main_thread_only();
    _jbox* const box = line->box2;
    if (!line->connected || !box)
        return;
    // With drawfirstin the box's firstin is inlet 0 and the list in the header begins with 1, else
    // it begins with 0. drawfirstin serves as that first number and so has to be 0 or 1.
    const long n = box->drawfirstin && line->inlet == box->firstin
                       ? 0
                       : number_from(box->drawfirstin, box->header.inlets, line->inlet);
    if (n < 0)
        error("jpatchline_updateinletnum: inlet not found");
    else
        set_number(line, box, &line->inletnum, n, notify);
}

void jpatchline_updateoutletnum(_jpatchline* line, long notify) {
    main_thread_only();
    _jbox* const box = line->box1;
    if (!line->connected || !box)
        return;
    const long n = number_from(0, box->header.outlets, line->outlet);
    if (n < 0)
        error("jpatchline_updateoutletnum: outlet not found");
    else
        set_number(line, box, &line->outletnum, n, notify);
}

void jpatchline_updatenumbers(_jbox* box) {
    main_thread_only();
    // One state for both passes, so corners are kept once, be it an inlet or an outlet that
    // changes first. The outer state is put back at the end, in case this was called while another
    // box is being numbered.
    const auto outer = std::exchange(s_numbered, {box, false});
    jbox_applytolines(box, (method)jbox_updatelineifattachedtoinlet, box);
    jbox_applytolines(box, (method)jbox_updatelineifattachedtooutlet, box);
    s_numbered = outer;
}

long jpatchline_setdisabled(_jpatchline* line, void*, long count, atom* atoms) {
    main_thread_only();
    // Without an argument the cord is enabled.
    const bool on = count > 0 && atom_getlong(atoms);
    if (on == (line->disabled != 0))
        return KERR_NONE;
    const bool plugged = line->outlet && line->inlet;
    edits_keepsendorder(line->box1, line->outletnum);
    // Another cord may have taken the connection, which must not go with this one later.
    if (!on && plugged && outlet_add(line->outlet, line->inlet))
        return KERR_GENERIC;
    // Set only after outlet_add has succeeded, so a cord whose connection is refused stays
    // disabled.
    line->disabled = on;
    if (on && plugged) {
        outlet_rm(line->outlet, line->inlet);
    } else if (!on && plugged) {
        jpatchline_sortoutlet(line, false); // it came in front of the others
    } else if (!on) {
        // A cord without ports is plugged by its numbers. disabled is 0 by now, so
        // jpatchline_plugin adds the connection.
        jpatchline_plugin(line);
    }
    // A cord that had no ports before got its wiretap in jpatchline_plugin.
    if (plugged && line->wiretap)
        jpatchline_addwiretap(line, line->wiretap_id, line->wiretap_flags);
    if (outlet* from = jbox_getoutlet(line->box1, line->outletnum))
        outlet_notify(from);
    tell(line, "linechanged"_sym);
    return KERR_NONE;
}

// --- Files

void jpatchline_appendwiretap(_jpatchline* line, _dictionary* d) {
    main_thread_only();
    dictionary_appendlong(d, "watchpoint_id"_sym, line->wiretap_id);
    dictionary_appendlong(d, "watchpoint_flags"_sym, line->wiretap_flags);
}

static void name_port(_dictionary* d, symbol* key, const _jbox* box, bool isoutlet, long port) {
    const PortIds ids = box ? jbox_getportids(box, isoutlet, port) : PortIds();
    if (ids.empty())
        return;
    // The box's id, the port's number, then the port's ids from the third atom on, as
    // jpatchline_initboxandindex reads them. An end without a box, or a port without ids, writes
    // no entry.
    std::vector<atom> end(2);
    atom_setsym(&end[0], box->id);
    atom_setlong(&end[1], port);
    for (symbol* const id : ids)
        atom_setsym(&end.emplace_back(), id);
    dictionary_appendatoms(d, key, (long)end.size(), end.data());
}

void jpatchline_nameports(const _jpatchline* line, _dictionary* d) {
    main_thread_only();
    name_port(d, "source"_sym, line->box1, true, line->outletnum);
    name_port(d, "destination"_sym, line->box2, false, line->inletnum);
}

void jpatchline_appendtodictionary(_jpatchline* line, _dictionary* d) {
    main_thread_only();
    if (!line->box1 || !line->box2)
        return;
    atom end[2];
    atom_setsym(end, line->box1->id);
    atom_setlong(end + 1, line->outletnum);
    dictionary_appendatoms(d, "source"_sym, 2, end);
    atom_setsym(end, line->box2->id);
    atom_setlong(end + 1, line->inletnum);
    dictionary_appendatoms(d, "destination"_sym, 2, end);
    if (Restoring::isOn())
        jpatchline_nameports(line, d);
    if (line->hidden)
        dictionary_appendlong(d, "hidden"_sym, 1);
    if (line->customcolor) {
        atom color[4];
        jrgba_to_atoms(&line->patchlinecolor, color);
        dictionary_appendatoms(d, "color"_sym, 4, color);
    }
    if (line->trail->count) {
        // Two atoms for each corner, x before y: three corners make six, and the second corner is
        // at 2 and 3.
        std::vector<atom> points((size_t)line->trail->count * 2);
        for (int64_t i = 0; i < line->trail->count; ++i) {
            atom_setfloat(&points[2 * i], line->trail->points[i].x);
            atom_setfloat(&points[2 * i + 1], line->trail->points[i].y);
        }
        dictionary_appendatoms(d, "midpoints"_sym, (long)points.size(), points.data());
    }
    if (line->wiretap || line->wiretap_flags)
        jpatchline_appendwiretap(line, d);
    if (line->disabled)
        dictionary_appendlong(d, "disabled"_sym, 1);
    // A single connection needs no order. A negative one means that the cord has no place among
    // the outlet's connections, so it isn't written.
    if (line->outlet && outlet_hasmultipleconnections(line->outlet)) {
        const long order = outlet_getorder(line->outlet, line->inlet);
        if (order >= 0)
            dictionary_appendlong(d, "order"_sym, order);
    }
    jpatchline_appendkeptentries(line, d);
}

// --- Life

namespace {
// The defaults stand for an end that wasn't given: no box, and a number that jpatchline_new
// refuses at a box.
struct lineend {
    _jbox* box = nullptr;
    long index = -1;
};
} // namespace

// Only code names a box by its pointer; files and the clipboard give an id or a name. What undo
// keeps may name the port, too.
static lineend jpatchline_initboxandindex(_jpatcher* patcher, long argc, const atom* argv,
                                          bool fromdictionary, bool isoutlet) {
    if (argc < 2)
        return {};
    lineend end{nullptr, (long)atom_getlong(argv + 1)};
    if (argv->type == ATYPE_SYM) {
        // The patcher may put another symbol in the place of this one. The result is tried as an
        // id first and as a box's name only after that.
        symbol* id = jpatcher_getnamechange(patcher, argv->value.as_sym);
        end.box = jpatcher_getboxfromid(patcher, id);
        if (!end.box)
            end.box = jpatcher_getnamedbox(patcher, id);
    } else if (argv->type == ATYPE_OBJ && !fromdictionary) {
        end.box = (_jbox*)argv->value.as_obj;
    }
    // The number read above goes along with the ids, and what jbox_findport answers takes its
    // place.
    if (end.box && fromdictionary && argc > 2) {
        PortIds ids;
        for (long i = 2; i < argc; ++i)
            ids.push_back(atom_getsym(argv + i));
        end.index = jbox_findport(end.box, isoutlet, ids, end.index);
    }
    return end;
}

static lineend end_in(_dictionary* d, symbol* key, _jpatcher* patcher, bool isoutlet) {
    long count = 0;
    atom* atoms = nullptr;
    // Anything but 0 means that the entry isn't there. The atoms are only read and not freed here.
    if (dictionary_getatoms(d, key, &count, &atoms))
        return {};
    return jpatchline_initboxandindex(patcher, count, atoms, true, isoutlet);
}

// On the left the key in a dictionary, on the right the cord's attribute that it sets.
static const std::pair<const char*, const char*> s_recorded[] = {
    {"hidden", "hidden"},
    {"color", "patchlinecolor"},
    {"midpoints", "midpoints"},
};

static void apply_dictionary(_jpatchline* line, _dictionary* d) {
    for (const auto& [key, attribute] : s_recorded)
        if (dictionary_hasentry(d, gensym(key)))
            dictionary_getattribute(d, gensym(key), gensym(attribute), line);
}

// Changes an attribute in a cord's dictionary instead of in a cord. The attribute's name leads to
// the key, so "patchlinecolor" changes the entry "color". A count of 0 just removes the entry, and
// names that aren't in s_recorded change nothing.
void set_recordedattr(_dictionary* d, symbol* attribute, long count, const atom* values) {
    for (const auto& [key, name] : s_recorded)
        if (gensym(name) == attribute) {
            dictionary_deleteentry(d, gensym(key));
            if (count)
                dictionary_appendatoms(d, gensym(key), count, (atom*)values);
        }
}

// Takes the patcher and then either a dictionary or four atoms: source box, outlet, destination
// box, inlet. Null when the cord can't be made. From atoms one of the boxes may be missing, as
// while a cord is drawn; a dictionary has to give both.
static void* jpatchline_new(symbol*, long argc, atom* argv) {
    if (argc < 1 || !argv)
        return nullptr;
    auto* patcher = (_jpatcher*)atom_getobjclass(argv, "jpatcher"_sym);
    if (!patcher) {
        error("jpatchline_new: missing patcher");
        return nullptr;
    }
    auto* d = argc > 1 ? (_dictionary*)atom_getobjclass(argv + 1, "dictionary"_sym) : nullptr;
    lineend start, end;
    if (d) {
        start = end_in(d, "source"_sym, patcher, true);
        end = end_in(d, "destination"_sym, patcher, false);
    } else {
        // With fewer atoms the counts fall below 2, even below 0, and the end stays without a box.
        start = jpatchline_initboxandindex(patcher, argc - 1, argv + 1, false, true);
        end = jpatchline_initboxandindex(patcher, argc - 3, argv + 3, false, false);
    }
    // This is only the message. If both boxes are there, the cord is given up later, when
    // jpatchline_plugin finds no such outlet.
    if (start.box && !jbox_get_bogus(start.box) && start.index >= jbox_numoutlets(start.box))
        object_error(start.box, "%s", str_tr("patchcord outlet out of range: deleting patchcord"));
    if (d && (!start.box || !end.box)) // only a cord that is being drawn may be loose
        return nullptr;
    if ((!start.box && !end.box) || (start.box && start.index < 0) || (end.box && end.index < 0))
        return nullptr;

    auto* line = (_jpatchline*)object_alloc(s_jpatchline_class);
    if (!line)
        return nullptr;
    line->patcher = patcher;
    // jpatchline_free takes a null trail for a cord that never began and returns at once, so the
    // trail has to be there before anything that must be undone.
    if (jpatchline_alloctrail(line, 0)) {
        object_free(line);
        return nullptr;
    }
    // Numbers only grow, so the greater one belongs to the younger cord; jbox_applytolines and
    // jpatchline_endsort go by that.
    line->number = ++s_newest;
    jpatchline_setbox(line, line->box1, start.box);
    jpatchline_setbox(line, line->box2, end.box);
    line->outletnum = start.index;
    line->inletnum = end.index;
    if (start.box)
        line->outlet = jbox_getoutlet(start.box, start.index);
    if (end.box)
        line->inlet = (object*)jbox_getinlet(end.box, end.index);
    line->straightthresh = 6;
    // No real place is -1, so the first one noted counts as a change even if it is 0.
    line->lastorder = -1;
    line->patchlinecolor = patcher->default_plcolor;
    long disabled = 0; // never connects, so another cord may lie between the same ports
    // Has to be known before the cord is connected below, as jpatchline_plugin adds no connection
    // for a disabled one.
    if (d && !dictionary_getlong(d, "disabled"_sym, &disabled))
        line->disabled = disabled != 0;
    jpatchline_disableoutlet(line);
    // Both ends are set, so no box is given. On failure object_free leads to jpatchline_free,
    // which takes the cord out of the tables again.
    if (start.box && end.box && jpatchline_completeconnection(line, nullptr, 0)) {
        object_free(line);
        return nullptr;
    }
    if (d) {
        apply_dictionary(line, d);
        jpatchline_keepentries(line, d);
        // Connecting has entered the cord here only if sorting is put off. Otherwise its outlet is
        // sorted already, and the order from the file isn't used.
        if (const auto waiting = s_unsorted.find(line); waiting != s_unsorted.end())
            dictionary_getdeflong(d, "order"_sym, &waiting->second.savedorder, -1);
    }
    jpatchline_initpaintmethod(line);
    jpatcher_linkline(patcher, line);
    tell(line, "newobject"_sym);
    long id, flags;
    if (d && !dictionary_getlong(d, "watchpoint_id"_sym, &id) &&
        !dictionary_getlong(d, "watchpoint_flags"_sym, &flags))
        jpatchline_addwiretap(line, id, flags);
    // Counted anew, because what was done since jpatchline_plugin may have sent messages; a cord
    // with only a source gets its first count here.
    if (line->outlet)
        line->connectserial = (int64_t)line->outlet->message_count;
    return line;
}

static void jpatchline_free(_jpatchline* line) {
    if (!line->trail) // never began
        return;
    const KeptPatcher kept(line->patcher);
    // Comes while the cord still has its boxes and numbers, by which corners are remembered.
    edits_keepcorners(line);
    // The animator's task points to this cord and must not outlive it.
    jpatchline_cancelanimations(line);
    if (line->outlet)
        outlet_cache_clearprobe(line->outlet, line);
    jpatchline_endprobe(line);
    if (line->connected && line->box1 && line->box2)
        jpatchline_unplug(line);
    // Whoever hears this still finds the cord linked in its patcher and at its boxes, though
    // unplugged.
    tell(line, "free"_sym);
    jpatcher_unlinkline(line->patcher, line);
    jpatchline_setbox(line, line->box1, nullptr);
    jpatchline_setbox(line, line->box2, nullptr);
    // By this jpatchline_endsort notices that a cord it was about to report is gone.
    s_unsorted.erase(line);
    sysmem_freeptr(std::exchange(line->trail, nullptr));
    jpatchline_freepath(line);
    jgraphics_destroy(std::exchange(line->graphics, nullptr));
    if (object* wiretap = std::exchange(line->wiretap, nullptr))
        object_free(wiretap);
}

// Passes a new "lastmessage" of the cord or its wiretap on to the patcher, and forgets the probed
// object when it is freed, so that no pointer to it is left.
static void* jpatchline_notify(_jpatchline* line, symbol*, symbol* message, void* sender,
                               void* data) {
    if (message == "attr_modified"_sym && data && (sender == line || sender == line->wiretap) &&
        object_method(data, "getname"_sym) == "lastmessage"_sym)
        tell(line, "watchpoint_gotmessage"_sym);
    if (message == "free"_sym && sender == line->probed)
        line->probed = nullptr;
    return nullptr;
}

// --- Colours

void jpatchline_getpatchlinecolor(_jpatchline* line, _jrgba* color) {
    main_thread_only();
    *color = line->customcolor ? line->patchlinecolor : line->patcher->default_plcolor;
}

void jpatchline_setcolor(_jpatchline* line, const _jrgba* color) {
    main_thread_only();
    line->patchlinecolor = *color;
    // jrgba_compare gives non-zero for equal colours. A cord that is given the default colour
    // therefore follows the patcher's default again, also when that changes later.
    line->customcolor = !jrgba_compare(color, &line->patcher->default_plcolor);
    tell(line, "color"_sym);
}

static long jpatchline_defaultattr(_jpatchline* line, symbol*) {
    return !line->customcolor;
}

static void jpatchline_setdefaultattr(_jpatchline* line, symbol*, long isdefault, long redraw) {
    // Only the flag changes. patchlinecolor keeps its value, which shows again when the flag is
    // set back.
    line->customcolor = !isdefault;
    if (redraw)
        jpatchline_notifychanged(line);
}

// The caller gets a new dictionary, or null. The colour is in it only if the cord has its own, so
// jpatchline_applyformatting leaves the colour of the other cord alone when this one had the
// default.
_dictionary* jpatchline_getformatting(_jpatchline* line) {
    main_thread_only();
    _dictionary* d = dictionary_new();
    if (!d)
        return nullptr;
    if (line->customcolor) {
        atom color[4];
        jrgba_to_atoms(&line->patchlinecolor, color);
        dictionary_appendatoms(d, "patchlinecolor"_sym, 4, color);
    }
    dictionary_appendlong(d, "disabled"_sym, line->disabled);
    dictionary_appendlong(d, "hidden"_sym, line->hidden);
    return d;
}

void jpatchline_applyformatting(_jpatchline* line, _dictionary* formatting) {
    main_thread_only();
    for (symbol* name : {"patchlinecolor"_sym, "hidden"_sym, "disabled"_sym})
        if (dictionary_hasentry(formatting, name))
            dictionary_getattribute(formatting, name, name, line);
}

// --- The class

void jpatchline_initclass() {
    main_thread_only();
    jpatchline_addpaintmethod("signal", jpatchline_paint_signal, 3, 3);
    jpatchline_addpaintmethod("vbl_matrix", jpatchline_paint_vbl_matrix, 3, 3);
    jpatchline_addpaintmethod("vbl_gl_texture", jpatchline_paint_vbl_gl_texture, 3, 3);
    jpatchline_addpaintmethod("multichannelsignal", jpatchline_paint_multichannelsignal, 3, 3);

    zubclass* c = class_new("jpatchline", (method)jpatchline_new, (method)jpatchline_free,
                            sizeof(_jpatchline), nullptr, ATYPE_GIMME, 0);
    jpatchline_addattributes(c);
// The message has the function's name without its prefix: METHOD(animate, ATYPE_CANT) makes
// jpatchline_animate answer to "animate", which the animator looks up by that name. The last 0
// ends the list of argument types.
#define METHOD(name, ...) class_addmethod(c, (method)jpatchline_##name, #name, __VA_ARGS__, 0)
    METHOD(insertsegment, ATYPE_LONG, ATYPE_FLOAT, ATYPE_FLOAT);
    METHOD(removesegment, ATYPE_LONG);
    METHOD(completeconnection, ATYPE_OBJ, ATYPE_LONG);
    METHOD(setmidpoint, ATYPE_LONG, ATYPE_FLOAT, ATYPE_FLOAT);
    METHOD(offsetmidpoints, ATYPE_FLOAT, ATYPE_FLOAT);
    METHOD(movesegment, ATYPE_GIMMEBACK);
    METHOD(hittest, ATYPE_GIMMEBACK);
    METHOD(straighten, ATYPE_GIMMEBACK);
    class_addmethod(c, (method)jpatchline_lineup, "lineup", 0);
    METHOD(route, 0);
    METHOD(pulsate, ATYPE_DEFLONG);
    METHOD(movementcost, ATYPE_CANT);
    METHOD(animate, ATYPE_CANT);
    METHOD(startprobe, ATYPE_CANT);
    METHOD(getprobevalue, ATYPE_CANT);
    METHOD(endprobe, ATYPE_CANT);
    METHOD(showprobe, ATYPE_CANT);
    METHOD(exitprobe, ATYPE_CANT);
    METHOD(eventprobe_start, ATYPE_CANT);
    METHOD(eventprobe_stop, ATYPE_CANT);
    // Written out, because the message is called "setdata" and not like the function.
    class_addmethod(c, (method)jpatchline_eventprobe_setdata, "setdata", ATYPE_CANT, 0);
    METHOD(eventprobe_getdata, ATYPE_CANT);
    METHOD(eventprobe_cleardata, ATYPE_CANT);
    METHOD(addwiretap, ATYPE_CANT);
    METHOD(removewiretap, ATYPE_CANT);
    METHOD(disablewiretap, ATYPE_CANT);
    METHOD(appendtodictionary, ATYPE_CANT);
    METHOD(getbounds, ATYPE_CANT);
    METHOD(paint, ATYPE_CANT);
    METHOD(notify, ATYPE_CANT);
    METHOD(defaultattr, ATYPE_CANT);
    METHOD(setdefaultattr, ATYPE_CANT);
#undef METHOD
    class_register("nobox"_sym, c);
    // jpatchline_new allocates from this class, so it has to be set before the first cord is made.
    s_jpatchline_class = c;
    preferences_define("patchline_curved", "long", "Curved Patch Cords", "onoff", "Patching", 0,
                       (method)jpatchline_attrget_patchline_curved,
                       (method)jpatchline_attrset_patchline_curved, 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
