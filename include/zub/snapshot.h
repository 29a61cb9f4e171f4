// Snapshots: states of an object that are kept under names. An object that can take them carries a
// snapshot list, which saves itself with the object's box or patcher.
//
// An object joins with snapshotlist_setup and answers these messages (ATYPE_CANT):
//
//     long cansnapshot(x)
//     symbol* snapshotname(x)             for the first one
//     createsnapshotpayload(x, symbol** type, symbol** subtype, symbol** origin,
//                           _dictionary** payload)     the list frees the payload
//     applysnapshotpayload(x, _dictionary* payload)    which stays the list's
//     getsearchdata(x, symbol** name, symbol** origin, symbol** type, symbol** subtype)
//                                         what a snapshot in a file must match; null: anything
//
// It notifies "snapshotlistchanged" when its snapshots change. Main thread.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct _dictionary;
typedef struct _snapshotlist _snapshotlist;
typedef struct _snapshotreader _snapshotreader;
typedef struct _snapshotwriter _snapshotwriter;

// Adds the messages and attributes of snapshots to `client`, which owns the list. `types` are those
// of the snapshots that it accepts. `box` is what it is made from, or null; its "autosave" comes
// before the one given here. `name` and `origin` are ignored.
_snapshotlist* snapshotlist_setup(void* client, symbol* name, symbol* origin, long typecount,
                                  symbol** types, struct _dictionary* box, long autosave);

// The list may be null in all of these.
long snapshotlist_will_restore(_snapshotlist* x);    // 1 or 0
long snapshotlist_initial_restore(_snapshotlist* x); // once after loading: 1 when it restored
void snapshotlist_appendtodictionary(_snapshotlist* x, struct _dictionary* box);
// The client's state is another one from now on.
void snapshotlist_devalidate_snapshot(_snapshotlist* x);
// The state as it is now, for the caller to free. -1 when the client can't tell.
long snapshotlist_momentary_snapshot(_snapshotlist* x, struct _dictionary** snapshot);
// The same as the value of a parameter. Always 0.
long snapshotlist_getvalueof(_snapshotlist* x, long* count, atom** atoms);
long snapshotlist_setvalueof(_snapshotlist* x, long count, atom* atoms);
// After a snapshot was written to a file.
void snapshotlist_forceupdatefilesnapshots(_snapshotlist* x);
void snapshotlist_fileusage(_snapshotlist* x, void* collector);

// Readers and writers are freed with object_free. Dictionaries that functions give out are copies,
// which the caller frees; -1 and null when there is nothing.

// Null when the dictionary is no snapshot, or one of a newer version.
_snapshotreader* snapshotreader_from_dictionary(struct _dictionary* d);
// Looks a file up, or lets the user choose one when the name is null. `ensure` is ignored.
_snapshotreader* snapshotreader_from_userpath(symbol* name, long ensure);
// With `examine`, a list fits when all snapshots in it do.
long snapshotreader_fitstype(_snapshotreader* x, long count, symbol** types, long examine);
long snapshotreader_getpayload(_snapshotreader* x, struct _dictionary** payload);
long snapshotreader_getlist(_snapshotreader* x, struct _dictionary** list);
symbol* snapshotreader_getname(_snapshotreader* x);
symbol* snapshotreader_getorigin(_snapshotreader* x);
long snapshotreader_haspayload(_snapshotreader* x);
long snapshotreader_haslist(_snapshotreader* x);

void snapshotwriter_addpayload(_snapshotwriter* x, struct _dictionary* payload); // copied
void snapshotwriter_addlist(_snapshotwriter* x, struct _dictionary* list);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
