// The buttons beside the items of a chooser: they play the files with an object that a cord from
// its outlet "Preview Control" leads to. Main thread, but for the clock.
#include "browser/windows/lists/chooser.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/jgraphics.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

// Cords from other outlets are ignored by chooser_patchlineupdate.
constexpr long control_outlet = 4;
// While playing stays 0 after a toggle, the first tick comes after 33 ms and 24 more follow at 200
// ms, so polling gives up after about 4.8 seconds.
constexpr double frame_time = 1000 / 30.0, idle_time = 200; // milliseconds
constexpr int most_idlepolls = 25;                          // a file may take that long to open

static bool is_one_of(const symbol* name, std::initializer_list<symbol*> names) {
    return std::find(names.begin(), names.end(), name) != names.end();
}

// They show a frame at each bang.
static bool wants_bangs(const symbol* classname) {
    return is_one_of(classname, {"vbl.movie"_sym, "vbl.movie~"_sym});
}

static bool is_movie(const symbol* classname) {
    return is_one_of(classname, {"movie"_sym, "imovie"_sym});
}

static bool can_play(const symbol* classname) {
    return classname == "sfplay~"_sym || wants_bangs(classname) || is_movie(classname);
}

// --- The player

static void stop_polling(_chooser* x) {
    // The clock goes first, since a tick sets the queue element: in the other order, a tick in
    // between could leave a poll waiting.
    clock_unset(x->poll);
    qelem_unset(x->pollelement);
}

// Clears the link without detaching, so it also serves when the player itself is being freed.
// previewitem stays, and the row remains the chosen one.
void chooser_forgetplayer(_chooser* x) {
    stop_polling(x);
    x->player = nullptr;
    x->progress = 0;
    x->playing = 0;
}

static void release_player(_chooser* x) {
    // The local keeps the pointer, because chooser_forgetplayer clears the field before the detach
    // needs it.
    if (object* const player = x->player) {
        chooser_forgetplayer(x);
        object_detach_byptr(x, player);
        chooser_redraw(x);
    }
}

// Reached by the "link" message, with which a player answers "__controller__". A new player
// replaces the old one; null or the same player again changes nothing, so no player is attached
// twice.
static void chooser_link(_chooser* x, object* player) {
    if (!player || player == x->player)
        return;
    release_player(x);
    symbol* const classname = object_classname(player);
    x->player = player;
    x->playerkind = wants_bangs(classname) ? PLAYER_BANGED
                    : is_movie(classname)  ? PLAYER_MOVIE
                                           : PLAYER_OTHER;
    // "sfplay~" falls under PLAYER_OTHER and is told "open"; the movie classes are told "read".
    x->openmessage = x->playerkind == PLAYER_OTHER ? "open"_sym : "read"_sym;
    object_attach_byptr_register(x, player, "box"_sym);
    chooser_redraw(x);
}

static void chooser_patchlineupdate(_chooser* x, void*, long type, object* source, long outlet,
                                    object* destination, long) {
    // Cords that end at the chooser, or leave it by another outlet, don't concern the player.
    if (source != (object*)x || outlet != control_outlet || !destination)
        return;
    if (type == LINEUPDATE_CONNECTED && can_play(object_classname(destination))) {
        symbol* const controller = "__controller__"_sym;
        // The symbol points to this chooser only during the call, so that the player can find who
        // is asking. The former value is put back for whoever had set it.
        void* const before = std::exchange(controller->thing, x);
        object_method(destination, controller); // it answers with "link"
        controller->thing = before;
        if (wants_bangs(object_classname(destination)))
            qelem_set(x->pollelement);
    } else if (type == LINEUPDATE_DISCONNECTED && destination == x->player) {
        release_player(x);
    }
}

// --- Playing

static void tell_player(_chooser* x, symbol* message, atom* value) {
    if (x->player)
        object_method_typed(x->player, message, value ? 1 : 0, value, nullptr);
}

