/*
 * Keeps the parameters of a patcher: their order, their indices, their names and the remotes that
 * refer to them. A hub has two records. One is current, and the other is filled by a gather and
 * takes over in a swap, so a new numbering can be prepared while the old one stays in use. Each
 * parameter carries a bit for each record that lists it. Changes to the records are made inside
 * the owner's scheduler region. The hub lives in its patcher's obex and hears from the patcher
 * when to gather, when to remove hubs below it, and when the patcher is freed.
 */
#include "parameters/hub.h"

#include "kernel/attributes/registry.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/obex.h"
#include "kernel/object/patcheraround.h"
#include "parameters/mapping.h"
#include "parameters/mapping/banks.h"
#include "parameters/parameters.h"
#include "patcher/functions.h"
#include "system/schedulerregion.h"
#include "zub/atom.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <source_location>

static zubclass* s_param_hub_class;

// Checks that the caller holds the region, and does so only when checks are on. The default
// argument is evaluated at the call, so a report names the calling function's line.
static void needs_scheduler_region(void* patcher,
                                   std::source_location where = std::source_location::current()) {
    if (g_checks)
        needs_region(scheduler_get_timer_critical(scheduler_fromobject(patcher)), where);
}

// The order.

long param_hub_param_sort_byorder(const param_object* a, const param_object* b) {
    return a->order != b->order ? a->order < b->order
                                : strcmp(a->longname->name, b->longname->name) < 0;
}

// Leaves ties open on purpose for sorted(), which settles them by how recently a parameter was
// added.
static bool before(const param_object* a, const param_object* b) {
    return a->order < b->order;
}

// Those that came last wait behind the sorted ones. Each belongs before all that have the same
// order.
static const std::vector<param_object*>& sorted(hubdata& d, param_record& r) {
    if (r.sorted == r.parameters.size())
        return r.parameters;
    const SchedulerRegion region(d.owner);
    const auto middle = r.parameters.begin() + (long)r.sorted;
    std::reverse(middle, r.parameters.end());
    std::stable_sort(middle, r.parameters.end(), before);
    std::vector<param_object*> all(r.parameters.size());
    std::merge(middle, r.parameters.end(), r.parameters.begin(), middle, all.begin(), before);
    r.parameters = std::move(all);
    r.sorted = r.parameters.size();
    return r.parameters;
}

// The reference is to the live list, which adding, removing or sorting changes. Copy it before
// doing anything that may free or move parameters.
const std::vector<param_object*>& param_hub_parameters(param_hub* hub) {
    static const std::vector<param_object*> none;
    return hub->data->current ? sorted(*hub->data, *hub->data->current) : none;
}

// The first record gives 1 and the second 2. The record must be an element of d.records, since its
// position is taken from its address.
static uint8_t bit_of(const hubdata& d, const param_record& r) {
    return uint8_t(1 << (&r - d.records));
}

// Leaves r.sorted alone, which is how sorted() later knows that there is a tail to merge. The
// caller must hold the region.
static void append(hubdata& d, param_record& r, param_object* p) {
    needs_scheduler_region(d.owner);
    r.parameters.push_back(p);
    p->listed |= bit_of(d, r);
}

// Does nothing when the record does not list the parameter, so it may be called for both records
// without a check.
static void remove(hubdata& d, param_record& r, param_object* p) {
    needs_scheduler_region(d.owner);
    if (!(p->listed & bit_of(d, r)))
        return;
    const auto place = std::find(r.parameters.begin(), r.parameters.end(), p);
    // The sorted part shrinks only if the parameter stood in it: with 3 sorted, removing position
    // 1 leaves 2, while removing position 4 leaves 3.
    r.sorted -= place - r.parameters.begin() < (long)r.sorted;
    r.parameters.erase(place);
    p->listed &= uint8_t(~bit_of(d, r));
    // The slot is emptied rather than erased, because the index of each later parameter is its
    // position in this list.
    std::replace(r.indexed.begin(), r.indexed.end(), p, (param_object*)nullptr);
    std::erase(r.files, p);
}

