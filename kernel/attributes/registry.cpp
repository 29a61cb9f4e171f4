/*
 * Keeps track of objects by name: a name space has a hash table of names, paired with an index
 * that is read without a lock, and a pointer map leads from an object back to its name. A
 * registration is made by enter, lives as an entry that counts its users, and ends in leave. The
 * entry's refcount changes under the registry mutex and runs beside the retain count in the
 * object's extension record. The mutex is given up around notifications and copies, so state read
 * before such a gap is checked again after it. registry_init has to run before the first name
 * space is made.
 */
#include "kernel/attributes/registry.h"

#include "kernel/attributes/nameindex.h"
#include "kernel/attributes/registry_private.h"
#include "kernel/checks.h"
#include "kernel/containers/hashtab.h"
#include "kernel/object/header.h"
#include "kernel/text/wholechars.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/random.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>

using namespace std::literals;

// Where an object is registered, by the object: for objects whose extension lost the name.
struct reg_object_pmap {
    object header;
    object* registered;
    symbol* name;
    symbol* name_space;
};

static _hashtab* s_namespaces;       // from name space to its table of names, with a NameIndex each
// Both pointers are set once, under the registry lock, when the table already has its index. That
// is why readers can use them without the lock.
static std::atomic<_hashtab*> s_box; // two of these tables, which nearly all lookups want
static std::atomic<_hashtab*> s_nobox;
// The key is the object's address in the guise of a symbol, the value its reg_object_pmap.
static _hashtab* s_pmap;

static zubclass* s_reg_object_class;
static zubclass* s_reg_object_pmap_class;

// Objects that are being freed. There are only a few at a time, so they stand in a short table
// without a lock; more than fit go to the set.
namespace {
struct Freeing {
    std::atomic<void*> few[64] = {};
    std::mutex lock; // guards the set
    // A multiset, because an object that was marked twice needs two removals. The slots behave the
    // same way.
    std::unordered_multiset<void*> more;
    std::atomic<long> more_count = 0;

    // Shifting a 64-bit product by 58 leaves its top six bits, a number from 0 to 63, which is
    // just the range of the slots.
    static size_t home(void* x) { return ((uintptr_t)x * 0x9e3779b97f4a7c15) >> 58; }

    void add(void* x) {
        // Swapping null for x claims a slot in one step, so two threads can't both get it. The
        // search wraps around: from home 62 it tries 62, 63, 0, 1 and so on.
        for (size_t i = 0; i < std::size(few); ++i) {
            void* none = nullptr;
            if (few[(home(x) + i) % std::size(few)].compare_exchange_strong(none, x))
                return;
        }
        std::lock_guard hold(lock);
        try {
            more.insert(x);
            ++more_count;
        } catch (const std::bad_alloc&) {
            // Not being marked only matters when the object is registered again right now.
        }
    }

    void remove(void* x) {
        // An empty slot doesn't end the search. The slot nearer to home may have been taken when x
        // came and left since, so x can stand behind a hole.
        for (size_t i = 0; i < std::size(few); ++i) {
            void* found = x;
            if (few[(home(x) + i) % std::size(few)].compare_exchange_strong(found, nullptr))
                return;
        }
        std::lock_guard hold(lock);
        if (auto place = more.find(x); place != more.end()) {
            more.erase(place);
            --more_count;
        }
    }

    bool contains(void* x) {
        if (std::any_of(std::begin(few), std::end(few), [x](auto& one) { return one == x; }))
            return true;
        // The counter spares the lock in the usual case, when nothing has spilled over into the
        // set.
        if (!more_count)
            return false;
        std::lock_guard hold(lock);
        return more.contains(x);
    }
};

// Unique names that nobody uses any more, the oldest first.
struct UniquePool {
    std::mutex lock; // guards both members
    // The queue decides which name comes back next; the set keeps a name from being queued twice.
    std::deque<symbol*> order;
    std::unordered_set<symbol*> names;
};
} // namespace

// Registered objects that can have no extension. Only the pointer map knows their names.
static std::atomic<long> s_bare;

static long unregister_bare(void* x, bool freeing);

