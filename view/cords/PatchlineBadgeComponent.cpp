/*
 * Draws the small marks that ride on a patch cord, on the canvas's layer of tools: a round badge,
 * a channel count and a moving dot. They take their place from the cord's path in canvas units and
 * listen to the cord, whose synchronous change message moves them along. The badge also stores how
 * far along the path it lies; the dot runs to that distance while a breakpoint holds, then on to
 * the end. The cord owns them, and the dot asks the cord to delete it on arrival.
 */
#include "view/cords/PatchlineBadgeComponent.h"

#include "graphics/context.h"
#include "graphics/fonts.h"
#include "kernel/messaging/debugger.h"
#include "kernel/object/symbol_literal.h"
#include "patcher/cords/jpatchline.h"
#include "ui/viewers/wiretap.h"
#include "ui/windows/jclue.h"
#include "view/canvas/PatcherComponent.h"
#include "view/cords/PatchlineComponent.h"
#include "view/patcherview.h"
#include "zub/atom.h"
#include "zub/object_attr.h"
#include "zub/sysmem.h"

#include <algorithm>

// A cord without a path gives an empty one, of length 0, so callers needn't test for null.
static juce::Path path_of(_jpatchline* line) {
    jgraphics_path* const path = jpatchline_getpath(line);
    return path ? jgraphics_juce_path_from_path(path) : juce::Path();
}

// --- The badge

PatchlineBadgeComponent::PatchlineBadgeComponent(PatchlineComponent& patchline)
    : ZoomableComponent(patchline.getCanvas().getZoomController()), cord(patchline),
      line((_jpatchline*)patchline.getObject()) {
    setInterceptsMouseClicks(false, false);
    shadow.setShadowProperties({juce::Colours::black.withAlpha(0.6f), 2, {}});
    setComponentEffect(&shadow);
    cord.addChangeListener(this);
    cord.getCanvas().getPatchingToolsLayer().addAndMakeVisible(this);
    updateComponentBounds();
}

PatchlineBadgeComponent::~PatchlineBadgeComponent() {
    // The cord's members go before its ChangeBroadcaster base, so this call still finds a live
    // list of listeners when the cord itself is dying.
    cord.removeChangeListener(this);
    // The component keeps a bare pointer to the shadow, a member that is gone before the base
    // class's destructor runs.
    setComponentEffect(nullptr);
}

// Centres the circle on the middle of the longest segment and stores its distance along the path
// on the way, so getDistance is only as fresh as the last call. A segment from (0, 0) to (100, 40)
// has its centre at (50, 20), which gives x = 42 and y = 12. The two extra units lie to the right
// and below.
void PatchlineBadgeComponent::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                      double& height) {
    double x1, y1, x2, y2;
    cord.getLongestSegmentCanvasRelative(x1, y1, x2, y2);
    const juce::Point<double> centre((x1 + x2) / 2, (y1 + y2) / 2);
    juce::Point<float> nearest;
    distance = path_of(line).getNearestPoint(centre.toFloat(), nearest);
    x = centre.x - diameter / 2;
    y = centre.y - diameter / 2;
    width = height = diameter + 2;
}

// Tests the circle, not the bounds, in pixels: at zoom 2 the side is 32, so a hit is at most 16
// away from (16, 16) within the badge.
bool PatchlineBadgeComponent::isHitBy(juce::Point<int> place) const {
    const double side = diameter * cord.getCanvas().getZoomFactor();
    return juce::Rectangle<double>(side, side)
               .getCentre()
               .getDistanceFrom((place - getPosition()).toDouble()) <= side / 2;
}

void PatchlineBadgeComponent::tellClue(bool mouseIsOver) const {
    if (!line->wiretap)
        return;
    if (!mouseIsOver) {
        jclue_clear();
        return;
    }
    const long flags = wiretap_get_flags(line->wiretap);
    // A break counts only while msg_debug_pauses() is true. Otherwise a cord that just breaks gets
    // the text for disabled, and one that also watches gets the text for its watching.
    const bool watches = flags & WIRETAP_WATCH, stops = flags & WIRETAP_BREAK && msg_debug_pauses();
    jclue_writemessage("patchline_badge", watches && stops                   ? "monitor_break"
                                          : watches && flags & WIRETAP_PRINT ? "print"
                                          : watches                          ? "monitor"
                                          : !stops                           ? "disabled"
                                          : g_msg_debug_tracing              ? "break_enabled"
                                                                             : "break_disabled");
}

