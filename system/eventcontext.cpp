// What the program is doing and why: the events that led here, innermost first.
#include "zub/eventcontext.h"

#include "kernel/upcalls.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/outlet.h"
#include "zub/post.h"
#include "zub/symbol.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <new>
#include <vector>

namespace {

constexpr int pool_size = 256;
eventcontext s_pool[pool_size];
// Counts the contexts made by all threads. The first one gets serial 1, so 0 means that there was
// none yet.
std::atomic<uint64_t> s_serial{0};

// The top of this thread's stack of contexts, linked through `previous`. With initial-exec the
// variable lies at a fixed offset from the thread pointer, so reaching it needs no call into the
// loader.
__attribute__((tls_model("initial-exec"))) thread_local eventcontext* t_current = nullptr;
__attribute__((tls_model("initial-exec"))) thread_local usergesture* t_gesture = nullptr;

// The address alone tells who owns the memory: a record outside the array came from calloc.
bool from_pool(const eventcontext* context) {
    return context >= s_pool && context < s_pool + pool_size;
}

// The release store pairs with the acquire in take_record: whoever takes the record next sees all
// that this thread wrote to it.
void give_back(eventcontext* context) {
    if (from_pool(context))
        __atomic_store_n(&context->inuse, 0, __ATOMIC_RELEASE);
    else
        free(context);
}

// The record that this thread released last stays taken for its next context: most contexts then
// touch nothing that threads share but the serial number.
struct kept_record {
    eventcontext* record = nullptr;
    ~kept_record();
};
__attribute__((tls_model("initial-exec"))) thread_local eventcontext* t_kept = nullptr;
// Set when at_exit is destroyed. A context that ends on this thread after that isn't kept, as
// nobody would give it back.
__attribute__((tls_model("initial-exec"))) thread_local bool t_ended = false;

kept_record::~kept_record() {
    t_ended = true;
    if (t_kept != nullptr)
        give_back(t_kept);
    t_kept = nullptr;
}

// The slow way, for a thread without a kept record. The first call on a thread constructs at_exit,
// whose destructor gives the kept record back when the thread ends.
__attribute__((noinline)) eventcontext* take_record() {
    thread_local kept_record at_exit;
    (void)at_exit;
    for (eventcontext& each : s_pool) {
        // Set anew for each record, because a failed exchange writes the value that it found into
        // it.
        int32_t free = 0;
        if (__atomic_load_n(&each.inuse, __ATOMIC_RELAXED) == 0 &&
            __atomic_compare_exchange_n(&each.inuse, &free, 1, false, __ATOMIC_ACQUIRE,
                                        __ATOMIC_RELAXED))
            return &each;
    }
    // With all 256 records taken, the heap serves. inuse stays 0 in such a record, which doesn't
    // matter since from_pool tells them apart. Null when memory has run out.
    return static_cast<eventcontext*>(calloc(1, sizeof(eventcontext)));
}

} // namespace

// Nothing is left to do: contexts may be in use before this is called.
void eventcontext_startup(void) {
}

// Fills a record without making it current. A kept record still has inuse at 1 and the values of
// its last use, so these are overwritten here.
eventcontext* eventcontext_new(uint64_t eventclass, uint64_t variant, void* data, void* object) {
    eventcontext* context = t_kept;
    if (context != nullptr)
        t_kept = nullptr;
    else
        context = take_record();
    if (context == nullptr)
        return nullptr;
    context->eventclass = eventclass;
    context->variant = variant;
    context->data = data;
    context->object = object;
    // fetch_add returns the count before, hence the + 1: the newest context has the serial that
    // eventcontext_lastserial gives.
    context->serial = s_serial.fetch_add(1, std::memory_order_relaxed) + 1;
    context->previous = nullptr;
    return context;
}

eventcontext* eventcontext_begin(uint64_t eventclass, uint64_t variant, void* data, void* object) {
    eventcontext* context = eventcontext_new(eventclass, variant, data, object);
    context->previous = t_current;
    t_current = context;
    return context;
}

void eventcontext_end(void) {
    eventcontext* context = t_current;
    if (context == nullptr)
        return;
    // Read before the record is given back: from then on another thread may take it and overwrite
    // `previous`.
    t_current = context->previous;
    // Keeps one record at most. When A and then B began, ending B keeps its record, and ending A
    // gives its own back to the pool.
    if (t_kept == nullptr && from_pool(context) && !t_ended)
        t_kept = context;
    else
        give_back(context);
}

