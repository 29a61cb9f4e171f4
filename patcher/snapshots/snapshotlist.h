// The snapshots of an object, in their order. One is the current one: taken or restored last.
//
// A container is a dictionary with an "ID", which stays the same in every copy (undo finds it by
// that), and the "snapshot". "newerthanfile" marks one that was taken again since its file was
// written. Edits from windows run inside a SnapshotEdit and can be undone; those from messages are
// made at once.
//
// Main thread. The client may be freed by what it does with a state, and the list with it:
// ObjectWatch tells.
#pragma once

#include "kernel/object/owned.h"
#include "kernel/object/watch.h"
#include "patcher/snapshots/snapshot.h"
#include "zub/jpatcher.h"

#include <initializer_list>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

struct clock;

struct snapshotlistdata {
    symbol* name = nullptr;
    symbol* origin = nullptr; // of lists that are written
    std::vector<symbol*> types;
    std::vector<_dictionary*> containers; // owned
    // Of the files that snapshots refer to. The value is what the last search found out: the name
    // in the file, a mark for those that the list has twice, or null.
    std::unordered_map<symbol*, symbol*> fileids;
    std::unordered_set<symbol*> written; // files that this list made: their ids, as in the next one
    std::unordered_set<symbol*> deleted; // which undo brings back
    _dictionary* unread = nullptr;       // what a newer version saved, for the next file
    _dictionary* momentary = nullptr;    // the last momentary snapshot
    _dictionary* lastsaved = nullptr;    // what the client was, if not as the current one
    symbol* removed = nullptr;           // the current one, until the client is as another says
    bool lost = false; // the current one went, and the first only stands for it, as with `removed`
    void* database = nullptr; // tells when files change; null: nobody does
    struct clock* revalidation = nullptr;
    bool searched = false; // the files that belong here are known
    bool busy = false;     // while they are looked for: nobody is told
    bool saved = false;    // the snapshots came with the client, and weren't looked for since
    bool restoring = false;
    bool opening = false;       // the client is getting its first state
    bool opened = false;        // it had that
    bool unopened = false;      // ... which its file holds, but hasn't yet
    bool chosen = false;        // somebody restored one before
    Owned<_dictionary> awaited; // that state, once somebody has asked for it
    Owned<_dictionary> waiting; // of parts whose files are missing; or null
};

struct _snapshotlist {
    object ob;
    void* obex;
    void* client; // owns the list
    snapshotlistdata* data;
    long current; // -1: none
    // While all three are 0, changes of the client need no note.
    char valid;          // the client is as the current snapshot says
    char momentaryvalid; // the same for the last momentary one
    char nested;         // a snapshot of what is around the client may hold its state
    char autosave;
};

enum { EVENTVARIANT_SNAPSHOT = 772 };
// While a file is written: lists that save by themselves take a snapshot first.
enum { EVENTCONTEXT_SAVING = 13 };
// But not while something else is that holds the patcher: a log of unsaved edits, a template.
enum { EVENTVARIANT_LOG = 773 };
const struct eventcontext* snapshotlist_saving(); // null: neither is

// While a window edits the snapshots of an object.
class SnapshotEdit {
public:
    explicit SnapshotEdit(void* client);
    ~SnapshotEdit();
    SnapshotEdit(const SnapshotEdit&) = delete;
};

// While the log tells what a list holds: with the IDs, which files don't have.
class WithSnapshotIds {
public:
    WithSnapshotIds();
    ~WithSnapshotIds();
    WithSnapshotIds(const WithSnapshotIds&) = delete;
};

extern "C" {
void jpatcher_init_snapshotlist(void* patcher, _dictionary* d); // d may be null
void jpatcher_free_snapshotlist(void* patcher);
_snapshotlist* jpatcher_get_snapshotlist(void* patcher); // or null
void jpatcher_snapshot_appendtodictionary(void* patcher, _dictionary* d);
// Of plug-ins and parameters that aren't there any more: new boxes would take over what the file
// says of them.
void jpatcher_snapshots_reserveids(void* patcher, _dictionary* file);
// Steps up to that number are about others.
void jpatcher_snapshots_parameterrenamed(void* patcher, symbol* from, symbol* to, long since = 0);
void jpatcher_aftersnapshotrestore(_jpatcher* x); // tells the patcher's clients and boxes

void snapshotlist_deleteallsnapshots(_snapshotlist* x); // with the files that it wrote
void snapshotlist_rewriteorigin(_snapshotlist* x, symbol* origin);

// Messages of the client and the list: see snapshotfiles.cpp.
void snapshotlist_import(void* client, symbol* message, long argc, atom* argv);
void snapshotlist_export(void* client, symbol* message, long argc, atom* argv);
void snapshotlist_exportall(void* client); // the user chooses the file, as in the next one
void snapshotlist_importany(void* client);
void snapshotlist_notify(_snapshotlist* x, symbol* name, symbol* message, void* sender, void* data);
}

// Boxes moved at once: what had snapshots of its own at or below one path is at or below another
// now. Whose box has gone from there stands under the old path until that comes back. False when no
// snapshot holds any of it.
using BoxMoves = std::vector<std::pair<symbol*, symbol*>>; // paths: from, to
bool jpatcher_snapshots_boxesmoved(void* patcher, const BoxMoves& moves);

