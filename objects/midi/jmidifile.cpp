/*
 * Holds a sequence of MIDI messages that can be read from a file, filled byte by byte, shifted in
 * time and written back. `events` is the merged list that callers see by index, read from a file
 * without its meta messages; `kept` has the tracks of a file with several, tempo included, and
 * `added` the messages that came in since. Writing a kept file's tracks uses the last two, so a
 * change of times has to reach all three. Times are seconds inside, milliseconds for callers and
 * ticks in a written file.
 */
#include "objects/midi/jmidifile.h"

#include "files/loading/wholefile.h"
#include "files/paths/pathfiles.h"
#include "files/types/filetype.h"
#include "kernel/object/symbol_literal.h"
#include "objects/midi/miditracks.h"
#include "patcher/startupclasses.h"
#include "system/diskfile.h"
#include "zub/class.h"
#include "zub/fileformat.h"
#include "zub/object.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/sysmem.h"

#include <juce_audio_basics/juce_audio_basics.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

using juce::MidiFile;
using juce::MidiMessage;
using Sequence = juce::MidiMessageSequence;

namespace {

constexpr int ticks_per_quarter = 960;

// Collects bytes until they are a message.
struct Collector {
    // Starts with a status byte whenever it isn't empty, as jmidifile_addbyte puts the running one
    // in front; length_of relies on it.
    std::vector<uint8_t> pending;
    uint8_t status = 0; // the last one of a channel message; 0 after others
    bool insysex = false;
};

struct Contents {
    std::unique_ptr<Sequence> events;
    std::unique_ptr<MidiFile> kept;  // the last one that was read, when it has several tracks
    std::unique_ptr<Sequence> added; // what the collector has made
    Collector collector;
};

} // namespace

struct jmidifile {
    object ob;
    // A pointer, because object_alloc can't run the constructors of C++ members: jmidifile_new
    // makes the contents and jmidifile_free deletes them.
    Contents* contents;
};

static zubclass* s_class;

// --- Reading

static void remove_meta_messages(Sequence& events) {
    for (int i = events.getNumEvents(); --i >= 0;)
        if (events.getEventPointer(i)->message.isMetaEvent())
            events.deleteEvent(i, false);
}

long jmidifile_read(jmidifile* x, const char* name, long folder) {
    const sysmem_handle bytes = wholefile_read(name, (t_pathid)folder);
    if (!bytes)
        return KERR_GENERIC;
    // The new file is built beside the old contents, so a failure leaves them as they were.
    auto file = std::make_unique<MidiFile>();
    const bool read =
        miditracks_read((const uint8_t*)*bytes, (size_t)sysmem_handlesize(bytes), *file);
    sysmem_freehandle(bytes);
    if (!read)
        return KERR_GENERIC;
    auto all = std::make_unique<Sequence>();
    for (int i = 0; i < file->getNumTracks(); ++i)
        all->addSequence(*file->getTrack(i), 0);
    // Tempo events leave this list only; those in the tracks of `file` stay, and TempoMap needs
    // them.
    remove_meta_messages(*all);
    all->updateMatchedPairs();
    x->contents->events = std::move(all);
    // A single track isn't kept: writing then starts from `events`, with the same times in seconds
    // but the default tempo.
    x->contents->kept = file->getNumTracks() > 1 ? std::move(file) : nullptr;
    x->contents->added.reset();
    return KERR_NONE;
}

// --- Writing

static size_t length_of(uint8_t status) {
    return (size_t)MidiMessage::getMessageLengthFromFirstByte(status);
}

namespace {

// From seconds to ticks, through all changes of the tempo.
class TempoMap {
public:
    explicit TempoMap(const MidiFile* file) {
        Sequence tempos;
        if (file)
            file->findAllTempoEvents(tempos);
        for (const auto* each : tempos) {
            // Each step needs the ticks up to its start, which the steps before it give, so tempos
            // must come in order of time. One second per quarter from 2 s on adds {2, 3840, 960}:
            // 3 s is then 3840 + 960 = 4800 ticks.
            const double time = each->message.getTimeStamp();
            const double quarter = each->message.getTempoSecondsPerQuarterNote();
            if (quarter > 0)
                steps.push_back({time, ticksAt(time), ticks_per_quarter / quarter});
        }
    }

