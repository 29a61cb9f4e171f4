// Errors and notices in the bar of a patcher's window.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/views/obtrusiveerrors.h"
#include "tests/patcher/support/textbox.h"
#include "tests/support/atoms.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/notice.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/typedmess.h"

#include <string>
#include <utility>
#include <vector>

namespace {

// Both methods of the listener append here and SetUp empties it. Each entry ends in a space, so "7
// " is exactly one dismissal.
std::string s_heard;

// Hears who dismisses its errors, and which links were clicked.
void* new_listener() {
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("errorlistener", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        // What was given as the error's param comes back as a number: (void*)7 is written as "7 ".
        class_addmethod(
            made, (method) + [](void*, long param) { s_heard += std::to_string(param) + " "; },
            "errordismissed", ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) + [](void*, symbol*, long count,
                          atom* atoms) { s_heard += "opens " + describe(count, atoms) + " "; },
            "open", ATYPE_GIMME, 0);
        class_register("nobox"_sym, made);
        return made;
    }();
    return object_alloc(c);
}

// The patcher p is shown before a test begins, since errors of a patcher without a view go to the
// console and leave nothing for shown() to list.
class ObtrusiveErrors : public CordTest {
protected:
    void SetUp() override {
        CordTest::SetUp();
        s_heard.clear();
        p = new_patcher();
        object_addmethod(
            show(p), (method) + [](void* view, void** frame) -> void* { return *frame = view; },
            "getframecomponent_nosearch", ATYPE_CANT, 0);
        notified();
    }
    // All in their order, and whether views were told since the last call.
    std::string shown() {
        // Reading notified() also empties it, so it is read once for each call. A second call
        // without a change in between gives the same lines without "told".
        std::string all = notified().find("obtrusiveerror") == std::string::npos ? "" : "told\n";
        const auto word = [](const char* text) { return std::string(" ") + (text ? text : "-"); };
        void *object = nullptr, *owner = nullptr, *param = nullptr;
        const char *text = nullptr, *link = nullptr, *target = nullptr;
        symbol* id = nullptr;
        for (long i = 0; !jpatcher_get_obtrusiveerror(p, i, &object, &text, &owner, &param, &link,
                                                      &target, &id);
             ++i)
            all += std::string(text) + (object ? ", of a box" : "") + (owner ? ", owned" : "") +
                   ", " + std::to_string((long)param) + word(link) + word(target) +
                   word(id ? id->name : nullptr) + "\n";
        return all;
    }
    void send(const char* message, std::vector<atom> atoms) const {
        object_method_typed(p, gensym(message), (long)atoms.size(), atoms.data(), nullptr);
    }

    _jpatcher* p = nullptr;
};

} // namespace

