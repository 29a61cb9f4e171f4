// "photogrid": the box that shows the results of its controller as square pictures. The controller
// delivers them one by one; an image supplier may make the pictures, and play them.
//
// The controller answers ("row" is a long):
//
//     results_count            long* count
//     getnthresult             row -> _dictionary* with "filename" and "metadata", whose "path" is
//                              the folder; or null
//     results_getitem          row, 0, const char** title, null, const char** subtitle,
//                              char* tofree
//     results_getdrag          row, object** dragged
//     results_getcontextmenu   row, long* count, symbol*** items, freed here with sysmem_freeptr
//     results_contextmenu      row, long item from 0
//     results_itemselected     row, or -1 when the results are new
//     results_itemdblclick, results_displayinfo
//                              row
//     enableclickscreen        long on: 0 while something is dragged
//
// The image supplier answers:
//
//     supplyimage              row, const char* filename, short folder, t_jsurface** made
//     playpreview              photogrid*, row, const char* filename, short folder, long on
//     imagedimensions          long width, long height: of the tiles
#pragma once

#include "zub/jbox.h"
#include "zub/qelem.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class PhotoGrid2Component;

struct _photogrid2 {
    _jbox box;
    juce::Component::SafePointer<PhotoGrid2Component>* component;           // in the newest view
    std::vector<juce::Component::SafePointer<PhotoGrid2Component>>* others; // in those before it
    object* view;       // that shows it, or null
    object* controller; // or null
    symbol* controllername;
    object* imagesupplier; // or null
    _jrgba bgcolor;
    _jrgba imagebgcolor;
    int64_t count; // of results, and the next one to ask for
    int64_t next;
    qelem* populate;
    symbol* kind;
    int64_t itemsize;
    int8_t centeringmode;
    int8_t scalingmode;
    int8_t playpreview;
    int8_t readpending;
    int8_t multiselect;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
