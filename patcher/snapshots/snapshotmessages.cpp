// What a client answers as soon as it has a snapshot list.

#include "kernel/attributes/attributes.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box_attributes.h"
#include "patcher/editing/stateedits.h"
#include "patcher/snapshots/snapshotlist.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/sysmem.h"
#include "zub/translation.h"

#include <algorithm>
#include <utility>

// Edits.

static void do_deletesnapshot(void* client, symbol*, long argc, atom* argv) {
    // The index comes from the message as sent, so a missing or non-integer argument turns into
    // -1, and the edit goes on only when snapshotlist_at finds a snapshot for it.
    _snapshotlist* const x = snapshotlist_of(client);
    const long index = x && argc > 0 && argv->type == ATYPE_LONG ? argv->value.as_long : -1;
    _dictionary* const snapshot = x ? snapshotlist_at(x, index) : nullptr;
    if (!snapshot)
        return;
    // The edit below may end with the list being freed, so lives is asked before x is used again.
    const ObjectWatch lives(x);
    if (snapshotlist_isrecorded(x)) {
        snapshot_holdpayload(snapshot); // undo needs it
        jpatchercontroller_deletesnapshot(client, container_id(snapshotlist_container(x, index)),
                                          index);
    } else {
        snapshotlist_removewithfile(x, index);
        if (lives)
            snapshotlist_edited(x);
    }
    // An optional second argument says which snapshot is to be current after the deletion. Without
    // it next is -1 and current is left as the deletion left it.
    const long next = argc > 1 && argv[1].type == ATYPE_LONG ? argv[1].value.as_long : -1;
    if (!lives || next <= 0)
        return;
    // The count is read after the deletion, so the index is clamped to what remains: with three
    // snapshots left, 5 becomes 2 and 1 stays 1. With none left the result is -1.
    const long now = std::min(next, snapshotlist_count(x) - 1);
    // The exchange stores the new index and yields the old one, so valid is dropped only when
    // current really moves.
    if (std::exchange(x->current, now) != now)
        x->valid = 0; // the client isn't as this one says
    snapshotlist_changed(x);
}

static void do_setsnapshotname(void* client, symbol* name, long, atom* argv) {
    // argc isn't looked at, because setsnapshotname is the one caller and passes exactly one atom.
    const long index = atom_getlong(argv);
    _snapshotlist* const x = snapshotlist_of(client);
    _dictionary* const snapshot = x ? snapshotlist_at(x, index) : nullptr;
    if (!snapshot)
        return;
    // The edit is addressed by the container's id rather than by position, on the recorded path as
    // well as on the direct one.
    symbol* const id = container_id(snapshotlist_container(x, index));
    const ObjectWatch lives(x);
    // A recorded edit is also handed the old name, which has to be read here, before the new one
    // replaces it.
    if (snapshotlist_isrecorded(x))
        jpatchercontroller_namesnapshot(client, id, snapshot_getname(snapshot), name);
    else
        snapshotlist_name(x, id, name);
    if (lives)
        snapshotlist_edited(x);
}

// A deferred method gets a symbol and atoms, so the index is packed into an atom while the name
// travels in the symbol argument.
static void setsnapshotname(void* client, long index, symbol* name) {
    atom number{};
    atom_setlong(&number, index);
    defer(client, (method)do_setsnapshotname, name, 1, &number);
}

static void do_movesnapshot(void* client, symbol*, long, atom* argv) {
    const long from = atom_getlong(argv), to = atom_getlong(argv + 1);
    _snapshotlist* const x = snapshotlist_of(client);
    // The two bounds differ: from must be an existing position, while to may also equal the count.
    // With three snapshots, from runs from 0 to 2 and to from 0 to 3. Equal positions return
    // early, so no edit is recorded or reported for them.
    if (!x || from < 0 || from == to || to < 0 || from >= snapshotlist_count(x) ||
        to > snapshotlist_count(x))
        return;
    symbol* const id = container_id(snapshotlist_container(x, from));
    const ObjectWatch lives(x);
    if (snapshotlist_isrecorded(x))
        jpatchercontroller_movesnapshot(client, id, to);
    else
        snapshotlist_move(x, id, to);
    if (lives)
        snapshotlist_edited(x);
}

// The order of the atoms is fixed by do_movesnapshot, which reads from out of the first and to out
// of the second.
static void movesnapshot(void* client, long from, long to) {
    atom numbers[2]{};
    atom_setlong(numbers, from);
    atom_setlong(numbers + 1, to);
    defer(client, (method)do_movesnapshot, nullptr, 2, numbers);
}

// No field is changed here; the call does no more than report the list as changed.
static void do_setembedsnapshot(void* client) {
    if (_snapshotlist* const x = snapshotlist_of(client))
        snapshotlist_changed(x);
}

