/*
 * Keeps a list of banks for a parameter hub, each a named row of slots that hold parameter names.
 * banks_of makes the list at first request, from the saved dictionary if there is one and
 * otherwise from the places the parameters ask for, and keeps it in the hub's data. New and edited
 * banks pass through verify before they enter the list, and renumber keeps a bank's index equal to
 * its position. After a successful change a deferred call tells the plug device and the banks
 * window; changes from the controller also reach the window at once. Nothing here locks the list,
 * so the public functions are for the main thread.
 */
#include "parameters/mapping/banks.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/parameters.h"
#include "patcher/editing/controller.h"
#include "zub/atomtext.h"
#include "zub/jpatcher.h"
#include "zub/post.h"
#include "zub/registry.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

constexpr long s_most = 1024; // a number in a file mustn't fill the memory

// Stands for an empty slot in memory, in saved dictionaries and in the answers to messages. Slots
// hold this symbol rather than null or the empty one, so readers need to test for one value only.
static symbol* no_parameter() {
    return "-"_sym;
}

// An unnamed bank with every slot empty. Gaps fill the places before a bank whose index lies
// beyond the end. The same value is the starting point for real banks, and these lose the flag in
// verify.
static parameterbank gap(long index) {
    parameterbank bank = {index, ps_, {}, true};
    std::fill(std::begin(bank.slots), std::end(bank.slots), no_parameter());
    return bank;
}

// --- What stands in a bank

static symbol* text_of(const atom* a) {
    // The empty symbol becomes "-" too, so both spellings of an empty slot end up the same.
    if (a->type == ATYPE_SYM)
        return a->value.as_sym != ps_ ? a->value.as_sym : no_parameter();
    // Other atoms are turned into text, so a parameter whose name looks like a number can still be
    // found: the number 5 gives the name "5". The text is allocated for us and has to be freed
    // here, after gensym has taken the name from it.
    long size = 0;
    char* text = nullptr;
    symbol* name = no_parameter();
    if (!atom_gettext(1, a, &size, &text, ATOM_GETTEXT_SYM_NO_QUOTE) && text && *text)
        name = gensym(text);
    sysmem_freeptr(text);
    return name;
}

// Looks the name up in the patcher that owns the parameters and tells `box` why a name is refused.
// While a list is being built there is no box, and null is passed.
static bool can_be_in_bank(const param_hub* hub, void* box, symbol* name) {
    const auto* const p =
        (const param_object*)object_parameter_get_param_object(hub->data->owner, name);
    if (!p)
        object_post(box, "parameter '%s' not found", name->name);
    else if (!is_numeric(p))
        object_post(box, "parameter '%s' cannot be automated (nor in a bank)", name->name);
    return p && is_numeric(p);
}

// Brings a bank into the form the list relies on: a name that isn't null, slots that are either
// "-" or a numeric parameter of this hub, and no gap flag. With `replays` the lookup is skipped,
// since undo may restore a bank before the boxes of its parameters, and the names would be lost as
// "-".
static void verify(const param_hub* hub, void* box, parameterbank& bank, bool replays = false) {
    if (!bank.name)
        bank.name = ps_;
    for (symbol*& slot : bank.slots)
        if (!slot || slot == ps_ ||
            (!replays && slot != no_parameter() && !can_be_in_bank(hub, box, slot)))
            slot = no_parameter();
    bank.isgap = false;
}

// --- The list

using banklist = std::vector<parameterbank>;

// Has to follow each insertion or removal: find goes by position, while the saved dictionary is
// written from `index`.
static void renumber(banklist& banks) {
    for (size_t i = 0; i < banks.size(); ++i)
        banks[i].index = (long)i;
}

// Adds gaps until `index` is a valid place to insert at. With 2 banks and index 5 it adds gaps 2,
// 3 and 4; a list that is long enough stays as it is.
static void reach(banklist& banks, long index) {
    while ((long)banks.size() < index)
        banks.push_back(gap((long)banks.size()));
}

// Puts it where its index says.
static void put(banklist& banks, const parameterbank& bank) {
    reach(banks, bank.index);
    const auto place = banks.begin() + bank.index;
    // A gap is filled, but a real bank is pushed up. Banks read in the order 5, 2 work out: 5
    // first makes gaps 0 to 4, then 2 replaces its gap and 5 stays put. A second bank with index 2
    // would go before the first, which then becomes 3.
    if (place != banks.end() && place->isgap)
        *place = bank;
    else
        banks.insert(place, bank);
    renumber(banks);
}

