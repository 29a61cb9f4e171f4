// An attribute: where its value stands, how it is read and set, and the filters that it passes.
#include "kernel/attributes/attributes.h"
#include "kernel/attributes/values.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "kernel/text/wholechars.h"
#include "zub/atomarray.h"
#include "zub/atomtext.h"
#include "zub/charset.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <atomic>
#include <climits>
#include <cstring>
#include <mutex>
#include <unordered_map>

// The value stands in the attribute itself.
struct attribute {
    // First in each attribute type, so that a pointer to any of them can be used as an _attr.
    _attr a;
    // Room for `count` elements of the type in `a`. Null when the value is empty or its type has
    // no size, so it must be tested before it is read.
    char* value;
    int64_t count;          // elements
    systhread_mutex* mutex; // guards the value and its count
};

struct attribute_threadspecific {
    _attr a;
    _atomarray* array; // for getters and setters of a class's own
    // The place of this attribute in each thread's map. Keys come from a rising counter and are
    // not used again.
    int64_t key;
};

// The order matters: first_atom and set_atom compare with entry 0 to recognise an attr_offset. The
// names below are references into this array, so the init functions fill both at once.
zubclass* g_attribute_classes[4];
static zubclass*& s_offset_class = g_attribute_classes[0];
static zubclass*& s_attribute_class = g_attribute_classes[1];
static zubclass*& s_offset_array_class = g_attribute_classes[2];
static zubclass*& s_threadspecific_class = g_attribute_classes[3];

symbol* g_sym_atom_long;

// Like element_size, but it posts an error for a type that it does not know. The result is then 0,
// and new_elements turns that into null.
long attribute_sizeof(symbol* type) {
    long size = element_size(element_of(type));
    if (!size)
        error("attribute: unknown type '%s'", type ? type->name : "NULL");
    return size;
}

// What all attributes have in common

void attr_object_setup(void* x, const char* name, symbol* type, long flags, method getter,
                       method setter) {
    _attr* a = (_attr*)x;
    a->name = name ? gensym(name) : common_sym(empty);
    a->type = type;
    a->flags = flags;
    a->get = getter;
    a->set = setter;
    // Without filters attr_getmethod hands out the bare getter and setter. Allocated memory must
    // not decide that, so both start as null.
    a->filter_get = a->filter_set = nullptr;
    a->reserved = nullptr;
}

// Filters belong to the attribute from the moment install_filter takes them, so they end with it.
void attr_object_delete(void* x) {
    _attr* a = (_attr*)x;
    object_free(a->filter_get);
    object_free(a->filter_set);
}

// Meant to follow a plain copy, which leaves both attributes with the same filter pointers. Each
// needs its own, or the second attribute to be freed would free them again.
void attr_object_clone(void* x, void* copy) {
    _attr *a = (_attr*)x, *c = (_attr*)copy;
    c->filter_get = a->filter_get ? (object*)object_clone(a->filter_get) : nullptr;
    c->filter_set = a->filter_set ? (object*)object_clone(a->filter_set) : nullptr;
}

// Even without an attribute the answer is a symbol, so callers can read its name untested.
static symbol* attr_getname(_attr* a) {
    return a ? a->name : common_sym(empty);
}

static symbol* attr_gettype(_attr* a) {
    return a ? a->type : common_sym(empty);
}

// The name appears twice for a reason: the first picks the method, the second is the `selector`
// argument that the filters' methods expect.
static long send_filter(object* filter, long count, atom* atoms, void* owner, _attr* a) {
    return (long)object_method(filter, common_sym(filter), common_sym(filter), count, atoms, owner,
                               a);
}

// Stands in for the getter: the value is read first, then the filter changes the atoms in place.
// What comes back is the getter's result, not the filter's.
static long attr_filterget_wrap(void* owner, _attr* a, long* count, atom** atoms) {
    if (!a || !a->filter_get)
        return KERR_INVALID_PTR;
    long result = (long)a->get(owner, a, count, atoms);
    if (!result) // else there are no atoms
        send_filter(a->filter_get, *count, *atoms, owner, a);
    return result;
}

static long attr_filterset_wrap(void* owner, _attr* a, long count, atom* atoms) {
    if (!a || !a->filter_set)
        return KERR_INVALID_PTR;
    atom filtered[256]; // the caller's atoms stay as they are
    // At most 256 atoms go through a filter: of 300, the last 44 are dropped. Null atoms count as
    // none, which also keeps the copy below from reading them.
    count = atoms ? std::clamp(count, 0L, (long)std::size(filtered)) : 0;
    std::copy_n(atoms, count, filtered);
    send_filter(a->filter_set, count, filtered, owner, a);
    return (long)a->set(owner, a, count, filtered);
}

