/*
 * Keeps pointers in a doubly linked list that may change while walks over it are under way. A walk
 * holds no lock during its calls and counts itself in iterations; an element taken out meanwhile,
 * other than the one in hand, is emptied and stays until the walks have ended and sweep frees it.
 * Some lookups leave their place in cache or hint, which makes the next lookup nearby short. The
 * flags of list and element decide whether a deleted pointer is freed as an object, freed as
 * memory or left alone.
 */
#include "kernel/containers/linklist.h"

#include "kernel/containers/light.h"
#include "kernel/containers/listbody.h"
#include "kernel/object/class.h"
#include "kernel/object/messagerow.h"
#include "zub/object.h"
#include "zub/random.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>

zubclass* linklist_class;

namespace {

using test = long (*)(void*, void*);

// Either flag, on the list or on the element, means that the pointer isn't the list's to free.
constexpr uint64_t kept = KFLAG_REF | KFLAG_DATA;
// A list with either flag holds things that can't be sent messages.
constexpr uint64_t no_objects = KFLAG_DATA | KFLAG_MEMORY;

// KFLAG_MEMORY counts on the list alone, the flags in kept on both sides. A new list has
// KFLAG_OBJ, so its pointers go to freeobject, but an element with KFLAG_REF in that list keeps
// its pointer alive.
void release(uint64_t listflags, uint64_t elemflags, void* thing) {
    if (!thing || ((listflags | elemflags) & kept))
        return;
    if (listflags & KFLAG_MEMORY)
        sysmem_freeptr(thing);
    else
        freeobject(thing);
}

// Tries the cached element and its neighbours before it searches from the head. A pointer that is
// in the list twice may therefore be found at either place. Null is never found, because emptied
// elements hold null. The caller holds the list.
linklistelem* find(_linklist* x, void* thing) {
    if (!thing)
        return nullptr;
    linklistelem* e = peek(x->cache);
    if (e)
        for (linklistelem* near : {e, e->prev, e->next})
            if (near && near->thing == thing)
                return near;
    for (e = x->head; e && e->thing != thing; e = e->next)
        ;
    return e;
}

// Goes from whatever is nearest: an end, or the place found last, so that a loop over all positions
// takes one step for each. The hint is a single word, since lists without locks are read by several
// threads.
linklistelem* at(_linklist* x, long index) {
    if (index < 0 || index >= x->count)
        return nullptr;
    // The upper 16 bits are a position, the lower 48 the address of the element there; zero means
    // no hint. Positions above 65535 don't fit and leave the older hint in place.
    const uint64_t hint = peek(body(x)->hint);
    long from = hint >> 48;
    linklistelem* e = (linklistelem*)(hint & 0xffffffffffff);
    // With 1000 elements and a hint at 500, position 510 takes 10 steps from the hint, position
    // 990 takes 9 from the tail, and position 3 takes 3 from the head.
    if (!e || index < std::abs(index - from)) {
        e = x->head;
        from = 0;
    }
    if (x->count - 1 - index < std::abs(index - from)) {
        e = x->tail;
        from = x->count - 1;
    }
    for (; from < index; ++from)
        e = e->next;
    for (; from > index; --from)
        e = e->prev;
    if (index <= UINT16_MAX)
        poke(body(x)->hint, (uint64_t)e | (uint64_t)index << 48);
    return e;
}

// Elements that were emptied during a walk stand in front until the sweep.
bool stays_ahead(const linklistelem* a, const linklistelem* b, method cmpfn) {
    // The comparison answers nonzero when its first argument may go first. If it answers 0 for
    // equals, as a plain less-than does, the right one of two equal things goes ahead; if it
    // answers nonzero for them, they keep their order.
    return !a->thing || (b->thing && ((test)cmpfn)(a->thing, b->thing));
}

// The memory comes uncleared, since the class asks for no zeroing and light_new sets the header
// only. A member added to listbody has to be set here, too.
void start(listbody* x, long locktype, long readonly) {
    x->count = 0;
    x->head = x->tail = x->cache = x->iterating = nullptr;
    x->readonly = readonly;
    x->lock = nullptr;
    x->flags = KFLAG_OBJ;
    x->iterations = 0;
    x->sweep = 0;
    x->locktype = locktype;
    new (&x->mutex) wordlock;
    x->hint = 0;
    x->buried = nullptr;
    new (&x->index) keyindex{};
    // A list that begins read-only with lock type 0 has no lock yet; linklist_readonly makes it
    // once the list is opened for changes.
    if (locktype != 0 || !readonly)
        linklist_lock_new(x);
}

_linklist* make(long locktype, long readonly) {
    linklist_initclass();
    listbody* x = (listbody*)object_alloc(linklist_class);
    if (x)
        start(x, locktype, readonly);
    return x;
}

// A walk that a thread is in, innermost first, so that the end of an inner walk can tell the list
// which element the outer one has in hand.
struct walker {
    _linklist* over;
    linklistelem* current;
    walker* outer;
};
// Points into the stack frames of running walks, so a walk has to take itself off before it
// returns.
__thread walker* walkers __attribute__((tls_model("initial-exec")));

// The first test spares the lock when there is nothing to do. The second one counts: until the
// lock was taken, another walk may have begun or another thread may have swept.
void sweep(_linklist* x) {
    if (!peek(x->sweep) || peek(x->iterations))
        return;
    listhold hold(x, listhold::writing);
    if (!x->sweep || peek(x->iterations))
        return;
    poke(x->sweep, 0);
    for (linklistelem *e = x->head, *next; e; e = next) {
        next = e->next;
        if (e->removed) {
            elem_unlink(x, e);
            elem_free(e);
        }
    }
    // Elements from drop_all are chained by prev, because walks still needed their next.
    for (linklistelem *e = body(x)->buried, *next; e; e = next) {
        next = e->prev;
        elem_free(e);
    }
    body(x)->buried = nullptr;
}

// Hands every held pointer to `visit`, without the lock, until it answers true. An element that is
// removed meanwhile stays linked unless it is the one in hand, so the way on is always there.
// Without `in_hand` that one stays, too.
template <bool in_hand = true, class Visit>
__attribute__((always_inline)) inline bool walk(_linklist* x, Visit visit) {
    bool stopped = false;
    {
        listhold hold(x, listhold::reading);
        // Raised before the first element is read: from here on, removed elements have to outlast
        // this walk.
        __atomic_add_fetch(&x->iterations, 1, __ATOMIC_RELAXED);
        walker self{x, nullptr, walkers};
        walkers = &self;
        linklistelem* e = x->head;
        const auto take_in_hand = [&] {
            self.current = in_hand ? e : nullptr;
            poke(x->iterating, self.current);
        };
        // The way of lists that take no locks, until a call makes the list take some.
        while (e && !stopped && !hold.held()) {
            // Read before the call, since the call may take out the element in hand and have it
            // freed at once. If the next one is removed meanwhile, it stays readable, and the loop
            // passes over it because its thing is null.
            linklistelem* const next = e->next;
            if (void* const thing = e->thing) {
                take_in_hand();
                stopped = visit(e, thing);
                // The call may have ended the read-only state through linklist_readonly. The
                // second loop then goes on with the lock.
                if (!peek(x->readonly))
                    hold.take();
            }
            e = next;
        }
        while (e && !stopped) {
            linklistelem* const next = e->next;
            if (void* const thing = e->thing) {
                take_in_hand();
                // The visitor may change this list, or wait for a thread that does, so it runs
                // without the lock. The lock is back before the loop moves on.
                hold.drop();
                stopped = visit(e, thing);
                hold.take();
            }
            e = next;
        }
        // When the call for an element walks the same list again, the inner walk overwrites
        // iterating. The outer walk's element goes back there, so that the rest of its call can
        // still take it out at once. Walks over other lists in between are skipped.
        walkers = self.outer;
        walker* outer = self.outer;
        while (outer && outer->over != x)
            outer = outer->outer;
        poke(x->iterating, outer ? outer->current : nullptr);
        // With the lock: whoever leaves an element to the walks' end knows that the end is to come.
        __atomic_sub_fetch(&x->iterations, 1, __ATOMIC_RELEASE);
    }
    // Comes after the hold has ended, as sweep takes the lock for writing itself. While another
    // walk is under way it does nothing, and a later walk's end sweeps instead.
    if (peek(x->sweep))
        sweep(x);
    return stopped;
}

// In the waiting state the pointer is out of the list, but its element stays linked until a sweep.
enum removal { absent, waiting, gone };

// Takes out the element that `find` answers, and releases what it held as the flags say. That
// happens without the lock: its free function may use the list.
template <class Find> removal remove(_linklist* x, bool releasing, Find find) {
    void* thing;
    uint64_t flags;
    bool at_once;
    {
        listhold hold(x, listhold::writing);
        linklistelem* const e = find();
        if (!e)
            return absent;
        // The element may be gone after elem_remove, so its flags are read first.
        flags = e->flags;
        thing = elem_remove(x, e, &at_once);
    }
    if (releasing)
        release(x->flags, flags, thing);
    return at_once ? gone : waiting;
}

// Answers 0 only if the element went at once. When it has to wait for a walk the answer is -1,
// although its pointer was taken out, and released if asked for. remove_index does the same, while
// remove_thing counts both as success.
long remove_elem(_linklist* x, linklistelem* e, bool releasing) {
    return x && remove(x, releasing, [=] { return e; }) == gone ? 0 : -1;
}

long remove_index(_linklist* x, long index, bool releasing) {
    return x && remove(x, releasing, [=] { return at(x, index); }) == gone ? index : -1;
}

long remove_thing(_linklist* x, void* thing, bool releasing) {
    return x && remove(x, releasing, [=] { return find(x, thing); }) != absent ? 0 : -1;
}

// Empties the list. Walks that are under way may still read the elements: they keep their links
// forward and go with the next sweep.
void drop_all(_linklist* x, bool releasing) {
    // The caller holds the list for writing. The list is made empty before the first pointer is
    // released, so nothing reaches the departing elements from the head any more.
    linklistelem* e = x->head;
    x->head = x->tail = nullptr;
    poke(x->cache, nullptr);
    poke(x->iterating, nullptr);
    poke(body(x)->hint, 0);
    poke(x->count, 0);
    for (linklistelem* next; e; e = next) {
        next = e->next;
        void* const thing = e->thing;
        const uint64_t flags = e->flags;
        // From here on the element isn't touched; next, the pointer and the flags were read
        // before.
        elem_retire(body(x), e);
        if (releasing)
            release(x->flags, flags, thing);
    }
}

linklistelem* move(_linklist* x, void* thing, void* reference, bool after) {
    if (!x)
        return nullptr;
    listhold hold(x, listhold::writing);
    linklistelem* e = find(x, thing);
    linklistelem* r = find(x, reference);
    // Nothing moves unless both are in the list, and the answer is null then. A pointer that is
    // its own reference stays where it is and counts as moved.
    if (!e || !r || e == r)
        return r ? e : nullptr;
    elem_unlink(x, e);
    // r->next has to be read after the unlinking. When B goes after A in A B C, it is C by then;
    // read earlier, it would be B itself. Null stands for the end of the list.
    elem_link(x, e, after ? r->next : r);
    poke(x->cache, e); // the next one often goes beside it
    return e;
}

linklistelem* insert_at(_linklist* x, void* thing, void* reference, bool after) {
    if (!x)
        return nullptr;
    listhold hold(x, listhold::writing);
    linklistelem* r = find(x, reference);
    // No element is made until the reference is found, so a missing one leaves the list unchanged
    // and answers null.
    linklistelem* e = r ? elem_new(thing) : nullptr;
    if (e)
        elem_link(x, e, after ? r->next : r);
    return e;
}

// Elements that wait for the sweep are no longer there for whoever steps through the list.
linklistelem* present(linklistelem* e, linklistelem* linklistelem::*direction) {
    while (e && e->removed)
        e = e->*direction;
    return e;
}

long step(_linklist* x, void* thing, void** out, linklistelem* linklistelem::*direction) {
    if (!x)
        return -1;
    listhold hold(x, listhold::reading);
    linklistelem* e = find(x, thing);
    if (e)
        e = present(e->*direction, direction);
    // A loop usually asks next for the neighbour of this thing, and find tries the cache first, so
    // such a loop needs no search. The answer is 0 even past the end or for an unknown thing; a
    // null in *out tells the caller.
    poke(x->cache, e);
    if (out)
        *out = e ? e->thing : nullptr;
    return 0;
}

} // namespace

