/*
 * Ties each MIDI object to a port while ports come, go and change letters. Arguments, messages,
 * menus and attributes end in the same helpers: set_port and choose_port take a port, drop_port
 * gives it up, wait_for_port keeps a name for later. News of ports reaches midicommon_portchanged,
 * which weighs it against `missing`, `portnum`, `abbrev` and `savedabbrev`. getmidiargs reads the
 * arguments that midicommon_setup needs and applies attributes afterwards; midicommon_values and
 * midicommon_takevalues carry the state over to a successor. With a `context` the host decides,
 * and most of these paths return early.
 */
#include "objects/midi/midicommon.h"

#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/messaging/directmessage.h"
#include "kernel/object/patcheraround.h"
#include "objects/keepvalues.h"
#include "objects/midi/cutnotes.h"
#include "objects/midi/midiclasses.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/commonsyms.h"
#include "zub/dictionary.h"
#include "zub/evaluate.h"
#include "zub/obex.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <string>
#include <utility>

// Channels count on across ports: with an offset of 32, a port's channels 1 to 16 are 33 to 48 in
// `channel`.
constexpr int port_channels = 16;

// --- Which port

// What would end its notes goes elsewhere from now on.
static void leave_port(const midicommon* x) {
    if (!x->isinput)
        sysmidi_letgo(x);
}

// Notes are let go while `port` is still the old one. Taking the same port again leaves them
// alone.
static void change_port(midicommon* x, _midiportinfo* port) {
    if (port != x->port)
        leave_port(x);
    x->port = port;
}

// `portnum` is the id plus 1, so that id 0 gives 1 and 0 can mean that no port was named.
// `portmode` stays as it is; choose_port resets that too.
static void set_port(midicommon* x, _midiportinfo* port) {
    change_port(x, port);
    x->abbrev = port->abbrev;
    x->portnum = port->id + 1;
    x->missing = nullptr;
}

static void choose_port(midicommon* x, _midiportinfo* port) {
    set_port(x, port);
    x->portmode = PORTMODE_NONE;
}

// Clears `missing` as well, so a caller that waits for a name must store it after this call.
static void drop_port(midicommon* x, int8_t portmode) {
    leave_port(x);
    x->port = nullptr;
    x->portnum = 0;
    x->abbrev = 0;
    x->portmode = portmode;
    x->missing = nullptr;
}

// A raw object without a port shows "none" even in PORTMODE_BYCHANNEL, which find_port_by_number
// may have set.
static symbol* portname(const midicommon* x) {
    return x->port ? x->port->name : !x->raw && x->portmode ? "all"_sym : "none"_sym;
}

// A menu has chosen the port, which the patcher's file holds.
static void keep_choice(midicommon* x) {
    symbol* const former = std::exchange(x->chosen, portname(x));
    void* box = nullptr;
    object_obex_lookup(x, common_sym(hash_B), &box);
    // Choosing the name that was chosen before doesn't mark the box as edited.
    if (former != x->chosen && box)
        object_method(box, "editedbyhand"_sym);
}

void midicommon_choose(midicommon* x, _midiportinfo* port) {
    if (port)
        choose_port(x, port);
    else
        drop_port(x, PORTMODE_NONE);
    keep_choice(x);
}

void midicommon_chooseall(midicommon* x) {
    drop_port(x, x->isinput ? PORTMODE_ALL : PORTMODE_BYCHANNEL);
    keep_choice(x);
}

static bool means_noport(const symbol* name) {
    return name == "none"_sym || name == "all"_sym;
}

static int8_t portmode_for(const midicommon* x, const symbol* name) {
    return name != "all"_sym || x->raw ? PORTMODE_NONE
           : x->isinput                ? PORTMODE_ALL
                                       : PORTMODE_BYCHANNEL;
}

// A name that stands for no present port changes nothing: the object stays where it is and doesn't
// start to wait, unlike with chosenport_set.
static void midicommon_port(midicommon* x, symbol* name) {
    if (x->context)
        return;
    int16_t abbrev;
    int8_t found;
    const int64_t id = sysmidi_parseport(name, x->isinput, &abbrev, &found);
    if (means_noport(name))
        drop_port(x, portmode_for(x, name));
    else if (_midiportinfo* const port = found ? sysmidi_idtoport(id, x->isinput) : nullptr)
        choose_port(x, port);
}

// The message's own name is taken for the port, so "b" alone does what "port b" does. Further
// atoms are ignored.
static void midicommon_anything(midicommon* x, symbol* name, long, atom*) {
    midicommon_port(x, name);
}

