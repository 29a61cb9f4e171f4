// A patcher's questions about its cords, and what it does to several of them.
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/editing/boxset.h"
#include "patcher/editing/controller.h"
#include "patcher/editing/corners.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <unordered_set>
#include <utility>
#include <vector>

// --- Cords of a set of boxes

static atom* atoms_of(const std::vector<_jpatchline*>& lines) {
    // Null when there are no cords or no memory. The caller owns the array and frees it with
    // sysmem_freeptr, as jpatcher_baglines does.
    auto* const atoms = lines.empty() ? nullptr : (atom*)sysmem_newptr(lines.size() * sizeof(atom));
    for (size_t i = 0; atoms && i < lines.size(); ++i)
        atom_setobj(atoms + i, lines[i]);
    return atoms;
}

// A loose end has no box and counts as outside the set.
static bool jpatcher_box_checktemp(const _jpatcher* x, const _jbox* box) {
    return box && box->marks & (uint64_t)x->tempmark;
}

// Both find the newest cords first. `wanted` is asked whether the start box and the end box are in
// the set.

// A look at the boxes' own cords, not at all others.
template <class Wanted>
static std::vector<_jpatchline*> lines_at(const BoxSet& boxes, Wanted wanted) {
    // jbox_applytolines hands its callback a single pointer, so everything the search needs
    // travels in this struct.
    struct search {
        const BoxSet& boxes;
        Wanted wanted;
        std::vector<_jpatchline*> found;
        const _jbox* box;
    } all{boxes, wanted, {}, nullptr};
    for (_jbox* const box : boxes) {
        all.box = box;
        jbox_applytolines(
            box,
            (method) +
                [](_jpatchline* line, search* s) {
                    const bool start = s->boxes.has(line->box1);
                    // A cord between two boxes of the set is met at both. It is judged at its
                    // start box alone: one from A to B is skipped at B, or it would be found
                    // twice.
                    const bool met = start && line->box1 != s->box; // or will be
                    if (!met && s->wanted(start, s->boxes.has(line->box2)))
                        s->found.push_back(line);
                },
            &all);
    }
    // The cords were gathered box by box, so falling numbers restore the order that
    // lines_among_all gives.
    std::sort(all.found.begin(), all.found.end(),
              [](const _jpatchline* a, const _jpatchline* b) { return a->number > b->number; });
    // found is a member of a local struct, and a plain return would copy it.
    return std::move(all.found);
}

template <class Wanted>
static std::vector<_jpatchline*> lines_among_all(_jpatcher* x, long boxcount, const atom* boxes,
                                                 Wanted wanted) {
    std::vector<_jpatchline*> found;
    // The mark belongs to the patcher, so push and pop must stay paired around its use. An early
    // return in between would break that.
    jpatcher_box_pushtemp(x);
    jpatcher_box_cleartemp(x);
    jpatcher_box_marktemp(x, boxcount, boxes);
    for (const linklistelem* e = x->lines->head; e; e = e->next) {
        auto* line = (_jpatchline*)e->thing;
        if (line &&
            wanted(jpatcher_box_checktemp(x, line->box1), jpatcher_box_checktemp(x, line->box2)))
            found.push_back(line);
    }
    jpatcher_box_poptemp(x);
    return found;
}

// The body of the four queries below, which differ only in their test. Both outputs are cleared
// first, so a patcher without cords gives a count of 0, a null array and no error. The count is
// also 0 whenever the array is null.
template <class Wanted>
static long collect_lines(void* patcher, long boxcount, const atom* boxes, long* count,
                          atom** lines, Wanted wanted) {
    if (!count || !lines)
        return KERR_GENERIC;
    *count = 0;
    *lines = nullptr;
    auto* x = (_jpatcher*)patcher;
    if (!x || !x->lines)
        return KERR_NONE;
    // Going through the boxes' own cords pays only for a small set. With 800 boxes in the patcher
    // the bound is 100: a set of 99 is searched box by box, one of 100 by a pass over all cords.
    // With fewer than 8 boxes the division gives 0, and the pass is used.
    const bool few = boxcount < linklist_getsize(x->boxes) / 8;
    const std::vector<_jpatchline*> found = few ? lines_at(BoxSet(x, boxcount, boxes), wanted)
                                                : lines_among_all(x, boxcount, boxes, wanted);
    *lines = atoms_of(found);
    *count = *lines ? (long)found.size() : 0;
    return KERR_NONE;
}

