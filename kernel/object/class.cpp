/*
 * Makes, extends, registers and finds the classes of the object system, and starts that system up.
 * class_new lays out a class with a small message table; class_addmethod and class_addattr fill
 * it, and a hash table of method objects under the class's extra data mirrors the messages.
 * class_register then marks the tables read-only, switches long message tables to lookup by hash
 * and enters the class in a name space, where the class_findbyname functions look for it and load
 * a plug-in when it is missing. obex_init has to run first, because class_register refuses to work
 * without _class_namespace.
 */
#include "kernel/object/class.h"

#include "files/bytes/toolfile.h"
#include "files/types/filetype.h"
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/registry.h"
#include "kernel/checks.h"
#include "kernel/containers/atomarray.h"
#include "kernel/containers/dictionary.h"
#include "kernel/containers/hashtab.h"
#include "kernel/containers/linklist.h"
#include "kernel/containers/quickmap.h"
#include "kernel/containers/zubstring.h"
#include "kernel/object/classic.h"
#include "kernel/object/methodcache.h"
#include "kernel/object/obex.h"
#include "kernel/object/valueatoms.h"
#include "kernel/upcalls.h"
#include "zub/backgroundtask.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/connection.h"
#include "zub/fileformat.h"
#include "zub/loader.h"
#include "zub/multigraph.h"
#include "zub/nametab.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/random.h"
#include "zub/symbol.h"
#include "zub/symobject.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <cstdarg>
#include <cstring>
#include <initializer_list>
#include <string>
#include <strings.h>

_hashtab* _class_namespace;
bool g_obex_started;
static bool s_obex_complete; // all kernel classes exist
symbol* ps_hash_S;
symbol* ps_object_clone;
symbol* ps_stdargs;
static symbol* ps_stylenames;
static symbol* ps_parentstyle;
symbol* ps_fresh_hash_B;
symbol* ps_willfree;
messlist g_mess_nonmethod;
static messlist s_mess_free; // object_free
messlist g_mess_attr_getdump;
messlist g_mess_attr_setvalueof;

constexpr uint32_t bundle_type = filetype("iLaX"); // a plug-in
// Argument types that one entry can hold. The types field has a byte more than this, which stays 0
// in a cleared entry, so a walk along the types ends even when all seven are used.
constexpr int most_types = 7;
constexpr long scanned_entries =
    20; // longer message tables are searched through their method objects

void* method_true(void*, ...) {
    return (void*)1;
}
void* method_false(void*, ...) {
    return nullptr;
}

// Making classes.

static bool takes_all(int8_t type) {
    return type == ATYPE_GIMME || type == ATYPE_CANT || type == ATYPE_GIMMEBACK;
}

// A type that takes all arguments must stand first and alone, and the others must lie between
// ATYPE_LONG and ATYPE_DEFSYM. So {ATYPE_GIMME, 0} passes, while {ATYPE_LONG, ATYPE_GIMME, 0}
// fails at its second type. The entry must have been cleared before it was filled, or the walk has
// no end to rely on.
void check_types(const messlist& entry) {
    if (!g_checks)
        return;
    for (const int8_t* t = entry.types; *t; ++t)
        if (takes_all(*t) ? t > entry.types || t[1] : *t < ATYPE_LONG || *t > ATYPE_DEFSYM)
            check_failed(("not a list of types that ends with 0: those of \"" +
                          std::string(entry.selector->name) + "\"")
                             .c_str(),
                         std::source_location::current());
}

// A result of most_types means that no 0 was met: six types and a 0 give 6, seven types give 7 and
// leave whatever follows unread in the argument list. The list is taken by reference, so the
// caller still has to end it.
int read_types(messlist& entry, va_list& types) {
    int n = 0;
    for (; n < most_types; ++n) {
        entry.types[n] = (int8_t)va_arg(types, int);
        if (!entry.types[n])
            break;
    }
    check_types(entry);
    return n;
}

// Returns null when any of the three allocations fails, and gives back those that succeeded. The
// class can't be found by name until class_register is called. Constructors take up to six types,
// one fewer than messages do; the cleared memory supplies the 0 after the sixth.
zubclass* class_new(const char* name, method constructor, method free_function, long size,
                    method menu_function, short type, ...) {
    auto* c = (zubclass*)sysmem_newptrclear(sizeof(zubclass));
    auto* create = (messlist*)sysmem_newptrclear(sizeof(messlist));
    auto* table = (messlist*)sysmem_newptrclear(8 * sizeof(messlist));
    if (!c || !create || !table) {
        error("class_new: could not allocate messlist handle");
        sysmem_freeptr(c);
        sysmem_freeptr(create);
        sysmem_freeptr(table);
        return nullptr;
    }
    c->name = c->filename = gensym(name);
    c->free_function = free_function;
    c->size = size;
    c->menu_function = menu_function;

    create->selector = c->name;
    create->function = constructor;
    va_list types;
    va_start(types, type);
    for (int i = 0; i < 6; ++i) {
        const auto t = create->types[i] = (int8_t)(i ? va_arg(types, int) : type);
        // With checks on, the argument after a type that takes all is stored too, so that
        // check_types can see whether it is the 0 that should be there. Without checks it is never
        // read.
        if (takes_all(t) && g_checks)
            create->types[i + 1] = (int8_t)va_arg(types, int);
        if (!t || takes_all(t))
            break;
    }
    va_end(types);
    check_types(*create);
    c->constructor = create;

    // The first entry is not a message. Its selector field holds the class itself and its types
    // hold the kind, and append_entry compares both to tell whose table this is. No search for a
    // symbol can match it, since the field holds the address of a class.
    const int64_t kind = CLASS_KIND_OBEX;
    table[0].selector = (symbol*)c;
    memcpy(table[0].types, &kind, sizeof(kind));
    table[1] = {gensym("classname"), (method)object_classname, {ATYPE_CANT}};
    c->messages = table;
    // The count takes in the first entry, "classname" and the cleared entry that ends the table.
    // Added messages therefore lie from index 2 up to entry_count - 2, which is why loops over
    // them run from 2 while i < entry_count - 1.
    c->entry_count = 3;
    return c;
}

