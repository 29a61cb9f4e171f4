/*
 * Keeps the mappings of patchers and turns the events of sources into new parameter values. A
 * change of mappings runs inside an Edit, then changed() puts the table on the list of listeners
 * and sets a qelem, which later settles lost parameters, follows new ranges and tells the windows.
 * An event goes from parameter_map_offer to the listening tables; each copies its active mappings
 * before it sets a parameter, because a patch that runs then may change or free the table. A
 * record is owned by the list of its type and indexed by destination and by source, so insert and
 * remove must keep the three in step.
 */
#include "parameters/mapping/parameter_map.h"

#include "kernel/checks.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/watch.h"
#include "parameters/hub.h"
#include "parameters/mapping/sources.h"
#include "parameters/mapping/undoableedits.h"
#include "parameters/parameters.h"
#include "patcher/boxes/boxpath.h"
#include "patcher/editing/editorlog.h"
#include "patcher/functions.h"
#include "patcher/plugdevice.h"
#include "patcher/startupclasses.h"
#include "zub/registry.h"
#include "zub/systhread.h"

#include <algorithm>
#include <mutex>
#include <span>
#include <utility>

static zubclass* s_class;

// --- Changing and reading

namespace {
// Around a change: the scheduler's thread reads without the lock.
class Edit {
public:
    // The region comes first, then the lock. Code in the region takes the lock inside it, as
    // parameter_map_awaits does through parameter_map_hassource; with the opposite order here, two
    // threads could each hold what the other waits for.
    explicit Edit(maptable& maps) : lock(maps.lock) {
        critical_enter(nullptr);
        lock.lock();
    }
    ~Edit() {
        lock.unlock();
        critical_exit(nullptr);
    }
    Edit(const Edit&) = delete;

private:
    wordlock& lock;
};
} // namespace

// Null means that the type has no mapping at all, since remove drops a typemaps together with its
// last record.
static typemaps* maps_of(const maptable& maps, const symbol* type) {
    for (const auto& each : maps.types)
        if (each->type == type)
            return each.get();
    return nullptr;
}

// Takes no lock itself: the caller holds it, or is on the main thread, which makes the changes.
// The pointer is good until the record is removed.
static _parameter_mapinfo* find(const maptable& maps, const symbol* type, symbol* name) {
    typemaps* const t = maps_of(maps, type);
    if (!t)
        return nullptr;
    const auto found = t->bydestination.find(name);
    return found == t->bydestination.end() ? nullptr : found->second;
}

const _parameter_mapinfo* parameter_map_lookup_dst(_parameter_map* x, symbol* type, symbol* name) {
    return x ? find(*x->maps, type, name) : nullptr;
}

long parameter_map_doismapped(_parameter_map* x, symbol* type, symbol* name) {
    if (!x)
        return 0;
    const std::lock_guard hold(x->maps->lock);
    return find(*x->maps, type, name) != nullptr;
}

long parameter_map_ismapped(void* patcher, symbol* type, symbol* name) {
    main_thread_only();
    return parameter_map_doismapped(parameter_map_frompatcher(patcher, 0), type, name);
}

long parameter_map_domapcount_forsource(_parameter_map* x, symbol* type) {
    if (!x)
        return 0;
    const std::lock_guard hold(x->maps->lock);
    const typemaps* const t = maps_of(*x->maps, type);
    return t ? (long)t->records.size() : 0;
}

long parameter_map_mapcount_forsource(void* patcher, symbol* type) {
    return parameter_map_domapcount_forsource(parameter_map_frompatcher(patcher, 0), type);
}

// Those of one source, while nobody changes the table.
static std::span<_parameter_mapinfo* const> maps_from(const maptable& maps, const symbol* type,
                                                      symbol* name) {
    const typemaps* const t = maps_of(maps, type);
    if (!t)
        return {};
    // The span points into the vector that bysource holds, so a change of the table may leave it
    // dangling. Callers finish with it under the lock or within the region.
    const auto found = t->bysource.find(name);
    return found == t->bysource.end() ? std::span<_parameter_mapinfo* const>() : found->second;
}

