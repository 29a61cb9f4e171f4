/*
 * Opens patcher windows and checks the tabs that they show for subpatchers with "showontab" set:
 * their order, which view is in front, and where commands, keys and menus go. The fixture keeps
 * the patcher and the view of its window, and the tabs are reached through that view's frame. A
 * test changes something by a message, an attribute, the mouse or a direct call, lets pending
 * messages run, and then reads the tabs again. Each test returns at once where there is no
 * display.
 */
#include "app/zubobject.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/functions.h"
#include "patcher/views/activewindow.h"
#include "patcher/windowcalls.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/ui/support/clicks.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "ui/menus/interfacefile.h"
#include "ui/menus/popupmenu.h"
#include "ui/windows/ZubTopLevelWindow.h"
#include "ui/windows/jwind.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/linklist.h"
#include "zub/loader.h"
#include "zub/menu.h"
#include "zub/nametab.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/path.h"
#include "zub/popupmenu.h"
#include "zub/qelem.h"
#include "zub/typedmess.h"

namespace {

// A patcher with two others on its tabs, of which "b" stands first.
const char* const tabbed = R"({"rect": [100, 100, 600, 400], "boxes": [
    {"box": {"zubclass": "newobj", "id": "a", "text": "p a", "patching_rect": [200, 20, 50, 22],
        "patcher": {"showontab": 1, "title": "a", "boxes": [
            {"box": {"zubclass": "newobj", "text": "p far", "patching_rect": [900, 900, 50, 22],
                     "patcher": {}}}]}}},
    {"box": {"zubclass": "newobj", "id": "b", "text": "p b", "patching_rect": [20, 20, 50, 22],
        "patcher": {"showontab": 1, "title": "b"}}},
    {"box": {"zubclass": "newobj", "id": "to", "text": "thispatcher"}}]})";

// Both pointers stay null until open() has run. A test that gets its window in another way has to
// set the view itself before it uses tabs() or button().
class Tabs : public ViewTest {
protected:
    // May be called again in the same test: host and view then mean the new window, and the
    // earlier one is no longer reached through them.
    void open(const char* json = tabbed) {
        host = new_patcher(json);
        object_method(host, "vis"_sym);
        view = (_patcherview*)jpatcher_get_firstview(host);
        settle();
    }
    // Tabs are listed again only while messages are handled, so this stands between a change and
    // the checks that read its result.
    static void settle() { handle_messages(30); }
    // In the menu of the tab that is called "?".
    static void offerPages() {
        // The "seealso" command has no fixed entries: its owner is asked for them by "listseealso"
        // and is told the chosen one by "seealso". Tests therefore add these two methods to a
        // view.
        jmenu_init();
        _dictionary* const menus = parse(R"({
            "commands": [{"message": "seealso", "label": "See Also", "target": "owner",
                          "enumtarget": "owner", "enummsg": "listseealso", "flags": 512},
                         {"message": "aheader", "label": "Others", "flags": 512}],
            "menus": [{"id": "tab_actionmenu", "label": "Tab",
                       "commands": ["seealso", "-", "aheader"]}]})");
        jmenu_interface_fromdictionary(menus);
        // The dictionary belongs to this function and is needed only while the menus are read from
        // it.
        object_free(menus);
    }
    // The frame has no tabs at all once only the window's own patcher is left, and getTabs() is
    // then null. Call this only while there are tabs, and don't keep the reference over a change
    // that may remove them.
    PatcherTabbedComponent& tabs() const { return *view->frame->getTabs(); }
    juce::TabBarButton& button(int index) const {
        return *tabs().getTabbedButtonBar().getTabButton(index);
    }
    // The object in a "p" box is the subpatcher itself, so the box's id leads to the patcher that
    // a tab shows.
    _jpatcher* inside(const char* id) const {
        return (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(host, gensym(id)));
    }

    _jpatcher* host = nullptr;
    _patcherview* view = nullptr;
};

} // namespace

