// The pens of old plug-ins go with the contexts that they draw into.
#pragma once

struct t_jgraphics;

void quickdraw_forget(const t_jgraphics* g); // any thread

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