// Fails when one of the three keys is missing or the index is outside 0 to 1023. `bank` may be
// partly filled by then, so the caller must drop it. Surplus names are ignored, and with too few
// the remaining slots keep what they had.
static long read_entry(_dictionary* d, parameterbank& bank) {
    long count = 0;
    atom* names = nullptr;
    if (dictionary_getlong(d, "index"_sym, &bank.index) ||
        dictionary_getsym(d, "name"_sym, &bank.name) ||
        dictionary_getatoms(d, param_sym(parameters), &count, &names))
        return KERR_GENERIC;
    for (long i = 0; i < std::min(count, PARAMETERBANK_SIZE); ++i)
        bank.slots[i] = text_of(names + i);
    return bank.index >= 0 && bank.index < s_most ? KERR_NONE : KERR_GENERIC;
}

// Entries are placed by their "index" and not by their key or order. One that can't be read is
// skipped, and the others still load.
static banklist from_dictionary(const param_hub* hub, _dictionary* d) {
    banklist banks;
    for (symbol* const key : keys_of(d)) {
        parameterbank bank = gap(0);
        _dictionary* const entry = dictionary_in(d, key);
        if (!entry || read_entry(entry, bank))
            continue;
        verify(hub, nullptr, bank);
        put(banks, bank);
    }
    return banks;
}

// By the places that the parameters themselves ask for, from 1 on.
static banklist from_parameters(param_hub* hub) {
    // Starting with one bank means that bank 0 is there even when no parameter asks for a place.
    banklist banks{gap(0)};
    for (const param_object* p : param_hub_parameters(hub)) {
        // Places count from 1 across all banks, so a mapping_index of 0 gives -1 and is skipped.
        // PARAMETERBANK_SIZE gives the last slot of bank 0, and PARAMETERBANK_SIZE + 1 the first
        // slot of bank 1. If two parameters ask for the same place, the later one in the hub's
        // order gets it.
        const long place = p->mapping_index - 1;
        if (place < 0 || place / PARAMETERBANK_SIZE >= s_most)
            continue;
        while ((long)banks.size() <= place / PARAMETERBANK_SIZE)
            banks.push_back(gap((long)banks.size()));
        banks[place / PARAMETERBANK_SIZE].slots[place % PARAMETERBANK_SIZE] = p->longname;
    }
    // Empties the slots of parameters that aren't numeric, and turns the gaps passed over on the
    // way into ordinary empty banks.
    for (parameterbank& each : banks)
        verify(hub, nullptr, each);
    return banks;
}

// Made at first use, by when the parameters are there. Null for hubs without banks.
static banklist* banks_of(param_hub* hub) {
    hubdata& d = *hub->data;
    // Building looks names up in the hub, so asking too early would empty slots whose parameters
    // don't exist yet. Without an owner nothing is stored, and a later call tries again.
    if (!d.banks && d.owner && param_hub_is_in_Rondo(hub)) {
        _dictionary* const saved = dictionary_in(d.cached, param_sym(parameterbanks));
        d.banks =
            std::make_unique<banklist>(saved ? from_dictionary(hub, saved) : from_parameters(hub));
    }
    return d.banks.get();
}

// The reference is to the live list, or to a shared empty one for hubs without banks. Don't hold
// on to it across a change.
const banklist& param_banks_getbanks(param_hub* hub) {
    main_thread_only();
    static const banklist none;
    const banklist* const banks = banks_of(hub);
    return banks ? *banks : none;
}

// Null for a negative index, one past the end, or a hub without banks. The pointer goes into the
// vector, so an insertion or removal makes it invalid.
static parameterbank* find(param_hub* hub, long index) {
    banklist* const banks = banks_of(hub);
    return banks && index >= 0 && index < (long)banks->size() ? &(*banks)[index] : nullptr;
}

// --- Who hears of changes

static void tell_window(param_hub* hub) {
    if (hub->data->bankswindow)
        object_method(hub->data->bankswindow, "addsomerows"_sym);
}

