/*
 * Wraps the component of a patcher view in a panel with a border, room for a shadow and perhaps an
 * arrow, and puts it on the desktop. The content's rectangle is what callers set and get;
 * getBorderSize turns it into the panel's bounds, and resized goes the other way. Placing the
 * panel near a toolbar button settles arrowSide and arrowTip, which the layout and the border path
 * then use. vis and invis bring it up and take it down. While an animation changes the bounds,
 * wholeBounds holds the real ones, so whatever sets bounds or thickness ends the animation first.
 */
#include "ui/windows/JPopupHolderComponent.h"

#include "graphics/context.h"
#include "graphics/windowrect.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/lookandfeel/floating.h"
#include "ui/menus/ZubMenuModel.h"
#include "ui/menus/menushadow.h"
#include "ui/windows/childwindows.h"
#include "view/patcherview.h"
#include "zub/jpatcher.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Rounds outwards, so no part is cut off: from 10.4 to 30.6 becomes 10 to 31.
static juce::Rectangle<int> around(const _rect& r) {
    return juce::Rectangle<double>(r.x, r.y, r.width, r.height).getSmallestIntegerContainer();
}

static const juce::Displays::Display* display_of(juce::Rectangle<int> area) {
    return juce::Desktop::getInstance().getDisplays().getDisplayForPoint(area.getCentre());
}

// --- Life

JPopupHolderComponent::JPopupHolderComponent(_patcherview* shownView) : view(shownView) {
    // Both pointers start as null, so a view that does not fill them in leaves the panel without
    // content.
    PatcherComponent* shown = nullptr;
    object_method(view, "patchercomponent"_sym, &shown);
    setPatcherComponent(shown);
    juce::Component* background = nullptr;
    object_method(view, "patchercontentcomponent"_sym, &background);
    content = background;
    // Mouse events on the background itself, though not on its children, also reach mouseDown and
    // mouseDrag here. That is how the panel is dragged by its content.
    if (content)
        content->addMouseListener(this, false);
}

JPopupHolderComponent::~JPopupHolderComponent() {
    if (content)
        content->removeMouseListener(this);
    // The component holds a plain pointer to the effect in corners, which has to be cleared before
    // corners goes.
    setPatcherComponent(nullptr);
}

namespace {
class RoundCorners : public juce::ImageEffectFilter {
    void applyEffect(juce::Image& picture, juce::Graphics& g, float scale, float alpha) override {
        juce::Path shape;
        // The picture is in physical pixels, so the radius grows with the scale: 7 becomes 14 at a
        // scale of 2.
        shape.addRoundedRectangle(picture.getBounds().toFloat(), 7 * scale);
        const juce::Graphics::ScopedSaveState saved(g);
        g.reduceClipRegion(shape);
        g.setOpacity(alpha);
        g.drawImageAt(picture, 0, 0);
    }
};
} // namespace

// To be called after settings.floats has changed. The content stays where it is on the screen, and
// the panel grows or shrinks around it by the room for the shadow.
void JPopupHolderComponent::floatsChanged() {
    const bool round = getRoomAround() > 0;
    if (round == (corners != nullptr) || !canvas)
        return;
    const juce::Rectangle<int> bounds = canvas->getBounds() + getPosition();
    // The old effect lives on in before until the end of the method, so the component never points
    // to a deleted one.
    auto before = std::exchange(corners, round ? std::make_unique<RoundCorners>() : nullptr);
    canvas->setComponentEffect(corners.get());
    setPatcherComponentBounds(bounds);
}

// Lets go of the former component without deleting it, then fits the panel around the bounds that
// the new one already has. Null just lets go.
void JPopupHolderComponent::setPatcherComponent(PatcherComponent* component) {
    if (canvas && canvas != component) {
        canvas->setComponentEffect(nullptr);
        removeChildComponent(canvas);
    }
    canvas = component;
    if (!component)
        return;
    // Read before the component is laid out here, since resized will give it new bounds inside the
    // panel.
    const juce::Rectangle<int> bounds = component->getBounds();
    component->setComponentEffect(corners.get());
    // Index 0 is the back, so a click screen stays in front of it.
    addAndMakeVisible(component, 0);
    setPatcherComponentBounds(bounds);
}

