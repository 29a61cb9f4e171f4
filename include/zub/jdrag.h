// What is being dragged, and what can happen when it is dropped. The program has one drag at a
// time.
//
// A source makes it with jdrag_new and hands jdrag_tostring to the framework. The object under the
// mouse hears "acceptsdrag" (drag, view) and offers actions; one of them is sent back to it at the
// drop: (drag, number of the item, view, the action's argument). Main thread.
#pragma once

#include "zub/jbox.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct _jdrag _jdrag;
struct _dictionary;

// --- Sources. Whatever is dragged has the attribute "dragrole", which says what it is, and answers
// "getname". It may go at any time.

_jdrag* jdrag_new(void); // empty
void jdrag_addsource(_jdrag* drag, void* object, void* unused);
// Texts that stand for the drag, until the next call.
const char* jdrag_tostring(_jdrag* drag);
const char* jdrag_color_tostring(symbol* label, double red, double green, double blue,
                                 double alpha);
const char* jdrag_url_tostring(const char* text); // "object:metro" stands for a class

// --- Receivers

// Whether all items have the role; with `any`, one is enough.
long jdrag_matchdragrole(_jdrag* drag, symbol* role, long any);
void* jdrag_getobject(_jdrag* drag, long index);
long jdrag_itemcount(_jdrag* drag);
// The name, until the next call; with `quote` in quotes where it needs them.
const char* jdrag_getitemstring(_jdrag* drag, long index, long quote, long escape);

// Offer an action. With several, the user chooses by the label while the Option key is held. An
// iterated one is sent once for each item.
void jdrag_add(_jdrag* drag, void* target, symbol* message, const char* label, void* argument);
void jdrag_add_iterated(_jdrag* drag, void* target, symbol* message, const char* label,
                        void* argument);
// The usual actions of an object, or of a box, that reads a dropped file with that message.
void jdrag_object_add(_jdrag* drag, void* object, symbol* message);
void jdrag_box_add(_jdrag* drag, void* box, symbol* message);

// In "dragdrop": does what the user chooses. The point is on the canvas.
void jdrag_process_drop(_jdrag* drag, void* receiver, void* view, symbol* selector, double x,
                        double y);
void jdrag_getlocation(_jdrag* drag, void* view, double* x, double* y);
void jdrag_setboxlocation(_jdrag* drag, void* box); // the next new boxes go above this one

// Make a box for an item, at the drop. Null when there is none.
_jbox* jdrag_createobject(_jdrag* drag, void* view, struct _dictionary* box, long index);
_jbox* jdrag_createnewobj(_jdrag* drag, void* view, const char* classname, const char* arguments,
                          long index);
_jbox* jdrag_createmessage(_jdrag* drag, void* view, symbol* message, long count, const atom* atoms,
                           long index);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
