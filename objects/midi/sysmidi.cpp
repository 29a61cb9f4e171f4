// The object that all of MIDI hangs on, and its messages.
#include "kernel/checks.h"
#include "kernel/containers/linklist.h"
#include "kernel/object/messagerow.h"
#include "objects/midi/portsettings.h"
#include "objects/midi/system.h"
#include "patcher/functions.h"
#include "system/mainthread.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/jpatcher.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/post.h"
#include "zub/qelem.h"
#include "zub/quit.h"
#include "zub/registry.h"
#include "zub/symbol.h"
#include "zub/typedmess.h"

#include <strings.h>
#include <utility>

// Set at the end of sysmidi_createinstance, when the lists and the settings exist, and cleared
// before sysmidi_free takes them apart, so a thread that finds a pointer here finds a complete
// object.
std::atomic<sysmidi*> g_sysmidi{nullptr};

static zubclass* s_sysmidi_class;
// Both are filled in by sysmidi_initclass. Messages compare a direction or a selector with them by
// pointer, and what differs counts as output.
static symbol *s_innum, *s_createinport;

void* sysmidi_getinstance() {
    return g_sysmidi;
}

long sysmidi_hasdriver() {
    // Loaded once into a local, so that the test for null and the use see the same value.
    const sysmidi* const x = g_sysmidi;
    return x && linklist_getsize(x->drivers) > 0;
}

long sysmidi_usingdriver() {
    return sysmidi_hasdriver();
}

// --- Life

static void sysmidi_free(sysmidi* x) {
    // The ring is guarded by this mutex. Clearing the pointer inside it means that a thread which
    // polls under the mutex is either done with the ring or finds null before the ring is deleted
    // below.
    systhread_mutex* const mutex = scheduler_get_clock_mutex(scheduler_getglobal());
    systhread_mutex_lock(mutex);
    g_sysmidi = nullptr;
    systhread_mutex_unlock(mutex);
    gensym("#SM")->thing = nullptr;
    object_free(x->drivers); // and the drivers, which have stopped
    delete x->ring;
    for (_linklist* list : {x->ports[0], x->ports[1], x->removed})
        object_free(list);
    delete x->settings;
    object_method(x, gensym("uninit"));
}

static _linklist* new_portlist() {
    // Other threads look up ports while the main thread changes the lists, hence a lock that lets
    // several readers in at once.
    constexpr long readwrite_lock = 1;
    _linklist* const list = linklist_new_locktype(readwrite_lock);
    if (list)
        linklist_flags(list, KFLAG_MEMORY);
    return list;
}

void sysmidi_createinstance() {
    main_thread_only();
    // A second call finds g_sysmidi set and does nothing. The class has to exist already, so
    // sysmidi_initclass comes first.
    auto* const x = g_sysmidi ? nullptr : (sysmidi*)object_alloc(s_sysmidi_class);
    if (!x)
        return;
    x->ring = new PacketRing;
    x->drivers = linklist_new();
    for (_linklist** list : {&x->ports[0], &x->ports[1], &x->removed})
        *list = new_portlist();
    x->settings = new PortSettings;
    object_register(common_sym(nobox), symbol_unique(), x);
    gensym("#SM")->thing = x;
    g_sysmidi = x;
    quittask_install((method)object_free, x);
}

// --- Changes to ports

void sysmidi_updateobjects(_midiportinfo* port, long isinput) {
    main_thread_only();
    g_sysmidi.load()->settings->writeSoon(); // its letter may be another one
    // The message arrives at tell_objects<false>. g_sysmidi isn't tested, because a caller that
    // has found a port found it in the lists of the instance.
    object_method(g_sysmidi.load(), gensym("updateobjects"), port, isinput);
}

long sysmidi_has_outgoing_mapping() {
    const sysmidi* const x = g_sysmidi;
    return x && x->outgoing_mappings > 0;
}

