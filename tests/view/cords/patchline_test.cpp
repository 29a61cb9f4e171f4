// Patch cords on the canvas: where they run, and how they are hit and painted.
#include "graphics/context.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/probes.h"
#include "tests/painted/components.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/interface.h"
#include "tests/ui/support/menukeys.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/menus/interfacefile.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/jclue.h"
#include "view/cords/PatchlineBadgeComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/gestures/loosecord.h"
#include "zub/atom.h"
#include "zub/attr.h"
#include "zub/class.h"
#include "zub/jgraphics.h"
#include "zub/jpatchercontroller.h"
#include "zub/menu.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/outlet.h"
#include "zub/path.h"
#include "zub/qelem.h"

#include <cmath>

// Two boxes, and a cord between them.
class PatchlineView : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        patcher = new_patcher();
        line = connect(box("a", 20, 20), 0, box("b", 120, 150), 0);
        view = show(patcher);
        // A locked view finds no cord under the mouse, so the tests start unlocked and lock the
        // view where they need it.
        patcherview_set_locked(view, 0);
    }

    _jbox* box(const char* id, int x, int y) {
        const std::string json = "{\"id\": \"" + std::string(id) + "\", \"patching_rect\": [" +
                                 std::to_string(x) + ", " + std::to_string(y) + ", 50, 20]}";
        return new_box(patcher, "viewbox", json.c_str());
    }

    // Takes the corners as a flat run of x and y in patcher coordinates: {30, 80, 130, 80} makes
    // two corners, at (30, 80) and (130, 80), with the ends still at the ports.
    static void set_points(_jpatchline* cord, std::initializer_list<double> points) {
        std::vector<atom> atoms;
        for (double value : points)
            atom_setfloat(&atoms.emplace_back(), value);
        // The count is that of the atoms, not of the corners: 4 for two corners.
        object_attr_setvalueof(cord, "midpoints"_sym, (long)atoms.size(), atoms.data());
    }

    PatchlineComponent* component(_jpatchline* cord) {
        return view->canvas->lineComponentFromLine(cord);
    }

    // How many pixels it changes within its bounds and outside.
    std::pair<int, int> painted(_jpatchline* cord) {
        // Paints the view with the cord and without it and compares the two images pixel by pixel,
        // so whatever differs is the cord's own paint, and boxes and other cords cancel out.
        PatchlineComponent& shown = *component(cord);
        view->canvas->getHideWhenDraggingLayer().setVisible(false); // its handles
        const juce::Image with = paint(view);
        shown.setVisible(false);
        const juce::Image without = paint(view);
        shown.setVisible(true);
        // getBounds() is relative to the parent layer, while the pixels are counted from the
        // canvas's corner, so the bounds are converted before the two are compared.
        const juce::Rectangle<int> bounds =
            view->canvas->getLocalArea(shown.getParentComponent(), shown.getBounds());
        int inside = 0, outside = 0;
        for (int column = 0; column < with.getWidth(); ++column)
            for (int row = 0; row < with.getHeight(); ++row)
                if (with.getPixelAt(column, row) != without.getPixelAt(column, row))
                    ++(bounds.contains(column, row) ? inside : outside);
        return {inside, outside};
    }

    // Makes this cord the whole selection. With null the count is 0, which clears the selection,
    // and the atom doesn't matter.
    void select(_jpatchline* cord) {
        atom a;
        atom_setobj(&a, cord);
        view->canvas->setSelectedLines(cord ? 1 : 0, &a);
    }

    _jpatcher* patcher;
    _jpatchline* line;
    _patcherview* view;
};