static void param_banks_do_bankschanged(param_hub* hub) {
    if (hub->data->plugdevice)
        object_method(hub->data->plugdevice, param_sym(bankschanged));
    tell_window(hub);
}

// Callers have finished with the list by the time the listeners run, so a listener may ask for
// banks again and sees the final state.
static void changed(param_hub* hub) {
    defer_low(hub, (method)param_banks_do_bankschanged, nullptr, 0, nullptr);
}

// --- Changes

static long newbank(param_hub* hub, void* box, long index, symbol* name, long count,
                    const atom* names, bool replays = false) {
    banklist* const banks = banks_of(hub);
    if (!banks)
        return KERR_GENERIC;
    // A negative index appends: with 3 banks, -1 becomes 3. Since the index may come from a
    // message, it is held under s_most before put can fill the way to it with gaps.
    parameterbank bank = gap(index < 0 ? (long)banks->size() : index);
    if (bank.index >= s_most) {
        object_error(box, "bad index for parameter bank");
        return KERR_GENERIC;
    }
    bank.name = name;
    for (long i = 0; i < std::min(count, PARAMETERBANK_SIZE); ++i)
        bank.slots[i] = text_of(names + i);
    verify(hub, box, bank, replays);
    put(*banks, bank);
    return KERR_NONE;
}

static long editbank(param_hub* hub, void* box, long index, symbol* name, long count,
                     const atom* names, bool replays = false) {
    parameterbank* const place = find(hub, index);
    if (!place) {
        if (index >= 0 && banks_of(hub))
            object_post(box, "cannot edit missing bank %ld", index);
        return KERR_GENERIC;
    }
    // The edit is made on a copy that starts from the present bank, so slots that aren't mentioned
    // keep their names. verify then looks at all of them, and an untouched slot whose parameter
    // has gone is emptied as well, unless this is a replay. Editing a gap makes it a real bank.
    parameterbank bank = *place;
    bank.name = name == no_parameter() ? ps_ : name;
    // Two forms are told apart by the first atom. A symbol starts a plain list of names from slot
    // 0 on. Otherwise the atoms are pairs of slot and name: "0 cutoff 2 gain" sets slots 0 and 2
    // only. Slots out of range are skipped, as is a last number without a name.
    if (count > 0 && names->type == ATYPE_SYM) {
        for (long i = 0; i < std::min(count, PARAMETERBANK_SIZE); ++i)
            bank.slots[i] = text_of(names + i);
    } else {
        for (long i = 0; i + 1 < count; i += 2)
            if (const long slot = atom_getlong(names + i); slot >= 0 && slot < PARAMETERBANK_SIZE)
                bank.slots[slot] = text_of(names + i + 1);
    }
    verify(hub, box, bank, replays);
    *place = bank;
    return KERR_NONE;
}

static long deletebank(param_hub* hub, void* box, long index) {
    if (!find(hub, index)) {
        if (index == 0)
            object_post(box, "cannot delete Best of Bank");
        else if (index > 0)
            object_post(box, "cannot delete missing bank %ld", index);
        return KERR_GENERIC;
    }
    banklist& banks = *banks_of(hub);
    banks.erase(banks.begin() + index);
    // With a bank 0, gaps 1 and 2 and a bank 3, deleting 3 leaves just bank 0. Deleting from the
    // middle moves the later banks down by one.
    while (!banks.empty() && banks.back().isgap) // nothing follows it any more
        banks.pop_back();
    renumber(banks);
    return KERR_NONE;
}

// For changes from the controller: the window is brought up to date before this returns, and the
// deferred call follows for the plug device. A failed change is told to nobody, and its result
// passes through.
static long and_tell(param_hub* hub, long result) {
    if (!result) {
        tell_window(hub);
        changed(hub);
    }
    return result;
}

static long and_tell_later(param_hub* hub, long result) {
    if (!result)
        changed(hub);
    return result;
}

// Undo also brings back names whose parameters are still to come back.
static bool is_replayed(const param_hub* hub) {
    void* const owner = hub->data->owner;
    const void* const controller = owner ? jpatcher_get_controller(owner) : nullptr;
    return controller && is_replaying((const jpatchercontroller*)controller);
}

long param_banks_newbank_fromcontroller(param_hub* hub, void* box, long index, symbol* name,
                                        long count, const atom* names) {
    main_thread_only();
    return and_tell(hub, newbank(hub, box, index, name, count, names, is_replayed(hub)));
}