// Raises the number by which holders of looked-up entries can tell that theirs may be out of date.
// Call it after the change is in place: the release order makes the change visible to a thread
// that reads the new number with acquire.
static void messages_changed() {
    g_class_generation.fetch_add(1, std::memory_order_release);
}

// Releases the class with its current message table; older tables that append_entry replaced are
// not touched. Copies from class_alias and class_copy share the messages, constructor, attributes
// and extra data, so the original must outlive them, and a copy must not be passed here while the
// original is in use.
long class_free(zubclass* c) {
    if (!c)
        return KERR_INVALID_PTR;
    sysmem_freeptr(c->messages);
    sysmem_freeptr(c->constructor);
    if (c->attributes)
        freeobject(c->attributes);
    if (c->extra)
        freeobject(c->extra);
    sysmem_freeptr(c);
    messages_changed(); // another class may get the same addresses
    return KERR_NONE;
}

// A table that isn't full takes the entry in place. A full one is replaced, and the old one stays:
// the headers of live objects point into it.
static long append_entry(zubclass* c, const messlist& entry) {
    messlist* table = c->messages;
    const int64_t count = c->entry_count;
    int64_t kind;
    memcpy(&kind, table[0].types, sizeof(kind));
    // A copied class still has the table of its original, whose first entry names the original.
    // Its capacity then counts as 0, so a message added to the copy goes into a new table and not
    // into the original's.
    const bool own = table[0].selector == (symbol*)c && kind == CLASS_KIND_OBEX;
    const int64_t capacity = own ? sysmem_ptrsize(table) / sizeof(messlist) : 0;
    if (count < capacity) {
        // The new end is written before the old one is overwritten, and the selector goes in last,
        // with release order. A thread in scan thus sees either the old end of the table or a
        // complete entry, never a selector whose function or types are still missing.
        table[count] = {};
        table[count - 1].function = entry.function;
        memcpy(table[count - 1].types, entry.types, sizeof(entry.types));
        __atomic_store_n(&table[count - 1].selector, entry.selector, __ATOMIC_RELEASE);
    } else {
        // Half as much room again is asked for. The first table has 8 entries and takes additions
        // in place while the count is below 8; at 8 the request is (8 + 1) * 3 / 2 = 13 entries.
        // Seven are copied, the new one goes to index 7, and the cleared entry at index 8 is the
        // new end.
        auto* grown = (messlist*)sysmem_newptrclear((count + 1) * 3 / 2 * sizeof(messlist));
        if (!grown)
            return KERR_OUT_OF_MEMORY;
        memcpy(grown, table, (count - 1) * sizeof(messlist));
        grown[count - 1] = entry;
        // The pointer is published only after the new table is complete. Threads that are still
        // reading the old table can finish there, because it is not freed.
        __atomic_store_n(&c->messages, grown, __ATOMIC_RELEASE);
    }
    c->entry_count = count + 1;
    return KERR_NONE;
}

// Takes no lock. The acquire loads pair with the release stores in append_entry, so an entry whose
// selector is seen can be read in full. When a selector occurs twice, the first entry wins.
static messlist* scan(zubclass* c, symbol* selector) {
    messlist* table = __atomic_load_n(&c->messages, __ATOMIC_ACQUIRE);
    if (table)
        for (messlist* e = table;; ++e) {
            symbol* name = __atomic_load_n(&e->selector, __ATOMIC_ACQUIRE);
            if (!name)
                break;
            if (name == selector)
                return e;
        }
    return nullptr;
}

static void mark(void* method_object, const char* name, symbol* type, atom value) {
    object_addattr_atoms(method_object, name, type, 0, 1, &value);
}

static _hashtab* methods_of(zubclass* c) {
    return (_hashtab*)class_extra_lookup(c, common_sym(methods));
}

