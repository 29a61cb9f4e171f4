/*
 * Plays sound files for a box. Player takes the messages and keeps the state under its lock;
 * Playing belongs to the signal and mixes on the audio thread. A new playback goes through
 * Player::play, which replaces the former one, queues behind it or makes a new Playing, and the
 * audio thread picks it up through atomic pointers. Ends travel back from the pulse callback over
 * the clock to finish, which sends the bang. Slow disk work is done by tidy on the main queue. The
 * last part writes and reads the records by which an edited box goes on where it was.
 */
#include "player.h"

#include "../engine/engine.h"
#include "../engine/pulse.h"
#include "soundfilenames.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/dictionary.h"
#include "zub/jbox.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

// What the audio thread plays. When another playback comes, the one before goes on until that
// begins, and fades out. Several may wait, each behind the one before.
struct Playing {
    Playing(std::shared_ptr<Playback> first, int channels, bool position);
    // With the player's lock.
    void replace(std::shared_ptr<Playback> next);
    void follow(std::shared_ptr<Playback> next); // behind the newest
    bool hasRoom();                              // for one that follows
    void release();                              // those that were left
    std::vector<std::shared_ptr<Playback>> getHeld() const { return held; }

    void perform(const signal_block& b);

    std::atomic<bool> leaves{false}; // there may be something to release

private:
    void leave(Playback*& x);

    const int channels;
    const bool position;
    // Owns what the raw pointers here point to. The audio thread follows those without the lock,
    // so a playback may go from this list no sooner than it is marked as left.
    std::vector<std::shared_ptr<Playback>> held; // guarded by the player's lock
    std::atomic<Playback*> next{nullptr};

    // The audio thread's.
    Playback* current;
    Playback* coming = nullptr;        // begins later
    std::array<Playback*, 4> fading{}; // the newest first
    std::vector<Vector> sums;
};

Playing::Playing(std::shared_ptr<Playback> first, int count, bool withposition)
    : channels(count), position(withposition), held{first}, current(first.get()),
      sums((size_t)count) {
}

void Playing::replace(std::shared_ptr<Playback> made) {
    release();
    held.push_back(made);
    // Whatever still waited in `next` was never heard: it is marked as left here, with its
    // followers, as the audio thread will not see it. `held` got the new one first, so the raw
    // pointer has an owner from the moment it is visible.
    for (Playback* each = next.exchange(made.get(), std::memory_order_acq_rel); each;) {
        Playback* const after = each->follower.exchange(nullptr);
        each->leave();
        each = after;
    }
}

void Playing::follow(std::shared_ptr<Playback> made) {
    Playback* const newest = held.back().get();
    held.push_back(made);
    // Release pairs with the acquiring exchange in perform, which then sees the playback fully
    // made.
    newest->follower.store(made.get(), std::memory_order_release);
}

// None begins while nobody listens.
bool Playing::hasRoom() {
    release();
    return held.size() < 16;
}

void Playing::release() {
    std::erase_if(held, [](const auto& each) { return each->isLeft(); });
}

// With those that wait behind it.
void Playing::leave(Playback*& x) {
    if (!x)
        return;
    for (Playback* each = std::exchange(x, nullptr); each;) {
        Playback* const after = each->follower.exchange(nullptr, std::memory_order_acq_rel);
        each->leave();
        each = after;
    }
    // Nothing is freed here on the audio thread: the flag lets the pulse callback set `rest`, and
    // tidy releases the playbacks under the lock.
    leaves.store(true, std::memory_order_release);
    pulse_wake();
}

