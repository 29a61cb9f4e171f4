/*
 * Keeps a list of items and the index of the chosen one, paints that choice with a triangle, and
 * opens the list as a popup on a click. Painting and clicks share the font height, which places
 * the popup over the painted text. A choice goes through setSelectedItem and then itemSelected,
 * while a selection made by code changes the display without calling itemSelected.
 */
#include "view/toolbars/BasicMenu.h"

#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "view/frame/PatcherToolbarItemComponent.h"
#include "zub/popupmenu.h"

#include <algorithm>

void BasicMenu::addMenuItem(const juce::String& itemText, double value) {
    items.push_back({itemText, value, false});
}

void BasicMenu::clearMenu() {
    items.clear();
    selected = -1;
}

void BasicMenu::setSelectedItem(long index) {
    selected = index;
    component->repaint();
}

// Values are compared exactly, and the first of equal ones wins. Without a match the selection
// stays as it was.
bool BasicMenu::setSelectedItemByValue(double value) {
    const auto found = std::find_if(items.begin(), items.end(),
                                    [=](const MenuItem& item) { return item.value == value; });
    if (found == items.end())
        return false;
    setSelectedItem(found - items.begin());
    return true;
}

void BasicMenu::setSelectedItemByValueWithText(double value, const juce::String& otherText) {
    text = otherText;
    if (!setSelectedItemByValue(value))
        setSelectedItem(-1);
}

// The selected index may lie outside the list, as it is -1 for none and setSelectedItem takes any
// number unchecked.
static bool has(long index, size_t count) {
    return index >= 0 && (size_t)index < count;
}

double BasicMenu::getSelectedValue() const {
    return has(selected, items.size()) ? items[(size_t)selected].value : 0;
}

juce::String BasicMenu::getShownText() const {
    return has(selected, items.size()) ? items[(size_t)selected].text : text;
}

void BasicMenu::paintMenu(juce::Graphics& g, juce::Colour color) {
    const juce::Font font = interface_font(13, "Bold");
    // Kept for mouseDownMenu, which needs the height of the painted row.
    fontHeight = font.getHeight();
    const juce::String shown = getShownText();
    g.setColour(color);
    g.setFont(font);
    const auto width = (float)component->getWidth(), height = (float)component->getHeight();
    g.drawText(shown, textOffset, 0, component->getWidth() - 12, component->getHeight(),
               juce::Justification::centredLeft, ellipsis);
    // In mode 1 the arrow follows the text: with an offset of 8 and a text 40 wide, its tip is at
    // 56 and it spans 53 to 59.
    const float x =
        arrowMode == 1 ? (float)textOffset + font.getStringWidthFloat(shown) + 8 : width - 8;
    // The tip points down from a little below the middle: a height of 24 and a font height of 13
    // give 9.1 + 12 - 6.5 = 14.6, with the upper edge at 9.6.
    const float y = 0.7f * fontHeight + 0.5f * height - 0.5f * fontHeight;
    juce::Path triangle;
    triangle.addTriangle(x, y, x - 3, y - 5, x + 3, y - 5);
    g.fillPath(triangle);
}

// The menu handles events until it is closed: the window may be gone then, with the component.
void BasicMenu::mouseDownMenu(const juce::MouseEvent& event) {
    if (ToolbarControlComponent::checkEditClick(event))
        return;
    const juce::Component::SafePointer<juce::Component> alive(component);
    t_jpopupmenu* const menu = jpopupmenu_create();
    jpopupmenu_setstandardstyle(menu, 1, 0, 0);
    // Ids start at 1, as a result of 0 or less means that nothing was chosen. Separators use up a
    // number too, so an id less 1 is an index into items.
    for (size_t i = 0; i < items.size(); ++i)
        if (items[i].separator)
            jpopupmenu_addseparator(menu);
        else
            jpopupmenu_additem(menu, (int)i + 1, items[i].text.toRawUTF8(), nullptr,
                               (long)i == selected, 0, nullptr);
    const juce::Rectangle<int> area = component->getScreenBounds();
    const int chosen = jpopupmenu_popup_belowrect(
        menu,
        {area.getX() + 10., area.getY() + 0.5 * area.getHeight() - 0.5 * fontHeight,
         area.getWidth() - 10., fontHeight},
        0);
    // Comes before the check below, so that the menu is also freed when the component has gone.
    jpopupmenu_destroy(menu);
    if (chosen <= 0 || !alive)
        return;
    setSelectedItem(chosen - 1);
    itemSelected();
    // What itemSelected does may have deleted the component, and this object with it, hence the
    // second check.
    if (alive)
        component->repaint();
}

// --- In a toolbar

ToolbarMenuComponent::ToolbarMenuComponent(PatcherToolbarItemComponent* hostingItem,
                                           void* ownerObject, _jcontrol* definition)
    : ToolbarControlComponent(hostingItem, ownerObject, definition), BasicMenu(this) {
}

void ToolbarMenuComponent::paint(juce::Graphics& g) {
    juce::Colour on, off;
    getEnabledColors(on, off);
    paintMenu(g, off);
}

void ToolbarMenuComponent::mouseDown(const juce::MouseEvent& event) {
    item->mouseDown(event); // takes its caption away, which would cover the menu
    item->actForItsView([&] { mouseDownMenu(event); });
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
