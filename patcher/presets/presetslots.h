// What the slots of a preset box hold: messages that bring the state of other objects back.
//
// Slots change on the main thread. Any thread may recall one meanwhile: it holds the content that
// was there when it began.
#pragma once

#include "zub/jpatcher.h"

#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <vector>

struct _dictionary;

constexpr long most_slots = 2048;

// An object with stored messages. It may go, and come back under the id of its box.
struct presettarget {
    std::atomic<void*> object{nullptr};
    symbol* id = nullptr;     // null: it can't be found again
    symbol* holder = nullptr; // the box of the subpatcher that it was packed into last
    bool known = false;       // it has been in the patcher since the preset was made
};

struct presetmessage {
    presettarget* target;
    symbol* classname;
    symbol* selector;
    uint32_t first, count; // its arguments, among the values
};

struct presetcontent {
    std::vector<presetmessage> messages;
    std::vector<atom> values;
    std::vector<atom> legacy; // lines that name objects by numbers, from an old file
};
using presetslot = std::shared_ptr<const presetcontent>; // null: nothing is stored

class PresetSlots {
public:
    // `owner` hears when stored objects go.
    PresetSlots(_jpatcher* patcher, void* owner)
        : patcher(patcher), owner(owner), number(++s_made) {}

    presetslot get(long n) const; // from 1, as everywhere
    void set(long n, presetslot content);
    void clear(long n); // -1: all
    long count() const { return (long)slots.size(); }
    bool any() const;

    // Adds a line: object, class, message, arguments. Others are left out.
    void add(presetcontent& content, long count, const atom* line);
    // The same with the id of the object's box instead of it, for as many lines as there are.
    // False when all those boxes stayed in the patcher that this one was copied from.
    bool addSaved(presetcontent& content, long count, const atom* lines);
    // What was stored of boxes that are packed into a subpatcher by now, and may come out again.
    // False when there are none.
    bool addPacked(presetcontent& content, const presetcontent& before) const;
    void pack(symbol* holder, const std::set<symbol*>& ids); // these boxes go into that one
    // Files name the objects of the patcher, which has to be complete: finds them.
    void convert();

    // Sends the messages, until `owner` is gone: false.
    bool recall(const presetslot& content);
    void forget(void* object);
    void detach(); // from all objects

    // [length, id, class, message, arguments...], for files.
    static std::vector<atom> describe(const presetcontent& content);

    // In the record of a slot, for as long as its box stays: files don't know controls in other
    // patchers.
    void append(_dictionary* record, presetslot content) const;
    presetslot in(_dictionary* record) const; // or null

private:
    presettarget* targetOf(void* object);
    presettarget* targetNamed(symbol* id);
    void* find(const presettarget& target) const;
    void keep(presettarget& target, void* object);

    static inline long s_made;

    _jpatcher* const patcher;
    void* const owner;
    const long number;       // no other one has it
    mutable std::mutex lock; // guards the next one
    std::vector<presetslot> slots;
    std::unordered_map<void*, presettarget*> objects; // main thread
    std::deque<presettarget> targets;                 // close together: all are met at each recall
    std::unordered_map<symbol*, presettarget*> named;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