void Playing::perform(const signal_block& b) {
    // The follower is taken before `next` is looked at, so that a replacement also throws out what
    // was queued behind the current one.
    if (!coming)
        coming = current->follower.exchange(nullptr, std::memory_order_acq_rel);
    if (next.load(std::memory_order_relaxed)) {
        leave(coming);
        coming = next.exchange(nullptr, std::memory_order_acq_rel);
    }
    bool waits = false; // or it is silent, and takes over at once
    // The frame at which the current playback gives way: the end of the block if nothing comes,
    // the begin of one that plays, but not before `from`, or `from` itself for one that is silent.
    const auto find_change = [&](long from) {
        waits = coming && coming->plays();
        return !coming ? b.frames : waits ? std::max(coming->getBegin(b.frames), from) : from;
    };
    long change = find_change(0);
    current->play(b.out, channels, position ? b.out[channels] : nullptr, b.frames,
                  current->getBegin(b.frames), change);

    double* places[most_channels];
    for (int c = 0; c < channels; ++c)
        places[c] = sums[(size_t)c].samples;
    const auto add = [&](Playback& x, long from, long until) {
        x.play(places, channels, nullptr, b.frames, from, until);
        for (int c = 0; c < channels; ++c)
            for (long i = 0; i < b.frames; ++i)
                b.out[c][i] += places[c][i];
    };
    // Older ones are mixed before the loop below moves the current one into `fading`: that has had
    // its share of this block already and would sound twice.
    for (Playback*& each : fading)
        if (each) {
            // An empty range at the end of the block: nothing but the rest of the fade is asked
            // for.
            add(*each, b.frames, b.frames);
            if (each->isSilent())
                leave(each);
        }
    // Several may take turns within one block. With 64 frames, A current, B beginning at 20 and C
    // at 50, A plays up to 20, B from 20 to 50 and C from 50 to 64. Each pass gives up the oldest
    // of the four that fade, even if it can still be heard.
    while (coming && change < b.frames) {
        leave(fading.back());
        std::move_backward(fading.begin(), fading.end() - 1, fading.end());
        fading.front() = std::exchange(current, coming);
        coming = current->follower.exchange(nullptr, std::memory_order_acq_rel);
        // Read before find_change, which sets `waits` anew for the one after.
        const long from = waits ? change : b.frames;
        change = find_change(change);
        add(*current, from, change);
    }
}

static void perform(void* state, const signal_block* b) {
    ((Playing*)state)->perform(*b);
}

// The clamp leaves room for the position signal. `clock` tells ends, `update` notifies the
// watchers, and `rest` runs tidy for work that is due on the main thread.
Player::Player(playerobject* object, outlet* endoutlet, long count, bool withposition)
    : x(object), end(endoutlet), channels((int)std::clamp(count, 1L, (long)most_channels - 1)),
      position(withposition), signal(graph_make(x, 1, channels + position)) {
    clock = clock_new(
        x, (method) + [](playerobject* self) { self->player->finish(); });
    update = qelem_new(
        x, (method) + [](playerobject* self) { object_notify(self, gensym("update"), nullptr); });
    rest = qelem_new(
        this, (method) + [](Player* self) { self->tidy(); });
}

Player::~Player() {
    // The progress goes into the shared line while the playback still exists; a player made from a
    // record with this line goes on from there.
    if (line)
        *line = getProgress();
    // The pulse callback uses the clock, `rest` and `playing`, so it goes before them.
    pulse_remove(this);
    freeobject(clock);
    qelem_free(update);
    qelem_free(rest);
    graph_drop(signal);
    // Files stay open for the next player, whose setFiles asks for them with takeLeft.
    if (playback)
        Playback::leaveOpen(std::move(playback));
    for (listedfile& each : files)
        if (each.ready)
            Playback::leaveOpen(std::move(each.ready));
}

void Player::onMain(method act, long count, atom* atoms) {
    // While this isn't 0, enter turns other threads away, so that a later message can't run ahead
    // of a deferred one.
    ++waiting;
    defer(x, act, nullptr, count, atoms);
}

// True means that the lock is held and leave must follow. The main thread waits for it; others get
// it if it is free, nothing is deferred and the wanted playback is ready: number 0 is the current
// one, 3 is files[2]. A negative number wraps to a huge index and finds nothing.
bool Player::enter(long number) {
    if (systhread_ismainthread()) {
        lock.lock();
        return true;
    }
    if (waiting || !lock.try_lock())
        return false;
    const auto index = (size_t)number - 1;
    const Playback* const next = !number                ? playback.get()
                                 : index < files.size() ? files[index].ready.get()
                                                        : nullptr;
    if (playing && next && next->isReady() && next->getRate() == engine().getRate() && !loops &&
        engine().isActive())
        return true;
    lock.unlock();
    return false;
}

