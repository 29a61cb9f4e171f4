// Which patchers and files stand in windows, and opening more.
#include "files/types/filetype.h"
#include "kernel/attributes/attributetable.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/patcher.h"
#include "patcher/views/activewindow.h"
#include "patcher/views/obtrusiveerrors.h"
#include "patcher/views/openwindows.h"
#include "tests/patcher/support/patcher.h"
#include "tests/support/folder.h"
#include "tests/support/objects.h"
#include "tests/support/receiver.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/hashtab.h"
#include "zub/jpatcher.h"
#include "zub/loader.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"
#include "zub/window.h"

#include <cstddef>
#include <utility>

namespace {

// Plays a window of the class "jwind". assoc is what it shows and may be null; the other two
// matter only in the object that "zub"_sym->thing points to, which is asked for the windows in
// front.
struct window {
    object ob;
    object *assoc, *activewindow, *activenonfloatingwindow;
};

zubclass* s_window_class;
std::vector<window*> s_windows;

// Answers "iterate" from the shared list, whatever object it is called on: windows that show
// nothing are passed over, and a visitor that returns non-zero ends the walk.
void each_window(void*, method visit, void* data) {
    for (window* const each : s_windows)
        if (each->assoc && visit(each->assoc, data, each))
            return;
}

} // namespace

class OpenWindows : public PatcherTest, public TestFolder {
protected:
    void SetUp() override {
        PatcherTest::SetUp();
        start_objects();
        // The class is made once and kept, but its name is registered for each test, because
        // TearDown takes it out of the namespace again.
        if (!s_window_class) {
            s_window_class = class_new("jwind", nullptr, nullptr, sizeof(window), nullptr, 0);
            for (const auto& [name, offset] :
                 {std::pair("assoc", offsetof(window, assoc)),
                  {"activewindow", offsetof(window, activewindow)},
                  {"activenonfloatingwindow", offsetof(window, activenonfloatingwindow)}})
                class_addrow(s_window_class,
                             {.name = name, .type = "object", .offset = (long)offset});
            class_addmethod(s_window_class, (method)each_window, "iterate", ATYPE_CANT, 0);
        }
        class_register("nobox"_sym, s_window_class);
    }
    void TearDown() override {
        hashtab_chuckkey(class_namespace_fromsym("nobox"_sym), "jwind"_sym);
        // The list is emptied before the first window goes, so each_window can't meet a freed one.
        for (window* const each : std::exchange(s_windows, {}))
            object_free(each);
        if (void* const shown = std::exchange(other, nullptr))
            object_free(shown);
        PatcherTest::TearDown();
    }

    // Windows are searched in the order they are added here. A window doesn't own what it shows:
    // TearDown frees the windows and `other`, and a test frees the rest itself where it needs to.
    static window* add(void* shown) {
        auto* const x = (window*)object_alloc(s_window_class);
        x->assoc = (object*)shown;
        return s_windows.emplace_back(x);
    }

    void* other = nullptr; // what a window shows that is no patcher
};

TEST_F(OpenWindows, HearWhatIsMeantForThemThoughABoxShowsThePatcherFirst) {
    _jpatcher* const p = new_patcher();
    static std::string told;
    told.clear();
    void* views[2]; // in a box, and in a window
    for (void*& view : views) {
        atom arguments[2];
        atom_setobj(arguments, p);
        atom_setobj(arguments + 1, p);
        // The first view gets two arguments and stands in a box; the second gets one and owns its
        // window.
        view = object_new_typed("nobox"_sym, "patcherview"_sym, &view == views ? 2 : 1, arguments);
        const auto hear = +[](void* x, void*, long on) {
            told += (object_attr_getlong(x, "viewownswindow"_sym) ? "window " : "box ") +
                    std::to_string(on) + ", ";
        };
        const auto hear_typed = +[](void* x, long on) {
            told += (object_attr_getlong(x, "viewownswindow"_sym) ? "window full " : "box full ") +
                    std::to_string(on) + ", ";
        };
        // Both views could answer, so the text in `told` shows that the one in the window alone
        // was reached.
        object_addmethod(view, (method)hear, "topmost", ATYPE_CANT, 0);
        object_addmethod(view, (method)hear_typed, "fullscreen", ATYPE_LONG, 0);
    }
    object_method(p, "topmost"_sym, 1L);
    object_method(p, "fullscreen"_sym, 1L);
    EXPECT_EQ(told, "window 1, window full 1, ");
    // The rectangle of the patcher goes to the view in the window; the one in the box stays 0
    // wide.
    jpatcher_setrect(p, 1, 2, 30, 40);
    for (void* const view : views) {
        _rect rect{};
        patcherview_get_rect(view, &rect);
        EXPECT_EQ(rect.width, view == views[1] ? 30 : 0);
    }
    for (void* const view : views)
        object_free(view);
}

