/*
 * Turns the rows of the queue into the lines of the console and tells lists and patcher views
 * about them. Posting threads only set queue elements; the work follows in takeRows, one chunk for
 * each pass. There parts are joined to the pending line, and finished lines are listed and counted
 * by class, poster, patcher and device. A listed row is owned by the list, a pending one by the
 * store itself until it is listed. Rows that go are freed only after the lists have heard of it.
 */
#include "ui/console/poststore.h"

#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/views/obtrusiveerrors.h"
#include "ui/console/reveal.h"
#include "ui/console/zubwindow.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/qelem.h"
#include "zub/registry.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cstring>
#include <utility>

Poststore::Poststore(_zubwindow* object, Postqueue& postqueue) : queue(postqueue), owner(object) {
    // The plus makes a plain function pointer of the lambda, which can then be cast to a method.
    const auto take = (method) + [](Poststore* x) { x->takeRows(); };
    taking = qelem_new(this, take);
    tellingviews = qelem_new(
        this, (method) + [](Poststore* x) { x->tellViews(); });
    tellingofflood = qelem_new(
        this, (method) + [](Poststore* x) { x->tellOfFlood(); });
    takinglater = (sysqelem*)object_new("nobox"_sym, "sysqelem"_sym, this, take);
    // This comes last, as the queue may call back at once for rows that waited, and the callbacks
    // use the elements made above.
    queue.setReader(this);
}

Poststore::~Poststore() {
    // No callback can run once this returns, as the queue makes them under its lock. Only then may
    // the elements be freed.
    queue.setReader(nullptr);
    for (qelem* const each : {taking, tellingviews, tellingofflood})
        qelem_free(each);
    if (takinglater)
        object_free(takinglater);
    // A pending line that is listed is among the rows and is freed with them below; freeing it
    // here too would be a double delete.
    if (pending && !pending->listed)
        delete pending;
    for (Postrow* const row : rows)
        delete row;
}

// The queue elements for the main thread stand still while a traced message is paused.
void Poststore::rowsWait() {
    if (g_msg_debug_tracing.load(std::memory_order_relaxed) && takinglater) {
        sysqelem_set(takinglater);
    } else {
        qelem_set(taking);
        qelem_set(tellingviews);
    }
}

void Poststore::rowsWereDropped() {
    qelem_set(tellingofflood);
}

// The zeros live on the stack, so a listener can read them only during the call.
void Poststore::notify(symbol* message) {
    int64_t none[2] = {};
    object_notify(owner, message, none);
}

// The list may grow a tenth beyond this before it is cut. At 110000 rows nothing happens; at
// 110001 the oldest 10001 go in one sweep.
constexpr size_t most_rows = 100000; // the newest ones

// Takes one chunk. What remains gets another pass, so the main thread can do other work in
// between: 250 rows in chunks of 100 need three passes.
void Poststore::takeRows() {
    const std::vector<Postrow*> taken = queue.take(zubwindow_getdequeuechunksize());
    bool changed = false;
    for (Postrow* const row : taken) {
        if (!row->again || !row->referent || postrow_getreferent(row)) {
            changed |= assemble(row);
            continue;
        }
        // The queue counted this error when the row was added.
        if (row->kind)
            --queue.errorcount;
        delete row;
    }
    // A flood lasts until the queue has been emptied; only then can the next loss be reported.
    if (queue.isEmpty())
        queue.floodIsOver();
    else
        rowsWait();
    // Lists hear once for the whole pass, not for each row.
    if (changed)
        notify("add"_sym);
    // Many at once, as lists then look through all that stay.
    if (rows.size() > most_rows + most_rows / 10)
        remove({rows.begin(), rows.end() - (long)most_rows});
}

// Ends the line with the row's text.
void Poststore::finish(Postrow* row) {
    // The pending row stays the line, so whoever began it remains its poster even when another one
    // ends it.
    Postrow* const line = std::exchange(pending, nullptr);
    line->text += (line->text.empty() ? "" : " ") + row->text;
    delete row;
    // A line that was shown early is in the list already and has just grown there.
    if (!line->listed)
        show(line);
}

void Poststore::show(Postrow* row) {
    row->listed = true;
    rows.push_back(row);
    count(row);
}

// True when a list looks different now.
bool Poststore::assemble(Postrow* row) {
    // Copied because the row may be deleted before the flags are read for the last time.
    const uint8_t flags = row->flags;
    // Posters are compared only while they exist. Two rows without a living one both give null and
    // count as the same, so they don't end each other's line.
    const bool ends =
        flags & POSTFLAG_LINE || (flags & POSTFLAG_OTHERENDS && pending &&
                                  postrow_getreferent(pending) != postrow_getreferent(row));
    if (ends) {
        if (pending)
            finish(row);
        else
            show(row);
        return true;
    }
    bool changed = false;
    // Without LINE or PART the text is discarded, but SHOW can still list the pending line below.
    if (!(flags & POSTFLAG_PART)) {
        delete row;
    } else if (pending) {
        pending->text += (pending->text.empty() ? "" : " ") + row->text;
        delete row;
        changed = pending->listed;
    } else {
        // The row is kept but not yet listed, so lists have nothing new to draw.
        pending = row;
    }
    // The line stays pending after it is shown; later parts lengthen it in place.
    if (flags & POSTFLAG_SHOW && pending && !pending->listed) {
        show(pending);
        changed = true;
    }
    return changed;
}

