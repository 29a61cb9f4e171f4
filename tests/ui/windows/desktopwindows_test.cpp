// What plug-ins learn of the displays and do with the mouse, and how windows lie on the desktop.
#include "kernel/object/symbol_literal.h"
#include "tests/support/stored.h"
#include "tests/ui/support/OffscreenPeer.h"
#include "tests/ui/support/display.h"
#include "tests/view/support/view.h"
#include "ui/windows/WindowFollower.h"
#include "ui/windows/childwindows.h"
#include "ui/windows/windoworder.h"
#include "zub/desktop.h"
#include "zub/object.h"
#include "zub/patcherview.h"
#include "zub/typedmess.h"

#include <X11/Xatom.h> // last: its macros have common names
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/shape.h>
#include <juce_gui_basics/juce_gui_basics.h>

#include <algorithm>
#include <array>
#include <optional>
#include <unistd.h>
#include <utility>

namespace {

using MouseAndDisplays = ViewTest;

// Cuts each number off to a whole one and puts a space before it, so 10, 20, 0, 0 gives " 10 20 0
// 0".
std::string text(const _rect& r) {
    std::string all;
    for (const double each : {r.x, r.y, r.width, r.height})
        all += " " + std::to_string((long)each);
    return all;
}

// A scale as a rounded percentage: 2 gives " 200%" and 1.25 gives " 125%".
std::string text(double number) {
    return " " + std::to_string((long)(number * 100 + 0.5)) + "%";
}

} // namespace

// The main one, which is twice as dense, is the second of them.
TEST_F(MouseAndDisplays, TellOfTwoDisplaysAndOfNone) {
    if (!runs_on_display())
        return;
    // JUCE hands its list of displays out as const. The test writes its own into it, so that the
    // results do not depend on the real screen, and has to put the old list back before it uses
    // the real pointer again.
    auto& known = const_cast<juce::Displays&>(juce::Desktop::getInstance().getDisplays());
    const auto before = known.displays;
    // Copies of a real display, so that the fields not set below keep usable values.
    juce::Displays::Display main = before[0], other = before[0];
    main.isMain = true;
    main.totalArea = {0, 0, 1000, 600};
    main.userArea = {0, 30, 1000, 560};
    main.topLeftPhysical = {0, 0};
    main.scale = 2;
    other.isMain = false;
    other.totalArea = {1000, 100, 800, 700};
    other.userArea = {1000, 100, 760, 700};
    // The main display is 1000 wide at scale 2, so it takes 2000 physical pixels, and its
    // neighbour begins at 2000 there but at 1000 in logical units.
    other.topLeftPhysical = {2000, 100};
    other.scale = 1;
    std::string all;
    for (const bool any : {true, false}) {
        known.displays.clear();
        if (any)
            known.displays.addArray({other, main});
        all += std::to_string(jmonitor_getnumdisplays()) + " displays\n";
        _rect r{};
        // With two displays, 0 and 1 exist, while 2 and -1 lie just outside the list on either
        // side.
        for (const long index : {0, 1, 2, -1}) {
            all += "  " + std::to_string(index) + ":" + text(jmonitor_getdisplayscalefactor(index));
            for (const long workarea : {0, 1}) {
                // Sevens, so that the text shows whether a call for a display that does not exist
                // writes the rectangle or leaves it alone.
                r = {7, 7, 7, 7};
                jmonitor_getdisplayrect(workarea, index, &r);
                all += (workarea ? ", of which" : "") + text(r);
            }
            all += "\n";
        }
        // The first point is on the main display but above its work area, which begins at 30. The
        // other two are on the neighbour, though taken as physical pixels they would still fall
        // within the 2000 x 1200 of the main one.
        for (const _pt& point : {_pt{10, 20}, {1010, 590}, {1500, 500}}) {
            all += "  at" + text(_rect{point.x, point.y}) + ":" +
                   text(jmonitor_getdisplayscalefactor_forpoint(point));
            for (const long workarea : {0, 1}) {
                jmonitor_getdisplayrect_forpoint(workarea, &r, point.x, point.y);
                all += text(r);
            }
            // Both calls convert in place, so each gets its own copy of the point.
            _pt there = point, back = point;
            jmonitor_scale_pt(&there);
            jmonitor_unscale_pt(&back);
            all += " scaled" + text(_rect{there.x, there.y}) + " unscaled" +
                   text(_rect{back.x, back.y}) + "\n";
        }
        jmonitor_getdisplayrect_foralldisplays(&r);
        all += "  all" + text(r) + "\n";
        jmonitor_getdisplayrect(0, 0, nullptr); // nobody wants to know
        jmonitor_getdisplayrect_foralldisplays(nullptr);
        jmonitor_scale_pt(nullptr);
        jmonitor_unscale_pt(nullptr);
    }
    // The second round has left the list empty. Starting from 5 shows that the zeros are written
    // and not just left over.
    int x = 5, y = 5;
    jmouse_getposition_global(&x, &y); // there is none without a display
    EXPECT_EQ(std::pair(x, y), std::pair(0, 0));
    jmouse_setposition_global(40, 50);
    known.displays = before;
    // Asked with the real displays back: the request for 40, 50 made without a display must have
    // had no effect. The null also shows that one coordinate can be asked for alone.
    jmouse_getposition_global(&x, nullptr);
    EXPECT_NE(x, 40);
    expect_stored("tests/ui/windows/displays.txt", all);
}