void linklist_initclass() {
    if (linklist_class)
        return;
    // The class is known before its methods are added: adding one makes lists.
    zubclass* c = linklist_class = class_new("linklist", (method)linklist_new,
                                             (method)linklist_free, sizeof(listbody), nullptr, 0);
    if (!c)
        return;
    c->flags |= CLASS_FLAG_NOZERO;
    // funall and funallsafe share one function, because every walk bears removals during its
    // calls. The two methods that send messages are the forms with fixed arguments, not the
    // variadic ones.
    class_addmessages(c, {
                             {"chuck", (method)linklist_chuck},
                             {"chuckindex", (method)linklist_chuckindex},
                             {"getsize", (method)linklist_getsize},
                             {"getindex", (method)linklist_getindex},
                             {"objptr2index", (method)linklist_objptr2index},
                             {"append", (method)linklist_append},
                             {"insert", (method)linklist_insertindex},
                             {"delete", (method)linklist_deleteindex},
                             {"clear", (method)linklist_clear},
                             {"makearray", (method)linklist_makearray},
                             {"reverse", (method)linklist_reverse},
                             {"rotate", (method)linklist_rotate},
                             {"shuffle", (method)linklist_shuffle},
                             {"swap", (method)linklist_swap},
                             {"findfirst", (method)linklist_findfirst},
                             {"findall", (method)linklist_findall},
                             {"methodall", (method)linklist_methodall_imp},
                             {"methodindex", (method)linklist_methodindex_imp},
                             {"sort", (method)linklist_sort},
                             {"funall", (method)linklist_funall},
                             {"funallsafe", (method)linklist_funall},
                             {"funall_break", (method)linklist_funall_break},
                             {"funindex", (method)linklist_funindex},
                             {"substitute", (method)linklist_substitute},
                             {"prev", (method)linklist_prev},
                             {"next", (method)linklist_next},
                             {"last", (method)linklist_last},
                             {"readonly", (method)linklist_readonly},
                             {"flags", (method)linklist_flags},
                             {"getflags", (method)linklist_getflags},
                             {"objptrflags", (method)linklist_objptrflags},
                             {"getobjptrflags", (method)linklist_getobjptrflags},
                             {"isiterating", (method)linklist_isiterating},
                         });
}