// The canvas's zoom has been set.
void PatchlineBadgeComponent::drawLabel(juce::Graphics& g, const juce::String& number) const {
    // Indexed by the number of characters and held at the last entry: one digit gets 14, "128"
    // gets 9, four or more get 7.
    constexpr float points[] = {14, 14, 12, 9, 7};
    g.setFont(find_font("Arial"_sym, 0, 1, points[std::min(number.length(), 4)], false));
    g.drawText(number, juce::Rectangle<float>(diameter, diameter), juce::Justification::centred,
               false);
}

static juce::Colour badge_color(symbol* name) {
    juce::Colour color;
    jcolor_getjucecolor(name, &color);
    return color;
}

void PatchlineBadgeComponent::paint(juce::Graphics& g, const juce::AffineTransform&) {
    const bool locked = cord.getCanvas().getView()->locked, tracing = g_msg_debug_tracing;
    // A locked view shows the badge only while tracing is on or the cord is disabled, and never
    // that of a hidden cord.
    if (locked && (line->hidden || !(tracing || line->disabled)))
        return;
    const long flags = line->wiretap ? wiretap_get_flags(line->wiretap) : 0;
    const long id = line->wiretap ? wiretap_get_id(line->wiretap) : -1;
    const juce::Colour watch = badge_color("patchline_badge_monitor"_sym),
                       stop = badge_color("patchline_badge_break"_sym);
    const bool both = flags == (WIRETAP_WATCH | WIRETAP_BREAK);
    // The order of the tests decides: a disabled cord or a break without `both` comes first, then
    // the lack of a watch, then print. Flags of 0 thus give the disabled colour.
    const juce::Colour color = line->disabled || (flags & WIRETAP_BREAK && !both) ? stop
                               : !(flags & WIRETAP_WATCH)
                                   ? badge_color("patchline_badge_disabled"_sym)
                               : flags & WIRETAP_PRINT ? badge_color("patchline_badge_post"_sym)
                                                       : watch;
    const float alpha = tracing ? 1 : 0.4f;
    // The component's size already includes the zoom, while the drawing below is in canvas units.
    g.addTransform(juce::AffineTransform::scale((float)cord.getCanvas().getZoomFactor()));
    g.setColour(color.withMultipliedAlpha(alpha));
    g.fillEllipse(0, 0, diameter, diameter);
    if (!line->disabled && both) {
        g.setColour(stop.withMultipliedAlpha(alpha));
        g.fillEllipse(0.2f * diameter, 0.2f * diameter, 0.6f * diameter, 0.6f * diameter);
    }
    const juce::String label = line->disabled ? "x" : id == -1 ? "" : juce::String(id);
    g.setColour((line->disabled || flags ? juce::Colours::white : juce::Colours::darkgrey)
                    .withMultipliedAlpha(alpha));
    drawLabel(g, label);
}

void PatchlineInfoBadgeComponent::paint(juce::Graphics& g, const juce::AffineTransform&) {
    if (line->hidden && cord.getCanvas().getView()->locked)
        return;
    // Frees the atoms after `use`, which must not keep the pointer. With no atoms `use` isn't
    // called, and the label stays empty or the colour all zero.
    const auto read = [this](symbol* attribute, auto use) {
        long count = 0;
        atom* atoms = nullptr;
        object_attr_getvalueof(line, attribute, &count, &atoms);
        if (count > 0)
            use(count, atoms);
        sysmem_freeptr(atoms);
    };
    juce::String label;
    _jrgba color{};
    read("channels"_sym, [&](long, const atom* a) { label = juce::String(atom_getlong(a)); });
    read("paintcolor"_sym, [&](long count, const atom* a) { atoms_to_jrgba(count, a, &color); });
    g.addTransform(juce::AffineTransform::scale((float)cord.getCanvas().getZoomFactor()));
    g.setColour(juce_color_from_jrgba(color).darker(0.2f));
    g.fillRoundedRectangle(0, 0, diameter, diameter, 4);
    g.setColour(juce::Colours::white);
    drawLabel(g, label);
}

