// What boxes held last, while their patcher comes back after a crash: it begins as its file says,
// and then its edits are done again. Controls that these tell of don't play as it begins. Each does
// once, with its last value, when all around it is there. Others play in their turn, so that what a
// "loadbang" starts runs on.
//
// Main thread.
#pragma once

#include "kernel/object/owned.h"
#include "zub/jpatcher.h"

#include <set>
#include <string>
#include <unordered_set>
#include <utility>
#include <vector>

struct _dictionary;

class LastStates {
public:
    // Of a document and those inside it, for which `record` names the logs. Until it is freed.
    explicit LastStates(_dictionary* record);
    ~LastStates();
    LastStates(const LastStates&) = delete;

    static LastStates* current(); // or null

    // A control that is about to play as its patcher begins: whether it shall wait.
    bool holdsBack(_jpatcher* x, _jbox* box);
    void tells(const _jpatcher* x, symbol* box); // a log has told of its contents

    // Before a patcher begins that has its last edits already. With the record of the whole patcher
    // from its log, if that has one: of all boxes but those that got their value as it began. Else
    // only of those of which the log has told.
    void keep(_jpatcher* document, _dictionary* whole);
    // Once it has begun: a "loadbang" may have changed them.
    void putBack();

    void play(_jpatcher* document); // which may be null

private:
    using Name = std::pair<symbol*, symbol*>; // the ids of the patcher and of the box

    struct Kept {
        Name name;
        Owned<_dictionary> boxes;
    };
    bool isTold(_jpatcher* x, const _jbox* box) const;
    std::vector<Name> inOrder(); // those that wait, which don't any more

    LastStates* const before;
    std::unordered_set<std::string> words; // in the logs
    std::vector<Name> waiting;
    std::set<Name> told;  // these have a last value
    std::set<Name> known; // these, too, but play as others do
    std::vector<Kept> kept;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
