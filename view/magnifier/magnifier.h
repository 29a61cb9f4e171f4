// The magnifier, which shows what is under the mouse larger.
#pragma once

struct magnifier;

extern "C" {
void magnifier_toggle(); // shows or hides it
void magnifier_initclass();
}

// Hears of both from then on; null: of none.
void magnifier_setviews(magnifier* x, void* source, void* floating);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
