// Takes the client's state, and brings it back.

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/containers/dictionaryparts.h"
#include "kernel/object/patcheraround.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/editing/stateedits.h"
#include "patcher/functions.h"
#include "patcher/snapshots/snapshotlist.h"
#include "system/diskfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <utility>

// Taking snapshots.

class ClientState {
public:
    // The members are null before the client is asked, so whatever it leaves unset stays null, and
    // write() and keep_missing() can test for that.
    explicit ClientState(void* client) {
        object_method(client, "createsnapshotpayload"_sym, &type, &subtype, &origin, &payload);
    }
    // The payload belongs to this object. take() and snapshotlist_momentary_snapshot() therefore
    // free their writer first, while the state it was given still exists.
    ~ClientState() { object_free(payload); }
    // A copy would free the same payload a second time.
    ClientState(const ClientState&) = delete;

    // Lent, not given away. take() has keep_missing() complete this very dictionary before write()
    // hands it to a writer.
    _dictionary* content() const { return payload; }
    // A writer with the state, or null.
    _snapshotwriter* write(symbol* name, long embed) const {
        // The caller frees the writer. A type or subtype the client didn't give is passed on as a
        // null name.
        _snapshotwriter* const writer = snapshotwriter_new(
            name, origin, type ? type->name : nullptr, subtype ? subtype->name : nullptr, embed);
        if (writer && payload)
            snapshotwriter_addpayload(writer, payload);
        return writer;
    }

private:
    symbol *type = nullptr, *subtype = nullptr, *origin = nullptr;
    _dictionary* payload = nullptr;
};

// What came back last, and the snapshot before this one, had of boxes that are missing for now.
// Only patchers have such.
static void keep_missing(const _snapshotlist* x, _dictionary* payload, _dictionary* before) {
    if (!payload || !jpatcher_is_patcher(x->client))
        return;
    if (const auto& waiting = x->data->waiting)
        jpatcher_keepmissing(x->client, payload, waiting.get());
    // The list hands out a payload that the caller has to free, hence the Owned.
    if (const Owned<_dictionary> old(before ? snapshotlist_payload(x, before) : nullptr); old)
        jpatcher_keepmissing(x->client, payload, old.get());
}

symbol* snapshotlist_clientname(const _snapshotlist* x) {
    main_thread_only();
    auto* const name = (symbol*)object_method(x->client, "snapshotname"_sym);
    // Callers get ps_ for a client without a name, not null, and can compare with it as they do
    // for other names.
    return name ? name : ps_;
}

static symbol* without_suffix(const char* filename) {
    const std::string name = filename;
    // Cuts at the last dot: "lead.v2.json" becomes "lead.v2". Without a dot rfind() gives npos,
    // and substr() then keeps the whole name.
    return gensym(name.substr(0, name.rfind('.')).c_str());
}

// What take() is to do. It gets its own copy, as it fills in the name and the index where they
// were left open.
struct snapshotwish {
    long index = -1; // below 0: at the end
    symbol* name = ps_;
    symbol* pathname = ps_; // of a file
    // Counts only without a file: take() adds a snapshot that goes to a file, or puts it where
    // that file already stands in the list.
    bool replace = false;
    bool sameid = false; // of the one that is replaced
    bool spare = false;  // nobody asked for it: it may be replaced by the next one
    long embed = 0;
};

// Until it gets another name, which undo may take back.
static bool is_spare(_dictionary* snapshot) {
    symbol* name = nullptr;
    // The mark holds the name the snapshot had when it was marked. One marked as "A" and renamed
    // to "B" is no longer spare; once undo brings "A" back, the two agree again and it is.
    return snapshot && !dictionary_getsym(snapshot, "spare"_sym, &name) &&
           name == snapshot_getname(snapshot);
}