// Needs a `context`. The answer stays in `port`, so the host is asked again only after
// midicommon_portchanged has cleared it, or when it had answered null. An input whose host reports
// own_ports isn't asked.
_midiportinfo* midicommon_askport(midicommon* x) {
    constexpr long own_ports = 2;
    if (!x->port &&
        !(x->isinput && object_attr_getlong(x->context, "plugcontext"_sym) == own_ports))
        x->port = (_midiportinfo*)object_method(x->context,
                                                x->isinput ? "midiinport"_sym : "midioutport"_sym);
    return x->port;
}

// Without a name they take the port that their number tells, as soon as it is there.
static bool handles_bytes(const midicommon* x) {
    return x->raw || object_classname((void*)x) == "rtin"_sym ||
           object_classname((void*)x) == "sysexin"_sym;
}

static void find_port_by_number(midicommon* x) {
    // The number counts whole ports: 2 looks for the port at offset 32. If there is none,
    // PORTMODE_BYCHANNEL keeps goes_bynumber true, and has_number_of can notice the port when it
    // comes.
    change_port(x, sysmidi_offsettoport(port_channels * x->channel, x->isinput));
    x->portmode = x->port ? PORTMODE_NONE : PORTMODE_BYCHANNEL;
}

// For a port that isn't there.
static void find_substitute(midicommon* x) {
    if (x->matchport)
        return;
    // Tested before `isinput`, since "rtin" and "sysexin" are inputs too and would otherwise
    // listen to all ports. Other outputs need nothing here: they are in PORTMODE_BYCHANNEL by now.
    if (handles_bytes(x))
        find_port_by_number(x);
    else if (x->isinput)
        x->portmode = PORTMODE_ALL;
}

static void wait_for_port(midicommon* x, symbol* name) {
    drop_port(x, x->raw || x->matchport ? PORTMODE_NONE : PORTMODE_BYCHANNEL);
    x->missing = name;
    find_substitute(x);
}

static bool goes_bynumber(const midicommon* x) {
    return handles_bytes(x) && !x->portnum && !x->abbrev &&
           (x->port || x->portmode == PORTMODE_BYCHANNEL);
}

// Whether the port that a number stands for has come, or come back.
static bool has_number_of(const midicommon* x, const _midiportinfo* changed) {
    const int offset = port_channels * x->channel;
    // A port that already sits at the wanted offset is kept; one from elsewhere gives way to it.
    return goes_bynumber(x) && (!x->port || x->port->offset != offset) &&
           changed == sysmidi_offsettoport(offset, x->isinput);
}

// Goes from the strictest tie to the loosest: the host, the awaited name, an exact name, then
// letter, number and channel. Each case returns once it is settled, so their order decides which
// tie wins.
void midicommon_portchanged(midicommon* x, _midiportinfo* changed) {
    const bool own = changed == x->port;
    if (x->context) { // the host is asked again
        if (own)
            x->port = nullptr;
        return;
    }
    // A port without an index is gone. News of the object's own port therefore means a removal
    // without `there`, and a change, such as another letter, with it.
    const bool there = sysmidi_porttoindex(changed, x->isinput) >= 0;
    if (there && x->missing && x->missing == changed->name) {
        choose_port(x, changed);
        return;
    }
    if (x->matchport && !x->savedabbrev) { // no letter makes up for the name
        if (own && !there) {
            x->port = nullptr;
            x->missing = changed->name;
        }
        return;
    }
    const int16_t letter = x->abbrev ? x->abbrev : x->savedabbrev;
    // Another port matters only if it now has the letter that this object follows. The typed
    // letter doesn't count once a port without a letter was named, which shows as `portnum`
    // without `abbrev`.
    if (!own && (!letter || (!x->abbrev && x->portnum) || changed->abbrev != letter)) {
        if (has_number_of(x, changed))
            find_port_by_number(x);
        return;
    }
    const bool bychannel = !x->isinput && !x->portnum && x->portmode == PORTMODE_BYCHANNEL;
    if (own && !letter && bychannel) { // the next message looks for the channel's port
        // Channel 18 gives 17 / 16 * 16 = 16, the offset of its port. If that is still the changed
        // port, the next message will find it again, and its notes may go on.
        if (sysmidi_offsettoport((x->channel - 1) / port_channels * port_channels, 0) != changed)
            leave_port(x);
        x->port = nullptr;
        return;
    }
    // Its own port still fits. If it has lost the letter, the search below finds the port that has
    // it now.
    if (own && there && (!letter || x->abbrev == changed->abbrev))
        return;
    // A port with the letter is taken in full. Otherwise the first port may stand in, but
    // `portnum` and `abbrev` stay: with `portnum` 5 and a substitute of id 0, awaited_port sees
    // that 5 isn't 1 and still reports the named port.
    _midiportinfo* const port = sysmidi_abbrevtoport(letter, x->isinput);
    if (port && letter)
        set_port(x, port); // as if it had been there from the start
    else if (x->matchport)
        change_port(x, nullptr);
    else
        change_port(x, port ? port : sysmidi_indextoport(0, x->isinput));
    if (!x->port && !x->portnum && handles_bytes(x))
        x->portmode = PORTMODE_BYCHANNEL;
}

