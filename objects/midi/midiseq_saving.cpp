// What goes along with a sequence: what was recorded with the file of its patcher, and all that it
// does into the object that takes its place.
#include "kernel/checks.h"
#include "objects/leftbehind.h"
#include "objects/midi/cutnotes.h"
#include "objects/midi/midiseq.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/qelem.h"
#include "zub/saving.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <utility>
#include <vector>

using Lock = std::lock_guard<std::recursive_mutex>;

// --- Into the patcher's file

void midiseq_noteedit(midiseq* x, bool played) {
    needs_lock(*x->lock);
    // What an object reads while its patcher loads is no edit. The qelem is set all the same, and
    // unless an edit was noted before, midiseq_tellchange sends nothing.
    if (!eventcontext_isloading()) {
        x->edited = 1;
        x->played |= played;
    }
    qelem_set(x->changed);
}

void midiseq_tellchange(midiseq* x) {
    bool edited, played;
    {
        const Lock hold(*x->lock);
        // Both flags are taken and cleared in one hold of the lock, so a later edit counts for the
        // next call. Several edits before this call make one message, which the box gets without
        // the lock.
        edited = std::exchange(x->edited, 0);
        played = std::exchange(x->played, 0);
    }
    void* box = nullptr;
    if (edited && !object_obex_lookup(x, "#B"_sym, &box) && box)
        object_method(box, played ? "storedbyhand"_sym : "contentschanged"_sym);
}

void midiseq_dropevents(midiseq* x) {
    needs_lock(*x->lock);
    // Cleared ahead of the test, since || would skip a second exchange when the first gives a
    // file. The patcher is told only when it kept something of the old events.
    const bool recorded = std::exchange(x->recorded, 0);
    if (std::exchange(x->chosen, nullptr) || recorded)
        midiseq_noteedit(x);
}

// The time of each event, how many bytes it has, and these.
void midiseq_appendtodictionary(midiseq* x, _dictionary* d) {
    // An event at 480 with the bytes 144, 60 and 100 is kept as 480.0, 3, 144, 60, 100. Without a
    // recording the loop ends at once, and the name of a chosen file is kept instead.
    std::vector<atom> all;
    const Lock hold(*x->lock);
    _midifile_event event;
    for (long i = 0; x->recorded && !jmidifile_getevent(x->store, i, &event); ++i) {
        all.push_back(float_value(event.time));
        all.push_back(long_value(event.size));
        for (long n = 0; n < event.size; ++n)
            all.push_back(long_value(event.data[n]));
    }
    if (!all.empty())
        dictionary_appendatoms(d, "recording"_sym, (long)all.size(), all.data());
    else if (x->chosen)
        dictionary_appendsym(d, "chosenfile"_sym, jpatcher_savename(x->chosen));
}

// Also when it is missing today.
static void take_chosen(midiseq* x, _dictionary* d) {
    symbol* file = nullptr;
    if (!d || dictionary_getsym(d, "chosenfile"_sym, &file) || !*file->name)
        return;
    const bool there = midiseq_locate(x, file, "could not locate");
    // Set after midiseq_locate, which clears x->chosen when it replaces the events. If the file
    // isn't found, the saved name stays and so goes into the patcher's file again.
    x->chosen = there && x->known ? x->known : file;
}

// The list comes from a file, which may say anything.
static void take_recording(midiseq* x, _dictionary* d) {
    long count = 0;
    atom* atoms = nullptr;
    if (!d || dictionary_getatoms(d, "recording"_sym, &count, &atoms))
        return;
    const Lock hold(*x->lock);
    jmidifile_clear(x->store);
    for (long i = 0; i + 1 < count;) {
        const double time = float_of(atoms[i]);
        // The size can't reach past the list or below zero. With count 5 and i 0 at most 3 bytes
        // are taken, even if the list says 100. The loop's condition keeps the upper bound from
        // falling below 0.
        const long size = std::clamp(long_of(atoms[i + 1]), 0L, count - i - 2);
        i += 2;
        for (const long end = i + size; i < end; ++i) {
            const _midifile_byte next = {time, (uint8_t)long_of(atoms[i])};
            jmidifile_addbyte(x->store, &next);
        }
    }
    x->recorded = 1;
}

