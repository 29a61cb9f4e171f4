// What a cord carries: the type that its ends agree on, how many channels, and how it is painted.
#include "kernel/checks.h"
#include "kernel/messaging/sends.h"
#include "kernel/messaging/sources.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <vector>

// --- Types. The outlets of a subpatcher, and those of the inlet boxes in it, stand for the outlets
// that are connected on their other side.

static outlet* next_source(const dll* connection) {
    // Only an outlet counts as a source; the null for anything else lets callers step over the
    // connection.
    auto* source = (outlet*)connection->function;
    return source && is_outlet(source) ? source : nullptr;
}

// Counts from 0, so the third outlet gives 2. An outlet without an owner gives 0.
static long index_of(const outlet* x) {
    long index = 0;
    for (const outlet* o = x->owner ? x->owner->outlets : nullptr; o && o != x; o = o->next)
        ++index;
    return index;
}

symbol* outlet_gets2(outlet* x, object** owner, long* index) {
    main_thread_only();
    if (!x)
        return nullptr;
    // The first source is taken, as the true ends the search. Without a source the outputs stay
    // untouched, and even with one the type may be null.
    const outlet* source = nullptr;
    any_source(x, [&](const outlet* found) { return source = found, true; });
    if (!source)
        return nullptr;
    if (owner)
        *owner = source->owner;
    if (index)
        *index = index_of(source);
    return source->type;
}

void outlet_gets2_nth(outlet* x, long n, object** owner, symbol** type, long* index, long anyn) {
    main_thread_only();
    // Each round goes one level further through an outlet that stands for others. The list of
    // those visited ends the walk if the connections run in a circle.
    std::vector<outlet*> visited;
    while (x && x->chained) {
        if (std::find(visited.begin(), visited.end(), x) != visited.end() || !is_inlet(x->chained))
            return;
        visited.push_back(x);
        const dll* c = x->chained->back_connections;
        // Goes n connections along, then on to the next that comes from an outlet. Running off the
        // end leaves x null, and nothing is written.
        for (long i = 0; c && i < n; ++i)
            c = c->next;
        while (c && !next_source(c))
            c = c->next;
        x = c ? next_source(c) : nullptr;
        // n has now served to choose a connection and must not reject the source below.
        anyn = 1;
    }
    // An outlet that stands for no other is its own single source, so n = 1 finds nothing there
    // unless anyn is set.
    if (!x || (n && !anyn))
        return;
    if (owner)
        *owner = x->owner;
    if (type)
        *type = x->type;
    if (index)
        *index = index_of(x);
}

// Calls fn(type, sender, outlet) for each source of the cord. The type may be null.
template <class Function> static bool any_source(const _jpatchline* line, Function fn) {
    return any_source(line->outlet, [&](const outlet* source) {
        return fn(source->type, source->owner, index_of(source));
    });
}

static symbol* inlet_type(const _jpatchline* line) {
    return line->inlet && is_inlet(line->inlet) ? ((inlet*)line->inlet)->accepted : nullptr;
}

symbol* jpatchline_gettype(_jpatchline* line) {
    main_thread_only();
    // An outlet decides even if it yields no type; the inlet is asked only when the cord has no
    // outlet.
    return line->outlet ? outlet_gets2(line->outlet, nullptr, nullptr) : inlet_type(line);
}

long jpatchline_istype(_jpatchline* line, symbol* type) {
    main_thread_only();
    if (!line->outlet)
        return inlet_type(line) == type;
    // Any source may match, whereas jpatchline_gettype reports only the first.
    return any_source(line, [=](symbol* t, object*, long) { return t && t == type; });
}

// A source without a type counts as no signal and makes this false.
long jpatchline_hasonlysignals(_jpatchline* line) {
    main_thread_only();
    return jpatchline_issignaltype(line) && !any_source(line, [](symbol* type, object*, long) {
               return type != "signal"_sym && type != "multichannelsignal"_sym;
           });
}

// What is left in source and outlet has a meaning only if a method is returned.
method jpatchline_getsourcemethod(_jpatchline* line, const char* name, object** source,
                                  long* outlet) {
    auto* const box = line->box1 ? (object*)jbox_get_object(line->box1) : nullptr;
    method found = nullptr;
    if (!box || !line->outlet)
        return nullptr;
    any_source(line, [&](symbol* type, object* sender, long index) {
        if (!type)
            return false;
        // The type signal and the name startprobe make signal_startprobe. The object in the cord's
        // start box is asked first, with the cord's own outlet number, and only then the real
        // sender, with the number of its outlet.
        symbol* const question = gensym((std::string(type->name) + "_" + name).c_str());
        *source = box;
        *outlet = line->outletnum;
        found = zgetfn(box, question);
        if (!found && sender != box) { // which sends through the ports of subpatchers
            *source = sender;
            *outlet = index;
            found = zgetfn(sender, question);
        }
        return found != nullptr;
    });
    return found;
}

void jpatchline_getchannels(_jpatchline* line, const char* name, long* count) {
    main_thread_only();
    object* source = nullptr;
    long out = 0;
    const method ask = count ? jpatchline_getsourcemethod(line, name, &source, &out) : nullptr;
    if (!ask)
        return;
    ask(source, (void*)out, count);
    // A count of 0 is taken as no answer. If the source then says 4, the count is 4; if that fails
    // too, it is 1.
    if (*count == 0)
        if (const method outputs = zgetfn(source, "multichanneloutputs"_sym))
            *count = (long)outputs(source, (void*)out);
    if (*count == 0)
        *count = 1;
}

// Cords keep pointers to the entries. These hold because an unordered_map does not move its
// elements as it grows, and because this one is never destroyed.
static auto& s_paintmethods = *new std::unordered_map<symbol*, jpatchline_paintmethod>;

void jpatchline_addpaintmethod(const char* type, void (*paint)(_jpatchline*, object*, long, void*),
                               double width1, double width2) {
    main_thread_only();
    // A second call for a type overwrites its entry in place, so cords that point there follow the
    // change.
    s_paintmethods[gensym(type)] = {paint, width1, width2};
}

void jpatchline_initpaintmethod(_jpatchline* line) {
    main_thread_only();
    symbol* type = jpatchline_gettype(line);
    // The cord's default serves only when there is no type. A type without an entry leaves
    // paintmethod null, and the cord is painted plainly.
    if (!type)
        type = line->defpaintmethod;
    const auto found = s_paintmethods.find(type);
    line->paintmethod = found == s_paintmethods.end() ? nullptr : &found->second;
}

long jpatchline_ismultichannelsignal(_jpatchline* line) {
    main_thread_only();
    // Compares painters and not types, so the answer is as recent as the last
    // jpatchline_initpaintmethod.
    return line->paintmethod && line->paintmethod->paint == jpatchline_paint_multichannelsignal;
}

long jpatchline_issignaltype(_jpatchline* line) {
    main_thread_only();
    return jpatchline_ismultichannelsignal(line) ||
           (line->paintmethod && line->paintmethod->paint == jpatchline_paint_signal);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
