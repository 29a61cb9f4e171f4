/*
 * Shows one patch cord on the canvas and answers what the mouse or a rectangle touches. Bounds,
 * points and path are read from the cord object whenever they are needed, and painting is handed
 * to that object through a temporary graphics context. After a change of the object,
 * notify_linechanged moves the component, its handles and its badge, and then tells the listeners.
 * The component owns its handles, badges and message dot, and it deletes its bubble window when it
 * goes.
 */
#include "view/cords/PatchlineComponent.h"

#include "graphics/context.h"
#include "graphics/themecolor.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/cordanimation.h"
#include "patcher/cords/jpatchline.h"
#include "patcher/patcher.h"
#include "ui/bubbles/MyBubbleMessageComponent.h"
#include "ui/viewers/wiretap.h"
#include "view/boxes/BoxComponent.h"
#include "view/bubbles/CordProbe.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineBadgeComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/atomtext.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"
#include "zub/translation.h"
#include "zub/typedmess.h"

#include <algorithm>
#include <cmath>
#include <optional>

// --- Handles

constexpr double handle_size = 10;

PatchlineHandleComponent::PatchlineHandleComponent(PatcherComponent& patcherComponent,
                                                   PatchlineComponent& cord, int pointIndex)
    : ZoomableComponent(patcherComponent.getZoomController()), line(&cord), point(pointIndex) {
    setInterceptsMouseClicks(false, false);
    patcherComponent.getHideWhenDraggingLayer().addAndMakeVisible(this);
    update();
}

// On the cord, where the port stays free for a new one.
constexpr double fromPort = 14; // along the cord

// Lies 14 units along the cord from its port, or a third of the length on a short cord, which
// keeps the two handles apart: a cord of 30 has them at 10 and 20, one of 100 at 14 and 86.
// Without a path the port itself is the place.
static _pt handle_place(_jpatchline* cord, bool atEnd) {
    _pt start, end;
    jpatchline_getstartpoint(cord, &start.x, &start.y);
    jpatchline_getendpoint(cord, &end.x, &end.y);
    jgraphics_path* const path = jpatchline_getpath(cord);
    if (!path)
        return atEnd ? end : start;
    const juce::Path line = jgraphics_juce_path_from_path(path);
    const float length = line.getLength();
    const float distance = std::min((float)fromPort, length / 3);
    const juce::Point<float> place = line.getPointAlongPath(atEnd ? length - distance : distance);
    return {place.x, place.y};
}

void PatchlineHandleComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                       double& height) {
    // In `point` it only matters whether it is 0; the index of the last point just says that this
    // is the end.
    const _pt place = handle_place((_jpatchline*)line->getObject(), point != 0);
    x = place.x;
    y = place.y;
    x -= handle_size / 2;
    y -= handle_size / 2;
    width = height = handle_size;
}

void PatchlineHandleComponent::paint(juce::Graphics& g, const juce::AffineTransform&) {
    const _jrgba color = theme_color("patcher_box_selection"_sym);
    // The bounds are zoomed pixels already, so nothing is scaled. The inset leaves room for the
    // half of the outline that falls outside the circle.
    const juce::Rectangle<float> circle = getLocalBounds().toFloat().reduced(1.5f);
    g.setColour(juce::Colours::white);
    g.fillEllipse(circle);
    g.setColour(juce_color_from_jrgba(color));
    g.drawEllipse(circle, 1.5f);
}

// --- Cords

PatchlineComponent::PatchlineComponent(PatcherComponent& patcherComponent, _jpatchline* shownLine)
    : SelectableComponent(patcherComponent.getZoomController()), canvas(patcherComponent),
      line(shownLine) {
    setInterceptsMouseClicks(false, false);
    setPaintingIsUnclipped(true); // a plain cord keeps to its bounds
    updateBadge();
}

PatchlineComponent::~PatchlineComponent() {
    CordProbe::forget(this);
    // The bubble is a desktop window, not a child that would go with the cord. The safe pointer is
    // null if it has gone already, and deleting null does nothing.
    delete watchpointDisplay.getComponent();
    canvas.notifyPatchlineComponentIsAboutToDie(this, line);
}

object* PatchlineComponent::getObject() {
    return &line->header;
}

symbol* PatchlineComponent::getType() {
    return "patchline"_sym;
}

void PatchlineComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                 double& height) {
    _rect bounds{};
    jpatchline_getbounds(line, &bounds);
    x = bounds.x;
    y = bounds.y;
    width = bounds.width;
    height = bounds.height;
}

