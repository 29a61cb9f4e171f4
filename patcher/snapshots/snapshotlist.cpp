/*
 * Keeps an ordered list of snapshot containers for one client and finds a container by its ID, so
 * undo can act on the same snapshot after the order has changed. The list hangs on the client's
 * obex, where snapshotlist_of looks it up. Changes go through insert, replace, append and remove,
 * which keep the file IDs in step with the containers, and then through snapshotlist_changed,
 * which tells the log and the client. Saving turns the containers into a writer's list and reading
 * turns that back into containers. snapshot_initclass has to run before snapshotlist_setup, which
 * allocates from the class it registers.
 */
#include "patcher/snapshots/snapshotlist.h"

#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editedmark.h"
#include "patcher/editing/editorlog.h"
#include "patcher/patcher.h"
#include "patcher/saving/movedfiles.h"
#include "patcher/saving/patcherproject.h"
#include "patcher/snapshots/borrowedsnapshot.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/registry.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

static zubclass* s_class;

_snapshotlist* snapshotlist_of(void* client) {
    main_thread_only();
    void* list = nullptr;
    // The null that `list` starts with is the answer for a client without a list.
    object_obex_lookup(client, "snapshotlist"_sym, &list);
    return (_snapshotlist*)list;
}

// Edits.

SnapshotEdit::SnapshotEdit(void* client) {
    // Puts a context on the event stack that snapshotlist_isrecorded searches for. The destructor
    // ends it, so the scope of the object is the extent of the edit.
    eventcontext_begin(EVENTCONTEXT_UI, EVENTVARIANT_SNAPSHOT, nullptr, client);
}

SnapshotEdit::~SnapshotEdit() {
    eventcontext_end();
}

bool snapshotlist_isrecorded(const _snapshotlist* x) {
    main_thread_only();
    const eventcontext* c = eventcontext_get();
    // Other contexts may have begun inside the edit, so the search goes outwards through
    // `previous`. An edit of another client's snapshots doesn't count, because the object is
    // compared too.
    while (c && !(c->eventclass == EVENTCONTEXT_UI && c->variant == EVENTVARIANT_SNAPSHOT &&
                  c->object == x->client))
        c = c->previous;
    // A nested client needs a patcher around it as well; without one its edits count as not
    // recorded, even inside a SnapshotEdit.
    return c && (!x->nested || patcher_around(x->client));
}

// Containers.

_dictionary* snapshot_in(_dictionary* container) {
    main_thread_only();
    return dictionary_in(container, "snapshot"_sym);
}

symbol* container_id(_dictionary* container) {
    main_thread_only();
    // A null container and one without an ID both give ps_, so callers can compare the result
    // without a check.
    symbol* id = ps_;
    if (container)
        dictionary_getdefsym(container, "ID"_sym, &id, ps_);
    return id;
}

// Takes the snapshot over.
_dictionary* new_container(_dictionary* snapshot, symbol* id) {
    main_thread_only();
    _dictionary* const container = snapshot ? dictionary_new() : nullptr;
    // The snapshot goes in last. If either step fails the container doesn't hold it yet, so
    // freeing both below frees each of them once. The caller has given the snapshot away in either
    // case.
    if (container && !dictionary_appendsym(container, "ID"_sym, id ? id : symbol_unique()) &&
        !dictionary_appenddictionary(container, "snapshot"_sym, snapshot))
        return container;
    for (_dictionary* d : {container, snapshot})
        object_free(d);
    return nullptr;
}

long snapshotlist_count(const _snapshotlist* x) {
    main_thread_only();
    return (long)x->data->containers.size();
}

_dictionary* snapshotlist_container(const _snapshotlist* x, long index) {
    main_thread_only();
    // The range check lets callers pass on -1, from `current` or from snapshotlist_position, and
    // get null instead of reading outside the vector.
    return index >= 0 && index < snapshotlist_count(x) ? x->data->containers[(size_t)index]
                                                       : nullptr;
}

