// Buttons, fields, tooltips and dialogs.

#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "ui/lookandfeel/floating.h"

using Area = juce::Rectangle<float>;

// Asked of the theme at each call, so what is drawn with it follows a new theme at the next paint
// without updateColours.
static juce::Colour disabled() {
    return interface_color("toolbar_disabled_active"_sym);
}

// The fill of the button that Return presses. drawButtonText puts the theme's matching highlighted
// text colour on it, so the two have to change together.
static juce::Colour hand() {
    return interface_color("menu_highlighted_background"_sym);
}

// --- Buttons

juce::Font ZubLookAndFeel::getTextButtonFont(juce::TextButton&, int) {
    return interface_font(15);
}

// Leaves 12 on either side of the text but does not go below 80, so that short buttons look alike:
// a text of 40 would need 64 and gets 80, one of 90 gets 114. drawButtonText takes just 6 off each
// side, so a text measured here fits on one line.
int ZubLookAndFeel::getTextButtonWidthToFitText(juce::TextButton& button, int height) {
    return std::max(80, getTextButtonFont(button, height).getStringWidth(button.getButtonText()) +
                            2 * 12);
}

// The one that the Return key presses.
static bool is_default(const juce::Button& button) {
    // Asks for Return without modifiers among the button's registered shortcuts. Having the focus
    // does not make a button the default one.
    return button.isRegisteredForShortcut(juce::KeyPress(juce::KeyPress::returnKey));
}

void ZubLookAndFeel::drawButtonBackground(juce::Graphics& g, juce::Button& button,
                                          const juce::Colour& color, bool isMouseOver,
                                          bool isMouseDown) {
    // A disabled default button falls back to its ordinary colour. drawButtonText checks in the
    // same way, or highlighted text would stand on a plain fill.
    const juce::Colour fill = is_default(button) && button.isEnabled() ? hand() : color;
    g.setColour(touched_color(fill, isMouseOver, isMouseDown));
    juce::Path shape;
    const Area area = button.getLocalBounds().toFloat();
    const bool left = button.isConnectedOnLeft(), right = button.isConnectedOnRight(),
               top = button.isConnectedOnTop(), bottom = button.isConnectedOnBottom();
    // A corner is round if neither of its two edges touches another button. Connected on the right
    // alone, a button keeps its left corners round and gets both right ones square, so a row of
    // joined buttons looks like one shape.
    shape.addRoundedRectangle(area.getX(), area.getY(), area.getWidth(), area.getHeight(), 6, 6,
                              !(left || top), !(right || top), !(left || bottom),
                              !(right || bottom));
    g.fillPath(shape);
}

void ZubLookAndFeel::drawButtonText(juce::Graphics& g, juce::TextButton& button, bool, bool) {
    juce::Colour color =
        button.findColour(button.getToggleState() ? juce::TextButton::textColourOnId
                                                  : juce::TextButton::textColourOffId);
    // Disabled is checked before default, so a default button that is disabled loses both its
    // highlighted text and its fill.
    if (!button.isEnabled())
        color = disabled();
    else if (is_default(button))
        color = interface_color("menu_highlighted_text"_sym);
    g.setColour(color);
    g.setFont(getTextButtonFont(button, button.getHeight()));
    // Text that is too long may go on to a second line and be squeezed before it is cut.
    g.drawFittedText(button.getButtonText(), button.getLocalBounds().reduced(6, 0),
                     juce::Justification::centred, 2);
}

void ZubLookAndFeel::drawTickBox(juce::Graphics& g, juce::Component& component, float x, float y,
                                 float width, float height, bool ticked, bool isEnabled,
                                 bool isMouseOver, bool isMouseDown) {
    const Area box(x, y, width, height);
    if (isMouseOver || isMouseDown) {
        // The box has no fill of its own, so touched_color has nothing to start from. The same
        // shares of the text's colour are laid over whatever is behind it.
        g.setColour(
            interface_color("zubwindow_posttext"_sym).withAlpha(isMouseDown ? 0.14f : 0.07f));
        g.fillRect(box);
    }
    // Set once for the frame and the cross, which fade together when disabled.
    const juce::Colour color = component.findColour(juce::ToggleButton::tickColourId);
    g.setColour(isEnabled ? color : color.withMultipliedAlpha(0.5f));
    g.drawRect(box, 1);
    if (!ticked)
        return;
    // Keeps the cross clear of the frame: in the box of 11 that drawToggleButton asks for, it
    // spans 3 to 8.
    const Area cross = box.reduced(3);
    g.drawLine({cross.getTopLeft(), cross.getBottomRight()}, 2);
    g.drawLine({cross.getBottomLeft(), cross.getTopRight()}, 2);
}

