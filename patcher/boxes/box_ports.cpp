// Inlets and outlets of a box, and which of them may be connected.
#include "kernel/messaging/sends.h"
#include "kernel/numbers.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/beforechange.h"
#include "patcher/fields.h"
#include "patcher/patcher.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/systhread.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

// An object without inlets of its own may keep its extension in their place.
static inlet* inlets_of(const object* x) {
    // Only the first pointer is tested. What isn't an inlet gives null, so that callers don't
    // follow its memory as a chain of ports.
    inlet* const first = x ? x->inlets : nullptr;
    return first && is_inlet(first) ? first : nullptr;
}

template <class Port> static long chain_length(const Port* first) {
    long count = 0;
    for (; first; first = first->next)
        ++count;
    return count;
}

template <class Port> static Port* chain_nth(Port* first, long n) {
    // A number past the end also gives null, which the loops over jbox_getinlet and jbox_getoutlet
    // need in order to stop.
    if (n < 0)
        return nullptr;
    while (first && n--)
        first = first->next;
    return first;
}

// From 1; 0: absent.
template <class Port> static long chain_index(const Port* first, const void* port) {
    for (long i = 1; first; first = first->next, ++i)
        if (first == port)
            return i;
    return 0;
}

// With drawfirstin set, the shown object itself counts as the leftmost inlet, ahead of its chain:
// two chained inlets make three.
long jbox_numinlets(_jbox* x) {
    return chain_length(x->header.inlets) + x->drawfirstin;
}

long jbox_numoutlets(_jbox* x) {
    return chain_length(x->header.outlets);
}

void* jbox_getinlet(_jbox* x, long n) {
    if (!x)
        return nullptr;
    // Number 0 is then the object and not an inlet, hence the untyped result. The chain moves up
    // by one: number 2 is its second inlet.
    if (x->drawfirstin && n == 0)
        return x->firstin;
    return chain_nth(x->header.inlets, n - x->drawfirstin);
}

outlet* jbox_getoutlet(_jbox* x, long n) {
    return x ? chain_nth(x->header.outlets, n) : nullptr;
}

// Counts along the chain from 1. With drawfirstin set this is the number jbox_getinlet takes;
// without it, it is one higher. The shown object itself isn't in the chain and gives 0.
long jbox_getinletindex(_jbox* x, void* port) {
    return x->firstin ? chain_index(x->header.inlets, port) : 0;
}

long jbox_getoutletindex(_jbox* x, void* port) {
    return x->firstin ? chain_index(x->header.outlets, port) : 0;
}

// Where ports sit.

// The left edge and the width of port `n` of `count` on a box that is `width` wide.
static std::pair<double, double> place_port(const _jpatcher* p, double width, long count, long n) {
    // Callers make sure that n lies from 0 to count - 1, so count is at least 1 and the branch
    // that divides by count - 1 has at least two ports.
    const double target = p->inlettargetwidth, inset = p->inletinset, scale = p->inletscaleratio;
    double first = target / 2 + inset; // the centre of the leftmost port
    double portwidth = target;
    double centre;
    if (count == 1) {
        const double room = width - 3 - first;
        if (first + target / 2 > width - 3) {
            // With too little room the settings no longer count: a box wider than 10 gets a port
            // of 6 that ends 3 before its right edge, and a narrower one goes by shares of its
            // width. Width 5 gives left 0.5 and width 4.
            if (room < 3)
                return width - 9 > 1 ? std::pair(width - 9, 6.0)
                                     : std::pair(0.1 * width, std::min(0.8 * width, 6.0));
            portwidth = 2 * room;
        }
        centre = first;
    } else {
        // The outer centres lie this far apart. With target 8, inset 2, scale 0.5, width 60 and 3
        // ports, first is 6, between 48 and fitting 9.6, which is cut to 8. The centres are 6, 30
        // and 54, the left edges 2, 26 and 50.
        const double between = width - 2 * first;
        const double fitting = between * scale / ((double)count - scale);
        if (fitting < 4 && fitting <= target) {
            portwidth = 4;
            // Ports of 4 side by side need more than the span from the first to the last, so the
            // outer centres move outwards. With first 6, width 20 and 5 ports, first becomes 2 if
            // the corners are small, and the left edges 0, 4, 8, 12 and 16 fill the box.
            if (4.0 * (double)count > between + 4)
                first = std::max(0.3 * p->cornersize, (width - 4.0 * (double)(count - 1)) / 2);
        } else {
            portwidth = std::min(fitting, target);
        }
        // The distance is worked out again here, because first may have changed since between was
        // taken.
        centre = first + (width - 2 * first) * (double)n / (double)(count - 1);
    }
    const double left = centre - portwidth / 2;
    if (left < 0)
        return {0, portwidth};
    if (n == 0 && left > inset)
        return {inset, target};
    return {left, portwidth};
}

