// The common attributes of boxes, for jbox_initclass.
#pragma once

#include "zub/jbox.h"
#include "zub/systhread.h"

void jbox_addattributes(zubclass* c, long flags);

// Whether the attribute is the name, face or size of the font that all boxes have, or how their
// text is justified, and its class has put no setter of its own there.
bool jbox_isfont(void* attribute);

// Sets it again when the main thread comes to it.
long jbox_setattributelater(void* box, void* attribute, long count, const atom* atoms);

// What boxes share (names, order, ports, layouts of text) and what views read belongs to the main
// thread, while messages from the scheduler's thread set attributes, too: there this setter waits.
template <auto set, class Box = _jbox>
long on_main(Box* x, void* attribute, long count, atom* atoms) {
    return !x || !attribute || systhread_ismainthread()
               ? set(x, attribute, count, atoms)
               : jbox_setattributelater(x, attribute, count, atoms);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