void Player::leave() {
    // Taken under the lock, sent after it: the bang may set off messages to this same object,
    // which shouldn't run while it is held.
    const bool tell = std::exchange(tells, false);
    lock.unlock();
    if (systhread_ismainthread())
        showLack();
    else
        qelem_set(rest);
    if (tell)
        outlet_bang(end);
}

// Runs on the main queue. The copies of the shared pointers keep the playbacks alive once the lock
// is open. readyNext may set `rest` again, so this repeats, a file at a time, until the list is
// done.
void Player::tidy() {
    std::shared_ptr<Playback> now;
    std::vector<std::shared_ptr<Playback>> all;
    {
        const std::lock_guard hold(lock);
        if (playing) {
            playing->release();
            all = playing->getHeld();
        }
        now = playback;
    }
    // The disk may take its time, and others start meanwhile.
    for (const auto& each : all)
        if (each != now)
            each->handOnFile();
    if (now)
        now->goOn();
    readyNext();
    showLack();
}

bool Player::lacksFile() const {
    const std::lock_guard hold(lock);
    return refused || std::ranges::any_of(files, &listedfile::lacking);
}

void Player::showLack() {
    void* box = nullptr;
    const bool now = lacksFile(), before = std::exchange(shownLack, now);
    if (now != before && !object_obex_lookup(x, gensym("#B"), &box) && box)
        jbox_redraw((_jbox*)box);
}

constexpr size_t most_ready = 64; // each has half a second in memory, and its file open

std::shared_ptr<Playback> Player::getReady(size_t index) {
    std::shared_ptr<Playback> ready = files[index].ready;
    const double rate = engine().getRate();
    const bool fits = ready && ready->getRate() == rate;
    if (fits && ready->isCurrent())
        return ready;
    ready = ready && !fits ? ready->atRate(x, rate, false)
                           : Playback::open(x, files[index].name, channels, rate, false);
    const std::lock_guard hold(lock);
    files[index].lacking = !ready;
    // Past the first 64 the playback is handed back but not kept, so it is opened again each time
    // it is chosen.
    if (index < most_ready)
        files[index].ready = ready;
    return ready;
}

// One at a time: the disk is slow, and a list may be long.
void Player::readyNext() {
    if (unready >= std::min(files.size(), most_ready))
        return;
    const size_t index = unready++;
    listedfile& next = files[index];
    const bool fits = next.ready && next.ready->getRate() == engine().getRate();
    // A missing one is tried once, so that its error comes now, and not when it is to be heard.
    const std::shared_ptr<Playback> ready =
        !fits && Playback::hasRoom() && (next.place || !std::exchange(next.tried, true))
            ? getReady(index)
            : nullptr;
    const std::lock_guard hold(lock);
    if (ready && !playing)
        play(ready->again(loops)); // others can only replace what is there
    qelem_set(rest);
}

void Player::setFiles(std::vector<listedfile> all) {
    for (listedfile& each : all) // what is missing still was complained about
        each.tried = std::any_of(files.begin(), files.end(), [&](const listedfile& before) {
            return before == each && before.tried;
        });
    files = std::move(all);
    for (listedfile& each : files)
        if (!each.place)
            each.ready = Playback::takeLeft(each.name, channels, engine().getRate(), false);
    for (listedfile& each : files)
        each.lacking = !each.place && !each.ready;
    unready = 0;
    qelem_set(rest);
}

void Player::lookAgain() {
    for (listedfile& each : files)
        if (!each.place && (each.place = soundfile_place(x, each.name->name)))
            each.lacking = false;
    unready = 0;
    qelem_set(rest);
}

void Player::changed() {
    qelem_set(update);
}

// The end was heard. Something else may play by now, whose end comes later.
void Player::finish() {
    const Playback* heard = over;
    // `begun` is the playback whose end is still owed. The exchange makes sure that one end gives
    // one bang.
    if (!heard || !begun.compare_exchange_strong(heard, nullptr))
        return;
    changed();
    outlet_bang(end);
}