long jbox_ioplacement(_jbox* x, void* view, long n, _rect* rect, double* extra, long isoutlet) {
    if (!x || !rect)
        return -1;
    // The rectangle is relative to the box: only its width and height go into it, not its place in
    // the patcher.
    const long count = isoutlet ? jbox_numoutlets(x) : jbox_numinlets(x);
    if (n < 0 || n >= count)
        return -1;
    const _jpatcher* const p = patcher_of(x);
    std::tie(rect->x, rect->width) = place_port(p, x->patching_rect.width, count, n);
    if (isoutlet) {
        rect->height = p->outletheight;
        rect->y = x->patching_rect.height - p->outletheight / 2 - p->outletoffset;
    } else {
        rect->height = p->inletheight;
        rect->y = (float)p->inletoffset - (float)p->inletheight / 2;
    }
    if (extra)
        *extra = p->portvalue;
    return 0;
}

double jbox_iowidth(_jbox* x) {
    const _jpatcher* const p = patcher_of(x);
    if (!p)
        return 0;
    // The longer row decides. With target 8 and inset 2, three ports need 24, the two insets 4,
    // and two gaps of half a port 8, which makes 36.
    const auto ports = (double)std::max(jbox_numinlets(x), jbox_numoutlets(x));
    return ports * p->inlettargetwidth + 2 * p->inletinset + p->inlettargetwidth / 2 * (ports - 1);
}

void jbox_updateinletxpos(_jbox* x) {
    if (!x->patcher || !x->header.inlets)
        return;
    const long count = jbox_numinlets(x);
    // The chain starts at place 1 when the object itself takes place 0. The stored left edges are
    // what jbox_inlet_loc reads to find where a cord ends, so they must be renewed when ports
    // change.
    long n = x->drawfirstin;
    for (inlet* port = x->header.inlets; port; port = port->next, ++n)
        port->position = (int16_t)float_to_long(
            place_port(patcher_of(x), x->patching_rect.width, count, n).first);
}

// Cords and ports.

long jbox_io_isconnected(_jbox* x, long n, long isoutlet) {
    struct {
        const _jbox* box;
        long port, isoutlet, found;
    } search{x, n, isoutlet, 0};
    // The plus turns the lambda into a plain function pointer, which can be cast to method. That
    // works only without captures, so everything it needs travels in search.
    jbox_applytolines(
        x,
        (method) +
            [](const _jpatchline* line, decltype(search)* s) {
                // A cord leads from box1 to box2, so an outlet is looked for at box1 and an inlet
                // at box2. A cord at another port of the same box doesn't count.
                if (s->isoutlet ? line->box1 == s->box && line->outletnum == s->port
                                : line->box2 == s->box && line->inletnum == s->port)
                    s->found = 1;
            },
        &search);
    return search.found;
}