TEST_F(OpenWindows, AreSearchedFromTheFirstOneUntilOneFits) {
    _jpatcher *const a = new_patcher(), *const b = new_patcher(), *const c = new_patcher();
    // Neither an empty window nor one that shows something other than a patcher is handed to the
    // callback.
    add(nullptr);
    add(other = new_receiver());
    window* const first = add(show(a));
    window* const second = add(show(b));
    add(show(c));
    std::vector<std::pair<_jpatcher*, void*>> asked;
    const auto find = [&](const _jpatcher* wanted) {
        asked.clear();
        return patcher_inwindow([&](_jpatcher* x, void* in) {
            asked.emplace_back(x, in);
            return x == wanted;
        });
    };
    // The search ends at b, so c isn't asked. No patcher equals null, so the next search asks all
    // three.
    EXPECT_EQ(find(b), b);
    EXPECT_EQ(asked, (std::vector<std::pair<_jpatcher*, void*>>{{a, first}, {b, second}}));
    EXPECT_EQ(find(nullptr), nullptr);
    EXPECT_EQ(asked.size(), 3);

    // Three patchers with one name and two paths: path 0 takes the first of that name, a, while -8
    // has to match. b has this path too but is passed over while it has a box, so c is found.
    a->filename = b->filename = c->filename = "verse.zubpat"_sym;
    a->path = -7;
    b->path = c->path = -8;
    b->box = new_box(a); // shows a part of another document
    EXPECT_EQ(jpatcher_windowalreadyopen("verse.zubpat"_sym, 0), a);
    EXPECT_EQ(jpatcher_windowalreadyopen("verse.zubpat"_sym, -8), c);
    EXPECT_EQ(jpatcher_windowalreadyopen("verse.zubpat"_sym, -9), nullptr);
    EXPECT_EQ(jpatcher_windowalreadyopen("chorus.zubpat"_sym, -8), nullptr);
    b->box = nullptr;
    // Without the class no window can be reached, though s_windows still holds five. TearDown
    // removes the name a second time.
    hashtab_chuckkey(class_namespace_fromsym("nobox"_sym), "jwind"_sym);
    EXPECT_EQ(find(b), nullptr) << "where there are none";
}

