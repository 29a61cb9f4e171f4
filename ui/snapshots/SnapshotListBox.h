// The rows of a snapshot list: one for each snapshot, then "New...", unless there is nothing to
// keep. What they show and what clicks do stands in the model; snapshotlistview.h has the box
// around them.
#pragma once

#include "ui/lists/HierarchicalListBox.h"

struct snapshotlistview;
struct symbol;

class SnapshotListBoxModel : public HierarchicalListBoxModel {
public:
    explicit SnapshotListBoxModel(snapshotlistview* shownBox) : box(shownBox) {}

    bool isNewRow(int row) const; // the one behind the snapshots
    void update(); // asks whether there is something to keep, and where the dragged one lies now

    int getNumSections() override { return 1; }
    void* getSectionAtIndex(int) override;
    bool isSectionOpen(void*) override { return true; }
    bool sectionShowsAll(void*) override { return true; }
    bool isSectionHeaderVisible(void*) override { return true; }
    int getNumRowsForSection(void*) override;
    juce::String getSectionHeaderName(void*) override;
    int getSectionDefaultShowingItemCount(void*) override { return 30; }
    bool getSectionHeaderShowItemCount(void*) override { return false; }
    void getSectionItem(void* section, int row, juce::Image& icon, juce::Image* secondIcon,
                        juce::String& text, juce::String& detail) override;
    juce::Font getSectionItemFont(void* section, int row) override;
    bool paintSectionRowItem(void* section, int row, juce::Graphics& g, int width, int height,
                             bool selected) override;
    bool paintSectionHeader(void* section, juce::Graphics& g, int width, int height,
                            bool selected) override;
    juce::Colour getSectionHeaderBackgroundColour(void*, bool) override;
    juce::Colour getSectionHeaderTextColour(void*, bool) override;
    juce::Colour getSectionItemTextColour(void*, int, bool) override;
    juce::Colour getSectionItemBackgroundColour(void*, int row, bool selected) override;
    int getRowHeight() override { return 24; }
    juce::Component* refreshComponentForSectionRow(void* section, int row, bool selected,
                                                   juce::Component* existing) override;

    void sectionItemClicked(void* section, int row, const juce::MouseEvent& e) override;
    void sectionItemDoubleClicked(void*, int row, const juce::MouseEvent&) override;
    void selectedRowsChangedInSection(void*, int row) override;
    void deleteKeyPressed(void*, int row) override;
    void returnKeyPressed(void*, int row) override;
    bool getSelectionIsCircular() override { return false; }
    juce::String getSectionDragSourceDescription(void*, juce::SparseSet<int> rows) override;

private:
    enum Icon { CURRENT, OTHER, CHANGED, EMBEDDED, INFILE };

    juce::Image getIcon(Icon icon, bool oddRow);
    void showMenu(int row, const juce::MouseEvent& e);
    void tell(const char* message);

    snapshotlistview* const box;
    bool offersNew = false;
    symbol* dragged = nullptr; // the id, while a row is dragged
    // Drawn when they are first seen in these colours.
    struct {
        juce::Image image;
        juce::Colour line, fill;
    } icons[5][2];

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SnapshotListBoxModel)
};

class SnapshotListBox : public HierarchicalListBox {
public:
    SnapshotListBox(snapshotlistview* shownBox, SnapshotListBoxModel* rows);

    bool keyPressed(const juce::KeyPress& key) override;
    void paintOverChildren(juce::Graphics& g) override;  // says why there can be none
    juce::String getTooltipForRow(int listRow) override; // of the column below the mouse
    void selectNext() override;
    void selectedRowsChanged(int lastRow) override;
    // After any change. What was chosen stays selected, also when it went and comes back.
    void updateRows();
    void fixSelection();             // "New..." is never selected
    int getSelectedSnapshot() const; // -1: none
    int getInsertionRow(juce::Point<int> place) const;

private:
    snapshotlistview* const box;
    SnapshotListBoxModel* const model;
    symbol* chosen;                 // the id of the snapshot
    const void* chosenof = nullptr; // only to compare
    bool updating = false;

    JUCE_DECLARE_NON_COPYABLE_WITH_LEAK_DETECTOR(SnapshotListBox)
};

// Copyright 2026 The Zub authors. SPDX-License-Identifier: GPL-3.0-only
