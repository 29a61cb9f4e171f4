// follow: tells how far a performer has come in a score, which it records, reads and plays as "seq"
// does.
#include "kernel/checks.h"
#include "objects/midi/midiseq.h"
#include "objects/startupclasses.h"
#include "zub/dictionary.h"

#include <algorithm>
#include <array>

using Lock = std::lock_guard<std::recursive_mutex>;

namespace {

constexpr int octave_steps = 12;

// A note that an earlier search has passed over: it may still come late.
struct skippednote {
    int64_t time;
    int16_t pitch; // 0: no note
};

using skiplist = std::array<skippednote, 16>;

// `seq` has to stay first: the functions of midiseq get this object as a midiseq, and the sendbyte
// callback casts it back.
struct follow {
    midiseq seq; // `next` is the expected note
    outlet* numberout;
    int16_t lookahead; // wrong notes until the search is limited to the window
    int16_t window;    // milliseconds
    // Counts notes, while `seq.next` counts events: with note-on, note-off, note-on, the second
    // note is number 1 at event 2.
    int64_t number;    // of the expected note, from 0
    double expectedtime;
    double lastmatch;
    outlet* pitchout;
    skiplist skipped;
    int64_t parsedpitch;
    int8_t octave;      // pitches match one octave above and below, too
    int8_t parserstate; // 1 after a note-on, 2 after its pitch
};

} // namespace

static zubclass* s_follow_class;

// A note-on with velocity 0 ends a note, so it doesn't count.
static bool is_noteon(const _midifile_event& event) {
    return event.size == 3 && (event.data[0] & 0xf0) == 0x90 && event.data[2];
}

static long pitch_of(const _midifile_event& event) {
    return event.size > 1 ? event.data[1] : 0;
}

// With `octave`, 60 matches 48 and 72, but not 84.
static bool matches(const follow* x, long a, long b) {
    return a == b || (x->octave && std::abs(a - b) == octave_steps);
}

// --- Through the score

static bool get_expected(follow* x, _midifile_event* event) {
    // The event's data points into the store, so the lock must last until the caller is done with
    // it.
    needs_lock(*x->seq.lock);
    return !jmidifile_getevent(x->seq.store, x->seq.next, event);
}

// To the next note. False at the end, where nothing changes.
static bool advance(follow* x) {
    needs_lock(*x->seq.lock);
    // The position behind the last event is a valid one; only a step from there fails.
    if (x->seq.next >= jmidifile_getnumevents(x->seq.store))
        return false;
    ++x->number;
    _midifile_event event;
    do {
        ++x->seq.next;
        // Behind the last note: `number` has grown and `next` equals the count of events, while
        // `expectedtime` keeps the last event's time.
        if (!get_expected(x, &event))
            break;
        x->expectedtime = event.time;
    } while (!is_noteon(event));
    return true;
}

static void follow_follow(follow* x, long n) {
    midiseq_stop(&x->seq);
    bool ended = false;
    long number;
    {
        const Lock hold(*x->seq.lock);
        x->skipped = {};
        // From -1, one step leads to the first note, so n + 1 steps make note n the expected one.
        // In a score of two notes, 2 stands behind the end without a message, and 3 fails.
        x->seq.next = x->number = -1;
        x->seq.following = 1;
        x->lastmatch = x->expectedtime = 0;
        for (long i = 0; i <= std::max(n, 0L) && !ended; ++i)
            ended = !advance(x);
        number = x->number;
    }
    if (ended)
        object_post(x, "still end of score");
    // Sent without the lock, as the receiver can do anything, also come back here.
    outlet_int(x->numberout, number);
}

// --- Playing the score's pitches

static void follow_in1(follow* x, long byte) {
    // Each status byte sets the state anew, so the data after anything but a note-on is passed
    // over.
    if (byte >= 0x80) {
        x->parserstate = (byte & 0xf0) == 0x90;
    } else if (x->parserstate == 1) {
        x->parsedpitch = byte;
        x->parserstate = 2;
    } else if (x->parserstate == 2) {
        // Back to 1 for running status: 0x90 60 100 62 100 sends 60, then 62.
        x->parserstate = 1;
        outlet_int(x->pitchout, x->parsedpitch & 0x7f);
    }
}