eventcontext* eventcontext_get(void) {
    return t_current;
}

// Swaps the whole stack and ends nothing. The caller gets the old top, with which a second call
// can restore it.
eventcontext* eventcontext_set(eventcontext* context) {
    eventcontext* before = t_current;
    t_current = context;
    return before;
}

// For an object that goes away. The contexts stay on the stack without it; those of other threads
// aren't reached.
void eventcontext_purge(void* object) {
    for (eventcontext* context = t_current; context != nullptr; context = context->previous)
        if (context->object == object)
            context->object = nullptr;
}

uint64_t eventcontext_lastserial(void) {
    return s_serial.load(std::memory_order_relaxed);
}

// Whichever of loading and UI is nearer to the top decides. Loading, then queue gives 1; loading,
// then UI, then queue gives 0.
long eventcontext_isloading(void) {
    const eventcontext* context = t_current;
    while (context && context->eventclass != EVENTCONTEXT_LOADING &&
           context->eventclass != EVENTCONTEXT_UI) // a dialog that opened on the way
        context = context->previous;
    return context && context->eventclass == EVENTCONTEXT_LOADING;
}

// Repeats the class and variant of the current context, so that only the object and the data
// differ. If eventcontext_purge is called for the object, eventcontext_unwatch answers 0. The two
// calls must nest, since the latter looks only at the top.
void eventcontext_watch(void* object) {
    const eventcontext* current = t_current;
    eventcontext_begin(current ? current->eventclass : (uint64_t)EVENTCONTEXT_UNKNOWN,
                       current ? current->variant : (uint64_t)EVENTVARIANT_NONE, nullptr, object);
}

long eventcontext_unwatch(void) {
    // Has to be read first: eventcontext_end may pass the record on to another thread.
    const bool there = t_current && t_current->object;
    eventcontext_end();
    return there;
}

struct usergesture {
    uint64_t kind;
    std::vector<usergesture_subscriber> subscribers;
    bool ending = false;
};

usergesture* usergesture_begin(uint64_t kind) {
    t_gesture = new (std::nothrow) usergesture{kind, {}};
    return t_gesture;
}

void usergesture_end(void) {
    usergesture* gesture = t_gesture;
    if (gesture == nullptr || gesture->ending) // a subscriber may get here again
        return;
    gesture->ending = true;
    // By index and with size() read each time: a callback may add subscribers to this gesture,
    // which is still the current one, and they are called in the same loop.
    for (size_t i = 0; i < gesture->subscribers.size(); ++i) {
        // A copy, as the callback may make the vector grow and move its elements.
        const usergesture_subscriber each = gesture->subscribers[i];
        each.callback(each.data);
    }
    delete gesture;
    t_gesture = nullptr;
}

usergesture* usergesture_get(void) {
    return t_gesture;
}

usergesture* usergesture_set(usergesture* gesture) {
    usergesture* before = t_gesture;
    t_gesture = gesture;
    return before;
}

long usergesture_isopen(uint64_t kind) {
    return t_gesture != nullptr && t_gesture->kind == kind;
}

// Returns 1 only if the pair was added; 0 means that it was there already or that memory has run
// out.
long usergesture_add_subscriber_unique(usergesture* gesture, const usergesture_subscriber* pair) {
    const auto equal = [&](const usergesture_subscriber& each) {
        return each.callback == pair->callback && each.data == pair->data;
    };
    if (std::any_of(gesture->subscribers.begin(), gesture->subscribers.end(), equal))
        return 0;
    try {
        gesture->subscribers.push_back(*pair);
    } catch (const std::bad_alloc&) {
        return 0;
    }
    return 1;
}

long usergesture_add_rondo_undo_subscriber(void (*callback)(void* data), void* data) {
    const usergesture_subscriber pair = {callback, data};
    return t_gesture == nullptr ? 0 : usergesture_add_subscriber_unique(t_gesture, &pair);
}

// The box that reports the context of every message it gets.

