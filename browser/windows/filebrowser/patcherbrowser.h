// The panel of the file browser: slides out beside a window, the target, and shows one category. A
// double click on a result, or a drag, puts the file into the target's patcher.
//
// It is a patcher of ordinary boxes on a popover. Its lists pull what they show from it by
// messages: they find it under the name "__patcherbrowser__" when they are made. The owner of the
// category (categoryowner.h) says what there is; browsermodel.h runs its queries.
//
// It frees itself at a click outside, and with its window: whoever sends it or its boxes anything
// looks afterwards whether it is there. "patcherbrowser" stands among the boxes, so one that was
// typed into a patcher has neither target, owner nor patcher.
#pragma once

#include "zub/base.h"
#include "zub/geometry.h"
#include "zub/typedmess.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>
#include <string>
#include <vector>

typedef struct _dictionary _dictionary;
typedef struct _jbox _jbox;
typedef struct _jpatcher _jpatcher;
struct _patcherview;

enum panelview { VIEW_GRID, VIEW_LIST, VIEW_COUNT }; // the two that some categories offer

struct viewchoice { // a side of the row in which one chooses between them
    _jbox *label, *icon, *area;
};

struct panel_parts; // C++ members

struct _patcherbrowser {
    object header;
    void* obex;
    _jpatcher* patcher; // that holds the boxes
    _patcherview* view;
    _patcherview* target;                                   // null while it isn't shown
    _jbox *title, *results, *filtertabs, *search, *details; // filtertabs: null when there are none
    symbol* category; // also the name of the command that opens it
    symbol* text;     // that is searched for
    _jbox* divider;
    symbol* classnamespace; // of the target's patcher
    object* listener;       // tells when the database changes; or null
    viewchoice choices[VIEW_COUNT];
    _dictionary* found; // by the last query; or null
    _dictionary* extra; // what the chosen tab asks for
    object* owner;
    _dictionary* tabs;
    int64_t defaulttab;
    int64_t subtab, pendingsubtab; // -1: none
    panel_parts* parts;
    int8_t shrunk;
    int8_t choosesview; // has the row
    int8_t popupopen;
    int8_t closing;
};

extern "C" {
_patcherbrowser* patcherbrowser_new();
object* patcherbrowser_visiblefortarget(void* view); // or null

void patcherbrowser_initquery(_patcherbrowser* x);
void patcherbrowser_sendquery(_patcherbrowser* x);
void patcherbrowser_updatefiltertabs(_patcherbrowser* x);
void patcherbrowser_enableclickscreen(_patcherbrowser* x, long on);
}

// --- Between its sources

_patcherbrowser* panel_new(_patcherview* target, symbol* category); // registered, without boxes
void panel_makeboxes(_patcherbrowser* x);
void panel_makeresults(_patcherbrowser* x);
void panel_layout(_patcherbrowser* x);
void panel_chooseview(_patcherbrowser* x, panelview which);
void panel_askbase(const _patcherbrowser* x); // for what the tabs are made of
void panel_buildtabs(_patcherbrowser* x);
void panel_remembertab(_patcherbrowser* x);
void panel_showempty(_patcherbrowser* x); // says why nothing is listed, when nothing is
void panel_addcontroller(zubclass* c);    // the messages of the lists
void panel_addcommands();                 // to views: a command for each category

_dictionary* panel_result(const _patcherbrowser* x, long index); // or null

// Asks the owner. False, and nothing happens, when it has no such message.
template <class... Arguments>
bool ask_owner(const _patcherbrowser* x, symbol* message, Arguments... arguments) {
    const method answer = x->owner ? zgetfn(x->owner, message) : nullptr;
    if (answer)
        answer(x->owner, arguments...);
    return answer != nullptr;
}

// A drag of one result: browserdragger.cpp.
extern "C" void browserdragger_initclass();
object* browserdragger_new(_patcherbrowser* x, long index); // kept until the next drag; or null

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