// Letters are unique in a direction, offsets need not be.
static bool set_abbrev(_midiportinfo* port, long abbrev, long isinput) {
    // Several ports may have 0, any other letter belongs to one. The port itself counts, too: if
    // it has 3 and is given 3 again, the lookup finds it, the answer is false and no update goes
    // out.
    if (abbrev < 0 || abbrev > INT16_MAX || (abbrev && sysmidi_abbrevtoport(abbrev, isinput)))
        return false;
    port->abbrev = (int16_t)abbrev;
    return true;
}

// The unused third parameter gives this the signature of set_abbrev, so that number_port and
// number_namedport can take either.
static bool set_offset(_midiportinfo* port, long offset, long) {
    if (offset < 0 || offset > INT16_MAX)
        return false;
    port->offset = (int16_t)offset;
    return true;
}

// The setter is a template argument, so that each message gets a plain function of its own for the
// table in sysmidi_initclass. "abbrev innum 2 5" gives the input port with index 2 the letter 5.
// Objects hear of it only if the setter accepted the value.
template <bool (*set)(_midiportinfo*, long, long)>
static void number_port(sysmidi*, symbol* direction, long index, long value) {
    const bool isinput = direction == s_innum;
    _midiportinfo* const port = sysmidi_hasdriver() ? sysmidi_indextoport(index, isinput) : nullptr;
    if (port && set(port, value, isinput))
        sysmidi_updateobjects(port, isinput);
}

template <bool (*set)(_midiportinfo*, long, long), int16_t PortSettings::saved::*saved>
static void number_namedport(sysmidi* x, symbol* direction, symbol* name, long value) {
    const bool isinput = direction == s_innum;
    if (!sysmidi_hasdriver())
        return;
    // While a driver's file is being read, a line may name a port whose device is away. The value
    // then goes to the member of the record that the template argument selects, and as no port
    // changed, nobody is told.
    if (PortSettings::saved* const absent = x->settings->line(name, isinput)) {
        absent->*saved = (int16_t)value;
        return;
    }
    _midiportinfo* const port = sysmidi_nametoport(name, isinput);
    if (port && set(port, value, isinput))
        sysmidi_updateobjects(port, isinput);
}

// sysmidi_doportenable takes no direction. This gives it the signature of sysmidi_domappingenable,
// so that switch_namedport works with both.
static void switch_port(_midiportinfo* port, long on, long) {
    sysmidi_doportenable(port, on);
}

// The last argument is optional and 0 when left out: "portenable name 1" means an input,
// "portenable name 1 1" an output. The functions called from here want `isinput`, hence the
// negations.
template <void (*set)(_midiportinfo*, long, long), int8_t PortSettings::saved::*saved>
static void switch_namedport(sysmidi* x, symbol* name, long on, long output) {
    if (!sysmidi_hasdriver())
        return;
    if (PortSettings::saved* const absent = x->settings->line(name, !output)) {
        // The field has 8 bits. A plain conversion would turn 256 into 0, the comparison makes it
        // 1.
        absent->*saved = on != 0;
        return;
    }
    if (_midiportinfo* const port = sysmidi_nametoport(name, !output)) {
        set(port, on, !output);
        sysmidi_updateobjects(port, !output);
    }
}

template <long isinput> static void enable_port(sysmidi*, long index, long on) {
    if (_midiportinfo* const port =
            sysmidi_hasdriver() ? sysmidi_indextoport(index, isinput) : nullptr)
        sysmidi_doportenable(port, on);
}

static void sysmidi_autosetup(sysmidi* x) {
    for (const long isinput : {1L, 0L}) {
        int16_t i = 0;
        for_each_port(isinput, [&](_midiportinfo* port) {
            // The offset is taken before the count goes up and the letter after it: the first port
            // gets 0 and 1, the second 16 and 2, the third 32 and 3. Direct assignment matters, as
            // set_abbrev would refuse a letter that a later port still has.
            port->offset = (int16_t)(i * 16);
            port->abbrev = ++i;
        });
        // With three ports present `i` is 3 here, so absent devices are numbered behind those.
        x->settings->numberAbsent(isinput, i);
    }
    for (const long isinput : {1L, 0L}) // once all have their letters
        for_each_port(isinput, [=](_midiportinfo* port) { sysmidi_updateobjects(port, isinput); });
    object_method(x, gensym("midisetup_invalidate"));
}