// Whether the kernel, and then the class, accept the connection.
static bool accepts(_jbox* inbox, _jbox* outbox, outlet* from, long outletnum, long inletnum) {
    void* const to = jbox_getinlet(inbox, inletnum);
    if (!to || !outlet_canadd(from, to))
        return false;
    if (!inbox->firstin || !outbox->firstin)
        return true;
    // The class of the sending object has the last word, with both objects, both numbers and both
    // ports at hand. A class without such a method accepts whatever the kernel does.
    const method accept = zgetfn(outbox->firstin, "connectionaccept"_sym);
    return !accept ||
           accept(outbox->firstin, inbox->firstin, (void*)outletnum, (void*)inletnum, from, to);
}

// A negative number stands for any port on that side. With only the outlet given, one inlet that
// the kernel allows is enough; with only the inlet given, each outlet is tried by calling this
// again. If both are negative the answer is 0.
long jbox_outletcanconnecttoinlet(_jbox* inbox, _jbox* outbox, long outletnum, long inletnum) {
    if (!inbox || !outbox || inbox == outbox || !jbox_numinlets(inbox) || !jbox_numoutlets(outbox))
        return 0;
    if (outletnum >= 0) {
        outlet* const from = jbox_getoutlet(outbox, outletnum);
        if (!from)
            return 0;
        if (inletnum >= 0)
            return accepts(inbox, outbox, from, outletnum, inletnum);
        for (long i = 0; void* to = jbox_getinlet(inbox, i); ++i)
            if (outlet_canadd(from, to))
                return 1;
        return 0;
    }
    if (inletnum >= 0)
        for (long i = 0; jbox_getoutlet(outbox, i); ++i)
            if (jbox_outletcanconnecttoinlet(inbox, outbox, i, inletnum))
                return 1;
    return 0;
}

// Here and in jbox_inletcanconnect, n is a port of b, and a is the box at the other end.
long jbox_outletcanconnect(_jbox* a, _jbox* b, long n) {
    return jbox_outletcanconnecttoinlet(a, b, n, -1);
}

long jbox_inletcanconnect(_jbox* a, _jbox* b, long n) {
    return jbox_outletcanconnecttoinlet(b, a, -1, n);
}

// Changes.

void jbox_io(_jbox* x) {
    // The box shares the chains of the object it shows, it doesn't copy them. When the head of
    // such a chain changes, this must run again, or the header would still start at the old first
    // port. A box that shows itself already has its ports in the header.
    if (x->firstin && x->firstin != &x->header) {
        x->header.inlets = inlets_of(x->firstin);
        x->header.outlets = x->firstin->outlets;
    }
    jbox_updateinletxpos(x);
}

void jbox_iosetup(_jbox* x, void* shown) {
    // The flag has to be set before jbox_io, which counts the inlet positions from it.
    if (shown && !object_class(shown)->noinlet)
        x->drawfirstin = 1;
    jbox_io(x);
}

void jbox_setinlet(_jbox* x, void* shown) {
    jbox_redraw(x);
    // All that came from the former object is dropped first, so that with null the box is left
    // without ports. An object with an imbed method then sets up the box itself, and jbox_iosetup
    // serves the others.
    x->drawfirstin = 0;
    x->firstin = (object*)shown;
    x->header.inlets = nullptr;
    x->header.outlets = nullptr;
    if (!shown)
        return;
    if (const method imbed = zgetfn(shown, "imbed"_sym))
        imbed(shown, x);
    else
        jbox_iosetup(x, shown);
}

// Enters the global critical region, which jbox_dynlet_end leaves, so the two must come in pairs.
// The update runs inside it: threads that enter the same region don't meet new ports with old cord
// numbers.
void jbox_dynlet_begin(_jbox* x) {
    critical_enter(nullptr);
}

void jbox_dynlet_end(_jbox* x) {
    jbox_dynlet_update(x);
    critical_exit(nullptr);
}

static void tell_of_ports(_jbox* x) {
    jpatcher_boxnotify(x->patcher, x, "inletoutlet"_sym);
    if (x->firstin) // others may be wired to it without a cord
        object_notify(x->firstin, "inletoutlet"_sym, nullptr);
    jbox_redraw(x);
}

