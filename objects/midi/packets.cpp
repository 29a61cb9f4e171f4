// The way of packets from the drivers' threads to the scheduler's poll, and of bytes to the
// drivers.
#include "objects/midi/system.h"
#include "zub/clock.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"

// Marks a packet that came with a nonzero stamp: `sysmidi_rcvpacket` replaces its time with the
// clock's at delivery.
constexpr uint8_t stamp_when_read = 0x80;

namespace {

// Guards the ring and the clocks alike, so a packet and the timer thread can't miss each other.
class ClockMutex {
public:
    ClockMutex() : mutex(scheduler_get_clock_mutex(scheduler_getglobal())) {
        systhread_mutex_lock(mutex);
    }
    ~ClockMutex() { systhread_mutex_unlock(mutex); }
    ClockMutex(const ClockMutex&) = delete;

private:
    systhread_mutex* const mutex;
};

} // namespace

// Runs on a driver's thread. Header and payload go in under one hold of the lock, so a reader
// finds either the whole packet or nothing of it.
void sysmidi_enqbigpacket(_midiportinfo* port, const uint8_t* bytes, long length, long stamp,
                          double time) {
    if (!g_sysmidi || !port || !__atomic_load_n(&port->enabled, __ATOMIC_RELAXED))
        return;
    if (length < 0) {
        if (g_zub_debug)
            warn("MIDI packet header contains bad length %ld", length);
        return;
    }
    midipacketheader header = {port, (uint8_t)(stamp ? stamp_when_read : 0), {}, length, time};
    bool queued = false;
    {
        ClockMutex hold;
        sysmidi* const x = g_sysmidi; // it may end meanwhile
        if (!x)
            return;
        // Room is asked for header and payload together, so a header can't get in without its
        // bytes. The bound on `length` keeps the later casts to int exact.
        queued = length < INT32_MAX && x->ring->makeRoom((int64_t)sizeof header + length);
        if (queued) {
            x->ring->write(&header, sizeof header);
            x->ring->write(bytes, (int)length);
            systimer_signal();
        }
    }
    if (!queued)
        error("no memory for %ld bytes of MIDI from %s", length, port->name->name);
}

long sysmidi_haspacket() {
    const sysmidi* const x = g_sysmidi;
    return x && x->ring->ready() > 0 && sysmidi_hasdriver(); // else nobody takes it out
}

// Takes the next packet, whether it can be delivered or not. False when the ring is empty.
static bool take_packet(PacketRing& ring, midipacketheader* header, midipacketbuffer* buffer,
                        bool* valid) {
    if (!ring.ready())
        return false;
    ring.read(header, sizeof *header);
    // The cast loses nothing, because `sysmidi_enqbigpacket` turns away negative lengths and those
    // from INT32_MAX up.
    const int length = (int)header->length;
    *buffer = {};
    const _midiportinfo* const port = header->port;
    void* to = buffer->bytes;
    if (length > (int)sizeof buffer->bytes)
        to = buffer->block = (uint8_t*)sysmem_newptr(length);
    *valid = port && __atomic_load_n(&port->driver, __ATOMIC_RELAXED) &&
             __atomic_load_n(&port->enabled, __ATOMIC_RELAXED) && to; // switched off meanwhile
    if (*valid) {
        ring.read(to, length);
        return true;
    }
    // The payload has to leave the ring even when it is refused, or the next call would read its
    // bytes as a header.
    ring.skip(length);
    sysmem_freeptr(buffer->block);
    buffer->block = nullptr;
    return true;
}

// Delivers one packet into the caller's header and buffer. A payload too long for `buffer->bytes`
// stays in `buffer->block`, which is still set on return. Each delivered packet also passes
// through `held.follow`, from which `release_held_keys` later knows what to let go.
long sysmidi_rcvpacket(midipacketheader* header, midipacketbuffer* buffer) {
    if (!header || !buffer || !sysmidi_haspacket())
        return KERR_GENERIC;
    bool valid = false;
    long rejected = 0;
    {
        ClockMutex hold;
        sysmidi* const x = g_sysmidi;
        // Refused packets are dropped until a valid one comes or the ring is empty: with two
        // refused ones before a good one, `rejected` ends at 2 and the third is returned.
        while (x && !valid && take_packet(*x->ring, header, buffer, &valid))
            rejected += !valid;
    }
    if (rejected && g_zub_debug)
        warn("MIDI packet header invalid");
    if (!valid)
        return KERR_GENERIC;
    if (header->flags & stamp_when_read)
        clock_getftime(&header->time);
    if (g_zub_debug)
        post("got data %ld bytes port %ld", (long)header->length, (long)header->port);
    ((portrecord*)header->port)
        ->held.follow(buffer->block ? buffer->block : buffer->bytes, header->length);
    return KERR_NONE;
}

