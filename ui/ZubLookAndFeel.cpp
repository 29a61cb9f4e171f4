/*
 * Gives the framework's widgets their colours and fonts, and paints bars, list rows and section
 * headers for other components. The constructor fills the colour scheme and then overrides single
 * colours; the painting methods read from both when they draw. Some colours are first asked for by
 * a symbol's name, with one from here as the fallback. The painting methods keep no state of their
 * own, so whatever varies comes in as an argument or is already set in the graphics context.
 */
#include "ui/ZubLookAndFeel.h"

#include "graphics/context.h"
#include "kernel/object/symbol_literal.h"

// The constructor takes a height in the framework's own units, which isn't the point size;
// withPointHeight then sets the real one.
static juce::Font font(float points, const char* style = "Regular") {
    return juce::Font("Lato", style, points).withPointHeight(points);
}

// The nine colours are matched by position, so their order is fixed. The sixth is the one that the
// bars and headers below fetch as defaultFill.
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
    // These replace values that the base class derived from the scheme. Setting another scheme
    // later would derive them again and undo this.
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
    // Along the bar the thumb's own start and size count, across it the bar's. At the default
    // width of 12, taking 2.5 off each side leaves a thumb 7 wide, whose ends are rounded with a
    // radius of 3.5.
    const auto thumb = (isVertical ? juce::Rectangle<int>(x, thumbStart, width, thumbSize)
                                   : juce::Rectangle<int>(thumbStart, y, thumbSize, height))
                           .toFloat()
                           .reduced(2.5f);
    // With true, the parents of the bar are asked too, so a component can recolour the bars inside
    // it.
    const juce::Colour color = bar.findColour(juce::ScrollBar::thumbColourId, true);
    // The standard thumb has an alpha of 127; under the mouse that becomes 203.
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

// The fallback is passed by address, and whatever it holds after the call is returned.
static juce::Colour theme_color(symbol* name, juce::Colour standard) {
    jcolor_getjucecolor(name, &standard);
    return standard;
}

void ZubLookAndFeel::paintBarBackground(juce::Graphics& g, int width, int height, bool raised,
                                        bool active) {
    const juce::Colour color = getCurrentColourScheme().getUIColour(ColourScheme::defaultFill);
    g.setColour(active ? color : color.brighter(0.3f));
    g.fillRect(0, 0, width, height);
    g.setColour(color.darker(0.15f));
    // The dividing line is one pixel high: on top for a raised bar, otherwise at the bottom. It is
    // drawn last, over the fill.
    g.fillRect(0, raised ? 0 : height - 1, width, 1);
}

void ZubLookAndFeel::paintRowItem(juce::Graphics& g, int width, int height, bool, bool,
                                  const juce::Font& font, const juce::Image& icon,
                                  const juce::Image* secondIcon, const juce::String& text,
                                  const juce::String& detail, bool dash) {
    // Uses the colour that the caller has set in the context, so it must come before the first
    // setColour. The two unnamed flags don't change the look; a caller shows selection through
    // that colour.
    g.fillRect(0, 0, width, height);
    g.setColour(theme_color("zubwindow_posttext"_sym, findColour(juce::ListBox::textColourId)));
    if (icon.isValid())
        g.drawImageAt(icon, 18, 4);
    // The text starts at 36 even without an icon, so that names line up between rows. A valid
    // second icon pushes it to 54.
    int x = 36;
    if (secondIcon && secondIcon->isValid()) {
        g.drawImageAt(*secondIcon, x, 4);
        x += 18;
    }
    if (x >= width)
        return;
    const juce::Font bold = font.boldened();
    g.setFont(bold);
    g.drawText(text, x, 0, width - x, height, juce::Justification::centredLeft, true);
    // The detail begins where the bold name ends, hence the width in the bold font. In a row 200
    // wide, a name of 80 starting at 36 puts the detail at 116 with 84 left. A name that reaches
    // the right end leaves none, and the detail is dropped.
    x += bold.getStringWidth(text);
    if (detail.isEmpty() || x >= width)
        return;
    g.setFont(font);
    g.drawText((dash ? " - " : " ") + detail, x, 0, width - x, height,
               juce::Justification::centredLeft, true);
}

void ZubLookAndFeel::paintSectionHeader(juce::Graphics& g, int width, int height, bool selected,
                                        const juce::String& title, bool showTriangle, bool open,
                                        const juce::Font& font, const juce::String& toggleText,
                                        bool showToggle) {
    // The theme may name its own header colour; otherwise the header looks like an active bar.
    g.setColour(theme_color("inspector_header_background"_sym,
                            getCurrentColourScheme().getUIColour(ColourScheme::defaultFill)));
    g.fillRect(0, 0, width, height);
    const juce::Colour standard = findColour(juce::ListBox::textColourId);
    g.setColour(selected ? theme_color("toolbar_enabled_off"_sym, standard)
                         : theme_color("toolbar_disabled_active"_sym, standard));
    if (showTriangle) {
        const float middle = (float)height / 2;
        juce::Path triangle;
        // Points down when open and to the right when closed, around the middle of the height.
        if (open)
            triangle.addTriangle(7, middle - 3, 17, middle - 3, 12, middle + 4);
        else
            triangle.addTriangle(9, middle - 5, 16, middle, 9, middle + 5);
        g.fillPath(triangle);
    }
    const int left = showTriangle ? 23 : 4;
    g.setFont(font);
    g.drawText(title, left, 0, width - left, height, juce::Justification::centredLeft, true);
    // Where the toggle text starts, 5 from the right end. In a header 200 wide, a text of 60
    // starts at 135; a title of 100 behind the triangle ends at 123, so both fit. Where they would
    // touch, the toggle is left out and the title stays.
    const int toggle = width - 5 - font.getStringWidth(toggleText);
    if (open && showToggle && toggleText.isNotEmpty() && toggle > left + font.getStringWidth(title))
        g.drawText(toggleText, toggle, 0, width - 5 - toggle, height,
                   juce::Justification::centredRight, false);
}
