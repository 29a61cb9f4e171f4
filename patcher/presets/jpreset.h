// "preset": a box with a grid of slots that keep the states of other objects. Shift-click stores, a
// click brings back.
//
// Main thread, but slots are recalled on the thread that asks: on the beat.
#pragma once

#include "patcher/presets/presetslots.h"
#include "zub/jbox.h"
#include "zub/outlet.h"

#include <set>

struct presetdata {
    presetdata(_jpatcher* patcher, void* owner) : slots(patcher, owner) {}

    PresetSlots slots;
    std::atomic<bool> busy{false}; // a slot is being recalled: see jpreset_isbusy
    bool byhand = false;           // on the main thread. Under its region, as the next one
    long next = 0;                 // that a clock has asked for meanwhile, and waits; or 0
    bool held = false;             // see shared_isheld
    std::atomic<long> current{0};  // recalled last; 0: none, as the next ones
    long pressed = 0;
    bool storing = false;     // when the mouse goes up
    bool toldleftout = false; // once is enough
    long hovered = 0;
    long modifiers = 0;     // at the last press or move
    symbol* name = nullptr; // its first four characters are the type of the files that it reads
    symbol* storagename = nullptr;
    object* storage = nullptr; // keeps the slots instead of this box, or null
    std::vector<bool> storedthere;
    std::set<long> told; // slots that messages have stored, read or cleared since the box was made
};

struct jpreset {
    _jbox box;
    outlet* include;
    outlet* recalled;
    outlet* exclude;
    outlet* stored;
    presetdata* data;
    _jrgba bgcolor, textcolor, stored1, active1, emptycolor;
    int32_t bubblesize;
    int8_t embed; // only kept: the slots are always saved with the box
};

constexpr int preset_spacing = 4, preset_margin = 4;

enum presetstate { PRESET_EMPTY, PRESET_STORED, PRESET_CURRENT, PRESET_PRESSED };

presetstate jpreset_getstate(const jpreset* x, long slot);
long jpreset_slotat(const jpreset* x, const _rect& rect, _pt point); // any point has one
symbol* jpreset_slotname(const jpreset* x, long slot);               // or null
void jpreset_paint(jpreset* x, void* view);
object* jpreset_getstorage(jpreset* x); // that keeps the slots, or null
// What a slot brings back has led here again. A clock that brings one back has finished by then.
bool jpreset_isbusy(jpreset* x);

// Files: see presetfiles.cpp.
void jpreset_jsave(jpreset* x, _dictionary* d);
long jpreset_setdata(jpreset* x, void* attribute, long count, atom* records);
void jpreset_doread(jpreset* x, symbol* message, long argc, atom* argv);
void jpreset_dowrite(jpreset* x, symbol* message, long argc, atom* argv);
_dictionary* jpreset_describeslot(jpreset* x, long slot); // the caller's; null for an empty one
void jpreset_setslot(jpreset* x, long slot, _dictionary* described);
void jpreset_appendtold(jpreset* x, _dictionary* d); // for the box when its patcher is read anew
void jpreset_taketold(jpreset* x, _dictionary* d);
void jpreset_adoptcollector(jpreset* x); // the slots that an old file gave before the box
void vpreset_initclass();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