_dictionary* snapshotlist_at(const _snapshotlist* x, long index) {
    main_thread_only();
    return snapshot_in(snapshotlist_container(x, index));
}

long snapshotlist_position(const _snapshotlist* x, symbol* id) {
    main_thread_only();
    const auto& all = x->data->containers;
    const auto found = std::find_if(all.begin(), all.end(),
                                    [id](_dictionary* d) { return container_id(d) == id; });
    return found == all.end() ? -1 : found - all.begin();
}

// Whether there is a state to go back to.
bool snapshotlist_hascurrent(const _snapshotlist* x) {
    main_thread_only();
    _dictionary* const snapshot = snapshotlist_at(x, x->current);
    // A snapshot without entries doesn't count as a state, even if `current` points to it.
    return snapshot && dictionary_getentrycount(snapshot) > 0;
}

static _jpatcher* patcher_of(const _snapshotlist* x) {
    return (_jpatcher*)(jpatcher_is_patcher(x->client) ? x->client : patcher_around(x->client));
}

void snapshotlist_changed(_snapshotlist* x) {
    main_thread_only();
    // While busy, neither the log nor the client hears of a change. Code that sets `busy` has to
    // call this again afterwards if the change should be known, as snapshotlist_rewriteorigin
    // does.
    if (x->data->busy)
        return;
    if (_jpatcher* const patcher = patcher_of(x))
        editorlog_documentchanged(patcher);
    object_notify(x->client, "snapshotlistchanged"_sym, nullptr);
}

void snapshotlist_edited(_snapshotlist* x) {
    main_thread_only();
    _jpatcher* const patcher = patcher_of(x);
    if (!patcher)
        return;
    if (!snapshotlist_isrecorded(x))
        return patcher_changedbymessage(patcher, nullptr);
    patcher_storedbyhand(patcher);
    if (patcher_collective(owner_of_file(patcher))) // it had no log while the step was made
        editorlog_documentchanged(patcher);
}

static void register_file(_snapshotlist* x, _dictionary* container) {
    // The null also overwrites what an earlier search found out about the same ID, so an old
    // result doesn't stay with a new snapshot.
    if (symbol* const id = snapshot_getfileid(snapshot_in(container)); id != ps_)
        x->data->fileids[id] = nullptr;
}

// Around a change of the order: the same snapshot stays the current one.
class KeptCurrent {
public:
    // Remembers the container itself, since its index is what changes. With current 2, an
    // insertion at 0 moves that container to 3, and the destructor finds it there and sets current
    // to 3. With no current one the pointer is null and current stays as it was.
    explicit KeptCurrent(_snapshotlist* x)
        : x(x), container(snapshotlist_container(x, x->current)) {}
    ~KeptCurrent() {
        const auto& all = x->data->containers;
        if (const auto found = std::find(all.begin(), all.end(), container);
            container && found != all.end())
            x->current = found - all.begin();
    }

private:
    _snapshotlist* x;
    _dictionary* container;
};

// These take the container over.

void snapshotlist_insert(_snapshotlist* x, _dictionary* container, long index) {
    main_thread_only();
    if (!container)
        return;
    auto& all = x->data->containers;
    {
        // The inner block makes the destructor correct `current` before the lines below may set it
        // to the inserted container.
        const KeptCurrent kept(x);
        // An index that is out of range isn't an error: a negative one inserts at the front, one
        // past the end appends.
        index = std::clamp(index, 0L, (long)all.size());
        all.insert(all.begin() + index, container);
    }
    // The snapshot that was current when it was removed has come back, as by undo. It becomes the
    // current one again in place of the first one that stood for it. `valid` stays as it is, as
    // the client's state didn't change.
    if (symbol* const removed = x->data->removed; removed && removed == container_id(container)) {
        x->data->removed = nullptr;
        x->data->lost = false;
        x->current = index;
    }
    register_file(x, container);
    snapshotlist_changed(x);
}

