/*
 * Makes the rows of the console and knows which posters still exist. A poster is entered in a
 * table with a serial that is never given twice, and its row keeps that serial. When the object is
 * freed its entry goes, so a later object at the same address gets another serial and isn't
 * mistaken for the first. Showing or selecting a poster starts with this comparison.
 */
#include "ui/console/postrow.h"

#include "kernel/messaging/post.h"
#include "kernel/object/obex.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/saving/recovery.h"
#include "ui/console/reveal.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/clock.h"
#include "zub/object.h"
#include "zub/zubstring.h"

#include <atomic>
#include <cstring>
#include <mutex>
#include <unordered_map>

// --- Who posted and is still there

namespace {

// Threads that post for different objects seldom wait for each other.
struct Shard {
    std::mutex lock; // guards the table
    std::unordered_map<const void*, uint64_t> serials;
};

// The address picks the table: 4160 / 64 is 65, and 65 % 64 gives shard 1. An object has to land
// in the same shard each time, or its entry wouldn't be found.
Shard& shard_of(const void* x) {
    static auto* const shards = new Shard[64]; // plug-ins post until the process has ended
    return shards[(uintptr_t)x / 64 % 64];
}

uint64_t find_serial(void* x) {
    Shard& shard = shard_of(x);
    std::lock_guard hold(shard.lock);
    const auto found = shard.serials.find(x);
    return found == shard.serials.end() ? 0 : found->second;
}

// Gives the serial that x has, or a new one. Counting begins at 1, which leaves 0 to mean that
// there is no entry.
uint64_t enter(void* x) {
    static std::atomic<uint64_t> last;
    if (const uint64_t known = find_serial(x))
        return known;
    // This runs without the shard's lock, so nothing called here can block other posters of that
    // shard.
    if (object_isnogood(x) || object_obex_needsconsolepurge_set(x, 1))
        return 0;
    Shard& shard = shard_of(x);
    std::lock_guard hold(shard.lock);
    // Another thread may have entered x since the look above. Then emplace changes nothing, and
    // both threads get the same serial.
    const auto [place, made] = shard.serials.emplace(x, 0);
    if (made)
        place->second = ++last;
    return place->second;
}

} // namespace

uint64_t livereference_serial(void* x) {
    return x ? find_serial(x) : 0;
}

void* zubwindow_getlivereference(void* x, long add) {
    return x && (add ? enter(x) : find_serial(x)) ? x : nullptr;
}

// Rows keep their pointer to x, but from now on postrow_getreferent gives null for them.
void zubwindow_clearlivereference(void* x) {
    Shard& shard = shard_of(x);
    std::lock_guard hold(shard.lock);
    shard.serials.erase(x);
}

void object_consolepurge(void* x) {
    zubwindow_clearlivereference(x);
}

// --- Rows

static object* device_around(void* x) {
    void* const patcher = object_isnogood(x) ? nullptr : object_patcher(x);
    void* device = nullptr;
    if (patcher)
        object_obex_lookup(patcher, "##plugdevice##"_sym, &device);
    return (object*)device;
}

// Some say their own name, which stands before the line anyway.
static std::string without_name(const std::string& text, const symbol* name) {
    const size_t length = strlen(name->name);
    // For the name "metro", "metro: bad" becomes "bad", while "metro:bad" stays whole. The test of
    // the start comes first, as compare throws when the text is shorter than the name.
    const bool named = length && text.starts_with(name->name) && !text.compare(length, 2, ": ");
    return named ? text.substr(length + 2) : text;
}

Postrow* postrow_new(void* x, long kind, long flags, const std::string& text, int64_t badge) {
    // The braces set all fields to zero, so loop is null and listed false until the queue and the
    // store set them.
    auto* const row = new Postrow{};
    row->refname = postrow_refname(x);
    row->text = without_name(text, row->refname);
    row->serial = x ? enter(x) : 0;
    // A referent is kept only with a serial, so a row never points to a poster that can't be
    // checked later.
    row->referent = row->serial ? (object*)x : nullptr;
    row->device = x ? device_around(x) : nullptr;
    // The name is read now because the device may be gone when the row is drawn.
    symbol* const name = row->device ? object_attr_getsym(row->device, "name"_sym) : nullptr;
    row->devicename = name ? name : ps_;
    row->classname = row->referent ? object_classname(x) : nullptr;
    row->badge = badge;
    row->kind = (int8_t)kind;
    row->flags = (uint8_t)flags;
    row->again = rescue_bringsback();
    clock_getftime(&row->time);
    return row;
}

// Nothing holds the object: the answer is good only as long as it can't be freed meanwhile.
object* postrow_getreferent(const Postrow* row) {
    return row->referent && find_serial(row->referent) == row->serial ? row->referent : nullptr;
}

void postrow_reveal(const Postrow* row) {
    void* x = postrow_getreferent(row);
    if (!x)
        return;
    // The string belongs to this function, which frees it once the call has returned.
    _string* const text = string_new(row->text.c_str());
    atom argument;
    atom_setobj(&argument, text);
    object_show(1, &x, &argument);
    object_free(text);
}

void postrow_select(const Postrow* row) {
    if (void* x = postrow_getreferent(row))
        object_select(&x);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
