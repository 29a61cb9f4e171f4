// The console's window and the consoles in sidebars, as they are used.
#include "kernel/object/symbol_literal.h"
#include "tests/externals/support/externals.h"
#include "tests/support/atoms.h"
#include "tests/support/folder.h"
#include "tests/support/listener.h"
#include "tests/ui/console/support/console.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/offered.h"
#include "ui/console/EventViewerComponent.h"
#include "ui/console/ZubWindowEventViewerModel.h"
#include "ui/console/reveal.h"
#include "ui/console/zubviewerbox.h"
#include "ui/console/zubwindow.h"
#include "ui/console/zubwindowcontroller.h"
#include "view/frame/PatcherFrameComponent.h"
#include "view/frame/PatcherTabbedComponent.h"
#include "view/frame/sidebarcontroller.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/obex.h"
#include "zub/object.h"
#include "zub/preferences.h"
#include "zub/sysmem.h"
#include "zub/systemclip.h"
#include "zub/typedmess.h"

#include <set>

namespace {

// Works the console's own window and the consoles in sidebars as a user would: by commands,
// preferences, clicks and menus. A test opens a console with zubwindowcontroller_showstandalone()
// or beside(), acts on it, lets settle() deliver what is pending, and then reads the lines with
// shown(). Commands go to the patcher view that holds the console, clicks to its list or search
// rows. All consoles share one store and the same preferences, so a test that changes a setting
// turns it back and closes the standalone window. Each test ends at once where there is no
// display.
class ConsoleWindows : public ConsoleTest {
protected:
    void SetUp() override {
        ConsoleTest::SetUp();
        read_interface();
        console_definepreferences(); // the object that keeps them is new
    }
    // Messages come first, so that windows and clicks take effect. Then waiting rows are taken
    // over, and a second round delivers what these have caused. Without the last one, a list could
    // still show its former state.
    static void settle() {
        handle_messages(30);
        list();
        handle_messages(30);
    }
    // Null means that no such window is open, either because there is no patcher or because it has
    // no view. The answer is asked for anew after a window was closed and opened, since it is then
    // another object.
    static _zubwindowcontroller* standalone() {
        void* const patcher = zubwindowcontroller_getstandalonepatcher();
        void* const view = patcher ? jpatcher_get_firstview(patcher) : nullptr;
        return view ? (_zubwindowcontroller*)object_attr_getobj(view, "owner"_sym) : nullptr;
    }
    // Tells whether the command would be available now, without carrying it out. The view also
    // wants a place for a second answer, which isn't used here.
    static bool can(_zubwindowcontroller* x, const char* command) {
        long handled = 0;
        return object_method(x->patcherview, "updatecommand"_sym, gensym(command), &handled);
    }
    // The command is sent to the view by its name, as a menu would do, and not to the controller
    // itself. It settles afterwards, so its effects can be checked at once.
    static void run(_zubwindowcontroller* x, const char* command) {
        atom result;
        object_method_typed(x->patcherview, gensym(command), 0, nullptr, &result);
        settle();
    }
    static std::string shown(_zubwindowcontroller* x) {
        list();
        return zubwindow_gettext(zubviewerbox_getshown(x->viewerbox));
    }
    // The console in the sidebar of that view's window.
    static _zubwindowcontroller* beside(_patcherview* view) {
        // The console is reached by a click on its tab. If no page opens, the result is null,
        // which callers check before they use it.
        drawercontroller_clicked(view->drawer, sidebar_tabname(CONSOLE_TAB));
        settle();
        _patcherview* const page = view->frame->getSidebarPage();
        return page ? (_zubwindowcontroller*)page->owner : nullptr;
    }
    // A button above its list, in the row of that index.
    static void click_search(_zubwindowcontroller* x, size_t row, searchbox box) {
        // The click goes to the middle of the box. Its place is that within the patcher, so it is
        // given to the content of the canvas, which has the same coordinates.
        const _rect& place = (*x->searchrows)[row]->boxes[box]->patching_rect;
        auto* const view = (_patcherview*)x->patcherview;
        click(view->canvas->getContentComponent(),
              {(int)(place.x + place.width / 2), (int)(place.y + place.height / 2)});
        settle();
    }
    static std::string label(_zubwindowcontroller* x, size_t row, searchbox box) {
        return (const char*)object_method((*x->searchrows)[row]->boxes[box]->textfield,
                                          "getptr"_sym);
    }
    // In its list, in the first line of a row.
    static void click_row(_zubwindowcontroller* x, int row, int from_left, int button = LEFT,
                          int times = 1) {
        // Eight pixels below its top is within the first line of the row, however many it has. The
        // position counts from the visible part of the list, so the row must be scrolled into
        // view.
        click(listbox(x), {from_left, listbox(x).getRowPosition(row, true).getY() + 8}, button,
              times);
        settle();
    }
    static constexpr int LEFT = juce::ModifierKeys::leftButtonModifier,
                         RIGHT = juce::ModifierKeys::rightButtonModifier;
    static std::string copied() {
        // The clipboard fills a handle that belongs to the caller. Its text is copied into a
        // string before the handle is freed, as the pointer is of no use after that.
        const sysmem_handle text = sysmem_newhandle(0);
        long length = 0;
        systemclip_gettext(&length, text);
        const std::string answer = *text;
        sysmem_freehandle(text);
        return answer;
    }
    static juce::IrregularListBox& listbox(_zubwindowcontroller* x) {
        void* found = nullptr;
        object_method(x->patcherview, "getcontainedcomponent"_sym, x->viewerbox, &found);
        return dynamic_cast<EventViewerComponent*>((juce::Component*)found)->getListBox();
    }
};

} // namespace