// Undo may have brought one back after another one was taken in its place.
static void remove_otherspares(_snapshotlist* x, long index) {
    // The one to keep is known by its container, as numbers shift with each removal. For the same
    // reason the loop runs from the end: what it has yet to visit keeps its number.
    _dictionary* const kept = snapshotlist_container(x, index);
    for (long i = snapshotlist_count(x) - 1; i >= 0; --i)
        if (snapshotlist_container(x, i) != kept && is_spare(snapshotlist_at(x, i)))
            snapshotlist_remove(x, i);
}

static void write_file(_snapshotlist* x, _snapshotwriter* writer) {
    // Anything but 0 is an error. The message needs the file name, so it comes before the reset.
    // With embed at 1 the dictionary that add() builds next carries the state itself.
    const long result = snapshotwriter_writefilesnapshot(writer);
    if (result) {
        object_error(x->client, "could not write snapshot: %s%s", writer->filename->name,
                     disk_reason(result));
        snapshotwriter_resetfilename(writer); // the patcher keeps it
        snapshotwriter_setembed(writer, 1);
    }
}

// Takes the container over.
static void put_at(_snapshotlist* x, _dictionary* container, long index) {
    // Without recording the list keeps the container. With it the change goes through the
    // patcher's controller, which finds the old snapshot by its id, and the container is freed
    // here. Either way the caller must not touch it afterwards.
    if (!snapshotlist_isrecorded(x)) {
        snapshotlist_replace(x, container, index);
        return;
    }
    jpatchercontroller_replacesnapshot(x->client, container_id(snapshotlist_container(x, index)),
                                       container);
    object_free(container);
}

static void add(_snapshotlist* x, _snapshotwriter* writer, bool tofile, long index) {
    // Set before the file is written, since write_file() turns it back to 1 when that fails.
    snapshotwriter_setembed(writer, !tofile);
    if (tofile)
        write_file(x, writer);
    _dictionary* snapshot = nullptr;
    snapshotwriter_buildtodictionary(writer, &snapshot);
    _dictionary* const container = new_container(snapshot);
    if (!container)
        return;
    // ps_ stands for no file. Other ids are remembered in `written` as files that this list has
    // written itself.
    symbol* const file = snapshot_getfileid(snapshot_in(container));
    if (file != ps_)
        x->data->written.insert(file);
    // Changing the list may run code that removes the client, so x is asked for again before
    // `current` is set.
    const ObjectWatch lives(x);
    // A file stands in the list once. If it is at 1 in a list of four and is written again, the
    // entry at 1 is replaced and becomes the current one, though the caller asked for index 4.
    if (const long known = snapshotlist_positionoffile(x, file); known >= 0) {
        put_at(x, container, known); // the file was there before, with another state
        index = known;
    } else if (snapshotlist_isrecorded(x)) {
        // As in put_at(): the controller leaves the container to be freed here, while
        // snapshotlist_insert() keeps it.
        jpatchercontroller_addsnapshot(x->client, container, index);
        object_free(container);
    } else {
        snapshotlist_insert(x, container, index);
    }
    if (lives)
        x->current = index;
}

// The file of the old one stays as it is. The new state is in the list.
static void replace_at(_snapshotlist* x, _snapshotwriter* writer, long index, bool sameid) {
    // Lent by the list. Whatever is needed of the old snapshot, its file, its embed flag and its
    // id, is read before put_at() replaces it.
    _dictionary* const old = snapshotlist_at(x, index);
    snapshotwriter_copyfileref(writer, old);
    snapshotwriter_setembed(writer, snapshot_getembed(old));
    _dictionary* snapshot = nullptr;
    snapshotwriter_buildtodictionary(writer, &snapshot);
    // With the old id, steps that name the snapshot by its id still find it. Null leaves the id to
    // new_container().
    symbol* const id = sameid ? container_id(snapshotlist_container(x, index)) : nullptr;
    if (_dictionary* const container = new_container(snapshot, id)) {
        // Must come before put_at(), which may free the container.
        dictionary_appendlong(container, "newerthanfile"_sym, 1);
        put_at(x, container, index);
    }
}