// With no current record yet this is the first one.
static param_record& other_record(hubdata& d) {
    return d.current == &d.records[0] ? d.records[1] : d.records[0];
}

// A count of 0 still means gathered; a negative one marks a record that no gather has filled.
static bool is_gathered(const param_record& r) {
    return r.count >= 0;
}

// Parameters come and go.

// Mostly nobody listens.
static void tell(param_hub* hub, symbol* message, void* data) {
    if (object_heard(hub))
        registry_tell(hub, message, data);
}

// Puts p in the very slots that old had, so that order and index stay the same. Any entry p
// already has is removed first, or it would be listed twice. Index and skipped belong to the
// current record and are copied just for that one.
static void take_place(hubdata& d, param_record& r, param_object* old, param_object* p) {
    needs_scheduler_region(d.owner);
    remove(d, r, p);
    std::replace(r.parameters.begin(), r.parameters.end(), old, p);
    std::replace(r.indexed.begin(), r.indexed.end(), old, p);
    std::replace(r.files.begin(), r.files.end(), old, p);
    old->listed &= uint8_t(~bit_of(d, r));
    p->listed |= bit_of(d, r);
    if (&r == d.current) {
        p->index = old->index;
        p->skipped = old->skipped;
    }
}

// The caller must already hold the scheduler region, as append and take_place check for it and
// none is entered here. A predecessor that is still listed hands its place to p.
void param_hub_add_parameter(param_hub* hub, param_object* p, param_object* predecessor) {
    main_thread_only();
    hubdata& d = *hub->data;
    if (!d.current)
        d.current = &d.records[0];
    const size_t total = d.current->parameters.size() + 1;
    for (param_record& r : d.records) {
        // A gathered record that waits for its swap gets the parameter too; otherwise the swap
        // would lose it.
        if (&r != d.current && !is_gathered(r))
            continue;
        if (predecessor && predecessor->listed & bit_of(d, r))
            take_place(d, r, predecessor, p);
        else if (!(p->listed & bit_of(d, r)))
            append(d, r, p);
    }
    // With 10 parameters listed, total is 11, and a capacity below that grows to 22. Doubling
    // keeps this rare, and the lock covers the moment when the list moves in memory.
    if (d.changes.capacity() < total) { // marking a change makes no room
        const std::lock_guard hold(d.lock);
        d.changes.reserve(2 * total);
    }
    tell(hub, param_sym(param_add), p);
}

// Listeners hear that the parameter is gone, but it stays in the records; param_hub_forget is what
// takes it out.
void param_hub_nameless(param_hub* hub, param_object* p) {
    main_thread_only();
    object_notify(hub, param_sym(param_remove), p);
}

// Clears both lists under the lock, so that neither keeps a pointer to a parameter that is going
// away.
static void unmark(hubdata& d, param_object* p) {
    const std::lock_guard hold(d.lock);
    for (auto* list : {&d.changes, &d.working})
        std::erase_if(*list, [p](const changed_parameter& c) { return c.parameter == p; });
    p->marked = 0;
}

// Drops every reference the hub keeps in its records, change lists and selection, but does not
// free the parameter. Listeners are told last, when it no longer has a hub.
void param_hub_forget(param_hub* hub, param_object* p) {
    main_thread_only();
    hubdata& d = *hub->data;
    const SchedulerRegion region(d.owner);
    for (param_record& r : d.records)
        remove(d, r, p);
    unmark(d, p);
    if (d.selected == p)
        d.selected = nullptr;
    // The exchange sets the parameter's share to 0, so it cannot be subtracted from the count
    // twice.
    d.orphans -= std::exchange(p->orphaned, 0);
    p->hub = nullptr;
    object_notify(hub, param_sym(param_remove), p);
}

void param_hub_modified(param_hub* hub, param_object* p, symbol* name, void* attribute) {
    _jpatcher* const owner = hub->data->owner;
    if (name == param_sym(parameter_bogus) && hub->data->selected == p)
        hub->data->selected = nullptr;
    // This record lives on the stack, so listeners may use it during the call but must not keep
    // its address.
    param_modification record = {p, name, attribute};
    tell(hub, param_sym(param_modify), &record);
    parameter_map_parameterchanged(owner, p, name);
}

