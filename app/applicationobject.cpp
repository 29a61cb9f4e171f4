/*
 * Lets the kernel wake the main thread and run nested event loops through one object bound to
 * "zubapplication". Wake-ups from other threads go through trigger to the pump that s_pump names,
 * under a lock that also covers its replacement. The object follows the "eventinterval" attribute
 * of "zub" and passes it to the pump. zubapplication_init has to run before wake-ups have an
 * effect; freeing the application's object ends them.
 */
#include "app/applicationobject.h"

#include "app/MainThreadEventHandler.h"
#include "system/qelem.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <mutex>

struct zubapplication {
    // Comes first, because the kernel handles the whole structure through a pointer to this part.
    object ob;
    int64_t depth; // of nested event loops
    MainThreadEventHandler* pump;
};

zubapplication* s_the_app;

namespace {

// Guards the pointer that the wake-up callbacks use: the timer thread outlives the pump.
std::mutex s_pump_lock;
MainThreadEventHandler* s_pump;

zubclass* s_class;

// When this returns, no other thread is still inside the old pump, since trigger holds the same
// lock during its call. Only then may the pump be deleted.
void use_pump(MainThreadEventHandler* pump) {
    std::lock_guard hold(s_pump_lock);
    s_pump = pump;
}

void trigger(void (MainThreadEventHandler::*operation)()) {
    std::lock_guard hold(s_pump_lock);
    // Without a pump the wake-up is dropped; zubapplication_init makes up for it by triggering
    // both queues.
    if (s_pump != nullptr)
        (s_pump->*operation)();
}

void* zub_object() {
    return gensym("zub")->thing;
}

void read_interval(zubapplication* x) {
    if (void* zub = zub_object())
        x->pump->setInterval(
            static_cast<double>(object_attr_getlong(zub, gensym("eventinterval"))));
}

void* zubapplication_new() {
    auto* x = static_cast<zubapplication*>(object_alloc(s_class));
    if (x == nullptr)
        return nullptr;
    x->pump = new MainThreadEventHandler;
    // Attached so that changes of its attributes arrive in zubapplication_notify.
    if (void* zub = zub_object())
        object_attach_byptr_register(x, zub, gensym("nobox"));
    return x;
}

void zubapplication_free(zubapplication* x) {
    if (x == s_the_app) { // others may be made by name
        use_pump(nullptr);
        gensym("zubapplication")->thing = s_the_app = nullptr;
    }
    delete x->pump;
}

long zubapplication_run(zubapplication* x) {
    // Each nested run remembers its own depth. If an outer loop has 1 and an inner one 2, quit
    // lowers the field to 1: the inner loop sees the difference and ends, the outer one goes on.
    const int64_t depth = ++x->depth;
    while (juce::MessageManager::getInstance()->runDispatchLoopUntil(10)) {
        // JUCE's timers stand still while a timer callback hasn't returned, and this loop may run
        // inside one.
        juce::Timer::callPendingTimersSynchronously();
        if (x->depth != depth)
            break;
    }
    return 0;
}

// Ends the innermost nested loop if there is one, whatever the argument. Otherwise the program
// quits, if the low 16 bits of the argument aren't 0: 65536 counts as 0.
void zubapplication_quit(zubapplication* x, long application) {
    if (x->depth > 0)
        --x->depth;
    else if (static_cast<int16_t>(application) != 0)
        juce::JUCEApplicationBase::quit();
}

void zubapplication_notify(zubapplication* x, symbol*, symbol* message, void* sender, void* data) {
    if (message == gensym("attr_modified") && sender == zub_object() && data != nullptr &&
        object_method(data, gensym("getname")) == gensym("eventinterval"))
        read_interval(x);
}

} // namespace

void zubapplication_init() {
    if (s_class == nullptr) {
        s_class = class_new("zubapplication", (method)zubapplication_new,
                            (method)zubapplication_free, sizeof(zubapplication), nullptr, 0);
        class_addmethod(s_class, (method)zubapplication_run, "run", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)zubapplication_quit, "quit", ATYPE_CANT, 0);
        class_addmethod(s_class, (method)zubapplication_notify, "notify", ATYPE_CANT, 0);
        class_register(gensym("nobox"), s_class);
    }
    s_the_app = static_cast<zubapplication*>(zubapplication_new());
    gensym("zubapplication")->thing = s_the_app;
    // The period is set before the pump is published, so the first wake-up already uses it.
    read_interval(s_the_app);
    sched_setlongestturn(20); // then keys, clicks and redraws have theirs
    // Has to come before the two triggers below, which would find no pump.
    use_pump(s_the_app->pump);
    // Start-up has left work in the queues.
    zubapplication_triggersysqelemdequeue();
    zubapplication_triggerscheddequeue();
}

void zubapplication_triggerscheddequeue() {
    trigger(&MainThreadEventHandler::triggerSchedDequeue);
}

void zubapplication_triggersysqelemdequeue() {
    trigger(&MainThreadEventHandler::triggerSysqelemDequeue);
}

void zubapplication_triggerschedpoll() {
    trigger(&MainThreadEventHandler::triggerSchedPoll);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
