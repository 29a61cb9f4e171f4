/*
 * Gives an object a side table for values that its struct has no room for, plus a fixed record
 * reached through the table's reserved field. A first write goes through object_obex_enforce,
 * which makes both; reads go through object_obex_get and cope with their absence. Attributes,
 * methods and the attribute lock of a single object are entries of that table, so they share its
 * storing and lookup. Notifying reads the record's flags to decide whom to tell. When an object
 * goes, object_obex_free_internal must cut its ties to others before the table is freed, because
 * those ties are kept in the record.
 */
#include "kernel/object/obex.h"

#include "kernel/attributes/registry.h"
#include "kernel/containers/hashtab.h"
#include "kernel/containers/light.h"
#include "kernel/containers/wordlock.h"
#include "kernel/object/class.h"
#include "kernel/object/methodcache.h"
#include "zub/commonsyms.h"
#include "zub/inlet.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <cstdarg>
#include <mutex>

zubclass* method_object_class;
static zubclass* container_class;
static zubclass* reference_class;
static zubclass* mutex_class;

// Where the extension lives.

void obex_container_init() {
    // A container is laid out as an inlet, so it can stand in an object's inlets field when the
    // object has no inlets of its own.
    zubclass* c =
        class_new("obex_container", nullptr, (method)inlet_free, sizeof(inlet), nullptr, 0);
    // Being tiny, and given no obex_offset here, a container is refused an extension by
    // object_obex_enforce.
    c->tiny = 1;
    class_register(common_sym(nobox), c);
    container_class = c;
}

inlet* obex_container_new(void* owner) {
    static std::once_flag once;
    // Threads that arrive together wait here until container_class is set, so none of them
    // allocates from a null class.
    std::call_once(once, obex_container_init);
    auto* container = (inlet*)object_alloc(container_class);
    if (container)
        container->owner = (object*)owner;
    return container;
}

_hashtab* object_obex_get(void* x) {
    return header_alive(x) ? obex_of(x) : nullptr;
}

mobex* object_mobex_get(void* x) {
    return obex_record(object_obex_get(x));
}

// The table goes into the object's own field if its class has an offset, else under the inlets; a
// tiny class without an offset has no place for it. Null takes the table off. What was there
// before isn't freed here: that stays with the caller.
long object_obex_set(void* x, _hashtab* obex) {
    zubclass* c = object_class(x);
    if (!c)
        return KERR_GENERIC;
    if (c->obex_offset > 0) {
        publish(*(_hashtab**)((char*)x + c->obex_offset), obex);
        return KERR_NONE;
    }
    return c->tiny ? (long)KERR_GENERIC : object_obex_set_sneaky(x, obex);
}

long object_obex_set_sneaky(void* x, _hashtab* obex) {
    auto* o = (object*)x;
    // Without inlets a container is put in front to carry the table. Clearing needs none, so null
    // on an object without inlets succeeds at once.
    if (!o->inlets) {
        if (!obex)
            return KERR_NONE;
        inlet* container = obex_container_new(x);
        if (!container)
            return KERR_GENERIC;
        publish(o->inlets, container);
    }
    // One table isn't replaced by another, since the old one would be lost with its record.
    // Setting null first makes room.
    if (obex && o->inlets->extensions) {
        error("object_obex_set_sneaky: already existing outlet object %s for %s",
              object_classname(o->inlets->extensions)->name, object_classname(x)->name);
        return KERR_GENERIC;
    }
    publish(o->inlets->extensions, obex);
    return KERR_NONE;
}

// Two threads may be the first to need an object's extension, as when both defer calls to it.
static wordlock s_extending;

// Returns the extension, making it if need be. Null means that the object is dead, that it is tiny
// with no offset, or that memory ran out. The new table and record are built before the lock is
// taken, so the lock covers just the second look and the store.
_hashtab* object_obex_enforce(void* x) {
    _hashtab* obex = object_obex_get(x);
    if (obex || !header_alive(x) || (header_class(x)->tiny && header_class(x)->obex_offset <= 0))
        return obex;
    obex = hashtab_new(7);
    auto* record = obex ? (mobex*)getbytes16(sizeof(mobex)) : nullptr;
    if (!record) {
        if (obex)
            freeobject(obex);
        return nullptr;
    }
    *record = {};
    // Not looked up yet, which differs from null: null is a finished lookup that found no notify
    // method.
    record->notify = (method)MOBEX_NOTIFY_UNKNOWN;
    record->retain_count = 1;
    obex->reserved = record;
    std::unique_lock hold(s_extending);
    // If threads A and B both saw no table, both built one. A stores first; B then finds A's here,
    // frees its own and returns A's, so both write to the same extension.
    _hashtab* const other = object_obex_get(x); // by another thread, meanwhile
    const bool failed = !other && object_obex_set(x, obex);
    hold.unlock();
    if (!other && !failed)
        return obex;
    // Reached when another thread won or when storing failed. The unused record goes with the
    // table, and after a failure other is null, which tells the caller.
    obex_free(obex);
    return other;
}

