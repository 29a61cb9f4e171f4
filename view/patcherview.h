// The object that shows a patcher. It owns the canvas and, as a rule, the window around it.
//
// Made as "patcherview" in "nobox" with the patcher, then nothing (a window of its own), the empty
// symbol (no holder: whoever asked embeds the canvas), an owner, "jwind" with a window to share, or
// the class of another holder with its dictionary.
#pragma once

#include "zub/jgraphics.h"
#include "zub/jpatcher.h"
#include "zub/patcherview.h"

class PatcherComponent;
class PatcherFrameComponent;

struct _patcherview {
    object header;
    void* obex;
    _jpatcher* patcher;
    object* owner;
    object* holder; // the window object; null for an embedded view
    object* topview;
    _jbox* box; // in which the view lies, and the view of the patcher around it; or null
    _patcherview* around;
    PatcherComponent* canvas;
    PatcherFrameComponent* frame; // around the canvas, or null
    t_jgraphics* graphics;        // of the paint in progress
    _rect rect;                   // of the canvas on the screen, while no holder knows better
    double zoomfactor;
    symbol* title; // instead of the patcher's; null: none
    symbol* toolbarid;
    object* drawer;      // the sidebar's controller; only of a view with a window
    int64_t drawerwidth; // 0: as the user likes it
    object* captionowner;
    object* findmaster;
    _jbox* editbox; // whose text is typed
    _rect minimumviewspan;
    int8_t locked;
    int8_t presentation;
    int8_t active;
    int8_t visible;
    int8_t ownswindow;
    int8_t listwindow;
    int8_t gridsnap;
    int8_t objectsnap;
    int8_t programsnap; // the program's switch when the view last looked
    int8_t gridvisible; // while the view is unlocked
    int8_t unlockedinteraction;
    int8_t autolockunselected;
    int8_t overridelockedcommandenable;
    int8_t enablehscroll;
    int8_t enablevscroll;
    int8_t drawercantresize;
    int8_t closing; // the boxes hear of it
    int8_t freeing;
    int32_t busy; // calls that need the view afterwards: to close, it waits for them
};

extern "C" {
void patcherview_initclass();

// A view that lies in a box, which somebody has to put there. Null when there is none, or when
// something went on the way.
_patcherview* patcherview_newinbox(_jbox* box, _patcherview* around);
void patcherview_end(_patcherview* view); // frees it, now or when whoever looks at it is done

void patcherview_set_jgraphics(void* view, t_jgraphics* g);

long patcherview_isboxselected(void* view, void* box);
long jbox_is_selected_in_view(_jbox* box, void* view); // 0 in a locked view
void patcherview_addboxestoselection(void* view, long count, atom* atoms);
void patcherview_addlinestoselection(void* view, long count, atom* atoms);
void patcherview_deselectall(void* view);

// The one that has the window: of tabs, of pages of the sidebar and of views in boxes, too.
_patcherview* patcherview_getrootview(_patcherview* view);

void patcherview_setcontainedcomponent(void* view, void* box, void* component);
void patcherview_refreshtoolbars(void* view);   // makes them anew
void patcherview_invalidatetoolbar(void* view); // their items may have another state
void patcherview_gettoolbaritemscreenboundsandbar(void* view, symbol* command, _rect* rect,
                                                  long* bar);
void patcherview_seteventcontextparam(void* view, void* devicewindow);
void patcherview_tabmenu(void* view, symbol* name, void* menu, void** list);
void patcherview_tabmenu_result(void* view, symbol* name, void* menu, long item);
void patcherview_listtransforms(void* view);
void patcherview_transform_object(void* view);
void patcherview_listboxtransform(void* view);

// Of the canvas on the screen, as a window that opens there shows it: without the sidebar.
void patcherview_getsaverect(void* view, _rect* rect);
// Writes which toolbars slide out into the patcher.
void patcherview_update_jpatcher_toolbars_unpinned_last_save_attr(void* view);
void* patcherview_getmixerpatcherowner(void* view); // or null
// Why its patcher stays locked was an answer to the user of a window that closes.
void patcherview_endlocknote(_jpatcher* patcher);

// Handler and enabler of commands that only show a state.
void patcherview_donothing_enabler(void* x);
long patcherview_always_enable(void* x);
void patcherview_get_zoomtable(void* view, long* count, const long** percents);
}

// Of the patchers that boxes show in this view.
void make_containedviews(_patcherview* x);
void show_containedviews(_patcherview* x, bool visible);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