// The "methods" table. Entries that were added before method objects could be made get theirs now,
// so that the table always answers for all of them.
static _hashtab* methods_enforce(zubclass* c) {
    _hashtab* methods = methods_of(c);
    if (methods)
        return methods;
    methods = hashtab_new(101);
    if (!methods)
        return nullptr;
    // Index 0 is the link to the class and index 1 is "classname", which gets no method object;
    // class_fastmess handles that one by itself.
    for (int64_t i = 2; i < c->entry_count - 1; ++i)
        if (void* earlier = method_object_new_messlist(&c->messages[i]))
            hashtab_store(methods, c->messages[i].selector, earlier);
    class_extra_store(c, common_sym(methods), methods);
    return methods;
}

// Updates both forms of a message: the entry in the message table and the method object in the
// "methods" table. The table comes first, because methods_enforce builds objects from what the
// table already holds. During early start-up only the first half happens, and the objects are made
// by a later call.
static long add_entry(zubclass* c, messlist entry, bool even_closed) {
    _hashtab* methods = methods_of(c);
    void* old = nullptr;
    if (methods)
        hashtab_lookup(methods, entry.selector, &old);
    // The message table of a closed class changes only through class_replacemethod, which passes
    // even_closed. For the others the method object below is still made and stored.
    if (!(c->flags & CLASS_FLAG_CLOSED) || even_closed) {
        messlist* known = old ? scan(c, entry.selector) : nullptr;
        // A message that is already known is overwritten where it stands, so the table doesn't
        // grow and pointers to the entry now lead to the new function.
        if (known)
            *known = entry;
        else if (long result = append_entry(c, entry))
            return result;
    }

    if (!method_object_class) // the container classes come before it
        return KERR_NONE;
    methods = methods_enforce(c);
    void* added = method_object_new_messlist(&entry);
    if (!methods || !added)
        return KERR_OUT_OF_MEMORY;
    // Gives the new method the attributes that class_sticky has set up for methods at this moment.
    object_attrhash_apply(added, (_hashtab*)class_extra_lookup(c, common_sym(sticky_method)));
    // In a subclass, a method that replaces another takes over the attributes of the one before
    // it, so that what was said about the inherited method stays with the new one. In a class
    // without a superclass, a replacement starts afresh.
    if (old && c->superclass) {
        object_attrhash_apply(added, object_attributes(old));
        mark(added, "overridden", common_sym(long), long_value(1));
    }
    const long result = hashtab_store(methods, entry.selector, added);
    messages_changed();
    return result;
}

static long add_method(zubclass* c, method function, const char* name, va_list& types,
                       bool even_closed) {
    if (!c)
        return KERR_INVALID_PTR;
    messlist entry = {gensym(name), function, {}};
    // Reports a list that is too long but adds the message all the same, with the seven types that
    // fit.
    if (read_types(entry, types) == most_types)
        bug("class_addmethod: too many args!");
    return add_entry(c, entry, even_closed);
}

long class_addmethod(zubclass* c, method function, const char* name, ...) {
    va_list types;
    va_start(types, name);
    const long result = add_method(c, function, name, types, false);
    va_end(types);
    return result;
}

long class_replacemethod(zubclass* c, method function, const char* name, ...) {
    va_list types;
    va_start(types, name);
    const long result = add_method(c, function, name, types, true);
    va_end(types);
    return result;
}

// The name under which the attribute is stored is the one it gives itself through "getname";
// without it nothing is stored. Attributes from class_sticky are applied before the attribute goes
// into the table. On an error the caller still has the attribute, and class_subclass frees its
// clone then.
long class_addattr(zubclass* c, void* attribute) {
    auto* name = attribute ? (symbol*)object_method(attribute, common_sym(getname)) : nullptr;
    if (!c || !name)
        return KERR_INVALID_PTR;
    if (!c->attributes) {
        c->attributes = hashtab_new(101);
        if (!c->attributes)
            return KERR_GENERIC;
        hashtab_readonly(c->attributes, 1);
    }
    object_attrhash_apply(attribute, (_hashtab*)class_extra_lookup(c, common_sym(sticky_attr)));
    return hashtab_store(c->attributes, name, attribute);
}

long class_extra_storeflags(zubclass* c, symbol* key, void* value, long flags) {
    if (!c)
        return KERR_INVALID_PTR;
    if (!c->extra && !(c->extra = hashtab_new(13)))
        return KERR_GENERIC;
    return hashtab_storeflags(c->extra, key, value, flags);
}

// For values that are objects. Numbers, symbols and function pointers go through
// class_extra_storeflags with KFLAG_DATA instead, which also makes freeze_below pass over them.
long class_extra_store(zubclass* c, symbol* key, void* value) {
    return class_extra_storeflags(c, key, value, KFLAG_OBJ);
}

void* class_extra_lookup(zubclass* c, symbol* key) {
    void* value = nullptr;
    if (c && c->extra)
        hashtab_lookup(c->extra, key, &value);
    return value;
}

// Returns null only when there is no such table and none can be made. The slots matter just for a
// new table; an existing one is returned as it is.
_hashtab* class_extra_table(zubclass* c, symbol* key, long slots) {
    auto* table = (_hashtab*)class_extra_lookup(c, key);
    if (!table && (table = hashtab_new(slots)))
        class_extra_store(c, key, table);
    return table;
}

