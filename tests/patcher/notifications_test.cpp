/*
 * Checks how changes in a patcher reach its views, its listeners and the boxes around it. Most
 * tests open views with show, cause a change and compare the text from notified, which returns
 * what was noted since the last call and empties it; a call whose result is dropped clears earlier
 * notes. Notices sent on the main thread arrive at once, those from other threads wait for the
 * scheduler queue, and redraws wait for a redraw pass. Several tests free a view, a box or the
 * patcher in between, since pending work must not touch what is gone.
 */
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/views/eachview.h"
#include "tests/patcher/support/notedwindows.h"
#include "tests/patcher/support/patcher.h"
#include "tests/patcher/support/unsaved.h"
#include "tests/support/atoms.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/commonsyms.h"
#include "zub/hashtab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <string>
#include <thread>
#include <utility>
#include <vector>

using Notifications = PatcherTest;

TEST_F(Notifications, ReachAllViewsBeforeTheCallReturns) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p, R"({"id": "x"})");
    void *one = show(p), *two = show(p);
    // Opening the views may have left notes, which would otherwise mix with those expected below.
    notified();
    jpatcher_boxnotify(p, box, "hidden"_sym);
    jpatcher_patchernotify(p, "vis"_sym);
    // Both views hear the first notice before either hears the second.
    EXPECT_EQ(notified(), "box hidden x\nbox hidden x\npatcher vis\npatcher vis");
    object_free(one);
    object_free(two);
}

TEST_F(Notifications, PassOverViewsThatWentMeanwhile) {
    _jpatcher* p = new_patcher();
    std::vector<void*> views;
    for (int i = 0; i < 12; ++i)
        views.push_back(show(p));
    std::vector<long> told;
    // The index is noted before anything is freed. View 1 frees 2 and 9, which have not had their
    // turn, and view 10 frees the patcher itself, so 11 is not told either. The freed pointers
    // stay in views, where they are just compared.
    each_view(p, [&](void* view) {
        told.push_back(std::find(views.begin(), views.end(), view) - views.begin());
        if (view == views[1]) {
            object_free(views[2]);
            object_free(views[9]);
        }
        if (view == views[10])
            object_free(p);
    });
    EXPECT_EQ(told, (std::vector<long>{0, 1, 3, 4, 5, 6, 7, 8, 10}));
}

TEST_F(Notifications, FromOtherThreadsComeLaterInOrder) {
    _jpatcher* p = new_patcher();
    _jbox *x = new_box(p, R"({"id": "x"})"), *y = new_box(p, R"({"id": "y"})");
    void* view = show(p);
    notified();
    // Six notices go out and four arrive: the second redraw of x merges with the first, and the
    // color of y goes with its box. The two colors of x both stay, so merging applies to redraws
    // and not to every repeated notice.
    elsewhere([&] {
        jpatcher_boxnotify(p, x, "redraw"_sym);
        jpatcher_boxnotify(p, y, "color"_sym);
        jpatcher_boxnotify(p, x, "redraw"_sym); // once is enough
        jpatcher_boxnotify(p, x, "color"_sym);
        jpatcher_boxnotify(p, x, "color"_sym);
        jpatcher_patchernotify(p, "title"_sym);
    });
    EXPECT_EQ(notified(), "");
    object_free(y); // takes its notice along
    // Drops whatever freeing y noted by itself.
    notified();
    pass_time(1);
    sched_dequeue();
    EXPECT_EQ(notified(), "box redraw x\nbox color x\nbox color x\npatcher title");
    object_free(view);
}

TEST_F(Notifications, KeepTheNamesOfBoxesCurrent) {
    _jpatcher* p = new_patcher();
    _jbox* box = new_box(p);
    void* named = nullptr;
    // Writes the field directly, without jbox_setname, so that it is left to the notice to enter
    // the name in the table.
    box->varname = "osc"_sym;
    jpatcher_boxnotify(p, box, "varname_set"_sym);
    // A lookup returns 0 when the key is found and something else when it is not.
    EXPECT_EQ(hashtab_lookup(p->scriptingnames, "osc"_sym, &named), 0);
    EXPECT_EQ(named, box);
    object_free(box);
    EXPECT_NE(hashtab_lookup(p->scriptingnames, "osc"_sym, &named), 0);
}

TEST_F(Notifications, OfRedrawsAreLeftByAnyThread) {
    _jpatcher* p = new_patcher();
    _jbox* x = new_box(p);
    void* view = show(p);
    // Marks the box on one thread while the main thread works off the marks, alternating both
    // kinds of redraw so that their levels change under the passes.
    std::thread player([x] {
        for (int i = 0; i < 20000; ++i)
            i % 2 ? jbox_redraw(x) : jbox_redrawcontents(x);
    });
    for (int i = 0; i < 2000; ++i)
        jpatcher_redrawpendingnow(p);
    player.join();
    // After the join no new marks can come, so one last pass must leave nothing pending. A level
    // still set here would be a mark that got lost between the threads.
    jpatcher_redrawpendingnow(p);
    EXPECT_EQ(x->redrawlevel, 0);
    notified();
    object_free(view);
}