// Never destroyed: objects are freed until the very end of the program.
static Freeing& s_freeing = *new Freeing;
static UniquePool& s_pool = *new UniquePool;
static constexpr size_t s_pool_rest = 10000; // so many names wait before the oldest comes back

// Tests the prefix only. Whether the rest names a registered object is up to
// reg_object_singlesym_split.
static bool is_single(const symbol* name) {
    return !strncmp(name->name, "obj:", 4);
}

long registry_init() {
    if (s_namespaces)
        return KERR_NONE;
    s_pmap = hashtab_new(3499);
    // Set last, and only if the pointer map exists, so a non-null s_namespaces stands for both
    // tables. The test above and the one in object_infree rely on that.
    s_namespaces = s_pmap ? hashtab_new(0) : nullptr;
    return s_namespaces ? KERR_NONE : KERR_GENERIC;
}

// Name spaces

static NameIndex* index_of(_hashtab* names) {
    return (NameIndex*)names->reserved;
}

// Only looks, never makes a table. Until box or nobox has its own pointer, the request falls
// through to the general table like any other; a null or empty name space gives null.
_hashtab* reg_object_namespace_lookup(symbol* name_space) {
    if (name_space == common_sym(nobox))
        if (_hashtab* names = s_nobox.load(std::memory_order_acquire))
            return names;
    if (name_space == common_sym(box))
        if (_hashtab* names = s_box.load(std::memory_order_acquire))
            return names;
    void* names = nullptr;
    if (name_space && name_space != common_sym(empty))
        hashtab_lookup(s_namespaces, name_space, &names);
    return (_hashtab*)names;
}

_hashtab* reg_object_namespace_fromsym(symbol* name_space) {
    if (!name_space || name_space == common_sym(empty))
        return nullptr;
    if (_hashtab* names = reg_object_namespace_lookup(name_space))
        return names;

    RegistryLock hold;
    // Another thread may have made the table between the first look and the lock. Without this
    // second look there would be two tables for one name space, and the names in the first would
    // be lost.
    if (_hashtab* names = reg_object_namespace_lookup(name_space))
        return names;
    long slots = 257;
    if (name_space == common_sym(box) || name_space == common_sym(nobox))
        slots = 10007;
    else if (name_space->name == "vurble"sv || name_space == common_sym(dictionary))
        slots = 1999;
    _hashtab* names = hashtab_new(slots);
    auto* index = new (std::nothrow) NameIndex;
    if (names)
        names->reserved = index; // before others can find the table
    // One branch serves all three failures, since delete accepts a null index. Nothing has been
    // published in s_box or s_nobox at this point.
    if (!names || !index || hashtab_store(s_namespaces, name_space, names)) {
        delete index;
        if (names)
            freeobject(names);
        return nullptr;
    }
    // Comes after the store because the short cut in reg_object_namespace_lookup hands out this
    // pointer at once, without looking at s_namespaces.
    if (name_space == common_sym(box))
        s_box = names;
    else if (name_space == common_sym(nobox))
        s_nobox = names;
    return names;
}

long object_register_getnames(symbol* name_space, long* count, symbol*** names) {
    _hashtab* table = reg_object_namespace_fromsym(name_space);
    return table ? hashtab_getkeys(table, count, names) : (long)KERR_GENERIC;
}

// Takes the name literally: an "obj:" symbol is not unfolded, and a missing name space is not
// made.
reg_object* registry_entry(symbol* name_space, symbol* name) {
    void* entry = nullptr;
    if (_hashtab* names = reg_object_namespace_lookup(name_space))
        hashtab_lookup(names, name, &entry);
    return (reg_object*)entry;
}

// Only a name that finds an object gets a symbol: "foo" in box becomes "obj:box:foo", and an
// unknown name gives null.
symbol* reg_object_singlesym(symbol* name_space, symbol* name) {
    if (!name_space || !name || !object_findregistered(name_space, name))
        return nullptr;
    char text[2048];
    int length = snprintf(text, sizeof text, "obj:%s:%s", name_space->name, name->name);
    // A name that was cut would stand for another object.
    return length < (int)sizeof text ? gensym(text) : nullptr;
}

