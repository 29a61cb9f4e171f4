// The patch cord's record. A cord joins an outlet of one box to an inlet of another and owns the
// kernel's connection between them; while one end is loose it has none. Main thread only.
#pragma once

#include "zub/geometry.h"

struct _jbox;
struct _jpatcher;
struct _jpatchline_animation;
struct t_jgraphics;
struct jgraphics_path;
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
    double pathcurveheight; // with which `path` was built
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
};
typedef struct _jpatchline _jpatchline;
