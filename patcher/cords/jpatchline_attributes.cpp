// The attributes of cords, and the functions that read and set one each.
#include "kernel/attributes/attributetable.h"
#include "kernel/checks.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/boxes/box.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/cords/probes.h"
#include "patcher/editing/editorlog.h"
#include "patcher/fields.h"
#include "ui/viewers/wiretap.h"
#include "zub/jgraphics.h"
#include "zub/linklist.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cstddef>
#include <utility>
#include <vector>

// Publishes a cord's properties as attributes: a table of rows joins each key to a field, a getter
// or a setter, and class_addrows hands that table to the class. Getters size and fill the caller's
// atoms through give_atoms, some by way of give_points, give_color or give_long. The cord
// functions at the end work the other way round: they take a pointer and read or write one value
// by attribute name, so the names they ask for must match the keys in the table.
static long refuse(void*, void*, long, atom*) {
    return KERR_GENERIC;
}

static long give_color(const _jrgba& color, long* count, atom** atoms) {
    return give_atoms(4, count, atoms, [&](atom* to) { jrgba_to_atoms(&color, to); });
}

static long give_points(const std::vector<_pt>& points, long* count, atom** atoms) {
    // Points beyond the 512th are dropped from the tail: a list of 600 gives 512 points. An empty
    // list asks for 0 atoms and the loop writes none.
    constexpr size_t most = 512; // 1024 values
    const size_t n = std::min(points.size(), most);
    return give_atoms((long)n * 2, count, atoms, [&](atom* to) {
        for (size_t i = 0; i < n; ++i) {
            atom_setfloat(to + 2 * i, points[i].x);
            atom_setfloat(to + 2 * i + 1, points[i].y);
        }
    });
}

// The function that finds the end is a template argument, so one body serves both attributes and
// still has the plain signature a table row needs.
template <long (*get)(_jpatchline*, double*, double*)>
static long get_point(_jpatchline* line, void*, long* count, atom** atoms) {
    _pt p;
    if (get(line, &p.x, &p.y))
        return KERR_GENERIC;
    return give_points({p}, count, atoms);
}

// Works on a copy, so that get_allpoints can add the ends without touching the cord. The trail
// pointer must be set even for a cord with no mid points.
static std::vector<_pt> midpoints(const _jpatchline* line) {
    return {line->trail->points, line->trail->points + line->trail->count};
}

static long get_midpoints(_jpatchline* line, void*, long* count, atom** atoms) {
    return give_points(midpoints(line), count, atoms);
}

// Of what the file holds.
template <long (*set)(_jpatchline*, void*, long, atom*)>
static long logged(_jpatchline* line, void* attribute, long count, atom* atoms) {
    // The entry is written after the setter has run, and only if it returned 0, so a refused
    // change such as a colour of two values isn't logged.
    const long result = set(line, attribute, count, atoms);
    if (!result)
        editorlog_cordlinked(line->patcher, line);
    return result;
}

static long set_midpoints(_jpatchline* line, void*, long count, atom* atoms) {
    return jpatchline_settrail(line, count, atoms);
}

static long get_allpoints(_jpatchline* line, void*, long* count, atom** atoms) {
    std::vector<_pt> points = midpoints(line);
    _pt p;
    // The ends join the list only where a box holds them. For a loose start
    // jpatchline_getstartpoint falls back to the first mid point, which would then be listed
    // twice. Two boxes and 2 mid points give 4 points, or 8 atoms.
    if (line->box1 && !jpatchline_getstartpoint(line, &p.x, &p.y))
        points.insert(points.begin(), p);
    if (line->box2 && !jpatchline_getendpoint(line, &p.x, &p.y))
        points.push_back(p);
    return give_points(points, count, atoms);
}

static long give_long(long value, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [=](atom* to) { atom_setlong(to, value); });
}