// Whoever wants the filters to act must take the function from here and not from a->get or a->set.
// Both wrappers take the same arguments as the functions they stand for, so a caller need not know
// which it got.
static method attr_getmethod(_attr* a, symbol* which) {
    if (a && which == common_sym(get))
        return a->filter_get ? (method)attr_filterget_wrap : a->get;
    if (a && which == common_sym(set))
        return a->filter_set ? (method)attr_filterset_wrap : a->set;
    return nullptr;
}

static long attr_getmethodtype(_attr* a, symbol* which) {
    const struct {
        int64_t get, set;
        long type;
    } modes[] = {
        {ATTR_FLAG_GETMODE_D, ATTR_FLAG_SETMODE_D, ATYPE_MODE_D},
        {ATTR_FLAG_GETMODE_B, ATTR_FLAG_SETMODE_B, ATYPE_MODE_B},
        {ATTR_FLAG_GETMODE_C, ATTR_FLAG_SETMODE_C, ATYPE_MODE_C},
        {ATTR_FLAG_GETMODE_A, ATTR_FLAG_SETMODE_A, ATYPE_MODE_A},
    };
    // The first row whose flag is set wins, so the order counts when several are. Without any flag
    // the function takes a list of atoms.
    for (const auto& mode : modes)
        if (a && ((which == common_sym(get) && (a->flags & mode.get)) ||
                  (which == common_sym(set) && (a->flags & mode.set))))
            return mode.type;
    return ATYPE_GIMME;
}

// The flags forbid, so an attribute with none set allows everything. A missing attribute allows
// nothing.
static long attr_canget(_attr* a) {
    return a && !(a->flags & ATTR_FLAG_NOGET);
}

static long attr_canset(_attr* a) {
    return a && !(a->flags & ATTR_FLAG_NOSET);
}

// Separate flags for the user: code may still read or set an attribute that the user may not.
static long attr_usercanget(_attr* a) {
    return a && !(a->flags & ATTR_FLAG_USER_NOGET);
}

static long attr_usercanset(_attr* a) {
    return a && !(a->flags & ATTR_FLAG_USER_NOSET);
}

static long install_filter(object** place, object* filter) {
    // object_getmethod answers method_false for an object without that method. Such an object is
    // refused here, and the caller keeps it.
    if (filter && object_getmethod(filter, common_sym(filter)) == (method)method_false)
        return KERR_GENERIC;
    // The new filter is in place before the old one is freed. Null just takes the old one away,
    // and setting the same filter again must not free it.
    object* old = *place;
    *place = filter;
    if (old && old != filter)
        object_free(old);
    return KERR_NONE;
}

static long attr_filterget(_attr* a, object* filter) {
    return a ? install_filter(&a->filter_get, filter) : (long)KERR_INVALID_PTR;
}

static long attr_filterset(_attr* a, object* filter) {
    return a ? install_filter(&a->filter_set, filter) : (long)KERR_INVALID_PTR;
}

// The filter stays with the attribute; the caller must not free it.
static object* attr_get_filterset(_attr* a) {
    return a ? a->filter_set : nullptr;
}

// A message has the attribute first, the getter wants the owner first. The getter's result is not
// passed on, so callers go by the count and the atoms, as attr_gettext does.
static long attr_getter(_attr* a, void* owner, long* count, atom** atoms) {
    if (method get = attr_getmethod(a, common_sym(get)))
        get(owner, a, count, atoms);
    return KERR_NONE;
}

// Goes through the filter when there is one. KERR_NONE comes back whatever the setter answered.
static long attr_setter(_attr* a, void* owner, long count, atom* atoms) {
    if (method set = attr_getmethod(a, common_sym(set)))
        set(owner, a, count, atoms);
    return KERR_NONE;
}

static void attr_setname(_attr* a, symbol* name) {
    if (a)
        a->name = name ? name : common_sym(empty);
}

// No type and the empty type both mean atoms of any kind.
static symbol* type_or_atom(symbol* type) {
    return type && type != common_sym(empty) ? type : common_sym(atom);
}

static void attr_settype(_attr* a, symbol* type) {
    if (a)
        a->type = type_or_atom(type);
}