long reg_object_singlesym_split(symbol* single, symbol** name_space, symbol** name) {
    *name_space = *name = nullptr;
    if (!single || !is_single(single))
        return KERR_GENERIC;
    std::string_view text = single->name + 4;
    // The first colon divides, so a name may contain colons but a name space may not:
    // "obj:box:a:b" gives box and "a:b".
    size_t colon = text.find(':');
    if (colon == text.npos)
        return KERR_GENERIC;
    symbol* found_space = gensym(std::string(text.substr(0, colon)).c_str());
    // This part runs to the end of the symbol's own string and so ends in a null byte already; the
    // name space before it has to be copied first.
    symbol* found_name = gensym(text.data() + colon + 1);
    // Both results stay null until the pair has proved to be registered, so a failure never leaves
    // half an answer.
    if (!found_space || !found_name || !registry_entry(found_space, found_name))
        return KERR_GENERIC;
    *name_space = found_space;
    *name = found_name;
    return KERR_NONE;
}

symbol* registry_plainname(symbol* name_space, symbol* name) {
    if (!name || name == common_sym(empty))
        return nullptr;
    if (!is_single(name))
        return name;
    symbol *found_space, *found_name;
    // A name that merely looks like a single symbol but leads to no object is treated as an
    // ordinary name.
    if (reg_object_singlesym_split(name, &found_space, &found_name))
        return name;
    if (found_space == name_space)
        return found_name;
    error("object_findregistered: looking for single sym registered object %s in namespace:%s, but "
          "found in %s",
          name->name, name_space ? name_space->name : "", found_space->name);
    return nullptr;
}

reg_object* object_findregistered_regob(symbol* name_space, symbol* name) {
    _hashtab* names = reg_object_namespace_fromsym(name_space);
    void* entry = nullptr;
    if (!names || !name || name == common_sym(empty))
        return nullptr;
    if (!hashtab_lookup(names, name, &entry))
        return (reg_object*)entry;
    symbol* inside = registry_plainname(name_space, name);
    // When the name came back unchanged, a second lookup would only repeat the one that just
    // failed.
    return inside && inside != name ? registry_entry(name_space, inside) : nullptr;
}

void* object_findregistered(symbol* name_space, symbol* name) {
    if (_hashtab* names = reg_object_namespace_lookup(name_space); names && name) {
        void* found;
        // find fails when a writer was at work. With the lock held there is no writer, so the
        // second answer counts.
        if (!index_of(names)->find(name, &found)) {
            RegistryLock hold;
            index_of(names)->find(name, &found);
        }
        // Null is not the last word: the index holds plain names only, and the name may be an
        // "obj:" symbol that the slower way below can unfold.
        if (found)
            return found;
    }
    reg_object* entry = object_findregistered_regob(name_space, name);
    return entry ? entry->registered : nullptr;
}

long object_findregisteredbyptr(symbol** name_space, symbol** name, void* x) {
    symbol *found_space = nullptr, *found_name = nullptr;
    // An object without an extension gives KERR_GENERIC here even while it is registered;
    // unregister_bare asks the pointer map for those. The map also helps out when the record says
    // registered but has no name.
    if (mobex* m = object_mobex_get(x)) {
        found_space = m->name_space;
        found_name = m->name;
        if (!found_name && __atomic_load_n(&m->flags, __ATOMIC_RELAXED) & MOBEX_REGISTERED) {
            cpost("warning. registered object doesn't have name set in mobex\n");
            void* record = nullptr;
            if (!hashtab_lookup(s_pmap, (symbol*)x, &record)) {
                found_space = ((reg_object_pmap*)record)->name_space;
                found_name = ((reg_object_pmap*)record)->name;
            }
        }
    }
    // A caller who asks for the name space gets all or nothing: with a name but no name space,
    // both results are null.
    bool found = found_name && (!name_space || found_space);
    if (name_space)
        *name_space = found ? found_space : nullptr;
    if (name)
        *name = found ? found_name : nullptr;
    return found ? KERR_NONE : KERR_GENERIC;
}

// References

static long retain_count(const mobex* m) {
    return __atomic_load_n(&m->retain_count, __ATOMIC_RELAXED);
}

