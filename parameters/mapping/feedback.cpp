// What goes back to controllers with motors, rings or lights, so that they show the value: 200 ms
// after they have stopped, as they mustn't fight the hand that moves them, and at once when
// something else changes the parameter.
#include "kernel/object/symbol_literal.h"
#include "objects/midi/sysmidi.h"
#include "parameters/hub.h"
#include "parameters/mapping/parameter_map.h"
#include "parameters/parameters.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/midiport.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <mutex>

// One for each parameter that got anything sent back, by its name.
struct _parameter_map_midievent_outgoing {
    object ob;
    struct clock* clock;
    wordlock lock; // guards the next ones: values change on any thread
    _parameter_mapinfo mapping;
    _midi_eventnotification event; // the last that came from the controller
    double asked;                  // what it set the parameter to, on the linear scale
    bool held;                     // until the controller stands still
};

using outgoing = _parameter_map_midievent_outgoing;

static zubclass* s_class;

struct _midi_rawbytes {
    uint8_t messages[2][3]; // status, two data bytes
};

static bool contains(const symbol* name, const char* part) {
    return strstr(name->name, part) != nullptr;
}

// --- Messages

// Before the controller has sent anything: the message that it listens to, on channel 1.
static _midi_eventnotification event_from_mapinfo(const _parameter_mapinfo& m) {
    long number = 0, channel = 0;
    char kind[16] = "";
    _midi_eventnotification event = {};
    if (sscanf(m.srcname->name, "%ld.%15[^.].%ld.chan", &number, kind, &channel) == 3)
        event.data1 = (uint8_t)(number & 127);
    event.data2 = 64; // the velocity of notes
    return event;
}

// How many there are.
static long calculate(const _parameter_mapinfo& m, const _midi_eventnotification& last,
                      _midi_rawbytes* bytes) {
    param_apiinfo info = {};
    double place = 0, real = 0;
    if (parameter_api_getinfo(m.patcher, m.dstname, &info) || !info.owner ||
        object_parameter_value_set(info.owner, PARAMETER_READ, &place, &real, 0))
        return 0;
    if (place > 0 && m.exponent != 1)
        place = std::clamp(std::pow(place, 1 / m.exponent), 0., 1.);
    constexpr uint8_t noteon = 0x90, controller = 0xb0, bend = 0xe0;
    const auto pair = (int)std::round(place * 16383);
    const auto upper = (uint8_t)(pair >> 7 & 127), lower = (uint8_t)(pair & 127);
    long number = 0;
    const auto message = [&](int i, uint8_t status, uint8_t data1, uint8_t data2) {
        bytes->messages[i][0] = status;
        bytes->messages[i][1] = data1 & 127;
        bytes->messages[i][2] = data2 & 127;
        return i + 1;
    };
    if (contains(m.srcname, ".ctrl."))
        return message(0, controller, last.data1, (uint8_t)std::round(place * 127));
    if (contains(m.srcname, ".note."))
        return message(0, noteon, last.data1, last.data2);
    if (!strncmp(m.srcname->name, "bend.", 5))
        return message(0, bend, lower, upper);
    if (!contains(m.srcname, ".ctrl14.") || sscanf(m.srcname->name, "%ld.", &number) != 1)
        return 0;
    message(0, controller, (uint8_t)number, upper);
    return message(1, controller, (uint8_t)(number + 32), lower);
}

static void send(const _midi_rawbytes& bytes, long count, int64_t channel) {
    _midiportinfo** ports = nullptr;
    const long portcount = sysmidi_getindexedports(0, &ports);
    for (long i = 0; i < portcount; ++i) {
        const long place = channel - ports[i]->offset;
        if (!ports[i]->enabled || !ports[i]->mapping || place < 0 || place > 15)
            continue;
        for (long j = 0; j < count; ++j) {
            const uint8_t* const m = bytes.messages[j];
            sysmidi_sendbytes(ports[i], 3, m[0] | place, m[1], m[2]);
        }
    }
    if (ports)
        sysmem_freeptr(ports);
}