// Compares two independent answers at each zoom of the table: the centre of the port as the box
// places it, and the end of the cord's path. Negative box positions make rounding work below zero
// as well, where cutting off the fraction would go the other way than it does for positive
// numbers.
TEST_F(PatchlineView, MeetsItsPortsAtEveryZoomAlsoLeftOfTheOrigin) {
    _jbox* const from = box("from", -33, -17);
    _jbox* const to = box("to", -141, 57);
    _jpatchline* const cord = connect(from, 1, to, 0);
    long count = 0;
    const long* percents = nullptr;
    patcherview_get_zoomtable(view, &count, &percents);
    for (long i = 0; i < count; ++i) {
        SCOPED_TRACE(percents[i]);
        patcherview_set_zoomfactor(view, (double)percents[i] / 100);
        // Read back from the view, so the sums below use the factor that is in force.
        const double zoom = view->zoomfactor;
        ZoomController& places = view->canvas->getZoomController();
        for (_jbox* end : {from, to}) {
            _rect port;
            // The comparison serves twice: as the port's number, 1 at the box named from and 0 at
            // the other, and as the flag that tells which of the two kinds of port is meant. Both
            // must match the connect call above.
            jbox_ioplacement(end, view, end == from, &port, nullptr, end == from);
            const _rect& rect = end->patching_rect;
            // The box's corner is converted to canvas pixels and the origin taken off again. The
            // port's place is relative to the box and unscaled, so its centre is multiplied by the
            // zoom before it is added.
            const double centre = places.canvasToWorld(rect.x, rect.y).x - ZoomController::origin +
                                  (port.x + port.width / 2) * zoom;
            double x, y;
            // Distance 0 is the start of the path. 1e6 is far longer than this cord and so asks
            // for its other end.
            jgraphics_path_getpointalongpath(jpatchline_getpath(cord), end == from ? 0 : 1e6, &x,
                                             &y);
            // The path is in patcher units and is scaled here. The tolerance is just above half a
            // pixel, which is what rounding to a whole pixel can shift a port by.
            EXPECT_NEAR(x * zoom, centre, 0.51);
        }
    }
}

// The mouse is placed in patcher units, so the same points are tried at each zoom. On the level
// stretch at y 80 the cord is found, and 6 units below it nothing is.
TEST_F(PatchlineView, IsFoundUnderTheMouse) {
    set_points(line, {30, 80, 130, 80});
    _jpatchline* const newer = connect(box("c", 80, 20), 0, box("d", 80, 150), 0); // crosses it
    paint(view);
    for (const double zoom : {0.25, 1.0, 4.0}) {
        SCOPED_TRACE(zoom);
        patcherview_set_zoomfactor(view, zoom);
        move(view, 60, 80);
        EXPECT_EQ(view->canvas->getMouseNearLine(), component(line));
        move(view, 60, 86);
        EXPECT_EQ(view->canvas->getMouseNearLine(), nullptr);
        // The reach grows with the zoom: 1.5 units are 6 pixels here and still hit, while at zoom
        // 0.25 the 6 units above are also 1.5 pixels and miss.
        if (zoom == 4) { // also so many pixels beside it
            move(view, 60, 81.5);
            EXPECT_EQ(view->canvas->getMouseNearLine(), component(line));
        }
    }
    patcherview_set_zoomfactor(view, 1);
    double x, y;
    // Boxes c and d share their x, so the newer cord runs straight down and its start gives the x
    // at which it crosses the older one at y 80. There both cords are hit, and the upper one has
    // to win.
    jpatchline_getstartpoint(newer, &x, &y);
    move(view, x, 80);
    EXPECT_EQ(view->canvas->getMouseNearLine(), component(newer));
    select(line); // which brings it to the front
    move(view, x, 80);
    EXPECT_EQ(view->canvas->getMouseNearLine(), component(line));
    patcherview_set_locked(view, 1);
    move(view, 60, 80);
    EXPECT_EQ(view->canvas->getMouseNearLine(), nullptr);
}

// Segments count from 0 at the start of the cord: 0 leads to the corner (30, 80), 1 runs level to
// (130, 80), and 2 goes down to box b. The rectangle from (50, 70) to (70, 90) is crossed at y 80
// and so reports 1.
TEST_F(PatchlineView, IsCaughtByARectangleThatHoldsOrCrossesIt) {
    set_points(line, {30, 80, 130, 80});
    PatchlineComponent* const cord = component(line);
    const juce::Point<int> origin(ZoomController::origin, ZoomController::origin);
    const struct {
        juce::Rectangle<int> area;
        bool hit;
        int segment;
    } cases[] = {
        {{0, 0, 300, 300}, true, -7}, // which segment is not said
        {{50, 70, 20, 20}, true, 1},     {{100, 100, 100, 20}, true, 2},
        {{60, 100, 40, 40}, false, -1}, // within its bounds
        {{300, 300, 40, 40}, false, -7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.area.toString());
        // A value that no segment has, which shows whether the call wrote one. It is left alone
        // when the rectangle holds the whole cord or lies clear of its bounds, and becomes -1 when
        // the rectangle is within the bounds but touches no segment.
        int segment = -7;
        // The cases are written in patcher coordinates at zoom 1; intersects() wants canvas
        // coordinates, where the patcher's zero lies at the origin.
        EXPECT_EQ(cord->intersects(c.area + origin, &segment), c.hit);
        EXPECT_EQ(segment, c.segment);
    }
}