// A null function brings back the standard one. Each class has its own, so the attribute is asked
// by message. Any other `which` changes nothing.
static long attr_setmethod(_attr* a, symbol* which, method function) {
    static symbol* get_default = gensym("get_default");
    static symbol* set_default = gensym("set_default");
    if (a && which == common_sym(get))
        a->get = function ? function : (method)object_method(a, get_default);
    else if (a && which == common_sym(set))
        a->set = function ? function : (method)object_method(a, set_default);
    return 0;
}

static void attr_setflags(_attr* a, long flags) {
    if (a)
        a->flags = flags;
}

static long attr_getflags(_attr* a) {
    return a ? a->flags : 0;
}

// A text is cut after `max_chars` characters and a list after `max_atoms` atoms, which " ..."
// shows.
static long attr_gettext(_attr* a, void* owner, long* size, char** text, long max_atoms,
                         long max_chars, long text_flags) {
    // Null pointers are refused, but a text or size of zero behind them is allowed and asks for
    // memory.
    if (!a || !owner || !size || !text)
        return KERR_GENERIC;
    symbol* type = (symbol*)object_method(a, common_sym(gettype));
    long count = 0;
    atom* atoms = nullptr;
    object_method(a, common_sym(get), owner, &count, &atoms);
    // An empty value is no error: text and size stay as the caller set them.
    if (!count || !atoms)
        return KERR_NONE;

    Element kind = element_of(type);
    // Objects, paths and unknown types have no text. For them `whole` stays null and the function
    // returns KERR_NONE further down.
    bool shown = kind != Element::unknown && kind != Element::obj && kind != Element::path;
    long taken = count;
    // A limit on atoms is not applied to symbols and mixed atoms; for those only the limit on
    // characters counts.
    if (max_atoms > 0 && kind != Element::sym && kind != Element::whole_atom)
        taken = std::min(count, max_atoms);
    long whole_size = 0;
    char* whole = nullptr;
    long result = KERR_NONE;
    if (shown)
        result = atom_gettext(taken, atoms, &whole_size, &whole, text_flags);
    sysmem_freeptr(atoms);
    if (!whole)
        return result;

    bool cut = taken < count;
    size_t length = strlen(whole);
    // The limit is in characters, the length in bytes. "héllo" cut after 2 characters keeps 3
    // bytes, since é takes two in UTF-8.
    if (max_chars > 0 && charset_utf8_count(whole, nullptr) > max_chars) {
        length = charset_utf8_offset(whole, max_chars, nullptr) - whole;
        cut = true;
    }
    // Memory for the caller, with room for the closing zero and, after a cut, for the dots. A cut
    // text of 3 bytes gets 3 + 1 + 5 = 9.
    if (!*text || !*size) {
        *size = length + 1 + (cut ? 5 : 0);
        *text = (char*)sysmem_newptr(*size);
    }
    if (*text && *size > 0) {
        size_t room = *size - 1;
        // The caller's memory may be smaller than the text. It is then shortened to whole
        // characters, so that no half of one is left at the end.
        if (length > room)
            length = whole_characters(whole, room);
        memcpy(*text, whole, length);
        // The dots take what room is left. With room for 10 bytes and a text of 8, just " ." fits.
        // A text shortened for lack of room alone gets no dots.
        size_t dots = cut ? std::min(room - length, (size_t)4) : 0;
        memcpy(*text + length, " ...", dots);
        (*text)[length + dots] = 0;
    } else {
        *size = 0;
        result = KERR_OUT_OF_MEMORY;
    }
    sysmem_freeptr(whole);
    return result;
}

// The arguments that a message for this attribute takes: $1 $2 ...
static long attr_getformat(_attr* a, void* owner, long* count, atom** atoms) {
    long n = (long)object_method(a, common_sym(getsize));
    // For longer attributes the size may be more than what is in use, so the present value is
    // counted instead: an array of 32 with 3 elements in use gives $1 $2 $3. Up to 4, the size
    // itself is taken.
    if (n > 4) {
        long present = 0;
        atom* value = nullptr;
        object_method(a, common_sym(get), owner, &present, &value);
        if (present && value) {
            n = present;
            sysmem_freeptr(value);
        }
    }
    // At least one argument and at most nine, $1 to $9. A failure is answered with 0, because this
    // function returns a count and not an error.
    if (attr_atoms_out(std::clamp(n, 1L, 9L), count, atoms))
        return 0;
    // Runs to *count and not to n, since that is how many atoms there is room for.
    for (long i = 0; i < *count; ++i) {
        (*atoms)[i].type = ATYPE_DOLLAR;
        (*atoms)[i].value.as_long = i + 1;
    }
    return *count;
}

