/*
 * Keeps values under symbol keys and remembers the order in which the keys came. An entry can
 * stand in three places at once: a key index that answers lookups, an order list that owns the
 * entries, and a hash table that stays unfilled until somebody uses it or attaches to it. The
 * append functions all end in store, deleting and chucking end in remove, and typed getters go
 * through read, which looks the key up and runs a small function under the lock. Ownership of a
 * stored object is decided by the entry's flags. Reading can change an entry, since most getters
 * turn a string object into a symbol.
 */
#include "kernel/containers/dictionary.h"

#include "kernel/attributes/attributes.h"
#include "kernel/containers/atomlist.h"
#include "kernel/containers/dictionary_files.h"
#include "kernel/containers/hashtab.h"
#include "kernel/containers/heldpath.h"
#include "kernel/containers/light.h"
#include "kernel/containers/listbody.h"
#include "kernel/object/class.h"
#include "kernel/object/header.h"
#include "kernel/object/messagerow.h"
#include "kernel/text/wholechars.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/binbuf.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

// Both classes are set by dictionary_initclass. A value here that isn't null also tells it that
// the work is done.
static zubclass* s_dictionary_class;
static zubclass* s_entry_class;

namespace {

// Flags under which a stored object still belongs to somebody else. An entry with either of them
// never frees its value.
constexpr uint64_t kept = KFLAG_REF | KFLAG_DATA;

// What is really allocated for an entry. The extra field lets unlink go to the list element
// directly instead of searching the list for it.
struct entrybody : _dictionary_entry {
    linklistelem* place; // in the order list
};

// The index works on entries as keyindex_entry and finds their keys at that offset. If the key
// moved in one of the two layouts, lookups would compare the wrong bytes.
static_assert(offsetof(_dictionary_entry, key) == offsetof(keyindex_entry, key));

// Behind the layout that plug-ins see: how entries are really found.
//
// The table is there for whoever reads it directly. It is filled on its first use, and kept up to
// date from then on.
struct dictbody : _dictionary {
    // Recursive, because public functions call each other while holding it: dictionary_free holds
    // it around dictionary_clear, and store holds it while table_fill takes it again.
    recursive_wordlock lock; // `mutex` points here
    // Has the last word on whether a key exists; the table may still be unfilled.
    keyindex index;
    // Storage for the index inside the dictionary itself. Because the index may be using this
    // block, dictionary_exchange has to hand over the blocks together with the indexes.
    keyindex::small_block first;

