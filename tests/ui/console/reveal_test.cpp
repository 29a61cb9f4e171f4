// How lines of the console and the inspector lead to objects: which view is taken, and what it is
// told.
#include "ui/console/reveal.h"

#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/console/support/console.h"
#include "ui/console/postrow.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"
#include "zub/zubstring.h"

#include <functional>
#include <utility>

namespace {

// Static, because the methods below are called through the object system with fixed arguments and
// have nowhere else to write.
std::string s_told;
_jbox* s_maker;          // of a patcher
_patcherview* s_opened; // by it

// Puts a space before each id, so two boxes give " one two" and none gives an empty text that can
// follow any word.
std::string boxes(long count, const atom* atoms) {
    std::string text;
    for (long i = 0; i < count; ++i)
        text += std::string(" ") + ((_jbox*)atom_getobj(atoms + i))->id->name;
    return text;
}

// Writes down what a view is asked to mark. Text, scroll and bubble are told when they are set, so
// their absence shows in the transcript, too.
void* hear_tinge(_patcherview* view, long count, atom* atoms, const atom* text, long scroll,
                 long bubble) {
    s_told += "    " + std::string(view->patcher->name->name) + " marks" + boxes(count, atoms) +
              (text ? " '" + std::string(string_getptr((_string*)atom_getobj(text))) + "'" : "") +
              (scroll ? ", scrolls there" : "") + (bubble ? ", says so" : "") + "\n";
    return nullptr;
}

void hear_inspector(_patcherview* view, symbol*, long count, atom* atoms) {
    s_told += "    " + std::string(view->patcher->name->name) + " inspects" + boxes(count, atoms) +
              "\n";
}

void hear_vis(_patcherview* view) {
    s_told += "    " + std::string(view->patcher->name->name) + " appears\n";
}

using Revealing = ConsoleTest;

} // namespace

TEST_F(Revealing, TellsAViewWhatToMark) {
    _jpatcher* const near = new_patcher(R"({"name": "near"})");
    _jpatcher* const far = new_patcher(R"({"name": "far"})");
    std::vector<void*> objects;
    for (const char* const id : {"one", "two"})
        objects.push_back(
            new_box(near, "viewbox", (R"({"id": ")" + std::string(id) + R"("})").c_str()));
    void* const hidden = new_box(far, "viewbox", R"({"id": "three"})");
    // Gives this one view the methods above and returns it, so that it can wrap show(). ATYPE_CANT
    // passes the arguments as they are and they must match the function's; ATYPE_GIMME passes a
    // symbol, a count and atoms.
    const auto listen = [](_patcherview* view) {
        object_addmethod(view, (method)hear_tinge, "tinge", ATYPE_CANT, 0);
        object_addmethod(view, (method)hear_inspector, "inspector", ATYPE_GIMME, 0);
        object_addmethod(view, (method)hear_vis, "vis", ATYPE_CANT, 0);
        return view;
    };
    _patcherview* const view = listen(show(near));
    _string* const words = string_new("what it said");
    atom text;
    atom_setobj(&text, words);
    post(objects[1], "a line");
    list();
    const Postrow* const row = store().getRows().back();
    void* one = objects[0];
    void* other = hidden;

    std::string all;
    // Tells one step: what the views heard while it ran, then which boxes are selected in the view
    // of near and whether that is still locked.
    const auto tell = [&](const char* what, const std::function<void()>& act) {
        s_told.clear();
        act();
        long count = 0;
        atom* selected = nullptr;
        object_attr_getvalueof(view, "selectedboxes"_sym, &count, &selected);
        all += std::string(what) + "\n" + s_told + "    selected" + boxes(count, selected) +
               (view->locked ? ", locked" : "") + "\n";
        sysmem_freeptr(selected);
    };
    // Locked to begin with, so that an act that unlocks the view shows by the missing ", locked".
    patcherview_set_locked(view, 1);
    tell("one", [&] { object_show(1, &one, nullptr); });
    tell("two, with a text", [&] { object_show(2, objects.data(), &text); });
    tell("none", [&] { object_show(0, objects.data(), &text); });
    // The count says one but there is no array, the reverse of the step before.
    tell("nothing", [&] { object_show(1, nullptr, &text); });
    tell("if it is seen", [&] { object_show_ifvisible(2, objects.data(), nullptr); });
    // The patcher of this box has no view until later in the test.
    tell("one that isn't", [&] { object_show_ifvisible(1, &other, nullptr); });
    tell("the line", [&] { postrow_reveal(row); });
    tell("two are inspected", [&] { object_inspect(2, objects.data()); });
    tell("none is", [&] { object_inspect(0, objects.data()); });
    tell("selected", [&] { object_select(&one); });
    patcherview_set_locked(view, 1);
    tell("the line is selected", [&] { postrow_select(row); });
    // The row stays, but its poster has gone, and revealing or selecting it must cope with that.
    object_free(objects[1]);
    tell("it has gone", [&] {
        postrow_reveal(row);
        postrow_select(row);
    });

    // Whoever made the patcher may open another view of it.
    s_maker = new_box(new_patcher(), "viewbox", "{}");
    s_opened = listen(show(far));
    object_addmethod(
        near, (method) + [](void*) { return (void*)s_maker; }, "getassoc", ATYPE_CANT, 0);
    // The maker has no "openassoc" yet, so the view that is already there is taken.
    tell("by its maker, who has no opinion", [&] { EXPECT_EQ(object_reveal(one, 1), view); });
    // From here on the maker answers with the view of far, but is followed just when the second
    // argument is 1.
    object_addmethod(
        s_maker,
        (method) + [](void*, _jpatcher* patcher) {
            s_told += "    the maker opens " + std::string(patcher->name->name) + "\n";
            return (void*)s_opened;
        },
        "openassoc", ATYPE_CANT, 0);
    tell("who opens another view", [&] { EXPECT_EQ(object_reveal(one, 1), s_opened); });
    tell("but not when none is to open", [&] { EXPECT_EQ(object_reveal(one, 0), view); });
    object_free(words);
    expect_stored("tests/ui/console/reveals.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