// Disabling lets go of the notes but keeps the port, so enabling needs no new search.
static void midicommon_enable(midicommon* x, long on) {
    x->enabled = on != 0;
    if (!on)
        leave_port(x);
}

void midicommon_letgolater(midicommon* x) {
    // Cords are looked at when the deferred call runs, not now. The plus sign turns the lambda
    // into a plain function pointer, which the cast to `method` needs.
    defer_low(
        x,
        (method) +
            [](midicommon* y, symbol*, long, atom*) {
                if (!has_source(y))
                    sysmidi_letgo(y);
            },
        nullptr, 0, nullptr);
}

// The port for which it waits while it uses another one, or none. Null: it has its own. Empty: it
// is the one that its text says.
static symbol* awaited_port(const midicommon* x) {
    // A `portnum` of 5 stands for id 4. A port with another id is a substitute, and no port at all
    // means that the named one went.
    const bool gone = x->portnum && (!x->port || x->portnum != x->port->id + 1);
    if (x->context)
        return nullptr;
    if (!x->missing && !gone)
        return goes_bynumber(x) ? ps_ : nullptr;
    // The typed letter is enough here: a successor made from the same text looks for it by itself.
    if (x->savedabbrev && (!x->abbrev || x->abbrev == x->savedabbrev))
        return ps_;
    symbol* const name = x->missing ? x->missing : sysmidi_removedname(x->portnum - 1, x->isinput);
    return name ? name : ps_;
}

// Somebody had named it. It may have come or gone since.
static void go_on_with_port(midicommon* x, symbol* name) {
    const bool found = x->port && x->portnum && x->port->name == name;
    // Nothing to do if the text has already led to the right port, or if the object waits for this
    // very name.
    if (x->context || name == ps_ || name == x->missing || found)
        return;
    if (_midiportinfo* const port = sysmidi_nametoport(name, x->isinput)) {
        choose_port(x, port);
    } else if (!x->missing || !x->savedabbrev) { // else it waits for the letter in its text
        // From here on the name alone counts; with the letter left, midicommon_portchanged could
        // settle for another port.
        x->savedabbrev = 0;
        wait_for_port(x, name);
    }
}

std::vector<atom> midicommon_values(midicommon* x) {
    symbol* const awaited = awaited_port(x);
    // Such an output may hold the port that its last message used. It is reported as "all", or the
    // successor would be bound to that port.
    const bool bychannel =
        !x->isinput && !x->raw && !x->portnum && !x->missing && x->portmode == PORTMODE_BYCHANNEL;
    // The address serves as a mark of who holds the notes, and this_edit tells how long it is
    // good: later another object could have the same address.
    const bool plays = !x->isinput && sysmidi_takeover(x, x);
    return {long_value(x->enabled),
            symbol_value(awaited     ? awaited
                         : bychannel ? "all"_sym
                                     : portname(x)),
            long_value(awaited || x->portnum), long_value(plays ? (long)x : 0),
            long_value(plays ? this_edit() : 0)};
}

void midicommon_takevalues(midicommon* x, const atom* values) {
    main_thread_only();
    midicommon_enable(x, long_of(values[0]));
    symbol* const name = values[1].type == ATYPE_SYM ? values[1].value.as_sym : ps_;
    // A named port may be waited for. For one that nobody named, midicommon_port takes it only if
    // it is there.
    if (long_of(values[2]))
        go_on_with_port(x, name);
    else if (name != portname(x) || goes_bynumber(x)) // which may have no port yet
        midicommon_port(x, name);
    const auto* const former = (const void*)long_of(values[3]); // may be gone already
    if (former && long_of(values[4]) == this_edit() && sysmidi_takeover(x, former))
        midicommon_letgolater(x);
}