// Values.

// The record's field for a key, or null for all other keys.
static void** record_field(mobex* record, symbol* key) {
    if (key == common_sym(hash_P))
        return &record->patcher;
    if (key == common_sym(hash_B))
        return &record->box;
    if (key == common_sym(attributes))
        return (void**)&record->attributes;
    if (key == ps_hash_S)
        return &record->scheduler;
    if (key == common_sym(time))
        return &record->time;
    return nullptr;
}

// These keys skip the hashtab, so the flags passed along with them have no effect. The keys
// attributes and time live in both places: storing time writes the hashtab entry and then the
// record's field.
static bool only_in_record(symbol* key) {
    return key == common_sym(hash_P) || key == common_sym(hash_B) || key == ps_hash_S;
}

// The hashtab comes first and the record second. If the hashtab refuses the value, the record must
// not keep a pointer to it.
long object_obex_storeflags(void* x, symbol* key, void* value, long flags) {
    _hashtab* obex = object_obex_enforce(x);
    if (!obex)
        return KERR_GENERIC;
    const long result =
        only_in_record(key) ? (long)KERR_NONE : hashtab_storeflags(obex, key, value, flags);
    if (result)
        return result; // the caller may free what wasn't stored
    if (mobex* record = obex_record(obex))
        if (void** field = record_field(record, key))
            publish(*field, value);
    return KERR_NONE;
}

// Stored as an object, so the table takes it over; after a failure it still belongs to the caller.
// Numbers and symbols go in as plain data instead.
long object_obex_store(void* x, symbol* key, void* value) {
    return object_obex_storeflags(x, key, value, KFLAG_OBJ);
}

long object_obex_storelong(void* x, symbol* key, long value) {
    return object_obex_storeflags(x, key, (void*)value, KFLAG_DATA);
}

long object_obex_storesym(void* x, symbol* key, symbol* value) {
    return object_obex_storeflags(x, key, value, KFLAG_DATA);
}

// The value is cleared first, so callers may ignore the result and test the pointer, as own_table
// and existing_table do. A key with a field in the record succeeds even when the field is null: an
// object without a box gives KERR_NONE and a null value.
long object_obex_lookup(void* x, symbol* key, void** value) {
    if (!value)
        return KERR_GENERIC;
    *value = nullptr;
    _hashtab* obex = object_obex_get(x);
    if (!obex)
        return KERR_GENERIC;
    if (mobex* record = obex_record(obex))
        if (void** field = record_field(record, key)) {
            *value = *field;
            return KERR_NONE;
        }
    return hashtab_lookup(obex, key, value);
}

// The number comes back through the pointer it was stored as, which needs a long as wide as a
// pointer.
long object_obex_lookuplong(void* x, symbol* key, long* value) {
    return object_obex_lookup(x, key, (void**)value);
}

long object_obex_lookupsym(void* x, symbol* key, symbol** value) {
    return object_obex_lookup(x, key, (void**)value);
}

// A value that leaves the table must not stay in the record.
static void forget(_hashtab* obex, symbol* key) {
    if (mobex* record = obex_record(obex))
        if (void** field = record_field(record, key))
            *field = nullptr;
}

// Takes the value out without freeing it, so the caller has to see to it from then on. The
// record's copy is cleared only if the table gave the key up.
long object_obex_chuck(void* x, symbol* key) {
    _hashtab* obex = object_obex_get(x);
    if (!obex)
        return KERR_GENERIC;
    const long result = hashtab_chuckkey(obex, key);
    if (!result)
        forget(obex, key);
    return result;
}