    // The table if it has to be kept up to date, otherwise null. An unfilled table is filled here
    // once something is attached to it; without that it stays unfilled and writers skip it. Call
    // it with the dictionary's lock held.
    tablebody* real_table() {
        tablebody* const t = (tablebody*)table;
        if (!t->slots && t->ob.inlets)
            t->fill(t); // somebody attached to it, and waits for notifications
        return t->slots ? t : nullptr;
    }
    entrybody* find(const symbol* key) const { return (entrybody*)index.find(key); }
};

// Valid for dictionaries made by dictionary_new_hashsize, as the class is registered with the size
// of dictbody.
dictbody* body(_dictionary* d) {
    return (dictbody*)d;
}

// Holds the dictionary's lock for a scope, or nothing at all when the dictionary has locking
// turned off by dictionary_readonly.
class dicthold {
public:
    explicit dicthold(_dictionary* d) : taken(d->locking ? &body(d)->lock : nullptr) {
        if (taken)
            taken->lock();
    }
    ~dicthold() {
        if (taken)
            taken->unlock();
    }
    dicthold(const dicthold&) = delete;
    dicthold& operator=(const dicthold&) = delete;

private:
    // Remembered from the start, so that the destructor releases exactly what was taken even if
    // `locking` changes in between.
    recursive_wordlock* const taken;
};

// The pointer is checked for looking like an object before its header is read, so an atom with a
// null or stale type of content answers false instead of being followed for its class name.
bool is_a(const atom& a, const symbol* classname) {
    return a.type == ATYPE_OBJ && looks_like_object(a.value.as_obj) &&
           header_class(a.value.as_obj)->name == classname;
}

bool is_atomarray(const atom& a) {
    return is_a(a, common_sym(atomarray));
}

// Frees what an entry owned. Atoms that aren't objects, null pointers and values with a `kept`
// flag are left alone; plain memory goes back to sysmem, and the rest is freed as an object.
void free_value(const atom& value, uint64_t flags) {
    if (value.type != ATYPE_OBJ || !value.value.as_obj || flags & kept)
        return;
    if (flags & KFLAG_MEMORY)
        sysmem_freeptr(value.value.as_obj);
    else
        object_free(value.value.as_obj);
}

// A string object becomes the symbol of its text, for good. It is freed by whoever owned it.
__attribute__((noinline)) void convert_object(atom& a, bool owned) {
    if (!is_a(a, common_sym(string)))
        return;
    _string* const string = (_string*)a.value.as_obj;
    // The symbol is made from the text before the string is freed, because the text lives in the
    // string. A string without text becomes the empty symbol.
    atom_setsym(&a, gensym(string->text ? string->text : ""));
    if (owned)
        object_free(string);
}

// Keeps the common case, an atom that is no object, free of a call.
inline void convert(atom& a, bool owned) {
    if (a.type == ATYPE_OBJ)
        convert_object(a, owned);
}

// Finds the entry and, when converting, changes the stored value itself. The string is freed along
// the way if the entry owned it, so pointers to its text obtained earlier end here. Needs the lock
// unless the dictionary is read-only.
inline entrybody* lookup(_dictionary* d, symbol* key, bool converting) {
    entrybody* const entry = body(d)->find(key);
    if (entry && converting)
        convert(entry->value, !(entry->flags & kept));
    return entry;
}

// The entry's own atoms: those of its atom array, or its only one.
void entry_atoms(_dictionary_entry* entry, bool converting, long* argc, atom** argv) {
    // The value itself may be a string; the loop below deals with strings inside an atom array,
    // whose ownership depends on the array's flag and not on the entry's.
    if (converting)
        convert(entry->value, !(entry->flags & kept));
    // A single value is handed out as a list of one that points into the entry. In both cases the
    // caller gets the stored atoms and no copy, so they last only as long as the entry keeps this
    // value.
    if (!is_atomarray(entry->value)) {
        *argc = 1;
        *argv = &entry->value;
        return;
    }
    _atomarray* const array = (_atomarray*)entry->value.value.as_obj;
    atomarray_getatoms(array, argc, argv);
    for (long i = 0; converting && i < *argc; ++i)
        convert((*argv)[i], array->flags & ATOMARRAY_FLAG_FREECHILDREN);
}

// Runs `use` on the key's entry under the lock. KERR_GENERIC when there is none.
template <class Use>
__attribute__((always_inline)) inline long read(_dictionary* d, symbol* key, bool converting,
                                                Use use) {
    // Lets the getters built on this be called with a null dictionary: they fail like for a
    // missing key.
    if (!d)
        return KERR_GENERIC;
    // Chosen once, so that locking and unlocking agree even if `locking` changes while `use` runs.
    recursive_wordlock* const lock = d->locking ? &body(d)->lock : nullptr;
    if (lock)
        lock->lock();
    entrybody* const entry = lookup(d, key, converting);
    // What `use` returns becomes the result, so a getter can still refuse a value of the wrong
    // type after the key was found.
    const long result = entry ? use(entry) : (long)KERR_GENERIC;
    if (lock)
        lock->unlock();
    return result;
}

// Given to list_empty as well as called directly. dictionary_entry_free releases the value if the
// entry owns it, and then the entry's memory goes.
void entry_dispose(void* entry) {
    light_free((entrybody*)entry, dictionary_entry_free);
}

// The order list owns the entries.
long store_in_table(_hashtab* table, entrybody* entry) {
    return hashtab_storeflags(table, entry->key, entry, KFLAG_REF);
}

// Called through the table's `fill` when its slots are needed. It walks the order list, so keys go
// in by age, and it takes the lock of the owner, which therefore has to be the dictionary whose
// list is meant.
void table_fill(tablebody* table) {
    dictbody* const d = (dictbody*)table->owner;
    dicthold hold(d);
    // Another thread may have filled the table while this one waited for the lock; filling it
    // twice would be wasted.
    if (table->slots || !hashtab_makeslots(table))
        return;
    const uint64_t flags = table->flags;
    table->flags |= KFLAG_SILENT; // the keys aren't new
    for (linklistelem* e = d->order->head; e; e = e->next)
        if (e->thing)
            store_in_table(table, (entrybody*)e->thing);
    // Puts back the flags as they were, so a table that was silent before stays silent.
    table->flags = flags;
}

// Both containers are tried even if the first fails. What did get made stays in the dictionary,
// and dictionary_free cleans it up.
bool make_containers(_dictionary* d, long slotcount, bool readonly) {
    d->order = listbody_new(readonly);
    d->table = hashtab_new_unfilled(slotcount, table_fill, d);
    if (d->table)
        d->table->readonly = readonly;
    return d->order && d->table;
}

// Adds an entry to the index and the order list, but not to the table. The caller holds the lock
// and has made sure that the key isn't there yet.
long store_new(dictbody* d, symbol* key, const atom& value, uint64_t flags) {
    entrybody* const entry = light_new<entrybody>(s_entry_class);
    linklistelem* const e = entry ? elem_new(entry) : nullptr;
    // Either allocation may have failed. Nothing is linked anywhere at this point, so the raw
    // memory can go without running dictionary_entry_free, which would release the caller's value.
    if (!e) {
        sysmem_freeptr(entry);
        return KERR_GENERIC;
    }
    entry->key = key;
    entry->value = value;
    entry->flags = flags;
    // Has to be set before the entry can be found, since unlink relies on it.
    entry->place = e;
    // The index comes first because it can fail. Linking into the list is the last step and needs
    // no undoing.
    if (!d->index.add(entry, false)) {
        elem_free(e);
        sysmem_freeptr(entry);
        return KERR_GENERIC;
    }
    listhold hold(d->order, listhold::writing);
    elem_link(d->order, e, nullptr);
    return KERR_NONE;
}

// Out of the index and the order.
void unlink(dictbody* d, entrybody* entry) {
    d->index.remove(entry);
    listhold order(d->order, listhold::writing);
    bool gone;
    // The remembered element is checked against the entry before it is removed. If no element
    // holds the entry, the list is left as it is.
    if (linklistelem* const e = elem_holding(d->order, entry->place, entry))
        elem_remove(d->order, e, &gone);
}

// After a failure the value still belongs to the caller.
long store(_dictionary* dictionary, symbol* key, const atom& value, uint64_t flags) {
    dictbody* const d = body(dictionary);
    // Stays empty unless a different value is replaced, and free_value ignores it then.
    atom old = {};
    uint64_t oldflags = 0;
    bool notifying;
    {
        dicthold hold(d);
        // Asked for before a new entry is added. If this fills the table, the older keys go in
        // silently, and the new key isn't in the list yet; it follows through store_in_table and
        // can be announced like any other.
        tablebody* const table = d->real_table();
        if (entrybody* const entry = d->find(key)) {
            // What the key holds already isn't freed by storing it again.
            if (entry->value.type != value.type || value.type != ATYPE_OBJ ||
                entry->value.value.as_obj != value.value.as_obj) {
                old = entry->value;
                oldflags = entry->flags;
            }
            // The entry stays and only its content changes, so a key keeps its place in the order
            // and the table's pointer to the entry remains right.
            entry->value = value;
            entry->flags = flags;
            // Decided under the lock, while key flags and table belong together, but sent after
            // it. Either the key or the table as a whole can be marked silent.
            notifying = table && table->ob.inlets &&
                        !((hashtab_getkeyflags(table, key) | table->flags) & KFLAG_SILENT);
        } else {
            // The index and the list are unchanged after this failure.
            if (store_new(d, key, value, flags))
                return KERR_GENERIC;
            // An unfilled table needs nothing now: table_fill will find the entry in the order
            // list.
            entrybody* const added = table ? d->find(key) : nullptr;
            const long result = added ? store_in_table(table, added) : (long)KERR_NONE;
            if (result) {
                // Takes back what store_new did, so that the key is either in all places or in
                // none.
                unlink(d, added);
                // With a number in place of the value, disposing of the entry can't free the
                // caller's object.
                atom_setlong(&added->value, 0);
                entry_dispose(added);
            }
            return result;
        }
    }
    // Freed with the lock released, because freeing an object runs its own code, which may take
    // other locks or come back to this dictionary.
    free_value(old, oldflags);
    if (notifying)
        object_notify(d->table, gensym("hashtab_entry_new"), key);
    return KERR_NONE;
}

// Shared by deleting and chucking. With `releasing`, the value goes with the entry if the entry
// owns it; without, the object stays alive for the caller.
long remove(_dictionary* dictionary, symbol* key, bool releasing) {
    if (!dictionary)
        return KERR_GENERIC;
    dictbody* const d = body(dictionary);
    entrybody* entry;
    {
        dicthold hold(d);
        entry = d->find(key);
        if (!entry)
            return KERR_GENERIC;
        if (tablebody* const table = d->real_table()) {
            // The table goes first, while the entry still exists, since its clients may look at
            // the entry when they hear of the removal.
            hashtab_chuckkey(table, key);
            // Clients can run during the call above and remove or replace the key through the
            // recursive lock. The entry is compared by address, so it isn't unlinked and freed a
            // second time.
            if (d->find(key) != entry)
                return KERR_NONE; // a client of the table was faster
        }
        unlink(d, entry);
    }
    // The number overwrites the object pointer, so entry_dispose finds nothing to free.
    if (!releasing)
        atom_setlong(&entry->value, 0);
    entry_dispose(entry);
    return KERR_NONE;
}

long append_object(_dictionary* d, symbol* key, void* value, long flags) {
    atom a = {};
    atom_setobj(&a, value);
    return dictionary_appendatom_flags(d, key, &a, flags);
}

// Refuses an object of another class before anything is stored, so the caller keeps it.
long append_object_of_class(_dictionary* d, symbol* key, void* value, const symbol* classname) {
    atom a = {};
    atom_setobj(&a, value);
    if (!is_a(a, classname))
        return KERR_GENERIC;
    return dictionary_appendatom_flags(d, key, &a, KFLAG_OBJ);
}

// Writes the default when the getter failed.
template <class T> long or_default(long result, T* value, T def) {
    if (result && value)
        *value = def;
    return result;
}

} // namespace

