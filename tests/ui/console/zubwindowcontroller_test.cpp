// The console's window and the consoles in sidebars, as they are used.
#include "kernel/object/symbol_literal.h"
#include "tests/support/folder.h"
#include "tests/ui/console/support/console.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/reveal.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "ui/console/zubwindowcontroller.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/typedmess.h"

namespace {

class ConsoleWindows : public ConsoleTest {
protected:
    void SetUp() override {
        ConsoleTest::SetUp();
        read_interface();
        console_definepreferences(); // the object that keeps them is new
    }
    static void settle() {
        handle_messages(30);
        list();
        handle_messages(30);
    }
    static _zubwindowcontroller* standalone() {
        void* const patcher = zubwindowcontroller_getstandalonepatcher();
        void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
        return view ? (_zubwindowcontroller*)object_attr_getobj(view, "owner"_sym) : nullptr;
    }
    static bool can(_zubwindowcontroller* x, const char* command) {
        long handled = 0;
        return object_method(x->patcherview, "updatecommand"_sym, gensym(command), &handled);
    }
    static void run(_zubwindowcontroller* x, const char* command) {
        atom result;
        object_method_typed(x->patcherview, gensym(command), 0, nullptr, &result);
        settle();
    }
    static std::string shown(_zubwindowcontroller* x) {
        list();
        return zubwindow_gettext(zubviewerbox_getshown(x->viewerbox));
    }
    static juce::IrregularListBox& listbox(_zubwindowcontroller* x) {
        void* found = nullptr;
        object_method(x->patcherview, "getcontainedcomponent"_sym, x->viewerbox, &found);
        return dynamic_cast<EventViewerComponent*>((juce::Component*)found)->getListBox();
    }
};

} // namespace

TEST_F(ConsoleWindows, AnswerTheirCommands) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    settle();
    _zubwindowcontroller* const x = standalone();
    ASSERT_NE(x, nullptr);
    zubwindowcontroller_showstandalone(); // the same window
    EXPECT_EQ(standalone(), x);
    EXPECT_EQ(object_attr_getchar(x->patcherview, "listwindow"_sym), 0);

    _jpatcher* const p = new_patcher(R"({"name": "verse"})");
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
    post(box, "one");
    post(nullptr, "two", 1);
    post(nullptr, "three");
    settle();
    EXPECT_FALSE(can(x, "copy"));
    EXPECT_FALSE(can(x, "reveal"));
    listbox(x).selectRow(0);
    EXPECT_TRUE(can(x, "reveal"));
    EXPECT_TRUE(can(x, "clr"));
    run(x, "selectall");
    EXPECT_EQ(listbox(x).getSelectedRows().size(), 3);
    EXPECT_FALSE(can(x, "reveal"));
    run(x, "copy");
    const sysmem_handle text = sysmem_newhandle(0);
    long length = 0;
    systemclip_gettext(&length, text);
    EXPECT_STREQ(*text, "viewbox: one\ntwo\nthree\n");
    sysmem_freehandle(text);

    run(x, "showonlyerrors");
    EXPECT_EQ(shown(x), "two\n");
    EXPECT_TRUE(preferences_getchar("zubwindow_showonlyerrors"));
    run(x, "showonlyerrors");
    listbox(x).selectRow(1);
    run(x, "cut");
    EXPECT_EQ(shown(x), "viewbox: one\nthree\n");
    listbox(x).selectRow(0);
    run(x, "reveal"); // opens the closed patcher
    EXPECT_NE(jpatcher_get_firstview(p), nullptr);
    run(x, "zubclearall");
    EXPECT_EQ(shown(x), "");

    object_attr_setchar("zub"_sym->thing, "zubatstartup"_sym, 1);
    object_method(x->patcherview, "wclose"_sym);
    settle();
    EXPECT_EQ(standalone(), nullptr);
    EXPECT_FALSE(preferences_getchar("zubatstartup"));
    zubwindow_mayshow();
    EXPECT_EQ(standalone(), nullptr);
    preferences_setchar("zubatstartup", 1);
    zubwindow_mayshow();
    ASSERT_NE(standalone(), nullptr);
    object_attr_setchar("zub"_sym->thing, "quitting"_sym, 1);
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
    EXPECT_TRUE(preferences_getchar("zubatstartup"));
    object_attr_setchar("zub"_sym->thing, "quitting"_sym, 0);
}

TEST_F(ConsoleWindows, SaveWhatTheirFiltersShow) {
    if (!runs_on_display())
        return;
    TestFolder folder;
    zubwindowcontroller_showstandalone();
    settle();
    _zubwindowcontroller* const x = standalone();
    post(nullptr, "kept");
    post(nullptr, "hidden");
    settle();
    const auto save = [&](const char* name) {
        return object_method(x->patcherview, "saveto"_sym, name, (long)folder.id(), 0L);
    };
    object_method(x, "performsearch"_sym, "kept");
    EXPECT_EQ(save("lines.txt"), nullptr);
    EXPECT_EQ(folder.read("lines.txt"), "kept\n");
    object_method(x, "performsearch"_sym, "nothing has this");
    EXPECT_EQ(save("none.txt"), nullptr);
    EXPECT_EQ(folder.read("none.txt"), "(none)");
    object_method(x, "performsearch"_sym, "");
    folder.id("taken.txt"); // a folder
    EXPECT_NE(save("taken.txt"), nullptr);
    EXPECT_NE(posted(), "");
    char extension[64] = "";
    object_method(x->patcherview, "getdefext"_sym, extension);
    EXPECT_STREQ(extension, ".txt");
    object_method(x->patcherview, "wclose"_sym);
    settle();
}

