// Stands for the view of a patcher, and writes down what panels that float over it ask of it.
//
//     std::string told;
//     FakeView view("first", patcher, told);
//     object_method(panel, "show"_sym, view.object);   // told: "first addclickscreen"
#pragma once

#include "kernel/object/messagerow.h"
#include "kernel/object/symbol_literal.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"

#include <cstddef>
#include <string>
#include <utility>

class FakeView {
public:
    FakeView(std::string itsname, void* patcher, std::string& told) : name(std::move(itsname)) {
        view = (View*)object_alloc(class_of());
        view->patcher = (::object*)patcher;
        view->owner = this;
        log = &told;
    }
    ~FakeView() { close(); }
    FakeView(const FakeView&) = delete;

    void close() { // whoever follows it hears of it
        if (view)
            object_free(std::exchange(view, nullptr));
    }
    void* object() const { return view; }

    const std::string name;

private:
    struct View {
        ::object header;
        void* obex;
        ::object* patcher;
        FakeView* owner;
    };
    template <const char* message> static void hear(View* x) {
        *x->owner->log += x->owner->name + " " + message + "\n";
    }
    static void give_root(View* x, void** root) { *root = x; }

    static constexpr char adds[] = "addclickscreen", removes[] = "removeclickscreen",
                          updates[] = "commandupdate";

    static zubclass* class_of() {
        static zubclass* const made = [] {
            zubclass* const c =
                class_new("fakeview", nullptr, nullptr, sizeof(View), nullptr, ATYPE_CANT, 0);
            class_obexoffset_set(c, offsetof(View, obex));
            class_addmessages(c, {{"rootpatcherview", (method)give_root},
                                  {adds, (method)hear<adds>},
                                  {removes, (method)hear<removes>},
                                  {updates, (method)hear<updates>}});
            class_addattr(c, attr_offset_new("patcher", "object"_sym, 0, nullptr, nullptr,
                                             offsetof(View, patcher)));
            return c;
        }();
        return made;
    }

    View* view;
    std::string* log;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
