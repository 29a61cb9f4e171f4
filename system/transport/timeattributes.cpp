// Attributes of classes that hold times, and those that go with them.

#include "kernel/object/symbol_literal.h"
#include "kernel/upcalls.h"
#include "system/transport/timevalue.h"
#include "system/transport/transport.h"
#include "zub/atom.h"
#include "zub/atomlist.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/format.h"
#include "zub/obex.h"
#include "zub/registry.h"
#include "zub/typedmess.h"

#include <utility>

// Gives a class its attributes that hold times, and the settings beside them: look-ahead, defer,
// event list and transport. class_time_addattr registers them for the class; from then on the
// getters and setters here run for single objects. A time attribute finds its value in the owner
// by its own name. Look-ahead, defer and event list find it through `timeobj`, which add writes on
// them and served reads back. The transport belongs to the time interface of the owner instead, so
// setting it moves all its time values at once.
static long getvalue(void* owner, _attr* attribute, long* count, atom** atoms) {
    timevalue* const t = time_getnamed(owner, attribute->name);
    if (!t)
        return KERR_GENERIC;
    return itm_format(time_getitm(t), t->flags, t->unit, count, atoms, time_getms(t),
                      time_isfixedunit(t) ? t->ticks : time_getticks(t));
}

// A name without a time value is passed over and still answers success, whereas reading it is an
// error.
static long setvalue(void* owner, _attr* attribute, long count, atom* atoms) {
    if (timevalue* const t = time_getnamed(owner, attribute->name))
        time_store(t, count, atoms);
    return KERR_NONE;
}

// The time value that an attribute beside it belongs to, or null.
static timevalue* served(void* owner, void* attribute) {
    // Without a `timeobj` name there is nothing to look up: callers have to take null, which
    // getters answer with a neutral value and setters ignore.
    symbol* const name = object_attr_getsym(attribute, common_sym(timeobj));
    return name ? time_getnamed(owner, name) : nullptr;
}

static long getlookahead(void* owner, void* attribute, long* count, atom** atoms) {
    const timevalue* const t = served(owner, attribute);
    // Kept with the opposite sign: 20 set here is stored as -20 and read as 20 again. Zero has its
    // own branch, as negating a floating zero would give -0.
    return atom_setformat(count, atoms, "d", t && t->lookahead != 0 ? -t->lookahead : 0.);
}

static long setlookahead(void* owner, void* attribute, long count, atom* atoms) {
    // The count is tested before the first atom is read, so an empty message leaves the value as
    // it was.
    if (timevalue* const t = served(owner, attribute); t && count > 0)
        t->lookahead = -atom_getfloat(atoms);
    return KERR_NONE;
}

static long getdefer(void* owner, void* attribute, long* count, atom** atoms) {
    const timevalue* const t = served(owner, attribute);
    return atom_setformat(count, atoms, "d", t && t->defer ? 1. : 0.);
}

static long setdefer(void* owner, void* attribute, long count, atom* atoms) {
    if (timevalue* const t = served(owner, attribute); t && count > 0)
        t->defer = atom_getlong(atoms) != 0;
    return KERR_NONE;
}

static long geteventlist(void* owner, void* attribute, long* count, atom** atoms) {
    const timevalue* const t = served(owner, attribute);
    return atom_setformat(count, atoms, "s", t ? t->eventlist : ps_);
}

static long seteventlist(void* owner, void* attribute, long count, atom* atoms) {
    if (timevalue* const t = served(owner, attribute); t && count > 0)
        t->eventlist = atom_getsym(atoms);
    return KERR_NONE;
}

static long gettransport(void* owner, void*, long* count, atom** atoms) {
    const timeinterface* const i = timeinterface_get(owner, false);
    symbol* const name = i ? itm_getname(i->transport) : ps_;
    // The global transport goes by an internal name, which users see as <default>.
    return atom_setformat(count, atoms, "s",
                          name == "__masterclock__"_sym ? "<default>"_sym : name);
}

