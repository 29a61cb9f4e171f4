/*
 * Records the messages that pass through watched patch cords and keeps the list of watchpoints.
 * wiretap_monitor runs on the sending thread, stores the message in the record under its lock and
 * sets a queue element; tell_of_messages then touches the lastmessage attribute, and
 * get_lastmessage copies the message out under the same lock. The outlet's monitor is added and
 * removed inside the critical region of the source's scheduler. The list also steers tracing:
 * follow_wiretaps turns it off after the last watchpoint goes and, if it was on, turns it on again
 * when one returns.
 */
#include "ui/viewers/wiretap.h"

#include "app/tracing.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "kernel/object/valueatoms.h"
#include "kernel/upcalls.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "ui/console/postrow.h"
#include "ui/console/zubwindow.h"
#include "ui/viewers/tapwindow.h"
#include "zub/atomlist.h"
#include "zub/atomtext.h"
#include "zub/class.h"
#include "zub/clock.h"
#include "zub/debughooks.h"
#include "zub/dictionary.h"
#include "zub/dictobj.h"
#include "zub/eventcontext.h"
#include "zub/jpatcher.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <bitset>
#include <cstddef>
#include <utility>

static zubclass* s_class;
// Sorted by id. Watchpoints that got no number have id 0 and stand first.
static std::vector<wiretap*> s_wiretaps;

constexpr long most = 1000;
// One bit more than there are numbers, so that an id is its own index; bit 0 stays unset.
static std::bitset<most + 1> s_ids; // in use

const std::vector<wiretap*>& wiretaps() {
    return s_wiretaps;
}

// --- History

void history::append(const atom& value) {
    // Until the ring is full, start is 0 and count is the next free slot. After that start is the
    // oldest atom, which is overwritten: with four slots holding a b c d, appending e puts it in
    // slot 0 and moves start to 1, so the order is b c d e.
    if (count < atoms.size()) {
        atoms[count++] = value;
        return;
    }
    atoms[start] = value;
    start = (start + 1) % atoms.size();
}

std::vector<atom> history::recent(size_t wanted) const {
    std::vector<atom> found;
    // The atoms before the newest one. The test keeps an empty ring from wrapping below zero.
    const size_t past = count ? count - 1 : 0;
    // Zero asks for three, and more than 16 are never given. In a ring of four slots with start 1
    // and count 4, past is 3, so the loop reads slots 3, 2 and 1 and leaves out the newest atom in
    // slot 0.
    wanted = std::min({wanted ? wanted : 3, size_t(16), past});
    for (size_t i = 1; i <= wanted; ++i)
        found.push_back(atoms[(start + past - i) % atoms.size()]);
    return found;
}

std::vector<atom> history::all() const {
    std::vector<atom> found;
    for (size_t i = 0; i < count; ++i)
        found.push_back(atoms[(start + i) % atoms.size()]);
    return found;
}

std::string wiretap_text(const std::vector<atom>& atoms, long flags) {
    long size = 0;
    char* text = nullptr;
    std::string result;
    if (!atoms.empty() && !atom_gettext((long)atoms.size(), atoms.data(), &size, &text, flags) &&
        text)
        result = text;
    // The buffer came from atom_gettext; result holds its own copy by now.
    sysmem_freeptr(text);
    return result;
}

// --- Recording. Any thread.

static std::vector<atom> message_of(symbol* selector, long count, const atom* atoms) {
    // The first atom is looked at only when there is one.
    const bool numbers = count > 0 && (atoms->type == ATYPE_LONG || atoms->type == ATYPE_FLOAT);
    const bool list = !selector || selector == ps_ || selector == "list"_sym;
    if (selector == "bang"_sym)
        return {symbol_value(selector)};
    if ((selector == "int"_sym || selector == "float"_sym) && count > 0)
        return {*atoms};
    std::vector<atom> message;
    // A list that begins with a number is kept as its atoms alone, so list 1 2 becomes 1 2. One
    // that begins with a symbol keeps its selector: list a 1 stays list a 1.
    if (!(list && numbers))
        message.push_back(symbol_value(selector ? selector : ps_));
    message.insert(message.end(), atoms, atoms + count);
    return message;
}

