// The sidebar of a window: its pages, its width and its toolbars.
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "patcher/views/helpandlessons.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/view/support/view.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/SidebarComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/path.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>

namespace {

// The page that the helper puts into the sidebar. helper_clicked is a plain function and finds it
// only here, so a test sets it before a tab is clicked.
_patcherview* s_page;

// Whoever made the patcher has pages of its own.
struct helper {
    // Has to stay the first member, as the same address is used as a helper and as an object.
    object header;
    // Read by the drawer through the attribute "drawertabs". Tests overwrite the first name to
    // choose which tab comes up.
    symbol* drawertabs[2];
};

// Takes the tab "Lessons" and whichever is the drawer's default one, and shows s_page for both.
// For another tab it returns without touching handled, which leaves the click to the caller.
void helper_clicked(helper*, void* owner, symbol* tab, void** handled) {
    if (tab != "Lessons"_sym && tab != drawercontroller_defaulttab(((_patcherview*)owner)->drawer))
        return;
    object_method(owner, "opendrawerwithpatcherview"_sym, s_page);
    *handled = (void*)1;
}

// Opens windows whose patcher may be given an owner with tabs of its own. A test lends the helper
// to the patcher by setting its owner, and takes it back before it ends.
class Sidebar : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        read_interface();
        // SetUp runs for each test, but the class may be made and registered only once, so it is
        // kept in a static.
        static zubclass* const c = [] {
            zubclass* const made =
                class_new("sidebarhelper", nullptr, nullptr, sizeof(helper), nullptr, 0);
            class_addmethod(made, (method)helper_clicked, "drawertabclicked", ATYPE_CANT, 0);
            class_addattr(made, attr_offset_array_new("drawertabs", "symbol"_sym, 2, 0, nullptr,
                                                      nullptr, 0, offsetof(helper, drawertabs)));
            class_register("nobox"_sym, made);
            return made;
        }();
        owner = (helper*)object_alloc(c);
        owner->drawertabs[0] = "Lessons"_sym;
        owner->drawertabs[1] = "Notes"_sym;
    }

    // The patcher opens its own window here, and the messages this causes are handled before the
    // view is returned.
    _patcherview* open() {
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 700, 400]})");
        object_method(p, "vis"_sym);
        auto* const view = (_patcherview*)jpatcher_get_firstview(p);
        settle();
        return view;
    }
    // Much of what the sidebar does is finished by messages that come later. Sizes and pages are
    // compared after this.
    static void settle() { handle_messages(30); }
    // Sends the command as a message to the view itself, then waits until its effects are there.
    static void run(void* view, const char* command) {
        atom result;
        object_method_typed(view, gensym(command), 0, nullptr, &result);
        settle();
    }

    helper* owner;
};

} // namespace

// Closing keeps the page and the width, and opening brings back both. A full screen hides the
// sidebar for a while, and a view may have a width of its own that stays apart from the common
// one.
TEST_F(Sidebar, OpensWithItsLastWidthAndPage) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    PatcherFrameComponent& frame = *view->frame;
    const auto can = [&](const char* command) {
        return object_commandenabled(view, gensym(command)) != 0;
    };
    // Set after the window has opened, so the tabs are those of the helper from here on.
    view->patcher->owner = &owner->header;
    EXPECT_TRUE(can("sidebar"));

    s_page = show(new_patcher());
    long count = 0;
    atom* tabs = nullptr;
    // With a count of 0 and a null pointer the call allocates the atoms, which are freed below.
    object_attr_getvalueof(view->drawer, "tabs"_sym, &count, &tabs);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(atom_getsym(tabs + 1), "Notes"_sym);
    sysmem_freeptr(tabs);
    // Reaches helper_clicked, which answers with s_page.
    drawercontroller_clicked(view->drawer, "Lessons"_sym);
    ASSERT_EQ(frame.getSidebarPage(), s_page);
    frame.setSidebarWidth(310);
    // The drawer is the page and the divider beside it, so it is wider than the 310 that were set.
    // The attribute "drawerwidth" gives the 310 alone.
    EXPECT_EQ(frame.getDrawerWidth(), 310 + SidebarComponent::dividerWidth);
    run(view, "sidebar");
    EXPECT_EQ(frame.getDrawerWidth(), 0);
    EXPECT_FALSE(s_page->visible);
    run(view, "sidebar");
    EXPECT_EQ(frame.getSidebarPage(), s_page);
    EXPECT_EQ(frame.getDrawerWidth(), 310 + SidebarComponent::dividerWidth);
    EXPECT_EQ(object_attr_getlong(view->drawer, "drawerwidth"_sym), 310);

    // An audience sees it only when somebody opens it then.
    for (const bool asked : {false, true}) {
        // The first time nobody opens the sidebar on the full screen, the second time somebody
        // does. After both, the window shows the same page as before.
        frame.setFillsScreen(true);
        EXPECT_EQ(frame.getDrawerWidth(), 0);
        EXPECT_FALSE(s_page->frame->isShowing());
        if (asked)
            run(view, "sidebar");
        EXPECT_EQ(frame.getSidebarPage(), asked ? s_page : nullptr);
        frame.setFillsScreen(false);
        EXPECT_EQ(frame.getSidebarPage(), s_page);
        EXPECT_TRUE(s_page->frame->isShowing());
    }
    view->drawerwidth = 500; // this view's own, which changes nobody else's
    // While the view has a width of its own this changes nothing: 500 is read back, and when it is
    // set to 0, which means none, the 310 are there and not 350.
    object_attr_setlong(view->drawer, "drawerwidth"_sym, 350);
    EXPECT_EQ(object_attr_getlong(view->drawer, "drawerwidth"_sym), 500);
    view->drawerwidth = 0;
    EXPECT_EQ(object_attr_getlong(view->drawer, "drawerwidth"_sym), 310);
    view->patcher->owner = nullptr;
}

