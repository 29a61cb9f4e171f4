// The patcher's record: the document that owns its boxes, its patch cords and its views. What
// patcher/ does with it stands in functions.h, what all others use in zub/jpatcher.h.
//
// Headers do without this one, so that a change here recompiles only the sources that read fields.
#pragma once

#include "zub/geometry.h"
#include "zub/jpatcher.h"

struct qelem;

// What the loader of old text patchers remembers between its messages.
struct legacystate {
    symbol* name;
    long fontnumber; // -1 while no such file is being read
    long words[2];
};

// Colours that boxes take from the patcher, in the order of the style entries that have no other
// place in the record.
enum {
    STYLE_BGCOLOR,
    STYLE_BGFILLCOLOR,
    STYLE_COLOR,
    STYLE_ELEMENTCOLOR,
    STYLE_SELECTIONCOLOR,
    STYLE_ACCENTCOLOR,
    STYLE_STRIPECOLOR,
    STYLE_TEXTCOLOR,
    STYLE_TEXTCOLOR_INVERSE,
    STYLE_DARKCOLOR,
    STYLE_LIGHTCOLOR,
    STYLE_CLEARCOLOR,
    STYLE_COLORS
};

struct patcherrecords;

struct _jpatcher {
    object header;
    void* obex;
    patcherrecords* records; // of other subsystems: see records.h
    _linklist* boxes; // from the bottom of the stack to the top: a new box enters at the head
    _linklist* lines; // newest first
    _linklist* views;
    _jbox* box; // whose subpatcher this is; null for a top-level patcher
    void* nextloadbang;
    _rect defrect; // of the window, while there is no view
    symbol* title;
    symbol* name;
    symbol* filename;
    long path; // path identifier of the file's folder; 0 without a file
    long nextboxnumber;
    _jrgba lockedbgcolor;
    object* controller;
    qelem* redrawqueue;
    class MarkedBoxes* markedboxes;
    _hashtab* scriptingnames; // to boxes
    _dictionary* namechanges; // while pasting: old box ids to new ones
    _linklist* newobjectslog;
    void* savedpatcherbinding; // of "#P" and "#B" when creation began
    void* savedboxbinding;
    _jbox* lastnewbox;
    legacystate* legacy;
    long hidenewboxes;
    long legacycount;
    _pt pasteoffset;
    _linklist* vismessages; // sent when the patcher is next made visible
    int8_t unlinking;
    int8_t locked;
    int8_t noedit;
    int8_t abstraction;
    int8_t cansave;
    int8_t bglocked;
    int8_t compiled;
    int8_t freeing;
    object* owner; // holds the patcher without a box
    double gridsize[2];
    double boxscale;
    double fontscale;
    double inlettargetwidth;
    double inletscaleratio;
    double portvalue; // handed out by jbox_ioplacement as it is
    _jrgba lockediocolor;
    _jrgba unlockediocolor;
    double inletheight;
    double inletoffset;
    double outletheight;
    double outletoffset;
    double cornersize;
    double bordersize;
    _jrgba bordercolor;
    _jrgba boxfillcolor;
    int32_t boxanimatetime; // milliseconds
    int8_t presentation;    // while there is no view
    int8_t windowexec[2];
    int8_t enablehscroll;
    int8_t enablevscroll;
    int8_t openinpresentation;
    symbol* fontname;
    double fontsize;
    int32_t fontface;
    symbol* globalpatchername;
    symbol* patcherid;
    _linklist* pvars; // listeners for named boxes
    symbol* defaultfocusbox;
    _jrgba editingbgcolor;
    _jrgba default_plcolor;
    int8_t editedabstraction;
    int8_t gridonopen; // 2 on, 1 off in files
    int8_t gridsnaponopen;
    int8_t importing;
    int8_t importingname; // keep the full file name for display only
    int8_t dragging;
    int8_t bulkupdate;
    int8_t outletsdisabled;
    int8_t visitmark;
    int8_t save_frozen_text;
    double inletinset;
    _jrgba default_sigplcolor;
    _jrgba default_matrixplcolor;
    symbol* displayname;
    _linklist* obtrusiveerrors;
    object* savingview;
    _rect openrect;
    _linklist* boxlisteners;
    long fileversion;
    long tempmark;
    object* dspchain;
    double zoomfactor; // while there is no view
    double devicewidth;
    double deviceheight;
    object* filewatcher;
    long savedserial; // the controller's serial number at the last save
    symbol* classnamespace;
    qelem* mixerownerqueue;
    int8_t lockededit;
    int8_t drawoutlines;
    double viewdefaults[8];
    double outlinecontrast;
    double curveheight;
    double cordwidth;
    double outlinewidth;
    int8_t showcpuusage;
    symbol* description;
    symbol* digest;
    symbol* tags;
    object* saver;
    int16_t savepath;
    int8_t constructing;
    int8_t newviewdisabled;
    int8_t workspacedisabled;
    int8_t isolateaudio;
    int8_t tallnewobj;
    symbol* subpatcher_template;
    int8_t objectsnaponopen;
    _hashtab* boxids; // to boxes
    _jrgba default_multichannelplcolor;
    object* styleoverride;
    int8_t assistshowspatchername;
    symbol* boxidprefix;
    int8_t enabletransparentbgwithtitlebar;
    long visibleviews;        // kept by the views
    _jpatchline* newestline;  // for messages that name no cord
    int8_t draginquiry;       // a drag only asks whether it would be accepted
    int8_t askedlocked;       // the lock state that the first view takes
    int8_t textjustification; // 0 left, 1 centre, 2 right
    symbol* stylename;
    uint32_t localstyle; // a bit for each style entry that the patcher sets itself
    _jrgba stylecolors[STYLE_COLORS];
};

enum { CONSTRUCTING = 1, CONSTRUCTING_LOAD = 0x10, CONSTRUCTING_LOAD_KNOWN = 0x20 };

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
