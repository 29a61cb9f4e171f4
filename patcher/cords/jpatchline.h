// The patch cord's record. A cord joins an outlet of one box to an inlet of another and owns the
// kernel's connection between them; while one end is loose it has none. Main thread only.
#pragma once

#include "zub/jpatchline.h"

#include <vector>

typedef struct _jpatcher _jpatcher;
struct _jpatchline_animation;
struct t_jgraphics;
struct jgraphics_path;
struct outlet;
struct jpatchline_routedata;
struct jpatchline_paintmethod;

// The mid points of a cord, from its start to its end.
struct jpatchline_trail {
    int64_t count;
    int64_t capacity;
    _pt points[1]; // `capacity` of them
};

struct _jpatchline {
    object header;
    _jpatcher* patcher;
    _jbox* box1; // null while the start is loose
    int64_t outletnum;
    _jbox* box2; // null while the end is loose
    int64_t inletnum;
    struct outlet* outlet;
    object* inlet; // an inlet, or the receiver itself
    int64_t wiretap_flags;
    int64_t wiretap_id;
    object* wiretap;
    jpatchline_trail* trail;
    t_jgraphics* graphics; // in which the path is built
    jgraphics_path* path;
    jgraphics_path* strokedpath;
    jgraphics_path* widepath; // the outline of a cord with several signals
    double pathcurveheight;   // with which `path` was built
    int64_t pathcurved;
    _rect bounds;
    const jpatchline_paintmethod* paintmethod; // null: a plain cord
    int64_t tempmark;
    jpatchline_routedata* routedata;
    _jrgba patchlinecolor; // meaningful only with `customcolor`
    int8_t disabled;
    int8_t connected;
    int8_t straightstart;
    int8_t straightend;
    int8_t hidden;
    int8_t pulsating;
    uint8_t probephase;
    int8_t customcolor;
    int8_t probing;
    int8_t editactive;
    double straightthresh; // pixels within which mid points snap
    symbol* defpaintmethod;
    _jpatchline_animation* animation;
    int64_t lastorder;
    int64_t connectserial;
    int64_t number; // higher than that of every older cord
    object* probed; // the source that a probe began at, or null
    int64_t probedoutlet;
    method endprobe; // its answer
};

// A cord that moves: its loose end travels from a point to its place, then the cord wiggles.
struct _jpatchline_animation {
    double progress; // 0 to 1
    double split;    // the part of the time in which the end travels
    _pt from;
    int8_t movestart;
    int8_t moveend;
    int8_t freewhendone;
};

// How cords of one type are painted.
struct jpatchline_paintmethod {
    void (*paint)(_jpatchline* line, object* view, long selected, void* extra);
    double width1;
    double width2;
};

enum { LINEUPDATE_DISCONNECTED = 0, LINEUPDATE_CONNECTED = 1, LINEUPDATE_ORDER = 2 };

struct _dictionary;