TEST_F(Notifications, OfRedrawsAreSpooledWhileNobodyLooks) {
    _jpatcher* p = new_patcher();
    _jbox *x = new_box(p, R"({"id": "x"})"), *y = new_box(p, R"({"id": "y"})");
    jbox_redraw(x);
    jbox_redrawcontents(y);
    // Without a view there is nobody to tell, so the pass must leave the marks in place. They are
    // delivered by the first pass after a view has opened, and just once.
    jpatcher_redrawqfn(p);
    EXPECT_EQ(x->redrawlevel, 2);
    void* view = show(p);
    notified();
    jpatcher_redrawqfn(p);
    EXPECT_EQ(notified(), "box redraw x\nbox redrawcontents y");
    jpatcher_redrawqfn(p);
    EXPECT_EQ(notified(), "");

    std::vector<_jbox*> many; // more than are remembered one by one
    for (int i = 0; i < 100; ++i)
        jbox_redraw(many.emplace_back(new_box(p)));
    // Freed while its redraw is pending, so the next pass must not reach for it.
    object_free(many.back());
    notified();
    jpatcher_redrawqfn(p);
    // Leaves out the last element, which points to the freed box and must not be read.
    EXPECT_EQ(std::count_if(many.begin(), many.end() - 1, [](auto* b) { return b->redrawlevel; }),
              0);
    object_free(view);
}

TEST_F(Notifications, ForgetListenersThatAreFreed) {
    _jpatcher* p = new_patcher();
    void *a = new_receiver(), *b = new_receiver();
    // The same listener may be entered more than once. Removing takes out one entry, from 4 to 3,
    // whereas freeing a takes out both that remain and leaves b.
    for (void* listener : {a, a, a, b})
        jpatcher_addboxlistener(p, listener);
    jpatcher_removeboxlistener(p, a);
    EXPECT_EQ(linklist_getsize(p->boxlisteners), 3);
    object_free(a);
    ASSERT_TRUE(p->boxlisteners);
    EXPECT_EQ(linklist_getsize(p->boxlisteners), 1);
    jpatcher_removeboxlistener(p, b);
    // The list itself goes with its last listener.
    EXPECT_EQ(p->boxlisteners, nullptr);
    object_free(b);
}

TEST_F(Notifications, ReloadAnAbstractionUnlessItHasEdits) {
    _jpatcher* p = new_patcher();
    _jpatcher *inner = new_subpatcher(p), *second = new_subpatcher(p);
    // Static because the method below is a plain function pointer and cannot capture. It is set to
    // zero separately, as a static keeps its value if the test is repeated.
    static int updates;
    updates = 0;
    for (const _jpatcher* each : {inner, second})
        object_addmethod(
            each->box,
            (method) + [](void*, void*, void*) -> void* {
                ++updates;
                return nullptr;
            },
            "pupdate", ATYPE_CANT, 0);
    jpatcher_filechanged(inner);
    EXPECT_EQ(updates, 1);
    // With edits in it, inner is not reloaded when its file changes, so the count stays at 1.
    edit(inner);
    jpatcher_filechanged(inner);
    EXPECT_EQ(updates, 1);
    inner->filename = second->filename = "verse.zubpat"_sym;
    object_method(p, "classupdate"_sym, "chorus.zubpat"_sym);
    EXPECT_EQ(updates, 1);
    // Goes by file name and reaches both patchers, from 1 to 3, although inner was edited. The
    // other name before it matched neither.
    object_method(p, "classupdate"_sym, "verse.zubpat"_sym);
    EXPECT_EQ(updates, 3);
}