// One pixel more: rounded to pixels, the bounds can be narrower than the cord in a small view.
juce::Rectangle<int> PatchlineComponent::getComponentBounds() {
    return SelectableComponent::getComponentBounds().expanded(1);
}

// A hidden cord skips its bounds, and visibilityChanged catches up. The badge comes before the
// message because the animation, a listener, reads the badge's distance.
void PatchlineComponent::notify_linechanged() {
    if (isVisible()) {
        updateComponentBounds();
        repaint();
    }
    for (const auto& handle : handles)
        handle->update();
    updateBadge();
    sendSynchronousChangeMessage();
}

// --- What lies around it

void PatchlineComponent::updateBadge() {
    if (!line->wiretap && !line->disabled) {
        badge.reset();
        return;
    }
    if (!badge)
        badge = std::make_unique<PatchlineBadgeComponent>(*this);
    badge->setVisible(isVisible());
    badge->updateComponentBounds();
    badge->repaint();
}

// Meant to be called again when a condition may have changed: if one no longer holds the badge
// goes, and a badge already there is kept.
void PatchlineComponent::updateTemporaryBadge(bool force) {
    if (!(mouseIsOver || force) || !jpatchline_ismultichannelsignal(line))
        temporaryBadge.reset();
    else if (!temporaryBadge)
        temporaryBadge = std::make_unique<PatchlineInfoBadgeComponent>(*this);
}

void PatchlineComponent::visibilityChanged() {
    if (isVisible()) // it may have moved since
        updateComponentBounds();
    updateBadge();
    if (animation)
        animation->setVisible(isVisible());
}

// While a message waits, the dot runs to the badge again and again. When the wait is over, a dot
// already there runs on to the end and has itself removed through endMessageAnimation; without a
// dot nothing happens.
void PatchlineComponent::updatePulsation() {
    if (line->pulsating) {
        if (!animation)
            animation = std::make_unique<PatchlineMessageAnimation>(*this);
        animation->setVisible(isVisible());
        animation->triggerBreakpointAnimation();
    } else if (animation) {
        animation->triggerContinueAnimation();
    }
}

// Destroys the animation that calls it, so the caller must return without touching its members.
void PatchlineComponent::endMessageAnimation() {
    animation.reset();
}

void PatchlineComponent::watchpointGotMessage() {
    if (!badge || !isShowing())
        return;
    badge->repaint();
    if (juce::Component::getNumCurrentlyModalComponents()) // the bubble would cover a menu
        return;
    long count = 0;
    atom* atoms = nullptr;
    // Without a wiretap `atoms` stays null and the range below is empty. The text is a string of
    // its own, so the atoms can be freed before it is shown.
    if (line->wiretap)
        object_attr_getvalueof(line->wiretap, "lastmessage"_sym, &count, &atoms);
    const std::string text = wiretap_text({atoms, atoms + count}, ATOM_GETTEXT_SYM_NO_QUOTE);
    sysmem_freeptr(atoms);
    if (!text.empty())
        showAtBadge(text.c_str());
}

// Needs a badge, for which both callers test. The safe pointer turns null on deletion, so a hidden
// bubble is replaced by a new window, while a visible one is reused for the next text.
void PatchlineComponent::showAtBadge(const char* text) {
    if (watchpointDisplay && !watchpointDisplay->isVisible()) // another window lay over the badge
        delete watchpointDisplay.getComponent();
    if (!watchpointDisplay) {
        watchpointDisplay = new MyBubbleMessageComponent;
        watchpointDisplay->setUseActivityIndicator(true, juce::Colour(255, 230, 128),
                                                   juce::Colour(153, 153, 153), false);
        watchpointDisplay->setFadeTimes(0, 250);
        watchpointDisplay->setDuration(1500);
        watchpointDisplay->addToDesktop(juce::ComponentPeer::windowIsTemporary |
                                        juce::ComponentPeer::windowIgnoresKeyPresses);
    }
    watchpointDisplay->showAt(badge.get(), juce::String::fromUTF8(text));
    watchpointDisplay->updatePosition(); // texts differ in length
}

void PatchlineComponent::resized() {
    for (const auto& handle : handles)
        handle->update();
}

bool PatchlineComponent::swings() const {
    return line->animation || jpatchlineanimator_progress() < 1;
}

