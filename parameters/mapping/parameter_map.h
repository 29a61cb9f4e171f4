// The mappings of a patcher. Each connects a source (a controller, a note, pitch bend or a key) to
// a parameter and says how its values become those of the parameter.
//
// A parameter has at most one mapping of each source type; a source may have any number.
//
// The main thread changes mappings, within the region in which the scheduler runs its clocks. Any
// thread reads them under a lock, and copies what it needs: patches run without it, and may change
// the mappings, or free the patcher.
#pragma once

#include "kernel/codecs/parametersyms.h"
#include "kernel/containers/wordlock.h"
#include "parameters/mapping.h"
#include "zub/object.h"
#include "zub/qelem.h"

#include <atomic>
#include <cmath>
#include <memory>
#include <unordered_map>
#include <vector>

typedef struct _jpatcher _jpatcher;

// What a source sends.
enum _parameter_map_flags : uint32_t {
    MAP_PRESS = 1, // it is pressed and released: a key or a note
    MAP_VALUE = 2, // a MIDI value, which may be relative
};

enum { RELATIVE_OFF, RELATIVE_TWOSCOMPLEMENT, RELATIVE_OFFSET64, RELATIVE_OFFSET16 };
enum { TRIGGER_TOGGLE, TRIGGER_MOMENTARY, TRIGGER_CYCLE, TRIGGER_RETRIGGER };
enum { PICKUP_OFF, PICKUP_ON, PICKUP_SCALE };

struct _parameter_mapinfo {
    void* patcher;
    symbol* srctype; // "midi" or "key"
    symbol* srcname; // as "7.ctrl.0.chan.midi": see sources.h
    symbol* dstname; // the parameter's long name
    double min = 0;  // what the lowest value of the source gives; may be above `max`
    double max = 1;
    double exponent = 1;
    int64_t steps = 0; // 0: none
    uint32_t flags = 0;
    int8_t active = 1;
    int32_t relative = RELATIVE_OFF;
    int32_t trigger = TRIGGER_TOGGLE;
    int32_t pickup = PICKUP_OFF;
    double last = NAN; // during an event: where its source stood before it; see maptable
};

struct _parameter_map_source;

struct _parameter_map_sourceevent {
    symbol* srctype;
    symbol* srcname;
    const _midi_eventnotification* midi; // null for keys
    long raw;                            // as it came; for keys 1 when pressed
    double value;                        // from 0 to 1
    const _parameter_map_source* source;
    uint32_t flags;
    uint32_t result;           // 1: a mapping used it
    symbol* anyport = nullptr; // the name without the port; null when it has none
};

struct _parameter_map_midievent_outgoing;

struct typemaps {
    symbol* type;
    std::vector<std::unique_ptr<_parameter_mapinfo>> records; // in the order in which they came
    std::unordered_map<symbol*, _parameter_mapinfo*> bydestination;
    std::unordered_map<symbol*, std::vector<_parameter_mapinfo*>> bysource;
};

struct maptable {
    wordlock lock;                                // guards the next four
    std::vector<std::unique_ptr<typemaps>> types; // none is empty
    std::unordered_map<symbol*, _parameter_map_midievent_outgoing*> outgoing; // by destination
    // Where sources stand, from 0 to 1, by their names; not a number before the first event. Also
    // those of mappings that are off or gone: they may come back, and would jump to a source that
    // was moved meanwhile. Only events read and write the values.
    std::unordered_map<symbol*, double> places;
    std::vector<symbol*> ranged;  // parameters whose range has changed
    std::vector<symbol*> leaving; // those that went in an edit that goes on. Main thread
};

struct _parameter_map {
    object ob;
    void* obex;
    _jpatcher* patcher; // which owns the table
    maptable* maps;
    qelem* changed;
    std::atomic<int8_t> learning;
    std::atomic<symbol*> learntype; // null while it doesn't learn
};