// --- The dot

constexpr int frame = 20, travel = 250, hold = 500; // milliseconds
constexpr float dot = 14;

PatchlineMessageAnimation::PatchlineMessageAnimation(PatchlineComponent& patchline)
    : ZoomableComponent(patchline.getCanvas().getZoomController()), cord(patchline) {
    setInterceptsMouseClicks(false, false);
    cord.addChangeListener(this);
    cord.getCanvas().getPatchingToolsLayer().addAndMakeVisible(this);
}

PatchlineMessageAnimation::~PatchlineMessageAnimation() {
    cord.removeChangeListener(this);
}

void PatchlineMessageAnimation::updatePath() {
    path = path_of((_jpatchline*)cord.getObject());
}

// Without a badge the middle of the path stands in, so updatePath must come first.
float PatchlineMessageAnimation::getBadgeDistance() const {
    const PatchlineBadgeComponent* const badge = cord.getBadge();
    return badge ? badge->getDistance() : path.getLength() / 2;
}

// Also serves to start a run anew: the timer goes back to the frame interval, even after the
// longer hold.
void PatchlineMessageAnimation::begin(float from, float to, bool isBreakpoint) {
    start = current = from;
    end = to;
    startTime = juce::Time::getMillisecondCounter();
    breakpoint = isBreakpoint;
    holding = false;
    updateComponentBounds();
    startTimer(frame);
}

void PatchlineMessageAnimation::triggerBreakpointAnimation() {
    updatePath();
    begin(0, getBadgeDistance(), true);
}

void PatchlineMessageAnimation::triggerContinueAnimation() {
    updatePath();
    begin(getBadgeDistance(), path.getLength(), false);
}

// The place follows from the time gone by, so late ticks don't slow the dot: on a run from 0 to 80
// it is at 80 * 100 / 250 = 32 after 100 ms. At a breakpoint it rests for 500 ms, and the next
// tick starts the same run again. The unsigned difference stays right when the counter wraps.
void PatchlineMessageAnimation::timerCallback() {
    if (holding) {
        begin(start, end, true);
        return;
    }
    const juce::uint32 elapsed = juce::Time::getMillisecondCounter() - startTime;
    if (elapsed < travel) {
        current = start + (end - start) * (float)elapsed / travel;
    } else if (breakpoint) {
        current = end;
        holding = true;
        startTimer(hold);
    } else {
        cord.endMessageAnimation(); // deletes this
        return;
    }
    updateComponentBounds();
}

// The cord updates its badge before it sends this message, so the badge's distance is already the
// new one. A resting dot goes with the end; a running one heads for it from the next tick.
void PatchlineMessageAnimation::changeListenerCallback(juce::ChangeBroadcaster*) {
    updatePath();
    end = breakpoint ? getBadgeDistance() : path.getLength();
    if (holding)
        current = end;
    updateComponentBounds();
}

void PatchlineMessageAnimation::getBoundsCanvasRelative(double& x, double& y, double& width,
                                                        double& height) {
    const juce::Point<float> place = path.getPointAlongPath(current);
    x = place.x - dot / 2;
    y = place.y - dot / 2;
    width = height = dot + 2;
}

void PatchlineMessageAnimation::paint(juce::Graphics& g, const juce::AffineTransform&) {
    g.addTransform(juce::AffineTransform::scale((float)cord.getCanvas().getZoomFactor()));
    g.setColour(juce::Colour(59, 182, 153).withAlpha(0.77f));
    // The middle is at 1 + 12 / 2 = 7, half of `dot`, which is what the bounds subtract, so the
    // circle is centred on the path.
    g.fillEllipse(1, 1, dot - 2, dot - 2);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