static void take(_snapshotlist* x, snapshotwish wish) {
    char folder[PATH_NAME_SIZE] = "", filename[PATH_NAME_SIZE] = "";
    const bool tofile = wish.pathname != ps_;
    if (tofile)
        path_splitnames(wish.pathname->name, folder, filename);
    if (!*filename) // a name alone is that of a file
        std::swap(folder, filename);
    const ObjectWatch lives(x);
    // The question itself may remove the client, so `lives` is tested after the call and not
    // before.
    if (!object_method(x->client, "cansnapshot"_sym) || !lives)
        return;
    // The name comes from the first of these that has one: the message, the file without its
    // suffix or else the snapshot at that index, and at last the client. "lead.json" gives "lead".
    if (wish.name == ps_)
        wish.name =
            tofile ? without_suffix(filename) : snapshot_getname(snapshotlist_at(x, wish.index));
    if (wish.name == ps_)
        wish.name = snapshotlist_clientname(x);
    // Asks the client for its state, which may remove it as well; hence the tests of `lives` in
    // the next two steps.
    const ClientState state(x->client);
    // The state is completed before the writer gets it. Parts that are missing come from the
    // snapshot about to be replaced, or from the current one when a new one is added.
    if (lives)
        keep_missing(x, state.content(),
                     snapshotlist_at(x, wish.replace && !tofile ? wish.index : x->current));
    _snapshotwriter* const writer = lives ? state.write(wish.name, wish.embed) : nullptr;
    if (!writer)
        return;
    // The writer needs to know the file before add() has it written.
    if (tofile)
        snapshotwriter_addfileref(writer, gensym(filename), gensym(folder), -1);
    // The end is the count: with three snapshots the new one gets index 3.
    if (wish.index < 0)
        wish.index = snapshotlist_count(x);
    // Replacing takes something to replace. In an empty list "snapshot" starts with current at -1,
    // the index becomes 0, nothing is there, and the state is added instead. An index beyond the
    // end is cut to the count.
    const bool replaces = wish.replace && !tofile && snapshotlist_at(x, wish.index);
    if (replaces)
        replace_at(x, writer, wish.index, wish.sameid);
    else
        add(x, writer, tofile, std::min(wish.index, snapshotlist_count(x)));
    // Freed before the test below, so that it goes even when the client is gone.
    object_free(writer);
    if (!lives)
        return;
    // add() has set this already. It matters for a replaced snapshot when there was no current
    // one, or when the client was just saved into a spare one.
    if (x->current < 0 || wish.spare)
        x->current = wish.index;
    // Marked once it is in the list, with the name it really got there, as is_spare() compares the
    // two.
    if (_dictionary* const taken = wish.spare ? snapshotlist_at(x, wish.index) : nullptr) {
        dictionary_appendsym(taken, "spare"_sym, snapshot_getname(taken));
        remove_otherspares(x, wish.index);
    }
    if (!replaces || wish.index == x->current) // another one says nothing of the current one
        snapshotlist_setvalid(x, 1);
    if (tofile && lives)
        snapshotlist_forceupdatefilesnapshots(x);
    if (lives && !wish.sameid) // else the patcher is just being saved
        snapshotlist_edited(x);
}

// [file] [index] [name]
static void take_as_told(void* client, bool adds, long argc, const atom* argv) {
    _snapshotlist* const x = snapshotlist_of(client);
    if (!x)
        return;
    const long count = snapshotlist_count(x);
    snapshotwish wish;
    // "snapshot" without arguments writes over the current one, "addsnapshot" appends.
    wish.index = adds ? count : x->current;
    wish.replace = !adds;
    const atom* const end = argv + argc;
    // A symbol in front is taken for a file, so a name needs a number or a file before it: "2
    // Lead" names the snapshot at 2, while "Lead" alone is a file.
    if (argv < end && argv->type == ATYPE_SYM) {
        wish.pathname = argv++->value.as_sym;
        wish.index = count; // the others keep their numbers
    }
    if (argv < end && argv->type == ATYPE_LONG) {
        wish.index = argv++->value.as_long;
        // With three snapshots, "7 Lead" is added at 3 rather than replacing anything. A negative
        // index passes here, and take() turns it into the end.
        if (wish.index >= count) {
            wish.index = count;
            wish.replace = false;
        }
    }
    if (argv < end && argv->type == ATYPE_SYM)
        wish.name = argv->value.as_sym;
    const ObjectWatch lives(x);
    take(x, wish);
    if (lives)
        snapshotlist_changed(x);
}

