// Messages to the application about time, quitting and redraws. Those that ask send the answer to
// the object that is bound to the name they bring, if there is one.
#include "app/commands.h"
#include "app/menucommands.h"
#include "app/overdrive.h"
#include "app/quit.h"
#include "kernel/object/symbol_literal.h"
#include "system/timerthread.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/jgraphics.h"
#include "zub/loader.h"
#include "zub/object_attr.h"
#include "zub/post.h"
#include "zub/preferences.h"
#include "zub/qelem.h"
#include "zub/symbol.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/systime.h"
#include "zub/timerthread.h"
#include "zub/typedmess.h"

static int8_t g_zub_flush = 1; // only "getenablerefresh" reads it

// Two overloads: the type of the value decides whether the receiver gets "int" or "float".
static void answer(symbol* receiver, long value) {
    atom number;
    atom_setlong(&number, value);
    if (receiver->thing)
        object_method_typed(receiver->thing, "int"_sym, 1, &number, nullptr);
}

static void answer(symbol* receiver, double value) {
    atom number;
    atom_setfloat(&number, value);
    if (receiver->thing)
        object_method_typed(receiver->thing, "float"_sym, 1, &number, nullptr);
}

// --- The system clock and the queues. What stands in the Preferences is set there, so that the user
// sees it.

static void set_later(void* x, symbol*, long, atom* time);

// Time is moved only on the main thread and outside a poll. Otherwise set_later brings the same
// value back here, where both conditions are tested again, so it can be put off more than once.
static void zub_set(void* x, double milliseconds) {
    if (systhread_ismainthread() && !sched_isinpoll())
        return move_time(milliseconds);
    atom time;
    atom_setfloat(&time, milliseconds);
    defer_low(x, (method)set_later, nullptr, 1, &time);
}

static void set_later(void* x, symbol*, long, atom* time) {
    zub_set(x, atom_getfloat(time));
}

// Values outside 1 to 20 are dropped, not clamped: 25 leaves the interval as it was.
static void zub_interval(void* x, double milliseconds) {
    if (milliseconds >= 1 && milliseconds <= 20)
        object_attr_setfloat(x, "setinterval"_sym, milliseconds);
}

// Asks the timer itself, where zub_geteventinterval reads the attribute.
static void zub_sendinterval(void*, symbol* receiver) {
    answer(receiver, systimer_getinterval());
}

static void zub_seteventinterval(void* x, long milliseconds) {
    if (milliseconds > 0)
        object_attr_setlong(x, "eventinterval"_sym, milliseconds);
}

static void zub_geteventinterval(void* x, symbol* receiver) {
    answer(receiver, object_attr_getlong(x, "eventinterval"_sym));
}

// There is a lower limit of 1 but no upper one.
static void zub_setslop(void* x, double milliseconds) {
    if (milliseconds >= 1)
        object_attr_setfloat(x, "setslop"_sym, milliseconds);
}

static void zub_getslop(void*, symbol* receiver) {
    answer(receiver, sched_getslop());
}

// Each text is both the message's name and the preference's. They are arrays because a template
// can't take a string literal as its argument.
constexpr char polls[] = "setpollthrottle", queued[] = "setqueuethrottle",
               redraws[] = "setsysqelemthrottle";

// Sets the preference and nothing else; 0 and negative counts are dropped.
template <const char* preference> static void set_throttle(void*, long count) {
    if (count > 0)
        preferences_setlong(preference, count);
}

// The function that sets a throttle is used to read it too: it is called with -1 in place of a
// count, and what it returns is the answer.
template <long (*throttle)(long, long*)> static void get_throttle(void*, symbol* receiver) {
    answer(receiver, throttle(-1, nullptr));
}

static void zub_preempt(void*, long on) {
    zub_setoverdrive(on);
}

static void zub_checkpreempt(void*, symbol* receiver) {
    answer(receiver, preferences_getlong("overdrive"));
}

static void zub_usecontext(void*, long on) {
    utils_usecontext(on != 0);
}

// ATYPE_GIMMEBACK brings a place for a result, which is filled with 0 so that the sender doesn't
// read an unset atom.
static void zub_loadbangsuspend(void*, symbol*, long, atom*, atom* result) {
    loadbang_suspend();
    atom_setlong(result, 0);
}

static void zub_loadbangresume(void*, symbol*, long, atom*, atom* result) {
    loadbang_resume();
    atom_setlong(result, 0);
}

// --- Quitting

static void zub_doquit(void*, symbol*, long, atom*) {
    wind_quit();
}

// Uses defer, where "quit" uses defer_low to let the message in progress end first. Both reach
// wind_quit through zub_doquit, whose parameters are those that a deferred call passes.
static void zub_quitnow(void* x, symbol* selector, long, atom*) {
    defer(x, (method)zub_doquit, selector, 0, nullptr);
}

// After the message that is being sent now.
static void zub_quit(void* x, symbol* selector, long, atom*) {
    defer_low(x, (method)zub_doquit, selector, 0, nullptr);
}

static void allclean(void*, symbol*, long, atom*) {
    wind_allclean();
}

// The walk over all windows is left to defer instead of being made directly on whatever thread
// sends the message.
static void zub_clean(void* x) {
    defer(x, (method)allclean, nullptr, 0, nullptr);
}

// --- Redraws

static void refresh(void*, symbol*, long, atom*) {
    zub_refreshall();
}

static void zub_refresh(void* x) {
    defer(x, (method)refresh, nullptr, 0, nullptr);
}