bool parameter_map_hassource(_parameter_map* x, symbol* type, symbol* name) {
    if (!x)
        return false;
    const std::lock_guard hold(x->maps->lock);
    return std::ranges::any_of(maps_from(*x->maps, type, name),
                               [](const _parameter_mapinfo* m) { return m->active != 0; });
}

std::vector<symbol*> parameter_map_movedby(_parameter_map* x, symbol* type, symbol* name) {
    std::vector<symbol*> all;
    if (!x)
        return all;
    const std::lock_guard hold(x->maps->lock);
    for (const _parameter_mapinfo* const m : maps_from(*x->maps, type, name))
        if (m->active)
            all.push_back(m->dstname);
    return all;
}

std::vector<_parameter_mapinfo> parameter_map_getmaps(_parameter_map* x, symbol* type) {
    std::vector<_parameter_mapinfo> all;
    if (!x)
        return all;
    const std::lock_guard hold(x->maps->lock);
    for (const auto& each : x->maps->types)
        if (each->type == type || type == "all"_sym)
            for (const auto& record : each->records)
                all.push_back(*record);
    return all;
}

// --- Who hears events

// Changed within the scheduler's region, in which events come, or on the main thread.
static std::vector<_parameter_map*> s_listening;
static std::atomic<long> s_listeners; // how many there are
// Goes up with each change of the list, so that parameter_map_offer notices one in the middle of
// its loop by a single comparison.
static long s_generation;             // of the list

bool parameter_map_hasaudience() {
    return s_listeners.load(std::memory_order_relaxed) != 0;
}

bool parameter_map_awaits(symbol* type, symbol* name) {
    return std::any_of(s_listening.begin(), s_listening.end(), [=](_parameter_map* x) {
        return x->learntype == type || parameter_map_hassource(x, type, name);
    });
}

_parameter_map* parameter_map_otherlearner(const _parameter_map* x) {
    const auto found =
        std::find_if(s_listening.begin(), s_listening.end(),
                     [x](const _parameter_map* each) { return each != x && each->learning; });
    return found == s_listening.end() ? nullptr : *found;
}

void parameter_map_offer(_parameter_map_sourceevent* event) {
    if (!parameter_map_hasaudience())
        return;
    _parameter_map* few[16]; // enough for most, without an allocation
    std::vector<_parameter_map*> many;
    // The loop walks a copy, because a table that starts or stops listening meanwhile changes
    // s_listening and may move its storage. Up to 16 tables fit in `few`; with 17 the span is
    // pointed at `many` instead.
    std::span<_parameter_map*> all(few, std::min(s_listening.size(), std::size(few)));
    if (s_listening.size() > std::size(few))
        all = many = s_listening;
    else
        std::copy(s_listening.begin(), s_listening.end(), few);
    // While the number stands, the copy equals the list and needs no search. If a patch of the
    // first of three tables frees the second, the number rises, the second is no longer found and
    // is skipped, and the third still hears the event. A table that joins during the loop misses
    // it.
    const long generation = s_generation;
    for (_parameter_map* each : all) // a patch may free the next one
        if (generation == s_generation ||
            std::find(s_listening.begin(), s_listening.end(), each) != s_listening.end())
            parameter_map_event(each, event);
}

static void listen(_parameter_map* x, bool on) {
    const auto place = std::find(s_listening.begin(), s_listening.end(), x);
    if (on == (place != s_listening.end()))
        return;
    if (on)
        parameter_map_source_key_listen();
    // Events walk the list without a lock of its own, so entries, count and generation change
    // together inside their region.
    critical_enter(nullptr);
    if (on)
        s_listening.push_back(x);
    else
        s_listening.erase(place);
    s_listeners = (long)s_listening.size();
    ++s_generation;
    critical_exit(nullptr);
}

void parameter_map_listen(_parameter_map* x) {
    // `places` keeps a name after its mapping has gone, so a table that once had a mapping goes on
    // listening and its positions stay current.
    listen(x, x->learning || !x->maps->places.empty());
}