TEST_F(ConsoleWindows, MoveWhereThePreferencesSay) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    settle();
    ASSERT_NE(standalone(), nullptr);
    atom place[] = {long_atom(150), long_atom(160), long_atom(410), long_atom(310)};
    // The window is already open and has to follow the preference, not just read it when it is
    // made.
    preferences_setatoms("zubwindow_rect", 4, place);
    settle();
    _rect now{};
    ASSERT_EQ(patcherview_get_rect(standalone()->patcherview, &now), 0);
    const double rect[] = {now.x, now.y, now.width, now.height};
    // The atoms hold whole numbers and the rectangle holds doubles. Reading the atoms as floats
    // lets the two be compared directly.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(rect[i], atom_getfloat(place + i)) << i;
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
}

TEST_F(ConsoleWindows, AnswerTheirCommands) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    settle();
    _zubwindowcontroller* const x = standalone();
    ASSERT_NE(x, nullptr);
    EXPECT_TRUE(preferences_getchar("zubatstartup"));
    zubwindowcontroller_showstandalone(); // the same window
    EXPECT_EQ(standalone(), x);
    EXPECT_EQ(object_attr_getchar(x->patcherview, "listwindow"_sym), 0);

    _jpatcher* const p = new_patcher(R"({"name": "verse"})");
    _jbox* const box = new_box(p, "viewbox", R"({"patching_rect": [10, 10, 50, 20]})");
    post(box, "one");
    post(nullptr, "two", 1);
    post(nullptr, "three");
    settle();
    // Copying needs a selection, and so does "reveal", which leads to the poster. One line of a
    // box allows it, but with three lines selected it is refused again.
    EXPECT_FALSE(can(x, "copy"));
    EXPECT_FALSE(can(x, "reveal"));
    listbox(x).selectRow(0);
    EXPECT_TRUE(can(x, "reveal"));
    EXPECT_TRUE(can(x, "clr"));
    run(x, "selectall");
    EXPECT_EQ(listbox(x).getSelectedRows().size(), 3);
    EXPECT_FALSE(can(x, "reveal"));
    run(x, "copy");
    // Lines are copied in the order of the list. The name of the poster stands before a line that
    // has one, and not before those of nobody.
    EXPECT_EQ(copied(), "viewbox: one\ntwo\nthree\n");

    run(x, "showonlyerrors");
    EXPECT_EQ(shown(x), "two\n");
    EXPECT_TRUE(preferences_getchar("zubwindow_showonlyerrors"));
    run(x, "showonlyerrors");
    // Both settings are off at first and each round turns both over. So they stay alike, and one
    // can be checked against the other. The first round shows errors with times, the second
    // everything without.
    for (const char* const rows : {"two\n", "viewbox: one\ntwo\nthree\n"}) { // in the Preferences
        preferences_setchar("zubwindow_showonlyerrors", !x->onlyerrors);
        preferences_setchar("zubwindow_showtime", !x->showtimestamps);
        EXPECT_EQ(shown(x), rows);
        EXPECT_EQ(x->viewerbox->model->getShowTimes(), x->onlyerrors != 0);
    }
    // Row 1 is "two". Unlike "copy", "cut" takes the line out of the list.
    listbox(x).selectRow(1);
    run(x, "cut");
    EXPECT_EQ(shown(x), "viewbox: one\nthree\n");
    listbox(x).selectRow(0);
    run(x, "reveal"); // opens the closed patcher
    EXPECT_NE(jpatcher_get_firstview(p), nullptr);
    run(x, "zubclearall");
    EXPECT_EQ(shown(x), "");

    object_attr_setchar("zub"_sym->thing, "zubatstartup"_sym, 1);
    // Closing the window by hand means that it isn't wanted at the next start, so the preference
    // goes off. zubwindow_mayshow() then opens nothing until it is set again.
    object_method(x->patcherview, "wclose"_sym);
    settle();
    EXPECT_EQ(standalone(), nullptr);
    EXPECT_FALSE(preferences_getchar("zubatstartup"));
    zubwindow_mayshow();
    EXPECT_EQ(standalone(), nullptr);
    preferences_setchar("zubatstartup", 1);
    zubwindow_mayshow();
    ASSERT_NE(standalone(), nullptr);
    // While the program quits, its windows close too, but nobody has asked for that. The
    // preference must stay on, or the console would never come back at the next start.
    object_attr_setchar("zub"_sym->thing, "quitting"_sym, 1);
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
    EXPECT_TRUE(preferences_getchar("zubatstartup"));
    object_attr_setchar("zub"_sym->thing, "quitting"_sym, 0);
}