// Between this call and class_sticky_clear, the attribute is applied to whatever is added to the
// class: the kind sticky_method is read by add_entry, and sticky_attr by class_addattr. Additions
// made earlier are not changed.
long class_sticky(zubclass* c, symbol* kind, symbol* name, void* attribute) {
    if (!c || !kind || !name || !attribute)
        return KERR_INVALID_PTR;
    _hashtab* table = class_extra_table(c, kind, 7);
    if (!table)
        return KERR_GENERIC;
    hashtab_readonly(table, 1);
    return hashtab_store(table, name, attribute);
}

long class_sticky_clear(zubclass* c, symbol* kind, symbol* name) {
    if (!c || !kind)
        return KERR_INVALID_PTR;
    auto* table = (_hashtab*)class_extra_lookup(c, kind);
    if (!table)
        return KERR_GENERIC;
    // Without a name, or with "all", the whole table of that kind is removed from the extra data,
    // and the next class_sticky makes a new one. Otherwise only the one name goes.
    return !name || name == common_sym(all) ? hashtab_delete(c->extra, kind)
                                            : hashtab_delete(table, name);
}

// Adornments are stored under the name of their own class, so a class has at most one of each
// sort, and class_adornment_get asks with that name.
long class_addadornment(zubclass* c, void* adornment) {
    if (!c || !adornment)
        return KERR_INVALID_PTR;
    _hashtab* table = class_extra_table(c, common_sym(adornments), 0);
    return table ? hashtab_store(table, object_classname(adornment), adornment)
                 : (long)KERR_GENERIC;
}

void* class_adornment_get(zubclass* c, symbol* classname) {
    void* adornment = nullptr;
    if (auto* table = (_hashtab*)class_extra_lookup(c, common_sym(adornments)))
        hashtab_lookup(table, classname, &adornment);
    return adornment;
}

long class_addtypedwrapper(zubclass* c, method function, const char* name, ...) {
    if (!c)
        return KERR_INVALID_PTR;
    _hashtab* table = class_extra_table(c, common_sym(typedwrapper), 0);
    auto* entry = table ? (messlist*)sysmem_newptrclear(sizeof(messlist)) : nullptr;
    if (!entry)
        return KERR_GENERIC;
    entry->selector = gensym(name);
    entry->function = function;
    va_list types;
    va_start(types, name);
    read_types(*entry, types);
    va_end(types);
    return hashtab_storeflags(table, entry->selector, entry, KFLAG_MEMORY);
}

messlist* class_typedwrapper_get(zubclass* c, symbol* selector) {
    void* entry = nullptr;
    if (auto* table = (_hashtab*)class_extra_lookup(c, common_sym(typedwrapper)))
        hashtab_lookup(table, selector, &entry);
    return (messlist*)entry;
}

// Call this before the subclass gets its own flags, obex offset or messages. The first two are
// overwritten here, and once method objects exist an inherited message replaces one of the same
// name. Messages and attributes are copied as they are now, so what the superclass gains later
// does not reach the subclass.
long class_subclass(zubclass* superclass, zubclass* subclass) {
    if (!superclass || !subclass)
        return KERR_INVALID_PTR;
    subclass->superclass = superclass;
    subclass->tiny = superclass->tiny;
    subclass->noinlet = superclass->noinlet;
    subclass->flags = superclass->flags;
    subclass->obex_offset = superclass->obex_offset;
    // Only the function is inherited. The argument types of the constructor remain those that the
    // subclass gave to class_new.
    if (!subclass->constructor->function)
        subclass->constructor->function = superclass->constructor->function;
    if (!subclass->free_function)
        subclass->free_function = superclass->free_function;
    symbol* original = gensym("originalfreefun");
    if (void* function = class_extra_lookup(superclass, original))
        class_extra_storeflags(subclass, original, function, KFLAG_DATA);

    for (int64_t i = 2; i < superclass->entry_count - 1; ++i) {
        const messlist entry = superclass->messages[i];
        if (long result = add_entry(subclass, entry, false))
            return result;
        // The object that add_entry has just stored gets the attributes of the superclass's method
        // and a "derived" mark with the superclass's name. During early start-up there are no
        // method objects, and this step is left out.
        void* derived = class_getmethod_object(subclass, entry.selector);
        if (!derived)
            continue;
        object_attrhash_apply(
            derived, object_attributes(class_getmethod_object(superclass, entry.selector)));
        mark(derived, "derived", common_sym(symbol), symbol_value(superclass->name));
    }
    if (superclass->attributes)
        hashtab_objfunall(
            superclass->attributes,
            (method) +
                [](void* attribute, void* c) {
                    // Each class has its own copy of an attribute, so a change to the subclass's
                    // attribute object is not made to the superclass's.
                    void* const clone = object_clone(attribute);
                    if (class_addattr((zubclass*)c, clone))
                        object_free(clone);
                    return 0L;
                },
            subclass);
    return KERR_NONE;
}

