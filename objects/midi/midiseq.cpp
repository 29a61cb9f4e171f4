/*
 * Records incoming MIDI bytes with their times into an event store and plays them back, paced by a
 * clock or by tick messages. Start, stop and record set the state under a recursive lock;
 * midiseq_clk then sends one event and arranges for the next. Bytes are sent with the lock
 * released, because receivers may call back in or free the object. After sending, the counters
 * turns and releases show whether playback was changed or keys were let go meanwhile. held follows
 * the keys that playback has left down, so that stopping or cutting a cord can end them.
 */
#include "objects/midi/midiseq.h"

#include "kernel/checks.h"
#include "objects/midi/cutnotes.h"
#include "objects/startupclasses.h"
#include "patcher/cords/jpatchline.h"
#include "zub/dictionary.h"
#include "zub/fileusage.h"
#include "zub/jbox.h"
#include "zub/jpatchline.h"
#include "zub/qelem.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

using Lock = std::lock_guard<std::recursive_mutex>;

// 500 ms for a beat, divided into 24 ticks, is about 20.83 ms.
constexpr double tick_length = 500.0 / 24; // at 120 beats per minute
constexpr uint8_t meta_event = 0xff, sysex_start = 0xf0, sysex_end = 0xf7, active_sensing = 0xfe;

static zubclass* s_midiseq_class;

// Recording, the clock's due time and the ticks all read this same time, so their values can be
// compared.
double midiseq_now(midiseq* x) {
    double time = 0;
    scheduler_gettime(scheduler_fromobject(x), &time);
    return time;
}

// --- Recording

void midiseq_int(midiseq* x, long n) {
    // Also called by midiseq_stop and record_releases while they hold the lock, which is why the
    // mutex must be recursive. Outside a recording the byte is dropped.
    const auto byte = (uint8_t)n;
    const Lock hold(*x->lock);
    if (!x->recording || byte == active_sensing)
        return;
    if (byte == sysex_start || byte == sysex_end)
        x->sysexopen = byte == sysex_start;
    // Times count from the start of the recording, after what was there before: started at 1000
    // with an offset of 500, a byte at 1200 gets time 700.
    const _midifile_byte added = {midiseq_now(x) - x->recordstart + x->appendoffset, byte};
    if (jmidifile_addbyte(x->store, &added)) {
        x->recorded = 1;
        midiseq_noteedit(x, true);
    }
}

// Sends each release as three bytes. False means that a receiver freed the object, and the caller
// must not touch it again. The keys have to be the caller's own copy, as x->held may change or
// vanish while sending.
static bool end_keys(midiseq* x, const heldkeys& keys) {
    Sender x_lives(x);
    keys.letGo([&](int status, int number, int value) {
        for (const int byte : {status, number, value})
            if (x_lives)
                x->sendbyte(x, byte);
    });
    return (bool)x_lives;
}

bool midiseq_letgo(midiseq* x) {
    heldkeys held;
    {
        const Lock hold(*x->lock);
        // Taking the keys and emptying held in one step under the lock keeps two threads from
        // ending the same keys twice. The count tells a midiseq_clk in the middle of an event that
        // this happened.
        held = std::exchange(x->held, {});
        ++x->releases;
    }
    return end_keys(x, held);
}

// Keys that are still down end with the recording, or nobody would end them when it is played.
static void record_releases(midiseq* x) {
    needs_lock(*x->lock);
    if (!x->recording || !x->recorded || !x->out) // a score has only their beginnings
        return;
    heldkeys down = {};
    _midifile_event event;
    // Runs through the whole store, including what an appended recording began with, to find keys
    // without an end. The releases are added after the search, with the present time.
    for (long i = 0; !jmidifile_getevent(x->store, i, &event); ++i)
        down.follow(event.data, event.size);
    down.letGo([x](int status, int number, int value) {
        for (const int byte : {status, number, value})
            midiseq_int(x, byte);
    });
}