_linklist* linklist_new(void) {
    return make(0, 0);
}

_linklist* linklist_new_locktype(long locktype) {
    return make(locktype, 0);
}

_linklist* linklist_new_readonly(long readonly) {
    return make(0, readonly);
}

listbody* listbody_new(long readonly) {
    linklist_initclass();
    listbody* x = light_new<listbody>(linklist_class);
    if (x)
        start(x, 0, readonly);
    return x;
}

// Runs linklist_free directly, or by way of freeobject if the list was given an extension.
void listbody_free(listbody* x) {
    light_free(x, linklist_free);
}

// First the pointers are released, then sweep frees elements that walks had left behind, and the
// lock goes last because both steps use it. Only lock type 1 has a lock of its own to free; that
// of type 0 is part of the body.
void linklist_free(_linklist* x) {
    linklist_clear(x);
    sweep(x);
    if (x->locktype == 1 && x->lock)
        systhread_rwlock_free((systhread_rwlock*)x->lock);
    x->lock = nullptr;
    body(x)->index.drop();
}

void linklist_chuck(_linklist* x) {
    if (!x)
        return;
    {
        // Emptied here without releasing, the list leaves nothing to release for linklist_free,
        // which freeobject runs. The pointers outlive the list.
        listhold hold(x, listhold::writing);
        drop_all(x, false);
    }
    freeobject(x);
}

