// What sfplay~ and playlist~ have in common: a file that plays, is replaced by others, and tells
// its end once. Main thread, but for the end, which the scheduler tells.
#pragma once

#include "../engine/graph.h"
#include "../engine/reader.h"

struct _dictionary;
struct clock;
struct qelem;

class Player;
struct Playing;

// How objects with a player begin.
struct playerobject {
    object ob;
    Player* player;
};

class Player {
public:
    // The object has its outlet for the end already, and gets its signal outlets here: the channels
    // and, if wanted, the position in ms. Make it last.
    Player(playerobject* x, outlet* end, long channels, bool position);
    ~Player(); // first in the free function

    bool open(symbol* file);                // null: none. Ends what played
    void change(symbol* file, double when); // the one before goes on until the new one begins
    void start(double when);                // from the beginning. Times are those of the scheduler
    void stop();
    void pause();
    void resume(double when);
    void toggle(double when);
    void loop(bool on);
    void rateChanged(long rate);
    void getState(long* playing, double* position, long* looping) const;
    // When an edit makes the object anew: a file that plays goes on there.
    void appendProgress(_dictionary* d) const;
    void takeProgress(_dictionary* d);
    static void addProgressTo(zubclass* c);
    symbol* getFile() const { return playback ? playback->getFile() : nullptr; }

private:
    void play(std::shared_ptr<Playback> next, bool behind = false); // the one that waits
    std::shared_ptr<Playback> openAgain() const;
    bool waitsBefore(double when); // and another one has room behind it
    void changed();                // tells clients
    void finish();

    playerobject* const x;
    outlet* const end;
    const int channels;
    const bool position;
    signalnode* signal;
    std::shared_ptr<Playback> playback;
    Playing* playing = nullptr; // the signal's state
    bool loops = false;
    bool follows = false;           // another one that waited, too
    std::atomic<bool> begun{false}; // and its end wasn't told yet
    std::atomic<bool> told{false};  // the clock is set
    struct clock* clock;
    qelem *update, *release;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