// Runs on the first dictionary or entry made; later calls return at once. store_new uses the entry
// class without calling this, since a dictionary can't exist before it has run.
void dictionary_initclass() {
    if (s_dictionary_class)
        return;
    // Registered with the size of dictbody and not of the public layout, or object_alloc would
    // reserve too little for lock and index.
    zubclass* const c = s_dictionary_class =
        class_new("dictionary", (method)dictionary_new_hashsize, (method)dictionary_free,
                  sizeof(dictbody), nullptr, ATYPE_CANT, 0);
    zubclass* const entry = s_entry_class =
        class_new("dictionary_entry", (method)dictionary_entry_new, (method)dictionary_entry_free,
                  sizeof(entrybody), nullptr, ATYPE_CANT, 0);
    if (!c || !entry)
        return;
    class_addmessages(c, {
                             {"appendlong", (method)dictionary_appendlong},
                             {"appendfloat", (method)dictionary_appendfloat},
                             {"appendsym", (method)dictionary_appendsym},
                             {"appendatom", (method)dictionary_appendatom},
                             {"appendattribute", (method)dictionary_appendattribute},
                             {"appendatoms", (method)dictionary_appendatoms},
                             {"appendatomarray", (method)dictionary_appendatomarray},
                             {"appenddictionary", (method)dictionary_appenddictionary},
                             {"getlong", (method)dictionary_getlong},
                             {"getfloat", (method)dictionary_getfloat},
                             {"getsym", (method)dictionary_getsym},
                             {"getatom", (method)dictionary_getatom},
                             {"getattribute", (method)dictionary_getattribute},
                             {"getatoms", (method)dictionary_getatoms},
                             {"copyatoms", (method)dictionary_copyatoms},
                             {"getatomarray", (method)dictionary_getatomarray},
                             {"getdictionary", (method)dictionary_getdictionary},
                             {"get_ex", (method)dictionary_get_ex},
                             {"getentrycount", (method)dictionary_getentrycount},
                             {"getkeys", (method)dictionary_getkeys},
                             {"getorderedkeys", (method)dictionary_getkeys_ordered},
                             {"freekeys", (method)dictionary_freekeys},
                             {"deleteentry", (method)dictionary_deleteentry},
                             {"clear", (method)dictionary_clear},
                             {"funall", (method)dictionary_funall},
                             {"object_clone", (method)dictionary_clone},
                             {"newcopy", (method)dictionary_clone},
                             {"copyunique", (method)dictionary_copyunique},
                             {"readonly", (method)dictionary_readonly},
                             {"serializeblob", (method)dictionary_serializeblob},
                             {"deserializeblob", (method)dictionary_deserializeblob},
                         });
    // Entries get a class of their own, so they can be sent messages when funall or the table
    // hands them out.
    class_addmessages(entry, {
                                 {"getkey", (method)dictionary_entry_getkey},
                                 {"getvalue", (method)dictionary_entry_getvalue},
                                 {"getvalues", (method)dictionary_entry_getvalues},
                             });
    class_register(common_sym(nobox), c);
    class_register(common_sym(nobox), entry);
}