void ZubLookAndFeel::drawToggleButton(juce::Graphics& g, juce::ToggleButton& button,
                                      bool isMouseOver, bool isMouseDown) {
    constexpr float text = 14, side = text - 3;
    // Rounding down puts the box on whole units, as half ones would blur its thin frame: at a
    // height of 24 the 6.5 becomes 6. The box spans 4 to 15 across, and the text begins at 21.
    drawTickBox(g, button, 4, std::floor(((float)button.getHeight() - side) / 2), side, side,
                button.getToggleState(), button.isEnabled(), isMouseOver, isMouseDown);
    const juce::Colour color = button.findColour(juce::ToggleButton::textColourId);
    // The colour and the font are set after the box, since drawTickBox leaves its own colour on
    // the context.
    g.setColour(button.isEnabled() ? color : disabled());
    g.setFont(interface_font(text));
    g.drawText(button.getButtonText(), button.getLocalBounds().withTrimmedLeft((int)text + 7),
               juce::Justification::centredLeft, true);
}

// --- Fields

static void fill_well(juce::Graphics& g, int width, int height, juce::Colour color) {
    g.setColour(color);
    // The radius of 4 is the one that outline_well reckons with. Changing one alone would let the
    // fill show outside the line.
    g.fillRoundedRectangle(0, 0, (float)width, (float)height, 4);
}

static void outline_well(juce::Graphics& g, int width, int height, bool focused,
                         juce::Colour color) {
    const float thickness = focused ? 2 : 1;
    g.setColour(color);
    // A line is drawn half to either side of its path, so the path moves in by half the thickness,
    // and its radius shrinks by as much. Focused, that is 1 in and a radius of 3, otherwise 0.5
    // and 3.5. In both cases the outer edge keeps the well's radius of 4 and nothing is cut off at
    // the bounds.
    g.drawRoundedRectangle(Area((float)width, (float)height).reduced(thickness / 2),
                           4 - thickness / 2, thickness);
}

void ZubLookAndFeel::fillTextEditorBackground(juce::Graphics& g, int width, int height,
                                              juce::TextEditor& editor) {
    fill_well(g, width, height, editor.findColour(juce::TextEditor::backgroundColourId));
}

void ZubLookAndFeel::drawTextEditorOutline(juce::Graphics& g, int width, int height,
                                           juce::TextEditor& editor) {
    // A disabled editor shows its well without a line.
    if (!editor.isEnabled())
        return;
    // A read-only editor can hold the focus, for instance to copy from, but it does not get the
    // line that promises typing.
    const bool focused = editor.hasKeyboardFocus(true) && !editor.isReadOnly();
    outline_well(g, width, height, focused,
                 editor.findColour(focused ? juce::TextEditor::focusedOutlineColourId
                                           : juce::TextEditor::outlineColourId));
}

juce::Font ZubLookAndFeel::getComboBoxFont(juce::ComboBox&) {
    return interface_font(14);
}

void ZubLookAndFeel::positionComboBoxText(juce::ComboBox& box, juce::Label& label) {
    label.setBorderSize({0, 6, 0, 2});
    // The 18 on the right are the room in which drawComboBox places its arrow. The two numbers
    // belong together.
    label.setBounds(0, 0, box.getWidth() - 18, box.getHeight());
    label.setFont(getComboBoxFont(box));
}

