// The life of objects: made by their class, found to be alive, freed.
#include "zub/object.h"

#include "kernel/attributes/registry.h"
#include "kernel/containers/hashtab.h"
#include "kernel/object/class.h"
#include "kernel/object/obex.h"
#include "kernel/object/typedmess.h"
#include "kernel/object/watch.h"
#include "kernel/upcalls.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/eventcontext.h"
#include "zub/inlet.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstring>

// The subclass whose instance a superclass's constructor has to allocate.
static thread_local zubclass* inheritance __attribute__((tls_model("initial-exec")));

// Each thread has its own, which starts as null. As constinit it needs no initialization at run
// time.
thread_local constinit ObjectWatch* ObjectWatch::innermost;

// Calls of freeobject that are past the point of no return.
static std::atomic<int32_t> s_freeobject_entercount;

// A class doesn't descend from itself: the search begins at its superclass.
static bool descends_from(const zubclass* c, const zubclass* ancestor) {
    while ((c = c->superclass))
        if (c == ancestor)
            return true;
    return false;
}

// What follows the header belongs to the class. Clearing and cloning start there, so both must use
// this size.
static size_t header_size(const zubclass* c) {
    return c->tiny ? sizeof(tinyobject) : sizeof(object);
}

// Where the object stands that is being made: in which patcher, in which box.
static void record_place(void* x, const zubclass* c) {
    symbol* patcher = common_sym(hash_P);
    if (patcher->thing)
        object_obex_storeflags(x, patcher, patcher->thing, KFLAG_REF);
    // Works as a mark for one object. It is cleared below, so that further objects made by the
    // same constructor don't take the box for theirs. A UI object uses up the mark without storing
    // the box.
    if (!ps_fresh_hash_B->thing)
        return;
    symbol* box = common_sym(hash_B);
    if (box->thing && !(c->flags & CLASS_FLAG_UI))
        object_obex_storeflags(x, box, box->thing, KFLAG_REF);
    ps_fresh_hash_B->thing = nullptr;
}

// Returns null without a class or without memory. The result has a valid header, and its extension
// if the class has a place for one, but no constructor has run.
void* object_alloc(zubclass* c) {
    if (!c)
        return nullptr;
    bool zero = !(c->flags & CLASS_FLAG_NOZERO);
    // True while class_super_construct_imp runs a superclass's constructor. The instance becomes
    // one of the subclass, and the variable is emptied at once, so that other objects made by that
    // constructor keep their own class.
    if (inheritance && descends_from(inheritance, c)) {
        c = inheritance;
        inheritance = nullptr;
        // Cleared even if the class asks for no zeroing, as the superclass's constructor doesn't
        // know the fields that the subclass adds.
        zero = true;
    }
    const size_t header = header_size(c);
    // A class may give a size smaller than the header. Without the maximum the header would be
    // written past the end, and size - header would wrap around to a huge number.
    const size_t size = std::max<size_t>(c->size, header);
    auto* x = (object*)sysmem_newptr(size);
    if (!x)
        return nullptr;
    // Points behind the first element of the table. The acquire makes sure that what another
    // thread wrote before it published the table is seen here.
    x->entry = __atomic_load_n(&c->messages, __ATOMIC_ACQUIRE) + 1;
    x->magic = OBJECT_MAGIC;
    // A tiny object ends before these fields, so writing them would hit the class's own data or
    // foreign memory.
    if (!c->tiny) {
        x->inlets = nullptr;
        x->outlets = nullptr;
    }
    if (zero)
        memset((char*)x + header, 0, size - header);
    // Before extensions are started the object is handed out with its header alone: no extension,
    // no place and no parameter.
    if (!g_obex_started) {
        cpost("trying to do this too early");
        return x;
    }
    // The slot is emptied first, because with CLASS_FLAG_NOZERO it holds whatever was in the
    // memory before.
    if (c->obex_offset > 0) {
        *(_hashtab**)((char*)x + c->obex_offset) = nullptr;
        object_obex_enforce(x);
    } else if (c->tiny) {
        return x;
    }
    if (c->flags & CLASS_FLAG_BOX)
        record_place(x, c);
    if (c->flags & CLASS_FLAG_PARAMETER)
        g_upcalls.object_parameter_alloc(x);
    return x;
}