// object_register takes the object last; a message has it first.
static void* attr_register(_attr* a, symbol* name_space, symbol* name) {
    return object_register(name_space, name, a);
}

// The messages shared by the four classes. make_class adds them before a class's own, so that
// "settype" of the class `attribute` can take the place of the common one.
void attr_setup_class(zubclass* c) {
    class_addmessages(c, {
                             {"getname", (method)attr_getname},
                             {"gettype", (method)attr_gettype},
                             {"getmethod", (method)attr_getmethod},
                             {"getmethodtype", (method)attr_getmethodtype},
                             {"canget", (method)attr_canget},
                             {"canset", (method)attr_canset},
                             {"usercanget", (method)attr_usercanget},
                             {"usercanset", (method)attr_usercanset},
                             {"filterget", (method)attr_filterget},
                             {"filterset", (method)attr_filterset},
                             {"get_filterset", (method)attr_get_filterset},
                             {"get", (method)attr_getter},
                             {"set", (method)attr_setter},
                             {"gettext", (method)attr_gettext},
                             {"setname", (method)attr_setname},
                             {"settype", (method)attr_settype},
                             {"setmethod", (method)attr_setmethod},
                             {"setflags", (method)attr_setflags},
                             {"getflags", (method)attr_getflags},
                             {"getformat", (method)attr_getformat},
                             {"register", (method)attr_register},
                             {"class_attribute", (method)method_true},
                         });
}

// A value inside the attribute

namespace {
struct AttributeLock {
    // Unlocks at the end of its block, on each way out. While it lives, nothing may be called that
    // could read or set the same attribute in this thread, or the mutex would be taken twice.
    explicit AttributeLock(attribute* locked) : x(locked) { systhread_mutex_lock(x->mutex); }
    ~AttributeLock() { systhread_mutex_unlock(x->mutex); }
    attribute* x;
};
} // namespace

// Zeroed room for the elements. Null when there is nothing to make, when the size is unknown or
// when count * size would overflow, so callers must tell an empty request from a failure
// themselves.
static char* new_elements(long count, long size) {
    return size && count > 0 && count <= LONG_MAX / size ? (char*)sysmem_newptrclear(count * size)
                                                         : nullptr;
}

static long attribute_method_get(void* owner, attribute* x, long* count, atom** atoms) {
    if (!x)
        return KERR_INVALID_PTR;
    // Held from the count to the last element, so that another thread cannot swap the value in
    // between.
    AttributeLock hold(x);
    if (long result = attr_atoms_out(x->count, count, atoms))
        return result;
    Element kind = element_of(x->a.type);
    // Paths are not read from here, and without a value there is nothing to read. Both are passed
    // on as unknown, so that no memory is taken for elements.
    if (kind == Element::path || !x->value)
        kind = Element::unknown;
    for (long i = 0; i < *count; ++i)
        element_read(kind, x->value + i * element_size(kind), *atoms + i);
    return KERR_NONE;
}

static long attribute_method_set(void* owner, attribute* x, long count, atom* atoms) {
    if (!x)
        return KERR_INVALID_PTR;
    // Converted before the lock: that may post a line, whose listeners may read this very value.
    const Element kind = element_of(x->a.type);
    // Zero for an unknown type. In that case attribute_sizeof below posts the error, new_elements
    // gives null, and the setter fails with the old value kept.
    const long size = element_size(kind);
    char small[256];
    char* value = nullptr;
    // No atoms leave `value` null, which the swap at the end turns into an empty value.
    if (count > 0 && atoms) {
        // Up to 256 bytes are converted on the stack, which is 32 doubles at 8 bytes each. More
        // goes into fresh memory that later becomes the value itself.
        value = size && count <= (long)sizeof small / size
                    ? small
                    : new_elements(count, size ? size : attribute_sizeof(x->a.type));
        if (!value)
            return KERR_OUT_OF_MEMORY;
        for (long i = 0; i < count && kind != Element::path; ++i)
            element_write(kind, value + i * size, atoms + i);
    }
    if (value == small) {
        {
            AttributeLock hold(x);
            // With the same number of elements the old room is filled again, so that repeated
            // setting does not allocate.
            if (x->value && x->count == count) { // the usual case
                memcpy(x->value, small, count * size);
                return KERR_NONE;
            }
        }
        // Allocated between the two locks and not under one. Another thread may set the attribute
        // meanwhile; the swap below replaces the value as a whole, so that does no harm.
        if (!(value = new_elements(count, size)))
            return KERR_OUT_OF_MEMORY;
        memcpy(value, small, count * size);
    }
    {
        AttributeLock hold(x);
        // Readers see the old value with its count or the new one with its count, as both change
        // under one lock. Afterwards `value` holds the old memory, which is freed outside the
        // lock.
        std::swap(x->value, value);
        x->count = x->value ? count : 0;
    }
    sysmem_freeptr(value);
    return KERR_NONE;
}