_dictionary* dictionary_new(void) {
    return dictionary_new_hashsize(0);
}

_dictionary* dictionary_new_hashsize(long slotcount) {
    dictionary_initclass();
    dictbody* const d = (dictbody*)object_alloc(s_dictionary_class); // zeroed
    if (!d)
        return nullptr;
    // Makes the lock reachable through the public layout for code that locks by `mutex`.
    d->mutex = &d->lock;
    // The index needs its first block before anything is stored; dictionary_clear gives it the
    // same block again.
    d->index.use(&d->first);
    d->locking = 1;
    if (!make_containers(d, slotcount, false)) {
        // dictionary_free copes with a half-made dictionary: it tests both containers for null.
        freeobject(d);
        return nullptr;
    }
    return d;
}

// Empties the dictionary first, while index, table and list still work together, and then takes
// them apart. The memory of the dictionary itself isn't freed here, so the lock can still be
// released at the end.
void dictionary_free(_dictionary* d) {
    dicthold hold(d);
    // dictionary_clear needs the list, which is missing if creation failed halfway.
    if (d->order)
        dictionary_clear(d);
    body(d)->index.drop();
    if (d->table) {
        ((tablebody*)d->table)->fill = nullptr; // somebody else may keep the table
        light_free((tablebody*)d->table, hashtab_free);
    }
    if (d->order)
        listbody_free((listbody*)d->order);
    d->table = nullptr;
    d->order = nullptr;
}

// Table and index let go of the entries before the list disposes of them, so nobody can look up an
// entry that is already freed. The dictionary can be used again afterwards.
long dictionary_clear(_dictionary* d) {
    if (!d)
        return KERR_GENERIC;
    dicthold hold(d);
    if (d->table)
        hashtab_unfill((tablebody*)d->table);
    body(d)->index.drop(&body(d)->first);
    list_empty((listbody*)d->order, entry_dispose); // walks over it may be under way
    return KERR_NONE;
}

// Read-only also means no locking: from here on dicthold and read take no lock. Switch it while no
// other thread is working with the dictionary.
long dictionary_readonly(_dictionary* d, long readonly) {
    if (!d)
        return KERR_GENERIC;
    hashtab_readonly(d->table, readonly);
    linklist_readonly(d->order, readonly);
    d->locking = !readonly;
    return KERR_NONE;
}

// Keeps other threads out over several calls, for example while atoms from dictionary_getatoms are
// in use. It takes the lock whatever `locking` says, and the same thread has to release it once
// for every time it took it.
void dictionary_transaction_lock(_dictionary* d) {
    if (d)
        body(d)->lock.lock();
}

void dictionary_transaction_unlock(_dictionary* d) {
    if (d)
        body(d)->lock.unlock();
}

// Swaps the contents while both dictionaries keep their address, lock and `locking`. The owners
// are set again afterwards because table_fill walks the owner's list. No lock is taken here, and
// neither table may be null.
void dictionary_exchange(_dictionary* a, _dictionary* b) {
    dictbody* const x = body(a);
    dictbody* const y = body(b);
    std::swap(x->table, y->table);
    std::swap(x->order, y->order);
    keyindex::exchange(x->index, x->first, y->index, y->first);
    ((tablebody*)x->table)->owner = x;
    ((tablebody*)y->table)->owner = y;
}

long dictionary_getslotcount(_dictionary* d) {
    return d->table->slotcount;
}

// Has an effect only while the table is unfilled, since its keys are spread by this number. The
// count is made odd: 100 becomes 101, and 101 stays. Zero and negative counts are ignored.
void dictionary_setslotcount(_dictionary* d, long slotcount) {
    if (!d->table->slots && slotcount > 0)
        d->table->slotcount = slotcount | 1;
}

// Storing.

long dictionary_appendatom_flags(_dictionary* d, symbol* key, atom* value, long flags) {
    if (!d || !value)
        return KERR_GENERIC;
    atom stored = *value;
    void* clone = nullptr;
    // Cloning is asked for by exactly this flag, not by a combination with others. Numbers and
    // symbols need no clone and are stored as they are.
    if (flags == KFLAG_CLONE && stored.type == ATYPE_OBJ && stored.value.as_obj) {
        if ((clone = object_clone(stored.value.as_obj))) {
            stored.value.as_obj = clone;
        } else {
            cpost("dictionary_appendatom_flags: non-clonable object; class is %s",
                  object_classname(stored.value.as_obj)->name);
            // An object that can't be cloned is stored by reference, so it stays the caller's and
            // the entry won't free it.
            flags = KFLAG_REF;
        }
    }
    const long result = store(d, key, stored, flags);
    // The caller never sees the clone, so it has to go here if it wasn't stored.
    if (result && clone)
        object_free(clone);
    return result;
}

long dictionary_appendatom(_dictionary* d, symbol* key, atom* value) {
    return dictionary_appendatom_flags(d, key, value, KFLAG_OBJ);
}

long dictionary_appendlong(_dictionary* d, symbol* key, long value) {
    atom a = {};
    atom_setlong(&a, value);
    return dictionary_appendatom(d, key, &a);
}

long dictionary_appendfloat(_dictionary* d, symbol* key, double value) {
    atom a = {};
    atom_setfloat(&a, value);
    return dictionary_appendatom(d, key, &a);
}

long dictionary_appendsym(_dictionary* d, symbol* key, symbol* value) {
    atom a = {};
    atom_setsym(&a, value);
    return dictionary_appendatom(d, key, &a);
}

// Copies the text into a string object that the entry owns. A typed getter such as
// dictionary_getsym later turns it into a symbol; dictionary_getstring reads it in place.
long dictionary_appendstring(_dictionary* d, symbol* key, const char* value) {
    _string* const string = d ? string_new(value) : nullptr;
    if (!string)
        return KERR_GENERIC;
    // A string object without text, although text was given, means that the copy failed. A null
    // value is allowed and stores a string anyway.
    const bool complete = !value || string->text;
    const long result = complete ? append_object(d, key, string, KFLAG_OBJ) : (long)KERR_GENERIC;
    if (result)
        object_free(string);
    return result;
}