// Windows follow a little later.
static void changed(_parameter_map* x) {
    parameter_map_listen(x);
    qelem_set(x->changed);
}

// --- Changes

// False when there was none.
static bool remove(maptable& maps, const symbol* type, symbol* name) {
    needs_lock(maps.lock);
    typemaps* const t = maps_of(maps, type);
    const _parameter_mapinfo* const record = find(maps, type, name);
    if (!record)
        return false;
    // The record belongs to t->records and its srcname is still read here, so both indexes are
    // cleaned before the owner lets go of it.
    auto& source = t->bysource[record->srcname];
    std::erase(source, record);
    if (source.empty())
        t->bysource.erase(record->srcname);
    t->bydestination.erase(name);
    std::erase_if(t->records, [=](const auto& each) { return each.get() == record; });
    // Keeps the rule that no typemaps is empty, on which the tests of types.empty() rest. `t` is
    // gone after this.
    if (t->records.empty())
        std::erase_if(maps.types, [=](const auto& each) { return each.get() == t; });
    return true;
}

// Among those of its type; -1: there is none.
static long place_of(const maptable& maps, const symbol* type, symbol* name) {
    const typemaps* const t = maps_of(maps, type);
    const _parameter_mapinfo* const record = find(maps, type, name);
    if (!record)
        return -1;
    return std::find_if(t->records.begin(), t->records.end(),
                        [=](const auto& each) { return each.get() == record; }) -
           t->records.begin();
}

static void move_to(maptable& maps, const symbol* type, symbol* name, long place) {
    needs_lock(maps.lock);
    const long now = place_of(maps, type, name);
    // Moves go only towards the front. A missing mapping has `now` at -1 and leaves here too,
    // before the type is looked up without a test for null.
    if (place < 0 || place >= now)
        return;
    const auto first = maps_of(maps, type)->records.begin();
    // With records A B C D, `now` 3 and `place` 1, the result is A D B C. The indexes hold
    // pointers to records, not positions, so they need no change.
    std::rotate(first + place, first + now, first + now + 1);
}

long parameter_map_place(_parameter_map* x, symbol* type, symbol* name) {
    return x ? place_of(*x->maps, type, name) : -1;
}

void parameter_map_setplace(_parameter_map* x, symbol* type, symbol* name, long place) {
    const Edit edit(*x->maps);
    move_to(*x->maps, type, name, place);
}

// There must be no record of this type and destination yet: bydestination would point to the new
// one while the old one stayed in records and bysource.
static void insert(maptable& maps, const _parameter_mapinfo& m) {
    needs_lock(maps.lock);
    typemaps* t = maps_of(maps, m.srctype);
    if (!t) {
        t = maps.types.emplace_back(std::make_unique<typemaps>()).get();
        t->type = m.srctype;
    }
    // Each record has its own allocation, so the pointers in the two indexes survive when the
    // vector grows.
    _parameter_mapinfo* const kept =
        t->records.emplace_back(std::make_unique<_parameter_mapinfo>(m)).get();
    t->bydestination[m.dstname] = kept;
    t->bysource[m.srcname].push_back(kept);
    // A position that is already known stays; only a new name starts as not a number.
    maps.places.try_emplace(m.srcname, NAN);
}

long parameter_map_docreate_direct_imp(_parameter_map* x, const _parameter_mapinfo* m) {
    if (!x || !m || !parameter_map_global_verify_srctype(m->srctype))
        return KERR_GENERIC;
    _parameter_mapinfo copy = *m;
    copy.patcher = x->patcher;
    {
        const Edit edit(*x->maps);
        // Replacing keeps the position. With A B C and a new B, `place` is 1; remove leaves A C,
        // insert gives A C B, and move_to makes it A B C. Without an old one `place` is -1 and the
        // new one stays last. `m` is read again after the removal, so it must not be the table's
        // own record.
        const long place = place_of(*x->maps, m->srctype, m->dstname);
        remove(*x->maps, m->srctype, m->dstname);
        insert(*x->maps, copy);
        move_to(*x->maps, m->srctype, m->dstname, place);
    }
    changed(x);
    return KERR_NONE;
}

