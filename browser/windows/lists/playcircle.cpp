// "playcircle": a box with a circle that fills in 15 seconds once it was started.
//
// The clock counts, on the scheduler's thread with overdrive. The circle belongs to the main
// thread, and shows the count of the box.
#include "browser/windows/lists/PlayCircleComponent.h"
#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/boxclass.h"
#include "patcher/boxes/facebox.h"
#include "patcher/startupclasses.h"
#include "view/boxcontents/givetoview.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <atomic>

namespace {

using circle_pointer = juce::Component::SafePointer<PlayCircleComponent>;

// Progress and running are atomic because ticks and playcircle_show may run on different threads.
// The component is left to the main thread.
struct playcircle {
    _jbox box;
    circle_pointer* component; // in the newest view
    object* view;              // that shows it, or null
    struct clock* clock;
    qelem* show;
    std::atomic<double> progress; // from 0 to 1
    std::atomic<int> running;
};

constexpr double step = 100; // milliseconds
// 150 steps of 100 ms make 15 000 ms, and each adds 1/150 to the progress.
constexpr double steps = 150;

zubclass* s_class;

void playcircle_show(playcircle* x) { // main thread
    // The last tick leaves running set, and the run is ended here. Progress stays at 1, so the
    // circle remains full until the next start.
    if (x->progress >= 1) {
        x->running = 0;
        clock_unset(x->clock);
    }
    if (PlayCircleComponent* const shown = *x->component) {
        shown->setState(x->running);
        shown->setProgress(x->progress);
    }
}

void playcircle_tick(playcircle* x) {
    // A tick may already be under way when the circle is paused; it then neither counts nor sets
    // the clock again.
    if (!x->running)
        return;
    // After 149 steps the progress is about 0.9933, below the limit of 1 - 0.5 / 150, about
    // 0.9967, and is kept. The next step gets past the limit and is stored as exactly 1, which the
    // tests for the end rely on.
    const double now = std::min(1., x->progress + 1 / steps);
    // The sum of all steps may miss 1 by a rounding error.
    x->progress = now > 1 - 0.5 / steps ? 1 : now;
    qelem_set(x->show);
    if (x->progress < 1)
        clock_fdelay(x->clock, step);
}

// Nonzero starts, 0 pauses. A paused circle goes on from where it was, a full one starts again
// from 0. The first step counts 100 ms after the start.
void playcircle_int(playcircle* x, long on) {
    x->running = on != 0;
    if (!on)
        clock_unset(x->clock);
    else {
        if (x->progress >= 1)
            x->progress = 0;
        clock_fdelay(x->clock, step);
    }
    // On another thread the drawing is left to the qelem, because the component mustn't be touched
    // there.
    if (systhread_ismainthread())
        playcircle_show(x);
    else
        qelem_set(x->show);
}

// Clicks on the circle.
void playcircle_resume(playcircle* x, symbol*, PlayCircleComponent*) {
    playcircle_int(x, 1);
}

void playcircle_pause(playcircle* x) {
    playcircle_int(x, 0);
}

// --- Views

void playcircle_newpatcherview(playcircle* x, void* view) {
    *x->component = give_to_view(view, x, std::make_unique<PlayCircleComponent>(x));
}

void playcircle_freepatcherview(playcircle*, void*) { // the view takes the circle along
}

void forget_view(playcircle* x) {
    if (void* const view = std::exchange(x->view, nullptr))
        object_detach_byptr(x, view);
}

// Lets go of the view before, so the box is attached to one at a time and hears when that one is
// freed.
void playcircle_patcherview_vis(playcircle* x, object* view) {
    forget_view(x);
    object_attach_byptr_register(x, view, "nobox"_sym);
    x->view = view;
}

void playcircle_patcherview_invis(playcircle* x, object* view) {
    // A view that became visible later stays attached.
    if (x->view == view)
        forget_view(x);
}

void* playcircle_notify(playcircle* x, symbol* name, symbol* message, void* sender, void* data) {
    // Clears the pointer, so that forget_view doesn't detach from a view that no longer exists.
    if (message == "free"_sym && sender == x->view)
        x->view = nullptr;
    return jbox_notify(&x->box, name, message, sender, data);
}

// --- Life

void playcircle_free(playcircle* x) {
    forget_view(x);
    // The clock goes before the qelem, because a tick sets the qelem. Both go before the box that
    // their functions work on.
    if (x->clock)
        freeobject(x->clock);
    if (x->show)
        qelem_free(x->show);
    jbox_free(&x->box);
    delete x->component;
}

void* playcircle_new(symbol*, long count, atom* atoms) {
    auto* const x = facebox_new<playcircle>(s_class, count, atoms);
    if (!x)
        return nullptr;
    x->component = new circle_pointer;
    x->clock = clock_new(x, (method)playcircle_tick);
    x->show = qelem_new(x, (method)playcircle_show);
    // Comes after the clock and the qelem, which a message to the box would need.
    facebox_ready(x, count, atoms);
    return x;
}

} // namespace

void playcircle_initclass() {
    if (s_class)
        return;
    zubclass* const c =
        boxclass_new<playcircle>("playcircle", playcircle_new, playcircle_free, "0. 0. 22. 22.");
    class_addmessages(c, {
                             {"int", (method)playcircle_int, {ATYPE_LONG}},
                             {"resume", (method)playcircle_resume},
                             {"pause", (method)playcircle_pause},
                             {"newpatcherview", (method)playcircle_newpatcherview},
                             {"freepatcherview", (method)playcircle_freepatcherview},
                             {"patcherview_vis", (method)playcircle_patcherview_vis},
                             {"patcherview_invis", (method)playcircle_patcherview_invis},
                             {"notify", (method)playcircle_notify},
                         });
    class_register("box"_sym, c);
    s_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