// The place of a subpatcher's box decides where its tab stands, so moving the box is how a test
// reorders the tabs.
static void move_to(_jbox* box, double x, double y) {
    const _pt place{x, y};
    jbox_set_patching_position(box, &place);
}

// Tab 0 is the window's own patcher, and the others follow by the place of their boxes, not by
// their order in the file: "b" at x 20 gets index 1, and "a" at x 200 gets index 2, although "a"
// is listed first.
TEST_F(Tabs, ShowSubpatchersInTheWindow) {
    if (!runs_on_display())
        return;
    open();
    ASSERT_NE(view->frame->getTabs(), nullptr);
    ASSERT_EQ(tabs().getNumTabs(), 3);
    EXPECT_EQ(tabs().getPatcherviewForTab(0), view); // and no second one
    EXPECT_EQ(tabs().getPatcherviewForTab(1)->patcher, inside("b"));
    EXPECT_EQ(tabs().getPatcherviewForTab(2)->patcher, inside("a"));
    EXPECT_EQ(tabs().getCurrentTabIndex(), 0);
    EXPECT_EQ(view->canvas->getBounds().getHeight(), view->frame->getHeight() - 26);

    _patcherview* const second = tabs().getPatcherviewForTab(2);
    EXPECT_EQ(patcherview_showtab(second), 0);
    EXPECT_TRUE(second->visible && second->canvas->isShowing());
    EXPECT_FALSE(view->canvas->isShowing());
    // Commands sent to the window have to reach the patcher in front, so the holder's target must
    // follow the tab.
    EXPECT_EQ(object_attr_getobj(view->holder, "commandtarget"_sym), second);
    // The window's own view is asked for the one in front, and the one in front for the window's
    // own. Both answers come back through the pointer that is passed along.
    void* front = nullptr;
    object_method(view, "currenttabpatcherview"_sym, &front);
    EXPECT_EQ(front, second);
    object_method(second, "rootpatcherview"_sym, &front);
    EXPECT_EQ(front, view);
    void* frame = nullptr;
    object_method(second, "getframecomponent"_sym, &frame);
    // The answer is an untyped pointer, so the frame is cast to its component base first. In a
    // class with several bases the two addresses could differ.
    EXPECT_EQ(frame, (juce::Component*)view->frame);
}

// The message goes to the "thispatcher" box, as it would from within a patch, and takes either a
// title or an index.
TEST_F(Tabs, ComeToTheFrontWhenAMessageNamesThem) {
    if (!runs_on_display())
        return;
    open();
    void* const messenger = jbox_get_object(jpatcher_getboxfromid(host, "to"_sym));
    // The unknown name comes last: tab 0 is in front by then and has to stay there.
    const std::pair<atom, int> cases[] = {
        {symbol_atom("a"), 2}, {long_atom(1), 1}, {long_atom(0), 0}, {symbol_atom("none"), 0}};
    for (auto [name, index] : cases) {
        object_method_typed(messenger, "setactivetab"_sym, 1, &name, nullptr);
        settle();
        EXPECT_EQ(tabs().getCurrentTabIndex(), index);
    }
}