void jbox_dynlet_update(_jbox* x) {
    if (!x)
        return;
    // The order matters: the box takes over the chains, then the cords get their numbers from
    // them, and only then are others told, who can thus rely on both.
    jbox_io(x);
    jpatchline_updatenumbers(x);
    tell_of_ports(x);
}

void jbox_updatelineifattachedtoinlet(_jpatchline* line, _jbox* x) {
    // The walk over the cords of a box also brings those attached by their other end, and these
    // keep their inlet number.
    if (line->box2 == x)
        jpatchline_updateinletnum(line, 1);
}

void jbox_updatelineifattachedtooutlet(_jpatchline* line, _jbox* x) {
    if (line->box1 == x)
        jpatchline_updateoutletnum(line, 1);
}

// The ports of a subpatcher follow its inlet and outlet boxes from left to right.

static const _jbox* feeding_box(const inlet* port) {
    // An inlet of the patcher passes on to an outlet inside, and the owner of that outlet is the
    // inlet box.
    return (const _jbox*)((const outlet*)port->receiver)->owner;
}

// An outlet of the patcher is the receiver of the inlet of its outlet box.
static const _jbox* feeding_box(const outlet* port) {
    return port->chained ? (const _jbox*)port->chained->owner : nullptr;
}

// Whether ports are being put back that had numbers, as when a file is read. The cords outside go
// by these, so boxes at the same x keep their order.
static bool s_numbered;

static long last_index(const _jbox* box) {
    return box ? (long)object_method((void*)box, "getlastindex"_sym) : 0;
}

static bool comes_before(const _jbox* other, const _jbox* box) {
    // A port without a box counts as lying at 0.
    const double otherx = other ? other->patching_rect.x : 0, x = box ? box->patching_rect.x : 0;
    if (otherx != x || !s_numbered)
        return otherx < x;
    // At the same x the lower number goes first, so 1 stays before 2. A port whose last index is 0
    // has no number and doesn't hold its place before the new one.
    const long index = last_index(other);
    return index > 0 && index < last_index(box);
}

// Takes the port out of the chain and puts it before the first one that isn't further left.
template <class Port> static void relink(Port*& chain, Port* port) {
    // Link points at the pointer to be changed, so the head of the chain needs no case of its own.
    // A port that isn't in the chain leaves it as it was.
    Port** link = &chain;
    while (*link && *link != port)
        link = &(*link)->next;
    if (!*link)
        return;
    *link = port->next;
    const _jbox* const box = feeding_box(port);
    // This relies on the other ports being in order: with boxes at 10, 50 and 90, a port at 60
    // goes in before 90. At equal x and without numbers it goes in front.
    for (link = &chain; *link && comes_before(feeding_box(*link), box);)
        link = &(*link)->next;
    port->next = *link;
    *link = port;
}

void jbox_inrelink(_jbox* x, void* port) {
    object* const shown = x->firstin;
    if (!port || !inlets_of(shown))
        return;
    // The first inlet holds the object's extension, where that has no place of its own.
    _hashtab* const extensions = std::exchange(shown->inlets->extensions, nullptr);
    relink(shown->inlets, (inlet*)port);
    // The extension goes to whichever inlet is first now, which may be another than before.
    shown->inlets->extensions = extensions;
    jbox_io(x);
}

void jbox_outrelink(_jbox* x, void* port) {
    if (!port || !x->firstin)
        return;
    relink(x->firstin->outlets, (outlet*)port);
    jbox_io(x);
}

// Outlets send by the places of the inlets that hear them.
static void sort_senders(_jbox* x) {
    jpatchline_beginsort();
    jbox_applytolines(
        x,
        (method) +
            [](_jpatchline* line, _jbox* box) {
                // Only cords that arrive at this box matter, as the outlets at their far ends may
                // have to send in a new order.
                if (line->box2 == box && line->outlet)
                    jpatchline_sortoutlet(line, true);
            },
        x);
    jpatchline_endsort();
}