void ZubLookAndFeel::drawComboBox(juce::Graphics& g, int width, int height, bool isMouseDown, int,
                                  int, int, int, juce::ComboBox& box) {
    const juce::Colour back = box.findColour(juce::ComboBox::backgroundColourId);
    // The true counts the mouse over children too. The label covers most of the box, which would
    // otherwise not light up there.
    fill_well(g, width, height, touched_color(back, box.isMouseOver(true), isMouseDown));
    const bool focused = box.hasKeyboardFocus(true);
    outline_well(g, width, height, focused,
                 box.findColour(focused ? juce::ComboBox::focusedOutlineColourId
                                        : juce::ComboBox::outlineColourId));
    // An arrow of 8 by 5 in the middle of a strip of 12, with 6 left free at the edge. In a box
    // 100 wide the strip spans 82 to 94 and the arrow 84 to 92.
    const Area arrow = Area((float)width - 18, 0, 12, (float)height).withSizeKeepingCentre(8, 5);
    juce::Path triangle;
    triangle.addTriangle(arrow.getTopLeft(), arrow.getTopRight(),
                         {arrow.getCentreX(), arrow.getBottom()});
    g.setColour(box.isEnabled() ? box.findColour(juce::ComboBox::arrowColourId) : disabled());
    g.fillPath(triangle);
}

// --- Sliders and progress

int ZubLookAndFeel::getSliderThumbRadius(juce::Slider&) {
    // Half the size of the resting knob in drawLinearSlider. The framework shortens the track by
    // this much at both ends, which leaves room for the knob when it stands at one of them.
    return 6;
}

void ZubLookAndFeel::drawLinearSlider(juce::Graphics& g, int x, int y, int width, int height,
                                      float position, float minPosition, float maxPosition,
                                      juce::Slider::SliderStyle style, juce::Slider& slider) {
    // Bars and sliders with several values have no single knob to draw, so the framework's own
    // drawing takes them.
    if (slider.isBar() || slider.isTwoValue() || slider.isThreeValue())
        return LookAndFeel_V4::drawLinearSlider(g, x, y, width, height, position, minPosition,
                                                maxPosition, style, slider);
    const bool flat = slider.isHorizontal();
    Area track = juce::Rectangle<int>(x, y, width, height).toFloat();
    track = flat ? track.withSizeKeepingCentre(track.getWidth(), 4)
                 : track.withSizeKeepingCentre(4, track.getHeight());
    g.setColour(slider.findColour(juce::Slider::backgroundColourId));
    g.fillRoundedRectangle(track, 2);
    g.setColour(slider.isEnabled() ? slider.findColour(juce::Slider::trackColourId) : disabled());
    // The position is a coordinate in the component, not the slider's value. Horizontally the
    // filled part runs from the left end to it. Vertically withTop keeps the bottom, so it grows
    // upwards.
    g.fillRoundedRectangle(flat ? track.withRight(position) : track.withTop(position), 2);
    const juce::Point<float> knob = flat ? juce::Point<float>(position, track.getCentreY())
                                         : juce::Point<float>(track.getCentreX(), position);
    // When disabled, the colour of the filled part is still set, and the knob takes it too.
    if (slider.isEnabled())
        g.setColour(slider.findColour(juce::Slider::thumbColourId));
    const float size = slider.isMouseOverOrDragging() ? 14 : 12;
    g.fillEllipse(Area(size, size).withCentre(knob));
}

void ZubLookAndFeel::drawProgressBar(juce::Graphics& g, juce::ProgressBar& bar, int width,
                                     int height, double progress, const juce::String&) {
    const Area area = Area((float)width, (float)height).withSizeKeepingCentre((float)width, 4);
    g.setColour(bar.findColour(juce::ProgressBar::backgroundColourId));
    g.fillRoundedRectangle(area, 2);
    // Right for a progress from 0 to 1. Any other value is replaced below.
    Area done = area.withWidth(area.getWidth() * (float)progress);
    if (progress < 0 || progress > 1) { // of unknown length: a third of it travels
        const float third = area.getWidth() / 3;
        // The place comes from the clock alone, so nothing has to be kept between paints. One pass
        // takes 1200 milliseconds. In a bar of 300 the piece is 100 long and starts at -100, out
        // of sight. Half way it covers 100 to 200, and at the end it leaves at 300. The
        // intersection cuts off what sticks out on either side.
        const float way = float(juce::Time::getMillisecondCounter() % 1200) / 1200;
        done = area.withWidth(third).withX(way * 4 * third - third).getIntersection(area);
    }
    g.setColour(bar.findColour(juce::ProgressBar::foregroundColourId));
    // A piece narrower than 4 gets a smaller radius, so its corners do not outgrow it: at a width
    // of 1 the radius is 0.5.
    g.fillRoundedRectangle(done, std::min(2.0f, done.getWidth() / 2));
}