static long get_nummidpoints(_jpatchline* line, void*, long* count, atom** atoms) {
    return give_long(line->trail->count, count, atoms);
}

static long get_pending(_jpatchline* line, void*, long* count, atom** atoms) {
    // Only box2 decides: a cord held at its end but loose at its start reads 0 here, though
    // jpatchline_updatepath treats it as pending.
    return give_long(!line->box2, count, atoms);
}

static long set_hidden(_jpatchline* line, void*, long count, atom* atoms) {
    // The count is tested first, so that no atom is read from an empty list, which counts as 0 and
    // shows the cord again.
    line->hidden = count > 0 && atom_getlong(atoms);
    jpatcher_linenotify(line->patcher, line, "hidden"_sym);
    return KERR_NONE;
}

static long get_patchlinecolor(_jpatchline* line, void*, long* count, atom** atoms) {
    _jrgba color{};
    jpatchline_getpatchlinecolor(line, &color);
    return give_color(color, count, atoms);
}

static long set_patchlinecolor(_jpatchline* line, void*, long count, atom* atoms) {
    // Fewer than three values are refused before the cord changes. The count goes along to
    // atoms_to_jrgba, so that it can tell three values from four.
    if (count < 3)
        return KERR_GENERIC;
    _jrgba color{};
    atoms_to_jrgba(count, atoms, &color);
    jpatchline_setcolor(line, &color);
    return KERR_NONE;
}

static long get_paintcolor(_jpatchline* line, void*, long* count, atom** atoms) {
    _jrgba color{};
    // A custom colour wins, and a cord without a signal uses its normal colour in either case.
    // What remains is a signal cord with no colour of its own, which takes the patcher's default
    // for multichannel or plain signals.
    if (line->customcolor || !jpatchline_issignaltype(line))
        jpatchline_getpatchlinecolor(line, &color);
    else
        jpatcher_getdefaultcolor(line->patcher,
                                 jpatchline_ismultichannelsignal(line)
                                     ? "default_multichannelplcolor"_sym
                                     : "default_sigplcolor"_sym,
                                 &color);
    return give_color(color, count, atoms);
}

static long get_colorattrname(_jpatchline*, void*, long* count, atom** atoms) {
    return give_atoms(1, count, atoms, [](atom* to) { atom_setsym(to, "patchlinecolor"_sym); });
}

static long get_nextline(_jpatchline* line, void*, long* count, atom** atoms) {
    void* next = nullptr;
    if (jpatcher_linelist(line->patcher))
        linklist_next(jpatcher_linelist(line->patcher), line, &next);
    return give_atoms(1, count, atoms, [=](atom* to) { atom_setobj(to, next); });
}

static long get_wiretap_info(_jpatchline* line, void*, long* count, atom** atoms) {
    return give_atoms(2, count, atoms, [=](atom* to) {
        atom_setlong(to, line->wiretap_id);
        atom_setlong(to + 1, line->wiretap_flags);
    });
}

static long set_wiretap_info(_jpatchline* line, void*, long count, atom* atoms) {
    if (count < 2)
        return KERR_GENERIC;
    const long id = atom_getlong(atoms), flags = atom_getlong(atoms + 1);
    // Two zeros mean no wiretap: 0 0 removes it, while 3 0 or 0 1 adds one. get_wiretap_info gives
    // the pair in the same order, so its output can be fed back in.
    if (id || flags)
        jpatchline_addwiretap(line, id, flags);
    else
        jpatchline_removewiretap(line);
    return KERR_NONE;
}

static symbol* defpaintmethod(_jpatchline* line) {
    return line->defpaintmethod;
}

static long set_defpaintmethod(_jpatchline* line, void*, long count, atom* atoms) {
    // An empty list clears the name to null. The field has to be set before
    // jpatchline_initpaintmethod runs, as only the cord is passed on.
    line->defpaintmethod = count > 0 ? atom_getsym(atoms) : nullptr;
    jpatchline_initpaintmethod(line);
    return KERR_NONE;
}

