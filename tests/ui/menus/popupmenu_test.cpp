// Menus on a virtual display, where keys choose.
#include "kernel/object/symbol_literal.h"
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/view/support/view.h"
#include "ui/dialogs/ModalEditorWindow.h"
#include "ui/menus/popupmenu.h"
#include "view/canvas/modifiers.h"
#include "zub/class.h"
#include "zub/desktop.h"
#include "zub/object.h"
#include "zub/popupoptions.h"

#include <functional>
#include <string>

using PopupMenus = ViewTest;

// Items are added in several ways, and then the menu is opened repeatedly with different keys.
// Each popup call returns only when the menu has closed, so the keys that close it are given
// beforehand.
TEST_F(PopupMenus, AnswerTheChosenItem) {
    if (!runs_on_display())
        return;
    t_jpopupmenu* menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 24, 0);
    const _jrgba red{1, 0, 0, 1};
    t_jsurface* icon = jgraphics_image_surface_create(SURFACE_ARGB, 16, 16);
    jpopupmenu_addheader(menu, "plain header");
    jpopupmenu_setheadercolor(menu, &red);
    jpopupmenu_addheader(menu, "red header");
    jpopupmenu_additem(menu, 1, "\xf6ne", &red, 1, 0, icon); // Latin letters
    // The caller's reference goes before the menu is ever opened, so the item can't rely on it.
    // The submenu below is treated the same way.
    jgraphics_surface_destroy(icon);
    jpopupmenu_additem(menu, 2, "disabled", nullptr, 0, 1, nullptr);
    // A popup answers 0 when nothing was chosen, so 0 can't serve as the id of an item.
    jpopupmenu_additem(menu, 0, "never there", nullptr, 0, 0, nullptr);
    jpopupmenu_addseperator(menu);
    jpopupmenu_additemwithshortcut(menu, 3, "thrée", nullptr, 0, 0, nullptr, "Ctrl+3");
    t_jpopupmenu* submenu = jpopupmenu_create();
    jpopupmenu_additem(submenu, 4, "four", nullptr, 0, 0, nullptr);
    jpopupmenu_addsubmenu(menu, "more", submenu, 0);
    jpopupmenu_destroy(submenu);

    std::string highlighted;
    // The callback isn't tied to one menu and writes to a local string. It has to be taken away
    // again before that string goes out of scope.
    jpopupmenu_setitemcallback(
        [](void* data, const char* text, long id, long, long, long, void*) {
            *(std::string*)data += text ? text + std::to_string(id) + " " : "- ";
        },
        &highlighted);
    const int down = juce::KeyPress::downKey, enter = juce::KeyPress::returnKey;
    // The menu opens with item 1 highlighted. Down passes the disabled item, the one with id 0 and
    // the separator, and lands on 3, which Enter chooses.
    type({down, enter});
    EXPECT_EQ(jpopupmenu_popup(menu, {300, 200}, 1), 3);
    // The length is in bytes: ö and é take two each in UTF-8, so "öne1 " has 6 and "thrée3 " has
    // 8. The single Latin-1 byte given for ö must have been converted by then. Whatever is
    // reported after these 14 bytes isn't compared.
    EXPECT_EQ(highlighted.substr(0, 14), "öne1 thrée3 ") << highlighted;
    jpopupmenu_setitemcallback(nullptr, nullptr);

    type({juce::KeyPress::escapeKey});
    EXPECT_EQ(jpopupmenu_popup_belowrect(menu, {300, 200, 50, 20}, 3), 0);
    type({enter});
    EXPECT_EQ(jpopupmenu_popup_centered(menu, {600, 400}, 3), 3);

    // Who asked may be gone before it is closed.
    juce::MessageManager::callAsync([menu] { jpopupmenu_destroy(menu); });
    type({enter});
    // The message queued above runs while this call is still waiting, so the menu is destroyed
    // under it. The choice must still be answered.
    EXPECT_EQ(jpopupmenu_popup(menu, {300, 200}, 1), 1);
}

TEST_F(PopupMenus, ThrowAShadowWhereItCanBeSeen) {
    if (!runs_on_display())
        return;
    t_jpopupmenu* menu = jpopupmenu_create();
    jpopupmenu_additem(menu, 1, "one", nullptr, 0, 0, nullptr);
    const auto shadowed = [menu] {
        bool answer = false;
        // Queued before the popup, so that it runs while the menu is open. It looks for the shadow
        // first and then presses Escape, which lets the popup return and the answer be read.
        juce::MessageManager::callAsync([&answer] {
            if (auto* const window = juce::Component::getCurrentlyModalComponent()) {
                answer = has_shadow(window->getWindowHandle());
                window->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
            }
        });
        jpopupmenu_popup(menu, {300, 200}, 1);
        return answer;
    };
    EXPECT_FALSE(shadowed());
    {
        // Shadows are expected only while this object lives, and the scope ends it before the menu
        // is destroyed.
        const Compositing desktop;
        EXPECT_TRUE(shadowed());
    }
    jpopupmenu_destroy(menu);
}

