// Views that a device shows in its host. Whoever makes a view names an owner of the class
// "rondoowner" for that, and behind it 1 when the host gives a window to lie in.
#pragma once

struct _patcherview;

// The host decides on its place and size.
bool is_in_host(const _patcherview* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