static void update_cords(_jbox* x, void (*update)(_jpatchline* line, _jbox* box)) {
    // The function passed in also tells inlets from outlets. The send orders are kept while the
    // cords still have their old numbers; sorting follows when the new ones are set, and the
    // notice comes last.
    if (update == jbox_updatelineifattachedtoinlet)
        edits_keepsendorders(x);
    jbox_applytolines(x, (method)update, x);
    if (update == jbox_updatelineifattachedtoinlet)
        sort_senders(x);
    tell_of_ports(x);
}

void jbox_moveinlet(_jbox* x, void* port) {
    if (!port)
        return;
    jbox_inrelink(x, port);
    update_cords(x, jbox_updatelineifattachedtoinlet);
}

void jbox_moveoutlet(_jbox* x, void* port) {
    if (!port)
        return;
    jbox_outrelink(x, port);
    update_cords(x, jbox_updatelineifattachedtooutlet);
}

void jbox_inlet(_jbox* x, void* port) {
    x->header.inlets = inlets_of(x->firstin);
    // The flag is up only while this port is put in. In jbox_moveinlet it stays down, so there the
    // box's x alone decides.
    s_numbered = true;
    jbox_inrelink(x, port);
    s_numbered = false;
    update_cords(x, jbox_updatelineifattachedtoinlet);
}

void jbox_outlet(_jbox* x, void* port) {
    x->header.outlets = x->firstin ? x->firstin->outlets : nullptr;
    s_numbered = true;
    jbox_outrelink(x, port);
    s_numbered = false;
    update_cords(x, jbox_updatelineifattachedtooutlet);
}

template <class Port> static std::vector<symbol*> ids_along(const Port* chain) {
    std::vector<symbol*> ids;
    for (; chain; chain = chain->next)
        if (const _jbox* const box = feeding_box(chain))
            ids.push_back(box->id);
    return ids;
}

std::vector<symbol*> jbox_getportorder(const _jbox* holder, bool outlets) {
    if (!holder->firstin)
        return {};
    return outlets ? ids_along(holder->firstin->outlets) : ids_along(inlets_of(holder->firstin));
}

template <class Port> static symbol* id_of(const Port* port) {
    const _jbox* const box = port ? feeding_box(port) : nullptr;
    return box ? box->id : nullptr;
}

symbol* jbox_getportid(const _jbox* holder, bool outlet, long port) {
    object* const shown = holder->firstin;
    // Only in a patcher do ports have boxes behind them; feeding_box would take the owner of any
    // other port for a box.
    if (!jpatcher_is_patcher(shown))
        return nullptr;
    return outlet ? id_of(chain_nth(shown->outlets, port))
                  : id_of(chain_nth(inlets_of(shown), port));
}

PortIds jbox_getportids(const _jbox* holder, bool outlet, long port) {
    symbol* const id = jbox_getportid(holder, outlet, port);
    if (!id)
        return {};
    // The port's own id comes first. For a folder the ids of all ports follow: port 1 of a, b, c
    // gives b, a, b, c, by which jbox_findport later tells old ports from new ones.
    PortIds ids{id};
    if (jpatcher_folder((const _jpatcher*)holder->firstin))
        for (symbol* const each : jbox_getportorder(holder, outlet))
            ids.push_back(each);
    return ids;
}

long jbox_findport(const _jbox* holder, bool outlet, const PortIds& ids, long port) {
    if (ids.empty() || ids[0] == ps_ || !jpatcher_is_patcher(holder->firstin))
        return port;
    // Say b, a, b, c was kept for port 1. If the order is now c, a, b, the result is 2. If a
    // folder now has x, y, z, then y is new and 1 still holds. If it has a, c, then c was there
    // before, so the port is gone: -1.
    symbol* const now = jbox_getportid(holder, outlet, port);
    if (now == ids[0])
        return port;
    const std::vector<symbol*> all = jbox_getportorder(holder, outlet);
    const auto found = std::find(all.begin(), all.end(), ids[0]);
    if (found != all.end())
        return found - all.begin();
    // Somebody may have written the file anew, with other ids: then the number counts, unless
    // another port has it that was there before.
    return jpatcher_folder((const _jpatcher*)holder->firstin) &&
                   std::find(ids.begin() + 1, ids.end(), now) == ids.end()
               ? port
               : -1;
}