// Takes only cords that stay inside the set, including one from a box to itself.
long jpatcher_getfullyconnectedlines(void* patcher, long boxcount, const atom* boxes, long* count,
                                     atom** lines) {
    return collect_lines(patcher, boxcount, boxes, count, lines,
                         [](bool start, bool end) { return start && end; });
}

// Takes cords inside the set and those that cross its edge, each listed once.
long jpatcher_getsemiconnectedlines(void* patcher, long boxcount, const atom* boxes, long* count,
                                    atom** lines) {
    return collect_lines(patcher, boxcount, boxes, count, lines,
                         [](bool start, bool end) { return start || end; });
}

// Takes cords that enter a box of the set, wherever they start, so those inside the set are
// included.
long jpatcher_getinletlines(void* patcher, long boxcount, const atom* boxes, long* count,
                            atom** lines) {
    return collect_lines(patcher, boxcount, boxes, count, lines,
                         [](bool, bool end) { return end; });
}

// The mirror of jpatcher_getinletlines; a cord inside the set is found by both.
long jpatcher_getoutletlines(void* patcher, long boxcount, const atom* boxes, long* count,
                             atom** lines) {
    return collect_lines(patcher, boxcount, boxes, count, lines,
                         [](bool start, bool) { return start; });
}

// One visit can raise both counts, as with a cord from the box to itself. Either output may be
// null.
long jpatcher_getboxconnectioncounts(void*, void* box, long* inlets, long* outlets) {
    struct {
        void* box;
        long in, out;
    } counts{box, 0, 0};
    jbox_applytolines((_jbox*)box,
                      (method) +
                          [](_jpatchline* line, decltype(counts)* c) {
                              c->in += line->box2 == c->box;
                              c->out += line->box1 == c->box;
                          },
                      &counts);
    if (inlets)
        *inlets = counts.in;
    if (outlets)
        *outlets = counts.out;
    return KERR_NONE;
}

// --- Freeing and updating

void jpatcher_freeifconnected_func(_jpatchline* line, _jbox* box) {
    main_thread_only();
    // The cord may be gone after this, so a walk that calls it must not read the cord again.
    if (line->box1 == box || line->box2 == box)
        object_free(line);
}

void jpatcher_freelineifattached(_jpatchline* line, void*, void*, atom* port) {
    main_thread_only();
    const void* x = atom_getobj(port);
    // A cord may lack an inlet or an outlet. Without the test of x, a null port would match such a
    // cord and free it.
    if (x && (line->inlet == x || line->outlet == x))
        object_free(line);
}

// Port numbers are renewed first and the notification comes last, so whoever hears it finds the
// numbers and the outlet's order settled.
static void update_line(_jpatchline* line, bool endmoved) {
    jpatchline_updateinletnum(line, 0);
    jpatchline_updateoutletnum(line, 0);
    // The outlet is sorted again only when the cord's end box has moved; a change at the start
    // alone does not call for it.
    if (endmoved && line->outlet)
        jpatchline_sortoutlet(line, true);
    if (is_replaying((jpatchercontroller*)line->patcher->controller)) // it sets corners itself
        corners_followlater(line);
    else
        jpatchline_dostraighten(line, 1);
    jpatchline_notifychanged(line);
}

void jpatchline_updateifconnected_func(_jpatchline* line, _jbox* box) {
    main_thread_only();
    if (line->box1 == box || line->box2 == box)
        update_line(line, line->box2 == box);
}