void snapshotlist_replace(_snapshotlist* x, _dictionary* container, long index) {
    main_thread_only();
    _dictionary* const old = container ? snapshotlist_container(x, index) : nullptr;
    if (!old) {
        // The container was handed over, so it is freed here when there is nothing at the index to
        // replace. A null container leaves the old one in place.
        object_free(container);
        return;
    }
    x->data->containers[(size_t)index] = container;
    // The old file ID has to go before the new one is registered. If both snapshots refer to the
    // same file, the other order would erase the entry just made. It is also read from `old`,
    // which is freed next.
    x->data->fileids.erase(snapshot_getfileid(snapshot_in(old)));
    object_free(old);
    register_file(x, container);
    snapshotlist_changed(x);
}

void snapshotlist_append(_snapshotlist* x, _dictionary* container, bool tell) {
    main_thread_only();
    if (!container)
        return;
    x->data->containers.push_back(container);
    register_file(x, container);
    // Callers that fill the list in a loop pass false and tell once at the end.
    if (tell)
        snapshotlist_changed(x);
}

void snapshotlist_remove(_snapshotlist* x, long index) {
    main_thread_only();
    _dictionary* const container = snapshotlist_container(x, index);
    if (!container)
        return;
    // Removing one before the current one shifts that down: with current 3, removing 1 leaves
    // current at 2. One behind the current one changes nothing here.
    if (index < x->current) {
        --x->current;
    } else if (index == x->current || (x->current < 0 && snapshotlist_count(x) > 1)) {
        // The first removal is the one remembered. With A, B, C and B current, removing B notes B
        // and lets A stand for it; removing A then doesn't overwrite the note, so B still becomes
        // current when it is inserted again.
        if (index == x->current && !x->data->removed)
            x->data->removed = container_id(container);
        x->data->lost = true;
        x->current = 0;
        x->valid = 0; // the client isn't as the first one says
    }
    // The file ID is read while the container still exists; it is freed two lines below.
    x->data->fileids.erase(snapshot_getfileid(snapshot_in(container)));
    x->data->containers.erase(x->data->containers.begin() + index);
    object_free(container);
    snapshotlist_changed(x);
}

void snapshotlist_removewithfile(_snapshotlist* x, long index) {
    main_thread_only();
    if (_dictionary* const snapshot = snapshotlist_at(x, index)) {
        // The file goes first, because snapshotlist_remove frees the snapshot that tells which
        // file it is.
        snapshotlist_deletefile(x, snapshot);
        snapshotlist_remove(x, index);
    }
}

static void clear(_snapshotlist* x) {
    // The list is emptied before the containers are freed, so it doesn't hold freed pointers in
    // between. `current` is left alone and nobody is told: that is up to the callers.
    for (_dictionary* container : std::exchange(x->data->containers, {}))
        object_free(container);
    x->data->fileids.clear();
}

// What the controller sends when it has recorded an edit, and to undo and redo it. Dictionaries
// stay the sender's.

static void insertcontainer(_snapshotlist* x, _dictionary* container, long index, long replays) {
    _dictionary* const own = dictionary_clone(container);
    // When an edit is replayed, its file is restored before the snapshot is inserted and the
    // change is told.
    if (replays)
        snapshotlist_restorefile(x, snapshot_in(own));
    snapshotlist_insert(x, own, index);
}

static void appendcontainer(_snapshotlist* x, _dictionary* container, long tell) {
    snapshotlist_append(x, dictionary_clone(container), tell);
}

static void deletecontainerandfile(_snapshotlist* x, symbol* id) {
    // An unknown ID gives -1, for which nothing is removed.
    snapshotlist_removewithfile(x, snapshotlist_position(x, id));
}

