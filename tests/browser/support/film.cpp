/*
 * Makes a box class that answers what a player asks of a film, with no film behind it. Whether it
 * plays and where it stands are kept in s_film, which the boxes of the class share, so a test can
 * read or set them without knowing the box. Length and size are fixed.
 */
#include "tests/browser/support/film.h"

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/facebox.h"
#include "zub/attr.h"
#include "zub/class.h"

#include <cstddef>

shownfilm s_film;

namespace {

struct film {
    _jbox box;
    int64_t size[2];
};

// The last argument stays as the caller left it.
void getplaystate(film*, char* playing, double* position, double*) {
    *playing = s_film.plays;
    *position = s_film.position;
}

// 754 seconds, which are 12 minutes and 34 seconds.
void getduration(film*, double* milliseconds) {
    *milliseconds = 754'000;
}

void set_position(film*, double position) {
    s_film.position = position;
}

template <bool on> void play(film*) {
    s_film.plays = on;
}

zubclass* s_filmclass;

void* film_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<film>(s_filmclass, count, atoms);
    if (!x)
        return nullptr;
    // Set before facebox_ready, so the size is there whatever that does with the arguments.
    x->size[0] = 640;
    x->size[1] = 360;
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

void make_filmclass() {
    // A second call leaves the class as it is, with the boxes made from it.
    if (s_filmclass)
        return;
    zubclass* const c = s_filmclass = class_new("imovie", (method)film_new, (method)jbox_free,
                                                sizeof(film), nullptr, ATYPE_GIMME, 0);
    c->flags |= CLASS_FLAG_NEWDICTIONARY;
    jbox_initclass(c, 0);
    class_addattr(c, attr_offset_array_new("moviedim", "long"_sym, 2, 0, nullptr, nullptr, 0,
                                           offsetof(film, size)));
    const messagerow messages[] = {
        {"getplaystate", (method)getplaystate},       {"getdurationms", (method)getduration},
        {"pos", (method)set_position, {ATYPE_FLOAT}}, {"pause", (method)play<false>, {0}},
        {"resume", (method)play<true>, {0}},
    };
    class_addmessages(c, messages);
    class_register("box"_sym, c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