void midicommon_keepvalues(zubclass* c) {
    main_thread_only();
    class_keepvalues<midicommon>(
        c, [](auto* x) { return midicommon_values(x); },
        [](auto* x, const atom* values) { midicommon_takevalues(x, values); });
}

// --- Arguments

void* getmidiargs(void* (*make)(const midiargs&), long isinput, symbol* classname, long argc,
                  atom* argv) {
    main_thread_only();
    midiargs result;
    const long plain = attr_args_offset((short)argc, argv);
    const atom* next = argv;
    const atom* const end = argv + plain;
    if (plain > 0 && next->type == ATYPE_SYM) {
        if (!ispound(next)) {
            result.portname = next->value.as_sym;
            result.portid =
                sysmidi_parseport(result.portname, isinput, &result.abbrev, &result.found);
            ++next;
        } else if (plain > 2) { // an abstraction that got no port
            result.portid = 1;
            ++next;
        }
    }
    // For "a 3 5" this is 2, with 3 and 5 in `numbers`. Further arguments are counted but not
    // read, and a "#" argument stands for 1.
    result.count = end - next;
    for (long i = 0; i < 2 && next < end; ++i, ++next) {
        if (next->type != ATYPE_LONG && !ispound(next)) {
            error("%s: bad argument", classname->name);
            return nullptr;
        }
        result.numbers[i] = next->type == ATYPE_LONG ? next->value.as_long : 1;
    }
    // "matchport" is read ahead of the other attributes, because midicommon_setup already needs it
    // to decide whether a substitute may be used.
    if (plain < argc) {
        _dictionary* const attributes = dictionary_new();
        attr_args_dictionary(attributes, (short)(argc - plain), argv + plain);
        long matchport = 0;
        dictionary_getlong(attributes, "matchport"_sym, &matchport);
        result.matchport = matchport != 0;
        object_free(attributes);
    }
    auto* const x = (midicommon*)make(result);
    if (!x)
        return nullptr;
    attr_args_process(x, (short)argc, argv);
    // Comes after the attributes, so that a port they set counts as typed. Their setters may have
    // filled `chosen` and `former`, which start empty here.
    x->typed = portname(x);
    x->chosen = nullptr;
    x->former = {};
    return x;
}

// --- Making and freeing

symbol* midicommon_getsymbol(const char* classname) {
    main_thread_only();
    const std::string name = classname;
    const bool bytes = name == "midiin" || name == "sysexin" || name == "rtin";
    // "rtin" gives "##midiin_rtin##", while "notein" gives "##stdin_notein##".
    return gensym(("##" + std::string(bytes ? "midiin_" : "stdin_") + name + "##").c_str());
}

through* midicommon_newbus(const char* classname) {
    main_thread_only();
    through* const bus = through_newown(midicommon_getsymbol(classname));
    if (bus)
        through_setdirectmessage(bus, "input"_sym);
    return bus;
}

long midicommon_crossing() {
    return g_zub_target_flags & EDITION_HOST ? THROUGH_NODEFER : 0;
}

// An object whose host uses own_ports gets null, and from then on follows ports as it would
// without a host.
static void* find_context(void* x) {
    constexpr long own_ports = 2;
    void* host = nullptr;
    object_obex_lookup(patcher_around(x), "##pluginterface##"_sym, &host);
    return host && object_attr_getlong(host, "plugcontext"_sym) != own_ports ? host : nullptr;
}

// Takes the port that the arguments name. While that isn't there, the object waits for it, and may
// use another one.
static void find_port_of(midicommon* x, const midiargs& arguments, long channel) {
    x->channel = (int16_t)channel;
    if (arguments.found) {
        _midiportinfo* const port = sysmidi_idtoport(arguments.portid, x->isinput);
        if (port) {
            x->port = port;
            x->portnum = port->id + 1;
            const bool valid = channel > 0 && channel <= sysmidi_inchans();
            // Channel 3 on a port with offset 32 becomes 2 + 32 + 1 = 35, and so does 19, as 18 %
            // 16 is 2. Anything outside 1 to sysmidi_inchans() becomes 0.
            x->channel =
                valid ? (int16_t)((channel - 1) % port_channels + port->offset + 1) : int16_t(0);
        }
        return;
    }
    if (means_noport(arguments.portname))
        return;
    // Null if no port was typed. Then nothing is awaited, and find_substitute supplies the usual
    // port or mode.
    x->missing = arguments.portname;
    find_substitute(x);
}

