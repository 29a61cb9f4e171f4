/*
 * Opens panels around the canvas of a patcher view and checks where they lie, how they are drawn,
 * what moves them and what closes them. Popover::open() hands the settings of a test, with the
 * owner, to a new patcherview, and panel() finds the panel as the parent of its canvas. The owner
 * answers where the toolbar button is, at which side its bar lies and which window is its own, so
 * a test sets owner->button and owner->bar before it opens a view. Tests that need a window below
 * call show_window() first.
 */
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/patcher.h"
#include "tests/support/atoms.h"
#include "tests/support/stored.h"
#include "tests/ui/support/display.h"
#include "tests/ui/support/hand.h"
#include "tests/ui/support/shown.h"
#include "tests/view/support/view.h"
#include "ui/windows/JPopupHolderComponent.h"
#include "zub/atom.h"
#include "zub/class.h"
#include "zub/dictionary.h"
#include "zub/object.h"
#include "zub/object_attr.h"
#include "zub/typedmess.h"

#include <cstring>
#include <optional>

namespace {

// A view with a toolbar that holds one button, on a window of its own.
struct buttonowner {
    // Has to stay first, since pointers to this struct are passed around as plain objects.
    object header;
    void* obex;
    _rect rect;
    // On the screen, not within the window.
    _rect button;
    long bar;
    // Borrowed from the fixture. A test that destroys the window has to clear this as well.
    juce::Component* window;
};

zubclass* s_owner_class;

void owner_getcomponent(buttonowner* x, juce::Component** component) {
    *component = x->window;
}

// Leaves both results untouched for any command but palette, so a panel that names no command gets
// no button from here.
void owner_getbutton(buttonowner* x, symbol* command, _rect* rect, long* bar) {
    if (command != "palette"_sym)
        return;
    *rect = x->button;
    *bar = x->bar;
}

void make_owner_class() {
    zubclass* const c = class_new("buttonowner", nullptr, nullptr, sizeof(buttonowner), nullptr, 0);
    class_obexoffset_set(c, offsetof(buttonowner, obex));
    // One attribute over all four numbers of the rectangle, hence the size of 4.
    class_addrow(
        c, {.name = "rect", .type = "float64", .offset = offsetof(buttonowner, rect), .size = 4});
    class_addmethod(c, (method)owner_getcomponent, "getcomponent", ATYPE_CANT, 0);
    class_addmethod(c, (method)owner_getbutton, "gettoolbaritemscreenboundsandbar", ATYPE_CANT, 0);
    class_register("nobox"_sym, c);
    s_owner_class = c;
}

class Popover : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        // SetUp() runs before each test, but the class may be registered just once, which the
        // static sees to.
        static const bool made = (make_owner_class(), true);
        (void)made;
        owner = (buttonowner*)object_alloc(s_owner_class);
        owner->rect = {200, 150, 600, 400};
    }

    // Some tests leave their view open, and it refers to the window and the owner. So the base
    // class cleans up first and the owner goes last.
    void TearDown() override {
        ViewTest::TearDown();
        window.reset();
        // Null when the test has freed the owner itself.
        object_free(owner);
    }

    // The owner's window, which is on the screen.
    juce::Component& show_window() {
        window.emplace();
        window->setBounds(200, 150, 600, 400);
        window->addToDesktop(0);
        window->setVisible(true);
        owner->window = &*window;
        return *window;
    }

    // For a patcher of 300 x 200.
    _patcherview* open(const char* settings) {
        // The settings go in as an argument and not as the format, so a percent sign in them would
        // do no harm.
        _dictionary* const d = dictionary_sprintf("%s", settings);
        // Only a reference, so that freeing the dictionary below leaves the owner alive.
        dictionary_appendobject_flags(d, "ownerview"_sym, owner, KFLAG_REF);
        _jpatcher* const patcher = new_patcher();
        // The place of the canvas. The panel adds its border around that, so with a border of 0
        // both have the same bounds.
        patcher->defrect = {400, 300, 300, 200};
        atom arguments[3];
        atom_setobj(arguments, patcher);
        atom_setsym(arguments + 1, "jpopupholder"_sym);
        atom_setobj(arguments + 2, d);
        auto* const view =
            (_patcherview*)object_new_typed("nobox"_sym, "patcherview"_sym, 3, arguments);
        object_free(d);
        return view;
    }

    // The result belongs to the view and is gone once that is freed. It is null when the canvas
    // lies in something else.
    static JPopupHolderComponent* panel(_patcherview* view) {
        return dynamic_cast<JPopupHolderComponent*>(view->canvas->getParentComponent());
    }

    static std::string text(juce::Rectangle<int> r) { return r.toString().toStdString(); }

    buttonowner* owner = nullptr;
    std::optional<juce::Component> window;
};

} // namespace

