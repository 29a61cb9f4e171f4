// The class "lampbox": a box whose colour "light" begins as "Object Defaults" say, and whose
// "steps" and "shape" as the class does. It tells presets of itself, has a menu, and takes text
// files that are dropped.
#pragma once

void make_lampclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
