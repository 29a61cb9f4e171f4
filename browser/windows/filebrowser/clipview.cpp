/*
 * Drives a hidden film player by messages and attributes, and fetches pictures either from the
 * film it has open or straight from a named file. The first way needs a film read into the player,
 * whose frames go to a matrix registered under a unique name; the second asks the engine inside
 * the player and needs no film opened before. Player, engine and matrix can each be null, so the
 * helpers and functions test for the one they use.
 */
#include "browser/windows/filebrowser/clipview.h"

#include "kernel/object/symbol_literal.h"
#include "kernel/object/typedmess.h"
#include "packages/packages.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <initializer_list>
#include <vector>

// A null target is skipped, which lets the playing functions run without a player.
static void send(object* to, symbol* message, std::initializer_list<long> values = {}) {
    std::vector<atom> atoms(values.size());
    size_t n = 0;
    for (const long value : values)
        atom_setlong(&atoms[n++], value);
    if (to)
        object_method_typed(to, message, (long)atoms.size(), atoms.data(), nullptr);
}

static void send_name(object* to, symbol* message, const char* name) {
    atom a;
    atom_setsym(&a, gensym(name));
    if (to)
        object_method_typed(to, message, 1, &a, nullptr);
}

static void set(object* to, symbol* attribute, long value) {
    if (to)
        object_attr_setlong(to, attribute, value);
}

_clipview* clipview_new() {
    auto* const x = (_clipview*)sysmem_newptrclear(sizeof(_clipview));
    if (!x)
        return nullptr;
    atom arguments[2];
    atom_setsym(arguments, "@engine"_sym);
    atom_setsym(arguments + 1, "trasko"_sym);
    // The two atoms are passed only if the package is found; otherwise the count is 0 and the
    // player gets its defaults.
    x->movie = (object*)object_new_typed("box"_sym, "vbl.movie"_sym,
                                         packages_getpackagepath("TRASKO") ? 2 : 0, arguments);
    if (x->movie && obex_vbl_init())
        x->engine = (object*)ptr_vbl_obex_vblob_get(x->movie);
    x->outputname = symbol_unique();
    x->previewsize = 120;
    // The struct is returned even without a player; its cleared fields then make the later calls
    // fail or do nothing.
    if (!x->movie)
        return x;
    object_attr_setsym(x->movie, "out_name"_sym, x->outputname);
    for (symbol* const name : {"autostart"_sym, "loop"_sym, "vol"_sym, "output_texture"_sym})
        set(x->movie, name, 0);
    // The matrix is looked up by the output name, so that name has to be set first. It is only
    // borrowed: clipview_free releases the player and the struct, nothing else.
    x->outputmatrix = (object*)object_findregistered("vurble"_sym, x->outputname);
    return x;
}

void clipview_free(_clipview* x) {
    if (x->movie)
        object_free(x->movie);
    sysmem_freeptr(x);
}

// --- Files

// The shorter side gets the size of the preview. Smaller films stay as they are.
static void fit(_clipview* x, long width, long height) {
    const double ratio = height ? (double)width / (double)height : 1;
    const long size = x->previewsize;
    if (width <= size || height <= size)
        return;
    long sizes[2] = {size, size};
    // With a preview size of 120, 640 x 360 has the ratio 1.78 and becomes 213 x 120; 360 x 640
    // becomes 120 x 213. Fractions are cut off.
    sizes[ratio > 1 ? 0 : 1] = (long)(ratio > 1 ? ratio * (double)size : (double)size / ratio);
    set(x->movie, "adapt"_sym, 0);
    object_attr_setlong_array(x->movie, "dim"_sym, 2, sizes);
}

long clipview_readfileasync(_clipview* x, const char* name) {
    x->paused = 0;
    set(x->movie, "adapt"_sym, 0);
    // The film's own size isn't known before it is read, so a fixed one is set here and fit()
    // isn't used. The 0 returned says only that the request was made.
    long sizes[2] = {160, 120};
    if (x->movie)
        object_attr_setlong_array(x->movie, "dim"_sym, 2, sizes);
    send_name(x->movie, "asyncread"_sym, name);
    return 0;
}

long clipview_readfile(_clipview* x, const char* name, bool later) {
    if (!x->movie)
        return -1;
    if (later)
        return clipview_readfileasync(x, name);
    x->paused = 0;
    send(x->movie, "dispose"_sym);
    set(x->movie, "adapt"_sym, 1);
    send_name(x->movie, "read"_sym, name);
    // A duration of 0 is taken as a failed read. The film that was open before has been disposed
    // of by then.
    if (!object_attr_getlong(x->movie, "duration"_sym))
        return -1;
    long sizes[2] = {};
    object_attr_getlong_array(x->movie, "movie_dim"_sym, 2, sizes);
    fit(x, sizes[0], sizes[1]);
    return 0;
}

// --- Playing

void clipview_play(_clipview* x, bool on) {
    send(x->movie, on ? "start"_sym : "stop"_sym);
    // Cleared for stop as well as start, or a film stopped after a pause would still count as
    // playing.
    x->paused = 0;
}

void clipview_restart(_clipview* x) {
    send(x->movie, "time"_sym, {0});
    clipview_play(x, true);
}

void clipview_pause(_clipview* x) {
    send(x->movie, "stop"_sym);
    x->paused = 1;
}

void clipview_resume(_clipview* x) {
    // Unlike clipview_restart, this doesn't set the time back to 0.
    clipview_play(x, true);
}

void clipview_stop(_clipview* x) {
    clipview_play(x, false);
    send(x->movie, "dispose"_sym);
}

bool clipview_isplaying(const _clipview* x) {
    // The player itself is stopped during a pause, so the flag has to answer for it.
    return x->paused || (x->movie && object_attr_getlong(x->movie, "movie_isplaying"_sym));
}

// --- Pictures

long clipview_readframe(_clipview* x, const char* name, t_jsurface** surface) {
    constexpr double place = 0.2; // of the film
    *surface = nullptr;
    if (!x->engine)
        return -1;
    atom arguments[4], answer{};
    atom_setsym(arguments, gensym(name));
    atom_setfloat(arguments + 1, place);
    atom_setlong(arguments + 2, 160);
    atom_setlong(arguments + 3, 120);
    // A result other than 0 means failure, and the surface stays null.
    if (object_method_typed(x->engine, "frameasjsurface"_sym, 4, arguments, &answer))
        return -1;
    *surface = (t_jsurface*)atom_getobj(&answer);
    return 0;
}

void clipview_previewimage(_clipview* x, t_jsurface** surface) {
    *surface = nullptr;
    if (!x->movie || !x->outputmatrix)
        return;
    // The player must put out its frame before the matrix is asked for a picture of it.
    send(x->movie, "outputmatrix"_sym);
    object_method(x->outputmatrix, "get_image_surface"_sym, surface);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