void snapshotlist_move(_snapshotlist* x, symbol* id, long to) {
    main_thread_only();
    const long from = snapshotlist_position(x, id);
    auto& all = x->data->containers;
    // `to` may equal the count, which means the end.
    if (from < 0 || to < 0 || to > (long)all.size())
        return;
    {
        const KeptCurrent kept(x);
        _dictionary* const container = all[(size_t)from];
        all.erase(all.begin() + from);
        // `to` counts positions in the list without the moved container. In A, B, C, D, moving A
        // to 2 gives B, C, A, D. Moving it to 4 is cut to 3, the size after the erasure, and puts
        // it last.
        all.insert(all.begin() + std::min(to, (long)all.size()), container);
    }
    snapshotlist_changed(x);
}

void snapshotlist_name(_snapshotlist* x, symbol* id, symbol* name) {
    main_thread_only();
    if (_dictionary* const snapshot = snapshotlist_at(x, snapshotlist_position(x, id))) {
        snapshot_setname(snapshot, name);
        snapshotlist_changed(x);
    }
}

static void replacecontainer(_snapshotlist* x, symbol* id, _dictionary* container) {
    const long index = snapshotlist_position(x, id);
    // Checked before the replacement, which tells of the change: whoever is told then already
    // finds the client marked as different.
    if (index >= 0 && index == x->current)
        x->valid = 0; // undo brings another state than the client has
    snapshotlist_replace(x, dictionary_clone(container), index);
}

// What `copy` gives for each position, as entries that the dictionary owns.
template <class Copy>
static void append_entries(const _snapshotlist* x, _dictionary* list, Copy copy) {
    std::vector<atom> entries((size_t)snapshotlist_count(x));
    for (size_t i = 0; i < entries.size(); ++i)
        atom_setobj(&entries[i], dictionary_clone(copy(x, (long)i)));
    _atomarray* const array = atomarray_new((long)entries.size(), entries.data());
    // The clones belong to the array from here on and are freed with it. Without the flag they
    // would leak when the dictionary is freed.
    atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
    dictionary_appendatomarray(list, "entries"_sym, array);
}

_dictionary* snapshotlist_getall(_snapshotlist* x) {
    main_thread_only();
    _dictionary* const all = dictionary_new();
    dictionary_appendlong(all, "current_snapshot"_sym, x->current);
    // Clones whole containers, so IDs and marks such as "newerthanfile" are kept. new_list passes
    // snapshotlist_at instead and gets the bare snapshots.
    append_entries(x, all, snapshotlist_container);
    return all;
}

void snapshotlist_setall(_snapshotlist* x, _dictionary* all) {
    main_thread_only();
    clear(x);
    // These containers bring their IDs along and are cloned as they are, without new_container, so
    // that later undo steps still find them.
    for (_dictionary* const each : dictionaries_in(all, "entries"_sym))
        snapshotlist_append(x, dictionary_clone(each), false);
    dictionary_getdeflong(all, "current_snapshot"_sym, &x->current, -1);
    // Only the list was exchanged, not the client's state, so the client can't be taken to match
    // the current one.
    x->valid = 0;
    snapshotlist_changed(x);
}

static _dictionary* getcontainerbyid(_snapshotlist* x, symbol* id) {
    return snapshotlist_container(x, snapshotlist_position(x, id));
}

static symbol* getcontainerid(_snapshotlist*, _dictionary* container) {
    return container_id(container);
}

// Whether the client is as a snapshot says.

void snapshotlist_setvalid(_snapshotlist* x, long valid) {
    main_thread_only();
    // Sets the client's attribute instead of the field. That can run code of the client, so
    // callers that go on using the list need an ObjectWatch.
    object_attr_setlong(x->client, "snapshotvalid"_sym, valid);
}

