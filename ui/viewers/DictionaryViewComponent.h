// The tree of a dict.view box in one patcher view: a row for each entry of the dictionary.
#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

#include <memory>

struct _atomarray;
struct _dict_view;
struct _dictionary;

class DictionaryViewComponent : public juce::Component {
public:
    DictionaryViewComponent(_dict_view* box, void* view); // both outlive it
    ~DictionaryViewComponent() override;

    void paint(juce::Graphics& g) override;
    void resized() override;

    void regenerateTree(); // from what the dictionary holds now
    juce::TreeView& getTreeView() { return *treeView; }

private:
    void showTreeView();
    void addDictionaryToItem(_dictionary* dictionary, juce::TreeViewItem& parent);
    void addAtomArrayToItem(_atomarray* array, const char* label, juce::TreeViewItem& parent);

    _dict_view* const box;
    void* const view;
    const std::unique_ptr<juce::TreeViewItem> root;
    std::unique_ptr<juce::TreeView> treeView; // goes before the items
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