TEST_F(ConsoleWindows, ComeBackAsTheyWereLeft) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    settle();
    ASSERT_NE(standalone(), nullptr);
    post(nullptr, "plain");
    post(nullptr, "wrong", 1);
    const _rect place{210, 220, 480, 300};
    // Place, error filter and times are changed while the window is open. Nothing is saved by
    // hand: closing it and opening another must bring them all back.
    patcherview_set_rect(standalone()->patcherview, &place);
    settle();
    run(standalone(), "showonlyerrors");
    run(standalone(), "showtimestamps");
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
    ASSERT_EQ(standalone(), nullptr);
    zubwindowcontroller_showstandalone();
    settle();
    ASSERT_NE(standalone(), nullptr);
    _rect now{};
    patcherview_get_rect(standalone()->patcherview, &now);
    EXPECT_EQ(std::vector({now.x, now.y, now.width, now.height}),
              std::vector({place.x, place.y, place.width, place.height}));
    EXPECT_EQ(shown(standalone()), "wrong\n");
    EXPECT_TRUE(standalone()->viewerbox->model->getShowTimes());
    // Both commands are switches, so running them again leaves the settings as they were found.
    // They are kept in the preferences and would show in other consoles.
    run(standalone(), "showonlyerrors");
    run(standalone(), "showtimestamps");
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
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
    // Called for its effect: it takes away what was posted so far, so that the next call tells
    // whether saving has posted anything.
    posted();
    EXPECT_EQ(save("lines.txt"), nullptr);
    EXPECT_EQ(posted(), "");
    EXPECT_EQ(folder.read("lines.txt"), "kept\n");
    // When the filter lets nothing through, saving reports no failure, and reading the file gives
    // "(none)".
    object_method(x, "performsearch"_sym, "nothing has this");
    EXPECT_EQ(save("none.txt"), nullptr);
    EXPECT_EQ(folder.read("none.txt"), "(none)");
    object_method(x, "performsearch"_sym, "");
    // A folder already has this name, so no file can be written there. Saving must then return
    // something other than null and also say so in the console.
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
    // The console knows the view around it. It needs this to tell "this patcher" from others and
    // to follow its tabs.
    EXPECT_EQ(x->rootpatcherview, (object*)view);

    post(box, "mine");
    post(nullptr, "other", 1);
    settle();
    // News are counted for a console that nobody looks at. This one is open in the sidebar, so
    // even the error leaves no mark.
    EXPECT_EQ(view->frame->getConsoleNews(), 0); // they are seen already
    EXPECT_EQ(shown(x), "viewbox: mine\nother\n");
    EXPECT_EQ(shown(standalone()), shown(x));
    // The limit to its own patcher belongs to this one console. The standalone window shows the
    // same store and must not lose "other".
    run(x, "sidebarpatcherzubwindow");
    EXPECT_EQ(shown(x), "viewbox: mine\n");
    EXPECT_EQ(shown(standalone()), "viewbox: mine\nother\n");
    run(x, "sidebarpatcherzubwindow");

    // What the window shows counts as read once it is in front.
    static std::string told;
    told.clear();
    Listener listener([](symbol* message, void*, void* data) {
        if (message == "zubwindow_updated"_sym)
            told += std::to_string((long)data) + " ";
    });
    listener.attach(zubwindow_instance());
    void* const ownwindow = object_method(standalone()->patcherview, "getwind"_sym);
    // The patcher's window comes first and must tell nothing. When the console's own window comes
    // to the front, "zubwindow_updated" is sent with 0, which says that nothing unread is left.
    for (void* const front : {(void*)view->holder, ownwindow}) {
        object_attr_setobj("zub"_sym->thing, "activewindow"_sym, front);
        EXPECT_EQ(std::exchange(told, {}), front == ownwindow ? "0 " : "");
    }

    // Saving is the affair of the window, also that around a sidebar.
    for (_zubwindowcontroller* const each : {x, standalone()}) {
        // Each console has another window around it: the holder of the patcher view for the one in
        // the sidebar, its own for the other. The handlers are put on that window, so a command
        // that stayed in the console would leave the text empty.
        void* const around = each == x ? (void*)view->holder : ownwindow;
        object_addmethod(
            around, (method) + [](void*) { told += "save "; }, "save", ATYPE_CANT, 0);
        object_addmethod(
            around, (method) + [](void*) { told += "save as "; }, "saveas", ATYPE_CANT, 0);
        atom result;
        for (const char* const command : {"windsave", "windsaveas"})
            object_method_typed(each, gensym(command), 0, nullptr, &result);
        EXPECT_EQ(std::exchange(told, {}), "save save as ");
    }

    // Asked for the output of one box, the console in the sidebar of its patcher gets a search row
    // that lets through just that box.
    zubwindow_showoutput(box);
    settle();
    ASSERT_EQ(x->searchrows->size(), 1u);
    EXPECT_EQ(shown(x), "viewbox: mine\n");
    run(x, "addsearchrow");
    _rect page_rect{}, rect{};
    patcherview_get_rect(page, &page_rect);
    jbox_get_patching_rect(&x->viewerbox->box, &rect);
    // Two search rows now stand above the list. It starts below them at 60 and gives up the same
    // 60 of height, so it still ends at the bottom of the page.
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