// A snapshot of the patcher around holds this client's state, too.
void snapshotlist_devalidateparent(_snapshotlist* x) {
    main_thread_only();
    // While this list restores a state, the change of its client isn't passed on to the patcher
    // around it.
    if (!x->nested || x->data->restoring)
        return;
    void* const patcher = patcher_around(x->client);
    if (patcher && patcher != x->client)
        object_method(jpatcher_get_hubholder(patcher), "devalidatesnapshot"_sym);
}

// Apart from the question whether there is anything to do, which each change of a parameter asks.
[[gnu::noinline]] static void devalidate(_snapshotlist* x) {
    x->momentaryvalid = 0;
    const ObjectWatch lives(x);
    // The attribute is set when a match with a real state ends. Otherwise there is nothing to
    // tell, and clearing the field is enough. Setting the attribute may free the list, so `lives`
    // is asked before it is used again.
    if (x->valid && snapshotlist_hascurrent(x))
        snapshotlist_setvalid(x, 0);
    else
        x->valid = 0;
    if (lives)
        snapshotlist_devalidateparent(x);
}

void snapshotlist_devalidate_snapshot(_snapshotlist* x) {
    main_thread_only();
    // One test of three flags, as this runs at each change of a parameter. A nested client gets
    // past it even with both valid flags at 0, since the patcher around may still count as valid.
    if (x && (x->valid | x->momentaryvalid | x->nested))
        devalidate(x);
}

// What the list saves and reads.

_dictionary* snapshotlist_readpayload(const _snapshotlist* x, _snapshotreader* reader) {
    main_thread_only();
    _dictionary* payload = nullptr;
    auto& types = x->data->types;
    // A state of a type that the client doesn't list gives null, as does a snapshot without a
    // state.
    if (snapshotreader_fitstype(reader, (long)types.size(), types.data(), 0))
        snapshotreader_getpayload(reader, &payload);
    return payload;
}

_dictionary* snapshotlist_payload(const _snapshotlist* x, _dictionary* snapshot) {
    main_thread_only();
    const BorrowedSnapshot reader(snapshot);
    return reader ? snapshotlist_readpayload(x, reader) : nullptr;
}

// A count, not a flag, so that an inner WithSnapshotIds doesn't end the outer one.
static int s_withids;

WithSnapshotIds::WithSnapshotIds() {
    main_thread_only();
    ++s_withids;
}

WithSnapshotIds::~WithSnapshotIds() {
    --s_withids;
}

void snapshotlist_appendids(const _snapshotlist* x, _dictionary* d) {
    main_thread_only();
    // A null list counts as empty, and then no entry is written at all.
    std::vector<atom> ids(x ? x->data->containers.size() : 0);
    for (size_t i = 0; i < ids.size(); ++i)
        atom_setsym(&ids[i], container_id(x->data->containers[i]));
    if (!ids.empty())
        dictionary_appendatoms(d, "##snapshots##"_sym, (long)ids.size(), ids.data());
}

void snapshotlist_takeids(_snapshotlist* x, _dictionary* d) {
    main_thread_only();
    long count = 0;
    atom* ids = nullptr;
    // IDs are matched by position alone, so they are taken when there are exactly as many as
    // containers. Otherwise the containers keep the IDs they have.
    if (!x || dictionary_getatoms(d, "##snapshots##"_sym, &count, &ids) ||
        count != snapshotlist_count(x))
        return;
    for (long i = 0; i < count; ++i)
        dictionary_appendsym(snapshotlist_container(x, i), "ID"_sym, atom_getsym(ids + i));
}

static _dictionary* new_list(const _snapshotlist* x) {
    _dictionary* const list = dictionary_new();
    dictionary_appendlong(list, "current_snapshot"_sym, x->current);
    append_entries(x, list, snapshotlist_at);
    if (s_withids)
        snapshotlist_appendids(x, list);
    return list;
}