static long set_editactive(_jpatchline* line, void*, long count, atom* atoms) {
    const int8_t on = count > 0 && atom_getlong(atoms);
    // std::exchange stores the new state and returns the old one, so the patcher is told only when
    // the state flips: setting 1 twice notifies once.
    if (std::exchange(line->editactive, on) != on)
        jpatcher_linenotify(line->patcher, line, "color"_sym);
    return KERR_NONE;
}

static long get_channels(_jpatchline* line, void*, long* count, atom** atoms) {
    long channels = 1;
    jpatchline_getchannels(line, "probechannels", &channels);
    return give_long(channels, count, atoms);
}

// Gives a member's byte distance from the start of _jpatchline, so that a row can point at storage
// in the cord. Moving a member within the struct needs no change here.
#define FIELD(name) (long)offsetof(_jpatchline, name)

// Read-only attributes have a setter that refuses: the kernel calls setters whatever the flags say.
#define READONLY .flags = ATTR_FLAG_NOSET | ATTR_FLAG_USER_NOSET
// Rows such as nextline and pending have no field and are worked out on each read. Setters wrapped
// in logged add an entry to the editor log; those of wiretap_info, defpaintmethod and editactive
// don't. Designated initialisers have to follow the order in which attributerow declares its
// members, so a key added to a row must go in its place.
static const attributerow s_attributes[] = {
    {.name = "startpoint",
     .type = "float64",
     READONLY,
     .get = get_point<jpatchline_getstartpoint>,
     .set = refuse},
    {.name = "endpoint",
     .type = "float64",
     READONLY,
     .get = get_point<jpatchline_getendpoint>,
     .set = refuse},
    {.name = "nummidpoints", .type = "long", READONLY, .get = get_nummidpoints, .set = refuse},
    {.name = "midpoints", .type = "float64", .get = get_midpoints, .set = logged<set_midpoints>},
    {.name = "allpoints", .type = "float64", READONLY, .get = get_allpoints, .set = refuse},
    {.name = "box1", .type = "object", READONLY, .offset = FIELD(box1), .set = refuse},
    {.name = "outletnum", .type = "long", READONLY, .offset = FIELD(outletnum), .set = refuse},
    {.name = "box2", .type = "object", READONLY, .offset = FIELD(box2), .set = refuse},
    {.name = "inletnum", .type = "long", READONLY, .offset = FIELD(inletnum), .set = refuse},
    {.name = "pending", .type = "char", READONLY, .get = get_pending, .set = refuse},
    {.name = "hidden", .type = "char", .offset = FIELD(hidden), .set = logged<set_hidden>},
    {.name = "patchlinecolor",
     .type = "float64",
     .get = get_patchlinecolor,
     .set = logged<set_patchlinecolor>,
     .label = "Color",
     .style = "rgba",
     .marks = "defaultattr"},
    {.name = "straightthresh", .type = "float64", .offset = FIELD(straightthresh)},
    {.name = "straightstart", .type = "char", .offset = FIELD(straightstart)},
    {.name = "straightend", .type = "char", .offset = FIELD(straightend)},
    {.name = "nextline", .type = "object", READONLY, .get = get_nextline, .set = refuse},
    {.name = "wiretap", .type = "object", READONLY, .offset = FIELD(wiretap), .set = refuse},
    {.name = "wiretap_info", .type = "long", .get = get_wiretap_info, .set = set_wiretap_info},
    {.name = "inlet", .type = "object", READONLY, .offset = FIELD(inlet), .set = refuse},
    {.name = "outlet", .type = "object", READONLY, .offset = FIELD(outlet), .set = refuse},
    {.name = "colorattrname", .type = "symbol", READONLY, .get = get_colorattrname, .set = refuse},
    {.name = "disabled",
     .type = "char",
     .offset = FIELD(disabled),
     .set = logged<jpatchline_setdisabled>},
    {.name = "defpaintmethod",
     .type = "symbol",
     .offset = FIELD(defpaintmethod),
     .get = get_value<defpaintmethod>, // the empty symbol for none
     .set = set_defpaintmethod},
    {.name = "editactive", .type = "char", .offset = FIELD(editactive), .set = set_editactive},
    {.name = "paintcolor", .type = "atom", READONLY, .get = get_paintcolor, .set = refuse},
    {.name = "channels", .type = "atom", READONLY, .get = get_channels, .set = refuse},
};
#undef READONLY