bool midiseq_stop(midiseq* x) {
    bool incomplete;
    {
        const Lock hold(*x->lock);
        // The order matters. An open sysex is closed first so that the releases don't land inside
        // it, and both need recording to be still set, or midiseq_int would drop their bytes.
        incomplete = x->sysexopen;
        if (incomplete)
            midiseq_int(x, sysex_end);
        record_releases(x);
        x->sysexopen = x->following = x->playing = x->recording = 0;
        // Tells a midiseq_clk that is just sending that its playback is over, even if another has
        // started by the time it looks.
        ++x->turns;
    }
    // Posted before the keys are let go, since the object may be gone after that.
    if (incomplete)
        object_post(x, "incomplete sysex");
    return midiseq_letgo(x);
}

static void start_recording(midiseq* x, double offset) {
    needs_lock(*x->lock);
    x->recording = 1;
    // The clock may still run from an earlier playback; with playing at 0 midiseq_clk returns at
    // once.
    x->playing = x->sysexopen = 0;
    x->appendoffset = offset;
    x->recordstart = midiseq_now(x);
}

static void midiseq_record(midiseq* x) {
    // Letting go is enough here. midiseq_stop would complete the old recording, which is about to
    // be cleared.
    if (!midiseq_letgo(x))
        return;
    const Lock hold(*x->lock);
    midiseq_dropevents(x);
    jmidifile_clear(x->store);
    // midiseq_stop isn't called on this path, so the turn has to be counted here.
    ++x->turns;
    start_recording(x, 0);
}

static void midiseq_append(midiseq* x) {
    if (!midiseq_stop(x))
        return;
    const Lock hold(*x->lock);
    // Zeroed first, so an empty store gives an offset of 0. With a last event at 4000, a byte 300
    // ms into the new recording gets 4300.
    _midifile_event last = {};
    jmidifile_getevent(x->store, jmidifile_getnumevents(x->store) - 1, &last);
    start_recording(x, last.time);
}

static void midiseq_clear(midiseq* x) {
    {
        const Lock hold(*x->lock);
        midiseq_dropevents(x);
        jmidifile_clear(x->store);
    }
    midiseq_letgo(x); // what would have ended them has gone
}

// --- Playback

void midiseq_playafter(midiseq* x, double delay) {
    // The due time and the clock have to change together, so the caller holds the lock.
    needs_lock(*x->lock);
    x->due = midiseq_now(x) + delay;
    clock_fdelay(x->clock, delay);
}

static void midiseq_start(midiseq* x, long speed) {
    constexpr double normal_speed = 1024;
    if (!midiseq_stop(x))
        return;
    const Lock hold(*x->lock);
    // A negative speed hands the pace to midiseq_tick. Otherwise times are multiplied by 1024 /
    // speed: 2048 gives 0.5, twice as fast, and 512 gives 2. Speed 0 plays at normal speed.
    x->syncmode = speed < 0 ? -1 : 0;
    x->timefactor = speed > 0 ? normal_speed / (double)speed : 1;
    _midifile_event first;
    // With an empty store playing stays 0, as midiseq_stop left it.
    if (jmidifile_getevent(x->store, 0, &first))
        return;
    x->playing = 1;
    x->next = 0;
    // midiseq_clk plays an event once the position has reached its time, so starting here lets the
    // first one through.
    x->position = first.time;
    x->ticks = 0;
    if (x->syncmode == 0)
        midiseq_playafter(x, first.time * x->timefactor);
    else
        clock_unset(x->clock); // of an earlier playback: ticks come first
}

static void midiseq_bang(midiseq* x) {
    midiseq_start(x, 1024);
}

// Goes on to the next event. True when there is none, and playback has ended.
static bool ends_playback(midiseq* x, double time) {
    needs_lock(*x->lock);
    _midifile_event following;
    if (jmidifile_getevent(x->store, x->next + 1, &following)) {
        x->playing = 0;
        return true;
    }
    ++x->next;
    // With the clock, the position jumps to the next event and the test below holds. With ticks it
    // stays where the last tick put it, and just events up to there are scheduled. From 1000 to
    // 1250 with a factor of 0.5 the wait is 125 ms.
    if (x->syncmode == 0)
        x->position = following.time;
    if (following.time <= x->position) // else a later tick plays it
        midiseq_playafter(x, (following.time - time) * x->timefactor);
    return false;
}