extern "C" {
void jpatchline_initclass();
void jpatchline_addattributes(zubclass* c);
extern zubclass* s_jpatchline_class;
void jpatchline_addpaintmethod(const char* type, void (*paint)(_jpatchline*, object*, long, void*),
                               double width1, double width2);

// --- Connection. 0, or -1 when nothing was connected.

// The loose end goes to that port of the box.
long jpatchline_completeconnection(_jpatchline* line, _jbox* box, long index);
long jpatchline_completeconnection_animated(_jpatchline* line, _jbox* box, long index,
                                            long milliseconds);
long jpatchline_plugin(_jpatchline* line);
long jpatchline_unplug(_jpatchline* line);
long jpatchline_patchlineupdate(_jpatchline* line, long type); // LINEUPDATE_
// After the ports of an end were rebuilt.
void jpatchline_updateinletnum(_jpatchline* line, long notify);
void jpatchline_updateoutletnum(_jpatchline* line, long notify);
void jpatchline_updatenumbers(_jbox* box); // of all cords at the box

// Between these two calls, which nest, outlets keep their order: cords that are made or moved
// together are sorted once, at the end.
void jpatchline_beginsort();
void jpatchline_endsort();
void jpatchline_sortoutlet(_jpatchline* line, bool report); // tells the objects of a new order

// Calls fn(line, argument) for the cords at a box, newest first. Any cord may be freed meanwhile.
void jbox_applytolines(_jbox* box, method fn, void* argument);
// The box at an end changes. `end` is the cord's box1 or box2.
void jpatchline_setbox(_jpatchline* line, _jbox*& end, _jbox* box);

// The setter of "disabled": a disabled cord keeps its ends.
long jpatchline_setdisabled(_jpatchline* line, void* attribute, long count, atom* atoms);

// --- Type. Null is the untyped cord.

void jpatchline_initpaintmethod(_jpatchline* line); // after its ends changed
symbol* jpatchline_gettype(_jpatchline* line);
long jpatchline_istype(_jpatchline* line, symbol* type);
long jpatchline_issignaltype(_jpatchline* line);
long jpatchline_ismultichannelsignal(_jpatchline* line);
long jpatchline_hasonlysignals(_jpatchline* line); // messages never reach it
void jpatchline_getchannels(_jpatchline* line, const char* name, long* count);
// Who answers a question about the cord's type, such as "signal_probevalue", and from which outlet.
// Null for nobody.
method jpatchline_getsourcemethod(_jpatchline* line, const char* name, object** source,
                                  long* outlet);
// Follow outlets that stand for others inside a subpatcher. The outputs may be null.
symbol* outlet_gets2(outlet* x, object** owner, long* index);
void outlet_gets2_nth(outlet* x, long n, object** owner, symbol** type, long* index, long anyn);

// --- Looks and files

void jpatchline_setcolor(_jpatchline* line, const _jrgba* color);
_dictionary* jpatchline_getformatting(_jpatchline* line); // the caller's
void jpatchline_applyformatting(_jpatchline* line, _dictionary* formatting);
void jpatchline_appendtodictionary(_jpatchline* line, _dictionary* d);
// Adds which boxes make its ports, which may have other numbers once undo brings the cord back.
void jpatchline_nameports(const _jpatchline* line, _dictionary* d);
void jpatchline_appendwiretap(_jpatchline* line, _dictionary* d); // its watchpoint alone
void jpatchline_notifychanged(_jpatchline* line);                 // its path has to be built anew

// --- Geometry, in patcher coordinates

long jpatchline_getstartpoint(_jpatchline* line, double* x, double* y);
long jpatchline_getendpoint(_jpatchline* line, double* x, double* y);
jgraphics_path* jpatchline_getpath(_jpatchline* line); // the cord's, as the next one
jgraphics_path* jpatchline_getstrokedpath(_jpatchline* line);
void jpatchline_freepath(_jpatchline* line);
void jpatchline_getbounds(_jpatchline* line, _rect* bounds);
void jpatchline_offsetmidpoints(_jpatchline* line, double dx, double dy);
long jpatchline_lineintersectsrect(_pt p1, _pt p2, _rect rect);
long jpatchline_straightenends(_jpatchline* line);
long jpatchline_dostraighten(_jpatchline* line, long notify); // 1 when an end was moved

long jpatchline_alloctrail(_jpatchline* line, long count);
long jpatchline_settrail(_jpatchline* line, long count, const atom* atoms);
long jpatchline_insertsegment(_jpatchline* line, long index, double x, double y);
long jpatchline_removesegment(_jpatchline* line, long index);
long jpatchline_setmidpoint(_jpatchline* line, long index, double x, double y);
long jpatchline_movesegment(_jpatchline* line, symbol* selector, long argc, atom* argv,
                            atom* result);
long jpatchline_hittest(_jpatchline* line, symbol* selector, long argc, atom* argv, atom* result);
long jpatchline_straighten(_jpatchline* line, symbol* selector, long argc, atom* argv,
                           atom* result);
void jpatchline_lineup(_jpatchline* line);

// Whether cords without mid points are curves: the preference "patchline_curved".
long jpatchline_attrget_patchline_curved(void* x, void* attribute, long* count, atom** atoms);
long jpatchline_attrset_patchline_curved(void* x, void* attribute, long count, atom* atoms);
long jpatchline_curved();

// --- Painting

void jpatchline_paint(_jpatchline* line, object* view, long selected, void* extra);
void jpatchline_paint_signal(_jpatchline* line, object* view, long selected, void* extra);
void jpatchline_paint_multichannelsignal(_jpatchline* line, object* view, long selected,
                                         void* extra);
void jpatchline_paint_vbl_matrix(_jpatchline* line, object* view, long selected, void* extra);
void jpatchline_paint_vbl_gl_texture(_jpatchline* line, object* view, long selected, void* extra);
void jpatchline_getpatchlinecolor(_jpatchline* line, _jrgba* color);

// --- For walks over cords (jpatcher_applytolines)

void jpatcher_freeifconnected_func(_jpatchline* line, _jbox* box);
void jpatcher_freelineifattached(_jpatchline* line, void* x, void* y, atom* port);
void jpatchline_updateifconnected_func(_jpatchline* line, _jbox* box);
void jpatcher_updateline_func(_jpatchline* line, _jpatcher* patcher);

// A box that the patcher moves together with others.
struct jpatcher_boxmove {
    _jpatcher* patcher;
    double dx, dy;
    _jbox* box;
    long count;
    _jbox** boxes; // all that move, sorted by address
};
void jpatcher_offsetlines(_jpatchline* line, jpatcher_boxmove* move);
}

// After those boxes moved: the cords at them follow, each once. By ids, as boxes may go meanwhile.
void jpatchline_updateatboxes(_jpatcher* x, const std::vector<symbol*>& ids);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
