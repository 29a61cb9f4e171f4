// The way of packets from the drivers' threads to the scheduler's poll, and of bytes to the
// drivers.
#include "objects/midi/system.h"
#include "zub/clock.h"
#include "zub/post.h"
#include "zub/sysmem.h"
#include "zub/timerthread.h"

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
    ring.skip(length);
    sysmem_freeptr(buffer->block);
    buffer->block = nullptr;
    return true;
}

long sysmidi_rcvpacket(midipacketheader* header, midipacketbuffer* buffer) {
    if (!header || !buffer || !sysmidi_haspacket())
        return KERR_GENERIC;
    bool valid = false;
    long rejected = 0;
    {
        ClockMutex hold;
        sysmidi* const x = g_sysmidi;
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
    note_held_keys((portrecord*)header->port, buffer->block ? buffer->block : buffer->bytes,
                   header->length);
    return KERR_NONE;
}

void sysmidi_sendbytes(_midiportinfo* port, long count, long byte1, long byte2, long byte3) {
    auto* const driver =
        port ? (_sysmididriver*)__atomic_load_n(&port->driver, __ATOMIC_RELAXED) : nullptr;
    if (driver && driver->output)
        driver->output(driver, port, count, byte1, byte2, byte3);
}

// --- Keys that a vanished keyboard can't let go

constexpr int sustain_pedal = 64;

void note_held_keys(portrecord* port, const uint8_t* bytes, long length) {
    heldkeys& held = port->held;
    if (length > 0 && bytes[0] & 0x80) {
        if (bytes[0] >= 0xf8)
            return;
        held.status = bytes[0];
        ++bytes;
        --length;
    }
    if (length < 2)
        return;
    const int channel = held.status & 15, number = bytes[0] & 127;
    switch (held.status & 0xf0) {
    case 0x80:
        held.notes[channel].reset(number);
        break;
    case 0x90:
        held.notes[channel].set(number, bytes[1]);
        break;
    case 0xb0:
        if (number == sustain_pedal)
            held.pedals = (uint16_t)((held.pedals & ~(1 << channel)) | (bytes[1] >= 64) << channel);
        break;
    }
}

void release_held_keys(portrecord* port) {
    critical_region* const region = scheduler_get_timer_critical(scheduler_getglobal());
    critical_enter(region);
    const heldkeys held = port->held;
    port->held = {};
    double now = 0;
    scheduler_gettime(scheduler_getglobal(), &now);
    const auto deliver = [&](int status, int number, int value) {
        const uint8_t message[] = {(uint8_t)status, (uint8_t)number, (uint8_t)value};
        sched_midipacket_scheduler(&port->info, message, sizeof message, nullptr, now);
    };
    for (int channel = 0; channel < 16; ++channel) {
        for (int note = 0; held.notes[channel].any() && note < 128; ++note)
            if (held.notes[channel][note])
                deliver(0x80 | channel, note, 64);
        if (held.pedals >> channel & 1)
            deliver(0xb0 | channel, sustain_pedal, 0);
    }
    critical_exit(region);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
