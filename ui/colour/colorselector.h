// "colorselector": the colour panel's contents as a box.
#pragma once

extern "C" void colorselector_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