void snapshotlist_dosnapshot(void* client, symbol*, long argc, atom* argv) {
    main_thread_only();
    take_as_told(client, false, argc, argv);
}

void snapshotlist_doaddsnapshot(void* client, symbol*, long argc, atom* argv) {
    main_thread_only();
    take_as_told(client, true, argc, argv);
}

const eventcontext* snapshotlist_saving() {
    // Walks outwards from the innermost context to the nearest one that saves. Null means that
    // nothing is being saved, and callers use it as that test, too.
    const eventcontext* c = eventcontext_get();
    while (c && c->eventclass != EVENTCONTEXT_SAVING)
        c = c->previous;
    return c;
}

// Documents in which a snapshot is just coming back, which a watchpoint may stop halfway. Main
// thread.
static auto& s_restored = *new std::vector<symbol*>;

static symbol* document_of(const _snapshotlist* x) {
    // Goes by the topmost patcher, so that a client deep inside a document and the patcher around
    // it count as the same document.
    void* const patcher = jpatcher_is_patcher(x->client) ? x->client : patcher_around(x->client);
    return patcher ? jpatcher_patcherid((_jpatcher*)jpatcher_get_toppatcher(patcher)) : ps_;
}

namespace {
// Marks the document for as long as a state is being applied. Restores nest, so the last mark set
// is the first to go. The destructor doesn't touch the list, which may be gone by then.
class ComingBack {
public:
    explicit ComingBack(const _snapshotlist* x) { s_restored.push_back(document_of(x)); }
    ~ComingBack() { s_restored.pop_back(); }
    ComingBack(const ComingBack&) = delete;
};
} // namespace

// Before the client is written to a file.
void snapshotlist_autosave(_snapshotlist* x) {
    main_thread_only();
    const eventcontext* const file = x->autosave ? snapshotlist_saving() : nullptr;
    // Also skipped for a log, and while any client of this document is having its state applied.
    if (!file || file->variant == EVENTVARIANT_LOG ||
        std::ranges::find(s_restored, document_of(x)) != s_restored.end()) // half of two states
        return;
    long index = x->current;
    // If the current snapshot isn't the client's own, the last spare one is looked for, to be
    // written over. Without one the index ends at -1 and a new spare is added. It becomes the
    // current one, so the next save finds it there and replaces it.
    const bool own = index >= 0 && !x->data->lost; // taken or restored by the client
    if (!own)
        for (index = snapshotlist_count(x) - 1; index >= 0 && !is_spare(snapshotlist_at(x, index));)
            --index;
    snapshotwish wish;
    wish.replace = index >= 0;
    wish.index = wish.replace ? index : snapshotlist_count(x);
    wish.spare = !own || is_spare(snapshotlist_at(x, index));
    wish.sameid = true; // what was done before the client was saved can still be undone
    wish.embed = !snapshotlist_hascurrent(x);
    take(x, wish);
}

// A value that was set in the same message as the snapshot was restored passes for the snapshot's.
static bool is_current(_snapshotlist* x) {
    if (!x->valid)
        return false;
    // A copy, as jpatcher_keepmissing() below may write into it. A snapshot without a payload
    // passes for current, since there is nothing to compare.
    const Owned<_dictionary> payload(snapshotlist_payload(x, snapshotlist_at(x, x->current)));
    _dictionary* const waiting = x->data->waiting.get();
    return !payload || (!(waiting && jpatcher_keepmissing(x->client, payload.get(), waiting)) &&
                        jpatcher_hasvalues(x->client, payload.get()));
}