long param_banks_editbank_fromcontroller(param_hub* hub, void* box, long index, symbol* name,
                                         long count, const atom* names) {
    main_thread_only();
    return and_tell(hub, editbank(hub, box, index, name, count, names, is_replayed(hub)));
}

long param_banks_deletebank_fromcontroller(param_hub* hub, void* box, long index) {
    main_thread_only();
    return and_tell(hub, deletebank(hub, box, index));
}

// Puts a bank back exactly as given, gap flag and names included, without verify. `inserts` makes
// room for it at its index; otherwise it overwrites the bank there.
void param_banks_putback_fromcontroller(param_hub* hub, const parameterbank* bank, long inserts) {
    main_thread_only();
    banklist* const banks = banks_of(hub);
    if (!banks || bank->index < 0 || bank->index >= s_most)
        return;
    // Overwriting needs the place itself to exist, inserting only the places before it: for index
    // 3 that is 4 banks or 3.
    reach(*banks, bank->index + !inserts);
    if (inserts)
        banks->insert(banks->begin() + bank->index, *bank);
    else
        (*banks)[(size_t)bank->index] = *bank;
    renumber(*banks);
    and_tell(hub, KERR_NONE);
}

long param_banks_newbank(param_hub* hub, void* box, long index, symbol* name, long count,
                         const atom* names) {
    main_thread_only();
    return and_tell_later(hub, newbank(hub, box, index, name, count, names));
}

long param_banks_editbank(param_hub* hub, void* box, long index, symbol* name, long count,
                          const atom* names) {
    main_thread_only();
    return and_tell_later(hub, editbank(hub, box, index, name, count, names));
}

long param_banks_deletebank(param_hub* hub, void* box, long index) {
    main_thread_only();
    // Checked here because deletebank's own failure isn't passed on: a bad index or a hub without
    // banks is an error to the caller, a missing bank isn't.
    if (index < 0 || !banks_of(hub))
        return KERR_GENERIC;
    and_tell_later(hub, deletebank(hub, box, index));
    return KERR_NONE; // also when there is no such bank
}

// Renames inside the saved dictionary itself. It relies on dictionary_getatoms giving the stored
// atoms and not a copy.
static void follow_insaved(_dictionary* banks, symbol* from, symbol* to) {
    for (const linklistelem* e = banks->order->head; e; e = e->next) {
        const atom& entry = ((_dictionary_entry*)e->thing)->value;
        long count = 0;
        atom* names = nullptr;
        if (atomisdictionary(&entry) && !dictionary_getatoms((_dictionary*)entry.value.as_obj,
                                                             param_sym(parameters), &count, &names))
            for (long i = 0; i < count; ++i)
                if (atom_getsym(names + i) == from)
                    atom_setsym(names + i, to);
    }
}

void param_banks_parameterrenamed(param_hub* hub, symbol* from, symbol* to) {
    main_thread_only();
    const hubdata& d = *hub->data;
    // Looks at the member directly, as banks_of would build the list now and check the old names
    // against a hub that may already know only the new one, which would empty the slot.
    if (!d.banks) { // nobody asked yet: they are as the file has them
        if (_dictionary* const saved = dictionary_in(d.cached, param_sym(parameterbanks)))
            follow_insaved(saved, from, to);
        return;
    }
    bool found = false;
    for (parameterbank& bank : *d.banks)
        for (symbol*& slot : bank.slots)
            if (slot == from) {
                slot = to;
                found = true;
            }
    if (found)
        changed(hub);
}

// --- Questions

long param_banks_getbankcount(param_hub* hub) {
    main_thread_only();
    return (long)param_banks_getbanks(hub).size();
}

// Negative indices are taken as bank 0; a bank that doesn't exist has an empty name.
symbol* param_banks_getbankname(param_hub* hub, long index) {
    main_thread_only();
    const parameterbank* const bank = find(hub, std::max(index, 0L));
    return bank ? bank->name : ps_;
}

long param_banks_isgap(param_hub* hub, long index) {
    main_thread_only();
    const parameterbank* const bank = find(hub, index);
    return bank && bank->isgap;
}