// Updates each cord at these boxes once, even when both its ends are among them.
void jpatchline_updateatboxes(_jpatcher* x, const std::vector<symbol*>& ids) {
    main_thread_only();
    struct search {
        std::unordered_set<const _jbox*> moved;
        std::unordered_set<int64_t> updated; // numbers of cords, as these may go
    } all;
    // All boxes are gathered before any cord is updated. A cord from A to B may be met at A first
    // and is then skipped at B, so at A it must already be known that B moved, or the outlet would
    // not be sorted.
    for (symbol* const id : ids)
        if (const _jbox* const box = jpatcher_getboxfromid(x, id))
            all.moved.insert(box);
    // The sorting that update_line asks for has to fall between this call and jpatchline_endsort.
    jpatchline_beginsort();
    for (symbol* const id : ids)
        if (_jbox* const box = jpatcher_getboxfromid(x, id))
            jbox_applytolines(
                box,
                (method) +
                    [](_jpatchline* line, search* s) {
                        // insert reports false for a number it already holds, which skips the
                        // second meeting.
                        if (s->updated.insert(line->number).second)
                            update_line(line, s->moved.contains(line->box2));
                    },
                &all);
    jpatchline_endsort();
}

void jpatcher_updateline_func(_jpatchline* line, _jpatcher* patcher) {
    main_thread_only();
    jpatcher_linenotify(patcher, line, "linechanged"_sym);
}

// Frees the cords at one port and, if rebuild is set, the port too. The cords go first, as they
// still point to it. Without rebuild the port is left to the caller.
void jpatcher_freelinesconnectedto(void* patcher, void* box, long rebuild, void* port) {
    atom a;
    atom_setobj(&a, port);
    auto* b = (_jbox*)box;
    jbox_applytolines(
        b,
        (method) + [](_jpatchline* line,
                      atom* a) { jpatcher_freelineifattached(line, nullptr, nullptr, a); },
        &a);
    if (!rebuild)
        return;
    object_free(port);
    // The box renews its ports before the remaining cords look up their numbers, and the
    // notifications follow once those are right.
    jbox_io(b);
    jbox_applytolines(b, (method)jpatchline_updateifconnected_func, b);
    jpatcher_boxnotify(patcher, b, "inletoutlet"_sym);
    if (b->firstin) // others may be wired to it without a cord
        object_notify(b->firstin, "inletoutlet"_sym, nullptr);
    jbox_redraw(b);
}

void jpatcher_offsetlines(_jpatchline* line, jpatcher_boxmove* move) {
    main_thread_only();
    // Corners shift along only if both ends move. The cord is taken at its start box alone, so
    // when this runs for each moved box in turn, it shifts once and not twice. move->boxes must be
    // sorted, or binary_search would miss some.
    if (line->trail->count && line->box1 == move->box &&
        std::binary_search(move->boxes, move->boxes + move->count, line->box2))
        jpatchline_offsetmidpoints(line, move->dx, move->dy);
}

// Gives null when x is null or the lookup finds no box.
_jbox* jpatcher_getjboxfromobj(void*, void* x) {
    void* box = nullptr;
    if (x)
        object_obex_lookup(x, "#B"_sym, &box);
    return (_jbox*)box;
}

// --- Dictionaries

static _dictionary* line_dictionary(_jpatchline* line) {
    // The result is one dictionary inside another, the inner one under the key patchline. If
    // either cannot be made, nothing is returned and the other does not leak.
    _dictionary *outer = new_record(), *inner = new_record();
    if (!outer || !inner) {
        for (_dictionary* d : {outer, inner})
            object_free(d);
        return nullptr;
    }
    jpatchline_appendtodictionary(line, inner);
    add_record(outer, "patchline"_sym, inner);
    return outer;
}

// Ten thousand cords are more than the caches hold: those that come soon are fetched meanwhile.
static void fetch(const atom& line) {
    constexpr size_t cacheline = 64;
    // Asks for the cord 64 bytes at a time and passes over atoms that hold no object. A prefetch
    // does not fault on a bad address, so the entry need not have been checked yet.
    for (size_t at = 0; line.type == ATYPE_OBJ && at < sizeof(_jpatchline); at += cacheline)
        __builtin_prefetch((const char*)line.value.as_obj + at);
}