_dictionary* snapshotlist_changedstate(_snapshotlist* x) {
    // The caller owns what it gets. Null means there is no state to save besides the snapshot.
    _dictionary* now = nullptr;
    if (x->nested || !snapshotlist_hascurrent(x) || !snapshotlist_saving())
        return nullptr;
    // Before the first restore the client's values say nothing yet, so the state from the last
    // save is passed on. It is cloned because the list still needs its own in
    // snapshotlist_initial_restore().
    if (x->valid && x->data->unopened && !x->data->chosen) // its values have yet to come back
        return x->data->lastsaved ? dictionary_clone(x->data->lastsaved) : nullptr;
    if (is_current(x))
        return nullptr;
    // Drops the cached state, which may be older than the change that is_current() has found. What
    // comes back is a clone, so the edits below leave the cache as it is.
    x->momentaryvalid = 0;
    snapshotlist_momentary_snapshot(x, &now);
    if (_dictionary* const payload = dictionary_in(now, "snapshot"_sym)) {
        keep_missing(x, payload, snapshotlist_at(x, x->current));
        dictionary_deleteentry(payload, "childsnapshots"_sym); // their boxes are saved with them
    }
    return now;
}

// Going back to one.

// What this state doesn't know of parts whose files are missing stays as it was.
static void wait(_snapshotlist* x, _dictionary* payload, _dictionary* earlier) {
    // The new state is built before the old one is let go, so callers may pass the present
    // `waiting` as the earlier one. Other clients than patchers wait for nothing.
    x->data->waiting = jpatcher_is_patcher(x->client)
                           ? jpatcher_missingstate(x->client, {payload, earlier})
                           : nullptr;
}

// False when the client is gone afterwards.
static bool apply(_snapshotlist* x, _dictionary* payload) {
    // Uses the payload up, whether the client survives or not. Callers pass it to wait() before
    // this.
    const ObjectWatch lives(x);
    const ComingBack comes(x);
    object_method(x->client, "applysnapshotpayload"_sym, payload);
    object_free(payload);
    return (bool)lives;
}

static void restore(_snapshotlist* x, long argc, const atom* argv) {
    long index = argc > 0 && argv->type == ATYPE_LONG ? argv->value.as_long : x->current;
    // 1 if a number came first, else 0, and so also the place to look for a file: "2 lead" has it
    // at argv[1], "lead" at argv[0].
    const long named = argc > 0 && argv->type == ATYPE_LONG;
    if (named < argc && argv[named].type == ATYPE_SYM) {
        symbol* const file = argv[named].value.as_sym;
        const ObjectWatch lives(x); // without a name, the user is asked
        if (!snapshotlist_readfile(x, file, named ? index : -1, &index)) {
            if (lives)
                object_error(x->client, "could not read snapshot: %s", file->name);
            return;
        }
        x->current = index;
    }
    // Asking for -1 means the current one, like giving no number.
    if (index == -1)
        index = x->current;
    _dictionary* const payload = snapshotlist_payload(x, snapshotlist_at(x, index));
    if (!payload)
        return;
    const ObjectWatch lives(x);
    // Applying may run anything, so the snapshot is remembered by its id and not by its index or
    // container.
    symbol* const id = container_id(snapshotlist_container(x, index));
    wait(x, payload, x->data->waiting.get());
    if (!apply(x, payload))
        return;
    index = snapshotlist_position(x, id); // others may have come or gone meanwhile
    if (index < 0)
        return snapshotlist_changed(x);
    // The patcher is just being opened: what this one doesn't know is to be as it was saved.
    if (_dictionary* const before = snapshotlist_at(x, x->current);
        before && index != x->current && x->data->unopened && !x->nested && !x->data->lastsaved)
        x->data->lastsaved = dictionary_clone(before);
    // Set after the test above, which still needs the one that was current before.
    x->current = index;
    // Tells snapshotlist_initial_restore() that a snapshot was restored before the patcher had
    // finished opening.
    x->data->chosen = true;
    snapshotlist_setvalid(x, 1);
    if (lives)
        snapshotlist_changed(x);
}