static long attribute_getsize(attribute* x) {
    return x ? x->count : 0;
}

// Keeps what fits: from 2 elements to 4, the first two stay and the others are zero; from 4 to 2,
// the last two are lost. A negative count is taken as 0.
static void attribute_setsize(attribute* x, long count) {
    count = std::max(count, 0L);
    if (!x || count == x->count)
        return;
    long size = attribute_sizeof(x->a.type);
    char* value = new_elements(count, size);
    // Without memory the attribute stays as it was. A null for a count of 0 is no failure and goes
    // on to empty the value.
    if (count && size && !value)
        return;
    {
        AttributeLock hold(x);
        // Copied under the lock, so that a value set just before is not lost.
        if (value && x->value)
            memcpy(value, x->value, std::min((int64_t)count, x->count) * size);
        std::swap(x->value, value);
        x->count = count;
    }
    sysmem_freeptr(value);
}

// Elements of another type start from nothing: neither their size nor their bits would fit.
static void attribute_settype(attribute* x, symbol* type) {
    type = type_or_atom(type);
    // The same type again keeps the value.
    if (!x || type == x->a.type)
        return;
    long size = attribute_sizeof(type);
    char* value = new_elements(x->count, size);
    // On failure type and value both stay, because one without the other would make the elements
    // unreadable.
    if (x->count && size && !value)
        return;
    {
        AttributeLock hold(x);
        std::swap(x->value, value);
        x->a.type = type;
    }
    sysmem_freeptr(value);
}

// Answers attr_setmethod when a getter is to go back to the standard one.
static method attribute_get_default(attribute* x) {
    return (method)attribute_method_get;
}

static method attribute_set_default(attribute* x) {
    return (method)attribute_method_set;
}

void* attribute_new(const char* name, symbol* type, long flags, method getter, method setter) {
    attribute* x = (attribute*)object_alloc(s_attribute_class);
    if (!x)
        return nullptr;
    attr_object_setup(x, name, type_or_atom(type), flags,
                      getter ? getter : (method)attribute_method_get,
                      setter ? setter : (method)attribute_method_set);
    // A new attribute holds one zeroed element, so it can be read before it is set.
    x->count = 1;
    x->value = new_elements(1, attribute_sizeof(x->a.type));
    systhread_mutex_new(&x->mutex, SYSTHREAD_MUTEX_NORMAL);
    return x;
}

// The value and the mutex belong to this attribute alone; the clone below makes its own of each
// for that reason.
static void attribute_free(attribute* x) {
    attr_object_delete(x);
    sysmem_freeptr(x->value);
    systhread_mutex_free(x->mutex);
}

static void* attribute_clone(attribute* x) {
    attribute* copy = (attribute*)object_clone_generic(x);
    if (!copy)
        return nullptr;
    // The plain copy still shares filters, mutex and value with the original. All three are
    // replaced before anyone else sees the copy.
    attr_object_clone(x, copy);
    systhread_mutex_new(&copy->mutex, SYSTHREAD_MUTEX_NORMAL);
    // Locks the original, so that the elements copied match the count. The copy needs no lock, as
    // no other thread knows it yet.
    AttributeLock hold(x);
    long size = element_size(element_of(x->a.type));
    copy->value = x->value ? new_elements(x->count, size) : nullptr;
    // The count is taken over when the value was copied or when there was none to copy. It is 0
    // only if the memory could not be had.
    copy->count = copy->value || !x->value ? x->count : 0;
    if (copy->value)
        memcpy(copy->value, x->value, x->count * size);
    return copy;
}

// A value for each thread

static std::atomic<int64_t> s_threadspecific_serial;

namespace {
// By key, so that a new attribute at a freed one's address starts from nothing.
struct ThreadValues : std::unordered_map<int64_t, long> {
    // The map goes when its thread ends, while an attribute may be read or freed after that in the
    // same thread. The flag is a plain bool outside the map and can still be asked then, so it is
    // tested before each access.
    ~ThreadValues() { gone = true; }
    static thread_local bool gone; // objects may outlive the thread that reads them
};
} // namespace
thread_local bool ThreadValues::gone;
static thread_local ThreadValues s_thread_values;