// Receivers may stop or start playback, change the events, or free the object.
static void midiseq_clk(midiseq* x) {
    std::vector<uint8_t> bytes;
    heldkeys begun = {};
    int64_t turn, releases;
    double time;
    {
        const Lock hold(*x->lock);
        _midifile_event event;
        if (!x->playing || jmidifile_getevent(x->store, x->next, &event) ||
            x->position < event.time)
            return;
        // The bytes are copied because a receiver may change the store while they are sent. A meta
        // event leaves them empty: nothing goes out, but playback moves on.
        if (event.size > 0 && event.data[0] != meta_event)
            bytes.assign(event.data, event.data + event.size);
        // begun gets the keys that this event alone puts down. It takes over the status from held
        // so that both read the same bytes alike.
        begun.status = x->held.status;
        begun.follow(bytes.data(), (long)bytes.size());
        x->held.follow(bytes.data(), (long)bytes.size());
        turn = x->turns;
        releases = x->releases;
        time = event.time;
    }
    Sender x_lives(x);
    for (const uint8_t byte : bytes) {
        x->sendbyte(x, byte);
        if (!x_lives)
            return;
    }
    bool ends;
    {
        const Lock hold(*x->lock);
        // If keys were let go while this event was going out, their ends may have been sent before
        // its note-on was complete, and the receiver would keep a sounding note. Without such a
        // release there is nothing to repair.
        if (x->releases == releases)
            begun = {};
        else // a receiver or another thread let the note go before all of it was sent
            begun.leave(x->held);
        // A changed turn means that playback was stopped or started anew, and this call must
        // neither advance the new one nor report its end.
        ends = x->turns == turn && x->playing && ends_playback(x, time);
    }
    // end_keys comes first, as its answer tells whether x->done may still be read.
    if (end_keys(x, begun) && ends && x->done)
        outlet_bang(x->done);
}

static void midiseq_tick(midiseq* x) {
    // Limits on the measured gap, from 2 to 1250 ms, so that a pause or two ticks at nearly the
    // same time can't give an extreme factor.
    constexpr double shortest = 2, longest = 60 * tick_length;
    {
        const Lock hold(*x->lock);
        const double time = midiseq_now(x), passed = time - (double)x->lasttick;
        // Kept for every tick, even when nothing plays. The first tick of a playback just sets
        // this starting point, since no gap is known before the second.
        x->lasttick = float_to_long(time);
        if (!x->playing || x->syncmode == 0 || ++x->ticks == 1)
            return;
        // The position moves by a fixed step however long the tick took, while the factor spreads
        // the events within that step: ticks about 10.4 ms apart give 0.5, half the waiting time.
        x->timefactor = std::clamp(passed, shortest, longest) / tick_length;
        x->position += tick_length;
    }
    // Called without the lock, as it sends. It returns by itself when the position hasn't reached
    // the next event.
    midiseq_clk(x);
}

// --- A cord goes, perhaps with this object: the notes that it carried end where it led

static void end_behind(midiseq* x, void* line) {
    heldkeys held;
    {
        const Lock hold(*x->lock);
        // A copy, so that nothing is sent under the lock. held itself stays, because other cords
        // may still carry the same notes.
        held = x->held;
    }
    end_notes_behind(line, held);
}

static void midiseq_patchlineupdate(midiseq* x, void* line, long type, const object* source,
                                    long outlet) {
    // Outlet 0 carries the bytes; the other one just bangs at the end and has no notes to finish.
    if (type == LINEUPDATE_DISCONNECTED && source == &x->ob && outlet == 0)
        end_behind(x, line);
}

static long midiseq_holdsnote(midiseq* x, long status, long number) {
    const Lock hold(*x->lock);
    return x->held.has((int)status, (int)number);
}

static void midiseq_outerlinecut(midiseq* x, void* line, const void* port) {
    if (port == x->out)
        end_behind(x, line);
}

// --- Times

// What comes next still does, however its time has moved: it would never play behind the position.
static void stay_at_next(midiseq* x) {
    // midiseq_clk returns without setting the clock again when the position is before the event,
    // so an event moved later would halt playback. With ticks the position grows by itself and is
    // left alone.
    needs_lock(*x->lock);
    _midifile_event event;
    if (x->playing && x->syncmode == 0 && !jmidifile_getevent(x->store, x->next, &event))
        x->position = event.time;
}

