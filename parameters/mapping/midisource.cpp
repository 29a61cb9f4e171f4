// MIDI messages as sources: controllers, pairs of them with 14 bits, notes and pitch bend.
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "parameters/mapping/sources.h"

#include <cstdio>
#include <cstring>
#include <iterator>

// Turns MIDI messages into source events with a name and a value from 0 to 1, and translates those
// names to and from what people read and type. A message is sorted by kind, its name is taken from
// a small cache, and the event is sent on with a second name that leaves out the port. The last
// upper half of a controller pair is kept between messages, so they must arrive in their order.
// The registered object also decides how values are mapped and when two names count as the same
// source.
static const struct {
    const char *readable, *stored;
} s_kinds[] = {{"CC", "ctrl"}, {"CC14", "ctrl14"}, {"NOTE", "note"}, {"BEND", "bend"}};

// These are indices into s_kinds, so both must keep the same order.
enum { CTRL, CTRL14, NOTE, BEND };
enum { NOTEOFF = 0, NOTEON = 1, CONTROLLER = 3, PITCHBEND = 6 }; // types of messages

// --- Events

static symbol* make_name(int kind, long number, long channel, long port) {
    char text[128], ending[32] = ".midi";
    const char* const word = s_kinds[kind].stored;
    if (port)
        snprintf(ending, sizeof(ending), ".%ld.port.midi", port);
    if (kind == BEND)
        snprintf(text, sizeof(text), "%s.%ld.chan%s", word, channel, ending);
    else
        snprintf(text, sizeof(text), "%ld.%s.%ld.chan%s", number, word, channel, ending);
    return gensym(text);
}

// A controller sends many messages in a row, so the last names are kept.
static symbol* source_name(int kind, long number, long channel, long port) {
    struct known {
        int kind;
        long number, channel, port;
        symbol* name;
    };
    // Each thread has its own names, so no lock is needed.
    static thread_local known names[64];
    // Controller 74 on channel 0 and port 1 goes to place (74 + 13) % 64, which is 23. Names that
    // share a place replace each other, which only costs making them again.
    known& place = names[(size_t)(number + channel * 7 + kind * 31 + port * 13) % std::size(names)];
    // An empty place is all zeros and would pass for controller 0 on channel 0, so the name is
    // tested too.
    if (!place.name || place.kind != kind || place.number != number || place.channel != channel ||
        place.port != port)
        place = {kind, number, channel, port, make_name(kind, number, channel, port)};
    return place.name;
}

// The upper half of a pair comes first: controllers 0 to 31. The lower half, 32 above it, may come
// alone afterwards. Only where events come from touches this.
static _midi_eventnotification s_upper;
static bool s_hasupper;

// Many controllers number their knobs in a row, so two may just happen to be 32 apart.
static bool is_pair(const _midi_eventnotification& e) {
    // A pair counts if its name is awaited with this port or without any.
    return parameter_map_awaits("midi"_sym,
                                source_name(CTRL14, s_upper.data1, e.channel, e.abbrev)) ||
           parameter_map_awaits("midi"_sym, source_name(CTRL14, s_upper.data1, e.channel, 0));
}

long parameter_map_global_midievent(const _midi_eventnotification* event) {
    const _midi_eventnotification& e = *event;
    // Other types are refused before they can touch the upper half that is kept.
    if (e.type != CONTROLLER && e.type != PITCHBEND && e.type != NOTEON && e.type != NOTEOFF)
        return KERR_GENERIC;
    const int low = e.data1 & 127, high = e.data2 & 127;
    constexpr int lowerhalf = 32;
    int kind = NOTE;
    long number = low, raw = e.data2, flags = -1;
    double value = 0;
    if (e.type == CONTROLLER) {
        kind = CTRL;
        value = high / 127.;
        // The halves must come from the same port and channel. After a match the upper half is
        // kept, so further lower halves can refine it.
        if (s_hasupper && low == s_upper.data1 + lowerhalf && e.port == s_upper.port &&
            e.abbrev == s_upper.abbrev && e.channel == s_upper.channel) {
            // Controller 1 at 64 and then 33 at 32 give (64 * 128 + 32) / 16383, about 0.502. The
            // largest is 127 * 128 + 127, which is 16383 and gives 1.
            const double both = ((s_upper.data2 & 127) * 128 + high) / 16383.;
            if (is_pair(e)) {
                kind = CTRL14;
                number = s_upper.data1;
                value = both;
            } else { // its mapping may be off
                // The message stays a plain controller with its own value, but the value of the
                // pair is noted under both names.
                for (const long port : {(long)e.abbrev, 0L})
                    parameter_map_noteplace(source_name(CTRL14, s_upper.data1, e.channel, port),
                                            both);
            }
        } else if ((s_hasupper = low < lowerhalf)) {
            // Only controllers below 32 can be an upper half; any other that doesn't complete a
            // pair makes the kept one invalid.
            s_upper = e;
            s_upper.data1 = (uint8_t)low;
        }
    } else {
        // A note or pitch bend between the two halves separates them.
        s_hasupper = false;
        if (e.type == PITCHBEND) {
            kind = BEND;
            number = 0;
            // The second byte is the coarse one: 64 and 0 give 8192 / 16383, just over one half.
            value = (high * 128 + low) / 16383.;
        } else {
            // A note on with velocity 0 becomes a release, the same as a note off.
            raw = e.type == NOTEON ? e.data2 : 0;
            value = raw != 0;
            flags = MAP_PRESS | MAP_VALUE;
        }
    }
    // Comes only now so that the upper half is kept up to date even while nobody listens.
    if (!parameter_map_hasaudience())
        return 0;
    return parameter_map_global_sourceevent_flags(
        "midi"_sym, source_name(kind, number, e.channel, e.abbrev), event, raw, value, flags,
        e.abbrev ? source_name(kind, number, e.channel, 0) : nullptr);
}