// One help file may explain several objects.
TEST_F(Tabs, ComeToTheFrontForTheObjectThatTheyExplain) {
    if (!runs_on_display())
        return;
    const TestFolder files;
    files.write("letters.zubhelp", R"({"patcher": )" + std::string(tabbed) + "}");
    // The default path is shared by the whole program, so it is kept here and put back at the end.
    const t_pathid before = path_getdefault();
    path_setdefault(files.id(), 0);
    g_windows.patcherview_showtab = patcherview_showtab; // as the program does
    // The last argument is the title of the tab that explains the object. "allletters" has none
    // and so asks for the file alone.
    nametab_add("firstletter"_sym, "letters"_sym, "letters"_sym, "a"_sym);
    nametab_add("secondletter"_sym, "letters"_sym, "letters"_sym, "b"_sym);
    nametab_add("allletters"_sym, "letters"_sym, "letters"_sym, nullptr);
    void* help = nullptr;
    // The order matters. "secondletter" brings "b" to the front at index 1, "firstletter" brings
    // "a" at index 2, and "allletters" names no tab, so index 2 from the step before remains.
    for (const auto& [object, tab] :
         {std::pair("secondletter", 1), {"firstletter", 2}, {"allletters", 2}}) {
        classname_openhelp(object);
        // The window is looked for only after the scheduler's queue and then the messages have
        // been worked off.
        sched_dequeue();
        settle();
        help = loader_findtoplevelwindow("letters.zubhelp", files.id());
        ASSERT_TRUE(help) << posted();
        // The help window was not made by open(), so the view is set by hand to let tabs() work on
        // it. The host stays null here, which rules out inside().
        view = (_patcherview*)jpatcher_get_firstview(help);
        EXPECT_EQ(tabs().getCurrentTabIndex(), tab) << object;
    }
    object_free(help);
    path_setdefault(before, 0);
}

// A clock may turn the tabs of a window behind the one in which somebody works.
TEST_F(Tabs, LeaveCommandsAndKeysToTheWindowInFront) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    m_obj_init(); // which knows the window in front
    open();
    ASSERT_TRUE(wait_until([&] { return interface_gettopwindow() == view->holder; }));
    tabs().setCurrentTabIndex(2);
    // The focus is asked for anew at each try, as a single request may come before the window is
    // ready for it. The argument true also accepts a focused child of the canvas.
    ASSERT_TRUE(wait_until([&] {
        tabs().getCurrentTabPatcherview()->canvas->grabKeyboardFocus();
        settle();
        return tabs().getCurrentTabPatcherview()->canvas->hasKeyboardFocus(true);
    }));
    tabs().setCurrentTabIndex(0);
    // After turning from tab 2 back to tab 0 both views count as active. This is why is_active
    // below looks at either of them.
    EXPECT_TRUE(view->active && tabs().getPatcherviewForTab(2)->active);

    _jpatcher* const other = new_patcher(R"({"rect": [150, 150, 300, 200]})");
    object_method(other, "vis"_sym);
    auto* const front = (_patcherview*)jpatcher_get_firstview(other);
    // The other window must really have the keys before the tabs are turned, or the checks in the
    // loop would prove nothing.
    ASSERT_TRUE(wait_until([&] { return front->active && front->canvas->hasKeyboardFocus(true); }));
    const auto is_active = [&] { return view->active || tabs().getPatcherviewForTab(2)->active; };
    EXPECT_TRUE(wait_until([&] { return !is_active(); }));
    void* const messenger = jbox_get_object(jpatcher_getboxfromid(host, "to"_sym));
    // Tab 0 is in front at first, so each of the three steps is a real change of tab.
    for (const long tab : {2L, 0L, 2L}) {
        atom index = long_atom(tab);
        object_method_typed(messenger, "setactivetab"_sym, 1, &index, nullptr);
        // Waits longer than settle() does, so that a window wrongly coming to the front or taking
        // the keys would have time to show.
        handle_messages(200);
        EXPECT_EQ(tabs().getCurrentTabIndex(), tab);
        EXPECT_EQ(interface_gettopwindow(), front->holder);
        EXPECT_TRUE(front->canvas->hasKeyboardFocus(true));
        EXPECT_FALSE(is_active());
    }
}

// What had the keys may be gone, such as a field for a name.
TEST_F(Tabs, GetTheKeysThatNobodyHas) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    open();
    ASSERT_TRUE(wait_until([&] { return view->canvas->getPeer()->isFocused(); }));
    for (const int tab : {2, 0}) {
        tabs().setCurrentTabIndex(tab);
        juce::Component::unfocusAllComponents();
        // With nothing focused, JUCE gives a key to the component of the window itself, and this
        // call does the same directly. The window must then pass the focus to the canvas of the
        // tab in front.
        jwind_component(view->holder)->keyPressed(juce::KeyPress('7'));
        EXPECT_TRUE(tabs().getPatcherviewForTab(tab)->canvas->hasKeyboardFocus(true));
    }
}

