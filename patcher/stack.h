// The stack of a patcher's boxes: what lies on what. Main thread.
#pragma once

struct _jbox;
struct _jpatcher;

// Or null. Who asks for one box after the other gets the answer in a few steps.
_jbox* box_above(const _jpatcher* x, const _jbox* box);

// While one of these lives, new boxes of the patcher come to the front and not to the bottom: each
// below the one before, as records go from the uppermost box down. The background stays below.
class InFront {
public:
    InFront(_jpatcher* x, bool on);
    ~InFront();
    InFront(const InFront&) = delete;

private:
    _jpatcher* const patcher; // null: somebody else decides
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