// Acts only on a change, so the bubble comes once per visit and not with each move of the mouse.
// `mouseIsOver` must be set before updateTemporaryBadge, which reads it.
void PatchlineComponent::setMouseIsOver(bool isOver) {
    if (mouseIsOver == isOver)
        return;
    mouseIsOver = isOver;
    if (badge)
        badge->tellClue(isOver);
    if (badge && isOver && isShowing() && line->wiretap && wiretap_get_flags(line->wiretap) &&
        !g_msg_debug_tracing)
        showAtBadge(str_tr("Trace Messages is off"));
    updateTemporaryBadge(false);
    repaint();
}

void PatchlineComponent::hiliteConnectedInletAndOutlet(bool on) {
    // An index of -1 takes the highlight away; a box without a component on this canvas is passed
    // over.
    if (BoxComponent* start = canvas.boxComponentFromBox(line->box1))
        start->setHilitedInletOutlet(on ? (int)line->outletnum : -1, true);
    if (BoxComponent* end = canvas.boxComponentFromBox(line->box2))
        end->setHilitedInletOutlet(on ? (int)line->inletnum : -1, false);
}

void PatchlineComponent::paint(juce::Graphics& target, const juce::AffineTransform& transform) {
    // Where hundreds of boxes change at once, most cords run between them.
    if (!line->animation && !target.clipRegionIntersects(getLocalBounds()))
        return;
    const bool selected = isSelected() && !canvas.isMovingBoxes();
    std::optional<juce::Graphics::ScopedSaveState> clipped;
    if (selected || mouseIsOver) { // what lies beyond would not be wiped away
        clipped.emplace(target);
        target.reduceClipRegion(getLocalBounds());
    }
    // Moves the origin from the component's corner to the canvas's: with the zoom origin at (0, 0)
    // and the component at (120, 80) the shift is (-120, -80), and the point (130, 90) at zoom 1
    // falls on (10, 10) of the component. The clip above must come first, since local bounds count
    // from the component's corner.
    const juce::Point<int> origin = zoomController.getOrigin() - getPosition();
    target.setOrigin(origin);
    if (mouseIsOver)
        if (jgraphics_path* const outline = jpatchline_getstrokedpath(line)) {
            juce::Path glow = jgraphics_juce_path_from_path(outline);
            glow.applyTransform(transform);
            // Two canvas units in pixels, but at least one: zoom 3 gives 6, while zoom 0.2 would
            // round to 0.
            const int radius = std::max(1, juce::roundToInt(2 * transform.mat00));
            juce::DropShadow(juce::Colours::black, radius, {}).drawForPath(target, glow);
        }
    paintCord(target, transform, selected, mouseIsOver);
    // A plain cord has no saved state to fall back on, so the shift is undone by hand.
    target.setOrigin(-origin.x, -origin.y);
}

void PatchlineComponent::paintPicture(juce::Graphics& target,
                                      const juce::AffineTransform& transform,
                                      juce::Point<double> corner) {
    const double scale = transform.mat00;
    // The scale applies first, so the corner is taken off in pixels: with corner (100, 50) and
    // scale 2, the point (110, 60) lands on (220 - 200, 120 - 100) = (20, 20).
    paintCord(target, transform.translated((float)(-corner.x * scale), (float)(-corner.y * scale)),
              false, false);
}

// The object's paint method is given the view, so the new context is lent to the view for that
// call. The former one goes back before the new one is destroyed, or the view would be left with a
// dead pointer.
void PatchlineComponent::paintCord(juce::Graphics& target, const juce::AffineTransform& transform,
                                   bool selected, bool hot) {
    double x, y, width, height;
    getBoundsCanvasRelative(x, y, width, height);
    _patcherview* const view = canvas.getView();
    t_jgraphics* const before = view->graphics;
    t_jgraphics* const g = jgraphics_create_internal(target, transform, width, height);
    view->graphics = g;
    object_method(line, "paint"_sym, view, (long)selected, (long)hot);
    view->graphics = before;
    jgraphics_destroy(g);
}

// At zoom 2 the side is 7 pixels and starts 3 before the position, which is thus in the middle;
// the smallest view still gets 1.
juce::Rectangle<int> PatchlineComponent::getMouseArea(juce::Point<int> position, double zoom) {
    const int side = std::max(1, juce::roundToInt(3.5 * zoom));
    return {position.x - side / 2, position.y - side / 2, side, side};
}

bool PatchlineComponent::hitTest(int x, int y, int* segment) {
    return intersects(getMouseArea(getPosition().translated(x, y), canvas.getZoomFactor()),
                      segment);
}