static void follow_next(follow* x) {
    uint8_t bytes[3] = {};
    bool there = false, note = false, following;
    long number;
    {
        const Lock hold(*x->seq.lock);
        x->skipped = {};
        following = x->seq.following;
        if (following) {
            _midifile_event event;
            there = get_expected(x, &event);
            if (there) {
                note = is_noteon(event);
                // Copied, since the event's data belongs to the store and is used after the lock
                // is gone; shorter events leave zeros.
                std::copy_n(event.data, std::min(event.size, 3L), bytes);
                advance(x);
            }
            x->lastmatch = 0;
        }
        // Read after the step: what goes out is the note expected from now on, not the one played.
        number = x->number;
    }
    if (!following) {
        object_error(x, "next: need to turn on follow");
        return;
    }
    Sender x_lives(x);
    if (!there)
        object_post(x, "end of score");
    else if (!note)
        object_bug(x, "follow_next");
    for (int i = 0; there && i < 3 && x_lives; ++i)
        follow_in1(x, bytes[i]);
    if (x_lives)
        outlet_int(x->numberout, number);
}

// --- Matching

// Whether an earlier search skipped this note not long ago.
static bool comes_late(follow* x, long pitch) {
    needs_lock(*x->seq.lock);
    for (skippednote& each : x->skipped) {
        if (!each.pitch)
            continue;
        // With a window of 150 and the last match at 1000, a note skipped at 900 can still come;
        // one at 850 has expired.
        const bool expired = x->lastmatch - (double)each.time >= x->window;
        if (expired || matches(x, each.pitch, pitch))
            each.pitch = 0;
        // A pitch that was cleared without having expired has matched. Each skipped note is thus
        // used up by one late note.
        if (!expired && !each.pitch)
            return true;
    }
    return false;
}

// The notes just skipped come first, then those of before that find room.
static void remember_skipped(follow* x, const skiplist& found, size_t count, bool full) {
    needs_lock(*x->seq.lock);
    const skiplist before = x->skipped;
    x->skipped = {};
    std::copy_n(found.begin(), count, x->skipped.begin());
    for (const skippednote& each : before)
        if (!full && each.pitch && count < x->skipped.size())
            x->skipped[count++] = each;
}

// Looks for the pitch from the expected note on. True when it was found: the next one is expected.
static bool find_pitch(follow* x, long pitch, bool* odd) {
    needs_lock(*x->seq.lock);
    skiplist found = {};
    size_t count = 0;
    bool full = false, limited = false;
    int64_t limit = 0;
    _midifile_event event;
    for (long misses = 1; get_expected(x, &event); ++misses) {
        if (limited && x->expectedtime > (double)limit)
            return false;
        *odd |= !is_noteon(event);
        if (matches(x, pitch_of(event), pitch)) {
            // Before `advance`, which sets `expectedtime` to the next note's.
            x->lastmatch = x->expectedtime;
            remember_skipped(x, found, count, full);
            advance(x);
            return true;
        }
        // With a lookahead of 2 and a window of 150, the third wrong note sets the limit: if it
        // stands at 1000, later notes are tried up to 1150.
        if (!limited && misses > x->lookahead) {
            limited = true;
            limit = float_to_long(x->expectedtime + x->window);
        }
        // When all 16 places are taken, the oldest are written over first.
        if (count == found.size())
            count = 0;
        found[count++] = {float_to_long(x->expectedtime), (int16_t)pitch_of(event)};
        full |= count == found.size();
        advance(x);
    }
    return false;
}

static void follow_match(follow* x, long pitch) {
    long from, to;
    bool odd = false;
    {
        const Lock hold(*x->seq.lock);
        // A late note was passed over already, so it neither moves the position nor sends a
        // number.
        if (comes_late(x, pitch))
            return;
        const int64_t index = x->seq.next;
        const double time = x->expectedtime;
        from = x->number;
        if (!find_pitch(x, pitch, &odd)) {
            // With the number as before, `from` equals `to` below and nothing is sent.
            x->seq.next = index;
            x->number = from;
            x->expectedtime = time;
        }
        to = x->number;
    }
    if (odd)
        object_bug(x, "follow_check");
    Sender x_lives(x);
    // Skipped notes are told, too: with 4 expected and note 6 matched, 5, 6 and 7 go out, the last
    // being the one expected now.
    while (x_lives && from < to)
        outlet_int(x->numberout, ++from);
}