_snapshotwriter* snapshotlist_newwriter(const _snapshotlist* x) {
    main_thread_only();
    _snapshotwriter* const writer =
        snapshotwriter_new(x->data->name, x->data->origin, "list", "Undefined", 1);
    if (writer) {
        // The writer carries the current state as its own payload besides the list. Without a
        // current snapshot that payload is null.
        writer->payload = snapshotlist_payload(x, snapshotlist_at(x, x->current));
        writer->list = new_list(x);
    }
    return writer;
}

void snapshotlist_appendtodictionary(_snapshotlist* x, _dictionary* d) {
    main_thread_only();
    if (!x || !d)
        return;
    dictionary_appendlong(d, "autosave"_sym, object_attr_getlong(x->client, "autosave"_sym));
    const ObjectWatch lives(x);
    // This and snapshotlist_changedstate can both free the client, so the attribute is read before
    // them and `lives` is checked after each. The autosave comes first, so that the changed state
    // is judged against the snapshot it may have taken.
    snapshotlist_autosave(x);
    _dictionary* now = lives ? snapshotlist_changedstate(x) : nullptr;
    if (!lives) {
        object_free(now);
        return;
    }
    _dictionary* snapshot = nullptr;
    if (!snapshotlist_count(x)) {
        // What couldn't be read is written back unchanged, as long as no snapshots have taken its
        // place.
        snapshot = x->data->unread ? dictionary_clone(x->data->unread) : nullptr;
    } else if (_snapshotwriter* const writer = snapshotlist_newwriter(x)) {
        // Once appended, the state belongs to the list, and clearing `now` keeps the object_free
        // below from freeing it again.
        if (now && !dictionary_appenddictionary(writer->list, "momentary_snapshot"_sym, now))
            now = nullptr;
        snapshotwriter_buildtodictionary(writer, &snapshot);
        object_free(writer);
    }
    object_free(now);
    if (snapshot && dictionary_appenddictionary(d, "snapshot"_sym, snapshot))
        object_free(snapshot);
}

bool snapshotlist_accepts(const _snapshotlist* x, _snapshotreader* reader) {
    main_thread_only();
    auto& types = x->data->types;
    return snapshotreader_fitstype(reader, (long)types.size(), types.data(), 1);
}

static void read_entries(_snapshotlist* x, _dictionary* list) {
    // new_container gives each entry a fresh ID; snapshotlist_takeids then puts the recorded ones
    // in their place, if the record has them.
    for (_dictionary* const each : dictionaries_in(list, "entries"_sym))
        snapshotlist_append(x, new_container(dictionary_clone(each)), false);
    snapshotlist_takeids(x, list);
}

bool snapshotlist_read(_snapshotlist* x, _snapshotreader* reader, long target, long* position,
                       _dictionary** momentary) {
    main_thread_only();
    if (reader->list) {
        clear(x);
        read_entries(x, reader->list);
        long current = 0;
        // A missing entry means the first one. With three snapshots, 2 stays 2, while 5 and -7
        // both become -1. In an empty list even 0 becomes -1.
        dictionary_getdeflong(reader->list, "current_snapshot"_sym, &current, 0);
        *position = current < snapshotlist_count(x) ? std::max(current, -1L) : -1;
        _dictionary* const now = dictionary_in(reader->list, "momentary_snapshot"_sym);
        // `momentary` is left untouched if the list holds no such state, so the caller has to set
        // it to null before.
        if (momentary && now)
            *momentary = dictionary_clone(now);
        snapshotlist_changed(x);
        return true;
    }
    _dictionary* snapshot = nullptr;
    if (!reader->payload || snapshotreader_getsnapshot(reader, &snapshot))
        return false;
    // `position` is set before the list changes, because it may point to `current`, as in
    // read_box, and whoever is told of the change should find the new value. For an append it is
    // the old count: with three snapshots the new one is at 3.
    if (snapshotlist_container(x, target)) {
        *position = target;
        snapshotlist_replace(x, new_container(snapshot), target);
    } else {
        *position = snapshotlist_count(x);
        snapshotlist_append(x, new_container(snapshot), true);
    }
    return true;
}