// --- The focus

std::unique_ptr<juce::FocusOutline>
ZubLookAndFeel::createFocusOutlineForComponent(juce::Component&) {
    // The ring is a window of its own around the component, so the component neither draws it nor
    // has to leave room for it.
    struct Ring : juce::FocusOutline::OutlineWindowProperties {
        juce::Rectangle<int> getOutlineBounds(juce::Component& component) override {
            return component.getScreenBounds().expanded(3);
        }
        void drawOutline(juce::Graphics& g, int width, int height) override {
            g.setColour(interface_color("toolbar_active_unique"_sym));
            // The window is 3 larger on every side. Moving the path in by 1 puts the line of 2
            // wholly inside it, with a gap of 1 left around the component.
            g.drawRoundedRectangle(Area((float)width, (float)height).reduced(1), 6, 2);
        }
    };
    return std::make_unique<juce::FocusOutline>(std::make_unique<Ring>());
}

// --- What floats

juce::DropShadow ZubLookAndFeel::getShadow() {
    // The menu's background decides whether the theme counts as dark. On dark ground a shadow has
    // to be much stronger to be seen at all.
    const bool dark = interface_color("menu_background"_sym).getPerceivedBrightness() < 0.5f;
    const juce::Colour color = dark ? juce::Colours::black.withAlpha(0.55f)
                                    : juce::Colour(0xff3c321e).withAlpha(0.22f); // warm, on paper
    return {color, 28, {0, 10}};
}

int get_roomforshadow() {
    const juce::DropShadow shadow = ZubLookAndFeel::getShadow();
    // The blur reaches 28 in all directions and the shadow lies 10 lower, so 38 on each side is
    // enough even at the bottom. Without semi-transparent windows the result is 0, which
    // paint_floating takes as the sign to draw square corners and no shadow.
    return juce::Desktop::canUseSemiTransparentWindows() ? shadow.radius + shadow.offset.y : 0;
}

void paint_floating(juce::Graphics& g, juce::Rectangle<int> area, juce::Colour fill) {
    // A fill may come with some transparency, as the popup menu's background colour has, and what
    // lies below would show through.
    fill = fill.withAlpha(1.0f);
    const juce::Colour line = interface_color("inspector_headerline"_sym);
    if (!get_roomforshadow()) { // corners would show anything
        g.fillAll(fill);
        g.setColour(line);
        g.drawRect(area, 1);
        return;
    }
    // A repaint that stays within the area, such as that of a single row, is spared the blur,
    // which is slow to draw.
    if (!area.contains(g.getClipBounds()))
        ZubLookAndFeel::getShadow().drawForRectangle(g, area);
    g.setColour(fill);
    g.fillRoundedRectangle(area.toFloat(), 8);
    g.setColour(line);
    // Half a unit in, and with the radius smaller by the same half, the line follows the outer
    // edge of the fill.
    g.drawRoundedRectangle(area.toFloat().reduced(0.5f), 7.5f, 1);
}

std::unique_ptr<juce::DropShadower>
ZubLookAndFeel::createDropShadowerForComponent(juce::Component&) {
    // The shadow is copied when the shadower is made, so one that exists already keeps the look of
    // the former theme.
    return std::make_unique<juce::DropShadower>(getShadow());
}

// Used both for the bounds and for the drawing, so that the lines break at the same places. Text
// wider than 400 wraps.
static juce::TextLayout tooltip_text(const juce::String& text) {
    juce::AttributedString string;
    string.setJustification(juce::Justification::centred);
    string.setLineSpacing(0.35f * 13);
    string.append(text, interface_font(13, "Bold"), interface_color("assistance_text"_sym));
    juce::TextLayout layout;
    layout.createLayout(string, 400);
    return layout;
}