void Player::tellEndOf(const Playback* heard) {
    over = heard;
    clock_fdelay(clock, 0);
}

void Player::play(std::shared_ptr<Playback> next, bool behind) {
    // Its callback reads `playing` and `playback` without the lock, so it is taken off while they
    // change.
    pulse_remove(this);
    clock_unset(clock); // the end of the former one
    playback = std::move(next);
    told = false;
    follows = behind;
    if (!playback) {
        playing = nullptr;
        graph_silence(signal);
        return;
    }
    if (behind) {
        playing->follow(playback);
    } else if (playing && (engine().isActive() || !systhread_ismainthread())) {
        playing->replace(playback); // the main thread may be turning the sound off just now
    } else {
        // Either nothing was there before, or the sound is off and no audio thread would carry out
        // a replacement. The signal gets the new Playing together with the function that deletes
        // it.
        playing = new Playing(playback, channels, position);
        graph_run(signal, ::perform, playing, [](void* state) { delete (Playing*)state; });
    }
    pulse_add(this, [](void* object) {
        auto* const self = (Player*)object;
        if (self->playing->leaves.load(std::memory_order_relaxed) &&
            self->playing->leaves.exchange(false))
            qelem_set(self->rest);
        if (self->playback->hasEnded() && !self->told.exchange(true))
            self->tellEndOf(self->playback.get());
    });
}

void Player::open(symbol* file) {
    std::shared_ptr<Playback> next =
        file ? Playback::open(x, file, channels, engine().getRate(), loops) : nullptr;
    refused = file && !next;
    if (refused) // what is heard goes on
        return;
    play(std::move(next));
    // A former playback that had begun gets its bang from leave, as play has stopped the clock.
    if (begun.exchange(nullptr)) {
        changed();
        tells = true;
    }
}

// Whether the new one should queue behind the last instead of replacing it. If that is asked to
// begin at 1000 and has yet to start, one for 1500 waits behind it while there is room, and one
// for 800 takes its place.
bool Player::waitsBefore(double when) {
    return playback && playback->isFresh() && playback->plays() && when > playback->getAsked() &&
           engine().isActive() && playing->hasRoom();
}

void Player::choose(double when, long number) {
    if (!number)
        return stop();
    const auto index = (size_t)number - 1;
    if (index >= files.size())
        return object_error((object*)x, "there is no file %ld", number);
    const bool onmain = systhread_ismainthread();
    if (onmain && playback && files[index].ready && playback->sharesFile(*files[index].ready))
        playback->handOnFile();
    // Other threads open nothing and take what is ready; enter has checked it.
    const std::shared_ptr<Playback> ready = onmain ? getReady(index) : files[index].ready;
    if (!ready)
        return;
    std::shared_ptr<Playback> next = ready->again(loops);
    next->playFrom(when);
    // What it replaces has no end to tell, unless that one is on its way: a loop made of ends would
    // choose again, within this message and forever.
    const bool ended = playback && playback->hasEnded();
    // The exchange comes first in the condition, since it must happen whether or not the former
    // one has ended.
    tells = begun.exchange(next.get()) && ended;
    const bool behind = waitsBefore(when);
    play(std::move(next), behind);
    changed();
}

// Needs a playback. Null when the file is no longer current and can't be opened again; off the
// main thread no file is opened by its name.
std::shared_ptr<Playback> Player::openAgain() const {
    if (!systhread_ismainthread())
        return playback->again(loops);
    playback->handOnFile();
    if (playback->isCurrent())
        return playback->again(loops);
    return Playback::open(x, playback->getFile(), channels, engine().getRate(), loops);
}

void Player::start(double when) {
    if (refused)
        return object_error((object*)x, "the last file to open can't be played");
    if (!playback)
        return;
    // Here the order is the other way round: `begun` is cleared if the playback has ended, and
    // otherwise left alone.
    tells = playback->hasEnded() && begun.exchange(nullptr);
    const bool fresh = playback->isFresh() && !playback->hasEnded();
    const bool behind = waitsBefore(when);
    if (fresh && !behind) {
        resume(when);
    } else if (std::shared_ptr<Playback> next = openAgain()) { // or it may be there again later
        // The one before goes on until then.
        next->playFrom(when);
        begun = next.get();
        play(std::move(next), behind);
        changed();
    }
}