// Of the others, those that show the patcher in the other way and can be edited.
TEST_F(Notifications, LetViewsMarkWhatIsSelectedInAnother) {
    const NotedWindows windows;
    _jpatcher* const p = new_patcher();
    atom boxes[] = {object_atom(new_box(p, R"({"id": "a"})")),
                    object_atom(new_box(p, R"({"id": "b"})"))};
    // Static so that the method below, which cannot capture, can look up a view's number.
    static std::vector<void*> views;
    views.clear();
    for (int i = 0; i < 5; ++i) {
        views.push_back(show(p));
        NotedWindows::frame(views.back());
        object_addmethod(
            views.back(),
            (method) + [](void* view, long count, atom*, void*, void*, void*, long kept) -> void* {
                // Numbers count from 1 by place in views, which keeps its entries even when a view
                // is freed.
                note("tinge of " + std::to_string(count) + (kept ? " kept" : "") + " in view " +
                     std::to_string(std::ranges::find(views, view) - views.begin() + 1));
                return view;
            },
            "tinge", ATYPE_CANT, 0);
    }
    // The selection is made in views[0], which is unlocked and not in presentation. Of the others,
    // index 3 shows the patcher in the same way and index 2 is locked, so indices 1 and 4 remain,
    // noted as views 2 and 5.
    for (const int other : {1, 2, 4})
        object_attr_setchar(views[other], "presentation"_sym, 1);
    for (const int locked : {2, 3})
        object_attr_setchar(views[locked], "locked"_sym, 1);
    for (const int open : {0, 1, 4})
        object_attr_setchar(views[open], "locked"_sym, 0);
    object_attr_setvalueof(views[0], "selectedboxes"_sym, 2, boxes);
    const auto tell = [&](const char* message) {
        notified();
        jpatcher_notify(p, nullptr, gensym(message), views[0],
                        object_attr_get(views[0], "selectedboxes"_sym));
        return notified();
    };
    const std::string marks = "tinge of 2 in view 2\ntinge of 2 in view 5";
    EXPECT_EQ(tell("attr_modified"), marks);
    // A drag holds back the marks, however often the selection changes, and its end sends them
    // once for the final state.
    EXPECT_EQ(tell("startdrag"), "");
    EXPECT_EQ(tell("attr_modified"), "") << "until the drag ends";
    EXPECT_EQ(tell("enddrag"), marks);
    // While boxes are moved the marks are to stay, which the last argument says, until
    // endmoveboxes fades them. A second end finds nothing left to fade.
    EXPECT_EQ(tell("startmoveboxes"), "tinge of 2 kept in view 2\ntinge of 2 kept in view 5");
    EXPECT_EQ(tell("endmoveboxes"), "view fadetinge in view 2\nview fadetinge in view 5");
    EXPECT_EQ(tell("endmoveboxes"), "");
    EXPECT_EQ(tell("else"), "");
    tell("startmoveboxes");
    // A view that was marked goes before the move ends, so just the other one is faded. It is
    // noted as 4 and not 5, because this number counts the views still there.
    object_free(views[1]);
    EXPECT_EQ(tell("endmoveboxes"), "view fadetinge in view 4") << "one has gone";
    // With nothing selected there is nothing to mark.
    object_attr_setvalueof(views[0], "selectedboxes"_sym, 0, nullptr);
    EXPECT_EQ(tell("attr_modified"), "");
}

// Such as objects that wait for a box of a name.
TEST_F(Notifications, TellWhoeverListensOfNamesThatComeAndGo) {
    // Shared with the class's method, which cannot capture, and cleared for repeated runs.
    static std::string s_told;
    s_told.clear();
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("namelistener", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
        class_addmethod(
            made,
            (method) +
                [](void*, symbol*, symbol* message, void*, symbol* name) {
                    // Other notices from the patcher are left out, so that the expected texts hold
                    // nothing but names that come and go.
                    if (std::string(message->name).starts_with("varname"))
                        s_told +=
                            std::string(message->name) + " " + (name ? name->name : "none") + ", ";
                },
            "notify", ATYPE_CANT, 0);
        return made;
    }();
    _jpatcher* const p = new_patcher();
    void* const listener = object_alloc(c);
    // Attaches to the patcher and not to a box, so the listener hears of names before any box has
    // them.
    object_attach_byptr_register(listener, p, "nobox"_sym);
    const auto told = [] {
        // Work that is run may queue more work in either queue, so one pass would not be enough.
        for (int i = 0; i < 3; ++i) { // what is deferred waits for others
            sched_dequeue();
            sysqelem_dequeue();
        }
        return std::exchange(s_told, "");
    };
    _jbox* const box = new_box(p, R"({"varname": "verse"})");
    EXPECT_EQ(told(), "varname_set verse, ");
    // The old name is taken back before the new one is announced, and clearing the name announces
    // no new one.
    object_attr_setsym(box, "varname"_sym, "chorus"_sym);
    EXPECT_EQ(told(), "varname_unset verse, varname_set chorus, ");
    object_attr_setsym(box, "varname"_sym, ps_);
    EXPECT_EQ(told(), "varname_unset chorus, ");
    object_attr_setsym(box, "varname"_sym, "end"_sym);
    told();
    // The name is reported as gone even though its box was freed and not renamed.
    object_free(box);
    EXPECT_EQ(told(), "varname_unset end, ");
    object_free(p);
    object_free(listener);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