// The ports of these boxes come first, in this order. The others stay behind them.
template <class Port> static void sort_chain(Port*& chain, const std::vector<symbol*>& ids) {
    // Going backwards and putting each port at the head leaves the first id in front: a, b, c, d
    // with the ids c, a becomes c, a, b, d. An id without a port is passed over.
    for (auto id = ids.rbegin(); id != ids.rend(); ++id) {
        Port** link = &chain;
        while (*link && !(feeding_box(*link) && feeding_box(*link)->id == *id))
            link = &(*link)->next;
        if (Port* const port = *link) {
            *link = port->next;
            port->next = chain;
            chain = port;
        }
    }
}

void jbox_setportorder(_jbox* holder, bool outlets, const std::vector<symbol*>& ids) {
    object* const shown = holder->firstin;
    // An order that already holds ends here, without touching cords or sending notices.
    if (!shown || jbox_getportorder(holder, outlets) == ids)
        return;
    if (outlets) {
        sort_chain(shown->outlets, ids);
    } else if (inlets_of(shown)) {
        _hashtab* const extensions = std::exchange(shown->inlets->extensions, nullptr);
        sort_chain(shown->inlets, ids);
        shown->inlets->extensions = extensions;
    }
    // The header must start at the new first port before the cords look up their numbers.
    jbox_io(holder);
    update_cords(holder,
                 outlets ? jbox_updatelineifattachedtooutlet : jbox_updatelineifattachedtoinlet);
}

static long port_attribute(void* box, symbol* name, void** port) {
    if (!port)
        return -1;
    // With count 0 and no atoms the attribute call supplies the memory, which is freed here. The
    // port is written only if exactly one atom came back; an error code is passed on as it is.
    long count = 0;
    atom* atoms = nullptr;
    if (const long result = object_attr_getvalueof(box, name, &count, &atoms))
        return result;
    if (count == 1)
        *port = atom_getobj(atoms);
    sysmem_freeptr(atoms);
    return count == 1 ? 0 : -1;
}

long jinlet_get_inlet(void* box, void** port) {
    return port_attribute(box, "inlet"_sym, port);
}

long joutlet_get_outlet(void* box, void** port) {
    return port_attribute(box, "outlet"_sym, port);
}

// The order in which an outlet sends.

void jbox_inlet_loc(_jpatcher* patcher, void* destination, double* x, double* y) {
    *x = *y = 0;
    // A cord may end at an inlet or at the object itself. For a box at 100 and an inlet at 26 the
    // x is 126; for the object it is 100. Without a box, y stays 0.
    object* owner = (object*)destination;
    if (is_inlet(destination)) {
        *x = ((inlet*)destination)->position;
        owner = ((inlet*)destination)->owner;
    }
    if (const _jbox* const box = jpatcher_getjboxfromobj(patcher, owner)) {
        *x += box->patching_rect.x;
        *y = box->patching_rect.y;
    }
}

namespace {

// The place is looked up once, when this is made, and not again for each comparison. A connection
// without a target stays at 0, 0.
struct destination {
    destination(_jpatcher* patcher, dll* c) : connection(c) {
        if (c->target)
            jbox_inlet_loc(patcher, c->target, &x, &y);
    }