namespace {

struct eventreporter {
    object ob;
    outlet* out;
};

zubclass* s_eventreporter_class;

// The number is the index: 8 gives "class_loading", 9 and above "class_other".
const char* class_text(uint64_t number) {
    static const char* const names[] = {
        "class_unknown",  "class_startup", "class_ui",   "class_queue",   "class_scheduler",
        "class_sysqueue", "class_audio",   "class_midi", "class_loading",
    };
    return number < std::size(names) ? names[number] : "class_other";
}

const char* variant_text(uint64_t number) {
    static const struct {
        uint64_t number;
        const char* name;
    } names[] = {
        {EVENTVARIANT_NONE, "variant_none"},
        {EVENTVARIANT_COMMAND, "variant_command"},
        {EVENTVARIANT_MOUSE, "variant_mouse"},
        {EVENTVARIANT_KEYBOARD, "variant_keyboard"},
        {EVENTVARIANT_ENTERTEXT, "variant_entertext"},
        {EVENTVARIANT_PAINT, "variant_paint"},
        {EVENTVARIANT_WINDOW, "variant_window"},
        {EVENTVARIANT_CONSTRUCTION, "variant_construction"},
        {EVENTVARIANT_LOADBANG, "variant_loadbang"},
        {EVENTVARIANT_ZUBTILDE, "variant_zubtilde"},
        {EVENTVARIANT_KDEV, "variant_kdev"},
    };
    for (const auto& each : names)
        if (each.number == number)
            return each.name;
    return "variant_other";
}

void set_name(atom* a, symbol* name, const char* when_empty) {
    atom_setsym(a, name == nullptr || name == ps_ ? gensym(when_empty) : name);
}

// The object's class, its patcher's file and the project that it belongs to, as far as they exist.
void describe_object(void* x, atom* out) {
    // `out` has three atoms that the caller has filled already; what can't be found keeps that
    // value.
    if (x == nullptr || object_isnogood(x))
        return;
    atom_setsym(out, object_classname(x));
    void* project = nullptr;
    if (object_classname_compare(x, gensym("project"))) {
        project = x;
    } else {
        void* patcher = x;
        // A patcher stands for itself; another object is asked for the patcher that it lies in.
        // Without one, only the class is reported.
        if (!object_classname_compare(x, gensym("jpatcher"))) {
            const mobex* extension = object_mobex_get(x);
            patcher = extension == nullptr ? nullptr : extension->patcher;
        }
        if (patcher == nullptr)
            return;
        // The file name and the project are read from the top patcher, also for an object deep
        // inside.
        patcher = g_upcalls.jpatcher_get_toppatcher(patcher);
        set_name(out + 1, object_attr_getsym(patcher, gensym("filename")), "patcher_untitled");
        project = object_attr_getobj(patcher, gensym("project"));
    }
    if (project != nullptr)
        set_name(out + 2, object_attr_getsym(project, gensym("name")), "project_untitled");
}

void* eventreporter_new(symbol*, long, atom*) {
    auto* x = static_cast<eventreporter*>(object_alloc(s_eventreporter_class));
    if (x != nullptr)
        x->out = outlet_new(x, nullptr);
    return x;
}

void eventreporter_anything(eventreporter* x, symbol*, long, atom*) {
    atom report[6];
    for (atom& each : report)
        atom_setsym(&each, gensym("<none>"));
    atom_setlong(report + 2, 0);
    if (const eventcontext* context = eventcontext_get()) {
        atom_setsym(report, gensym(class_text(context->eventclass)));
        atom_setsym(report + 1, gensym(variant_text(context->variant)));
        atom_setlong(report + 2, reinterpret_cast<intptr_t>(context->data));
        describe_object(context->object, report + 3);
    } else {
        object_post(x, "no event context");
    }
    outlet_anything(x->out, gensym("event"), std::size(report), report);
}

} // namespace

void eventreporter_init(void) {
    // The class pointer doubles as the mark that this was done, so a second call registers
    // nothing.
    if (s_eventreporter_class != nullptr)
        return;
    s_eventreporter_class = class_new("eventreporter", (method)eventreporter_new, nullptr,
                                      sizeof(eventreporter), nullptr, ATYPE_GIMME, 0);
    class_addmethod(s_eventreporter_class, (method)eventreporter_anything, "anything", ATYPE_GIMME,
                    0);
    class_register(gensym("box"), s_eventreporter_class);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
