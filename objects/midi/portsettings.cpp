/*
 * Gives MIDI ports their letters, offsets and switches, and keeps them in one text file per
 * driver. Settings of ports that aren't there wait in `absent`: `line` puts them there while a
 * file is read, `remember` when a port goes, and `settle` takes them out when the port comes back.
 * A driver enters `ready` once its file was read; before that its ports aren't settled and its
 * file isn't written. Changes call `writeSoon`, and the queued `write` then rebuilds the files
 * from both present and absent ports.
 */
#include "objects/midi/portsettings.h"

#include "files/userfolders/preferencefolder.h"
#include "files/userfolders/settingsfile.h"
#include "kernel/checks.h"
#include "objects/midi/system.h"
#include "zub/object.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

constexpr int letters = 26;
constexpr int16_t port_channels = 16;

static std::string file_name(const _sysmididriver* driver) {
    return std::string("midi@") + driver->name->name + ".txt";
}

static void changed() {
    if (const sysmidi* const x = g_sysmidi)
        x->settings->writeSoon();
}

// --- Switches: which ports are used, and for what

void sysmidi_doportenable(_midiportinfo* port, long on) {
    main_thread_only();
    const long before = port->enabled;
    auto* const record = (portrecord*)port;
    // An output lets go of its notes while it is still enabled. An input is switched off first, so
    // that packets still waiting are refused and can't press a key again after the release below.
    if (before && !on && !record->isinput)
        let_go(port, nullptr); // nothing more reaches it
    __atomic_store_n(&port->enabled, on != 0, __ATOMIC_RELAXED);
    if (before && !on && record->isinput)
        release_held_keys(record); // nothing more comes of them
    changed();
    // The driver is told the former state; the new one is already in `port->enabled`.
    if (port->driver)
        object_method(port->driver, gensym("portenable"), port, before);
}

void sysmidi_domappingenable(_midiportinfo* port, long on, long isinput) {
    main_thread_only();
    const bool before = std::exchange(port->mapping, on != 0);
    // Adds the difference, so switching on twice counts once: +1 the first time, 0 the second.
    if (sysmidi* const x = g_sysmidi; x && !isinput)
        x->outgoing_mappings += (on != 0) - before;
    changed();
}

// --- Letters and offsets

static int16_t value_of(const _midiportinfo* port, int16_t PortSettings::saved::*what) {
    return what == &PortSettings::saved::abbrev ? port->abbrev : port->offset;
}

// A value is taken if a present port or an absent one of the same direction has it. Ports in
// `fresh` don't count, because their zeros aren't real numbers yet. `isinput` has to be 0 or 1, as
// it is compared with the stored value.
bool PortSettings::is_taken(int16_t saved::*what, int16_t value, long isinput) const {
    return find_port(isinput,
                     [&](const _midiportinfo* port) {
                         return !port_isdeleted(port) && value_of(port, what) == value &&
                                std::find(fresh.begin(), fresh.end(), port) == fresh.end();
                     }) ||
           std::any_of(absent.begin(), absent.end(), [&](const saved& each) {
               return each.isinput == isinput && each.*what == value;
           });
}

// The device that had it may come back, so new ones take another one.
void PortSettings::number(_midiportinfo* port, long isinput) const {
    // Takes the lowest free letter, or 0 when all 26 are gone, and the lowest free multiple of 16:
    // with 0 and 16 taken, the offset is 32. The bound on `offset` stops the search at 32752,
    // before the int16_t would overflow.
    int16_t letter = 1, offset = 0;
    while (letter <= letters && is_taken(&saved::abbrev, letter, isinput))
        ++letter;
    port->abbrev = letter <= letters ? letter : 0;
    while (offset < INT16_MAX - port_channels && is_taken(&saved::offset, offset, isinput))
        offset += port_channels;
    port->offset = offset;
}

void PortSettings::settle(_midiportinfo* port, long isinput) {
    const auto* const driver = (const _sysmididriver*)port->driver;
    // Without a driver whose file was read there is nothing to restore yet; `read` numbers such
    // ports itself later.
    if (!driver || std::find(ready.begin(), ready.end(), driver->name) == ready.end())
        return;
    const auto before = std::find_if(absent.begin(), absent.end(), [&](const saved& each) {
        return each.name == port->name && each.driver == driver->name &&
               each.isinput == (isinput != 0);
    });
    if (before == absent.end()) {
        number(port, isinput != 0);
        writeSoon();
        return;
    }
    // A copy, because erasing the entry invalidates `before`.
    const saved was = *before;
    absent.erase(before);
    port->enabled = was.enabled;
    port->offset = was.offset;
    // The old letter comes back unless a listed port has it by now; in that case the port keeps
    // the letter it came with.
    if (!was.abbrev || !sysmidi_abbrevtoport(was.abbrev, isinput))
        port->abbrev = was.abbrev;
    // Goes through the switch and not straight to the field, so that `outgoing_mappings` stays
    // right and the files are written.
    sysmidi_domappingenable(port, was.mapping, isinput);
}

// Ports that are dynamic or not persistent are forgotten when they go.
void PortSettings::remember(const _midiportinfo* port, long isinput) {
    const auto* const driver = (const _sysmididriver*)port->driver;
    if (driver && port->persistent && !port->dynamic)
        absent.push_back({driver->name, port->name, isinput != 0, port->abbrev, port->offset,
                          port->enabled, port->mapping, 0});
}

