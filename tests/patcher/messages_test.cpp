/*
 * Sends patchers the messages that scripts and other objects use, and checks what they do to the
 * patcher, its boxes, the patchers inside it and its windows. Several of them spread through a
 * tree of patchers, so tests build one with new_subpatcher() and look at the levels above and
 * below the receiver. The fixture records log lines and what boxes are told; posted() and banged()
 * hand these records over and empty them.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/atoms.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

using PatcherMessages = PatcherTest;

// A class keeps an object for each of these messages, and marks such as "undocumented" or a label
// are attributes of that object.
TEST_F(PatcherMessages, AreMarkedAsUndocumentedButTwo) {
    zubclass* c = s_jpatcher_class;
    for (const char* name : {"imbed", "bringtofront", "gethub", "preparetofree"})
        EXPECT_EQ(object_attr_getlong(class_getmethod_object(c, gensym(name)), "undocumented"_sym),
                  1)
            << name;
    for (const char* name : {"noedit", "allowedit"})
        EXPECT_EQ(object_attr_getlong(class_getmethod_object(c, gensym(name)), "undocumented"_sym),
                  0);
    EXPECT_EQ(object_attr_getsym(class_getmethod_object(c, "editobject"_sym), "label"_sym),
              "Open"_sym);
}

TEST_F(PatcherMessages, ProtectATreeFromEdits) {
    _jpatcher* p = new_patcher();
    _jpatcher* inner = new_subpatcher(p);
    object_method(p, "noedit"_sym);
    EXPECT_TRUE(p->noedit && inner->noedit);
    // The word matters: "now" leaves the whole tree protected, "please" opens it again.
    object_method(p, "allowedit"_sym, "now"_sym);
    EXPECT_TRUE(p->noedit && inner->noedit);
    EXPECT_TRUE(new_subpatcher(p)->noedit); // takes it over
    object_method(p, "allowedit"_sym, "please"_sym);
    EXPECT_FALSE(p->noedit || inner->noedit);
}

TEST_F(PatcherMessages, PutAPatcherIntoOneBoxOnly) {
    _jpatcher* p = new_patcher();
    _jpatcher* inner = new_subpatcher(p);
    _jbox *holder = inner->box, *other = new_box(p);
    new_box(inner, R"({"id": "x"})");
    // Both records are emptied here, so that below they hold nothing but the effects of
    // jpatcher_imbed().
    banged();
    posted();
    jpatcher_imbed(inner, other);
    EXPECT_EQ(inner->box, holder);
    EXPECT_EQ(posted(), "patcher: already in a box");
    // An edited abstraction may change its box: the same call that was refused above now goes
    // through, and the boxes inside hear of it.
    inner->editedabstraction = 1;
    jpatcher_imbed(inner, other);
    EXPECT_EQ(inner->box, other);
    EXPECT_EQ(banged(), "imbed x");
    // Goes back to its first box, so the test leaves the two as it found them.
    jpatcher_imbed(inner, holder);
}

TEST_F(PatcherMessages, OpenAnAbstractionForEditing) {
    _jpatcher* p = new_patcher();
    _jpatcher* file = new_subpatcher(p);
    _jpatcher *inner = new_subpatcher(file), *other = new_subpatcher(file);
    // Setting the paths by hand makes these two pass for patchers from files of their own. They
    // are set back to 0 at the end.
    file->path = -2;
    other->path = -2;
    file->abstraction = 1;
    EXPECT_EQ(jpatcher_get_noedit(file), 1);
    // Sent to a patcher deep inside, this opens the file around it. The mark reaches "inner" but
    // stops at "other", which has a path of its own, and doesn't climb to p.
    object_method(inner, "allowmod"_sym);
    EXPECT_EQ(jpatcher_get_noedit(file), 0);
    EXPECT_TRUE(inner->editedabstraction && !other->editedabstraction && !p->editedabstraction);
    file->path = other->path = 0;
}

// Whoever closes the document around it is asked about that file. Nobody is about what messages
// store in there.
TEST_F(PatcherMessages, TellTheFileAroundABoxWhatAHandHasChanged) {
    _jpatcher* p = new_patcher();
    _jpatcher* file = new_subpatcher(p);
    _jbox* box = new_box(new_subpatcher(file));
    file->path = -2;
    // A change by message makes the file dirty but doesn't count as editing it; a change by hand
    // does. Neither goes beyond the file to p.
    object_method(box, "contentschanged"_sym);
    EXPECT_TRUE(jpatcher_getdirty(file));
    EXPECT_FALSE(file->editedabstraction);
    object_method(box, "editedbyhand"_sym);
    EXPECT_TRUE(file->editedabstraction);
    EXPECT_FALSE(p->editedabstraction || jpatcher_getdirty(p));
    file->path = 0;
}

TEST_F(PatcherMessages, MoveAndSizeBoxesByAnyName) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p, R"({"id": "x", "patching_rect": [10, 20, 100, 50]})");
    // The attribute comes first, then the two distances, then the names of the boxes. With a count
    // of 3 no box is named, so the call succeeds and moves nothing. The unknown name at the end is
    // passed over.
    atom arguments[] = {symbol_atom("patching_rect"), long_atom(5), long_atom(-5), symbol_atom("x"),
                        symbol_atom("missing")};
    EXPECT_EQ(object_method_typed(p, "moveboxes"_sym, 3, arguments, nullptr), 0);
    EXPECT_EQ(box->patching_rect.x, 10);
    object_method_typed(p, "moveboxes"_sym, 5, arguments, nullptr);
    // The same distances now change the size. In all, x goes from 10 to 15, y from 20 to 15, the
    // width from 100 to 105 and the height from 50 to 45.
    object_method_typed(p, "sizeboxes"_sym, 5, arguments, nullptr);
    _rect rect;
    jbox_get_patching_rect(box, &rect);
    EXPECT_EQ(rect.x, 15);
    EXPECT_EQ(rect.y, 15);
    EXPECT_EQ(rect.width, 105);
    EXPECT_EQ(rect.height, 45);
}

// Numbers are names, too.
TEST_F(PatcherMessages, NameIt) {
    _jpatcher* p = new_patcher();
    // Just the first word counts, a number is turned into text, and no word at all gives the empty
    // name, not null.
    const struct {
        std::vector<atom> words;
        const char* name;
    } cases[] = {
        {{symbol_atom("verse"), symbol_atom("one")}, "verse"},
        {{long_atom(2)}, "2"},
        {{}, ""},
    };
    for (const auto& c : cases) {
        object_method_typed(p, "p"_sym, (long)c.words.size(), (atom*)c.words.data(), nullptr);
        EXPECT_STREQ(p->name->name, c.name);
    }
}

// The listeners below are lambdas without captures, since they are registered as plain function
// pointers. They can leave the view they were called with only in a static.
static void* s_toldview;

// What concerns the window isn't for a box that showed the patcher before.
TEST_F(PatcherMessages, ReachTheWindowBehindABox) {
    _jpatcher* p = new_patcher();
    atom inbox[] = {object_atom(p), symbol_atom("")};
    void* const embedded = object_new_typed("nobox"_sym, "patcherview"_sym, 2, inbox);
    const auto note = [](void* view) { s_toldview = view; };
    const auto ask = [&](void* expected) {
        for (const char* name : {"fullscreen", "topmost"}) {
            atom on = long_atom(1);
            // Cleared before each message: one that reaches no view would otherwise pass thanks to
            // the message before.
            s_toldview = nullptr;
            object_method_typed(p, gensym(name), 1, &on, nullptr);
            EXPECT_EQ(s_toldview, expected) << name;
        }
    };
    const auto listen = [&](void* view) {
        object_addmethod(view, (method) + note, "fullscreen", ATYPE_LONG, 0);
        object_addmethod(view, (method) + note, "topmost", ATYPE_CANT, 0);
    };
    listen(embedded);
    ask(embedded);
    // From here on the patcher has both views, and the messages must go to the window instead of
    // the older view in the box.
    void* const window = show(p);
    listen(window);
    ask(window);
    // The rectangle follows the same rule. It goes to the window and is read back from there,
    // while the embedded view keeps its width of 0.
    jpatcher_setrect(p, 10, 20, 300, 200);
    _rect rect{};
    patcherview_get_rect(window, &rect);
    EXPECT_EQ(rect.width, 300);
    patcherview_get_rect(embedded, &rect);
    EXPECT_EQ(rect.width, 0);
    jpatcher_getrect_imp(p, &rect, 0);
    EXPECT_EQ(rect.width, 300);
}

// Writes the ids from the head of the list of boxes to its tail. The tail is the front:
// "bringtofront" moves boxes there.
static std::string order(_jpatcher* p) {
    std::string text;
    for (linklistelem* e = p->boxes->head; e; e = e->next)
        text += ((_jbox*)e->thing)->id->name;
    return text;
}

TEST_F(PatcherMessages, KeepTheOrderOfBoxesThatMoveTogether) {
    // From "ACBD", B and A move. They are named in the order B, A, yet A stays before B.
    // "bringforward" takes each one place towards the tail, giving "CADB". For "sendbackward" A is
    // at the head already and stays, while B passes C.
    const struct {
        const char* message;
        const char* order;
    } cases[] = {
        {"bringtofront", "CDAB"},
        {"sendtoback", "ABCD"},
        {"bringforward", "CADB"},
        {"sendbackward", "ABCD"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        _jpatcher* p = new_patcher();
        // A new box goes to the head of the list, so they are made in reverse.
        for (const char* json :
             {R"({"id": "D"})", R"({"id": "B"})", R"({"id": "C"})", R"({"id": "A"})"})
            new_box(p, json);
        ASSERT_EQ(order(p), "ACBD");
        atom boxes[] = {symbol_atom("B"), symbol_atom("A")};
        object_method_typed(p, gensym(c.message), 2, boxes, nullptr);
        EXPECT_EQ(order(p), c.order);
        // The level of marks that the move may use must be given up again.
        EXPECT_EQ(p->tempmark, 0);
    }
}

TEST_F(PatcherMessages, AnswerOtherObjects) {
    _jpatcher* p = new_patcher();
    _jpatcher* inner = new_subpatcher(p);
    void* found = p;
    EXPECT_EQ(object_method(inner, "getvnewobjparent"_sym, &found), p);
    EXPECT_EQ(found, p);
    // Index 0 is the patcher itself; there is no further one at 1.
    EXPECT_EQ(object_method(p, "subpatcher"_sym, 0L), p);
    EXPECT_EQ(object_method(p, "subpatcher"_sym, 1L), nullptr);
    // ".zubpat" needs seven characters and the final zero. With room for 7 the text comes back
    // empty rather than cut.
    char text[8] = "x";
    object_method(p, "extension"_sym, text, 7L);
    EXPECT_STREQ(text, "");
    object_method(p, "extension"_sym, text, 8L);
    EXPECT_STREQ(text, ".zubpat");
    object_method(p, "brgb"_sym); // called from code only with arguments; must not read beyond them
    // Whole numbers are taken as parts of 255: 255 becomes 1 and 51 becomes 0.2.
    atom red[] = {long_atom(255), long_atom(51)};
    object_method_typed(p, "brgb"_sym, 2, red, nullptr);
    EXPECT_EQ(p->lockedbgcolor.red, 1);
    EXPECT_DOUBLE_EQ(p->lockedbgcolor.green, 0.2);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