long dictionary_appendobject(_dictionary* d, symbol* key, void* value) {
    return append_object(d, key, value, KFLAG_OBJ);
}

long dictionary_appendobject_flags(_dictionary* d, symbol* key, void* value, long flags) {
    return append_object(d, key, value, flags);
}

long dictionary_appendatomarray(_dictionary* d, symbol* key, void* value) {
    return append_object_of_class(d, key, value, common_sym(atomarray));
}

long dictionary_appenddictionary(_dictionary* d, symbol* key, void* value) {
    return append_object_of_class(d, key, value, common_sym(dictionary));
}

long dictionary_appendatoms(_dictionary* d, symbol* key, long argc, atom* argv) {
    return dictionary_appendatoms_flags(d, key, argc, argv, KFLAG_OBJ);
}

// Wraps the atoms in an atom array, which the entry owns whatever the flags say. The flags decide
// whether the array in turn frees the objects in it. A single atom is also stored as an array
// here.
long dictionary_appendatoms_flags(_dictionary* d, symbol* key, long argc, atom* argv, long flags) {
    if (!d)
        return KERR_GENERIC;
    long count = argc;
    atom* atoms = argv;
    bool owning = !(flags & kept);
    if (flags == KFLAG_CLONE) {
        count = 0;
        atoms = nullptr;
        // Having nothing to clone is no failure: zero atoms are stored as an empty array.
        if (cloneatoms(argc, argv, &count, &atoms) && argc > 0)
            return KERR_GENERIC;
        // What can't be cloned still belongs to the caller. An array owns all of its objects or
        // none.
        for (long i = 0; i < count; ++i)
            owning &= atoms[i].type != ATYPE_OBJ || !atoms[i].value.as_obj ||
                      atoms[i].value.as_obj != argv[i].value.as_obj;
    }
    _atomarray* const array = atomarray_new(count, atoms);
    // Without an array nobody owns the clones. Those that differ from the caller's pointer are
    // freed, while objects that couldn't be cloned are the caller's own.
    for (long i = 0; !array && atoms != argv && i < count; ++i)
        if (atoms[i].type == ATYPE_OBJ && atoms[i].value.as_obj != argv[i].value.as_obj)
            object_free(atoms[i].value.as_obj);
    // The array has its own copy of the atoms, so the temporary one can go.
    if (atoms != argv)
        sysmem_freeptr(atoms);
    if (!array)
        return KERR_GENERIC;
    // Once it is stored, another thread may replace and free it.
    if (owning)
        atomarray_flags(array, ATOMARRAY_FLAG_FREECHILDREN);
    const long result = dictionary_appendatomarray(d, key, array);
    if (!result)
        return KERR_NONE;
    // Clones are freed with the array, but objects passed in by the caller must survive a failed
    // call.
    if (flags != KFLAG_CLONE)
        atomarray_flags(array, 0); // the caller keeps what is in it
    object_free(array);
    return result;
}

// Stores the atoms of a binbuf as an atom array. An empty or null binbuf stores nothing and is an
// error.
long dictionary_appendbinbuf(_dictionary* d, symbol* key, void* value) {
    const long count = d && value ? binbuf_countatoms((binbuf*)value) : 0;
    atom* const atoms = count > 0 ? (atom*)sysmem_newptr(count * sizeof(atom)) : nullptr;
    if (!atoms)
        return KERR_GENERIC;
    // The two positions are moved on by binbuf_getatom itself. Reading ends at the count or the
    // first failure, and what was read until then is stored.
    long read = 0, type_position = 0, value_position = 0;
    while (read < count &&
           !binbuf_getatom((binbuf*)value, &type_position, &value_position, &atoms[read]))
        ++read;
    const long result = dictionary_appendatoms(d, key, read, atoms);
    sysmem_freeptr(atoms);
    return result;
}

long dictionary_appendattribute(_dictionary* d, symbol* key, symbol* attrname, void* obj) {
    return dictionary_appendattribute_frozen(d, key, attrname, 0, obj);
}

// Stores an attribute's value under the key, either the present or the frozen one. An attribute
// with no atoms stores nothing and isn't an error unless the getter says so.
long dictionary_appendattribute_frozen(_dictionary* d, symbol* key, symbol* attrname, long frozen,
                                       void* obj) {
    void* const attribute = d && obj ? object_attr_get(obj, attrname) : nullptr;
    if (!attribute)
        return KERR_GENERIC;
    long ac = 0;
    atom* av = nullptr;
    long result = frozen ? object_attr_getvalueof_frozen(obj, attrname, 0, &ac, &av)
                         : object_attr_getvalueof(obj, attrname, &ac, &av);
    if (!result && ac > 0 && av) {
        // An array attribute stays an array even with one element, so that reading it back gives
        // the same kind of value.
        const bool list =
            ac > 1 || object_classname_compare(attribute, gensym("attr_offset_array"));
        // Cloned, because the objects in the value belong to the object asked and the atoms are
        // freed below.
        result = list ? dictionary_appendatoms_flags(d, key, ac, av, KFLAG_CLONE)
                      : dictionary_appendatom_flags(d, key, av, KFLAG_CLONE);
    }
    sysmem_freeptr(av);
    return result;
}

// Reading.

long dictionary_getatom(_dictionary* d, symbol* key, atom* value) {
    return read(d, key, true, [&](entrybody* entry) -> long {
        if (value)
            *value = entry->value;
        return KERR_NONE;
    });
}

// Other types are converted by atom_getlong and count as success; failure means that there is no
// entry.
long dictionary_getlong(_dictionary* d, symbol* key, long* value) {
    return read(d, key, true, [&](entrybody* entry) -> long {
        const atom& a = entry->value;
        *value = a.type == ATYPE_LONG ? a.value.as_long : atom_getlong(&a);
        return KERR_NONE;
    });
}