long linklist_getsize(_linklist* x) {
    return x ? peek(x->count) : 0;
}

void* linklist_getindex(_linklist* x, long index) {
    if (!x)
        return nullptr;
    listhold hold(x, listhold::reading);
    linklistelem* e = at(x, index);
    return e ? e->thing : nullptr;
}

long linklist_objptr2index(_linklist* x, void* p) {
    if (!x || !p)
        return -1;
    listhold hold(x, listhold::reading);
    // Counts from the head, because the cache knows an element but not its position. Elements that
    // wait for a sweep count as well, so the answer fits linklist_getindex.
    long index = 0;
    for (linklistelem* e = x->head; e; e = e->next, ++index)
        if (e->thing == p)
            return index;
    return -1;
}

// An empty list answers -1 like a missing argument, not 0. A longer list is cut: 5 elements and a
// max of 3 fill a[0] to a[2] and answer 3. Elements emptied during a walk give null.
long linklist_makearray(_linklist* x, void** a, long max) {
    if (!x || !a)
        return -1;
    listhold hold(x, listhold::reading);
    if (!x->head)
        return -1;
    long count = 0;
    for (linklistelem* e = x->head; e && count < max; e = e->next)
        a[count++] = e->thing;
    return count;
}

long linklist_makeatomarray(_linklist* x, long max, atom* atoms) {
    if (!x || !atoms)
        return -1;
    listhold hold(x, listhold::reading);
    if (!x->head)
        return -1;
    long count = 0;
    for (linklistelem* e = x->head; e && count < max; e = e->next, ++count) {
        atoms[count].type = ATYPE_OBJ;
        atoms[count].value.as_obj = e->thing;
    }
    return count;
}

