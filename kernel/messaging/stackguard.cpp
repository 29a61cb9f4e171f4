// What happens when a message runs in circles until its thread's stack is used up: the thread sends
// nothing more until its outermost send has returned. Then the outlets of the whole patcher are
// disabled until the user has dismissed the message about it.
#include "kernel/messaging/sends.h"
#include "kernel/object/patcheraround.h"
#include "kernel/upcalls.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <mutex>

outlet_send g_outlet_frameless;
thread_local constinit outlet_thread s_outlet_thread = {
    nullptr, OUTLET_STACK_UNKNOWN, false, false, {}, nullptr, nullptr, nullptr};

static const char overflow_text[] =
    "stack overflow -- outlets are disabled until this message is cleared";

// Owners of outlets that overflowed, as long as someone means to come back to them.
static std::mutex s_overflow_lock;
static overflow_owner* s_overflow_owners;

static void overflow_note(overflow_owner* note, object* owner) {
    std::lock_guard hold(s_overflow_lock);
    note->owner = owner;
    note->previous = nullptr;
    note->next = s_overflow_owners;
    if (note->next)
        note->next->previous = note;
    s_overflow_owners = note;
}

static object* overflow_read(overflow_owner* note) {
    std::lock_guard hold(s_overflow_lock);
    return note->owner;
}

static object* overflow_take(overflow_owner* note) {
    std::lock_guard hold(s_overflow_lock);
    if (note->next)
        note->next->previous = note->previous;
    (note->previous ? note->previous->next : s_overflow_owners) = note->next;
    return note->owner;
}

bool outlet_outofstack(char* position) {
    outlet_thread& thread = s_outlet_thread;
    if (thread.stack_limit == OUTLET_STACK_UNKNOWN)
        thread.stack_limit = (char*)systhread_getstackbase();
    return position <= thread.stack_limit;
}

void outlet_overflow(outlet* x) {
    outlet_thread& thread = s_outlet_thread;
    if (thread.overflowed)
        return;
    overflow_note(&thread.overflow, x->owner);
    thread.overflowed = true;
    thread.unfinished = true;
    ++s_outlet_insideoverflow;
}

bool outlet_isstopped(outlet* x) {
    return s_outlet_thread.overflowed || !x ||
           (x->owner && object_patcher_outletsdisabled(x->owner));
}

void outlet_thread_finish() {
    outlet_thread& thread = s_outlet_thread;
    thread.unfinished = false;
    dll* broken = thread.broken;
    thread.broken = nullptr;
    while (broken) {
        dll* next = broken->previous;
        broken->previous = broken->next = nullptr;
        freeobject(broken);
        broken = next;
    }
    if (thread.overflowed) {
        if (object* owner = overflow_take(&thread.overflow))
            object_patcher_disableoutlets(owner);
        thread.overflowed = false;
        --s_outlet_insideoverflow;
    }
}

void outlet_forget(outlet* x) {
    for (outlet_send* send = s_outlet_thread.sends; send; send = send->outer)
        if (send->from == x)
            send->from = nullptr;
    outlet_forgetredirections(x);
    // An object loses its last outlet when it is freed.
    if (s_outlet_insideoverflow && x->owner && !x->owner->outlets) {
        std::lock_guard hold(s_overflow_lock);
        for (overflow_owner* note = s_overflow_owners; note; note = note->next)
            if (note->owner == x->owner)
                note->owner = nullptr;
    }
}

void outlet_thread_destroy() {
    outlet_thread& thread = s_outlet_thread;
    if (!thread.sends)
        thread.stack_limit = OUTLET_STACK_UNKNOWN;
}

void* object_top_patcher(void* x) {
    if (!x)
        return nullptr;
    void* patcher = patcher_around(x);
    if (!patcher && object_classname_compare(x, gensym("jpatcher")))
        patcher = x;
    return patcher ? g_upcalls.jpatcher_get_toppatcher(patcher) : nullptr;
}

void* object_top_patcher_with_fallback(void* x) {
    if (!x)
        return nullptr;
    if (void* patcher = object_top_patcher(x))
        return patcher;
    outlet* first = header_class(x)->tiny ? nullptr : ((object*)x)->outlets;
    void* target = first ? outlet_get(first) : nullptr;
    if (!target)
        return nullptr;
    return object_top_patcher(is_outlet(target) ? ((outlet*)target)->owner
                                                : receiving_object(target));
}

long object_patcher_outletsdisabled(void* x) {
    void* patcher = object_top_patcher_with_fallback(x);
    return patcher && g_upcalls.jpatcher_get_outletsdisabled(patcher);
}

// Shows the message and enables the patcher's outlets again. The patcher owns it, through its
// extension: a patcher that is closed takes it along.
struct outlet_error_listener {
    object header;
    overflow_owner overflow;
    void* patcher;
    qelem* show;
    bool dismissed;
};

static zubclass* s_outlet_error_listener_class;

static void outlet_error_listener_free(outlet_error_listener* x) {
    if (!x->show)
        return; // it never came to disabling anything
    qelem_free(x->show);
    overflow_take(&x->overflow);
    if (x->dismissed)
        g_upcalls.jpatcher_set_outletsdisabled(x->patcher, 0);
    --s_outlet_insideoverflow;
}

static void outlet_error_listener_errordismissed(outlet_error_listener* x) {
    x->dismissed = true;
    object_obex_chuck(x->patcher, gensym("outlet_error_listener"));
    freeobject(x);
}

static void outlet_error_listener_putuperror(outlet_error_listener* x) {
    void* patcher = x->patcher;
    g_upcalls.jpatcher_error_obtrusive_owner(patcher, overflow_read(&x->overflow), overflow_text,
                                             x);
    // A patcher without a view only posts the text. Nobody could dismiss it.
    void* shown = nullptr;
    void* listener = nullptr;
    for (long i = 0; g_upcalls.jpatcher_get_obtrusiveerror(patcher, i, &shown, nullptr, &listener,
                                                           nullptr, nullptr, nullptr, nullptr) == 0;
         ++i)
        if (listener == x)
            return;
    outlet_error_listener_errordismissed(x);
}

void outlet_error_listener_initclass() {
    zubclass* c = class_new("outlet_error_listener", nullptr, (method)outlet_error_listener_free,
                            sizeof(outlet_error_listener), nullptr, 0);
    class_addmethod(c, (method)outlet_error_listener_errordismissed, "errordismissed", ATYPE_CANT,
                    0);
    class_register(common_sym(nobox), c);
    s_outlet_error_listener_class = c;
}

// Disables the patcher's outlets. Without memory for the message they stay as they are.
static void outlet_error_listener_new(object* owner, void* patcher) {
    outlet_error_listener* x = (outlet_error_listener*)object_alloc(s_outlet_error_listener_class);
    if (!x)
        return;
    x->show = qelem_new(x, (method)outlet_error_listener_putuperror);
    if (!x->show) {
        freeobject(x);
        return;
    }
    x->patcher = patcher;
    overflow_note(&x->overflow, owner);
    g_upcalls.jpatcher_set_outletsdisabled(patcher, 1);
    ++s_outlet_insideoverflow;
    object_obex_store(patcher, gensym("outlet_error_listener"), x);
    qelem_set(x->show);
}

void object_patcher_disableoutlets(void* x) {
    void* patcher = object_top_patcher_with_fallback(x);
    if (patcher && !g_upcalls.jpatcher_get_outletsdisabled(patcher))
        outlet_error_listener_new((object*)x, patcher);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