// A thread that has not set the attribute reads 0, whatever other threads have set.
static long attribute_threadspecific_method_get(void* owner, attribute_threadspecific* x,
                                                long* count, atom** atoms) {
    if (!x)
        return KERR_INVALID_PTR;
    if (long result = attr_atoms_out(1, count, atoms))
        return result;
    long value = 0;
    if (!ThreadValues::gone)
        if (auto found = s_thread_values.find(x->key); found != s_thread_values.end())
            value = found->second;
    // The caller may have offered no room, so the count is checked before writing.
    if (*count)
        atom_setlong(*atoms, value);
    return KERR_NONE;
}

// A map may throw when it grows. The exception is caught here and returned as a code, so that it
// does not run through callers that go by codes.
static long attribute_threadspecific_method_set(void* owner, attribute_threadspecific* x,
                                                long count, atom* atoms) try {
    if (!x)
        return KERR_INVALID_PTR;
    if (ThreadValues::gone)
        return KERR_GENERIC;
    // Only the first atom counts, and as a whole number. Setting without atoms removes the entry,
    // and the thread reads 0 again.
    if (count > 0 && atoms)
        s_thread_values[x->key] = atom_getlong(atoms);
    else
        s_thread_values.erase(x->key);
    return KERR_NONE;
} catch (const std::bad_alloc&) {
    return KERR_OUT_OF_MEMORY;
}

static long attribute_threadspecific_getsize(void* x) {
    return 1;
}

// Each thread holds one number, so a new size is accepted without effect.
static void attribute_threadspecific_setsize(void* x, long count) {
}

static method attribute_threadspecific_get_default(void* x) {
    return (method)attribute_threadspecific_method_get;
}

static method attribute_threadspecific_set_default(void* x) {
    return (method)attribute_threadspecific_method_set;
}

void* attribute_threadspecific_new(const char* name, symbol* type, long flags, method getter,
                                   method setter) {
    auto* x = (attribute_threadspecific*)object_alloc(s_threadspecific_class);
    if (!x)
        return nullptr;
    attr_object_setup(x, name, type_or_atom(type), flags,
                      getter ? getter : (method)attribute_threadspecific_method_get,
                      setter ? setter : (method)attribute_threadspecific_method_set);
    x->array = atomarray_new(0, nullptr);
    // The atomic counter gives each attribute its own key, even when several threads make
    // attributes at once. The first key is 1.
    x->key = ++s_threadspecific_serial;
    return x;
}

static void attribute_threadspecific_free(attribute_threadspecific* x) {
    attr_object_delete(x);
    object_free(x->array);
    // Entries left in other threads are not found again, because no later attribute gets this key.
    if (!ThreadValues::gone)
        s_thread_values.erase(x->key); // other threads keep theirs until they end
}

static void* attribute_threadspecific_clone(attribute_threadspecific* x) {
    auto* copy = (attribute_threadspecific*)object_clone_generic(x);
    if (!copy)
        return nullptr;
    attr_object_clone(x, copy);
    // Freeing an attribute frees its array, so two of them must not share one.
    copy->array = x->array ? atomarray_duplicate(x->array) : nullptr;
    // A new key makes the copy start at 0 in each thread; the values of the original are not taken
    // over.
    copy->key = ++s_threadspecific_serial;
    return copy;
}

// A value inside the owner

long attr_offset_get(void* owner, attr_offset* x, long* count, atom** atoms) {
    // The value is memory of the owner, so without an owner there is nothing to read. No lock is
    // taken here, unlike for a value kept in the attribute.
    if (!x || !owner)
        return KERR_INVALID_PTR;
    if (long result = attr_atoms_out(1, count, atoms))
        return result;
    if (*count)
        element_read(element_of(x->a.type), (char*)owner + x->offset, *atoms);
    return KERR_NONE;
}

// Needs at least one atom: an empty value is refused and the field stays as it was. Further atoms
// are ignored.
long attr_offset_set(void* owner, attr_offset* x, long count, atom* atoms) {
    if (!x || !owner || count < 1 || !atoms)
        return KERR_INVALID_PTR;
    element_write(element_of(x->a.type), (char*)owner + x->offset, atoms);
    return KERR_NONE;
}

static long attr_offset_getsize(void* x) {
    return 1;
}