// On a screen of 1280 x 800. The panel is the canvas with 2 pixels around it.
TEST_F(Popover, OpensWhereThereIsRoomAndPointsAtItsButton) {
    if (!runs_on_display())
        return;
    constexpr char arrow[] = "@drawarrow 1 @borderthickness 2. @toolbarcmd palette";
    constexpr char inside[] =
        "@drawarrow 1 @borderthickness 2. @positioninsidetoolbar 1 @toolbarcmd palette";
    // In the order of the numbers that the owner reports for its bar: 0 is the bottom and 3 the
    // right.
    enum { BOTTOM, TOP, LEFT, RIGHT };
    // In the first case the window's middle is at 200 + 300 = 500, and half the panel's width is
    // 152, so it begins at 348, right below the button at 150 + 28 = 178. Outside the toolbar it
    // would have to begin at 150 - 236 = -86, above the screen, so it goes below there too.
    const struct {
        long bar;
        _rect button;
        const char* settings;
        const char* panel;
        // The arrow must still meet a button far from the middle. For the one at 210, whose middle
        // is 224, the panel begins 13 before that, at 211. For the one at 760 it ends 13 after the
        // middle, at 787.
        juce::BorderSize<int> border; // thickest where the arrow is: top, left, bottom, right
    } cases[] = {
        // Centred on the window, and below or above the button.
        {TOP, {400, 150, 28, 28}, inside, "348 178 304 236", {18, 2, 2, 2}},
        {BOTTOM, {400, 522, 28, 28}, inside, "348 286 304 236", {2, 2, 18, 2}},
        {BOTTOM, {400, 522, 28, 28}, arrow, "348 550 304 236", {18, 2, 2, 2}},
        {LEFT, {200, 300, 28, 28}, inside, "228 248 336 204", {2, 18, 2, 2}},
        {RIGHT, {772, 300, 28, 28}, arrow, "800 248 336 204", {2, 18, 2, 2}},
        // At the edges of the screen the other side has to do.
        {TOP, {400, 150, 28, 28}, arrow, "348 178 304 236", {18, 2, 2, 2}},
        {LEFT, {200, 300, 28, 28}, arrow, "228 248 336 204", {2, 18, 2, 2}},
        // It keeps to both sides of a button that is far from the middle, and to a wide one.
        {TOP, {210, 150, 28, 28}, inside, "211 178 304 236", {18, 2, 2, 2}},
        {TOP, {760, 150, 28, 28}, inside, "483 178 304 236", {18, 2, 2, 2}},
        {TOP, {300, 150, 400, 28}, inside, "348 178 304 236", {18, 2, 2, 2}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.settings) + " " + std::to_string(c.bar) + " " +
                     std::to_string(c.button.x));
        // Set before the view is opened, which is when the panel asks for them.
        owner->bar = c.bar;
        owner->button = c.button;
        _patcherview* const view = open(c.settings);
        const JPopupHolderComponent& shown = *panel(view);
        EXPECT_EQ(text(shown.getBounds()), c.panel);
        EXPECT_TRUE(shown.getBorderSize() == c.border);
        juce::Path edge;
        shown.setupBorderPath(edge);
        const juce::Point<int> middle(juce::roundToInt(c.button.x + c.button.width / 2),
                                      juce::roundToInt(c.button.y + c.button.height / 2));
        // The canvas lies within the panel, so the panel's position is added to compare it with
        // the button, which is given on the screen.
        const juce::Rectangle<int> canvas = view->canvas->getBounds() + shown.getPosition();
        // A side thicker than the plain 2 pixels is the one with the arrow. At the top or bottom
        // the arrow is level with the button's middle in x, else in y.
        const bool upright = c.border.getTop() > 2 || c.border.getBottom() > 2;
        // Half way between the canvas and the button, the arrow is right before the button.
        const juce::Point<float> tip =
            upright ? juce::Point<float>((float)middle.x, c.border.getTop() > 2
                                                              ? (float)canvas.getY() - 5
                                                              : (float)canvas.getBottom() + 5)
                    : juce::Point<float>(c.border.getLeft() > 2 ? (float)canvas.getX() - 5
                                                                : (float)canvas.getRight() + 5,
                                         (float)middle.y);
        // The path counts from the panel's own corner, so its place on the screen is taken off
        // again.
        EXPECT_TRUE(edge.contains(tip - shown.getPosition().toFloat()));
        object_free(view);
    }
}