// Gives the dictionary's contents as text, or its name when none is registered under it or the
// text is empty. The retained dictionary is released once the text is copied.
static std::string text_of_dictionary(symbol* name) {
    std::string result;
    if (_dictionary* const found = dictobj_findregistered_retain(name)) {
        char* text = nullptr;
        dictionary_stringify(found, &text);
        if (text)
            result = text;
        sysmem_freeptr(text);
        dictobj_release(found);
    }
    return result.empty() ? name->name : result;
}

static void wiretap_post(wiretap* x, symbol* selector, long count, const atom* atoms) {
    // The selectors of plain values are left out of the printed line, so int 5 shows as 5, while a
    // bang shows its selector and no arguments.
    const bool named = selector && selector != ps_ && selector != "int"_sym &&
                       selector != "float"_sym && selector != "list"_sym;
    std::string arguments;
    if (selector == "dictionary"_sym && count == 1 && atoms->type == ATYPE_SYM)
        arguments = text_of_dictionary(atoms->value.as_sym);
    else if (selector != "bang"_sym)
        arguments = wiretap_text({atoms, atoms + count}, ATOM_GETTEXT_SYM_NO_QUOTE);
    std::string line = std::string("(") + str_tr("to") + " " +
                       object_classname(x->destination)->name + ") " +
                       (named ? selector->name : "") + " " + arguments;
    object_poststring(x, POST_KIND_WATCHPOINT, POSTFLAG_LINE | POSTFLAG_PART | POSTFLAG_SHOW,
                      line.data());
}

static void wiretap_monitor(wiretap* x, symbol* selector, long count, atom* atoms) {
    // While tracing is off a message is neither recorded nor printed. The load is relaxed because
    // the flag guards no other data.
    if (!g_msg_debug_tracing.load(std::memory_order_relaxed))
        return;
    std::vector<atom> message = message_of(selector, count, atoms);
    for (atom& each : message)
        if (each.type == ATYPE_OBJ) // it may be gone when somebody looks
            atom_setsym(&each, gensym(wiretap_text({each}, 0).c_str()));
    {
        wiretap_record& record = *x->record;
        // The message was built before the lock is taken, so that a reader holds up the sending
        // thread as little as possible.
        std::lock_guard hold(record.lock);
        ++record.count;
        if (record.keepshistory)
            for (const atom& each : message)
                record.past.append(each);
        // The former message ends up in the local vector and is freed after the lock is released.
        record.lastmessage.swap(message);
    }
    sysqelem_set(x->changed);
    // Atomic, since wiretap_attr_setflags may store new flags while another thread sends. Printing
    // uses the atoms as they came, outside the lock.
    if (__atomic_load_n(&x->flags, __ATOMIC_RELAXED) & WIRETAP_PRINT)
        wiretap_post(x, selector, count, atoms);
}

static void wiretap_info(wiretap* x, object** source, long* id) {
    *source = x->source;
    *id = x->id;
}

// However many messages passed since the last time.
static void tell_of_messages(wiretap* x, void*) {
    object_attr_touch(x, "lastmessage"_sym);
}

// --- The connection. Like cords themselves, it changes only while no message is on its way.

namespace {
// Holds the timer region of the source's scheduler for as long as it lives. Copying is deleted
// because a second destructor would leave the region twice.
class BetweenMessages {
public:
    explicit BetweenMessages(void* source) {
        scheduler* const s = source ? scheduler_fromobject(source) : scheduler_getglobal();
        // A source without a scheduler falls back to the global one, as does a null source.
        region = scheduler_get_timer_critical(s ? s : scheduler_getglobal());
        critical_enter(region);
    }
    ~BetweenMessages() { critical_exit(region); }
    BetweenMessages(const BetweenMessages&) = delete;

private:
    critical_region* region;
};
} // namespace