TEST_F(MouseAndDisplays, BringThePointerToPlacesAndBoxes) {
    if (!runs_on_display())
        return;
    _jpatcher* const patcher = new_patcher(R"({"rect": [100, 120, 300, 200]})");
    _jbox* const box = new_box(patcher, "viewbox", R"({"patching_rect": [30, 40, 50, 20]})");
    object_method(patcher, "vis"_sym);
    handle_messages(30);
    void* const view = jpatcher_get_firstview(patcher);
    // Asks for x and y in separate calls, which tries a null in either place.
    const auto pointer = [] {
        int x = 0, y = 0;
        jmouse_getposition_global(&x, nullptr);
        jmouse_getposition_global(nullptr, &y);
        return std::pair<long, long>(x, y);
    };
    // The view's own conversion gives the expected place, so the test need not know how wide the
    // window's frame is or where the canvas begins in it.
    const auto on_canvas = [view](double x, double y) {
        std::pair<long, long> place;
        patcherview_canvas_to_screen(view, x, y, &place.first, &place.second);
        return place;
    };
    jmouse_setposition_global(321, 234);
    EXPECT_EQ(pointer(), (std::pair(321L, 234L)));
    jmouse_setposition_view(view, 17, 19);
    EXPECT_EQ(pointer(), on_canvas(17, 19));
    jmouse_setposition_box(view, box, 3, 4);
    // The offset counts from the corner of the box: 30 + 3 and 40 + 4 make 33, 44 on the canvas.
    EXPECT_EQ(pointer(), on_canvas(33, 44));
    // Without a box or without a view the pointer stays where the call before has put it.
    jmouse_setposition_box(view, nullptr, 9, 9);
    jmouse_setposition_box(nullptr, box, 9, 9);
    EXPECT_EQ(pointer(), on_canvas(33, 44));
}

TEST_F(MouseAndDisplays, ShowThePointerThatAPlugInWants) {
    if (!runs_on_display())
        return;
    using Cursor = juce::MouseCursor;
    juce::Component window;
    window.setBounds(500, 300, 100, 100);
    window.addToDesktop(0);
    window.setVisible(true);
    ASSERT_TRUE(wait_until([&] { return is_on_screen(window.getWindowHandle()); }));
    // A made-up mouse event at 20, 20 lets JUCE take the pointer to be over this window, where
    // shown() then looks for the cursor.
    window.getPeer()->handleMouseEvent(juce::MouseInputSource::mouse, {20, 20}, {}, 0, 0,
                                       juce::Time::currentTimeMillis());
    // Turns the window's cursor back into its number, counted from NoCursor: 0 is no cursor and 1
    // the arrow. It gives -1 when the cursor is none of these eleven.
    const auto shown = [&] {
        for (int kind = 0; kind <= 10; ++kind)
            if (window.getMouseCursor() == (Cursor::StandardCursorType)(Cursor::NoCursor + kind))
                return kind;
        return -1;
    };
    for (long kind = 0; kind <= 10; ++kind) {
        jmouse_setcursor(kind);
        EXPECT_EQ(shown(), kind);
    }
    for (const long unknown : {-1, 11}) {
        // Another cursor first, so that the arrow below must come from the unknown number and not
        // from an earlier call.
        jmouse_setcursor(2);
        jmouse_setcursor(unknown);
        EXPECT_EQ(shown(), 1) << "the arrow";
    }
    t_jsurface* const own = jgraphics_image_surface_create(SURFACE_ARGB, 16, 16);
    jmouse_setcursor_surface(nullptr, 0, 0);
    EXPECT_EQ(shown(), 1);
    // The second coordinate, 99, lies outside the 16 x 16 image, and still the image has to become
    // the cursor. As it is not a standard one, shown() finds no number for it.
    jmouse_setcursor_surface(own, 3, 99);
    EXPECT_EQ(shown(), -1);
    jgraphics_surface_destroy(own);
}