// The attribute holds a period in milliseconds: 50 per second is stored as 20. Zero can't be
// divided by, so it leaves the rate alone.
static void zub_refreshrate(void* x, double persecond) {
    if (persecond != 0)
        object_attr_setfloat(x, "refreshrate"_sym, 1000 / persecond);
}

static void zub_getrefreshrate(void*, symbol* receiver) {
    // Turns the period back into a rate, 40 ms into 25 per second. A period of 0 is answered as 0
    // and not divided by.
    const double period = sched_getflushrate();
    answer(receiver, period == 0 ? 0. : 1000 / period);
}

static void zub_enablerefresh(void*, long on) {
    // Any nonzero number is kept as 1, so 256 doesn't become 0 in the 8-bit variable.
    g_zub_flush = on != 0;
}

static void zub_getenablerefresh(void*, symbol* receiver) {
    // The cast picks the integer answer: int8_t converts equally well to long and to double, and
    // the call would be ambiguous without it.
    answer(receiver, long(g_zub_flush));
}

static void zub_debugrepaints(void*, long on) {
    jgraphics_setdebugrepaints(on);
}

static void zub_coalescerepaintrectangles(void*, long on) {
    jgraphics_setcoalescerepaintrectangles(on);
}

static void zub_triggerrepaintsfrommainthread(void*, long on) {
    jgraphics_settriggerrepaintsfrommainthread(on);
}

// Windows paint all that has changed at once, so it changes nothing.
static void zub_set_maxdeferredpaintrects(void*, long count) {
    post("deferred paint rectangles: %ld", count);
}

// --- Small tests

static void zub_goto(void*, long month, long day, long year) {
    // The braces zero the fields that aren't set below, the time of day among them, so the seconds
    // printed, in hexadecimal, are those at the start of that date.
    datetime date{};
    date.month = int32_t(month);
    date.day = int32_t(day);
    date.year = int32_t(year);
    post("%llx", static_cast<unsigned long long>(systime_datetoseconds(&date)));
}

static void zub_counter(void*) {
    utils_report();
}

static void zub_reset(void*) {
    utils_resetcount();
}

// The rows of a throttle differ in target: the setter writes the preference, while the getter asks
// the function that governs the queue. The constants polls, queued and redraws are used for the
// names here so that message and preference can't drift apart. A new row needs a function whose
// parameters after the object agree with the types listed.
std::span<const command> scheduler_commands() {
    static const command rows[] = {
        {"set", (method)zub_set, {ATYPE_FLOAT}},
        {"counter", (method)zub_counter, {}},
        {"goto", (method)zub_goto, {ATYPE_LONG, ATYPE_LONG, ATYPE_LONG}},
        {"reset", (method)zub_reset, {}},
        {"preempt", (method)zub_preempt, {ATYPE_LONG}},
        {"lockoverdrive", (method)zub_lockoverdrive, {ATYPE_CANT}},
        {"unlockoverdrive", (method)zub_unlockoverdrive, {ATYPE_CANT}},
        {"checkpreempt", (method)zub_checkpreempt, {ATYPE_SYM}},
        {"quitnow", (method)zub_quitnow, {ATYPE_GIMME}},
        {"quit", (method)zub_quit, {ATYPE_GIMME}},
        {"clean", (method)zub_clean, {}},
        {"interval", (method)zub_interval, {ATYPE_FLOAT}},
        {"sendinterval", (method)zub_sendinterval, {ATYPE_SYM}},
        {"refresh", (method)zub_refresh, {}},
        {"usecontext", (method)zub_usecontext, {ATYPE_LONG}},
        {"seteventinterval", (method)zub_seteventinterval, {ATYPE_LONG}},
        {"geteventinterval", (method)zub_geteventinterval, {ATYPE_SYM}},
        {"setslop", (method)zub_setslop, {ATYPE_FLOAT}},
        {"getslop", (method)zub_getslop, {ATYPE_SYM}},
        {polls, (method)set_throttle<polls>, {ATYPE_LONG}},
        {"getpollthrottle", (method)get_throttle<sched_setpollthrottle>, {ATYPE_SYM}},
        {queued, (method)set_throttle<queued>, {ATYPE_LONG}},
        {"getqueuethrottle", (method)get_throttle<sched_setqueuethrottle>, {ATYPE_SYM}},
        {redraws, (method)set_throttle<redraws>, {ATYPE_LONG}},
        {"getsysqelemthrottle", (method)get_throttle<sysqelem_setthrottle>, {ATYPE_SYM}},
        {"refreshrate", (method)zub_refreshrate, {ATYPE_FLOAT}},
        {"getrefreshrate", (method)zub_getrefreshrate, {ATYPE_SYM}},
        {"enablerefresh", (method)zub_enablerefresh, {ATYPE_LONG}},
        {"getenablerefresh", (method)zub_getenablerefresh, {ATYPE_SYM}},
        {"debugrepaints", (method)zub_debugrepaints, {ATYPE_LONG}},
        {"coalescerepaintrectangles", (method)zub_coalescerepaintrectangles, {ATYPE_LONG}},
        {"triggerrepaintsfrommainthread", (method)zub_triggerrepaintsfrommainthread, {ATYPE_LONG}},
        {"setmaxdeferredpaintrects", (method)zub_set_maxdeferredpaintrects, {ATYPE_LONG}},
        {"loadbangsuspend", (method)zub_loadbangsuspend, {ATYPE_GIMMEBACK}},
        {"loadbangresume", (method)zub_loadbangresume, {ATYPE_GIMMEBACK}},
    };
    return rows;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