// Changes where the value is sought and moves nothing. The new place must hold the attribute's
// type.
static long attr_offset_offset(attr_offset* x, long offset) {
    if (!x)
        return KERR_INVALID_PTR;
    x->offset = offset;
    return KERR_NONE;
}

static long attr_offset_getoffset(attr_offset* x) {
    return x ? x->offset : 0;
}

static method attr_offset_get_default(void* x) {
    return (method)attr_offset_get;
}

static method attr_offset_set_default(void* x) {
    return (method)attr_offset_set;
}

// The offset is counted in bytes from the start of the owner, as offsetof gives it. The type is
// taken as given, without the change to atoms that attribute_new makes, and must fit the field
// there.
void* attr_offset_new(const char* name, symbol* type, long flags, method getter, method setter,
                      long offset) {
    attr_offset* x = (attr_offset*)object_alloc(s_offset_class);
    if (!x)
        return nullptr;
    attr_object_setup(x, name, type, flags, getter ? getter : (method)attr_offset_get,
                      setter ? setter : (method)attr_offset_set);
    x->offset = offset;
    return x;
}

static void attr_offset_free(attr_offset* x) {
    attr_object_delete(x);
}

// The value stays in the owner, so the filters are all that the copy needs for itself.
static void* attr_offset_clone(attr_offset* x) {
    void* copy = object_clone_generic(x);
    if (copy)
        attr_object_clone(x, copy);
    return copy;
}

// An array inside the owner

static long attr_offset_array_get(void* owner, attr_offset_array* x, long* count, atom** atoms) {
    if (!x || !owner)
        return KERR_INVALID_PTR;
    // An offset_count of 0 means that the owner keeps no count, and the whole array is the value.
    // With a size of 8 and a count field of 3, three atoms come out; without the field, eight. A
    // negative count reads as 0.
    long present = x->offset_count ? *(int64_t*)((char*)owner + x->offset_count) : x->size;
    if (long result = attr_atoms_out(std::max(present, 0L), count, atoms))
        return result;
    Element kind = element_of(x->a.type);
    const char* first = (char*)owner + x->offset;
    for (long i = 0; i < *count; ++i)
        element_read(kind, first + i * element_size(kind), *atoms + i);
    return KERR_NONE;
}

static long attr_offset_array_set(void* owner, attr_offset_array* x, long count, atom* atoms) {
    if (!x || !owner)
        return KERR_INVALID_PTR;
    // Never more than the array has room for: of 12 atoms for a size of 8, the last four are
    // dropped. This keeps the writes inside the owner.
    count = atoms ? std::clamp(count, 0L, std::max((long)x->size, 0L)) : 0;
    Element kind = element_of(x->a.type);
    long size = element_size(kind);
    char* first = (char*)owner + x->offset;
    for (long i = 0; i < count; ++i)
        element_write(kind, first + i * size, atoms + i);
    // With a count field the elements past the count keep old contents, as the getter does not go
    // there. Without one the getter gives the whole array, so the rest is zeroed: three numbers
    // for a size of 4 leave a 0 at the end. Arrays of atoms and of paths keep their old rest.
    if (x->offset_count)
        *(int64_t*)((char*)owner + x->offset_count) = count;
    else if (count < x->size && kind != Element::whole_atom && kind != Element::path)
        memset(first + count * size, 0, (x->size - count) * size);
    return KERR_NONE;
}

// The field must be an int64_t in the owner. 0 switches back to a value of full size.
static long attr_offset_array_offsetcount(attr_offset_array* x, long offset) {
    if (!x)
        return KERR_INVALID_PTR;
    x->offset_count = offset;
    return KERR_NONE;
}

static long attr_offset_array_getoffsetcount(attr_offset_array* x) {
    return x ? x->offset_count : 0;
}

// Only notes how many elements there is room for. The array lies in the owner and does not grow,
// so a larger number than it really has would let the setter write past it.
static long attr_offset_array_size(attr_offset_array* x, long size) {
    if (!x)
        return KERR_INVALID_PTR;
    x->size = size;
    return KERR_NONE;
}

// The room and not the number in use; attr_getformat therefore reads the value itself when this is
// large.
static long attr_offset_array_getsize(attr_offset_array* x) {
    return x ? x->size : 0;
}

static method attr_offset_array_get_default(void* x) {
    return (method)attr_offset_array_get;
}

static method attr_offset_array_set_default(void* x) {
    return (method)attr_offset_array_set;
}