    dll* connection;
    double x = 0, y = 0;
};

// Above 0: b comes first. No strict order: 100.9 and 101.1 are neither before nor behind each
// other.
long compare(const destination& a, const destination& b) {
    // The further right goes first, and within a column the lower one: a at 100 and b at 200 give
    // 100, so b is first. Differences below 1 come out as 0.
    const bool column = float_to_long(a.x) == float_to_long(b.x);
    return float_to_long(column ? b.y - a.y : b.x - a.x);
}

// Whether each belongs behind all others before it, found in one pass.
bool is_sorted(const std::vector<destination>& all) {
    // Needs at least one element. A look at the neighbour alone wouldn't do: of the heights 10,
    // 9.4, 9.9 and 10.5 in one column, the last is only 0.6 below its neighbour but 1.1 below the
    // highest, and so belongs before that.
    double highest = all[0].y; // of the column
    for (size_t i = 1; i < all.size(); ++i) {
        const int64_t column = float_to_long(all[i].x), before = float_to_long(all[i - 1].x);
        if (column > before || (column == before && all[i].y - highest >= 1))
            return false;
        highest = column == before ? std::min(highest, all[i].y) : all[i].y;
    }
    return true;
}

} // namespace

long jbox_compare_inlets(_jpatcher* patcher, dll* a, dll* b) {
    return compare({patcher, a}, {patcher, b});
}

static std::pair<symbol*, long> name_of(_jpatcher* patcher, void* target) {
    const bool port = target && is_inlet(target);
    _jbox* const box =
        target ? jpatcher_getjboxfromobj(patcher, port ? ((inlet*)target)->owner : (object*)target)
               : nullptr;
    // The name is the box's id and the inlet's place in the chain from 1, or 0 for the object
    // itself. It holds no pointer, so it can be matched with connections made later.
    return {box ? box->id : ps_, box && port ? jbox_getinletindex(box, target) : 0};
}

sendorder jbox_getsendorder(_jbox* x, outlet* from) {
    dll* const first = *outlet_connections(from);
    if (!first || !first->next)
        return {};
    std::vector<destination> all;
    for (dll* c = first; c; c = c->next)
        all.emplace_back(patcher_of(x), c);
    sendorder order;
    // An order is worth keeping only where the places leave it open, that is, where two neighbours
    // compare as 0. Otherwise the result is empty, as it is for fewer than two connections.
    const bool open = std::adjacent_find(all.begin(), all.end(), [](const auto& a, const auto& b) {
                          return !compare(a, b);
                      }) != all.end();
    for (const destination& d : all)
        if (open)
            order.push_back(name_of(patcher_of(x), d.connection->target));
    return order;
}

void jbox_setsendorder(_jbox* x, outlet* from, const sendorder& order) {
    std::vector<std::pair<long, dll*>> places;
    for (dll* c = *outlet_connections(from); c; c = c->next)
        places.emplace_back(
            std::find(order.begin(), order.end(), name_of(patcher_of(x), c->target)) -
                order.begin(),
            c);
    // The order is used only if it has as many entries as there are connections. An empty one thus
    // leaves a connected outlet as it is.
    if (places.size() != order.size())
        return;
    // A name that wasn't found got the place behind the last one. The stable sort keeps such
    // connections, and those of equal name, in their present order.
    std::stable_sort(places.begin(), places.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    std::vector<dll*> connections;
    for (const auto& [place, connection] : places)
        connections.push_back(connection);
    outlet_reorder(from, (long)connections.size(), connections.data());
}

void jbox_sort_outlet(_jbox* x, outlet* from) {
    dll* const first = x && from ? *outlet_connections(from) : nullptr;
    if (!first || !first->next)
        return;
    std::vector<destination> all;
    for (dll* c = first; c; c = c->next)
        all.emplace_back(patcher_of(x), c);
    if (is_sorted(all))
        return;
    // By insertion: what isn't a strict order would confuse std::sort.
    for (auto next = all.begin() + 1; next != all.end(); ++next) {
        // The front part is already in order, and next goes before the first one that it precedes.
        // From x 100, 300, 200 come 300, 100, 200 and then 300, 200, 100. On a tie it stays
        // behind.
        const auto place = std::find_if(
            all.begin(), next, [next](const destination& q) { return compare(q, *next) > 0; });
        std::rotate(place, next, next + 1);
    }
    std::vector<dll*> connections;
    for (const destination& d : all)
        connections.push_back(d.connection);
    // These are the outlet's own connections in another order; none is added or left out.
    outlet_reorder(from, (long)connections.size(), connections.data());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