void Player::stop() {
    if (!playback)
        return;
    // A stop is no end: with `begun` null, finish sends no bang.
    begun = nullptr;
    // The new playback that takes over doesn't play but lets the former one fade out. If the file
    // can't be opened any more, pausing has to do.
    std::shared_ptr<Playback> next;
    if (playback->isFresh() && !follows) // it was to begin soon
        playback->pause();
    else if ((next = openAgain()))
        play(std::move(next));
    else
        playback->pause();
    changed();
}

void Player::pause() {
    if (follows && playback && playback->isFresh()) // and so do those before it
        stop();
    else if (playback && playback->pause())
        changed();
}

void Player::resume(double when) {
    if (!playback || playback->hasEnded() || playback->plays())
        return;
    begun = playback.get();
    playback->playFrom(when);
    changed();
}

void Player::toggle(double when) {
    if (playback && playback->plays())
        pause();
    else if (refused || (playback && playback->hasEnded()))
        start(when); // or says why not: the file before isn't meant any more
    else
        resume(when);
}

void Player::loop(bool on) {
    loops = on;
    if (playback)
        playback->setLoop(on);
}

// What plays goes first: it may be the only one that still has its file open. The others take it
// over while it is open; those that lie on the disk are opened one at a time, as at first.
void Player::rateChanged(long rate) {
    const std::lock_guard hold(lock);
    if (playback && playback->getRate() != (double)rate)
        followRate((double)rate);
    for (listedfile& each : files)
        if (each.ready && each.ready->getRate() != (double)rate && each.ready->hasLostFile())
            each.ready = each.ready->atRate(x, (double)rate, false);
    unready = 0;
    qelem_set(rest);
}

void Player::followRate(double rate) {
    const bool ended = playback->hasEnded();
    const double when = playback->getAsked();
    // Serves as a mark to compare and is not followed, as play may let the playback go.
    const Playback* const before = playback.get();
    play(playback->atRate(x, rate, loops, playback->getPosition()));
    if (playback && when >= 0)
        playback->playFrom(when);
    const Playback *const now = playback ? playback.get() : before, *untold = before;
    // An end still owed passes to the new playback. If that couldn't be made, `now` stays the
    // former one and the owed end is still told.
    begun.compare_exchange_strong(untold, now);
    if (ended)
        tellEndOf(now); // it may not be told yet
}

// --- Edits that make a player anew

Player::Progress Player::getProgress() const {
    // getState and getFile lock again, so the mutex has to be a recursive one.
    const std::lock_guard hold(lock);
    Progress now;
    long plays = 0, loop = 0;
    getState(&plays, &now.place, &loop);
    now.plays = plays;
    now.loops = loop;
    scheduler_getaudioschedulertime(scheduler_getglobal(), &now.written);
    if (!playback)
        return now;
    now.untold = begun && playback->hasEnded();
    now.file = getFile();
    now.asked = playback->getAsked(); // it may have yet to begin
    now.origin = playback->origin;
    now.whole = playback->getTime();
    return now;
}

namespace {

// In the records of edits: leads to what the last player of a line did, however long ago the record
// was written.
struct playerline {
    object ob;
    // A pointer, because the memory comes from object_alloc, which runs no C++ constructors or
    // destructors.
    std::shared_ptr<std::optional<Player::Progress>>* line;
};
zubclass* s_lineclass;

playerline* playerline_new(const std::shared_ptr<std::optional<Player::Progress>>& line) {
    auto* const x = (playerline*)object_alloc(s_lineclass);
    if (x)
        x->line = new std::shared_ptr(line);
    return x;
}

void playerline_free(playerline* x) {
    delete x->line;
}

void* playerline_clone(playerline* x) {
    // A copied record shares the line, so it also sees what the last player leaves there.
    return playerline_new(*x->line);
}

void playerline_initclass() {
    if (s_lineclass)
        return;
    s_lineclass = class_new("playerline", nullptr, (method)playerline_free, sizeof(playerline),
                            nullptr, ATYPE_CANT, 0);
    class_addmethod(s_lineclass, (method)playerline_clone, "object_clone", ATYPE_CANT, 0);
    class_register(gensym("nobox"), s_lineclass);
}

} // namespace

