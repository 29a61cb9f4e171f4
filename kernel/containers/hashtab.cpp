/*
 * Maps pointer-sized keys to values, with flags that say whether and how a value is freed. The key
 * modulo the number of slots picks a slot, a linked list with its own lock that is made at the
 * first store. A slot that grows long gets an index of its own, while a read-only table has one
 * index over all slots and is read without locks. Lookups pass through with_entry; store and
 * remove change a slot under its lock, then release values and notify clients outside it. A table
 * can also start without slots and be filled at its first use.
 */
#include "kernel/containers/hashtab.h"

#include "kernel/checks.h"
#include "kernel/containers/light.h"
#include "kernel/containers/listbody.h"
#include "kernel/object/class.h"
#include "kernel/object/header.h"
#include "kernel/object/messagerow.h"
#include "zub/obex.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdarg>
#include <cstddef>
#include <functional>
#include <initializer_list>
#include <memory>
#include <new>

zubclass* hashtab_class;
zubclass* hashtab_entry_class;

namespace {

using test = long (*)(void*, void*);

// Values with either flag don't belong to the table, so it doesn't free them. On a list element
// the same flags keep the entry itself alive.
constexpr uint64_t kept = KFLAG_REF | KFLAG_DATA;

// The way back from an entry to its list element, so that removing needs no search through the
// slot.
struct entrybody : _hashtab_entry {
    linklistelem* place; // in the slot's list
};
// The index reads keys through its own entry type, so both must have the key at the same offset.
static_assert(offsetof(_hashtab_entry, key) == offsetof(keyindex_entry, key));

// The class is registered with the size of tablebody, so each table has the larger body behind the
// public part.
tablebody* body(_hashtab* x) {
    return (tablebody*)x;
}

// Without memory for the index, lookups go on through the slots.
void index_all(tablebody* x) {
    x->index.drop();
    if (!x->index.grow(0, false))
        return;
    for (int64_t i = 0; x->slots && i < x->slotcount; ++i)
        if (_linklist* const slot = __atomic_load_n(&x->slots[i], __ATOMIC_ACQUIRE))
            for (linklistelem* e = slot->head; e; e = e->next)
                if (e->thing && !x->index.add(e->thing, false))
                    return x->index.drop();
}

// A table without slots is filled when it is used first.
void fill(_hashtab* x) {
    if (!body(x)->fill)
        return;
    body(x)->fill(body(x));
    // hashtab_readonly leaves a table without slots unindexed, so the index is made up for here.
    if (x->readonly && x->slots)
        index_all(body(x));
}

symbol* s_entry_new;
symbol* s_entry_free;
symbol* s_table_free;

// Only an object with an extension can have clients.
void notify(_hashtab* x, uint64_t entryflags, symbol* message, void* key) {
    if (x->ob.inlets && !((x->flags | entryflags) & KFLAG_SILENT))
        object_notify(x, message, key);
}

// The slot of a key. Constant divisors are multiplications: these are the usual tables.
uint64_t hashtab_slot(const _hashtab* x, const void* key) {
    // As an unsigned number a key can't give a negative slot. With 59 slots, the key 1000 goes to
    // slot 1000 - 16 * 59 = 56.
    const uint64_t number = (uint64_t)key;
    switch (x->slotcount) {
    case 59:
        return number % 59;
    case 101:
        return number % 101;
    default:
        return number % (uint64_t)x->slotcount;
    }
}

// Null means that there is nothing under this key: the table has no slots even after filling, or
// nobody has stored in this slot yet. The acquire pairs with the exchange in slot_made, so a list
// is seen complete.
listbody* slot_of(_hashtab* x, const void* key) {
    if (__builtin_expect(!x->slots, 0)) {
        fill(x);
        if (!x->slots)
            return nullptr;
    }
    return (listbody*)__atomic_load_n(&x->slots[hashtab_slot(x, key)], __ATOMIC_ACQUIRE);
}

listbody* slot_made(_hashtab* x, const void* key) {
    // Called for its side effect: it fills a table that has no slots yet.
    slot_of(x, key);
    if (!x->slots)
        return nullptr;
    _linklist** const place = &x->slots[hashtab_slot(x, key)];
    _linklist* slot = __atomic_load_n(place, __ATOMIC_ACQUIRE);
    if (slot)
        return (listbody*)slot;
    listbody* const made = listbody_new(x->readonly);
    // Two threads may both find the slot empty. Only one exchange succeeds; the other thread finds
    // the winner's list in slot, frees its own and uses that one, so no entry lands in a list that
    // is lost.
    if (made && !__atomic_compare_exchange_n(place, &slot, (_linklist*)made, false,
                                             __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE)) {
        listbody_free(made);
        return (listbody*)slot;
    }
    return made;
}

// From the ninth element on, a search builds an index for the slot.
constexpr long longest_without_index = 8;

// With the slot's lock held, like everything below that takes a slot.
entrybody* entry_find(_hashtab* x, listbody* slot, const void* key) {
    // Where an index is in use its answer counts, even when it is null. The table's index comes
    // before the slot's, and index_of must keep the same order, or changes would go into one and
    // searches into the other.
    if (body(x)->index.table.load(std::memory_order_relaxed))
        return (entrybody*)body(x)->index.find(key);
    if (slot->index.table.load(std::memory_order_relaxed))
        return (entrybody*)slot->index.find(key);
    if (slot->count > longest_without_index && !x->readonly &&
        slot->index.grow(slot->count, false)) {
        // Without memory for an index the slot stays as it is: slower, but right.
        for (linklistelem* e = slot->head; e; e = e->next)
            if (e->thing)
                slot->index.add(e->thing, false);
        return (entrybody*)slot->index.find(key);
    }
    // In list order, so among repeated keys the first one stored is found.
    for (linklistelem* e = slot->head; e; e = e->next) {
        entrybody* entry = (entrybody*)e->thing;
        if (entry && entry->key == key)
            return entry;
    }
    return nullptr;
}

// The index that is in use for a slot's entries, or null.
keyindex* index_of(_hashtab* x, listbody* slot) {
    for (keyindex* index : {&body(x)->index, &slot->index})
        if (index->table.load(std::memory_order_relaxed))
            return index;
    return nullptr;
}

// Adds without looking for the key, which is how repeated keys arise. False means out of memory:
// the slot is unchanged, and the value still belongs to the caller.
bool entry_add(_hashtab* x, listbody* slot, void* key, void* value, uint64_t flags) {
    if (!slot->readonly)
        needs_lock(slot->mutex);
    entrybody* entry = light_new<entrybody>(hashtab_entry_class);
    linklistelem* e = entry ? elem_new(entry) : nullptr;
    if (!e) {
        sysmem_freeptr(entry);
        return false;
    }
    entry->key = key;
    entry->value = value;
    entry->flags = flags;
    entry->parent = x;
    entry->place = e;
    keyindex* const index = index_of(x, slot);
    // Indexed before it is linked, because only this step can still fail. The entry's memory is
    // then freed directly and not through entry_dispose, which would release the caller's value as
    // well.
    if (index && !index->add(entry, index == &body(x)->index)) {
        elem_free(e);
        sysmem_freeptr(entry);
        return false;
    }
    elem_link(slot, e, nullptr);
    return true;
}

void entry_dispose(entrybody* entry) {
    light_free(entry, hashtab_entry_free);
}

// Keeps the memory of a large table's entries until all are released, and gives it back from the
// last address to the first. So the entries of the next table follow each other in memory, however
// the slots mixed them, and the processor fetches them in advance.
class EntriesInOrder {
public:
    // Below 1000 entries, or without memory for the array, nothing is collected and dispose
    // releases each entry at once.
    explicit EntriesInOrder(uint32_t entries)
        : room(entries < few ? 0 : entries),
          waiting(room ? new (std::nothrow) entrybody*[room] : nullptr) {}
    ~EntriesInOrder() {
        // Highest address first. Without an array the count is 0, and nothing happens here.
        std::sort(waiting.get(), waiting.get() + count, std::greater<>());
        for (uint32_t i = 0; i < count; ++i)
            sysmem_freeptr(waiting[i]);
    }
    EntriesInOrder(const EntriesInOrder&) = delete;
    EntriesInOrder& operator=(const EntriesInOrder&) = delete;