// A patcher's state: whether its parameters are as it says, whether it sets that one, and what
// other states say of parameters that it doesn't know.
bool jpatcher_hasvalues(void* patcher, _dictionary* payload);
// It takes the place of one `before`, which may know boxes whose files are missing for now. False:
// it knew nothing more of them.
bool jpatcher_keepmissing(void* patcher, _dictionary* payload, _dictionary* before);
// A state of these alone. The first that knows one counts; null: none does.
Owned<_dictionary> jpatcher_missingstate(void* patcher, std::initializer_list<_dictionary*> states);
bool jpatcher_takesvalue(void* patcher, _dictionary* payload, symbol* parameter);
void jpatcher_addvalues(_dictionary* payload, _dictionary* others);

_snapshotlist* snapshotlist_of(void* client);                  // or null
bool snapshotlist_awaits(_snapshotlist* x, symbol* parameter); // see `awaited`
void snapshotlist_changed(_snapshotlist* x);                   // tells, unless it is busy
bool snapshotlist_isrecorded(const _snapshotlist* x); // the edit that is made can be undone
void snapshotlist_edited(_snapshotlist* x);           // by a message, unless it is recorded

// --- Containers. Functions that store one take it over.

_dictionary* new_container(_dictionary* snapshot, symbol* id = nullptr); // takes the snapshot over
_dictionary* snapshot_in(_dictionary* container);
symbol* container_id(_dictionary* container);
long snapshotlist_count(const _snapshotlist* x);
long snapshotlist_position(const _snapshotlist* x, symbol* id);          // -1: none
_dictionary* snapshotlist_container(const _snapshotlist* x, long index); // null outside
_dictionary* snapshotlist_at(const _snapshotlist* x, long index);        // the snapshot in it
void snapshotlist_insert(_snapshotlist* x, _dictionary* container, long index);
void snapshotlist_replace(_snapshotlist* x, _dictionary* container, long index);
void snapshotlist_append(_snapshotlist* x, _dictionary* container, bool tell);
void snapshotlist_remove(_snapshotlist* x, long index);
void snapshotlist_removewithfile(_snapshotlist* x, long index);
// Their IDs, to another list that was made from the same record. Nothing without snapshots.
void snapshotlist_appendids(const _snapshotlist* x, _dictionary* d); // x may be null, as below
void snapshotlist_takeids(_snapshotlist* x, _dictionary* d);
void snapshotlist_move(_snapshotlist* x, symbol* id, long to);
void snapshotlist_name(_snapshotlist* x, symbol* id, symbol* name);
// All of them with their IDs, as a new dictionary, and back. Files stay as they are.
_dictionary* snapshotlist_getall(_snapshotlist* x);
void snapshotlist_setall(_snapshotlist* x, _dictionary* all);

// --- States

bool snapshotlist_hascurrent(const _snapshotlist* x);
void snapshotlist_setvalid(_snapshotlist* x, long valid);
void snapshotlist_devalidateparent(_snapshotlist* x);
symbol* snapshotlist_clientname(const _snapshotlist* x); // for new snapshots
// A free name for a new snapshot, like that of the one at the index, or of the client at -1.
symbol* snapshotlist_proposename(const _snapshotlist* x, long index);
// A copy of the state in a snapshot that the client accepts, else null.
_dictionary* snapshotlist_payload(const _snapshotlist* x, _dictionary* snapshot);
_dictionary* snapshotlist_readpayload(const _snapshotlist* x, _snapshotreader* reader);
void snapshotlist_autosave(_snapshotlist* x); // before the client is saved
// While a patcher is saved that isn't as its current snapshot any more: what it is. Else null.
_dictionary* snapshotlist_changedstate(_snapshotlist* x);

// --- Messages of the client

void snapshotlist_addmessages(void* client);
void snapshotlist_addattributes(void* client);
void snapshotlist_dosnapshot(void* client, symbol* message, long argc, atom* argv);
void snapshotlist_doaddsnapshot(void* client, symbol* message, long argc, atom* argv);
void snapshotlist_dorestore(void* client, symbol* message, long argc, atom* argv);
void snapshotlist_applysnapshot(void* client, _dictionary* snapshot);

// The classes of what has a value in a patcher, but no place in its snapshots: "slider, toggle".
// Empty for other clients.
std::string snapshotlist_leftout(void* client);

// --- Writing and reading

_snapshotwriter* snapshotlist_newwriter(const _snapshotlist* x); // of all snapshots, or null

// Whether the snapshot, or all in a list, are of the client's types.
bool snapshotlist_accepts(const _snapshotlist* x, _snapshotreader* reader);
// A list replaces all snapshots, and *position becomes its current one. A single snapshot replaces
// the one at `target`, or comes last; *position tells where it is. False when there is nothing to
// read. `momentary` may be null: it gets the state that comes before the current snapshot's.
bool snapshotlist_read(_snapshotlist* x, _snapshotreader* reader, long target, long* position,
                       _dictionary** momentary);
// The same for a file, which replaces what came from it before. False when it can't be read or
// isn't for this client. Without a name the user chooses: the list may be gone then.
bool snapshotlist_readfile(_snapshotlist* x, symbol* name, long target, long* position);

// --- Files

// Finds those that belong to the client, unless that was done.
void snapshotlist_updatefiles(_snapshotlist* x);
// Asks to be told when files change.
void snapshotlist_watchfiles(_snapshotlist* x);
long snapshotlist_positionoffile(const _snapshotlist* x, symbol* id); // -1: none
// The files behind snapshots that go and come back.
void snapshotlist_deletefile(_snapshotlist* x, _dictionary* snapshot);
void snapshotlist_restorefile(_snapshotlist* x, _dictionary* snapshot);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