long linklist_last(_linklist* x, void** item) {
    if (!x)
        return -1;
    listhold hold(x, listhold::reading);
    linklistelem* const e = present(x->tail, &linklistelem::prev);
    // With the last element in the cache, linklist_prev goes on from here without a search.
    poke(x->cache, e);
    if (item)
        *item = e ? e->thing : nullptr;
    return 0;
}

long linklist_next(_linklist* x, void* p, void** next) {
    return step(x, p, next, &linklistelem::next);
}

long linklist_prev(_linklist* x, void* p, void** prev) {
    return step(x, p, prev, &linklistelem::prev);
}

// Answers a position, so 0 is a match at the head and -1 means none. The comparison runs while the
// list is held.
long linklist_findfirst(_linklist* x, void** o, method cmpfn, void* cmpdata) {
    if (o)
        *o = nullptr;
    if (!x)
        return -1;
    listhold hold(x, listhold::reading);
    long index = 0;
    for (linklistelem* e = x->head; e; e = e->next, ++index)
        if (e->thing && ((test)cmpfn)(e->thing, cmpdata)) {
            if (o)
                *o = e->thing;
            return index;
        }
    return -1;
}

void linklist_findall(_linklist* x, _linklist** out, method cmpfn, void* cmpdata) {
    if (!out)
        return;
    *out = nullptr;
    if (!x)
        return;
    listhold hold(x, listhold::reading);
    for (linklistelem* e = x->head; e; e = e->next)
        if (e->thing && ((test)cmpfn)(e->thing, cmpdata)) {
            // The list is made at the first match, so *out stays null when nothing matches. It
            // belongs to the caller and starts with KFLAG_OBJ: freeing it frees the things found
            // as well, unless its flags are changed or linklist_chuck is used.
            if (!*out && !(*out = linklist_new()))
                return;
            linklist_append(*out, e->thing);
        }
}

long linklist_match(void* a, void* b) {
    return a == b;
}

long linklist_issorted(_linklist* x, method cmpfn) {
    if (!x)
        return 1;
    listhold hold(x, listhold::reading);
    for (linklistelem* e = x->head; e && e->next; e = e->next)
        if (!stays_ahead(e, e->next, cmpfn))
            return 0;
    return 1;
}

long linklist_isiterating(_linklist* x) {
    return x ? peek(x->iterations) : 0;
}

linklistelem* linklist_objptr2nodeptr(_linklist* x, void* p) {
    if (!x)
        return nullptr;
    listhold hold(x, listhold::reading);
    return find(x, p);
}

long linklist_append(_linklist* x, void* o) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    return linklist_append_nolock(x, o);
}

// The caller holds the list for writing. The answer is the new size, so the thing stands one place
// before it.
long linklist_append_nolock(_linklist* x, void* o) {
    linklistelem* e = x ? elem_new(o) : nullptr;
    if (!e)
        return -1;
    elem_link(x, e, nullptr);
    return x->count;
}

long linklist_append_unique(_linklist* x, void* o) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    // Search and append share one hold, which keeps another thread from adding the same pointer in
    // between.
    return find(x, o) ? -1 : linklist_append_nolock(x, o);
}

long linklist_insertindex(_linklist* x, void* o, long index) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    linklistelem* e = elem_new(o);
    if (!e)
        return -1;
    const long count = x->count;
    // Places outside the list are pulled to its ends. With 5 elements, index 9 becomes 5, where at
    // finds nothing and elem_link appends; the answer is 4. An empty list answers 0.
    index = std::clamp(index, 0L, count);
    elem_link(x, e, at(x, index));
    // Callers rely on the answer at the end of a list being one less than the place.
    return index == count && count > 0 ? count - 1 : index;
}