TEST_F(OpenWindows, TellWhichFilesTheyShow) {
    write("verse one.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    auto* const x = (_jpatcher*)fileload("verse one.zubpat", id());
    // Of the three windows only the last counts: the first shows no patcher, the second one
    // without a file.
    add(other = new_receiver());
    add(new_patcher()); // without a file
    window* const in = add(x);
    const std::vector<shownfile> all = files_shown();
    ASSERT_EQ(all.size(), 1);
    EXPECT_EQ(all[0].path, (folder / "verse one.zubpat").string());
    EXPECT_EQ((void*)all[0].document, x);
    EXPECT_EQ(all[0].window, in);
    object_free(x);
}

// People go there to edit it.
TEST_F(OpenWindows, OfTheFileBehindAnObjectAreUnlocked) {
    write("verse.zubpat", R"({"patcher": {"fileversion": 1, "boxes": []}})");
    const auto opened = [&](const char* name) {
        patcher_openfile((object*)new_box(new_patcher()), gensym(name), id(), filetype("JSON"),
                         false);
        _jpatcher* found = nullptr;
        // Goes through the patchers to the end, so of several with this name the last one visited
        // is returned. It can't tell two of them apart; the search for `again` below leaves out
        // verse itself.
        jpatcher_each([&](_jpatcher* x) { found = x->filename == gensym(name) ? x : found; });
        return found;
    };
    posted();
    EXPECT_EQ(opened("chorus.zubpat"), nullptr);
    EXPECT_NE(posted().find("can't open \"chorus.zubpat\""), std::string::npos);
    _jpatcher* const verse = opened("verse.zubpat");
    ASSERT_TRUE(verse);
    void* const view = jpatcher_get_firstview(verse);
    ASSERT_TRUE(view);
    EXPECT_EQ(object_attr_getchar(view, "visible"_sym), 1);
    EXPECT_EQ(object_attr_getchar(view, "locked"_sym), 0);
    // A second window shows the file from the beginning; the one that is open stays as it was.
    add(view);
    object_attr_setchar(view, "locked"_sym, 1);
    opened("verse.zubpat");
    _jpatcher* again = nullptr;
    jpatcher_each([&](_jpatcher* x) {
        if (x->filename == verse->filename && x != verse)
            again = x;
    });
    ASSERT_TRUE(again);
    EXPECT_EQ(object_attr_getchar(jpatcher_get_firstview(again), "locked"_sym), 0);
    patcher_openfile((object*)new_box(new_patcher()), "verse.zubpat"_sym, id(), filetype("JSON"),
                     true);
    EXPECT_EQ(object_attr_getchar(view, "locked"_sym), 1);
    object_free(again);
    object_free(verse);
}

TEST_F(OpenWindows, AreNoLongerInFrontOnceTheyGo) {
    // None shows anything; `all` stands for the application and names the other two.
    window *const all = add(nullptr), *const front = add(nullptr), *const tools = add(nullptr);
    void* const before = std::exchange("zub"_sym->thing, all);
    all->activewindow = (object*)tools;
    all->activenonfloatingwindow = (object*)front;
    EXPECT_EQ(interface_gettopwindow(), tools);
    EXPECT_EQ(interface_gettopnonfloatingwindow(), front);
    // Only the entry that names this window is cleared: tools stays on top until it goes itself.
    jwind_checkactive(front);
    EXPECT_EQ(interface_gettopwindow(), tools);
    EXPECT_EQ(interface_gettopnonfloatingwindow(), nullptr);
    jwind_checkactive(tools);
    EXPECT_EQ(interface_gettopwindow(), nullptr);
    "zub"_sym->thing = nullptr;
    // Without an application there is no entry to clear, and the call must still return.
    jwind_checkactive(tools);
    "zub"_sym->thing = before;
}

TEST_F(OpenWindows, LeadFromALinkToTheApplicationOrThePatcher) {
    _jpatcher* const p = new_patcher();
    receiver* const application = receiver_new("app");
    void* const before = std::exchange("zub"_sym->thing, application);
    // The first two arrive, the first with its quotes resolved. The rest have no message name,
    // begin with a number, or lack "zub:" at the start.
    for (const char* const target :
         {"zub:openfile \"a b\" 5 2.5", "zub:quit", "zub:", "zub:7 seven", "http://zub:7", "zub"})
        jpatcher_obtrusiveerror_linkclicked(p, "a link", target);
    EXPECT_EQ(heard(), "app: openfile a b 5 2.5\napp: quit");
    show(p);
    notified();
    // Of these three only the first has both a patcher and a target, so one notification is heard,
    // and the application hears nothing.
    jpatcher_obtrusiveerror_linkclicked(p, nullptr, "patcher:snaptogrid_notify");
    jpatcher_obtrusiveerror_linkclicked(nullptr, nullptr, "patcher:snaptogrid_notify");
    jpatcher_obtrusiveerror_linkclicked(p, nullptr, nullptr);
    EXPECT_EQ(notified(), "patcher snaptogrid");
    EXPECT_EQ(heard(), "");
    "zub"_sym->thing = before;
    object_free(application);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