void sysmidi_sendbytes(_midiportinfo* port, long count, long byte1, long byte2, long byte3) {
    // The driver is loaded once, so the test and the call see the same pointer even if
    // `sysmidi_deletemarked` clears the port's field in between.
    auto* const driver =
        port ? (_sysmididriver*)__atomic_load_n(&port->driver, __ATOMIC_RELAXED) : nullptr;
    if (driver && driver->output)
        driver->output(driver, port, count, byte1, byte2, byte3);
}

// --- Keys that a vanished keyboard can't let go

void release_held_keys(portrecord* port) {
    critical_region* const region = scheduler_get_timer_critical(scheduler_getglobal());
    critical_enter(region);
    // The record is copied and cleared before the releases go out, so the loop works on a fixed
    // state. All of them carry the one time read below.
    const heldkeys held = port->held;
    port->held = {};
    port->info.parse.insysex = 0; // nobody will end that message
    double now = 0;
    scheduler_gettime(scheduler_getglobal(), &now);
    held.letGo([&](int status, int number, int value) {
        const uint8_t message[] = {(uint8_t)status, (uint8_t)number, (uint8_t)value};
        sched_midipacket_scheduler(&port->info, message, sizeof message, nullptr, now);
    });
    critical_exit(region);
}

// --- Notes that a vanished object can't end

// The pedal stands behind the notes.
static std::atomic<const void*>* holder_of(_midiportinfo* port, long status, long number) {
    // Each channel has 129 slots, 0 to 127 for notes and 128 for the pedal. Status 0x93 with
    // number 60 means channel 3, slot 60; other controllers and kinds have no slot.
    auto& holders = ((portrecord*)port)->holders[status & 15];
    const long kind = status & 0xf0;
    return kind == 0x80 || kind == 0x90                        ? holders + (number & 127)
           : kind == 0xb0 && number == heldkeys::sustain_pedal ? holders + 128
                                                               : nullptr;
}

// Notes which object last pressed a key or the pedal on an output port. A later press by another
// object replaces the holder, and a release clears the slot whoever sent it.
void sysmidi_sentfor(const void* x, _midiportinfo* port, long status, long number, long value) {
    std::atomic<const void*>* const holder = port ? holder_of(port, status, number) : nullptr;
    if (!holder)
        return;
    // A note-on with value 0 counts as a release, as MIDI has it, and a pedal value of 63 or less
    // counts as up.
    const bool down = (status & 0xf0) == 0xb0 ? value >= 64 : (status & 0xf0) == 0x90 && value;
    holder->store(down ? x : nullptr, std::memory_order_relaxed);
}

// Null: whoever holds them.
void let_go(_midiportinfo* port, const void* x) {
    for (int channel = 0; channel < 16; ++channel)
        for (int i = 0; i <= 128; ++i) {
            std::atomic<const void*>& holder = ((portrecord*)port)->holders[channel][i];
            const void* held = holder.load(std::memory_order_relaxed);
            // The exchange clears the slot only if the holder is still the one just loaded. If
            // another object pressed the key meanwhile, its note is left sounding, and of two
            // calls at once only one sends the release.
            if (!held || (x && held != x) || !holder.compare_exchange_strong(held, nullptr))
                continue;
            if (i < 128)
                sysmidi_sendbytes(port, 3, 0x80 | channel, i, 64);
            else
                sysmidi_sendbytes(port, 3, 0xb0 | channel, heldkeys::sustain_pedal, 0);
        }
}

bool sysmidi_takeover(const void* x, const void* former) {
    bool any = false;
    for (int i = 0; _midiportinfo* const port = sysmidi_indextoport(i, 0); ++i)
        for (auto& channel : ((portrecord*)port)->holders)
            for (std::atomic<const void*>& holder : channel) {
                // Set anew for each slot, because a failed exchange overwrites `held` with what it
                // found there.
                const void* held = former;
                any |= holder.compare_exchange_strong(held, x);
            }
    return any;
}

void sysmidi_letgo(const void* x) {
    for (int i = 0; _midiportinfo* const port = sysmidi_indextoport(i, 0); ++i)
        let_go(port, x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