TEST_F(PatchlineView, KnowsItsLongestSegment) {
    const auto longest = [this] {
        double x1, y1, x2, y2;
        component(line)->getLongestSegmentCanvasRelative(x1, y1, x2, y2);
        return std::vector<double>{x1, y1, x2, y2};
    };
    // The first two stretches between corners are 200 long each, the third is 10, and the ones to
    // the boxes are shorter than 200 too. A search that replaced its best on a tie would return
    // the second.
    set_points(line, {60, 50, 60, 250, 260, 250, 260, 240});
    EXPECT_EQ(longest(), (std::vector<double>{60, 50, 60, 250})); // the first of equal ones
    // Moving the last two corners 10 to the right makes the level stretch 210 against 200, so now
    // it wins.
    set_points(line, {60, 50, 60, 250, 270, 250, 270, 240});
    EXPECT_EQ(longest(), (std::vector<double>{60, 250, 270, 250}));
}

// What a cord leaves outside its bounds would stay on the screen when it changes.
TEST_F(PatchlineView, PaintsWithinItsBounds) {
    // The fixture's slanting cord is replaced by one that runs straight down, where the bounds are
    // narrowest and paint beside them is likeliest to show.
    object_free(line);
    line = connect(box("c", 200, 41), 0, box("d", 200, 141), 0);
    for (const double zoom : {0.25, 0.5, 1.0, 1.25, 2.0}) {
        patcherview_set_zoomfactor(view, zoom);
        // Single steps in x bring the cord to different fractions of a pixel: at zoom 0.25 the
        // boxes lie at 50, 50.25, 50.5 and 50.75, at 1.25 at 250, 251.25, 252.5 and 253.75.
        // Rounding the bounds must leave room for each.
        for (int x = 200; x < 204; ++x) {
            for (const char* state : {"plain", "selected", "near"}) {
                SCOPED_TRACE(std::to_string(zoom) + " " + std::to_string(x) + " " + state);
                // Both boxes move by the same amount, which keeps the cord upright.
                for (const char* id : {"c", "d"}) {
                    _jbox* const end = jpatcher_getboxfromid(patcher, gensym(id));
                    const _rect place{(double)x, end->patching_rect.y, 50, 20};
                    jbox_set_patching_rect(end, &place);
                }
                // The first letter of the state decides: s selects the cord, n puts the mouse near
                // it, and p does neither, which also undoes what the round before has set.
                select(*state == 's' ? line : nullptr);
                component(line)->setMouseIsOver(*state == 'n');
                const auto [inside, outside] = painted(line);
                // Without this check a cord that paints nothing would pass the next one.
                EXPECT_GT(inside, 0);
                EXPECT_EQ(outside, 0);
            }
        }
    }
}

// One cord end is pulled to a port and then either connected or let go, each with an animation.
// The cord's shape changes from frame to frame, and its bounds have to keep up.
TEST_F(PatchlineView, PaintsWithinItsBoundsWhileItIsPulledAndSwings) {
    _jbox *const upper = box("upper", 60, 80), *const lower = box("lower", 80, 140);
    for (const bool connects : {true, false}) {
        SCOPED_TRACE(connects);
        _jpatchline* const cord = new_loose_cord(lower, 0, true, {110, 110}, nullptr);
        view->canvas->showCord(cord);
        EXPECT_EQ(painted(cord).second, 0);
        _rect port;
        jbox_ioplacement(upper, view, 0, &port, nullptr, false);
        // The port's place is relative to its box, so the position of the upper box, (60, 80), is
        // added to reach the port's centre.
        move_loose_end(cord, {60 + port.x + port.width / 2, 80 + port.y + port.height / 2});
        EXPECT_EQ(painted(cord).second, 0);
        constexpr double time = 10'000; // milliseconds
        if (connects)
            jpatchline_completeconnection_animated(cord, upper, 0, time);
        else
            jpatchline_free_animated(cord, time);
        // Each frame advances the clock by 1,000 ms, so the cord is painted at 0 to 7,000 ms, and
        // 8,000 have passed after the loop. That is short of the 10,000 it takes, which is why an
        // animation must still be there.
        for (int frame = 0; frame < 8; ++frame) {
            SCOPED_TRACE(frame);
            EXPECT_EQ(painted(cord).second, 0);
            pass_time(time / 10);
            sched_dequeue();
        }
        EXPECT_TRUE(cord->animation);
        // Goes well past the end, to 18,000 ms, and lets the scheduler finish the animation before
        // the next round begins.
        pass_time(time);
        sched_dequeue();
    }
}