long dictionary_getfloat(_dictionary* d, symbol* key, double* value) {
    return read(d, key, true, [&](entrybody* entry) -> long {
        const atom& a = entry->value;
        *value = a.type == ATYPE_FLOAT ? a.value.as_float : atom_getfloat(&a);
        return KERR_NONE;
    });
}

// Unlike the number getters, this fails on a value of another type and then writes the empty
// symbol. String objects pass, since they are symbols by the time they get here.
long dictionary_getsym(_dictionary* d, symbol* key, symbol** value) {
    return read(d, key, true, [&](entrybody* entry) -> long {
        const bool found = entry->value.type == ATYPE_SYM;
        *value = found ? entry->value.value.as_sym : ps_;
        return found ? KERR_NONE : KERR_GENERIC;
    });
}

// The text outlives the call: it is a constant, a symbol's name or the text in the string object.
// Numbers and other objects give an empty text.
static const char* text_of(const atom& a) {
    if ((a.type == ATYPE_SYM || a.type == ATYPE_DOLLSYM) && !a.value.as_sym)
        return "";
    static const char* const dollars[] = {"$0", "$1", "$2", "$3", "$4",
                                          "$5", "$6", "$7", "$8", "$9"};
    switch (a.type) {
    case ATYPE_SYM:
        return a.value.as_sym->name;
    case ATYPE_SEMI:
        return ";";
    case ATYPE_COMMA:
        return ",";
    case ATYPE_DOLLAR:
        // Numbers outside of 0 to 9 fall back to the first text: 3 gives $3, 12 gives $0.
        return dollars[a.value.as_long >= 0 && a.value.as_long <= 9 ? a.value.as_long : 0];
    case ATYPE_DOLLSYM:
        // The joined text is made a symbol because the temporary std::string is gone after the
        // return. A symbol foo gives $foo.
        return gensym((std::string("$") + a.value.as_sym->name).c_str())->name;
    }
    if (is_a(a, common_sym(string)))
        if (const char* const text = ((_string*)a.value.as_obj)->text)
            return text;
    return "";
}

// Doesn't convert, so the string object stays in the entry and the pointer into it is good until
// the value is replaced, removed or converted by another getter.
long dictionary_getstring(_dictionary* d, symbol* key, const char** value) {
    return read(d, key, false, [&](entrybody* entry) -> long {
        *value = text_of(entry->value);
        return KERR_NONE;
    });
}

long dictionary_getobject(_dictionary* d, symbol* key, void** value) {
    if (!value)
        return KERR_GENERIC;
    *value = nullptr;
    return read(d, key, true, [&](entrybody* entry) -> long {
        if (entry->value.type != ATYPE_OBJ)
            return KERR_GENERIC;
        *value = entry->value.value.as_obj;
        return KERR_NONE;
    });
}

// The object is written out even if it is no dictionary, so callers have to go by the result and
// not by the pointer.
long dictionary_getdictionary(_dictionary* d, symbol* key, void** value) {
    return read(d, key, true, [&](entrybody* entry) -> long {
        if (entry->value.type != ATYPE_OBJ)
            return KERR_GENERIC;
        if (value)
            *value = entry->value.value.as_obj;
        return is_a(entry->value, common_sym(dictionary)) ? KERR_NONE : KERR_GENERIC;
    });
}

long dictionary_getatomarray(_dictionary* d, symbol* key, void** value) {
    if (dictionary_getobject(d, key, value))
        return KERR_GENERIC;
    return object_classname_compare(*value, common_sym(atomarray)) ? KERR_NONE : KERR_GENERIC;
}

long dictionary_getatoms(_dictionary* d, symbol* key, long* argc, atom** argv) {
    return dictionary_getatoms_ext(d, key, 1, argc, argv);
}

long dictionary_getatoms_ext(_dictionary* d, symbol* key, long convert, long* argc, atom** argv) {
    if (!argc || !argv)
        return KERR_GENERIC;
    // Tells read not to convert, because entry_atoms does that itself, for the value and for the
    // atoms inside an array.
    return read(d, key, false, [&](entrybody* entry) -> long {
        entry_atoms(entry, convert, argc, argv);
        return KERR_NONE;
    });
}

// Whether objects among the key's atoms are freed along with the entry: an atom array answers by
// its own flag, a single value by the entry's flags. A missing key gives 0.
long dictionary_ownsatoms(_dictionary* d, symbol* key) {
    long owns = 0;
    read(d, key, false, [&](entrybody* entry) -> long {
        owns = is_atomarray(entry->value)
                   ? atomarray_getflags((_atomarray*)entry->value.value.as_obj) &
                         ATOMARRAY_FLAG_FREECHILDREN
                   : !(entry->flags & kept);
        return KERR_NONE;
    });
    return owns;
}

// Copies while the lock is held, so the caller's atoms don't depend on what happens to the entry
// later. Objects in them are the same ones as in the entry.
long dictionary_copyatoms(_dictionary* d, symbol* key, long* argc, atom** argv) {
    return read(d, key, false, [&](entrybody* entry) -> long {
        long ac;
        atom* av;
        entry_atoms(entry, true, &ac, &av);
        return copyatoms(ac, av, argc, argv);
    });
}

// Writes a message around a name, which is cut so that everything fits into the caller's 2048
// bytes.
static long path_error(char* errstr, const std::string& before, std::string_view name,
                       const char* after) {
    if (errstr) {
        const std::string whole(name);
        // One byte of the 2048 is for the terminating zero. "no dictionary named " has 20 bytes
        // and ", cannot get value" 18, which leaves 2009 for the name.
        const long room = 2047 - (long)before.size() - (long)strlen(after);
        const std::string cut = (long)whole.size() > room
                                    ? whole.substr(0, whole_characters(whole.c_str(), room))
                                    : whole;
        strcpy(errstr, (before + cut + after).c_str());
    }
    return KERR_GENERIC;
}