void snapshotlist_dorestore(void* client, symbol*, long argc, atom* argv) {
    main_thread_only();
    _snapshotlist* const x = snapshotlist_of(client);
    if (!x)
        return;
    // Values that come back may send the client another restore. It is refused, or it would change
    // the state halfway.
    if (x->data->restoring) {
        object_warn(client, "recursive snapshot restore - cancelled");
        return;
    }
    const ObjectWatch lives(x);
    x->data->restoring = true;
    restore(x, argc, argv);
    if (!lives)
        return;
    // restore() has many ways out, so the flag is cleared here for all of them. If the client is
    // gone, so is the flag.
    x->data->restoring = false;
    snapshotlist_devalidateparent(x);
}

void snapshotlist_applysnapshot(void* client, _dictionary* d) {
    main_thread_only();
    _snapshotlist* const x = snapshotlist_of(client);
    if (!x)
        return;
    const ObjectWatch lives(x);
    _snapshotreader* const reader = d ? snapshotreader_from_dictionary(d) : nullptr;
    if (reader && snapshotlist_accepts(x, reader)) {
        _dictionary *payload = nullptr, *momentary = nullptr;
        // A bare snapshot belongs to no place in the list, so there is no current one afterwards.
        if (!reader->list) {
            payload = snapshotlist_readpayload(x, reader);
            x->current = -1;
        } else if (snapshotlist_read(x, reader, -1, &x->current, &momentary)) {
            // A momentary state goes before the current snapshot. Its payload has to be taken
            // before it is freed below.
            payload =
                snapshotlist_payload(x, momentary ? momentary : snapshotlist_at(x, x->current));
            if (momentary) {
                x->current = -1;
                object_free(momentary);
            }
        }
        if (payload) {
            wait(x, payload, x->data->waiting.get());
            apply(x, payload);
        }
    }
    object_free(reader);
    if (lives)
        snapshotlist_setvalid(x, 1);
    if (lives)
        snapshotlist_changed(x);
}

long snapshotlist_will_restore(_snapshotlist* x) {
    main_thread_only();
    // Null is allowed here, and snapshotlist_initial_restore() relies on it.
    if (!x)
        return 0;
    snapshotlist_updatefiles(x);
    return snapshotlist_hascurrent(x);
}

bool snapshotlist_awaits(_snapshotlist* x, symbol* parameter) {
    main_thread_only();
    if (!snapshotlist_will_restore(x))
        return false;
    snapshotlistdata& data = *x->data;
    // Kept between calls, as this is asked for one parameter after the other.
    // snapshotlist_initial_restore() throws it away.
    if (!data.awaited)
        data.awaited.reset(snapshotlist_payload(
            x, data.lastsaved ? data.lastsaved : snapshotlist_at(x, x->current)));
    // An empty dictionary stands for "nothing to wait for", so the payload isn't looked for again
    // with the next parameter.
    if (!data.awaited)
        data.awaited.reset(dictionary_new());
    return jpatcher_takesvalue(x->client, data.awaited.get(), parameter);
}

static void mark_changed(void* client) {
    object_attr_setlong(client, "snapshotvalid"_sym, 0);
}

namespace {
// Sets `opening` for the length of a scope with several ways out, and clears it only if the list
// is still there.
class Opening {
public:
    explicit Opening(_snapshotlist* opened) : x(opened), lives(opened) { x->data->opening = true; }
    ~Opening() {
        if (lives)
            x->data->opening = false;
    }
    Opening(const Opening&) = delete;

private:
    _snapshotlist* const x;
    const ObjectWatch lives;
};
} // namespace