TEST_F(Popover, IsDrawnAsItsSettingsSay) {
    if (!runs_on_display())
        return;
    const char* const kinds[] = {
        "",
        "@borderthickness 1. @bordercornersize 0.",
        "@borderthickness 0. @bordercolor 1. 0. 0. 1.",
        "@bordercolor 1. 0. 0. 1. @bordercornersize 4.",
        "@drawarrow 1 @bordercolor 1. 0. 0. 1. @toolbarcmd palette",
        "@drawarrow 1 @borderthickness 1. @bordercornersize 0. @toolbarcmd palette",
        "@drawarrow 1 @toolbaroffset 7. @toolbarcmd palette",
        "@floats 1",
        "@floats 1 @drawarrow 1 @toolbarcmd palette",
        "@clickscreenshouldblockmouse 1",
    };
    owner->button = {400, 150, 28, 28};
    std::string all;
    // Kinds with a button are drawn for each of the four sides and for 4, which is none of them.
    // The others ask for no button, so one round is enough.
    for (const char* const each : kinds)
        for (long bar = 0; bar < (strstr(each, "palette") ? 5 : 1); ++bar) {
            owner->bar = bar;
            _patcherview* const view = open(each);
            JPopupHolderComponent& shown = *panel(view);
            all += std::string(each) + " " + std::to_string(bar) + " at " +
                   text(shown.getBounds()) + " canvas " + text(view->canvas->getBounds()) + "\n" +
                   drawn(shown.getWidth(), shown.getHeight(),
                         [&](juce::Graphics& g) { shown.paint(g); });
            // Where the panel grows from is noted for five values, and for the first bar only.
            for (int grow = 0; bar == 0 && grow < 5; ++grow) {
                shown.settings.animationgrowpos = grow;
                all += "  grows from " + text(shown.getAnimationBounds()) + "\n";
            }
            all += "  hit";
            // Half way down, it tries the outermost column on the left, one just inside it and the
            // last on the right. This shows whether clicks on the rim count as hits.
            for (const int x : {0, 3, shown.getWidth() - 1})
                all += shown.hitTest(x, shown.getHeight() / 2) ? " yes" : " no";
            all += " parts " + std::to_string(shown.getNumChildComponents()) + "\n";
            // Changed while the view is open, to note what this does to the panel and to the
            // canvas in it.
            shown.setBorderThickness(9);
            all += "  thicker " + text(shown.getBounds()) + " canvas " +
                   text(view->canvas->getBounds()) + "\n";
            object_free(view);
        }
    expect_stored("tests/ui/windows/popovers.txt", all);
}

