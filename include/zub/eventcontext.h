// What started the work that a thread is doing: contexts nest per thread. A user gesture marks a
// continuous action of the user and calls its subscribers when it ends.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

enum {
    EVENTCONTEXT_UNKNOWN = 0,
    EVENTCONTEXT_STARTUP = 1,
    EVENTCONTEXT_UI = 2,
    EVENTCONTEXT_QUEUE = 3,
    EVENTCONTEXT_SCHEDULER = 4,
    EVENTCONTEXT_SYSQUEUE = 5,
    EVENTCONTEXT_AUDIO = 6,
    EVENTCONTEXT_MIDI = 7,
    EVENTCONTEXT_LOADING = 8,
    EVENTCONTEXT_PATCHER = 10, // boxes are made from a dictionary
};

enum {
    EVENTVARIANT_NONE = 0,
    EVENTVARIANT_COMMAND = 256,
    EVENTVARIANT_MOUSE = 512,
    EVENTVARIANT_KEYBOARD = 768,
    EVENTVARIANT_ENTERTEXT = 769,
    EVENTVARIANT_PAINT = 770,
    EVENTVARIANT_WINDOW = 771,
    EVENTVARIANT_CONSTRUCTION = 1024,
    EVENTVARIANT_LOADBANG = 1025,
    EVENTVARIANT_ZUBTILDE = 1026,
    EVENTVARIANT_KDEV = 1027,
};

typedef struct eventcontext {
    uint64_t eventclass;
    uint64_t variant;
    void* data;
    void* object;
    uint64_t serial; // one higher for every context of the process
    struct eventcontext* previous;
    int32_t inuse;
} eventcontext;

void eventcontext_startup(void);
eventcontext* eventcontext_new(uint64_t eventclass, uint64_t variant, void* data, void* object);
eventcontext* eventcontext_begin(uint64_t eventclass, uint64_t variant, void* data, void* object);
void eventcontext_end(void);
eventcontext* eventcontext_get(void);                  // null outside all contexts
eventcontext* eventcontext_set(eventcontext* context); // returns the one before
void eventcontext_purge(void* object);                 // when the object is freed
uint64_t eventcontext_lastserial(void);                // of all threads
// 1 while this thread opens a document, up to the end of its "loadbang": what an object is told
// then belongs to the document already, and is no change of it.
long eventcontext_isloading(void);

// For whoever opens a menu or a dialog, which handle events until they close: the object may be
// freed meanwhile. Main thread.
//
//     eventcontext_watch(x);
//     int item = jpopupmenu_popup_nearbox(menu, x, view, 0);
//     if (!eventcontext_unwatch())
//         return; // x is gone
void eventcontext_watch(void* object);
long eventcontext_unwatch(void); // 1 while the object is still there. Each watch needs its unwatch

enum { USERGESTURE_MOUSE = 1 }; // a mouse press on a box

typedef struct usergesture usergesture;

typedef struct usergesture_subscriber {
    void (*callback)(void* data);
    void* data;
} usergesture_subscriber;

usergesture* usergesture_begin(uint64_t kind);
void usergesture_end(void);
usergesture* usergesture_get(void);
usergesture* usergesture_set(usergesture* gesture); // returns the one before
long usergesture_isopen(uint64_t kind);
// 1 when added, 0 when it was there already.
long usergesture_add_subscriber_unique(usergesture* gesture, const usergesture_subscriber* pair);
long usergesture_add_rondo_undo_subscriber(void (*callback)(void* data), void* data);

void eventreporter_init(void);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
