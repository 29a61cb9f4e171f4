/*
 * Works out where a bubble goes and what shape it has, then paints it. Both setPosition methods
 * measure the content through the subclass, choose a side of the target and hand a tip and a
 * content rectangle, in screen coordinates, to updatePathAndBounds. That builds the paths, sets
 * the window's bounds around them and converts everything to the window's own coordinates, from
 * which paint draws. The setters just store values, so margins, radius, arrow and circle have to
 * be set before the position to take effect.
 */
#include "ui/bubbles/MyBubbleComponent.h"

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"

#include <algorithm>

MyBubbleComponent::MyBubbleComponent()
    : outlineColour(findColour(juce::TooltipWindow::textColourId).withAlpha(0.4f)) {
    setAlwaysOnTop(true);
    // Without see-through windows the bubble has to cover its whole rectangle; paint has a
    // separate branch for that.
    setOpaque(!juce::Desktop::canUseSemiTransparentWindows());
    // The mouse goes through to whatever lies below, unless a subclass changes this.
    setInterceptsMouseClicks(false, false);
}

// The first two are totals added to the measured content. The third extends the body below the
// content rectangle and isn't part of the size that paintContent gets.
void MyBubbleComponent::setMargins(int horizontal, int vertical, int bottom) {
    horizontalMargin = horizontal;
    verticalMargin = vertical;
    bottomMargin = bottom;
}

void MyBubbleComponent::setColours(juce::Colour top, juce::Colour bottom, juce::Colour edge) {
    topColour = top;
    bottomColour = bottom;
    outlineColour = edge;
    customColours = true;
}

void MyBubbleComponent::setUseCircle(bool use, double radius, double outer,
                                     CircleConnectionPlace place, bool alternate) {
    useCircle = use;
    circleRadius = (float)radius;
    outerMargin = (float)outer;
    connectionPlace = place;
    circleColour = (alternate ? juce::Colours::blue : juce::Colours::red).withAlpha(0.3f);
}

// --- Place

// Without what the desktop keeps for itself.
static juce::Rectangle<int> room_around(juce::Point<int> point) {
    // A point can lie on one of several screens, so callers pass the one that decides: the
    // target's centre or the place pointed at.
    const auto* const display =
        juce::Desktop::getInstance().getDisplays().getDisplayForPoint(point);
    return display ? display->userArea : juce::Rectangle<int>();
}

void MyBubbleComponent::getAvailableSpace(int& left, int& right, int& above, int& below,
                                          const juce::Rectangle<int>& target) {
    const juce::Rectangle<int> area = room_around(target.getCentre());
    // Negative where the target reaches beyond the usable area on that side.
    left = target.getX() - area.getX();
    right = area.getRight() - target.getRight();
    above = target.getY() - area.getY();
    below = area.getBottom() - target.getBottom();
}

juce::Point<int> MyBubbleComponent::measure() {
    int width = 0, height = 0;
    getContentSize(width, height);
    // The minimum is compared after the margin is added. Content of 50 by 20 with the standard
    // margins gives 66 by 36, and with a minimum width of 80 it gives 80 by 36.
    return {std::max(width + horizontalMargin, minimumWidth), height + verticalMargin};
}

void MyBubbleComponent::setPosition(const juce::Rectangle<int>& target) {
    // A circle belongs to the placing by point; after this call it has to be turned on again.
    useCircle = false;
    const auto [width, height] = measure();
    const int whole = height + bottomMargin, d = distanceFromTarget;
    int left, right, above, below;
    getAvailableSpace(left, right, above, below, target);
    juce::Point<int> tip, corner;
    constexpr int arrow = 6;
    // Each comparison is strict, so ties go to the later branch. With 500 on the left and right,
    // 200 above and 300 below, the right side wins; with equal room everywhere, the bubble goes
    // below.
    if (left > std::max({right, above, below})) {
        tip = {target.getX() - d, target.getY() + target.getHeight() / 2};
        // The corner is that of the content, with 6 between it and the tip for the arrow. For a
        // target at (800, 300) of 100 by 40 and a bubble of 66 by 36, the tip is (790, 320) and
        // the corner (718, 302).
        corner = {tip.x - width - arrow, tip.y - whole / 2};
    } else if (right > std::max(above, below)) {
        tip = {target.getRight() + d, target.getY() + target.getHeight() / 2};
        corner = {tip.x + arrow, tip.y - whole / 2};
    } else if (above > below) {
        tip = {target.getX() + target.getWidth() / 2, target.getY() - d};
        corner = {tip.x - width / 2, tip.y - whole - arrow};
    } else {
        tip = {target.getX() + target.getWidth() / 2, target.getBottom() + d};
        corner = {tip.x - width / 2, tip.y + arrow};
    }
    updatePathAndBounds(tip.x, tip.y, {corner.x, corner.y, width, height});
}

