/*
 * Turns the bytes of a Standard MIDI File into a juce::MidiFile with times in seconds.
 * miditracks_read looks for the header, takes the time format from it and walks the chunks behind
 * it; read_events makes sorted messages of each track chunk. Both read through Bytes, a cursor
 * that stops at its end, so that a file cut off still gives the events before the cut. Ticks
 * become seconds after the last track is in, because tempo events in one track hold for the
 * others.
 */
#include "objects/midi/miditracks.h"

#include <algorithm>
#include <string_view>
#include <vector>

using juce::MidiMessage;

namespace {

// 0xf7 has two parts: at the start of an event it announces a further packet, and as the last byte
// of a packet it ends the message.
constexpr uint8_t sysex_start = 0xf0, sysex_more = 0xf7, sysex_end = 0xf7, meta = 0xff;

// A view that owns nothing: the bytes must outlive it. Copies move on by themselves.
class Bytes {
public:
    Bytes(const uint8_t* bytes, size_t size) : at(bytes), end(bytes + size) {}

    size_t left() const { return (size_t)(end - at); }
    const uint8_t* data() const { return at; }
    Bytes take(size_t size) { // what is there of them
        size = std::min(size, left());
        at += size;
        return {at - size, size};
    }
    uint32_t number(size_t bytes) {
        // High byte first: 0x01 0xe0 gives 480.
        uint32_t value = 0;
        while (bytes-- && left())
            value = value << 8 | *at++;
        return value;
    }
    uint32_t length() { // seven bits in each byte
        // 0x83 0x60 gives 3 * 128 + 96 = 480. A fifth byte isn't read, which keeps the value
        // within 28 bits.
        uint32_t value = 0;
        for (int i = 0; i < 4 && left(); ++i) {
            value = value << 7 | (*at & 0x7f);
            if (!(*at++ & 0x80))
                break;
        }
        return value;
    }

private:
    const uint8_t *at, *end;
};

} // namespace

static std::vector<MidiMessage> read_events(Bytes track) {
    std::vector<MidiMessage> events;
    double time = 0;
    uint8_t running = 0;
    std::vector<uint8_t> sysex; // has begun, and goes on in a later event
    double packettime = 0;      // of its last part
    const auto end_sysex = [&] {
        if (sysex.empty())
            return;
        if (sysex.back() != sysex_end)
            sysex.push_back(sysex_end);
        events.emplace_back(sysex.data(), (int)sysex.size(), packettime);
        sysex.clear();
    };
    while (track.left()) {
        time += track.length();
        if (!track.left())
            break;
        // A byte below 0x80 is data already and stays unread; the event then uses the last channel
        // status. After 90 3c 64, the bytes 00 3c 00 are a delta of 0 and another 0x90 event.
        const uint8_t status = *track.data() & 0x80 ? (uint8_t)track.number(1) : running;
        if (status < 0x80)
            break; // not an event
        if (status == meta) {
            const uint8_t* const start = track.data();
            track.number(1);
            const uint32_t length = track.length();
            if (track.left() < length)
                break;
            track.take(length);
            std::vector<uint8_t> event{status};
            // start lies behind the status, so the type and the length go in too, as in ff 51 03
            // 07 a1 20.
            event.insert(event.end(), start, track.data());
            events.emplace_back(event.data(), (int)event.size(), time);
        } else if (status == sysex_start || status == sysex_more) {
            const uint32_t length = track.length();
            const Bytes packet = track.take(length);
            const auto size = (int)packet.left();
            if (status == sysex_start) {
                end_sysex();
                sysex.push_back(status);
            } else if (sysex.empty() && size) { // any bytes, to be sent as they are
                events.emplace_back(packet.data(), size, time);
                continue;
            }
            packettime = time;
            sysex.insert(sysex.end(), packet.data(), packet.data() + size);
            // An f7 event without bytes, outside a message, leaves sysex empty, and back() needs
            // an element.
            if (!sysex.empty() && sysex.back() == sysex_end)
                end_sysex();
        } else {
            end_sysex();
            const auto length = (size_t)MidiMessage::getMessageLengthFromFirstByte(status);
            const Bytes data = track.take(length - 1);
            if (data.left() < length - 1)
                break;
            uint8_t event[3] = {status};
            std::copy_n(data.data(), length - 1, event + 1);
            events.emplace_back(event, (int)length, time);
            // System messages leave the running status as it was.
            if (status < sysex_start)
                running = status;
        }
    }
    end_sysex();
    // Of those at one time, notes end before others begin.
    std::stable_sort(events.begin(), events.end(), [](const auto& a, const auto& b) {
        return a.getTimeStamp() != b.getTimeStamp() ? a.getTimeStamp() < b.getTimeStamp()
                                                    : a.isNoteOff() && b.isNoteOn();
    });
    return events;
}

// Where the header begins: some files lie in others.
static size_t find_header(const uint8_t* bytes, size_t size) {
    constexpr size_t most = 256;
    return std::string_view((const char*)bytes, std::min(size, most)).find("MThd");
}

bool miditracks_read(const uint8_t* bytes, size_t size, juce::MidiFile& file) {
    const size_t start = find_header(bytes, size);
    if (start == std::string_view::npos)
        return false;
    Bytes all(bytes + start + 4, size - start - 4);
    const uint32_t length = all.number(4);
    if (length < 6 || all.left() < length)
        return false;
    Bytes header = all.take(length);
    header.number(4); // the number of tracks is what follows
    const auto format = (int16_t)header.number(2);
    // 0x01e0 is 480 ticks per quarter note; 0xe728 is negative and means 25 frames a second with
    // 40 parts each.
    const int frames = -(format >> 8), parts = format & 0xff; // where it is negative
    if (format < 0 && parts)
        file.setSmpteTimeFormat(frames, parts);
    else
        file.setTicksPerQuarterNote(std::max<int>(format, 1));
    while (all.left() > 8) {
        const std::string_view kind((const char*)all.data(), 4);
        all.number(4);
        // take() stops at the end, so a track that is cut off is read as far as it goes. Chunks of
        // other kinds are passed over by their length.
        const Bytes track = all.take(all.number(4));
        if (kind != "MTrk")
            continue;
        juce::MidiMessageSequence events;
        for (const MidiMessage& event : read_events(track))
            events.addEvent(event);
        file.addTrack(events);
    }
    file.convertTimestampTicksToSeconds();
    // The conversion divides by 29: for 30000 frames it gives 30000 / 29 seconds, which the factor
    // turns into 1001.
    if (format < 0 && frames == 29) // 29.97 of them are a second
        for (int i = 0; i < file.getNumTracks(); ++i)
            for (const auto* const event : *file.getTrack(i))
                const_cast<MidiMessage&>(event->message)
                    .setTimeStamp(event->message.getTimeStamp() * 29 * 1001 / 30000);
    return file.getNumTracks() > 0;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