TEST_F(Tabs, KeepViewsScrollAndFocusWhenTheyAreListedAgain) {
    if (!runs_on_display())
        return;
    const WindowManager manager; // which gives the window the focus
    open();
    ASSERT_TRUE(wait_until([&] { return view->canvas->getPeer()->isFocused(); }));
    _patcherview* const second = tabs().getPatcherviewForTab(2);
    tabs().setCurrentTabIndex(2);
    // The box at 900, 900 in patcher "a" gives its canvas something to scroll to.
    const _rect place{500, 600, 100, 100};
    second->canvas->scrollTo(place.x, place.y, false);
    // The place is read back instead of taken from the request, because scrolling may end short of
    // it. Later checks compare with what was really seen.
    const _rect seen = second->canvas->getVisibleCanvasRect();
    EXPECT_GT(seen.y, 0);
    // Whatever is focused while the window gets its own focus may lose it again.
    ASSERT_TRUE(wait_until([&] {
        second->canvas->grabKeyboardFocus();
        settle();
        return second->canvas->hasKeyboardFocus(true);
    }));
    // This may be a child of the canvas. The pointer is only compared and never followed, so it
    // would do no harm if the component went away.
    const juce::Component* const focused = juce::Component::getCurrentlyFocusedComponent();
    const auto is_focused = [focused] {
        return juce::Component::getCurrentlyFocusedComponent() == focused;
    };

    // The x of 5 is less than the 20 of "b", so the tab moves from index 2 to 1. It must keep its
    // very view, since a new one would lose scroll position and focus.
    move_to(jpatcher_get_box(inside("a")), 5, 20); // now it stands before "b"
    settle();
    EXPECT_EQ(tabs().getPatcherviewForTab(1), second);
    EXPECT_EQ(tabs().getCurrentTabPatcherview(), second);
    EXPECT_TRUE(second->canvas->isShowing());
    EXPECT_EQ(second->canvas->getVisibleCanvasRect().y, seen.y);
    EXPECT_TRUE(wait_until(is_focused));

    // Turning away and back must return the keys to the same component as before, not just to the
    // same canvas.
    tabs().setCurrentTabIndex(0);
    tabs().setCurrentTabIndex(1);
    EXPECT_TRUE(wait_until(is_focused));
}

TEST_F(Tabs, HideTheWindowsOwnUntilThatIsUndone) {
    if (!runs_on_display())
        return;
    open();
    tabs().toggleRootTab();
    settle();
    ASSERT_EQ(tabs().getNumTabs(), 2);
    atom result;
    // Hiding left two tabs. Undo brings back the third, redo hides it again, and undo shows it
    // once more.
    for (const int wanted : {3, 2, 3}) {
        // Undo is sent to the view of a subpatcher, though the change concerns the window's own
        // tab. That tab also has to come back without moving to the front.
        _patcherview* const front = tabs().getCurrentTabPatcherview();
        EXPECT_NE(front, view);
        object_method_typed(front, wanted == 3 ? "undo"_sym : "redo"_sym, 0, nullptr, &result);
        settle();
        EXPECT_EQ(tabs().getNumTabs(), wanted);
    }
}

// Both attributes are cleared before messages are handled, while "a" is in front. The frame then
// has to go from three tabs to none in one step, and the window's own canvas must show again,
// unscrolled.
TEST_F(Tabs, GoWhileTheLastOneIsInFront) {
    if (!runs_on_display())
        return;
    open();
    tabs().setCurrentTabIndex(2);
    for (const char* const id : {"b", "a"})
        object_attr_setlong(inside(id), "showontab"_sym, 0);
    settle();
    EXPECT_EQ(view->frame->getTabs(), nullptr);
    EXPECT_TRUE(view->canvas->isShowing());
    EXPECT_EQ(view->canvas->getVisibleCanvasRect().y, 0);
}

