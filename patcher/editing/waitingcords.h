// Cords whose inlet or outlet is made by a box inside a patcher. That has edits and undo of its
// own, or a file that changes: cords whose port is gone wait until it is there again.
#pragma once

#include "kernel/object/owned.h"
#include "kernel/object/watch.h"
#include "zub/symbol.h"

#include <functional>
#include <memory>
#include <vector>

struct _dictionary;
struct _jbox;
struct _jpatcher;
struct _jpatchline;
struct _linklist;
struct atom;
struct invocation;
struct jpatchercontroller;
class Arguments;

// Around the reading of a patcher from its file, which may free its box, and even the patcher
// around that. Cords stay with their ports, which may have other numbers then.
class WaitingCords {
public:
    explicit WaitingCords(_jbox* holder);
    ~WaitingCords();
    WaitingCords(const WaitingCords&) = delete;

private:
    const ObjectWatch patcher;
    symbol* const id;
    struct Before;
    const std::unique_ptr<Before> before;
};

// Undo and redo run in one patcher at a time. A cord, {"patchline": ...}, may need a port that only
// those inside can bring back, or a box that only those around can.
_jpatchline* present_cord(const jpatchercontroller* x, const atom* cord); // or null
bool has_numberedport(_jbox* box, bool outlet, long number); // missing objects have any
bool lacks_port(const jpatchercontroller* x, const atom* cord);
void let_wait(jpatchercontroller* x, const atom* cord);
// The same while the boxes at its ends give way to others, whatever files these show: for those of
// `cords` that lead to ports and that `known` didn't make at first. Both are "newlines"; the second
// or null. `cords` keeps which ones that were, as it takes the place of `known`.
void let_waitforother(jpatchercontroller* x, const invocation* cords, const invocation* known);
bool is_waiting(const jpatchercontroller* x, const atom* cord);
// In the record of a step that puts another box in the place of the port's: it doesn't make the
// cord there, but still knows it.
void keep_waiting(const atom* cord, bool waits);
bool keeps_waiting(const atom* cord);
// They remove a port of this patcher, with the cords outside that "newoutercords" would make again.
// Another step may bring the port back, and know nothing of them.
void let_waitoutside(const jpatchercontroller* x, const Arguments& cords);
// An edit removes the boxes: others that get their ids don't get these cords. The steps inside come
// back with the boxes.
void leave_tosteps(const jpatchercontroller* x, long count, const atom* boxes);
// As the cord was when its port went, which a step may not know either; or null.
Owned<_dictionary> take_waitingcord(const jpatchercontroller* x, const atom* cord);
// Whether nothing but this box is missing for one of them, or one outside that led to its port. A
// copy of it gets another id.
bool is_awaited(const jpatchercontroller* x, const symbol* box);
// Copies of all: a cord, and what is known of the boxes at its ends. Their boxes may go to another
// patcher, where the cords wait on.
std::vector<Arguments> waiting_cords(const jpatchercontroller* x);
void wait_on(jpatchercontroller* x, Arguments&& cord);
// They have run: what came may be what cords wait for, in this patcher and around it.
void make_waitingcords(const jpatchercontroller* x);
// One has come back: the document around may have been saved without. Parts that nobody edits in
// place follow their file.
void mark_edited(_jpatcher* around);
// An edit, undo or redo removes a cord, which may be waiting, and then has but a moniker: it
// doesn't come back with its port.
void forget_cord(const jpatchercontroller* x, const _jpatchline* line);
void forget_waitingcord(const jpatchercontroller* x, const atom* moniker);
// They change one that has gone with its port: it comes back as it would be then. `change` gets
// each record of it, and the messages of the step that makes the cord by that; or null.
void change_waitingcord(const jpatchercontroller* x, const atom* moniker,
                        const std::function<void(_dictionary*, const _linklist*)>& change);

// Documents keep those whose port is missing in another file, or in an object whose arguments come
// from around. It may be back when they are opened again.
std::vector<atom> awaited_cords(const _jpatcher* x); // new records
bool was_awaited(const atom* cord);                  // when it was saved
// It could not be made when its document was read. False: it never will.
bool await_port(const _jpatcher* x, const atom* cord);

// The patcher is made anew from a record, in which they wait on.
void waitingcords_keep(const _jpatcher* x, _dictionary* d);
void waitingcords_bringback(const _jpatcher* x, _dictionary* d);
void forget_waitingcords(jpatchercontroller* x);

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