// Text files of old programs lend the patcher no name: it is to be saved in another form.
TEST_F(Sidebar, OpensByItselfInNewDocumentsOnly) {
    if (!runs_on_display())
        return;
    s_page = show(new_patcher());
    for (const bool isnew : {false, true}) {
        SCOPED_TRACE(isnew);
        _patcherview* const view = open();
        if (!isnew) {
            // Set before the name, so that the patcher counts as imported when "filename" arrives.
            view->patcher->importingname = 1;
            object_method(view->patcher, "filename"_sym, "old.pat", (long)path_tempfolder(), 0L);
        }
        // The name of the default tab makes sure that the page opened at the start is the
        // helper's.
        owner->drawertabs[0] = drawercontroller_defaulttab(view->drawer);
        view->patcher->owner = &owner->header;
        // The setting is a global, so its old value is put back right after the call and before
        // anything is compared.
        const auto before = std::exchange(g_newpatchershowsdrawer, int8_t(1));
        drawercontroller_openatstart(view->drawer);
        g_newpatchershowsdrawer = before;
        EXPECT_EQ(view->frame->getSidebarPage(), isnew ? s_page : nullptr);
        view->patcher->owner = nullptr;
    }
}

// The page has a toolbar of its own beside that of the window. Its items act on the page, commands
// go to whichever of the two canvases has the focus, and its closing button closes the sidebar of
// the window around it.
TEST_F(Sidebar, GivesItsPageToolbarsWhoseCommandsItGets) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    _jpatcher* const inner = new_patcher(
        R"({"toolbarid": "mappings", "noedit": 1, "title": "Mappings in Night clock"})");
    _patcherview* const page = show(inner);
    object_method(view, "opendrawerwithpatcherview"_sym, page);
    settle();
    ASSERT_NE(page->frame, nullptr);
    PatcherToolbarItemComponent* const close =
        page->frame->getToolbarItemForCommand("closesidebar"_sym);
    ASSERT_NE(close, nullptr);
    EXPECT_TRUE(close->canAct());
    // Saves a picture in each theme to look at; nothing is compared.
    for (const char* const theme : {"default", "light"}) {
        load_theme((std::string(theme) + ".zubtheme").c_str());
        save(view->frame->createComponentSnapshot(view->frame->getLocalBounds()),
             (std::string("sidebar-") + theme + ".png").c_str());
    }
    EXPECT_EQ(close->getActivePatcherview(), page);
    // The holder is shared by the window and its page. Opening the page doesn't move the commands
    // there, but the focus does.
    EXPECT_EQ(object_attr_getobj(view->holder, "commandtarget"_sym), view);
    page->canvas->grabKeyboardFocus();
    settle();
    EXPECT_EQ(object_attr_getobj(view->holder, "commandtarget"_sym), page);
    view->canvas->grabKeyboardFocus();
    settle();
    EXPECT_EQ(object_attr_getobj(view->holder, "commandtarget"_sym), view);
    close->act(false);
    settle();
    EXPECT_EQ(view->frame->getSidebarPage(), nullptr);

    // The page goes before the window, and the window before the page.
    object_method(view, "opendrawerwithpatcherview"_sym, page);
    // Freeing the patcher takes its view along, and the sidebar must close by itself.
    object_free(inner);
    settle();
    EXPECT_EQ(view->frame->getDrawerWidth(), 0);
    _patcherview* const other = show(new_patcher());
    object_method(view, "opendrawerwithpatcherview"_sym, other);
    // The other way round, the page outlives the window. It is its own root then, and no longer
    // points to the view that is gone.
    object_free(view->patcher);
    void* root = nullptr;
    object_method(other, "rootpatcherview"_sym, &root);
    EXPECT_EQ(root, other);
}