TEST_F(Tabs, GoWithTheirPatchers) {
    if (!runs_on_display())
        return;
    open();
    tabs().setCurrentTabIndex(2);
    // This is the tab in front, so the window's own view has to take its place.
    object_attr_setlong(inside("a"), "showontab"_sym, 0);
    settle();
    EXPECT_EQ(tabs().getNumTabs(), 2);
    EXPECT_EQ(tabs().getCurrentTabPatcherview(), view);
    // A patcher without views may have an empty list or none at all, and both count as zero.
    EXPECT_EQ(jpatcher_viewlist(inside("a")) ? jpatcher_viewlist(inside("a"))->count : 0, 0);
    // With "a" gone, index 1 is "b". Freeing its box frees the patcher under the tab in front,
    // which leaves only the window's own patcher and so no tabs.
    tabs().setCurrentTabIndex(1);
    object_free(jpatcher_get_box(inside("b")));
    settle();
    EXPECT_EQ(view->frame->getTabs(), nullptr);
    EXPECT_TRUE(view->canvas->isShowing());
    // Without tabs the canvas has to be a direct child of the frame again.
    EXPECT_EQ(view->canvas->getParentComponent(), view->frame);

    open(); // and with the window
    tabs().setCurrentTabIndex(1);
    object_method(host, "wclose"_sym);
    settle();
}

TEST_F(Tabs, StayWhenTheirPatcherClosesItsOwnWindow) {
    if (!runs_on_display())
        return;
    open();
    object_method(inside("a"), "dblclick"_sym);
    settle();
    // One view is on the tab and the other in the window that the double click opened. Closing may
    // take away only the second.
    EXPECT_EQ(jpatcher_viewlist(inside("a"))->count, 2);
    object_method(inside("a"), "wclose"_sym); // by "pcontrol"
    settle();
    // Must hold before tabs() is called below, because that reads through this view.
    ASSERT_EQ(jpatcher_get_firstview(host), (void*)view);
    EXPECT_EQ(jpatcher_viewlist(inside("a"))->count, 1);
    EXPECT_EQ(tabs().getNumTabs(), 3);
}

TEST_F(Tabs, AreChosenAndChangedByTheMouse) {
    if (!runs_on_display())
        return;
    open();
    // Starting from tab 0, this order makes each click a change.
    for (const int index : {2, 0, 1}) {
        click_on(button(index));
        EXPECT_EQ(tabs().getCurrentTabIndex(), index);
        EXPECT_TRUE(tabs().getPatcherviewForTab(index)->canvas->isShowing());
    }
    // The right button opens a menu, and chooses no tab.
    constexpr int right = juce::ModifierKeys::rightButtonModifier;
    // The keys for a menu are given before the click that opens it. Escape closes this one with
    // nothing chosen, so both the number of tabs and the one in front must stay.
    type({juce::KeyPress::escapeKey});
    click_on(button(2), right);
    settle();
    EXPECT_EQ(tabs().getNumTabs(), 3);
    EXPECT_EQ(tabs().getCurrentTabIndex(), 1);
    // The first entry hides the window's own tab, which leaves two, and then brings it back as the
    // third. The second time button 0 belongs to "b", so the entry has to work from the menu of
    // another tab as well.
    for (const int left : {2, 3}) {
        type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
        click_on(button(0), right);
        settle();
        EXPECT_EQ(tabs().getNumTabs(), left);
        EXPECT_EQ(tabs().getCurrentTabPatcherview()->patcher, inside("b"));
    }
}

// Pages about an object, as the tab "?" of its help lists them.
struct page {
    // Has to come first, since the memory is handled as an object through its beginning. The
    // fields after it are read by their offsets as attributes.
    object header;
    symbol *displayname, *kind;
};

// Names are appended, so a page opened twice would show as well as a wrong one.
static std::string s_opened;

