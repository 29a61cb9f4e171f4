// A small drop-down list that is drawn within a component: the text of the chosen item and a
// triangle.
#pragma once

#include "view/toolbars/ToolbarControlComponent.h"

#include <vector>

class BasicMenu {
public:
    // It paints the menu and hands it its clicks.
    explicit BasicMenu(juce::Component* menuComponent) : component(menuComponent) {}
    virtual ~BasicMenu() = default;

    void addMenuItem(const juce::String& text, double value);
    void clearMenu();
    void setSelectedItem(long index); // -1: none
    bool setSelectedItemByValue(double value);
    void setSelectedItemByValueWithText(double value, const juce::String& text);
    double getSelectedValue() const; // 0 when nothing is selected
    juce::String getShownText() const;

    void paintMenu(juce::Graphics& g, juce::Colour color);
    void mouseDownMenu(const juce::MouseEvent& event);

    virtual void itemSelected() {}

protected:
    struct MenuItem {
        juce::String text;
        double value;
        bool separator;
    };

    std::vector<MenuItem> items;
    float fontHeight = 13;
    juce::Component* const component;
    long selected = -1;
    juce::String text; // shown when nothing is selected
    int arrowMode = 1; // 1: behind the text; else at the right edge
    int textOffset = 8;
    bool ellipsis = true;
};

class ToolbarMenuComponent : public ToolbarControlComponent, public BasicMenu {
public:
    ToolbarMenuComponent(PatcherToolbarItemComponent* hostingItem, void* ownerObject,
                         _jcontrol* definition);

    void paint(juce::Graphics& g) override;
    void mouseDown(const juce::MouseEvent& event) override;
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
