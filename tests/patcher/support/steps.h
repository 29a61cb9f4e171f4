// For tests of edits that are undone and redone: a patcher in a view, with its controller. What
// holds for all: undo leads back to the same file, redo to the other one.
#pragma once

#include "kernel/object/symbol_literal.h"
#include "patcher/editing/controller.h"
#include "patcher/patcher.h"
#include "patcher/saving/patcherfile.h"
#include "tests/patcher/support/records.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "tests/support/objects.h"
#include "zub/atom.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

using Names = std::vector<const char*>;

class Edits : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        start_objects();
        p = new_patcher();
        view = show(p);
        x = (jpatchercontroller*)p->controller;
    }

    _jbox* box(const char* id) const { return jpatcher_getboxfromid(p, gensym(id)); }

    void make(const Names& ids) const {
        for (const char* id : ids)
            new_textbox(p, id, 10 * (id[0] - 'a'), 40 * (id[0] - 'a'));
    }

    // Calls a function of the controller with boxes.
    template <class Function, class... More>
    long call(Function function, const Names& ids, More... more) const {
        std::vector<atom> atoms;
        for (const char* id : ids)
            atoms.push_back(symbol_atom(id));
        return function(x, (long)atoms.size(), atoms.data(), more...);
    }

    // Sends the controller a message with boxes.
    void send(const char* message, const Names& ids) const {
        std::vector<atom> atoms;
        for (const char* id : ids)
            atoms.push_back(symbol_atom(id));
        object_method_typed(x, gensym(message), (long)atoms.size(), atoms.data(), nullptr);
    }

    // The file, a line for each box. Cords may come in any order.
    std::string file() const {
        _dictionary* const d = dictionary_new();
        jpatcher_appendtodictionary(p, d);
        void* patcher = nullptr;
        dictionary_getdictionary(d, "patcher"_sym, &patcher);
        std::string text;
        for (symbol* key : {"boxes"_sym, "lines"_sym, "boxgroups"_sym}) {
            std::vector<std::string> all;
            long count = 0;
            atom* atoms = nullptr;
            dictionary_getatoms((_dictionary*)patcher, key, &count, &atoms);
            for (long i = 0; i < count; ++i)
                all.push_back(::json((_dictionary*)atoms[i].value.as_obj));
            if (key == "lines"_sym)
                std::sort(all.begin(), all.end());
            for (const std::string& each : all)
                text += each + "\n";
            forget_entries((_dictionary*)patcher, {key});
        }
        text += ::json(d);
        object_free(d);
        return text;
    }

    long steps() const { return x->undo->undostack->count; }

    // Runs an edit that has to be one step, and goes back and forth. The patcher stays edited.
    void expect_one_step(const std::function<void()>& edit) {
        const std::string before = file();
        const long count = steps();
        edit();
        const std::string after = file();
        EXPECT_NE(after, before);
        EXPECT_EQ(steps(), count + 1);
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(jpatchercontroller_undo(x), 0);
            EXPECT_EQ(file(), before);
            EXPECT_EQ(jpatchercontroller_redo(x), 0);
            EXPECT_EQ(file(), after);
        }
        EXPECT_FALSE(p->newobjectslog);
    }

    _jpatcher* p = nullptr;
    void* view = nullptr;
    jpatchercontroller* x = nullptr;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