TEST_F(Popover, FollowsTheWindowOfItsOwner) {
    if (!runs_on_display())
        return;
    juce::Component& around = show_window();
    owner->button = {400, 150, 28, 28};
    owner->bar = 1;
    // Without a border the panel has the same bounds as the canvas, so the numbers below are those
    // of the patcher.
    _patcherview* const view = open("@followownerview 1 @borderthickness 0. @candragbackground 1");
    object_method(view, "vis"_sym);
    JPopupHolderComponent& shown = *panel(view);
    EXPECT_EQ(text(shown.getBounds()), "400 300 300 200");
    EXPECT_TRUE(view->visible && shown.isVisible() && shown.isOnDesktop());
    // The window goes from 200, 150 to 230, 140, and the panel follows by the same 30 and -10.
    around.setTopLeftPosition(230, 140);
    EXPECT_EQ(text(shown.getBounds()), "430 290 300 200");
    // Only the right and bottom edges move here, and the panel does not go with them.
    around.setSize(700, 500);
    EXPECT_EQ(text(shown.getBounds()), "430 290 300 200");

    // From where the user has put it, too.
    shown.setTopLeftPosition(500, 400);
    // Takes the new place as the one to keep; the window lies at 230, 140 at this moment.
    shown.addWindowFollower();
    // Between these two messages the window may move without taking the panel along. After the
    // second one the distance counts from the new places: the move from 0, 0 to 10, 20 takes the
    // panel from 500, 400 to 510, 420.
    object_method(view->holder, "willsetwindowrect"_sym);
    around.setTopLeftPosition(0, 0);
    object_method(view->holder, "didsetwindowrect"_sym);
    EXPECT_EQ(text(shown.getBounds()), "500 400 300 200");
    around.setTopLeftPosition(10, 20);
    EXPECT_EQ(text(shown.getBounds()), "510 420 300 200");
    object_attr_setlong(view->holder, "followedges"_sym, 10); // right and bottom
    // The size stays the same, so the right and bottom edges move by 20 and 20 as well, and the
    // panel goes to 530, 440.
    around.setTopLeftPosition(30, 40);
    EXPECT_EQ(text(shown.getBounds()), "530 440 300 200");

    around.setVisible(false);
    EXPECT_FALSE(shown.isVisible());
    around.setVisible(true);
    EXPECT_TRUE(shown.isVisible());
    window.reset();
    // The owner would otherwise hand out a pointer to a window that is gone, while the view is
    // still open.
    owner->window = nullptr;
    object_method(view, "hidewindow"_sym);
    EXPECT_FALSE(view->visible || shown.isOnDesktop());
}

TEST_F(Popover, LeavesADialogThatItBelongsToInFront) {
    if (!runs_on_display())
        return;
    juce::Component& around = show_window();
    _patcherview* const view = open("@followownerview 1");
    object_method(view, "vis"_sym);
    // The panel must really be a window of its own, or nothing could be raised and the test would
    // pass for no reason.
    ASSERT_TRUE(panel(view)->getPeer());
    // Here the dialog is the owner's window itself, not a third one.
    around.enterModalState(false);
    around.toFront(false); // endless, when each raises the other
    EXPECT_TRUE(view->visible);
    around.exitModalState(0);
    object_free(view);
}

TEST_F(Popover, GoesByTheFirstClickOutsideOnlyWhenToldTo) {
    if (!runs_on_display())
        return;
    const juce::Component& around = show_window();
    for (const bool told : {false, true}) {
        _patcherview* const view =
            open(told ? "@autodismiss 1 @followownerview 1" : "@followownerview 1");
        object_method(view, "vis"_sym);
        // The clicks go to the native window, so it has to be on the screen before they are sent.
        ASSERT_TRUE(
            wait_until([&] { return is_on_screen(panel(view)->getPeer()->getNativeHandle()); }));
        click_window(panel(view)->getPeer()->getNativeHandle(), 50, 50);
        // Nothing is supposed to happen, so there is nothing to wait for. The loop runs for a
        // fixed time in which a wrong closing would show.
        juce::MessageManager::getInstance()->runDispatchLoopUntil(100);
        EXPECT_TRUE(view->visible);
        // At 20, 20 in the owner's window, which is 220, 170 on the screen. The panel begins at
        // about 400, 300, so this click lies outside it.
        click_window(around.getPeer()->getNativeHandle(), 20, 20);
        if (told)
            EXPECT_TRUE(wait_until([&] { return !view->visible; }));
        else
            juce::MessageManager::getInstance()->runDispatchLoopUntil(200);
        EXPECT_EQ(view->visible != 0, !told);
        object_free(view);
    }
}

