// Areas of a patcher that tell an object of clicks.
#pragma once

// A listener answers "clickscreen_mousedown" and "clickscreen_mouseup", each a function of (itself,
// the area, the view, _pt, long modifiers).
extern "C" void clickscreen_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