TEST_F(ConsoleWindows, LiveSideBySideWithThoseOfSidebars) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    _jpatcher* const p =
        new_patcher(R"({"rect": [100, 100, 900, 400], "name": "verse", "locked": 1})");
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    settle();
    for (const int kind : {-1, 1})
        view->frame->setConsoleNews(kind);
    EXPECT_EQ(view->frame->getConsoleNews(), -1); // errors stay marked until they are seen
    drawercontroller_clicked(view->drawer, sidebar_tabname(CONSOLE_TAB));
    settle();
    _patcherview* const page = view->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    auto* const x = (_zubwindowcontroller*)page->owner;
    ASSERT_NE(x, nullptr);
    EXPECT_EQ(x->rootpatcherview, (object*)view);

    post(box, "mine");
    post(nullptr, "other", 1);
    settle();
    EXPECT_EQ(view->frame->getConsoleNews(), 0); // they are seen already
    EXPECT_EQ(shown(x), "viewbox: mine\nother\n");
    EXPECT_EQ(shown(standalone()), shown(x));
    run(x, "sidebarpatcherzubwindow");
    EXPECT_EQ(shown(x), "viewbox: mine\n");
    EXPECT_EQ(shown(standalone()), "viewbox: mine\nother\n");
    run(x, "sidebarpatcherzubwindow");

    zubwindow_showoutput(box);
    settle();
    ASSERT_EQ(x->searchrows->size(), 1u);
    EXPECT_EQ(shown(x), "viewbox: mine\n");
    run(x, "addsearchrow");
    _rect page_rect{}, rect{};
    patcherview_get_rect(page, &page_rect);
    jbox_get_patching_rect(&x->viewerbox->box, &rect);
    EXPECT_EQ(rect.y, 60);
    EXPECT_EQ(rect.height, page_rect.height - 60);
    for (const char* const theme : {"default", "light"}) {
        load_theme((std::string(theme) + ".zubtheme").c_str());
        save(view->frame->createComponentSnapshot(view->frame->getLocalBounds()),
             (std::string("consoles-") + theme + ".png").c_str());
    }
    object_method(x, "deletesearchrow"_sym, x->searchrows->back());
    EXPECT_EQ(shown(x), "viewbox: mine\nother\n");

    // The box under the mouse is marked, in the patcher in front.
    object_method(x->viewerbox, "tinge"_sym, box);
    object_method(x->viewerbox, "tinge"_sym, nullptr);
    object_method(x->viewerbox, "tinge"_sym, box);
    object_method(view, "wclose"_sym); // with its sidebar
    settle();
    post(nullptr, "more");
    EXPECT_EQ(shown(standalone()), "viewbox: mine\nother\nmore\n");
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
}

TEST_F(ConsoleWindows, InspectFromTheSidebarWhatOtherPatchersHold) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400]})");
    _jbox* const box = new_box(new_patcher(), "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    drawercontroller_clicked(view->drawer, sidebar_tabname(CONSOLE_TAB));
    settle();
    _patcherview* const page = view->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    auto* const x = (_zubwindowcontroller*)page->owner;
    post(box, "elsewhere");
    settle();
    listbox(x).selectRow(0);
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, view->holder);
    object_attr_setobj(view->holder, "commandtarget"_sym, page);
    EXPECT_TRUE(can(x, "dialog"));
    run(x, "dialog");
    void* const shown = jpatcher_get_firstview(box->patcher);
    ASSERT_NE(shown, nullptr);
    EXPECT_EQ(object_attr_getobj(shown, "selectedboxes"_sym), &box->header);
}

TEST_F(ConsoleWindows, LeadIntoPatchersOfWhichBoxesShowAPart) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400]})");
    _jbox* const part = new_box(p, "bpatcher", R"({"embed": 1, "patching_rect": [10, 10, 50, 20],
        "patcher": {"boxes": [{"box": {"zubclass": "viewbox", "id": "far",
                                       "patching_rect": [300, 300, 50, 20]}}], "lines": []}})");
    object_method(p, "vis"_sym);
    settle();
    void* const far = jpatcher_getboxfromid((_jpatcher*)jbox_get_object(part), "far"_sym);
    ASSERT_NE(far, nullptr);
    auto* const view = (_patcherview*)object_reveal(far, 1);
    settle();
    ASSERT_NE(view, nullptr);
    EXPECT_EQ(view->box, nullptr);
    EXPECT_TRUE(patcherview_get_visible(view));
    EXPECT_EQ(object_reveal(far, 1), view);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