void class_obexoffset_set(zubclass* c, long offset) {
    if (c)
        c->obex_offset = offset;
}

long class_obexoffset_get(zubclass* c) {
    return c ? c->obex_offset : 0;
}

void class_set_ui(zubclass* c) {
    if (c)
        c->flags |= CLASS_FLAG_UI;
}

void class_set_multitouch(zubclass* c) {
    if (c)
        c->flags |= CLASS_FLAG_MULTITOUCH;
}

long class_is_box(zubclass* c) {
    return c && c->flags & CLASS_FLAG_BOX;
}
long class_is_ui(zubclass* c) {
    return c && c->flags & CLASS_FLAG_UI;
}
long class_is_multitouch(zubclass* c) {
    return c && c->flags & CLASS_FLAG_MULTITOUCH;
}

// Registering.

// Everything below a registered class is read by many threads, so it takes no locks from then on.
static void freeze_below(_hashtab* table) {
    if (!s_obex_complete || !table)
        return;
    hashtab_funall(
        table,
        (method) +
            [](_hashtab_entry* entry, void*) {
                void* value = entry->value;
                // Values stored as references, plain data or memory are not to be treated as
                // objects, and the flags are tested before the value is looked at.
                if ((entry->flags & (KFLAG_REF | KFLAG_DATA | KFLAG_MEMORY)) ||
                    !looks_like_object(value))
                    return 0L;
                // An object can lead to two tables: the one with its extra data, and itself when
                // it is a hash table.
                for (_hashtab* below :
                     {object_obex_get(value),
                      header_class(value) == hashtab_class ? (_hashtab*)value : nullptr})
                    if (below && !below->readonly) {
                        // Marked before going further down, so that tables which refer to each
                        // other can't keep this going forever: one that is already read-only is
                        // not entered again.
                        hashtab_readonly(below, 1);
                        freeze_below(below);
                    }
                return 0L;
            },
        nullptr);
}

// The first "file" in the text decides: "savefile" passes because the text ends right after it,
// "filename" doesn't.
static bool ends_with_file(const char* style) {
    const char* found = strstr(style, "file");
    return found && !found[4];
}

// Finds the attributes whose values come from the style system, and the first one whose value is a
// file, so that nobody has to walk through the attributes for them later.
static void record_styles(zubclass* c) {
    symbol** names = nullptr;
    long count = 0;
    // The array of names belongs to this function afterwards and is freed at its end.
    hashtab_getkeys(c->attributes, &count, &names);
    for (long i = 0; i < count; ++i) {
        void* attribute = class_attr_get(c, names[i]);
        void* style = object_attr_get(attribute, common_sym(style));
        if (!style)
            continue;
        if (names[i] != common_sym(style) && names[i] != ps_parentstyle &&
            g_upcalls.attribute_isstyleattr(attribute))
            if (_hashtab* stylenames = class_extra_table(c, ps_stylenames, 0))
                hashtab_storeflags(stylenames, names[i], (void*)1, KFLAG_DATA);
        symbol* text = object_attr_getsym(attribute, common_sym(style));
        // The lookup keeps the first match in the order of the keys; later file attributes don't
        // replace it.
        if (text && ends_with_file(text->name) && !class_extra_lookup(c, common_sym(file)))
            class_extra_storeflags(c, common_sym(file), names[i], KFLAG_DATA);
    }
    sysmem_freeptr(names);
}

// The order matters. The parameter set-up and record_styles may still add to the class, so they
// come before the extra data is made read-only, and the class is entered in its name space last.
// Add messages and attributes before this call.
long class_register(symbol* name_space, zubclass* c, ...) {
    if (!c)
        return KERR_INVALID_PTR;
    if (!_class_namespace)
        return KERR_GENERIC;
    const bool box = name_space == common_sym(box);
    if (box) {
        // A box that can both give and take a value, and that doesn't define parameter_enable
        // itself, is made a parameter.
        if (class_fastmess(c, common_sym(getvalueof)) &&
            class_fastmess(c, common_sym(setvalueof)) &&
            !class_attr_get(c, common_sym(parameter_enable))) {
            c->flags |= CLASS_FLAG_PARAMETER;
            g_upcalls.class_parameter_init(c);
        }
        void* constructors = common_sym(hash_N)->thing;
        messlist* old =
            constructors ? class_fastmess(header_class(constructors), c->name) : nullptr;
        if (old) {
            // When the object behind "#N" already has a message with this class's name, the
            // argument types of that message replace those given to class_new. Six types are
            // copied, and the 0 after them ends the list.
            memcpy(c->constructor->types, old->types, 6);
            c->constructor->types[6] = 0;
        }
    }
    if (c->attributes) {
        hashtab_readonly(c->attributes, 1);
        freeze_below(c->attributes);
        g_upcalls.class_buildprototype(c);
        if (box)
            record_styles(c);
    }
    if (c->extra) {
        hashtab_readonly(c->extra, 1);
        if (_hashtab* methods = methods_of(c)) {
            hashtab_readonly(methods, 1);
            freeze_below(methods);
            // From here on class_fastmess can use the hash table, and the new generation makes
            // earlier lookups count as out of date.
            c->method_objects = methods;
            messages_changed();
        }
    }
    if (!box)
        return class_doregister(name_space ? name_space : common_sym(nobox), c);
    c->flags |= CLASS_FLAG_BOX;
    class_addmethod(c, (method)object_sendbox, "sendbox", ATYPE_GIMME, 0);
    box_class_register(c);
    return KERR_NONE;
}