    double ticksAt(double seconds) const {
        // Finds the first step that begins later; the one before it applies. Of two at the same
        // time, the last one wins.
        const auto later =
            std::upper_bound(steps.begin(), steps.end(), seconds,
                             [](double time, const Step& step) { return time < step.seconds; });
        const Step& from = *std::prev(later);
        return from.ticks + (seconds - from.seconds) * from.perSecond;
    }

private:
    struct Step {
        double seconds, ticks, perSecond;
    };
    // The first step gives 0 ticks for times before 0, so that these find a step as well; the
    // second is 120 quarters a minute, 1920 ticks a second, until a file says otherwise.
    std::vector<Step> steps = {{-1e300, 0, 0}, {0, 0, ticks_per_quarter / 0.5}};
};

} // namespace

// Files have room for all that stands between channel messages, as clocks, behind its length.
static MidiMessage in_file(const MidiMessage& message) {
    constexpr uint8_t escape = 0xf7;
    const uint8_t* const data = message.getRawData();
    const auto size = (size_t)message.getRawDataSize();
    // Only a channel message of full length, a system-exclusive or a meta one is written as it is.
    // Others go behind the escape byte and their length: a clock becomes F7 01 F8.
    const bool plain = data[0] >= 0x80 && data[0] < 0xf0 && size == length_of(data[0]);
    if (plain || message.isSysEx() || message.isMetaEvent())
        return message;
    std::vector<uint8_t> bytes{escape};
    // The length in groups of seven bits, highest first, with the top bit set on all but the last;
    // leading empty groups are left out. 200 becomes 0x81 0x48.
    for (int shift = 21; shift >= 0; shift -= 7)
        if (size >> shift || !shift)
            bytes.push_back((uint8_t)((size >> shift & 0x7f) | (shift ? 0x80 : 0)));
    bytes.insert(bytes.end(), data, data + size);
    return {bytes.data(), (int)bytes.size(), message.getTimeStamp()};
}

static Sequence in_ticks(const Sequence& track, const TempoMap& tempos) {
    // The most that a file can hold. Events that were read may have later times, or no valid ones.
    constexpr double latest = INT32_MAX, longest_pause = 0x0fffffff;
    Sequence result(track);
    const int last = result.getNumEvents() - 1;
    // Later steps can put events behind the old end marker, so it goes.
    if (last >= 0 && result.getEventPointer(last)->message.isEndOfTrackMetaEvent())
        result.deleteEvent(last, false);
    result.sort(); // a delayed first event may lie behind others
    double before = 0;
    for (auto* each : result) {
        const double ticks = tempos.ticksAt(each->message.getTimeStamp());
        // No event may lie more than 0x0fffffff ticks behind the one before: at 1920 ticks a
        // second, a pause of 50 hours shrinks to about 38.8. The comparison with 0 also catches
        // times that aren't numbers.
        before = ticks > 0 ? std::min({ticks, latest, before + longest_pause}) : 0;
        const MidiMessage message = in_file(each->message.withTimeStamp(before));
        each->message = message; // moved, it would leak the old one
    }
    return result;
}

static bool has_channel(const Sequence& track, int channel) {
    return std::any_of(track.begin(), track.end(),
                       [=](const auto* each) { return each->message.getChannel() == channel; });
}

// Channel 0 stands for messages without one, as system-exclusive ones: they go to the first track.
static void split_by_channel(const Sequence& events, std::vector<Sequence>& tracks) {
    const size_t before = tracks.size();
    for (int channel = 0; channel <= 16; ++channel) {
        Sequence own;
        for (const auto* each : events)
            if (each->message.getChannel() == channel)
                own.addEvent(each->message);
        if (!own.getNumEvents())
            continue;
        // Only tracks that were there before are searched. With channels 1 and 2 in two tracks, a
        // message on 2 joins the second and one on 5 opens a third; channel 0 stops at the first
        // track at once.
        size_t track = 0;
        while (track < before && channel && !has_channel(tracks[track], channel))
            ++track;
        if (track < before)
            tracks[track].addSequence(own, 0);
        else
            tracks.push_back(own);
    }
}

static void write_tracks(const Contents& contents, bool split, MidiFile& file) {
    // Without `split`, all goes into one track from `events` at the default tempo, even if a file
    // was kept.
    const MidiFile* const kept = split ? contents.kept.get() : nullptr;
    const TempoMap tempos(kept);
    std::vector<Sequence> tracks;
    for (int i = 0; kept && i < kept->getNumTracks(); ++i)
        tracks.push_back(in_ticks(*kept->getTrack(i), tempos));
    // `events` repeats what the kept tracks have, so next to them only the added messages are
    // written.
    const Sequence* const rest = kept ? contents.added.get() : contents.events.get();
    if (split && rest)
        split_by_channel(in_ticks(*rest, tempos), tracks);
    else if (rest)
        tracks.push_back(in_ticks(*rest, tempos));
    file.setTicksPerQuarterNote(ticks_per_quarter);
    for (const Sequence& track : tracks)
        file.addTrack(track);
}