// Expects zeroed memory: `bus`, `missing` and `portnum` aren't set on every path but are read
// later. `raw`, `matchport` and `portmode` must be set before find_port_of, which depends on them.
void midicommon_setup(midicommon* x, const midiargs& arguments, long channel, long isinput) {
    main_thread_only();
    x->isinput = isinput;
    x->matchport = arguments.matchport;
    x->abbrev = arguments.abbrev;
    const char* const typed = arguments.portname ? arguments.portname->name : "";
    // A single small letter counts from 1: "a" gives 1, "c" gives 3. Longer names and capitals
    // leave it 0.
    if (*typed >= 'a' && *typed <= 'z' && !typed[1])
        x->savedabbrev = (int16_t)(*typed - 'a' + 1);
    x->context = find_context(x);
    if (x->context)
        object_method(x->context, isinput ? "announcemidiin"_sym : "announcemidiout"_sym);
    sysmidi_openports(x->context);

    symbol* const name = object_classname(x);
    x->raw = name == "midiin"_sym || name == "midiout"_sym;
    x->portmode = x->raw || x->matchport ? PORTMODE_NONE : PORTMODE_BYCHANNEL;
    if (means_noport(arguments.portname))
        x->portmode = portmode_for(x, arguments.portname);
    if (x->context) {
        x->channel = (int16_t)channel;
        midicommon_getport(x);
    } else {
        find_port_of(x, arguments, channel);
    }
    x->enabled = 1;
    // Joining the bus comes last, since messages can arrive from then on and look at `enabled`,
    // `portmode` and `port`. Outputs have no bus.
    if (!isinput || !(x->bus = through_newown(midicommon_getsymbol(name->name))))
        return;
    x->sched = scheduler_fromobject(x);
    while (through_add(x->bus, x->sched, x)) // busy for a moment
        systhread_sleep(0);
}

void midicommon_free(midicommon* x) {
    main_thread_only();
    // An output has nothing to undo here, and a second call finds `bus` null. The object must
    // leave the bus before it gives up its hold on it.
    if (!x->bus)
        return;
    through_rm(x->bus, x->sched, x);
    through_detach(x->bus);
    x->bus = nullptr;
}

// --- Attributes

// A chosen port that is there needs no more than its name.
static void keep_former(midicommon* x) {
    symbol* const name = portname(x);
    // If the present port was itself chosen, `former` stays as it was.
    if (x->chosen != name)
        x->former = {name, x->missing, x->chosen, x->portnum, x->abbrev, x->portmode};
}

static void restore_former(midicommon* x) {
    // Emptied at once, so the kept state serves for one step back; name_set no longer recognizes
    // it afterwards.
    const formerport former = std::exchange(x->former, {});
    const bool named = !means_noport(former.name);
    change_port(x, named ? sysmidi_nametoport(former.name, x->isinput) : nullptr);
    x->missing = former.missing;
    x->chosen = former.chosen;
    x->portnum = former.portnum;
    x->abbrev = former.abbrev;
    x->portmode = former.portmode;
    // A `portnum` shows that the port had been named, so it is awaited by name. A byte object that
    // had found its port by number searches by number again.
    if (named && !x->port && x->portnum)
        wait_for_port(x, former.name);
    else if (named && !x->port && handles_bytes(x))
        find_port_by_number(x);
    if (x->savedabbrev && !x->abbrev && !x->missing)
        return; // a message had taken it off the port with that letter
    // What it waits for may have come in the meantime.
    for (int i = 0; _midiportinfo* const port = sysmidi_indextoport(i, x->isinput); ++i)
        if (port != x->port)
            midicommon_portchanged(x, port);
}

static long name_set(midicommon* x, void*, long count, atom* atoms) {
    if (count < 1 || atoms->type != ATYPE_SYM)
        return KERR_NONE;
    symbol* const name = atoms->value.as_sym;
    // Undo arrives as a plain change of name and is recognized by the former name. The name alone
    // couldn't tell whether the port had been typed, awaited or found by number.
    if (name == x->former.name && !x->context) {
        restore_former(x);
        return KERR_NONE;
    }
    _midiportinfo* const port =
        means_noport(name) ? nullptr : sysmidi_nametoport_flags(name, x->isinput, 1);
    // Returns before keep_former, so an unknown name doesn't overwrite what undo needs.
    if (!port && !means_noport(name))
        return KERR_NONE;
    keep_former(x);
    if (port)
        set_port(x, port);
    else
        drop_port(x, portmode_for(x, name));
    x->chosen = portname(x) == x->typed ? nullptr : portname(x); // undo brings back what was typed
    return KERR_NONE;
}