long snapshotlist_initial_restore(_snapshotlist* x) {
    main_thread_only();
    const bool restores = snapshotlist_will_restore(x);
    if (x) {
        // These hold even when nothing is restored: from here on the client counts as opened, and
        // snapshotlist_changedstate() compares its real values.
        x->data->searched = false;
        x->data->opened = true;
        x->data->unopened = false;
        x->data->awaited.reset();
    }
    if (!restores)
        return false;
    const Opening opening(x);
    // Taken out of the list, so this state is used once. It is freed at the end, whichever way
    // that is reached.
    const Owned<_dictionary> last(std::exchange(x->data->lastsaved, nullptr));
    _dictionary* const saved = snapshotlist_payload(x, last.get());
    // Nothing was saved beside the snapshot: the current one is restored the usual way.
    if (!saved) {
        snapshotlist_dorestore(x->client, nullptr, 0, nullptr);
        return true;
    }
    // A "loadbang" has restored a snapshot: only what that doesn't know is as it was saved.
    _dictionary* const chosen =
        x->data->chosen ? snapshotlist_payload(x, snapshotlist_at(x, x->current)) : nullptr;
    // The chosen snapshot, if there is one, goes before the saved state, also for parts whose
    // files are missing.
    wait(x, chosen, saved);
    if (chosen) {
        jpatcher_addvalues(chosen, saved);
        object_free(saved);
    }
    x->data->restoring = true;               // no value may bring another one over it
    if (apply(x, chosen ? chosen : saved)) { // marks it as the snapshot a little later
        x->data->restoring = false;
        // What came back was the saved state and not the snapshot itself, so the client is marked
        // as changed. This is queued, as apply() has it marked as valid later on.
        if (!chosen)
            defer_low(x->client, (method)mark_changed, nullptr, 0, nullptr);
    }
    return true;
}

// States that aren't kept.

long snapshotlist_momentary_snapshot(_snapshotlist* x, _dictionary** snapshot) {
    main_thread_only();
    *snapshot = nullptr;
    if (!x)
        return KERR_GENERIC;
    // The last state is given out again until somebody clears `momentaryvalid`.
    if (!x->momentaryvalid) {
        const ObjectWatch lives(x);
        if (!object_method(x->client, "cansnapshot"_sym) || !lives)
            return KERR_GENERIC;
        symbol* const name = snapshotlist_clientname(x);
        const ClientState state(x->client);
        _snapshotwriter* const writer = lives ? state.write(name, 1) : nullptr;
        if (!writer)
            return KERR_GENERIC;
        // The old one is freed first, as the writer puts the new one in the same place. If it
        // builds none, the flag stays 0 and the next call tries again.
        object_free(x->data->momentary);
        snapshotwriter_buildtodictionary(writer, &x->data->momentary);
        object_free(writer);
        x->momentaryvalid = x->data->momentary != nullptr;
    }
    *snapshot = x->data->momentary ? dictionary_clone(x->data->momentary) : nullptr;
    // The caller gets a clone and has to free it; the cache stays with the list.
    return *snapshot ? KERR_NONE : KERR_GENERIC;
}

long snapshotlist_getvalueof(_snapshotlist* x, long* count, atom** atoms) {
    main_thread_only();
    _dictionary* snapshot;
    if (snapshotlist_momentary_snapshot(x, &snapshot)) {
        *count = 0;
        // No state is no error here: the caller gets an empty value.
        return KERR_NONE;
    }
    // If the atoms can't be given, nobody else has the snapshot and it is freed here. Otherwise it
    // goes to whoever gets the atom.
    if (give_atoms(1, count, atoms, [snapshot](atom* a) { atom_setobj(a, snapshot); }))
        object_free(snapshot);
    return KERR_NONE;
}

long snapshotlist_setvalueof(_snapshotlist* x, long count, atom* atoms) {
    main_thread_only();
    // Anything but a dictionary in the first atom is ignored without an error.
    if (x && count > 0 && atomisdictionary(atoms))
        snapshotlist_applysnapshot(x->client, (_dictionary*)atom_getobj(atoms));
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
