#include "player.h"

#include "../engine/engine.h"
#include "../engine/pulse.h"
#include "zub/clock.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/qelem.h"

#include <algorithm>

namespace {
// What the audio thread plays. A replaced one fades out by itself.
struct Playing {
    std::shared_ptr<Playback> playback;
    int channels;
    bool position;
};
} // namespace

static void perform(void* state, const signal_block* b) {
    const auto& x = *(const Playing*)state;
    x.playback->play(b->out, x.channels, x.position ? b->out[x.channels] : nullptr, b->frames);
}

Player::Player(playerobject* object, outlet* endoutlet, long count, bool withposition)
    : x(object), end(endoutlet), channels((int)std::clamp(count, 1L, (long)most_channels - 1)),
      position(withposition), signal(graph_make(x, 1, channels + position)) {
    clock = clock_new(
        x, (method) + [](playerobject* self) { self->player->finish(); });
    update = qelem_new(
        x, (method) + [](playerobject* self) { object_notify(self, gensym("update"), nullptr); });
}

Player::~Player() {
    pulse_remove(this);
    freeobject(clock);
    qelem_free(update);
    graph_drop(signal);
}

void Player::changed() {
    qelem_set(update);
}

// The end was heard, or something else plays now.
void Player::finish() {
    if (!begun.exchange(false))
        return;
    changed();
    outlet_bang(end);
}

void Player::play(std::shared_ptr<Playback> next) {
    pulse_remove(this);
    clock_unset(clock); // the end of the former one
    playback = std::move(next);
    told = false;
    if (!playback) {
        graph_silence(signal);
        return;
    }
    playback->loops = loops;
    graph_run(signal, perform, new Playing{playback, channels, position},
              [](void* state) { delete (Playing*)state; });
    pulse_add(this, [](void* object) {
        auto* const self = (Player*)object;
        if (self->playback->ended && !self->told.exchange(true))
            clock_fdelay(self->clock, 0);
    });
}

bool Player::open(symbol* file) {
    std::shared_ptr<Playback> next =
        file ? Playback::open(x, file, channels, engine().getRate(), loops) : nullptr;
    if (file && !next)
        return false;
    play(std::move(next));
    finish();
    return true;
}

void Player::start() {
    if (!playback)
        return;
    const bool untold = playback->ended && begun.exchange(false);
    if (!playback->isFresh() || playback->ended)
        play(Playback::open(x, playback->getFile(), channels, engine().getRate(), loops));
    resume();
    if (untold)
        outlet_bang(end);
}

void Player::stop() {
    if (!playback)
        return;
    begun = false;
    if (playback->isFresh()) // it was to begin with the next block
        playback->plays = false;
    else
        play(Playback::open(x, playback->getFile(), channels, engine().getRate(), loops));
    changed();
}

void Player::pause() {
    if (playback && playback->plays.exchange(false))
        changed();
}

void Player::resume() {
    if (!playback || playback->ended)
        return;
    begun = true;
    if (playback->plays.exchange(true))
        return;
    reader_wake();
    changed();
}

void Player::toggle() {
    if (playback && playback->ended)
        start();
    else if (playback && playback->plays)
        pause();
    else
        resume();
}

void Player::loop(bool on) {
    loops = on;
    if (playback && playback->loops.exchange(on) != on)
        reader_wake();
}

void Player::rateChanged(long rate) {
    if (!playback || playback->getRate() == (double)rate)
        return;
    const bool ended = playback->ended, plays = playback->plays && !ended;
    play(Playback::open(x, playback->getFile(), channels, (double)rate, loops,
                        playback->getPosition()));
    if (playback)
        playback->plays = plays;
    reader_wake();
    if (ended)
        clock_fdelay(clock, 0); // it may not be told yet
}

void Player::getState(long* playing, double* place, long* looping) const {
    if (playing)
        *playing = playback && playback->plays && !playback->ended;
    if (place)
        *place = !playback ? 0 : playback->ended ? 1 : playback->getPosition();
    if (looping)
        *looping = loops;
}