static void list_pages(_patcherview*, _linklist** list, symbol** header) {
    // Made at the first call only, so that the class is registered once however often the pages
    // are listed.
    static zubclass* const c = [] {
        zubclass* const c = class_new("listedpage", nullptr, nullptr, sizeof(page), nullptr, 0);
        class_addattr(c, attr_offset_new("displayname", "symbol"_sym, 0, nullptr, nullptr,
                                         offsetof(page, displayname)));
        class_addattr(
            c, attr_offset_new("kind", "symbol"_sym, 0, nullptr, nullptr, offsetof(page, kind)));
        class_register("nobox"_sym, c);
        return c;
    }();
    *list = linklist_new();
    *header = "Pages"_sym;
    for (symbol* const name : {"delay"_sym, "metro"_sym}) {
        auto* const each = (page*)object_alloc(c);
        each->displayname = name;
        each->kind = ps_;
        linklist_append(*list, each);
    }
}

// The chosen page arrives as the object itself in a single atom. A call of another form leaves
// "nothing" in the text and so fails the comparison.
static void open_page(_patcherview*, symbol*, long count, atom* atoms) {
    s_opened += count == 1 ? ((page*)atom_getobj(atoms))->displayname->name : "nothing";
}

TEST_F(Tabs, HaveMenusForPagesAndForThoseWithoutRoom) {
    if (!runs_on_display())
        return;
    offerPages();
    open(R"({"rect": [100, 100, 700, 400], "boxes": [
        {"box": {"zubclass": "newobj", "id": "a", "text": "p", "patching_rect": [20, 20, 50, 22],
            "patcher": {"showontab": 1, "title": "a title that is long"}}},
        {"box": {"zubclass": "newobj", "id": "b", "text": "p", "patching_rect": [90, 20, 50, 22],
            "patcher": {"showontab": 1, "title": "another one of this length"}}},
        {"box": {"zubclass": "newobj", "id": "c", "text": "p", "patching_rect": [200, 20, 50, 22],
            "patcher": {"showontab": 1, "title": "?"}}}]})");
    // The methods are added to this one view and not to its class, so other views don't list
    // pages.
    object_addmethod(view, (method)list_pages, "listseealso", ATYPE_CANT, 0);
    object_addmethod(view, (method)open_page, "seealso", ATYPE_GIMME, 0);
    ASSERT_EQ(tabs().getNumTabs(), 4);
    type({juce::KeyPress::escapeKey}); // the bar's own menu, and no other
    click_on(button(3), juce::ModifierKeys::rightButtonModifier);
    EXPECT_EQ(s_opened, "");
    // Going down skips the header "Pages", so the first step is at "delay" and the second at
    // "metro".
    type({juce::KeyPress::downKey, juce::KeyPress::downKey, juce::KeyPress::returnKey});
    click_on(button(3));
    EXPECT_EQ(s_opened, "metro");
    // A click on "?" opens its menu instead of choosing the tab.
    EXPECT_EQ(tabs().getCurrentTabIndex(), 0);

    // Narrows the bar by steps until the third tab has no room. The lower bound ends the loop even
    // if that never happens.
    for (int width = 400; button(2).isVisible() && width > 60; width -= 20)
        tabs().setSize(width, 400);
    // The button for the remaining tabs is known only by being a button that belongs to no tab.
    // TabBarButton is a Button too, hence the second cast. The result is null while all tabs fit.
    const auto find_more = [&]() -> juce::Component* {
        for (juce::Component* const child : tabs().getTabbedButtonBar().getChildren())
            if (child->isVisible() && dynamic_cast<juce::Button*>(child) &&
                !dynamic_cast<juce::TabBarButton*>(child))
                return child;
        return nullptr;
    };
    ASSERT_NE(find_more(), nullptr);
    ASSERT_FALSE(button(2).isVisible());
    // The menu starts with the first hidden tab: index 1 if that has lost its room too, or else 2.
    const int first = button(1).isVisible() ? 2 : 1; // in the menu
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    click_on(*find_more());
    EXPECT_EQ(tabs().getCurrentTabIndex(), first);
    EXPECT_TRUE(button(first).isVisible()); // in place of others
    // The pages are the last entry.
    s_opened.clear();
    // Up goes from no entry to the last one, right enters its submenu at the first page, and
    // return chooses "delay".
    type({juce::KeyPress::upKey, juce::KeyPress::rightKey, juce::KeyPress::returnKey});
    click_on(*find_more());
    EXPECT_EQ(s_opened, "delay");
    EXPECT_EQ(tabs().getCurrentTabIndex(), first);
}