static void follow_int(follow* x, long pitch) {
    // A bare pitch is recorded as a whole note-on on the first channel with velocity 60.
    if (x->seq.recording)
        for (const long byte : {0x90L, pitch & 0x7f, 60L})
            midiseq_int(&x->seq, byte);
    else if (x->seq.following)
        follow_match(x, pitch);
}

// --- Going on

static void follow_appendprogress(follow* x, _dictionary* d) {
    const Lock hold(*x->seq.lock);
    midiseq_appendprogress(&x->seq, d);
    // The order is that of follow_takeprogress, which refuses a list of any other length than
    // four. The skipped notes don't go along.
    atom place[] = {long_value(x->seq.following), long_value(x->number),
                    float_value(x->expectedtime), float_value(x->lastmatch)};
    dictionary_appendatoms(d, "place"_sym, (long)std::size(place), place);
}

static void follow_takeprogress(follow* x, _dictionary* d) {
    const Lock hold(*x->seq.lock);
    midiseq_takeprogress(&x->seq, d);
    constexpr long values = 4;
    long count = 0;
    atom* place = nullptr;
    if (dictionary_getatoms(d, "place"_sym, &count, &place) || count != values)
        return;
    x->seq.following = long_of(place[0]) != 0;
    x->number = long_of(place[1]);
    x->expectedtime = float_of(place[2]);
    x->lastmatch = float_of(place[3]);
}

// --- Life

// The argument at `next` as a number of 16 bits, or the default.
static void read_number(follow* x, int16_t* value, const atom* next, const atom* end,
                        const char* complaint) {
    if (next >= end)
        return;
    // A negative number becomes 0; an argument of another type leaves the default in `value`.
    if (next->type == ATYPE_LONG)
        *value = std::max((int16_t)next->value.as_long, int16_t(0));
    else
        object_error(x, "%s", complaint);
}

static void* follow_new(symbol*, long argc, atom* argv) {
    auto* const x = (follow*)object_alloc(s_follow_class);
    if (!x)
        return nullptr;
    // Outlets are made from right to left, so the pitch outlet comes first but has index 1.
    x->pitchout = intout(x);
    x->numberout = intout(x);
    x->seq.sendbyte = [](midiseq* y, long byte) { follow_in1((follow*)y, byte); };
    x->lookahead = 2;
    x->window = 150;
    if (!midiseq_setup(&x->seq)) {
        freeobject(x);
        return nullptr;
    }
    const atom* next = argv;
    const atom* const end = argv + argc;
    if (next < end && next->type == ATYPE_SYM && next->value.as_sym == "-o"_sym) {
        x->octave = 1;
        ++next;
    }
    bool read = false;
    if (next < end && next->type == ATYPE_SYM) {
        x->seq.filename = next->value.as_sym;
        read = midiseq_locate(&x->seq, x->seq.filename, "couldn't read");
    } else if (next < end) {
        object_error(x, "bad filename");
    }
    if (_dictionary* const progress = midiseq_begin(&x->seq, "follow"_sym, read))
        follow_takeprogress(x, progress);
    if (next == end)
        return x;
    // Both numbers come behind the file name: "-o song.mid 3 200" sets a lookahead of 3 and a
    // window of 200.
    read_number(x, &x->lookahead, next + 1, end, "third arg needs an integer");
    read_number(x, &x->window, next + 2, end, "fourth arg needs an integer");
    return x;
}

static void follow_assist(follow*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " MIDI Pitch Input, Many Other Messages"
                       : index              ? " MIDI Pitch Output"
                                            : " Number of Note In Score");
}

void follow_initclass() {
    zubclass* const c = class_new("follow", (method)follow_new, (method)midiseq_teardown,
                                  sizeof(follow), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)follow_int, "int", ATYPE_LONG, 0);
    midiseq_addcommon(c);
    class_addmethod(c, (method)follow_follow, "follow", ATYPE_LONG, 0);
    class_addmethod(c, (method)follow_next, "next", 0);
    class_addmethod(c, (method)follow_in1, "in1", ATYPE_LONG, 0);
    class_addmethod(c, (method)follow_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)follow_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)follow_takeprogress, "takeprogress", ATYPE_CANT, 0);
    s_follow_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
