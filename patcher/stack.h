// The stack of a patcher's boxes: what lies on what. Main thread.
#pragma once

#include "zub/atom.h"

#include <vector>

struct _jbox;
struct _jpatcher;

// All boxes, from the bottom up.
std::vector<_jbox*> stack_of(const _jpatcher* x);
// Lays the same boxes in another order, and says whether it is another one. The views hear of it
// once.
bool restack(_jpatcher* x, const std::vector<_jbox*>& order);

// While many boxes change their layer at once: none need move by itself.
bool layers_come_late(const _jpatcher* x);

// The messages that move the boxes named. These keep their order among each other, and boxes of the
// background stay below all others. A message holds no more than 32,767 boxes, a call all.
extern "C" {
long jpatcher_bringtofront(_jpatcher* x, symbol* selector, long count, atom* boxes);
long jpatcher_sendtoback(_jpatcher* x, symbol* selector, long count, atom* boxes);
long jpatcher_bringforward(_jpatcher* x, symbol* selector, long count, atom* boxes);
long jpatcher_sendbackward(_jpatcher* x, symbol* selector, long count, atom* boxes);
long jpatcher_includebg(_jpatcher* x, symbol* selector, long count, atom* boxes);
long jpatcher_excludebg(_jpatcher* x, symbol* selector, long count, atom* boxes);
}

// Or null. Whoever asks for one box after the other gets the answer in a few steps.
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
