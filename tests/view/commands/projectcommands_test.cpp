// Commands that a view doesn't know go to the project of its patcher, as far as that does.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/view/support/view.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

// Written by the class's handler and read after the loop; like s_project it is static because a
// lambda cast to a method pointer can capture nothing.
static std::string s_done;
static object* s_project;

using ProjectCommands = ViewTest;

TEST_F(ProjectCommands, AreAnsweredByTheProjectThatHasThem) {
    zubclass* const c = class_new("someproject", nullptr, nullptr, sizeof(object), nullptr, 0);
    class_addcommand(
        c, (method) + [](void*, symbol* name, long, atom*, atom*) { s_done += name->name; },
        (method) + [](void*, symbol*) -> long { return 1; }, nullptr, "gather");
    class_register("nobox"_sym, c);
    s_project = (object*)object_alloc(c);
    _jpatcher* const p = new_patcher();
    object_addmethod(
        p, (method) + [](void*) { return s_project; }, "getproject", ATYPE_CANT, 0);
    _patcherview* const view = show(p);
    for (const bool known : {true, false}) {
        symbol* const name = known ? "gather"_sym : "scatter"_sym;
        // Starts at -1, so a 0 for the unknown name proves that the call wrote the answer.
        long handled = -1;
        const auto enabled = (long)object_method(view, "updatecommand"_sym, name, &handled);
        EXPECT_EQ(enabled != 0, known);
        EXPECT_EQ(handled, known);
        posted();
        atom result;
        object_method_typed(view, name, 0, nullptr, &result);
        EXPECT_EQ(posted().find("doesn't understand") == std::string::npos, known);
    }
    // Both names were asked about and then sent, yet one entry stands here: asking runs no
    // command, and scatter doesn't reach the handler.
    EXPECT_EQ(s_done, "gather");
    // The patcher goes first, since its getproject method would otherwise hand out a freed
    // project.
    object_free(p);
    object_free(s_project);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