TEST_F(ConsoleWindows, CloseTheSidebarInWhichTheyLie) {
    if (!runs_on_display())
        return;
    std::vector<_patcherview*> views;
    std::vector<_zubwindowcontroller*> consoles;
    for (int i = 0; i < 2; ++i) {
        _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400]})");
        object_method(p, "vis"_sym);
        settle();
        views.push_back((_patcherview*)jpatcher_get_firstview(p));
        consoles.push_back(beside(views.back()));
        ASSERT_NE(consoles.back(), nullptr);
    }
    // The second window is in front and takes the commands, but the message goes to the console of
    // the first. It must close the sidebar around itself, not the one of the active window.
    object_attr_setobj("zub"_sym->thing, "activewindow"_sym, views[1]->holder);
    object_attr_setobj(views[1]->holder, "commandtarget"_sym, views[1]);
    atom result;
    object_method_typed(consoles[0], "closesidebar"_sym, 0, nullptr, &result); // as its button
    settle();
    EXPECT_EQ(views[0]->frame->getDrawerWidth(), 0);
    EXPECT_GT(views[1]->frame->getDrawerWidth(), 0);
}

TEST_F(ConsoleWindows, InspectFromTheSidebarWhatOtherPatchersHold) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400]})");
    // The patcher of this box has no view yet, and it isn't the one that the sidebar belongs to.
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
    // The window in front is that of the patcher, while its commands go to the page in the
    // sidebar. The inspector has to find the selected line from there.
    object_attr_setobj(view->holder, "commandtarget"_sym, page);
    EXPECT_TRUE(can(x, "dialog"));
    run(x, "dialog");
    void* const shown = jpatcher_get_firstview(box->patcher);
    ASSERT_NE(shown, nullptr);
    // Opening the other patcher isn't enough: the box that posted must also be selected in it, as
    // the inspector shows what is selected.
    EXPECT_EQ(object_attr_getobj(shown, "selectedboxes"_sym), &box->header);
}

TEST_F(ConsoleWindows, LeadIntoPatchersOfWhichBoxesShowAPart) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400]})");
    // The inner box lies at 300, 300, far outside the 50 by 20 through which its patcher is seen.
    // Scrolling within that part would be of little use, so the patcher needs a window of its own.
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
    // A view that lies in a box would name that box. Null shows that this is a window for itself,
    // and asking again must return the same one instead of opening a second.
    EXPECT_EQ(view->box, nullptr);
    EXPECT_TRUE(patcherview_get_visible(view));
    EXPECT_EQ(object_reveal(far, 1), view);
}