static void parameter_map_midievent_outgoing_tick(outgoing* x) {
    x->lock.lock();
    const _parameter_mapinfo mapping = x->mapping;
    const _midi_eventnotification event = x->event;
    x->held = false;
    x->lock.unlock();
    _midi_rawbytes bytes;
    if (const long count = calculate(mapping, event, &bytes))
        send(bytes, count, event.channel);
}

// --- When they are sent

static outgoing* outgoing_for(_parameter_map* x, const _parameter_mapinfo& m) {
    const std::lock_guard hold(x->maps->lock);
    outgoing*& place = x->maps->outgoing[m.dstname];
    if (place)
        return place;
    place = (outgoing*)object_alloc(s_class);
    if (place)
        place->clock = clock_new(place, (method)parameter_map_midievent_outgoing_tick);
    return place;
}

static double linear_value(const _parameter_mapinfo& m) {
    const auto* const p =
        (const param_object*)object_parameter_get_param_object(m.patcher, m.dstname);
    return p ? (double)p->automation.value : 0;
}

void parameter_map_event_handle_outgoing_event(_parameter_map* x,
                                               const _parameter_map_sourceevent* event,
                                               const _parameter_mapinfo* m) {
    constexpr long still = 200; // milliseconds
    outgoing* const o =
        event->midi && sysmidi_has_outgoing_mapping() ? outgoing_for(x, *m) : nullptr;
    if (!o)
        return;
    const double asked = linear_value(*m);
    o->lock.lock();
    o->mapping = *m;
    o->event = *event->midi;
    if (event->flags & MAP_PRESS) // a note off may have a velocity, too
        o->event.data2 = (uint8_t)event->raw;
    o->asked = asked;
    o->held = true;
    o->lock.unlock();
    clock_delay(o->clock, still);
}

void parameter_map_valueof_set(void* patcher, symbol* name) {
    _parameter_map* const x = parameter_map_frompatcher(patcher, 0);
    if (!x)
        return;
    _parameter_mapinfo m;
    {
        const std::lock_guard hold(x->maps->lock);
        const _parameter_mapinfo* const found = parameter_map_lookup_dst(x, "midi"_sym, name);
        if (!found)
            return;
        m = *found;
    }
    outgoing* const o = outgoing_for(x, m);
    if (!o)
        return;
    // A parameter that takes values later, or not so many, still follows the controller.
    const double value = linear_value(m);
    o->lock.lock();
    if (o->mapping.srcname != m.srcname) // or another fader would move
        o->event = event_from_mapinfo(m);
    o->mapping = m;
    const bool follows = o->held && value == o->asked;
    o->held = follows;
    o->lock.unlock();
    if (!follows)
        clock_delay(o->clock, 0);
}

// --- Life

// The controller and its channel stay known.
void parameter_map_rename_outgoing(_parameter_map* x, symbol* from, symbol* to) {
    const std::lock_guard hold(x->maps->lock);
    auto& all = x->maps->outgoing;
    const auto found = all.find(from);
    if (found == all.end() || !found->second)
        return;
    outgoing*& before = found->second;
    outgoing*& now = all[to];
    std::swap(before, now);
    const std::lock_guard holdone(now->lock);
    now->mapping.dstname = to;
}

void parameter_map_free_outgoing(_parameter_map* x) {
    critical_enter(nullptr); // one may just be sending
    for (const auto& [name, each] : x->maps->outgoing)
        if (each)
            object_free(each);
    x->maps->outgoing.clear();
    critical_exit(nullptr);
}

static void outgoing_free(outgoing* x) {
    freeobject(x->clock);
}

void parameter_map_outgoing_initclass() {
    s_class = class_new("parameter_map_midievent_outgoing", nullptr, (method)outgoing_free,
                        sizeof(outgoing), nullptr, 0);
    class_register("nobox"_sym, s_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