static long settransport(void* owner, void*, long count, atom* atoms) {
    timeinterface* const i = timeinterface_get(owner, true);
    itm* const x = i ? itm_getfromarg(owner, count > 0 ? atom_getsym(atoms) : ps_) : nullptr;
    // Setting the same transport again ends here, before any clock is unset or anything is
    // rescheduled.
    if (!x || x == i->transport)
        return KERR_NONE;
    // The new one is held before the interface points to it, and the old one is let go only at the
    // end, as the values still have to detach from it.
    itm_reference(x);
    itm* const before = i->transport;
    // A copy, because listeners and `reschedule` run code of others: if that changes the map,
    // these loops don't stumble over it.
    std::vector<timevalue*> all;
    for (const auto& each : *i->values)
        all.push_back(each.second);
    // Everything leaves the old transport before the interface changes. Values are never attached
    // to the global one, so neither loop does so or undoes it.
    for (timevalue* t : all) {
        if (t->positioned)
            itmclock_unset(t->positioned);
        if (before != itm_getglobal())
            object_detach_byptr(t, before);
    }
    i->transport = x;
    // Only now, with the new transport in place, may values be counted and owners told, since both
    // may ask the interface for it.
    for (timevalue* t : all) {
        if (x != itm_getglobal())
            object_attach_byptr(t, x);
        // Fixed units such as ms mean the same on any transport. A quarter note doesn't: 500 ms at
        // 120 beats per minute, 1000 ms at 60.
        if (!time_isfixedunit(t))
            time_countanew(t);
        time_telllistener(t);
        object_method(t->owner, "reschedule"_sym, t);
    }
    itm_dereference(before);
    return KERR_NONE;
}

// The attribute, which class_time_addattr describes further.
static void add(zubclass* c, const char* name, const char* type, method get, method set,
                const char* label, const char* timeobj) {
    // The offset is 0 because the accessors do all the work: no field of the object holds the
    // value.
    class_addattr(c, attr_offset_new(name, gensym(type), 0, get, set, 0));
    class_attr_addattr_format(c, name, "label", "symbol"_sym, 0, "z", g_upcalls.str_tr(label));
    class_attr_addattr_format(c, name, "timeobj", "symbol"_sym, 0, "z", timeobj);
}

static void set_category(zubclass* c, const char* name) {
    class_attr_addattr_format(c, name, "category", "symbol"_sym, 0, "z",
                              g_upcalls.str_tr("Timing"));
}

// The attributes that the flags add have fixed names, so a class has room for one of each, tied to
// the time attribute that was added with that flag. If both unit flags are given, ticks only wins
// over fixed only.
void class_time_addattr(zubclass* c, const char* name, const char* label, long flags) {
    class_addattr(c, attr_offset_array_new(name, "atom"_sym, 10, 0, (method)getvalue,
                                           (method)setvalue, 0, 0));
    class_attr_addattr_parse(c, name, "style", "symbol"_sym, 0, "time");
    if (label)
        class_attr_addattr_format(c, name, "label", "symbol"_sym, 0, "z", g_upcalls.str_tr(label));
    class_attr_addattr_parse(c, name, "units", "atom"_sym, 0,
                             flags & TIME_TICKSONLY ? "ticks bars.beats.units notevalues"
                             : flags & TIME_FIXEDONLY
                                 ? "ms hh:mm:ss hz samples"
                                 : "ms hh:mm:ss ticks bars.beats.units notevalues hz samples");
    set_category(c, name);
    if (flags & TIME_LOOKAHEAD) {
        add(c, "lookahead", "float64", (method)getlookahead, (method)setlookahead, "Lookahead",
            name);
        class_attr_addattr_parse(c, "lookahead", "invisible", "long"_sym, 0, "1");
    }
    if (flags & TIME_LIMITED) {
        add(c, "defer", "float64", (method)getdefer, (method)setdefer, "Defer", name);
        class_attr_addattr_parse(c, "defer", "style", "symbol"_sym, 0, "onoff");
        set_category(c, "defer");
    }
    if (flags & TIME_TRANSPORT) {
        add(c, "transport", "symbol", (method)gettransport, (method)settransport, "Transport",
            name);
        set_category(c, "transport");
        class_attr_addattr_parse(c, "transport", "save", "long"_sym, 0, "2");
    }
    if (flags & TIME_EVENTLIST) {
        add(c, "eventlist", "symbol", (method)geteventlist, (method)seteventlist, "Event List",
            name);
        set_category(c, "eventlist");
    }
}

// Quantizing and the transport mean nothing to a time in fixed units, so they are greyed out for
// it and come back with a musical unit. Both belong to the owner: if it has several time values,
// the last call decides.
void time_enable_attributes(timevalue* t) {
    if (!t)
        return;
    const long disabled = time_isfixedunit(t) != 0;
    for (symbol* name : {"quantize"_sym, common_sym(transport)})
        object_attr_setdisabled(t->owner, name, disabled);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