// "toggleplay" doesn't say which way to go, so callers must know the present state. The clock then
// starts a fresh round of polls, which learn from the player what came of it.
static void toggle(_chooser* x) {
    tell_player(x, "toggleplay"_sym, nullptr);
    if (x->player) {
        x->idlepolls = 0;
        clock_fdelay(x->poll, frame_time);
    }
    chooser_redraw(x);
}

// Starts an item, or stops the present one if start is false. Both end in toggle, but only a start
// opens a file.
static void play(_chooser* x, long item, bool start) {
    if (!x->player)
        return;
    if (start)
        x->previewitem = item;
    x->playing = start;
    std::string text;
    // An item without text can't be started. A stop still goes on to toggle, or the player would
    // run on with no row to stop it from.
    if (!chooser_gettext(x, item, text)) {
        x->previewitem = -1;
        x->playing = 0;
        if (start)
            return;
    }
    if (start) {
        if (chooser_isinfolder(x, text)) // maybe outside the search path
            text = chooser_pathname(x, text);
        atom file, loop;
        x->progress = 0;
        atom_setsym(&file, gensym(text.c_str()));
        atom_setlong(&loop, 0);
        // The file must be open before toggleplay, and loop 0 lets it play once.
        tell_player(x, x->openmessage, &file);
        tell_player(x, "loop"_sym, &loop);
    }
    toggle(x);
}

static void do_play(_chooser* x, symbol*, long, atom* atoms) {
    play(x, atom_getlong(atoms), true);
}

static void chooser_play(_chooser* x, long item) {
    atom a;
    atom_setlong(&a, item);
    // The message may come from another thread, while play changes state and redraws, so the work
    // is deferred with the item number in an atom.
    defer(x, (method)do_play, nullptr, 1, &a);
}

static void do_stop(_chooser* x) {
    // Without this test, stopping a silent player would start it, as the message sent is a toggle.
    if (x->playing && x->previewitem != -1)
        play(x, x->previewitem, false);
}

static void chooser_stop(_chooser* x) {
    defer(x, (method)do_stop, nullptr, 0, nullptr);
}

static void do_progress(_chooser* x, symbol*, long, atom* atoms) {
    x->progress = atom_getfloat(atoms);
    chooser_redraw(x);
}

static void chooser_progress(_chooser* x, double progress) {
    atom a;
    atom_setfloat(&a, progress);
    defer(x, (method)do_progress, nullptr, 1, &a);
}

void chooser_clickpreview(_chooser* x, long row, _pt point) {
    // The point is relative to the row. With a height of 20, the button takes clicks from 4 to 16
    // down the row, and across it from 4 to 16 past the margin.
    const double h = x->paintedheight;
    if (!x->player || !jgraphics_ptinrect(
                          point, {chooser_measuredmargin(x) + 0.2 * h, 0.2 * h, 0.6 * h, 0.6 * h}))
        return;
    // Progress other than 0 means that the file is under way, so it is toggled without being
    // opened again, which would lose its place.
    if (row == x->previewitem && x->progress != 0) { // pause or resume
        toggle(x);
        return;
    }
    // Called directly, not deferred, because the next line reads playing. If row 3 plays and row 5
    // is clicked, this clears playing, and play then starts row 5.
    if (row != x->previewitem && x->playing)
        do_stop(x);
    play(x, row, !x->playing);
}

// --- What the player does

static void apply_state(_chooser* x, long playing, double progress) {
    // Both sides are reduced to true or false, as the player may answer with any nonzero number.
    const bool changed = (x->playing != 0) != (playing != 0);
    x->playing = playing != 0;
    if (changed && !playing)
        stop_polling(x);
    else if (changed)
        clock_fdelay(x->poll, frame_time);
    // The exchange must stand first: after a true "changed", the || would skip it and the new
    // progress would not be stored.
    if (std::exchange(x->progress, progress) != progress || changed)
        chooser_redraw(x);
}