// Each case starts from the stack and the selection that the one before left, so their order
// matters. Cords that lose the selection rise first, in the order they lie in; then those newly
// selected rise, in the order of the selection. From 13024 with 0, 2, 1 and 4 selected, clearing
// lifts 1, 0, 2 and 4 above 3 and gives 31024. In the last case 2 stays selected, so it doesn't
// move and ends up at the bottom.
TEST_F(PatchlineView, LiesAboveTheOthersOnceItWasSelected) {
    std::vector<_jpatchline*> cords;
    for (int i = 0; i < 5; ++i)
        cords.push_back(connect(line->box1, i % 2, box(std::to_string(i).c_str(), 40 * i, 90), 0));
    const struct {
        std::string selected, stack; // from the bottom
    } cases[] = {
        {"1", "02341"},    {"31", "02413"}, // the one that stays selected stays where it is
        {"0214", "13024"}, {"", "31024"},   {"30214", "30214"}, {"2", "23014"},
    };
    // With nothing selected and the cords in the order 01234, the first case lifts cord 1 alone.
    view->canvas->setSelectedLines(0, nullptr);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.selected);
        std::vector<atom> atoms(c.selected.size());
        for (size_t i = 0; i < atoms.size(); ++i)
            atom_setobj(&atoms[i], cords[(size_t)(c.selected[i] - '0')]);
        view->canvas->setSelectedLines((long)atoms.size(), atoms.data());
        std::string stack;
        // JUCE lists children from back to front, which is the order of the expected strings. The
        // fixture's own cord is in this layer too, but not in cords, so it adds no digit.
        for (juce::Component* const shown : view->canvas->getLineLayer().getChildren())
            for (size_t i = 0; i < cords.size(); ++i)
                if (component(cords[i]) == shown)
                    stack += (char)('0' + i);
        EXPECT_EQ(stack, c.stack);
    }
}

TEST_F(PatchlineView, HasHandlesAtItsEndsWhileItIsSelected) {
    juce::Component& layer = view->canvas->getHideWhenDraggingLayer();
    // Child 0 of the layer is the handle at the start and child 1 the one at the end. The distance
    // is measured in pixels and so grows with the zoom: 14 at zoom 1, 42 at 3. A failed ASSERT
    // leaves this lambda but not the test.
    const auto meets_ends = [&] {
        ASSERT_EQ(layer.getNumChildComponents(), 2);
        for (const int end : {0, 1}) {
            double x, y;
            (end ? jpatchline_getendpoint : jpatchline_getstartpoint)(line, &x, &y);
            const juce::Point<int> place = view->canvas->getZoomController().canvasToWorld(x, y);
            // The port stays free.
            EXPECT_NEAR(
                layer.getChildComponent(end)->getBounds().getCentre().getDistanceFrom(place),
                14 * view->zoomfactor, 2);
        }
    };
    select(line);
    meets_ends();
    patcherview_set_zoomfactor(view, 3);
    const _rect moved{80, 30, 50, 20};
    // Moves a box while its cord is selected: the handles have to follow without a new selection.
    jbox_set_patching_rect(line->box1, &moved);
    meets_ends();

    // Runs the opposite way between the same boxes and takes over one handle of the selected cord.
    // From then on the handle lives as long as its new cord wants it: clearing the selection
    // removes the one that stayed behind, and freeing the other cord removes the one that moved.
    _jpatchline* const other = connect(line->box2, 0, line->box1, 0);
    auto* const handle = (PatchlineHandleComponent*)layer.getChildComponent(1);
    component(other)->movePatchlineHandleComponentToThisLine(handle);
    EXPECT_EQ(handle->getLineComponent(), component(other));
    select(nullptr);
    EXPECT_EQ(layer.getNumChildComponents(), 1);
    object_free(other);
    EXPECT_EQ(layer.getNumChildComponents(), 0);
}