// Its maker frees a page that isn't in front.
TEST_F(Sidebar, ForgetsPagesThatAreGone) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    drawercontroller_reference(view->drawer);
    _patcherview* const page = view->frame->getSidebarPage();
    ASSERT_NE(page, nullptr);
    // Brings another page to the front, so that the reference is freed while it isn't shown.
    object_attr_setobj(view->drawer, "activeview"_sym, show(new_patcher()));
    object_free(page);
    settle();
    EXPECT_EQ(view->frame->getSidebarPage(), nullptr);
    // Asking again must make a new page and not return the one that was freed. The class of its
    // owner shows that it is a reference.
    drawercontroller_reference(view->drawer);
    ASSERT_NE(view->frame->getSidebarPage(), nullptr);
    EXPECT_EQ(object_classname(view->frame->getSidebarPage()->owner), "refbarwindow"_sym);
}

// The reference is about the patcher by its name, and the search stays with what it has found.
TEST_F(Sidebar, MakesPagesAnewOnlyForSomethingElse) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    const auto page = [view] { return view->frame->getSidebarPage(); };
    drawercontroller_reference(view->drawer);
    const _patcherview* const empty = page();
    ASSERT_NE(empty, nullptr);
    // Becomes null when the canvas is deleted. Comparing plain pointers wouldn't do, as a new page
    // could lie at the address of the old one.
    const juce::Component::SafePointer<juce::Component> there(empty->canvas);
    run(view, "closesidebar");
    drawercontroller_reference(view->drawer);
    EXPECT_EQ(page(), empty);
    // Gives the patcher another name, so the page made for the old one no longer fits and is
    // replaced.
    object_method(view->patcher, "filename"_sym, "verse.zubpat", (long)path_tempfolder(), 0L);
    drawercontroller_reference(view->drawer);
    settle();
    EXPECT_EQ(there, nullptr);
    EXPECT_NE(page(), nullptr);
    drawercontroller_search(view->drawer);
    const _patcherview* const found = page();
    ASSERT_NE(found, nullptr);
    // The search keeps its page when the sidebar closes, and with it the results.
    run(view, "closesidebar");
    drawercontroller_search(view->drawer);
    EXPECT_EQ(page(), found);
}

// A help file is opened twice with the same settings, except for the note that its sidebar was
// closed when it was saved.
TEST_F(Sidebar, OpensBesideHelpUnlessThatWasSavedWithoutIt) {
    if (!runs_on_display())
        return;
    for (const int8_t closed : {1, 0}) {
        _patcherview* const view = open();
        // A reference into the record of this patcher, so the changes count for the call below.
        auto& help = record_of<patcherhelp>(view->patcher);
        help.isfile = 1;
        help.sidebarclosed = closed;
        owner->drawertabs[0] = sidebar_tabname(REFERENCE_TAB);
        view->patcher->owner = &owner->header;
        drawercontroller_openatstart(view->drawer);
        EXPECT_EQ(view->frame->getSidebarPage() == nullptr, closed != 0);
        view->patcher->owner = nullptr;
    }
}

