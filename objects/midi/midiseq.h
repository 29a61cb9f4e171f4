// What the sequencer "seq" and the score follower "follow" have in common: a list of MIDI events
// that is recorded, played, read and written.
//
// Any thread. What is sent goes out with no lock held.
#pragma once

#include "files/paths/filestamp.h"
#include "objects/midi/heldkeys.h"
#include "objects/midi/jmidifile.h"
#include "objects/object_class.h"
#include "zub/clock.h"

#include <mutex>

struct _dictionary;

struct midiseq {
    object ob;
    outlet* out;      // the bytes of each event; null in "follow"
    outlet* done;     // bang after the last event; null in "follow"
    int64_t ticks;    // since the last start
    int64_t lasttick; // its time
    double syncmode;  // -1: playback goes on by ticks, 0: by itself
    struct clock* clock;
    double recordstart;
    symbol* filename; // the argument, or null
    symbol* place;    // the complete name of that file, or null
    symbol* chosen;   // the file that somebody chose in a dialog, while it holds that; or null
    int8_t playing;
    int8_t recording;
    int8_t following;
    int8_t sysexopen; // a recorded system-exclusive message has not ended
    jmidifile* store;
    int64_t next;      // index of the next event
    double timefactor; // real milliseconds per millisecond of the sequence
    double position;   // of playback, in the sequence's time
    double appendoffset;
    double due; // when the next event plays by itself

    std::recursive_mutex* lock; // guards all above but the outlets
    int64_t turns;              // how often playback was started or stopped
    heldkeys held;              // by what was played; with the lock, too
    int64_t releases;           // how often these were let go
    int8_t recorded;            // here, at least in part: the patcher keeps the events
    int8_t edited;              // what it keeps, since it was told
    int8_t played;              // ... by a new take, which nobody plays in the same way again
    struct qelem* changed;      // tells it
    void (*sendbyte)(midiseq* x, long byte);
    symbol* known;   // the last file that was read or written, or null. Main thread
    FileStamp stamp; // of that file then
    bool missed;     // that of the argument wasn't there when the object began
};

// For constructors and free functions. False when memory runs out.
bool midiseq_setup(midiseq* x);
void midiseq_teardown(midiseq* x);
// The messages that both classes answer alike. Each adds "int" and the two above itself.
void midiseq_addcommon(zubclass* c);

void midiseq_int(midiseq* x, long byte); // records it
bool midiseq_stop(midiseq* x);  // ends the notes that sound. False when a receiver freed it
bool midiseq_letgo(midiseq* x); // only ends these

void midiseq_playafter(midiseq* x, double delay); // the next event. With the lock held
double midiseq_now(midiseq* x);                   // its scheduler's time

// What was recorded goes with the patcher's file. With the lock held: it has changed, or other
// events are about to take its place.
void midiseq_noteedit(midiseq* x, bool played = false);
void midiseq_dropevents(midiseq* x);
void midiseq_tellchange(midiseq* x);
void midiseq_appendtodictionary(midiseq* x, _dictionary* d);
// For constructors, behind the file that the text names, if it was read: brings back what was
// saved. Returns how an object went on whose text was typed over, unless the new text names other
// events.
_dictionary* midiseq_begin(midiseq* x, symbol* classname, bool read);
// An edit makes the object anew: it goes on there, with what it has recorded.
void midiseq_appendprogress(midiseq* x, _dictionary* d);
void midiseq_takeprogress(midiseq* x, _dictionary* d);

// Finds a file along the search path and reads it. False when there is none, of which the console
// says `complaint` and the name, or when it can't be read, which it says, too.
bool midiseq_locate(midiseq* x, symbol* name, const char* complaint);
// Messages. The main thread does the work, with dialogs where no name is given.
void midiseq_read(midiseq* x, symbol* selector, long argc, atom* argv);
void midiseq_write(midiseq* x, symbol* selector, long argc, atom* argv);
void midiseq_dump(midiseq* x);

extern "C" void* midiseq_new(symbol* name, long argc, atom* argv);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