long jmidifile_write(jmidifile* x, const char* name, long path, long tracks) {
    if (!name || !x->contents->events)
        return KERR_GENERIC;
    MidiFile file;
    write_tracks(*x->contents, tracks != 0, file);
    // Built in memory first, so a sequence that can't be written never touches the file.
    juce::MemoryOutputStream bytes;
    if (!file.writeTo(bytes, 1))
        return KERR_GENERIC;
    const long code =
        path_replacecontent(name, (t_pathid)path, filetype("Midi"), [&](int descriptor) {
            size_t done;
            return disk_write(descriptor, bytes.getData(), bytes.getDataSize(), 0, &done);
        });
    return code ? KERR_GENERIC : KERR_NONE;
}

// --- Events

long jmidifile_getnumevents(const jmidifile* x) {
    return x->contents->events ? x->contents->events->getNumEvents() : 0;
}

long jmidifile_getevent(const jmidifile* x, long index, _midifile_event* event) {
    if (!event || index < 0 || index >= jmidifile_getnumevents(x))
        return KERR_GENERIC;
    // The event's data will point into the stored message, so it lasts only as long as that
    // message stays as it is.
    const MidiMessage& message = x->contents->events->getEventPointer((int)index)->message;
    *event = {message.getTimeStamp() * 1000, message.getRawDataSize(), message.getRawData()};
    return KERR_NONE;
}

// The events stand in the list of all, and in the tracks that a file is written from.
template <class Change> static void change_times(Contents& contents, Change change) {
    std::vector<const Sequence*> lists{contents.events.get(), contents.added.get()};
    for (int i = 0; contents.kept && i < contents.kept->getNumTracks(); ++i)
        lists.push_back(contents.kept->getTrack(i));
    for (const Sequence* const list : lists)
        for (int i = 0; list && i < list->getNumEvents(); ++i) {
            MidiMessage& message = list->getEventPointer(i)->message;
            message.setTimeStamp(change(message.getTimeStamp()));
        }
}

long jmidifile_delayevents(jmidifile* x, double delay) {
    const Sequence* const events = x->contents->events.get();
    // Refused when the first event would begin before 0: with one at 0.5 s, -400 is taken and -600
    // isn't. A delay of 0 fails, too.
    if (!events || delay == 0 || !std::isfinite(delay) || events->getStartTime() + delay / 1000 < 0)
        return KERR_GENERIC;
    // Meta events in kept tracks can stand before the first event, so they may still need the stop
    // at 0.
    change_times(*x->contents, [=](double time) { return std::max(time + delay / 1000, 0.0); });
    return KERR_NONE;
}

void jmidifile_scaleevents(jmidifile* x, double factor) {
    if (std::isfinite(factor))
        change_times(*x->contents, [=](double time) { return time * factor; });
}

long jmidifile_setinitialdelay(jmidifile* x, double delay) {
    Sequence* const events = x->contents->events.get();
    if (!events || delay < 0 || !std::isfinite(delay))
        return KERR_GENERIC;
    if (!events->getNumEvents())
        return KERR_NONE;
    // The lists hold copies with the same times, so an equal time finds the first event again in
    // the others.
    const double before = events->getEventTime(0);
    bool first = true; // of several at that time, only one moves
    // The event keeps its place in the list even when its new time is later than its neighbours';
    // in_ticks sorts its copy before writing.
    for (const Sequence* list :
         {(const Sequence*)events, (const Sequence*)x->contents->added.get()})
        if (list && list->getNumEvents() && list->getEventTime(0) == before)
            list->getEventPointer(0)->message.setTimeStamp(delay / 1000);
    for (int i = 0; x->contents->kept && first && i < x->contents->kept->getNumTracks(); ++i)
        for (const auto* const each : *x->contents->kept->getTrack(i))
            if (first && !each->message.isMetaEvent() && each->message.getTimeStamp() == before) {
                const_cast<MidiMessage&>(each->message).setTimeStamp(delay / 1000);
                first = false;
            }
    return KERR_NONE;
}

void jmidifile_clear(jmidifile* x) {
    Contents& contents = *x->contents;
    // The lists stay, though empty, so jmidifile_write still takes them afterwards.
    for (Sequence* each : {contents.events.get(), contents.added.get()})
        if (each)
            each->clear();
    contents.kept.reset();
}

// --- Bytes

static void add_message(Contents& contents, const uint8_t* bytes, size_t count, double time) {
    const MidiMessage message(bytes, (int)count, time / 1000);
    for (auto* list : {&contents.events, &contents.added}) {
        if (!*list)
            *list = std::make_unique<Sequence>();
        (*list)->addEvent(message);
    }
}

