// What shows a data tree in a view, and its items.
#pragma once

#include "ui/tables/jdatatree.h"

#include <juce_gui_basics/juce_gui_basics.h>

#include <vector>

class DataTreeComponent : public juce::TreeView {
public:
    explicit DataTreeComponent(jdatatree* shownTree);
    ~DataTreeComponent() override; // with all items

    static void forget(const jdatatree* gone); // nobody is asked about it any more

    jdatatree* tree; // null once it is gone
    jdatatree_callbacks callbacks{};

private:
    static inline std::vector<DataTreeComponent*> all;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DataTreeComponent)
};

class DataTreeItemComponent : public juce::TreeViewItem {
public:
    explicit DataTreeItemComponent(jdatatreeitem* itemObject) : item(itemObject) {
        setLinesDrawnForSubItems(true);
    }
    ~DataTreeItemComponent() override; // frees the object

    bool mightContainSubItems() override;
    int getItemHeight() const override { return 20; }
    void paintItem(juce::Graphics& g, int width, int height) override;
    void itemOpennessChanged(bool isNowOpen) override;
    void itemClicked(const juce::MouseEvent& event) override;
    void itemDoubleClicked(const juce::MouseEvent& event) override;
    void itemSelectionChanged(bool isNowSelected) override;

    jdatatreeitem* item; // null while it goes first

private:
    // Calls it when it is set and the tree is there.
    template <auto callback, class... Arguments> void ask(Arguments... arguments) const;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(DataTreeItemComponent)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