TEST_F(MouseAndDisplays, KnowTheCommandsOfTheFramework) {
    namespace ids = juce::StandardApplicationCommandIDs;
    // Names that stand for no command, the empty one and null among them, give 0.
    const std::pair<const char*, int> commands[] = {
        {"cut", ids::cut},     {"copy", ids::copy},
        {"paste", ids::paste}, {"selectall", ids::selectAll},
        {"undo", ids::undo},   {"redo", ids::redo},
        {"clear", 0},          {"", 0},
        {nullptr, 0},
    };
    // Streaming a null character pointer is undefined, so the message needs a word for that case.
    for (const auto& [name, id] : commands)
        EXPECT_EQ(jmenu_jucecommandid(name), id) << (name ? name : "null");
}

// What stays beside a window: where it is after the window has moved and grown.
namespace {

using FollowedWindow = ViewTest;

// Counts how often it is brought to the front, by which the test sees that the follower raises it,
// and how many times.
struct Panel : Offscreen<juce::Component> {
    void broughtToFront() override { ++raised; }
    int raised = 0;
};

} // namespace

TEST_F(FollowedWindow, KeepsWhatStandsBesideItsEdges) {
    std::string all;
    // The edges are four bits, so 0 to 15 tries every combination, from none to all of them.
    for (int edges = 0; edges < 16; ++edges) {
        juce::Component window, panel;
        window.setBounds(100, 100, 300, 200);
        panel.setBounds(420, 150, 50, 40);
        all += "edges " + std::to_string(edges) + ":";
        const auto note = [&](const char* what) {
            all += std::string(" ") + what + " " + panel.getPosition().toString().toStdString();
        };
        WindowFollower follower(&panel, &window, edges);
        EXPECT_EQ(follower.getTarget(), &window);
        // The size stays the same here, so all four edges move alike, by 30 and -10. The growth
        // that follows moves the right edge by 50 and the bottom one by 60 but leaves the other
        // two, which is where the combinations can differ.
        window.setTopLeftPosition(130, 90);
        note("moved");
        window.setSize(350, 260);
        note("larger");
        panel.setTopLeftPosition(7, 8);
        // Called after the panel has been moved by hand, so that the window's next move, by 5 and
        // 7, starts from 7, 8.
        follower.takeDistance();
        window.setTopLeftPosition(135, 97);
        note("from its own place");
        all += "\n";
    }
    expect_stored("tests/ui/windows/followers.txt", all);
}

TEST_F(FollowedWindow, ShowsHidesAndRaisesWhatBelongsToIt) {
    // Optional, so that the window can be destroyed while its follower still lives.
    std::optional<Offscreen<juce::Component>> window;
    window.emplace();
    Panel panel;
    juce::Component inside;
    for (juce::Component* const each : {(juce::Component*)&*window, (juce::Component*)&panel}) {
        each->setBounds(10, 20, 100, 80);
        each->addToDesktop(0);
        each->setVisible(true);
    }
    window->addAndMakeVisible(inside);
    // The follower is given a component inside the window, but has to find the window around it.
    WindowFollower follower(&panel, &inside, WindowFollower::leftEdge);
    EXPECT_EQ(follower.getTarget(), &*window) << "the whole window";
    // Opening the windows may have raised the panel already, so the count starts again here.
    panel.raised = 0;
    window->toFront(false);
    EXPECT_EQ(panel.raised, 1);
    window->setVisible(false);
    EXPECT_FALSE(panel.isVisible());
    window->setVisible(true);
    EXPECT_TRUE(panel.isVisible());

    // Not while a dialog is open, which has to stay in front.
    Offscreen<juce::Component> dialog;
    dialog.setBounds(0, 0, 50, 50);
    dialog.addToDesktop(0);
    dialog.enterModalState(false);
    panel.raised = 0;
    window->toFront(false);
    EXPECT_EQ(panel.raised, 0);
    dialog.exitModalState(0);
    window.reset();
    // The follower must notice that its window is gone and not keep a pointer to it.
    EXPECT_EQ(follower.getTarget(), nullptr);
    follower.takeDistance(); // there is none
}

