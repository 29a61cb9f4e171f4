// Speech bubbles: small windows that point at something on the screen, say something and go.
//
// This is the shape: it measures its content, finds a place beside the target and draws itself. Who
// makes one adds it to the desktop. Subclasses say what is in it.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class MyBubbleComponent : public juce::Component {
public:
    MyBubbleComponent();

    enum CircleConnectionPlace { circleAnywhere };

    // Beside the target, on the side with the most room. In screen coordinates.
    void setPosition(const juce::Rectangle<int>& target);
    // Pointing at (x, y), which lies in or near the target.
    void setPosition(int x, int y, const juce::Rectangle<int>& target);

    static void getAvailableSpace(int& left, int& right, int& above, int& below,
                                  const juce::Rectangle<int>& target);

    void setMargins(int horizontal, int vertical, int bottom);
    void setMinimumWidth(int width) { minimumWidth = width; }
    void setRound(double radius) { cornerRadius = (float)radius; }
    void setColours(juce::Colour top, juce::Colour bottom, juce::Colour outline);
    void setShowBubble(bool show) { showBubble = show; }
    void setShowArrow(bool show) { showArrow = show; }
    void setBias(int side) { bias = side; } // 1 right, -1 left, 0 either
    // Room for a circle around the tip, which subclasses may draw.
    void setUseCircle(bool use, double radius, double outer, CircleConnectionPlace place,
                      bool alternate);

    void paint(juce::Graphics& g) override;

    int distanceFromTarget = 10;
    bool centreMode = false; // centred on the target

protected:
    virtual void getContentSize(int& width, int& height) = 0;
    virtual void paintContent(juce::Graphics& g, int width, int height) = 0;

    juce::Path circle;
    juce::Colour circleColour;

private:
    void setPositionUsingCenterMode(int x, int y, const juce::Rectangle<int>& target, int width,
                                    int height);
    void updatePathAndBounds(int tipX, int tipY, const juce::Rectangle<int>& newContent);
    juce::Point<int> measure();

    juce::Path outline;
    juce::Rectangle<int> content;
    float cornerRadius = 3;
    int horizontalMargin = 16, verticalMargin = 16, bottomMargin = 0;
    int minimumWidth = 0;
    bool useCircle = false;
    float circleRadius = 0, outerMargin = 3;
    CircleConnectionPlace connectionPlace = circleAnywhere;
    bool showBubble = true, showArrow = false;
    int bias = 0;
    bool customColours = false;
    juce::Colour topColour, bottomColour, outlineColour;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(MyBubbleComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