// --- Places

int JPopupHolderComponent::getRoomAround() const {
    return settings.floats ? get_roomforshadow() : 0;
}

juce::BorderSize<int> JPopupHolderComponent::getBorderSize() const {
    const int thickness = juce::roundToInt(settings.borderthickness) + getRoomAround();
    // The arrow widens a single side: with a thickness of 2 and no shadow, the side with the arrow
    // gets 2 + arrowSize and the others 2.
    const auto side = [&](Side which) {
        return thickness + (settings.drawarrow && arrowSide == which ? arrowSize : 0);
    };
    return {side(top), side(left), side(bottom), side(right)};
}

// Takes the content's rectangle, not the panel's: 100 by 50 at (40, 40) with a border of 2 all
// round makes a panel of 104 by 54 at (38, 38).
void JPopupHolderComponent::setPatcherComponentBounds(juce::Rectangle<int> bounds) {
    setBounds(getBorderSize().addedTo(bounds));
}

void JPopupHolderComponent::setrect(const _rect* rect) {
    endAnimation();
    setPatcherComponentBounds(around(*rect));
    // Otherwise the follower would go on with the distance from the former place.
    if (windowFollower)
        windowFollower->takeDistance();
}

// Leaves the rect untouched when there is no content.
void JPopupHolderComponent::getrect(_rect* rect) {
    if (!canvas)
        return;
    // In an animation the current bounds are a passing state, so the answer comes from
    // wholeBounds.
    const juce::Rectangle<int> r = isCollapsed() ? getBorderSize().subtractedFrom(wholeBounds)
                                                 : canvas->getBounds() + getPosition();
    *rect = rect_of(r);
}

void JPopupHolderComponent::resized() {
    const juce::Rectangle<int> inside = getBorderSize().subtractedFrom(getLocalBounds());
    if (auto* const shown = dynamic_cast<PatcherComponent*>(canvas.get())) {
        // A new size can scroll the viewport, so its position is put back afterwards.
        const juce::Point<int> seen = shown->getViewport().getViewPosition();
        shown->setBounds(inside);
        shown->getViewport().setViewPosition(seen.x, seen.y);
    }
    if (clickScreen)
        clickScreen->setBounds(inside);
    // The area that takes clicks depends on the size. A hidden panel is left to vis, which sets it
    // once the panel is up.
    if (getRoomAround() && isVisible())
        take_clicks_in(*this, getPanel());
}

void JPopupHolderComponent::setBorderThickness(float thickness) {
    const float change = settings.borderthickness - thickness;
    if (change == 0)
        return;
    endAnimation();
    settings.borderthickness = thickness;
    // Moves the outer edge and leaves the content in place: from 4 to 1, each side comes in by 3;
    // from 1 to 4, it goes out by 3.
    setBounds(getBounds().reduced((int)change));
    // Called outright, because setBounds does not lay out again when the size stays the same, as
    // with a change of less than 1.
    resized();
    repaint();
}

// --- Beside a toolbar button

juce::Rectangle<int> JPopupHolderComponent::getToolbarButton(long& bar) const {
    _rect button{};
    const method find = settings.ownerview
                            ? zgetfn(settings.ownerview, "gettoolbaritemscreenboundsandbar"_sym)
                            : nullptr;
    if (find && settings.toolbarcmd)
        find(settings.ownerview, settings.toolbarcmd, &button, &bar);
    return button.width > 0 && button.height > 0 ? around(button) : juce::Rectangle<int>();
}