long object_obex_dumpout(void* x, symbol* selector, long count, atom* atoms) {
    void* out = nullptr;
    const long result = object_obex_lookup(x, common_sym(dumpout), &out);
    if (!out)
        return result;
    // The count is passed on as a short: 40000 atoms would arrive as -25536.
    if (count < 0 || count > INT16_MAX) {
        object_error(x, "message too long: %ld atoms", count);
        return KERR_GENERIC;
    }
    return outlet_anything(out, selector, (short)count, atoms);
}

// Freeing.

void object_obex_free(void*) {
}

void obex_free(_hashtab* obex) {
    if (!obex)
        return;
    // References that the table must not free. With a record, patcher and box aren't in the table.
    hashtab_chuckkey(obex, common_sym(dumpout));
    if (void* record = obex->reserved) {
        freebytes16(record, sizeof(mobex));
        obex->reserved = nullptr;
    } else {
        hashtab_chuckkey(obex, common_sym(hash_P));
        hashtab_chuckkey(obex, common_sym(hash_B));
    }
    light_free(obex, hashtab_free);
}

// With one server the record's servers field is that server itself; with more it is a list of
// them. From a count of 3, two rounds detach the first of the list and the last round takes the
// field directly. The loop relies on object_detach_byptr to lower the count.
static void detach_from_servers(void* x, mobex* record) {
    if (g_zub_debug)
        post("warning: object %p was freed but was still attached to %d registered object(s)", x,
             (int)record->server_count);
    while (record->server_count > 0) {
        const int64_t before = record->server_count;
        object_detach_byptr(x, before > 1 ? linklist_getindex((_linklist*)record->servers, 0)
                                          : record->servers);
        if (record->server_count >= before) // it went away without telling
            break;
    }
}

void object_obex_free_internal(void* x) {
    _hashtab* obex = object_obex_get(x);
    if (!obex)
        return;
    // A damaged table is reported and left where it is, since taking it apart would mean following
    // its pointers.
    if (object_isnogood(obex)) {
        cpost("object_obex_free: %lx: bad obex object", (unsigned long)obex);
        return;
    }
    // Unsubscribing and detaching come before obex_free, as they work from the record that it
    // frees.
    mobex* record = obex_record(obex);
    if (record && record->flags & MOBEX_SUBSCRIBED)
        object_unsubscribe_all(x);
    if (record && record->server_count > 0)
        detach_from_servers(x, record);
    obex_free(obex);
    // Later lookups then find no extension rather than the freed one.
    object_obex_set(x, nullptr);
}

void object_obex_quickref(void*, ...) {
    warn("object_obex_quickref obsolete");
}

// Flags.

long object_obex_flags_get(void* x) {
    const mobex* record = object_mobex_get(x);
    return record ? __atomic_load_n(&record->flags, __ATOMIC_RELAXED) : 0;
}

// Makes the extension if it is missing, even to turn a flag off. It fails for objects that can't
// have one.
static long set_flag(void* x, long flag, long on) {
    mobex* record = obex_record(object_obex_enforce(x));
    if (!record)
        return KERR_GENERIC;
    set_mobex_flag(record, flag, on != 0);
    return KERR_NONE;
}

long object_obex_needsschedpurge_set(void* x, long on) {
    return set_flag(x, MOBEX_PURGE_SCHEDULER, on);
}

long object_obex_needsqueuepurge_set(void* x, long on) {
    return set_flag(x, MOBEX_PURGE_QUEUE, on);
}

long object_obex_needsconsolepurge_set(void* x, long on) {
    return set_flag(x, MOBEX_PURGE_CONSOLE, on);
}

// Gives the bit itself, not 1: test it against zero.
long object_obex_needsconsolepurge_get(void* x) {
    return object_obex_flags_get(x) & MOBEX_PURGE_CONSOLE;
}

// Notifying.

method object_obex_notify_get(void* x) {
    // The first answer is kept in the record, and null counts as an answer too. A notify method
    // added later therefore goes unnoticed here while the record holds the earlier one. An object
    // without a record is asked anew at each call.
    mobex* record = object_mobex_get(x);
    if (record && record->notify != (method)MOBEX_NOTIFY_UNKNOWN)
        return record->notify;
    method notify = object_getmethod(x, common_sym(notify));
    if (notify == method_false)
        notify = nullptr;
    if (record)
        record->notify = notify;
    return notify;
}