// Where a snapshot is kept is settled when it is taken.
static void setembedsnapshot(void* client, long, long) {
    defer(client, (method)do_setembedsnapshot, nullptr, 0, nullptr);
}

// Messages of the client.

static symbol* proposename(void* client, long index) {
    const _snapshotlist* const x = snapshotlist_of(client);
    // A negative index starts from the client's name, which is returned as it is while no snapshot
    // has it. Otherwise the snapshot's own name is the start: for "mix[4]" counting begins at 4,
    // which that snapshot itself has taken, so 5 is tried next.
    return x ? snapshotlist_proposename(x, index) : ps_;
}

// The work function is a template argument, so each message gets a handler of its own with the
// signature the message table needs, and nothing has to be looked up when the message arrives.
// Work functions can therefore count on being run through defer.
template <void (*work)(void*, symbol*, long, atom*)>
static void message_on_main(void* client, symbol* message, long argc, atom* argv) {
    defer(client, (method)work, message, argc, argv);
}

// The list, with the files that belong to it.
static _snapshotlist* updated(void* client) {
    // Queries that go through here refresh the file snapshots before they answer, so a count or
    // name takes in files that have come or gone. A client without a list gives null, which
    // callers have to test.
    _snapshotlist* const x = snapshotlist_of(client);
    if (x)
        snapshotlist_updatefiles(x);
    return x;
}

static long give_filetypes(void*, short* count, uint32_t** types, char* allocated) {
    // The block is handed to the caller, which allocated tells it to free. If the allocation
    // fails, count is 0 and types is null, yet the call still reports no error.
    constexpr long room = 128;
    *types = (uint32_t*)sysmem_newptrclear(room);
    *allocated = 1;
    *count = *types ? 1 : 0;
    if (*types)
        **types = TYPE_SNAPSHOT;
    return KERR_NONE;
}

static void setcurrentsnapshot(void* client, long index) {
    if (_snapshotlist* const x = snapshotlist_of(client))
        x->current = index;
}

// Without a list the answer is -1, the value that also stands for no index in do_deletesnapshot.
static long getcurrentsnapshot(void* client) {
    const _snapshotlist* const x = updated(client);
    return x ? x->current : -1;
}

static long getnumsnapshots(void* client) {
    const _snapshotlist* const x = updated(client);
    return x ? snapshotlist_count(x) : 0;
}

static long restoreenabled(void* client) {
    const _snapshotlist* const x = updated(client);
    return x && snapshotlist_hascurrent(x);
}

static symbol* getsnapshotname(void* client, long index) {
    const _snapshotlist* const x = updated(client);
    return x ? snapshot_getname(snapshotlist_at(x, index)) : ps_;
}

// The list is taken as it stands, without the refresh that getsnapshotname does, so asking for
// this flag never reads the files again.
static long getembedsnapshot(void* client, long index) {
    const _snapshotlist* const x = snapshotlist_of(client);
    return x ? snapshot_getembed(snapshotlist_at(x, index)) : 0;
}

static long getfileinfo(void* client, long index, char* name, t_pathid* path) {
    const _snapshotlist* const x = snapshotlist_of(client);
    _dictionary* const snapshot = x ? snapshotlist_at(x, index) : nullptr;
    // snapshot_getfilenameandvol answers nonzero on failure, hence the negation. The caller
    // provides both buffers; the reader's own call uses FILE_NAME_SIZE characters for the name.
    return snapshot && !snapshot_getfilenameandvol(snapshot, name, path) ? KERR_NONE : KERR_GENERIC;
}

static void updatefilesnapshots(void* client) {
    updated(client);
}

static void devalidatesnapshot(void* client) {
    snapshotlist_devalidate_snapshot(snapshotlist_of(client));
}

static long autosave_get(void* client, void*, long* count, atom** atoms) {
    // A client without a list reports 0 rather than an error.
    const _snapshotlist* const x = snapshotlist_of(client);
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setlong(a, x && x->autosave); });
}

static long autosave_set(void* client, void* attribute, long count, atom* atoms) {
    // The list is changed on the main thread only, so a call from another thread is passed on to
    // be set later.
    if (!systhread_ismainthread())
        return jbox_setattributelater(client, attribute, count, atoms);
    _snapshotlist* const x = snapshotlist_of(client);
    // A call without atoms leaves the setting alone, and any nonzero number is stored as 1.
    if (x && count > 0)
        x->autosave = atom_getlong(atoms) != 0;
    return KERR_NONE;
}

static long valid_get(void* client, void*, long* count, atom** atoms) {
    const _snapshotlist* const x = snapshotlist_of(client);
    return give_atoms(1, count, atoms, [x](atom* a) { atom_setlong(a, x && x->valid); });
}