TEST_F(Popover, GoesByEscapeWhenAClickOutsideClosesIt) {
    if (!runs_on_display())
        return;
    // The panel ignores keys here, so they are sent to the window below it.
    juce::ComponentPeer& around = *show_window().getPeer(); // which has the keys
    for (const bool told : {false, true}) {
        _patcherview* const view =
            open(told ? "@autodismiss 1 @ignorekeypresses 1" : "@ignorekeypresses 1");
        object_method(view, "vis"_sym);
        // A plain letter is no reason to close, whatever the settings say.
        around.handleKeyPress(juce::KeyPress('n'));
        EXPECT_TRUE(view->visible);
        around.handleKeyPress(juce::KeyPress(juce::KeyPress::escapeKey));
        EXPECT_EQ(view->visible != 0, !told);
        object_free(view);
    }
}

TEST_F(Popover, KeepsTheCanvasInPlace) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open("");
    // Where the canvas is on the screen, whatever border lies around it.
    const auto canvas = [&] { return view->canvas->getBounds() + panel(view)->getPosition(); };
    EXPECT_EQ(text(canvas()), "400 300 300 200");
    atom thickness;
    atom_setfloat(&thickness, 1);
    // Changing the border moves the panel's edges and not the canvas. With 1 pixel on each side,
    // the panel begins at 399, 299 and measures 302 x 202.
    object_attr_setvalueof(view->holder, "borderthickness"_sym, 1, &thickness);
    EXPECT_EQ(text(canvas()), "400 300 300 200");
    EXPECT_EQ(text(panel(view)->getBounds()), "399 299 302 202");

    // Shown again and again, it neither grows nor creeps.
    _jpatcher* const patcher = view->patcher;
    // The patcher has to keep the place of its canvas. Were the panel's bounds taken over instead,
    // it would be 399 and 302 here, and more would be added each time.
    object_method(view, "vis"_sym);
    object_method(view, "hidewindow"_sym);
    EXPECT_EQ(patcher->defrect.x, 400);
    EXPECT_EQ(patcher->defrect.width, 300);
}

TEST_F(Popover, TakesKeysUnlessToldNotTo) {
    if (!runs_on_display())
        return;
    show_window();
    for (const bool ignores : {false, true}) {
        _patcherview* const view =
            open(ignores ? "@followownerview 1 @ignorekeypresses 1" : "@followownerview 1");
        object_method(view, "vis"_sym);
        // The style belongs to the native window, so the view has to be shown before it can be
        // asked.
        const int flags = panel(view)->getPeer()->getStyleFlags();
        EXPECT_EQ((flags & juce::ComponentPeer::windowIgnoresKeyPresses) != 0, ignores);
        object_free(view);
    }
}

TEST_F(Popover, HasItsWholeSizeAfterEachAnimation) {
    if (!runs_on_display())
        return;
    _patcherview* const view =
        open("@borderthickness 0. @animationtime 40 @animationgrowpos 1 @followownerview 1");
    // Asks the holder and not the component, whose bounds may be anywhere between small and whole
    // while it grows.
    const auto size = [&] {
        _rect r{};
        object_method(view->holder, "getrect"_sym, &r);
        return std::vector{r.x, r.y, r.width, r.height};
    };
    const std::vector<double> whole{400, 300, 300, 200};
    juce::ComponentAnimator& animator = juce::Desktop::getInstance().getAnimator();
    // The round in the middle does not wait, so hiding interrupts the showing, and the last round
    // starts while an animation may still run. The rectangle has to be whole even then.
    for (const bool waits : {true, false, true}) {
        object_method(view, "vis"_sym);
        EXPECT_EQ(size(), whole);
        ASSERT_TRUE(!waits || wait_until([&] { return !animator.isAnimating(); }));
        EXPECT_EQ(size(), whole);
        object_method(view, "hidewindow"_sym);
        EXPECT_EQ(size(), whole);
        ASSERT_TRUE(!waits || wait_until([&] { return !animator.isAnimating(); }));
        // A second time, for a panel that is hidden or about to be. A size from the middle of the
        // animation must not end up in the patcher.
        object_method(view, "hidewindow"_sym);
        EXPECT_EQ(view->patcher->defrect.height, 200);
    }
    object_method(view, "vis"_sym);
    ASSERT_TRUE(wait_until([&] { return !animator.isAnimating(); }));
    EXPECT_EQ(text(panel(view)->getBounds()), "400 300 300 200");
    EXPECT_TRUE(panel(view)->isVisible());
}