// The result keeps the positions of the input: where a cord cannot be found or its dictionary
// cannot be made, the cleared atom remains. If the second of three cords is gone, entries 0 and 2
// hold dictionaries. The caller owns the array and what is in it.
long jpatcher_linestodictionaries(void* patcher, long count, const atom* lines,
                                  atom** dictionaries) {
    if (!lines || !dictionaries || count <= 0)
        return KERR_GENERIC;
    auto* made = (atom*)sysmem_newptrclear((uint64_t)count * sizeof(atom));
    if (!made)
        return KERR_GENERIC;
    constexpr long ahead = 4;
    for (long i = 0; i < count; ++i) {
        // At i = 0 this asks for the cord at 4, to have it near when the loop gets there. The last
        // four rounds have nothing left to ask for.
        if (i + ahead < count)
            fetch(lines[i + ahead]);
        void* x = lines[i].type == ATYPE_OBJ ? lines[i].value.as_obj : nullptr;
        // The entry is resolved through the patcher before it is used as a cord; a null answer
        // leaves its place empty.
        if (auto* line = (_jpatchline*)(x ? jpatcher_objectformoniker(patcher, x) : nullptr))
            if (_dictionary* d = line_dictionary(line))
                atom_setobj(made + i, d);
    }
    *dictionaries = made;
    return KERR_NONE;
}

// Turns the cords at one box, in both directions, into dictionaries. A box without cords is no
// error and gives a count of 0. The array of cords is only a step on the way and is freed here,
// while the caller keeps the one of dictionaries.
long jpatcher_baglines(void* patcher, void* box, long* count, atom** dictionaries) {
    if (!count || !dictionaries)
        return KERR_GENERIC;
    *dictionaries = nullptr;
    atom a, *lines = nullptr;
    atom_setobj(&a, box);
    jpatcher_getsemiconnectedlines(patcher, 1, &a, count, &lines);
    if (!lines)
        return KERR_NONE;
    const long result = jpatcher_linestodictionaries(patcher, *count, lines, dictionaries);
    sysmem_freeptr(lines);
    return result;
}

static void make_line(void* patcher, _dictionary* d) {
    atom a, line;
    atom_setobj(&a, d);
    object_method_typed(patcher, "newpatchline"_sym, 1, &a, &line);
}

// The way back from jpatcher_linestodictionaries. An entry that yields no dictionary is skipped,
// and neither the array nor its dictionaries are freed here.
long jpatcher_restorelines(void* patcher, long count, const atom* dictionaries) {
    if (!patcher || !dictionaries || !count)
        return KERR_GENERIC;
    jpatchline_beginsort();
    for (long i = 0; i < count; ++i)
        if (auto* d = (_dictionary*)atom_getobjclass(dictionaries + i, "dictionary"_sym))
            make_line(patcher, d);
    jpatchline_endsort();
    return KERR_NONE;
}

// --- Order and hits

long jpatcher_sortlines(void*, long count, atom* lines) {
    // The key is the x of the cord's leftmost end: one from 80 to 30 has the key 30. An entry
    // without a cord has the key 0.
    std::vector<std::pair<double, atom>> sorted;
    for (long i = count; i-- > 0;) { // equal ones change their order
        double start = 0, end = 0, y;
        auto* line = (_jpatchline*)atom_getobj(lines + i);
        if (line) {
            jpatchline_getstartpoint(line, &start, &y);
            jpatchline_getendpoint(line, &end, &y);
        }
        sorted.push_back({std::min(start, end), lines[i]});
    }
    // The sort must be stable, or the turned order of equal cords would be lost. A, B and C with
    // keys 10, 10 and 5 are pushed as C, B, A and stay so.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    for (const auto& entry : sorted)
        *lines++ = entry.second;
    return KERR_NONE;
}

long jpatcher_hittest_line(void* patcher, void*, void** line, long* segment, double x, double y) {
    const auto* p = (_jpatcher*)patcher;
    atom area[4], hit;
    // A square of 5 by 5 around the point: for x = 100 it runs from 98 to 103.
    const double values[] = {x - 2, y - 2, 5, 5};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(area + i, values[i]);
    if (line)
        *line = nullptr;
    // The first hit in the list's order wins and ends the search.
    for (const linklistelem* e = p && p->lines ? p->lines->head : nullptr; e; e = e->next) {
        auto* const cord = (_jpatchline*)e->thing;
        // The rough test against the bounds spares distant cords the exact one. hit is read only
        // after jpatchline_hittest has returned 0, and a negative segment counts as a miss.
        if (!cord || !is_near(cord->bounds, 3, x, y) ||
            jpatchline_hittest(cord, nullptr, 4, area, &hit) || atom_getlong(&hit) < 0)
            continue;
        if (line)
            *line = e->thing;
        if (segment)
            *segment = atom_getlong(&hit);
        return KERR_NONE;
    }
    // A miss is no error: the caller knows it by the null in line, while segment keeps its old
    // value.
    return KERR_NONE;
}