long linklist_insert_sorted(_linklist* x, void* o, method cmpfn) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    linklistelem* e = elem_new(o);
    if (!e)
        return -1;
    long index = 0;
    linklistelem* next = x->head;
    // Stops at the first thing that the new one has to precede. With a less-than comparison, a 4
    // added to 2 4 4 6 goes before the 6, behind its equals, and the answer is 3. Emptied elements
    // are passed over.
    while (next && !(next->thing && ((test)cmpfn)(o, next->thing))) {
        next = next->next;
        ++index;
    }
    elem_link(x, e, next);
    return index;
}

linklistelem* linklist_insertbeforeobjptr(_linklist* x, void* o, void* objptr) {
    return insert_at(x, o, objptr, false);
}

linklistelem* linklist_insertafterobjptr(_linklist* x, void* o, void* objptr) {
    return insert_at(x, o, objptr, true);
}

// The caller holds the list, and the element named must be part of it. Null is refused here, not
// taken as the end.
linklistelem* linklist_insertptr_nolock(_linklist* x, void* o, linklistelem* before) {
    linklistelem* e = x && before ? elem_new(o) : nullptr;
    if (e)
        elem_link(x, e, before);
    return e;
}

linklistelem* linklist_moveafterobjptr(_linklist* x, void* o, void* objptr) {
    return move(x, o, objptr, true);
}

linklistelem* linklist_movebeforeobjptr(_linklist* x, void* o, void* objptr) {
    return move(x, o, objptr, false);
}

void linklist_reverse(_linklist* x) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    // After the exchange, prev holds the old next, so the loop still runs towards the old tail.
    for (linklistelem* e = x->head; e; e = e->prev)
        std::swap(e->next, e->prev);
    std::swap(x->head, x->tail);
    // The hint pairs an element with a position, which no longer fits. The cache names an element
    // only and stays valid.
    poke(body(x)->hint, 0);
}

void linklist_rotate(_linklist* x, long n) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    if (x->count < 2)
        return;
    // A positive n brings the last n elements to the front: 0 1 2 3 4 turned by 2 becomes 3 4 0 1
    // 2, and by -2 it becomes 2 3 4 0 1. Whole turns drop out, so 7 does the same as 2.
    n %= x->count;
    linklistelem* const first = at(x, n > 0 ? x->count - n : -n);
    if (first == x->head)
        return;
    // Closes the list to a ring and cuts it before the new first element. The new tail is read
    // from first->prev, so the cut has to come last.
    x->tail->next = x->head;
    x->head->prev = x->tail;
    x->head = first;
    x->tail = first->prev;
    x->head->prev = x->tail->next = nullptr;
    poke(body(x)->hint, 0);
}

// Each swap locks on its own, so the size is asked for again every time. The lower bound of 1
// avoids a division by zero if another thread empties the list, and linklist_swap ignores places
// that don't exist.
void linklist_shuffle(_linklist* x) {
    for (long i = 0; i < linklist_getsize(x); ++i)
        linklist_swap(x, i, rerand() % std::max(linklist_getsize(x), 1L));
}

void linklist_swap(_linklist* x, long a, long b) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    linklistelem* const ea = at(x, a);
    linklistelem* const eb = at(x, b);
    if (!ea || !eb)
        return;
    // The elements keep their places and only the things change, so the hint stays right.
    std::swap(ea->thing, eb->thing);
    std::swap(ea->removed, eb->removed); // or the sweep would take the wrong one
}

void linklist_sort(_linklist* x, method cmpfn) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    if (!x->head)
        return;
    poke(body(x)->hint, 0);
    // Merges runs of 1, 2, 4... elements where they stand.
    for (long run = 1;; run *= 2) {
        // With less-than, 3 1 2 becomes 1 3 | 2 in the first pass and 1 2 3 in the second. That
        // pass needs only one merge, which means that the whole list is in order.
        linklistelem* left = x->head;
        long merges = 0;
        // The list is built anew in each pass, so it is incomplete while the comparison runs; the
        // comparison must not use it.
        x->head = x->tail = nullptr;
        while (left) {
            ++merges;
            linklistelem* right = left;
            long lefts = 0;
            // Finds where the right run begins. At the end of the list the left run may be shorter
            // than run, and the right one may be empty.
            while (lefts < run && right) {
                right = right->next;
                ++lefts;
            }
            long rights = run;
            while (lefts > 0 || (rights > 0 && right)) {
                const bool from_left =
                    lefts > 0 && (rights == 0 || !right || stays_ahead(left, right, cmpfn));
                linklistelem*& source = from_left ? left : right;
                linklistelem* const e = source;
                source = e->next;
                --(from_left ? lefts : rights);
                (x->tail ? x->tail->next : x->head) = e;
                e->prev = x->tail;
                x->tail = e;
            }
            left = right;
        }
        // The last element still has its next from before the pass, which could lead back into the
        // list.
        x->tail->next = nullptr;
        if (merges <= 1)
            return;
    }
}