// The edge that carries the arrow: on the top one, the panel opens below the button. The other way
// when there is no room on this side of the button.
JPopupHolderComponent::Side JPopupHolderComponent::chooseSide(const juce::Rectangle<int>& button,
                                                              long bar, int width,
                                                              int height) const {
    constexpr Side outside[] = {top, bottom, right, left}; // of the bottom toolbar, the top one ...
    // Indexed by Side, so it depends on the order of the enumerators; the assertion below stops
    // the build if that order changes.
    constexpr Side opposite[] = {bottom, right, top, left};
    static_assert(opposite[top] == bottom && opposite[left] == right && opposite[right] == left);
    // A bar outside 0 to 3 has no entry in the table and gets the left edge, which opens the panel
    // to the right of the button.
    const Side wanted = bar < 0 || bar > 3               ? left
                        : settings.positioninsidetoolbar ? opposite[outside[bar]]
                                                         : outside[bar];
    const juce::Displays::Display* const display = display_of(button);
    if (!display)
        return wanted;
    const juce::Rectangle<int> area = display->userArea;
    const auto hasRoom = [&](Side side) {
        // What would be left after the panel is placed: with the display ending at 800, a button
        // down to 760 and a panel 100 high, room below is -60, so the other side is tried.
        const int room = side == top      ? area.getBottom() - button.getBottom() - height
                         : side == bottom ? button.getY() - area.getY() - height
                         : side == left   ? area.getRight() - button.getRight() - width
                                          : button.getX() - area.getX() - width;
        return room >= settings.toolbaroffset;
    };
    // Changes sides only if the other one has room. If neither has, the wanted side stays.
    return !hasRoom(wanted) && hasRoom(opposite[wanted]) ? opposite[wanted] : wanted;
}

// Along one axis: the middle of the button, where it is wide enough for the panel, else that of the
// window, with some of the panel on both sides of the button.
static int place_across(int start, int size, double windowstart, double windowsize, int panelsize) {
    constexpr int beyond = 15;
    // A button from 100 to 160 and a panel of 100: the middle is 130, so the panel starts at 80.
    if (2 * size > panelsize)
        return start + size / 2 - panelsize / 2;
    const int centred = (int)((windowsize - panelsize) * 0.5 + windowstart);
    // A button from 100 to 120, a panel of 200 and a window from 0 to 1000: centred would be 400,
    // but the panel may start at 85 at most, so that it reaches 15 beyond the button.
    return std::max(std::min(centred, start - beyond), start + size + beyond - panelsize);
}

void JPopupHolderComponent::positionNearToolbarButton() {
    if (!settings.toolbarcmd || settings.toolbarcmd == ps_)
        return;
    _rect window{};
    if (settings.ownerview)
        patcherview_get_rect(settings.ownerview, &window);
    long bar = 0;
    const juce::Rectangle<int> button = getToolbarButton(bar);
    const int more = settings.drawarrow ? arrowSize : 0;
    int width = getWidth() + 2 * more, height = getHeight() + 2 * more;
    // Settled before the place is worked out, as the axis depends on it; getBorderSize reads it
    // too.
    arrowSide = chooseSide(button, bar, width, height);

    juce::Point<int> place, tip = button.getCentre();
    if (arrowSide == top || arrowSide == bottom) {
        // The width still has room for an arrow at both ends, which this axis does not need.
        // Adding more here and taking it off twice below keeps the panel centred.
        place.x =
            place_across(button.getX(), button.getWidth(), window.x, window.width, width) + more;
        width -= 2 * more;
        tip.y = arrowSide == top ? button.getBottom() : button.getY();
        place.y = arrowSide == top ? tip.y + settings.toolbaroffset
                                   : tip.y - height - settings.toolbaroffset;
    } else {
        place.y =
            place_across(button.getY(), button.getHeight(), window.y, window.height, height) + more;
        height -= 2 * more;
        tip.x = arrowSide == left ? button.getRight() : button.getX();
        place.x = arrowSide == left ? tip.x + settings.toolbaroffset
                                    : tip.x - width - settings.toolbaroffset;
    }
    // Relative to the panel's corner, as the border path needs it. Whatever moves the panel away
    // from its button has to correct it.
    arrowTip = tip - place;
    setBounds({place.x, place.y, width, height});
    resized(); // the arrow may have changed sides
    repaint();
}