TEST_F(ConsoleWindows, LeadFromTheirLinesToObjects) {
    if (!runs_on_display())
        return;
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400], "locked": 1})");
    _jbox* const near = new_box(p, "viewbox", R"({"patching_rect": [100, 100, 50, 20]})");
    _jpatcher* const closed[] = {new_patcher(), new_patcher()};
    object_method(p, "vis"_sym);
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    _zubwindowcontroller* const x = beside(view);
    ASSERT_NE(x, nullptr);
    // Rows 0 and 1 are of two closed patchers, 2 and 4 of the box in the open one, and 3 of
    // nobody. The rest of the test refers to them by these numbers.
    for (_jpatcher* const each : closed)
        post(new_box(each, "viewbox", "{}"), "far away");
    post(near, "near by");
    post(nullptr, "nobody's");
    post(near, "again");
    settle();
    const int on_name = 20, on_text = 150;

    // The box of the line under the mouse is marked, and no longer when it has left.
    const auto looks = [&] {
        // The cut-out leaves 10 pixels on each side of the box at 100, 100, so a mark around it is
        // seen as well. All its colors are joined to one string, which makes two looks easy to
        // compare.
        const juce::Image image = view->canvas->createComponentSnapshot({90, 90, 70, 40});
        std::string pixels;
        for (int y = 0; y < image.getHeight(); ++y)
            for (int i = 0; i < image.getWidth(); ++i)
                pixels += image.getPixelAt(i, y).toString().toStdString();
        return pixels;
    };
    const std::string plain = looks();
    const auto point_at = [&](int row) {
        hover(listbox(x), {on_text, listbox(x).getRowPosition(row, true).getY() + 8});
    };
    point_at(0);
    // The box of row 0 lies in another patcher, so nothing changes in this one.
    EXPECT_EQ(looks(), plain);
    point_at(2);
    EXPECT_NE(looks(), plain);
    point_at(3);
    // The mark doesn't go at once when the mouse moves on to a row of nobody, so this waits for
    // it.
    EXPECT_TRUE(wait_until([&] { return looks() == plain; }));

    const juce::IrregularListBox& rows = listbox(x);
    // The click also selects the row, which is why "Copy Selected Text" is among the entries. The
    // text begins with the place on the screen at which the menu opens, and that has to be where
    // the mouse is.
    const std::string offers = offered([&] { click_row(x, 2, on_text, RIGHT); });
    EXPECT_TRUE(offers.ends_with(": Show This Object, Select This Object, Filter By This Object, "
                                 "Copy All Output By This Object, Delete All Output By This "
                                 "Object, Copy Selected Text"))
        << offers;
    const juce::Point<int> corner = rows.getScreenPosition();
    EXPECT_TRUE(offers.starts_with(
        "at " +
        juce::Point<int>(corner.x + on_text, corner.y + rows.getRowPosition(2, true).getY() + 8)
            .toString()
            .toStdString()))
        << offers;
    EXPECT_TRUE(offered([&] { click_row(x, 3, on_text, RIGHT); }).ends_with(": Copy Selected Text"));
    const Postrow* const nearby = store().getRows()[2];
    // Sends the message directly, without a click. So the selection stays as it is, and rows can
    // be tried that the mouse wouldn't reach, even none at all.
    const auto menu_for = [&](_zubviewerbox* box, const Postrow* row) {
        return offered([&] { object_method(box, "contextmenu"_sym, row, 300L, 200L); });
    };
    // With nothing selected there is no text to copy, and without a poster there is no object to
    // act on. If both are lacking, no menu appears.
    listbox(x).deselectAllRows();
    EXPECT_EQ(menu_for(x->viewerbox, nullptr), "no menu");
    EXPECT_EQ(menu_for(x->viewerbox, store().getRows()[3]), "no menu"); // nobody's
    object_attr_setlong(x->viewerbox, "showcontextmenu"_sym, 0);
    EXPECT_EQ(menu_for(x->viewerbox, nearby), "no menu");
    object_attr_setlong(x->viewerbox, "showcontextmenu"_sym, 1);
    // This box lies in an ordinary patcher and not in a console, so there are no search rows that
    // could filter. The entry for that is left out.
    auto* const alone = (_zubviewerbox*)new_box(
        new_patcher(), "zubviewerbox", R"({"globalzubwindow": 1, "showcontextmenu": 1})");
    EXPECT_TRUE(menu_for(alone, nearby)
                    .ends_with(": Show This Object, Select This Object, Copy All Output By This "
                               "Object, Delete All Output By This Object"));

    // One click on a text just selects it. The name works like a link and opens the patcher at the
    // first click, while the text needs two.
    click_row(x, 0, on_text);
    EXPECT_EQ(jpatcher_get_firstview(closed[0]), nullptr);
    click_row(x, 0, on_name);
    EXPECT_NE(jpatcher_get_firstview(closed[0]), nullptr);
    EXPECT_EQ(jpatcher_get_firstview(closed[1]), nullptr);
    click_row(x, 1, on_text, LEFT, 2);
    EXPECT_NE(jpatcher_get_firstview(closed[1]), nullptr);

    // The choice is made ready before the click, because the menu opens during it and takes its
    // answer then.
    choose("Select This Object");
    click_row(x, 2, on_text, RIGHT);
    EXPECT_EQ(object_attr_getobj(view, "selectedboxes"_sym), &near->header);
    // The patcher was opened locked. To select a box in it, it has to be unlocked.
    EXPECT_FALSE(patcherview_get_locked(view));
    choose("Copy All Output By This Object");
    click_row(x, 2, on_text, RIGHT);
    EXPECT_EQ(copied(), "viewbox: near by\nviewbox: again\n");
    choose("Copy Selected Text");
    click_row(x, 3, on_text, RIGHT);
    EXPECT_EQ(copied(), "nobody's\n");
    choose("Filter By This Object");
    click_row(x, 4, on_text, RIGHT);
    EXPECT_EQ(shown(x), "viewbox: near by\nviewbox: again\n");
    choose("Delete All Output By This Object");
    // The list is filtered now, so row 0 is "near by". Both lines of its box leave the store, and
    // those that the filter hides stay there.
    click_row(x, 0, on_text, RIGHT);
    EXPECT_EQ(lines(), "viewbox: far away\nviewbox: far away\nnobody's\n");
}