long parameter_map_dodelete_direct_imp(_parameter_map* x, symbol* type, symbol* name) {
    if (!x)
        return KERR_GENERIC;
    {
        const Edit edit(*x->maps);
        if (!remove(*x->maps, type, name))
            return KERR_GENERIC;
    }
    changed(x);
    return KERR_NONE;
}

long parameter_map_setoptions(_parameter_map* x, const _parameter_mapinfo* m) {
    {
        const Edit edit(*x->maps);
        _parameter_mapinfo* const kept = find(*x->maps, m->srctype, m->dstname);
        // Type and destination match through the lookup and the source is compared here, so the
        // keys of both indexes remain right when the whole record is overwritten in place.
        if (!kept || kept->srcname != m->srcname)
            return KERR_GENERIC;
        *kept = *m;
        kept->patcher = x->patcher;
    }
    changed(x);
    return KERR_NONE;
}

void parameter_map_clear(_parameter_map* x) {
    {
        const Edit edit(*x->maps);
        // Positions stay, so the table goes on listening if it ever had a mapping.
        x->maps->types.clear();
    }
    changed(x);
}

// --- Events

void parameter_map_noteplace(symbol* name, double value) {
    for (_parameter_map* const x : s_listening)
        if (const auto place = x->maps->places.find(name); place != x->maps->places.end())
            place->second = value;
}

// The active mappings of the source. Patches that run afterwards may change the table.
static size_t copy_active(maptable& maps, const _parameter_map_sourceevent& event,
                          _parameter_mapinfo& first, std::vector<_parameter_mapinfo>& others) {
    size_t count = 0;
    for (symbol* const name : {event.srcname, event.anyport}) {
        const auto place = maps.places.find(name);
        if (place == maps.places.end())
            continue;
        // The position moves on even if the mappings turn out to be off. If it was 0.2 and the
        // event brings 0.6, the copies get 0.2 in `last` and the table keeps 0.6.
        const double last = std::exchange(place->second, event.value);
        for (const _parameter_mapinfo* const each : maps_from(maps, event.srctype, name)) {
            if (!each->active)
                continue;
            _parameter_mapinfo& copy = count++ == 0 ? first : others.emplace_back();
            copy = *each;
            copy.last = last;
        }
    }
    return count;
}

// False when a patch has freed the table.
static bool set_parameter(_parameter_map* x, _parameter_map_sourceevent* event,
                          const _parameter_mapinfo& m) {
    double value = event->value, result = 0;
    // Either call may rewrite `value` or hold the parameter where it is. The answer is true then,
    // as the table is still there and the caller goes on with its next mapping.
    if (parameter_map_apply_pickup(&m, &value) ||
        parameter_map_apply_relative(&m, event->raw, &value))
        return true;
    const auto custommap = event->source ? event->source->custommap : nullptr;
    if (!custommap)
        result = parameter_map_default_mapping(&m, value);
    else if (custommap(event->source->source, &m, value, &result))
        return true;
    // Reached only with something to set: an event held back by pickup or by the source's own
    // function isn't marked as used by this mapping.
    event->result |= 1;
    atom a;
    atom_setfloat(&a, result);
    if (event->flags & MAP_PRESS) // each one counts
        if (void* const p = object_parameter_get_param_object(m.patcher, m.dstname))
            param_object_repeat((param_object*)p);
    // Setting the parameter can run a patch that frees `x`. `m` is the caller's copy and outlives
    // that; the watch decides whether feedback is sent and whether the caller may go on.
    const ObjectWatch there(x);
    if (!parameter_api_setvalue(m.patcher, m.dstname, 1, &a) && there.x)
        parameter_map_event_handle_outgoing_event(x, event, &m);
    return there.x != nullptr;
}