// Writes all `count` entries, so `indices` needs room for that many. Those past the end of the
// bank are -1, and so is each one when the bank is missing.
long param_banks_getbankparameters(param_hub* hub, long index, long count, int32_t* indices) {
    main_thread_only();
    const parameterbank* const bank = find(hub, index);
    for (long i = 0; i < count; ++i)
        indices[i] = bank && i < PARAMETERBANK_SIZE
                         ? (int32_t)param_hub_get_param_index(hub, bank->slots[i])
                         : -1;
    return KERR_NONE;
}

// Like param_banks_getbankparameters, but with "-" where there is nothing to give.
long param_banks_getbankparamnames(param_hub* hub, long index, long count, atom* names) {
    main_thread_only();
    const parameterbank* const bank = find(hub, index);
    for (long i = 0; i < count; ++i)
        atom_setsym(names + i, bank && i < PARAMETERBANK_SIZE ? bank->slots[i] : no_parameter());
    return KERR_NONE;
}

// --- All of them

_dictionary* param_banks_todictionary(param_hub* hub) {
    main_thread_only();
    _dictionary* const d = dictionary_new();
    for (const parameterbank& each : param_banks_getbanks(hub)) {
        _dictionary* const entry = d ? dictionary_new() : nullptr;
        if (!entry)
            break;
        atom names[PARAMETERBANK_SIZE];
        param_banks_getbankparamnames(hub, each.index, PARAMETERBANK_SIZE, names);
        dictionary_appendlong(entry, "index"_sym, each.index);
        dictionary_appendsym(entry, "name"_sym, each.name);
        dictionary_appendatoms(entry, param_sym(parameters), PARAMETERBANK_SIZE, names);
        char key[24];
        snprintf(key, sizeof(key), "%ld", each.index);
        dictionary_appenddictionary(d, gensym(key), entry);
    }
    return d;
}

// Each read makes a new dictionary, so what the caller gets is a snapshot and changing it doesn't
// touch the banks.
static long state_get(param_hub* hub, void*, long* count, atom** atoms) {
    if (!count || !atoms)
        return KERR_GENERIC;
    return give_atoms(1, count, atoms,
                      [hub](atom* a) { atom_setobj(a, param_banks_todictionary(hub)); })
               ? KERR_OUT_OF_MEMORY
               : KERR_NONE;
}

// Replaces the whole list, and an entry that can't be read is simply absent afterwards. Anything
// but a single dictionary is refused, with the banks left as they were.
static long state_set(param_hub* hub, void*, long count, atom* atoms) {
    banklist* const banks = banks_of(hub);
    if (!banks || count != 1 || !atomisdictionary(atoms))
        return KERR_GENERIC;
    *banks = from_dictionary(hub, (_dictionary*)atoms->value.as_obj);
    changed(hub);
    return KERR_NONE;
}

// --- The window

void param_banks_showbankswindow(param_hub* hub) {
    main_thread_only();
    if (!banks_of(hub))
        return;
    // A reference into the hub's data, so that the new window is already stored when tell_window
    // looks for it and has it add its rows. Later calls find it there and only bring its view up.
    void*& window = hub->data->bankswindow;
    if (!window) {
        window = object_new("nobox"_sym, "param_banks_window"_sym, hub);
        if (!window)
            return;
        object_attach_byptr_register(hub, window, "nobox"_sym);
        tell_window(hub);
    }
    if (void* const view = object_method(window, "getpatcherview"_sym))
        object_method(view, "vis"_sym);
}

// The messages go to the functions that tell later, not to those for the controller. The state
// attribute carries all banks as one dictionary, through state_get and state_set.
void param_banks_addmessages(zubclass* c) {
    main_thread_only();
    class_addmessages(c, {
                             {"newbank", (method)param_banks_newbank},
                             {"editbank", (method)param_banks_editbank},
                             {"deletebank", (method)param_banks_deletebank},
                             {"showbankswindow", (method)param_banks_showbankswindow},
                             {"getbankcount", (method)param_banks_getbankcount},
                             {"getbankname", (method)param_banks_getbankname},
                             {"getbankparameters", (method)param_banks_getbankparameters},
                             {"getbankparamnames", (method)param_banks_getbankparamnames},
                         });
    class_addrow(c, {.name = "parameterbanks_state",
                     .type = "object",
                     .get = state_get,
                     .set = state_set,
                     .marks = "invisible"});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