// The flags, the tracing and the edition together choose one clue. Breaking ranks above printing,
// tracing matters for a break that stands alone but not for watching, and where the edition
// doesn't pause, the break flag counts for nothing: watching with a break then reads as monitor,
// and a break alone as disabled.
TEST_F(PatchlineView, ExplainsTheBadgeOfItsWatchpoint) {
    const char* const clues[] = {"monitor",  "print",         "monitor_break",
                                 "disabled", "break_enabled", "break_disabled"};
    const struct {
        long flags;
        bool traces;
        const char* clue;
        // Whether the edition can pause at a break; true unless a case says otherwise, as the last
        // two do.
        bool pauses = true;
    } cases[] = {
        {WIRETAP_WATCH, true, "monitor"},
        {WIRETAP_WATCH, false, "monitor"},
        {WIRETAP_WATCH | WIRETAP_PRINT, true, "print"},
        {WIRETAP_WATCH | WIRETAP_BREAK, true, "monitor_break"},
        {WIRETAP_WATCH | WIRETAP_BREAK | WIRETAP_PRINT, true, "monitor_break"},
        {WIRETAP_BREAK, true, "break_enabled"},
        {WIRETAP_BREAK, false, "break_disabled"},
        {0, true, "disabled"},
        {WIRETAP_WATCH | WIRETAP_BREAK, true, "monitor", false},
        {WIRETAP_BREAK, true, "disabled", false},
    };
    jclue_initclass();
    jpatchline_addwiretap(line, -1, WIRETAP_WATCH);
    ASSERT_TRUE(component(line)->getBadge());
    // Tracing and edition are global, so both are kept here and put back at the end for the tests
    // that follow.
    const auto traced = g_msg_debug_tracing.load();
    const uint32_t edition = g_zub_target_flags;
    for (const auto& each : cases) {
        // The flag is added but not taken away, so the cases that don't pause rely on an edition
        // that starts without it.
        g_zub_target_flags = each.pauses ? edition | EDITION_PRODUCT_FOLDERS : edition;
        wiretap_set_flags(line->wiretap, each.flags);
        g_msg_debug_tracing = each.traces;
        std::string told;
        // The clue window shows a text, not the id it was looked up by. So the table is filled
        // with one id at a time, and the id that makes a text appear is the one the badge asks
        // for. Two such ids would run together in told and fail the comparison.
        for (const char* const clue : clues) { // it stays clear where the table lacks what is told
            _dictionary* const table =
                parse((R"({"class": "patchline_badge", "elements": [{"id": ")" + std::string(clue) +
                       R"(", "text": "Some text."}]})")
                          .c_str());
            jclue_class_fromdictionary(table);
            object_free(table);
            component(line)->setMouseIsOver(true);
            if (!jclue_isclear())
                told += clue;
            component(line)->setMouseIsOver(false);
            EXPECT_TRUE(jclue_isclear());
        }
        EXPECT_EQ(told, each.clue) << each.flags;
    }
    g_zub_target_flags = edition;
    g_msg_debug_tracing = traced;
}

// The disc's middle is 8 units from the badge's corner and its edge lies between 7 and 9 units
// from there. At zoom 2 that means a middle at 16 pixels, a hit at 14 beside it and a miss at 18,
// tried in four directions.
TEST_F(PatchlineView, IsHitOnTheDiscOfItsBadgeAlone) {
    jpatchline_addwiretap(line, -1, WIRETAP_WATCH);
    for (const double zoom : {1.0, 2.0}) {
        patcherview_set_zoomfactor(view, zoom);
        const PatchlineBadgeComponent& badge = *component(line)->getBadge();
        const juce::Point<int> middle =
            badge.getPosition().translated((int)(8 * zoom), (int)(8 * zoom));
        for (const int way : {0, 7, 9})
            for (const juce::Point<int> side : {juce::Point(1, 0), {-1, 0}, {0, 1}, {0, -1}})
                EXPECT_EQ(badge.isHitBy(middle + side * (int)(way * zoom)), way < 8) << way;
    }
}