// The windows in the order in which they lie on the desktop.
namespace {

// Four windows, each 40 pixels further down and to the right than the one before, so that
// neighbours overlap. The tests speak of them by index, which name() finds again from a native
// handle.
class WindowOrder : public ViewTest {
protected:
    void open(size_t index, int flags = 0) {
        const int place = 100 + 40 * (int)index;
        windows[index].setBounds(place, place, 120, 90);
        windows[index].setWantsKeyboardFocus(true);
        windows[index].addToDesktop(flags);
        windows[index].setVisible(true);
    }
    void* handle(size_t index) const { return windows[index].getWindowHandle(); }
    // A window that is not open has a null handle too, so null is tested first; else it would be
    // taken for the first closed window.
    std::string name(const void* native) const {
        for (size_t i = 0; i < windows.size(); ++i)
            if (native && handle(i) == native)
                return std::to_string(i);
        return native ? "another" : "none";
    }
    std::array<juce::Component, 4> windows;
};

} // namespace

TEST_F(WindowOrder, GoesFromTheFrontToTheBack) {
    if (!runs_on_display())
        return;
    // Before anything is open there is neither a front nor a back.
    EXPECT_EQ(cocoa_utils_topwindow(), nullptr);
    EXPECT_EQ(cocoa_utils_bottomwindow(), nullptr);
    for (size_t i = 0; i < 4; ++i)
        open(i, i == 3 ? juce::ComponentPeer::windowIsTemporary : 0); // a menu, which is none
    // Writes the whole order as one line: both ends, then the neighbour behind and the neighbour
    // before each window, by index.
    const auto order = [this] {
        std::string all =
            name(cocoa_utils_topwindow()) + " to " + name(cocoa_utils_bottomwindow()) + ", behind:";
        for (size_t i = 0; i < 4; ++i)
            all += " " + name(cocoa_utils_nextwindow(handle(i)));
        all += ", before:";
        for (size_t i = 0; i < 4; ++i)
            all += " " + name(cocoa_utils_prevwindow(handle(i)));
        return all;
    };
    // The one opened last lies in front: 2, 1, 0. Going back ends with none behind 0, but going
    // forward wraps round, so the one before 2 is 0. The menu, 3, has no neighbours.
    EXPECT_EQ(order(), "2 to 0, behind: none 0 1 none, before: 1 2 0 none");
    EXPECT_EQ(cocoa_utils_nextwindow(nullptr), nullptr);
    windoworder_putbehind(handle(2), handle(2));
    windoworder_putbehind(handle(2), handle(3)); // neither is a place
    // Nor is a menu moved itself, so the order stays as it was.
    windoworder_putbehind(handle(3), handle(0));
    EXPECT_EQ(order(), "2 to 0, behind: none 0 1 none, before: 1 2 0 none");
    // Now the order is 1, 2, 0, so 2 lies behind 1 and 0 behind 2, and the one before 1 is 0 by
    // wrapping round.
    windoworder_putbehind(handle(2), handle(1));
    EXPECT_EQ(order(), "1 to 0, behind: none 2 0 none, before: 2 0 1 none");
    // The order above is known at once, but the display server follows later and has to be waited
    // for.
    EXPECT_TRUE(wait_until([this] { return lies_in_front(handle(1), handle(2)); }));
    // A hidden window drops out of the order and has no neighbours, though it is still on the
    // desktop.
    windows[2].setVisible(false);
    EXPECT_EQ(order(), "1 to 0, behind: none 0 none none, before: 1 0 none none");
}

TEST_F(WindowOrder, IsThatOfTheWindowManager) {
    if (!runs_on_display())
        return;
    // Has to live as long as the test: activating, zooming and minimising are requests that a
    // window manager carries out.
    const WindowManager manager;
    EXPECT_EQ(windoworder_activateprocess(getpid()), -1) << "it has no window yet";
    open(0);
    open(1);
    for (const size_t i : {0, 1})
        EXPECT_TRUE(wait_until([&] { return is_on_screen(handle(i)); }));
    // The call itself is repeated until it succeeds, as the first tries may come too early.
    EXPECT_TRUE(wait_until([] { return windoworder_activateprocess(getpid()) == 0; }));
    EXPECT_EQ(windoworder_activateprocess(1), -1);
    const int before = windows[0].getWidth();
    // Zooming switches to and fro: the width goes from 120 to more than 1000, and a second call
    // brings the old one back.
    cocoa_utils_zoom(handle(0));
    EXPECT_TRUE(wait_until([&] { return windows[0].getWidth() > 1000; }));
    cocoa_utils_zoom(handle(0));
    EXPECT_TRUE(wait_until([&] { return windows[0].getWidth() == before; }));
    cocoa_utils_miniaturizeall();
    EXPECT_TRUE(wait_until([&] {
        return windows[0].getPeer()->isMinimised() && windows[1].getPeer()->isMinimised();
    }));
}

