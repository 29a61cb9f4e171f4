// What sfplay~ and playlist~ have in common: a file that plays, is replaced by others, and tells
// its end once. The main thread opens files. What is there already also plays from the scheduler's
// thread: a busy program or a screen that hangs holds up no beat.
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

    // Calls act(*this) if that can be done at once. False: only the main thread can do it; until it
    // has, later calls have to go there, too. `waited`: this call was counted in `waiting`.
    template <typename Act> bool run(Act&& act, bool waited = false) {
        if (!enter())
            return false;
        waiting -= waited; // while others can't come in between
        act(*this);
        leave();
        return true;
    }
    std::atomic<int> waiting{0}; // messages that go to the main thread

    // Within `run`, the first three only on the main thread. Times are those of the scheduler.
    void open(symbol* file);                // null: none. Ends what played
    void change(symbol* file, double when); // the one before goes on until the new one begins
    void loop(bool on);
    void start(double when); // from the beginning
    void stop();
    void pause();
    void resume(double when);
    void toggle(double when);

    // Main thread.
    void rateChanged(long rate);
    void getState(long* playing, double* position, long* looping) const;
    // When an edit makes the object anew: a file that plays goes on there.
    void appendProgress(_dictionary* d) const;
    void takeProgress(_dictionary* d);
    static void addProgressTo(zubclass* c);
    symbol* getFile() const;
    symbol* getPlace() const; // its complete name

private:
    bool enter();
    void leave();
    void play(std::shared_ptr<Playback> next, bool behind = false); // the newest one
    std::shared_ptr<Playback> openAgain() const;
    bool waitsBefore(double when); // the newest one does, with room behind it
    void changed();                // tells clients
    void tellEndOf(const Playback* heard);
    void finish();
    void tidy(); // what is left to the main thread

    playerobject* const x;
    outlet* const end;
    const int channels;
    const bool position;
    mutable std::recursive_mutex lock; // guards what follows
    bool tells = false;                // an end, when the lock is free again
    signalnode* signal;
    std::shared_ptr<Playback> playback;
    Playing* playing = nullptr; // the signal's state
    bool loops = false;
    bool follows = false; // `playback` was put behind another one that waits
    // Only compared, as they may be gone: the clock can come when something else plays already.
    std::atomic<const Playback*> begun{nullptr}; // and its end wasn't told yet
    std::atomic<const Playback*> over{nullptr};  // whose end the clock tells
    std::atomic<bool> told{false};               // the clock is set
    struct clock* clock;
    qelem *update, *rest;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
