// Outlets: the sending ends of patch cords. A message goes to the connected objects one after the
// other, the newest connection first, on the thread that sends.
//
// Any thread may send. Outlets are made, connected and freed on the main thread. A receiver may
// break any connection and free any object, the sender included.
//
// A send returns 1 when the message went out, even to nobody, and 0 when it was dropped: the outlet
// is null or disabled, or the thread ran out of stack.
#pragma once

#include "zub/base.h"

#ifdef __cplusplus
extern "C" {
#endif

struct dll;
struct inlet;

enum {
    OUTLET_DISABLED = 0x10,
    OUTLET_CACHE_CUT = 0x20, // the last message had more atoms than the cache keeps
};

typedef struct outlet {
    tinyobject header;
    struct dll* connections;
    object* owner;
    symbol* type;            // null: untyped
    struct inlet* chained;   // the inlet whose receiver this outlet is
    struct outlet* next;     // of the same owner
    symbol* cached_selector; // the last message, while messages are cached
    atom cached_atom;        // its only atom
    int64_t cached_count;
    atom* cached_atoms; // a block for two atoms or more
    void* probe;        // told "setdata" after every cached message
    uint64_t message_count;
    uint8_t flags;
} outlet;

// Make an outlet in front of the owner's others: objects make their outlets from right to left.
outlet* outlet_new(void* owner, const char* type); // null: untyped
outlet* bangout(void* owner);
outlet* intout(void* owner);
outlet* floatout(void* owner);
outlet* listout(void* owner);
outlet* c_outlet_new(void* owner, symbol* type);
outlet* outlet_append(void* owner, void* ignored, symbol* type);
outlet* outlet_insert_after(void* owner, void* ignored, symbol* type, void* previous);
void outlet_delete(void* x);
void outlet_free(outlet* x);
void c_outlet(void); // installs the class

long outlet_add(void* x, void* target); // 0: connected, 1: refused
long outlet_canadd(void* x, void* target);
void outlet_rm(void* x, void* target);
void outlet_notify(void* x); // its connections changed: tells whoever wants to know

long outlet_bang(void* x);
long outlet_int(void* x, long value);
long outlet_float(void* x, double value);
long outlet_list(void* x, symbol* selector, short argc, atom* argv);
long outlet_anything(void* x, symbol* selector, short argc, atom* argv);
long outlet_anything_exact(void* x, symbol* selector, short argc, atom* argv);
long outlet_atoms(void* x, short argc, atom* argv);
void outlet_msg(void* x, const char* class_name, symbol* selector, void* a, void* b);

// For objects that go on after sending, as a receiver may free them:
//
//     outlet_send sends;
//     outlet_sends_begin(&sends, x->right);
//     outlet_int(x->right, 1);
//     if (sends.from)
//         outlet_int(x->left, 2);
//     outlet_sends_end(&sends);
typedef struct outlet_send {
    outlet* from; // null once it was freed, as it is with its owner
    struct outlet_send* outer;
} outlet_send;

void outlet_sends_begin(outlet_send* sends, outlet* x);
void outlet_sends_end(outlet_send* sends); // on the same thread, in any case

long outlet_count(void* x);
outlet* outlet_nth(void* x, long n);
void* outlet_get(outlet* x); // target of the first connection
long outlet_getorder(outlet* x, void* target);
long outlet_connected(outlet* x, void* target);
long outlet_hasmultipleconnections(outlet* x);
void outlet_enable(outlet* x, short enable);
long outlet_addmonitor(void* x, void* monitor, void* target, symbol* key, long flags);
void outlet_removemonitor(void* x, void* target, symbol* key, long flags);

// The stack guard.
long object_patcher_outletsdisabled(void* x);
void object_patcher_disableoutlets(void* x);
void* object_top_patcher(void* x);
void* object_top_patcher_with_fallback(void* x);
void outlet_thread_destroy(void); // the calling thread ends
void nomess(void* receiver, symbol* selector);

// What every send has to look at, in one word, so that it sees at once that nothing is on.
typedef union outlet_switches {
    struct {
        char cache;             // keep the last message of every outlet
        int8_t tracing;         // the message debugger records
        int32_t insideoverflow; // threads and patchers that ran out of stack, changed atomically
    } on;
    int64_t any;
} outlet_switches;

extern outlet_switches g_outlet_switches;
#define g_outlet_cache g_outlet_switches.on.cache

// The last message of every outlet, kept while `g_outlet_cache` is on.
enum { OUTLET_CACHE_CAPACITY = 10 };
void outlet_cache_init(void);
void outlet_cache(outlet* x, symbol* selector, long argc, atom* argv);

// Copies the message into the caller's array, or into a new one (sysmem_freeptr) when `*argc` or
// `*argv` is zero. Returns nonzero when the message had more atoms than were kept.
long outlet_cache_getdata(outlet* x, symbol** selector, long* argc, atom** argv, uint64_t* counter);
void outlet_cache_clear(outlet* x);

// Replaces the outlet's probe, or removes it when it is `only`. Returns when no "setdata" to the
// old one is running on another thread.
void outlet_cache_setprobe(outlet* x, void* probe);
void outlet_cache_clearprobe(outlet* x, void* only);

// Send a message into the objects connected to `x` while their outlets are wired to the connections
// of `grab` and the outlets after it.
void substmess(void* receiver, outlet* stop, outlet* grab, symbol* selector, short argc,
               atom* argv);
long outlet_substmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv);
long outlet_fanmess(outlet* x, outlet* grab, symbol* selector, short argc, atom* argv);

#ifdef __cplusplus
}
#endif

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