static void* ask_reference(void*, symbol* name, long, atom*) {
    g_upcalls.object_refpage_get_class_info_fromclassname(name);
    return nullptr;
}

long class_doregister(symbol* name_space, zubclass* c) {
    if (!c)
        return KERR_INVALID_PTR;
    if (g_zub_debug) {
        post("registering class %s in %s", c->name->name, name_space->name);
        if (c->attributes)
            hashtab_print(c->attributes);
    }
    _hashtab* classes = class_namespace_fromsym(name_space);
    if (!classes)
        return KERR_GENERIC;
    void* known = nullptr;
    // hashtab_lookup returns 0 when it finds the key, so this is the case where the name is taken.
    // The class that has it stays.
    if (!hashtab_lookup(classes, c->name, &known))
        return KERR_DUPLICATE;
    hashtab_storeflags(classes, c->name, c, KFLAG_DATA);
    // A copy shares its extra data with the original, so writing the name space there would
    // overwrite the original's. The path is recorded only while a plug-in is being loaded, which
    // is what classname_isexternal later goes by.
    if (!(c->flags & CLASS_FLAG_ALIAS)) {
        symbol* key = gensym("namespace");
        if (auto* before = (symbol*)class_extra_lookup(c, key))
            post("warning duplicate class registration for %s (was %s, registering %s)",
                 c->name->name, before->name, name_space->name);
        class_extra_storeflags(c, key, name_space, KFLAG_DATA);
        if (short path = install_loadingpath())
            class_setpath(c, path);
    }
    if (name_space == common_sym(box))
        defer_low(nullptr, (method)ask_reference, c->name, 0, nullptr);
    return KERR_NONE;
}

// The copy is shallow: messages, constructor, attributes and extra data are the same memory as the
// original's. That is why a failure frees only the copied struct and doesn't use class_free.
long class_alias(zubclass* c, symbol* name) {
    if (!c)
        return KERR_INVALID_PTR;
    auto* copy = (zubclass*)sysmem_newptr(sizeof(zubclass));
    if (!copy)
        return KERR_GENERIC;
    *copy = *c;
    copy->name = name;
    copy->flags |= CLASS_FLAG_ALIAS;
    const long result =
        class_doregister(c->flags & CLASS_FLAG_BOX ? common_sym(box) : common_sym(nobox), copy);
    if (result)
        sysmem_freeptr(copy);
    return result;
}

long class_copy(symbol* source_space, symbol* source, symbol* space, symbol* name) {
    zubclass* c = class_findbyname(source_space, source);
    auto* copy = c ? (zubclass*)sysmem_newptr(sizeof(zubclass)) : nullptr;
    if (!copy)
        return KERR_GENERIC;
    *copy = *c;
    // The box flag is left out while the copy is registered and put back afterwards, so
    // class_is_box gives the same answer for the copy as for the original, even in another name
    // space. The alias flag keeps class_doregister from changing the shared extra data.
    copy->flags = (c->flags & ~CLASS_FLAG_BOX) | CLASS_FLAG_ALIAS;
    copy->name = name ? name : source;
    const long result = class_register(space ? space : source_space, copy);
    copy->flags |= c->flags & CLASS_FLAG_BOX;
    return result;
}

// Finding.

_hashtab* class_namespace_fromsym(symbol* name_space) {
    if (!_class_namespace || !name_space)
        return nullptr;
    void* classes = nullptr;
    if (hashtab_lookup(_class_namespace, name_space, &classes) && (classes = hashtab_new(997)))
        hashtab_store(_class_namespace, name_space, classes);
    return (_hashtab*)classes;
}

static zubclass* same_name(_hashtab* classes, const char* name, bool casefree) {
    void* found = nullptr;
    if (!casefree)
        hashtab_lookup(classes, gensym(name), &found);
    else
        hashtab_findfirst(
            classes, &found,
            (method) + [](zubclass* c, const char* wanted) -> long {
                return !strcasecmp(c->name->name, wanted);
            },
            (void*)name);
    return (zubclass*)found;
}

// Tries the exact symbol first, then the name without regard to case if allowed, and last the name
// without a plug-in's file suffix. Without a name space it looks in "nobox".
static zubclass* find_loaded(symbol* name_space, symbol* name, bool casefree) {
    _hashtab* classes = class_namespace_fromsym(name_space ? name_space : common_sym(nobox));
    if (!classes || !name)
        return nullptr;
    void* exact = nullptr;
    if (!hashtab_lookup(classes, name, &exact))
        return (zubclass*)exact;
    if (casefree)
        if (zubclass* c = same_name(classes, name->name, true))
            return c;
    // The buffer holds 511 characters and the final 0; a longer name is given up rather than
    // copied.
    if (strlen(name->name) >= 512)
        return nullptr;
    char stripped[512];
    strcpy(stripped, name->name);
    fileformat_stripsuffix(stripped, &bundle_type, 1);
    // If there was no suffix to strip, the searches above have already answered, and a second one
    // would find nothing new.
    return strcmp(stripped, name->name) ? same_name(classes, stripped, casefree) : nullptr;
}