// Sorts out news from a parameter by the name of the attribute that changed. A live value takes
// the short path and is not reported as a modification, valueof marks the blob and is also
// reported, and a change of the maximum is dropped.
void param_hub_heard(param_hub* hub, param_object* p, symbol*, void* data) {
    auto* const name = data ? (symbol*)object_method(data, common_sym(getname)) : nullptr;
    if (!name)
        return;
    if (name == param_sym(parameter_liveval) || name == param_sym(valueof))
        param_hub_blobchanged(hub, p);
    if (name == param_sym(parameter_liveval)) {
        param_hub_update_values_for_param(hub, p);
        return;
    }
    if (name == param_sym(parameter_maxval))
        return;
    if (name == param_sym(parameter_order)) {
        const SchedulerRegion region(hub->data->owner);
        for (param_record& r : hub->data->records)
            if (p->listed & bit_of(*hub->data, r)) {
                // Merging the tail first makes r.sorted cover the whole list. Without that, the
                // next call of sorted() would take the end of the freshly sorted list for new
                // arrivals and reverse those with equal order.
                sorted(*hub->data, r);
                std::stable_sort(r.parameters.begin(), r.parameters.end(),
                                 param_hub_param_sort_byorder);
            }
    }
    param_hub_modified(hub, p, name, data);
}

// Gathering.

static bool is_automatable(const param_object* p) {
    return p->owner && is_numeric(p) && p->bogus == BOGUS_LIVE && p->invisible == VISIBLE_AUTOMATED;
}

// True only for an object directly in the owner; one in a patcher further down gives false.
static bool param_hub_toplevel_filter(const hubdata& d, void* x) {
    void* const patcher = patcher_around(x);
    return patcher == d.owner;
}

// Frees the parameters whose owners are gone.
static void param_hub_prune(param_hub* hub) {
    // Collected first and freed afterwards, because freeing a parameter may change the list that
    // is being walked.
    std::vector<param_object*> gone;
    if (!hub->data->orphans)
        return;
    for (param_object* p : param_hub_parameters(hub))
        if (is_bogus(p))
            gone.push_back(p);
    for (param_object* p : gone)
        object_free(p);
}

long param_hub_hasbogusparameters(param_hub* hub) {
    main_thread_only();
    return hub->data->orphans > 0;
}

// New means that it could be automated but has no index yet. Those a gather chose to skip are not
// counted.
bool param_hub_hasnewparameters(param_hub* hub) {
    main_thread_only();
    const std::vector<param_object*>& all = param_hub_parameters(hub);
    return std::any_of(all.begin(), all.end(), [](const param_object* p) {
        return p->index < 0 && is_automatable(p) && !p->skipped;
    });
}

// Clears the bits before the lists, as the lists are needed to find the parameters. The record is
// then in its initial state and has to be gathered again before a swap.
static void release(hubdata& d, param_record& r) {
    needs_scheduler_region(d.owner);
    for (param_object* p : r.parameters)
        p->listed &= uint8_t(~bit_of(d, r));
    r = {};
}

static long last_index(void* remote) {
    return object_attr_getlong(remote, "lastindex"_sym);
}

// When keep is set and the current record has remotes, those directly in the owner are taken from
// that record alone, so new ones there are left out. Remotes further down always come from the
// owner's table. The result is sorted by the index each remote had last, and the stable sort keeps
// the collected order among equals.
static void gather_remotes(hubdata& d, param_record& target, long keep) {
    void* table = nullptr;
    object_obex_lookup(d.owner, param_sym(_remote_hash), &table);
    std::vector<void*> remotes;
    const bool known = keep && d.current && !d.current->remotes.empty();
    if (known)
        for (void* remote : d.current->remotes)
            if (remote && param_hub_toplevel_filter(d, remote))
                remotes.push_back(remote);
    for (symbol* const key : keys_of((_hashtab*)table)) {
        void* remote = nullptr;
        hashtab_lookup((_hashtab*)table, key, &remote);
        if (remote && !(known && param_hub_toplevel_filter(d, remote)))
            remotes.push_back(remote);
    }
    std::stable_sort(remotes.begin(), remotes.end(),
                     [](void* a, void* b) { return last_index(a) < last_index(b); });
    target.remotes = std::move(remotes);
    target.remotecount = (long)target.remotes.size();
}

