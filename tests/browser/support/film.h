// A film of twelve minutes and a half, as the player of lessons sees it: the class "imovie".
//
//     make_filmclass();
//     ...
//     s_film.position = 0.41;
#pragma once

struct shownfilm {
    double position; // from 0 to 1
    bool plays;
};
extern shownfilm s_film; // the only one

void make_filmclass(); // once is enough

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