TEST_F(PopupMenus, OpenNearTheirBox) {
    if (!runs_on_display())
        return;
    _jpatcher* patcher = new_patcher();
    _jbox* box =
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [50, 150, 60, 20]})");
    _patcherview* view = show(patcher);
    t_jpopupmenu* menu = jpopupmenu_create();
    jpopupmenu_additem(menu, 1, "one", nullptr, 0, 0, nullptr);
    jpopupmenu_additem(menu, 2, "two", nullptr, 0, 0, nullptr);
    long left, top, bottom;
    patcherview_canvas_to_screen(view, 50, 150, &left, &top);
    // The box starts at y 150 and is 20 high, so 170 is its lower edge. The left edge comes out
    // the same both times.
    patcherview_canvas_to_screen(view, 50, 170, &left, &bottom);
    juce::Rectangle<int> place;
    // Must be called before each popup: it notes where the open menu lies and then has Enter
    // choose whatever is highlighted.
    const auto look_and_choose = [&place] {
        juce::MessageManager::callAsync(
            [&place] { place = juce::Component::getCurrentlyModalComponent()->getScreenBounds(); });
        type({juce::KeyPress::returnKey});
    };
    look_and_choose();
    // Item 2 is highlighted from the start, so Enter alone chooses it.
    EXPECT_EQ(jpopupmenu_popup_nearbox(menu, box, view, 2), 2);
    EXPECT_TRUE(place.getY() > top - 40 && place.getX() >= left) << place.toString();
    look_and_choose();
    EXPECT_EQ(jpopupmenu_popup_abovebox(menu, box, view, 0), 0); // nothing highlighted
    // The menu may cover the box but not reach below its lower edge.
    EXPECT_LE(place.getBottom(), bottom) << place.toString();
    jpopupmenu_destroy(menu);
}