long object_retain(void* x) {
    if (!object_obex_enforce(x))
        return KERR_GENERIC;
    __atomic_add_fetch(&object_mobex_get(x)->retain_count, 1, __ATOMIC_RELAXED);
    return KERR_NONE;
}

long object_release(void* x) {
    freeobject(x);
    return KERR_NONE;
}

long object_release_canfree(void* x) {
    mobex* m = object_mobex_get(x);
    // Without an extension there is no count, so whoever lets go may free the object.
    if (!m)
        return 1;
    const int64_t flags = __atomic_load_n(&m->flags, __ATOMIC_ACQUIRE);
    const bool here = !(flags & MOBEX_GOING);
    // The subtraction returns the old count, so a value below 2 means that this was the last
    // reference. An object marked MOBEX_GOING gets 0 even then, as its freeing is already under
    // way elsewhere.
    if (!(flags & MOBEX_REGISTERED))
        return __atomic_fetch_sub(&m->retain_count, 1, __ATOMIC_ACQ_REL) < 2 && here;
    RegistryLock hold; // both counts change together
    if (__atomic_fetch_sub(&m->retain_count, 1, __ATOMIC_ACQ_REL) < 2)
        return here;
    // With a retain count and a refcount of 2, both end at 1, and the object stays.
    object_decrement_registered(x);
    return 0;
}

long object_decrement_registered(void* x) {
    mobex* m = object_mobex_get(x);
    // object_release_canfree calls this with the lock held, so the lock must allow the same thread
    // to take it twice.
    RegistryLock hold;
    if (!m || !(m->flags & MOBEX_REGISTERED) || !m->registry_entry)
        return KERR_GENERIC;
    reg_object* entry = (reg_object*)m->registry_entry;
    // Stops at 1. That last count belongs to the registration itself, and only object_unregister
    // takes it away, because clients have to be notified then.
    if (entry->refcount > 1)
        --entry->refcount;
    if (g_zub_debug)
        post("decrementing: %s in %p. ref count now %d", entry->name->name, (void*)m->name_space,
             (int)entry->refcount);
    return KERR_NONE;
}

long object_infree(void* x, long freeing) {
    if (!s_namespaces)
        return KERR_GENERIC;
    // A bare object has to lose its name here, however often it was registered, or the tables
    // would go on pointing at freed memory. The counter keeps this cheap while there are no such
    // objects.
    if (freeing && s_bare && !object_obex_get(x))
        unregister_bare(x, true);
    if (freeing)
        s_freeing.add(x);
    else
        s_freeing.remove(x);
    return KERR_NONE;
}

// Unique names

long symbol_is_unique(symbol* name) {
    std::string_view text = name ? name->name : "";
    // The form that symbol_unique prints: "u" and nine digits, such as u042000017. A null name
    // counts as empty and gives 0.
    return text.size() == 10 && text[0] == 'u' &&
           text.find_first_not_of("0123456789", 1) == text.npos;
}

symbol* symbol_unique() {
    {
        std::lock_guard hold(s_pool.lock);
        // A name comes back only when more than 10,000 are waiting, so one that was just given up
        // isn't handed out again at once.
        if (s_pool.order.size() > s_pool_rest) {
            symbol* name = s_pool.order.front();
            s_pool.order.pop_front();
            s_pool.names.erase(name);
            if (g_zub_debug)
                post("symbol_unique: reusing %s", name->name);
            return name;
        }
    }
    static std::atomic<long> serial = 0;
    char text[32];
    // A random part of 42 and a serial of 17 give u042000017. The fixed widths matter, since
    // symbol_is_unique accepts ten characters only.
    snprintf(text, sizeof text, "u%03d%06ld", (int)(rerand() % 1000), ++serial);
    return gensym(text);
}

static void keep_for_reuse(symbol* name) try {
    bool known;
    {
        std::lock_guard hold(s_pool.lock);
        // insert reports false when the name is waiting already; then it must not enter the queue
        // again, or two callers could be given the same name.
        known = !s_pool.names.insert(name).second;
        if (!known)
            s_pool.order.push_back(name);
    }
    if (!g_zub_debug)
        return;
    if (known)
        post("object_unregister: unique sym %s is already in the unique pool", name->name);
    post("object_unregister: slating unique sym %s for reuse", name->name);
} catch (const std::bad_alloc&) {
    // There are enough other names.
}

