// The steps of loading and saving patchers.
#pragma once

#include "patcher/patcher.h"

struct binbuf;

extern "C" {
// --- Loading

// Stands in for a box whose class is missing, and keeps its dictionary.
_jbox* jpatcher_makejuibogus(_jpatcher* x, symbol* classname, _dictionary* box);
void jpatcher_restoredependencies(_jpatcher* x, _dictionary* d);
void jpatcher_toolbarmods_fromdictionary(_jpatcher* x, _dictionary* d);
// `conflicts` is set to 1 when a style is already known with other values.
void jpatcher_definestylesfromdictionary(_jpatcher* x, _dictionary* d, long* conflicts);
void jpatcher_checkstylename(_jpatcher* x, _jbox* box);

// Which version wrote the patcher that is being pasted.
long jpatcher_dictionary_modernui(_dictionary* d); // null: the one that is being pasted
long jpatcher_dictionary_version();
_dictionary* jpatcher_fallback_version();

// --- Saving. "marked only" writes the boxes and cords that carry the current mark.

long jpatcher_doappendboxestodictionary(_jpatcher* x, _dictionary* d, long markedonly);
long jpatcher_doappendlinestodictionary(_jpatcher* x, _dictionary* d, long markedonly);
long jpatcher_appendboxestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes);
long jpatcher_appendlinestodictionary(_jpatcher* x, _dictionary* d, long count, atom* boxes);
long jpatcher_savedependencies(_jpatcher* x, _dictionary* d);
long jpatcher_doappenddependencycachetodictionary(_jpatcher* x, _dictionary* d, long filter);
void jpatcher_boxstyles_appendtodictionary(_jpatcher* x, _dictionary* d);
long jpatcher_appendboxstyletodictionary(_jpatcher* x, symbol* name, atom* style);
void jpatcher_toolbarmods_appendtodictionary(_jpatcher* x, _dictionary* d);
long jpatcher_appendappversiontodictionary(_dictionary* d);
long jpatcher_appendclassnamespacetodictionary(_jpatcher* x, _dictionary* d);
void jpatcher_parentpatcher_changed(_jpatcher* x, void* project);
void jpatcher_unfreeze(_jpatcher* x);

// --- Replacing boxes

// `atoms` is a dictionary with one box under "boxes", and the boxes that it replaces. They hand
// their id, name, place, order and cords on.
long jpatcher_replace(_jpatcher* x, symbol* selector, long count, atom* atoms);
long jpatcher_remove(_jpatcher* x, symbol* selector, long count, atom* atoms);
_jpatchline* jpatcher_doconnectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet);
long jpatcher_connectobj(_jpatcher* x, _jbox* from, long outlet, _jbox* to, long inlet,
                         void* ignored, long color, long hidden);
}