// --- Ports on request

// The name that a message brings. Posts what is wrong with it.
static symbol* port_name(symbol* selector, long argc, const atom* argv) {
    if (argc < 1)
        error("sysmidi: %s: missing arguments", selector->name);
    else if (argv->type != ATYPE_SYM)
        error("sysmidi: %s: bad arguments", selector->name);
    else
        return argv->value.as_sym;
    return nullptr;
}

static _sysmididriver* driver_named(const char* name) {
    _sysmididriver* found = nullptr;
    for_each_driver([&](_sysmididriver* driver) {
        // The iteration can't be stopped from here, so `!found` keeps the first match. Case
        // doesn't matter: "CoreMIDI" finds "coremidi".
        if (!found && !strcasecmp(driver->name->name, name))
            found = driver;
    });
    return found;
}

static void create_port(sysmidi*, symbol* selector, long argc, atom* argv) {
    symbol* const name = port_name(selector, argc, argv);
    if (!name)
        return;
    // The selector tells the direction. A name has to be new in its own direction, while an input
    // and an output may share one.
    if (sysmidi_nametoport(name, selector == s_createinport)) {
        error("sysmidi: %s: port %s already exists", selector->name, name->name);
        return;
    }
    // A second argument that is no symbol counts like none at all. The driver later gets the
    // message whole, with this argument still in it.
    const char* const drivername =
        argc > 1 && argv[1].type == ATYPE_SYM ? argv[1].value.as_sym->name : "coremidi";
    _sysmididriver* const driver = driver_named(drivername);
    if (!driver)
        error("sysmidi: %s: no driver %s", selector->name, drivername);
    else if (!answers_message(driver, selector))
        error("sysmidi: %s: %s does not support dynamic port creation", selector->name,
              driver->name->name);
    else
        object_method_typed(driver, selector, argc, argv, nullptr);
}

// A line of a driver's settings: the port that was made on request is made again.
static void restore_port(sysmidi* x, symbol* direction, symbol* name) {
    const bool isinput = direction == s_innum;
    symbol* const selector = isinput ? s_createinport : gensym("createoutport");
    // The request goes to whatever driver is bound to "#MD" at the moment. Without one, or when
    // the port exists already, the line has no effect, so reading it twice makes no second port.
    void* const driver = gensym("#MD")->thing;
    if (!driver || sysmidi_nametoport(name, isinput))
        return;
    if (answers_message(driver, selector)) {
        atom argument;
        atom_setsym(&argument, name);
        object_method_typed(driver, selector, 1, &argument, nullptr);
    }
    // This has to come after the attempt: if the driver could make the port, it is no longer
    // absent. If it is still missing, the record keeps that it was made on request.
    if (PortSettings::saved* const absent = x->settings->line(name, isinput))
        absent->dynamic = 1;
}

template <long isinput> static void delete_port(sysmidi*, symbol* selector, long argc, atom* argv) {
    symbol* const name = port_name(selector, argc, argv);
    _midiportinfo* const port = name ? sysmidi_nametoport(name, isinput) : nullptr;
    // port_name has already posted what was wrong. An unknown port gets its own error below.
    if (!name)
        return;
    if (!port) {
        error("sysmidi: %s: no port %s", selector->name, name->name);
        return;
    }
    if (!port->driver || !answers_message(port->driver, selector)) {
        error("sysmidi: %s: driver doesn't delete ports", selector->name);
        return;
    }
    // The driver answers through this variable. It starts at 0, so a driver that leaves it alone
    // has refused, and the port stays.
    int16_t deleted = 0;
    object_method(port->driver, selector, port, isinput, &deleted);
    if (!deleted) {
        error("sysmidi: %s: port %s cannot be deleted", selector->name, name->name);
        return;
    }
    // The mark comes first because sysmidi_deletemarked is told the direction and not the port.
    port->deleted = 1;
    sysmidi_deletemarked(isinput);
}