// Registering

static reg_object* reg_object_new(object* x, symbol* name) {
    reg_object* entry = (reg_object*)object_alloc(s_reg_object_class);
    if (!entry)
        return nullptr;
    entry->name = name;
    entry->registered = x;
    entry->refcount = 1;
    entry->users = 1;
    // The extension record gets its pointer to the entry here, before the name is in any table;
    // enter takes it back if a later step fails. The entry is made for a bare object as well.
    if (mobex* m = object_mobex_get(x))
        m->registry_entry = entry;
    else
        error("reg_object_new: no mobex for %s", object_classname(x)->name);
    return entry;
}

static void reg_object_free(reg_object* entry) {
    if (entry->clients)
        hashtab_chuck(entry->clients);
    sysmem_freeptr(entry->order);
}

static reg_object_pmap* reg_object_pmap_new(object* x, symbol* name, symbol* name_space) {
    reg_object_pmap* record = (reg_object_pmap*)object_alloc(s_reg_object_pmap_class);
    if (record) {
        record->registered = x;
        record->name = name;
        record->name_space = name_space;
    }
    return record;
}

void reg_object_init() {
    s_reg_object_class = class_new("reg_object", (method)reg_object_new, (method)reg_object_free,
                                   sizeof(reg_object), nullptr, ATYPE_CANT, 0);
    class_addattr(s_reg_object_class,
                  attr_offset_new("refcount", common_sym(long),
                                  ATTR_FLAG_USER_NOGET | ATTR_FLAG_USER_NOSET, nullptr, nullptr,
                                  offsetof(reg_object, refcount)));
    class_register(common_sym(nobox), s_reg_object_class);

    s_reg_object_pmap_class = class_new("reg_object_pmap", (method)reg_object_pmap_new, nullptr,
                                        sizeof(reg_object_pmap), nullptr, ATYPE_CANT, 0);
    class_register(common_sym(nobox), s_reg_object_pmap_class);
    subscriptions_init();
}

// Takes the object's name away.
static void leave(void* x, symbol* name_space, symbol* name, reg_object* entry) {
    needs_lock(g_registry_mutex);
    // The clients' server lists must forget x while the entry still exists, because entry->order
    // is read here and the entry is discarded at the end.
    for (long i = 0; i < entry->client_count; ++i)
        object_detach_removeserver(entry->order[i].client, x);
    _hashtab* names = reg_object_namespace_lookup(name_space);
    // enter also calls leave after a registration that failed half way. The index may not have the
    // name then, and remove returns without a change.
    index_of(names)->remove(name);
    hashtab_chuckkey(names, name);
    hashtab_delete(s_pmap, (symbol*)x);
    registry_discard(entry);
}

// Puts the object under a free name.
static bool enter(_hashtab* names, symbol* name_space, symbol* name, object* x) {
    needs_lock(g_registry_mutex);
    reg_object* entry = reg_object_new(x, name);
    if (!entry)
        return false;
    mobex* m = object_mobex_get(x);
    reg_object_pmap* record = reg_object_pmap_new(x, name, name_space);
    // A missing record is only reported when the object has an extension, since that knows the
    // name too. For a bare object it is fatal: nothing else leads from the object to its name.
    if (record && hashtab_store(s_pmap, (symbol*)x, record)) {
        freeobject(record);
        record = nullptr;
    }
    if (!record)
        error("object_register: could not create pointer map object for %s", name->name);
    // The order matters: the index gets the name only after the table has the entry, so an object
    // that is found through the index also has a registration.
    if ((!record && !m) || hashtab_store(names, name, entry) || !index_of(names)->add(name, x)) {
        // The entry is about to be discarded, so the extension record must not keep pointing to
        // it.
        if (m)
            m->registry_entry = nullptr;
        leave(x, name_space, name, entry);
        return false;
    }
    if (m) {
        m->name_space = name_space;
        m->name = name;
        // The flag comes last, with release order. A thread that reads it with acquire, as
        // object_release_canfree does, then also sees the name and the name space.
        __atomic_or_fetch(&m->flags, MOBEX_REGISTERED, __ATOMIC_RELEASE);
    } else {
        ++s_bare;
    }
    return true;
}