TEST_F(ConsoleWindows, ShowWhatTheirSearchRowsSay) {
    if (!runs_on_display())
        return;
    for (const char* const name : {"comment", "panel"})
        load_external(name);
    // The subpatcher "chorus" appears as a second tab of the same window, so the patcher in front
    // can change while the sidebar stays. "bridge" has no view and is known just by the line that
    // its object posts.
    _jpatcher* const p = new_patcher(R"({"rect": [100, 100, 900, 400], "name": "verse", "boxes": [
        {"box": {"zubclass": "newobj", "id": "sub", "text": "p chorus",
                 "patcher": {"showontab": 1, "title": "chorus"}}}]})");
    auto* const chorus = (_jpatcher*)jbox_get_object(jpatcher_getboxfromid(p, "sub"_sym));
    _jpatcher* const other = new_patcher(R"({"name": "bridge"})");
    object_method(p, "vis"_sym);
    settle();
    auto* const view = (_patcherview*)jpatcher_get_firstview(p);
    _zubwindowcontroller* const x = beside(view);
    ASSERT_NE(x, nullptr);
    post(new_box(p, "viewbox", "{}"), "one");
    post(new_box(chorus, "viewbox", "{}"), "two");
    post(new_box(other, "comment", "{}"), "three");
    post(nullptr, "four");
    settle();

    run(x, "addsearchrow");
    ASSERT_EQ(x->searchrows->size(), 1u);
    // Each choice starts from the state that the last one left. A new criterion drops the old
    // value, so all four lines return. "verse (this patcher)" gives just "one", since what lies in
    // its subpatcher counts as that of "chorus".
    const struct {
        searchbox button;
        const char *entry, *shown;
    } choices[] = {
        {SEARCH_VALUECLICK, "comment", "comment: three\n"},
        {SEARCH_VALUECLICK, "viewbox", "viewbox: one\nviewbox: two\n"},
        {SEARCH_CRITERIONCLICK, "Object", "viewbox: one\nviewbox: two\ncomment: three\nfour\n"},
        {SEARCH_VALUECLICK, "comment (in bridge)", "comment: three\n"},
        {SEARCH_CRITERIONCLICK, "Patcher", "viewbox: one\nviewbox: two\ncomment: three\nfour\n"},
        {SEARCH_VALUECLICK, "bridge", "comment: three\n"},
        {SEARCH_VALUECLICK, "Any", "viewbox: one\nviewbox: two\ncomment: three\nfour\n"},
        {SEARCH_VALUECLICK, "verse (this patcher)", "viewbox: one\n"},
    };
    for (const auto& [button, entry, rows] : choices) {
        SCOPED_TRACE(entry);
        choose(entry);
        click_search(x, 0, button);
        EXPECT_EQ(shown(x), rows);
        const searchbox said =
            button == SEARCH_VALUECLICK ? SEARCH_VALUELABEL : SEARCH_CRITERIONLABEL;
        // Three letters are enough to tell the entries apart, and they still match if a long one
        // is cut to fit its label.
        EXPECT_EQ(label(x, 0, said).substr(0, 3), std::string(entry).substr(0, 3));
        if (entry != std::string("bridge"))
            continue;
        // "bridge" was chosen by name, so it stays when another tab comes to the front.
        view->frame->getTabs()->setCurrentTabIndex(1); // which is another one
        settle();
        EXPECT_EQ(shown(x), rows);
        view->frame->getTabs()->setCurrentTabIndex(0);
        settle();
        choose("Patcher"); // it is that already
        click_search(x, 0, SEARCH_CRITERIONCLICK);
        EXPECT_EQ(shown(x), rows);
        // Choosing the same criterion again has kept the value. The menu lists "Any" first, then
        // the patcher in front, and after it the others in order of their names.
        const std::string offers = offered([&] { click_search(x, 0, SEARCH_VALUECLICK); });
        EXPECT_TRUE(offers.ends_with(": Any, verse (this patcher), bridge, chorus")) << offers;
        const auto* const page = (_patcherview*)x->patcherview;
        const _rect& place = (*x->searchrows)[0]->boxes[SEARCH_VALUELABEL]->patching_rect;
        const juce::Point<int> below = page->canvas->getContentComponent().localPointToGlobal(
            juce::Point<int>((int)place.x, (int)(place.y + place.height)));
        // The menu opens at the lower left corner of the label. The corner is turned from the
        // page's coordinates into those of the screen before it is compared.
        EXPECT_TRUE(offers.starts_with("at " + below.toString().toStdString())) << offers;
    }
    // It goes on with the patcher in front.
    view->frame->getTabs()->setCurrentTabIndex(1);
    settle();
    // The last choice was "this patcher", so the row now means "chorus" and its label changes with
    // it.
    EXPECT_EQ(shown(x), "viewbox: two\n");
    EXPECT_EQ(label(x, 0, SEARCH_VALUELABEL).substr(0, 3), "cho");
    choose("Class"); // which doesn't
    click_search(x, 0, SEARCH_CRITERIONCLICK);
    view->frame->getTabs()->setCurrentTabIndex(0);
    settle();
    EXPECT_EQ(shown(x), "viewbox: one\nviewbox: two\ncomment: three\nfour\n");
    view->frame->getTabs()->setCurrentTabIndex(1);
    settle();

    // The class criterion has ended the following. Choosing "this patcher" once more gives the
    // first row a value that the second can be tried against.
    choose("Patcher");
    click_search(x, 0, SEARCH_CRITERIONCLICK);
    choose("chorus (this patcher)");
    click_search(x, 0, SEARCH_VALUECLICK);

    // A second row lets more through, and takes that along when it goes.
    click_search(x, 0, SEARCH_PLUSCLICK);
    ASSERT_EQ(x->searchrows->size(), 2u);
    choose("comment");
    click_search(x, 1, SEARCH_VALUECLICK);
    // A line must pass both rows: no comment has posted from "chorus", so nothing is left. With
    // "viewbox" in the second row, "two" passes both.
    EXPECT_EQ(shown(x), "");
    choose("viewbox");
    click_search(x, 1, SEARCH_VALUECLICK);
    EXPECT_EQ(shown(x), "viewbox: two\n");
    // The row that goes is the first, with "chorus". The one that stays still asks for "viewbox",
    // so "one" comes back, while the comment's line returns when that row has gone too.
    click_search(x, 0, SEARCH_MINUSCLICK);
    ASSERT_EQ(x->searchrows->size(), 1u);
    EXPECT_EQ(shown(x), "viewbox: one\nviewbox: two\n");
    click_search(x, 0, SEARCH_MINUSCLICK);
    EXPECT_EQ(shown(x), "viewbox: one\nviewbox: two\ncomment: three\nfour\n");

    run(x, "sidebarpatcherzubwindow"); // also goes on with it
    EXPECT_EQ(shown(x), "viewbox: two\n");
    view->frame->getTabs()->setCurrentTabIndex(0);
    settle();
    EXPECT_EQ(shown(x), "viewbox: one\n");
}