// Creating by name.

static void* construct(zubclass* c, void* a1, void* a2, void* a3, void* a4, void* a5, void* a6,
                       void* a7, void* a8) {
    // All eight words are passed whatever the constructor declares. One with fewer parameters
    // ignores the rest, which rests on the platform's calling convention.
    method make = c && c->constructor ? c->constructor->function : nullptr;
    return make ? make(a1, a2, a3, a4, a5, a6, a7, a8) : nullptr;
}

void* object_new_imp(symbol* name_space, symbol* classname, void* a1, void* a2, void* a3, void* a4,
                     void* a5, void* a6, void* a7, void* a8) {
    return construct(class_findbyname(name_space, classname), a1, a2, a3, a4, a5, a6, a7, a8);
}

// Takes eight words, however many the caller has given.
static void read_words(void* (&words)[8], va_list& list) {
    for (void*& word : words)
        word = va_arg(list, void*);
}

// The parentheses around the name keep a macro of the same name from being expanded here.
void*(object_new)(symbol* name_space, symbol* classname, ...) {
    void* a[8];
    va_list list;
    va_start(list, classname);
    read_words(a, list);
    va_end(list);
    return object_new_imp(name_space, classname, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
}

void* object_new_typed(symbol* name_space, symbol* classname, long count, atom* atoms) {
    return object_new_typed_flags(name_space, classname, count, atoms, 0);
}

// Makes an object from atoms. Depending on the class, the constructor gets the atoms as they are
// or one dictionary made of them. Null if there is no class, no constructor or no dictionary.
void* object_new_typed_flags(symbol* name_space, symbol* classname, long count, atom* atoms,
                             long flags) {
    zubclass* c = class_findbyname(name_space, classname);
    messlist* create = c ? c->constructor : nullptr;
    if (!create)
        return nullptr;
    // Such a constructor takes untyped arguments and can't be called with atoms. A typed wrapper
    // is used in its place if the class has one.
    if (create->types[0] == ATYPE_CANT)
        if (messlist* wrapper = class_typedwrapper_get(c, common_sym(new)))
            create = wrapper;
    if (!create->function)
        return nullptr;
    void* constructors = common_sym(hash_N)->thing;
    if (!(c->flags & CLASS_FLAG_NEWDICTIONARY))
        return typedmess_fun(constructors, create, classname, count, atoms);

    char made = 0;
    // made becomes 1 only if the dictionary was created for this call. One that the caller passed
    // in the first atom leaves it at 0.
    _dictionary* d =
        object_dictionary_fromnewargs(common_sym(hash_P)->thing, c, count, atoms, flags, &made);
    if (!d)
        return nullptr;
    atom argument = {};
    argument.type = ATYPE_OBJ;
    argument.value.as_obj = d;
    symbol* slot = common_sym(hash_D);
    void* const before = slot->thing;
    // Constructors of UI classes also find the dictionary here. The former value is put back
    // afterwards, so that an object made inside another's constructor doesn't take away the outer
    // one's dictionary.
    if (c->flags & CLASS_FLAG_UI)
        slot->thing = d;
    void* x = typedmess_fun(constructors, create, classname, 1, &argument);
    if (c->flags & CLASS_FLAG_UI)
        slot->thing = before;
    // Only after the constructor has returned, and never a dictionary that came from the caller.
    if (made)
        freeobject(d);
    return x;
}

_dictionary* object_dictionaryarg(long count, atom* atoms) {
    if (count < 1 || !atoms || atoms[0].type != ATYPE_OBJ)
        return nullptr;
    void* d = atoms[0].value.as_obj;
    // The atom may hold any pointer, so it is checked to be an object before its class name is
    // asked for.
    return looks_like_object(d) && object_classname_compare(d, common_sym(dictionary))
               ? (_dictionary*)d
               : nullptr;
}

// A copy of what the patcher has in place of the class's prototype, or of the prototype.
static _dictionary* prototype_for(void* patcher, zubclass* c) {
    // What is returned is a clone, never the patcher's own prototype, as the caller adds arguments
    // to it and may free it.
    if (patcher)
        if (void* overridden = object_method(patcher, gensym("getoverriddenprototype"), c))
            return (_dictionary*)object_clone(overridden);
    auto* d = (_dictionary*)g_upcalls.class_cloneprototype(c);
    if (!d)
        d = dictionary_new();
    // By reference, so that the patcher isn't freed along with the dictionary.
    if (d && patcher)
        dictionary_appendobject_flags(d, common_sym(hash_P), patcher, KFLAG_REF);
    return d;
}

// Writes to made only when it creates a dictionary, so the caller has to set it to 0 before.
_dictionary* object_dictionary_fromnewargs(void* patcher, zubclass* c, long count, atom* atoms,
                                           long flags, char* made) {
    _dictionary* d = object_dictionaryarg(count, atoms);
    if (d) {
        // The caller's dictionary is used itself, not a copy, so defaults and arguments end up in
        // it. Its atom is then skipped, as it is no argument.
        g_upcalls.dictionary_copyunique_defaults(d, c);
        ++atoms;
        --count;
    } else {
        d = prototype_for(patcher, c);
        if (!d)
            return nullptr;
        if (made)
            *made = 1;
    }
    if (count <= 0)
        return d;
    // The functions below count in short: 40000 would arrive there as -25536.
    if (count > INT16_MAX) {
        error("%s: %ld arguments are too many", c->name->name, count);
        if (made && *made)
            freeobject(d);
        return nullptr;
    }
    // The number of arguments before the first attribute. For 7 8 @attrint 5 it is 2: stdargs gets
    // 7 and 8, or all four atoms if flags or the class ask for that, and attr_args_dictionary gets
    // the last two.
    const long plain = attr_args_offset((short)count, atoms);
    const bool all = flags & 1 || c->flags & CLASS_FLAG_ALLSTDARGS;
    if (messlist* stdargs = class_fastmess(c, ps_stdargs))
        stdargs->function(d, c->name, all ? count : plain, atoms);
    attr_args_dictionary(d, (short)(count - plain), atoms + plain);
    return d;
}

// Freeing.

// Memory that was freed before is looked at on purpose.
__attribute__((no_sanitize("address"))) long object_isnogood(void* x) {
    // release_memory sets the magic to 0, so an object that was freed is recognized as long as its
    // memory isn't used for something else. Null counts as bad.
    return !x || ((object*)x)->magic != OBJECT_MAGIC;
}

// Counts over all threads, not just the caller's. Tiny objects aren't included, as only let_go
// counts.
long within_freeobject() {
    return s_freeobject_entercount;
}

// KERR_NONE only means that freeobject was called. The object lives on if others still hold it.
long object_free(void* x) {
    if (!x || !((object*)x)->entry)
        return KERR_INVALID_PTR;
    freeobject(x);
    return KERR_NONE;
}

// A subclass without a free function of its own has taken over its superclass's: that one still
// runs only once.
static void call_free_functions(void* x, const zubclass* c) {
    method last = nullptr;
    // From the subclass up to its ancestors, so that each free function still finds what the
    // classes above it have set up.
    for (; c; c = c->superclass)
        if (c->free_function && c->free_function != last) {
            last = c->free_function;
            last(x);
        }
}

// Frees the first element of a chain until none is left. Each unlinks itself.
template <class Element> static void free_chain(Element*& first) {
    while (Element* element = first) {
        freeobject(element);
        // The element is still there, for instance because somebody else holds it. Going on would
        // loop forever. Only the pointers are compared, as the element may be gone.
        if (first == element)
            break;
    }
}

// The global scheduler is never freed, and any other only by the object named as its owner.
static void free_owned_scheduler(void* x, scheduler* s) {
    if (s && s != scheduler_getglobal() && object_attr_getobj(s, gensym("owner")) == x)
        freeobject(s);
}

// The last step for every object. Pointers to it that the kernel keeps are cleared first, so that
// none of them leads to memory that is used anew.
static void release_memory(object* x) {
    symbol* bound = common_sym(hash_X);
    if (bound->thing == x)
        bound->thing = nullptr;
    if (g_zub_newest == x)
        g_zub_newest = nullptr;
    // Must come before the memory is released. attribute_setvalue asks its watch afterwards
    // whether the object is still there.
    ObjectWatch::forget(x);
    x->magic = 0;
    sysmem_freeptr(x);
}

// For objects that can have no extension, inlets, outlets or clocks.
static void free_tiny(object* x, zubclass* c) {
    // Marks the object as being freed while the free functions run. The second call takes the mark
    // away before the memory goes.
    object_infree(x, 1);
    call_free_functions(x, c);
    object_infree(x, 0);
    release_memory(x);
}

// Drops the object's registration. False when others still hold the object.
static bool let_go(object* x) {
    // Counted before the object leaves the registry, so that within_freeobject is already true at
    // that moment. It is taken back if the object stays. Otherwise the count stays raised, and
    // free_full lowers it when the extension is gone.
    ++s_freeobject_entercount;
    if (!object_obex_get(x) || object_unregister(x) != KERR_GENERIC)
        return true;
    --s_freeobject_entercount;
    return false;
}

// Waits for a clock function of the object that another thread runs.
static void purge_clocks(object* x, scheduler* s) {
    if (!(object_obex_flags_get(x) & MOBEX_PURGE_SCHEDULER))
        return;
    // The object's clocks may be with its own scheduler or the global one, so both are purged, but
    // not twice if they are the same.
    scheduler* const global = scheduler_getglobal();
    scheduler_purgeclocks(s ? s : global, x);
    if (s && s != global)
        scheduler_purgeclocks(global, x);
}

// While a client or a free function of the object may free it once more.
static void set_going(object* x, bool on) {
    if (mobex* const record = obex_record(obex_of(x)))
        set_mobex_flag(record, MOBEX_GOING, on);
}

// Everything that needs the extension comes first: notification, scheduler, registration, clocks
// and queue. Then the extension goes, and after it the outlets, the inlets and the memory. Either
// return on the way leaves a living object behind.
static void free_full(object* x, zubclass* c) {
    const bool box = c->flags & CLASS_FLAG_BOX;
    const bool extended = object_obex_get(x);
    if (extended) {
        if (!object_release_canfree(x))
            return;
        // Clients hear of it while the object is still complete, and only if there can be any.
        if (object_heard(x)) {
            set_going(x, true);
            object_notify(x, ps_willfree, nullptr);
            set_going(x, false); // references count again while it leaves the registry
        }
    }
    // Looked up now and kept, as the extension is gone by the time the scheduler is needed for the
    // last time.
    scheduler* const s = box || extended ? scheduler_fromobject(x) : nullptr;
    // From here until the extension is gone, the scheduler must not run a clock of a box.
    critical_region* const region = box && s ? scheduler_get_timer_critical(s) : nullptr;
    if (region)
        critical_enter(region);
    // The region was entered before this and is left further down in both cases, also when the
    // object stays.
    const bool last = let_go(x);
    if (last) {
        set_going(x, true);
        if (c != hashtab_entry_class)
            object_infree(x, 1);
        if (!region) // the free function may release what the clocks' functions use
            purge_clocks(x, s);
        call_free_functions(x, c);
        // Once more, because the free function may have set a clock itself.
        purge_clocks(x, s);
        if (object_obex_flags_get(x) & MOBEX_PURGE_QUEUE)
            sched_purgeqelems(x);
        if (object_obex_needsconsolepurge_get(x)) // after the last line that it posts
            g_upcalls.object_consolepurge(x);
        // Flags can't be read after this, so the checks for queue and console have to stay above.
        object_obex_free_internal(x);
        --s_freeobject_entercount;
    }
    if (region)
        critical_exit(region);
    if (!last)
        return;
    // Not before the region has been left, since the region was got from this scheduler.
    free_owned_scheduler(x, s);
    if (c->flags & CLASS_FLAG_PROXIES)
        proxy_forgetowner(x);
    free_chain(x->outlets);
    free_chain(x->inlets);
    eventcontext_purge(x);
    if (c != hashtab_entry_class)
        object_infree(x, 0);
    release_memory(x);
}

// The one way to the end of an object. A null pointer or a wrong magic is reported and otherwise
// ignored, which also catches a second call while the memory is still unused.
void freeobject(void* x) {
    if (object_isnogood(x)) {
        post("freeobject: %lx: bad object", (unsigned long)x);
        return;
    }
    zubclass* c = header_class(x);
    if (c->tiny)
        free_tiny((object*)x, c);
    else
        free_full((object*)x, c);
}

// Does nothing. The function that clears is object_zero_do.
void object_zero(void*) {
}

void object_zero_do(void* x) {
    const zubclass* c = object_class(x);
    // The header stays, so the object keeps its class and its magic. The comparison also prevents
    // a negative length for a class smaller than its header.
    if (c && c->size > header_size(c))
        memset((char*)x + header_size(c), 0, c->size - header_size(c));
}

// Cloning.

long class_clonable(zubclass* c) {
    return c && class_fastmess(c, ps_object_clone);
}
long object_clonable(void* x) {
    return class_clonable(object_class(x));
}

// Null as well if the class doesn't answer the message. There is no fallback to
// object_clone_generic here.
void* object_clone(void* x) {
    return x ? object_method(x, ps_object_clone) : nullptr;
}

// Copies the fields byte by byte. Pointers in them then belong to both objects, so this only suits
// classes whose fields own nothing.
void* object_clone_generic(void* x) {
    zubclass* c = object_class(x);
    auto* clone = c ? (char*)object_alloc(c) : nullptr;
    if (!clone)
        return nullptr;
    const size_t header = header_size(c);
    void** extension = c->obex_offset > 0 ? (void**)(clone + c->obex_offset) : nullptr;
    // The copy would overwrite the clone's extension with that of the original, and both objects
    // would then free the same one. It is kept here and put back afterwards.
    void* const own = extension ? *extension : nullptr;
    if (c->size > header)
        memcpy(clone + header, (char*)x + header, c->size - header);
    if (extension)
        *extension = own;
    object_attrhash_apply(clone, object_attributes(x));
    return clone;
}

// Subclasses.

zubclass* class_inheritance_stack_get() {
    return inheritance;
}
void class_inheritance_stack_set(zubclass* c) {
    inheritance = c;
}

// Runs the superclass's constructor so that it makes an instance of c. Null if there is no
// superclass or it has no constructor.
void* class_super_construct_imp(zubclass* c, void* a1, void* a2, void* a3, void* a4, void* a5,
                                void* a6, void* a7, void* a8) {
    zubclass* superclass = c ? c->superclass : nullptr;
    if (!superclass)
        return nullptr;
    // An inner constructor keeps the outermost subclass: the instance has to be one of that.
    zubclass* const before = inheritance;
    // Take A, its subclass B and C below that. The constructor of C sets C, then that of B calls
    // this with B. As C descends from B, C stays, and object_alloc for A makes a C.
    const bool inner = before && descends_from(before, c);
    if (!inner)
        inheritance = c;
    void* x = construct(class_findbyname(class_namespace(superclass), superclass->name), a1, a2, a3,
                        a4, a5, a6, a7, a8);
    // Also needed if the constructor gave up before it allocated: the subclass would otherwise be
    // applied to a later object.
    if (!inner) // an inner call leaves it empty once the instance is there
        inheritance = before;
    return x;
}

void*(class_super_construct)(zubclass* c, ...) {
    void* a[8];
    va_list list;
    va_start(list, c);
    read_words(a, list);
    va_end(list);
    return class_super_construct_imp(c, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