// KERR_NONE means that the name is gone or never was there, KERR_GENERIC that other registrations
// remain. While the object is being freed the remaining count is ignored.
static long unregister_bare(void* x, bool freeing) {
    RegistryLock hold;
    void* found = nullptr;
    if (hashtab_lookup(s_pmap, (symbol*)x, &found))
        return KERR_NONE;
    const auto* record = (reg_object_pmap*)found;
    reg_object* entry = registry_entry(record->name_space, record->name);
    if (--entry->refcount > 0 && !freeing)
        return KERR_GENERIC;
    leave(x, record->name_space, record->name, entry);
    --s_bare;
    return KERR_NONE;
}

// False when the object could have an extension, but there is no memory for it.
static bool require_extension(void* x) {
    if (object_obex_enforce(x))
        return true;
    cpost("trying to register object, but no obex pointer\n");
    // A live object of a tiny class is let through without an extension. It is registered as a
    // bare one, known to the pointer map only.
    return header_alive(x) && header_class(x)->tiny;
}

// Callers must go on with the result, which need not be x: it can be a copy, or an object of the
// same class that had the name already. In that last case x is freed unless others still use it.
// Null means that nothing was registered for the caller, and x may be gone then too.
void* object_register(symbol* name_space, symbol* name, void* x) {
    if (!x)
        return nullptr;
    if (!require_extension(x))
        return nullptr;
    // Registering under the empty name means giving up the present name.
    if (name == common_sym(empty)) {
        object_unregister(x);
        return x;
    }
    if (!name)
        name = symbol_unique();
    if (!name_space)
        name_space = common_sym(nobox);
    if (g_zub_debug)
        post("registering: %s in %p", name->name, (void*)name_space);
    if (is_single(name)) {
        error("object_register: trying to register object using single symbol registered object "
              "syntax %s",
              name->name);
        return x;
    }
    _hashtab* names = reg_object_namespace_fromsym(name_space);
    if (!names || s_freeing.contains(x))
        return nullptr;

    // Everything that calls other code (notifications, copies, freeing) happens without the lock.
    // The name is looked up again afterwards.
    RegistryLock hold;
    symbol *old_space, *old_name;
    bool others = false; // somebody else still uses the object under its old name
    if (!object_findregisteredbyptr(&old_space, &old_name, x)) {
        if (old_space != name_space) {
            hold.unlock();
            error("object_register: object already registered in %s, cannot reregister in %s",
                  old_space->name, name_space->name);
            return nullptr;
        }
        // The same name again adds one to both counts, so the object needs one more
        // object_unregister before its name is free.
        if (old_name == name) {
            object_retain(x);
            ++((reg_object*)object_mobex_get(x)->registry_entry)->refcount;
            return x;
        }
        hold.unlock();
        // KERR_GENERIC from object_unregister says that the old name is still in use, so x can't
        // simply be renamed.
        others = object_unregister(x) != KERR_NONE;
        hold.lock();
    }

    // Runs twice at most. The second round follows a copy, because the lock was open meanwhile and
    // another thread may have taken the name.
    for (;;) {
        if (reg_object* entry = registry_entry(name_space, name)) {
            object* holder = entry->registered;
            bool same_class = object_classname(holder) == object_classname(x);
            if (same_class) {
                object_retain(holder);
                ++entry->refcount;
            }
            hold.unlock();
            // holder can be x itself: a bare object isn't recognized by object_findregisteredbyptr
            // above, so registering it again under its name ends up here.
            if (holder != x && !others)
                freeobject(x);
            return same_class ? holder : nullptr;
        }
        if (!others)
            break;
        hold.unlock();
        // The others keep the old object under its old name, and the copy takes the new one.
        x = object_method(x, common_sym(newcopy));
        if (!x || !require_extension(x))
            return nullptr;
        others = false;
        hold.lock();
    }
    if (!enter(names, name_space, name, (object*)x))
        return nullptr;
    // Subscribers are served without the lock, and only once the object can be found by its name.
    hold.unlock();
    serve_subscriptions(name_space, name, x);
    return x;
}