// A panel that lies beyond the display comes back, but not over its button.
void JPopupHolderComponent::adjustBoundsToKeepOnScreen() {
    constexpr int seen = 20, gap = 5;
    const juce::Rectangle<int> bounds = getBounds();
    const juce::Displays::Display* const display = display_of(bounds);
    // A panel partly outside is left alone as long as more than a margin of 20 is on the display.
    // On one from 0 to 1000, a panel from 900 to 1100 stays, while one from 985 to 1185 moves to
    // 800.
    if (!display || bounds.reduced(seen).intersects(display->userArea))
        return;
    const juce::Rectangle<int> area = display->userArea;
    const auto within = [](int start, int size, int from, int to) {
        // The start wins, so a panel larger than the display lines up with the left or top edge.
        return std::max(std::min(start, to - size), from);
    };
    juce::Rectangle<int> moved = bounds.withPosition(
        within(bounds.getX(), bounds.getWidth(), area.getX(), area.getRight()),
        within(bounds.getY(), bounds.getHeight(), area.getY(), area.getBottom()));
    long bar = 0;
    const juce::Rectangle<int> button = getToolbarButton(bar);
    if (button.intersects(moved)) {
        const int right = button.getRight() + gap;
        // Right of the button if the panel fits there, else left: with a button from 900 to 930
        // and a panel of 200 on a display that ends at 1000, x becomes 695.
        moved.setX(right + moved.getWidth() < area.getRight()
                       ? right
                       : button.getX() - moved.getWidth() - gap);
    }
    arrowTip += bounds.getPosition() - moved.getPosition(); // the button stays where it is
    setBounds(moved);
}

// --- Following the window

void JPopupHolderComponent::addWindowFollower() {
    juce::Component* component = nullptr;
    if (settings.ownerview && settings.followownerview)
        object_method(settings.ownerview, "getcomponent"_sym, &component);
    juce::Component* const window = component ? component->getTopLevelComponent() : nullptr;
    if (!window)
        windowFollower.reset();
    else if (!windowFollower || windowFollower->getTarget() != window)
        windowFollower = std::make_unique<WindowFollower>(this, window, settings.followedges);
}

void JPopupHolderComponent::followedEdgesChanged() {
    if (windowFollower)
        windowFollower->setEdges(settings.followedges);
}

// --- Appearing

void JPopupHolderComponent::vis(bool isModal) {
    endAnimation();
    adjustBoundsToKeepOnScreen();
    addWindowFollower();
    juce::Component* const window = windowFollower ? windowFollower->getTarget() : nullptr;
    // The window manager has to know all this before the panel appears.
    const bool ignoresKeys = settings.ignorekeypresses;
    addToDesktop(ignoresKeys ? juce::ComponentPeer::windowIgnoresKeyPresses : 0);
    // There is a peer only once the panel is on the desktop.
    if (juce::ComponentPeer* const peer = getPeer())
        peer->setInhibitBecomeFirstResponder(ignoresKeys);
    if (window)
        AssociateWithParent(this, window);
    if (settings.animationtime > 0)
        animateVisible();
    else
        setVisible(true);
    // resized does not set this while the panel is hidden, so it is done here after showing it.
    if (getRoomAround())
        take_clicks_in(*this, getPanel());
    if (isModal)
        enterModalState(true);
}

// Also works in the middle of an animation. The panel may be deleted within the call, so callers
// must not touch it afterwards.
void JPopupHolderComponent::invis() {
    const juce::WeakReference<juce::Component> alive(this);
    patcherview_set_visible(view, 0); // who hears of it may free the view
    if (!alive)
        return;
    windowFollower.reset();
    exitModalState(0);
    // Brings back the real bounds and hides a panel that was already shrinking, so the check below
    // does not start a second animation for it.
    endAnimation();
    if (settings.animationtime > 0 && isVisible())
        animateInvisible();
    setVisible(false);
    DisassociateFromParent(this);
    removeFromDesktop();
}

// A click elsewhere closes a modal panel.
void JPopupHolderComponent::inputAttemptWhenModal() {
    invis();
}