// --- What rows can be chosen by

bool Poststore::ByName::operator()(const symbol* a, const symbol* b) const {
    // Orders by text instead of address, so getClasses can give the names in order without
    // sorting.
    return strcmp(a->name, b->name) < 0;
}

void Poststore::count(const Postrow* row) {
    object* const x = postrow_getreferent(row);
    if (!x)
        return;
    ++classes[row->classname];
    auto* const patcher = (object*)object_patcher(x);
    const symbol* const name = patcher ? object_attr_getsym(patcher, "name"_sym) : nullptr;
    // insert tells whether the patcher is new, so the owner attaches to it once, however many rows
    // come from there.
    if (name && *name->name && patchers.insert(patcher).second)
        object_attach_byptr_register(owner, patcher, "nobox"_sym);
    Count& posted = referents[x];
    // Another object had this address before. If it had 5 rows under serial 7 and this row has
    // serial 9, the count starts again and ends at 1.
    if (posted.serial != row->serial)
        posted = {0, row->serial};
    ++posted.rows;
    if (row->device)
        ++devices[row->device];
}

// Entries that reach zero are erased, so no choice is offered that would match no row.
template <class Table, class Key> static void subtract(Table& table, Key key) {
    const auto found = table.find(key);
    if (found != table.end() && --found->second <= 0)
        table.erase(found);
}

void Poststore::uncount(const Postrow* row) {
    object* const x = postrow_getreferent(row);
    if (!x)
        return;
    subtract(classes, row->classname);
    if (const auto found = referents.find(x); found != referents.end() && --found->second.rows <= 0)
        referents.erase(found);
    if (row->device)
        subtract(devices, row->device);
}

std::vector<symbol*> Poststore::getClasses() const {
    std::vector<symbol*> all;
    for (const auto& [name, rowcount] : classes)
        all.push_back(name);
    return all;
}

// Posters that were freed are removed first, as are those whose address now belongs to another
// object.
std::vector<object*> Poststore::getPosters() {
    std::erase_if(referents, [](const auto& each) {
        return livereference_serial(each.first) != each.second.serial;
    });
    std::vector<object*> all;
    for (const auto& [x, posted] : referents)
        all.push_back(x);
    return all;
}

// --- Rows that go. Lists still look at them while they hear of it.

void Poststore::clear() {
    if (pending && !pending->listed)
        delete pending;
    pending = nullptr;
    // Lists that look at the store while they hear of it find it empty, yet the rows that they
    // still point to exist until the end of this function.
    const std::vector<Postrow*> gone = std::exchange(rows, {});
    for (Postrow* const row : gone)
        row->listed = false;
    queue.errorcount = 0;
    lastrowcount = lasterrorcount = 0;
    object_notify(owner, "zubwindow_updated"_sym, nullptr);
    notify("clear"_sym);
    for (const Postrow* const row : gone)
        delete row;
}

void Poststore::remove(const std::vector<Postrow*>& unwanted) {
    // A set keeps this to one pass through the rows, even when thousands go at once.
    const std::unordered_set<const Postrow*> set(unwanted.begin(), unwanted.end());
    std::vector<Postrow*> gone;
    std::erase_if(rows, [&](Postrow* row) {
        if (!set.count(row))
            return false;
        row->listed = false;
        gone.push_back(row);
        return true;
    });
    for (const Postrow* const row : gone) {
        uncount(row);
        // Later parts would otherwise be written into a deleted row.
        if (row == pending)
            pending = nullptr;
    }
    // With 110001 rows told and 10001 removed, this gives 100000, the same as the list's size.
    // tellViews then stays silent until one more row arrives.
    lastrowcount -= (int64_t)gone.size(); // the next row is news all the same
    notify("clear"_sym);
    for (const Postrow* const row : gone)
        delete row;
}

// --- Telling others

void Poststore::tellViews() {
    if ((int64_t)rows.size() == lastrowcount)
        return;
    lastrowcount = (int64_t)rows.size();
    // Read once, as other threads may raise it between the comparison and the store.
    const int64_t errors = queue.errorcount;
    const bool news = std::exchange(lasterrorcount, errors) != errors;
    object_notify(owner, "zubwindow_updated"_sym, (void*)(news ? -1L : 1L));
}

void Poststore::tellOfFlood() {
    const auto [x, serial] = queue.getDroppedPoster();
    // The poster may have been freed since the flood began, and its address may belong to another
    // object.
    if (x && livereference_serial(x) == serial)
        object_error_obtrusive(
            x,
            format_tr("Too many lines (more than %ld) were posted to the Zub Console at once; "
                      "output truncated."),
            smallest_queue);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