static long valid_set(void* client, void* attribute, long count, atom* atoms) {
    if (!systhread_ismainthread())
        return jbox_setattributelater(client, attribute, count, atoms);
    _snapshotlist* const x = snapshotlist_of(client);
    // Unlike in autosave_set, a call without atoms counts as 0 here and makes the snapshot
    // invalid.
    const char valid = count > 0 && atom_getlong(atoms);
    // Declaring the current snapshot valid also forgets what was noted as removed or lost. This
    // happens even if valid was already set, so it stands before the comparison below.
    if (x && valid) {
        x->data->removed = nullptr;
        x->data->lost = false;
    }
    // Only a real flip is reported; setting the same value twice causes one report at most.
    if (x && std::exchange(x->valid, valid) != valid)
        snapshotlist_changed(x);
    return KERR_NONE;
}

void snapshotlist_addmessages(void* client) {
    main_thread_only();
    // Marks what scripts may call.
    object_sticky(client, "sticky_method"_sym, "snapshot"_sym,
                  attribute_new_parse("snapshot", "long"_sym, 0, "1"));
    // Rows and methods added between object_sticky and object_sticky_clear receive the "snapshot"
    // mark. A message that scripts should reach has to be added within this stretch.
    const messagerow lists[] = {
        {"snapshot", (method)message_on_main<snapshotlist_dosnapshot>, {ATYPE_GIMME}},
        {"restore", (method)message_on_main<snapshotlist_dorestore>, {ATYPE_GIMME}},
        {"addsnapshot", (method)message_on_main<snapshotlist_doaddsnapshot>, {ATYPE_GIMME}},
        {"deletesnapshot", (method)message_on_main<do_deletesnapshot>, {ATYPE_GIMME}},
        {"exportsnapshot", (method)message_on_main<snapshotlist_export>, {ATYPE_GIMME}},
        {"importsnapshot", (method)message_on_main<snapshotlist_import>, {ATYPE_GIMME}},
    };
    object_addmessages(client, lists);
    object_addmethod(client, (method)setsnapshotname, "setsnapshotname", ATYPE_LONG, ATYPE_SYM, 0);
    object_addmethod(client, (method)movesnapshot, "movesnapshot", ATYPE_LONG, ATYPE_LONG, 0);
    object_addmethod(client, (method)setembedsnapshot, "setembedsnapshot", ATYPE_LONG, ATYPE_LONG,
                     0);
    object_sticky_clear(client, "sticky_method"_sym, "snapshot"_sym);

    // These are called directly for their results, so they take plain arguments, run at once on
    // the calling thread and aren't deferred. They are added after the mark is cleared and so go
    // without it.
    const messagerow calls[] = {
        {"filetype", (method)give_filetypes},
        {"setcurrentsnapshot", (method)setcurrentsnapshot},
        {"getcurrentsnapshot", (method)getcurrentsnapshot},
        {"getnumsnapshots", (method)getnumsnapshots},
        {"restoreenabled", (method)restoreenabled},
        {"getsnapshotname", (method)getsnapshotname},
        {"getembedsnapshot", (method)getembedsnapshot},
        {"getfileinfo", (method)getfileinfo},
        {"applysnapshot", (method)snapshotlist_applysnapshot},
        {"snapshotlist", (method)snapshotlist_of},
        {"proposename", (method)proposename},
        {"updatefilesnapshots", (method)updatefilesnapshots},
        {"devalidatesnapshot", (method)devalidatesnapshot},
    };
    object_addmessages(client, calls);
}

void snapshotlist_addattributes(void* client) {
    main_thread_only();
    // Both values live in the snapshot list and not in the client, which is why the attributes are
    // built on a getter and a setter.
    object_addattr(client, attribute_new("autosave", "long"_sym, 0, (method)autosave_get,
                                         (method)autosave_set));
    object_addattr(client, attribute_new("snapshotvalid", "long"_sym, 0, (method)valid_get,
                                         (method)valid_set));
    atom text;
    atom_setsym(&text, gensym_tr("Snapshot"));
    object_attr_addattr_atoms(client, "autosave", "category", "symbol"_sym, 0, 1, &text);
    atom_setsym(&text, gensym_tr("Autosave snapshot"));
    object_attr_addattr_atoms(client, "autosave", "label", "symbol"_sym, 0, 1, &text);
    object_attr_addattr_parse(client, "autosave", "style", "symbol"_sym, 0, "onoff");
    // Of the two attributes only autosave is marked to be saved; snapshotvalid is kept out of
    // sight instead.
    object_attr_addattr_parse(client, "autosave", "save", "long"_sym, 0, "1");
    object_attr_addattr_parse(client, "snapshotvalid", "invisible", "long"_sym, 0, "1");
    for (const char* name : {"autosave", "snapshotvalid"}) {
        object_attr_addattr_parse(client, name, "default", "long"_sym, 0, "1");
        object_attr_addattr_parse(client, name, "snapshot", "long"_sym, 0, "1");
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