zubclass* class_getifloaded(symbol* name_space, symbol* name) {
    return find_loaded(name_space, name, false);
}

zubclass* class_getifloaded_casefree(symbol* name_space, symbol* name) {
    return find_loaded(name_space, name, true);
}

// Names that stand for patchers or old boxes: a file of that name must not take their place.
static bool never_loaded(symbol* name_space, symbol* name) {
    if (name_space && name_space != common_sym(box))
        return false;
    if (name == common_sym(patcher) || name == common_sym(p))
        return true;
    void* constructors = common_sym(hash_N)->thing;
    return constructors && class_fastmess(header_class(constructors), name);
}

// 0 when a plug-in was loaded. A patcher of that name is in the way, unless the plug-in came with
// the program, when the kinds of files include those.
static long load(symbol* name, long kinds) {
    char filename[PATH_NAME_SIZE];
    uint32_t type = 0;
    short path = 0;
    if (loader_locateobject(name, kinds, filename, &path, &type))
        return -1;
    // The name that was asked for is the default; nametab_objectname gets the address and can put
    // the name that belongs to the file there.
    symbol* loaded = name;
    nametab_objectname(filename, &loaded);
    return type == bundle_type ? external_load(filename, path, loaded) : -1;
}

long class_load(symbol* name) {
    return load(name, TYPELIST_EXTERNALS | TYPELIST_PATCHERS);
}

static zubclass* find_or_load(symbol* name_space, symbol* name, bool casefree,
                              long kinds = TYPELIST_EXTERNALS | TYPELIST_PATCHERS) {
    if (!name)
        return nullptr;
    zubclass* c = find_loaded(name_space, name, casefree);
    if (c || never_loaded(name_space, name) || load(name, kinds))
        return c;
    // Loading gives back only a status, so the class has to be looked up again. The result is null
    // when the plug-in registered nothing under this name in this name space.
    return find_loaded(name_space, name, casefree);
}

zubclass* class_findbyname(symbol* name_space, symbol* name) {
    return find_or_load(name_space, name, false);
}

zubclass* class_findbyname_casefree(symbol* name_space, symbol* name) {
    return find_or_load(name_space, name, true);
}

zubclass* class_findofbox(symbol* name_space, symbol* name) {
    return find_or_load(name_space, name, true, TYPELIST_EXTERNALS);
}

// Both results are cleared before the search, so they are valid on an error too. The array is the
// caller's to free, as record_styles does with sysmem_freeptr.
long class_namespace_getclassnames(symbol* name_space, long* count, symbol*** names) {
    if (!count || !names)
        return KERR_INVALID_PTR;
    *count = 0;
    *names = nullptr;
    _hashtab* classes = class_namespace_fromsym(name_space);
    return classes ? hashtab_getkeys(classes, count, names) : (long)KERR_GENERIC;
}

symbol* class_namespace(zubclass* c) {
    auto* name_space = (symbol*)class_extra_lookup(c, gensym("namespace"));
    return name_space ? name_space : ps_;
}

symbol* object_namespace(void* x) {
    return class_namespace(object_class(x));
}

static symbol* ps_filevolume() {
    return gensym("filevolume");
}

// A copy shares its table with the original, but a plug-in may have made it of a built-in class.
static symbol* path_key(const zubclass* c) {
    if (!(c->flags & CLASS_FLAG_ALIAS))
        return ps_filevolume();
    char key[256];
    snprintf(key, sizeof key, "filevolume %s", c->name->name);
    return gensym(key);
}

long class_setpath(zubclass* c, short path) {
    return c ? class_extra_storeflags(c, path_key(c), (void*)(long)path, KFLAG_DATA)
             : (long)KERR_INVALID_PTR;
}

// A copy without a path of its own answers with that of the original. The path is stored in the
// pointer itself, so 0 and a missing entry are the same: no path.
short class_getpath(zubclass* c) {
    void* const own = c ? class_extra_lookup(c, path_key(c)) : nullptr;
    return (short)(long)(own ? own : class_extra_lookup(c, ps_filevolume()));
}

// Looks only among loaded boxes and never loads one, so a name that isn't loaded yet also gives 0.
long classname_isexternal(symbol* name) {
    return class_getpath(class_getifloaded(common_sym(box), name)) != 0;
}

// Reading.

symbol* class_nameget(zubclass* c) {
    return c ? c->name : nullptr;
}

zubclass* object_class(void* x) {
    return class_of(x);
}

symbol* object_classname(void* x) {
    zubclass* c = object_class(x);
    return c && c->name ? c->name : ps_;
}