TEST_F(ConsoleWindows, TellAgesAndFollowNewLines) {
    if (!runs_on_display())
        return;
    zubwindowcontroller_showstandalone();
    settle();
    _zubwindowcontroller* const x = standalone();
    ASSERT_NE(x, nullptr);
    for (int i = 0; i < 100; ++i)
        post(nullptr, "line");
    settle();
    // The list follows when its last row begins above its lower edge. The position counts from
    // what is visible, so a row further down has a greater value.
    const auto follows = [&] {
        const juce::Rectangle<int> last =
            listbox(x).getRowPosition(x->viewerbox->model->getCachedNumRows() - 1, true);
        return last.getY() < listbox(x).getHeight();
    };
    EXPECT_TRUE(follows());
    // This command is a switch. Off, a new line leaves the list where it was scrolled to; on
    // again, the list goes to its end at once, without waiting for a further line.
    run(x, "now");
    listbox(x).scrollToEnsureRowIsOnscreen(0);
    post(nullptr, "one more");
    settle();
    EXPECT_FALSE(follows());
    run(x, "now");
    EXPECT_TRUE(follows());

    const auto picture = [&] {
        return listbox(x).createComponentSnapshot(listbox(x).getLocalBounds());
    };
    // Ages stand on a darker ground.
    const juce::Image before = picture();
    run(x, "showtimestamps");
    EXPECT_TRUE(preferences_getchar("zubwindow_showtime"));
    const juce::Image after = picture();
    // The distance between two rows of one line each is the height of a line. Half of it leads to
    // the middle of the last row, which is in view because the list follows.
    const int line =
        listbox(x).getRowPosition(1, true).getY() - listbox(x).getRowPosition(0, true).getY();
    const int y =
        listbox(x).getRowPosition(x->viewerbox->model->getCachedNumRows() - 1, true).getY() +
        line / 2;
    // At 9 from the left the pixel lies where ages stand. Each of its colors has to be nine tenths
    // as bright as before, and just as before when times are hidden again.
    EXPECT_EQ(after.getPixelAt(9, y), before.getPixelAt(9, y).withMultipliedBrightness(0.9f));
    run(x, "showtimestamps");
    EXPECT_FALSE(preferences_getchar("zubwindow_showtime"));
    EXPECT_EQ(picture().getPixelAt(9, y), before.getPixelAt(9, y));
    object_method(x->patcherview, "wclose"_sym);
    settle();
}