// --- Drivers

// Objects that wait for the letter of a port that has just come take it.
static void announce_ports(long isinput) {
    for_each_port(isinput, [=](_midiportinfo* port) {
        // std::exchange sets the flag and returns its old value, so a port is announced the first
        // time and passed over later. The cast relies on the lists holding portrecords, whose
        // first member is the port info.
        if (!std::exchange(((portrecord*)port)->announced, 1))
            sysmidi_updateobjects(port, isinput);
    });
}

static void sysmidi_notify(sysmidi* x, symbol*, symbol* message, void*, void*) {
    if (message != gensym("driverchanged"))
        return;
    announce_ports(1);
    announce_ports(0);
    object_notify(x, gensym("sysmidi_changed"), nullptr);
}

static void* forward(_sysmididriver* driver, symbol* selector, long argc, atom* argv) {
    object_method_typed(driver, selector, argc, argv, nullptr);
    return nullptr;
}

static void sysmidi_driver(sysmidi*, symbol*, long argc, atom* argv) {
    if (argc < 1 || argv->type != ATYPE_SYM) {
        error("sysmidi_driver: bad message");
        return;
    }
    symbol* const selector = argv->value.as_sym;
    sysmidi_openports(nullptr);
    // The first argument is the message and the rest are its arguments: "driver foo 1 2" sends
    // "foo 1 2" to the drivers that answer "foo".
    for_each_driver([=](_sysmididriver* driver) {
        if (answers_message(driver, selector))
            defer(driver, (method)forward, selector, argc - 1, argv + 1);
    });
}

static void sysmidi_systemsetup(sysmidi*) {
    for_each_driver([](_sysmididriver* driver) { object_method(driver, gensym("setupdialog")); });
}

static void sysmidi_revert(sysmidi*) {
    post("sysmidi: revert");
}

// --- Questions

template <long isinput> static void tell_portinfo(sysmidi*, symbol* name, symbol* receiver) {
    const _midiportinfo* const port = sysmidi_nametoport(name, isinput);
    if (!port) {
        error("sysmidi: %s: no port %s", isinput ? "inportinfo" : "outportinfo", name->name);
        return;
    }
    // A receiver name with nothing bound to it gets no answer and no error. The port is looked up
    // before that, so a wrong port name is reported in either case.
    if (!receiver->thing)
        return;
    const auto* const driver = (const _sysmididriver*)port->driver;
    atom info[8];
    atom_setsym(info, port->name);
    atom_setsym(info + 1, driver ? driver->name : gensym(""));
    // Receivers of "infolist" depend on this order: the two names take places 0 and 1, these six
    // take 2 to 7.
    const int64_t numbers[] = {port->id,      port->abbrev,  port->offset,
                               port->enabled, port->dynamic, port->mapping};
    for (int i = 0; i < 6; ++i)
        atom_setlong(info + 2 + i, numbers[i]);
    object_method_typed(receiver->thing, gensym("infolist"), 8, info, nullptr);
}

// --- Boxes and windows follow

struct broadcast {
    // jpatcher_iterate hands one pointer to its callback, so the selector and the port travel
    // together.
    symbol* selector;
    _midiportinfo* port;
};

static long tell_object(const broadcast* news, void* x) {
    // Objects without such a method are passed over. Returning 0 lets the iteration go on to the
    // next box.
    if (answers_message(x, news->selector))
        object_method(x, news->selector, news->port);
    return 0;
}

template <bool deleted> static void tell_objects(sysmidi*, _midiportinfo* port, long isinput) {
    // A changed input port gives "inportupdate", an output port that goes gives "outportdeleted".
    // The struct may live on the stack, as the iteration ends before this function does.
    broadcast news = {gensym(deleted   ? isinput ? "inportdeleted" : "outportdeleted"
                             : isinput ? "inportupdate"
                                       : "outportupdate"),
                      port};
    jpatcher_each([&](_jpatcher* patcher) { // also those that play without a window
        jpatcher_iterate(patcher, (method)tell_object, &news, PI_REQUIREFIRSTIN, nullptr);
    });
}