// Uses the target that the monitor was added with, so it must run before the fields change. The
// null outlet makes a second call harmless, as when a cord is removed first and its watchpoint
// freed later.
static void wiretap_remove(wiretap* x) {
    const BetweenMessages hold(x->source);
    if (x->outlet)
        outlet_removemonitor(x->outlet, x->target, "monitor"_sym, x->flags);
    x->outlet = nullptr;
}

// Does nothing while the cord is loose. wiretap_attr_setflags calls it again so that the outlet
// gets the new flags.
static void listen(wiretap* x) {
    const BetweenMessages hold(x->source);
    if (x->outlet)
        outlet_addmonitor(x->outlet, x, x->target, "monitor"_sym, x->flags);
}

void wiretap_connect(void* wiretap_object, struct outlet* outlet, void* source, void* destination,
                     void* target) {
    main_thread_only();
    auto* const x = (wiretap*)wiretap_object;
    // Must come first: it needs the old outlet and target, and locks the region of the old source.
    // listen then locks that of the new one.
    wiretap_remove(x);
    x->source = (object*)source; // those from before may go while the cord is loose
    x->destination = (object*)destination;
    x->target = (object*)target;
    x->outlet = outlet;
    if (outlet)
        listen(x);
}

static long get_lastmessage(wiretap* x, void*, long* count, atom** atoms) {
    // Held until the atoms are copied, as the sender may swap the vector at any moment.
    std::lock_guard hold(x->record->lock);
    const std::vector<atom>& message = x->record->lastmessage;
    return give_atoms((long)message.size(), count, atoms,
                      [&](atom* to) { std::copy(message.begin(), message.end(), to); });
}

// Reports success but changes nothing, so that lastmessage comes from recording alone.
static long set_nothing(void*, void*, long, atom*) {
    return KERR_NONE;
}

static long wiretap_attr_setflags(wiretap* x, void*, long count, atom* atoms) {
    const auto flags = (int32_t)(count > 0 ? atom_getlong(atoms) : 0);
    {
        // Released at the end of the block, before listen enters the region by itself.
        const BetweenMessages hold(x->source);
        __atomic_store_n(&x->flags, flags, __ATOMIC_RELAXED);
    }
    listen(x);
    jpatchline_notifychanged(x->line);
    return KERR_NONE;
}

// --- Life

// Ends with the last watchpoint. Later: a cord that is connected anew, or whose box is replaced,
// goes with its watchpoint and comes back with it. What undo and pasting bring back, or somebody
// adds, is traced again.
static bool s_tracingwaits;

static void follow_wiretaps(void*) {
    if (s_wiretaps.empty()) {
        // Read before tracing is switched and stored after it, because wiretap_redraw, which
        // answers a switch, sets s_tracingwaits to false. If tracing was on when the last
        // watchpoint went, the next one finds the flag set and turns it on again.
        const bool waits = wiretap_tracingiswanted();
        trace_enable(0);
        s_tracingwaits = waits;
    } else if (s_tracingwaits) {
        trace_enable(1);
    }
}

static void follow_soon() {
    // Made once and shared. Calls that come before it runs lead to one look at the list as it is
    // then, so a watchpoint that is freed and made again at once does not switch tracing off.
    static qelem* const soon = qelem_new(nullptr, (method)follow_wiretaps);
    qelem_set(soon);
}

bool wiretap_tracingiswanted() {
    main_thread_only();
    return g_msg_debug_tracing || s_tracingwaits;
}

static long wiretap_newid(long wanted) {
    // The range is tested before the bit is read. A wanted number that is taken gives the lowest
    // free one: with 1, 2 and 4 in use, asking for 2 gives 3.
    if (wanted < 1 || wanted > most || s_ids[(size_t)wanted])
        for (wanted = 1; wanted <= most && s_ids[(size_t)wanted];)
            ++wanted;
    // All 1000 are in use. Zero is not marked, so several watchpoints can have it.
    if (wanted > most)
        return 0;
    s_ids.set((size_t)wanted);
    return wanted;
}

