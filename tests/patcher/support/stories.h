// Stories of patchers, each line with all that came of it: the step that undo keeps, what the file
// of the patcher says differently, what its views were told, what was posted. Each step is undone
// and done again at once, which has to lead to the same files: it says "undone" or "redone" where
// it doesn't.
//
//     edit hide ["a"]
//       told box hidden a, patcher dirty, patcher editended
//       a.hidden: 1
//       step hide
//
// A box that comes is told by what makes it different from the one most like it that the story has
// had: "b is like a".
//
// "ask long jbox_numinlets ["@a"]" calls any function by its name, and tells what it answers: see
// Question in stories.cpp for what arguments may be.
//
// "watch a b" has all attributes of these compared from then on, also those that no file has.
//
// "paint a" tells how a box or a cord looks, "cords 0 1 0.5 0.3" has cords of this width drawn
// without outlines.
//
// "windows" gives the patcher one that says what is asked of it, and from then on a line tells what
// arrived in boxes, too.
//
// "insert patcher textfile a.txt" brings something as the browser does, and then tells the patcher
// that nobody took it.
//
// "drag a textfile a.txt" carries something over a box or the patcher, and tells what these would
// do with it, without a drop; "drop a textfile a.txt" does each of it.
//
// "menu a 2" shows the menu of a box that is played, and chooses its second item.
//
// "hosted" opens the next patchers as in a host application, with defaults ("@own") and a style
// ("@override") of their own.
//
// "logs" before the patcher has its edits logged, and each line tells what is lacking in the one
// that would come back if the program ended there: "restored b is gone". "save song.zubpat" writes
// it.
//
// "often edit hide ["a"]" does so again and again, and undoes it each time: it says when that keeps
// memory or files.
//
// The lines without a blank in front are read, those below them compared. With ZUB_STORE_ANEW in
// the environment these are written anew: read them before they are committed.
#pragma once

#include "patcher/editing/controller.h"
#include "tests/patcher/support/generator.h"
#include "tests/patcher/support/notedwindows.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/folder.h"
#include "tests/support/searched.h"

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

class StoryTest : public CordTest {
protected:
    void SetUp() override;
    void TearDown() override;

public:
    void tell(const std::string& file);

private:
    using flatrecord = std::map<std::string, std::string>; // "a.hidden" is "1"

    void act(const std::string& line);
    void call(const std::string& name, const std::vector<atom>& arguments);
    void ask(const std::string& type, const std::string& call);
    void paint(void* x, bool selected);
    void carry(void* receiver, const std::string& role, const std::vector<std::string>& names);
    void drop(void* receiver, const std::string& role, const std::vector<std::string>& names);
    void insert(const std::string& role, const std::vector<std::string>& names);
    void open_menu(_jbox* box, int chosen);
    void open(const std::string& json);
    void need_files();
    void crash();
    void describe_attributes(void* x, const std::string& only);
    void vary_attributes(void* x, const std::string& name);
    void report();
    void undo_and_redo(const flatrecord& before);
    void say(const std::string& line) { result += "  " + line + "\n"; }
    void say_told(const char* when);
    void compare(const std::string& when, const flatrecord& before, const flatrecord& now);
    void say_changes(const std::string& of, const flatrecord& before, const flatrecord& now);
    bool say_like(const std::string& when, const std::string& box, const flatrecord& now);

    flatrecord state() const;
    std::vector<atom> arguments(const std::string& json);
    void* named(const std::string& name) const; // "patcher", "a", "a.patcher", "a:0-b:1"
    jpatchercontroller* controller() const;
    undoable_command* top() const;

    _jpatcher* whole = nullptr;       // whose file is compared
    _jpatcher* p = nullptr;           // that is edited: the same, or one inside
    json_value usual;                 // what the file of an empty patcher says
    std::vector<std::string> watched; // of which all attributes are compared
    flatrecord last;
    std::map<std::string, flatrecord> known; // each box as it was last
    std::set<std::string> lacking;           // what the last crash told
    long lastserial = 0;
    bool repeats = false; // the same line: nothing is told of it
    std::string result;
    std::vector<_dictionary*> records;        // of arguments
    void *own = nullptr, *override = nullptr; // what a host hands down to its patchers
    std::unique_ptr<NotedWindows> windows;
    std::unique_ptr<TestFolder> files;
    std::unique_ptr<Searched> searched;
    long (*lookup)(symbol*, symbol*, const char**) = nullptr;
    _linklist* (*packages)(const char*, long) = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