static void* ignore(sysmidi*) {
    return nullptr;
}

// --- The class

void sysmidi_initclass() {
    main_thread_only();
    if (s_sysmidi_class)
        return;
    s_innum = gensym("innum");
    s_createinport = gensym("createinport");
    zubclass* const c =
        class_new("sysmidi", nullptr, (method)sysmidi_free, sizeof(sysmidi), nullptr, 0);
    using saved = PortSettings::saved;
    // ATYPE_CANT marks messages that C code sends with raw pointers and that nobody can type.
    // Those that change ports on request go through on_mainthread, because sysmidi_updateobjects
    // insists on the main thread.
    const messagerow messages[] = {
        {"notify", (method)sysmidi_notify, {ATYPE_CANT}},
        {"autosetup", on_mainthread<sysmidi_autosetup>, {}},
        {"revert", (method)sysmidi_revert, {}},
        {"systemsetup", on_mainthread<sysmidi_systemsetup>, {}},
        {"pclose", (method)ignore, {ATYPE_CANT}},
        {"driverselect", (method)ignore, {ATYPE_DEFSYM}},
        {"abbrev", on_mainthread<number_port<set_abbrev>>, {ATYPE_SYM, ATYPE_LONG, ATYPE_LONG}},
        {"offset", on_mainthread<number_port<set_offset>>, {ATYPE_SYM, ATYPE_LONG, ATYPE_LONG}},
        {"portabbrev",
         on_mainthread<number_namedport<set_abbrev, &saved::abbrev>>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_LONG}},
        {"portoffset",
         on_mainthread<number_namedport<set_offset, &saved::offset>>,
         {ATYPE_SYM, ATYPE_SYM, ATYPE_LONG}},
        {"portenable",
         on_mainthread<switch_namedport<switch_port, &saved::enabled>>,
         {ATYPE_SYM, ATYPE_LONG, ATYPE_DEFLONG}},
        {"mappingenable",
         on_mainthread<switch_namedport<sysmidi_domappingenable, &saved::mapping>>,
         {ATYPE_SYM, ATYPE_LONG, ATYPE_DEFLONG}},
        {"enable", on_mainthread<enable_port<1>>, {ATYPE_LONG, ATYPE_LONG}},
        {"outenable", on_mainthread<enable_port<0>>, {ATYPE_LONG, ATYPE_LONG}},
        {"createport", on_mainthread<restore_port>, {ATYPE_SYM, ATYPE_SYM}},
        {"createinport", on_mainthread<create_port>, {ATYPE_GIMME}},
        {"createoutport", on_mainthread<create_port>, {ATYPE_GIMME}},
        {"deleteinport", on_mainthread<delete_port<1>>, {ATYPE_GIMME}},
        {"deleteoutport", on_mainthread<delete_port<0>>, {ATYPE_GIMME}},
        {"driver", on_mainthread<sysmidi_driver>, {ATYPE_GIMME}},
        {"inportinfo", on_mainthread<tell_portinfo<1>>, {ATYPE_SYM, ATYPE_SYM}},
        {"outportinfo", on_mainthread<tell_portinfo<0>>, {ATYPE_SYM, ATYPE_SYM}},
        {"getinports", (method)sysmidi_getinports, {ATYPE_CANT}},
        {"getoutports", (method)sysmidi_getoutports, {ATYPE_CANT}},
        {"adddriver", (method)sysmidi_adddriver, {ATYPE_CANT}},
        {"updateobjects", (method)tell_objects<false>, {ATYPE_CANT}},
        {"reassignobjects", (method)tell_objects<true>, {ATYPE_CANT}},
        // The setup window answers these two.
        {"open", (method)ignore, {ATYPE_CANT}},
        {"midisetup_invalidate", (method)ignore, {ATYPE_CANT}},
        {"init", (method)ignore, {ATYPE_CANT}},
        {"uninit", (method)ignore, {ATYPE_CANT}},
    };
    class_addmessages(c, messages);
    class_register(common_sym(nobox), c);
    s_sysmidi_class = c;
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