void* wiretap_new(struct outlet* outlet, void* source, void* destination, void* target,
                  void* patcher, _jpatchline* line, long id, long flags) {
    main_thread_only();
    auto* const x = (wiretap*)object_alloc(s_class);
    if (!x)
        return nullptr;
    x->id = wiretap_newid(id);
    x->outlet = outlet;
    x->patcher = (_jpatcher*)patcher;
    x->classname = source ? object_classname(source) : ps_;
    x->source = (object*)source;
    x->destination = (object*)destination;
    x->line = line;
    x->target = (object*)target;
    x->flags = (int32_t)flags;
    x->record = new wiretap_record;
    x->changed = (sysqelem*)object_new("nobox"_sym, "sysqelem"_sym, x, (void*)tell_of_messages);
    object_register("nobox"_sym, nullptr, x);
    // From here on wiretap_monitor may run on another thread, so the record and the queue element
    // have to exist already.
    listen(x);
    // Goes before the first larger id, which keeps the list sorted: 2 lands between 1 and 3. Equal
    // ids, which only 0 can have, stay in the order they were made.
    s_wiretaps.insert(std::find_if(s_wiretaps.begin(), s_wiretaps.end(),
                                   [x](const wiretap* other) { return other->id > x->id; }),
                      x);
    tapviewer_addwiretap(x, nullptr);
    if (s_tracingwaits && !eventcontext_isloading()) // a patcher that is opened says nothing of it
        follow_soon();
    return x;
}

static void wiretap_free(wiretap* x) {
    // First, so that no message can reach the record or the queue element while they are freed
    // below.
    wiretap_remove(x);
    if (x->changed)
        object_free(x->changed);
    if (x->id)
        s_ids.reset((size_t)x->id);
    std::erase(s_wiretaps, x);
    delete x->record;
    if (s_wiretaps.empty())
        follow_soon();
}

long wiretap_count() {
    main_thread_only();
    return (long)s_wiretaps.size();
}

void wiretap_redraw() {
    main_thread_only();
    s_tracingwaits = false; // somebody has switched it
    // Walks a copy, so that the loop's iterators stay valid should a notification change
    // s_wiretaps.
    for (const wiretap* const x : std::vector(s_wiretaps))
        jpatchline_notifychanged(x->line);
    // The signs of disabled cords are fainter while nothing is traced.
    jpatcher_each([](_jpatcher* patcher) {
        // Patchers without a view have nothing to redraw. Cords with a watchpoint were notified by
        // the loop above.
        for (void* line = patcher->views ? jpatcher_get_firstline(patcher) : nullptr; line;
             line = jpatchline_get_nextline(line))
            if (((_jpatchline*)line)->disabled && !((_jpatchline*)line)->wiretap)
                jpatchline_notifychanged((_jpatchline*)line);
    });
    tapcontroller_redraw();
}

void wiretap_initclass() {
    main_thread_only();
    if (s_class)
        return;
    zubclass* const c = class_new("wiretap", nullptr, (method)wiretap_free, sizeof(wiretap),
                                  nullptr, ATYPE_CANT, 0);
    class_obexoffset_set(c, offsetof(wiretap, obex));
    class_addmethod(c, (method)wiretap_monitor, "monitor", ATYPE_CANT, 0);
    class_addmethod(c, (method)wiretap_remove, "remove", ATYPE_CANT, 0);
    class_addmethod(c, (method)wiretap_info, "info", ATYPE_CANT, 0);
    // lastmessage is built by its getter and id is read straight from the struct. Writing flags
    // goes through the setter, so that the outlet and the cord hear of it.
    const attributerow rows[] = {
        {.name = "lastmessage",
         .type = "atom",
         .flags = ATTR_FLAG_USER_NOSET,
         .get = get_lastmessage,
         .set = set_nothing},
        {.name = "id",
         .type = "long",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(wiretap, id)},
        {.name = "flags",
         .type = "int32",
         .flags = ATTR_FLAG_USER_NOSET,
         .offset = offsetof(wiretap, flags),
         .set = wiretap_attr_setflags},
    };
    class_addrows(c, rows);
    class_register("nobox"_sym, c);
    s_class = c;
    // The way by which code that does not link to this function reaches it when tracing is
    // switched.
    g_upcalls.wiretap_redraw = wiretap_redraw;
    tapwindow_initclass();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