// Fills the record that is not current, so the indices in use do not change until
// param_hub_swap_data. With keep set, parameters directly in the owner that have no index are
// marked as skipped and stay without one; a gather with keep 0 lets them in. Without an owner it
// does nothing.
void param_hub_gather(param_hub* hub, long keep) {
    main_thread_only();
    hubdata& d = *hub->data;
    if (!d.owner)
        return;
    const SchedulerRegion region(d.owner);
    param_hub_prune(hub);
    param_record& target = other_record(d);
    release(d, target);
    for (param_object* p : param_hub_parameters(hub)) {
        append(d, target, p);
        p->skipped = keep && p->index < 0 && p->owner && param_hub_toplevel_filter(d, p->owner);
    }
    std::stable_sort(target.parameters.begin(), target.parameters.end(),
                     param_hub_param_sort_byorder);
    // The full sort has just been done, so there is no tail. Leaving this at 0 would make sorted()
    // reverse equal entries.
    target.sorted = target.parameters.size();
    target.count = std::count_if(target.parameters.begin(), target.parameters.end(),
                                 [](auto* p) { return is_automatable(p) && !p->skipped; });
    gather_remotes(d, target, keep);
    for (param_object* p : target.parameters)
        if (p->type == PARAMETER_TYPE_FILE && p->bogus == BOGUS_LIVE)
            target.files.push_back(p);
    target.filecount = (long)target.files.size();
}

static void send_index(void* remote, long index) {
    object_method(remote, "index"_sym, index);
}

// Makes the gathered record current and numbers its parameters. It returns at once if nothing was
// gathered, and so does a second call in a row, since the old record is released here.
void param_hub_swap_data(param_hub* hub) {
    main_thread_only();
    hubdata& d = *hub->data;
    param_record& target = other_record(d);
    if (!is_gathered(target))
        return;
    {
        const SchedulerRegion region(d.owner);
        // Numbering is done here and not in the gather, as parameters may have come, gone or
        // changed in between. Three parameters of which the second cannot be automated get 0, -1
        // and 1.
        target.indexed.clear();
        for (param_object* p : sorted(d, target)) {
            const bool indexed = is_automatable(p) && !p->skipped;
            p->index = indexed ? (int64_t)target.indexed.size() : -1;
            if (indexed)
                target.indexed.push_back(p);
        }
        target.count = (long)target.indexed.size();
        param_record* const old = std::exchange(d.current, &target);
        if (old) {
            // The old remotes must be detached before the release empties their list. The new ones
            // are attached after that, so a remote in both records ends up attached.
            for (void* remote : old->remotes)
                if (remote)
                    object_detach_byptr(hub, remote);
            release(d, *old);
        }
        for (void* remote : target.remotes)
            object_attach_byptr_register(hub, remote, "nobox"_sym);
    }
    // Sent after the region has been left, so that the remotes' own code does not run inside it.
    for (size_t i = 0; i < target.remotes.size(); ++i)
        send_index(target.remotes[i], (long)i);
    if (d.plugdevice)
        defer_low(hub, (method)param_hub_gather_automation_state, nullptr, 0, nullptr);
}

void param_hub_gatherandswap(param_hub* hub) {
    main_thread_only();
    param_hub_gather(hub, 0);
    param_hub_swap_data(hub);
}

// Does the exchange in both records, where old is listed, so it also survives a swap that is still
// to come.
static void param_hub_substitute_curdata(param_hub* hub, param_object* old, param_object* p) {
    hubdata& d = *hub->data;
    const SchedulerRegion region(d.owner);
    for (param_record& r : d.records)
        if (old && p && old->listed & bit_of(d, r))
            take_place(d, r, old, p);
}