// In a bubble beside its badge, for a moment: bubble.txt.
TEST_F(PatchlineView, TellsWhatPassesItsWatchpoint) {
    // Needs windows that can have the focus and cover each other; without a display the test ends
    // here and passes.
    if (!runs_on_display())
        return;
    load_theme("default.zubtheme");
    ZubLookAndFeel looks;
    juce::LookAndFeel::setDefaultLookAndFeel(&looks);
    // The receiving box has to understand set, or the messages sent below would not arrive. The
    // lambda is first turned into a function pointer, as it can't be cast to method in one step.
    const auto hear = [](void*, symbol*, long, atom*) {};
    class_addmethod(object_class(line->box2), (method)(void (*)(void*, symbol*, long, atom*))hear,
                    "set", ATYPE_GIMME, 0);
    view->canvas->setTopLeftPosition(200, 150);
    view->canvas->setVisible(true);
    view->canvas->addToDesktop(0);
    view->canvas->toFront(true);
    ASSERT_TRUE(wait_until([&] { return view->canvas->getPeer()->isFocused(); }));
    // Searches the desktop anew on each call, because the bubble is a window of its own that comes
    // and goes; a kept pointer could outlive it.
    const auto bubble = []() -> MyBubbleMessageComponent* {
        juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (auto* const found =
                    dynamic_cast<MyBubbleMessageComponent*>(desktop.getComponent(i)))
                return found;
        return nullptr;
    };
    const auto text = [&] {
        return bubble() && bubble()->isVisible() ? bubble()->getText() : juce::String("nothing");
    };
    std::string all;
    const auto look = [&](const std::string& state) { all += state + "\n" + shown(*bubble()); };
    // Sends "set" with one word through the cord's outlet and runs the queue, as the bubble is
    // filled from there and not during the send. For "short" the text has to be "set short".
    const auto shows = [&](const char* words) { // once that was sent
        atom word;
        atom_setsym(&word, gensym(words));
        outlet_anything(line->outlet, "set"_sym, 1, &word);
        sysqelem_dequeue();
        return text() == "set " + juce::String(words);
    };
    const auto traced = g_msg_debug_tracing.load();
    jpatchline_addwiretap(line, 7, WIRETAP_WATCH);

    // While tracing is off nothing would be reported, and the mouse over the cord brings up a
    // bubble that says so. With the flags at 0 it doesn't, and with tracing on the mouse alone
    // shows nothing.
    g_msg_debug_tracing = 0;
    component(line)->setMouseIsOver(true);
    ASSERT_EQ(text(), "Trace Messages is off");
    look("the mouse comes");
    component(line)->setMouseIsOver(false);
    EXPECT_TRUE(wait_until([&] { return !bubble(); })); // by itself
    wiretap_set_flags(line->wiretap, 0);
    component(line)->setMouseIsOver(true);
    EXPECT_EQ(text(), "nothing"); // tracing would change nothing
    component(line)->setMouseIsOver(false);
    wiretap_set_flags(line->wiretap, WIRETAP_WATCH);

    g_msg_debug_tracing = 1;
    component(line)->setMouseIsOver(true);
    EXPECT_EQ(text(), "nothing");
    component(line)->setMouseIsOver(false);
    // Each try sends the message again, so one that comes too early for the bubble does no harm.
    ASSERT_TRUE(wait_until([&] { return shows("short"); }));
    look("a message");
    ASSERT_TRUE(shows("a much longer one"));
    look("a longer one");
    juce::Component menu;
    // Stands in for an open menu: while a component is modal, a message must not raise the bubble.
    menu.enterModalState(false);
    EXPECT_FALSE(shows("unseen")); // it would cover the menu
    menu.exitModalState(0);

    // A window of the canvas's size is laid on top. The bubble has to go, as it would otherwise
    // float over something that isn't its patcher, and comes back once the canvas is in front
    // again.
    juce::Component above;
    above.setBounds(view->canvas->getScreenBounds());
    above.setVisible(true);
    above.addToDesktop(0);
    above.toFront(true);
    EXPECT_TRUE(wait_until([&] {
        shows("covered");
        return text() == "nothing";
    }));
    above.removeFromDesktop();
    view->canvas->toFront(true);
    EXPECT_TRUE(wait_until([&] { return shows("seen again"); }));
    // The bubble must go with its cord at once, without waiting for its time to run out.
    object_free(line);
    EXPECT_EQ(bubble(), nullptr);
    g_msg_debug_tracing = traced;
    // The default is a plain pointer to looks, a local, so it is reset before looks goes out of
    // scope.
    juce::LookAndFeel::setDefaultLookAndFeel(nullptr);
    expect_stored("tests/view/cords/bubble.txt", all);
}

