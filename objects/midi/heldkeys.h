// The notes and pedals that a stream of MIDI messages holds down, so that whoever ends the stream
// can let them go.
#pragma once

#include "zub/base.h"

#include <bitset>

struct heldkeys {
    static constexpr int sustain_pedal = 64;

    std::bitset<128> notes[16];
    uint16_t pedals; // a bit for each channel
    uint8_t status;  // of the last message

    // One message; without its status, if that is the last one's.
    void follow(const uint8_t* bytes, long length) {
        if (length > 0 && bytes[0] & 0x80) {
            if (bytes[0] >= 0xf8)
                return;
            status = bytes[0];
            ++bytes;
            --length;
        }
        if (length < 2)
            return;
        const int channel = status & 15, number = bytes[0] & 127;
        switch (status & 0xf0) {
        case 0x80:
            notes[channel].reset(number);
            break;
        case 0x90:
            notes[channel].set(number, bytes[1]);
            break;
        case 0xb0:
            if (number == sustain_pedal)
                pedals = (uint16_t)((pedals & ~(1 << channel)) | (bytes[1] >= 64) << channel);
            break;
        }
    }

    // As `letGo` names them.
    bool has(int status, int number) const {
        const int channel = status & 15;
        return (status & 0xf0) == 0xb0 ? pedals >> channel & 1 : notes[channel][number & 127];
    }
    void hold(int status, int number) {
        const int channel = status & 15;
        if ((status & 0xf0) == 0xb0)
            pedals |= (uint16_t)(1 << channel);
        else
            notes[channel].set(number & 127);
    }

    // What others hold down, too, is theirs.
    void leave(const heldkeys& others) {
        for (int channel = 0; channel < 16; ++channel)
            notes[channel] &= ~others.notes[channel];
        pedals &= (uint16_t)~others.pedals;
    }

    // Calls send(status, number, value) for each of them.
    template <class Send> void letGo(Send send) const {
        for (int channel = 0; channel < 16; ++channel) {
            for (int note = 0; notes[channel].any() && note < 128; ++note)
                if (notes[channel][note])
                    send(0x80 | channel, note, 64);
            if (pedals >> channel & 1)
                send(0xb0 | channel, sustain_pedal, 0);
        }
    }
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