void parameter_map_event(_parameter_map* x, _parameter_map_sourceevent* event) {
    if (x->learning && !jpatcher_is_in_zubtilde(x->patcher) && parameter_map_learn(x, event))
        return;
    _parameter_mapinfo first;
    std::vector<_parameter_mapinfo> others;
    // copy_active stands first in the chain, so positions are noted even where
    // jpatcher_is_in_zubtilde then ends the event.
    if (!copy_active(*x->maps, *event, first, others) || jpatcher_is_in_zubtilde(x->patcher) ||
        !set_parameter(x, event, first))
        return;
    for (const _parameter_mapinfo& each : others)
        if (!set_parameter(x, event, each))
            return;
}

// --- What parameters tell

static bool is_leaving(const _parameter_map* x, symbol* name) {
    const std::vector<symbol*>& names = x->maps->leaving;
    return std::find(names.begin(), names.end(), name) != names.end();
}

void parameter_map_parameterchanged(void* patcher, const param_object* p, symbol* setting) {
    main_thread_only();
    if (setting != param_sym(parameter_range) && setting != param_sym(parameter_mmin) &&
        setting != param_sym(parameter_mmax) && setting != param_sym(parameter_enum) &&
        setting != param_sym(parameter_type))
        return;
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (!x || jpatcher_isfreeing(x->patcher))
        return;
    // It may be half way: a minimum is set before its maximum.
    const std::lock_guard hold(x->maps->lock);
    auto& ranged = x->maps->ranged;
    if (x->maps->types.empty() ||
        std::find(ranged.begin(), ranged.end(), p->longname) != ranged.end())
        return;
    ranged.push_back(p->longname);
    qelem_set(x->changed);
}

void parameter_map_parameterrenamed(void* patcher, symbol* from, symbol* to) {
    main_thread_only();
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (!x)
        return;
    parameter_map_rename_outgoing(x, from, to);
    // The walk is over the known types, not over the table's own list, which loses an entry when
    // the last mapping of a type is deleted.
    for (symbol* type : parameter_map_types()) {
        const _parameter_mapinfo* const record = parameter_map_lookup_dst(x, type, from);
        if (!record)
            continue;
        _parameter_mapinfo renamed = *record;
        renamed.dstname = to;
        // Creating under a name that has no mapping appends. With B at 1 in A B C D, deletion
        // leaves A C D, creation gives A C D B, and setting the place brings back A B C D, so the
        // place must be read first.
        const long place = parameter_map_place(x, type, from);
        parameter_map_dodelete_direct_imp(x, type, from);
        parameter_map_docreate_direct_imp(x, &renamed);
        parameter_map_setplace(x, type, to, place);
    }
}

static void keep_within(_parameter_mapinfo* m, double min, double max) {
    // With a range of 0 to 50, a mapping from 10 to 40 stays. One from 100 to 20 goes beyond it
    // and is inverted, so it becomes 50 to 0, not a clipped 50 to 20.
    if (std::min(m->min, m->max) >= min && std::max(m->min, m->max) <= max)
        return;
    const bool inverted = m->min > m->max;
    m->min = inverted ? max : min;
    m->max = inverted ? min : max;
}

static void keep_within(maptable& maps, symbol* name, double min, double max) {
    const Edit edit(maps);
    for (const auto& type : maps.types)
        if (const auto found = type->bydestination.find(name); found != type->bydestination.end())
            keep_within(found->second, min, max);
}

void parameter_map_fit(void* patcher, _parameter_mapinfo* m) {
    param_apiinfo info = {};
    if (!parameter_api_getinfo(patcher, m->dstname, &info))
        keep_within(m, info.min, info.max);
}