TEST_F(Popover, HasTheSettingsThatItIsTold) {
    if (!runs_on_display())
        return;
    _patcherview* const view = open("");
    void* const holder = view->holder;
    // All of them are set on one holder, one after the other, so each line of the stored text
    // builds on those before it and their order matters. Some come twice, to switch a part on and
    // off again or to give a colour with three numbers instead of four.
    const std::pair<const char*, std::vector<atom>> settings[] = {
        {"toolbarcmd", {symbol_atom("palette")}},
        {"followownerview", {long_atom(1)}},
        {"ignorekeypresses", {long_atom(2)}},
        {"positioninsidetoolbar", {long_atom(1)}},
        {"drawarrow", {long_atom(1)}},
        {"floats", {long_atom(1)}},
        {"floats", {long_atom(0)}},
        {"candragbackground", {long_atom(1)}},
        {"clickscreenshouldblockmouse", {long_atom(1)}},
        {"clickscreenshouldblockmouse", {long_atom(0)}},
        {"bordercornersize", {float_atom(4.5)}},
        {"toolbaroffset", {long_atom(7)}},
        {"animationtime", {long_atom(40)}},
        {"animationgrowpos", {long_atom(3)}},
        {"followedges", {long_atom(9)}},
        {"borderthickness", {float_atom(5.5)}},
        {"bordercolor", {float_atom(1), float_atom(0), float_atom(0.2), float_atom(0.8)}},
        {"bordercolor", {float_atom(0), float_atom(1), float_atom(0)}},
        {"autodismiss", {long_atom(1)}},
    };
    std::string all;
    // A copy, since the call takes a pointer to values that it could change.
    for (auto [name, values] : settings) {
        all += std::string(name) + " " + describe(holder, name);
        object_attr_setvalueof(holder, gensym(name), (long)values.size(), values.data());
        all += ", then " + describe(holder, name) + ", at " + text(panel(view)->getBounds()) +
               " with " + std::to_string(panel(view)->getNumChildComponents()) + " parts\n";
        // Setting one of these without a value has to fail. The colours, which take several
        // numbers, and autodismiss are left out of this.
        if (values.size() == 1 && strcmp(name, "autodismiss")) {
            EXPECT_NE(object_attr_setvalueof(holder, gensym(name), 0, values.data()), 0) << name;
        }
    }
    expect_stored("tests/ui/windows/popoversettings.txt", all);

    JPopupHolderComponent& shown = *panel(view);
    // Starts as 1, so that the 0 must come from the method.
    char ok = 1;
    object_method(holder, "helpok"_sym, &ok);
    EXPECT_EQ(ok, 0);
    EXPECT_TRUE(object_method(holder, "paintsbackground"_sym));
    for (const bool wants : {true, false}) {
        // Starts as the panel, so the method has to write null itself when the panel does not want
        // the keys.
        juce::Component* keys = &shown;
        shown.setWantsKeyboardFocus(wants);
        object_method(holder, "getdefaultfocuscomponent"_sym, &keys);
        EXPECT_EQ(keys, wants ? &shown : nullptr);
    }
    // Any pointer but null will do here, as it is not followed. The panel is not on the desktop
    // yet, so the method has to put null in its place.
    auto* peer = (juce::ComponentPeer*)holder;
    object_method(holder, "getcomponentpeer"_sym, &peer);
    EXPECT_EQ(peer, nullptr);
    EXPECT_EQ(object_attr_getobj(holder, "ownerview"_sym), owner);
    // The exchange leaves null behind, so that TearDown() does not free the owner a second time.
    object_free(std::exchange(owner, nullptr)); // before the panel
    EXPECT_EQ(object_attr_getobj(holder, "ownerview"_sym), nullptr);
}