void MyBubbleComponent::setPosition(int x, int y, const juce::Rectangle<int>& target) {
    const juce::Rectangle<int> area = room_around({x, y});
    const auto [width, height] = measure();
    if (centreMode) {
        setPositionUsingCenterMode(x, y, target, width, height);
        return;
    }
    constexpr int gap = 8, aside = 15, tip = 5;
    const int highest = target.getY() - height - gap;
    // Goes above if the point is in the upper half of the target and there is room, or if there is
    // too little room below the point. For a target from 100 to 120, a point at 105 and a height
    // of 36, the content starts at 56 when above and at 128 when below.
    const bool above = (target.getY() + target.getHeight() / 2 > y && highest > area.getY()) ||
                       y + height + gap > area.getBottom();
    // A bias of 1 rules out just the first reason for going left; too little room on the right
    // still sends the bubble there. A bias of -1 decides alone.
    const bool left = (target.getX() + target.getWidth() / 2 > x &&
                       area.getX() + width + aside < x && bias != 1) ||
                      x + width + aside > area.getRight() || bias == -1;
    updatePathAndBounds(left ? x - tip : x + tip, above ? y - tip : y + tip,
                        {left ? x - aside - width : x + aside,
                         above ? highest : target.getBottom() + gap, width, height});
}

void MyBubbleComponent::setPositionUsingCenterMode(int x, int y, const juce::Rectangle<int>& target,
                                                   int width, int height) {
    constexpr int gap = 8;
    const int left = target.getX() + target.getWidth() / 2 - width / 2;
    // Below is preferred. When it has to go above, the tip moves to the target's upper edge, while
    // x stays that of the point.
    const bool below = target.getBottom() + gap + height <= room_around({x, y}).getBottom();
    updatePathAndBounds(
        x, below ? y : target.getY(),
        {left, below ? target.getBottom() + gap : target.getY() - gap - height, width, height});
}

void MyBubbleComponent::updatePathAndBounds(int tipX, int tipY,
                                            const juce::Rectangle<int>& newContent) {
    content = newContent;
    outline.clear();
    circle.clear();
    const juce::Rectangle<float> inside = content.toFloat();
    const juce::Rectangle<float> body = inside.withHeight(inside.getHeight() + (float)bottomMargin);
    const juce::Point<float> tip((float)tipX, (float)tipY);
    if (useCircle && circleRadius != 0)
        circle.addEllipse(
            juce::Rectangle<float>(2 * circleRadius, 2 * circleRadius).withCentre(tip));
    // The area allowed for the bubble is stretched to include the tip, which lies outside the
    // body.
    if (showArrow)
        outline.addBubble(body, body.getUnion({tip.x, tip.y, 1, 1}), tip, cornerRadius, 6);
    else
        outline.addRoundedRectangle(inside, cornerRadius);
    juce::Rectangle<int> bounds = outline.getBounds().toNearestInt();
    if (!circle.isEmpty())
        bounds = bounds.getUnion(circle.getBounds().toNearestInt());
    // Leaves room for the border, half of whose width falls outside the path.
    bounds = bounds.expanded(juce::roundToInt(outerMargin));
    // From the screen to the window. Paths and content have to move by the same amount, or the
    // text would leave its bubble.
    const juce::AffineTransform inward =
        juce::AffineTransform::translation((float)-bounds.getX(), (float)-bounds.getY());
    outline.applyTransform(inward);
    circle.applyTransform(inward);
    content -= bounds.getPosition();
    setBounds(bounds);
    // New content may give the same bounds, and setting those again wouldn't redraw anything.
    repaint();
}

// --- Looks

void MyBubbleComponent::paint(juce::Graphics& g) {
    // The content is skipped too, not just the shape around it.
    if (!showBubble)
        return;
    const juce::Rectangle<float> bounds = outline.getBounds();
    if (customColours)
        g.setGradientFill(
            {topColour, 0, bounds.getY(), bottomColour, 0, bounds.getBottom(), false});
    else
        g.setColour(interface_color("toolbar_background_active"_sym));
    if (isOpaque()) { // around the shape one would see anything
        g.fillAll();
        g.setColour(outlineColour);
        g.drawRect(getLocalBounds());
    } else {
        g.fillPath(outline);
        g.setColour(outlineColour);
        g.strokePath(outline, juce::PathStrokeType(1.33f));
    }
    // From here on (0, 0) is the content's corner, as subclasses expect. The clip also lets them
    // draw in the bottom margin, though the height they get leaves it out.
    g.setOrigin(content.getPosition());
    const juce::Graphics::ScopedSaveState saved(g);
    if (g.reduceClipRegion(0, 0, content.getWidth(), content.getHeight() + bottomMargin))
        paintContent(g, content.getWidth(), content.getHeight());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