// In an edit of `inside`, undo and redo set the mappings as well.
static void follow_ranges(_parameter_map* x, void* inside) {
    std::vector<symbol*> names;
    {
        const std::lock_guard hold(x->maps->lock);
        // Taken out under the lock and worked on without it: keep_within below takes the same
        // lock, and names that are added meanwhile wait for the next round.
        names.swap(x->maps->ranged);
    }
    for (symbol* name : names) {
        param_apiinfo info = {};
        if (parameter_api_getinfo(x->patcher, name, &info))
            continue;
        // These are copies, because keep_within changes the records themselves and the old limits
        // are still needed for the comparison and for `was`.
        std::vector<_parameter_mapinfo> before;
        for (symbol* type : parameter_map_types())
            if (const _parameter_mapinfo* const m = parameter_map_lookup_dst(x, type, name))
                before.push_back(*m);
        keep_within(*x->maps, name, info.min, info.max);
        for (const _parameter_mapinfo& old : before) {
            const _parameter_mapinfo* const now = parameter_map_lookup_dst(x, old.srctype, name);
            if (!now || (now->min == old.min && now->max == old.max))
                continue;
            _dictionary *const was = parameter_mapinfo_todictionary(&old, 1),
                               *const is = parameter_mapinfo_todictionary(now, 1);
            if (was && is)
                jpatchercontroller_mapping_followed(inside, was, is);
            for (_dictionary* const d : {was, is})
                if (d)
                    object_free(d);
        }
    }
}

void parameter_map_followranges(_parameter_map* x) {
    follow_ranges(x, x->patcher);
}

void parameter_map_parametergoes(void* patcher, const param_object* p, void* inside) {
    main_thread_only();
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    // The name is only noted here. The mapping stays until parameter_map_settle finds out whether
    // the parameter is back, may return or is lost.
    if (x && !x->maps->types.empty() && !jpatcher_isfreeing(x->patcher) &&
        jpatchercontroller_isedited(inside) && !is_leaving(x, p->longname)) {
        x->maps->leaving.push_back(p->longname);
        qelem_set(x->changed); // no edit may be there to settle it
    }
}

static bool is_there(const _parameter_map* x, symbol* name) {
    const auto* const p = (param_object*)object_parameter_get_param_object(x->patcher, name);
    return p && p->owner && p->enabled && p->bogus == BOGUS_LIVE;
}

// Its box got a text that names nothing, and may get the right one yet.
static bool may_return(const _parameter_map* x, symbol* name) {
    const auto* const p = (param_object*)object_parameter_get_param_object(x->patcher, name);
    return p && !p->owner && p->deadpath &&
           boxpath_ismissing((_jpatcher*)x->patcher, p->deadpath->name);
}

void parameter_map_settle(void* patcher) {
    main_thread_only();
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (!x || jpatcher_isfreeing(x->patcher))
        return;
    mappings_forgetlost(patcher);
    // The list is emptied before the walk, so names that are put back below land in a fresh one
    // and wait for the next call instead of being met again in this loop.
    for (symbol* name : std::exchange(x->maps->leaving, {})) {
        if (is_there(x, name))
            continue;
        if (may_return(x, name)) {
            x->maps->leaving.push_back(name);
            continue;
        }
        for (symbol* type : parameter_map_types()) {
            const _parameter_mapinfo* const m = parameter_map_lookup_dst(x, type, name);
            _dictionary* const d = m ? parameter_mapinfo_todictionary(m, 1) : nullptr;
            if (!d)
                continue;
            // The place has to be read while the mapping exists, as it would be -1 after the
            // deletion. The dictionary, too, is made from the record that the deletion frees.
            dictionary_appendlong(d, "place"_sym, parameter_map_place(x, type, name));
            jpatchercontroller_mapping_lost(patcher, d);
            parameter_map_dodelete_direct_imp(x, type, name);
            object_free(d);
        }
    }
    follow_ranges(x, patcher);
}

// --- Windows

void parameter_map_updatewindow(_parameter_map* x, void* window) {
    std::vector<_parameter_mapinfo> all = parameter_map_getmaps(x, "all"_sym);
    // The window gets the address of a local list, so it must take what it needs before the call
    // returns.
    object_method(window, "addsomerows"_sym, &all);
}