// Hubs below the one that counts. A patcher has one of its own when it was made before it got its
// place.

static void delete_names(param_hub* hub) {
    hubdata& d = *hub->data;
    if (!d.names)
        return;
    const SchedulerRegion region(d.owner);
    for (param_record& r : d.records)
        for (param_object* p : r.parameters) {
            p->registeredas = nullptr; // another patcher may get the same address
            p->registryname = ps_;
            p->registered = 0;
        }
    if (d.owner)
        object_obex_chuck(d.owner, param_sym(_parameter_hash));
    object_free(std::exchange(d.names, nullptr));
}

// Leaves a patcher that is its own hub holder alone. Otherwise its hub goes and the parameters
// move on: those with an owner are loaded again and so find the hub that counts, while those
// without one are freed.
static long param_hub_do_delete_sub_hubs(_jpatcher* patcher) {
    auto* const hub = (param_hub*)parameter_get_hub_for_patcher(patcher, 0);
    if (!hub || jpatcher_get_hubholder(patcher) == patcher)
        return 0;
    // A copy, because the hub and its lists are freed before the loop below uses it.
    const std::vector<param_object*> homeless = param_hub_parameters(hub);
    delete_names(hub);
    object_obex_chuck(patcher, param_sym(_parameter_hub));
    object_free(hub);
    parameter_map_leavepatcher(patcher);
    for (param_object* p : homeless) // to the other hub
        if (p->owner)
            param_object_loadfn(p);
        else
            object_free(p);
    return 0;
}

// Acts only for a hub whose owner is its own hub holder; a lower one leaves the work to the hub
// above.
static void param_hub_highlander(param_hub* hub) {
    _jpatcher* const owner = hub->data->owner;
    if (owner && jpatcher_get_hubholder(owner) == owner)
        jpatcher_traverse(owner, (method)param_hub_do_delete_sub_hubs, nullptr, nullptr);
}

// The owner's own news.

static void hear_owner(param_hub* hub, symbol* message) {
    hubdata& d = *hub->data;
    if (message == "pupdate"_sym) {
        param_hub_gather(hub, 1);
        if (!d.plugdevice)
            param_hub_swap_data(hub);
    } else if (message == "loadbang_start"_sym && !d.highlanderqueued) {
        d.highlanderqueued = true;
        param_hub_highlander(hub);
    } else if (message == common_sym(free)) {
        // Tells param_hub_free that the parameters have nowhere else to go and must be freed with
        // the hub. The owner is cleared last, because delete_names still needs it for the region
        // and the obex.
        d.ownerfreed = true;
        object_detach_byptr(hub, d.owner);
        delete_names(hub);
        d.owner = nullptr;
    }
}

void param_hub_notify(param_hub* hub, symbol*, symbol* message, void* sender, void*) {
    hubdata& d = *hub->data;
    if (sender == d.owner) {
        hear_owner(hub, message);
    } else if (message == common_sym(free)) {
        object_detach_byptr(hub, sender);
        for (void** window : {&d.window, &d.bankswindow})
            if (sender == *window)
                *window = nullptr;
        // Empties the slots and keeps their number, so the other remotes stay at the index they
        // were sent.
        for (param_record& r : d.records)
            std::replace(r.remotes.begin(), r.remotes.end(), sender, (void*)nullptr);
    }
}

// Lookups.

long param_hub_get_param_index(param_hub* hub, symbol* name) {
    void* found = nullptr;
    if (hub->data->names)
        hashtab_lookup(hub->data->names, name, &found);
    const auto* const p = (param_object*)found;
    return p && is_numeric(p) && p->index >= 0 ? p->index : -1;
}

// Hands out a new sysmem array that belongs to the caller; the parameters in it do not. With no
// parameters, or no memory, the result is null with a count of 0, and the copy then does nothing.
void param_hub_getparamarray(param_hub* hub, long* count, param_object*** parameters) {
    const auto& all = param_hub_parameters(hub);
    *parameters =
        all.empty() ? nullptr : (param_object**)sysmem_newptr(all.size() * sizeof(param_object*));
    *count = *parameters ? (long)all.size() : 0;
    std::copy_n(all.begin(), *count, *parameters);
}

