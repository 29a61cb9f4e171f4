// The lists of ports, and the ways to name one.
#include "kernel/checks.h"
#include "objects/midi/portsettings.h"
#include "objects/midi/system.h"
#include "zub/commonsyms.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <vector>

constexpr long port_channels = 16;

// The first id is 1 and each call gives a new one, from any thread. So 0 stays free for "no port",
// as `sysmidi_parseport` returns it.
int64_t sysmidi_uniqueid() {
    static std::atomic<int64_t> last{0};
    return ++last;
}

bool port_isdeleted(const _midiportinfo* port) {
    return __atomic_load_n(&port->deleted, __ATOMIC_RELAXED);
}

// --- They come and go

_midiportinfo* sysmidi_createport(int64_t id, int64_t driverref, symbol* name, void* driver,
                                  long isinput, long flags) {
    sysmidi* const x = g_sysmidi;
    // Cleared memory matters: `abbrev` and `offset` both at 0 is what `PortSettings::read` takes
    // for a port without numbers.
    auto* const record = x ? (portrecord*)sysmem_newptrclear(sizeof(portrecord)) : nullptr;
    if (!record)
        return nullptr;
    record->isinput = isinput != 0;
    _midiportinfo* const port = &record->info;
    port->name = name;
    port->driver = driver;
    port->driverref = driverref;
    port->id = id;
    port->enabled = (flags & MIDIPORT_ENABLED) != 0;
    port->dynamic = (flags & MIDIPORT_DYNAMIC) != 0;
    port->persistent = (flags & MIDIPORT_PERSISTENT) != 0;
    port->mapping = isinput != 0;
    // Settling comes before the port joins the list, or its own offset of 0 would count as taken.
    // It comes after `mapping` is set, because restoring a mapping adjusts the count of outgoing
    // ones by the difference to the old value.
    x->settings->settle(port, isinput);
    linklist_append(x->ports[isinput != 0], port);
    return port;
}

// Searches anew after each port, since the one found leaves the list in the same pass.
void sysmidi_deletemarked(long isinput) {
    sysmidi* const x = g_sysmidi;
    while (_midiportinfo* const port = find_port(isinput, port_isdeleted)) {
        // This must come first: it needs the driver's name and the switches, which the following
        // steps clear.
        x->settings->remember(port, isinput);
        // What still waits of it is not delivered, or it would press keys again.
        __atomic_store_n(&port->enabled, 0, __ATOMIC_RELAXED);
        __atomic_store_n(&port->driver, nullptr, __ATOMIC_RELAXED);
        // By now `take_packet` refuses what this port still has in the ring, so no late packet can
        // press a key after its release.
        if (isinput)
            release_held_keys((portrecord*)port);
        // The record moves to `removed` instead of being freed here. Packets in the ring still
        // point to it, and `sysmidi_removedname` looks up its name there.
        linklist_chuckobject(x->ports[isinput != 0], port);
        linklist_append(x->removed, port);
        object_method(x, gensym("reassignobjects"), port, isinput);
        // For an output that was mapped, this also takes one off `outgoing_mappings`.
        sysmidi_domappingenable(port, 0, isinput);
    }
}

// --- Which one

_midiportinfo* sysmidi_nametoport(symbol* name, long isinput) {
    return find_port(isinput, [=](const _midiportinfo* port) { return port->name == name; });
}

// The second device of a kind has the name of the first one in its own.
_midiportinfo* sysmidi_nametoport_flags(symbol* name, long isinput, long partial) {
    _midiportinfo* const port = sysmidi_nametoport(name, isinput);
    // An exact match wins unless that port is marked as deleted; then the first port whose name
    // contains the wanted one will do, so "Piano" can find "Piano 2". An empty name is stopped
    // here because `strstr` would find it in every name.
    if (!partial || !*name->name || (port && !port_isdeleted(port)))
        return port;
    return find_port(isinput, [=](const _midiportinfo* each) {
        return !port_isdeleted(each) && strstr(each->name->name, name->name);
    });
}

_midiportinfo* sysmidi_idtoport(int64_t id, long isinput) {
    return find_port(isinput, [=](const _midiportinfo* port) { return port->id == id; });
}

// Gives a name only while no listed port has this id, so a removed record can't hide one that is
// present.
symbol* sysmidi_removedname(int64_t id, long isinput) {
    main_thread_only();
    sysmidi* const x = g_sysmidi;
    void* found = nullptr;
    if (x && !sysmidi_idtoport(id, isinput))
        linklist_findfirst(
            x->removed, &found,
            (method) +
                [](_midiportinfo* port, int64_t* wanted) { return long(port->id == *wanted); },
            &id);
    return found ? ((_midiportinfo*)found)->name : nullptr;
}

_midiportinfo* sysmidi_data1toport(int64_t data1, long isinput) {
    return find_port(isinput, [=](const _midiportinfo* port) { return port->data1 == data1; });
}

_midiportinfo* sysmidi_abbrevtoport(long abbrev, long isinput) {
    return find_port(isinput, [=](const _midiportinfo* port) { return port->abbrev == abbrev; });
}