static void parameter_map_qfn(_parameter_map* x) {
    const ObjectWatch there(x);
    // In the middle of an editing step the names stay in `leaving`, and no mapping is given up
    // yet.
    if (!x->maps->leaving.empty() && !editorlog_isamidstep(x->patcher))
        parameter_map_settle(x->patcher);
    parameter_map_followranges(x);
    object_notify(x, "updatewindow"_sym, nullptr);
    // Whoever hears the notice could bring about the end of `x`, hence the test before it is used
    // again.
    if (there.x)
        parameter_map_repaintfocus(x);
}

// --- Life

static _parameter_map* parameter_map_new(void* patcher) {
    auto* const x = (_parameter_map*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->patcher = (_jpatcher*)patcher;
    x->maps = new maptable;
    x->changed = qelem_new(x, (method)parameter_map_qfn);
    object_register("nobox"_sym, symbol_unique(), x);
    return x;
}

static void parameter_map_free(_parameter_map* x) {
    // The order matters: off the list first, so that no further event arrives, then the qelem,
    // whose function reads the maps, and the maps themselves last.
    listen(x, false);
    qelem_free(x->changed);
    parameter_map_free_outgoing(x);
    delete x->maps;
}

_parameter_map* parameter_map_frompatcher(void* patcher, long create) {
    // A patcher shares the table of its hub holder, so asking from either gives the same one.
    _jpatcher* const holder = patcher ? jpatcher_get_hubholder(patcher) : nullptr;
    void* x = nullptr;
    if (holder)
        object_obex_lookup(holder, "##parameter_maps##"_sym, &x);
    if (x || !create || !holder || jpatcher_isfreeing(holder) || !s_class)
        return (_parameter_map*)x;
    if ((x = parameter_map_new(holder)))
        object_obex_store(holder, "##parameter_maps##"_sym, x);
    return (_parameter_map*)x;
}

void parameter_map_initpatcher(void* patcher) {
    main_thread_only();
    parameter_map_frompatcher(patcher, 1);
}

void parameter_map_leavepatcher(void* patcher) {
    main_thread_only();
    void* x = nullptr;
    // Looks at the patcher itself, not at its hub holder: a patcher that only shares a table must
    // not take it along when it goes.
    if (object_obex_lookup(patcher, "##parameter_maps##"_sym, &x) || !x)
        return;
    // Unhooked before it is freed, so that parameter_map_frompatcher cannot find a table that is
    // on its way out.
    object_obex_chuck(patcher, "##parameter_maps##"_sym);
    object_free(x);
}

long parameter_map_iskeptby(void* patcher) {
    main_thread_only();
    void* x = nullptr;
    return !object_obex_lookup(patcher, "##parameter_maps##"_sym, &x) && x;
}

// One that is closing has nothing left to show.
static bool shows_something(void* window) {
    return object_method(window, "getpatcherview"_sym) ||
           object_method(window, "makepatcherview"_sym, 0);
}

void* parameter_map_showwindow(_parameter_map* x) {
    main_thread_only();
    void* window = nullptr;
    object_obex_lookup(x, "##mappingswindow##"_sym, &window);
    // A stored window for which no view can be had is given up, and a new one is stored under the
    // same key.
    if (window && shows_something(window))
        return window;
    window = object_new("nobox"_sym, "parameter_map_window"_sym, x);
    if (!window)
        return nullptr;
    object_obex_storeflags(x, "##mappingswindow##"_sym, window, KFLAG_REF);
    object_method(window, "makepatcherview"_sym, 0);
    return window;
}

void parameter_map_init() {
    if (s_class)
        return;
    zubclass* const c =
        class_new("_parameter_map", (method)parameter_map_new, (method)parameter_map_free,
                  sizeof(_parameter_map), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_parameter_map, obex));
    class_addmessages(c, {{"updatewindow", (method)parameter_map_updatewindow}});
    class_register("nobox"_sym, c);
    // parameter_map_frompatcher makes no table while this is null, so patchers get theirs only
    // from here on.
    s_class = c;
    parameter_map_outgoing_initclass();
    parameter_map_global_new();
    mappings_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