// Tells the object's own notify method first, then the registry's clients, then its box, which
// goes through the same steps for itself. An object without an extension has no flags set, so
// there is nobody to tell and that is no error.
long object_notify(void* x, symbol* message, void* data) {
    if (!header_alive(x))
        return KERR_GENERIC;
    mobex* record = object_mobex_get(x);
    if (!record)
        return KERR_NONE;
    // Read now: whoever hears the message may free the object.
    const int64_t kind = header_class(x)->flags & (CLASS_FLAG_BOX | CLASS_FLAG_UI);
    // Just for classes with the box flag and without the UI flag. An object that is its own box is
    // left out, or the call at the end would never stop recurring.
    void* box = kind == CLASS_FLAG_BOX && record->box != x ? record->box : nullptr;
    if (__atomic_load_n(&record->flags, __ATOMIC_RELAXED) & MOBEX_AUTOSTIMULATE)
        if (method notify = object_obex_notify_get(x))
            notify(x, record->name, message, x, data);
    // The test for life must stay on the left: the notify method may have freed the object, and
    // its record with it.
    if (header_alive(x) && __atomic_load_n(&record->flags, __ATOMIC_RELAXED) & MOBEX_HASCLIENTS)
        registry_tell(x, message, data);
    if (box)
        object_notify(box, message, data);
    return KERR_NONE;
}

// Attributes and methods of one object.

// One of the extension's tables, made when it is missing.
static _hashtab* own_table(void* x, symbol* key) {
    void* table = nullptr;
    object_obex_lookup(x, key, &table);
    // Each step runs only if the one before left something to do: no table found, a new one made,
    // then stored. A table that couldn't be stored is freed, so the caller gets either one that
    // the object owns or null.
    if (!table && (table = hashtab_new(7)) && object_obex_store(x, key, table)) {
        freeobject(table);
        table = nullptr;
    }
    return (_hashtab*)table;
}

// Makes nothing, so that looking or removing doesn't give an object an extension.
static _hashtab* existing_table(void* x, symbol* key) {
    void* table = nullptr;
    object_obex_lookup(x, key, &table);
    return (_hashtab*)table;
}

// The attribute names itself through its getname method; one without a name is refused. On success
// the object's table owns the attribute, on failure the caller still does. Listeners are told
// after the store, so they can already find it.
long object_addattr(void* x, void* attribute) {
    auto* name = x && attribute ? (symbol*)object_method(attribute, common_sym(getname)) : nullptr;
    if (!name)
        return KERR_INVALID_PTR;
    _hashtab* attributes = own_table(x, common_sym(attributes));
    if (!attributes)
        return KERR_GENERIC;
    if (const long result = hashtab_store(attributes, name, attribute))
        return result;
    object_notify(x, gensym("attr_added"), attribute);
    return KERR_NONE;
}

long object_deleteattr(void* x, symbol* name) {
    if (!x || !name)
        return KERR_INVALID_PTR;
    _hashtab* attributes = object_attributes(x);
    if (!attributes)
        return KERR_GENERIC;
    void* attribute = nullptr;
    // Listeners hear of it while the attribute still exists. A name that isn't there causes no
    // notice and still gives KERR_NONE.
    if (!hashtab_lookup(attributes, name, &attribute)) {
        object_notify(x, gensym("attr_deleted"), attribute);
        if (_hashtab* left = object_attributes(x)) // whoever heard it may have freed the object
            hashtab_delete(left, name);
    }
    return KERR_NONE;
}

// Unlike object_deleteattr, this tells nobody and leaves the attribute to the caller. The result
// is the same whether or not the name was found.
long object_chuckattr(void* x, symbol* name) {
    if (!x || !name)
        return KERR_INVALID_PTR;
    _hashtab* attributes = object_attributes(x);
    if (!attributes)
        return KERR_GENERIC;
    hashtab_chuckkey(attributes, name);
    return KERR_NONE;
}

// Null is allowed and does nothing, which object_addmethod uses when no sticky attributes are
// waiting. The plus sign turns the lambda into a plain function pointer, which can then be cast.
long object_attrhash_apply(void* x, _hashtab* attributes) {
    if (attributes)
        hashtab_objfunall(
            attributes,
            (method) +
                [](void* attribute, void* owner) {
                    // The owner gets a copy, because its table will own what it holds and the
                    // source table keeps the original. A refused copy belongs to nobody else, so
                    // it is freed here.
                    void* const clone = object_clone(attribute);
                    if (object_addattr(owner, clone))
                        object_free(clone);
                    return 0L;
                },
            x);
    return KERR_NONE;
}