// The object may go before the menu opens.
TEST_F(PopupMenus, ShowItemsThatAnObjectHasDrawn) {
    if (!runs_on_display())
        return;
    zubclass* const c =
        class_new("itempainter", nullptr, nullptr, sizeof(object), nullptr, ATYPE_CANT, 0);
    // The id serves as the height, so the rows are 40 and 60 high and can be told apart in the
    // snapshot.
    const auto measure = [](void*, long id, double* width, double* height) {
        *width = 100;
        *height = (double)id;
    };
    // Highlighted is 1 or 0 and becomes the red part: with full green that gives yellow or lime.
    // Only the left half is filled, which shows how wide an area was handed over.
    const auto paint = [](void*, t_jgraphics* g, long, _rect area, long highlighted) {
        jgraphics_set_source_rgb(g, highlighted, 1, 0);
        jgraphics_rectangle_fill_fast(g, 0, 0, area.width / 2, area.height);
    };
    class_addmethod(c, (method)(menuitemsize_method)measure, "menuitemsize", ATYPE_CANT, 0);
    class_addmethod(c, (method)(paintmenuitem_method)paint, "paintmenuitem", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    void* const painter = object_alloc(c);
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_addownerdrawitem(menu, 40, painter);
    jpopupmenu_addownerdrawitem(menu, 60, painter);
    void* const other = object_new_typed("nobox"_sym, "string"_sym, 0, nullptr);
    jpopupmenu_addownerdrawitem(menu, 70, other); // can't draw any
    object_free(other);
    object_free(painter);

    juce::Image seen;
    // Taken before the Down key has its effect, so the first row is still the highlighted one.
    juce::MessageManager::callAsync([&seen] {
        auto* const open = juce::Component::getCurrentlyModalComponent();
        seen = open->createComponentSnapshot(open->getLocalBounds());
    });
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    jpopupmenu_options options;
    // The defaults fill the whole structure, so that only the field set afterwards differs.
    jpopupmenu_default_options(&options);
    options.minwidth = 300;
    // No box or view is needed here. The menu starts at 40, Down moves to 60 and Enter chooses it.
    EXPECT_EQ(jpopupmenu_popup_nearbox_with_options(menu, nullptr, nullptr, 40, &options), 60);
    EXPECT_GE(seen.getWidth(), 300);
    EXPECT_EQ(seen.getPixelAt(20, 20), juce::Colours::yellow); // highlighted
    EXPECT_EQ(seen.getPixelAt(20, 80), juce::Colours::lime);
    // The row is painted at its measured width of 100, so the fill ends near x 50. Had the area
    // grown to the menu's minimum of 300, half of it would be 150 and would cover x 90.
    EXPECT_NE(seen.getPixelAt(90, 80), juce::Colours::lime);
    jpopupmenu_destroy(menu);
}

TEST_F(PopupMenus, DoNothingWithoutADisplay) {
    t_jpopupmenu* menu = jpopupmenu_create();
    jpopupmenu_additem(menu, 1, "one", nullptr, 0, 0, nullptr);
    // Without a display the answer is the same 0 as for a menu closed without a choice, and a null
    // menu is accepted too.
    EXPECT_EQ(jpopupmenu_popup(menu, {0, 0}, 1), 0);
    EXPECT_EQ(jpopupmenu_popup(nullptr, {0, 0}, 1), 0);
    jpopupmenu_additem(nullptr, 1, "one", nullptr, 0, 0, nullptr);
    jpopupmenu_destroy(menu);
}

TEST_F(PopupMenus, ComeWithTheMouseAndTheDisplays) {
    if (!runs_on_display())
        return;
    _rect all, main, other, below;
    jmonitor_getdisplayrect(0, 0, &main);
    // Displays count from 0, so the number of displays is one past the last and must give an empty
    // rectangle.
    jmonitor_getdisplayrect(1, jmonitor_getnumdisplays(), &other);
    jmonitor_getdisplayrect_forpoint(0, &below, 10, 10);
    jmonitor_getdisplayrect_foralldisplays(&all);
    for (const _rect& r : {main, below, all})
        EXPECT_TRUE(r.x == 0 && r.y == 0 && r.width == 1280 && r.height == 800);
    EXPECT_EQ(other.width + other.height, 0);
    jmouse_setposition_global(123, 45);
    int x = 0, y = 0;
    // The new position may not be reported at once, so it is asked for until it arrives.
    EXPECT_TRUE(wait_until([&] {
        jmouse_getposition_global(&x, &y);
        return x == 123 && y == 45;
    })) << x
        << " " << y;

    juce::Component window;
    window.setBounds(100, 100, 50, 50);
    window.addToDesktop(juce::ComponentPeer::windowIsTemporary);
    window.setVisible(true);
    // Caps lock has to be off first, or the check after the click would prove nothing.
    EXPECT_EQ(jkeyboard_getcurrentmodifiers() & MODIFIER_CAPSLOCK, 0);
    click_window(window.getWindowHandle(), 5, 5, 2);
    EXPECT_TRUE(
        wait_until([] { return (jkeyboard_getcurrentmodifiers() & MODIFIER_CAPSLOCK) != 0; }));
}

TEST_F(PopupMenus, LeaveTextsToEditorWindows) {
    if (!runs_on_display())
        return;
    juce::Component box;
    box.setBounds(100, 100, 200, 100);
    // Opens an editor, types into it and closes it with the given key. The message is queued first
    // because runModalLoop() doesn't return until the window is closed. The key is copied into it,
    // while the window is read only after the loop.
    const auto edit = [&](int key, bool lines = false) {
        ModalEditorWindow window(&box, "old", "Rename", lines);
        juce::MessageManager::callAsync([key] {
            auto* editor =
                dynamic_cast<juce::TextEditor*>(juce::Component::getCurrentlyFocusedComponent());
            ASSERT_TRUE(editor) << "the text isn't ready to be typed";
            editor->insertTextAtCaret("new"); // over the old one, which is selected
            // Shift+Return adds a line only if the editor was made for several lines, which
            // explains "new" against "new\n" below. Plain Return confirms in both cases.
            editor->keyPressed({juce::KeyPress::returnKey, juce::ModifierKeys::shiftModifier, 0});
            editor->keyPressed(juce::KeyPress(key));
        });
        return window.runModalLoop() ? window.getEditorText() : juce::String("cancelled");
    };
    EXPECT_EQ(edit(juce::KeyPress::returnKey), "new");
    EXPECT_EQ(edit(juce::KeyPress::returnKey, true), "new\n");
    EXPECT_EQ(edit(juce::KeyPress::escapeKey), "cancelled");
}

// How open menus look and where they lie, for everything that can be set.
TEST_F(PopupMenus, AreDrawnAsStored) {
    if (!runs_on_display())
        return;
    // A fixed theme, because the stored drawings depend on its colours.
    load_theme("default.zubtheme");
    const _jrgba red{1, 0, 0, 1}, green{0, 1, 0, 1}, blue{0, 0, 1, 1}, white{1, 1, 1, 1};
    _jpatcher* const patcher = new_patcher();
    _jbox* const box =
        new_box(patcher, "viewbox", R"({"id": "obj-1", "patching_rect": [50, 350, 160, 20]})");
    _patcherview* const view = show(patcher);
    // Shared by every menu that make() builds, so it is destroyed only after the last of them.
    t_jpopupmenu* const submenu = jpopupmenu_create();
    jpopupmenu_additem(submenu, 9, "inside", nullptr, 0, 0, nullptr);
    t_jpopupmenu* menu = nullptr;
    // Builds a fresh menu for each case, since look() destroys the one it has shown. Settings
    // belong between the two calls and don't carry over to the next case.
    const auto make = [&] {
        menu = jpopupmenu_create();
        jpopupmenu_addheader(menu, "Header");
        jpopupmenu_additem(menu, 1, "One", nullptr, 0, 0, nullptr);
        jpopupmenu_additemwithshortcut(menu, 2, "Two", &red, 1, 0, nullptr, "Ctrl+2");
        jpopupmenu_addseparator(menu);
        jpopupmenu_additem(menu, 3, "Three", nullptr, 0, 1, nullptr);
        jpopupmenu_addsubmenu(menu, "More", submenu, 0);
        jpopupmenu_addsubmenu(menu, "No More", submenu, 1);
    };
    std::string all;
    const auto look = [&](const char* what, const std::function<int()>& open) {
        // Capturing by reference works because open() runs the messages before look() returns. The
        // drawing is taken before Escape closes the menu, and that is why open() must answer 0.
        juce::MessageManager::callAsync([&] {
            auto* const shown = juce::Component::getCurrentlyModalComponent();
            if (!shown)
                return;
            all += std::string(what) + ", at " + shown->getScreenBounds().toString().toStdString() +
                   "\n" + drawing_of(*shown);
            shown->keyPressed(juce::KeyPress(juce::KeyPress::escapeKey));
        });
        EXPECT_EQ(open(), 0);
        jpopupmenu_destroy(menu);
    };
    const _pt at{300, 200};
    const auto usual = [&] { return jpopupmenu_popup(menu, at, 0); };
    make();
    look("as it comes", usual);
    make();
    // The last argument is the id of the item to start with, here "Two".
    look("with one under the mouse", [&] { return jpopupmenu_popup(menu, at, 2); });
    make();
    jpopupmenu_setstandardstyle(menu, 1, 40, 20);
    look("high and large", usual);
    make();
    jpopupmenu_setcolors(menu, &red, &green, &blue, &white);
    jpopupmenu_setfixedwidth(menu, 400);
    look("in colours, and wide", [&] { return jpopupmenu_popup(menu, at, 1); });
    make();
    jpopupmenu_setcolors(menu, &red, &green, &blue, &white);
    jpopupmenu_setstandardstyle(menu, 1, -5, -1);
    look("as it came", usual);
    make();
    t_jfont* const font = jfont_create("JetBrains Mono", 0, 0, 18);
    jpopupmenu_setfont(menu, font);
    // Given up before the menu opens, so the menu can't depend on the caller's reference.
    jfont_destroy(font);
    // Set after make() has added "Header" and before the next header, so the drawing shows which
    // of them it reaches.
    jpopupmenu_setheadercolor(menu, &blue);
    jpopupmenu_addheader(menu, "Blue Header");
    look("in another font", usual);
    make();
    look("below a rectangle", [&] {
        return jpopupmenu_popup_belowrect(menu, {300, 200, 250, 30}, 0);
    });
    make();
    look("centred", [&] { return jpopupmenu_popup_centered(menu, {600, 400}, 0); });
    make();
    // Centred on this point, most of the menu would lie off the screen. The stored position
    // records where it is put instead.
    look("centred in a corner", [&] { return jpopupmenu_popup_centered(menu, {2, 2}, 0); });
    make();
    look("left of a point", [&] { return jpopupmenu_popup_leftofpt(menu, {600, 300}, 0); });
    make();
    look("near a box", [&] { return jpopupmenu_popup_nearbox(menu, box, view, 0); });
    make();
    look("above it", [&] { return jpopupmenu_popup_abovebox(menu, box, view, 0); });
    jpopupmenu_options options;
    jpopupmenu_default_options(&options);
    // Both values differ from the other cases, so the drawing shows whether the options were
    // followed.
    options.minwidth = 333;
    options.itemheight = 31;
    make();
    look("wide and high",
         [&] { return jpopupmenu_popup_nearbox_with_options(menu, box, view, 0, &options); });
    jpopupmenu_destroy(submenu);
    expect_stored("tests/ui/menus/popups.txt", all);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
