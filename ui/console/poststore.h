// The newest rows that a console has listed, in the order of their arrival, and what they can be
// chosen by. Lists attach themselves to the store and hear "add" and "clear"; patcher views hear
// "zubwindow_updated" with 0 after it was cleared, 1 for new rows and -1 for new errors.
//
// Main thread, but for posting.
#pragma once

#include "ui/console/postqueue.h"
#include "ui/console/postrow.h"
#include "zub/base.h"

#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct qelem;
struct sysqelem;
struct _zubwindow;

constexpr long smallest_queue = 10000, largest_queue = 10000000; // of rows that wait

class Poststore final : private Postqueue::Reader {
public:
    Poststore(_zubwindow* owner, Postqueue& queue);
    ~Poststore();

    const std::vector<Postrow*>& getRows() const { return rows; }
    int64_t getErrorCount() const { return queue.errorcount; }

    void takeRows(); // as many as one pass may
    void clear();
    void remove(const std::vector<Postrow*>& unwanted); // those that it doesn't have are skipped
    void forgetPatcher(void* patcher) { patchers.erase((object*)patcher); }

    // Of whom there were rows.
    struct ByName {
        bool operator()(const symbol* a, const symbol* b) const;
    };
    std::vector<symbol*> getClasses() const; // by name
    std::vector<object*> getPosters();       // that are still there
    std::vector<object*> getPatchers() const { return {patchers.begin(), patchers.end()}; }

    Postqueue& queue;

private:
    void rowsWait() override;
    void rowsWereDropped() override;
    void tellViews();
    void tellOfFlood();

    bool assemble(Postrow* row);
    void finish(Postrow* row);
    void show(Postrow* row);
    void count(const Postrow* row);
    void uncount(const Postrow* row);
    void notify(symbol* message);

    struct Count {
        long rows;
        uint64_t serial; // of the object when it posted
    };

    _zubwindow* const owner;
    std::vector<Postrow*> rows;
    Postrow* pending = nullptr; // the line that may still grow
    std::map<symbol*, long, ByName> classes;
    std::unordered_map<object*, Count> referents;
    std::unordered_map<object*, long> devices;
    std::unordered_set<object*> patchers; // that have a name
    int64_t lastrowcount = 0, lasterrorcount = 0;

    qelem *taking, *tellingviews, *tellingofflood;
    sysqelem* takinglater; // while messages are traced
};

struct _zubwindow {
    object header;
    void* obex;
    Postqueue* ownqueue; // null: the global one
    Poststore* store;
};

_zubwindow* zubwindow_new(bool global); // for a list of its own; freed with object_free
_zubwindow* zubwindow_instance();       // the console's; null before start-up and after the end
void zubwindow_poststring(_zubwindow* x, void* poster, long kind, long flags, const char* text);
std::string zubwindow_gettext(const std::vector<Postrow*>& rows);

// -1: too few, or more than there is memory for. The value stays then.
long zubwindow_setqueuesize(long rows);
long zubwindow_setdequeuechunksize(long rows);
long zubwindow_getqueuesize();
long zubwindow_getdequeuechunksize();

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