// Goes from cheap tests to the dear one: bounds apart, bounds wholly inside, and then the cord
// object itself with the area in canvas units. Where the area covers the bounds the answer is true
// but `segment` isn't written, so a caller who reads it must set it first. The object's own answer
// is written even when it is -1, a miss.
bool PatchlineComponent::intersects(const juce::Rectangle<int>& area, int* segment) {
    if (!getBounds().intersects(area))
        return false;
    if (area.contains(getBounds()))
        return true;
    double x1, y1, x2, y2;
    canvas.worldToCanvas(area.getX(), area.getY(), x1, y1);
    canvas.worldToCanvas(area.getRight(), area.getBottom(), x2, y2);
    atom rect[4], hit;
    const double values[] = {x1, y1, x2 - x1, y2 - y1};
    for (int i = 0; i < 4; ++i)
        atom_setfloat(rect + i, values[i]);
    if (object_method_typed(line, "hittest"_sym, 4, rect, &hit))
        return false;
    const int index = (int)atom_getlong(&hit);
    if (segment)
        *segment = index;
    return index != -1;
}

std::vector<double> PatchlineComponent::getPoints() const {
    long count = 0;
    atom* atoms = nullptr;
    std::vector<double> points;
    if (!object_attr_getvalueof(line, "allpoints"_sym, &count, &atoms))
        for (long i = 0; i < count; ++i)
            points.push_back(atom_getfloat(atoms + i));
    if (atoms)
        sysmem_freeptr(atoms);
    return points;
}

void PatchlineComponent::getLongestSegmentCanvasRelative(double& x1, double& y1, double& x2,
                                                         double& y2) {
    x1 = y1 = x2 = y2 = 0;
    const std::vector<double> p = getPoints();
    // Below any squared length, so a segment of length 0 is still taken, and a cord whose points
    // coincide gives that point. Of equal segments the first stays. For the points 0 0, 0 30, 80
    // 30 the squares are 900 and 6400, so the second segment wins.
    double longest = -1;
    for (size_t i = 0; i + 3 < p.size(); i += 2) {
        const double dx = p[i + 2] - p[i], dy = p[i + 3] - p[i + 1];
        if (dx * dx + dy * dy <= longest)
            continue;
        longest = dx * dx + dy * dy;
        x1 = p[i];
        y1 = p[i + 1];
        x2 = p[i + 2];
        y2 = p[i + 3];
    }
}

int PatchlineComponent::getHandleAt(_pt point) {
    // Five canvas units, the radius of a handle, but no fewer than five pixels: at zoom 0.5 it is
    // 10 units.
    const double reach = 5 / std::min(1.0, canvas.getZoomFactor());
    for (const bool atEnd : {false, true}) {
        _pt port;
        (atEnd ? jpatchline_getendpoint : jpatchline_getstartpoint)(line, &port.x, &port.y);
        // A handle lies at most 14 units along the cord from its port, so in a straight line it
        // can't be farther. Beyond that plus the reach, no path has to be built.
        if (std::hypot(port.x - point.x, port.y - point.y) > fromPort + reach)
            continue; // most cords needn't be measured
        const _pt place = handle_place(line, atEnd);
        if (std::hypot(place.x - point.x, place.y - point.y) <= reach)
            return atEnd;
    }
    return -1;
}

// Passes ownership from the other cord to this one. The handle's address stays the same, so other
// pointers to it remain valid. A handle that its holder doesn't list is left alone.
void PatchlineComponent::movePatchlineHandleComponentToThisLine(PatchlineHandleComponent* handle) {
    PatchlineComponent* const holder = handle->getLineComponent();
    if (holder == this)
        return;
    const auto place = std::find_if(holder->handles.begin(), holder->handles.end(),
                                    [handle](const auto& own) { return own.get() == handle; });
    if (place == holder->handles.end())
        return;
    handles.push_back(std::move(*place));
    holder->handles.erase(place);
    handle->setLineComponent(this);
}

void PatchlineComponent::selectionStatusChanged(bool selected) {
    showHandles(selected && canvas.isInSight(*this));
}

void PatchlineComponent::showHandles(bool on) {
    if (on == !handles.empty())
        return;
    if (on) {
        // Coordinates come in pairs: three points are six numbers, so the last index is 2.
        const int last = (int)getPoints().size() / 2 - 1;
        for (int point : {0, last})
            handles.push_back(std::make_unique<PatchlineHandleComponent>(canvas, *this, point));
        return;
    }
    // The handle in use must outlive the deselection, as the canvas still points to it; with none
    // active, all go.
    const PatchlineHandleComponent* const active = canvas.getActivePatchlineHandleComponent();
    std::erase_if(handles, [active](const auto& handle) { return handle.get() != active; });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