juce::Rectangle<int> ZubLookAndFeel::getTooltipBounds(const juce::String& text,
                                                      juce::Point<int> place,
                                                      juce::Rectangle<int> area) {
    const juce::TextLayout layout = tooltip_text(text);
    // The 16 and 12 are twice the margins of 8 and 6 that drawTooltip takes off again. Rounding up
    // keeps the last fraction of the text inside: 120.3 by 17.2 gives 137 by 30.
    const int width = (int)std::ceil(layout.getWidth()) + 16,
              height = (int)std::ceil(layout.getHeight()) + 12;
    // It goes 20 below the mouse, or if the bottom would cut it off, to 8 above. With a height of
    // 30 and an area ending at 1000, a mouse at 950 just fits, while at 951 the tip moves up to
    // 913. Near the sides constrainedWithin shifts it back into the area.
    const bool below = place.y + 20 + height <= area.getBottom();
    return juce::Rectangle<int>(place.x - width / 2, below ? place.y + 20 : place.y - 8 - height,
                                width, height)
        .constrainedWithin(area);
}

void ZubLookAndFeel::drawTooltip(juce::Graphics& g, const juce::String& text, int width,
                                 int height) {
    const Area area((float)width, (float)height);
    g.setColour(interface_color("assistance_background"_sym));
    g.fillRect(area);
    g.setColour(interface_color("assistance_text"_sym).withAlpha(0.4f));
    g.drawRect(area, 1);
    tooltip_text(text).draw(g, area.reduced(8, 6));
}

// The framework draws it 6 from the corner: a blank line and a wide space bring it above the
// fields.
juce::AttributedString ZubLookAndFeel::createFileChooserHeaderText(const juce::String& title,
                                                                   const juce::String&) {
    juce::AttributedString text;
    const juce::Colour color = findColour(juce::FileChooserDialogBox::titleTextColourId);
    // The blank line is set in a smaller font than the title, so it pushes the title down by less
    // than a full line of its own.
    text.append("\n", interface_font(10), color);
    text.append(juce::String::charToString(0x2003) + title, interface_font(15, "Bold"), color);
    return text;
}

juce::Font ZubLookAndFeel::getAlertWindowTitleFont() {
    return interface_font(15, "Bold");
}

juce::Font ZubLookAndFeel::getAlertWindowMessageFont() {
    return interface_font(15);
}

juce::Font ZubLookAndFeel::getAlertWindowFont() {
    return interface_font(14);
}

juce::Array<int>
ZubLookAndFeel::getWidthsForTextButtons(juce::AlertWindow&,
                                        const juce::Array<juce::TextButton*>& buttons) {
    juce::Array<int> widths;
    // The widths follow the order of the buttons, because the framework matches them by index.
    // Leaving one out would shift the rest.
    for (juce::TextButton* button : buttons)
        widths.add(getTextButtonWidthToFitText(*button, getAlertWindowButtonHeight()));
    return widths;
}

void ZubLookAndFeel::drawAlertBox(juce::Graphics& g, juce::AlertWindow& window,
                                  const juce::Rectangle<int>& area, juce::TextLayout& text) {
    const Area edge = window.getLocalBounds().toFloat();
    g.setColour(window.findColour(juce::AlertWindow::backgroundColourId));
    g.fillRect(edge);
    g.setColour(window.findColour(juce::AlertWindow::outlineColourId));
    g.drawRect(edge, 1);
    // The frame covers the whole window, while the icon and the text share the smaller area that
    // the framework has laid out, less 14 at the top.
    juce::Rectangle<int> room = area.withTrimmedTop(14);
    if (window.getAlertType() != juce::MessageBoxIconType::NoIcon) {
        // Takes 80 off the left of the text's room too, so the text begins beside the icon. The
        // circle's 32 stand in the middle of that strip, 24 from its left and 4 from its top.
        // Without an icon the text keeps the full width.
        const Area icon =
            room.removeFromLeft(80).toFloat().withHeight(40).withSizeKeepingCentre(32, 32);
        const bool warns = window.getAlertType() == juce::MessageBoxIconType::WarningIcon;
        g.setColour(warns ? interface_color("zubwindow_warningtext"_sym)
                          : interface_color("toolbar_active_unique"_sym));
        g.drawEllipse(icon.reduced(1), 1.5f);
        g.setFont(interface_font(22, "Bold"));
        const bool asks = window.getAlertType() == juce::MessageBoxIconType::QuestionIcon;
        // Anything that is neither a warning nor a question gets the "i". Questions share their
        // colour with it, and warnings have their own.
        g.drawText(warns ? "!" : asks ? "?" : "i", icon, juce::Justification::centred, false);
    }
    text.draw(g, room.toFloat());
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