// Wraps the function in a method object and files it in the object's own methods table under its
// selector. The sticky attributes are copied onto it before it is filed, so whoever finds it finds
// it complete.
long object_addmethod(void* x, method function, const char* name, ...) {
    zubclass* c = object_class(x);
    if (!c)
        return KERR_INVALID_PTR;
    messlist entry = {gensym(name), function, {}};
    va_list types;
    va_start(types, name);
    read_types(entry, types);
    va_end(types);
    void* added = method_object_new_messlist(&entry);
    if (!added)
        return KERR_GENERIC;
    object_attrhash_apply(added, existing_table(x, common_sym(sticky_method)));
    if (const long result = object_sticky(x, common_sym(methods), entry.selector, added)) {
        object_free(added);
        return result;
    }
    // The flag belongs to the class: from now on object_typedwrapper_get looks into every object
    // of that class first. It goes up only once the method is stored.
    __atomic_fetch_or(&c->flags, CLASS_FLAG_OBJECTMETHODS, __ATOMIC_RELEASE);
    return KERR_NONE;
}

// The two callers differ in what becomes of the method object: hashtab_delete frees it,
// hashtab_chuckkey leaves it to the caller. The selector's bit and the class flag stay set, which
// costs later messages a fruitless look but changes no answer.
static long remove_method(void* x, symbol* selector, long (*remove)(_hashtab*, symbol*)) {
    if (!x || !selector)
        return KERR_INVALID_PTR;
    _hashtab* methods = existing_table(x, common_sym(methods));
    return methods ? remove(methods, selector) : (long)KERR_GENERIC;
}

long object_deletemethod(void* x, symbol* selector) {
    return remove_method(x, selector, hashtab_delete);
}

long object_chuckmethod(void* x, symbol* selector) {
    return remove_method(x, selector, hashtab_chuckkey);
}

// Files the attribute by name in the table for its kind, making the table if needed. If this
// fails, the attribute remains the caller's.
long object_sticky(void* x, symbol* kind, symbol* name, void* attribute) {
    if (!x || !kind || !name || !attribute)
        return KERR_INVALID_PTR;
    if (kind == common_sym(methods))
        note_own_selector(name); // first: the message may be on its way already
    _hashtab* table = own_table(x, kind);
    return table ? hashtab_store(table, name, attribute) : (long)KERR_GENERIC;
}

long object_sticky_clear(void* x, symbol* kind, symbol* name) {
    if (!x || !kind)
        return KERR_INVALID_PTR;
    _hashtab* table = existing_table(x, kind);
    if (!table)
        return KERR_GENERIC;
    // A single name leaves the table in place; null or the symbol all removes the table itself.
    if (name && name != common_sym(all))
        return hashtab_delete(table, name);
    _hashtab* obex = object_obex_get(x);
    // The kind may be attributes, whose table the record points to as well. That pointer has to go
    // before the table is freed.
    forget(obex, kind);
    return hashtab_delete(obex, kind);
}

// The object's own wrapper wins over the class's. It is looked for only if the class flag is up,
// so a wrapper filed with object_sticky alone is passed over until object_addmethod has raised the
// flag for that class.
messlist* object_typedwrapper_get(void* x, symbol* selector) {
    zubclass* c = object_class(x);
    if (c && c->flags & CLASS_FLAG_OBJECTMETHODS) {
        void* entry = nullptr;
        if (_hashtab* wrappers = existing_table(x, common_sym(typedwrapper)))
            hashtab_lookup(wrappers, selector, &entry);
        if (entry)
            return (messlist*)entry;
    }
    return class_typedwrapper_get(c, selector);
}

// Method objects.

void* method_object_new_messlist(messlist* entry) {
    // The entry is copied, so callers may pass one from their stack. method_object_initclass must
    // have run, as the class isn't made on demand here.
    auto* x = (_method_object*)object_alloc(method_object_class);
    if (x && entry)
        x->entry = *entry;
    return x;
}

void* method_object_new(method function, const char* name, ...) {
    if (!function || !name)
        return method_object_new_messlist(nullptr);
    messlist entry = {gensym(name), function, {}};
    va_list types;
    va_start(types, name);
    read_types(entry, types);
    va_end(types);
    return method_object_new_messlist(&entry);
}