TEST_F(PatchlineView, AClickOnItsBadgeSelectsItAloneAndOpensItsMenu) {
    if (!runs_on_display())
        return;
    jmenu_init();
    // The command's target is a symbol's name, and the view is bound to that symbol below, so the
    // chosen item reaches this view.
    _dictionary* const menus = parse(R"({
        "commands": [{"message": "removesegment", "label": "Remove", "target": "badgeview"}],
        "menus": [{"id": "linecontextmenu", "label": "Cord", "commands": ["removesegment"]}]})");
    jmenu_interface_fromdictionary(menus);
    object_free(menus);
    "badgeview"_sym->thing = (object*)view;
    set_points(line, {30, 80, 130, 80});
    // A disabled cord has a badge without a watchpoint, which gives the click something to land
    // on.
    object_attr_setlong(line, "disabled"_sym, 1);
    atom other;
    atom_setobj(&other, line->box1);
    // A box is selected beforehand, so the test can tell that the click replaces the selection and
    // doesn't add to it.
    view->canvas->setSelectedBoxes(1, &other);

    // The keys are queued before the click, because the menu takes over once it is open: down
    // picks its one item and return runs it.
    type({juce::KeyPress::downKey, juce::KeyPress::returnKey});
    press(view, 85, 85); // beside the cord
    EXPECT_EQ(view->canvas->getBoxSelection().getNumSelected(), 0);
    EXPECT_TRUE(component(line)->isSelected());
    // The mouse at x 85 is 45 away from the corner at 130 and 55 from the one at 30, so the former
    // is removed and the latter remains.
    ASSERT_EQ(line->trail->count, 1); // the corner next to the mouse is gone
    EXPECT_NEAR(line->trail->points[0].x, 30, 1);
    // The removal has to be one step of the undo history, which brings the second corner back.
    jpatchercontroller_undo(jpatcher_get_controller(patcher));
    EXPECT_EQ(line->trail->count, 2);
    "badgeview"_sym->thing = nullptr;
}

// Against signs.txt.
TEST_F(PatchlineView, HasSignsThatSayWhatItDoes) {
    load_theme("default.zubtheme");
    std::string all;
    const auto look = [&](const std::string& state, const juce::Component* sign) {
        all += state + "\n" +
               (sign && sign->isVisible() ? shown(const_cast<juce::Component&>(*sign))
                                          : "  nothing\n");
    };
    const auto traced = g_msg_debug_tracing.load();
    const struct {
        long id, flags;
    } watchpoints[] = {{7, WIRETAP_WATCH},
                       {12, WIRETAP_WATCH | WIRETAP_PRINT},
                       {123, WIRETAP_BREAK},
                       {7, WIRETAP_WATCH | WIRETAP_BREAK},
                       {7, WIRETAP_BREAK | WIRETAP_PRINT},
                       {7, 0}};
    look("without a watchpoint", component(line)->getBadge());
    for (const auto& each : watchpoints) {
        jpatchline_addwiretap(line, each.id, WIRETAP_WATCH);
        wiretap_set_flags(line->wiretap, each.flags);
        // Bit 0 is tracing and bit 1 the lock, so 2 is locked without tracing and 3 is both. The
        // last round leaves the view locked, which the state "hidden and locked" further down
        // relies on.
        for (const int state : {0, 1, 2, 3}) {
            g_msg_debug_tracing = state & 1;
            patcherview_set_locked(view, state >> 1);
            look("watchpoint " + std::to_string(each.id) + " does " + std::to_string(each.flags) +
                     (state & 1 ? " traced" : "") + (state & 2 ? " locked" : ""),
                 component(line)->getBadge());
        }
        // Removed after each row, so the next one starts with a fresh watchpoint and its own
        // number.
        jpatchline_removewiretap(line);
    }
    jpatchline_addwiretap(line, 7, WIRETAP_WATCH);
    g_msg_debug_tracing = 1;
    patcherview_set_zoomfactor(view, 2);
    look("twice as large", component(line)->getBadge());
    patcherview_set_zoomfactor(view, 1);
    object_attr_setlong(line, "hidden"_sym, 1);
    look("hidden and locked", component(line)->getBadge());
    patcherview_set_locked(view, 0);
    look("hidden", component(line)->getBadge());
    object_attr_setlong(line, "hidden"_sym, 0);
    // Watchpoint 7 is still there in the first round and is removed at its end, so the second
    // shows what being disabled looks like by itself.
    for (const bool watched : {true, false}) {
        object_attr_setlong(line, "disabled"_sym, 1);
        for (const char locked : {0, 1}) {
            patcherview_set_locked(view, locked);
            look(std::string("disabled") + (watched ? " and watched" : "") +
                     (locked ? " and locked" : ""),
                 component(line)->getBadge());
        }
        object_attr_setlong(line, "disabled"_sym, 0);
        jpatchline_removewiretap(line);
    }
    g_msg_debug_tracing = traced;

    jpatchline_paintmethod several{jpatchline_paint_multichannelsignal, 3, 3};
    line->paintmethod = &several;
    // This sign isn't the cord's badge but a component in the tools layer, looked up by its kind
    // on each call, since it appears and vanishes with the mouse.
    const auto sign = [&] {
        return find_kind(view->canvas->getPatchingToolsLayer(), "PatchlineInfoBadgeComponent");
    };
    patcherview_set_locked(view, 0);
    look("several channels", sign());
    component(line)->setMouseIsOver(true);
    look("below the mouse", sign());
    component(line)->setMouseIsOver(false);
    look("no longer", sign());
    // Keeps the sign up without the mouse, until the call with false further down.
    component(line)->updateTemporaryBadge(true);
    patcherview_set_zoomfactor(view, 2);
    look("probed, and twice as large", sign());
    object_attr_setlong(line, "hidden"_sym, 1);
    patcherview_set_locked(view, 1);
    look("hidden and locked", sign());
    component(line)->updateTemporaryBadge(false);
    look("no longer probed", sign());
    expect_stored("tests/view/cords/signs.txt", all);
}

