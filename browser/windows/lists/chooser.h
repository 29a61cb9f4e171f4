// "chooser": a box with a list of texts, filled by messages, or with the names of files. A choice
// goes out with its index; a player at its right plays what the buttons beside the files say.
//
// Messages may come from any thread. What is shown belongs to the main thread, and follows later:
// one update for any number of changes.
#pragma once

#include "zub/jbox.h"
#include "zub/jdataview.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

enum { CHOOSER_CONCATENATE = 0, CHOOSER_PREPEND = 1, CHOOSER_IGNORE = 2 }; // prefix_mode

// What stands beside a player's file.
enum { PLAYER_BANGED = 1, PLAYER_MOVIE = 2, PLAYER_OTHER = 3 };

struct chooser_items {
    std::mutex lock; // guards the next one, and is never held while anybody is told something
    std::vector<std::string> texts;
    std::vector<object*> drags;  // by row, made when it is first dragged
    std::vector<void*> chosen;   // rows of the table, when last seen; on the main thread
    std::vector<uint32_t> types; // of files
};

struct _chooser {
    _jbox box;
    _jrgba bgcolor;
    _jrgba stripecolor;
    _jrgba textcolor;
    _jrgba selectioncolor;
    outlet* index;
    outlet* item;
    outlet* doubleindex;
    outlet* doubleitem;
    outlet* control; // of the player
    outlet* dump;
    _jdataview* table;
    chooser_items* items;
    symbol* headerlabel;
    int64_t margin;
    int64_t usedmargin; // 0: to be measured
    int64_t headerheight;
    std::atomic<int64_t> selected; // from 0
    double selectiontime;          // of the last one through the list, in logical time
    qelem* select;                 // shows the selected row
    std::atomic<int8_t> updating;  // an update of the table waits
    int8_t selecting;              // the box itself selects a row
    std::atomic<int8_t> shows;     // the selected row is highlighted
    int8_t making;                 // the constructor is at work
    int8_t useselectioncolor;
    int8_t enabledrag;
    int8_t multiselect;
    int8_t selectedclick;

    // Files
    int8_t autopopulate;
    int8_t showdotfiles;
    int8_t factorycontent;
    t_pathid folder; // that the prefix names, or 0
    int64_t prefix_mode;
    int64_t depth;
    symbol* prefix; // a folder's ends in a separator
    symbol* collection;
    symbol* filekind;
    symbol* filtertext;

    // Preview
    int8_t preview;
    std::atomic<int8_t> playing;
    int8_t playerkind;
    double progress;     // from 0 to 1
    int64_t previewitem; // -1: none
    object* player;      // or null
    symbol* openmessage; // that it reads a file with
    std::atomic<int> idlepolls;
    struct clock* poll; // asks it how far it is, on the main thread
    qelem* pollelement;
    double paintedheight; // of a row
};

// --- The list

long chooser_count(_chooser* x);
bool chooser_gettext(_chooser* x, long index, std::string& text);
void chooser_settexts(_chooser* x, std::vector<std::string> texts);
void chooser_redraw(_chooser* x); // any thread
long chooser_measuredmargin(_chooser* x);

// --- Files

void chooser_addfileattributes(zubclass* c);
void chooser_populate(_chooser* x);                                       // and tells the number
std::string chooser_pathname(const _chooser* x, const std::string& item); // in the prefix's folder
bool chooser_isinfolder(const _chooser* x, const std::string& item);      // or one below it

// --- Preview

void chooser_addpreviewmessages(zubclass* c);
void chooser_pollplayer(_chooser* x); // main thread
void chooser_tick(_chooser* x);
// Beside a row, `margin` from its left end.
void chooser_paintpreview(_chooser* x, t_jgraphics* g, long row, double height, double margin);
void chooser_clickpreview(_chooser* x, long row, _pt point);
void chooser_playernotify(_chooser* x, symbol* message);
void chooser_forgetplayer(_chooser* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