// The old pointer isn't released, and the answer is 0 even when it wasn't found.
long linklist_substitute(_linklist* x, void* p, void* newp) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    if (linklistelem* e = find(x, p))
        e->thing = newp;
    return 0;
}

long linklist_deleteindex(_linklist* x, long index) {
    return remove_index(x, index, true);
}

long linklist_chuckindex(_linklist* x, long index) {
    return remove_index(x, index, false);
}

long linklist_deleteobject(_linklist* x, void* o) {
    return remove_thing(x, o, true);
}

long linklist_chuckobject(_linklist* x, void* o) {
    return remove_thing(x, o, false);
}

long linklist_deleteptr(_linklist* x, linklistelem* p) {
    return remove_elem(x, p, true);
}

long linklist_chuckptr(_linklist* x, linklistelem* p) {
    return remove_elem(x, p, false);
}

long linklist_removenode(_linklist* x, linklistelem* p) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    return linklist_removenode_nolock(x, p);
}

// Only unlinks: neither the element nor its pointer is freed, and the element isn't kept for walks
// that are under way. The caller holds the list and gets the remaining size.
long linklist_removenode_nolock(_linklist* x, linklistelem* p) {
    if (!x || !p || !x->head)
        return -1;
    elem_unlink(x, p);
    return x->count;
}

void linklist_clear(_linklist* x) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    drop_all(x, true);
}

void linklist_prune(_linklist* x, method cmpfn, void* cmpdata, long flags) {
    if (!x)
        return;
    // Walks without an element in hand, so that this one stays readable even if the comparison or
    // another thread removes it. The elements taken out here go in the sweep at the end.
    walk<false>(x, [=](linklistelem* e, void* thing) {
        if (!((test)cmpfn)(thing, cmpdata))
            return false;
        uint64_t elemflags;
        {
            listhold hold(x, listhold::writing);
            // The comparison ran without the lock. If the element was emptied or given another
            // pointer meanwhile, the verdict no longer applies to it.
            if (e->thing != thing)
                return false;
            elemflags = e->flags;
            bool gone;
            elem_remove(x, e, &gone);
        }
        // Bit 0 of flags keeps the pointers alive; only their elements go.
        if (!(flags & 1))
            release(x->flags, elemflags, thing);
        return false;
    });
}

long linklist_funall_imp(_linklist* x, method fun, void* arg, long stop) {
    return stop ? linklist_funall_break(x, fun, arg) : linklist_funall(x, fun, arg);
}

long linklist_funall(_linklist* x, method fun, void* arg) {
    if (x)
        walk(x, [=](linklistelem*, void* thing) {
            ((test)fun)(thing, arg);
            return false;
        });
    return 0;
}

// Answers 1 when a call stopped the walk with a nonzero result, and 0 when the walk reached the
// end or there is no list.
long linklist_funall_break(_linklist* x, method fun, void* arg) {
    return x && walk(x, [=](linklistelem*, void* thing) { return ((test)fun)(thing, arg) != 0; });
}

// The list is no longer held when fun runs, so fun may use it.
void* linklist_funindex(_linklist* x, long i, method fun, void* arg) {
    void* const thing = linklist_getindex(x, i);
    return thing ? fun(thing, arg) : nullptr;
}

// Reads eight pointer-sized arguments in every call, whatever the message needs. The parentheses
// keep a macro of the same name from expanding here.
void(linklist_methodall)(_linklist* x, symbol* s, ...) {
    void* a[8];
    va_list words;
    va_start(words, s);
    for (void*& word : a)
        word = va_arg(words, void*);
    va_end(words);
    linklist_methodall_imp(x, s, a[0], a[1], a[2], a[3], a[4], a[5], a[6], a[7]);
}