_midiportinfo* sysmidi_offsettoport(long offset, long isinput) {
    return find_port(isinput, [=](const _midiportinfo* port) { return port->offset == offset; });
}

long sysmidi_idtooffset(int64_t id, long isinput) {
    main_thread_only();
    const _midiportinfo* const port = sysmidi_idtoport(id, isinput);
    return port ? port->offset : 0;
}

// Counts from 0 and passes over deleted ports, for which `index--` isn't even evaluated. With A, B
// (deleted) and C, index 1 gives C.
_midiportinfo* sysmidi_indextoport(long index, long isinput) {
    return find_port(
        isinput, [&](const _midiportinfo* port) { return !port_isdeleted(port) && index-- == 0; });
}

// The reverse of `sysmidi_indextoport`: starting at -1, the first port that isn't deleted gets 0.
// A port that is null, deleted or not in the list gives -1.
long sysmidi_porttoindex(_midiportinfo* port, long isinput) {
    long index = -1;
    const bool found = port && find_port(isinput, [&](const _midiportinfo* each) {
                           index += !port_isdeleted(each);
                           return each == port && !port_isdeleted(each);
                       });
    return found ? index : -1;
}

// Tries the full name, then a single letter. "none" and "all" return 0. A name that matches
// nothing returns the id of the first port, or -1 if there are no ports, with `found` left at 0 to
// tell this from a real match.
int64_t sysmidi_parseport(symbol* name, long isinput, int16_t* abbrev, int8_t* found) {
    *abbrev = 0;
    *found = 0;
    if (!g_sysmidi || name == gensym("none") || name == gensym("all"))
        return 0;
    const _midiportinfo* port = sysmidi_nametoport(name, isinput);
    // "c" becomes 3. Capitals come out negative and are passed over below, as are longer names,
    // which give 0.
    const long letter = name->name[0] && !name->name[1] ? name->name[0] - 'a' + 1 : 0;
    if (!port && letter > 0)
        port = sysmidi_abbrevtoport(letter, isinput);
    if (port) {
        *abbrev = port->abbrev;
        *found = 1;
        return port->id;
    }
    port = find_port(isinput, [](const _midiportinfo*) { return true; });
    return port ? port->id : -1;
}

// --- All of them

_linklist* sysmidi_getinports() {
    sysmidi* const x = g_sysmidi;
    return x ? x->ports[1] : nullptr;
}

_linklist* sysmidi_getoutports() {
    sysmidi* const x = g_sysmidi;
    return x ? x->ports[0] : nullptr;
}

static long count_ports(_linklist* ports) {
    // Never less than 1, even without ports or system, so the channel counts start at 16; three
    // ports give 48.
    return std::max(1L, ports ? linklist_getsize(ports) : 0);
}

long sysmidi_numinports() {
    return count_ports(sysmidi_getinports());
}

long sysmidi_numoutports() {
    return count_ports(sysmidi_getoutports());
}

long sysmidi_inchans() {
    return port_channels * sysmidi_numinports();
}

long sysmidi_outchans() {
    return port_channels * sysmidi_numoutports();
}

// Unlike `sysmidi_indextoport`, this counts deleted ports too, so the two can differ for the same
// index.
symbol* sysmidi_indextoname(long index, long isinput) {
    const _midiportinfo* const port =
        find_port(isinput, [&](const _midiportinfo*) { return index-- == 0; });
    return port ? port->name : nullptr;
}

void sysmidi_iterate(void (*function)(_midiportinfo* port, void* argument), void* argument,
                     long isinput) {
    for_each_port(isinput, [=](_midiportinfo* port) { function(port, argument); });
}

// Hands out a new array that the caller frees with `sysmem_freeptr`. It has one entry more than
// there are ports, left null, so it is never of size zero.
long sysmidi_getindexedports(long isinput, _midiportinfo*** ports) {
    main_thread_only();
    std::vector<_midiportinfo*> all;
    for_each_port(isinput, [&](_midiportinfo* port) {
        if (!port_isdeleted(port))
            all.push_back(port);
    });
    *ports = (_midiportinfo**)sysmem_newptrclear(((long)all.size() + 1) * (long)sizeof(void*));
    if (!*ports)
        return 0;
    std::copy(all.begin(), all.end(), *ports);
    return (long)all.size();
}

// Letters run from 1 for a to 26 for z. A port with 0 got none and is listed with a dash.
static bool has_letter(const _midiportinfo* port) {
    return port->abbrev > 0 && port->abbrev <= 'z' - 'a' + 1;
}

static void list_ports(const char* title, long isinput) {
    post("%s", title);
    long position = 0;
    for_each_port(isinput, [&](const _midiportinfo* port) {
        const auto* const driver = (const _sysmididriver*)port->driver;
        post(" %ld -- %s (%s) %c %ld %ld %ld", ++position, port->name->name,
             driver ? driver->name->name : "", has_letter(port) ? 'a' + port->abbrev - 1 : '-',
             (long)port->driverref, (long)port->id, (long)port->offset);
    });
}

void sysmidi_listinfo() {
    main_thread_only();
    if (!sysmidi_hasdriver())
        return;
    list_ports("input ports", 1);
    list_ports("output ports", 0);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
