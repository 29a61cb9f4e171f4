// What the built-in objects ask of windows, of the console and of the keyboard. The neutral answers
// in pending.cpp are weak: they serve while a subsystem is missing, and in programs without
// windows.
#pragma once

#include "zub/base.h"

struct _dictionary;

extern "C" {

// Bubbles with a short text at an object's box.
void* popup_new();
void popup_show(void* popup, void* x, const char* text); // any thread
void popup_free(void* popup);

void zubwindowcontroller_showstandalone(); // the console in a window of its own
void zubwindow_showoutput(void* x);        // only this object's lines, in its patcher's console

// The dictionary of that name, for dictobj_release, or null.
_dictionary* dictobj_findregistered_retain(symbol* name);
long dictobj_release(_dictionary* d);
}