// --- Ports between two lines

namespace {
// Two lines, a1 to a2 and b1 to b2, with a point that tells which side of each is meant.
struct line_pair {
    _pt side;
    _pt a1, a2, b1, b2;

    // With upright lines at x = 0 and x = 10 and side at 5, 0, the point 7, 3 passes. The point
    // 12, 3 lies across the second line from side and fails.
    bool has(_pt p) const {
        return jgraphics_points_on_same_side_of_line(p.x, p.y, side.x, side.y, a1.x, a1.y, a2.x,
                                                     a2.y) &&
               jgraphics_points_on_same_side_of_line(p.x, p.y, side.x, side.y, b1.x, b1.y, b2.x,
                                                     b2.y);
    }
};
} // namespace

// `port` of `box` is an outlet when inlets are looked for.
static bool has_port_between(_jbox* candidate, void* view, _jbox* box, long port, bool inlets,
                             const line_pair& lines) {
    _rect place{};
    jbox_get_rect_for_view(candidate, view, &place);
    const long count = inlets ? jbox_numinlets(candidate) : jbox_numoutlets(candidate);
    for (long i = 0; i < count; ++i) {
        _rect r;
        // The outlet's box comes first in this question, so candidate and box trade places. A port
        // that cannot be placed is skipped. Its centre is what counts, measured from the box's
        // corner: a box at x = 100 with a port at 10 that is 8 wide gives 114.
        if ((inlets ? jbox_outletcanconnecttoinlet(candidate, box, port, i)
                    : jbox_outletcanconnecttoinlet(box, candidate, i, port)) &&
            !jbox_ioplacement(candidate, view, i, &r, nullptr, !inlets) &&
            lines.has({place.x + r.x + r.width / 2, place.y + r.y + r.height / 2}))
            return true;
    }
    return false;
}

static long jpatcher_hasconnectableiobetweenlines(void* patcher, void* view, void* box, long port,
                                                  bool inlets, long* count, atom* boxes,
                                                  const line_pair& lines) {
    if (!patcher || !box || !count || !boxes)
        return KERR_GENERIC;
    // Filters the caller's array in place and keeps the order. Entries past the new count no
    // longer mean anything.
    atom* end = std::remove_if(boxes, boxes + *count, [&](const atom& a) {
        _jbox* candidate = jpatcher_boxfromatom(patcher, &a);
        return !candidate || !has_port_between(candidate, view, (_jbox*)box, port, inlets, lines);
    });
    *count = end - boxes;
    return KERR_NONE;
}

long jpatcher_hasconnectableinletbetweenlines(void* patcher, void* view, void* box, long outlet,
                                              long* count, atom* boxes, double px, double py,
                                              double ax1, double ay1, double ax2, double ay2,
                                              double bx1, double by1, double bx2, double by2) {
    return jpatcher_hasconnectableiobetweenlines(
        patcher, view, box, outlet, true, count, boxes,
        {{px, py}, {ax1, ay1}, {ax2, ay2}, {bx1, by1}, {bx2, by2}});
}

long jpatcher_hasconnectableoutletbetweenlines(void* patcher, void* view, void* box, long inlet,
                                               long* count, atom* boxes, double px, double py,
                                               double ax1, double ay1, double ax2, double ay2,
                                               double bx1, double by1, double bx2, double by2) {
    return jpatcher_hasconnectableiobetweenlines(
        patcher, view, box, inlet, false, count, boxes,
        {{px, py}, {ax1, ay1}, {ax2, ay2}, {bx1, by1}, {bx2, by2}});
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
