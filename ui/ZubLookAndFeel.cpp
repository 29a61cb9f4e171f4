#include "ui/ZubLookAndFeel.h"

static juce::Font font(float points, const char* style = "Regular") {
    return juce::Font("Lato", style, points).withPointHeight(points);
}

ZubLookAndFeel::ZubLookAndFeel()
    : LookAndFeel_V4({juce::Colour(0xfff3f3f4),   // window
                      juce::Colour(0xffffffff),   // widget
                      juce::Colour(0xfffbfbfb),   // menu
                      juce::Colour(0xffc6c8cc),   // outline
                      juce::Colour(0xff26282c),   // text
                      juce::Colour(0xffe1e3e7),   // what can be pressed
                      juce::Colour(0xffffffff),   // highlighted text
                      juce::Colour(0xff3b6fc9),   // highlight
                      juce::Colour(0xff26282c)}) { // menu text
    setDefaultSansSerifTypefaceName("Lato");
    setColour(juce::TooltipWindow::backgroundColourId, juce::Colour(0xff33363b));
    setColour(juce::TooltipWindow::textColourId, juce::Colours::white);
    setColour(juce::TooltipWindow::outlineColourId, juce::Colours::transparentBlack);
    setColour(juce::ScrollBar::thumbColourId, juce::Colour(0x7f8b9099));
}

// Only the thumb, over whatever lies below.
void ZubLookAndFeel::drawScrollbar(juce::Graphics& g, juce::ScrollBar& bar, int x, int y, int width,
                                   int height, bool isVertical, int thumbStart, int thumbSize,
                                   bool isMouseOver, bool isMouseDown) {
    if (thumbSize <= 0)
        return;
    const auto thumb = (isVertical ? juce::Rectangle<int>(x, thumbStart, width, thumbSize)
                                   : juce::Rectangle<int>(thumbStart, y, thumbSize, height))
                           .toFloat()
                           .reduced(2.5f);
    const juce::Colour color = bar.findColour(juce::ScrollBar::thumbColourId, true);
    g.setColour(isMouseOver || isMouseDown ? color.withMultipliedAlpha(1.6f) : color);
    g.fillRoundedRectangle(thumb, std::min(thumb.getWidth(), thumb.getHeight()) / 2);
}

juce::Font ZubLookAndFeel::getPopupMenuFont() {
    return font(13);
}

juce::Font ZubLookAndFeel::getMenuBarFont(juce::MenuBarComponent&, int, const juce::String&) {
    return font(13);
}

juce::Font ZubLookAndFeel::getAlertWindowTitleFont() {
    return font(15, "Bold");
}

juce::Font ZubLookAndFeel::getAlertWindowMessageFont() {
    return font(13);
}

juce::Font ZubLookAndFeel::getAlertWindowFont() {
    return font(12);
}
