// What sfplay~ and playlist~ have in common: a file that plays, is replaced by others, and tells
// its end once. The main thread opens files. What is there already also plays from the scheduler's
// thread: a busy program or a screen that hangs holds up no beat.
#pragma once

#include "../engine/graph.h"
#include "../engine/reader.h"
#include "zub/atom.h"
#include "zub/clock.h"

#include <optional>
#include <type_traits>

struct _dictionary;
struct qelem;

class Player;
struct Playing;

// How objects with a player begin.
struct playerobject {
    object ob;
    Player* player;
};

// One of several to choose from.
struct listedfile {
    symbol* name;
    symbol* place;                        // null: nowhere
    std::shared_ptr<Playback> ready = {}; // null: only the main thread can open it
    bool tried = false;                   // although it is nowhere
    bool lacking = false;                 // the last time that somebody looked for it

    bool operator==(const listedfile& other) const { return name == other.name; }
};

class Player {
public:
    // The object has its outlet for the end already, and gets its signal outlets here: the channels
    // and, if wanted, the position in ms. Make it last.
    Player(playerobject* x, outlet* end, long channels, bool position);
    ~Player(); // first in the free function

    // Messages to the object are carried out in the order in which they came: at once where that
    // can be done, else by the main thread. What begins keeps the time at which it was asked for.
    // `act` is one of the functions below, and `choose` gets the number.
    template <auto act> void ask(long number = 0) {
        double now = 0;
        object_getftime(x, &now);
        atom atoms[2] = {};
        atom_setfloat(atoms, now);
        atom_setlong(atoms + 1, number);
        if (!tryTo<act>(atoms, false))
            onMain((method)actLater<act>, 2, atoms);
    }
    // Only the main thread can do this. `act` gets the object, a null symbol and the atoms, and
    // calls `run`, or counts `waiting` down.
    void onMain(method act, long count, atom* atoms);
    std::atomic<int> waiting{0}; // messages that go there
    template <typename Act> void run(Act&& act) { tryToRun(act, 0, true); }

    // Within `run`.
    void open(symbol* file); // null: none. Ends what played
    void loop(bool on);
    void setFiles(std::vector<listedfile> all);
    void lookAgain(); // for those that were nowhere

    // On any thread, with `ask`. Times are those of the scheduler.
    void choose(double when, long number); // of these, from 1. The one before goes on until then
    void start(double when);               // from the beginning
    void stop();
    void pause();
    void resume(double when);
    void toggle(double when);

    // Main thread.
    void rateChanged(long rate);
    void getState(long* playing, double* position, long* looping) const;
    // When an edit makes the object anew: a file that plays goes on there.
    struct Progress {
        symbol* file = nullptr; // null: none
        double place = 0;       // from 0 to 1
        double asked = 0;       // when to play
        double origin = 0;      // when it began, or would have: 0 before it plays
        double whole = 0;       // its length in ms
        double written = 0;     // when it was so
        bool plays = false, loops = false;
        bool untold = false; // its end
    };
    Progress getProgress() const;
    void appendProgress(_dictionary* d);
    void takeProgress(_dictionary* d);
    static void addProgressTo(zubclass* c);
    // For constructors, at the end: `text` has the files that the box names, or is null. What the
    // object played whose text was typed over goes on if it is one of the new ones, or if the text
    // names the same as before.
    void goOnWithLeft(symbol* text);
    symbol* getFile() const;
    symbol* getPlace() const; // its complete name
    const std::vector<listedfile>& getFiles() const { return files; }
    // Main thread. Whether a file that it is to play can't be had: its box shows it.
    bool lacksFile() const;
    static long tellLack(playerobject* x) { return x->player->lacksFile(); }

private:
    template <auto act> static void actLater(playerobject* x, symbol*, long, atom* atoms) {
        x->player->tryTo<act>(atoms, true);
    }
    template <auto act> bool tryTo(const atom* atoms, bool waited) {
        const double when = atom_getfloat(atoms);
        const long number = atom_getlong(atoms + 1);
        const auto call = [=](Player& self) {
            if constexpr (std::is_invocable_v<decltype(act), Player&, double, long>)
                (self.*act)(when, number);
            else if constexpr (std::is_invocable_v<decltype(act), Player&, double>)
                (self.*act)(when);
            else
                (self.*act)();
        };
        return tryToRun(call, number, waited);
    }
    // False: only the main thread can do it; until it has, later calls have to go there, too.
    template <typename Act> bool tryToRun(Act&& act, long number, bool waited) {
        if (!enter(number))
            return false;
        waiting -= waited; // while others can't come in between
        act(*this);
        leave();
        return true;
    }
    bool enter(long number);
    void leave();
    std::shared_ptr<Playback> getReady(size_t index); // main thread
    void readyNext();
    void followRate(double rate);
    void play(std::shared_ptr<Playback> next, bool behind = false); // the newest one
    std::shared_ptr<Playback> openAgain() const;
    bool waitsBefore(double when); // the newest one does, with room behind it
    void changed();                // tells clients
    void tellEndOf(const Playback* heard);
    void finish();
    void tidy(); // what is left to the main thread
    void showLack();
    void goOn(_dictionary* progress);
    bool names(symbol* file); // its own, or one of those to choose from

    playerobject* const x;
    outlet* const end;
    const int channels;
    const bool position;
    mutable std::recursive_mutex lock; // guards what follows
    symbol* named = nullptr;           // by the text of the box
    bool tells = false;                // an end, when the lock is free again
    signalnode* signal;
    std::shared_ptr<Playback> playback;
    Playing* playing = nullptr; // the signal's state
    bool loops = false;
    bool follows = false; // `playback` was put behind another one that waits
    bool refused = false; // the last file to open: the one before isn't meant any more
    bool shownLack = false;
    // What the last player did of all that edits have put in each other's place. Null: alone.
    std::shared_ptr<std::optional<Progress>> line;
    std::vector<listedfile> files;
    size_t unready = 0; // the next of these to get ready
    // Only compared, as they may be gone: the clock can come when something else plays already.
    std::atomic<const Playback*> begun{nullptr}; // and its end wasn't told yet
    std::atomic<const Playback*> over{nullptr};  // whose end the clock tells
    std::atomic<bool> told{false};               // the clock is set
    struct clock* clock;
    qelem *update, *rest;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