// Shortcuts are for the window below.
bool JPopupHolderComponent::keyPressed(const juce::KeyPress& key) {
    const bool isShortcut = settings.ignorekeypresses && key.getModifiers().isCommandDown();
    if ((key != juce::KeyPress::escapeKey && !isShortcut) || !isCurrentlyModal())
        return false;
    invis(); // may end this
    // Uses nothing of the panel, just the local flag and the key.
    if (isShortcut)
        jm_shortcuts().keyPressed(key, nullptr);
    return true;
}

// Lets floating windows go on working while the panel is modal. A component without a window is
// refused.
bool JPopupHolderComponent::canModalEventBeSentToComponent(const juce::Component* target) {
    const juce::ComponentPeer* const peer = target ? target->getPeer() : nullptr;
    return peer && peer->getStyleFlags() & juce::ComponentPeer::windowIsFloating;
}

// One pixel along the edge that stays put while the panel grows or shrinks. For 300 by 200 at
// (100, 50), 0 gives a line at x = 100 and 2 one at x = 399. Other values give the full bounds, so
// nothing moves.
juce::Rectangle<int> JPopupHolderComponent::getAnimationBounds() const {
    const juce::Rectangle<int> r = getBounds();
    switch (settings.animationgrowpos) {
    case 0:
        return r.withWidth(1);
    case 1:
        return r.withHeight(1);
    case 2:
        return r.withLeft(r.getRight() - 1);
    case 3:
        return r.withTop(r.getBottom() - 1);
    default:
        return r;
    }
}

void JPopupHolderComponent::animateVisible() {
    wholeBounds = getBounds();
    // Made small before it is shown, or the full panel would flash up first.
    setBounds(getAnimationBounds());
    setVisible(true);
    juce::Desktop::getInstance().getAnimator().animateComponent(
        this, wholeBounds, 1, settings.animationtime, false, 3, 0);
}

// A picture of the panel shrinks. At its end the animator gives the panel the last bounds, too, and
// makes it visible.
void JPopupHolderComponent::animateInvisible() {
    wholeBounds = getBounds();
    // Outlasts the animation itself: it stays set until endAnimation has hidden the panel and
    // restored its bounds.
    shrunk = true;
    juce::Desktop::getInstance().getAnimator().animateComponent(this, getAnimationBounds(), 1,
                                                                settings.animationtime, true, 3, 0);
}

bool JPopupHolderComponent::isCollapsed() {
    return shrunk || juce::Desktop::getInstance().getAnimator().isAnimating(this);
}

void JPopupHolderComponent::endAnimation() {
    if (!isCollapsed())
        return;
    // The animator is stopped first, without its last step, as it could otherwise change the
    // bounds or show the panel again.
    juce::Desktop::getInstance().getAnimator().cancelAnimation(this, false);
    if (std::exchange(shrunk, false))
        setVisible(false);
    setBounds(wholeBounds);
}

// --- Looks

juce::Colour JPopupHolderComponent::getBackgroundColor() const {
    // Half-transparent black, for a view without a patcher.
    _jrgba color{0, 0, 0, 0.5};
    if (view->patcher)
        jpatcher_get_bgcolor(view->patcher, &color);
    return juce_color_from_jrgba(color);
}