TEST_F(ConsoleWindows, KeepTheFontThatIsChosenForThem) {
    if (!runs_on_display())
        return;
    void* const zub = "zub"_sym->thing;
    zubwindowcontroller_showstandalone();
    settle();
    post(nullptr, "line");
    settle();
    // The window is asked for at each call, since it is closed and opened again below and its list
    // is another one then.
    const auto line = [] { return listbox(standalone()).getRowPosition(0, true).getHeight(); };
    const int before = line();
    run(standalone(), "showfontpanel");
    std::set<const symbol*> told; // else a crash would take them
    Listener listener([&](symbol* message, void*, void* data) {
        // What is kept are the names of attributes that changed. The same name is the same symbol,
        // so pointers can be compared.
        if (message == "attr_modified"_sym)
            told.insert((symbol*)object_method(data, "getname"_sym));
    });
    listener.attach(zub);
    // While the font panel is open, its size and name go to the console, which stores them as its
    // own preferences and shows its lines anew.
    object_attr_setfloat(zub, "fontpanelfontsize"_sym, 24);
    object_attr_setsym(zub, "fontpanelfontname"_sym, "JetBrains Mono"_sym);
    settle();
    const int after = line();
    EXPECT_GT(after, before * 3 / 2);
    EXPECT_TRUE(told.contains("zubwindow_fontname"_sym) && told.contains("zubwindow_fontsize"_sym));
    EXPECT_EQ(standalone()->viewerbox->box.fontname, "JetBrains Mono"_sym);
    // The name is changed in the preferences, behind the panel's back, and then the panel changes
    // the size alone. The panel still holds the older name and must not write it over "Lato".
    preferences_setsym("zubwindow_fontname", "Lato"_sym);
    object_attr_setfloat(zub, "fontpanelfontsize"_sym, 20);
    settle();
    EXPECT_EQ(standalone()->viewerbox->box.fontsize, 20);
    EXPECT_EQ(standalone()->viewerbox->box.fontname, "Lato"_sym) << "the one of the Preferences";
    object_attr_setfloat(zub, "fontpanelfontsize"_sym, 24);
    preferences_setsym("zubwindow_fontname", "JetBrains Mono"_sym);
    settle();
    run(standalone(), "hidefontpanel");
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
    ASSERT_EQ(standalone(), nullptr);
    zubwindowcontroller_showstandalone();
    settle();
    // Font and size were set back to those that "after" was measured with. The new window has
    // never seen the panel, so an equal height shows that it took both from the preferences.
    EXPECT_EQ(line(), after);
    EXPECT_EQ(standalone()->viewerbox->box.fontname, "JetBrains Mono"_sym);
    object_method(standalone()->patcherview, "wclose"_sym);
    settle();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
