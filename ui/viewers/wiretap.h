// Watchpoints. While messages are traced, a watchpoint records what passes one patch cord: the last
// message, their number and a history of their atoms. It can also print them. Its cord owns it.
//
// Main thread, but for recording, which happens on the thread that sends.
#pragma once

#include "zub/atom.h"
#include "zub/jpatchline.h"

#include <mutex>
#include <string>
#include <vector>

struct outlet;
struct sysqelem;
typedef struct _jpatcher _jpatcher;

enum {
    WIRETAP_WATCH = 1,
    WIRETAP_BREAK = 2, // the debugger stops
    WIRETAP_PRINT = 4,
};

// A ring of the last atoms that were recorded.
class history {
public:
    explicit history(size_t capacity) : atoms(capacity) {}

    void append(const atom& value);
    void clear() { start = count = 0; }
    size_t getCount() const { return count; }
    // The newest atoms but for the very last one, newest first: three, or as many as are asked for.
    std::vector<atom> recent(size_t wanted) const;
    std::vector<atom> all() const; // oldest first

private:
    std::vector<atom> atoms;
    size_t start = 0, count = 0;
};

// What the sending thread writes.
struct wiretap_record {
    std::mutex lock; // guards all below
    std::vector<atom> lastmessage;
    int64_t count = 0;
    history past{2048};
    bool keepshistory = true;
};

struct wiretap {
    object header;
    void* obex;
    symbol* classname; // of the sender, or the empty symbol
    _jpatcher* patcher;
    object* source;
    object* destination;
    _jpatchline* line;
    struct outlet* outlet; // null while the cord isn't connected
    object* target;        // the cord's inlet
    int64_t id;            // 1 to 1000; 0 when none was free
    int32_t flags;
    wiretap_record* record;
    sysqelem* changed; // tells who shows the watchpoint
};

extern "C" {
void wiretap_initclass();

void* wiretap_new(struct outlet* outlet, void* source, void* destination, void* target,
                  void* patcher, _jpatchline* line, long id, long flags);
// The cord goes to other ports, or with nulls to none.
void wiretap_connect(void* x, struct outlet* outlet, void* source, void* destination, void* target);
long wiretap_count();           // of all watchpoints
void wiretap_redraw();          // tracing was switched
bool wiretap_tracingiswanted(); // also while there is nothing to trace
}

const std::vector<wiretap*>& wiretaps();                              // by number
std::string wiretap_text(const std::vector<atom>& atoms, long flags); // as atom_gettext takes them

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
