// For tests of edits: a patcher with its controller. Steps are named by their keys.
#pragma once

#include "patcher/editing/controller.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "zub/atom.h"
#include "zub/linklist.h"

class EditingTest : public CordTest {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    std::vector<atom> boxes(const std::string& ids) const; // "a b"
    _jbox* box(const char* id) const { return jpatcher_getboxfromid(p, gensym(id)); }
    // A "testbox", 50 wide and 20 high.
    _jbox* add_box(const char* id, double x, double y) const;
    long send(const char* message, std::vector<atom> atoms) const; // to the controller
    std::string places(const std::string& ids, bool presentation = false) const; // "10,20 30,40"

    // The names of the steps, the last one first; behind a bar those that were undone.
    std::string steps() const;
    const undoable_command* top() const;
    // Undoes everything, looks, and does it again.
    template <class Look> std::string undone(Look look) const {
        long count = 0;
        while (!jpatchercontroller_undo(x))
            ++count;
        const std::string seen = look();
        while (count--)
            EXPECT_EQ(jpatchercontroller_redo(x), 0);
        return seen;
    }

    _jpatcher* p = nullptr;
    jpatchercontroller* x = nullptr;

private:
    long (*lookup)(symbol*, symbol*, const char**) = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
