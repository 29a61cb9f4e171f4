/*
 * Starts, advances and ends the movement of single cords, and works out one progress value for a
 * movement that all cords share. For a single cord, jpatchline_wiggle hands a record to the
 * animator of its patcher, and jpatchline_animate stores the progress there until the last call
 * deletes it. For the shared one, jpatchlineanimator_start notes start and duration; a clock then
 * renews the progress and has the cords notified through a qelem.
 */
#include "patcher/cords/cordanimation.h"

#include "kernel/checks.h"
#include "patcher/cords/jpatcheranimator.h"
#include "patcher/cords/jpatchline.h"
#include "zub/clock.h"
#include "zub/jpatcher.h"
#include "zub/legacy.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/timerthread.h"

#include <atomic>
#include <utility>

// --- One cord

void jpatchline_cancelanimations(_jpatchline* line) {
    main_thread_only();
    // A record on the line means that a task with it is in the animator, so without one there is
    // nothing to cancel. The task has to go before the record does, since it points to it.
    _jpatchline_animation* const record = std::exchange(line->animation, nullptr);
    if (!record)
        return;
    jpatcheranimator_canceltasks(jpatcheranimator_get(line->patcher), line);
    delete record;
}

long jpatchline_wiggle(_jpatchline* line, double milliseconds) {
    main_thread_only();
    _jpatcheranimator* const animator = jpatcheranimator_get(line->patcher);
    if (!animator)
        return 0;
    jpatchline_cancelanimations(line);
    auto* const record = new _jpatchline_animation{};
    const long result = jpatcheranimator_addtask(animator, line, record, milliseconds);
    // The line owns the record only when the animator took the task, which it refuses for a time
    // of 0 or less or when the scheduler is stopped.
    if (result)
        line->animation = record;
    else
        delete record;
    return result;
}

void jpatchline_animate(_jpatchline* line, _jpatchline_animation* record, double progress,
                        long done) {
    main_thread_only();
    record->progress = progress;
    if (done) {
        // Read before the record goes. The line has to forget the record before it is freed, as
        // jpatchline_free cancels animations and would delete it again.
        const bool free_line = record->freewhendone;
        line->animation = nullptr;
        delete record;
        if (free_line) {
            object_free(line);
            return;
        }
    }
    jpatchline_notifychanged(line);
}

void jpatchline_free_animated(_jpatchline* line, double milliseconds) {
    main_thread_only();
    if (!jpatchline_wiggle(line, milliseconds)) {
        object_free(line);
        return;
    }
    // All of it before views hear of the change: they make room for the whole way back.
    _jpatchline_animation& record = *line->animation;
    record.split = 1;
    record.freewhendone = 1;
    // The loose end is the one without a box. Its place is read before the segment is removed,
    // because the movement begins there.
    if (line->box1) {
        jpatchline_getendpoint(line, &record.from.x, &record.from.y);
        record.moveend = 1;
        jpatchline_removesegment(line, -1);
    } else {
        jpatchline_getstartpoint(line, &record.from.x, &record.from.y);
        record.movestart = 1;
        jpatchline_removesegment(line, 0);
    }
}

// --- All cords

// The clock's thread writes, the main thread reads.
static std::atomic<double> s_start, s_duration, s_progress = 1;

static void jpatchlineanimator_dorepaint(void*) {
    patcher_eachdo(
        (method) + [](void* patcher, void*) -> long {
            jpatcher_applytolines(patcher, (method)jpatchline_notifychanged, nullptr, nullptr,
                                  nullptr);
            return 0;
        },
        nullptr);
}

namespace {
struct Animator {
    struct clock* const clock = clock_new_withscheduler(this, (method)tick, scheduler_getglobal());
    qelem* const repaint = qelem_new(this, (method)jpatchlineanimator_dorepaint);

    static void tick(Animator* x) {
        double now = 0;
        clock_getftime(&now);
        const double elapsed = now - s_start;
        // A duration of 0 or a clock that went back counts as over, so nothing is divided by 0.
        // After 75 of 300 milliseconds the progress is 0.25.
        const bool runs = elapsed >= 0 && elapsed < s_duration;
        s_progress = runs ? elapsed / s_duration : 1;
        if (runs)
            clock_fdelay(x->clock, 33);
        // Notifying cords is for the main thread, hence the qelem. It is set after the last step,
        // too, so that the cords are drawn at rest.
        qelem_set(x->repaint);
    }
};
} // namespace

void jpatchlineanimator_start(double milliseconds) {
    main_thread_only();
    static auto* const animator = new Animator; // lives as long as the program
    double now = 0;
    clock_getftime(&now);
    s_start = now;
    s_duration = sched_isstopped() ? 0 : milliseconds;
    s_progress = s_duration > 0 ? 0 : 1;
    Animator::tick(animator);
}

double jpatchlineanimator_progress() {
    main_thread_only();
    return s_progress;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