// What files hold of the name: one that was chosen, also while its port isn't there.

static symbol* chosenport(midicommon* x) {
    return x->chosen;
}

static long chosenport_set(midicommon* x, void*, long count, atom* atoms) {
    symbol* const name = count > 0 ? atom_getsym(atoms) : ps_;
    if (name == ps_)
        return KERR_NONE;
    // Stored before the test of `context`, so a choice is kept even while the host decides about
    // the port.
    x->chosen = name;
    if (x->context)
        return KERR_NONE;
    // The choice replaces the typed letter, which would otherwise still draw the object to another
    // port in midicommon_portchanged.
    x->savedabbrev = 0;
    if (means_noport(name))
        drop_port(x, portmode_for(x, name));
    else if (_midiportinfo* const port = sysmidi_nametoport(name, x->isinput))
        choose_port(x, port);
    else
        wait_for_port(x, name);
    return KERR_NONE;
}

static long matchport_set(midicommon* x, void*, long count, atom* atoms) {
    const bool on = count > 0 && atom_getlong(atoms) != 0;
    if (count < 1 || on == (x->matchport != 0))
        return KERR_NONE;
    // This setter replaces the default one, so it has to store the value itself. An object that
    // waits starts waiting anew, since a substitute is now allowed or forbidden; one that has its
    // port keeps it.
    x->matchport = on;
    if (x->missing && !x->context)
        wait_for_port(x, x->missing);
    return KERR_NONE;
}

static void add_marks(zubclass* c, const char* name, const char* style, const char* label) {
    class_attr_addattr_parse(c, name, "style", ps_symbol, 0, style);
    class_attr_addattr_parse(c, name, "label", ps_symbol, 0, label);
    class_attr_addattr_parse(c, name, "category", ps_symbol, 0, "Behavior");
}

// --- The classes

static std::vector<zubclass*>& classes() {
    // Made at the first call, so it doesn't depend on the order in which static objects of the
    // program are set up.
    static std::vector<zubclass*> all;
    return all;
}

// The reference stays good while classes are added, but iterators into it may not.
const std::vector<zubclass*>& midicommon_classes() {
    return classes();
}

// Call it once for each class: every call appends to the list that midicommon_classes returns.
void midicommon_addcommon(zubclass* c, bool isinput) {
    main_thread_only();
    class_addmethod(c, (method)midicommon_enable, "enable", ATYPE_LONG, 0);
    class_addmethod(c, (method)midicommon_port, "port", ATYPE_SYM, 0);
    class_addmethod(c, (method)midicommon_anything, "anything", ATYPE_GIMME, 0);
    for (const char* news :
         {isinput ? "inportupdate" : "outportupdate", isinput ? "inportdeleted" : "outportdeleted"})
        class_addmethod(c, (method)midicommon_portchanged, news, ATYPE_CANT, 0);
    for (const char* menu : {"dblclick", "objectspecific_enumerate", "objectspecific_itemchosen"})
        class_addmethod(c, method_false, menu, ATYPE_CANT, 0);
    class_addmethod(c, (method)stdinletinfo, "inletinfo", ATYPE_CANT, 0);

    class_addattr(
        c, attr_offset_new("name", ps_symbol, 0, (method)get_value<portname>, (method)name_set, 0));
    add_marks(c, "name", "text_onesymbol", "\"Port Name\"");
    class_attr_addattr_parse(c, "name", "basic", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "name", "selfsave", "long"_sym, 0, "1");
    class_addattr(c, attr_offset_new("chosenport", ps_symbol, 0, (method)get_value<chosenport>,
                                     (method)chosenport_set, 0));
    class_attr_addattr_parse(c, "chosenport", "save", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "chosenport", "invisible", "long"_sym, 0, "1");
    class_attr_addattr_parse(c, "chosenport", "default", ps_symbol, 0, "\"\"");
    class_addattr(c, attr_offset_new("matchport", "char"_sym, 0, nullptr, (method)matchport_set,
                                     offsetof(midicommon, matchport)));
    add_marks(c, "matchport", "onoff", "\"Enable MIDI for exact port match only\"");
    class_attr_addattr_parse(c, "matchport", "default", "long"_sym, 0, "0");
    class_attr_addattr_parse(c, "matchport", "save", "long"_sym, 0, "2");
    classes().push_back(c);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