// Returns the length of the message that this byte completes, or 0 as long as none is complete.
long jmidifile_addbyte(jmidifile* x, const _midifile_byte* added) {
    constexpr uint8_t sysex_start = 0xf0, sysex_end = 0xf7, realtime = 0xf8, reset = 0xff;
    Contents& contents = *x->contents;
    Collector& now = contents.collector;
    const uint8_t byte = added->byte;
    if (byte == reset) // begins something else in a file
        return 0;
    // Leaves the collector alone, so a clock in the middle of a note-on doesn't break it.
    if (byte >= realtime) { // between the bytes of any message
        add_message(contents, &byte, 1, added->time);
        return 1;
    }
    const bool ends = byte == sysex_end && now.insysex;
    if (byte == sysex_end && !ends) {
        cpost("jmidifile_addbytes: end sysex without start");
        now.pending.clear();
        return 0;
    }
    // An unfinished message is dropped when a new status byte comes. One from 0xf0 on also ends
    // running status.
    if (byte >= 0x80 && !ends) {
        if (!now.pending.empty())
            cpost("jmidifile_addbytes: status byte should be first");
        now.pending.clear();
        now.status = byte < sysex_start ? byte : 0;
        now.insysex = byte == sysex_start;
    } else if (now.pending.empty()) {
        // After 0x90 60 100, the bytes 62 100 alone make 0x90 62 100; without a last status the
        // byte is dropped.
        if (!now.status) {
            cpost("unknown status byte %d\n", 0);
            return 0;
        }
        now.pending.push_back(now.status); // running
    }
    now.pending.push_back(byte);
    // System-exclusive messages wait for their end byte, others for the length that their status
    // gives.
    if (ends ? false : now.insysex || now.pending.size() < length_of(now.pending[0]))
        return 0;
    now.insysex = false;
    const std::vector<uint8_t> message = std::exchange(now.pending, {});
    add_message(contents, message.data(), message.size(), added->time);
    return (long)message.size();
}

// --- The class

jmidifile* jmidifile_new() {
    jmidifile_initclass();
    auto* const x = (jmidifile*)object_alloc(s_class);
    if (x)
        x->contents = new Contents;
    return x;
}

template <class T> static std::unique_ptr<T> copy_of(const std::unique_ptr<T>& from) {
    return from ? std::make_unique<T>(*from) : nullptr;
}

jmidifile* jmidifile_copy(const jmidifile* x) {
    jmidifile* const copy = jmidifile_new();
    if (copy) {
        copy->contents->events = copy_of(x->contents->events);
        copy->contents->kept = copy_of(x->contents->kept);
        copy->contents->added = copy_of(x->contents->added);
        // A half-collected message goes along, so the copy can finish it.
        copy->contents->collector = x->contents->collector;
    }
    return copy;
}

// Whether they hold the same events.
static long jmidifile_issame(const jmidifile* x, const jmidifile* other) {
    // Compares the merged events alone, by time and bytes; how they spread over tracks doesn't
    // matter.
    const long count = jmidifile_getnumevents(x);
    if (count != jmidifile_getnumevents(other))
        return 0;
    _midifile_event a, b;
    for (long i = 0; i < count; ++i)
        if (jmidifile_getevent(x, i, &a) || jmidifile_getevent(other, i, &b) || a.time != b.time ||
            a.size != b.size || memcmp(a.data, b.data, (size_t)a.size) != 0)
            return 0;
    return 1;
}

static void jmidifile_free(jmidifile* x) {
    delete x->contents;
}

void jmidifile_initclass() {
    if (s_class)
        return;
    zubclass* const c = class_new("jmidifile", (method)jmidifile_new, (method)jmidifile_free,
                                  sizeof(jmidifile), nullptr, 0);
    class_addmethod(c, (method)jmidifile_copy, "object_clone", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_issame, "issame", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_read, "read", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_write, "write", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_getnumevents, "getnumevents", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_getevent, "getevent", ATYPE_CANT, 0);
    class_addmethod(c, (method)jmidifile_delayevents, "delayevents", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)jmidifile_scaleevents, "scaleevents", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)jmidifile_setinitialdelay, "setinitialdelay", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)jmidifile_clear, "clear", 0);
    class_addmethod(c, (method)jmidifile_addbyte, "addbyte", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_class = c;
    // Both suffixes lead to "Midi", the type that jmidifile_write gives its files.
    for (const char* suffix : {".mid", ".midi"})
        fileformat_add(gensym(suffix), "Midi"_sym, 0, "MIDI File"_sym, ""_sym);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