void* param_hub_owner_get(param_hub* hub) {
    return hub->data->owner;
}

static long param_hub_has_gathered(param_hub* hub) {
    return hub->data->current && is_gathered(*hub->data->current);
}

static long param_hub_hasparameters(param_hub* hub) {
    const auto& all = param_hub_parameters(hub);
    return std::any_of(all.begin(), all.end(), [](auto* p) { return p->bogus == BOGUS_LIVE; });
}

// Goes by way of the index, so it finds only numeric parameters that a swap has numbered.
// object_parameter_get_param_object reads the name table directly and has no such limit.
static void* param_hub_getnamedparameter(param_hub* hub, symbol* name, param_object** result) {
    param_object* const found = param_hub_atindex(hub, param_hub_get_param_index(hub, name));
    if (result)
        *result = found;
    return found;
}

// A patcher that is about to be freed takes its parameters along, but not their names.
static long bogusify_one(void*, void* x) {
    if (param_object* const p = object_parameter_getparameter(x)) {
        // The object lets go of its parameter before that is made bogus, so it can no longer be
        // reached from there.
        object_obex_chuck(x, param_sym(_parameter));
        param_object_bogusify(p, x);
    }
    return 0;
}

static long param_hub_bogusify(param_hub*, void* patcher) {
    jpatcher_iterate(patcher, (method)bogusify_one, nullptr,
                     PI_DEEP | PI_REQUIREFIRSTIN | PI_BOXNAMESPACE, nullptr);
    return 0;
}

void* object_parameter_get_param_object(void* x, symbol* name) {
    auto* const hub = (param_hub*)object_parameter_get_hub(x);
    void* found = nullptr;
    if (hub && hub->data->names && name)
        hashtab_lookup(hub->data->names, name, &found);
    return found;
}

static void param_hub_show_window(param_hub* hub) {
    // A reference, so that the assignment below stores the new window in the hub. Attaching to it
    // lets param_hub_notify clear this when the window is freed, and the next call then makes a
    // new one.
    void*& window = hub->data->window;
    if (!window) {
        if ((window = object_new("nobox"_sym, "param_hub_window"_sym, hub)))
            object_attach_byptr_register(hub, window, "nobox"_sym);
        return;
    }
    if (void* const view = object_method(window, "getpatcherview"_sym))
        object_method(view, "vis"_sym);
}

// Life.

hubdata::hubdata() = default;
hubdata::~hubdata() = default;

// With create at 0 this only looks. A patcher that is being freed never gets a new hub, as nothing
// would be left to own it. The result may be null and must be checked.
void* parameter_get_hub_for_patcher(void* patcher, long create) {
    void* hub = nullptr;
    if (!patcher || !s_param_hub_class)
        return nullptr;
    object_obex_lookup(patcher, param_sym(_parameter_hub), &hub);
    if (hub || !create || jpatcher_isfreeing((_jpatcher*)patcher))
        return hub;
    if (!(hub = param_hub_new(patcher)))
        return nullptr;
    object_obex_store(patcher, param_sym(_parameter_hub), hub);
    object_register("nobox"_sym, symbol_unique(), hub);
    return hub;
}