TEST_F(ObtrusiveErrors, StandOnceBehindTheWarningsUntilTheyAreDismissed) {
    void* const owner = new_listener();
    _jbox* const box = new_box(p);
    shown();
    jpatcher_notice(p, nullptr, "first");
    jpatcher_error_obtrusive_owner(p, box, "second", owner, (void*)7, "a link", "zub:open",
                                   "id"_sym);
    jpatcher_notice(p, box, "third");
    EXPECT_EQ(shown(), "told\nfirst, 0 - - -\n"
                       "second, of a box, owned, 7 a link zub:open id\n"
                       "third, of a box, 0 - - -\n");
    // The same text for the same object is already there: no second line, and views aren't told.
    jpatcher_notice(p, nullptr, "first");
    EXPECT_EQ(shown(), "first, 0 - - -\n"
                       "second, of a box, owned, 7 a link zub:open id\n"
                       "third, of a box, 0 - - -\n");
    // Warnings go in front of the notices and errors that came before them, but keep their own
    // order among themselves.
    jpatcher_warning(p, nullptr, "careful");
    jpatcher_warning(p, nullptr, "careful, too");
    EXPECT_EQ(shown(), "told\ncareful, 0 - - -\n"
                       "careful, too, 0 - - -\n"
                       "first, 0 - - -\n"
                       "second, of a box, owned, 7 a link zub:open id\n"
                       "third, of a box, 0 - - -\n");

    // Both start with a value, so the nulls afterwards show that an index out of range clears what
    // it was asked for.
    const char* text = "none";
    void* object = box;
    EXPECT_NE(jpatcher_get_obtrusiveerror(p, 9, &object, &text, nullptr, nullptr, nullptr, nullptr,
                                          nullptr),
              0);
    EXPECT_TRUE(!text && !object);
    // Warnings count too: 0 and 1 are the careful ones, 2 is "first" and 3 is "second", whose
    // owner hears its 7.
    jpatcher_clear_obtrusiveerror(p, 3);
    EXPECT_EQ(s_heard, "7 ");
    jpatcher_withdraw(new_subpatcher(p), "careful"); // of a patcher around
    // Only the whole text matches, so "careful, too" stays.
    jpatcher_withdraw(p, "careful, not");
    EXPECT_EQ(shown(), "told\ncareful, too, 0 - - -\n"
                       "first, 0 - - -\n"
                       "third, of a box, 0 - - -\n");
    // The entry outlives its box and merely loses the object.
    object_free(box);
    EXPECT_EQ(shown(), "told\ncareful, too, 0 - - -\n"
                       "first, 0 - - -\n"
                       "third, 0 - - -\n");
    jpatcher_clearall_obtrusiveerrors(p);
    EXPECT_EQ(shown(), "told\n");
    EXPECT_EQ(p->obtrusiveerrors, nullptr);
    object_free(owner);
    EXPECT_EQ(posted(), "");
}

TEST_F(ObtrusiveErrors, GoToTheConsoleWhereNobodyLooks) {
    _jpatcher* const unseen = new_patcher();
    _jbox* const box = new_box(unseen);
    jpatcher_notice(unseen, box, "one");
    jpatcher_notice(unseen, nullptr, "two");
    object_error_obtrusive(box, "%d %s", 3, "words");
    // A null text is dropped: the console has three lines, not four.
    jpatcher_notice(unseen, box, nullptr);
    EXPECT_EQ(posted(), "one\ntwo\n3 words");
    EXPECT_EQ(shown(), "");
}

TEST_F(ObtrusiveErrors, ComeFromMessagesAndLeadSomewhere) {
    send("error", {symbol_atom("some words"), long_atom(5)});
    send("errorwithlink", {symbol_atom("a text"), symbol_atom("its link")});
    // A single atom is taken as the link, which shown() prints in the place of the target, and
    // leaves the text empty. Without atoms nothing is added.
    send("errorwithlink", {symbol_atom("alone")});
    send("errorwithlink", {});
    EXPECT_EQ(shown(), "told\nsome words 5, 0 - - -\n"
                       "a text, 0 - its link -\n"
                       ", 0 - alone -\n");

    // Links that begin with "zub:" go to the object behind this symbol, so the listener takes the
    // application's place until the last line puts it back.
    void* const application = std::exchange("zub"_sym->thing, new_listener());
    EXPECT_EQ(jpatcher_getdirty(p), 0);
    // Only "zub:open 5 \"two words\"" gets through, its quoted part as one atom. The others have
    // no message name, start with a number, or carry another prefix or none.
    for (const char* const target :
         {"patcher-dirty", "zub", "zub:", "zub:open 5 \"two words\"", "other:open 6", "zub:7 open"})
        jpatcher_obtrusiveerror_linkclicked(p, "a link", target);
    jpatcher_obtrusiveerror_linkclicked(p, "a link", nullptr);
    EXPECT_EQ(s_heard, "opens l5 stwo words ");
    EXPECT_EQ(jpatcher_getdirty(p), 0);
    // After "patcher:" the message goes to the patcher itself.
    jpatcher_obtrusiveerror_linkclicked(p, "a link", "patcher:dirty");
    EXPECT_EQ(jpatcher_getdirty(p), 1);
    object_free(std::exchange("zub"_sym->thing, application));
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