// The attribute with the files that somebody has chosen otherwise than by the text of the box.
static symbol* chosen_by(void* x) {
    symbol* const one = gensym("chosenfile");
    return object_attr_get(x, one) ? one : gensym("chosenfiles");
}

// The values are for records that come back after a crash.
void Player::appendProgress(_dictionary* d) {
    const Progress now = getProgress();
    // The line is empty until the destructor fills it; a record read before that falls back on the
    // values below.
    if (!line)
        line = std::make_shared<std::optional<Progress>>();
    if (playerline* const leads = playerline_new(line))
        dictionary_appendobject(d, gensym("line"), leads);
    if (named)
        dictionary_appendsym(d, gensym("named"), named);
    long count = 0;
    atom* chosen = nullptr;
    object_attr_getvalueof(x, chosen_by(x), &count, &chosen);
    if (count > 0)
        dictionary_appendatoms(d, gensym("chosen"), count, chosen);
    sysmem_freeptr(chosen);
    dictionary_appendlong(d, gensym("untold"), now.untold);
    dictionary_appendlong(d, gensym("loop"), now.loops);
    dictionary_appendlong(d, gensym("plays"), now.plays);
    dictionary_appendfloat(d, gensym("place"), now.place);
    dictionary_appendfloat(d, gensym("written"), now.written);
    dictionary_appendfloat(d, gensym("asked"), now.asked);
    dictionary_appendfloat(d, gensym("origin"), now.origin);
    dictionary_appendfloat(d, gensym("whole"), now.whole);
    if (now.file)
        dictionary_appendsym(d, gensym("file"), now.file);
}

static Player::Progress progress_in(_dictionary* d) {
    Player::Progress then;
    long untold = 0, loop = 0, plays = 0;
    dictionary_getlong(d, gensym("untold"), &untold);
    dictionary_getlong(d, gensym("loop"), &loop);
    dictionary_getlong(d, gensym("plays"), &plays);
    dictionary_getfloat(d, gensym("place"), &then.place);
    dictionary_getfloat(d, gensym("written"), &then.written);
    dictionary_getfloat(d, gensym("asked"), &then.asked);
    dictionary_getfloat(d, gensym("origin"), &then.origin);
    dictionary_getfloat(d, gensym("whole"), &then.whole);
    dictionary_getsym(d, gensym("file"), &then.file);
    then.untold = untold;
    then.loops = loop;
    then.plays = plays;
    return then;
}

void Player::takeProgress(_dictionary* d) {
    const std::lock_guard hold(lock);
    goOn(d);
    if (line)
        for (listedfile& each : files) // the box before has complained about what is missing
            each.tried = true;
}

void Player::goOn(_dictionary* d) {
    void* leads = nullptr;
    dictionary_getobject(d, gensym("line"), &leads);
    if (leads && object_classname(leads) == gensym("playerline"))
        line = *((playerline*)leads)->line;
    // What the last player left counts before the values in the record, which may be older.
    Progress last = line && *line ? **line : progress_in(d);
    double now = 0;
    loop(last.loops);
    scheduler_getaudioschedulertime(scheduler_getglobal(), &now);
    if (last.plays && last.origin != 0 && last.whole > 0 &&
        engine().isActive()) { // undo may come much later
        // `origin` is when the file's beginning would have been heard, `whole` its length in time.
        // With origin 2000, whole 4000 and now 5000 the place is 0.75. At 12000 it is 2.5: a loop
        // goes on at 0.5, and a single run is over, with its end still to be told.
        last.place = std::max(0., (now - last.origin) / last.whole);
        if (last.loops)
            last.place -= std::floor(last.place);
        last.plays = last.place < 1;
        last.untold = !last.plays;
    }
    // At rest at the begin or the end there is nothing to go on with, so it is enough to have the
    // same file open. An end that was owed is told if the record is less than 1000 old in
    // scheduler time; after a late undo it isn't.
    if (!last.plays && (last.place <= 0 || last.place >= 1)) {
        if (last.file != getFile())
            open(last.file);
        // It ended during the edit, which makes the cords last: clocks may not wait for them.
        if (last.untold && playback && now - last.written < 1000)
            defer_low(
                x,
                (method) + [](playerobject* self, symbol*, long,
                              atom*) { outlet_bang(self->player->end); },
                nullptr, 0, nullptr);
        return;
    }
    std::shared_ptr<Playback> next =
        last.file ? Playback::open(x, last.file, channels, engine().getRate(), loops, last.place)
                  : nullptr;
    if (!next)
        return;
    if (last.plays) {
        next->joins = last.origin;
        next->playFrom(last.asked);
    }
    begun = last.plays ? next.get() : nullptr;
    play(std::move(next));
    changed();
}