// Its name, unless it has another one to be shown under, and what it is about. Headers do nothing,
// but what stands below them does.
TEST_F(Tabs, ListPagesByWhatIsKnownOfThem) {
    if (!runs_on_display())
        return;
    struct described {
        object header;
        symbol *displayname, *name, *description, *kind;
    };
    static zubclass* const c = [] {
        zubclass* const made =
            class_new("describedpage", nullptr, nullptr, sizeof(described), nullptr, 0);
        // Each field becomes an attribute of the same name, which is how the menu gets at the
        // description of a page.
        const std::pair<const char*, size_t> attributes[] = {
            {"displayname", offsetof(described, displayname)},
            {"name", offsetof(described, name)},
            {"description", offsetof(described, description)},
            {"kind", offsetof(described, kind)}};
        for (const auto& [name, offset] : attributes)
            class_addattr(made,
                          attr_offset_new(name, "symbol"_sym, 0, nullptr, nullptr, (long)offset));
        class_register("nobox"_sym, made);
        return made;
    }();
    offerPages();
    open();
    // The plus turns the lambda into a plain function pointer, which works only without captures.
    // It can still use the class because that is static, and the same holds for the text of what
    // is chosen.
    object_addmethod(
        view,
        (method) +
            [](_patcherview*, _linklist** list, symbol** header) {
                *list = linklist_new();
                *header = "Pages"_sym;
                // A row gives the displayed name, the name, the description and the kind.
                symbol* const pages[][4] = {
                    {ps_, "metro"_sym, ps_, ps_},
                    {"Delay"_sym, "delay"_sym, "Later"_sym, "object"_sym},
                    {"Time"_sym, "time"_sym, "All of it"_sym, "lesson"_sym}};
                for (const auto& [displayname, name, description, kind] : pages) {
                    auto* const each = (described*)object_alloc(c);
                    each->displayname = displayname;
                    each->name = name;
                    each->description = description;
                    each->kind = kind;
                    linklist_append(*list, each);
                }
            },
        "listseealso", ATYPE_CANT, 0);
    static std::string s_chosen;
    object_addmethod(
        view,
        (method) +
            [](_patcherview*, symbol*, long count, atom* atoms) {
                s_chosen += count == 1 ? ((described*)atom_getobj(atoms))->name->name : "nothing";
            },
        "seealso", ATYPE_GIMME, 0);
    t_jpopupmenu* const menu = jpopupmenu_create();
    // Receives the list of pages behind the entries. It has to live until the last result has been
    // handled and is freed here.
    void* list = nullptr;
    object_method(view, "tabmenu"_sym, "?"_sym, menu, &list);
    std::string all;
    // Every entry is chosen in turn, headers and separator too, and its text is noted with what
    // that opened.
    for (juce::PopupMenu::MenuItemIterator items(jpopupmenu_getjucemenu(menu)); items.next();) {
        const juce::PopupMenu::Item& item = items.getItem();
        s_chosen.clear();
        object_method(view, "tabmenu_result"_sym, "?"_sym, menu, (long)item.itemID);
        all += item.text.toStdString() + "|" + s_chosen + "\n";
    }
    // The first page has no other name to show and appears as "metro". The object shows both its
    // name and description, the lesson only "All of it", yet it opens "time". The line without
    // text is the separator, and nothing follows the bar for it or for the two headers.
    EXPECT_EQ(all, "Pages|\nmetro|metro\n Delay - Later|delay\nAll of it|time\n|\nOthers|\n");
    jpopupmenu_destroy(menu);
    object_free(list);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