static symbol* symbol_of(std::string_view text) {
    return gensym(std::string(text).c_str());
}

// The index in brackets at a name's end, which is cut off; -1 when there is none.
static long cut_index(std::string_view& name, size_t open) {
    if (name.empty() || name.back() != ']' || open == std::string_view::npos)
        return -1;
    const long index = strtol(std::string(name.substr(open + 1)).c_str(), nullptr, 10);
    name = name.substr(0, open);
    return index;
}

// One step down a path. Null after writing what is wrong.
static _dictionary* step_down(_dictionary* d, std::string_view component, char* errstr) {
    std::string_view name = component;
    // Goes by the last bracket, so a[1][2] is index 2 of the name a[1].
    long index = cut_index(name, component.rfind('['));
    if (index < 0) {
        void* next = nullptr;
        // Uses the whole component and not the name, which cut_index may have shortened for a
        // negative index.
        if (!dictionary_getdictionary(d, symbol_of(component), &next))
            return (_dictionary*)next;
        path_error(errstr, "no dictionary named ", component, ", cannot get value");
        return nullptr;
    }
    const std::string number = "index " + std::to_string(index);
    long ac = 0;
    atom* av = nullptr;
    // A missing key leaves the count at 0, so it is reported below as an index out of range.
    dictionary_getatoms(d, symbol_of(name), &ac, &av);
    if (index >= ac)
        path_error(errstr, number + " out of range for dictionary named ", name, "");
    else if (!is_a(av[index], common_sym(dictionary)))
        path_error(errstr, number + " for dictionary named ", name, " is not itself a dictionary");
    else
        return (_dictionary*)av[index].value.as_obj;
    return nullptr;
}

// For a::b[1]::c it goes from `d` to a, then to the second atom of b, and reads c there. With
// `held`, every dictionary stepped into is held before the next lookup in it.
static long get_by_path(HeldPath* held, _dictionary* d, symbol* key, long* argc, atom** argv,
                        char* errstr) {
    if (!d || !key || !argc || !argv)
        return KERR_GENERIC;
    std::string_view path = key->name;
    if (path.find("::") != std::string_view::npos && path.size() > 2047)
        path = path.substr(0, whole_characters(key->name, 2047));
    for (size_t end; (end = path.find("::")) != std::string_view::npos;
         path = path.substr(end + 2)) {
        if (!(d = step_down(d, path.substr(0, end), errstr)))
            return KERR_GENERIC;
        if (held)
            held->hold(d);
    }
    // Here the first bracket counts, unlike in step_down: a[1][2] gives the name a and index 1.
    const long index = cut_index(path, path.find('['));
    dictionary_getatoms(d, symbol_of(path), argc, argv);
    // With an index the list shrinks to one atom. Of three atoms, index 1 gives the second with a
    // count of 1, and index 5 gives null with a count of 0.
    if (index >= 0 && *argc) {
        const bool there = index < *argc;
        *argv = there ? *argv + index : nullptr;
        *argc = there;
    }
    return KERR_NONE;
}

long dictionary_get_ex(_dictionary* d, symbol* key, long* argc, atom** argv, char* errstr) {
    return get_by_path(nullptr, d, key, argc, argv, errstr);
}

long dictionary_get_held(HeldPath& path, _dictionary* d, symbol* key, long* argc, atom** argv,
                         char* errstr) {
    // The dictionary at the start isn't held by the path, so the caller's transaction has to cover
    // it.
    needs_transaction(d);
    return get_by_path(&path, d, key, argc, argv, errstr);
}

// The default is for a missing key or a null dictionary. A value of another type is converted by
// dictionary_getlong and doesn't lead to the default.
long dictionary_getdeflong(_dictionary* d, symbol* key, long* value, long def) {
    return or_default(dictionary_getlong(d, key, value), value, def);
}

long dictionary_getdeffloat(_dictionary* d, symbol* key, double* value, double def) {
    return or_default(dictionary_getfloat(d, key, value), value, def);
}

// Here the default also replaces a value of another type, such as a number, because
// dictionary_getsym fails on it.
long dictionary_getdefsym(_dictionary* d, symbol* key, symbol** value, symbol* def) {
    return or_default(dictionary_getsym(d, key, value), value, def);
}

long dictionary_getdefstring(_dictionary* d, symbol* key, const char** value, const char* def) {
    return or_default(dictionary_getstring(d, key, value), value, def);
}

long dictionary_getdefatom(_dictionary* d, symbol* key, atom* value, atom* def) {
    const long result = dictionary_getatom(d, key, value);
    if (result && value && def)
        *value = *def;
    return result;
}

long dictionary_getdefatoms(_dictionary* d, symbol* key, long* argc, atom** argv, atom* def) {
    return or_default(dictionary_getatoms(d, key, argc, argv), argv, def);
}

long dictionary_copydefatoms(_dictionary* d, symbol* key, long* argc, atom** argv, atom* def) {
    return dictionary_getdefatoms(d, key, argc, argv, def);
}

// read gives zero for a key that exists, hence the negation. Nothing is converted by asking.
long dictionary_hasentry(_dictionary* d, symbol* key) {
    return !read(d, key, false, [](entrybody*) -> long { return KERR_NONE; });
}

static long value_is(_dictionary* d, symbol* key, bool converting, const symbol* classname) {
    return !read(d, key, converting, [&](entrybody* entry) -> long {
        return is_a(entry->value, classname) ? KERR_NONE : KERR_GENERIC;
    });
}

long dictionary_entryisstring(_dictionary* d, symbol* key) {
    // Must not convert: the string would become a symbol before it is tested, and the answer would
    // be no.
    return value_is(d, key, false, common_sym(string));
}

long dictionary_entryisatomarray(_dictionary* d, symbol* key) {
    return value_is(d, key, true, common_sym(atomarray));
}

long dictionary_entryisdictionary(_dictionary* d, symbol* key) {
    return value_is(d, key, true, common_sym(dictionary));
}