bool Player::names(symbol* file) {
    const auto place = [&](symbol* name) {
        return name ? soundfile_place(x, name->name) : nullptr;
    };
    // Places are compared, not names, as two names may lead to one file. One that can't be found
    // matches nothing.
    symbol* const wanted = place(file);
    return wanted && (place(getFile()) == wanted ||
                      std::any_of(files.begin(), files.end(),
                                  [=](const listedfile& each) { return each.place == wanted; }));
}

static _dictionary* dictionary_in(_dictionary* d, const char* key) {
    void* found = nullptr;
    return d && !dictionary_getdictionary(d, gensym(key), &found) ? (_dictionary*)found : nullptr;
}

void Player::goOnWithLeft(symbol* text) {
    named = text;
    auto* const old = (_dictionary*)gensym("__newobj_old_object__")->thing;
    _dictionary* const left =
        dictionary_in(dictionary_in(old, "newobj_old_object_dictionary"), "progress");
    // The same text again means the same object, which is told all that once it is there.
    auto* const saved = (_dictionary*)gensym("#D")->thing;
    // A saved record of its own with a line will come through takeProgress; taking the left one as
    // well would do the work twice.
    _dictionary* const own = dictionary_in(saved, "progress");
    symbol *classname = nullptr, *before = nullptr;
    if (!left || (own && dictionary_hasentry(own, gensym("line"))) ||
        dictionary_getsym(old, gensym("newobj_old_object_classname"), &classname) ||
        classname != object_classname(x))
        return;
    dictionary_getsym(left, gensym("named"), &before);
    long count = 0;
    atom* chosen = nullptr;
    // A choice made otherwise than by the text outlives the edit if the text still names the same
    // thing.
    if (before == named && !dictionary_getatoms(left, gensym("chosen"), &count, &chosen) &&
        count > 0 && *atom_getsym(chosen)->name)
        object_attr_setvalueof(x, chosen_by(x), count, chosen);
    const std::lock_guard hold(lock);
    const Progress then = progress_in(left);
    // `names` looks through `files`, so the list must be set before this is called.
    if (before == named || names(then.file))
        goOn(left);
    else
        loop(then.loops); // which no text says
}

void Player::addProgressTo(zubclass* c) {
    playerline_initclass();
    class_addmethod(
        c, (method) + [](playerobject* x, _dictionary* d) { x->player->appendProgress(d); },
        "appendprogress", ATYPE_CANT, 0);
    class_addmethod(
        c, (method) + [](playerobject* x, _dictionary* d) { x->player->takeProgress(d); },
        "takeprogress", ATYPE_CANT, 0);
}

symbol* Player::getFile() const {
    const std::lock_guard hold(lock);
    return playback ? playback->getFile() : nullptr;
}

symbol* Player::getPlace() const {
    const std::lock_guard hold(lock);
    return playback ? playback->getPlace() : nullptr;
}

void Player::getState(long* plays, double* place, long* looping) const {
    const std::lock_guard hold(lock);
    if (plays)
        *plays = playback && playback->plays();
    // 0 with nothing to play, also when the last file was refused and nothing is heard; 1 at the
    // end; else the position.
    if (place)
        *place = !playback || (refused && !playback->plays()) ? 0
                 : playback->hasEnded()                       ? 1
                                                              : playback->getPosition();
    if (looping)
        *looping = loops;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