// Mind the order: the offset of the count comes before that of the array. Both are longs, so the
// compiler does not notice when they are swapped.
void* attr_offset_array_new(const char* name, symbol* type, long size, long flags, method getter,
                            method setter, long offset_count, long offset) {
    attr_offset_array* x = (attr_offset_array*)object_alloc(s_offset_array_class);
    if (!x)
        return nullptr;
    attr_object_setup(x, name, type, flags, getter ? getter : (method)attr_offset_array_get,
                      setter ? setter : (method)attr_offset_array_set);
    x->offset = offset;
    x->size = size;
    x->offset_count = offset_count;
    return x;
}

static void attr_offset_array_free(attr_offset_array* x) {
    attr_object_delete(x);
}

// The cast holds because attr_offset_clone uses the pointer for the generic copy and the common
// part alone.
static void* attr_offset_array_clone(attr_offset_array* x) {
    return attr_offset_clone((attr_offset*)x);
}

// Start

static zubclass* make_class(const char* name, method constructor, method free_function, long size,
                            std::initializer_list<messagerow> methods) {
    zubclass* c = class_new(name, constructor, free_function, size, nullptr, ATYPE_CANT, 0);
    // Common messages first, then the class's own, and registering last, when the class is
    // complete.
    attr_setup_class(c);
    class_addmessages(c, methods);
    class_register(common_sym(nobox), c);
    return c;
}

static void attribute_init() {
    s_attribute_class =
        make_class("attribute", (method)attribute_new, (method)attribute_free, sizeof(attribute),
                   {
                       {"getsize", (method)attribute_getsize},
                       {"size", (method)attribute_setsize},
                       {"settype", (method)attribute_settype},
                       {"object_clone", (method)attribute_clone},
                       {"get_default", (method)attribute_get_default},
                       {"set_default", (method)attribute_set_default},
                   });
}

// Has no "settype" of its own: the values are kept as longs whatever the type, so a new type
// leaves them alone.
static void attribute_threadspecific_init() {
    s_threadspecific_class =
        make_class("attribute_threadspecific", (method)attribute_threadspecific_new,
                   (method)attribute_threadspecific_free, sizeof(attribute_threadspecific),
                   {
                       {"getsize", (method)attribute_threadspecific_getsize},
                       {"size", (method)attribute_threadspecific_setsize},
                       {"object_clone", (method)attribute_threadspecific_clone},
                       {"get_default", (method)attribute_threadspecific_get_default},
                       {"set_default", (method)attribute_threadspecific_set_default},
                   });
}

// The common "settype" is enough here too, since it changes how the owner's memory is read but not
// the memory.
static void attr_offset_init() {
    s_offset_class = make_class("attr_offset", (method)attr_offset_new, (method)attr_offset_free,
                                sizeof(attr_offset),
                                {
                                    {"getsize", (method)attr_offset_getsize},
                                    {"offset", (method)attr_offset_offset},
                                    {"getoffset", (method)attr_offset_getoffset},
                                    {"object_clone", (method)attr_offset_clone},
                                    {"get_default", (method)attr_offset_get_default},
                                    {"set_default", (method)attr_offset_set_default},
                                });
}

// "offset" and "getoffset" are handled by the functions of attr_offset. That works only while
// `offset` stands at the same place in both structures.
static void attr_offset_array_init() {
    s_offset_array_class =
        make_class("attr_offset_array", (method)attr_offset_array_new,
                   (method)attr_offset_array_free, sizeof(attr_offset_array),
                   {
                       {"offset", (method)attr_offset_offset},
                       {"getoffset", (method)attr_offset_getoffset},
                       {"offsetcount", (method)attr_offset_array_offsetcount},
                       {"getoffsetcount", (method)attr_offset_array_getoffsetcount},
                       {"size", (method)attr_offset_array_size},
                       {"getsize", (method)attr_offset_array_getsize},
                       {"object_clone", (method)attr_offset_array_clone},
                       {"get_default", (method)attr_offset_array_get_default},
                       {"set_default", (method)attr_offset_array_set_default},
                   });
}

// The four attribute classes come before the filters, because attr_filter_clip_init makes
// attributes with attr_offset_new. No attribute can be made before this has run, as the
// constructors allocate from the classes set here.
void attr_init() {
    attribute_init();
    attribute_threadspecific_init();
    attr_offset_init();
    attr_offset_array_init();
    attr_filter_clip_init();
    attr_filter_proc_init();
    g_sym_atom_long = gensym("atom_long");
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