TEST_F(PatchlineView, ShowsWhereAMessageStopsAndGoesOn) {
    const auto dot = [&] {
        return find_kind(view->canvas->getPatchingToolsLayer(), "PatchlineMessageAnimation");
    };
    // Waits until the dot is within 2 pixels of a share of the path's length, 0.5 being half way.
    // The path is read when this is called, so after a box has moved the new path counts.
    const auto rests_at = [&](float part) {
        const juce::Path path = jgraphics_juce_path_from_path(jpatchline_getpath(line));
        const juce::Point<float> place = path.getPointAlongPath(part * path.getLength());
        return wait_until([&] {
            // The disc is drawn 12 wide from (1, 1), so its middle is at 1 + 6 = 7 and not at that
            // of the 16 pixel component.
            return dot() && view->canvas->getLocalPoint(dot(), juce::Point<int>(7, 7))
                                    .getDistanceFrom(place.roundToInt()) <= 2;
        });
    };
    jpatchline_pulsate(line, 1);
    ASSERT_NE(dot(), nullptr);
    EXPECT_EQ(shown(*dot()), "  PatchlineMessageAnimation " +
                                 juce::String(dot()->getX()).toStdString() + " " +
                                 juce::String(dot()->getY()).toStdString() +
                                 " 16 16\n      shape 1 1 12 12 2443be #c43bb699\n");
    EXPECT_TRUE(rests_at(0));
    EXPECT_TRUE(rests_at(0.5f)); // and again and again
    EXPECT_TRUE(rests_at(0));
    EXPECT_TRUE(rests_at(0.5f));
    const _rect further{20, 150, 50, 20};
    jbox_set_patching_rect(line->box2, &further);
    EXPECT_TRUE(rests_at(0.5f));
    // A hidden cord shows no dot, even if the pulse is stopped and started meanwhile. The pulse
    // itself stays on, so showing the cord brings the dot back.
    component(line)->setVisible(false);
    EXPECT_EQ(dot(), nullptr);
    jpatchline_pulsate(line, 0);
    jpatchline_pulsate(line, 1);
    EXPECT_EQ(dot(), nullptr);
    component(line)->setVisible(true);
    EXPECT_NE(dot(), nullptr);
    const juce::Rectangle<int> all = component(line)->getBounds();
    // Stopping doesn't remove the dot at once: it runs the second half of the cord first and then
    // vanishes.
    jpatchline_pulsate(line, 0); // it goes on from the middle
    EXPECT_GE(dot()->getBounds().getCentreY(), all.getCentreY() - 2);
    EXPECT_TRUE(wait_until([&] { return !dot(); }));

    // With a break on the cord the dot stops at the badge instead of half way. These corners keep
    // the two places apart, as on a plain cord they could coincide and the check would prove
    // nothing.
    set_points(line, {25, 60, 300, 60, 300, 100}); // the badge isn't in the middle
    jpatchline_addwiretap(line, 1, WIRETAP_BREAK);
    const juce::Rectangle<int> badge = component(line)->getBadge()->getBounds();
    jpatchline_pulsate(line, 1);
    EXPECT_TRUE(wait_until(
        [&] { return dot()->getBounds().getCentre().getDistanceFrom(badge.getCentre()) <= 2; }));
    jpatchline_removewiretap(line);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