// Moves events and warns when that can't be.
template <class Move> static void move_events(midiseq* x, const char* refusal, Move move) {
    const char* warning = nullptr;
    {
        const Lock hold(*x->lock);
        if (!jmidifile_getnumevents(x->store))
            warning = "empty";
        else if (move(x->store))
            warning = refusal;
        else if (x->recorded)
            midiseq_noteedit(x);
        stay_at_next(x);
    }
    if (warning)
        object_warn(x, "%s", warning);
}

static void midiseq_delay(midiseq* x, long delay) {
    move_events(x, "cannot set delay before time 0",
                [=](jmidifile* store) { return jmidifile_setinitialdelay(store, (double)delay); });
}

static void midiseq_addeventdelay(midiseq* x, double delay) {
    move_events(x, "first event delayed before time 0", [=](jmidifile* store) {
        // A delay of 0 succeeds without touching the store, though an empty one still warns.
        return delay == 0 ? 0 : jmidifile_delayevents(store, delay);
    });
}

static void midiseq_hook(midiseq* x, double factor) {
    if (!std::isfinite(factor)) // nothing would lead back from there
        return;
    const Lock hold(*x->lock);
    jmidifile_scaleevents(x->store, factor);
    if (x->recorded)
        midiseq_noteedit(x);
    // Scaled along with the events, so that playback by ticks keeps its place: with a factor of 2,
    // position 1000 becomes 2000, just as an event there does. With the clock, the next line sets
    // it exactly.
    x->position *= factor;
    stay_at_next(x);
}

// --- Printing

constexpr long most_printed = 16;

static std::string format(const char* text, ...) ZUB_PRINTF(1, 2);
static std::string format(const char* text, ...) {
    // Longer text is cut to 127 characters.
    char line[128];
    va_list arguments;
    va_start(arguments, text);
    vsnprintf(line, sizeof line, text, arguments);
    va_end(arguments);
    return line;
}

// The first bytes of a system-exclusive message. It is open while no end was found.
static std::string sysex_bytes(const _midifile_event& event, bool* open) {
    const uint8_t* const end = event.data + event.size;
    const uint8_t* const last = std::find(event.data, end, sysex_end);
    const uint8_t* const shown = event.data + std::min(event.size, most_printed);
    std::string text;
    // Stops after the end marker or after 16 bytes. A message of 20 bytes that ends with its
    // marker shows 16 of them, then the dots, then 247, so its end can be seen although the middle
    // is missing.
    for (const uint8_t* each = event.data; each < shown && each <= last; ++each)
        text += format("%d ", *each);
    if (end > shown)
        text += "... ";
    if (last < end && last >= shown)
        text += "247";
    *open = last == end;
    return text;
}

static void midiseq_print(midiseq* x) {
    // The lines are gathered under the lock, while the event data is valid, and posted after it is
    // released.
    std::vector<std::string> lines;
    {
        const Lock hold(*x->lock);
        const long count = jmidifile_getnumevents(x->store);
        lines.push_back(count ? "midiseq:" : "no sequence");
        // Carried from one event to the next: an event that starts with the end marker belongs to
        // a sysex left open before it, and is an error otherwise.
        bool open = false;
        for (long i = 0; i < std::min(count, most_printed); ++i) {
            _midifile_event event;
            jmidifile_getevent(x->store, i, &event);
            const long time = float_to_long(event.time);
            const uint8_t* const b = event.data;
            if (event.size < 1)
                lines.push_back(format("(%ld)-> empty", time));
            else if (b[0] == meta_event)
                lines.push_back(format("(%ld) -> meta event", time));
            else if (b[0] == sysex_start || (b[0] == sysex_end && open)) {
                lines.push_back(format("(%ld) -> sysex start", time));
                lines.push_back(" -> " + sysex_bytes(event, &open));
            } else if (b[0] == sysex_end)
                lines.push_back(format("(%ld) -> erroneous sysex end marker", time));
            else if (event.size == 3)
                lines.push_back(format("(%ld) %d %d %d", time, b[0], b[1], b[2]));
            else if (event.size == 2)
                lines.push_back(format("(%ld) %d %d", time, b[0], b[1]));
            else
                lines.push_back(format("(%ld) -> unknown event %02x", time, b[0]));
        }
        if (count > most_printed)
            lines.push_back("...");
    }
    for (const std::string& line : lines)
        object_post(x, "%s", line.c_str());
}

// --- Life