void snapshotlist_deleteallsnapshots(_snapshotlist* x) {
    main_thread_only();
    if (!x)
        return;
    // Stays set for the whole loop, so the removals aren't told, and there is no call afterwards
    // to tell of them together.
    x->data->busy = true;
    while (snapshotlist_count(x)) {
        _dictionary* const snapshot = snapshotlist_at(x, 0);
        // A file that the list merely refers to is left on the disk. The check and the deletion
        // need the snapshot, so they come before its removal.
        if (x->data->written.count(snapshot_getfileid(snapshot)))
            snapshot_deletefile(snapshot, 1);
        snapshotlist_remove(x, 0);
    }
    x->data->busy = false;
}

// The file stays that of the old name, unless the client never had one.
static _dictionary* with_origin(_snapshotlist* x, _dictionary* snapshot, symbol* origin) {
    _snapshotwriter* const writer = snapshotwriter_fromsnapshot(snapshot);
    if (!writer)
        return nullptr;
    const char* const untitled = jwind_getuntitledprefix();
    // Compares as many characters as the prefix has, so a name that continues after it, for
    // example with a number, matches too.
    if (strncmp(writer->origin->name, untitled, strlen(untitled)) != 0)
        snapshotwriter_resetfilename(writer);
    snapshotwriter_setorigin(writer, origin);
    _dictionary* made = nullptr;
    snapshotwriter_buildtodictionary(writer, &made);
    object_free(writer);
    // The result is built by the writer, so this entry is carried over by hand from the old
    // snapshot.
    if (symbol* spare = nullptr; made && !dictionary_getsym(snapshot, "spare"_sym, &spare))
        dictionary_appendsym(made, "spare"_sym, spare);
    auto& written = x->data->written;
    // If this list made the old file, the ID of the rewritten snapshot counts as its own too, and
    // snapshotlist_deleteallsnapshots deletes that file as well.
    if (symbol* const id = snapshot_getfileid(made);
        id != ps_ && written.count(snapshot_getfileid(snapshot)))
        written.insert(id);
    return made;
}

void snapshotlist_rewriteorigin(_snapshotlist* x, symbol* origin) {
    main_thread_only();
    if (!x || !origin)
        return;
    bool changed = false;
    // Keeps the former value: inside a larger busy stretch the list stays silent afterwards,
    // otherwise one message covers all the replacements.
    const bool busy = std::exchange(x->data->busy, true);
    for (long i = 0; i < snapshotlist_count(x); ++i) {
        _dictionary* const snapshot = snapshotlist_at(x, i);
        // Skips snapshots that have this origin already, and those whose content is neither
        // embedded nor in an existing file.
        if (snapshot_getorigin(snapshot) == origin ||
            !(snapshot_getembed(snapshot) || snapshot_fileexists(snapshot)))
            continue;
        // With its ID: what was done before the patcher was saved can still be undone.
        _dictionary* const old = snapshotlist_container(x, i);
        _dictionary* const container =
            new_container(with_origin(x, snapshot, origin), container_id(old));
        // The new container starts with just an ID and a snapshot, so the mark has to be copied
        // before `old` is freed by the replacement.
        if (container && dictionary_hasentry(old, "newerthanfile"_sym))
            dictionary_appendlong(container, "newerthanfile"_sym, 1);
        changed = changed || container;
        // If no new container could be made, the null leaves the old one where it is.
        snapshotlist_replace(x, container, i);
    }
    x->data->busy = busy;
    if (changed)
        snapshotlist_changed(x);
}

// The list.

