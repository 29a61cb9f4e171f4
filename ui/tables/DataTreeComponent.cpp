/*
 * Shows a jdatatree as a juce::TreeView and lets its client decide how the items look and react.
 * The framework's calls on an item go through ask(), which hands them to the matching callback
 * together with the tree and the item object. Components and objects point at each other, and
 * these pointers are cleared when one side goes. The static list of all components lets forget()
 * find those that still show a tree which has gone.
 */
#include "ui/tables/DataTreeComponent.h"

#include "graphics/context.h"
#include "graphics/readabletext.h"
#include "kernel/object/symbol_literal.h"
#include "ui/lookandfeel/ZubLookAndFeel.h"
#include "zub/sysmem.h"
#include "zub/typedmess.h"

#include <utility>

DataTreeComponent::DataTreeComponent(jdatatree* shownTree) : tree(shownTree) {
    setColour(backgroundColourId, juce::Colours::white); // texts are black
    setVisible(true);
    all.push_back(this);
}

void DataTreeComponent::forget(const jdatatree* gone) {
    for (DataTreeComponent* const each : all)
        if (each->tree == gone)
            each->tree = nullptr;
}

DataTreeComponent::~DataTreeComponent() {
    std::erase(all, this);
    if (tree && tree->component == this)
        tree->component = nullptr;
    // The view doesn't own its root, so the items are deleted here. They are detached first: ask()
    // then finds no owner view, and no callback runs for items on their way out.
    juce::TreeViewItem* const root = getRootItem();
    setRootItem(nullptr);
    delete root;
}

DataTreeItemComponent::~DataTreeItemComponent() {
    // Cleared on both sides before the object is freed, so that neither reaches the other during
    // free_cb.
    if (jdatatreeitem* const gone = std::exchange(item, nullptr)) {
        gone->component = nullptr;
        object_method(gone, "free_cb"_sym);
    }
}

template <auto callback, class... Arguments>
void DataTreeItemComponent::ask(Arguments... arguments) const {
    // Unchecked cast: these items may only be put into a DataTreeComponent.
    const auto* const view = (const DataTreeComponent*)getOwnerView();
    if (view && view->tree && view->callbacks.*callback && item)
        (view->callbacks.*callback)(view->tree, item, arguments...);
}

bool DataTreeItemComponent::mightContainSubItems() {
    char has = getNumSubItems() > 0;
    ask<&jdatatree_callbacks::subitems>(&has);
    return has != 0;
}

void DataTreeItemComponent::itemOpennessChanged(bool isNowOpen) {
    ask<&jdatatree_callbacks::openclose>((long)isNowOpen);
}

void DataTreeItemComponent::itemClicked(const juce::MouseEvent& event) {
    ask<&jdatatree_callbacks::click>((long)event.x, (long)event.y);
}

void DataTreeItemComponent::itemDoubleClicked(const juce::MouseEvent& event) {
    ask<&jdatatree_callbacks::doubleclick>((long)event.x, (long)event.y);
}

void DataTreeItemComponent::itemSelectionChanged(bool isNowSelected) {
    ask<&jdatatree_callbacks::select>((long)isNowSelected);
}

void DataTreeItemComponent::paintItem(juce::Graphics& g, int width, int height) {
    // Defaults for callbacks that aren't set: black, plain and left-aligned.
    _jrgba color{0, 0, 0, 1};
    long style = 0, justification = juce::Justification::left, length = 0;
    char* text = nullptr;
    ask<&jdatatree_callbacks::textcolor>(&color);
    ask<&jdatatree_callbacks::textstyle>(&style, &justification);
    ask<&jdatatree_callbacks::text>(&text, &length);
    if (getRowNumberInTree() & 1)
        g.fillAll(juce::Colours::honeydew.withAlpha(0.5f));
    if (isSelected())
        g.fillAll(juce::Colours::powderblue.withAlpha(0.5f));
    g.setColour(juce_color_from_jrgba(color));
    juce::Font font = interface_font(14);
    font.setStyleFlags((int)style);
    g.setFont(font);
    // A text with length 0 shows as empty; only a null text falls back to the name. The client's
    // text has to come from sysmem, as it is freed below.
    const juce::String shown = text ? juce::String::fromUTF8(text, (int)length)
                                    : readable_text(item ? item->name->name : "");
    g.drawText(shown, 0, 0, width, height, juce::Justification((int)justification));
    sysmem_freeptr(text);
}

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
