// "sketch_image": a picture whose pixels scripts and plug-ins read and change by messages. Made by
// code only. Each answers 0, or -1 when it changed nothing that it should have.
//
// A message works on the thread that sends it; there is no lock. Colours are kept as they are
// given, not multiplied by alpha as those that are drawn.
#pragma once

extern "C" {
void sketch_image_init();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