// Changes the caller's atom, so pass a copy if the original is stored somewhere.
void atom_marktotext(atom* a) {
    if (atom_ismark(a))
        atom_setsym(a, gensym(text_of(*a)));
}

void attribute_marktotext(void* attribute, atom* a) {
    if (attribute && (symbol*)object_method(attribute, common_sym(gettype)) == common_sym(symbol))
        atom_marktotext(a);
}

// Sets an attribute of the object from the key's atoms. The class's prototype steps in when the
// dictionary is null or lacks the key; with neither, the attribute is left alone.
long dictionary_getattribute(_dictionary* d, symbol* key, symbol* attrname, void* obj) {
    if (!obj)
        return KERR_GENERIC;
    _dictionary* const prototype =
        (_dictionary*)class_extra_lookup(object_class(obj), common_sym(prototype));
    long ac = 0;
    atom* av = nullptr;
    if (dictionary_getatoms(d ? d : prototype, key, &ac, &av) &&
        (!d || dictionary_getatoms(prototype, key, &ac, &av)))
        return KERR_GENERIC;
    atom text;
    if (ac == 1 && atom_ismark(av)) {
        // Works on a copy, because `av` points into the entry, which has to keep its mark.
        text = *av;
        attribute_marktotext(object_attr_get(obj, attrname), &text);
        av = &text;
    }
    return object_attr_setvalueof(obj, attrname, ac, av);
}

// Keys.

long dictionary_getentrycount(_dictionary* d) {
    if (!d)
        return 0;
    dicthold hold(d);
    return body(d)->index.live;
}

// Gives an array that the caller releases with dictionary_freekeys; the symbols in it aren't
// owned. An empty dictionary is a success with a count of 0 and a null array.
long dictionary_getkeys_ordered(_dictionary* d, long* numkeys, symbol*** keys) {
    if (!numkeys || !keys)
        return KERR_GENERIC;
    *numkeys = 0;
    *keys = nullptr;
    if (!d)
        return KERR_GENERIC;
    dicthold hold(d);
    const long count = body(d)->index.live;
    if (!count)
        return KERR_NONE;
    symbol** const array = (symbol**)sysmem_newptr(count * sizeof(symbol*));
    if (!array)
        return KERR_GENERIC;
    long written = 0;
    // Bounded by the count as well, since the array has room for just that many keys.
    for (linklistelem* e = d->order->head; e && written < count; e = e->next)
        if (e->thing)
            array[written++] = ((entrybody*)e->thing)->key;
    *numkeys = written;
    *keys = array;
    return KERR_NONE;
}

long dictionary_getkeys(_dictionary* d, long* numkeys, symbol*** keys) {
    const long result = dictionary_getkeys_ordered(d, numkeys, keys);
    if (result || !*keys)
        return result;
    // Slot by slot, as the table gives them: in each, keys stand in the order in which they came.
    uint64_t slots;
    {
        dicthold hold(d);
        slots = d->table->slotcount;
    }
    // A key's slot is its address modulo the slot count. With 5 slots, addresses 32, 16 and 112
    // belong to slots 2, 1 and 2, so the result is 16, 32, 112. The sort has to be stable to keep
    // 32 before 112.
    std::stable_sort(*keys, *keys + *numkeys, [slots](symbol* a, symbol* b) {
        return (uint64_t)a % slots < (uint64_t)b % slots;
    });
    return KERR_NONE;
}

void dictionary_freekeys(_dictionary*, long, symbol** keys) {
    sysmem_freeptr(keys);
}

symbol* dictionary_getorderedkey(_dictionary* d, long position) {
    if (!d)
        return nullptr;
    dicthold hold(d);
    entrybody* const entry = (entrybody*)linklist_getindex(d->order, position);
    return entry ? entry->key : nullptr;
}

long dictionary_deleteentry(_dictionary* d, symbol* key) {
    return remove(d, key, true);
}

long dictionary_chuckentry(_dictionary* d, symbol* key) {
    return remove(d, key, false);
}

// The lock is held during the whole walk, so other threads wait for `fun`, while `fun` itself may
// call back into the dictionary.
void dictionary_funall(_dictionary* d, method fun, void* arg) {
    if (!d)
        return;
    dicthold hold(d);
    linklist_funall(d->order, fun, arg);
}

// Entries.

_dictionary_entry* dictionary_entry_new(symbol* key, atom* value) {
    dictionary_initclass();
    entrybody* const x = (entrybody*)object_alloc(s_entry_class); // zeroed
    if (!x)
        return nullptr;
    x->key = key;
    if (value)
        x->value = *value;
    return x;
}

void dictionary_entry_free(_dictionary_entry* x) {
    free_value(x->value, x->flags);
}

symbol* dictionary_entry_getkey(_dictionary_entry* x) {
    return x->key;
}

void dictionary_entry_getvalue(_dictionary_entry* x, atom* value) {
    *value = x->value;
}

// Converts strings for good like dictionary_getatoms, and the atoms handed out are the entry's
// own. No lock is taken, as an entry doesn't know its dictionary.
long dictionary_entry_getvalues(_dictionary_entry* x, long* argc, atom** argv) {
    if (!x || !argc || !argv)
        return KERR_GENERIC;
    entry_atoms(x, true, argc, argv);
    return KERR_NONE;
}

// Makes the prototype on first use and leaves it with the class, so later calls return the same
// dictionary. The caller doesn't own it.
_dictionary* dictionary_prototypefromclass(zubclass* c) {
    if (!c)
        return nullptr;
    _dictionary* d = (_dictionary*)class_extra_lookup(c, common_sym(prototype));
    if (d)
        return d;
    d = dictionary_new();
    if (d) {
        // Done before the class can hand it out, so whoever finds it there reads it without
        // locking.
        dictionary_readonly(d, 1);
        class_extra_store(c, common_sym(prototype), d);
    }
    return d;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