void method_object_free(void*) {
}
symbol* method_object_getname(void* x) {
    return ((_method_object*)x)->entry.selector;
}
void method_object_setname(void* x, symbol* name) {
    ((_method_object*)x)->entry.selector = name;
}
// Points into the method object: changes through it take effect there, and it is good only as long
// as the object lives.
messlist* method_object_getmesslist(void* x) {
    return &((_method_object*)x)->entry;
}

void method_object_setmesslist(void* x, messlist* entry) {
    if (entry)
        ((_method_object*)x)->entry = *entry;
}

method method_object_getmethod(void* x) {
    return ((_method_object*)x)->entry.function;
}

void method_object_setmethod(void* x, method function) {
    ((_method_object*)x)->entry.function = function;
}

void method_object_initclass() {
    zubclass* c = class_new("method_object", (method)method_object_new, (method)method_object_free,
                            sizeof(_method_object), nullptr, ATYPE_CANT, 0);
    method_object_class = c;
    class_addmethod(c, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_object_getname, "getname", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_object_setname, "setname", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_object_getmesslist, "getmesslist", ATYPE_CANT, 0);
    class_addmethod(c, (method)method_object_setmesslist, "setmesslist", ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
}

// References.

struct object_reference {
    // First, so that a pointer to the reference is also a pointer to an object.
    object header;
    // Borrowed: the reference neither keeps its target alive nor frees it.
    void* target;
};

void* object_reference_new(void* x) {
    auto* reference = (object_reference*)object_alloc(reference_class);
    if (reference)
        reference->target = x;
    return reference;
}

void object_reference_free(void*) {
}
void* object_reference_decorator(void* reference) {
    return ((object_reference*)reference)->target;
}

void object_reference_init() {
    zubclass* c =
        class_new("object_reference", (method)object_reference_new, (method)object_reference_free,
                  sizeof(object_reference), nullptr, ATYPE_CANT, 0);
    class_addmethod(c, (method)object_reference_decorator, "decorator", ATYPE_CANT, 0);
    class_addmethod(c, (method)object_clone_generic, "object_clone", ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
    reference_class = c;
}

// Locks.

struct mutex_object {
    object header;
    systhread_mutex* mutex;
};

static void mutex_object_free(mutex_object* x) {
    systhread_mutex_free(x->mutex);
}

// The class is made at the first call. A lock that can't be initialized gives null, not an object
// without a working mutex.
void* mutex_object_new(long flags) {
    static std::once_flag once;
    std::call_once(once, mutex_object_init);
    auto* x = (mutex_object*)object_alloc(mutex_class);
    if (x && systhread_mutex_new(&x->mutex, flags)) {
        freeobject(x);
        return nullptr;
    }
    return x;
}

void mutex_object_init() {
    zubclass* c = class_new("mutex_object", (method)mutex_object_new, (method)mutex_object_free,
                            sizeof(mutex_object), nullptr, ATYPE_CANT, 0);
    class_register(common_sym(nobox), c);
    mutex_class = c;
}

static mutex_object* attr_lock_find(void* x) {
    static symbol* const key = gensym("attr_lock");
    void* found = nullptr;
    object_obex_lookup(x, key, &found);
    return (mutex_object*)found;
}

// Finds or makes the lock under a guard, then takes it. It is recursive: a thread may lock an
// object again, and must unlock it as many times.
long object_attr_lock(void* x) {
    // Guards making an object's first lock. Several, so that threads with different objects don't
    // wait for each other.
    static std::mutex making[16];
    mutex_object* lock;
    {
        // Addresses 64 bytes apart use neighbouring guards: 0x1000 gives 64 % 16 = 0, and 0x1040
        // gives 65 % 16 = 1. The lookup is under the guard too, or two threads could each make a
        // lock and both go ahead.
        std::lock_guard hold(making[((uintptr_t)x >> 6) % 16]);
        lock = attr_lock_find(x);
        if (!lock) {
            lock = (mutex_object*)mutex_object_new(SYSTHREAD_MUTEX_RECURSIVE);
            if (!lock || object_obex_store(x, gensym("attr_lock"), lock)) {
                if (lock)
                    freeobject(lock);
                return KERR_GENERIC;
            }
        }
    }
    // The guard is released by now, so waiting for a busy object doesn't hold up others that share
    // its guard.
    return systhread_mutex_lock(lock->mutex);
}

// Makes no lock: an object that was never locked gives an error.
long object_attr_unlock(void* x) {
    mutex_object* lock = attr_lock_find(x);
    return lock ? systhread_mutex_unlock(lock->mutex) : (long)KERR_GENERIC;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