// Which window belongs to which, as the window manager hears it.
namespace {

// Three windows with native handles that open() does not show yet, since the hints tested here can
// be set before a window appears.
class ChildWindows : public ViewTest {
protected:
    void open(size_t index) {
        windows[index].setBounds(100 + 40 * (int)index, 100, 120, 90);
        windows[index].setWantsKeyboardFocus(true);
        windows[index].addToDesktop(0);
    }
    unsigned long native(size_t index) const {
        return (unsigned long)windows[index].getWindowHandle();
    }
    std::array<juce::Component, 3> windows;
};

} // namespace

TEST_F(ChildWindows, BelongToOthersAsLongAsTheyAreToldTo) {
    if (!runs_on_display())
        return;
    for (size_t i = 0; i < windows.size(); ++i)
        open(i);
    // A connection of its own, so that the test reads what has really reached the server, as a
    // window manager would. That takes a while, hence the waiting.
    Display* const server = XOpenDisplay(nullptr);
    // Waits until the window's transient hint names the given owner. When there is no hint, found
    // stays 0, so an owner of 0 means that the window belongs to nobody.
    const auto becomes = [&](size_t index, unsigned long owner) {
        return wait_until([&] {
            Window found = 0;
            XGetTransientForHint(server, native(index), &found);
            return found == owner;
        });
    };
    juce::Component hidden;
    AssociateWithParent(&windows[1], &windows[0]);
    EXPECT_TRUE(becomes(1, native(0)));
    AssociateWithParent(&windows[1], &hidden); // has no window
    AssociateWithParent(&hidden, &windows[1]);
    // None of these three calls may change anything: 1 still belongs to 0 below, and 0 has not
    // become its own owner.
    AssociateWithParent(&windows[0], &windows[0]);
    // Takes the owner as a native handle instead of a component.
    associate_with_window(&windows[2], native(1));
    EXPECT_TRUE(becomes(2, native(1)));
    EXPECT_TRUE(becomes(1, native(0)) && becomes(0, 0));
    DisassociateFromParent(&hidden);
    DisassociateFromParent(&windows[1]);
    EXPECT_TRUE(becomes(1, 0));

    // Cuts the window down to one rectangle, which the server then reports as its bounding shape.
    show_only(native(0), {3, 4, 50, 40});
    EXPECT_TRUE(wait_until([&] {
        int count = 0, order = 0;
        XRectangle* const parts =
            XShapeGetRectangles(server, native(0), ShapeBounding, &count, &order);
        // The count comes first, so that the list is read only when it has an entry.
        const bool fits = count == 1 && parts->x == 3 && parts->y == 4 && parts->width == 50 &&
                          parts->height == 40;
        XFree(parts);
        return fits;
    }));

    // A component without a window has nothing to set a hint on, and the call has to bear that.
    appear_unfocused(hidden);
    appear_unfocused(windows[0]);
    EXPECT_TRUE(wait_until([&] {
        Atom type = 0;
        int format = 0;
        unsigned long count = 0, rest = 0;
        unsigned char* data = nullptr;
        // By the window manager standard, a user time of 0 asks that the window not get the focus
        // when it appears.
        XGetWindowProperty(server, native(0), XInternAtom(server, "_NET_WM_USER_TIME", False), 0, 2,
                           False, XA_CARDINAL, &type, &format, &count, &rest, &data);
        // Xlib hands out 32 bit properties as an array of long, even where a long has 64 bits, so
        // the value has to be read as one.
        const bool never = count == 1 && format == 32 && !*(unsigned long*)data;
        XFree(data);
        return never;
    }));
    XCloseDisplay(server);
}

// While a document comes back, the user goes on in the window in front.
TEST_F(ChildWindows, AppearBehindTheOneInFront) {
    if (!runs_on_display())
        return;
    const WindowManager manager;
    open(0);
    windows[0].setVisible(true);
    // Asks for the focus again in each round, since the window manager may not grant the first
    // request. The rest of the test means something only once this window has it.
    ASSERT_TRUE(wait_until([&] {
        windows[0].toFront(true);
        handle_messages(50);
        return windows[0].getPeer()->isFocused();
    }));
    open(1);
    // Before the window is shown, as the hint counts at the moment of appearing.
    appear_unfocused(windows[1]);
    windows[1].setVisible(true);
    ASSERT_TRUE(wait_until([&] { return is_on_screen((void*)native(1)); }));
    // Only once it is on the screen. Lying behind and leaving the focus alone are two things, so
    // both are checked below.
    stay_behind(windows[1]);
    EXPECT_TRUE(wait_until([&] { return lies_in_front((void*)native(0), (void*)native(1)); }));
    EXPECT_TRUE(windows[0].getPeer()->isFocused());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