// Builds the hub but does not store it in the patcher; parameter_get_hub_for_patcher does that, so
// use that function to get one. A null patcher gives null.
param_hub* param_hub_new(void* patcher) {
    main_thread_only();
    auto* const hub = patcher ? (param_hub*)object_alloc(s_param_hub_class) : nullptr;
    if (!hub)
        return nullptr;
    hubdata& d = *(hub->data = new hubdata);
    d.owner = (_jpatcher*)patcher;
    d.registryname = param_object_patcher_to_hashtab_name(patcher);
    if ((d.names = hashtab_new(0))) {
        hashtab_readonly(d.names, 1); // read by the scheduler's thread, filled in its region
        // The table refers to parameters without owning them, and the obex entry refers to the
        // table in the same way; delete_names frees the table.
        hashtab_flags(d.names, KFLAG_REF);
        object_register("\"parameter\""_sym, d.registryname, d.names);
        object_obex_storeflags(patcher, param_sym(_parameter_hash), d.names, KFLAG_REF);
    }
    object_attach_byptr_register(hub, patcher, "nobox"_sym);
    d.blobchanged = qelem_new(hub, (method)param_hub_blobchanged_qfn);
    d.valuechanged = qelem_new(hub, (method)param_hub_valuechanged_qfn);
    void* device = nullptr;
    object_obex_lookup(patcher, "##pluginterface##"_sym, &device);
    if (device && object_attr_getlong(device, "plugcontext"_sym) == 1) {
        d.pluginterface = device;
        object_obex_lookup(patcher, "##plugdevice##"_sym, &d.plugdevice);
    }
    // A patcher that is not loading may send no "loadbang_start", so the cleanup of lower hubs is
    // queued here. Setting the flag first keeps a later message from running it again.
    if (!jpatcher_loading_eventcontext()) {
        d.highlanderqueued = true;
        defer_low(hub, (method)param_hub_highlander, nullptr, 0, nullptr);
    }
    parameter_map_initpatcher(patcher);
    return hub;
}

// Parameters outlive the hub unless the owner was freed first. That lets
// param_hub_do_delete_sub_hubs move them to another hub after this.
static void param_hub_free(param_hub* hub) {
    hubdata& d = *hub->data;
    param_object_forgetplace();
    // The members are cleared before the windows are freed, since a window's news may come back to
    // param_hub_notify.
    for (void* window : {std::exchange(d.window, nullptr), std::exchange(d.bankswindow, nullptr)})
        object_free(window);
    delete_names(hub);
    if (d.owner)
        object_detach_byptr(hub, d.owner);
    std::vector<param_object*> all;
    for (param_record& r : d.records) {
        // Only the current record's remotes were attached, in the swap, so only those are
        // detached.
        for (void* remote : r.remotes)
            if (remote && &r == d.current)
                object_detach_byptr(hub, remote);
        // A parameter can be in both records. The first visit clears its hub and the second finds
        // null, which keeps it from being freed twice.
        for (param_object* p : r.parameters)
            if (std::exchange(p->hub, nullptr)) // each once
                all.push_back(p);
    }
    for (param_object* p : all) {
        p->listed = p->marked = 0;
        if (d.ownerfreed)
            object_free(p);
    }
    // The queued functions work on this hub, so they are taken away before its data is deleted.
    qelem_free(d.blobchanged);
    qelem_free(d.valuechanged);
    sysmem_freeptr(d.blob);
    object_free(d.cached);
    delete &d;
}

// Other parts add their messages before the class is registered, so it is complete when it can
// first be found. Until the pointer is set on the last line, parameter_get_hub_for_patcher gives
// null.
void param_hub_init() {
    main_thread_only();
    if (s_param_hub_class)
        return;
    zubclass* const c = class_new("param_hub", (method)param_hub_new, (method)param_hub_free,
                                  sizeof(param_hub), nullptr, ATYPE_CANT, 0);
    class_addmessages(c, {
                             {"notify", (method)param_hub_notify},
                             {"gather", (method)param_hub_gather},
                             {"swap", (method)param_hub_swap_data},
                             {"substitute_curdata", (method)param_hub_substitute_curdata},
                             {"has_gathered", (method)param_hub_has_gathered},
                             {"hasparameters", (method)param_hub_hasparameters},
                             {"getowner", (method)param_hub_owner_get},
                             {"getnamedparameter", (method)param_hub_getnamedparameter},
                             {"bogusify", (method)param_hub_bogusify},
                             {"show_window", (method)param_hub_show_window},
                         });
    param_hub_addsavingmethods(c);
    param_hub_addhostmethods(c);
    param_banks_addmessages(c);
    class_register("nobox"_sym, c);
    s_param_hub_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