// Clockwise, from the corner at the top left.
void JPopupHolderComponent::setupBorderPath(juce::Path& path) const {
    constexpr float quarter = juce::MathConstants<float>::halfPi, half = arrowSize / 2.0f;
    const juce::Rectangle<float> r =
        canvas ? canvas->getBounds().toFloat() : juce::Rectangle<float>();
    // Leaves the path empty when there is no content or just the thin line at the start of an
    // animation.
    if (r.getWidth() <= 1 || r.getHeight() <= 1)
        return;
    const float corner = settings.bordercornersize;
    // Kept within the panel, as nothing can be drawn outside it.
    const juce::Point<float> tip = getLocalBounds().getConstrainedPoint(arrowTip).toFloat();
    const auto arrow = [&](Side side, juce::Point<float> from, juce::Point<float> to) {
        if (arrowSide != side)
            return;
        path.lineTo(from);
        path.lineTo(tip);
        path.lineTo(to);
    };
    // JUCE counts angles clockwise from the top, so quarter 0 is the corner at the top right.
    // Without a corner size the lines simply meet.
    const auto round = [&](float x, float y, int quarters) {
        if (corner > 0)
            path.addArc(x, y, 2 * corner, 2 * corner, (float)quarters * quarter,
                        (float)(quarters + 1) * quarter);
    };
    path.startNewSubPath(r.getX() + corner, r.getY());
    // The two feet are given in the direction of travel: left to right on top, right to left at
    // the bottom.
    arrow(top, {tip.x - half, r.getY()}, {tip.x + half, r.getY()});
    path.lineTo(r.getRight() - corner, r.getY());
    round(r.getRight() - 2 * corner, r.getY(), 0);
    arrow(right, {r.getRight(), tip.y - half}, {r.getRight(), tip.y + half});
    path.lineTo(r.getRight(), r.getBottom() - corner);
    round(r.getRight() - 2 * corner, r.getBottom() - 2 * corner, 1);
    arrow(bottom, {tip.x + half, r.getBottom()}, {tip.x - half, r.getBottom()});
    path.lineTo(r.getX() + corner, r.getBottom());
    round(r.getX(), r.getBottom() - 2 * corner, 2);
    arrow(left, {r.getX(), tip.y + half}, {r.getX(), tip.y - half});
    path.lineTo(r.getX(), r.getY() + corner);
    round(r.getX(), r.getY(), 3);
    path.closeSubPath();
}

void JPopupHolderComponent::paint(juce::Graphics& g) {
    if (settings.floats) {
        // Draws the panel in place of everything below, so a floating one gets neither the border
        // nor the arrow from here.
        paint_floating(g, getPanel(), getBackgroundColor());
        return;
    }
    const float thickness = settings.borderthickness, corner = settings.bordercornersize;
    g.setColour(getBackgroundColor());
    juce::Path path;
    if (settings.drawarrow) {
        setupBorderPath(path);
        g.fillPath(path);
    } else {
        g.fillRoundedRectangle(getLocalBounds().toFloat(), corner);
    }
    if (thickness <= 0 || settings.bordercolor.isTransparent())
        return;
    g.setColour(settings.bordercolor);
    // A stroke lies half on each side of its line. The rectangle is therefore drawn half the
    // thickness further in: with 4, inset by 2, it covers 0 to 4.
    if (settings.drawarrow)
        g.strokePath(path, juce::PathStrokeType(thickness));
    else
        g.drawRoundedRectangle(getLocalBounds().toFloat().reduced(thickness / 2), corner,
                               thickness);
}

// --- The mouse

void JPopupHolderComponent::mouseDown(const juce::MouseEvent&) {
    dragStart = getPosition();
    if (windowFollower && windowFollower->getTarget())
        windowFollower->getTarget()->toFront(true);
}

void JPopupHolderComponent::mouseDrag(const juce::MouseEvent& event) {
    if (!settings.candragbackground)
        return;
    // Counted from where the drag began, so steps do not add up: from (100, 100), an offset of
    // (30, -10) gives (130, 90).
    setTopLeftPosition(dragStart + event.getOffsetFromDragStart());
    if (windowFollower)
        windowFollower->takeDistance();
}

// Made when it is first needed and then kept. Turning the setting off lets clicks through to the
// content instead of deleting it.
void JPopupHolderComponent::setupClickScreenComponent() {
    if (!clickScreen && settings.clickscreenshouldblockmouse) {
        clickScreen = std::make_unique<juce::Component>();
        addAndMakeVisible(*clickScreen);
        clickScreen->addMouseListener(this, false);
    }
    if (clickScreen)
        clickScreen->setInterceptsMouseClicks(settings.clickscreenshouldblockmouse, false);
    // Gives a new click screen its bounds.
    resized();
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