void*(linklist_methodindex)(_linklist* x, long i, symbol* s, ...) {
    // One fewer than for linklist_methodall: the position takes a parameter, and
    // linklist_methodindex_imp passes null as the eighth word.
    void* a[7];
    va_list words;
    va_start(words, s);
    for (void*& word : a)
        word = va_arg(words, void*);
    va_end(words);
    return linklist_methodindex_imp(x, i, s, a[0], a[1], a[2], a[3], a[4], a[5], a[6]);
}

void linklist_methodall_imp(_linklist* x, void* s, void* p1, void* p2, void* p3, void* p4, void* p5,
                            void* p6, void* p7, void* p8) {
    if (!x)
        return;
    walk(x, [=](linklistelem*, void* thing) {
        // Asked before each message, so a method that changes the list's flags to data or memory
        // ends the walk.
        if (x->flags & no_objects)
            return true;
        object_method_imp(thing, (symbol*)s, p1, p2, p3, p4, p5, p6, p7, p8);
        return false;
    });
}

void* linklist_methodindex_imp(_linklist* x, long i, void* s, void* p1, void* p2, void* p3,
                               void* p4, void* p5, void* p6, void* p7) {
    void* const thing = x && !(x->flags & no_objects) ? linklist_getindex(x, i) : nullptr;
    return thing ? object_method_imp(thing, (symbol*)s, p1, p2, p3, p4, p5, p6, p7, nullptr)
                 : nullptr;
}

void linklist_flags(_linklist* x, long flags) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    // Replaces all flags, including the KFLAG_OBJ of a new list. They count when a pointer is
    // released, so a change also affects what is already in the list.
    x->flags = flags;
}

long linklist_getflags(_linklist* x) {
    return x ? x->flags : 0;
}

// These flags belong to one element and work beside those of the list: KFLAG_REF here spares this
// pointer alone. An unknown pointer changes nothing and still answers 0.
long linklist_objptrflags(_linklist* x, void* p, long flags) {
    if (!x)
        return -1;
    listhold hold(x, listhold::writing);
    if (linklistelem* e = find(x, p))
        e->flags = flags;
    return 0;
}

long linklist_getobjptrflags(_linklist* x, void* p) {
    if (!x)
        return 0;
    listhold hold(x, listhold::reading);
    linklistelem* e = find(x, p);
    return e ? e->flags : 0;
}

void linklist_readonly(_linklist* x, long readonly) {
    if (!x)
        return;
    listhold hold(x, listhold::writing);
    poke(x->readonly, readonly);
    // The lock is made when the list first stops being read-only, and kept if it becomes read-only
    // again. linklist_lock_write needs both the open state and the lock before it locks anything.
    if (!readonly && !peek(x->lock))
        linklist_lock_new(x);
}

// Type 0 only points to the mutex within the body, which needs no memory and can't fail. Type 1
// makes a separate lock, and other types get none.
void linklist_lock_new(_linklist* x) {
    if (x->locktype == 0)
        poke(x->lock, &body(x)->mutex);
    else if (x->locktype == 1)
        systhread_rwlock_new((systhread_rwlock**)&x->lock, SYSTHREAD_RWLOCK_POSIX);
}

// With type 0, a read-only list isn't locked; type 1 locks in either state. linklist_unlock_write
// makes the same tests, so the read-only state must not change between the two calls, or the mutex
// would stay locked.
void linklist_lock_write(_linklist* x) {
    if (x->locktype == 0) {
        if (!peek(x->readonly) && peek(x->lock))
            body(x)->mutex.lock();
    } else if (x->locktype == 1 && x->lock) {
        systhread_rwlock_wrlock((systhread_rwlock*)x->lock);
    }
}

void linklist_unlock_write(_linklist* x) {
    if (x->locktype == 0) {
        if (!peek(x->readonly) && peek(x->lock))
            body(x)->mutex.unlock();
    } else if (x->locktype == 1 && x->lock) {
        systhread_rwlock_wrunlock((systhread_rwlock*)x->lock);
    }
}

// Only type 1 lets several readers in together. With type 0, readers exclude each other just as
// writers do.
void linklist_lock_read(_linklist* x) {
    if (x->locktype == 1 && x->lock)
        systhread_rwlock_rdlock((systhread_rwlock*)x->lock);
    else
        linklist_lock_write(x);
}

void linklist_unlock_read(_linklist* x) {
    if (x->locktype == 1 && x->lock)
        systhread_rwlock_rdunlock((systhread_rwlock*)x->lock);
    else
        linklist_unlock_write(x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