long object_classname_compare(void* x, symbol* name) {
    return name && object_classname(x) == name;
}

// The class must not be null; class_mess is the one that checks. The count includes the first
// entry and the end, so a class with 18 messages, "classname" among them, has 20 and is still
// scanned. A class that isn't registered yet has no method_objects and is scanned at any size.
messlist* class_fastmess(zubclass* c, symbol* selector) {
    if (!c->method_objects || c->entry_count <= scanned_entries)
        return scan(c, selector);
    void* found = nullptr;
    if (!hashtab_lookup(c->method_objects, selector, &found))
        return method_object_getmesslist(found);
    // The first entry, "classname", is the only one without a method object.
    messlist* first = c->messages + 1;
    return first->selector == selector ? first : nullptr;
}

// Tells two cases apart: without a class or a message table the result is an entry that does
// nothing, while a message that the class doesn't know gives null. "free" goes to object_free for
// each class that has messages, whatever its own table says.
messlist* class_mess(zubclass* c, symbol* selector) {
    if (!c || !c->messages)
        return &g_mess_nonmethod;
    return selector == common_sym(free) ? &s_mess_free : class_fastmess(c, selector);
}

// Never hands back null for an unknown message, so the result can be called without a test;
// method_false then answers 0.
method class_method(zubclass* c, symbol* selector) {
    messlist* entry = class_mess(c, selector);
    return entry ? entry->function : method_false;
}

// Works before registration too, when the table is only in the extra data. "classname" has no
// method object and gives null.
void* class_getmethod_object(zubclass* c, symbol* selector) {
    void* found = nullptr;
    _hashtab* methods = c ? (c->method_objects ? c->method_objects : methods_of(c)) : nullptr;
    if (methods)
        hashtab_lookup(methods, selector, &found);
    return found;
}

void* class_attr_get(zubclass* c, symbol* name) {
    void* attribute = nullptr;
    if (c && c->attributes)
        hashtab_lookup(c->attributes, name, &attribute);
    return attribute;
}

// The first atom names the message and the rest are its arguments: "foo 1 2" sends foo with 1 and
// 2 to the box. Returns -1 when the object has no box or the first atom is not a usable symbol.
long object_sendbox(void* x, symbol*, long count, atom* atoms) {
    void* box = nullptr;
    object_obex_lookup(x, common_sym(hash_B), &box);
    if (!box || count < 1 || atoms[0].type != ATYPE_SYM || atoms[0].value.as_sym == ps_)
        return -1;
    return object_method_typed(box, atoms[0].value.as_sym, count - 1, atoms + 1, nullptr);
}

// Start-up.

static long init_failed(const char* what) {
    error("%s", what);
    return KERR_GENERIC;
}

// The order is part of the design. The shared entries and symbols are filled in before any class
// is made, since the functions above read them. Later calls return at once.
long obex_init() {
    if (g_obex_started)
        return KERR_NONE;
    rand_setseed(0);
    rerand();
    g_mess_nonmethod = {gensym("nonmethod"), method_false, {}};
    s_mess_free = {gensym("free"), (method)object_free, {}};
    g_mess_attr_getdump = {
        gensym("g_mess_attr_getdump"), (method)object_attr_getdump, {ATYPE_GIMME}};
    g_mess_attr_setvalueof = {
        gensym("g_mess_attr_setvalueof"), (method)object_attr_setvalueof, {ATYPE_GIMME}};
    ps_hash_S = gensym("#S");
    ps_object_clone = gensym("object_clone");
    ps_stdargs = gensym("stdargs");
    ps_stylenames = gensym("stylenames");
    ps_parentstyle = gensym("parentstyle");
    ps_fresh_hash_B = gensym("##fresh_#B##");
    ps_willfree = gensym("willfree");

    // The name spaces are hash tables, so their classes come first and are registered after.
    g_obex_started = true;
    linklist_initclass();
    hashtab_initclass();
    _class_namespace = hashtab_new(0);
    if (!_class_namespace)
        return init_failed("couldn't make class namespace");
    // These classes were made before there was a name space to hold them, and class_register would
    // have failed then.
    for (zubclass* c : {linklist_class, hashtab_class, hashtab_entry_class})
        class_register(common_sym(nobox), c);
    if (registry_init())
        return init_failed("couldn't make registered object namespace");
    // Up to here add_entry fills only message tables. Once method objects can be made, the next
    // message added to one of the earlier classes also brings its older entries up to date through
    // methods_enforce.
    method_object_initclass();
    dll_initclass();
    atomarray_init();
    attr_init();
    scheduler_init();
    reg_object_init();
    outlet_cache_init();
    object_reference_init();
    string_initclass();
    dictionary_initclass();
    obex_tester_init();
    obfile_init();
    quickmap_initclass();
    symobject_initclass();
    multigraph_init();
    // Set last, because freeze_below examines objects of any kernel class and stays idle until all
    // of them exist.
    s_obex_complete = true;
    return KERR_NONE;
}

void obex_shutdown() {
    backgroundtask_terminate();
    g_upcalls.parameter_free();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