    void dispose(entrybody* entry) {
        // Entries with inlets or outlets need the full way of freeing, and so does one that no
        // longer fits into the array.
        if (!waiting || count == room || entry->ob.inlets || entry->ob.outlets)
            return entry_dispose(entry);
        // The value is released right away; only the entry's bare memory waits. Its magic is
        // cleared so that it doesn't pass as a live object until then.
        hashtab_entry_free(entry);
        entry->ob.magic = 0;
        waiting[count++] = entry;
    }

private:
    static constexpr uint32_t few = 1000; // they stay in the processor's caches
    // Must stay declared before waiting, whose initializer reads it: members are initialized in
    // the order of their declaration.
    const uint32_t room;
    uint32_t count = 0;
    const std::unique_ptr<entrybody*[]> waiting;
};

// Takes out the key's first entry, if it is still the one given.
bool entry_remove(_hashtab* x, listbody* slot, void* key, entrybody* entry, bool releasing) {
    linklistelem* e;
    {
        listhold hold(slot, listhold::writing);
        // The caller found the entry before it took this lock. The pointer is only compared until
        // the search finds it again, since the entry may have been freed in between.
        if (entry_find(x, slot, key) != entry)
            return false;
        // With the value gone, disposing of the entry releases nothing. This is the whole
        // difference between deleting a key and chucking it.
        if (!releasing || ((x->flags | entry->flags) & kept))
            entry->value = nullptr;
        e = elem_holding(slot, entry->place, entry);
        if (!e)
            return false;
        // Read now, because the element is gone after elem_remove.
        const bool freed = !(e->flags & kept);
        if (keyindex* const index = index_of(x, slot)) {
            index->remove(entry);
            // If a key was stored twice, its second entry becomes the first and must take over in
            // the index, or lookups would miss it. Searching from here on is enough, as the
            // removed entry was the first with this key.
            linklistelem* other = peek(body(x)->repeated) ? e->next : nullptr;
            while (other && !(other->thing && ((entrybody*)other->thing)->key == key))
                other = other->next;
            if (other)
                index->add(other->thing, true);
        }
        bool gone;
        elem_remove(slot, e, &gone);
        if (!freed)
            return true;
    }
    // Outside the lock, because the value's free function may use this table again.
    entry_dispose(entry);
    return true;
}

// Releases the entries, and their values as the flags say. The list goes, too, unless somebody
// walks over it: then it stays empty.
void slot_free(_hashtab* x, int64_t number, EntriesInOrder& entries) {
    listbody* const slot = (listbody*)x->slots[number];
    if (!slot)
        return;
    const bool walked = linklist_isiterating(slot);
    // Detached before it is emptied: a free function that stores under the same slot number gets a
    // new list, not the one that is about to go.
    if (!walked)
        x->slots[number] = nullptr;
    list_empty(slot, [&](void* entry) { entries.dispose((entrybody*)entry); });
    if (!walked)
        listbody_free(slot);
}

// Without the table's index: free functions may still store something.
void slots_free(_hashtab* x) {
    // The count has to be read before the index is dropped. The entries' memory is given back when
    // this goes out of scope, after all slots are done.
    EntriesInOrder entries(body(x)->index.live);
    body(x)->index.drop();
    for (int64_t i = 0; x->slots && i < x->slotcount; ++i)
        slot_free(x, i, entries);
}

// Frees a value that store has overwritten, by the flags it was stored with together with the
// table's. Memory is freed as such, and anything else only if it looks like an object.
void release_replaced(const _hashtab* x, uint64_t entryflags, void* value) {
    const uint64_t flags = x->flags | entryflags;
    if (flags & kept)
        return;
    if (flags & KFLAG_MEMORY)
        sysmem_freeptr(value);
    else if (looks_like_object(value))
        object_free(value);
}

template <class Use>
__attribute__((noinline)) long with_entry_in_slot(_hashtab* x, const void* key, Use use) {
    listbody* const slot = slot_of(x, key);
    if (!slot)
        return KERR_GENERIC;
    // Read once, so that locking and unlocking agree even if the slot's state changes in between.
    const bool locking = !peek(slot->readonly); // slots have no other kind of lock
    if (locking)
        slot->mutex.lock();
    entrybody* const entry = entry_find(x, slot, key);
    if (entry)
        use(entry);
    if (locking)
        slot->mutex.unlock();
    return entry ? KERR_NONE : KERR_GENERIC;
}

// Runs `use` on the key's first entry with its slot locked.
template <class Use>
__attribute__((always_inline)) inline long with_entry(_hashtab* x, const void* key, Use use) {
    if (!x)
        return KERR_GENERIC;
    // Only a read-only table has this index. The entry is then used without any lock, and a
    // missing key fails here without a look at the slots.
    if (keyindex::block* const cells = body(x)->index.table.load(std::memory_order_acquire)) {
        entrybody* const entry = (entrybody*)keyindex::find(cells, key);
        if (!entry)
            return KERR_GENERIC;
        use(entry);
        return KERR_NONE;
    }
    return with_entry_in_slot(x, key, use);
}

// Fills the table if necessary, then visits the slots that exist, by number. No lock is held: a
// callback that walks the list has to take it.
template <class Call> void each_slot(_hashtab* x, Call call) {
    if (x && !x->slots)
        fill(x);
    if (x && x->slots)
        for (int64_t i = 0; i < x->slotcount; ++i)
            if (_linklist* const slot = __atomic_load_n(&x->slots[i], __ATOMIC_ACQUIRE))
                call(slot);
}

// Stores under the key, replacing the value of its first entry if there is one. A safe store
// neither releases the old value nor changes the entry's flags; an ordinary one does both. On
// failure the new value stays with the caller.
long store(_hashtab* x, void* key, void* val, uint64_t flags, bool safe) {
    if (!x)
        return KERR_GENERIC;
    listbody* const slot = slot_made(x, key);
    if (!slot)
        return KERR_GENERIC;
    void* old = nullptr;
    uint64_t oldflags = 0;
    {
        listhold hold(slot, listhold::writing);
        entrybody* entry = flags & KFLAG_DUPLICATE ? nullptr : entry_find(x, slot, key);
        if (flags & KFLAG_DUPLICATE)
            poke(body(x)->repeated, true);
        // The flag concerns this call only and isn't kept in the entry. The mark set above
        // remains, and makes entry_remove look for another entry with the same key.
        flags &= ~(uint64_t)KFLAG_DUPLICATE;
        if (!entry) {
            if (!entry_add(x, slot, key, val, flags))
                return KERR_GENERIC;
        } else {
            // Storing the same value again must not release it, since the entry goes on using it.
            if (!safe && entry->value != val) {
                old = entry->value;
                oldflags = entry->flags;
            }
            entry->value = val;
            if (safe)
                flags = entry->flags;
            else
                entry->flags = flags;
        }
    }
    // The lock is released by now, so the old value's free function may use the table.
    if (old)
        release_replaced(x, oldflags, old);
    notify(x, flags, s_entry_new, key);
    return KERR_NONE;
}

// Clients are told first, while the key can still be looked up, and the entry is removed
// afterwards. No lock is held while they run, so entry_remove checks again that the key leads to
// the same entry.
long remove(_hashtab* x, void* key, bool releasing) {
    entrybody* entry = nullptr;
    uint64_t flags = 0;
    if (with_entry(x, key, [&](entrybody* found) {
            entry = found;
            flags = found->flags;
        }))
        return KERR_GENERIC;
    notify(x, flags, s_entry_free, key);
    // Clients, or other threads, may have removed the key meanwhile.
    listbody* const slot = slot_of(x, key);
    return slot && entry_remove(x, slot, key, entry, releasing) ? KERR_NONE : KERR_GENERIC;
}

struct call {
    method function;
    void* argument;
};

// The comparison gets the value, not the entry that the list holds.
long test_value(entrybody* entry, call* c) {
    return ((test)c->function)(entry->value, c->argument);
}

long call_object(entrybody* entry, call* c) {
    if (looks_like_object(entry->value))
        ((test)c->function)(entry->value, c->argument);
    return 0;
}

struct message {
    symbol* selector;
    void* arguments[7];
};

// Passes a message on to the entry's value, unless the flags of the entry or its table mark it as
// data or plain memory. A value that is only referenced still gets it.
void hashtab_entry_forward(_hashtab_entry* x, symbol* s, void* p1, void* p2, void* p3, void* p4,
                           void* p5, void* p6, void* p7) {
    const uint64_t flags = x->flags | (x->parent ? x->parent->flags : 0);
    if (!(flags & (KFLAG_DATA | KFLAG_MEMORY)) && looks_like_object(x->value))
        object_method_imp(x->value, s, p1, p2, p3, p4, p5, p6, p7, nullptr);
}

void hashtab_entry_objfun(_hashtab_entry* x, method fun, void* arg) {
    call c{fun, arg};
    call_object((entrybody*)x, &c);
}

long forward(_hashtab_entry* entry, message* m) {
    void** const a = m->arguments;
    hashtab_entry_forward(entry, m->selector, a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
    return 0;
}

// Appends to the given list, or makes one. An empty table returns what was passed in, so null
// stays null. What is collected still belongs to the table.
template <class Pick> _linklist* collect(_hashtab* x, _linklist* list, Pick pick) {
    if (!hashtab_getsize(x))
        return list;
    if (!list && !(list = linklist_new()))
        return nullptr;
    each_slot(x, [&](_linklist* slot) {
        listhold hold(slot, listhold::reading);
        for (linklistelem* e = slot->head; e; e = e->next)
            if (e->thing)
                linklist_append(list, pick((_hashtab_entry*)e->thing));
    });
    return list;
}

} // namespace

void hashtab_initclass() {
    if (hashtab_class)
        return;
    // Both classes are known before their methods are added: adding one makes tables.
    hashtab_class = class_new("hashtab", (method)hashtab_new, (method)hashtab_free,
                              sizeof(tablebody), nullptr, ATYPE_CANT, 0);
    hashtab_entry_class =
        class_new("hashtab_entry", (method)hashtab_entry_new, (method)hashtab_entry_free,
                  sizeof(entrybody), nullptr, ATYPE_CANT, 0);
    if (!hashtab_class || !hashtab_entry_class)
        return;
    // Memory of these classes can't be relied on to be zero, hence start and hashtab_entry_new set
    // each field themselves.
    hashtab_class->flags |= CLASS_FLAG_NOZERO;
    hashtab_entry_class->flags |= CLASS_FLAG_NOZERO;
    s_entry_new = gensym("hashtab_entry_new");
    s_entry_free = gensym("hashtab_entry_free");
    s_table_free = gensym("hashtab_free");

    class_addmessages(hashtab_class, {
                                         {"class_hashtab", (method)method_true},
                                         {"store", (method)hashtab_store},
                                         {"lookup", (method)hashtab_lookup},
                                         {"delete", (method)hashtab_delete},
                                         {"clear", (method)hashtab_clear},
                                         {"chuckkey", (method)hashtab_chuckkey},
                                         {"chuck", (method)hashtab_chuck},
                                         {"getsize", (method)hashtab_getsize},
                                         {"print", (method)hashtab_print},
                                         {"findfirst", (method)hashtab_findfirst},
                                         {"methodall", (method)hashtab_methodall_imp},
                                         {"funall", (method)hashtab_funall},
                                         {"funall_sorted", (method)hashtab_funall_sorted},
                                         {"objfunall", (method)hashtab_objfunall},
                                         {"getkeys", (method)hashtab_getkeys},
                                         {"readonly", (method)hashtab_readonly},
                                         {"flags", (method)hashtab_flags},
                                         {"getflags", (method)hashtab_getflags},
                                         {"storeflags", (method)hashtab_storeflags},
                                         {"lookupflags", (method)hashtab_lookupflags},
                                         {"lookupentry", (method)hashtab_lookupentry},
                                         {"keyflags", (method)hashtab_keyflags},
                                         {"getkeyflags", (method)hashtab_getkeyflags},
                                         {"tolinklist", (method)hashtab_tolinklist},
                                     });
    class_addmethod(hashtab_entry_class, (method)hashtab_entry_forward, "forward", ATYPE_CANT, 0);
    class_addmethod(hashtab_entry_class, (method)hashtab_entry_objfun, "objfun", ATYPE_CANT, 0);
}

static void start(tablebody* x, long slotcount) {
    // Zero or less means 59; other counts are made odd, so 100 becomes 101. Keys are often aligned
    // addresses: multiples of 16 would reach only 4 of 64 slots, but all of 65.
    x->slotcount = slotcount <= 0 ? 59 : slotcount | 1;
    x->slots = nullptr;
    x->readonly = 0;
    x->flags = 0;
    x->reserved = nullptr;
    x->fill = nullptr;
    x->owner = nullptr;
    // Constructed in place, because the table's memory comes without running constructors.
    new (&x->index) keyindex{};
    x->repeated = false;
}

bool hashtab_makeslots(_hashtab* x) {
    // The comparison keeps the multiplication from overflowing. The array is cleared because a
    // null slot means that its list isn't made yet.
    if (!x->slots && (uint64_t)x->slotcount < SIZE_MAX / sizeof(_linklist*))
        x->slots = (_linklist**)sysmem_newptrclear(x->slotcount * sizeof(_linklist*));
    return x->slots != nullptr;
}

_hashtab* hashtab_new(long slotcount) {
    hashtab_initclass();
    tablebody* x = (tablebody*)object_alloc(hashtab_class);
    if (!x)
        return nullptr;
    start(x, slotcount);
    if (!hashtab_makeslots(x)) {
        freeobject(x);
        return nullptr;
    }
    return x;
}

// The table gets no slots here. The first use calls fill, which is to make them with
// hashtab_makeslots and store the content; as long as there are none, each further use calls it
// again.
tablebody* hashtab_new_unfilled(long slotcount, void (*fill)(tablebody*), void* owner) {
    hashtab_initclass();
    tablebody* x = light_new<tablebody>(hashtab_class);
    if (!x)
        return nullptr;
    start(x, slotcount);
    x->fill = fill;
    x->owner = owner;
    return x;
}

// Returns a table to its state before filling. The fill function stays set, so the next use fills
// it again. Clearing comes first and also tells the clients, if the table can have any.
void hashtab_unfill(tablebody* x) {
    if (x->slots || x->ob.inlets)
        hashtab_clear(x);
    for (int64_t i = 0; x->slots && i < x->slotcount; ++i)
        if (x->slots[i])
            return; // somebody walks over it
    sysmem_freeptr(x->slots);
    x->slots = nullptr;
    x->slotcount = 59;
    // Clearing a read-only table makes a new index, which would otherwise answer for the table
    // before it is filled again.
    x->index.drop();
}

void hashtab_free(_hashtab* x) {
    slots_free(x);
    // From here on a use of the table, perhaps by a client that is told below, finds it empty
    // instead of filling it again.
    body(x)->fill = nullptr;
    sysmem_freeptr(x->slots);
    x->slots = nullptr;
    notify(x, 0, s_table_free, nullptr);
}

long hashtab_chuck(_hashtab* x) {
    if (!x)
        return KERR_GENERIC;
    // Values are set to null so that freeing the table releases none of them. A table without
    // slots is passed over, or each_slot would fill it for nothing.
    if (x->slots)
        each_slot(x, [](_linklist* slot) {
            listhold hold(slot, listhold::writing);
            for (linklistelem* e = slot->head; e; e = e->next)
                if (e->thing)
                    ((entrybody*)e->thing)->value = nullptr;
        });
    notify(x, 0, s_table_free, nullptr);
    object_free(x);
    return KERR_GENERIC;
}

long hashtab_clear(_hashtab* x) {
    if (x) {
        slots_free(x);
        // Releasing dropped the index. It is made anew, and takes in whatever free functions have
        // stored meanwhile.
        if (x->readonly && x->slots)
            index_all(body(x));
        notify(x, 0, s_table_free, nullptr);
    }
    return KERR_GENERIC;
}

long hashtab_store(_hashtab* x, symbol* key, void* val) {
    return store(x, key, val, KFLAG_OBJ, false);
}

long hashtab_storeflags(_hashtab* x, symbol* key, void* val, long flags) {
    return store(x, key, val, flags, false);
}

// For values that are still needed elsewhere: the one replaced is not released.
long hashtab_store_safe(_hashtab* x, symbol* key, void* val) {
    return store(x, key, val, KFLAG_OBJ, true);
}

// The number sits in the pointer itself, and KFLAG_DATA keeps it from being taken for an object
// and freed.
long hashtab_storelong(_hashtab* x, symbol* key, long val) {
    return store(x, key, (void*)val, KFLAG_DATA, false);
}

long hashtab_storesym(_hashtab* x, symbol* key, symbol* val) {
    return store(x, key, val, KFLAG_DATA, false);
}

long hashtab_lookup(_hashtab* x, symbol* key, void** val) {
    if (!val)
        return KERR_GENERIC;
    *val = nullptr;
    // Copied while the slot is locked, or straight from a read-only table. The value isn't
    // retained, so it may go as soon as another thread removes the key.
    return with_entry(x, key, [val](entrybody* entry) { *val = entry->value; });
}

// The entry stays the table's own: it is valid until its key is removed or the table is cleared.
long hashtab_lookupentry(_hashtab* x, symbol* key, _hashtab_entry** found) {
    if (!found)
        return KERR_GENERIC;
    *found = nullptr;
    return with_entry(x, key, [found](entrybody* entry) { *found = entry; });
}

// Relies on long being as wide as a pointer. A missing key gives 0 like a stored 0, and only the
// result tells them apart.
long hashtab_lookuplong(_hashtab* x, symbol* key, long* val) {
    return hashtab_lookup(x, key, (void**)val);
}

long hashtab_lookupsym(_hashtab* x, symbol* key, symbol** val) {
    return hashtab_lookup(x, key, (void**)val);
}

long hashtab_lookupflags(_hashtab* x, symbol* key, void** val, long* flags) {
    if (!val || !flags)
        return KERR_GENERIC;
    *val = nullptr;
    *flags = 0;
    return with_entry(x, key, [&](entrybody* entry) {
        *val = entry->value;
        *flags = entry->flags;
    });
}

long hashtab_delete(_hashtab* x, symbol* key) {
    return remove(x, key, true);
}

long hashtab_chuckkey(_hashtab* x, symbol* key) {
    return remove(x, key, false);
}

// Adds up the slots one after another, so while other threads store it may match no single moment.
// A null table has size 0.
long hashtab_getsize(_hashtab* x) {
    long size = 0;
    each_slot(x, [&](_linklist* slot) { size += linklist_getsize(slot); });
    return size;
}

long hashtab_getkeys(_hashtab* x, long* kc, symbol*** kv) {
    if (!kc || !kv)
        return KERR_GENERIC;
    const long size = hashtab_getsize(x);
    if (!size) {
        *kc = 0;
        *kv = nullptr;
        return KERR_NONE;
    }
    // An array passed in is filled up to *kc keys: with room for 4 and 10 keys in the table, 4 are
    // returned. Otherwise one is allocated, which the caller frees with sysmem_freeptr. An empty
    // table sets both results to zero.
    long room = *kv ? *kc : 0;
    if (room <= 0) {
        room = size;
        *kv = (symbol**)sysmem_newptr(size * sizeof(symbol*));
        if (!*kv) {
            *kc = 0;
            return KERR_OUT_OF_MEMORY;
        }
    }
    long count = 0;
    each_slot(x, [&](_linklist* slot) {
        listhold hold(slot, listhold::reading);
        // The limit matters for a new array, too, since keys may have been added after the size
        // was taken.
        for (linklistelem* e = slot->head; e && count < room; e = e->next)
            if (e->thing)
                (*kv)[count++] = (symbol*)((entrybody*)e->thing)->key;
    });
    *kc = count;
    return KERR_NONE;
}

_linklist* hashtab_tolinklist(_hashtab* x, _linklist* list) {
    return collect(x, list, [](_hashtab_entry* entry) { return entry->value; });
}

_linklist* hashtab_entriestolinklist(_hashtab* x, _linklist* list) {
    return collect(x, list, [](_hashtab_entry* entry) { return (void*)entry; });
}

// The function gets entries, not values; hashtab_objfunall is the one that passes values.
long hashtab_funall(_hashtab* x, method fun, void* arg) {
    each_slot(x, [&](_linklist* slot) { linklist_funall(slot, fun, arg); });
    return 0;
}

long hashtab_funall_sorted(_hashtab* x, method fun, void* arg, method cmpfn) {
    if (_linklist* entries = hashtab_entriestolinklist(x, nullptr)) {
        linklist_sort(entries, cmpfn);
        linklist_funall(entries, fun, arg);
        // Chucked, not freed: the entries in it belong to the table.
        linklist_chuck(entries);
    }
    return 0;
}

long hashtab_objfunall(_hashtab* x, method fun, void* arg) {
    call c{fun, arg};
    return hashtab_funall(x, (method)call_object, &c);
}

long hashtab_findfirst(_hashtab* x, void** o, method cmpfn, void* cmpdata) {
    call c{cmpfn, cmpdata};
    if (o)
        *o = nullptr;
    void* entry = nullptr;
    // The remaining slots are still visited after a match, but no longer searched.
    each_slot(x, [&](_linklist* slot) {
        if (!entry)
            linklist_findfirst(slot, &entry, (method)test_value, &c);
    });
    if (!entry)
        return KERR_GENERIC;
    if (o)
        *o = ((entrybody*)entry)->value;
    return KERR_NONE;
}

// The parentheses would keep a function-like macro of this name from being expanded here. Seven
// pointer-sized arguments are read in any case, so a caller has to pass that many.
long(hashtab_methodall)(_hashtab* x, symbol* s, ...) {
    void* a[7];
    va_list words;
    va_start(words, s);
    for (void*& word : a)
        word = va_arg(words, void*);
    va_end(words);
    return hashtab_methodall_imp(x, s, a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
}

long hashtab_methodall_imp(_hashtab* x, void* s, void* p1, void* p2, void* p3, void* p4, void* p5,
                           void* p6, void* p7) {
    message m{(symbol*)s, {p1, p2, p3, p4, p5, p6, p7}};
    return hashtab_funall(x, (method)forward, &m);
}

void hashtab_print(_hashtab* x) {
    if (!x)
        return;
    long total = 0, used = 0, longest = 0;
    each_slot(x, [&](_linklist* slot) {
        const long size = linklist_getsize(slot);
        // each_slot passes just the list, so its number is searched for in the array.
        const long number = std::find(x->slots, x->slots + x->slotcount, slot) - x->slots;
        post("slot[%d] contains %d entries", (int)number, (int)size);
        ++used;
        total += size;
        longest = std::max(longest, size);
    });
    post("total size is %d entries", (int)total);
    post("using %d out of %d slots", (int)used, (int)x->slotcount);
    post("average entries per non-empty slot is %f", used ? (double)total / used : 0.);
    post("maximum entries in a slot is %d", (int)longest);
}

void hashtab_readonly(_hashtab* x, long readonly) {
    if (!x)
        return;
    // Compared as truth values, so going from 1 to 2 changes nothing. The new state is set before
    // the slots are visited, and slots made from now on start with it. A table without slots needs
    // no more, since filling it sees to the index.
    const bool before = x->readonly;
    x->readonly = readonly;
    if (!x->slots || before == (readonly != 0))
        return;
    each_slot(x, [&](_linklist* slot) {
        linklist_readonly(slot, readonly);
        ((listbody*)slot)->index.drop(); // not kept up to date while the table has one
    });
    if (readonly)
        index_all(body(x));
    else
        body(x)->index.drop();
}

// These count together with each entry's own flags: KFLAG_REF here keeps replaced or deleted
// values from being freed, however they were stored.
void hashtab_flags(_hashtab* x, long flags) {
    if (x)
        x->flags = flags;
}

long hashtab_getflags(_hashtab* x) {
    return x ? x->flags : 0;
}

long hashtab_keyflags(_hashtab* x, symbol* key, long flags) {
    return with_entry(x, key, [&](entrybody* entry) {
        entry->flags = flags;
        // The entry itself stays alive, too, when the key is removed.
        if (flags & kept)
            entry->place->flags = flags;
    });
}

long hashtab_getkeyflags(_hashtab* x, symbol* key) {
    long flags = 0;
    with_entry(x, key, [&](entrybody* entry) { flags = entry->flags; });
    return flags;
}

// An entry outside of any table. Without flags or a parent it owns its value, which is released
// with it if it is an object.
_hashtab_entry* hashtab_entry_new(void* key, void* value) {
    hashtab_initclass();
    entrybody* x = (entrybody*)object_alloc(hashtab_entry_class);
    if (!x)
        return nullptr;
    x->key = key;
    x->value = value;
    x->flags = 0;
    x->parent = nullptr;
    x->place = nullptr;
    return x;
}

void hashtab_entry_free(_hashtab_entry* x) {
    const uint64_t flags = x->flags | (x->parent ? x->parent->flags : 0);
    // Flags and value are read before the fields are cleared, and the value goes last, so its free
    // function never meets an entry that still points to it.
    void* const value = x->value;
    x->key = x->value = nullptr;
    x->parent = nullptr;
    if (flags & KFLAG_MEMORY)
        sysmem_freeptr(value);
    else if (!(flags & kept) && looks_like_object(value))
        freeobject(value);
}

// Makes the entry let go of its value, so that freeing the entry later doesn't release it.
void hashtab_entry_null(_hashtab_entry* x) {
    x->value = nullptr;
}

// Searches a list of table entries, such as hashtab_entriestolinklist makes, and returns the
// position from 0, or -1. Elements without an entry are counted too, so the position is that
// within the list.
long linklist_findfirst_hashkey(_linklist* x, void** entry, void* key) {
    if (entry)
        *entry = nullptr;
    if (!x)
        return -1;
    listhold hold(x, listhold::reading);
    long index = 0;
    for (linklistelem* e = x->head; e; e = e->next, ++index)
        if (e->thing && ((_hashtab_entry*)e->thing)->key == key) {
            if (entry)
                *entry = e->thing;
            return index;
        }
    return -1;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