// --- Into the object that takes its place

void midiseq_appendprogress(midiseq* x, _dictionary* d) {
    main_thread_only();
    const Lock hold(*x->lock);
    if (jmidifile* const events = jmidifile_copy(x->store))
        dictionary_appendobject(d, "events"_sym, events);
    // True when the argument's file wasn't found and no events have come in its place.
    // midiseq_takeprogress then prefers the file if the new object has found it.
    dictionary_appendlong(d, "missesfile"_sym,
                          x->filename && !x->place && !x->recording &&
                              !jmidifile_getnumevents(x->store));
    // midiseq_takeprogress reads these by index and expects eleven, so a change here needs the
    // same change there.
    atom state[] = {
        long_value(x->playing),       long_value(x->recording), long_value(x->next),
        long_value(x->ticks),         long_value(x->lasttick),  float_value(x->syncmode),
        float_value(x->timefactor),   float_value(x->position), float_value(x->recordstart),
        float_value(x->appendoffset), float_value(x->due)};
    dictionary_appendatoms(d, "state"_sym, (long)std::size(state), state);
    append_held(d, x->held);
    dictionary_appendlong(d, "recorded"_sym, x->recorded);
    if (x->place)
        dictionary_appendsym(d, "file"_sym, x->place);
    if (x->chosen)
        dictionary_appendsym(d, "chosen"_sym, x->chosen);
}

void midiseq_takeprogress(midiseq* x, _dictionary* d) {
    main_thread_only();
    constexpr long values = 11;
    long count = 0;
    atom* state = nullptr;
    const Lock hold(*x->lock);
    if (dictionary_getatoms(d, "state"_sym, &count, &state) || count != values)
        return;
    long missed = 0;
    if (!dictionary_getlong(d, "missesfile"_sym, &missed) && missed && x->place)
        return; // it has found it
    x->playing = long_of(state[0]) != 0;
    x->recording = long_of(state[1]) != 0;
    x->next = long_of(state[2]);
    x->ticks = long_of(state[3]);
    x->lasttick = long_of(state[4]);
    x->syncmode = float_of(state[5]);
    x->timefactor = float_of(state[6]);
    x->position = float_of(state[7]);
    x->recordstart = float_of(state[8]);
    x->appendoffset = float_of(state[9]);
    const double due = float_of(state[10]);
    x->held = take_held(d);
    void* events = nullptr;
    dictionary_getobject(d, "events"_sym, &events);
    // Undo may need them again.
    if (jmidifile* const copy = events ? jmidifile_copy((jmidifile*)events) : nullptr)
        object_free(std::exchange(x->store, copy));
    long recorded = x->recorded;
    dictionary_getlong(d, "recorded"_sym, &recorded);
    x->recorded = recorded != 0;
    x->chosen = nullptr;
    dictionary_getsym(d, "chosen"_sym, &x->chosen);
    // Playback by itself needs its next event scheduled again; by ticks it doesn't. With due at
    // 1500 and the time at 1200 the delay is 300; at 1600 it is 0. The lock is still held, as
    // midiseq_playafter requires.
    if (x->playing && x->syncmode == 0)
        midiseq_playafter(x, std::max(due - midiseq_now(x), 0.0));
}

_dictionary* midiseq_begin(midiseq* x, symbol* classname, bool read) {
    if (!is_typed_anew()) {
        take_chosen(x, (_dictionary*)"#D"_sym->thing);
        take_recording(x, (_dictionary*)"#D"_sym->thing);
    }
    _dictionary* const progress = dictionary_in(left_behind(classname), "progress"_sym);
    symbol* file = nullptr;
    dictionary_getsym(progress, "file"_sym, &file);
    // Without a file read, the progress holds as it is. With one, it must be the file that the
    // former object had; otherwise null keeps the old events from replacing those just read.
    return !read || file == x->place ? progress : nullptr;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
