// The list behind the layout that plug-ins see, for the containers that are built on it.
//
// A change happens between lock() and unlock(), which must see the same answer of `locks`: listhold
// takes care of that.
#pragma once

#include "kernel/containers/keyindex.h"
#include "kernel/containers/linklist.h"
#include "kernel/containers/wordlock.h"
#include "kernel/object/smallblocks.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"

struct listbody : _linklist {
    wordlock mutex; // `lock` points here in lists of lock type 0
    uint64_t hint;  // the element found by position last, and in the upper 16 bits its position
    linklistelem* buried; // of a cleared list, while walks can still reach them; linked by `prev`
    keyindex index;       // of a long hash table slot: the first entry for each key
};

inline listbody* body(_linklist* x) {
    return (listbody*)x;
}

// What the module reads without the lock, or writes under a shared one.
template <class T> inline T peek(const T& word) {
    return __atomic_load_n(&word, __ATOMIC_RELAXED);
}
template <class T, class V> inline void poke(T& word, V value) {
    __atomic_store_n(&word, (T)value, __ATOMIC_RELAXED);
}

// Holds a list's lock, as far as the list has one, until it goes.
class listhold {
public:
    enum mode { reading, writing };

    listhold(_linklist* list, mode how) : x(body(list)), intent(how) { take(); }
    ~listhold() {
        if (taken != none)
            drop();
    }
    listhold(const listhold&) = delete;
    listhold& operator=(const listhold&) = delete;

    bool held() const { return taken != none; }
    void take() {
        if (x->locktype == 0) {
            if (!peek(x->readonly) && peek(x->lock)) {
                x->mutex.lock();
                taken = mutex;
            }
        } else if (x->locktype == 1 && x->lock) {
            if (intent == reading)
                systhread_rwlock_rdlock((systhread_rwlock*)x->lock);
            else
                systhread_rwlock_wrlock((systhread_rwlock*)x->lock);
            taken = intent == reading ? shared : exclusive;
        }
    }
    void drop() {
        if (taken == mutex)
            x->mutex.unlock();
        else if (taken == shared)
            systhread_rwlock_rdunlock((systhread_rwlock*)x->lock);
        else if (taken == exclusive)
            systhread_rwlock_wrunlock((systhread_rwlock*)x->lock);
        taken = none;
    }

private:
    listbody* const x;
    const mode intent;
    enum { none, mutex, shared, exclusive } taken = none;
};

inline linklistelem* elem_new(void* thing) {
#ifdef __SANITIZE_ADDRESS__
    linklistelem* e =
        (linklistelem*)sysmem_newptr(sizeof(linklistelem)); // watched, unlike the pool
#else
    linklistelem* e = (linklistelem*)smallblocks_take(sizeof(linklistelem));
#endif
    if (e)
        *e = {thing, nullptr, nullptr, 0, 0};
    return e;
}

inline void elem_free(linklistelem* e) {
#ifdef __SANITIZE_ADDRESS__
    sysmem_freeptr(e);
#else
    smallblocks_give(e, sizeof(linklistelem));
#endif
}

// Links an element before `next`, or at the tail when that is null.
inline void elem_link(_linklist* x, linklistelem* e, linklistelem* next) {
    linklistelem* const prev = next ? next->prev : x->tail;
    e->next = next;
    e->prev = prev;
    (prev ? prev->next : x->head) = e;
    (next ? next->prev : x->tail) = e;
    if (next)
        poke(body(x)->hint, 0);
    poke(x->count, x->count + 1);
}

inline void elem_unlink(_linklist* x, linklistelem* e) {
    (e->prev ? e->prev->next : x->head) = e->next;
    (e->next ? e->next->prev : x->tail) = e->prev;
    if (peek(x->cache) == e)
        poke(x->cache, nullptr);
    poke(body(x)->hint, 0);
    poke(x->count, x->count - 1);
}

// The element that holds a thing, from where the thing was put. Whoever has the list may have
// exchanged what two elements hold.
inline linklistelem* elem_holding(_linklist* x, linklistelem* place, const void* thing) {
    if (place->thing == thing)
        return place;
    linklistelem* e = x->head;
    while (e && e->thing != thing)
        e = e->next;
    return e;
}

// Takes an element out and returns what it held. `gone` says whether the element went at once, or
// waits for the walks that may still reach it.
inline void* elem_remove(_linklist* x, linklistelem* e, bool* gone) {
    void* const thing = e->thing;
    const int32_t walks = peek(x->iterations);
    *gone = walks == 0 || (walks == 1 && peek(x->iterating) == e);
    if (*gone) {
        elem_unlink(x, e);
        elem_free(e);
    } else {
        poke(e->thing, nullptr);
        e->removed = 1;
        poke(x->sweep, 1);
    }
    return thing;
}

// Frees an element that was taken out, or lets it wait while walks may still go on from it: it
// keeps its link forward.
inline void elem_retire(listbody* x, linklistelem* e) {
    if (!peek(x->iterations))
        return elem_free(e);
    poke(e->thing, nullptr);
    e->prev = x->buried;
    x->buried = e;
    poke(x->sweep, 1);
}

// Makes a list without a trip through the class registry. Only for lists that stay inside their
// container.
listbody* listbody_new(long readonly);
void listbody_free(listbody* x); // releases what it holds, as the flags say

// Empties the list and hands what it held to `release`, but for elements that are flagged as
// references. Walks that are under way find nothing any more.
template <class Release> void list_empty(listbody* x, Release release) {
    const auto let_go = [&](void* thing, uint64_t flags) {
        if (thing && !(flags & (KFLAG_REF | KFLAG_DATA)))
            release(thing);
    };
    linklistelem* e = nullptr;
    int64_t left;
    {
        listhold hold(x, listhold::writing);
        left = x->count;
        x->index.drop();
        if (!peek(x->iterations)) {
            e = x->head;
            x->head = x->tail = nullptr;
            poke(x->cache, nullptr);
            poke(x->hint, 0);
            poke(x->count, 0);
            left = 0;
        }
    }
    for (linklistelem* next; e; e = next) {
        next = e->next;
        let_go(e->thing, e->flags);
        elem_free(e);
    }
    // Under a walk one at a time: what is released may use the list, so no lock is held then.
    for (; left > 0; --left) {
        void* thing;
        uint64_t flags;
        {
            listhold hold(x, listhold::writing);
            e = x->head;
            if (!e)
                return;
            thing = e->thing;
            flags = e->flags;
            elem_unlink(x, e);
            elem_retire(x, e);
            x->index.drop(); // lookups made a new one
        }
        let_go(thing, flags);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