static void ask_player(_chooser* x) {
    // The zeros stand if the player doesn't fill them in, and it then counts as stopped. Needs a
    // linked player.
    long playing = 0, loops = 0;
    double progress = 0;
    object_method(x->player, "getplaystate"_sym, &playing, &progress, &loops);
    apply_state(x, playing, progress);
}

void chooser_playernotify(_chooser* x, symbol* message) {
    if (message == "free"_sym) {
        // No detach here, as the player is already going away.
        chooser_forgetplayer(x);
        chooser_redraw(x);
    } else if (message == "update"_sym) {
        ask_player(x);
    }
}

void chooser_pollplayer(_chooser* x) {
    if (!x->player)
        return;
    ask_player(x);
    // Asked after the state is refreshed, so a player that has just stopped gets no bang. One with
    // "automatic" on needs none.
    if (x->playing && x->playerkind == PLAYER_BANGED && x->player &&
        !object_attr_getlong(x->player, "automatic"_sym))
        tell_player(x, ps_bang, nullptr);
}

void chooser_tick(_chooser* x) {
    // The clock only queues the poll; talking to the player and redrawing are left to the queue
    // element.
    qelem_set(x->pollelement);
    // Playing keeps the count at 0, so polling goes on; otherwise the 25th idle tick in a row sets
    // no further clock. Only banged players need the short interval, since each poll gives them a
    // frame.
    x->idlepolls = x->playing ? 0 : x->idlepolls + 1;
    if (x->idlepolls < most_idlepolls)
        clock_fdelay(x->poll,
                     x->playing && x->playerkind == PLAYER_BANGED ? frame_time : idle_time);
}

// --- Looks

void chooser_paintpreview(_chooser* x, t_jgraphics* g, long row, double h, double margin) {
    const bool chosen = row == x->previewitem;
    const auto use_alpha = [&](double alpha) {
        jgraphics_set_source_rgba(g, x->textcolor.red, x->textcolor.green, x->textcolor.blue,
                                  x->textcolor.alpha * alpha);
    };
    // With a height of 20, the edge is 7 and the sign 6 wide: two bars of 2.4 with a gap of 1.2,
    // or a triangle.
    const double edge = 0.35 * h, left = margin + edge, size = h - 2 * edge;
    use_alpha(x->player ? 1 : 0.5);
    if (chosen && x->playing) {
        jgraphics_rectangle_fill_fast(g, left, edge, 0.4 * size, size);
        jgraphics_rectangle_fill_fast(g, left + 0.6 * size, edge, 0.4 * size, size);
    } else {
        jgraphics_triangle(g, left + 0.1 * size, edge, left + size, edge + 0.5 * size,
                           left + 0.1 * size, edge + size);
        jgraphics_fill(g);
    }

    // With a height of 20, the radius is 8 and the stroke 2.4, so the ring reaches 9.2 from the
    // centre and stays within the row.
    const double line = 0.1 * h, radius = (h - 2 * line) / 2;
    const auto ring = [&](double share) {
        jgraphics_arc(g, margin + line + radius, line + radius, radius, 0, share * 2 * M_PI);
        jgraphics_stroke(g);
    };
    jgraphics_set_line_width(g, 0.12 * h);
    if (!chosen || !x->player) {
        ring(1);
        return;
    }
    // A faint full ring lies beneath, and the played share is drawn over it: progress 0.25 gives a
    // quarter turn. Values above 1 are cut to one turn.
    use_alpha(0.5);
    ring(1);
    use_alpha(1);
    if (x->progress > 0)
        ring(std::min(x->progress, 1.));
}

void chooser_addpreviewmessages(zubclass* c) {
    // The first three defer their work; the last two act at once, within the call.
    class_addmessages(c, {
                             {"play", (method)chooser_play, {ATYPE_LONG}},
                             {"stop", (method)chooser_stop, {}},
                             {"progress", (method)chooser_progress, {ATYPE_FLOAT}},
                             {"link", (method)chooser_link},
                             {"patchlineupdate", (method)chooser_patchlineupdate},
                         });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