// --- Mapping

static bool contains(const symbol* name, const char* part) {
    return strstr(name->name, part) != nullptr;
}

// Controllers, pairs and pitch bend move through a range and set the value directly; notes act as
// triggers.
static long custommap(void*, const _parameter_mapinfo* m, double value, double* out) {
    if (!contains(m->srcname, ".ctrl.") && !contains(m->srcname, ".ctrl14.") &&
        strncmp(m->srcname->name, "bend.", 5) != 0)
        return parameter_map_default_trigger(m, value, out);
    *out = parameter_map_default_mapping(m, value);
    return KERR_NONE;
}

// The upper half of a pair that is mapped is no new source, although it comes first.
static long isequal(void*, symbol* stored, symbol* event) {
    if (stored == event)
        return 1;
    if (!contains(stored, ".ctrl14.") || !contains(event, ".ctrl."))
        return 0; // most events: reading numbers takes longer
    // Stored "1.ctrl14.0.chan.midi" equals the event "1.ctrl.0.chan.midi", so learning doesn't
    // replace the pair by its upper half. The lower half, controller 33, has another number and
    // isn't equal.
    long number, channel, othernumber, otherchannel;
    return sscanf(stored->name, "%ld.ctrl14.%ld.", &number, &channel) == 2 &&
           sscanf(event->name, "%ld.ctrl.%ld.", &othernumber, &otherchannel) == 2 &&
           number == othernumber && channel == otherchannel;
}

// --- Names to read and type

// How much of a text a pattern has read: it has to be all.
static bool ends(const char* text, int read) {
    // read stays 0 if the pattern failed before its %n.
    return read > 0 && !text[read];
}

// "60.note.1.chan.1.port.midi" becomes "NOTE#60/2/a": channels are shown from 1 and ports as
// letters. A name that fits no kind is returned unchanged.
symbol* parameter_map_source_midi_getreadablename(void*, symbol* name) {
    const char* const stored = name->name;
    char text[128];
    for (const auto& kind : s_kinds) {
        char word[16] = "";
        long number = 0, channel = 0, port = 0;
        const bool bend = &kind == s_kinds + BEND;
        // The added or subtracted 1 makes both patterns agree: 2 means without a port, 3 with one.
        const int fields = bend ? 1 + sscanf(stored, "bend.%ld.chan.%ld.port.midi", &channel, &port)
                                : sscanf(stored, "%ld.%15[^.].%ld.chan.%ld.port.midi", &number,
                                         word, &channel, &port) -
                                      1;
        if (fields < 2 || (!bend && strcmp(word, kind.stored) != 0))
            continue;
        int length =
            bend ? snprintf(text, sizeof(text), "%s/%ld", kind.readable, channel + 1)
                 : snprintf(text, sizeof(text), "%s#%ld/%ld", kind.readable, number, channel + 1);
        if (fields == 3)
            snprintf(text + length, sizeof(text) - (size_t)length, "/%c",
                     'a' + (int)((port - 1) & 255));
        return gensym(text);
    }
    return name;
}

// "NOTE#60", "NOTE#60/2" or "NOTE#60/2/a"; pitch bend has no number.
symbol* parameter_map_source_midi_setreadablename(void*, symbol* name) {
    const char* text = name->name;
    int kind = 0;
    size_t length = 0;
    // What follows the word decides: in "CC14#7" the "CC" is followed by "1", so the search goes
    // on to "CC14". strchr also accepts the end of the text, which lets "BEND" stand alone.
    for (const int count = (int)std::size(s_kinds); kind < count; ++kind) {
        length = strlen(s_kinds[kind].readable);
        if (!strncasecmp(text, s_kinds[kind].readable, length) &&
            strchr(kind == BEND ? "/" : "#", text[length]))
            break;
    }
    if (kind == (int)std::size(s_kinds))
        return nullptr;
    text += length;
    // Without a channel in the text it is the first one.
    long number = 0, channel = 1;
    char port = 0;
    int read = 0;
    if (kind != BEND) {
        if (sscanf(text, "#%ld%n", &number, &read) != 1 || number < 0 || number > 127)
            return nullptr;
        text += read;
    }
    if (*text && (sscanf(text, "/%ld%n", &channel, &read) != 1 || channel < 1 || channel > 320))
        return nullptr;
    // Only moves on if there was a channel; otherwise read still belongs to the number.
    text += *text ? read : 0;
    // The port is one small letter and nothing may follow it.
    if (*text &&
        (sscanf(text, "/%c%n", &port, &read) != 1 || port < 'a' || port > 'z' || !ends(text, read)))
        return nullptr;
    // Back to stored numbers: channel 2 becomes 1, and port "a" becomes 1, as 0 means no port.
    return make_name(kind, number, channel - 1, port ? port - 'a' + 1 : 0);
}

void parameter_map_source_midi_initclass() {
    zubclass* const c =
        class_new("parameter_map_source_midi", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addmessages(c, {{"getreadablename", (method)parameter_map_source_midi_getreadablename},
                          {"setreadablename", (method)parameter_map_source_midi_setreadablename},
                          {"custommap", (method)custommap},
                          {"isequal", (method)isequal}});
    class_register("nobox"_sym, c);
    parameter_map_global_doregister(object_alloc(c), "midi"_sym, MAP_VALUE);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