static void read_box(_snapshotlist* x, _dictionary* box) {
    long embed = 0;
    // dictionary_getlong gives 0 on success. A client without this attribute is passed over.
    if (!dictionary_getlong(box, "embedsnapshot"_sym, &embed) &&
        object_attr_get(x->client, "embedsnapshot"_sym))
        object_attr_setlong(x->client, "embedsnapshot"_sym, embed);
    long autosave = 0;
    dictionary_getdeflong(box, "autosave"_sym, &autosave, x->autosave);
    x->autosave = autosave != 0;
    _dictionary* const saved = dictionary_in(box, "snapshot"_sym);
    if (!saved)
        return;
    const BorrowedSnapshot reader(saved);
    // The steps go from left to right and any failure keeps a copy of the whole record in
    // `unread`. With target -1 a single snapshot is appended, and its position becomes the current
    // one.
    if (!reader || !snapshotlist_accepts(x, reader) ||
        !snapshotlist_read(x, reader, -1, &x->current, &x->data->lastsaved))
        x->data->unread = dictionary_clone(saved);
    x->data->saved = true;
    x->data->unopened = !x->data->unread;
}

_snapshotlist* snapshotlist_setup(void* client, symbol*, symbol*, long typecount, symbol** types,
                                  _dictionary* box, long autosave) {
    main_thread_only();
    auto* const x = client ? (_snapshotlist*)object_alloc(s_class) : nullptr;
    if (!x)
        return nullptr;
    // Comes before anything that can fail, because snapshotlist_free uses `data` without a check.
    x->data = new snapshotlistdata;
    x->data->name = "snapshotlist"_sym;
    x->data->origin = object_classname(client);
    x->data->types.assign(types, types + typecount);
    x->client = client;
    x->current = -1;
    // With no snapshot yet there is nothing the client could differ from.
    x->valid = 1;
    x->nested = object_classname(client) != "jpatcher"_sym;
    x->autosave = autosave != 0;
    if (object_obex_store(client, "snapshotlist"_sym, x)) {
        object_free(x);
        return nullptr;
    }
    // The list is in the obex by now, so what follows can find it through the client. The box is
    // read last, as that sets an attribute of the client and tells of changes.
    snapshotlist_watchfiles(x);
    snapshotlist_addmessages(client);
    snapshotlist_addattributes(client);
    if (box)
        read_box(x, box);
    return x;
}

static void snapshotlist_free(_snapshotlist* x) {
    // Detached first, so that no message about files arrives while the rest is taken apart.
    if (x->data->database)
        object_detach_byptr(x, x->data->database);
    if (x->data->revalidation)
        freeobject(x->data->revalidation);
    clear(x);
    // These are plain pointers that the list owns; `awaited` and `waiting` free themselves when
    // `data` is deleted.
    for (_dictionary* d : {x->data->unread, x->data->momentary, x->data->lastsaved})
        object_free(d);
    delete x->data;
}

void snapshot_initclass() {
    main_thread_only();
    snapshotreader_initclass();
    snapshotwriter_initclass();
    // There is no constructor, as lists are made by snapshotlist_setup with object_alloc.
    zubclass* const c = class_new("snapshotlist", nullptr, (method)snapshotlist_free,
                                  sizeof(_snapshotlist), nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(_snapshotlist, obex));
    // The controller reaches the list by these names, so a function can be renamed freely but its
    // message can't.
    const messagerow calls[] = {
        {"insertcontainer", (method)insertcontainer},
        {"appendcontainer", (method)appendcontainer},
        {"deletecontainerandfile", (method)deletecontainerandfile},
        {"movecontainer", (method)snapshotlist_move},
        {"namecontainer", (method)snapshotlist_name},
        {"replacecontainer", (method)replacecontainer},
        {"getcontainers", (method)snapshotlist_getall},
        {"setcontainers", (method)snapshotlist_setall},
        {"getcontainerbyid", (method)getcontainerbyid},
        {"getcontainerid", (method)getcontainerid},
        {"getcontainerposition", (method)snapshotlist_position},
        {"notify", (method)snapshotlist_notify},
        {"rewriteorigin", (method)snapshotlist_rewriteorigin},
    };
    class_addmessages(c, calls);
    class_register("nobox"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