void jpatchline_addattributes(zubclass* c) {
    main_thread_only();
    class_addrows(c, s_attributes);
}

// --- Single attributes

static long get_point(void* line, symbol* name, double* x, double* y) {
    _pt point;
    // x and y are written only after a successful read, and either may be null if the caller wants
    // just one of them.
    if (!line || object_attr_getpt(line, name, &point))
        return KERR_GENERIC;
    if (x)
        *x = point.x;
    if (y)
        *y = point.y;
    return KERR_NONE;
}

long jpatchline_get_startpoint(void* line, double* x, double* y) {
    main_thread_only();
    return get_point(line, "startpoint"_sym, x, y);
}

long jpatchline_get_endpoint(void* line, double* x, double* y) {
    main_thread_only();
    return get_point(line, "endpoint"_sym, x, y);
}

long jpatchline_get_color(void* line, _jrgba* color) {
    main_thread_only();
    return object_attr_getcolor(line, "patchlinecolor"_sym, color);
}

long jpatchline_set_color(void* line, const _jrgba* color) {
    main_thread_only();
    // Goes by attribute name instead of calling jpatchline_setcolor, so that set_patchlinecolor
    // runs with its entry in the editor log.
    return object_attr_setcolor(line, "patchlinecolor"_sym, color);
}

// The kind is pasted onto the accessor's name and _sym onto the quoted key. GET(char,
// jpatchline_get_hidden, char, "hidden") thus becomes a function that returns
// (char)object_attr_getchar(x, "hidden"_sym).
#define GET(type, function, kind, attribute)                                                       \
    type function(void* x) {                                                                       \
        return (type)object_attr_get##kind(x, attribute##_sym);                                    \
    }
#define SET(type, function, kind, attribute)                                                       \
    long function(void* x, type value) {                                                           \
        return object_attr_set##kind(x, attribute##_sym, value);                                   \
    }
// The wiretap_ functions ask for id and flags, which are no keys of the cord table, so they expect
// the wiretap object and not the cord.
GET(long, jpatchline_get_nummidpoints, long, "nummidpoints")
GET(char, jpatchline_get_pending, char, "pending")
GET(char, jpatchline_get_hidden, char, "hidden")
SET(char, jpatchline_set_hidden, char, "hidden")
GET(_jbox*, jpatchline_get_box1, obj, "box1")
GET(long, jpatchline_get_outletnum, long, "outletnum")
GET(_jbox*, jpatchline_get_box2, obj, "box2")
GET(long, jpatchline_get_inletnum, long, "inletnum")
GET(double, jpatchline_get_straightthresh, float, "straightthresh")
SET(double, jpatchline_set_straightthresh, float, "straightthresh")
GET(char, jpatchline_get_straightstart, char, "straightstart")
SET(char, jpatchline_set_straightstart, char, "straightstart")
GET(char, jpatchline_get_straightend, char, "straightend")
SET(char, jpatchline_set_straightend, char, "straightend")
GET(_jpatchline*, jpatchline_get_nextline, obj, "nextline")
GET(object*, jpatchline_get_wiretap, obj, "wiretap")
GET(long, wiretap_get_id, long, "id")
GET(long, wiretap_get_flags, long, "flags")
SET(long, wiretap_set_flags, long, "flags")
#undef GET
#undef SET

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