TEST_F(Popover, ComesBackFromBeyondTheScreen) {
    if (!runs_on_display())
        return;
    // On a screen of 1280 x 800, a panel of 300 x 200 that is too far right goes to 1280 - 300 =
    // 980, and one too far down to 800 - 200 = 600. At 1240 there are 40 pixels to be seen and it
    // stays, but at 1261 just 19. In the last case 980 would cover the button at 1200, so the
    // panel ends 5 before it: 1200 - 5 - 300 = 895.
    const struct {
        double button;
        juce::Point<int> from;
        const char* to;
    } cases[] = {
        {40, {1500, 100}, "980 100 300 200"},   {40, {100, 900}, "100 600 300 200"},
        {40, {1240, 100}, "1240 100 300 200"}, // enough of it is seen
        {40, {1261, 100}, "980 100 300 200"},   {40, {100, -300}, "100 0 300 200"},
        {40, {-400, 240}, "73 240 300 200"}, // beside its button
        {1200, {1500, 240}, "895 240 300 200"},
    };
    for (const auto& c : cases) {
        owner->button = {c.button, 250, 28, 28};
        _patcherview* const view = open("@borderthickness 0. @toolbarcmd palette");
        // Moved by hand after opening, as if it had been left there, and only then shown.
        panel(view)->setTopLeftPosition(c.from);
        object_method(view->holder, "vis"_sym);
        EXPECT_EQ(text(panel(view)->getBounds()), c.to) << c.from.toString();
        object_free(view);
    }
}

TEST_F(Popover, GoesWhereItsEdgeIsPulled) {
    if (!runs_on_display())
        return;
    juce::Component& around = show_window();
    juce::Component other;
    other.setBounds(0, 0, 50, 50);
    other.addToDesktop(0);
    other.setVisible(true);
    // The index on the desktop, where a higher one lies further in front, or -1 for a window that
    // is not there.
    const auto place_of = [](const juce::Component& window) { // from the back
        const juce::Desktop& desktop = juce::Desktop::getInstance();
        for (int i = 0; i < desktop.getNumComponents(); ++i)
            if (desktop.getComponent(i) == &window)
                return i;
        return -1;
    };
    for (const bool can : {false, true}) {
        _patcherview* const view =
            open(can ? "@followownerview 1 @borderthickness 8. @candragbackground 1"
                     : "@followownerview 1 @borderthickness 8.");
        object_method(view, "vis"_sym);
        JPopupHolderComponent& shown = *panel(view);
        // 3, 3 lies within the border of 8 pixels, so the mouse takes hold of the panel and not of
        // the canvas.
        const juce::Point<int> before = shown.getPosition(), way(20, 40), start(3, 3);
        // Puts the other window before the owner's one, so that the press on the panel has
        // something to change.
        other.toFront(false);
        const auto send = [&](juce::Point<int> at, int buttons) { // it moves meanwhile
            // The place is meant from where the panel was at first, but the mouse needs it from
            // where the panel is now. Once it has moved by 20, 40, the point 23, 43 is at 3, 3
            // within it again.
            send_mouse(shown, before + at - shown.getPosition(), buttons);
        };
        send(start, 0);
        send(start, juce::ModifierKeys::leftButtonModifier);
        // Pressing on the edge brings the owner's window forward, even when the panel may not be
        // dragged.
        EXPECT_GT(place_of(around), place_of(other));
        send(start + way, juce::ModifierKeys::leftButtonModifier);
        send(start + way, 0);
        const juce::Point<int> there = before + (can ? way : juce::Point<int>());
        EXPECT_EQ(shown.getPosition(), there);
        // After the drag the panel follows from its new place, so the distance must have been
        // taken again.
        around.setTopLeftPosition(around.getPosition().translated(5, 6));
        EXPECT_EQ(shown.getPosition(), there.translated(5, 6));
        object_free(view);
    }
}

TEST_F(Popover, LeavesShortcutsToTheWindowBelow) {
    if (!runs_on_display())
        return;
    juce::ComponentPeer& around = *show_window().getPeer();
    for (const bool ignores : {false, true}) {
        _patcherview* const view =
            open(ignores ? "@autodismiss 1 @ignorekeypresses 1" : "@autodismiss 1");
        object_method(view, "vis"_sym);
        // The shortcut is sent to the window below. When the panel leaves the keys to that window,
        // a shortcut used there closes it; when it takes keys itself, it stays. The plain letter
        // in the test with Escape closes neither.
        around.handleKeyPress(juce::KeyPress('n', juce::ModifierKeys::commandModifier, 0));
        EXPECT_EQ(view->visible != 0, !ignores);
        object_free(view);
    }
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