void PortSettings::numberAbsent(long isinput, long present) {
    // Absent ports are numbered behind the present ones. With `present` at 2, the first gets
    // offset 32 and letter 3. Past 26 the letter is 0.
    for (saved& each : absent)
        if (each.isinput == isinput) {
            each.offset = (int16_t)(present++ * port_channels);
            each.abbrev = (int16_t)(present <= letters ? present : 0);
        }
}

// Finds or makes the absent entry that a line of the file is about. Null means that no file is
// being read or that a listed port has this name. A new entry starts enabled, and mapped if it is
// an input.
PortSettings::saved* PortSettings::line(symbol* name, long isinput) {
    if (!reading)
        return nullptr;
    isinput = isinput != 0;
    // Noted for listed ports as well, so that `read` can tell which ports the file knows.
    named.push_back({name, isinput});
    if (sysmidi_nametoport(name, isinput))
        return nullptr;
    for (saved& each : absent)
        if (each.name == name && each.isinput == isinput && each.driver == reading->name)
            return &each;
    return &absent.emplace_back(saved{reading->name, name, isinput, 0, 0, 1, (int8_t)isinput, 0});
}

// --- The file

void PortSettings::read(_sysmididriver* driver) {
    symbol* const receiver = gensym("#MD");
    const std::string file = file_name(driver);
    t_pathid folder = 0;
    if (!preferences_path(nullptr, 1, &folder))
        settings_begin(file.c_str(), folder, settings_read(file.c_str(), folder));
    // While the file is read, "#MD" stands for this driver, and `reading` lets `line` make entries
    // under its name. Both are cleared afterwards.
    receiver->thing = driver;
    reading = driver;
    named.clear();
    if (textpreferences_read(file.c_str(), 0, 0) && !strcmp(driver->name->name, "coremidi"))
        textpreferences_read("zubmidiprefs.txt", 0, 0); // of earlier versions
    reading = nullptr;
    receiver->thing = nullptr;
    // Has to wait until the file was read: `write` passes over drivers that aren't in `ready`, so
    // defaults can't replace settings that haven't been loaded.
    ready.push_back(driver->name);
    writeSoon();
    // New ports are first gathered in `fresh` and then numbered one by one. Each leaves `fresh`
    // after its turn, so its numbers count for the next: two new ports with no others get letters
    // 1 and 2 and offsets 0 and 16.
    for (const long isinput : {1L, 0L}) {
        for_each_port(isinput, [&](_midiportinfo* port) {
            const bool known =
                std::find(named.begin(), named.end(), key{port->name, isinput}) != named.end();
            const bool numbered = port->abbrev || port->offset; // by the driver
            if (port->driver == driver && !known && !numbered)
                fresh.push_back(port);
        });
        while (!fresh.empty()) {
            _midiportinfo* const next = fresh.front();
            number(next, isinput);
            fresh.erase(fresh.begin());
        }
    }
}

static void add_port(binbuf* file, const PortSettings::saved& port) {
    symbol* const system = gensym("#SM");
    symbol* const direction = gensym(port.isinput ? "innum" : "outnum");
    // The letter and offset lines name the direction with a symbol, while the two switch lines end
    // in this flag, 1 for an output.
    const int output = !port.isinput;
    if (port.dynamic)
        textpreferences_addraw(file, "ssss", system, gensym("createport"), direction, port.name);
    textpreferences_addraw(file, "ssssl", system, gensym("portabbrev"), direction, port.name,
                           port.abbrev);
    textpreferences_addraw(file, "ssssl", system, gensym("portoffset"), direction, port.name,
                           port.offset);
    textpreferences_addraw(file, "sssll", system, gensym("portenable"), port.name, port.enabled,
                           output);
    textpreferences_addraw(file, "sssll", system, gensym("mappingenable"), port.name, port.mapping,
                           output);
}

_dictionary* PortSettings::describe(_sysmididriver* driver) const {
    binbuf* const file = textpreferences_open();
    if (!file)
        return nullptr;
    textpreferences_add(file, "sss", gensym("midi"), gensym("driverselect"), gensym(""));
    for (const long isinput : {1L, 0L}) {
        for_each_port(isinput, [&](const _midiportinfo* port) {
            if (port->driver == driver && port->persistent)
                add_port(file, {driver->name, port->name, isinput, port->abbrev, port->offset,
                                port->enabled, port->mapping, port->dynamic});
        });
        // Absent ports are written along with the present ones, or a device unplugged during one
        // session would lose its settings.
        for (const saved& each : absent)
            if (each.driver == driver->name && each.isinput == isinput)
                add_port(file, each);
    }
    getfn(driver, gensym("saveprefs"))(driver, gensym("#MD"), file); // posts an error without one
    return settings_lines(file);
}

void PortSettings::write() {
    t_pathid folder = 0;
    if (preferences_path(nullptr, 1, &folder))
        return;
    for_each_driver([&](_sysmididriver* driver) {
        if (std::find(ready.begin(), ready.end(), driver->name) == ready.end())
            return;
        if (_dictionary* const lines = describe(driver))
            settings_save_later(file_name(driver).c_str(), folder, nullptr, lines);
    });
}

PortSettings::PortSettings()
    : soon(qelem_new(
          this, (method) + [](PortSettings* x) { x->write(); })) {
}

PortSettings::~PortSettings() {
    // The qelem holds a plain pointer to this object, so it must not outlive it.
    qelem_free(soon);
}

void PortSettings::writeSoon() {
    qelem_set(soon);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