// A page can be in one place only. The window that asks last gets it, and the former one is
// without a page at once, though its width follows only when the messages are handled.
TEST_F(Sidebar, LeavesItsPageToTheWindowThatShowsItNow) {
    if (!runs_on_display())
        return;
    _patcherview *const former = open(), *const next = open(), *const page = show(new_patcher());
    for (_patcherview* const each : {former, next})
        object_method(each, "opendrawerwithpatcherview"_sym, page);
    EXPECT_EQ(former->frame->getSidebarPage(), nullptr);
    EXPECT_EQ(next->frame->getSidebarPage(), page);
    EXPECT_TRUE(page->visible);
    settle();
    EXPECT_EQ(former->frame->getDrawerWidth(), 0);
    EXPECT_TRUE(page->frame->isShowing());
    // Nor is it shown beside a window of its own.
    object_method(next, "setdocwindowview"_sym, show(new_patcher()));
    EXPECT_EQ(next->frame->getSidebarPage(), page);
    // This is another view of the patcher in the sidebar. It is enough that the patcher is the
    // same, while the unrelated one above left the page alone.
    object_method(next, "setdocwindowview"_sym, show(page->patcher));
    EXPECT_EQ(next->frame->getSidebarPage(), nullptr);
}

// The window grows by what the sidebar needs, so the canvas keeps its width, and closing takes
// that away again. What is saved is the size without the sidebar.
TEST_F(Sidebar, GrowsWindowsAsFarAsTheScreenGoes) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    _rect rect{};
    patcherview_get_rect(view, &rect);
    // Narrow enough to leave room on the screen for growing.
    rect.width = 300;
    patcherview_set_rect(view, &rect);
    settle();
    const int width = view->frame->getWidth(), canvas = view->canvas->getWidth();
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->canvas->getWidth(), canvas);
    _rect saved{};
    patcherview_getsaverect(view, &saved);
    EXPECT_EQ(saved.width, 300); // or it would grow each time it is opened
    const int grown = view->frame->getWidth();
    run(view, "closesidebar");
    EXPECT_EQ(view->frame->getWidth(), width);
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->frame->getWidth(), grown);
    run(view, "closesidebar");

    // Where the screen ends, to the other side.
    rect.x = 1280 - rect.width - 50;
    patcherview_set_rect(view, &rect);
    settle();
    const juce::Rectangle<int> before = view->frame->getScreenBounds();
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->canvas->getWidth(), 300);
    EXPECT_LE(view->frame->getScreenBounds().getRight(), 1280);
    patcherview_getsaverect(view, &saved);
    // The place to be saved is the one before the move, or the window would wander each time.
    EXPECT_EQ(saved.x, rect.x);
    run(view, "closesidebar");
    EXPECT_EQ(view->frame->getScreenBounds(), before);
}

// It grows again by as much as it shrank, unless somebody has sized it meanwhile.
TEST_F(Sidebar, GrowsWindowsOfAChosenWidthByNoMoreThanItsOwn) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    const auto choose_width = [&](double width) {
        _rect rect{};
        patcherview_get_rect(view, &rect);
        rect.width = width;
        patcherview_set_rect(view, &rect);
        settle();
    };
    choose_width(300);
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    const int grown = view->frame->getWidth();
    // Makes the sidebar narrower inside a window that has already grown. Closing and opening must
    // then take away and add the same amount, which leads back to the width in grown.
    view->frame->setSidebarWidth(0); // the narrowest one
    run(view, "closesidebar");
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->frame->getWidth(), grown);
    run(view, "closesidebar");
    // Two changes of the width, so that the last one is surely a new choice. What was remembered
    // from closing no longer counts, and the window grows from 300 by the narrow sidebar only.
    choose_width(500);
    choose_width(300);
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_LT(view->frame->getWidth(), grown);
    EXPECT_EQ(view->canvas->getWidth(), 300);
}

// There it grows to the other side.
TEST_F(Sidebar, GrowsWindowsByAsMuchAtTheScreensEdge) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open();
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    const int grown = view->frame->getWidth(), canvas = view->canvas->getWidth();
    run(view, "closesidebar");
    EXPECT_LT(view->frame->getWidth(), grown);
    juce::Component* const window = view->frame->getTopLevelComponent();
    // Puts the right edge of the window exactly at 1280, so there is no room left on that side.
    window->setTopLeftPosition(1280 - window->getWidth(), window->getY());
    settle();
    object_method(view, "opendrawerwithpatcherview"_sym, show(new_patcher()));
    EXPECT_EQ(view->frame->getWidth(), grown);
    EXPECT_EQ(view->canvas->getWidth(), canvas);
    EXPECT_LE(view->frame->getScreenBounds().getRight(), 1280);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