extern "C" {
_parameter_map* parameter_map_frompatcher(void* patcher, long create); // or null
void parameter_map_listen(_parameter_map* x); // from its first mapping on, and while it learns

// --- Questions. Main thread for the first two, any thread for the others.

// Where it stands among the mappings of its type, in files and windows; -1 when there is none.
long parameter_map_place(_parameter_map* x, symbol* type, symbol* name);
void parameter_map_setplace(_parameter_map* x, symbol* type, symbol* name, long place);
// Or null. The record lives until the next change: other threads hold the table's lock meanwhile.
const _parameter_mapinfo* parameter_map_lookup_dst(_parameter_map* x, symbol* type, symbol* name);
long parameter_map_doismapped(_parameter_map* x, symbol* type, symbol* name);
long parameter_map_domapcount_forsource(_parameter_map* x, symbol* type);
long parameter_map_mapcount_forsource(void* patcher, symbol* type);

// --- Changes without undo: 0 or -1

// Takes the place of the parameter's mapping of that source type.
long parameter_map_docreate_direct_imp(_parameter_map* x, const _parameter_mapinfo* m);
long parameter_map_dodelete_direct_imp(_parameter_map* x, symbol* type, symbol* name);
long parameter_map_setoptions(_parameter_map* x, const _parameter_mapinfo* m); // of the same source
void parameter_map_clear(_parameter_map* x);
void parameter_map_followranges(_parameter_map* x); // of parameters; windows bring it about
// One that goes beyond its parameter's range takes all of that, upside down if it was.
void parameter_map_fit(void* patcher, _parameter_mapinfo* m);

// --- Events

void parameter_map_event(_parameter_map* x, _parameter_map_sourceevent* event);

// --- How values become values of the parameter: see curves.cpp

double parameter_map_default_mapping(const _parameter_mapinfo* m, double value);
// 0 when there is something to set.
long parameter_map_default_trigger(const _parameter_mapinfo* m, double value, double* out);
// Rewrite the value. Not 0: the parameter stays as it is.
long parameter_map_apply_pickup(const _parameter_mapinfo* m, double* value);
long parameter_map_apply_relative(const _parameter_mapinfo* m, long raw, double* value);

// --- Learning: see learning.cpp

long parameter_map_enablemapping(_parameter_map* x, symbol* type, long on);
_parameter_map* parameter_map_otherlearner(const _parameter_map* x); // or null
// Whether that was all that the event is for.
bool parameter_map_learn(_parameter_map* x, _parameter_map_sourceevent* event);
void parameter_map_repaintfocus(_parameter_map* x);

// --- MIDI back to the controllers: see feedback.cpp

void parameter_map_event_handle_outgoing_event(_parameter_map* x,
                                               const _parameter_map_sourceevent* event,
                                               const _parameter_mapinfo* m);
void parameter_map_rename_outgoing(_parameter_map* x, symbol* from, symbol* to);
void parameter_map_free_outgoing(_parameter_map* x);
void parameter_map_outgoing_initclass();

// --- The dictionary form: see edits.cpp. `full` names type and destination, too.

_dictionary* parameter_mapinfo_todictionary(const _parameter_mapinfo* m, long full);
// 0 or -1. Null names are in the dictionary.
long parameter_mapinfo_fromdictionary(_parameter_mapinfo* m, symbol* type, symbol* name,
                                      _dictionary* d);

// --- Changes with undo, through the patcher's controller: 0 or -1

long parameter_map_create(_parameter_map* x, const _parameter_mapinfo* source); // as it is learned
long parameter_map_docreate(_parameter_map* x, const _parameter_mapinfo* m);
long parameter_map_dodelete(_parameter_map* x, const _parameter_mapinfo* m);
// The options, of the same source and parameter. -1 also when nothing is new.
long parameter_map_doupdate(_parameter_map* x, const _parameter_mapinfo* before,
                            const _parameter_mapinfo* now);
// Another parameter, or another source by the name that people read. `out` is the new mapping.
long parameter_map_updatesrcdst(_parameter_map* x, const _parameter_mapinfo* m, symbol* text,
                                long parameter, _parameter_mapinfo* out);
long parameter_map_dodeletemap_forsource(_parameter_map* x, symbol* type, symbol* name);
long parameter_map_dofromdictionary(_parameter_map* x, _dictionary* d); // replaces all

// What undo leaves alone.
long parameter_map_doactive(_parameter_map* x, const _parameter_mapinfo* m, long on);

// --- For the controller, which does and undoes with them

long parameter_map_docreate_direct(void* patcher, _dictionary* d);
long parameter_map_dodelete_direct(void* patcher, _dictionary* d);
long parameter_map_doupdate_direct(void* patcher, _dictionary* before, _dictionary* now);

// --- Mapping files (".zubmap"). A null name asks the user.

void parameter_map_dosavemappings(_parameter_map* x, const char* name);
void parameter_map_doloadmappings(_parameter_map* x, const char* name);
void mappings_initclass(); // the box

// --- Windows

// Sends it "addsomerows" with all mappings (std::vector<_parameter_mapinfo>*).
void parameter_map_updatewindow(_parameter_map* x, void* window);
void* parameter_map_showwindow(_parameter_map* x);
void parameter_map_window_initclass();
}

// Of one source type, or of all ("all"), in the order in which they came. Any thread.
std::vector<_parameter_mapinfo> parameter_map_getmaps(_parameter_map* x, symbol* type);

// Whether a patcher has that source mapped, or learns the next one of its type. Where events come.
bool parameter_map_awaits(symbol* type, symbol* name);

// Where such a source stands, though nobody awaits its events. Where events come.
void parameter_map_noteplace(symbol* name, double value);

// Whether that key or controller moves something, and what: mappings that are off don't. Any
// thread.
bool parameter_map_hassource(_parameter_map* x, symbol* type, symbol* name);
std::vector<symbol*> parameter_map_movedby(_parameter_map* x, symbol* type, symbol* name);

// In one step of undo. Null: all of them.
long parameter_map_dodeletemaps(_parameter_map* x, const std::vector<_parameter_mapinfo>* list);

// Every table that has mappings or learns hears the event, in the order in which they began to.
void parameter_map_offer(_parameter_map_sourceevent* event);
bool parameter_map_hasaudience(); // otherwise nobody does

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