bool midiseq_setup(midiseq* x) {
    // The lock comes first and the rest may fail, so callers must free the object on false.
    // midiseq_teardown copes with a clock or qelem that wasn't made.
    x->lock = new std::recursive_mutex;
    x->clock = clock_new(x, (method)midiseq_clk);
    x->store = jmidifile_new();
    x->changed = qelem_new(x, (method)midiseq_tellchange);
    return x->clock && x->store && x->changed;
}

void midiseq_teardown(midiseq* x) {
    // The clock and the qelem go before the store and the lock, because midiseq_clk uses both of
    // those.
    if (x->clock)
        freeobject(x->clock);
    if (x->changed)
        qelem_free(x->changed);
    object_free(x->store);
    delete x->lock;
}

void* midiseq_new(symbol*, long argc, atom* argv) {
    auto* const x = (midiseq*)object_alloc(s_midiseq_class);
    if (!x)
        return nullptr;
    x->done = bangout(x);
    x->out = intout(x);
    // Playback and releases send through this pointer, so code shared with another class needn't
    // know where its bytes go.
    x->sendbyte = [](midiseq* y, long byte) { outlet_int(y->out, byte); };
    if (!midiseq_setup(x)) {
        freeobject(x);
        return nullptr;
    }
    bool read = false;
    if (argc > 0 && argv->type == ATYPE_SYM) {
        x->filename = argv->value.as_sym;
        read = midiseq_locate(x, x->filename, "could not locate");
    }
    if (_dictionary* const progress = midiseq_begin(x, "seq"_sym, read))
        midiseq_takeprogress(x, progress);
    return x;
}

static void midiseq_assist(midiseq*, void*, long kind, long index, char* text) {
    write_answer(text, kind == ASSIST_INLET ? " MIDI Data In, Many Other Messages"
                       : index              ? " bang When Sequence Done"
                                            : " MIDI Data Out When Playing");
}

static void midiseq_fileusage(midiseq* x, void* collector) {
    if (x->filename)
        fileusage_addfile(collector, 0, (x->place ? x->place : x->filename)->name, 0);
    const Lock hold(*x->lock);
    if (x->chosen)
        fileusage_addfile(collector, 0, x->chosen->name, 0);
}

// These methods take a midiseq, so the struct of any class passed in must begin as one. A start
// without a number arrives as 0, which midiseq_start plays at normal speed.
void midiseq_addcommon(zubclass* c) {
    class_addmethod(c, (method)stdfloat, "float", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiseq_bang, "bang", 0);
    class_addmethod(c, (method)midiseq_start, "start", ATYPE_DEFLONG, 0);
    class_addmethod(c, (method)midiseq_stop, "stop", 0);
    class_addmethod(c, (method)midiseq_record, "record", 0);
    class_addmethod(c, (method)midiseq_append, "append", 0);
    class_addmethod(c, (method)midiseq_delay, "delay", ATYPE_LONG, 0);
    class_addmethod(c, (method)midiseq_print, "print", 0);
    class_addmethod(c, (method)midiseq_read, "read", ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiseq_write, "write", ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiseq_dump, "dump", 0);
    class_addmethod(c, (method)midiseq_fileusage, "fileusage", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_appendtodictionary, "appendtodictionary", ATYPE_CANT, 0);
}

void midiseq_initclass() {
    zubclass* const c = class_new("seq", (method)midiseq_new, (method)midiseq_teardown,
                                  sizeof(midiseq), nullptr, ATYPE_GIMME, 0);
    class_addmethod(c, (method)midiseq_int, "int", ATYPE_LONG, 0);
    midiseq_addcommon(c);
    class_addmethod(c, (method)midiseq_tick, "tick", 0);
    class_addmethod(c, (method)midiseq_clear, "clear", 0);
    class_addmethod(c, (method)midiseq_addeventdelay, "addeventdelay", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiseq_hook, "hook", ATYPE_FLOAT, 0);
    class_addmethod(c, (method)midiseq_assist, "assist", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_patchlineupdate, "patchlineupdate", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_outerlinecut, "outerlinecut", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_holdsnote, "holdsnote", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_appendprogress, "appendprogress", ATYPE_CANT, 0);
    class_addmethod(c, (method)midiseq_takeprogress, "takeprogress", ATYPE_CANT, 0);
    s_midiseq_class = c;
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