symbol* object_register_unique(symbol* name_space, symbol* name, void* x) {
    if (!name_space || name_space == common_sym(empty) || !name || !x)
        return nullptr;
    symbol* candidate = name;
    std::string_view base = name->name;
    // A number that is there already is replaced, not extended: with "foo[3]" taken, the next
    // candidates are "foo[1]" and "foo[2]". The name as given is tried first.
    base = base.substr(0, base.find('['));
    for (long n = 1; object_findregistered(name_space, candidate); ++n) {
        char number[24], text[256];
        size_t digits = snprintf(number, sizeof number, "[%ld]", n);
        size_t length = base.size();
        // The base is shortened and never the number, which is what makes the candidates differ.
        // With "[12]" at most 251 bytes of the base remain, so that 255 bytes and the null byte
        // fill the buffer.
        if (length > sizeof text - 1 - digits)
            length = whole_characters(base.data(), sizeof text - 1 - digits);
        memcpy(text, base.data(), length);
        memcpy(text + length, number, digits + 1);
        candidate = gensym(text);
        if (!candidate)
            return nullptr;
    }
    object_register(name_space, candidate, x);
    return candidate;
}

long object_unregister(void* x) {
    mobex* m = object_mobex_get(x);
    if (!m)
        return s_bare ? unregister_bare(x, false) : (long)KERR_NONE;

    RegistryLock hold;
    // The flag is tested under the lock, so the entry can't be discarded by another thread while
    // it is in use here.
    reg_object* entry = m->flags & MOBEX_REGISTERED ? (reg_object*)m->registry_entry : nullptr;
    if (!entry) {
        hold.unlock();
        if (retain_count(m) <= 0 && (m->flags & MOBEX_AUTOSTIMULATE))
            object_notify(x, common_sym(free), nullptr);
        return KERR_NONE;
    }
    if (entry->leaving) { // the call that says goodbye finishes the work
        if (entry->refcount > 0) {
            // Both counts go down together, unless the retain count is already the lower one
            // because freeobject dropped its reference first.
            if (retain_count(m) >= entry->refcount)
                __atomic_sub_fetch(&m->retain_count, 1, __ATOMIC_RELAXED);
            --entry->refcount;
        }
        return KERR_GENERIC;
    }
    // freeobject has dropped its reference already. Then a second registration means that somebody
    // found the object by its name just now.
    if (entry->refcount == 1 || retain_count(m) < entry->refcount)
        --entry->refcount;
    else
        object_release_canfree(x);
    if (g_zub_debug)
        post("unregistering: %s in %p. ref count now %d", entry->name->name, (void*)m->name_space,
             (int)entry->refcount);
    // Somebody else still counts on the name. object_register takes this result as the sign that
    // it has to make a copy.
    if (entry->refcount > 0)
        return KERR_GENERIC;

    // The name still finds the object while it says goodbye. Whoever takes a reference meanwhile
    // keeps it registered.
    entry->leaving = true;
    hold.unlock();
    object_notify(x, common_sym(free), nullptr);
    hold.lock();
    entry->leaving = false;
    // A reference taken during the notification has raised the count again. The name then stays,
    // and a later object_unregister starts the farewell anew.
    if (entry->refcount > 0)
        return KERR_GENERIC;

    // Copied now because the record is cleared below, while leave and the pool still need both
    // symbols.
    symbol* name = m->name;
    symbol* name_space = m->name_space;
    __atomic_and_fetch(&m->flags, ~(int64_t)(MOBEX_REGISTERED | MOBEX_HASCLIENTS),
                       __ATOMIC_RELEASE);
    m->registry_entry = nullptr;
    m->name_space = m->name = nullptr;
    leave(x, name_space, name, entry);
    hold.unlock();
    // Only after leave: in the pool any earlier, the name could be handed out while the tables
    // still connect it with this object.
    if (symbol_is_unique(name))
        keep_for_reuse(name);
    return KERR_NONE;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
